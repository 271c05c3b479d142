// The operators of page content as objects: a PDFElement keeps an operator and its operands, a
// PDFPaintElement also what is painted and the graphics state in which that happens. Lists and
// positions share elements; they belong to the thread that works on the page.
#pragma once

#include "pdf/content/GraphicState.h"
#include "pdf/content/Operators.h"
#include "pdf/content/TextPosition.h"

class PDFPaintElement;

class PDFElement : public BVObject {
 public:
  BV_CLASS_NAME(PDFElement, BVObject)

  enum Flags : u32 {
    kRemove = 1,          // PDFElementList::PurgeMarkedElements takes it out
    kRawInlineImage = 2,  // the data are those of the content, "EI" included
    kKeepColors = 4,      // of the colour conversion
    kHidden = 8,          // text that only takes its room, and clips if it did so before
    kBecameInks = 16,     // an inline image that was RGB or its like
  };

  explicit PDFElement(PDFAtom op) : operator_(op) {}
  PDFElement(PDFAtom op, const BVArray<PDFObj>& operands);
  PDFElement(PDFAtom op, const PDFObj& operand) : operator_(op), operands_(&operand, 1) {}
  PDFElement(const PDFElement&) = default;
  PDFElement& operator=(const PDFElement&) = default;
  ~PDFElement() override;

  // With `insist` an element that paints nothing is error 20, else null.
  virtual PDFPaintElement* AsPaintElement(bool insist = false);
  const PDFPaintElement* AsPaintElement(bool insist = false) const {
    return const_cast<PDFElement*>(this)->AsPaintElement(insist);
  }
  virtual BVString GetDescription() const;  // for people

  PDFAtom GetOperator() const { return operator_; }
  void SetOperator(PDFAtom op) { operator_ = op; }
  const BVArray<PDFObj>& GetOperands() const { return operands_; }
  BVArray<PDFObj>& EditOperands() { return operands_; }
  // About how much memory it took when it was made, with its part of a path. Whoever makes one that
  // holds an image adds the data, before a list counts it.
  u32 GetSize() const { return size_; }
  void AddSize(u64 bytes);

  // Flags are never taken away.
  void SetFlags(u32 mask, u32 value = ~0u) { flags_ |= mask & value; }
  u32 TestFlags(u32 mask) const { return flags_ & mask; }

 private:
  PDFAtom operator_;
  BVArray<PDFObj> operands_;
  u32 flags_ = 0, size_ = 200;
};

class PDFPaintElement : public PDFElement {
 public:
  BV_CLASS_NAME(PDFPaintElement, PDFElement)

  PDFPaintElement() : PDFElement(PDFAtom()) {}
  // Text.
  PDFPaintElement(PDFAtom op, const BVArray<PDFObj>& operands, const PDFGraphicState& state,
                  const PDFTextPosition& position)
      : PDFElement(op, operands), state_(state), textPosition_(position) {}
  // An XObject or shading with the name of its resource.
  PDFPaintElement(PDFAtom op, const PDFObj& operand, const PDFObj& object,
                  const PDFGraphicState& state)
      : PDFElement(op, operand), state_(state), object_(object) {}
  // An inline image.
  PDFPaintElement(PDFAtom op, const PDFObj& object, const PDFGraphicState& state)
      : PDFElement(op), state_(state), object_(object) {}
  // A path.
  PDFPaintElement(PDFAtom op, BVPtr<PDFPath> path, const PDFGraphicState& state)
      : PDFElement(op), state_(state), path_(static_cast<BVPtr<PDFPath>&&>(path)) {}
  PDFPaintElement(const PDFPaintElement&) = default;
  PDFPaintElement& operator=(const PDFPaintElement&) = default;
  ~PDFPaintElement() override;

  PDFPaintElement* AsPaintElement(bool insist = false) override;
  using PDFElement::AsPaintElement;
  BVString GetDescription() const override;

  const PDFGraphicState& GetGraphicState() const { return state_; }
  void SetGraphicState(const PDFGraphicState& state) { state_ = state; }
  PDFPath* GetPath() const { return path_.GetOrNull(); }
  // The XObject, the shading, or the stream of an inline image; else null.
  const PDFObj& GetObject() const { return object_; }
  void SetObject(const PDFObj& object) { object_ = object; }
  const PDFTextPosition& GetTextPosition() const { return textPosition_; }
  i32 GetNumber() const { return number_; }  // -1 until it gets one
  void SetNumber(i32 number) { number_ = number; }

  bool IsPathPainting() const { return IsPDFPaintOperator(GetOperator()); }  // also n
  bool FillsPath() const;
  bool StrokesPath() const;
  bool IsText() const { return IsPDFTextShowOperator(GetOperator()); }
  bool IsImage() const;
  bool IsInlineImage() const { return GetOperator() == "BI"_pdf; }
  bool IsForm() const;
  bool IsShading() const { return GetOperator() == "sh"_pdf; }
  // Whether it paints with the colour, or the colours, of that side. Forms may use both.
  bool Fills() const;
  bool Strokes() const;
  // What that side paints in; images and shadings have a colour space of their own. Else null.
  PDFObj GetPaintColorSpace(i32 side) const;

  // What it covers on the page, as far as that is known without fonts; with `withClip` only what
  // the clipping path leaves of it.
  PDFRect GetBBox(bool withClip) const;
  void Dump(BVStream* stream) const;  // for people

 private:
  BVString DescribeObject() const;  // its number
  bool IsXObject(PDFAtom subtype) const;
  PDFRect ComputeBBox() const;

  PDFGraphicState state_;
  BVPtr<PDFPath> path_;
  PDFObj object_;
  PDFTextPosition textPosition_;
  i32 number_ = -1;
  mutable PDFRect box_;  // of GetBBox, once it is asked for
};
