// Pixels go through in blocks that stay in the cache, each in three steps: samples become places in
// the grid, 16 pixels at a time become corners and weights and then sums, and these become samples
// again. Sums have 32 bits, so that the results are exactly those of the plain loops.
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
  // Nodes and weights of 16 pixels stand in the order 0 to 3, 8 to 11, 4 to 7, 12 to 15.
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

// `isLast` when nothing may be read behind the samples of these pixels.
template <i32 kInputs, class Sample>
void ReadBlock(const BVLinkTable& table, const Sample* const* src, const i32* steps, i32 count,
               bool isLast, Block& block) {
  const bool isPlain = sizeof(Sample) == 1       ? table.plainCurves & BVLinkTable::kInput8
                       : table.inputCurvesActive ? table.plainCurves & BVLinkTable::kInput16
                                                 : true;
  bool isPacked = isPlain && (steps[0] == 3 || steps[0] == 4) && kInputs <= steps[0];
  for (i32 c = 1; c < kInputs; ++c) isPacked &= src[c] == src[0] + c && steps[c] == steps[0];
  i32 done = 0;
  if (isPacked) {
    // Whole pixels are loaded from the first channel on, which may be the second sample of a pixel.
    done = (isLast && kInputs < steps[0] ? count - 1 : count) & ~7;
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

// What the loops over pixels need, in registers as far as they reach.
struct Grid {
  Grid(const BVLinkTable& table, const BVGridSteps& steps, i32 shiftBy)
      : nodes(reinterpret_cast<const u8*>(table.nodes.GetData())),
        outputs(table.outputs),
        nodeSize(table.outputs * 2) {
    const i32 bits = std::bit_width(steps.cell) - 1;
    const i32 points = table.gridPoints, isFour = table.inputs == 4;
    cell = _mm256_set1_epi16(static_cast<i16>(steps.cell));
    cellBits = _mm_cvtsi32_si128(bits);
    unusedBits = _mm_cvtsi32_si128(15 - bits);
    cellPart = _mm256_set1_epi16(static_cast<i16>(65536 / steps.cell));
    // Exact for 0 to 65535 times the cell, as that has less than 15 bits.
    multiplier = _mm256_set1_epi64x(((i64{1} << (31 + bits)) + steps.cell - 1) / steps.cell);
    multiplierBits = _mm_cvtsi32_si128(31 + bits);
    rowSize = _mm256_set1_epi16(static_cast<i16>(points));
    // Of the two halves of a node's number.
    strides = _mm256_set1_epi32((isFour ? points * points : points) | 1 << 16);
    size = _mm256_set1_epi32(nodeSize);
    FindSteps(table);
    alignas(32) u8 bytes[32];
    for (i32 i = 0; i < 32; ++i) {
      const i32 output = i % 16 / 4, isUpper = i / 2 % 2;
      bytes[i] = static_cast<u8>((2 * output + isUpper * nodeSize + i % 2) & 15);
    }
    pairBytes = _mm256_load_si256(reinterpret_cast<const __m256i*>(bytes));
    bias = _mm256_set1_epi32(static_cast<i32>(steps.cell << 15));
    valueBits = _mm_cvtsi32_si128(bits + shiftBy);
    extraBits = _mm_cvtsi32_si128(shiftBy);
  }

  // From the first corner to the others: first along the channel with the largest fraction, last
  // along the one with the smallest. The order of the fractions is found as a number from -7 to 0,
  // of which three bits count here.
  void FindSteps(const BVLinkTable& table) {
    const i32 a = table.strides[0] * nodeSize, b = table.strides[1] * nodeSize,
              c = table.strides[2] * nodeSize;
    farCorner = a + b + c;
    //                             cba    abc    bac    acb          bca    cab
    toSecond = _mm256_setr_epi32(c, a, b, a, 0, 0, b, c);
    toThird = _mm256_setr_epi32(c + b, a + b, b + a, a + c, 0, 0, b + c, c + a);
  }

  const u8* nodes;
  i32 outputs, nodeSize, farCorner;
  __m256i cell, cellPart, multiplier, rowSize, strides, size, toSecond, toThird, pairBytes, bias;
  __m128i cellBits, unusedBits, multiplierBits, valueBits, extraBits;
};

template <bool kPow2>
__m256i DivideByCell(const Grid& grid, __m256i x) {
  if constexpr (kPow2) return _mm256_srl_epi32(x, grid.cellBits);
  const __m256i even = _mm256_srl_epi64(_mm256_mul_epu32(x, grid.multiplier), grid.multiplierBits);
  const __m256i odd = _mm256_srl_epi64(_mm256_mul_epu32(_mm256_srli_epi64(x, 32), grid.multiplier),
                                       grid.multiplierBits);
  return _mm256_or_si256(even, _mm256_slli_epi64(odd, 32));
}

// Takes 16 places, and answers the cells that they lie in and how far.
template <bool kPow2>
__m256i FindCell(const Grid& grid, __m256i place, __m256i& fraction) {
  // The last value counts as one step behind the one before it.
  const __m256i isLast = _mm256_cmpeq_epi16(place, _mm256_set1_epi16(-1));
  if constexpr (kPow2) {
    const __m256i mask = _mm256_sub_epi16(grid.cell, _mm256_set1_epi16(1));
    fraction = _mm256_sub_epi16(_mm256_and_si256(place, mask), isLast);
    return _mm256_srl_epi16(place, grid.cellBits);
  }
  const __m256i x = _mm256_add_epi16(place, isLast);
  // At most one too few. Then the rest is a cell or more; otherwise it would fall below 0, which is
  // a large number.
  const __m256i index = _mm256_mulhi_epu16(x, grid.cellPart);
  const __m256i rest = _mm256_sub_epi16(x, _mm256_mullo_epi16(index, grid.cell));
  const __m256i inCell = _mm256_min_epu16(rest, _mm256_sub_epi16(rest, grid.cell));
  fraction = _mm256_sub_epi16(inCell, isLast);
  const __m256i isExact = _mm256_cmpeq_epi16(rest, inCell);
  return _mm256_add_epi16(_mm256_add_epi16(index, isExact), _mm256_set1_epi16(1));
}

// The part of a weight that belongs to the nodes above in the fourth channel.
template <bool kPow2>
__m256i TakePart(const Grid& grid, __m256i weight, __m256i slice) {
  if constexpr (kPow2) {
    // As much larger as the cell is smaller than 16 bits: the quotient is the upper half.
    return _mm256_mulhi_epu16(_mm256_sll_epi16(weight, grid.unusedBits),
                              _mm256_add_epi16(slice, slice));
  }
  const __m256i zero = _mm256_setzero_si256();
  const __m256i near =
      _mm256_madd_epi16(_mm256_unpacklo_epi16(weight, zero), _mm256_unpacklo_epi16(slice, zero));
  const __m256i far =
      _mm256_madd_epi16(_mm256_unpackhi_epi16(weight, zero), _mm256_unpackhi_epi16(slice, zero));
  return _mm256_packus_epi32(DivideByCell<false>(grid, near), DivideByCell<false>(grid, far));
}

// Pairs of numbers for 16 pixels, in the order of the block.
inline void StorePairs(u32* to, __m256i lower, __m256i upper) {
  __m256i* place = reinterpret_cast<__m256i*>(to);
  _mm256_store_si256(place, _mm256_unpacklo_epi16(lower, upper));
  _mm256_store_si256(place + 1, _mm256_unpackhi_epi16(lower, upper));
}

// The corners of eight pixels, from the halves of their numbers and the order of their fractions.
inline void StoreNodes(const Grid& grid, __m256i halves, __m256i order, i32 i, Block& block) {
  const __m256i node = _mm256_mullo_epi32(_mm256_madd_epi16(halves, grid.strides), grid.size);
  const __m256i second = _mm256_permutevar8x32_epi32(grid.toSecond, order);
  const __m256i third = _mm256_permutevar8x32_epi32(grid.toThird, order);
  _mm256_store_si256(reinterpret_cast<__m256i*>(block.nodes[0] + i), node);
  _mm256_store_si256(reinterpret_cast<__m256i*>(block.nodes[1] + i),
                     _mm256_add_epi32(node, second));
  _mm256_store_si256(reinterpret_cast<__m256i*>(block.nodes[2] + i), _mm256_add_epi32(node, third));
}

template <i32 kInputs, bool kPow2>
void FindCorners(const Grid& shared, i32 count, Block& block) {
  const Grid grid = shared;  // no store can change it, so that it stays in registers
  for (i32 i = 0; i < count; i += 16) {
    __m256i cells[kInputs], fractions[kInputs];
    for (i32 c = 0; c < kInputs; ++c) {
      const __m256i x = _mm256_load_si256(reinterpret_cast<const __m256i*>(block.places[c] + i));
      cells[c] = FindCell<kPow2>(grid, x, fractions[c]);
    }
    const __m256i a = fractions[0], b = fractions[1], c = fractions[2];
    // A comparison that holds is -1: the sum of -1 for a > b, -2 for b > c and -4 for a > c.
    const __m256i ac = _mm256_cmpgt_epi16(a, c);
    const __m256i bc = _mm256_add_epi16(_mm256_cmpgt_epi16(b, c), _mm256_add_epi16(ac, ac));
    const __m256i order = _mm256_add_epi16(_mm256_cmpgt_epi16(a, b), _mm256_add_epi16(bc, bc));

    __m256i upper = _mm256_add_epi16(_mm256_mullo_epi16(cells[0], grid.rowSize), cells[1]);
    __m256i lower = cells[2];
    if constexpr (kInputs == 4) {
      lower = _mm256_add_epi16(_mm256_mullo_epi16(lower, grid.rowSize), cells[3]);
    }
    StoreNodes(grid, _mm256_unpacklo_epi16(upper, lower), _mm256_unpacklo_epi16(order, order), i,
               block);
    StoreNodes(grid, _mm256_unpackhi_epi16(upper, lower), _mm256_unpackhi_epi16(order, order),
               i + 8, block);

    const __m256i high = _mm256_max_epi16(a, b), low = _mm256_min_epi16(a, b);
    const __m256i largest = _mm256_max_epi16(high, c), smallest = _mm256_min_epi16(low, c);
    const __m256i middle = _mm256_max_epi16(low, _mm256_min_epi16(high, c));
    const __m256i weights[] = {_mm256_sub_epi16(grid.cell, largest),
                               _mm256_sub_epi16(largest, middle),
                               _mm256_sub_epi16(middle, smallest), smallest};
    if constexpr (kInputs == 3) {
      StorePairs(block.weights[0] + i, weights[0], weights[1]);
      StorePairs(block.weights[1] + i, weights[2], weights[3]);
    } else {
      for (i32 k = 0; k < 4; ++k) {
        const __m256i above = TakePart<kPow2>(grid, weights[k], fractions[3]);
        StorePairs(block.weights[k] + i, _mm256_sub_epi16(weights[k], above), above);
      }
    }
  }
}

// Four outputs of two nodes side by side. More are not read: they may lie in another cache line.
// Loads that repeat a value and blends cost less than anything that moves values about.
inline __m256i LoadTwo(const u8* a, const u8* b) {
  long long upper;
  std::memcpy(&upper, b, sizeof(upper));
  const __m128i lower = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(a));
  return _mm256_blend_epi32(_mm256_castsi128_si256(lower), _mm256_set1_epi64x(upper), 0xf0);
}
inline __m256i LoadTwoPairs(const u8* a, const u8* b) {
  const __m128i* upper = reinterpret_cast<const __m128i*>(b);
  return _mm256_inserti128_si256(
      _mm256_castsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(a))),
      _mm_loadu_si128(upper), 1);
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
    const __m256i near =
        _mm256_unpacklo_epi16(LoadTwo(nodes + a0, nodes + b0), LoadTwo(nodes + a1, nodes + b1));
    const __m256i far = _mm256_unpacklo_epi16(LoadTwo(nodes + a2, nodes + b2),
                                              LoadTwo(farNodes + a0, farNodes + b0));
    return _mm256_add_epi32(_mm256_add_epi32(sumPairs(near, 0), grid.bias), sumPairs(far, 1));
  } else {
    const auto sum = [&](const u8* a, const u8* b, i32 corner) {
      const i32 up = grid.nodeSize;
      return sumPairs(kNarrow ? _mm256_shuffle_epi8(LoadTwoPairs(a, b), grid.pairBytes)
                              : _mm256_unpacklo_epi16(LoadTwo(a, b), LoadTwo(a + up, b + up)),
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

// Four outputs of the pixels kPlace and kPlace + 1, and of those eight further on.
template <i32 kInputs, bool kPow2, bool kNarrow, i32 kPlace>
[[gnu::always_inline]] inline void SumFour(const Grid& grid, const Block& block, i32 i,
                                           const u8* nodes, u16* values, i64 pixelSize) {
  const __m256i even = Sum<kInputs, kNarrow, kPlace>(grid, block, i, nodes);
  const __m256i odd = Sum<kInputs, kNarrow, kPlace + 1>(grid, block, i, nodes);
  const __m256i both = _mm256_packus_epi32(ToValues<kPow2>(grid, even), ToValues<kPow2>(grid, odd));
  const __m128i near = _mm256_castsi256_si128(both), far = _mm256_extracti128_si256(both, 1);
  u16* to = values + kPlace * pixelSize;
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
      u16 *near = values + j, *far = near + 4 * pixelSize;
      SumFour<kInputs, kPow2, kNarrow, 0>(grid, block, i, nodes, near, pixelSize);
      SumFour<kInputs, kPow2, kNarrow, 2>(grid, block, i, nodes, near, pixelSize);
      SumFour<kInputs, kPow2, kNarrow, 0>(grid, block, i + 8, nodes, far, pixelSize);
      SumFour<kInputs, kPow2, kNarrow, 2>(grid, block, i + 8, nodes, far, pixelSize);
    }
  }
}

template <i32 kInputs, bool kPow2>
void SumBlock(const Grid& grid, i32 count, Block& block) {
  FindCorners<kInputs, kPow2>(grid, count, block);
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

// Asks for the pixels of a block that comes soon. Processors do so by themselves, but stop at the
// end of each page, and pictures have many.
template <class Sample>
void FetchBlock(const Sample* pixels, i64 step) {
  constexpr i64 kLine = 64;
  const char* bytes = reinterpret_cast<const char*>(pixels);
  const i64 size = kBlock * step * static_cast<i64>(sizeof(Sample));
  for (i64 i = 0; i < size; i += kLine) _mm_prefetch(bytes + i, _MM_HINT_T0);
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
    constexpr i64 kAhead = 2 * kBlock;
    if (run.count - done >= kAhead + kBlock) {
      FetchBlock(src[0] + kAhead * run.srcSteps[0], run.srcSteps[0]);
      FetchBlock(dst[0] + kAhead * run.dstSteps[0], run.dstSteps[0]);
    }
    const bool isOneColor = IsOneColor(src, run.srcSteps, kInputs, count);
    const i32 colors = isOneColor ? 1 : count;
    ReadBlock<kInputs>(table, src, run.srcSteps, colors, done + count == run.count, block);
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
