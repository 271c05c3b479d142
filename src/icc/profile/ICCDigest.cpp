#include "icc/profile/ICCDigest.h"

#include "base/core/MD5.h"
#include "base/io/File.h"

namespace {

constexpr u64 kIDPosition = 84;

// What the ID leaves out, as positions and sizes in the header.
constexpr struct { u64 position, size; } kLeftOut[] = {{44, 4}, {64, 4}, {kIDPosition, 16}};

}  // namespace

void ComputeICCDigests(BVStream* stream, u8* profileID, u8* fileDigest) {
  MD5Context id, file;
  MD5Init(id);
  MD5Init(file);
  stream->Seek(0, BVStream::kFromStart);
  u8 buffer[16384];
  u64 count = stream->Read(buffer, sizeof buffer);
  for (bool isFirst = true; count > 0; isFirst = false) {
    if (fileDigest) MD5Update(file, buffer, count);
    if (isFirst) {
      for (const auto& [position, size] : kLeftOut) {
        if (position + size <= count) std::memset(buffer + position, 0, size);
      }
    }
    if (profileID) MD5Update(id, buffer, count);
    count = stream->Read(buffer, sizeof buffer);
  }
  if (profileID) MD5Final(profileID, id);
  if (fileDigest) MD5Final(fileDigest, file);
}

void ComputeICCFileDigests(const BVFileSpec& file, u8* profileID, u8* fileDigest) {
  BVFile stream(file);
  stream.Open(BVFile::kRead);
  ComputeICCDigests(&stream, profileID, fileDigest);
}

void WriteICCProfileID(const BVFileSpec& file) {
  BVFile stream(file);
  stream.Open(BVFile::kReadWrite);
  u8 id[16];
  ComputeICCDigests(&stream, id, nullptr);
  stream.Seek(kIDPosition, BVStream::kFromStart);
  BVStream::WriteBytes(&stream, id, sizeof id);
  stream.Close();
}
