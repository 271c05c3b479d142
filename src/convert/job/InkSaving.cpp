// How much ink a conversion saves: amounts are counted in percent of coverage times square
// centimetres, for each channel over all pages.
#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/io/NewFile.h"
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "convert/job/DocumentSteps.h"
#include "convert/job/PDFRasterizer.h"
#include "convert/setup/AutoSetup.h"
#include "convert/setup/OptionValues.h"
#include "convert/setup/QuickSetupSettings.h"
#include "icc/profile/ProfileListMgr.h"
#include "image/codec/PixMapCodecs.h"
#include "pdf/document/InkAmounts.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/object/Doc.h"
#include "spot/SpotColorRule.h"

namespace {

constexpr char kNormalize[] = "NormalizeForInkSaveCalculation";
constexpr double kDefaultResolution = 72;

// Inks that became others cannot be compared.
bool HasConvertedSpotColors(const BVReport& report) {
  for (i32 i = 0; i < report.GetListCount("SpotColorProcessed"); ++i) {
    const BVDataBase* const record = report.GetListRecord("SpotColorProcessed", i);
    if (!record) continue;
    BVSpotColorRule rule;
    rule.ReadFromDataBase(*record);
    switch (rule.conversion) {
      case BVSpotColorRule::kPreserved:
      case BVSpotColorRule::kRemoved:
      case BVSpotColorRule::kTooFarOff:
        continue;
      default:
        return true;
    }
  }
  return false;
}

void AddImage(const BVPixMap& image, BVInkAmountCalculator& calculator) {
  const auto inches = [](i32 pixels, double resolution) {
    return pixels / (resolution > 0 ? resolution : kDefaultResolution);
  };
  calculator.BeginImage(inches(image.GetWidth(), image.GetResolutionX()),
                        inches(image.GetHeight(), image.GetResolutionY()),
                        static_cast<u32>(image.GetChannelCount()));
  for (i32 row = 0; row < image.GetHeight(); ++row) {
    const u8* const samples = image.GetRow(row);
    if (image.GetDataType() == BVPixMap::k16Bits) {
      calculator.AddPixels16(reinterpret_cast<const u16*>(samples), image.GetWidth());
    } else {
      calculator.AddPixels8(samples, image.GetWidth());
    }
    image.UnlockData();
  }
  calculator.EndImage();
}

void AddPages(const BVFileSpec& file, const BVDataBase& options, BVProgress* progress,
              BVInkAmountCalculator& calculator) {
  const auto rasterizer = NewPDFRasterizer();
  rasterizer->Open(file);
  const double resolution = options.GetInt("InkAmountDPI", 144);
  for (i32 page = 1; page <= rasterizer->GetPageCount(); ++page) {
    const BVPtr<BVPixMap> image = rasterizer->RasterizePage(
        page, resolution, kColorCMYK, options.GetString("InkAmountSmooth").ToBool(), progress);
    image->SetResolutionX(resolution);
    image->SetResolutionY(resolution);
    AddImage(*image, calculator);
  }
}

// Brings everything in the file into the colour space of the document.
void Normalize(ProcessingInfo& info, const BVFileSpec& file, const BVFileSpec& normalized,
               const BVDataBase& options, BVProgress* progress) {
  BVDataBase choices;
  choices.SetString("QS0DocumentColorSpaceProfile", options.GetString("DocumentColorSpace"));
  BVQuickSetupSettings settings;
  settings.ReadFromDataBase(choices);
  BVConfiguration configuration;
  configuration.SelectPreset(kNormalize);
  BVArray<BVString> messages;
  AutoSetup(settings, configuration, messages, nullptr);
  configuration.SetString("Name", kNormalize);
  configuration.SetString("IgnorePDFRenderingIntents",
                          options.GetString("IgnorePDFRenderingIntents"));
  configuration.SetString("PDFPasswords", options.GetString("PDFPasswords"));
  configuration.ResolveProfileReferences();
  BVDataBase keys;
  configuration.GetCurrentData(keys);

  ConversionJob step = info.job.MakeStep(file, normalized);
  step.progress = progress;
  step.log = nullptr;
  step.report = nullptr;
  ConvertDocument(step, keys, Nesting::kInkAmounts);
}

// The program that draws pages knows no passwords.
void RemoveEncryption(const BVFileSpec& file, const BVString& passwords) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->SetPasswords(passwords);
  document->Open(BVNew<BVFile>(file, BVFile::kRead));
  BVNewFile output(file);
  document->Save(&output, PDFDoc::kKeepChangedMarks, true);
  output.Complete();
}

