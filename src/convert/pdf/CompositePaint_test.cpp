/*
 * Runs small page contents through the conversion with composite paint handling switched on, and
 * compares both the log and the rewritten content with what is expected. Each content paints two
 * or more objects in one place, so that the upper one can be merged with the lower one, can make
 * it superfluous, or has to leave it alone. The fixture supplies the resources that the contents
 * name and answers the log, after which a test can look at the page of that last conversion. The
 * last tests go below the page level: they merge colour spaces in a document without pages, and
 * the samples of two pixel maps.
 */
#include "convert/pdf/CompositePaint.h"

#include "color/space/Colors.h"
#include "convert/pdf/Combinations.h"
#include "convert/pdf/Conversion_test.h"
#include "convert/setup/OptionValues.h"
#include "image/PixMap.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

// The tint runs linearly from no ink at 0 to the given CMYK colour at 1. With "0 0.2 0.8 0.1" a
// tint of 0.5 means 0 0.1 0.4 0.05. The result starts with a bracket, so it can directly follow a
// name or key.
std::string MakeInk(const std::string& name, const std::string& color) {
  return "[/Separation/" + name + "/DeviceCMYK<</FunctionType 2/N 1/Domain[0 1]/C0[0 0 0 0]/C1[" +
         color + "]>>]";
}

// The function has neither C0 nor C1 and so runs from 0 to 1 with a single output, which suits
// spaces of one component. The space follows its key without a blank and must therefore begin with
// a slash or a bracket.
std::string MakeShading(const std::string& space, const std::string& entries) {
  return "<</ColorSpace" + space + "/Function<</FunctionType 2/Domain[0 1]/N 1>>" + entries + ">>";
}

class CompositePaint : public PDFConversion {
 protected:
  // Answers the lines of the log.
  std::string Combine(const std::string& content, const std::vector<std::string>& objects = {}) {
    // A, B and the tint function of Part refer to objects 5, 6 and 7, which are the first, second
    // and third entry of the objects a test passes. On and On1 differ in the overprint mode: with
    // 1, zeros of DeviceCMYK leave the inks below untouched, with 0 they erase them.
    const std::string resources =
        "/Resources<</ColorSpace<</Gold" + MakeInk("Gold", "0 0.2 0.8 0.1") + "/Blue" +
        MakeInk("Blue", "1 0.5 0 0") + "/All" + MakeInk("All", "1 1 1 1") + "/None" +
        MakeInk("None", "0 0 0 1") +
        "/Two[/Indexed/DeviceCMYK 1<0000000000ff0000>]"
        "/Part[/DeviceN[/Cyan/Magenta]/DeviceCMYK 7 0 R]>>"
        "/ExtGState<</On<</OP true/op true/OPM 0>>/On1<</OP true/op true/OPM 1>>"
        "/Half<</ca 0.5>>/Mul<</BM/Multiply>>/Masked<</SMask<</S/Alpha/G 5 0 R>>>>"
        "/Curve<</TR<</FunctionType 2/N 2/Domain[0 1]>>>>>>"
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"
        "/Properties<</L<</Type/OCG/Name(L)>>>>/XObject<</A 5 0 R/B 6 0 R>>"
        "/Shading<</A 5 0 R/B 6 0 R>>>>";
    // Tests call this repeatedly with one report, so the lines of the run before have to go first.
    report_.Clear();
    Convert(content, resources, objects, options_);
    // Several lines come back as one string with a bar between them, as in "COMBINED: f + f -->
    // f|FAILED: f + f [15]".
    return GetList("HandleCompositePaintLog");
  }

  // The first option turns the merging on, the second one writes its log. Googletest builds a new
  // fixture for each test, so a test may change these without touching the others.
  Options options_ = {{"HandleCompositePaint", "1"}, {"ReportCompositePaint", "1"}};
};

