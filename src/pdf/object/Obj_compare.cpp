/*
 * Decides whether two PDF values agree, at several strengths. IsSame takes the values as they
 * stand, IsIdentical and Equals look behind references, and Compare also descends into arrays,
 * dictionaries and stream data. Compare leaves the work to a Comparison that lives for one call
 * and remembers the pairs of containers it has met, so that cycles end. When a difference is
 * found, the message grows on the way out of the recursion, each level putting its own place in
 * front.
 */
#include <algorithm>
#include <map>

#include "base/io/Stream.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Limits.h"

namespace {

// The colon appears only when there is something further inside: "array element 1" and "dict size"
// give "array element 1: dict size".
BVString Join(const BVString& place, const BVString& inside) {
  return inside.IsEmpty() ? place : place + ": " + inside;
}

// One deep comparison. Objects may contain each other by way of references, and may be shared by
// many: each pair of containers is compared once.
class Comparison {
 public:
  bool Compare(const PDFObj& a, const PDFObj& b, i32 depth, u32 flags, BVString& message);

 private:
  bool CompareArrays(const PDFArray& a, const PDFArray& b, i32 depth, u32 flags, BVString& message);
  bool CompareDicts(const PDFDict& a, const PDFDict& b, i32 depth, u32 flags, BVString& message);
  bool CompareData(PDFStream& a, PDFStream& b);

  // With the depth that was left when they were compared.
  std::map<std::pair<const void*, const void*>, i32> pairs_;
  // Levels that may still be opened below the current one. Compare takes one before it descends
  // and gives it back afterwards, so this bounds the recursion and not the number of containers.
  i64 levels_ = kPDFMaxNesting.Get();
};

bool Comparison::Compare(const PDFObj& a, const PDFObj& b, i32 depth, u32 flags,
                         BVString& message) {
  const PDFObj::Type type = a.GetType();
  if (type != b.GetType()) return false;
  if (PDFObj::IsIdentical(a, b)) return true;
  // References that lead to the same container have agreed above, so the flags only matter for
  // targets that are not identical.
  if (a.IsRef() && b.IsRef()) {
    const bool same = a.GetObjNum() == b.GetObjNum();
    if (flags & PDFObj::kDifferentRefsDiffer && !same) return false;
    if (flags & PDFObj::kSameRefsAgree && same) return true;
  }
  // Switched on after the test above, so that equal object numbers do not settle the topmost pair
  // but do settle the pairs inside it.
  if (flags & PDFObj::kSameRefsAgreeBelow) flags |= PDFObj::kSameRefsAgree;
  if (type < PDFObj::kString) return false;
  if (type == PDFObj::kString) {
    const BVArray<u8>&x = a.GetStringBytes(), &y = b.GetStringBytes();
    return std::equal(x.begin(), x.end(), y.begin(), y.end());
  }
  const void* x = type == PDFObj::kArray ? static_cast<void*>(a.AsArray()) : a.AsDict();
  const void* y = type == PDFObj::kArray ? static_cast<void*>(b.AsArray()) : b.AsDict();
  // The pair is entered before its contents are compared. A cycle that returns to it therefore
  // counts as equal and leaves the verdict to the comparison under way. A pair met again with more
  // depth left, say 4 after 2, is compared anew, since the first pass may have stopped too early.
  const auto [pair, isNew] = pairs_.try_emplace({x, y}, depth);
  if (!isNew && pair->second >= depth) return true;
  pair->second = depth;
  if (levels_ == 0) {
    message = "nested too deep";
    return false;
  }
  --levels_;
  const bool equal = type == PDFObj::kArray
                         ? CompareArrays(*a.AsArray(), *b.AsArray(), depth, flags, message)
                         : CompareDicts(*a.AsDict(), *b.AsDict(), depth, flags, message);
  ++levels_;
  return equal && (type != PDFObj::kStream || CompareData(*a.AsStream(), *b.AsStream()));
}

bool Comparison::CompareArrays(const PDFArray& a, const PDFArray& b, i32 depth, u32 flags,
                               BVString& message) {
  if (a.GetCount() != b.GetCount()) return false;
  for (i32 i = 0; i < a.GetCount(); ++i) {
    if (Compare(a.At(i), b.At(i), depth - 1, flags, message)) continue;
    message = Join(BVString::Format("array element %d", i), message);
    return false;
  }
  return true;
}

bool Comparison::CompareDicts(const PDFDict& a, const PDFDict& b, i32 depth, u32 flags,
                              BVString& message) {
  if (a.GetCount() != b.GetCount()) {
    message = "dict size";
    return false;
  }
  for (i32 i = 0; i < a.GetCount(); ++i) {
    const i32 j = b.Find(a.KeyAt(i));
    // With no depth left, the presence of the key is enough. CompareArrays has no such stop and
    // goes on into arrays within arrays.
    if (j >= 0 && (depth <= 0 || Compare(a.ValueAt(i), b.ValueAt(j), depth - 1, flags, message))) {
      continue;
    }
    message = Join("dict entry " + PDFNameToString(a.KeyAt(i)), message);
    return false;
  }
  return true;
}

bool Comparison::CompareData(PDFStream& a, PDFStream& b) {
  // Stored bytes are compared only if both sides are encoded. Otherwise both are decoded, so that
  // plain data can equal encoded data.
  const bool encoded = a.GetData().encoded && b.GetData().encoded;
  const i32 mode = encoded ? PDFStream::kStored : PDFStream::kDecoded;
  const BVPtr<BVStream> x = a.Open(mode), y = b.Open(mode);
  return x && y && CompareStreamData(x.Get(), y.Get(), INT64_MAX);
}

}  // namespace

