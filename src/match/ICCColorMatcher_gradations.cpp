// Which tone curve each ink of the result gets.
#include "base/core/MD5.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/ChangeInkColorSpaceTrafo.h"
#include "color/space/Colors.h"
#include "color/space/NormTrafo.h"
#include "icc/profile/ProfileInks.h"
#include "match/GradationsMgr.h"
#include "match/ICCColorMatcher.h"
#include "math/trafo/TrafoList.h"

namespace {

// Gradations that are made of the conversion itself.
constexpr const char* kInkGradations[][2] = {{"UseCyanGradation", "Cyan"},
                                             {"UseMagentaGradation", "Magenta"},
                                             {"UseYellowGradation", "Yellow"},
                                             {"UseBlackGradation", "Black"}};

BVString GetGradationInk(const BVString& value) {
  for (const auto& [name, ink] : kInkGradations) {
    if (value == name) return ink;
  }
  return BVString();
}

// Other jobs may have a configuration of the same name and another press.
BVString GetDigest(const BVVector& tones) {
  MD5Context context;
  MD5Init(context);
  MD5Update(context, tones.GetData(), static_cast<size_t>(tones.GetDim()) * sizeof(double));
  u8 digest[16];
  MD5Final(digest, context);
  BVString text;
  text.SetHexBytes(digest, sizeof digest);
  return text;
}

BVArray<BVString> GetChannelNames(u32 type) {
  switch (type) {
    case kColorCMYK:
      return {"Cyan", "Magenta", "Yellow", "Black"};
    case kColorRGB:
      return {"Red", "Green", "Blue"};
    case kColorGray:
      return {"Black"};
    case kColorLab:
      return {"L", "a", "b"};
    default:
      return {};
  }
}

}  // namespace

bool BVICCColorMatcher::AppliesGradations(u32 use) const {
  if (use != kUseImage && use != kUseVector) return false;
  return GetSetting(settings.configuration,
                    use == kUseImage ? key::ApplyGradationsImages : key::ApplyGradationsVector);
}

bool BVICCColorMatcher::HasGradations() const {
  const BVDataBase& curves = settings.gradations;
  for (i32 i = 0; i < curves.GetCount(); ++i) {
    if (!curves.GetValueAt(i).IsEmpty()) return true;
  }
  return false;
}

bool BVICCColorMatcher::HasMadeGradations() const {
  const BVDataBase& curves = settings.gradations;
  for (i32 i = 0; i < curves.GetCount(); ++i) {
    if (!GetGradationInk(curves.GetValueAt(i)).IsEmpty()) return true;
  }
  return false;
}

BVArray<BVPtr<BVGradation>> BVICCColorMatcher::GetGradations(const BVICCProfile* output, u32 type) {
  BVArray<BVString> names;
  if (output) {
    const bool isLink = output->GetDeviceClass() == FourCC("link");
    type = isLink ? output->GetPCS() : output->GetColorSpace();
    if (BVColors::IsNColorType(type)) names = GetProfileInkNames(*output, isLink).GetChannelNames();
  }
  if (names.IsEmpty()) names = GetChannelNames(type);
  BVArray<BVPtr<BVGradation>> gradations;
  for (const BVString& ink : names) gradations.Add(GetGradation(ink));
  return gradations;
}

BVPtr<BVGradation> BVICCColorMatcher::GetGradation(const BVString& ink) {
  const BVString name = GetGradationName(ink, false);
  if (name.IsEmpty()) return nullptr;
  BVPtr<BVGradation>& gradation = gradations_[name.CStr()];
  if (!gradation) gradation = BVGradationsMgr::Get()->GetGradation(name);
  return gradation;
}

BVString BVICCColorMatcher::GetGradationName(const BVString& ink, bool exact) {
  const BVString value = BVGradationsMgr::GetMappedGradationName(ink, settings.gradations, exact);
  if (GetGradationInk(value).IsEmpty()) return value;
  // The conversion that such a gradation is made of has none of them itself.
  if (isMakingGradation_) return BVString();
  struct Guard {
    explicit Guard(bool& flag) : flag(flag) { flag = true; }
    ~Guard() { flag = false; }
    bool& flag;
  } guard(isMakingGradation_);
  return MakeInkGradation(ink, value);
}

// An extra ink of the destination gets the tones with which CMYK images print a process ink.
BVString BVICCColorMatcher::MakeInkGradation(const BVString& ink, const BVString& value) {
  if (!settings.dstProfile.IsDefined()) return BVString();
  const BVPtr<BVICCProfile> destination = settings.dstProfile.GetProfile();
  const BVInkColorSpace inks =
      GetProfileInkNames(*destination, destination->GetDeviceClass() == FourCC("link"));
  if (inks.HasChannel(ink)) return BVString();
  const BVPtr<BVTrafo> images = GetTrafo(kUseImage, kColorCMYK);
  if (!images) return BVString();
  const BVInkColorSpace processInk(GetGradationInk(value));
  const BVPtr<BVTrafo> conversion(
      new BVTrafoList{BVNew<BVNorm2ColorTrafo>(kColor1CLR),
                      BVNew<BVChangeInkColorSpaceTrafo>(processInk, BVInkColorSpace::MakeCMYK()),
                      images, BVNew<BVChangeInkColorSpaceTrafo>(inks, processInk),
                      BVNew<BVColor2NormTrafo>(kColor1CLR)},
      true);
  // A table, which keeps no conversion in memory.
  constexpr i32 kSteps = 255;
  BVVector tones(kSteps + 1);
  for (i32 i = 0; i <= kSteps; ++i) {
    const double tone = static_cast<double>(i) / kSteps;
    tones[i] = conversion->Apply(BVVector(1, conversion->GetSrcType(), tone))[0];
  }
  const BVPtr<BVVectorLinearization> curve = BVNew<BVVectorLinearization>(1);
  curve->GetCurve(0).SetValues(tones);
  const BVString name =
      GetSetting(settings.configuration, key::Name) + "." + value + "." + GetDigest(tones);
  BVGradationsMgr& manager = *BVGradationsMgr::Get();
  if (!manager.FindRegisteredGradation(name)) manager.RegisterGradation(name, curve);
  return name;
}
