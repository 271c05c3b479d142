// Where a page shows something that is mixed. Two small images tell it, with all objects and
// without those that are transparent: a picture of the page then needs to be no larger.
#pragma once

#include <vector>

#include "base/core/Templates.h"
#include "base/io/FileSpec.h"
#include "base/io/Stream.h"
#include "pdf/object/Geometry.h"
#include "qrun/PixelMask.h"

class MixedArea {
 public:
  // Pixels of the images; rows count from the top.
  struct Box {
    i32 left = 0, top = 0, right = 0, bottom = 0;

    i32 GetWidth() const { return right - left; }
    i32 GetHeight() const { return bottom - top; }
    i64 GetSize() const { return i64{GetWidth()} * GetHeight(); }
    bool IsEmpty() const { return right <= left; }
  };

  MixedArea() = default;  // an empty one
  MixedArea(const BVFileSpec& all, const BVFileSpec& opaque);

  // Around the whole area; empty where nothing is mixed. Boxes may reach out of the page.
  const Box& GetBox() const { return box_; }
  // Boxes that hold the area and little else. They lie over each other where they meet, so that no
  // viewer shows a seam. None has more pixels than that.
  std::vector<Box> FindParts(i64 mostPixels) const;

  // These take an image of such a box, of any resolution.
  // A bit for each pixel outside of the area.
  BVPtr<BVBuffer> MakeStencil(const Box& box, const BVFileSpec& image) const;
  // Leaves white far from the area, which takes no room. What is near stays: whoever draws the
  // image smaller mixes that in.
  void BlankOthers(const Box& box, const BVFileSpec& image) const;

 private:
  using Pixels = std::vector<u8>;  // 1 for those that are chosen

  // They are packed, since those of all pages of a document are there at once.
  class Rows {
   public:
    void Add(const u8* pixels, i32 count);
    void Read(i32 row, i32 left, Pixels& pixels) const;

   private:
    std::vector<i32> changes_;  // places in each row, which begins without a chosen one
    std::vector<size_t> ends_;  // of the rows, in the former
  };

  void CutToBox(const PixelMask& area, const PixelMask& near);
  bool HasCell(i32 x, i32 y) const;
  Box Enclose(const Box& within) const;
  void Split(const Box& box, i64 mostPixels, std::vector<Box>& parts) const;
  i32 FindRow(const Box& box, i32 row, i32 height) const;

  i32 width_ = 0, height_ = 0;  // of the images
  Box box_;
  Rows area_, near_;         // of the box
  std::vector<bool> cells_;  // of the page, where the area lies
};
