/*
 * Tests the conversion of shadings with a transform that squares each colour component, so the
 * right answer can be computed beside the result. Functions are evaluated before and after, and
 * the old value squared must come near the new one; meshes are read back and each colour is
 * compared with the square of its place. The conversion changes the shading in place, so a test
 * keeps the old function, or knows the old colours, before it converts. Others use up a document's
 * allowance for programs or meshes beforehand, to see which conversions still pass.
 */
#include "pdf/shading/ConvertShading.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/space/ColorTypes.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/Limits.h"
#include "pdf/shading/FunctionTrafo.h"
#include "pdf/shading/Mesh.h"
#include "pdf/shading/Shading_test.h"

namespace {

// RGB by their squares: far from linear, and easy to foresee.
class SquareTrafo : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 3; }
  u32 GetSrcType() const override { return kColorRGB; }
  u32 GetDstType(u32 srcType) const override { return kColorRGB; }
  // Components run from 0 to 255, and dividing by 255 keeps the result in that range: 51 becomes
  // 10.2. Seen from 0 to 1 this is a plain square, 0.2 to 0.04, which is why the tests compare old
  // * old with the new value. 0 and 1 stay as they are, so full or absent colours alone would not
  // show whether the transform ran.
  BVVector Apply(const BVVector& in) override {
    BVVector out(3, kColorRGB);
    for (i32 i = 0; i < 3; ++i) out[i] = in.Get(i) * in.Get(i) / 255;
    return out;
  }
};

class PDFConvertShading : public testing::Test {
 protected:
  // Source and destination are the same space, so that any change of colour comes from the
  // transform alone.
  void ConvertFunction(const PDFObj& shading, u32 flags = 0) {
    ConvertPDFShadingFunction(doc_, shading, space_, space_, &trafo_, flags);
  }

  // Must stay before space_, whose initializer builds its value in this document; members are
  // initialized in the order of their declaration.
  PDFDoc doc_;
  const PDFObj space_ = MakeValue(doc_, "/DeviceRGB");
  SquareTrafo trafo_;
};

// A program is read once for each gradient, and run hundreds of times.
TEST_F(PDFConvertShading, GradientsShareTheTimeOfTheirPrograms) {
  // The two dups leave the input three times, as the three components. Each further "dup pop"
  // changes nothing but makes the program longer to read and to run.
  std::string program = "{dup dup ";
  for (i32 i = 0; i < 500; ++i) program += "dup pop ";
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(
      {"<</Type/Catalog>>",
       MakeStreamObject("/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]", program + "}")})));
  EXPECT_TRUE(doc.TakeCalculatorBytes(kPDFFreeCalculatorBytes / 2));  // as others do
  i32 gradients = 0;
  // The whole loop stands inside the macro, and the counter outside it, so that the error ends the
  // loop and the counter still tells how many gradients went through.
  EXPECT_ERROR(BVError::PDFError, for (; gradients < 2000; ++gradients)
                                      ResamplePDFFunction(doc, &trafo_, doc.GetObject(2), 0, 0, 1));
  EXPECT_GT(gradients, 100);
  // Below 2000 the error came from a gradient within the loop; above 100 the remaining half of the
  // allowance is still enough for a page with many gradients.
  EXPECT_LT(gradients, 2000);
}

