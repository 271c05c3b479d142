#include "pdf/document/PageTree.h"

#include <algorithm>
#include <functional>
#include <unordered_set>
#include <utility>
#include <vector>

#include "pdf/document/Forgiving.h"
#include "pdf/document/OptionalContent.h"
#include "pdf/document/PageRange.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"

namespace {

constexpr char kSource[] = "PDFTools";
constexpr PDFAtom kInheritable[] = {"Resources"_pdf, "MediaBox"_pdf, "CropBox"_pdf, "Rotate"_pdf};

// Whether a kid is a page. Some do not say so, and have no kids themselves.
bool IsPage(const PDFObj& kid) {
  const PDFObj& type = kid.DictGet("Type"_pdf);
  if (type.IsName("Page"_pdf)) return true;
  return !kid.DictHas("Kids"_pdf) && (!type.IsName("Pages"_pdf) || kid.DictHas("Contents"_pdf));
}

// A walk down a tree, in which each node is entered once.
class TreeWalk {
 public:
  using Visitor = std::function<bool(const PDFObj&)>;

  // Pages for which the visitor answers false leave the tree.
  void VisitPages(const PDFObj& node, const Visitor& visit) {
    VisitKids(node, [&](const PDFObj& kid) {
      if (kid.IsRef() && kid.IsNull()) ++lostKids_;
      if (kid.GetType() != PDFObj::kDict) return true;
      if (IsPage(kid)) {
        // Whoever meets the page from now on can tell it from a form.
        if (!kid.DictGet("Type"_pdf).IsName("Page"_pdf)) kid.DictSet("Type"_pdf, "Page"_pdf);
        return visit(kid);
      }
      VisitPages(kid, visit);
      return true;
    });
  }

  i32 GetLostKids() const { return lostKids_; }

  i32 Count(const PDFObj& node) {
    i32 total = 0;
    const bool isNew = VisitKids(node, [&](const PDFObj& kid) {
      if (kid.GetType() != PDFObj::kDict) return false;
      const i32 count = IsPage(kid) ? 1 : Count(kid);
      total += count;
      return count > 0;
    });
    if (isNew) node.DictSet("Count"_pdf, total);
    return total;
  }

 private:
  // Pages are known by their numbers, and have the resources of the tree by their parents. Some
  // files lack one or the other.
  PDFObj Complete(const PDFObj& kid, const PDFObj& node) {
    if (kid.GetType() != PDFObj::kDict) return kid;
    const PDFObj object = kid.IsRef() ? kid : node.GetOwner()->AddObject(kid);
    const bool hasParent = object.DictGet("Parent"_pdf).GetType() == PDFObj::kDict;
    if (!hasParent && !seen_.contains(object.AsDict())) object.DictSet("Parent"_pdf, node);
    return object;
  }

  // Kids for which the visitor answers false leave the node. False for a node that was there
  // before.
  bool VisitKids(const PDFObj& node, const Visitor& visit) {
    const PDFObj kids = node.DictGet("Kids"_pdf).Resolve();
    if (!seen_.insert(node.AsDict()).second) return false;
    if (kids.GetOwnType() != PDFObj::kArray) return true;
    if (++depth_ > kPDFMaxPageTreeDepth) {
      ThrowPDFError(pdfSynErrSyntax, "The page tree is nested too deep", kSource, __LINE__);
    }
    const PDFObj kept = PDFObj::NewArray(kids.ArraySize());
    for (i32 i = 0; i < kids.ArraySize(); ++i) {
      const PDFObj kid = Complete(kids.ArrayAt(i), node);
      if (!kids.ArrayAt(i).IsRef()) kids.ArraySet(i, kid);
      if (visit(kid)) kept.ArrayAppend(kid);
    }
    if (kept.ArraySize() < kids.ArraySize()) node.DictSet("Kids"_pdf, kept);
    --depth_;
    return true;
  }

