/*
 * Tests chains of transforms and the wrappers that hold another transform. Small helper classes
 * make the order of stages, the sharing between threads and the passing of progress visible in
 * plain numbers. The colour tests compare with results worked out by hand, while the pixel tests
 * compare a whole image sent through a chain with the same pixels sent through the stages one at a
 * time.
 */
#include "math/trafo/TrafoList.h"

#include <algorithm>
#include <random>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "math/trafo/MatrixTrafo.h"
#include "math/trafo/RefTrafo.h"

namespace {

// Multiplies both channels of a colour by `factor`, which sits on the diagonal of the matrix.
BVPtr<BVMatrixTrafo> Scale(double factor, u32 type = 0) {
  BVMatrix matrix(2, 2, type);
  matrix.SetValues(2, 2, factor, 0, 0, factor);
  return BVNew<BVMatrixTrafo>(matrix);
}

// Adds the colour that it was handed to the one that it gets.
class AddReference : public BVRefTrafo {
 public:
  BVVector Apply(const BVVector& in) override { return in + refVector_; }
  // The vector held here changes with each colour, so another thread needs a copy instead of this
  // object.
  BVPtr<BVTrafo> CloneForThread() override { return BVNew<AddReference>(*this); }
};

TEST(TrafoList, HoldsOneReferenceOnEachEntry) {
  const BVPtr<BVTrafo> trafo = BVNew<BVTrafo>();
  {
    BVTrafoList list;
    list.Append(trafo.GetOrNull(), false);
    // One reference belongs to the local pointer, the other to the list.
    EXPECT_EQ(trafo->GetRefCount(), 2u);
    // The list takes over this extra reference, so the count goes from 2 to 3 and not to 4.
    trafo->AddRef();
    list.Prepend(trafo.GetOrNull(), true);
    EXPECT_EQ(trafo->GetRefCount(), 3u);
    list.Append(nullptr);
    EXPECT_EQ(list.GetCount(), 2);
    list.RemoveFirst();
    EXPECT_EQ(trafo->GetRefCount(), 2u);
    // Appending a list to itself doubles its one entry and comes to an end, because a copy of the
    // entries is walked through.
    list.AppendList(&list, true);
    EXPECT_EQ(list.GetCount(), 2);
    EXPECT_EQ(
        BVTrafoList(trafo.Get(), nullptr, nullptr, trafo.Get(), nullptr, nullptr, false).GetCount(),
        2);
  }
  // The list gave back its references at the end of the block.
  EXPECT_EQ(trafo->GetRefCount(), 1u);
}

TEST(TrafoList, AppliesItsEntriesInOrder) {
  BVMatrix matrix;
  matrix.SetValues(1, 2, 1, 10);
  BVTrafoList list{Scale(3, 5), BVNew<BVMatrixTrafo>(matrix, 5)};
  // The first entry makes (3, 6) of (1, 2), the second 3 * 1 + 6 * 10 = 63.
  EXPECT_EQ(list.Apply(BVVector::Of(1, 2)), BVVector::Of(63));
  EXPECT_EQ(list.GetSrcDim(), 2);
  EXPECT_EQ(list.GetDstDim(2), 1);
  // The 9 that is fed in does not come through: the entries have a type of their own for the
  // result.
  EXPECT_EQ(list.GetDstType(9), 0u);
  EXPECT_EQ(list.GetLast()->GetSrcType(), 5u);
  EXPECT_ERROR(BVError::IndexError, list.GetTrafo(2));
}

TEST(TrafoList, EmptyOnesAreTheIdentity) {
  BVTrafoList list;
  EXPECT_EQ(list.Apply(BVVector::Of(1, 2)), BVVector::Of(1, 2));
  EXPECT_EQ(list.GetDstDim(4), 4);
  EXPECT_EQ(list.GetSrcDim(), 0);
  // With no entry to object, the combined answer is 1.
  EXPECT_EQ(list.GetParam(BVTrafo::kChannelwise), 1u);
  BVMatrix matrix(2, 3);
  // The same data pointer shows that the matrix was passed on and not converted.
  EXPECT_EQ(list.ApplyMatrix(matrix, nullptr).GetData(), matrix.GetData());
  EXPECT_TRUE(list.HasFast8());
  u8 from = 1, to = 2;
  // An empty list reports no channels, so the pixel consists of one extra sample, and `to` must
  // keep its 2.
  list.Convert8(1, 1, &from, &to, 1, 1);
  EXPECT_EQ(to, 2);
  // The last index of an empty list is -1, which is refused like one past the end.
  EXPECT_ERROR(BVError::IndexError, list.GetLast());
  EXPECT_ERROR(BVError::IndexError, list.RemoveFirst());
  EXPECT_ERROR(BVError::IndexError, list.RemoveLast());
}

TEST(TrafoList, ParametersAreThoseOfAllEntries) {
  const BVPtr<BVTrafo> a = BVNew<BVTrafo>(), b = BVNew<BVTrafo>();
  BVTrafoList list{a, b};
  a->SetParam(3, 1);
  // `b` has not been set yet, and its kNotSet is the first answer other than 1.
  EXPECT_EQ(list.GetParam(3), BVTrafo::kNotSet);
  b->SetParam(3, 0);
  // The earlier answer must not stick: the list asks its entries again.
  EXPECT_EQ(list.GetParam(3), 0u);
  b->SetParam(3, 1);
  EXPECT_EQ(list.GetParam(3), 1u);
  a->SetParam(2, 17);
  // The grid size of an entry is not passed up to the list.
  EXPECT_EQ(list.GetParam(2), BVTrafo::kNotSet);
}

TEST(TrafoList, NestedListsCanBeFlattenedAndSearched) {
  const BVPtr<BVTrafo> plain = BVNew<BVTrafo>(), wanted = BVNew<BVUseRefTrafo>();
  const BVPtr<BVTrafoList> inner =
      BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{plain, wanted});
  // `plain` is held by both the outer and the inner list.
  const BVPtr<BVTrafoList> outer =
      BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{plain, inner});
  BVTrafoList flat, nested;
  flat.AppendList(outer.Get(), true);
  nested.AppendList(outer.Get(), false);
  // Flattened these are plain, plain, wanted; otherwise plain and the inner list.
  EXPECT_EQ(flat.GetCount(), 3);
  EXPECT_EQ(nested.GetCount(), 2);
  // The search goes down into the inner list and accepts an object of a derived class.
  EXPECT_EQ(FindTrafo(&nested, "BVRefTrafo"), wanted.Get());
  EXPECT_EQ(FindTrafo(&nested, "BVLutTrafo"), nullptr);
  EXPECT_EQ(FindTrafo(nullptr, "BVTrafo"), nullptr);
}

