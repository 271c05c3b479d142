/*
 * Runs formulas as a small stack machine. SetFormula has the text parsed into steps, and Evaluate
 * walks through them once from front to back, pushing values and replacing arguments by results.
 * The CallFunction of the derived class gives operators and functions their meaning for numbers or
 * for matrices. Steps name variables by their index in names_, with values_ and isSet_ running
 * parallel to it, so a name has to keep its place as long as steps refer to it.
 */
#include "math/formula/Evaluate.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>

#include "base/core/Random.h"
#include "math/linear/Algebra.h"

namespace {

using Function = BVFormulaFunction;

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "BVEvaluate", line);
}

// These overloads let the one template of Evaluate serve both types; a double needs no check.
bool IsNumber(double) {
  return true;
}
bool IsNumber(const BVMatrix& m) {
  return m.GetRows() == 1 && m.GetCols() == 1;
}
BVMatrix FromDouble(double value) {
  BVMatrix result(1, 1);
  result.UncheckedAt(0, 0) = value;
  return result;
}
void Assign(double& to, double value) {
  to = value;
}
void Assign(BVMatrix& to, double value) {
  to = FromDouble(value);
}

void MakeMatrix(double*, i32, i32) {}  // formulas over numbers have none
// The elements lie on the stack row by row, and the matrix replaces the first of them. It is built
// apart, because that slot is still read as an element.
void MakeMatrix(BVMatrix* elements, i32 rows, i32 columns) {
  BVMatrix result(rows, columns);
  for (i32 i = 0; i < rows * columns; ++i) result.GetBuffer()[i] = elements[i].Get(0, 0);
  *elements = result;
}

// Each process draws the same numbers, whichever threads ask for them.
double NextRandomFraction() {
  static std::atomic<i32> state{20031};
  // If another thread was faster, the exchange fails and loads the new state into last, and the
  // next one is computed from that. So no two callers take the same step of the sequence. Relaxed
  // order is enough, as no other data hangs on the state.
  i32 last = state.load(std::memory_order_relaxed), next;
  do {
    next = BVRandom::NextState(last);
  } while (!state.compare_exchange_weak(last, next, std::memory_order_relaxed));
  return static_cast<double>(next) / BVRandom::kModulus;
}

// The functions of one number. False for any other.
bool CallNumberFunction(Function function, double x, double& result) {
  switch (function) {
    case Function::kExp:
      result = std::exp(x);
      return true;
    case Function::kSin:
      result = std::sin(x);
      return true;
    case Function::kCos:
      result = std::cos(x);
      return true;
    case Function::kTan:
      result = std::tan(x);
      return true;
    case Function::kAbs:
    case Function::kFabs:
      result = std::fabs(x);
      return true;
    case Function::kLog:
      result = std::log(x);
      return true;
    case Function::kLog10:
      result = std::log10(x);
      return true;
    case Function::kSqrt:
      result = std::sqrt(x);
      return true;
    case Function::kInt:
      // Cuts towards zero: -2.7 becomes -2, and the fraction of -2.5 is -0.5.
      result = std::trunc(x);
      return true;
    case Function::kFrac:
      result = x - std::trunc(x);
      return true;
    case Function::kRnd:
      result = x * NextRandomFraction();
      return true;
    default:
      return false;
  }
}

// A zero divisor gives NaN, also where plain division would give infinity.
double Divide(double a, double b) {
  return b == 0 ? std::numeric_limits<double>::quiet_NaN() : a / b;
}

}  // namespace

// The names known so far go into the parser, so variables set before keep their index. MakeRoom
// has to follow, as the text may bring new names.
template <class T>
void BVEvaluateBase<T>::SetFormula(const BVString& text) {
  formula_ = text;
  steps_ = ParseFormula(text, std::is_same_v<T, BVMatrix>, names_);
  MakeRoom();
  // The number of pushes bounds the height of the stack: steps run once, without jumps, and calls
  // and matrices put one value in place of one or more. "2^3^2" pushes three values and needs
  // three slots.
  i32 pushed = 0;
  for (const BVFormulaStep& step : steps_) {
    pushed += step.kind == BVFormulaStep::kPushNumber || step.kind == BVFormulaStep::kPushVariable;
  }
  stack_ = BVArray<T>(pushed);
}

// Has to run whenever names_ has grown, or an index from a step would reach past the other two
// arrays.
template <class T>
void BVEvaluateBase<T>::MakeRoom() {
  values_.SetSize(names_.GetCount());
  isSet_.SetSize(names_.GetCount());
}

