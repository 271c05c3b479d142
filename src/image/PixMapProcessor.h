// What a conversion does to images besides their colours: those with more pixels than anybody sees
// lose some, and chosen ones are sharpened. One processor serves all images of a job, one after the
// other, on the thread of that job.
#pragma once

#include "image/PixMap.h"

class BVPreset;
class BVReport;

class BVPixMapProcessor : public BVObject {
 public:
  BV_CLASS_NAME(BVPixMapProcessor, BVObject)

  // An image as it is going to be processed.
  struct Image {
    i32 width, height;                // in pixels
    double resolutionX, resolutionY;  // dots per inch
    u32 srcType, dstType;             // the colours it had, and those it has now
    i32 number = 0;                   // in its document
    bool isMask = false;              // which is never sharpened
    bool isLineArt = false;           // one bit a sample: sharp as it is, and only at its size
  };
  // Whether there is something to do. The answer is remembered for Process and counted in the
  // report; with `isPlanned` it is a question, and no more.
  virtual bool Check(const Image& image, bool isPlanned = false) = 0;
  // The number tells people which image it is. Null does nothing.
  virtual void Process(BVPixMap* image, i32 number, BVProgress* progress = nullptr) = 0;
};

// What both kinds of work have: somebody to tell about it. Both are lent, and may be null.
class BVReportingPixMapProcessor : public BVPixMapProcessor {
 protected:
  BVReportingPixMapProcessor(BVStream* log, BVReport* report) : log_(log), report_(report) {}

  void Log(const BVPixMap& image, i32 number) const;
  void Count(const char* key) const;

 private:
  BVStream* log_;
  BVReport* report_;
};

// Images above one resolution get another one.
class BVRescalePixMapProcessor : public BVReportingPixMapProcessor {
 public:
  BV_CLASS_NAME(BVRescalePixMapProcessor, BVPixMapProcessor)

  struct Settings {
    double target = 300, threshold = 450;  // dots per inch
    i32 mode = BVPixMap::kCubic;
  };
  BVRescalePixMapProcessor(const Settings& settings, BVStream* log, BVReport* report)
      : BVReportingPixMapProcessor(log, report), settings_(settings) {}

  bool Check(const Image& image, bool isPlanned = false) override;
  void Process(BVPixMap* image, i32 number, BVProgress* progress = nullptr) override;

 private:
  Settings settings_;
};

class BVSharpenPixMapProcessor : public BVReportingPixMapProcessor {
 public:
  BV_CLASS_NAME(BVSharpenPixMapProcessor, BVPixMapProcessor)

  enum Colors : i32 { kCMYK = 2, kRGB = 4, kGray = 8, kLab = 16, kNColor = 32 };
  enum Unit : i32 { kPixels = 0, kPoints = 1, kMillimeters = 2 };
  struct Settings {
    i32 colors = 0;       // a sum of Colors
    i32 minimumSize = 0;  // in pixels, of both sides
    double range = 5;
    i32 unit = kPixels;  // of the range
    double amount = 1;
    double threshold = 0;  // of 255
  };
  BVSharpenPixMapProcessor(const Settings& settings, BVStream* log, BVReport* report)
      : BVReportingPixMapProcessor(log, report), settings_(settings) {}

  bool Check(const Image& image, bool isPlanned = false) override;
  void Process(BVPixMap* image, i32 number, BVProgress* progress = nullptr) override;

 private:
  Settings settings_;
};

class BVRescaleSharpenPixMapProcessor : public BVPixMapProcessor {
 public:
  BV_CLASS_NAME(BVRescaleSharpenPixMapProcessor, BVPixMapProcessor)

  // Either may be null. With `sharpenAllScaled` an image that was rescaled is sharpened whatever
  // its colours.
  BVRescaleSharpenPixMapProcessor(bool sharpenAllScaled, const BVPtr<BVPixMapProcessor>& sharpen,
                                  const BVPtr<BVPixMapProcessor>& rescale)
      : sharpenAllScaled_(sharpenAllScaled), sharpen_(sharpen), rescale_(rescale) {}

  bool Check(const Image& image, bool isPlanned = false) override;
  void Process(BVPixMap* image, i32 number, BVProgress* progress = nullptr) override;

 private:
  bool sharpenAllScaled_;
  BVPtr<BVPixMapProcessor> sharpen_, rescale_;
  // Of the last Check, with its answers.
  bool rescales_ = false, sharpens_ = false, isMask_ = false;
};

// By the keys "Rescale..." and "Sharpen..." of a job's settings, or null when these want nothing. A
// preset for sharpening that they name is copied into them. Small images are left alone in PDF
// documents only, where they are parts of something else.
BVPtr<BVPixMapProcessor> NewPixMapProcessor(const BVPreset& sharpenPresets, BVDataBase& settings,
                                            u32 inputFileKind, BVStream* log, BVReport* report);
