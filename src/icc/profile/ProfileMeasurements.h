// The measurements that a profile was made from, which many profiles carry, and the colours of a
// set of measurements as its profile sees them. A matrix has a column for each patch; none is
// empty.
#pragma once

#include "math/linear/Matrix.h"

class BVChartInfo;
class BVColorChart;
class BVFileSpec;
class BVICCProfileBasic;

enum BVMeasurementFlags : u32 {
  kMeasurementsNewFirst = 1,  // a second set, which some profiles have, counts more
  kMeasurementsCIE = 2,       // colours as measured, else those that the device got
  kMeasurementsFromCxF = 4,   // a CxF document serves where there is no other data
};
// Data that nobody can read count as none. `info` gets keywords and texts.
BVMatrix GetProfileMeasurementData(const BVICCProfileBasic& profile, u32 flags,
                                   BVChartInfo* info = nullptr);

// The CxF document in a profile as text, unpacked. The option "MaxCxFBytes" limits its size, since
// a short text may unpack to any; a longer one counts as none.
BVString GetEmbeddedCxF(const BVICCProfileBasic& profile);

// The colours of a type in a set of measurements. For other device colours than those measured they
// are calculated, as far as the set comes from a profile that can tell.
BVMatrix GetMeasurementColors(const BVColorChart& measurements, u32 type,
                              const BVMatrix& deviceColors, BVChartInfo* info = nullptr);
BVMatrix LoadMeasurementColors(const BVFileSpec& file, u32 type, const BVMatrix& deviceColors,
                               BVChartInfo* info = nullptr);
