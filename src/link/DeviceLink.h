// Builds device links: chains that lead from the device values of a source straight to those of a
// destination. Such a chain is meant to be sampled into a table (BVLinkGenericTrafo), for pixels or
// for a profile; applied as it stands it is exact, and slow where it searches for inks.
//
// Links from one record must not be built at the same time, since a part is kept there for the next
// one. A finished link serves one thread at a time; CloneForThread answers copies, so that matrices
// are converted on all cores.
#pragma once

#include "link/DeviceLinkParams.h"
#include "math/trafo/TrafoList.h"

// Error 3 without one of the devices, 2 when the link type needs an inverse transform that there is
// not, 1 for a link type that does not exist.
BVPtr<BVTrafoList> NewDeviceLinkTrafo(const BVDeviceLinkParams& params,
                                      BVProgress* progress = nullptr);
// A link between two profiles or charts, with all else left to itself.
BVPtr<BVTrafoList> NewDeviceLinkFromFiles(const BVFileSpec& src, const BVFileSpec& dst, i32 intent,
                                          u32 linkType, BVProgress* progress = nullptr);

// The darkest device value that a link reckons with: the given one as far as it fits the device.
BVVector GetLinkDeviceBlack(const BVDeviceLinkParams& params, BVTrafo* device,
                            const BVVector& deviceBlack);
// Which of the exceptions that are to be optimised act on the side of the destination.
u32 GetDstExceptionFlags(u32 flags);
