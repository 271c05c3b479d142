/*
 * Tries the colour exceptions of a device link in turn and keeps those that change the look of the
 * colours little enough. AnalyzeAutoExceptions walks the table kTests: it sends the colours of
 * each possible test through the link as given and through one with the exceptions of the test's
 * group, turns both results into colours with dstAbsTrafo, and lets CompareLinkResults measure the
 * gap. Flags that have passed decide which later tests are possible, so the order of the table
 * matters. LinkResults keeps what a link made of a colour, for tests that ask again.
 */
#include "link/ExceptionAnalysis.h"

#include <algorithm>
#include <cmath>

#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "link/DeviceLink.h"
#include "link/ExceptionFlags.h"
#include "math/linear/PointSet.h"

using namespace BVExceptionFlags;

namespace {

// Indexed by BVLinkMeasure, so the rows must keep the order of that enum. The last row is no
// difference of its own but the share of its limit that the worst judged measure uses up;
// HasPassed looks at nothing else.
constexpr struct {
  const char* name;
  double limit;
} kMeasures[kLinkMeasures] = {{"Delta-DCS (%)", 20}, {"Delta-E", 10},    {"Delta-E00", 4},
                              {"Delta-L00", 2.5},    {"Delta-H00", 2.5}, {"Maximum (%)", 100}};

constexpr double kJustSeen = 1;  // as CIEDE2000

// The colours that the exceptions are about, in the type of the source.
struct TestColors {
  // Starts from RGB, where white without its red is cyan and black with full red is red, and
  // converts to the source type, so the tests need no colours of their own for each type.
  explicit TestColors(u32 type)
      : white(BVColors::GetWhite(type)), black(BVColors::GetBlack(type, BVColors::kBlackInk)) {
    for (i32 i = 0; i < 3; ++i) {
      BVVector primary = BVColors::GetRGBWhite(), secondary = BVColors::GetRGBBlack();
      primary[i] = 0;
      secondary[i] = 255;
      primaries[i] = ConvertColor(type, primary);
      secondaries[i] = ConvertColor(type, secondary);
    }
  }

  // One ink gives 3 colours, at 0, 50 and 100 percent of the way from white to the solid; two inks
  // give 9. The way is a difference because white is not zero in RGB. A direction with a count of
  // 1 is never read, so its vector is a mere placeholder.
  BVMatrix Tints(i32 ink, i32 otherInk = -1) const {
    const BVVector first = primaries[ink] - white;
    const BVVector second = otherInk < 0 ? first : primaries[otherInk] - white;
    return MakeExceptionTestColors(white, {first, kSteps}, {second, otherInk < 0 ? 1 : kSteps},
                                   {white, 1});
  }
  static BVMatrix Solids(const BVVector (&colors)[3]) {
    BVMatrix result;
    for (const BVVector& color : colors) result.InsertColumn(-1, color);
    return result;
  }
  // Three grids, each with one ink more on the way to the next.
  BVMatrix WithBlack() const {
    // Of the 27 colours only 21 differ, as the three steps of black alone stand in each grid.
    // LinkResults calculates the repeated ones once.
    BVMatrix result;
    for (const BVVector& ink : primaries) {
      Add(result, MakeExceptionTestColors(white, {black, kSteps}, {ink, kSteps}, {white, 1}));
    }
    return result;
  }
  BVMatrix PairsWithBlack() const {
    constexpr i32 kPairs[][2] = {{0, 1}, {0, 2}, {1, 2}};
    BVMatrix result;
    for (const auto& [a, b] : kPairs) {
      // The base is half black, so each colour has black in it, with up to two inks on top.
      Add(result, MakeExceptionTestColors(black * 0.5, {primaries[a], kSteps},
                                          {primaries[b], kSteps}, {white, 1}));
    }
    return result;
  }
  static void Add(BVMatrix& colors, const BVMatrix& more) {
    colors = colors.IsEmpty() ? more : ConcatColumns(colors, more);
  }

  static constexpr i32 kSteps = 3;
  BVVector white, black;
  BVVector primaries[3], secondaries[3];  // cyan, magenta, yellow; red, green, blue
};

struct Devices {
  i32 srcChannels, dstChannels;
  u32 linkType;

