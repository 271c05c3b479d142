// What the image formats have in common: files are opened and put in their place here, a format
// reads and writes streams.
#pragma once

#include "image/codec/Exif.h"
#include "image/PixMap.h"

class BVPixMapCodec : public BVPixMap {
 public:
  void Open(const BVFileSpec& file, BVProgress* progress = nullptr) override;
  void Read(const BVFileSpec& file, BVProgress* progress = nullptr) override;
  void Write(const BVFileSpec& file, BVProgress* progress = nullptr) override;

  // From the start of the stream, which must be able to seek. Data that do not fit are error 19, or
  // those that the stream raises.
  void ReadStream(BVStream* stream, bool withPixels, BVProgress* progress = nullptr);
  virtual void WriteStream(BVStream* stream, BVProgress* progress = nullptr) = 0;

 protected:
  // Whether files of the format can say how the picture is to be turned. For others it is turned.
  virtual bool HasOrientation() const { return false; }
  // Sets the format and, when wanted, reads the pixels; the old ones and their profile are gone.
  virtual void Load(BVStream* stream, bool withPixels, BVProgress* progress) = 0;

  // For checks before room is made for what a header claims.
  static u64 CountBytesLeft(BVStream* stream);
  // Reports each 64th row.
  static void ReportRow(BVProgress* progress, i32 row, i32 height);
};

// What Photoshop calls the channel that makes an image transparent.
inline constexpr const char* kTransparencyName = "Transparency";

// Who wrote a file, as far as it says so. Other programs put their own name there when they save.
inline constexpr const char* kWriterName = "Tintora";
BVString GetWriterName(const BVPixMap& image);

// Files often count from the other end, such as from black where this system counts from paper.
void InvertSamples(u8* samples, u64 size);
ExifView GetView(const BVPixMap& image);
// The image resources as they belong into a file of the image: with its resolution, without a
// profile, and without names of channels when there are none behind the colours.
BVPhotoShopImageResource GetResourcesForFile(const BVPixMap& image, bool hasExtraChannels);
// Tells Photoshop what the channels behind so many colours are, as far as nobody has.
void DescribeChannels(const BVPixMap& image, i32 colors, BVPhotoShopImageResource& resources);
// A row with 8 bits for each sample: the image's own, or one that is made in the buffer.
const u8* GetRow8(const BVPixMap& image, i32 row, BVArray<u8>& buffer);
