/*
 * Builds typed reading and writing on the virtual Read and Write of a stream. Numbers and strings
 * go through ReadBytes and WriteBytes, which decide what a short transfer means: an error or a
 * shorter result when reading, another attempt when writing. On top of these come formatted text,
 * copying from stream to stream and a search. The last part gives streams a default for operations
 * they do not support: it raises an error, and CanSeek makes use of that.
 */
#include "base/io/Stream.h"

#include <algorithm>
#include <charconv>

#include "base/core/Numbers.h"
#include "base/core/Templates.h"
#include "base/io/ByteReader.h"

namespace {

// The value starts at zero, so when a short read is allowed, the bytes that did not arrive count
// as zero.
template <class T>
T ReadValue(BVStream* stream, bool mustRead) {
  T value = 0;
  BVStream::ReadBytes(stream, sizeof value, &value, mustRead);
  return value;
}

template <class T>
BVStream& PutNumber(BVStream& stream, T number) {
  // The longest numbers, such as -9223372036854775808, take 20 characters. to_chars writes no zero
  // at the end, so the length comes from the pointer it returns.
  char digits[24];
  const char* end = std::to_chars(digits, digits + sizeof digits, number).ptr;
  BVStream::WriteBytes(&stream, digits, static_cast<u64>(end - digits));
  return stream;
}

}  // namespace

BVString BVStream::GetName() const {
  return "BVStream";
}

// Calls Read once and takes fewer bytes than asked for as the end of the data. With `mustRead`
// that is an error; otherwise the caller gets the count.
u64 BVStream::ReadBytes(BVStream* stream, u64 count, void* buffer, bool mustRead) {
  const u64 done = stream->Read(buffer, count);
  if (done < count && mustRead) BVRaise(BVError::FormatErr, "Stream", __LINE__);
  return done;
}

u8 BVStream::ReadUInt8(BVStream* stream, bool mustRead) {
  return ReadValue<u8>(stream, mustRead);
}

u16 BVStream::ReadUInt16(BVStream* stream, bool mustRead, i32 order) {
  const u16 value = ReadValue<u16>(stream, mustRead);
  // The bytes were read as they lie in the stream, so they are swapped only when its order is not
  // that of the machine. The other sizes, and the writing functions, do the same.
  return order == GetByteOrder() ? value : SwapBytes16(value);
}

u32 BVStream::ReadUInt32(BVStream* stream, bool mustRead, i32 order) {
  const u32 value = ReadValue<u32>(stream, mustRead);
  return order == GetByteOrder() ? value : SwapBytes32(value);
}

u64 BVStream::ReadUInt64(BVStream* stream, bool mustRead, i32 order) {
  const u64 value = ReadValue<u64>(stream, mustRead);
  return order == GetByteOrder() ? value : SwapBytes64(value);
}

// Write may take less than it is given, and the rest is offered again. One that takes nothing
// raises an error, since the loop would not end otherwise.
void BVStream::WriteBytes(BVStream* stream, const void* buffer, u64 size) {
  const u8* bytes = static_cast<const u8*>(buffer);
  while (size > 0) {
    const u64 taken = stream->Write(bytes, size);
    if (taken == 0) BVRaise(BVError::FileWriteFailed, "Stream", __LINE__);
    bytes += taken;
    size -= taken;
  }
}

void BVStream::WriteUInt8(BVStream* stream, u8 value) {
  WriteBytes(stream, &value, sizeof value);
}

void BVStream::WriteUInt16(BVStream* stream, u16 value, i32 order) {
  if (order != GetByteOrder()) value = SwapBytes16(value);
  WriteBytes(stream, &value, sizeof value);
}

void BVStream::WriteUInt32(BVStream* stream, u32 value, i32 order) {
  if (order != GetByteOrder()) value = SwapBytes32(value);
  WriteBytes(stream, &value, sizeof value);
}

