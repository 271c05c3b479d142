// An image: rows of interleaved samples with a colour type, a resolution, and what files keep
// beside the pixels (an ICC profile, Photoshop's image resources, notes in a store). The classes in
// image/codec read and write files; NewPixMapForFile (image/codec/PixMapCodecs.h) makes the one
// that a file needs.
//
// Samples fill the range of their type, as in BVTrafo::Convert8: inks and GRAY run from 0, the
// paper, to the full tone, and 128 is the 0 of a and b of Lab. Samples of 16 bits are in the byte
// order of this machine. Errors: 7 for places outside the image, 42 without pixels, 19 for samples
// of no known format, 1 for what a class cannot do.
//
// One image serves one thread at a time, but several may read the rows of one that has its pixels.
#pragma once

#include <atomic>

#include "base/io/FileSpec.h"
#include "base/io/Stream.h"
#include "base/settings/DataBase.h"
#include "color/space/InkColorSpace.h"
#include "image/PhotoShopImageResource.h"
#include "image/PixMapData.h"
#include "math/linear/Vector.h"

class BVICCProfile;
class BVProgress;
class BVTrafo;

class BVPixMap : public BVObject {
 public:
  BV_CLASS_NAME(BVPixMap, BVObject)

  enum DataType : u32 { k8Bits = 1, k16Bits = 2 };
  static constexpr i64 kMaxRowSize = i64{1} << 30;

  BVPixMap();  // without pixels, at 72 dots per inch
  BVPixMap(const BVPixMap&) = delete;
  BVPixMap& operator=(const BVPixMap&) = delete;
  ~BVPixMap() override;

  // New pixels, all samples 0; what stands beside the pixels stays. A data type of 0 is k8Bits.
  // Given pixels must stay as long as the image uses them. `memoryLimit` as in BVPixMapData, in
  // place of the one that SetAllocationLimit sets.
  void Create(i32 width, i32 height, u32 colorType, u32 dataType = 0, u8* pixels = nullptr,
              i32 memoryLimit = -1);
  void CopyFrom(const BVPixMap& other);  // size, type, pixels, and what stands beside them
  // Resolution, channel names, orientation, and resources where there are none yet.
  void CopyAttachments(const BVPixMap& other);

  i32 GetWidth() const { return width_; }
  i32 GetHeight() const { return height_; }
  u32 GetColorType() const { return colorType_; }
  i32 GetChannelCount() const { return channels_; }
  u32 GetDataType() const { return dataType_; }
  u64 GetRowSize() const;  // in bytes
  u64 GetRowOffset(i32 row) const { return static_cast<u64>(row) * GetRowSize(); }

  // The samples themselves, until the pixels are made anew. UnlockData says that a caller is done
  // with them for now: pixels in a file may then leave the memory.
  const u8* LockRead(u64 offset, u64 size) const;
  const u8* LockRead() const;
  u8* LockWrite(u64 offset, u64 size);
  u8* LockWrite();
  // In an image that is open for streaming only the row asked for last, from the top down.
  const u8* GetRow(i32 row) const;
  void UnlockData() const;
  BVPixMapData* GetData() const { return data_.GetOrNull(); }
  bool HasPixels() const { return static_cast<bool>(data_); }

  // A part of `width` pixels and `rows` rows, without gaps between the rows.
  void ReadRows(i32 x, i32 y, i32 width, i32 rows, u8* samples) const;
  void WriteRows(i32 x, i32 y, i32 width, i32 rows, const u8* samples);
  BVVector GetPixel(i32 x, i32 y) const;  // in the units of the colour type
  void SetPixel(i32 x, i32 y, const BVVector& color);

  double GetResolutionX() const { return resolutionX_; }  // dots per inch, 0 when not known
  double GetResolutionY() const { return resolutionY_; }
  void SetResolutionX(double resolution) { resolutionX_ = resolution; }
  void SetResolutionY(double resolution) { resolutionY_ = resolution; }
  // The code that files of this format have for their compression.
  virtual i32 GetFlags() const { return flags_; }
  virtual void SetFlags(i32 flags) { flags_ = flags; }
  // How many megabytes of pixels stand in memory, and not in a file; see BVPixMapData.
  void SetAllocationLimit(i32 megabytes) { allocationLimit_ = megabytes; }
  struct Codec {
    // What the caller wishes. Layers are those of Photoshop: read to be converted, or to be kept.
    bool keepsLayers = false, readsLayers = false, readsLabChannels = false;
    // What the codec answers.
    bool isStreamed = false, hasDamagedLayers = false, hasLostLayers = false, lacksPicture = false;
    bool isRGBX = false;     // the first three of n colours are RGB
    bool isLineArt = false;  // the file has one bit a sample
    i32 pictureCount = 0;
  };
  Codec codec;
  // How the picture is to be turned, as TIFF and Exif count it; 1 is upright.
  i32 GetOrientation() const { return orientation_; }
  void SetOrientation(i32 orientation) { orientation_ = orientation; }
  void TurnUpright();  // the pixels themselves

  // The names of all channels of n colours; well-known types answer their own. Inks that nobody
  // named are "Channel 5", and so on.
  BVInkColorSpace GetChannelNames(u32 colorType) const;
  BVInkColorSpace GetChannelNames() const { return GetChannelNames(colorType_); }
  void SetChannelNames(const BVInkColorSpace& names) { channelNames_ = names; }

