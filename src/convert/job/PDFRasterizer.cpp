#include "convert/job/PDFRasterizer.h"

#include "base/core/Error.h"
#include "base/io/File.h"
#include "base/io/NewFile.h"
#include "base/platform/ModuleMgr.h"
#include "base/settings/ConfigurationKeys.h"
#include "color/space/ChangeInkColorSpaceTrafo.h"
#include "color/space/Colors.h"
#include "convert/job/ImageChannels.h"
#include "convert/job/QRun.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/PixMapTiff.h"
#include "image/PixMapTools.h"
#include "pdf/document/Info.h"

namespace {

constexpr char kModule[] = "PDFRasterizerQRun";
constexpr i32 kBatchSize = 100, kTimeout = 1800;

// Starting the program takes longer than a page, so each run renders many of them.
class Rasterizer : public BVPDFRasterizer {
 public:
  void SetParameter(const BVString& name, const BVString& value) override {
    if (name == "qrun") program_ = value;
    if (name == key::PDFPasswords) passwords_ = value;
  }

  void Open(const BVFileSpec& file) override {
    file_ = file;
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->SetPasswords(passwords_);
    document->OpenForgiving(BVNew<BVFile>(file, BVFile::kRead));
    info_ = BVNew<PDFInfo>();
    info_->Analyze(document);
    if (!document->GetEncrypt().IsNull()) RemoveProtection(*document);
  }

  i32 GetPageCount() const override { return info_ ? info_->GetPages().GetCount() : 0; }

  BVPtr<BVPixMap> RasterizePage(i32 page, double resolution, u32 colorType, bool isSmooth,
                                BVProgress* progress) override {
    const Settings wanted{resolution, colorType, isSmooth};
    const bool isThere = page >= first_ && page < first_ + images_.GetFiles().GetCount();
    if (!isThere || wanted != settings_) RenderBatch(page, wanted, progress);
    return ReadImage(images_.GetFiles().GetAt(page - first_));
  }

 private:
  struct Settings {
    double resolution = 0;
    u32 colorType = 0;
    bool isSmooth = false;
    bool operator==(const Settings&) const = default;
  };

  // The program knows no passwords.
  void RemoveProtection(PDFDoc& document) {
    file_ = BVFileSpec::MakeTemporary("OPEN", BVFileSpec::kPDF);
    open_.Add(file_);
    BVNewFile output(file_);
    document.Save(&output, 0, true);
    output.Complete();
  }

  void RenderBatch(i32 page, const Settings& settings, BVProgress* progress) {
    images_.DeleteFiles();
    images_.GetFiles().RemoveAll();
    const i32 left = GetPageCount() - page + 1;
    if (page < 1 || left < 1) BVRaise(BVError::IndexError, kModule, __LINE__);
    const i32 count = left < kBatchSize ? left : kBatchSize;
    const BVFileSpec image = BVFileSpec::MakeTemporary("SCREENPREVIEW", BVFileSpec::kTIFF);
    const auto yesOrNo = [](bool is) { return BVString(is ? "true" : "false"); };
    BVArray<BVString> arguments{
        BVString::Format("--RasterResolution=%d", static_cast<i32>(settings.resolution + 0.5))};
    if (settings.colorType != kColorCMYK) {
      arguments.Add("--ColorSpace=" + BVColors::GetTypeName(settings.colorType));
    }
    if (settings.colorType != kColorRGB) arguments.Add("--SimulateOverprint=true");
    arguments.Add("--RasterSmooth=" + yesOrNo(settings.isSmooth));
    arguments.Add(BVString::Format("--Page=%d", page));
    arguments.Add(BVString::Format("--PageCount=%d", count));
    arguments.Add("--saveasimage");
    arguments.Add(file_.GetSystemPath());
    arguments.Add(image.GetSystemPath());
    for (const BVFileSpec& file : NumberPageImages(image, count)) images_.Add(file);
    first_ = page;
    settings_ = settings;
    RunQRun(arguments, kTimeout, progress, nullptr, program_);
  }

