/*
 * Fills, checks and converts a ramp of 3 * 256 values of 16 bits, and exchanges it with a display.
 * The index of the display becomes a name through MonitorMgr, and the functions in displays work
 * with that name. Formulas and transforms calculate on a scale from 0 to 255, store the ramp and
 * then check its contrast. The contents of a tag are checked before the first value is stored, so
 * that malformed ones leave the ramp alone.
 */
#include "icc/display/Gamma.h"

#include <cmath>

#include "base/core/Error.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/ColorTypes.h"
#include "icc/display/MonitorMgr.h"
#include "icc/tag/TagData.h"
#include "math/linear/Numeric.h"

namespace {

constexpr char kSource[] = "Gamma";

// A table has its type, then as u16 its channels, their values and the bytes of a value. What
// follows the values is written since the first programs did so.
constexpr i32 kTable = 10;
// 10 + 1536 + 21 = 1567 bytes. Reading asks for no more than the 1546 up to the last value.
constexpr i32 kTableSize = kTable + 2 * displays::kRampSize + 21;
// The type and three numbers for each of three channels, 4 bytes each: 4 + 3 * 3 * 4 = 40.
constexpr i32 kFormulaSize = 40;
enum VcgtType : u32 { kTableType = 0, kFormulaType = 1 };

void Need(bool condition, i32 line) {
  if (!condition) BVRaise(BVError::FormatErr, kSource, line);
}

}  // namespace

BVGamma::BVGamma() {
  // Without a transform each grey stays what it is, so entry i becomes i * 257.
  SetFromTrafo(nullptr);
}

bool BVGamma::IsAvailable() const {
  const BVErrorProbe quiet;
  try {
    // Works on an object of its own, so the ramp held here stays untouched. What is written is
    // what was just read, so the display looks the same afterwards. An index that MonitorMgr does
    // not know also ends as false.
    BVGamma gamma;
    gamma.SetDisplayIndex(displayIndex_);
    gamma.ReadFromDisplay();
    gamma.WriteToDisplay();
    return true;
  } catch (const BVError&) {
    return false;
  }
}

void BVGamma::ReadFromDisplay() {
  const BVString name = MonitorMgr::GetInstance().GetMonitorName(displayIndex_);
  if (!displays::HasRamp(name)) BVRaise(BVError::VideocardHasNoGammaTable, kSource, 765);
  // A failed read leaves ramp_ as it was, because ReadRamp copies its values at the very end.
  if (displays::ReadRamp(name, ramp_) != 0) {
    BVRaise(BVError::VideocardHasNoGammaTable, kSource, 768);
  }
}

void BVGamma::WriteToDisplay() const {
  const BVString name = MonitorMgr::GetInstance().GetMonitorName(displayIndex_);
  if (!displays::HasRamp(name)) BVRaise(BVError::VideocardHasNoGammaTable, kSource, 821);
  // An unknown display, one that is read-only and a failed write all end as this one error.
  if (displays::WriteRamp(name, ramp_) != 0) BVRaise(BVError::InvalidGammaTable, kSource, 829);
}

void BVGamma::CheckIndex(i32 channel, i32 index, i32 line) const {
  if (channel < 0 || channel > 2 || index < 0 || index >= kSize) {
    BVRaise(BVError::IndexError, kSource, line);
  }
}

u16 BVGamma::GetValue(i32 channel, i32 index) const {
  CheckIndex(channel, index, 845);
  return ramp_[channel * kSize + index];
}

void BVGamma::SetValue(i32 channel, i32 index, u16 value) {
  CheckIndex(channel, index, 853);
  ramp_[channel * kSize + index] = value;
}

BVVector BVGamma::GetChannelCurve(i32 channel) const {
  // Index 0 is in range for each channel, so this checks the channel alone.
  CheckIndex(channel, 0, 845);
  BVVector curve(kSize);
  for (i32 i = 0; i < kSize; ++i) curve[i] = ramp_[channel * kSize + i] / 65535.0;
  return curve;
}

void BVGamma::CheckContrast() const {
  i32 contrast = 0;
  for (i32 channel = 0; channel < 3; ++channel) {
    // Sums white minus black over the channels, at most 3 * 65535 = 196605. One channel may be
    // flat, or even fall, if the others make up for it.
    contrast += ramp_[channel * kSize + kSize - 1] - ramp_[channel * kSize];
  }
  if (contrast < 1000) BVRaise(BVError::InvalidGammaTable, kSource, 85);
}

