/*
 * Puts small pages beside the edges of a document's pages and can enlarge the page boxes around
 * them. PlaceOnPages first hands the options to the active wedges, then PlaceOnPage goes through
 * them in list order for each selected page. There Load makes and measures the wedge's page once,
 * and Edges, new for each page, finds an edge with room, gives the matrix and records what was
 * taken. Measuring is done in points on the page as it is seen; matrices lead back to the page's
 * own units.
 */
#include "report/MediaWedge.h"

#include <algorithm>

#include "pdf/document/Marks.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageForms.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"

namespace {

constexpr char kSource[] = "MediaWedge";

// The cosine is the sine one quarter further on: for 1, sine is size and cosine is 0. The count is
// an index and must not be negative. 0 - sine, unlike -sine, never turns a zero into -0, which
// would be written with its sign.
PDFMatrix MakeTurn(i32 quartersToLeft, double size) {
  constexpr i32 kSines[] = {0, 1, 0, -1};
  const double sine = kSines[quartersToLeft % 4] * size,
               cosine = kSines[(quartersToLeft + 1) % 4] * size;
  return {cosine, sine, 0 - sine, cosine, 0, 0};
}

PDFMatrix MakeView(PDFDoc* doc, const PDFObj& page) {
  // Pages are turned to the right, so 1 turn becomes 3 quarters to the left: (595, 842) is then
  // seen at (842, -595).
  return MakeTurn(4 - GetPDFPageTurns(page), GetPDFPageUnit(doc, page));
}

// Nothing where it changes nothing.
BVString WriteMatrix(const PDFMatrix& m) {
  if (m == PDFMatrix()) return BVString();
  return BVString::Format("%.9f %.9f %.9f %.9f 0 0 cm\n", m.a, m.b, m.c, m.d);
}

// Two opposite corners are enough, since the matrices here turn by whole quarters. A turn may swap
// their order, so the extents given to PDFRect can be negative.
PDFRect Transform(const PDFRect& rect, const PDFMatrix& matrix) {
  double x0 = rect.GetLeft(), y0 = rect.GetBottom(), x1 = rect.GetRight(), y1 = rect.GetTop();
  matrix.Apply(x0, y0);
  matrix.Apply(x1, y1);
  return PDFRect(x0, y0, x1 - x0, y1 - y0);
}

// The edges of a page as people see it, and how much of each is taken.
class Edges {
 public:
  Edges(PDFDoc* doc, const PDFObj& page)
      : page_(Transform(GetPDFPageSheet(page), MakeView(doc, page))),
        fromView_(MakeTurn(GetPDFPageTurns(page), 1 / GetPDFPageUnit(doc, page))) {}

  i32 Find(const BVMediaWedge& wedge) const {
    i32 edge = wedge.GetPosition();
    if (edge == BVMediaWedge::kAnywhere) edge = BVMediaWedge::kLeft;
    if (edge < 0 || edge > 3) BVRaise(BVError::IndexError, kSource, __LINE__);
    // Goes on from bottom to right, top and left and doesn't start over; an exact fit counts. With
    // 400 of 595 points used below, a width of 300 moves on to the right side.
    while (used_[edge] + wedge.GetWidth() > GetLength(edge)) {
      if (++edge > 3) BVRaise(BVError::GeneralErr, kSource, __LINE__, "The page has no room left");
    }
    return edge;
  }

  // The matrix that brings the lower left corner of the wedge to its place. At the sides it runs
  // from the top to the bottom.
  BVString GetMatrix(i32 edge, double height) const {
    // Used length counts from the left along bottom and top, and downwards along the sides. At the
    // left, x steps out by the height, because the turned wedge extends to the right from there,
    // up to the page.
    const double left = page_.GetLeft(), bottom = page_.GetBottom(), used = used_[edge];
    const double x[] = {left + used, page_.GetRight(), left + used, left - height};
    const double y[] = {bottom - height, page_.GetTop() - used, page_.GetTop(),
                        page_.GetTop() - used};
    const BVString place = BVString::Format("1 0 0 1 %.f %f cm\n", x[edge], y[edge]);
    return WriteMatrix(fromView_) + place + (edge % 2 ? "0 -1 1 0 0 0 cm\n" : "");
  }

