/*
 * Builds small PDF files in memory, stores them in the test folder and reads them back as colour
 * charts. Two sources are covered: the spectra of inks, CxF texts under "SpectralData" of an
 * output intent, and the spot colours in the resources of a page. The readers answer charts for
 * either source, while a BVColorChart made from the file name gathers the inks in one chart. The
 * other cases are damaged entries, one packed text that many inks share, and files without a
 * chart.
 */
#include "pdf/document/PDFCharts.h"

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorChart.h"
#include "color/space/ColorTypes.h"
#include "pdf/object/Doc_test.h"

namespace {

// What an ink looks like as a solid.
std::string MakeSpectra(const std::string& ink, const std::string& condition, int lightness) {
  // The colour finds its measuring condition through the Id "s", so both halves of the text are
  // needed. A and B stay 1 and 2; tests tell inks apart by name, condition and lightness.
  return "<?xml version='1.0'?><CxF><Resources><ObjectCollection><Object Id='o' Name='" + ink +
         "'><ColorValues><ColorCIELab ColorSpecification='s'><L>" + std::to_string(lightness) +
         "</L><A>1</A><B>2</B></ColorCIELab></ColorValues></Object></ObjectCollection>"
         "<ColorSpecificationCollection><ColorSpecification Id='s'><MeasurementSpec><Device>"
         "<DeviceIllumination>" +
         condition +
         "</DeviceIllumination></Device></MeasurementSpec></ColorSpecification>"
         "</ColorSpecificationCollection></Resources></CxF>";
}

using PDFCharts = TestFolder;

// The null and the intent without spectra come first, so the reader has to go past them. Amber was
// measured under M0 and Blue under M1, which gives two charts, and the condition becomes part of
// the file name.
TEST_F(PDFCharts, SpectraOfInksInOutputIntents) {
  const std::string file = MakePDF(
      {"<</Type/Catalog/OutputIntents[null<</S/GTS_PDFX>><</SpectralData<</Amber 2 0 R/Blue 3 0 R>>"
       ">>]>>",
       MakeStreamObject("", MakeSpectra("Amber", "M0_Incandescent", 40)),
       MakeStreamObject("", MakeSpectra("Blue", "M1_Daylight", 30))});
  const BVFileSpec spec(Put("inks.pdf", file).c_str());
  const BVArray<BVColorChart> charts = ReadPDFSpectralCharts(spec);
  ASSERT_EQ(charts.GetCount(), 2);
  EXPECT_EQ(charts[0].GetFileSpec().GetName().CStr(), std::string("inks-M0.pdf (CxF X-4)"));
  EXPECT_EQ(charts[1].GetSampleInfo(BVChartInfo::kSampleName, 0), "Blue");

  // The same file opened as one chart: both inks are columns, and row 0 is the lightness, hence 30
  // for Blue in column 1.
  const BVColorChart chart(spec);
  EXPECT_EQ(chart.GetData(kColorLab).GetCols(), 2);
  EXPECT_EQ(chart.GetData(kColorLab).Get(0, 1), 30);
  EXPECT_EQ(chart.GetFileSpec().GetPath(), (folder + "inks.cxf").c_str());
}

// A damaged ink costs itself: one that is no stream, or no CxF.
TEST_F(PDFCharts, SpectraOfOtherInksOutliveADamagedOne) {
  // Amber is a text instead of a stream, and Clay breaks off after 90 characters, in the middle of
  // its XML. Blue stands between them, so it must survive a failure before it and one behind it.
  const std::string file = MakePDF(
      {"<</Type/Catalog/OutputIntents[<</SpectralData<</Amber(text)/Blue 2 0 R/Clay 3 0 R>>>>]>>",
       MakeStreamObject("", MakeSpectra("Blue", "M1_Daylight", 30)),
       MakeStreamObject("", MakeSpectra("Clay", "M0_Incandescent", 20).substr(0, 90))});
  const BVArray<BVColorChart> charts =
      ReadPDFSpectralCharts(BVFileSpec(Put("a.pdf", file).c_str()));
  ASSERT_EQ(charts.GetCount(), 1);
  EXPECT_EQ(charts[0].GetSampleInfo(BVChartInfo::kSampleName, 0), "Blue");
}

// Each ink has a text of its own, though the file holds it once.
TEST_F(PDFCharts, SpectraTakeNoMoreThanTheFileExplains) {
  // Six MiB of blanks pack to very little. With 100 inks that name the same object 2, the plain
  // texts would come to 600 MiB.
  const std::string text = MakeSpectra("Amber", "M0_Incandescent", 40) + std::string(6 << 20, ' ');
  PDFDoc packer;
  BVBuffer data(text.data(), text.size()), packed;
  packer
      .NewStream(false, {BVPtr<BVStream>(&data, false)},
                 packer.ParseString("<</Filter/FlateDecode>>"))
      .WriteStreamData(&packed, true);
  std::string inks;
  for (i32 i = 0; i < 100; ++i) inks += "/Ink" + std::to_string(i) + " 2 0 R";
  const std::string file = MakePDF(
      {"<</Type/Catalog/OutputIntents[<</SpectralData<<" + inks + ">>>>]>>",
       MakeStreamObject("/Filter/FlateDecode", {packed.GetString().CStr(), packed.GetSize()})});
  const BVPtr<PDFDoc> document = OpenPDFDocument(BVFileSpec(Put("many.pdf", file).c_str()));
  // Reading stops after two of the 100 inks, and does so without an error.
  EXPECT_EQ(ReadPDFInkSpectra(*document).GetCount(), 2);
}

TEST_F(PDFCharts, SpotColorsOfContent) {
  const std::string file = MakePDF(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/Resources<</ColorSpace<<"
       "/A[/Separation/Amber/DeviceCMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 1 1 0]/N 1>>]"
       "/B[/Separation/Blue[/Lab<<>>]<</FunctionType 2/Domain[0 1]/C0[100 0 0]/C1[30 9 -50]/N 1>>]"
       ">>>>>>"});
  const BVFileSpec spec(Put("spots.pdf", file).c_str());
  const BVArray<BVColorChart> charts = ReadPDFSpotColorCharts(spec, false);
  ASSERT_EQ(charts.GetCount(), 2);
  // Full ink is the end C1 of the tint function: 0 1 1 0 for Amber, held in percent, so that 1
  // becomes 100.
  EXPECT_EQ(charts[0].GetData(kColorCMYK).GetColumn(0), BVVector(4, 0, 0, 100, 100));
  EXPECT_EQ(charts[1].GetSampleInfo(BVChartInfo::kSampleName, 0), "Blue");

