// Tables of colours between the host and the library: a host's table is a function that answers one
// colour after the other.
#pragma once

#include "math/linear/Matrix.h"
#include "TintoraProfiler.h"

// Colours have at most so many channels where the host's functions read or write them.
constexpr i32 kMaxHostChannels = 36;

// The colours as columns; no table or no colours give an empty matrix. A function that fails, and a
// type with too many channels, are error 23.
BVMatrix DataSetToMatrix(i64 count, const BVVectorDataSet* set);
// The matrix must outlive the table. An empty one gives a table without a function.
BVVectorDataSet MatrixToDataSet(const BVMatrix* matrix);
