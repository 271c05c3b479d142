// What stands behind the handles of mutexes and semaphores.
#pragma once

#include <string>

#include "base/core/Types.h"

class BVWaitObject {
 public:
  virtual ~BVWaitObject() = default;
  // False when the time ran out; kWaitForever waits without limit.
  virtual bool Wait(u32 milliseconds) = 0;
  virtual void Release() = 0;
};

// One holder at a time among the processes of a user and their threads: a lock file, which the
// kernel frees when its holder dies. Null when no folder can hold the file.
BVWaitObject* OpenNamedLock(const std::string& name);
