// What the program is asked to do.
#pragma once

#include <map>
#include <string>

#include "base/io/FileSpec.h"

struct Request {
  // With their "-" or "--": configurations, which may come from elsewhere, choose those with one.
  std::map<std::string, BVString> options;
  std::string task;  // the last of them, before the files
  BVFileSpec input, output;
  u64 size = 0;  // of the input as it came

  BVString Get(const char* name) const {
    const auto option = options.find(name);
    return option == options.end() ? BVString() : option->second;
  }
};
