// Profiles that stand for the calibrated colour spaces of PDF, which describe their colours by
// numbers in a dictionary. Equal numbers give profiles of the same name.
#pragma once

#include "icc/profile/ICCProfile.h"

class PDFObj;

// The space's own entry for its white point takes no part. White is what the primaries add up to,
// and becomes that of the connection space: the paper of a picture stays free of colour.
BVPtr<BVICCProfile> NewCalRGBProfile(const PDFObj& space);
BVPtr<BVICCProfile> NewCalGrayProfile(const PDFObj& space);
