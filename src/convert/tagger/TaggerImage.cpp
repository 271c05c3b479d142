/*
 * Decides which profile an image should end up with, rates the outcome and records it for a report
 * and as readable text. EvaluateImage builds an ImageEvaluation for one image; its Run first notes
 * the state before, then chooses, then rates and writes, with each step reading members that
 * earlier ones set. The qualities come in with the image, so RateEmbeddedProfile has to run before
 * EvaluateImage if an embedded profile is to count with its own quality. The caller gets the
 * choice as a TaggerChange, while the decision, rating, results and description are stored in the
 * image.
 */
#include "convert/tagger/TaggerImage.h"

#include "base/io/Stream.h"
#include "base/settings/Report.h"
#include "color/space/Colors.h"

namespace {

constexpr double kPoor = 50, kGood = 70;  // percent
// These numbers go into the results as "AnnotType", so renumbering them changes the report data.
enum AnnotationType : i32 {
  kIsGood = 0,
  kIsAcceptable = 1,
  kIsPoor = 2,
  kIsImproved = 3,
  kIsUnrated = 4
};

// Both limits belong to the better class: 49.9 is poor, 50 is acceptable, and 70 yields `good`,
// which lets the caller tell an image that was fine from one that was improved.
i32 RateQuality(double quality, i32 good) {
  return quality < kPoor ? kIsPoor : quality < kGood ? kIsAcceptable : good;
}

// Good for one Run only: change_, before_, after_ and the names are not reset there. The image,
// profiles and tagger are references and must outlive the object.
class ImageEvaluation {
 public:
  ImageEvaluation(TaggerImageInfo& image, TaggerProfiles& profiles, BVProfileTagger& tagger,
                  BVReport* report);

  TaggerChange Run();

 private:
  BVString GetTypeName() const { return BVColors::GetTypeName(image_.colorType); }
  void Set(const char* key, double value) { image_.results.SetDouble(key, value); }
  // Keeps the decision and its quality in step, as after_ is what later candidates are compared
  // with.
  void Decide(i32 decision, double quality) {
    image_.decision = decision;
    after_ = quality;
  }

  void WriteFacts();
  void WriteBefore();
  void ChooseProfile();
  void ChooseWithoutProfile();
  BVVector GetMaxInk(i32 decision);
  void WriteMaxInk();
  void LoadProfile();
  void RateResult();
  void RateOtherType();
  const char* FindReason() const;
  void WriteRest();
  BVString Describe() const;

