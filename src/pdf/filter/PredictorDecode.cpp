#include "pdf/filter/PredictorDecode.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "pdf/object/Limits.h"

namespace {

constexpr u64 kBlockSize = 1 << 16;

u8 Paeth(i32 left, i32 up, i32 upLeft) {
  const i32 toLeft = std::abs(up - upLeft), toUp = std::abs(left - upLeft);
  const i32 toUpLeft = std::abs(left + up - 2 * upLeft);
  return static_cast<u8>(toLeft <= toUp && toLeft <= toUpLeft ? left
                         : toUp <= toUpLeft                   ? up
                                                              : upLeft);
}

// The common pixel sizes are constants, so that the compiler keeps a pixel in registers.
template <u64 kPixel>
void UndoRow(u8 type, u8* row, const u8* above, u64 size, u64 anyPixel) {
  const u64 pixel = kPixel ? kPixel : anyPixel, first = std::min(pixel, size);
  switch (type) {
    case 0:
      break;
    case 1:
      for (u64 i = pixel; i < size; ++i) row[i] = static_cast<u8>(row[i] + row[i - pixel]);
      break;
    case 2:
      for (u64 i = 0; i < size; ++i) row[i] = static_cast<u8>(row[i] + above[i]);
      break;
    case 3:
      for (u64 i = 0; i < first; ++i) row[i] = static_cast<u8>(row[i] + above[i] / 2);
      for (u64 i = pixel; i < size; ++i) {
        row[i] = static_cast<u8>(row[i] + (row[i - pixel] + above[i]) / 2);
      }
      break;
    case 4:
      for (u64 i = 0; i < first; ++i) row[i] = static_cast<u8>(row[i] + above[i]);
      for (u64 i = pixel; i < size; ++i) {
        row[i] = static_cast<u8>(row[i] + Paeth(row[i - pixel], above[i], above[i - pixel]));
      }
      break;
    default:
      BVRaise(BVError::ArgErr, "PDFFilter", __LINE__, "Invalid PNG predictor");
  }
}

// Samples of 1, 2 or 4 bits, each added to the one of the same colour before it.
void UndoPackedDifferences(u8* row, u64 samples, u64 colors, u32 bits) {
  const u32 mask = (1u << bits) - 1, perByte = 8 / bits;
  auto shift = [=](u64 sample) { return 8 - bits * static_cast<u32>(sample % perByte + 1); };
  for (u64 i = colors; i < samples; ++i) {
    const u64 before = i - colors;
    u8& byte = row[i / perByte];
    const u32 sum = (byte >> shift(i)) + (row[before / perByte] >> shift(before));
    byte = static_cast<u8>((byte & ~(mask << shift(i))) | (sum & mask) << shift(i));
  }
}

}  // namespace

void UndoPNGPredictor(u8 type, u8* row, const u8* above, u64 size, u64 pixelBytes) {
  switch (pixelBytes) {
    case 1:
      return UndoRow<1>(type, row, above, size, 1);
    case 3:
      return UndoRow<3>(type, row, above, size, 3);
    case 4:
      return UndoRow<4>(type, row, above, size, 4);
    default:
      return UndoRow<0>(type, row, above, size, pixelBytes);
  }
}

void PredictorDecode::SetParameters(i32 predictor, i32 colors, i32 columns, i32 bitsPerComponent) {
  predictor_ = predictor;
  if (predictor != 2 && predictor < 10) return;
  const bool isSampleSize = bitsPerComponent >= 1 && bitsPerComponent <= 16 &&
                            (bitsPerComponent & (bitsPerComponent - 1)) == 0;
  if (!isSampleSize && predictor == 2 && bitsPerComponent >= 8) {
    BVRaise(BVError::UndefProc, "PDFFilter", 1204);
  }
  if (!isSampleSize || colors < 1 || colors > 64 || columns < 1) {
    BVRaise(BVError::ArgErr, "PDFFilter", __LINE__, "Invalid predictor parameters");
  }
  colors_ = static_cast<u32>(colors);
  bits_ = static_cast<u32>(bitsPerComponent);
  pixelBytes_ = (u64{colors_} * bits_ + 7) / 8;
  rowSamples_ = u64{colors_} * static_cast<u32>(columns);
  rowBytes_ = (rowSamples_ * bits_ + 7) / 8;
  if (rowBytes_ > static_cast<u64>(kPDFMaxDecodedBytes.Get())) {
    BVRaise(BVError::ArgErr, "PDFFilter", __LINE__, "Predictor rows are too long");
  }
}

// Reads up to `size` bytes. Room is made as the data come: what a file claims costs nothing.
u64 PredictorDecode::ReadRows(u64 size) {
  u64 done = 0;
  while (done < size) {
    const u64 part = std::min(size - done, std::max(kBlockSize, done));
    if (static_cast<u64>(rows_.GetCount()) < done + part) {
      rows_.SetSizeUninitialized(static_cast<i32>(done + part));
    }
    const u64 count = GetStream()->Read(rows_.GetBuffer() + done, part);
    done += count;
    if (count < part) break;
  }
  return done;
}

bool PredictorDecode::Refill() {
  if (!GetStream()) return false;
  const bool isPNG = predictor_ >= 10;
  if (!isPNG && predictor_ != 2) {
    const u64 count = ReadRows(kBlockSize);
    SetOutput(rows_.GetData(), count);
    return count > 0;
  }
  const u64 stored = rowBytes_ + (isPNG ? 1 : 0);
  u64 count = ReadRows(std::max<u64>(kBlockSize / stored, 1) * stored);
  u8* data = rows_.GetBuffer();
  if (isPNG) {
    UndoPNG(data, count);
    count -= (count + stored - 1) / stored;
  } else {
    for (u64 at = 0; at < count; at += stored) UndoTIFF(data + at, std::min(stored, count - at));
  }
  SetOutput(data, count);
  return count > 0;
}

// Undoes all rows and closes the gaps that their filter types leave.
void PredictorDecode::UndoPNG(u8* data, u64 size) {
  if (size == 0) return;
  const u64 longest = std::min(rowBytes_, size - 1);
  if (static_cast<u64>(previous_.GetCount()) < longest)
    previous_.SetSize(static_cast<i32>(longest));
  const u8* above = previous_.GetBuffer();
  u8* to = data;
  for (const u8* from = data; from < data + size;) {
    const u8 type = *from++;
    const u64 count = std::min(rowBytes_, static_cast<u64>(data + size - from));
    std::memmove(to, from, count);
    if (count) UndoPNGPredictor(type, to, above, count, pixelBytes_);
    from += count;
    if (count == rowBytes_) above = to;
    to += count;
  }
  if (above != previous_.GetData()) std::memcpy(previous_.GetBuffer(), above, rowBytes_);
}

void PredictorDecode::UndoTIFF(u8* row, u64 size) const {
  if (bits_ == 8) {
    for (u64 i = pixelBytes_; i < size; ++i)
      row[i] = static_cast<u8>(row[i] + row[i - pixelBytes_]);
  } else if (bits_ == 16) {
    for (u64 i = pixelBytes_; i + 1 < size; i += 2) {
      const u8 *a = row + i, *b = a - pixelBytes_;
      const u32 sum = (a[0] << 8 | a[1]) + (b[0] << 8 | b[1]);
      row[i] = static_cast<u8>(sum >> 8);
      row[i + 1] = static_cast<u8>(sum);
    }
  } else {
    UndoPackedDifferences(row, std::min(rowSamples_, size * 8 / bits_), colors_, bits_);
  }
}
