// The resources of pages and forms, which pages may inherit from the tree above them, and notes
// that the program keeps on PDF objects while it works. Notes are not saved with a document, unless
// that is asked for.
#pragma once

#include "pdf/object/Obj.h"

// No honest page tree is deeper. Searches upward end here; walks downward raise an error.
inline constexpr i32 kPDFMaxPageTreeDepth = 500;

// The node itself, or the nearest one above it, that has the entry; null when there is none.
// "Resources" that are no dictionary do not count.
PDFObj FindInheritingPDFNode(const PDFObj& node, PDFAtom key);
// The nearest "Resources". Forms have no parent, and only their own ones.
PDFObj GetInheritedResources(const PDFObj& holder);
// The fonts, images and so on, by their names. With `create` a missing dictionary is made, where
// the resources are: other pages that inherit them see it too.
PDFObj GetPDFResourceCategory(const PDFObj& holder, PDFAtom category, bool create);
// A name that the category lacks, whoever has named things in it. It begins so.
PDFAtom FindFreePDFResourceName(const PDFObj& category, const char* prefix);

// Null for what was never noted, and for objects that can hold no notes.
PDFObj GetPrivateValues(const PDFObj& object, PDFAtom key);
void SetPrivateValue(const PDFObj& object, PDFAtom key, const PDFObj& value);
