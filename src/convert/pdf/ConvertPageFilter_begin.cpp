// What is settled before the first operator of a content.
#include "base/settings/ReportWarning.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/PageTree.h"

namespace {

constexpr PDFAtom kProcessSpace = "_BV_PROCESSCOLORSPACE"_pdf;

bool IsDict(const PDFObj& value) {
  return value.GetType() == PDFObj::kDict;
}

}  // namespace

void PDFConvertPageFilter::Begin() {
  PDFPageFilter::Begin();
  isPage_ = GetContentKind() == kPage;
  BeginColors();
  if (isPage_) SimulatePaperWhite();
  if (parent_) drawnState_ = state_;
  HandleDefaultColorSpaces();
  AddDummyTransparency();
  batchPosition_ = GetPosition();
}

// The area of a page whose elements are converted

void PDFConvertPageFilter::SetUpConvertBox() {
  const BVString name = settings_.ConvertBox;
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

// Whether only a part of a form may lie inside, so that each place leaves another part of it.
bool PDFConvertPageFilter::IsCutByBox(const PDFPaintElement& form) const {
  for (const PDFRect& limit : {convertBox_, clipBox_}) {
    if (!limit.IsSet()) continue;
    PDFRect overlap = form.GetBBox(true);
    if (!overlap.IsSet()) return true;
    const PDFRect box = overlap;
    overlap.Intersect(limit);
    if (!(overlap == box)) return true;
  }
  return false;
}

// Paper

// Where white is not the paper of the output, the page begins with a white rectangle, which is then
// converted as everything else.
void PDFConvertPageFilter::SimulatePaperWhite() {
  const PDFObj mediaBox = GetInheritedEntry("MediaBox"_pdf),
               space = processor_.GetColorSpaces().GetPaperSpace();
  if (space.IsNull() || mediaBox.GetType() != PDFObj::kArray) return;
  const bool isDevice = space.GetType() == PDFObj::kName;
  if (!isDevice) EditSourceSpaces().DictSet(kProcessSpace, space);
  BVString color = BVString::Format("/%s cs", (isDevice ? space.GetName() : kProcessSpace).CStr());
  for (i32 i = 0; i < GetPDFColorSpaceComponentCount(space); ++i) {
    color += space.IsName("DeviceRGB"_pdf) ? " 1" : " 0";
  }
  const PDFRect page(mediaBox);
  const BVString rectangle =
      BVString::Format("q %s scn %f %f %f %f re f Q\n", color.CStr(), page.GetLeft(),
                       page.GetBottom(), page.GetWidth(), page.GetHeight());
  injected_.PutText(rectangle.CStr());
  injected_.Seek(0, BVStream::kFromStart);
}

// Default spaces whose device colours stay as they are stay, too.
void PDFConvertPageFilter::HandleDefaultColorSpaces() {
  const PDFObj spaces = GetResourceCategory("ColorSpace"_pdf, false);
  if (!IsDict(spaces)) return;
  for (const PDFDefaultColorSpace& row : kPDFDefaultColorSpaces) {
    const PDFAtom name = row.replacement;
    if (!spaces.DictHas(name)) continue;
    bool isConverted = false;
    for (const u32 use : {kUseImage, kUseVector}) {
      isConverted = isConverted ||
                    processor_.GetColorSpaces().Convert(row.device, PDFColorUse{.use = use}).trafo;
    }
    if (!isConverted) UseResource("ColorSpace"_pdf, name, spaces.DictGet(name), "cs");
  }
}

// An object that is transparent and not seen, for those who treat pages with transparency in
// another way and are to treat all alike.
void PDFConvertPageFilter::AddDummyTransparency() {
  constexpr char kName[] = "DummyTransparencyGS";
  if (!output_ || !isPage_ || !settings_.TR_AddDummyTransparency) return;
  const PDFObj state = doc_->ParseString("<< /Type /ExtGState /CA 0 /ca 0 /BM /Normal >>");
  UseResource("ExtGState"_pdf, doc_->InternName(kName), state, "gs");
  output_->PutText(BVString::Format("q /%s gs 0 0 1 1 re f Q\n", kName).CStr());
}
