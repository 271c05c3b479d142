#include "pdf/document/TextAnnotation.h"

#include <cmath>

#include "color/space/ColorTrafo.h"
#include "color/space/ColorTypes.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Values.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Geometry.h"

namespace {

constexpr i32 kPrintAndKeepSize = 28;  // and keep upright

PDFDoc* GetDoc(const PDFObj& page) {
  if (!page.GetOwner()) BVRaise(BVError::PtrInvalid, "PDFObj", 434);
  return page.GetOwner();
}

PDFObj NewAnnotation(PDFDoc* doc, PDFAtom subtype) {
  const PDFObj annotation = doc->NewDict(true);
  annotation.DictSet("Type"_pdf, "Annot"_pdf);
  annotation.DictSet("Subtype"_pdf, subtype);
  return annotation;
}

template <class Number>
PDFObj NewNumbers(PDFDoc* doc, std::initializer_list<Number> numbers) {
  const PDFObj array = doc->NewArray(false, static_cast<i32>(numbers.size()));
  for (const Number number : numbers) array.ArrayAppend(number);
  return array;
}

void AddToPage(PDFDoc* doc, const PDFObj& page, std::initializer_list<PDFObj> annotations) {
  PDFObj list = page.DictGet("Annots"_pdf);
  if (list.GetType() != PDFObj::kArray) list = doc->NewArray(false, 2);
  if (list.IsRef()) list = list.Resolve().Clone();  // other pages may have the same one
  for (const PDFObj& annotation : annotations) list.ArrayAppend(annotation);
  page.DictSet("Annots"_pdf, list);
}

}  // namespace

void AddTextAnnotation(const PDFObj& page, double x, double y, const BVString& title,
                       const BVString& text, const BVVector& color) {
  PDFDoc* const doc = GetDoc(page);
  const PDFObj note = NewAnnotation(doc, "Text"_pdf), popup = NewAnnotation(doc, "Popup"_pdf);
  const BVVector rgb = ConvertColor(kColorRGB, color);
  note.DictSet("C"_pdf, NewNumbers(doc, {rgb[0] / 255, rgb[1] / 255, rgb[2] / 255}));
  note.DictSet("Contents"_pdf, NewPDFText(doc, text));
  note.DictSet("F"_pdf, kPrintAndKeepSize);
  note.DictSet("Name"_pdf, "Comment"_pdf);
  note.DictSet("P"_pdf, page);
  note.DictSet("Subj"_pdf, doc->NewString(false, "Notiz"));
  note.DictSet("T"_pdf, NewPDFText(doc, title));
  PDFRect box;
  TryPDFEntry([&] { box = PDFRect(GetPDFPageAttribute(page, "MediaBox"_pdf)); });
  if (x == -1 && box.IsSet()) x = std::floor(box.GetLeft() + 0.5);
  if (y == -1 && box.IsSet()) y = std::floor(box.GetTop() + 0.5) - 18;
  note.DictSet("Rect"_pdf, NewNumbers(doc, {x, y, x + 20, y + 18}));
  note.DictSet("Popup"_pdf, popup);

  popup.DictSet("Open"_pdf, false);
  popup.DictSet("F"_pdf, kPrintAndKeepSize);
  popup.DictSet("Parent"_pdf, note);
  popup.DictSet("Rect"_pdf, NewNumbers(doc, {x + 100, y, x + 400, y + 100}));
  AddToPage(doc, page, {note, popup});
}

PDFObj MakePDFDestination(PDFDoc* doc, const PDFObj& page, i32 x, i32 y) {
  const PDFObj destination = doc->NewArray(false, 5);
  for (const PDFObj& part : {page, PDFObj("XYZ"_pdf), PDFObj(x), PDFObj(y), PDFObj()}) {
    destination.ArrayAppend(part);
  }
  return destination;
}

void AddPDFLink(const PDFObj& page, i32 x1, i32 y1, i32 x2, i32 y2, const PDFObj& targetPage, i32 x,
                i32 y) {
  PDFDoc* const doc = GetDoc(page);
  const PDFObj link = NewAnnotation(doc, "Link"_pdf);
  link.DictSet("P"_pdf, page);
  link.DictSet("Rect"_pdf, NewNumbers(doc, {x1, y1, x2, y2}));
  link.DictSet("Border"_pdf, NewNumbers(doc, {0, 0, 0}));
  link.DictSet("Dest"_pdf, MakePDFDestination(doc, targetPage, x, y));
  AddToPage(doc, page, {link});
}
