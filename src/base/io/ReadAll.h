// Takes streams and files into memory, for formats that cannot be read piece by piece.
#pragma once

#include "base/core/Types.h"

class BVBuffer;
class BVFileSpec;
class BVStream;

// Appends all that follows in the stream to a growable buffer, whose position ends behind it. More
// than `maxBytes` are error 51: a short file may unpack to any size.
void ReadAll(BVStream* stream, BVBuffer& buffer, u64 maxBytes);
// Whether a file holds these bytes, and no others.
bool HasBytes(const BVFileSpec& file, const BVBuffer& bytes);
