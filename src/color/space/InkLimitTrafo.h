// Keeps ink values within what the paper takes: a limit for the sum of all inks, one for each
// channel, and one for black, which colours rich in gray may pass. RGB counts as CMY; colours that
// are no inks pass unchanged.
//
// A transform fits itself to the type of the first colour, and again after each setting. From then
// on applying it changes nothing; CloneForThread answers a copy.
#pragma once

#include "color/space/ColorTrafo.h"

class BVInkLimitTrafo : public BVColorTrafo {
 public:
  enum Options : u32 {
    kGrayBalance = 1,  // neutral colours stay neutral when their inks shrink
    kSteepBlack = 2,   // how the deepest colours come down to the sum of the channels' limits
    kBlackOrGray = 4,
  };

  // In percent; 100 is the least, and 0 and below stands for 200.
  explicit BVInkLimitTrafo(double inkTotal = 400, const BVVector& channelLimits = BVVector());
  void SetInkTotal(double inkTotal);
  double GetInkTotal() const { return inkTotal_; }
  // The largest share of each ink; that of black is the black limit.
  void SetChannelLimits(const BVVector& limits);
  // Those that count: once a colour was limited they are within the total.
  const BVVector& GetChannelLimits() const { return channelLimits_; }
  // No channel ever passes these, whatever its share.
  void SetChannelClip(const BVVector& clip);
  void SetChannelClipValue(double value);
  void SetOptions(u32 options) { options_ = options; }

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  u32 GetParam(u32 index) override { return index == kChannelwise ? 0 : BVTrafo::GetParam(index); }
  BVPtr<BVTrafo> CloneForThread() override;
  virtual void SetColorType(u32 type);  // fits the transform to colours of a type

 protected:
  // For inks of the type that the transform is fitted to; another is error 10.
  virtual BVVector LimitColor(const BVVector& inks);
  // The steps of that.
  void LimitBlack(BVVector& inks) const;
  void LimitTotal(BVVector& inks) const;
  void LimitChannels(BVVector& inks) const;

  // What follows from the settings for one type of colour.
  BVVector channelClip_;  // its type is the one that the transform is fitted to, or 0
  BVVector channelLimits_;
  double inkTotal_ = 400;
  bool isActive_ = false;
  u32 options_ = kGrayBalance;

 private:
  void Reset();

  BVVector wantedClip_, wantedLimits_;  // as they were set
};

// The same between limited corners of the colour space: no bend where a limit begins to count.
class BVScaledInkLimitTrafo : public BVInkLimitTrafo {
 public:
  explicit BVScaledInkLimitTrafo(double inkTotal) : BVInkLimitTrafo(inkTotal) {}

  BVPtr<BVTrafo> CloneForThread() override;
  BVVector LimitColor(const BVVector& color) override;
  void SetColorType(u32 type) override;

 private:
  BVMatrix corners_;  // a column for each, limited; the first channel is the highest bit
};

// Takes inks away until their sum is `total`, black last. With `balance` a neutral colour stays
// neutral; `limits` tells which inks give way first.
BVVector ClampInkTotal(const BVVector& color, double total, bool balance, const BVVector& limits);
// The same in whole numbers, for one pixel in place; `limit` is in the scale of its samples.
void ClampInkTotal8(u8* pixel, i32 channels, u32 limit);
void ClampInkTotal16(u16* pixel, i32 channels, u32 limit);

// A neutral gray has more cyan than magenta and yellow. Turns equal amounts of the first three inks
// into such a gray for 1, and back for -1.
void ShiftGrayBalance(BVVector& inks, double sign);
