/*
 * Builds one-page documents in memory whose version claims stand in the Info dictionary and the
 * XMP metadata, and checks which claims survive. Each test opens its document through the same
 * helper, tells in a PDFPaintUse which colours are painted, lets RemoveFalsePDFMarks judge, and
 * then looks at the marks, the summary or the metadata text. The removal changes the document
 * itself, so a second call in one test starts from what the first has left.
 */
#include "pdf/document/Marks.h"

#include <gtest/gtest.h>

#include "base/settings/Report.h"
#include "pdf/document/Info.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/XMPPacket.h"

namespace {

// The objects get their numbers from their places in the list: 4 is the metadata and 5 the Info
// dictionary that the trailer names. `page` and `intent` land inside dictionaries and so begin
// with a key; `properties` are XML attributes that declare every prefix but pdfx themselves.
BVPtr<PDFDoc> Open(const std::string& version, const std::string& page,
                   const std::string& properties, const std::string& intent = "") {
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  doc->Open(MakeInput(MakePDF(
      {"<</Type/Catalog/Pages 2 0 R/Metadata 4 0 R/OutputIntents[<</S/GTS_PDFX" + intent + ">>]>>",
       "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 99 99]>>",
       "<</Type/Page/Parent 2 0 R" + page + ">>",
       MakeStreamObject("/Type/Metadata/Subtype/XML",
                        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
                        "<rdf:Description xmlns:pdfx='http://ns.adobe.com/pdfx/1.3/' " +
                            properties + "/></rdf:RDF>"),
       "<</GTS_PDFXVersion(" + version + ")>>"},
      "/Info 5 0 R")));
  return doc;
}

// Inks of a profile beside the document: no colours of a screen, and no base for the first PDF/VT.
TEST(PDFMarks, ManyInksAreNoBaseForOthers) {
  const std::string reference = "/DestOutputProfileRef<</ProfileCS(7CLR)>>";
  const auto judge = [&](const char* version, bool hasRGB) {
    const BVPtr<PDFDoc> doc =
        Open(version, "",
             "xmlns:pdfvtid='http://www.npes.org/pdfvt/ns/id/' pdfvtid:GTS_PDFVTVersion='PDF/VT-1'",
             reference);
    PDFPaintUse use;
    use.rgb = hasRGB;
    RemoveFalsePDFMarks(*doc, use);
    return GetPDFMarks(*doc);
  };
  EXPECT_TRUE(judge("PDF/X-5n", false) == (PDFMarks{"PDF/X-5n", "", ""}));
  // One use of RGB costs all marks here, while the first case loses just the PDF/VT one.
  EXPECT_TRUE(judge("PDF/X-5n", true) == PDFMarks());
  EXPECT_TRUE(judge("PDF/X-4", false) == (PDFMarks{"PDF/X-4", "", "PDF/VT-1"}));
}

TEST(PDFMarks, NewVersionsMayStandInTheMetadataAlone) {
  const BVPtr<PDFDoc> doc =
      Open("", "",
           "xmlns:pdfxid='http://www.npes.org/pdfx/ns/id/' pdfxid:GTS_PDFXVersion='PDF/X-4' "
           "xmlns:pdfvtid='http://www.npes.org/pdfvt/ns/id/' pdfvtid:GTS_PDFVTVersion='PDF/VT-1'");
  PDFPaintUse use;
  RemoveFalsePDFMarks(*doc, use);
  EXPECT_TRUE(GetPDFMarks(*doc) == (PDFMarks{"PDF/X-4", "", "PDF/VT-1"}));
  PDFInfo info;
  BVReport report;
  info.Analyze(doc);
  info.WriteSummary(&report, 0);
  EXPECT_STREQ(report.GetValue("GTS_PDFXVersion").CStr(), "PDF/X-4");
  // The output intent of this document has no profile, so RGB has nothing to rest on and both
  // marks go.
  use.rgb = true;
  RemoveFalsePDFMarks(*doc, use);
  EXPECT_TRUE(GetPDFMarks(*doc) == PDFMarks());
}

// One of the annotations is damaged, and costs no more than itself.
TEST(PDFMarks, NotesInsideThePageAreSeenBehindDamage) {
  const BVPtr<PDFDoc> doc =
      Open("PDF/X-4", "/Annots[7<</Subtype/Text/Rect[10 10 20 20]>>]", "pdfx:Own='1'");
  RemoveFalsePDFMarks(*doc, PDFPaintUse());
  EXPECT_TRUE(GetPDFMarks(*doc).x.IsEmpty());
}

// Properties may be elements or attributes.
TEST(PDFMarks, AnotherVersionHasNoOldConformance) {
  const BVPtr<PDFDoc> doc = Open("PDF/X-1a:2003", "",
                                 "pdfx:GTS_PDFXVersion='PDF/X-1:2001' "
                                 "pdfx:GTS_PDFXConformance='PDF/X-1a:2001'");
  PDFPaintUse use;
  use.calibrated = true;
  RemoveFalsePDFMarks(*doc, use);
  EXPECT_EQ(GetPDFMarks(*doc).x, "PDF/X-3:2003");
  const BVString metadata = doc->GetMetadataPacket()->ToString();
  // This text begins both the old version and the old conformance, so one search proves that
  // neither is left.
  EXPECT_EQ(metadata.Find("PDF/X-1"), -1) << metadata.CStr();
  EXPECT_GE(metadata.Find("PDF/X-3:2003"), 0) << metadata.CStr();
}

}  // namespace
