// Tests of device links: against the profiles they were made of, what stays pure in them, and how
// much ink they save.
#include <algorithm>
#include <cmath>

#include "base/settings/GlobalSettings.h"
#include "base/settings/TestResult.h"
#include "chart/model/ColorSet.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ProfileSettings.h"
#include "link/ExceptionFlags.h"
#include "math/linear/Statistics.h"
#include "profiler/quality/ICCProfileTest.h"
#include "profiler/quality/TestText.h"

// Whether a kind of colour comes out as one of its kind.
struct BVICCProfileTest::Check {
  const char* key;    // of the entry
  // AddCheck stores a kept property as "Values/" plus this name. For a lost one the same name
  // labels the coloured result, next to the word NO.
  const char* value;  // the name of the property
  BVString title;
  // Stays -1 as long as no patch has failed; AddCheck and DescribeDeviation read a negative index
  // as a pass. Any other value is a column of the tested colours.
  i32 failing = -1;      // the worst patch
  // Stays 0 for checks that only know yes or no, and AddCheck then leaves out the maximum
  // deviation.
  double deviation = 0;  // and how far it is off
  BVVector color = {};   // what is shown for it
  BVString text = {};
};

namespace {

// The space at the end matters, since the rest of the title is appended directly. TestSaveInk also
// passes this text to Guard as its key.
constexpr const char* kSaveInk = "Save Ink ";  // begins the titles of that test's entries

BVPtr<BVICCProfile> ReadProfile(const BVFileSpec& file) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(file);
  return profile;
}

BVString Yes() {
  return GetTestText("ICCTestYES", "YES");
}

BVString ToNumbers(const BVVector& color) {
  return color.ToText("%.0f", " ");
}

// The deviation is printed with one decimal and the patch as whole numbers, taken from the column
// of the colours passed in. A negative patch must return first, because it is no valid column.
BVString DescribeDeviation(i32 patch, double deviation, const BVMatrix& colors) {
  if (patch < 0) return Yes();
  return FillTestText("ICCTestNOmaxdeviation", "NO (maximum deviation: %.1f at %s)", deviation,
                      ToNumbers(colors.GetColumn(patch)));
}

// One threshold serves all purity checks, so that an ink of 0.004 left by rounding does not turn a
// pure colour into a mixed one.
constexpr double kLeastInk = 0.01;  // percent: less than that is no ink, but how tables are stored

// Black counts like the others: 50 0 0 30 has two inks, and 50 0.005 0 0 has one.
i32 CountInks(const BVVector& cmyk) {
  i32 count = 0;
  for (const double ink : cmyk) count += ink >= kLeastInk;
  return count;
}

// Colours as inks. Where there is no black ink, the gray in them counts as black, however dark.
BVVector ToInks(const BVVector& color) {
  const u32 type = color.GetType();
  if (type == kColorCMYK || BVColors::IsNColorType(type)) return ConvertColor(kColorCMYK, color);
  // The part that cyan, magenta and yellow share moves to the fourth place. A CMY of 30 50 20 has
  // a gray of 20 and becomes 10 30 0 20. A neutral RGB colour thus ends up with black alone, and
  // the gray check can treat it like a CMYK one.
  const BVVector cmy = ConvertColor(kColorCMY, color);
  const double gray = cmy.GetMin();
  return BVVector(4, kColorCMYK, cmy[0] - gray, cmy[1] - gray, cmy[2] - gray, gray);
}

// So many inks, or one more with black.
bool IsOf(const BVVector& cmyk, i32 inks) {
  const i32 count = CountInks(cmyk);
  // With inks = 1, 50 0 0 30 passes because its second ink is black, while 50 40 0 0 does not.
  // Black is compared with 0 here, not with kLeastInk, but it has to be among the counted inks to
  // help.
  return count <= inks || (count == inks + 1 && cmyk[3] > 0);
}

// The most that a colour has of inks that it did not have before; 0 without such inks.
double GetNewInk(const BVVector& before, const BVVector& after) {
  double most = 0;
  for (i32 i = 0; i < 4; ++i) {
    // Only channels that were exactly 0 before are looked at. From 0 50 0 0 to 3 60 0 1 the answer
    // is 3; the 10 more of magenta do not matter, as that ink was there already.
    if (before[i] == 0) most = std::max(most, after[i]);
  }
  return most;
}

}  // namespace

