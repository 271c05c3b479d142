/*
 * Computes MD5 digests of files and texts and keeps one record for each file name under a lock.
 * Update finds or adds the record and then digests the file; both digest functions end in the same
 * formatting.
 */
#include "base/io/CheckSumMgr.h"

#include "base/core/MD5.h"
#include "base/io/File.h"

namespace {

BVString FinishDigest(MD5Context& context) {
  u8 digest[16];
  MD5Final(digest, context);
  BVString text;
  text.SetHexBytes(digest, sizeof digest);
  return text.ToUpper();
}

i32 FindName(const BVArray<BVCheckSumMgr::Record>& records, const BVString& name) {
  for (i32 i = 0; i < records.GetCount(); ++i) {
    if (records.GetAt(i).name == name) return i;
  }
  return -1;
}

}  // namespace

BVCheckSumMgr* BVCheckSumMgr::GetInstance() {
  // Created at first use and not deleted, so it still serves code that runs while the process
  // ends.
  static BVCheckSumMgr* instance = new BVCheckSumMgr;
  return instance;
}

void BVCheckSumMgr::Update(const BVFileSpec& file) {
  const BVLock lock(mutex_);
  const BVString name = file.GetName();
  i32 index = FindName(records_, name);
  if (index < 0) {
    index = records_.GetCount();
    // Added before the file is read: if reading raises an error, the record stays with an empty
    // checksum.
    records_.Add({name, {}});
  }
  records_[index].checksum = FileChecksum(file);
}

i32 BVCheckSumMgr::Find(const BVFileSpec& file) const {
  const BVLock lock(mutex_);
  // Records are only appended, so an index stays valid.
  return FindName(records_, file.GetName());
}

BVArray<BVCheckSumMgr::Record> BVCheckSumMgr::GetRecords() const {
  const BVLock lock(mutex_);
  return records_;
}

BVString BVCheckSumMgr::FileChecksum(const BVFileSpec& file) {
  BVFile stream(file, BVFile::kRead);
  MD5Context context;
  MD5Init(context);
  u8 buffer[1 << 14];
  while (const u64 count = stream.Read(buffer, sizeof buffer)) MD5Update(context, buffer, count);
  return FinishDigest(context);
}

BVString BVCheckSumMgr::TextChecksum(const BVString& bytes) {
  MD5Context context;
  MD5Init(context);
  MD5Update(context, bytes.CStr(), static_cast<size_t>(bytes.GetLength()));
  return FinishDigest(context);
}
