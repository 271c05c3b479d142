// How much memory a small file of a stranger may ask for.
#pragma once

#include "base/core/Types.h"

// Bytes that decoding one image may take beside its pixels: those of a row of tiles or, where a
// format comes as a whole, of a copy of all samples. The global option "ImageMaxCodecMemory" holds
// another number.
u64 GetMaxCodecMemory();
