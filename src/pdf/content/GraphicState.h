// The graphics state of page content. Whoever copies a PDFGraphicState shares its values, which
// costs a pointer; whoever changes one detaches it from the others first. So an element keeps the
// state in which it was painted, however the content goes on.
#pragma once

#include "pdf/content/ClippingPath.h"
#include "pdf/object/Obj.h"

// Whose glyphs are content, and may have any colours.
bool IsFontOfDrawings(const PDFObj& font);

class PDFGraphicStateData : public BVObject {
 public:
  BV_CLASS_NAME(PDFGraphicStateData, BVObject)

  PDFGraphicStateData() = default;
  PDFGraphicStateData(const PDFGraphicStateData&) = default;
  ~PDFGraphicStateData() override;

  struct Side {
    PDFAtom colorSpaceName;  // as the content names it
    PDFObj colorSpace;
    BVArray<PDFObj> color;  // operands, for patterns with a name
    bool overprint = false;
  };

  Side sides[2];
  PDFAtom renderingIntent = "RelativeColorimetric"_pdf;
  PDFMatrix ctm;
  PDFClippingPath clippingPath;
  PDFObj extGState;  // the entries of all that were applied, or null

  u32 overprintMode = 0;
  u32 lineCap = 0, lineJoin = 0;
  double lineWidth = 1, miterLimit = 10;
  BVArray<double> dashArray;
  double dashPhase = 0;
  bool strokeAdjustment = false;

  u8 conversionMark = 0;

  u32 textRenderMode = 0;
  double charSpacing = 0, wordSpacing = 0, horizontalScaling = 100;
  double leading = 0, textRise = 0, fontSize = 0;
  PDFAtom font;  // the name of the resource
  PDFObj fontObject;
};

class PDFGraphicState {
 public:
  enum Side : i32 { kFill = 0, kStroke = 1 };

  PDFGraphicState() { SetDefaults(); }  // as a page begins
  // An empty reference. Asking it anything is error 20; setting a value gives it a state.
  PDFGraphicState(std::nullptr_t) {}

  explicit operator bool() const { return static_cast<bool>(data_); }
  void MakeUnique();
  void SetDefaults();  // all but the clipping path and the entries of graphics-state dictionaries
  // Whether they are not one and the same state; equal values don't count.
  static bool IsDifferent(const PDFGraphicState& a, const PDFGraphicState& b) {
    return !(a.data_ == b.data_);
  }
  // About how much memory its values take, without the clipping path.
  u64 CalcSize() const;

  PDFAtom GetColorSpaceName(i32 side) const { return GetSide(side).colorSpaceName; }
  const PDFObj& GetColorSpace(i32 side) const { return GetSide(side).colorSpace; }
  void SetColorSpace(i32 side, PDFAtom name, const PDFObj& colorSpace);
  const BVArray<PDFObj>& GetColorValues(i32 side) const { return GetSide(side).color; }
  void SetColorValues(i32 side, const BVArray<PDFObj>& values);
  bool GetOverprint(i32 side) const { return GetSide(side).overprint; }
  void SetOverprint(i32 side, bool overprint);
  u32 GetOverprintMode() const { return Get().overprintMode; }
  void SetOverprintMode(u32 mode) { Set(&Data::overprintMode, mode); }
  PDFAtom GetRenderingIntent() const { return Get().renderingIntent; }
  void SetRenderingIntent(PDFAtom intent) { Set(&Data::renderingIntent, intent); }

  const PDFMatrix& GetCTM() const { return Get().ctm; }
  // Fewer than six operands are error 7, other values than numbers PDF error 2.
  void ConcatMatrix(const BVArray<PDFObj>& operands);
  void ConcatMatrix(const PDFMatrix& matrix) { Edit().ctm = matrix * Get().ctm; }
  BVVector TransformPoint(const BVVector& point) const;  // an empty state moves nothing

  const PDFClippingPath& GetClippingPath() const { return Get().clippingPath; }
  PDFClippingPath& EditClippingPath() { return Edit().clippingPath; }

