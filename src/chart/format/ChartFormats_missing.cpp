// Formats that are not built yet. Whoever builds one takes it out of here.
#include "base/core/Error.h"
#include "chart/format/ChartFormats.h"

void SaveChartAsImage(const BVColorChart&, const BVFileSpec&) {
  BVRaise(BVError::UndefProc, "ChartFormats", __LINE__,
          "Pictures of charts are not available in this build");
}
