// Encrypted documents open, but stay unreadable: there is no security handler yet.
#include "base/io/Filter.h"
#include "pdf/object/Doc.h"

void PDFDoc::InitSecurity() {
  encrypted_ = !encrypt_.IsNull();
}

void PDFDoc::DecryptObject(const PDFObj&, u32, u32) {}

BVPtr<BVFilter> PDFDoc::NewCryptFilter(u32, u32, const PDFObj*, bool) {
  return nullptr;
}
