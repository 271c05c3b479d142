// The tables of a profile in their older form, with 8-bit ('mft1') or 16-bit samples ('mft2'): a
// matrix, a curve for each input, a grid of colours and a curve for each output. Threads and errors
// as in ICCTag.h.
#pragma once

#include "icc/tag/ICCTag.h"
#include "math/linear/Matrix.h"

class BVICCLutTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCLutTag, BVICCTag)

  static constexpr u32 kTypeOf16Bits = FourCC("mft2");
  explicit BVICCLutTag(u32 signature = 0, u32 type = kTypeOf16Bits) : BVICCTag(signature, type) {}

  struct Shape {
    i32 inputs = 0;
    i32 outputs = 0;
    i32 gridSize = 0;      // grid points along each input
    i32 inputEntries = 0;  // samples of a curve; always 256 in 'mft1'
    i32 outputEntries = 0;

    i64 GetGridPointCount() const;
    friend bool operator==(const Shape&, const Shape&) = default;
  };

  // All zeros without data and for other types. Data too short for what they announce are error 31,
  // here and wherever tables are asked for.
  Shape GetShape() const;
  // Makes all tables anew, of zeros, with an identity matrix; the type stays.
  void SetShape(const Shape& shape);

  BVMatrix GetMatrix() const;
  void SetMatrix(const BVMatrix& matrix);  // error 23 unless 3 x 3

  // The samples of a table: u8 in 'mft1', u16 in the byte order of this machine in 'mft2'. Curves
  // follow one another; a grid point has its outputs together, and the last input runs fastest.
  // The pointers hold until something is set in the tag.
  enum Table { kInputCurves, kGrid, kOutputCurves };
  const void* GetTable(Table table) const;
  void* EditTable(Table table);
  // Grids may be computed only when transforms need them. Whoever reads one point by point says
  // first which it wants; all else about tags reads whole grids.
  virtual bool HasWholeGrid() const { return true; }
  virtual void NeedGridPoints(const BVArray<i32>& points) {}
  i32 GetBytesPerSample() const { return GetTypeSignature() == FourCC("mft1") ? 1 : 2; }

  void Dump(BVXStream& text) const override;
  void SetText(const BVString& text) override;  // reads what Dump writes
  BVString GetSummary() const override;

 protected:
  Samples FindSamples(const BVArray<u8>& data) const override;

 private:
  i64 FindTable(Table table) const;
};
