/*
 * Reads and writes two tags that are tables of fixed-size records: inks, and spot colours. Names
 * go through ReadName and WriteName, colours through ReadColor and WriteColor, which scale 16-bit
 * values between the lowest and highest colour of a space. The ink table is edited in place,
 * record by record, after CheckIndex has passed. The spot colour list is decoded and rebuilt as a
 * whole, and charts and text reach it by way of GetColors and SetColors. Its colour spaces are not
 * part of its data, so SetColorSpaces has to come before either.
 */
#include "icc/tag/ICCColorTags.h"

#include <algorithm>

#include "base/core/ForeignText.h"
#include "base/io/XStream.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/tag/TagData.h"

namespace {

constexpr i32 kNameSize = 32;  // without a 0 when the name fills it

BVString ReadName(const u8* field) {
  const char* const name = reinterpret_cast<const char*>(field);
  return NameToUTF8(BVString(name, static_cast<i32>(strnlen(name, kNameSize))));
}

// Folding to ASCII comes before the cut, so size counts bytes and characters alike and no
// character is split. HoldsName uses the same folding as WriteName, which is what makes its
// comparison hold.
BVString FoldName(const BVString& name, i32 size) {
  return name.UTF8ToLatin1().Latin1ToASCII().Mid(0, size);
}

void WriteName(u8* field, const BVString& name, i32 size) {
  const BVString ascii = FoldName(name, size);
  // Clears what a longer earlier name would leave behind. A name of 32 characters then fills the
  // field without a closing 0, which ReadName allows for.
  std::memset(field, 0, kNameSize);
  std::memcpy(field, ascii.CStr(), static_cast<u32>(ascii.GetLength()));
}

// The dimension of lowest decides how many values are read, so it must fit the room in the record.
BVVector ReadColor(const u8* from, u32 type, const BVVector& lowest, const BVVector& highest) {
  BVVector color(lowest.GetDim(), type);
  BVArray<u16> values(lowest.GetDim());
  u16* value = values.GetBuffer();
  for (i32 i = 0; i < values.GetCount(); ++i) value[i] = ReadU16(from + 2 * i);
  color.FromUInt16(value, lowest, highest);
  return color;
}

void WriteColor(u8* to, const BVVector& color, const BVVector& lowest, const BVVector& highest) {
  BVArray<u16> values(lowest.GetDim());
  color.ToUInt16(values.GetBuffer(), lowest, highest);
  for (const u16 value : values) {
    WriteU16(to, value);
    to += 2;
  }
}

}  // namespace

// The data are a u32 count, and for each ink its name and three u16 for its colour.
namespace {
constexpr i32 kInkSize = kNameSize + 6;
}

BVColorantTableTag::BVColorantTableTag(u32 signature) : BVICCTag(signature, FourCC("clrt")) {
  // Gives a new tag its count field at once, so that it is a valid table of no inks.
  SetCount(0);
}

i32 BVColorantTableTag::GetCount() const {
  if (!HasData()) return 0;
  const BVTagData data(GetStored());
  const u64 count = data.GetU32(0);
  // Makes sure that the data hold the whole table, so an index below the count leads to a record
  // within them. It also bounds the count, which makes the cast to i32 below lossless.
  data.Need(4, kInkSize * count, __LINE__);
  return static_cast<i32>(count);
}

// Callers compute record addresses only after this check. By way of GetCount it also raises for a
// table that is cut short.
void BVColorantTableTag::CheckIndex(i32 index, i32 line) const {
  if (index < 0 || index >= GetCount()) BVRaise(BVError::IndexError, "BVICCProfile", line);
}

BVString BVColorantTableTag::GetName(i32 index) const {
  CheckIndex(index, 982);
  return ReadName(GetStored().GetData() + 4 + kInkSize * index);
}

