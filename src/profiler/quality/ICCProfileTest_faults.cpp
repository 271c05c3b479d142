// What is wrong with the tables of a press shows without its measurements, as far as they say
// things twice: how inks look and how to print that colour, the tints and the solid that they lead
// to, one gray and the next. Where these disagree, one of them is wrong. Tables that are wrong in
// the same way agree, such as those of another paper.
#include <algorithm>
#include <cmath>

#include "base/settings/TestResult.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/LutStages.h"
#include "icc/profile/ProfileInks.h"
#include "icc/trafo/ICCLutTrafos.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"
#include "profiler/quality/ICCProfileTest.h"
#include "profiler/quality/TestText.h"

namespace {

// In CIEDE2000. Sound profiles, of other programs too, stay below three quarters of these.
constexpr double kMedianLimit = 1.6, kMostLimit = 6.5, kSolidLimit = 4.5, kGrayLimit = 2.5;
constexpr double kRiseLimit = 0.5;   // of L*
constexpr double kInkTolerance = 3;  // percent
constexpr i32 kFewestPoints = 9;     // with fewer, sound tables miss by more than that
constexpr double kAboveBlack = 10;   // of L*: what is darker may be out of reach

BVMatrix MakeGrays() {
  BVMatrix grays(3, 101, kColorLab);
  for (i32 i = 0; i <= 100; ++i) grays.At(0, i) = 100 - i;
  return grays;
}

BVString GetGrayName(i32 index) {
  return BVString::Format("L* %d", 100 - index);
}

}  // namespace

struct BVICCProfileTest::Faults {
  explicit Faults(BVICCProfileTest& test)
      : test(test),
        profile(*test.profile_),
        type(IsRGB() ? u32{kColorCMY} : profile.GetColorSpace()),
        inkCount(BVColors::GetChannelCount(type)),
        isOurs(test.settings_->GetString("ProfileType") == "Printer"),
        printable(ConvertColors(type, test.GetTestColors())) {
    const BVVector black = GetInks(BVMatrix(BVColors::GetLabBlack()), kIntentRelative).GetColumn(0);
    darkest = GetColors(BVMatrix(black), kIntentRelative).Get(0, 0) + kAboveBlack;
    const double mostInk = std::min(black.GetSum(), 250.0);
    const BVMatrix colors = GetColors(printable, kIntentRelative);
    BVArray<i32> chosen;
    for (i32 i = 0; i < colors.GetCols(); ++i) {
      const double lightness = colors.Get(0, i),
                   chroma = std::hypot(colors.Get(1, i), colors.Get(2, i));
      hasGrays |= std::abs(lightness - 50) < 15 && chroma < 4;
      if (lightness > darkest && printable.GetColumn(i).GetSum() <= mostInk) chosen.Add(i);
    }
    printable = SelectColumns(printable, chosen);
  }

  BVMatrix GetColors(const BVMatrix& inks, i32 intent) const {
    const BVMatrix device = ConvertColors(profile.GetColorSpace(), inks);
    return ConvertColors(kColorLab, test.GetForward(profile, intent)->ApplyMatrix(device));
  }
  BVMatrix GetInks(const BVMatrix& colors, i32 intent) const {
    const BVMatrix pcs = ConvertColors(profile.GetPCS(), colors);
    return ConvertColors(type, test.GetInverse(profile, intent)->ApplyMatrix(pcs));
  }
  // A printer that is driven like a screen counts as one of cyan, magenta and yellow.
  bool IsRGB() const { return profile.GetColorSpace() == kColorRGB; }

  // Of RGB also red, green and blue.
  BVMatrix MakeSolids() const {
    BVMatrix solids(inkCount, IsRGB() ? 2 * inkCount : inkCount, type);
    for (i32 i = 0; i < solids.GetCols(); ++i) {
      for (i32 ink = 0; ink < inkCount; ++ink) {
        if ((ink == i % inkCount) == (i < inkCount)) solids.At(ink, i) = 100;
      }
    }
    return solids;
  }

  void Add(i32 index, i32 intent, const BVString& text) {
    const BVString key = test.BeginResult(index, intent);
    BVTestResult::SetResultText(test.results_, key, text);
    BVTestResult::SetSuccess(test.results_, key, false);
  }

  // How far a gray is off, as far as the press could do better: few inks may have no neutral gray.
  double CalcGrayMiss(const BVVector& gray, const BVVector& printed, i32 intent) {
    const double miss = difference.CalcDelta(gray, printed);
    if (miss <= kGrayLimit || inkCount > 3) return miss;
    BVMatrix& reach = printableByFew[intent];
    if (reach.IsEmpty()) {
      reach = GetColors(MakeGridPatches(type, inkCount < 3 ? 101 : 21), intent);
    }
    double nearest = miss;
    for (i32 i = 0; i < reach.GetCols(); ++i) {
      nearest = std::min(nearest, difference.CalcDelta(gray, reach.GetColumn(i)));
    }
    return miss - nearest;
  }

