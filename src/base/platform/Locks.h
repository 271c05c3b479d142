// The guards for shared state. A mutex may be locked again by the thread that holds it; a spin
// guard works on a plain counter that lives beside what it guards, and is meant for very short
// sections; a semaphore counts, and one with a name serialises the processes of a user. Guards
// belong to the scope and the thread that made them. A null handle means no lock: every function
// here accepts it and does nothing.
#pragma once

#include <atomic>

#include "base/core/Types.h"

class BVString;

// A mutex or a semaphore. Whoever made it closes it with BVThreads::CloseHandle.
class BVWaitObject;

constexpr u32 kWaitForever = 0xFFFFFFFF;

class BVThreads {
 public:
  static BVWaitObject* NewMutex();
  static BVWaitObject* NewSemaphore(u32 initialCount);
  // One holder at a time among all processes of the user; the kernel frees it when its holder dies.
  // The initial count must be 1, or error 1. Null when there is no folder to keep the lock in.
  static BVWaitObject* NewNamedSemaphore(const BVString& name, u32 initialCount);
  // Frees one place of a semaphore, or one lock of a mutex.
  static void ReleaseSemaphore(BVWaitObject* handle);
  // False only when the time ran out; 0 tries once.
  static bool WaitForObject(BVWaitObject* handle, u32 milliseconds);
  static void CloseHandle(BVWaitObject* handle);
  static u32 GetCurrentThreadID();
};

class BVMutexLock {
 public:
  explicit BVMutexLock(BVWaitObject* mutex) : mutex_(mutex) { Lock(); }
  ~BVMutexLock() {
    while (locks_ > 0) Unlock();
  }
  BVMutexLock(const BVMutexLock&) = delete;
  BVMutexLock& operator=(const BVMutexLock&) = delete;

  void Lock();
  // Gives back one lock of this guard, if it has any left; the destructor gives back the rest.
  void Unlock();

 private:
  BVWaitObject* mutex_;
  i32 locks_ = 0;
};

// Each guard counts itself in the counter, 0 being free. Without a time-out and an abort flag the
// guard always ends up holding the lock. With one of them it may have given up instead: it is then
// still counted until it goes, and IsHeld tells.
class BVSpinLock {
 public:
  explicit BVSpinLock(i32* counter, i32 sleepMilliseconds = 0, u32 timeout = 0,
                      const u8* abort = nullptr)
      : counter_(counter) {
    i32 free = 0;
    held_ = std::atomic_ref<i32>(*counter).compare_exchange_strong(free, 1);
    if (!held_) Wait(sleepMilliseconds, timeout, abort);
  }
  ~BVSpinLock() { std::atomic_ref<i32>(*counter_).fetch_sub(1); }
  BVSpinLock(const BVSpinLock&) = delete;
  BVSpinLock& operator=(const BVSpinLock&) = delete;

  bool IsHeld() const { return held_; }

 private:
  void Wait(i32 sleepMilliseconds, u32 timeout, const u8* abort);

  i32* counter_;
  bool held_;
};

// Holds one place of a semaphore while it lives.
class BVSemaphoreLock {
 public:
  // Opens the named semaphore for the life of this guard. With a log channel that is switched on,
  // a wait is written there. A time-out raises error 73 if asked to, else the guard holds nothing.
  BVSemaphoreLock(const BVString& name, u32 initialCount, u32 timeout, bool throwOnTimeout,
                  i32 logChannel = -1);
  BVSemaphoreLock(BVWaitObject* semaphore, u32 timeout, bool throwOnTimeout);
  ~BVSemaphoreLock();
  BVSemaphoreLock(const BVSemaphoreLock&) = delete;
  BVSemaphoreLock& operator=(const BVSemaphoreLock&) = delete;

  bool IsHeld() const { return acquired_; }

 private:
  void WaitFor(u32 timeout, bool throwOnTimeout);

  BVWaitObject* semaphore_;
  bool ownsHandle_;
  bool acquired_ = false;
};
