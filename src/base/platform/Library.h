// A shared library, loaded while the object lives. Loading runs the library's own start-up code, so
// the path is the caller's responsibility.
#pragma once

#include "base/io/FileSpec.h"

class BVLibrary {
 public:
  // A name without a folder is looked up as the system does, then beside this library and beside
  // the host's executable; never in the current folder. Null when it cannot be loaded.
  static BVLibrary* Create(const BVFileSpec& file);
  void Delete() { delete this; }
  BVLibrary(const BVLibrary&) = delete;
  BVLibrary& operator=(const BVLibrary&) = delete;

  void* GetFunction(const char* name) const;  // null when there is none of that name
  const BVFileSpec& GetFileSpec() const { return file_; }

 private:
  BVLibrary(const BVFileSpec& file, void* module) : file_(file), module_(module) {}
  ~BVLibrary();

  BVFileSpec file_;
  void* module_;
};