  // Viewers and conversions open damaged files, too.
  const BVFileSpec cut(Put("cut.pdf", file.substr(0, file.rfind("xref\n"))).c_str());
  // Without the cross-reference table and the trailer, the objects have to be found by going
  // through the file itself.
  EXPECT_EQ(ReadPDFSpotColorCharts(cut, false).GetCount(), 2);

  const BVColorChart chart(spec);
  EXPECT_EQ(chart.GetData(kColorLab).GetCols(), 2);
  // Blue is defined in Lab, so its C1 arrives unchanged. Amber has CMYK alone and needs a
  // conversion, which its name then tells.
  EXPECT_EQ(chart.GetData(kColorLab).GetColumn(1), BVVector::Of(30, 9, -50));
  EXPECT_EQ(chart.GetSampleInfo(BVChartInfo::kSampleName, 0), "Amber [CMYK]");
}

TEST_F(PDFCharts, WhatIsNoChart) {
  // A code of 0 stands for no error. The last case differs from a damaged ink among good ones:
  // here no ink is left, and that is an error.
  const struct {
    const char* catalog;
    i32 code;
  } kCases[] = {
      {"<</Type/Catalog/Pages<</Kids[]>>>>", 0},
      {"<</Pages<</Kids[]>>/OutputIntents[<</SpectralData<<>>>>]>>", 0},
      {"<</OutputIntents[<</SpectralData<</Red(text)>>>>]>>", BVError::PtrInvalid},
  };
  for (const auto& [catalog, code] : kCases) {
    const BVFileSpec spec(Put("a.pdf", MakePDF({catalog})).c_str());
    EXPECT_ERROR(code, ReadPDFSpectralCharts(spec)) << catalog;
    if (code) continue;
    EXPECT_TRUE(ReadPDFSpotColorCharts(spec, true).IsEmpty());
  }
}

}  // namespace
