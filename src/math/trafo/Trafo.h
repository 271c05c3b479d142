// The protocol of every transform: a colour value goes in, another comes out, whose dimension and
// type can be asked for in advance. The root class is the identity. Transforms are shared by
// pointer, wrapped (RefTrafo.h) and chained (TrafoList.h).
//
// A new transform overrides Apply, the questions about dimension and type where source and
// destination differ, and CloneForThread, so that many colours may be converted on all cores. One
// that can convert many colours faster than one by one overrides ApplyColumns as well. Classes with
// settings override LoadSettings and SaveSettings and call the base first.
//
// The same input always gives the same result. Two threads may apply one transform at the same time
// when CloneForThread answers the transform itself.
#pragma once

#include "base/core/Templates.h"
#include "math/linear/Matrix.h"

class BVDataBase;
class BVProgress;

class BVTrafo : public BVObject {
 public:
  BV_CLASS_NAME(BVTrafo, BVObject)

  // What a transform knows of itself, worked out when it is asked for and then kept.
  enum Param : u32 {
    kChannelwise = 1,      // 1: each channel depends on the same channel of the source only
    kGridSize = 2,         // grid points of its own table for each channel
    kOnlyGradation = 3,    // 1: it only applies a gradation, the source profile stays valid
    kSharedByThreads = 5,  // 1: several threads may apply it at the same time
    kLinkCurve = 6,        // 0: it must not become a curve of a link table
    kParamCount = 7,
    kAllParams = 0xFFFFFFFF,
  };
  static constexpr u32 kNotSet = 0xFFFFFFFF;

  BVTrafo();
  BVTrafo(const BVTrafo& other);
  BVTrafo& operator=(const BVTrafo& other);

  virtual i32 QueryFlag() const { return 1; }
  // Dimension and type of the source, 0 for any; those of the result for what the caller is going
  // to feed.
  virtual i32 GetSrcDim() const { return 0; }
  virtual i32 GetDstDim(i32 srcDim) const { return srcDim; }
  virtual u32 GetSrcType() const { return 0; }
  virtual u32 GetDstType(u32 srcType) const { return srcType; }

  virtual BVVector Apply(const BVVector& in);
  // Converts the columns, on several cores when there is much to do. Equal neighbours are converted
  // once. Progress is reported on the calling thread. Override ApplyColumns instead.
  virtual BVMatrix ApplyMatrix(const BVMatrix& in, BVProgress* progress = nullptr);
  virtual void ApplyVectorData(const BVVectorData& in, BVVectorData& out);
  virtual void ApplyMatrixData(const BVMatrixData& in, BVMatrixData& out);

  virtual void LoadSettings(const BVDataBase& settings);
  virtual void SaveSettings(BVDataBase& settings);

  // An override of GetParam works out what is kNotSet, stores it with SetParam and answers it. What
  // a parameter depends on clears it when it changes. Any thread may ask.
  virtual u32 GetParam(u32 index);
  virtual void SetParam(u32 index, u32 value);  // kAllParams sets all seven

  // Pixels of 8 and 16 bits. A transform that has a fast path answers true and overrides
  // ConvertFast8 or ConvertFast16; without one they are error 1, and nothing falls back to Apply.
  //
  // Convert8 and Convert16 take whole images. A pixel is the channels followed by `srcExtra` or
  // `dstExtra` samples that are neither read nor written; rows follow each other without gaps.
  //
  // The fast paths take a run of `count` pixels, with a pointer and a step in samples for each
  // channel. They leave these arrays as they are, and work in place for a single pixel: all of its
  // samples are read before one is written.
  virtual bool HasFast8() const { return false; }
  virtual void Convert8(i32 width, i32 height, const u8* src, u8* dst, i32 srcExtra, i32 dstExtra,
                        BVProgress* progress = nullptr);
  virtual void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                            const i32* srcSteps, const i32* dstSteps,
                            BVProgress* progress = nullptr);
  virtual bool HasFast16() const { return false; }
  virtual void Convert16(i32 width, i32 height, const u16* src, u16* dst, i32 srcExtra,
                         i32 dstExtra, BVProgress* progress = nullptr);
  virtual void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                             const i32* srcSteps, const i32* dstSteps,
                             BVProgress* progress = nullptr);

  // What another thread may apply at the same time as this transform, with the same results: the
  // transform itself when applying changes nothing in it, else a copy of its own state; null when
  // there is no such thing. The base answers itself when kSharedByThreads is 1, else null. A class
  // that adds state to one that overrides this overrides it again.
  virtual BVPtr<BVTrafo> CloneForThread();
  // Converts the columns on this thread. The base applies them one by one, equal neighbours once.
  virtual BVMatrix ApplyColumns(const BVMatrix& in);

 private:
  u32 params_[kParamCount];
};

extern template class BVArray<BVPtr<BVTrafo>>;
