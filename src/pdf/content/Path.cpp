/*
 * Gathers path segments and turns them into boxes, elements or content text. The table of kinds
 * says how many values a segment has and which operator it stands for, and nearly all else here
 * looks it up. Both AddSegment methods and the constructor go through Add, which lets in known
 * kinds only and makes sure that a path begins with m or r. BeginsSubPath and Write rely on that
 * and do not check again.
 */
#include "pdf/content/Path.h"

#include <algorithm>

#include "math/linear/Vector.h"
#include "pdf/content/ElementList.h"
#include "pdf/object/Doc.h"

namespace {

constexpr i32 kMaxSpareRoom = 1000;  // that a path keeps for the next one

struct Kind {
  char letter;
  i32 values;
  PDFAtom op;
};

// Each letter is the first one of its operator, so a kind can be taken from the operator's name. A
// new row also needs a look at BeginsAlways, IsClosed and GetBBox, which know some letters
// themselves.
constexpr Kind kKinds[] = {
    {'m', 2, "m"_pdf}, {'l', 2, "l"_pdf}, {'c', 6, "c"_pdf},  {'v', 4, "v"_pdf},
    {'y', 4, "y"_pdf}, {'h', 0, "h"_pdf}, {'r', 4, "re"_pdf},
};

const Kind* FindKind(char letter) {
  for (const Kind& kind : kKinds) {
    if (kind.letter == letter) return &kind;
  }
  return nullptr;
}

bool BeginsAlways(char kind) {
  return kind == 'm' || kind == 'r';
}

bool IsClosed(char kind) {
  return kind == 'h' || kind == 'r';
}

// The smallest rectangle around points.
struct Extent {
  // The zeros are no point of the box: the first Add overwrites them, or each box would reach to
  // the origin.
  double left = 0, bottom = 0, right = 0, top = 0;
  bool isEmpty = true;

  void Add(const PDFMatrix& matrix, double x, double y) {
    matrix.Apply(x, y);
    if (isEmpty) left = right = x, bottom = top = y, isEmpty = false;
    left = std::min(left, x), right = std::max(right, x);
    bottom = std::min(bottom, y), top = std::max(top, y);
  }
};

}  // namespace

i32 PDFPathSegment::GetCount() const {
  const Kind* const row = FindKind(kind);
  // An unknown kind has no values, so AddSegment reads no operands for it before Add drops it.
  return row ? row->values : 0;
}

BVPtr<PDFElement> PDFPathSegment::ToElement() const {
  const Kind* const row = FindKind(kind);
  if (!row) BVRaise(BVError::UnexpectedErr, "PDFGraphics", 1294);
  return BVNew<PDFElement>(row->op, VectorToPDFOperands(BVVector(row->values, 0, values)));
}

bool operator==(const PDFPathSegment& a, const PDFPathSegment& b) {
  // Compares only the values that the kind uses, and the equal kinds make that count right for
  // both.
  return a.kind == b.kind && std::equal(a.values, a.values + a.GetCount(), b.values);
}

PDFPath::PDFPath(const PDFRect& rectangle) {
  Add({'r',
       {rectangle.GetLeft(), rectangle.GetBottom(), rectangle.GetWidth(), rectangle.GetHeight()}});
}

void PDFPath::AddSegment(char kind, const BVArray<PDFObj>& operands) {
  PDFPathSegment segment{kind, {}};
  const i32 count = segment.GetCount();
  for (i32 i = 0; i < count; ++i) segment.values[i] = operands.GetAt(i).GetReal();
  Add(segment);
}

void PDFPath::AddSegment(char kind, const BVVector& coordinates) {
  PDFPathSegment segment{kind, {}};
  const i32 count = segment.GetCount();
  for (i32 i = 0; i < count; ++i) segment.values[i] = coordinates.Get(i);
  Add(segment);
}

void PDFPath::Add(const PDFPathSegment& segment) {
  if (FindKind(segment.kind) && (BeginsAlways(segment.kind) || !IsEmpty())) segments_.Add(segment);
}

void PDFPath::Clear() {
  const i32 room = segments_.GetCapacity();
  segments_.SetSize(0, room <= kMaxSpareRoom ? room : 0);
}

BVPtr<PDFPath> PDFPath::CopyTight() const {
  const BVPtr<PDFPath> copy = BVNew<PDFPath>();
  // A long path is assigned whole, which shares its segments instead of copying them. A shorter
  // one is copied by its count, without the room that Clear keeps.
  copy->segments_ = segments_.GetCapacity() > kMaxSpareRoom
                        ? segments_
                        : BVArray<PDFPathSegment>(segments_.GetData(), segments_.GetCount());
  return copy;
}

bool PDFPath::BeginsSubPath(i32 index) const {
  const char kind = segments_.GetAt(index).kind;
  // The first segment is an m or r, so index 0 never looks at the one before it. In "re l h h"
  // only the r and the l begin a subpath: an h behind a closed one starts nothing new.
  return BeginsAlways(kind) || (kind != 'h' && IsClosed(segments_.GetAt(index - 1).kind));
}

PDFRect PDFPath::GetBBox(const PDFMatrix& matrix) const {
  Extent extent;
  for (const PDFPathSegment& segment : segments_) {
    const double* const v = segment.values;
    if (segment.kind == 'r') {
      // All four corners are needed, as a matrix that turns or slants can make any of them the
      // outermost. A negative width or height does no harm, since Extent sorts the values.
      for (const double x : {v[0], v[0] + v[2]}) {
        for (const double y : {v[1], v[1] + v[3]}) extent.Add(matrix, x, y);
      }
    } else {
      // Values are pairs of x and y: three points for c, two for v and y, and none for h.
      for (i32 i = 0; i < segment.GetCount(); i += 2) extent.Add(matrix, v[i], v[i + 1]);
    }
  }
  // An unset rectangle, unlike the box of a single point, which is set and has no size.
  if (extent.isEmpty) return PDFRect();
  return PDFRect(extent.left, extent.bottom, extent.right - extent.left,
                 extent.top - extent.bottom);
}

bool PDFPath::IsEqual(const PDFPath& a, const PDFPath& b) {
  return a.segments_.GetCount() == b.segments_.GetCount() &&
         std::equal(a.segments_.begin(), a.segments_.end(), b.segments_.begin());
}

void PDFPath::AppendToElementList(PDFElementList& list) const {
  for (const PDFPathSegment& segment : segments_) list.Append(segment.ToElement());
}

void PDFPath::Write(PDFDoc* doc, BVStream* stream) const {
  if (!doc || !stream) return;
  for (const PDFPathSegment& segment : segments_) {
    for (i32 i = 0; i < segment.GetCount(); ++i) {
      doc->WriteObject(stream, segment.values[i], true, 0, 0);
      stream->PutText(" ");
    }
    // The row is there without a check, because Add took no segment of an unknown kind.
    stream->PutText(FindKind(segment.kind)->op.CStr()).PutText("\n");
  }
}
