/*
 * Fills colour replacement rules from stored settings. The list empties itself, walks the entries
 * below "Exceptions", lets a new rule read each one and appends it through Add.
 */
#include "link/ExceptionList.h"

#include "base/settings/DataBase.h"
#include "color/space/Colors.h"

namespace {

constexpr const char* kSource = "BVColorExceptions";

}  // namespace

void BVExceptionRule::ReadFromDataBase(const BVDataBase* settings) {
  if (!settings) BVRaise(BVError::ArgErr, kSource, 2785);
  const auto readColor = [&](const char* key) {
    return BVColors::ParseColor(0, settings->GetString(key));
  };
  // An entry that names no type still takes effect as kColor, unlike a rule that was never read,
  // which is kOff.
  type = settings->GetInt("Type", kColor);
  mode = settings->GetInt("Mode", 1);
  lowSource = readColor("LoSrcV");
  lowDestination = readColor("LoDstV");
  highSource = readColor("HiSrcV");
  highDestination = readColor("HiDstV");
  tolerance = settings->GetDouble("Tolerance");
}

BVString BVExceptionRule::GetName() const {
  const BVString name = BVObject::GetName();
  // Without a typed source colour there is nothing to describe, so the name stays empty.
  if (!name.IsEmpty() || !lowSource.GetType()) return name;
  return BVColors::ColorToString(lowSource, nullptr, BVColors::kWithTypeName) + " --> " +
         BVColors::ColorToString(lowDestination, nullptr, BVColors::kWithTypeName);
}

void BVExceptionList::ReadFromDataBase(const BVDataBase* settings) {
  if (!settings) BVRaise(BVError::ArgErr, kSource, 2933);
  // Comes after the null check, so a failed call keeps the old rules. Settings without
  // "Exceptions" leave the list empty.
  RemoveAll();
  const BVDataBase* exceptions = settings->FindSubDataBase("Exceptions");
  for (i32 i = 0; exceptions && i < exceptions->GetCount(); ++i) {
    const BVDataBase* entry = exceptions->GetSubDataBaseAt(i);
    if (!entry) continue;
    const BVPtr<BVExceptionRule> rule = BVNew<BVExceptionRule>();
    rule->ReadFromDataBase(entry);
    Add(rule);
  }
}

void BVExceptionList::RemoveAll() {
  rules_.RemoveAll();
  // Reading passes through here, so it marks even an empty list as modified.
  isModified_ = true;
}

void BVExceptionList::Add(const BVPtr<BVExceptionRule>& rule) {
  rules_.Add(rule);
  isModified_ = true;
}
