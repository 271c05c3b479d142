// TIFF files: gray, RGB, CMYK, Lab and n colours, with 8 or 16 bits; any others become one of these
// when they are read. Images can be read and written row by row. Of a file with several pictures
// the first is read; "Pictures" in the store of GetInfo tells how many there are. The layers of
// Photoshop are not read: `codec.hasLostLayers` tells that there are some.
#pragma once

#include <memory>
#include <vector>

#include "image/codec/PixMapCodec.h"

class BVFile;
class BVNewFile;
class TiffReader;
class TiffWriter;

class BVPixMapTiff : public BVPixMapCodec {
 public:
  BV_CLASS_NAME(BVPixMapTiff, BVPixMapCodec)

  BVPixMapTiff();
  ~BVPixMapTiff() override;

  BVInkColorSpace GetInkColorSpace() const { return GetChannelNames(); }
  // Photoshop stores the channels behind CMYK from full to none, other programs as the inks that
  // they are. Set this for their files, and to write such.
  void SetKeepExtraChannels(bool keep) { keepExtraChannels_ = keep; }

  void WriteStream(BVStream* stream, BVProgress* progress = nullptr) override;

  bool CanOpenForStreaming() const override { return true; }
  void OpenForStreaming(const BVFileSpec& file) override;
  void ReadStreamRest(BVProgress* progress = nullptr) override;
  void CloseStreamRead() override;
  // Of a file that was opened for streaming, see TiffReader.
  bool CopyRuns(BVStream& output) const;
  void BeginStreamWrite(i32 width, i32 height, u32 colorType, u32 dataType) override;
  void WriteStreamRows(i32 rows, const u8* samples) override;
  bool PacksOnAllCores() const override;
  void FinishStreamWrite() override;

 protected:
  bool HasOrientation() const override { return true; }
  void Load(BVStream* stream, bool withPixels, BVProgress* progress) override;
  const u8* ReadStreamRow(i32 row) const override;

 private:
  // An image that is being read: the stream, its decoder, and the rows that came last.
  struct Input;
  using Inputs = std::vector<std::unique_ptr<Input>>;
  struct Output;

  void ReadAttachments(const TiffReader& reader);
  void ReadPixels(TiffReader& reader, const BVFileSpec& file, BVProgress* progress);
  bool IsWorthThreads(const TiffReader& reader) const;
  void ReadGroups(TiffReader& reader, const BVFileSpec& file, i32 first, i32 end, u8* samples,
                  Inputs& inputs, BVProgress* progress) const;
  void ReadBand(Input& input, i32 row) const;

  bool keepExtraChannels_ = false;
  std::unique_ptr<Input> input_;
  std::unique_ptr<Output> output_;
};