  bool HaveBlack() const { return srcChannels > 3 && dstChannels > 3; }
};

// Measure i sets bit i: device values (0) and hue (4) give 1 + 16 = 17.
constexpr u32 MeasureBits(std::initializer_list<i32> measures) {
  u32 bits = 0;
  for (const i32 measure : measures) bits |= 1u << measure;
  return bits;
}

// One test. Those that stand together compare with the same link, which has the exceptions of the
// group.
struct Test {
  u32 flag;
  u32 group;
  // Plain function pointers, so the lambdas of the table cannot capture anything; what they need
  // comes as arguments.
  bool (*isPossible)(const Devices& devices, u32 passed);
  BVMatrix (*getColors)(const TestColors& colors);
  u32 notJudged;  // a bit for each measure
};

constexpr auto kAlways = [](const Devices&, u32) { return true; };
// The sets below are what the second link of a group has switched on. An exception is therefore
// judged in the company of its group, not alone.
constexpr u32 kPure = PureBlack | BlackOverprint | LinearizeGray | FilterExceptions | AllPrimaries;
constexpr u32 kMaximum = MaxCMY | MaxRGB | FilterExceptions;
// Tested with the same colours as kMaximum, but with other exceptions, hence a group and a link of
// its own.
constexpr u32 kFull = FullCMY | FullRGB | FilterExceptions;
constexpr u32 kPairs = AllSecondaries | FilterExceptions;
constexpr u32 kMixed = Duplex | Triplex | FilterExceptions;

// A test must stand after those it depends on: LinearizeGray needs PureBlack, FullCMY needs
// MaxCMY, FullRGB needs MaxRGB, Duplex needs LinearizeGray, and Triplex needs Duplex and
// PureSecondaries. Tests of one group must stay adjacent, or its link is built twice.
const Test kTests[] = {
    {PureBlack, kPure,
     [](const Devices& devices, u32) {
       // 4 to 4 and 3 to 3 channels will do, 4 to 3 and 3 to 4 will not. A source with one channel
       // goes with any destination.
       return devices.srcChannels == 1 || (devices.srcChannels > 3) == (devices.dstChannels > 3);
     },
     [](const TestColors& colors) { return BVMatrix(colors.black); },
     MeasureBits({kLinkDeltaDevice, kLinkDeltaHue})},
    {LinearizeGray, kPure, [](const Devices&, u32 passed) { return (passed & PureBlack) != 0; },
     [](const TestColors& colors) {
       const BVVector way = colors.black - colors.white;
       // Five steps from white to black: 0, 25, 50, 75 and 100 percent.
       return MakeExceptionTestColors(colors.white, {way, 5}, {way, 1}, {way, 1});
     },
     MeasureBits({kLinkDeltaDevice, kLinkDeltaLightness, kLinkDeltaHue})},
    {BlackOverprint, kPure,
     [](const Devices& devices, u32) {
       return devices.HaveBlack() && devices.linkType == kLinkKeepSeparation;
     },
     [](const TestColors& colors) {
       constexpr i32 kSteps = TestColors::kSteps;
       const BVVector(&inks)[3] = colors.primaries;
       // Solid black with 0, 50 or 100 percent of each of three inks on top: 27 colours.
       return MakeExceptionTestColors(colors.black, {inks[0], kSteps}, {inks[1], kSteps},
                                      {inks[2], kSteps});
     },
     MeasureBits({kLinkDeltaDevice, kLinkDeltaE2000, kLinkDeltaHue})},
    {PureC, kPure, kAlways, [](const TestColors& colors) { return colors.Tints(0); }, 0},
    {PureM, kPure, kAlways, [](const TestColors& colors) { return colors.Tints(1); }, 0},
    {PureY, kPure, kAlways, [](const TestColors& colors) { return colors.Tints(2); }, 0},
    {MaxCMY, kMaximum, kAlways,
     [](const TestColors& colors) { return TestColors::Solids(colors.primaries); }, 0},
    {MaxRGB, kMaximum, kAlways,
     [](const TestColors& colors) { return TestColors::Solids(colors.secondaries); }, 0},
    {FullCMY, kFull, [](const Devices&, u32 passed) { return (passed & MaxCMY) != 0; },
     [](const TestColors& colors) { return TestColors::Solids(colors.primaries); }, 0},
    {FullRGB, kFull, [](const Devices&, u32 passed) { return (passed & MaxRGB) != 0; },
     [](const TestColors& colors) { return TestColors::Solids(colors.secondaries); }, 0},
    {PureMY, kPairs, kAlways, [](const TestColors& colors) { return colors.Tints(2, 1); }, 0},
    {PureCY, kPairs, kAlways, [](const TestColors& colors) { return colors.Tints(2, 0); }, 0},
    {PureCM, kPairs, kAlways, [](const TestColors& colors) { return colors.Tints(1, 0); }, 0},
    {Duplex, kMixed,
     [](const Devices& devices, u32 passed) {
       return devices.HaveBlack() && (passed & LinearizeGray) != 0;
     },
     [](const TestColors& colors) { return colors.WithBlack(); },
     MeasureBits({kLinkDeltaDevice, kLinkDeltaE2000, kLinkDeltaHue})},
    {Triplex, kMixed,
     [](const Devices&, u32 passed) {
       return (passed & Duplex) != 0 && (passed & PureSecondaries) != 0;
     },
     [](const TestColors& colors) { return colors.PairsWithBlack(); },
     MeasureBits({kLinkDeltaDevice, kLinkDeltaE2000, kLinkDeltaHue})},
};

// A link and the colours that it was asked for: tests share most of theirs.
class LinkResults {
 public:
  explicit LinkResults(const BVPtr<BVTrafoList>& link) : link_(link) {}