TEST(RefTrafo, ForwardsToWhatItHolds) {
  BVUseRefTrafo user;
  // Holding nothing, the wrapper acts as the identity.
  EXPECT_EQ(user.Apply(BVVector::Of(1, 2)), BVVector::Of(1, 2));
  EXPECT_EQ(user.GetDstDim(7), 7);
  user.SetParam(1, 4);
  // In the base class this index sets all parameters; here the 4 stored before must survive it.
  user.SetParam(0xFFFFFFFE, 9);
  EXPECT_EQ(user.GetParam(1), 4u);
  u8 pixel = 0;
  EXPECT_ERROR(BVError::UndefProc, user.Convert8(1, 1, &pixel, &pixel, 0, 0));

  const BVPtr<BVTrafo> held = Scale(2);
  held->SetParam(6, 0);
  user.SetRefTrafo(held.Get(), false);
  // Setting the same transform twice must leave the wrapper with one reference, not two.
  user.SetRefTrafo(held.Get(), false);
  EXPECT_EQ(held->GetRefCount(), 2u);
  // The 0 stored above is gone once the wrapper has taken the transform.
  EXPECT_EQ(held->GetParam(6), BVTrafo::kNotSet);
  user.SetParam(6, 1);
  // With a transform held, setting a parameter on the wrapper reaches that transform.
  EXPECT_EQ(held->GetParam(6), 1u);
  EXPECT_EQ(user.GetDstDim(0), 2);
  EXPECT_EQ(user.Apply(BVVector::Of(1, 2)), BVVector::Of(2, 4));
}

