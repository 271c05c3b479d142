// What a document's inks need before its pages are converted.
#include "convert/pdf/SpotColors.h"
#include "convert/pdf/SpotRules.h"
#include "convert/setup/OptionValues.h"
#include "pdf/document/ColorSpace.h"

// Goes through the colour spaces of a document ahead of its pages, so that its inks are known and,
// where the settings ask for it, converted once. Prepare is the entry: it calls CollectSpaces in
// every case, but CheckNames and ConvertSpaces only past its test of matcher and mode. Separation
// spaces are registered in a pass of their own before the first DeviceN space is added, whatever
// their order in the document.
void PDFSpotColors::CollectSpaces() {
  const BVArray<PDFObj> spaces = processor_.GetPDFInfo().GetColorSpaces();
  for (const PDFObj& space : spaces) {
    if (GetPDFColorSpaceFamily(space) == "Separation"_pdf) RegisterInks(space, BVInkColorSpace());
  }
  for (const PDFObj& space : spaces) {
    if (GetPDFColorSpaceFamily(space) == "DeviceN"_pdf) AddDeviceN(space);
  }
}

// Inks are checked and converted in advance only where the rules are the user's own.
void PDFSpotColors::Prepare() {
  CollectSpaces();
  const i32 mode = processor_.settings.SpotColorMode;
  const BVICCColorMatcher* const matcher = processor_.GetColorMatcher();
  if (!matcher || !matcher->settings.spotColorRules || mode == kSpotsByAlternate ||
      mode == kSpotsByRules || processor_.settings.SkipPrepareSpotColors) {
    return;
  }
  CheckNames();
  const BVInkColorSpace inks = processor_.GetPDFInfo().GetInkColorSpace();
  BVProgress* const progress = processor_.GetProgress();
  if (progress && inks.GetChannelCount()) {
    progress->SetStatusText("Preparing spot color calculations");
  }
  // Both calls share these sets, so the second gets only what the first left. With Separation
  // spaces for A and B and a DeviceN space of A, B and C, all used alike, the DeviceN space is
  // converted for the sake of C alone.
  BVInkColorSpace pending[2] = {inks, inks};  // by use
  ConvertSpaces(true, pending);
  ConvertSpaces(false, pending);
  if (progress) progress->SetStatusText("");
}

void PDFSpotColors::CheckNames() {
  const BVArray<BVString> inks = processor_.GetPDFInfo().GetInkColorSpace().GetChannelNames();
  BVItemPlaces known;
  for (const BVString& ink : inks) {
    const i32 same = known.FindFirst(ink, false, [&](i32 place) {
      return BVInkColorSpace::ChannelNamesMatch(ink, inks.GetAt(place));
    });
    if (same >= 0) processor_.Warn("SpotColorNameAmbiguity");
    // Doubles are added too: places in `known` must stay equal to indices in `inks`, which the
    // lambda relies on.
    known.Add(ink);
  }
  if (processor_.settings.SpotColorMode != kSpotsByCheckedRules) {
    return;
  }
  PDFSpotRules rules(processor_, kUseImage);
  for (const BVString& ink : inks) {
    if (!ink.IsEmpty() && rules.IsAmbiguous(ink)) processor_.Warn("SpotColorNameEncoding");
  }
}

// Each ink is converted once for each use that it has: alone if possible, so that its rule comes
// from the space that is all about it.
void PDFSpotColors::ConvertSpaces(bool onlySingleInks, BVInkColorSpace (&pending)[2]) {
  // Indexed by use, like `pending`. One of the bits is enough.
  constexpr u32 kFlags[] = {PDFInfo::kUsedByImage, PDFInfo::kListed | PDFInfo::kUsedByShading};
  PDFInfo& info = processor_.GetPDFInfo();
  const bool onlyAnalyses = processor_.settings.ProcessingMode == kModeAnalyse;
  const i32 total = info.GetInkColorSpace().GetChannelCount();
  const BVArray<PDFObj> spaces = info.GetColorSpaces();
  const BVArray<u32> flags = info.GetColorSpaceFlags();
  for (i32 i = 0; i < spaces.GetCount(); ++i) {
    if (!pending[kUseImage].GetChannelCount() && !pending[kUseVector].GetChannelCount()) return;
    const PDFObj& space = spaces.GetAt(i);
    const PDFAtom family = GetPDFColorSpaceFamily(space);
    if (family != "Separation"_pdf && family != "DeviceN"_pdf) continue;
    const BVInkColorSpace inks = GetPDFInkColorSpace(space);
    if (onlySingleInks && inks.GetChannelCount() != 1) continue;
    for (const u32 use : {kUseImage, kUseVector}) {
      const bool isUsed = onlyAnalyses || (flags.GetAt(i) & kFlags[use]);
      // One pending ink is enough to convert the whole space, and then all its inks are done: with
      // A and B pending, a space of B and C leaves A.
      if (!isUsed || !pending[use].Intersect(inks).GetChannelCount()) continue;
      processor_.GetColorSpaces().Convert(space, {.use = use});
      pending[use].RemoveChannels(inks);
    }
    if (BVProgress* const progress = processor_.GetProgress(); progress && onlyAnalyses) {
      // `total` is not zero here, as the loop returns once nothing is pending. With 4 of 10 inks
      // left for images this gives 0.6.
      progress->SetProgress(1 - double{1} * pending[kUseImage].GetChannelCount() / total);
    }
  }
}
