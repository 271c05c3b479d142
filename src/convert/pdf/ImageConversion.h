// One image on its way through the conversion: PDFImages makes an object for each, has it Run once,
// and keeps the answer. The state is lent.
#pragma once

#include "convert/pdf/ImageData.h"
#include "convert/pdf/Images.h"

class PDFImages::Conversion {
 public:
  // A raw inline image still has the bytes of the content, "EI" included.
  enum Kind : u32 { kObject, kInline, kRawInline };

  Conversion(PDFImages& owner, const PDFObj& image, const PDFGraphicState& state, Kind kind);

  // Answers the image itself, or the copy that was converted. The colour spaces of the content may
  // be null.
  PDFObj Run(const PDFObj& colorSpaceResources);

 private:
  const PDFObj& Get(PDFAtom key) const;
  void Set(PDFAtom key, const PDFObj& value) const;
  void Remove(PDFAtom key) const;
  bool HasFilter(PDFAtom name) const;

  void PlanProcessing();

  void ReadParameters();
  bool ReadJPX();
  void CheckParameters() const;
  void Report() const;
  bool IsLineArt() const;
  void Request();

  bool HasSingleChannel() const;
  void ConvertSingleChannel();
  bool KeepsBlackAndWhite() const;
  void UsePalette();

  void MakeOwn();
  void SetColorSpace();
  bool IsWorthConverting() const;
  bool CanReadFax();
  void ConvertSamples();
  void WritePositions();
  void SetSamples(const BVPtr<PDFConvertedImageData>& data, const PDFObj& filter) const;
  i32 GetResultBits() const;
  bool ShowsMixture() const;
  PDFObj ChooseFilter() const;
  BVPtr<PDFConvertedImageData> NewData() const;
  void ConvertSoftMask();
  void ReplaceColorKey() const;
  void EncodeInline() const;
  void CountInk(const BVPtr<PDFConvertedImageData>& data) const;
  void LogComposite() const;

  PDFImages& owner_;
  PDFColorProcessor& processor_;
  const PDFObj source_;
  PDFObj image_;  // the same, or its copy
  const PDFGraphicState& state_;
  const Kind kind_;
  const PDFColorUse use_;

  PDFObj space_;
  u32 srcType_ = 0;  // of the space, or of the base of an Indexed one
  PDFSampleConversion samples_;
  PDFConvertedSpace converted_;
  bool usesPalette_ = false;
  bool staysBlackAndWhite_ = false;  // in another space
  i32 packedSize_ = 0;               // of JPEG 2000 data
  bool repeatsPalette_ = false;      // the data hold the one of the document, too
};
