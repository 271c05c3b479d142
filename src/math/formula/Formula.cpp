/*
 * Compiles formula text into steps for a stack machine, with operands in front of the operator
 * that takes them. Parser asks Tokens for one token at a time and descends from ParseSum through
 * ParseProduct and ParsePower to ParsePrimary, which comes back to ParseSum for parentheses,
 * arguments and assigned values. Each of these methods starts on the first token of its part and
 * leaves the first token behind it as the current one. A Mistake thrown at any depth ends the
 * reading: Run turns it into a last step, while FormulaContainsToken raises it.
 */
#include "math/formula/Formula.h"

#include <iterator>

namespace {

using Function = BVFormulaFunction;
using Step = BVFormulaStep;

// The position in this table is the value of the function, so table and enum must keep the same
// order; the assertion below compares only their lengths.
constexpr const char* kFunctionNames[] = {
    "+",   "-",     "*",   "/",   "^",     "==",  "<",     ">",    "!",   "~",     "exp",
    "sin", "cos",   "tan", "abs", "fabs",  "log", "log10", "sqrt", "int", "frac",  "rnd",
    "pow", "atan2", "min", "max", "limit", "sum", "avg",   "norm", "if",  "trans", "inv",
};
static_assert(std::size(kFunctionNames) == static_cast<u32>(Function::kUnknown));

// Without a match the loop stops at kUnknown itself. Words from Tokens consist of letters, digits
// and points, so the operator entries are never found this way.
Function FindFunction(const BVString& name) {
  i32 i = 0;
  while (i < static_cast<i32>(Function::kUnknown) && !(name == kFunctionNames[i])) ++i;
  return static_cast<Function>(i);
}

// Deeper ones could only be meant to overflow the stack.
constexpr i32 kMaxDepth = 200;

// What ends the reading of a formula. It becomes a step, and an error only when that runs.
struct Mistake {
  i32 code;
};

bool IsDigit(char c) {
  return (c >= '0' && c <= '9') || c == '.';
}
bool IsLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

class Tokens {
 public:
  explicit Tokens(const char* text) : next_(text) {}

  void Next() {
    bool comment = false;
    for (; *next_; ++next_) {
      const bool lineBreak = *next_ == '\n' || *next_ == '\r';
      if (*next_ == '#') comment = true;
      // A line break ends a comment but is not skipped with it, so it still comes out as a
      // separator.
      if (lineBreak || !(comment || *next_ == ' ' || *next_ == '\t')) break;
    }
    const char* const start = next_;
    // Letters, digits and points run together: 0x1F stays in one piece, and 2x becomes one number,
    // which ReadNumber refuses.
    if (IsDigit(*start) || IsLetter(*start)) {
      while (IsDigit(*next_) || IsLetter(*next_)) ++next_;
      word_ = BVString(start, static_cast<i32>(next_ - start));
      token_ = IsDigit(*start) ? kTokenNumber : kTokenName;
      return;
    }
    token_ = Classify(*start);
    // next_ stays on the closing zero, so further calls give kTokenEnd again instead of running
    // past the text.
    if (token_ == kTokenEnd) return;
    ++next_;
    if (*next_ != '=') return;
    // The shift is 9 - 13 = -4 and turns plus, 13, into 9 and divide, 16, into 12. Both groups of
    // tokens must therefore keep the same order.
    if (token_ >= kTokenPlus && token_ <= kTokenDivide) {
      token_ += kTokenAddAssign - kTokenPlus;
    } else if (token_ == kTokenAssign) {
      token_ = kTokenEqual;
    } else {
      // The = stays for the next call. So <= gives kTokenLess and then kTokenAssign, where
      // ParsePrimary finds no operand and fails.
      return;
    }
    ++next_;
  }

  i32 GetToken() const { return token_; }
  const BVString& GetWord() const { return word_; }  // of a name or number

 private:
  static i32 Classify(char c) {
    switch (c) {
      case 0:
        return kTokenEnd;
      case '\n':
      case '\r':
      case ',':
      case ';':
        return kTokenSeparator;
      case '[':
        return kTokenOpenBracket;
      case ']':
        return kTokenCloseBracket;
      case '(':
        return kTokenOpenParenthesis;
      case ')':
        return kTokenCloseParenthesis;
      case '=':
        return kTokenAssign;
      case '+':
        return kTokenPlus;
      case '-':
        return kTokenMinus;
      case '*':
        return kTokenTimes;
      case '/':
        return kTokenDivide;
      case '^':
        return kTokenPower;
      case '<':
        return kTokenLess;
      case '>':
        return kTokenGreater;
      case '!':
        return kTokenExclamation;
      case '~':
        return kTokenTilde;
    }
    throw Mistake{BVError::FormatErr};
  }

