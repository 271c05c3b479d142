// The rendering intents of the library, of which ICC profiles know only the first four.
#pragma once

#include "base/core/Types.h"

// The ICC intent that an intent is based on, 0 for codes that mean nothing.
i32 GetICCBaseIntent(i32 code);
