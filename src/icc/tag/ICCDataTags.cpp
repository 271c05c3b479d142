/*
 * Handles tags that carry raw data or describe a sequence of profiles. The sequence identifier
 * keeps nothing but its encoded bytes: GetRecords decodes them with checks, SetRecords lays them
 * out anew, and Add goes through both. Dump prints the decoded records.
 */
#include "icc/tag/ICCDataTags.h"

#include "base/io/XStream.h"
#include "icc/tag/TagData.h"

void BVDataTag::WritePayload(BVStream* stream) const {
  const BVArray<u8>& data = GetStored();
  // The first four bytes are not part of the payload; with no more than those there is nothing to
  // write.
  if (data.GetCount() < 5) return;
  BVStream::WriteBytes(stream, data.GetData() + 4, static_cast<u64>(data.GetCount()) - 4);
}

BVICCSequenceDescTag::BVICCSequenceDescTag(u32 signature) : BVICCTag(signature, FourCC("pseq")) {
  // Four bytes are just the count, here of no descriptions.
  SetData(BVArray<u8>(4));
}

BVICCSequenceIdentifierTag::BVICCSequenceIdentifierTag(u32 signature)
    : BVICCTag(signature, FourCC("psid")) {
  Clear();
}

// The data are a u32 count, and for each record its position (counted from the type) and its size.
// A record is a profile ID and a whole 'mluc' tag.
BVArray<BVICCSequenceIdentifierTag::Record> BVICCSequenceIdentifierTag::GetRecords() const {
  BVArray<Record> records;
  if (!HasData()) return records;
  const BVTagData data(GetStored());
  const u64 count = data.GetU32(0);
  data.Need(4, 8 * count, __LINE__);
  u64 total = 0;
  for (u64 i = 0; i < count; ++i) {
    const u64 position = data.GetU32(4 + 8 * i), size = data.GetU32(8 + 8 * i);
    total += size;
    // Records that overlap could make a short tag fill the memory.
    if (position < 8 || size < 24 || total > data.GetSize()) {
      BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__);
    }
    const u8* from = data.Get(position - 8, size);
    Record record;
    std::memcpy(record.profileID, from, 16);
    record.description = BVNew<BVICCMLUCTag>(FourCC("psid"));
    record.description->SetData(BVArray<u8>(from + 24, static_cast<i32>(size - 24)));
    records.Add(record);
  }
  return records;
}

void BVICCSequenceIdentifierTag::SetRecords(const BVArray<Record>& records) {
  i64 size = 4;
  for (const Record& record : records) {
    size += 8 + 16 + static_cast<i64>(record.description->GetPaddedSize());
  }
  BVArray<u8> data(CheckedIntCast(size));
  u8* entry = data.GetBuffer();
  WriteU32(entry, static_cast<u32>(records.GetCount()));
  entry += 4;
  // Positions count from 8 bytes before the data, so the first record follows 8 + 4 bytes and the
  // entries. With two records it is at 28, which is index 20 in the data.
  u32 position = 12 + 8 * static_cast<u32>(records.GetCount());
  for (const Record& record : records) {
    const BVArray<u8> text = record.description->GetData();
    WriteU32(entry, position);
    // The entry tells the size without padding, while the next position steps over the padded one.
    // A text of 30 bytes gives size 54, and the next record begins 56 bytes on.
    WriteU32(entry + 4, 24 + static_cast<u32>(text.GetCount()));
    entry += 8;
    u8* to = data.GetBuffer() + position - 8;
    std::memcpy(to, record.profileID, 16);
    WriteU32(to + 16, FourCC("mluc"));
    // An empty array may have no buffer, and memcpy must not be given a null pointer even for 0
    // bytes.
    if (!text.IsEmpty()) std::memcpy(to + 24, text.GetData(), static_cast<u32>(text.GetCount()));
    position += 16 + static_cast<u32>(record.description->GetPaddedSize());
  }
  SetData(data);
}

void BVICCSequenceIdentifierTag::AddDescription(const BVString& text) {
  Record record;
  record.description = BVNew<BVICCMLUCTag>(FourCC("psid"));
  record.description->SetText(text);
  Add(record);
}

void BVICCSequenceIdentifierTag::Add(const Record& record) {
  // A further entry moves the records behind the entries, so all positions change and the whole
  // tag is rebuilt. Broken data raise here, before anything is replaced.
  BVArray<Record> records = GetRecords();
  records.Add(record);
  SetRecords(records);
}

void BVICCSequenceIdentifierTag::Clear() {
  SetData(BVArray<u8>(4));
}

void BVICCSequenceIdentifierTag::Dump(BVXStream& text) const {
  const BVArray<Record> records = GetRecords();
  text.Printf("Number of profiles identifiers: %d\n", records.GetCount());
  for (const Record& record : records) {
    BVString line = "id: ";
    for (const u8 byte : record.profileID) line += BVString::Format("%02x", byte);
    text.WriteString(line + "\ndescription: ");
    record.description->Dump(text);
    text.WriteString("\n");
  }
}
