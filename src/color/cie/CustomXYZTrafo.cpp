/*
 * Builds an intent out of other transforms, as options tell it. Prepare reads the mode and fills
 * stages_, either with one transform of the white or with the five stages of BuildPipeline, and
 * MapColor sends each colour through them in order. Since a stage can itself be such an intent,
 * Prepare can run inside Prepare, and NestingScope counts how deep.
 */
#include "color/cie/CustomXYZTrafo.h"

#include "base/settings/GlobalSettings.h"
#include "color/cie/CIETrafo.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"

namespace {

constexpr char kSource[] = "BVCIETools";

// Options may name one custom intent as a stage of another, and so lead in a circle.
class NestingScope {
 public:
  // Raises before it counts: a constructor that throws gets no destructor call, so the depth would
  // stay too high afterwards. Five levels pass, the sixth is an error.
  NestingScope() {
    if (depth_ >= kMaxDepth) BVRaise(BVError::ArgErr, kSource, __LINE__, "Intents in a circle");
    ++depth_;
  }
  ~NestingScope() { --depth_; }

 private:
  static constexpr i32 kMaxDepth = 5;  // there are no more custom intents
  // One count for each thread, so that threads preparing transforms at the same time do not add up
  // to a false circle.
  static thread_local i32 depth_;
};
thread_local i32 NestingScope::depth_ = 0;

}  // namespace

// The stages look after their own blacks.
BVCustomXYZTrafo::BVCustomXYZTrafo(i32 intent, u32 mode) : intent_(intent), stageMode_(mode) {}

void BVCustomXYZTrafo::Prepare() {
  const NestingScope nesting;
  BVXYZTrafoBase::Prepare();
  const BVString prefix = BVString::Format("CustomIntent%d", intent_ - kIntentCustom1);
  const i32 mode = BVGlobalSettings::GetInt(prefix + "/mode", 0, true);
  if (mode == 2) return BuildPipeline(prefix);
  if (mode != 0 && mode != 1) BVRaise(BVError::ArgErr, kSource, 878);

  const double factor = BVGlobalSettings::GetDouble(prefix + "/factor", mode == 0 ? 0.5 : 1, true);
  const BVVector srcWhite(3, kColorXYZ, srcWhite_), dstWhite(3, kColorXYZ, dstWhite_);
  // With a factor of 0.5, whites of Y 98 and 84 give a target of 91. In mode 1 the destination
  // white plays no part.
  const BVVector target = mode == 0 ? srcWhite + factor * (dstWhite - srcWhite) : factor * srcWhite;
  // Prepare runs again when the points change; stages left from the last run would be applied as
  // well.
  stages_.RemoveAll();
  stages_.Add(BVNew<BVWhiteXYZTrafo>(srcWhite, target, BVWhiteXYZTrafo::kScaleXYZ));
}

void BVCustomXYZTrafo::BuildPipeline(const BVString& prefix) {
  const auto makeStage = [&](const char* key) {
    // A method that is not set counts as 0, the code of kIntentPerceptual.
    return Create(BVGlobalSettings::GetInt(prefix + key, 0, true), stageMode_);
  };
  const BVPtr<BVXYZTrafoBase> toReference = makeStage("/whiteMethod");
  const BVPtr<BVXYZTrafoBase> fromReference = makeStage("/whiteMethod");
  const BVPtr<BVXYZTrafoBase> toNeutral = makeStage("/blackMethod");
  const BVPtr<BVXYZTrafoBase> fromNeutral = makeStage("/blackMethod");
  const BVPtr<BVXYZTrafoBase> gamut = makeStage("/gamutMethod");

  const BVString text = BVGlobalSettings::GetString(prefix + "/refWhite", BVString(), true);
  const BVVector reference =
      text.IsEmpty() ? BVColors::GetD50White() : BVColors::ParseColor(kColorXYZ, text, true);
  // Gives the colour of the reference at the Y of xyz: for a reference of 95 100 108 and a Y of 84
  // this is 79.8 84 90.72.
  const auto matchLuminance = [&reference](const BVVector& xyz) {
    return reference * (xyz.Get(1) / reference.Get(1));
  };

  const BVVector zero = BVColors::GetXYZBlack();
  const BVVector srcWhite(3, kColorXYZ, srcWhite_), dstWhite(3, kColorXYZ, dstWhite_);
  const BVVector srcReference = matchLuminance(srcWhite), dstReference = matchLuminance(dstWhite);
  toReference->SetBlackAndWhite(zero, srcWhite, zero, srcReference);
  const BVVector srcBlack = toReference->Apply(BVVector(3, kColorXYZ, srcBlack_));
  const BVVector srcNeutral = matchLuminance(srcBlack);
  // The white is the same on both sides, so this stage has only the black to move.
  toNeutral->SetBlackAndWhite(srcBlack, srcReference, srcNeutral, srcReference);

  // The way back from the reference is first used forwards, to see where the black comes to lie.
  fromReference->SetBlackAndWhite(zero, dstWhite, zero, dstReference);
  const BVVector dstBlack = fromReference->Apply(BVVector(3, kColorXYZ, dstBlack_));
  const BVVector dstNeutral = matchLuminance(dstBlack);
  fromNeutral->SetBlackAndWhite(dstNeutral, dstReference, dstBlack, dstReference);
  // Turned round only now, because dstBlack had to be found with the forward points.
  fromReference->SetBlackAndWhite(zero, dstReference, zero, dstWhite);
  gamut->SetBlackAndWhite(srcNeutral, srcReference, dstNeutral, dstReference);

  stages_.RemoveAll();
  for (const auto& stage : {toReference, toNeutral, gamut, fromNeutral, fromReference}) {
    // The stages for black and gamut have mapped no colour so far. Bringing them up to date here,
    // while the nesting is still counted, finds circles that lead through them.
    stage->Update();
    stages_.Add(stage);
  }
}

void BVCustomXYZTrafo::MapColor(double* xyz) const {
  for (const BVPtr<BVXYZTrafoBase>& stage : stages_) stage->ApplyXYZ(xyz);
}
