// Opening a file: its header, its cross-reference sections from the newest to the oldest, and its
// objects when they are asked for.
#include <algorithm>
#include <set>

#include "base/core/AskHost.h"
#include "base/core/Debug.h"
#include "base/io/ReadAll.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/Syntax.h"

namespace {

bool IsObjectRange(i64 start, i64 count, i32 highestNumber) {
  return start >= 0 && count >= 0 && start <= highestNumber &&
         count <= i64{highestNumber} + 1 - start;
}

// Goes behind "12 0 obj", whose number has been read. False when something else stands there.
bool ReadObjectHeader(PDFDoc& doc, BVByteReader& input, const PDFObj& number) {
  return number.GetOwnType() == PDFObj::kInt &&
         doc.ParseObject(input).GetOwnType() == PDFObj::kInt &&
         doc.ParseObject(input).IsKeyword("obj"_pdf);
}

// The entries of a cross-reference stream: a type and two numbers, each of as many bytes as "W"
// says.
class XrefFields {
 public:
  struct Values {
    u64 type, a, b;
  };

  explicit XrefFields(const PDFObj& widths) {
    const i32 count = widths.ArraySize();
    if (count < kUsed || count > kMost) RaisePDFSyntax("Bad widths in XRef stream", __LINE__);
    for (i32 i = 0; i < count; ++i) {
      const i32 width = widths.ArrayAt(i).GetInt();
      if (width < 0 || width > kWidest) RaisePDFSyntax("Bad widths in XRef stream", __LINE__);
      if (i < kUsed) widths_[i] = width;
      entrySize_ += static_cast<u64>(width);
    }
    if (entrySize_ == 0) RaisePDFSyntax("Bad widths in XRef stream", __LINE__);
  }

  Values Read(BVStream& data) const {
    u8 bytes[kMost * kWidest];
    if (data.Read(bytes, entrySize_) < entrySize_) {
      RaisePDFSyntax("XRef stream ends too early", __LINE__);
    }
    const u8* byte = bytes;
    const auto next = [&byte](i32 width, u64 missing) {
      u64 value = width > 0 ? 0 : missing;
      while (width-- > 0) value = value << 8 | *byte++;
      return value;
    };
    // Without a type, all entries are objects of the file.
    const u64 type = next(widths_[0], 1), a = next(widths_[1], 0);
    return {type, a, next(widths_[2], 0)};
  }

 private:
  static constexpr i32 kUsed = 3, kMost = 16, kWidest = 8;

  i32 widths_[kUsed] = {};
  u64 entrySize_ = 0;
};

// Marks an entry while its object is read: an object that needs itself is null.
class LoadingMark {
 public:
  LoadingMark(PDFDoc* doc, u32 number) : doc_(doc), number_(number) { Set(true); }
  ~LoadingMark() { Set(false); }
  LoadingMark(const LoadingMark&) = delete;
  LoadingMark& operator=(const LoadingMark&) = delete;

 private:
  void Set(bool on) { doc_->SetEntryFlags(number_, PDFXrefEntry::kLoading, on); }

  PDFDoc* doc_;
  u32 number_;
};

}  // namespace

void PDFDoc::Attach(BVPtr<BVStream> input) {
  Close();
  input_ = static_cast<BVPtr<BVStream>&&>(input);
  reader_.SetStream(input_.Get(), true);  // a filter that shows the progress says it cannot seek
  NoteInput();
  const i64 size = static_cast<i64>(inputSize_);
  unpackingLeft_ = kPDFFreeUnpacking + size * kPDFMaxUnpacking.Get();
  freeOperators_ = kPDFFreeOperators;
  freeContent_ = kPDFFreeContents;
  calculatorBytesLeft_ = kPDFFreeCalculatorBytes + size * kPDFMostCalculatorBytes;
  meshesLeft_ = kPDFFreeMeshes + size * kPDFMostMeshes;
  entriesLeft_ = kPDFFreeObjects + 2 * size;
}

void PDFDoc::Unpack(const PDFObj& stream, BVBuffer& data) {
  const i64 limit = std::min(kPDFMaxDecodedBytes.Get(), unpackingLeft_);
  ReadAll(stream.OpenStream(PDFStream::kDecoded).Get(), data, static_cast<u64>(limit));
  unpackingLeft_ -= static_cast<i64>(data.GetSize());
}

void PDFDoc::Detach() {
  reader_.Drop();  // streams may have moved the input since
  reader_.SetStream(nullptr);
  input_ = nullptr;
  heldStreams_.clear();
  heldSize_ = 0;
}

void PDFDoc::Open(BVPtr<BVStream> input) {
  Attach(static_cast<BVPtr<BVStream>&&>(input));
  ReadHeader();
  LinkFreeEntries();
  changed_ = false;
}

