// Profiles that stand for the calibrated colour spaces of PDF, which describe their colours by
// numbers in a dictionary. Equal numbers give profiles of the same name.
#pragma once

#include "icc/profile/ICCProfile.h"

class PDFObj;

// The white point of the space takes no part: white is always that of the connection space.
BVPtr<BVICCProfile> NewCalRGBProfile(const PDFObj& space);
BVPtr<BVICCProfile> NewCalGrayProfile(const PDFObj& space);
