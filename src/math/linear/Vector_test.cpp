/*
 * Exercises BVVector through its public calls, from random copies and moves to sums, curves,
 * pixels, text and streams. Expected values stand as plain lists of doubles, and Values and Make
 * convert between the two forms. The tests share no state, and the random ones seed their own
 * generator, so that a failure comes back at the same step. Comparing through lists follows
 * ordinary equality, where 0.0 equals -0.0 and a NaN differs from itself; comparing two vectors
 * directly goes bit by bit and ignores their types, which therefore need checks of their own.
 */
#include "math/linear/Vector.h"

#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/String.h"
#include "base/io/Stream.h"

namespace {

std::vector<double> Values(const BVVector& v) {
  // end() counts a negative dimension as 0, so such a vector gives an empty list.
  return {v.begin(), v.end()};
}
using List = std::vector<double>;

BVVector Make(const List& values, u32 type = 0) {
  return BVVector(static_cast<i32>(values.size()), type, values.data());
}

// Random steps on a few vectors that copy, move and assign each other, on both sides of the eight
// elements that stand inside, against std::vector.
TEST(Vector, BehavesAsAValueOfAnyLength) {
  std::mt19937 random(1);
  BVVector vectors[3];
  List lists[3];
  for (i32 step = 0; step < 50000; ++step) {
    // Both may pick the same vector, which brings self-assignment and appending a vector to itself
    // into the mix.
    const u32 which = random() % 3, from = random() % 3;
    BVVector& vector = vectors[which];
    List& list = lists[which];
    const i32 count = static_cast<i32>(list.size());
    // Eighths from 0 to 124.875 are exact in binary, so the sums of case 5 carry no rounding.
    const double value = random() % 1000 / 8.0;
    switch (random() % 10) {
      case 0:
        vector = vectors[from];
        list = lists[from];
        break;
      case 1: {
        BVVector moved(std::move(vectors[from]));
        // A moved vector of up to eight elements keeps its dimension while a longer one drops to
        // 0. The reset gives both the same state, which the cleared list mirrors.
        vectors[from] = BVVector();
        vector = std::move(moved);
        List movedList(std::move(lists[from]));
        lists[from].clear();
        list = movedList;
        break;
      }
      case 2: {
        // Dimensions 0 to 19 carry the elements across the limit of eight in both directions.
        const i32 dim = static_cast<i32>(random() % 20);
        vector.SetDim(dim);
        list.resize(static_cast<u32>(dim));
        break;
      }
      case 3:
        vector.InsertAt(count / 2, value);
        list.insert(list.begin() + count / 2, value);
        break;
      case 4:
        if (count == 0) break;
        vector.RemoveAt(count / 3);
        list.erase(list.begin() + count / 3);
        break;
      case 5:
        vector += value;
        for (double& x : list) x += value;
        break;
      case 6:
        vector = vector.SubVector(count / 4);
        list.erase(list.begin(), list.begin() + count / 4);
        break;
      case 7:
        vector = Concat(vector.SubVector(0, count / 2), vectors[from]);
        {
          // The copy must come before the resize, since lists[from] may be this very list: ten
          // elements joined to themselves give 5 + 10 = 15, not 5 + 5.
          const List tail = lists[from];
          list.resize(static_cast<u32>(count / 2));
          list.insert(list.end(), tail.begin(), tail.end());
        }
        // Repeated joining would otherwise let the lengths grow on and on.
        if (vector.GetDim() > 40) vector.SetDim(3), list.resize(3);
        break;
      default:
        if (count == 0) break;
        vector[count - 1] = value;
        list.back() = value;
    }
    // All three are compared, not just the one changed: a write that failed to detach shared
    // elements would show up in another vector.
    for (i32 i = 0; i < 3; ++i) ASSERT_EQ(Values(vectors[i]), lists[i]) << "step " << step;
  }
}

TEST(Vector, UpToEightElementsNeverTouchTheHeap) {
  // True if the elements lie within the bytes of the object itself.
  const auto isInside = [](const BVVector& v) {
    const char *data = reinterpret_cast<const char*>(v.GetData()),
               *object = reinterpret_cast<const char*>(&v);
    return data >= object && data < object + sizeof v;
  };
  const BVVector a(8, 0, 1);
  const BVVector copy = a, sum = a + copy * 2.0;
  BVVector shrunk(9);
  EXPECT_FALSE(isInside(shrunk));
  // GetData chooses the place by the dimension alone, so shrinking from 9 to 8 has to bring the
  // elements back inside.
  shrunk.SetDim(8);
  EXPECT_TRUE(isInside(a) && isInside(copy) && isInside(sum) && isInside(shrunk));
}

TEST(Vector, SelfAssignmentAndMovedVectorsStayValid) {
  for (const i32 dim : {3, 20}) {
    BVVector a(dim, 7), &same = a;
    a.Fill(2);
    a = same;
    // Source and target are one object here. With 20 elements the assignment sets the source's
    // dimension to 0 and then writes the saved 20; in the opposite order the vector would end up
    // empty.
    a = std::move(same);
    EXPECT_EQ(a.GetSum(), 2.0 * dim);
    const BVVector b = std::move(a);
    EXPECT_EQ(b.GetSum(), 2.0 * dim);
    // After the move the dimension of a is 3 in the first round and 0 in the second; SetDim has to
    // work from either.
    a.SetDim(dim);
    EXPECT_EQ(a.GetDim(), dim);
    EXPECT_EQ(b.GetType(), 7u);
  }
}

// Some curves keep a code in place of a dimension.
TEST(Vector, ANegativeDimensionIsKeptAndHasNoElements) {
  BVVector code(20);
  code.Fill(1);
  code.SetDim(-3);
  const BVVector copy = code;
  EXPECT_EQ(copy.GetDim(), -3);
  // Equality compares element counts, and -3 counts as 0.
  EXPECT_EQ(copy, BVVector());
  EXPECT_EQ((copy * 2.0 + copy).GetDim(), -3);
  EXPECT_EQ(copy.GetSum(), 0);
  EXPECT_ERROR(BVError::IndexError, copy[0]);
  code.SetDim(2);
  // The ones from before the code do not come back; growing from a negative dimension starts with
  // zeros.
  EXPECT_EQ(Values(code), (List{0, 0}));
}

TEST(Vector, ComparesBitByBit) {
  const double nan = std::nan("");
  EXPECT_FALSE(Make({0.0}) == Make({-0.0}));
  EXPECT_TRUE(Make({1, nan}, 3) == Make({1, nan}, 4));
  EXPECT_FALSE(Make({1}) == Make({1, 1}));
}

TEST(Vector, SumsUpRanges) {
  const BVVector v = Make({0, 2, -4, 9, 9, -9});
  EXPECT_EQ(v.GetSum(), 7);
  EXPECT_EQ(v.GetSum(1, 2), -2);
  // The first index -1 means 0, so this is 0 + 2 + 4.
  EXPECT_EQ(v.GetSumAbs(-1, 2), 6);
  // Elements 3 to 5 are 9, 9 and -9: the sum 9 over three elements.
  EXPECT_EQ(v.GetMean(3, -1), 3);
  EXPECT_EQ(v.GetMaxIndex(), 3);
  EXPECT_EQ(v.GetMax(0, 1), 2);
  EXPECT_EQ(v.GetMinIndex(0, 2), 2);
  EXPECT_EQ(v.GetMin(), -9);
  EXPECT_EQ(v.GetMaxAbs(2), 9);
  EXPECT_EQ(Make({-5, 5}).GetMaxAbs(), -5);
  EXPECT_EQ(v.GetMinAbs(1), 2);
  EXPECT_EQ(v.SquaredLength(1, 2), 20);
  EXPECT_EQ(v.Length(2, 2), 4);
  EXPECT_EQ(Make({3, 4}).Length(), 5);

  // A first index behind the last is an error, not an empty range.
  EXPECT_ERROR(BVError::IndexError, v.GetSum(5, 2));
  EXPECT_ERROR(BVError::IndexError, v.GetMax(0, 6));
  const BVVector empty;
  EXPECT_EQ(empty.GetSum() + empty.GetSumAbs() + empty.Length() + empty.Norm(2), 0);
  EXPECT_ERROR(BVError::DimMismatch, empty.GetMax());
  EXPECT_ERROR(BVError::DimMismatch, empty.GetMean());
  // The default range of an empty vector is allowed, but naming element 0 is not.
  EXPECT_ERROR(BVError::IndexError, empty.GetSum(0, 0));
}

TEST(Vector, Norms) {
  const BVVector v = Make({-3, 4, 0});
  EXPECT_EQ(v.Norm(0), 4);
  EXPECT_EQ(v.Norm(1), 7);
  EXPECT_EQ(v.Norm(2), 5);
  // 27 + 64 + 0 = 91.
  EXPECT_NEAR(v.Norm(3), std::cbrt(91), 1e-15);
  EXPECT_ERROR(BVError::ArgErr, v.Norm(-1));
}

TEST(Vector, Arithmetic) {
  const BVVector a = Make({1, 2, 3}, 5), b = Make({4, 0, -6}, 9);
  const struct {
    BVVector result;
    List expected;
  } cases[] = {
      {a + b, {5, 2, -3}},
      {a - b, {-3, 2, 9}},
      {-b, {-4, 0, 6}},
      {a * 2.0, {2, 4, 6}},
      {a / 2.0, {0.5, 1, 1.5}},
      {MultiplyElements(a, b), {4, 0, -18}},
      {Divide(a, b, false), {0.25, 2, -0.5}},
      {ElementMax(a, b), {4, 2, 3}},
      {ElementMin(a, b), {1, 0, -6}},
      {Cross(a, b), {-12, 18, -8}},
      {Pow(Make({0, 2}, 5), 0), {0, 1}},
      {Pow(a, 2), {1, 4, 9}},
      {SignedPow(Make({-4, 0, 9}, 5), 0.5), {-2, 0, 3}},
      {SignedPow(Make({-4, 0, 9}, 5), 2), {-16, 0, 81}},
      {SignedPow(Make({-4, 0, 9}, 5), 0), {-1, 0, 1}},
  };
  // In the row of Divide, 2 over 0 stays 2 because throwOnZero is false. The first element of
  // Cross is 2 * -6 - 3 * 0 = -12.
  for (const auto& c : cases) {
    // -0.0 and 0.0 are equal here.
    EXPECT_EQ(Values(c.result), c.expected) << testing::PrintToString(c.expected);
  }
  EXPECT_EQ((a + b).GetType(), 5u);
  EXPECT_EQ(Dot(a, b), -14);
  EXPECT_EQ(SquaredDistance(a, b), 9 + 4 + 81);
  EXPECT_EQ(MaxDistance(a, b), 9);
  // The difference 4 of the second elements must not displace the NaN of the first.
  EXPECT_TRUE(std::isnan(MaxDistance(Make({std::nan(""), 1}), Make({0, 5}))));

  EXPECT_ERROR(BVError::DimMismatch, a + Make({1}));
  EXPECT_ERROR(BVError::DimMismatch, Dot(a, Make({1})));
  EXPECT_ERROR(BVError::DimMismatch, Cross(Make({1}), Make({1})));
  EXPECT_ERROR(BVError::DivZero, a / 0.0);
  EXPECT_ERROR(BVError::DivZero, Divide(a, b));
  BVVector c = a;
  EXPECT_ERROR(BVError::DivZero, c /= 0.0);
  // The division has to be refused before the first element is written.
  EXPECT_EQ(c, a);
}

// Searches stop on the last bits, so a quotient and an in-place division must keep differing.
TEST(Vector, AQuotientMultipliesByTheReciprocal) {
  BVVector a = Make({5});
  EXPECT_EQ((a / 49.0)[0], 5 * (1 / 49.0));
  a /= 49;
  EXPECT_EQ(a[0], 5 / 49.0);
  // Guards the choice of numbers: if both ways gave the same bits, the checks above could not tell
  // them apart.
  EXPECT_NE(5 / 49.0, 5 * (1 / 49.0));
}

TEST(Vector, ClipsAndFillsRanges) {
  BVVector v = Make({-1, 0.5, 2, 7});
  v.Clip(0, 1, 0, 2);
  EXPECT_EQ(Values(v), (List{0, 0.5, 1, 7}));
  // The limits reach two and three elements. The second element rises to 0.75 and then falls to
  // 0.5, as the upper limit wins; the third has just the upper limit 0, and the fourth keeps its
  // 7.
  v.ClipVector(Make({0.25, 0.75}), Make({1, 0.5, 0}));
  EXPECT_EQ(Values(v), (List{0.25, 0.5, 0, 7}));
  v.Fill(3, 2);
  EXPECT_EQ(Values(v), (List{0.25, 0.5, 3, 3}));
  EXPECT_ERROR(BVError::IndexError, v.Fill(1, 3, 2));
  BVVector empty;
  empty.Fill(7);
  empty.Clip(0, 1);
  EXPECT_EQ(empty.GetDim(), 0);
}

TEST(Vector, SortsARangeAndSurvivesNumbersThatAreNone) {
  BVVector v = Make({9, 3, 2, 1, 0});
  v.Sort(1, 3);
  EXPECT_EQ(Values(v), (List{9, 1, 2, 3, 0}));

  std::mt19937 random(2);
  BVVector mixed(1000);
  // About one element in three is a NaN.
  for (i32 i = 0; i < 1000; ++i) mixed[i] = random() % 3 ? random() % 100 : std::nan("");
  mixed.Sort();
  // Counts up to the first NaN, the one value that differs from itself. A NaN sorted in among the
  // numbers would end the count early, which the bound of 500 catches, as about 667 numbers are
  // expected.
  i32 numbers = 0;
  while (numbers < 1000 && mixed[numbers] == mixed[numbers]) ++numbers;
  EXPECT_GT(numbers, 500);
  for (i32 i = 1; i < numbers; ++i) EXPECT_LE(mixed[i - 1], mixed[i]);
  for (i32 i = numbers; i < 1000; ++i) EXPECT_TRUE(std::isnan(mixed[i]));
}

TEST(Vector, LooksUpASampledCurve) {
  const BVVector curve = Make({0, 10, 20}, 4);
  // Three samples stand at 0, 0.5 and 1, so 0.25 lies halfway between 0 and 10. Positions outside
  // take the end values, and a NaN gives the first one. The position just below 1 tries the last
  // interval at its very edge.
  const List positions = {-1, 0, 0.25, 0.5, 0.75, std::nextafter(1.0, 0.0), 1, 2, std::nan("")};
  const List values = {0, 0, 5, 10, 15, 20, 20, 20, 0};
  for (u32 i = 0; i < positions.size(); ++i) {
    EXPECT_NEAR(curve.GetAtPosition(positions[i]), values[i], 1e-12) << positions[i];
  }
  EXPECT_EQ(BVVector().GetAtPosition(0.3), 0.3);
  EXPECT_EQ(Values(curve.Resample(5)), (List{0, 5, 10, 15, 20}));
  EXPECT_EQ(curve.Resample(5).GetType(), 4u);
  EXPECT_ERROR(BVError::DimMismatch, curve.Resample(1));
}

TEST(Vector, FindsTheWayBackInRisingAndFallingCurves) {
  std::mt19937 random(3);
  for (const double sign : {1.0, -1.0}) {
    BVVector curve(17);
    // Steps of at least 1 keep the curve strictly monotone; on a flat stretch a value would have
    // no single position to find.
    for (i32 i = 1; i < 17; ++i) curve[i] = curve[i - 1] + sign * (1 + random() % 50);
    for (i32 i = 0; i <= 100; ++i) {
      EXPECT_NEAR(curve.FindPosition(curve.GetAtPosition(i / 100.0)), i / 100.0, 1e-12);
    }
    // The curve starts at 0, so -sign lies before its start in either direction. Its end is at
    // most 16 * 50 = 800 away from 0, well short of 1e6.
    EXPECT_EQ(curve.FindPosition(-sign), 0);
    EXPECT_EQ(curve.FindPosition(sign * 1e6), 1);
  }
  EXPECT_EQ(BVVector().FindPosition(0.3), 0.3);
}

TEST(Vector, IntegersOfPixels) {
  const BVVector low = Make({0, -1}), high = Make({1, 1});
  u8 bytes[2];
  // 0.998 * 255 = 254.49 becomes 254. In the second element 1 is the upper limit and gives 255.
  Make({0.998, 1.0}).ToUInt8(bytes, low, high);
  EXPECT_EQ(bytes[0], 254);
  EXPECT_EQ(bytes[1], 255);
  Make({std::nan(""), -2}).ToUInt8(bytes, low, high);
  EXPECT_EQ(bytes[0] + bytes[1], 0);
  // Every integer survives the way there and back.
  BVVector v;
  // 65535 is a multiple of 3, so both ends of the range are among the values tried.
  for (i32 i = 0; i < 65536; i += 3) {
    const u16 in[] = {static_cast<u16>(i), static_cast<u16>(65535 - i)};
    u16 out[2];
    v.FromUInt16(in, low, high);
    v.ToUInt16(out, low, high);
    ASSERT_TRUE(in[0] == out[0] && in[1] == out[1]) << i;
  }
  // The vector was empty before and took its dimension from the limits.
  EXPECT_EQ(v.GetDim(), 2);
  EXPECT_ERROR(BVError::ArgErr, v.ToUInt16(nullptr, low, high));
  EXPECT_ERROR(BVError::ArgErr, v.FromUInt8(bytes, low, Make({1})));
}

TEST(Vector, Text) {
  EXPECT_EQ(Make({1, 2.5}).ToText(), "1.000000 2.500000");
  EXPECT_EQ(Make({1, 2}).ToText("%.1f", ";"), "1.0;2.0");
  // Values that print as zero lose their minus sign, and the blank at the end of the format does
  // not trail the last number.
  EXPECT_EQ(Make({-0.0, -0.004, -0.006, -1}).ToText("%.2f "), "0.00 0.00 -0.01 -1.00");
  BVVector v = Make({7, 7, 7});
  v.FromText("0.1 0.2 x 0.3");
  // Reading stops at the x, replaces the three old elements and rounds to single precision, hence
  // the float literals.
  EXPECT_EQ(Values(v), (List{0.1f, 0.2f}));
  BVVector many(3000);
  // Quarters survive both six decimals and single precision, so the bitwise comparison below can
  // hold.
  for (i32 i = 0; i < 3000; ++i) many[i] = i * 0.25;
  v.FromText(many.ToText());
  EXPECT_EQ(v, many);
}

TEST(Vector, StandsInFiles) {
  BVBuffer file;
  Make({1, 2}).WriteStream(file);
  EXPECT_EQ(file.GetString(), "DIM  2\nTYPE 0\nBEGIN_DATA\n1.000000\t2.000000\t\nEND_DATA\n");

  // The type exceeds the signed range: it is written as -2147483647 and turns back into the same
  // 32 bits on reading.
  BVVector v = Make({0.1, -2e-7, 1e20, 0.30000000000000004}, 0x80000001);
  BVBuffer exact;
  // Seventeen significant digits restore a double exactly; the default format would write -2e-7 as
  // -0.000000.
  v.WriteStream(exact, "%.17g");
  exact.PutText("next");
  exact.Seek(0, BVStream::kFromStart);
  // Ten old elements, more than the file holds, must all give way to the four read.
  BVVector read = Make({7, 7, 7, 7, 7, 7, 7, 7, 7, 7});
  read.ReadStream(exact);
  EXPECT_EQ(read, v);
  EXPECT_EQ(read.GetType(), 0x80000001u);
}

TEST(Vector, ReadsWhatOthersWroteIntoFiles) {
  // Keywords match in either case, unknown words are skipped, and # hides the rest of its line,
  // also among the data. Without DIM the dimension is still 0 at BEGIN_DATA, which is the argument
  // error. In the last row 1999999999 elements are missing, more than the 65536 that reading fills
  // with zeros, so it fails before it asks for the memory.
  const struct {
    const char* text;
    i32 error;
    List values;
  } cases[] = {
      {"dim 2 type 5 begin_data 1 2 end_data", 0, {1, 2}},
      {"# DIM 9\nDIM 1\nSOMETHING ELSE\nBEGIN_DATA\n# 3 4\n5 END_DATA", 0, {5}},
      {"DIM 3 BEGIN_DATA 1 END_DATA", 0, {1, 0, 0}},
      {"TYPE 5 BEGIN_DATA 1 END_DATA", BVError::ArgErr, {}},
      {"DIM 2 BEGIN_DATA 1 2 3 END_DATA", BVError::IndexError, {}},
      // Files that end too early, or announce what no memory holds.
      {"DIM 2 TYPE", BVError::IndexError, {}},
      {"DIM 2000000000 BEGIN_DATA 1 2 3", BVError::IndexError, {}},
      {"DIM 2000000000 BEGIN_DATA 1 END_DATA", BVError::IndexError, {}},
  };
  for (const auto& c : cases) {
    BVBuffer file(c.text, std::strlen(c.text));
    BVVector v;
    EXPECT_ERROR(c.error, v.ReadStream(file)) << c.text;
    // After an error the vector may hold part of the data, so its values are compared just for the
    // rows that succeed.
    if (!c.error) {
      EXPECT_EQ(Values(v), c.values) << c.text;
    }
  }
}

}  // namespace
