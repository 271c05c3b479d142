/*
 * Decodes the stored bytes of a table tag anew on each request and keeps no parsed copy.
 * GetElementOffset leads to curves, matrix and grid, and 0 marks a part that is missing; since
 * offsets count from 8 bytes before the data, 8 is taken off before bytes are read. ReadGrid does
 * the checking for both users of the grid: GetGrid raises when a declared grid is refused, while
 * FindSamples answers with an empty range.
 */
#include "icc/tag/ICC4LutTag.h"

#include "base/io/XStream.h"
#include "icc/tag/ICCNumberTags.h"
#include "icc/tag/NumberLines.h"
#include "icc/tag/TagData.h"

// The data are: inputs and outputs (a byte each) and two bytes of padding; then the u32 positions
// of B curves, matrix, M curves, grid and A curves, which count from the type, 8 bytes before.
namespace {

constexpr u32 kHeadSize = 24;
constexpr u32 kGridHeadSize = 20;  // 16 grid sizes, the bytes of a sample and padding

// False when there is no grid, or none that the data can hold.
bool ReadGrid(const BVArray<u8>& bytes, BVCLUT& grid) {
  const BVTagData data(bytes);
  if (!data.Has(0, kHeadSize)) return false;
  const i32 inputs = bytes.GetData()[0], outputs = bytes.GetData()[1];
  // Offset 0, a missing grid, wraps to 2^64 - 8 here and so passes the lower bound below; it is
  // left to Has to turn it down.
  const u64 position = u64{data.GetU32(16)} - 8;
  if (inputs < 1 || inputs > 16 || outputs < 1 || position < kHeadSize ||
      !data.Has(position, kGridHeadSize)) {
    return false;
  }
  const u8* head = data.Get(position, kGridHeadSize);
  const i32 width = head[16];
  // Samples of two bytes are later read through a u16 pointer, hence the even position.
  if (width != 1 && (width != 2 || position % 2 != 0)) return false;
  BVArray<i32> sizes(inputs);
  u64 size = static_cast<u32>(width * outputs);
  for (i32 i = 0; i < inputs; ++i) {
    sizes[i] = head[i];
    size *= head[i];
    // Checking after each factor keeps the product within the data's size, so the next factor of
    // at most 255 cannot overflow it. With 3 inputs of 17 points, 4 outputs and 2 bytes it grows
    // 8, 136, 2312, 39304. A grid size of 0 ends here too.
    if (size == 0 || !data.Has(position + kGridHeadSize, size)) return false;
  }
  grid.SetGridSizes(sizes);
  grid.SetChannelCount(outputs);
  grid.SetBytesPerSample(width);
  grid.SetData(const_cast<u8*>(head + kGridHeadSize), static_cast<i64>(size));
  return true;
}

}  // namespace

i32 BVICC4LutTag::GetInputCount() const {
  return HasData() ? GetStored()[0] : 0;
}

i32 BVICC4LutTag::GetOutputCount() const {
  return GetStored().GetCount() > 1 ? GetStored()[1] : 0;
}

u32 BVICC4LutTag::GetElementOffset(Element element) const {
  // Indexed by Element, whose order differs from that in the data: kACurves reads at 20, kBCurves
  // at 4.
  constexpr u32 kPlaces[] = {20, 4, 12, 8, 16};
  return HasData() ? BVTagData(GetStored()).GetU32(kPlaces[element]) : 0;
}

i32 BVICC4LutTag::CountCurves(Element curves) const {
  const bool isFromDevice = GetTypeSignature() == FourCC("mAB ");
  // A curves sit on the device side, B and M curves on the other. With 4 inputs and 3 outputs 'mAB
  // ' has 4 A curves and 3 of B and M; 'mBA ' with 3 inputs and 4 outputs has the same numbers.
  return isFromDevice == (curves == kACurves) ? GetInputCount() : GetOutputCount();
}

BVArray<BVPtr<BVICCTag>> BVICC4LutTag::ReadCurves(Element curves) const {
  BVArray<BVPtr<BVICCTag>> tags;
  const u32 offset = GetElementOffset(curves);
  if (offset == 0) return tags;
  const BVTagData data(GetStored());
  if (offset < 8) BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__);
  u64 position = offset - 8;
  for (i32 i = 0, count = CountCurves(curves); i < count; ++i) {
    // Covers the type, 4 more bytes, and the field that tells the curve's length: a u16 function
    // type or a u32 count of entries.
    data.Need(position, 12, 3069);
    const bool isParametric = data.GetU32(position) == FourCC("para");
    const u64 size =
        isParametric
            ? 4 + 4 * u64(BVICCParametricCurveTag::GetParameterCount(data.GetU16(position + 8)))
            : 4 + 2 * u64{data.GetU32(position + 8)};
    data.Need(position + 8, size, isParametric ? 3060 : 3069);
    BVPtr<BVICCTag> tag = isParametric ? BVPtr<BVICCTag>(BVNew<BVICCParametricCurveTag>())
                                       : BVPtr<BVICCTag>(BVNew<BVICCCurveTag>());
    tag->SetData(BVArray<u8>(data.Get(position + 8, size), static_cast<i32>(size)));
    tags.Add(tag);
    // Curves follow one another at multiples of 4 from the first. A table of 3 entries has 4 + 6 =
    // 10 bytes, padded to 12, so the next curve begins 20 bytes on.
    position += 8 + ((size + 3) & ~u64{3});
  }
  return tags;
}

