// The pages of a document, which hang in a tree of nodes. Trees of strangers may lead back into
// themselves: each node counts where it is met first. A page is given as its parent names it, which
// is a reference in any proper file.
#pragma once

#include "pdf/object/Geometry.h"
#include "pdf/object/Obj.h"

class PDFPageRange;

// In the order of the document. Kids without kids of their own are pages, whatever they call
// themselves.
// No catalog gives none; a catalog without a tree is a PDF error, as is a tree deeper than any
// honest one. No document is error 3.
BVArray<PDFObj> GetPDFPages(PDFDoc* doc);
// How many further pages the tree tells of, where some of its kids are not there.
i32 CountLostPDFPages(PDFDoc* doc);
// Sets the counts of a node and of all below it, takes out what has no pages or does not exist, and
// answers how many pages there are.
i32 UpdatePDFPageCount(const PDFObj& node);
// Copies the pages to the end of another document, which must have the same names (error 2). The
// pages of the source lose their parent.
void AppendPDFPages(PDFDoc* source, PDFDoc* target);
// Brings the pages into the order of their ranks, one for each page; else error 7.
void SortPDFPages(PDFDoc* doc, const BVArray<i32>& ranks);
// Some documents show a page several times. Afterwards each place has a page of its own; answers
// whether that is new.
bool SeparatePDFPages(PDFDoc* doc);
// Takes out the pages that the range wants to leave, and answers how many. They stay in the table
// of objects, since something else may refer to them.
i32 RemovePDFPages(PDFDoc* doc, const PDFPageRange& range);
// Bookmarks and links may still lead to a page that was taken out. It would keep its content and,
// by its own links, most other pages; and some viewers show no bookmarks at all when one leads to a
// page that its parent does not know. `pages` are those from before.
void EmptyRemovedPDFPages(const BVArray<PDFObj>& pages, const PDFPageRange& range);

// An entry of the page. Resources, media box, crop box and rotation may come from the tree, and a
// box that is missing is that of the next larger kind. Null when there is nothing.
PDFObj GetPDFPageAttribute(const PDFObj& page, PDFAtom key);
// The media box, as viewers take it: a page without a usable one is US Letter.
PDFRect GetPDFPageSheet(const PDFObj& page);
// How large a unit of the page is, in points: posters may count in larger ones.
double GetPDFPageUnit(PDFDoc* doc, const PDFObj& page);
// How many quarters viewers turn it to the right, 0 to 3.
i32 GetPDFPageTurns(const PDFObj& page);
// Whether an annotation is printed with the page, and not drawn by viewers in their own way.
// Comments of reviewers are not, as they stay comments.
bool IsPDFAnnotationPrinted(PDFDoc* doc, const PDFObj& annotation, bool withComments = false);
// Its annotations, of which any may still turn out to be damaged.
BVArray<PDFObj> GetPDFAnnotations(const PDFObj& page);
// The forms that show an annotation when nobody touches it: one, or one for each state.
BVArray<PDFObj> GetPDFAppearances(const PDFObj& annotation);
// Where its flags cannot be read, it is shown and not printed, as without any.
enum PDFAnnotationFlags : i32 { kPDFHidden = 2, kPDFPrinted = 4 };
i32 GetPDFAnnotationFlags(const PDFObj& annotation);
// The media box, or one that is not set; error 7 without pages.
PDFRect GetPDFFirstPageSize(PDFDoc* doc);
