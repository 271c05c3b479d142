#include "convert/pdf/Overprint.h"

#include "color/space/Colors.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "pdf/document/ColorSpace.h"

namespace {

constexpr double kNearZero = 0.002;
constexpr i32 kSameContents = 2;  // of profiles, when they are compared

bool IsNearZero(const PDFObj& value) {
  return value.GetReal() < kNearZero;
}

// Colours that need no conversion: those of the press itself.
bool IsDestinationCMYK(PDFColorProcessor& processor, const PDFObj& space) {
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  if (family == "DeviceCMYK"_pdf) return true;
  return family == "ICCBased"_pdf && GetPDFColorSpaceComponentCount(space) == 4 &&
         processor.GetColorSpaces().MatchesOutputCondition(space, kSameContents);
}

// In which the values are given: a pattern without colours gets them in another space.
PDFObj GetValueSpace(const PDFPaintedColor& color) {
  const bool isPattern = GetPDFColorSpaceFamily(color.space) == "Pattern"_pdf;
  if (!isPattern) return GetPDFBaseColorSpace(color.space);
  const bool hasValues = color.values.GetCount() > 1 && color.space.GetType() == PDFObj::kArray;
  return hasValues ? PDFObj(color.space.ArrayAt(1)) : color.space;
}

bool HasEntries(const PDFObj& object) {
  return object.GetType() == PDFObj::kDict || object.GetType() == PDFObj::kStream;
}

bool IsSpaceOfLight(const PDFObj& space) {
  const u32 type = GetPDFColorSpaceType(GetPDFBaseColorSpace(space));
  return type == kColorRGB || type == kColorGray || type == kColorLab;
}

// The inks of the result that are zero for no other reason than the conversion.
BVArray<i32> FindInksToDrop(const PDFPaintedColor& source, const PDFPaintedColor& result,
                            bool isProcess) {
  const BVArray<BVString> inks = GetPDFInkNames(result.space);
  const BVArray<BVString> own =
      isProcess ? BVInkColorSpace::MakeCMYK().GetChannelNames() : GetPDFInkNames(source.space);
  BVArray<i32> dropped;
  for (i32 i = 0; i < inks.GetCount(); ++i) {
    if (!IsNearZero(result.values.GetAt(i))) continue;
    const i32 at = own.Find(inks[i]);
    // A process ink that was zero before overprinted, too; a spot colour always paints its own ink.
    const bool isKept = at >= 0 && !(isProcess && IsNearZero(source.values.GetAt(at)));
    if (!isKept) dropped.Add(i);
  }
  return dropped;
}

void DropInks(PDFColorProcessor& processor, const BVArray<i32>& dropped, PDFPaintedColor& result) {
  const bool isAll = dropped.GetCount() == result.values.GetCount();
  result.name = PDFAtom();
  result.space = processor.GetColorSpaces().ReduceDeviceN(result.space, dropped);
  for (i32 i = dropped.GetCount() - 1; i >= 0 && !isAll; --i) result.values.RemoveAt(dropped[i]);
}

// What a colour paints, and which of its inks it leaves alone.
struct Painted {
  BVInkColorSpace inks, spared;
};

Painted Describe(const PDFPaintedColor& color, bool isPressCMYK) {
  Painted painted;
  if (!color.overprint) {
    painted.inks.AddChannel("All");
  } else if (HasPDFNamedInks(color.space)) {
    painted.inks = GetPDFInkColorSpace(color.space);
  } else {
    painted.inks.AddChannel("Process");
    const BVInkColorSpace cmyk = BVInkColorSpace::MakeCMYK();
    for (i32 i = 0; isPressCMYK && color.overprintMode && i < 4; ++i) {
      if (IsNearZero(color.values.GetAt(i))) painted.spared.AddChannel(cmyk.GetChannelName(i));
    }
  }
  return painted;
}

}  // namespace

void PreserveOverprint(PDFConvertPageFilter& filter, const PDFPaintedColor& source,
                       PDFPaintedColor& result) {
  if (!source.overprint) return;
  const PDFAtom to = GetPDFColorSpaceFamily(result.space);
  const auto count = [&](const char* key) {
    if (filter.GetReport()) filter.GetReport()->IncrementValue(key);
  };
  if (to == "DeviceN"_pdf) {
    const bool isProcess = source.space.IsName("DeviceCMYK"_pdf) && source.overprintMode == 1;
    if (!isProcess && !HasPDFNamedInks(source.space)) return;
    const BVArray<i32> dropped = FindInksToDrop(source, result, isProcess);
    if (dropped.IsEmpty()) return;
    DropInks(filter.GetProcessor(), dropped, result);
    count(isProcess ? "PreserveOverprint.Case1" : "PreserveOverprint.Case3");
  } else if (DependsOnOverprintMode(result) && result.overprintMode &&
             !IsDestinationCMYK(filter.GetProcessor(), GetValueSpace(source))) {
    result.overprintMode = 0;
    count("PreserveOverprint.Case4");
  }
}

bool BlendingSparesInks(const PDFGraphicState& state) {
  const PDFAtom mode = state.GetBlendMode();
  return mode == "Multiply"_pdf || mode == "Darken"_pdf || mode == "ColorBurn"_pdf;
}

bool BecomesInks(const PDFObj& sourceSpace, const PDFObj& resultSpace) {
  return IsSpaceOfLight(sourceSpace) && !IsSpaceOfLight(resultSpace);
}

PDFObj GetPaintedSpace(const PDFObj& object) {
  return HasEntries(object) ? PDFObj(object.DictGet("ColorSpace"_pdf)) : PDFObj();
}

PDFObj GetPaintedSpace(const PDFPaintedColor& color) {
  const PDFObj& pattern = color.pattern;
  return HasEntries(pattern) && pattern.DictHas("Shading"_pdf)
             ? GetPaintedSpace(pattern.DictGet("Shading"_pdf))
             : GetValueSpace(color);
}

bool DependsOnOverprintMode(const PDFPaintedColor& color) {
  return color.overprint && GetValueSpace(color).IsName("DeviceCMYK"_pdf);
}

void NameProcessInks(PDFColorProcessor& processor, PDFPaintedColor& color) {
  const PDFObj inks = processor.GetColorSpaces().GetNamedCMYK();
  color.name = PDFAtom();
  if (color.space.GetType() == PDFObj::kArray) {  // of a pattern without colours
    color.space = color.space.Resolve().Clone();
    color.space.ArraySet(1, inks);
  } else {
    color.space = inks;
  }
}

bool MayDropInks(const PDFPaintedColor& source, const PDFPaintedColor& result) {
  return GetPDFColorSpaceFamily(result.space) == "DeviceN"_pdf &&
         (source.space.IsName("DeviceCMYK"_pdf) || HasPDFNamedInks(source.space));
}

i32 GetOverprintKind(PDFColorProcessor& processor, const PDFPaintedColor& source,
                     const PDFPaintedColor& result) {
  if (MayDropInks(source, result)) return 3;
  if (!GetValueSpace(result).IsName("DeviceCMYK"_pdf)) return 0;
  return IsDestinationCMYK(processor, GetValueSpace(source)) ? 1 : 2;
}

bool HasOverprintProblem(PDFColorProcessor& processor, const PDFPaintedColor& source,
                         const PDFPaintedColor& result) {
  if (!source.overprint && !result.overprint) return false;
  const Painted before = Describe(source, IsDestinationCMYK(processor, source.space));
  const Painted after = Describe(result, GetPDFColorSpaceFamily(result.space) == "DeviceCMYK"_pdf);
  return !before.inks.IsEqual(after.inks) || !before.spared.IsEqual(after.spared);
}
