// Equations with a symmetric, positive matrix of some thousand rows, on all cores. Matrices are
// square and stand row after row; only their lower half counts.
#pragma once

#include <vector>

#include "base/core/Types.h"

// The lower half of a becomes that of l, where l x transposed l = a. False when a is not positive.
bool Factorize(std::vector<double>& a, i64 count);
// x with l x = b, in place.
void SolveForward(const std::vector<double>& l, i64 count, double* b);
// The same for many b, each in a row.
void SolveRows(const std::vector<double>& l, i64 count, double* rows, i64 rowCount);
// x with transposed l x = b, in place.
void SolveBackward(const std::vector<double>& l, i64 count, double* b);

// Takes the products of the columns of `rows` with each other off the lower half of a, from a row
// of a on. Both have `count` columns.
void SubtractProducts(double* a, i64 count, i64 begin, const double* rows, i64 rowCount);

// How many items of a loop a thread takes at least, when one costs so many products: to start a
// thread costs as much as some million.
i64 GetThreadPiece(i64 productsOfOne);
