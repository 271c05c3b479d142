/*
 * Reads, builds and edits the bytes of 'mft1' and 'mft2' tables in place. The sizes at the head of
 * the data are the only record of the shape: ReadLayout turns them into byte offsets afresh for
 * each request, and the matrix and table methods go through it before they touch a byte. SetShape
 * builds new data and hands them to SetData in file order, upon which FindSamples tells the base
 * class which bytes are 16-bit samples.
 */
#include "icc/tag/ICCLutTag.h"

#include "icc/tag/ICCNumberTags.h"
#include "icc/tag/TagData.h"

// The data are: inputs, outputs and grid size (a byte each) and a byte of padding; a matrix of nine
// 16.16 numbers; in 'mft2' the u16 counts of input and output entries; then the tables.
namespace {

constexpr i32 kMatrix = 4;
constexpr i32 kTables8 = 40;
constexpr i32 kTables16 = 44;
constexpr i32 kMaxChannels = 16;

struct Layout {
  BVICCLutTag::Shape shape;
  i64 tables[4] = {};  // where the three tables begin, and where the last one ends
};

// For 'mft1' with 3 inputs, 3 outputs and a grid size of 9 there are 729 points, and the offsets
// are 40, 40 + 768 = 808, 808 + 2187 = 2995 and 2995 + 768 = 3763.
Layout GetLayout(const BVICCLutTag::Shape& shape, u32 type) {
  const i64 sampleSize = type == FourCC("mft1") ? 1 : 2;
  const i64 points = shape.GetGridPointCount();
  Layout layout;
  layout.shape = shape;
  layout.tables[0] = sampleSize == 1 ? kTables8 : kTables16;
  layout.tables[1] = layout.tables[0] + sampleSize * shape.inputs * shape.inputEntries;
  layout.tables[2] = layout.tables[1] + sampleSize * shape.outputs * points;
  layout.tables[3] = layout.tables[2] + sampleSize * shape.outputs * shape.outputEntries;
  return layout;
}

bool IsPossible(const BVICCLutTag::Shape& shape) {
  return shape.inputs >= 1 && shape.inputs <= kMaxChannels && shape.outputs >= 1 &&
         shape.outputs <= kMaxChannels && shape.gridSize >= 2 && shape.gridSize <= 255 &&
         shape.GetGridPointCount() <= INT32_MAX;
}

// False when the data are too short for the tables that they announce.
bool ReadLayout(const BVArray<u8>& bytes, u32 type, Layout& layout) {
  const BVTagData data(bytes);
  const bool isWide = type == FourCC("mft2");
  if (!data.Has(0, isWide ? 48 : 44)) return false;
  const u8* head = bytes.GetData();
  BVICCLutTag::Shape shape{head[0], head[1], head[2], 256, 256};
  if (isWide) {
    shape.inputEntries = data.GetU16(40);
    shape.outputEntries = data.GetU16(42);
  }
  if (!IsPossible(shape)) return false;
  layout = GetLayout(shape, type);
  // Bytes beyond the last table are accepted. The count is an i32, so the offsets of an accepted
  // layout fit one too, on which the cast in FindSamples relies.
  return layout.tables[3] <= bytes.GetCount();
}

bool IsLutType(u32 type) {
  return type == FourCC("mft1") || type == FourCC("mft2");
}

Layout NeedLayout(const BVArray<u8>& bytes, u32 type) {
  Layout layout;
  if (!IsLutType(type)) BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__);
  if (!ReadLayout(bytes, type, layout)) {
    BVRaise(BVError::InvalidICCTag, "BVICCProfile", type == FourCC("mft1") ? 1798 : 1812);
  }
  return layout;
}

}  // namespace

i64 BVICCLutTag::Shape::GetGridPointCount() const {
  i64 count = inputs > 0 ? 1 : 0;
  for (i32 i = 0; i < inputs; ++i) {
    // Tested before each product so that the i64 cannot overflow: 16 inputs with a grid size of
    // 255 stop at 255^4 = 4228250625.
    if (count > INT32_MAX) return count;  // more than any tag can hold
    count *= gridSize;
  }
  return count;
}