void PDFDoc::ReadHeader() {
  ReadVersion();
  xrefOffset_ = FindXref();
  ReadXrefChain(xrefOffset_);
  fileObjectCount_ = table_.GetCount();
  InitSecurity();
}

void PDFDoc::ReadVersion() {
  constexpr i32 kLongest = 100;
  char mark[5];
  reader_.Seek(0, BVStream::kFromStart);
  if (reader_.Read(mark, sizeof mark) < sizeof mark) {
    ThrowPDFError(pdfErrRead, "Read error while trying to read %PDF", "PDFDoc", __LINE__);
  }
  if (std::memcmp(mark, "%PDF-", sizeof mark) != 0) {
    ThrowPDFError(pdfErrNoHeader, "No %PDF", "PDFDoc", __LINE__);
  }
  version_ = BVString();
  for (i32 i = 0; i < kLongest && reader_.Peek() > ' '; ++i) {
    version_ += static_cast<char>(reader_.Get());
  }
}

// The offset of the newest section stands near the end of the file.
u64 PDFDoc::FindXref() {
  constexpr u64 kTail = 1232;
  constexpr char kWord[] = "startxref";
  constexpr i64 kWordSize = sizeof kWord - 1;
  char tail[kTail];
  input_->Seek(0, BVStream::kFromEnd);
  const u64 size = input_->Tell(), start = size - std::min(size, kTail);
  input_->Seek(static_cast<i64>(start), BVStream::kFromStart);
  if (input_->Read(tail, size - start) < size - start) {
    ThrowPDFError(pdfErrRead, "Read error while searching startxref", "PDFDoc", __LINE__);
  }
  const char *const end = tail + (size - start), *word = nullptr;
  for (const char* at = tail; (at = std::search(at, end, kWord, kWord + kWordSize)) != end; ++at) {
    word = at;
  }
  if (!word) ThrowPDFError(pdfErrNoStartXRef, "startxref not found", "PDFDoc", __LINE__);
  const u64 behind = start + static_cast<u64>(word + kWordSize - tail);
  reader_.Seek(static_cast<i64>(behind), BVStream::kFromStart);
  PDFObj offset;
  ReadToken(reader_, offset, kAny, true, true);
  return static_cast<u64>(std::max<i64>(offset.GetString().ToInt64(), 0));
}

// The newest section comes first, and what it says of an object holds: older ones fill the gaps.
void PDFDoc::ReadXrefChain(u64 offset) {
  const char* fault = "Expected either xref keyword or XRef stream object";
  std::set<u64> visited;
  for (bool isNewest = true;; isNewest = false) {
    if (!visited.insert(offset).second) {
      RaisePDFSyntax("The cross-reference sections follow each other in a circle", __LINE__);
    }
    const PDFObj trailer = ReadXrefSection(offset, fault);
    const bool isStream = trailer.GetOwnType() == PDFObj::kStream;
    if (isNewest) {
      const PDFObj& root = trailer.DictGet("Root"_pdf);
      rootNumber_ = root.GetObjNum();
      info_ = trailer.DictGet("Info"_pdf);
      encrypt_ = trailer.DictGet("Encrypt"_pdf);
      id_ = trailer.DictGet("ID"_pdf);
      xrefIsStream_ = isStream;
    }
    const PDFObj previous = trailer.DictGet("Prev"_pdf).Resolve();
    const bool isNumber =
        previous.GetOwnType() == PDFObj::kInt || previous.GetOwnType() == PDFObj::kReal;
    if (!isNumber || previous.GetInt64() <= 0) return;  // some writers put 0 for none
    offset = static_cast<u64>(previous.GetInt64());
    fault = isStream ? "Indirect object expected at position pointed to by Prev"
                     : "Expected xref keyword position pointed to by Prev";
  }
}

PDFObj PDFDoc::ReadXrefSection(u64 offset, const char* fault) {
  if (offset > INT64_MAX) RaisePDFSyntax(fault, __LINE__);
  reader_.Seek(static_cast<i64>(offset), BVStream::kFromStart);
  const PDFObj first = ParseObject(reader_);
  if (!first.IsKeyword("xref"_pdf)) {
    if (!ReadObjectHeader(*this, reader_, first)) RaisePDFSyntax(fault, __LINE__);
    return ReadXrefStream();
  }
  BVArray<i32> freed;
  const PDFObj trailer = ReadXrefTable(freed);
  // Files for old and new readers hide objects from the old ones: the table calls them free, and a
  // stream beside it says where they are.
  const PDFObj hidden = trailer.DictGet("XRefStm"_pdf).Resolve();
  if (hidden.GetOwnType() != PDFObj::kInt || hidden.GetInt64() <= 0) return trailer;
  for (i32 number : freed) table_.ElementAt(number).flags &= ~u32{PDFXrefEntry::kDefined};
  reader_.Seek(hidden.GetInt64(), BVStream::kFromStart);
  if (!ReadObjectHeader(*this, reader_, ParseObject(reader_))) {
    RaisePDFSyntax("XRef stream expected", __LINE__);
  }
  ReadXrefStream();
  for (i32 number : freed) table_.ElementAt(number).flags |= PDFXrefEntry::kDefined;
  return trailer;
}

