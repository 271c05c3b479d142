// Documents whose pages were made for different printing conditions: the pages of each are
// converted on their own, by their own output intent, and the results become one document again.
#include <algorithm>
#include <map>

#include "base/core/Progress.h"
#include "base/io/NewFile.h"
#include "base/settings/Report.h"
#include "convert/job/DocumentSteps.h"
#include "convert/setup/OptionValues.h"
#include "convert/setup/Passwords.h"
#include "pdf/document/AnnotationLists.h"
#include "pdf/document/Fields.h"
#include "pdf/document/Info.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageLabels.h"
#include "pdf/document/PageRange.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc.h"
#include "pdf/object/ObjEnum.h"

namespace {

constexpr i32 kIntentDepth = 8;
// Of pages in the whole document; those of the form's fields count on behind them.
constexpr char kNumber[] = "BVPageNumber";

struct Piece {
  BVArray<i32> pages;  // their numbers in the document
  BVFileSpec input, converted;
};

// Documents that exchange pages share their names.
BVPtr<PDFDoc> Open(const BVFileSpec& file, const BVString& passwords, const PDFDoc* partner) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  if (partner) document->SetNameContext(BVPtr<PDFNameContext>(partner->GetNameContext(), false));
  document->SetPasswords(passwords);
  document->OpenForgiving(BVNew<BVFile>(file, BVFile::kRead));
  return document;
}

void Save(PDFDoc& document, const BVFileSpec& file, bool withoutEncryption = false) {
  BVNewFile output(file);
  document.Save(&output, PDFDoc::kKeepChangedMarks, withoutEncryption);
  output.Complete();
}

bool IsSameIntent(const PDFObj& a, const PDFObj& b) {
  return PDFObj::Compare(a, b, kIntentDepth);
}

BVString ListPages(const BVArray<i32>& pages) {
  return BVString::IntArrayToString(pages).TrimChars().ReplaceChar(' ', ',');
}

BVArray<Piece> FindPieces(PDFDoc& document) {
  BVArray<Piece> pieces;
  BVArray<PDFObj> intents;
  i32 number = 0, at = 0;
  for (const PDFObj& page : GetPDFPages(&document)) {
    const PDFObj intent = FindPDFXOutputIntent(page);
    if (at == intents.GetCount() || !IsSameIntent(intent, intents.GetAt(at))) {
      at = 0;
      while (at < intents.GetCount() && !IsSameIntent(intent, intents.GetAt(at))) ++at;
      if (at == intents.GetCount()) {
        intents.Add(intent);
        pieces.Add({});
      }
    }
    pieces[at].pages.Add(++number);
  }
  return pieces;
}

// The pages that the settings choose. They count those of the whole document; in a piece, pages
// have other numbers.
class ChosenPages {
 public:
  ChosenPages(const ConversionJob& job, const BVDataBase& configuration, i32 count)
      : count_(count) {
    const auto get = [&](const auto& key) {
      return GetSetting(
          job.overrides && job.overrides->HasKey(key) ? *job.overrides : configuration, key);
    };
    text_ = get(key::PageRange);
    option_ = get(key::PageRangeOption);
    range_ = PDFPageRange(text_, option_);
    // What cannot be understood is for the conversion to refuse.
    if (option_ < PDFPageRange::kListed || option_ > PDFPageRange::kRemoveListed ||
        !range_.IsValid()) {
      option_ = PDFPageRange::kAll;
      range_ = PDFPageRange();
    }
  }

  bool HasAny(const Piece& piece) const {
    for (const i32 page : piece.pages) {
      if (range_.Contains(page, count_)) return true;
    }
    return false;
  }
  // Whether the others leave the document.
  bool RemovesOthers() const { return option_ >= PDFPageRange::kOnlyListed; }
  bool Keeps(i32 page) const { return !RemovesOthers() || range_.Contains(page, count_); }

  void SetForPiece(const Piece& piece, BVDataBase& settings) const {
    if (option_ == PDFPageRange::kAll) return;
    BVArray<i32> listed;
    for (i32 i = 0; i < piece.pages.GetCount(); ++i) {
      if (range_.Matches(piece.pages.GetAt(i), count_)) listed.Add(i + 1);
    }
    settings.SetString(key::PageRange, ListPages(listed));
    settings.SetInt(key::PageRangeOption, option_);
  }
  void Report(BVReport& report) const { ReportPages(text_, option_, count_, report); }

 private:
  BVString text_;
  i32 option_;
  PDFPageRange range_;
  i32 count_;
};

