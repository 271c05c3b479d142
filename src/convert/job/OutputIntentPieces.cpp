// Documents whose pages were made for different printing conditions: each run of equal pages is
// converted on its own, by its own output intent, and the results become one document again.
#include "base/io/NewFile.h"
#include "convert/job/DocumentSteps.h"
#include "convert/setup/Passwords.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageRange.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc.h"

namespace {

constexpr i32 kIntentDepth = 8;

struct Piece {
  BVString pages;  // "3,4,5"
  BVFileSpec input, converted;
};

// Documents that exchange pages share their names.
BVPtr<PDFDoc> Open(const BVFileSpec& file, const BVString& passwords, const PDFDoc* partner) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  if (partner) document->SetNameContext(BVPtr<PDFNameContext>(partner->GetNameContext(), false));
  document->SetPasswords(passwords);
  document->Open(BVNew<BVFile>(file, BVFile::kRead));
  return document;
}

void Save(PDFDoc& document, const BVFileSpec& file) {
  BVNewFile output(file);
  document.Save(&output, PDFDoc::kKeepChangedMarks);
  output.Complete();
}

bool IsSameIntent(const PDFObj& a, const PDFObj& b) {
  return PDFObj::Compare(a, b, kIntentDepth);
}

BVArray<Piece> FindPieces(PDFDoc& document) {
  BVArray<Piece> pieces;
  PDFObj intent;
  i32 number = 0;
  for (const PDFObj& page : GetPDFPages(&document)) {
    const PDFObj next = FindPDFXOutputIntent(page);
    ++number;
    if (pieces.IsEmpty() || !IsSameIntent(next, intent)) {
      pieces.Add({});
      intent = next;
    } else {
      pieces.Last().pages += ',';
    }
    pieces.Last().pages += BVString().FromInt(number);
  }
  return pieces;
}

// The intent of the pages becomes that of a document of their own.
void WritePiece(const BVFileSpec& file, const BVString& passwords, const Piece& piece) {
  const BVPtr<PDFDoc> document = Open(file, passwords, nullptr);
  RemovePDFPages(document.Get(), PDFPageRange(piece.pages, PDFPageRange::kOnlyListed));
  const BVArray<PDFObj> pages = GetPDFPages(document.Get());
  if (!FindPDFXOutputIntent(pages.GetAt(0)).IsNull()) {
    document->GetRoot().DictSet("OutputIntents"_pdf, pages[0].DictGet("OutputIntents"_pdf));
    for (const PDFObj& page : pages) page.DictRemove("OutputIntents"_pdf);
  }
  Save(*document, piece.input);
}

void Join(const BVArray<Piece>& pieces, const BVFileSpec& output) {
  const BVPtr<PDFDoc> result = Open(pieces[0].converted, BVString(), nullptr);
  const PDFObj intent = result->GetRoot().DictGet("OutputIntents"_pdf);
  for (i32 i = 1; i < pieces.GetCount(); ++i) {
    const BVPtr<PDFDoc> piece = Open(pieces[i].converted, BVString(), result.Get());
    const PDFObj own = piece->GetRoot().DictGet("OutputIntents"_pdf);
    if (!own.IsNull() && !IsSameIntent(own, intent)) {
      for (const PDFObj& page : GetPDFPages(piece.Get())) page.DictSet("OutputIntents"_pdf, own);
    }
    AppendPDFPages(piece.Get(), result.Get());
  }
  Save(*result, output);
}

}  // namespace

bool ConvertByOutputIntents(ConversionJob& job, const BVDataBase& configuration, Nesting nesting) {
  const BVString passwords = RevealPasswords(configuration.GetString("PDFPasswords"));
  BVArray<Piece> pieces;
  {
    const BVPtr<PDFDoc> document = Open(job.input, passwords, nullptr);
    document->CheckReadable();
    if (!HasPagePDFXOutputIntents(document.Get())) return false;
    pieces = FindPieces(*document);
  }
  BVFileRemover tempFiles;
  for (i32 i = 0; i < pieces.GetCount(); ++i) {
    Piece& piece = pieces[i];
    piece.input = job.NewTemporaryFile("PageRange", BVFileSpec::kPDF);
    piece.converted = job.NewTemporaryFile("PageRangeConverted", BVFileSpec::kPDF);
    tempFiles.Add(piece.input);
    tempFiles.Add(piece.converted);
    WritePiece(job.input, passwords, piece);
    ConversionJob step = job.MakeStep(piece.input, piece.converted);
    step.overrides = job.overrides;
    ConvertDocument(step, configuration, nesting);
  }
  Join(pieces, job.GetOutput());
  return true;
}
