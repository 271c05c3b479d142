// The rows of Photoshop's planes, packed as they stand in files: plain, run by run, or deflated.
// Samples are in the byte order of the files, the higher byte first.
#pragma once

#include <memory>
#include <vector>

#include "base/core/Types.h"

class BVStream;

enum PSDCompression : u16 { kPSDPlain = 0, kPSDPacked = 1, kPSDZip = 2, kPSDZipDifferences = 3 };

// How many planes of so many rows stand between the place of the stream, which stays, and the end
// of the file, `left` bytes behind it: up to `most`, or 0 where it cannot be told.
i32 CountPSDPlanes(BVStream* stream, u64 left, i32 most, u64 rows, u64 rowSize, bool isLarge);

class PSDRowReader {
 public:
  // The stream stands at the code of the compression; so many rows of `rowSize` bytes follow, of
  // samples of `depth` bits. `isLarge` is the variant for large documents. Data that are too short
  // for so many rows, however they are packed, are error 19.
  PSDRowReader(BVStream* stream, u64 rows, u64 rowSize, i32 depth, bool isLarge);
  PSDRowReader(const PSDRowReader&) = delete;
  PSDRowReader& operator=(const PSDRowReader&) = delete;
  ~PSDRowReader();

  void ReadRow(u8* row);  // data that end too early are error 19

 private:
  struct Unpacker;

  BVStream* stream_;
  u64 rowSize_;
  i32 depth_;
  u16 compression_;
  std::unique_ptr<Unpacker> unpacker_;
};

class PSDRowWriter {
 public:
  // Writes the code of the compression. The stream must be able to go back for the table that
  // packed rows have in front; Finish fills it in.
  PSDRowWriter(BVStream* stream, u64 rows, u64 rowSize, bool isPacked, bool isLarge);

  void WriteRow(const u8* row);
  void Finish();

 private:
  void PackRows();

  BVStream* stream_;
  u64 rowSize_;
  bool isPacked_, isLarge_;
  u64 table_ = 0;            // where it begins
  std::vector<u8> waiting_;  // rows that are packed together, on all cores
  std::vector<u32> sizes_;
};
