// The data of stream objects: where they come from, and the filters in front of them.
#include <algorithm>
#include <cstring>
#include <utility>

#include "base/core/AskHost.h"
#include "base/io/ByteReader.h"
#include "base/io/Filter.h"
#include "base/io/ReadAll.h"
#include "pdf/object/Doc.h"
#include "pdf/object/EncodeAhead.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PackedProfiles.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/StreamFiles.h"
#include "pdf/object/StreamFilters.h"
#include "pdf/object/SubStream.h"

namespace {

constexpr u64 kCopyPortion = 1 << 16;

bool IsSpace(i32 byte) {
  return byte == ' ' || (byte >= '\t' && byte <= '\r') || byte == 0;
}

// Whether the keyword that ends a stream, or its object, follows.
bool IsAtEnd(BVByteReader& reader) {
  constexpr i32 kMostBlanks = 64;
  for (i32 blanks = 0; IsSpace(reader.Peek()); ++blanks) {
    if (blanks == kMostBlanks) return false;
    reader.Get();
  }
  char word[9] = {};
  reader.Read(word, sizeof word);
  return std::memcmp(word, "endstream", 9) == 0 || std::memcmp(word, "endobj", 6) == 0;
}

// Where the next of both keywords begins.
u64 FindEnd(BVStream* file, u64 offset) {
  constexpr u64 kPortion = 1 << 16, kLongest = 9;
  file->Seek(static_cast<i64>(offset), BVStream::kFromStart);
  const BVDataPtr<char> buffer(kPortion + kLongest);
  char* const data = buffer.GetData();
  for (u64 held = 0;;) {
    const u64 count = file->Read(data + held, kPortion);
    const char* const end = data + held + count;
    for (const char* at = data; end - at >= 6; ++at) {
      at = static_cast<const char*>(std::memchr(at, 'e', static_cast<size_t>(end - at)));
      if (!at || end - at < 6) break;
      const bool isStream = end - at >= 9 && std::memcmp(at, "endstream", 9) == 0;
      if (isStream || std::memcmp(at, "endobj", 6) == 0)
        return offset + static_cast<u64>(at - data);
    }
    if (count < kPortion) break;
    // A keyword may continue in the next portion.
    const u64 kept = std::min(held + count, kLongest - 1);
    std::memmove(data, end - kept, kept);
    offset += held + count - kept;
    held = kept;
  }
  return ~u64{0};
}

// Some data are only made now. Without a size the host does not hear how many they are.
void CopyAndTell(BVStream* source, BVStream* destination, u64 size) {
  const BVDataPtr<u8> buffer(kCopyPortion);
  for (u64 done = 0, count = kCopyPortion; count == kCopyPortion; done += count) {
    AskHost(size > 0 ? static_cast<double>(done) / static_cast<double>(size) : -1);
    count = source->Read(buffer.GetData(), kCopyPortion);
    BVStream::WriteBytes(destination, buffer.GetData(), count);
  }
}

}  // namespace

PDFStream::PDFStream(const PDFObj& dictionary, PDFStreamData data)
    : dictionary_(dictionary.Resolve()), data_(std::move(data)) {
  if (dictionary_.GetOwnType() != PDFObj::kDict) {
    ThrowPDFError(pdfErrExpectedDict, "pdfErrExpectedDict", "PDFComplexObject", 721);
  }
  if (!data_.source) BVRaise(BVError::ArgErr, "PDFComplexObject", 724);
  isOfFile_ = data_.size == PDFStreamData::kAsFileSays;
}

PDFStream::~PDFStream() = default;

void PDFStream::SetData(PDFStreamData data) {
  if (!data.source) BVRaise(BVError::ArgErr, "PDFComplexObject", 923);
  data_ = std::move(data);
  isOfFile_ = data_.size == PDFStreamData::kAsFileSays;
  encodedAhead_ = nullptr;
  spent_ = false;
  reference_ = PDFObj();
  dictionary_.DictRemove("_BV_PIXMAP"_pdf);
}

void PDFStream::CopyData() {
  const BVPtr<BVStream> source = OpenSource();
  const BVPtr<BVBuffer> buffer = BVNew<BVBuffer>();
  if (source->CanSeek()) {
    source->Seek(0, BVStream::kFromEnd);
    buffer->SetCapacity(source->Tell());
    source->Seek(0, BVStream::kFromStart);
  }
  BVStream::Copy(source.Get(), buffer.Get(), 0, kCopyPortion);
  data_.source = buffer;
  data_.offset = 0;
  data_.size = buffer->GetSize();
}

u64 PDFStream::MeasureData(BVStream* file, u64 offset, i64 length) {
  if (length >= 0 && static_cast<u64>(length) <= INT64_MAX - offset) {
    file->Seek(0, BVStream::kFromEnd);
    const u64 claimed = offset + static_cast<u64>(length);
    if (claimed <= file->Tell()) {
      file->Seek(static_cast<i64>(claimed), BVStream::kFromStart);
      BVByteReader reader(file);
      if (IsAtEnd(reader)) return static_cast<u64>(length);
    }
  }
  const u64 end = FindEnd(file, offset);
  if (end == ~u64{0}) {
    const BVString place = BVString().FromUInt64(offset);
    ThrowPDFError(pdfSynErrSyntax, "endstream not found for stream beginning at position " + place,
                  "PDFDoc", __LINE__);
  }
  // The line end before the keyword is none of the data.
  u64 size = end - offset;
  char last[2] = {};
  const u64 count = std::min<u64>(size, 2);
  file->Seek(static_cast<i64>(end - count), BVStream::kFromStart);
  file->Read(last + 2 - count, count);
  if (last[1] == '\n' || last[1] == '\r') --size;
  if (last[0] == '\r' && last[1] == '\n') --size;
  return size;
}

