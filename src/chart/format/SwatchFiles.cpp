#include "chart/format/SwatchFiles.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/core/Debug.h"
#include "base/io/NewFile.h"
#include "base/io/ReadAll.h"
#include "chart/format/ChartFormats.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/PhotoShopColor.h"

namespace {

constexpr u64 kMaxSwatchFile = u64{1} << 28;

[[noreturn]] void RaiseFormat(i32 line, const char* what) {
  BVRaise(BVError::FormatErr, "SwatchFiles", line, what);
}

BVMatrix MakeMatrix(const BVArray<BVVector>& colors) {
  u32 type = colors.GetAt(0).GetType();
  for (const BVVector& color : colors) {
    if (color.GetType() != type) type = kColorLab;
  }
  BVMatrix data(BVColors::GetChannelCount(type), colors.GetCount(), type);
  for (i32 i = 0; i < colors.GetCount(); ++i) {
    const BVVector& color = colors.GetAt(i);
    data.SetColumn(i, color.GetType() == type ? color : ConvertColor(type, color));
  }
  return data;
}

void SetColors(BVColorChart& chart, const BVArray<BVVector>& colors, u32 mode) {
  const BVMatrix data = MakeMatrix(colors);
  chart.SetData(data, mode);
  const bool isChanged = std::any_of(colors.begin(), colors.end(), [&](const BVVector& color) {
    return color.GetType() != data.GetType();
  });
  if (isChanged) chart.SetSource(BVNew<BVSwatchColors>(colors));
}

// The colours to write: those that a swatch file had, as long as the chart still shows the same.
BVArray<BVVector> GetSwatches(const BVColorChart& chart, const BVMatrix& data) {
  const auto* const source = BVCast<BVSwatchColors>(chart.GetSource());
  if (source && MakeMatrix(source->colors) == data) return source->colors;
  BVArray<BVVector> colors;
  colors.Reserve(data.GetCols());
  for (i32 col = 0; col < data.GetCols(); ++col) colors.Add(data.GetColumn(col));
  return colors;
}

// An exchange file is a list of blocks, each with its type, its length and so many bytes.
enum Block : u16 { kColorBlock = 0x0001, kGroupStart = 0xC001, kGroupEnd = 0xC002 };
constexpr u32 kASESignature = FourCC("ASEF");
constexpr u32 kASEVersion = 0x00010000;

// What the files call a colour type, and how their values differ from ours.
struct Model {
  u32 name, type;
  double firstScale, scale;  // of the first channel, and of the others
  double zero = 0;           // what their 0 is
};
constexpr Model kModels[] = {{FourCC("CMYK"), kColorCMYK, 100, 100},
                             {FourCC("RGB "), kColorRGB, 255, 255},
                             {FourCC("LAB "), kColorLab, 100, 1},
                             {FourCC("Gray"), kColorGray, -100, 0, 100}};  // our gray is an ink

const Model* FindModelOfType(u32 type) {
  for (const Model& model : kModels) {
    if (model.type == type) return &model;
  }
  return nullptr;
}

class ASEReader {
 public:
  explicit ASEReader(BVBuffer& file) : file_(file) {}

  void Read() {
    if (ReadU32() != kASESignature) RaiseFormat(__LINE__, "This is no swatch exchange file");
    if (ReadU32() != kASEVersion) RaiseFormat(__LINE__, "Swatches of an unknown version");
    const u32 count = ReadU32();
    for (u32 block = 0; block < count || (count > 0 && IsBlockNext()); ++block) ReadBlock();
    if (colors_.IsEmpty()) BVRaise(BVError::IndexError, "SwatchFiles", __LINE__, "No swatches");
    if (groupCount_ == 0) {
      BVDebug::Printf(BVDebug::kGeneral,
                      "While reading ASE file: Could not find group start marker. Continuing "
                      "anyways, since it only seems to be important if there are more than one "
                      "group.");
    }
  }

