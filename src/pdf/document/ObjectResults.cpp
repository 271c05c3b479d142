/*
 * Keeps a result for each pair of object and meaning, in a multimap under a hash of both. Finding
 * and setting compute the same hash and share one search, which compares the pairs themselves,
 * since different pairs may have equal hashes. Setting a known pair replaces its result, so no
 * pair has two entries.
 */
#include "pdf/document/ObjectResults.h"

#include <functional>
#include <string_view>

namespace {

u64 GetHash(const PDFObj& object, const BVString& meaning) {
  const std::string_view text(meaning.CStr(), static_cast<size_t>(meaning.GetLength()));
  return object.GetSameHash() * 31 + std::hash<std::string_view>()(text);
}

}  // namespace

const PDFObjectResults::Entry* PDFObjectResults::FindEntry(const PDFObj& object,
                                                           const BVString& meaning,
                                                           u64 hash) const {
  const auto [first, end] = entries_.equal_range(hash);
  for (auto entry = first; entry != end; ++entry) {
    const Entry& known = entry->second;
    if (PDFObj::IsSame(known.object, object) && known.meaning == meaning) return &known;
  }
  return nullptr;
}

PDFObj PDFObjectResults::Find(const PDFObj& object, const BVString& meaning) const {
  const Entry* const known = FindEntry(object, meaning, GetHash(object, meaning));
  return known ? known->result : PDFObj();
}

void PDFObjectResults::Set(const PDFObj& object, const BVString& meaning, const PDFObj& result) {
  const u64 hash = GetHash(object, meaning);
  if (const Entry* const known = FindEntry(object, meaning, hash)) {
    // The hash rests on object and meaning alone, so a new result leaves the entry in its right
    // place.
    const_cast<Entry*>(known)->result = result;
  } else {
    entries_.emplace(hash, Entry{object, meaning, result});
  }
}
