// Whether an image says anything about the profile that it was made for: flat tints, pictures
// without black and simple gradients fit every press. Ratings run from 0 to 1; samples are colours
// in percent, one in each column, without equal ones. The log may be null. Without state.
#pragma once

#include "math/linear/Matrix.h"

class BVStream;

struct ImageVariety {
  double black = 0;  // there is black ink
  double diff = 0;   // the colours differ
  double count = 0;  // there are enough of them
  double GetRating() const { return black * diff * count; }
};
// The same image always gets the same ratings. Fewer than 30 samples, or 4 channels, get 0.
ImageVariety RateVariety(const BVMatrix& samples, BVStream* log);

struct ImageGradient {
  double grad = 1;      // how far the colours stray from a line through the colour space
  double graygrad = 1;  // a line from paper to a black made of all four inks does tell the press
  double rating = 0;
};
// Fewer than 300 samples, or 4 channels, leave the result as it begins.
ImageGradient RateGradient(const BVMatrix& samples, BVStream* log);
