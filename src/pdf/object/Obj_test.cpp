/*
 * Tests PDFObj as its callers see it: conversion of numbers, sharing and release of containers,
 * editing of dictionaries and arrays, references, comparison and the short text shown to people.
 * Tests that need names, references or parsed text make a PDFDoc of their own, so none depends on
 * another. Several are tables of cases run by one loop, and the editing tests are sequences in
 * which each step relies on the state left by the one before.
 */
#include "pdf/object/Obj.h"

#include <cmath>
#include <utility>

#include "base/core/Error_test.h"
#include "pdf/object/Doc_test.h"

namespace {

// Gives an empty text when nothing is raised, so a test that expects a message fails then too.
// Exceptions other than BVError pass through.
std::string GetMessage(const std::function<void()>& work) {
  try {
    work();
  } catch (const BVError& error) {
    return error.GetMessage();
  }
  return "";
}

// Reals are rounded to the nearest whole number and held within the range of the result, with NaN
// read as 0. A 64-bit int read as 32 bits keeps its low half instead: 2^32 + 5 gives 5.
TEST(PDFObj, NumbersAreReadAsTheOtherKind) {
  struct {
    PDFObj value;
    i32 whole;
    i64 longWhole;
  } const cases[] = {
      {2.5, 3, 3},
      {-2.7, -3, -3},
      {3.49, 3, 3},
      {-30.0, -30, -30},
      {(i64{1} << 32) + 5, 5, (i64{1} << 32) + 5},
      {1e300, INT32_MAX, INT64_MAX},
      {-1e300, INT32_MIN, INT64_MIN},
      {std::nan(""), 0, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.value.GetInt(), c.whole);
    EXPECT_EQ(c.value.GetInt64(), c.longWhole);
  }
  EXPECT_EQ(PDFObj(7).GetReal(), 7.0);
  EXPECT_EQ(GetMessage([] { PDFObj("Type"_pdf).GetInt(); }), "pdfErrExpectedNumber");
  EXPECT_EQ(GetMessage([] { PDFObj(1).ArraySize(); }), "expected array, not int");
  EXPECT_EQ(GetMessage([] { PDFObj{PDFAtom{}}; }), "pdfErrBadParm");
}

TEST(PDFObj, CopiesShareWhatTheyContain) {
  // Everything made in the block below must be gone when it ends, so the count has to be taken
  // before it.
  const i64 before = BVObject::CountLiving();
  {
    const PDFObj dict = PDFObj::NewDict(), copy = dict;
    copy.DictSet("Type"_pdf, "Page"_pdf);
    dict.DictSet("Kids"_pdf, PDFObj::NewArray());
    EXPECT_EQ(dict.DictSize(), 2);
    EXPECT_TRUE(dict.DictGet("Type"_pdf).IsName("Page"_pdf));
    PDFObj moved = dict;
    const PDFObj taken = std::move(moved);
    EXPECT_TRUE(moved.IsNull());
    EXPECT_TRUE(PDFObj::IsSame(taken, copy));
  }
  EXPECT_EQ(BVObject::CountLiving(), before);
}

TEST(PDFObj, EntriesAreSortedAndNullRemovesThem) {
  PDFDoc doc;
  const PDFObj dict = doc.NewDict(false);
  const char* const names[] = {"b", "a", "c", "ab", "B"};
  for (const char* name : names) dict.DictSet(doc.InternName(name), 1);
  std::string order;
  // The order is that of the bytes, which puts capitals before small letters and "a" before "ab".
  for (i32 i = 0; i < dict.DictSize(); ++i) order += std::string(dict.DictKeyAt(i).CStr()) + " ";
  EXPECT_EQ(order, "B a ab b c ");
  dict.DictSet(doc.InternName("ab"), PDFObj());
  // Unlike a direct null, a reference to nothing does not remove the entry. Of five entries only
  // "ab" is gone, yet "a" reads as null and yields the default.
  dict.DictSet(doc.InternName("a"), doc.MakeRefValue(99, 0));  // to nothing
  EXPECT_EQ(dict.DictSize(), 4);
  EXPECT_TRUE(dict.DictGet(doc.InternName("a")).IsNull());
  EXPECT_EQ(dict.DictGetInt(doc.InternName("a"), 7), 7);
  EXPECT_ERROR(BVError::IndexError, dict.DictKeyAt(4));
  // The indices have to ascend. The next call takes "B" and "b" out of B, a, b, c, which leaves
  // "c" at index 1.
  EXPECT_ERROR(BVError::IndexError, dict.DictRemoveIndices({2, 1}));
  dict.DictRemoveIndices({0, 2});
  EXPECT_STREQ(dict.DictKeyAt(1).CStr(), "c");
  EXPECT_EQ(GetMessage([&] { dict.DictGetChecked("N"_pdf, PDFObj::kInt); }),
            "Entry \"N\" not found or null - expected: int");
  dict.DictSet("N"_pdf, true);
  EXPECT_EQ(GetMessage([&] { dict.DictGetChecked("N"_pdf, PDFObj::kInt); }),
            "Entry \"N\" has type bool - expected: int");
  const PDFObj other = doc.NewDict(false);
  dict.DictMoveEntry("N"_pdf, "K"_pdf, other);
  EXPECT_TRUE(!dict.DictHas("N"_pdf) && other.DictGet("K"_pdf).GetBool());
}

TEST(PDFObj, ArraysGrowWhereTheyAreWritten) {
  const PDFObj array = PDFObj::NewArray();
  // Writing behind the end fills the gap with nulls: three nulls and 7, then 1 in front and 2.0
  // behind make six items.
  array.ArrayInsert(3, 7);
  array.ArrayInsert(0, 1);
  array.ArrayAppend(2.0);
  EXPECT_EQ(array.ArraySize(), 6);
  // The search is by value and not by type, so int 2 finds the real 2.0.
  EXPECT_EQ(array.ArrayFind(2), 5);
  EXPECT_EQ(array.ArrayFind(9), -1);
  // An index behind the end removes nothing. After the first item goes too, 7 has moved from 4 to
  // 3.
  array.ArrayRemove(17);
  array.ArrayRemove(0);
  EXPECT_EQ(array.ArrayAt(3).GetInt(), 7);
  EXPECT_TRUE(array.ArrayAt(-1).IsNull() && array.ArrayAt(5).IsNull());
  EXPECT_ERROR(BVError::IndexError, array.ArraySet(-1, 1));
}

TEST(PDFObj, ReferencesAreFollowedButNotForever) {
  PDFDoc doc;
  const PDFObj number = doc.NewInt(true, 12);
  EXPECT_EQ(number.GetOwnType(), PDFObj::kRef);
  EXPECT_EQ(number.GetType(), PDFObj::kInt);
  EXPECT_EQ(number.GetInt(), 12);
  // Object 2 is a reference to itself, so following it must give up and yield null.
  const PDFObj circle = doc.MakeRefValue(2, 0);
  doc.AddObject(circle, 2);
  EXPECT_TRUE(circle.IsNull());
  EXPECT_FALSE(doc.MakeRefValue(3, 0).Exists());
  EXPECT_ERROR(BVError::PtrInvalid, PDFObj::NewRef(nullptr, 1, 0).GetType());
}

TEST(PDFObj, ComparesValuesAndContents) {
  PDFDoc doc;
  const auto parse = [&](const char* text) { return doc.ParseString(text); };
  EXPECT_TRUE(PDFObj::Equals(3, 3.0));
  EXPECT_TRUE(PDFObj::Equals(parse("(ab)"), parse("<6162>")));
  // Both hold a zero inside, and only the type tells them apart.
  EXPECT_FALSE(PDFObj::IsSame(PDFObj(0), PDFObj(false)));
  struct {
    const char *a, *b;
    const char* difference;  // null when there is none
  } const cases[] = {
      {"<</A[1(x)]>>", "<</A [1 <78>]>>", nullptr},
      {"[1 [2]]", "[1 [3]]", "array element 1: array element 0"},
      {"<</A<</B 1>>>>", "<</A<</B 2>>>>", "dict entry A: dict entry B"},
      {"<</A 1>>", "<<>>", "dict size"},
      {"<</A 1>>stream\nabc\nendstream", "<</A 1>>stream\nabc\nendstream", nullptr},
      {"<</A 1>>stream\nabc\nendstream", "<</A 1>>stream\nabd\nendstream", ""},
  };
  for (const auto& c : cases) {
    BVString message;
    const PDFObj a = parse(c.a), b = parse(c.b);
    // Containers are equal here only if they are the same object, and each parse makes new ones.
    // Compare looks at the contents.
    EXPECT_FALSE(PDFObj::Equals(a, b));
    EXPECT_EQ(PDFObj::Compare(a, b, 5, 0, &message), !c.difference) << c.a;
    // Differing stream data have no place to name, so the message stays empty though the
    // comparison fails.
    EXPECT_STREQ(message.CStr(), c.difference ? c.difference : "");
  }
}

// Two lists of 40 levels, each of which holds the next one twice, the last one the first.
TEST(PDFObj, ComparesWhatIsSharedOnce) {
  PDFDoc doc;
  for (u32 i = 1; i <= 80; ++i) {
    // Objects 40 and 80 close the two circles by pointing back to 1 and 41. Without a record of
    // the pairs, the doubled items would ask for about 2^40 comparisons.
    const PDFObj next = doc.MakeRefValue(i % 40 ? i + 1 : i - 39, 0);
    const PDFObj array = doc.NewArray(false);
    array.ArrayAppend(next);
    array.ArrayAppend(next);
    doc.AddObject(array, i);
  }
  EXPECT_TRUE(PDFObj::Compare(doc.MakeRef(1), doc.MakeRef(41), 3));
}

// Strings are cut at a line break or after 101 characters and then get dots, control characters
// become a point, and containers show only their size.
TEST(PDFObj, IsShownToPeople) {
  PDFDoc doc;
  const BVString dots = "...";
  struct {
    PDFObj value;
    BVString text;
  } const cases[] = {
      {PDFObj(), "null"},
      {1.5, "1.5"},
      {2.0, "2"},
      {true, "true"},
      {"Type"_pdf, "Type"},
      {PDFObj::NewString("ab\ncd"), "ab..."},
      {PDFObj::NewString(BVString("x\x01y")), "x.y"},
      {PDFObj::NewString(BVString(std::string(300, 'z').c_str())),
       BVString(std::string(101, 'z').c_str()) + dots},
      {doc.ParseString("[1 2]"), "Array [2]"},
      {doc.ParseString("<</A 1>>"), "Dict [1]"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.value.ToString(), c.text);
  EXPECT_STREQ(PDFTypeName(9), "?");
}

}  // namespace
