// How text stands in PDF documents: names and strings of their syntax, and the bytes of fonts that
// hold one for each character. Those follow the Windows code page 1252 or, for the glyphs which
// that lacks, an alternative encoding of the same font.
#pragma once

#include "base/core/String.h"

inline constexpr i32 kFirstAlternative = 128;  // behind the characters that readers may change
inline constexpr i32 kAlternativeCount = 256 - kFirstAlternative;

// The byte for a character, or -1.
i32 ToWindows1252(u16 character);

// A name with its solidus, as page content refers to a resource.
BVString MakePDFName(const BVString& text);
