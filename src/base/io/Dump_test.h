// Compares what a test prints with a text that stands beside its fixture, so that a change of
// behaviour shows as a difference between two texts. With TINTORA_WRITE_DUMPS=1 in the environment
// the test writes the text anew.
#pragma once

#include <cstdlib>
#include <gtest/gtest.h>

#include "base/io/File.h"

inline void ExpectDump(const BVString& text, const char* path) {
  const BVFileSpec file(path);
  if (std::getenv("TINTORA_WRITE_DUMPS")) {
    BVFile stream(file);
    stream.Open(BVFile::kWrite);
    stream.WriteString(text);
    stream.Close();
  }
  BVFile stream(file, BVFile::kRead);
  EXPECT_STREQ(text.CStr(), stream.ReadString().CStr()) << path;
}
