// What stands behind the handles of mutexes and semaphores.
#pragma once

#include "base/core/Types.h"

class BVWaitObject {
 public:
  virtual ~BVWaitObject() = default;
  // False when the time ran out; kWaitForever waits without limit.
  virtual bool Wait(u32 milliseconds) = 0;
  virtual void Release() = 0;
};
