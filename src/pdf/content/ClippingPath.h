// What painting is limited to: the common part of all paths and texts that content clipped with.
// A copy costs a pointer, and a clip added to one does not show in the others: graphics states
// share the long tails of their clips.
#pragma once

#include "pdf/content/Path.h"

// One step: a path, or the elements of a text object whose text clips.
class PDFClipEntry : public BVObject {
 public:
  PDFClipEntry(BVPtr<PDFClipEntry> previous, BVPtr<PDFPath> path, bool evenOdd,
               const PDFMatrix& matrix);
  PDFClipEntry(BVPtr<PDFClipEntry> previous, BVPtr<PDFElementList> text);
  PDFClipEntry(const PDFClipEntry&) = delete;
  PDFClipEntry& operator=(const PDFClipEntry&) = delete;
  ~PDFClipEntry() override;

  const PDFClipEntry* GetPrevious() const { return previous_.GetOrNull(); }
  i32 GetDepth() const { return depth_; }  // the number of steps up to this one
  // How often a text clip stands within the states of another one's elements.
  i32 GetNesting() const { return nesting_; }
  const PDFPath* GetPath() const { return path_.GetOrNull(); }
  bool IsEvenOdd() const { return evenOdd_; }
  const PDFMatrix& GetMatrix() const { return matrix_; }
  // Deep in clips within clips, these are only the operators without what they paint.
  const PDFElementList* GetText() const { return text_.GetOrNull(); }
  const PDFRect& GetBBox() const { return box_; }
  // False when all steps up to this one take too much memory: it has neither path nor text then,
  // and nothing behind it.
  bool IsHeld() const { return path_ || text_; }

 private:
  explicit PDFClipEntry(BVPtr<PDFClipEntry> previous);
  void Count(u64 size);

  BVPtr<PDFClipEntry> previous_;
  i32 depth_ = 1, nesting_ = 0;
  BVPtr<PDFPath> path_;
  bool evenOdd_ = false;
  PDFMatrix matrix_;
  BVPtr<PDFElementList> text_;
  PDFRect box_;   // of all steps up to this one
  u64 size_ = 0;  // bytes of them
};

class PDFClippingPath {
 public:
  // Null adds nothing, nor does a rectangle around all that is left: some programs clip each object
  // to the page. The matrix is the one in force when the path clips.
  void AddPath(BVPtr<PDFPath> path, bool evenOdd, const PDFMatrix& matrix = {});
  void AddTextClip(BVPtr<PDFElementList> text);
  // What clips only tells whether two clips are the same. No more is held for that than some
  // megabytes; beyond, each clip is equal to itself alone.
  static bool CanHold(const PDFElementList& text);

  bool IsEmpty() const { return !last_; }
  i32 GetCount() const { return last_ ? last_->GetDepth() : 0; }
  // The step that was added last; the others are behind it.
  const PDFClipEntry* GetLast() const { return last_.GetOrNull(); }
  // Not set without a clip, nor once text clips: nobody measures glyphs here.
  PDFRect GetBBox() const { return last_ ? last_->GetBBox() : PDFRect(); }
  static bool IsEqual(const PDFClippingPath& a, const PDFClippingPath& b);
  void Dump(BVStream* stream) const;

 private:
  BVPtr<PDFClipEntry> last_;
};
