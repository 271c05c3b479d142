/*
 * Finds, changes, merges, compares and sorts the entries of a tree of stores in memory. PathReader
 * cuts a path into keys; FindEntry follows them and gives up at the first gap, while MakeEntry
 * fills the gaps, and the typed getters and setters are thin layers over these two that turn
 * values into text and back. The functions that take a position or a plain key stay on the top
 * level. References into the entry array hold only until an entry is added or removed, so the code
 * uses them at once or keeps positions instead.
 */
#include "base/settings/DataBase.h"

#include <string>
#include <unordered_map>
#include <utility>

#include "base/core/Sort.h"
#include "base/settings/DataBaseEntry.h"

namespace {

constexpr const char* kSource = "BVDataBase";

// Cuts a path into its keys.
class PathReader {
 public:
  explicit PathReader(BVTextRef path) : path_(path) {
    // One leading '/' is dropped, so "/a/b" equals "a/b". A second one is not: "//a" begins with
    // an empty key.
    if (!path.IsEmpty() && path[0] == '/') ++position_;
  }

  // Answers a piece of the path's own characters, not a copy. Callers read a key before they ask
  // IsAtEnd, so even the empty path yields one key, the empty one.
  BVTextRef Next() {
    i32 end = position_;
    const i32 length = path_.GetLength();
    while (end < length && path_[end] != '/') end += IsEscape(end) ? 2 : 1;
    const BVTextRef key(path_.GetData() + position_, end - position_);
    // Steps over the separator. After the last key this is one past the length, hence the >= in
    // IsAtEnd.
    position_ = end + 1;
    return key;
  }
  // A '/' at the very end leads nowhere.
  bool IsAtEnd() const { return position_ >= path_.GetLength(); }

 private:
  bool IsEscape(i32 i) const {
    return path_[i] == '\\' && i + 1 < path_.GetLength() &&
           (path_[i + 1] == '/' || path_[i + 1] == '\\');
  }

  BVTextRef path_;
  i32 position_ = 0;
};

void CheckDepth(BVTextRef path) {
  // Each key uses up at least one character of a path that is not empty, so one of 256 characters
  // cannot have more than 256 levels and need not be counted.
  if (path.GetLength() <= kMaxDataBaseDepth) return;
  PathReader reader(path);
  i32 levels = 0;
  do {
    reader.Next();
    if (++levels > kMaxDataBaseDepth) {
      BVRaise(BVError::FormatErr, kSource, __LINE__, "a path with too many levels");
    }
  } while (!reader.IsAtEnd());
}

i32 FindIn(const BVArray<BVDataBaseEntry>& entries, BVTextRef key) {
  const BVDataBaseEntry* entry = entries.GetData();
  for (i32 i = 0, count = entries.GetCount(); i < count; ++i) {
    if (key == entry[i].key) return i;
  }
  return -1;
}

// The whole text is compared, without trimming or reading a number: " true" and "01" are false.
bool IsTrue(const BVString& value) {
  return value == "1" || value.CompareNoCase("true") == 0;
}

// By number first, then by text.
class SortByNumber : public BVSortClass {
 public:
  SortByNumber(BVDataBase* store, bool descending) : store_(store), descending_(descending) {}
  i32 GetCount() const override { return store_->GetCount(); }
  i32 Compare(i32 a, i32 b) const override {
    // Turning the arguments round reverses the order by text as well as that by number.
    if (descending_) std::swap(a, b);
    const BVString x = store_->GetKeyAt(a), y = store_->GetKeyAt(b);
    // A key that is no number reads as 0, so "x" comes after "-1" and before "9". The numbers are
    // compared and not subtracted, as a difference could overflow.
    const i32 m = x.ToInt(), n = y.ToInt();
    return m != n ? (m < n ? -1 : 1) : x.Compare(y);
  }
  void Swap(i32 a, i32 b) override { store_->SwapEntries(a, b); }

 private:
  BVDataBase* store_;
  bool descending_;
};

// By a value inside the entries' stores; entries without a store come first.
class SortBySubValue : public BVSortClass {
 public:
  SortBySubValue(BVDataBase* store, const BVString& key) : store_(store), key_(key) {}
  i32 GetCount() const override { return store_->GetCount(); }
  i32 Compare(i32 a, i32 b) const override {
    const BVDataBase *x = store_->GetSubDataBaseAt(a), *y = store_->GetSubDataBaseAt(b);
    // Equal pointers mean that both have no store or that they share one.
    if (x == y) return 0;
    if (!x || !y) return x ? 1 : -1;
    // A store without the key counts as one with an empty text. These are compared as texts, so
    // "10" comes before "9".
    return x->GetString(key_).Compare(y->GetString(key_));
  }
  void Swap(i32 a, i32 b) override { store_->SwapEntries(a, b); }

