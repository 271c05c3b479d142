#include "math/trafo/ColorPieces.h"

#include <algorithm>
#include <chrono>

#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "base/platform/Ticks.h"
#include "math/trafo/Trafo.h"

namespace {

constexpr u32 kReportTicks = 200;
constexpr i32 kMostColors = 1024;

// In nanoseconds: what is long enough to be measured, what pays for starting threads, and what a
// piece may take.
constexpr i64 kShortest = 20'000, kWorthThreads = 2'000'000, kLongest = 10'000'000;

i64 GetNanoseconds() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();
}

}  // namespace

void BVColorPieces::Convert(BVTrafo* trafo, i32 count, BVProgress* progress) {
  if (count < 1) return;
  // The time of the first colour says nothing about the others: much is set up when it is first
  // needed.
  ConvertPiece(trafo, 0, 1);
  u32 reported = GetTicks();
  bool mayShare = true;
  for (i32 done = 1, size = 1; done < count;) {
    if (progress && GetTicksSince(reported) > kReportTicks) {
      progress->SetProgress(done / (count - 1.0));
      reported = GetTicks();
    }
    if (RepeatPrevious(done)) {
      ++done;
      continue;
    }
    const i64 start = GetNanoseconds();
    size = std::min(size, count - done);
    ConvertPiece(trafo, done, size);
    done += size;
    const i64 time = GetNanoseconds() - start, timeOfOne = std::max<i64>(time / size, 1);
    if (mayShare && time > kShortest && timeOfOne * (count - done) > kWorthThreads) {
      if (ConvertOnAllCores(trafo, done, count - done, timeOfOne, progress)) return;
      mayShare = false;
    }
    // Pieces grow while they are quick, so that neither their number nor a slow transform keeps the
    // caller from cancelling.
    if (time < kLongest / 4) size = std::min(size * 2, kMostColors);
    if (time > kLongest) size = std::max(size / 2, 1);
  }
}

void BVColorPieces::ConvertPiece(BVTrafo* trafo, i32 first, i32 count) {
  const BVMatrix colors = trafo->ApplyColumns(Read(first, count));
  if (colors.GetCols() != count) BVRaise(BVError::IndexError, "BVTrafo", __LINE__);
  Write(first, colors);
}

// False when the transform cannot be applied by other threads, or there are none.
bool BVColorPieces::ConvertOnAllCores(BVTrafo* trafo, i32 first, i32 count, i64 timeOfOne,
                                      BVProgress* progress) {
  const i32 workers = GetWorkerCount();
  if (workers < 2) return false;
  BVArray<BVPtr<BVTrafo>> clones;
  for (i32 i = 1; i < workers; ++i) {
    clones.Add(trafo->CloneForThread());
    if (!clones.Last()) return false;
  }
  // Several pieces for each, as they may take differently long.
  const i64 most = std::min(count / (4 * workers) + 1, kMostColors);
  const i64 size = std::clamp<i64>(kLongest / timeOfOne, 1, most);
  const BVArray<BVPtr<BVTrafo>>& trafos = clones;
  u32 reported = GetTicks();
  ParallelFor(
      count, size, workers,
      [&](i64 begin, i64 end, i32 worker) {
        ConvertPiece(worker ? trafos[worker - 1].Get() : trafo, first + static_cast<i32>(begin),
                     static_cast<i32>(end - begin));
      },
      [&](i64 done) {
        if (!progress || GetTicksSince(reported) <= kReportTicks) return;
        progress->SetProgress((first + static_cast<double>(done)) / (first + count));
        reported = GetTicks();
      });
  return true;
}