// False for a link that does not know its profiles, or whose intent changes colours for good.
bool BVICCProfileTest::ReadLinkProfiles(i32 intent, BVFileSpec& source,
                                        BVFileSpec& destination) const {
  bool hasSource = false, hasDestination = false;
  // The second argument selects the end of the link: false for the source profile, true for the
  // destination. Both paths are set even if the function then returns false, so callers must not
  // use them in that case.
  source.SetPath(GetDeviceLinkProfile(*profile_, false, false, &hasSource));
  destination.SetPath(GetDeviceLinkProfile(*profile_, true, false, &hasDestination));
  // With other intents the link is accepted only if both ends are the same profile.
  return hasSource && hasDestination &&
         (intent == kIntentRelative || intent == kIntentAbsolute || source == destination);
}

bool BVICCProfileTest::TestDeviceLinkIntegrityDCS() {
  BVFileSpec source, destination;
  // This comes before BeginResult, so a link that cannot be compared begins no result at all.
  if (!ReadLinkProfiles(intent_, source, destination)) return false;
  const BVString key = BeginResult(kTestDeviceLinkIntegrityDCS, intent_);
  return Guard(key, false, [&] {
    const BVPtr<BVICCProfile> from = ReadProfile(source), to = ReadProfile(destination);
    ClearColorValues();
    const BVMatrix colors = GetTestColors();
    // Rebuilds what the link should give: forward through the source profile, then back through
    // the destination, both with the intent under test. The comparison is made in device values of
    // the destination, without a detour over Lab.
    const BVMatrix expected =
        GetInverse(*to, intent_)->ApplyMatrix(GetForward(*from, intent_)->ApplyMatrix(colors));
    return EvaluateDistances(expected, GetForward(*profile_, intent_)->ApplyMatrix(colors), key,
                             "DLOutputDCSIntegrityAverageLimit", "DLOutputDCSIntegrityMaxLimit");
  });
}

bool BVICCProfileTest::TestDeviceLinkIntegrityPCS() {
  // The intent is the one the link was made with, as its settings say, and not intent_ as in the
  // DCS test. The result is therefore begun with -1 in place of an intent.
  const i32 intent = settings_->GetInt("Rendering");
  BVFileSpec source, destination;
  if (!ReadLinkProfiles(intent, source, destination)) return false;
  const BVString key = BeginResult(kTestDeviceLinkIntegrityPCS, -1);
  // Between two different profiles colours are judged relative to the paper, so that a different
  // white is not counted as an error. With one profile on both ends the paper is the same and
  // absolute values can be compared.
  const i32 viewIntent = source == destination ? kIntentAbsolute : kIntentRelative;
  return Guard(key, false, [&] {
    const BVPtr<BVICCProfile> from = ReadProfile(source), to = ReadProfile(destination);
    ClearColorValues();
    const BVMatrix colors = GetTestColors();
    // The link's result and, for type "0", the expected colours go through this same view, so that
    // differences come from the link and not from the way of looking at it.
    const BVPtr<BVTrafo> view = GetForward(*to, viewIntent);
    const BVMatrix result = view->ApplyMatrix(GetForward(*profile_, intent)->ApplyMatrix(colors));
    BVMatrix expected;
    // For type "0" the expected colours pass the destination's inverse too, so what that profile
    // cannot reproduce is not held against the link. For other types the source colour itself is
    // the goal, and such limits show up as distance.
    if (settings_->GetString("DLType") == "0") {
      expected = view->ApplyMatrix(
          GetInverse(*to, intent)->ApplyMatrix(GetForward(*from, intent)->ApplyMatrix(colors)));
    } else {
      expected = GetForward(*from, viewIntent)->ApplyMatrix(colors);
    }
    // Both sides are brought to Lab first, whatever connection space the profiles use, because the
    // distances are meant as colour differences.
    return EvaluateDistances(ConvertColors(kColorLab, expected), ConvertColors(kColorLab, result),
                             key, "DLOutputPCSIntegrityAverageLimit",
                             "DLOutputPCSIntegrityMaxLimit");
  });
}

