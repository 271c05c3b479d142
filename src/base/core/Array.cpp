/*
 * Allocates, resizes and frees the blocks behind BVArray, and decides how far a full one grows.
 * The pointers passed in and out are to the first element; the head with the counters lies just
 * before it, so each function steps over it.
 */
#include "base/core/Array.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr i32 kGrowthLimit = 10000;  // up to here a full block doubles

}  // namespace

void BVArrayBase::RaiseIndex(i32 line) {
  BVRaise(BVError::IndexError, "BVArray", line);
}

void BVArrayBase::RaiseCapacity() {
  BVRaise(BVError::ArgErr, "BVArray", __LINE__, "the capacity is smaller than the count");
}

void* BVArrayBase::NewBlock(i32 capacity, std::size_t elementSize) {
  void* block = std::malloc(sizeof(Head) + elementSize * static_cast<u32>(capacity));
  if (!block) BVRaise(BVError::MemFullErr, "BVArray", __LINE__);
  return new (block) Head{1, 0, capacity} + 1;
}

void* BVArrayBase::ResizeBlock(void* data, i32 capacity, std::size_t elementSize) {
  void* block = std::realloc(static_cast<Head*>(data) - 1,
                             sizeof(Head) + elementSize * static_cast<u32>(capacity));
  // A failed realloc leaves the old block valid, and the array still owns it.
  if (!block) BVRaise(BVError::MemFullErr, "BVArray", __LINE__);
  Head* head = static_cast<Head*>(block);
  head->capacity = capacity;
  return head + 1;
}

void BVArrayBase::FreeBlock(void* data) {
  std::free(static_cast<Head*>(data) - 1);
}

i32 BVArrayBase::GetGrownCapacity(i64 count) {
  if (count > INT32_MAX) BVRaise(BVError::MemFullErr, "BVArray", __LINE__);
  // Takes the count needed, not the old capacity: 5 gives 10, 12287 gives 22287, and 22288 gives
  // 33432, as half of it now exceeds 10000.
  if (count < kGrowthLimit) return static_cast<i32>(2 * count);
  return static_cast<i32>(std::min<i64>(count + std::max<i64>(kGrowthLimit, count / 2), INT32_MAX));
}

template class BVArray<u8>;
template class BVArray<u16>;
template class BVArray<i32>;
template class BVArray<u32>;
template class BVArray<double>;
