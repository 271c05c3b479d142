#include "pdf/document/ContentsAhead.h"

#include <algorithm>
#include <utility>

#include "base/io/ReadAll.h"
#include "base/platform/Parallel.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/ComplexObject.h"

namespace {

// For pages that are read together. Plain data take twenty times as much room once they are parsed.
constexpr u64 kMostPacked = 1 << 15, kMostPlain = 1 << 20;
constexpr i32 kMostPages = 64;

}  // namespace

// What one page draws.
struct PDFContentsAhead::Content {
  PDFDoc* doc = nullptr;
  BVArray<PDFObj> streams;
  BVArray<BVPtr<BVStream>> data;   // of these, plain and not yet read
  BVPtr<PDFParsedContent> parsed;  // null if something was odd

  // Answers the size of the data in the file.
  u64 Open(const PDFObj& page) {
    u64 size = 0;
    const BVErrorProbe probe;
    try {
      doc = page.GetOwner();
      streams = GetPDFPageStreams(page.DictGet("Contents"_pdf));
      for (const PDFObj& stream : streams) {
        const u64 held = stream.AsStream()->Measure();
        if (held > kMostPlain - size) return 0;
        size += held;
      }
      for (const PDFObj& stream : streams) {
        data.Add(stream.OpenStream(PDFStream::kDecoded, PDFStream::kInMemory));
      }
    } catch (const BVError& error) {
      if (error.GetCode() == BVError::Cancel) throw;
      data.RemoveAll();
    }
    return size;
  }

  // Answers the size of the plain data.
  u64 Read(u64 maxSize) {
    if (data.IsEmpty()) return 0;
    const BVErrorProbe probe;
    try {
      const BVPtr<PDFParsedContent> content = BVNew<PDFParsedContent>();
      for (i32 i = 0; i < data.GetCount(); ++i) {
        if (i > 0) content->PutText("\n");
        ReadAll(data.GetAt(i).Get(), *content, maxSize);
      }
      content->Parse(doc);
      parsed = content;
    } catch (const BVError&) {
    }
    data.RemoveAll();
    return parsed ? parsed->GetSize() : 0;
  }
};

struct PDFContentsAhead::Group {
  i32 first = 0;
  BVArray<Content> contents;

  i32 GetEnd() const { return first + contents.GetCount(); }
  void Read() {
    u64 room = kMostPlain;
    Content* const content = contents.GetBuffer();
    for (i32 i = 0; i < contents.GetCount(); ++i) room -= std::min(room, content[i].Read(room));
  }
};

// On one core it would only be a detour.
PDFContentsAhead::PDFContentsAhead(const BVArray<PDFObj>& pages)
    : pages_(GetWorkerCount() > 1 ? pages : BVArray<PDFObj>()),
      ready_(std::make_shared<Group>()),
      next_(ready_) {}

PDFContentsAhead::~PDFContentsAhead() = default;

// The next pages are ready now, and those behind them are next.
void PDFContentsAhead::GoOn(i32 page) {
  thread_.Wait();
  const std::shared_ptr<Group> old =
      std::exchange(ready_, std::exchange(next_, std::make_shared<Group>()));
  next_->first = std::max(ready_->GetEnd(), page + 1);
  for (u64 size = 0; size < kMostPacked && next_->contents.GetCount() < kMostPages &&
                     next_->GetEnd() < pages_.GetCount();) {
    Content content;
    size += content.Open(pages_.GetAt(next_->GetEnd()));
    next_->contents.Add(content);
  }
  // What is done with is let go there as well.
  if (!next_->contents.IsEmpty()) thread_.Start([next = next_, old] { next->Read(); });
}

BVPtr<BVStream> PDFContentsAhead::Take(i32 page, const BVArray<PDFObj>& streams) {
  if (page >= ready_->GetEnd()) GoOn(page);
  const i32 index = page - ready_->first;
  if (index < 0 || index >= ready_->contents.GetCount()) return nullptr;
  const Content& content = ready_->contents.GetAt(index);
  return std::equal(streams.begin(), streams.end(), content.streams.begin(), content.streams.end(),
                    PDFObj::IsSame)
             ? content.parsed
             : nullptr;
}
