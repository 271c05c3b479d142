/*
 * Holds the contents of a tag, makes objects of the class that fits a type, and moves tags between
 * streams and memory. Read fetches the bytes and hands them to SetData, which asks the virtual
 * FindSamples where 16-bit samples lie and keeps those in machine order; GetData, and through it
 * Write, turns them back to file order. `size_` includes the eight bytes in front of the contents.
 * It must hold the announced size before Read, and Write refuses when it does not match the stored
 * data.
 */
#include "icc/tag/ICCTag.h"

#include "base/io/Stream.h"
#include "icc/tag/ICC4LutTag.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/tag/ICCDataTags.h"
#include "icc/tag/ICCLutTag.h"
#include "icc/tag/ICCNumberTags.h"
#include "icc/tag/TagData.h"

template class BVArray<BVPtr<BVICCTag>>;

namespace {

// Memory is taken as the bytes arrive, at first so many.
constexpr i32 kFirstBytes = 1 << 20;

// Which types a signature allows, other signatures allowing any. A row with no types stands for the
// type of the same name.
struct AllowedTypes {
  const char* signatures;
  const char* types;
};
// Codes have four characters and no separators, so a blank at the end belongs to the code, as in
// 'mAB '. The first row that lists a signature decides.
constexpr AllowedTypes kAllowedTypes[] = {
    {"A2B0A2B1A2B2B2A0B2A1B2A2", "mft1mft2mAB mBA "},
    {"gamtpre0pre1pre2", "mft1mft2mBA "},
    {"rXYZgXYZbXYZwtptbkptlumi", "XYZ "},
    {"rTRCgTRCbTRCkTRC", "curvpara"},
    {"descdmnddmddvued", "mlucdesccsed"},
    {"cprt", "mluctext"},
    {"clrtclot", "clrt"},
    {"chad", "sf32"},
    {"calt", "dtim"},
    {"ps2ips2spsd0psd1psd2psd3", "data"},
    {"targ", "textCGAT"},
    {"tech", "sig "},
    {"scrd", "desc"},
    {"bfd clrocrdimeasncl2pseqscrnvcgtview", nullptr},
};

bool HasCode(const char* codes, u32 code) {
  // Steps of four meet the closing zero only if the length of the string is a multiple of four.
  for (; *codes; codes += 4) {
    u32 listed = 0;
    for (i32 i = 0; i < 4; ++i) listed = listed << 8 | static_cast<u8>(codes[i]);
    if (listed == code) return true;
  }
  return false;
}

}  // namespace

BVPtr<BVICCTag> BVICCTag::Clone() const {
  BVPtr<BVICCTag> clone = CreateICCTag(type_, signature_);
  clone->ShareData(*this);
  return clone;
}

void BVICCTag::SetTypeSignature(u32 type) {
  if (type == type_) return;
  const BVArray<u8> data = GetData();
  const u32 size = size_;
  type_ = type;
  SetData(data);  // which may hold samples in one type and none in the other
  // SetData has derived size_ from the bytes at hand, but a tag that was not read yet must keep
  // the size announced for it.
  size_ = size;
}

bool BVICCTag::IsCompatible() const {
  return IsICCTagTypeAllowed(type_, signature_);
}

BVICCTag::Samples BVICCTag::FindSamples(const BVArray<u8>& data) const {
  return {};
}

BVArray<u8> BVICCTag::GetData() const {
  if (samples_.start == samples_.end || GetByteOrder() == kBigEndian) return data_;
  BVArray<u8> data = data_;
  SwapBytes16Array(reinterpret_cast<u16*>(data.GetBuffer() + samples_.start),
                   (samples_.end - samples_.start) / 2);
  return data;
}

void BVICCTag::SetData(const BVArray<u8>& data) {
  // FindSamples must see the bytes as they are in a file, so it is asked before the swap.
  const Samples samples = FindSamples(data);
  data_ = data;
  samples_ = samples;
  size_ = static_cast<u32>(data.GetCount()) + 8;
  if (samples.start != samples.end && GetByteOrder() != kBigEndian) {
    SwapBytes16Array(reinterpret_cast<u16*>(data_.GetBuffer() + samples.start),
                     (samples.end - samples.start) / 2);
  }
}

void BVICCTag::SetTextData(const BVString& text) {
  // The closing zero is stored too: "abc" takes 4 bytes and makes size_ 12.
  SetData(BVArray<u8>(reinterpret_cast<const u8*>(text.CStr()), text.GetLength() + 1));
}

void BVICCTag::ShareData(const BVICCTag& other) {
  // Stored bytes and their sample range may be taken over as they are only within one class, as
  // FindSamples differs between classes. Otherwise the data pass in file order, and after the
  // type, which FindSamples may depend on.
  if (std::strcmp(ClassName(), other.ClassName()) == 0) {
    type_ = other.type_;
    data_ = other.data_;
    samples_ = other.samples_;
    size_ = other.size_;
  } else {
    SetTypeSignature(other.type_);
    SetData(other.GetData());
  }
}

