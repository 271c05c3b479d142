#include "convert/job/ImageTrafo.h"

#include "base/core/Error.h"
#include "color/space/Colors.h"

namespace {

ImageTrafo MakeResult(const BVPtr<BVTrafo>& trafo, const BVColorSpaceRequest& request) {
  return {trafo, request.output, {}};
}

}  // namespace

ImageTrafo NewConversionTrafo(u32 use, u32 colorType, const BVInkColorSpace& inks,
                              const BVPtr<BVICCProfile>& embedded, const BVDataBase& options,
                              BVICCColorMatcher& matcher, BVReport* report, BVProgress* progress) {
  BVColorSpaceRequest request;
  request.use = use;
  request.type = colorType;
  request.blackPointCompensation = matcher.settings.blackPointCompensation;
  request.report = report;
  request.progress = progress;
  if (!BVColors::IsNColorType(colorType)) {
    request.embedded = embedded;
    return MakeResult(matcher.GetColorSpaceTrafo(request), request);
  }
  if (const BVPtr<BVTrafo> trafo = matcher.GetInkColorSpaceTrafo(inks, request)) {
    return MakeResult(trafo, request);
  }
  BVRaise(BVError::UndefProc, "ImageTrafo", __LINE__,
          "The conversion of spot colours in images is not available in this build");
}
