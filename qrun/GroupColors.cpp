#include "qrun/GroupColors.h"

#include <map>

#include "convert/pdf/Elements.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"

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

}  // namespace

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
