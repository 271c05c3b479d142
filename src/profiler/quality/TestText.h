// The words in test results, in the language of the reader.
#pragma once

#include "base/core/String.h"

BVString GetTestText(const char* key, const char* text);
// With a number in the place of "%.1f" and a word in that of "%s". Translations come from outside,
// and "100% black" is no format: this is none of printf's.
BVString FillTestText(const char* key, const char* text, double number,
                      const BVString& word = BVString());
BVString DescribeTooMuchInk(double total, double limit);  // in percent
