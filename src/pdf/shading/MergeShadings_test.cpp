#include "pdf/shading/MergeShadings.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "pdf/shading/FunctionTrafo.h"
#include "pdf/shading/Mesh.h"
#include "pdf/shading/Shading_test.h"

namespace {

class PDFMergeShadings : public testing::Test {
 protected:
  static constexpr const char* kFirst = "/ColorSpace[/Separation/Gold/DeviceGray null]";
  static constexpr const char* kSecond = "/ColorSpace[/DeviceN[/Blue/Gold]/DeviceGray null]";

  PDFObj Merge(const PDFObj& first, const PDFObj& second) {
    return MergePDFShadings(&doc_, first, second, combined_);
  }
  PDFObj MergeAxial(const std::string& first, const std::string& second) {
    const std::string entries = "<</ShadingType 2/Coords[0 0 1 1]";
    return Merge(MakeValue(doc_, entries + kFirst + first + ">>"),
                 MakeValue(doc_, entries + kSecond + second + ">>"));
  }
  PDFObj Sampled(i32 size, i32 outputs) {
    std::string range, data;
    for (i32 i = 0; i < outputs; ++i) range += " 0 1";
    for (i32 i = 0; i < size * outputs; ++i) data += static_cast<char>(i * 255 / (size * outputs));
    return MakeStream(doc_,
                      "<</FunctionType 0/Domain[0 1]/BitsPerSample 8/Size[" + std::to_string(size) +
                          "]/Range[" + range + "]>>",
                      data);
  }

