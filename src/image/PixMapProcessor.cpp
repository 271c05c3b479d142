#include "image/PixMapProcessor.h"

#include <algorithm>
#include <optional>

#include "base/core/Progress.h"
#include "base/settings/PresetCategory.h"
#include "base/settings/Report.h"
#include "color/space/Colors.h"
#include "image/PixMap.h"

namespace {

BVImageSize GetSize(const BVPixMap& image) {
  return {image.GetWidth(), image.GetHeight(), image.GetResolutionX(), image.GetResolutionY()};
}

class Rescaling {
 public:
  explicit Rescaling(const BVDataBase& options)
      : target_(options.GetInt("RescaleDPI", 300)),
        threshold_(options.GetInt("RescaleMinDPI", 450)),
        mode_(options.GetInt("RescaleMode", BVPixMap::kCubic)) {}

  bool Accepts(const BVImageSize& size, u32 colorType) const {
    return colorType && std::max(size.resolutionX, size.resolutionY) > threshold_;
  }

  void Process(BVPixMap& image, BVProgress* progress) const {
    BVImageSize size = GetSize(image);
    Shrink(size.width, size.resolutionX);
    Shrink(size.height, size.resolutionY);
    image.Resample(size.width, size.height, mode_, progress);
    image.SetResolutionX(size.resolutionX);
    image.SetResolutionY(size.resolutionY);
  }

 private:
  void Shrink(i32& pixels, double& resolution) const {
    if (resolution <= target_) return;
    const i32 wanted = static_cast<i32>(target_ / resolution * pixels + 0.5);
    if (wanted == 0) return;  // one pixel is the least
    pixels = wanted;
    resolution = target_;
  }

  double target_, threshold_;
  i32 mode_;
};

class Sharpening {
 public:
  Sharpening(const BVDataBase& options, bool isPDF)
      : spaces_(options.GetInt("SharpenActive")),
        minSize_(isPDF ? options.GetInt("SharpenMinSize", 10) : 0),
        range_(options.GetDouble("SharpenRange", 5)),
        unit_(options.GetInt("SharpenRangeUnit")),
        amount_(options.GetDouble("SharpenFactor", 100) / 100),
        threshold_(options.GetDouble("SharpenThreshold") / 255) {}

  bool Accepts(const BVImageSize& size, u32 colorType) const {
    return (spaces_ & GetSpaceBit(colorType)) && std::min(size.width, size.height) >= minSize_;
  }

  void Process(BVPixMap& image, BVProgress* progress) const {
    const double resolution = std::max(image.GetResolutionX(), image.GetResolutionY());
    const double radius = unit_ == kPoints        ? range_ * resolution / 72
                          : unit_ == kMillimetres ? range_ * resolution / 25.4
                                                  : range_;
    image.Sharpen(radius, amount_, threshold_, BVPixMap::kUnsharpMask, progress);
  }

 private:
  enum Units : i32 { kPixels = 0, kPoints = 1, kMillimetres = 2 };

  static i32 GetSpaceBit(u32 colorType) {
    switch (colorType) {
      case kColorCMYK:
        return 2;
      case kColorRGB:
        return 4;
      case kColorGray:
        return 8;
      case kColorLab:
        return 16;
      default:
        return BVColors::IsNColorType(colorType) ? 32 : 0;
    }
  }

  i32 spaces_, minSize_;
  double range_;
  i32 unit_;
  double amount_, threshold_;
};

class Processor : public BVPixMapProcessor {
 public:
  Processor(const std::optional<Rescaling>& rescaling, const std::optional<Sharpening>& sharpening,
            bool sharpensAllRescaled, BVStream* log, BVReport* report)
      : rescaling_(rescaling),
        sharpening_(sharpening),
        sharpensAllRescaled_(sharpensAllRescaled),
        log_(log),
        report_(report) {}

  bool Check(const BVImageSize& size, u32 colorType) const override {
    return (rescaling_ && rescaling_->Accepts(size, colorType)) ||
           (sharpening_ && sharpening_->Accepts(size, colorType));
  }

  void Process(BVPixMap& image, u32 colorType, i32 number, BVProgress* progress) override {
    const BVImageSize size = GetSize(image);
    const bool rescales = rescaling_ && rescaling_->Accepts(size, colorType);
    const bool sharpens = sharpening_ && (sharpening_->Accepts(size, colorType) ||
                                          (rescales && sharpensAllRescaled_));
    if (rescaling_) Count(rescales, "RescaledImages", "NotRescaledImages");
    if (sharpening_) Count(sharpens, "SharpenedImages", "NotSharpenedImages");
    if (log_ && (rescales || sharpens)) {
      BVStream::Printf(log_, "%d: %s %dx%d\n", number,
                       BVColors::GetTypeName(image.GetColorType()).CStr(), size.width, size.height);
    }
    BVSubProgress part(progress, 0, rescales && sharpens ? 0.5 : 1);
    if (rescales) rescaling_->Process(image, &part);
    if (rescales && sharpens) part.SetRange(0.5, 1);
    if (sharpens) sharpening_->Process(image, &part);
  }

 private:
  void Count(bool isDone, const char* done, const char* notDone) {
    if (report_) report_->IncrementValue(isDone ? done : notDone);
  }

  std::optional<Rescaling> rescaling_;
  std::optional<Sharpening> sharpening_;
  bool sharpensAllRescaled_;
  BVStream* log_;
  BVReport* report_;
};

// The settings of a preset take the place of the job's own.
void ApplySharpenPreset(const BVPresetCategory& presets, BVDataBase& options) {
  const BVString name = options.GetString("SharpenPreset", "NoSharpen");
  const i32 found = name == "Custom" ? -1 : presets.FindPreset(name);
  if (found < 0) return;
  BVDataBase preset;
  presets.GetPresetData(found, preset);
  preset.Remove("Name");
  options.Merge(&preset);
}

}  // namespace

BVPtr<BVPixMapProcessor> NewPixMapProcessor(const BVPresetCategory& sharpenPresets,
                                            BVDataBase& options, u32 fileKind, BVStream* log,
                                            BVReport* report) {
  const auto isOn = [&](const char* key) { return options.GetString(key).ToBool(); };
  std::optional<Rescaling> rescaling;
  std::optional<Sharpening> sharpening;
  if (isOn("RescaleActive")) rescaling.emplace(options);
  ApplySharpenPreset(sharpenPresets, options);
  const bool sharpensAllRescaled = isOn("SharpenAllScaledImages");
  if (options.GetInt("SharpenActive") || (rescaling && sharpensAllRescaled)) {
    sharpening.emplace(options, fileKind == BVFileSpec::kPDF);
  }
  if (!rescaling && !sharpening) return nullptr;
  return BVNew<Processor>(rescaling, sharpening, sharpensAllRescaled, log, report);
}
