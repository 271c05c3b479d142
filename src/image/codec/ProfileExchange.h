// Copies the file of a picture whose colours are right and puts another profile into it. Pixels,
// layers, pages and all else stay as they are, to the last bit.
#pragma once

#include "base/core/Types.h"

class BVBuffer;
class BVFileSpec;

struct ProfileExchange {
  bool isDone = false;  // false when the format needs to be written anew; then there is no new file
  i32 otherPages = 0;  // of a TIFF file, which keep a profile or colours that differ from the first
};

// Without a profile, and with the one that the file has, the copy is the same file. `hasProfile`
// says that it has this one. An empty profile takes out what is there.
ProfileExchange CopyWithProfile(const BVFileSpec& from, const BVFileSpec& to,
                                const BVBuffer* profile, bool hasProfile);
