#include "icc/tag/ICCTextTags.h"

#include "base/core/ForeignText.h"
#include "base/io/XStream.h"
#include "icc/tag/TagData.h"

namespace {

constexpr i32 kSummaryLength = 255;

BVString FromUTF16(const u8* bytes, u64 size) {
  BVString text;
  text.FromUnicode(bytes, static_cast<i64>(size), 2, kBigEndian);
  return text;
}

// The bytes up to the first 0, or all of them.
BVString FromBytes(const u8* bytes, u64 size) {
  const void* end = size ? std::memchr(bytes, 0, size) : nullptr;
  const u64 length = end ? static_cast<u64>(static_cast<const u8*>(end) - bytes) : size;
  return BVString(reinterpret_cast<const char*>(bytes), CheckedIntCast(static_cast<i64>(length)));
}

}  // namespace

BVString BVICCTextTag::GetText() const {
  return FromBytes(GetStored().GetData(), static_cast<u64>(GetStored().GetCount()));
}

void BVICCTextTag::Dump(BVXStream& text) const {
  text.WriteString(GetText());
}

void BVICCTextTag::SetText(const BVString& text) {
  SetTextData(text);
}

BVString BVICCTextTag::GetSummary() const {
  const BVString text = GetText().Mid(0, kSummaryLength).ReplaceLineBreaks("\n");
  const i32 lineEnd = text.FindChar('\n');
  if (lineEnd >= 0) return text.Mid(0, lineEnd) + " ...";
  return GetStored().GetCount() > kSummaryLength ? text + " ..." : text;
}

BVString BVCSEDTag::GetText() const {
  const BVTagData data(GetStored());
  if (data.GetSize() < 5) return BVString();
  return FromBytes(data.Get(4, 1), data.GetSize() - 4).MacRomanToUTF8();
}

void BVCSEDTag::Dump(BVXStream& text) const {
  text.WriteString(GetText());
}

void BVCSEDTag::SetText(const BVString& text) {
  BVRaise(BVError::UndefProc, "BVICCProfile", 1350, "descriptions of this type are never written");
}

BVString BVCSEDTag::GetSummary() const {
  const BVString text = GetText().ReplaceLineBreaks("\n");
  const i32 lineEnd = text.FindChar('\n');
  if (lineEnd >= 0) return text.Mid(0, lineEnd);
  return text.GetLength() > kSummaryLength ? text.Mid(0, kSummaryLength) + " ..." : text;
}

namespace {

// The data are: a u32 count and so many bytes of ASCII; a u32 language, a u32 count and so many
// units of UTF-16; a u16 script, a count byte and 67 bytes in that script.
struct Description {
  explicit Description(const BVTagData& data) {
    data.Need(0, 5, 503);
    const u64 count = data.GetU32(0);
    data.Need(4, count, 512);
    plain = FromBytes(data.Get(4, count), count);
    if (!data.Has(count + 4, 8)) return;
    const u64 bytes = u64{2} * data.GetU32(count + 8);
    hasUnicode = bytes != 0 && data.Has(count + 12, bytes);
    if (hasUnicode) unicode = FromUTF16(data.Get(count + 12, bytes), bytes);
  }

  BVString plain, unicode;
  bool hasUnicode = false;
};

}  // namespace

BVString BVICCDescriptionTag::GetText() const {
  if (!HasData()) return BVString();
  const Description description{BVTagData(GetStored())};
  // Some programs write a text of nothing but its final 0, and some UTF-8 where ASCII belongs.
  if (!description.unicode.IsEmpty()) return description.unicode;
  return NameToUTF8(description.plain);
}

BVString BVICCDescriptionTag::GetFormerText() const {
  if (!HasData()) return BVString();
  const Description description{BVTagData(GetStored())};
  return description.hasUnicode ? description.unicode : description.plain.Latin1ToUTF8();
}

