/*
 * Reads and writes TIFF images, either whole or row by row. Load and OpenForStreaming both run
 * ReadAttachments first, because the format it sets decides the size of a row; the pixels follow
 * through ReadPixels or, while streaming, through ReadStreamRow. Streaming keeps its state in
 * `input_`: rows may only be asked for in rising order, and ReadStreamRest works only before the
 * first of them. Writing in steps needs BeginStreamWrite, then WriteStreamRows, then
 * FinishStreamWrite, with `output_` alive in between. Large packed images are decoded on all cores
 * by ReadGroups, which serves whole images and bands of a stream alike.
 */
#include "image/codec/PixMapTiff.h"

#include <algorithm>
#include <cstring>
#include <tiff.h>
#include <vector>

#include "base/core/Progress.h"
#include "base/io/NewFile.h"
#include "base/platform/Parallel.h"
#include "color/space/Colors.h"
#include "image/ChannelResources.h"
#include "image/codec/TiffReader.h"
#include "image/codec/TiffWriter.h"

namespace {

constexpr u64 kWorthThreads = 1 << 22;  // bytes
constexpr u64 kBand = 1 << 22;          // of rows that wait to be streamed
constexpr u64 kMaxBand = 1 << 26;       // where each core unpacks large groups of rows
constexpr u64 kMaxTiles = 1 << 29;      // of all cores

// TIFF files store IPTC records as if they were numbers of four bytes: these may come in another
// order, and zeros fill up the last one, which readers of other formats take for a broken record.
BVArray<u8> RestoreIPTC(BVArray<u8> data) {
  // Each IPTC record begins with this mark. Found in the fourth byte and not in the first, it
  // shows that every group of four bytes is reversed: 1C 02 78 00 arrives as 00 78 02 1C.
  constexpr u8 kMark = 0x1C;
  if (data.GetCount() > 3 && data.GetAt(0) != kMark && data.GetAt(3) == kMark) {
    SwapBytes32Array(reinterpret_cast<u32*>(data.GetBuffer()), data.GetCount() / 4);
  }
  const u8* bytes = data.GetData();
  i32 end = 0;
  // A record has five bytes of head, the last two of which are the length of its content: a length
  // of 3 moves `end` on by 8. A length that is too great puts `end` behind the data, and these are
  // then returned unchanged.
  while (end + 5 <= data.GetCount() && bytes[end] == kMark) {
    end += 5 + ReadU16(bytes + end + 3);
  }
  // Only one to three bytes left over count as filling: records of 10 bytes stored as 12 are cut
  // back to 10. A longer rest is kept, as it cannot come from rounding up to four.
  return end > 0 && end < data.GetCount() && data.GetCount() - end < 4 ? BVArray<u8>(bytes, end)
                                                                       : data;
}

}  // namespace

// The reader works on the address of `file`, so `file` has to be declared before it: it is then
// opened first and closed last.
struct BVPixMapTiff::Input {
  BVFile file;
  TiffReader reader;
  // For streaming: the rows that were decoded last, and the row that was asked for last.
  std::vector<u8> rows;
  // `rows` holds the rows from `first` up to, but without, `end`. A `last` of -1 means that no row
  // was asked for yet, which ReadStreamRest depends on.
  i32 first = 0, end = 0, last = -1;
  // One for each worker of ReadGroups. They stay from band to band, so that a worker opens the
  // file and reads its directory only once.
  Inputs helpers;

  Input(const BVFileSpec& spec, const BVPixMapTiff& image)
      : file(spec, BVFile::kRead),
        reader(&file, image.keepExtraChannels_, image.codec.readsLabChannels) {}
};

// As with Input, the file stands before the writer that keeps its address.
struct BVPixMapTiff::Output {
  BVNewFile file;
  TiffWriter writer;

  Output(const BVFileSpec& spec, const BVPixMap& image, bool namesInks)
      : file(spec), writer(&file, image, image.GetFlags(), namesInks) {}
};

// The flags hold the compression as a TIFF code. ReadAttachments replaces this one with that of
// the file, and the writers get whatever stands here.
BVPixMapTiff::BVPixMapTiff() {
  SetFlags(COMPRESSION_LZW);
}

// Defined here because Input and Output are incomplete types in the header, where the unique
// pointers could not delete them.
BVPixMapTiff::~BVPixMapTiff() = default;

