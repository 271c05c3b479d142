// Saving documents: whole files, and updates that are added to the file that was read.
#include <algorithm>
#include <cstring>
#include <ctime>
#include <memory>
#include <span>

#include "base/core/AskHost.h"
#include "base/core/MD5.h"
#include "base/io/File.h"
#include "base/io/Filter.h"
#include "base/platform/Parallel.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "pdf/document/Marks.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Doc.h"
#include "pdf/object/EncodeAhead.h"
#include "pdf/object/ObjectWriter.h"
#include "pdf/object/Output.h"
#include "pdf/object/PDFError.h"

namespace {

// Where each object went: an offset, the next free number behind a mark, or 0 for an object that
// the section leaves out.
using Places = BVArray<u64>;
constexpr u64 kFreeMark = u64{1} << 63;

constexpr i32 kHighestGeneration = 65535;
constexpr u64 kHighestOffset = 9999999999;  // a table has room for ten digits

u64 GetGeneration(const PDFXrefEntry& entry, bool isFree) {
  // References know the low 16 bits.
  return isFree ? std::min<u64>(entry.generation, kHighestGeneration)
                : entry.generation & kHighestGeneration;
}

// The objects that held others, and those that told where objects are, served the old file only:
// what was deleted from the document would stay readable in them.
bool IsOfOldFile(const PDFObj& value) {
  if (value.GetOwnType() != PDFObj::kStream) return false;
  const PDFObj& type = value.DictGet("Type"_pdf);
  return type.IsName("ObjStm"_pdf) || type.IsName("XRef"_pdf);
}

// A few bytes can name objects of any number. Standards want an entry for each number below the
// highest, but programs read tables without those that nobody uses.
void LeaveOutUnused(Places& places) {
  constexpr i64 kMostFree = 100'000, kMostForEach = 10;
  u64* const place = places.GetBuffer();
  const i64 free =
      std::count_if(place, place + places.GetCount(), [](u64 one) { return one & kFreeMark; });
  if (free <= std::max(kMostFree, kMostForEach * (places.GetCount() - free))) return;
  for (i32 i = 1; i < places.GetCount(); ++i) {
    if (place[i] & kFreeMark) place[i] = 0;
  }
}

// A free entry names the next free one. Those that an update leaves out count as well.
void LinkFreePlaces(const PDFDoc& doc, Places& places, bool isUpdate) {
  u64* const place = places.GetBuffer();
  u64 next = 0;
  for (i32 i = places.GetCount(); i-- > 0;) {
    if (place[i]) {
      if (!(place[i] & kFreeMark)) continue;
      place[i] = kFreeMark | next;
    } else if (!isUpdate || !(doc.GetEntry(static_cast<u32>(i)).flags & PDFXrefEntry::kFree)) {
      continue;
    }
    next = static_cast<u64>(i);
  }
}

// Calls `use` with the first number and the count of each run of objects in the section.
template <class Use>
void ForEachRun(const Places& places, Use use) {
  const u64* const place = places.GetData();
  const i32 count = places.GetCount();
  for (i32 start = 0, end; start < count; start = end) {
    for (end = start; end < count && place[end]; ++end) continue;
    if (end > start) use(start, end - start);
    while (end < count && !place[end]) ++end;
  }
}

void WriteXrefTable(PDFOutput& output, const PDFDoc& doc, const Places& places) {
  output.Put("xref\r\n");
  // A table without any section counts as damaged.
  if (std::ranges::count(places, u64{0}) == places.GetCount()) output.Put("0 0\r\n");
  ForEachRun(places, [&](i32 start, i32 count) {
    output.PutNumber(i64{start});
    output.Put(' ');
    output.PutNumber(i64{count});
    output.Put("\r\n");
    for (i32 i = start; i < start + count; ++i) {
      const u64 place = places.GetData()[i];
      const bool isFree = place & kFreeMark;
      output.PutNumber(place & ~kFreeMark, 10);
      output.Put(' ');
      output.PutNumber(GetGeneration(doc.GetEntry(static_cast<u32>(i)), isFree), 5);
      output.Put(isFree ? " f\r\n" : " n\r\n");
    }
  });
}

struct TrailerEntry {
  PDFAtom key;
  PDFObj value;
};

void WriteTrailer(PDFOutput& output, PDFObjectWriter& writer,
                  std::span<const TrailerEntry> trailer) {
  output.Put("trailer\n<<\n");
  for (const TrailerEntry& entry : trailer) {
    if (entry.value.GetOwnType() == PDFObj::kNull) continue;
    output.Put("/" + PDFNameToString(entry.key) + " ");
    writer.Write(entry.value, true, 0);
    output.Put('\n');
  }
  output.Put(">>\n");
}

PDFObj MakeXrefStream(PDFDoc* doc, const Places& places, std::span<const TrailerEntry> trailer) {
  u64 highest = 0;
  for (u64 place : places) highest = std::max(highest, place & ~kFreeMark);
  i32 offsetSize = 1;
  while (highest >> 8 * offsetSize) ++offsetSize;
  const BVPtr<BVBuffer> data = BVNew<BVBuffer>();
  const auto put = [&](u64 value, i32 size) {
    while (size-- > 0) BVStream::WriteUInt8(data.Get(), static_cast<u8>(value >> 8 * size));
  };
  const PDFObj dictionary = doc->NewDict(false), index = PDFObj::NewArray(),
               widths = PDFObj::NewArray(3);
  for (i32 width : {1, offsetSize, 2}) widths.ArrayAppend(width);
  ForEachRun(places, [&](i32 start, i32 count) {
    index.ArrayAppend(start);
    index.ArrayAppend(count);
    for (i32 i = start; i < start + count; ++i) {
      const u64 place = places.GetData()[i];
      const bool isFree = place & kFreeMark;
      put(isFree ? 0 : 1, 1);
      put(place & ~kFreeMark, offsetSize);
      put(GetGeneration(doc->GetEntry(static_cast<u32>(i)), isFree), 2);
    }
  });
  for (const TrailerEntry& entry : trailer) dictionary.DictSet(entry.key, entry.value);
  dictionary.DictSet("Type"_pdf, "XRef"_pdf);
  dictionary.DictSet("Index"_pdf, index);
  dictionary.DictSet("W"_pdf, widths);
  dictionary.DictSet("Filter"_pdf, "FlateDecode"_pdf);
  dictionary.DictSet("Length"_pdf, -1);
  return doc->NewStream(false, {data}, dictionary);
}

// The first part of the identifier stays with a document for life, the second one with a version of
// it. The strings are written here, not behind references, where a cipher would reach them.
PDFObj MakeID(const PDFObj& old, const Places& places, bool keep) {
  if (old.GetType() != PDFObj::kArray || old.ArrayAt(0).GetType() != PDFObj::kString) {
    return PDFObj();
  }
  const PDFObj id = PDFObj::NewArray(2);
  id.ArrayAppend(old.ArrayAt(0).Resolve());
  if (keep && old.ArrayAt(1).GetType() == PDFObj::kString) {
    id.ArrayAppend(old.ArrayAt(1).Resolve());
    return id;
  }
  MD5Context context;
  MD5Init(context);
  for (u64 place : places) {
    if (place && !(place & kFreeMark)) MD5Update(context, &place, sizeof place);
  }
  const i32 now = static_cast<i32>(std::clock());
  MD5Update(context, &now, sizeof now);
  u8 digest[16];
  MD5Final(digest, context);
  const PDFObj version = PDFObj::NewString(BVArray<u8>(digest, sizeof digest));
  version.SetHexString(true);
  id.ArrayAppend(version);
  return id;
}

// How long each object takes to save, in bytes of samples that are made meanwhile.
class SavingTime {
 public:
  explicit SavingTime(const PDFDoc& doc) : doc_(doc) {
    for (i32 i = 1; i < doc.GetObjectCount(); ++i) {
      const PDFStream* const stream = GetStream(i);
      if (stream && stream->GetDict().DictGet("Filter"_pdf).IsNull()) plain_ += GetMadeSize(i);
      total_ += kForEach + GetMadeSize(i);
    }
  }

