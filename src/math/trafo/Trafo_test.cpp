/*
 * Tests BVTrafo through small subclasses that count their calls, so that the checks see how the
 * work was cut up and not only what came out. A matrix goes through Apply, an image through the
 * fast conversions, and Recorder keeps the progress reports or raises to play a host that cancels.
 * The clones made here are the object itself, so counters gather over threads. SetWorkerLimit
 * outlives a test, hence those that use it set it back to 0.
 */
#include "math/trafo/Trafo.h"

#include <atomic>
#include <numeric>
#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "base/platform/Ticks.h"
#include "base/settings/DataBase.h"

namespace {

using List = std::vector<double>;

// Squares each element and counts how often it is applied. Can fail and take its time.
class Square : public BVTrafo {
 public:
  BVVector Apply(const BVVector& in) override {
    ++calls;
    // Only the first element picks the column that fails. The default of -1 matches nothing, as
    // the inputs of these tests hold no negative numbers.
    if (in[0] == failAt) BVRaise(BVError::MathErr, "test", 0);
    // The empty asm keeps the compiler from dropping the loop, which has no other effect.
    for (i32 i = 0; i < delay; ++i) asm volatile("");
    BVVector out = MultiplyElements(in, in);
    out.SetType(2);
    // A result that is one row longer than the others has no place in the matrix; this provokes
    // the IndexError below.
    if (in[0] == growAt) out.SetDim(out.GetDim() + 1);
    return out;
  }
  u32 GetDstType(u32) const override { return 2; }
  BVPtr<BVTrafo> CloneForThread() override {
    ++clones;
    // Hands out this object and no copy, so calls has to be atomic.
    return BVPtr<BVTrafo>(this, false);
  }
  std::atomic<i32> calls = 0;
  i32 clones = 0, delay = 0;
  double failAt = -1, growAt = -1;
};

class Recorder : public BVProgress {
 public:
  void SetProgress(double fraction) override {
    values.push_back(fraction);
    // Raises only between the ends: a report of 0 or 1 goes through even when cancelling.
    if (fraction > 0 && fraction < 1 && cancel) BVRaise(BVError::Cancel, "test", 0);
  }
  List values;
  bool cancel = false;
};

BVMatrix Ramp(i32 cols) {
  BVMatrix result(3, cols, 7);
  // Successive numbers make all columns differ, so none is skipped as a repetition of its
  // neighbour.
  std::iota(result.GetBuffer(), result.GetBuffer() + 3 * cols, 0.0);
  return result;
}

TEST(Trafo, TheRootIsTheIdentity) {
  BVTrafo trafo;
  const BVVector v(3, 9, 1, 2, 3);
  EXPECT_EQ(trafo.Apply(v), v);
  EXPECT_EQ(trafo.Apply(v).GetType(), 9u);
  EXPECT_EQ(trafo.GetSrcDim(), 0);
  EXPECT_EQ(trafo.GetDstDim(5), 5);
  EXPECT_EQ(trafo.GetDstType(9), 9u);
  EXPECT_EQ(trafo.ApplyMatrix(Ramp(4)), Ramp(4));
  BVVector out;
  trafo.ApplyVectorData(v, out);
  EXPECT_EQ(out, v);
  BVMatrix matrix;
  trafo.ApplyMatrixData(Ramp(2), matrix);
  EXPECT_EQ(matrix, Ramp(2));

  BVDataBase settings;
  trafo.SaveSettings(settings);
  EXPECT_EQ(settings.GetString("Type"), "BVTrafo");
  EXPECT_FALSE(trafo.HasFast8() || trafo.HasFast16());
  u8 pixel[3] = {};
  // Without a fast conversion an image cannot be converted at all, not even a single pixel.
  EXPECT_ERROR(BVError::UndefProc, trafo.Convert8(1, 1, pixel, pixel, 0, 0));
}

TEST(Trafo, Parameters) {
  BVTrafo trafo;
  EXPECT_EQ(trafo.GetParam(0), BVTrafo::kNotSet);
  trafo.SetParam(2, 17);
  trafo.SetParam(9, 5);
  const BVTrafo copy = trafo;
  // Copied twice, as the parameters have to survive each copy.
  EXPECT_EQ(BVTrafo(copy).GetParam(2), 17u);
  EXPECT_EQ(trafo.GetParam(7), BVTrafo::kNotSet);
  // Both of these indices address all parameters at once, for setting as well as for clearing.
  for (const u32 all : {0xFFFFFFFEu, 0xFFFFFFFFu}) {
    trafo.SetParam(all, 3);
    for (u32 i = 0; i < 7; ++i) EXPECT_EQ(trafo.GetParam(i), 3u);
    trafo.SetParam(all, BVTrafo::kNotSet);
    EXPECT_EQ(trafo.GetParam(6), BVTrafo::kNotSet);
  }
  // Shared by threads only when it says so.
  EXPECT_FALSE(trafo.CloneForThread());
  trafo.SetParam(BVTrafo::kSharedByThreads, 1);
  EXPECT_EQ(trafo.CloneForThread(), &trafo);
}

TEST(Trafo, ConvertsEqualNeighboursOnce) {
  Square square;
  BVMatrix in(3, 4);
  in.SetColumn(2, BVVector::Of(2, 3, 4));
  const BVMatrix out = square.ApplyMatrix(in);
  // Columns 0 and 1 are both zero and share a call, 2 and 3 need one each. Column 3 equals column
  // 0 but not its neighbour, so it is calculated again: three calls for four columns.
  EXPECT_EQ(square.calls, 3);
  EXPECT_EQ(out.GetColumn(2), BVVector::Of(4, 9, 16));
  EXPECT_EQ(out.GetColumn(3), BVVector(3));
  EXPECT_EQ(out.GetType(), 2u);

  // Also within one piece, and in pieces of any size.
  BVMatrix flat(1, 5000);
  flat.Fill(3);
  square.calls = 0;
  EXPECT_EQ(square.ApplyMatrix(flat).GetMin(), 9);
  EXPECT_EQ(square.calls, 1);
  square.calls = 0;
  EXPECT_EQ(square.ApplyColumns(flat).GetMax(), 9);
  EXPECT_EQ(square.calls, 1);
}

TEST(Trafo, AnEmptyMatrixKeepsItsPromise) {
  Recorder progress;
  Square square;
  const BVMatrix out = square.ApplyMatrix(BVMatrix(3, 0, 7), &progress);
  EXPECT_TRUE(out.IsEmpty());
  // No column can tell the type here, so it has to be the one that GetDstType promises.
  EXPECT_EQ(out.GetType(), 2u);
  EXPECT_EQ(progress.values, List{1});
}

TEST(Trafo, TheNumberOfThreadsChangesNothing) {
  const BVMatrix in = Ramp(20000);
  Square square;
  square.delay = 3000;
  SetWorkerLimit(1);
  const BVMatrix alone = square.ApplyMatrix(in);
  EXPECT_EQ(square.clones, 0);
  SetWorkerLimit(8);
  const BVMatrix together = square.ApplyMatrix(in);
  // One of the eight workers uses the object itself, the other seven ask for a clone.
  EXPECT_EQ(square.clones, 7);
  EXPECT_EQ(alone, together);
  EXPECT_EQ(alone, MultiplyElements(in.GetRow(0), in.GetRow(0)).GetDim() ? square.ApplyColumns(in)
                                                                         : BVMatrix());

  // The same error as one after the other.
  square.failAt = 15000;
  EXPECT_ERROR(BVError::MathErr, square.ApplyMatrix(in));
  // Now two errors lie in wait. The column starting with 12000 comes before the one with 19000, so
  // its error must win whichever thread is faster.
  square.failAt = 19000;
  square.growAt = 12000;
  EXPECT_ERROR(BVError::IndexError, square.ApplyMatrix(in));
  SetWorkerLimit(0);
}

// The thread that asks the host does little before. How much the others do depends on the machine.
TEST(Trafo, CanBeCancelledHoweverSlowItIs) {
  for (const i32 workers : {1, 4}) {
    SetWorkerLimit(workers);
    struct Slow : BVTrafo {
      BVVector Apply(const BVVector& in) override {
        // Counts only on the thread that created the object, since calls is a plain integer here
        // and the other workers would race for it.
        if (std::this_thread::get_id() == self) ++calls;
        SleepTicks(30);
        return in;
      }
      BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
      const std::thread::id self = std::this_thread::get_id();
      i32 calls = 0;
    } slow;
    Recorder progress;
    progress.cancel = true;
    EXPECT_ERROR(BVError::Cancel, slow.ApplyMatrix(Ramp(1000), &progress));
    // Fewer than 60 of the 1000 columns may pass on this thread before the cancel gets through.
    EXPECT_LT(slow.calls, 60);
    SetWorkerLimit(0);
  }
}

// Inverts the samples of three channels, and notes how it was called.
class Invert : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 3; }
  bool HasFast8() const override { return true; }
  bool HasFast16() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress* progress) override {
    Convert(count, src, dst, srcSteps, dstSteps, progress);
  }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress) override {
    Convert(count, src, dst, srcSteps, dstSteps, progress);
  }
  i32 calls = 0, callsWithProgress = 0;

 private:
  template <class Sample>
  void Convert(i32 count, const Sample* const* src, Sample* const* dst, const i32* srcSteps,
               const i32* dstSteps, BVProgress* progress) {
    ++calls;
    callsWithProgress += progress != nullptr;
    for (i32 i = 0; i < count; ++i) {
      for (i32 c = 0; c < 3; ++c) {
        // The complement is taken as an int and cut back to the sample: for u8, 15 becomes -16 and
        // then 240. Steps count samples, not bytes, and i64 keeps the product from overflowing.
        dst[c][i64{i} * dstSteps[c]] = static_cast<Sample>(~src[c][i64{i} * srcSteps[c]]);
      }
    }
  }
};

