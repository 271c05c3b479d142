// The one way for work that has no progress object at hand, as in decoders and on threads that
// help, to tell the host of the job how far it is, and to ask whether to go on.
//
//   const BVHostScope scope(progress);          // once, where the job begins
//   const BVHostScope pages(progress, 0, 0.5);  // around a step that tells how far it is
//   for (i32 i = 0; i < count; ++i) {
//     AskHost(1.0 * i / count);
//     ...                                       // may ask as well, and knows nothing of the above
//   }
#pragma once

#include <atomic>

#include "base/core/Types.h"

class BVProgress;

// For each portion of work, which should take no more than some milliseconds. The host is called
// ten times a second, on the thread that called the library. The answer that ends the job is raised
// as an error, and raised again by all further calls, as somebody may pass over the first one.
// Without a fraction nothing is said about the progress. The host may run other jobs in this and
// other threads meanwhile, and wait for them: never ask while holding a lock that they need.
void AskHost(double fraction = -1);
// Whether the host has ended the job: then the next call raises its answer again.
bool HasHostEnded();

// Whom AskHost calls on this thread for as long as the scope lives. It is made on the stack; the
// progress is lent, and may be null.
class BVHostScope {
 public:
  explicit BVHostScope(BVProgress* host) : BVHostScope(host, nullptr, 0, -1) {}
  // Fractions lie between these two of the host.
  BVHostScope(BVProgress* host, double start, double end)
      : BVHostScope(host, nullptr, start, end) {}
  // The same for a part of the step that this thread is in.
  BVHostScope(double start, double end);
  // For a thread that helps the one which asks: that sets the flag when the host ends the job.
  explicit BVHostScope(const std::atomic<bool>& hasEnded)
      : BVHostScope(nullptr, &hasEnded, 0, -1) {}
  BVHostScope(const BVHostScope&) = delete;
  BVHostScope& operator=(const BVHostScope&) = delete;
  ~BVHostScope();

 private:
  friend void AskHost(double fraction);
  friend bool HasHostEnded();

  BVHostScope(BVProgress* host, const std::atomic<bool>* flag, double start, double end);
  void Ask(double fraction);

  BVProgress* host_;
  const std::atomic<bool>* flag_;
  double start_, end_;  // the end lies before the start where fractions mean nothing
  BVHostScope* const outer_;
  bool hasEnded_ = false;
};
