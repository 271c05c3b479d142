// The header as a list for people, and back.
#include "base/core/Date.h"
#include "base/core/Numbers.h"
#include "base/io/XStream.h"
#include "icc/profile/ICCProfileBasic.h"
#include "icc/tag/ICCNumberTags.h"

namespace {

void SetSignature(u32& field, const BVString& value) {
  field = value.Mid(0, 4).ToSignature();
}

void SetHexadecimal(u32& field, const BVString& value) {
  u32 number = 0;
  if (ScanString(value.CStr(), "%x", &number) == 1) field = number;
}

}  // namespace

void BVICCProfileBasic::DumpHeader(BVXStream& text) const {
  const auto signature = [](u32 code) { return BVString().FromSignature(code); };
  const u16* date = header_.date;
  const BVDate time(date[0], date[1], date[2], date[3], date[4], date[5]);
  BVVector illuminant(3);
  for (i32 i = 0; i < 3; ++i) illuminant[i] = FromS15Fixed16(header_.illuminant[i]);

  BVString list;
  list += BVString::Format("Size:            \t%d\n", static_cast<i32>(header_.size));
  list += BVString::Format("CMM:             \t%s\n", signature(header_.cmm).CStr());
  list += BVString::Format("Version:         \t%08x\n", header_.version);
  list += BVString::Format("Device Class:    \t%s\n", signature(header_.deviceClass).CStr());
  list += BVString::Format("Color Space:     \t%s\n", signature(header_.colorSpace).CStr());
  list += BVString::Format("PCS:             \t%s\n", signature(header_.pcs).CStr());
  list += BVString::Format("Date:            \t%s\n", time.ToString().CStr());
  list += BVString::Format("Magic:           \t%s\n", signature(header_.magic).CStr());
  list += BVString::Format("Platform:        \t%s\n", signature(header_.platform).CStr());
  list += BVString::Format("Flags:           \t%08x\n", header_.flags);
  list += BVString::Format("Manufacturer:    \t%08x\n", header_.manufacturer);
  list += BVString::Format("Model:           \t%08x\n", header_.model);
  list += BVString::Format("Attributes:      \t%08x %08x\n", header_.attributes[0],
                           header_.attributes[1]);
  list += BVString::Format("RenderingIntent: \t%d\n", static_cast<i32>(header_.renderingIntent));
  list += BVString::Format("Illuminant:      \t%f %f %f\n", illuminant[0], illuminant[1],
                           illuminant[2]);
  list += BVString::Format("Creator:         \t%s\n", signature(header_.creator).CStr());
  list += "Profile ID:      \t";
  for (const u8 byte : header_.profileID) list += BVString::Format("%02X", byte);
  list += "\n";
  text.WriteWrapped(list.CStr());
}

void BVICCProfileBasic::SetHeaderFromText(const BVString& text) {
  BVString value;
  const auto find = [&](const char* key) { return FindHeaderTextValue(text, key, value); };
  if (find("CMM:")) SetSignature(header_.cmm, value);
  if (find("Device Class:")) SetSignature(header_.deviceClass, value);
  if (find("Color Space:")) SetSignature(header_.colorSpace, value);
  if (find("PCS:")) SetSignature(header_.pcs, value);
  if (find("Manufacturer:")) SetHexadecimal(header_.manufacturer, value);
  if (find("RenderingIntent:")) header_.renderingIntent = static_cast<u32>(value.ToInt());
  if (find("Creator:")) SetSignature(header_.creator, value);
  if (find("Magic:")) SetSignature(header_.magic, value);
  if (find("Model:")) SetHexadecimal(header_.model, value);
  if (find("Platform:")) SetSignature(header_.platform, value);
  if (find("Date:")) {
    BVDate date;
    date.Parse(value);
    const i32 fields[] = {date.Year(), date.Month(),  date.GetDay(),
                          date.Hour(), date.Minute(), date.Second()};
    for (i32 i = 0; i < 6; ++i) header_.date[i] = static_cast<u16>(fields[i]);
  }
  if (find("Illuminant:")) {
    BVVector illuminant;
    illuminant.FromText(value);
    for (i32 i = 0; illuminant.GetDim() == 3 && i < 3; ++i) {
      header_.illuminant[i] = ToS15Fixed16(illuminant[i]);
    }
  }
  if (find("Version:")) SetHexadecimal(header_.version, value);
  if (find("Flags:")) SetHexadecimal(header_.flags, value);
  if (find("Attributes:")) {
    u32 first = 0, second = 0;
    if (ScanString(value.CStr(), "%x%x", &first, &second) == 2) {
      header_.attributes[0] = first;
      header_.attributes[1] = second;
    }
  }
}

bool FindHeaderTextValue(const BVString& text, const char* key, BVString& value) {
  const i32 place = text.Find(key);
  const i32 tab = place < 0 ? -1 : text.FindChar('\t', place);
  if (tab < 0) return false;
  const char* start = text.CStr() + tab + 1;
  const i32 length = static_cast<i32>(std::strcspn(start, "\r\n"));
  if (length == 0 || start[length] == 0) return false;
  value = BVString(start, length);
  return true;
}