TEST_F(CompositePaint, OnePaintingTakesThePlaceOfTwo) {
  const struct {
    const char *content, *log, *result;
  } cases[] = {
      {"/Gold cs 0.5 scn 0 0 9 9 re f /On gs /Blue cs 0.7 scn 0 0 9 9 re f 0 0 5 5 re f",
       "COMBINED: f + f --> f|FAILED: f + f [15]",
       "q /cs0 cs 0.5 0.7 scn 0 0 9 9 re f Q /On gs 0 0 9 9 re n /Blue cs 0.7 scn 0 0 5 5 re f "},
      {"/Gold cs 1 scn 0 0 9 9 re f /On gs /Blue cs 1 scn 0 0 9 9 re f 0 0.5 0 0 k 0 0 9 9 re f",
       "COMBINED: f + f --> f|COMBINED: f + f --> f",
       "q /cs1 cs 1 1 0 0.5 0 0 scn 0 0 9 9 re f Q /On gs 0 0 9 9 re n 0 0 9 9 re n "},
      // Overprinting zeros of CMYK leave what is there.
      {"/On1 gs 0.2 0 0.5 0 k 0 0 9 9 re f /Gold cs 1 scn 0 0 9 9 re f", "COMBINED: f + f --> f",
       "/On1 gs q /cs0 cs 0.2 0.5 1 scn 0 0 9 9 re f Q 0 0 9 9 re n "},
      {"0.2 0 0.5 0 k 0 0 9 9 re f /On1 gs 0 0.3 0 1 k 0 0 9 9 re f", "COMBINED: f + f --> f",
       "q 0.2 0.3 0.5 1 k 0 0 9 9 re f Q /On1 gs 0 0 9 9 re n "},
      // What one of them painted with zero covers what lies below both.
      {"/On1 gs 0.6 0.2 0.4 0.1 k 0 0 9 9 re f /Part cs 0 0.6 scn 0 0 9 9 re f",
       "COMBINED: f + f --> f", "/On1 gs q /cs0 cs 0 0.6 0.4 0.1 scn 0 0 9 9 re f Q 0 0 9 9 re n "},
      {"/Two cs 1 scn 0 0 9 9 re f /On gs /Gold cs 1 scn 0 0 9 9 re f", "COMBINED: f + f --> f",
       "q /cs0 cs 0 1 0 0 1 scn 0 0 9 9 re f Q /On gs 0 0 9 9 re n "},
      // Text that follows keeps its colour, and its place behind the text that is gone.
      {"BT /F 9 Tf /Gold cs 1 scn (a) Tj 1 0 0 1 0 0 Tm /On gs /Blue cs 1 scn (a) Tj (b) Tj ET",
       "COMBINED: Text + Text --> Text|FAILED: Text + Text [23]",
       "BT /F 9 Tf /cs0 cs 1 1 scn (a) Tj 1 0 0 1 0 0 Tm /On gs 3 Tr (a) Tj 0 Tr "
       "/Blue cs 1 scn (b) Tj ET "},
      // What is hidden goes, but not where it takes away inks that the other one leaves.
      {"/Gold cs 1 scn 0 0 9 9 re f 0 0 0 1 k 0 0 9 9 re f", "REMOVED: f [4]",
       "0 0 9 9 re n 0 0 0 1 k 0 0 9 9 re f "},
      {"/Gold cs 1 scn 0 0 9 9 re f /On gs 0.5 scn 0 0 9 9 re f", "REMOVED: f [5]",
       "0 0 9 9 re n /On gs /Gold cs 0.5 scn 0 0 9 9 re f "},
      {"0 0 0 1 k 0 0 1 1 re f /Gold cs 1 scn 0 0 9 9 re f /On gs 0.5 scn 0 0 9 9 re f",
       "REMOVED: f [5]",
       "0 0 0 1 k 0 0 1 1 re f /Gold cs 1 scn 0 0 9 9 re f /On gs /Gold cs 0.5 scn 0 0 9 9 re f "},
      {"/Gold cs 1 scn 0 0 9 9 re f /On gs /All cs 0.5 scn 0 0 9 9 re f", "REMOVED: f [6]",
       "0 0 9 9 re n /On gs /All cs 0.5 scn 0 0 9 9 re f "},
  };
  for (const auto& c : cases) {
    // The conversion has to run first, as GetContent answers the page that it leaves behind.
    EXPECT_EQ(Combine(c.content), c.log) << c.content;
    EXPECT_EQ(GetContent(), c.result) << c.content;
  }
}

