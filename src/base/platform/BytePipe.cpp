/*
 * Collects blocks in a ring of portions, which a thread uses while the caller fills the next. The
 * counters filled and used change under the mutex: the portion at filled is the caller's, those
 * from used up to it are the thread's, so their bytes need no lock. Where no thread can be had,
 * the caller uses the portions itself. A failure on the thread waits in error until HandOver or
 * Finish raises it for the caller.
 */
#include "base/platform/BytePipe.h"

#include <condition_variable>
#include <exception>
#include <mutex>
#include <utility>
#include <vector>

#include "base/platform/Parallel.h"
#include "base/platform/Platform.h"

namespace {

constexpr u64 kPortionSize = 1 << 16;  // waking a thread costs more than a few blocks
constexpr u32 kPortions = 4;

struct Portion {
  std::vector<u8> bytes;
  std::vector<u64> sizes;  // of its blocks
};

}  // namespace

struct BVBytePipe::State {
  const Use use;
  Portion portions[kPortions];
  std::mutex mutex;
  std::condition_variable changed;
  u32 filled = 0, used = 0;  // portions so far
  bool isRunning = false, stop = false;
  std::exception_ptr error;

  explicit State(Use use) : use(std::move(use)) {}

  void UsePortion(Portion& portion) {
    const u8* data = portion.bytes.data();
    for (const u64 size : portion.sizes) {
      use(data, size);
      data += size;
    }
    portion.bytes.clear();
    portion.sizes.clear();
  }

  void Run() {
    std::unique_lock lock(mutex);
    for (;;) {
      changed.wait(lock, [this] { return stop || used < filled; });
      if (stop) break;
      // Unlocked while the blocks are used, so that the caller can hand over more meanwhile.
      lock.unlock();
      std::exception_ptr failure;
      try {
        UsePortion(portions[used % kPortions]);
      } catch (...) {
        failure = std::current_exception();
      }
      lock.lock();
      ++used;
      if (failure) {
        error = std::move(failure);
        break;
      }
      changed.notify_all();
    }
    isRunning = false;
    changed.notify_all();
  }
};

BVBytePipe::BVBytePipe(Use use) : state_(std::make_shared<State>(std::move(use))) {}

BVBytePipe::~BVBytePipe() {
  Stop();
}

void BVBytePipe::Stop() {
  State& state = *state_;
  std::unique_lock lock(state.mutex);
  // This is not taken back, and a thread started later would leave at once: nothing may be Put
  // after Finish.
  state.stop = true;
  state.changed.notify_all();
  state.changed.wait(lock, [&state] { return !state.isRunning; });
}

void BVBytePipe::Put(const u8* data, u64 size) {
  Portion& open = state_->portions[state_->filled % kPortions];
  open.bytes.insert(open.bytes.end(), data, data + size);
  open.sizes.push_back(size);
  if (open.bytes.size() >= kPortionSize) HandOver();
}

void BVBytePipe::HandOver() {
  State& state = *state_;
  std::unique_lock lock(state.mutex);
  if (!state.isRunning && !state.error && GetWorkerCount() > 1) {
    try {
      state.isRunning = true;
      platform::StartThread([state = state_] { state->Run(); });
    } catch (const std::exception&) {  // no thread, or no memory for one
      state.isRunning = false;
    }
  }
  if (state.isRunning) {
    ++state.filled;
    state.changed.notify_all();
    // With 4 filled and 0 used, the next portion to fill would be number 0, which the thread still
    // needs, so the caller waits for it.
    state.changed.wait(
        lock, [&state] { return !state.isRunning || state.filled - state.used < kPortions; });
  } else if (!state.error) {
    // filled stays as it is: the portion is empty again afterwards and takes the next blocks.
    state.UsePortion(state.portions[state.filled % kPortions]);
  }
  if (state.error) std::rethrow_exception(std::exchange(state.error, nullptr));
}

void BVBytePipe::Finish() {
  State& state = *state_;
  {
    std::unique_lock lock(state.mutex);
    state.changed.wait(lock, [&state] { return !state.isRunning || state.used == state.filled; });
  }
  Stop();
  // The thread has left by now, so error and the last portion are touched without the lock.
  if (state.error) std::rethrow_exception(std::exchange(state.error, nullptr));
  state.UsePortion(state.portions[state.filled % kPortions]);
}
