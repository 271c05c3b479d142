// JPEG files: gray, RGB and CMYK with 8 bits. Exif data and XMP stand among the image resources.
#pragma once

#include <memory>

#include "image/codec/JpegMarkers.h"
#include "image/codec/PixMapCodec.h"

class JPEGDecoder;

inline constexpr i32 kMaxXMPOfJPEG = 65504;  // bytes; longer ones are left out

class BVPixMapJpeg : public BVPixMapCodec {
 public:
  BV_CLASS_NAME(BVPixMapJpeg, BVPixMapCodec)

  BVPixMapJpeg();
  ~BVPixMapJpeg() override;

  // 0 to 100; what lies outside becomes the nearest of these.
  void SetQuality(i32 quality);
  i32 GetQuality() const { return quality_; }

  // What only files of this format have beside the picture, for another one of it: comments, and
  // the part of XMP that is too long for its place.
  void CopySegments(const BVPixMapJpeg& other) { segments_ = other.segments_; }
  // This part, an XMP packet of its own; empty when there is none.
  BVArray<u8> GetExtendedXMP() const;
  // Answers the name by which the other part must call it ("xmpNote:HasExtendedXMP").
  BVString SetExtendedXMP(const BVString& text);

  // Colours other than the three are error 10.
  void WriteStream(BVStream* stream, BVProgress* progress = nullptr) override;

  // Whether the file had no data for the last rows that were read, less than a tenth of all.
  bool LacksRows() const;

  // In place of Read, for a new image whose rows are asked for once and in their order.
  void OpenRows(const BVFileSpec& file, BVProgress* progress = nullptr);
  // In place of ApplyTrafo, for an image that is only written once: its rows are converted while it
  // is, and never held together. Nobody may change the source before.
  void ApplyTrafoWhenWritten(BVPtr<BVPixMap> source, BVTrafo* trafo);

 protected:
  bool HasOrientation() const override { return true; }
  void Load(BVStream* stream, bool withPixels, BVProgress* progress) override;
  const u8* ReadStreamRow(i32 row) const override;

 private:
  void ReadHeader(JPEGDecoder& decoder);
  void ReadMarkers(const JPEGDecoder& decoder);
  void ReadRow(JPEGDecoder& decoder, u8* samples) const;

  i32 quality_ = 90;
  JpegMarkers segments_;  // without the length in front
  bool lacksRows_ = false;
  struct Input;
  struct Conversion;
  std::unique_ptr<Input> input_;
  std::unique_ptr<Conversion> conversion_;
};
