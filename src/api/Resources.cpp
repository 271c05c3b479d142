// What is installed, for hosts that let people choose.
#include "api/FileConversion.h"
#include "api/Frame.h"
#include "color/space/Colors.h"
#include "color/space/InkColorSpace.h"
#include "convert/setup/Import.h"
#include "icc/profile/ProfileListMgr.h"
#include "image/codec/PixMapCodecs.h"
#include "spot/SpotColorsMgr.h"

namespace {

// One call of the host's function: the name is its first text, the description its second.
struct Item {
  BVString name, description;
  bool mayBeLast = true;  // whether the host can end the list here
};

// "ProfileClass=prtr;DCS=CMYK", also on lines; false for an entry that means nothing.
bool ParseProfileFilter(const BVString& text, BVProfileFilter& filter) {
  // Line breaks count as semicolons, and empty entries are skipped, so a separator at the end does
  // no harm.
  for (const BVString& entry : text.ReplaceLineBreaks(";").SplitAt(';')) {
    if (entry.TrimChars().IsEmpty()) continue;
    // An entry without an equals sign gets an empty key, which fits no field and makes the whole
    // filter invalid.
    const i32 equals = entry.FindChar('=');
    const BVString key = entry.Mid(0, equals < 0 ? 0 : equals).TrimChars();
    u32* const field = key == "ProfileClass" ? &filter.deviceClass
                       : key == "DCS"        ? &filter.colorSpace
                       : key == "PCS"        ? &filter.pcs
                                             : nullptr;
    // Blanks and quotes are taken off both ends of the value before its first four characters
    // become the signature: "XYZ " in quotes comes down to XYZ.
    if (!field) return false;
    *field = entry.Mid(equals + 1).TrimChars(" \t\"").Mid(0, 4).ToSignature();
  }
  return true;
}

BVArray<Item> ListProfiles(const BVProfileFilter& filter) {
  BVProfileListMgr& manager = BVProfileListMgr::GetInstance();
  // Held until the end, because an index found below is used for several look-ups and has to mean
  // the same profile in each.
  const BVMutexLock hold = manager.Hold();
  manager.SetNeedsUpdate();  // people copy profiles into the folders, and tell nobody
  BVProfileList list;
  manager.GetProfiles(list, filter);
  BVArray<Item> items;
  for (i32 i = 0; i < list.GetCount(); ++i) {
    const BVFileSpec file = list.GetFileSpec(i);
    const i32 index = manager.FindByFileSpec(file);
    // A profile that the manager no longer finds is left out.
    if (index < 0) continue;
    const BVICCHeader header = manager.GetHeader(index);
    BVDataBase record;
    record.SetString("Description", manager.GetDescription(index));
    record.SetString("ProfileClass", BVString().FromSignature(header.deviceClass));
    record.SetString("DCS", BVString().FromSignature(header.colorSpace));
    record.SetString("PCS", BVString().FromSignature(header.pcs));
    // The description is text with one "key = value" per line, in the order set above.
    items.Add({file.GetPath(), record.ToText()});
  }
  return items;
}

void AddColors(const BVSpotColorsLib& library, BVArray<Item>& items) {
  for (i32 i = 0; i < library.GetItemCount(); ++i) items.Add({library.GetItemName(i), ""});
}

// The channels beside those that every printer has. Hosts get to know all of them.
void AddExtraChannels(const BVFileSpec& file, BVArray<Item>& items) {
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  if (!image) BVRaise(BVError::PtrInvalid, "Resources", __LINE__, file.GetName().CStr());
  image->Open(file);
  // Images with the usual colour types have no extra channels, and the list stays empty.
  if (!BVColors::IsNColorType(image->GetColorType())) return;
  const BVInkColorSpace inks(image->GetChannelNames());
  // The base inks come first and are skipped. An image with C, M, Y, K and two more gives channels
  // 4 and 5; one that builds on neither CMYK nor RGB gives all of them.
  for (i32 i = inks.IsCMYKBased(true)  ? 4
               : inks.IsRGBBased(true) ? 3
                                       : 0;
       i < inks.GetChannelCount(); ++i) {
    items.Add({inks.GetChannelName(i), "", false});
  }
}

// Of a library that is installed, else of a file.
BVArray<Item> ListSpotColors(const BVString& name) {
  BVArray<Item> items;
  // Brings the manager up to date before the search. An installed library of that name wins over a
  // file of the same name.
  BVSpotColorsMgr::Get()->Update();
  if (const BVPtr<BVSpotColorsLib> library = BVSpotColorsMgr::Get()->FindLibrary(name)) {
    AddColors(*library, items);
    return items;
  }
  const BVFileSpec file(name);
  if (IsImageFileType(file.GetFileKind())) {
    AddExtraChannels(file, items);
  } else if (const auto libraries = ReadSpotColorLibraries(file); libraries.GetCount()) {
    // Only the first library of the file is listed. A file without one gives an empty list, not an
    // error.
    AddColors(*libraries[0], items);
  }
  return items;
}

BVArray<Item> ListLibraries() {
  BVArray<Item> items;
  BVSpotColorsMgr& manager = *BVSpotColorsMgr::Get();
  manager.Update();
  for (const BVPtr<BVSpotColorsLib>& library : manager.GetLibraries()) {
    items.Add({library->GetName(), ""});
  }
  return items;
}

BVArray<Item> ListConfigurations() {
  BVArray<Item> items;
  // Declared before the lock and so destroyed after it: the server is still there when the lock is
  // released.
  const BVPtr<BVColorServer> server = GetColorServer();
  const BVMutexLock lock = server->Lock();
  BVConfiguration& configurations = server->GetConfigurations();
  configurations.TakeOver();
  for (i32 i = 0; i < configurations.GetPresetCount(); ++i) {
    items.Add({configurations.GetPresetString(i, "Name"), ""});
  }
  return items;
}

BVArray<Item> ListItems(const BVString& kind, const char* filter) {
  if (kind == "ICCProfiles") {
    BVProfileFilter profiles;
    // A filter that cannot be read falls through to the error at the end, as do an unknown kind
    // and "SpotColors" without a name.
    if (ParseProfileFilter(TextOf(filter), profiles)) return ListProfiles(profiles);
  }
  if (kind == "SpotColorLibraries") return ListLibraries();
  if (kind == "SpotColors" && filter) return ListSpotColors(filter);
  if (kind == "Configurations") return ListConfigurations();
  BVRaise(BVError::ArgErr, "Resources", __LINE__);
}

}  // namespace

int32_t BVEnumInfo(const char* kind, const char* filter, BVEnumCallback fn, void* user) {
  if (!kind || !fn) return RecordError(BVError::ArgErr, "Resources", __LINE__);
  return RunExport([&]() -> i32 {
    // The host may take its time, or ask for more: nothing is locked meanwhile.
    for (const Item& item : ListItems(kind, filter)) {
      // The texts belong to the list, which is gone when this function returns, so the host has to
      // copy what it wants to keep.
      const i32 answer = fn(item.name.CStr(), item.description.CStr(), user);
      // A non-zero answer ends the list and becomes the result, except for extra channels, where
      // it is ignored and the next one follows.
      if (answer != 0 && item.mayBeLast) return answer;
    }
    return 0;
  });
}
