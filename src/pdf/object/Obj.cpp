/*
 * Answers questions about a PDF value and changes it. Readers of plain values first resolve the
 * value, then check its type and only then read the union, as the type alone tells which member
 * holds. Strings, arrays, dictionaries and streams pass through GetAs to the shared object, which
 * does the work, so their setters are const: the value stays, its container changes. Setters for
 * numbers and for the parts of a reference alter just this copy and follow nothing.
 */
#include "pdf/object/Obj.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/io/Stream.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"

template class BVArray<PDFObj>;

namespace {

#define RAISE_PDF_ERROR(code, line) ThrowPDFError(code, #code, "PDFObj", line)

// The whole number that a file means by a real, also when it is far too big or none at all.
template <class T>
T ToWhole(double value) {
  // Halves go away from zero: 2.5 gives 3 and -2.5 gives -3.
  value = std::round(value);
  // 2 to the power of 31 or 63, which a double holds exactly, unlike the highest i64. The bounds
  // are tested before the cast, which is undefined for values out of range.
  constexpr double kLimit = sizeof(T) == 4 ? 2147483648.0 : 9223372036854775808.0;
  if (std::isnan(value)) return 0;
  if (value >= kLimit) return std::numeric_limits<T>::max();
  return value < -kLimit ? std::numeric_limits<T>::min() : static_cast<T>(value);
}

}  // namespace

void PDFObj::RaiseNoName() {
  RAISE_PDF_ERROR(pdfErrBadParm, 834);
}

const PDFObj& PDFObj::GetNull() {
  // One null for the whole program, so that functions which answer by reference have something to
  // refer to after they return.
  static const PDFObj null;
  return null;
}

PDFObj PDFObj::NewComplex(Type type, BVPtr<PDFComplexObject> object) {
  PDFObj value;
  value.data_.object = object.Get();
  value.head_ = type;
  // The value takes over the count that the pointer held, and its destructor releases it. The type
  // must fit the class of the object, as AsArray and the like cast by it.
  object.Detach();
  return value;
}

PDFObj PDFObj::NewArray(i32 capacity) {
  return NewComplex(kArray, BVNew<PDFArray>(capacity));
}

PDFObj PDFObj::NewDict() {
  return NewComplex(kDict, BVNew<PDFDict>());
}

PDFObj PDFObj::NewString(const BVArray<u8>& bytes) {
  return NewComplex(kString, BVNew<PDFString>(bytes));
}

PDFObj PDFObj::NewString(const BVString& text) {
  return NewString(BVArray<u8>(reinterpret_cast<const u8*>(text.CStr()), text.GetLength()));
}

PDFObj PDFObj::NewRef(PDFDoc* owner, u32 number, u32 generation) {
  PDFObj value;
  // Object 5 of generation 2 becomes 0x000000050002000F. The generation keeps its low 16 bits.
  value.head_ = MakeHead(kRef, 0, static_cast<u16>(generation), number);
  value.data_.owner = owner;
  return value;
}

u64 PDFObj::CalcContainerSize() const {
  constexpr u64 kContainer = 100;
  u64 size = kContainer;
  if (GetOwnType() == kString) {
    size += static_cast<u64>(GetStringLength());
  } else if (GetOwnType() == kArray) {
    for (i32 i = 0; i < ArraySize(); ++i) size += ArrayAt(i).CalcSize();
  } else {
    // A stream counts by its dictionary, without its data. References add only their own 16 bytes,
    // so objects that refer to each other do not recurse without end; an array of two integers
    // comes to 100 + 32 = 132.
    for (i32 i = 0; i < DictSize(); ++i) size += sizeof(PDFAtom) + DictValueAt(i).CalcSize();
  }
  return size;
}

const PDFObj& PDFObj::Follow() const {
  const PDFObj* value = this;
  for (i32 steps = 0; value->GetOwnType() == kRef; ++steps) {
    if (!value->data_.owner) BVRaise(BVError::PtrInvalid, "PDFObj", 53);
    // The first step skips the limit, since Get takes a lock and a single step needs none. Objects
    // that refer to each other in a circle end here as null, with a limit of 32 after 32 lookups.
    if (steps > 0 && steps >= kPDFMaxReferenceSteps.Get()) return GetNull();
    value = &value->data_.owner->GetObject(value->GetOwnNumber());
  }
  return *value;
}

bool PDFObj::Exists() const {
  // Looks one step far: an object that holds a further reference exists, whatever that one leads
  // to. Without a document the answer is false, where Resolve raises an error.
  return GetOwnType() != kRef || (data_.owner && data_.owner->HasObject(GetOwnNumber()));
}

u32 PDFObj::GetObjNum() const {
  if (GetOwnType() != kRef) RAISE_PDF_ERROR(pdfErrInvalidObj, 351);
  return GetOwnNumber();
}

