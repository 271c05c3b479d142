// Soft masks of graphics states. Their values are no colours, so what they draw stays as it is.
// Only the space in which they are mixed may follow the options.
#include "convert/pdf/ColorProcessor.h"
#include "convert/pdf/Leftovers.h"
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

// With `isMask` the forms that are drawn belong to a mask as well.
void FindMaskForms(const PDFObj& resources, bool isMask, BVArray<PDFObj>& forms) {
  if (resources.GetType() != PDFObj::kDict) return;
  const PDFObj states = resources.DictGet("ExtGState"_pdf),
               objects = resources.DictGet("XObject"_pdf);
  for (i32 i = 0; states.GetType() == PDFObj::kDict && i < states.DictSize(); ++i) {
    const PDFObj form = GetMaskForm(states.DictValueAt(i));
    if (!form.IsNull()) forms.Add(form);
  }
  for (i32 i = 0; isMask && objects.GetType() == PDFObj::kDict && i < objects.DictSize(); ++i) {
    const PDFObj object = objects.DictValueAt(i);
    if (object.GetType() == PDFObj::kStream && object.DictGet("Subtype"_pdf).IsName("Form"_pdf)) {
      forms.Add(object);
    }
  }
}

}  // namespace

void PDFColorProcessor::ProcessSoftMasks(const PDFObj& holder) {
  // Puts the matcher and the settings back, whatever happens.
  struct Pause {
    explicit Pause(PDFColorProcessor& processor)
        : processor(processor), matcher(processor.matcher_), settings(processor.settings) {
      processor.matcher_ = nullptr;
      if (processor.settings.ChangeSoftMaskTransparencyCS) return;
      processor.settings.SetTransparencyCS = false;
      processor.settings.ConvertTransparencyCS = false;
    }
    ~Pause() {
      processor.matcher_ = matcher;
      processor.settings = settings;
    }
    PDFColorProcessor& processor;
    BVICCColorMatcher* const matcher;
    const ConversionSettings settings;
  };
  BVArray<PDFObj> masks;
  FindMaskForms(GetInheritedResources(holder), false, masks);
  if (masks.IsEmpty()) return;
  const Pause pause(*this);
  const auto process = [this](const PDFObj& mask) {
    BVArray<PDFObj> forms;
    forms.Add(mask);
    while (!forms.IsEmpty()) {
      const PDFObj form = forms.Last();
      forms.RemoveLast();
      if (!softMasks_.insert(form.AsDict()).second) continue;
      HandleFormGroup(form, nullptr);
      RemovePieceInfo(form);
      FindMaskForms(form.DictGet("Resources"_pdf), true, forms);
    }
    return mask;
  };
  for (i32 i = masks.GetCount(); i-- > 0;) {
    leftovers_->Collect([&] { return process(masks.GetAt(i)); });
  }
}