bool BVICCTag::IsSameData(const BVICCTag& other) const {
  if (type_ != other.type_ || size_ != other.size_) return false;
  // With equal ranges both sides are in the same byte order and can be compared without a swap.
  // The signatures play no part in the result.
  const bool isKeptAlike =
      samples_.start == other.samples_.start && samples_.end == other.samples_.end;
  const BVArray<u8> own = isKeptAlike ? data_ : GetData();
  const BVArray<u8> others = isKeptAlike ? other.data_ : other.GetData();
  const u8 *a = own.GetData(), *b = others.GetData();
  return own.GetCount() == others.GetCount() &&
         (a == b || std::memcmp(a, b, static_cast<u32>(own.GetCount())) == 0);
}

void BVICCTag::Read(BVStream* stream) {
  u8 head[8];
  BVStream::ReadBytes(stream, sizeof head, head, true);
  // A size_ of 20 leaves 12 bytes. Below 8 the loop does not run and the contents become empty.
  const i64 size = i64{size_} - 8;
  if (size > INT32_MAX) BVRaise(BVError::FormatErr, "BVICCProfile", __LINE__, "a tag is too big");
  BVArray<u8> data;
  for (i32 count = 0; count < size;) {
    // The total goes 1, 2, 4, 8 MiB and so on up to the size, so past the first block the array is
    // at most twice as large as what has arrived. The sum is an i64 because doubling can exceed an
    // i32.
    const i64 wanted = count + i64{count > kFirstBytes ? count : kFirstBytes};
    data.SetSizeUninitialized(static_cast<i32>(wanted < size ? wanted : size));
    const i32 step = data.GetCount() - count;
    BVStream::ReadBytes(stream, static_cast<u32>(step), data.GetBuffer() + count, true);
    count += step;
  }
  // Set before SetData, because FindSamples may go by the type.
  type_ = ReadU32(head);
  SetData(data);
}

void BVICCTag::Write(BVStream* stream) const {
  if (size_ != static_cast<u32>(data_.GetCount()) + 8) {
    BVRaise(BVError::MissingICCTagData, "BVICCProfile", __LINE__,
            "the data of a tag were not read");
  }
  BVStream::WriteUInt32(stream, type_);
  BVStream::WriteUInt32(stream, 0);
  const BVArray<u8> data = GetData();
  BVStream::WriteBytes(stream, data.GetData(), static_cast<u32>(data.GetCount()));
  const u8 padding[4] = {};
  BVStream::WriteBytes(stream, padding, GetPaddedSize() - size_);
}

void BVICCTag::Dump(BVXStream& text) const {}
void BVICCTag::SetText(const BVString& text) {}
BVString BVICCTag::GetSummary() const {
  return BVString();
}

BVPtr<BVICCTag> CreateICCTag(u32 type, u32 signature) {
  // The signature decides here whatever the type, since these matrices are stored as 'sf32', a
  // type that says only how the numbers are written.
  if (signature == FourCC("chad")) return BVNew<BVChromaticAdaptationTag>(signature);
  BVPtr<BVICCTag> tag;
  switch (type) {
    case FourCC("text"):
      return BVNew<BVICCTextTag>(signature);
    case FourCC("csed"):
      tag = BVNew<BVCSEDTag>(signature);
      break;
    case FourCC("desc"):
      return BVNew<BVICCDescriptionTag>(signature);
    case FourCC("mluc"):
      return BVNew<BVICCMLUCTag>(signature);
    case FourCC("XYZ "):
    case 0x17A505B8:  // in old profiles, "Corbis RGB" among them
      return BVNew<BVICCXYZTag>(signature);
    case FourCC("chad"):
      return BVNew<BVChromaticAdaptationTag>(signature);
    case FourCC("clrt"):
      return BVNew<BVColorantTableTag>(signature);
    case FourCC("data"):
      return BVNew<BVDataTag>(signature);
    case FourCC("curv"):
    case 0x9478EE00:  // likewise
      return BVNew<BVICCCurveTag>(signature);
    case FourCC("para"):
      return BVNew<BVICCParametricCurveTag>(signature);
    case FourCC("mft1"):
    case FourCC("mft2"):
      return BVNew<BVICCLutTag>(signature, type);
    case FourCC("mAB "):
    case FourCC("mBA "):
      return BVNew<BVICC4LutTag>(signature, type);
    case FourCC("psid"):
      return BVNew<BVICCSequenceIdentifierTag>(signature);
    case FourCC("ncl2"):
      return BVNew<BVNamedColor2TypeTag>(signature);
    case FourCC("vcgt"):
      return BVNew<BVICCGammaTag>(signature);
    default:
      // A plain tag keeps the type and the bytes as they are, so contents that no class here
      // interprets can still be written back.
      return BVNew<BVICCTag>(signature, type);
  }
  tag->SetTypeSignature(type);
  return tag;
}

bool IsICCTagTypeAllowed(u32 type, u32 signature) {
  if (signature == 0 || type == 0) return false;
  for (const AllowedTypes& row : kAllowedTypes) {
    if (HasCode(row.signatures, signature)) {
      // 'cprt' takes 'mluc' or 'text', while 'vcgt', in the row without types, takes only 'vcgt'.
      return row.types ? HasCode(row.types, type) : type == signature;
    }
  }
  return true;
}
