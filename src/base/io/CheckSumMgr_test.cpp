/*
 * Checks that updating a file again replaces its digest, and that a missing file leaves an empty
 * record.
 */
#include "base/io/CheckSumMgr.h"

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"

namespace {

using CheckSumMgr = TestFolder;

TEST_F(CheckSumMgr, KeepsOneRecordForAName) {
  BVCheckSumMgr sums;
  const BVFileSpec file(Put("library", "").c_str());
  sums.Update(file);
  // The MD5 digest of no bytes at all.
  EXPECT_EQ(sums.GetRecords()[0].checksum, "D41D8CD98F00B204E9800998ECF8427E");
  // More than one read buffer: pieces of 16384, 16384 and 7232 bytes.
  Put("library", std::string(40000, 'a'));
  sums.Update(file);
  ASSERT_EQ(sums.GetRecords().GetCount(), 1);
  EXPECT_EQ(sums.GetRecords()[0].checksum,
            BVCheckSumMgr::TextChecksum(std::string(40000, 'a').c_str()));
  const BVFileSpec missing((folder + "missing").c_str());
  EXPECT_ERROR(BVError::FileNotOpen, sums.Update(missing));
  EXPECT_EQ(sums.GetRecords()[sums.Find(missing)].checksum, "");
}

}  // namespace