// Pairs that stay as they are, and the number of the reason.
TEST_F(CompositePaint, PairsThatDifferStay) {
  // These beginnings paint the lower object and set up overprint and colour for the upper one.
  // Each case appends the one difference it is about and the upper painting itself.
  const std::string fill = "/Gold cs 1 scn 0 0 9 9 re f /On gs /Blue cs 1 scn ";
  const std::string stroke = "/Gold CS 1 SCN 0 0 9 9 re S /On gs /Blue CS 1 SCN ";
  // No tint is set here, so both texts have the initial tint of a Separation space, which is 1.
  // Showing the first text moves the position on, which is why the cases go back with Tm before
  // they show the second one.
  const std::string text = "BT /F 9 Tf 0 0 Td /Gold cs (a) Tj /On gs /Blue cs ";
  const struct {
    std::string content;
    // The number that the log puts in brackets, a value of PDFCompositePaint::Reason. Changing the
    // order of that enumeration changes these numbers.
    const char* reason;
  } cases[] = {
      {fill + "0 0 8 8 re W n 0 0 9 9 re f", "1"},
      {fill + "1 0 0 1 0.0011 0 cm 0 0 9 9 re f", "2"},
      {fill + "/Half gs 0 0 9 9 re f", "3"},
      {fill + "/Mul gs 0 0 9 9 re f", "3"},
      {fill + "0 g 0 0 9 9 re f", "7"},
      {fill + "/Saturation ri 0 0 9 9 re f", "39"},
      {fill + "/Curve gs 0 0 9 9 re f", "39"},
      // No plate has red light.
      {fill + "1 0 0 rg 0 0 9 9 re f", "7"},
      {"1 0 0 rg 0 0 9 9 re f /On gs 0 0 0.9 0 k 0 0 9 9 re f", "7"},
      {"0 0 0.1 0.3 k 0 0 9 9 re f /On1 gs 1 0 0 rg 0 0 9 9 re f", "7"},
      {"/All cs 1 scn 0 0 9 9 re f /On gs /Gold cs 1 scn 0 0 9 9 re f", "8"},
      {fill + "BT (a) Tj ET", "13"},
      {fill + "0 0 9 9 re f*", "14"},
      {fill + "0 0 9 8 re f", "15"},
      {stroke + "2 w 0 0 9 9 re S", "16"},
      {stroke + "1 J 0 0 9 9 re S", "17"},
      {stroke + "1 j 0 0 9 9 re S", "18"},
      {stroke + "[1] 1 d 0 0 9 9 re S", "19"},
      {stroke + "2 M 0 0 9 9 re S", "20"},
      {stroke + "[1] 0 d 0 0 9 9 re S", "22"},
      {text + "1 0 0 1 0 0 Tm (b) Tj ET", "23"},
      {text + "1 0 0 1 0 1 Tm (a) Tj ET", "24"},
      {text + "1 0 0 1 0 0 Tm 1 Tc (a) Tj ET", "25"},
      {text + "1 0 0 1 0 0 Tm 1 Tw (a) Tj ET", "26"},
      {text + "1 0 0 1 0 0 Tm /F 8 Tf (a) Tj ET", "28"},
      {text + "1 0 0 1 0 0 Tm 2 Tr (a) Tj ET", "30"},
      {text + "1 0 0 1 0 0 Tm 2 Ts (a) Tj ET", "31"},
      {text + "1 0 0 1 0 0 Tm 50 Tz (a) Tj ET", "32"},
      {fill + "/Pattern cs 0 0 9 9 re f", "33"},
      // The inner half of the lower line would lose the ink of the upper fill.
      {"/Gold cs /Gold CS 0 0 9 9 re B /On gs /Blue cs 0 0 0 1 K 0 0 9 9 re B", "34"},
      {"0 0 0 0 k 0 0 9 9 re f /On gs /Gold cs 1 scn 0 0 9 9 re f", "35"},
  };
  for (const auto& c : cases) {
    const std::string log = Combine(c.content);
    // The blank and both brackets belong to the search, so that reason 3 isn't found in [33] or
    // [39].
    EXPECT_NE(log.find(std::string(" [") + c.reason + "]"), std::string::npos) << c.content;
    // New colour spaces are named cs0, cs1 and so on, while the contents use none of these names.
    // Finding one would mean that a pair was merged in spite of its difference.
    EXPECT_EQ(GetContent().find("/cs"), std::string::npos) << GetContent();
  }
  // Rounding is no difference.
  EXPECT_EQ(Combine(fill + "1 0 0 1 0.0009 0 cm 0 0 9 9 re f"), "COMBINED: f + f --> f");
}

