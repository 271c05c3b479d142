// Tools for sets of points: each column of a matrix is one point, and a second matrix may hold what
// was measured there, column by column. A tolerance other than 0 compares copies that are rounded
// to multiples of it, so two points may differ by less and still fall apart.
#pragma once

#include "math/linear/Matrix.h"

// The column closest to the point, the first of equally close ones; -1 when there is none or the
// point has another dimension. With `candidates` only those columns count, and the answer is a
// position in that list.
i32 FindNearestColumn(const BVMatrix& a, const BVVector& point, double* distance = nullptr,
                      const BVArray<i32>* candidates = nullptr);

// The columns at these places, in this order; a place outside is error 7.
BVMatrix SelectColumns(const BVMatrix& a, const BVArray<i32>& columns);
BVMatrix ConcatColumns(const BVMatrix& a, const BVMatrix& b);
BVMatrix QuantizeMatrix(const BVMatrix& a, double step);
// True when no element differs by more than the tolerance.
bool MatricesEqualWithin(const BVMatrix& a, const BVMatrix& b, double tolerance);

// Groups of equal columns, with a -1 between two groups. Each group rises.
BVArray<i32> FindDuplicateColumns(const BVMatrix& a, double tolerance);
// Keeps the first column of each group and drops the others, in `b` as well. Nothing is averaged.
void RemoveDuplicateColumns(BVMatrix& a, BVMatrix& b, double tolerance);

// Whether every column of b is among those of a.
bool ContainsColumns(const BVMatrix& a, const BVMatrix& b, double tolerance);
// For each column of `queries` the value that stands where `keys` has that column; error 9 when it
// has none. Keys that are there more than once take turns.
BVMatrix LookupColumnsByMatch(const BVMatrix& values, const BVMatrix& keys, const BVMatrix& queries,
                              double tolerance);

// A point of the regular grid over the unit cube, `steps` (at least 2) along each side, the last
// element running fastest.
BVVector CalcGridPoint(i32 index, i32 dimension, i32 steps);
