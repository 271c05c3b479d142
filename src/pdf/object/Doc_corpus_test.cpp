// Files of other projects' tests: odd, damaged and hostile ones among them.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>

#include "base/io/File.h"
#include "pdf/object/Doc_test.h"

namespace {

void ReadAllObjects(PDFDoc& doc) {
  for (i32 i = 1; i < doc.GetObjectCount(); ++i) {
    try {
      const PDFObj& value = doc.GetObject(static_cast<u32>(i));
      if (value.GetOwnType() == PDFObj::kStream) ReadData(value);
    } catch (const BVError&) {
      // One bad stream does not keep the others from being used.
    }
  }
}

TEST(PDFCorpus, EveryFileEndsInADocumentOrAnError) {
  const std::filesystem::path folder = std::filesystem::path(std::getenv("TINTORA_DATA")) / "pdf";
  if (!std::filesystem::is_directory(folder)) GTEST_SKIP() << "no " << folder;
  // Made by fuzzers, or without any object that could be a catalog.
  const std::string hopeless[] = {"bad-direct-root", "bad17",      "fuzz-16214", "inspect",
                                  "issue-100",       "issue-141a", "issue-141b", "issue-146",
                                  "issue-150",       "issue-263",  "issue-335a", "issue-335b",
                                  "issue-99",        "issue-99b"};
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (file.path().extension() != ".pdf") continue;
    const BVFileSpec spec(file.path().c_str());
    for (const auto mode : {PDFDoc::kByXrefOrScan, PDFDoc::kByScan}) {
      PDFDoc doc;
      std::string fault;
      try {
        doc.OpenAndRepair(BVNew<BVFile>(spec, BVFile::kRead), mode);
        ReadAllObjects(doc);
      } catch (const BVError& error) {
        fault = error.GetMessage();
      }
      const bool isHopeless = std::ranges::count(hopeless, file.path().stem().string()) > 0;
      EXPECT_EQ(!fault.empty(), isHopeless) << file.path() << " " << fault;
    }
  }
}

}  // namespace