  // How far a solid, the first of four colours, is from where even steps of its tint lead. They are
  // even to the eye or, with little dot gain, in the light that the areas without ink leave.
  double CalcLeap(const BVMatrix& tints) const {
    constexpr double kEye = 3;
    const BVMatrix xyz = ConvertColors(kColorXYZ, tints);
    double leap = HUGE_VAL;
    for (const double exponent : {1.0, 1.5, 2.0, kEye}) {
      BVVector solid(3, kColorXYZ);
      for (i32 i = 0; i < 3; ++i) {
        const auto get = [&](i32 tint) {
          return std::pow(std::max(xyz.Get(i, tint), 0.0), 1 / exponent);
        };
        solid[i] = std::pow(std::max(get(3) + 3 * (get(1) - get(2)), 0.0), exponent);
      }
      leap =
          std::min(leap, difference.CalcDelta(ConvertColor(kColorLab, solid), tints.GetColumn(0)));
    }
    return leap;
  }

  // A solid and three tints of an ink, so many percent apart.
  BVMatrix GetTints(i32 ink, i32 step, i32 intent) const {
    BVMatrix tints(inkCount, 4, type);
    for (i32 i = 0; i < 4; ++i) tints.At(ink, i) = 100 - step * i;
    return GetColors(tints, intent);
  }

  // The same for the last points of the table. A wrong solid shows there as well; what only longer
  // steps show is a curve that the press has, such as those of gravure, or of inkjets that print
  // half the ink nearly as all of it.
  BVMatrix GetLastPoints(i32 ink, i32 intent) const {
    const BVPtr<BVICCLutTag> table = GetLutTag(profile, profile.GetA2BSignature(intent));
    const BVICCLutCurves curves(*table, BVICCLutCurves::kInput, 0);
    BVMatrix tints(inkCount, 4, type);
    for (i32 i = 0; i < 4; ++i) {
      BVVector place(inkCount);
      place[ink] = 1 - i / (table->GetShape().gridSize - 1.0);
      tints.At(ink, i) = 100 * curves.ApplyInverseCurves(place)[ink];
    }
    return GetColors(tints, intent);
  }

  // Three even steps of a tint lead to its solid without a leap.
  void FindWrongSolid(i32 intent) {
    // Long steps see what short ones miss behind the steep curves of newspapers.
    constexpr struct {
      i32 step;
      double limit;
    } kSteps[] = {{25, 5.2}, {17, 3.3}};
    if (profile.GetLutInfo(profile.GetA2BSignature(intent)) < kFewestPoints) {
      if (intent == kIntentRelative) CompareSolidsWithList();
      return;
    }
    for (const auto& [step, limit] : kSteps) {
      if (step < 25 && intent != kIntentRelative) return;
      RunningStatistics leaps;
      for (i32 ink = 0; ink < inkCount; ++ink) {
        const BVMatrix colors = GetTints(ink, step, intent);
        // Perceptual tables stretch what is dark, and all colours where the black has one. They end
        // at the light of the paper, others at twice that.
        constexpr double kEnd = 199;
        const double lightness = colors.Get(0, 0);
        const bool isStretched =
            intent != kIntentRelative && (!hasGrays || lightness < 30 || lightness > 100);
        const bool isCut = ConvertColor(kColorXYZ, colors.GetColumn(0)).GetMax() > kEnd;
        double leap = isStretched || isCut ? 0 : CalcLeap(colors);
        if (leap >= limit && CalcLeap(GetLastPoints(ink, intent)) < limit / 2) leap = 0;
        leaps.Add(leap);
      }
      if (leaps.GetMax() < limit) continue;
      return Add(kTestColorantsA2B, intent,
                 FillTestText("ICCTestWrongSolid", "solid %s is %.1f off what its tints lead to",
                              leaps.GetMax(), GetInkName(leaps.GetMaxIndex())));
    }
  }

