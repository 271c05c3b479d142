// An ICC profile as a file holds it: a header and tags. BVICCProfile adds what the colours mean.
//
// A copy of a profile has a header and a list of its own, but shares the tags: a text that is set
// in one changes in the other as well. One profile serves one thread at a time; its tags may be
// read on any (see ICCTag.h).
#pragma once

#include "icc/tag/ICCTag.h"

class BVFileSpec;

// The numbers are in the byte order of this machine.
struct BVICCHeader {
  u32 size = 0;
  u32 cmm = FourCC("MSFT");
  u32 version = 0x02400000;
  u32 deviceClass = FourCC("mntr");
  u32 colorSpace = FourCC("RGB ");
  u32 pcs = FourCC("XYZ ");
  u16 date[6] = {};  // year, month, day, hour, minute, second
  u32 magic = FourCC("acsp");
  u32 platform = FourCC("MSFT");
  u32 flags = 0;
  u32 manufacturer = 0;
  u32 model = 0;
  u32 attributes[2] = {};
  u32 renderingIntent = 0;
  u32 illuminant[3] = {0x0000F6D6, 0x00010000, 0x0000D32D};  // 16.16 numbers; this is D50
  u32 creator = FourCC("Bnvt");
  u8 profileID[16] = {};
  u8 reserved[28] = {};

  bool IsVersion4() const { return version >= 0x04000000; }  // or later
};

class BVICCProfileBasic : public BVObject {
 public:
  BV_CLASS_NAME(BVICCProfileBasic, BVObject)

  BVICCProfileBasic();  // a display profile of today, without tags

  BVICCHeader& GetHeader() { return header_; }
  const BVICCHeader& GetHeader() const { return header_; }
  u32 GetDeviceClass() const { return header_.deviceClass; }
  u32 GetColorSpace() const { return header_.colorSpace; }
  u32 GetPCS() const { return header_.pcs; }
  void SetRenderingIntent(i32 code);  // of any intent; the header gets the ICC one it is based on
  void GetProfileID(u8 id[16]) const;
  void SetProfileID(const u8 id[16]);

  // Where the profile was read from. The file has no name when the profile was a part of one, or
  // when it is gone.
  const BVString& GetSourceName() const { return sourceName_; }
  void SetSourceName(const BVString& name) { sourceName_ = name; }
  BVFileSpec GetSourceFile() const;

  // There is one tag of a signature at most: a new one replaces it, and stands at the end. With
  // `adopt` the caller's reference passes over.
  void AddTag(BVICCTag* tag, bool adopt = false);
  void AddTag(const BVPtr<BVICCTag>& tag) { AddTag(tag.GetOrNull()); }
  void CopyTag(u32 from, u32 to);  // nothing without such a tag
  i32 GetTagCount() const { return tags_.GetCount(); }
  BVICCTag* GetTagAt(i32 index) const { return tags_.GetAt(index).GetOrNull(); }
  // With `compatibleOnly` a tag of a type that its signature does not allow counts as missing.
  BVICCTag* FindTag(u32 signature, bool compatibleOnly = false) const;
  void RemoveTag(u32 signature);
  void RemoveTags(const BVArray<u32>& signatures, bool listed);  // the listed ones, or all others
  void RemoveAllTags();

  // The text of a tag of any type that holds one, else an empty text.
  BVString GetText(u32 signature) const;
  virtual void SetText(u32 signature, const BVString& text);  // nothing without such a tag

  // Reading a profile from a stranger ends in error 19 when it is none, is cut short or makes no
  // sense, and takes memory as the bytes arrive. The profile begins where the stream stands.
  enum Level : i32 { kHeader = 0, kTagTable = 1, kAll = 2 };
  void Read(BVStream* stream, i32 level = kAll);
  void ReadFile(const BVFileSpec& file, i32 level = kAll);

  // Writes the profile without an ID. Tags that were read keep their order and go on sharing data;
  // with `layout` they follow one another as in the list, each with data of its own. Only then can
  // they be sorted, the best known first.
  enum VersionFlags : u32 { kKeepVersion = 0, kVersion2 = 2, kVersion4 = 4 };
  void Write(BVStream* stream, u32 versionFlags = 0, bool sort = false, bool layout = false);
  // The file appears once it is complete, with its ID from version 4 on. The list of the profiles
  // on this machine looks for it.
  void WriteFile(const BVFileSpec& file, u32 versionFlags = 0, bool sort = false,
                 bool layout = false);

  // Sets the version, and brings description and copyright into the form that it demands.
  void UpdateDescriptionTags(u32 versionFlags);

  // The header as a list for people, and the fields that such a list has, set.
  void DumpHeader(BVXStream& text) const;
  void SetHeaderFromText(const BVString& text);

 private:
  void ReadTagTable(BVStream* stream, u64 start);
  void ReadTagData(BVStream* stream, u64 start);
  void SortTags();
  bool IsPacked() const;

  BVICCHeader header_;
  BVArray<BVPtr<BVICCTag>> tags_;
  BVString sourceName_;
};

// The value behind a key in a list that DumpHeader wrote; false when there is none.
bool FindHeaderTextValue(const BVString& text, const char* key, BVString& value);

// The colour types that the tables of a tag go from and to, by its signature; 0 without a profile.
u32 GetLutTagInputSpace(const BVICCTag& tag, const BVICCProfileBasic* profile);
u32 GetLutTagOutputSpace(const BVICCTag& tag, const BVICCProfileBasic* profile);