TEST_F(PDFConvertShading, FunctionsGetAsManySamplesAsTheyNeed) {
  const std::string exponential = "<</FunctionType 2/Domain[0 1]/N 1/C0[0 .2 1]/C1[1 .8 0]>>";
  // Three components for each sample, every byte the same: 5 samples of 16 bits need 5 * 16 / 8 *
  // 3 = 30 bytes. The function is constant, so these cases are about the size and depth of the new
  // table.
  const auto sampled = [this](i32 size, i32 bits) {
    const std::string text = "<</FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1]/Size[" +
                             std::to_string(size) + "]/BitsPerSample " + std::to_string(bits) +
                             ">>";
    return MakeStream(doc_, text, std::string(static_cast<size_t>(size * bits / 8 * 3), 'x'));
  };
  // Flags of 3 ask for both 8 bits and the coarse table. Old samples stay on new ones: 5 samples
  // have 4 intervals, which become 4 * 32 = 128 or 4 * 16 = 64, hence 129 and 65. A table of 200
  // is kept at its size, and one of 16 bits keeps its depth in spite of the flag.
  const struct {
    PDFObj function;
    u32 flags;
    i32 size, bits;
  } cases[] = {
      {MakeValue(doc_, exponential), 0, 256, 16},
      {MakeValue(doc_, exponential), 3, 65, 8},
      {sampled(5, 8), 0, 129, 16},
      {sampled(5, 8), 3, 65, 8},
      {sampled(200, 8), 0, 200, 16},
      {sampled(5, 16), 3, 65, 16},
  };
  for (const auto& c : cases) {
    const PDFObj shading = MakeValue(doc_, "<</ShadingType 2/Coords[0 0 1 1]>>");
    shading.DictSet("Function"_pdf, c.function);
    ConvertFunction(shading, c.flags);
    const PDFObj& function = shading.DictGet("Function"_pdf);
    EXPECT_EQ(c.size, function.DictGet("Size"_pdf).ArrayAt(0).GetInt());
    EXPECT_EQ(c.bits, function.DictGetInt("BitsPerSample"_pdf, 0));
    const auto before = NewPDFFunctionTrafo(c.function), after = NewPDFFunctionTrafo(function);
    for (double t = 0; t <= 1; t += 0.125) {
      const BVVector old = before->Apply(BVVector::Of(t)), now = after->Apply(BVVector::Of(t));
      // Rounding to 8 bits alone may be off by 0.5 / 255, about 0.002, so the limit can't be much
      // tighter for the cases with that depth.
      for (i32 i = 0; i < 3; ++i) EXPECT_NEAR(old[i] * old[i], now[i], 0.003);
    }
  }
}

TEST_F(PDFConvertShading, ParametersBeyondOneKeepTheirColors) {
  // Lacks its opening "<<", since each use puts other entries before it. With N 1 the red at t is
  // 0.2 * t, which reaches 1 only at t = 5; a table that stopped at 1 would end at 0.2.
  const std::string tint = "/FunctionType 2/N 1/C0[0 0 0]/C1[.2 .1 0]>>";
  for (const std::string& function :
       {"<</Domain[0 5]/Range[0 1 0 1 0 1]" + tint,
        "<</FunctionType 3/Domain[0 5]/Bounds[2]/Encode[0 2 5 2]/Functions[<</Domain[0 2]" + tint +
            "<</Domain[2 5]/Range[0 1 0 1 0 1]" + tint + "]>>"}) {
    const PDFObj shading =
        MakeValue(doc_, "<</ShadingType 2/Domain[0 5]/Function " + function + ">>");
    const auto before = NewPDFFunctionTrafo(shading.DictGet("Function"_pdf));
    ConvertFunction(shading);
    const auto after = NewPDFFunctionTrafo(shading.DictGet("Function"_pdf));
    // The stitched function reads its second part backwards: t = 2 is encoded as 5 and gives red
    // 1, t = 5 as 2 and gives 0.4. The steps of 0.5 hit the bound at 2 exactly, where the colour
    // jumps.
    for (double t = 0; t <= 5; t += 0.5) {
      const BVVector old = before->Apply(BVVector::Of(t)), now = after->Apply(BVVector::Of(t));
      for (i32 i = 0; i < 3; ++i) EXPECT_NEAR(old[i] * old[i], now[i], 0.001) << t;
    }
  }
}

