// Clean-ups of the object table.
#include <set>

#include "pdf/object/Doc.h"
#include "pdf/object/ObjEnum.h"
#include "pdf/object/XMPPacket.h"

ObjEnum::~ObjEnum() = default;

bool MarkUsed::Visit(const PDFObj& value) {
  // A reference to nowhere marks nothing, and makes the table no longer.
  if (value.IsRef() && value.GetObjNum() < static_cast<u32>(doc_->GetObjectCount())) {
    doc_->SetEntryFlags(value.GetObjNum(), PDFXrefEntry::kUsed, true);
  }
  return true;
}

void PDFDoc::DeleteObject(const PDFObj& reference) {
  if (!reference.IsRef()) return;
  const u32 number = reference.GetObjNum();
  PDFXrefEntry& entry = NeedEntry(number);
  // The value goes last: what it holds may be the reference itself.
  const PDFObj old = static_cast<PDFObj&&>(entry.value);
  entry.flags &= ~u32{PDFXrefEntry::kLoaded};
  entry.flags |= PDFXrefEntry::kFree;
  ++entry.generation;
  SetChanged(number, true);
  if (number == rootNumber_) rootNumber_ = 0;
}

void PDFDoc::LinkFreeEntries() {
  constexpr u64 kLast = 65535;
  for (u32 number = 0;;) {
    const u32 next = NextFreeEntry(number);
    NeedEntry(number).offset = next ? next : kLast;
    if (!next) return;
    number = next;
  }
}

u32 PDFDoc::NextFreeEntry(u32 number) const {
  for (i32 i = static_cast<i32>(number) + 1; i < table_.GetCount(); ++i) {
    if (table_.GetAt(i).flags & PDFXrefEntry::kFree) return static_cast<u32>(i);
  }
  return 0;
}

void PDFDoc::ClearVisitMarks() {
  for (i32 i = 0; i < table_.GetCount(); ++i) {
    if (table_.GetAt(i).flags & PDFXrefEntry::kVisited) {
      table_.ElementAt(i).flags &= ~u32{PDFXrefEntry::kVisited};
    }
  }
}

BVArray<i32> PDFDoc::MakeRenumberTable() const {
  BVArray<i32> numbers(table_.GetCount());
  i32* const number = numbers.GetBuffer();
  for (i32 i = 1, next = 1; i < numbers.GetCount(); ++i) {
    number[i] = table_.GetAt(i).flags & PDFXrefEntry::kFree ? -1 : next++;
  }
  return numbers;
}

namespace {

// Gives references their new numbers. Objects may share a container, whose references must not be
// mapped twice.
class Renumbering {
 public:
  explicit Renumbering(const BVArray<i32>& numbers) : numbers_(numbers) {}

  // References to nothing become null: their numbers will belong to other objects.
  PDFObj Map(const PDFObj& reference) const {
    const u32 number = reference.GetObjNum();
    const bool isInside = number < static_cast<u32>(numbers_.GetCount());
    const i32 newNumber = isInside ? numbers_.GetAt(static_cast<i32>(number)) : -1;
    if (newNumber <= 0) return PDFObj();
    PDFObj mapped = reference;
    mapped.SetObjNum(static_cast<u32>(newNumber));
    return mapped;
  }

  void MapContents(const PDFObj& value) {
    const PDFObj::Type type = value.GetOwnType();
    const bool isArray = type == PDFObj::kArray;
    if (!isArray && type != PDFObj::kDict && type != PDFObj::kStream) return;
    const void* const container = isArray ? static_cast<void*>(value.AsArray()) : value.AsDict();
    if (!done_.insert(container).second) return;
    for (i32 i = 0, count = isArray ? value.ArraySize() : value.DictSize(); i < count; ++i) {
      const PDFObj& item = isArray ? value.ArrayAt(i) : value.DictValueAt(i);
      if (!item.IsRef()) {
        MapContents(item);
      } else if (isArray) {
        value.ArraySet(i, Map(item));
      } else {
        value.DictSetValueAt(i, Map(item));
      }
    }
  }

  void MapValue(PDFObj& value) {
    if (value.IsRef()) {
      value = Map(value);
    } else {
      MapContents(value);
    }
  }

 private:
  const BVArray<i32>& numbers_;
  std::set<const void*> done_;
};

}  // namespace

void PDFDoc::RenumberReferences(const PDFObj& value, const BVArray<i32>& table) {
  Renumbering(table).MapContents(value.Resolve());
}

void PDFDoc::CompactXref() {
  i32 next = 1;
  for (i32 i = 1; i < table_.GetCount(); ++i) {
    if (table_.GetAt(i).flags & PDFXrefEntry::kFree) continue;
    if (i != next) table_.ElementAt(next) = static_cast<PDFXrefEntry&&>(table_.ElementAt(i));
    ++next;
  }
  table_.SetCount(next);
}

i32 PDFDoc::RemoveFreeEntries() {
  // An object that is read later would be looked for under its new number.
  LoadAllObjects();
  const i32 count = table_.GetCount();
  for (i32 i = 1; i < count; ++i) {
    const PDFXrefEntry& entry = table_.GetAt(i);
    if (entry.flags & PDFXrefEntry::kFree || entry.value.GetOwnType() != PDFObj::kStream) continue;
    if (entry.value.DictGet("Type"_pdf).IsName("ObjStm"_pdf)) return 0;
  }
  const BVArray<i32> numbers = MakeRenumberTable();
  Renumbering renumbering(numbers);
  for (i32 i = 1; i < count; ++i) {
    const PDFXrefEntry& entry = table_.GetAt(i);
    if (entry.flags & PDFXrefEntry::kFree) continue;
    if (entry.flags & PDFXrefEntry::kLoaded) renumbering.MapValue(table_.ElementAt(i).value);
  }
  renumbering.MapValue(info_);
  renumbering.MapValue(encrypt_);
  if (rootNumber_) {
    const PDFObj root = renumbering.Map(GetRoot());
    rootNumber_ = root.IsRef() ? root.GetObjNum() : 0;
  }
  CompactXref();
  return count - table_.GetCount();
}

void PDFDoc::RemoveMetadata() {
  GetRoot().DictRemove("Metadata"_pdf);
  metadata_ = nullptr;
}
