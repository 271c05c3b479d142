/*
 * Reads what a page draws as one run of plain data, and changes it without touching the pages that
 * share its streams. OpenPDFPageContents picks the streams out of "Contents" and chains them; with
 * a damage handler, each part becomes a DamagedContent, and the parts share one UnpackedContent
 * that weighs plain bytes against packed ones. The functions that add, enclose or join give the
 * page a new "Contents" entry and leave the old streams as they are. Whoever changes the data of a
 * stream in place needs ResolveDuplicatePageStreams first.
 */
#include "pdf/document/PageContents.h"

#include <algorithm>
#include <memory>
#include <set>
#include <utility>

#include "base/io/ReadAll.h"
#include "base/settings/Report.h"
#include "pdf/content/PageFilter.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageTree.h"
#include "pdf/filter/ConcatStream.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr char kSource[] = "PDFTools";

// Which page has each stream: the first one that uses it.
class StreamOwners {
 public:
  // Indexed by object number, with 0 for a stream that no page has claimed. The size is fixed
  // here, so objects made later lie beyond the end.
  explicit StreamOwners(PDFDoc* doc) : owners_(doc->GetObjectCount()) {}

  void Note(const PDFObj& stream, const PDFObj& page) {
    u32& owner = owners_.ElementAt(static_cast<i32>(stream.GetObjNum()));
    // The first page keeps the stream, so the order of the calls decides. If pages 3 and 4 both
    // note stream 6, its owner stays 3, and IsOfOther holds for page 4 alone. A page that lists a
    // stream twice doesn't become a stranger to it.
    if (owner == 0) owner = page.GetObjNum();
  }
  bool IsOfOther(const PDFObj& stream, const PDFObj& page) const {
    const u32 number = stream.GetObjNum();
    if (number >= static_cast<u32>(owners_.GetCount())) return false;  // a copy made here
    const u32 owner = owners_.GetAt(static_cast<i32>(number));
    return owner != 0 && owner != page.GetObjNum();
  }

 private:
  BVArray<u32> owners_;
};

void Tell(BVReport* report, const char* text) {
  if (report) report->AddToList("Convert", text);
}

// What the streams of a content have unpacked to so far. One that stands there many times gives
// room for its plain bytes once.
class UnpackedContent {
 public:
  void Begin(const PDFObj& stream) {
    // Data made here may have no length; they were not packed either.
    constexpr u64 kMost = u64{1} << 40;
    const u32 number = stream.GetObjNum();
    // A stream that is listed again adds nothing to packed_, though Add counts its plain bytes
    // each time. Streams without an object number can't be recognised and count anew.
    if (number != 0 && !streams_.insert(number).second) return;
    // The cap keeps an enormous length from wrapping the sum around.
    packed_ += std::min(stream.AsStream()->Measure(), kMost);
    doc_ = stream.GetOwner();
  }
  void Add(u64 size) { plain_ += size; }
  // Plain bytes up to ratio_ times the packed ones are paid for; what lies beyond draws on a free
  // allowance, limited for this content and for the whole document. free_ is the part already
  // charged, so the document is asked for the difference alone. With a ratio of 100, 1000 packed
  // bytes pay for 100000: at 130000 plain bytes 30000 are charged, at 150000 another 20000.
  bool IsTooMuch() {
    // The comparison comes before the subtraction, since these numbers have no sign and would wrap
    // around.
    const u64 paid = ratio_ * packed_, beyond = plain_ > paid ? plain_ - paid : 0;
    if (beyond <= free_) return false;
    const u64 more = beyond - std::exchange(free_, beyond);
    return beyond > kPDFFreeContent || (doc_ && !doc_->TakeFreeContent(more));
  }

 private:
  const u64 ratio_ = static_cast<u64>(kPDFMaxContentUnpacking.Get());
  std::set<u32> streams_;
  u64 plain_ = 0, packed_ = 0, free_ = 0;
  PDFDoc* doc_ = nullptr;
};

// The data of a stream up to the place where they are damaged.
class DamagedContent : public BVStreamImplemented {
 public:
  DamagedContent(const PDFObj& stream, const PDFDamageHandler& onDamage,
                 const std::shared_ptr<UnpackedContent>& unpacked)
      : stream_(stream), onDamage_(onDamage), unpacked_(unpacked) {}