template <class Sample>
void TestImage(i32 width, i32 height, i32 srcExtra, i32 dstExtra) {
  const u32 pixels = static_cast<u32>(width * height);
  const u32 srcStep = static_cast<u32>(3 + srcExtra), dstStep = static_cast<u32>(3 + dstExtra);
  // The 77 marks samples that the conversion must leave alone, those of the extra channels.
  std::vector<Sample> src(pixels * srcStep), dst(pixels * dstStep, 77);
  for (u32 i = 0; i < src.size(); ++i) src[i] = static_cast<Sample>(i * 31);
  Invert invert;
  Recorder progress;
  if constexpr (sizeof(Sample) == 1) {
    invert.Convert8(width, height, src.data(), dst.data(), srcExtra, dstExtra, &progress);
  } else {
    invert.Convert16(width, height, src.data(), dst.data(), srcExtra, dstExtra, &progress);
  }
  for (u32 i = 0; i < dst.size(); ++i) {
    const u32 pixel = i / dstStep, channel = i % dstStep;
    const Sample expected =
        channel < 3 ? static_cast<Sample>(~src[pixel * srcStep + channel]) : Sample{77};
    ASSERT_EQ(dst[i], expected) << width << " x " << height << " at " << i;
  }
  // A small image is one run that reports by itself; else reports are few, and 1 is never among
  // them.
  const bool isSmall =
      sizeof(Sample) == 1 ? std::min(width, height) < 20 : width == 1 || height == 1;
  EXPECT_EQ(invert.callsWithProgress, isSmall);
  if (isSmall) {
    EXPECT_EQ(invert.calls, 1);
    EXPECT_TRUE(progress.values.empty());
  } else {
    EXPECT_EQ(progress.values[0], 0);
    // One report per started run of 65535 pixels: 1000 x 300 gives 365534 / 65535 = 5, and 40 x 40
    // gives 1.
    EXPECT_EQ(progress.values.size(), (pixels + 65534) / 65535);
    EXPECT_LT(progress.values.back(), 1);
  }
}

TEST(Trafo, ConvertsImages) {
  for (const auto& [width, height] : {std::pair{1, 1}, {15, 100}, {40, 40}, {1000, 300}, {2, 2}}) {
    for (const i32 extra : {0, 1}) {
      // For u8 the extra channel is on one side only, for u16 on both or neither.
      TestImage<u8>(width, height, extra, 1 - extra);
      TestImage<u16>(width, height, extra, extra);
    }
  }
  Invert invert;
  Recorder progress;
  // Null pointers will do, as an image without pixels must return before it touches them.
  invert.Convert8(0, 5, nullptr, nullptr, 0, 0, &progress);
  invert.Convert16(5, -1, nullptr, nullptr, 0, 0, &progress);
  EXPECT_EQ(invert.calls, 0);
  EXPECT_TRUE(progress.values.empty());
}

}  // namespace
