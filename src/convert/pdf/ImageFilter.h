// Converts samples of images as a document has them.
#pragma once

#include "convert/pdf/ColorSpaces.h"

// Of 8 bits, interleaved, in the range of the space. The converted space tells what they become.
BVArray<u8> ConvertPDFSamples(const BVArray<u8>& samples, const PDFObj& space,
                              const PDFConvertedSpace& converted);