  // The limit is checked before a portion is read, so the content may exceed it by what the last
  // portion brought. Once hasEnded_ is set, each call answers 0, which a reader takes for the end,
  // and the next part of the page follows.
  u64 Read(void* buffer, u64 size) override {
    u64 done = 0;
    if (hasEnded_) return done;
    if (unpacked_->IsTooMuch()) {
      onDamage_("the content ends where a few bytes unpack to far too many", stream_);
      hasEnded_ = true;
      return done;
    }
    try {
      const BVErrorProbe probe;
      if (!data_) {
        // Opened at the first read and inside the try, so that a stream whose filters can't even
        // be set up counts as damaged too. Its packed size is added at the same moment, not for
        // parts that nobody has reached yet.
        data_ = stream_.OpenStream(PDFStream::kDecoded);
        unpacked_->Begin(stream_);
      }
      done = data_->Read(buffer, size);
    } catch (const BVError& error) {
      // A cancelled job is no damage and has to reach the caller.
      if (error.GetCode() == BVError::Cancel) throw;
      const char* const reason = *error.GetMessage() ? error.GetMessage() : error.GetCodeName();
      onDamage_(BVString("the content ends at damaged data: ") + reason, stream_);
      hasEnded_ = true;
      // The failed read doesn't tell how many bytes it delivered, so its portion is fetched again
      // from a fresh stream.
      done = ReadAgain(static_cast<u8*>(buffer), size);
    }
    position_ += done;
    unpacked_->Add(done);
    return done;
  }
  u64 Tell() override { return position_; }
  bool CanSeek() override { return false; }

 private:
  // How much of the last portion is good shows only byte by byte.
  u64 ReadAgain(u8* buffer, u64 size) {
    // Declared outside the try, so that the bytes read before the error still count. Opens the
    // stream anew, skips the position_ bytes that were handed out earlier, and then takes single
    // bytes until one fails. That second error is swallowed, since the handler has been told
    // already.
    u64 done = 0;
    try {
      const BVErrorProbe probe;
      data_ = stream_.OpenStream(PDFStream::kDecoded);
      u8 byte;
      for (u64 i = 0; i < position_; ++i) data_->Read(&byte, 1);
      while (done < size && data_->Read(buffer + done, 1) == 1) ++done;
    } catch (const BVError& error) {
      if (error.GetCode() == BVError::Cancel) throw;
    }
    return done;
  }

  const PDFObj stream_;
  // A copy, because the stream is read after the call that opened it has returned. Whatever the
  // handler refers to must live as long as the stream does.
  const PDFDamageHandler onDamage_;
  const std::shared_ptr<UnpackedContent> unpacked_;
  BVPtr<BVStream> data_;
  u64 position_ = 0;
  bool hasEnded_ = false;
};

// Counts the "q" and "Q" of a page that have no partner.
class SavedStates : public PDFPageFilter {
 public:
  explicit SavedStates(const PDFObj& page) : PDFPageFilter(page, PDFGraphicState()) {}

  // The cap bounds what EnclosePDFPageContents writes: at two bytes a line, no more than 20002
  // bytes on either side.
  i32 GetUnclosed() const { return std::min(unclosed_, kMost); }
  i32 GetUnopened() const { return std::min(unopened_, kMost); }

 protected:
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    if (op == "q"_pdf) ++unclosed_;
    // A "Q" closes an open "q" if there is one, else it lacks a partner. "Q q Q Q" gives unopened
    // 1, unclosed 1, unclosed 0, unopened 2.
    if (op == "Q"_pdf) (unclosed_ > 0 ? --unclosed_ : ++unopened_);
    if (op != "BI"_pdf) return;
    // The data of an inline image may contain the letters q and Q, which must not be counted. What
    // this leaves in elements_ is dropped, as nothing here draws it.
    HandleOperator(op, operands, true);  // goes behind its data
    elements_.RemoveElements(0, elements_.GetCount());
  }

 private:
  static constexpr i32 kMost = 10000;

  i32 unclosed_ = 0, unopened_ = 0;
};

BVString Repeat(const char* text, i32 count) {
  BVString all;
  while (count-- > 0) all += text;
  return all;
}

// Other pages may draw the content as a form, as it was: then the page gets a copy.
void PartFromForms(PDFDoc& doc, const PDFObj& page, std::unordered_map<u32, u32>& originals) {
  // Told by "Subtype", which the content of a page has no need of.
  const auto isForm = [](const PDFObj& content) {
    return content.GetType() == PDFObj::kStream &&
           content.DictGet("Subtype"_pdf).IsName("Form"_pdf);
  };
  const auto copy = [&](const PDFObj& form) {
    const PDFObj content = doc.Duplicate(form);
    originals[content.GetObjNum()] = form.GetObjNum();
    // These keys belong to a form. As the content of a page, the copy finds its fonts and images
    // in the resources of the page.
    for (const PDFAtom key : {"Subtype"_pdf, "Resources"_pdf, "Group"_pdf}) content.DictRemove(key);
    return content;
  };
  PDFObj contents = page.DictGet("Contents"_pdf);
  // contents still holds the old stream after this, so the next line returns.
  if (isForm(contents)) page.DictSet("Contents"_pdf, copy(contents));
  if (contents.GetType() != PDFObj::kArray) return;
  for (i32 i = 0; i < contents.ArraySize(); ++i) {
    if (!isForm(contents.ArrayAt(i))) continue;
    // An array that is an object of its own may serve other pages, so this page gets a clone. From
    // then on contents is no reference, and further forms go into the same clone.
    if (contents.IsRef()) contents = contents.Resolve().Clone();
    contents.ArraySet(i, copy(contents.ArrayAt(i)));
    page.DictSet("Contents"_pdf, contents);
  }
}

}  // namespace

