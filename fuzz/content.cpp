/*
 * Runs the data as the content of a page and checks that writing is stable: what Filter writes
 * must be readable, and a second Filter must write the same bytes again. A mismatch or an error in
 * the second reading aborts, while an error in the first is passed on as a refusal. Examine then
 * puts the elements through further queries and the optimizer.
 */
#include <cstdlib>

#include "base/core/Error.h"
#include "fuzz/Fuzz.h"
#include "pdf/content/PageFilter.h"
#include "pdf/object/Doc.h"

namespace {

// The names that content can refer to, such as /Cs1 or /G1. Some entries are incomplete on purpose
// of the test, like the image with a width but no height.
constexpr char kPage[] =
    "<</Type/Page/Resources<<"
    "/ColorSpace<</Cs1[/Indexed/DeviceRGB 1<000000ffffff>]/DefaultGray[/CalGray<<>>]>>"
    "/ExtGState<</G1<</LW 2/op true/D[[1]2]/SMask<</S/Alpha>>>>/G2<</BM/Screen>>>>"
    "/XObject<</X1<</Subtype/Image/Width 1>>/X2<</Subtype/Form/BBox[0 0 1 1]>>>>"
    "/Shading<</S1<</ShadingType 2/BBox[0 0 1 1]>>>>>>>>";

// What only damaged content has, and does not survive being written: keywords between values, and
// numbers so small that "-0" is left, which is read as 0.
bool HasLostValue(const PDFObj& value) {
  const PDFObj::Type type = value.GetOwnType();
  if (type == PDFObj::kArray) {
    for (i32 i = 0; i < value.ArraySize(); ++i) {
      if (HasLostValue(value.ArrayAt(i))) return true;
    }
  } else if (type == PDFObj::kDict || type == PDFObj::kStream) {
    for (i32 i = 0; i < value.DictSize(); ++i) {
      if (HasLostValue(value.DictValueAt(i))) return true;
    }
  }
  // Reached by containers too, once none of their members has lost a value.
  return value.IsKeyword() || (value.IsNumber() && value.ToString() == "-0");
}

class Filter : public PDFPageFilter {
 public:
  explicit Filter(const PDFObj& page) : PDFPageFilter(page, PDFGraphicState()) {}

  // What writing to memory gives can be read again, and written the same way.
  std::string Write() {
    const BVPtr<BVBuffer> output = BVNew<BVBuffer>();
    char room[1024];
    // The writer works in room on this stack, so it is flushed before the output is read and
    // dropped before the function returns.
    output_ = BVNew<PDFOutput>(output.Get(), room, sizeof room, false);
    for (i32 i = 0; i < elements_.GetCount(); ++i) {
      const PDFElement* const element = elements_.GetElement(i);
      const PDFPaintElement* const paint = element->AsPaintElement();
      if (paint && paint->IsInlineImage()) {
        WriteInlineImage(*paint);
      } else {
        WriteOperands(element->GetOperands());
        WriteOperator(element->GetOperator());
      }
    }
    output_->Flush();
    output_ = nullptr;
    return std::string(reinterpret_cast<const char*>(output->GetData()), output->GetSize());
  }

  bool HasLostValues() {
    for (i32 i = 0; i < elements_.GetCount(); ++i) {
      const PDFElement* const element = elements_.GetElement(i);
      const PDFPaintElement* const paint = element->AsPaintElement();
      // Inline images are written from their object, so that is searched as well as the operands.
      if (paint && paint->IsInlineImage() && HasLostValue(paint->GetObject())) return true;
      for (const PDFObj& operand : element->GetOperands()) {
        if (HasLostValue(operand)) return true;
      }
    }
    return false;
  }

  // Only the calls matter, not their answers. Fuzz calls this after the comparison, so the
  // optimizer cannot affect what is compared.
  void Examine() {
    BVBuffer text;
    elements_.Dump(&text);
    for (i32 i = 0; i < elements_.GetCount(); ++i) {
      const PDFPaintElement* const paint = elements_.GetElement(i)->AsPaintElement();
      if (!paint) continue;
      paint->GetBBox(true);
      paint->GetDescription();
      paint->GetPaintColorSpace(i % 2);
    }
    OptimizeElements(0, elements_.GetCount(), true);
  }

 protected:
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
  }
};

}  // namespace

void Fuzz(const std::string& data) {
  PDFDoc doc;
  const PDFObj page = doc.ParseString(kPage);
  Filter filter(page);
  BVBuffer input(data.data(), data.size());
  try {
    filter.Run(&input, nullptr);
  } catch (const BVError&) {
    // The elements read before the error are still examined.
    filter.Examine();
    throw;
  }
  // Such content may be written differently the second time without any mistake in the writer, so
  // it skips the comparison.
  if (filter.HasLostValues()) return filter.Examine();
  const std::string written = filter.Write();
  Filter again(page);
  BVBuffer content(written.data(), written.size());
  try {
    again.Run(&content, nullptr);
    if (again.Write() != written) std::abort();
  } catch (const BVError&) {
    std::abort();
  }
  filter.Examine();
}
