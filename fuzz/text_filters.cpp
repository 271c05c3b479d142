/*
 * Runs the same input through three PDF stream filters in turn.
 */
#include "fuzz/FuzzFilter.h"

void Fuzz(const std::string& data) {
  for (const char* name : {"ASCIIHexDecode", "ASCII85Decode", "RunLengthDecode"}) {
    FuzzFilter(data, name);
  }
}
