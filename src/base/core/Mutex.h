// Mutexes that clang checks when it compiles: what says BV_GUARDED_BY(mutex_) is touched by none
// but the holder of that mutex, and what says BV_NEEDS(mutex_) is called by none but the holder.
//
//   BVString GetName() const {
//     const BVLock lock(mutex_);
//     return name_;
//   }
//   mutable BVMutex mutex_;
//   BVString name_ BV_GUARDED_BY(mutex_);
#pragma once

#include <mutex>

#ifdef __clang__
#define BV_THREAD_SAFETY(attribute) __attribute__((attribute))
#else
#define BV_THREAD_SAFETY(attribute)
#endif
#define BV_GUARDED_BY(mutex) BV_THREAD_SAFETY(guarded_by(mutex))
#define BV_NEEDS(mutex) BV_THREAD_SAFETY(requires_capability(mutex))

template <class Mutex>
class BV_THREAD_SAFETY(capability("mutex")) BVCheckedMutex : public Mutex {};

using BVMutex = BVCheckedMutex<std::mutex>;
using BVRecursiveMutex = BVCheckedMutex<std::recursive_mutex>;

// Holds the mutex while it lives, but for the time between `unlock` and `lock`.
template <class Mutex>
class BV_THREAD_SAFETY(scoped_lockable) BVLock : public std::unique_lock<Mutex> {
 public:
  explicit BVLock(BVCheckedMutex<Mutex>& mutex) BV_THREAD_SAFETY(acquire_capability(mutex))
      : std::unique_lock<Mutex>(mutex) {}
  ~BVLock() BV_THREAD_SAFETY(release_capability()) {}

  void lock() BV_THREAD_SAFETY(acquire_capability()) { std::unique_lock<Mutex>::lock(); }
  void unlock() BV_THREAD_SAFETY(release_capability()) { std::unique_lock<Mutex>::unlock(); }
};