// Extra source channels that are empty must leave the shared ones as they are.
bool BVICCProfileTest::TestMergeDeviceLink() {
  constexpr i32 kSteps = 11;
  // Bounds the size of the grid, which grows with the power of the shared channels. Six channels
  // keep 11 steps (1,771,561 patches); seven go down to 7 steps (823,543), since 8 steps would
  // make 2,097,152. There are at least 2 steps, so that both ends of each channel stay in the
  // grid.
  constexpr double kMostColors = 2e6;
  constexpr double kLimit = 0.01;
  const BVString key = BeginResult(kTestMergeDeviceLink, 0);
  const u32 source = profile_->GetColorSpace(), destination = profile_->GetPCS();
  const i32 channels = BVColors::GetChannelCount(source),
            shared = BVColors::GetChannelCount(destination);
  ClearColorValues();
  // Without extra channels there is nothing to merge. That counts as done, though the result has
  // already been begun.
  if (channels <= shared) return true;
  Guard(key, true, [&] {
    const BVPtr<BVTrafo> forward = GetForward(*profile_, kIntentPerceptual);
    // The extra channels stay empty, so a grid of the shared ones says everything.
    i32 steps = kSteps;
    while (steps > 2 && std::pow(steps, shared) > kMostColors) --steps;
    const BVMatrix grid = MakeGridPatches(BVColors::GetNCLRColorType(shared), steps);
    BVMatrix colors(channels, grid.GetCols(), source);
    // Shared channels are expected to come first in the source, in the order of the destination.
    // Rows from shared on are not written, and the test relies on them being 0.
    for (i32 i = 0; i < shared; ++i) colors.SetRow(i, grid.GetRow(i));
    BVMatrix result = forward->ApplyMatrix(colors);
    // RGB results run to 255 while the grid they are compared with runs to 100, so 255 has to
    // become 100 before distances mean anything.
    if (destination == kColorRGB) result = result * (100 / 255.0);
    const bool passed = EvaluateDistances(
        colors, BVSetColorTypeTrafo(0, source).ApplyMatrix(result), key, kLimit, kLimit);
    // The verdict goes into the entry. Neither the lambda nor the method reports it: both return
    // true even if the distances are over the limit.
    BVTestResult::SetSuccess(results_, key, passed);
    return true;
  });
  return true;
}

// A colour that changed its kind fails only where the link has promised otherwise.
void BVICCProfileTest::AddCheck(const Check& check, bool isPromised) {
  // Two things are kept apart: whether the colour changed, which decides what is shown, and
  // whether that is an error. A changed gray without a promise shows NO and still has Success set
  // to true.
  const bool failed = check.failing >= 0;
  BVDataBase& entry = NewEntry(check.key, "Preservation", check.title);
  if (failed) {
    entry.SetString("ColorValues/Result/Name", check.value);
    entry.SetString("ColorValues/Result/Value", GetTestText("ICCTestNO", "NO"));
    if (check.deviation > 0) {
      entry.SetString("ColorValues/MaximumDeviation", BVString::Format("%.2f", check.deviation));
    }
    entry.SetString("ColorValues/Vector", BVColors::ColorToString(check.color));
    entry.SetString("ColorValues/ColorSpace", BVColors::GetTypeName(check.color.GetType()));
  } else {
    entry.SetString(BVString("Values/") + check.value, Yes());
  }
  entry.SetBool("Success", !failed || !isPromised);
  entry.SetString("ResultText", check.text);
}

// Runs the test colours through the link once and shares the result between the purity checks and
// the ink amounts. The verdicts are in the entries; the return value is false in any case.
bool BVICCProfileTest::TestDeviceLinkPurity() {
  Guard("Device Link Purity ", false, [&] {
    ClearColorValues();
    const BVMatrix colors = GetTestColors();
    const BVMatrix results = GetForward(*profile_, intent_)->ApplyMatrix(colors);
    AddPurity(colors, results);
    // Sums and maxima of channels mean an amount of ink only if the destination is an ink space,
    // so links to RGB, for example, skip this.
    if (BVColors::IsInkType(profile_->GetPCS())) AddInkAmounts(colors, results);
    return true;
  });
  return false;
}