  // Tables of many inks have too few points for tints. Our profiles also list the colour of each
  // solid, unless somebody chose another one for the list.
  void CompareSolidsWithList() {
    if (!isOurs || !profile.FindTag(FourCC("clrt"))) return;
    const BVMatrix colors = GetColors(MakeSolids(), kIntentRelative);
    RunningStatistics misses;
    for (i32 ink = 0; ink < inkCount; ++ink) {
      const BVString chosen = test.settings_->GetString(BVString::Format("ChannelInfo%d", ink));
      const BVVector listed = GetProfileInkColor(profile, ink, false);
      const bool isListed = listed.GetDim() > 0 && chosen.ReplaceChar(';', ',').FindChar(',') < 0;
      misses.Add(isListed
                     ? difference.CalcDelta(ConvertColor(kColorLab, listed), colors.GetColumn(ink))
                     : 0);
    }
    if (misses.GetMax() < kSolidLimit) return;
    Add(kTestColorantsA2B, kIntentRelative,
        FillTestText("ICCTestSolidMisses", "solid %s is %.1f off its color in the list of inks",
                     misses.GetMax(), GetInkName(misses.GetMaxIndex())));
  }

  // Grays grow darker all the way, and have no colour but that of a black which has one.
  void FindWrongGray(i32 intent) {
    if (!hasGrays && intent != kIntentRelative) return;  // colours that take the place of grays
    const BVMatrix printed = GetColors(GetInks(MakeGrays(), intent), kIntentRelative);
    const auto getGray = [&](i32 i) { return BVVector(3, kColorLab, printed.Get(0, i), 0, 0); };
    RunningStatistics rises, casts;
    double lowest = printed.Get(0, 0);
    for (i32 i = 0; i < printed.GetCols(); ++i) {
      const double lightness = printed.Get(0, i);
      rises.Add(lightness - lowest);
      lowest = std::min(lowest, lightness);
      casts.Add(lightness > darkest
                    ? CalcGrayMiss(getGray(i), printed.GetColumn(i), kIntentRelative)
                    : 0);
    }
    // Perceptual grays lead to a black with a cast in small steps.
    const i32 black = printed.GetCols() - 1;
    const double ofBlack =
        intent == kIntentRelative
            ? 0
            : 0.25 * difference.CalcDelta(getGray(black), printed.GetColumn(black));
    if (rises.GetMax() > kRiseLimit) {
      Add(kTestGrayBalance, intent,
          FillTestText("ICCTestGrayRises", "%s is %.1f lighter than a gray before it",
                       rises.GetMax(), GetGrayName(rises.GetMaxIndex())));
    } else if (hasGrays && casts.GetMax() > kGrayLimit + ofBlack) {
      Add(kTestGrayBalance, intent,
          FillTestText("ICCTestGrayCast", "%s has a cast of %.1f", casts.GetMax(),
                       GetGrayName(casts.GetMaxIndex())));
    }
  }

  // What inks look like is printed with about the same inks. Perceptual tables of other programs
  // need not lead back, nor need those with a least amount of each ink.
  void FindWrongColors(i32 intent) {
    if (intent != kIntentRelative && !isOurs) return;
    if (!test.settings_->GetString("ClipMinOutValues").IsEmpty()) return;
    const auto goThereAndBack = [&](const BVMatrix& inks) {
      const BVMatrix colors = GetColors(inks, intent);
      return difference.CalcDeltas(colors, GetColors(GetInks(colors, intent), intent));
    };
    const BVMatrix solids = MakeSolids();
    RunningStatistics solidMisses, grayMisses;
    const BVVector ways = goThereAndBack(solids), lightness = GetColors(solids, intent).GetRow(0);
    for (i32 ink = 0; ink < ways.GetDim(); ++ink) {
      // Tables end at twice the light of the paper, and some white inks have more.
      solidMisses.Add(lightness[ink] > 101 ? 0 : ways[ink]);
    }
    const BVMatrix grays = MakeGrays(), back = GetColors(GetInks(grays, intent), intent);
    for (i32 i = 0; hasGrays && back.Get(0, i) > darkest && i < 100; ++i) {
      grayMisses.Add(CalcGrayMiss(grays.GetColumn(i), back.GetColumn(i), intent));
    }
    // Perceptual tables mix the deepest of many inks with others like them, and lose some chroma.
    // So do those of RGB for blue.
    const bool losesChroma = intent != kIntentRelative && (inkCount > 4 || IsRGB());
    // Tables of displays are often coarse, with curves that make up for it.
    const double patience = profile.GetDeviceClass() == FourCC("mntr") ? 2 : 1;
    const double solidLimit = patience * (losesChroma ? 1.5 * kSolidLimit : kSolidLimit);
    BVVector misses = goThereAndBack(printable);
    misses.Sort();
    const double median = Median(misses);
    const double most = misses.GetDim() > 0 ? misses[misses.GetDim() * 98 / 100] : 0;
    if (median > patience * kMedianLimit) {
      Add(kTestIntegrityPCS, intent,
          FillTestText("ICCTestColorsMiss", "half of the colors come back %.1f off or more",
                       median));
    } else if (solidMisses.GetMax() > solidLimit) {
      Add(kTestIntegrityPCS, intent,
          FillTestText("ICCTestColorMisses", "%s comes back %.1f off", solidMisses.GetMax(),
                       GetInkName(solidMisses.GetMaxIndex())));
    } else if (grayMisses.GetMax() > patience * kGrayLimit) {
      Add(kTestIntegrityPCS, intent,
          FillTestText("ICCTestColorMisses", "%s comes back %.1f off", grayMisses.GetMax(),
                       GetGrayName(grayMisses.GetMaxIndex())));
    } else if (intent == kIntentRelative && most > patience * kMostLimit) {
      Add(kTestIntegrityPCS, intent,
          FillTestText("ICCTestSomeColorsMiss", "some colors come back %.1f off or more", most));
    }
  }

