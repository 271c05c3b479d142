/*
 * Turns the bytes of tags that hold a few numbers into colours, matrices and vectors, and for
 * colours and the adaptation matrix also back. Getters check that enough bytes are stored before
 * they read them; setters build a whole new array and pass it to SetData. Dump and GetSummary go
 * through the getters and so meet the same errors. Without data, colours and the matrix have a
 * default, while curves raise an error.
 */
#include "icc/tag/ICCNumberTags.h"

#include "base/io/XStream.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/tag/TagData.h"

u32 ToS15Fixed16(double value) {
  // Written as a negation so that NaN, which fails every such comparison, is caught here too:
  // casting it to an integer would be undefined.
  if (!(value >= -32768)) return 0x80000000;
  if (value > 32767) return 0x7FFFFFFF;
  return static_cast<u32>(static_cast<i32>(value * 65536 + 0.5));
}

BVVector BVICCXYZTag::GetXYZ() const {
  BVVector color(3, kColorXYZ);
  if (!HasData()) return color;
  const BVTagData data(GetStored());
  data.Need(0, 12, 1529);
  for (i32 i = 0; i < 3; ++i) color[i] = FromS15Fixed16(data.GetU32(static_cast<u32>(4 * i)));
  return color;
}

void BVICCXYZTag::SetXYZ(const BVVector& color) {
  const BVVector xyz = ConvertColor(kColorXYZ, color);
  BVArray<u8> data(12);
  for (i32 i = 0; i < 3; ++i) WriteU32(data.GetBuffer() + 4 * i, ToS15Fixed16(xyz[i]));
  SetData(data);
}

void BVICCXYZTag::Dump(BVXStream& text) const {
  text.WriteString(GetXYZ().ToText());
}

void BVICCXYZTag::SetText(const BVString& text) {
  BVVector color;
  color.FromText(text);
  // The numbers count as XYZ whatever type the colour had before, so SetXYZ does not convert them
  // from another one.
  color.SetType(kColorXYZ);
  SetXYZ(color);
}

BVString BVICCXYZTag::GetSummary() const {
  BVVector color = GetXYZ();
  // White is 1 in the file and shown as 100, so 0.9642 appears as 96.42. 'lumi' holds an absolute
  // luminance and is shown as stored.
  if (GetSignature() != FourCC("lumi")) color *= 100;
  return "XYZ = " + BVColors::ColorToString(color);
}

BVMatrix BVChromaticAdaptationTag::GetMatrix() const {
  BVMatrix matrix(3, 3);
  matrix.SetIdentity();
  if (!HasData()) return matrix;
  const BVTagData data(GetStored());
  data.Need(0, 36, __LINE__);
  for (u32 i = 0; i < 9; ++i) matrix.GetBuffer()[i] = FromS15Fixed16(data.GetU32(4 * i));
  return matrix;
}

void BVChromaticAdaptationTag::SetMatrix(const BVMatrix& matrix) {
  if (matrix.GetRows() != 3 || matrix.GetCols() != 3) {
    BVRaise(BVError::DimMismatch, "BVICCProfile", __LINE__);
  }
  BVArray<u8> data(36);
  for (i32 i = 0; i < 9; ++i) {
    WriteU32(data.GetBuffer() + 4 * i, ToS15Fixed16(matrix.GetData()[i]));
  }
  SetData(data);
}

void BVChromaticAdaptationTag::Dump(BVXStream& text) const {
  text.WriteString(GetMatrix().WriteText());
}

BVVector BVICCCurveTag::GetCurve(double min, double max) const {
  if (!HasData()) BVRaise(BVError::MissingICCTagData, "BVICCProfile", 1612);
  const BVTagData data(GetStored());
  data.Need(0, 4, 1614);
  // In 64 bits 2 * count cannot wrap. In 32 bits a count of 0x80000000 would double to 0 and pass
  // the check below.
  const u64 count = data.GetU32(0);
  data.Need(4, 2 * count, 1621);
  BVVector curve(static_cast<i32>(count));
  const u8* from = data.Get(4, 2 * count);
  if (count == 1) {
    // Some linear profiles say 0 for "no gamma".
    const u32 gamma = ReadU16(from);
    // A lone entry is an 8.8 number: 0x0233 = 563 gives 563 / 256 = 2.199.
    curve[0] = gamma ? gamma / 256.0 : 1;
  } else {
    double* to = curve.GetBuffer();
    for (u64 i = 0; i < count; ++i) {
      // 0 becomes `min` and 65535 becomes `max`.
      to[i] = ReadU16(from + 2 * i) / 65535.0 * (max - min) + min;
    }
  }
  return curve;
}

void BVICCCurveTag::Dump(BVXStream& text) const {
  const BVVector curve = GetCurve();
  for (i32 i = 0; i < curve.GetDim(); ++i) text.Printf("%d\t%.5f\n", i, curve[i]);
}

i32 BVICCParametricCurveTag::GetParameterCount(i32 functionType) {
  constexpr i32 kCounts[] = {1, 3, 4, 5, 7};
  // Tested before the table is indexed, since GetParameters passes on a number straight from the
  // file.
  if (functionType < 0 || functionType > 4) BVRaise(BVError::ArgErr, "BVICCProfile", 1685);
  return kCounts[functionType];
}

BVVector BVICCParametricCurveTag::GetParameters(i32& functionType) const {
  if (!HasData()) BVRaise(BVError::MissingICCTagData, "BVICCProfile", 1721);
  const BVTagData data(GetStored());
  data.Need(0, 4, 1723);
  functionType = data.GetU16(0);
  const i32 count = GetParameterCount(functionType);
  // The parameters follow the u16 function type and two bytes that are passed over. Type 3 has
  // five of them, so bytes 4 to 23 must exist.
  data.Need(4, 4 * static_cast<u32>(count), 1733);
  BVVector parameters(count);
  for (i32 i = 0; i < count; ++i) {
    parameters[i] = FromS15Fixed16(data.GetU32(4 + 4 * static_cast<u32>(i)));
  }
  return parameters;
}

void BVICCParametricCurveTag::Dump(BVXStream& text) const {
  i32 functionType = 0;
  const BVVector parameters = GetParameters(functionType);
  text.Printf("Function type: %d\n", functionType);
  BVString line = "Parameters:";
  for (const double value : parameters) line += BVString::Format(" %f", value);
  text.WriteString(line + "\n");
}
