// Pixels go through in blocks that stay in the cache, each in three steps: samples become places in
// the grid, eight pixels at a time become corners and weights and then sums, and these become
// samples again. Sums have 32 bits, so that the results are exactly those of the plain loops.
#include "color/table/LinkLoops_avx2.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <immintrin.h>

namespace {

constexpr i32 kBlock = 64;  // the fastest of those tried
constexpr i32 kLength = BVLinkTable::kCurveLength;

struct Block {
  alignas(32) u16 places[4][kBlock];
  // Nodes and weights of 16 pixels stand as the even ones, then the odd ones.
  //
  // The first three corners of each pixel, in bytes from the first node; the fourth lies
  // `farCorner` behind the first.
  alignas(32) u32 nodes[3][kBlock];
  // Weights of 16 bits in pairs. With three inputs there are two pairs, for two corners each, with
  // four inputs there is one for each corner: below and above in the fourth channel.
  alignas(32) u32 weights[4][kBlock];
  // The outputs of a pixel, filled up to a multiple of four.
  alignas(32) u16 values[kBlock * BVLinkTable::kMaxOutputs];
};

// ---- From samples to places in the grid

// What the identity makes of a value of 16 bits when it is a curve: it goes through 12 bits, see
// BVLinkTable::GetCurveInput. `shift` is 0 when the values have 12 bits already.
void ApplyPlainCurve(u16* values, i32 count, i32 shift) {
  for (i32 i = 0; i < count; i += 16) {
    __m256i* place = reinterpret_cast<__m256i*>(values + i);
    const __m256i x = _mm256_srl_epi16(_mm256_load_si256(place), _mm_cvtsi32_si128(shift));
    // 3841 / 2^20 is 1 / 273, and that exact for 12 bits.
    const __m256i part = _mm256_srli_epi16(_mm256_mulhi_epu16(x, _mm256_set1_epi16(3841)), 4);
    _mm256_store_si256(place, _mm256_add_epi16(_mm256_slli_epi16(x, 4), part));
  }
}

// For each channel and each 16 bytes of eight pixels, the bytes that belong to the channel. A
// sample of 8 bits counts twice, which makes 16 of them.
template <class Sample, i32 kStep>
struct ChannelBytes {
  static constexpr i32 kLoads = sizeof(Sample) == 1 ? 2 : kStep;
  static constexpr i32 GetStart(i32 load) {
    return sizeof(Sample) == 1 ? load * (8 * kStep - 16) : load * 16;
  }

  constexpr ChannelBytes() {
    for (i32 c = 0; c < 4; ++c) {
      for (i32 i = 0; i < 16; ++i) {
        const i32 sample = i / 2 * kStep + c;
        const i32 from = sizeof(Sample) == 1 ? sample : 2 * sample + i % 2;
        bool isFound = false;
        for (i32 load = 0; load < kLoads; ++load) {
          const i32 place = from - GetStart(load);
          const bool isHere = !isFound && place >= 0 && place < 16;
          bytes[c][load][i] = static_cast<u8>(isHere ? place : 0x80);
          isFound |= isHere;
        }
      }
    }
  }

