// Flattens transparency, and where it is wanted overprinting, before the colours are converted. An
// outside program does it (QRun.h): it rewrites the document, or renders its pages.
#include "base/core/Error.h"
#include "base/io/NewFile.h"
#include "base/platform/System.h"
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/job/DocumentSteps.h"
#include "convert/job/NestedConversion.h"
#include "convert/job/PDFRasterizer.h"
#include "convert/job/Preprocessing.h"
#include "convert/job/QRun.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/PixMapTiff.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/document/Info.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageForms.h"
#include "pdf/document/PageRange.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/ProfileColorSpace.h"
#include "pdf/document/SpotColorSpace.h"
#include "pdf/object/Geometry.h"

namespace {

bool Contains(const BVString& text, std::initializer_list<const char*> words) {
  for (const char* word : words) {
    if (text.Find(word) >= 0) return true;
  }
  return false;
}

BVPtr<PDFDoc> Open(const BVFileSpec& file, const PDFDoc* partner = nullptr) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  if (partner) document->SetNameContext(BVPtr<PDFNameContext>(partner->GetNameContext(), false));
  document->OpenAndRepair(BVNew<BVFile>(file, BVFile::kRead), PDFDoc::kByXrefOrScan);
  return document;
}

void Save(PDFDoc& document, const BVFileSpec& file) {
  BVNewFile output(file);
  document.Save(&output, PDFDoc::kKeepChangedMarks, true);
  output.Complete();
}

class Reduction {
 public:
  Reduction(ProcessingInfo& info, const BVConfiguration& keys, BVProgress* progress)
      : info_(info),
        job_(info.job),
        keys_(keys),
        progress_(progress),
        rasterizes_(keys.GetBool("TR_Rasterize")) {}

  void Run();

 private:
  bool IsNeeded() const;
  bool IsStillNeeded() const;
  bool ExtractLayers(const BVFileSpec& source, BVFileSpec& layers) const;
  void DrawLayers(const BVFileSpec& layers);
  void Flatten();
  void Rasterize();
  BVString ChooseColorSpace() const;
  PDFPageRange GetRange() const;
  i32 CountPages() const;
  void MakePDF(const BVArray<BVFileSpec>& images, const BVFileSpec& image);
  void RunProgram(const BVArray<BVString>& arguments, std::initializer_list<const char*> faults);
  void SetStatus(const char* text) {
    if (progress_) progress_->SetStatusText(text);
  }
  void SetCurrentFile(const BVFileSpec& file) {
    info_.currentFiles = {file};
    info_.tempFiles.Add(file);
  }
  void AddNote(const BVString& text) const {
    if (job_.report) job_.report->AddToList("InternalInfo", text);
  }

  ProcessingInfo& info_;
  ConversionJob& job_;
  const BVConfiguration& keys_;
  BVProgress* progress_;
  const bool rasterizes_;
};

bool Reduction::IsNeeded() const {
  const PDFInfo& document = info_.GetPDFInfo();
  const bool keepsOverprint = !rasterizes_ && keys_.GetBool("TR_PreserveOverprinting");
  return document.HasTransparency() || keys_.GetBool("TR_ReduceAlways") ||
         (document.HasOverprint() && !keepsOverprint);
}

// Preparing the document may have taken away what was to be flattened.
bool Reduction::IsStillNeeded() const {
  if (!job_.report || keys_.GetBool("TR_ReduceAlways")) return true;
  return job_.report->GetValue("PREPROCESS.NEW.HasOverprint").ToBool() ||
         job_.report->GetValue("PREPROCESS.NEW.HasTransparency").ToBool();
}