TEST_F(PDFConvertShading, FunctionsOfTwoInputs) {
  const auto makeSampled = [this](const std::string& size, size_t count) {
    return MakeStream(
        doc_,
        "<</FunctionType 0/Domain[0 2 0 1]/Range[0 1 0 1 0 1]/BitsPerSample 8/Size" + size + ">>",
        std::string(3 * count, '\x80'));
  };
  const auto makeProgram = [this](const char* program) {
    return MakeStream(doc_, "<</FunctionType 4/Domain[0 2 0 1]/Range[0 1 0 1 0 1]>>", program);
  };
  // The colour depends on whether x is less than y, thus on two numbers, so this edge ends up in a
  // table. With enough effort that has 641 samples each way, and with an effort of 100 it stays at
  // 21.
  const PDFObj edge = makeProgram("{2 copy lt {pop pop 1 0 1} {pop pop 0 1 0} ifelse}");
  constexpr i64 kMuch = 1 << 30;
  const struct {
    PDFObj function;
    i32 width, height;
    i64 effort = kMuch;
  } cases[] = {{makeProgram("{1 index 2 div exch 0}"), 21, 21},
               {makeSampled("[2 2]", 4), 21, 21},
               {makeSampled("[4 3]", 12), 22, 21},
               {edge, 641, 641},
               {edge, 21, 21, 100}};
  for (const auto& c : cases) {
    // The conversion takes the effort by reference, so each case needs a copy that can change.
    i64 effort = c.effort;
    const PDFObj shading = MakeValue(doc_, "<</ShadingType 1/Domain[0 2 0 1]>>");
    shading.DictSet("Function"_pdf, c.function);
    ConvertPDFFunctionShading(doc_, shading, space_, space_, &trafo_, effort);
    const PDFObj& function = shading.DictGet("Function"_pdf);
    EXPECT_EQ(c.width, function.DictGet("Size"_pdf).ArrayAt(0).GetInt());
    EXPECT_EQ(c.height, function.DictGet("Size"_pdf).ArrayAt(1).GetInt());
    const auto before = NewPDFFunctionTrafo(c.function), after = NewPDFFunctionTrafo(function);
    // Both points lie away from the edge at x = y and on the grid of 21 samples, whose steps are
    // 0.1 and 0.05, so even the coarse table must have the right colours there.
    for (const BVVector& in : {BVVector::Of(0.3, 0.2), BVVector::Of(2, 1.0)}) {
      const BVVector old = before->Apply(in), now = after->Apply(in);
      for (i32 i = 0; i < 3; ++i) EXPECT_NEAR(old[i] * old[i], now[i], 0.005);
    }
  }
}

// As browsers write pies, dials and stripes: a number for the place, and colors from that.
TEST_F(PDFConvertShading, GradientsAlongOneNumberKeepTheirEdges) {
  // The first two take the angle, the third the place within stripes 7 wide, the fourth the
  // distance from the centre. In the first, each branch that has chosen a colour leaves a 0 on
  // top, so that the last test does not choose again: straight up the number is 0.25, which is at
  // most .34 and gives .6 .5 .7, and the 0 then fails "0 gt".
  const char* const programs[] = {
      "{exch atan 360 div dup 0 le {pop .6 .5 .7 0} if dup dup 0 gt exch 1 le and {dup .34 le "
      "{0 sub pop .6 .5 .7}{dup .49000001 le {.34 sub pop .1 .6 .7}{.49000001 sub pop .4 .3 .9} "
      "ifelse} ifelse 0} if 0 gt {.4 .3 .9} if}",
      ("{dup 0 eq {exch pop 0 le {0.75}{0.25} ifelse}{exch atan 360 div} ifelse dup .5 lt "
       "{dup 2 mul exch dup .2 mul exch pop .3}{dup .1 sub exch 1 exch sub dup} ifelse}"),
      "{pop 7 div dup truncate sub dup 0 le {1 add} if .3 ge {1 0 0}{0 1 .2} ifelse}",
      "{dup mul exch dup mul add sqrt 9 div dup 2 mul 1.1 gt {pop 1 1 0}{.5 mul dup dup} ifelse}",
  };
  for (const char* const program : programs) {
    const PDFObj function =
        MakeStream(doc_, "<</FunctionType 4/Domain[-10 10 -10 10]/Range[0 1 0 1 0 1]>>", program);
    const PDFObj shading = MakeValue(doc_, "<</ShadingType 1/Domain[-10 10 -10 10]>>");
    shading.DictSet("Function"_pdf, function);
    i64 effort = 0;  // no table is needed
    ConvertPDFFunctionShading(doc_, shading, space_, space_, &trafo_, effort);
    const PDFObj& result = shading.DictGet("Function"_pdf);
    ASSERT_EQ(result.DictGetInt("FunctionType"_pdf, 0), 4) << program;
    const auto before = NewPDFFunctionTrafo(function), after = NewPDFFunctionTrafo(result);
    // Steps of 0.25 land exactly on 0, 7 and -7, where the stripes change, so the new program must
    // put an edge on the same side as the old one.
    for (double x = -10; x <= 10; x += 0.25) {
      // Steps of 0.37 pass from -0.01 to 0.36 and miss 0, so atan is not asked for the angle of
      // the centre, which has none.
      for (double y = -10; y <= 10; y += 0.37) {
        const BVVector old = before->Apply(BVVector::Of(x, y)),
                       now = after->Apply(BVVector::Of(x, y));
        for (i32 i = 0; i < 3; ++i) {
          ASSERT_NEAR(old[i] * old[i], now[i], 0.006) << program << x << " " << y;
        }
      }
    }
  }
}