  // The profile, or null: also for one that cannot be read and, with `matching`, for one of another
  // colour space than the pixels. Lent.
  BVICCProfile* GetProfile(bool matching) const;
  void SetProfile(BVICCProfile* profile, bool adopt = false);
  static bool CanEmbedProfile(const BVICCProfile& profile);
  // The bytes as they stood in the file or go into one; empty without a profile.
  const BVBuffer* GetProfileData() const;
  void SetProfileData(const void* data, u64 size);

  BVPhotoShopImageResource* GetImageResources() const { return resources_.GetOrNull(); }  // or null
  void SetImageResources(const BVPhotoShopImageResource* resources);  // takes a copy
  void ForgetPreview();  // the small picture among them, once the pixels are others

  // Files. The plain image has no format: all this is error 1 there. Open reads all but the pixels,
  // Read these as well. A file appears once it is written completely.
  virtual void Open(const BVFileSpec& file, BVProgress* progress = nullptr);
  virtual void Read(const BVFileSpec& file, BVProgress* progress = nullptr);
  virtual void Write(const BVFileSpec& file, BVProgress* progress = nullptr);
  const BVFileSpec& GetFileSpec() const { return fileSpec_; }
  void SetFileSpec(const BVFileSpec& file) { fileSpec_ = file; }

  // Row by row, for images that need not be held. OpenForStreaming sets `codec.isStreamed`
  // where rows can come one by one; if not, ReadStreamRest reads them all. A file is written from
  // BeginStreamWrite, to the file of GetFileSpec, to FinishStreamWrite.
  virtual bool CanOpenForStreaming() const { return false; }
  virtual void OpenForStreaming(const BVFileSpec& file);
  virtual void ReadStreamRest(BVProgress* progress = nullptr);
  virtual void CloseStreamRead();
  virtual void BeginStreamWrite(i32 width, i32 height, u32 colorType, u32 dataType);
  virtual void WriteStreamRows(i32 rows, const u8* samples);
  virtual bool PacksOnAllCores() const { return false; }  // so that nothing is won beside it
  virtual void FinishStreamWrite();

  // Work on the pixels

  // The pixels of the source through a transform, which decides on the colour type.
  void ApplyTrafo(const BVPixMap& source, BVTrafo* trafo, BVProgress* progress = nullptr);
  // The same for a source that is not needed any more: it loses its pixels on the way, so that the
  // two never take memory together.
  void ConsumeWithTrafo(BVPixMap& source, BVTrafo* trafo, BVProgress* progress = nullptr);
  void ConvertColorType(u32 colorType, BVProgress* progress = nullptr);
  void ConvertDataType(u32 dataType);
  // Ways from the quickest to the best. But for kNearest, every pixel counts in an image that
  // becomes smaller. An unknown mode is error 3.
  enum ResampleMode : i32 { kNearest = 0, kLinear = 1, kAverage = 2, kCubic = 3, kLanczos = 4 };
  void Resample(i32 width, i32 height, i32 mode, BVProgress* progress = nullptr);
  // Adds `amount` times the difference to a picture blurred over `radius` pixels, where it exceeds
  // the threshold (0 to 1). There is one mode so far; another is error 3.
  enum SharpenMode : i32 { kUnsharpMask = 5 };
  void Sharpen(double radius, double amount, double threshold, i32 mode,
               BVProgress* progress = nullptr);
  // Puts another image of the same colour type on this one. What does not fit is cut off.
  enum DrawMode : i32 { kReplace = 0, kDarkest = 8 };
  void Draw(const BVPixMap& image, i32 x, i32 y, i32 mode);

  // Small pictures in stores and their text forms.
  void WriteToDataBase(BVDataBase& store) const;
  void ReadFromDataBase(const BVDataBase& store);

 protected:
  // A streamed image reads its next row here.
  virtual const u8* ReadStreamRow(i32 row) const;
  // Size and type without pixels, for headers. Sizes that no image has are error 19.
  void SetFormat(i32 width, i32 height, u32 colorType, u32 dataType);
  // The pixels for the format that was set, within the allocation limit.
  void AllocatePixels();
  void RemovePixels() { data_ = nullptr; }

 private:
  void CheckPart(i32 x, i32 y, i32 width, i32 rows) const;
  void ConvertPixels(const BVPixMap& source, BVTrafo* trafo, bool forgetsSource,
                     BVProgress* progress);

  i32 width_ = 0, height_ = 0, channels_ = 0;
  u32 colorType_ = 0, dataType_ = k8Bits;
  BVPtr<BVPixMapData> data_;
  mutable std::atomic<u64> locked_ = 0;  // rows are read by several threads
  double resolutionX_ = 72, resolutionY_ = 72;
  i32 flags_ = 0, allocationLimit_ = -1, orientation_ = 1;
  BVInkColorSpace channelNames_;
  BVPtr<BVBuffer> profileData_;
  mutable BVPtr<BVICCProfile> profile_;
  mutable bool isProfileRead_ = true;
  BVPtr<BVPhotoShopImageResource> resources_;
  BVFileSpec fileSpec_;
};

i32 GetBytesPerSample(u32 dataType);  // another type is error 1

// Converts row by row, from a streamed source and to a streamed output where these can do it, or
// copies the rows when there is no transform. What stands beside the pixels has been set before;
// the caller finishes the output.
void ApplyTrafoStreamed(BVPixMap& output, BVPixMap& source, BVTrafo* trafo,
                        BVProgress* progress = nullptr);
