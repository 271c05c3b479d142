// PDF values in the order in which they came, each once: what PDFObj::IsSame calls the same is not
// added again, however long the list is.
#pragma once

#include <unordered_map>

#include "pdf/object/Obj.h"

class PDFObjList {
 public:
  // False for a value that is here already, and for null or a reference to it.
  bool Add(const PDFObj& value) {
    if (value.IsNull() || !places_.try_emplace(value, values_.GetCount()).second) return false;
    values_.Add(value);
    return true;
  }
  i32 Find(const PDFObj& value) const {  // or -1
    const auto place = places_.find(value);
    return place == places_.end() ? -1 : place->second;
  }

  i32 GetCount() const { return values_.GetCount(); }
  const BVArray<PDFObj>& GetValues() const { return values_; }
  const PDFObj* begin() const { return values_.begin(); }
  const PDFObj* end() const { return values_.end(); }

 private:
  struct Hash {
    std::size_t operator()(const PDFObj& value) const { return value.GetSameHash(); }
  };
  struct Same {
    bool operator()(const PDFObj& a, const PDFObj& b) const { return PDFObj::IsSame(a, b); }
  };

  BVArray<PDFObj> values_;
  std::unordered_map<PDFObj, i32, Hash, Same> places_;
};
