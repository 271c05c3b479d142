// What a configuration says about spot colours, as rules and libraries of a colour matcher.
#pragma once

#include "spot/SpotColorRule.h"
#include "spot/SpotColorsMgr.h"

class BVConfiguration;
class BVICCColorMatcher;
class BVProgress;
class BVReport;

// The inks of a document, and what it says of them.
struct BVDocumentSpotColors {
  BVInkColorSpace inks;  // all of them
  bool hasPrintingOrder = false;
  BVInkColorSpace printingOrder;
  BVPtr<BVSpotColorsLib> spectral;   // colours that it carries as spectra, or null
  BVPtr<BVSpotColorsLib> alternate;  // those that have a Lab colour to show instead, or null
};

// Gives the matcher its rules, and the job's own configuration its running::SpotColorMode. The
// matcher has its destination already.
void ApplySpotColorSettings(BVConfiguration& configuration, BVICCColorMatcher& matcher, bool isPDF);
// Adds the rules of the document's own colours. Error 79 for one that nobody knows, when the
// configuration asks for that.
void AddDocumentSpotColorRules(const BVDocumentSpotColors& document,
                               const BVConfiguration& configuration, BVICCColorMatcher& matcher,
                               BVProgress* progress);
// Names the libraries whose colours the job does without.
void ReportDamagedLibraries(const BVICCColorMatcher& matcher, BVReport* report);
// The libraries to look in, in their order; null when there are none.
BVPtr<BVSpotColorsMgr> NewPreferredSpotColorLibraries(const BVDocumentSpotColors& document,
                                                      const BVConfiguration& configuration);
