/*
 * Pins down how stores behave in memory and in their text form: paths, conversions, sharing,
 * merging, comparing, sorting, reading and writing. Most texts go in through Parsed, and Keys
 * shows the order of the entries as one string. The later tests read handwritten and faulty texts
 * and then send random trees through writing and reading. The last one fills variables in a text
 * from a store.
 */
#include "base/settings/DataBase.h"

#include <gtest/gtest.h>
#include <string>

#include "base/core/Error_test.h"
#include "base/core/Random.h"

namespace {

// The result of Parse is dropped, so a text cut off inside a block gives what was read of it.
// Errors pass through to the test.
BVDataBase Parsed(const BVString& text) {
  BVDataBase store;
  store.Parse(text);
  return store;
}

std::string Keys(const BVDataBase& store) {
  std::string keys;
  // The bar after each key makes an empty key visible as "||".
  for (i32 i = 0; i < store.GetCount(); ++i) keys += std::string(store.GetKeyAt(i).CStr()) + "|";
  return keys;
}

TEST(DataBase, PathsLeadThroughTheTree) {
  BVDataBase store;
  store.SetString("a/b", "1");
  EXPECT_EQ(store.GetCount(), 1);
  EXPECT_EQ(store.GetKeyAt(0), "a");
  EXPECT_EQ(store.GetValueAt(0), "");
  EXPECT_EQ(store.GetString("/a/b/"), "1");
  EXPECT_TRUE(store.HasKey("a"));
  EXPECT_FALSE(store.HasKey("a/b/c"));
  // FindKey does not split its argument, and no key reads "a/b" as a whole.
  EXPECT_EQ(store.FindKey("a/b"), -1);

  store.SetString(R"(a\/b)", "2");
  store.SetString(R"(c\\/d)", "3");
  store.SetString(R"(e\f)", "4");
  store.SetString("", "5");
  store.SetString("g//h", "6");
  // The escapes stay in the keys, "e\f" is no escape at all, and the empty path has made an entry
  // with an empty key.
  EXPECT_EQ(Keys(store), R"(a|a\/b|c\\|e\f||g|)");
  EXPECT_EQ(store.GetString(R"(a\/b)"), "2");
  EXPECT_EQ(store.GetString("a/b"), "1");
  EXPECT_EQ(store.FindSubDataBase(R"(c\\)")->GetString("d"), "3");
  // The leading '/' is dropped and leaves the empty key.
  EXPECT_EQ(store.GetString("/"), "5");
  EXPECT_EQ(store.GetString("g//h"), "6");

  store.Remove("a/b");
  EXPECT_EQ(store.GetString("a/b"), "1") << "only top-level entries are removed";
  store.Remove("a");
  EXPECT_FALSE(store.HasKey("a/b"));
  BVString deep;
  // Far beyond the 256 levels allowed, so it has to be refused before any store is made.
  for (int i = 0; i < 100000; ++i) deep += "a/";
  EXPECT_ERROR(BVError::FormatErr, store.SetString(deep, "x"));
}

TEST(DataBase, ValuesAreTexts) {
  BVDataBase store;
  // Numbers are read as far as they go. A comma serves as the decimal point for GetDouble, and "
  // -2.5e1x" is -2 as an integer but -25 as a real number.
  struct {
    const char* text;
    bool isTrue;
    i32 number;
    double real;
  } const cases[] = {{"TRUE", true, 0, 0},   {"1", true, 1, 1},
                     {"yes", false, 0, 0},   {" true", false, 0, 0},
                     {"01", false, 1, 1},    {"12abc", false, 12, 12},
                     {"1,5", false, 1, 1.5}, {" -2.5e1x", false, -2, -25},
                     {"", false, 0, 0}};
  for (const auto& c : cases) {
    store.SetString("k", c.text);
    // The default is the opposite of what is expected, so falling back to it would show. The 7
    // below does the same for numbers.
    EXPECT_EQ(store.GetBool("k", !c.isTrue), c.isTrue) << c.text;
    EXPECT_EQ(store.GetInt("k", 7), c.number) << c.text;
    EXPECT_EQ(store.GetDouble("k", 7), c.real) << c.text;
  }
  EXPECT_TRUE(store.GetBool("missing", true));

  const std::pair<double, const char*> numbers[] = {
      {2.5, "2.5"}, {3, "3"}, {0.1234567, "0.123457"}, {0.0000001, "0"}, {-0.0000001, "-0"}};
  for (const auto& [number, text] : numbers) {
    // Without an entry SetDouble cannot find the same number there and keep its text.
    store.Clear();
    store.SetDouble("d", number);
    EXPECT_EQ(store.GetString("d"), text);
  }
  store.SetString("d", "1.000");
  store.SetDouble("d", 1);
  EXPECT_EQ(store.GetString("d"), "1.000") << "the same number keeps its text";
  store.SetDouble("d", 2, "%.3f");
  EXPECT_EQ(store.GetString("d"), "2.000");

  EXPECT_EQ(store.GetOrAddInt("n", 5, false), 5);
  EXPECT_FALSE(store.HasKey("n"));
  EXPECT_EQ(store.GetOrAddInt("n", 5, true), 5);
  // The 5 stored by the call before wins over the new default.
  EXPECT_EQ(store.GetOrAddInt("n", 6, true), 5);
  store.SetIntIfNotDefault("n", 6, 6);
  EXPECT_FALSE(store.HasKey("n"));
}

TEST(DataBase, CopiesShareTheStoresBelow) {
  // Compared again after the inner block, when its stores are gone: a reference too many or too
  // few would show in the count.
  const i64 living = BVObject::CountLiving();
  {
    BVDataBase store;
    store.SetString("a/b", "1");
    BVDataBase copy = store;
    copy.SetString("top", "2");
    // The copy has its own entry "a", but the store below it is the same object, so the original
    // sees the 3.
    copy.SetString("a/b", "3");
    EXPECT_FALSE(store.HasKey("top"));
    EXPECT_EQ(store.GetString("a/b"), "3");
    BVDataBase* const own = new BVDataBase;
    // The reference from new passes to the entry, and the count stays 1.
    store.SetSubDataBase("own", own, true);
    EXPECT_EQ(own->GetRefCount(), 1u);
    // This time a reference is added, but the entry gives up its old one to the same store. Were
    // that released first, the store would be gone.
    store.SetSubDataBase("own", own);
    EXPECT_EQ(own->GetRefCount(), 1u);
  }
  EXPECT_EQ(BVObject::CountLiving(), living);
}

TEST(DataBase, PositionsOutsideAreErrors) {
  BVDataBase store;
  store.SetString("a", "1");
  // With a single entry these are the nearest positions outside on either side.
  for (const i32 i : {-1, 1}) {
    EXPECT_ERROR(BVError::IndexError, store.GetKeyAt(i));
    EXPECT_ERROR(BVError::IndexError, store.GetSubDataBaseAt(i));
    EXPECT_ERROR(BVError::IndexError, store.SetValueAt(i, ""));
    EXPECT_ERROR(BVError::IndexError, store.SwapEntries(0, i));
    EXPECT_ERROR(BVError::IndexError, store.RemoveAt(i));
  }
}

TEST(DataBase, MergeReplacesOrAppends) {
  BVDataBase a = Parsed("k = 1\ns = x\n{\nm = 1\n}\n");
  const BVDataBase b = Parsed("_DBInfo =\n{\nType = T\n}\nk = 2\ns = y\n{\nn = 2\n}\n");
  // Made from the text and not copied, because a copy would share the store below "s" and merging
  // would change a as well.
  BVDataBase merged = Parsed(a.ToText());
  merged.Merge(&b, false, true);
  // The entry "s" takes the new value, and its store keeps "m" and gains "n".
  EXPECT_EQ(merged.ToText(), "_DBInfo =\n{\n\tType = T\n}\nk = 2\ns = y\n{\n\tm = 1\n\tn = 2\n}\n");
  merged = Parsed(a.ToText());
  merged.Merge(&b, true);
  EXPECT_EQ(merged.ToText(), "k = 1\ns = x\n{\n\tm = 1\n}\nk = 2\ns = y\n{\n\tn = 2\n}\n");
  // The source is the store itself, whose entries grow during the merge; just the two it had at
  // the start may be added.
  a.Merge(&a, true);
  EXPECT_EQ(Keys(a), "k|s|k|s|");
  a.Merge(nullptr);
}

TEST(DataBase, EqualityByKeyOrPosition) {
  const BVDataBase a = Parsed("x = 1\ny = 2\n{\nz = 3\n}\n");
  const BVDataBase turned = Parsed("y = 2\n{\nz = 3\n}\nx = 1\n");
  const BVDataBase renamed = Parsed("p = 1\nq = 2\n{\nr = 3\n}\n");
  const BVDataBase deeper = Parsed("x = 1\ny = 2\n{\nz = 4\n}\n");
  const BVDataBase more = Parsed("x = 1\nDate = now\ny = 2\n{\nDate = now\nz = 3\n}\n");
  EXPECT_TRUE(a.IsEqual(turned));
  // At the first position the values are 1 and 2; the keys play no part.
  EXPECT_FALSE(a.IsEqual(turned, true));
  EXPECT_TRUE(a.IsEqual(renamed, true));
  EXPECT_FALSE(a.IsEqual(renamed));
  EXPECT_FALSE(a.IsEqual(deeper));
  // The additional "Date" makes three entries against two.
  EXPECT_FALSE(a.IsEqual(more));
  // The ignored key is left out on the level below too, where the second "Date" stands.
  EXPECT_TRUE(a.IsEqual(more, false, {"Date"}));
  EXPECT_TRUE(Parsed("x = \n").IsEqual(Parsed("y = \n"))) << "missing is as good as empty";
}

TEST(DataBase, SortsNumbersAsNumbers) {
  BVDataBase store = Parsed("10 = a\n9 = b\nx = c\n-1 = d\n");
  store.SortByKey();
  // "x" counts as 0 and so stands between -1 and 9. As texts, 10 would come before 9.
  EXPECT_EQ(Keys(store), "-1|x|9|10|");
  store.SortByKey(true);
  EXPECT_EQ(Keys(store), "10|9|x|-1|");
  store = Parsed("a =\n{\nn = 2\n}\nb =\n{\nn = 1\n}\nc = x\n");
  store.SortBySubDataBaseValue("n");
  // "c" has no store and comes first, then 1 before 2.
  EXPECT_EQ(Keys(store), "c|b|a|");
}

TEST(DataBaseText, LooksAsItAlwaysDid) {
  BVDataBase store;
  store.SetInfoString("Type", "SpotColorsLib");
  store.SetInfoString("Version", "2");
  store.SetString("Name", "My Lib");
  store.SetString("Device/Port", "COM1");
  // Setting the type again changes it in its place, so it still stands before the version.
  store.SetInfoString("Type", "Lib");
  store.GetSubDataBase("Device")->SetInfoString("k", "v");
  // Compared to the last blank: there is one after "Device =" and a tab after the nested "_DBInfo
  // =", but nothing after the one at the top.
  EXPECT_EQ(store.ToText(),
            "_DBInfo =\r\n{\r\n\tType = Lib\r\n\tVersion = 2\r\n}\r\nName = \"My Lib\"\r\n"
            "Device = \r\n{\r\n\t_DBInfo =\t\r\n\t{\r\n\t\tk = v\r\n\t}\r\n\tPort = COM1\r\n}\r\n");
  store.Clear();
  EXPECT_NE(store.ToText().Find("Version = 2"), -1) << "what the store tells of itself stays";
  EXPECT_EQ(BVDataBase().ToText(), "");
}

TEST(DataBaseText, ReadsWhatPeopleWrite) {
  // A note after a bare value belongs to the value, while one after a quoted value is dropped.
  // "#}" ends a hidden block only at the start of a line, so " #} c = 3" is still hidden. A second
  // block replaces the first, a stray "}" ends the reading, and the line end of the text is used
  // again when writing.
  struct {
    const char *text, *same;  // the second one as the store writes it
  } const cases[] = {{"k = v # note\n", "k = \"v # note\"\n"},
                     {"k = \"v\" # note\nl = 1", "k = v\nl = 1\n"},
                     {"k\n=\nl = 1\n", "k = \nl = 1\n"},
                     {"k =", "k = \r\n"},
                     {"\"k\"= v \"w\"\n", "k = \"v \\\"w\\\"\"\n"},
                     {"\xEF\xBB\xBF {\nk = 1\n}\nrest is nothing\n", "k = 1\n"},
                     {"#{ a = 1\n\nb = 2\n #} c = 3\n#} d = 4\n", "d = 4\n"},
                     {"# a = 1\r\rb = 2\r#", "b = 2\r"},
                     {"< a = \"1\" > <b = \"2\">\nc = {\n", "a = 1\nb = 2\nc = {\n"},
                     {"a = 1\n{\nb = 2\n", "a = 1\n{\n\tb = 2\n}\n"},
                     {"a = 1\n{\nb = 2\n}\n{\nc = 3\n}\n", "a = 1\n{\n\tc = 3\n}\n"},
                     {"a = 1\na = 2\n", "a = 1\na = 2\n"},
                     {"a = 1\n}\nb = 2\n", "a = 1\n"},
                     {"", ""}};
  for (const auto& c : cases) EXPECT_STREQ(Parsed(c.text).ToText().CStr(), c.same) << c.text;
  // Three zero characters follow the 1, and the value must not take them in.
  EXPECT_EQ(Parsed(BVString("a = 1\0\0\0", 8)).GetValueAt(0).GetLength(), 1) << "filled up";
}

TEST(DataBaseText, FaultsAreErrorsAndKeepWhatWasRead) {
  // The "=" needs blanks around it. Without one before it, "k=v" as a whole is taken for the key,
  // as the message shows.
  struct {
    const char* text;
    i32 code;
    const char* message;
  } const cases[] = {{"a = 1\nk=v\n", BVError::FormatErr, "Missing \"=\" after \"k=v\""},
                     {"a = 1\nk =v\n", BVError::FormatErr, "Missing \"=\" after \"k\""},
                     {"a = 1\n<b = 2>\n", BVError::FormatErr, ""},
                     {"{\n{\n", BVError::IndexError, ""}};
  for (const auto& c : cases) {
    BVDataBase store;
    try {
      store.Parse(c.text);
      ADD_FAILURE() << c.text;
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), c.code) << c.text;
      EXPECT_STREQ(error.GetMessage(), c.message);
      // The entry before the fault stays; the text without an "a" gives the default 0.
      EXPECT_EQ(store.GetInt("a"), c.text[0] == 'a' ? 1 : 0);
    }
  }
}

