// Tools for device models and the measured charts that they are made from: how far two transforms
// differ, the corners that a chart lacks. Device values and measurements are two matrices with a
// column for each patch, which these functions keep in step.
#pragma once

#include "chart/generate/PatchSetGenerator.h"

// The largest difference along the ramps from paper to each solid; with fewer than 2 steps that of
// the solids. Transforms that cannot be compared differ by the largest double.
double CompareTrafos(BVTrafo* a, BVTrafo* b, i32 steps, i32 deltaMethod);

// Adds the patches with every channel empty or full that are not there, with colours that a model
// foretells; CompleteCornerColors fits one to the chart.
void CompleteCornerColors(BVMatrix& device, BVMatrix& measured);
// With `relative` the model only says how far a corner is from the nearest patch, unless that is
// far away.
void AddCornerColors(BVTrafo* model, BVMatrix& device, BVMatrix& measured, bool relative);

// Y of the lightest corner in percent of the paper's; 0 without a transform.
double GetMaxRelativeLuminance(BVTrafo* trafo);
// The device colours at which a transform is best sampled; 0 takes 1000 for each channel above two.
BVMatrix MakeSamplingColors(BVTrafo* trafo, i32 countPerChannel = 0);
// Of three channels the one whose solid stands opposite to a colour.
i32 FindOppositeSolid(BVTrafo* trafo, const BVVector& color, i32 a, i32 b, i32 c);
