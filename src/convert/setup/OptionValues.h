// What the numbers mean that options of a conversion have as values, for options that several steps
// read or write. Hosts and stored configurations know the same numbers.
#pragma once

#include "base/core/Types.h"

// "ProcessingMode"
enum ProcessingMode : i32 {
  kModeConvert = 0,
  kModeAnalyse = 1,  // finds out and reports, but writes nothing
  kModeNothing = 2,
};

// "PDFXOutputIntent": the output intent that a converted document has.
enum OutputIntentMode : i32 {
  kOutputIntentKept = 0,
  kOutputIntentRemoved = 1,
  kOutputIntentOfDestination = 2,
  kOutputIntentOfFile = 3,        // with the profile that "PDFXOutputIntentProfile" names
  kOutputIntentOfObject = 4,      // with the one in the object of that number
  kOutputIntentOfCorrection = 5,  // of the destination behind a correction
};

// The option with the profile that results bring along: the destination, or the one behind a
// correction where that is wanted.
template <class Options>
const char* GetEmbeddedProfileKey(const Options& options) {
  const bool isCorrected = options.GetInt("CorrectionMode") == 1 &&
                           options.GetString("EmbedCorrectionDstProfile").ToBool();
  return isCorrected ? "CorrectionDstProfile" : "DstProfile";
}