  // Points into the text of the caller, which has to outlive this object.
  const char* next_;
  i32 token_ = kTokenSeparator;
  BVString word_;
};

// Also 0x1F and 0b101. Points after the first one count for nothing.
double ReadNumber(const BVString& word) {
  const char* c = word.CStr();
  i32 base = 10;
  if (c[0] == '0' && (c[1] == 'x' || c[1] == 'X')) base = 16;
  if (c[0] == '0' && (c[1] == 'b' || c[1] == 'B')) base = 2;
  if (base != 10) c += 2;
  double value = 0, scale = 0;
  for (; *c; ++c) {
    if (*c == '.') {
      if (scale == 0) scale = 1;
      continue;
    }
    // Letters count from 10 in either case, so F is 15. In base 10 this makes 1e5 a mistake,
    // because e is 14.
    const i32 digit = *c <= '9' ? *c - '0' : (*c | 0x20) - 'a' + 10;
    if (digit >= base) throw Mistake{BVError::FormatErr};
    // scale is 0 until the point is met. Then it shrinks before each digit: in 1.25 it goes from 1
    // to 0.1 and 0.01, which adds 0.2 and 0.05.
    if (scale == 0) {
      value = value * base + digit;
    } else {
      scale /= base;
      value += digit * scale;
    }
  }
  return value;
}

// Writes each step at the moment when a formula that ran while it was read would take it: so the
// first mistake is the one that counts.
class Parser {
 public:
  Parser(const BVString& text, bool withMatrices, BVArray<BVString>& names)
      : tokens_(text.CStr()), withMatrices_(withMatrices), names_(names) {}

  BVArray<Step> Run() {
    try {
      tokens_.Next();
      while (GetToken() != kTokenEnd) {
        if (GetToken() != kTokenSeparator) {
          ParseSum();
          Add({.kind = Step::kEndStatement});
        }
        // Two statements need a separator between them, so "a b" fails here, after the steps of a
        // are complete. Extra separators make empty statements without steps.
        if (GetToken() != kTokenEnd) Take(kTokenSeparator);
      }
    } catch (const Mistake& mistake) {
      // A statement that breaks off gets no kEndStatement; the failing step follows directly on
      // those already written.
      Add({.kind = Step::kFail, .count = mistake.code});
    }
    return steps_;
  }

 private:
  class Nesting {
   public:
    explicit Nesting(i32& depth) : depth_(depth) {
      // The check comes before the increment because a constructor that throws has no destructor
      // run, and depth_ would stay too high.
      if (depth_ >= kMaxDepth) throw Mistake{BVError::FormatErr};
      ++depth_;
    }
    ~Nesting() { --depth_; }

   private:
    i32& depth_;
  };

  i32 GetToken() const { return tokens_.GetToken(); }
  void Take(i32 token) {
    Expect(token);
    tokens_.Next();
  }
  void Expect(i32 token) const {
    if (GetToken() != token) throw Mistake{BVError::FormatErr};
  }
  void Add(const Step& step) { steps_.Add(step); }
  void AddCall(Function function, i32 count, i32 variable = -1) {
    Add({.kind = Step::kCall, .function = function, .count = count, .variable = variable});
  }
  // Steps refer to names by position, so the list may only grow at its end. Names already in it,
  // also from before this formula, keep their number.
  i32 FindName(const BVString& name) {
    const i32 index = names_.Find(name);
    if (index >= 0) return index;
    names_.Add(name);
    return names_.GetCount() - 1;
  }

  // Comparisons rank with plus and minus, and all group from the left: a < b + 1 means (a < b) +
  // 1.
  void ParseSum() {
    ParseProduct();
    for (;;) {
      Function function;
      switch (GetToken()) {
        case kTokenPlus:
          function = Function::kPlus;
          break;
        case kTokenMinus:
          function = Function::kMinus;
          break;
        case kTokenEqual:
          function = Function::kEqual;
          break;
        case kTokenLess:
          function = Function::kLess;
          break;
        case kTokenGreater:
          function = Function::kGreater;
          break;
        default:
          return;
      }
      tokens_.Next();
      ParseProduct();
      AddCall(function, 2);
    }
  }

  void ParseProduct() {
    ParsePower();
    while (GetToken() == kTokenTimes || GetToken() == kTokenDivide) {
      const Function function = GetToken() == kTokenTimes ? Function::kTimes : Function::kDivide;
      tokens_.Next();
      ParsePower();
      AddCall(function, 2);
    }
  }

  // The call to itself makes powers group from the right: 2^3^2 gives the steps 2 3 2 ^ ^, which
  // is 512. It counts as nesting because a long chain of powers recurses just as parentheses do.
  void ParsePower() {
    ParsePrimary();
    if (GetToken() != kTokenPower) return;
    const Nesting nesting(depth_);
    tokens_.Next();
    ParsePower();
    AddCall(Function::kPower, 2);
  }

