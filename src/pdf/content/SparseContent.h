// Writes some objects of a content, and leaves out the others. In front of each object stands what
// it needs and does not have yet: the graphics state, the layers and tags around it, and the place
// of a text. What no object needs is never written, and all that was opened is closed in the end.
//
//   sparse.Note(op, operands);            // each operator that paints nothing
//   sparse.BeginObject();                 // and then the operators that paint the object
//   sparse.End();
#pragma once

#include <vector>

#include "pdf/content/GraphicState.h"
#include "pdf/content/Operators.h"

struct PDFOperation {
  PDFAtom op;
  BVArray<PDFObj> operands;
};

class PDFSparseContent {
 public:
  virtual ~PDFSparseContent() = default;

  // The state is that before the operator. Those that build or clip paths go to NoteClip.
  void Note(PDFAtom op, const BVArray<PDFObj>& operands, const PDFGraphicState& state);
  void NoteClip(const std::vector<PDFOperation>& path, PDFAtom clip);
  // A text that is left out, but clips what follows its text object.
  void NoteClippingText(PDFAtom op, const BVArray<PDFObj>& operands, u32 renderMode);
  void BeginObject();
  void End();

 protected:
  virtual void Write(PDFAtom op, const BVArray<PDFObj>& operands) = 0;

 private:
  struct Level {  // since a "q"
    bool isWritten = false;
    std::vector<PDFOperation> pending;
  };
  struct Mark {
    PDFOperation begin;
    bool isInText, isWritten = false;
  };

  void Keep(PDFAtom op, const BVArray<PDFObj>& operands);
  void WriteAll(std::vector<PDFOperation>& operations);
  void WriteMarks(bool inText);
  void EndText();
  bool MoveText(PDFAtom op, const BVArray<PDFObj>& operands, const PDFGraphicState& state);

  std::vector<Level> levels_{{true, {}}};
  std::vector<Mark> marks_;
  bool isInText_ = false, isTextWritten_ = false, clipsWithText_ = false;
  std::vector<PDFOperation> moves_;  // to where the next text is shown, and texts that clip
};
