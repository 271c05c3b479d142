// The steps from which the weights of points are made. Points are the columns of a matrix; nothing
// here keeps a state.
#pragma once

#include "math/linear/Matrix.h"

// From the input to each point. Another dimension than that of the points is error 23.
BVVector CalcSquaredDistances(const BVMatrix& points, const BVVector& in);
// 1 / distance^p (mode 0), exp (p x distance) (1) or exp (p x distance^2) (2), normalised; another
// mode is error 3. In mode 0 points without distance take all the weight.
BVVector CalcShepardWeightsOfDistances(const BVVector& distances, double p, u32 mode);
// The sum of points comes closest to the input, by least squares; the weights sum up to 1 and may
// be negative.
BVVector CalcBarycentricWeights(const BVMatrix& points, const BVVector& in);

void NormalizeWeightVector(BVVector& weights);  // to the sum 1; equal weights when their sum is 0
void ClipNegativeWeights(BVVector& weights);
