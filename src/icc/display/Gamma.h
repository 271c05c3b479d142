// The gamma ramp that the video card of a display applies to every pixel: 256 values for each of
// red, green and blue, from black (0) to full output (65535). It comes from the display, a formula,
// a transform or the 'vcgt' tag of a profile. A new one leaves pixels as they are. Plain data for
// one thread; the ramp in the display belongs to everybody.
#pragma once

#include "base/core/Templates.h"
#include "icc/display/DisplaySystem.h"
#include "math/linear/Vector.h"

class BVColorLinearization;
class BVTrafo;

class BVGamma {
 public:
  static constexpr i32 kSize = 256;

  BVGamma();

  // Which display of MonitorMgr is meant.
  i32 GetDisplayIndex() const { return displayIndex_; }
  void SetDisplayIndex(i32 index) { displayIndex_ = index; }
  bool IsAvailable() const;  // whether its ramp can be read and loaded
  // Error 40 for a display without a ramp, 29 for a ramp that it refuses.
  void ReadFromDisplay();
  void WriteToDisplay() const;

  u16 GetValue(i32 channel, i32 index) const;  // error 7 outside the ramp
  void SetValue(i32 channel, i32 index, u16 value);
  BVVector GetChannelCurve(i32 channel) const;  // from 0 to 1

  // Each sets the ramp. One without contrast is error 29, but stays.
  void SetFromFormula(const BVVector& minimum, const BVVector& maximum,  // from 0 to 255
                      const BVVector& gamma);
  void SetFromTrafo(BVTrafo* trafo);  // of RGB; null for none

  // The contents of a 'vcgt' tag: a table is written, tables of 256 values and formulas are read.
  // Others are error 19.
  BVArray<u8> GetVcgtData() const;
  void SetFromVcgt(const BVArray<u8>& data);

 private:
  void CheckIndex(i32 channel, i32 index, i32 line) const;
  void CheckContrast() const;

  i32 displayIndex_ = 0;
  u16 ramp_[displays::kRampSize];  // a channel after the other
};

BVPtr<BVColorLinearization> NewLinearizationFromGamma(const BVGamma* gamma);  // null for null
