/*
 * Opens one small document and checks which object each number is traced back to. The cases run in
 * order on one finder, so object 3 becomes the first of its kind before 6 is looked up, and 5
 * becomes known by way of 3.
 */
#include "pdf/document/EqualObjects.h"

#include <gtest/gtest.h>

#include "pdf/object/Doc_test.h"

namespace {

TEST(PDFEqualObjects, AreFoundUnderOtherNumbers) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(MakePDF(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[]/Count 0>>",
       MakeStreamObject("/StructParent 1/Metadata 4 0 R/Font 5 0 R", "text"), "(about)",
       "[1 2 (three)]", MakeStreamObject("/StructParent 2/Font 7 0 R", "text"), "[1 2 (three)]",
       MakeStreamObject("/Font 7 0 R", "next"), MakeStreamObject("/Font 4 0 R", "text"),
       "<</Type/OCG/Name(Layer)>>", "<</Type/OCG/Name(Layer)>>", "<</Next 13 0 R>>",
       "<</Next 12 0 R>>", "<</Next 14 0 R>>", "<</Type/OCG>>", "<</Type/OCG>>"})));
  PDFEqualObjects equal;
  // 6 equals 3 because tags and metadata don't count and their fonts, 7 and 5, are equal. 8 has
  // other data and 9 another font. 10, 11, 15 and 16 are layers. 12 leads back to itself through
  // 13, and 14 does so directly.
  const struct {
    u32 object, first;
  } cases[] = {{3, 3},   {6, 3},   {7, 5},   {8, 8},   {9, 9},  {10, 10},
               {11, 11}, {12, 12}, {14, 14}, {15, 15}, {16, 16}};
  for (const auto& c : cases) {
    const PDFObj first = equal.FindFirst(PDFObj::NewRef(document.Get(), c.object, 0));
    EXPECT_EQ(first.GetObjNum(), c.first) << c.object;
  }
  const PDFObj names = document->ParseString("<</Metadata 6 0 R/Name[7 0 R]>>");
  EXPECT_EQ(document->ObjectToString(equal.Unite(names)),
            document->ObjectToString(document->ParseString("<</Metadata 3 0 R/Name[5 0 R]>>")));
}

}  // namespace