  std::unordered_set<const PDFDict*> seen_;
  i32 depth_ = 0, lostKids_ = 0;
};

PDFObj GetInheritedValue(const PDFObj& page, PDFAtom key) {
  const bool isInherited =
      std::find(std::begin(kInheritable), std::end(kInheritable), key) != std::end(kInheritable);
  const PDFObj node = isInherited ? FindInheritingPDFNode(page, key) : page;
  return node.IsNull() ? PDFObj() : PDFObj(node.DictGet(key));
}

// For a page that leaves its place in the tree.
void KeepInheritedValues(const PDFObj& page) {
  for (const PDFAtom key : kInheritable) {
    const PDFObj value = GetInheritedValue(page, key);
    if (!value.IsNull()) page.DictSet(key, value);
  }
}

// An object of its own: its pages name it as their parent, and would own what owns them.
PDFObj GetPageTree(PDFDoc* doc) {
  PDFObj tree = doc->GetRoot().DictGet("Pages"_pdf);
  tree.GetAs(PDFObj::kDict);  // or an error
  if (!tree.IsRef()) {
    tree = doc->AddObject(tree);
    doc->GetRoot().DictSet("Pages"_pdf, tree);
  }
  if (!tree.DictGet("Type"_pdf).IsName("Page"_pdf)) return tree;
  // Some documents have their only page in the place of the tree.
  const PDFObj node = doc->NewDict(true), kids = doc->NewArray(false, 1);
  kids.ArrayAppend(tree);
  node.DictSet("Type"_pdf, "Pages"_pdf);
  node.DictSet("Kids"_pdf, kids);
  node.DictSet("Count"_pdf, 1);
  tree.DictSet("Parent"_pdf, node);
  doc->GetRoot().DictSet("Pages"_pdf, node);
  return node;
}

// All of them, below one node.
void SetPages(PDFDoc* doc, const BVArray<PDFObj>& pages) {
  for (const PDFObj& page : pages) KeepInheritedValues(page);
  const PDFObj root = GetPageTree(doc), kids = PDFObj::NewArray(pages.GetCount());
  for (const PDFObj& page : pages) {
    page.DictSet("Parent"_pdf, root);
    kids.ArrayAppend(page);
  }
  root.DictSet("Kids"_pdf, kids);
  root.DictSet("Count"_pdf, pages.GetCount());
}

// An action that goes to a page which leaves would lead nowhere.
void RemoveOpenActionTo(PDFDoc* doc, const PDFObj& page) {
  const PDFObj root = doc->GetRoot(), action = root.DictGet("OpenAction"_pdf);
  if (action.GetType() != PDFObj::kDict) return;
  const PDFObj target = action.DictGet("D"_pdf);
  if (target.GetType() != PDFObj::kArray || target.ArraySize() == 0) return;
  if (PDFObj::Equals(target.ArrayAt(0), page)) root.DictRemove("OpenAction"_pdf);
}

// What reviewers wrote, or attached, for whoever opens the document. Stamps tell it to all who see
// the page, though a window may belong to them as well.
bool IsComment(PDFDoc* document, const PDFObj& annotation) {
  constexpr const char* kComments[] = {"Text",     "Highlight", "Underline",     "StrikeOut",
                                       "Squiggly", "Caret",     "FileAttachment"};
  const PDFObj& type = annotation.DictGet("Subtype"_pdf);
  const auto isType = [&](const char* name) { return type.IsName(document->InternName(name)); };
  return std::any_of(std::begin(kComments), std::end(kComments), isType) ||
         (!annotation.DictGet("Popup"_pdf).IsNull() && !isType("Stamp") && !isType("Watermark"));
}

}  // namespace

BVArray<PDFObj> GetPDFPages(PDFDoc* doc) {
  if (!doc) BVRaise(BVError::ArgErr, kSource, 3171);
  BVArray<PDFObj> pages;
  const PDFObj root = doc->GetRoot();
  if (root.GetType() != PDFObj::kDict) return pages;
  TreeWalk().VisitPages(GetPageTree(doc), [&pages](const PDFObj& page) {
    pages.Add(page);
    return true;
  });
  return pages;
}