 private:
  BVDataBase* store_;
  BVString key_;
};

}  // namespace

// These are defined here because the header only declares BVDataBaseEntry, and the array needs the
// complete type to copy and destroy its entries.
BVDataBase::BVDataBase() = default;
BVDataBase::BVDataBase(const BVDataBase& other) = default;
BVDataBase& BVDataBase::operator=(const BVDataBase& other) = default;
BVDataBase::~BVDataBase() = default;

// Goes down one store per key and never creates anything. Null when a key is missing, or when the
// path goes on below an entry that has no store.
const BVDataBaseEntry* BVDataBase::FindEntry(BVTextRef path) const {
  PathReader reader(path);
  for (const BVDataBase* store = this; store;) {
    const i32 index = FindIn(store->entries_, reader.Next());
    if (index < 0) return nullptr;
    const BVDataBaseEntry& entry = store->entries_.GetAt(index);
    if (reader.IsAtEnd()) return &entry;
    store = entry.subDataBase.GetOrNull();
  }
  return nullptr;
}

BVDataBaseEntry& BVDataBase::MakeEntry(BVTextRef path) {
  // Comes before the first change, so a path that is refused leaves no half-made branch behind.
  CheckDepth(path);
  PathReader reader(path);
  for (BVDataBase* store = this;;) {
    const BVTextRef key = reader.Next();
    i32 index = FindIn(store->entries_, key);
    if (index < 0) {
      index = store->entries_.GetCount();
      // Entries made on the way get an empty value: setting "a/b" in an empty store makes "a" with
      // no text and a store that holds "b".
      store->entries_.Add({{}, BVString(key.GetData(), key.GetLength()), {}});
    }
    BVDataBaseEntry& entry = store->entries_.ElementAt(index);
    if (reader.IsAtEnd()) return entry;
    if (!entry.subDataBase) entry.subDataBase = BVNew<BVDataBase>();
    store = entry.subDataBase.Get();
  }
}

bool BVDataBase::HasKey(BVTextRef path) const {
  return FindEntry(path) != nullptr;
}

BVString BVDataBase::GetString(BVTextRef path, const BVString& defaultValue) const {
  const BVDataBaseEntry* entry = FindEntry(path);
  // An entry that is there with an empty value answers the empty text, not the default.
  return entry ? entry->value : defaultValue;
}

bool BVDataBase::GetBool(BVTextRef path, bool defaultValue) const {
  const BVDataBaseEntry* entry = FindEntry(path);
  return entry ? IsTrue(entry->value) : defaultValue;
}

i32 BVDataBase::GetInt(BVTextRef path, i32 defaultValue) const {
  const BVDataBaseEntry* entry = FindEntry(path);
  // The default does not stand in for a text that is no number: "yes" gives 0 even when the
  // default is 7.
  return entry ? entry->value.ToInt() : defaultValue;
}

double BVDataBase::GetDouble(BVTextRef path, double defaultValue) const {
  const BVDataBaseEntry* entry = FindEntry(path);
  return entry ? entry->value.ToDouble() : defaultValue;
}

BVString BVDataBase::GetOrAddString(BVTextRef path, const BVString& defaultValue, bool store) {
  // An existing entry is left as it is, whatever default the caller brings.
  if (store && !HasKey(path)) SetString(path, defaultValue);
  return GetString(path, defaultValue);
}

bool BVDataBase::GetOrAddBool(BVTextRef path, bool defaultValue, bool store) {
  if (store && !HasKey(path)) SetBool(path, defaultValue);
  return GetBool(path, defaultValue);
}

i32 BVDataBase::GetOrAddInt(BVTextRef path, i32 defaultValue, bool store) {
  if (store && !HasKey(path)) SetInt(path, defaultValue);
  return GetInt(path, defaultValue);
}

double BVDataBase::GetOrAddDouble(BVTextRef path, double defaultValue, bool store) {
  // The first reader gets its own number, not what six decimals leave of it.
  if (HasKey(path)) return GetDouble(path, defaultValue);
  if (store) SetDouble(path, defaultValue);
  return defaultValue;
}

void BVDataBase::SetString(BVTextRef path, const BVString& value) {
  MakeEntry(path).value = value;
}

void BVDataBase::SetBool(BVTextRef path, bool value) {
  SetString(path, value ? "true" : "false");
}

void BVDataBase::SetInt(BVTextRef path, i32 value) {
  SetString(path, BVString().FromInt(value));
}

