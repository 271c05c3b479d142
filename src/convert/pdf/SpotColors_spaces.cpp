// The spaces that a converted document has for its inks, and what they tell about them.
#include "base/core/Error.h"
#include "color/cie/ICCIntent.h"
#include "color/space/ChangeInkColorSpaceTrafo.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/pdf/SpotColors.h"
#include "convert/pdf/SpotTrafos.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/SpotColorSpace.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

enum Elements : i32 { kNames = 1, kAlternate = 2, kTints = 3, kAttributes = 4 };
constexpr i32 kSeparationGrid = 256;

bool IsDeviceN(const PDFObj& space) {
  return space.GetType() == PDFObj::kArray && space.ArrayAt(0).IsName("DeviceN"_pdf);
}

bool IsSpotInk(const BVString& name, const BVInkColorSpace& processInks) {
  return !(name == "None") && !(name == "All") && !BVInkColorSpace::IsRGBChannelName(name) &&
         !processInks.HasChannel(name);
}

PDFObj GetDict(const PDFObj& holder, PDFAtom key) {
  const PDFObj value = holder.GetType() == PDFObj::kDict ? holder.DictGet(key) : PDFObj();
  return value.GetType() == PDFObj::kDict ? value : PDFObj();
}

// Whether both are one space of the document, but a page shows its inks in a default colour space.
bool IsShownByDefault(const PDFObj& space, const PDFObj& known) {
  return IsDeviceN(space) && PDFObj::Compare(space.ArrayAt(kNames), known.ArrayAt(kNames), 0) &&
         PDFObj::Compare(space.ArrayAt(kTints), known.ArrayAt(kTints), 2, PDFObj::kSameRefsAgree) &&
         !PDFObj::Compare(space.ArrayAt(kAlternate), known.ArrayAt(kAlternate), 0);
}

// From amounts of some inks to what a space says they look like.
BVPtr<BVTrafo> NewLookTrafo(const BVInkColorSpace& inks, const PDFObj& space,
                            const BVInkColorSpace& spaceInks) {
  const u32 type = spaceInks.GetColorType();
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  list->Append(BVNew<BVChangeInkColorSpaceTrafo>(inks, spaceInks));
  if (space.GetType() != PDFObj::kArray) {
    list->Append(BVNew<BVDefaultColorTrafo>(type, type));
    return list;
  }
  BVPtr<BVTrafo> tints = NewPDFTintFunction(space);
  if (!tints) return nullptr;
  list->Append(BVNew<Color2PDFTrafo>(type, space));
  list->Append(static_cast<BVPtr<BVTrafo>&&>(tints));
  list->Append(BVNew<PDF2ColorTrafo>(space.ArrayAt(kAlternate)));
  return list;
}

// From device values of the output to colours, or null.
BVPtr<BVTrafo> NewOutputTrafo(BVICCColorMatcher& matcher) {
  BVProfileSpec output = matcher.GetDstProfile();
  const BVPtr<BVICCProfile> profile = output.IsDefined() ? output.GetProfile() : nullptr;
  if (!profile || profile->GetDeviceClass() == FourCC("link")) return matcher.GetDocTrafo();
  return profile->GetForwardTrafo(kIntentMinimumWhiteCompression);
}

}  // namespace

BVInkColorSpace PDFSpotColors::GetDstInks() const {
  BVICCColorMatcher* const matcher = processor_.GetColorMatcher();
  if (!matcher) BVRaise(BVError::ArgErr, "PDFColorProcessor", __LINE__);
  return matcher->GetDstInkColorSpace();
}

BVInkColorSpace PDFSpotColors::GetProcessInks() const {
  BVICCColorMatcher* const matcher = processor_.GetColorMatcher();
  BVInkColorSpace inks = matcher ? matcher->GetDocInkColorSpace() : BVInkColorSpace();
  if (!inks.GetChannelCount() && processor_.HasDoc()) {
    inks = processor_.GetPDFInfo().GetOutputIntentColorants();
  }
  return inks.GetChannelCount() ? inks : BVInkColorSpace::MakeCMYK();
}

PDFObj PDFSpotColors::FindDeviceN(const PDFObj& names) const {
  for (const PDFObj& space : deviceNSpaces_) {
    if (PDFObj::Compare(space.ArrayAt(kNames), names, 0)) return space;
  }
  return PDFObj();
}