  double GetLineWidth() const { return Get().lineWidth; }
  void SetLineWidth(double width) { Set(&Data::lineWidth, width); }
  u32 GetLineCap() const { return Get().lineCap; }
  void SetLineCap(u32 cap) { Set(&Data::lineCap, cap); }
  u32 GetLineJoin() const { return Get().lineJoin; }
  void SetLineJoin(u32 join) { Set(&Data::lineJoin, join); }
  double GetMiterLimit() const { return Get().miterLimit; }
  void SetMiterLimit(double limit) { Set(&Data::miterLimit, limit); }
  const BVArray<double>& GetDashArray() const { return Get().dashArray; }
  void SetDashArray(const BVArray<double>& lengths) { Edit().dashArray = lengths; }
  void SetDash(const PDFObj& lengths, const PDFObj& phase);  // from an array and a number
  double GetDashPhase() const { return Get().dashPhase; }
  void SetDashPhase(double phase) { Set(&Data::dashPhase, phase); }
  bool GetStrokeAdjustment() const { return Get().strokeAdjustment; }

  double GetCharSpacing() const { return Get().charSpacing; }
  void SetCharSpacing(double spacing) { Set(&Data::charSpacing, spacing); }
  double GetWordSpacing() const { return Get().wordSpacing; }
  void SetWordSpacing(double spacing) { Set(&Data::wordSpacing, spacing); }
  double GetHorizontalScaling() const { return Get().horizontalScaling; }  // in percent
  void SetHorizontalScaling(double percent) { Set(&Data::horizontalScaling, percent); }
  double GetLeading() const { return Get().leading; }
  void SetLeading(double leading) { Set(&Data::leading, leading); }
  PDFAtom GetFont() const { return Get().font; }
  // Forms may have it from content whose resources have other names.
  const PDFObj& GetFontObject() const { return Get().fontObject; }
  void SetFont(PDFAtom name, const PDFObj& object);
  double GetFontSize() const { return Get().fontSize; }
  void SetFontSize(double size) { Set(&Data::fontSize, size); }
  u32 GetTextRenderMode() const { return Get().textRenderMode; }
  void SetTextRenderMode(u32 mode) { Set(&Data::textRenderMode, mode); }
  enum TextPainting : u32 { kFillsText, kStrokesText, kFillsAndStrokesText, kPaintsNoText };
  // What text is painted with, whether it clips or not. Viewers fill glyphs that are drawings in
  // every mode but the invisible one.
  u32 GetTextPainting() const;
  double GetTextRise() const { return Get().textRise; }
  void SetTextRise(double rise) { Set(&Data::textRise, rise); }

  // For the colour conversion, which alone knows what it means.
  u8 GetConversionMark() const { return Get().conversionMark; }
  void SetConversionMark(u8 mark) { Set(&Data::conversionMark, mark); }

  // The operator gs.
  void ApplyExtGState(const PDFObj& dictionary);
  const PDFObj& GetExtGStateEntry(
      PDFAtom key) const;  // of the last dictionary that had it, or null
  double GetAlpha(bool stroke) const;
  PDFAtom GetBlendMode() const;               // "Normal" when nothing is said
  PDFAtom GetBlackPointCompensation() const;  // "Default" when nothing is said

  // Writes what differs from the reference state, or from the state at the beginning of a page.
  void Dump(BVStream* stream, bool fill, bool stroke, bool showFillOverprint, bool text,
            const PDFGraphicState* reference = nullptr) const;

 private:
  using Data = PDFGraphicStateData;

  const Data& Get() const {
    if (!data_) [[unlikely]]
      RaiseEmpty();
    return *data_.GetOrNull();
  }
  const Data::Side& GetSide(i32 side) const { return Get().sides[side == kStroke]; }
  Data& Edit() {
    MakeUnique();
    return *data_.GetOrNull();
  }
  // Content often sets what holds already.
  template <class T>
  void Set(T Data::*field, const T& value) {
    if (!data_ || !(data_.GetOrNull()->*field == value)) Edit().*field = value;
  }
  [[noreturn]] static void RaiseEmpty();
  void ApplyEntry(PDFAtom key, const PDFObj& value);

  BVPtr<Data> data_;
};

// Of the entry "BM" of a graphics state. Older files give a list, of which the first mode counts
// that the reader knows.
PDFAtom GetPDFBlendMode(const PDFObj& entry);

extern template class BVArray<PDFGraphicState>;
