#include "icc/profile/ICCProfile.h"

#include <algorithm>

#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "color/space/ColorTrafo.h"
#include "icc/tag/ICCDataTags.h"
#include "icc/tag/ICCNumberTags.h"
#include "icc/tag/ICCTextTags.h"
#include "math/linear/Numeric.h"

namespace {

BVPtr<BVICCTag> NewLocalText(u32 signature, const BVString& text, u32 language) {
  const BVPtr<BVICCMLUCTag> tag = BVNew<BVICCMLUCTag>(signature);
  tag->SetLocalText(text, language);
  return tag;
}

constexpr u64 kMaxDataTag = INT32_MAX - 64;

BVPtr<BVDataTag> NewDataTag(u32 signature, const BVBuffer& bytes) {
  constexpr u32 kBinary = 1;
  if (bytes.GetSize() > kMaxDataTag) BVRaise(BVError::OutOfRange, "BVICCProfile", __LINE__);
  BVArray<u8> data;
  data.SetSizeUninitialized(4 + static_cast<i32>(bytes.GetSize()));
  WriteU32(data.GetBuffer(), kBinary);
  std::copy_n(bytes.GetData(), bytes.GetSize(), data.GetBuffer() + 4);
  BVPtr<BVDataTag> tag = BVNew<BVDataTag>(signature);
  tag->SetData(data);
  return tag;
}

}  // namespace

void BVICCProfile::SetTextTag(u32 signature, const BVString& text) {
  const BVPtr<BVICCTextTag> tag = BVNew<BVICCTextTag>(signature);
  tag->SetTextData(text);
  AddTag(tag);
}

void BVICCProfile::SetDescription(const BVString& text, u32 language) {
  AddTag(NewLocalText(FourCC("desc"), text, language));
}

void BVICCProfile::SetCopyright(const BVString& text, u32 language) {
  AddTag(NewLocalText(FourCC("cprt"), text, language));
}

void BVICCProfile::SetXYZTag(u32 signature, const BVVector& color) {
  const BVPtr<BVICCXYZTag> tag = BVNew<BVICCXYZTag>(signature);
  tag->SetXYZ(ConvertColor(kColorXYZ, color) * 0.01);
  AddTag(tag);
}

void BVICCProfile::SetCurveTag(u32 signature, const BVVector& values) {
  const i32 count = std::max(values.GetDim(), 0);
  BVArray<u8> data(4 + 2 * count);
  WriteU32(data.GetBuffer(), static_cast<u32>(count));
  u8* to = data.GetBuffer() + 4;
  for (const double value : values) {
    WriteU16(to,
             count == 1 ? static_cast<u16>(DoubleToFixed8_8(value)) : DoubleToUInt16(value, 0, 1));
    to += 2;
  }
  const BVPtr<BVICCCurveTag> tag = BVNew<BVICCCurveTag>(signature);
  tag->SetData(data);
  AddTag(tag);
}

void BVICCProfile::SetDataTagFromFile(u32 signature, const BVFileSpec& file) {
  BVBuffer bytes;
  ReadAll(BVNew<BVFile>(file, BVFile::kRead).GetOrNull(), bytes, kMaxDataTag);
  AddTag(NewDataTag(signature, bytes));
}

void BVICCProfile::SetDataTagFromProfile(u32 signature, const BVICCProfile& profile) {
  BVBuffer bytes;
  BVNew<BVICCProfile>(profile)->Write(&bytes);
  AddTag(NewDataTag(signature, bytes));
}
