// The output intent that suits most images of a document, so that these need no profiles of their
// own.
#include <algorithm>

#include "color/space/ColorTypes.h"
#include "convert/setup/OptionValues.h"
#include "convert/tagger/ProfileTaggerProcessor.h"

namespace {

BVString GetProfileName(BVProfileSpec profile) {
  return profile.HasProfile() ? GetTrimmedName(*profile.GetProfile()) : BVString();
}

}  // namespace

void PDFProfileTaggerProcessor::OptimizeOutputIntent() {
  std::vector<Group> groups;
  const BVArray<BVString> results = GroupImages(groups);
  const Group* const best = ChooseGroup(groups);
  if (!best) return TagImages();

  const bool isKept = UseAsOutputIntent(*best);
  const i32 candidate = isKept ? -1 : FindCandidate(best->name);
  const bool tagsOthers = options_.GetBool("TagOtherProfiles");
  TaggerProfiles profiles = {profiles_.outputIntent, best->profile};
  for (size_t i = 0; i < images_.size(); ++i) {
    TaggerImageInfo& info = images_[i];
    const BVString& result = results[static_cast<i32>(i)];
    if (info.colorType == kColorCMYK && isKept) {
      info.defaultQuality = info.outputIntentQuality;
    } else if (candidate >= 0 && candidate < info.test.qualities.GetCount()) {
      info.defaultQuality = info.test.qualities[candidate];
    }
    const bool usesIntent = result == best->name;
    profiles.onlyThese = !usesIntent && !tagsOthers;
    const TaggerChange change = EvaluateImage(info, profiles, tagger_, report_);
    if (!change.isChanged || !(usesIntent || tagsOthers)) continue;
    SetProfile(info, usesIntent ? BVProfileSpec() : change.profile);
  }

  for (i32 i = 0; report_ && i < report_->GetListCount("Images"); ++i) {
    BVDataBase* const image = report_->GetListRecord("Images", i);
    if (image && image->GetString("ProfileAfter") == best->name) {
      image->SetString("ProfileAfter", "OutputIntent");
    }
  }
}

// Answers what would become of each image as things stand.
BVArray<BVString> PDFProfileTaggerProcessor::GroupImages(std::vector<Group>& groups) {
  const BVString intent = GetProfileName(profiles_.outputIntent);
  const BVString standard = GetProfileName(profiles_.defaultProfile);
  const bool prefersIntent = tagger_.GetSettings().GetBool("UseOutputIntent", true);
  BVArray<BVString> results;
  for (TaggerImageInfo info : images_) {  // copies
    const TaggerChange change = EvaluateImage(info, profiles_, tagger_, nullptr);
    BVString name = info.results.GetString("ProfileAfter");
    results.Add(name);
    if (info.colorType != kColorCMYK || name == "Skipped") continue;
    if (name == "Unchanged") {
      name = info.embeddedProfile                 ? GetTrimmedName(*info.embeddedProfile)
             : prefersIntent && !intent.IsEmpty() ? intent
                                                  : standard;
    }
    // The record says "OutputIntent" also of images that get the default profile.
    if (info.decision == TaggerImageInfo::kOutputIntent && !intent.IsEmpty()) name = intent;
    if (info.decision == TaggerImageInfo::kDefault && !standard.IsEmpty()) name = standard;
    if (change.isChanged) results.Last() = name;
    if (name.IsEmpty()) continue;

    const auto known = std::find_if(groups.begin(), groups.end(),
                                    [&](const Group& group) { return group.name == name; });
    if (known != groups.end()) {
      ++known->count;
      continue;
    }
    Group group{name, 1, BVProfileSpec(), 0};
    if (change.isChanged && change.profile.IsDefined()) {
      group.profile = change.profile;
    } else if (info.embeddedProfile && name == GetTrimmedName(*info.embeddedProfile)) {
      group.profile.SetProfile(info.embeddedProfile);
      group.profileNumber = info.profileNumber;
    } else if (name == intent) {
      group.profile = profiles_.outputIntent;
    } else if (name == standard) {
      group.profile = profiles_.defaultProfile;
    }
    groups.push_back(group);
  }
  return results;
}

// The largest one, and of equal ones that of the profile that holds already.
const PDFProfileTaggerProcessor::Group* PDFProfileTaggerProcessor::ChooseGroup(
    const std::vector<Group>& groups) const {
  const BVString intent = GetProfileName(profiles_.outputIntent);
  const bool prefersIntent = tagger_.GetSettings().GetBool("UseOutputIntent", true);
  const BVString preferred =
      prefersIntent && !intent.IsEmpty() ? intent : GetProfileName(profiles_.defaultProfile);
  const Group* best = nullptr;
  for (const Group& group : groups) {
    if (!group.profile.IsDefined()) continue;
    const bool isBetter = !best || group.count > best->count ||
                          (group.count == best->count && group.name == preferred);
    if (isBetter) best = &group;
  }
  return best;
}

// Answers whether it is the output intent already.
bool PDFProfileTaggerProcessor::UseAsOutputIntent(const Group& group) {
  if (profiles_.outputIntent.HasProfile() && group.name == GetProfileName(profiles_.outputIntent)) {
    options_.SetInt(running::OutputIntent, kOutputIntentKept);
    if (report_) report_->SetValue("ChangedOutputIntent", "0");
    return true;
  }
  if (group.profile.HasName()) {
    tagger_.SetOutputIntent(options_, group.profile, report_);
  } else {
    BVProfileSpec profile = group.profile;
    tagger_.SetOutputIntentFromEmbedded(options_, group.profileNumber, profile.GetProfile().Get(),
                                        report_);
  }
  return false;
}

i32 PDFProfileTaggerProcessor::FindCandidate(const BVString& name) const {
  for (i32 i = 0; i < tagger_.GetCandidates().GetCount(); ++i) {
    if (GetTrimmedName(*tagger_.GetCandidate(i).GetProfile()) == name) return i;
  }
  return -1;
}
