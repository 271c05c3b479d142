// Images of pages, row by row, so that none is held as a whole.
#pragma once

#include <functional>

#include "base/io/FileSpec.h"
#include "base/io/Stream.h"
#include "image/codec/PixMapTiff.h"

void OpenRows(BVPixMapTiff& image, const BVFileSpec& file);
// Writes the image anew. `change` gets each row, from the top.
void ChangeRows(const BVFileSpec& file,
                const std::function<void(u8* row, const BVPixMapTiff& image, i32 y)>& change);

// An image in RGB of one in CMYK whose light has no black ink, as long as nothing in it is
// multiplied.
void MakeLight(const BVFileSpec& inks, const BVFileSpec& light);
// Makes a gray image of one in CMYK: black ink where it is alone or solid, or text with thin veils
// of colour over it. All other pixels are blank. Inks lose colours in some blend modes, which the
// same image in RGB, `light`, still has. A point has so many pixels. Panels may count as text, and
// black that is to be pure stays so beside what fades.
void LeaveBlack(const BVFileSpec& file, const BVFileSpec& light, i32 point, bool withPanels,
                bool isPure);
// Blank pixels of a gray image get a bit in the stencil, whose rows are whole bytes. False where it
// has all.
bool HideBlank(const BVFileSpec& file, BVBuffer& stencil);
// Takes ink out of pixels that have more of cyan, magenta, yellow and black than so many percent in
// all. Images in other colours stay as they are.
void LimitInks(const BVFileSpec& file, i32 percent);
