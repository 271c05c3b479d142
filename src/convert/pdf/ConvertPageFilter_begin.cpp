// What is settled before the first operator of a content.
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/SpotColors.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/ProfileColorSpace.h"

namespace {

constexpr PDFAtom kProcessSpace = "_BV_PROCESSCOLORSPACE"_pdf;

bool IsDict(const PDFObj& value) {
  return value.GetType() == PDFObj::kDict;
}

// The key of a resource that another content uses under the name. Without one it gets one, which
// tells where it comes from; a direct value is copied, since it must not belong to two
// dictionaries.
PDFAtom InheritResource(const PDFObj& own, PDFAtom name, const PDFObj& value,
                        const PDFObj& parentContent) {
  if (const PDFAtom key = own.DictFindValue(value)) return key;
  const u32 number = parentContent.IsRef() ? parentContent.GetObjNum() : 0;
  const PDFAtom key =
      parentContent.GetOwner()->InternName(BVString::Format("Page%u.%s", number, name.CStr()));
  own.DictSet(key, value.IsRef() ? value : value.Clone());
  return key;
}

// The name of the pattern that a side paints with, or none; a pattern without colours has others.
PDFAtom GetPatternName(const PDFGraphicState& state, i32 side) {
  const BVArray<PDFObj>& color = state.GetColorValues(side);
  const bool isPattern = UnwrapPDFColorSpace(state.GetColorSpace(side)).IsName("Pattern"_pdf);
  if (!isPattern || color.GetCount() != 1 || color[0].GetType() != PDFObj::kName) return PDFAtom();
  return color[0].GetName();
}

}  // namespace

void PDFConvertPageFilter::Begin() {
  PDFPageFilter::Begin();
  isPage_ = GetContentKind() == kPage;
  outputState_ = state_;
  if (isPage_) SimulatePaperWhite();
  InheritColorSpaces();
  InheritPatterns();
  if (parent_) drawnState_ = state_;
  HandleDefaultColorSpaces();
  AddDummyTransparency();
  batchPosition_ = GetPosition();
}

// The area of a page whose elements are converted

void PDFConvertPageFilter::SetUpConvertBox() {
  const BVString name = processor_.GetOptions().GetString("ConvertBox");
  for (const PDFAtom box :
       {"MediaBox"_pdf, "CropBox"_pdf, "BleedBox"_pdf, "ArtBox"_pdf, "TrimBox"_pdf}) {
    if (name == box.CStr()) convertBox_ = PDFRect(GetPDFPageAttribute(GetPageObject(), box));
  }
}

bool PDFConvertPageFilter::IsInConvertBox(const PDFPaintElement& element) const {
  if (!convertBox_.IsSet()) return true;
  const PDFRect box = element.GetBBox(true);
  if (!box.IsSet()) {
    ReportWarning("BoundingBoxUnknown", &processor_.GetOptions(), GetReport());
    return true;
  }
  PDFRect overlap = box;
  overlap.Intersect(convertBox_);
  if (overlap.GetWidth() == 0 || overlap.GetHeight() == 0) return false;
  if (!(overlap == box)) {
    ReportWarning("BoundingBoxAmbiguity", &processor_.GetOptions(), GetReport());
  }
  return true;
}

// Paper

// Where white is not the paper of the output, the page begins with a white rectangle, which is then
// converted as everything else.
void PDFConvertPageFilter::SimulatePaperWhite() {
  constexpr double kVisible = 1;  // percent of an ink
  const PDFObj mediaBox = GetInheritedEntry("MediaBox"_pdf);
  if (processor_.IsOptionSet("SkipPaperWhiteSimulation") || mediaBox.GetType() != PDFObj::kArray) {
    return;
  }
  const BVInkColorSpace inks = processor_.GetSpotColors().GetProcessInks();
  const u32 type = inks.GetColorType();
  PDFAtom space;
  BVString color;
  if (type == kColorCMYK) {
    space = "DeviceCMYK"_pdf;
    color = "0 0 0 0 k";
  } else if (type == kColorRGB) {
    space = "DeviceRGB"_pdf;
    color = "1 1 1 rg";
  } else if (BVColors::IsNColorType(type) && !inks.IsRGBBased(true)) {
    space = kProcessSpace;
    color = BVString::Format("/%s cs ", space.CStr());
    for (i32 i = 0; i < inks.GetChannelCount(); ++i) color += "0 ";
    color += "scn";
    SetResource("ColorSpace"_pdf, space, CreatePDFSpotColorSpaceWithoutTint(inks, *doc_));
  } else {
    return;
  }
  BVPtr<BVTrafo> trafo;
  ConvertResourceColorSpace(space, {}, trafo, false);
  const BVVector paper =
      trafo ? ConvertColor(kColorCMYK, trafo->Apply(BVColors::GetWhite(type))) : BVVector();
  bool isVisible = false;
  for (i32 i = 0; i < paper.GetDim(); ++i) isVisible = isVisible || paper[i] >= kVisible;
  if (!isVisible) {
    if (space == kProcessSpace) GetResourceCategory("ColorSpace"_pdf, true).DictRemove(space);
    return;
  }
  const PDFRect page(mediaBox);
  const BVString rectangle =
      BVString::Format("q %s %f %f %f %f re f Q\n", color.CStr(), page.GetLeft(), page.GetBottom(),
                       page.GetWidth(), page.GetHeight());
  injected_.PutText(rectangle.CStr());
  injected_.Seek(0, BVStream::kFromStart);
}