// Sets the format before all else: the channel count that is compared further down comes from it.
void BVPixMapTiff::ReadAttachments(const TiffReader& reader) {
  const TiffImageInfo& info = reader.GetInfo();
  SetFormat(info.width, info.height, info.colorType, info.dataType);
  if (BVColors::IsNColorType(info.colorType)) SetChannelNames(info.names);
  SetFlags(info.compression);
  codec.pictureCount = reader.CountPictures();
  codec.hasLostLayers = reader.HasLayers();
  codec.isLineArt = info.isLineArt;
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
  // XMP and Exif from tags of their own are set even if the Photoshop block was read with some,
  // whereas the IPTC tag only fills a gap in that block.
  if (!xmp.IsEmpty()) resources.SetData(Resource::kXMP, xmp);
  const BVArray<u8> exif = reader.GetExif();
  if (!exif.IsEmpty()) resources.SetData(Resource::kExif, exif);
  const BVArray<u8> iptc = RestoreIPTC(reader.GetTag(TIFFTAG_RICHTIFFIPTC));
  if (!iptc.IsEmpty() && !resources.Has(Resource::kIPTC)) resources.SetData(Resource::kIPTC, iptc);
  if (resources.GetCount() > 0) SetImageResources(&resources);
  // Pages that another program rendered have inks there.
  const bool hasExtras =
      BVColors::IsNColorType(info.colorType) && GetChannelCount() > info.processChannels;
  // With 6 channels of which 4 are process colours, the last 2 are described as masks. They stay
  // inks only if the caller keeps extra channels and the file names no transparency.
  if (hasExtras && (info.hasTransparency || !keepExtraChannels_)) {
    DescribeMasks(*this, info.processChannels);
  }
}

void BVPixMapTiff::ReadPixels(TiffReader& reader, const BVFileSpec& file, BVProgress* progress) {
  // A first row that cannot be decoded is found out before there is room for all of them.
  std::vector<u8> first(GetRowSize());
  // The row is also used below, where the loop begins with row 1. On the way through ReadGroups it
  // is only a test, and is decoded again.
  reader.ReadRow(0, first.data());
  AllocatePixels();
  // Each worker opens the file anew, which takes a name, and writes into one block that is locked
  // as a whole. Pixels in a BVPixMapDataFile are therefore filled row by row.
  if (file.HasName() && IsWorthThreads(reader) && !BVCast<BVPixMapDataFile>(GetData())) {
    Inputs inputs;
    ReadGroups(reader, file, 0, GetHeight(), LockWrite(), inputs, progress);
    return UnlockData();
  }
  std::memcpy(LockWrite(0, GetRowSize()), first.data(), first.size());
  for (i32 row = 1; row < GetHeight(); ++row) {
    reader.ReadRow(row, LockWrite(GetRowOffset(row), GetRowSize()));
    ReportRow(progress, row, GetHeight());
  }
  UnlockData();
}

// Asks for more than 4 MiB of pixels, more than one group of rows, and packed data. Each worker
// may need memory of the reader's whole size: with 16 workers that may be 32 MiB at most, to stay
// within `kMaxTiles`.
bool BVPixMapTiff::IsWorthThreads(const TiffReader& reader) const {
  return GetRowOffset(GetHeight()) > kWorthThreads && reader.GetGroupSize() < GetHeight() &&
         reader.GetWholeSize() * static_cast<u64>(GetWorkerCount()) <= kMaxTiles &&
         reader.GetInfo().compression != COMPRESSION_NONE;
}

// On all cores, each with the file opened for itself. The first row begins a group.
void BVPixMapTiff::ReadGroups(TiffReader& reader, const BVFileSpec& file, i32 first, i32 end,
                              u8* samples, Inputs& inputs, BVProgress* progress) const {
  // Passed on to the reader of each worker, so that all groups are decoded alike.
  const bool hasRealLab = reader.HasRealLab();
  const i32 groupSize = reader.GetGroupSize();
  const i32 workers = GetWorkerCount();
  // Workers that already have an Input keep it. Each touches only the slot of its own number, so
  // no lock is needed.
  inputs.resize(static_cast<size_t>(workers));
  // Rounded up: 100 rows in groups of 32 make 4 groups, and the last has 4 rows. `end` must lie
  // behind `first`, or the clamp below gets an upper bound under its lower one.
  const i64 groups = (i64{end} - first + groupSize - 1) / groupSize;
  const i64 groupBytes = static_cast<i64>(GetRowSize()) * groupSize;
  // About 512 KiB of rows for each piece of work: groups of 100000 bytes are handed out by fives,
  // larger ones singly.
  const i64 piece = std::clamp<i64>(i64{1 << 19} / groupBytes, 1, groups);
  ParallelFor(
      groups, piece, workers,
      [&](i64 begin, i64 stop, i32 worker) {
        std::unique_ptr<Input>& input = inputs[static_cast<size_t>(worker)];
        if (!input) {
          input = std::make_unique<Input>(file, *this);
          input->reader.SetRealLab(hasRealLab);
        }
        // Rows are counted from `first` here, as `samples` begins with that row.
        const i64 last = std::min<i64>(stop * groupSize, end - first);
        for (i64 row = begin * groupSize; row < last; ++row) {
          input->reader.ReadRow(first + static_cast<i32>(row),
                                samples + GetRowOffset(static_cast<i32>(row)));
        }
      },
      [&](i64 done) {
        if (progress)
          progress->SetProgress(static_cast<double>(done) / static_cast<double>(groups));
      });
}

void BVPixMapTiff::Load(BVStream* stream, bool withPixels, BVProgress* progress) {
  CloseStreamRead();
  TiffReader reader(stream, keepExtraChannels_, codec.readsLabChannels);
  ReadAttachments(reader);
  if (!withPixels) return;
  // Only a stream that is a file can be opened again by the workers. Any other gets an empty name,
  // and ReadPixels then stays on one thread.
  const BVFile* file = BVCast<BVFile>(stream);
  ReadPixels(reader, file ? file->GetFileSpec() : BVFileSpec(), progress);
}

