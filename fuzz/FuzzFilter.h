// Reads what a chain of one PDF filter makes of the data, up to a size that no real image of a few
// kilobytes needs. Data that do not fit the filter are fine.
#pragma once

#include "base/core/Error.h"
#include "base/io/ReadAll.h"
#include "base/io/Stream.h"
#include "base/settings/GlobalSettings.h"
#include "fuzz/Fuzz.h"
#include "pdf/filter/FilterChain.h"
#include "pdf/object/Limits.h"

inline void FuzzFilter(const std::string& data, const char* name,
                       const PDFDecodeParameters& parameters = {}) {
  [[maybe_unused]] static const bool limited = [] {
    BVGlobalSettings::SetDouble(kPDFMaxCodecMemory.option, 64 << 20);
    return true;
  }();
  auto file = BVNew<BVBuffer>(data.data(), data.size());
  BVBuffer decoded;
  try {
    ReadAll(NewPDFDecodeChain(file, {{name, parameters}}, false, true).Get(), decoded, 16 << 20);
  } catch (const BVError&) {
  }
}
