/*
 * Adds up weighted grid point samples directly from the bytes of a table. The constructor checks
 * that the table holds as many bytes as its layout asks for, then picks one function by sample
 * width and channel count, which Sum calls through a pointer. Three and four channels are summed
 * in SSE2 registers, other counts in a plain loop. When the check fails or the width is not 1, 2
 * or 8 bytes, the pointer stays null and IsComplete answers false.
 */
#include "math/grid/TableSums.h"

#include <cstring>
#include <emmintrin.h>

namespace {

// Samples as GetNormalized answers them, to the last bit but without its slow division: the digits
// of n / 65535 are those of n again and again, so the first of them are exact and the rest can be
// rounded. The same goes for n / 255.
template <class Sample>
struct Scale {
  // A sample times this needs at most 33 bits, so a double holds it exactly. For the byte 255 it
  // gives 1 - 2^-32, and kRest adds the missing 2^-32.
  static constexpr double kFirst =
      sizeof(Sample) == 2 ? 0x1p-16 + 0x1p-32 : 0x1p-8 + 0x1p-16 + 0x1p-24 + 0x1p-32;
  static constexpr double kRest = 0x1p-32 / static_cast<Sample>(-1);
};

template <class Sample>
inline double Normalize(const u8* place) {
  Sample sample;
  // Copied because a sample in a byte buffer need not be aligned.
  std::memcpy(&sample, place, sizeof sample);
  if constexpr (sizeof(Sample) == 8) return sample;
  return sample * Scale<Sample>::kFirst + sample * Scale<Sample>::kRest;
}

// Four numbers side by side.
struct Four {
  __m128d a, b;
};

// The samples of a point with three or four channels; not a byte more is read.
template <class Sample, i32 kChannels>
inline Four Normalize(const u8* place) {
  static_assert(kChannels == 3 || kChannels == 4);
  if constexpr (sizeof(Sample) == 8) {
    const double* values = reinterpret_cast<const double*>(place);
    return {_mm_loadu_pd(values),
            kChannels == 4 ? _mm_loadu_pd(values + 2) : _mm_load_sd(values + 2)};
  } else {
    // Starts at zero so that with three channels the unused fourth place counts as 0.
    u64 bits = 0;
    std::memcpy(&bits, place, 2 * sizeof(Sample));
    if constexpr (kChannels == 4) {
      std::memcpy(&bits, place, 4 * sizeof(Sample));
    } else {
      Sample last;
      std::memcpy(&last, place + 2 * sizeof(Sample), sizeof last);
      // The third sample goes above the first two: bytes 1, 2, 3 become 0x030201.
      bits |= u64{last} << (16 * sizeof(Sample));
    }
    __m128i samples = _mm_cvtsi64_si128(static_cast<i64>(bits));
    if constexpr (sizeof(Sample) == 1) samples = _mm_unpacklo_epi8(samples, _mm_setzero_si128());
    // Widening with zeros keeps large samples positive in the signed conversion below.
    samples = _mm_unpacklo_epi16(samples, _mm_setzero_si128());
    const __m128d first = _mm_set1_pd(Scale<Sample>::kFirst);
    const __m128d rest = _mm_set1_pd(Scale<Sample>::kRest);
    const __m128d a = _mm_cvtepi32_pd(samples);
    // The conversion takes only the lower two integers, so the upper two are moved down first.
    const __m128d b = _mm_cvtepi32_pd(_mm_unpackhi_epi64(samples, samples));
    return {_mm_add_pd(_mm_mul_pd(a, first), _mm_mul_pd(a, rest)),
            _mm_add_pd(_mm_mul_pd(b, first), _mm_mul_pd(b, rest))};
  }
}

// Colours: the sums stay in registers.
template <class Sample, i32 kChannels>
void SumFew(const u8* data, i32, i32 count, const i32* points, const double* weights,
            double* values) {
  constexpr i64 kPointSize = sizeof(Sample) * kChannels;
  // The first point starts the sums whatever its weight, so count must be at least 1.
  const Four first = Normalize<Sample, kChannels>(data + points[0] * kPointSize);
  __m128d weight = _mm_set1_pd(weights[0]);
  Four sums = {_mm_mul_pd(weight, first.a), _mm_mul_pd(weight, first.b)};
  for (i32 i = 1; i < count; ++i) {
    if (weights[i] == 0) continue;
    const Four next = Normalize<Sample, kChannels>(data + points[i] * kPointSize);
    weight = _mm_set1_pd(weights[i]);
    sums.a = _mm_add_pd(sums.a, _mm_mul_pd(weight, next.a));
    sums.b = _mm_add_pd(sums.b, _mm_mul_pd(weight, next.b));
  }
  _mm_storeu_pd(values, sums.a);
  if constexpr (kChannels == 4) _mm_storeu_pd(values + 2, sums.b);
  // Stores a single double, as values may have room for just three.
  if constexpr (kChannels == 3) _mm_store_sd(values + 2, sums.b);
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
      // The first point overwrites, so the caller need not clear values.
      values[c] = i ? values[c] + addend : addend;
    }
  }
}

}  // namespace

template <class Sample>
BVTableSums::Function BVTableSums::Choose(i32 channels) {
  switch (channels) {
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
  i64 size = table.GetGridPointCount();
  const i32 bytes = table.GetBytesPerSample();
  if (!data_ || size < 1 || channels_ < 1 || bytes < 1) return;
  // From here size is in bytes. The points are multiplied with an overflow check, as a wrapped
  // product could look small enough to pass the next test.
  if (__builtin_mul_overflow(size, i64{channels_} * bytes, &size)) return;
  if (size > table.GetDataSize()) return;
  if (bytes == 1) sum_ = Choose<u8>(channels_);
  if (bytes == 2) sum_ = Choose<u16>(channels_);
  if (bytes == 8) sum_ = Choose<double>(channels_);
}
