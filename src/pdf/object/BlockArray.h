// A table that grows without moving its elements, and takes memory only where something was
// written: what lies between is one shared default element.
#pragma once

#include "base/core/Array.h"
#include "base/core/Error.h"

template <class T>
class BVBlockArray {
 public:
  BVBlockArray() = default;
  BVBlockArray(const BVBlockArray&) = delete;
  BVBlockArray& operator=(const BVBlockArray&) = delete;
  ~BVBlockArray() { SetCount(0); }

  i32 GetCount() const { return count_; }
  // Elements that the table gains are in their default state, and so is one beyond its end.
  void SetCount(i32 count);
  const T& GetAt(i32 index) const {
    const u32 place = static_cast<u32>(index);
    const T* block = place < static_cast<u32>(count_) ? blocks_.GetData()[place / kSize] : nullptr;
    return block ? block[place % kSize] : GetDefault();
  }
  // Grows the table when needed. A negative index is error 7.
  T& ElementAt(i32 index);

 private:
  static constexpr i32 kSize = 128;

  static const T& GetDefault() {
    static const T value{};
    return value;
  }

  i32 count_ = 0;
  BVArray<T*> blocks_;
};

template <class T>
void BVBlockArray<T>::SetCount(i32 count) {
  if (count < 0) BVRaise(BVError::IndexError, "BVBlockArray", __LINE__);
  const i32 blockCount = (count + kSize - 1) / kSize;
  for (i32 i = blockCount; i < blocks_.GetCount(); ++i) delete[] blocks_.GetAt(i);
  if (count < count_ && count % kSize != 0) {
    if (T* last = blocks_.GetAt(blockCount - 1)) {
      for (i32 i = count % kSize; i < kSize; ++i) last[i] = T{};
    }
  }
  blocks_.SetSize(blockCount);
  count_ = count;
}

template <class T>
T& BVBlockArray<T>::ElementAt(i32 index) {
  if (index < 0) BVRaise(BVError::IndexError, "BVBlockArray", __LINE__);
  if (index >= count_) SetCount(index + 1);
  T*& block = blocks_.ElementAt(index / kSize);
  if (!block) block = new T[kSize]();
  return block[index % kSize];
}
