// Where a page shows something that is mixed. Two small images tell it, with all objects and
// without those that are transparent: a picture of the page then needs to be no larger.
#pragma once

#include <vector>

#include "base/core/Templates.h"
#include "base/io/FileSpec.h"
#include "base/io/Stream.h"
#include "pdf/object/Geometry.h"

class MixedArea {
 public:
  MixedArea(const BVFileSpec& all, const BVFileSpec& opaque);

  // Its place on the page, whose left and upper edge are those of the images. Not set where nothing
  // is mixed. The box may reach out of the page.
  PDFRect FindBox(double left, double top, double pixel) const;

  // These take an image of that box, of any resolution.
  // A bit for each pixel outside of the area.
  BVPtr<BVBuffer> MakeStencil(const BVFileSpec& image) const;
  // Leaves white far from the area, which takes no room. What is near stays: whoever draws the
  // image smaller mixes that in.
  void BlankOthers(const BVFileSpec& image) const;

 private:
  using Pixels = std::vector<u8>;  // 1 for those that are chosen

  bool IsEmpty() const { return right_ <= left_; }
  i32 GetWidth() const { return right_ - left_; }
  i32 GetHeight() const { return bottom_ - top_; }
  Pixels Grow(const Pixels& pixels, i32 distance) const;
  Pixels Shrink(Pixels pixels, i32 distance) const;
  void Enclose(const Pixels& pixels);
  Pixels Cut(const Pixels& pixels) const;
  const u8* GetRow(const Pixels& pixels, i32 row, i32 height) const;

  i32 width_ = 0, height_ = 0;
  i32 left_ = 0, top_ = 0, right_ = 0, bottom_ = 0;  // the box; rows count from the top
  Pixels area_, near_;                               // of the box
};