  // Gives one column for each of `colors`, in their order. An entry of colors_ and its result
  // share the same index. The first call needs at least one colour, because type and size of the
  // answer come from results_[0].
  BVMatrix Apply(const BVMatrix& colors) {
    BVMatrix missing;
    BVArray<i32> places(colors.GetCols());
    for (i32 i = 0; i < colors.GetCols(); ++i) {
      const BVVector color = colors.GetColumn(i);
      places[i] = Find(color);
      if (places[i] >= 0) continue;
      places[i] = colors_.GetCount();
      // Added before its result is known, so that a second copy in the same matrix is found too.
      // `missing` keeps the same order, which brings the result to this index.
      colors_.Add(color);
      missing.InsertColumn(-1, color);
    }
    if (!missing.IsEmpty()) {
      missing.SetType(colors.GetType());
      // To start threads takes as long as a few colours.
      constexpr i32 kFew = 24;
      // BlackOverprint brings 27 colours, of which black is known from PureBlack; the other 26 are
      // more than kFew and go through ApplyMatrix. The 21 of Duplex do not.
      const BVMatrix found = missing.GetCols() <= kFew ? link_->ApplyColumns(missing)
                                                       : link_->ApplyMatrix(missing, nullptr);
      for (i32 i = 0; i < found.GetCols(); ++i) results_.Add(found.GetColumn(i));
    }
    const u32 type = results_[0].GetType();
    BVMatrix result(results_[0].GetDim(), colors.GetCols(), type);
    for (i32 i = 0; i < colors.GetCols(); ++i) result.SetColumn(i, results_[places[i]]);
    return result;
  }

 private:
  i32 Find(const BVVector& color) const {
    for (i32 i = 0; i < colors_.GetCount(); ++i) {
      if (colors_.GetAt(i) == color) return i;
    }
    return -1;
  }

