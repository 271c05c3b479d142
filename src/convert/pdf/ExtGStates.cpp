// Soft masks of graphics states. Their values are no colours, so what they draw is gone through
// like any form, and only not converted.
#include "convert/pdf/ColorProcessor.h"
#include "pdf/document/Resources.h"

namespace {

// The form of a soft mask, or null.
PDFObj GetMaskForm(const PDFObj& state) {
  if (state.GetType() != PDFObj::kDict) return PDFObj();
  const PDFObj mask = state.DictGet("SMask"_pdf);
  if (mask.GetType() != PDFObj::kDict || !mask.DictGet("Type"_pdf).IsName("Mask"_pdf)) {
    return PDFObj();
  }
  const PDFObj form = mask.DictGet("G"_pdf);
  const bool isForm =
      form.GetType() == PDFObj::kStream && form.DictGet("Subtype"_pdf).IsName("Form"_pdf);
  return isForm ? form : PDFObj();
}

}  // namespace

void PDFColorProcessor::ProcessSoftMasks(const PDFObj& holder) {
  // Puts the matcher and the options back, whatever happens.
  struct Pause {
    explicit Pause(PDFColorProcessor& processor)
        : processor(processor), matcher(processor.matcher_), options(processor.options_) {
      processor.matcher_ = nullptr;
      if (options.GetBool("ChangeSoftMaskTransparencyCS")) return;
      processor.options_.SetBool("SetTransparencyCS", false);
      processor.options_.SetBool("ConvertTransparencyCS", false);
    }
    ~Pause() {
      processor.matcher_ = matcher;
      processor.options_ = options;
    }
    PDFColorProcessor& processor;
    BVICCColorMatcher* const matcher;
    const BVDataBase options;
  };
  const PDFObj resources = GetInheritedResources(holder);
  if (resources.GetType() != PDFObj::kDict) return;
  const PDFObj states = resources.DictGet("ExtGState"_pdf);
  if (states.GetType() != PDFObj::kDict) return;

  BVArray<PDFObj> forms;
  for (i32 i = 0; i < states.DictSize(); ++i) {
    const PDFObj form = GetMaskForm(states.DictValueAt(i));
    if (!form.IsNull()) forms.Add(form);
  }
  if (forms.IsEmpty()) return;
  const Pause pause(*this);
  for (const PDFObj& form : forms) ProcessForm(form, PDFGraphicState(), nullptr);
}
