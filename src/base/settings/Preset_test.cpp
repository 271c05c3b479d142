/*
 * Checks preset lists first in memory, through BVPreset with its filter, lookup and read-only
 * rules, and then on disk, through BVPresetCategory in the fixture's folder. The file tests share
 * one order: name the category, give it its file, load where the test needs it, change presets,
 * save, and look at the file through a fresh BVDataBase or as raw text. Two categories on one file
 * play two programs, so each must keep what the other has saved. The last test goes through the
 * prune modes that Save takes as its argument.
 */
#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "base/settings/PresetCategory.h"

namespace {

using Presets = TestFolder;

// Paths and values by turns.
BVDataBase Make(std::initializer_list<const char*> entries) {
  // The entries must be even in number: the loop steps over two at a time and would otherwise miss
  // the end. A path such as "X/Kind" makes a preset X that holds Kind.
  BVDataBase store;
  for (const char* const* i = entries.begin(); i != entries.end(); i += 2) {
    store.SetString(i[0], i[1]);
  }
  return store;
}

BVFileSpec Spec(const std::string& path) {
  return BVFileSpec(path.c_str());
}

TEST(Preset, FilterHidesPresetsAndPositionsCountTheRest) {
  BVPreset presets;
  presets.GetPresets() =
      Make({"X/Kind", "A", "Y/Kind", "B", "Y/Marked", "1", "Z/Kind", "A", "None", ""});
  // None stands in every expected list because an entry without values of its own is not hidden by
  // a filter. For kOneOf a semicolon parts the values, so "C;B" finds Y by its B, but in quotes it
  // is one text, and X and Z with their A stay hidden. A key that is missing does not count as an
  // empty value either.
  struct {
    u32 kind;
    const char *key, *value, *visible;
  } cases[] = {
      {BVPresetCondition::kEqual, "Kind", "A", "X,Z,None"},
      {BVPresetCondition::kNotEqual, "Kind", "A", "Y,None"},
      {BVPresetCondition::kHasKey, "Marked", "", "Y,None"},
      {BVPresetCondition::kHasNotKey, "Marked", "", "X,Z,None"},
      {BVPresetCondition::kOneOf, "Kind", "C;B", "Y,None"},
      {BVPresetCondition::kOneOf, "Kind", "\"C;A\"", "None"},
      {BVPresetCondition::kOneOf, "Missing", "", "None"},
  };
  for (const auto& c : cases) {
    presets.GetFilter() = {{c.kind, c.key, c.value}};
    BVString visible;
    for (i32 i = 0; i < presets.GetPresetCount(); ++i) {
      if (i) visible += ",";
      visible += presets.GetPresetName(i);
      // Visible positions run without gaps, while the hidden presets still take up an index in the
      // store, so the way there and back must end at the same position.
      EXPECT_EQ(presets.IndexToVisible(presets.VisibleToIndex(i)), i);
    }
    EXPECT_EQ(visible, c.visible) << c.kind << " " << c.value;
  }
  presets.GetFilter() = {};
  // Both calls name the key Kind and one condition remains, so the second has taken the place of
  // the first. What it shows is X, Z and None: position 1 is Z, the hidden Y is not found, and 3
  // is one past the end.
  BVPreset::SetFilterCondition(presets.GetFilter(), 1, "Kind", "B");
  BVPreset::SetFilterCondition(presets.GetFilter(), 0, "Kind", "A");
  ASSERT_EQ(presets.GetFilter().GetCount(), 1);
  presets.SetCurrentPosition(1);
  EXPECT_EQ(presets.GetPresetName(), "Z");
  EXPECT_EQ(presets.GetCurrentPosition(), 1);
  EXPECT_EQ(presets.FindPreset("Y"), -1);
  EXPECT_ERROR(BVError::IndexError, presets.GetPresetName(3));
}

TEST(Preset, FindsByValues) {
  BVPreset presets;
  // By index: 0 is Any, 1 is Coated, 2 is Plain.
  presets.GetPresets() = Make({"Any/Paper", "*", "Any/Ink", "gold", "Coated/Paper", "coated,matt",
                               "Coated/Ink", "*", "Plain/Paper", "plain", "Plain/Ink", "K"});
  // Here the last argument lets "k" find "K". A star is plain text to this search: Coated with its
  // star for Ink comes before Plain, and still the answer is 2.
  EXPECT_EQ(presets.FindPresetByValue("Ink", "k", false), -1);
  EXPECT_EQ(presets.FindPresetByValue("Ink", "k", true), 2);
  // For several values the last argument has another meaning: true compares the texts as they
  // stand, false lets a star in the preset match whatever is asked and a comma list match by one
  // of its parts. So "matt" and "K" lead to Coated with false and nowhere with true.
  EXPECT_EQ(presets.FindPresetByValues({"Paper", "Ink"}, {"plain", "K"}, true), 2);
  EXPECT_EQ(presets.FindPresetByValues({"Paper", "Ink"}, {"matt", "K"}, true), -1);
  EXPECT_EQ(presets.FindPresetByValues({"Paper", "Ink"}, {"matt", "K"}, false), 1);
  EXPECT_EQ(presets.FindPresetByValues({"Paper", "Ink"}, {"*", "gold"}, false), 0);
  // "glossy" gets past the star of Any, but "M" is not its "gold": all values have to fit the same
  // preset.
  EXPECT_EQ(presets.FindPresetByValues({"Paper", "Ink"}, {"glossy", "M"}, false), -1);
  EXPECT_EQ(presets.FindMatchingPreset({{BVPresetCondition::kEqual, "Ink", "K"}}), 2);
}

TEST(Preset, CurrentPresetAndReadOnlyOnes) {
  BVPreset presets;
  EXPECT_ERROR(BVError::IndexError, presets.SetString("Gamma", "2"));
  // A name that does not exist yet may be selected. Reading its data is still an error; the first
  // SetString makes the preset.
  presets.SelectPreset("New");
  EXPECT_ERROR(BVError::IndexError, presets.GetCurrentDataBase());
  presets.SetString("Gamma", "2");
  presets.SetString("ReadOnly", "true");
  // Writing the value that is there already changes nothing and passes even on a read-only preset;
  // a different value raises the error.
  presets.SetString("Gamma", "2");
  EXPECT_ERROR(BVError::ErrReadOnly, presets.SetString("Gamma", "3"));
  EXPECT_ERROR(BVError::ErrReadOnly, presets.SetPresetString(0, "Gamma", "3"));
  EXPECT_ERROR(BVError::ErrReadOnly, presets.SetPresetData(0, BVDataBase()));
  // The last argument forces the write past the read-only check.
  presets.SetString("Gamma", "3", true);
  EXPECT_EQ(presets.GetString("Gamma"), "3");
  // The ReadOnly entry itself may be changed without force. With "2" the preset is still
  // read-only, as the next line shows.
  presets.SetString("ReadOnly", "2");
  EXPECT_ERROR(BVError::ErrReadOnly, presets.SetCurrentData(BVDataBase()));
  // The position -1 removes all entries, here even from a read-only preset. The emptied preset
  // itself stays, hence the count of 1 at the end.
  presets.RemoveCurrentEntry(-1);
  EXPECT_EQ(presets.GetCurrentEntryCount(), 0);
  // With the empty name selected, HasKey answers false, where SetString without a preset raised an
  // error.
  presets.SelectPreset("");
  EXPECT_FALSE(presets.HasKey("Gamma"));
  EXPECT_EQ(presets.GetPresetCount(), 1);
}

TEST_F(Presets, FileAndBuiltInOnesComeTogether) {
  const std::string file = folder + "Presets.txt";
  Make({"Links/P/Gamma", "3", "Links/P/Ink", "K", "Links/Q/Gamma", "4", "Other/A/B", "1"})
      .Save(Spec(file));
  const BVDataBase builtIn = Make({"Links/P/Gamma", "2", "Links/Fixed/ReadOnly", "5"});
  BVPresetCategory links;
  links.Init("Links", builtIn, true, "Presets.txt", BVFileSpec::kTemporaryFolder);
  // This has to come after Init, which names a file in the temporary folder, and before Load,
  // which reads the file set last.
  links.SetPresetFileSpec(Spec(file));
  links.Load();
  // Built-in presets come first, then those that only the file has: P, Fixed, Q. P is in both, so
  // its built-in Gamma of 2 wins over the 3 in the file, while Ink, which only the file knows, is
  // added to it.
  ASSERT_EQ(links.GetPresetCount(), 3);
  EXPECT_EQ(links.GetPresetName(0), "P");
  EXPECT_EQ(links.GetPresetString(0, "Gamma"), "2");
  EXPECT_EQ(links.GetPresetString(0, "Ink"), "K");
  EXPECT_EQ(links.GetPresetName(2), "Q");

  links.SetPresetString(2, "Gamma", "5");
  // Fixed is read-only and is left out of the file. Other belongs to no preset of this category
  // and must come through the save unchanged.
  ASSERT_TRUE(links.Save(BVPresetCategory::kPruneReadOnly));
  BVDataBase saved;
  saved.Load(Spec(file));
  EXPECT_EQ(saved.GetString("Links/Q/Gamma"), "5");
  EXPECT_EQ(saved.GetString("Other/A/B"), "1");
  EXPECT_FALSE(saved.HasKey("Links/Fixed"));
  // Load has added Ink to P in the category; the data base handed to Init must not have changed
  // with it.
  EXPECT_EQ(builtIn.GetString("Links/P/Ink"), "");
}

TEST_F(Presets, BuiltInOnesMayHaveAFileOfTheirOwn) {
  const std::string builtIn = folder + "BuiltIn.txt", file = folder + "Presets.txt";
  Make({"Links/P/Gamma", "2"}).Save(Spec(builtIn));
  // Q comes first in this file, yet P gets position 0, since the built-in presets are put before
  // those of the preset file.
  Make({"Links/Q/Gamma", "4", "Links/P/Gamma", "3"}).Save(Spec(file));
  BVPresetCategory links;
  links.SetName("Links");
  links.SetDefaultFileSpec(Spec(builtIn));
  links.SetPresetFileSpec(Spec(file));
  links.Load();
  ASSERT_EQ(links.GetPresetCount(), 2);
  EXPECT_EQ(links.GetPresetName(0), "P");
  EXPECT_EQ(links.GetPresetString(0, "Gamma"), "2");
  EXPECT_EQ(links.GetPresetString(1, "Gamma"), "4");
}

TEST_F(Presets, FileThatDoesNotReadWholeIsLeftAlone) {
  // The text breaks off inside Links. Had Save replaced the file with what could be read of it,
  // the rest would be lost for good.
  const char* damaged = "Other = \n{\nA = 1\n}\nLinks { P";
  BVPresetCategory links;
  links.SetName("Links");
  links.SetPresetFileSpec(Spec(Put("Presets.txt", damaged)));
  // There is no Load before this, so Save has to notice the damage by itself.
  links.SelectPreset("Mine");
  EXPECT_FALSE(links.Save(BVPresetCategory::kPruneNothing));
  EXPECT_EQ(Text("Presets.txt"), damaged);
}

// The file lies on a share that is away for a moment, or belongs to somebody else for that long.
TEST_F(Presets, FileThatCannotBeReadIsNotReplaced) {
  const std::string saved = "Other =\n{\n  A = 1\n}\n";
  std::filesystem::create_directory(folder + "share");
  Put("share/Presets.txt", saved);
  // The target is relative to the folder of the link, so renaming "share" leaves a link that leads
  // nowhere.
  std::filesystem::create_symlink("share/Presets.txt", folder + "Presets.txt");
  BVPresetCategory links;
  links.SetName("Links");
  links.SetPresetFileSpec(Spec(folder + "Presets.txt"));
  links.Load();
  links.SelectPreset("Mine");
  std::filesystem::rename(folder + "share", folder + "away");
  // A file that cannot be reached now must not pass for one that does not exist; otherwise Save
  // would start a new one without Other.
  EXPECT_FALSE(links.Save(BVPresetCategory::kPruneNothing));
  std::filesystem::rename(folder + "away", folder + "share");
  EXPECT_EQ(Text("share/Presets.txt"), saved);
  EXPECT_TRUE(links.Save(BVPresetCategory::kPruneNothing));
  // Save must write to the file behind the link, not put a plain file in the place of the link.
  EXPECT_TRUE(std::filesystem::is_symlink(folder + "Presets.txt"));
  EXPECT_NE(Text("share/Presets.txt").find("A = 1"), std::string::npos) << "what others saved";
  // Permissions do not stop root, so the case below would prove nothing for it.
  if (geteuid() == 0) return;  // who may read everything
  std::filesystem::permissions(folder + "share/Presets.txt", std::filesystem::perms::none);
  EXPECT_FALSE(links.Save(BVPresetCategory::kPruneNothing));
}

// As two programs with one preset file.
TEST_F(Presets, SavesOfOtherProgramsAreKept) {
  const BVFileSpec file = Spec(Put("Presets.txt",
                                   "Links =\n{\n  Old =\n  {\n    A = 1\n  }\n  Both =\n  {\n"
                                   "    A = 1\n  }\n  Gone =\n  {\n    A = 1\n  }\n}\n"));
  BVPresetCategory one, two;
  for (BVPresetCategory* links : {&one, &two}) {
    links->SetName("Links");
    links->SetPresetFileSpec(file);
    links->Load();
    // Both programs remove Gone after loading it, so it has to vanish from the file and not come
    // back as somebody else's preset.
    links->GetPresets().Remove("Gone");
  }
  // Each call is one full turn of a program: change one preset, then save at once.
  const auto set = [](BVPresetCategory& links, const char* name, const char* value) {
    links.SelectPreset(name);
    links.SetString("A", value);
    EXPECT_TRUE(links.Save(BVPresetCategory::kPruneNothing));
  };
  const auto list = [&file] {
    BVDataBase saved;
    saved.Load(file);
    const BVDataBase& links = *saved.FindSubDataBase("Links");
    std::string text;
    for (i32 i = 0; i < links.GetCount(); ++i) {
      text += (links.GetKeyAt(i) + "=" + links.GetSubDataBaseAt(i)->GetString("A") + ";").CStr();
    }
    return text;
  };
  set(one, "Old", "of one");
  set(two, "New", "of two");
  // The second program still had Old with its 1 when it saved New. It had not changed Old itself,
  // so the value of the first one stays.
  EXPECT_EQ(list(), "Old=of one;Both=1;New=of two;");
  // Saving also brings the changes of the others into memory.
  EXPECT_EQ(two.GetPresetString(0, "A"), "of one");
  set(one, "Both", "of one");
  set(two, "Both", "of two");  // changed by both: the last one counts
  set(one, "Last", "of one");
  // When the first program saves Last, its own older value of Both must not return: it was saved
  // before, so it no longer counts as a change.
  EXPECT_EQ(list(), "Old=of one;Both=of two;New=of two;Last=of one;");
}

TEST_F(Presets, SavesOfOtherProgramsAreSeen) {
  const BVFileSpec file =
      Spec(Put("Presets.txt",
               "Links =\n{\n  Mine =\n  {\n    A = 1\n  }\n  Theirs =\n  {\n    A = 1\n  }\n}\n"));
  BVPresetCategory server, other;
  for (BVPresetCategory* links : {&server, &other}) {
    links->SetName("Links");
    links->SetPresetFileSpec(file);
    links->Load();
  }
  const auto list = [](BVPresetCategory& links) {
    std::string text;
    for (i32 i = 0; i < links.GetPresetCount(); ++i) {
      text += (links.GetPresetName(i) + "=" + links.GetPresetString(i, "A") + ";").CStr();
    }
    return text;
  };
  // Unlike its namesake in the test above, this one does not save.
  const auto set = [](BVPresetCategory& links, const char* name, const char* value) {
    links.SelectPreset(name);
    links.SetString("A", value);
  };
  set(server, "Mine", "not saved");
  // The second round shows that what the server took over in the first is not mistaken for a
  // change of its own: Theirs has to go on from 2 to 3.
  for (const char* value : {"2", "3"}) {
    set(other, "Mine", value);
    set(other, "Theirs", value);
    set(other, "New", value);
    EXPECT_TRUE(other.Save(BVPresetCategory::kPruneNothing));
    // Mine was changed here and not saved, so it keeps its value; Theirs and New follow the file.
    server.TakeOver();
    const std::string now = value;
    EXPECT_EQ(list(server), "Mine=not saved;Theirs=" + now + ";New=" + now + ";");
  }
  // The file has 3 for Mine by now, and the server's unsaved value replaces it, as the later save
  // counts. The other program has saved its own 3, so it accepts the new value.
  EXPECT_TRUE(server.Save(BVPresetCategory::kPruneNothing));
  other.TakeOver();
  EXPECT_EQ(list(other), "Mine=not saved;Theirs=3;New=3;");
}

// Most of the text is that of the save before.
TEST_F(Presets, ManySavesWriteWhatOneWouldWrite) {
  const BVFileSpec file = Spec(
      Put("Presets.txt", "_DBInfo =\n{\n  V = 1\n}\nA =\n{\n  B = 1\n}\nLinks =\n{\n}\nC = 2\n"));
  BVPresetCategory links;
  links.SetName("Links");
  links.SetPresetFileSpec(file);
  links.Load();
  // Compares the file with two texts: its own content written out afresh, which shows that the
  // layout is that of a full save, and the same content with Links rebuilt from the presets in
  // memory, which shows that nothing is stale. A and C lie before and behind Links and must give
  // "1" and "2" still.
  const auto check = [&](const char* what) {
    ASSERT_TRUE(links.Save(BVPresetCategory::kPruneReadOnly)) << what;
    BVDataBase expected;
    expected.Load(file);
    EXPECT_EQ(Text("Presets.txt"), expected.ToText().CStr()) << what;
    // Pruning removes entries, so it works on a copy and leaves the presets of the category as
    // they are.
    const BVPtr<BVDataBase> presets = BVNew<BVDataBase>();
    presets->Merge(&links.GetPresets());
    BVPresetCategory::PrunePresets(*presets, BVPresetCategory::kPruneReadOnly);
    expected.SetSubDataBase("Links", presets.Get());
    EXPECT_EQ(Text("Presets.txt"), expected.ToText().CStr()) << what;
    EXPECT_EQ(expected.GetString("A/B") + expected.GetString("C"), "12") << what;
  };
  for (const char* name : {"One", "Two words", "#3", ""}) {
    // The key is new each time and lands at the end, which is why the last position is the one to
    // receive the data.
    links.GetPresets().SetString(name, "");
    links.GetPresets().SetSubDataBaseAt(links.GetPresets().GetCount() - 1,
                                        BVNew<BVDataBase>(Make({"X", "a b", "Y/Z", name})).Get());
    check(name);
  }
  // The change lies two levels below Links; a save that reuses earlier text has to notice it all
  // the same.
  links.GetPresets().GetSubDataBaseAt(0)->SetString("Y/Z", "deep");
  check("a value deep inside");
  links.GetPresets().SetValueAt(1, "its own");
  check("the value of a preset itself");
  links.GetPresets().GetSubDataBaseAt(2)->SetInt("ReadOnly", 1);
  check("one that is not saved");
  links.GetPresets().RemoveAt(0);
  check("one less");
  // Append does not look for the key first, so a second "#3" can be added, and text kept from
  // earlier saves must not be mixed up by name.
  links.GetPresets().Append("#3", "", BVNew<BVDataBase>(Make({"X", "twice"})));
  check("one key twice");
}

// With hundreds of presets in the file, one more is written beside them.
TEST_F(Presets, NewOnesAreAddedToTheFileInOneStep) {
  const std::string path = folder + "Presets.txt";
  // The value holds a line end, braces and a "#", which would upset the reading of the file if
  // they were written bare.
  const auto save = [&](BVPresetCategory& links, const std::string& name) {
    links.SelectPreset(name.c_str());
    links.SetString("Value", (name + "\n{ # }").c_str());
    EXPECT_TRUE(links.Save(BVPresetCategory::kPruneNothing));
  };
  const auto list = [&] {
    BVDataBase file;
    EXPECT_TRUE(file.Load(Spec(path)));
    // Other and Links: a preset that slipped out of the block of Links would raise this count.
    EXPECT_EQ(file.GetCount(), 2);
    const BVDataBase& presets = *file.FindSubDataBase("Links");
    std::string names;
    for (i32 i = 0; i < presets.GetCount(); ++i) {
      const BVString name = presets.GetKeyAt(i);
      EXPECT_EQ(presets.GetSubDataBaseAt(i)->GetString("Value"), name + "\n{ # }");
      names += (name + ";").CStr();
    }
    return names;
  };
  for (const char* lineEnd : {"\n", "\r\n"}) {
    const std::string end = lineEnd;
    Put("Presets.txt", "Other =" + end + "{" + end + "\tA = 1" + end + "}" + end);
    BVPresetCategory links;
    links.SetName("Links");
    links.SetPresetFileSpec(Spec(path));
    links.Load();
    save(links, "First");
    std::string names = "First;";
    i32 addedCount = 0;
    for (i32 i = 0; i < 20; ++i) {
      const std::string before = Text("Presets.txt"), name = "New " + std::to_string(i);
      save(links, name);
      const std::string after = Text("Presets.txt");
      // The place of the last closing brace, just before the final line end: with 100 bytes and
      // "\r\n" it is 100 - 2 - 1 = 97.
      const size_t brace = before.size() - end.size() - 1;
      // A blank where the brace was shows that the file was extended in place: the old block was
      // opened again and the new preset written behind it. A file written whole would have other
      // text there.
      if (after.size() > before.size() && after[brace] == ' ') {
        ++addedCount;
        // The power fails before the last step, with any part of the new text on the disk.
        for (size_t size = before.size(); size <= after.size() && i == 1; ++size) {
          // Rebuilds the state before the last step: the old brace is still there and the added
          // text starts with "#{". Cut at any length, this must read as the old presets without
          // the new one.
          Put("Presets.txt", (before + "#{" + after.substr(before.size() + 2)).substr(0, size));
          ASSERT_EQ(list(), names) << size;
        }
        // Puts the finished file back, as the next round goes on from it.
        if (i == 1) Put("Presets.txt", after);
      }
      names += name + ";";
      ASSERT_EQ(list(), names);
    }
    EXPECT_GT(addedCount, 15) << "all but those where two sectors meet";

    // Both names now lead to the same bytes, so writing in place would change the copy too. Save
    // has to write a new file here.
    std::filesystem::create_hard_link(path, folder + "copy");
    const std::string kept = Text("copy");
    save(links, "Last");
    EXPECT_EQ(Text("copy"), kept) << "somebody's copy";
    EXPECT_EQ(list(), names + "Last;");
    // The name must be free again, or making the link would fail in the round with the other line
    // end.
    std::filesystem::remove(folder + "copy");
  }
}

TEST(Preset, PruneModes) {
  // Indexed by mode. 0 removes nothing, 1 drops Five, 2 leaves Five alone, 3 removes all and 4
  // drops Changed. True shows that the text "true" is not treated like the 5 here: it stays in
  // mode 1 and goes in mode 2.
  const char* names[] = {"Plain,Five,True,Changed", "Plain,True,Changed", "Five", "",
                         "Plain,Five,True"};
  for (u32 mode = 0; mode < 5; ++mode) {
    BVDataBase store = Make({"Plain/A", "1", "Five/ReadOnly", "5", "True/ReadOnly", "true",
                             "Changed/Modified", "true"});
    BVPresetCategory::PrunePresets(store, mode);
    BVString left;
    for (i32 i = 0; i < store.GetCount(); ++i) left += (i ? "," : "") + store.GetKeyAt(i);
    EXPECT_EQ(left, names[mode]) << mode;
  }
}

}  // namespace
