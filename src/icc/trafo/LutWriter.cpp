#include "icc/trafo/LutWriter.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "color/space/Colors.h"
#include "math/linear/Numeric.h"
#include "math/trafo/Trafo.h"

namespace {

constexpr char kSource[] = "BVICCProfile";
constexpr double kLegacyL = 65535.0 / 65280;  // profiles have L = 100 at 0xFF00 of 16 bits
constexpr double k8BitAB = 256.0 / 255;       // and 255 steps of a and b where we have 256

// The samples of one entry or point, each `step` behind the other.
class Samples {
 public:
  Samples(const BVICCLutTag& tag, const void* table, i64 first, i64 step)
      : is8Bit_(tag.GetBytesPerSample() == 1),
        table_(const_cast<void*>(table)),
        at_(first),
        step_(step) {}

  BVVector Read(i32 count) const {
    BVVector values(count, BVColors::GetNormColorType(count));
    for (i32 i = 0; i < count; ++i) {
      const i64 place = at_ + i * step_;
      values[i] = is8Bit_ ? static_cast<const u8*>(table_)[place] / 255.0
                          : static_cast<const u16*>(table_)[place] / 65535.0;
    }
    return values;
  }
  void Write(const double* values, i32 count) {
    for (i32 i = 0; i < count; ++i) {
      const i64 place = at_ + i * step_;
      if (is8Bit_) {
        static_cast<u8*>(table_)[place] = DoubleToUInt8(values[i], 0, 1);
      } else {
        static_cast<u16*>(table_)[place] = DoubleToUInt16(values[i], 0, 1);
      }
    }
  }

 private:
  bool is8Bit_;
  void* table_;
  i64 at_, step_;
};

void CheckIndex(i64 index, i64 count, i32 line) {
  if (index < 0 || index >= count) BVRaise(BVError::IndexError, kSource, line);
}

void CheckCount(const BVVector& values, i32 count, i32 line) {
  if (values.GetDim() != count) BVRaise(BVError::DimMismatch, kSource, line);
}

// Channel 0 runs backwards, or L or a and b are stretched. Tables from Lab to Lab stay as they are.
void AdaptToProfile(BVVector& values, bool is8Bit, u32 type, u32 otherType, bool isInput) {
  if (type == kColorGray) values[0] = 1 - values[0];
  if (type != kColorLab || otherType == kColorLab) return;
  // Towards our values for an input, towards those of the profile for an output.
  if (is8Bit) {
    const double factor = isInput ? 1 / k8BitAB : k8BitAB;
    values[1] *= factor;
    values[2] *= factor;
  } else {
    values[0] *= isInput ? kLegacyL : 1 / kLegacyL;
  }
}

}  // namespace

void SetLutShape(BVICCLutTag& tag, const BVICCLutTag::Shape& shape) {
  const auto isWithin = [](i32 value, i32 low, i32 high) { return value >= low && value <= high; };
  i64 points = 1;
  for (i32 i = 0; i < shape.inputs && points < INT32_MAX; ++i) points *= shape.gridSize;
  const i64 size =
      tag.GetBytesPerSample() * (points * shape.outputs + i64{shape.inputs} * shape.inputEntries +
                                 i64{shape.outputs} * shape.outputEntries);
  if (!isWithin(shape.inputs, 1, 15) || !isWithin(shape.outputs, 1, 15) ||
      !isWithin(shape.gridSize, 2, 255) || !isWithin(shape.inputEntries, 2, 4096) ||
      !isWithin(shape.outputEntries, 2, 4096) || size > INT32_MAX - 64) {
    BVRaise(BVError::OutOfRange, kSource, __LINE__, "No profile can hold such a table");
  }
  tag.SetShape(shape);
}

void WriteLutInput(BVICCLutTag& tag, BVTrafo* curves, u32 inputType, u32 outputType) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  for (i32 i = 0; i < shape.inputEntries; ++i) {
    BVVector values(shape.inputs, BVColors::GetNormColorType(shape.inputs));
    values.Fill(i / (shape.inputEntries - 1.0));
    AdaptToProfile(values, tag.GetBytesPerSample() == 1, inputType, outputType, true);
    WriteLutInputEntry(tag, i, curves ? curves->Apply(values) : values);
  }
}

void WriteLutOutput(BVICCLutTag& tag, BVTrafo* curves, u32 inputType, u32 outputType) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  for (i32 i = 0; i < shape.outputEntries; ++i) {
    BVVector values(shape.outputs, BVColors::GetNormColorType(shape.outputs));
    values.Fill(i / (shape.outputEntries - 1.0));
    if (curves) values = curves->Apply(values);
    CheckCount(values, shape.outputs, __LINE__);
    AdaptToProfile(values, tag.GetBytesPerSample() == 1, outputType, inputType, false);
    WriteLutOutputEntry(tag, i, values);
  }
}

