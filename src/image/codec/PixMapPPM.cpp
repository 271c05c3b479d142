/*
 * Turns the numbers, digits or packed bits of portable maps into rows of samples, and rows into
 * binary maps. Load parses the header, checks that the stream can hold the rows, and then chooses
 * a row reader by the kind of file. All of them take their bytes from one reader, so rows must be
 * read in the order of the file. Gray is held as ink here, with 0 for white, which is why graymaps
 * are inverted in both directions and bitmaps are not.
 */
#include "image/codec/PixMapPPM.h"

#include <cstring>

#include "base/io/ByteReader.h"
#include "color/space/ColorTypes.h"

namespace {

[[noreturn]] void RaiseFormat(i32 line) {
  BVRaise(BVError::FormatErr, "BVPixMapPPM", line, "Bad PPM data");
}

bool IsSpace(i32 c) {
  // The range goes from tab to carriage return, codes 9 to 13. The end of the data comes as a
  // negative number and is no space, so loops over spaces end there.
  return c == ' ' || (c >= '\t' && c <= '\r');
}

// A number behind blanks and comments. The byte behind it is taken as well.
i32 ReadNumber(BVByteReader& reader, i32 largest) {
  i32 c = reader.Get();
  while (IsSpace(c) || c == '#') {
    if (c == '#') {
      while (c >= 0 && c != '\n') c = reader.Get();
    }
    c = reader.Get();
  }
  if (c < '0' || c > '9') RaiseFormat(__LINE__);
  i64 number = 0;
  // Taking the byte behind the number matters for binary files: after the last number of the
  // header the samples begin right behind a single blank.
  for (; c >= '0' && c <= '9'; c = reader.Get()) {
    number = number * 10 + (c - '0');
    // Tested after each digit, so that a long row of digits is refused before the sum can
    // overflow.
    if (number > largest) RaiseFormat(__LINE__);
  }
  return static_cast<i32>(number);
}

struct Header {
  i32 kind;  // 1 to 3 are text, 4 to 6 binary: bitmap, graymap, pixmap
  i32 width, height;
  i32 highest = 1;

  explicit Header(BVByteReader& reader) {
    if (reader.Get() != 'P') RaiseFormat(__LINE__);
    kind = reader.Get() - '0';
    if (kind < 1 || kind > 6) RaiseFormat(__LINE__);
    width = ReadNumber(reader, INT32_MAX);
    height = ReadNumber(reader, INT32_MAX);
    // Bitmaps have no such number in their header and keep 1.
    if (!IsBitmap()) highest = ReadNumber(reader, 65535);
    if (highest < 1) RaiseFormat(__LINE__);
  }
  // The remainder pairs text and binary kinds: 1 and 4 are bitmaps, 2 and 5 graymaps, 3 and 6
  // pixmaps.
  bool IsBitmap() const { return kind % 3 == 1; }
  bool IsText() const { return kind <= 3; }
  bool IsColor() const { return kind % 3 == 0; }
};

// The digits of a text bitmap need no blanks between them: "0110" is four samples, where
// ReadNumber would see one number.
i32 ReadDigit(BVByteReader& reader) {
  i32 c = reader.Get();
  while (IsSpace(c)) c = reader.Get();
  if (c != '0' && c != '1') RaiseFormat(__LINE__);
  return c - '0';
}

// A set bit is black; graymaps begin at black.
void ReadBitmapRow(BVByteReader& reader, const Header& header, u8* samples) {
  i32 bits = 0;
  for (i32 x = 0; x < header.width; ++x) {
    if (header.IsText()) {
      samples[x] = ReadDigit(reader) ? 255 : 0;
      continue;
    }
    // x begins at 0 in a new row, so a row starts with a new byte and the unused bits of the last
    // one are dropped.
    if (x % 8 == 0) bits = reader.Get();
    if (bits < 0) RaiseFormat(__LINE__);
    // The highest bit is the leftmost pixel. At x = 2 a byte of 0x20 is shifted to 0x80 and gives
    // 255.
    samples[x] = bits << x % 8 & 0x80 ? 255 : 0;
  }
}

u16 Scale(i32 value, i32 highest, i32 range) {
  // Values above the highest count as the highest. The rest is rounded: 1 of 2 becomes (255 + 1) /
  // 2 = 128. Header refuses a highest value below 1, so the division is defined.
  if (value > highest) value = highest;
  return static_cast<u16>((i64{value} * range + highest / 2) / highest);
}

void ReadTextRow(BVByteReader& reader, const Header& header, u8* samples, u64 count) {
  u16* wide = reinterpret_cast<u16*>(samples);
  for (u64 i = 0; i < count; ++i) {
    const i32 value = ReadNumber(reader, 65535);
    if (header.highest > 255) {
      wide[i] = Scale(value, header.highest, 65535);
    } else {
      samples[i] = static_cast<u8>(Scale(value, header.highest, 255));
    }
  }
}

void ReadBinaryRow(BVByteReader& reader, const Header& header, u8* samples, u64 count) {
  const bool isWide = header.highest > 255;
  const u64 size = isWide ? count * 2 : count;
  if (reader.Read(samples, size) != size) RaiseFormat(__LINE__);
  if (isWide) {
    u16* wide = reinterpret_cast<u16*>(samples);
    // Files have the high byte first; Scale needs the numbers in the order of the machine, so
    // swapping comes before it.
    if (GetByteOrder() == kLittleEndian) SwapBytes16Array(wide, static_cast<i64>(count));
    if (header.highest == 65535) return;
    for (u64 i = 0; i < count; ++i) wide[i] = Scale(wide[i], header.highest, 65535);
  } else if (header.highest != 255) {
    for (u64 i = 0; i < count; ++i) {
      samples[i] = static_cast<u8>(Scale(samples[i], header.highest, 255));
    }
  }
}

}  // namespace

