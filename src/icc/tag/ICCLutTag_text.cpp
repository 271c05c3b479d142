// Tables as text, and text as tables.
#include "base/core/Numbers.h"
#include "base/io/XStream.h"
#include "icc/tag/ICCLutTag.h"
#include "icc/tag/NumberLines.h"

namespace {

// The order matters twice: the numbers index kKeys, and the first five also index the list of
// fields in SetText. kNone doubles as the count of keys.
enum Key {
  kInputs,
  kOutputs,
  kInputEntries,
  kOutputEntries,
  kGridSize,
  kMatrix,
  kInputSection,
  kGridSection,
  kOutputSection,
  kNone
};
constexpr const char* kKeys[] = {
    "Input channels:", "Output channels:", "Input curve length:", "Output curve length:",
    "Grid size:",      "Matrix:",          "InputCurves:",        "LUT:",
    "OutputCurves:"};

i32 GetSample(const void* table, i32 bytesPerSample, i64 index) {
  return bytesPerSample == 1 ? static_cast<const u8*>(table)[index]
                             : static_cast<const u16*>(table)[index];
}

// Values out of range move to the nearest limit: 300 becomes 255 in 'mft1', and -5 becomes 0.
void SetSample(void* table, i32 bytesPerSample, i64 index, i64 value) {
  const i64 highest = bytesPerSample == 1 ? 0xFF : 0xFFFF;
  if (value < 0) value = 0;
  if (value > highest) value = highest;
  if (bytesPerSample == 1) {
    static_cast<u8*>(table)[index] = static_cast<u8>(value);
  } else {
    static_cast<u16*>(table)[index] = static_cast<u16>(value);
  }
}

void DumpCurves(BVXStream& text, const void* table, i32 bytesPerSample, i32 channels, i32 entries) {
  BVNumberLines lines(&text);
  for (i32 entry = 0; entry < entries; ++entry) {
    lines.Add(entry);
    for (i32 channel = 0; channel < channels; ++channel) {
      lines.Add(GetSample(table, bytesPerSample, i64{channel} * entries + entry));
    }
    lines.EndLine();
  }
  lines.Flush();
}

// Walks through a text line by line, without copies.
class Lines {
 public:
  // Only pointers into the text are kept, so the string must outlive this object and stay
  // unchanged.
  explicit Lines(const BVString& text)
      : next_(text.CStr()), end_(text.CStr() + text.GetLength()), begin_(next_), stop_(next_) {}

  bool Next() {
    if (next_ >= end_) return false;
    begin_ = stop_ = next_;
    while (stop_ < end_ && *stop_ != '\n' && *stop_ != '\r') ++stop_;
    next_ = stop_ + 1;
    return true;
  }

  Key FindKey() const {
    // Lines of numbers are the rule, and hold no key.
    const char* at = begin_;
    while (at < stop_ && static_cast<u8>(*at) < 'A') ++at;
    // Digits, blanks, signs and points come before 'A' in ASCII, so the copy that Find needs is
    // made only for lines with a letter or some other later character.
    if (at == stop_) return kNone;
    const BVString line(begin_, static_cast<i32>(stop_ - begin_));
    for (i32 key = 0; key < kNone; ++key) {
      if (line.Find(kKeys[key], 0, true) >= 0) return static_cast<Key>(key);
    }
    return kNone;
  }

  // All whole numbers up to the first thing that is none; -1 when there are more than `most`.
  i32 ReadIntegers(i64* numbers, i32 most) const {
    i32 count = 0;
    for (const char* at = begin_; SkipBlanks(at);) {
      const char* end = at;
      const i64 number = ScanInt64(at, &end);
      if (end == at) return count;
      // Tested before the store, so `numbers` never receives more than `most` elements.
      if (count == most) return -1;
      numbers[count++] = number;
      at = end;
    }
    return count;
  }

