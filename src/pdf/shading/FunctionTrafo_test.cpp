/*
 * Builds functions from short PDF texts and compares what Apply answers with numbers worked out by
 * hand. The fixture's helpers parse the text in its document and pass it to NewPDFFunctionTrafo,
 * so that reading and evaluation are tested together. Later tests turn to errors, the trace, and
 * the limits on size, depth and work.
 */
#include "pdf/shading/FunctionTrafo.h"

#include <cmath>
#include <gtest/gtest.h>
#include <vector>

#include "base/core/Error_test.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/Limits.h"
#include "pdf/shading/FunctionTrafo_test.h"

namespace {

using Numbers = std::vector<double>;

BVVector ToVector(const Numbers& numbers) {
  return BVVector(static_cast<i32>(numbers.size()), 0, numbers.data());
}

Numbers Apply(BVTrafo& trafo, const Numbers& in) {
  const BVVector out = trafo.Apply(ToVector(in));
  return Numbers(out.begin(), out.end());
}

void ExpectNear(const Numbers& expected, const Numbers& found, double tolerance = 1e-12) {
  // The sizes must agree before the loop indexes both. The assertion leaves only this helper, and
  // the test goes on.
  ASSERT_EQ(expected.size(), found.size());
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(expected[i], found[i], tolerance) << i;
}

class PDFFunction : public testing::Test {
 protected:
  BVPtr<PDFFunctionTrafo> Make(const std::string& syntax) {
    return NewPDFFunctionTrafo(MakeValue(doc_, syntax));
  }
  BVPtr<PDFFunctionTrafo> MakeSampled(const std::string& entries, const std::string& data) {
    return NewPDFFunctionTrafo(MakeStream(doc_, "<</FunctionType 0" + entries + ">>", data));
  }
  // The added pop removes the input, so that a program starts with an empty stack. Each pair in
  // the range makes one output, and is wide enough not to cut off results such as 1e10.
  BVPtr<PDFFunctionTrafo> MakeCalculator(const std::string& program, i32 outputs = 1) {
    std::string range;
    for (i32 i = 0; i < outputs; ++i) range += " -99999999999 99999999999";
    return NewPDFFunctionTrafo(MakeStream(
        doc_, "<</FunctionType 4/Domain[0 1]/Range[" + range + "]>>", "{pop " + program + "}"));
  }

