/*
 * Turns texts into atoms, so that names compare by address. A text is hashed once, and the hash
 * first searches a fixed table of the library's names, then the table of a context, where a text
 * not found is added. The fixed table is built by the first call and only read afterwards, without
 * a lock; the lock of a context covers its own table and blocks. Names stay where they were first
 * written, while the slots that lead to them move as the table grows, so atoms handed out stay
 * valid.
 */
#include "pdf/object/Names.h"

#include <algorithm>

#include "base/core/Random.h"
#include "base/core/Templates.h"
#include "base/platform/Locks.h"

namespace {

constexpr PDFNameTexts MakeNames() {
  PDFNameTexts texts{};
  for (i32 i = 0; i < kPDFNameCount; ++i) {
    PDFNameText& name = texts.names[i];
    for (const char* text = kPDFNameTable[i]; *text; ++text) name.text[name.length++] = *text;
  }
  return texts;
}

constexpr bool IsSorted() {
  for (i32 i = 1; i < kPDFNameCount; ++i) {
    const char *a = kPDFNameTable[i - 1], *b = kPDFNameTable[i];
    while (*a && *a == *b) ++a, ++b;
    // Equal texts fail as well, at their closing zeros: a name listed twice would have two atoms,
    // and the binary search of FindPDFName needs a strict order.
    if (static_cast<u8>(*a) >= static_cast<u8>(*b)) return false;
  }
  return true;
}
static_assert(IsSorted(), "NameTable.h is out of order");

// Begins differently in each process, so that nobody can prepare names that fall together.
u64 MakeSeed() {
  BVRandom random;
  random.Randomize();
  const u64 first = static_cast<u64>(random.Next());
  return first << 32 ^ static_cast<u64>(random.Next()) ^ reinterpret_cast<u64>(&random);
}

constexpr i32 kWordSize = 8;

// Up to eight bytes as a number that is theirs alone among those of their length. Nearly all names
// are so short, and need no call then. Parts that are read together may overlap.
u64 GetWord(const char* text, i32 length) {
  if (length >= 4) {
    u32 first, last;
    std::memcpy(&first, text, sizeof first);
    std::memcpy(&last, text + length - sizeof last, sizeof last);
    // Five bytes "abcde" are read as "abcd" and "bcde": from four to eight bytes the two parts
    // cover all.
    return u64{last} << 32 | first;
  }
  if (length == 0) return 0;
  const auto get = [text](i32 index) { return u64{static_cast<u8>(text[index])}; };
  // For one to three bytes the last, middle and first are enough. "a" and "aa" give the same
  // number, which is why HashName adds the length and IsText compares it first.
  return get(length - 1) << 16 | get(length / 2) << 8 | get(0);
}

u32 HashName(const char* text, i32 length) {
  static const u64 seed = MakeSeed();
  constexpr u64 kFactor = 0x9E3779B97F4A7C15;
  u64 hash = seed + static_cast<u64>(length);
  for (; length > 0; text += kWordSize, length -= kWordSize) {
    hash = (hash ^ GetWord(text, std::min(length, kWordSize))) * kFactor;
    hash ^= hash >> 32;
  }
  return static_cast<u32>(hash * kFactor >> 32);
}

bool IsText(const PDFNameText* name, const char* text, i32 length) {
  if (name->length != length) return false;
  const char* const own = PDFAtom(name).CStr();
  return length <= kWordSize ? GetWord(own, length) == GetWord(text, length)
                             : std::memcmp(own, text, static_cast<size_t>(length)) == 0;
}

// The names that the library knows, for texts that come at run time.
class KnownNames {
 public:
  KnownNames() {
    for (const PDFNameText& name : kPDFNames.names) {
      u32 slot = HashName(name.text, name.length);
      while (slots_[slot % kSlots]) ++slot;
      slots_[slot % kSlots] = &name;
    }
  }
  const PDFNameText* Find(u32 hash, const char* text, i32 length) const {
    for (u32 slot = hash;; ++slot) {
      const PDFNameText* name = slots_[slot % kSlots];
      if (!name || IsText(name, text, length)) return name;
    }
  }

 private:
  // Must exceed the number of names, since Find stops for an unknown text only at an empty slot.
  // As a power of two it also lets a slot number run over 32 bits without a jump.
  static constexpr u32 kSlots = 2048;
  const PDFNameText* slots_[kSlots] = {};
};

}  // namespace

constinit const PDFNameTexts kPDFNames = MakeNames();

i32 PDFAtom::Compare(PDFAtom a, PDFAtom b) {
  const i32 lengths[] = {a.GetLength(), b.GetLength()};
  const i32 order =
      std::memcmp(a.CStr(), b.CStr(), static_cast<size_t>(std::min(lengths[0], lengths[1])));
  // Where one text begins the other, the shorter comes first: "Ab" against "Abc" gives -1.
  return order ? order : lengths[0] - lengths[1];
}

