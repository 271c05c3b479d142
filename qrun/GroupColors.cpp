#include "qrun/GroupColors.h"

#include <map>
#include <set>

#include "base/io/ReadAll.h"
#include "color/space/ColorTypes.h"
#include "convert/pdf/Elements.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"

namespace {

constexpr i32 kMaxFormDepth = 30, kFill = PDFGraphicState::kFill;

// Whether forms fill something before they have a colour for it, by their numbers. Documents draw
// the same ones in many groups.
using KnownForms = std::map<u32, bool>;

bool NeedsColor(const PDFObj& form, PDFPageFilter* drawnBy, i32 depth, KnownForms& known);

class Scan : public PDFPaintScan {
 public:
  Scan(const PDFObj& form, const PDFGraphicState& state, PDFPageFilter* drawnBy, i32 depth,
       KnownForms& known)
      : PDFPaintScan(form, state, drawnBy), depth_(depth), known_(known) {}

  bool NeedsColor() const { return needsColor_; }

 protected:
  void Begin() override { state_ = initialState_; }
  void OnPaint(const PDFPaintElement& element) override {
    if (!needsColor_ && !state_.GetColorSpaceName(kFill)) needsColor_ = NeedsColor(element);
  }

 private:
  bool NeedsColor(const PDFPaintElement& element) {
    if (element.IsForm()) return ::NeedsColor(element.GetObject(), this, depth_ + 1, known_);
    const bool hasOwnColors = element.IsShading() || (element.IsImage() && !IsImageMask(element));
    return element.Fills() && !hasOwnColors;
  }

  const i32 depth_;
  KnownForms& known_;
  bool needsColor_ = false;
};

bool NeedsColor(const PDFObj& form, PDFPageFilter* drawnBy, i32 depth, KnownForms& known) {
  if (depth == kMaxFormDepth) return false;
  const auto [place, isNew] = known.try_emplace(form.GetObjNum());
  if (!isNew) return place->second;
  PDFGraphicState state;
  state.SetColorSpace(kFill, PDFAtom(), PDFObj());
  Scan scan(form, state, drawnBy, depth, known);
  TryPDFEntry([&] { scan.Run(OpenPDFContentStream(form, nullptr).Get(), nullptr); });
  return place->second = scan.NeedsColor();
}

bool IsMixedByCMYKProfile(const PDFObj& page) {
  const PDFObj group = page.DictGet("Group"_pdf);
  if (group.GetType() != PDFObj::kDict) return false;
  const PDFObj space = group.DictGet("CS"_pdf);
  return GetPDFColorSpaceFamily(space) == "ICCBased"_pdf &&
         GetPDFColorSpaceType(space) == kColorCMYK;
}

}  // namespace

bool NameInitialColors(PDFDoc& document, const BVArray<PDFObj>& pages) {
  const BVString black = "0 g 0 G\n";
  std::set<u32> looks;  // which notes share
  const auto nameIn = [&](const PDFObj& look) {
    if (!looks.insert(look.GetObjNum()).second) return;
    const BVPtr<BVBuffer> content = BVNew<BVBuffer>();
    BVStream::WriteString(content.Get(), black);
    ReadAll(OpenPDFContentStream(look, nullptr).Get(), *content,
            static_cast<u64>(kPDFMaxDecodedBytes.Get()));
    look.SetStreamData(content, false);
  };
  bool isChanged = false;
  for (const PDFObj& page : pages) {
    if (!IsMixedByCMYKProfile(page)) continue;
    AddPDFPageContent(&document, page, black, true);
    ForEachGoodEntry(GetPDFAnnotations(page), [&](const PDFObj& note) {
      for (const PDFObj& look : GetPDFAppearances(note)) nameIn(look);
    });
    isChanged = true;
  }
  return isChanged;
}

bool KeepInheritedColors(const BVArray<PDFObj>& forms) {
  KnownForms known;
  bool isChanged = false;
  for (const PDFObj& form : forms) {
    if (!NeedsColor(form, nullptr, 0, known)) continue;
    const PDFObj group = form.DictGet("Group"_pdf).Resolve().Clone();  // others may share it
    group.DictRemove("CS"_pdf);
    form.DictSet("Group"_pdf, group);
    isChanged = true;
  }
  return isChanged;
}
