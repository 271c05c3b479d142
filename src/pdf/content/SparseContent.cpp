/*
 * Holds operators back until an object needs them. Note sorts them: state goes to the pending list
 * of the innermost level, text positions to moves_, and tags to marks_. BeginObject writes what
 * has gathered, from the outermost level to the innermost, and marks it as written, so that the
 * next object gets only what is new. A level or tag that closes unwritten vanishes with its
 * contents. End closes what is still open, and has to come last.
 */
#include "pdf/content/SparseContent.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

// kNoSlot replaces nothing and is never replaced, while kOwnSlot is replaced by the same operator
// only.
enum Slot : i32 { kNoSlot, kFillSpace, kFillColor, kStrokeSpace, kStrokeColor, kOwnSlot };

// What holds until the next operator of its kind. Matrices and clips add to those before them.
Slot GetSlot(PDFAtom op) {
  switch (GetPDFOperator(op)) {
    // The operators for gray, RGB and CMYK choose a space and a colour at once, so they count as a
    // space and make older colours needless.
    case PDFOperator::kFillColorSpace:
    case PDFOperator::kFillGray:
    case PDFOperator::kFillRGB:
    case PDFOperator::kFillCMYK:
      return kFillSpace;
    case PDFOperator::kFillColor:
    case PDFOperator::kFillColorN:
      return kFillColor;
    case PDFOperator::kStrokeColorSpace:
    case PDFOperator::kStrokeGray:
    case PDFOperator::kStrokeRGB:
    case PDFOperator::kStrokeCMYK:
      return kStrokeSpace;
    case PDFOperator::kStrokeColor:
    case PDFOperator::kStrokeColorN:
      return kStrokeColor;
    case PDFOperator::kConcatMatrix:
    // A gs sets only what its dictionary names, so a later one does not make an earlier one
    // needless.
    case PDFOperator::kExtGState:
      return kNoSlot;
    default:
      return IsPDFStateOperator(op) ? kOwnSlot : kNoSlot;
  }
}

// A colour goes with the space that it was chosen in.
bool Replaces(PDFAtom op, PDFAtom old) {
  const Slot slot = GetSlot(op), oldSlot = GetSlot(old);
  if (slot == kNoSlot || oldSlot == kNoSlot) return false;
  if (slot == kOwnSlot) return op == old;
  // One way only: a new space drops the colour of the old one, but a new colour keeps its space,
  // without which its numbers mean nothing.
  return slot == oldSlot || (slot == kFillSpace && oldSlot == kFillColor) ||
         (slot == kStrokeSpace && oldSlot == kStrokeColor);
}

}  // namespace

void PDFSparseContent::Note(PDFAtom op, const BVArray<PDFObj>& operands,
                            const PDFGraphicState& state) {
  if (MoveText(op, operands, state)) return;
  switch (GetPDFOperator(op)) {
    case PDFOperator::kSave:
      levels_.emplace_back();
      return;
    case PDFOperator::kRestore:
      // A Q too many is ignored. The lowest level always stays, so levels_.back() is there for all
      // others.
      if (levels_.size() == 1) return;
      // Without a written q there is no Q either: "q 1 0 0 rg Q" with no object inside leaves
      // nothing behind.
      if (levels_.back().isWritten) Write(op, {});
      return levels_.pop_back();
    case PDFOperator::kBeginText:
      EndText();
      isInText_ = true;
      return;
    case PDFOperator::kEndText:
      return EndText();
    case PDFOperator::kBeginMarkedContent:
    case PDFOperator::kBeginMarkedContentProperties:
      // Remembers whether it began inside a text, as it then has to be written behind the BT.
      return marks_.push_back({{op, operands}, isInText_});
    case PDFOperator::kEndMarkedContent:
      if (marks_.empty()) return;
      if (marks_.back().isWritten) Write(op, {});
      return marks_.pop_back();
    default:
      if (IsPDFStateOperator(op)) Keep(op, operands);
  }
}

// What is relative to the last line stays so, whichever texts of it are left out.
bool PDFSparseContent::MoveText(PDFAtom op, const BVArray<PDFObj>& operands,
                                const PDFGraphicState& state) {
  const auto move = [this](const PDFObj& x, const PDFObj& y) {
    // Moves in a row add up: "5 0 Td" and "0 -12 Td" become "5 -12 Td". Only the last entry may
    // take more, since a matrix or clipping text after a move depends on its place.
    if (!moves_.empty() && moves_.back().op == "Td"_pdf) {
      const BVArray<PDFObj>& last = moves_.back().operands;
      const double sumX = last[0].GetReal() + x.GetReal(), sumY = last[1].GetReal() + y.GetReal();
      moves_.back().operands = {PDFObj(sumX), PDFObj(sumY)};
    } else {
      moves_.push_back({"Td"_pdf, {x, y}});
    }
  };
  const i32 count = operands.GetCount();
  switch (GetPDFOperator(op)) {
    case PDFOperator::kMoveText:
    case PDFOperator::kMoveTextSetLeading:
      if (count < 2 || !operands[count - 2].IsNumber() || !operands[count - 1].IsNumber()) break;
      move(operands[count - 2], operands[count - 1]);
      // TD also sets the leading, which would get lost in the sum and holds beyond this text
      // object, so it is kept as state.
      if (op == "TD"_pdf) Keep("TL"_pdf, {PDFObj(-operands[count - 1].GetReal())});
      break;
    case PDFOperator::kNextLine:
      // Uses the leading of this moment and becomes a plain move, so a later TL cannot change it.
      move(0, -state.GetLeading());
      break;
    case PDFOperator::kTextMatrix:
      // A matrix does not depend on earlier moves, so they can go, unless clipping texts stand
      // among them.
      if (!clipsWithText_) moves_.clear();
      moves_.push_back({op, operands});
      break;
    default:
      return false;
  }
  return true;
}