template <class T>
T BVEvaluateBase<T>::Evaluate() {
  T result{};
  T* top = stack_.GetBuffer();  // behind the last value
  T* const values = values_.GetBuffer();
  u8* const isSet = isSet_.GetBuffer();
  const BVArray<BVFormulaStep>& steps = steps_;
  for (const BVFormulaStep& step : steps) {
    switch (step.kind) {
      case BVFormulaStep::kPushNumber:
        Assign(*top++, step.number);
        break;
      case BVFormulaStep::kPushVariable:
        // Can be decided only while running, since a statement in front may have assigned the
        // value.
        if (!isSet[step.variable]) RaiseUndefined(names_.GetData()[step.variable]);
        *top++ = values[step.variable];
        break;
      case BVFormulaStep::kAssign:
        // The value stays on the stack, which is what makes "b = c = 3" work.
        values[step.variable] = top[-1];
        isSet[step.variable] = 1;
        break;
      case BVFormulaStep::kCall: {
        // The arguments lie in the order written, and the result takes the slot of the first. This
        // counts on at least one argument.
        T* const arguments = top - step.count;
        *arguments = CallFunction(step, arguments);
        top = arguments + 1;
        break;
      }
      case BVFormulaStep::kCheckElement:
        // Elements of a matrix have to be single numbers, because MakeMatrix reads just their
        // first entry.
        if (!IsNumber(top[-1])) Raise(BVError::WrongDataType, __LINE__);
        break;
      case BVFormulaStep::kMatrix:
        top -= step.count * step.columns;
        MakeMatrix(top++, step.count, step.columns);
        break;
      case BVFormulaStep::kEndStatement:
        // Takes the value of the statement off the stack; a later statement overwrites the result.
        result = *--top;
        break;
      case BVFormulaStep::kFail:
        // A mistake in the text can come as a step with its error code in count. By then the
        // statements in front of it have run.
        Raise(step.count, __LINE__);
    }
  }
  return result;
}

// The names stay, because the steps still refer to them by index; the formula can run again once
// its variables are set.
template <class T>
void BVEvaluateBase<T>::ClearVariables() {
  values_ = BVArray<T>(names_.GetCount());
  isSet_ = BVArray<u8>(names_.GetCount());
}

template <class T>
void BVEvaluateBase<T>::SetVariable(const BVString& name, const T& value) {
  i32 index = names_.Find(name);
  if (index < 0) {
    // A new name goes to the end, so the indices in the steps remain valid.
    index = names_.GetCount();
    names_.Add(name);
    MakeRoom();
  }
  values_[index] = value;
  isSet_[index] = 1;
}

template <class T>
T BVEvaluateBase<T>::GetVariable(const BVString& name) const {
  const i32 index = names_.Find(name);
  // A name that the formula mentions but that has no value yet fails like an unknown one.
  if (index < 0 || !isSet_[index]) RaiseUndefined(name);
  return values_[index];
}

template <class T>
void BVEvaluateBase<T>::RaiseUndefined(const BVString& name) const {
  BVRaise(BVError::StringInvalid, "BVEvaluate", __LINE__, ("Undefined: " + name).CStr());
}

// Follows the steps in the order they run and marks what is known. In "n = n + 1" n is read before
// it is assigned, so the answer is false unless n is among the names. In "y = x0; x1 = y" y is
// known by the time it is read.
template <class T>
bool BVEvaluateBase<T>::DependsOnlyOn(const BVArray<BVString>& names) const {
  BVArray<u8> known(names_.GetCount());
  for (i32 i = 0; i < names_.GetCount(); ++i) known[i] = names.Find(names_[i]) >= 0;
  for (const BVFormulaStep& step : steps_) {
    if (step.kind == BVFormulaStep::kAssign) known[step.variable] = 1;
    // With two arguments a call may read a matrix.
    const bool reads =
        step.kind == BVFormulaStep::kPushVariable ||
        (step.kind == BVFormulaStep::kCall && step.variable >= 0 && isSet_[step.variable]);
    if (reads && !known[step.variable]) return false;
    if (step.kind == BVFormulaStep::kCall && step.function == Function::kRnd) return false;
  }
  return true;
}

// The header declares both as extern, so their members are generated here. Another type would need
// a line here and its own IsNumber, Assign and MakeMatrix.
template class BVEvaluateBase<double>;
template class BVEvaluateBase<BVMatrix>;

