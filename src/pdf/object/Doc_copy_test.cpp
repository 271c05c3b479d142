/*
 * Checks how values are copied between documents and within one, and which objects count as
 * unused. The tests parse small files made in memory or add objects to an empty document, then
 * compare object numbers, counts and stream data. Expected counts include entry 0, so an empty
 * document has a count of 1 and its first object gets number 1. Each call of CopyObject starts
 * afresh, so copying the same object twice gives two new objects.
 */
#include "base/core/Error_test.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/ObjEnum.h"

namespace {

TEST(PDFCopy, BetweenDocuments) {
  // The stream claims 99 bytes but holds the five of "4142>", so the Length checked at the end
  // must come from the data.
  const BVPtr<BVStream> input = MakeInput(MakePDF(
      {"<</Type/Catalog/Own#20Name[/Other#20Name<0AFF>3 0 R 3 0 R]/Gone 9 0 R>>", "(two)",
       "<</Length 99/Filter/ASCIIHexDecode/Me 3 0 R/Next 2 0 R>>stream\n4142>\nendstream"}));
  PDFDoc source, target;
  source.Open(input);
  const PDFObj root = source.GetObject(1);
  // Without following references nothing is added to the target, and the reference still belongs
  // to the source.
  const PDFObj kept = target.CopyObject(root, false);
  EXPECT_EQ(kept.DictGet(target.InternName("Own Name")).ArrayAt(2).GetOwner(), &source);
  EXPECT_EQ(target.GetObjectCount(), 1);

  const PDFObj copy = target.CopyObject(root, true);
  const PDFObj& list = copy.DictGet(target.InternName("Own Name"));
  EXPECT_TRUE(list.ArrayAt(0).IsName(target.InternName("Other Name")));
  EXPECT_TRUE(list.ArrayAt(1).IsHexString());
  // Each object once, also where it leads back to itself.
  const PDFObj& stream = list.ArrayAt(2);
  EXPECT_TRUE(stream.IsRef() && stream.GetOwner() == &target);
  EXPECT_TRUE(PDFObj::IsSame(stream, list.ArrayAt(3)));
  EXPECT_TRUE(PDFObj::IsSame(stream, stream.DictGet(target.InternName("Me"))));
  EXPECT_TRUE(target.GetEntry(stream.GetObjNum()).flags & PDFXrefEntry::kChanged);
  // Entry 0, the stream, the string under Next and the null for object 9. The catalog itself was
  // copied as a direct value.
  EXPECT_EQ(target.GetObjectCount(), 4);  // with a null for what is gone
  // Closed before the data is read, which shows that the copy does not depend on the source.
  source.Close();
  EXPECT_EQ(ReadData(stream), "AB");
  EXPECT_EQ(ReadData(stream, PDFStream::kStored), "4142>");
  EXPECT_EQ(stream.DictGet("Length"_pdf).GetInt(), 5);
}

TEST(PDFCopy, TopReferencesAndMissingObjects) {
  PDFDoc doc;
  const PDFObj list = doc.NewArray(true);
  list.ArrayAppend(list);
  const PDFObj direct = doc.CopyObject(list, true, true);
  EXPECT_EQ(direct.GetOwnType(), PDFObj::kArray);
  // The list is object 1. Its direct copy meets the reference to it and makes object 2; the next
  // call makes object 3.
  EXPECT_EQ(direct.ArrayAt(0).GetObjNum(), 2u);
  EXPECT_EQ(doc.CopyObject(list, true).GetObjNum(), 3u);
  EXPECT_TRUE(PDFObj::IsSame(doc.CopyObject(list, false, true), list));
  EXPECT_ERROR(BVError::PDFError, doc.CopyObject(doc.MakeRefValue(50, 0), true, false, true));
  // A direct array inside itself has no reference at which the circle could close, so the nesting
  // limit has to end the copy.
  const PDFObj endless = doc.NewArray(false);
  endless.ArrayAppend(endless);
  EXPECT_ERROR(BVError::PDFError, endless.Clone());
  endless.ArrayRemove(0);
}

// Chains of objects may be longer than the stack is deep.
TEST(PDFCopy, LongChains) {
  constexpr i32 kCount = 50000;
  PDFDoc doc, target;
  // Object i holds a reference to i + 1, and the last one leads to 50001, which does not exist.
  // The target gets a null for it, hence 50001 objects and entry 0.
  for (i32 i = 1; i <= kCount; ++i)
    doc.NewArray(true).ArrayAppend(doc.MakeRefValue(static_cast<u32>(i) + 1, 0));
  target.CopyObject(doc.MakeRef(1), true);
  EXPECT_EQ(target.GetObjectCount(), kCount + 2);
  doc.SetRoot(doc.MakeRef(1));
  EXPECT_EQ(doc.RemoveUnusedObjects(true), 0);
}

TEST(PDFCopy, StreamsThatAreNotEncodedYet) {
  PDFDoc doc;
  // The filter is named but the data is still plain, and the copy must keep that state rather than
  // take the text for compressed data.
  const PDFObj stream =
      doc.NewStream(false, {MakeInput("plain")}, doc.ParseString("<</Filter/FlateDecode>>"));
  const PDFObj copy = stream.Clone();
  EXPECT_EQ(ReadData(copy), "plain");
  EXPECT_FALSE(copy.AsStream()->GetData().encoded);
  stream.SetStreamData(MakeInput("other"), false);
  EXPECT_EQ(ReadData(copy), "plain");

  const PDFObj entries = doc.ParseString("<</A 1/B 2>>"), target = doc.ParseString("<</B 3/C 4>>");
  doc.CopyDictEntries(entries, target, true);
  EXPECT_TRUE(doc.ObjectToString(target) == "<<\n\t/A 1\n\t/B 2\n\t/C 4\n>>");
}

TEST(PDFUnused, ObjectsThatNothingLeadsTo) {
  const BVPtr<BVStream> input = MakeInput(
      MakePDF({"<</Type/Catalog/Next 2 0 R/_BV_VALUES 3 0 R/Far 5000000 0 R>>", "[1 0 R]",
               "(private)", "(unused)", "<</Title(T)>>",
               MakeStreamObject("/Type/ObjStm/N 0/First 0/Extends 7 0 R", ""), "(kept)", "<</Bad"},
              "/Info 5 0 R"));
  PDFDoc doc;
  doc.Open(input);
  // Passing false only counts, so the next call still finds the same three. Object 3 hangs on
  // _BV_VALUES alone, which does not count as a use, nothing leads to 4, and 8 is damaged. The
  // object stream 6 stays although nothing names it, and it keeps 7 through Extends.
  EXPECT_EQ(doc.RemoveUnusedObjects(false), 3);
  EXPECT_EQ(doc.RemoveUnusedObjects(true), 3);
  EXPECT_EQ(doc.RemoveUnusedObjects(true), 0);
  for (u32 number : {3, 4, 8}) EXPECT_TRUE(doc.GetEntry(number).flags & PDFXrefEntry::kFree);
  // Freed objects keep their entries, and the reference to 5000000 does not stretch the table.
  EXPECT_EQ(doc.GetObjectCount(), 9);

  struct First : ObjEnum {
    bool Visit(const PDFObj&) override { return ++count < 2; }
    int count = 0;
  } visitor;
  doc.ClearVisitMarks();
  EXPECT_FALSE(doc.EnumerateObjects(doc.GetRoot(), visitor, true));
  EXPECT_EQ(visitor.count, 2);
  // The marks of the first walk are still set. Another visit would return false, so true means
  // that the visitor was not called again.
  EXPECT_TRUE(doc.EnumerateObjects(doc.GetRoot(), visitor, true));  // visited
  PDFDoc begun;
  begun.NewInt(true, 1);
  // Without a catalog nothing can be reached, yet the objects of a document just begun must not
  // count as unused.
  EXPECT_EQ(begun.RemoveUnusedObjects(true), 0);
}

}  // namespace
