// The question that a document's conversion asks for each colour space that it meets: which
// transform turns these values into those of the output? The classes here answer that nothing is to
// be converted, or from a table; BVICCColorMatcher finds the answer with profiles and settings.
//
// A matcher belongs to one job and its thread. The transforms that it hands out are shared with
// other jobs.
#pragma once

#include "color/space/InkColorSpace.h"
#include "icc/profile/ProfileSpec.h"
#include "math/trafo/Trafo.h"

class BVProgress;
class BVReport;

// What a colour belongs to.
enum BVColorUse : u32 {
  kUseImage = 0,
  kUseVector = 1,  // paths, text and shadings
};

// What a document says about colours, and what comes of it.
struct BVColorSpaceRequest {
  static constexpr i32 kNoIntent = -1;

  u32 use = kUseImage;
  u32 type = 0;  // of the colours; becomes that of the embedded profile, if there is one
  BVPtr<BVICCProfile> embedded;
  i32 intent = kNoIntent;  // that the document asks for
  bool blackPointCompensation = false;
  BVInkColorSpace inks;  // named inks among the channels, or none
  // The colours have a single named ink and nothing else: the transform takes that channel alone.
  bool isInkAlone = false;
  // The colours become the rule of a named ink, which is mixed with process inks of this type: what
  // follows behind these (tone curves, the correction) follows behind the mixture. 0 for no rule.
  u32 mixedWith = 0;
  BVReport* report = nullptr;
  BVProgress* progress = nullptr;

  BVProfileSpec output;  // what the converted colours are meant for; set by the matcher
};

class BVColorMatcher : public BVObject {
 public:
  // All answer null when nothing is to be converted.
  virtual BVPtr<BVTrafo> GetTrafo(u32 use, u32 type) { return nullptr; }
  virtual BVPtr<BVTrafo> GetColorSpaceTrafo(BVColorSpaceRequest& request) { return nullptr; }
  // Finds the type of the colours by the names of their inks first.
  virtual BVPtr<BVTrafo> GetInkColorSpaceTrafo(const BVInkColorSpace& inks,
                                               BVColorSpaceRequest& request) {
    return nullptr;
  }
  virtual BVProfileSpec GetDstProfile() { return BVProfileSpec(); }

  // Goes with the transforms that the matcher asks for, to tell jobs apart.
  void SetRequesterName(const BVString& name) { requesterName_ = name; }
  const BVString& GetRequesterName() const { return requesterName_; }

 private:
  BVString requesterName_;
};

// Answers with transforms that its owner has put in.
class BVSimpleColorMatcher : public BVColorMatcher {
 public:
  BVPtr<BVTrafo> GetTrafo(u32 use, u32 type) override;
  BVPtr<BVTrafo> GetColorSpaceTrafo(BVColorSpaceRequest& request) override;
  virtual void SetTrafo(u32 use, u32 type, const BVPtr<BVTrafo>& trafo);  // may be null

 private:
  struct Entry {
    u32 use, type;
    BVPtr<BVTrafo> trafo;
  };
  BVArray<Entry> entries_;
};
