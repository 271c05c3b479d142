#include "convert/pdf/ColorProcessor.h"

#include <utility>

#include "base/core/Progress.h"
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/Combinations.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/EmbeddedProfiles.h"
#include "convert/pdf/Images.h"
#include "convert/pdf/Leftovers.h"
#include "convert/pdf/Shadings.h"
#include "convert/pdf/SpotColors.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/OptionValues.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/InkAmounts.h"
#include "pdf/document/ProfileColorSpace.h"
#include "pdf/document/Structure.h"
#include "report/MediaWedge.h"

namespace {

constexpr char kPDFX5n[] = "PDF/X-5n";

// The search for a transform is no part of the way through the document: it only asks whether to go
// on.
class SearchProgress {
 public:
  SearchProgress(BVProgress* document, BVColorSpaceRequest& request)
      : filter_(document), request_(request) {
    filter_.SetBlockProgress(true);
    filter_.SetReportBlocked(true);
    if (document) request.progress = &filter_;
  }
  SearchProgress(const SearchProgress&) = delete;
  SearchProgress& operator=(const SearchProgress&) = delete;
  ~SearchProgress() { request_.progress = nullptr; }

 private:
  BVFilterProgress filter_;
  BVColorSpaceRequest& request_;
};

}  // namespace

PDFColorProcessor::PDFColorProcessor() {
  MakeHelpers();
}

PDFColorProcessor::~PDFColorProcessor() = default;

// What they know is true of one document.
void PDFColorProcessor::MakeHelpers() {
  colorSpaces_ = std::make_unique<PDFColorSpaces>(*this);
  spotColors_ = std::make_unique<PDFSpotColors>(*this);
  images_ = std::make_unique<PDFImages>(*this);
  shadings_ = std::make_unique<PDFShadings>(*this);
  combinations_ = std::make_unique<PDFCombinations>(*this);
  embeddedProfiles_ = std::make_unique<PDFEmbeddedProfiles>(*this);
  leftovers_ = std::make_unique<PDFLeftovers>(*this);
}

void PDFColorProcessor::SetInkAmountCalculators(const BVPtr<BVInkAmountCalculator>& source,
                                                const BVPtr<BVInkAmountCalculator>& destination) {
  sourceInk_ = source;
  destinationInk_ = destination;
}

BVInkAmountCalculator* PDFColorProcessor::GetInkTotal(bool destination) const {
  return (destination ? destinationInk_ : sourceInk_).GetOrNull();
}

void PDFColorProcessor::Warn(const char* name) const {
  ReportWarning(name, &options_, report_);
}

void PDFColorProcessor::AddConversionInfo(const BVString& text) const {
  if (report_) report_->AddToList("ConversionInfo", text);
}

BVProgress* PDFColorProcessor::UseEmptyDoc(BVProgress* progress) {
  if (!doc_) {
    doc_ = BVNew<PDFDoc>();
    const PDFObj root = doc_->NewDict(true);
    root.DictSet("Pages"_pdf, doc_->ParseString("<</Type/Pages/Kids[]/Count 0>>"));
    doc_->SetRoot(root);
  }
  return std::exchange(progress_, progress);
}

void PDFColorProcessor::CompleteRequest(const PDFColorUse& use,
                                        BVColorSpaceRequest& request) const {
  request.use = use.use;
  request.intent = GetPDFRenderingIntent(use.intent);
  request.blackPointCompensation = use.blackPoint == "ON"_pdf ? true
                                   : use.blackPoint == "OFF"_pdf
                                       ? false
                                       : matcher_->settings.blackPointCompensation;
  request.report = use.isDrawn ? report_ : nullptr;
  request.mixedWith = use.mixedWith;
}

BVPtr<BVTrafo> PDFColorProcessor::RequestTrafo(const PDFColorUse& use,
                                               BVColorSpaceRequest& request) const {
  if (!matcher_) return nullptr;
  CompleteRequest(use, request);
  const SearchProgress progress(progress_, request);
  return matcher_->GetColorSpaceTrafo(request);
}