  // The file is longer than that.
  u64 GetPlainSize() const { return plain_; }
  // Of all objects, where the next one begins, and behind it.
  double GetShare() const { return static_cast<double>(done_) / static_cast<double>(total_); }
  void GoOn(i32 index) { done_ += kForEach + GetMadeSize(index); }

 private:
  static constexpr u64 kForEach = 300;

  PDFStream* GetStream(i32 index) const {
    const PDFXrefEntry& entry = doc_.GetEntry(static_cast<u32>(index));
    const bool isThere =
        entry.flags & PDFXrefEntry::kLoaded && !(entry.flags & PDFXrefEntry::kFree);
    return isThere && entry.value.GetOwnType() == PDFObj::kStream ? entry.value.AsStream()
                                                                  : nullptr;
  }
  u64 GetMadeSize(i32 index) const {
    const PDFStream* const stream = GetStream(index);
    const PDFMadeData* const made =
        stream ? BVCast<PDFMadeData>(stream->GetData().source.GetOrNull()) : nullptr;
    return made ? made->GetSize() : 0;
  }

  const PDFDoc& doc_;
  u64 total_ = 1, plain_ = 0, done_ = 0;
};

BVStream* GetInnermost(BVStream* stream) {
  while (BVFilter* const filter = BVCast<BVFilter>(stream)) {
    if (!filter->GetStream()) break;
    stream = filter->GetStream();
  }
  return stream;
}

platform::FileStatus GetFileStatus(BVStream* stream) {
  platform::FileStatus status;
  if (BVFile* const file = BVCast<BVFile>(GetInnermost(stream))) {
    platform::GetStatus(file->GetFileSpec().GetSystemPath().CStr(), &status);
  }
  return status;
}

}  // namespace

