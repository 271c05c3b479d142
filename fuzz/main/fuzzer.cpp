// What libFuzzer calls.
#include "base/core/Error.h"
#include "base/core/Types.h"
#include "fuzz/Fuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
  try {
    Fuzz(std::string(reinterpret_cast<const char*>(data), size));
  } catch (const BVError&) {
  }
  return 0;
}
