#include "qrun/PartImages.h"

#include "base/io/Stream.h"
#include "convert/pdf/TakenCells.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/Doc.h"

namespace {

class ImageFilter : public PDFPaintScan {
 public:
  ImageFilter(const PDFObj& page, const PDFRect& part)
      : PDFPaintScan(page, PDFGraphicState(), nullptr), part_(part) {}

  i32 dropped = 0;
  bool isDamaged = false;

 protected:
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    isWritten_ = false;
    HandleOperator(op, operands, true);
    if (isWritten_) return;
    WriteOperands(operands);
    WriteOperator(op);
  }
  void OnPaint(const PDFPaintElement& element) override {
    if (!element.IsImage()) return;
    PDFRect seen = FindCoveredBox(element);
    seen.Intersect(part_);
    const bool isOutside = seen.IsSet() && (seen.GetWidth() <= 0 || seen.GetHeight() <= 0);
    dropped += isOutside;
    isWritten_ = isOutside || element.IsInlineImage();
    if (isWritten_ && !isOutside) WriteInlineImage(element);
  }
  void OnDamage(const BVString& what) override { isDamaged = true; }

 private:
  const PDFRect part_;
  bool isWritten_ = false;
};

}  // namespace

void DropImagesOutside(const PDFObj& page, const PDFRect& part) {
  constexpr i64 kLong = 1 << 20;  // such contents are mostly lines, and reading them takes time
  constexpr i32 kFew = 10;
  const PDFObj contents = page.DictGet("Contents"_pdf);
  i64 size = 0;
  for (const PDFObj& stream : GetPDFPageStreams(contents)) {
    size += stream.DictGetInt("Length"_pdf, kLong);
  }
  if (size >= kLong) return;
  BVBuffer text;
  ImageFilter filter(page, part);
  const bool isRead = TryPDFEntry([&] { filter.Run(OpenPDFPageContents(contents).Get(), &text); });
  if (!isRead || filter.isDamaged || filter.dropped < kFew) return;
  page.DictSet("Contents"_pdf, NewPDFContentStream(page.GetOwner(), text.GetString()));
}
