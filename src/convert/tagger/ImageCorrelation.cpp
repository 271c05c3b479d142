#include "convert/tagger/ImageCorrelation.h"

#include <algorithm>

#include "base/io/Stream.h"
#include "color/space/ColorTypes.h"
#include "convert/tagger/ReferenceProfiles.h"
#include "icc/profile/ICCDigest.h"
#include "icc/trafo/ConcatProfiles.h"
#include "image/PixMapTools.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr double kLeastMaxInk = 200;
constexpr double kBlackTolerance = 1;
constexpr double kWeightOfShift = 1.05;
// Colours that are no farther from those of a press were separated for it, but for the steps of 8
// bits and of tables. Those that are twice as far may be those of a press that nobody asks about.
constexpr double kSameColors = 0.8, kOtherColors = 1.5;
constexpr i32 kSamplesAcross = 50;
constexpr i32 kLongestName = 100;  // in the names of files
constexpr const char* kProfileName = "ProfileName";

// 1 up to the first limit, and 0 from the second one on.
double Fade(double value, double first, double last) {
  return std::clamp((last - value) / (last - first), 0.0, 1.0);
}

double GetTotal(const BVVector& color) {
  return color.GetDim() > 0 ? color.GetSum() : 0;
}

}  // namespace

BVVector BVImageCorrelation::GetImageMaxInk(const BVMatrix& samples) const {
  i32 best = -1;
  double largest = 0;
  for (i32 column = 0; column < samples.GetCols(); ++column) {
    double sum = 0;
    for (i32 row = 0; row < samples.GetRows(); ++row) sum += samples.UncheckedGet(row, column);
    if (sum <= largest) continue;
    largest = sum;
    best = column;
  }
  return best < 0 ? BVVector() : samples.GetColumn(best);
}

BVVector BVImageCorrelation::GetProfileMaxInk(BVProfileSpec& candidate) {
  BVVector black = candidate.GetProfile()->CalcDeviceBlack(0);
  const double sum = GetTotal(black);
  if (sum > 0 && sum < kLeastMaxInk) black *= kLeastMaxInk / sum;
  return black;
}

BVString BVImageCorrelation::GetProfileKey(BVProfileSpec& candidate) {
  const BVPtr<BVICCProfile> profile = candidate.GetProfile();
  BVBuffer data;
  profile->Write(&data);
  u8 id[16];
  ComputeICCDigests(&data, id, nullptr);
  BVString key = BVFileSpec::MakeFileName(profile->GetName()).Mid(0, kLongestName) + "_";
  for (const u8 byte : id) key += BVString::Format("%02x", byte);
  return key;
}

void BVImageIntegrityCorrelationBase::Prepare(BVProfileSpec& candidate, BVProgress* progress) {
  GetTrafo(candidate, progress);
}

double BVImageIntegrityCorrelationBase::CalcDistance(const BVMatrix& samples,
                                                     BVProfileSpec& candidate,
                                                     BVProgress* progress) {
  double shift = 0;
  if (const BVPtr<BVTrafo> trafo = GetTrafo(candidate, progress)) {
    const BVMatrix result = trafo->ApplyMatrix(samples);
    if (result.GetRows() != samples.GetRows()) return -1;
    RunningStatistics distances;
    CalcDistanceStatistics(distances, samples, result);
    shift = distances.GetMean();
  }
  const BVVector image = GetImageMaxInk(samples), profile = GetProfileMaxInk(candidate);
  // Colours that move have another total anyway.
  const double excess = std::max(0.0, std::max(0.0, GetTotal(image) - GetTotal(profile)) - shift);
  double black = 0;
  if (image.GetType() == kColorCMYK && profile.GetType() == kColorCMYK) {
    black = std::max(0.0, image[3] - profile[3] - kBlackTolerance);
  }
  return 0.5 * excess + kWeightOfShift * shift + 2 * black;
}

BVPtr<BVTrafo> BVImageSeparationCorrelation::GetTrafo(BVProfileSpec& candidate,
                                                      BVProgress* progress) {
  const BVPtr<BVICCProfile> reference = GetCMYReferenceProfile(),
                            separation =
                                GetSeparationLink(candidate, GetProfileKey(candidate), progress);
  const BVICCProfile* const links[] = {reference.Get(), separation.Get()};
  const auto chain = BVNew<BVTrafoList>();
  ConcatProfiles(*chain, 2, links, nullptr);
  return chain;
}

