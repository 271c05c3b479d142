/*
 * Applies a formula to colours by setting variables from the channels, running the evaluator and
 * reading the variables back. Because the variables live in the object, a lock covers the whole of
 * this. IsRepeatable decides the route for many colours: when a colour alone settles its result,
 * the base class does the work and clones are allowed; otherwise the columns run strictly in order
 * on this one object.
 */
#include "math/formula/EvaluateTrafo.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "base/platform/Ticks.h"

namespace {

constexpr i32 kChannelNames = 10;

const BVString& GetChannelName(i32 channel) {
  // Made once, at the first call, and kept until the process ends. The channel must be below
  // kChannelNames.
  static const BVString* const names = [] {
    BVString* list = new BVString[kChannelNames];
    for (i32 i = 0; i < kChannelNames; ++i) list[i] = BVString::Format("x%d", i);
    return list;
  }();
  return names[channel];
}

}  // namespace

BVEvaluateTrafo::BVEvaluateTrafo(const BVString& formula) {
  usesXi_ = FormulaContainsToken(formula, kTokenName, "xi");
  // One bracket anywhere sends the whole formula to the matrix evaluator; the other evaluator then
  // stays without a formula.
  hasMatrix_ = FormulaContainsToken(formula, kTokenOpenBracket, "");
  if (hasMatrix_) {
    matrices_.SetFormula(formula);
  } else {
    numbers_.SetFormula(formula);
  }
}

BVVector BVEvaluateTrafo::Apply(const BVVector& in) {
  // ApplyMatrix calls this while it holds the lock, which is why the mutex is recursive.
  const std::lock_guard lock(guard_);
  if (hasMatrix_) {
    matrices_.SetVariable("x", BVMatrix(in));
    matrices_.Evaluate();
    // The formula may change the number of channels: a matrix of 2 rows and 3 columns turns three
    // into two.
    BVVector out = matrices_.GetVariable("x").GetColumn(0);
    out.SetType(in.GetType());
    return out;
  }
  BVVector out = in;
  if (usesXi_) {
    // The whole formula runs once per channel, then once more below for x0 and the others. "xi = 2
    // * xi; x0 = 7" turns 0.25, 0.5 into 0.5, 1 and then into 7, 1.
    for (i32 i = 0; i < out.GetDim(); ++i) {
      numbers_.SetVariable("xi", out[i]);
      numbers_.Evaluate();
      out[i] = numbers_.GetVariable("xi");
    }
  }
  const i32 count = std::min(out.GetDim(), kChannelNames);
  for (i32 i = 0; i < count; ++i) numbers_.SetVariable(GetChannelName(i), out[i]);
  numbers_.Evaluate();
  for (i32 i = 0; i < count; ++i) out[i] = numbers_.GetVariable(GetChannelName(i));
  return out;
}

bool BVEvaluateTrafo::IsRepeatable() const {
  const std::lock_guard lock(guard_);
  if (hasMatrix_) return matrices_.DependsOnlyOn({"x"});
  // While xi runs, the channels still hold those of the colour before.
  if (usesXi_) return numbers_.DependsOnlyOn({"xi"});
  BVArray<BVString> names;
  for (i32 i = 0; i < kChannelNames; ++i) names.Add(GetChannelName(i));
  return numbers_.DependsOnlyOn(names);
}

BVMatrix BVEvaluateTrafo::ApplyMatrix(const BVMatrix& in, BVProgress* progress) {
  const i32 count = in.GetCols();
  if (count < 1 || IsRepeatable()) return BVTrafo::ApplyMatrix(in, progress);
  // Held over all columns, so that no colour of another thread gets in between and changes what
  // the formula remembers.
  const std::lock_guard lock(guard_);
  u32 reported = GetTicks();
  // The first result tells the dimension and type of the whole matrix.
  const BVVector first = Apply(in.GetColumn(0));
  BVMatrix result(first.GetDim(), count, first.GetType());
  result.SetColumn(0, first);
  for (i32 col = 1; col < count; ++col) {
    if (progress && GetTicksSince(reported) > 200) {
      // The loop runs only with two or more columns, so the divisor is at least 1.
      progress->SetProgress(col / (count - 1.0));
      reported = GetTicks();
    }
    result.SetColumn(col, Apply(in.GetColumn(col)));
  }
  return result;
}

BVMatrix BVEvaluateTrafo::ApplyColumns(const BVMatrix& in) {
  return IsRepeatable() ? BVTrafo::ApplyColumns(in) : ApplyMatrix(in);
}

// Null means that a copy would not do, because it would remember on its own. The lock keeps the
// variables still while they are copied.
BVPtr<BVTrafo> BVEvaluateTrafo::CloneForThread() {
  const std::lock_guard lock(guard_);
  return IsRepeatable() ? BVNew<BVEvaluateTrafo>(*this) : nullptr;
}

void BVEvaluateTrafo::SetVariable(const BVString& name, double value) {
  const std::lock_guard lock(guard_);
  if (!hasMatrix_) return numbers_.SetVariable(name, value);
  BVMatrix matrix(1, 1);
  matrix.At(0, 0) = value;
  matrices_.SetVariable(name, matrix);
}

double BVEvaluateTrafo::GetVariable(const BVString& name) const {
  const std::lock_guard lock(guard_);
  // Of a matrix this gives the upper left element.
  return hasMatrix_ ? matrices_.GetVariable(name).Get(0, 0) : numbers_.GetVariable(name);
}

bool BVEvaluateTrafo::UsesName(const BVString& name) const {
  return hasMatrix_ ? matrices_.ContainsToken(kTokenName, name)
                    : numbers_.ContainsToken(kTokenName, name);
}

BVVector BVEvaluateTypeTrafo::Apply(const BVVector& in) {
  BVVector color = in;
  // Makes room for outputs beyond the inputs: "x2 = x0" from one channel to three turns 4 into 4,
  // 0, 4. Surplus channels are cut off after the run.
  color.SetDim(std::max(srcDim_, dstDim_));
  color = BVEvaluateTrafo::Apply(color);
  color.SetDim(dstDim_);
  color.SetType(dstType_);
  return color;
}

// Overridden so that the copy keeps the dimensions and types of this class.
BVPtr<BVTrafo> BVEvaluateTypeTrafo::CloneForThread() {
  const std::lock_guard lock(guard_);
  return IsRepeatable() ? BVNew<BVEvaluateTypeTrafo>(*this) : nullptr;
}
