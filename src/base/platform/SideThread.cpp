#include "base/platform/SideThread.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <utility>

#include "base/core/AskHost.h"
#include "base/platform/Parallel.h"
#include "base/platform/Platform.h"

struct BVSideThread::State {
  std::mutex mutex;
  std::condition_variable changed;
  std::function<void()> work;  // that nobody has begun
  std::exception_ptr error;
  bool isBusy = false, hasOwner = true;
  std::atomic<bool> isGivenUp = false;  // the piece may end with any error

  // Answers the error.
  static std::exception_ptr Do(std::function<void()> piece) {
    try {
      piece();
    } catch (...) {
      return std::current_exception();
    }
    return nullptr;
  }

  void Run() {
    const BVHostScope scope(isGivenUp);
    std::unique_lock lock(mutex);
    for (;;) {
      changed.wait(lock, [this] { return work || !hasOwner; });
      if (!work) return;
      std::function<void()> piece = std::exchange(work, nullptr);
      lock.unlock();
      std::exception_ptr failure = Do(std::move(piece));
      lock.lock();
      error = std::move(failure);
      isBusy = false;
      changed.notify_all();
    }
  }

  // The piece may use what belongs to the caller: it has to end, whatever the host answers.
  void WaitForWork(std::unique_lock<std::mutex>& lock) {
    std::exception_ptr stop;
    while (!changed.wait_for(lock, std::chrono::milliseconds(100), [this] { return !isBusy; })) {
      if (isGivenUp) continue;
      lock.unlock();
      try {
        AskHost();
      } catch (...) {
        stop = std::current_exception();
        isGivenUp = true;
      }
      lock.lock();
    }
    if (stop) error = stop;
  }
};

BVSideThread::BVSideThread() : state_(std::make_shared<State>()) {}

BVSideThread::~BVSideThread() {
  state_->isGivenUp = true;
  std::unique_lock lock(state_->mutex);
  state_->WaitForWork(lock);
  state_->hasOwner = false;
  state_->changed.notify_all();
}

void BVSideThread::Start(std::function<void()> work) {
  Wait();
  State& state = *state_;
  if (!hasThread_ && GetWorkerCount() > 1) {
    try {
      platform::StartThread([state = state_] { state->Run(); });
      hasThread_ = true;
    } catch (const std::exception&) {  // no thread, or no memory for one
    }
  }
  if (!hasThread_) {
    state.error = State::Do(std::move(work));
    return;
  }
  const std::lock_guard lock(state.mutex);
  state.work = std::move(work);
  state.isGivenUp = false;
  state.isBusy = true;
  state.changed.notify_all();
}

void BVSideThread::Wait() {
  std::unique_lock lock(state_->mutex);
  state_->WaitForWork(lock);
  if (state_->error) std::rethrow_exception(std::exchange(state_->error, nullptr));
}