void Reduction::Run() {
  const BVFileSpec source = info_.currentFiles.GetAt(0);
  if (!IsNeeded()) return;
  BVDataBase options;
  keys_.GetCurrentData(options);
  if (!rasterizes_ && info_.GetPDFInfo().HasSpotColorSpaces()) {
    ReportWarning("TransparencyReductionWithSpotColors", &options, job_.report);
  }
  if (keys_.GetInt("ProcessingMode") > 0) return;
  if (keys_.GetBool("TR_Preprocess", "1")) {
    SetStatus("Preprocessing...");
    PreprocessForTransparencyReduction(info_, keys_, rasterizes_);
    SetStatus("");
    if (!IsStillNeeded()) return;
  }
  BVFileSpec layers;
  const bool hasLayers = ExtractLayers(source, layers);
  if (rasterizes_) {
    Rasterize();
  } else {
    Flatten();
  }
  if (job_.report) job_.report->SetValue("TransparencyReductionDone", "1");
  SetStatus("");
  if (hasLayers) DrawLayers(layers);
}

// Layers with a rule are left alone: a document of them alone is drawn over the result.
bool Reduction::ExtractLayers(const BVFileSpec& source, BVFileSpec& layers) const {
  BVDataBase settings = MakeNestedSettings(info_, Nesting::kLayers, Extent::kLeftAlone);
  if (!settings.HasKey("PDFLayerRules")) return false;
  settings.SetString("OptimizeElements", "1");
  layers = RunNestedConversion(info_, Nesting::kLayers, source, settings, nullptr, nullptr);
  return true;
}

void Reduction::DrawLayers(const BVFileSpec& layers) {
  const BVFileSpec flattened = info_.currentFiles.GetAt(0);
  if (flattened.GetFileKind() != BVFileSpec::kPDF) {
    BVRaise(BVError::UnexpectedErr, "TransparencyReduction", __LINE__,
            "Layers can only be kept in a PDF document");
  }
  const BVPtr<PDFDoc> result = Open(flattened), source = Open(layers, result.Get());
  const BVArray<PDFObj> pages = GetPDFPages(result.Get()), drawn = GetPDFPages(source.Get());
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    EnclosePDFPageContents(result.Get(), pages[i]);
    MergePDFPageAsForm(source.Get(), drawn.GetAt(i), result.Get(), pages[i]);
  }
  const BVFileSpec merged = job_.NewTemporaryFile("MERGED", BVFileSpec::kPDF);
  Save(*result, merged);
  SetCurrentFile(merged);
}

void Reduction::RunProgram(const BVArray<BVString>& arguments,
                           std::initializer_list<const char*> faults) {
  BVString output;
  RunQRun(arguments, keys_.GetInt("TR_Timeout", "1800"), progress_, &output);
  if (Contains(output, faults)) {
    BVRaise(BVError::FlatteningFailed, "TransparencyReduction", __LINE__);
  }
}

void Reduction::Flatten() {
  SetStatus("Transparency reduction...");
  const BVFileSpec reduced = job_.NewTemporaryFile("REDUCED", BVFileSpec::kPDF);
  BVArray<BVString> arguments;
  BVDataBase options;
  keys_.GetCurrentData(options);
  for (i32 i = 0; i < options.GetCount(); ++i) {
    const BVString key = options.GetKeyAt(i);
    if (key.Find("TR_") == 0) arguments.Add("-" + key.Mid(3) + "=" + options.GetValueAt(i));
  }
  if (!keys_.HasKey("TR_Optimization")) arguments.Add("-Optimization=None");
  if (!keys_.HasKey("TR_Compression")) arguments.Add("-Compression=ZIP");
  for (const char* argument : {"--KfpProfile=BVTR1.kfpx", "--Decalibrate=0", "--reduce"}) {
    arguments.Add(argument);
  }
  arguments.Add(info_.currentFiles.GetAt(0).GetPath());
  arguments.Add(reduced.GetPath());
  RunProgram(arguments, {"Exception:", "Error:", "PDF ENGINE ERROR:"});
  SetCurrentFile(reduced);
}

BVString Reduction::ChooseColorSpace() const {
  const BVString wanted = keys_.GetString("TR_ColorSpace");
  if (!wanted.IsEmpty() || !info_.sourceProfile.IsDefined()) return wanted;
  const u32 type = info_.sourceProfile.GetProfile()->GetColorSpace();
  if (type != kColorRGB && type != kColorGray) return wanted;
  if (info_.GetPDFInfo().GetInkColorSpace().GetChannelCount()) {
    AddReportWarning("RasterizeToRGBGray", job_.report);
  }
  return type == kColorRGB ? "RGB" : "GRAY";
}