void BVStream::WriteUInt64(BVStream* stream, u64 value, i32 order) {
  if (order != GetByteOrder()) value = SwapBytes64(value);
  WriteBytes(stream, &value, sizeof value);
}

BVString BVStream::ReadPascalString(BVStream* stream, bool mustRead) {
  // The length is a single byte, at most 255, so it cannot exceed this array.
  char text[255];
  const u64 done = ReadBytes(stream, ReadUInt8(stream, mustRead), text, mustRead);
  return BVString(text, static_cast<i32>(done));
}

void BVStream::WritePascalString(BVStream* stream, const BVString& text) {
  // Longer text is cut, because the length must fit into one byte.
  const i32 length = std::min(text.GetLength(), 255);
  WriteUInt8(stream, static_cast<u8>(length));
  WriteBytes(stream, text.CStr(), static_cast<u64>(length));
}

BVString BVStream::ReadUnicodeString(BVStream* stream, i32 order, bool mustRead) {
  // The count comes from outside: memory is taken only as the units arrive.
  constexpr u64 kPiece = 32768;
  // The count is big-endian whatever `order` says; that applies to the units alone.
  const u64 count = ReadUInt32(stream, mustRead, kBigEndian);
  BVArray<u16> units;
  for (u64 read = 0; read < count;) {
    const u64 wanted = std::min(count - read, kPiece);
    // A false count of four billion before a few bytes takes memory for one piece of 32768 units,
    // not for all of them.
    units.SetSizeUninitialized(CheckedIntCast(static_cast<i64>(read + wanted)));
    // Bytes are halved into units, so an odd byte at the end is dropped. With `mustRead` a short
    // piece raises here and does not reach the break below.
    const u64 done = ReadBytes(stream, 2 * wanted, units.GetBuffer() + read, mustRead) / 2;
    read += done;
    if (done < wanted) {
      units.SetSize(static_cast<i32>(read));
      break;
    }
  }
  while (!units.IsEmpty() && units.Last() == 0) units.RemoveLast();
  // A zero would end the text for everybody who reads it.
  const u16 blank = order == GetByteOrder() ? ' ' : SwapBytes16(' ');
  // The units are still in the order of the stream, so the blank has to be in it too. The units A,
  // 0, B, 0 become "A B": the zero at the end was removed before, the inner one is replaced.
  std::replace(units.GetBuffer(), units.GetBuffer() + units.GetCount(), u16{0}, blank);
  BVString text;
  text.FromUnicode(units, order);
  return text;
}

void BVStream::WriteUnicodeString(BVStream* stream, const BVString& text, bool withTerminator,
                                  i32 order) {
  const BVArray<u16> units = text.ToUTF16(order);
  i32 count = units.GetCount();
  // The units from ToUTF16 include the terminator. It is left out here unless wanted, and the
  // count written next agrees with the units that follow.
  if (count > 0 && !withTerminator) --count;
  WriteUInt32(stream, static_cast<u32>(count), kBigEndian);
  WriteBytes(stream, units.GetData(), 2 * static_cast<u64>(count));
}

BVStream& BVStream::PutString(const BVString& text) {
  WriteBytes(this, text.CStr(), static_cast<u64>(text.GetLength()));
  return *this;
}

BVStream& BVStream::PutText(const char* text) {
  WriteBytes(this, text, std::strlen(text));
  return *this;
}

BVStream& BVStream::PutInt(i32 number) {
  return PutNumber(*this, number);
}

BVStream& BVStream::PutInt64(i64 number) {
  return PutNumber(*this, number);
}

BVStream& BVStream::PutUInt64(u64 number) {
  return PutNumber(*this, number);
}

BVStream& BVStream::PutDouble(double number) {
  // Two decimals, filled with blanks in front to seven characters: 3.14159 gives three blanks and
  // 3.14.
  Printf(this, "%7.2f", number);
  return *this;
}

