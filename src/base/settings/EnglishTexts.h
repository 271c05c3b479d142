// English texts for the keys that are no words themselves. A string database may replace each.
#pragma once

#include "base/core/String.h"

// Null for a key that has none.
const char* FindEnglishText(const BVString& key);
