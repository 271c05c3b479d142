#include "pdf/object/ComplexObject.h"

#include <algorithm>
#include <utility>

#include "pdf/object/PDFError.h"

PDFString::~PDFString() = default;

PDFArray::PDFArray(PDFObj* items, i32 count) {
  items_.SetSize(count);
  PDFObj* const own = items_.GetBuffer();
  for (i32 i = 0; i < count; ++i) own[i].Swap(items[i]);
}

PDFArray::~PDFArray() = default;

const PDFObj& PDFArray::At(i32 index) const {
  return static_cast<u32>(index) < static_cast<u32>(GetCount()) ? items_.GetData()[index]
                                                                : PDFObj::GetNull();
}

void PDFArray::Insert(i32 index, PDFObj value) {
  if (index > GetCount()) return Set(index, std::move(value));
  items_.InsertAt(index, std::move(value));
}

void PDFArray::Set(i32 index, PDFObj value) {
  items_.SetAtGrow(index, std::move(value));
}

void PDFArray::Remove(i32 index) {
  if (index >= 0 && index < GetCount()) items_.RemoveAt(index);
}

PDFDict::PDFDict(PDFObj* items, i32 count) {
  if (count == 0) return;
  entries_.Reserve(count / 2);
  bool sorted = true;
  for (i32 i = 0; i + 1 < count; i += 2) {
    if (items[i].GetOwnType() != PDFObj::kName) {
      ThrowPDFError(pdfErrExpectedName, "pdfErrExpectedName", "PDFObj", 343);
    }
    Entry entry{items[i].GetName(), std::move(items[i + 1])};
    sorted =
        sorted && (i == 0 || PDFAtom::Compare(entries_.GetData()[i / 2 - 1].key, entry.key) < 0);
    entries_.Add(std::move(entry));
  }
  Entry* const first = entries_.GetBuffer();
  Entry* const last = first + count / 2;
  const auto isBefore = [](const Entry& a, const Entry& b) {
    return PDFAtom::Compare(a.key, b.key) < 0;
  };
  if (!sorted) std::stable_sort(first, last, isBefore);
  Entry* end = first;
  for (Entry* entry = first; entry < last; ++entry) {
    const bool isOld = entry + 1 < last && entry[1].key == entry->key;
    if (isOld || entry->value.GetOwnType() == PDFObj::kNull) continue;
    if (end != entry) *end = std::move(*entry);
    ++end;
  }
  if (end != last) entries_.SetSize(static_cast<i32>(end - first));
}

PDFDict::~PDFDict() = default;

i32 PDFDict::Search(PDFAtom key, bool& found) const {
  if (!key) BVRaise(BVError::PtrInvalid, "PDFComplexObject", 501);
  const Entry* const entries = entries_.GetData();
  i32 low = 0, high = GetCount();
  while (low < high) {
    const i32 middle = (low + high) / 2;
    if ((found = entries[middle].key == key)) return middle;
    if (PDFAtom::Compare(key, entries[middle].key) < 0) {
      high = middle;
    } else {
      low = middle + 1;
    }
  }
  found = false;
  return low;
}

i32 PDFDict::Find(PDFAtom key) const {
  constexpr i32 kFew = 16;  // comparing atoms is quicker than finding the way by their texts
  const i32 count = GetCount();
  if (count <= kFew) {
    const Entry* const entries = entries_.GetData();
    for (i32 i = 0; i < count; ++i) {
      if (entries[i].key == key) return i;
    }
    return -1;
  }
  bool found;
  const i32 index = Search(key, found);
  return found ? index : -1;
}

const PDFObj& PDFDict::Get(PDFAtom key) const {
  const i32 index = Find(key);
  return index < 0 ? PDFObj::GetNull() : entries_.GetData()[index].value;
}

void PDFDict::Set(PDFAtom key, PDFObj value) {
  if (value.GetOwnType() == PDFObj::kNull) return Remove(key);
  bool found;
  const i32 index = Search(key, found);
  if (found) {
    entries_.ElementAt(index).value = std::move(value);
  } else {
    entries_.InsertAt(index, Entry{key, std::move(value)});
  }
}

void PDFDict::Remove(PDFAtom key) {
  const i32 index = Find(key);
  if (index >= 0) entries_.RemoveAt(index);
}

void PDFDict::SetValueAt(i32 index, PDFObj value) {
  entries_.ElementAt(index).value = std::move(value);
}

PDFAtom PDFDict::FindValue(const PDFObj& value) const {
  for (const Entry& entry : entries_) {
    if (PDFObj::Equals(entry.value, value)) return entry.key;
  }
  return PDFAtom();
}
