/*
 * Walks the selected pages of a PDF document and the forms they paint, and rates for each image
 * how well the known profiles fit it. ImageFinder passes what it meets to the processor: WalkForm
 * goes into forms, AddImage has each image analysed once. The results are kept in images_, while
 * placements_ holds where they appear and refers to them by index. ProcessContent has to fetch the
 * default profile and the output intent before the walk, since images are rated against both.
 * FinishDocument relies on the finished walk to tag images or optimize the output intent, and then
 * adds notes and adjusts the PDF/X version.
 */
#include "convert/tagger/ProfileTaggerProcessor.h"

#include <algorithm>
#include <utility>

#include "base/settings/Language.h"
#include "color/space/Colors.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/pdf/EmbeddedProfiles.h"
#include "icc/profile/ProfileDamage.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/document/Marks.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/TextAnnotation.h"
#include "pdf/document/Values.h"
#include "pdf/filter/DCT.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr char kSource[] = "PDFProfileTaggerProcessor";
// WalkForm, FindImagesOfForm and ImageFinder call each other for nested forms. Looking at each
// form once ends loops, but a long chain of different forms would still use up the stack.
constexpr i32 kMaxFormDepth = 100;
// Of images, where forms paint forms again and again: on the pages or in one form, and in all
// forms.
constexpr size_t kMaxPlacements = 100000, kMaxFormImages = 1000000;
constexpr i32 kThumbnailSize = 64;

// Finds the images that a content draws, and writes nothing.
class ImageFinder : public PDFPaintScan {
 public:
  ImageFinder(const PDFObj& content, const PDFGraphicState& state, PDFPageFilter* parent,
              PDFProfileTaggerProcessor& processor)
      : PDFPaintScan(content, state, parent), processor_(processor) {}

 protected:
  void OnPaint(const PDFPaintElement& element) override {
    processor_.PassOverDamage(element.GetObject(), [&] {
      if (element.IsForm()) {
        processor_.WalkForm(element.GetObject(), state_, this);
      } else if (element.IsImage() && !element.IsInlineImage()) {
        processor_.AddImage(element.GetObject(), state_);
      }
    });
  }
  void OnDamage(const BVString& what) override { processor_.ReportDamage(what, content_); }

 private:
  PDFProfileTaggerProcessor& processor_;
};

// Cameras write such notes, so that it is a photo.
class ExifFinder : public MarkerProcessor {
 public:
  void ProcessMarker(u8 marker, u32 length, const u8* data) override {
    constexpr u8 kApp1 = 0xE1;
    // APP1 segments also carry other data, such as XMP, so the name at the start is compared as
    // well. The length is tested first, because the comparison reads four bytes.
    if (marker == kApp1 && length > 4 && std::equal(data, data + 4, "Exif")) found_ = true;
  }
  bool IsFound() const { return found_; }

 private:
  bool found_ = false;
};

bool HasExifData(const PDFObj& image) {
  const BVPtr<BVStream> data = image.OpenStream(PDFStream::kDecoded);
  // Only a stream whose outermost decoder is the one for JPEG can answer; for others there is no
  // photo. The decoder belongs to the stream, which must live until the markers are read.
  DCTDecode* const decoder = BVCast<DCTDecode>(data.GetOrNull());
  if (!decoder) return false;
  ExifFinder finder;
  decoder->SetSaveMarkers(true);
  decoder->EnumMarkers(&finder);
  return finder.IsFound();
}

// Black as the only ink is gray; four inks are only CMYK when they are these.
u32 GetImageType(const PDFObj& space, u32 pixelType) {
  if (!HasPDFNamedInks(space)) return pixelType;
  const BVArray<BVString> inks = GetPDFInkNames(space);
  if (inks.GetCount() == 1 && inks[0] == "Black") return kColorGray;
  if (inks.GetCount() != 4) return pixelType;
  const PDFProcessInks process = GetPDFProcessInkIndices(space);
  // The order counts, not only the names: with cyan, yellow, magenta and black, index 1 is 2, so
  // the image is taken as four other colours and is not compared with CMYK profiles.
  for (i32 i = 0; i < 4; ++i) {
    if (process.index[i] != i) return kColor4CLR;
  }
  return kColorCMYK;
}

