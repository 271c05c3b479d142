// What happens to a document once its pages are processed.
#include <unordered_set>

#include "base/core/Encryption.h"
#include "base/settings/ReportWarning.h"
#include "color/space/ColorTypes.h"
#include "pdf/document/BasicProcessor.h"
#include "pdf/document/HiddenPages.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/document/TextAnnotation.h"
#include "pdf/document/Values.h"
#include "pdf/object/StreamFilters.h"
#include "pdf/object/XMPPacket.h"

namespace {

constexpr char kSource[] = "PDFProcessor";

// Takes signatures out of a list of annotations or fields, and the names of the signers with them.
class SignatureRemover {
 public:
  void RemoveFrom(const PDFObj& list) {
    if (!seen_.insert(list.AsArray()).second || depth_ == kMaxDepth) return;
    ++depth_;
    for (i32 i = list.ArraySize() - 1; i >= 0; --i) {
      const PDFObj field = list.ArrayAt(i);
      if (field.GetType() != PDFObj::kDict) continue;
      if (GetInheritedEntry(field, "FT"_pdf).IsName("Sig"_pdf)) {
        AddSigner(field.DictGet("V"_pdf));
        list.ArrayRemove(i);
      } else if (field.DictGet("Kids"_pdf).GetType() == PDFObj::kArray) {
        RemoveFrom(field.DictGet("Kids"_pdf));
      }
    }
    --depth_;
  }

  BVString GetSigners() const { return BVString::Join(signers_, ", "); }

 private:
  static constexpr i32 kMaxDepth = 100;

  void AddSigner(const PDFObj& signature) {
    if (signature.GetType() != PDFObj::kDict) return;  // nobody has signed here
    const PDFObj& name = signature.DictGet("Name"_pdf);
    const BVString signer =
        name.GetType() == PDFObj::kString ? GetPDFText(name) : BVString("unknown signer");
    if (signers_.Find(signer) < 0) signers_.Add(signer);
  }

  BVArray<BVString> signers_;
  std::unordered_set<const PDFArray*> seen_;
  i32 depth_ = 0;
};

}  // namespace

// The categories of resources that contents use which nobody rewrote: those of pages outside the
// range, of hidden pages, of annotations and of fonts made of drawings. What these name must stay.
class PDFBasicProcessor::ResourceUsers {
 public:
  void Add(const PDFObj& resources) {
    waiting_.Add(resources);
    while (!waiting_.IsEmpty()) {
      const PDFObj next = waiting_.Last();
      waiting_.RemoveLast();
      if (next.GetType() == PDFObj::kDict && seen_.insert(next.AsDict()).second)
        AddCategories(next);
    }
  }
  void AddAnnotations(const PDFObj& page) {
    const PDFObj annotations = page.DictGet("Annots"_pdf);
    if (annotations.GetType() != PDFObj::kArray) return;
    for (i32 i = 0; i < annotations.ArraySize(); ++i) {
      const PDFObj annotation = annotations.ArrayAt(i);
      if (!IsDict(annotation)) continue;
      AddAppearances(annotation.DictGet("AP"_pdf), GetInheritedResources(page), 2);
    }
  }
  // Of resources whose other contents were rewritten.
  void AddFonts(const PDFObj& resources) {
    const PDFObj fonts = resources.DictGet("Font"_pdf);
    if (IsDict(fonts)) AddHolders(fonts, resources);
    Add(PDFObj());
  }
  bool Have(const PDFObj& category) const { return seen_.contains(category.AsDict()); }

 private:
  static bool IsDict(const PDFObj& value) { return value.GetType() == PDFObj::kDict; }

  void AddCategories(const PDFObj& resources) {
    for (i32 i = 0; i < resources.DictSize(); ++i) {
      const PDFObj category = resources.DictValueAt(i);
      if (!IsDict(category) || !seen_.insert(category.AsDict()).second) continue;
      const PDFAtom kind = resources.DictKeyAt(i);
      const bool haveContents =
          kind == "XObject"_pdf || kind == "Pattern"_pdf || kind == "Font"_pdf;
      if (haveContents) AddHolders(category, resources);
    }
  }
  void AddHolders(const PDFObj& category, const PDFObj& surroundings) {
    for (i32 i = 0; i < category.DictSize(); ++i) AddHolder(category.DictValueAt(i), surroundings);
  }
  // What draws without resources of its own uses those around it. Only fonts made of drawings have
  // a box beside their descriptor.
  void AddHolder(const PDFObj& holder, const PDFObj& surroundings) {
    const bool isStream = holder.GetType() == PDFObj::kStream;
    if (!isStream && !IsDict(holder)) return;
    const PDFObj own = holder.DictGet("Resources"_pdf);
    const bool draws = isStream || holder.DictHas("FontBBox"_pdf);
    waiting_.Add(own.IsNull() && draws ? surroundings : own);
  }
  // Streams, in a dictionary for each use and maybe one for each state.
  void AddAppearances(const PDFObj& value, const PDFObj& surroundings, i32 levels) {
    if (value.GetType() == PDFObj::kStream) {
      AddHolder(value, surroundings);
      Add(PDFObj());
    }
    if (!IsDict(value) || levels == 0) return;
    for (i32 i = 0; i < value.DictSize(); ++i) {
      AddAppearances(value.DictValueAt(i), surroundings, levels - 1);
    }
  }

  BVArray<PDFObj> waiting_;
  std::unordered_set<const PDFDict*> seen_;
};