// Behind "xref": lines of offset, generation and "n" or "f", parted by any blanks.
PDFObj PDFDoc::ReadXrefTable(BVArray<i32>& freed) {
  for (;;) {
    const PDFObj first = ParseObject(reader_);
    if (first.IsKeyword("trailer"_pdf)) break;
    const i64 start = first.GetInt64(), count = ParseObject(reader_).GetInt64();
    if (!IsObjectRange(start, count, maxNumber_)) {
      RaisePDFSyntax("Bad range of objects in xref table", __LINE__);
    }
    for (i64 number = start; number < start + count; ++number) {
      const i64 offset = ReadPDFNumber(reader_), generation = ReadPDFNumber(reader_);
      while (reader_.Peek() >= 0 && reader_.Peek() <= ' ') reader_.Get();
      const i32 type = reader_.Get();
      // Nothing stands in front of the header; some writers say so of objects that they dropped.
      const bool isFree = type == 'f' || number == 0 || (type == 'n' && offset == 0);
      if (offset < 0 || generation < 0 || (type != 'n' && !isFree)) {
        RaisePDFSyntax("Bad entry in xref table", __LINE__);
      }
      PDFXrefEntry& entry = NeedEntry(static_cast<u32>(number));
      if (entry.flags & PDFXrefEntry::kDefined) continue;
      entry.offset = static_cast<u64>(offset);
      entry.generation = number == 0 ? 65535 : static_cast<u32>(generation);
      entry.flags = PDFXrefEntry::kDefined | (isFree ? PDFXrefEntry::kFree : PDFXrefEntry::kInUse);
      if (isFree && number != 0) freed.Add(static_cast<i32>(number));
    }
  }
  const PDFObj trailer = ParseObject(reader_);
  if (trailer.GetOwnType() != PDFObj::kDict) ThrowPDFTypeError(trailer, PDFObj::kDict);
  return trailer;
}

// Behind the header of an indirect object.
PDFObj PDFDoc::ReadXrefStream() {
  PDFObj stream = ParseObject(reader_);
  if (stream.GetOwnType() == PDFObj::kDict) {
    stream = ReadStreamBody(reader_, stream, false, false);
  }
  if (stream.GetOwnType() != PDFObj::kStream || !stream.DictGet("Type"_pdf).IsName("XRef"_pdf)) {
    RaisePDFSyntax("XRef stream expected", __LINE__);
  }
  const XrefFields fields(stream.DictGetChecked("W"_pdf, PDFObj::kArray));
  PDFObj ranges = stream.DictGet("Index"_pdf).Resolve();
  if (ranges.GetOwnType() != PDFObj::kArray) {
    ranges = PDFObj::NewArray(2);
    ranges.ArrayAppend(0);
    ranges.ArrayAppend(stream.DictGet("Size"_pdf).GetInt64());
  }
  const BVPtr<BVStream> data = stream.OpenStream(PDFStream::kDecoded);
  for (i32 i = 0; i < ranges.ArraySize(); i += 2) {
    const i64 start = ranges.ArrayAt(i).GetInt64(), count = ranges.ArrayAt(i + 1).GetInt64();
    if (!IsObjectRange(start, count, maxNumber_)) {
      RaisePDFSyntax("Bad range of objects in XRef stream", __LINE__);
    }
    for (i64 number = start; number < start + count; ++number) {
      const XrefFields::Values values = fields.Read(*data);
      // A few packed bytes can name any number of objects.
      if (--entriesLeft_ < 0) RaisePDFSyntax("Too many objects in XRef stream", __LINE__);
      if (values.type <= 2) {
        NoteStreamEntry(static_cast<u32>(number), values.type, values.a, values.b);
      }
    }
  }
  return stream;
}

// The numbers are the offset and the generation of an object, or the object stream that holds it
// and its place there.
void PDFDoc::NoteStreamEntry(u32 number, u64 type, u64 a, u64 b) {
  PDFXrefEntry& entry = NeedEntry(number);
  if (entry.flags & PDFXrefEntry::kDefined) return;
  const bool isInStream = type == 2, isFree = type == 0 || number == 0;
  if (isInStream && a > static_cast<u64>(maxNumber_)) {
    RaisePDFSyntax("Bad entry in XRef stream", __LINE__);
  }
  entry.objectStream = isInStream ? static_cast<i32>(a) : 0;
  entry.offset = isInStream ? b : a;
  entry.generation = isInStream ? 0 : static_cast<u32>(std::min<u64>(b, 65535));
  if (number == 0) entry.generation = 65535;
  entry.flags = PDFXrefEntry::kDefined | (isFree ? PDFXrefEntry::kFree : PDFXrefEntry::kInUse);
}

