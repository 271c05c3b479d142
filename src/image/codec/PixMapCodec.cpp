#include "image/codec/PixMapCodec.h"

#include <string>

#include "base/core/Progress.h"
#include "base/io/NewFile.h"
#include "color/space/Colors.h"

void BVPixMapCodec::Open(const BVFileSpec& file, BVProgress* progress) {
  BVFile stream(file, BVFile::kRead);
  ReadStream(&stream, false, progress);
}

void BVPixMapCodec::Read(const BVFileSpec& file, BVProgress* progress) {
  BVFile stream(file, BVFile::kRead);
  ReadStream(&stream, true, progress);
}

void BVPixMapCodec::Write(const BVFileSpec& file, BVProgress* progress) {
  if (!HasOrientation() && HasPixels()) TurnUpright();
  BVNewFile stream(file);
  WriteStream(&stream, progress);
  stream.Complete();
}

void BVPixMapCodec::ReadStream(BVStream* stream, bool withPixels, BVProgress* progress) {
  stream->Seek(0, BVStream::kFromStart);
  RemovePixels();
  SetProfileData(nullptr, 0);
  SetImageResources(nullptr);
  SetChannelNames(BVInkColorSpace());
  SetOrientation(1);
  SetResolutionX(0);
  SetResolutionY(0);
  try {
    Load(stream, withPixels, progress);
  } catch (const BVError& error) {
    // As decoders call data that they cannot make sense of.
    if (error.GetCode() != BVError::GeneralErr) throw;
    const BVString text = BVString(error.GetMessage()).TrimChars();
    BVRaise(BVError::FormatErr, "BVPixMapCodec", __LINE__,
            text.IsEmpty() ? "The data of the picture are damaged" : text.CStr());
  }
  if (progress) progress->SetProgress(1);
}

u64 BVPixMapCodec::CountBytesLeft(BVStream* stream) {
  const u64 here = stream->Tell();
  stream->Seek(0, BVStream::kFromEnd);
  const u64 end = stream->Tell();
  stream->Seek(static_cast<i64>(here), BVStream::kFromStart);
  return end > here ? end - here : 0;
}

void BVPixMapCodec::ReportRow(BVProgress* progress, i32 row, i32 height) {
  if (progress && row % 64 == 0) progress->SetProgress(static_cast<double>(row) / height);
}

void InvertSamples(u8* samples, u64 size) {
  for (u64 i = 0; i < size; ++i) samples[i] = static_cast<u8>(~samples[i]);
}

ExifView GetView(const BVPixMap& image) {
  return {image.GetOrientation(), image.GetResolutionX(), image.GetResolutionY(), image.GetWidth(),
          image.GetHeight()};
}

BVPhotoShopImageResource GetResourcesForFile(const BVPixMap& image, bool hasExtraChannels) {
  using Resource = BVPhotoShopImageResource;
  Resource resources;
  if (image.GetImageResources()) resources = *image.GetImageResources();
  resources.Remove(Resource::kProfile);
  if (image.GetResolutionX() > 0 && image.GetResolutionY() > 0) {
    resources.SetResolution(image.GetResolutionX(), image.GetResolutionY());
  } else {
    resources.Remove(Resource::kResolution);
  }
  if (BVArray<u8> exif = resources.GetData(Resource::kExif); !exif.IsEmpty()) {
    SetExifView(exif, GetView(image));
    resources.SetData(Resource::kExif, exif);
  }
  if (!hasExtraChannels) {
    for (const u16 id :
         {Resource::kChannelNames, Resource::kUnicodeChannelNames, Resource::kChannelIDs,
          Resource::kDisplayInfo, Resource::kNewDisplayInfo}) {
      resources.Remove(id);
    }
  }
  return resources;
}

BVString GetWriterName(const BVPixMap& image) {
  constexpr u16 kSoftware = 305;
  const BVPhotoShopImageResource* const resources = image.GetImageResources();
  if (!resources) return BVString();
  if (!IsClassName(image.ClassName(), "BVPixMapTiff")) return resources->GetWriter();
  for (const ExifEntry& entry : ParseExif(resources->GetData(resources->kExif)).main) {
    if (entry.tag != kSoftware) continue;
    const std::string text(reinterpret_cast<const char*>(entry.data.GetData()),
                           static_cast<size_t>(entry.data.GetCount()));
    return text.c_str();  // up to its zero byte, if it has one
  }
  return BVString();
}

void DescribeChannels(const BVPixMap& image, i32 colors, BVPhotoShopImageResource& resources) {
  const i32 extras = image.GetChannelCount() - colors;
  if (resources.GetChannelNames().GetCount() < extras) {
    BVArray<BVString> names = image.GetChannelNames().GetChannelNames();
    for (i32 i = 0; i < colors; ++i) names.RemoveAt(0);
    resources.SetChannelNames(names);
  }
  BVArray<PhotoShopDisplayInfo> infos = resources.GetDisplayInfo();
  // Those of the first channels are missing when the document shows its process colours as
  // channels.
  for (i32 i = 0, missing = extras - infos.GetCount(); i < missing; ++i) {
    const BVVector color = BVColors::GetChannelDisplayColor(image.GetColorType(), colors + i);
    const bool isMask = resources.GetChannelNames().GetAt(i) == kTransparencyName;
    infos.InsertAt(i, {PhotoShopColorFromColor(color), 0,
                       isMask ? PhotoShopDisplayInfo::kSelected : PhotoShopDisplayInfo::kSpot});
  }
  resources.SetDisplayInfo(infos);
}

const u8* GetRow8(const BVPixMap& image, i32 row, BVArray<u8>& buffer) {
  const u8* samples = image.GetRow(row);
  if (image.GetDataType() == BVPixMap::k8Bits) return samples;
  const i32 count = static_cast<i32>(image.GetRowSize() / 2);
  buffer.SetSize(count);
  const u16* wide = reinterpret_cast<const u16*>(samples);
  u8* narrow = buffer.GetBuffer();
  for (i32 i = 0; i < count; ++i) narrow[i] = static_cast<u8>((wide[i] * 255u + 32767) / 65535);
  return narrow;
}
