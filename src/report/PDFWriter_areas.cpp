// Parts of a page in PDF documents: the pen, boxes that text keeps to, blocks, layers.
#include <algorithm>

#include "report/PDFText.h"
#include "report/PDFWriter.h"

namespace {

// PopPosition, EndBox, EndForm and EndLayer come here when an end has no beginning, before they
// touch an empty array.
[[noreturn]] void RaiseNothingOpen() {
  BVRaise(BVError::IndexError, "BVArray", 587);
}

// Adds a half and cuts toward zero, which gives the nearest whole number for values from 0 up:
// 495.22 becomes 495, 495.5 becomes 496.
i32 Round(double value) {
  return static_cast<i32>(value + 0.5);
}

// The resource behind the name that viewers show.
BVString MakeLayerName(BVString name) {
  // These would end a name in PDF syntax. "Plan (A)" becomes "Plan__A_", and names that differ
  // only in these characters share one resource.
  for (const char c : {' ', '(', ')', '[', ']', '/'}) name = name.ReplaceChar(c, '_');
  return name;
}

}  // namespace

double BVPDFWriter::GetLeftMargin() {
  // Boxes hold page coordinates, so the innermost one decides alone; margins and outer boxes are
  // not added to it.
  return boxes_.IsEmpty() ? GetNumber("LeftMargin", "50") : boxes_.Last().left;
}

double BVPDFWriter::GetRightEdge() {
  if (!boxes_.IsEmpty()) return boxes_.Last().right;
  return GetNumber("PageWidth", kPageWidth) - GetNumber("RightMargin", "50");
}

double BVPDFWriter::GetTopEdge() {
  if (!boxes_.IsEmpty()) return boxes_.Last().top;
  return GetNumber("PageHeight", kPageHeight) - GetNumber("TopMargin", "50");
}

double BVPDFWriter::GetBottomMargin() {
  return boxes_.IsEmpty() ? GetNumber("BottomMargin", "50") : boxes_.Last().bottom;
}

void BVPDFWriter::SetX(double x) {
  CloseText();
  x_ = x;
}

void BVPDFWriter::SetY(double y) {
  CloseText();
  y_ = y;
}

void BVPDFWriter::PushPosition() {
  positions_.Add(x_);
  positions_.Add(y_);
}

// Takes back the two numbers of PushPosition in reverse order, y before x.
void BVPDFWriter::PopPosition() {
  if (positions_.IsEmpty()) RaiseNothingOpen();
  CloseText();
  y_ = positions_.Last();
  positions_.RemoveLast();
  x_ = positions_.Last();
  positions_.RemoveLast();
}

double BVPDFWriter::FindX(double place, double width) {
  const double left = GetLeftMargin(), right = GetRightEdge();
  // With edges at 50 and 545.22, a width of 100 starts at 247.61.
  if (place == kCenter) return (right - left - width) / 2 + left;
  if (place == kLeft) return left;
  if (place == kRight) return right - width;
  if (place == kAtPenX) return x_;
  // The named places have been tested by now. What remains counts from the left edge when it is 0
  // or more, so 20 becomes 70 with an edge at 50; other negative numbers come back as they are.
  return place >= 0 ? left + place : place;
}

// Answers the lower edge. That is why the height is subtracted below the pen and at the top, but
// not at the bottom or at the pen itself.
double BVPDFWriter::FindY(double place, double height) {
  if (place == kBelowPen) return y_ - height;
  if (place == kBottom) return GetBottomMargin();
  if (place == kTop) return GetTopEdge() - height;
  if (place == kAtPenY) return y_;
  return place >= 0 ? GetBottomMargin() + place : place;
}

// Boxes.