BVICCLutTag::Shape BVICCLutTag::GetShape() const {
  if (!HasData() || !IsLutType(GetTypeSignature())) return Shape();
  return NeedLayout(GetStored(), GetTypeSignature()).shape;
}

void BVICCLutTag::SetShape(const Shape& shape) {
  if (!IsLutType(GetTypeSignature())) BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__);
  Shape own = shape;
  if (GetBytesPerSample() == 1) own.inputEntries = own.outputEntries = 256;
  if (!IsPossible(own) || own.inputEntries < 0 || own.inputEntries > 0xFFFF ||
      own.outputEntries < 0 || own.outputEntries > 0xFFFF) {
    BVRaise(BVError::ArgErr, "BVICCProfile", __LINE__, "no table can have this shape");
  }
  const i64 size = GetLayout(own, GetTypeSignature()).tables[3];
  BVArray<u8> data(CheckedIntCast(size < 48 ? 48 : size));
  u8* to = data.GetBuffer();
  to[0] = static_cast<u8>(own.inputs);
  to[1] = static_cast<u8>(own.outputs);
  to[2] = static_cast<u8>(own.gridSize);
  // Entries 0, 4 and 8 are the diagonal, and 0x10000 is 1 in 16.16.
  for (i32 i = 0; i < 9; i += 4) WriteU32(to + kMatrix + 4 * i, 0x10000);
  if (GetBytesPerSample() == 2) {
    WriteU16(to + 40, static_cast<u16>(own.inputEntries));
    WriteU16(to + 42, static_cast<u16>(own.outputEntries));
  }
  // The counts must be in place by now, as SetData has FindSamples read them from these bytes.
  SetData(data);
}

BVMatrix BVICCLutTag::GetMatrix() const {
  NeedLayout(GetStored(), GetTypeSignature());
  BVMatrix matrix(3, 3);
  const u8* from = GetStored().GetData() + kMatrix;
  for (i32 i = 0; i < 9; ++i) {
    matrix.GetBuffer()[i] = FromS15Fixed16(ReadU32(from + 4 * i));
  }
  return matrix;
}

void BVICCLutTag::SetMatrix(const BVMatrix& matrix) {
  if (matrix.GetRows() != 3 || matrix.GetCols() != 3) {
    BVRaise(BVError::DimMismatch, "BVICCProfile", __LINE__);
  }
  if (!HasData()) BVRaise(BVError::PtrInvalid, "BVICCProfile", __LINE__);
  NeedLayout(GetStored(), GetTypeSignature());
  // The matrix ends at byte 40, ahead of the samples, so it stays in file order on every machine.
  u8* to = EditStored() + kMatrix;
  for (i32 i = 0; i < 9; ++i) {
    WriteU32(to + 4 * i, ToS15Fixed16(matrix.GetData()[i]));
  }
}

i64 BVICCLutTag::FindTable(Table table) const {
  return NeedLayout(GetStored(), GetTypeSignature()).tables[table];
}

const void* BVICCLutTag::GetTable(Table table) const {
  return GetStored().GetData() + FindTable(table);
}

void* BVICCLutTag::EditTable(Table table) {
  const i64 position = FindTable(table);
  return EditStored() + position;
}

BVICCTag::Samples BVICCLutTag::FindSamples(const BVArray<u8>& data) const {
  Layout layout;
  if (GetTypeSignature() != FourCC("mft2") || !ReadLayout(data, GetTypeSignature(), layout)) {
    return {};
  }
  // The three tables adjoin, so one range covers them. The head with its two u16 counts stays
  // outside and keeps the byte order of the file, so ReadLayout works on the stored bytes as well
  // as on those passed to SetData.
  return {kTables16, static_cast<i32>(layout.tables[3])};
}
