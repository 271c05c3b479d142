// The search for an order in which neighbours on the sheet differ: patches are exchanged as long as
// that makes them stand out more.
#include <algorithm>
#include <utility>
#include <vector>

#include "chart/model/SortColors.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/PointSet.h"

namespace {

struct Color {
  double r, g, b;
};

double GetSquaredDistance(const Color& x, const Color& y) {
  const double r = x.r - y.r, g = x.g - y.g, b = x.b - y.b;
  return r * r + g * g + b * b;
}

// The sheet as it stands: the colour at each place, and how much it differs from its neighbours.
// What is missing at the sides has the colour of the paper.
class Sheet {
 public:
  Sheet(const BVMatrix& rgb, BVArray<i32>& order, i32 stripLength)
      : order_(order.GetBuffer()),
        count_(order.GetCount()),
        length_(stripLength),
        fullStrips_(count_ / stripLength) {
    const auto getColor = [&](i32 i) { return Color{rgb.Get(0, i), rgb.Get(1, i), rgb.Get(2, i)}; };
    border_ = getColor(FindNearestColumn(rgb, BVColors::GetRGBWhite()));
    for (i32 i = 0; i < count_; ++i) colors_.push_back(getColor(order_[i]));
    for (i32 i = 0; i < count_; ++i) differences_.push_back(GetDifference(i, -1));
  }

  // Exchanges two patches if the one that stands out less does so more than before.
  void TrySwap(i32 a, i32 b) {
    if (a == b) return;
    const double before = std::min(At(differences_, a), At(differences_, b));
    std::swap(At(colors_, a), At(colors_, b));
    if (GetDifference(a, before) <= before || GetDifference(b, before) <= before) {
      std::swap(At(colors_, a), At(colors_, b));
      return;
    }
    std::swap(order_[a], order_[b]);
    for (const i32 place : {a, b}) {
      for (const i32 changed : {place, place - 1, place + 1, place - length_, place + length_}) {
        if (changed >= 0 && changed < count_)
          At(differences_, changed) = GetDifference(changed, -1);
      }
    }
  }

 private:
  template <class T>
  static T& At(std::vector<T>& values, i32 index) {
    return values[static_cast<u32>(index)];
  }

  // The squared distance to the nearest of the four neighbours. Once that is no more than `enough`
  // the rest are not looked at.
  double GetDifference(i32 place, double enough) {
    const Color& color = At(colors_, place);
    const i32 row = place / length_, col = place - row * length_;
    const auto getNeighbour = [&](bool isThere, i32 other) -> const Color& {
      return isThere ? At(colors_, other) : border_;
    };
    double nearest = GetSquaredDistance(color, getNeighbour(col > 0, place - 1));
    if (nearest <= enough) return nearest;
    const bool hasRight = col + 1 < length_ && place + 1 < count_;
    nearest = std::min(nearest, GetSquaredDistance(color, getNeighbour(hasRight, place + 1)));
    if (nearest <= enough) return nearest;
    nearest = std::min(nearest, GetSquaredDistance(color, getNeighbour(row > 0, place - length_)));
    if (nearest <= enough) return nearest;
    const bool hasBelow = row + 1 < fullStrips_ && count_ - place > length_;
    return std::min(nearest, GetSquaredDistance(color, getNeighbour(hasBelow, place + length_)));
  }

  i32* order_;
  const i32 count_, length_, fullStrips_;
  Color border_;
  std::vector<Color> colors_;
  std::vector<double> differences_;
};

}  // namespace

void BVGenerateStrips::Shuffle() {
  constexpr i32 kPasses = 10;
  const i32 count = order_.GetCount(), length = std::min(stripLength_, count);
  if (count < 1) return;
  if (length < 1) BVRaise(BVError::ArgErr, "BVGenerateStrips", __LINE__);
  const bool hasCompanion = companion_ && companion_->GetCols() == data_->GetCols();
  Sheet sheet(ConvertColors(kColorRGB, hasCompanion ? *companion_ : *data_), order_, length);
  for (i32 pass = 0; pass < kPasses; ++pass) {
    for (i32 i = 0; i < count; ++i) {
      sheet.TrySwap(i, random_.NextInt(0, count - 1));
      const i64 end = std::min<i64>(i64{i} + length, count);
      for (i32 k = i + 1; k < end; ++k) sheet.TrySwap(i, k);
      if (length == 1) continue;
      for (i64 k = i64{i} + length; k < count; k += length) sheet.TrySwap(i, static_cast<i32>(k));
    }
  }
}
