/*
 * Keeps the settings of a profile in its Info tag and finds the profiles that a device link was
 * made from. GetDeviceLinkProfile looks in the list of profiles first, by the sequence in the link
 * or else by the path in its settings, and on request stores an embedded profile through
 * StoreProfile. ResolveProfileFile settles the folder for that and for other callers. The list is
 * held during the whole search, because an index into it is of use only while it does not change.
 */
#include "icc/profile/ProfileSettings.h"

#include "base/core/Encryption.h"
#include "base/core/Error.h"
#include "base/io/NewFile.h"
#include "base/io/ReadAll.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/UsualProfiles.h"
#include "icc/tag/ICCDataTags.h"

namespace {

constexpr i32 kLongestName = 200;  // leaves room for an extension and a number

// A name out of a profile, which may come from anybody, as the name of a file.
BVString MakeProfileName(const BVString& text) {
  BVString name = BVFileSpec::MakeFileName(text);
  if (name.IsEmpty()) return "Profile";
  if (name.GetLength() <= kLongestName) return name;
  // The byte at the cut shows whether a character goes on there. If a two-byte character fills
  // bytes 199 and 200, the length drops to 199 and the character is left out whole.
  i32 length = kLongestName;
  while (length > 0 && (name.GetAt(length) & 0xC0) == 0x80) --length;  // not within a character
  return name.Mid(0, length);
}

// Among the user's profiles, under its own name or the next one that no other profile has.
BVFileSpec StoreProfile(const BVString& name, BVBuffer& bytes) {
  BVFileSpec first = ResolveProfileFile(MakeProfileName(name), kUserFolder);
  // A file with the same bytes keeps its plain name; otherwise the name must not be that of a
  // default profile.
  if (!BVSystem::FileExists(first) || !HasBytes(first, bytes)) {
    first.SetName(GetNameBesideDefaults(first.GetName()));
  }
  BVFileSpec file = first;
  // Stops at a free name or at a file with the same bytes, so storing a profile twice makes one
  // file. Numbers are added to the first name, giving "Press 2" and then "Press 3", not "Press 2
  // 3".
  for (i32 n = 2; BVSystem::FileExists(file) && !HasBytes(file, bytes); ++n) {
    file.SetBaseName(first.GetBaseName() + BVString::Format(" %d", n));
  }
  if (!BVSystem::FileExists(file)) {
    BVNewFile stream(file);
    BVStream::WriteBytes(&stream, bytes.GetData(), bytes.GetSize());
    stream.Complete();
  }
  BVSystem::InstallColorProfile(file);
  return file;
}

}  // namespace

// Decoding works in place, hence the copy. The result is an object even when the text is empty or
// damaged.
BVPtr<BVDataBase> ParseProfileSettings(const BVString& text, bool* wasPacked) {
  BVString plain = text;
  const bool isPacked = BVEncryption::DecodeString(plain);
  if (wasPacked) *wasPacked = isPacked;
  BVPtr<BVDataBase> settings = BVNew<BVDataBase>();
  const BVErrorProbe probe;
  try {
    settings->Parse(plain);
  } catch (const BVError&) {
    // What was read before the mistake stays.
  }
  return settings;
}

BVPtr<BVDataBase> GetProfileSettings(const BVICCProfileBasic& profile, bool* wasPacked) {
  return ParseProfileSettings(profile.GetText(FourCC("Info")), wasPacked);
}

// The reader finds out by itself whether the text is packed, so `pack` need not be recorded
// anywhere.
void SetProfileSettings(BVICCProfile& profile, const BVDataBase& settings, bool pack) {
  BVString text = settings.ToText();
  if (pack) BVEncryption::EncodeString(text);
  profile.SetTextTag(FourCC("Info"), text);
}

namespace {

// Links that were made of curves alone have descriptions without any text.
BVString ReadName(const BVICCMLUCTag& description) {
  const BVErrorProbe quiet;
  try {
    return description.GetText();
  } catch (const BVError&) {
    return BVString();
  }
}

}  // namespace

