// Takes the transparency out of a document whose colours are converted. Pages keep their objects,
// and what is mixed lies among them as a picture.
#pragma once

#include "qrun/Request.h"

// Answers a line for each page that is not as it should be.
BVString Flatten(const Request& request);
