// The text of a formula as a list of steps, which BVEvaluateBase runs. Formulas come from profiles
// and settings; each is read once, however often it runs.
//
// A mistake in the text becomes a step that fails: what stands in front of it still takes effect,
// and only a formula that runs can raise its error.
#pragma once

#include "base/core/String.h"

enum BVFormulaToken : i32 {
  kTokenEnd = 0,
  kTokenSeparator = 1,  // , ; and line breaks
  kTokenName = 2,
  kTokenNumber = 3,
  kTokenOpenBracket = 4,
  kTokenCloseBracket = 5,
  kTokenOpenParenthesis = 6,
  kTokenCloseParenthesis = 7,
  kTokenAssign = 8,
  kTokenAddAssign = 9,
  kTokenSubtractAssign = 10,
  kTokenMultiplyAssign = 11,
  kTokenDivideAssign = 12,
  kTokenPlus = 13,
  kTokenMinus = 14,
  kTokenTimes = 15,
  kTokenDivide = 16,
  kTokenPower = 17,
  kTokenEqual = 18,
  kTokenLess = 19,
  kTokenGreater = 20,
  kTokenExclamation = 21,
  kTokenTilde = 22,
};

// Operators and functions, in the order of their names in Formula.cpp.
enum class BVFormulaFunction : u8 {
  kPlus,
  kMinus,
  kTimes,
  kDivide,
  kPower,
  kEqual,
  kLess,
  kGreater,
  kExclamation,
  kTilde,
  kExp,
  kSin,
  kCos,
  kTan,
  kAbs,
  kFabs,
  kLog,
  kLog10,
  kSqrt,
  kInt,
  kFrac,
  kRnd,
  kPow,
  kAtan2,
  kMin,
  kMax,
  kLimit,
  kSum,
  kAvg,
  kNorm,
  kIf,
  kTrans,
  kInv,
  kUnknown,
};

struct BVFormulaStep {
  enum Kind : u8 {
    kPushNumber,
    kPushVariable,
    kAssign,        // the top value stays
    kCall,          // takes `count` values, leaves one
    kCheckElement,  // the top value must be a single number
    kMatrix,        // takes `count` rows of `columns` numbers
    kEndStatement,  // takes the result
    kFail,          // with the error `count`
  };
  Kind kind;
  BVFormulaFunction function = BVFormulaFunction::kUnknown;
  i32 count = 0;
  i32 columns = 0;
  i32 variable = -1;  // position in the list of names; calls of operators have none
  double number = 0;
};

// Adds the names that the formula uses to the list. Only some formulas may hold matrices.
BVArray<BVFormulaStep> ParseFormula(const BVString& text, bool withMatrices,
                                    BVArray<BVString>& names);

// Whether the text has such a token; names and numbers must be the same as well. A character that
// no token begins with is error 19 when it is met before.
bool FormulaContainsToken(const BVString& text, i32 token, const BVString& word);
