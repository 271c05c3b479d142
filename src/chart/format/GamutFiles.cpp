#include "chart/format/GamutFiles.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/core/Numbers.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// The groups of columns that a CSC file may have. Of device colours, and of the others, the last
// complete group counts.
struct Group {
  u32 type;
  const char* names;  // as they are written
  i32 count;
};
constexpr Group kGroups[] = {{kColorCMYK, "Cyan;Magenta;Yellow;Black", 4},
                             {kColorRGB, "red;green;blue", 3},
                             {kColorXYZ, "X;Y;Z", 3},
                             {kColorLab, "L;a;b", 3}};

struct Columns {
  u32 type = 0;
  BVArray<i32> positions;
};

class CSCReader {
 public:
  void ReadLine(const BVString& line) {
    if (device_.type || cie_.type) {
      AddColor(line);
    } else if (line.GetLength() > 1 && line.GetAt(0) == '%') {
      ReadNames(line);
    }
  }
  // Lines with too few values are remarks, but for a last one that breaks off.
  BVColorPair Finish(bool hasLineEnd) const {
    if (wasShort_ && !hasLineEnd) {
      BVRaise(BVError::FormatErr, "GamutFiles", __LINE__, "The text ends within its last colour");
    }
    BVColorPair result = {MakeMatrix(device_), MakeMatrix(cie_)};
    BVMatrix& device = result.device;
    // Data that never use black come from an RGB device.
    if (device.GetType() == kColorCMYK && !device.IsEmpty() && device.GetRow(3).GetMax() <= 0.01) {
      device.RemoveRow(3);
      device.SetType(kColorRGB);
      device -= 100;
      device /= 100;
      device *= -255;
    }
    return result;
  }

 private:
  void ReadNames(const BVString& line) {
    const BVArray<BVString> words = line.ReplaceChar(';', ' ').SplitAt(' ');
    for (const Group& group : kGroups) {
      Columns columns = {group.type, {}};
      for (const BVString& name : BVString(group.names).SplitAt(';')) {
        for (i32 i = 1; i < words.GetCount(); ++i) {
          if (words.GetAt(i).CompareNoCase(name) != 0) continue;
          columns.positions.Add(i - 1);
          break;
        }
      }
      if (columns.positions.GetCount() != group.count) continue;
      for (const i32 position : columns.positions) needed_ = std::max(needed_, position + 1);
      (BVColors::IsDeviceType(group.type) ? device_ : cie_) = columns;
    }
  }
  void AddColor(const BVString& line) {
    BVVector values;
    values.FromText(line.ReplaceChar(';', ' ').ReplaceChar(',', '.'));
    wasShort_ = values.GetDim() > 0 && values.GetDim() < needed_;
    for (i32 i = 0; i < values.GetDim(); ++i) {
      if (std::isfinite(values.Get(i))) continue;
      BVRaise(BVError::FormatErr, "GamutFiles", __LINE__, "A colour has a value without end");
    }
    if (values.GetDim() >= needed_) colors_.Add(values);
  }
  BVMatrix MakeMatrix(const Columns& columns) const {
    if (!columns.type) return BVMatrix();
    BVMatrix data(columns.positions.GetCount(), colors_.GetCount(), columns.type);
    for (i32 color = 0; color < colors_.GetCount(); ++color) {
      for (i32 row = 0; row < data.GetRows(); ++row) {
        data.UncheckedAt(row, color) = colors_.GetAt(color).Get(columns.positions.GetAt(row));
      }
    }
    return data;
  }

  Columns device_, cie_;
  i32 needed_ = 0;  // numbers on a line
  bool wasShort_ = false;
  BVArray<BVVector> colors_;
};

// Device colours are written as CMYK, spectra as Lab.
BVMatrix PrepareForCSC(const BVMatrix& data) {
  const u32 type = data.GetType();
  if (type == kColorRGB) {
    BVMatrix inks(4, data.GetCols(), kColorCMYK);
    for (i32 i = 0; i < data.GetCols(); ++i) {
      for (i32 row = 0; row < 3; ++row) inks.At(row, i) = 100 - data.Get(row, i) / 255 * 100;
    }
    return inks;
  }
  if (BVColors::IsSpectralOrDensityType(type)) return ConvertColors(kColorLab, data);
  return data;
}

}  // namespace

bool IsCSCText(const BVString& text) {
  for (const Group& group : kGroups) {
    const i32 position = text.Find(group.names, 0, true);
    if (position >= 0 && position < 100) return true;
  }
  return false;
}

