// Sorting by comparing and swapping places, whatever the items are. The order of equal items is not
// kept, but it is always the same for the same input: it ends up in files, so the steps of both
// sorts must not change.
#pragma once

#include <utility>

#include "base/core/String.h"

class BVSortClass {
 public:
  virtual ~BVSortClass();
  virtual i32 GetCount() const = 0;
  virtual i32 Compare(i32 a, i32 b) const = 0;  // negative, 0 or positive
  virtual void Swap(i32 a, i32 b) = 0;

  // Both sort the items from `first` to `last`, which is the last item when it lies before first.
  void Sort(i32 first = 0, i32 last = -1);       // quick sort
  void ShellSort(i32 first = 0, i32 last = -1);  // for a few items, or nearly sorted ones

 private:
  bool IsSorted(i32 first, i32 last) const;
};

// Sorts an array by its elements' `<`; a class derived from it may compare otherwise. The array
// must outlive the sort.
template <class T>
class BVSortArrayClass : public BVSortClass {
 public:
  explicit BVSortArrayClass(BVArray<T>* array) : array_(array) {}
  i32 GetCount() const override { return array_->GetCount(); }
  i32 Compare(i32 a, i32 b) const override {
    const T &x = GetAt(a), &y = GetAt(b);
    return x < y ? -1 : y < x ? 1 : 0;
  }
  void Swap(i32 a, i32 b) override {
    if (a == b) return;
    T *x = &array_->ElementAt(a), *y = &array_->ElementAt(b);
    T old = std::move(*x);
    *x = std::move(*y);
    *y = std::move(old);
  }

 protected:
  const T& GetAt(i32 index) const { return static_cast<const BVArray<T>*>(array_)->GetAt(index); }

 private:
  BVArray<T>* array_;
};

// Sorts texts by their bytes, or regardless of letter case.
class BVSortStringsClass : public BVSortArrayClass<BVString> {
 public:
  explicit BVSortStringsClass(BVArray<BVString>* texts, bool ignoreCase = false)
      : BVSortArrayClass(texts), ignoreCase_(ignoreCase) {}
  i32 Compare(i32 a, i32 b) const override {
    return ignoreCase_ ? GetAt(a).CompareNoCase(GetAt(b)) : GetAt(a).Compare(GetAt(b));
  }

 private:
  bool ignoreCase_;
};