  BVPtr<BVPixMap> ReadImage(const BVFileSpec& file) const {
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    if (!image) BVRaise(BVError::PtrInvalid, kModule, __LINE__, file.GetName().CStr());
    BVPixMapTiff* const tiff = BVCast<BVPixMapTiff>(image.Get());
    if (tiff) tiff->SetKeepExtraChannels(true);
    image->Read(file);
    if (tiff) SetTiffChannelInfoFromDocument(BVDataBase(), *info_, nullptr, *tiff, nullptr);
    return image;
  }

  BVFileSpec file_;
  BVString program_, passwords_;
  BVPtr<PDFInfo> info_;
  BVFileRemover open_;    // what stands in for a protected document
  BVFileRemover images_;  // of the pages from `first_` on
  i32 first_ = 0;
  Settings settings_;
};

// The same picture with its channels in the order of the other one; null when they are others.
BVPtr<BVPixMap> MatchChannels(const BVPtr<BVPixMap>& image, const BVInkColorSpace& wanted) {
  const BVInkColorSpace names = image->GetChannelNames();
  if (names.IsEqual(wanted)) return image;
  if (!names.Contains(wanted) || !wanted.Contains(names)) return nullptr;
  const BVPtr<BVPixMap> sorted = BVNew<BVPixMap>();
  sorted->ApplyTrafo(*image, BVNew<BVChangeInkColorSpaceTrafo>(names, wanted).Get());
  return sorted;
}

bool IsSamePage(const BVPtr<BVPixMap>& a, const BVPtr<BVPixMap>& b) {
  if (a->GetWidth() != b->GetWidth() || a->GetHeight() != b->GetHeight() ||
      a->GetColorType() != b->GetColorType()) {
    return false;
  }
  const BVPtr<BVPixMap> sorted = MatchChannels(b, a->GetChannelNames());
  return sorted && BVComparePixMaps::Compare(*a, *sorted, 0, 0);
}

}  // namespace

void RegisterPDFRasterizerModule() {
  BVModuleMgr::RegisterInternalModule(
      [](void*) -> void* { return static_cast<BVPDFRasterizer*>(new Rasterizer); }, nullptr,
      kModule, "PDFRasterizer");
}

std::unique_ptr<BVPDFRasterizer> NewPDFRasterizer() {
  return std::unique_ptr<BVPDFRasterizer>(
      static_cast<BVPDFRasterizer*>(BVModuleMgr::Get().CreateObject(kModule)));
}

BVArray<BVFileSpec> NumberPageImages(const BVFileSpec& image, i32 count) {
  if (count == 1) return {image};
  BVArray<BVFileSpec> images;
  for (i32 i = 1; i <= count; ++i) {
    BVFileSpec numbered = image;
    numbered.SetBaseName(image.GetBaseName() + BVString::Format("_%d", i));
    images.Add(numbered);
  }
  return images;
}

bool ComparePDFRenderings(const BVFileSpec& a, const BVFileSpec& b, const BVString& passwords,
                          const BVString& program) {
  constexpr double kResolution = 72;
  const auto first = NewPDFRasterizer(), second = NewPDFRasterizer();
  for (const auto& [rasterizer, file] : {std::pair{first.get(), &a}, {second.get(), &b}}) {
    rasterizer->SetParameter("qrun", program);
    rasterizer->SetParameter(key::PDFPasswords, passwords);
    rasterizer->Open(*file);
  }
  if (first->GetPageCount() != second->GetPageCount()) return false;
  for (i32 page = 1; page <= first->GetPageCount(); ++page) {
    if (!IsSamePage(first->RasterizePage(page, kResolution, kColorCMYK, false, nullptr),
                    second->RasterizePage(page, kResolution, kColorCMYK, false, nullptr))) {
      return false;
    }
  }
  return true;
}
