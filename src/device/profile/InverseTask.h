// What a table from the connection space to a printer is made for, and the pairs of colours and
// inks that it is fitted to.
#pragma once

#include "color/separation/PressInks.h"
#include "device/gamut/MultiColorGeneration.h"
#include "math/linear/Matrix.h"
#include "math/trafo/TrafoList.h"

class BVColorLinearization;
class BVColorSeparationBase;
class BVProgress;

// Colours as Lab, and the device colours that print them.
struct ColorPairs {
  BVMatrix colors, device;

  void Add(const BVMatrix& moreColors, const BVMatrix& moreDevice);
  void RemoveNeutral();
};

// What a search found for the first table of a profile. It takes long for very many inks, and what
// prints a colour of the medium does so for all tables.
struct FoundInks {
  ColorPairs colors;  // of the medium
  BVMatrix mixtures;  // device colours
};

// What a table is made for.
struct InverseTask {
  BVTrafo& forward;  // from the device to the PCS
  BVPtr<BVTrafo> toMedium, toPCS;
  BVPtr<BVTrafoList> model = nullptr;  // from the device to Lab, as on the medium
  BVPtr<BVTrafo> reachable = nullptr;  // brings colours near to those that can be printed
  BVColorSeparationBase* separation;
  BVMultiColorGeneration* inks;
  i32 deltaMethod, gridSize;
  bool isColorimetric;
  bool isSmooth = false;       // rainbows have fewer edges where a table need not be exact
  bool hasLighterInk = false;  // than the paper
  BVPtr<BVTrafo> graysOfBlack = nullptr;  // see FindGraysOfBlack; null for most presses
  u32 active = BVPressInks::kAll;         // where no separation knows
  FoundInks* found = nullptr;             // null where each table has a search of its own

  // Whether it is known how three inks become those of the device.
  bool IsSeparated() const;
  bool KnowsInks() const { return forward.GetSrcDim() < 4 || IsSeparated(); }
  BVPtr<BVTrafo> NewInverse(BVMultiColorGeneration* generation) const;
};

// What is printed for mixtures of cyan, magenta and yellow.
BVMatrix SeparateInks(const InverseTask& task, BVMatrix colors);

// The inks of the press, and the most of each that this table may print: nothing of what somebody
// has switched off, and no more black than is allowed.
BVPressInks FindPressInks(const InverseTask& task);

// Grays of black and two complementary inks: black prints them alone as long as it is dark enough,
// and the others come in behind it. A search would change between it and their mixture. Null for
// other presses.
BVPtr<BVTrafo> FindGraysOfBlack(const InverseTask& task);

// Newsprint is dark early, and of some inkjets half the ink looks nearly like all of it. For these
// there are curves from even tones to inks: between the points of a grid tones are worth the same
// everywhere, and inks are not. Null for most devices.
BVPtr<BVColorLinearization> FindToneCurves(BVTrafo& model);

// A grid over the inks as they will be used, with about so many steps for each of three.
ColorPairs SampleDeviceSpace(const InverseTask& task, i32 steps, BVProgress* progress);
// Single inks and overprints of two, as often as they count: everybody looks at solids and tints.
ColorPairs SampleCleanInks(const InverseTask& task, const BVPressInks& inks);
// Colours spread over the connection space, as far as they are not far beyond the printable ones.
ColorPairs SamplePCSSpace(const InverseTask& task, BVTrafo& inverse, BVProgress* progress);
// Grays are printed with as few inks as can be, and run smoothly.
ColorPairs SampleGrays(const InverseTask& task, BVPtr<BVTrafo> inverse);

// Colours with more chroma than the most colourful ones that can be printed. Light ones between red
// and green need no care, and pure yellow would get magenta.
BVMatrix MakeColorsBeyond(const InverseTask& task);
