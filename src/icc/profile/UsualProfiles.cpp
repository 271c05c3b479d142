/*
 * Picks the profile that stands for a colour space by searching the installed list for well-known
 * names. FindDefaultProfile tries a translated name first, then the rows of kKnown, or takes the
 * first usable profile for a colour space without a row. The other functions build on its answer
 * and on the same table, so a name added there changes what is found, referred to and renamed.
 * Searches of the list run while its lock is held.
 */
#include "icc/profile/UsualProfiles.h"

#include "base/core/Error.h"
#include "base/settings/Language.h"
#include "color/space/Colors.h"
#include "icc/profile/ProfileListMgr.h"

namespace {

// The well-known profiles by their names without extension; each row is looked for in the whole
// list before the next.
struct KnownProfiles {
  u32 type;
  BVArray<BVString> rows[2];
  const char* builtIn;  // serves where none of them is installed; null for a press
};

const KnownProfiles* FindKnownProfiles(u32 type) {
  static const KnownProfiles kKnown[] = {
      {kColorCMYK, {{"ISOcoated_v2_eci"}, {"ISOcoated"}}, nullptr},
      {kColorRGB,
       {{"sRGB Profile", "sRGB Color Space Profile", "sRGB_IEC61966-2-1_noBPC"}, {}},
       "sRGB"},
      {kColorLab,
       {{"Default Lab"}, {"lab", "Lab Profile", "Generic Lab Profile"}},
       "Default Lab Profile"},
  };
  for (const KnownProfiles& known : kKnown) {
    if (known.type == type) return &known;
  }
  return nullptr;
}

BVString GetFirstFile(const KnownProfiles& known) {
  return known.rows[0].GetAt(0) + ".icc";
}

bool HasName(const BVArray<BVString>& names, const BVString& name) {
  for (const BVString& known : names) {
    if (known.CompareNoCase(name) == 0) return true;
  }
  return false;
}

// The first profile of that colour space that passes, or no name.
template <class Test>
BVFileSpec FindInstalled(u32 type, Test&& test) {
  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  // Held over the update and the loop, so that the count and the indices belong to one state of
  // the list.
  const BVMutexLock hold = profiles.Hold();
  for (i32 i = 0, count = profiles.Update(); i < count; ++i) {
    const BVICCHeader header = profiles.GetHeader(i);
    const BVFileSpec file = profiles.GetFileSpec(i);
    if (header.colorSpace == type && BVColors::IsCIEType(header.pcs) && test(file)) return file;
  }
  return BVFileSpec();
}

}  // namespace

BVFileSpec FindDefaultProfile(u32 colorType) {
  const BVString key = "DefaultProfile" + BVColors::GetTypeName(colorType);
  // The key is also passed as the fallback, so getting it back means that there is no translation.
  // A translated name that is not installed falls through to the known names.
  const BVString translated = BVLanguage::GetInstance()->GetStringFor(key, key);
  if (translated != key && !translated.IsEmpty()) {
    BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
    const BVMutexLock hold = profiles.Hold();
    const i32 index = profiles.FindByName(translated);
    if (index >= 0) return profiles.GetFileSpec(index);
  }
  const KnownProfiles* const known = FindKnownProfiles(colorType);
  if (!known) return FindInstalled(colorType, [](const BVFileSpec&) { return true; });
  // Within a row the order of the installed list decides, not that of the names. The empty second
  // row of RGB matches nothing.
  for (const BVArray<BVString>& names : known->rows) {
    const BVFileSpec found = FindInstalled(
        colorType, [&](const BVFileSpec& file) { return HasName(names, file.GetBaseName()); });
    if (found.HasName()) return found;
  }
  return BVFileSpec();
}

BVString GetDefaultProfileReference(u32 colorType) {
  const BVFileSpec installed = FindDefaultProfile(colorType);
  if (installed.HasName()) return installed.GetPath();
  const KnownProfiles* const known = FindKnownProfiles(colorType);
  if (!known) {
    BVRaise(BVError::CustomError, "BVConfiguration", __LINE__,
            ("Default " + BVColors::GetTypeName(colorType) + " profile not found.").CStr());
  }
  // For CMYK this gives "ISOcoated_v2_eci.icc", the very reference that IsMissingDefaultProfile
  // compares with.
  return known->builtIn ? BVString(known->builtIn) : GetFirstFile(*known);
}

bool IsMissingDefaultProfile(const BVString& reference) {
  return reference == GetFirstFile(*FindKnownProfiles(kColorCMYK)) &&
         !FindDefaultProfile(kColorCMYK).HasName();
}

BVString GetNameBesideDefaults(const BVString& name) {
  for (const u32 type : {kColorCMYK, kColorRGB, kColorLab}) {
    const KnownProfiles& known = *FindKnownProfiles(type);
    for (const BVArray<BVString>& names : known.rows) {
      if (!HasName(names, BVFileSpec(name).GetBaseName())) continue;
      // "sRGB Profile.icc" becomes "Imported sRGB Profile.icc" in any case, as RGB has a built-in
      // profile; "ISOcoated.icc" is renamed only while some CMYK default is installed.
      const bool isTaken = known.builtIn || FindDefaultProfile(type).HasName();
      return isTaken ? "Imported " + name : name;
    }
  }
  return name;
}
