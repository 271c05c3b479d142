#include "qrun/GroupColors.h"

#include <set>

#include "convert/pdf/Elements.h"
#include "pdf/content/PageFilter.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"

namespace {

constexpr i32 kMaxFormDepth = 30, kFill = PDFGraphicState::kFill;

// Begins without a fill colour, and looks whether something is painted before there is one.
class Scan : public PDFPageFilter {
 public:
  Scan(const PDFObj& form, const PDFGraphicState& state, Scan* drawnBy)
      : PDFPageFilter(form, state, drawnBy),
        drawnBy_(drawnBy),
        depth_(drawnBy ? drawnBy->depth_ + 1 : 0) {}

  bool HasFound() const { return hasFound_; }

 protected:
  void Begin() override { state_ = initialState_; }
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
  }
  void ElementAdded() override {
    const PDFElementList& elements = elements_;
    const PDFPaintElement& element =
        *elements.GetElement(elements.GetCount() - 1)->AsPaintElement(true);
    if (!state_.GetColorSpaceName(kFill)) LookAt(element);
    elements_.RemoveElements(0, elements.GetCount());
  }

 private:
  Scan& GetGroup() { return drawnBy_ ? drawnBy_->GetGroup() : *this; }

  void LookAt(const PDFPaintElement& element) {
    if (!element.IsForm()) {
      const bool hasOwnColors = element.IsShading() || (element.IsImage() && !IsImageMask(element));
      if (element.Fills() && !hasOwnColors) GetGroup().hasFound_ = true;
      return;
    }
    const PDFObj& form = element.GetObject();
    if (depth_ == kMaxFormDepth || !GetGroup().forms_.insert(form.GetObjNum()).second) return;
    TryPDFEntry(
        [&] { Scan(form, state_, this).Run(OpenPDFContentStream(form, nullptr).Get(), nullptr); });
  }

  Scan* const drawnBy_;
  const i32 depth_;
  bool hasFound_ = false;
  std::set<u32> forms_;
};

}  // namespace

bool KeepInheritedColor(const PDFObj& form) {
  PDFGraphicState state;
  state.SetColorSpace(kFill, PDFAtom(), PDFObj());
  Scan scan(form, state, nullptr);
  TryPDFEntry([&] { scan.Run(OpenPDFContentStream(form, nullptr).Get(), nullptr); });
  if (!scan.HasFound()) return false;
  const PDFObj group = form.DictGet("Group"_pdf).Resolve().Clone();  // others may share it
  group.DictRemove("CS"_pdf);
  form.DictSet("Group"_pdf, group);
  return true;
}
