// Translates a configuration into the settings of a colour matcher, for one document or image.
#pragma once

#include "icc/profile/ProfileSpec.h"

class BVConfiguration;
class BVICCColorMatcher;
class BVReport;

// The output intent is that of the document, undefined without one; the configuration decides
// whether it takes the place of the source, of the destination, or of neither. Errors of reading
// profiles, and 9 for the name of an intent that there is not.
void ConfigureColorMatcher(const BVConfiguration& configuration, BVProfileSpec outputIntent,
                           BVICCColorMatcher& matcher, BVReport* report);
