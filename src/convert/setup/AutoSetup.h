// Makes a complete configuration out of a handful of choices.
#pragma once

#include "base/core/String.h"

class BVConfiguration;
class BVProgress;
class BVQuickSetupSettings;

// Fills the current configuration, which the caller has emptied. The messages get what the user
// should know. Profiles are found by their file names among those of this machine; error 7 with the
// name of one that is not there. After an error the configuration is incomplete.
void AutoSetup(const BVQuickSetupSettings& choices, BVConfiguration& configuration,
               BVArray<BVString>& messages, BVProgress* progress);
