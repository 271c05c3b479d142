// What libFuzzer calls.
#include <memory>
#include <new>
#include <string>

#include "base/core/Error.h"
#include "base/core/JobMemory.h"
#include "base/core/Types.h"
#include "fuzz/Fuzz.h"

// Runs one input with a job memory of 512 MiB in scope. Refusals and failed allocations count as
// normal ends; other exceptions escape as findings.
extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
  const BVJobMemory::Scope memory(std::make_shared<BVJobMemory>(i64{512} << 20));
  try {
    Fuzz(std::string(reinterpret_cast<const char*>(data), size));
  } catch (const BVError&) {
  } catch (const std::bad_alloc&) {
  }
  return 0;
}
