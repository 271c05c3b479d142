/*
 * Holds the loops behind ConvertPixels to a slow reference and asks for equal samples, not close
 * ones. MakeTable builds a link table from fixed noise, ConvertByTheBook works out the expected
 * samples pixel by pixel, and CompareLoops sends the same pixels through ConvertPixels with the
 * plain loops forced and not forced, in three layouts and in place. SetPlainLinkLoops outlasts the
 * call it is meant for, so the comparisons set it back to false before they check results. Further
 * tests cover reads past the end of a picture, the divider, and the values that a filled
 * LinkGeneric gives back.
 */
#include "color/table/LinkLoops.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <numeric>
#include <random>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

#include "color/table/LinkGeneric.h"

namespace {

// The fixed seed gives the same words on each run, so a failure can be repeated.
std::vector<u16> RandomWords(i64 count) {
  std::mt19937 random(7);
  std::vector<u16> words(static_cast<u64>(count));
  for (u16& word : words) word = static_cast<u16>(random());
  return words;
}

// A table full of noise: any node, weight or curve that is taken wrongly shows.
BVLinkTable MakeTable(i32 inputs, i32 outputs, i32 points, bool curvesIn, bool curvesOut,
                      bool arePlain) {
  // Made once and shared by all tables. The copies below start at its beginning, so no array of a
  // table may have more than 3000000 entries.
  static const std::vector<u16> noise = RandomWords(3000000);
  BVLinkTable table;
  table.SetSizes(inputs, outputs, points);
  table.inputCurvesActive = curvesIn;
  table.outputCurvesActive = curvesOut;
  const auto fill = [](auto& array) {
    std::copy_n(noise.begin(), array.GetCount(), array.GetBuffer());
  };
  fill(table.inputCurves);
  fill(table.outputCurves);
  fill(table.outputTables8);
  fill(table.nodes);
  // The reference sends 8-bit input through this table even when the input curves are off, so it
  // must then be a straight line: times 257, 0 to 255 becomes 0 to 65535.
  for (i32 i = 0; i < 256 * inputs; ++i) {
    const bool isPlain = arePlain || !curvesIn;
    table.inputTables8.GetBuffer()[i] =
        isPlain ? static_cast<u16>(i % 256 * 257) : noise[static_cast<u64>(i + 99)];
  }
  if (arePlain) {
    const auto set = [](BVArray<u16>& curves) {
      for (i32 i = 0; i < curves.GetCount(); ++i) {
        curves.GetBuffer()[i] = BVLinkTable::GetCurveInput(i % BVLinkTable::kCurveLength);
      }
    };
    set(table.inputCurves);
    set(table.outputCurves);
    // Takes the upper bytes of the output curves, so it has to come after they are set.
    for (i32 i = 0; i < table.outputTables8.GetCount(); ++i) {
      table.outputTables8.GetBuffer()[i] = static_cast<u8>(table.outputCurves.GetData()[i] >> 8);
    }
  }
  // Comes after all the filling. The result must be 15 for plain tables and for no others, so
  // noise may not pass as plain.
  table.FindPlainCurves();
  EXPECT_EQ(table.plainCurves == 15, arePlain);
  return table;
}

// One pixel by the book, with plain divisions and a full sort.
template <class In, class Out>
std::vector<Out> ConvertByTheBook(const BVLinkTable& table, const In* pixel) {
  const i64 points = table.gridPoints;
  const bool isPow2 = ((points - 1) & (points - 2)) == 0;
  // Chooses between two sets of rounding rules. Grids with a power of two of cells have their own,
  // except from 8 to 16 bits, where they keep them only with three or four inputs and at most
  // eight outputs. The loops must make the same choice to match exactly.
  const bool isGeneral =
      !isPow2 || (sizeof(In) < sizeof(Out) &&
                  !((table.inputs == 3 || table.inputs == 4) && table.outputs <= 8));
  // The general size is 65535 / (points - 1) rounded up: 11 points give 65544 / 10 = 6554. With 17
  // points it is 65536 / 16 = 4096.
  const i64 cell = points == 2 ? 65535
                   : isGeneral ? (points + 65533) / (points - 1)
                               : 65536 / (points - 1);
  std::vector<i64> fractions;
  std::vector<i32> order;
  i64 base = 0;
  for (i32 c = 0; c < table.inputs; ++c) {
    const i64 x = sizeof(In) == 1           ? table.inputTables8[c * 256 + pixel[c]]
                  : table.inputCurvesActive ? table.inputCurves[c * 4096 + (pixel[c] >> 4)]
                                            : pixel[c];
    i64 index = x / cell, fraction = x % cell;
    // With 17 points, 65535 is 15 cells and 4095 over. The power of two rule raises that to 4096,
    // so the last node counts in full; the general rule leaves it. The general rule acts where the
    // cells fit exactly: with 6 points 65535 / 13107 is 5, which becomes index 4 and a full
    // fraction. Either way the node at index + 1 exists.
    if (isGeneral ? index >= points - 1 : x == 65535) index = points - 2, fraction = cell;
    base = base * points + index;
    fractions.push_back(fraction);
    // The fourth input stays out of the sort; it is blended linearly between two nodes at each
    // step below.
    if (c != 3) order.push_back(c);
  }
  std::stable_sort(order.begin(), order.end(), [&](i32 a, i32 b) {
    return fractions[static_cast<u64>(a)] > fractions[static_cast<u64>(b)];
  });
  std::vector<i64> sums(static_cast<u64>(table.outputs));
  i64 rest = cell;
  // Walks from the lowest corner of the cell to the highest, one input at a time, largest fraction
  // first. In a cell of 4096, fractions of 3000, 1000 and 500 give weights of 1096, 2000, 500 and
  // 500, which add up to 4096. Equal fractions give a weight of 0, so their order does not matter.
  for (u64 i = 0; i <= order.size(); ++i) {
    const i64 next = i < order.size() ? fractions[static_cast<u64>(order[i])] : 0;
    const i64 weight = rest - next;
    // Rounded down, with the remainder left to the lower node, so the two parts still add up to
    // weight.
    const i64 above = table.inputs > 3 ? weight * fractions[3] / cell : 0;
    for (i32 j = 0; j < table.outputs; ++j) {
      i64& sum = sums[static_cast<u64>(j)];
      sum += (weight - above) * table.nodes[static_cast<i32>(base * table.outputs + j)];
      if (above) {
        const i64 upper = base + table.strides[3];
        sum += above * table.nodes[static_cast<i32>(upper * table.outputs + j)];
      }
    }
    rest = next;
    if (i < order.size()) base += table.strides[order[i]];
  }
  std::vector<Out> result;
  for (i32 j = 0; j < table.outputs; ++j) {
    const i64 sum = sums[static_cast<u64>(j)];
    // Two points outside the general rules divide by 65536 though the weights add up to 65535, so
    // a full node of 65535 comes out as 65534.
    const i32 value = static_cast<i32>(points == 2 && !isGeneral ? sum >> 16 : sum / cell);
    const i32 entry = j * 4096 + (value >> 4);
    if (sizeof(Out) == 1) {
      result.push_back(
          static_cast<Out>(table.outputCurvesActive ? table.outputTables8[entry] : value >> 8));
    } else {
      result.push_back(
          static_cast<Out>(table.outputCurvesActive ? table.outputCurves[entry] : value));
    }
  }
  return result;
}

// With as much room for a pixel as the larger side needs, both may share the memory.
template <class Sample>
void ConvertInPlace(const BVLinkTable& table, const std::vector<Sample>& pixels,
                    const std::vector<Sample>& expected, bool plain) {
  // Pixels lie size samples apart on both sides, so writing one pixel cannot overwrite the input
  // of the next.
  const i32 inputs = table.inputs, outputs = table.outputs, size = std::max(inputs, outputs);
  const i32 count = static_cast<i32>(pixels.size()) / inputs;
  std::vector<Sample> image(static_cast<u64>(count * size));
  const Sample* src[BVLinkTable::kMaxInputs];
  Sample* dst[BVLinkTable::kMaxOutputs];
  const std::vector<i32> steps(36, size);
  for (i32 c = 0; c < inputs; ++c) src[c] = image.data() + c;
  for (i32 c = 0; c < outputs; ++c) dst[c] = image.data() + c;
  for (i32 i = 0; i < count * inputs; ++i) {
    image[static_cast<u64>(i / inputs * size + i % inputs)] = pixels[static_cast<u64>(i)];
  }
  SetPlainLinkLoops(plain);
  ConvertPixels(table, BVPixelRun<Sample, Sample>{count, src, dst, steps.data(), steps.data()});
  // Set back before the checks, because a failing ASSERT_EQ leaves the function at once.
  SetPlainLinkLoops(false);
  for (i32 i = 0; i < count * outputs; ++i) {
    ASSERT_EQ(image[static_cast<u64>(i / outputs * size + i % outputs)],
              expected[static_cast<u64>(i)])
        << "in place, " << inputs << " to " << outputs << (plain ? ", plain" : "");
  }
}

// The same pixels through every loop there is: side by side, with a sample more between them, and
// in planes.
template <class In, class Out>
void CompareLoops(const BVLinkTable& table) {
  constexpr i32 kPixels = 600;
  const i32 inputs = table.inputs, outputs = table.outputs;
  std::mt19937 random(static_cast<u32>(table.gridPoints * 100 + inputs));
  std::vector<In> pixels(static_cast<u64>(kPixels * inputs));
  for (u64 i = 0; i < pixels.size(); ++i) {
    // Both ends, some runs of equal pixels, an area of one colour, and all between.
    const u32 x = static_cast<u32>(random());
    const u64 pixel = i / static_cast<u64>(inputs);
    // Pixels 6 and 7 of each eight copy the one before, and 121 to 329 all equal pixel 120. Pixel
    // 0 never repeats, so there is always one to copy from.
    const bool repeats = pixel % 8 > 5 || (pixel > 120 && pixel < 330);
    pixels[i] = repeats         ? pixels[i - static_cast<u64>(inputs)]
                : (x & 15) == 0 ? 0
                : (x & 15) == 1 ? static_cast<In>(-1)
                                : static_cast<In>(x >> 8);
  }
  std::vector<Out> expected;
  for (i32 i = 0; i < kPixels; ++i) {
    const std::vector<Out> pixel =
        ConvertByTheBook<In, Out>(table, &pixels[static_cast<u64>(i * inputs)]);
    expected.insert(expected.end(), pixel.begin(), pixel.end());
  }
  enum Layout { kPacked, kSpaced, kPlanes };
  for (const bool plain : {true, false}) {
    for (const Layout layout : {kPacked, kSpaced, kPlanes}) {
      // Where a channel of a pixel lies.
      const auto getStep = [&](i32 channels) {
        return layout == kPlanes ? 1 : channels + (layout == kSpaced);
      };
      const auto getPlace = [&](i32 channels, i32 pixel, i32 channel) {
        return static_cast<u64>(layout == kPlanes ? channel * kPixels + pixel
                                                  : pixel * getStep(channels) + channel);
      };
      std::vector<In> source(static_cast<u64>(kPixels * (inputs + 1)));
      // Room for the widest layout and one sample more. The 77 marks what has not been written.
      std::vector<Out> result(static_cast<u64>(kPixels * (outputs + 1)) + 1, 77);
      for (i32 i = 0; i < kPixels * inputs; ++i) {
        source[getPlace(inputs, i / inputs, i % inputs)] = pixels[static_cast<u64>(i)];
      }
      const In* src[BVLinkTable::kMaxInputs];
      Out* dst[BVLinkTable::kMaxOutputs];
      const std::vector<i32> srcSteps(16, getStep(inputs)), dstSteps(36, getStep(outputs));
      for (i32 c = 0; c < inputs; ++c) src[c] = source.data() + getPlace(inputs, 0, c);
      for (i32 c = 0; c < outputs; ++c) dst[c] = result.data() + getPlace(outputs, 0, c);
      SetPlainLinkLoops(plain);
      ConvertPixels(table,
                    BVPixelRun<In, Out>{kPixels, src, dst, srcSteps.data(), dstSteps.data()});
      SetPlainLinkLoops(false);
      // Counts all samples of 77, then takes off those that belong to pixels. In each layout 600 *
      // (outputs + 1) + 1 samples less 600 * outputs leave 601, so a stray write of another value
      // shows.
      i32 untouched = 0;
      for (const Out sample : result) untouched += sample == 77;
      for (i32 i = 0; i < kPixels * outputs; ++i) {
        const Out sample = result[getPlace(outputs, i / outputs, i % outputs)];
        untouched -= sample == 77;
        ASSERT_EQ(sample, expected[static_cast<u64>(i)])
            << table.gridPoints << " points, " << inputs << " to " << outputs << ", pixel "
            << i / outputs << (plain ? ", plain" : "") << ", layout " << layout;
      }
      EXPECT_EQ(untouched, kPixels + 1);
    }
    if constexpr (sizeof(In) == sizeof(Out)) ConvertInPlace<In>(table, pixels, expected, plain);
  }
}

// Bit 0 of curves turns on the input curves, bit 1 the output curves, and bit 2 makes the tables
// plain; higher bits are ignored. So 5 means plain input curves that are active.
void CompareDepths(i32 inputs, i32 outputs, i32 points, i32 curves) {
  const BVLinkTable table = MakeTable(inputs, outputs, points, curves & 1, curves & 2, curves & 4);
  CompareLoops<u8, u8>(table);
  CompareLoops<u8, u16>(table);
  CompareLoops<u16, u16>(table);
}

TEST(LinkLoops, GiveExactResultsOnEveryGrid) {
  for (i32 points = 2; points <= 65; ++points) {
    CompareDepths(3, points % 9 + 1, points, points);
    // Four inputs grow fast: 24 points with 5 outputs already take 24^4 * 5 = 1658880 words of
    // noise.
    if (points <= 25) CompareDepths(4, points % 5 + 1, points, points / 2);
  }
}

TEST(LinkLoops, GiveExactResultsForAllNumbersOfChannels) {
  for (i32 inputs = 1; inputs <= 16; ++inputs) {
    for (const i32 points : {2, 3, 5, 6, 17}) {
      // Reckoned for 36 outputs, the most used here, to stay within the noise. The sizes rise, so
      // the first that is too large ends the loop.
      if (BVLinkTable::CountSamples(inputs, 36, points) > 2500000) break;
      CompareDepths(inputs, inputs * 7 % 36 + 1, points, inputs);
    }
  }
  // Passes the limit of eight outputs on a grid with a power of two of cells and on one without.
  for (i32 outputs = 1; outputs <= 36; ++outputs) {
    CompareDepths(3, outputs, 9, outputs);
    CompareDepths(4, outputs, 6, outputs);
  }
}

// Pictures of 8 and 16 bits whose last sample is the last of its page, as in a shared frame buffer.
template <class Sample>
void ConvertBeforeUnreadablePage(const BVLinkTable& table) {
  const size_t page = static_cast<size_t>(getpagesize());
  void* const map =
      mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(map, MAP_FAILED);
  u8* const end = static_cast<u8*>(map) + page;
  // Any read beyond the first page now stops the program, which a vector would not ensure.
  ASSERT_EQ(mprotect(end, page, PROT_NONE), 0);
  const i32 pixels = static_cast<i32>(page / sizeof(Sample)) / 4;
  Sample* const picture = static_cast<Sample*>(map);
  for (i32 i = 0; i < 4 * pixels; ++i) picture[i] = static_cast<Sample>(i * 7919);
  std::vector<Sample> result(static_cast<u64>(3 * pixels));
  // Starting at 1, the third channel of the last pixel is the last sample of the page; starting at
  // 0, one unused sample follows it.
  for (const i32 first : {0, 1}) {  // RGBA and ARGB
    const Sample* const src[] = {picture + first, picture + first + 1, picture + first + 2};
    Sample* const dst[] = {result.data(), result.data() + 1, result.data() + 2};
    const i32 srcSteps[] = {4, 4, 4}, dstSteps[] = {3, 3, 3};
    ConvertPixels(table, BVPixelRun<Sample, Sample>{pixels, src, dst, srcSteps, dstSteps});
    const std::vector<Sample> last =
        ConvertByTheBook<Sample, Sample>(table, picture + 4 * (pixels - 1) + first);
    EXPECT_TRUE(std::equal(last.begin(), last.end(), result.end() - 3)) << first;
  }
  munmap(map, 2 * page);
}

TEST(LinkLoops, ReadNothingBehindAPicture) {
  const BVLinkTable table = MakeTable(3, 3, 17, false, false, true);
  ConvertBeforeUnreadablePage<u8>(table);
  ConvertBeforeUnreadablePage<u16>(table);
}

TEST(LinkLoops, DivideExactlyByMultiplying) {
  // A division is right everywhere when it is right on both sides of each of its steps.
  for (i32 points = 2; points <= 65; ++points) {
    const u32 cell = static_cast<u32>((points + 65533) / (points - 1));
    const BVExactDivider divide(cell);
    // Weights add up to cell and nodes end at 65535, so quotients go no higher. The largest
    // product, 65535 * 65535, still fits in 32 bits.
    for (u32 x = 1; x <= 65535; ++x) {
      ASSERT_TRUE(divide(x * cell) == x && divide(x * cell - 1) == x - 1) << cell << ", " << x;
    }
  }
}

TEST(LinkLoops, KeepValuesOfTablesThatHoldTheirOwnPlaces) {
  // Points, input and expected output. Ten cells of 6554 make 65540, so with 11 points 65535 falls
  // 5 short of the last node and gives 65530. With 6 points, five cells of 13107 are exactly 65535
  // and nothing is lost.
  const i32 cases[][3] = {{17, 0, 0},         {17, 1000, 1000},   {17, 32768, 32768},
                          {17, 65534, 65533}, {17, 65535, 65535}, {2, 32768, 32767},
                          {2, 65535, 65534},  {11, 1000, 999},    {11, 32768, 32766},
                          {11, 65535, 65530}, {6, 65535, 65535}};
  for (const auto& [points, in, out] : cases) {
    BVLinkGeneric link;
    link.Init(1, 1, points, 0);
    link.Fill(false, false);
    u16 value = static_cast<u16>(in);
    link.Evaluate16(&value, &value);
    EXPECT_EQ(value, out) << points << " points, " << in;
  }
}

}  // namespace