// Browsers write them with eight decimals. Ghostscript refuses gradients that reach beyond their
// function.
TEST_F(PDFConvertShading, DomainsKeepAllTheirDigits) {
  const std::string along = "[-.28905264 1.28989494]", plane = "[-.25 1.25 -.30080009 1.19919991]";
  const PDFObj axis = MakeValue(doc_, "<</ShadingType 2/Domain" + along +
                                          "/Function<</FunctionType 2/N 1/C0[0 0 0]/C1[1 .5 0]"
                                          "/Domain" +
                                          along + ">>>>");
  ConvertFunction(axis);
  const PDFObj place = MakeValue(doc_, "<</ShadingType 1/Domain" + plane + ">>");
  place.DictSet("Function"_pdf,
                MakeStream(doc_, "<</FunctionType 4/Domain" + plane + "/Range[0 1 0 1 0 1]>>",
                           "{pop dup 0 lt {pop 0 0 1}{.5 mul dup dup} ifelse}"));
  i64 effort = 0;
  ConvertPDFFunctionShading(doc_, place, space_, space_, &trafo_, effort);
  for (const PDFObj& shading : {axis, place}) {
    // Writing the domain out and reading it again shows digits that get lost in the text, which a
    // look at the object in memory would miss. The comparison is exact for that reason.
    const PDFObj domain = MakeValue(
        doc_, doc_.ObjectToString(shading.DictGet("Function"_pdf).DictGet("Domain"_pdf)).CStr());
    for (i32 i = 0; i < domain.ArraySize(); ++i) {
      EXPECT_EQ(domain.ArrayAt(i).GetReal(), shading.DictGet("Domain"_pdf).ArrayAt(i).GetReal());
    }
  }
}

