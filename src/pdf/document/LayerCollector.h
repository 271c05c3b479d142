// Layers that a conversion adds to a document for marks of its own, so that viewers can show and
// hide them. One for each name, however many pages use it.
#pragma once

#include "base/core/Dictionary.h"
#include "pdf/object/Doc.h"

class PDFLayerCollector {
 public:
  // The layers of another document are forgotten. Null stands for no document.
  void SetDocument(PDFDoc* doc);

  // What the "Properties" of a page name. The atom tells layers apart, the text is for people.
  PDFObj GetLayer(PDFAtom name, const BVString& text);
  // Lists the layers in the catalog, behind those that the document has. Without any, nothing
  // changes.
  void WriteProperties();

 private:
  PDFDoc* NeedDocument(i32 line) const;

  BVPtr<PDFDoc> doc_;
  BVDictionary<PDFObj, PDFAtom> layers_;
};
