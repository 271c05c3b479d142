#include "base/settings/GlobalSettings.h"
#include "base/settings/Report.h"
#include "pdf/content/PageFilter_test.h"
#include "pdf/filter/Filter_test.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/StreamFilters.h"

namespace {

std::string Encode(const char* filter, const std::string& data) {
  const BVPtr<BVBuffer> result = BVNew<BVBuffer>();
  PDFDoc doc;
  const BVPtr<BVStream> encoder =
      NewPDFEncodeChain(result, doc.ParseString(filter), doc.NewDict(false), true);
  BVStream::WriteBytes(encoder.Get(), data.data(), data.size());
  if (BVFilter* const last = BVCast<BVFilter>(encoder.Get())) last->Finish();
  return std::string(reinterpret_cast<const char*>(result->GetData()), result->GetSize());
}

struct Image {
  std::string entries, data;
  bool isRaw;
  std::string held;  // by the element
};

TEST(PDFInlineImage, EndsWhereItsDataEnd) {
  const std::string samples = "EI EI(EI";  // nothing of this ends an image of 8 bytes
  const std::string flate = Encode("/FlateDecode", samples);
  const std::string fax("\0\x10\x01xy EI x\0\x10\x01", 13);
  const Image cases[] = {
      {"/W 8/H 1/BPC 8/CS/G", samples, false, samples},
      {"/Width 2/Height 4/BitsPerComponent 8/ColorSpace/DeviceGray", samples + "  ", false,
       samples},
      {"/W 8/H 1/BPC 8./CS/G", samples, false, samples},
      {"/W 8/H 1/BPC 8/CS/G/F/Fl", flate, false, samples},
      {"/W 8/H 1/BPC 8/CS/G/F[/AHx/Fl]", Encode("[/AHx/Fl]", samples), false, samples},
      {"/W 8/H 8/IM true", samples, true, samples + " EI "},
      {"/W 8/H 8/IM true/F/Fl", flate, true, flate + " EI "},
      {"/W 8/H 9/BPC 1/CS/G/F/CCF/DP<</K -1>>", fax, true, fax + " EI "},
      {"/W 8/H 1/BPC 8/CS/G/F/Unknown", "xEIx", true, "xEIx EI "},
      {"/W 4/H 1/BPC 2/CS[/I/RGB 3(0123456789ab)]", "a", false, "a"},
  };
  for (const Image& c : cases) {
    TestPage page;
    const std::string written = page.Run("BI " + c.entries + " ID " + c.data + " EI 7 w");
    const PDFElementList& elements = page.filter.GetElements();
    ASSERT_EQ(elements.GetCount(), 2) << c.entries;
    const PDFPaintElement& image = *elements.GetElement(0)->AsPaintElement();
    EXPECT_EQ(image.TestFlags(PDFElement::kRawInlineImage) != 0, c.isRaw) << c.entries;
    EXPECT_EQ(ReadData(image.GetObject(), PDFStream::kHeld), c.held) << c.entries;
    EXPECT_EQ(page.filter.GetState().GetLineWidth(), 7);

    // What was written is the same image.
    TestPage again;
    EXPECT_EQ(again.Run(written), written) << c.entries;
  }
}

// Those behind them are read.
TEST(PDFInlineImage, OnesOfAFewBytesTakeNoGigabytes) {
  const struct {
    const char* entries;
    bool isKept;
  } kCases[] = {
      {"/W 20000/H 20000/BPC 8/CS/G", false},
      {"/W 20000/H 5000/BPC 1/CS/RGB", false},  // is converted as 8 bits
      {"/W 20000/H 5000/BPC 1/CS/G", true},
      {"/W 50000/H 50000/IM true", false},
  };
  for (const auto& [entries, isKept] : kCases) {
    TestPage page;
    page.Run(std::string("BI ") + entries + " /F/AHx ID 61> EI 7 w");
    EXPECT_EQ(page.filter.GetElements().GetCount(), isKept ? 2 : 1) << entries;
    EXPECT_EQ(page.filter.GetState().GetLineWidth(), 7) << entries;
  }

  BVGlobalSettings::SetInt("PDFMaxDecodedBytes", 1000);
  TestPage page;
  std::string images;
  for (int i = 0; i < 10; ++i) images += "BI/W 1/H 1/BPC 8/CS/G ID a EI ";
  page.Run(images);
  BVGlobalSettings::SetDouble("PDFMaxDecodedBytes", i64{1} << 30);
  EXPECT_EQ(page.filter.GetElements().GetCount(), 3);  // each counts for more than its byte
}

TEST(PDFInlineImage, BeginsBehindTheWholeLineEnd) {
  for (const char* lineEnd : {"\n", "\r", "\r\n"}) {
    TestPage page;
    page.Run("BI/W 3/H 1/BPC 8/CS/G ID" + std::string(lineEnd) + "abc EI");
    const PDFPaintElement& image = *page.filter.GetElements().GetElement(0)->AsPaintElement();
    EXPECT_EQ(ReadData(image.GetObject(), PDFStream::kHeld), "abc");
  }
}

TEST(PDFInlineImage, TheNextOperatorMayFollowAtOnce) {
  for (const std::string filter : {"", "/F/Unknown"}) {
    TestPage page("/ExtGState<</GS<</LW 7>>>>");
    page.Run("BI/W 1/H 1/BPC 8/CS/G" + filter + " ID a EI/GS gs");
    EXPECT_EQ(page.filter.GetState().GetLineWidth(), 7);
    const std::string written = page.Run("BI/W 1/H 1/BPC 8/CS/G" + filter + " ID a EI");
    EXPECT_EQ(written.substr(written.size() - 3), "EI\n");
  }
}

TEST(PDFInlineImage, UsesColorSpacesOfThePage) {
  TestPage page("/ColorSpace<</Cs1[/CalRGB<<>>]>>");
  page.Run("BI /W 1/H 1/BPC 8/CS/Cs1 ID abc EI");
  const PDFPaintElement* const image = page.filter.GetElements().GetElement(0)->AsPaintElement();
  EXPECT_TRUE(image->GetPaintColorSpace(0).ArrayAt(0).IsName("CalRGB"_pdf));
  EXPECT_TRUE(page.filter.IsResourceFlagSet("ColorSpace"_pdf, page.doc.InternName("Cs1")));
  EXPECT_FALSE(page.filter.IsResourceFlagSet("ColorSpace"_pdf, "G"_pdf));
}

TEST(PDFInlineImage, OnlyBrokenOnesAreLeftOut) {
  for (const std::string broken : {
           "BI /W 1 ID a EI",
           "BI /W 1.5 /H 1 ID a EI",
           "BI /W 100000 /H 100000 /BPC 8 /CS /G ID a EI",
           "BI /W -1 /H 1 /BPC 8 /CS /G ID a EI",
           "BI /W 1 /H 1 /BPC 8 /CS /Missing ID a EI",
           "BI 1 1 ID a EI",
       }) {
    TestPage page;
    EXPECT_EQ(page.Run("3 w " + broken + " 4 w"), "3 w\n4 w\n") << broken;
    EXPECT_EQ(page.filter.GetDamage().substr(0, 15), "operator 2, BI:") << broken;
  }
  TestPage page;
  EXPECT_EQ(page.Run("3 w BI /W"), "3 w\n");

  const BVPtr<BVReport> report = BVNew<BVReport>();
  page.filter.SetReport(report.Get());
  page.Run("BI /W 1 /H 1 /BPC 8 /CS /G /F /JPX ID a EI");
  EXPECT_STREQ(report->GetListValue("_Other", 0).CStr(),
               "Can't decode inline image data (skipping)");
}

TEST(PDFInlineImage, DamagedOnesKeepWhatCanBeRead) {
  std::string samples;
  for (u32 i = 0, random = 1; i < 5000; ++i) {
    samples += static_cast<char>('a' + (random = random * 69069 + 1) / 165191050);
  }
  std::string flate = Encode("/Fl", samples);
  for (size_t i = flate.size() / 2; i < flate.size() / 2 + 40; ++i) flate[i] = '~';
  TestPage page;
  page.Run("BI /W 5000 /H 1 /BPC 8 /CS /G /F /Fl ID " + flate + " EI 4 w");
  EXPECT_EQ(page.filter.GetState().GetLineWidth(), 4);
  EXPECT_EQ(page.filter.GetDamage().substr(0, 15), "operator 1, BI:");
  const PDFElementList& elements = page.filter.GetElements();
  const std::string held =
      ReadData(elements.GetElement(0)->AsPaintElement()->GetObject(), PDFStream::kHeld);
  ASSERT_EQ(held.size(), samples.size());
  EXPECT_EQ(held.substr(0, 1500), samples.substr(0, 1500));

  // Also where the content ends with the data.
  TestPage cut;
  cut.Run("BI /W 9 /H 1 /BPC 8 /CS /RGB ID abc");
  ASSERT_EQ(cut.filter.GetElements().GetCount(), 1);
  const std::string rest = ReadData(
      cut.filter.GetElements().GetElement(0)->AsPaintElement()->GetObject(), PDFStream::kHeld);
  EXPECT_EQ(rest, "abc" + std::string(24, '\xFF'));
}

TEST(PDFInlineImage, OfTwoFormsOfAKeyTheLongOneCounts) {
  EXPECT_EQ(TestPage().Run("BI /W 2/Width 1/H 1/BPC 8/CS/RGB/ColorSpace/G/L 1 ID a EI"),
            "BI\n/BPC 8 /ColorSpace /G /H 1 /Width 1\nID\na\nEI\n");
}

}  // namespace
