// What a press prints with: which of its inks are cyan, magenta, yellow and black, wherever they
// stand, which are lighter versions of others, and how much of each may be printed. Everybody who
// has to know asks here, so that grays, black text and device links agree on the inks.
//
// A plain value. Settle it once for a press or a profile (FindPressInks, also in ProfileInks.h) and
// hand it on.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/trafo/ChannelOrderTrafo.h"

struct BVPressInks {
  static constexpr u32 kAll = 0xFFFF;

  i32 cyan = -1, magenta = -1, yellow = -1, black = -1;  // their channels; -1 for what is not there
  u32 type = 0;                                          // of the device
  // For each channel the ink that it is a lighter version of; -1 for all others.
  BVArray<i32> versionOf{};
  BVVector most{};  // of each ink, in percent; 0 for one that is off

  BVArray<i32> GetFour() const { return {cyan, magenta, yellow, black}; }
  bool HasCMY() const { return cyan >= 0 && magenta >= 0 && yellow >= 0; }
  bool HasCMYK() const { return HasCMY() && black >= 0; }
  bool IsOff(i32 channel) const { return channel < most.GetDim() && most.Get(channel) <= 0; }
  // A bit for each ink that is on; kAll where none is off.
  u32 GetActive() const;
  bool IsLight(i32 channel) const {
    return channel < versionOf.GetCount() && versionOf.GetAt(channel) >= 0;
  }
};

// Names count first, where the colours do not contradict them, then colours. An ink of another
// colour stands for one of the four that the press lacks. Inks that are not `active` are off, and
// none of the four; without a transform there are no inks.
BVPressInks FindPressInks(BVTrafo* press, u32 active = BVPressInks::kAll,
                          const BVInkColorSpace& names = BVInkColorSpace());
// The four alone, from the colours of the paper and of the solid inks, one in each column.
BVPressInks FindPressInks(const BVVector& paper, const BVMatrix& solids,
                          u32 active = BVPressInks::kAll,
                          const BVInkColorSpace& names = BVInkColorSpace());

// Black ink alone, at its full tone. Where nothing tells which one that is, the usual one of four
// and more, and all of fewer.
BVVector FindBlackSolid(BVTrafo& press);

// Brings the four to the front, in the order of CMYK. The others stay where they are, or fill the
// gaps.
void SetInkOrder(BVChannelOrderTrafo& order, const BVPressInks& inks);
// From cyan, magenta, yellow and black in front to where a press has them. Null where they stand
// there already, and for presses that lack more than one of them.
BVPtr<BVChannelOrderTrafo> NewInkOrder(const BVPressInks& inks);
// Those bits for channels in that order; null leaves them.
u32 OrderActive(u32 active, const BVChannelOrderTrafo* order);
