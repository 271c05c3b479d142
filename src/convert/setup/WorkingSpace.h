// A working space made after a press: its grays are balanced, and otherwise colours are those that
// the press prints. Documents that are kept in it lose nothing on their way to that press.
#pragma once

#include "base/io/FileSpec.h"

class BVProgress;

// Calculates "WorkingSpace_" and the name of the press profile, in place of an older one, and
// answers the file, which the list of profiles knows then. Presses with fewer than four inks get an
// RGB space, all others one of CMYK. Those with up to four that lack cyan, magenta or yellow get
// one with the colours of screens.
BVFileSpec CreateWorkingSpaceProfile(const BVFileSpec& press, BVProgress* progress);