  void FillChart(BVColorChart& chart) const {
    const BVArray<i32> order = GetOrder();
    BVArray<BVVector> sorted;
    for (i32 i = 0; i < order.GetCount(); ++i) {
      const i32 from = order.GetAt(i);
      sorted.Add(colors_.GetAt(from));
      chart.SetSampleInfo(BVChartInfo::kSampleName, i, names_.GetAt(from));
      if (groups_.GetAt(from).IsEmpty()) continue;
      chart.SetSampleInfo(BVChartInfo::kSwatchGroup, i, groups_.GetAt(from));
    }
    SetColors(chart, sorted, 0);
    if (GetGroupSize() > 0) chart.GetInfo().SetInfoInt(BVChartInfo::kRowLength, groupCount_);
  }

 private:
  u16 ReadU16() { return BVStream::ReadUInt16(&file_); }
  u32 ReadU32() { return BVStream::ReadUInt32(&file_); }

  // Some writers count the colours, but not the blocks that begin and end their groups.
  bool IsBlockNext() {
    if (file_.GetRemaining() < 2) return false;
    const u16 type = ReadU16();
    file_.Seek(-2, BVStream::kFromHere);
    return type == kColorBlock || type == kGroupStart || type == kGroupEnd;
  }

  void ReadBlock() {
    const u16 type = ReadU16();
    // The end of the last group may lack its length.
    const u32 length = type == kGroupEnd && file_.GetRemaining() == 0 ? 0 : ReadU32();
    if (length > file_.GetRemaining()) {
      RaiseFormat(__LINE__, "A swatch reaches beyond the end of the file");
    }
    end_ = file_.Tell() + length;
    if (type == kGroupStart) {
      group_ = ReadName();
      ++groupCount_;
    } else if (type == kGroupEnd) {
      group_ = BVString();
    } else if (type == kColorBlock) {
      ReadColor();
    }
    file_.Seek(static_cast<i64>(end_), BVStream::kFromStart);
  }

  void NeedInBlock(u64 size) {
    if (file_.Tell() + size > end_) RaiseFormat(__LINE__, "A swatch is too short for its contents");
  }

  BVString ReadName() {
    NeedInBlock(2);
    BVArray<u16> units(ReadU16());
    NeedInBlock(2 * static_cast<u64>(units.GetCount()));
    BVStream::ReadBytes(&file_, 2 * static_cast<u64>(units.GetCount()), units.GetBuffer(), true);
    const i32 end = units.Find(0);
    if (end >= 0) units.SetSize(end);
    BVString name;
    name.FromUnicode(units, kBigEndian);
    return name;
  }

  void ReadColor() {
    const BVString name = ReadName();
    NeedInBlock(4);
    const u32 code = ReadU32();
    Model model = {code, code, 1, 1};
    for (const Model& known : kModels) {
      if (known.name == code) model = known;
    }
    const i32 channels = BVColors::GetChannelCount(model.type);
    if (channels == 0) {
      BVDebug::Printf(BVDebug::kColorCharts, "Swatch of an unknown kind left out: %s", name.CStr());
      return;
    }
    NeedInBlock(4 * static_cast<u64>(channels));
    BVVector color(channels, model.type);
    for (i32 i = 0; i < channels; ++i) {
      const double value = std::bit_cast<float>(ReadU32());
      if (!std::isfinite(value)) RaiseFormat(__LINE__, "A swatch has a value that is no number");
      color[i] = model.zero + value * (i == 0 ? model.firstScale : model.scale);
    }
    colors_.Add(color);
    names_.Add(name);
    groups_.Add(group_);
  }

  i32 GetGroupSize() const { return groupCount_ > 0 ? colors_.GetCount() / groupCount_ : 0; }