u64 PDFStream::Measure() {
  if (data_.size == PDFStreamData::kAsFileSays) {
    const PDFObj& length = dictionary_.DictGet("Length"_pdf).Resolve();
    const i64 claimed = length.GetOwnType() == PDFObj::kInt ? length.GetInt64() : -1;
    data_.size = MeasureData(data_.source.Get(), data_.offset, claimed);
  }
  return data_.size;
}

// The bytes as they are held, not yet deciphered.
BVPtr<BVStream> PDFStream::OpenSource() {
  Measure();
  if (isOfFile_ || data_.source->CanSeek()) {
    return BVNew<BVSubStream>(data_.source, data_.offset, data_.size);
  }
  if (spent_)
    ThrowPDFError(pdfErrBadData, "Stream data can be read only once", "PDFStream", __LINE__);
  spent_ = true;
  return data_.source;
}

BVPtr<BVStream> PDFStream::Open(i32 mode, u32 flags) {
  if (flags & kPixMap) {
    const PDFObj& file = dictionary_.DictGet("_BV_PIXMAP"_pdf);
    if (file.GetType() == PDFObj::kString && PDFPixMapFiles::IsNoted(file.GetString())) {
      return PDFPixMapFiles::Open(file.GetString());
    }
  }
  const PDFObj& file = dictionary_.DictGet("F"_pdf);
  const bool isExternal = isOfFile_ && mode != kStored && file.GetType() == PDFObj::kString;
  BVPtr<BVStream> stream;
  if (isExternal) {
    const PDFDoc* const doc = dictionary_.GetOwner();
    stream = OpenPDFExternalFile(doc ? doc->GetExternalDataFolder() : BVString(), file.GetString());
  } else {
    stream = OpenSource();
    if (PDFDoc* const doc = reference_.GetOwner()) {
      const BVPtr<BVFilter> cipher =
          doc->NewCryptFilter(reference_.GetObjNum(), reference_.GetGen(), &dictionary_, true);
      if (cipher) {
        cipher->SetStream(stream.Get());
        stream = cipher;
      }
    }
  }
  if (flags & kInMemory) {
    const BVPtr<BVBuffer> copy = BVNew<BVBuffer>();
    ReadAll(stream.Get(), *copy, ~u64{0});
    copy->Seek(0, BVStream::kFromStart);
    stream = copy;
  }
  const PDFObj& filter = dictionary_.DictGet(isExternal ? "FFilter"_pdf : "Filter"_pdf);
  if (mode == kDecoded && data_.encoded) {
    const PDFAtom parameters = isExternal ? "FDecodeParms"_pdf : "DecodeParms"_pdf;
    return NewPDFDecodeChain(stream, filter, dictionary_.DictGet(parameters), dictionary_, false,
                             true);
  }
  if (mode == kStored && !data_.encoded && !filter.IsNull()) {
    BVRaise(BVError::UndefProc, "PDFComplexObject", 852, "The data are not encoded yet");
  }
  return stream;
}

// What need not be encoded any more, or null.
BVPtr<BVBuffer> PDFStream::TakeEncodedData() {
  if (encodedAhead_) {
    const BVPtr<BVBuffer> data = encodedAhead_;
    encodedAhead_ = nullptr;
    return data;
  }
  const BVBuffer* const plain = BVCast<BVBuffer>(data_.source.Get());
  const bool isWhole = plain && data_.offset == 0 &&
                       (data_.size == PDFStreamData::kToEnd || data_.size == plain->GetSize());
  const bool isPacked = dictionary_.DictGet("Filter"_pdf).IsName("FlateDecode"_pdf);
  return isWhole && isPacked && !dictionary_.DictHas("_BV_PIXMAP"_pdf) ? GetPackedPDFProfile(*plain)
                                                                       : nullptr;
}

void PDFStream::WriteData(BVStream* destination, bool encode, u32 flags) {
  if (!encode || data_.encoded) {
    const BVPtr<BVStream> source = Open(!encode && data_.encoded ? kDecoded : kStored, flags);
    return CopyAndTell(source.Get(), destination, 0);
  }
  if (const BVPtr<BVBuffer> ready = TakeEncodedData()) {
    return BVStream::WriteBytes(destination, ready->GetData(), ready->GetSize());
  }
  const BVPtr<BVStream> source = Open(kDecoded, flags);
  const BVPtr<BVStream> target = NewPDFEncodeChain(
      BVPtr<BVStream>(destination, false), dictionary_.DictGet("Filter"_pdf), dictionary_, true);
  const PDFMadeData* const made = BVCast<PDFMadeData>(data_.source.GetOrNull());
  CopyAndTell(source.Get(), target.Get(), made ? made->GetSize() : 0);
  if (target == destination) return;
  if (BVFilter* const encoder = BVCast<BVFilter>(target.Get())) encoder->Finish();
}