BVPtr<BVTrafo> PDFColorProcessor::RequestInkTrafo(const PDFColorUse& use,
                                                  const BVInkColorSpace& inks,
                                                  BVColorSpaceRequest& request) const {
  if (!matcher_) return nullptr;
  CompleteRequest(use, request);
  const SearchProgress progress(progress_, request);
  return matcher_->GetInkColorSpaceTrafo(inks, request);
}

bool PDFColorProcessor::MustDropInks(bool overprints) const {
  return overprints && settings.PreserveOverprint &&
         settings.KeepUnusedChannels == kKeepUnusedChannels;
}

BVString PDFColorProcessor::Describe(const PDFObj& object) const {
  return object.IsRef() ? BVString().FromInt64(object.GetObjNum()) : doc_->ObjectToString(object);
}

PDFObj PDFColorProcessor::ConvertImage(const PDFObj& image, const PDFGraphicState& state,
                                       const PDFObj& colorSpaceResources) {
  return images_->Convert(image, state, colorSpaceResources);
}

PDFObj PDFColorProcessor::ConvertShading(const PDFObj& shading, const PDFColorUse& use) {
  return shadings_->Convert(shading, use);
}

// The run

void PDFColorProcessor::Process(BVStream* input, BVStream* output, BVProgress* progress) {
  PDFBasicProcessor::Process(input, output, progress);
  if (images_->HasDamage()) Warn("DamagedImage");
}

void PDFColorProcessor::SetSettings(const ConversionSettings& jobSettings) {
  PDFBasicProcessor::SetOptions(jobSettings.texts);
  settings = jobSettings;
}

void PDFColorProcessor::BeginDocument() {
  MakeHelpers();
  pageTags_ = std::make_unique<PDFTornTags>(*doc_);
  PDFBasicProcessor::BeginDocument();
  doc_->GetMetadata(false);
}

void PDFColorProcessor::ProcessContent() {
  doc_->CheckReadable();
  const i32 mode = settings.ProcessingMode;
  if (mode == kModeNothing) return;
  layers_.SetDocument(doc_.Get());
  DeterminePDFXVersions();
  RenameSpotColor();
  spotColors_->Prepare();
  if (mode == kModeAnalyse) return spotColors_->WriteReport(report_);

  SelectPages();
  ProcessPages();
  images_->CountAll();
  images_->ProcessAll();
  FinishDocument();
  leftovers_->Report(pages_);
  StripNChannelAttributes();
  ReportResult();
}

void PDFColorProcessor::EndDocument() {
  layers_.SetDocument(nullptr);
  pageTags_.reset();
  formNotes_.clear();
  paintEffects_ = {};
  softMasks_.clear();
  PDFBasicProcessor::EndDocument();
}

void PDFColorProcessor::DeterminePDFXVersions() {
  const PDFEmbeddedProfiles::PDFXVersions versions = embeddedProfiles_->GetPDFXVersions();
  sourcePDFXVersion_ = versions.source;
  destinationPDFXVersion_ = versions.destination;
  if (sourcePDFXVersion_ == destinationPDFXVersion_) return;
  const BVString& result = destinationPDFXVersion_;
  AddConversionInfo("PDFXVersion: " + sourcePDFXVersion_ + " -> " +
                    (result.IsEmpty() ? "none" : result));
}

void PDFColorProcessor::RenameSpotColor() {
  const BVArray<BVString> names = settings.RenameSpotColor.SplitAt('\t');
  if (names.GetCount() < 2 || names[0].IsEmpty() || names[1].IsEmpty()) return;
  if (RenamePDFColorant(*doc_, GetPDFInfo().GetColorSpaces(), names[0], names[1])) return;
  AddConversionInfo("RenameSpotColor: some objects are printed with both " + names[0] + " and " +
                    names[1] + ", and keep these names");
  Warn("CantMergeSpotColors");
}

void PDFColorProcessor::SelectPages() {
  nextElementNumber_ = 0;
  // Those that are hidden keep their contents, which other pages may share.
  if (GetSetting(options_, key::HidePages)) ResolveDuplicatePageStreams();
  PDFBasicProcessor::SelectPages();  // first: what an earlier run has hidden takes the page's place
  PlaceMediaWedges();
}

