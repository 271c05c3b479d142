// Tone curves from measured patches.
#include "api/DataSet.h"
#include "api/Frame.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "device/gray/GrayBalance.h"

namespace {

constexpr const char* kSource = "Linearizations";

// Shared body of both gray balance exports, which differ only in Calculator. It needs a
// constructor taking the device matrix, the measured matrix and an int, and a Calc that fills the
// curves.
template <class Calculator>
i32 CalcGrayBalance(BVTrafoRef handle, u32 count, const BVVectorDataSet* device,
                    const BVVectorDataSet* measured) {
  return RunExport([&]() -> i32 {
    // GetTrafoAs gives null for a handle to another kind of transform, so such a handle ends as an
    // argument error, as does a set with fewer than two patches.
    const auto curves = GetTrafoAs<BVColorLinearization>(handle);
    if (!curves || !device || !measured || count < 2) return RecordArgument(kSource, __LINE__);
    // Both sets are read into matrices before Calc touches the curves, so a host callback that
    // fails leaves the old curves in place.
    Calculator(DataSetToMatrix(count, device), DataSetToMatrix(count, measured), 0).Calc(curves);
    return 0;
  });
}

}  // namespace

int32_t BVCalcLinearization(BVTrafoRef handle, uint32_t count, const BVVectorDataSet* device,
                            const BVVectorDataSet* measured, const double* inkLimits) {
  return RunExport([&]() -> i32 {
    const auto curves = GetTrafoAs<BVColorLinearization>(handle);
    if (!curves || !device || !measured || count < 2) return RecordArgument(kSource, __LINE__);
    const BVMatrix values = DataSetToMatrix(count, device),
                   colors = DataSetToMatrix(count, measured);
    // The type of the device set decides how many curves result. Calc moves the handle to it, for
    // example from the CMYK of a new linearization to gray.
    const u32 type = device->colorType;
    // An unknown type has to stop here, because the channel count and the default limits below are
    // looked up by type.
    if (!BVColors::IsKnownType(type)) BVRaise(BVError::WrongDataType, kSource, __LINE__);
    // The host passes one limit per device channel, so inkLimits must hold as many doubles as the
    // type has channels. Null means the full black of that type.
    const BVVector limits = inkLimits ? BVVector(BVColors::GetChannelCount(type), type, inkLimits)
                                      : BVColors::GetBlack(type);
    BVCalcInkLimitColorLinearization(values, colors, limits, 0).Calc(curves);
    return 0;
  });
}

int32_t BVCalcReferenceLinearization(BVTrafoRef handle, uint32_t count,
                                     const BVVectorDataSet* device, const BVVectorDataSet* measured,
                                     int32_t refCount, const BVVectorDataSet* refDevice,
                                     const BVVectorDataSet* refMeasured) {
  return RunExport([&]() -> i32 {
    const auto curves = GetTrafoAs<BVColorLinearization>(handle);
    if (!curves || !device || !measured || count < 2) return RecordArgument(kSource, __LINE__);
    // refCount is signed, unlike count, so this test turns away negative counts too. The reference
    // may have another number of patches than the chart.
    if (!refDevice || !refMeasured || refCount < 2) return RecordArgument(kSource, __LINE__);
    if (!BVColors::IsKnownType(device->colorType)) {
      BVRaise(BVError::WrongDataType, kSource, __LINE__);
    }
    BVCalcRefColorLinearization(DataSetToMatrix(count, device), DataSetToMatrix(count, measured),
                                DataSetToMatrix(refCount, refDevice),
                                DataSetToMatrix(refCount, refMeasured), 0)
        .Calc(curves);
    return 0;
  });
}

int32_t BVCalcGrayBalance(BVTrafoRef handle, uint32_t count, const BVVectorDataSet* device,
                          const BVVectorDataSet* measured) {
  return CalcGrayBalance<BVGrayBalance>(handle, count, device, measured);
}

int32_t BVAdjustGrayBalance(BVTrafoRef handle, uint32_t count, const BVVectorDataSet* device,
                            const BVVectorDataSet* measured) {
  return CalcGrayBalance<BVOptimizeGrayBalance>(handle, count, device, measured);
}

// Changes the curves in place, so they must have been calculated before. With both slopes at 1 a
// curve can only be the straight line, and 49 stays 49.
int32_t BVLimitSlope(BVTrafoRef handle, double minSlope, double maxSlope) {
  return RunExport([&]() -> i32 {
    const auto curves = GetTrafoAs<BVColorLinearization>(handle);
    if (!curves) return RecordArgument(kSource, __LINE__);
    LimitLinearizationSlope(curves, minSlope, maxSlope);
    return 0;
  });
}
