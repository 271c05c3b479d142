#include "chart/format/FormatRegistry.h"

#include <algorithm>

namespace {

// Complete before anybody reads it: it grows only while the library is being loaded.
constinit const ChartFormat* lastMade = nullptr;

}  // namespace

ChartFormat::ChartFormat(std::initializer_list<u32> kinds, Load loadFile, Save saveFile,
                         GetCxF getText)
    : load(loadFile), save(saveFile), getCxF(getText), next_(lastMade) {
  std::copy_n(kinds.begin(), std::min<size_t>(kinds.size(), kMostKinds), kinds_);
  lastMade = this;
}

const ChartFormat* ChartFormat::Find(u32 kind) {
  const ChartFormat* format = kind ? lastMade : nullptr;
  while (format && std::find(format->kinds_, format->kinds_ + kMostKinds, kind) ==
                       format->kinds_ + kMostKinds) {
    format = format->next_;
  }
  return format;
}
