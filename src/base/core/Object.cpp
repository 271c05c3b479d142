#include "base/core/Object.h"

#include <cassert>

namespace {

// One counter for a few threads each, so that threads making many objects do not wait for each
// other's cache line.
constexpr u32 kCounters = 32;
struct alignas(64) Counter {
  i64 living = 0;
};
Counter counters[kCounters];

// This costs as much as a small object, so only builds with assertions do it.
void CountObject(i64 change) {
#ifndef NDEBUG
  static u32 threads = 0;
  thread_local const u32 slot = AtomicIncrement(&threads) % kCounters;
  __atomic_fetch_add(&counters[slot].living, change, __ATOMIC_RELAXED);
#endif
}

}  // namespace

BVCastBase::~BVCastBase() = default;

BVCastBase* BVCastBase::Cast(const char* className) {
  return IsClassName(className, kClassName) ? this : nullptr;
}

const char* BVCastBase::ClassName() const {
  return kClassName;
}

BVObject::BVObject() noexcept {
  CountObject(1);
}

BVObject::BVObject(const BVString& name) noexcept : name_(name) {
  CountObject(1);
}

BVObject::BVObject(const BVObject& other) noexcept : BVCastBase(other), name_(other.name_) {
  CountObject(1);
}

BVObject& BVObject::operator=(const BVObject& other) noexcept {
  name_ = other.name_;
  return *this;
}

BVObject::~BVObject() {
  // Else somebody holds an object from the stack and will let go of it after its end. Once the
  // function has returned, the address sanitizer doesn't see that either.
  assert(GetRefCount() <= 1);
  CountObject(-1);
}

void BVObject::SetName(const BVString& name) {
  name_ = name;
}

BVString BVObject::GetName() const {
  return name_;
}

i64 BVObject::CountLiving() {
  i64 living = 0;
  for (const Counter& counter : counters)
    living += __atomic_load_n(&counter.living, __ATOMIC_RELAXED);
  return living;
}
