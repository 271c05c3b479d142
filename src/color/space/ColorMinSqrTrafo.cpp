#include "color/space/ColorMinSqrTrafo.h"

#include <algorithm>

#include "math/linear/Statistics.h"

// The first order that has more than one term for ten points, or too many for good.
i32 BVColorMinSqrTrafo::FindStartOrder(i32 channels, i32 points) const {
  constexpr i32 kMostTerms[] = {150, 5, 10, 60, 100};
  const i32 limit =
      std::min(kMostTerms[channels >= 1 && channels <= 4 ? channels : 0], points / 10);
  i32 order = 0;
  while (order < maxOrder_ && BVPolynomSrc2ParamTrafo::CountTerms(channels, order) <= limit) {
    ++order;
  }
  // With many channels that order may have more terms than there are points.
  while (order > 1 && BVPolynomSrc2ParamTrafo::CountTerms(channels, order) > points) --order;
  return order;
}

void BVColorMinSqrTrafo::Calc(const BVMatrix& src, const BVMatrix& dst, const BVMatrix& weights,
                              BVProgress* progress) {
  // Answers the mean error.
  const auto fit = [&](i32 order) {
    SetParamTrafo(BVNew<BVPolynomSrc2ParamTrafo>(order));
    BVMinSqrTrafo::Calc(src, dst, weights, progress);
    return ColumnDistances(ApplyMatrix(src), dst).GetMean();
  };
  const double linearError = fit(1);
  i32 order = FindStartOrder(src.GetRows(), src.GetCols());
  if (order <= 1) return;
  while (order > 1 && !(fit(order) < linearError)) --order;
  if (order == 1) fit(1);
}
