/*
 * Opens a document by scanning it, has PDFInfo analyze it, and looks up the inks and colour spaces
 * that the analysis found. It then reads each stream object as an image, whether or not the
 * analysis came upon it. The lookups and image reads run in separate Try calls, so one failure
 * leaves the rest to run.
 */
#include "base/settings/GlobalSettings.h"
#include "base/settings/Report.h"
#include "fuzz/Fuzz.h"
#include "pdf/document/CalProfiles.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/document/Info.h"

namespace {

void UseColorSpace(const PDFObj& space) {
  DescribePDFColorSpace(space);
  Try([&] { GetPDFInitialColor(space); });
  Try([&] { GetPDFProcessInkIndices(space); });
  Try([&] { NewCalRGBProfile(space); });
}

void UseInfo(const BVPtr<PDFDoc>& doc) {
  PDFInfo info;
  Try([&] { info.Analyze(doc); });
  BVReport report;
  Try([&] { info.WriteSummary(&report, PDFInfo::kWithDataSizes | PDFInfo::kWithDetails); });
  // Also runs after an analysis that failed, with whatever info holds by then.
  for (const BVString& ink : info.GetInkColorSpace().GetChannelNames()) {
    Try([&] { info.FindColorSpacesWithColorant(ink, 0, PDFInfo::kAllSources, true); });
  }
  for (const PDFObj& space : info.GetColorSpaces()) UseColorSpace(space);
}

}  // namespace

// Finds out what a document holds, and reads its colour spaces and images.
void Fuzz(const std::string& data) {
  BVGlobalSettings::SetDouble("PDFMaxDecodedBytes", 1 << 20);
  BVGlobalSettings::SetDouble("PDFMaxCodecMemory", 1 << 26);
  BVGlobalSettings::SetDouble("PDFMaxObjectNumber", 10000);
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  try {
    doc->OpenAndRepair(BVNew<BVBuffer>(data.data(), data.size()), PDFDoc::kByScan);
  } catch (const BVError&) {
    return;
  }
  UseInfo(doc);
  // Starts at 1 because object number 0 is the head of the free list in PDF.
  for (u32 i = 1; i < static_cast<u32>(doc->GetObjectCount()); ++i) {
    BVArray<u16> mask;
    Try([&] {
      const PDFObj object = doc->MakeRef(i);
      if (object.GetType() == PDFObj::kStream) ReadPDFImage(object, mask);
    });
  }
}
