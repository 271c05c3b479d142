// Keeps every transform that was built for a colour space, so that the next page, document or
// thread that asks for the same gets the one that is there. A request names all that a transform is
// made of; equal requests share it. When several threads ask for one that is not there yet, one of
// them builds it and the others wait; their jobs show how far it is, and can be cancelled. Only a
// conversion that a job's progress function begins during a build does not wait: it builds for
// itself.
//
// Any thread may call. The transforms convert pixels for all their users at the same time. Of those
// that nobody uses the latest 200 are kept.
#pragma once

#include "base/settings/Report.h"
#include "color/space/InkColorSpace.h"
#include "match/Gradation.h"
#include "match/TrivoCMM.h"
#include "spot/SpotColorRule.h"
#include "spot/SpotColorsMgr.h"

struct BVTrafoRequest {
  BVProfileChain chain;                    // its report and progress make no difference
  u32 dstType = 0;                         // only kColorGray counts: the result is to be gray
  BVPtr<BVICCProfile> correction;          // a device link behind everything
  BVArray<BVPtr<BVGradation>> gradations;  // for each channel of the result, or null; may be empty
  // The named inks of the source, and what is known of them.
  BVInkColorSpace inks;
  bool isInkAlone = false;  // the source has one of them, and no process inks beside it
  BVPtr<BVSpotColorsMgr> spotColors;
  BVPtr<BVSpotColorRulesLib> rules;
  BVPtr<BVSpotMeasurementsLib> measurements;
  BVPtr<BVICCProfile> document, destination;
  BVString custom[3];  // keep requests apart that are otherwise the same
  BVString requester;  // makes no difference
  // For pictures: device links are made whole at once. Else that happens when pixels come. The
  // results are the same, and so is the transform that others share.
  bool hasManyPixels = false;
};

class BVICCTrafoMgr : public BVObject {
 public:
  static BVICCTrafoMgr* Get();  // of the process

  BVICCTrafoMgr();
  ~BVICCTrafoMgr() override;

  // Null when nothing is to be converted. An error goes to all who wait for the transform, unless
  // it came from the job's own progress; the next request tries again. The request's report gets
  // what the build had to tell, and the description of the transform in its list "Trafo".
  BVPtr<BVTrafo> GetTrafo(const BVTrafoRequest& request);
  i32 GetBuildCount() const;  // also of those that failed
  // For what somebody else makes of transforms, and wants to find again as long as they are kept:
  // answers the object that is there for that key, or else keeps this one. These are the latest 32.
  BVPtr<BVObject> Keep(const BVString& key, const BVPtr<BVObject>& object);
  // Forgets everything. Requests name presets and assigned links, but don't tell what is in them:
  // whoever changes those calls this.
  void Reset();

 private:
  class Transforms;
  const BVPtr<Transforms> transforms_;
};

// The transform of a request, without the cache. Null when there is nothing to do.
BVPtr<BVTrafo> BuildTrafo(const BVTrafoRequest& request);
// Makes a transform take gray as black ink. Where it keeps that pure, and may, the result is the
// black ink alone. `black` is the channel of that ink in front.
BVPtr<BVTrafo> NewGrayAsBlackTrafo(const BVPtr<BVTrafo>& trafo, bool mayEndInGray, double tolerance,
                                   i32 black = 3);