  PDFDoc doc_;
};

TEST_F(PDFFunction, ExponentialDefaultsAndRange) {
  const auto plain = Make("<</FunctionType 2/Domain[0 1]/N 2>>");
  EXPECT_EQ(1, plain->GetDstDim(1));
  ExpectNear({0.25}, Apply(*plain, {0.5}));
  // 7 is cut to the end of the domain, 1, before the power is taken.
  ExpectNear({1}, Apply(*plain, {7}));
  // The domain is given backwards, which clipping allows. A quarter of the way from C0 to C1 is 0
  // + 0.25, 1 - 0.25 and 0.25 * 0.5.
  const auto tint = Make("<</FunctionType 2/Domain[1 0]/N 1/C0[0 1 0]/C1[1 0 .5]>>");
  ExpectNear({0.25, 0.75, 0.125}, Apply(*tint, {0.25}));
  // There is no Range in the file: these ends come from C0, C1 and the powers at the ends of the
  // domain.
  EXPECT_EQ(ToVector({0, 0, 0}), tint->GetRangeMin());
  EXPECT_EQ(ToVector({1, 1, 0.5}), tint->GetRangeMax());
  ExpectNear({0.6}, Apply(*Make("<</FunctionType 2/Domain[0 1]/N 1/Range[.2 .6]>>"), {0.9}));
  // Without a range nothing cuts off what lies beyond the two colours.
  const auto wide = Make("<</FunctionType 2/Domain[-10 100]/N 2/C0[1]/C1[.99]>>");
  // 50 squared is 2500, and 1 + 2500 * (0.99 - 1) is -24, far outside C0 and C1.
  ExpectNear({1 - 0.01 * 2500}, Apply(*wide, {50}));
  EXPECT_NEAR(1 - 0.01 * 10000, wide->GetRangeMin()[0], 1e-9);
  // 0 to a negative power and what comes of it are no reason to hand on numbers that are none.
  ExpectNear({0}, Apply(*Make("<</FunctionType 2/Domain[0 1]/N -1/C0[0]/C1[0]>>"), {0}));
  // Two inputs against one pair of the domain fail in the clipping.
  EXPECT_ERROR(BVError::IndexError, plain->Apply(BVVector(2)));
}

TEST_F(PDFFunction, StitchingChoosesTheUpperFunctionAtABound) {
  const auto stitched = Make(
      "<</FunctionType 3/Domain[0 1]/Bounds[.5]/Encode[0 1 1 0]/Functions["
      "<</FunctionType 2/Domain[0 1]/N 1/C0[0]/C1[.4]>><</FunctionType 2/Domain[0 1]/N 1>>]>>");
  // 0.25 is halfway through the first part, and 0.5 * 0.4 is 0.2. At 0.5 the second function takes
  // over, whose Encode runs backwards: 0.5 becomes 1, 0.75 becomes 0.5 and 1 becomes 0.
  for (const auto& [in, out] : {std::pair{0.25, 0.2}, {0.5, 1.0}, {0.75, 0.5}, {1.0, 0.0}}) {
    ExpectNear({out}, Apply(*stitched, {in}));
  }
  // The larger of the upper ends of the two functions, 0.4 and 1.
  EXPECT_EQ(ToVector({1}), stitched->GetRangeMax());
  // A function of a type that there is not answers its input.
  const auto partly = Make(
      "<</FunctionType 3/Domain[0 1]/Bounds[.5]/Encode[0 1 0 .5]/Range[0 1]/Functions["
      "<</FunctionType 2/Domain[0 1]/N 1>><</FunctionType 5>>]>>");
  // 0.75 is halfway from 0.5 to 1, and Encode puts it halfway from 0 to 0.5. With no function to
  // call, that 0.25 is the answer.
  ExpectNear({0.25}, Apply(*partly, {0.75}));
  EXPECT_FALSE(Make("<</FunctionType 5>>"));
}

TEST_F(PDFFunction, SampledReadsAnyWidth) {
  const std::string entries = "/Domain[0 1]/Range[0 1]/Size[3]/BitsPerSample ";
  // With three samples, the input 0.25 lies at 0.25 * 2 = 0.5, halfway between the first two; 0.5
  // hits the middle one exactly.
  ExpectNear({0.5}, Apply(*MakeSampled(entries + "1", "\x40"), {0.25}));
  ExpectNear({10 / 15.0}, Apply(*MakeSampled(entries + "4", "\x0a\xf0"), {0.5}));
  ExpectNear({0xabc / 4095.0},
             Apply(*MakeSampled(entries + "12", {"\0\x0a\xbc\xff\xf0", 5}), {0.5}));
  ExpectNear({0.5},
             Apply(*MakeSampled(entries + "32", std::string(4, 0) + std::string(8, -1)), {0.25}));
  // One bit more than the widest sample allowed, and below it one less than the narrowest.
  EXPECT_ERROR(BVError::ArgErr, MakeSampled(entries + "33", "abc"));
  EXPECT_ERROR(BVError::ArgErr, MakeSampled(entries + "0", "abc"));
}

TEST_F(PDFFunction, SampledHasItsFirstInputRunFastest) {
  // At each point: ten times the second input and the first one.
  const auto table = MakeSampled("/Domain[0 2 0 1]/Range[0 255 0 255]/Size[3 2]/BitsPerSample 8",
                                 {"\0\0\0\1\0\2\12\0\12\1\12\2", 12});
  for (const Numbers& in : {Numbers{0, 0}, {1, 0}, {2, 1}, {1.5, 1}, {0, 0.5}}) {
    ExpectNear({10 * in[1], in[0]}, Apply(*table, in));
  }
}

// As Ghostscript and Poppler draw it.
TEST_F(PDFFunction, SampledMixesAllCornersOfACell) {
  const auto table =
      MakeSampled("/Domain[0 1 0 1]/Range[0 1]/Size[2 2]/BitsPerSample 8", {"\xff\0\0\xff", 4});
  // All four corners weigh a quarter at the centre, and two of them are 1. Mixing only the two
  // corners on one diagonal would give 1 or 0.
  ExpectNear({0.5}, Apply(*table, {0.5, 0.5}));
  ExpectNear({0.75 * 0.5 + 0.25 * 0.5}, Apply(*table, {0.25, 0.5}));
}

TEST_F(PDFFunction, SampledEncodesAndDecodes) {
  const auto table =
      MakeSampled("/Domain[-1 1]/Range[0 60]/Size[4]/BitsPerSample 8/Encode[3 0]/Decode[100 0]",
                  {"\0\x33\x66\xff", 4});
  // Encode turns the axis round: -1 goes to place 3, the last sample, whose 1 Decode turns into 0.
  ExpectNear({0}, Apply(*table, {-1}));
  // 1/3 is two thirds of the way through the domain, so its place is 3 - 2 = 1.
  ExpectNear({60}, Apply(*table, {1.0 / 3}));             // 80 before the range
  // -2/3 is a sixth of the way through the domain, so its place is 3 - 0.5 = 2.5.
  ExpectNear({30}, Apply(*table, {-1.0 / 3 - 1.0 / 3}));  // between 60 and 0
  // One sample leaves no distance to divide by, and each input gets the same answer.
  const auto point = MakeSampled("/Domain[0 1]/Range[0 1]/Size[1]/BitsPerSample 8", "\x33");
  ExpectNear({0.2}, Apply(*point, {0.7}));
}

TEST_F(PDFFunction, SampledForgivesAMissingEnd) {
  // Three points with two outputs need six bytes, and three are there. The second point has its
  // first output only, the third point has none.
  const auto table =
      MakeSampled("/Domain[0 1]/Range[0 1 0 1]/Size[3]/BitsPerSample 8", "\xff\xff\xff");
  ExpectNear({1, 0}, Apply(*table, {0.5}));
  ExpectNear({0, 0}, Apply(*table, {1}));
}

// Some results are easy to break. Halves round away from zero, so -2.5 gives -3. 7 -2 idiv drops
// the fraction and gives -3, and -7 2 mod keeps the sign of -7. A shift by 33 acts as one by 1,
// and a roll of three by 301 as one by 1, since 301 = 100 * 3 + 1. -2 to the power .5 gives 0
// instead of an error.
TEST_F(PDFFunction, CalculatorOperators) {
  struct {
    const char* program;
    // What the program leaves, from the bottom of the stack to its top.
    Numbers stack;
  } const cases[] = {
      {"2 3 add", {5}},
      {"100000 100000 mul", {1e10}},
      {"-7 abs -7.5 abs 3 neg", {7, 7.5, -3}},
      {"0 -1 atan -1 0 atan 1 1 atan", {180, 270, 45}},
      {"-2 3 exp -2 .5 exp 9 .5 exp", {-8, 0, 3}},
      {"-2.5 round 2.5 round 7 ceiling 6.1 ceiling -6.1 floor -6.9 truncate",
       {-3, 3, 7, 7, -7, -6}},
      {"-6.9 cvi 2 idiv 7 -2 idiv -7 2 mod", {-3, -3, -1}},
      {"-2147483648 -1 idiv -2147483648 -1 mod", {2147483648, 0}},
      {"-8 1 bitshift -8 -1 bitshift 1 33 bitshift", {-16, -4, 2}},
      {"5 not 6 3 and 6 3 or 6 3 xor", {-6, 2, 7, 5}},
      {"30 sin 60 cos 100 log 1 ln 16 sqrt 1 4 div", {0.5, 0.5, 2, 0, 4, 0.25}},
      {"1 2 3 3 1 roll", {3, 1, 2}},
      {"1 2 3 3 -1 roll", {2, 3, 1}},
      {"1 2 3 3 301 roll 9 0 5 roll", {3, 1, 2, 9}},
      {"4 5 2 copy 2 index exch pop dup", {4, 5, 4, 5, 5}},
      {"1 2 lt {3} if 1 1.0 eq {4} {5} ifelse true false ne {6} {7} ifelse 8", {3, 4, 6, 8}},
      {"1 2 lt 3 2 ge and true xor not {1} if 1 2 gt {2} {3} ifelse 2 2 le {4} if", {1, 3, 4}},
      {"1 misspelt 2 (text) add", {3}},
      {"% { a comment\n{pop}pop 1", {1}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.program);
    // One output for each number expected, so that the whole stack is compared and not just its
    // top.
    const i32 outputs = static_cast<i32>(c.stack.size());
    ExpectNear(c.stack, Apply(*MakeCalculator(c.program, outputs), {0}));
  }
}

// Operands of a wrong kind, undefined results and endless work are PDF errors, while a stack with
// too few numbers is an index error. The empty program belongs to the latter: the input is popped,
// and nothing is left for the one output. The last program would double its stack ten times, from
// 1 number to 1024.
TEST_F(PDFFunction, CalculatorErrors) {
  struct {
    const char* program;
    i32 error;
  } const cases[] = {
      {"1 0 div", BVError::PDFError},
      {"1 0 idiv", BVError::PDFError},
      {"1 0 mod", BVError::PDFError},
      {"0 ln", BVError::PDFError},
      {"-1 sqrt", BVError::PDFError},
      {"true 1 add", BVError::PDFError},
      {"1 {2} if", BVError::PDFError},
      {"true 1 if", BVError::PDFError},
      {"", BVError::IndexError},
      {"pop", BVError::IndexError},
      {"1 2 3 copy", BVError::IndexError},
      {"1 -1 index", BVError::IndexError},
      {"1 2 2147483647 1 roll", BVError::IndexError},
      // What a stranger may try: a procedure that runs itself, for ever or twice each time, and a
      // stack that doubles.
      {"{dup true exch if} dup true exch if", BVError::PDFError},
      {"{dup dup true exch if true exch if} dup true exch if", BVError::PDFError},
      {"1 1 copy 2 copy 4 copy 8 copy 16 copy 32 copy 64 copy 128 copy 256 copy 512 copy",
       BVError::PDFError},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.program);
    // Making and running stand in one expression, so that the error may come from either.
    EXPECT_ERROR(c.error, MakeCalculator(c.program)->Apply(BVVector(1)));
  }
}