// Of the pages that are converted. Those that were to leave the document have done so.
PDFPageRange Reduction::GetRange() const {
  const i32 option = keys_.GetInt("PageRangeOption");
  return option < PDFPageRange::kOnlyListed ? PDFPageRange(keys_.GetString("PageRange"), option)
                                            : PDFPageRange();
}

// Those that the range leaves in the document, once it has been prepared.
i32 Reduction::CountPages() const {
  const i32 pages = info_.GetPDFInfo().GetPages().GetCount();
  const i32 option = keys_.GetInt("PageRangeOption");
  if (option < PDFPageRange::kOnlyListed) return pages;
  i32 count = 0;
  PDFPageRange(keys_.GetString("PageRange"), option).GetSelectedPagesText(pages, &count);
  return count;
}

void Reduction::Rasterize() {
  enum Formats : i32 { kAsPDF = 0, kAsImages = 1 };
  SetStatus("Rasterizing...");
  const BVFileSpec image = job_.NewTemporaryFile("RASTERIZED", BVFileSpec::kTIFF);
  const BVString colorSpace = ChooseColorSpace();
  BVArray<BVString> arguments{"--RasterResolution=" +
                              keys_.GetString("TR_RasterResolution", "600")};
  if (!colorSpace.IsEmpty()) arguments.Add("--ColorSpace=" + colorSpace);
  arguments.Add("--SimulateOverprint=true");
  arguments.Add("--SimulationProfile=OUTPUTINTENT");
  arguments.Add("--Format=2");
  arguments.Add(BVString("--RasterSmooth=") +
                (keys_.GetBool("TR_RasterSmooth") ? "true" : "false"));
  arguments.Add("--Page=-1");
  arguments.Add("--saveasimage");
  arguments.Add(info_.currentFiles.GetAt(0).GetPath());
  arguments.Add(image.GetPath());
  const BVArray<BVFileSpec> images = NumberPageImages(image, CountPages());
  for (const BVFileSpec& page : images) info_.tempFiles.Add(page);
  RunProgram(arguments, {"Exception:", "Error:"});
  for (const BVFileSpec& page : images) {
    if (BVSystem::FileExists(page)) continue;
    BVRaise(BVError::FlatteningFailed, "TransparencyReduction", __LINE__, page.GetName().CStr());
  }

  const i32 format = keys_.GetInt("TR_RasterFormat");
  if (format == kAsPDF) {
    MakePDF(images, image);
  } else if (format == kAsImages && images.GetCount()) {
    AddNote("Rasterized (" + images[0].GetName() + (images.GetCount() > 1 ? ", ...)." : ")."));
    info_.isRasterized = true;
    info_.currentFiles = images;
    const PDFPageRange range = GetRange();
    bool isIgnored = false;
    for (i32 page = 1; images.GetCount() > 1 && page <= images.GetCount(); ++page) {
      isIgnored |= !range.Contains(page, images.GetCount());
    }
    if (!isIgnored) return;
    BVDataBase options;
    keys_.GetCurrentData(options);
    ReportWarning("PageRangeIgnored", &options, job_.report);
  }
}

// Puts the images of pages into a document, in place of what the pages draw.
class RasterPDF {
 public:
  explicit RasterPDF(const BVFileSpec& source) : document_(Open(source)) {
    info_.Analyze(document_);
  }

  void ReplacePages(const BVArray<BVFileSpec>& images, const PDFPageRange& range) {
    const BVArray<PDFObj> pages = GetPDFPages(document_.Get());
    for (i32 i = 0; i < pages.GetCount(); ++i) {
      if (range.Contains(i + 1, pages.GetCount())) ReplacePage(pages[i], images.GetAt(i));
    }
  }

