// Small holders: a pointer that holds a reference, blocks freed with their owner, a vector of whole
// numbers, a tree node.
#pragma once

#include <utility>

#include "base/core/Object.h"

// Raises error 20; apart from the template, so that every use stays small.
[[noreturn]] void BVRaiseEmptyPtr();

// Holds one reference on an object, or none. A function that hands over a reference returns a
// BVPtr; a plain pointer is only lent. A member of this type needs T's definition only where the
// owner is made, copied and destroyed.
template <class T>
class BVPtr {
 public:
  using BVRelocatable = BVPtr;

  BVPtr() noexcept = default;
  BVPtr(std::nullptr_t) noexcept {}
  // With `adopt` the caller's own reference passes over, as for an object just made; else the
  // pointer takes one more.
  BVPtr(T* object, bool adopt) : object_(object) {
    if (object && !adopt) object->AddRef();
  }
  BVPtr(const BVPtr& other) : BVPtr(other.object_, false) {}
  BVPtr(BVPtr&& other) noexcept : object_(other.object_) { other.object_ = nullptr; }
  template <class U>
  requires std::is_convertible_v<U*, T*> BVPtr(const BVPtr<U>& other)
      : BVPtr(other.GetOrNull(), false) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> BVPtr(BVPtr<U>&& other)
  noexcept : object_(other.Detach()) {}
  BVPtr& operator=(BVPtr other) noexcept {
    T* object = object_;
    object_ = other.object_;
    other.object_ = object;
    return *this;
  }
  ~BVPtr() {
    if (object_) object_->Release();
  }

  void Set(T* object, bool adopt = false) { *this = BVPtr(object, adopt); }

  // An empty pointer is error 20.
  T* Get() const {
    if (!object_) [[unlikely]]
      BVRaiseEmptyPtr();
    return object_;
  }
  T* operator->() const { return Get(); }
  T& operator*() const { return *Get(); }
  T* GetOrNull() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }
  // Hands the reference to the caller and leaves the pointer empty.
  T* Detach() noexcept {
    T* object = object_;
    object_ = nullptr;
    return object;
  }

  friend bool operator==(const BVPtr& a, const BVPtr& b) { return a.object_ == b.object_; }
  friend bool operator==(const BVPtr& a, const T* b) { return a.object_ == b; }

 private:
  T* object_ = nullptr;
};

// A new object, held.
template <class T, class... Arguments>
BVPtr<T> BVNew(Arguments&&... arguments) {
  return BVPtr<T>(new T(std::forward<Arguments>(arguments)...), true);
}

// An owned block of numbers, zeros at first.
template <class T>
class BVDataPtr {
 public:
  explicit BVDataPtr(u64 count = 0) : count_(count), data_(count ? new T[count]() : nullptr) {}
  BVDataPtr(const BVDataPtr&) = delete;
  BVDataPtr& operator=(const BVDataPtr&) = delete;
  virtual ~BVDataPtr() { delete[] data_; }

  u64 GetCount() const { return count_; }
  T* GetData() const { return data_; }

 private:
  u64 count_;
  T* data_;
};

// The same with a counter, for classes whose copies share the block: the one who brings the counter
// to 0 deletes the holder.
template <class T>
class BVRefDataPtr : public BVDataPtr<T> {
 public:
  using BVDataPtr<T>::BVDataPtr;
  u32* GetCounter() { return &shares_; }

 private:
  u32 shares_ = 1;
};

// A vector of whole numbers, for pixels and counts; up to four stand inside the object. Arithmetic
// wraps as the element type does. Ranges run from `first` to `last`, both included; a negative
// first is 0, a negative last the last element. Errors: 7 for a position or range outside the
// vector, 22 for a division by 0, 23 for vectors of different sizes, 3 for an unknown mode.
template <class T>
class BVVectorTmpl {
 public:
  BVVectorTmpl() noexcept = default;
  explicit BVVectorTmpl(i32 size) { SetSize(size); }
  BVVectorTmpl(const T* values, i32 size) { Set(values, size); }
  BVVectorTmpl(const BVVectorTmpl& other) : BVVectorTmpl(other.GetData(), other.size_) {}
  ~BVVectorTmpl();