u32 PDFObj::GetGen() const {
  if (GetOwnType() != kRef) RAISE_PDF_ERROR(pdfErrInvalidObj, 358);
  return GetOwnGen();
}

void PDFObj::SetObjNum(u32 number) {
  if (GetOwnType() != kRef) RAISE_PDF_ERROR(pdfErrInvalidObj, 365);
  head_ = MakeHead(kRef, 0, GetOwnGen(), number);
}

void PDFObj::SetGen(u32 generation) {
  if (GetOwnType() != kRef) RAISE_PDF_ERROR(pdfErrInvalidObj, 372);
  head_ = MakeHead(kRef, 0, static_cast<u16>(generation), GetOwnNumber());
}

bool PDFObj::GetBool() const {
  const PDFObj& value = Resolve();
  if (value.GetOwnType() != kBool) RAISE_PDF_ERROR(pdfErrExpectedBoolean, 248);
  return value.data_.integer != 0;
}

i32 PDFObj::GetInt() const {
  const PDFObj& value = Resolve();
  // Integers lose their high bits, reals stop at the bounds: 4294967301 gives 5, but 4294967301.0
  // gives 2147483647.
  if (value.GetOwnType() == kInt) return static_cast<i32>(value.data_.integer);
  if (value.GetOwnType() != kReal) RAISE_PDF_ERROR(pdfErrExpectedNumber, 264);
  return ToWhole<i32>(value.data_.real);
}

i64 PDFObj::GetInt64() const {
  const PDFObj& value = Resolve();
  if (value.GetOwnType() == kInt) return value.data_.integer;
  if (value.GetOwnType() != kReal) RAISE_PDF_ERROR(pdfErrExpectedNumber, 279);
  return ToWhole<i64>(value.data_.real);
}

double PDFObj::GetReal() const {
  const PDFObj& value = Resolve();
  if (value.GetOwnType() == kInt) return static_cast<double>(value.data_.integer);
  if (value.GetOwnType() != kReal) RAISE_PDF_ERROR(pdfErrExpectedNumber, 294);
  return value.data_.real;
}

PDFAtom PDFObj::GetName() const {
  const PDFObj& value = Resolve();
  if (value.GetOwnType() != kName) RAISE_PDF_ERROR(pdfErrExpectedName, 343);
  return value.data_.GetName();
}

void PDFObj::SetRealValue(double value) {
  if (GetOwnType() != kReal) RAISE_PDF_ERROR(pdfErrExpectedNumber, 317);
  // An equal value keeps the number of decimals; a new one resets it to unknown, as the old count
  // says nothing about it.
  if (data_.real == value) return;
  data_.real = value;
  head_ = kReal;
}

void PDFObj::SetIntValue(i32 value) {
  if (GetOwnType() != kInt) RAISE_PDF_ERROR(pdfErrExpectedNumber, 301);
  data_.integer = value;
}

void PDFObj::SetDecimals(i32 decimals) {
  if (GetOwnType() != kReal) return;
  // Stored one higher, so that 0 means unknown: 2 becomes 3, and 20 is cut to 14 and becomes 15.
  head_ = MakeHead(kReal, static_cast<u8>(std::clamp(decimals, -1, 14) + 1));
}

const PDFObj& PDFObj::GetAs(Type wanted) const {
  const PDFObj& value = Resolve();
  if (value.GetOwnType() == wanted) return value;
  // Works one way only: a dictionary does not pass for a stream. The casts in AsString and its
  // neighbours rely on the type that is checked here.
  if (wanted == kDict && value.GetOwnType() == kStream) return value.GetStreamDict();
  ThrowPDFTypeError(value, wanted);
}

PDFString* PDFObj::AsString() const {
  return static_cast<PDFString*>(GetAs(kString).data_.object);
}

PDFArray* PDFObj::AsArray() const {
  return static_cast<PDFArray*>(GetAs(kArray).data_.object);
}

PDFDict* PDFObj::AsDict() const {
  return static_cast<PDFDict*>(GetAs(kDict).data_.object);
}

PDFStream* PDFObj::AsStream() const {
  return static_cast<PDFStream*>(GetAs(kStream).data_.object);
}

BVString PDFObj::GetString() const {
  const BVArray<u8>& bytes = GetStringBytes();
  return BVString(reinterpret_cast<const char*>(bytes.GetData()), bytes.GetCount());
}

const BVArray<u8>& PDFObj::GetStringBytes() const {
  return AsString()->GetBytes();
}

i32 PDFObj::GetStringLength() const {
  return GetStringBytes().GetCount();
}

void PDFObj::SetStringBytes(const BVArray<u8>& bytes) const {
  AsString()->SetBytes(bytes);
}