  PDFDoc doc_;
  const PDFObj combined_ = MakeValue(doc_, "[/DeviceN[/Blue/Gold]/DeviceGray null]");
};

// The first shading's gold counts, and the second one's blue.
TEST_F(PDFMergeShadings, FunctionsKeepTheirFormWhereTheyCan) {
  const auto power = [](const char* n, const char* c0, const char* c1) {
    return std::string("<</FunctionType 2/Domain[0 1]/N ") + n + "/C0" + c0 + "/C1" + c1 + ">>";
  };
  const std::string gold = power("2", "[.1]", "[.9]"), blue = power("2", "[1 0]", "[0 0]");
  const auto stitch = [](const char* bound, const std::string& part) {
    return std::string("<</FunctionType 3/Domain[0 1]/Encode[0 1 1 0]/Bounds[") + bound +
           "]/Functions[" + part + part + "]>>";
  };
  const std::string clipped = "<</Range[0 .5]" + gold.substr(2);
  const struct {
    PDFObj first, second;
    i32 type, size;
  } cases[] = {
      {MakeValue(doc_, gold), MakeValue(doc_, blue), 2, 0},
      {MakeValue(doc_, gold), MakeValue(doc_, power("1", "[1 0]", "[0 0]")), 0, 101},
      {MakeValue(doc_, clipped), MakeValue(doc_, blue), 0, 101},
      {MakeValue(doc_, stitch(".5", gold)), MakeValue(doc_, stitch(".5", blue)), 3, 0},
      {MakeValue(doc_, stitch(".5", gold)), MakeValue(doc_, stitch(".25", blue)), 0, 101},
      {Sampled(5, 1), Sampled(17, 2), 0, 17},
      {Sampled(4, 1), Sampled(3, 2), 0, 7},
      {Sampled(256, 1), Sampled(200, 2), 0, 256},
      {Sampled(5, 1), MakeValue(doc_, blue), 0, 101},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const PDFObj first =
        MakeValue(doc_, std::string("<</ShadingType 2/Background[.5]") + kFirst + ">>");
    const PDFObj second = MakeValue(doc_, std::string("<</ShadingType 2") + kSecond + ">>");
    first.DictSet("Function"_pdf, c.first);
    second.DictSet("Function"_pdf, c.second);
    const PDFObj merged = Merge(first, second);
    EXPECT_TRUE(merged.IsRef());
    EXPECT_TRUE(PDFObj::Equals(combined_, merged.DictGet("ColorSpace"_pdf)));
    EXPECT_FALSE(merged.DictHas("Background"_pdf));
    const PDFObj& function = merged.DictGet("Function"_pdf);
    EXPECT_EQ(c.type, function.DictGetInt("FunctionType"_pdf, -1));
    if (c.size) {
      EXPECT_EQ(c.size, function.DictGet("Size"_pdf).ArrayAt(0).GetInt());
    }
    const auto a = NewPDFFunctionTrafo(c.first), b = NewPDFFunctionTrafo(c.second),
               both = NewPDFFunctionTrafo(function);
    for (const double t : {0.0, 0.1, 0.4, 0.8, 1.0}) {
      const BVVector in(1, 0, t), color = both->Apply(in);
      EXPECT_NEAR(b->Apply(in)[0], color[0], 0.01) << t;
      EXPECT_NEAR(a->Apply(in)[0], color[1], 0.01) << t;
    }
  }
}

TEST_F(PDFMergeShadings, OtherGeometryIsLeftAlone) {
  const std::string function = "/Function<</FunctionType 2/Domain[0 1]/N 1>>";
  const std::string two = "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[0 0]/C1[1 1]>>";
  EXPECT_FALSE(MergeAxial(function, two).IsNull());
  EXPECT_TRUE(MergeAxial(function + "/Extend[true false]", two + "/Extend[true true]").IsNull());
  EXPECT_TRUE(MergeAxial(function + "/Domain[0 2]", two).IsNull());
  EXPECT_TRUE(MergeAxial(function, two + "/ShadingType 3").IsNull());
  EXPECT_TRUE(MergeAxial("/Function<</FunctionType 5>>", two).IsNull());
  EXPECT_TRUE(MergeAxial("/Function[" + function.substr(9) + "]", two).IsNull());
  EXPECT_ERROR(BVError::ArgErr, MergePDFShadings(nullptr, MakeValue(doc_, "<</ShadingType 2>>"),
                                                 MakeValue(doc_, "<</ShadingType 2>>"), combined_));
}

TEST_F(PDFMergeShadings, LongTablesOfSeveralInputsGetFewerSamples) {
  const auto table = [this](i32 outputs) {
    std::string range;
    for (i32 i = 0; i < outputs; ++i) range += " 0 1";
    return MakeStream(
        doc_,
        "<</FunctionType 0/Domain[0 1 0 1]/BitsPerSample 8/Size[2 9000]/Range[" + range + "]>>",
        std::string(static_cast<size_t>(18000 * outputs), 'a'));
  };
  const PDFObj first = MakeValue(doc_, std::string("<</ShadingType 1") + kFirst + ">>");
  const PDFObj second = MakeValue(doc_, std::string("<</ShadingType 1") + kSecond + ">>");
  first.DictSet("Function"_pdf, table(1));
  second.DictSet("Function"_pdf, table(2));
  const PDFObj merged = Merge(first, second);
  EXPECT_EQ(1024, merged.DictGet("Function"_pdf).DictGet("Size"_pdf).ArrayAt(1).GetInt());
}

TEST_F(PDFMergeShadings, LatticesOfOtherRowsStayApart) {
  const auto lattice = [this](const char* space, std::vector<double> color, const char* perRow) {
    std::vector<MeshElement> elements;
    for (i32 i = 0; i < 12; ++i) elements.push_back({-1, {0.05 * i, 0.5}, color});
    return MakeMesh(doc_, 5, static_cast<i32>(color.size()), elements,
                    std::string(space) + "/VerticesPerRow " + perRow);
  };
  const PDFObj gold = lattice(kFirst, {0.2}, "3");
  EXPECT_FALSE(Merge(gold, lattice(kSecond, {0.4, 1}, "3")).IsNull());
  EXPECT_TRUE(Merge(gold, lattice(kSecond, {0.4, 1}, "4")).IsNull());
}

TEST_F(PDFMergeShadings, Meshes) {
  const auto triangle = [this](const char* space, std::vector<double> color, double x = 0.5) {
    const i32 components = static_cast<i32>(color.size());
    return MakeMesh(doc_, 4, components,
                    {{0, {0, 0}, color}, {0, {x, 1}, color}, {0, {1, 0}, color}}, space);
  };
  const PDFObj gold = triangle(kFirst, {0.2});
  const PDFObj merged = Merge(gold, triangle(kSecond, {0.4, 1}));
  const BVArray<PDFMeshVertex> vertices = ReadPDFVertexMesh(merged, 2);
  ASSERT_EQ(3, vertices.GetCount());
  EXPECT_NEAR(0.4, vertices[1].color[0], 0.005);
  EXPECT_NEAR(0.2, vertices[1].color[1], 0.005);
  EXPECT_TRUE(Merge(gold, triangle(kSecond, {0.4, 1}, 0.5000001)).IsNull());

  const auto patch = [this](const char* space, i32 components, double x) {
    std::vector<double> points(24, 0.5), colors(static_cast<size_t>(4 * components), 0.6);
    points[7] = x;
    return MakeMesh(doc_, 6, components, {{0, points, colors}}, space);
  };
  EXPECT_FALSE(Merge(patch(kFirst, 1, 0), patch(kSecond, 2, 0)).IsNull());
  EXPECT_TRUE(Merge(patch(kFirst, 1, 0), patch(kSecond, 2, 1)).IsNull());
}

TEST_F(PDFMergeShadings, MeshesWithAFunctionMustBeTheSame) {
  const auto mesh = [this](const char* space, const char* c1, double parameter) {
    return MakeMesh(doc_, 4, 1, {{0, {0, 0}, {0}}, {0, {1, 0}, {parameter}}, {0, {0, 1}, {1}}},
                    std::string("/Function<</FunctionType 2/Domain[0 1]/N 1/C0") + c1 + "/C1" + c1 +
                        ">>" + space);
  };
  const PDFObj first = mesh(kFirst, "[1]", 0.5);
  const PDFObj merged = Merge(first, mesh(kSecond, "[0 1]", 0.5));
  EXPECT_EQ(3, ReadPDFVertexMesh(merged, 1).GetCount());
  EXPECT_EQ(2, NewPDFFunctionTrafo(merged.DictGet("Function"_pdf))->GetDstDim(1));
  EXPECT_TRUE(Merge(first, mesh(kSecond, "[0 1]", 0.6)).IsNull());
  EXPECT_TRUE(Merge(first, MakeMesh(doc_, 4, 2, {}, kSecond)).IsNull());
}

}  // namespace
