// What programs call the inks of the process in other languages than English.
#pragma once

#include "base/core/Types.h"

class BVInkColorSpace;
class BVString;

// Cyan is 0, black 3. The English names count as well.
bool IsProcessInkName(const BVString& name, i32 ink);
// The channel of that name; -1 for none, or more than one.
i32 FindProcessInk(const BVInkColorSpace& inks, i32 ink);
// Gives the inks of the process their English names, wherever they stand.
void TranslateProcessInks(BVInkColorSpace& inks);
// Where the first inks are cyan, magenta, yellow, and perhaps black, they get their English names:
// they go by these from then on.
void NameProcessInks(BVInkColorSpace& inks);