bool PDFObj::IsHexString() const {
  return AsString()->IsHex();
}

void PDFObj::SetHexString(bool hex) const {
  AsString()->SetHex(hex);
}

i32 PDFObj::ArraySize() const {
  return AsArray()->GetCount();
}

const PDFObj& PDFObj::ArrayAt(i32 index) const {
  return AsArray()->At(index);
}

void PDFObj::ArrayAppend(PDFObj value) const {
  AsArray()->Append(std::move(value));
}

void PDFObj::ArrayInsert(i32 index, PDFObj value) const {
  AsArray()->Insert(index, std::move(value));
}

void PDFObj::ArraySet(i32 index, PDFObj value) const {
  AsArray()->Set(index, std::move(value));
}

void PDFObj::ArrayRemove(i32 index) const {
  AsArray()->Remove(index);
}

i32 PDFObj::ArrayFind(const PDFObj& value) const {
  const PDFArray* array = AsArray();
  for (i32 i = 0; i < array->GetCount(); ++i) {
    if (Equals(array->At(i), value)) return i;
  }
  return -1;
}

// What nothing holds: a reference to a missing object is null, and no error.
const PDFObj& PDFObj::DictGet(PDFAtom key) const {
  const PDFObj& value = Resolve();
  return value.GetOwnType() == kNull ? GetNull() : value.AsDict()->Get(key);
}

bool PDFObj::DictHas(PDFAtom key) const {
  const PDFObj& value = Resolve();
  return value.GetOwnType() != kNull && value.AsDict()->Find(key) >= 0;
}

i32 PDFObj::DictSize() const {
  // Null is an error here, unlike in DictGet and DictHas; the setters are as strict.
  return AsDict()->GetCount();
}

void PDFObj::DictSet(PDFAtom key, PDFObj value) const {
  AsDict()->Set(key, std::move(value));
}

void PDFObj::DictRemoveAll() const {
  // Goes backwards so that the places still to come stay valid while entries vanish.
  for (i32 i = DictSize() - 1; i >= 0; --i) DictRemove(DictKeyAt(i));
}

void PDFObj::DictRemove(PDFAtom key) const {
  AsDict()->Remove(key);
}

bool PDFObj::DictGetBool(PDFAtom key, bool defaultValue) const {
  const PDFObj& value = DictGet(key).Resolve();
  // Resolved before the test, so a reference to a missing object gives the default too. A value of
  // another type still raises an error.
  return value.GetOwnType() == kNull ? defaultValue : value.GetBool();
}

i32 PDFObj::DictGetInt(PDFAtom key, i32 defaultValue) const {
  const PDFObj& value = DictGet(key).Resolve();
  return value.GetOwnType() == kNull ? defaultValue : value.GetInt();
}

PDFAtom PDFObj::DictGetName(PDFAtom key, PDFAtom defaultValue) const {
  const PDFObj& value = DictGet(key).Resolve();
  return value.GetOwnType() == kNull ? defaultValue : value.GetName();
}

const PDFObj& PDFObj::DictGetChecked(PDFAtom key, Type wanted) const {
  const PDFObj& entry = DictGet(key);
  // Stricter than GetAs, as a stream does not pass for a dictionary here. The entry is returned
  // unresolved and may be a reference.
  const Type type = entry.GetType();
  if (type == wanted) return entry;
  const BVString start = "Entry \"" + PDFNameToString(key) + "\" ";
  const BVString fault =
      type == kNull ? BVString("not found or null") : BVString("has type ") + PDFTypeName(type);
  ThrowPDFError(pdfSynErrUnexpectedType, start + fault + " - expected: " + PDFTypeName(wanted),
                "PDFObj", __LINE__);
}

void PDFObj::DictMoveEntry(PDFAtom key, PDFAtom newKey, const PDFObj& target) const {
  // Asked for first, so that a target without a dictionary raises an error while the entry is
  // still in its place.
  PDFDict* const to = target.AsDict();
  // A copy, since removing the entry ends what DictGet refers to. For a missing entry it is null,
  // which removes newKey from the target.
  PDFObj value = DictGet(key);
  DictRemove(key);
  SetChanged(true);
  to->Set(newKey, std::move(value));
}

PDFAtom PDFObj::DictFindValue(const PDFObj& value) const {
  return AsDict()->FindValue(value);
}

PDFAtom PDFObj::DictKeyAt(i32 index) const {
  return AsDict()->KeyAt(index);
}

const PDFObj& PDFObj::DictValueAt(i32 index) const {
  return AsDict()->ValueAt(index);
}

void PDFObj::DictSetValueAt(i32 index, PDFObj value) const {
  AsDict()->SetValueAt(index, std::move(value));
}

void PDFObj::DictRemoveIndices(const BVArray<i32>& indices) const {
  AsDict()->RemoveIndices(indices);
}

