// A processor that writes all contents anew as they are, by way of the page filter.
#pragma once

#include <functional>
#include <string>

#include "pdf/document/BasicProcessor.h"
#include "pdf/document/Resources.h"
#include "pdf/object/StreamFilters.h"

// Notes what the content uses, as whoever rewrites contents has to.
class CopyFilter : public PDFPageFilter {
 public:
  using Painted = std::function<PDFObj(const PDFObj&, const PDFGraphicState&, PDFPageFilter*)>;

  CopyFilter(const PDFObj& content, const PDFGraphicState& state, PDFPageFilter* parent,
             Painted painted)
      : PDFPageFilter(content, state, parent), painted_(std::move(painted)) {
    for (const PDFAtom name : {"DefaultGray"_pdf, "DefaultRGB"_pdf, "DefaultCMYK"_pdf}) {
      if (!GetResource("ColorSpace"_pdf, name).IsNull()) SetResourceFlag("ColorSpace"_pdf, name);
    }
  }

 protected:
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
    if (op == "BI"_pdf) {
      const PDFPaintElement* const image =
          elements_.GetElement(elements_.GetCount() - 1)->AsPaintElement();
      const PDFObj space = GetImageDictEntry(image->GetObject(), "ColorSpace"_pdf, true);
      if (space.GetType() == PDFObj::kName) SetResourceFlag("ColorSpace"_pdf, space.GetName());
      return WriteInlineImage(*image);
    }
    if (op == "cs"_pdf || op == "CS"_pdf) Note("ColorSpace"_pdf, operands);
    if (op == "sh"_pdf) Note("Shading"_pdf, operands);
    if (op == "Do"_pdf) {
      Note("XObject"_pdf, operands);
      const PDFObj object = GetResource("XObject"_pdf, operands.Last().GetName());
      if (object.GetType() == PDFObj::kStream && object.DictGet("Subtype"_pdf).IsName("Form"_pdf)) {
        SetResource("XObject"_pdf, operands.Last().GetName(), painted_(object, state_, this));
      }
    }
    WriteOperands(operands);
    WriteOperator(op);
  }

 private:
  void Note(PDFAtom category, const BVArray<PDFObj>& operands) {
    if (operands.Last().GetType() == PDFObj::kName)
      SetResourceFlag(category, operands.Last().GetName());
  }

  Painted painted_;
};

class CopyProcessor : public PDFBasicProcessor {
 public:
  std::string steps;  // what was called, for tests of the order
  bool fails = false;

 protected:
  void BeginDocument() override {
    PDFBasicProcessor::BeginDocument();
    ResolveDuplicatePageStreams();
    steps += "begin ";
  }
  void ProcessContent() override {
    SelectPages();
    ProcessPages();
    if (fails) BVRaise(BVError::MathErr, "CopyProcessor", __LINE__);
    FinishDocument();
  }
  void EndDocument() override {
    PDFBasicProcessor::EndDocument();
    steps += "end ";
  }
  void HandlePageGroup(const PDFObj&) override { steps += std::to_string(currentPage_) + " "; }
  BVPtr<PDFPageFilter> NewPageFilter(const PDFObj& content) override {
    return MakeFilter(content, PDFGraphicState(), nullptr);
  }
  void ProcessPageContent(const PDFObj& page, const PDFObj& contents, BVStream* input) override {
    RewritePageContent(page, contents, input);
  }
  PDFObj ConvertForm(const PDFObj& form, const PDFGraphicState& state,
                     PDFPageFilter* parent) override {
    steps += "form ";
    return RewriteFormContent(form, MakeFilter(form, state, parent).Get());
  }
  // Patterns keep their contents, and with them what they use.
  void ProcessPatterns(const PDFObj& holder, PDFAtom, PDFAtom) override {
    const PDFObj patterns = GetPDFResourceCategory(holder, "Pattern"_pdf, false);
    for (i32 i = 0; patterns.GetType() == PDFObj::kDict && i < patterns.DictSize(); ++i) {
      const PDFObj pattern = patterns.DictValueAt(i);
      if (pattern.GetType() != PDFObj::kStream) continue;
      for (const PDFAtom kind : {"ColorSpace"_pdf, "XObject"_pdf, "Shading"_pdf}) {
        const PDFObj category = GetPDFResourceCategory(pattern, kind, false);
        for (i32 k = 0; category.GetType() == PDFObj::kDict && k < category.DictSize(); ++k) {
          SetPrivateValue(category, category.DictKeyAt(k), true);
        }
      }
    }
  }

 private:
  BVPtr<PDFPageFilter> MakeFilter(const PDFObj& content, const PDFGraphicState& state,
                                  PDFPageFilter* parent) {
    const auto painted = [this](const PDFObj& form, const PDFGraphicState& now, PDFPageFilter* by) {
      return ProcessForm(form, now, by);
    };
    return BVNew<CopyFilter>(content, state, parent, painted);
  }
};