// Long reports have thousands of dials. Those that share a program bring no bytes for each.
TEST_F(PDFConvertShading, GradientsPayWithTheBytesOfTheirPrograms) {
  constexpr i32 kDials = 40;
  std::vector<std::string> objects = {"<</Type/Catalog>>"};
  for (i32 i = 0; i < kDials; ++i) {
    std::string program = "{exch atan 360 div ";
    for (i32 stop = 1; stop < 8; ++stop) {
      // The i / 999 makes each program differ from the others: the first stop is 0.125 in dial 0
      // and 0.126 in dial 1. The last one stays below 1, at about 0.914 for dial 39.
      const std::string end = std::to_string(stop / 8. + i / 999.);
      // Each stop opens the else branch in which the next one stands, so the loop below has to
      // close as many as this one opened.
      program += "dup " + end + " le {" + end + " sub dup .5 mul .5 add exch 2 mul .7 add .3}{";
    }
    program += "pop 1 0 0";
    for (i32 stop = 1; stop < 8; ++stop) program += "} ifelse ";
    objects.push_back(
        MakeStreamObject("/FunctionType 4/Domain[-9 9 -9 9]/Range[0 1 0 1 0 1]", program + "}"));
  }
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(objects)));
  EXPECT_TRUE(doc.TakeCalculatorBytes(kPDFFreeCalculatorBytes));  // as earlier pages do
  const auto convert = [&](u32 function) {
    const PDFObj shading = MakeValue(doc, "<</ShadingType 1/Domain[-9 9 -9 9]>>");
    shading.DictSet("Function"_pdf, doc.MakeRef(function));
    i64 effort = 0;
    ConvertPDFFunctionShading(doc, shading, space_, space_, &trafo_, effort);
  };
  // The catalog is object 1, so dial i is object 2 + i. With the free bytes gone, each program
  // converted once must still pass, while the same one 2000 times must not.
  for (u32 i = 0; i < kDials; ++i) convert(2 + i);
  EXPECT_ERROR(BVError::PDFError, for (i32 i = 0; i < 50 * kDials; ++i) convert(2));
}

// Red and green tell the place, so that each new vertex shows whether its colour is the right one.
TEST_F(PDFConvertShading, MeshesAreFineEnoughForTheTransform) {
  const auto vertex = [](i32 flag, double x, double y) {
    return MeshElement{flag, {x, y}, {x, y, 0.5}};
  };
  // Both cover the unit square. In type 4 the flag 1 joins the last vertex to the side between the
  // two before it; type 5 has no flags and takes its rows from VerticesPerRow.
  const PDFObj meshes[] = {
      MakeMesh(doc_, 4, 3, {vertex(0, 0, 0), vertex(0, 1, 0), vertex(0, 0, 1), vertex(1, 1, 1)}),
      MakeMesh(doc_, 5, 3, {vertex(-1, 0, 0), vertex(-1, 1, 0), vertex(-1, 0, 1), vertex(-1, 1, 1)},
               "/VerticesPerRow 2")};
  for (const PDFObj& mesh : meshes) {
    ConvertPDFVertexMeshShading(doc_, mesh, space_, space_, &trafo_);
    const BVArray<PDFMeshVertex> vertices = ReadPDFVertexMesh(mesh, 3);
    // The count matters, as the four corners have components of 0, 1 and 0.5, and their red and
    // green are the same after squaring. Without new vertices the checks below would pass all the
    // same.
    EXPECT_GT(vertices.GetCount(), 100);
    for (const PDFMeshVertex& v : vertices) {
      EXPECT_NEAR(v.x * v.x, v.color[0], 0.005);
      EXPECT_NEAR(v.y * v.y, v.color[1], 0.005);
    }
  }
  // Straight sides with their inner points at thirds.
  const double a = 1 / 3.0, b = 2 / 3.0;
  // Twelve points around the square from (0, 0) by way of (0, 1), (1, 1) and (1, 0). Every third
  // is a corner, and the colours follow in the same order.
  std::vector<double> points = {0, 0, 0, a, 0, b, 0, 1, a, 1, b, 1,
                                1, 1, 1, b, 1, a, 1, 0, b, 0, a, 0};
  const std::vector<double> colors = {0, 0, 0.5, 0, 1, 0.5, 1, 1, 0.5, 1, 0, 0.5};
  for (const i32 type : {6, 7}) {
    // Type 7 adds the four inner points to the same list, so type 6 has to come first.
    if (type == 7) points.insert(points.end(), {a, a, a, b, b, b, b, a});
    const PDFObj mesh = MakeMesh(doc_, type, 3, {{0, points, colors}});
    ConvertPDFPatchMeshShading(doc_, mesh, space_, space_, &trafo_);
    const BVArray<PDFMeshPatch> patches = ReadPDFPatchMesh(mesh, kColorRGB);
    EXPECT_GT(patches.GetCount(), 40);
    for (const PDFMeshPatch& patch : patches) {
      ASSERT_EQ(type == 6 ? 12 : 16, patch.pointCount);
      for (i32 i = 0; i < 4; ++i) {
        const double x = patch.x[3 * i], y = patch.y[3 * i];
        // Patches are read with colours from 0 to 255, unlike the vertices above, while their
        // points are from 0 to 1.
        EXPECT_NEAR(x * x, patch.color[i][0] / 255, 0.005);
        EXPECT_NEAR(y * y, patch.color[i][1] / 255, 0.005);
      }
    }
  }
}

