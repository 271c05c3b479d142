// How long operations tell how far they are. Each step of the work hands its own 0 to 1 to the step
// above, which knows where that part lies in the whole; the top of the chain belongs to the caller
// and cancels by throwing a BVError out of a report, so everything here lets errors pass.
//
// Progress objects live on the stack of the operation that reports and own nothing above them. One
// chain serves one thread at a time.
#pragma once

#include "base/core/String.h"

class BVProgress {
 public:
  virtual ~BVProgress() = default;
  // 0 to 1. A fraction of -1 says nothing about the progress and only asks whether to cancel.
  virtual void SetProgress(double fraction) = 0;
  virtual void SetStatusText(const BVString& text) {}
};

// Remembers the last fraction.
class BVProgressEx : public BVProgress {
 public:
  void SetProgress(double fraction) override { value_ = fraction; }
  // Moves to the target in small steps while something outside the program works; blocks for that
  // many milliseconds.
  void SetProgressTimed(double target, i32 duration);
  virtual double MapValue() const { return value_; }

 protected:
  double value_ = 0;
};

// A part of the parent's range. Work in several parts calls StepTo before each with the parent's
// fraction at which the part ends; or it adds a weight for each part, then NormalizeSteps, SetStep
// (0), and NextStep between the parts.
class BVSubProgress : public BVProgressEx {
 public:
  BVSubProgress(BVProgress* parent, double start, double end)
      : parent_(parent), start_(start), end_(end) {}

  void SetProgress(double fraction) override;
  void SetStatusText(const BVString& text) override;
  double MapValue() const override { return start_ + (end_ - start_) * value_; }

  void SetRange(double start, double end) { start_ = start, end_ = end; }
  void GetRange(double& start, double& end) const { start = start_, end = end_; }
  // A new part, from where the work stands to `newEnd`.
  void StepTo(double newEnd);

  void ClearSteps() { steps_.RemoveAll(); }
  void AddStep(double weight);
  void NormalizeSteps();
  void SetStep(i32 index);
  void NextStep();
  i32 GetStepCount() const { return steps_.GetCount() - 1; }

 private:
  BVProgress* parent_;
  double start_, end_;
  BVArray<double> steps_;  // weights, then the boundaries of the steps
  i32 currentStep_ = 0;
};

// Keeps parts of the reports from the parent; those may still ask whether to cancel.
class BVFilterProgress : public BVProgress {
 public:
  explicit BVFilterProgress(BVProgress* parent) : parent_(parent) {}

  void SetBlockProgress(bool block) { blockProgress_ = block; }
  void SetBlockStatusText(bool block) { blockStatusText_ = block; }
  void SetReportBlocked(bool report) { reportBlocked_ = report; }

  void SetProgress(double fraction) override;
  void SetStatusText(const BVString& text) override;

 private:
  void ReportBlocked();

  BVProgress* parent_;
  bool blockProgress_ = false, blockStatusText_ = false, reportBlocked_ = false;
};

// What an outside plug-in gets to report to.
class BVProgressInterface {
 public:
  explicit BVProgressInterface(BVProgress* target) : target_(target) {}
  virtual ~BVProgressInterface() = default;
  virtual void SetProgress(double fraction);
  virtual void SetStatusText(const char* text);

 private:
  BVProgress* target_;
};