  alignas(16) u8 bytes[4][4][16] = {};
};

template <class Sample, i32 kStep>
void ReadPacked(i32 inputs, const Sample* src, i32 count, Block& block) {
  using Bytes = ChannelBytes<Sample, kStep>;
  static constexpr Bytes kBytes;
  for (i32 i = 0; i < count; i += 8, src += 8 * kStep) {
    __m128i loads[Bytes::kLoads];
    for (i32 k = 0; k < Bytes::kLoads; ++k) {
      const u8* from = reinterpret_cast<const u8*>(src) + Bytes::GetStart(k);
      loads[k] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
    }
    for (i32 c = 0; c < inputs; ++c) {
      __m128i x = _mm_setzero_si128();
      for (i32 k = 0; k < Bytes::kLoads; ++k) {
        const __m128i* mask = reinterpret_cast<const __m128i*>(kBytes.bytes[c][k]);
        x = _mm_or_si128(x, _mm_shuffle_epi8(loads[k], _mm_load_si128(mask)));
      }
      _mm_store_si128(reinterpret_cast<__m128i*>(block.places[c] + i), x);
    }
  }
}

inline u16 LookUp(const u16* values, u8 sample) {
  return values[sample];
}
inline u16 LookUp(const u16* curve, u16 sample) {
  return curve ? curve[sample >> 4] : sample;
}

template <i32 kInputs, class Sample>
void ReadSamples(const u16* curves, const Sample* const* src, const i32* steps, i32 first,
                 i32 count, Block& block) {
  constexpr i32 kEntries = sizeof(Sample) == 1 ? 256 : kLength;
  const Sample* from[kInputs];
  const u16* curve[kInputs];
  for (i32 c = 0; c < kInputs; ++c) {
    from[c] = src[c];
    curve[c] = curves ? curves + c * kEntries : nullptr;
  }
  if (std::count(steps, steps + kInputs, steps[0]) == kInputs) {
    const i64 step = steps[0];
    for (i64 i = first, at = first * step; i < count; ++i, at += step) {
      for (i32 c = 0; c < kInputs; ++c) block.places[c][i] = LookUp(curve[c], from[c][at]);
    }
    return;
  }
  for (i32 c = 0; c < kInputs; ++c) {
    const i64 step = steps[c];
    for (i64 i = first; i < count; ++i) block.places[c][i] = LookUp(curve[c], from[c][i * step]);
  }
}

const u16* GetInputCurves(const BVLinkTable& table, u8) {
  return table.inputTables8.GetData();
}
const u16* GetInputCurves(const BVLinkTable& table, u16) {
  return table.inputCurvesActive ? table.inputCurves.GetData() : nullptr;
}

template <i32 kInputs, class Sample>
void ReadBlock(const BVLinkTable& table, const Sample* const* src, const i32* steps, i32 count,
               Block& block) {
  const bool isPlain = sizeof(Sample) == 1       ? table.plainCurves & BVLinkTable::kInput8
                       : table.inputCurvesActive ? table.plainCurves & BVLinkTable::kInput16
                                                 : true;
  bool isPacked = isPlain && (steps[0] == 3 || steps[0] == 4) && kInputs <= steps[0];
  for (i32 c = 1; c < kInputs; ++c) isPacked &= src[c] == src[0] + c && steps[c] == steps[0];
  i32 done = 0;
  if (isPacked) {
    done = count & ~7;
    if (steps[0] == 3) {
      ReadPacked<Sample, 3>(kInputs, src[0], done, block);
    } else {
      ReadPacked<Sample, 4>(kInputs, src[0], done, block);
    }
    if (sizeof(Sample) == 2 && table.inputCurvesActive) {
      for (i32 c = 0; c < kInputs; ++c) ApplyPlainCurve(block.places[c], done, 4);
    }
  }
  ReadSamples<kInputs>(GetInputCurves(table, Sample()), src, steps, done, count, block);
}

// ---- From places to sums

// What the loop over pixels needs, in registers as far as they reach.
struct Grid {
  Grid(const BVLinkTable& table, const BVGridSteps& steps, i32 shiftBy)
      : nodes(reinterpret_cast<const u8*>(table.nodes.GetData())),
        outputs(table.outputs),
        nodeSize(table.outputs * 2) {
    const i32 bits = std::bit_width(steps.cell) - 1;
    cell = _mm256_set1_epi32(static_cast<i32>(steps.cell));
    cellBits = _mm_cvtsi32_si128(bits);
    lastCell = _mm256_set1_epi32(static_cast<i32>(steps.lastCell));
    cellPart = _mm256_set1_ps(1.0f / static_cast<float>(steps.cell));
    // Exact for 0 to 65535 times the cell, as that has less than 15 bits.
    multiplier = _mm256_set1_epi64x(((i64{1} << (31 + bits)) + steps.cell - 1) / steps.cell);
    multiplierBits = _mm_cvtsi32_si128(31 + bits);
    alignas(32) i32 sizes[8] = {};
    for (i32 c = 0; c < table.inputs; ++c) sizes[c] = table.strides[c] * nodeSize;
    strides = _mm256_load_si256(reinterpret_cast<const __m256i*>(sizes));
    points = _mm256_set1_epi32(table.gridPoints);
    placeBits = _mm_cvtsi32_si128(bits + 16);
    fractionMask = _mm256_set1_epi32(static_cast<i32>((steps.cell - 1) << 16));
    alignas(32) u8 bytes[32];
    for (i32 i = 0; i < 32; ++i) {
      const i32 output = i % 16 / 4, isUpper = i / 2 % 2;
      bytes[i] = static_cast<u8>((2 * output + isUpper * nodeSize + i % 2) & 15);
    }
    pairBytes = _mm256_load_si256(reinterpret_cast<const __m256i*>(bytes));
    size = _mm256_set1_epi32(nodeSize);
    farCorner = sizes[0] + sizes[1] + sizes[2];
    bias = _mm256_set1_epi32(static_cast<i32>(steps.cell << 15));
    valueBits = _mm_cvtsi32_si128(bits + shiftBy);
    extraBits = _mm_cvtsi32_si128(shiftBy);
  }

