// What the objects of a document become when contents are written anew. An object may mean several
// things in the places that paint it, and has a result for each. The object itself stays as it is,
// since contents that nobody rewrites paint it, too.
#pragma once

#include <unordered_map>

#include "pdf/object/Obj.h"

class PDFObjectResults {
 public:
  PDFObj Find(const PDFObj& object, const BVString& meaning) const;  // or null
  void Set(const PDFObj& object, const BVString& meaning, const PDFObj& result);

 private:
  struct Entry {
    PDFObj object;
    BVString meaning;
    PDFObj result;
  };
  const Entry* FindEntry(const PDFObj& object, const BVString& meaning, u64 hash) const;

  std::unordered_multimap<u64, Entry> entries_;
};