i32 CountLostPDFPages(PDFDoc* doc) {
  const PDFObj tree = GetPageTree(doc);
  const i32 told = tree.DictGetInt("Count"_pdf, 0);
  i32 found = 0;
  TreeWalk walk;
  walk.VisitPages(tree, [&found](const PDFObj&) { return ++found > 0; });
  // What is lost may be a node with many of them.
  return walk.GetLostKids() ? std::max(walk.GetLostKids(), told - found) : 0;
}

i32 UpdatePDFPageCount(const PDFObj& node) {
  return TreeWalk().Count(node);
}

void AppendPDFPages(PDFDoc* source, PDFDoc* target) {
  if (!source || !target) BVRaise(BVError::ArgErr, kSource, __LINE__);
  if (source->GetNameContext() != target->GetNameContext()) {
    BVRaise(BVError::UnexpectedErr, kSource, 3347);
  }
  const PDFObj root = GetPageTree(target), kids = root.DictGet("Kids"_pdf);
  // The copies must not bring the whole tree along, but what they have from it is theirs.
  const BVArray<PDFObj> pages = GetPDFPages(source);
  const PDFObj list = PDFObj::NewArray(pages.GetCount());
  for (const PDFObj& page : pages) {
    KeepInheritedValues(page);
    list.ArrayAppend(page);
  }
  for (const PDFObj& page : pages) page.DictRemove("Parent"_pdf);
  if (pages.IsEmpty()) return;
  list.ArrayAppend(source->GetRoot().DictGet("OCProperties"_pdf));
  // All at once, so that what pages share stays shared.
  const i32 firstCopy = target->GetObjectCount();
  const PDFObj copies = target->CopyObject(list, true);
  MergePDFLayers(target, copies.ArrayAt(pages.GetCount()), firstCopy);
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    copies.ArrayAt(i).DictSet("Parent"_pdf, root);
    kids.ArrayAppend(copies.ArrayAt(i));
  }
  root.DictSet("Count"_pdf, root.DictGetInt("Count"_pdf, 0) + pages.GetCount());
}

bool SeparatePDFPages(PDFDoc* doc) {
  std::unordered_set<const PDFDict*> seen;
  BVArray<PDFObj> pages = GetPDFPages(doc);
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    if (!seen.insert(pages[i].AsDict()).second) pages[i] = doc->Duplicate(pages[i]);
  }
  if (static_cast<i32>(seen.size()) == pages.GetCount()) return false;
  SetPages(doc, pages);
  return true;
}

void SortPDFPages(PDFDoc* doc, const BVArray<i32>& ranks) {
  const BVArray<PDFObj> pages = GetPDFPages(doc);
  if (pages.GetCount() != ranks.GetCount()) BVRaise(BVError::IndexError, kSource, __LINE__);
  std::vector<std::pair<i32, i32>> order;
  for (i32 i = 0; i < pages.GetCount(); ++i) order.emplace_back(ranks[i], i);
  std::sort(order.begin(), order.end());
  BVArray<PDFObj> sorted;
  for (const auto& [rank, page] : order) sorted.Add(pages[page]);
  SetPages(doc, sorted);
}

i32 RemovePDFPages(PDFDoc* doc, const PDFPageRange& range) {
  if (!doc) BVRaise(BVError::ArgErr, kSource, 3307);
  const i32 count = GetPDFPages(doc).GetCount();
  const PDFObj tree = GetPageTree(doc);
  i32 number = 0, removed = 0;
  TreeWalk().VisitPages(tree, [&](const PDFObj& page) {
    if (!range.IsRemoved(++number, count)) return true;
    RemoveOpenActionTo(doc, page);
    ++removed;
    return false;
  });
  UpdatePDFPageCount(tree);
  return removed;
}

