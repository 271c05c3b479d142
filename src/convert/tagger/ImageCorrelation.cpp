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
constexpr i32 kSamplesAcross = 50;
constexpr i32 kLongestName = 100;  // in the names of files
constexpr const char* kProfileName = "ProfileName";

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
  return 0.5 * excess + 1.05 * shift + 2 * black;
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