// The kinds of colours that are looked at, each with the worst patch that did not stay of its kind.
struct BVICCProfileTest::PurityChecks {
  static BVString GetTitle(const char* key, const char* text) {
    return GetTestText("ICCTestPreserves", "Preserves") + " " + GetTestText(key, text);
  }

  // To be called once for each patch before the checks are reported, as the failures build up in
  // the members. isCMYK means that both ends of the link are CMYK, which the tests on raw channel
  // values need.
  void Compare(i32 patch, const BVVector& color, const BVVector& result, bool isCMYK);

  Check black{"Preserves100PctBlack", "Black100Pct", GetTitle("ICCTest100%Black", "100% black")};
  Check white{"PreservesWhite", "White", GetTitle("ICCTestWhite", "white")};
  Check gray{"PreservesGray", "Gray", GetTitle("ICCTestGray", "gray")};
  Check duplex{"PreservesDuplexColors", "DuplexColors",
               GetTitle("ICCTestDuplexColors", "duplex colors")};
  Check triplex{"PreservesTriplexColors", "TriplexColors",
                GetTitle("ICCTestTriplexColors", "triplex colors")};
  Check primary{"PreservesPrimaryColors", "PrimaryColors",
                GetTitle("ICCTestPrimaryColors", "primary colors")};
  Check secondary{"PreservesSecondaryColors", "SecondaryColors",
                  GetTitle("ICCTestSecondaryColors", "secondary colors")};
  Check full{"Preserves400PctInk", "Ink400Pct", GetTitle("ICCTest400%Ink", "400% ink")};
};

void BVICCProfileTest::PurityChecks::Compare(i32 patch, const BVVector& color,
                                             const BVVector& result, bool isCMYK) {
  // Replaces what was noted before without comparing; a caller that wants to keep the largest
  // deviation has to test for it first.
  const auto fail = [patch](Check& check, double deviation) {
    check.failing = patch;
    check.deviation = deviation;
  };
  if (isCMYK) {
    // Channels 0 to 2 are cyan, magenta and yellow. The patch must be exactly 0 0 0 100; it fails
    // if a colour ink reaches 0.01 or if black drops to 99.99 or less.
    if (color.GetMax(0, 2) <= 0 && color[3] == 100 &&
        (result.GetMax(0, 2) >= kLeastInk || result[3] <= 100 - kLeastInk)) {
      black.failing = patch;
    }
    // With channels of at most 100, a sum of 400 means all four inks are full. The result fails
    // from 399.99 downwards.
    if (color.GetSum() == 400 && result.GetSum() <= 400 - kLeastInk) full.failing = patch;
  }
  // From here on both colours are seen as four inks, so the same rules fit RGB, CMYK and spaces
  // with more channels.
  const BVVector before = ToInks(color), after = ToInks(result);
  if (white.failing < 0 && before.GetMax() <= 0 && after.GetMax() >= kLeastInk) {
    white.failing = patch;
  }
  // The strongest colour ink in the result. Whatever had no colour ink before is judged as gray,
  // including white and pure black, so a white that becomes 0 2 0 0 fails both white and gray.
  const double cast = after.GetMax(0, 2);
  if (before.GetMax(0, 2) <= 0 && cast >= kLeastInk && cast > gray.deviation) {
    fail(gray, cast);
  }
  const double added = GetNewInk(before, after);
  // The checks below are all about inks that join a colour. 50 0 0 0 becoming 60 0 0 0 stays pure
  // and leaves here.
  if (added < kLeastInk) return;
  const bool hasBlack = before[3] != 0;
  // 100 0 0 0 becoming 98 2 0 0 fails as a primary with a deviation of 2. It does not fail as a
  // secondary, as two inks without black are still allowed there.
  if (!hasBlack && CountInks(before) <= 1 && added > primary.deviation) fail(primary, added);
  if (!hasBlack && CountInks(before) <= 2 && (CountInks(after) > 2 || after[3] != 0)) {
    fail(secondary, added);
  }
  // Duplex is one ink plus black, triplex two inks plus black. If 50 0 0 30 becomes 50 2 0 30 it
  // is no longer duplex, but it passes as triplex, because the third ink is black.
  if (isCMYK && IsOf(before, 1) && !IsOf(after, 1)) fail(duplex, added);
  if (isCMYK && IsOf(before, 2) && !IsOf(after, 2)) fail(triplex, added);
}