// Null for an image without a colour type.
BVPtr<BVPixMap> ReadImage(const PDFObj& image, i32& missingRows) {
  // JPEG 2000 data can bring its own colour space and bit depth, so only images with other filters
  // must have these entries.
  if (!PDFFilterListContains(image.DictGet("Filter"_pdf), "JPXDecode"_pdf)) {
    if (image.DictGet("ColorSpace"_pdf).IsNull()) {
      ThrowPDFError(pdfErrBadData, "No ColorSpace entry in image dictionary", kSource, __LINE__);
    }
    if (image.DictGetInt("BitsPerComponent"_pdf, -1) == -1) {
      ThrowPDFError(pdfErrBadData, "Missing or bad BitsPerComponent entry in image dictionary",
                    kSource, __LINE__);
    }
  }
  BVArray<u16> mask;
  const BVPtr<BVPixMap> pixMap = ReadPDFImage(image, mask, &missingRows);
  if (pixMap && pixMap->GetDataType() != BVPixMap::k8Bits) {
    // Has to come before the inversion below, which works byte by byte.
    pixMap->ConvertDataType(BVPixMap::k8Bits);
  }
  // Gray counts light in documents, and ink here.
  if (pixMap && pixMap->GetColorType() == kColorGray) {
    // The offset of the row after the last one is the size of all rows, including any padding.
    // Inverting turns 255, white in the document, into 0, no ink.
    const u64 size = pixMap->GetRowOffset(pixMap->GetHeight());
    u8* const samples = pixMap->LockWrite();
    std::transform(samples, samples + size, samples, [](u8 sample) { return u8(~sample); });
    pixMap->UnlockData();
  }
  return pixMap;
}

void ShrinkToThumbnail(BVPixMap& pixMap) {
  const i32 width = pixMap.GetWidth(), height = pixMap.GetHeight();
  const i32 longest = std::max(width, height);
  if (longest > kThumbnailSize) {
    const double scale = static_cast<double>(kThumbnailSize) / longest;
    // The shorter side may round down to nothing: 640 x 5 is scaled by 0.1 to 64 x 0, and becomes
    // 64 x 1. Smaller pictures are not enlarged.
    pixMap.Resample(std::max(1, static_cast<i32>(width * scale)),
                    std::max(1, static_cast<i32>(height * scale)), BVPixMap::kAverage);
  }
  pixMap.ConvertColorType(kColorRGB);
}

}  // namespace

// The walk over the pages

void PDFProfileTaggerProcessor::ProcessContent() {
  profiles_.defaultProfile = BVProfileSpec(tagger_.GetDefaultProfile());
  profiles_.outputIntent = GetPDFXOutputProfile(doc_.Get(), true, report_);
  if (profiles_.outputIntent.HasProfile() &&
      !HasAllTrafos(*profiles_.outputIntent.GetProfile(), true)) {
    // Clearing the spec makes TestImage rate the output intent as 0, as if the document had none.
    profiles_.outputIntent = BVProfileSpec();
    Warn("EmbeddedProfileCorrupt");
  }
  for (BVProfileSpec* const spec : {&profiles_.defaultProfile, &profiles_.outputIntent}) {
    // The result is not needed here; the call has the profile fetched before the first image, for
    // which TestImage asks HasProfile.
    if (spec->IsDefined()) spec->GetProfile();
  }
  if (report_) {
    const PDFObj info = doc_->GetInfo();
    for (const char* key : {"Title", "Producer", "Creator", "CreationDate"}) {
      CopyPDFEntryToReport(info, doc_->InternName(key), key, report_);
    }
    const BVString version = GetPDFMarks(*doc_).x;
    if (!version.IsEmpty()) report_->SetValue("GTS_PDFXVersion", version);
    report_->SetValue("PDFVersion", doc_->GetVersion());
  }
  // Comes last, because the walk rates images as it meets them and needs the profiles chosen
  // above.
  PDFColorProcessor::ProcessContent();
}

