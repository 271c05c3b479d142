// A path as page content builds it, with the numbers as they stand there: only boxes go through a
// matrix. Copies share the segments until one of them is changed.
#pragma once

#include "base/core/Templates.h"
#include "pdf/object/Geometry.h"

class BVStream;
class BVVector;
class PDFDoc;
class PDFElement;
class PDFElementList;
class PDFObj;

struct PDFPathSegment {
  char kind;  // the letter of its operator, of which "re" is r
  double values[6];

  i32 GetCount() const;  // how many of the values count
  BVPtr<PDFElement> ToElement() const;
  friend bool operator==(const PDFPathSegment& a, const PDFPathSegment& b);
};

class PDFPath : public BVObject {
 public:
  BV_CLASS_NAME(PDFPath, BVObject)

  PDFPath() = default;
  explicit PDFPath(const PDFRect& rectangle);

  // Takes the first operands, as many as the kind needs; fewer are error 7, other values than
  // numbers PDF error 2. What continues a path that has not begun is ignored, and so is any other
  // kind.
  void AddSegment(char kind, const BVArray<PDFObj>& operands);
  void AddSegment(char kind, const BVVector& coordinates);
  // Keeps the room for the next path.
  void Clear();
  // A copy that has no room to spare, or shares the segments of a long path.
  BVPtr<PDFPath> CopyTight() const;

  bool IsEmpty() const { return segments_.IsEmpty(); }
  const BVArray<PDFPathSegment>& GetSegments() const { return segments_; }
  // Whether a subpath begins there: at an m or re, and behind a subpath that is closed.
  bool BeginsSubPath(i32 index) const;

  // Control points of curves count as well. Not set for an empty path.
  PDFRect GetBBox(const PDFMatrix& matrix) const;
  static bool IsEqual(const PDFPath& a, const PDFPath& b);  // segment by segment
  void AppendToElementList(PDFElementList& list) const;
  void Write(PDFDoc* doc, BVStream* stream) const;  // as page content
  void Dump(BVStream* stream) const;                // for people

 private:
  void Add(const PDFPathSegment& segment);

  BVArray<PDFPathSegment> segments_;
};