  // Only the settings of a profile can tell what its press allows. But no press needs ink that
  // makes nothing darker.
  void FindTooMuchInk(i32 intent) {
    if (test.settings_->GetString("InkTotal").IsEmpty()) return FindUselessInk(intent);
    const double limit = test.settings_->GetDouble("InkTotal");
    RunningStatistics totals;
    const BVMatrix colors = GetColors(test.GetTestColors(), intent);
    const BVMatrix inks = GetInks(ConcatColumns(colors, MakeGrays()), intent);
    for (i32 i = 0; i < inks.GetCols(); ++i) totals.Add(inks.GetColumn(i).GetSum());
    if (totals.GetMax() <= limit + kInkTolerance) return;
    Add(kTestBlackPointPCS2DCS, intent, DescribeTooMuchInk(totals.GetMax(), limit));
  }

  void FindUselessInk(i32 intent) {
    constexpr double kAsDark = 0.5;   // of L*
    constexpr double kMostMore = 75;  // percent; sound profiles for newspapers have up to 46
    const BVMatrix inks = GetInks(MakeGrays(), intent), colors = GetColors(inks, kIntentRelative);
    double total = 0, enough = 0;
    for (i32 gray = 0; gray < inks.GetCols(); ++gray) {
      i32 first = 0;
      while (colors.Get(0, first) > colors.Get(0, gray) + kAsDark) ++first;
      const double needed = inks.GetColumn(first).GetSum(), used = inks.GetColumn(gray).GetSum();
      if (used - needed <= total - enough) continue;
      total = used;
      enough = needed;
    }
    if (total - enough <= kMostMore) return;
    Add(kTestBlackPointPCS2DCS, intent,
        FillTestText("ICCTestUselessInk", "%.1f%% of ink, and %s%% are as dark", total,
                     BVString::Format("%.0f", enough)));
  }

  BVString GetInkName(i32 ink) const {
    constexpr const char* kNames[] = {"Cyan", "Magenta", "Yellow", "Red", "Green", "Blue"};
    if (IsRGB()) return kNames[ink];
    return GetProfileInkName(profile, ink, false, BVColors::kLongName);
  }

  BVICCProfileTest& test;
  const BVICCProfile& profile;
  const BVColorDifference difference{kDeltaE2000};
  u32 type;
  i32 inkCount;
  bool isOurs;
  BVMatrix printable;          // inks that the press can print, and that are not too dark
  BVMatrix printableByFew[3];  // what two or three inks look like, for each intent
  double darkest = 0;
  bool hasGrays = false;
};

void BVICCProfileTest::FindFaults() {
  constexpr i32 kFewestOfRGB = 12;  // quick profiles of other programs have less, and miss by more
  const u32 space = profile_->GetColorSpace();
  const bool isRGB = space == kColorRGB;
  const u32 deviceClass = profile_->GetDeviceClass();
  const bool isDisplay = isRGB && deviceClass == FourCC("mntr");
  const bool isPrinter = deviceClass == FourCC("prtr") && (isRGB || BVColors::IsInkType(space));
  if (!isDisplay && !isPrinter) return;
  try {
    Faults faults(*this);
    for (const i32 intent : {kIntentPerceptual, kIntentRelative, kIntentSaturation}) {
      // Nobody knows the tones and the inks behind RGB.
      if (!isRGB) faults.FindWrongSolid(intent);
      const i32 points = profile_->GetLutInfo(profile_->GetB2ASignature(intent));
      if (points < (isRGB && isPrinter ? kFewestOfRGB : kFewestPoints)) continue;
      if (isPrinter) faults.FindWrongGray(intent);
      faults.FindWrongColors(intent);
      if (!isRGB) faults.FindTooMuchInk(intent);
    }
  } catch (const BVError& error) {
    // The other tests tell which table is missing or damaged.
    if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw;
  }
}
