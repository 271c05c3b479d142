// How much ink a conversion saves: amounts are counted in percent of coverage times square
// centimetres, for each channel over all pages.
#include <cmath>

#include "base/core/AskHost.h"
#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "convert/job/DocumentSteps.h"
#include "convert/job/NestedConversion.h"
#include "convert/job/PDFRasterizer.h"
#include "convert/setup/AutoSetup.h"
#include "convert/setup/QuickSetupSettings.h"
#include "icc/profile/ProfileListMgr.h"
#include "image/codec/PixMapCodecs.h"
#include "pdf/document/InkAmounts.h"
#include "pdf/document/OutputIntents.h"
#include "spot/SpotColorRule.h"

namespace {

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
    if (row % 64 == 0) AskHost();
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

BVVector CalcPageInkAmounts(const BVFileSpec& file, const ProcessingInfo& info,
                            const ConversionSettings& settings, BVProgress* progress) {
  BVInkAmountCalculator calculator;
  const auto rasterizer = NewPDFRasterizer();
  rasterizer->Open(file);
  const i32 wanted = settings.InkAmountDPI;
  const double resolution = wanted < 1 ? key::InkAmountDPI.defaultValue : wanted;
  for (i32 page = 1; page <= rasterizer->GetPageCount(); ++page) {
    const BVPtr<BVPixMap> image =
        rasterizer->RasterizePage(page, resolution, kColorCMYK, settings.InkAmountSmooth, progress);
    image->SetResolutionX(resolution);
    image->SetResolutionY(resolution);
    BVInkAmountCalculator all;
    AddImage(*image, all);
    calculator.AddInkAmounts(SelectCountedInks(all.GetInkAmounts(), *image, info));
  }
  return calculator.GetInkAmounts();
}

// The press whose inks a file takes. Where the document has none, its colours are compared as the
// press of the result prints them.
BVString ChoosePress(const ConversionSettings& settings, bool isResult) {
  const BVString &document = settings.DocumentColorSpace, &result = settings.DstProfile;
  if (result.IsEmpty()) return document;
  if (isResult) return result;
  BVProfileSpec press = MakeProfileSpec(document);
  const bool hasInks =
      press.IsDefined() && BVColors::IsInkType(press.GetProfile()->GetColorSpace());
  return hasInks ? document : result;
}

// A copy with everything in the colour space of that press.
BVFileSpec Normalize(ProcessingInfo& info, const BVFileSpec& file, Extent extent,
                     const ConversionSettings& settings, const BVString& press,
                     BVProgress* progress) {
  BVDataBase choices;
  choices.SetString("QS0DocumentColorSpaceProfile", press);
  BVQuickSetupSettings setup;
  setup.ReadFromDataBase(choices);
  BVConfiguration configuration;
  configuration.SelectPreset("normalize");
  BVArray<BVString> messages;
  AutoSetup(setup, configuration, messages, nullptr);
  configuration.SetString(key::IgnorePDFRenderingIntents,
                          settings.texts.GetString(key::IgnorePDFRenderingIntents));
  configuration.ResolveProfileReferences();
  BVDataBase keys;
  configuration.GetCurrentData(keys);
  const BVDataBase own = MakeNestedSettings(info, Nesting::kInkAmounts, extent);
  keys.Merge(&own);
  return RunNestedConversion(info, Nesting::kInkAmounts, file, keys, progress, nullptr);
}

// Nothing for a picture that no press has separated.
BVVector CalcImageInkAmounts(const BVFileSpec& file, const ProcessingInfo& info,
                             BVProgress* progress) {
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  if (!image) BVRaise(BVError::FormatErr, "InkSaving", __LINE__, file.GetName().CStr());
  image->Read(file, progress);
  if (!BVColors::IsInkType(image->GetColorType())) return BVVector();
  BVInkAmountCalculator calculator;
  AddImage(*image, calculator);
  return SelectCountedInks(calculator.GetInkAmounts(), *image, info);
}

// A picture that was converted has all its colours in the inks of the press.
BVVector CalcFileInkAmounts(ProcessingInfo& info, const BVFileSpec& file, Extent extent,
                            const ConversionSettings& settings, BVProgress* progress) {
  const bool isResult = extent == Extent::kAll, isPDF = file.DetectFileKind() == BVFileSpec::kPDF;
  if (isResult && !isPDF) return CalcImageInkAmounts(file, info, progress);
  const BVString press = ChoosePress(settings, isResult);
  const BVFileSpec normalized = Normalize(info, file, extent, settings, press, progress);
  return isPDF ? CalcPageInkAmounts(normalized, info, settings, progress)
               : CalcImageInkAmounts(normalized, info, progress);
}

double Sum(const BVVector& amounts) {
  double sum = 0;
  for (i32 i = 0; i < amounts.GetDim(); ++i) sum += amounts[i];
  return sum;
}

void ReportChannels(const BVVector& before, const BVVector& after, const BVInkColorSpace& inks,
                    BVReport& report) {
  for (i32 i = 0; i < after.GetDim(); ++i) {
    BVDataBase record;
    record.SetString("Channel", i < 4 ? BVColors::GetChannelName(kColorCMYK, i, BVColors::kLongName)
                                      : BVString::Format("Channel%d", i + 1));
    record.SetString("Ink", inks.GetChannelName(i));
    if (before.GetDim()) record.SetDouble("InkAmountBefore", before[i]);
    record.SetDouble("InkAmountAfter", after[i]);
    report.AddRecordToList("InkInfo", record);
  }
}

void ReportSaving(ProcessingInfo& info, const ConversionSettings& settings, BVProgress* progress,
                  BVReport& report) {
  BVVector before = info.inkBefore, after = info.inkAfter;
  if (!after.GetDim()) {
    for (const BVFileSpec& file : info.currentFiles) {
      const BVVector amounts = CalcFileInkAmounts(info, file, Extent::kAll, settings, progress);
      after = !after.GetDim() ? amounts : after + amounts;
    }
  }
  if (!before.GetDim()) {
    before = info.hasNewColors
                 ? CalcFileInkAmounts(info, info.job.input, Extent::kRemaining, settings, progress)
                 : after;
  }
  const double sumBefore = Sum(before), sumAfter = Sum(after);
  if (before.GetDim()) {
    report.SetValue("Ink amount (before)", BVString::Format("%.0f", sumBefore));
  }
  report.SetValue("Ink amount (after)", BVString::Format("%.0f", sumAfter));
  if (sumBefore > 0) {
    const double saved = std::round((sumBefore - sumAfter) * 1000 / sumBefore) / 10;
    report.SetValue("Ink saving", BVString::Format("%.1f%%", saved + 0.0));  // never "-0.0"
  }
  ReportChannels(before, after, info.countedInks, report);
}

}  // namespace