  void Take(i32 edge, const BVMediaWedge& wedge) {
    // Widths add up along an edge, but the deepest wedge alone decides how far the box grows: 30
    // and 10 make 30.
    used_[edge] += wedge.GetWidth();
    depth_[edge] = std::max(depth_[edge], wedge.GetHeight());
  }

  PDFObj MakeEnlargedBox(PDFDoc* doc) const {
    const double left = page_.GetLeft() - depth_[BVMediaWedge::kLeft],
                 bottom = page_.GetBottom() - depth_[BVMediaWedge::kBottom],
                 right = page_.GetRight() + depth_[BVMediaWedge::kRight],
                 top = page_.GetTop() + depth_[BVMediaWedge::kTop];
    // Grown as seen, then turned back: at Rotate 90, a strip of 30 below a page of 595 by 842
    // gives the box 0 0 625 842.
    const PDFRect all = Transform(PDFRect(left, bottom, right - left, top - bottom), fromView_);
    const PDFObj box = doc->NewArray(false, 4);
    for (const double edge : {all.GetLeft(), all.GetBottom(), all.GetRight(), all.GetTop()}) {
      box.ArrayAppend(edge);
    }
    return box;
  }

 private:
  double GetLength(i32 edge) const { return edge % 2 ? page_.GetHeight() : page_.GetWidth(); }

  const PDFRect page_;        // in points
  const PDFMatrix fromView_;  // to the units of its contents
  double used_[4] = {}, depth_[4] = {};
};

}  // namespace

void BVMediaWedge::SetSpec(const BVFileSpec& file) {
  file_ = file;
  doc_ = nullptr;
  text_ = BVString();
}

void BVMediaWedge::ReadFromDataBase(const BVDataBase& store) {
  // Must come first, because SetSpec empties the text that is read next.
  SetSpec(BVFileSpec(store.GetString("Spec")));
  text_ = store.GetString("Text");
  box_ = store.GetInt("Box", -1);
  position_ = store.GetInt("Position", kAnywhere);
  convert_ = store.GetBool("Convert");
  isActive_ = store.GetBool("Active");
  width_ = store.GetDouble("Width", -1);
  height_ = store.GetDouble("Height", -1);
  left_ = store.GetDouble("PosX", -1);
  bottom_ = store.GetDouble("PosY", -1);
}

void BVMediaWedge::WriteToDataBase(BVDataBase& store) const {
  // The defaults left out here must be the ones that ReadFromDataBase falls back on.
  store.SetStringIfNotDefault("Spec", file_.GetPath(), "");
  store.SetStringIfNotDefault("Text", text_, "");
  store.SetIntIfNotDefault("Box", box_, -1);
  store.SetIntIfNotDefault("Position", position_, kAnywhere);
  store.SetIntIfNotDefault("Convert", convert_, 0);
  store.SetIntIfNotDefault("Active", isActive_, 0);
  store.SetDoubleIfNotDefault("Width", width_, -1);
  store.SetDoubleIfNotDefault("Height", height_, -1);
  store.SetDoubleIfNotDefault("PosX", left_, -1);
  store.SetDoubleIfNotDefault("PosY", bottom_, -1);
}

void BVMediaWedge::Load() {
  if (doc_) return;
  BVPtr<PDFDoc> doc = LoadFile();
  // LoadFile gives null for what is neither PDF nor image, such as an empty spec. Without a text
  // as well, loading ends in ArgErr.
  if (!doc && !text_.IsEmpty()) doc = MakeLabel();
  const PDFRect box = GetPDFFirstPageSize(doc.GetOrNull());
  view_ = MakeView(doc.Get(), GetPDFPages(doc.Get()).GetAt(0));
  const PDFRect page = Transform(box, view_);
  width_ = page.GetWidth(), height_ = page.GetHeight();
  left_ = page.GetLeft(), bottom_ = page.GetBottom();
  // Set last, so that after a failed load doc_ is still null and the next call tries again.
  doc_ = doc;
}

