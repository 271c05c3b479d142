// Puts the patches of a colour set in another order. A sort object serves one operation: make it,
// call Reorder, drop it. It sorts positions; the matrices and the rows of texts, which belong to
// the caller, are written once at the end.
//
// Printed charts are matched by their order, ties included: sorts and shuffles must always give the
// same one for the same input.
#pragma once

#include "base/core/Random.h"
#include "base/core/Sort.h"
#include "chart/model/ColorSet.h"

class BVSortColors : public BVSortClass {
 public:
  // The companion may be null or the same matrix; one with another number of patches stays as it
  // is. The rows may be null.
  BVSortColors(BVMatrix* data, BVMatrix* companion, BVSampleTable* rows)
      : data_(data), companion_(companion), rows_(rows) {}

  i32 GetCount() const override { return data_->GetCols(); }
  void Swap(i32 a, i32 b) override;
  virtual void Reorder(bool reverse);
  virtual void ApplyOrder();

 protected:
  void ResetOrder();
  i32 GetPatch(i32 place) const { return order_.GetAt(place); }
  double GetValue(i32 patch, i32 channel) const { return data_->UncheckedGet(channel, patch); }

  BVMatrix* data_;
  BVMatrix* companion_;
  BVSampleTable* rows_;
  BVArray<i32> order_;  // which patch goes to each place
};

class BVSortColorsByChannel : public BVSortColors {
 public:
  enum Mode : i32 {
    // 0 and above: that channel alone
    kFirstChannelFirst = -1,
    kLastChannelFirst = -2,
    kByLastInk = -3,
    kByInkCount = -4,
  };
  BVSortColorsByChannel(BVMatrix* data, BVMatrix* companion, BVSampleTable* rows, i32 mode)
      : BVSortColors(data, companion, rows), mode_(mode) {}
  i32 Compare(i32 a, i32 b) const override;

 private:
  i32 mode_;
};

// The farthest from the middle of the colour space first.
class BVSortColorsByPriority : public BVSortColors {
 public:
  BVSortColorsByPriority(BVMatrix* data, BVMatrix* companion, BVSampleTable* rows);
  void Reorder(bool reverse) override;
  i32 Compare(i32 a, i32 b) const override;

 protected:
  BVVector minColor_, maxColor_, midColor_;
};

// Faces, edges and corners of the colour space first.
class BVSortForOptimization : public BVSortColorsByPriority {
 public:
  using BVSortColorsByPriority::BVSortColorsByPriority;
  i32 Compare(i32 a, i32 b) const override;
};

// The nearest to a colour first.
class BVSortColorsByDistance : public BVSortColors {
 public:
  BVSortColorsByDistance(BVMatrix* data, BVMatrix* companion, const BVVector& reference)
      : BVSortColors(data, companion, nullptr), reference_(reference) {}
  i32 Compare(i32 a, i32 b) const override;

 private:
  BVVector reference_;
};

class BVRandomizeColors : public BVSortColors {
 public:
  static constexpr i32 kFromClock = 0;
  BVRandomizeColors(BVMatrix* data, BVMatrix* companion, BVSampleTable* rows, i32 seed);
  i32 Compare(i32 a, i32 b) const override { return 0; }
  void Reorder(bool reverse) override;
  virtual void Shuffle();

 protected:
  BVRandom random_;
};

// Arranges the patches in strips so that neighbours differ as much as possible, which instruments
// need to tell where a patch ends.
class BVGenerateStrips : public BVRandomizeColors {
 public:
  BVGenerateStrips(BVMatrix* data, BVMatrix* companion, BVSampleTable* rows, i32 stripLength,
                   i32 seed)
      : BVRandomizeColors(data, companion, rows, seed), stripLength_(stripLength) {}
  void Shuffle() override;

 private:
  i32 stripLength_;
};

// Modes of SortColorSet. The first eight arrange a sheet with rows of `width` patches; places that
// no patch reaches are 0.
enum BVChartOrder : i32 {
  kOrderAsIs = 0,
  kOrderReverse = 1,
  kOrderTranspose = 2,
  kOrderTurnRight = 3,
  kOrderTurnAround = 4,
  kOrderTurnLeft = 5,
  kOrderMirrorRows = 6,
  kOrderReverseRows = 7,
  kOrderByFirstChannel = 8,
  kOrderByLastChannel = 9,
  kOrderRandom = 10,
  kOrderRandomStrips = 11,
  kOrderWithoutDuplicates = 12,
  kOrderByLastInk = 13,
  kOrderByInkCount = 14,
  kOrderForOptimization = 15,
  kOrderByPriority = 16,
  kOrderFixedRandom = 17,
  kOrderFixedStrips = 18,
};
// `width` becomes that of the result; 0 chooses one, and a negative one means that the sheet is
// read along its other side. The rows of texts are changed in place. An unknown mode is error 1.
BVMatrix SortColorSet(const BVMatrix& data, i32& width, i32 mode, BVSampleTable* rows);
// Copies a row of texts; one beyond the end of the source is empty.
void MovePatchRow(const BVSampleTable& source, BVSampleTable* destination, i32 from, i32 to);