void BVPDFWriter::BeginBox(double width, double height, double x, double y) {
  // A second entry means that a graphics state is still saved, and a page break would separate it
  // from its end.
  if (states_.GetCount() > 1 && boxes_.IsEmpty()) {
    BVRaise(BVError::GeneralErr, "BVPDFWriter", 2183,
            "Please do not place q before a ground level box (it may cause a page break)");
  }
  FinishPending();
  const double left = GetLeftMargin(), right = GetRightEdge();
  if (width == -1) width = Round(right - left);
  if (y == kBelowPen && height == kRestOfArea) height = y_ - GetBottomMargin();
  // Flowing boxes stand side by side on a common lower edge and wrap at the right. With an area
  // from 50 to 545, the pen at 792 and boxes of 200 by 100, the first two start at x 50 and 250
  // with y 692; the third would reach 650, so it goes to x 50 and y 592.
  if (x == kFlow) {
    const double rowBottom = hasBoxEnded_ ? lastBox_.bottom : y_;
    x = hasBoxEnded_ ? lastBox_.right : x_;
    y = hasBoxEnded_ ? lastBox_.bottom : y_ - height;
    if (x + width > right) {
      x = left;
      y = rowBottom - height;
    }
    // No room is left above the bottom margin, so the box hangs from the pen of a new page
    // instead.
    if (GetBottomMargin() > y) {
      StartNewPage(false);
      x = Round(left);
      y = y_ - height;
    }
  } else {
    // This may move the pen to a new page, so it has to run before FindY reads y_.
    if (y == kBelowPen && boxes_.IsEmpty()) MakeRoom(height);
    // Must be known before FindX replaces the constant. Only aligned boxes are rounded; given
    // offsets keep their fractions.
    const bool isAligned = x == kCenter || x == kLeft || x == kRight;
    x = FindX(x, width);
    if (isAligned) x = Round(x);
    y = FindY(y, height);
  }
  boxes_.Add({x, x + width, y + height, y});
  // The first flowing box inside this one then starts at the pen and not beside a box that ended
  // earlier.
  hasBoxEnded_ = false;
  x_ = x;
  y_ = y + height;
}

void BVPDFWriter::EndBox(i32 mode) {
  FinishPending();
  if (boxes_.IsEmpty()) RaiseNothingOpen();
  hasBoxEnded_ = true;
  lastBox_ = boxes_.Last();
  if (mode < kStay || mode > kBelow) BVRaise(BVError::ArgErr, "BVPDFWriter", 2311);
  boxes_.RemoveLast();
  // kStay leaves the pen at the upper left corner of the box and kBeside at the upper right one.
  // The other modes go below it, to the left edge of the outer area, as the box has been removed
  // already.
  if (mode == kStay || mode == kBeside) {
    x_ = mode == kStay ? lastBox_.left : lastBox_.right;
    y_ = lastBox_.top;
  } else {
    x_ = GetLeftMargin();
    y_ = lastBox_.bottom;
    if (mode == kNextLine) LineFeed();
  }
}

// Blocks. While one is written the output holds its content alone.

BVPDFWriter::Form* BVPDFWriter::GetOpenForm() {
  // Finished blocks with a name stay in forms_, so the innermost open one is the last that is
  // still building. The pointer holds only until forms_ changes.
  for (i32 i = forms_.GetCount() - 1; i >= 0; --i) {
    if (forms_.GetAt(i).isBuilding) return &forms_.ElementAt(i);
  }
  return nullptr;
}

BVArray<BVPDFWriter::LinkArea>& BVPDFWriter::GetOpenLinks() {
  Form* const form = GetOpenForm();
  return form ? form->links : links_;
}

void BVPDFWriter::BeginForm(const BVString& name) {
  FinishPending();
  if (states_.GetCount() > 1) {
    BVRaise(BVError::GeneralErr, "BVPDFWriter", 209, "New page not possible inside q/Q");
  }
  Form form;
  form.name = name;
  form.blendingColorSpace = GetOption("FormBlendingColorSpace");
  // Output, states, bounds and pen have to be copied before ResetPage prepares an empty page for
  // the block.
  form.outerContent = GetOutput();
  form.outerStates = states_;
  form.outerBounds = bounds_;
  form.isOuterPageEmpty = isPageEmpty_;
  form.outerX = x_;
  form.outerY = y_;
  forms_.Add(form);
  ResetPage();
}

