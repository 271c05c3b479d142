// The transforms that chains are built of.
#include <random>

#include "base/core/Error_test.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "math/trafo/LimitTrafo.h"
#include "math/trafo/MatrixTrafo.h"
#include "math/trafo/MergeTrafo.h"
#include "math/trafo/RelativePositions.h"
#include "math/trafo/SetDimTypeTrafo.h"

namespace {

TEST(SmallTrafos, ChannelOrder) {
  BVChannelOrderTrafo order;
  const BVVector in = BVVector::Of(10, 20, 30);
  // An order that was never set is the identity.
  EXPECT_EQ(order.Apply(in), in);
  order.SetOrder("2 0 1");
  EXPECT_EQ(order.Apply(in), BVVector::Of(20, 30, 10));
  order.Invert();
  EXPECT_EQ(order.Apply(in), BVVector::Of(30, 10, 20));
  // Inverted, the first channel is read from channel 2, which a colour of two channels lacks.
  EXPECT_ERROR(BVError::IndexError, order.Apply(BVVector(2)));
  order.SetOrder("0 1 2");
  // Every channel stays in place, so trimming leaves nothing.
  EXPECT_EQ(order.GetChannelCount(), 0);
  order.SetChannel(0, 0);
  order.SetChannel(1, 3);
  // The order is now 0 3 2 3, and its largest target is 3.
  EXPECT_EQ(order.GetChannelCount(), 4);
  EXPECT_EQ(order.MapChannel(1), 3);
  // Channels beyond the order map to themselves.
  EXPECT_EQ(order.MapChannel(7), 7);
  EXPECT_ERROR(BVError::IndexError, order.SetChannel(-1, 0));
  EXPECT_ERROR(BVError::ArgErr, order.SetOrder("2000000000"));
  // The target is refused before the order grows towards it.
  EXPECT_ERROR(BVError::ArgErr, order.SetChannel(0, INT32_MAX));
}

TEST(SmallTrafos, LimitsReachAsFarAsTheyAreGiven) {
  BVLimitTrafo limit;
  const BVVector in = BVVector::Of(-1, 5, 9);
  EXPECT_EQ(limit.Apply(in), in);
  // The lower limits are 0 0 and the upper one is 1: the first channel is clipped on both sides,
  // the second only from below, the third not at all.
  limit.SetLimits(BVVector(2), BVVector::Of(1));
  EXPECT_EQ(limit.Apply(in), BVVector::Of(0, 5, 9));
}

TEST(SmallTrafos, Matrix) {
  BVMatrix matrix(3, 4, 8), colors(4, 100, 5);
  std::mt19937 random(1);
  // Entries lie between -2 and about 2.3, so both signs occur.
  for (i32 i = 0; i < 12; ++i) matrix.GetBuffer()[i] = random() * 1e-9 - 2;
  for (i32 i = 0; i < 400; ++i) colors.GetBuffer()[i] = random() * 1e-8;
  BVMatrixTrafo trafo(matrix, 5);
  EXPECT_EQ(trafo.GetSrcDim(), 4);
  EXPECT_EQ(trafo.GetDstDim(0), 3);
  const BVMatrix out = trafo.ApplyMatrix(colors);
  EXPECT_EQ(out.GetType(), 8u);
  for (i32 i = 0; i < 100; ++i) {
    // Converting many colours at once must not differ from converting them one by one.
    ASSERT_EQ(out.GetColumn(i), trafo.Apply(colors.GetColumn(i)));  // to the last bit
  }
  EXPECT_ERROR(BVError::DimMismatch, trafo.Apply(BVVector(3)));
  // A matrix without columns takes colours of any dimension.
  EXPECT_EQ(BVMatrixTrafo().Apply(BVVector::Of(1, 2)), BVVector::Of(1, 2));
}

TEST(SmallTrafos, Merge) {
  const BVPtr<BVTrafo> identity = BVNew<BVTrafo>(), cut = BVNew<BVSetDimTypeTrafo>(1, 0);
  const BVVector in(2, 6, 1, 2);
  // Only the weight of the transform that is there counts.
  EXPECT_EQ(BVMergeTrafo(identity.Get(), nullptr, false, 0.5, 0.5).Apply(in), 0.5 * in);
  EXPECT_EQ(BVMergeTrafo(nullptr, identity.Get(), false, 0.5, 3).Apply(in), 3 * in);
  EXPECT_EQ(BVMergeTrafo(nullptr, nullptr, false, 1, 1).Apply(in).GetDim(), 0);
  BVMergeTrafo merge(identity.Get(), identity.Get(), false, 1, 1);
  EXPECT_EQ(merge.Apply(in), 2 * in);
  // The type comes from the first transform, which keeps the one it is given.
  EXPECT_EQ(merge.GetDstType(6), 6u);
  merge.SetSecondTrafo(cut.Get(), false);
  // One result has two channels and the other one, so they cannot be added.
  EXPECT_ERROR(BVError::DimMismatch, merge.Apply(in));
  // One reference is held here and one by the merge as its first transform; replacing the second
  // gave back the third.
  EXPECT_EQ(identity->GetRefCount(), 2u);
}

TEST(SmallTrafos, DimensionAndType) {
  BVSetDimTypeTrafo trafo(4, 9);
  const BVVector out = trafo.Apply(BVVector::Of(1, 2, 3));
  EXPECT_EQ(out, BVVector::Of(1, 2, 3, 0));
  EXPECT_EQ(out.GetType(), 9u);
  // The fifth channel is cut off.
  EXPECT_EQ(trafo.Apply(BVVector(5, 0, 1, 2, 3, 4)), BVVector::Of(1, 2, 3, 4));
  EXPECT_EQ(trafo.GetParam(BVTrafo::kChannelwise), 1u);
}

TEST(SmallTrafos, RelativePositions) {
  BVTrafo identity;
  const BVVector a(1), b(1, 0, 1.0);
  const double even[] = {0, 0.25, 0.5, 0.75, 1};
  // For the identity, the second colour is 0.25 from one end and 0.75 from the other, which gives
  // 0.25.
  EXPECT_EQ(CalcRelativePositions(&identity, a, b, 5), BVVector(5, 0, even));
  EXPECT_EQ(CalcRelativePositions(&identity, a, b, 1), BVVector(1));
  // Both ends coincide, so all distances are 0 and so are the positions.
  EXPECT_EQ(CalcRelativePositions(&identity, a, a, 3), BVVector(3));
}

}  // namespace
