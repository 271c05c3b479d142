// Separates CMY or CMYK into the inks of a press that has more: each extra ink takes over from the
// two process inks between which it lies in hue. Calc finds out which channels these are; applying
// changes nothing then, and threads may share the object.
#pragma once

#include "color/curve/VectorLinearization.h"
#include "color/space/ColorTypes.h"
#include "device/ink/InkSplitTrafo.h"

// An extra ink, or two between the same process inks. Values are percents; negative ones are
// searched for.
struct BVMultiColorInk {
  i32 ink = -1, secondInk = -1;
  i32 opponent = -1;  // the process ink on the other side
  i32 processA = -1, processB = -1;
  double start = -1;     // how much of both process inks there must be
  double preserve = -1;  // how much of full process inks stays
};

class BVMultiColorGeneration : public BVTrafo {
 public:
  enum Mode : u32 {
    kNone = 0,
    kCircles = 2,
    kStraight = 3,
    kPowerCurves = 4,
    kProcessInksOnly = 5,
    kLinkTrafo = 6,  // an imported device link does everything
    kPowerCurvesToo = 7,
  };
  static constexpr u32 kSplitInks = 0x100;  // light and dark versions of an ink share a channel

  explicit BVMultiColorGeneration(u32 flags) : flags_(flags) {}

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

  // Settings; they survive Calc.
  void SetFlags(u32 flags) { flags_ = flags; }
  u32 GetFlags() const { return flags_; }
  u32 GetFlagByte() const { return flags_ & 0xFF; }
  bool IsGenerating() const { return GetFlagByte() >= kCircles; }
  void SetChannelsActive(u32 mask) { active_ = mask; }
  u32 GetChannelsActive() const { return active_; }
  void SetBlackPoint(const BVVector& black) { blackPoint_ = black; }  // dark colours lead there
  const BVVector& GetBlackPoint() const { return blackPoint_; }
  void SetMultiColorStart(double percent);
  void SetPreservePrimaries(double percent);
  virtual void SetLinkTrafo(BVTrafo* trafo, bool takeOver) {
    link_ = BVPtr<BVTrafo>(trafo, takeOver);
  }

  // For a transform from device values to colours. Null takes the set-up away.
  virtual void Calc(BVTrafo* device);
  virtual void AddInk(i32 processA, i32 processB, i32 opponent, i32 ink, i32 secondInk);
  const BVArray<BVMultiColorInk>& GetInks() const { return inks_; }

  // The steps of Apply.
  virtual BVVector MapProcessChannels(u32 type, const BVVector& color) const;
  virtual BVVector ApplyInk(const BVVector& color, const BVMultiColorInk& ink) const;
  // By circles, in straight lines and by power curves: the numbers are those of the modes.
  virtual BVVector GenerateInkMode2(const BVVector& color, const BVMultiColorInk& ink) const;
  virtual BVVector GenerateInkMode3(const BVVector& color, const BVMultiColorInk& ink) const;
  virtual BVVector GenerateInkMode4(const BVVector& color, const BVMultiColorInk& ink) const;
  virtual BVVector GenerateInkPair(const BVVector& color, const BVMultiColorInk& ink) const;
  virtual double GetGamutVolume(BVTrafo* device);  // with the inks as they are set up
  // After Calc: whether the press has all process inks, and all others that are for pictures lie
  // well between two of them. Light inks, white or a second blue serve only where inks are searched
  // for each colour.
  bool SuitsAllInks(BVTrafo* device) const;

 private:
  struct Amounts;
  struct Candidate;

  BVTrafo& GetLink() const;
  bool IsActive(i32 channel) const { return active_ >> (channel & 31) & 1; }
  void FindProcessChannels(BVTrafo* device, u32 mask);
  bool IsForPictures(BVTrafo* device, i32 channel) const;
  void FindExtraInks(BVTrafo* device, u32 mask);
  void SearchAmount(BVTrafo* device, double BVMultiColorInk::*amount, double preference);
  double GetBlack(const BVVector& color) const;

  u32 type_ = kColorCMY;
  i32 channels_[4] = {0, 1, 2, -1};  // of the device, for cyan, magenta, yellow and black
  u32 flags_;
  u32 active_ = 0xFFFF;
  double start_ = -1, preserve_ = -1;
  BVVector blackPoint_;
  BVArray<BVMultiColorInk> inks_;
  BVPtr<BVColorLinearization> curves_;
  BVPtr<BVTrafo> link_;
  BVPtr<BVInkSplitTrafo> split_;
};

extern template class BVArray<BVMultiColorInk>;