BVVector BVColorantTableTag::GetColor(i32 index, u32 type) const {
  CheckIndex(index, 1008);
  // A type that is not colorimetric or lacks three channels is replaced by Lab without an error.
  // The stored numbers are only scaled to the range of the type, not converted, so it should be
  // the space they were written in.
  if (!BVColors::IsCIEType(type) || BVColors::GetChannelCount(type) != 3) type = kColorLab;
  return ReadColor(GetStored().GetData() + 4 + kInkSize * index + kNameSize, type,
                   BVColors::GetMinimumColor(type, BVColors::kICC16),
                   BVColors::GetMaximumColor(type, BVColors::kICC16));
}

bool BVColorantTableTag::HoldsName(i32 index, const BVString& name) const {
  return GetName(index) == FoldName(name, kNameSize);
}

i32 BVColorantTableTag::FindName(const BVString& name) const {
  for (i32 i = 0, count = GetCount(); i < count; ++i) {
    // The first of several equal names wins. The name is compared as given, without the folding
    // that HoldsName applies.
    if (GetName(i) == name) return i;
  }
  return -1;
}

void BVColorantTableTag::SetCount(i32 count) {
  if (count < 0) BVRaise(BVError::ArgErr, "BVICCProfile", __LINE__);
  // Computed in 64 bits, so that a huge count is caught by the cast instead of wrapping. Four inks
  // take 4 + 4 * 38 = 156 bytes.
  BVArray<u8> data(CheckedIntCast(4 + i64{kInkSize} * count));
  WriteU32(data.GetBuffer(), static_cast<u32>(count));
  SetData(data);
}

void BVColorantTableTag::SetName(i32 index, const BVString& name) {
  CheckIndex(index, 1028);
  WriteName(EditStored() + 4 + kInkSize * index, name, kNameSize);
}

void BVColorantTableTag::SetColor(i32 index, const BVVector& color) {
  CheckIndex(index, 995);
  const u32 type = color.GetType();
  // The record has room for exactly three values, and WriteColor writes as many as the type has
  // channels, so both numbers must be 3.
  if (color.GetDim() != 3 || BVColors::GetChannelCount(type) != 3) {
    BVRaise(BVError::DimMismatch, "BVICCProfile", __LINE__);
  }
  WriteColor(EditStored() + 4 + kInkSize * index + kNameSize, color,
             BVColors::GetMinimumColor(type, BVColors::kICC16),
             BVColors::GetMaximumColor(type, BVColors::kICC16));
}

void BVColorantTableTag::Dump(BVXStream& text) const {
  const i32 count = GetCount();
  text.Printf("Number of colorants: %d\n", count);
  for (i32 i = 0; i < count; ++i) {
    text.Printf("%d: %s, %s\n", i, GetName(i).CStr(),
                BVColors::ColorToString(GetColor(i, kColorLab)).CStr());
  }
}

BVString BVColorantTableTag::GetSummary() const {
  BVArray<BVString> names;
  for (i32 i = 0, count = GetCount(); i < count; ++i) names.Add(GetName(i));
  return BVString::Join(names, ", ");
}

// The data are a u32 for the vendor, the u32 counts of colours and of device channels, prefix and
// suffix of all names, and for each colour its name, three u16 of the connection space, and a u16
// for each device channel.
namespace {
// These come to 12, 44 and 76, counted from the start of the data.
constexpr i32 kPrefix = 12;
constexpr i32 kSuffix = kPrefix + kNameSize;
constexpr i32 kColors = kSuffix + kNameSize;
}  // namespace

BVNamedColor2TypeTag::BVNamedColor2TypeTag(u32 signature)
    : BVICCTag(signature, FourCC("ncl2")), pcs_(kColorLab) {}

BVPtr<BVICCTag> BVNamedColor2TypeTag::Clone() const {
  BVPtr<BVNamedColor2TypeTag> clone = BVNew<BVNamedColor2TypeTag>(GetSignature());
  // The colour spaces are members, not data, so sharing the data alone would leave the clone with
  // the defaults: no device space, and Lab.
  clone->SetColorSpaces(deviceSpace_, pcs_);
  clone->ShareData(*this);
  return clone;
}

