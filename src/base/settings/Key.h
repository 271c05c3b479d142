// Names as single keys in the paths of a BVDataBase, which take '/' for a step between its levels.
#pragma once

#include "base/core/String.h"

BVString KeyFromName(const BVString& name);
BVString NameFromKey(const BVString& key);