void BVMediaWedgePlacement::ReadFromDataBase(const BVDataBase& store) {
  wedges_.RemoveAll();
  for (i32 i = 0; i < store.GetCount(); ++i) {
    const BVDataBase* const record = store.FindSubDataBase(BVString().FromInt(i));
    // Records are numbered from 0, and the first missing number ends the list.
    if (!record) return;
    wedges_.Add(BVMediaWedge());
    wedges_.Last().ReadFromDataBase(*record);
  }
}

void BVMediaWedgePlacement::WriteToDataBase(BVDataBase& store) const {
  for (i32 i = 0; i < wedges_.GetCount(); ++i) {
    // Made even for a wedge with nothing but defaults, since a gap would end the list on reading.
    wedges_.GetAt(i).WriteToDataBase(*store.GetSubDataBase(BVString().FromInt(i), true));
  }
}

void BVMediaWedgePlacement::PlaceOnPages(PDFDoc* doc, const PDFPageRange& range, bool enlarge,
                                         const BVDataBase& values) {
  // Comes before doc is dereferenced: a null document is refused here with ArgErr.
  const BVArray<PDFObj> pages = GetPDFPages(doc);
  const bool isMarked = !(GetPDFMarks(*doc) == PDFMarks());
  // Must precede the first Load, as a label is made only once, from these values.
  for (i32 i = 0; i < wedges_.GetCount(); ++i) {
    if (!wedges_.GetAt(i).IsActive()) continue;
    wedges_.ElementAt(i).SetValues(values);
    wedges_.ElementAt(i).SetBringsFont(isMarked);
  }
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    if (range.Contains(i + 1, pages.GetCount())) PlaceOnPage(doc, pages.GetAt(i), enlarge);
  }
}

void BVMediaWedgePlacement::PlaceOnPage(PDFDoc* doc, const PDFObj& page, bool enlarge) {
  Edges edges(doc, page);
  bool isEnclosed = false;
  for (i32 i = 0; i < wedges_.GetCount(); ++i) {
    if (!wedges_.GetAt(i).IsActive()) continue;
    BVMediaWedge& wedge = wedges_.ElementAt(i);
    wedge.Load();
    const i32 edge = edges.Find(wedge);
    PDFDoc* const source = wedge.GetDocument();
    const PDFObj form = MakePDFPageForm(source, GetPDFPages(source).GetAt(0), doc);
    const BVString name = BVString::Format("%s%u", kPDFMediaWedgeName, form.GetObjNum());
    if (!wedge.IsConverted()) SetPrivateValue(form, "SkipColorConversion"_pdf, true);
    GetPDFResourceCategory(page, "XObject"_pdf, true).DictSet(doc->InternName(name), form);
    // Once per page, before its first wedge, so that a matrix or colour left behind by the page
    // doesn't reach the wedges.
    if (!isEnclosed) EnclosePDFPageContents(doc, page);
    isEnclosed = true;
    const BVString corner =
        BVString::Format("1 0 0 1 %f %f cm\n", -wedge.GetLeft(), -wedge.GetBottom());
    // The last matrix acts first: view, corner to 0 0, turn, place, then the page's units. At the
    // left of a 595 by 842 page, a wedge of 200 by 30 gets its lower left corner to (-30, 842) and
    // the opposite one to (0, 642).
    AddPDFPageContent(doc, page,
                      "q\n" + edges.GetMatrix(edge, wedge.GetHeight()) + corner +
                          WriteMatrix(wedge.GetView()) + "/" + name + " Do\nQ\n",
                      false);
    edges.Take(edge, wedge);
  }
  if (!enlarge || !isEnclosed) return;
  for (const PDFAtom box : {"MediaBox"_pdf, "CropBox"_pdf, "TrimBox"_pdf, "BleedBox"_pdf}) {
    page.DictSet(box, edges.MakeEnlargedBox(doc));
  }
}