const PDFObj& PDFDoc::LoadObject(u32 number) {
  const PDFXrefEntry& entry = GetEntry(number);
  constexpr u32 kMask =
      PDFXrefEntry::kDefined | PDFXrefEntry::kInUse | PDFXrefEntry::kFree | PDFXrefEntry::kLoading;
  if ((entry.flags & kMask) != (PDFXrefEntry::kDefined | PDFXrefEntry::kInUse) || !input_) {
    return PDFObj::GetNull();
  }
  // Before anything has begun: whoever passes over the answer finds the object unread.
  constexpr u32 kAskEach = 1000;
  if (number % kAskEach == 0) AskHost();
  const LoadingMark mark(this, number);
  const u32 stream = static_cast<u32>(entry.objectStream);
  if (stream > 0 && GetEntry(stream).flags & PDFXrefEntry::kLoading) {
    return PDFObj::GetNull();  // its own data need an object that lies in it
  }
  if (!forgiving_) {
    LoadFromFile(number);
  } else if (!lostStreams_.contains(stream)) {
    const BVErrorProbe probe;
    try {
      LoadFromFile(number);
    } catch (const BVError& error) {
      if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw;
      BVDebug::Printf(BVDebug::kPDFEngine, "Object %u: %s", number, error.GetMessage());
      const bool isStreamLost = stream > 0 && !heldStreams_.contains(stream);
      damagedObjects_.insert(isStreamLost ? stream : number);
      if (isStreamLost) lostStreams_.insert(stream);
    }
  }
  // What is not where it should be stays null, and is not looked for again.
  if (!(entry.flags & PDFXrefEntry::kLoaded)) StoreObject(PDFObj(), number, entry.generation);
  return entry.value;
}

void PDFDoc::LoadFromFile(u32 number) {
  const i32 objectStream = GetEntry(number).objectStream;
  if (objectStream > 0) {
    LoadFromObjectStream(static_cast<u32>(objectStream), number);
  } else {
    ReadIndirectObject(number);
  }
}

void PDFDoc::ReadIndirectObject(u32 number) {
  const u64 offset = GetEntry(number).offset;
  if (offset > INT64_MAX) RaisePDFSyntax("Bad offset of an object", __LINE__);
  reader_.Seek(static_cast<i64>(offset), BVStream::kFromStart);
  const i64 found = ParseObject(reader_).GetInt64();
  const i64 generation = ParseObject(reader_).GetInt64();
  if (!ParseObject(reader_).IsKeyword("obj"_pdf)) RaisePDFSyntax("Expected obj keyword", __LINE__);
  if (found != number) return;
  bool isDamaged = false;
  PDFObj value = ParseValue(reader_, nullptr, false, &isDamaged);
  if (isDamaged) damagedObjects_.insert(number);
  if (value.GetOwnType() == PDFObj::kDict) value = ReadStreamBody(reader_, value, false, false);
  // Cross-reference streams are never enciphered.
  const bool isXref =
      value.GetOwnType() == PDFObj::kStream && value.DictGet("Type"_pdf).IsName("XRef"_pdf);
  if (!isXref) DecryptObject(value, number, static_cast<u32>(generation));
  StoreObject(value, number, static_cast<u32>(generation));
}

void PDFDoc::LoadFromObjectStream(u32 stream, u32 number) {
  if (!heldStreams_.contains(stream)) {
    if (GetEntry(stream).objectStream > 0) {
      RaisePDFSyntax("An object stream lies in another one", __LINE__);
    }
    const PDFObj value = GetObject(stream);
    const LoadingMark mark(this, stream);
    if (!HoldObjectStream(stream, value)) return LoadObjectStream(stream, value);
  }
  LoadHeldObject(heldStreams_.at(stream), number);
}

// All at once.
void PDFDoc::LoadObjectStream(u32 number, const PDFObj& stream) {
  UnpackObjectStream(stream, [&](u32 inside, const PDFObj& value) {
    const PDFXrefEntry& entry = GetEntry(inside);
    constexpr u32 kMask = PDFXrefEntry::kInUse | PDFXrefEntry::kFree | PDFXrefEntry::kLoaded;
    const bool isHere = entry.objectStream == static_cast<i32>(number);
    // A newer section may have given the number another place, and the program another value.
    if (isHere && (entry.flags & kMask) == PDFXrefEntry::kInUse) StoreObject(value, inside, 0);
  });
}
