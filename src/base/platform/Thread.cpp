#include "base/platform/Thread.h"

#include <chrono>
#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <new>
#include <thread>

#include "base/core/Debug.h"
#include "base/platform/Platform.h"

namespace {

class SystemThread : public BVThreadObj {
 public:
  void Create(BVThread* context) override {
    // Shared with the thread, which may be the one that destroys this object.
    const auto run = std::make_shared<Job>();
    {
      const std::lock_guard lock(mutex_);
      run_ = run;
    }
    try {
      platform::StartThread([run, context] {
        run->id = std::this_thread::get_id();
        context->ThreadMain();
        const std::lock_guard lock(run->mutex);
        run->isDone = true;
        run->ended.notify_all();
      });
    } catch (...) {
      const std::lock_guard lock(mutex_);
      run_ = nullptr;  // nobody would ever end it
      throw;
    }
  }

  bool Wait(u32 milliseconds) override {
    const std::shared_ptr<Job> run = GetJob();
    if (!run || run->id == std::this_thread::get_id()) return true;
    std::unique_lock lock(run->mutex);
    const auto isDone = [&run] { return run->isDone; };
    if (milliseconds != kWaitForever) {
      return run->ended.wait_for(lock, std::chrono::milliseconds(milliseconds), isDone);
    }
    run->ended.wait(lock, isDone);
    return true;
  }

 private:
  struct Job {
    std::mutex mutex;
    std::condition_variable ended;
    bool isDone = false;
    std::atomic<std::thread::id> id;
  };

  std::shared_ptr<Job> GetJob() {
    const std::lock_guard lock(mutex_);
    return run_;
  }

  std::mutex mutex_;
  std::shared_ptr<Job> run_;  // the last one
};

}  // namespace

BVThreadListener::~BVThreadListener() = default;
BVThreadObj::~BVThreadObj() = default;

BVThread::BVThread() : thread_(new SystemThread) {}

BVThread::~BVThread() {
  thread_->Wait(kWaitForever);
  delete thread_;
}

void BVThread::Start() {
  if (running_.exchange(true)) {
    SetError(BVError(BVError::ThreadError, "The thread is still running", "BVThread", __LINE__));
    return;
  }
  thread_->Wait(kWaitForever);  // a job that was given up may still be running out
  SetError(BVError());
  stopRequested_ = false;
  killed_ = false;
  try {
    thread_->Create(this);
  } catch (const BVError& error) {
    running_ = false;
    SetError(error);
  } catch (const std::exception& error) {
    running_ = false;
    SetError(BVError(BVError::UnexpectedErr, error.what(), "BVThread", __LINE__));
  }
}

void BVThread::ThreadMain() {
  BVError outcome;
  try {
    Run();
  } catch (const BVError& error) {
    outcome = error;
  } catch (const std::bad_alloc& error) {
    outcome = BVError(BVError::MemFullErr, error.what(), "BVThread", __LINE__);
  } catch (const std::exception& error) {
    outcome = BVError(BVError::UnexpectedErr, error.what(), "BVThread", __LINE__);
  } catch (...) {
    outcome = BVError(BVError::UnexpectedErr, nullptr, "BVThread", __LINE__);
  }
  if (!killed_) {
    if (outcome.GetCode() != BVError::NoErr) SetError(outcome);
    stopRequested_ = false;
    running_ = false;
  }
  // The listener may let go of this object, so nothing may follow.
  if (listener_) listener_->ThreadEnded(this);
}

void BVThread::Wait(u32 milliseconds) {
  if (killed_) return;
  thread_->Wait(milliseconds);
  if (milliseconds == kWaitForever && running_) {
    BVRaise(BVError::ThreadError, "BVThread", __LINE__);
  }
}

void BVThread::Kill() {
  if (!running_) return;
  BVDebug::Write(BVDebug::kTest1, "BVThread::Kill: BVCancel");
  killed_ = true;
  stopRequested_ = true;
  SetError(BVError(BVError::Cancel, nullptr, "BVThread", __LINE__));
  running_ = false;
}

void BVThread::Stop() {
  BVDebug::Write(BVDebug::kTest1, "BVThread::Stop");
  stopRequested_ = true;
}

void BVThread::SetListener(BVThreadListener* listener) {
  listener_ = listener;
}

BVError BVThread::GetError() const {
  const BVSpinLock lock(&errorLock_);
  return error_;
}

void BVThread::SetError(const BVError& error) {
  const BVSpinLock lock(&errorLock_);
  error_ = error;
}

namespace {

i32 registryLock = 0;
BVThreadMgr* registry = nullptr;

}  // namespace

BVThreadMgr* BVThreadMgr::Get() {
  const BVSpinLock lock(&registryLock);
  if (!registry) registry = new BVThreadMgr;
  return registry;
}

BVThreadMgr::BVThreadMgr() : mutex_(BVThreads::NewMutex()) {}

BVThreadMgr::~BVThreadMgr() {
  {
    const BVSpinLock lock(&registryLock);
    if (registry == this) registry = nullptr;
  }
  entries_.RemoveAll();
  BVThreads::CloseHandle(mutex_);
}

void BVThreadMgr::AddThread(BVThread* thread, bool adopt, u32 state) {
  const BVMutexLock lock(mutex_);
  entries_.Add({BVPtr<BVThread>(thread, adopt), state});
}

i32 BVThreadMgr::FindThread(const BVThread* thread) {
  const BVMutexLock lock(mutex_);
  for (i32 i = 0; i < entries_.GetCount(); ++i) {
    if (GetEntry(i).thread == thread) return i;
  }
  return -1;
}

BVThread* BVThreadMgr::GetThread(i32 index) {
  const BVMutexLock lock(mutex_);
  return GetEntry(index).thread.Get();
}

i32 BVThreadMgr::GetCount() {
  const BVMutexLock lock(mutex_);
  return entries_.GetCount();
}

u32 BVThreadMgr::GetState(const BVThread* thread) {
  const BVMutexLock lock(mutex_);
  return GetEntry(FindThread(thread)).state;
}

void BVThreadMgr::SetState(const BVThread* thread, u32 state) {
  const BVMutexLock lock(mutex_);
  entries_.ElementAt(FindThread(thread)).state = state;
}

i32 BVThreadMgr::CountTaken() const {
  i32 count = 0;
  for (const Entry& entry : entries_) count += entry.state == kTaken;
  return count;
}
