/*
 * Collects what a job reports in one BVDataBase: single values lie under "_Values", and the other
 * data bases at the top are lists of texts or records. New entries pass through NeedList, which
 * makes a missing list, and Append, which finds a free number as the key. From 64 entries on, a
 * LongList answers whether a key or text is there, without a walk through the list. It knows its
 * list by address, so assigning, clearing or removing lists has to empty longLists_ as well.
 * GetExtent, GetNews and Repeat belong together: note a state, take the difference later, add it
 * again.
 */
#include "base/settings/Report.h"

#include <string_view>
#include <unordered_set>
#include <utility>

#include "base/settings/Key.h"

namespace {

constexpr char kValues[] = "_Values";
constexpr i32 kLongList = 64;  // entries; a shorter list is searched faster than prepared

}  // namespace

// The keys and texts of a list with many entries: logs have tens of thousands. The list is lent to
// others, who may sort or change it; the copy shows that, and then all is read anew.
class BVReport::LongList : public BVObject {
 public:
  BV_CLASS_NAME(LongList, BVObject)

  explicit LongList(BVDataBase* list) : list_(list, false) {}

  // The same object is meant, not equal content.
  bool IsOf(const BVDataBase& list) const { return list_ == &list; }
  void Update() {
    // A copy shares its entries with the list until one of them changes. As long as they are
    // shared, the sets are still right and nothing is read.
    if (list_->SharesEntries(copy_)) return;
    // The sets must be emptied before the copy is replaced, since their views point into its
    // strings.
    keys_.clear();
    texts_.clear();
    copy_ = *list_;
    for (i32 i = 0, count = copy_.GetCount(); i < count; ++i) Take(i);
  }
  bool HasKey(const BVString& key) const { return keys_.contains(View(key)); }
  bool HasText(const BVString& text) const { return texts_.contains(View(text)); }
  // Expects a call of Update just before and a key that is not in the list. While the copy is
  // empty, the list alone holds the strings the views point into; the new entry is then read from
  // the fresh copy.
  void Append(const BVString& key, const BVString& text, BVPtr<BVDataBase> record) {
    copy_ = BVDataBase();  // as long as it shares the entries, adding one would copy them all
    list_->Append(key, text, std::move(record));
    copy_ = *list_;
    Take(copy_.GetCount() - 1);
  }

 private:
  // Copies no text, so a view lives no longer than the characters of its string.
  static std::string_view View(const BVString& text) {
    return {text.CStr(), static_cast<u32>(text.GetLength())};
  }
  void Take(i32 index) {
    keys_.insert(View(copy_.GetKeyAt(index)));
    texts_.insert(View(copy_.GetValueAt(index)));
  }

  BVPtr<BVDataBase> list_;
  BVDataBase copy_;
  std::unordered_set<std::string_view> keys_, texts_;  // they lie in the strings of the copy
};

// Defined here and not in the header, because the array of pointers to LongList needs the complete
// class.
BVReport::BVReport() = default;
BVReport::~BVReport() = default;

// The indexes are left behind: they belong to the lists of the other report, and FindLongList
// makes new ones when needed.
BVReport::BVReport(const BVReport& other) : BVObject(other), dataBase_(other.dataBase_) {}

BVReport& BVReport::operator=(const BVReport& other) {
  dataBase_ = other.dataBase_;
  // The lists they were made for have just been replaced.
  longLists_.RemoveAll();
  return *this;
}

void BVReport::SetValue(const BVString& key, const BVString& value) {
  dataBase_.GetSubDataBase(kValues, true)->SetString(KeyFromName(key), value);
}

BVString BVReport::GetValue(const BVString& key, const BVString& defaultValue) const {
  const BVDataBase* values = dataBase_.FindSubDataBase(kValues);
  return values ? values->GetString(KeyFromName(key), defaultValue) : defaultValue;
}

bool BVReport::HasValue(const BVString& key) const {
  const BVDataBase* values = dataBase_.FindSubDataBase(kValues);
  return values && values->HasKey(KeyFromName(key));
}

void BVReport::IncrementValue(const BVString& key) {
  BVDataBase* values = dataBase_.GetSubDataBase(kValues, true);
  // Escaped once for both calls, since values holds the keys in their escaped form. A missing
  // value reads as 0, so the first call stores 1.
  const BVString escaped = KeyFromName(key);
  values->SetInt(escaped, values->GetInt(escaped) + 1);
}

