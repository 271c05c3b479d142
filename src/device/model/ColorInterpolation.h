// Makes a transform of a device from measured pairs: device values and the colours that they gave,
// in the columns of two matrices. This is the one way to a model of a device from its chart.
#pragma once

#include "math/trafo/Trafo.h"

enum BVInterpolationFlags : u32 {
  // Methods, in the lowest eight bits.
  kInterpolateAuto = 0,     // smoothly from a device to its colours
  kInterpolatePoints = 1,   // between the measured patches themselves
  kInterpolateCorners = 2,  // between the colours with every channel empty or full
  kInterpolatePolynomial = 3,
  kInterpolateTable = 4,  // takes the grid size
  kInterpolateSimpleInks = 5,
  kInterpolateFastInks = 6,  // takes it where it is no number of points but a request
  kInterpolateInkModel = 7,
  kInterpolateMonitor = 8,
  kInterpolateSmoothly = 9,  // NewPrinterFit as a table: without the noise of single patches

  kCorrectByPoints = 0x100,      // what the model misses, interpolated between the patches
  kCoarseModel = 0x200,          // quicker, and less exact
  kKeepMeasurementType = 0x400,  // else spectra and densities become Lab
  kWithToneCurves = 0x800,       // a curve for each channel first, so that the model has less to do
  kCorrectByTable = 0x1000,

  // Follows the device, but not the noise of single patches.
  kSmoothModel = kInterpolatePolynomial | kCoarseModel | kWithToneCurves | kCorrectByTable,
};

// Grid sizes are requests of CalcGridPoints. The progress may be null. A method that there is not
// is error 2.
BVPtr<BVTrafo> NewColorInterpolationTrafo(const BVMatrix& device, const BVMatrix& measured,
                                          u32 flags = 0, i32 gridSize = 0,
                                          BVProgress* progress = nullptr);

// A model that is right in general, bent to what a device really prints: its paper, its tone curves
// and the patches that were measured. Without a model one is made from the patches, without patches
// the model itself is the answer. Error 10 for a device type that is not the model's.
BVPtr<BVTrafo> NewCorrectedTrafo(BVTrafo* model, const BVMatrix& device, const BVMatrix& measured);
