// Visitors of PDFDoc::EnumerateObjects.
#pragma once

#include "pdf/object/Obj.h"

class ObjEnum {
 public:
  virtual ~ObjEnum();
  virtual bool Visit(const PDFObj& value) = 0;  // false ends the walk
};

// Marks every object that is referred to as used.
class MarkUsed : public ObjEnum {
 public:
  explicit MarkUsed(PDFDoc* doc) : doc_(doc) {}
  bool Visit(const PDFObj& value) override;

 private:
  PDFDoc* doc_;
};
