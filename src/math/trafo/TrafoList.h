// A chain of transforms: what one answers is what the next one gets. An empty list is the identity
// for colours, but converts no pixels. The list holds one reference on each entry; with `takeOver`
// the caller's own one passes over. Null is left out wherever a transform is appended.
#pragma once

#include "math/trafo/Trafo.h"

class BVTrafoList : public BVTrafo {
 public:
  BV_CLASS_NAME(BVTrafoList, BVTrafo)

  BVTrafoList() = default;
  BVTrafoList(std::initializer_list<BVPtr<BVTrafo>> trafos);
  BVTrafoList(i32 count, BVTrafo* const* trafos, bool takeOver);
  BVTrafoList(BVTrafo* t1, BVTrafo* t2, BVTrafo* t3, BVTrafo* t4, BVTrafo* t5, BVTrafo* t6,
              bool takeOver);

  void Append(BVPtr<BVTrafo> trafo);
  void Append(BVTrafo* trafo, bool takeOver) { Append(BVPtr<BVTrafo>(trafo, takeOver)); }
  void Prepend(BVPtr<BVTrafo> trafo);
  void Prepend(BVTrafo* trafo, bool takeOver) { Prepend(BVPtr<BVTrafo>(trafo, takeOver)); }
  // The entries of another list, which keeps its own references. With `flatten` lists among them
  // are replaced by what they hold.
  void AppendList(const BVTrafoList* other, bool flatten);
  void RemoveFirst();
  void RemoveLast();
  void RemoveAll();

  i32 GetCount() const { return trafos_.GetCount(); }
  BVTrafo* GetTrafo(i32 index) const;  // lent, as the next two; no such entry is error 7
  BVTrafo* GetFirst() const { return GetTrafo(0); }
  BVTrafo* GetLast() const { return GetTrafo(GetCount() - 1); }

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyMatrix(const BVMatrix& in, BVProgress* progress) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  // 1, 3, 4 and 5 are 1 when every entry answers 1, else the first other answer.
  u32 GetParam(u32 index) override;
  bool HasFast8() const override;
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  bool HasFast16() const override;
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  // A list of such copies of the entries; null when one of them has none.
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  BVArray<BVPtr<BVTrafo>> trafos_;
};

// Both, one after the other.
BVPtr<BVTrafoList> JoinTrafos(const BVPtr<BVTrafo>& first, const BVPtr<BVTrafo>& second);

// The transform itself when it is of the named class, else the first such one within nested lists,
// else null.
BVTrafo* FindTrafo(BVTrafo* trafo, const char* className);
