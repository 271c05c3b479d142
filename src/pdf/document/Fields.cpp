/*
 * Works on the tree of fields below the form of a document. GetPDFFields lists it level by level.
 * EmptyLostPDFAnnotations compares dictionaries with those that the pages still show, empties the
 * lost ones, and then has one EmptyFieldRemover clear the form's lists from the leaves up.
 * RemoveXFAForm deletes the second description together with the entries that announce it.
 */
#include "pdf/document/Fields.h"

#include <unordered_map>
#include <unordered_set>

#include "pdf/document/AnnotationLists.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc.h"

namespace {

PDFObj GetFieldList(PDFDoc& doc, PDFAtom name) {
  // Without a form dictionary the result is null, which callers treat like an empty list, as it is
  // no array.
  const PDFObj form = doc.GetRoot().DictGet("AcroForm"_pdf);
  return form.GetType() == PDFObj::kDict ? PDFObj(form.DictGet(name)) : PDFObj();
}

// Takes out fields that are empty, and empties those whose last part is: others may name them.
class EmptyFieldRemover {
 public:
  void RemoveFrom(const PDFObj& fields) {
    if (fields.GetType() != PDFObj::kArray || depth_ == kMaxDepth) return;
    // A list that contains itself through its parts is entered once, so damaged documents come to
    // an end.
    if (!seen_.emplace(fields.AsArray(), fields).second) return;
    ++depth_;
    // From the end, as a removal shifts the entries behind it.
    for (i32 i = fields.ArraySize() - 1; i >= 0; --i) {
      const PDFObj field = fields.ArrayAt(i);
      if (field.GetType() != PDFObj::kDict) continue;
      const PDFObj parts = field.DictGet("Kids"_pdf);
      const bool hasParts = parts.GetType() == PDFObj::kArray && parts.ArraySize() > 0;
      RemoveFrom(parts);
      // Only a field that lost its last part here is emptied; one that had none to begin with
      // stays.
      if (hasParts && parts.ArraySize() == 0) field.DictRemoveAll();
      if (field.DictSize() == 0) fields.ArrayRemove(i);
    }
    --depth_;
  }

 private:
  static constexpr i32 kMaxDepth = 100;

  // Holds the lists, too: another one could get the address of a list that is gone.
  std::unordered_map<const PDFArray*, PDFObj> seen_;
  i32 depth_ = 0;
};

}  // namespace

BVArray<PDFObj> GetPDFFields(PDFDoc& doc) {
  BVArray<PDFObj> fields;
  std::unordered_set<const PDFDict*> seen;
  const auto add = [&](const PDFObj& list) {
    for (i32 i = 0; list.GetType() == PDFObj::kArray && i < list.ArraySize(); ++i) {
      const PDFObj field = list.ArrayAt(i);
      // Identity is that of the dictionary, so a field reached by two ways is added once.
      if (field.GetType() == PDFObj::kDict && seen.insert(field.AsDict()).second) fields.Add(field);
    }
  };
  add(GetFieldList(doc, "Fields"_pdf));
  // The list grows while the loop runs: parts go to its end and are searched in their turn.
  for (i32 i = 0; i < fields.GetCount(); ++i) add(fields[i].DictGet("Kids"_pdf));
  return fields;
}

void EmptyLostPDFAnnotations(PDFDoc& doc, const BVArray<PDFObj>& annotations) {
  if (annotations.IsEmpty()) return;
  std::unordered_set<const PDFDict*> kept;
  PDFAnnotationLists lists;
  for (const PDFObj& page : GetPDFPages(&doc)) {
    for (const PDFObj& annotation : lists.GetNew(page)) {
      if (annotation.GetType() == PDFObj::kDict) kept.insert(annotation.AsDict());
    }
  }
  for (const PDFObj& annotation : annotations) {
    // An annotation that any page still lists is spared, even if the caller names it.
    const bool isLost =
        annotation.GetType() == PDFObj::kDict && !kept.contains(annotation.AsDict());
    if (isLost) annotation.DictRemoveAll();
  }
  EmptyFieldRemover remover;
  remover.RemoveFrom(GetFieldList(doc, "Fields"_pdf));
  // This has to follow the emptying above, which is what marks entries of this list for removal.
  remover.RemoveFrom(GetFieldList(doc, doc.InternName("CO")));  // the order of calculations
}

bool RemoveXFAForm(PDFDoc& doc) {
  const PDFObj root = doc.GetRoot(), form = root.DictGet("AcroForm"_pdf);
  const PDFAtom key = doc.InternName("XFA");
  if (form.GetType() != PDFObj::kDict || !form.DictHas(key)) return false;
  const PDFObj parts = form.DictGet(key);  // a stream, or some behind their names
  for (i32 i = 0; parts.GetType() == PDFObj::kArray && i < parts.ArraySize(); ++i) {
    doc.DeleteObject(parts.ArrayAt(i));
  }
  // The array goes after its parts, since the loop reads them from it.
  doc.DeleteObject(parts);
  form.DictRemove(key);
  root.DictRemove(doc.InternName("NeedsRendering"));  // by that description
  return true;
}
