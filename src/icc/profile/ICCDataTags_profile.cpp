// What a device link keeps of the profiles that it was made from.
#include <algorithm>

#include "base/io/FileSpec.h"
#include "base/io/Stream.h"
#include "icc/profile/ICCDigest.h"
#include "icc/profile/ICCProfileBasic.h"
#include "icc/tag/ICCDataTags.h"
#include "icc/tag/ICCTextTags.h"

// A u32 count, and for each profile some fields of its header, its technology, and who made the
// device and what it is called, as whole tags.
void BVICCSequenceDescTag::AddProfile(const BVICCProfileBasic& profile) {
  BVBuffer data;
  const BVArray<u8> old = GetData();
  data.Write(old.GetData(), static_cast<u64>(old.GetCount()));
  const BVICCHeader& header = profile.GetHeader();
  for (const u32 field :
       {header.manufacturer, header.model, header.attributes[0], header.attributes[1]}) {
    BVStream::WriteUInt32(&data, field);
  }
  const BVICCTag* const technology = profile.FindTag(FourCC("tech"));
  const bool isKnown = technology && technology->GetData().GetCount() >= 4;
  BVStream::WriteUInt32(&data, isKnown ? ReadU32(technology->GetData().GetData()) : 0);
  for (const u32 signature : {FourCC("dmnd"), FourCC("dmdd")}) {
    // In the form of version 2, which programs read in all versions.
    const BVString name = profile.GetText(signature);
    BVICCDescriptionTag text(signature);
    text.SetText(name.IsEmpty() && signature == FourCC("dmdd") ? profile.GetName() : name);
    const BVArray<u8> bytes = text.GetData();
    BVStream::WriteUInt32(&data, FourCC("desc"));
    BVStream::WriteUInt32(&data, 0);
    data.Write(bytes.GetData(), static_cast<u64>(bytes.GetCount()));
  }
  BVArray<u8> all = data.GetBytes();
  WriteU32(all.GetBuffer(), ReadU32(all.GetData()) + 1);
  SetData(all);
}

void BVICCSequenceIdentifierTag::AddProfile(const BVICCProfileBasic& profile) {
  Record record;
  profile.GetProfileID(record.profileID);
  const bool hasID = std::any_of(record.profileID, record.profileID + sizeof record.profileID,
                                 [](u8 byte) { return byte != 0; });
  const BVFileSpec file = hasID ? BVFileSpec() : profile.GetSourceFile();
  if (file.HasName()) ComputeICCFileDigests(file, record.profileID, nullptr);
  record.description = BVNew<BVICCMLUCTag>(FourCC("psid"));
  const auto* text = BVCast<BVICCMLUCTag>(profile.FindTag(FourCC("desc"), true));
  if (text) {
    record.description->ShareData(*text);
  } else {
    record.description->SetText(profile.GetName());
  }
  Add(record);
}
