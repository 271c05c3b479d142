// Keeps a few freed blocks of memory for the next who asks. A call that finds another thread inside
// passes by and allocates or frees, so that nobody ever waits. Worth its while for large blocks
// that come and go; for small ones malloc is quicker, and strings do without.
#pragma once

#include "base/core/Atomic.h"

class BVMemoryCacheBase {
 public:
  BVMemoryCacheBase(const BVMemoryCacheBase&) = delete;
  BVMemoryCacheBase& operator=(const BVMemoryCacheBase&) = delete;
  virtual ~BVMemoryCacheBase();

  // These two are for the owner, while nobody else uses the cache.
  void Clear();
  void SetSlotCount(i32 count);  // 0 keeps nothing

 protected:
  explicit BVMemoryCacheBase(u32 elementSize) : elementSize_(elementSize) {}
  void* GetBlock(u64 size, u64* upper);
  void PutBlock(void* block, u64 size);

 private:
  struct Slot {
    void* block;
    u64 size;
  };

  bool Enter();
  void Leave();
  u32 ChooseSlot();

  Slot* slots_ = nullptr;
  i32 slotCount_ = 0;
  u32 busy_ = 0;
  u32 elementSize_;
  u32 z_ = 521288629, w_ = 362436069;  // spread returned blocks over the slots
};

template <class T>
class BVMemoryCache : public BVMemoryCacheBase {
 public:
  explicit BVMemoryCache(i32 slotCount = 0) : BVMemoryCacheBase(sizeof(T)) {
    SetSlotCount(slotCount);
  }
  // A block for at least `size` elements, not cleared; null for none, or when memory is short. With
  // `upper` a kept block may be larger, up to that size; it receives the size of the block.
  T* Get(u64 size, u64* upper = nullptr) { return static_cast<T*>(GetBlock(size, upper)); }
  // Takes a block of Get, or one of malloc, with its size.
  void Put(T* block, u64 size) { PutBlock(block, size); }
};
