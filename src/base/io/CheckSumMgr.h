// Remembers the MD5 digests of files as they were last written, by name without folder. The records
// live as long as the process. Any thread may update them.
#pragma once

#include "base/core/Mutex.h"
#include "base/io/FileSpec.h"

class BVCheckSumMgr {
 public:
  struct Record {
    BVString name;
    BVString checksum;  // empty while the file could not be read
  };

  static BVCheckSumMgr* GetInstance();

  void Update(const BVFileSpec& file);     // reads the file; its errors pass through
  i32 Find(const BVFileSpec& file) const;  // -1 when it was never registered
  BVArray<Record> GetRecords() const;

  // 32 hexadecimal digits in capitals.
  static BVString FileChecksum(const BVFileSpec& file);
  static BVString TextChecksum(const BVString& bytes);

 private:
  mutable BVMutex mutex_;
  BVArray<Record> records_ BV_GUARDED_BY(mutex_);
};
