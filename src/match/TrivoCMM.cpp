#include "match/TrivoCMM.h"

#include "base/core/Error.h"
#include "base/io/File.h"
#include "base/platform/System.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "icc/profile/ICCDigest.h"
#include "icc/profile/ProfileIdentity.h"
#include "icc/profile/ProfileInks.h"
#include "icc/trafo/ConcatProfiles.h"
#include "match/ProfileNames.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr u32 kLink = FourCC("link"), kAbstract = FourCC("abst"), kNamed = FourCC("nmcl");

// The others are steps between two devices, or no step at all: no link leads to them or from them.
bool DescribesDevice(const BVICCProfile& profile) {
  const u32 deviceClass = profile.GetDeviceClass();
  return deviceClass != kLink && deviceClass != kAbstract && deviceClass != kNamed;
}

bool IsLinkFrom(const BVICCProfile& profile, u32 space) {
  return profile.GetDeviceClass() == kLink && profile.GetColorSpace() == space;
}

// Two and three inks have no links for gray. Their profiles print a deep black with all of them,
// but gray text needs the black ink alone.
void AppendBlackAlone(BVTrafoList& list, const BVICCProfile& press) {
  constexpr i32 kMostInks = 3;
  const u32 type = press.GetColorSpace();
  if (!DescribesDevice(press) || !BVColors::IsNColorType(type)) return;
  const i32 black = FindPressInks(press).black;
  if (black < 0 || BVColors::GetChannelCount(type) > kMostInks) return;
  list.Append(BVNew<BVChannelTrafo>(1u << black));
}

}  // namespace

BVTrivoCMM* BVTrivoCMM::Get() {
  // It stays to the end: transforms may be built while other objects of the process go.
  static BVTrivoCMM* const selector = new BVTrivoCMM;
  return selector;
}

BVTrivoCMM::BVTrivoCMM() = default;
BVTrivoCMM::~BVTrivoCMM() = default;

// The link from a step's profile to the next one; null for the way through the connection space.
BVPtr<BVICCProfile> BVTrivoCMM::FindChainLink(const BVProfileChain& chain, i32 step, bool isSame) {
  const u32 linkType = chain.steps.GetAt(step).linkType;
  if (linkType == BVProfileChain::kNoLink) return nullptr;
  const bool hasPreset = linkType == BVProfileChain::kPresetLink;
  if (!isSame || hasPreset) {
    if (const BVPtr<BVICCProfile> link = GetTrivoLink(chain, step, true, false)) return link;
  }
  bool calculates = !isSame;
  if (hasPreset) {
    const BVString method = GetSetting(chain.options, key::TrivoLinkMethod);
    if (method == "TACReduction" || method == "SaveInk") calculates = true;
    if (method.IsEmpty()) calculates = false;
  }
  return calculates && calculatesLinks_ ? GetTrivoLink(chain, step, false, true) : nullptr;
}

void BVTrivoCMM::AppendChainTrafos(BVTrafoList* list, const BVProfileChain& chain) {
  if (!list) BVRaise(BVError::ArgErr, "BVTrivoCMM", __LINE__);
  const bool comparesConditions = GetSetting(chain.options, key::CompareOutputConditions);
  const i32 sameness = comparesConditions ? kSameCondition : kSameContents;
  const i32 count = chain.steps.GetCount();
  u32 srcType = chain.srcType;
  if (!srcType && count > 0) srcType = chain.steps.GetAt(0).profile->GetColorSpace();

  // Profiles and links in the order in which colours pass them.
  BVArray<BVPtr<BVICCProfile>> profiles;
  BVArray<u32> intents;
  const auto add = [&](const BVPtr<BVICCProfile>& profile, u32 intent) {
    profiles.Add(profile);
    intents.Add(intent);
  };
  // Whether the colours are those of the step's device already, or still on their way to it.
  bool isThere = !BVColors::IsCIEType(srcType);
  for (i32 i = 0; i < count;) {
    const BVProfileChain::Step& step = chain.steps.GetAt(i);
    const BVICCProfile* const next =
        i + 1 < count ? chain.steps.GetAt(i + 1).profile.Get() : nullptr;
    const bool isDevice = DescribesDevice(*step.profile);
    const bool isPair = isDevice && next && DescribesDevice(*next);
    const bool isSame = isPair && IsSameProfile(step.profile.Get(), next, sameness);
    const BVPtr<BVICCProfile> link = isPair ? FindChainLink(chain, i, isSame) : nullptr;
    if (!link && !isSame) {
      // A link takes the colours of its device as they are. On a way through the connection space
      // they would be separated anew, and black text would be printed with all inks.
      const bool staysThere = next ? IsLinkFrom(*next, step.profile->GetColorSpace()) : i > 0;
      if (!isDevice || !isThere || !staysThere) add(step.profile, step.intent);
      isThere = step.profile->GetDeviceClass() == kLink;
      ++i;
      continue;
    }
    if (!isThere) add(step.profile, step.intent);
    if (link) add(link, step.intent);
    // A device in the middle also begins the next pair.
    isThere = true;
    i += i + 2 < count ? 1 : 2;
  }

  if (profiles.IsEmpty()) {
    // Colours that are right already stay as they are, to the last digit.
    if (srcType) list->Append(BVNew<BVSetColorTypeTrafo>(srcType, srcType));
    return;
  }
  BVArray<const BVICCProfile*> pointers;
  for (const BVPtr<BVICCProfile>& profile : profiles) pointers.Add(profile.Get());
  ConcatProfiles(*list, pointers.GetCount(), pointers.GetData(), intents.GetData());
  if (srcType == kColorGray && count > 1 &&
      chain.steps.GetAt(0).linkType != BVProfileChain::kNoLink) {
    AppendBlackAlone(*list, *chain.steps.GetAt(count - 1).profile);
  }
}

BVFileSpec BVTrivoCMM::GetProfileFileSpec(const BVICCProfile* profile) {
  if (!profile) BVRaise(BVError::ArgErr, "BVTrivoCMM", __LINE__);
  const BVFileSpec source = profile->GetSourceFile();
  if (source.HasName()) return source;

  // Equal profiles share a file, which bears the number of their content.
  BVICCProfile copy(*profile);
  BVBuffer data;
  copy.Write(&data, 0, false, true);
  const BVString id = GetProfileIDText(data);
  const BVLock lock(filesMutex_);
  if (!profileFiles_) profileFiles_ = BVNew<BVFileRemover>();
  for (const BVFileSpec& known : profileFiles_->GetFiles()) {
    if (known.GetName().Find(id) >= 0 && BVSystem::FileExists(known)) return known;
  }
  const BVFileSpec file =
      BVFileSpec::MakeTemporary(id + "_" + GetTrimmedName(*profile), BVFileSpec::kProfile);
  profileFiles_->Add(file);
  copy.WriteFile(file, 0, false, true);
  return file;
}
