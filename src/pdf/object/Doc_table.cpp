// Clean-ups of the object table.
#include <set>
#include <utility>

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
  const PDFObj old = std::move(entry.value);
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

void PDFDoc::ClearMarks(u32 flags) {
  for (i32 i = 0; i < table_.GetCount(); ++i) {
    if (table_.GetAt(i).flags & flags) table_.ElementAt(i).flags &= ~flags;
  }
}

void PDFDoc::ClearVisitMarks() {
  ClearMarks(PDFXrefEntry::kVisited);
}

BVArray<i32> PDFDoc::MakeRenumberTable() const {
  BVArray<i32> numbers(table_.GetCount());
  i32* const number = numbers.GetBuffer();
  for (i32 i = 1, next = 1; i < numbers.GetCount(); ++i) {
    number[i] = table_.GetAt(i).IsFree() ? -1 : next++;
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

// A container on the way of a walk, and which of its values comes next.
struct OpenContainer {
  using BVRelocatable = OpenContainer;
  PDFObj value;
  i32 next;
};

}  // namespace

void PDFDoc::RenumberReferences(const PDFObj& value, const BVArray<i32>& table) {
  Renumbering(table).MapContents(value.Resolve());
}

void PDFDoc::CompactXref() {
  i32 next = 1;
  for (i32 i = 1; i < table_.GetCount(); ++i) {
    if (table_.GetAt(i).IsFree()) continue;
    if (i != next) table_.ElementAt(next) = std::move(table_.ElementAt(i));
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

i32 PDFDoc::RemoveUnusedObjects(bool remove) {
  if (!rootNumber_) return 0;  // a document that is not finished yet
  const i32 count = table_.GetCount();
  ClearMarks(PDFXrefEntry::kUsed | PDFXrefEntry::kVisited);
  MarkUsed visitor(this);
  EnumerateObjects(GetRoot(), visitor, true);
  EnumerateObjects(info_, visitor, true);
  EnumerateObjects(encrypt_, visitor, true);
  // Other objects may lie in object streams, to which nothing refers.
  const auto isUnused = [this](i32 number) {
    const u32 flags = table_.GetAt(number).flags;
    return flags & PDFXrefEntry::kDefined && !(flags & (PDFXrefEntry::kUsed | PDFXrefEntry::kFree));
  };
  for (i32 i = 1; i < count; ++i) {
    if (!isUnused(i)) continue;
    try {
      const PDFObj reference = MakeRef(static_cast<u32>(i));
      const bool isStream = reference.GetType() == PDFObj::kStream;
      if (isStream && reference.DictGet("Type"_pdf).IsName("ObjStm"_pdf)) {
        EnumerateObjects(reference, visitor, true);
      }
    } catch (const BVError& error) {  // what nobody needs may be damaged
      if (error.GetCode() == BVError::Cancel) throw;
    }
  }
  i32 unused = 0;
  for (i32 i = 1; i < count; ++i) {
    if (!isUnused(i)) continue;
    ++unused;
    if (remove) DeleteObject(MakeRef(static_cast<u32>(i)));
  }
  return unused;
}

bool PDFDoc::EnumerateObjects(const PDFObj& value, ObjEnum& visitor, bool skipPrivate) {
  BVArray<OpenContainer> open;
  // False when the visitor has seen enough.
  const auto meet = [&](const PDFObj& met) {
    // What does not exist has nothing inside, and makes the table no longer.
    const bool isRef = met.IsRef() && met.GetObjNum() < static_cast<u32>(table_.GetCount());
    if (isRef) {
      if (GetEntry(met.GetObjNum()).flags & PDFXrefEntry::kVisited) return true;
      SetEntryFlags(met.GetObjNum(), PDFXrefEntry::kVisited, true);
    }
    if (!visitor.Visit(met)) return false;
    if (met.IsRef() && !isRef) return true;
    const PDFObj& found = met.Resolve();
    const PDFObj::Type type = found.GetOwnType();
    if (type == PDFObj::kArray || type == PDFObj::kDict || type == PDFObj::kStream) {
      open.Add({found, 0});
    }
    return true;
  };
  if (!meet(value)) return false;
  while (!open.IsEmpty()) {
    const PDFObj& container = open.Last().value;
    const i32 next = open.Last().next++;
    const bool isArray = container.GetOwnType() == PDFObj::kArray;
    if (next >= (isArray ? container.ArraySize() : container.DictSize())) {
      open.RemoveLast();
      continue;
    }
    const bool isHidden = !isArray && skipPrivate && container.DictKeyAt(next) == "_BV_VALUES"_pdf;
    const PDFObj& child = isHidden  ? PDFObj::GetNull()
                          : isArray ? container.ArrayAt(next)
                                    : container.DictValueAt(next);
    if (!meet(child)) return false;
  }
  return true;
}