  TaggerImageInfo& image_;
  TaggerProfiles& profiles_;
  BVProfileTagger& tagger_;
  BVReport* const report_;
  // Only the sign matters in this class: a negative value means that an embedded profile is not
  // kept as the starting choice.
  const double minQuality_;
  // These two must stay declared above usesDefault_, whose initializer reads them; members are
  // initialized in order of declaration.
  const bool hasOutputIntent_, hasDefault_;
  const bool usesDefault_;  // in place of the output intent
  const bool wasSkipped_;
  TaggerChange change_;
  double before_ = 0, after_ = 0;
  i32 decisionBefore_ = TaggerImageInfo::kNothing;
  BVString profileBefore_, profileAfter_;
};

ImageEvaluation::ImageEvaluation(TaggerImageInfo& image, TaggerProfiles& profiles,
                                 BVProfileTagger& tagger, BVReport* report)
    : image_(image),
      profiles_(profiles),
      tagger_(tagger),
      report_(report),
      minQuality_(tagger.GetSettings().GetDouble("MinQuality", 50)),
      hasOutputIntent_(profiles.outputIntent.HasProfile()),
      hasDefault_(profiles.defaultProfile.HasProfile()),
      usesDefault_(!(hasOutputIntent_ && tagger.GetSettings().GetBool("UseOutputIntent", true)) &&
                   hasDefault_ && !profiles.outputIntent.IsSame(profiles.defaultProfile)),
      wasSkipped_(image.test.best < TaggerImageTest::kNoProfile) {}

// The order matters. WriteBefore supplies the fallback for ChooseWithoutProfile, WriteMaxInk needs
// the final decision, and RateOtherType replaces what RateResult set. WriteRest and Describe come
// after all of these because they read the final names and qualities.
TaggerChange ImageEvaluation::Run() {
  image_.results = BVDataBase();
  image_.decision = TaggerImageInfo::kNothing;
  WriteFacts();
  WriteBefore();
  if (image_.colorType == kColorCMYK) ChooseProfile();
  // Also runs for CMYK images that ended without a profile of their own, and then sets after_ to
  // the quality of the profile that holds for the document.
  if (!change_.profile.IsDefined()) ChooseWithoutProfile();
  WriteMaxInk();
  LoadProfile();
  RateResult();
  if (image_.colorType != kColorCMYK) RateOtherType();
  WriteRest();
  image_.description = Describe();
  if (report_) report_->AddRecordToList("Images", image_.results);
  return change_;
}

void ImageEvaluation::WriteFacts() {
  BVDataBase& results = image_.results;
  results.SetInt("Nr", static_cast<i32>(image_.objectNumber));
  results.SetInt("W", image_.width);
  results.SetInt("H", image_.height);
  if (image_.test.totalInk >= 0) Set("TAC", image_.test.totalInk);
  if (image_.test.black >= 0) Set("MaxK", image_.test.black);
  results.SetString("Type", GetTypeName());
  // Written before the early return, so the report shows the code of the test even when it is
  // negative and names no candidate.
  results.SetInt("Test", image_.test.best);
  if (image_.test.best < 0) return;
  const BVPtr<BVICCProfile> best = tagger_.GetCandidate(image_.test.best).GetProfile();
  results.SetString("BestProfile", GetTrimmedName(*best));
  Set("BestQuality", image_.test.bestQuality);
}

// Describes the image as it came: an embedded profile goes before the output intent, and that
// before the default, whatever the UseOutputIntent setting says. With none of them the name stays
// empty and no quality is written.
void ImageEvaluation::WriteBefore() {
  if (image_.embeddedProfile) {
    profileBefore_ = GetTrimmedName(*image_.embeddedProfile);
    before_ = image_.embeddedQuality;
    decisionBefore_ = TaggerImageInfo::kEmbedded;
    if (report_) report_->AddToList("EmbeddedProfilesBefore", profileBefore_);
  } else if (hasOutputIntent_) {
    // Describe compares with this exact text, so both places must change together.
    profileBefore_ = "OutputIntent";
    before_ = image_.outputIntentQuality;
    decisionBefore_ = TaggerImageInfo::kOutputIntent;
  } else if (hasDefault_) {
    profileBefore_ = "Default";
    before_ = image_.defaultQuality;
    decisionBefore_ = TaggerImageInfo::kDefault;
  }
  image_.results.SetString("ProfileBefore", profileBefore_);
  if (!profileBefore_.IsEmpty()) Set("QualityBefore", before_);
}

// Sets a starting choice first, because its quality in after_ is the bar that the best candidate
// has to clear. If nothing applies, after_ stays 0.
void ImageEvaluation::ChooseProfile() {
  if (image_.embeddedProfile && minQuality_ >= 0) {
    Decide(TaggerImageInfo::kEmbedded, image_.embeddedQuality);
    change_.profile.SetProfile(image_.embeddedProfile);
  } else {
    change_.isChanged = static_cast<bool>(image_.embeddedProfile);  // it goes
    if (usesDefault_) {
      Decide(TaggerImageInfo::kDefault, image_.defaultQuality);
    } else if (hasOutputIntent_) {
      Decide(TaggerImageInfo::kOutputIntent, image_.outputIntentQuality);
    }
  }

  const i32 best = image_.test.best;
  // With an embedded profile at 60 and a best candidate at 80, the candidate wins if
  // IsImprovement(80, 60) holds; after_ then becomes 80. onlyThese rules out candidates
  // altogether.
  if (best >= 0 && !profiles_.onlyThese && tagger_.IsImprovement(image_.test.bestQuality, after_)) {
    change_.isChanged = true;
    change_.profile = tagger_.GetCandidate(best);
    Decide(best, image_.test.bestQuality);
    // Images need not repeat what holds for the whole document.
    if (usesDefault_ ? change_.profile.IsSame(profiles_.defaultProfile)
                     : hasOutputIntent_ && change_.profile.IsSame(profiles_.outputIntent)) {
      // The spec is emptied but isChanged stays true. The decision names the document's profile
      // instead of the candidate's index.
      change_.profile = BVProfileSpec();
      image_.decision = usesDefault_ ? TaggerImageInfo::kDefault : TaggerImageInfo::kOutputIntent;
    }
  }

  // What remains is a document with a default but no output intent, including a candidate just
  // dropped for being that default. The image is marked as changed in any case, but receives the
  // default only if its quality counts as an improvement over 0.
  if (hasOutputIntent_ || !hasDefault_ || change_.profile.IsDefined()) return;
  Decide(TaggerImageInfo::kDefault, image_.defaultQuality);
  change_.isChanged = true;
  if (tagger_.IsImprovement(image_.defaultQuality, 0)) change_.profile = profiles_.defaultProfile;
}

void ImageEvaluation::ChooseWithoutProfile() {
  if (usesDefault_) {
    Decide(TaggerImageInfo::kDefault, image_.defaultQuality);
  } else if (hasOutputIntent_) {
    Decide(TaggerImageInfo::kOutputIntent, image_.outputIntentQuality);
  } else if (minQuality_ >= 0) {
    // Without a document profile to rely on, the state before is carried over. With a negative
    // minimum the decision is left as it was.
    Decide(decisionBefore_, before_);
  }
}

// An empty vector means that there is no ink limit to report, and WriteMaxInk then leaves the
// value out. Decisions without a name of their own are taken as candidate indexes, so the named
// ones must never coincide with an index.
BVVector ImageEvaluation::GetMaxInk(i32 decision) {
  BVProfileSpec profile;
  switch (decision) {
    case TaggerImageInfo::kNothing:
      return BVVector();
    case TaggerImageInfo::kEmbedded:
      // RateEmbeddedProfile sets this code when the profile lacks a tag needed for separation.
      if (image_.test.best == TaggerImageTest::kUnratedProfile) return BVVector();
      profile.SetProfile(image_.embeddedProfile);
      break;
    case TaggerImageInfo::kDefault:
      profile = profiles_.defaultProfile;
      break;
    case TaggerImageInfo::kOutputIntent:
      profile = profiles_.outputIntent;
      break;
    default:
      profile = tagger_.GetCandidate(decision);
  }
  return tagger_.GetProfileMaxInk(profile);
}

void ImageEvaluation::WriteMaxInk() {
  const BVVector before = GetMaxInk(decisionBefore_), after = GetMaxInk(image_.decision);
  // The sum runs over the inks: limits of 80, 70, 60 and 100 give 310.
  if (before.GetDim() > 0) Set("ProfileTACBefore", before.GetSum());
  if (after.GetDim() > 0) Set("ProfileTACAfter", after.GetSum());
}

void ImageEvaluation::LoadProfile() {
  if (!change_.profile.IsDefined()) return;
  const BVPtr<BVICCProfile> profile = change_.profile.GetProfile();
  if (report_) report_->AddToList("EmbeddedProfilesAfter", GetTrimmedName(*profile));
}

// The first matching case wins, so an image without a decision shows "-" even if its test was
// skipped.
void ImageEvaluation::RateResult() {
  i32& type = image_.annotationType;
  // An image without an embedded profile counts as affected when the default takes the place of
  // the output intent, even though isChanged is false.
  const bool keepsProfile = !change_.isChanged && (image_.embeddedProfile || !usesDefault_);
  if (image_.decision == TaggerImageInfo::kNothing) {
    profileAfter_ = "-";
    type = kIsUnrated;
  } else if (wasSkipped_) {
    profileAfter_ = "Skipped";
    type = kIsUnrated;
  } else if (keepsProfile) {
    profileAfter_ = "Unchanged";
    type = RateQuality(after_, kIsGood);
  } else if (!change_.profile.HasProfile()) {
    profileAfter_ = hasOutputIntent_ ? "OutputIntent" : "Default";
    type = RateQuality(after_, kIsImproved);
  } else {
    profileAfter_ = GetTrimmedName(*change_.profile.GetProfile());
    // When only analyzing, the rating describes the image as it came. Going from 45 to 80 gives
    // kIsPoor in that mode and kIsImproved otherwise.
    const bool onlyAnalyzes = tagger_.GetSettings().GetInt("AnalyzeMode") != 0;
    type = onlyAnalyzes ? RateQuality(before_, kIsGood) : RateQuality(after_, kIsImproved);
  }
}

// Quality plays no part for these images: RGB with a profile is acceptable, RGB without one is
// poor, and other types stay unrated.
void ImageEvaluation::RateOtherType() {
  const bool isTagged = static_cast<bool>(image_.embeddedProfile);
  image_.annotationType = image_.colorType != kColorRGB ? kIsUnrated
                          : isTagged                    ? kIsAcceptable
                                                        : kIsPoor;
  if (isTagged) return;
  profileBefore_ = profileAfter_ = "Untagged " + GetTypeName();
  // WriteBefore has already stored the old name, so it is overwritten here; the name after is
  // stored later by WriteRest.
  image_.results.SetString("ProfileBefore", profileBefore_);
}

// Why the image goes without the profile that fits best; empty when it does not.
const char* ImageEvaluation::FindReason() const {
  constexpr double kVisible = 0.1;  // in percent
  const TaggerImageTest& test = image_.test;
  // If the best candidate was taken, after_ equals its quality, the difference is 0 and no reason
  // is given. Smaller gaps than kVisible would hardly show in texts with one decimal.
  if (test.best < 0 || test.bestQuality - after_ < kVisible) return "";
  return profiles_.onlyThese && tagger_.IsImprovement(test.bestQuality, after_)
             ? "The settings leave such images as they are."
             : "The improvement is too small for a change.";
}

void ImageEvaluation::WriteRest() {
  BVDataBase& results = image_.results;
  results.SetString("Reason", FindReason());
  Set("QualityAfter", after_);
  results.SetString("ProfileAfter", profileAfter_);
  results.SetInt("AnnotType", image_.annotationType);
  results.SetString("Log", image_.log);
  results.SetInt("Count", image_.useCount);
  BVString pages;
  // Pages are counted from 0 inside and from 1 in the report: 0 and 4 become "1 5 ".
  for (const i32 page : image_.pages) pages += BVString::Format("%d ", page + 1);
  results.SetString("Page(s)", pages);
  // Values added below this return would be missing for images without a thumbnail.
  if (!image_.thumbnail) return;
  BVDataBase thumbnail;
  image_.thumbnail->WriteToDataBase(thumbnail);
  results.SetString("Thumb", thumbnail.ToText());
}

BVString ImageEvaluation::Describe() const {
  BVString text = BVString::Format("Image %u\n%d x %d pixels\n", image_.objectNumber, image_.width,
                                   image_.height);
  if (image_.test.totalInk >= 0) {
    text +=
        BVString::Format("Image TAC = %.1f%%/%.1f%%\n", image_.test.totalInk, image_.test.black);
  }
  text += "Before: ";
  if (profileBefore_.IsEmpty()) {
    text += "Device-" + GetTypeName() + " (without ICC profile)\n";
  } else {
    const bool isOutputIntent = profileBefore_ == "OutputIntent";
    BVProfileSpec outputIntent = profiles_.outputIntent;
    text += (isOutputIntent ? "Device-" : "Embedded-") + GetTypeName() + " (" +
            (isOutputIntent ? GetTrimmedName(*outputIntent.GetProfile()) : profileBefore_) + ")" +
            BVString::Format(" (%.1f%%)\n", before_);
  }
  text += "After:  " + profileAfter_;
  // A quality of 0 is left out, as it is also the initial value when nothing was decided.
  if (after_ > 0) text += BVString::Format(" (%.1f%%)\n", after_);
  return text;
}

}  // namespace