TEST(RefTrafo, HandsItsInputToALaterStage) {
  const BVPtr<AddReference> later = BVNew<AddReference>();
  const BVPtr<BVSetRefVectorTrafo> setter = BVNew<BVSetRefVectorTrafo>(later.Get(), false);
  // Setter and receiver depend on each other's colours, so neither may become a curve of a link
  // table.
  EXPECT_EQ(setter->GetParam(BVTrafo::kLinkCurve), 0u);
  EXPECT_EQ(later->GetParam(BVTrafo::kLinkCurve), 0u);
  BVTrafoList list{setter, Scale(10), later};
  // The setter leaves (1, 2) with `later`, scaling gives (10, 20), and `later` adds the two.
  EXPECT_EQ(list.Apply(BVVector::Of(1, 2)), BVVector::Of(11, 22));

  // A copy for another thread has stages of its own that know each other.
  const BVPtr<BVTrafo> copy = list.CloneForThread();
  ASSERT_TRUE(copy);
  // (30, 40) plus (3, 4): the copied setter feeds the copied receiver.
  EXPECT_EQ(copy->Apply(BVVector::Of(3, 4)), BVVector::Of(33, 44));
  // Still the colour of the first call, so the copy did not write into the original.
  EXPECT_EQ(later->GetRefVector(), BVVector::Of(1, 2));
  // Where the held transform cannot be copied there is none.
  EXPECT_FALSE(BVSetRefVectorTrafo(BVNew<BVRefTrafo>()).CloneForThread());
}

TEST(TrafoList, ThreadsShareWhatOnlyReads) {
  BVTrafoList list{Scale(2), BVNew<BVUseRefTrafo>(Scale(3))};
  // All entries may be shared, so the list answers itself and not a copy.
  EXPECT_EQ(list.CloneForThread(), &list);
  list.Append(BVNew<BVTrafo>());  // does not say that it may be shared
  // One entry without a clone is enough to leave the whole list without one.
  EXPECT_FALSE(list.CloneForThread());
}

// Turns `from` channels into `to`: each is the sum of all, plus its number.
class Sums : public BVTrafo {
 public:
  Sums(i32 from, i32 to) : from_(from), to_(to) {}
  i32 GetSrcDim() const override { return from_; }
  i32 GetDstDim(i32) const override { return to_; }
  bool HasFast8() const override { return true; }
  // Nine source channels have no 16-bit path, which lets the last test tell the two questions
  // apart.
  bool HasFast16() const override { return from_ != 9; }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress* progress) override {
    Convert(count, src, dst, srcSteps, dstSteps, progress);
  }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress) override {
    Convert(count, src, dst, srcSteps, dstSteps, progress);
  }
  // Counts the calls that came with a progress object.
  i32 reports = 0;

 private:
  template <class Sample>
  void Convert(i32 count, const Sample* const* src, Sample* const* dst, const i32* srcSteps,
               const i32* dstSteps, BVProgress* progress) {
    reports += progress != nullptr;
    for (i64 pixel = 0; pixel < count; ++pixel) {
      u32 sum = 0;
      // Tripling the sum before each channel makes their order matter: 1, 2, 3 gives 18, but 3, 2,
      // 1 gives 34. All channels are read before one is written, so a single pixel may be
      // converted in place.
      for (i32 c = 0; c < from_; ++c) sum = sum * 3 + src[c][pixel * srcSteps[c]];
      for (i32 c = 0; c < to_; ++c)
        dst[c][pixel * dstSteps[c]] = static_cast<Sample>(sum + static_cast<u32>(c));
    }
  }
  i32 from_, to_;
};