TEST_F(PDFFunction, TraceShowsTheStackAroundEachOperator) {
  const BVPtr<BVBuffer> trace = BVNew<BVBuffer>();
  const PDFObj program =
      MakeStream(doc_, "<</FunctionType 4/Domain[0 1]/Range[0 9]>>", "{true {1 add} if}");
  const auto function = NewPDFFunctionTrafo(program, trace);
  EXPECT_FALSE(function->CloneForThread());
  // Tracing needs the document, whose syntax it writes, so Apply fails until SetDocument was
  // called.
  EXPECT_ERROR(BVError::PtrInvalid, function->Apply(BVVector(1)));
  function->SetDocument(BVPtr<PDFDoc>(&doc_, false));
  ExpectNear({1}, Apply(*function, {0}));
  // Each operator writes the stack that it finds, and the result follows the arrow. The add runs
  // inside the if, so its result comes before that of the if. The buffer holds one run only: the
  // failed Apply left nothing in it.
  EXPECT_STREQ("\t0\ttrue\t[ 1 add]\tif\n\t0\t1\tadd\n-->\t1\n\n-->\t1\n\n",
               trace->GetString().CStr());
}

TEST_F(PDFFunction, HostileFunctionsEndInErrors) {
  // Functions that contain themselves, once and many times.
  for (const char* functions : {"[1 0 R]", "[1 0 R 1 0 R 1 0 R 1 0 R]"}) {
    // A new document each time, so that the function becomes object 1, which its own text refers
    // to.
    PDFDoc doc;
    const PDFObj function = doc.AddObject(MakeValue(
        doc, std::string("<</FunctionType 3/Domain[0 1]/Bounds[0 0 0]/Encode[0 1 0 1 0 1 0 1]"
                         "/Functions") +
                 functions + ">>"));
    ASSERT_EQ(1u, function.GetObjNum());
    // Each level takes one from nestingLeft, so the thirty-third fails at the latest. Its error
    // ends the whole reading, and the fourfold list never branches out into its many copies.
    EXPECT_ERROR(BVError::PDFError, NewPDFFunctionTrafo(function));
  }
  const std::string entries = "/Range[0 1]/BitsPerSample 8/Domain[0 1 0 1]/Size";
  // The first pair is over the limit with its last size alone. 4000 times 4000 asks for 16 million
  // samples where three bytes are given, more than may be missing. Sizes below 1 are refused
  // whatever the others are.
  for (const char* sizes : {"[2147483647 2147483647]", "[4000 4000]", "[0 5]", "[-1 -1]"}) {
    SCOPED_TRACE(sizes);
    EXPECT_ERROR(BVError::PDFError, MakeSampled(entries + sizes, "abc"));
  }
  // Many inks may ask a long program, which is short in the file.
  std::string program = "1 ";
  // About 200000 steps in each run, so that a few runs must pass and many must not.
  for (i32 i = 0; i < 100000; ++i) program += "dup pop ";
  const BVPtr<PDFFunctionTrafo> functions[] = {MakeCalculator(program), MakeCalculator(program)};
  i32 runs = 0;
  // The counter is declared outside, since its value is needed after the error has ended the loop.
  EXPECT_ERROR(BVError::PDFError, for (; runs < 1500; ++runs) Apply(*functions[runs % 2], {0}));
  EXPECT_GT(runs, 30);
  EXPECT_LT(runs, 1500);
  PDFDoc doc;
  doc.Open(MakeInput(
      MakePDF({"<</Type/Catalog>>", MakeStreamObject("/FunctionType 4/Domain[0 1]/Range[0 1]",
                                                     "{pop " + program + "}")})));
  i32 readings = 0;
  // Here nothing is run: reading the same program again and again is what uses up the allowance of
  // the document.
  EXPECT_ERROR(BVError::PDFError,
               for (; readings < 1000; ++readings) NewPDFFunctionTrafo(doc.GetObject(2)));
  EXPECT_GT(readings, 30);
  EXPECT_LT(readings, 1000);
  // Nor are large tables.
  PDFDoc tables;
  tables.Open(MakeInput(
      MakePDF({"<</Type/Catalog>>",
               MakeStreamObject("/FunctionType 0/Domain[0 1]/Range[0 1]/Size[9999]/BitsPerSample 8",
                                std::string(9999, 'a'))})));
  EXPECT_TRUE(tables.TakeCalculatorBytes(kPDFFreeCalculatorBytes));  // as others do
  // Each reading charges the document 9999 / 2 = 4999 bytes, so a thousand would charge about five
  // million.
  EXPECT_ERROR(BVError::PDFError, for (readings = 0; readings < 1000; ++readings)
                                      NewPDFFunctionTrafo(tables.GetObject(2)));
  EXPECT_GT(readings, 30);
  EXPECT_LT(readings, 1000);
  program.clear();
  for (i32 i = 0; i < 1000000; ++i) program += "pop ";
  // A program of a million operators already fails while it is made, and with another error than
  // those above.
  EXPECT_ERROR(BVError::OutOfRange, MakeCalculator(program));
}

}  // namespace
