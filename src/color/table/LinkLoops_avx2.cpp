// Pixels go through in blocks that stay in the cache, each in three steps: samples become places in
// the grid, eight pixels at a time become corners and weights and then sums, and these become
// samples again. Sums have 32 bits, so that the results are exactly those of the plain loops.
#include "color/table/LinkLoops_avx2.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <immintrin.h>

namespace {

constexpr i32 kBlock = 256;
constexpr i32 kLength = BVLinkTable::kCurveLength;

struct Block {
  alignas(32) u16 places[4][kBlock];
  alignas(32) u16 values[kBlock * BVLinkTable::kMaxOutputs + 16];
};

// ---- From samples to places in the grid

void ReadChannel(const BVLinkTable& table, i32 channel, const u8* src, i64 step, i32 count,
                 u16* place) {
  const u16* values = table.inputTables8.GetData() + channel * 256;
  for (i32 i = 0; i < count; ++i, src += step) place[i] = values[*src];
}

void ReadChannel(const BVLinkTable& table, i32 channel, const u16* src, i64 step, i32 count,
                 u16* place) {
  if (!table.inputCurvesActive) {
    for (i32 i = 0; i < count; ++i, src += step) place[i] = *src;
    return;
  }
  const u16* values = table.inputCurves.GetData() + channel * kLength;
  for (i32 i = 0; i < count; ++i, src += step) place[i] = values[*src >> 4];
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
    size = _mm256_set1_epi32(nodeSize);
    farCorner = sizes[0] + sizes[1] + sizes[2];
    bias = _mm_set1_epi32(static_cast<i32>(steps.cell << 15));
    valueBits = _mm_cvtsi32_si128(bits + shiftBy);
    extraBits = _mm_cvtsi32_si128(shiftBy);
  }

  const u8* nodes;
  i32 outputs, nodeSize, farCorner;
  __m256i cell, lastCell, multiplier, strides, points, size;
  __m256 cellPart;
  __m128i cellBits, multiplierBits, bias, valueBits, extraBits;
};

// Eight pixels: the first three corners of each in bytes from the first node, the fourth being
// `farCorner` from the first; and weights of 16 bits in pairs. With three inputs there are two
// pairs, for two corners each, with four inputs there is one for each corner: below and above in
// the fourth channel.
struct Corners {
  alignas(32) i32 nodes[3][8];
  alignas(32) i32 weights[4][8];
};

template <bool kPow2>
__m256i DivideByCell(const Grid& grid, __m256i x) {
  if constexpr (kPow2) return _mm256_srl_epi32(x, grid.cellBits);
  const __m256i even = _mm256_srl_epi64(_mm256_mul_epu32(x, grid.multiplier), grid.multiplierBits);
  const __m256i odd = _mm256_srl_epi64(_mm256_mul_epu32(_mm256_srli_epi64(x, 32), grid.multiplier),
                                       grid.multiplierBits);
  return _mm256_or_si256(even, _mm256_slli_epi64(odd, 32));
}

// Answers the fractions, and adds the index of the cell to the number of the node so far.
template <bool kPow2>
__m256i FindCell(const Grid& grid, const u16* place, __m256i& node) {
  const __m256i x = _mm256_cvtepu16_epi32(_mm_load_si128(reinterpret_cast<const __m128i*>(place)));
  __m256i index, fraction;
  if constexpr (kPow2) {
    index = _mm256_srl_epi32(x, grid.cellBits);
    fraction = _mm256_sub_epi32(x, _mm256_sll_epi32(index, grid.cellBits));
    // The last value counts as the one behind it.
    fraction = _mm256_sub_epi32(fraction, _mm256_cmpeq_epi32(x, _mm256_set1_epi32(65535)));
  } else {
    const __m256 middle = _mm256_add_ps(_mm256_cvtepi32_ps(x), _mm256_set1_ps(0.5f));
    index = _mm256_cvttps_epi32(_mm256_mul_ps(middle, grid.cellPart));
    index = _mm256_min_epi32(index, grid.lastCell);
    fraction = _mm256_sub_epi32(x, _mm256_madd_epi16(index, grid.cell));
  }
  node = _mm256_add_epi32(_mm256_mullo_epi32(node, grid.points), index);
  return fraction;
}

inline void SortTwo(__m256i& high, __m256i& low) {
  const __m256i larger = _mm256_max_epi32(high, low);
  low = _mm256_min_epi32(high, low);
  high = larger;
}

inline void Store(i32* to, __m256i x) {
  _mm256_store_si256(reinterpret_cast<__m256i*>(to), x);
}