// Content of some megabytes can hold millions of names: each takes its text and eight bytes.
struct PDFNameContext::Names {
  static constexpr size_t kStep = 8, kBlockSize = 4096;

  struct Slot {
    u32 hash;
    u32 place;  // of the name in all blocks, in steps, from 1 on; 0 for none
  };

  ~Names() {
    for (char* memory : allocated) delete[] memory;
  }

  PDFNameText* GetName(const Slot& slot) const {
    constexpr u32 kSteps = kBlockSize / kStep;
    // With 512 steps a block, place 515 is step 2 of the second block, 16 bytes from its start.
    char* const block = blocks.GetData()[(slot.place - 1) / kSteps];
    return reinterpret_cast<PDFNameText*>(block + (slot.place - 1) % kSteps * kStep);
  }

  const PDFNameText* Intern(u32 hash, const char* text, i32 length) {
    // Holds at the start, when both are 0, and then at 42 names in 64 slots. Free slots must
    // remain, as the search below ends on one.
    if (count >= slots.GetCount() / 3 * 2) Grow();
    const u32 mask = static_cast<u32>(slots.GetCount()) - 1;
    Slot* const first = slots.GetBuffer();
    u32 at = hash & mask;
    for (; first[at].place; at = (at + 1) & mask) {
      if (first[at].hash == hash && IsText(GetName(first[at]), text, length)) {
        return GetName(first[at]);
      }
    }
    first[at] = {hash, NewName(text, length)};
    ++count;
    return GetName(first[at]);
  }

  void Grow() {
    BVArray<Slot> old;
    old.Swap(slots);
    slots.SetSize(std::max(64, CheckedIntCast(i64{2} * old.GetCount())));
    const u32 mask = static_cast<u32>(slots.GetCount()) - 1;
    Slot* const first = slots.GetBuffer();
    for (const Slot& slot : old) {
      if (!slot.place) continue;
      u32 at = slot.hash & mask;
      while (first[at].place) at = (at + 1) & mask;
      first[at] = slot;
    }
  }

  // Answers its place.
  u32 NewName(const char* text, i32 length) {
    const size_t bytes = static_cast<size_t>(length);
    // Length, text and closing zero, rounded up to steps: "type" takes 4 + 4 + 1 = 9 bytes and so
    // 16.
    const size_t size = (offsetof(PDFNameText, text) + bytes + 1 + kStep - 1) / kStep * kStep;
    if (size > kBlockSize * static_cast<size_t>(blocks.GetCount()) - used) AddBlocks(size);
    const u32 place = static_cast<u32>(used / kStep) + 1;
    PDFNameText* const name = GetName({0, place});
    used += size;
    // A short name owns fewer bytes than a whole PDFNameText, so its parts are written singly; the
    // structure as a whole would run into what follows.
    std::memcpy(name, &length, sizeof length);
    char* const own = reinterpret_cast<char*>(name) + offsetof(PDFNameText, text);
    std::memcpy(own, text, bytes);
    own[bytes] = 0;
    return place;
  }

  // A long name takes several, one behind the other.
  void AddBlocks(size_t size) {
    constexpr u64 kMostBytes = u64{384} << 20;  // no real document comes near
    const i32 more = static_cast<i32>((size + kBlockSize - 1) / kBlockSize);
    if (kBlockSize * (static_cast<u64>(blocks.GetCount()) + static_cast<u64>(more)) > kMostBytes) {
      BVRaise(BVError::MemFullErr, "PDFNameContext", __LINE__, "The document has too many names");
    }
    // Gives up the rest of the last block. The new blocks are contiguous, so a size of 10000 bytes
    // runs through three of them, and later names fill what it leaves.
    used = kBlockSize * static_cast<size_t>(blocks.GetCount());
    char* const memory = new char[kBlockSize * static_cast<size_t>(more)];
    allocated.Add(memory);
    for (i32 i = 0; i < more; ++i) blocks.Add(memory + kBlockSize * static_cast<size_t>(i));
  }

  BVArray<Slot> slots;
  i32 count = 0;
  BVArray<char*> blocks, allocated;
  size_t used = 0;  // bytes of the blocks
};

PDFNameContext::PDFNameContext() : names_(std::make_unique<Names>()) {}

PDFNameContext::~PDFNameContext() = default;

PDFAtom InternPDFName(BVTextRef text, PDFNameContext* context) {
  static const KnownNames known;
  const u32 hash = HashName(text.GetData(), text.GetLength());
  // Known names come before the context, or "Type" from a file would differ from "Type"_pdf.
  if (const PDFNameText* name = known.Find(hash, text.GetData(), text.GetLength())) {
    return PDFAtom(name);
  }
  if (!context) {
    static PDFNameContext* const common = new PDFNameContext;  // for good, whoever still needs it
    context = common;
  }
  const BVSpinLock lock(&context->lock_);
  return PDFAtom(context->names_->Intern(hash, text.GetData(), text.GetLength()));
}
