// Gradients of a document are often the same, and so are the functions that a conversion makes for
// them. Each is kept once. One document, one thread.
#pragma once

#include <array>
#include <map>

#include "pdf/object/Doc.h"

class PDFSharedFunctions {
 public:
  // An equal function that came before, or this one. An array of functions gets shared ones.
  PDFObj Share(const PDFObj& function);

 private:
  std::map<std::array<u8, 16>, PDFObj> functions_;  // by digests of all that they hold
};