const PDFObj& PDFObj::GetStreamDict() const {
  return AsStream()->GetDict();
}

BVPtr<BVStream> PDFObj::OpenStream(i32 mode, u32 flags) const {
  return AsStream()->Open(mode, flags);
}

void PDFObj::SetStreamData(BVPtr<BVStream> source, bool encoded) const {
  if (!source) RAISE_PDF_ERROR(pdfErrBadParm, 479);
  AsStream()->SetData({static_cast<BVPtr<BVStream>&&>(source), 0, PDFStreamData::kToEnd, encoded});
}

void PDFObj::WriteStreamData(BVStream* destination, bool encode, u32 flags) const {
  if (!destination) RAISE_PDF_ERROR(pdfErrBadParm, 467);
  AsStream()->WriteData(destination, encode, flags);
}

void PDFObj::SetStreamRef(const PDFObj& reference) const {
  AsStream()->SetRef(reference);
}

PDFObj PDFObj::Clone(bool followRefs, bool keepDirect) const {
  // Simple values are complete in themselves. A reference returns as it is, even with followRefs,
  // which thus counts only for containers.
  if (!IsComplex()) return *this;
  PDFDoc* const owner = GetOwner();
  if (!owner) BVRaise(BVError::PtrInvalid, "PDFObj", 902);
  return owner->CopyObject(*this, followRefs, keepDirect);
}

void PDFObj::SetChanged(bool changed) const {
  // A reference marks the object in its document; a container marks itself, and for any other
  // value there is nothing to mark.
  if (GetOwnType() == kRef) {
    if (!data_.owner) BVRaise(BVError::PtrInvalid, "PDFObj", 74);
    data_.owner->SetChanged(GetOwnNumber(), changed);
  } else if (IsComplex()) {
    data_.object->SetChanged(changed);
  }
}

BVString PDFObj::ToString() const {
  const PDFObj& value = Resolve();
  switch (value.GetOwnType()) {
    case kNull:
      return "null";
    case kInt:
      return BVString().FromInt64(value.data_.integer);
    case kReal:
      return BVString().FromDouble(value.data_.real).TrimTrailingZeros();
    case kBool:
      return value.data_.integer ? "true" : "false";
    case kName:
      return PDFNameToString(value.data_.GetName());
    case kDict:
      return BVString::Format("Dict [%d]", value.DictSize());
    case kArray:
      return BVString::Format("Array [%d]", value.ArraySize());
    case kStream:
      return BVString::Format("Stream [%d]", value.DictSize());
    case kString:
      break;
    default:
      return "Error: Unknown object type";
  }
  constexpr i32 kLongest = 101;
  const BVArray<u8>& bytes = value.GetStringBytes();
  BVString text;
  for (u8 byte : bytes) {
    // Stops at the first line break, so that "ab", a break and "cd" give "ab...", or when a byte
    // follows the 101st; exactly 101 characters stay whole.
    if (byte == '\n' || byte == '\r' || text.GetLength() == kLongest) return text + "...";
    text += byte < 0x20 || byte > 0x7F ? '.' : static_cast<char>(byte);
  }
  return text;
}

const char* PDFTypeName(i32 type) {
  static const char* const kNames[] = {"null",   "int",  "real",  "bool",  "name",
                                       "string", "dict", "array", "stream"};
  // The table follows the order of the enum up to kStream; kRef stands apart because its number
  // leaves a gap after 8.
  if (type >= 0 && type <= PDFObj::kStream) return kNames[type];
  return type == PDFObj::kRef ? "ref" : "?";
}

void ThrowPDFTypeError(const PDFObj& value, PDFObj::Type wanted) {
  i32 code = pdfErrInvalidObj;
  switch (wanted) {
    case PDFObj::kNull:
      code = pdfErrExpectedNull;
      break;
    case PDFObj::kInt:
    case PDFObj::kReal:
      code = pdfErrExpectedNumber;
      break;
    case PDFObj::kBool:
      code = pdfErrExpectedBoolean;
      break;
    case PDFObj::kName:
      code = pdfErrExpectedName;
      break;
    case PDFObj::kString:
      code = pdfErrExpectedString;
      break;
    case PDFObj::kDict:
      code = pdfErrExpectedDict;
      break;
    case PDFObj::kArray:
      code = pdfErrExpectedArray;
      break;
    case PDFObj::kStream:
      code = pdfErrExpectedStream;
      break;
    default:
      break;
  }
  // GetType resolves, so the message names what a reference leads to, never "ref" as the type
  // found.
  const char *expected = PDFTypeName(wanted), *found = PDFTypeName(value.GetType());
  ThrowPDFError(code, BVString::Format("expected %s, not %s", expected, found), "PDFObj", __LINE__);
}