BVVector SelectCountedInks(const BVVector& amounts, const BVPixMap& image,
                           const ProcessingInfo& info) {
  const u32 type = image.GetColorType();
  const BVInkColorSpace inks =
      BVColors::IsNColorType(type) ? image.GetChannelNames() : BVInkColorSpace::MakeForType(type);
  return SelectInkAmounts(amounts, inks, info.countedInks);
}

void CalcInkSaving(ProcessingInfo& info, const ConversionSettings& settings, BVProgress* progress) {
  if (!info.job.report) return;
  BVReport& report = *info.job.report;
  if (HasConvertedSpotColors(report)) {
    return report.SetValue("Ink saving", "InkSaveNotCalculatedSpotColors");
  }
  const BVTimingStack timing("Ink saving");
  if (progress && (!info.inkBefore.GetDim() || !info.inkAfter.GetDim())) {
    progress->SetStatusText("calculating ink save");
  }
  BVFilterProgress onlyAsks(progress);
  onlyAsks.SetBlockProgress(true);
  onlyAsks.SetBlockStatusText(true);
  onlyAsks.SetReportBlocked(true);
  try {
    ReportSaving(info, settings, &onlyAsks, report);
  } catch (const BVError& error) {
    onlyAsks.SetProgress(-1);  // a job that was stopped says so again
    if (error.GetCode() == BVError::MemFullErr) throw;
    // The document is converted, and worth more than this line about it.
    report.AddToList("Warning", BVString("The ink saving was not calculated: ") + error.GetText());
  }
}

void VerifyOutput(ProcessingInfo& info, const ConversionSettings& settings) {
  const BVString profile = settings.EmbedDstProfile ? settings.GetEmbeddedProfile() : BVString();
  BVDataBase expected, differences;
  expected.SetString("EmbeddedProfile", profile);
  expected.SetString("OutputIntent", profile);
  VerifyOutputProfiles(info.job.GetOutput(), expected, differences, info.pdfPasswords);
  for (i32 i = 0; info.job.report && i < differences.GetCount(); ++i) {
    info.job.report->AddToList(
        "Warning", "Verify " + differences.GetKeyAt(i) + " - " + differences.GetValueAt(i));
  }
}