  const u8* nodes;
  i32 outputs, nodeSize, farCorner;
  __m256i cell, lastCell, multiplier, strides, points, size, bias, fractionMask, pairBytes;
  __m256 cellPart;
  __m128i cellBits, placeBits, multiplierBits, valueBits, extraBits;
};

template <bool kPow2>
__m256i DivideByCell(const Grid& grid, __m256i x) {
  if constexpr (kPow2) return _mm256_srl_epi32(x, grid.cellBits);
  const __m256i even = _mm256_srl_epi64(_mm256_mul_epu32(x, grid.multiplier), grid.multiplierBits);
  const __m256i odd = _mm256_srl_epi64(_mm256_mul_epu32(_mm256_srli_epi64(x, 32), grid.multiplier),
                                       grid.multiplierBits);
  return _mm256_or_si256(even, _mm256_slli_epi64(odd, 32));
}

inline __m256i UpperHalves(__m256i x) {
  return _mm256_and_si256(x, _mm256_set1_epi32(-65536));
}

// Takes places and answers fractions, both in the upper half of each word, and adds the index of
// the cell to the number of the node so far.
template <bool kPow2>
__m256i FindCell(const Grid& grid, __m256i place, __m256i& node) {
  __m256i index, fraction;
  if constexpr (kPow2) {
    index = _mm256_srl_epi32(place, grid.placeBits);
    // The last value counts as the one behind it.
    const __m256i isLast = _mm256_cmpeq_epi32(place, _mm256_set1_epi32(-65536));
    fraction = _mm256_add_epi32(_mm256_and_si256(place, grid.fractionMask),
                                _mm256_and_si256(isLast, _mm256_set1_epi32(65536)));
  } else {
    const __m256i x = _mm256_srli_epi32(place, 16);
    const __m256 middle = _mm256_add_ps(_mm256_cvtepi32_ps(x), _mm256_set1_ps(0.5f));
    index = _mm256_cvttps_epi32(_mm256_mul_ps(middle, grid.cellPart));
    index = _mm256_min_epi32(index, grid.lastCell);
    fraction = _mm256_slli_epi32(_mm256_sub_epi32(x, _mm256_madd_epi16(index, grid.cell)), 16);
  }
  node = _mm256_add_epi32(_mm256_mullo_epi32(node, grid.points), index);
  return fraction;
}

inline void SortTwo(__m256i& high, __m256i& low) {
  const __m256i larger = _mm256_max_epi32(high, low);
  low = _mm256_min_epi32(high, low);
  high = larger;
}

inline void Store(u32* to, __m256i x) {
  _mm256_store_si256(reinterpret_cast<__m256i*>(to), x);
}

// Eight pixels, with a place in the upper half of each word.
template <i32 kInputs, bool kPow2>
[[gnu::always_inline]] inline void FindCorners(const Grid& grid, const __m256i* places, i32 i,
                                               Block& block) {
  __m256i node = _mm256_setzero_si256();
  // The channel stands in the lower half, so that sorting carries both.
  __m256i a = FindCell<kPow2>(grid, places[0], node);
  __m256i b = FindCell<kPow2>(grid, places[1], node);
  __m256i c = FindCell<kPow2>(grid, places[2], node);
  b = _mm256_or_si256(b, _mm256_set1_epi32(1));
  c = _mm256_or_si256(c, _mm256_set1_epi32(2));
  __m256i slice = _mm256_setzero_si256();
  if constexpr (kInputs == 4) {
    slice = _mm256_srli_epi32(FindCell<kPow2>(grid, places[3], node), 16);
  }
  SortTwo(a, b);
  SortTwo(b, c);
  SortTwo(a, b);

  node = _mm256_mullo_epi32(node, grid.size);
  Store(block.nodes[0] + i, node);
  node = _mm256_add_epi32(node, _mm256_permutevar8x32_epi32(grid.strides, a));
  Store(block.nodes[1] + i, node);
  node = _mm256_add_epi32(node, _mm256_permutevar8x32_epi32(grid.strides, b));
  Store(block.nodes[2] + i, node);

  a = UpperHalves(a);
  b = UpperHalves(b);
  c = UpperHalves(c);
  const __m256i first = _mm256_sub_epi32(_mm256_slli_epi32(grid.cell, 16), a);
  const __m256i weights[] = {first, _mm256_sub_epi32(a, b), _mm256_sub_epi32(b, c), c};
  if constexpr (kInputs == 3) {
    for (i32 k = 0; k < 2; ++k) {
      const __m256i low = _mm256_srli_epi32(weights[2 * k], 16);
      Store(block.weights[k] + i, _mm256_or_si256(low, weights[2 * k + 1]));
    }
  } else {
    for (i32 k = 0; k < 4; ++k) {
      const __m256i weight = _mm256_srli_epi32(weights[k], 16);
      const __m256i above = DivideByCell<kPow2>(grid, _mm256_madd_epi16(weight, slice));
      const __m256i below = _mm256_sub_epi32(weight, above);
      Store(block.weights[k] + i, _mm256_or_si256(below, _mm256_slli_epi32(above, 16)));
    }
  }
}

template <i32 kInputs, bool kPow2>
void FindAllCorners(const Grid& shared, i32 count, Block& block) {
  const Grid grid = shared;  // no store can change it, so that it stays in registers
  for (i32 i = 0; i < count; i += 16) {
    __m256i even[kInputs], odd[kInputs];
    for (i32 c = 0; c < kInputs; ++c) {
      const __m256i x = _mm256_load_si256(reinterpret_cast<const __m256i*>(block.places[c] + i));
      even[c] = _mm256_slli_epi32(x, 16);
      odd[c] = UpperHalves(x);
    }
    FindCorners<kInputs, kPow2>(grid, even, i, block);
    FindCorners<kInputs, kPow2>(grid, odd, i + 8, block);
  }
}

// Four outputs of two nodes, in pairs. More are not read: they may lie in another cache line.
inline __m128i LoadPair(const u8* a, const u8* b) {
  return _mm_unpacklo_epi16(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(a)),
                            _mm_loadl_epi64(reinterpret_cast<const __m128i*>(b)));
}
inline __m256i Join(__m128i a, __m128i b) {
  return _mm256_inserti128_si256(_mm256_castsi128_si256(a), b, 1);
}
inline __m128i Load(const u8* node) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(node));
}

