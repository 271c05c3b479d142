// A file that others rely on: it is written beside its place, and Complete puts it there in one
// step. Without that call the new file goes, and what stood in its place stays as it was. Devices,
// pipes, and files in folders that take no new ones get the bytes at the end. A draft (see
// BVFileSpec) is such a file already, and written where its bytes wait.
#pragma once

#include <string>

#include "base/io/File.h"

class BVNewFile : public BVFile {
 public:
  explicit BVNewFile(const BVFileSpec& target);  // opens on first use
  ~BVNewFile() override;

  // Closes the file, with the errors of Close, and makes it take its place; else error 68. What
  // nobody can make again should be `kept`: a power failure then leaves the old file or the new
  // one, at the price of waiting for the disk.
  void Complete(bool kept = false);

 private:
  BVNewFile(const BVFileSpec& target, const std::string& place);

  const std::string place_;  // empty for one that stays where it is written
  bool isComplete_ = false;
};
