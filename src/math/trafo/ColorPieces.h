// Many colours on their way through a transform, in pieces that stay in the caches and on all cores
// where that pays. The caller says where the colours come from and where they go.
#pragma once

#include "math/linear/Matrix.h"

class BVProgress;
class BVTrafo;

class BVColorPieces {
 public:
  BVColorPieces() = default;
  BVColorPieces(const BVColorPieces&) = delete;
  BVColorPieces& operator=(const BVColorPieces&) = delete;
  virtual ~BVColorPieces() = default;

  // Progress is reported on the calling thread, and not when all is done.
  void Convert(BVTrafo* trafo, i32 count, BVProgress* progress);

 protected:
  // Any thread asks for colours and hands over results, but the first colour alone comes first.
  virtual BVMatrix Read(i32 first, i32 count) = 0;
  virtual void Write(i32 first, const BVMatrix& colors) = 0;
  // Gives a colour the result of the one before it when they are the same; else answers false.
  virtual bool RepeatPrevious(i32 /*index*/) { return false; }

 private:
  void ConvertPiece(BVTrafo* trafo, i32 first, i32 count);
  bool ConvertOnAllCores(BVTrafo* trafo, i32 first, i32 count, i64 timeOfOne, BVProgress* progress);
};
