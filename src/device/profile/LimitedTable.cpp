#include "device/profile/LimitedTable.h"

#include <algorithm>
#include <utility>

namespace {

class LimitedTable : public BVColorLutTrafo {
 public:
  LimitedTable(u32 srcType, BVPtr<BVTrafo> limit, double inkTotal, BVPtr<BVTrafo> toInks)
      : BVColorLutTrafo(srcType),
        limit_(std::move(limit)),
        toInks_(std::move(toInks)),
        inkTotal_(inkTotal) {}

  void SetGridValue(i32 point, const BVVector& value) override {
    if (!limit_ || value.GetDim() < 3) return BVColorLutTrafo::SetGridValue(point, value);
    // Less than nothing cannot be printed: it gives other inks no room.
    BVVector limited = value;
    for (i32 i = 0; i < value.GetDim(); ++i) limited[i] = std::clamp(value[i], 0.0, 100.0);
    limited = limit_->Apply(limited);
    // Between two points, what is above 100 in one of them gives more ink than both have.
    double room = std::max(inkTotal_ - ToInks(limited).GetSum(), 0.0);
    for (i32 i = 0; i < value.GetDim(); ++i) {
      if (value[i] < 0 && limited[i] <= 0.1) limited[i] = value[i];
      if (value[i] > 100 && limited[i] >= 99.9) {
        const double worth = GetInkOfLastTone(limited, i);
        const double more = std::min(value[i] - limited[i], room / worth);
        limited[i] += more;
        room -= more * worth;
      }
    }
    BVColorLutTrafo::SetGridValue(point, limited);
  }

 protected:
  BVPtr<BVTrafoLutTrafo> Copy() const override { return BVNew<LimitedTable>(*this); }
  void Restore(const BVTrafoLutTrafo& copy) override {
    *this = static_cast<const LimitedTable&>(copy);
  }

 private:
  BVVector ToInks(const BVVector& tones) const { return toInks_ ? toInks_->Apply(tones) : tones; }
  // For each percent: where half the ink prints nearly as all of it, the last tones take the most.
  double GetInkOfLastTone(BVVector tones, i32 ink) const {
    tones[ink] = 99;
    return std::max(100 - ToInks(tones)[ink], 1.0);
  }

  BVPtr<BVTrafo> limit_, toInks_;
  double inkTotal_;
};

}  // namespace

BVPtr<BVColorLutTrafo> NewLimitedTable(u32 srcType, BVPtr<BVTrafo> limit, double inkTotal,
                                       BVPtr<BVTrafo> toInks) {
  return BVNew<LimitedTable>(srcType, std::move(limit), inkTotal, std::move(toInks));
}