// The intent of the pages becomes that of a document of their own.
void WritePiece(const BVFileSpec& file, const BVString& passwords, const Piece& piece) {
  const BVPtr<PDFDoc> document = Open(file, passwords, nullptr);
  const PDFPageRange range(ListPages(piece.pages), PDFPageRange::kOnlyListed);
  const BVArray<PDFObj> allPages = GetPDFPages(document.Get());
  const PDFAtom numberKey = document->InternName(kNumber);
  i32 number = allPages.GetCount();
  for (const PDFObj& field : GetPDFFields(*document)) field.DictSet(numberKey, ++number);
  RemovePDFPages(document.Get(), range);
  EmptyRemovedPDFPages(allPages, range);
  for (i32 i = 0; i < allPages.GetCount(); ++i) {
    if (allPages[i].GetType() == PDFObj::kDict) allPages[i].DictSet(numberKey, i + 1);
  }
  const BVArray<PDFObj> pages = GetPDFPages(document.Get());
  if (!FindPDFXOutputIntent(pages.GetAt(0)).IsNull()) {
    document->GetRoot().DictSet("OutputIntents"_pdf, pages[0].DictGet("OutputIntents"_pdf));
    for (const PDFObj& page : pages) page.DictRemove("OutputIntents"_pdf);
  }
  Save(*document, piece.input);
}

// Bookmarks and links that lead to a page of another piece find it empty. They get the page itself.
// The form has fields of all pages, and gets those that stand there now.
class Links : public ObjEnum {
 public:
  explicit Links(PDFDoc& document) : document_(document), numberKey_(document.InternName(kNumber)) {
    const BVArray<PDFObj> pages = GetPDFPages(&document);
    for (const PDFObj& page : pages) Add(page);
    PDFAnnotationLists lists;
    for (const PDFObj& page : pages) {
      for (const PDFObj& annotation : lists.GetNew(page)) Add(annotation);
    }
    for (const PDFObj& field : GetPDFFields(document)) Add(field);
  }

  void Mend() {
    document_.ClearVisitMarks();
    document_.EnumerateObjects(document_.GetRoot(), *this, true);
    for (const auto& [number, old] : old_) document_.DeleteObject(old);
    for (const auto& [number, target] : targets_) target.DictRemove(numberKey_);
  }

  bool Visit(const PDFObj& value) override {
    const PDFObj& own = value.Resolve();
    if (own.GetOwnType() == PDFObj::kArray) {
      for (i32 i = 0; i < own.ArraySize(); ++i) {
        if (const PDFObj* const target = FindTarget(own.ArrayAt(i))) own.ArraySet(i, *target);
      }
    } else if (own.GetOwnType() == PDFObj::kDict) {
      for (i32 i = 0; i < own.DictSize(); ++i) {
        if (const PDFObj* const target = FindTarget(own.DictValueAt(i))) {
          own.DictSetValueAt(i, *target);
        }
      }
    }
    return true;
  }

 private:
  bool HasNumber(const PDFObj& object) const {
    return object.IsRef() && object.GetType() == PDFObj::kDict && object.DictHas(numberKey_);
  }
  // The first one with a number is the one that counts.
  void Add(const PDFObj& target) {
    if (HasNumber(target)) targets_.emplace(target.DictGetInt(numberKey_, 0), target);
  }
  // What takes the place of an empty page or of another piece's field, or null.
  const PDFObj* FindTarget(const PDFObj& link) {
    if (!HasNumber(link)) return nullptr;
    const auto target = targets_.find(link.DictGetInt(numberKey_, 0));
    if (target == targets_.end()) link.DictRemove(numberKey_);  // it has left the document
    if (target == targets_.end() || PDFObj::IsSame(target->second, link)) return nullptr;
    old_[link.GetObjNum()] = link;
    return &target->second;
  }

  PDFDoc& document_;
  const PDFAtom numberKey_;
  std::map<i32, PDFObj> targets_;
  std::map<u32, PDFObj> old_;
};

