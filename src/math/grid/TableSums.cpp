#include "math/grid/TableSums.h"

#include <cstring>

namespace {

// A sample as GetNormalized answers it, to the last bit but without its slow division: the digits
// of n / 65535 are those of n again and again, so the first two of them are exact and the rest can
// be rounded. The same goes for n / 255.
template <class Sample>
inline double Normalize(const u8* place) {
  Sample sample;
  std::memcpy(&sample, place, sizeof sample);
  if constexpr (sizeof(Sample) == 8) {
    return sample;
  } else {
    constexpr double kRest = 0x1p-32;
    constexpr double kFirst =
        sizeof(Sample) == 2 ? 0x1p-16 + 0x1p-32 : 0x1p-8 + 0x1p-16 + 0x1p-24 + 0x1p-32;
    constexpr double kFull = static_cast<Sample>(-1);
    return sample * kFirst + sample * (kRest / kFull);
  }
}

// With a fixed number of channels the sums stay in registers.
template <class Sample, i32 kChannels>
void SumFew(const u8* data, i32, i32 count, const i32* points, const double* weights,
            double* values) {
  constexpr i64 kPointSize = sizeof(Sample) * kChannels;
  double sums[kChannels];
  const u8* place = data + points[0] * kPointSize;
  for (i32 c = 0; c < kChannels; ++c) {
    sums[c] = weights[0] * Normalize<Sample>(place + sizeof(Sample) * static_cast<u32>(c));
  }
  for (i32 i = 1; i < count; ++i) {
    if (weights[i] == 0) continue;
    place = data + points[i] * kPointSize;
    for (i32 c = 0; c < kChannels; ++c) {
      sums[c] += weights[i] * Normalize<Sample>(place + sizeof(Sample) * static_cast<u32>(c));
    }
  }
  for (i32 c = 0; c < kChannels; ++c) values[c] = sums[c];
}

template <class Sample>
void SumMany(const u8* data, i32 channels, i32 count, const i32* points, const double* weights,
             double* values) {
  const i64 pointSize = i64{sizeof(Sample)} * channels;
  for (i32 i = 0; i < count; ++i) {
    if (i && weights[i] == 0) continue;
    const u8* place = data + points[i] * pointSize;
    for (i32 c = 0; c < channels; ++c, place += sizeof(Sample)) {
      const double addend = weights[i] * Normalize<Sample>(place);
      values[c] = i ? values[c] + addend : addend;
    }
  }
}

}  // namespace

template <class Sample>
BVTableSums::Function BVTableSums::Choose(i32 channels) {
  switch (channels) {
    case 1:
      return SumFew<Sample, 1>;
    case 3:
      return SumFew<Sample, 3>;
    case 4:
      return SumFew<Sample, 4>;
    default:
      return SumMany<Sample>;
  }
}

BVTableSums::BVTableSums(const BVCLUT& table)
    : data_(table.GetData()), channels_(table.GetChannelCount()) {
  const i64 points = table.GetGridPointCount();
  const i32 bytes = table.GetBytesPerSample();
  if (!data_ || points < 1 || channels_ < 1 || bytes < 1) return;
  if (table.GetDataSize() / (i64{channels_} * bytes) < points) return;
  if (bytes == 1) sum_ = Choose<u8>(channels_);
  if (bytes == 2) sum_ = Choose<u16>(channels_);
  if (bytes == 8) sum_ = Choose<double>(channels_);
}
