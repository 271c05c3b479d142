#include "base/io/TemporaryFolder.h"

#include <filesystem>

#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"

BVTemporaryFolder::BVTemporaryFolder(const BVString& word)
    : spec_(BVFileSpec::MakeTemporary(word, BVFileSpec::kUnknown)) {
  BVSystem::CreateDirectory(spec_);
}

BVTemporaryFolder::~BVTemporaryFolder() {
  if (BVGlobalSettings::GetBool("KeepTempFiles")) return;
  // What an ended program had started may write a moment longer.
  std::error_code error;
  for (i32 i = 0; i < 50; ++i) {
    std::filesystem::remove_all(spec_.GetPath().CStr(), error);
    if (!error) return;
    BVSystem::Sleep(10);
  }
}