// Four outputs of two pixels, i + kPlace and i + kPlace + 4. With up to four outputs in all, a node
// and the next one in the fourth channel are read at once.
template <i32 kInputs, bool kNarrow, i32 kPlace>
[[gnu::always_inline]] inline __m256i Sum(const Grid& grid, const Block& block, i32 i,
                                          const u8* nodes) {
  // Factors are signed, so the nodes are taken less 32768, which the bias makes good.
  const auto sumPairs = [&](__m256i pairs, i32 corner) {
    const __m256i weights =
        _mm256_load_si256(reinterpret_cast<const __m256i*>(block.weights[corner] + i));
    return _mm256_madd_epi16(_mm256_xor_si256(pairs, _mm256_set1_epi16(-32768)),
                             _mm256_shuffle_epi32(weights, kPlace * 0x55));
  };
  const u8* farNodes = nodes + grid.farCorner;
  const u32 *first = block.nodes[0] + i + kPlace, *second = block.nodes[1] + i + kPlace,
            *third = block.nodes[2] + i + kPlace;
  const u64 a0 = first[0], a1 = second[0], a2 = third[0];
  const u64 b0 = first[4], b1 = second[4], b2 = third[4];
  if constexpr (kInputs == 3) {
    const __m256i near = Join(LoadPair(nodes + a0, nodes + a1), LoadPair(nodes + b0, nodes + b1));
    const __m256i far =
        Join(LoadPair(nodes + a2, farNodes + a0), LoadPair(nodes + b2, farNodes + b0));
    return _mm256_add_epi32(_mm256_add_epi32(sumPairs(near, 0), grid.bias), sumPairs(far, 1));
  } else {
    const auto sum = [&](const u8* a, const u8* b, i32 corner) {
      const i32 up = grid.nodeSize;
      return sumPairs(kNarrow ? _mm256_shuffle_epi8(Join(Load(a), Load(b)), grid.pairBytes)
                              : Join(LoadPair(a, a + up), LoadPair(b, b + up)),
                      corner);
    };
    return _mm256_add_epi32(
        _mm256_add_epi32(_mm256_add_epi32(sum(nodes + a0, nodes + b0, 0), grid.bias),
                         sum(nodes + a1, nodes + b1, 1)),
        _mm256_add_epi32(sum(nodes + a2, nodes + b2, 2), sum(farNodes + a0, farNodes + b0, 3)));
  }
}

