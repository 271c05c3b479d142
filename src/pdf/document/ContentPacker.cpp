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
  const BVPtr<BVBuffer> begin = plain_;
  plain_ = nullptr;
  BVStream::WriteBytes(this, begin->GetData(), begin->GetSize());
}

void PDFContentPacker::Add(const PDFObj& stream, Content& content) {
  if (content.encoder_) content.encoder_->Finish();
  const bool waits = !content.packed_ && content.isPacked_;
  const BVPtr<BVStream> data = content.packed_ ? content.packed_ : BVPtr<BVStream>(content.plain_);
  for (const PDFAtom key : {"DecodeParms"_pdf, "F"_pdf, "FFilter"_pdf, "FDecodeParms"_pdf}) {
    stream.DictRemove(key);
  }
  stream.DictSet("Filter"_pdf, content.isPacked_ ? PDFObj("FlateDecode"_pdf) : PDFObj());
  stream.DictSet("Length"_pdf, waits ? i64{-1} : static_cast<i64>(data->Tell()));
  stream.SetStreamData(data, !waits);
  if (!waits) return;
  items_.Add({stream, content.plain_, BVNew<BVBuffer>()});
  size_ += content.plain_->GetSize();
  if (size_ > kMostTogether) Begin(true);
}

void PDFContentPacker::Run() {
  Begin(false);
  Finish();
}

void PDFContentPacker::Begin(bool beside) {
  Finish();
  begun_.Swap(items_);
  size_ = 0;
  const auto pack = [item = begun_.GetData(), count = begun_.GetCount()] {
    ParallelFor(count, 1, [item](i64 i, i64, i32) {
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
    done.stream.DictSet("Length"_pdf, static_cast<i64>(done.packed->GetSize()));
    done.stream.SetStreamData(done.packed, true);
  }
}
