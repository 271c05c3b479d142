// The value of every PDF object: a number, name, string, array, dictionary, stream, or a reference
// to an object of a document. Values are copied freely; copies of a string, array, dictionary or
// stream share it, so that a change through one copy shows in all of them, and Clone makes an
// independent one.
//
// Questions follow references, by the document that the value belongs to. What they answer by
// reference lasts until the container is changed or the document closed: copy it to keep it. A
// value holds no reference on its document and is of no use after it. One thread at a time.
#pragma once

#include <utility>

#include "base/core/Templates.h"
#include "pdf/object/Names.h"

class BVStream;
class PDFArray;
class PDFDict;
class PDFDoc;
class PDFStream;
class PDFString;

// What strings, arrays, dictionaries and streams have in common.
class PDFComplexObject : public BVObject {
 public:
  PDFDoc* GetOwner() const { return owner_; }
  void SetOwner(PDFDoc* owner) { owner_ = owner; }
  bool IsChanged() const { return changed_; }
  void SetChanged(bool changed) { changed_ = changed; }

 private:
  bool changed_ = false;
  PDFDoc* owner_ = nullptr;
};

class PDFObj {
 public:
  using BVRelocatable = PDFObj;

  enum Type : u8 {
    kNull = 0,
    kInt = 1,
    kReal = 2,
    kBool = 3,
    kName = 4,
    kString = 5,
    kDict = 6,
    kArray = 7,
    kStream = 8,
    kRef = 15,
  };

  PDFObj() noexcept = default;
  PDFObj(bool value) noexcept : head_(kBool) { data_.integer = value; }
  PDFObj(i32 value) noexcept : PDFObj(i64{value}) {}
  PDFObj(u32 value) noexcept : PDFObj(i64{value}) {}
  PDFObj(i64 value) noexcept : head_(kInt) { data_.integer = value; }
  PDFObj(double value) noexcept : head_(kReal) { data_.real = value; }
  // A name, written with a solidus, or else a bare keyword or operator. No atom is PDF error 15.
  PDFObj(PDFAtom name, bool solidus = true) : head_(MakeHead(kName, solidus)) {
    if (!name) [[unlikely]]
      RaiseNoName();
    data_.name = name.Get();
  }
  template <class T>
  PDFObj(T*) = delete;  // it would become a boolean
  PDFObj(const PDFObj& other) noexcept : head_(other.head_), data_(other.data_) {
    if (IsComplex()) data_.object->AddRef();
  }
  PDFObj(PDFObj&& other) noexcept : head_(other.head_), data_(other.data_) { other.head_ = kNull; }
  PDFObj& operator=(const PDFObj& other) noexcept {
    PDFObj(other).Swap(*this);
    return *this;
  }
  PDFObj& operator=(PDFObj&& other) noexcept {
    PDFObj(std::move(other)).Swap(*this);
    return *this;
  }
  ~PDFObj() {
    if (IsComplex()) data_.object->Release();
  }
  void Swap(PDFObj& other) noexcept;

  // None of these has a document; PDFDoc has the same functions for values that do.
  static const PDFObj& GetNull();
  static PDFObj NewArray(i32 capacity = 0);
  static PDFObj NewDict();
  static PDFObj NewString(const BVArray<u8>& bytes);
  static PDFObj NewString(const BVString& text);
  static PDFObj NewComplex(Type type, BVPtr<PDFComplexObject> object);
  static PDFObj NewRef(PDFDoc* owner, u32 number, u32 generation);

  // Of what a reference leads to.
  Type GetType() const { return Resolve().GetOwnType(); }
  bool IsNull() const { return GetType() == kNull; }
  // Of the value as it stands.
  Type GetOwnType() const { return static_cast<Type>(head_ & 0xFF); }
  bool IsRef() const { return GetOwnType() == kRef; }
  // The document of a reference or container; all other values know none.
  PDFDoc* GetOwner() const {
    return IsRef() ? data_.owner : IsComplex() ? data_.object->GetOwner() : nullptr;
  }
  void SetOwner(PDFDoc* owner) {
    if (IsRef()) data_.owner = owner;
    if (IsComplex()) data_.object->SetOwner(owner);
  }

