// Pages as form XObjects, which other pages can paint. A form has the resources and the media box
// of its page, whether these are its own or inherited.
#pragma once

#include "pdf/document/PageContents.h"

// A reference to the new form in the target. The contents of the page become one stream.
PDFObj MakePDFPageForm(PDFDoc* source, const PDFObj& page, PDFDoc* target);
// Paints a page over what another one shows. The prefix may hold operators such as a matrix that
// puts it in its place. An empty page paints nothing. The documents must have the same names (error
// 2).
void MergePDFPageAsForm(PDFDoc* source, const PDFObj& page, PDFDoc* target,
                        const PDFObj& targetPage, const BVString& prefix = BVString());
// Moves what a page draws into a form and has the page paint that, if wanted on a white ground of
// the size of the page. Answers the form, or null for a blank page, which stays.
PDFObj WrapPDFPageInForm(PDFDoc* doc, const PDFObj& page, bool isOnWhite = true,
                         const PDFDamageHandler& onDamage = nullptr);
