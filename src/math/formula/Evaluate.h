// Runs formulas over numbers or over matrices. Statements are parted by commas, semicolons or line
// breaks, and the last one is the result; # begins a comment. Variables outlive a run, so a formula
// may count on what it left behind.
//
//   BVEvaluateDouble evaluate;
//   evaluate.SetVariable("x", 0.5);
//   const double y = evaluate.Evaluate("a = 2 * x; a ^ 2.2");
//
// Errors: 19 for text that is no formula, 21 for a variable without a value, 1 for an unknown
// function. Assignments in front of the failing place stay. An evaluator serves one thread at a
// time.
#pragma once

#include "math/formula/Formula.h"
#include "math/linear/Matrix.h"

template <class T>
class BVEvaluateBase {
 public:
  virtual ~BVEvaluateBase() = default;

  void SetFormula(const BVString& text);
  T Evaluate();  // 0 or an empty matrix when there are no statements
  T Evaluate(const BVString& text) {
    SetFormula(text);
    return Evaluate();
  }

  void ClearVariables();
  void SetVariable(const BVString& name, const T& value);
  T GetVariable(const BVString& name) const;

  bool ContainsToken(i32 token, const BVString& word = BVString()) const {
    return FormulaContainsToken(formula_, token, word);
  }
  // True when each run gives the same as long as these variables are the same: the formula reads no
  // others but those that it has written in the same run, and draws no random numbers.
  bool DependsOnlyOn(const BVArray<BVString>& names) const;

 protected:
  virtual T CallFunction(const BVFormulaStep& call, const T* arguments) const = 0;

  const T* FindValue(i32 variable) const { return isSet_[variable] ? &values_[variable] : nullptr; }

 private:
  void MakeRoom();
  [[noreturn]] void RaiseUndefined(const BVString& name) const;

  BVString formula_;
  BVArray<BVFormulaStep> steps_;
  // Names that a formula uses keep their place, with or without a value.
  BVArray<BVString> names_;
  BVArray<T> values_;
  BVArray<u8> isSet_;
  BVArray<T> stack_;
};

extern template class BVEvaluateBase<double>;
extern template class BVEvaluateBase<BVMatrix>;

class BVEvaluateDouble : public BVEvaluateBase<double> {
 protected:
  double CallFunction(const BVFormulaStep& call, const double* arguments) const override;
};

// A number is a matrix of one row and one column. [1 2; 3 4] makes a matrix, M(1, 0) reads one.
class BVEvaluateMatrix : public BVEvaluateBase<BVMatrix> {
 public:
  // Such as [ 1 2; 3 4 ]; `format` prints one number.
  static BVString ToString(const BVMatrix& matrix, const char* format = " %g");

 protected:
  BVMatrix CallFunction(const BVFormulaStep& call, const BVMatrix* arguments) const override;
};
