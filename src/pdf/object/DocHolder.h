// Whoever writes a PDF works on a document that it was given, or on a new one.
#pragma once

#include "pdf/object/Doc.h"

class PDFDocHolder {
 public:
  // Keeps the document, or makes a new one of version 1.4 when it is null.
  explicit PDFDocHolder(PDFDoc* doc, bool adopt = false)
      : doc_(doc ? BVPtr<PDFDoc>(doc, adopt) : BVNew<PDFDoc>()), isGiven_(doc != nullptr) {
    if (!isGiven_) doc_->SetVersion("1.4");
  }

  PDFDoc* GetDoc() const { return doc_.Get(); }
  bool IsGiven() const { return isGiven_; }

 private:
  BVPtr<PDFDoc> doc_;
  bool isGiven_;
};
