#include "base/platform/Parallel.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <sched.h>
#include <utility>

#include "base/core/AskHost.h"
#include "base/platform/Platform.h"

namespace {

std::atomic<i32> workerLimit = 0;
std::atomic<i32> extraWorkers = 0;  // threads of all loops, the calling ones left out
thread_local bool isInLoop = false;

i32 CountCores() {
  cpu_set_t set;
  return sched_getaffinity(0, sizeof set, &set) == 0 ? std::max(CPU_COUNT(&set), 1) : 1;
}

class Loop {
 public:
  Loop(i64 count, i64 pieceSize, void* context, BVPieceFunction run)
      : count_(count), pieceSize_(pieceSize), context_(context), run_(run) {}

  // Does one piece after the other; `report` may be null.
  void Work(i32 worker, BVReportFunction report) {
    const bool wasInLoop = isInLoop;
    isInLoop = true;
    while (!stop_) {
      const i64 first = next_.fetch_add(pieceSize_);
      if (first >= count_) break;
      const i64 end = std::min(first + pieceSize_, count_);
      try {
        // Cancelling comes before the piece, so that it counts as an error of its first item.
        if (report) Report(report);
        run_(context_, first, end, worker);
        if (HasHostEnded()) AskHost();  // the work has passed over its answer
        done_ += end - first;
      } catch (...) {
        if (HasHostEnded()) hostStopped_ = true;
        // What the others raise then is only an echo.
        if (report || !hostStopped_) Fail(first);
      }
    }
    isInLoop = wasInLoop;
  }

  // On a thread of the loop, which gives up its piece once the host has ended the job.
  void Help(i32 worker) {
    const BVHostScope scope(hostStopped_);
    Work(worker, nullptr);
  }

  void Join() {
    std::lock_guard lock(mutex_);
    ++running_;
    ++extraWorkers;
  }

  void Leave() {
    std::lock_guard lock(mutex_);
    --extraWorkers;
    if (--running_ == 0) allLeft_.notify_all();
  }

  void WaitForOthers(BVReportFunction report) {
    std::unique_lock lock(mutex_);
    while (!allLeft_.wait_for(lock, std::chrono::milliseconds(100), [&] { return !running_; })) {
      if (stop_) continue;
      lock.unlock();
      try {
        Report(report);
      } catch (...) {
        Fail(count_);
      }
      lock.lock();
    }
  }

  // The error leaves with the caller: a thread that is still leaving must not be the one to free
  // it.
  void RaiseError() {
    if (error_) std::rethrow_exception(std::exchange(error_, nullptr));
  }

 private:
  void Report(BVReportFunction report) {
    try {
      report(context_, done_);
    } catch (...) {
      hostStopped_ = true;
      throw;
    }
  }

  // Pieces begin in order: whatever might fail at a lower item has begun already.
  void Fail(i64 first) {
    std::lock_guard lock(mutex_);
    stop_ = true;
    if (error_ && first >= failedAt_) return;
    error_ = std::current_exception();
    failedAt_ = first;
  }

  const i64 count_, pieceSize_;
  void* const context_;
  const BVPieceFunction run_;
  std::atomic<i64> next_ = 0, done_ = 0;
  std::atomic<bool> stop_ = false, hostStopped_ = false;
  std::mutex mutex_;
  std::condition_variable allLeft_;
  i32 running_ = 0;
  std::exception_ptr error_;
  i64 failedAt_ = 0;
};

}  // namespace

i32 GetWorkerCount() {
  if (isInLoop) return 1;
  const i32 limit = workerLimit;
  return std::max((limit ? limit : CountCores()) - extraWorkers, 1);
}

void SetWorkerLimit(i32 count) {
  workerLimit = std::max(count, 0);
}

void RunPieces(i64 count, i64 pieceSize, i32 workers, void* context, BVPieceFunction run,
               BVReportFunction report) {
  if (count <= 0) return;
  pieceSize = std::max<i64>(pieceSize, 1);
  const i64 pieces = (count - 1) / pieceSize + 1;
  const i32 others = isInLoop ? 0 : static_cast<i32>(std::min<i64>(workers, pieces)) - 1;
  // Shared, as a thread may still be leaving the loop when this function has ended.
  const auto loop = std::make_shared<Loop>(count, pieceSize, context, run);
  for (i32 worker = 1; worker <= others; ++worker) {
    loop->Join();
    try {
      platform::StartThread([loop, worker] {
        loop->Help(worker);
        loop->Leave();
      });
    } catch (const std::exception&) {
      // Without the memory for one more, too, this function has to wait for those that have begun:
      // they use what the caller has on its stack. They do its work as well.
      loop->Leave();
      break;
    }
  }
  loop->Work(0, report);
  loop->WaitForOthers(report);
  loop->RaiseError();
}