// In the last case the matrices differ by just 0.00009, but at the far end of a path 900 wide this
// makes 0.081 units. So comparing the matrices number by number would not be enough to tell that
// the lower rectangle is covered.
TEST_F(CompositePaint, WhatCanBeSeenBelowAnotherObjectStays) {
  for (const char* content : {
           // A colour that is never painted, and one that half of the lower object shines through.
           "/Gold cs 1 scn 0 0 9 9 re f /None cs 1 scn 0 0 9 9 re f ",
           "/Gold cs /Gold CS 0 0 9 9 re B 0 0 0 1 k /None CS 0 0 9 9 re B ",
           "/Masked gs 1 0 0 0 k 0 0 9 9 re f 0 0 0 1 k 0 0 9 9 re f ",
           "0 0 0 1 k 0 0 900 9 re f 1.00009 0 0 1 0 0 cm 0 0 900 9 re f ",
       }) {
    Combine(content);
    // A path that is taken away leaves its construction behind with n, so the absence of this
    // operator shows that both objects still paint.
    EXPECT_EQ(GetContent().find(" n "), std::string::npos) << GetContent();
  }
}

// The second rectangle is black without overprint and would hide the first one, unless a layer can
// be switched off between them. Two sequences of the same layer stay apart too, whereas a layer
// that encloses both, a Span or an empty layer does not matter.
TEST_F(CompositePaint, LayersStayApart) {
  const std::string first = "/Gold cs 1 scn 0 0 9 9 re f ", second = "0 0 0 1 k 0 0 9 9 re f ";
  const std::string layer = "/OC /L BDC ", span = "/Span BMC ", end = "EMC ";
  const struct {
    std::string content;
    bool isOne;
  } cases[] = {
      {layer + first + end + second, false},
      {first + layer + second + end, false},
      {layer + first + end + layer + second + end, false},
      {layer + first + second + end, true},
      {layer + span + first + end + span + second + end + end, true},
      {first + layer + end + second, true},
  };
  // Without OCProperties in the catalog there are no layers to switch, and the same marks no
  // longer keep anything apart.
  for (const char* catalog : {"/OCProperties<<>>", ""}) {
    catalog_ = catalog;
    for (const auto& c : cases) {
      Combine(c.content);
      const bool isRemoved = GetContent().find("9 re n") != std::string::npos;
      // The second condition turns the expectation of all cases to true in the round with the
      // empty catalog.
      EXPECT_EQ(isRemoved, c.isOne || catalog_.empty()) << c.content;
    }
  }
}

// It may be drawn again in another colour.
TEST_F(CompositePaint, FormsKeepTheColorsOfWhoDrawsThem) {
  // Without a colour of its own the first rectangle takes that of the caller, here Gold once and
  // Blue once, so no single merged colour fits. With Blue 0.5 set inside the form both drawings
  // look the same and the pair can be merged.
  const struct {
    const char *before, *log;
  } cases[] = {{"", "FAILED: f + f [7]"}, {"/Blue cs 0.5 scn ", "COMBINED: f + f --> f"}};
  for (const auto& c : cases) {
    const std::string form = c.before + std::string("0 0 9 9 re f /On gs 1 0 0 0 k 0 0 9 9 re f");
    // The form is drawn twice, yet one line is expected in the log.
    EXPECT_EQ(Combine("/Gold cs 1 scn /A Do /Blue cs 1 scn /A Do", {MakeFormObject("", form)}),
              c.log);
  }
}

