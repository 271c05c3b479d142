// Seeds: fuzz/seeds/pdf
#include "base/settings/GlobalSettings.h"
#include "fuzz/Fuzz.h"
#include "pdf/document/BasicProcessor.h"
#include "pdf/document/OptionalContent.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageForms.h"
#include "pdf/document/PageTree.h"

namespace {

// Copies what pages and forms draw, and finishes the document.
class Processor : public PDFBasicProcessor {
 protected:
  // Pages are selected before they are processed, and the document is finished only once their
  // content has been rewritten.
  void ProcessContent() override {
    ResolveDuplicatePageStreams();
    SelectPages();
    ProcessPages();
    FinishDocument();
  }
  BVPtr<PDFPageFilter> NewPageFilter(const PDFObj& content) override {
    return BVNew<PDFPageFilter>(content, PDFGraphicState());
  }
  // Each page has a Try of its own, so that an error in one content stream does not keep the
  // following pages from being rewritten.
  void ProcessPageContent(const PDFObj& page, const PDFObj& contents, BVStream* input) override {
    Try([&] { RewritePageContent(page, contents, input); });
  }
};

}  // namespace

// Takes a document apart by its pages, and puts them into another one.
void Fuzz(const std::string& data) {
  BVGlobalSettings::SetDouble("PDFMaxDecodedBytes", 1 << 20);
  BVGlobalSettings::SetDouble("PDFMaxObjectNumber", 10000);
  const BVPtr<BVStream> file = BVNew<BVBuffer>(data.data(), data.size());
  // A new Processor for each option, so that no state passes from one run to the next.
  for (const char* option : {"0", "1", "4"}) {
    Processor processor;
    processor.GetOptions().SetString("PageRangeOption", option);
    // In a document of three pages, pages 2 and 3 are inside the range and page 1 is outside.
    processor.GetOptions().SetString("PageRange", "2-last");
    processor.GetOptions().SetBool("HidePages", true);
    BVBuffer output;
    Try([&] { processor.Process(file.Get(), &output, nullptr); });
  }

  const BVPtr<PDFNameContext> names = BVNew<PDFNameContext>();
  PDFDoc source, target;
  source.SetNameContext(names);
  target.SetNameContext(names);
  Try([&] {
    source.OpenAndRepair(file, PDFDoc::kByXrefOrScan);
    // The target needs a page tree before pages can be appended; this one starts without kids.
    target.SetRoot(target.AddObject(target.ParseString("<</Pages<</Type/Pages/Kids[]>>>>")));
    GetPDFXOutputProfile(&source, false, nullptr);
    for (const PDFObj& page : GetPDFPages(&source)) {
      Try([&] { PDFRect(GetPDFPageAttribute(page, "TrimBox"_pdf)); });
      Try([&] { MakePDFPageForm(&source, page, &target); });
      Try([&] { WrapPDFPageInForm(&source, page); });
    }
    // Runs after the loop, so it sees the pages as WrapPDFPageInForm left them.
    AppendPDFPages(&source, &target);
  });
}
