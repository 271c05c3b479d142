// Copying values within a document and between documents.
#include <map>
#include <utility>

#include "pdf/object/Doc.h"
#include "pdf/object/Syntax.h"

namespace {

// One copy. What references lead to is copied once, whichever way it is reached, so that circles
// close and shared objects stay shared. Objects wait on a list for their turn: a chain of them may
// be longer than a stack is deep.
class ObjectCopier {
 public:
  // maxNesting bounds how deep containers may stand inside one another within a single object.
  // Chains of references do not use it up, because Finish takes each object from the list with the
  // counter back at its start.
  ObjectCopier(PDFDoc* target, bool followRefs, bool checkExists, bool copyData, i32 maxNesting)
      : target_(target),
        followRefs_(followRefs),
        checkExists_(checkExists),
        copyData_(copyData),
        nestingLeft_(maxNesting) {}

  PDFObj Copy(const PDFObj& value) { return value.IsRef() ? CopyRef(value) : CopyContents(value); }

  // The value that a reference leads to, as a direct one.
  PDFObj CopyTarget(const PDFObj& value) {
    // Without followRefs a reference stays a reference, even when a direct value was asked for.
    if (!value.IsRef() || !followRefs_) return Copy(value);
    Check(value);
    // The top object is not entered in copies_, so a reference back to it makes a separate copy.
    // An object 1 that holds only itself becomes a direct array whose element is the new object 2.
    return CopyContents(value.Resolve());
  }

  // Copies the objects that the values copied so far need.
  void Finish() {
    while (!waiting_.IsEmpty()) {
      // Taken out by value before the copying starts, since CopyContents may add to the list and
      // move its elements. The order does not matter: the numbers were given out when the
      // references were met.
      const Waiting next = waiting_.Last();
      waiting_.RemoveLast();
      target_->SetEntryValue(next.copy.GetObjNum(), CopyContents(next.source.Resolve()));
    }
  }

  // Atoms belong to the names of a document, so the text is interned anew in the target.
  PDFAtom CopyName(PDFAtom name) {
    return target_->InternName(BVTextRef(name.CStr(), name.GetLength()));
  }

 private:
  struct Waiting {
    using BVRelocatable = Waiting;
    PDFObj source, copy;
  };

  void Check(const PDFObj& reference) const {
    if (!checkExists_ || reference.Exists()) return;
    ThrowPDFError(pdfErrMissingObject, BVString::Format("Object Nr. %u", reference.GetObjNum()),
                  "PDFDoc", __LINE__);
  }

  PDFObj CopyRef(const PDFObj& reference) {
    // The reference keeps its owner, so within another document it still leads back to the source.
    if (!followRefs_) return reference;
    // The owner is part of the key because a value may hold references into several documents that
    // use the same numbers.
    const auto place = copies_.try_emplace({reference.GetOwner(), reference.GetObjNum()});
    PDFObj& copy = place.first->second;
    if (place.second) {
      Check(reference);
      // A null takes the object number first. A circle that comes back here finds the reference in
      // copies_ and ends, and Finish fills in the contents later.
      copy = target_->AddObject(PDFObj());
      waiting_.Add({reference, copy});
    }
    return copy;
  }

  PDFObj CopyContents(const PDFObj& value) {
    PDFObj copy;
    switch (value.GetOwnType()) {
      case PDFObj::kArray:
      case PDFObj::kDict:
      case PDFObj::kStream:
        // With a limit of 2, the outer container sees 2, the one inside it 1, and a third sees 0
        // and raises the error. This also ends direct containers that hold themselves.
        if (nestingLeft_-- == 0) RaisePDFSyntax("Containers are nested too deep", __LINE__);
        copy = value.GetOwnType() == PDFObj::kArray  ? CopyArray(value)
               : value.GetOwnType() == PDFObj::kDict ? CopyDict(value)
                                                     : CopyStream(value);
        ++nestingLeft_;
        break;
      case PDFObj::kString:
        copy = PDFObj::NewString(value.GetStringBytes());
        copy.SetHexString(value.IsHexString());
        break;
      case PDFObj::kName:
        copy = PDFObj(CopyName(value.GetName()), !value.IsKeyword());
        break;
      default:
        copy = value;
    }
    copy.SetOwner(target_);
    return copy;
  }