namespace {

// Where some points of a grid lie: a column for each.
template <class GetPoint>
BVMatrix MakeGridPlaces(const BVICCLutTag::Shape& shape, i32 count, GetPoint getPoint) {
  BVMatrix places(shape.inputs, count, BVColors::GetNormColorType(shape.inputs));
  double* place = places.GetBuffer();
  for (i32 i = 0; i < count; ++i) {
    i64 rest = getPoint(i);
    for (i32 input = shape.inputs - 1; input >= 0; --input, rest /= shape.gridSize) {
      place[i64{input} * count + i] =
          static_cast<double>(rest % shape.gridSize) / (shape.gridSize - 1);
    }
  }
  return places;
}

}  // namespace

void WriteLutGridPoints(BVICCLutTag& tag, BVTrafo& trafo, const BVArray<i32>& points) {
  const i32 count = points.GetCount();
  if (count < 1) return;
  const auto getPoint = [&points](i32 i) { return i64{points.GetAt(i)}; };
  const BVMatrix results = trafo.ApplyColumns(MakeGridPlaces(tag.GetShape(), count, getPoint));
  for (i32 i = 0; i < count; ++i) WriteLutNode(tag, points.GetAt(i), results.GetColumn(i));
}

void WriteLutGrid(BVICCLutTag& tag, BVTrafo& trafo, BVProgress* progress) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  const i64 points = shape.GetGridPointCount();
  void* table = tag.EditTable(BVICCLutTag::kGrid);
  // In pieces, so that the colours of large tables never stand in memory all at once.
  constexpr i64 kPiece = 1 << 16;
  for (i64 first = 0; first < points; first += kPiece) {
    const i32 count = static_cast<i32>(std::min(kPiece, points - first));
    const BVMatrix colors = MakeGridPlaces(shape, count, [first](i32 i) { return first + i; });
    BVSubProgress part(progress, static_cast<double>(first) / points,
                       static_cast<double>(first + count) / points);
    const BVMatrix results = trafo.ApplyMatrix(colors, progress ? &part : nullptr);
    if (results.GetRows() != shape.outputs) BVRaise(BVError::DimMismatch, kSource, __LINE__);
    for (i32 output = 0; output < shape.outputs; ++output) {
      Samples(tag, table, first * shape.outputs + output, shape.outputs)
          .Write(results.GetData() + i64{output} * count, count);
    }
  }
  if (progress) progress->SetProgress(1);
}

void InitLut(BVICCLutTag& tag, u32 inputType, u32 outputType) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  WriteLutInput(tag, nullptr, inputType, outputType);
  WriteLutOutput(tag, nullptr, inputType, outputType);
  for (i32 point = 0; point < shape.GetGridPointCount(); ++point) {
    BVVector place(shape.inputs);
    for (i32 i = shape.inputs - 1, rest = point; i >= 0; --i, rest /= shape.gridSize) {
      place[i] = rest % shape.gridSize / (shape.gridSize - 1.0);
    }
    place.SetDim(shape.outputs);
    WriteLutNode(tag, point, place);
  }
  BVMatrix identity(3, 3);
  identity.SetIdentity();
  tag.SetMatrix(identity);
}

BVVector ReadLutInputEntry(const BVICCLutTag& tag, i32 index) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  CheckIndex(index, shape.inputEntries, __LINE__);
  return Samples(tag, tag.GetTable(BVICCLutTag::kInputCurves), index, shape.inputEntries)
      .Read(shape.inputs);
}

void WriteLutInputEntry(BVICCLutTag& tag, i32 index, const BVVector& values) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  CheckCount(values, shape.inputs, __LINE__);
  CheckIndex(index, shape.inputEntries, __LINE__);
  Samples(tag, tag.EditTable(BVICCLutTag::kInputCurves), index, shape.inputEntries)
      .Write(values.GetData(), shape.inputs);
}

void WriteLutOutputEntry(BVICCLutTag& tag, i32 index, const BVVector& values) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  CheckCount(values, shape.outputs, __LINE__);
  CheckIndex(index, shape.outputEntries, __LINE__);
  Samples(tag, tag.EditTable(BVICCLutTag::kOutputCurves), index, shape.outputEntries)
      .Write(values.GetData(), shape.outputs);
}

BVVector ReadLutNode(const BVICCLutTag& tag, i32 point) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  CheckIndex(point, shape.GetGridPointCount(), __LINE__);
  return Samples(tag, tag.GetTable(BVICCLutTag::kGrid), i64{point} * shape.outputs, 1)
      .Read(shape.outputs);
}

void WriteLutNode(BVICCLutTag& tag, i32 point, const BVVector& values) {
  const BVICCLutTag::Shape shape = tag.GetShape();
  CheckCount(values, shape.outputs, __LINE__);
  CheckIndex(point, shape.GetGridPointCount(), __LINE__);
  Samples(tag, tag.EditTable(BVICCLutTag::kGrid), i64{point} * shape.outputs, 1)
      .Write(values.GetData(), shape.outputs);
}
