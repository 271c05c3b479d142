#include "image/PixMapProcessor.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "base/settings/ConfigurationKeys.h"
#include "base/settings/Preset.h"
#include "base/settings/Report.h"
#include "color/space/Colors.h"

void BVReportingPixMapProcessor::Log(const BVPixMap& image, i32 number) const {
  BVStream::Printf(log_, "%d: %s %dx%d\n", number,
                   BVColors::GetTypeName(image.GetColorType()).CStr(), image.GetWidth(),
                   image.GetHeight());
}

void BVReportingPixMapProcessor::Count(const char* key) const {
  if (report_) report_->IncrementValue(key);
}

bool BVRescalePixMapProcessor::Check(const Image& image, bool isPlanned) {
  const bool isNeeded = std::max(image.resolutionX, image.resolutionY) > settings_.threshold &&
                        image.srcType != 0 && !image.isLineArt;
  if (!isNeeded && !isPlanned) Count("NotRescaledImages");
  return isNeeded;
}

void BVRescalePixMapProcessor::Process(BVPixMap* image, i32 number, BVProgress* progress) {
  if (!image) return;
  Log(*image, number);
  if (std::max(image->GetResolutionX(), image->GetResolutionY()) <= settings_.threshold) {
    return Count("NotRescaledImages");
  }
  struct Side {
    i32 size;
    double resolution;
  };
  const auto scale = [this](i32 size, double resolution) -> Side {
    if (resolution <= settings_.target) return {size, resolution};
    const i32 scaled = static_cast<i32>(settings_.target / resolution * size + 0.5);
    if (scaled == 0) return {1, resolution / size};
    return {scaled, settings_.target};
  };
  const Side width = scale(image->GetWidth(), image->GetResolutionX());
  const Side height = scale(image->GetHeight(), image->GetResolutionY());
  image->Resample(width.size, height.size, settings_.mode, progress);
  image->SetResolutionX(width.resolution);
  image->SetResolutionY(height.resolution);
  Count("RescaledImages");
}

bool BVSharpenPixMapProcessor::Check(const Image& image, bool isPlanned) {
  const u32 type = image.srcType;
  const i32 color = type == kColorCMYK             ? i32{kCMYK}
                    : type == kColorRGB            ? i32{kRGB}
                    : type == kColorGray           ? i32{kGray}
                    : type == kColorLab            ? i32{kLab}
                    : BVColors::IsNColorType(type) ? i32{kNColor}
                                                   : 0;
  const bool isNeeded = (settings_.colors & color) != 0 && !image.isMask && !image.isLineArt &&
                        std::min(image.width, image.height) >= settings_.minimumSize;
  if (!isPlanned) Count(isNeeded ? "SharpenedImages" : "NotSharpenedImages");
  return isNeeded;
}

void BVSharpenPixMapProcessor::Process(BVPixMap* image, i32 number, BVProgress* progress) {
  if (!image) return;
  Log(*image, number);
  const double resolution = std::max(image->GetResolutionX(), image->GetResolutionY());
  const double unit = settings_.unit == kPoints        ? resolution / 72
                      : settings_.unit == kMillimeters ? resolution / 25.4
                                                       : 1;
  image->Sharpen(settings_.range * unit, settings_.amount, settings_.threshold / 255,
                 BVPixMap::kUnsharpMask, progress);
}

bool BVRescaleSharpenPixMapProcessor::Check(const Image& image, bool isPlanned) {
  // Both are asked, since both count.
  const bool rescales = rescale_ && rescale_->Check(image, isPlanned);
  const bool sharpens = sharpen_ && sharpen_->Check(image, isPlanned);
  if (!isPlanned) {
    rescales_ = rescales;
    sharpens_ = sharpens;
    isMask_ = image.isMask;
  }
  return rescales || sharpens;
}

void BVRescaleSharpenPixMapProcessor::Process(BVPixMap* image, i32 number, BVProgress* progress) {
  if (!image) return;
  const bool sharpens = sharpen_ && (sharpens_ || (rescales_ && sharpenAllScaled_ && !isMask_));
  BVSubProgress part(progress, 0, 1);
  if (rescales_) {
    if (sharpens) part.SetRange(0, 0.5);
    rescale_->Process(image, number, &part);
    part.SetRange(0.5, 1);
  }
  if (sharpens) sharpen_->Process(image, number, &part);
}

BVPtr<BVPixMapProcessor> NewPixMapProcessor(const BVPreset& sharpenPresets, BVDataBase& settings,
                                            u32 inputFileKind, BVStream* log, BVReport* report) {
  BVPtr<BVPixMapProcessor> rescale, sharpen;
  if (GetSetting(settings, key::RescaleActive)) {
    BVRescalePixMapProcessor::Settings wanted;
    const i32 target = GetSetting(settings, key::RescaleDPI);
    // Hosts store what is in an empty field.
    wanted.target = target < 1 ? key::RescaleDPI.defaultValue : target;
    wanted.threshold = GetSetting(settings, key::RescaleMinDPI);
    wanted.mode = GetSetting(settings, key::RescaleMode);
    rescale = BVNew<BVRescalePixMapProcessor>(wanted, log, report);
  }

  const BVString preset = GetSetting(settings, key::SharpenPreset);
  const i32 position = preset == "Custom" ? -1 : sharpenPresets.FindPreset(preset);
  if (position >= 0) {
    BVDataBase values;
    sharpenPresets.GetPresetData(position, values);
    values.Remove(key::Name);
    settings.Merge(&values);
  }
  const bool sharpenAllScaled = GetSetting(settings, key::SharpenAllScaledImages);
  const i32 colors = GetSetting(settings, key::SharpenActive);
  if (colors != 0 || (rescale && sharpenAllScaled)) {
    BVSharpenPixMapProcessor::Settings wanted;
    wanted.colors = colors;
    if (inputFileKind == BVFileSpec::kPDF)
      wanted.minimumSize = GetSetting(settings, key::SharpenMinSize);
    wanted.range = GetSetting(settings, key::SharpenRange);
    wanted.unit = GetSetting(settings, key::SharpenRangeUnit);
    wanted.amount = GetSetting(settings, key::SharpenFactor) * 0.01;
    wanted.threshold = GetSetting(settings, key::SharpenThreshold);
    sharpen = BVNew<BVSharpenPixMapProcessor>(wanted, log, report);
  }
  if (!rescale && !sharpen) return nullptr;
  return BVNew<BVRescaleSharpenPixMapProcessor>(sharpenAllScaled, sharpen, rescale);
}
