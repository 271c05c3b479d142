/*
 * Moves what a page draws into a private dictionary below its "PieceInfo" entry, and back. Hiding
 * creates the nested dictionaries where they are missing, the query only follows them, and showing
 * takes down those that end up empty.
 */
#include "pdf/document/HiddenPages.h"

#include "pdf/document/Resources.h"
#include "pdf/object/Doc.h"

namespace {

constexpr PDFAtom kOwnData = "DADIZOrodi"_pdf;

PDFObj NeedDict(PDFDoc* doc, const PDFObj& holder, PDFAtom key) {
  // Anything else under the key is replaced by an empty dictionary.
  if (holder.DictGet(key).GetType() != PDFObj::kDict) holder.DictSet(key, doc->NewDict(false));
  return holder.DictGet(key);
}

}  // namespace

void HidePDFPage(PDFDoc* doc, const PDFObj& page) {
  const PDFObj own = NeedDict(doc, NeedDict(doc, page, "PieceInfo"_pdf), kOwnData);
  const PDFObj store = NeedDict(doc, own, "Private"_pdf);
  // Hiding twice must not put newer entries over those that wait here.
  if (store.DictHas("Contents"_pdf) || store.DictHas("Resources"_pdf)) return;
  page.DictMoveEntry("Contents"_pdf, "Contents"_pdf, store);
  if (page.DictHas("Resources"_pdf)) {
    page.DictMoveEntry("Resources"_pdf, "Resources"_pdf, store);
  } else {
    const PDFObj inherited = GetInheritedResources(page);
    // A copy, as other pages may inherit the same resources; once shown again, the page has them
    // as its own.
    if (!inherited.IsNull()) store.DictSet("Resources"_pdf, inherited.Resolve().Clone());
  }
  own.DictSet("LastModified"_pdf, doc->GetDateString());
}

bool IsPDFPageHidden(const PDFObj& page) {
  PDFObj store = page;
  for (const PDFAtom key : {"PieceInfo"_pdf, kOwnData, "Private"_pdf}) {
    store = PDFObj(store.DictGet(key));
    // A missing link anywhere in the chain means that the page is not hidden.
    if (store.GetType() != PDFObj::kDict) return false;
  }
  // An empty one is that of a page without contents.
  return store.DictSize() == 0 || store.DictHas("Contents"_pdf) || store.DictHas("Resources"_pdf);
}

bool UnhidePDFPage(PDFDoc* doc, const PDFObj& page) {
  const PDFObj pieces = page.DictGet("PieceInfo"_pdf);
  if (pieces.GetType() != PDFObj::kDict) return false;
  const PDFObj own = pieces.DictGet(kOwnData);
  if (own.GetType() != PDFObj::kDict) return false;
  const PDFObj store = own.DictGet("Private"_pdf);
  if (store.GetType() != PDFObj::kDict) return false;
  for (const PDFAtom key : {"Resources"_pdf, "Contents"_pdf}) {
    if (store.DictHas(key)) store.DictMoveEntry(key, key, page);
  }
  own.DictSet("LastModified"_pdf, doc->GetDateString());
  if (store.DictSize() == 0) own.DictRemove("Private"_pdf);
  // The date was set just above, so a size of 1 means that no other entry is left.
  if (own.DictSize() == 1) pieces.DictRemove(kOwnData);  // nothing but the date
  if (pieces.DictSize() == 0) page.DictRemove("PieceInfo"_pdf);
  return true;
}
