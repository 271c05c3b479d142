/*
 * Reads a stream of unknown length to its end in growing parts, straight into the caller's buffer,
 * and compares a file with bytes in memory.
 */
#include "base/io/ReadAll.h"

#include <algorithm>
#include <cstring>

#include "base/io/File.h"

void ReadAll(BVStream* stream, BVBuffer& buffer, u64 maxBytes) {
  constexpr u64 kFirstPart = 1 << 12, kLargestPart = 1 << 20;
  for (u64 total = 0, part = kFirstPart;; part = std::min(2 * part, kLargestPart)) {
    // The bytes are read into the buffer itself.
    const u64 start = buffer.GetSize();
    // Room grows by at least half of what is there, so a long stream does not cause a copy for
    // each part.
    if (buffer.GetCapacity() < start + part) buffer.SetCapacity(start + std::max(part, start / 2));
    buffer.SetSizeUninitialized(start + part);
    const u64 count = stream->Read(buffer.GetData() + start, part);
    buffer.SetSizeUninitialized(start + count);
    total += count;
    // Checked after each part, so on this error the buffer already holds the bytes read so far, up
    // to one part beyond the limit.
    if (total > maxBytes) BVRaise(BVError::OutOfRange, "ReadAll", __LINE__);
    // A part that is not filled counts as the end of the stream.
    if (count < part) break;
  }
  buffer.Seek(0, BVStream::kFromEnd);
}

bool HasBytes(const BVFileSpec& file, const BVBuffer& bytes) {
  BVFile stream(file, BVFile::kRead);
  // Equal lengths are needed for the comparison below, and a file of another length need not be
  // read.
  if (stream.GetLength() != bytes.GetSize()) return false;
  const BVArray<u8> held = stream.ReadBytes();
  return std::memcmp(held.GetData(), bytes.GetData(), bytes.GetSize()) == 0;
}
