// Translates the settings of a job into those of a colour matcher, for one document or image.
#pragma once

#include "icc/profile/ProfileSpec.h"

class BVICCColorMatcher;
class BVReport;
struct ConversionSettings;

// The output intent is that of the document, undefined without one; the settings decide
// whether it takes the place of the source, of the destination, or of neither. Errors of reading
// profiles, and 9 for the name of an intent that there is not.
void ConfigureColorMatcher(const ConversionSettings& settings, BVProfileSpec outputIntent,
                           BVICCColorMatcher& matcher, BVReport* report);
