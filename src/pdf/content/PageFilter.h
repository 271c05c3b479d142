// Interprets one content stream: that of a page, a form or a pattern. Derive from it, and get every
// operator with its operands in OnOperator; HandleOperator gives it its standard meaning, and
// collects elements if asked to. What a filter writes goes to the output by WriteOperands and
// WriteOperator; nothing is written by itself.
//
//   class MyFilter : public PDFPageFilter {
//     void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
//       HandleOperator(op, operands, true);
//     }
//     void End() override { ... elements_ holds the page ... }
//   };
//
// A filter lends its document and the filter that draws it, both of which must outlive it. One
// thread at a time.
#pragma once

#include <map>
#include <set>

#include "base/io/ByteReader.h"
#include "base/io/Stream.h"
#include "pdf/content/ElementList.h"
#include "pdf/object/Output.h"

class BVReport;

// What resources may put in the place of the device colour spaces.
struct PDFDefaultColorSpace {
  PDFAtom device, replacement;
};
inline constexpr PDFDefaultColorSpace kPDFDefaultColorSpaces[] = {
    {"DeviceCMYK"_pdf, "DefaultCMYK"_pdf},
    {"DeviceRGB"_pdf, "DefaultRGB"_pdf},
    {"DeviceGray"_pdf, "DefaultGray"_pdf},
};

// Something that contents name in their operators, such as the font "F1".
struct PDFResourceName {
  PDFAtom category, name;

  friend bool operator<(const PDFResourceName& a, const PDFResourceName& b) {
    const i32 order = PDFAtom::Compare(a.category, b.category);
    return order ? order < 0 : PDFAtom::Compare(a.name, b.name) < 0;
  }
};

class PDFPageFilter : public BVObject {
 public:
  BV_CLASS_NAME(PDFPageFilter, BVObject)

  // The content object is the page dictionary, or the stream of the form or pattern. Forms begin in
  // the given state, and without resources of their own they use those of the parent.
  PDFPageFilter(const PDFObj& content, const PDFGraphicState& initialState,
                PDFPageFilter* parent = nullptr);
  PDFPageFilter(const PDFPageFilter&) = delete;
  PDFPageFilter& operator=(const PDFPageFilter&) = delete;
  ~PDFPageFilter() override;

  // Reads the decoded content to its end. The output may be null. A second run begins with the
  // initial state, but with the elements, saved states and path that the first one left.
  void Run(BVStream* input, BVStream* output);

  enum ContentKind { kPage = 0, kForm = 1, kPattern = 2 };
  ContentKind GetContentKind() const;  // error 42 for anything else
  const PDFObj& GetContentObject() const { return content_; }
  PDFPageFilter* GetParentFilter() const { return parent_; }
  const PDFObj& GetPageObject() const;  // the content object of the outermost filter
  void SetReport(BVReport* report, bool adopt = false);

  // Content.

  // The standard meaning of an operator for the graphics state, the path and the text position.
  // With `collect` its element is appended to the list, and inline images are read from the input;
  // without it, elements that were collected can be gone through again, and the position is not
  // that behind a text. An operator that cannot be carried out, say for want of an operand, changes
  // nothing and goes to OnDamage.
  void HandleOperator(PDFAtom op, const BVArray<PDFObj>& operands, bool collect);
  // Takes out elements of that range which change nothing that is visible, and answers how many.
  // `deadAtEnd` says that nothing behind the range needs the state or path at its end.
  u32 OptimizeElements(i32 first, i32 count, bool deadAtEnd);

  // Without an output these write nothing.
  void WriteOperator(PDFAtom op);                       // and a line feed
  void WriteOperands(const BVArray<PDFObj>& operands);  // a blank behind each
  void WriteInlineImage(const PDFPaintElement& element);

  // Resources.

  // The dictionary, also that of a parent. With `create` a missing one is made.
  PDFObj GetResources(bool create);
  // One of its dictionaries, such as "XObject", or null.
  PDFObj GetResourceCategory(PDFAtom category, bool create);
  // What a form lacks is looked for where it is drawn, as viewers do.
  PDFObj GetResource(PDFAtom category, PDFAtom name);
  // All that was looked for there, whether it was found or not: in another place it may be
  // something else.
  const std::set<PDFResourceName>& GetBorrowedNames() const { return borrowedNames_; }
  void SetResource(PDFAtom category, PDFAtom name, const PDFObj& value);
  // Of the content object, or of the nearest node above it that has the entry.
  PDFObj GetInheritedEntry(PDFAtom key) const;
  // The name under which the content can use an object. With `perPage` the object remembers one
  // name for each page; else an equal one in the category is used again.
  PDFAtom AddResource(const PDFObj& object, PDFAtom category, const BVString& prefix, bool perPage);
  PDFAtom AddColorSpaceResource(const PDFObj& colorSpace);
  PDFAtom NewResourceName(const PDFObj& category, const BVString& prefix);
  // Notes on resources that no file gets, such as whether the written content uses them.
  PDFObj GetResourcePrivateValue(PDFAtom category, PDFAtom key);
  void SetResourcePrivateValue(PDFAtom category, PDFAtom key, const PDFObj& value);
  bool IsResourceFlagSet(PDFAtom category, PDFAtom key);
  void SetResourceFlag(PDFAtom category, PDFAtom key);