void BVDataBase::SetDouble(BVTextRef path, double value, const char* format) {
  const BVDataBaseEntry* entry = FindEntry(path);
  // The format is not applied in this case either: "1.000" stays when 1 is set with another
  // format.
  if (entry && entry->value.ToDouble() == value) return;
  // FromDouble writes a fixed number of decimals, so 2.5 needs its zeros trimmed, and 0.1234567 is
  // stored as "0.123457".
  SetString(path, format ? BVString::Format(format, value)
                         : BVString().FromDouble(value).TrimTrailingZeros());
}

void BVDataBase::SetStringIfNotDefault(BVTextRef path, const BVString& value,
                                       const BVString& defaultValue) {
  value == defaultValue ? Remove(path) : SetString(path, value);
}

void BVDataBase::SetBoolIfNotDefault(BVTextRef path, bool value, bool defaultValue) {
  value == defaultValue ? Remove(path) : SetBool(path, value);
}

void BVDataBase::SetIntIfNotDefault(BVTextRef path, i32 value, i32 defaultValue) {
  value == defaultValue ? Remove(path) : SetInt(path, value);
}

void BVDataBase::SetDoubleIfNotDefault(BVTextRef path, double value, double defaultValue,
                                       const char* format) {
  value == defaultValue ? Remove(path) : SetDouble(path, value, format);
}

BVDataBase* BVDataBase::FindSubDataBase(BVTextRef path) const {
  const BVDataBaseEntry* entry = FindEntry(path);
  return entry ? entry->subDataBase.GetOrNull() : nullptr;
}

BVDataBase* BVDataBase::GetSubDataBase(BVTextRef path, bool create) {
  if (!create) return FindSubDataBase(path);
  BVPtr<BVDataBase>& place = MakeEntry(path).subDataBase;
  if (!place) place = BVNew<BVDataBase>();
  return place.Get();
}

void BVDataBase::SetSubDataBase(BVTextRef path, BVDataBase* dataBase, bool adopt) {
  // Taken before MakeEntry can raise, so an adopted reference is released even when the path is
  // refused. It also keeps the store alive when the entry already holds the same one.
  BVPtr<BVDataBase> held(dataBase, adopt);
  MakeEntry(path).subDataBase = std::move(held);
}

i32 BVDataBase::GetCount() const {
  return entries_.GetCount();
}

i32 BVDataBase::FindKey(BVTextRef key) const {
  return FindIn(entries_, key);
}

BVString BVDataBase::GetKeyAt(i32 index) const {
  return entries_.GetAt(index).key;
}

BVString BVDataBase::GetValueAt(i32 index) const {
  return entries_.GetAt(index).value;
}

BVDataBase* BVDataBase::GetSubDataBaseAt(i32 index) const {
  return entries_.GetAt(index).subDataBase.GetOrNull();
}

void BVDataBase::SetValueAt(i32 index, const BVString& value) {
  entries_.ElementAt(index).value = value;
}

void BVDataBase::SetSubDataBaseAt(i32 index, BVDataBase* dataBase, bool adopt) {
  // Held first for the same reason: ElementAt raises for a position outside the entries.
  BVPtr<BVDataBase> held(dataBase, adopt);
  entries_.ElementAt(index).subDataBase = std::move(held);
}

void BVDataBase::Append(const BVString& key, const BVString& value, BVPtr<BVDataBase> dataBase) {
  entries_.Add({std::move(dataBase), key, value});
}

bool BVDataBase::SharesEntries(const BVDataBase& copy) const {
  // A copied array shares its memory until one side is written to, so comparing the addresses is
  // enough and no entry is looked at.
  return entries_.GetData() == copy.entries_.GetData();
}

void BVDataBase::Remove(BVTextRef key) {
  const i32 index = FindKey(key);
  if (index >= 0) entries_.RemoveAt(index);
}

void BVDataBase::RemoveAt(i32 index) {
  entries_.RemoveAt(index);
}

void BVDataBase::Clear() {
  // The line end of the text form stays too.
  entries_.RemoveAll();
}

void BVDataBase::SwapEntries(i32 a, i32 b) {
  // Equal positions return before the check whether they exist.
  if (a != b) std::swap(entries_.ElementAt(a), entries_.ElementAt(b));
}

BVDataBase* BVDataBase::GetInfoDataBase() const {
  return info_.GetOrNull();
}

BVDataBase* BVDataBase::GetInfoDataBase(bool create) {
  if (create && !info_) info_ = BVNew<BVDataBase>();
  return info_.GetOrNull();
}

BVString BVDataBase::GetInfoString(BVTextRef key, const BVString& defaultValue) const {
  return info_ ? info_->GetString(key, defaultValue) : defaultValue;
}

void BVDataBase::SetInfoString(BVTextRef key, const BVString& value) {
  GetInfoDataBase(true)->SetString(key, value);
}