  // What a reference leads to, through further references; any other value is its own answer. What
  // does not exist is null, and so is a chain of references without end. No document is error 20.
  const PDFObj& Resolve() const { return IsRef() ? Follow() : *this; }
  bool Exists() const;  // false for a reference to an object that the document lacks
  // Error 9 for a value that is no reference.
  u32 GetObjNum() const;
  u32 GetGen() const;
  void SetObjNum(u32 number);
  void SetGen(u32 generation);

  // A value of another type is PDF error 1, 2 or 3. Numbers of both types are accepted: integers
  // give their low 32 bits to GetInt, reals x + 0.5 without its fraction.
  bool GetBool() const;
  i32 GetInt() const;
  i64 GetInt64() const;
  double GetReal() const;
  PDFAtom GetName() const;
  // Change this value itself; another type is PDF error 2.
  void SetRealValue(double value);
  void SetIntValue(i32 value);
  // False for any other type.
  bool IsBoolValue(bool value) const { return GetType() == kBool && GetBool() == value; }
  bool IsNumber() const { return GetType() == kInt || GetType() == kReal; }
  bool IsIntValue(i32 value) const { return GetType() == kInt && GetInt() == value; }
  bool IsInt64Value(i64 value) const { return GetType() == kInt && GetInt64() == value; }
  bool IsName(PDFAtom name) const { return GetType() == kName && GetName() == name; }
  // A keyword or operator, which has no solidus. No reference is followed.
  bool IsKeyword() const { return head_ == MakeHead(kName, false); }
  bool IsKeyword(PDFAtom name) const { return IsKeyword() && data_.GetName() == name; }
  // How many decimals a real had in its file, at most 14; -1 when that is not known.
  i32 GetDecimals() const { return GetOwnType() == kReal ? GetDetail() - 1 : -1; }
  void SetDecimals(i32 decimals);

  // The value as one of the wanted type; a stream stands for its dictionary where one is wanted.
  // Anything else is the PDF error of that type, "expected dict, not array".
  const PDFObj& GetAs(Type wanted) const;
  // The object itself, by the same rule.
  PDFString* AsString() const;
  PDFArray* AsArray() const;
  PDFDict* AsDict() const;
  PDFStream* AsStream() const;

  BVString GetString() const;
  const BVArray<u8>& GetStringBytes() const;
  i32 GetStringLength() const;
  void SetStringBytes(const BVArray<u8>& bytes) const;
  bool IsHexString() const;  // written as hexadecimal digits
  void SetHexString(bool hex) const;

  i32 ArraySize() const;
  const PDFObj& ArrayAt(i32 index) const;  // as it stands, a reference too; null outside the array
  void ArrayAppend(PDFObj value) const;
  void ArrayInsert(i32 index, PDFObj value) const;
  void ArraySet(i32 index, PDFObj value) const;
  void ArrayRemove(i32 index) const;
  i32 ArrayFind(const PDFObj& value) const;  // or -1

  i32 DictSize() const;
  // Null has no entries: files refer to objects that they lack.
  bool DictHas(PDFAtom key) const;
  const PDFObj& DictGet(PDFAtom key) const;       // as it stands; null when there is none
  void DictSet(PDFAtom key, PDFObj value) const;  // null removes the key, a reference to null not
  void DictRemove(PDFAtom key) const;
  void DictRemoveAll() const;
  // The default is for entries that are missing or null.
  bool DictGetBool(PDFAtom key, bool defaultValue) const;
  i32 DictGetInt(PDFAtom key, i32 defaultValue) const;
  PDFAtom DictGetName(PDFAtom key, PDFAtom defaultValue) const;
  // Anything but the wanted type, followed through references, is PDF error 10.
  const PDFObj& DictGetChecked(PDFAtom key, Type wanted) const;
  // Takes the entry out and puts it into another dictionary.
  void DictMoveEntry(PDFAtom key, PDFAtom newKey, const PDFObj& target) const;
  PDFAtom DictFindValue(const PDFObj& value) const;
  // Entries by their places, in the order of their keys; error 7 for any other place.
  PDFAtom DictKeyAt(i32 index) const;
  const PDFObj& DictValueAt(i32 index) const;
  void DictSetValueAt(i32 index, PDFObj value) const;
  void DictRemoveIndices(const BVArray<i32>& indices) const;

