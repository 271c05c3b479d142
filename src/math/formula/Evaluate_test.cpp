/*
 * Tests the language of the formulas through its two evaluators: results, error codes, and what
 * outlives a run. The tables run text after text, and in those for correct results one evaluator
 * serves all rows, so a variable assigned in one row is still there in the next.
 */
#include "math/formula/Evaluate.h"

#include <cmath>
#include <string>

#include "base/core/Error_test.h"

namespace {

TEST(Evaluate, Numbers) {
  // Some rows pin down how text is read. Powers group from the right, so 2^3^2 is 2^9 = 512. A
  // sign binds tighter than a power, so -2^2 is 4, and a comparison tighter than a sum, so 1 < 2 +
  // 1 is 2. A second decimal point is skipped: 1.2.3 counts as 1.23.
  const struct {
    const char* text;
    double result;
  } kCases[] = {
      {"", 0},
      {" ;;\n# nothing", 0},
      {"x = 1 # note = 7\nx + 1", 2},
      {"2^3^2", 512},
      {"-2^2", 4},
      {"1 < 2 + 1", 2},
      {"8 / 2 / 2 - 1 - 1", 0},
      {"a = 3; a += 2; a *= 4; a -= 2; a /= 3; a", 6},
      {"b = c = 3, 2 * (a = b + c)", 12},
      {"0x1F + 0b101 + .5 + 1.2.3", 37.73},
      {"a.b = 2; a.b", 2},
      {"if(0.4, 1, 2) + if(-0.5, 10, 20)", 12},
      {"if(0, z = 1, z = 2); z", 2},
      {"limit(5, 10, 0) + limit(15, 0, 10) + limit(-1, 10, 0)", 15},
      {"int(-2.7) + 10 * frac(-2.5)", -7},
      {"min(3; 1, 2) + max(7) + avg(1, 2, 6) + norm(3, 4) + sum(1)", 17},
      {"(2 < 3) + (3 < 3) + (3 == 3) + (3 > 2)", 3},
      {"!4 + ~1 - +1 + abs(-1) + sqrt(4) + log10(100) + pow(2, 3)", 13.25},
      {"4 * atan2(1, 1) - 2 * 1.5707963267948966", 0},
  };
  BVEvaluateDouble evaluate;
  for (const auto& [text, result] : kCases) {
    EXPECT_NEAR(evaluate.Evaluate(text), result, 1e-12) << text;
  }
  // Division by zero gives NaN without raising an error.
  EXPECT_TRUE(std::isnan(evaluate.Evaluate("1 / 0")) && std::isnan(evaluate.Evaluate("!0")));
  for (i32 i = 0; i < 100; ++i) {
    const double x = evaluate.Evaluate("rnd(2)");
    EXPECT_TRUE(x > 0 && x < 2);
  }
}

TEST(Evaluate, Mistakes) {
  // Code 19 stands for text that cannot be read, 21 for a variable without a value, 1 for a
  // function that does not exist or not with these arguments.
  const struct {
    const char* text;
    i32 code;
  } kCases[] = {
      {"1 2", 19},    {"1e5", 19},    {"0b12", 19},  {"$", 19},        {"(1", 19},
      {"max()", 19},  {"1 <= 2", 19}, {"max(1", 19}, {"* 2", 19},      {"nobody", 21},
      {"n += 1", 21}, {"[1 2]", 1},   {"Sin(1)", 1}, {"sin(1, 2)", 1}, {"limit(5, 0)", 1},
  };
  for (const auto& [text, code] : kCases) {
    // A fresh evaluator for each row, so that the a checked below comes from this very text.
    BVEvaluateDouble evaluate;
    EXPECT_ERROR(code, evaluate.Evaluate(BVString("a = 1; ") + text)) << text;
    EXPECT_EQ(evaluate.GetVariable("a"), 1) << text;  // what stands in front took effect
  }
  try {
    // Names differ by case, and the message tells which one was missing.
    BVEvaluateDouble().Evaluate("X = 2; x");
    FAIL();
  } catch (const BVError& error) {
    EXPECT_STREQ(error.GetMessage(), "Undefined: x");
  }
  // Text from outside must not overflow the stack.
  for (const char* piece : {"(", "-", "2^", "a=", "max(", "["}) {
    std::string deep;
    for (i32 i = 0; i < 100000; ++i) deep += piece;
    // Nesting 100000 deep has to end as an ordinary error, for each kind of piece that can nest.
    EXPECT_ERROR(19, BVEvaluateMatrix().Evaluate((deep + "1").c_str())) << piece;
  }
  // The limit must still leave room for 150 brackets within each other.
  EXPECT_EQ(
      BVEvaluateDouble().Evaluate((std::string(150, '(') + "1" + std::string(150, ')')).c_str()),
      1);
}

TEST(Evaluate, RunsAgainWithOtherVariables) {
  BVEvaluateDouble evaluate;
  evaluate.SetFormula("count = count + step");
  evaluate.SetVariable("count", 0);
  evaluate.SetVariable("step", 2);
  evaluate.Evaluate();
  // The copy takes over formula and variables, then goes its own way: it counts from 2 to 4 while
  // the original stays at 2.
  BVEvaluateDouble copy = evaluate;
  EXPECT_EQ(copy.Evaluate(), 4);
  EXPECT_EQ(evaluate.GetVariable("count"), 2);
  evaluate.ClearVariables();
  // The formula is still there after clearing, but count has no value to start from.
  EXPECT_ERROR(21, evaluate.Evaluate());
  EXPECT_TRUE(evaluate.ContainsToken(kTokenName, "step"));
  // Names are compared as a whole, so a part of one is not found.
  EXPECT_FALSE(evaluate.ContainsToken(kTokenName, "ste") || evaluate.ContainsToken(kTokenTimes));
}

TEST(Evaluate, Matrices) {
  // M from the second row is used by later ones, and by the mistakes below. In brackets a space
  // parts elements, so [1 -2] has two of them, while (1 - 2) in parentheses is one.
  const struct {
    const char *text, *result;
  } kCases[] = {
      {"", "[ ]"},
      {"M = [1 2; 3 4]", "[ 1 2; 3 4 ]"},
      {"[1 -2]", "[ 1 -2 ]"},
      {"[1 (1 - 2) 0x10]", "[ 1 -1 16 ]"},
      {"[1, 2\n3]", "[ 1; 2; 3 ]"},
      {"M(1, 0)", "[ 3 ]"},
      {"M(0.6, 0.4)", "[ 3 ]"},
      {"~M", "[ 1 3; 2 4 ]"},
      {"(M == M) - (M == 1)", "[ 1 ]"},
      {"[1 2] * [3; 4]", "[ 11 ]"},
      {"[1 2] ^ 2 + 1", "[ 2 5 ]"},
      {"2 * [1 2] * 3 / 2", "[ 3 6 ]"},
      {"-M + M", "[ 0 0; 0 0 ]"},
      {"inv([2 1; 0 4]) + ![0.5 0; 0 1] + 1", "[ 3.5 0.875; 1 2.25 ]"},
      {"[2; 8] / [2 0; 0 4]", "[ 1; 2 ]"},
      {"sum(M) + max(M) - min(M) + avg(M) + norm([3 4]) + sqrt(4)", "[ 22.5 ]"},
  };
  BVEvaluateMatrix evaluate;
  for (const auto& [text, result] : kCases) {
    EXPECT_STREQ(BVEvaluateMatrix::ToString(evaluate.Evaluate(text)).CStr(), result) << text;
  }
  // Code 10 is for an element or index that is no single number, 7 for an index outside the
  // matrix, 23 for sizes that do not fit. Functions such as max take a single matrix here, so
  // max(1, 2) is unknown.
  const struct {
    const char* text;
    i32 code;
  } kMistakes[] = {
      {"[[1 2]]", 10},   {"M([1 2], 0)", 10}, {"M(2, 0)", 7},   {"M(0, -2)", 7},
      {"[1 2; 3]", 19},  {"[1; 2 3]", 19},    {"[]", 19},       {"[1 2", 19},
      {"2 + [1 2]", 23}, {"[1 2] / 0", 22},   {"M ^ M", 1},     {"sin(M)", 1},
      {"1 < 2", 1},      {"max(1, 2)", 1},    {"inv([0])", 24}, {"M(1, 2, 3)", 1},
  };
  for (const auto& [text, code] : kMistakes) EXPECT_ERROR(code, evaluate.Evaluate(text)) << text;
}

}  // namespace