BVPtr<PDFDoc> Join(const BVArray<Piece>& pieces, const BVString& passwords,
                   const ChosenPages& chosen, BVReport* report) {
  const BVPtr<PDFDoc> result = Open(pieces[0].converted, passwords, nullptr);
  const PDFObj intent = result->GetRoot().DictGet("OutputIntents"_pdf);
  for (i32 i = 1; i < pieces.GetCount(); ++i) {
    const BVPtr<PDFDoc> piece = Open(pieces[i].converted, passwords, result.Get());
    const PDFObj own = piece->GetRoot().DictGet("OutputIntents"_pdf);
    if (!own.IsNull() && !IsSameIntent(own, intent)) {
      for (const PDFObj& page : GetPDFPages(piece.Get())) page.DictSet("OutputIntents"_pdf, own);
    }
    AppendPDFPages(piece.Get(), result.Get());
  }
  BVArray<i32> numbers;
  for (const Piece& piece : pieces) {
    for (const i32 page : piece.pages) {
      if (chosen.Keeps(page)) numbers.Add(page);
    }
  }
  if (pieces.GetCount() > 1) SortPDFPages(result.Get(), numbers);
  const PDFAtom labels = result->InternName("PageLabels");
  if (result->GetRoot().DictHas(labels)) {  // they were moved for the first piece
    const BVPtr<PDFDoc> source = Open(pieces[0].input, passwords, result.Get());
    result->GetRoot().DictSet(labels, result->CopyObject(source->GetRoot().DictGet(labels), true));
    std::sort(numbers.GetBuffer(), numbers.GetBuffer() + numbers.GetCount());
    MovePDFPageLabels(result.Get(), numbers);
  }
  // The first piece may have kept all pages.
  if (chosen.RemovesOthers() && RemoveXFAForm(*result) && report) {
    report->AddToList("ConversionInfo", "RemovedXFAForm");
  }
  Links(*result).Mend();
  const BVArray<PDFObj> fields = GetPDFFields(*result);
  if (fields.IsEmpty()) return result;
  if (chosen.RemovesOthers()) {
    BVArray<PDFObj> widgets;
    for (const PDFObj& field : fields) {
      if (field.DictGet("Subtype"_pdf).IsName(result->InternName("Widget"))) widgets.Add(field);
    }
    EmptyLostPDFAnnotations(*result, widgets);
  }
  result->RemoveUnusedObjects(true);  // copies of fields that stand on pages of several pieces
  return result;
}

// What the pieces told of themselves is told of the whole.
void Report(const BVPtr<PDFDoc>& document, const BVDataBase& configuration, const char* prefix,
            BVReport& report) {
  PDFInfo info;
  info.Analyze(document);
  BVReport own;
  info.WriteSummary(
      &own, GetSetting(configuration, key::ReportDetails) > 0 ? u32{PDFInfo::kWithDetails} : 0);
  report.Merge(&own, prefix);
}

}  // namespace

bool ConvertByOutputIntents(ConversionJob& job, PDFDoc& document, const BVDataBase& configuration,
                            Nesting nesting) {
  document.CheckReadable();
  if (!HasPagePDFXOutputIntents(&document)) return false;
  const BVString passwords = RevealPasswords(GetSetting(configuration, key::PDFPasswords));
  const BVArray<Piece> found = FindPieces(document);
  BVArray<Piece> pieces;
  const ChosenPages chosen(job, configuration, GetPDFPages(&document).GetCount());
  bool hasChosen = false;
  for (const Piece& piece : found) {
    const bool isChosen = chosen.HasAny(piece);
    hasChosen |= isChosen;
    if (isChosen || !chosen.RemovesOthers()) pieces.Add(piece);
  }
  if (!hasChosen) return false;  // nothing depends on the intents

  BVFileRemover tempFiles;
  BVSubProgress progress(job.progress, 0, 1);
  BVDataBase overrides;
  if (job.overrides) overrides = *job.overrides;
  for (i32 i = 0; i < pieces.GetCount(); ++i) {
    Piece& piece = pieces[i];
    piece.input = job.NewTemporaryFile("PageRange", BVFileSpec::kPDF);
    tempFiles.Add(piece.input);
    WritePiece(job.input, passwords, piece);
    if (!chosen.HasAny(piece)) {
      piece.converted = piece.input;
      continue;
    }
    piece.converted = job.NewTemporaryFile("PageRangeConverted", BVFileSpec::kPDF);
    tempFiles.Add(piece.converted);
    chosen.SetForPiece(piece, overrides);
    ConversionJob step = job.MakeStep(piece.input, piece.converted);
    step.overrides = &overrides;
    progress.SetRange(double{1} * i / pieces.GetCount(), double{1} * (i + 1) / pieces.GetCount());
    if (job.progress) step.progress = &progress;
    ConvertDocument(step, configuration, nesting);
  }
  const bool reports = job.report && nesting == Nesting::kNone;
  if (reports) Report(Open(job.input, passwords, nullptr), configuration, "", *job.report);
  if (job.report) chosen.Report(*job.report);
  const BVDataBase& deciding = overrides.HasKey(key::ProcessingMode) ? overrides : configuration;
  if (GetSetting(deciding, key::ProcessingMode) != kModeConvert) {
    return true;  // nothing was written
  }
  const BVPtr<PDFDoc> result = Join(pieces, passwords, chosen, job.report);
  if (reports) Report(result, configuration, "NEW.", *job.report);
  Save(*result, job.GetOutput(), nesting != Nesting::kNone);
  return true;
}
