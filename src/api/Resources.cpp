// What is installed, for hosts that let people choose.
#include "api/Frame.h"
#include "base/settings/DataBase.h"
#include "icc/profile/ProfileListMgr.h"

namespace {

struct Item {
  BVString name, description;
};

// "ProfileClass=prtr;DCS=CMYK", also on lines; false for an entry that means nothing.
bool ParseProfileFilter(const BVString& text, BVProfileFilter& filter) {
  for (const BVString& entry : text.ReplaceLineBreaks(";").SplitAt(';')) {
    if (entry.TrimChars().IsEmpty()) continue;
    const i32 equals = entry.FindChar('=');
    const BVString key = entry.Mid(0, equals < 0 ? 0 : equals).TrimChars();
    u32* const field = key == "ProfileClass" ? &filter.deviceClass
                       : key == "DCS"        ? &filter.colorSpace
                       : key == "PCS"        ? &filter.pcs
                                             : nullptr;
    if (!field) return false;
    *field = entry.Mid(equals + 1).TrimChars(" \t\"").Mid(0, 4).ToSignature();
  }
  return true;
}

BVArray<Item> ListProfiles(const BVProfileFilter& filter) {
  BVProfileListMgr& manager = BVProfileListMgr::GetInstance();
  const BVMutexLock hold = manager.Hold();
  BVProfileList list;
  manager.GetProfiles(list, filter);
  BVArray<Item> items;
  for (i32 i = 0; i < list.GetCount(); ++i) {
    const BVFileSpec file = list.GetFileSpec(i);
    const i32 index = manager.FindByFileSpec(file);
    if (index < 0) continue;
    const BVICCHeader header = manager.GetHeader(index);
    BVDataBase record;
    record.SetString("Description", manager.GetDescription(index));
    record.SetString("ProfileClass", BVString().FromSignature(header.deviceClass));
    record.SetString("DCS", BVString().FromSignature(header.colorSpace));
    record.SetString("PCS", BVString().FromSignature(header.pcs));
    items.Add({file.GetPath(), record.ToText()});
  }
  return items;
}

}  // namespace

int32_t BVEnumInfo(const char* kind, const char* filter, BVEnumCallback fn, void* user) {
  if (!kind || !fn) return RecordError(BVError::ArgErr, "Resources", __LINE__);
  return RunExport([&]() -> i32 {
    const BVString wanted = kind;
    if (wanted == "ICCProfiles") {
      BVProfileFilter profileFilter;
      if (!ParseProfileFilter(TextOf(filter), profileFilter)) {
        return RecordError(BVError::ArgErr, "Resources", __LINE__);
      }
      // The host may take its time, or ask for more: nothing is locked meanwhile.
      for (const Item& item : ListProfiles(profileFilter)) {
        const i32 answer = fn(item.name.CStr(), item.description.CStr(), user);
        if (answer != 0) return answer;
      }
      return 0;
    }
    if (wanted == "SpotColorLibraries" || wanted == "SpotColors" || wanted == "Configurations") {
      return RecordError(BVError::UndefProc, "Resources", __LINE__,
                         (wanted + " are not available in this build").CStr());
    }
    return RecordError(BVError::ArgErr, "Resources", __LINE__);
  });
}
