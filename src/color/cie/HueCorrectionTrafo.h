// Bends hues near one direction of an opponent colour plane: colours within 45 degrees of it are
// pushed sideways, most strongly half-way out to a reference chroma, not at all on the neutral
// axis, at that chroma and at the edges of the wedge.
#pragma once

#include "color/space/ColorTypeTrafo.h"

// The bend itself, on channels 1 and 2 of a colour. Unbend undoes it.
struct BVHueBend {
  double p = 0, q = 0;  // the reference direction and chroma
  double strength = 0;  // an angle in radians

  void Bend(double& a, double& b) const;
  void Unbend(double& a, double& b) const;

 private:
  bool Enter(double a, double b, double& u, double& v) const;
  double CalcPush(double u) const;
};

class BVHueCorrectionTrafo : public BVColorTypeTrafo {
 public:
  enum Mode : u32 { kReverse = 1 };  // Apply unbends

  BVHueCorrectionTrafo() = default;
  BVHueCorrectionTrafo(double p, double q, double degrees, u32 mode = 0);
  void Set(double p, double q, double degrees, u32 mode = 0);
  // What colours are converted to first; 0 takes them as they are.
  void SetColorType(u32 type) { type_ = type; }

  u32 GetDstType(u32 srcType) const override { return type_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;
  virtual void Bend(double& a, double& b) const { bend_.Bend(a, b); }
  virtual void Unbend(double& a, double& b) const { bend_.Unbend(a, b); }

 private:
  BVHueBend bend_;
  u32 type_ = 0, mode_ = 0;
};