TEST_F(CompositePaint, ReportCountsWhatHappened) {
  options_.erase("ReportCompositePaint");
  options_["ReportWarning_CompositePaintFailed"] = "1";
  // The rectangles of 9 and 8 differ but neither overprints, so that is not counted. The Gold one
  // of 7 overprints the one of 8 and gives the one failure. Blue, black and the black of 0.5 then
  // join it one after the other, which makes three combinations.
  Combine(
      "/Gold cs 0 0 9 9 re f 0 0 8 8 re f /On gs 0 0 7 7 re f /Blue cs 0 0 7 7 re f "
      "0 0 0 1 k 0 0 7 7 re f 0 0 0 0.5 k 0 0 7 7 re f");
  // Counters and the warning have to work without the log, whose option is erased above.
  EXPECT_EQ(report_.GetListCount("HandleCompositePaintLog"), 0);
  EXPECT_EQ(GetList("Warning"), "CompositePaintFailed");
  // Without overprint a failure is none.
  EXPECT_EQ(report_.GetValue("_CompositePaint.Failed"), "1");
  EXPECT_EQ(report_.GetValue("_CompositePaint.Combined"), "3");
  EXPECT_EQ(report_.GetValue("CombinedPaths"), "3");
}

// The upper shading differs from the lower one in one respect per case: ink, space, bounding box,
// type or coordinates. With the same ink it covers the lower one completely, which is then removed
// instead of merged.
TEST_F(CompositePaint, ShadingsOfOneGeometryBecomeOne) {
  const std::string axial = "/ShadingType 2/Coords[0 0 100 0]";
  const std::string gold = MakeInk("Gold", "0 0.2 0.8 0.1"), blue = MakeInk("Blue", "1 0.5 0 0");
  const struct {
    std::string second, log;
  } cases[] = {
      {MakeShading(blue, axial),
       "COMBINED: Shading Type 2 [5,A] + Shading Type 2 [6,B] --> Shading Type 2 [15,unnamed]"},
      {MakeShading(gold, axial), "REMOVED: Shading Type 2 [5,A] [5]"},
      {MakeShading("/DeviceGray", axial),
       "FAILED: Shading Type 2 [5,A] + Shading Type 2 [6,B] [7]"},
      {MakeShading(blue, axial + "/BBox[0 0 5 5]"),
       "FAILED: Shading Type 2 [5,A] + Shading Type 2 [6,B] [9]"},
      {MakeShading(blue, "/ShadingType 3/Coords[0 0 0 1 1 1]"),
       "FAILED: Shading Type 2 [5,A] + Shading Type 3 [6,B] [10]"},
      {MakeShading(blue, "/ShadingType 2/Coords[0 0 50 0]"),
       "FAILED: Shading Type 2 [5,A] + Shading Type 2 [6,B] [12]"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Combine("/A sh /On gs /B sh", {MakeShading(gold, axial), c.second}), c.log);
  }
  // That one was painted alone before makes no difference.
  options_["MaxElementCount"] = "1";
  // Paints the same shading object once by itself, with some unrelated paths between it and the
  // pair.
  const std::string alone = "q /A sh Q q 1 1 1 1 re f Q q 2 2 1 1 re f Q q 3 3 1 1 re f Q ";
  // The log may hold further lines for what comes before the pair, so this looks for the word
  // instead of comparing the whole.
  EXPECT_NE(Combine(alone + "/A sh /On gs /B sh", {MakeShading(gold, axial), cases[0].second})
                .find("COMBINED"),
            std::string::npos);
}

// What is painted later covers what is there.
TEST_F(CompositePaint, CommonInksOfShadingsAreThoseAbove) {
  // Both colours have two components, one for each ink of the DeviceN space. The second argument
  // is the colour at the end of the axis, the start is zero.
  const auto make = [](const std::string& inks, const std::string& color) {
    return "<</ColorSpace[/DeviceN[" + inks +
           "]/DeviceCMYK 7 0 R]/ShadingType 2/Coords[0 0 9 0]"
           "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[0 0]/C1[" +
           color + "]>>>>";
  };
  // The third object is the tint function shared by both spaces. It leaves its two inputs on the
  // stack and adds two zeros, so 0.1 0.2 becomes the CMYK colour 0.1 0.2 0 0.
  Combine("/A sh /On gs /B sh",
          {make("/Gold/Cyan", "0.1 0.2"), make("/Cyan/Blue", "0.6 0.7"),
           MakeStreamObject("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{0 0}")});
  const PDFObj merged = GetPageResource("Shading"_pdf, "sh0");
  const BVArray<BVString> inks = GetPDFInkNames(merged.DictGet("ColorSpace"_pdf));
  // At 1 the function answers the end colour, in the order of the inks of the merged space.
  const BVVector end = NewPDFFunctionTrafo(merged.DictGet("Function"_pdf))->Apply(BVVector::Of(1));
  ASSERT_EQ(inks.GetCount(), end.GetDim());
  // Cyan is in both shadings, with 0.2 below and 0.6 above, and the upper value has to win. Inks
  // are looked up by name, so their order is left open.
  for (const auto& [ink, tone] : {std::pair{"Gold", 0.1}, {"Cyan", 0.6}, {"Blue", 0.7}}) {
    EXPECT_NEAR(end.Get(inks.Find(ink)), tone, 1e-4) << ink;
  }
}