void BVGamma::SetFromFormula(const BVVector& minimum, const BVVector& maximum,
                             const BVVector& gamma) {
  for (i32 channel = 0; channel < 3; ++channel) {
    for (i32 i = 0; i < kSize; ++i) {
      const double power = std::pow(i / (kSize - 1.0), gamma.Get(channel));
      // With a gamma above 0, entry 0 gets the minimum and entry 255 the maximum. From 3 to 250
      // the ramp runs from 3 * 257 = 771 to 64250.
      const double value = maximum.Get(channel) * power + minimum.Get(channel) * (1 - power);
      ramp_[channel * kSize + i] = DoubleToUInt16(value, 0, 255);
    }
  }
  // Checked after storing, which is why a ramp that is refused stays in place.
  CheckContrast();
}

void BVGamma::SetFromTrafo(BVTrafo* trafo) {
  for (i32 i = 0; i < kSize; ++i) {
    BVVector color(3, kColorRGB, i, i, i);
    // The result is read as RGB from 0 to 255, so the transform has to end in that space.
    if (trafo) color = trafo->Apply(color);
    for (i32 channel = 0; channel < 3; ++channel) {
      ramp_[channel * kSize + i] = DoubleToUInt16(color.Get(channel), 0, 255);
    }
  }
  CheckContrast();
}

BVArray<u8> BVGamma::GetVcgtData() const {
  BVArray<u8> data(kTableSize);
  u8* bytes = data.GetBuffer();
  // The type in the first four bytes is not written: it is kTableType, which is 0, and relies on
  // the array starting with zeros, as do the last 21 bytes.
  WriteU16(bytes + 4, 3);
  WriteU16(bytes + 6, kSize);
  WriteU16(bytes + 8, 2);
  for (i32 i = 0; i < displays::kRampSize; ++i) {
    WriteU16(bytes + kTable + 2 * i, ramp_[i]);
  }
  return data;
}

void BVGamma::SetFromVcgt(const BVArray<u8>& data) {
  const i32 length = data.GetCount();
  if (length == 0) BVRaise(BVError::ArgErr, kSource, 894);
  Need(length >= 12, 896);
  const u8* bytes = data.GetData();
  const u32 type = ReadU32(bytes);
  Need(type == kTableType || type == kFormulaType, 903);
  if (type == kFormulaType) {
    Need(length >= kFormulaSize, 950);
    BVVector gamma(3), minimum(3), maximum(3);
    for (i32 channel = 0; channel < 3; ++channel) {
      const auto read = [&](i32 index) {
        // The numbers of a channel stand together, 12 bytes apart from the next channel: the
        // maximum of blue is at 4 + 24 + 8 = 36 and ends with byte 39.
        const u32 number = ReadU32(bytes + 4 + 12 * channel + 4 * index);
        return Fixed16_16ToDouble(static_cast<i32>(number));
      };
      gamma[channel] = read(0);
      // The tag counts from 0 to 1, SetFromFormula from 0 to 255.
      minimum[channel] = 255 * read(1);
      maximum[channel] = 255 * read(2);
      // Entry 0 raises 0 to this power, which has no finite result for a negative gamma.
      Need(gamma[channel] > 0, __LINE__);
    }
    return SetFromFormula(minimum, maximum, gamma);
  }
  Need(ReadU16(bytes + 4) == 3, 917);
  Need(ReadU16(bytes + 6) == kSize, 919);
  const i32 valueSize = ReadU16(bytes + 8);
  Need(valueSize == 1 || valueSize == 2, 942);
  // 10 + 768 = 778 bytes for values of one byte, 10 + 1536 = 1546 for two. Longer data is
  // accepted, such as that of GetVcgtData.
  Need(length >= kTable + valueSize * displays::kRampSize, valueSize == 1 ? 924 : 934);
  for (i32 i = 0; i < displays::kRampSize; ++i) {
    // Times 257 takes 255 to exactly 65535; a shift by 8 bits would stop at 65280.
    ramp_[i] = valueSize == 1 ? static_cast<u16>(bytes[kTable + i] * 257)
                              : ReadU16(bytes + kTable + 2 * i);
  }
}

BVPtr<BVColorLinearization> NewLinearizationFromGamma(const BVGamma* gamma) {
  if (!gamma) return nullptr;
  BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorRGB);
  for (i32 i = 0; i < 3; ++i) curves->GetCurve(i).SetValues(gamma->GetChannelCurve(i));
  return curves;
}