// Resources are not noted as used: then all of them stay.
void PDFProfileTaggerProcessor::ProcessPages() {
  for (i32 i = 0; i < pages_.GetCount(); ++i) {
    const PDFObj page = pages_.GetAt(i);
    if (!IsPageSelected(i) || page.GetType() != PDFObj::kDict) continue;
    const PDFObj contents = page.DictGet("Contents"_pdf);
    if (GetPDFPageStreams(contents).IsEmpty()) continue;
    // PlaceImage notes this page for images found during the run, also for those inside forms.
    currentPage_ = i;
    ImageFinder finder(page, PDFGraphicState(), nullptr, *this);
    const auto onDamage = [this](const BVString& what, const PDFObj& object) {
      ReportDamage(what, object);
    };
    finder.Run(OpenPDFPageContents(contents, onDamage).Get(), nullptr);
  }
}

// Each form once: forms that paint forms could otherwise take forever. What a form draws is kept in
// its own coordinates, and put wherever it is painted.
void PDFProfileTaggerProcessor::WalkForm(const PDFObj& form, const PDFGraphicState& state,
                                         PDFPageFilter* parent) {
  const u32 number = form.GetObjNum();
  if (!forms_.contains(number)) {
    // The empty entry ends the recursion: a form that paints itself finds it and places nothing.
    // It also remains if the search below throws, so that a damaged form is not searched again.
    forms_[number];  // a form may paint itself
    std::vector<FormImage> images = FindImagesOfForm(form, parent);
    forms_[number] = std::move(images);
  }
  for (const FormImage& image : forms_[number]) {
    if (HasEnoughImages()) return;
    // The stored centre is in the coordinates of the form, and the state is that of this painting.
    // With nested forms, each level applies its own state in turn.
    const BVVector center = state.TransformPoint(BVVector::Of(image.x, image.y));
    PlaceImage({image.image, center[0], center[1]});
  }
}

std::vector<PDFProfileTaggerProcessor::FormImage> PDFProfileTaggerProcessor::FindImagesOfForm(
    const PDFObj& form, PDFPageFilter* parent) {
  if (formDepth_ == kMaxFormDepth) {
    ThrowPDFError(pdfSynErrSyntax, "Forms are nested too deep", kSource, __LINE__);
  }
  const BVPtr<BVStream> content = OpenPDFContentStream(
      form, [this](const BVString& what, const PDFObj& object) { ReportDamage(what, object); });
  std::vector<FormImage> images;
  // Must exist before the run: while it does, PlaceImage collects into this list instead of
  // placing on the page.
  const FormScope scope(*this, images);
  // Starts with a fresh state and not that of the painter, so that the centres hold for every
  // place where the form is painted.
  ImageFinder finder(form, PDFGraphicState(), parent, *this);
  finder.Run(content.Get(), nullptr);
  return images;
}

void PDFProfileTaggerProcessor::AddImage(const PDFObj& image, const PDFGraphicState& state) {
  // The entry starts as kNoRecord and keeps this value if the analysis finds nothing to rate or
  // throws, so an image that is drawn a thousand times is read once.
  const auto [place, isNew] = places_.try_emplace(image.GetObjNum(), kNoRecord);
  if (isNew) place->second = AnalyzeImage(image);
  if (place->second == kNoRecord) return;
  // PDF draws an image into the unit square, so this is its centre: scaled to 200 x 100 and moved
  // to (50, 60), it lies at (150, 110).
  const BVVector center = state.TransformPoint(BVVector::Of(0.5, 0.5));
  PlaceImage({place->second, center[0], center[1]});
}

bool PDFProfileTaggerProcessor::HasEnoughImages() const {
  // Forms that each paint the next one twice double the images per level: 17 levels make 131072 of
  // a single one. Hence a limit for each list, and another for all forms together, since many
  // lists could each stay below the first.
  if (!formImages_) return placements_.size() >= kMaxPlacements;
  return formImages_->size() >= kMaxPlacements || formImageCount_ >= kMaxFormImages;
}

// In the form that is being looked at, or on the page.
void PDFProfileTaggerProcessor::PlaceImage(const FormImage& image) {
  if (HasEnoughImages()) return;
  // Uses are not counted here. They are when WalkForm puts the finished list on a page, once for
  // each painting.
  if (formImages_) {
    ++formImageCount_;
    return formImages_->push_back(image);
  }
  TaggerImageInfo& info = images_[static_cast<size_t>(image.image)];
  ++info.useCount;
  // Pages are walked in ascending order, so comparing with the last one is enough to keep the list
  // free of duplicates.
  if (info.pages.IsEmpty() || info.pages.Last() != currentPage_) info.pages.Add(currentPage_);
  placements_.push_back({image.image, pages_.GetAt(currentPage_), image.x, image.y});
}