TEST_F(CompositePaint, ImagesInOnePlaceBecomeOne) {
  // The closing angle bracket ends the data of ASCIIHexDecode. Width and space are left to the
  // caller, as they differ between the images.
  const auto makeImage = [](const std::string& entries, const std::string& hexSamples) {
    return MakeStreamObject(
        "/Type/XObject/Subtype/Image/Height 1/BitsPerComponent 8"
        "/Filter/ASCIIHexDecode" +
            entries,
        hexSamples + ">");
  };
  const std::string cmyk = makeImage("/Width 1/ColorSpace/DeviceCMYK", "10203040");
  const std::string gold = "/Width 2/ColorSpace" + MakeInk("Gold", "0 0.2 0.8 0.1");
  const std::string both = "Image [5,A] + Image [6,B]";
  const std::string content = "q 9 0 0 9 0 0 cm /A Do Q /On gs q 9 0 0 9 0 0 cm /B Do Q";
  const struct {
    std::string second, log;
  } cases[] = {
      {makeImage(gold + "/Mask[0 1]", "5060"), "FAILED: " + both + " [36]"},
      {makeImage(gold + "/SMask 5 0 R", "5060"), "FAILED: " + both + " [37]"},
      {makeImage(gold + "/SMaskInData 1", "5060"), "FAILED: " + both + " [37]"},
      {makeImage("/Width 2/ColorSpace[/Lab<</WhitePoint[1 1 1]>>]", "505050606060"),
       "FAILED: " + both + " [7]"},
      {makeImage("/Width 1/ColorSpace/DeviceCMYK", "50607080"), "REMOVED: Image [5,A] [5]"},
      {makeImage(gold, "5060"), "COMBINED: " + both + " --> Image [14,unnamed]"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Combine(content, {cmyk, c.second}), c.log);
  }
  // Reads the page of the last conversion, so the case that combines has to stay the last one in
  // the list.
  const PDFObj image = GetPageResource("XObject"_pdf, "im0");
  // The lower image has one pixel and the upper one two, so the CMYK sample 10 20 30 40 is
  // repeated. Gold follows it as fifth channel, with 50 in the first pixel and 60 in the second.
  EXPECT_EQ(ReadData(image), "\x10\x20\x30\x40\x50\x10\x20\x30\x40\x60");
  EXPECT_EQ(GetPDFColorSpaceComponentCount(image.DictGet("ColorSpace"_pdf)), 5);
}