void PDFBasicProcessor::FinishDocument() {
  const PDFPageRange range = GetPageRange();
  RemovePDFPages(doc_.Get(), range);

  ResourceUsers others;
  const i32 count = pages_.GetCount();
  for (i32 i = 0; i < count; ++i) {
    if (range.IsRemoved(i + 1, count)) continue;
    const PDFObj page = pages_.GetAt(i);
    if (!range.Contains(i + 1, count)) others.Add(GetInheritedResources(page));
    others.Add(GetHiddenPDFResources(page));
    others.AddAnnotations(page);
  }
  for (const PDFObj& resources : usedResources_) others.AddFonts(resources);
  for (const PDFAtom category : {"ColorSpace"_pdf, "XObject"_pdf, "Shading"_pdf}) {
    CleanResourceCategory(category, others);
  }
  UpdateModificationDate();
  RemoveSignatures();
  RemovePieceInfo(doc_->GetRoot());
  if (options_.GetBool("OptimizeDocument", true)) RemoveUnusedObjects(range);
  if (options_.GetBool("RemoveFreeEntries")) {
    SetReportValue("FreeEntriesRemoved", BVString().FromInt(doc_->RemoveFreeEntries()));
  }
  AddDescription();
  EmbedSettings();
  if (options_.GetBool("RemoveMetadata")) {
    doc_->RemoveMetadata();
  } else {
    doc_->StoreMetadata();
  }
}

void PDFBasicProcessor::SetReportValue(const char* key, const BVString& value) {
  if (report_) report_->SetValue(key, value);
}

void PDFBasicProcessor::CleanResourceCategory(PDFAtom name, const ResourceUsers& others) {
  BVArray<PDFObj> categories;
  for (const PDFObj& resources : usedResources_) {
    const PDFObj category = resources.DictGet(name);
    if (category.GetType() == PDFObj::kDict) categories.Add(category);
  }
  for (const PDFObj& category : categories) {
    const PDFObj used = category.DictGet("_BV_VALUES"_pdf);
    const bool usesAny = used.GetType() == PDFObj::kDict, isShared = others.Have(category);
    BVArray<i32> unused;
    for (i32 i = 0; i < category.DictSize(); ++i) {
      const PDFAtom key = category.DictKeyAt(i);
      if (key == "_BV_VALUES"_pdf || (usesAny && used.DictHas(key))) continue;
      if (!isShared || key == "_BV_PROCESSCOLORSPACE"_pdf) unused.Add(i);
    }
    category.DictRemoveIndices(unused);
  }
  // Only now: several resources may have the same category.
  for (const PDFObj& category : categories) {
    category.DictRemove("_BV_VALUES"_pdf);
    if (!category.DictHas("_BV_PROCESSCOLORSPACE"_pdf)) continue;
    BVRaise(BVError::GeneralErr, kSource, 316, "Temporary process color space not removed");
  }
}

void PDFBasicProcessor::UpdateModificationDate() {
  const PDFObj& date = doc_->GetDateString();
  doc_->GetInfo().DictSet("ModDate"_pdf, date);
  if (!doc_->GetMetadataPacket()) doc_->GetMetadata(false);
  if (BVXMPPacket* const packet = doc_->GetMetadataPacket()) {
    packet->SetProperty("xmp:ModifyDate", ParsePDFDate(date.GetString()).ToISOString(), true);
  }
}

void PDFBasicProcessor::RemoveSignatures() {
  SignatureRemover remover;
  for (const PDFObj& page : pages_) {
    const PDFObj annotations = page.DictGet("Annots"_pdf);
    if (annotations.GetType() != PDFObj::kArray) continue;
    remover.RemoveFrom(annotations);
    if (annotations.ArraySize() == 0) page.DictRemove("Annots"_pdf);
  }
  const PDFObj form = doc_->GetRoot().DictGet("AcroForm"_pdf);
  if (form.GetType() == PDFObj::kDict) {
    form.DictRemove("SigFlags"_pdf);
    const PDFObj fields = form.DictGet("Fields"_pdf);
    if (fields.GetType() == PDFObj::kArray) remover.RemoveFrom(fields);
  }
  // These hold only for a document that is as it was signed; viewers complain about any other one.
  doc_->GetRoot().DictRemove(doc_->InternName("Perms"));
  SetReportValue("SignaturesRemoved", remover.GetSigners());
}

void PDFBasicProcessor::RemoveUnusedObjects(const PDFPageRange& range) {
  SetReportValue("UnusedObjectsRemoved", BVString().FromInt(doc_->RemoveUnusedObjects(true)));
  for (i32 i = 0; report_ && i < pages_.GetCount(); ++i) {
    // An outline or a link may still lead there.
    if (range.IsRemoved(i + 1, pages_.GetCount()) && !pages_.GetAt(i).IsNull()) {
      ReportWarning("PageRemovalNotComplete", &options_, report_);
    }
  }
}

void PDFBasicProcessor::AddDescription() {
  const BVString text = options_.GetString(
      "Annotation", options_.GetBool("AddDescriptionAnnotation") ? options_.GetString("Description")
                                                                 : BVString());
  if (text.IsEmpty()) return;
  AddTextAnnotation(GetPDFPages(doc_.Get()).GetAt(0), -1, -1, options_.GetString("AnnotationLabel"),
                    text, BVVector(3, kColorRGB, 64, 192, 64));
}

// The options travel with the document, for whoever asks how it was made. Passwords do not.
void PDFBasicProcessor::EmbedSettings() {
  BVDataBase settings = options_;
  for (i32 i = settings.GetCount() - 1; i >= 0; --i) {
    const BVString key = settings.GetKeyAt(i);
    if (key.FindChar('.') == 0 || key == "PDFPasswords") settings.RemoveAt(i);
  }
  BVString text = settings.ToText();
  BVEncryption::EncodeString(text);
  const PDFObj stream =
      NewPDFStreamObject(doc_.Get(), text.CStr(), static_cast<u64>(text.GetLength()), true);
  stream.DictSet("Type"_pdf, "BVPreset"_pdf);
}
