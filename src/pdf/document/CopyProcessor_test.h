// A processor that writes all contents anew as they are, by way of the page filter.
#pragma once

#include <functional>
#include <string>

#include "pdf/document/BasicProcessor.h"
#include "pdf/document/Resources.h"
#include "pdf/object/StreamFilters.h"

// Names the forms that others became, in the resources that it finds.
class CopyFilter : public PDFPageFilter {
 public:
  using Painted = std::function<PDFObj(const PDFObj&, const PDFGraphicState&, PDFPageFilter*)>;

  CopyFilter(const PDFObj& content, const PDFGraphicState& state, PDFPageFilter* parent,
             Painted painted)
      : PDFPageFilter(content, state, parent), painted_(std::move(painted)) {}

 protected:
  // HandleOperator runs before anything is written, because the branch for BI then takes its image
  // from the end of elements_. Images painted by Do and the other operators go out with the
  // operands they came with.
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
    if (op == "BI"_pdf) {
      const PDFPaintElement* const image =
          elements_.GetElement(elements_.GetCount() - 1)->AsPaintElement();
      return WriteInlineImage(*image);
    }
    if (op == "Do"_pdf) {
      const PDFObj object = GetResource("XObject"_pdf, operands.Last().GetName());
      if (object.GetType() == PDFObj::kStream && object.DictGet("Subtype"_pdf).IsName("Form"_pdf)) {
        // The form that painted_ answers is entered under a name that AddResource gives, and that
        // name replaces the operand. Writing the old operand would paint the unconverted form.
        WriteOperands(
            {PDFObj(AddResource(painted_(object, state_, this), "XObject"_pdf, "F", false))});
        return WriteOperator(op);
      }
    }
    WriteOperands(operands);
    WriteOperator(op);
  }

 private:
  // Gets the form, the graphic state at its Do and this filter as the parent, and answers the form
  // to paint instead.
  Painted painted_;
};

class CopyProcessor : public PDFBasicProcessor {
 public:
  std::string steps;  // what was called, for tests of the order
  // Both must be set before the run: repeats is read in BeginDocument, fails after the pages are
  // done.
  bool fails = false, repeats = false;

 protected:
  void BeginDocument() override {
    PDFBasicProcessor::BeginDocument();
    ResolveDuplicatePageStreams(repeats);
    steps += "begin ";
  }
  void ProcessContent() override {
    SelectPages();
    ProcessPages();
    // The error comes after ProcessPages and before FinishDocument, so that a test sees in steps
    // what still happens when a run breaks off there.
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
    // Noted once per conversion, not per Do, so steps tells a form that was converted anew from
    // one that was used again.
    steps += "form ";
    return RewriteFormContent(form, MakeFilter(form, state, parent).Get());
  }

 private:
  // Pages and forms get the same callback, so a form inside a form goes through ProcessForm as
  // well. The callback holds a plain pointer to this processor, so a filter must not outlive it.
  BVPtr<PDFPageFilter> MakeFilter(const PDFObj& content, const PDFGraphicState& state,
                                  PDFPageFilter* parent) {
    const auto painted = [this](const PDFObj& form, const PDFGraphicState& now, PDFPageFilter* by) {
      return ProcessForm(form, now, by);
    };
    return BVNew<CopyFilter>(content, state, parent, painted);
  }
};