// Sends an image through the list at once, then each pixel through the stages singly, and expects
// equal results. `convert` hides whether samples have 8 or 16 bits.
template <class Sample, class Convert>
void TestChain(i32 width, i32 height, Convert convert) {
  // The widest colours in the middle make the pieces small.
  const BVPtr<BVTrafo> stages[] = {BVNew<Sums>(3, 5), BVNew<Sums>(5, 300), BVNew<Sums>(300, 4),
                                   BVNew<Sums>(4, 2)};
  BVTrafoList list{stages[0], stages[1], stages[2], stages[3]};
  const u32 pixels = static_cast<u32>(width * height);
  // A source pixel is 3 channels and one extra sample, a result 2 channels and one extra; the 7
  // shows whether the extra is left alone.
  std::vector<Sample> src(pixels * 4), dst(pixels * 3, 7);
  // The fixed seed makes each run see the same samples.
  std::mt19937 random(1);
  for (Sample& sample : src) sample = static_cast<Sample>(random());
  convert(list, src.data(), dst.data());
  for (u32 i = 0; i < pixels; ++i) {
    Sample pixel[300], next[300];
    std::copy_n(&src[i * 4], 3, pixel);
    for (const BVPtr<BVTrafo>& stage : stages) {
      convert(*stage, pixel, next);
      std::copy_n(next, 300, pixel);
    }
    ASSERT_EQ(dst[i * 3], pixel[0]) << i;
    ASSERT_EQ(dst[i * 3 + 1], pixel[1]) << i;
    ASSERT_EQ(dst[i * 3 + 2], 7);
  }
}

TEST(TrafoList, PixelsGoThroughTheWholeChain) {
  // A piece has 13 pixels here, so 1 and 9 pixels fit into one, while 2500 need 193, the last of
  // them not full.
  for (const auto& [width, height] : {std::pair{1, 1}, {3, 3}, {50, 50}}) {
    TestChain<u8>(width, height, [&, w = width, h = height](BVTrafo& t, const u8* src, u8* dst) {
      // Only the whole list goes from 3 channels to 2. The single stages get one pixel without
      // extra samples.
      const bool isList = t.GetSrcDim() == 3 && t.GetDstDim(0) == 2;
      t.Convert8(isList ? w : 1, isList ? h : 1, src, dst, isList, isList);
    });
    TestChain<u16>(width, height, [&, w = width, h = height](BVTrafo& t, const u16* src, u16* dst) {
      const bool isList = t.GetSrcDim() == 3 && t.GetDstDim(0) == 2;
      t.Convert16(isList ? w : 1, isList ? h : 1, src, dst, isList, isList);
    });
  }

  const BVPtr<Sums> first = BVNew<Sums>(3, 3), second = BVNew<Sums>(3, 3);
  BVTrafoList list{first};
  struct : BVProgress {
    void SetProgress(double) override {}
  } progress;
  u8 pixel[] = {1, 2, 3};
  list.Convert8(1, 1, pixel, pixel, 0, 0, &progress);  // also in place
  EXPECT_EQ(pixel[1], 1 * 9 + 2 * 3 + 3 + 1);
  // A single entry receives the caller's progress object.
  EXPECT_EQ(first->reports, 1);
  list.Append(second);
  list.Convert8(1, 1, pixel, pixel, 0, 0, &progress);
  // With two entries neither is handed the progress, so the count stays at 1.
  EXPECT_EQ(first->reports + second->reports, 1);
  list.Append(BVNew<Sums>(9, 9));
  EXPECT_TRUE(list.HasFast8());
  EXPECT_FALSE(list.HasFast16());
}

}  // namespace