  BVPtr<BVTrafoList> link_;
  BVArray<BVVector> colors_, results_;
};

// Who asks for the very colours of a press has no use for overprints that are clean but look
// different. Single inks stay clean and solid all the same, as text needs it. A device that takes
// RGB has nothing to keep clean.
bool MustBeExact(u32 flag, i32 intent, u32 srcType, u32 dstType) {
  // From press to press with a relative intent, PureCM must be exact and PureC need not; when the
  // destination takes no inks, both must.
  constexpr u32 kOverprints = MaxRGB | FullRGB | AllSecondaries;
  const bool isExact = !IsPerceptualLikeIntent(intent) || intent == kIntentBlackCompensation;
  return isExact && BVColors::IsInkType(srcType) &&
         (flag & kOverprints || !BVColors::IsInkType(dstType));
}

double GetLightness(const BVMatrix& color) {
  return ConvertColor(kColorLab, color.GetColumn(0))[0];
}

// The size is checked first because a skipped test has empty measures; it fails without a look at
// them. A worst part of exactly 100 still passes.
bool HasPassed(const BVVector& limits, const BVVector& measures) {
  return measures.GetDim() == kLinkMeasures && measures[kLinkWorstPart] <= limits[kLinkWorstPart];
}

}  // namespace

BVExceptionAnalysis AnalyzeAutoExceptions(const BVDeviceLinkParamsEx& given) {
  BVDeviceLinkParamsEx params = given;
  params.tones = BVNew<BVLinkTones>();
  const BVPtr<BVTrafoList> link = NewDeviceLinkTrafo(params);
  const u32 srcType = link->GetSrcType(), dstType = link->GetDstType(0);
  const Devices devices{BVColors::GetChannelCount(srcType), BVColors::GetChannelCount(dstType),
                        params.linkType};
  const TestColors colors(srcType);
  // `results` serves the whole run. `otherResults` is replaced before its first use, since `group`
  // starts at 0 and no test has that group.
  LinkResults results(link), otherResults(nullptr);
  const auto add = [&](u32 flags, u32 flag) {
    return CalcExceptionFlags(flags, srcType, dstType, -1, flags | flag);
  };

  BVExceptionAnalysis result{.passed = FilterExceptions, .rejected = 0, .report = BVString()};
  u32 tested = FilterExceptions, group = 0;
  for (const Test& test : kTests) {
    BVVector limits(kLinkMeasures), measures;
    for (i32 i = 0; i < kLinkMeasures; ++i) {
      // A limit of -1 takes the measure out of both the judgement and the report.
      limits[i] = test.notJudged >> i & 1 ? -1 : kMeasures[i].limit;
    }
    // An impossible test leaves `measures` empty but still enters `tested` below, and so ends up
    // among the rejected.
    if (test.isPossible(devices, result.passed)) {
      // Built at the first possible test of a group: without black on both sides, Duplex and
      // Triplex are skipped and their link is never made.
      if (group != test.group) {
        group = test.group;
        BVDeviceLinkParams changed = params;
        changed.SetExceptions(0, group, 0, 80, BVString());
        otherResults = LinkResults(NewDeviceLinkTrafo(changed));
      }
      const BVMatrix source = test.getColors(colors);
      const BVMatrix deviceA = results.Apply(source);
      const BVMatrix deviceB = otherResults.Apply(source);
      const BVMatrix colorsA = params.dstAbsTrafo->ApplyMatrix(deviceA),
                     colorsB = params.dstAbsTrafo->ApplyMatrix(deviceB);
      if (MustBeExact(test.flag, params.intent, srcType, dstType)) {
        // A Delta-E00 of 2 is 50 percent of the usual limit of 4, but 200 percent of this one, and
        // fails.
        limits[kLinkDeltaE2000] = kJustSeen;
      }
      // Nobody minds text that is darker than the mixture would be.
      if (test.flag == PureBlack && GetLightness(colorsB) < GetLightness(colorsA)) {
        limits[kLinkDeltaE2000] = limits[kLinkDeltaLightness] = -1;
      }
      measures = CompareLinkResults(deviceA, colorsA, deviceB, colorsB, limits);
    }
    tested = add(tested, test.flag);
    if (HasPassed(limits, measures)) result.passed = add(result.passed, test.flag);
    result.report += GetExceptionName(test.flag);
    result.report += ":\n";
    result.report += FormatExceptionReport(limits, measures) + "\n";
  }
  // Taken before `passed` may be cleared, or FilterExceptions, which both sets start with, would
  // count as rejected when nothing else has passed.
  result.rejected = tested & ~result.passed;
  if (result.passed == FilterExceptions) result.passed = 0;
  return result;
}

