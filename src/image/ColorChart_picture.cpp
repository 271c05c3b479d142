// Charts as images, with one pixel for each patch.
#include <algorithm>

#include "chart/format/FormatRegistry.h"
#include "chart/model/ColorChart.h"
#include "image/codec/PixMapCodecs.h"
#include "image/PixMapTools.h"

namespace {

void SaveChartAsImage(const BVColorChart& chart, const BVFileSpec& file) {
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  if (!image) {
    BVRaise(BVError::PtrInvalid, "BVColorChart", __LINE__, "No codec for images of this kind");
  }
  const BVMatrix colors = chart.GetData(0);
  const i32 count = colors.GetCols();
  // A positive layout is a number of lines, a negative one the patches in each of them.
  const i32 layout = std::clamp(BVColorChart::LayoutForPatchCount(count), -count, count);
  const i32 patchesPerLine = layout == 0  ? count
                             : layout > 0 ? (count - 1 + layout) / layout
                                          : -layout;
  FillPatchImage(*image, colors, patchesPerLine);
  image->Write(file);
}

// Those without a codec as well: else they would become text files with such a name.
const ChartFormat kPictures({BVFileSpec::kTIFF, BVFileSpec::kJPEG, BVFileSpec::kPhotoshop,
                             BVFileSpec::kJPEG2000, BVFileSpec::kPPM, BVFileSpec::kPNG,
                             BVFileSpec::kGIF, BVFileSpec::kTarga, BVFileSpec::kPICT,
                             BVFileSpec::kScitexCT},
                            nullptr, SaveChartAsImage);

}  // namespace
