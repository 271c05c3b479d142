// Texts from files and hosts that do not tell their character set.
#pragma once

#include "base/core/String.h"

// What is no UTF-8 is taken for Latin-1.
BVString ToUTF8(const BVString& text);
// Names of profiles and inks may also come from old programs of the Macintosh.
BVString NameToUTF8(const BVString& name);
