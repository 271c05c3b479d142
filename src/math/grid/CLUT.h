// A view over a table with several input channels, as colour profiles hold them: it knows how the
// samples lie and reads and writes them. It is cheap to make, does not own the table and never
// checks more of it than its size.
//
// Grid points are numbered with the last input channel running fastest; the samples of one point
// lie together. Positions and points outside the grid or behind the end of the table are error 7.
#pragma once

#include "math/linear/Vector.h"

class BVCLUT {
 public:
  // One size for each input channel. New channels get the size of the last one, or 2.
  void SetInputChannelCount(i32 count);
  i32 GetInputChannelCount() const { return gridSizes_.GetCount(); }
  void SetGridSizes(i32 inputs, i32 size);
  void SetGridSizes(const BVArray<i32>& sizes) { gridSizes_ = sizes; }
  const BVArray<i32>& GetGridSizes() const { return gridSizes_; }
  void SetGridSize(i32 input, i32 size) { gridSizes_.ElementAt(input) = size; }
  i32 GetGridSize(i32 input) const { return gridSizes_.GetAt(input); }

  void SetChannelCount(i32 count) { channelCount_ = count; }  // samples of a point
  i32 GetChannelCount() const { return channelCount_; }
  // 1, 2 or 8 (doubles); with any other width values are neither read nor written.
  void SetBytesPerSample(i32 count) { bytesPerSample_ = count; }
  i32 GetBytesPerSample() const { return bytesPerSample_; }
  void SetData(void* data, i64 size) {
    data_ = static_cast<u8*>(data);
    size_ = size;
  }
  u8* GetData() const { return data_; }
  i64 GetDataSize() const { return size_; }

  // 0 without inputs; INT64_MAX when it is more than that.
  i64 GetGridPointCount() const;
  BVArray<i32> GetGridPosition(i32 point) const;
  i32 GetGridIndex(const BVArray<i32>& positions) const;
  bool IsValidPosition(const BVArray<i32>& positions) const;
  // The corner of the grid cell that begins at `base`; the highest bit in use is the first channel.
  i32 GetCornerIndex(i32 corner, i32 base) const;
  // From 0 to 1 in each channel; 0 in a channel of size 1.
  BVVector GetGridCoordinates(const BVArray<i32>& positions) const;
  BVVector GetPointCoordinates(i32 point) const;

  // The samples of a point as they are; tables of another width are error 3.
  void GetValues8(i32 point, BVArray<u8>& values) const;
  void SetValues8(i32 point, const BVArray<u8>& values);
  void GetValues16(i32 point, BVArray<u16>& values) const;
  void SetValues16(i32 point, const BVArray<u16>& values);
  // The samples of a point as numbers from 0 to 1, doubles as they are. Writing cuts off what lies
  // between two samples and does not round.
  BVVector GetNormalized(i32 point) const;
  void SetNormalized(i32 point, const BVVector& values);

 private:
  u8* GetSamplesAt(i32 point, i32 line) const;
  void CheckWidth(i32 bytes, i32 line) const;

  BVArray<i32> gridSizes_;
  i32 channelCount_ = 0;
  i32 bytesPerSample_ = 0;
  u8* data_ = nullptr;
  i64 size_ = 0;
};

// Spreads a correction to the points beyond those that an input touches: mirrored points join the
// list with small negative weights.
void ExtendGridCorrectionWeights(const BVArray<i32>& gridSizes, BVArray<i32>& indices,
                                 BVVector& weights);
