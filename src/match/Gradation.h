// Tone curves that are applied to converted colours, each for one ink: tones go in and come out as
// 0 to 1. A gradation has points, a transform, or both; then the points say how it differs from the
// transform.
//
// Threads may share a gradation as long as nobody sets anything. Transforms are kept for as long as
// their gradations are the same objects, so one that is in use gives way to a new one.
#pragma once

#include <atomic>

#include "color/curve/CurveLinearization.h"
#include "math/trafo/Trafo.h"

class BVFileSpec;

class BVGradation : public BVTrafo {
 public:
  BVGradation() = default;
  explicit BVGradation(const BVString& name) { SetName(name); }

  // Tones of a colour type, such as 0 to 100 for inks, in any order. One that stands there several
  // times gets the mean.
  void SetPoints(const BVVector& x, const BVVector& y, u32 type);
  // Pairs of numbers from 0 to 1. What does not rise is left out.
  void ParsePoints(const BVString& text);
  void SetTrafo(const BVPtr<BVTrafo>& trafo);  // one channel, 0 to 1; null for none
  // A gray device link, which may bring points of its own. Another kind of file is error 1.
  void LoadFromProfile(const BVFileSpec& file);

  u32 GetNumber() const { return number_; }  // no other gradation of this process has it

  // 0 below the first point, the last point's value above it. Error 20 without points and
  // transform.
  double Evaluate(double x) const;

  i32 GetSrcDim() const override { return 1; }
  i32 GetDstDim(i32) const override { return 1; }
  u32 GetSrcType() const override;
  u32 GetDstType(u32) const override { return GetSrcType(); }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;
  void LoadSettings(const BVDataBase& settings) override;  // "Points"
  void SaveSettings(BVDataBase& settings) override;

 private:
  void SetPointList(const BVArray<double>& x, const BVArray<double>& y);
  double GetTrafoValue(double x) const;
  void UpdateCurve();

  static inline std::atomic<u32> lastNumber_ = 0;

  u32 number_ = ++lastNumber_;
  BVArray<double> x_, y_;
  BVPtr<BVTrafo> trafo_;
  // Through the points, less what the transform does. Curves hold nothing below 0, so what is to be
  // taken from the transform has one of its own.
  BVCurveLinearization more_, less_;
};

// A gradation for each channel of a colour.
class BVGradationsTrafo : public BVTrafo {
 public:
  // Null leaves its channel as it is. Without a colour type the channels are inks.
  explicit BVGradationsTrafo(const BVArray<BVPtr<BVGradation>>& gradations, u32 type = 0);

  i32 GetSrcDim() const override { return gradations_.GetCount(); }
  i32 GetDstDim(i32) const override { return gradations_.GetCount(); }
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override { return srcType ? srcType : GetSrcType(); }
  BVVector Apply(const BVVector& in) override;  // a colour with more channels is error 7
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override;

  // Pixels are looked up. The samples of Lab are no tones.
  bool HasFast8() const override { return !tones_.IsEmpty(); }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress* progress = nullptr) override;
  bool HasFast16() const override { return !tones_.IsEmpty(); }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress = nullptr) override;

 private:
  static constexpr i32 kSteps = 255;

  template <class Sample>
  void ConvertSamples(i32 count, const Sample* const* src, Sample* const* dst, const i32* srcSteps,
                      const i32* dstSteps) const;

  BVArray<BVPtr<BVGradation>> gradations_;
  u32 type_;
  BVArray<double> tones_;  // of each channel, for 0 to 255, and the last one again
};

// One gradation for each channel, null for none. Null when there is none at all. Without a colour
// type the channels are inks; error 23 when it has others than there are gradations.
BVPtr<BVTrafo> NewGradationsTrafo(const BVArray<BVPtr<BVGradation>>& gradations, u32 type = 0);