// Finds the entries of a store that others are merged into. Large stores would take quadratic time.
class BVDataBase::MergeTarget {
 public:
  // The size of the source decides, since each of its entries costs one search. With FindIn,
  // merging 1000 entries into 1000 others could take over a million comparisons.
  MergeTarget(BVDataBase& store, i32 sourceCount) : store_(store), isLarge_(sourceCount > 50) {
    if (isLarge_) NoteNewEntries();
  }

  BVDataBaseEntry& MakeEntry(const BVString& path) {
    // A key with a '/' may be a path or hold an escaped one; the store's own MakeEntry tells them
    // apart.
    if (!isLarge_ || path.FindChar('/') >= 0) return store_.MakeEntry(path);
    // Catches up with entries that were added since the last call, by the line below or through a
    // path.
    NoteNewEntries();
    const auto found = places_.find(path.CStr());
    // The table holds positions because adding entries can move them in memory. Positions stay
    // right as a merge only adds at the end.
    if (found != places_.end()) return store_.entries_.ElementAt(found->second);
    store_.entries_.Add({{}, path, {}});
    return store_.entries_.Last();
  }

 private:
  void NoteNewEntries() {
    for (; noted_ < store_.entries_.GetCount(); ++noted_) {
      places_.emplace(store_.entries_.GetAt(noted_).key.CStr(), noted_);  // the first one counts
    }
  }

  BVDataBase& store_;
  const bool isLarge_;
  std::unordered_map<std::string, i32> places_;
  // Entries before this position are in places_ already.
  i32 noted_ = 0;
};

void BVDataBase::Merge(const BVDataBase* other, bool append, bool copyInfo) {
  if (!other || other->entries_.IsEmpty()) return;
  // Holding the other's entries keeps them as they are, even when the other is this store.
  const BVArray<BVDataBaseEntry> source = other->entries_;
  // The old information is replaced as a whole, not merged key by key.
  if (copyInfo && other->info_) info_ = BVNew<BVDataBase>(*other->info_);
  // Added in 64 bits, so that the sum of two large counts reaches the check without overflowing.
  if (append) entries_.Reserve(CheckedIntCast(i64{entries_.GetCount()} + source.GetCount()));
  // Appending looks nothing up, and the count of 0 spares it the table.
  MergeTarget target(*this, append ? 0 : source.GetCount());
  for (const BVDataBaseEntry& from : source) {
    // The key is taken as it stands and not split as a path.
    if (append) entries_.Add({{}, from.key, {}});
    BVDataBaseEntry& to = append ? entries_.Last() : target.MakeEntry(from.key);
    to.value = from.value;
    // The value has been replaced by now, but a store that the target entry has stays when the
    // source has none.
    if (!from.subDataBase) continue;
    // A new store is filled instead of sharing the source's, so later changes in one tree do not
    // show in the other.
    if (!to.subDataBase) to.subDataBase = BVNew<BVDataBase>();
    // Holds the store through the recursion, which then does not depend on the reference to the
    // entry.
    const BVPtr<BVDataBase> below = to.subDataBase;
    below->Merge(from.subDataBase.Get(), append, copyInfo);
  }
}

bool BVDataBase::IsEqual(const BVDataBase& other, bool byPosition,
                         const BVArray<BVString>& ignored) const {
  auto counts = [&](const BVDataBaseEntry& entry) { return ignored.Find(entry.key) < 0; };
  // Counts the entries that matter on both sides, own ones up and the other's down. By key, too,
  // the numbers must agree: a store with one empty entry is not equal to a store with none.
  i32 difference = 0;
  for (const BVDataBaseEntry& entry : entries_) difference += counts(entry);
  for (const BVDataBaseEntry& entry : other.entries_) difference -= counts(entry);
  if (difference != 0) return false;
  for (i32 i = 0; i < GetCount(); ++i) {
    const BVDataBaseEntry& own = entries_.GetAt(i);
    if (!counts(own)) continue;
    const BVDataBaseEntry* match = byPosition ? &other.entries_.GetAt(i) : other.FindEntry(own.key);
    // Stands in for a key the other store lacks: an empty value and no store below. "x = "
    // therefore equals "y = ", but an entry with even an empty store does not match it.
    const BVDataBaseEntry missing;
    if (!match) match = &missing;
    if (own.value != match->value) return false;
    const BVDataBase *mine = own.subDataBase.GetOrNull(), *its = match->subDataBase.GetOrNull();
    // Compares whether there is a store at all, before either is followed.
    if (!mine != !its) return false;
    if (mine && !mine->IsEqual(*its, byPosition, ignored)) return false;
  }
  return true;
}

void BVDataBase::SortByKey(bool descending) {
  SortByNumber(this, descending).Sort();
}

void BVDataBase::SortBySubDataBaseValue(const BVString& key) {
  SortBySubValue(this, key).Sort();
}