  // Groups become the lines of the chart's layout, whose patches are counted across the lines.
  BVArray<i32> GetOrder() const {
    const i32 count = colors_.GetCount(), step = GetGroupSize() > 0 ? GetGroupSize() : count;
    BVArray<i32> order;
    order.Reserve(count);
    for (i32 start = 0; start < step; ++start) {
      for (i32 i = start; i < count; i += step) order.Add(i);
    }
    return order;
  }

  BVBuffer& file_;
  u64 end_ = 0;  // of the block
  BVArray<BVVector> colors_;
  BVArray<BVString> names_, groups_;
  BVString group_;
  i32 groupCount_ = 0;
};

}  // namespace

void ReadASESwatches(BVColorChart& chart, BVBuffer& file) {
  ASEReader reader(file);
  reader.Read();
  reader.FillChart(chart);
}

void WriteASESwatches(const BVColorChart& chart, BVStream* file) {
  BVMatrix data = chart.GetData(kClassCIE);
  if (data.GetType() == 0) data = chart.GetData(kClassDevice);
  if (data.IsEmpty()) BVRaise(BVError::IndexError, "SwatchFiles", __LINE__, "No colours to write");
  // Gray measurements go as Lab, which every program reads.
  if (data.GetType() == kColorGray || !FindModelOfType(data.GetType())) {
    data = ConvertColors(kColorLab, data);
  }
  const BVArray<BVVector> colors = GetSwatches(chart, data);

  BVStream::WriteUInt32(file, kASESignature);
  BVStream::WriteUInt32(file, kASEVersion);
  BVStream::WriteUInt32(file, static_cast<u32>(colors.GetCount()));
  for (i32 col = 0; col < colors.GetCount(); ++col) {
    BVVector color = colors.GetAt(col);
    const Model* model = FindModelOfType(color.GetType());
    if (!model) {
      color = ConvertColor(kColorLab, color);
      model = FindModelOfType(kColorLab);
    }
    BVString name = chart.GetSampleInfo(BVChartInfo::kSampleName, col);
    if (name.IsEmpty()) name = chart.GetSampleInfo(BVChartInfo::kSampleID, col);
    if (name.IsEmpty()) name = BVColors::ColorToString(color);
    BVArray<u16> units = name.ToUTF16(kBigEndian);  // with a 0 at its end
    if (units.GetCount() > 0xFFFF) {
      units.SetSize(0xFFFF);
      units[0xFFFE] = 0;
    }

    const i32 length = 2 + 2 * units.GetCount() + 4 + 4 * color.GetDim() + 2;
    BVStream::WriteUInt16(file, kColorBlock);
    BVStream::WriteUInt32(file, static_cast<u32>(length));
    BVStream::WriteUInt16(file, static_cast<u16>(units.GetCount()));
    BVStream::WriteBytes(file, units.GetData(), 2 * static_cast<u64>(units.GetCount()));
    BVStream::WriteUInt32(file, model->name);
    for (i32 i = 0; i < color.GetDim(); ++i) {
      const double value =
          (color.Get(i) - model->zero) / (i == 0 ? model->firstScale : model->scale);
      BVStream::WriteUInt32(file, std::bit_cast<u32>(static_cast<float>(value)));
    }
    BVStream::WriteUInt16(file, 0);  // a process colour for all documents
  }
}

// A colour-swatch file is a list of colours, and since version 2 the same once more, with names.
namespace {

struct ACOSwatches {
  BVArray<BVVector> colors;
  BVArray<BVString> names;
};

ACOSwatches ReadACOList(BVBuffer& file, u16 version) {
  ACOSwatches swatches;
  const u16 count = BVStream::ReadUInt16(&file);
  for (u16 i = 0; i < count; ++i) {
    PhotoShopColor record;
    record.space = BVStream::ReadUInt16(&file);
    for (u16& value : record.values) value = BVStream::ReadUInt16(&file);
    const BVVector color = ColorFromPhotoShopColor(record);
    BVString name;
    if (version == 2) name = BVStream::ReadUnicodeString(&file, kBigEndian, true);
    if (color.GetDim() == 0) {
      BVDebug::Printf(BVDebug::kColorCharts, "Swatch of an unknown kind left out: %s", name.CStr());
      continue;
    }
    swatches.colors.Add(color);
    swatches.names.Add(name);
  }
  return swatches;
}

}  // namespace

