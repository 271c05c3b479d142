// Remembers the last few ICC profiles that were packed with Flate: a server writes the same ones
// into thousands of documents, and packing them takes longer than all the rest of a small one.
#pragma once

#include "base/core/Templates.h"
#include "base/io/Stream.h"

// The packed form of the bytes, for reading only; null when they are no profile of a usual size.
// Any thread may ask.
BVPtr<BVBuffer> GetPackedPDFProfile(const BVBuffer& plain);
