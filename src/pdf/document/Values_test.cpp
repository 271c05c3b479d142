#include "pdf/document/Values.h"

#include "base/core/Error_test.h"
#include "base/settings/Report.h"
#include "pdf/object/Doc_test.h"

namespace {

TEST(PDFValues, TextsForReports) {
  const struct {
    const char* value;
    const char* text;
  } kCases[] = {
      {"<FEFF00410042>", "AB"},
      {"<FFFE4100>", "A"},
      {"<41E9>", "A\xC3\xA9"},
      {"(Men\\220s \\204 \\2405)", "Men\xE2\x80\x99s \xE2\x80\x94 \xE2\x82\xAC\x35"},
      {"<EFBBBFC3A9>", "\xC3\xA9"},
      {"<FEFF>", "\xC3\xBE\xC3\xBF"},
      {"3", "3"},
      {"/Foo", "Foo"},
      {"null", "(none)"},
      {"77 0 R", "(none)"},
  };
  for (const auto& [value, text] : kCases) {
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF({std::string("<</Info ") + value + ">>"})));
    BVReport report;
    CopyPDFEntryToReport(doc.GetRoot(), "Info"_pdf, "It", &report);
    EXPECT_EQ(report.GetValue("It", "(none)"), text) << value;
  }
  CopyPDFEntryToReport(PDFObj(5), "Info"_pdf, "It", nullptr);

  PDFDoc doc;
  for (const char* text : {"plain", "\xC3\xA9 \xE2\x82\xAC"}) {
    const PDFObj dictionary = doc.NewDict(false);
    dictionary.DictSet("Info"_pdf, NewPDFText(&doc, text));
    BVReport report;
    CopyPDFEntryToReport(dictionary, "Info"_pdf, "It", &report);
    EXPECT_EQ(report.GetValue("It"), text);
  }
}

TEST(PDFValues, InheritedEntries) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF({"<</Parent 2 0 R/FT null>>", "<</Parent 3 0 R/FT/Sig>>",
                              "<</Parent 2 0 R/V null/Name 4 0 R>>"})));
  EXPECT_TRUE(GetInheritedEntry(doc.MakeRef(1), "FT"_pdf).IsName("Sig"_pdf));
  EXPECT_TRUE(GetInheritedEntry(doc.MakeRef(1), "W"_pdf).IsNull());  // round in a circle
  EXPECT_ERROR(BVError::ArgErr, GetInheritedEntry(PDFObj::NewDict(), "W"_pdf));
}

}  // namespace
