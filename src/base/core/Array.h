// A growable array whose copies share one block of elements until one of them is written. A copy
// costs a pointer and a counter; blocks may be shared by values on different threads, one value
// serves one thread at a time.
//
// Reading through a constant array, GetAt, GetData and `for (const T& x : array)` never copy.
// Everything that answers a writable reference detaches first: take GetBuffer() once before a loop.
#pragma once

#include <cstring>
#include <initializer_list>
#include <new>
#include <type_traits>
#include <utility>

#include "base/core/Atomic.h"

class BVString;

// A value that still works after its bytes were moved elsewhere, its old place being forgotten.
// Plain types are; a class says so with `using BVRelocatable = ThatClass;`.
template <class T>
concept BVIsRelocatable = std::is_trivially_copyable_v<T> || requires {
  requires std::is_same_v<typename T::BVRelocatable, T>;
};

// What all arrays do alike, whatever their elements: one block holds the counters and the elements.
class BVArrayBase {
 protected:
  struct alignas(16) Head {
    u32 shares;
    i32 count;
    i32 capacity;
  };

  [[noreturn]] static void RaiseIndex(i32 line);
  [[noreturn]] static void RaiseCapacity();
  // Answer the place of the first element, behind a head with one share and no elements (New) or
  // with what it held (Resize). Memory that is not there is error 4.
  static void* NewBlock(i32 capacity, std::size_t elementSize);
  static void* ResizeBlock(void* data, i32 capacity, std::size_t elementSize);
  static void FreeBlock(void* data);
  // How many places a full block gets, so that appending costs constant time on average.
  static i32 GetGrownCapacity(i64 count);
};

template <class T>
class BVArray : private BVArrayBase {
 public:
  using BVRelocatable = BVArray;

  BVArray() noexcept = default;
  explicit BVArray(i32 count) { SetSize(count); }  // zeros, or values built by default
  BVArray(i32 count, const T& value);
  BVArray(const T* values, i32 count);
  BVArray(std::initializer_list<T> values)
      : BVArray(values.begin(), static_cast<i32>(values.size())) {}
  // The numbers in a text, as SetFromString reads them. (Templates, since clang 14 would build a
  // plain constructor for arrays of other types as well.)
  template <class U = T>
  requires std::is_same_v<U, i32>
  explicit BVArray(const BVString& text) { SetFromString(text); }
  template <class U = T>
  requires std::is_same_v<U, i32>
  explicit BVArray(const char* text) { SetFromString(text); }
  BVArray(const BVArray& other) noexcept : data_(other.data_) {
    if (data_) AtomicIncrement(&GetHead()->shares);
  }
  BVArray(BVArray&& other) noexcept : data_(other.data_) { other.data_ = nullptr; }
  BVArray& operator=(const BVArray& other) noexcept {
    BVArray(other).Swap(*this);
    return *this;
  }
  BVArray& operator=(BVArray&& other) noexcept {
    BVArray(std::move(other)).Swap(*this);
    return *this;
  }
  ~BVArray() { Drop(); }

  i32 GetCount() const { return data_ ? GetHead()->count : 0; }
  i32 GetCapacity() const { return data_ ? GetHead()->capacity : 0; }
  bool IsEmpty() const { return GetCount() == 0; }

  const T& GetAt(i32 index) const {
    CheckIndex(index);
    return data_[index];
  }
  const T& operator[](i32 index) const { return GetAt(index); }
  const T* GetData() const { return data_; }  // null when there is no block
  // A loop over a range never detaches: its elements are constant.
  const T* begin() const { return data_; }
  const T* end() const { return data_ + GetCount(); }
  // Position of the first equal element at or after `start`, or -1. (A template, since not all
  // elements can be compared.)
  template <class U = T>
  i32 Find(const std::type_identity_t<U>& value, i32 start = 0) const {
    for (i32 i = start, count = GetCount(); i < count; ++i) {
      if (data_[i] == value) return i;
    }
    return -1;
  }

  T& ElementAt(i32 index) {
    CheckIndex(index);
    MakeUnique();
    return data_[index];
  }
  T& operator[](i32 index) { return ElementAt(index); }
  const T& Last() const { return GetAt(GetCount() - 1); }
  T& Last() { return ElementAt(GetCount() - 1); }
  T* GetBuffer() {
    MakeUnique();
    return data_;
  }