  i32 GetSize() const { return size_; }
  void SetSize(i32 size);  // keeps what fits; new elements are 0
  BVVectorTmpl& operator=(const BVVectorTmpl& other);
  T& ElementAt(i32 index);
  T GetAt(i32 index) const;
  T& operator[](i32 index) { return ElementAt(index); }
  T operator[](i32 index) const { return GetAt(index); }
  T* GetData() { return data_; }
  const T* GetData() const { return data_; }
  void Set(const T* values, i32 size);

  BVVectorTmpl& operator+=(T value);
  BVVectorTmpl& operator+=(const BVVectorTmpl& other);
  BVVectorTmpl& operator-=(T value);
  BVVectorTmpl& operator-=(const BVVectorTmpl& other);
  BVVectorTmpl& operator*=(T value);
  BVVectorTmpl& operator/=(T value);
  BVVectorTmpl operator+(T value) const { return BVVectorTmpl(*this) += value; }
  BVVectorTmpl operator+(const BVVectorTmpl& other) const { return BVVectorTmpl(*this) += other; }
  BVVectorTmpl operator-(T value) const { return BVVectorTmpl(*this) -= value; }
  BVVectorTmpl operator-(const BVVectorTmpl& other) const { return BVVectorTmpl(*this) -= other; }
  BVVectorTmpl operator-() const { return BVVectorTmpl(*this) *= static_cast<T>(-1); }
  BVVectorTmpl operator*(T value) const { return BVVectorTmpl(*this) *= value; }
  T operator*(const BVVectorTmpl& other) const;  // the scalar product
  BVVectorTmpl operator/(T value) const { return BVVectorTmpl(*this) /= value; }
  bool operator==(const BVVectorTmpl& other) const;

  // Mode 0 answers the largest absolute value, or difference to another vector, 1 the sum of them,
  // 2 the sum of their squares.
  T Norm(i32 mode, i32 first = 0, i32 last = -1) const;
  T Distance(const BVVectorTmpl& other, i32 mode, i32 first = 0, i32 last = -1) const;
  T Sum(i32 first = 0, i32 last = -1) const;
  T Min(i32 first = 0, i32 last = -1) const;  // error 23 for an empty vector, as Max
  T Max(i32 first = 0, i32 last = -1) const;
  void Fill(T value, i32 first = 0, i32 last = -1);
  // Each element between those of two vectors, as far as these reach.
  void Clamp(const BVVectorTmpl& lowest, const BVVectorTmpl& highest, i32 first = 0, i32 last = -1);
  void Clamp(T lowest, T highest, i32 first = 0, i32 last = -1);

 private:
  static constexpr i32 kInside = 4;

  bool FindRange(i32* first, i32* last) const;
  void CheckSize(const BVVectorTmpl& other) const;

  i32 size_ = 0;
  T* data_ = inside_;
  T inside_[kInside] = {};
};

extern template class BVVectorTmpl<i32>;
extern template class BVVectorTmpl<u8>;
extern template class BVVectorTmpl<u16>;

// A node of a binary tree; inserting and finding belong to those who use it.
template <class T>
class BVTree : public BVObject {
 public:
  BVTree() = default;
  explicit BVTree(const T& value) : value(value) {}
  BVTree(const BVTree&) = delete;
  BVTree& operator=(const BVTree&) = delete;
  ~BVTree() override;

  BVCastBase* Cast(const char* className) override {
    return IsClassName(className, "BVTree<T>") ? this : BVObject::Cast(className);
  }
  const char* ClassName() const override { return "BVTree<T>"; }

  BVPtr<BVTree> left, right;
  T value{};
};

// Sorted input makes a tree as deep as it has nodes, too deep to be freed by calls within calls.
template <class T>
BVTree<T>::~BVTree() {
  BVArray<BVPtr<BVTree>> nodes;
  auto take = [&nodes](BVPtr<BVTree>& child) {
    if (child && child->GetRefCount() == 1) nodes.Add(static_cast<BVPtr<BVTree>&&>(child));
  };
  take(left);
  take(right);
  while (!nodes.IsEmpty()) {
    BVPtr<BVTree> node = nodes.Last();
    nodes.RemoveLast();
    take(node->left);
    take(node->right);
  }
}