// What a form finds as the page left it

// The colour spaces that are current where the form is drawn have names of that content.
void PDFConvertPageFilter::InheritColorSpaces() {
  if (!parent_ || GetContentKind() != kForm) return;
  const PDFObj parentSpaces = parent_->GetResourceCategory("ColorSpace"_pdf, false);
  if (!IsDict(parentSpaces)) return;
  const PDFObj spaces = GetResourceCategory("ColorSpace"_pdf, true);
  if (!IsDict(spaces) || PDFObj::IsSame(parentSpaces, spaces)) return;
  for (const i32 side : {PDFGraphicState::kFill, PDFGraphicState::kStroke}) {
    const PDFAtom name = state_.GetColorSpaceName(side);
    if (GetPDFDeviceColorSpaceName(name)) continue;
    const PDFObj value = parentSpaces.DictGet(name);
    if (value.IsNull()) continue;
    const PDFAtom key = InheritResource(spaces, name, value, parent_->GetContentObject());
    state_.SetColorSpace(side, key, value);
    if (outputState_.GetColorSpaceName(side) == name) outputState_.SetColorSpace(side, key, value);
  }
}

void PDFConvertPageFilter::InheritPatterns() {
  if (!parent_ || GetContentKind() != kForm) return;
  const PDFObj parentPatterns = parent_->GetResourceCategory("Pattern"_pdf, false);
  if (!IsDict(parentPatterns)) return;
  for (const i32 side : {PDFGraphicState::kFill, PDFGraphicState::kStroke}) {
    const PDFAtom name = GetPatternName(state_, side);
    const PDFObj value = name ? parentPatterns.DictGet(name) : PDFObj();
    if (value.IsNull()) continue;
    const PDFObj patterns = GetResourceCategory("Pattern"_pdf, true);
    if (!IsDict(patterns) || PDFObj::IsSame(parentPatterns, patterns)) return;
    const PDFAtom key = InheritResource(patterns, name, value, parent_->GetContentObject());
    const PDFObj color = key;
    if (GetPatternName(outputState_, side) == name) {
      outputState_.SetColorValues(side, BVArray<PDFObj>(&color, 1));
    }
    state_.SetColorValues(side, BVArray<PDFObj>(&color, 1));
  }
}

// Default spaces whose device colours stay as they are stay, too.
void PDFConvertPageFilter::HandleDefaultColorSpaces() {
  const PDFObj spaces = GetResourceCategory("ColorSpace"_pdf, false);
  if (!IsDict(spaces)) return;
  for (const PDFDefaultColorSpace& row : kPDFDefaultColorSpaces) {
    const PDFAtom name = row.replacement;
    if (!spaces.DictHas(name) || IsResourceFlagSet("ColorSpace"_pdf, name)) continue;
    bool isConverted = false;
    for (const u32 use : {kUseImage, kUseVector}) {
      isConverted = isConverted ||
                    processor_.GetColorSpaces().Convert(row.device, PDFColorUse{.use = use}).trafo;
    }
    if (!isConverted) SetResourceFlag("ColorSpace"_pdf, name);
  }
}

// An object that is transparent and not seen, for those who treat pages with transparency in
// another way and are to treat all alike.
void PDFConvertPageFilter::AddDummyTransparency() {
  constexpr char kName[] = "DummyTransparencyGS";
  if (!output_ || !isPage_ || !processor_.IsOptionSet("TR_AddDummyTransparency")) return;
  const PDFObj states = GetResourceCategory("ExtGState"_pdf, true);
  if (!IsDict(states)) return;
  const PDFAtom name = doc_->InternName(kName);
  if (states.DictGet(name).IsNull()) {
    states.DictSet(name, doc_->ParseString("<< /Type /ExtGState /CA 0 /ca 0 /BM /Normal >>"));
  }
  output_->PutText(BVString::Format("q /%s gs 0 0 1 1 re f Q\n", kName).CStr());
}