BVColorPair ReadCSC(const BVString& text) {
  CSCReader reader;
  for (i32 start = 0; start < text.GetLength();) {
    i32 end = start;
    while (end < text.GetLength() && text.GetAt(end) != '\n' && text.GetAt(end) != '\r') ++end;
    reader.ReadLine(text.Mid(start, end - start));
    start = end + 1;
  }
  const i32 length = text.GetLength();
  return reader.Finish(length > 0 && text.GetAt(length - 1) < ' ');
}

BVString WriteCSC(const BVMatrix& first, const BVMatrix& second) {
  BVMatrix tables[] = {PrepareForCSC(first), PrepareForCSC(second)};
  if (!BVColors::IsDeviceType(tables[0].GetType()) && BVColors::IsDeviceType(tables[1].GetType())) {
    std::swap(tables[0], tables[1]);
  }
  BVString text = "% CSC gammut file\n% Version: 2\n\n% ", names;
  BVArray<BVMatrix> written;
  for (const BVMatrix& table : tables) {
    if (table.IsEmpty()) continue;
    const Group* group = nullptr;
    for (const Group& known : kGroups) {
      if (known.type == table.GetType()) group = &known;
    }
    if (!group || (!written.IsEmpty() && written.GetAt(0).GetCols() != table.GetCols())) {
      BVRaise(BVError::WrongDataType, "GamutFiles", __LINE__, "CSC files cannot hold such colours");
    }
    if (!names.IsEmpty()) names += ';';
    names += group->names;
    written.Add(table);
  }
  text += names + "\n";
  for (i32 i = 0; !written.IsEmpty() && i < written.GetAt(0).GetCols(); ++i) {
    char separator = '\0';
    for (const BVMatrix& table : written) {
      for (i32 row = 0; row < table.GetRows(); ++row) {
        text += separator;
        text += BVString::Format("%.2f", table.Get(row, i));
        separator = ';';
      }
    }
    text += '\n';
  }
  return text;
}

namespace {

class PSNParser {
 public:
  explicit PSNParser(const BVString& text) : text_(text) {}

  BVColorPair Parse() {
    while (true) {
      const BVString word = text_.NextToken(position_);
      if (word.IsEmpty()) break;
      if (word == "numPatches") {
        patches_ = text_.NextToken(position_).ToInt();
      } else if (word == "PatchesColorspace") {
        type_ = static_cast<u32>(text_.NextToken(position_).ToInt64());
        channels_ = BVColors::GetChannelCount(type_);
      } else if (word.Find("Patches") == 0) {
        text_.NextToken(position_);
        if (patches_ < 1 || channels_ < 1) Fail(__LINE__, "A patch before its colour type");
        if (result_.device.IsEmpty()) result_.device = NewTable(channels_, patches_, type_);
        ReadColors(result_.device, count_++, 1);
      } else if (word == "numAcquiredPatches") {
        const i32 measured = text_.NextToken(position_).ToInt();
        if (measured < 1) continue;
        if (!type_) Fail(__LINE__, "Measured colours before the colour type");
        result_.cie = NewTable(3, measured, kColorLab);
        ReadColors(result_.cie, 0, measured);
      }
    }
    BVMatrix& device = result_.device;
    if (BVColors::IsInkType(type_)) {
      device /= 255;
      device *= 100;
    }
    return result_;
  }

 private:
  [[noreturn]] static void Fail(i32 line, const char* what) {
    BVRaise(BVError::FormatErr, "GamutFiles", line, what);
  }
  // Each value takes a character and a blank at least, so that a table cannot be larger than what
  // is there to fill it.
  BVMatrix NewTable(i32 rows, i32 cols, u32 type) const {
    if (i64{2} * rows * cols > text_.GetLength()) Fail(__LINE__, "More patches than values");
    return BVMatrix(rows, cols, type);
  }
  void ReadColors(BVMatrix& table, i32 first, i32 count) {
    for (i32 i = first; i < first + count; ++i) {
      for (i32 row = 0; row < table.GetRows(); ++row) {
        table.At(row, i) = text_.NextToken(position_).ToDouble();
      }
    }
  }

  const BVString& text_;
  i32 position_ = 0;
  i32 patches_ = 0, channels_ = 0, count_ = 0;
  u32 type_ = 0;
  BVColorPair result_;
};

}  // namespace

BVColorPair ReadPSN(const BVString& text) {
  return PSNParser(text).Parse();
}