void BVPDFWriter::EndForm() {
  FinishPending();
  Form* form = GetOpenForm();
  if (!form) RaiseNothingOpen();
  const double left = GetLeftMargin();
  form->isBuilding = false;
  form->height = GetTopEdge() - y_;
  form->width = GetRightEdge() - left;
  // The first baseline lies on the top edge, so letters rise above it. With the edge at 792, text
  // of 10 and the pen at 700, the height is 92 but the box 102, or more if something was drawn
  // higher.
  form->boxHeight = std::max(GetTopEdge() + GetTextSize(), bounds_.GetTop()) - y_;
  // Moves the left edge and the last pen position to the origin, so that PlaceBlock needs just one
  // translation.
  InsertOutput(0, BVString::Format("q 1 0 0 1 %.2f %.2f cm\n", -left, -y_));
  AppendText("Q\n");
  form->content = GetOutput();
  ClearOutput();
  AppendOutput(form->outerContent);
  form->outerContent.RemoveAll();
  states_ = form->outerStates;
  bounds_ = form->outerBounds;
  isPageEmpty_ = form->isOuterPageEmpty;
  x_ = form->outerX;
  y_ = form->outerY;
  if (!form->name.IsEmpty()) return;
  // A block without a name is placed at once and not kept. It is copied first, since RemoveAt ends
  // the life of the entry that `form` points to.
  const Form finished = *form;
  forms_.RemoveAt(static_cast<i32>(form - forms_.GetBuffer()));
  PlaceBlock(finished);
}

// Searches from the end, so the latest finished block of that name wins. An unknown name draws
// nothing.
void BVPDFWriter::PlaceForm(const BVString& name) {
  i32 index = forms_.GetCount() - 1;
  while (index >= 0 && (forms_.GetAt(index).name != name || forms_.GetAt(index).isBuilding))
    --index;
  if (index >= 0) PlaceBlock(Form(forms_.GetAt(index)));
}

void BVPDFWriter::PlaceBlock(const Form& form) {
  FinishPending();
  MakeRoom(form.height);
  // The block was laid out from the top edge, but now hangs from the pen. With the edge at 792 and
  // the pen at 600, a link at 750 moves to 558.
  const double shift = GetTopEdge() - y_;
  // Inside another block, labels and links go to that block and are shifted again when it is
  // placed. A label of a block placed twice points to the last place.
  Form* const outer = GetOpenForm();
  for (i32 i = 0; i < form.destinations.GetCount(); ++i) {
    Destination destination = form.destinations.GetAt(i);
    destination.page = GetPageIndex();
    destination.y -= shift;
    (outer ? outer->destinations : destinations_).GetOrAdd(form.destinations.GetKeyAt(i)) =
        destination;
  }
  for (LinkArea link : form.links) {
    link.page = GetPageIndex();
    link.area.top -= shift;
    link.area.bottom -= shift;
    GetOpenLinks().Add(link);
  }
  const double left = GetLeftMargin(), bottom = y_ - form.height;
  Append("q 1 0 0 1 %.2f %.2f cm\n", left, bottom);
  // Without a name the content itself goes into the page; with one the page only refers to it, so
  // it can be placed repeatedly.
  if (form.name.IsEmpty()) {
    AppendOutput(form.content);
  } else {
    AppendText(MakePDFName(form.name) + " Do\n");
  }
  AppendText("Q\n");
  bounds_.Union(PDFRect(left, bottom, form.width, form.height));
  y_ = bottom;
  isPageEmpty_ = false;
}

// Layers.

void BVPDFWriter::BeginLayer(const BVString& name) {
  const BVString resource = MakeLayerName(name);
  // A layer that is already open is not opened again, so one EndLayer ends it however often it was
  // begun.
  if (openLayers_.Find(resource) >= 0) return;
  FinishPending();
  if (layers_.Find(resource) < 0) layers_[resource] = name;
  AppendText("/OC " + MakePDFName(resource) + " BDC\n");
  openLayers_.Add(resource);
}

void BVPDFWriter::EndLayer(const BVString& name) {
  if (openLayers_.IsEmpty() && name.IsEmpty()) RaiseNothingOpen();
  const BVString resource = MakeLayerName(name);
  const i32 last = openLayers_.GetCount() - 1;
  // Without a name the layer begun last ends. A name that is not open is ignored.
  const i32 index = name.IsEmpty() ? last : openLayers_.Find(resource);
  if (index < 0) return;
  FinishPending();
  // Layers that began later end as well, and go on.
  for (i32 i = last; i >= index; --i) AppendText("EMC\n");
  openLayers_.RemoveAt(index);
  // Marked content must nest. With A, B and C open, ending A writes three EMC and then begins B
  // and C again.
  for (i32 i = index; i < last; ++i) {
    AppendText("/OC " + MakePDFName(openLayers_[i]) + " BDC\n");
  }
}