// The exceptions that the link was made with. Those that the devices decided on stand apart.
u32 BVICCProfileTest::GetPromises() const {
  const auto get = [this](const char* key) {
    // A value under the "-Auto" key, if there is one, replaces the plain setting instead of adding
    // to it.
    const BVString decided = settings_->GetString(BVString(key) + "-Auto");
    // Read with 64 bits and then cut to 32, so that a set of flags that uses the highest bit is
    // not lost in a signed 32-bit number.
    return static_cast<u32>((decided.IsEmpty() ? settings_->GetString(key) : decided).ToInt64());
  };
  // Both settings hold bits of the same kind, and a promise made in either one is enough.
  return get("DLExceptions") | get("DLOptimizeExceptions");
}

void BVICCProfileTest::AddPurity(const BVMatrix& colors, const BVMatrix& results) {
  using namespace BVExceptionFlags;
  const u32 source = profile_->GetColorSpace();
  // Raw channels can be compared one by one only if both ends are CMYK; otherwise Compare skips
  // its CMYK rules.
  const bool isSame = source == profile_->GetPCS(), isCMYK = isSame && source == kColorCMYK;
  PurityChecks checks;
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    checks.Compare(i, colors.GetColumn(i), results.GetColumn(i), isCMYK);
  }

  const u32 promises = GetPromises();
  // For kinds where the outcome tells the most: the entry shows the colour that the patch turned
  // into, taken from the results.
  const auto becomes = [&](Check& check, u32 promise, const char* key, const char* format) {
    check.text = Yes();
    if (check.failing >= 0) {
      check.color = results.GetColumn(check.failing);
      check.text = FillTestText(key, format, 0, BVColors::ColorToString(check.color));
    }
    AddCheck(check, promises & promise);
  };
  // For kinds where the place tells the most: the entry shows the source colour that failed, and
  // the text adds how far it was off.
  const auto deviates = [&](Check& check, u32 promise) {
    if (check.failing >= 0) check.color = colors.GetColumn(check.failing);
    check.text = DescribeDeviation(check.failing, check.deviation, colors);
    AddCheck(check, promises & promise);
  };
  if (source == kColorCMYK) {
    becomes(checks.black, PureBlack, "ICCTestNO100%blackbecomes", "NO (100% black becomes %s)");
  }
  becomes(checks.white, PureWhite, "ICCTestNOwhitebecomes", "NO (white becomes %s)");
  // Gray, primaries and secondaries are only reported if both ends share a colour space, because a
  // change of space mixes the channels anew anyway.
  if (isSame) deviates(checks.gray, PureWhite);
  if (isCMYK) {
    deviates(checks.duplex, Duplex);
    deviates(checks.triplex, Triplex);
  }
  if (isSame) {
    deviates(checks.primary, PurePrimaries);
    deviates(checks.secondary, PureSecondaries);
  }
  if (isCMYK) {
    Check& full = checks.full;
    full.text = Yes();
    if (full.failing >= 0) {
      full.color = results.GetColumn(full.failing);
      // Adds up the loss over all channels: 100 100 95 98 is shown as a deviation of 7.0%.
      full.text = FillTestText("ICCTestNOdeviation", "NO (deviation: %.1f%%)",
                               (colors.GetColumn(full.failing) - full.color).GetSumAbs());
    }
    AddCheck(full, promises & FullBlack);
  }
}

