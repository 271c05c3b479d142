// A device link as a transform: any chain of transforms, sampled into a table with a grid of 16-bit
// values and curves around it. This is how pixels are converted; a single colour goes through the
// same table.
//
// Several threads may convert through one link, but not while one fills, loads or corrects it. A
// link that is filled on demand holds the transforms until the last node is computed.
#pragma once

#include "color/table/LinkGeneric.h"
#include "math/grid/LutTrafo.h"

class BVColorLinearization;
class BVFileSpec;

class BVLinkGenericTrafo : public BVLutTrafo, public BVLinkGeneric {
 public:
  BV_CLASS_NAME(BVLinkGenericTrafo, BVLutTrafo)

  BVLinkGenericTrafo();
  ~BVLinkGenericTrafo() override;

  // Samples a transform. `gridSize` is the number of points for each input, 2 to 65, or a request
  // of CalcGridPoints, which takes the tables within the transform into account. Without `options`
  // the global setting "LinkDefaultOptions" counts; BVLinkGeneric::kOnDemand fills nodes when they
  // are needed. Another link is copied, on another grid if so wanted. When one of these three
  // fails, the old table stays.
  void SetTrafo(BVTrafo* trafo, i32 gridSize = 0, u32 options = 0, BVProgress* progress = nullptr);
  // The same from parts: what becomes the curves of the inputs, the grid, and the curves of the
  // outputs. Each may be null.
  void SetTrafoLists(BVTrafo* input, BVTrafo* table, BVTrafo* output, u32 srcType, u32 dstType,
                     i32 gridSize, u32 options = 0, BVProgress* progress = nullptr);
  // With ends of the channels other than those of the colour types, for 8 and 16 bits alike.
  void SetTrafosWithRanges(BVTrafo* input, BVTrafo* table, BVTrafo* output, const BVVector& srcMin,
                           const BVVector& srcMax, const BVVector& dstMin, const BVVector& dstMax,
                           i32 gridSize, u32 options = 0, BVProgress* progress = nullptr);
  // The ends of all channels become those of the types. The table itself stays.
  void SetColorTypes(u32 srcType, u32 dstType);

  i32 GetSrcDim() const override { return srcMin_.GetDim(); }
  i32 GetDstDim(i32) const override { return ranges_.dst.min.GetDim(); }
  u32 GetSrcType() const override { return srcMin_.GetType(); }
  u32 GetDstType(u32) const override { return ranges_.dst.min.GetType(); }
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  // How Apply converts: 8, 816 (8 bits in, 16 out), or else 16, which it does at first.
  void SetPrecision(u32 precision) { precision_ = precision; }

  bool HasFast8() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress* progress = nullptr) override;
  bool HasFast16() const override { return true; }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress = nullptr) override;
  void ConvertFast8To16(i32 count, const u8* const* src, u16* const* dst, const i32* srcSteps,
                        const i32* dstSteps, BVProgress* progress = nullptr);
  void Convert8To16Interleaved(i32 count, const u8* src, u16* dst, i32 srcExtra, i32 dstExtra,
                               BVProgress* progress = nullptr);

  // Changes the nodes around a colour so that it becomes the wanted one.
  void CorrectPoint(const BVVector& in, const BVVector& wanted) override;
  BVVector GetGridValue(i32 node) override;
  void SetGridValue(i32 node, const BVVector& value) override;

  // A link that cannot be loaded leaves the old one in place, a file that cannot be written the old
  // file. Errors as BVLinkGeneric::Load, and 19 for colour types that do not fit the table.
  void LoadFromFile(const BVFileSpec& file);
  void LoadFromStream(BVStream* stream);
  void SaveToFile(const BVFileSpec& file);
  void SaveToStream(BVStream* stream);

 private:
  // The ends of the channels. Those of the source in our own scale are srcMin_ and srcMax_.
  struct Range {
    BVVector min, max;
  };
  struct Ranges {
    Range dst;                       // in our own scale
    Range src16, dst16, src8, dst8;  // in the encodings of profiles
  };

  void SetGrid();
  void CopyLink(BVLinkGenericTrafo& other, i32 gridSize);
  void TakeFrom(BVLinkGenericTrafo& other);
  void FillFromTrafos(BVTrafo* input, BVTrafo* table, BVTrafo* output, BVProgress* progress);
  void ReleaseWhenComplete();

  void InputCurveEntry(i32 count, const u16* in, u16* out) override;
  void InputTable8Entry(i32 count, const u8* in, u16* out) override;
  void NodeValue(i32 count, const u16* in, u16* out, BVProgress* progress) override;
  void OutputCurveEntry(i32 count, const u16* in, u16* out) override;
  void OutputTable8Entry(i32 count, const u16* in, u8* out) override;

  Ranges ranges_;
  BVPtr<BVColorLinearization> inputCurves_, outputCurves_;  // for CorrectPoint only
  BVPtr<BVTrafo> inputTrafo_, tableTrafo_, outputTrafo_;
  u8 holdsTrafos_ = 0;  // threads share it
  u32 precision_ = 16;
};