  // New elements are zeros or built by default. Without a capacity a full block grows generously;
  // with one the block gets exactly that many places (error 3 when they are too few). Size 0
  // without a capacity gives the block back.
  void SetSize(i32 count, i32 capacity = -1);
  // For a caller that writes every new element at once.
  void SetSizeUninitialized(i32 count) requires std::is_trivially_copyable_v<T> {
    if (count <= GetCount()) return SetSize(count);
    MakeRoom(count);
    GetHead()->count = count;
  }
  void Reserve(i32 capacity) {
    if (capacity > GetCapacity()) SetCapacity(capacity);
  }
  // Values are taken as copies, so that an element of this array may be given.
  void Add(T value) {
    const i32 count = GetCount();
    MakeRoom(i64{count} + 1);
    new (data_ + count) T(std::move(value));
    ++GetHead()->count;
  }
  void InsertAt(i32 index, T value);
  void SetAtGrow(i32 index, T value);
  void RemoveAt(i32 index);
  void RemoveAt(BVArray<i32> indices);  // strictly increasing, or error 7
  void RemoveLast() { RemoveAt(GetCount() - 1); }
  void RemoveAll() noexcept {
    Drop();
    data_ = nullptr;
  }
  // Gives this array a block of its own, with exactly as many places as elements.
  void MakeUnique() {
    if (data_ && !IsSole()) [[unlikely]]
      CopyBlock(GetCount());
  }
  void Swap(BVArray& other) noexcept {
    T* data = data_;
    data_ = other.data_;
    other.data_ = data;
  }

  // Replaces the contents by the numbers in a text, separated by blanks, tabs or line breaks (i32
  // and double only).
  void SetFromString(const BVString& text);
  void SetFromString(const char* text);

 private:
  // Numbers, pointers and records of them: copied as bytes, new ones are zero bytes.
  static constexpr bool kPlain =
      std::is_trivially_copyable_v<T> && std::is_trivially_default_constructible_v<T>;

  Head* GetHead() const { return reinterpret_cast<Head*>(data_) - 1; }
  bool IsSole() const { return AtomicRead(&GetHead()->shares) == 1; }
  void CheckIndex(i32 index) const {
    if (static_cast<u32>(index) >= static_cast<u32>(GetCount())) [[unlikely]]
      RaiseIndex(__LINE__);
  }
  // Makes sure that the block is ours and has places for `count` elements.
  void MakeRoom(i64 count) {
    const i32 capacity = GetCapacity();
    if (count > capacity || !IsSole()) [[unlikely]] {
      SetCapacity(capacity || count > INT32_MAX ? GetGrownCapacity(count)
                                                : static_cast<i32>(count));
    }
  }
  void SetCount(i32 count);
  void SetCapacity(i32 capacity);
  void CopyBlock(i32 capacity);
  void Drop() noexcept;

  T* data_ = nullptr;
};

template <class T>
BVArray<T>::BVArray(i32 count, const T& value) : BVArray() {
  if (count <= 0) return;
  SetCapacity(count);
  for (i32& n = GetHead()->count; n < count; ++n) new (data_ + n) T(value);
}

template <class T>
BVArray<T>::BVArray(const T* values, i32 count) : BVArray() {
  if (count <= 0) return;
  SetCapacity(count);
  for (i32& n = GetHead()->count; n < count; ++n) new (data_ + n) T(values[n]);
}

template <class T>
void BVArray<T>::Drop() noexcept {
  if (data_ && DropShare(&GetHead()->shares)) {
    SetCount(0);
    FreeBlock(data_);
  }
}

// Ends the elements from `count` on; the places of new ones are the caller's to fill.
template <class T>
void BVArray<T>::SetCount(i32 count) {
  if constexpr (!std::is_trivially_destructible_v<T>) {
    for (i32 i = count; i < GetHead()->count; ++i) data_[i].~T();
  }
  GetHead()->count = count;
}

// Replaces the block by a copy of its elements.
template <class T>
void BVArray<T>::CopyBlock(i32 capacity) {
  BVArray own;
  if (capacity > 0) {
    own.data_ = static_cast<T*>(NewBlock(capacity, sizeof(T)));
    const i32 count = GetCount();
    if constexpr (kPlain) {
      std::memcpy(static_cast<void*>(own.data_), data_, sizeof(T) * static_cast<u32>(count));
      own.GetHead()->count = count;
    } else {
      for (i32& n = own.GetHead()->count; n < count; ++n) new (own.data_ + n) T(data_[n]);
    }
  }
  Swap(own);
}

