#include "pdf/document/PaintUse.h"

#include <set>
#include <utility>

#include "color/space/ColorTypes.h"
#include "pdf/content/Operators.h"
#include "pdf/content/PageFilter.h"
#include "pdf/document/AnnotationLists.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/filter/JPX.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"

namespace {

// Contents within each other; deeper ones are left out.
constexpr i32 kMaxDepth = 50;

class UseFinder {
 public:
  explicit UseFinder(PDFDoc& doc) : doc_(doc) {}

  void AddPage(const PDFObj& page);
  PDFPaintUse use;

 private:
  class Scan;

  void AddContent(const PDFObj& content, PDFPageFilter* parent);
  void AddColorSpace(const PDFObj& space, const PDFObj& resources, i32 depth = 0);
  void AddXObject(const PDFObj& object, PDFPageFilter& filter);
  void AddJPXColors(const PDFObj& image);
  void AddPattern(const PDFObj& pattern, PDFPageFilter& filter);
  void AddShading(const PDFObj& shading, PDFPageFilter& filter);
  void AddGroup(const PDFObj& group, const PDFObj& resources);
  void AddState(const PDFObj& state);
  void AddGlyphs(const PDFObj& font, PDFPageFilter& filter);

  PDFDoc& doc_;
  i32 depth_ = 0;
  // Contents without resources use those around them, and are seen once for each of these.
  std::set<std::pair<u64, u64>> seen_;
  PDFAnnotationLists annotations_;
};

class UseFinder::Scan : public PDFPageFilter {
 public:
  Scan(const PDFObj& content, PDFPageFilter* parent, UseFinder& finder)
      : PDFPageFilter(content, PDFGraphicState(), parent), finder_(finder) {}

 protected:
  void Begin() override {  // glyphs as well
    state_ = initialState_;
    state_.SetDefaults();
  }
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    const PDFOperator id = GetPDFOperator(op);
    if (id == PDFOperator::kInlineImage) {
      HandleOperator(op, operands, true);
    } else {
      TryPDFEntry([&] { AddUse(id, operands); });
    }
  }
  void ElementAdded() override {
    const PDFPaintElement& image =
        *elements_.GetElement(elements_.GetCount() - 1)->AsPaintElement();
    AddSpace(image.GetPaintColorSpace(PDFGraphicState::kFill));
    elements_.RemoveElements(0, elements_.GetCount());
  }

 private:
  void AddSpace(const PDFObj& space) {
    finder_.AddColorSpace(space, GetResourceCategory("ColorSpace"_pdf, false));
  }
  PDFObj Find(PDFAtom category, const BVArray<PDFObj>& operands, i32 index) {
    const bool isNamed = operands.GetCount() > 0 && operands[index].GetType() == PDFObj::kName;
    return isNamed ? GetResource(category, operands[index].GetName()) : PDFObj();
  }
  void AddUse(PDFOperator id, const BVArray<PDFObj>& operands);

  UseFinder& finder_;
};

void UseFinder::Scan::AddUse(PDFOperator id, const BVArray<PDFObj>& operands) {
  const i32 last = operands.GetCount() - 1;
  switch (id) {
    case PDFOperator::kStrokeGray:
    case PDFOperator::kFillGray:
      return AddSpace("DeviceGray"_pdf);
    case PDFOperator::kStrokeRGB:
    case PDFOperator::kFillRGB:
      return AddSpace("DeviceRGB"_pdf);
    case PDFOperator::kStrokeCMYK:
    case PDFOperator::kFillCMYK:
      return AddSpace("DeviceCMYK"_pdf);
    case PDFOperator::kStrokeColorSpace:
    case PDFOperator::kFillColorSpace:
      return AddSpace(LookupColorSpace(operands[last].GetName(), false));
    case PDFOperator::kStrokeColorN:
    case PDFOperator::kFillColorN:
      return finder_.AddPattern(Find("Pattern"_pdf, operands, last), *this);
    case PDFOperator::kXObject:
      return finder_.AddXObject(Find("XObject"_pdf, operands, last), *this);
    case PDFOperator::kShading:
      return finder_.AddShading(Find("Shading"_pdf, operands, last), *this);
    case PDFOperator::kExtGState:
      return finder_.AddState(Find("ExtGState"_pdf, operands, last));
    case PDFOperator::kFont:
      return finder_.AddGlyphs(Find("Font"_pdf, operands, 0), *this);
    default:
      return;
  }
}

void UseFinder::AddPage(const PDFObj& page) {
  AddContent(page, nullptr);
  ForEachGoodEntry(annotations_.GetNew(page), [&](const PDFObj& annotation) {
    for (const PDFObj& look : GetPDFAppearances(annotation)) AddContent(look, nullptr);
  });
}

void UseFinder::AddContent(const PDFObj& content, PDFPageFilter* parent) {
  const PDFObj::Type type = content.GetType();
  if ((type != PDFObj::kStream && type != PDFObj::kDict) || depth_ == kMaxDepth) return;
  const bool isBorrower = parent && !content.DictHas("Resources"_pdf);
  const u64 around = isBorrower ? parent->GetResources(false).Resolve().GetSameHash() : 0;
  if (!seen_.emplace(content.Resolve().GetSameHash(), around).second) return;
  ++depth_;
  TryPDFEntry([&] {
    Scan scan(content, parent, *this);
    AddGroup(content.DictGet("Group"_pdf), scan.GetResourceCategory("ColorSpace"_pdf, false));
    const auto ignore = [](const BVString&, const PDFObj&) {};  // what is damaged ends there
    const BVPtr<BVStream> data = type == PDFObj::kStream
                                     ? OpenPDFContentStream(content, ignore)
                                     : OpenPDFPageContents(content.DictGet("Contents"_pdf), ignore);
    if (data) scan.Run(data.Get(), nullptr);
  });
  --depth_;
}