void PDFDoc::NoteInput() {
  input_->Seek(0, BVStream::kFromEnd);
  inputSize_ = input_->Tell();
  const platform::FileStatus status = GetFileStatus(input_.Get());
  inputDevice_ = status.device;
  inputInode_ = status.inode;
}

void PDFDoc::CheckTarget(BVStream* stream) const {
  const platform::FileStatus status = GetFileStatus(stream);
  const bool isFile = inputInode_ && status.inode == inputInode_ && status.device == inputDevice_;
  if (!isFile && (!input_ || GetInnermost(stream) != GetInnermost(input_.GetOrNull()))) return;
  // Even asking such a file for its position would empty it.
  const BVFile* const file = BVCast<BVFile>(GetInnermost(stream));
  if (!(file && file->GetMode() == BVFile::kWrite) && stream->Tell() >= inputSize_) return;
  BVRaise(BVError::ArgErr, "PDFDoc", __LINE__,
          "A document cannot be written over the file that it is read from");
}

void PDFDoc::UnloadObject(u32 number) {
  const PDFObj::Type type = GetEntry(number).value.GetOwnType();
  // Small values stay: they cost nothing, and lengths of streams are asked for again.
  if (type < PDFObj::kString || type > PDFObj::kStream) return;
  PDFXrefEntry& entry = table_.ElementAt(static_cast<i32>(number));
  entry.flags &= ~u32{PDFXrefEntry::kLoaded};
  entry.value = PDFObj();
}

// Answers the number behind the last object that was looked at.
i32 PDFDoc::EncodeStreams(i32 first, bool isUpdate) const {
  constexpr i32 kWhileBusy = 32;  // then there may be free cores again
  if (GetWorkerCount() == 1) return std::min(first + kWhileBusy, table_.GetCount());
  PDFEncodeAhead streams;
  const u32 wanted = PDFXrefEntry::kLoaded | (isUpdate ? PDFXrefEntry::kChanged : 0u);
  i32 i = first;
  for (; i < table_.GetCount() && streams.HasRoom(); ++i) {
    const PDFXrefEntry& entry = table_.GetAt(i);
    if ((entry.flags & wanted) != wanted || entry.flags & PDFXrefEntry::kFree) continue;
    if (entry.value.GetOwnType() == PDFObj::kStream) streams.Add(entry.value.AsStream());
  }
  streams.Run();
  return i;
}

// Answers where they went, see Places.
BVArray<u64> PDFDoc::WriteObjects(PDFObjectWriter& writer, bool isUpdate, bool encrypt) {
  const i32 count = table_.GetCount();
  Places places(count);
  u64* const place = places.GetBuffer();
  // Objects that nobody has asked for so far leave again, one by one.
  BVArray<bool> wasLoaded(isUpdate ? 0 : count);
  for (i32 i = 0; i < wasLoaded.GetCount(); ++i) {
    wasLoaded.GetBuffer()[i] = table_.GetAt(i).flags & PDFXrefEntry::kLoaded;
  }
  if (!isUpdate) place[0] = kFreeMark;
  SavingTime time(*this);
  const auto checkSize = [this, isUpdate](u64 size) {
    if (size <= kHighestOffset) return;
    if (isUpdate ? xrefIsStream_ : !IsOldPDF(GetPDFMarks(*this))) return;
    BVRaise(BVError::OutOfRange, "PDFDoc", __LINE__,
            isUpdate ? "An update of this file cannot reach beyond 10 GB"
                     : "The file would be larger than 10 GB, which its standard does not allow");
  };
  checkSize(isUpdate ? inputSize_ : time.GetPlainSize());
  bool isLong = false;
  i32 encodedEnd = 1;
  for (i32 i = 1; i < count; ++i) {
    const double share = time.GetShare();
    time.GoOn(i);
    const BVHostScope part(share, time.GetShare());
    AskHost(0);
    if (i == encodedEnd) encodedEnd = EncodeStreams(i, isUpdate);
    const PDFXrefEntry& entry = table_.GetAt(i);
    if (isUpdate && !(entry.flags & PDFXrefEntry::kChanged)) continue;
    place[i] = kFreeMark;
    // A number that was never defined has no flags at all.
    if (entry.flags & PDFXrefEntry::kFree || !(entry.flags & PDFXrefEntry::kDefined)) continue;
    const u32 number = static_cast<u32>(i);
    const PDFObj value = GetObject(number);
    if (isUpdate || !IsOfOldFile(value)) {
      place[i] = writer.WriteIndirect(number, entry.generation, value, encrypt);
      if (!isLong) checkSize(place[i]);
      isLong = place[i] > kHighestOffset;
    }
    if (!isUpdate && !wasLoaded.GetData()[i]) UnloadObject(number);
  }
  if (!isUpdate) LeaveOutUnused(places);
  LinkFreePlaces(*this, places, isUpdate);
  return places;
}

