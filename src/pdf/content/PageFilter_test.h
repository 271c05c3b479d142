// A page with the given content and resources, interpreted, for tests.
#pragma once

#include <string>

#include "pdf/content/Content_test.h"
#include "pdf/content/PageFilter.h"

// Collects all elements, and writes them back at the end when there is an output.
class TestFilter : public PDFPageFilter {
 public:
  using PDFPageFilter::PDFPageFilter;

  PDFElementList& GetElements() { return elements_; }
  const PDFGraphicState& GetState() { return state_; }
  const PDFPath& GetPath() { return path_; }
  const PDFTextPosition& GetTextPosition() { return textPosition_; }
  BVBuffer& GetInjected() { return injected_; }
  i32 GetPaintCount() const { return paintCount_; }
  const std::string& GetDamage() const { return damage_; }

  // Goes by the usual form of content, operands first and the operator behind them. An inline
  // image cannot be written that way, as its data stand between operators, so it has a writer of
  // its own.
  void WriteElement(const PDFElement& element) {
    const PDFPaintElement* const paint = element.AsPaintElement();
    if (paint && paint->IsInlineImage()) return WriteInlineImage(*paint);
    WriteOperands(element.GetOperands());
    WriteOperator(element.GetOperator());
  }

 protected:
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
  }
  void ElementAdded() override { ++paintCount_; }
  void OnDamage(const BVString& what) override { damage_ += what.CStr() + std::string("\n"); }
  // Writes nothing before the end, so the output shows the elements as they stand in the list by
  // then.
  void End() override {
    for (i32 i = 0; i < elements_.GetCount(); ++i) WriteElement(*elements_.GetElement(i));
  }

 private:
  i32 paintCount_ = 0;
  std::string damage_;
};

struct TestPage {
  // Puts the entries into a page dictionary: "/Font<<>>" becomes
  // <</Type/Page/Resources<</Font<<>>>>>>.
  explicit TestPage(const std::string& resources = "")
      : filter((doc.ParseString(("<</Type/Page/Resources<<" + resources + ">>>>").c_str())),
               PDFGraphicState()) {}

  // Answers what the filter wrote.
  std::string Run(const std::string& content) {
    // Goes by the size and not by a closing zero, so content with zero bytes in it stays whole.
    BVBuffer input(content.data(), content.size()), output;
    filter.Run(&input, &output);
    return std::string(reinterpret_cast<const char*>(output.GetData()), output.GetSize());
  }

  // Must stay in front of the filter: members are built in this order, and the filter's
  // initializer parses the page with this document.
  PDFDoc doc;
  TestFilter filter;
};