  // The last three numbers of the line, in their order; false when there are fewer.
  bool ReadLastThree(double* numbers) const {
    i32 count = 0;
    for (const char* at = begin_; SkipBlanks(at);) {
      const char* end = at;
      const double number = ScanDouble(at, &end);
      if (end == at) {  // a word
        while (at < stop_ && !IsBlank(*at)) ++at;
        continue;
      }
      // A window of three moves along the line. With fewer numbers the last one still ends up in
      // numbers[2], which is where SetText looks for a size: "Grid size: 9" leaves 9 there
      // although the result is false.
      numbers[0] = numbers[1];
      numbers[1] = numbers[2];
      numbers[2] = number;
      ++count;
      at = end;
    }
    return count >= 3;
  }

 private:
  static bool IsBlank(char character) { return character == ' ' || character == '\t'; }
  bool SkipBlanks(const char*& at) const {
    while (at < stop_ && IsBlank(*at)) ++at;
    return at < stop_;
  }

  const char* next_;
  const char* end_;
  const char* begin_;
  const char* stop_;
};

// The line with the key and the two behind it, as far as they hold numbers.
void ReadMatrix(Lines& lines, BVMatrix& matrix) {
  double values[3] = {};
  for (i32 row = 0; row < 3; ++row) {
    if (!lines.ReadLastThree(values)) return;
    for (i32 col = 0; col < 3; ++col) matrix.At(row, col) = values[col];
    // There is no step after the third row, since the loop in SetText moves on by itself. When
    // reading ends early, the rows not reached keep their values.
    if (row < 2 && !lines.Next()) return;
  }
}

// A line of a table: its number, for the grid also the positions, then the samples. Other lines are
// passed over.
void ReadSamples(const Lines& lines, Key section, const BVICCLutTag::Shape& shape,
                 BVICCLutTag& tag) {
  // The longest line belongs to a grid with 16 inputs and 16 outputs: 1 + 16 + 16 = 33 numbers.
  constexpr i32 kMostNumbers = 40;
  i64 numbers[kMostNumbers];
  const bool isGrid = section == kGridSection, isInput = section == kInputSection;
  const i32 channels = isInput ? shape.inputs : shape.outputs;
  const i32 first = isGrid ? 1 + shape.inputs : 1;
  // A line counts only with exactly the expected quantity of numbers. In a grid with 3 inputs and
  // 4 outputs these are 1 + 3 + 4 = 8, with samples from numbers[4] on. The positions are not
  // looked at; the leading number alone says where the samples go.
  if (lines.ReadIntegers(numbers, kMostNumbers) != first + channels) return;
  const i64 entries = isGrid    ? shape.GetGridPointCount()
                      : isInput ? shape.inputEntries
                                : shape.outputEntries;
  const i64 entry = numbers[0];
  if (entry < 0 || entry >= entries) BVRaise(BVError::IndexError, "BVICCProfile", __LINE__);
  void* table = tag.EditTable(isGrid    ? BVICCLutTag::kGrid
                              : isInput ? BVICCLutTag::kInputCurves
                                        : BVICCLutTag::kOutputCurves);
  for (i32 i = 0; i < channels; ++i) {
    SetSample(table, tag.GetBytesPerSample(), isGrid ? entry * channels + i : i * entries + entry,
              numbers[first + i]);
  }
}

}  // namespace

