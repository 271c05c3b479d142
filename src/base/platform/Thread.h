// Threads of our own, and the registry that keeps them for further use. Start, Stop and Wait may be
// called from any thread; each BVThread runs one job at a time.
#pragma once

#include <atomic>

#include "base/core/Templates.h"
#include "base/platform/Locks.h"

class BVThread;

class BVThreadListener {
 public:
  virtual ~BVThreadListener();
  virtual void ThreadEnded(BVThread* thread) = 0;  // called on that thread
};

// The operating system's side of a thread.
class BVThreadObj {
 public:
  virtual ~BVThreadObj();
  virtual void Create(BVThread* context) = 0;  // runs the context's ThreadMain
  // Waits for the real end of the thread, whoever it calls last included. False when the time ran
  // out. True at once on the thread itself.
  virtual bool Wait(u32 milliseconds) = 0;
};

// Derive from it and write the job in Run, which looks at IsStopRequested now and then. A derived
// class whose job uses its members calls Stop and Wait in its own destructor: in that of BVThread,
// which waits too, they are gone.
class BVThread : public BVObject {
 public:
  BV_CLASS_NAME(BVThread, BVObject)

  BVThread();
  BVThread(const BVThread&) = delete;
  BVThread& operator=(const BVThread&) = delete;
  ~BVThread() override;

  // Raises nothing: GetError tells what went wrong. Error 67 when the last job is still running.
  virtual void Start();
  // Until the job has ended and the listener knows. Never raises what the job raised.
  virtual void Wait(u32 milliseconds = kWaitForever);
  // Gives the job up: it is asked to stop, counts as ended with error 56, and runs out by itself.
  virtual void Kill();
  virtual void Stop();                                   // asks the job to return
  virtual void SetListener(BVThreadListener* listener);  // not owned; set it before Start
  virtual void ThreadMain();

  bool IsRunning() const { return running_; }
  bool IsStopRequested() const { return stopRequested_; }
  BVError GetError() const;  // of the last start or job; code 0 for none

 protected:
  virtual void Run() = 0;

 private:
  void SetError(const BVError& error);

  std::atomic<bool> running_ = false;
  std::atomic<bool> stopRequested_ = false;
  std::atomic<bool> killed_ = false;
  mutable i32 errorLock_ = 0;
  BVError error_;
  BVThreadListener* listener_ = nullptr;
  BVThreadObj* thread_;
};

// Worker threads that wait for their next user. Whoever walks the registry holds its mutex.
class BVThreadMgr : public BVObject {
 public:
  enum State : u32 { kFree = 0, kTaken = 1 };

  static BVThreadMgr* Get();
  BVThreadMgr(const BVThreadMgr&) = delete;
  BVThreadMgr& operator=(const BVThreadMgr&) = delete;
  ~BVThreadMgr() override;

  void AddThread(BVThread* thread, bool adopt, u32 state);
  i32 FindThread(const BVThread* thread);  // -1 when it is not registered
  BVThread* GetThread(i32 index);          // lent
  i32 GetCount();
  u32 GetState(const BVThread* thread);  // error 7 when it is not registered, as SetState
  void SetState(const BVThread* thread, u32 state);
  i32 CountTaken() const;  // the caller holds the mutex
  BVWaitObject* GetMutex() const { return mutex_; }
  // The most workers that an automatic choice takes; 0 is none.
  u32 GetThreadLimit() const { return threadLimit_; }

 private:
  struct Entry {
    using BVRelocatable = Entry;
    BVPtr<BVThread> thread;
    u32 state;
  };

  BVThreadMgr();
  const Entry& GetEntry(i32 index) const { return entries_.GetAt(index); }

  BVArray<Entry> entries_;
  u32 threadLimit_ = 0;
  BVWaitObject* mutex_;
};
