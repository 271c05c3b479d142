// Seeds: tests/data/filter
#include "fuzz/FuzzFilter.h"

// The parameters keep their defaults, and a refusal ends within FuzzFilter.
void Fuzz(const std::string& data) {
  FuzzFilter(data, "LZWDecode");
}
