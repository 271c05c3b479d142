/*
 * Provides mutexes, semaphores and a spin lock, and objects that hold a lock for a while.
 * BVThreads hands out BVWaitObject pointers, which CloseHandle deletes; its calls and the lock
 * objects take null as nothing to wait for. BVMutexLock and BVSemaphoreLock remember what they
 * have got and give back just that.
 */
#include "base/platform/Locks.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <unistd.h>

#include "base/core/Debug.h"
#include "base/core/String.h"
#include "base/platform/Ticks.h"
#include "base/platform/WaitObject.h"

namespace {

constexpr u32 kHighestCount = 10000;

class Mutex : public BVWaitObject {
 public:
  bool Wait(u32 milliseconds) override {
    if (milliseconds == kWaitForever) {
      mutex_.lock();
      return true;
    }
    const u32 start = GetTicks();
    // std::recursive_mutex has no wait with a limit, so this tries again after each tick. With 0
    // milliseconds it tries once and gives up.
    while (!mutex_.try_lock()) {
      if (GetTicksSince(start) >= milliseconds) return false;
      SleepTicks(1);
    }
    return true;
  }
  void Release() override { mutex_.unlock(); }

 private:
  std::recursive_mutex mutex_;
};

class Semaphore : public BVWaitObject {
 public:
  explicit Semaphore(u32 count) : count_(count) {}

  bool Wait(u32 milliseconds) override {
    std::unique_lock lock(mutex_);
    const auto isFree = [this] { return count_ > 0; };
    // Handled apart, as kWaitForever would otherwise count as a number of milliseconds.
    if (milliseconds == kWaitForever) {
      released_.wait(lock, isFree);
    } else if (!released_.wait_for(lock, std::chrono::milliseconds(milliseconds), isFree)) {
      return false;
    }
    --count_;
    return true;
  }

  void Release() override {
    // Told under the lock: once the count is up, the waiter may close the semaphore.
    std::lock_guard lock(mutex_);
    // At the highest count a further Release adds nothing and raises no error.
    if (count_ < kHighestCount) ++count_;
    released_.notify_one();
  }

 private:
  std::mutex mutex_;
  std::condition_variable released_;
  u32 count_;
};

}  // namespace

BVWaitObject* BVThreads::NewMutex() {
  return new Mutex;
}

BVWaitObject* BVThreads::NewSemaphore(u32 initialCount) {
  return new Semaphore(initialCount);
}

BVWaitObject* BVThreads::NewNamedSemaphore(const BVString& name, u32 initialCount) {
  if (initialCount != 1) {
    BVRaise(BVError::UndefProc, "BVThreads", __LINE__, "A named semaphore has one place");
  }
  return OpenNamedLock(name.CStr());
}

void BVThreads::ReleaseSemaphore(BVWaitObject* handle) {
  if (handle) handle->Release();
}

bool BVThreads::WaitForObject(BVWaitObject* handle, u32 milliseconds) {
  return !handle || handle->Wait(milliseconds);
}

void BVThreads::CloseHandle(BVWaitObject* handle) {
  // By now nobody may hold the object or wait for it.
  delete handle;
}

u32 BVThreads::GetCurrentThreadID() {
  return static_cast<u32>(gettid());
}

void BVMutexLock::Lock() {
  if (!mutex_) return;
  mutex_->Wait(kWaitForever);
  // Both changes of locks_ happen while the mutex is held. It counts what this object took, so one
  // Unlock too many does nothing.
  ++locks_;
}

void BVMutexLock::Unlock() {
  if (locks_ == 0) return;
  --locks_;
  mutex_->Release();
}

// A waiter stays out of the counter until it reads 0. If it counted itself while it waits, waiters
// would keep the counter up for each other and hardly anyone would ever get in.
void BVSpinLock::Wait(i32 sleepMilliseconds, u32 timeout, const u8* abort) {
  // A timeout of 0 sets no limit, so the clock is not needed.
  const u32 start = timeout ? GetTicks() : 0;
  std::atomic_ref<i32> counter(*counter_);
  for (i32 turn = 0;; ++turn) {
    const bool isAborted =
        abort && std::atomic_ref<u8>(const_cast<u8&>(*abort)).load(std::memory_order_acquire);
    if (isAborted || (timeout && GetTicksSince(start) > timeout)) {
      // Both ways out raise the counter by one: with one holder, giving up makes it 2, while
      // taking the lock turns 0 into 1. Only held_ tells them apart.
      counter.fetch_add(1);
      return;
    }
    if (sleepMilliseconds > 0) {
      SleepTicks(sleepMilliseconds);
    } else if (turn < 64) {
      __builtin_ia32_pause();
    } else if (turn < 128) {
      std::this_thread::yield();
    } else {
      // The holder has lost its processor; a waiter that spins on could be what keeps it away.
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    // A failed exchange writes the value it found into free, so free starts at 0 on each turn. The
    // plain load in front keeps waiters from writing to the shared counter while it is taken.
    i32 free = 0;
    if (counter.load(std::memory_order_relaxed) == 0 && counter.compare_exchange_strong(free, 1)) {
      held_ = true;
      return;
    }
  }
}

BVSemaphoreLock::BVSemaphoreLock(const BVString& name, u32 initialCount, u32 timeout,
                                 bool throwOnTimeout, i32 logChannel)
    : semaphore_(BVThreads::NewNamedSemaphore(name, initialCount)), ownsHandle_(true) {
  if (!semaphore_) return;
  const bool isLogged = BVDebug::IsEnabled(logChannel);
  // With logging on, a try without waiting comes first, so that the messages appear just where
  // there is a wait.
  acquired_ = isLogged && semaphore_->Wait(0);
  if (acquired_) return;
  if (isLogged) BVDebug::Printf(logChannel, "waiting for semaphore: %s", name.CStr());
  WaitFor(timeout, throwOnTimeout);
  if (isLogged) BVDebug::Printf(logChannel, "waiting complete for semaphore: %s", name.CStr());
}

BVSemaphoreLock::BVSemaphoreLock(BVWaitObject* semaphore, u32 timeout, bool throwOnTimeout)
    : semaphore_(semaphore), ownsHandle_(false) {
  if (semaphore_) WaitFor(timeout, throwOnTimeout);
}

BVSemaphoreLock::~BVSemaphoreLock() {
  if (acquired_) semaphore_->Release();
  if (ownsHandle_) delete semaphore_;
}

void BVSemaphoreLock::WaitFor(u32 timeout, bool throwOnTimeout) {
  // For constructors alone: raising deletes an owned handle, and a destructor that ran later would
  // delete it again.
  acquired_ = semaphore_->Wait(timeout);
  if (acquired_ || !throwOnTimeout) return;
  if (ownsHandle_) delete semaphore_;  // no destructor follows a constructor that raises
  BVRaise(BVError::Timeout, "BVSemaphoreLock", __LINE__);
}