bool PDFObj::Equals(const PDFObj& a, const PDFObj& b) {
  const Type type = a.GetType(), other = b.GetType();
  if (type == other) {
    return IsIdentical(a, b) || (type == kString && a.GetString() == b.GetString());
  }
  const bool areNumbers = (type == kInt && other == kReal) || (type == kReal && other == kInt);
  return areNumbers && a.GetReal() == b.GetReal();
}

bool PDFObj::IsIdentical(const PDFObj& a, const PDFObj& b) {
  return IsSame(a.Resolve(), b.Resolve());
}

bool PDFObj::IsSame(const PDFObj& a, const PDFObj& b) {
  if (a.GetOwnType() != b.GetOwnType()) return false;
  switch (a.GetOwnType()) {
    case kNull:
      return true;
    case kInt:
    case kBool:
      return a.data_.integer == b.data_.integer;
    case kReal:
      return a.data_.real == b.data_.real;
    case kName:
      return a.data_.name == b.data_.name;
    case kRef:
      return a.GetOwnNumber() == b.GetOwnNumber();
    default:
      return a.data_.object == b.data_.object;
  }
}

// Values that IsSame holds equal must get equal hashes. The reverse is not needed: int 0 and false
// share one.
u64 PDFObj::GetSameHash() const {
  switch (GetOwnType()) {
    case kNull:
    case kReal:  // 0.0 and -0.0 are the same
      return GetOwnType();
    case kRef:
      return GetOwnNumber();
    default:
      return static_cast<u64>(data_.integer);  // of names and containers, their address
  }
}

bool PDFObj::Compare(const PDFObj& a, const PDFObj& b, i32 depth, u32 flags, BVString* message) {
  BVString place;
  const bool equal = Comparison().Compare(a, b, depth, flags, place);
  // Text that the caller already had in the message stays, behind the place of the difference.
  if (!equal && message) *message = Join(place, *message);
  return equal;
}

bool CompareStreamData(BVStream* a, BVStream* b, i64 length) {
  if (!a || !b) BVRaise(BVError::ArgErr, "PDFObj", 628);
  if (length <= 0) return true;
  // A length of 70000 is read as 65536 and then 4464 bytes.
  const u64 portion = std::min<u64>(static_cast<u64>(length), 1 << 16);
  const BVDataPtr<u8> x(portion), y(portion);
  for (u64 left = static_cast<u64>(length); left > 0;) {
    const u64 wanted = std::min(left, portion);
    const u64 count = a->Read(x.GetData(), wanted);
    if (b->Read(y.GetData(), wanted) != count) return false;
    if (std::memcmp(x.GetData(), y.GetData(), count) != 0) return false;
    // Both streams ended after the same bytes, which is equality even if length allows more, as
    // the INT64_MAX of CompareData does.
    if (count < wanted) return true;
    left -= count;
  }
  return true;
}
