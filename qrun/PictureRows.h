// Images of pages, row by row, so that none is held as a whole.
#pragma once

#include <functional>

#include "base/io/FileSpec.h"
#include "image/codec/PixMapTiff.h"

void OpenRows(BVPixMapTiff& image, const BVFileSpec& file);
// Writes the image anew. `change` gets each row, from the top.
void ChangeRows(const BVFileSpec& file,
                const std::function<void(u8* row, const BVPixMapTiff& image, i32 y)>& change);

// Takes ink out of pixels that have more of cyan, magenta, yellow and black than so many percent in
// all. Images in other colours stay as they are.
void LimitInks(const BVFileSpec& file, i32 percent);
