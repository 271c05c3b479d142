// Tags whose contents belong to others: files, the gamma ramp of a display, and the list of
// profiles that a device link was made from. Threads and errors as in ICCTag.h.
#pragma once

#include "icc/tag/ICCTextTags.h"

class BVICCProfileBasic;

class BVDataTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVDataTag, BVICCTag)

  explicit BVDataTag(u32 signature = 0) : BVICCTag(signature, FourCC("data")) {}

  void WritePayload(BVStream* stream) const;  // the contents without the flag in front of them
};

// What a calibrated display wants its video card to do.
class BVICCGammaTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCGammaTag, BVICCTag)

  explicit BVICCGammaTag(u32 signature = 0) : BVICCTag(signature, FourCC("vcgt")) {}
};

// The devices behind a sequence of profiles, which device links must have. It begins empty.
class BVICCSequenceDescTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCSequenceDescTag, BVICCTag)

  static constexpr u32 kSignature = FourCC("pseq");
  explicit BVICCSequenceDescTag(u32 signature = kSignature);

  void AddProfile(const BVICCProfileBasic& profile);
};

// The profiles that a device link was made from, each with its ID and a description.
class BVICCSequenceIdentifierTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCSequenceIdentifierTag, BVICCTag)

  static constexpr u32 kSignature = FourCC("psid");
  explicit BVICCSequenceIdentifierTag(u32 signature = kSignature);

  struct Record {
    u8 profileID[16] = {};
    BVPtr<BVICCMLUCTag> description;
  };
  BVArray<Record> GetRecords() const;
  void SetRecords(const BVArray<Record>& records);

  void AddProfile(const BVICCProfileBasic& profile);
  void AddDescription(const BVString& text);  // with an ID of zeros
  void Clear();

  void Dump(BVXStream& text) const override;

 private:
  void Add(const Record& record);
};
