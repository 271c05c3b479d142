// What the numbers mean that options of a conversion have as values, for options that several steps
// read or write. Hosts and stored configurations know the same numbers.
#pragma once

#include "base/settings/ConfigurationKeys.h"

// key::ProcessingMode
enum ProcessingMode : i32 {
  kModeConvert = 0,
  kModeAnalyse = 1,  // finds out and reports, but writes nothing
  kModeNothing = 2,
};

// key::PDFXOutputIntent and running::OutputIntent: the output intent that a converted document has.
enum OutputIntentMode : i32 {
  kOutputIntentKept = 0,
  kOutputIntentRemoved = 1,
  kOutputIntentOfDestination = 2,
  kOutputIntentOfFile = 3,        // with the profile that key::PDFXOutputIntentProfile names
  kOutputIntentOfObject = 4,      // with the one in the object of that number
  kOutputIntentOfCorrection = 5,  // of the destination behind a correction
};

// key::Conversion, for the usual kinds of objects
enum ObjectConversion : i32 {
  kObjectsStay = 0,
  kObjectsToDocument = 1,  // and from there to the destination
  kObjectsStraight = 2,    // to the destination, past the document's colour space
  kGrayAsBlackInk = 3,     // gray alone: the way of CMYK
};

// key::KeepUnusedChannels: inks of the destination that nothing is printed with
enum UnusedChannels : i32 {
  kDropUnusedChannels = 0,
  kKeepUnusedChannels = 1,
  kKeepChannelsOfSource = 2,
};

// key::SpotColorsConversion
enum SpotColorChoice : i32 {
  kSpotsStay = 0,
  kSpotsByOwnRules = 1,        // and as the document shows them where there is none
  kSpotsStayOrBecomeInks = 2,  // those that the destination prints become its inks
  kSpotsByRulesAndLibraries = 3,
};
// running::SpotColorMode
enum SpotColorMode : i32 {
  kSpotsByAlternate = 1,
  kSpotsByRules = 2,
  kSpotsByCheckedRules = 3,  // and the names of inks are checked first
};

// Three settings mean something else once a job has begun: what it does, and no longer what a host
// has chosen. Their texts stay the same, since documents carry along what they were converted with.
namespace running {
inline constexpr BVKey<i32> OutputIntent{key::PDFXOutputIntent, kOutputIntentOfDestination};
inline constexpr BVKey<i32> SpotColorMode{key::SpotColorsConversion, kSpotsByRules};
inline constexpr BVKey<i32> ImageQuality{key::ImageCompressionQuality, 90};  // 0 to 100
}  // namespace running
