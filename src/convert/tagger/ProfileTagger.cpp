// Settings, tests and the choice between profiles.
#include "convert/tagger/ProfileTagger.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "base/io/Stream.h"
#include "base/settings/Language.h"
#include "base/settings/Report.h"
#include "color/space/Colors.h"
#include "convert/tagger/ImageTests.h"
#include "icc/profile/ProfileList.h"
#include "icc/profile/ProfileListMgr.h"

namespace {

constexpr char kSource[] = "BVProfileTagger";
// RateSuitability holds three values against this limit: the product of the black and difference
// ratings, the whole variety rating, and the better of the two gradients.
constexpr double kSuitable = 0.5;

struct Setting {
  const char* key;
  const char* defaultValue;
};
// The defaults are texts although IsImprovement reads some of them as numbers. It repeats 50, 2
// and 25 as its own fallbacks, which count once null settings have cleared everything, so change
// both places together.
constexpr Setting kTexts[] = {
    {"MinQuality", "50"},
    {"MinAbsImprovement", "2"},
    {"MinRelImprovement", "25"},
    {"AddAnnotations", "0"},
    {"AnalyzeMode", "0"},
    {"DefaultProfile", ""},
    {"Mode", ""},
    {"WritePDFReport", ""},
    {"Name", ""},
    {"AnnotationsLabel", ""},
};
struct Switch {
  const char* key;
  bool defaultValue;
};
constexpr Switch kSwitches[] = {
    {"UseOutputIntent", true}, {"OptimizeOutputIntent", false}, {"TagOtherProfiles", false}};

}  // namespace

BVProfileTagger::BVProfileTagger()
    : correlation_(BVNew<BVCachedImageIntegrityCorrelation>(
          BVCachedImageIntegrityCorrelation::kSeparation)) {}

BVProfileTagger::~BVProfileTagger() = default;

void BVProfileTagger::LoadOutputConditions() {
  const BVErrorProbe probe;
  try {
    outputConditions_.Load(BVFileSpec("OutputConditions.txt", BVFileSpec::kApplicationFolder));
  } catch (const BVError&) {
    // Without it every output intent is a custom one.
  }
}

void BVProfileTagger::SetSettings(const BVDataBase* settings) {
  LoadOutputConditions();
  // Both lists are emptied before the test for null, so that null leaves no profiles behind and an
  // earlier failure does not stick to a new profile at the same position.
  candidates_.RemoveAll();
  failures_.RemoveAll();
  if (!settings) return settings_.Clear();

  if (const BVDataBase* const profiles = settings->FindSubDataBase("Profiles")) {
    BVProfileList list;
    list.SetFromPaths(*profiles);
    for (i32 i = 0; i < list.GetCount(); ++i) {
      // The order of the paths is kept, and it matters: of two profiles with equal quality,
      // FindBestProfile takes the earlier one.
      candidates_.Add(
          BVProfileSpec(BVProfileListMgr::GetInstance().ResolveFileSpec(list.GetFileSpec(i))));
    }
  }
  // Runs parallel to candidates_: TryCandidate and ReportFailures use one index for both, so the
  // sizes must agree before any profile is tried.
  failures_.SetSize(candidates_.GetCount());
  // Keys that the caller left out are stored with their defaults, so that later reads and the
  // report show the values in force.
  for (const Setting& text : kTexts) {
    settings_.SetString(text.key, settings->GetString(text.key, text.defaultValue));
  }
  for (const Switch& option : kSwitches) {
    settings_.SetBool(option.key, settings->GetBool(option.key, option.defaultValue));
  }
}

// Joins the values as they were written, not as numbers: "50" and "50.0" give different texts
// although they decide alike.
BVString BVProfileTagger::GetSettingsText() const {
  BVString text = "v1";
  for (const char* key : {"MinQuality", "MinAbsImprovement", "MinRelImprovement"}) {
    text += "/" + settings_.GetString(key);
  }
  return text;
}

BVFileSpec BVProfileTagger::GetDefaultProfile() const {
  const BVFileSpec file(settings_.GetString("DefaultProfile"));
  // A file without a name means that there is no default profile; it is handed back unresolved,
  // and callers see that nothing is defined.
  return file.HasName() ? BVProfileListMgr::GetInstance().ResolveFileSpec(file) : file;
}

