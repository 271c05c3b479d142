// Hands all files of the named folders to a fuzzer, so that a file that once broke a parser is
// tested for ever, with any compiler.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "base/core/Types.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size);

int main(int argc, char** argv) {
  int count = 0;
  for (int i = 1; i < argc; ++i) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(argv[i])) {
      if (!entry.is_regular_file()) continue;
      std::ifstream file(entry.path(), std::ios::binary);
      const std::string data(std::istreambuf_iterator<char>(file), {});
      std::printf("%s\n", entry.path().c_str());
      std::fflush(stdout);
      LLVMFuzzerTestOneInput(reinterpret_cast<const u8*>(data.data()), data.size());
      ++count;
    }
  }
  std::printf("%d files\n", count);
  return count ? 0 : 1;
}