void PDFSparseContent::Keep(PDFAtom op, const BVArray<PDFObj>& operands) {
  constexpr size_t kFew = 40;  // among which the last one of its kind is looked for
  std::vector<PDFOperation>& pending = levels_.back().pending;
  const auto window = pending.end() - static_cast<i64>(std::min(pending.size(), kFew));
  // Colours stay in front of soft masks: how Ghostscript mixes these depends on them. And texts
  // that clip have the font that was chosen before.
  const auto needsState = [](const PDFOperation& old) {
    return old.op == "gs"_pdf || old.op == "ET"_pdf;
  };
  // Points just behind the last gs or ET among the latest 40, or to the first of these 40 if there
  // is none. With rg, gs, w and g pending, a new rg removes the g, but not the rg in front of the
  // gs.
  const auto first =
      std::find_if(pending.rbegin(), std::make_reverse_iterator(window), needsState).base();
  pending.erase(std::remove_if(first, pending.end(),
                               [op](const PDFOperation& old) { return Replaces(op, old.op); }),
                pending.end());
  pending.push_back({op, operands});
}

void PDFSparseContent::NoteClip(const std::vector<PDFOperation>& path, PDFAtom clip) {
  std::vector<PDFOperation>& pending = levels_.back().pending;
  // A clip waits with the state of its level and keeps its order among matrices. The n ends the
  // path without painting, which is when the clip takes effect.
  pending.insert(pending.end(), path.begin(), path.end());
  pending.push_back({clip, {}});
  pending.push_back({"n"_pdf, {}});
}

void PDFSparseContent::NoteClippingText(PDFAtom op, const BVArray<PDFObj>& operands,
                                        u32 renderMode) {
  constexpr u32 kOnlyClips = 7;
  clipsWithText_ = true;
  // Mode 7 adds to the clip and shows nothing. A text in mode 5 becomes "7 Tr", the text and "5
  // Tr", so that later texts find the mode they expect.
  if (renderMode != kOnlyClips) moves_.push_back({"Tr"_pdf, {PDFObj(kOnlyClips)}});
  moves_.push_back({op, operands});
  if (renderMode != kOnlyClips) moves_.push_back({"Tr"_pdf, {PDFObj(renderMode)}});
}

void PDFSparseContent::WriteAll(std::vector<PDFOperation>& operations) {
  // Empties the list as it takes it, so no operator is written twice.
  for (const PDFOperation& operation : std::exchange(operations, {})) {
    Write(operation.op, operation.operands);
  }
}

void PDFSparseContent::WriteMarks(bool inText) {
  for (Mark& mark : marks_) {
    if (mark.isWritten || mark.isInText != inText) continue;
    Write(mark.begin.op, mark.begin.operands);
    mark.isWritten = true;
  }
}

void PDFSparseContent::BeginObject() {
  WriteMarks(false);
  for (Level& level : levels_) {
    // A level gets its q once, in front of its own operators but behind those of the levels around
    // it. The lowest one counts as written from the start, and gets none.
    if (!std::exchange(level.isWritten, true)) Write("q"_pdf, {});
    WriteAll(level.pending);
  }
  if (!isInText_) return;
  if (!std::exchange(isTextWritten_, true)) Write("BT"_pdf, {});
  WriteMarks(true);
  // Comes last, so that the text of the object follows its position at once.
  WriteAll(moves_);
}

void PDFSparseContent::EndText() {
  // The text object is already open in the output, so clipping texts behind its last object must
  // still get in before the ET.
  if (clipsWithText_ && isTextWritten_) WriteAll(moves_);
  // No text was shown, but the clip holds for what follows. The whole text object becomes pending
  // state, and is written if an object comes.
  if (clipsWithText_ && !isTextWritten_) {
    std::vector<PDFOperation>& pending = levels_.back().pending;
    pending.push_back({"BT"_pdf, {}});
    pending.insert(pending.end(), moves_.begin(), moves_.end());
    pending.push_back({"ET"_pdf, {}});
  }
  if (isTextWritten_) Write("ET"_pdf, {});
  isInText_ = isTextWritten_ = clipsWithText_ = false;
  moves_.clear();
}

void PDFSparseContent::End() {
  // First of all, as an open text has to end before the tags and levels around it.
  EndText();
  for (const Mark& mark : marks_) {
    if (mark.isWritten) Write("EMC"_pdf, {});
  }
  marks_.clear();
  // What is still pending goes away unwritten, since no object follows that needs it.
  for (; levels_.size() > 1; levels_.pop_back()) {
    if (levels_.back().isWritten) Write("Q"_pdf, {});
  }
}
