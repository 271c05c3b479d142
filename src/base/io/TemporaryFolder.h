// A folder of its own for an outside program, which takes it for that of all temporary files. It
// goes with all that the program leaves in it, also when that was ended by force.
#pragma once

#include "base/io/FileSpec.h"

class BVTemporaryFolder {
 public:
  explicit BVTemporaryFolder(const BVString& word);  // which stands in its name
  BVTemporaryFolder(const BVTemporaryFolder&) = delete;
  BVTemporaryFolder& operator=(const BVTemporaryFolder&) = delete;
  ~BVTemporaryFolder();  // keeps it if "KeepTempFiles" is true

  const BVFileSpec& GetSpec() const { return spec_; }
  BVFileSpec GetFile(const BVString& name) const {
    return BVFileSpec(spec_.GetPath() + "/" + name);
  }

 private:
  const BVFileSpec spec_;
};