// The analysis of an image

i32 PDFProfileTaggerProcessor::AnalyzeImage(const PDFObj& image) {
  const PDFObj filter = image.DictGet("Filter"_pdf), space = image.DictGet("ColorSpace"_pdf);
  const bool isBlackAndWhite = image.DictGet("ImageMask"_pdf).IsBoolValue(true) ||
                               PDFFilterListContains(filter, "CCITTFaxDecode"_pdf) ||
                               PDFFilterListContains(filter, "JBIG2Decode"_pdf);
  // Masks and fax images have no colours to judge. They get no record, and therefore no placement,
  // tag or annotation.
  if (isBlackAndWhite) return kNoRecord;
  const auto warn = [&](const char* key, const BVString& what) {
    const BVString text =
        Localize(key).Replace("%1", BVString::Format("%u", image.GetObjNum())).Replace("%2", what);
    log_.WriteString(text + "\n\n");
    if (report_) report_->AddToList("Warnings", text);
  };
  BVPtr<BVPixMap> pixMap;
  i32 missingRows = 0;
  try {
    pixMap = ReadImage(image, missingRows);
  } catch (const BVError& error) {
    // Other errors only cost this image: the picture stays null, a warning is written, and the
    // walk goes on.
    if (error.GetCode() == BVError::Cancel) throw;
    if (report_ && PDFFilterListContains(filter, "JPXDecode"_pdf)) {
      report_->AddToList("Warnings", "JPX image not handled.");
    }
    warn("ImageNotTested", LocalizeError(error));
  }
  if (!pixMap) return kNoRecord;
  if (missingRows > 0) warn("ImageRowsMissing", BVString().FromInt(missingRows));

  TaggerImageInfo info;
  info.objectNumber = image.GetObjNum();
  info.width = pixMap->GetWidth();
  info.height = pixMap->GetHeight();
  // The base space is asked because the colours of an indexed image are those of its palette. The
  // inks' names can overrule the type of the pixels.
  info.colorType = GetImageType(GetPDFBaseColorSpace(space), pixMap->GetColorType());
  FindEmbeddedProfile(GetPDFBaseColorSpace(space), info);
  // FindEmbeddedProfile sets the number even when the profile cannot be read, and this difference
  // shows the damage.
  if (info.profileNumber && !info.embeddedProfile) warn("ImageProfileDamaged", BVString());
  TestImage(*pixMap, HasExifData(image), info);
  // Changes the picture in place, to small and RGB, so it must follow the test, which needs the
  // original inks.
  ShrinkToThumbnail(*pixMap);
  info.thumbnail = pixMap;
  images_.push_back(info);
  // An index stays right while images_ grows, unlike a pointer into it. Nothing may be removed
  // from the vector or sorted, as places_, forms_ and placements_ hold such indices.
  return static_cast<i32>(images_.size()) - 1;
}

void PDFProfileTaggerProcessor::FindEmbeddedProfile(const PDFObj& space, TaggerImageInfo& info) {
  if (!(GetPDFColorSpaceFamily(space) == "ICCBased"_pdf)) return;
  // An ICCBased space is an array of its name and the stream with the profile.
  const PDFObj stream = space.ArrayAt(1);
  info.embeddedProfile = GetColorSpaces().GetICCBasedProfile(stream);
  info.profileNumber = stream.GetObjNum();
}

void PDFProfileTaggerProcessor::TestImage(BVPixMap& pixMap, bool isPhoto, TaggerImageInfo& info) {
  // Collected separately, because the text is kept with the image as well as added to the log of
  // the document.
  BVBuffer log;
  BVStream::Printf(&log, "Image %u:\n", info.objectNumber);
  BVMatrix samples = GetImageSamples(pixMap);
  // Decides whether there is a test at all, since FindBestProfile turns away every type but CMYK.
  samples.SetType(info.colorType);
  // A photo is tested against all candidates even if its colours would otherwise count as useless
  // or sparse.
  info.test = tagger_.FindBestProfile(samples, &log, isPhoto);
  const auto rate = [&](const char* prefix, BVProfileSpec& profile) {
    // IsImprovement takes an old quality of 0 as having no profile.
    if (!profile.HasProfile()) return 0.0;
    const double quality = tagger_.CalcQuality(samples, profile);
    BVStream::WriteString(&log,
                          FormatQuality(prefix, info.colorType, *profile.GetProfile(), quality));
    return quality;
  };
  RateEmbeddedProfile(info, samples, tagger_, &log);
  info.outputIntentQuality = rate("Device-", profiles_.outputIntent);
  info.defaultQuality = rate("Default-", profiles_.defaultProfile);
  BVStream::WriteText(&log, "\n");
  info.log = log.GetString();
  log_.WriteString(info.log);
}

