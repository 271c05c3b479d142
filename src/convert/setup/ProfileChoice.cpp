#include "convert/setup/ProfileChoice.h"

#include "base/core/Error.h"
#include "base/settings/Language.h"
#include "color/space/Colors.h"
#include "convert/setup/Completion.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/OptionValues.h"
#include "icc/profile/OutputConditions.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "icc/profile/ProfileSpec.h"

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
  const BVMutexLock hold = profiles.Hold();
  for (i32 i = 0, count = profiles.Update(); i < count; ++i) {
    const BVICCHeader header = profiles.GetHeader(i);
    const BVFileSpec file = profiles.GetFileSpec(i);
    if (header.colorSpace == type && BVColors::IsCIEType(header.pcs) && test(file)) return file;
  }
  return BVFileSpec();
}

struct LinkSide {
  BVString path;
  bool isInstalled = false;
  BVString message;
};

LinkSide GetLinkSide(const BVICCProfileBasic& link, bool destination, const char* notFound,
                     const char* unknown) {
  LinkSide side;
  side.path = GetDeviceLinkProfile(link, destination, false, &side.isInstalled);
  if (!side.isInstalled || side.path.IsEmpty()) {
    side.isInstalled = false;
    side.message = side.path.IsEmpty()
                       ? Localize(unknown)
                       : Localize(notFound).Replace("%1", BVFileSpec(side.path).GetName());
    side.path = BVString();
  }
  return side;
}

bool IsPrinterProfile(const BVFileSpec& file) {
  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  const BVMutexLock hold = profiles.Hold();
  const i32 index = profiles.FindByName(file.GetName());
  return index >= 0 && profiles.GetHeader(index).deviceClass == FourCC("prtr");
}

}  // namespace

BVFileSpec FindDefaultProfile(u32 colorType) {
  const BVString key = "DefaultProfile" + BVColors::GetTypeName(colorType);
  const BVString translated = BVLanguage::GetInstance()->GetStringFor(key, key);
  if (translated != key && !translated.IsEmpty()) {
    BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
    const BVMutexLock hold = profiles.Hold();
    const i32 index = profiles.FindByName(translated);
    if (index >= 0) return profiles.GetFileSpec(index);
  }
  const KnownProfiles* const known = FindKnownProfiles(colorType);
  if (!known) return FindInstalled(colorType, [](const BVFileSpec&) { return true; });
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
  if (!known || !known->builtIn) {
    BVRaise(BVError::CustomError, "BVConfiguration", __LINE__,
            ("Default " + BVColors::GetTypeName(colorType) + " profile not found.").CStr());
  }
  return known->builtIn;
}

bool CanReplaceDefaultProfile(const BVString& name) {
  for (const u32 type : {kColorCMYK, kColorRGB, kColorLab}) {
    const KnownProfiles& known = *FindKnownProfiles(type);
    for (const BVArray<BVString>& names : known.rows) {
      if (!HasName(names, BVFileSpec(name).GetBaseName())) continue;
      return known.builtIn || FindDefaultProfile(type).HasName();
    }
  }
  return false;
}

void SetupFromDeviceLink(const BVICCProfileBasic& link, BVConfiguration& configuration,
                         const BVOutputConditionList& conditions, BVArray<BVString>& messages) {
  LinkSide source = GetLinkSide(link, false, "SourceProfileNotFound", "UnknownSourceProfile");
  if (!source.isInstalled) {
    const BVFileSpec other = FindDefaultProfile(link.GetColorSpace());
    source.path = other.GetPath();
    source.message +=
        " " + (other.HasName() ? Localize("SourceProfileSelected").Replace("%1", other.GetName())
                               : Localize("PleaseSelectDocumentColorSpace"));
    messages.Add(source.message);
  }
  const LinkSide destination = GetLinkSide(link, true, "DestProfileNotFound", "UnknownDestProfile");
  if (!destination.isInstalled) {
    messages.Add(destination.message + " " + Localize("PleaseSelectDestProfile"));
  }
  configuration.SetString(key::DocumentColorSpace, source.path);
  configuration.SetString(key::DstProfile, destination.path);
  configuration.SetString(key::EmbedDstProfile, destination.isInstalled ? "1" : "0");

  const BVFileSpec file(destination.path);
  const bool isPrinter = destination.isInstalled && IsPrinterProfile(file);
  // The link may say more about the condition that it prints for.
  BVDataBase info;
  info.Parse(isPrinter ? link.GetText(FourCC("Info")) : BVString());
  const BVString custom = isPrinter ? "Custom" : "";
  configuration.SetInt(key::PDFXOutputIntent,
                       isPrinter ? kOutputIntentOfDestination : kOutputIntentRemoved);
  configuration.SetString(key::PDFXOutputConditionIdentifier,
                          info.GetString("OutputConditionIdentifier", custom));
  configuration.SetString(key::PDFXOutputCondition, info.GetString("OutputCondition", custom));
  configuration.SetString(key::PDFXInfo, info.GetString("Info", isPrinter ? file.GetName() : ""));
  configuration.SetString(key::PDFXRegistryName, info.GetString("Registry"));
  if (isPrinter) UpdatePDFXOutputIntent(configuration, conditions, false);
}

void SetPDFXOutputIntentFromProfile(BVDataBase& configuration, const BVProfileSpec& profile,
                                    const BVOutputConditionList& conditions) {
  if (!profile.HasName()) BVRaise(BVError::NotFound, "BVConfiguration", __LINE__);
  const BVOutputCondition* const condition = conditions.FindByProfile(profile.GetName());
  BVString description;
  if (!condition) {
    BVICCProfileBasic file;
    file.ReadFile(profile);
    description = file.GetText(FourCC("desc"));
  }
  const auto set = [&](const BVKeyName& key, const BVString& text) {
    configuration.SetString(key, text);
  };
  configuration.SetInt(key::PDFXOutputIntent, kOutputIntentOfFile);
  set(key::PDFXOutputIntentProfile, profile.GetPath());
  set(key::PDFXOutputCondition, condition ? condition->GetOutputCondition() : "Custom");
  set(key::PDFXOutputConditionIdentifier,
      condition ? condition->GetOutputConditionIdentifier() : "Custom");
  set(key::PDFXInfo, condition ? condition->GetInfo() : description);
  set(key::PDFXRegistryName, condition ? condition->GetPDFXRegistryName() : "");
  set(key::EmbedDstProfile, "1");
}