// Answers whether the profile can be used. One that failed is not tried again.
template <class Use>
bool BVProfileTagger::TryCandidate(i32 index, BVStream* log, Use use) {
  if (!failures_[index].IsEmpty()) return false;
  try {
    use(candidates_[index]);
    return true;
  } catch (const BVError& error) {
    // A cancelled run says nothing about the profile. If this were noted as a failure, the profile
    // would be left out until the settings are set again.
    if (error.GetCode() == BVError::Cancel) throw;
    failures_[index] = LocalizeError(error);
    BVStream::WriteString(log, "Profile " + candidates_[index].GetName() +
                                   " cannot be used: " + failures_[index] + "\n");
    return false;
  }
}

// Failures stay until the next SetSettings, so a profile that failed with an early file is named
// in the reports of later ones too.
void BVProfileTagger::ReportFailures(BVReport& report) const {
  for (i32 i = 0; i < failures_.GetCount(); ++i) {
    if (failures_.GetAt(i).IsEmpty()) continue;
    report.AddToList("Warnings", Localize("ProfileNotTested")
                                     .Replace("%1", candidates_.GetAt(i).GetName())
                                     .Replace("%2", failures_.GetAt(i)));
  }
}

void BVProfileTagger::PrepareCandidates(BVProgress* progress) {
  const i32 count = candidates_.GetCount();
  for (i32 i = 0; i < count; ++i) {
    // Each candidate gets an equal share of the progress: of four, the second one runs from 0.25
    // to 0.5.
    BVSubProgress step(progress, static_cast<double>(i) / count, (i + 1.0) / count);
    step.SetProgress(0);  // outside, so that the caller can cancel
    TryCandidate(i, nullptr, [&](BVProfileSpec& candidate) {
      if (candidate.GetProfile()->GetColorSpace() == kColorCMYK) correlation_->Prepare(candidate);
    });
    step.SetProgress(1);
  }
}

void BVProfileTagger::WriteSettingsToReport(BVReport& report) const {
  for (const char* key :
       {"Name", "UseOutputIntent", "Mode", "OptimizeOutputIntent", "TagOtherProfiles", "MinQuality",
        "MinAbsImprovement", "MinRelImprovement"}) {
    report.SetValue(BVString("Settings.") + key, settings_.GetString(key));
  }
  report.SetValue("Settings.DefaultProfile", GetDefaultProfile().GetName());
  BVArray<BVString> names;
  for (const BVProfileSpec& candidate : candidates_) names.Add(candidate.GetName());
  report.SetValue("Settings.Profiles", BVString::Join(names, "\n"));
}

// Tests

double BVProfileTagger::CalcQuality(const BVMatrix& samples, BVProfileSpec& profile,
                                    BVProgress* progress) {
  if (samples.IsEmpty() || !profile.IsDefined()) return 0;
  const u32 type = profile.GetProfile()->GetColorSpace();
  // Rows are channels. Without this test a profile for RGB would be compared with samples of four
  // inks; as 0, it can never become the best.
  if (BVColors::GetChannelCount(type) != samples.GetRows()) return 0;
  // The leading colons are needed, since the method hides the free function of the same name.
  return ::CalcQuality(*correlation_, samples, profile, nullptr, progress);
}

// 0 for an image whose colours tell something about the press.
i32 BVProfileTagger::RateSuitability(const BVMatrix& samples, BVStream* log) const {
  ImageVariety variety = RateVariety(samples, log);
  ImageGradient gradient;
  // Gradients are only rated when the first two ratings allow it: 0.8 * 0.7 = 0.56 goes on, 0.7 *
  // 0.7 = 0.49 does not.
  if (variety.black * variety.diff >= kSuitable) gradient = RateGradient(samples, log);
  BVStream::Printf(log, "black:%.2f, diff:%.2f, count: %.2f, grad: %.2f, graygrad:%.2f\n",
                   variety.black, variety.diff, variety.count, gradient.grad, gradient.graygrad);
  // A gray ramp needs few colours.
  if (gradient.grad < 1 && gradient.graygrad > variety.count) variety.count = 1;
  if (variety.GetRating() < kSuitable) {
    BVStream::WriteText(log, "Skipped (useless image).\n");
    return TaggerImageTest::kUselessImage;
  }
  if (std::max(gradient.grad, gradient.graygrad) < kSuitable) {
    BVStream::WriteText(log, "Skipped (sparse image).\n");
    return TaggerImageTest::kSparseImage;
  }
  return 0;
}

