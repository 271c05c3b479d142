// Where the objects of a page lie, roughly: whether one may cover another.
#pragma once

#include <algorithm>
#include <bitset>
#include <vector>

#include "pdf/object/Geometry.h"

class PDFPaintElement;

// Which places of a page are taken, in cells.
class TakenCells {
 public:
  explicit TakenCells(const PDFRect& page) : page_(page) {}

  bool HasAny(const PDFRect& box) const {
    return VisitRows(box, [this](i32 row, const Row& cells) {
      return (rows_[static_cast<size_t>(row)] & cells).any();
    });
  }
  void Add(const PDFRect& box) {
    VisitRows(box, [this](i32 row, const Row& cells) {
      rows_[static_cast<size_t>(row)] |= cells;
      return false;
    });
  }

 private:
  static constexpr i32 kCount = 512;
  using Row = std::bitset<kCount>;

  static i32 FindCell(double place, double begin, double size) {
    return static_cast<i32>(std::clamp((place - begin) / size * kCount, 0., kCount - 1.));
  }
  template <class Visit>
  bool VisitRows(const PDFRect& box, const Visit& visit) const {
    const i32 left = FindCell(box.GetLeft(), page_.GetLeft(), page_.GetWidth()),
              right = FindCell(box.GetRight(), page_.GetLeft(), page_.GetWidth()),
              bottom = FindCell(box.GetBottom(), page_.GetBottom(), page_.GetHeight()),
              top = FindCell(box.GetTop(), page_.GetBottom(), page_.GetHeight());
    const Row cells = Row().set() >> static_cast<size_t>(kCount - 1 - right + left)
                                         << static_cast<size_t>(left);
    for (i32 row = bottom; row <= top; ++row) {
      if (visit(row, cells)) return true;
    }
    return false;
  }

  const PDFRect page_;
  std::vector<Row> rows_ = std::vector<Row>(kCount);
};

// Rounding may add a point to what an object covers, and a pointed corner far more to its outline.
// One whose size is damaged may lie anywhere.
PDFRect FindCoveredBox(const PDFPaintElement& element);
