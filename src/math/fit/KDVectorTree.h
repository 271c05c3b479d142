// Finds the points of a set that lie near a colour or inside a box. Points are the columns of a
// matrix, answers the numbers of these columns. Equal points count once, as the first of them; so
// do points at the same distance. Points with a NaN are never found.
//
// Each query replaces the results of the one before, so an object serves one thread at a time.
// Copies are cheap, as they share the points: give each thread its own.
#pragma once

#include "base/core/Object.h"
#include "math/linear/Matrix.h"

class BVKDVectorTree : public BVObject {
 public:
  BV_CLASS_NAME(BVKDVectorTree, BVObject)

  i32 SetPoints(const BVMatrix& points);  // answers the number of columns
  BVMatrix GetPoints() const { return points_; }

  // A query of another dimension is error 23.
  void FindNearest(const BVVector& query);
  // The nearest point in each of the 2^n directions around the query, as far as there is one. A
  // point that is level with the query lies on the positive side. More than 16 channels are error
  // 6.
  void FindNearestPerOrthant(const BVVector& query);
  // Points on the sides of the box lie inside. A corner with too few elements is error 7.
  void FindInBox(const BVVector& lowest, const BVVector& highest);

  const BVArray<i32>& GetResults() const { return results_; }

 private:
  struct Search;

  void CheckQuery(const BVVector& query) const;

  BVMatrix points_;
  // A balanced tree without pointers: the middle of a range is its root, what stands before and
  // behind it are the subtrees. Coordinates stand point after point in the same order.
  BVArray<i32> columns_;
  BVArray<double> coordinates_;
  BVArray<i32> results_;
};