void BVPixMapPPM::Load(BVStream* stream, bool withPixels, BVProgress* progress) {
  BVByteReader reader(stream);
  const Header header(reader);
  SetFormat(header.width, header.height, header.IsColor() ? kColorRGB : kColorGray,
            header.highest > 255 ? k16Bits : k8Bits);
  codec.isLineArt = header.IsBitmap();
  if (!withPixels) return;
  const u64 count = GetRowSize() / GetDataType();
  // The fewest bytes a row can take: 10 pixels need 2 bytes as packed bits, 10 as text digits, and
  // the full row size as binary samples.
  const u64 shortest = header.kind == 4 ? (count + 7) / 8 : header.IsText() ? count : GetRowSize();
  // The count below asks the stream and not the reader, so the two have to agree on the place
  // first.
  reader.Sync();
  // Done before the pixels are allocated, so a short file with a huge size in its header costs no
  // memory. Dividing avoids a product that could overflow.
  if (CountBytesLeft(stream) / shortest < static_cast<u64>(header.height)) RaiseFormat(__LINE__);
  AllocatePixels();
  for (i32 row = 0; row < header.height; ++row) {
    u8* samples = LockWrite(GetRowOffset(row), GetRowSize());
    if (header.IsBitmap()) {
      ReadBitmapRow(reader, header, samples);
    } else if (header.IsText()) {
      ReadTextRow(reader, header, samples, count);
    } else {
      ReadBinaryRow(reader, header, samples, count);
    }
    if (header.kind % 3 == 2) InvertSamples(samples, GetRowSize());
    ReportRow(progress, row, header.height);
  }
  UnlockData();
}

void BVPixMapPPM::WriteStream(BVStream* stream, BVProgress* progress) {
  const bool isGray = GetColorType() == kColorGray;
  if (!isGray && GetColorType() != kColorRGB) {
    BVRaise(BVError::WrongDataType, "BVPixMapPPM", __LINE__, "Color space not supported in PPM");
  }
  // The highest value is the full range of the sample type, so the samples can be written without
  // scaling.
  BVStream::Printf(stream, "P%d\n%d %d\n%d\n", isGray ? 5 : 6, GetWidth(), GetHeight(),
                   GetDataType() == k16Bits ? 65535 : 255);
  BVArray<u8> samples(static_cast<i32>(GetRowSize()));
  for (i32 row = 0; row < GetHeight(); ++row) {
    u8* to = samples.GetBuffer();
    // Inverting and swapping work in place, so they get a copy and the picture stays as it is.
    std::memcpy(to, GetRow(row), GetRowSize());
    if (isGray) InvertSamples(to, GetRowSize());
    if (GetDataType() == k16Bits && GetByteOrder() == kLittleEndian) {
      SwapBytes16Array(reinterpret_cast<u16*>(to), static_cast<i64>(GetRowSize() / 2));
    }
    BVStream::WriteBytes(stream, to, GetRowSize());
    ReportRow(progress, row, GetHeight());
  }
}
