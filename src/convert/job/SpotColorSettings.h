// What a configuration says about spot colours, as rules and libraries of a colour matcher.
#pragma once

#include "spot/SpotColorRule.h"
#include "spot/SpotColorsMgr.h"

class BVICCColorMatcher;
class BVProgress;
class BVReport;
struct ConversionSettings;

// The inks of a document, and what it says of them.
struct BVDocumentSpotColors {
  BVInkColorSpace inks;  // all of them
  bool hasPrintingOrder = false;
  BVInkColorSpace printingOrder;
  BVPtr<BVSpotColorsLib> spectral;   // colours that it carries as spectra, or null
  BVPtr<BVSpotColorsLib> alternate;  // those that have a Lab colour to show instead, or null
};

// Gives the matcher its rules, and turns the SpotColorChoice of the settings into a SpotColorMode.
// The matcher has its destination already.
void ApplySpotColorSettings(ConversionSettings& settings, BVICCColorMatcher& matcher, bool isPDF);
// Adds the rules of the document's own colours. Error 79 for one that nobody knows, when the
// settings ask for that.
void AddDocumentSpotColorRules(const BVDocumentSpotColors& document,
                               const ConversionSettings& settings, BVICCColorMatcher& matcher,
                               BVProgress* progress);
// Names the libraries whose colours the job does without.
void ReportDamagedLibraries(const BVICCColorMatcher& matcher, BVReport* report);
// The libraries to look in, in their order; null when there are none.
BVPtr<BVSpotColorsMgr> NewPreferredSpotColorLibraries(const BVDocumentSpotColors& document,
                                                      const ConversionSettings& settings);