BVArray<PDFObj> GetPDFPageStreams(const PDFObj& contents) {
  BVArray<PDFObj> streams;
  if (contents.GetType() == PDFObj::kStream) streams.Add(contents);
  if (contents.GetType() != PDFObj::kArray) return streams;
  for (i32 i = 0; i < contents.ArraySize(); ++i) {
    const PDFObj& part = contents.ArrayAt(i);
    if (part.GetType() == PDFObj::kStream) streams.Add(part);
  }
  return streams;
}

BVPtr<BVStream> OpenPDFContentStream(const PDFObj& stream, const PDFDamageHandler& onDamage) {
  // Without a handler, errors come out of the reads, and nothing weighs plain against packed
  // bytes.
  if (!onDamage) return stream.OpenStream(PDFStream::kDecoded);
  return BVNew<DamagedContent>(stream, onDamage, std::make_shared<UnpackedContent>());
}

BVPtr<BVStream> OpenPDFPageContents(const PDFObj& contents, const PDFDamageHandler& onDamage) {
  const BVArray<PDFObj> streams = GetPDFPageStreams(contents);
  if (streams.GetCount() == 1) return OpenPDFContentStream(streams.GetAt(0), onDamage);
  // One count for all parts: a small stream that is listed many times has to add up.
  const auto unpacked = std::make_shared<UnpackedContent>();
  BVArray<BVPtr<BVStream>> parts;
  BVArray<BVStream*> list;
  for (const PDFObj& stream : streams) {
    // The line end keeps the last word of one part from growing together with the first of the
    // next: "one" and "two" read as "one\ntwo".
    if (!parts.IsEmpty()) parts.Add(BVNew<BVBuffer>("\n", u64{1}));
    parts.Add(onDamage ? BVNew<DamagedContent>(stream, onDamage, unpacked)
                       : OpenPDFContentStream(stream, onDamage));
  }
  for (const BVPtr<BVStream>& part : parts) list.Add(part.GetOrNull());
  return BVNew<BVConcatStream>(list, false);
}

void VisitPDFPageContents(const PDFObj& page,
                          const std::function<void(const PDFObj& holder, BVStream* data)>& visit) {
  // Opened without a handler, so damage is thrown out of a read inside visit, which may have used
  // the data before it. TryPDFEntry ends there, and the notes still get their turn.
  TryPDFEntry([&] { visit(page, OpenPDFPageContents(page.DictGet("Contents"_pdf)).Get()); });
  VisitPDFNoteContents(page, visit);
}

void VisitPDFNoteContents(const PDFObj& page,
                          const std::function<void(const PDFObj& look, BVStream* data)>& visit) {
  ForEachGoodEntry(GetPDFAnnotations(page), [&](const PDFObj& note) {
    for (const PDFObj& look : GetPDFAppearances(note)) {
      visit(look, OpenPDFContentStream(look, nullptr).Get());
    }
  });
}

PDFObj NewPDFContentStream(PDFDoc* doc, const BVString& text) {
  const i32 length = text.GetLength();
  const PDFObj stream = NewPDFStreamObject(doc, text.CStr(), static_cast<u64>(length), false);
  stream.DictSet("Length"_pdf, length);
  return stream;
}

void AddPDFPageContent(PDFDoc* doc, const PDFObj& page, const BVString& text, bool atStart) {
  if (!doc) BVRaise(BVError::ArgErr, kSource, 3601);
  const PDFObj stream = NewPDFContentStream(doc, text);
  const PDFObj old = page.DictGet("Contents"_pdf);
  PDFObj list = old;
  if (old.GetType() != PDFObj::kArray) {
    // A single stream becomes the first entry of a new array: 6 0 R with a text at the start turns
    // into the new stream followed by 6 0 R. The old stream itself isn't changed, so other pages
    // may go on using it.
    list = doc->NewArray(true, 2);
    if (!old.IsNull()) list.ArrayAppend(old);
  } else if (old.IsRef()) {
    list = old.Resolve().Clone();  // other pages may use the array
  }
  list.ArrayInsert(atStart ? 0 : list.ArraySize(), stream);
  page.DictSet("Contents"_pdf, list);
}