template <bool kPow2>
__m256i ToValues(const Grid& grid, __m256i sums) {
  if constexpr (kPow2) return _mm256_srl_epi32(sums, grid.valueBits);
  return _mm256_srl_epi32(DivideByCell<false>(grid, sums), grid.extraBits);
}

// Four outputs of the pixels 2 * kPlace and the next one, and of those eight further on.
template <i32 kInputs, bool kPow2, bool kNarrow, i32 kPlace>
[[gnu::always_inline]] inline void SumFour(const Grid& grid, const Block& block, i32 i,
                                           const u8* nodes, u16* values, i64 pixelSize) {
  const __m256i even = Sum<kInputs, kNarrow, kPlace>(grid, block, i, nodes);
  const __m256i odd = Sum<kInputs, kNarrow, kPlace>(grid, block, i + 8, nodes);
  const __m256i both = _mm256_packus_epi32(ToValues<kPow2>(grid, even), ToValues<kPow2>(grid, odd));
  const __m128i near = _mm256_castsi256_si128(both), far = _mm256_extracti128_si256(both, 1);
  u16* to = values + 2 * kPlace * pixelSize;
  if constexpr (kNarrow) {
    _mm_store_si128(reinterpret_cast<__m128i*>(to), near);
    _mm_store_si128(reinterpret_cast<__m128i*>(to + 8 * pixelSize), far);
  } else {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to), near);
    _mm_storeh_pd(reinterpret_cast<double*>(to + pixelSize), _mm_castsi128_pd(near));
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to + 8 * pixelSize), far);
    _mm_storeh_pd(reinterpret_cast<double*>(to + 9 * pixelSize), _mm_castsi128_pd(far));
  }
}

// The pointer moves on by itself on purpose: GCC 12 dropped a call of this function whose stores
// were counted from the beginning.
template <i32 kInputs, bool kPow2, bool kNarrow>
void SumOutputs(const Grid& shared, i32 count, Block& block) {
  const Grid grid = shared;
  const i64 pixelSize = kNarrow ? 4 : (grid.outputs + 3) & ~3;
  u16* values = block.values;
  for (i32 i = 0; i < count; i += 16, values += 16 * pixelSize) {
    for (i64 j = 0; j < pixelSize; j += 4) {
      const u8* nodes = grid.nodes + 2 * j;
      SumFour<kInputs, kPow2, kNarrow, 0>(grid, block, i, nodes, values + j, pixelSize);
      SumFour<kInputs, kPow2, kNarrow, 1>(grid, block, i, nodes, values + j, pixelSize);
      SumFour<kInputs, kPow2, kNarrow, 2>(grid, block, i, nodes, values + j, pixelSize);
      SumFour<kInputs, kPow2, kNarrow, 3>(grid, block, i, nodes, values + j, pixelSize);
    }
  }
}