// The most ink that a link prints, in all and of each channel.
void BVICCProfileTest::AddInkAmounts(const BVMatrix& colors, const BVMatrix& results) {
  double total = 0;
  for (i32 i = 0; i < results.GetCols(); ++i) {
    total = std::max(total, results.GetColumn(i).GetSum());
  }
  // A link that may keep 400% ink would fail any lower limit by design, so that exception takes
  // the place of the InkTotal setting.
  const bool mayPrintAll = settings_->GetInt("DLExceptions") & BVExceptionFlags::FullBlack;
  // Without a setting the limit is what the channels can hold at most, 400 for four of them and
  // 600 for six.
  const double limit =
      mayPrintAll ? 400 : settings_->GetDouble("InkTotal", 100 * results.GetRows());
  // Leaves room for rounding in the tables: with a limit of 300, a total of 300.1 passes and 300.3
  // does not.
  const bool isWithin = total <= limit + 0.2;
  BVDataBase& sum = NewEntry("TotalInk", "TotalInk", GetTestText("ICCTestTotalInk", "Total ink"));
  sum.SetString("Values/Sum", BVString::Format("%.2f", total));
  if (!isWithin) sum.SetString("Values/Result", "Failed");
  sum.SetString("ResultText",
                isWithin ? BVString::Format("%.1f%%", total) : DescribeTooMuchInk(total, limit));
  sum.SetBool("Success", isWithin);

  // Each channel has its maximum from whichever patch prints the most of it, so this need not be a
  // colour that occurs, and its sum can be higher than the total above. The entry is for
  // information and sets no success.
  BVVector highest = RowMaxima(results);
  // The maxima are given the type of the results, from which the text and the name of the colour
  // space below are made.
  highest.SetType(results.GetType());
  const BVString text = BVColors::ColorToString(highest);
  BVDataBase& inks =
      NewEntry("MaximumInkPerChannel", "MaximumInkPerChannel",
               GetTestText("ICCTestMaximumInkPerChannel", "Maximum ink per channel"));
  inks.SetString("ColorValues/Vector", text);
  inks.SetString("ColorValues/ColorSpace", BVColors::GetTypeName(highest.GetType()));
  inks.SetString("ResultText", text);
}

bool BVICCProfileTest::TestSaveInk() {
  Guard(kSaveInk, false, [&] {
    if (profile_->GetHeader().deviceClass != FourCC("link")) {
      BVRaise(BVError::DimMismatch, "ICCProfileTest", __LINE__, "only device links save ink");
    }
    ClearColorValues();
    const BVMatrix colors = GetTestColors();
    const BVPtr<BVTrafo> link = GetForward(*profile_, intent_);
    const BVMatrix results = link->ApplyMatrix(colors);
    AddSavedInk(colors, results);

    // Collects, for each patch, where ink went up: 10 for more CMY, 20 for more in total, 30 for
    // both. Both calls of AddIncrease must have run before it is handed to SetColorValues at the
    // end.
    BVMatrix marks(colors.GetRows(), colors.GetCols(), kColorGray);
    AddIncrease(colors, results, 3, 10, "CMY", marks);
    AddIncrease(colors, results, colors.GetRows(), 20, "TAC", marks);

    // A link between profiles of the same name can serve as its own reference, unless a file was
    // chosen. The absolute intent is passed only to get past the intent condition of
    // ReadLinkProfiles; the names decide here.
    if (!referenceFile_.HasName()) {
      BVFileSpec source, destination;
      if (ReadLinkProfiles(kIntentAbsolute, source, destination) &&
          source.GetName() == destination.GetName()) {
        SetReferenceProfile(source);
      }
    }
    if (reference_) {
      try {
        AddErrorsToReference(colors, results);
      } catch (const BVError&) {
        // Without a view through the reference the amounts still count.
      }
    }
    if (BVGlobalSettings::GetBool("ICCProfileTestSaveInkIterate", false, true)) {
      AddRepeatedChanges(*link, colors, results);
    }
    SetColorValues(colors, marks);
    return true;
  });
  return false;
}

