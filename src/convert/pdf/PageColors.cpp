#include "convert/pdf/PageColors.h"

#include "color/space/ColorTypes.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"

namespace {

class Scan : public PDFPaintScan {
 public:
  Scan(const PDFObj& content, const PDFGraphicState& state, Scan* parent, PDFPageColors& colors)
      : PDFPaintScan(content, state, parent),
        parent_(parent),
        colors_(colors),
        depth_(parent ? parent->depth_ + 1 : 0) {}

 protected:
  void Begin() override {
    state_ = initialState_;
    if (!parent_) state_.SetDefaults();
  }
  void OnPaint(const PDFPaintElement& element) override {
    if (element.IsForm()) return LookInto(element.GetObject());
    for (const i32 side : {PDFGraphicState::kFill, PDFGraphicState::kStroke}) {
      const PDFObj space = element.GetPaintColorSpace(side);
      if (space.IsNull()) continue;
      const BVArray<PDFObj>& color = element.GetGraphicState().GetColorValues(side);
      const bool isPattern = GetPDFColorSpaceFamily(space) == "Pattern"_pdf && !color.IsEmpty() &&
                             color.Last().GetType() == PDFObj::kName;
      isPattern ? LookAtPattern(color.Last().GetName(), space) : Add(space);
    }
  }

 private:
  static constexpr i32 kMaxFormDepth = 30;

  Scan& GetPage() { return parent_ ? parent_->GetPage() : *this; }

  // The colour spaces and patterns that a form may paint with.
  PDFSeenForms::Place GetPlace() const {
    PDFSeenForms::Place place{};
    for (const i32 side : {PDFGraphicState::kFill, PDFGraphicState::kStroke}) {
      const BVArray<PDFObj>& color = state_.GetColorValues(side);
      place[2 * side] = state_.GetColorSpace(side).GetSameHash();
      const bool isPattern = !color.IsEmpty() && color.Last().GetType() == PDFObj::kName;
      if (isPattern) place[2 * side + 1] = color.Last().GetSameHash();
    }
    return place;
  }

  // Forms and tiles.
  void LookInto(const PDFObj& content) {
    if (depth_ == kMaxFormDepth || !GetPage().known_.Add(content, GetPlace())) return;
    TryPDFEntry([&] {
      Scan(content, state_, this, colors_)
          .Run(OpenPDFContentStream(content, nullptr).Get(), nullptr);
    });
  }

  void LookAtPattern(PDFAtom name, const PDFObj& space) {
    const PDFObj pattern = GetResource("Pattern"_pdf, name);
    if (pattern.GetType() == PDFObj::kStream) {
      LookInto(pattern);
      if (space.GetType() == PDFObj::kArray) Add(space.ArrayAt(1));  // of a tile without colours
    } else if (pattern.GetType() == PDFObj::kDict) {
      Add(pattern.DictGet("Shading"_pdf).DictGet("ColorSpace"_pdf));
    }
  }

  void Add(const PDFObj& space) {
    const PDFObj base = GetPDFBaseColorSpace(space);
    if (base.IsNull()) return;
    const u32 type = GetPDFColorSpaceType(base);
    if (HasPDFNamedInks(base)) {
      colors_.hasNamedInks = true;
    } else if (type == kColorRGB) {
      colors_.hasRGB = true;
      const bool hasProfile = GetPDFColorSpaceFamily(base) == "ICCBased"_pdf;
      if (hasProfile && colors_.rgbSpace.IsNull()) colors_.rgbSpace = base;
    } else if (type != kColorGray) {
      (type == kColorLab ? colors_.hasLab : colors_.hasCMYK) = true;
    }
  }

  Scan* const parent_;
  PDFPageColors& colors_;
  const i32 depth_;
  PDFSeenForms known_;
};

}  // namespace

PDFPageColors FindPDFPageColors(const PDFObj& page) {
  PDFPageColors colors;
  VisitPDFPageContents(page, [&colors](const PDFObj& content, BVStream* data) {
    Scan(content, PDFGraphicState(), nullptr, colors).Run(data, nullptr);
  });
  return colors;
}
