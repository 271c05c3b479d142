/*
 * Checks that numbers survive the way into a PDF array and back, and that missing entries and
 * those that are no numbers raise errors.
 */
#include "pdf/object/Vectors.h"

#include "base/core/Error_test.h"
#include "pdf/object/Doc.h"

namespace {

TEST(PDFVectors, ToArraysAndBack) {
  PDFDoc doc;
  EXPECT_EQ(PDFArrayToVector(doc.ParseString("[1 2.5]")), BVVector::Of(1, 2.5));
  const PDFObj array = VectorToPDFArray(doc, BVVector::Of(0, 0.5, 1), true);
  EXPECT_TRUE(array.IsRef());
  EXPECT_EQ(PDFArrayToVector(array), BVVector::Of(0, 0.5, 1));
  EXPECT_EQ(PDFArrayToVector(array, 2), BVVector::Of(0, 0.5));
  EXPECT_ERROR(BVError::PDFError, PDFArrayToVector(array, 4));
  EXPECT_ERROR(BVError::PDFError, PDFArrayToVector(doc.ParseString("[1 /a]")));
}

}  // namespace