template <i32 kInputs, bool kPow2>
void SumBlock(const Grid& grid, i32 count, Block& block) {
  FindAllCorners<kInputs, kPow2>(grid, count, block);
  if (grid.outputs <= 4) {
    SumOutputs<kInputs, kPow2, true>(grid, count, block);
  } else {
    SumOutputs<kInputs, kPow2, false>(grid, count, block);
  }
}

// ---- From values to samples

const u8* GetOutputCurves(const BVLinkTable& table, u8) {
  const bool isPlain = !table.outputCurvesActive || table.plainCurves & BVLinkTable::kOutput8;
  return isPlain ? nullptr : table.outputTables8.GetData();
}
const u16* GetOutputCurves(const BVLinkTable& table, u16) {
  const bool isPlain = !table.outputCurvesActive || table.plainCurves & BVLinkTable::kOutput16;
  return isPlain ? nullptr : table.outputCurves.GetData();
}

// How far the values are shifted before they are written: to samples, or to entries of the curves.
i32 GetValueShift(const BVLinkTable& table, u8) {
  return GetOutputCurves(table, u8()) ? 4 : 8;
}
i32 GetValueShift(const BVLinkTable& table, u16) {
  return table.outputCurvesActive ? 4 : 0;
}

// Values that are samples already become those of the given depth, in place.
const u16* ToSamples(u16* values, i32, u16) {
  return values;
}
const u8* ToSamples(u16* values, i32 count, u8) {
  u8* samples = reinterpret_cast<u8*>(values);
  for (i32 i = 0; i < count; i += 16) {
    const __m128i* x = reinterpret_cast<const __m128i*>(values + i);
    const __m128i packed = _mm_packus_epi16(_mm_load_si128(x), _mm_load_si128(x + 1));
    _mm_store_si128(reinterpret_cast<__m128i*>(samples + i), packed);
  }
  return samples;
}

// Pixels of `pixelSize` samples become pixels of `outputs` samples, one after the other.
template <class Sample>
void CopyPacked(const Sample* samples, i32 pixelSize, i32 count, i32 outputs, Sample* dst) {
  if (outputs == pixelSize) {
    std::memcpy(dst, samples, static_cast<u32>(count * outputs) * sizeof(Sample));
    return;
  }
  // What is written beyond a pixel is overwritten by the next ones.
  Sample* const end = dst + count * outputs;
  for (; end - dst >= pixelSize; samples += pixelSize, dst += outputs) {
    for (i32 j = 0; j < pixelSize; j += 4) std::memcpy(dst + j, samples + j, 4 * sizeof(Sample));
  }
  for (; dst < end; samples += pixelSize, dst += outputs) std::copy_n(samples, outputs, dst);
}

template <class Sample>
void WriteFourCurved(const Sample* curves, const u16* value, i32 count, Sample* const* dst,
                     i64 step) {
  Sample *a = dst[0], *b = dst[1], *c = dst[2], *d = dst[3];
  for (i64 i = 0, at = 0; i < count; ++i, at += step, value += 4) {
    a[at] = curves[value[0]];
    b[at] = curves[value[1] + kLength];
    c[at] = curves[value[2] + 2 * kLength];
    d[at] = curves[value[3] + 3 * kLength];
  }
}

