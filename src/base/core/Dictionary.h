// A map that keeps its entries in the order in which they came. Look-up compares one key after the
// other: right for a few dozen entries, wrong for thousands. Copies share both arrays.
#pragma once

#include "base/core/String.h"

template <class V, class K = BVString>
class BVDictionary {
 public:
  i32 GetCount() const { return keys_.GetCount(); }
  // Position of a key, or -1.
  i32 Find(const K& key) const { return keys_.Find(key); }
  const K& GetKeyAt(i32 index) const { return keys_.GetAt(index); }
  const V& GetAt(i32 index) const { return values_.GetAt(index); }
  V& ElementAt(i32 index) { return values_.ElementAt(index); }

  // A missing key is error 7.
  const V& Get(const K& key) const { return values_.GetAt(Find(key)); }
  V& Get(const K& key) { return values_.ElementAt(Find(key)); }
  // A missing key is added with a value built by default.
  V& GetOrAdd(const K& key) {
    i32 index = Find(key);
    if (index < 0) {
      index = GetCount();
      values_.SetSize(index + 1);
      keys_.Add(key);
    }
    return values_.ElementAt(index);
  }
  V& operator[](const K& key) { return GetOrAdd(key); }

  void Remove(const K& key) { RemoveAt(Find(key)); }  // a missing key is error 7
  void RemoveAt(i32 index) {
    values_.RemoveAt(index);
    keys_.RemoveAt(index);
  }
  void RemoveAll() {
    values_.RemoveAll();
    keys_.RemoveAll();
  }

 private:
  BVArray<V> values_;
  BVArray<K> keys_;
};