void PDFDoc::Save(BVStream* stream, u32 flags, bool withoutEncryption) {
  if (!stream) BVRaise(BVError::ArgErr, "PDFDoc", __LINE__);
  CheckReadable();
  CheckTarget(stream);
  if (rootNumber_ && GetRoot().GetType() != PDFObj::kDict) {
    ThrowPDFError(pdfErrMissingObject, "The document has lost its catalog", "PDFDoc", __LINE__);
  }
  const bool isUpdate = flags & kIncremental && xrefOffset_ > 0;
  const bool encrypt = encrypted_ && !withoutEncryption;
  if (isUpdate && encrypted_ && !encrypt) {
    BVRaise(BVError::ArgErr, "PDFDoc", __LINE__, "An update cannot undo the encryption of a file");
  }
  if (info_.GetOwnType() == PDFObj::kDict) info_ = AddObject(info_);

  constexpr u64 kRoom = 1 << 18;
  const std::unique_ptr<char[]> room(new char[kRoom]);
  PDFOutput output(stream, room.get(), kRoom, true);
  PDFObjectWriter writer(this, output, flags, maxNesting_);
  const u64 start = output.Tell();
  if (!isUpdate) output.Put("%PDF-" + version_ + "\n");
  output.Put("%\xE2\xE3\xCF\xD3\r\n");
  Places places = WriteObjects(writer, isUpdate, encrypt);

  const u64 offset = output.Tell();
  // A file has sections of one kind.
  const bool isStream = isUpdate ? xrefIsStream_ : offset > kHighestOffset;
  if (isStream && !isUpdate && std::strcmp(version_.CStr(), "1.5") < 0) {
    output.Patch(start, "%PDF-1.5");
  }
  const TrailerEntry trailer[] = {
      {"Size"_pdf, places.GetCount() + isStream},
      {"Root"_pdf, GetRoot()},
      {"Info"_pdf, info_.GetType() == PDFObj::kDict ? info_ : PDFObj()},
      {"Encrypt"_pdf, encrypt ? encrypt_ : PDFObj()},
      {"ID"_pdf, MakeID(id_, places, encrypt || flags & kKeepID)},
      {"Prev"_pdf, isUpdate ? PDFObj(static_cast<i64>(xrefOffset_)) : PDFObj()},
  };
  if (isStream) {
    // The stream is an object, and has an entry in itself.
    const u32 number = static_cast<u32>(places.GetCount());
    places.Add(offset);
    writer.WriteIndirect(number, 0, MakeXrefStream(this, places, trailer), false);
  } else {
    WriteXrefTable(output, *this, places);
    WriteTrailer(output, writer, trailer);
  }
  output.Put("\nstartxref\n");
  output.PutNumber(static_cast<i64>(offset));
  output.Put("\n%%EOF\n");
  output.Flush();

  // Only now is it sure that nothing was lost.
  if (!(flags & kKeepChangedMarks)) ClearMarks(PDFXrefEntry::kChanged);
  if (isUpdate) xrefOffset_ = offset;
  changed_ = false;
}

void PDFDoc::MakeNewID() {
  const BVString name = BVSystem::NewUuidString().Replace("-", "");
  id_ = PDFObj::NewArray(2);
  for (i32 i = 0; i < 2; ++i) id_.ArrayAppend(PDFObj::NewString(name));
}

void PDFDoc::WriteObject(BVStream* stream, const PDFObj& value, bool compact, i32 level,
                         u32 flags) {
  char room[1024];
  PDFOutput output(stream, room, sizeof room, false);
  PDFObjectWriter(this, output, flags, maxNesting_).Write(value, compact, level);
  output.Flush();
}

BVString PDFDoc::ObjectToString(const PDFObj& value) {
  const BVPtr<BVBuffer> buffer = BVNew<BVBuffer>();
  WriteObject(buffer.Get(), value.Resolve(), false, 0, kEscapeZeros);
  return buffer->GetString();
}
