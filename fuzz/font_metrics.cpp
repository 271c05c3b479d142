/*
 * Parses data that begin with "<" as TTX and all others as AFM, then measures the same text in
 * that font.
 */
#include "fuzz/Fuzz.h"
#include "report/FontMetric.h"

void Fuzz(const std::string& data) {
  const BVString text(data.data(), static_cast<i32>(data.size()));
  BVFontMetric font("Fuzz");
  if (data.starts_with("<")) {
    font.ParseTTX(text);
  } else {
    font.ParseAFM(text);
  }
  font.GetTextWidth(text);
}