// Tries the meanings for exactly one or two arguments first, then the functions that take a
// varying number. A single argument may fall through, as in max(7).
double BVEvaluateDouble::CallFunction(const BVFormulaStep& call, const double* x) const {
  const i32 count = call.count;
  double result;
  if (count == 1) {
    switch (call.function) {
      case Function::kPlus:
      case Function::kTilde:
        return x[0];
      case Function::kMinus:
        return -x[0];
      case Function::kExclamation:
        return Divide(1, x[0]);
      default:
        break;
    }
    if (CallNumberFunction(call.function, x[0], result)) return result;
  } else if (count == 2) {
    switch (call.function) {
      case Function::kPlus:
        return x[0] + x[1];
      case Function::kMinus:
        return x[0] - x[1];
      case Function::kTimes:
        return x[0] * x[1];
      case Function::kDivide:
        return Divide(x[0], x[1]);
      case Function::kPower:
      case Function::kPow:
        return std::pow(x[0], x[1]);
      case Function::kLess:
        // Comparisons give 1 or 0, so one can go on calculating with them.
        return x[0] < x[1];
      case Function::kGreater:
        return x[0] > x[1];
      case Function::kEqual:
        return x[0] == x[1];
      case Function::kAtan2:
        return std::atan2(x[0], x[1]);
      default:
        break;
    }
  }
  double sum = 0;
  switch (call.function) {
    case Function::kMin:
      // Needs at least one argument, otherwise there would be no element to point to.
      return *std::min_element(x, x + count);
    case Function::kMax:
      return *std::max_element(x, x + count);
    case Function::kSum:
    case Function::kAvg:
      for (i32 i = 0; i < count; ++i) sum += x[i];
      return call.function == Function::kSum ? sum : sum / count;
    case Function::kNorm:
      for (i32 i = 0; i < count; ++i) sum += x[i] * x[i];
      return std::sqrt(sum);
    case Function::kLimit:
      if (count != 3) break;
      // The bounds may come in either order: limit(15, 0, 10) and limit(15, 10, 0) both give 10.
      if (x[0] < x[1] && x[0] < x[2]) return std::min(x[1], x[2]);
      if (x[0] > x[1] && x[0] > x[2]) return std::max(x[1], x[2]);
      return x[0];
    case Function::kIf:
      if (count != 3) break;
      // Both branches have been evaluated as arguments by now, so assignments in either took
      // effect. A condition of 0.4 counts as false, -0.5 as true.
      return std::fabs(x[0]) >= 0.5 ? x[1] : x[2];
    default:
      break;
  }
  // Unknown functions and wrong numbers of arguments end here, also those that left the switch by
  // break.
  Raise(BVError::UndefProc, __LINE__);
}

BVString BVEvaluateMatrix::ToString(const BVMatrix& matrix, const char* format) {
  BVString text = "[";
  for (i32 row = 0; row < matrix.GetRows(); ++row) {
    if (row > 0) text += ';';
    for (i32 col = 0; col < matrix.GetCols(); ++col) {
      // The format brings the space in front of a number, hence the lone space before the closing
      // bracket.
      text += BVString().FromDouble(matrix.Get(row, col), format);
    }
  }
  return text + " ]";
}

BVMatrix BVEvaluateMatrix::CallFunction(const BVFormulaStep& call, const BVMatrix* x) const {
  const BVMatrix& a = x[0];
  if (call.count == 1) {
    switch (call.function) {
      case Function::kPlus:
        return a;
      case Function::kMinus:
        return a * -1;
      case Function::kExclamation:
        return PseudoInverse(a, kNormalEquations, 1e-6);
      case Function::kTilde:
      case Function::kTrans:
        return Transposed(a);
      case Function::kInv:
        return Invert(a);
      case Function::kMin:
        return FromDouble(a.GetMin());
      case Function::kMax:
        return FromDouble(a.GetMax());
      case Function::kSum:
        return FromDouble(a.GetSum());
      case Function::kAvg:
        return FromDouble(a.GetMean());
      case Function::kNorm:
        return FromDouble(a.GetNorm());
      default:
        break;
    }
    double result;
    // These functions are defined for single numbers only; a larger matrix goes on to the error at
    // the end.
    if (IsNumber(a) && CallNumberFunction(call.function, a.Get(0, 0), result)) {
      return FromDouble(result);
    }
  } else if (call.count == 2) {
    const BVMatrix& b = x[1];
    const bool isNumber = IsNumber(b);
    const double number = isNumber ? b.Get(0, 0) : 0;
    switch (call.function) {
      case Function::kPlus:
        // A number on the right applies to all elements. On the left it does not: 2 + [1 2] is a
        // sum of unlike sizes and fails.
        return isNumber ? a + number : a + b;
      case Function::kMinus:
        return isNumber ? a - number : a - b;
      case Function::kTimes:
        return IsNumber(a) ? b * a.Get(0, 0) : isNumber ? a * number : Multiply(a, b);
      case Function::kDivide:
        // The inverse stands on the left, so a / b solves b * x = a: [2; 8] / [2 0; 0 4] gives [1;
        // 2].
        return isNumber ? a / number : Multiply(PseudoInverse(b, kNormalEquations, 1e-6), a);
      case Function::kPower:
        if (isNumber) return Pow(a, number);
        break;
      case Function::kEqual:
        // Compares the matrices as a whole and gives a single 1 or 0.
        return FromDouble(a == b);
      default:
        break;
    }
    // No operator took the call, so it may read an element of a variable, as M(1, 0) does.
    if (const BVMatrix* matrix = call.variable < 0 ? nullptr : FindValue(call.variable)) {
      if (!IsNumber(a) || !isNumber) Raise(BVError::WrongDataType, __LINE__);
      // Indices count from 0 and are rounded: M(0.6, 0.4) reads row 1, column 0.
      const double row = std::trunc(a.Get(0, 0) + 0.5), col = std::trunc(number + 0.5);
      // Tested as doubles before the cast, which is undefined for values beyond the integer range.
      // Put as a negation, the test also turns away NaN.
      if (!(row >= 0 && row < matrix->GetRows() && col >= 0 && col < matrix->GetCols())) {
        Raise(BVError::IndexError, __LINE__);
      }
      return FromDouble(matrix->Get(static_cast<i32>(row), static_cast<i32>(col)));
    }
  }
  Raise(BVError::UndefProc, __LINE__);
}