BVPtr<BVTrafo> BVImageDLIntegrityCorrelation::GetTrafo(BVProfileSpec& candidate,
                                                       BVProgress* progress) {
  return GetIntegrityLink(candidate, GetProfileKey(candidate), progress)->GetForwardTrafo(0);
}

BVImageIntegrityCorrelation::BVImageIntegrityCorrelation(i32 mode) {
  if (mode == kIntegrity) {
    inner_ = BVNew<BVImageDLIntegrityCorrelation>();
  } else {
    inner_ = BVNew<BVImageSeparationCorrelation>();
  }
}

BVPtr<BVTrafo> BVImageIntegrityCorrelation::GetTrafo(BVProfileSpec& candidate,
                                                     BVProgress* progress) {
  return inner_->GetTrafo(candidate, progress);
}

BVCachedImageIntegrityCorrelation::BVCachedImageIntegrityCorrelation(i32 mode)
    : BVImageIntegrityCorrelation(mode) {
  trafos_.AddKeyName(kProfileName);
  colors_.AddKeyName(kProfileName);
}

BVString BVCachedImageIntegrityCorrelation::GetProfileKey(BVProfileSpec& candidate) {
  BVString& key = keys_[candidate.GetProfile()];
  if (key.IsEmpty()) key = BVImageIntegrityCorrelation::GetProfileKey(candidate);
  return key;
}

double BVCachedImageIntegrityCorrelation::CalcDistance(const BVMatrix& samples,
                                                       BVProfileSpec& candidate,
                                                       BVProgress* progress) {
  const double distance = BVImageIntegrityCorrelation::CalcDistance(samples, candidate, progress);
  if (distance < 0 || samples.GetType() != kColorCMYK) return distance;
  const BVString key = GetProfileKey(candidate);
  const auto colors = pictureColors_.try_emplace(key.CStr(), candidate, key).first;
  const double shift = colors->second.CalcDistance(samples);
  const double fit = kWeightOfShift * shift;
  // Little better says nothing: presses for one kind of paper are so near each other.
  const double share =
      Fade(shift, kSameColors, kOtherColors) * Fade(fit / std::max(distance, 0.01), 0.5, 0.7);
  return distance + share * std::min(fit - distance, 0.0);
}

BVPtr<BVTrafo> BVCachedImageIntegrityCorrelation::GetTrafo(BVProfileSpec& candidate,
                                                           BVProgress* progress) {
  trafos_.SetKeyValue(kProfileName, GetProfileKey(candidate));
  if (!trafos_.Search()) {
    trafos_.Set(BVImageIntegrityCorrelation::GetTrafo(candidate, progress).GetOrNull());
  }
  return BVPtr<BVTrafo>(trafos_.Get(), false);
}

BVVector BVCachedImageIntegrityCorrelation::GetProfileMaxInk(BVProfileSpec& candidate) {
  colors_.SetKeyValue(kProfileName, GetProfileKey(candidate));
  if (!colors_.Search()) colors_.Set(BVImageIntegrityCorrelation::GetProfileMaxInk(candidate));
  return colors_.Get();
}

double CalcQuality(BVImageCorrelation& correlation, const BVMatrix& samples,
                   BVProfileSpec& candidate, double* totalInk, BVProgress* progress) {
  if (totalInk) *totalInk = GetTotal(correlation.GetImageMaxInk(samples));
  if (samples.IsEmpty() || !candidate.IsDefined()) return 0;
  const double distance = correlation.CalcDistance(samples, candidate, progress);
  return distance >= 0 ? 1500 / (distance + 15) : 0;
}

BVMatrix GetImageSamples(const BVPixMap& image) {
  if (image.GetChannelCount() < 4) return BVMatrix();
  BVMatrix samples = SamplePixMapColors(image, kSmallestSum, kSamplesAcross, kSamplesAcross);
  BVMatrix none;
  RemoveDuplicateColumns(samples, none, 0);
  return samples;
}