void ReadACOSwatches(BVColorChart& chart, BVBuffer& file) {
  ACOSwatches swatches;
  for (i32 list = 0; list < 2; ++list) {
    const u16 version = BVStream::ReadUInt16(&file, list == 0);
    if (version != 1 && version != 2) {
      if (list == 0) RaiseFormat(__LINE__, "This is no colour-swatch file");
      break;
    }
    const ACOSwatches next = ReadACOList(file, version);
    if (!next.colors.IsEmpty()) swatches = next;
  }
  if (swatches.colors.IsEmpty()) return;
  for (i32 i = 0; i < swatches.names.GetCount(); ++i) {
    const BVString& name = swatches.names.GetAt(i);
    if (!name.IsEmpty()) chart.SetSampleInfo(BVChartInfo::kSampleName, i, name);
  }
  SetColors(chart, swatches.colors, BVColorChart::kReplaceType | BVColorChart::kNameChannels);
}

void WriteACOSwatches(const BVColorChart& chart, BVStream* file) {
  BVMatrix data = chart.GetData(0);
  if (BVColors::IsCIEType(data.GetType())) data = ConvertColors(kColorLab, data);
  if (data.GetCols() > 0xFFFF) {
    BVRaise(BVError::ArgErr, "SwatchFiles", __LINE__, "Too many colours for a colour-swatch file");
  }
  const BVArray<BVVector> colors = GetSwatches(chart, data);
  for (const u16 version : {1, 2}) {
    BVStream::WriteUInt16(file, version);
    BVStream::WriteUInt16(file, static_cast<u16>(colors.GetCount()));
    for (i32 col = 0; col < colors.GetCount(); ++col) {
      const PhotoShopColor color = PhotoShopColorFromColor(colors.GetAt(col));
      BVStream::WriteUInt16(file, color.space);
      for (const u16 value : color.values) BVStream::WriteUInt16(file, value);
      if (version == 1) continue;
      const BVString name =
          chart.GetSampleInfo(BVChartInfo::kSampleName, col, BVString::Format("COLOR_%d", col));
      BVStream::WriteUnicodeString(file, name.Unquote(), true, kBigEndian);
    }
  }
}

namespace {

using Reader = void (*)(BVColorChart& chart, BVBuffer& file);
using Writer = void (*)(const BVColorChart& chart, BVStream* file);

void Load(BVColorChart& chart, const BVFileSpec& file, Reader read) {
  BVBuffer buffer;
  const BVPtr<BVFile> source = BVNew<BVFile>(file, BVFile::kRead);
  ReadAll(source.GetOrNull(), buffer, kMaxSwatchFile);
  buffer.Seek(0, BVStream::kFromStart);
  read(chart, buffer);
}

void Save(const BVColorChart& chart, const BVFileSpec& file, Writer write) {
  const BVPtr<BVNewFile> target = BVNew<BVNewFile>(file);
  write(chart, target.GetOrNull());
  target->Complete();
}

}  // namespace

void LoadChartFromASE(BVColorChart& chart, const BVFileSpec& file) {
  Load(chart, file, ReadASESwatches);
}
void SaveChartAsASE(const BVColorChart& chart, const BVFileSpec& file) {
  Save(chart, file, WriteASESwatches);
}
void LoadChartFromACO(BVColorChart& chart, const BVFileSpec& file) {
  Load(chart, file, ReadACOSwatches);
}
void SaveChartAsACO(const BVColorChart& chart, const BVFileSpec& file) {
  Save(chart, file, WriteACOSwatches);
}