TEST(DataBaseText, EndlessNestingIsRefused) {
  BVString text;
  // Reading must stop with an error before the nesting uses up the stack.
  for (int i = 0; i < 100000; ++i) text += "a = 1 \n{\n";
  EXPECT_ERROR(BVError::FormatErr, Parsed(text));
  BVDataBase deepest;
  BVString path = "a";
  // One "a" and 255 more make 256 levels, the deepest path that may be set, and its text must be
  // readable too.
  for (int i = 1; i < 256; ++i) path += "/a";
  deepest.SetString(path, "1");
  EXPECT_EQ(Parsed(deepest.ToText()).GetString(path), "1");
}

// Keys and values of all characters that mean something to the text form.
void FillAtRandom(BVDataBase& store, BVRandom& random, i32 depth) {
  const auto text = [&](i32 longest) {
    // The last two bytes are one character in UTF-8. They are drawn singly, so broken sequences
    // occur as well.
    static const char kCharacters[] = "ab =#{}<>\\\"\t\r\n/\xC3\xA9";
    BVString result;
    for (i32 n = random.NextInt(0, longest); n > 0; --n) {
      // sizeof counts the closing zero, so the last character is at sizeof - 2.
      result += kCharacters[random.NextInt(0, sizeof kCharacters - 2)];
    }
    return result;
  };
  for (i32 n = random.NextInt(0, 5); n > 0; --n) {
    BVDataBase entry;
    entry.SetString("x", text(12));
    // Appending gives several entries with the key "x", which SetString could not make.
    store.Merge(&entry, true);
    // Without a '/' the random key is one key and not a path.
    store.SetString(text(4).ReplaceChar('/', '.'), text(12));
    if (depth < 4 && random.NextInt(0, 2) == 0) {
      BVDataBase* const below = new BVDataBase;
      // There is at least the entry just merged, so the last position exists. The new store passes
      // over to it.
      store.SetSubDataBaseAt(store.GetCount() - 1, below, true);
      FillAtRandom(*below, random, depth + 1);
    }
  }
  if (random.NextInt(0, 3) == 0) store.SetInfoString("Type", text(5));
}