void BVICCDescriptionTag::SetText(const BVString& text) {
  constexpr i32 kScriptSize = 67;
  const BVString ascii = text.UTF8ToLatin1().Latin1ToASCII();
  const BVString script = text.UTF8ToMacRoman();
  BVArray<u16> units = text.ToUTF16(kBigEndian);
  if (units.IsEmpty()) units.Add(0);
  const i32 asciiCount = ascii.GetLength() + 1;
  const i32 scriptCount = asciiCount <= kScriptSize ? asciiCount : kScriptSize;
  const i64 size = i64{asciiCount} + 2 * i64{units.GetCount()} + 82;

  BVArray<u8> data(CheckedIntCast(size));
  u8* to = data.GetBuffer();
  WriteU32(to, static_cast<u32>(asciiCount));
  std::memcpy(to + 4, ascii.CStr(), static_cast<u32>(asciiCount));
  to += 4 + asciiCount;
  WriteU32(to + 4, static_cast<u32>(units.GetCount()));
  std::memcpy(to + 8, units.GetData(), 2 * static_cast<u64>(units.GetCount()));
  to += 8 + 2 * i64{units.GetCount()};
  to[2] = static_cast<u8>(scriptCount);
  const i32 length = script.GetLength() < scriptCount ? script.GetLength() : scriptCount;
  std::memcpy(to + 3, script.CStr(), static_cast<u32>(length));
  SetData(data);
}

void BVICCDescriptionTag::Dump(BVXStream& text) const {
  text.WriteString(GetText() + "\n");
}

BVString BVICCDescriptionTag::GetSummary() const {
  return GetText();
}

namespace {

// The data are: a u32 count of records and their u32 size; for each record its language and country
// (u16 both), and length and position of its text (u32 both). Positions count from the type.
class LocalTexts {
 public:
  explicit LocalTexts(const BVArray<u8>& stored) : data_(stored) {
    data_.Need(0, 20, 624);
    count_ = data_.GetU32(0);
    data_.Need(0, 8 + 12 * count_, 660);
  }

  // The first of the United States, else the first in English, else the first of all.
  u64 FindEnglish() const {
    constexpr u32 kUnitedStates = FourCC("enUS");
    u64 found = count_;
    for (u64 i = 0; i < count_; ++i) {
      const u32 language = data_.GetU32(8 + 12 * i);
      if (language == kUnitedStates) return i;
      if (language >> 16 == kUnitedStates >> 16 && found == count_) found = i;
    }
    return found < count_ ? found : 0;
  }
  BVString GetText(u64 record) const {
    const u64 length = data_.GetU32(12 + 12 * record), position = data_.GetU32(16 + 12 * record);
    if (count_ == 0 || position < 8) BVRaise(BVError::InvalidICCTag, "BVICCProfile", 638);
    data_.Need(position - 8, length, 638);
    return FromUTF16(data_.Get(position - 8, length), length);
  }

 private:
  const BVTagData data_;
  u64 count_ = 0;
};

}  // namespace

BVString BVICCMLUCTag::GetText() const {
  if (!HasData()) return BVString();
  const LocalTexts texts(GetStored());
  return texts.GetText(texts.FindEnglish());
}

BVString BVICCMLUCTag::GetFormerText() const {
  return HasData() ? LocalTexts(GetStored()).GetText(0) : BVString();
}

void BVICCMLUCTag::SetLocalText(const BVString& text, u32 language) {
  const BVArray<u16> units = text.ToUTF16(kBigEndian);
  const i64 length = units.IsEmpty() ? 0 : 2 * (i64{units.GetCount()} - 1);  // without the final 0
  BVArray<u8> data(CheckedIntCast(20 + length));
  u8* to = data.GetBuffer();
  WriteU32(to, 1);
  WriteU32(to + 4, 12);
  WriteU32(to + 8, language ? language : FourCC("enUS"));
  WriteU32(to + 12, static_cast<u32>(length));
  WriteU32(to + 16, 28);
  if (length) std::memcpy(to + 20, units.GetData(), static_cast<u64>(length));
  SetData(data);
}

void BVICCMLUCTag::Dump(BVXStream& text) const {
  text.WriteString(GetText());
}

void BVICCMLUCTag::SetText(const BVString& text) {
  SetLocalText(text);
}

BVString BVICCMLUCTag::GetSummary() const {
  return GetText();
}

BVString GetFormerText(const BVICCTag* tag) {
  if (const auto* description = BVCast<BVICCDescriptionTag>(tag)) {
    return description->GetFormerText();
  }
  if (const auto* localText = BVCast<BVICCMLUCTag>(tag)) return localText->GetFormerText();
  return BVString();
}
