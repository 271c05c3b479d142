/*
 * Fits a least-squares polynomial for each destination channel and evaluates them side by side.
 * RGB on either side is handled as CMY, both in Fit and in Apply, and the result is converted
 * back. Fit has to come first, as it sets the types and the functions that Apply reads.
 */
#include "device/model/DeviceFuncTrafo.h"

#include "base/core/Progress.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// With a factor channel the function is 0 wherever that ink is.
class DeviceFuncTerms : public BVPolynomSrc2ParamTrafo {
 public:
  DeviceFuncTerms(i32 order, i32 factorChannel)
      : BVPolynomSrc2ParamTrafo(order), factorChannel_(factorChannel) {}
  BVVector Apply(const BVVector& in) override {
    const BVVector terms = BVPolynomSrc2ParamTrafo::Apply(in);
    // Multiplying every term, the constant one included, makes the sum vanish at 0 of that ink
    // whatever the coefficients are.
    return factorChannel_ < 0 ? terms : terms * in[factorChannel_];
  }

 private:
  const i32 factorChannel_;
};

}  // namespace

void BVDeviceFuncTrafo::Fit(const BVMatrix& srcData, const BVMatrix& dstData,
                            const BVMatrix& weights, BVProgress* progress) {
  srcType_ = srcData.GetType();
  dstType_ = dstData.GetType();
  const BVMatrix src = srcType_ == kColorRGB ? ConvertColors(kColorCMY, srcData) : srcData;
  const BVMatrix dst = dstType_ == kColorRGB ? ConvertColors(kColorCMY, dstData) : dstData;
  const BVVector lowest = BVColors::GetMinimumColor(src.GetType());
  const BVVector range = BVColors::GetMaximumColor(src.GetType()) - lowest;
  BVSubProgress part(progress, 0, 0);
  functions_.RemoveAll();
  for (i32 i = 0; i < dst.GetRows(); ++i) {
    part.StepTo((i + 1.0) / dst.GetRows());
    // This holds only when the destination has more channels. From CMY to CMYK the first three
    // outputs are 0 where the same input ink is 0, and black stays free; from CMYK to CMYK no
    // channel is bound.
    const bool hasOwnInk = i < 3 && i < src.GetRows() && src.GetRows() < dst.GetRows();
    BVPtr<BVMinSqrTrafo> function = BVNew<BVMinSqrTrafo>();
    function->SetParamTrafo(BVNew<DeviceFuncTerms>(order_, hasOwnInk ? i : -1));
    function->SetRange(lowest, range);
    function->Calc(src, dst.SubMatrix(i, 0, 1, dst.GetCols()), weights, &part);
    functions_.Add(function);
  }
}

BVVector BVDeviceFuncTrafo::Apply(const BVVector& in) {
  const BVVector color = srcType_ == kColorRGB ? ConvertColor(kColorCMY, in) : in;
  // The functions were fitted to CMY if the destination is RGB, so their values carry that type
  // until the last line.
  BVVector result(functions_.GetCount(), dstType_ == kColorRGB ? kColorCMY : dstType_);
  for (i32 i = 0; i < result.GetDim(); ++i) result[i] = functions_.GetAt(i)->Apply(color)[0];
  return dstType_ == kColorRGB ? ConvertColor(kColorRGB, result) : result;
}