// The first space of some inks stands for all of them, unless nobody can tell what it looks like.
void PDFSpotColors::AddDeviceN(const PDFObj& space) {
  if (!FindDeviceN(space.ArrayAt(kNames)).IsNull()) return;
  bool isGood = space.ArrayAt(kTints).IsNull();
  TryPDFEntry([&] {
    const BVPtr<BVTrafo> tints = isGood ? nullptr : NewPDFTintFunction(space);
    if (tints) tints->Apply(BVVector(GetPDFInkNames(space).GetCount()));
    isGood = isGood || tints;
  });
  if (isGood) deviceNSpaces_.Add(space);
}

BVPtr<BVTrafo> PDFSpotColors::NewMergedTrafo(const MergedInks& inks, u32 type) const {
  BVMergeTintTrafo::Group converted{inks.converted, nullptr}, kept{inks.kept, nullptr};
  if (inks.converted.GetChannelCount()) {
    converted.trafo = NewLookTrafo(inks.converted, inks.output, GetPDFInkColorSpace(inks.output));
  }
  if (inks.kept.GetChannelCount()) {
    kept.trafo = NewLookTrafo(inks.kept, inks.source, inks.sourceInks);
  }
  return BVNew<BVMergeTintTrafo>(converted, kept, type,
                                 NewOutputTrafo(*processor_.GetColorMatcher()));
}

PDFObj PDFSpotColors::GetMergedSpace(const MergedInks& inks) {
  if (inks.all.IsEqual(BVInkColorSpace::MakeRGB())) return "DeviceRGB"_pdf;
  PDFDoc& doc = *processor_.GetDoc();
  const PDFObj names = doc.NewArray(false, inks.all.GetChannelCount());
  for (const BVString& ink : inks.all.GetChannelNames()) {
    names.ArrayAppend(ink.Find("None_") == 0 ? "None"_pdf : doc.InternName(ink));
  }
  if (const PDFObj known = FindDeviceN(names); !known.IsNull()) {
    return IsShownByDefault(inks.source, known) ? inks.source : known;
  }

  const BVInkColorSpace cmyk = BVInkColorSpace::MakeCMYK();
  const PDFObj alternate = inks.source.ArrayAt(kAlternate);
  const bool isKeptCMYK =
      !inks.kept.GetChannelCount() || GetPDFColorSpaceType(alternate) == kColorCMYK;
  const bool isCMYK =
      isKeptCMYK && inks.process.IsEqual(cmyk) && cmyk.Contains(GetPDFInkColorSpace(inks.output));
  const u32 type = isCMYK ? kColorCMYK : kColorLab;
  const BVPtr<BVTrafo> trafo = alternate.IsNull() ? nullptr : NewMergedTrafo(inks, type);
  const PDFObj space =
      WritePDFTintTransform(trafo.GetOrNull(), type, PDFObj(), doc, names, kTintAutomatic);
  const PDFObj tints = space.ArrayAt(kTints);
  if (tints.GetType() == PDFObj::kStream && tints.DictGet("FunctionType"_pdf).IsIntValue(4)) {
    processor_.Warn("TintTransformFunctionType4");
  }
  if (inks.source.ArraySize() > kAttributes) {
    space.ArraySet(kAttributes, inks.source.ArrayAt(kAttributes).Resolve().Clone());
  }
  CompleteDeviceN(space, true, true);
  AddDeviceN(space);
  return space;
}

// One ink of a DeviceN space, by what the space says of it. The function is read once for all inks.
PDFObj PDFSpotColors::NewSeparation(const PDFObj& space, i32 ink, BVPtr<BVTrafo>& tints) const {
  const PDFObj names = space.ArrayAt(kNames).Resolve(), alternate = space.ArrayAt(kAlternate);
  const u32 type = GetPDFColorSpaceType(alternate);
  if (!tints) tints = NewPDFTintFunction(space);
  if (!type || !tints) return PDFObj();
  BVTrafoList trafo;
  trafo.Append(BVNew<BVColor2NormTrafo>(kColor1CLR));
  trafo.Append(BVNew<ExpandOne2NChannelTrafo>(names.ArraySize(), ink));
  trafo.Append(tints);
  trafo.Append(BVNew<PDF2ColorTrafo>(alternate));
  return WritePDFTintTransform(&trafo, type, PDFObj(), *processor_.GetDoc(),
                               names.ArrayAt(ink).Resolve(), kSeparationGrid);
}

