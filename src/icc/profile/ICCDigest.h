// The two fingerprints of a profile: the ID, which leaves out what a user may change in the header
// (flags, intent and the ID itself), and the digest of the whole file.
#pragma once

#include "base/core/Types.h"

class BVFileSpec;
class BVStream;

// Both are 16 bytes and may be null. The stream is read from its start to its end.
void ComputeICCDigests(BVStream* stream, u8* profileID, u8* fileDigest);
void ComputeICCFileDigests(const BVFileSpec& file, u8* profileID, u8* fileDigest);

// Puts the ID into the header of a profile file.
void WriteICCProfileID(const BVFileSpec& file);