// A document without pages, of whose processor a test asks for more.
struct EmptyDocument : PDFColorProcessor {
  // Opens a minimal PDF made in memory, whose object 2 is an empty page tree. That suffices to
  // parse spaces and to ask for the combinations.
  explicit EmptyDocument(BVICCColorMatcher& matcher) {
    SetColorMatcher(&matcher);
    doc_ = BVNew<PDFDoc>();
    doc_->Open(
        MakeInput(MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"})));
  }
};

// The inks of the first space come first, followed by those of the second one. The order matters
// for the alternate space as well: CMYK with Gold gets Lab, Gold with CMYK gets DeviceCMYK.
TEST_F(CompositePaint, EachPairOfSpacesIsMergedOnce) {
  EmptyDocument processor(matcher_);
  PDFCombinations& combinations = processor.GetCombinations();
  const PDFObj spot = processor.GetDoc()->ParseString(MakeInk("Gold", "0 0.2 0.8 0.1").c_str());
  const struct {
    PDFObj first, second;
    const char* alternate;
    std::vector<const char*> inks;
  } cases[] = {
      {"DeviceCMYK"_pdf, spot, "Lab", {"Cyan", "Magenta", "Yellow", "Black", "Gold"}},
      {spot, "DeviceCMYK"_pdf, "DeviceCMYK", {"Gold", "Cyan", "Magenta", "Yellow", "Black"}},
      {spot, "DeviceRGB"_pdf, "DeviceCMYK", {"Gold", "RGB_R", "RGB_G", "RGB_B"}},
  };
  for (const auto& c : cases) {
    const PDFObj merged = combinations.MergeColorSpaces(c.first, c.second);
    EXPECT_STREQ(GetPDFColorSpaceFamily(merged.ArrayAt(2)).CStr(), c.alternate);
    const BVArray<BVString> inks = GetPDFInkNames(merged);
    // Stops the test on a wrong count, since the loop below indexes both lists with the same
    // number.
    ASSERT_EQ(inks.GetCount(), static_cast<i32>(c.inks.size()));
    for (i32 i = 0; i < inks.GetCount(); ++i) EXPECT_STREQ(inks[i].CStr(), c.inks[i]);
    // Asking again for the same pair has to give the same object, so that many merged objects
    // don't each bring a space of their own.
    EXPECT_TRUE(PDFObj::IsSame(combinations.MergeColorSpaces(c.first, c.second), merged));
  }
}

// Where that is printed, it has the inks that both have alone.
TEST_F(CompositePaint, SpacesInProcessInksAreMixedInThese) {
  EmptyDocument processor(matcher_);
  processor.settings.SpotColorMode = kSpotsByAlternate;
  const PDFObj blue = processor.GetDoc()->ParseString(MakeInk("Blue", "1 0.5 0 0").c_str());
  const PDFObj merged = processor.GetCombinations().MergeColorSpaces("DeviceCMYK"_pdf, blue);
  ASSERT_TRUE(merged.ArrayAt(2).IsName("DeviceCMYK"_pdf));
  // Full Blue stands for 100 cyan and 50 magenta. Magenta is not added up to 90: 40 leaves 0.6 and
  // 50 leaves 0.5 of the paper, together 0.3, which gives 70.
  const double yellow[] = {0, 40, 100, 0, 100}, expected[] = {100, 70, 100, 0};
  const BVVector mixed =
      NewPDFTintTrafo(merged)->Apply(BVVector(5, BVColors::GetNCLRColorType(5), yellow));
  EXPECT_LT(MaxDistance(mixed, BVVector(4, kColorCMYK, expected)), 0.5) << mixed.ToText().CStr();
}

// The maps differ in size and depth: one is 1 by 2 with 16 bits, the other 2 by 1 with 8 bits. The
// result is 2 by 2 with 8 bits and five channels, each source pixel being repeated where its map
// is smaller.
TEST(MergePixMaps, SamplesGoToTheirInks) {
  const BVInkColorSpace cmyk = BVInkColorSpace::MakeCMYK(), gold("Gold"),
                        two(BVArray<BVString>{"Gold", "Black"});
  BVInkColorSpace all = cmyk;
  all.AddChannels(gold);
  BVPixMap process, spots;
  process.Create(1, 2, kColorCMYK, BVPixMap::k16Bits);
  process.SetPixel(0, 0, BVVector(4, kColorCMYK, 100., 0., 0., 100.));
  process.SetPixel(0, 1, BVVector(4, kColorCMYK, 0., 100., 0., 100.));
  spots.Create(2, 1, two.GetColorType());
  // Two pixels of Gold and Black: 51 and 102, then 153 and 204. Black is also in the process map
  // with 100 percent, but the expected values are 102 and 204, as the second map lies above. Gold
  // moves from the first channel to the last.
  const u8 samples[] = {51, 102, 153, 204};
  spots.WriteRows(0, 0, 2, 1, samples);
  const BVPtr<BVPixMap> merged = MergePixMaps(process, spots, cmyk, two, all);
  const std::vector<u8> expected = {255, 0,   0, 102, 51, 255, 0,   0, 204, 153,
                                    0,   255, 0, 102, 51, 0,   255, 0, 204, 153};
  // The offset of a third row is the size of two rows, 2 * 2 * 5 = 20 bytes, so this also checks
  // that rows have no padding before the bytes are read as one block.
  ASSERT_EQ(merged->GetRowOffset(2), expected.size());
  EXPECT_EQ(std::vector<u8>(merged->LockRead(), merged->LockRead() + expected.size()), expected);
}

}  // namespace