  void ParsePrimary() {
    const Nesting nesting(depth_);
    switch (GetToken()) {
      case kTokenName:
        return ParseName();
      case kTokenNumber:
        Add({.kind = Step::kPushNumber, .number = ReadNumber(tokens_.GetWord())});
        return tokens_.Next();
      case kTokenOpenBracket:
        return ParseMatrix();
      case kTokenOpenParenthesis:
        tokens_.Next();
        ParseSum();
        return Take(kTokenCloseParenthesis);
      case kTokenPlus:
        return ParseUnary(Function::kPlus);
      case kTokenMinus:
        return ParseUnary(Function::kMinus);
      case kTokenExclamation:
        return ParseUnary(Function::kExclamation);
      case kTokenTilde:
        return ParseUnary(Function::kTilde);
    }
    throw Mistake{BVError::FormatErr};
  }

  // Takes only a primary, so a sign binds tighter than a power: -2^2 is (-2)^2. The count of 1
  // tells the negation from a subtraction, which has the same function.
  void ParseUnary(Function function) {
    tokens_.Next();
    ParsePrimary();
    AddCall(function, 1);
  }

  void ParseName() {
    // A copy is needed, since reading on replaces the word in tokens_ before FindFunction gets it.
    const BVString name = tokens_.GetWord();
    // Function names enter the list as well: sin(x) adds sin and then x.
    const i32 variable = FindName(name);
    tokens_.Next();
    const i32 token = GetToken();
    if (token == kTokenOpenParenthesis) {
      i32 count = 0;
      // The loop reads at least one argument, so empty parentheses are a mistake. Line breaks are
      // separators too and part arguments like commas.
      do {
        tokens_.Next();
        ParseSum();
        ++count;
      } while (GetToken() == kTokenSeparator);
      Expect(kTokenCloseParenthesis);
      // The step goes in before the next token is read, so a bad character behind the parenthesis
      // fails only after the call. An unknown name is no mistake here; it becomes a call of
      // kUnknown with the position of its name.
      AddCall(FindFunction(name), count, variable);
      return tokens_.Next();
    }
    const bool changes = token >= kTokenAddAssign && token <= kTokenDivideAssign;
    // A plain assignment does not need the old value. a += 2 pushes a and 2, calls plus and
    // assigns the result.
    if (token != kTokenAssign) Add({.kind = Step::kPushVariable, .variable = variable});
    if (token != kTokenAssign && !changes) return;
    tokens_.Next();
    // The whole sum to the right belongs to the assignment, so 2 * a = 3 + 4 puts 7 into a and
    // goes on with 2 * 7.
    ParseSum();
    // The four assigning tokens follow the order of the first four functions: 9 becomes kPlus and
    // 12 becomes kDivide.
    if (changes) AddCall(static_cast<Function>(token - kTokenAddAssign), 2);
    Add({.kind = Step::kAssign, .variable = variable});
  }

  // Blanks part the elements of a row, separators the rows; the first row says how long all are.
  void ParseMatrix() {
    if (!withMatrices_) throw Mistake{BVError::UndefProc};
    i32 rows = 0, columns = 1;
    do {
      tokens_.Next();
      for (i32 i = 0; i < columns; ++i) {
        // An element is a primary, so [1 -2] has two elements, and a sum inside a row needs
        // parentheses.
        ParsePrimary();
        Add({.kind = Step::kCheckElement});
        // Only the first row can raise columns, and it does so while the loop runs. In [1 2; 3 4]
        // the token 2 lengthens the row to two, and the separator stops it.
        if (rows == 0 && GetToken() != kTokenSeparator && GetToken() != kTokenCloseBracket) {
          ++columns;
        }
      }
      ++rows;
    } while (GetToken() == kTokenSeparator);
    // A later row that is too long ends up here on its surplus element; one that is too short has
    // already failed in ParsePrimary.
    Expect(kTokenCloseBracket);
    Add({.kind = Step::kMatrix, .count = rows, .columns = columns});
    tokens_.Next();
  }

  Tokens tokens_;
  const bool withMatrices_;
  BVArray<BVString>& names_;
  BVArray<Step> steps_;
  i32 depth_ = 0;
};

}  // namespace

BVArray<BVFormulaStep> ParseFormula(const BVString& text, bool withMatrices,
                                    BVArray<BVString>& names) {
  return Parser(text, withMatrices, names).Run();
}

bool FormulaContainsToken(const BVString& text, i32 token, const BVString& word) {
  const bool hasWord = token == kTokenName || token == kTokenNumber;
  try {
    for (Tokens tokens(text.CStr());;) {
      tokens.Next();
      // Comes before the test for the end, so that a search for kTokenEnd itself succeeds.
      if (tokens.GetToken() == token && (!hasWord || tokens.GetWord() == word)) return true;
      if (tokens.GetToken() == kTokenEnd) return false;
    }
  } catch (const Mistake& mistake) {
    BVRaise(mistake.code, "BVFormula", __LINE__);
  }
}
