/*
 * Collects rewritten contents and compresses them in batches beside the caller. Short contents are
 * attached to their stream objects in plain form and queued; once enough wait, Begin hands the
 * queue to a side thread, and the next Begin or Run exchanges the plain data for the packed. Long
 * contents are encoded while they are written and skip the queue. Run has to follow the last Add,
 * or the final contents stay plain.
 */
#include "pdf/document/ContentPacker.h"

#include "base/io/Flate.h"
#include "base/io/LongBuffer.h"
#include "base/platform/Parallel.h"
#include "pdf/filter/FilterChain.h"
#include "pdf/object/ComplexObject.h"

namespace {

BVPtr<BVFilter> NewEncoder(BVStream* target) {
  const BVPtr<BVFilter> encoder = NewPDFEncodeFilter("FlateDecode", true);
  encoder->SetStream(target);
  return encoder;
}

}  // namespace

u64 PDFContentPacker::Content::Write(const void* buffer, u64 size) {
  // Checked before writing: up to 262144 bytes stay plain, and the write that would pass this
  // first moves the earlier bytes over.
  if (!packed_ && plain_->GetSize() + size > kMostPlain) BeginLong();
  if (!packed_) return plain_->Write(buffer, size);
  return encoder_ ? encoder_->Write(buffer, size) : packed_->Write(buffer, size);
}

void PDFContentPacker::Content::BeginLong() {
  packed_ = BVNew<BVLongBuffer>();
  if (isPacked_) {
    encoder_ = NewEncoder(packed_.Get());
    if (FlateEncode* const flate = BVCast<FlateEncode>(encoder_.Get())) flate->UseSecondThread();
  }
  // Writes the earlier bytes again through Write, which now finds packed_ set and so does not come
  // back here.
  const BVPtr<BVBuffer> begin = plain_;
  plain_ = nullptr;
  BVStream::WriteBytes(this, begin->GetData(), begin->GetSize());
}

void PDFContentPacker::Add(const PDFObj& stream, Content& content) {
  // The encoder may still hold bytes, so it must finish before Tell gives the size below.
  if (content.encoder_) content.encoder_->Finish();
  const bool waits = !content.packed_ && content.isPacked_;
  const BVPtr<BVStream> data = content.packed_ ? content.packed_ : BVPtr<BVStream>(content.plain_);
  // These entries described the former data and would make a reader decode the new data wrongly.
  for (const PDFAtom key : {"DecodeParms"_pdf, "F"_pdf, "FFilter"_pdf, "FDecodeParms"_pdf}) {
    stream.DictRemove(key);
  }
  stream.DictSet("Filter"_pdf, content.isPacked_ ? PDFObj("FlateDecode"_pdf) : PDFObj());
  if (!waits) return SetData(stream, data, data->Tell());
  // The packed size is not known yet; SetData puts in the real one when the batch is done.
  stream.DictSet("Length"_pdf, -1);
  stream.SetStreamData(data, false);
  items_.Add({stream, content.plain_, BVNew<BVBuffer>()});
  size_ += content.plain_->GetSize();
  if (size_ > kMostTogether) Begin(true);
}

void PDFContentPacker::Run() {
  Begin(false);
  Finish();
}

void PDFContentPacker::Begin(bool beside) {
  // There is one thread and one begun_, so the previous batch must be done first. The job keeps a
  // bare pointer to the items, which therefore have to stay in place until the thread was waited
  // for.
  Finish();
  begun_.Swap(items_);
  size_ = 0;
  const auto pack = [item = begun_.GetData(), count = begun_.GetCount()] {
    ParallelFor(count, 1, [item](i64 i, i64, i32) {
      // An encoder and a target for each item make the bytes independent of how the work is
      // divided.
      const BVPtr<BVFilter> encoder = NewEncoder(item[i].packed.Get());
      BVStream::WriteBytes(encoder.Get(), item[i].plain->GetData(), item[i].plain->GetSize());
      encoder->Finish();
    });
  };
  if (beside) return thread_.Start(pack);
  pack();
}

void PDFContentPacker::Finish() {
  BVArray<Item> items;
  items.Swap(begun_);
  thread_.Wait();
  for (const Item& done : items) {
    // Somebody may have given the stream other data since.
    if (done.stream.AsStream()->GetData().source != done.plain) continue;
    SetData(done.stream, done.packed, done.packed->GetSize());
  }
}

void PDFContentPacker::SetData(const PDFObj& stream, const BVPtr<BVStream>& data, u64 size) {
  stream.DictSet("Length"_pdf, static_cast<i64>(size));
  // Data above this size do not count towards held_. Smaller ones do until mostHeld_ is reached,
  // and after that they are appended to one common file, where each stream knows its place and
  // size.
  const bool hasOwnFile = size > BVLongBuffer::kMaxMemory;
  if (hasOwnFile || held_ + size <= mostHeld_) {
    if (!hasOwnFile) held_ += size;
    return stream.SetStreamData(data, true);
  }
  if (!file_) file_ = BVNew<BVLongBuffer>();
  // Streams may have been read from the file meanwhile, so its position must be set before
  // appending.
  file_->Seek(0, BVStream::kFromEnd);
  const u64 place = file_->Tell();
  data->Seek(0, BVStream::kFromStart);
  BVStream::Copy(data.Get(), file_.Get(), 0, 1 << 16);
  stream.AsStream()->SetData({file_, place, size, true});
}