// The end of the document

void PDFProfileTaggerProcessor::FinishDocument() {
  if (options_.GetBool("OptimizeOutputIntent")) {
    OptimizeOutputIntent();
  } else {
    TagImages();
  }
  if (options_.GetBool("AddAnnotations")) AddAnnotations();
  // Reads the colour spaces back from the document, so the images must have been tagged before.
  UpdatePDFXVersion();
  settings = ConversionSettings(options_);  // the output intent has been chosen
  PDFColorProcessor::FinishDocument();
}

void PDFProfileTaggerProcessor::TagImages() {
  for (TaggerImageInfo& info : images_) {
    const TaggerChange change = EvaluateImage(info, profiles_, tagger_, report_);
    if (change.isChanged) SetProfile(info, change.profile);
  }
}

void PDFProfileTaggerProcessor::SetProfile(const TaggerImageInfo& info, BVProfileSpec profile) {
  PDFObj space = GetEmbeddedProfiles().Embed(profile, info.colorType, false);
  // Without an embedded space the image gets the plain device space of its type, which also takes
  // an old profile away.
  if (space.IsNull()) space = MakePDFDeviceColorSpace(info.colorType);
  const PDFObj image = doc_->MakeRef(info.objectNumber);
  const PDFObj old = image.DictGet("ColorSpace"_pdf);
  if (GetPDFColorSpaceFamily(old) == "Indexed"_pdf) {
    const PDFObj indexed = old.Resolve().Clone();  // others may use the old one
    // Element 1 of an indexed space is its base. The palette and its size stay, so the pixels keep
    // their meaning.
    indexed.ArraySet(1, space);
    space = indexed;
  }
  // The image object itself is changed, which affects all places that draw it.
  image.DictSet("ColorSpace"_pdf, space);
}

void PDFProfileTaggerProcessor::AddAnnotations() {
  const BVString title = options_.GetString("AnnotationsLabel");
  // Each placement gets a note, so an image drawn three times has three, up to the limit on
  // placements.
  for (const Placement& placement : placements_) {
    const TaggerImageInfo& info = images_[static_cast<size_t>(placement.image)];
    AddTextAnnotation(placement.page, placement.x, placement.y, title, info.description,
                      BVProfileTagger::GetAnnotationColor(info.annotationType));
  }
}

// PDF/X-1 knows no profiles of images.
void PDFProfileTaggerProcessor::UpdatePDFXVersion() {
  const bool hasProfiles =
      std::any_of(images_.begin(), images_.end(), [&](const TaggerImageInfo& info) {
        // Looks at the present state of the document, so profiles that were there before count
        // like new ones, and those taken away do not.
        const PDFObj image = doc_->MakeRef(info.objectNumber);
        return GetPDFColorSpaceFamily(GetPDFBaseColorSpace(image.DictGet("ColorSpace"_pdf))) ==
               "ICCBased"_pdf;
      });
  if (!hasProfiles) return;
  const PDFObj info = doc_->GetInfo();
  const PDFObj version = info.DictGet("GTS_PDFXVersion"_pdf);
  // The text has to begin with this, which fits both "PDF/X-1:2001" and "PDF/X-1a:2001". Documents
  // of other versions, or without the entry, stay as they are.
  if (version.GetType() != PDFObj::kString || GetPDFText(version).Find("PDF/X-1") != 0) return;
  info.DictSet("GTS_PDFXVersion"_pdf, PDFObj::NewString("PDF/X-3:2003"));
  // The entry names a conformance level of PDF/X-1, and would contradict the new version.
  info.DictRemove("GTS_PDFXConformance"_pdf);
}
