// Does work on another thread while its owner goes on with something else, one piece at a time. The
// thread is started for the first piece and stays for the next ones. One thread at a time owns it.
#pragma once

#include <functional>
#include <memory>

class BVSideThread {
 public:
  BVSideThread();
  BVSideThread(const BVSideThread&) = delete;
  BVSideThread& operator=(const BVSideThread&) = delete;
  // Waits; an error that nobody asked for is forgotten. Work that still runs may give up.
  ~BVSideThread();

  // Waits for the piece before, whose error it raises. Without a free core the work is done here
  // and now. What the function holds is let go on the thread that ran it.
  void Start(std::function<void()> work);
  // Until the last piece is done; raises its error. The host of the job is asked meanwhile.
  void Wait();

 private:
  struct State;

  // Shared, as the thread may still be leaving.
  std::shared_ptr<State> state_;
  bool hasThread_ = false;
};