// Raises the index error with the given line when no value was ever set. A bad position among
// existing values is left to the caller's access.
const BVDataBase& BVReport::NeedValues(i32 line) const {
  const BVDataBase* values = dataBase_.FindSubDataBase(kValues);
  if (!values) BVRaise(BVError::IndexError, "BVReport", line);
  return *values;
}

BVString BVReport::GetValueAt(i32 index) const {
  return NeedValues(106).GetValueAt(index);
}

BVString BVReport::GetValueKeyAt(i32 index) const {
  // Turns the stored key back into the one that SetValue was given.
  return NameFromKey(NeedValues(98).GetKeyAt(index));
}

BVDataBase& BVReport::NeedList(const BVString& key) {
  return *dataBase_.GetSubDataBase(key, true);
}

// Null means that the list is short and the caller should search it directly. Otherwise the index
// is up to date on return and stays so until the list is changed by other means than its Append.
BVReport::LongList* BVReport::FindLongList(BVDataBase& list) {
  if (list.GetCount() < kLongList) return nullptr;
  i32 i = 0;
  while (i < longLists_.GetCount() && !longLists_.GetAt(i)->IsOf(list)) ++i;
  // Add puts the new index at the end, which is just where i points.
  if (i == longLists_.GetCount()) longLists_.Add(BVNew<LongList>(&list));
  LongList* found = longLists_.GetAt(i).Get();
  found->Update();
  return found;
}

// The key is the first number from the count on that is none yet: entries may have been removed.
void BVReport::Append(BVDataBase& list, const BVString& text, BVPtr<BVDataBase> record) {
  LongList* longList = FindLongList(list);
  BVString key;
  // Example: of the keys 0, 1 and 2 the first was removed. The count is 2, "2" is taken, so the
  // new entry gets "3".
  i32 number = list.GetCount();
  do {
    key.FromInt(number++);
  } while (longList ? longList->HasKey(key) : list.FindKey(key) >= 0);
  longList ? longList->Append(key, text, std::move(record))
           : list.Append(key, text, std::move(record));
}

void BVReport::AddToList(const BVString& key, const BVString& value, bool allowDuplicates) {
  BVDataBase& list = NeedList(key);
  if (!allowDuplicates) {
    // Only texts are compared here, and the whole list counts, not just its last entry.
    if (const LongList* longList = FindLongList(list)) {
      if (longList->HasText(value)) return;
    } else {
      for (i32 i = 0, count = list.GetCount(); i < count; ++i) {
        if (list.GetValueAt(i) == value) return;
      }
    }
  }
  Append(list, value, nullptr);
}

// Records are not compared with each other, so an equal one is added again.
void BVReport::AddRecordToList(const BVString& key, const BVDataBase& record) {
  Append(NeedList(key), BVString(), BVNew<BVDataBase>(record));
}

BVDataBase* BVReport::GetList(const BVString& key) const {
  return dataBase_.FindSubDataBase(key);
}

i32 BVReport::GetListCount(const BVString& key) const {
  const BVDataBase* list = GetList(key);
  return list ? list->GetCount() : 0;
}

BVString BVReport::GetListValue(const BVString& key, i32 index) const {
  const BVDataBase* list = GetList(key);
  return list ? list->GetValueAt(index) : BVString();
}

BVDataBase* BVReport::GetListRecord(const BVString& key, i32 index) const {
  const BVDataBase* list = GetList(key);
  return list ? list->GetSubDataBaseAt(index) : nullptr;
}

void BVReport::RemoveList(const BVString& key) {
  dataBase_.Remove(key);
  // All indexes go, not just one: the removed list may have held other lists, whose indexes would
  // be left without them.
  longLists_.RemoveAll();
}

void BVReport::RemoveListEntry(const BVString& key, i32 index) {
  // The index may stay: the list is the same object, and the next Update sees that its entries
  // have changed.
  if (BVDataBase* list = GetList(key)) list->RemoveAt(index);
}

void BVReport::Clear() {
  dataBase_.Clear();
  longLists_.RemoveAll();
}