  void SaveTo(const BVFileSpec& file) {
    document_->RemoveUnusedObjects(true);
    Save(*document_, file);
  }

 private:
  void ReplacePage(const PDFObj& page, const BVFileSpec& file) {
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    if (!image) BVRaise(BVError::PtrInvalid, "TransparencyReduction", __LINE__);
    BVPixMapTiff* const tiff = BVCast<BVPixMapTiff>(image.Get());
    if (tiff) tiff->SetKeepExtraChannels(true);
    image->Read(file);
    PDFImageOptions options;
    options.filter = PDFObj("FlateDecode"_pdf);
    if (BVColors::IsNColorType(image->GetColorType())) {
      options.colorSpace = GetColorSpace(image->GetChannelNames());
    }
    const PDFObj resources = PDFObj::NewDict(), objects = PDFObj::NewDict();
    objects.DictSet("Image"_pdf, WritePDFImage(*image, {}, document_.Get(), PDFObj(), options));
    resources.DictSet("XObject"_pdf, objects);
    page.DictSet("Resources"_pdf, resources);
    const PDFRect box = PDFRect(GetPDFPageAttribute(page, "MediaBox"_pdf));
    page.DictSet(
        "Contents"_pdf,
        NewPDFContentStream(
            document_.Get(),
            BVString::Format("q\n%.2f 0 0 %.2f %.2f %.2f cm\n/Image Do\nQ\n", box.GetWidth(),
                             box.GetHeight(), box.GetLeft(), box.GetBottom())));
  }

  // Inks look as the document says.
  PDFObj GetColorSpace(const BVInkColorSpace& inks) {
    for (i32 i = 0; i < inkSpaces_.GetCount(); ++i) {
      if (inkSpaces_[i].IsEqual(inks)) return colorSpaces_[i];
    }
    u32 type = 0;
    BVArray<BVVector> alternates, colors;
    for (i32 i = 0; i < inks.GetChannelCount(); ++i) {
      const BVString ink = inks.GetChannelName(i);
      const i32 process = BVInkColorSpace::MakeCMYK().FindChannel(ink);
      BVVector alternate = BVColors::GetCMYKWhite();
      if (process >= 0) {
        alternate[process] = 100;
      } else {
        alternate = info_.FindColorSpacesWithColorant(ink, type, PDFInfo::kAllSources, true);
      }
      if (!type || alternate.GetType() == kColorCMYK) type = alternate.GetType();
      const BVVector color =
          info_.FindColorSpacesWithColorant(ink, 0, PDFInfo::kColorantsOfDeviceN, false);
      alternates.Add(alternate);
      colors.Add(color.GetDim() ? color : alternate);
    }
    for (i32 i = 0; i < alternates.GetCount(); ++i) {
      alternates[i] = ConvertColor(type, alternates[i]);
    }
    const PDFObj space =
        CreatePDFSpotColorSpace(inks, alternates, document_.Get(), type, kTintAutomatic);
    if (inks.GetChannelCount() > 1) AddPDFDeviceNColorants(space, inks, colors);
    inkSpaces_.Add(inks);
    colorSpaces_.Add(space);
    return space;
  }

  BVPtr<PDFDoc> document_;
  PDFInfo info_;
  BVArray<BVInkColorSpace> inkSpaces_;
  BVArray<PDFObj> colorSpaces_;
};

void Reduction::MakePDF(const BVArray<BVFileSpec>& images, const BVFileSpec& image) {
  BVFileSpec file = image;
  file.SetFileKind(BVFileSpec::kPDF);
  RasterPDF document(info_.currentFiles.GetAt(0));
  document.ReplacePages(images, GetRange());
  document.SaveTo(file);
  AddNote("Rasterized (" + file.GetName() + ").");
  info_.isRasterized = true;
  SetCurrentFile(file);
}

}  // namespace

void ReduceTransparency(ProcessingInfo& info, const BVConfiguration& configuration,
                        BVProgress* progress) {
  Reduction(info, configuration, progress).Run();
}
