// Soft masks that hide nothing or everything, and images that their clipping path cuts.
#include <algorithm>

#include "color/space/Colors.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/document/Resources.h"
#include "pdf/object/StreamFilters.h"

namespace {

enum MaskKind : i32 { kMixedMask = 0, kBlackMask = 1, kWhiteMask = 2 };

bool IsFilledWith(const BVPixMap& pixMap, u8 value) {
  for (i32 row = 0; row < pixMap.GetHeight(); ++row) {
    const u8* const samples = pixMap.GetRow(row);
    if (std::any_of(samples, samples + pixMap.GetRowSize(),
                    [value](u8 sample) { return sample != value; })) {
      return false;
    }
  }
  return true;
}

MaskKind LookAtMask(const PDFObj& mask) {
  if (GetPDFColorSpaceFamily(mask.DictGet("ColorSpace"_pdf)) != "DeviceGray"_pdf) return kMixedMask;
  BVArray<u16> hidden;
  const BVPtr<BVPixMap> pixMap = ReadPDFImage(mask, hidden);
  if (!pixMap || pixMap->GetColorType() != kColorGray) return kMixedMask;
  return IsFilledWith(*pixMap, 255) ? kWhiteMask
         : IsFilledWith(*pixMap, 0) ? kBlackMask
                                    : kMixedMask;
}

}  // namespace

// The lists in the report have their names the other way round: hosts know them so.
//
// A white mask is taken from its image, which another mask must not replace then; an image with a
// black one is not painted.
bool PDFConvertPageFilter::HandleBlackOrWhiteSMask(i32 index) {
  constexpr PDFAtom kNote = "SMask"_pdf;
  const PDFPaintElement& element = GetPaintElement(index);
  const PDFObj image = element.GetObject();
  if (!element.IsImage() || element.IsInlineImage() || image.GetType() != PDFObj::kStream) {
    return false;
  }
  const PDFObj mask = image.DictGet("SMask"_pdf);
  if (mask.GetType() != PDFObj::kStream) return false;
  // Pages may paint one image many times.
  PDFObj kind = GetPrivateValues(image, kNote);
  if (kind.IsNull()) {
    kind = i32{LookAtMask(mask)};
    SetPrivateValue(image, kNote, kind);
  }
  const BVString number = BVString::Format("%u", image.IsRef() ? image.GetObjNum() : 0);
  if (kind.IsIntValue(kWhiteMask)) {
    const PDFGraphicState& state = Read(PDFFormNotes::kIsMasked, element.GetGraphicState());
    const PDFObj& masked = state.GetExtGStateEntry("SMask"_pdf);
    if (masked.GetType() == PDFObj::kDict || !image.DictGet("Mask"_pdf).IsNull()) return false;
    // Elsewhere the image may need it.
    const PDFObj plain = processor_.ConvertOnce(image, "without its mask", [&] {
      const PDFObj copy = doc_->CopyObject(image.Resolve(), false, false, false, false);
      copy.DictRemove("SMask"_pdf);
      return doc_->AddObject(copy);
    });
    elements_.GetElement(index)->AsPaintElement(true)->SetObject(plain);
    if (report_) report_->AddToList("BlackSMask", number);
    return true;
  }
  if (!kind.IsIntValue(kBlackMask)) return false;
  RemoveElement(index);
  if (report_) report_->AddToList("WhiteSMask", number);
  return true;
}

// How many samples lie outside on each side.
void PDFConvertPageFilter::ReportClippedImage(i32 index) {
  const PDFPaintElement& element = GetPaintElement(index);
  if (!report_ || !element.IsImage()) return;
  const PDFRect clip = element.GetGraphicState().GetClippingPath().GetBBox();
  const PDFRect box = element.GetBBox(false);
  if (!clip.IsSet() || !box.IsSet() || box.GetWidth() == 0 || box.GetHeight() == 0) return;
  const auto getSize = [&element](PDFAtom key) {
    return GetImageDictEntry(element.GetObject(), key, true).GetInt();
  };
  const double width = box.GetWidth() / getSize("Width"_pdf);
  const double height = box.GetHeight() / getSize("Height"_pdf);
  const double left = std::max(0., (clip.GetLeft() - box.GetLeft()) / width);
  const double right = std::max(0., (box.GetRight() - clip.GetRight()) / width);
  const double bottom = std::max(0., (clip.GetBottom() - box.GetBottom()) / height);
  const double top = std::max(0., (box.GetTop() - clip.GetTop()) / height);
  if (left + right + bottom + top == 0) return;
  report_->AddToList(
      "ClippedImage",
      element.GetDescription() +
          BVString::Format(", left: %g, right: %g, bottom: %g, top: %g", left, right, bottom, top),
      true);
}
