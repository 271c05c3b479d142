/*
 * Maps each reference to the first object met that says the same. FindFirst and Unite call each
 * other: Unite copies a value and replaces its references by the first ones, and FindFirst makes
 * an MD5 digest of that copy, with the data of a stream, and looks it up. Objects thus count as
 * equal even if what they refer to has other numbers. Two maps keep the answers, one by object
 * number and one by digest.
 */
#include "pdf/document/EqualObjects.h"

#include <vector>

#include "base/core/AskHost.h"
#include "base/core/MD5.h"
#include "base/io/Stream.h"
#include "pdf/document/Forgiving.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Doc.h"

namespace {

// Counted in Unite. Below this depth a value stays as it is, with its own numbers, so equal
// objects may be missed there.
constexpr i32 kDeepest = 50;

// What lies in a stream, and what it says for itself that does not tell how that looks.
void AddData(MD5Context& digest, const PDFObj& stream, const PDFObj& entries) {
  constexpr u64 kPortion = 1 << 16;
  PDFDoc& document = *stream.GetOwner();
  for (const char* key : {"StructParent", "StructParents", "Metadata", "PieceInfo", "LastModified",
                          "Name", "Length"}) {
    // The entries belong to the copy from Unite; the stream keeps its own.
    entries.DictRemove(document.InternName(key));
  }
  // Data that stay encoded are compared as stored, so their filter has to count. Otherwise the
  // decoded bytes are compared, and the filter must go, or the same content packed in two ways
  // would differ.
  const bool isEncoded = stream.AsStream()->GetData().encoded;
  for (const char* key : {"Filter", "DecodeParms"}) {
    if (!isEncoded) entries.DictRemove(document.InternName(key));
  }
  const BVPtr<BVStream> data =
      stream.OpenStream(isEncoded ? PDFStream::kStored : PDFStream::kDecoded);
  std::vector<u8> portion(kPortion);
  while (const u64 count = data->Read(portion.data(), kPortion)) {
    AskHost();
    MD5Update(digest, portion.data(), count);
  }
}

}  // namespace

PDFObj PDFEqualObjects::FindFirst(const PDFObj& reference, i32 depth) {
  // An object that leads back into itself is only equal to itself.
  const u32 number = reference.GetObjNum();
  // The object is entered as its own first before its content is visited. A reference back to it
  // finds this entry, which ends the recursion.
  const auto [place, isNew] = firsts_.try_emplace(number, reference);
  if (!isNew) return place->second;
  const PDFObj own = reference.Resolve();
  const bool isLayer =
      own.GetType() == PDFObj::kDict && (own.DictGet("Type"_pdf).IsName("OCG"_pdf) ||
                                         own.DictGet("Name"_pdf).GetType() == PDFObj::kString);
  if (isLayer) return reference;
  // Stays the answer if the digest can't be finished.
  PDFObj first = reference;
  TryPDFEntry([&] {
    const PDFObj said = Unite(own, depth);
    MD5Context digest;
    MD5Init(digest);
    // Must come before the text is made, as it removes entries from the copy.
    if (own.GetType() == PDFObj::kStream) AddData(digest, own, said);
    const BVString text = reference.GetOwner()->ObjectToString(said);
    MD5Update(digest, text.CStr(), static_cast<size_t>(text.GetLength()));
    std::string sum(16, 0);
    MD5Final(reinterpret_cast<u8*>(sum.data()), digest);
    // An earlier object with this digest is kept, so the order of the calls decides which one is
    // first, not the lowest number.
    first = known_.try_emplace(sum, reference).first->second;
  });
  // Looked up anew, since the nested calls may have added entries and made the iterator from above
  // invalid.
  return firsts_[number] = first;
}

PDFObj PDFEqualObjects::Unite(const PDFObj& value, i32 depth) {
  if (++depth > kDeepest) return value;
  switch (value.GetOwnType()) {
    case PDFObj::kRef:
      return FindFirst(value, depth);
    case PDFObj::kArray: {
      const PDFObj copy = PDFObj::NewArray(value.ArraySize());
      for (i32 i = 0; i < value.ArraySize(); ++i) copy.ArrayAppend(Unite(value.ArrayAt(i), depth));
      return copy;
    }
    case PDFObj::kDict:
    case PDFObj::kStream: {
      // A stream gives just its dictionary; the data are added to the digest by FindFirst.
      const PDFObj copy = PDFObj::NewDict();
      for (i32 i = 0; i < value.DictSize(); ++i) {
        copy.DictSet(value.DictKeyAt(i), Unite(value.DictValueAt(i), depth));
      }
      return copy;
    }
    default:
      return value;
  }
}