  PDFObj CopyArray(const PDFObj& value) {
    const i32 count = value.ArraySize();
    const PDFObj copy = PDFObj::NewArray(count);
    for (i32 i = 0; i < count; ++i) copy.ArrayAppend(Copy(value.ArrayAt(i)));
    return copy;
  }

  PDFObj CopyDict(const PDFObj& value) {
    PDFObj copy = PDFObj::NewDict();
    copy.SetOwner(target_);
    for (i32 i = 0; i < value.DictSize(); ++i) {
      const PDFAtom key = value.DictKeyAt(i);
      // The length is that of the copied data; its object may serve others.
      if (value.GetOwnType() == PDFObj::kStream && key == "Length"_pdf) continue;
      copy.DictSet(CopyName(key), Copy(value.DictValueAt(i)));
    }
    return copy;
  }

  PDFObj CopyStream(const PDFObj& value) {
    const PDFObj dictionary = CopyDict(value);
    PDFStream& stream = *value.AsStream();
    // Opening a source that can be read only once would use it up, so its data is copied first and
    // the source stays usable.
    if (!stream.CanReadAgain()) stream.CopyData();
    // Encoded data is taken over as stored, without running its filters, which fits the copied
    // Filter entry.
    const bool isEncoded = stream.GetData().encoded;
    PDFStreamData data{stream.Open(isEncoded ? PDFStream::kStored : PDFStream::kHeld), 0,
                       PDFStreamData::kToEnd, isEncoded};
    const BVPtr<PDFStream> copy = BVNew<PDFStream>(dictionary, std::move(data));
    // A cipher can be read through only once.
    if (copyData_ || !copy->CanReadAgain()) copy->CopyData();
    const u64 size = copy->GetData().size;
    // The dictionary is shared with the new stream, so this entry still reaches it. -1 stands for
    // a length that is not known yet, as with data still to be encoded.
    dictionary.DictSet("Length"_pdf,
                       isEncoded && size != PDFStreamData::kToEnd ? static_cast<i64>(size) : -1);
    return PDFObj::NewComplex(PDFObj::kStream, copy);
  }

  PDFDoc* const target_;
  const bool followRefs_, checkExists_, copyData_;
  i32 nestingLeft_;
  std::map<std::pair<const PDFDoc*, u32>, PDFObj> copies_;
  BVArray<Waiting> waiting_;
};

}  // namespace

PDFObj PDFDoc::CopyObject(const PDFObj& value, bool followRefs, bool keepDirect, bool checkExists,
                          bool copyData) {
  ObjectCopier copier(this, followRefs, checkExists, copyData, maxNesting_);
  const PDFObj copy = keepDirect ? copier.CopyTarget(value) : copier.Copy(value);
  // Until this has run, the objects that the copy refers to are still nulls.
  copier.Finish();
  return copy;
}

// Entries of the source replace those of the same key, and others in the target stay. One copier
// serves all entries, so an object that two of them share is copied once.
void PDFDoc::CopyDictEntries(const PDFObj& source, const PDFObj& target, bool followRefs) {
  ObjectCopier copier(this, followRefs, false, true, maxNesting_);
  const PDFObj dictionary = source.GetAs(PDFObj::kDict);
  for (i32 i = 0; i < dictionary.DictSize(); ++i) {
    target.DictSet(copier.CopyName(dictionary.DictKeyAt(i)),
                   copier.Copy(dictionary.DictValueAt(i)));
  }
  copier.Finish();
}

// References are not followed: the new object shares with the old one whatever both refer to.
PDFObj PDFDoc::Duplicate(const PDFObj& object) {
  return AddObject(CopyObject(object.Resolve(), false));
}