void EnclosePDFPageContents(PDFDoc* doc, const PDFObj& page) {
  const PDFObj contents = page.DictGet("Contents"_pdf);
  if (contents.IsNull()) return;
  SavedStates states(page);
  TryPDFEntry([&] {
    // The handler does nothing, but it has to be there: with it, a damaged part ends and the count
    // goes on with the next one. Without it, the first damage would stop the count.
    states.Run(OpenPDFPageContents(contents, [](const BVString&, const PDFObj&) {}).Get(), nullptr);
  });
  // One more "q" than the page lacks, and one more "Q" at the end: the extra pair encloses the
  // page. For "Q q q" that makes two "q" before and three "Q" behind, four of each in all. Both
  // numbers come from the count above, made before anything was added.
  AddPDFPageContent(doc, page, Repeat("q\n", states.GetUnopened() + 1), true);
  AddPDFPageContent(doc, page, Repeat("Q\n", states.GetUnclosed() + 1), false);
}

void JoinPDFPageContents(PDFDoc* doc, const PDFObj& page, const PDFDamageHandler& onDamage) {
  if (!doc) BVRaise(BVError::PtrInvalid, kSource, 3259);
  const PDFObj contents = page.DictGet("Contents"_pdf);
  if (contents.GetType() != PDFObj::kArray) return;
  // In memory, since it is read more than once.
  const BVPtr<BVBuffer> data = BVNew<BVBuffer>();
  // Stands in for a missing handler, since a null one would turn damage into an error instead of
  // the end of a part.
  const PDFDamageHandler passOver = [](const BVString&, const PDFObj&) {};
  ReadAll(OpenPDFPageContents(contents, onDamage ? onDamage : passOver).Get(), *data,
          static_cast<u64>(kPDFMaxDecodedBytes.Get()));
  const PDFObj dictionary = doc->NewDict(false);
  dictionary.DictSet("Length"_pdf, -1);
  // The page alone gets the joined stream. The array and its parts remain for pages that also
  // refer to them.
  page.DictSet("Contents"_pdf, doc->NewStream(true, {data}, dictionary));
}

std::unordered_map<u32, u32> ResolveDuplicatePageStreams(PDFDoc* doc, const BVArray<PDFObj>& pages,
                                                         BVReport* report) {
  if (!doc) BVRaise(BVError::ArgErr, kSource, __LINE__);
  std::unordered_map<u32, u32> originals;
  for (const PDFObj& page : pages) PartFromForms(*doc, page, originals);
  const auto copy = [&](const PDFObj& stream) {
    const PDFObj own = doc->CopyObject(stream, true);
    originals[own.GetObjNum()] = stream.GetObjNum();
    return own;
  };
  // Made after the forms were copied, so that the numbers of those copies fit into it; Note
  // doesn't check the range.
  StreamOwners owners(doc);
  // All pages are noted before one is changed, so the first page in the list keeps each shared
  // stream. With stream 6 on pages 3, 4 and 5, page 3 keeps it, and the answer holds two new
  // numbers, each with 6.
  for (const PDFObj& page : pages) {
    for (const PDFObj& stream : GetPDFPageStreams(page.DictGet("Contents"_pdf))) {
      owners.Note(stream, page);
    }
  }
  for (const PDFObj& page : pages) {
    const PDFObj contents = page.DictGet("Contents"_pdf);
    if (contents.GetType() == PDFObj::kStream && owners.IsOfOther(contents, page)) {
      Tell(report, "Resolved duplicate page stream");
      page.DictSet("Contents"_pdf, copy(contents));
    }
    if (contents.GetType() != PDFObj::kArray) continue;
    PDFObj own;  // made when it is needed
    for (i32 i = 0; i < contents.ArraySize(); ++i) {
      const PDFObj part = contents.ArrayAt(i);
      if (part.GetType() != PDFObj::kStream || !owners.IsOfOther(part, page)) continue;
      // The clone is made once per page, and an array that other pages refer to stays as it was.
      // Parts that belong to this page keep their references.
      if (own.IsNull()) own = contents.IsRef() ? contents.Resolve().Clone() : contents;
      own.ArraySet(i, copy(part));
    }
    if (own.IsNull()) continue;
    Tell(report, "Resolved duplicate page stream (array)");
    page.DictSet("Contents"_pdf, own);
  }
  return originals;
}
