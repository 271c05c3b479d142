// A table to inks that keeps their limit while it is fitted.
#pragma once

#include "device/model/ColorLutTrafo.h"

// What passes the range of the inks stays: it gives straight lines up to the border. Without a
// limit the table takes all. `toInks` are curves that follow behind it, or null.
BVPtr<BVColorLutTrafo> NewLimitedTable(u32 srcType, BVPtr<BVTrafo> limit, double inkTotal,
                                       BVPtr<BVTrafo> toInks);