BVVector CalcFileInkAmounts(ProcessingInfo& info, const BVFileSpec& file, const BVDataBase& options,
                            BVProgress* progress) {
  const BVFileSpec normalized = info.job.NewTemporaryFile("CALCINKAMOUNT", file.GetFileKind());
  info.tempFiles.Add(normalized);
  Normalize(info, file, normalized, options, progress);
  BVInkAmountCalculator calculator;
  if (normalized.DetectFileKind() == BVFileSpec::kPDF) {
    if (!info.pdfPasswords.IsEmpty()) RemoveEncryption(normalized, info.pdfPasswords);
    AddPages(normalized, options, progress, calculator);
  } else {
    const BVPtr<BVPixMap> image = NewPixMapForFile(normalized);
    if (!image) BVRaise(BVError::FormatErr, "InkSaving", __LINE__, file.GetName().CStr());
    image->Read(normalized);
    AddImage(*image, calculator);
  }
  return calculator.GetInkAmounts();
}

double Sum(const BVVector& amounts) {
  double sum = 0;
  for (i32 i = 0; i < amounts.GetDim(); ++i) sum += amounts[i];
  return sum;
}

void ReportChannels(const BVVector& before, const BVVector& after, BVReport& report) {
  if (before.GetDim() < 4 || before.GetDim() != after.GetDim()) return;
  for (i32 i = 0; i < before.GetDim(); ++i) {
    BVDataBase record;
    record.SetString("Channel", i < 4 ? BVColors::GetChannelName(kColorCMYK, i, BVColors::kLongName)
                                      : BVString::Format("Channel%d", i + 1));
    record.SetDouble("InkAmountBefore", before[i]);
    record.SetDouble("InkAmountAfter", after[i]);
    report.AddRecordToList("InkInfo", record);
  }
}

}  // namespace

void CalcInkSaving(ProcessingInfo& info, const BVDataBase& options, BVProgress* progress) {
  if (!info.job.report) return;
  BVReport& report = *info.job.report;
  if (HasConvertedSpotColors(report)) {
    return report.SetValue("Ink saving", "InkSaveNotCalculatedSpotColors");
  }
  const BVTimingStack timing("Ink saving");
  BVFilterProgress cancelOnly(progress);
  cancelOnly.SetBlockProgress(true);
  cancelOnly.SetBlockStatusText(true);
  cancelOnly.SetReportBlocked(true);
  BVVector before = info.inkBefore, after = info.inkAfter;
  if (progress && (!before.GetDim() || !after.GetDim())) {
    progress->SetStatusText("calculating ink save");
  }
  if (!before.GetDim()) before = CalcFileInkAmounts(info, info.job.input, options, &cancelOnly);
  if (!after.GetDim()) {
    for (const BVFileSpec& file : info.currentFiles) {
      const BVVector amounts = CalcFileInkAmounts(info, file, options, &cancelOnly);
      after = !after.GetDim() ? amounts : after + amounts;
    }
  }
  const double sumBefore = Sum(before), sumAfter = Sum(after);
  report.SetValue("Ink amount (before)", BVString::Format("%.0f", sumBefore));
  report.SetValue("Ink amount (after)", BVString::Format("%.0f", sumAfter));
  if (sumBefore > 0) {
    report.SetValue("Ink saving",
                    BVString::Format("%.1f%%", (sumBefore - sumAfter) * 100 / sumBefore));
  }
  ReportChannels(before, after, report);
}

void VerifyOutput(ProcessingInfo& info, const BVDataBase& options) {
  const auto isOn = [&options](const char* key) { return options.GetString(key).ToBool(); };
  const BVString profile =
      isOn("EmbedDstProfile") ? options.GetString(GetEmbeddedProfileKey(options)) : BVString();
  BVDataBase expected, differences;
  expected.SetString("EmbeddedProfile", profile);
  expected.SetString("OutputIntent", profile);
  VerifyOutputProfiles(info.job.GetOutput(), expected, differences, info.pdfPasswords);
  for (i32 i = 0; info.job.report && i < differences.GetCount(); ++i) {
    info.job.report->AddToList(
        "Warning", "Verify " + differences.GetKeyAt(i) + " - " + differences.GetValueAt(i));
  }
}
