// The entry of a BVDataBase. Only the store's own files include this.
#pragma once

#include "base/settings/DataBase.h"

// More levels than this have no use, and would end the program when a store is walked through.
constexpr i32 kMaxDataBaseDepth = 256;

struct BVDataBaseEntry {
  using BVRelocatable = BVDataBaseEntry;

  BVPtr<BVDataBase> subDataBase;
  BVString key;  // with its escapes as written
  BVString value;
};