void BVICCProfileTest::AddSavedInk(const BVMatrix& colors, const BVMatrix& results) {
  const BVVector ink = RowMeans(colors), saved = ink - RowMeans(results);
  // Turns ink into a share of all ink used before. With a mean of 200 and 30 saved the factor is
  // 0.5 and the text says 15.0%. If no ink was used, the factor is 0 and nothing is divided by
  // zero.
  const double used = ink.GetSum(), percent = used > 0 ? 100 / used : 0;
  BVDataBase& amount =
      NewEntry("SaveInkAmount", "SaveInkAmount", kSaveInk + GetTestText("ICCTestAmount", "amount"));
  amount.SetString("Values/Total", BVString::Format("%.2f%%", percent * saved.GetSum()));
  amount.SetString("ResultText", BVString::Format("%.1f%%", percent * saved.GetSum()));
  amount.SetBool("Success", saved.GetSum() >= options_.GetDouble("SaveInkMininalAmount"));

  BVDataBase& single =
      NewEntry("SaveInkAmountPerChannel", "SaveInkAmount",
               kSaveInk + GetTestText("ICCTestAmountPerChannel", "amount per channel"));
  BVString text;
  for (i32 i = 0; i < saved.GetDim(); ++i) {
    const BVString name = BVColors::GetChannelName(colors.GetType(), i, BVColors::kLongName);
    single.SetString("PerChannelInfo/PerChannel/" + name,
                     BVString::Format("%.2f%%", percent * saved[i]));
    // Each channel is given as a share of the total ink, not of its own, so the figures add up to
    // the amount above. A channel that gained ink, as black does when it replaces colours, comes
    // out negative.
    text += name + BVString::Format(": %.1f%% ", percent * saved[i]);
  }
  single.SetString("ResultText", text);
}

// How much colours still change when they pass the link again and again.
void BVICCProfileTest::AddRepeatedChanges(BVTrafo& link, const BVMatrix& colors,
                                          const BVMatrix& results) {
  constexpr i32 kPasses = 5;
  const BVString title = kSaveInk + GetTestText("Ink-Change", "Ink-Change");
  // The first pass compares the colours with results that are already there. Feeding results back
  // in requires that the link has the same colour space on both ends.
  BVMatrix before = colors, after = results;
  for (i32 pass = 1; pass <= kPasses; ++pass) {
    RunningStatistics changes;
    CalcDistanceStatistics(changes, before, after);
    // The first entry has no number, the others end in 2 to 5, which keeps the keys apart.
    const BVString number = pass > 1 ? BVString().FromInt(pass) : BVString();
    BVDataBase& entry = NewEntry("SaveInkChange" + number, "SaveInkChange",
                                 pass > 1 ? title + "-" + number : title);
    entry.SetString("Values/Average", BVString::Format("%.2f", changes.GetMean()));
    entry.SetString("Values/Maximum", BVString::Format("%.2f", changes.GetMax()));
    entry.SetString("Values/Sigma", BVString::Format("%.2f", changes.GetStdDev()));
    entry.SetInt("Iteration", pass);
    entry.SetString("ResultText",
                    BVString::Format("%.1f%% / %.1f%% / %.1f%%, Avg/Max/Sigma", changes.GetMean(),
                                     changes.GetMax(), changes.GetStdDev()));
    before = after;
    // Skipped after the last pass, whose result nobody would compare.
    if (pass < kPasses) after = link.ApplyMatrix(before);
  }
}

// Where a link that should save ink adds some, in the first channels.
void BVICCProfileTest::AddIncrease(const BVMatrix& colors, const BVMatrix& results, i32 channels,
                                   double mark, const char* kind, BVMatrix& marks) {
  i32 worst = -1;
  double most = 0;
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    // Takes the sum over the first channels only: 3 leaves out black, while the number of rows
    // takes in all inks. 40 30 30 0 becoming 30 20 20 40 is 30 less CMY but 10 more in total.
    const double added =
        results.GetColumn(i).GetSum(0, channels - 1) - colors.GetColumn(i).GetSum(0, channels - 1);
    if (added <= 0.01) continue;
    // Every patch with an increase is marked, although only the largest one is described in the
    // entry.
    marks.At(0, i) += mark;
    if (added <= most) continue;
    most = added;
    worst = i;
  }
  const bool isCMY = channels == 3 && BVString(kind) == "CMY";
  const BVString name = BVString(kind) + "Increase";
  BVDataBase& entry =
      NewEntry(BVString("SaveInkFailure") + kind + "Max", "SaveInkFailure",
               kSaveInk + (isCMY ? GetTestText("ICCTestFailure(CMY-Max)", "Failure (CMY-Max)")
                                 : GetTestText("ICCTestFailure(TAC-Max)", "Failure (TAC-Max)")));
  if (worst < 0) {
    entry.SetString("Values/" + name, "0.00");
    entry.SetString("ResultText", "0.0");
    return;
  }
  const BVVector color = colors.GetColumn(worst);
  const BVString text = BVColors::ColorToString(color);
  entry.SetString("ColorValues/Result/Name", name);
  entry.SetString("ColorValues/Result/Value", BVString::Format("%.2f", most));
  entry.SetString("ColorValues/Vector", text);
  entry.SetString("ColorValues/ColorSpace", BVColors::GetTypeName(color.GetType()));
  entry.SetString(
      "ResultText",
      isCMY
          ? FillTestText("ICCTestCMYIncrease", "CMY increase (%.1f%%) at ", most) + ToNumbers(color)
          : FillTestText("ICCTestTACIncrease", "TAC increase (%.1f%%) at ", most) + text);
}

