// Where the grid points of a table lie when they are not spread evenly: for each channel a rising
// list of places from 0 to 1. Tables of inks have more of them where little ink makes much of a
// difference, and tables made from a chart have them where the chart has its patches.
//
// Applying it leads from evenly spaced values to these places, and changes nothing.
#pragma once

#include "math/trafo/Trafo.h"

class BVVectorLinearization;

class BVLinearizeGridPoints : public BVTrafo {
 public:
  BVLinearizeGridPoints() = default;  // leaves colours as they are
  // The places that serve such tables in general.
  BVLinearizeGridPoints(i32 gridSize, u32 srcType, u32 dstType);

  // The places that most patches share, a colour for each column. With a `gridSize` above 0 there
  // will be as many.
  enum Sharing : u32 {
    kEachChannel = 0,
    kFirstThree = 1,  // share their places
    kFirstFour = 2,
    kAllChannels = 3,
  };
  void SetFromData(i32 gridSize, const BVMatrix& colors, u32 sharing);

  i32 GetSrcDim() const override;
  i32 GetDstDim(i32) const override { return GetSrcDim(); }
  u32 GetSrcType() const override { return type_; }
  u32 GetDstType(u32) const override { return type_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  const BVVector& GetPlaces(i32 channel) const { return places_.GetAt(channel); }
  // The grid points around a colour, channel by channel.
  virtual void GetGridCell(const BVVector& color, BVVector& lower, BVVector& upper) const;
  // Bends curves so that the grid points behind them get the values of these places.
  void CurvesToGridIndex(BVVectorLinearization& curves) const;

 private:
  u32 type_ = 0;
  BVArray<BVVector> places_;
};