BVMatrix BVICC4LutTag::GetMatrix(BVVector& offset) const {
  BVMatrix matrix(3, 3);
  matrix.SetIdentity();
  offset = BVVector(3);
  const u32 position = GetElementOffset(kMatrix);
  if (position == 0) return matrix;
  if (position < 8) BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__);
  const u8* from = BVTagData(GetStored()).Get(position - 8, 48);
  for (i32 i = 0; i < 12; ++i) {
    // Nine numbers of the matrix come first, then three of the offset, each a signed 16.16
    // fixed-point value: 0x00018000 is 1.5.
    const double value = FromS15Fixed16(ReadU32(from + 4 * i));
    (i < 9 ? matrix.GetBuffer()[i] : offset[i - 9]) = value;
  }
  return matrix;
}

BVCLUT BVICC4LutTag::GetGrid() const {
  BVCLUT grid;
  // ReadGrid returns false for a missing grid as well as for a broken one; only the offset tells
  // them apart.
  if (!ReadGrid(GetStored(), grid) && GetElementOffset(kGrid) != 0) {
    BVRaise(BVError::InvalidICCTag, "BVICCProfile", __LINE__);
  }
  return grid;
}

BVCLUT BVICC4LutTag::EditGrid() {
  // Must come before GetGrid, so that the view points at the bytes as this call leaves them.
  EditStored();
  return GetGrid();
}

BVICCTag::Samples BVICC4LutTag::FindSamples(const BVArray<u8>& data) const {
  BVCLUT grid;
  if (!ReadGrid(data, grid) || grid.GetBytesPerSample() != 2) return {};
  // The grid points into data itself, so the difference of the pointers is the first sample's byte
  // index. The end is exclusive.
  const i32 start = static_cast<i32>(grid.GetData() - data.GetData());
  return {start, start + static_cast<i32>(grid.GetDataSize())};
}

void BVICC4LutTag::Dump(BVXStream& text) const {
  const BVCLUT grid = GetGrid();
  text.Printf("Input channels: %d\nOutput channels: %d\n", GetInputCount(), GetOutputCount());
  BVString line = "Grid size:";
  for (const i32 size : grid.GetGridSizes()) line += BVString::Format(" %d", size);
  text.WriteString(line + BVString::Format("\nPrecision: %d\n", grid.GetBytesPerSample()));

  constexpr struct {
    Element element;
    char letter;
  } kCurves[] = {{kACurves, 'A'}, {kBCurves, 'B'}, {kMCurves, 'M'}};
  for (const auto& [element, letter] : kCurves) {
    text.Printf("%c curves:\n", letter);
    if (GetElementOffset(element) == 0) text.WriteString("None\n");
    const BVArray<BVPtr<BVICCTag>> curves = ReadCurves(element);
    for (i32 i = 0; i < curves.GetCount(); ++i) {
      text.Printf("%c curve %d\n", letter, i);
      curves.GetAt(i)->Dump(text);
    }
    text.WriteString("\n");
  }

  text.WriteString("Matrix:\n");
  if (GetElementOffset(kMatrix) == 0) {
    text.WriteString("None\n");
  } else {
    BVVector offset;
    const BVMatrix matrix = GetMatrix(offset);
    for (i32 i = 0; i < 12; ++i) {
      text.Printf("%d\t%f\n", i, i < 9 ? matrix.GetData()[i] : offset[i - 9]);
    }
  }
  text.WriteString("\nLUT:\n");
  const i32 outputs = grid.GetChannelCount();
  const u8* samples = grid.GetData();
  // Without samples the division is skipped, as the channel count may then be 0.
  const i64 points = samples ? grid.GetDataSize() / (outputs * grid.GetBytesPerSample()) : 0;
  BVGridCounter counter(grid.GetGridSizes());
  BVNumberLines lines(&text);
  // A line holds the number of the point, its position along each input, and its outputs. The
  // counter must step once per point to stay in line with the samples.
  for (i64 point = 0; point < points; ++point) {
    lines.Add(point);
    for (const i32 position : counter.GetPositions()) lines.Add(position);
    for (i64 i = point * outputs; i < (point + 1) * outputs; ++i) {
      lines.Add(grid.GetBytesPerSample() == 1 ? samples[i]
                                              : reinterpret_cast<const u16*>(samples)[i]);
    }
    lines.EndLine();
    counter.Next();
  }
  lines.EndLine();
  lines.Flush();
}