template <i32 kInputs, bool kPow2>
void FindCorners(const Grid& grid, const Block& block, i32 first, Corners& corners) {
  __m256i node = _mm256_setzero_si256();
  // The fraction stands in the upper half of each word and the channel in the lower one, so that
  // sorting carries both.
  __m256i a = _mm256_slli_epi32(FindCell<kPow2>(grid, block.places[0] + first, node), 16);
  __m256i b = _mm256_slli_epi32(FindCell<kPow2>(grid, block.places[1] + first, node), 16);
  __m256i c = _mm256_slli_epi32(FindCell<kPow2>(grid, block.places[2] + first, node), 16);
  b = _mm256_or_si256(b, _mm256_set1_epi32(1));
  c = _mm256_or_si256(c, _mm256_set1_epi32(2));
  __m256i slice = _mm256_setzero_si256();
  if constexpr (kInputs == 4) slice = FindCell<kPow2>(grid, block.places[3] + first, node);
  SortTwo(a, b);
  SortTwo(b, c);
  SortTwo(a, b);

  node = _mm256_mullo_epi32(node, grid.size);
  Store(corners.nodes[0], node);
  node = _mm256_add_epi32(node, _mm256_permutevar8x32_epi32(grid.strides, a));
  Store(corners.nodes[1], node);
  node = _mm256_add_epi32(node, _mm256_permutevar8x32_epi32(grid.strides, b));
  Store(corners.nodes[2], node);

  a = _mm256_srli_epi32(a, 16);
  b = _mm256_srli_epi32(b, 16);
  c = _mm256_srli_epi32(c, 16);
  const __m256i weights[] = {_mm256_sub_epi32(grid.cell, a), _mm256_sub_epi32(a, b),
                             _mm256_sub_epi32(b, c), c};
  if constexpr (kInputs == 3) {
    for (i32 i = 0; i < 2; ++i) {
      Store(corners.weights[i],
            _mm256_or_si256(weights[2 * i], _mm256_slli_epi32(weights[2 * i + 1], 16)));
    }
  } else {
    for (i32 i = 0; i < 4; ++i) {
      const __m256i above = DivideByCell<kPow2>(grid, _mm256_madd_epi16(weights[i], slice));
      Store(corners.weights[i],
            _mm256_or_si256(_mm256_sub_epi32(weights[i], above), _mm256_slli_epi32(above, 16)));
    }
  }
}

// Two nodes with a pair of weights, for four outputs. Factors are signed, so the nodes are taken
// less 32768, which the bias makes good.
inline __m128i SumPair(const u8* a, const u8* b, i32 weights) {
  const __m128i first = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(a));
  const __m128i second = _mm_loadu_si128(reinterpret_cast<const __m128i*>(b));
  const __m128i pair = _mm_xor_si128(_mm_unpacklo_epi16(first, second), _mm_set1_epi16(-32768));
  return _mm_madd_epi16(pair, _mm_set1_epi32(weights));
}

template <i32 kInputs>
__m128i Sum(const Grid& grid, const Corners& corners, i32 i, i32 offset) {
  const u8* nodes = grid.nodes + offset;
  const u8 *n0 = nodes + corners.nodes[0][i], *n1 = nodes + corners.nodes[1][i],
           *n2 = nodes + corners.nodes[2][i], *n3 = n0 + grid.farCorner;
  if constexpr (kInputs == 3) {
    return _mm_add_epi32(_mm_add_epi32(SumPair(n0, n1, corners.weights[0][i]), grid.bias),
                         SumPair(n2, n3, corners.weights[1][i]));
  } else {
    const i32 up = grid.nodeSize;
    return _mm_add_epi32(
        _mm_add_epi32(_mm_add_epi32(SumPair(n0, n0 + up, corners.weights[0][i]), grid.bias),
                      SumPair(n1, n1 + up, corners.weights[1][i])),
        _mm_add_epi32(SumPair(n2, n2 + up, corners.weights[2][i]),
                      SumPair(n3, n3 + up, corners.weights[3][i])));
  }
}

template <bool kPow2>
__m128i ToValues(const Grid& grid, __m128i sums) {
  if constexpr (kPow2) return _mm_srl_epi32(sums, grid.valueBits);
  const __m128i multiplier = _mm256_castsi256_si128(grid.multiplier);
  const __m128i even = _mm_srl_epi64(_mm_mul_epu32(sums, multiplier), grid.multiplierBits);
  const __m128i odd =
      _mm_srl_epi64(_mm_mul_epu32(_mm_srli_epi64(sums, 32), multiplier), grid.multiplierBits);
  return _mm_srl_epi32(_mm_or_si128(even, _mm_slli_epi64(odd, 32)), grid.extraBits);
}

