// What a device link keeps of the profiles that it was made from.
#include "icc/profile/ICCProfileBasic.h"
#include "icc/tag/ICCDataTags.h"

void BVICCSequenceIdentifierTag::AddProfile(const BVICCProfileBasic& profile) {
  Record record;
  profile.GetProfileID(record.profileID);
  record.description = BVNew<BVICCMLUCTag>(FourCC("psid"));
  const auto* text = BVCast<BVICCMLUCTag>(profile.FindTag(FourCC("desc"), true));
  if (text) {
    record.description->ShareData(*text);
  } else {
    record.description->SetText(profile.GetName());
  }
  Add(record);
}
