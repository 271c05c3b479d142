// Values that were expensive to make, kept under keys of several texts: a profile's name, an
// intent, an option. The names of the key's texts are registered first, then each is given its
// value and the entry looked up. A cache grows until its owner calls RemoveOldest or Clear. There
// is no lock; whoever shares a cache between threads guards it, from setting the key to using the
// result.
#pragma once

#include "base/core/Templates.h"

// What does not depend on the type of the values.
class BVCacheKeys {
 public:
  // Registers a name, once; its place is behind those before it.
  void AddKeyName(const BVString& name);
  i32 GetKeyNameCount() const { return names_.GetCount(); }
  // A name that is not registered changes nothing.
  void SetKeyValue(BVTextRef name, const BVString& value);
  BVString GetKeyValue(BVTextRef name) const;
  void ResetKey();

  // True when there is an entry for the current key.
  bool Search();
  i32 GetCount() const { return records_.GetCount(); }

  // By text after text as BVString::Compare; the shorter key first.
  static i32 CompareKeys(const BVArray<BVString>& a, const BVArray<BVString>& b);

 protected:
  ~BVCacheKeys() = default;

  i32 FindCurrent();  // error 9 when there is none
  // The place of the current entry; one that is new is inserted, and `added` says so.
  i32 MakeCurrent(bool& added);
  void Touch(i32 index, bool isHit);
  // How often entries were stored or asked for since this one was. Clocks are too slow for that.
  u64 GetAge(i32 index) const { return uses_ - records_.GetAt(index).lastUse; }
  void RemoveKeyAt(i32 index);
  void RemoveAllKeys();

 private:
  struct Record {
    using BVRelocatable = Record;

    BVArray<BVString> key;
    u64 lastUse = 0;
    u32 hits = 0;
  };
  enum : i32 { kUnsearched = -2, kNotFound = -1 };

  void ShareTexts(const BVArray<BVString>& neighbour);

  BVArray<BVString> names_;
  BVArray<BVString> key_;  // the current key, as far as it was given
  BVArray<Record> records_;
  i32 found_ = kUnsearched;
  i32 insertAt_ = 0;
  u64 uses_ = 0;
};

template <class T>
class BVCache : public BVCacheKeys {
 public:
  BVCache() = default;
  BVCache(const BVCache&) = delete;
  BVCache& operator=(const BVCache&) = delete;
  virtual ~BVCache() = default;

  // The value of the current key, or error 9.
  T Get() {
    const i32 index = FindCurrent();
    Touch(index, true);
    return values_.GetAt(index);
  }
  // Stores the value under the current key. An equal value changes nothing.
  void Set(const T& value) {
    bool added = false;
    const i32 index = MakeCurrent(added);
    if (added) {
      values_.InsertAt(index, value);
    } else {
      T& old = values_.ElementAt(index);
      if (old == value) return;
      OnRemove(old);
      old = value;
      Touch(index, false);
    }
    OnAdd(values_.ElementAt(index));
  }
  // Removes the value that nobody has asked for the longest, of those that may go. Answers whether
  // there was one.
  bool RemoveOldest() {
    i32 oldest = -1;
    for (i32 i = 0; i < values_.GetCount(); ++i) {
      if (oldest >= 0 && this->GetAge(i) <= this->GetAge(oldest)) continue;
      if (CanRemove(values_.GetAt(i))) oldest = i;
    }
    if (oldest < 0) return false;
    OnRemove(values_.ElementAt(oldest));
    values_.RemoveAt(oldest);
    RemoveKeyAt(oldest);
    return true;
  }
  // Forgets the registered names too.
  void Clear() {
    for (i32 i = 0; i < values_.GetCount(); ++i) OnRemove(values_.ElementAt(i));
    values_.RemoveAll();
    RemoveAllKeys();
  }

 protected:
  // Called when a value has come in and when it is about to go.
  virtual void OnAdd(T& value) {}
  virtual void OnRemove(T& value) {}
  virtual bool CanRemove(const T& value) const { return true; }

 private:
  BVArray<T> values_;
};

// A cache of pointers to objects, such as BVObjectPtrCache<BVTrafo*>, that holds a reference on
// each.
template <class T>
class BVObjectPtrCache : public BVCache<T> {
 public:
  ~BVObjectPtrCache() override { this->Clear(); }

 protected:
  void OnAdd(T& value) override {
    if (value) value->AddRef();
  }
  void OnRemove(T& value) override {
    if (value) value->Release();
    value = nullptr;
  }
};