TaggerImageTest BVProfileTagger::FindBestProfile(const BVMatrix& samples, BVStream* log,
                                                 bool testsAll, BVProgress* progress) {
  TaggerImageTest test;
  if (samples.GetType() != kColorCMYK) {
    BVStream::WriteText(
        log, samples.GetRows() < 4 ? "Skipped (no black channel).\n" : "Skipped (multicolor).\n");
    // The result still has its initial values here: no profile, no qualities, and -1 for the inks,
    // which nobody has looked at.
    return test;
  }
  const BVVector ink = correlation_->GetImageMaxInk(samples);
  test.totalInk = ink.GetDim() > 0 ? ink.GetSum() : 0;
  test.black = ink.GetDim() > 3 ? ink[3] : 0;
  BVStream::Printf(log, "Image TAC = %.1f%%/%.1f%%\n", test.totalInk, test.black);
  if (!testsAll) {
    // The failure codes are negative, so they share the field with positions, which start at 0.
    // The ink amounts are already set and stay in the result.
    if (const i32 failure = RateSuitability(samples, log)) {
      test.best = failure;
      return test;
    }
  }

  const i32 count = candidates_.GetCount();
  const auto getName = [&](i32 index) { return candidates_.GetAt(index).GetName(); };
  for (i32 i = 0; i < count; ++i) {
    BVSubProgress step(progress, static_cast<double>(i) / count, (i + 1.0) / count);
    // Stays -1 when TryCandidate answers false. The value is added all the same, because the
    // position in the qualities has to match that of the candidate.
    double quality = -1;
    TryCandidate(i, log, [&](BVProfileSpec& candidate) {
      quality = CalcQuality(samples, candidate, &step);
    });
    step.SetProgress(1);
    test.qualities.Add(quality);
    if (quality < 0) continue;
    BVStream::Printf(log, "Testing Profile %s -> %.1f%%\n", getName(i).CStr(), quality);
    // Strictly better is required. As the best quality starts at 0, a profile rated 0 is never
    // chosen, and a tie stays with the earlier profile.
    if (quality <= test.bestQuality) continue;
    test.best = i;
    test.bestQuality = quality;
  }
  if (test.best < 0) {
    BVStream::WriteText(log, "No Profile found\n");
  } else {
    BVStream::Printf(log, "Best Profile: %s -> %.1f%%\n", getName(test.best).CStr(),
                     test.bestQuality);
    // With a best quality of 80, each other profile from 78 upwards is named in the log as hard to
    // tell apart. The choice itself does not change.
    constexpr double kAsGood = 2;  // percent
    for (i32 i = 0; i < count; ++i) {
      if (i == test.best || test.qualities[i] < test.bestQuality - kAsGood) continue;
      BVStream::Printf(log, "The image does not tell it from %s.\n", getName(i).CStr());
    }
  }
  return test;
}

TaggerImageTest BVProfileTagger::FindBestProfileForImage(const BVPixMap* image, BVStream* log,
                                                         bool testsAll, BVProgress* progress) {
  if (!image) BVRaise(BVError::ArgErr, kSource, 1102);
  return FindBestProfile(GetImageSamples(*image), log, testsAll, progress);
}

bool BVProfileTagger::IsImprovement(double newQuality, double oldQuality) const {
  constexpr double kUsual = 50;
  double least = settings_.GetDouble("MinQuality", kUsual);
  // Values between -2 and 0, such as -1, stand for the usual minimum, while 0 itself lets any gain
  // in quality count.
  if (least > -2 && least < 0) least = kUsual;
  // A minimum of 80 is lowered to 50 for an image without a profile, so a new quality of 60 is
  // enough there; with an old quality of 40, the same 60 fails the test below.
  if (oldQuality == 0 && least >= kUsual) {
    least = kUsual;  // what has no profile gets one that fits fairly well
  } else if (least <= 0 && newQuality > oldQuality) {
    return true;
  }
  if (least > newQuality) return false;
  if (oldQuality > 0) {
    const double base = oldQuality + settings_.GetDouble("MinAbsImprovement", 2);
    // Asks for a share of what is still missing to 100. An old quality of 60 gives a base of 62
    // and a limit of 62 + 0.25 * 38 = 71.5. From 98 on, the default limit is 100 or more, which no
    // percentage exceeds.
    least = base + settings_.GetDouble("MinRelImprovement", 25) / 100 * (100 - base);
  }
  return newQuality > least;
}
