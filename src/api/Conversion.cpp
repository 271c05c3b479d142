// Converting files: the handles that need no colour server.
#include "api/Frame.h"
#include "base/settings/DataBase.h"

namespace {

// The choices that make a configuration, as a host sets them.
class BVAutoSetupOptions : public BVDataBase {};

BVAutoSetupOptions* FromHandle(BVAutoSetupRef handle) {
  return reinterpret_cast<BVAutoSetupOptions*>(handle);
}

}  // namespace

BVAutoSetupRef BVNewAutoSetupRef(void) {
  return MakeForHost([] { return reinterpret_cast<BVAutoSetupRef>(new BVAutoSetupOptions); });
}

void BVFreeAutoSetupRef(BVAutoSetupRef setup) {
  if (setup) FromHandle(setup)->Release();
}

int32_t BVAutoSetupSetOption(BVAutoSetupRef setup, const char* name, const char* value) {
  if (!setup || !name || !value) return BVError::ArgErr;
  return RunExport([&] { FromHandle(setup)->SetString(name, value); });
}
