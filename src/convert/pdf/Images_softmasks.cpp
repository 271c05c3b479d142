// Images that soft masks of graphics states draw. Their samples are no colours and stay as they
// are, but nobody sees more pixels of them than of others.
#include "convert/pdf/Images.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/Doc.h"

// Finds the images that a form draws, and where. Forms within it keep theirs.
class PDFImages::MaskForm : public PDFPaintScan {
 public:
  MaskForm(PDFImages& owner, const PDFObj& form)
      : PDFPaintScan(form, PDFGraphicState()), owner_(owner) {}

  // The form itself, or a copy that draws copies of its images.
  PDFObj Replace() {
    Run(OpenPDFContentStream(content_, [](const BVString&, const PDFObj&) {}).Get(), nullptr);
    if (images_.empty()) return content_;
    const PDFObj form = doc_->Duplicate(content_);
    const PDFObj resources = GetResources(false).Resolve().Clone();
    resources.DictSet("XObject"_pdf, objects_);
    form.DictSet("Resources"_pdf, resources);
    owner_.processor_.EditFormNotes(form).images = images_;
    return form;
  }

 protected:
  void Begin() override { state_ = initialState_; }
  void OnPaint(const PDFPaintElement& element) override {
    if (element.IsImage() && !element.IsInlineImage()) {
      const PDFObj image = owner_.PlanMaskImage(element.GetObject());
      if (!PDFObj::IsSame(image, element.GetObject())) {
        if (objects_.IsNull()) {
          objects_ = GetResourceCategory("XObject"_pdf, false).Resolve().Clone();
        }
        objects_.DictSet(element.GetOperands().Last().GetName(), image);
        const PDFPlacedImage placed{image, state_.GetCTM()};
        const auto [known, isNew] = images_.try_emplace(image.GetSameHash(), placed);
        if (!isNew) known->second.Add(placed);
      }
    }
  }

 private:
  PDFImages& owner_;
  PDFObj objects_;  // of the copy
  std::map<u64, PDFPlacedImage> images_;
};

// Others may paint the image, too, which therefore stays as it is.
PDFObj PDFImages::PlanMaskImage(const PDFObj& image) {
  constexpr PDFMatrix kSmallest = {0, 0, 0, 0, 0, 0};
  ToProcess item{image, GetPDFColorSpaceType(image.DictGet("ColorSpace"_pdf)), true};
  if (image.DictGet("ImageMask"_pdf).IsBoolValue(true) || !Check(item, kSmallest, true)) {
    return image;
  }
  return processor_.ConvertOnce(image, "in a mask", [&] {
    PDFDoc& doc = *processor_.GetDoc();
    item.image = doc.AddObject(doc.CopyObject(image.Resolve(), false, false, false, false));
    toProcess_.Add(item);
    return item.image;
  });
}

PDFObj PDFImages::PlanMask(const PDFObj& form) {
  if (!processor_.GetPixMapProcessor() || form.GetType() != PDFObj::kStream) return form;
  return processor_.ConvertOnce(form, "as a mask", [&] { return MaskForm(*this, form).Replace(); });
}