void EmptyRemovedPDFPages(const BVArray<PDFObj>& pages, const PDFPageRange& range) {
  std::unordered_set<const PDFDict*> kept;  // a page may stand in several places of the tree
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    const PDFObj& page = pages.GetAt(i);
    const bool isKept = !range.IsRemoved(i + 1, pages.GetCount());
    if (isKept && page.GetType() == PDFObj::kDict) kept.insert(page.AsDict());
  }
  for (const PDFObj& page : pages) {
    if (page.GetType() != PDFObj::kDict || kept.contains(page.AsDict())) continue;
    page.DictRemoveAll();
    page.DictSet("Type"_pdf, "Page"_pdf);
  }
}

PDFObj GetPDFPageAttribute(const PDFObj& page, PDFAtom key) {
  const PDFObj value = GetInheritedValue(page, key);
  if (!value.IsNull()) return value;
  if (key == "CropBox"_pdf) return GetPDFPageAttribute(page, "MediaBox"_pdf);
  if (key == "BleedBox"_pdf || key == "TrimBox"_pdf || key == "ArtBox"_pdf) {
    return GetPDFPageAttribute(page, "CropBox"_pdf);
  }
  return PDFObj();
}

double GetPDFPageUnit(PDFDoc* doc, const PDFObj& page) {
  const PDFObj unit = page.DictGet(doc->InternName("UserUnit"));
  return unit.IsNumber() && unit.GetReal() > 0 ? unit.GetReal() : 1;
}

i32 GetPDFPageTurns(const PDFObj& page) {
  const PDFObj degrees = GetPDFPageAttribute(page, "Rotate"_pdf);
  return degrees.IsNumber() ? (degrees.GetInt() / 90 % 4 + 4) % 4 : 0;
}

BVArray<PDFObj> GetPDFAnnotations(const PDFObj& page) {
  BVArray<PDFObj> annotations;
  TryPDFEntry([&] {
    const PDFObj list = page.DictGet("Annots"_pdf);
    for (i32 i = 0; list.GetType() == PDFObj::kArray && i < list.ArraySize(); ++i) {
      annotations.Add(list.ArrayAt(i));
    }
  });
  return annotations;
}

BVArray<PDFObj> GetPDFAppearances(const PDFObj& annotation) {
  const PDFObj all = annotation.DictGet("AP"_pdf);
  const PDFObj shown = all.GetType() == PDFObj::kDict ? PDFObj(all.DictGet("N"_pdf)) : PDFObj();
  BVArray<PDFObj> forms;
  if (shown.GetType() == PDFObj::kStream) forms.Add(shown);
  for (i32 i = 0; shown.GetType() == PDFObj::kDict && i < shown.DictSize(); ++i) {
    if (shown.DictValueAt(i).GetType() == PDFObj::kStream) forms.Add(shown.DictValueAt(i));
  }
  return forms;
}

i32 GetPDFAnnotationFlags(const PDFObj& annotation) {
  i32 flags = 0;
  TryPDFEntry([&] { flags = annotation.DictGetInt("F"_pdf, 0); });
  return flags;
}

bool IsPDFAnnotationPrinted(PDFDoc* doc, const PDFObj& annotation, bool withComments) {
  const i32 flags = GetPDFAnnotationFlags(annotation);
  return (flags & (kPDFHidden | kPDFPrinted)) == kPDFPrinted &&
         !annotation.DictGet("AP"_pdf).IsNull() && (withComments || !IsComment(doc, annotation)) &&
         IsPDFOptionalContentOn(doc, annotation.DictGet("OC"_pdf));
}

PDFRect GetPDFPageSheet(const PDFObj& page) {
  constexpr double kWidth = 612, kHeight = 792;
  PDFRect sheet;
  TryPDFEntry([&] { sheet = PDFRect(GetPDFPageAttribute(page, "MediaBox"_pdf)); });
  return sheet.GetWidth() > 0 && sheet.GetHeight() > 0 ? sheet : PDFRect(0, 0, kWidth, kHeight);
}

PDFRect GetPDFFirstPageSize(PDFDoc* doc) {
  return PDFRect(GetPDFPageAttribute(GetPDFPages(doc).GetAt(0), "MediaBox"_pdf));
}
