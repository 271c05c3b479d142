// Files of charts whose formats only higher folders know, such as profiles and pictures. One object
// for each, at namespace scope beside the functions that it names, makes them known as soon as the
// library is loaded.
#pragma once

#include <initializer_list>

#include "base/core/Types.h"

class BVColorChart;
class BVFileSpec;
class BVString;

class ChartFormat {
 public:
  using Load = void (*)(BVColorChart& chart, const BVFileSpec& file);  // into a new chart
  using Save = void (*)(const BVColorChart& chart, const BVFileSpec& file);
  using GetCxF = BVString (*)(const BVFileSpec& file);  // the CxF document in such a file

  // Each function may be null. The kinds are those of BVFileSpec.
  ChartFormat(std::initializer_list<u32> kinds, Load load, Save save, GetCxF getCxF = nullptr);
  ChartFormat(const ChartFormat&) = delete;
  ChartFormat& operator=(const ChartFormat&) = delete;

  static const ChartFormat* Find(u32 kind);  // null for a kind that nobody made known

  const Load load;
  const Save save;
  const GetCxF getCxF;

 private:
  static constexpr i32 kMostKinds = 10;

  u32 kinds_[kMostKinds] = {};
  const ChartFormat* const next_;
};
