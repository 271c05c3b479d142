// The output intent that suits most images of a document, so that these need no profiles of their
// own.
#include <algorithm>

#include "color/space/ColorTypes.h"
#include "convert/setup/OptionValues.h"
#include "convert/tagger/ProfileTaggerProcessor.h"
#include "icc/tag/ICCTag.h"

namespace {

// Presses renew their profiles under the old name, and others use that name too: what their inks
// look like tells them apart.
bool IsSamePress(BVProfileSpec a, BVProfileSpec b) {
  // An undefined spec matches nothing, not even another undefined one, so the callers may pass an
  // output intent or default profile that does not exist.
  if (!a.IsDefined() || !b.IsDefined()) return false;
  const BVPtr<BVICCProfile> x = a.GetProfile(), y = b.GetProfile();
  if (x == y) return true;
  if (!(GetTrimmedName(*x) == GetTrimmedName(*y))) return false;
  // The first table that both profiles have decides alone: if their A2B1 differ, equal A2B0 no
  // longer help. Profiles of one name that share none of the three count as different.
  for (const u32 signature : {FourCC("A2B1"), FourCC("A2B0"), FourCC("A2B2")}) {
    const BVICCTag *tag = x->FindTag(signature), *other = y->FindTag(signature);
    if (tag && other) return tag->IsSameData(*other);
  }
  return false;
}

}  // namespace

// Works in two passes. GroupImages tries the images with the profiles as they stand, on copies and
// without a report; once the intent is chosen, the loop below evaluates the real records, reports
// and sets profiles.
void PDFProfileTaggerProcessor::OptimizeOutputIntent() {
  std::vector<Group> groups;
  const std::vector<i32> changes = GroupImages(groups);
  const i32 best = ChooseGroup(groups);
  if (best < 0) return TagImages();

  const BVProfileSpec chosen = groups[static_cast<size_t>(best)].profile;
  const bool isKept = UseAsOutputIntent(groups[static_cast<size_t>(best)]);
  // The place among the candidates is also the place in test.qualities, which is how the loop
  // finds the quality that an image has with the chosen profile.
  const i32 candidate = isKept ? -1 : FindCandidate(chosen);
  const bool tagsOthers = options_.GetBool("TagOtherProfiles");
  TaggerProfiles profiles = {profiles_.outputIntent, chosen};
  for (size_t i = 0; i < images_.size(); ++i) {
    TaggerImageInfo& info = images_[i];
    if (info.colorType == kColorCMYK && isKept) {
      info.defaultQuality = info.outputIntentQuality;
    } else if (candidate >= 0 && candidate < info.test.qualities.GetCount()) {
      info.defaultQuality = info.test.qualities[candidate];
    }
    // Images without a group have -1 in changes and best is at least 0 here, so they cannot match
    // by accident.
    const bool usesIntent = changes[i] == best;
    profiles.onlyThese = !usesIntent && !tagsOthers;
    const TaggerChange change = EvaluateImage(info, profiles, tagger_, report_);
    // The record is found as the last of the list, so this has to come right after EvaluateImage,
    // before another image adds its own.
    if (report_ && change.isChanged && IsSamePress(change.profile, chosen)) {
      report_->GetListRecord("Images", report_->GetListCount("Images") - 1)
          ->SetString("ProfileAfter", "OutputIntent");
    }
    if (!change.isChanged || !(usesIntent || tagsOthers)) continue;
    // An image of the chosen group gets an undefined spec and no profile, since the output intent
    // now speaks for it.
    SetProfile(info, usesIntent ? BVProfileSpec() : change.profile);
  }
}

// Answers the group of each image that would get another profile as things stand; -1 for the rest.
std::vector<i32> PDFProfileTaggerProcessor::GroupImages(std::vector<Group>& groups) {
  std::vector<i32> changes;
  for (TaggerImageInfo info : images_) {  // copies
    const TaggerChange change = EvaluateImage(info, profiles_, tagger_, nullptr);
    // Pushed before any of the exits below, because OptimizeOutputIntent reads changes with the
    // index of images_.
    changes.push_back(-1);
    if (info.colorType != kColorCMYK || info.results.GetString("ProfileAfter") == "Skipped") {
      continue;
    }
    BVProfileSpec profile = change.profile;
    if (info.decision == TaggerImageInfo::kOutputIntent) profile = profiles_.outputIntent;
    if (info.decision == TaggerImageInfo::kDefault) profile = profiles_.defaultProfile;
    // Profiles are told apart by name first, so those without one would run together.
    if (!profile.IsDefined() || GetTrimmedName(*profile.GetProfile()).IsEmpty()) continue;

    auto known = std::find_if(groups.begin(), groups.end(), [&](const Group& group) {
      return IsSamePress(group.profile, profile);
    });
    if (known == groups.end()) {
      const bool isEmbedded = info.decision == TaggerImageInfo::kEmbedded;
      known = groups.insert(known, {profile, 0, isEmbedded ? info.profileNumber : 0});
    }
    ++known->count;
    // The count includes images that already have the profile, but only those that would change
    // are marked. Three images of one press, one of them tagged already, give a count of 3 and the
    // changes 0, 0, -1.
    if (change.isChanged) changes.back() = static_cast<i32>(known - groups.begin());
  }
  return changes;
}

// The largest one, and of equal ones that of the profile that holds already; -1 without any.
i32 PDFProfileTaggerProcessor::ChooseGroup(const std::vector<Group>& groups) const {
  const bool prefersIntent = tagger_.GetSettings().GetBool("UseOutputIntent", true);
  const BVProfileSpec& preferred = prefersIntent && profiles_.outputIntent.HasProfile()
                                       ? profiles_.outputIntent
                                       : profiles_.defaultProfile;
  // With counts of 3, 5 and 5 the second group wins, and the third replaces it only if its profile
  // is the preferred one.
  size_t best = 0;
  for (size_t i = 1; i < groups.size(); ++i) {
    const bool isBetter =
        groups[i].count > groups[best].count ||
        (groups[i].count == groups[best].count && IsSamePress(groups[i].profile, preferred));
    if (isBetter) best = i;
  }
  return groups.empty() ? -1 : static_cast<i32>(best);
}

// Answers whether it is the output intent already.
bool PDFProfileTaggerProcessor::UseAsOutputIntent(const Group& group) {
  if (IsSamePress(group.profile, profiles_.outputIntent)) {
    // Keeps the existing intent, and the "0" stops the report from showing a new output condition.
    options_.SetInt(running::OutputIntent, kOutputIntentKept);
    if (report_) report_->SetValue("ChangedOutputIntent", "0");
    return true;
  }
  // A profile with a name is set by its spec. One without is taken from the document, for which
  // GroupImages noted the object number.
  if (group.profile.HasName()) {
    tagger_.SetOutputIntent(options_, group.profile, report_);
  } else {
    BVProfileSpec profile = group.profile;
    tagger_.SetOutputIntentFromEmbedded(options_, group.profileNumber, profile.GetProfile().Get(),
                                        report_);
  }
  return false;
}

i32 PDFProfileTaggerProcessor::FindCandidate(const BVProfileSpec& profile) const {
  for (i32 i = 0; i < tagger_.GetCandidates().GetCount(); ++i) {
    if (IsSamePress(tagger_.GetCandidate(i), profile)) return i;
  }
  return -1;
}