u32 ApplyAutoExceptionFlags(u32 flags, u32 added, u32 rejected) {
  // Comes before AutoOff, so that with both set a rejected flag is also taken from those just
  // added.
  if (flags & AutoOn) flags |= added;
  if (flags & AutoOff) {
    // The flag for a whole set is spelled out first, so that one ink can be taken away while the
    // others stay.
    if (flags & PurePrimaries) flags |= AllPrimaries;
    if (flags & PureSecondaries) flags |= AllSecondaries;
    flags &= ~rejected;
  }
  return flags;
}

BVMatrix MakeExceptionTestColors(const BVVector& base, const BVTestDirection& first,
                                 const BVTestDirection& second, const BVTestDirection& third) {
  const auto step = [](BVVector color, const BVTestDirection& direction, i32 i) {
    // The first step skips the division, which would be by zero for a count of 1. A count of 3
    // gives the factors 0, 0.5 and 1.
    if (i > 0) color += direction.way * (i / (direction.count - 1.0));
    return color;
  };
  const i32 counts[] = {std::max(first.count, 1), std::max(second.count, 1),
                        std::max(third.count, 1)};
  BVMatrix result(base.GetDim(), counts[0] * counts[1] * counts[2], base.GetType());
  i32 column = 0;
  // The third direction runs fastest: the colour of i, j, k is column (i * counts[1] + j) *
  // counts[2] + k.
  for (i32 i = 0; i < counts[0]; ++i) {
    for (i32 j = 0; j < counts[1]; ++j) {
      for (i32 k = 0; k < counts[2]; ++k) {
        result.SetColumn(column++, step(step(step(base, first, i), second, j), third, k));
      }
    }
  }
  return result;
}

// Each measure keeps its largest absolute value over all columns, so the figures of one result may
// come from different colours. Column i must stand for the same source colour in all four
// matrices.
BVVector CompareLinkResults(const BVMatrix& deviceA, const BVMatrix& colorsA,
                            const BVMatrix& deviceB, const BVMatrix& colorsB,
                            const BVVector& limits) {
  BVVector result(kLinkMeasures);
  const auto raise = [&](BVLinkMeasure measure, double value) {
    result[measure] = std::max(result[measure], std::fabs(value));
  };
  const BVColorDifference e76(kDeltaE76), e2000(kDeltaE2000);
  for (i32 i = 0; i < deviceA.GetCols(); ++i) {
    const BVVector a = colorsA.GetColumn(i), b = colorsB.GetColumn(i);
    raise(kLinkDeltaDevice, MaxDistance(deviceA.GetColumn(i), deviceB.GetColumn(i)));
    raise(kLinkDeltaE76, e76.CalcDelta(a, b));
    const BVVector delta = e2000.CalcDeltaVector(a, b);
    raise(kLinkDeltaE2000, e2000.CalcNorm(delta));
    raise(kLinkDeltaLightness, delta[0]);
    raise(kLinkDeltaHue, delta[2]);
  }
  // Must precede the loop below, which holds this value against a limit in percent.
  result[kLinkDeltaDevice] *= 100 / BVColors::GetValueRange(deviceA.GetType());
  for (i32 i = 0; i < kLinkWorstPart; ++i) {
    // A Delta-E of 6 against 10 makes 60 and a Delta-E00 of 3 against 4 makes 75, so the worst
    // part is 75. Limits of 0 or less never get into the division.
    if (limits[i] > 0) raise(kLinkWorstPart, result[i] / limits[i] * limits[kLinkWorstPart]);
  }
  return result;
}

BVString FormatExceptionReport(const BVVector& limits, const BVVector& measures) {
  if (measures.GetDim() < kLinkMeasures) return "=> not ok (skipped)\n";
  BVString text;
  for (i32 i = 0; i < kLinkMeasures; ++i) {
    if (limits[i] > 0) {
      text += BVString::Format("%s = %.1f (%.1f)\n", kMeasures[i].name, measures[i], limits[i]);
    }
  }
  return text + (HasPassed(limits, measures) ? "=> ok\n" : "=> not ok\n");
}