  const PDFObj& GetStreamDict() const;
  // See PDFStream for the modes and flags.
  BVPtr<BVStream> OpenStream(i32 mode, u32 flags = 0) const;
  // The data are all that the source holds, from its start and not from where it stands. They are
  // `encoded` when the filters that the dictionary names have been applied to them.
  void SetStreamData(BVPtr<BVStream> source, bool encoded) const;
  void WriteStreamData(BVStream* destination, bool encode, u32 flags = 0) const;
  void SetStreamRef(const PDFObj& reference) const;

  // The same number, name or bytes, or the same container; an integer may equal a real.
  static bool Equals(const PDFObj& a, const PDFObj& b);
  // As Equals, but types count, and strings are containers here.
  static bool IsIdentical(const PDFObj& a, const PDFObj& b);
  // The same without following references.
  static bool IsSame(const PDFObj& a, const PDFObj& b);
  u64 GetSameHash() const;  // one number for all that are the same
  enum CompareFlags : u32 {
    kDifferentRefsDiffer = 2,
    kSameRefsAgreeBelow = 4,  // kSameRefsAgree, for everything inside the values
    kSameRefsAgree = 8,       // also across documents
  };
  // Compares contents: `depth` counts the dictionaries that are looked into. The message says where
  // the first difference is.
  static bool Compare(const PDFObj& a, const PDFObj& b, i32 depth, u32 flags = 0,
                      BVString* message = nullptr);

  // About how much memory the value takes, with all that is in it; a reference leads nowhere.
  u64 CalcSize() const { return IsComplex() ? CalcContainerSize() : sizeof(PDFObj); }
  BVString ToString() const;  // short, for people
  // An independent copy within the same document, see PDFDoc::CopyObject.
  PDFObj Clone(bool followRefs = false, bool keepDirect = false) const;
  // Marks the object, for an incremental save.
  void SetChanged(bool changed) const;

 private:
  union Data {
    i64 integer;  // 0 or 1 for a truth value
    double real;
    const PDFNameText* name;
    PDFComplexObject* object;
    PDFDoc* owner;  // of a reference

    PDFAtom GetName() const { return PDFAtom(name); }
  };

  // From the lowest byte up: the type; the solidus of a name, or one more than the decimals of a
  // real; the generation and the number of a reference. They stand in one word, since processors
  // stumble over a value that was just written in pieces and is copied as a whole.
  static constexpr u64 MakeHead(Type type, u8 detail, u16 generation = 0, u32 number = 0) {
    return u64{number} << 32 | u64{generation} << 16 | u64{detail} << 8 | type;
  }
  u8 GetDetail() const { return static_cast<u8>(head_ >> 8); }
  u16 GetOwnGen() const { return static_cast<u16>(head_ >> 16); }
  u32 GetOwnNumber() const { return static_cast<u32>(head_ >> 32); }
  bool IsComplex() const { return GetOwnType() >= kString && GetOwnType() <= kStream; }
  const PDFObj& Follow() const;
  u64 CalcContainerSize() const;
  [[noreturn]] static void RaiseNoName();

  u64 head_ = kNull;
  Data data_ = {};
};

static_assert(sizeof(PDFObj) == 16);

inline void PDFObj::Swap(PDFObj& other) noexcept {
  const u64 head = head_;
  const Data data = data_;
  head_ = other.head_, data_ = other.data_;
  other.head_ = head, other.data_ = data;
}

const char* PDFTypeName(i32 type);
// "expected dict, not array"
[[noreturn]] void ThrowPDFTypeError(const PDFObj& value, PDFObj::Type wanted);

// Whether both deliver the same bytes, `length` at most.
bool CompareStreamData(BVStream* a, BVStream* b, i64 length);

extern template class BVArray<PDFObj>;