void BVICCLutTag::Dump(BVXStream& text) const {
  const Shape shape = GetShape();
  const bool hasTables = shape.inputs > 0;
  text.Printf("Input channels:     \t%d\n", shape.inputs);
  text.Printf("Output channels:    \t%d\n", shape.outputs);
  text.Printf("Input curve length: \t%d\n", shape.inputEntries);
  text.Printf("Output curve length:\t%d\n", shape.outputEntries);
  text.Printf("Grid size:          \t%d\n", shape.gridSize);
  const BVMatrix matrix = hasTables ? GetMatrix() : BVMatrix(3, 3);
  for (i32 row = 0; row < 3; ++row) {
    text.Printf("%s\t%.4f %.4f %.4f\n",
                row ? "                    " : "Matrix:             ", matrix.Get(row, 0),
                matrix.Get(row, 1), matrix.Get(row, 2));
  }

  const i32 width = GetBytesPerSample();
  text.WriteString("\nInputCurves:\n");
  if (hasTables) {
    DumpCurves(text, GetTable(kInputCurves), width, shape.inputs, shape.inputEntries);
  }
  text.WriteString("\nLUT:\n");
  if (hasTables) {
    const void* table = GetTable(kGrid);
    // Runs in step with `point`, hence the Next at the end of each pass. With 3 inputs and a grid
    // size of 9, point 10 = 1 * 9 + 1 is at 0 1 1.
    BVGridCounter counter(BVArray<i32>(shape.inputs, shape.gridSize));
    BVNumberLines lines(&text);
    for (i64 point = 0, count = shape.GetGridPointCount(); point < count; ++point) {
      lines.Add(point);
      for (const i32 position : counter.GetPositions()) lines.Add(position);
      for (i32 i = 0; i < shape.outputs; ++i) {
        lines.Add(GetSample(table, width, point * shape.outputs + i));
      }
      lines.EndLine();
      counter.Next();
    }
    lines.Flush();
  }
  text.WriteString("\nOutputCurves:\n");
  if (hasTables) {
    DumpCurves(text, GetTable(kOutputCurves), width, shape.outputs, shape.outputEntries);
  }
}

// Sizes are first collected in `shape` and take effect at the next section heading; without such a
// heading the tag keeps its old shape.
void BVICCLutTag::SetText(const BVString& text) {
  Shape shape = GetShape();
  BVMatrix matrix(3, 3);
  matrix.SetIdentity();
  if (HasData()) matrix = GetMatrix();
  Key section = kNone;
  for (Lines lines(text); lines.Next();) {
    const Key key = lines.FindKey();
    switch (key) {
      case kInputs:
      case kOutputs:
      case kInputEntries:
      case kOutputEntries:
      case kGridSize: {
        i32* const fields[] = {&shape.inputs, &shape.outputs, &shape.inputEntries,
                               &shape.outputEntries, &shape.gridSize};
        double values[3] = {};
        lines.ReadLastThree(values);
        // The range is tested before the cast, and a value outside it leaves the field as it was.
        // A line without any number gives 0.
        if (values[2] >= 0 && values[2] <= 0xFFFF) *fields[key] = static_cast<i32>(values[2]);
        section = kNone;
        break;
      }
      case kMatrix:
        ReadMatrix(lines, matrix);
        // Without data there is nowhere to put the matrix yet, so it waits in the local variable
        // until a section heading has the tables made.
        if (HasData()) SetMatrix(matrix);
        section = kNone;
        break;
      case kInputSection:
      case kGridSection:
      case kOutputSection:
        // Tables that already have the right shape are kept, so a text may list just the samples
        // that are to change. New tables come with an identity matrix, which is why the matrix is
        // set again after SetShape.
        if (!(shape == GetShape())) {
          SetShape(shape);
          SetMatrix(matrix);
          // In 'mft1' SetShape makes the curve lengths 256 whatever was asked. If the shape were
          // not read back, a text that says 100 would differ at each heading and wipe the tables
          // filled before it.
          shape = GetShape();
        }
        section = key;
        break;
      case kNone:
        if (section != kNone) ReadSamples(lines, section, shape, *this);
        break;
    }
  }
}

BVString BVICCLutTag::GetSummary() const {
  const Shape shape = GetShape();
  // These are curve lengths and the grid points along one input, not numbers of channels or of all
  // grid points.
  return BVString::Format("Input: %d, Output: %d, LUT: %d points", shape.inputEntries,
                          shape.outputEntries, shape.gridSize);
}