// Programs that plot data make meshes of millions.
TEST_F(PDFConvertShading, LargeMeshesAreNotHeldAsAWhole) {
  constexpr i32 kVertices = 20000;
  std::string data;
  // Five bytes for each vertex: x, y, and a colour that repeats them as red and green, with no
  // blue.
  for (i32 i = 0; i < kVertices; ++i) {
    const char x = static_cast<char>(i % 256), y = static_cast<char>(i / 256);
    data += {x, y, x, y, 0};
  }
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(
      {"<</Type/Catalog>>", MakeStreamObject("/ShadingType 5/VerticesPerRow 100/BitsPerCoordinate 8"
                                             "/BitsPerComponent 8/Decode[0 1 0 1 0 1 0 1 0 1]",
                                             data)})));
  constexpr i64 kLeft = 50 * kVertices;
  // Takes all but kLeft of what a document of this size may use, which leaves 50 for each vertex.
  EXPECT_TRUE(
      doc.TakeMesh(kPDFFreeMeshes - kLeft + kPDFMostMeshes * static_cast<i64>(doc.GetInputSize())));
  const PDFObj& mesh = doc.GetObject(2);
  ConvertPDFVertexMeshShading(doc, mesh, space_, space_, &trafo_);
  const BVPtr<BVStream> result = mesh.OpenStream(PDFStream::kDecoded);
  // Each vertex comes back in its old order, as two coordinates of 32 bits and three components of
  // 8.
  for (i32 i = 0; i < kVertices; ++i) {
    const u32 x = BVStream::ReadUInt32(result.Get()), y = BVStream::ReadUInt32(result.Get());
    ASSERT_NEAR(x / 4294967295.0, i % 256 / 255.0, 1e-6);
    ASSERT_NEAR(y / 4294967295.0, i / 256 / 255.0, 1e-6);
    // Components are whole numbers, so rounding may be off by a half: 100 gives 39.2 and is stored
    // as 39.
    ASSERT_NEAR(BVStream::ReadUInt8(result.Get(), true), std::pow(i % 256, 2) / 255, 0.6);
    ASSERT_NEAR(BVStream::ReadUInt8(result.Get(), true), std::pow(i / 256, 2) / 255, 0.6);
    ASSERT_EQ(BVStream::ReadUInt8(result.Get(), true), 0);
  }
}

TEST_F(PDFConvertShading, ErrorsLeaveTheShadingAsItWas) {
  const PDFObj shading = MakeValue(doc_, "<</ShadingType 2/Function<</FunctionType 5>>>>");
  // The function is unusable too, but the missing transform is reported first.
  EXPECT_ERROR(BVError::ArgErr,
               ConvertPDFShadingFunction(doc_, shading, space_, space_, nullptr, 0));
  EXPECT_ERROR(BVError::PtrInvalid, ConvertFunction(shading));
  EXPECT_EQ(5, shading.DictGet("Function"_pdf).DictGetInt("FunctionType"_pdf, 0));
  // A single function with one output, where RGB needs three.
  shading.DictSet("Function"_pdf, MakeValue(doc_, "[<</FunctionType 2/Domain[0 1]/N 1>>]"));
  EXPECT_ERROR(BVError::IndexError, ConvertFunction(shading));
}

}  // namespace
