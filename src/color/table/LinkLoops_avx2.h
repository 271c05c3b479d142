// The loops for processors with AVX2: three and four inputs on grids of at least four points.
#pragma once

#include "color/table/LinkLoops.h"

// False, and nothing done, when the table is none of these.
bool ConvertPixelsAvx2(const BVLinkTable& table, const BVPixelRun<u8, u8>& run);
bool ConvertPixelsAvx2(const BVLinkTable& table, const BVPixelRun<u8, u16>& run);
bool ConvertPixelsAvx2(const BVLinkTable& table, const BVPixelRun<u16, u16>& run);
