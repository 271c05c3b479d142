// The block in which a link table stands in files. Numbers are little-endian, as the arrays are in
// memory.
#include <cstring>
#include <utility>

#include "base/io/Stream.h"
#include "color/table/LinkGeneric.h"

static_assert(GetByteOrder() == kLittleEndian);

namespace {

constexpr char kBegin[] = "BNGL", kEnd[] = "ENGL";

u32 ReadNumber(BVStream* stream) {
  return BVStream::ReadUInt32(stream, true, kLittleEndian);
}

void WriteNumber(BVStream* stream, i64 number) {
  BVStream::WriteUInt32(stream, static_cast<u32>(number), kLittleEndian);
}

void CheckMark(BVStream* stream, const char* mark, i32 line) {
  char found[4];
  BVStream::ReadBytes(stream, sizeof found, found, true);
  if (std::memcmp(found, mark, sizeof found) != 0) {
    BVRaise(BVError::FormatErr, "BVLinkGeneric", line);
  }
}

void CheckNumber(BVStream* stream, i64 expected, i32 line) {
  if (ReadNumber(stream) != expected) BVRaise(BVError::FormatErr, "BVLinkGeneric", line);
}

template <class T>
void ReadArray(BVStream* stream, BVArray<T>& array, i32 padding = 0) {
  const i64 count = array.GetCount() - padding;
  BVStream::ReadBytes(stream, static_cast<u64>(count) * sizeof(T), array.GetBuffer(), true);
}

template <class T>
void WriteArray(BVStream* stream, const BVArray<T>& array, i32 padding = 0) {
  const i64 count = array.GetCount() - padding;
  BVStream::WriteBytes(stream, array.GetData(), static_cast<u64>(count) * sizeof(T));
}

i64 GetRemaining(BVStream* stream) {
  if (!stream->CanSeek()) return INT64_MAX;
  const i64 here = static_cast<i64>(stream->Tell());
  stream->Seek(0, BVStream::kFromEnd);
  const i64 end = static_cast<i64>(stream->Tell());
  stream->Seek(here, BVStream::kFromStart);
  return end - here;
}

}  // namespace

void BVLinkGeneric::Load(BVStream* stream) {
  CheckMark(stream, kBegin, __LINE__);
  const u32 points = ReadNumber(stream), inputs = ReadNumber(stream), outputs = ReadNumber(stream);
  if (inputs < 1 || inputs > BVLinkTable::kMaxInputs || outputs < 1 ||
      outputs > BVLinkTable::kMaxOutputs) {
    BVRaise(BVError::ArgErr, "BVLinkGeneric", __LINE__);
  }
  if (points < BVLinkTable::kMinGridPoints || points > BVLinkTable::kMaxGridPoints) {
    BVRaise(BVError::FormatErr, "BVLinkGeneric", __LINE__);
  }
  const i32 inputCount = static_cast<i32>(inputs), outputCount = static_cast<i32>(outputs);
  const i64 samples = BVLinkTable::CountSamples(inputCount, outputCount, points);
  if (samples > GetRemaining(stream) / 2) BVRaise(BVError::FormatErr, "BVLinkGeneric", __LINE__);

  BVLinkTable table;
  table.SetSizes(inputCount, outputCount, points);
  table.inputCurvesActive = ReadNumber(stream) != 0;
  table.outputCurvesActive = ReadNumber(stream) != 0;
  CheckNumber(stream, BVLinkTable::kCurveLength, __LINE__);
  ReadArray(stream, table.inputCurves);
  ReadArray(stream, table.inputTables8);
  CheckNumber(stream, BVLinkTable::kCurveLength, __LINE__);
  ReadArray(stream, table.outputCurves);
  ReadArray(stream, table.outputTables8);
  CheckNumber(stream, samples * 2, __LINE__);
  ReadArray(stream, table.nodes, BVLinkTable::kPadding);
  CheckMark(stream, kEnd, __LINE__);
  table.FindPlainCurves();

  data_ = std::move(table);
  filled_.RemoveAll();
  filledCount_ = data_.nodeCount;
}

void BVLinkGeneric::Save(BVStream* stream) {
  if (data_.inputs < 1) BVRaise(BVError::PtrInvalid, "BVLinkGeneric", __LINE__);
  FillWordCLut();
  BVStream::WriteBytes(stream, kBegin, 4);
  WriteNumber(stream, data_.gridPoints);
  WriteNumber(stream, data_.inputs);
  WriteNumber(stream, data_.outputs);
  WriteNumber(stream, data_.inputCurvesActive);
  WriteNumber(stream, data_.outputCurvesActive);
  WriteNumber(stream, BVLinkTable::kCurveLength);
  WriteArray(stream, data_.inputCurves);
  WriteArray(stream, data_.inputTables8);
  WriteNumber(stream, BVLinkTable::kCurveLength);
  WriteArray(stream, data_.outputCurves);
  WriteArray(stream, data_.outputTables8);
  WriteNumber(stream, i64{data_.nodeCount} * data_.outputs * 2);
  WriteArray(stream, data_.nodes, BVLinkTable::kPadding);
  BVStream::WriteBytes(stream, kEnd, 4);
}
