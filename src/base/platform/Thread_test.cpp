#include "base/platform/Thread.h"

#include <functional>
#include <gtest/gtest.h>
#include <pthread.h>
#include <stdexcept>
#include <utility>

#include "base/core/Error_test.h"
#include "base/platform/Ticks.h"

namespace {

class Job : public BVThread {
 public:
  explicit Job(std::function<void(Job&)> work) : work_(std::move(work)) {}
  ~Job() override {
    Stop();
    Wait();
  }

 private:
  void Run() override { work_(*this); }
  std::function<void(Job&)> work_;
};

TEST(Thread, KeepsWhatItsJobRaised) {
  struct {
    std::function<void(Job&)> work;
    i32 code;
    const char* message;
  } const cases[] = {
      {[](Job&) {}, BVError::NoErr, ""},
      {[](Job&) { BVRaise(BVError::NotFound, "Test", 1, "gone"); }, BVError::NotFound, "gone"},
      {[](Job&) { throw std::bad_alloc(); }, BVError::MemFullErr, "std::bad_alloc"},
      {[](Job&) { throw std::runtime_error("odd"); }, BVError::UnexpectedErr, "odd"},
      {[](Job&) { throw 1; }, BVError::UnexpectedErr, ""}};
  for (const auto& c : cases) {
    Job job(c.work);
    job.Start();
    job.Wait();
    EXPECT_FALSE(job.IsRunning());
    EXPECT_EQ(job.GetError().GetCode(), c.code);
    EXPECT_STREQ(job.GetError().GetMessage(), c.message);
  }
}

// A request that comes before the job's first line must still reach it.
TEST(Thread, NoStopIsLost) {
  for (int i = 0; i < 200; ++i) {
    Job job([](Job& self) {
      while (!self.IsStopRequested()) SleepTicks(1);
    });
    job.Start();
    job.Stop();
    job.Wait();
  }
}

class Listener : public BVThreadListener {
 public:
  void ThreadEnded(BVThread* thread) override {
    SleepTicks(30);
    told = thread;
    if (releases) thread->Release();
  }
  std::atomic<BVThread*> told = nullptr;
  bool releases = false;
};

TEST(Thread, WaitsUntilTheListenerKnows) {
  Listener listener;
  Job job([](Job&) {});
  job.SetListener(&listener);
  job.Start();
  job.Wait();
  EXPECT_EQ(listener.told, &job);

  const i64 living = BVObject::CountLiving();
  static Listener last;  // is still busy when the object is gone
  last.releases = true;  // the last reference, on the thread itself
  Job* const own = new Job([](Job&) {});
  own->SetListener(&last);
  own->Start();
  const u32 start = GetTicks();
  while (BVObject::CountLiving() > living && GetTicksSince(start) < 100000) SleepTicks(1);
  EXPECT_EQ(BVObject::CountLiving(), living);
}

TEST(Thread, OneJobAtATime) {
  Job job([](Job& self) {
    while (!self.IsStopRequested()) SleepTicks(1);
  });
  job.Start();
  job.Start();
  EXPECT_EQ(job.GetError().GetCode(), BVError::ThreadError);
  const u32 start = GetTicks();
  job.Wait(20);
  EXPECT_GE(GetTicksSince(start), 19u);
  EXPECT_TRUE(job.IsRunning());
  job.Kill();
  EXPECT_FALSE(job.IsRunning());
  job.Wait();
  EXPECT_EQ(job.GetError().GetCode(), BVError::Cancel);
  job.Start();
  EXPECT_EQ(job.GetError().GetCode(), BVError::NoErr);
  EXPECT_TRUE(job.IsRunning());
}

// No thread can begin while one of these lives: none gets a stack of that size.
class NoThreads {
 public:
  NoThreads() {
    pthread_getattr_default_np(&before_);
    pthread_attr_t huge = before_;
    pthread_attr_setstacksize(&huge, size_t{1} << 48);
    EXPECT_EQ(pthread_setattr_default_np(&huge), 0);
  }
  ~NoThreads() { pthread_setattr_default_np(&before_); }
  NoThreads(const NoThreads&) = delete;
  NoThreads& operator=(const NoThreads&) = delete;

 private:
  pthread_attr_t before_;
};

TEST(Thread, NobodyWaitsForOneThatCouldNotBegin) {
  i32 runs = 0;
  Job job([&](Job&) { ++runs; });
  {
    const NoThreads none;
    job.Start();
    EXPECT_EQ(job.GetError().GetCode(), BVError::UnexpectedErr);
    EXPECT_FALSE(job.IsRunning());
    job.Wait();
  }
  job.Start();
  job.Wait();
  EXPECT_EQ(runs, 1);
}

TEST(ThreadMgr, KeepsThreadsAndTheirStates) {
  BVThreadMgr* const threads = BVThreadMgr::Get();
  Job* const a = new Job([](Job&) {});
  const Job b([](Job&) {});
  threads->AddThread(a, true, BVThreadMgr::kFree);
  EXPECT_EQ(a->GetRefCount(), 1u);
  EXPECT_EQ(threads->GetThread(threads->FindThread(a)), a);
  threads->SetState(a, BVThreadMgr::kTaken);
  EXPECT_EQ(threads->GetState(a), u32{BVThreadMgr::kTaken});
  EXPECT_EQ(threads->CountTaken(), 1);
  EXPECT_EQ(threads->FindThread(&b), -1);
  EXPECT_ERROR(BVError::IndexError, threads->GetState(&b));
  EXPECT_ERROR(BVError::IndexError, threads->SetState(&b, 0));
  threads->Release();
  EXPECT_EQ(BVThreadMgr::Get()->GetCount(), 0) << "a new registry";
  BVThreadMgr::Get()->Release();
}

}  // namespace
