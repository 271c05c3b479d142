/*
 * Implements a vector of integers whose values lie in a small array inside the object, or in a
 * heap block once they outgrow it; `data_` points to whichever is in use, and SetSize is where it
 * changes. Arithmetic runs in 64 bits and is cut to the element type when stored or returned, so
 * results wrap. Methods that take a range pass it through FindRange first, which turns negative
 * ends into the whole remaining range. Sizes that differ, bad positions and division by zero are
 * raised as errors.
 */
#include "base/core/Templates.h"

#include <algorithm>

void BVRaiseEmptyPtr() {
  BVRaise(BVError::PtrInvalid, "BVPtr", __LINE__);
}

namespace {

// One value of a range into its sum. Sums are counted in 64 unsigned bits and cut at the end, which
// gives what the element type would, without undefined overflows on the way.
u64 Accumulate(u64 sum, i64 value, i32 mode) {
  // Elements have at most 32 bits, so neither a value nor a difference of two can overflow when
  // negated here.
  const u64 size = static_cast<u64>(value < 0 ? -value : value);
  // Mode 0 keeps the largest size, 1 adds the sizes, 2 adds their squares without taking a root: 3
  // and -4 give 4, 7 and 25. An unknown mode is noticed only when there is a value to add.
  switch (mode) {
    case 0:
      return std::max(sum, size);
    case 1:
      return sum + size;
    case 2:
      return sum + size * size;
    default:
      BVRaise(BVError::ArgErr, "BVVectorTmpl", __LINE__);
  }
}

}  // namespace

template <class T>
BVVectorTmpl<T>::~BVVectorTmpl() {
  // Only a heap block is owned separately; the inside array goes with the object.
  if (data_ != inside_) delete[] data_;
}

template <class T>
void BVVectorTmpl<T>::SetSize(i32 size) {
  size = std::max(size, 0);
  if (size == size_) return;
  // The brackets at the end set new elements to zero. If the allocation throws, the vector has not
  // been touched yet.
  T* data = size <= kInside ? inside_ : new T[static_cast<u32>(size)]();
  const i32 kept = std::min(size, size_);
  // When both sizes fit inside, the values are already in place.
  if (data != data_) std::copy_n(data_, kept, data);
  // Clears everything behind the kept values, so that elements dropped earlier do not reappear
  // when the vector grows again within the inside array.
  if (size <= kInside) std::fill(inside_ + kept, inside_ + kInside, T());
  // The old block may go only now, after its values have been copied.
  if (data_ != inside_) delete[] data_;
  data_ = data;
  size_ = size;
}

template <class T>
BVVectorTmpl<T>& BVVectorTmpl<T>::operator=(const BVVectorTmpl& other) {
  if (this != &other) Set(other.data_, other.size_);
  return *this;
}

template <class T>
void BVVectorTmpl<T>::Set(const T* values, i32 size) {
  // May free or clear the old storage, so `values` must not point into this vector when the size
  // changes. A negative size becomes 0, which is why the copy goes by `size_`.
  SetSize(size);
  std::copy_n(values, size_, data_);
}

template <class T>
T& BVVectorTmpl<T>::ElementAt(i32 index) {
  if (index < 0 || index >= size_) BVRaise(BVError::IndexError, "BVVectorTmpl", __LINE__);
  return data_[index];
}

template <class T>
T BVVectorTmpl<T>::GetAt(i32 index) const {
  return const_cast<BVVectorTmpl*>(this)->ElementAt(index);
}

// Makes both ends of a range positions in the vector; false when there is nothing in it, as in all
// of an empty vector.
template <class T>
bool BVVectorTmpl<T>::FindRange(i32* first, i32* last) const {
  // The end is inclusive and -1 stands for the last element: with five elements, 3 and -1 become 3
  // and 4.
  if (*first < 0) *first = 0;
  if (*last < 0) *last = size_ - 1;
  // An empty vector accepts only the default range; a start above 0 or an explicit end raises an
  // error below.
  if (size_ == 0 && *first == 0 && *last < 0) return false;
  if (*last >= size_ || *first > *last) BVRaise(BVError::IndexError, "BVVectorTmpl", __LINE__);
  return true;
}

template <class T>
void BVVectorTmpl<T>::CheckSize(const BVVectorTmpl& other) const {
  if (size_ != other.size_) BVRaise(BVError::DimMismatch, "BVVectorTmpl", __LINE__);
}

template <class T>
BVVectorTmpl<T>& BVVectorTmpl<T>::operator+=(T value) {
  // For u8, 250 + 10 is 260 and is stored as 4.
  for (i32 i = 0; i < size_; ++i) data_[i] = static_cast<T>(i64{data_[i]} + value);
  return *this;
}

template <class T>
BVVectorTmpl<T>& BVVectorTmpl<T>::operator+=(const BVVectorTmpl& other) {
  CheckSize(other);
  for (i32 i = 0; i < size_; ++i) data_[i] = static_cast<T>(i64{data_[i]} + other.data_[i]);
  return *this;
}

template <class T>
BVVectorTmpl<T>& BVVectorTmpl<T>::operator-=(T value) {
  for (i32 i = 0; i < size_; ++i) data_[i] = static_cast<T>(i64{data_[i]} - value);
  return *this;
}

