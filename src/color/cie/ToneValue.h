// Questions that measurements are asked: how much of a tint is covered with ink, which patches are
// the paper and its darkest colour, and how bright a gray step of a medical display is. No state;
// any thread may call everything.
#pragma once

#include "math/linear/Matrix.h"

// The tone value of a tint between paper (0) and solid (1). Spectra and densities are compared by
// density (Murray and Davies), all others by their XYZ.
double CalcToneValue(const BVVector& paper, const BVVector& solid, const BVVector& tint, i32 mode);
// Modes 0 to 3 take the density of cyan, magenta, yellow or black, others that of the solid.
double CalcDensityToneValue(const BVVector& paper, const BVVector& solid, const BVVector& tint,
                            i32 mode);
// Mode 0 takes X less a part of Z, 1 and 3 take Y, 2 takes Z, those above all three; a negative one
// takes what tells paper and solid apart best.
double CalcColorimetricToneValue(const BVVector& paper, const BVVector& solid, const BVVector& tint,
                                 i32 mode);

// How FindMediaWhite chooses; the two are added up. Others are error 3.
enum BVMediaWhiteMode : u32 {
  kBlackLeastLab = 0,  // dark and neutral, seen on the white
  kBlackLeastXYZ = 1,
  kBlackLeastY = 2,
  kBlackOfAllColors = 3,  // the least value of each channel or wavelength
  kBlackLeastLab2 = 4,
  kBlackNeutral = 5,  // the white, as dark as the patch with the least Y

  kWhiteMostXYZ = 0x00,
  kWhiteMostXYZ1 = 0x10,
  kWhiteMostY = 0x20,
  kWhiteOfAllColors = 0x30,
  kWhiteMostLab = 0x40,  // light and neutral
  kWhiteMostXYZ5 = 0x50,
};
// The white and the black of a medium, from the colours of its patches, in their colour type.
void FindMediaWhite(const BVMatrix& colors, BVVector& black, BVVector& white, u32 mode);

// The steps of gray that an eye can just tell apart, from 1 to 1024, and their luminance in cd/m2
// (DICOM PS3.14).
double LuminanceToJND(double luminance);
double JNDToLuminance(double index);
