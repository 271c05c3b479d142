/*
 * Builds up a PDF document by setting entries in its dictionaries. Whatever needs the page tree
 * goes through GetPagesRoot, which adds an empty root to a new document on first use, so
 * CreateCatalog has to come before pages, resources and outline. Resources pass through
 * AddResource, which replaces names inside a value by the objects they stand for and then files
 * the value under its category. Page contents and forms share NewContent, and ParseObject turns
 * PDF syntax into the objects that the other methods link together.
 */
#include "pdf/document/DocTool.h"

#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/document/TextAnnotation.h"
#include "pdf/document/Values.h"

// The catalog starts without pages. Another call sets a new root, and pages added before don't
// hang in it.
void PDFDocTool::CreateCatalog() {
  PDFDoc* const doc = GetDocument();
  doc->SetRoot(doc->AddObject(doc->ParseString("<</Type /Catalog>>")));
  const PDFObj& date = doc->GetDateString();
  doc->GetInfo().DictSet("CreationDate"_pdf, date);
  doc->MakeNewID();
}

void PDFDocTool::SetInfoString(const BVString& key, const BVString& value) {
  PDFDoc* const doc = GetDocument();
  const PDFAtom name = doc->InternName(key);
  if (value.IsEmpty()) {
    doc->GetInfo().DictRemove(name);
  } else {
    doc->GetInfo().DictSet(name, NewPDFText(doc, value));
  }
}

// Pages.

PDFObj PDFDocTool::GetPagesRoot() {
  PDFDoc* const doc = GetDocument();
  const PDFObj catalog = doc->GetRoot();
  // A document that was given is left as it is here, so the answer may be null for one without
  // pages.
  if (!holder_.IsGiven() && catalog.DictGet("Pages"_pdf).IsNull()) {
    catalog.DictSet("Pages"_pdf, doc->AddObject(doc->ParseString("<</Type /Pages>>")));
  }
  return catalog.DictGet("Pages"_pdf);
}

i32 PDFDocTool::GetPageCount() {
  return GetPagesRoot().DictGetInt("Count"_pdf, 0);
}

PDFObj PDFDocTool::GetPage(i32 index) {
  // A given document may nest its pages in several nodes, so the index is looked up through the
  // page tree. In a new one the position among the kids is the page number.
  if (holder_.IsGiven()) return GetPDFPages(GetDocument()).GetAt(index);
  return GetPagesRoot().DictGet("Kids"_pdf).ArrayAt(index);
}

PDFObj PDFDocTool::NewContent(const BVString& content) {
  PDFDoc* const doc = GetDocument();
  const auto data = BVNew<BVBuffer>(content.CStr(), static_cast<u64>(content.GetLength()));
  return doc->NewStream(true, {data}, doc->ParseString("<</Length -1 /Filter /FlateDecode>>"));
}

PDFObj PDFDocTool::AddPage(const BVString& content) {
  PDFDoc* const doc = GetDocument();
  const PDFObj root = GetPagesRoot();
  const i32 count = GetPageCount();
  // Kids comes into being with the first page. Count has to grow along with it, since GetPageCount
  // reads Count and doesn't look at the array.
  if (root.DictGet("Kids"_pdf).IsNull()) root.DictSet("Kids"_pdf, doc->NewArray(false));
  const PDFObj page = doc->AddObject(doc->ParseString("<</Type /Page>>"));
  // Through its parent a page inherits what it lacks, such as the resources that were added with a
  // null owner.
  page.DictSet("Parent"_pdf, root);
  page.DictSet("Contents"_pdf, NewContent(content));
  root.DictGet("Kids"_pdf).ArrayAppend(page);
  root.DictSet("Count"_pdf, count + 1);
  return page;
}

// Resources.

PDFObj PDFDocTool::GetCategory(const PDFObj& owner, const BVString& category, bool create) {
  return GetPDFResourceCategory(GetOwner(owner), GetDocument()->InternName(category), create);
}

PDFObj PDFDocTool::GetResource(const PDFObj& owner, const BVString& category,
                               const BVString& name) {
  const PDFObj resources = GetCategory(owner, category, false);
  // A missing category and a missing name both give null, so callers need one test.
  return resources.IsNull() ? resources : resources.DictGet(GetDocument()->InternName(name));
}

