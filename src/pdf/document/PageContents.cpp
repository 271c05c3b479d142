#include "pdf/document/PageContents.h"

#include "base/io/ReadAll.h"
#include "base/settings/Report.h"
#include "pdf/filter/ConcatStream.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr char kSource[] = "PDFTools";

// Which page has each stream: the first one that uses it.
class StreamOwners {
 public:
  explicit StreamOwners(PDFDoc* doc) : owners_(doc->GetObjectCount()) {}

  void Note(const PDFObj& stream, const PDFObj& page) {
    u32& owner = owners_.ElementAt(static_cast<i32>(stream.GetObjNum()));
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

}  // namespace

BVPtr<BVStream> OpenPDFPageContents(const PDFObj& contents) {
  if (contents.GetType() == PDFObj::kStream) return contents.OpenStream(PDFStream::kDecoded);
  if (contents.GetType() != PDFObj::kArray) {
    ThrowPDFError(pdfSynErrUnexpectedType, "pdfSynErrUnexpectedType", "PDFProcessor", 571);
  }
  BVArray<BVPtr<BVStream>> parts;
  BVArray<BVStream*> list;
  for (i32 i = 0; i < contents.ArraySize(); ++i) {
    if (i > 0) parts.Add(BVNew<BVBuffer>("\n", u64{1}));
    parts.Add(contents.ArrayAt(i).OpenStream(PDFStream::kDecoded));
  }
  for (const BVPtr<BVStream>& part : parts) list.Add(part.GetOrNull());
  return BVNew<BVConcatStream>(list, false);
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
    list = doc->NewArray(true, 2);
    if (!old.IsNull()) list.ArrayAppend(old);
  } else if (old.IsRef()) {
    list = old.Resolve().Clone();  // other pages may use the array
  }
  list.ArrayInsert(atStart ? 0 : list.ArraySize(), stream);
  page.DictSet("Contents"_pdf, list);
}

void EnclosePDFPageContents(PDFDoc* doc, const PDFObj& page) {
  if (page.DictGet("Contents"_pdf).IsNull()) return;
  AddPDFPageContent(doc, page, "q\n", true);
  AddPDFPageContent(doc, page, "Q\n", false);
}

void JoinPDFPageContents(PDFDoc* doc, const PDFObj& page) {
  if (!doc) BVRaise(BVError::PtrInvalid, kSource, 3259);
  const PDFObj contents = page.DictGet("Contents"_pdf);
  if (contents.GetType() != PDFObj::kArray) return;
  // In memory, since it is read more than once.
  const BVPtr<BVBuffer> data = BVNew<BVBuffer>();
  ReadAll(OpenPDFPageContents(contents).Get(), *data, static_cast<u64>(kPDFMaxDecodedBytes.Get()));
  const PDFObj dictionary = doc->NewDict(false);
  dictionary.DictSet("Length"_pdf, -1);
  page.DictSet("Contents"_pdf, doc->NewStream(true, {data}, dictionary));
}

void ResolveDuplicatePageStreams(PDFDoc* doc, const BVArray<PDFObj>& pages, BVReport* report) {
  if (!doc) BVRaise(BVError::ArgErr, kSource, __LINE__);
  StreamOwners owners(doc);
  for (const PDFObj& page : pages) {
    const PDFObj contents = page.DictGet("Contents"_pdf);
    if (contents.GetType() == PDFObj::kStream) owners.Note(contents, page);
    if (contents.GetType() != PDFObj::kArray) continue;
    for (i32 i = 0; i < contents.ArraySize(); ++i) owners.Note(contents.ArrayAt(i), page);
  }
  for (const PDFObj& page : pages) {
    const PDFObj contents = page.DictGet("Contents"_pdf);
    if (contents.GetType() == PDFObj::kStream && owners.IsOfOther(contents, page)) {
      Tell(report, "Resolved duplicate page stream");
      page.DictSet("Contents"_pdf, doc->CopyObject(contents, true));
    }
    if (contents.GetType() != PDFObj::kArray) continue;
    PDFObj own;  // made when it is needed
    for (i32 i = 0; i < contents.ArraySize(); ++i) {
      const PDFObj part = contents.ArrayAt(i);
      if (!owners.IsOfOther(part, page)) continue;
      if (own.IsNull()) own = contents.IsRef() ? contents.Resolve().Clone() : contents;
      own.ArraySet(i, doc->CopyObject(part, true));
    }
    if (own.IsNull()) continue;
    Tell(report, "Resolved duplicate page stream (array)");
    page.DictSet("Contents"_pdf, own);
  }
}
