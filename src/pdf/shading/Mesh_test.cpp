/*
 * Tests how meshes are read from packed bits, completed and stored again. Most tests build a small
 * stream, read it and compare places and colours with the numbers put in, within what the bits can
 * hold. Others check the limits: incomplete data, flags with more than two bits, sizes out of
 * range, and the room that all readings of one document share.
 */
#include "pdf/shading/Mesh.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/space/ColorTypes.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/Limits.h"
#include "pdf/shading/Shading_test.h"

namespace {

// Coordinates have 24 bits here, and colours 12.
constexpr double kPlace = 1e-7, kTone = 2e-4;

TEST(PDFMesh, ReadsPackedVerticesAndDropsAnIncompleteOne) {
  PDFDoc doc;
  // A flag of one bit, coordinates of three and colours of one, which "Decode" turns round.
  const PDFObj mesh = MakeStream(doc,
                                 "<</ShadingType 4/BitsPerFlag 1/BitsPerCoordinate 3"
                                 "/BitsPerComponent 1/Decode[0 9 0 9 1 0 0 5]>>",
                                 {"\x77\x00\x80", 3});  // 0 111 011 1 0|0000000, then a flag
  // The raw coordinates 7 and 3 of at most 7 give 1 and 3/7, as the range 0 to 9 is not applied to
  // them. The raw tones 1 and 0 both become 0: the first range runs from 1 to 0, the second from 0
  // to 5. The third byte has eight bits, one fewer than a vertex needs.
  const BVArray<PDFMeshVertex> vertices = ReadPDFVertexMesh(mesh, 2);
  ASSERT_EQ(1, vertices.GetCount());
  EXPECT_EQ(0, vertices[0].flag);
  EXPECT_DOUBLE_EQ(1, vertices[0].x);
  EXPECT_DOUBLE_EQ(3 / 7.0, vertices[0].y);
  EXPECT_EQ(BVVector::Of(0, 0.0), vertices[0].color);
}

TEST(PDFMesh, PatchesTakeASideFromTheOneBefore) {
  PDFDoc doc;
  std::vector<double> points, more;
  for (i32 i = 0; i < 12; ++i) points.insert(points.end(), {0.01 * i, 0.5 + 0.01 * i});
  // A patch with a flag brings only eight points and two colours. Its values differ from those of
  // the first patch, so a point taken from the wrong patch is noticed.
  for (i32 i = 0; i < 8; ++i) more.insert(more.end(), {0.2 + 0.01 * i, 0.7 + 0.01 * i});
  for (i32 flag = 1; flag < 4; ++flag) {
    const PDFObj mesh =
        MakeMesh(doc, 6, 1, {{0, points, {0.1, 0.2, 0.3, 0.4}}, {flag, more, {0.5, 0.6}}});
    BVArray<PDFMeshPatch> patches = ReadPDFPatchMesh(mesh, kColorGray);
    CompletePDFPatches(patches, 6);
    ASSERT_EQ(2, patches.GetCount());
    const PDFMeshPatch &first = patches[0], &second = patches[1];
    EXPECT_EQ(12, second.pointCount);
    for (i32 i = 0; i < 12; ++i) {
      // Flag 1 takes the points 3 to 6, flag 2 those from 6 to 9, and flag 3 takes 9, 10, 11 and
      // 0, where the remainder leads back to the start. The patch's own points follow from place
      // 4.
      EXPECT_NEAR(i < 4 ? first.x[(3 * flag + i) % 12] : 0.2 + 0.01 * (i - 4), second.x[i], kPlace);
    }
    // The side taken over brings the colours of its two ends; for flag 3 these are 3 and 0.
    EXPECT_EQ(first.color[flag], second.color[0]);
    EXPECT_EQ(first.color[(flag + 1) % 4], second.color[1]);
    EXPECT_NEAR(100 - 50, second.color[2][0], 100 * kTone);  // gray counts the other way
  }
}

TEST(PDFMesh, OnlyTwoBitsOfAFlagCount) {
  PDFDoc doc;
  const auto read = [&doc](const std::string& flags) {
    std::string data;
    // Twelve points of two bytes and four colours make 28 bytes, eight points and two colours make
    // 18. A reader that took the whole flag byte would expect other lengths or drop the patch.
    for (const char flag : flags) data += flag + std::string(flag & 3 ? 18 : 28, 'a');
    return ReadPDFPatchMesh(MakeStream(doc,
                                       "<</ShadingType 6/BitsPerFlag 8/BitsPerCoordinate 8"
                                       "/BitsPerComponent 8/Decode[0 1 0 1 0 1]>>",
                                       data),
                            kColorGray);
  };
  // 4 has its two low bits clear and starts a new patch, and 6 counts as 2. The stored flags are
  // the reduced ones.
  const BVArray<PDFMeshPatch> patches = read({"\x04\x06", 2});
  ASSERT_EQ(2, patches.GetCount());
  EXPECT_EQ(0, patches[0].flag);
  EXPECT_EQ(2, patches[1].flag);
  // The first one has nothing to go on from: viewers show nothing.
  EXPECT_TRUE(read("\x01\x04").IsEmpty());
}

TEST(PDFMesh, StoredMeshesReadTheSame) {
  PDFDoc doc;
  const std::vector<MeshElement> rows = {
      {-1, {0, 0}, {1}}, {-1, {1, 0}, {0}}, {-1, {0, 0.3}, {0.2}}, {-1, {0.9, 1}, {0.6}}};
  const PDFObj mesh =
      MakeMesh(doc, 5, 1, rows, "/VerticesPerRow 2/BBox[1 2 3 4]/DecodeParms<</Predictor 12>>");
  const BVArray<PDFMeshVertex> vertices = ReadPDFVertexMesh(mesh, 1);
  const PDFObj copy = StorePDFVertexMesh(doc, mesh, vertices, 1, -1, false);
  EXPECT_TRUE(copy.IsRef());
  EXPECT_TRUE(copy.DictHas("BBox"_pdf));
  EXPECT_FALSE(copy.DictHas("DecodeParms"_pdf));  // they went with the filter
  EXPECT_EQ(2, copy.DictGetInt("VerticesPerRow"_pdf, 0));
  // The ranges of the coordinates stay as MakeMesh wrote them, since the places are stored
  // relative to them.
  EXPECT_EQ(20, copy.DictGet("Decode"_pdf).ArrayAt(1).GetInt());
  const BVArray<PDFMeshVertex> again = ReadPDFVertexMesh(copy, 1);
  ASSERT_EQ(4, again.GetCount());
  for (i32 i = 0; i < 4; ++i) {
    EXPECT_NEAR(vertices[i].x, again[i].x, 1e-9);
    EXPECT_NEAR(vertices[i].y, again[i].y, 1e-9);
    // Colours are stored in one byte and cut off, so they may lose up to one step of 255.
    EXPECT_NEAR(vertices[i].color[0], again[i].color[0], 1 / 255.0);
  }
  // A full tone must survive exactly, not just within a step.
  EXPECT_EQ(1, again[0].color[0]);
}

// A few packed bytes may hold millions of vertices, and be asked for by many objects.
TEST(PDFMesh, AllMeshesOfADocumentShareTheirRoom) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(
      {"<</Type/Catalog>>",
       MakeStreamObject("/ShadingType 5/BitsPerCoordinate 8/BitsPerComponent 8/Decode[0 1 0 1 0 1]",
                        std::string(300, 'a'))})));
  const PDFObj& mesh = doc.GetObject(2);
  // Two coordinates and one colour of a byte each make three bytes per vertex, so 300 bytes hold
  // 100.
  EXPECT_EQ(100, ReadPDFVertexMesh(mesh, 1).GetCount());
  EXPECT_TRUE(doc.TakeMesh(kPDFFreeMeshes));  // as others do
  // Counted outside the statement, because the error ends the loop. Only completed readings count,
  // so the check below shows that the first one still fitted.
  i32 readings = 0;
  EXPECT_ERROR(BVError::OutOfRange, for (; readings < 100; ++readings) ReadPDFVertexMesh(mesh, 1));
  EXPECT_GT(readings, 0);
}

TEST(PDFMesh, NumbersWithoutBitsAreRefused) {
  PDFDoc doc;
  const std::string entries = "<</ShadingType 5/BitsPerCoordinate ";
  // The two calls differ only in the size of the coordinates, one below the least and one above
  // the most that is allowed, and each has its own error.
  EXPECT_ERROR(BVError::PDFError, ReadPDFVertexMesh(MakeStream(doc, entries + "0>>", "abc"), 0));
  EXPECT_ERROR(BVError::ArgErr, ReadPDFVertexMesh(MakeStream(doc, entries + "33>>", "abc"), 0));
}

}  // namespace