  // Device colour spaces and "Pattern" are their own names. A missing one is null, or PDF error 18.
  PDFObj LookupColorSpace(PDFAtom name, bool mustExist);
  // What the resources put in the place of a device colour space: "DefaultRGB" for "DeviceRGB", or
  // the name itself. For the colour space it is null when nothing replaces it, or what a palette, a
  // pattern or named inks are based on.
  static PDFAtom GetDefaultColorSpaceName(PDFAtom name, const PDFObj& colorSpaces);
  static PDFObj GetDefaultColorSpace(const PDFObj& colorSpace, const PDFObj& colorSpaces);

 protected:
  virtual void Begin();  // sets the state in which the content begins
  virtual void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) {}
  virtual void End() {}
  // What HandleOperator collects: by itself it goes to `elements_`.
  virtual void AddElement(BVPtr<PDFElement> element);
  virtual void ElementAdded() {}  // after each paint element that HandleOperator appended
  // Something in the content was left out: "operator 12, Q: no graphics state was saved".
  virtual void OnDamage(const BVString& what) {}

  // Where the interpreter stands. Who goes through elements again that were collected before puts
  // it back to where they begin, and afterwards to where it was. The two take turns, as a copy of
  // deep states would be made anew with the next change.
  struct Position {
    PDFGraphicState state{nullptr};
    BVArray<PDFGraphicState> savedStates;
    PDFPath path;
    PDFTextPosition textPosition;
    BVArray<PDFObj> markedContent;
    i32 compatibilityDepth = 0;
    PDFAtom pendingClip;
    bool inText = false;
    BVPtr<PDFElementList> clippingText;
  };
  bool IsInText() const { return inText_; }  // between BT and ET
  Position GetPosition() const;
  void SwapPosition(Position& position);

  const PDFObj content_;
  PDFDoc* const doc_;
  PDFPageFilter* const parent_;
  BVPtr<BVReport> report_;
  PDFGraphicState state_;
  BVArray<PDFGraphicState> savedStates_;  // one for each open "q"
  const PDFGraphicState initialState_;
  PDFElementList elements_;
  PDFPath path_;  // as far as it has been built
  PDFTextPosition textPosition_;
  // The open sequences: the properties of a layer, or how many others stand there in a row.
  BVArray<PDFObj> markedContent_;
  i32 compatibilityDepth_ = 0;
  // What stands here from its position on is read before the rest of the input.
  BVBuffer injected_;
  BVPtr<PDFOutput> output_;  // only during a run

 private:
  void ReadContent();
  void ReadOperators(BVByteReader& input);
  // False where the content has to end, since a few bytes stand for far too many.
  bool CountOperator();
  PDFObj ReadObject(BVByteReader& input, bool& found);
  void NoteDamage(PDFAtom op, const char* reason);
  void NoteDamage(PDFAtom op, const BVError& error);

  // These answer the element that the operator makes, if it makes one.
  BVPtr<PDFElement> CarryOut(PDFAtom op, const BVArray<PDFObj>& operands, bool collect);
  BVPtr<PDFElement> PaintResource(PDFAtom op, const BVArray<PDFObj>& operands, bool collect);
  BVPtr<PDFElement> ShowText(PDFAtom op, const BVArray<PDFObj>& operands, bool collect);

  // For what only viewers look for.
  void NoteName(PDFAtom category, PDFAtom name) {
    if (parent_) GetResource(category, name);
  }
  // Once for each name.
  void NoteLostResource(PDFAtom category, PDFAtom name);
  void ChangeState(PDFOperator id, PDFAtom op, const BVArray<PDFObj>& operands);
  void HandleStructure(PDFOperator id, const BVArray<PDFObj>& operands, bool collect);
  void SaveState();
  void CountMarkedContent(i32 change);
  void SetColorSpace(i32 side, PDFAtom name, bool setInitialColor);
  void SetColor(i32 side, const BVArray<PDFObj>& operands);
  void ApplyExtGState(PDFAtom name);
  void EndPath();
  void EndText(bool collect);

  struct InlineImage;
  BVPtr<PDFPaintElement> ReadInlineImage();
  void ReadInlineDictionary(const PDFObj& image);
  PDFObj GetInlineColorSpace(const PDFObj& image);
  void DecodeInlineImage(InlineImage& image);
  void DecodeInlineData(InlineImage& image, BVStream& decoder, i32 size);
  bool ReadInlineEnd(BVBuffer& raw, bool endsWithLineCode);

  BVByteReader input_;
  std::set<PDFResourceName> borrowedNames_, lostNames_;
  std::map<PDFResourceName, PDFObj> replacedSpaces_;  // null for those that stay
  PDFAtom pendingClip_;                               // "W" or "W*", until the path ends
  bool inText_ = false;
  BVPtr<PDFElementList> clippingText_;  // what the text object has shown to clip with
  i64 operatorCount_ = 0;               // of this run
  i64 operatorsPaid_ = 0;               // by the bytes of the content, and not yet read
  i64 work_ = 0;                        // of the last operators; a costly one counts as many
  i32 damageCount_ = 0, errorCount_ = 0;
  // What is left of the limits for hostile content.
  const i32 maxNesting_;
  i64 inlineBytesLeft_;
  const i64 maxOperators_;  // for each packed byte
};