void BVPixMapTiff::WriteStream(BVStream* stream, BVProgress* progress) {
  TiffWriter writer(stream, *this, GetFlags(), keepExtraChannels_);
  for (i32 row = 0; row < GetHeight(); ++row) {
    writer.WriteRow(GetRow(row));
    ReportRow(progress, row, GetHeight());
  }
  writer.Finish();
}

void BVPixMapTiff::OpenForStreaming(const BVFileSpec& file) {
  input_ = nullptr;
  RemovePixels();
  auto input = std::make_unique<Input>(file, *this);
  ReadAttachments(input->reader);
  // Becomes the member only after the attachments were read: a failure before this leaves the
  // image without a half-opened stream.
  input_ = std::move(input);
  codec.isStreamed = true;
}

const u8* BVPixMapTiff::ReadStreamRow(i32 row) const {
  if (!input_) return BVPixMap::ReadStreamRow(row);
  Input& input = *input_;
  // The same row may be asked for again. The result points into `rows`, and holds only until
  // another band is read.
  if (row < input.last) {
    BVRaise(BVError::GeneralErr, "BVPixMapTiff", __LINE__, "A streamed image only goes forward");
  }
  input.last = row;
  if (row >= input.end) ReadBand(input, row);
  return input.rows.data() + GetRowOffset(row - input.first);
}

// Where the data are packed, as many groups at once as there are cores to unpack them. Runs are
// unpacked in less time than it takes to get memory for so many rows.
void BVPixMapTiff::ReadBand(Input& input, i32 row) const {
  const i32 groupSize = input.reader.GetGroupSize();
  const u64 groupBytes = GetRowOffset(groupSize);
  const bool hasRuns = input.reader.GetInfo().compression == COMPRESSION_PACKBITS;
  // One row at a time. Rows that were skipped are decoded too, each over the one before, and `end`
  // is the next row to decode. Groups above 16 MiB come here as well, since fewer than four would
  // fit into `kMaxBand`.
  if (hasRuns || !IsWorthThreads(input.reader) || groupBytes > kMaxBand / 4) {
    input.rows.resize(GetRowSize());
    for (; input.end <= row; ++input.end) input.reader.ReadRow(input.end, input.rows.data());
    input.first = row;
    return;
  }
  // With groups of 1 MiB and 8 workers this gives 8 groups: 4 would fill `kBand`, but each worker
  // shall have one. 64 are the most that `kMaxBand` allows.
  const u64 groups = std::min(std::max<u64>(kBand / groupBytes, static_cast<u64>(GetWorkerCount())),
                              kMaxBand / groupBytes);
  // Back to the start of the group, as ReadGroups requires: row 70 with groups of 32 gives 64.
  input.first = row / groupSize * groupSize;
  input.end = static_cast<i32>(std::min<u64>(
      static_cast<u64>(input.first) + groups * static_cast<u64>(groupSize), GetHeight()));
  input.rows.resize(GetRowOffset(input.end - input.first));
  ReadGroups(input.reader, input.file.GetFileSpec(), input.first, input.end, input.rows.data(),
             input.helpers, nullptr);
}

void BVPixMapTiff::ReadStreamRest(BVProgress* progress) {
  // A `last` of 0 or more means that the decoder may have passed rows which ReadPixels would need
  // again.
  if (!input_ || input_->last >= 0) {
    BVRaise(BVError::GeneralErr, "BVPixMapTiff", __LINE__, "Rows of the image have gone by");
  }
  ReadPixels(input_->reader, input_->file.GetFileSpec(), progress);
  input_ = nullptr;
}

void BVPixMapTiff::CloseStreamRead() {
  input_ = nullptr;
}

bool BVPixMapTiff::CopyRuns(BVStream& output) const {
  return input_ && input_->reader.CopyRuns(output);
}

void BVPixMapTiff::BeginStreamWrite(i32 width, i32 height, u32 colorType, u32 dataType) {
  // Lets go of an earlier output before the file is opened again, and sets the format before the
  // writer is made from this image.
  output_ = nullptr;
  SetFormat(width, height, colorType, dataType);
  output_ = std::make_unique<Output>(GetFileSpec(), *this, keepExtraChannels_);
}

void BVPixMapTiff::WriteStreamRows(i32 rows, const u8* samples) {
  if (!output_) BVRaise(BVError::FileNotOpen, "BVPixMapTiff", __LINE__);
  for (i32 i = 0; i < rows; ++i) output_->writer.WriteRow(samples + GetRowOffset(i));
}

bool BVPixMapTiff::PacksOnAllCores() const {
  return output_ && output_->writer.PacksInParallel();
}

void BVPixMapTiff::FinishStreamWrite() {
  if (!output_) BVRaise(BVError::FileNotOpen, "BVPixMapTiff", __LINE__);
  // The writer ends its data while the file is still open; only then is the file completed.
  // Afterwards rows are refused until BeginStreamWrite is called again.
  output_->writer.Finish();
  output_->file.Complete();
  output_ = nullptr;
}
