#include "pdf/document/BasicProcessor.h"

#include "base/settings/ReportWarning.h"
#include "pdf/document/HiddenPages.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/object/PDFError.h"

namespace {

constexpr char kSource[] = "PDFProcessor";
// Forms that paint forms. Each level takes a good deal of stack.
constexpr i32 kMaxFormDepth = 100;

class Nesting {
 public:
  explicit Nesting(i32& depth) : depth_(depth) { ++depth_; }
  Nesting(const Nesting&) = delete;
  Nesting& operator=(const Nesting&) = delete;
  ~Nesting() { --depth_; }

 private:
  i32& depth_;
};

// A form without resources uses those of whoever draws it. It is rewritten only once, by what the
// names mean where it is drawn first, and must find that wherever it is drawn.
void GiveResources(const PDFObj& form, const PDFObj& drawer) {
  if (!GetInheritedResources(form).IsNull()) return;
  const PDFObj holder = FindInheritingPDFNode(drawer, "Resources"_pdf);
  if (holder.IsNull()) return;
  PDFObj resources = holder.DictGet("Resources"_pdf);
  if (!resources.IsRef()) {
    resources = holder.GetOwner()->AddObject(resources);
    holder.DictSet("Resources"_pdf, resources);
  }
  form.DictSet("Resources"_pdf, resources);
}

}  // namespace

void PDFBasicProcessor::BeginDocument() {
  doc_->CheckReadable();
  processedForms_ = doc_->NewDict(false);
  pages_ = GetPDFPages(doc_.Get());
}

void PDFBasicProcessor::EndDocument() {
  usedResources_ = PDFObjList();
  pages_.RemoveAll();
  processedForms_ = PDFObj();
}

BVPtr<PDFPageFilter> PDFBasicProcessor::NewPageFilter(const PDFObj&) {
  BVRaise(BVError::UndefProc, kSource, 725);
}

PDFObj PDFBasicProcessor::ConvertForm(const PDFObj& form, const PDFGraphicState&, PDFPageFilter*) {
  return form;
}

PDFPageRange PDFBasicProcessor::GetPageRange() const {
  return PDFPageRange(options_.GetString("PageRange"), options_.GetInt("PageRangeOption"));
}

bool PDFBasicProcessor::IsPageSelected(i32 index) const {
  return GetPageRange().Contains(index + 1, pages_.GetCount());
}

void PDFBasicProcessor::ReportDamage(const BVString& what, const PDFObj& object) const {
  BVString place;
  if (currentPage_ >= 0) place = BVString::Format("page %d", currentPage_ + 1);
  if (object.IsRef()) {
    if (!place.IsEmpty()) place += ", ";
    place += BVString::Format("object %u", object.GetObjNum());
  }
  ::ReportDamage(place.IsEmpty() ? what : place + ": " + what, &options_, report_);
}

void PDFBasicProcessor::SelectPages() {
  const PDFPageRange range = GetPageRange();
  const i32 option = options_.GetInt("PageRangeOption");
  const bool hide = options_.GetBool("HidePages");
  const bool hidesAny = option == PDFPageRange::kListed || option == PDFPageRange::kNotListed;
  for (i32 i = 0; i < pages_.GetCount(); ++i) {
    if (!hide) {
      UnhidePDFPage(doc_.Get(), pages_.GetAt(i));
    } else if (hidesAny && !range.Contains(i + 1, pages_.GetCount())) {
      HidePDFPage(doc_.Get(), pages_.GetAt(i));
    }
  }
}

void PDFBasicProcessor::ProcessPages() {
  const PDFPageRange range = GetPageRange();
  const i32 count = pages_.GetCount();
  for (i32 i = 0; i < count; ++i) {
    if (!range.Contains(i + 1, count)) continue;
    const PDFObj page = pages_.GetAt(i);
    if (page.GetType() != PDFObj::kDict || !page.DictGet("Type"_pdf).IsName("Page"_pdf)) continue;
    currentPage_ = i;
    ProcessPage(page);
  }
}

// The new date of what was changed, where there is one.
void PDFBasicProcessor::Touch(const PDFObj& holder) {
  if (holder.DictHas("LastModified"_pdf)) {
    holder.DictSet("LastModified"_pdf, doc_->GetDateString());
  }
}

void PDFBasicProcessor::ProcessPage(const PDFObj& page) {
  HandlePageGroup(page);  // first, since it may put a form in the place of what the page draws
  const PDFObj contents = page.DictGet("Contents"_pdf);
  AddUsedResources(GetInheritedResources(page));
  const bool isArray = contents.GetType() == PDFObj::kArray;
  if (contents.IsNull() || (isArray && contents.ArraySize() == 0)) return;
  const BVPtr<BVStream> input = OpenPDFPageContents(contents);
  ProcessPageContent(page, isArray ? contents.ArrayAt(0) : contents, input.Get());
  ProcessPatterns(page, "RelativeColorimetric"_pdf, "Default"_pdf);
  ProcessSoftMasks(page);
  RemovePieceInfo(page);
  Touch(page);
}

PDFObj PDFBasicProcessor::ProcessForm(const PDFObj& original, const PDFGraphicState& state,
                                      PDFPageFilter* filter) {
  const PDFAtom intent = state.GetRenderingIntent();
  BVString text = BVString::Format("%u", original.GetObjNum());
  const bool duplicates = options_.GetBool("DuplicateForms");
  if (duplicates) text += intent.CStr();
  const PDFAtom key = doc_->InternName(text);
  const PDFObj known = processedForms_.DictGet(key);
  if (!known.IsNull()) return known;
  const PDFObj form = duplicates ? doc_->Duplicate(original) : original;
  processedForms_.DictSet(key, form);  // for a form that paints itself

  if (formDepth_ == kMaxFormDepth) {
    ThrowPDFError(pdfSynErrSyntax, "Forms are nested too deep", kSource, __LINE__);
  }
  const Nesting nesting(formDepth_);
  if (filter) GiveResources(form, filter->GetContentObject());
  AddUsedResources(GetInheritedResources(form));
  HandleFormGroup(form, filter);
  const PDFObj result = ConvertForm(form, state, filter);
  ProcessPatterns(form, intent, state.GetBlackPointCompensation());
  ProcessSoftMasks(form);
  RemovePieceInfo(form);
  Touch(form);
  processedForms_.DictSet(key, result);
  return result;
}

void PDFBasicProcessor::RemovePieceInfo(const PDFObj& holder) {
  if (!options_.GetBool("RemovePieceInfo") || !holder.DictHas("PieceInfo"_pdf)) return;
  const PDFObj pieces = holder.DictGet("PieceInfo"_pdf);
  if (report_ && pieces.GetType() == PDFObj::kDict) {
    for (i32 i = 0; i < pieces.DictSize(); ++i) {
      report_->AddToList("RemovedPieceInfo", PDFNameToString(pieces.DictKeyAt(i)));
    }
  }
  holder.DictRemove("PieceInfo"_pdf);
}

void PDFBasicProcessor::ResolveDuplicatePageStreams() {
  ::ResolveDuplicatePageStreams(doc_.Get(), pages_, report_);
}