// How far colours move when both are seen as the reference shows them: of all colours, and of those
// with no more ink than the reference ever prints.
void BVICCProfileTest::AddErrorsToReference(const BVMatrix& colors, const BVMatrix& results) {
  const BVPtr<BVTrafo> view = reference_->GetForwardTrafo(kIntentAbsolute);
  // Without a forward transform there are no Lab values to compare, and no entry is made.
  if (!view) return;
  const BVMatrix before = ConvertColors(kColorLab, view->ApplyMatrix(colors)),
                 after = ConvertColors(kColorLab, view->ApplyMatrix(results));
  // Makes one pair of entries for a selection of patches. The suffix keeps the keys of the two
  // selections apart.
  const auto add = [&](const BVArray<i32>& patches, const char* suffix, const char* averageKey,
                       const char* averageText, const char* maximumKey, const char* maximumText) {
    RunningStatistics errors;
    CalcDistanceStatistics(errors, SelectPatches(before, patches), SelectPatches(after, patches));
    BVDataBase& average = NewEntry(BVString("SaveInkAverageErrorToReference") + suffix,
                                   "SaveInkError", kSaveInk + GetTestText(averageKey, averageText));
    average.SetString(BVString("Values/AverageToReference") + suffix,
                      BVString::Format("%.2f", errors.GetMean()));
    average.SetString("ResultText", BVString::Format("%.2f dE", errors.GetMean()));
    // An empty selection has no worst patch; it gets an average entry but no maximum.
    if (errors.GetMaxIndex() < 0) return;
    // The index of the maximum counts within the selection and has to be led back to the full set:
    // with patches 4, 9 and 12, index 1 means patch 9.
    const BVVector color = colors.GetColumn(patches.GetAt(errors.GetMaxIndex()));
    const BVString text = BVColors::ColorToString(color);
    BVDataBase& maximum = NewEntry(BVString("SaveInkMaximumErrorToReference") + suffix,
                                   "SaveInkError", kSaveInk + GetTestText(maximumKey, maximumText));
    maximum.SetString("ColorValues/Result/Name", BVString("MaximumToReference") + suffix);
    maximum.SetString("ColorValues/Result/Value", BVString::Format("%.2f", errors.GetMax()));
    maximum.SetString("ColorValues/Vector", text);
    maximum.SetString("ColorValues/ColorSpace", BVColors::GetTypeName(color.GetType()));
    maximum.SetString("ResultText", BVString::Format("%.2f dE (at ", errors.GetMax()) + text + ")");
  };
  BVArray<i32> all, printable;
  for (i32 i = 0; i < colors.GetCols(); ++i) all.Add(i);
  add(all, "", "ICCTestAverageErrorToRef", "average error to reference", "ICCTestMaxErrorToRef",
      "maximum error to reference");
  double limit = 0;
  // Called for the ink limit that it writes through the pointer; the return value is not used.
  reference_->CalcDeviceBlack(kIntentPerceptual, &limit);
  for (const i32 i : all) {
    // The ink of the source colour decides, not that of the result, so a patch is not left out
    // because the link added ink to it.
    if (colors.GetColumn(i).GetSum() <= limit) printable.Add(i);
  }
  add(printable, "InTAC", "ICCTestAverageErrorToRefInTAC", "average error to reference in TAC",
      "ICCTestMaxErrorToRefInTAC", "maximum error to reference in TAC");
}
