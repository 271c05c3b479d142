#include "convert/pdf/Images.h"

#include <algorithm>

#include "convert/pdf/ImageConversion.h"
#include "pdf/document/Resources.h"

PDFObj PDFImages::Convert(const PDFObj& image, const PDFGraphicState& state,
                          const PDFObj& colorSpaceResources) {
  if (image.DictGet("ImageMask"_pdf).IsBoolValue(true)) return image;
  const PDFAtom intent = image.DictGetName("Intent"_pdf, state.GetRenderingIntent());
  const bool duplicates = processor_.IsOptionSet("DuplicateImages");
  const i32 known = Find(image, duplicates ? intent : PDFAtom());
  if (known >= 0) {
    const Record& record = records_.GetAt(known);
    return record.result.IsNull() ? record.source : record.result;
  }
  Record record{image, PDFObj(), state, intent, colorSpaceResources};
  // Without a matcher it is drawn by a soft mask, and never converted.
  const bool waits =
      processor_.IsOptionSet("HandleCompositePaint") && !duplicates && processor_.GetColorMatcher();
  if (!waits) {
    record.result = ConvertNew(image, state, colorSpaceResources, Conversion::kObject);
  }
  Add(record);
  return waits ? image : record.result;
}

PDFObj PDFImages::ConvertInline(const PDFObj& image, const PDFGraphicState& state,
                                const PDFObj& colorSpaceResources, bool isDecoded) {
  return ConvertNew(image, state, colorSpaceResources,
                    isDecoded ? Conversion::kInline : Conversion::kRawInline);
}

// One that cannot be read stays as it is, and the others are converted.
PDFObj PDFImages::ConvertNew(const PDFObj& image, const PDFGraphicState& state,
                             const PDFObj& colorSpaceResources, u32 kind) {
  try {
    return Conversion(*this, image, state, Conversion::Kind{kind}).Run(colorSpaceResources);
  } catch (const BVError& error) {
    if (error.GetCode() != BVError::PDFError) throw;
    *damage_ = true;
    return image;
  }
}

i32 PDFImages::Find(const PDFObj& image, PDFAtom intent) const {
  const auto [first, end] = places_.equal_range(image.GetSameHash());
  for (auto place = first; place != end; ++place) {
    const Record& record = records_.GetAt(place->second);
    if (PDFObj::IsSame(record.source, image) && (!intent || record.intent == intent)) {
      return place->second;
    }
  }
  return -1;
}

void PDFImages::Add(const Record& record) {
  places_.emplace(record.source.GetSameHash(), records_.GetCount());
  records_.Add(record);
}

void PDFImages::ConvertPending() {
  for (i32 i = 0; i < records_.GetCount(); ++i) {
    const Record record = records_.GetAt(i);
    if (!record.result.IsNull() || record.source.GetType() != PDFObj::kStream ||
        !record.source.DictGet("Subtype"_pdf).IsName("Image"_pdf)) {
      continue;
    }
    records_[i].result =
        ConvertNew(record.source, record.state, record.colorSpaceResources, Conversion::kObject);
  }
}

void PDFImages::Clear() {
  records_.RemoveAll();
  places_.clear();
  palettes_.RemoveAll();
  ownMasks_.clear();
}

PDFObj PDFImages::GetPalette(const Palette& wanted) {
  for (const Palette& known : palettes_) {
    if (known.highest == wanted.highest && known.first == wanted.first &&
        known.last == wanted.last && PDFObj::Equals(known.base, wanted.base)) {
      return known.space;
    }
  }
  BVArray<u8> colors;
  for (i32 i = 0; i <= wanted.highest; ++i) {
    const i32 value = i * (wanted.last - wanted.first) / wanted.highest + wanted.first;
    colors.Add(static_cast<u8>(std::clamp(value, 0, 255)));
  }
  const PDFObj lookup = PDFObj::NewString(colors);
  lookup.SetHexString(true);
  Palette palette = wanted;
  palette.space = processor_.GetDoc()->NewArray(false, 4);
  for (const PDFObj& part : {PDFObj("Indexed"_pdf), wanted.base, PDFObj(wanted.highest), lookup}) {
    palette.space.ArrayAppend(part);
  }
  palettes_.Add(palette);
  return palette.space;
}
