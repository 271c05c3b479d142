// For tests: the tables of a profile in the form of version 4, with the same colours.
#pragma once

#include <algorithm>

#include "icc/profile/ICCProfile.h"
#include "icc/tag/ICC4LutTag.h"
#include "icc/tag/ICCLutTag.h"

// Appends the low bytes of the value, the highest of them first: 0x1234 in 2 bytes becomes 0x12,
// 0x34.
inline void AddNumber(BVArray<u8>& data, u32 value, i32 bytes) {
  for (i32 i = bytes - 1; i >= 0; --i) data.Add(static_cast<u8>(value >> 8 * i));
}

// Curves, a grid and curves; the Lab of version 4 has its white at 0xFFFF, as that of 8 bits, where
// older tables of 16 bits have it at 0xFF00.
inline BVPtr<BVICC4LutTag> NewVersion4Table(const BVICCLutTag& table, bool fromDevice) {
  const BVICCLutTag::Shape shape = table.GetShape();
  const bool isWide = table.GetTypeSignature() == FourCC("mft2");
  // Takes the older white to the new one: 0xFF00 * 65535 / 65280 is 0xFFFF. The side that is not
  // the device's is taken to be Lab.
  const double legacy = isWide ? 65535.0 / 65280 : 1;
  const auto getSample = [&](BVICCLutTag::Table part, i64 i) -> u32 {
    const void* const samples = table.GetTable(part);
    return isWide ? static_cast<const u16*>(samples)[i] : static_cast<const u8*>(samples)[i] * 257u;
  };
  constexpr i32 kEntries = 4096;
  // Each curve takes 12 + 2 * 4096 = 8204 bytes, a multiple of 4, so the next part starts aligned
  // without padding. An odd kEntries would break that.
  const auto addCurves = [&](BVArray<u8>& data, BVICCLutTag::Table side, i32 channels, i32 entries,
                             bool isLab) {
    for (i32 channel = 0; channel < channels; ++channel) {
      AddNumber(data, FourCC("curv"), 4);
      AddNumber(data, 0, 4);
      AddNumber(data, kEntries, 4);
      for (i32 i = 0; i < kEntries; ++i) {
        double x = i / (kEntries - 1.0);
        // An input of 1 has to meet the older white: with 256 entries it reads at 255 * 65280 /
        // 65535, about 254.008.
        if (isLab && !fromDevice) x /= legacy;
        const double place = x * (entries - 1);
        // At the last entry low stays one before it and the fraction becomes 1, so nothing behind
        // the curve is read. This needs two entries or more.
        const i32 low = std::min(static_cast<i32>(place), entries - 2);
        const double from = getSample(side, channel * entries + low);
        double y = from + (place - low) * (getSample(side, channel * entries + low + 1) - from);
        if (isLab && fromDevice) y *= legacy;
        // Scaled values can pass 65535; without the limit their two low bytes would wrap round to
        // small numbers.
        AddNumber(data, static_cast<u32>(std::min(y + 0.5, 65535.0)), 2);
      }
    }
  };
  BVArray<u8> data(24);
  data[0] = static_cast<u8>(shape.inputs);
  data[1] = static_cast<u8>(shape.outputs);
  const auto setPlace = [&data](i32 at) {
    // Places count from the start of the tag, 8 bytes before this data. Each call records the
    // current end, so it has to come right before its part is added.
    const u32 place = static_cast<u32>(data.GetCount()) + 8;
    for (i32 i = 0; i < 4; ++i) data[at + i] = static_cast<u8>(place >> (24 - 8 * i));
  };
  constexpr i32 kB = 4, kGrid = 16, kA = 20;
  // The A curves stand on the device side and the B curves on the Lab side, so the direction
  // decides which of them are the input curves.
  setPlace(fromDevice ? kA : kB);
  addCurves(data, BVICCLutTag::kInputCurves, shape.inputs, shape.inputEntries, !fromDevice);
  setPlace(fromDevice ? kB : kA);
  addCurves(data, BVICCLutTag::kOutputCurves, shape.outputs, shape.outputEntries, fromDevice);
  setPlace(kGrid);
  for (i32 i = 0; i < 16; ++i) data.Add(static_cast<u8>(i < shape.inputs ? shape.gridSize : 0));
  AddNumber(data, 2u << 24, 4);
  // Copied unscaled, since the curves on the Lab side already convert between the two whites.
  for (i64 i = 0; i < shape.GetGridPointCount() * shape.outputs; ++i) {
    AddNumber(data, getSample(BVICCLutTag::kGrid, i), 2);
  }
  const BVPtr<BVICC4LutTag> tag =
      BVNew<BVICC4LutTag>(table.GetSignature(), fromDevice ? FourCC("mAB ") : FourCC("mBA "));
  tag->SetData(data);
  return tag;
}

inline void UseVersion4Tables(BVICCProfile& profile) {
  for (u32 i = 0; i < 3; ++i) {
    for (const bool fromDevice : {true, false}) {
      const u32 signature = (fromDevice ? FourCC("A2B0") : FourCC("B2A0")) + i;
      const auto* table = BVCast<BVICCLutTag>(profile.FindTag(signature));
      // The new tag has the signature of the old one and is complete before AddTag is called, so
      // the table is no longer needed by then.
      if (table) profile.AddTag(NewVersion4Table(*table, fromDevice));
    }
  }
}
