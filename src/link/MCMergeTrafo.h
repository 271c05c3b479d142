// Several device links that work as one, for more inks than one table can hold. The first link
// converts the process inks. Each further one takes that result together with some more channels of
// the source, such as a spot colour, and gives the same inks again.
//
// Applying only reads. Adding links and changing the flag must not overlap it.
#pragma once

#include "math/trafo/Trafo.h"

// How links are merged, whatever holds them.
class BVMCMergeTrafoBase : public BVTrafo {
 public:
  virtual void Clear() {}
  // With the flag a link counts only where one of its extra channels is not 0.
  virtual void SetSkipEmpty(bool skip) { skipEmpty_ = skip; }
  virtual i32 GetTrafoCount() const { return 0; }
  virtual BVTrafo* GetTrafo(i32 index) const { return nullptr; }  // lent
  // Error 34 for a link that does not fit those that are there.
  virtual void CheckTrafo(const BVTrafo* trafo) const;

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;

 protected:
  bool skipEmpty_ = false;
};

class BVMCMergeLinkGenericTrafo : public BVMCMergeTrafoBase {
 public:
  BV_CLASS_NAME(BVMCMergeLinkGenericTrafo, BVMCMergeTrafoBase)

  void Clear() override { trafos_.RemoveAll(); }
  i32 GetTrafoCount() const override { return trafos_.GetCount(); }
  BVTrafo* GetTrafo(i32 index) const override;
  // Null is ignored; with `takeOver` the caller's reference passes over.
  void AddTrafo(BVTrafo* trafo, bool takeOver);
  BVPtr<BVTrafo> CloneForThread() override;

  bool HasFast8() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress* progress) override;
  bool HasFast16() const override { return true; }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress) override;

 private:
  BVArray<BVPtr<BVTrafo>> trafos_;
};
