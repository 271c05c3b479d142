/*
 * Passes progress reports up a chain of objects, each changing or holding back what it gets before
 * it calls its parent. BVSubProgress maps its own 0 to 1 into a range of the parent: half of a
 * part from 0.2 to 0.6 arrives as 0.4. A null parent or target ends the chain quietly.
 */
#include "base/core/Progress.h"

#include <algorithm>

#include "base/platform/Ticks.h"

void BVProgressEx::SetProgressTimed(double target, i32 duration) {
  constexpr i32 kStep = 50;
  // Progress never moves back here; a target already reached returns at once without a report.
  if (value_ >= target) return;
  if (duration >= kStep) {
    const double start = value_;
    const u32 began = GetTicks();
    for (double done = 0; done < 1;) {
      SleepTicks(kStep);
      // The fraction comes from the clock and not from counting sleeps, so sleeping too long adds
      // no delay that builds up.
      done = std::min(1.0, static_cast<double>(GetTicksSince(began)) / duration);
      SetProgress((1 - done) * start + done * target);
    }
  }
  SetProgress(target);
}

void BVSubProgress::SetProgress(double fraction) {
  // A negative fraction goes up unmapped and leaves `value_` alone.
  const bool asksOnly = fraction < 0;
  if (!asksOnly) value_ = fraction;
  if (parent_) parent_->SetProgress(asksOnly ? fraction : MapValue());
}

void BVSubProgress::SetStatusText(const BVString& text) {
  if (parent_) parent_->SetStatusText(text);
}

void BVSubProgress::StepTo(double newEnd) {
  start_ = std::clamp(value_, std::min(start_, end_), std::max(start_, end_));
  end_ = newEnd;
  SetProgress(0);
}

void BVSubProgress::AddStep(double weight) {
  // The leading 0 is the start of the first step, so n steps need n + 1 entries.
  if (steps_.IsEmpty()) steps_.Add(0);
  steps_.Add(weight);
}

void BVSubProgress::NormalizeSteps() {
  const i32 count = steps_.GetCount();
  if (count < 2) return;
  double* steps = steps_.GetBuffer();
  // Weights 1 and 3 are stored as 0, 1, 3, add up to 0, 1, 4 and become the boundaries 0, 0.25, 1.
  for (i32 i = 1; i < count; ++i) steps[i] += steps[i - 1];
  const double sum = steps[count - 1];
  for (i32 i = 0; i < count; ++i) steps[i] /= sum;
}

void BVSubProgress::SetStep(i32 index) {
  currentStep_ = index;
  SetRange(steps_.GetAt(index), steps_.GetAt(index + 1));
}

void BVSubProgress::NextStep() {
  if (currentStep_ + 1 < GetStepCount()) return SetStep(currentStep_ + 1);
  ++currentStep_;
  // Behind the last step the range is empty, so further reports stay at 1.
  SetRange(1, 1);
}

void BVFilterProgress::SetProgress(double fraction) {
  if (blockProgress_) return ReportBlocked();
  if (parent_) parent_->SetProgress(fraction);
}

void BVFilterProgress::SetStatusText(const BVString& text) {
  if (blockStatusText_) return ReportBlocked();
  if (parent_) parent_->SetStatusText(text);
}

void BVFilterProgress::ReportBlocked() {
  // The -1 replaces the blocked report, so the parent can still cancel.
  if (parent_ && reportBlocked_) parent_->SetProgress(-1);
}

void BVProgressInterface::SetProgress(double fraction) {
  if (target_) target_->SetProgress(fraction);
}

void BVProgressInterface::SetStatusText(const char* text) {
  if (target_) target_->SetStatusText(text);
}