void BVNamedColor2TypeTag::SetColorSpaces(u32 deviceSpace, u32 pcs) {
  if (BVColors::GetChannelCount(pcs) != 3) BVRaise(BVError::ArgErr, "BVICCProfile", 1108);
  deviceSpace_ = deviceSpace;
  pcs_ = pcs;
}

// These lists kept the 16-bit Lab of version 2, where 0xFF00 is a lightness of 100.
BVVector BVNamedColor2TypeTag::GetHighestPCS() const {
  BVVector highest = BVColors::GetMaximumColor(pcs_, BVColors::kICC16);
  // The highest value belongs to 0xFFFF. For 0xFF00 to mean 100 it must be 100 * 65535 / 65280 =
  // 100.390625.
  if (pcs_ == kColorLab) highest[0] = 100 * 1.00390625;
  return highest;
}

BVArray<BVICCNamedColor> BVNamedColor2TypeTag::GetColors() const {
  BVArray<BVICCNamedColor> colors;
  const BVTagData data(GetStored());
  if (!data.Has(0, kColors)) return colors;
  const u64 channels = data.GetU32(8);
  const u64 stride = kNameSize + 6 + 2 * channels;
  const u64 room = (data.GetSize() - kColors) / stride;
  // A count larger than the data can hold is cut down instead of raising. With 4 channels a record
  // has 32 + 6 + 8 = 46 bytes, so 1000 bytes after the head yield at most 21 colours, and the rest
  // is ignored.
  const u64 count = data.GetU32(4) < room ? data.GetU32(4) : room;
  if (count == 0) return colors;

  const BVVector lowestPCS = BVColors::GetMinimumColor(pcs_, BVColors::kICC16);
  const BVVector highestPCS = GetHighestPCS();
  BVVector lowest, highest;
  if (channels > 0) {
    // ReadColor takes its number of values from the device space, while the stride follows the
    // stored channel count. The two must agree, or values would be read from the wrong places.
    if (static_cast<u64>(BVColors::GetChannelCount(deviceSpace_)) != channels) {
      BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__, "device values of another type");
    }
    lowest = BVColors::GetMinimumColor(deviceSpace_, BVColors::kICC16);
    highest = BVColors::GetMaximumColor(deviceSpace_, BVColors::kICC16);
  }
  const BVString prefix = ReadName(data.Get(kPrefix, kNameSize));
  const BVString suffix = ReadName(data.Get(kSuffix, kNameSize));
  colors.SetSize(static_cast<i32>(count));
  BVICCNamedColor* color = colors.GetBuffer();
  const u8* from = data.Get(kColors, count * stride);
  for (u64 i = 0; i < count; ++i, ++color, from += stride) {
    const BVString name = ReadName(from);
    // A colour without a name stays without one, rather than being called by prefix and suffix
    // alone. Otherwise "Spot ", "Red" and " C" become "Spot_Red_C".
    if (!name.IsEmpty()) {
      color->name = (prefix + name + suffix).TrimChars("\" ").ReplaceChar(' ', '_');
    }
    color->pcs = ReadColor(from + kNameSize, pcs_, lowestPCS, highestPCS);
    if (channels > 0) {
      color->device = ReadColor(from + kNameSize + 6, deviceSpace_, lowest, highest);
    }
  }
  return colors;
}

