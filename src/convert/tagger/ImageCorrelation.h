// How well the colours of an image fit a profile: colours that were separated with it come back
// nearly as they were when they are separated by it again, and have no more ink than it uses.
//
// Samples are colours in percent, one in each column. Candidates are named by their files, or bring
// a profile; none is error 11. What a candidate needs is computed once and kept in files that later
// runs find. One thread at a time.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "base/core/Cache.h"
#include "convert/tagger/PictureColors.h"
#include "icc/profile/ProfileSpec.h"
#include "math/linear/Matrix.h"
#include "math/trafo/Trafo.h"

class BVPixMap;

class BVImageCorrelation : public BVObject {
 public:
  // Does beforehand what CalcDistance would do for a new candidate.
  virtual void Prepare(BVProfileSpec& candidate, BVProgress* progress = nullptr) {}
  // 0 for colours that fit; -1 when they have other channels than the profile.
  virtual double CalcDistance(const BVMatrix& samples, BVProfileSpec& candidate,
                              BVProgress* progress = nullptr) = 0;
  // The sample with the most ink, empty when there is none with any.
  virtual BVVector GetImageMaxInk(const BVMatrix& samples) const;
  // The black of the profile, which counts as 200 percent of ink at least.
  virtual BVVector GetProfileMaxInk(BVProfileSpec& candidate);
  // The profile's description in the form of a file name, and its ID: presses renew their profiles
  // under the old name, and strangers use it too.
  virtual BVString GetProfileKey(BVProfileSpec& candidate);
};

class BVImageIntegrityCorrelationBase : public BVImageCorrelation {
 public:
  void Prepare(BVProfileSpec& candidate, BVProgress* progress = nullptr) override;
  double CalcDistance(const BVMatrix& samples, BVProfileSpec& candidate,
                      BVProgress* progress = nullptr) override;
  // From the colours of an image to those that the candidate would give instead.
  virtual BVPtr<BVTrafo> GetTrafo(BVProfileSpec& candidate, BVProgress* progress) = 0;
};

// Colours lose their black and are separated anew.
class BVImageSeparationCorrelation : public BVImageIntegrityCorrelationBase {
 public:
  BVPtr<BVTrafo> GetTrafo(BVProfileSpec& candidate, BVProgress* progress) override;
};

// Colours become such as the tables of the profile can give.
class BVImageDLIntegrityCorrelation : public BVImageIntegrityCorrelationBase {
 public:
  BVPtr<BVTrafo> GetTrafo(BVProfileSpec& candidate, BVProgress* progress) override;
};

class BVImageIntegrityCorrelation : public BVImageIntegrityCorrelationBase {
 public:
  enum Mode : i32 { kSeparation = 0, kIntegrity = 2 };

  explicit BVImageIntegrityCorrelation(i32 mode);
  BVPtr<BVTrafo> GetTrafo(BVProfileSpec& candidate, BVProgress* progress) override;

 private:
  BVPtr<BVImageIntegrityCorrelationBase> inner_;
};

// Remembers what it found out about each candidate.
class BVCachedImageIntegrityCorrelation : public BVImageIntegrityCorrelation {
  struct PointerOrder {
    bool operator()(const BVPtr<BVICCProfile>& a, const BVPtr<BVICCProfile>& b) const {
      return std::less<const BVICCProfile*>()(a.GetOrNull(), b.GetOrNull());
    }
  };

 public:
  explicit BVCachedImageIntegrityCorrelation(i32 mode);
  // Colours that pictures have on this press fit it, whatever became of their black.
  double CalcDistance(const BVMatrix& samples, BVProfileSpec& candidate,
                      BVProgress* progress = nullptr) override;
  BVPtr<BVTrafo> GetTrafo(BVProfileSpec& candidate, BVProgress* progress) override;
  BVVector GetProfileMaxInk(BVProfileSpec& candidate) override;
  BVString GetProfileKey(BVProfileSpec& candidate) override;

 private:
  std::map<BVPtr<BVICCProfile>, BVString, PointerOrder> keys_;
  BVObjectPtrCache<BVTrafo*> trafos_;
  BVCache<BVVector> colors_;
  std::map<std::string, BVPictureColors> pictureColors_;  // by the keys
};

// 100 for a distance of 0, 50 for one of 15, and 0 where there is none, or no candidate. `totalInk`
// becomes that of the sample with the most ink; it may be null.
double CalcQuality(BVImageCorrelation& correlation, const BVMatrix& samples,
                   BVProfileSpec& candidate, double* totalInk = nullptr,
                   BVProgress* progress = nullptr);
// The colours of a picture, each once; without any for an image of less than four channels.
BVMatrix GetImageSamples(const BVPixMap& image);