void PDFSpotColors::RegisterInks(const PDFObj& space, const BVInkColorSpace& processInks) {
  const bool isDeviceN = IsDeviceN(space);
  if (!isDeviceN && GetPDFColorSpaceFamily(space) != "Separation"_pdf) return;
  if (space.GetType() != PDFObj::kArray || space.ArrayAt(kTints).IsNull()) return;
  PDFDoc& doc = *processor_.GetDoc();
  const PDFObj colorants =
      isDeviceN ? GetDict(space.ArrayAt(kAttributes), "Colorants"_pdf) : PDFObj();
  const BVArray<BVString> names = GetPDFInkNames(space);
  BVPtr<BVTrafo> tints;
  for (i32 i = 0; i < names.GetCount(); ++i) {
    if (!IsSpotInk(names.GetAt(i), processInks)) continue;
    const PDFAtom name = doc.InternName(names.GetAt(i));
    if (separations_.IsNull()) separations_ = doc.NewDict(true);
    if (separations_.DictHas(name)) continue;
    PDFObj separation = isDeviceN ? PDFObj() : space;
    if (!colorants.IsNull()) separation = colorants.DictGet(name);
    if (separation.GetType() != PDFObj::kArray) separation = NewSeparation(space, i, tints);
    if (separation.IsNull()) continue;
    if (!separation.IsRef()) separation = doc.AddObject(separation.Clone());
    separations_.DictSet(name, separation);
  }
}

void PDFSpotColors::CompleteDeviceN(const PDFObj& space, bool makesAttributes, bool warnsOfRGB) {
  if (!IsDeviceN(space) || space.ArrayAt(kTints).IsNull()) return;
  const i32 size = space.ArraySize();
  if (size > kAttributes + 1) return;
  PDFDoc& doc = *processor_.GetDoc();
  if (size == kAttributes && makesAttributes) space.ArrayAppend(doc.NewDict(false));
  const PDFObj attributes = space.ArrayAt(kAttributes).Resolve();
  if (attributes.GetType() != PDFObj::kDict) return;
  const auto isNChannel = [&] { return attributes.DictGet("Subtype"_pdf).IsName("NChannel"_pdf); };
  if (processor_.GetDestinationPDFXVersion().Find("PDF/X-5") == 0) {
    if (isNChannel()) attributes.DictRemove("Subtype"_pdf);
    attributes.DictRemove("Process"_pdf);
  }

  BVInkColorSpace output = GetDstInks();
  if (!output.GetChannelCount()) output = GetProcessInks();
  const bool isRGB = output.IsRGBBased(true);
  const BVInkColorSpace processInks =
      isRGB ? BVInkColorSpace::MakeRGB() : BVInkColorSpace::MakeCMYK();
  RegisterInks(space, processInks);

  const BVInkColorSpace inks = GetPDFInkColorSpace(space);
  const PDFObj colorants = doc.NewDict(false);
  for (const BVString& ink : inks.GetChannelNames()) {
    if (!IsSpotInk(ink, processInks) || separations_.IsNull()) continue;
    const PDFAtom name = doc.InternName(ink);
    colorants.DictSet(name, separations_.DictGet(name));
  }
  if (colorants.DictSize() || isNChannel()) {
    attributes.DictSet("Colorants"_pdf, colorants);
  } else {
    attributes.DictRemove("Colorants"_pdf);
  }

  const i32 processCount = inks.Intersect(processInks).GetChannelCount();
  if (isRGB && processCount) {
    if (!inks.HasChannel("None")) attributes.DictSet("Subtype"_pdf, "NChannel"_pdf);
    if (warnsOfRGB && !processInks.Contains(inks)) processor_.Warn("RGBWithSpot");
  }
  if (isNChannel()) {
    if (processCount) {
      SetProcess(attributes, processInks);
    } else {
      attributes.DictRemove("Process"_pdf);
    }
  }
  if (!attributes.DictSize()) space.ArrayRemove(kAttributes);
}

void PDFSpotColors::SetProcess(const PDFObj& attributes, const BVInkColorSpace& processInks) {
  if (process_.IsNull()) {
    PDFDoc& doc = *processor_.GetDoc();
    process_ = doc.NewDict(true);
    process_.DictSet("ColorSpace"_pdf, MakePDFDeviceColorSpace(processInks.GetColorType()));
    process_.DictSet("Components"_pdf, MakePDFInkNames(processInks, doc));
  }
  attributes.DictSet("Process"_pdf, process_);
}
