#include "pdf/filter/PredictorDecode.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#if defined(__x86_64__)
#include <immintrin.h>
#endif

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

#if defined(__x86_64__)
// Pixels of the common sizes, a byte in each 16-bit lane: the colours of a pixel do not wait for
// each other, and the pixel before stays in a register.
template <u64 kPixel>
u64 GetBytes(const u8* from) {
  // Odd sizes go in two steps through registers: through memory they would have to wait.
  if constexpr (kPixel == 3) return GetBytes<2>(from) | u64{from[2]} << 16;
  if constexpr (kPixel == 6) return GetBytes<4>(from) | GetBytes<2>(from + 4) << 32;
  std::conditional_t<kPixel == 2, u16, std::conditional_t<kPixel == 4, u32, u64>> bytes;
  std::memcpy(&bytes, from, sizeof bytes);
  return bytes;
}

template <u64 kPixel>
void SetBytes(u8* to, u64 bytes) {
  constexpr u64 kFirst = kPixel == 3 ? 2 : kPixel == 6 ? 4 : kPixel;
  std::memcpy(to, &bytes, kFirst);
  if constexpr (kFirst < kPixel) {
    bytes >>= 8 * kFirst;
    std::memcpy(to + kFirst, &bytes, kPixel - kFirst);
  }
}

template <u64 kPixel>
__m128i Load(const u8* from) {
  const __m128i bytes = _mm_cvtsi64_si128(static_cast<i64>(GetBytes<kPixel>(from)));
  return _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
}

template <u64 kPixel, class Predict>
u64 UndoPixels(u8* row, const u8* above, u64 size, Predict predict) {
  const __m128i lowByte = _mm_set1_epi16(0xFF);
  __m128i left = _mm_setzero_si128(), upLeft = left;
  u64 i = 0;
  for (; i + kPixel <= size; i += kPixel) {
    const __m128i up = Load<kPixel>(above + i);
    const __m128i sum = _mm_add_epi16(Load<kPixel>(row + i), predict(left, up, upLeft));
    left = _mm_and_si128(sum, lowByte);
    upLeft = up;
    SetBytes<kPixel>(row + i, static_cast<u64>(_mm_cvtsi128_si64(_mm_packus_epi16(left, left))));
  }
  return i;
}

__m128i Absolute(__m128i a) {
  return _mm_max_epi16(a, _mm_sub_epi16(_mm_setzero_si128(), a));
}

__m128i Choose(__m128i mask, __m128i a, __m128i b) {
  return _mm_or_si128(_mm_and_si128(mask, a), _mm_andnot_si128(mask, b));
}

inline __m128i PaethPixel(__m128i left, __m128i up, __m128i upLeft) {
  const __m128i a = _mm_sub_epi16(up, upLeft), b = _mm_sub_epi16(left, upLeft);
  const __m128i toLeft = Absolute(a), toUp = Absolute(b), toUpLeft = Absolute(_mm_add_epi16(a, b));
  const __m128i least = _mm_min_epi16(toUpLeft, _mm_min_epi16(toLeft, toUp));
  return Choose(_mm_cmpeq_epi16(least, toLeft), left,
                Choose(_mm_cmpeq_epi16(least, toUp), up, upLeft));
}

// Answers how many bytes it undid.
template <u64 kPixel>
u64 UndoWholePixels(u8 type, u8* row, const u8* above, u64 size) {
  switch (type) {
    case 1:
      return UndoPixels<kPixel>(row, above, size, [](auto left, auto, auto) { return left; });
    case 3:
      return UndoPixels<kPixel>(row, above, size, [](auto left, auto up, auto) {
        return _mm_srli_epi16(_mm_add_epi16(left, up), 1);
      });
    case 4:
      return UndoPixels<kPixel>(row, above, size, [](auto left, auto up, auto upLeft) {
        return PaethPixel(left, up, upLeft);
      });
    default:
      return 0;
  }
}

u64 UndoWholePixels(u8 type, u8* row, const u8* above, u64 size, u64 pixel) {
  switch (pixel) {
    case 2:
      return UndoWholePixels<2>(type, row, above, size);
    case 3:
      return UndoWholePixels<3>(type, row, above, size);
    case 4:
      return UndoWholePixels<4>(type, row, above, size);
    case 6:
      return UndoWholePixels<6>(type, row, above, size);
    case 8:
      return UndoWholePixels<8>(type, row, above, size);
    default:
      return 0;
  }
}
#else
u64 UndoWholePixels(u8, u8*, const u8*, u64, u64) {
  return 0;
}
#endif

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
  u64 i = UndoWholePixels(type, row, above, size, pixelBytes);
  const u64 first = std::min(pixelBytes, size);  // the first pixel has none to its left
  switch (type) {
    case 0:
      break;
    case 1:
      for (i = std::max(i, first); i < size; ++i)
        row[i] = static_cast<u8>(row[i] + row[i - pixelBytes]);
      break;
    case 2:
      for (; i < size; ++i) row[i] = static_cast<u8>(row[i] + above[i]);
      break;
    case 3:
      for (; i < first; ++i) row[i] = static_cast<u8>(row[i] + above[i] / 2);
      for (; i < size; ++i) {
        row[i] = static_cast<u8>(row[i] + (row[i - pixelBytes] + above[i]) / 2);
      }
      break;
    case 4:
      for (; i < first; ++i) row[i] = static_cast<u8>(row[i] + above[i]);
      for (; i < size; ++i) {
        const u64 left = i - pixelBytes;
        row[i] = static_cast<u8>(row[i] + Paeth(row[left], above[i], above[left]));
      }
      break;
    default:
      BVRaise(BVError::ArgErr, "PDFFilter", __LINE__, "Invalid PNG predictor");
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
      WriteU16(row + i, static_cast<u16>(ReadU16(row + i) + ReadU16(row + i - pixelBytes_)));
    }
  } else {
    UndoPackedDifferences(row, std::min(rowSamples_, size * 8 / bits_), colors_, bits_);
  }
}