void BVNamedColor2TypeTag::SetColors(const BVArray<BVICCNamedColor>& colors) {
  // The first colour decides the number of device values for the whole list, since there is one
  // channel count and one stride; a colour that differs raises below.
  const i32 channels = colors.IsEmpty() ? 0 : colors[0].device.GetDim();
  const i32 stride = kNameSize + 6 + 2 * channels;
  const BVVector lowestPCS = BVColors::GetMinimumColor(pcs_, BVColors::kICC16);
  const BVVector highestPCS = GetHighestPCS();
  const BVVector lowest = BVColors::GetMinimumColor(deviceSpace_, BVColors::kICC16);
  const BVVector highest = BVColors::GetMaximumColor(deviceSpace_, BVColors::kICC16);
  // Vendor, prefix and suffix are not written and stay as the new array has them. Names from
  // GetColors already include prefix and suffix, so storing these again would double them on the
  // next read.
  BVArray<u8> data(CheckedIntCast(kColors + i64{stride} * colors.GetCount()));
  u8* to = data.GetBuffer();
  WriteU32(to + 4, static_cast<u32>(colors.GetCount()));
  WriteU32(to + 8, static_cast<u32>(channels));
  to += kColors;
  for (const BVICCNamedColor& color : colors) {
    if (color.pcs.GetDim() != 3 || color.device.GetDim() != channels) {
      BVRaise(BVError::DimMismatch, "BVICCProfile", __LINE__);
    }
    // One byte less than the field, so the name is always followed by a 0 here.
    WriteName(to, color.name, kNameSize - 1);
    WriteColor(to + kNameSize, color.pcs, lowestPCS, highestPCS);
    if (channels > 0) WriteColor(to + kNameSize + 6, color.device, lowest, highest);
    to += stride;
  }
  SetData(data);
}

BVColorChart BVNamedColor2TypeTag::GetColorChart() const {
  BVColorChart chart;
  const BVArray<BVICCNamedColor> colors = GetColors();
  if (colors.IsEmpty()) return chart;
  BVMatrix device(colors[0].device.GetDim(), colors.GetCount(), deviceSpace_);
  BVMatrix pcs(3, colors.GetCount(), pcs_);
  for (i32 i = 0; i < colors.GetCount(); ++i) {
    const BVICCNamedColor& color = colors[i];
    // The matrix has no rows when the list has no device values; the chart then gets the
    // connection space only.
    if (!device.IsEmpty()) device.SetColumn(i, color.device);
    pcs.SetColumn(i, color.pcs);
    if (!color.name.IsEmpty()) chart.SetSampleInfo(BVChartInfo::kSampleName, i, color.name);
  }
  if (!device.IsEmpty()) chart.SetData(device, BVColorChart::kReplaceType);
  chart.SetData(pcs, BVColorChart::kReplaceType);
  return chart;
}

void BVNamedColor2TypeTag::SetNamedColors(const BVColorChart& chart) {
  const BVMatrix device = chart.GetData(deviceSpace_ ? deviceSpace_ : u32{kClassDevice});
  const BVMatrix pcs = ConvertColors(pcs_, chart.GetData(kClassCIE));
  // The longer of the two sets decides. With 5 device columns and 3 colorimetric ones, colours 3
  // and 4 get their connection colour by conversion; in the opposite case the missing device
  // values become the minimum of their space.
  BVArray<BVICCNamedColor> colors(std::max(device.GetCols(), pcs.GetCols()));
  BVICCNamedColor* color = colors.GetBuffer();
  for (i32 i = 0; i < colors.GetCount(); ++i, ++color) {
    const BVString id = chart.GetSampleInfo(BVChartInfo::kSampleID, i);
    // The sample's ID stands in for a missing name, and a numbered name for both, so no colour is
    // handed on nameless.
    color->name = chart.GetSampleInfo(BVChartInfo::kSampleName, i, id);
    if (color->name.IsEmpty()) color->name = BVString::Format("Color%d", i);
    if (device.GetRows() > 0) {
      color->device =
          i < device.GetCols() ? device.GetColumn(i) : BVColors::GetMinimumColor(device.GetType());
    }
    // Needs color->device, which therefore has to be filled in first.
    color->pcs = i < pcs.GetCols() ? pcs.GetColumn(i) : ConvertColor(pcs_, color->device);
  }
  SetColors(colors);
}

void BVNamedColor2TypeTag::Dump(BVXStream& text) const {
  text.WriteString(GetColorChart().WriteIT8());
}

// Takes text that can be read as a chart, such as Dump writes, and replaces the whole list.
void BVNamedColor2TypeTag::SetText(const BVString& text) {
  SetNamedColors(BVColorChart(text));
}