template <class T>
BVVectorTmpl<T>& BVVectorTmpl<T>::operator-=(const BVVectorTmpl& other) {
  CheckSize(other);
  for (i32 i = 0; i < size_; ++i) data_[i] = static_cast<T>(i64{data_[i]} - other.data_[i]);
  return *this;
}

template <class T>
BVVectorTmpl<T>& BVVectorTmpl<T>::operator*=(T value) {
  for (i32 i = 0; i < size_; ++i) data_[i] = static_cast<T>(i64{data_[i]} * value);
  return *this;
}

template <class T>
BVVectorTmpl<T>& BVVectorTmpl<T>::operator/=(T value) {
  // Checked before the loop, so no element has changed when the error is raised; it is raised for
  // an empty vector too.
  if (value == 0) BVRaise(BVError::DivZero, "BVVectorTmpl", __LINE__);
  // In 64 bits the lowest i32 can be divided by -1, which would overflow in its own type.
  for (i32 i = 0; i < size_; ++i) data_[i] = static_cast<T>(i64{data_[i]} / value);
  return *this;
}

template <class T>
bool BVVectorTmpl<T>::operator==(const BVVectorTmpl& other) const {
  return size_ == other.size_ && std::equal(data_, data_ + size_, other.data_);
}

template <class T>
T BVVectorTmpl<T>::operator*(const BVVectorTmpl& other) const {
  CheckSize(other);
  u64 sum = 0;
  for (i32 i = 0; i < size_; ++i) sum += static_cast<u64>(i64{data_[i]} * other.data_[i]);
  // Only the low bits are kept: for u8, 200 * 1 + 200 * 1 gives 144.
  return static_cast<T>(sum);
}

template <class T>
T BVVectorTmpl<T>::Norm(i32 mode, i32 first, i32 last) const {
  u64 sum = 0;
  if (!FindRange(&first, &last)) return 0;
  for (i32 i = first; i <= last; ++i) sum = Accumulate(sum, data_[i], mode);
  return static_cast<T>(sum);
}

template <class T>
T BVVectorTmpl<T>::Distance(const BVVectorTmpl& other, i32 mode, i32 first, i32 last) const {
  CheckSize(other);
  u64 sum = 0;
  if (!FindRange(&first, &last)) return 0;
  // The difference is taken with its sign before its size is used: for u8, 3 and 5 are 2 apart,
  // not 254.
  for (i32 i = first; i <= last; ++i) sum = Accumulate(sum, i64{data_[i]} - other.data_[i], mode);
  return static_cast<T>(sum);
}

template <class T>
T BVVectorTmpl<T>::Sum(i32 first, i32 last) const {
  u64 sum = 0;
  if (!FindRange(&first, &last)) return 0;
  // Negative values wrap in the unsigned sum and come out right after the cut: 3 and -5 give -2
  // for i32.
  for (i32 i = first; i <= last; ++i) sum += static_cast<u64>(i64{data_[i]});
  return static_cast<T>(sum);
}

template <class T>
T BVVectorTmpl<T>::Min(i32 first, i32 last) const {
  // There is no smallest value of nothing. As the empty case ends here, the answer of FindRange
  // below can be ignored; bad ranges still raise.
  if (size_ == 0) BVRaise(BVError::DimMismatch, "BVVectorTmpl", __LINE__);
  FindRange(&first, &last);
  return *std::min_element(data_ + first, data_ + last + 1);
}

template <class T>
T BVVectorTmpl<T>::Max(i32 first, i32 last) const {
  if (size_ == 0) BVRaise(BVError::DimMismatch, "BVVectorTmpl", __LINE__);
  FindRange(&first, &last);
  return *std::max_element(data_ + first, data_ + last + 1);
}

template <class T>
void BVVectorTmpl<T>::Fill(T value, i32 first, i32 last) {
  if (FindRange(&first, &last)) std::fill(data_ + first, data_ + last + 1, value);
}

// Where the bounds contradict each other the upper one holds.
template <class T>
void BVVectorTmpl<T>::Clamp(const BVVectorTmpl& lowest, const BVVectorTmpl& highest, i32 first,
                            i32 last) {
  if (!FindRange(&first, &last)) return;
  for (i32 i = first; i <= last; ++i) {
    // The bounds may be shorter than the range; elements behind their end stay unbounded on that
    // side.
    if (i < lowest.size_) data_[i] = std::max(data_[i], lowest.data_[i]);
    if (i < highest.size_) data_[i] = std::min(data_[i], highest.data_[i]);
  }
}

template <class T>
void BVVectorTmpl<T>::Clamp(T lowest, T highest, i32 first, i32 last) {
  if (!FindRange(&first, &last)) return;
  // The upper bound is applied last and so wins: with 8 as lowest and 5 as highest, each element
  // becomes 5.
  for (i32 i = first; i <= last; ++i) data_[i] = std::min(std::max(data_[i], lowest), highest);
}

// The members are defined here and not in the header, so another element type needs its own line
// here or its users will not link.
template class BVVectorTmpl<i32>;
template class BVVectorTmpl<u8>;
template class BVVectorTmpl<u16>;