template <class Sample>
void WriteBlock(const BVLinkTable& table, i32 count, Sample* const* dst, const i32* steps,
                Block& block) {
  const i32 outputs = table.outputs, pixelSize = (outputs + 3) & ~3;
  const Sample* curves = GetOutputCurves(table, Sample());
  if (sizeof(Sample) == 2 && table.outputCurvesActive && !curves) {
    ApplyPlainCurve(block.values, count * pixelSize, 0);
  }
  const bool isEven = std::count(steps, steps + outputs, steps[0]) == outputs;
  bool isPacked = isEven && steps[0] == outputs;
  for (i32 j = 1; j < outputs; ++j) isPacked &= dst[j] == dst[0] + j;
  if (isPacked && !curves) {
    const Sample* samples = ToSamples(block.values, count * pixelSize, Sample());
    return CopyPacked(samples, pixelSize, count, outputs, dst[0]);
  }
  if (outputs == 4 && isEven && curves) {
    return WriteFourCurved(curves, block.values, count, dst, steps[0]);
  }
  for (i32 j = 0; j < outputs; ++j) {
    const u16* value = block.values + j;
    Sample* to = dst[j];
    const Sample* curve = curves ? curves + j * kLength : nullptr;
    for (i32 i = 0; i < count; ++i, value += pixelSize, to += steps[j]) {
      *to = curve ? curve[*value] : static_cast<Sample>(*value);
    }
  }
}

// Pages are full of large areas of one colour.
template <class Sample>
bool IsOneColor(const Sample* const* src, const i32* steps, i32 inputs, i32 count) {
  for (i32 c = 1; c < inputs; ++c) {
    if (src[c] != src[0] + c || steps[c] != steps[0]) return false;
  }
  // What stands between the pixels counts as well: it does no harm, and keeps this quick.
  const i64 rest = i64{count - 1} * steps[0] - (steps[0] - inputs);
  return steps[0] >= inputs && rest > 0 &&
         std::memcmp(src[0], src[0] + steps[0], static_cast<u64>(rest) * sizeof(Sample)) == 0;
}

void RepeatFirstPixel(i32 pixelSize, i32 count, u16* values) {
  for (i32 i = pixelSize; i < count * pixelSize; ++i) values[i] = values[i - pixelSize];
}

template <i32 kInputs, class In, class Out>
void ConvertBlocks(const BVLinkTable& table, const BVPixelRun<In, Out>& run) {
  const BVGridSteps steps(table, sizeof(Out) > sizeof(In));
  const Grid grid(table, steps, GetValueShift(table, Out()));
  const auto sumBlock = steps.extra ? SumBlock<kInputs, true> : SumBlock<kInputs, false>;
  Block block;
  for (i64 done = 0; done < run.count; done += kBlock) {
    const i32 count = static_cast<i32>(std::min<i64>(kBlock, run.count - done));
    const In* src[kInputs];
    Out* dst[BVLinkTable::kMaxOutputs];
    for (i32 c = 0; c < kInputs; ++c) src[c] = run.src[c] + done * run.srcSteps[c];
    for (i32 j = 0; j < table.outputs; ++j) dst[j] = run.dst[j] + done * run.dstSteps[j];
    const bool isOneColor = IsOneColor(src, run.srcSteps, kInputs, count);
    const i32 colors = isOneColor ? 1 : count;
    ReadBlock<kInputs>(table, src, run.srcSteps, colors, block);
    sumBlock(grid, colors, block);
    if (isOneColor) RepeatFirstPixel((table.outputs + 3) & ~3, count, block.values);
    WriteBlock(table, count, dst, run.dstSteps, block);
  }
}

template <class In, class Out>
bool Convert(const BVLinkTable& table, const BVPixelRun<In, Out>& run) {
  // Weights must fit into 15 bits.
  if ((table.inputs != 3 && table.inputs != 4) || table.gridPoints < 4) return false;
  table.inputs == 3 ? ConvertBlocks<3>(table, run) : ConvertBlocks<4>(table, run);
  return true;
}

}  // namespace

bool ConvertPixelsAvx2(const BVLinkTable& table, const BVPixelRun<u8, u8>& run) {
  return Convert(table, run);
}
bool ConvertPixelsAvx2(const BVLinkTable& table, const BVPixelRun<u8, u16>& run) {
  return Convert(table, run);
}
bool ConvertPixelsAvx2(const BVLinkTable& table, const BVPixelRun<u16, u16>& run) {
  return Convert(table, run);
}