void BVReport::Merge(const BVReport* other, const BVString& prefix) {
  if (!other) return;
  const BVDataBase& source = other->dataBase_;
  if (const BVDataBase* values = source.FindSubDataBase(kValues)) {
    for (i32 i = 0, count = values->GetCount(); i < count; ++i) {
      // The key is taken unescaped, because SetValue escapes it again together with the prefix.
      // With "Job/" the value Pages becomes one value "Job/Pages", but a list Warning below goes
      // to Warning inside Job. A value that exists already is replaced.
      SetValue(prefix + other->GetValueKeyAt(i), values->GetValueAt(i));
    }
  }
  for (i32 i = 0, count = source.GetCount(); i < count; ++i) {
    const BVString key = source.GetKeyAt(i);
    const BVDataBase* list = source.GetSubDataBaseAt(i);
    if (!list || key == kValues) continue;
    for (i32 j = 0, entryCount = list->GetCount(); j < entryCount; ++j) {
      if (const BVDataBase* record = list->GetSubDataBaseAt(j)) {
        // Entries get new numbers as keys here, so those of the two reports cannot collide.
        AddRecordToList(prefix + key, *record);
      } else {
        AddToList(prefix + key, list->GetValueAt(j));
      }
    }
  }
}

void BVReport::CopyTo(BVDataBase* target) const {
  if (target) *target = dataBase_;
}

BVReport::Extent BVReport::GetExtent() const {
  Extent extent;
  for (i32 i = 0; i < dataBase_.GetCount(); ++i) {
    const BVString key = dataBase_.GetKeyAt(i);
    const BVDataBase* const list = dataBase_.GetSubDataBaseAt(i);
    if (list && key == kValues) extent.values = *list;
    // The length of "_Values" is noted along with the others; GetNews passes over it.
    if (list) extent.lists[key.CStr()] = list->GetCount();
  }
  return extent;
}

BVReport BVReport::GetNews(const Extent& since) const {
  BVReport news;
  const BVDataBase* const values = dataBase_.FindSubDataBase(kValues);
  for (i32 i = 0; values && i < values->GetCount(); ++i) {
    const BVString key = values->GetKeyAt(i);
    // A count that went from 3 to 5 gives 2. One that is new since then counts from 0, and what
    // has not changed is left out.
    const i32 growth = values->GetInt(key) - since.values.GetInt(key);
    // The key is in its escaped form already, so this goes straight to the data base; SetValue
    // would escape it twice.
    if (growth) news.dataBase_.GetSubDataBase(kValues, true)->SetInt(key, growth);
  }
  for (i32 i = 0; i < dataBase_.GetCount(); ++i) {
    const BVString key = dataBase_.GetKeyAt(i);
    const BVDataBase* const list = dataBase_.GetSubDataBaseAt(i);
    if (!list || key == kValues) continue;
    const auto known = since.lists.find(key.CStr());
    // With a noted length of 2 and 5 entries now, those at 2, 3 and 4 are news; a list that was
    // not there gives all. This holds as long as nobody has removed or sorted entries in between.
    for (i32 j = known == since.lists.end() ? 0 : known->second; j < list->GetCount(); ++j) {
      const BVDataBase* const record = list->GetSubDataBaseAt(j);
      // Duplicates are allowed, as an equal text that came twice is news twice.
      record ? news.AddRecordToList(key, *record) : news.AddToList(key, list->GetValueAt(j), true);
    }
  }
  return news;
}

void BVReport::Repeat(const BVReport& news) {
  if (const BVDataBase* const growth = news.dataBase_.FindSubDataBase(kValues)) {
    BVDataBase* const values = dataBase_.GetSubDataBase(kValues, true);
    for (i32 i = 0; i < growth->GetCount(); ++i) {
      const BVString key = growth->GetKeyAt(i);
      // Adds to what is there instead of replacing it: 5 with a growth of 2 becomes 7. Both sides
      // use the escaped key.
      values->SetInt(key, values->GetInt(key) + growth->GetInt(key));
    }
  }
  for (i32 i = 0; i < news.dataBase_.GetCount(); ++i) {
    const BVString key = news.dataBase_.GetKeyAt(i);
    const BVDataBase* const list = news.dataBase_.GetSubDataBaseAt(i);
    if (!list || key == kValues) continue;
    for (i32 j = 0; j < list->GetCount(); ++j) {
      const BVDataBase* const record = list->GetSubDataBaseAt(j);
      record ? AddRecordToList(key, *record) : AddToList(key, list->GetValueAt(j), true);
    }
  }
}