BVString GetDeviceLinkProfile(const BVICCProfileBasic& link, bool destination, bool extract,
                              bool* found) {
  // True in advance for the early returns below; only the way to the end of the function sets it
  // to false.
  if (found) *found = true;
  BVProfileListMgr& list = BVProfileListMgr::GetInstance();
  const BVMutexLock hold = list.Hold();
  const auto getRecordedPath = [&] {
    return GetProfileSettings(link)->GetString(destination ? "DstProfile" : "SrcProfile");
  };

  BVString result;
  // A sequence counts alone, even an empty one: the path in the settings is then not used to
  // search the list.
  if (const auto* sequence =
          BVCast<BVICCSequenceIdentifierTag>(link.FindTag(FourCC("psid"), true))) {
    const auto records = sequence->GetRecords();
    if (!records.IsEmpty()) {
      // The first record is the source and the last the destination; those between are steps on
      // the way.
      const auto& record = destination ? records.Last() : records.GetAt(0);
      const BVString name = ReadName(*record.description);
      i32 index = list.FindProfile(name, record.profileID, 0, 0, true);
      // A profile with another ID but the same name will still do.
      if (index < 0) index = list.FindProfile(name, nullptr, 0, 0, true);
      // In the header of a link the colour space is that of the source and the PCS that of the
      // destination. A listed profile with another space is no match and leaves the result empty.
      const u32 space = destination ? link.GetPCS() : link.GetColorSpace();
      if (index < 0) {
        result = name;
      } else if (list.GetHeader(index).colorSpace == space) {
        return list.GetFileSpec(index).GetPath();
      }
    }
  } else {
    result = getRecordedPath();
    // Only the file name counts, since the recorded folder may not exist on this computer.
    const i32 index = list.FindByName(BVFileSpec(result).GetName());
    if (index >= 0) return list.GetFileSpec(index).GetPath();
  }

  const u32 embedded = destination ? FourCC("PDST") : FourCC("PSRC");
  if (const auto* data = extract ? BVCast<BVDataTag>(link.FindTag(embedded)) : nullptr) {
    result = getRecordedPath();
    BVBuffer bytes;
    data->WritePayload(&bytes);
    // Writing left the position at the end, where there is nothing to read.
    bytes.Seek(0, BVStream::kFromStart);
    BVICCProfileBasic profile;
    profile.Read(&bytes);
    const BVString name = profile.GetText(FourCC("desc")).TrimChars();
    // The embedded profile has to be the recorded one, by base name, unless no path is recorded.
    // If not, the recorded path is returned as not found.
    if (result.IsEmpty() || BVFileSpec(result).GetBaseName() == BVFileSpec(name).GetBaseName()) {
      const BVFileSpec file = StoreProfile(name, bytes);
      // The new file is not in the list yet.
      list.SetNeedsUpdate();
      return file.GetPath();
    }
  }
  if (found) *found = false;
  return result;
}

// A larger `place` is the number of a special folder. With kUserFolder a folder in the name is
// dropped, while kNamedFolder keeps it and turns to the user's only for a bare name. `exists` is
// set only if no error is raised.
BVFileSpec ResolveProfileFile(const BVString& name, u32 place, bool* exists) {
  BVFileSpec file(name);
  file.SetFileKind(BVFileSpec::kProfile);
  if (place > kUserFolder) {
    file.SetSpecialFolder(place);
  } else if (place == kUserFolder || file.GetFolder().IsEmpty()) {
    file.SetSpecialFolder(2);
    if (!BVSystem::CanWriteFile(file)) file.SetSpecialFolder(3);
  }
  file.SetFileKind(BVFileSpec::kProfile);
  if (!BVSystem::CanWriteFile(file)) {
    BVRaise(BVError::FileAccessErr, "ProfileSettings", 811, file.GetPath().CStr());
  }
  if (exists) *exists = BVSystem::FileExists(file);
  return file;
}