void UseFinder::AddColorSpace(const PDFObj& space, const PDFObj& resources, i32 depth) {
  constexpr i32 kDeepest = 4;  // a pattern of a palette of inks, and a device's own space
  if (space.IsNull() || depth > kDeepest) return;
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  if (const PDFAtom device = GetPDFDeviceColorSpaceName(space)) {
    const PDFObj replacement = PDFPageFilter::GetDefaultColorSpace(device, resources);
    if (!replacement.IsNull()) return AddColorSpace(replacement, PDFObj(), depth + 1);
    if (device == "DeviceGray"_pdf) use.gray = true;
    if (device == "DeviceRGB"_pdf) use.rgb = true;
    if (device == "DeviceCMYK"_pdf) use.cmyk = true;
  } else if (HasPDFNamedInks(space)) {
    AddColorSpace(space.ArrayAt(2), resources, depth + 1);
  } else if (family == "Indexed"_pdf || family == "Pattern"_pdf) {
    const bool hasBase = space.GetType() == PDFObj::kArray && space.ArraySize() > 1;
    if (hasBase) AddColorSpace(space.ArrayAt(1), resources, depth + 1);
  } else {
    use.calibrated = true;
  }
}

void UseFinder::AddXObject(const PDFObj& object, PDFPageFilter& filter) {
  if (object.GetType() != PDFObj::kStream) return;
  if (object.DictGet("Subtype"_pdf).IsName("Form"_pdf)) return AddContent(object, &filter);
  const bool isJPX = PDFFilterListContains(object.DictGet("Filter"_pdf), "JPXDecode"_pdf);
  const bool hasOpacity = isJPX && object.DictGetInt(doc_.InternName("SMaskInData"), 0) > 0;
  if (hasOpacity || !object.DictGet("SMask"_pdf).IsNull()) use.transparency = true;
  const PDFObj space = object.DictGet("ColorSpace"_pdf);
  if (isJPX && space.IsNull()) return AddJPXColors(object);
  AddColorSpace(space, filter.GetResourceCategory("ColorSpace"_pdf, false));
}

// Colours that the data describe are those of a profile or a standard, but for bare inks.
void UseFinder::AddJPXColors(const PDFObj& image) {
  const BVPtr<BVStream> data = image.OpenStream(PDFStream::kDecoded);
  JPXDecode* const jpx = BVCast<JPXDecode>(data.GetOrNull());
  if (!jpx) return;
  u32 type = 0;
  jpx->GetImageInfo(nullptr, nullptr, nullptr, nullptr, &type);
  (type == kColorCMYK ? use.cmyk : use.calibrated) = true;
}

void UseFinder::AddPattern(const PDFObj& pattern, PDFPageFilter& filter) {
  if (pattern.GetType() == PDFObj::kStream) return AddContent(pattern, &filter);
  if (pattern.GetType() == PDFObj::kDict) AddShading(pattern.DictGet("Shading"_pdf), filter);
}

void UseFinder::AddShading(const PDFObj& shading, PDFPageFilter& filter) {
  if (shading.GetType() != PDFObj::kDict && shading.GetType() != PDFObj::kStream) return;
  AddColorSpace(shading.DictGet("ColorSpace"_pdf),
                filter.GetResourceCategory("ColorSpace"_pdf, false));
}

void UseFinder::AddGroup(const PDFObj& group, const PDFObj& resources) {
  if (group.GetType() != PDFObj::kDict) return;
  use.transparency = use.transparency || group.DictGet("S"_pdf).IsName("Transparency"_pdf);
  AddColorSpace(group.DictGet("CS"_pdf), resources);
}

void UseFinder::AddState(const PDFObj& state) {
  if (state.GetType() != PDFObj::kDict) return;
  for (const PDFAtom opacity : {"CA"_pdf, "ca"_pdf}) {
    const PDFObj& value = state.DictGet(opacity);
    if (value.IsNumber() && value.GetReal() != 1) use.transparency = true;
  }
  const PDFObj &mode = state.DictGet("BM"_pdf), &mask = state.DictGet("SMask"_pdf);
  const bool isNormal = mode.IsNull() || mode.IsName("Normal"_pdf) || mode.IsName("Compatible"_pdf);
  if (!isNormal || !(mask.IsNull() || mask.IsName("None"_pdf))) use.transparency = true;
}

void UseFinder::AddGlyphs(const PDFObj& font, PDFPageFilter& filter) {
  if (font.GetType() != PDFObj::kDict) return;
  const PDFObj glyphs = font.DictGet(doc_.InternName("CharProcs"));
  if (glyphs.GetType() != PDFObj::kDict) return;
  const u64 around = filter.GetResources(false).Resolve().GetSameHash();
  if (!seen_.emplace(font.Resolve().GetSameHash(), around).second) return;
  Scan scan(font, &filter, *this);  // glyphs use the resources of their font
  for (i32 i = 0; i < glyphs.DictSize(); ++i) AddContent(glyphs.DictValueAt(i), &scan);
}

}  // namespace

PDFPaintUse FindPDFPaintUse(PDFDoc& doc) {
  UseFinder finder(doc);
  for (const PDFObj& page : GetPDFPages(&doc)) finder.AddPage(page);
  return finder.use;
}