// Where objects have numbers of their own, and where the ink of each page is added up, equal pages
// are not the same.
void PDFColorProcessor::ProcessPages() {
  const bool areNumbered =
      !settings.KeepElements.IsEmpty() || settings.WriteElementIDs || settings.ReportPaintElements;
  const bool countsInk = GetInkTotal(false) || GetInkTotal(true);
  ResolveDuplicatePageStreams(repeatsPages && !areNumbered && !countsInk);
  PDFBasicProcessor::ProcessPages();
}

void PDFColorProcessor::OnRepeatedPage(i32 model, i32 page) {
  leftovers_->Repeat(model + 1, page + 1);
}

// For the paper below the page, and for the part of it that is converted.
bool PDFColorProcessor::DependsOnPageBoxes() {
  return !settings.ConvertBox.IsEmpty() || MovesPageTags();
}

bool PDFColorProcessor::MovesPageTags() {
  return settings.AddDeviceBackground || !colorSpaces_->GetPaperSpace().IsNull();
}

void PDFColorProcessor::PlaceMediaWedges() {
  const BVString text = settings.MediaWedges;
  if (text.IsEmpty()) return;
  BVDataBase store;
  store.Parse(text);
  BVMediaWedgePlacement placement;
  placement.ReadFromDataBase(store);
  placement.PlaceOnPages(doc_.Get(), GetPageRange(), true, options_);
}

BVPtr<PDFPageFilter> PDFColorProcessor::NewPageFilter(const PDFObj& content) {
  return BVNew<PDFConvertPageFilter>(content, *this, PDFGraphicState(), nullptr);
}

void PDFColorProcessor::ProcessPageContent(const PDFObj& page, const PDFObj& contents,
                                           BVStream* input) {
  RewritePageContent(page, contents, input);
}

PDFObj PDFColorProcessor::ProcessForm(const PDFObj& original, const PDFGraphicState& state,
                                      PDFPageFilter* filter, const GetMeaning& getMeaning) {
  return leftovers_->Collect(
      [&] { return PDFBasicProcessor::ProcessForm(original, state, filter, getMeaning); });
}

PDFObj PDFColorProcessor::ConvertForm(const PDFObj& form, const PDFGraphicState& state,
                                      PDFPageFilter* filter) {
  PDFGraphicState initial = state;
  if (form.DictHas("Group"_pdf)) {  // whose objects are mixed with each other first
    initial.ApplyExtGState(doc_->ParseString("<</BM/Normal/ca 1/CA 1/SMask/None>>"));
  }
  PDFConvertPageFilter own(form, *this, initial, filter);
  return RewriteFormContent(form, &own);
}

void PDFColorProcessor::FinishDocument() {
  layers_.WriteProperties();
  embeddedProfiles_->SetOutputIntent();
  pageTags_->Finish();
  PDFBasicProcessor::FinishDocument();
  if (isLast) embeddedProfiles_->KeepTrueMarks();
}

// PDF/X-5n knows no NChannel spaces.
void PDFColorProcessor::StripNChannelAttributes() {
  constexpr i32 kAttributes = 4;
  if (sourcePDFXVersion_ == kPDFX5n || destinationPDFXVersion_ != kPDFX5n) return;
  for (const PDFObj& space : GetResultPDFInfo().GetColorSpaces()) {
    if (space.GetType() != PDFObj::kArray || space.ArraySize() != kAttributes + 1 ||
        !space.ArrayAt(0).IsName("DeviceN"_pdf)) {
      continue;
    }
    const PDFObj attributes = space.ArrayAt(kAttributes);
    if (attributes.GetType() != PDFObj::kDict) continue;
    if (attributes.DictGet("Subtype"_pdf).IsName("NChannel"_pdf)) {
      attributes.DictRemove("Subtype"_pdf);
    }
    attributes.DictRemove("Process"_pdf);
    if (!attributes.DictSize()) space.ArrayRemove(kAttributes);
  }
}

void PDFColorProcessor::ReportResult() {
  if (!report_) return;
  if (reportDetails_) {
    BVReport result;
    const bool withDetails = settings.ReportDetails > 0;
    GetResultPDFInfo().WriteSummary(&result, withDetails ? u32{PDFInfo::kWithDetails} : 0);
    report_->Merge(&result, "NEW.");
  }
  spotColors_->WriteReport(report_);
}