void PDFDocTool::ResolveNamedResource(const PDFObj& value, const PDFObj& owner, PDFAtom key,
                                      const BVString& category) {
  if (value.GetType() != PDFObj::kDict && value.GetType() != PDFObj::kStream) return;
  const PDFObj name = value.DictGet(key);
  if (name.GetType() != PDFObj::kName) return;
  const PDFObj resource = GetResource(owner, category, PDFNameToString(name.GetName()));
  // An unknown name stays. With /ColorSpace /DeviceRGB and no resource called DeviceRGB, the entry
  // keeps naming the device space.
  if (!resource.IsNull()) value.DictSet(key, resource);
}

void PDFDocTool::AddResource(const PDFObj& owner, const BVString& category, const BVString& name,
                             const PDFObj& value) {
  // The value itself is changed. Colour spaces and masks that it names must have been added to the
  // same owner before, or the names remain.
  ResolveNamedResource(value, owner, "ColorSpace"_pdf, "ColorSpace");
  ResolveNamedResource(value, owner, "Mask"_pdf, "XObject");
  ResolveNamedResource(value, owner, "SMask"_pdf, "XObject");
  GetCategory(owner, category, true).DictSet(GetDocument()->InternName(name), value);
}

PDFObj PDFDocTool::ParseObject(bool indirect, const BVString& text) {
  PDFDoc* const doc = GetDocument();
  if (text.GetToken(0).Find("%PDF") == 0) {
    PDFDoc other;
    // Atoms of the copied object must mean the same in both documents, so the names are shared
    // before the file is read.
    other.SetNameContext(BVPtr<PDFNameContext>(doc->GetNameContext(), false));
    const auto file = BVNew<BVBuffer>(text.CStr(), static_cast<u64>(text.GetLength()));
    other.OpenAndRepair(file, PDFDoc::kByScan);
    // The copy has to be made while the other document still exists, which ends with this block.
    // The flag indirect has no say here.
    return doc->CopyObject(other.MakeRef(1), true);
  }
  const PDFObj value = doc->ParseString(text);
  return indirect ? doc->AddObject(value) : value;
}

PDFObj PDFDocTool::AddForm(const PDFObj& owner, const BVString& name, const BVString& content,
                           double width, double height) {
  const PDFObj form = NewContent(content);
  // Rounds to whole units, as the cast cuts off the fraction: 99.5 becomes 100 and 10.49 becomes
  // 10.
  const i32 right = static_cast<i32>(width + 0.5), top = static_cast<i32>(height + 0.5);
  form.DictSet("Type"_pdf, "XObject"_pdf);
  form.DictSet("Subtype"_pdf, "Form"_pdf);
  form.DictSet("BBox"_pdf, ParseObject(false, BVString::Format("[0 0 %d %d]", right, top)));
  AddResource(owner, "XObject", name, form);
  return form;
}

// Navigation.

void PDFDocTool::AddOutline(const BVString& title, i32 page, i32 x, i32 y) {
  PDFDoc* const doc = GetDocument();
  const PDFObj catalog = doc->GetRoot();
  if (catalog.DictGet("Outlines"_pdf).IsNull()) {
    catalog.DictSet("Outlines"_pdf, ParseObject(true, "<</Type /Outlines /Count 0>>"));
  }
  // The last item must be read before Last is set to the new one below, or the chain would lose
  // its end.
  const PDFObj root = catalog.DictGet("Outlines"_pdf), last = root.DictGet("Last"_pdf);
  const PDFObj target = GetPagesRoot().DictGet("Kids"_pdf).ArrayAt(page), item = doc->NewDict(true);
  item.DictSet("Title"_pdf, NewPDFText(doc, title));
  item.DictSet("Dest"_pdf, MakePDFDestination(doc, target, x, y));
  item.DictSet("Parent"_pdf, root);
  // The first item becomes both First and Last. Later ones are linked with their predecessor in
  // both directions.
  if (last.IsNull()) {
    root.DictSet("First"_pdf, item);
  } else {
    item.DictSet("Prev"_pdf, last);
    last.DictSet("Next"_pdf, item);
  }
  root.DictSet("Last"_pdf, item);
  // Items are added at the top level, so Count goes up by one with each.
  root.DictSet("Count"_pdf, root.DictGetInt("Count"_pdf, 0) + 1);
}

void PDFDocTool::AddLink(i32 page, i32 x1, i32 y1, i32 x2, i32 y2, i32 targetPage, i32 x, i32 y) {
  const PDFObj pages = GetPagesRoot().DictGet("Kids"_pdf);
  AddPDFLink(pages.ArrayAt(page), x1, y1, x2, y2, pages.ArrayAt(targetPage), x, y);
}