TEST(DataBaseText, WhatWasWrittenReadsBack) {
  BVRandom random;
  // A fixed seed gives the same trees in each run, so a failure can be repeated.
  random.Seed(4);
  for (int i = 0; i < 2000; ++i) {
    BVDataBase store;
    FillAtRandom(store, random, 0);
    const BVString text = store.ToText();
    // The CR LF in front settles the line end before a value with a bare CR or LF can.
    const BVDataBase back = Parsed("\r\n" + text);
    ASSERT_EQ(Keys(back), Keys(store)) << text.CStr();
    // By position the keys are not compared, hence the check of the keys before. Comparing the
    // texts at the end also covers the keys and the information on the levels below.
    ASSERT_TRUE(back.IsEqual(store, true)) << text.CStr();
    ASSERT_EQ(std::string(back.ToText().CStr()), text.CStr());
  }
}

TEST(Variables, ComeFromAStore) {
  BVDataBase store;
  store.SetString("Name", "press");
  // The value looks like a variable itself and must be put in as it is, without being expanded
  // again.
  store.SetString("a/b", "$Name");
  EXPECT_EQ(BVString("$Name-$(a/b), $Name_1 $(Name)x").ExpandVariables(store),
            "press-$Name, press_1 pressx");
  // Unknown names, a lone dollar sign and an unclosed parenthesis stay as written.
  EXPECT_EQ(BVString("$other $(other) 5$ $(").ExpandVariables(store), "$other $other 5$ $(");
  try {
    // With true an unknown name is an error whose message is the variable, without the full stop
    // after it.
    BVString("$Name $other.").ExpandVariables(store, true);
    ADD_FAILURE();
  } catch (const BVError& error) {
    EXPECT_EQ(error.GetCode(), BVError::NotFound);
    EXPECT_STREQ(error.GetMessage(), "$other");
  }
}

}  // namespace
