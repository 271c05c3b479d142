/*
 * Parses the input as XML, then turns the document into text again.
 */
#include "base/core/String.h"
#include "base/io/TinyXMLWriter.h"
#include "fuzz/Fuzz.h"

void Fuzz(const std::string& data) {
  BVTinyXMLWriter document;
  document.Parse(BVString(data.data(), static_cast<i32>(data.size())));
  document.ToString();
}