template <i32 kInputs, bool kPow2>
void SumBlock(const Grid& grid, i32 count, Block& block) {
  Corners corners;
  u16* values = block.values;
  for (i32 first = 0; first < count; first += 8) {
    FindCorners<kInputs, kPow2>(grid, block, first, corners);
    if (grid.outputs == 4) {
      for (i32 i = 0; i < 8; i += 2, values += 8) {
        const __m128i a = ToValues<kPow2>(grid, Sum<kInputs>(grid, corners, i, 0));
        const __m128i b = ToValues<kPow2>(grid, Sum<kInputs>(grid, corners, i + 1, 0));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(values), _mm_packus_epi32(a, b));
      }
      continue;
    }
    // What is written beyond the last output is overwritten by the next pixel.
    for (i32 i = 0; i < 8; ++i, values += grid.outputs) {
      for (i32 j = 0; j < grid.outputs; j += 4) {
        const __m128i x = ToValues<kPow2>(grid, Sum<kInputs>(grid, corners, i, 2 * j));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(values + j), _mm_packus_epi32(x, x));
      }
    }
  }
}

// ---- From values to samples

// How far the values are shifted before they are written: to the entries of the curves, or to
// samples.
i32 GetValueShift(const BVLinkTable& table, u8) {
  return table.outputCurvesActive ? 4 : 8;
}
i32 GetValueShift(const BVLinkTable& table, u16) {
  return table.outputCurvesActive ? 4 : 0;
}

const u8* GetCurves(const BVLinkTable& table, u8) {
  return table.outputTables8.GetData();
}
const u16* GetCurves(const BVLinkTable& table, u16) {
  return table.outputCurves.GetData();
}

void Copy(const u16* values, i32 count, u16* dst) {
  std::memcpy(dst, values, static_cast<u32>(count) * sizeof *dst);
}
void Copy(const u16* values, i32 count, u8* dst) {
  i32 i = 0;
  for (; i + 16 <= count; i += 16) {
    const __m128i* x = reinterpret_cast<const __m128i*>(values + i);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(dst + i),
                     _mm_packus_epi16(_mm_load_si128(x), _mm_load_si128(x + 1)));
  }
  for (; i < count; ++i) dst[i] = static_cast<u8>(values[i]);
}

template <class Out>
void WriteBlock(const BVLinkTable& table, const Block& block, i32 count, Out* const* dst,
                const i32* steps) {
  const i32 outputs = table.outputs;
  const Out* curves = table.outputCurvesActive ? GetCurves(table, Out()) : nullptr;
  bool isPacked = !curves;
  for (i32 j = 0; j < outputs; ++j) isPacked &= dst[j] == dst[0] + j && steps[j] == outputs;
  if (isPacked) return Copy(block.values, count * outputs, dst[0]);
  for (i32 j = 0; j < outputs; ++j) {
    const u16* value = block.values + j;
    Out* to = dst[j];
    const i64 step = steps[j];
    if (curves) {
      const Out* curve = curves + j * kLength;
      for (i32 i = 0; i < count; ++i, value += outputs, to += step) *to = curve[*value];
    } else {
      for (i32 i = 0; i < count; ++i, value += outputs, to += step) *to = static_cast<Out>(*value);
    }
  }
}

template <class In, class Out>
bool Convert(const BVLinkTable& table, const BVPixelRun<In, Out>& run) {
  // Weights must fit into 15 bits.
  if ((table.inputs != 3 && table.inputs != 4) || table.gridPoints < 4) return false;
  const BVGridSteps steps(table, sizeof(Out) > sizeof(In));
  const Grid grid(table, steps, GetValueShift(table, Out()));
  using Loop = void (*)(const Grid&, i32, Block&);
  const Loop loop = table.inputs == 3 ? (steps.extra ? SumBlock<3, true> : SumBlock<3, false>)
                                      : (steps.extra ? SumBlock<4, true> : SumBlock<4, false>);
  Block block;
  for (i64 done = 0; done < run.count; done += kBlock) {
    const i32 count = static_cast<i32>(std::min<i64>(kBlock, run.count - done));
    for (i32 c = 0; c < table.inputs; ++c) {
      ReadChannel(table, c, run.src[c] + done * run.srcSteps[c], run.srcSteps[c], count,
                  block.places[c]);
    }
    loop(grid, count, block);
    Out* dst[BVLinkTable::kMaxOutputs];
    for (i32 j = 0; j < table.outputs; ++j) dst[j] = run.dst[j] + done * run.dstSteps[j];
    WriteBlock(table, block, count, dst, run.dstSteps);
  }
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
