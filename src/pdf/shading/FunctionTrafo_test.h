// Functions and shadings for tests, from their PDF syntax.
#pragma once

#include <string>

#include "pdf/object/Doc.h"

inline PDFObj MakeValue(PDFDoc& doc, const std::string& syntax) {
  return doc.ParseString(BVString(syntax.c_str()));
}

inline PDFObj MakeStream(PDFDoc& doc, const std::string& dictionary, const std::string& data) {
  PDFStreamData source;
  source.source = BVNew<BVBuffer>(data.data(), data.size());
  return doc.NewStream(true, source, MakeValue(doc, dictionary));
}
