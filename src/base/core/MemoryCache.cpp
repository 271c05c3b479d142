/*
 * Keeps returned blocks in an array of slots and hands them out again before it turns to malloc.
 * GetBlock and PutBlock touch the slots only between a successful Enter and its Leave; when Enter
 * fails they go straight to malloc or free.
 */
#include "base/core/MemoryCache.h"

#include <cstdlib>

BVMemoryCacheBase::~BVMemoryCacheBase() {
  SetSlotCount(0);
}

bool BVMemoryCacheBase::Enter() {
  // The count is tested first, so a cache without slots leaves the flag alone and ChooseSlot never
  // divides by 0.
  return slotCount_ > 0 && __atomic_exchange_n(&busy_, 1, __ATOMIC_ACQUIRE) == 0;
}

void BVMemoryCacheBase::Leave() {
  __atomic_store_n(&busy_, 0, __ATOMIC_RELEASE);
}

void BVMemoryCacheBase::Clear() {
  for (i32 i = 0; i < slotCount_; ++i) {
    std::free(slots_[i].block);
    slots_[i] = {};
  }
}

void BVMemoryCacheBase::SetSlotCount(i32 count) {
  Clear();
  delete[] slots_;
  slotCount_ = count > 0 ? count : 0;
  slots_ = slotCount_ ? new Slot[static_cast<u32>(slotCount_)]() : nullptr;
}

void* BVMemoryCacheBase::GetBlock(u64 size, u64* upper) {
  if (size == 0) return nullptr;
  void* block = nullptr;
  if (Enter()) {
    // Without `upper` only a block of exactly `size` elements fits.
    const u64 most = upper ? *upper : size;
    for (i32 i = 0; i < slotCount_ && !block; ++i) {
      Slot& slot = slots_[i];
      if (!slot.block || slot.size < size || slot.size > most) continue;
      block = slot.block;
      if (upper) *upper = slot.size;
      slot = {};
    }
    Leave();
  }
  if (block) return block;
  if (upper) *upper = size;
  u64 bytes;
  return __builtin_mul_overflow(size, elementSize_, &bytes) ? nullptr : std::malloc(bytes);
}

// A multiply-with-carry generator.
u32 BVMemoryCacheBase::ChooseSlot() {
  const u32 slot = ((z_ << 16) + w_) % static_cast<u32>(slotCount_);
  z_ = 36969 * (z_ & 0xFFFF) + (z_ >> 16);
  w_ = 18000 * (w_ & 0xFFFF) + (w_ >> 16);
  return slot;
}

void BVMemoryCacheBase::PutBlock(void* block, u64 size) {
  if (block && size > 0 && Enter()) {
    Slot& slot = slots_[ChooseSlot()];
    void* former = slot.block;
    slot = {block, size};
    Leave();
    // From here on `block` is what the slot held before; it may be null, which free ignores.
    block = former;
  }
  std::free(block);
}