// Gives the elements a block of our own with `capacity` places, never fewer than there are
// elements.
template <class T>
void BVArray<T>::SetCapacity(i32 capacity) {
  static_assert(alignof(T) <= sizeof(Head));
  if (!data_) {
    data_ = static_cast<T*>(NewBlock(capacity, sizeof(T)));
  } else if (!IsSole()) {
    CopyBlock(capacity);
  } else if constexpr (BVIsRelocatable<T>) {
    data_ = static_cast<T*>(ResizeBlock(data_, capacity, sizeof(T)));
  } else {
    BVArray own;
    own.data_ = static_cast<T*>(NewBlock(capacity, sizeof(T)));
    const i32 count = GetCount();
    for (i32& n = own.GetHead()->count; n < count; ++n) {
      new (own.data_ + n) T(std::move(data_[n]));
    }
    Swap(own);
  }
}

template <class T>
void BVArray<T>::SetSize(i32 newCount, i32 newCapacity) {
  if (newCount <= 0 && newCapacity <= 0) return RemoveAll();
  const i32 count = GetCount(), capacity = GetCapacity();
  if (newCount < 0) newCount = 0;
  if (newCount == count) return;
  const bool resize = newCapacity != -1 && newCapacity != capacity &&
                      (newCount > count || i64{newCount} * 3 < capacity);
  if (resize && newCapacity < newCount) RaiseCapacity();
  if (newCount < count) {
    MakeUnique();
    SetCount(newCount);
    if (resize) SetCapacity(newCapacity);
    return;
  }
  if (resize) {
    SetCapacity(newCapacity);
  } else {
    MakeRoom(newCount);
  }
  if constexpr (kPlain) {
    std::memset(static_cast<void*>(data_ + count), 0,
                sizeof(T) * static_cast<u32>(newCount - count));
    GetHead()->count = newCount;
  } else {
    for (i32& n = GetHead()->count; n < newCount; ++n) new (data_ + n) T();
  }
}

template <class T>
void BVArray<T>::InsertAt(i32 index, T value) {
  const i32 count = GetCount();
  if (index == count) return Add(std::move(value));
  CheckIndex(index);
  MakeRoom(i64{count} + 1);
  T* place = data_ + index;
  if constexpr (BVIsRelocatable<T>) {
    std::memmove(static_cast<void*>(place + 1), static_cast<const void*>(place),
                 sizeof(T) * static_cast<u32>(count - index));
    new (place) T(std::move(value));
    ++GetHead()->count;
  } else {
    new (data_ + count) T(std::move(data_[count - 1]));
    ++GetHead()->count;
    for (T* to = data_ + count - 1; to > place; --to) *to = std::move(to[-1]);
    *place = std::move(value);
  }
}

template <class T>
void BVArray<T>::SetAtGrow(i32 index, T value) {
  if (index < 0) RaiseIndex(__LINE__);
  if (index >= GetCount()) SetSize(CheckedIntCast(i64{index} + 1));
  ElementAt(index) = std::move(value);
}

template <class T>
void BVArray<T>::RemoveAt(i32 index) {
  CheckIndex(index);
  MakeUnique();
  const i32 last = GetCount() - 1;
  if constexpr (BVIsRelocatable<T>) {
    data_[index].~T();
    std::memmove(static_cast<void*>(data_ + index), static_cast<const void*>(data_ + index + 1),
                 sizeof(T) * static_cast<u32>(last - index));
    GetHead()->count = last;
  } else {
    for (i32 i = index; i < last; ++i) data_[i] = std::move(data_[i + 1]);
    SetCount(last);
  }
}

template <class T>
void BVArray<T>::RemoveAt(BVArray<i32> indices) {
  const i32 removed = indices.GetCount(), count = GetCount();
  if (removed == 0) return;
  const i32* index = indices.GetData();
  for (i32 i = 0; i < removed; ++i) {
    if (index[i] < 0 || index[i] >= count || (i && index[i] <= index[i - 1])) RaiseIndex(__LINE__);
  }
  MakeUnique();
  i32 to = index[0];
  for (i32 from = to, i = 0; from < count; ++from) {
    if (i < removed && index[i] == from) {
      ++i;
    } else {
      data_[to++] = std::move(data_[from]);
    }
  }
  SetCount(to);
}

// The commonest arrays are built once, in Array.cpp; BVArray<BVString> in String.cpp.
template <>
void BVArray<i32>::SetFromString(const BVString& text);
template <>
void BVArray<i32>::SetFromString(const char* text);
template <>
void BVArray<double>::SetFromString(const BVString& text);
template <>
void BVArray<double>::SetFromString(const char* text);
extern template class BVArray<u8>;
extern template class BVArray<u16>;
extern template class BVArray<i32>;
extern template class BVArray<u32>;
extern template class BVArray<double>;
