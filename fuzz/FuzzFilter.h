// Reads what a chain of one PDF filter makes of the data, up to a size that no real image of a few
// kilobytes needs.
#pragma once

#include "base/io/ReadAll.h"
#include "base/io/Stream.h"
#include "fuzz/Fuzz.h"
#include "pdf/filter/FilterChain.h"

inline void FuzzFilter(const std::string& data, const char* name,
                       const PDFDecodeParameters& parameters = {}) {
  BVBuffer decoded;
  ReadAll(NewPDFDecodeChain(BVNew<BVBuffer>(data.data(), data.size()), {{name, parameters}}, false,
                            true)
              .Get(),
          decoded, 16 << 20);
}
