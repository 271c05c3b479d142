// The facade that is bound to this library's own functions: ready before any other code runs, and
// never loaded, unloaded or freed.
#pragma once

#include "TintoraPlugin.h"

extern TintoraPlugin* const gTintoraPlugin;