void BVStream::Printf(BVStream* stream, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  VPrintf(stream, format, arguments);
  va_end(arguments);
}

void BVStream::VPrintf(BVStream* stream, const char* format, std::va_list arguments) {
  if (!stream) return;
  char text[4094];
  FormatTextV(text, sizeof text, format, arguments);
  // PutText measures up to the first zero, so a zero among the formatted characters ends the
  // output.
  stream->PutText(text);
}

void BVStream::WriteText(BVStream* stream, const char* text) {
  if (stream && text) stream->PutText(text);
}

void BVStream::WriteString(BVStream* stream, const BVString& text) {
  if (stream) stream->PutString(text);
}

// A positive count must arrive in full: short reads are continued, and an end before that raises
// an error. A count of zero or less copies until a read falls short, which is then the normal end.
void BVStream::Copy(BVStream* source, BVStream* destination, i64 count, u64 chunkSize) {
  if (chunkSize == 0) BVRaise(BVError::ArgErr, "Stream", __LINE__);
  u64 remaining = count > 0 ? static_cast<u64>(count) : UINT64_MAX;
  // A small count does not take a whole chunk of memory. With a count of 100000 and chunks of
  // 65536, the reads ask for 65536 and then 34464 bytes.
  const u64 room = std::min(chunkSize, remaining);
  const BVDataPtr<u8> buffer(room);
  while (remaining > 0) {
    const u64 wanted = std::min(room, remaining);
    const u64 done = source->Read(buffer.GetData(), wanted);
    WriteBytes(destination, buffer.GetData(), done);
    remaining -= done;
    if (count <= 0 && done < wanted) return;
    if (done == 0) BVRaise(BVError::IOErr, "Stream", __LINE__);
  }
}

// Knuth-Morris-Pratt search: a byte once read is not needed again, so the match can be found
// without going back in the stream. An empty text is found at once.
bool BVStream::FindText(BVStream* stream, const BVString& text) {
  // For each length of a match, how much of it remains one when the next byte does not fit.
  const i32 length = text.GetLength();
  const char* bytes = text.CStr();
  BVArray<i32> shorter(length);
  i32* remains = shorter.GetBuffer();
  // For "aab" the table is 0, 1, 0. In "aaab" the third a does not fit after two matches; the
  // table leaves one, the same a makes it two again, and b completes the text.
  for (i32 i = 1, k = 0; i < length; ++i) {
    while (k > 0 && bytes[i] != bytes[k]) k = remains[k - 1];
    if (bytes[i] == bytes[k]) ++k;
    remains[i] = k;
  }
  BVByteReader reader(stream);
  for (i32 matched = 0; matched < length;) {
    const i32 byte = reader.Get();
    if (byte < 0) return false;
    while (matched > 0 && static_cast<char>(byte) != bytes[matched]) matched = remains[matched - 1];
    if (static_cast<char>(byte) == bytes[matched]) ++matched;
  }
  reader.Sync();
  return true;
}

// A stream class overrides the operations it supports. This one and the three below raise an error
// for the rest.
u64 BVStreamImplemented::Read(void*, u64) {
  BVRaise(BVError::UndefProc, "Stream", __LINE__);
}

u64 BVStreamImplemented::Write(const void*, u64) {
  BVRaise(BVError::UndefProc, "Stream", __LINE__);
}

void BVStreamImplemented::Seek(i64, u32) {
  BVRaise(BVError::UndefProc, "Stream", __LINE__);
}

u64 BVStreamImplemented::Tell() {
  BVRaise(BVError::UndefProc, "Stream", __LINE__);
}

// Tries a seek by zero bytes, which changes no position. A class that does not override Seek
// raises there, and the answer is no. Exceptions other than BVError pass through.
bool BVStreamImplemented::CanSeek() {
  const BVErrorProbe probe;
  try {
    Seek(0, kFromHere);
    return true;
  } catch (const BVError&) {
    return false;
  }
}
