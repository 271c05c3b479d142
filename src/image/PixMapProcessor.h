// What a conversion does to images once their colours are right: it makes those smaller that have
// more pixels than anybody can see, and sharpens them. One processor serves the images of a job,
// one after the other.
#pragma once

#include "base/core/Templates.h"

class BVDataBase;
class BVPixMap;
class BVPresetCategory;
class BVProgress;
class BVReport;
class BVStream;

struct BVImageSize {
  i32 width, height;                // in pixels
  double resolutionX, resolutionY;  // per inch
};

class BVPixMapProcessor : public BVObject {
 public:
  // Whether such an image is to be processed. `colorType` is that of the document's image, before
  // the conversion.
  virtual bool Check(const BVImageSize& size, u32 colorType) const = 0;
  // Does it, and counts the image in the report. `number` is for the log.
  virtual void Process(BVPixMap& image, u32 colorType, i32 number, BVProgress* progress) = 0;
};

// By the options of the job: "RescaleActive" and its like, and a preset for sharpening, whose
// settings the options get. Null when there is nothing to do. Log and report may be null.
BVPtr<BVPixMapProcessor> NewPixMapProcessor(const BVPresetCategory& sharpenPresets,
                                            BVDataBase& options, u32 fileKind, BVStream* log,
                                            BVReport* report);
