/*
 * Stands in for the display system with files: descriptions come from "Displays.txt", ties to
 * profiles from "DisplayState.txt", and each ramp from a file named after its display. Nothing is
 * kept in memory, so each call reads what it needs again. Functions that look something up go
 * through LoadFile and take an unreadable store as empty, while those that change something work
 * inside Try and answer with an error number. A display is found by its name, but its profiles are
 * listed under its device ID.
 */
#include "icc/display/DisplaySystem.h"

#include <cerrno>

#include "base/core/Error.h"
#include "base/io/NewFile.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"

template class BVArray<displays::Display>;

// Ties between profiles and devices stand in "DisplayState.txt", as a list of file names for each
// device, the newest first. Loaded ramps have files of their own.
namespace displays {
namespace {

constexpr char kNameSeparator = '/';  // never in the name of a file

BVFileSpec GetFile(const BVString& name) {
  return BVFileSpec(name, BVFileSpec::kMakerFolder);
}

// An empty store for a file that there is not, or that makes no sense.
void LoadFile(BVDataBase& store, const char* name) {
  const BVErrorProbe quiet;
  const BVFileSpec file = GetFile(name);
  try {
    if (BVSystem::FileExists(file)) store.Load(file);
  } catch (const BVError&) {
    // Load may have failed halfway, so whatever it had already put into the store goes too.
    store.Clear();
  }
}

template <class Function>
i32 Try(Function function) {
  try {
    function();
    return 0;
  } catch (const BVError&) {
    return EIO;
  }
}

// The description of a display; null when there is none.
BVPtr<BVDataBase> FindDescription(const BVString& name) {
  BVDataBase displays;
  LoadFile(displays, "Displays.txt");
  for (i32 i = 0; i < displays.GetCount(); ++i) {
    BVDataBase* display = displays.GetSubDataBaseAt(i);
    // With equal names the first description wins. The local store ends with this function, so the
    // pointer must keep the description alive by itself.
    if (display && display->GetString("Name") == name) return BVPtr<BVDataBase>(display, false);
  }
  return nullptr;
}

// Reading and writing both get the path here, so that they meet in the same file.
BVFileSpec GetRampFile(const BVString& name) {
  return GetFile(BVFileSpec::MakeFileName(name) + ".ramp");
}

BVArray<BVString> GetProfileNames(const BVDataBase& state, const BVString& deviceID) {
  const BVString names = state.GetString(deviceID);
  // A device without ties gives an empty list, whatever SplitAt would make of an empty text.
  return names.IsEmpty() ? BVArray<BVString>() : names.SplitAt(kNameSeparator);
}

// Takes a name out of the list of a device, and puts it in front of it when asked to.
i32 ChangeProfiles(const BVString& fileName, const BVString& deviceID, bool add) {
  return Try([&] {
    BVDataBase state;
    const BVFileSpec file = GetFile("DisplayState.txt");
    // Loaded directly and not through LoadFile: a file that cannot be read has to end in EIO here.
    // Taken as empty, it would be saved again without the ties of all other devices.
    if (BVSystem::FileExists(file)) state.Load(file);
    BVArray<BVString> names;
    if (add) names.Add(fileName);
    for (const BVString& name : GetProfileNames(state, deviceID)) {
      if (!(name == fileName)) names.Add(name);
    }
    state.SetString(deviceID, BVString::Join(names, BVString(kNameSeparator)));
    state.Save(file);
  });
}

}  // namespace

BVArray<Display> List() {
  BVDataBase displays;
  LoadFile(displays, "Displays.txt");
  BVArray<Display> list;
  for (i32 i = 0; i < displays.GetCount(); ++i) {
    const BVDataBase* description = displays.GetSubDataBaseAt(i);
    if (!description) continue;
    Display display;
    display.name = description->GetString("Name");
    display.monitor = description->GetString("Monitor");
    display.deviceID = description->GetString("DeviceID");
    const BVArray<i32> sides(description->GetString("Rect"));
    // Anything but four numbers leaves the rectangle at zero.
    if (sides.GetCount() == 4) {
      display.left = sides[0];
      display.top = sides[1];
      display.right = sides[2];
      display.bottom = sides[3];
    }
    display.isPrimary = description->GetBool("Primary");
    const BVString edid = description->GetString("EDID");
    const i32 error = Try([&] {
      display.edid.SetSize(edid.GetHexByteCount());
      edid.HexToBytes(display.edid.GetBuffer());
    });
    // The size is set before the digits are converted, so after a failure the buffer holds bytes
    // that mean nothing.
    if (error) display.edid.RemoveAll();
    list.Add(display);
  }
  return list;
}

bool HasRamp(const BVString& name) {
  const BVPtr<BVDataBase> display = FindDescription(name);
  // Just "None" denies a ramp; a description without the entry has one.
  return display && !(display->GetString("Gamma") == "None");
}

i32 ReadRamp(const BVString& name, u16* ramp) {
  const BVFileSpec file = GetRampFile(name);
  if (!BVSystem::FileExists(file)) {
    // Without a stored ramp the answer is the one that changes nothing. Each channel runs from 0
    // to 65535: entry 300 is number 44 of green, 44 * 257 = 11308.
    for (i32 i = 0; i < kRampSize; ++i) ramp[i] = static_cast<u16>(i % 256 * 257);
    return 0;
  }
  return Try([&] {
    BVFile stream(file, BVFile::kRead);
    // Read into a local array first, so that a file that ends too early leaves the caller's ramp
    // as it was.
    u16 values[kRampSize];
    for (u16& value : values) value = BVStream::ReadUInt16(&stream);
    std::copy(values, values + kRampSize, ramp);
  });
}

i32 WriteRamp(const BVString& name, const u16* ramp) {
  const BVPtr<BVDataBase> display = FindDescription(name);
  if (!display) return ENODEV;
  // A missing entry counts as "ReadWrite"; any other value, such as "None", refuses the ramp.
  if (!(display->GetString("Gamma", "ReadWrite") == "ReadWrite")) return EACCES;
  return Try([&] {
    BVNewFile stream(GetRampFile(name));
    for (i32 i = 0; i < kRampSize; ++i) BVStream::WriteUInt16(&stream, ramp[i]);
    // Reached only when all 768 values are written, since a failed write leaves the function
    // before it.
    stream.Complete();
  });
}

i32 AssociateProfile(const BVString& fileName, const BVString& deviceID) {
  if (!BVSystem::FileExists(BVFileSpec(fileName, BVFileSpec::kProfileFolder))) return ENOENT;
  return ChangeProfiles(fileName, deviceID, true);
}

i32 DisassociateProfile(const BVString& fileName, const BVString& deviceID) {
  // Unlike a new tie, this does not ask for the file, so that the tie to a deleted profile can
  // still be removed.
  return ChangeProfiles(fileName, deviceID, false);
}

BVFileSpec GetProfile(const BVString& name) {
  const BVPtr<BVDataBase> display = FindDescription(name);
  if (!display) return BVFileSpec();
  BVDataBase state;
  LoadFile(state, "DisplayState.txt");
  for (const BVString& profile : GetProfileNames(state, display->GetString("DeviceID"))) {
    const BVFileSpec file(profile, BVFileSpec::kProfileFolder);
    // A tie whose file is gone is passed over, and the next older one takes effect.
    if (BVSystem::FileExists(file)) return file;
  }
  return BVFileSpec();
}

}  // namespace displays
