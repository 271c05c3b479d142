// Tone curves as files and profiles have them: numbers in a text.
#include "base/core/Error.h"
#include "color/space/Colors.h"
#include "fuzz/Fuzz.h"
#include "match/Gradation.h"

namespace {

// Inputs outside 0 to 1 must also give an answer within it. The negated test catches NaN too.
void Evaluate(const BVGradation& gradation) {
  for (const double x : {-1.0, 0.0, 0.3, 0.999, 1.0, 2.0}) {
    const double y = gradation.Evaluate(x);
    if (!(y >= 0 && y <= 1)) __builtin_trap();
  }
}

}  // namespace

void Fuzz(const std::string& data) {
  const BVString text(data.data(), static_cast<i32>(data.size()));
  BVGradation gradation;
  gradation.ParsePoints(text);
  Evaluate(gradation);
  BVVector numbers;
  numbers.FromText(text);
  // The two halves of the list become the two coordinates; an odd number at the end is dropped, so
  // 7 numbers give 3 points.
  const i32 count = numbers.GetDim() / 2;
  gradation.SetPoints(numbers.SubVector(0, count), numbers.SubVector(count, count), kColorCMYK);
  Evaluate(gradation);
}
