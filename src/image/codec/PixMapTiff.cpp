#include "image/codec/PixMapTiff.h"

#include <cstring>
#include <tiff.h>
#include <vector>

#include "base/io/NewFile.h"
#include "color/space/Colors.h"
#include "image/codec/TiffReader.h"
#include "image/codec/TiffWriter.h"

struct BVPixMapTiff::Input {
  BVFile file;
  TiffReader reader;
  std::vector<u8> row;
  i32 last = -1;

  Input(const BVFileSpec& spec, bool keepExtraChannels)
      : file(spec, BVFile::kRead), reader(&file, keepExtraChannels) {}
};

struct BVPixMapTiff::Output {
  BVNewFile file;
  TiffWriter writer;

  Output(const BVFileSpec& spec, const BVPixMap& image)
      : file(spec), writer(&file, image, image.GetFlags()) {}
};

BVPixMapTiff::BVPixMapTiff() {
  SetFlags(COMPRESSION_LZW);
}

BVPixMapTiff::~BVPixMapTiff() = default;

void BVPixMapTiff::ReadAttachments(const TiffReader& reader) {
  const TiffImageInfo& info = reader.GetInfo();
  SetFormat(info.width, info.height, info.colorType, info.dataType);
  if (BVColors::IsNColorType(info.colorType)) SetChannelNames(info.names);
  SetFlags(info.compression);
  SetOrientation(info.orientation);
  SetResolutionX(info.resolutionX);
  SetResolutionY(info.resolutionY);
  const BVArray<u8> profile = reader.GetTag(TIFFTAG_ICCPROFILE);
  SetProfileData(profile.GetData(), static_cast<u64>(profile.GetCount()));

  using Resource = BVPhotoShopImageResource;
  Resource resources;
  const BVArray<u8> data = reader.GetTag(TIFFTAG_PHOTOSHOP);
  BVBuffer stream(data.GetData(), static_cast<u64>(data.GetCount()));
  resources.Read(&stream, stream.GetSize());
  const BVArray<u8> xmp = reader.GetTag(TIFFTAG_XMLPACKET);
  if (!xmp.IsEmpty()) resources.SetData(Resource::kXMP, xmp);
  const BVArray<u8> iptc = reader.GetTag(TIFFTAG_RICHTIFFIPTC);
  if (!iptc.IsEmpty() && !resources.Has(Resource::kIPTC)) resources.SetData(Resource::kIPTC, iptc);
  if (info.hasTransparency && resources.GetDisplayInfo().IsEmpty()) {
    // Other programs write no resources, but the file does tell that this is no spot colour.
    BVInkColorSpace extras = info.names;
    for (i32 i = 0; i < info.processChannels; ++i) extras.RemoveChannel(0);
    resources.SetChannelNames(extras.GetChannelNames());
    resources.SetDisplayInfo(BVArray<PhotoShopDisplayInfo>(extras.GetChannelCount()));
  }
  if (resources.GetCount() > 0) SetImageResources(&resources);
}

void BVPixMapTiff::ReadPixels(TiffReader& reader, BVProgress* progress) {
  // A first row that cannot be decoded is found out before there is room for all of them.
  std::vector<u8> first(GetRowSize());
  reader.ReadRow(first.data());
  AllocatePixels();
  std::memcpy(LockWrite(0, GetRowSize()), first.data(), first.size());
  for (i32 row = 1; row < GetHeight(); ++row) {
    reader.ReadRow(LockWrite(GetRowOffset(row), GetRowSize()));
    ReportRow(progress, row, GetHeight());
  }
  UnlockData();
}

void BVPixMapTiff::Load(BVStream* stream, bool withPixels, BVProgress* progress) {
  CloseStreamRead();
  TiffReader reader(stream, keepExtraChannels_);
  ReadAttachments(reader);
  if (withPixels) ReadPixels(reader, progress);
}

void BVPixMapTiff::WriteStream(BVStream* stream, BVProgress* progress) {
  TiffWriter writer(stream, *this, GetFlags());
  for (i32 row = 0; row < GetHeight(); ++row) {
    writer.WriteRow(GetRow(row));
    ReportRow(progress, row, GetHeight());
  }
  writer.Finish();
}

void BVPixMapTiff::OpenForStreaming(const BVFileSpec& file) {
  input_ = nullptr;
  RemovePixels();
  auto input = std::make_unique<Input>(file, keepExtraChannels_);
  ReadAttachments(input->reader);
  input->row.resize(GetRowSize());
  input_ = std::move(input);
  GetInfo().SetBool("SupportsStreaming", true);
}

const u8* BVPixMapTiff::ReadStreamRow(i32 row) const {
  if (!input_) return BVPixMap::ReadStreamRow(row);
  if (row < input_->last) {
    BVRaise(BVError::GeneralErr, "BVPixMapTiff", __LINE__, "A streamed image only goes forward");
  }
  while (input_->last < row) {
    input_->reader.ReadRow(input_->row.data());
    ++input_->last;
  }
  return input_->row.data();
}

void BVPixMapTiff::ReadStreamRest(BVProgress* progress) {
  if (!input_ || input_->last >= 0) {
    BVRaise(BVError::GeneralErr, "BVPixMapTiff", __LINE__, "Rows of the image have gone by");
  }
  ReadPixels(input_->reader, progress);
  input_ = nullptr;
}

void BVPixMapTiff::CloseStreamRead() {
  input_ = nullptr;
}

void BVPixMapTiff::BeginStreamWrite(i32 width, i32 height, u32 colorType, u32 dataType) {
  output_ = nullptr;
  SetFormat(width, height, colorType, dataType);
  output_ = std::make_unique<Output>(GetFileSpec(), *this);
}

void BVPixMapTiff::WriteStreamRows(i32 rows, const u8* samples) {
  if (!output_) BVRaise(BVError::FileNotOpen, "BVPixMapTiff", __LINE__);
  for (i32 i = 0; i < rows; ++i) output_->writer.WriteRow(samples + GetRowOffset(i));
}

void BVPixMapTiff::FinishStreamWrite() {
  if (!output_) BVRaise(BVError::FileNotOpen, "BVPixMapTiff", __LINE__);
  output_->writer.Finish();
  output_->file.Complete();
  output_ = nullptr;
}