// The report may be null; the results are then still stored in the image.
TaggerChange EvaluateImage(TaggerImageInfo& image, TaggerProfiles& profiles,
                           BVProfileTagger& tagger, BVReport* report) {
  return ImageEvaluation(image, profiles, tagger, report).Run();
}

// Only a missing ICC tag is tolerated; other errors go on to the caller. In that case
// embeddedQuality keeps its former value, and test.best loses whatever index it held.
void RateEmbeddedProfile(TaggerImageInfo& image, const BVMatrix& samples, BVProfileTagger& tagger,
                         BVStream* log) {
  if (!image.embeddedProfile) return;
  BVProfileSpec profile(image.embeddedProfile);
  const BVErrorProbe probe;
  try {
    image.embeddedQuality = tagger.CalcQuality(samples, profile);
    BVStream::WriteString(log, FormatQuality("Embedded-", image.colorType, *image.embeddedProfile,
                                             image.embeddedQuality));
  } catch (const BVError& error) {
    if (error.GetCode() != BVError::MissingICCTag) throw;
    image.test.best = TaggerImageTest::kUnratedProfile;
    BVStream::WriteText(log, "Skipped (embedded profile cannot separate colors).\n");
  }
}

// The prefix is joined directly to the type name, so it must bring its own hyphen, and the quality
// is rounded to one decimal: 72.34 ends the line as "= 72.3%".
BVString FormatQuality(const char* prefix, u32 colorType, const BVICCProfile& profile,
                       double quality) {
  return prefix + BVColors::GetTypeName(colorType) + " (" + GetTrimmedName(profile) + ")" +
         BVString::Format(" = %.1f%%\n", quality);
}
