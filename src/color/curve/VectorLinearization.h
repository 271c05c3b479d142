// A tone curve for each channel, as a transform. Threads may share it as long as none sets a curve.
#pragma once

#include "color/curve/CurveLinearization.h"
#include "math/trafo/Trafo.h"

class BVFileSpec;

class BVVectorLinearization : public BVTrafo {
 public:
  BV_CLASS_NAME(BVVectorLinearization, BVTrafo)

  explicit BVVectorLinearization(i32 channels = 0) : curves_(channels) {}

  i32 GetSrcDim() const override { return GetChannelCount(); }
  i32 GetDstDim(i32) const override { return GetChannelCount(); }
  BVVector Apply(const BVVector& in) override { return ApplyCurves(in); }
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  BVMatrix ApplyColumns(const BVMatrix& in) override;

  i32 GetChannelCount() const { return curves_.GetCount(); }
  virtual void SetChannelCount(i32 count) { curves_.SetSize(count); }  // new ones do nothing
  BVCurveLinearization& GetCurve(i32 channel) { return curves_[channel]; }
  const BVCurveLinearization& GetCurve(i32 channel) const { return curves_[channel]; }

  // A colour with fewer channels than there are curves is error 7.
  virtual BVVector ApplyCurves(const BVVector& in) const;
  virtual BVVector ApplyInverseCurves(const BVVector& in) const;

  void SetIdentity();
  bool IsIdentity() const;
  void SetGamma(double gamma);
  void InvertCurves();
  // The other's curves behind these; nothing when it is null.
  void ConcatCurves(const BVVectorLinearization* other);

  // At most nine curves; fixed functions are written as tables.
  BVString ToText(const char* format = nullptr) const;
  void FromText(const BVString& text);

  // Files of curves with points of eight bits, one for all channels in front: error 19 for what is
  // no such file. They take 1 to 16 channels.
  void SaveCurves(const BVFileSpec& file) const;
  virtual void LoadCurves(const BVFileSpec& file);

 protected:
  // What ApplyCurves does to the values of one channel.
  virtual void ApplyToChannel(i32 channel, i32 count, double* values) const;

 private:
  BVArray<BVCurveLinearization> curves_;
};

// The same for colours of a type, whose channels are scaled to 0..1 for the curves.
class BVColorLinearization : public BVVectorLinearization {
 public:
  BV_CLASS_NAME(BVColorLinearization, BVVectorLinearization)

  explicit BVColorLinearization(u32 type = 0) { SetColorType(type); }

  u32 GetSrcType() const override { return type_; }
  u32 GetDstType(u32) const override { return type_; }
  u32 GetColorType() const { return type_; }
  void SetColorType(u32 type);  // with a curve for each of its channels

  BVVector ApplyCurves(const BVVector& in) const override;
  BVVector ApplyInverseCurves(const BVVector& in) const override;
  void LoadCurves(const BVFileSpec& file) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }

  // As a chart: a ramp of gray beside what the curves make of it.
  void SaveChart(const BVFileSpec& file) const;
  void LoadChart(const BVFileSpec& file);

 private:
  u32 type_ = 0;
};
