// Transforms that work with another one, and with a reference vector that a chain can hand them.
// The holder keeps one reference on the other transform; with `takeOver` the caller's own one
// passes over. Changing what is held while another thread applies it is the caller's business.
#pragma once

#include "math/trafo/Trafo.h"

// Holds a transform and does nothing with it: the base of those that work around another one.
class BVRefTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVRefTrafo, BVTrafo)

  BVRefTrafo() = default;
  BVRefTrafo(BVTrafo* trafo, bool takeOver) : ref_(trafo, takeOver) {}
  explicit BVRefTrafo(BVPtr<BVTrafo> trafo) : ref_(static_cast<BVPtr<BVTrafo>&&>(trafo)) {}

  // Clears all parameters. When they are forwarded to the held transform, those of the new one are
  // cleared, also what was set on purpose; the constructors leave them.
  virtual void SetRefTrafo(BVTrafo* trafo, bool takeOver);
  virtual BVTrafo* GetRefTrafo() const { return ref_.GetOrNull(); }  // lent, or null
  virtual void SetRefVector(const BVVector& vector) { refVector_ = vector; }
  virtual BVVector GetRefVector() const { return refVector_; }

 protected:
  BVPtr<BVTrafo> ref_;
  BVVector refVector_;
};

// Forwards to the held transform, or is the identity without one. Derived classes override single
// operations.
class BVUseRefTrafo : public BVRefTrafo {
 public:
  BV_CLASS_NAME(BVUseRefTrafo, BVRefTrafo)

  using BVRefTrafo::BVRefTrafo;

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  void SetParam(u32 index, u32 value) override;
  bool HasFast8() const override;
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  bool HasFast16() const override;
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  // A derived class with a state of its own overrides this.
  BVPtr<BVTrafo> CloneForThread() override;
};

// The identity that hands each colour passing it to the held transform as its reference vector;
// that one usually stands further on in the same chain. Such a chain converts colour by colour, and
// each thread needs a copy of its own: CloneForThread of the held transform answers one.
class BVSetRefVectorTrafo : public BVRefTrafo {
 public:
  using BVRefTrafo::BVRefTrafo;

  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override;
};
