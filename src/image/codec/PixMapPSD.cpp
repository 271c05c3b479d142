/*
 * Reads and writes Photoshop documents, and sets up such documents as results of a colour
 * conversion. Header, resources, layers and merged picture follow each other in the stream, and
 * Load has to pass them in this order. The header and the names among the resources decide the
 * colour type; ReadPixels then spreads the planes over the pixels. With the planes in memory it
 * judges whether the picture is missing and whether transparent colours were stored as seen on
 * white paper, and takes the paper away. WriteStream puts it back and gives a transparent picture
 * without layers one of its own. The mode, count and layers found in reading are kept for later
 * writing.
 */
#include "image/codec/PixMapPSD.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <vector>

#include "base/core/AskHost.h"
#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "base/settings/Report.h"
#include "color/space/Colors.h"
#include "color/space/ProcessInkNames.h"
#include "image/ChannelResources.h"
#include "image/codec/PSDRows.h"
#include "math/trafo/Trafo.h"

using Resource = BVPhotoShopImageResource;

namespace {

constexpr i32 kMaxChannels = 57;                          // CMYK and 53 others
// A band of about 4 MiB is read at a time, and a piece of about 128 KiB is the share of work given
// to a thread.
constexpr u64 kBandSize = 4 << 20, kPieceSize = 1 << 17;  // bytes of a plane
constexpr i32 kMaxSide = 30000, kMaxLargeSide = 300000;

[[noreturn]] void RaiseFormat(i32 line, const char* text = "Bad Photoshop file") {
  BVRaise(BVError::FormatErr, "BVPixMapPSD", line, text);
}

// Skips what a section has beyond the bytes that were read of it.
class Section {
 public:
  // The end is fixed here, so the stream must stand right behind the size field. Callers read the
  // size as the argument, which happens before Tell is called.
  Section(BVStream* stream, u64 size) : stream_(stream), end_(stream->Tell() + size) {}
  // What is left from the present place, not the whole size; it shrinks while the section is read.
  u64 GetSize() const { return end_ - stream_->Tell(); }
  void GoToEnd() const { stream_->Seek(static_cast<i64>(end_), BVStream::kFromStart); }

 private:
  BVStream* stream_;
  u64 end_;
};

// The size of something that is written behind it.
class SizeField {
 public:
  SizeField(BVStream* stream, bool isLarge) : stream_(stream), isLarge_(isLarge) {
    place_ = stream->Tell();
    // The zero keeps the place until Set comes back to it, so the stream must be able to seek. A
    // field that is not set stays 0. Since start_ is taken afterwards, SetToHere does not count
    // the field itself.
    Write(0);
    start_ = stream->Tell();
  }
  void Set(u64 size) const {
    // The end is kept, so that writing goes on behind the data after the field is filled in.
    const u64 end = stream_->Tell();
    stream_->Seek(static_cast<i64>(place_), BVStream::kFromStart);
    Write(size);
    stream_->Seek(static_cast<i64>(end), BVStream::kFromStart);
  }
  void SetToHere() const { Set(stream_->Tell() - start_); }

 private:
  void Write(u64 size) const {
    // Large files have 8 bytes here, with the high half first.
    if (isLarge_) BVStream::WriteUInt32(stream_, static_cast<u32>(size >> 32));
    BVStream::WriteUInt32(stream_, static_cast<u32>(size));
  }

  BVStream* stream_;
  bool isLarge_;
  u64 place_, start_;
};

// Positions in a palette, which has all reds, then greens, then blues, as pixels.
void LookUpRow(const u8* positions, i32 width, const std::vector<u8>& palette, u8* pixels) {
  for (i32 x = 0; x < width; ++x) {
    // Position 5 takes the bytes 5, 261 and 517. A position is a byte, so it stays within the 768
    // bytes of the palette.
    for (size_t i = 0; i < 3; ++i) *pixels++ = palette[i * 256 + positions[x]];
  }
}

// Stands in for a file when EstimateSize wants to know how long packed rows would be: it reports
// success and keeps the sum alone.
class ByteCounter : public BVNullStream {
 public:
  u64 Write(const void*, u64 size) override {
    count += size;
    return size;
  }
  u64 count = 0;
};

}  // namespace

struct BVPixMapPSD::Header {
  bool isLarge;
  i32 channels, width, height, depth, mode;
  std::vector<u8> palette;  // see LookUpRow; empty for other modes
  // Set by ReadLayers. IsOnPaper and LacksPicture go back to this place after the picture was
  // read.
  u64 firstLayer = 0, layersEnd = 0;

  explicit Header(BVStream* stream) {
    if (BVStream::ReadUInt32(stream) != FourCC("8BPS")) RaiseFormat(__LINE__);
    const u16 version = BVStream::ReadUInt16(stream);
    if (version != 1 && version != 2) RaiseFormat(__LINE__);
    isLarge = version == 2;
    stream->Seek(6, kFromHere);
    channels = BVStream::ReadUInt16(stream);
    const u32 rows = BVStream::ReadUInt32(stream), columns = BVStream::ReadUInt32(stream);
    depth = BVStream::ReadUInt16(stream);
    mode = BVStream::ReadUInt16(stream);
    // The sides are compared while they are still unsigned, so the casts to i32 below cannot
    // change them.
    if (channels < 1 || channels > kMaxChannels || rows > kMaxLargeSide ||
        columns > kMaxLargeSide || (depth != 1 && depth != 8 && depth != 16 && depth != 32)) {
      RaiseFormat(__LINE__);
    }
    width = static_cast<i32>(columns);
    height = static_cast<i32>(rows);
    const Section colors(stream, BVStream::ReadUInt32(stream));
    if (mode == kPSDIndexed) {
      if (depth != 8) RaiseFormat(__LINE__);  // positions in a palette are bytes
      palette.resize(768);
      BVStream::ReadBytes(stream, palette.size(), palette.data(), true);
    }
    // Whatever other data stands in this section is passed over, so the stream is at the resources
    // afterwards.
    colors.GoToEnd();
  }

  u32 GetProcessType() const {
    if (mode == kPSDBitmap) return kColorGray;
    return mode == kPSDIndexed ? kColorRGB : GetColorTypeOfPSDMode(mode);
  }
  u64 GetRowSize() const {
    // Bits are filled up to whole bytes: 10 pixels take 2 bytes at depth 1 and 20 at depth 16.
    return depth == 1 ? static_cast<u64>(width + 7) / 8 : static_cast<u64>(width) * (depth / 8);
  }
  static constexpr u32 kFromHere = BVStream::kFromHere;
};

BVPixMapPSD::BVPixMapPSD() {
  SetFlags(kPSDPacked);
}

i32 BVPixMapPSD::GetColorMode() const {
  if (!BVColors::IsNColorType(GetColorType())) return PSDColorModeOf(GetColorType());
  // A document that was multichannel stays so, even if its names are those of CMYK or RGB. This
  // has to come before the names are looked at.
  if (colorMode_ == kPSDMultichannel) return colorMode_;
  const BVInkColorSpace names = GetChannelNames();
  if (names.IsCMYKBased(true)) return kPSDCMYK;
  if (names.IsRGBBased(true)) return kPSDRGB;
  if (IsLabBased(names)) return kPSDLab;
  // "Black" with other inks behind it is gray when the document was gray before or the names as a
  // whole are gray-based; otherwise it is multichannel.
  const bool isGray =
      names.GetChannelName(0) == "Black" && (colorMode_ == kPSDGray || IsGrayBased(names));
  return isGray ? kPSDGray : kPSDMultichannel;
}

void BVPixMapPSD::Load(BVStream* stream, bool withPixels, BVProgress* progress) {
  // Clears what an earlier Load may have left, as ReadLayers sets the layers and the flag for
  // damage just in some cases.
  layers_ = nullptr;
  layerCount_ = 0;
  codec.hasDamagedLayers = codec.lacksPicture = false;
  Header header(stream);
  isLarge_ = header.isLarge;
  // The mode describes the pixels as they are held after reading: bitmaps and duotones become
  // gray, and positions in a palette become RGB.
  colorMode_ = header.mode == kPSDBitmap || header.mode == kPSDDuotone ? i32{kPSDGray}
               : header.mode == kPSDIndexed                            ? i32{kPSDRGB}
                                                                       : header.mode;
  ReadResources(stream);
  ReadLayers(stream, header);

  const u32 process = header.GetProcessType();
  // An indexed picture has one plane in the file, although its pixels get three channels.
  const i32 colors = header.mode == kPSDIndexed ? 1 : BVColors::GetChannelCount(process);
  codec.isLineArt = header.depth == 1;
  // Samples of 32 bits are held with 16, those of a bitmap with 8.
  const u32 dataType = header.depth > 8 ? k16Bits : k8Bits;
  // ImageMagick gives gray pictures with a profile the channels of RGB, and stores their own.
  if (process == kColorGray && header.channels > colors) {
    // The stream stands at the merged picture here. If the header says 3 channels but one gray
    // plane is stored, the number becomes 1, and the picture is plain gray below. A count below
    // the number of colours is not used.
    const i32 stored =
        CountPSDPlanes(stream, CountBytesLeft(stream), header.channels,
                       static_cast<u64>(header.height), header.GetRowSize(), header.isLarge);
    if (stored >= colors) header.channels = stored;
  }
  if (header.channels < colors || (!process && header.mode != kPSDMultichannel)) {
    BVRaise(BVError::WrongDataType, "BVPixMapPSD", __LINE__, "Unknown colors in a Photoshop file");
  }
  // Plain colour types. Channels behind the colours of a Lab picture are dropped here unless
  // readsLabChannels is set; ReadPixels then reads just as many planes as the format has.
  if (header.channels == colors || header.mode == kPSDIndexed || header.mode == kPSDBitmap ||
      (process == kColorLab && !codec.readsLabChannels)) {
    SetFormat(header.width, header.height, process, dataType);
  } else {
    BVInkColorSpace names = process ? GetChannelNames(process) : BVInkColorSpace();
    if (process == kColorGray) names = BVInkColorSpace("Black");
    if (process == kColorLab) names = MakeLabChannels();
    BVArray<BVString> given;
    if (GetImageResources()) given = GetImageResources()->GetChannelNames();
    const i32 extras = header.channels - colors;
    // The merged transparency is the first channel behind the colours. It is put in front when
    // names are missing: RGB with 5 channels and the one name "Varnish" gets transparency, then
    // "Varnish".
    if (HasMergedTransparency() && given.GetCount() < extras) {
      given.InsertAt(0, kTransparencyName);
    }
    for (i32 i = 0; i < extras; ++i) {
      // Channels without a name are counted from 1 over the whole picture, so the first one behind
      // CMYK is "Channel 5".
      names.AddChannel(i < given.GetCount() ? given.GetAt(i)
                                            : BVString::Format("Channel %d", colors + i + 1));
    }
    if (!process) NameProcessInks(names);
    // Inks that are exactly cyan, magenta and yellow get a type of their own in place of the
    // N-colour one.
    const bool isCMY = names.IsEqual(BVInkColorSpace::MakeForType(kColorCMY));
    SetFormat(header.width, header.height,
              isCMY ? kColorCMY : BVColors::GetNCLRColorType(header.channels), dataType);
    SetChannelNames(names);
    if (process) DescribeMasks(*this, colors);
  }
  // Raised after the format is set and for pixels alone, so the size, colours and resources of
  // such a file can still be read.
  if (withPixels && !isMerged_) RaiseFormat(__LINE__, "The Photoshop file holds no merged picture");
  if (withPixels) ReadPixels(stream, header, progress);
}

void BVPixMapPSD::ReadResources(BVStream* stream) {
  const Section section(stream, BVStream::ReadUInt32(stream));
  Resource resources;
  // The size is taken from the file, so it is limited to what the stream still has.
  resources.Read(stream, std::min(section.GetSize(), CountBytesLeft(stream)));
  section.GoToEnd();
  double x = 0, y = 0;
  resources.GetResolution(x, y);
  SetResolutionX(x);
  SetResolutionY(y);
  const BVArray<u8> profile = resources.GetData(Resource::kProfile);
  SetProfileData(profile.GetData(), static_cast<u64>(profile.GetCount()));
  // The pixel map holds the profile itself. Left here too, an old one could remain beside a
  // changed profile; MakeResources puts the present one back.
  resources.Remove(Resource::kProfile);
  const BVArray<u8> version = resources.GetData(Resource::kVersionInfo);
  // The byte at index 4 tells whether there is a merged picture. When the resource is missing or
  // too short, the picture is taken to be there.
  isMerged_ = version.GetCount() < 5 || version.GetAt(4) != 0;
  if (resources.GetCount() > 0) SetImageResources(&resources);
}

void BVPixMapPSD::ReadLayers(BVStream* stream, Header& header) {
  const u64 size = header.isLarge ? BVStream::ReadUInt64(stream) : BVStream::ReadUInt32(stream);
  if (size > CountBytesLeft(stream)) RaiseFormat(__LINE__);
  const Section section(stream, size);
  const u64 start = stream->Tell();
  // Count and places are taken even if nobody wants the layers, since the judgement of the merged
  // picture needs them.
  layerCount_ = PSDLayers::ReadCount(stream, size, header.isLarge);
  header.firstLayer = stream->Tell();
  header.layersEnd = start + size;
  const bool isWanted = codec.keepsLayers || codec.readsLayers;
  if (isWanted && size > 0) {
    const BVErrorProbe probe;
    try {
      // ReadCount has moved the stream, but the layers are parsed from the start of the section.
      stream->Seek(static_cast<i64>(start), BVStream::kFromStart);
      layers_ = BVNew<PSDLayers>(stream, size, header.mode, header.depth, header.isLarge);
    } catch (const BVError& error) {
      // The picture that they make is there all the same.
      if (error.GetCode() != BVError::FormatErr) throw;
      codec.hasDamagedLayers = true;
    }
  }
  // Parsing may have stopped anywhere, above all after an error. The picture begins at the end of
  // the section in either case.
  section.GoToEnd();
}

void BVPixMapPSD::ReadPixels(BVStream* stream, const Header& header, BVProgress* progress) {
  const i32 planes = header.mode == kPSDIndexed ? 1 : GetChannelCount();
  const u64 rowSize = header.GetRowSize();
  // Counts the planes of the file, also those that are not taken over, because the reader has to
  // know how many rows are stored.
  const u64 rows = static_cast<u64>(header.channels) * static_cast<u64>(header.height);
  PSDRowReader reader(stream, rows, rowSize, header.depth, header.isLarge);
  AllocatePixels();
  // Rows come one after the other, and are spread over the pixels on all cores.
  const i32 band =
      static_cast<i32>(std::min(kBandSize / rowSize + 1, static_cast<u64>(header.height)));
  // The added 1 keeps the piece above zero for rows longer than the limit. Rows of 10000 bytes
  // give bands of up to 420 rows and pieces of 14.
  const i64 piece = static_cast<i64>(kPieceSize / rowSize + 1);
  std::vector<u8> packed(rowSize * static_cast<u64>(band));
  for (i32 plane = 0; plane < planes; ++plane) {
    const bool isInverted = IsPSDChannelInverted(header.mode, plane);
    for (i32 y = 0; y < header.height; y += band) {
      const i32 count = std::min(band, header.height - y);
      for (i32 i = 0; i < count; ++i) reader.ReadRow(packed.data() + rowSize * static_cast<u64>(i));
      u8* const pixels = LockWrite(GetRowOffset(y), GetRowOffset(count));
      // The threads share the packed band and write to different rows, so they need no lock
      // between them.
      ParallelFor(count, piece, [&](i64 first, i64 end, i32) {
        for (i64 i = first; i < end; ++i) {
          const u8* const row = packed.data() + rowSize * static_cast<u64>(i);
          u8* const to = pixels + GetRowOffset(static_cast<i32>(i));
          if (header.palette.empty()) {
            StorePSDRow(row, header.depth, isInverted, *this, plane, to);
          } else {
            // Fills three channels at once, whereas StorePSDRow fills the one channel of this
            // plane. So an indexed picture is done after one plane.
            LookUpRow(row, header.width, header.palette, to);
          }
        }
      });
      if (progress)
        progress->SetProgress((plane + static_cast<double>(y) / header.height) / planes);
    }
  }
  // Both tests may move the stream to the layers, so they come after the last plane. They also
  // need the colours as stored, so TakeFromPaper comes last.
  codec.lacksPicture = LacksPicture(stream, header);
  if (HasMergedTransparency() && IsTransparent() && IsOnPaper(stream, header)) TakeFromPaper();
  UnlockData();
}

// Calls use for each row and process colour, on several threads at once, so what use shares
// between calls must allow for that. The row is a copy that use may change; opacity is loaded once
// for a row and serves its colours.
template <class Use>
void BVPixMapPSD::VisitColors(const Use& use) const {
  const i32 mode = GetColorMode(), depth = 8 * GetDataType();
  const i32 colors = BVColors::GetChannelCount(GetColorTypeOfPSDMode(mode));
  const i64 piece = static_cast<i64>(kPieceSize / GetRowSize() + 1);
  const auto visit = [&](i64 first, i64 end, i32) {
    std::vector<u8> row(static_cast<u64>(GetWidth()) * GetDataType()), opacity = row;
    for (i32 y = static_cast<i32>(first); y < end; ++y) {
      // The channel right behind the colours is the transparency, read inverted to get opacity. So
      // this holds for pictures for which IsTransparent is true.
      LoadPSDRow(*this, y, colors, true, opacity.data());
      for (i32 channel = 0; channel < colors; ++channel) {
        LoadPSDRow(*this, y, channel, IsPSDChannelInverted(mode, channel), row.data());
        use(y, channel, row.data(), opacity.data(), GetPSDWhite(mode, channel, depth));
      }
    }
  };
  ParallelFor(GetHeight(), piece, GetWorkerCount(), visit, [](i64) { AskHost(); });
}

// Most programs store a transparent picture as it looks on white paper, others as it is: then some
// colours may be too dark for the former, or those of the only layer are the same.
bool BVPixMapPSD::IsOnPaper(BVStream* stream, const Header& header) const {
  // Set from several threads. Once a bare colour is found the answer is settled, and the other
  // rows return at once.
  std::atomic<bool> isBare = false, isChanged = false;
  VisitColors([&](i32, i32, const u8* row, const u8* opacity, u32 white) {
    if (isBare) return;
    const PSDPaper paper = JudgePSDRow(row, opacity, GetWidth(), 8 * GetDataType(), white);
    if (paper == kPSDMaybeOnPaper) isChanged = true;
    if (paper == kPSDNotOnPaper) isBare = true;
  });
  // A colour too dark for paper rules it out. If no row looks as if paper had changed it, there is
  // nothing to take away.
  if (isBare || !isChanged) return false;
  // The layer is compared when it is the only one and its count is negative, and not at 32 bits.
  // Otherwise paper is assumed.
  if (layerCount_ != -1 || header.depth > 16) return true;
  const BVErrorProbe probe;
  try {
    stream->Seek(static_cast<i64>(header.firstLayer), BVStream::kFromStart);
    return !PSDLayers::HasBareColors(stream, header.layersEnd - header.firstLayer, *this,
                                     header.mode, header.isLarge);
  } catch (const BVError& error) {
    if (error.GetCode() != BVError::FormatErr) throw;  // a damaged layer tells nothing
    return true;
  }
}

bool BVPixMapPSD::LacksPicture(BVStream* stream, const Header& header) const {
  const i32 colors = BVColors::GetChannelCount(GetColorTypeOfPSDMode(header.mode));
  // Without layers there is nothing the picture could be missing, and depths of 1 and 32 are not
  // judged.
  if (layerCount_ == 0 || header.depth < 8 || header.depth > 16) return false;
  std::vector<u8> row(static_cast<u64>(GetWidth()) * GetDataType());
  for (i32 y = 0; y < GetHeight(); ++y) {
    if (y % 64 == 0) AskHost();
    for (i32 channel = 0; channel < colors; ++channel) {
      LoadPSDRow(*this, y, channel, IsPSDChannelInverted(header.mode, channel), row.data());
      // Rows are loaded with the polarity of the file, so this looks for stored zeros. One other
      // sample ends the search, and the layers are not opened.
      if (std::any_of(row.begin(), row.end(), [](u8 sample) { return sample != 0; })) return false;
    }
  }
  const BVErrorProbe probe;
  try {
    stream->Seek(static_cast<i64>(header.firstLayer), BVStream::kFromStart);
    // The count can be negative, as IsOnPaper shows, but here the number of layers is needed. A
    // picture of zeros is missing if the layers have colours.
    return PSDLayers::HasColors(stream, header.layersEnd - header.firstLayer, std::abs(layerCount_),
                                header.mode, header.depth, header.isLarge);
  } catch (const BVError& error) {
    if (error.GetCode() != BVError::FormatErr) throw;  // a damaged layer tells nothing
    return false;
  }
}

void BVPixMapPSD::TakeFromPaper() {
  const i32 mode = GetColorMode(), depth = 8 * GetDataType();
  // Locked once for the whole picture, before the threads start. They read from the same pixels,
  // but a channel is loaded before it is stored, and the opacity channel is not written.
  u8* const pixels = LockWrite();
  VisitColors([&](i32 y, i32 channel, u8* row, const u8* opacity, u32 white) {
    TakePSDRowFromPaper(row, opacity, GetWidth(), depth, white);
    StorePSDRow(row, depth, IsPSDChannelInverted(mode, channel), *this, channel,
                pixels + GetRowOffset(y));
  });
}

bool BVPixMapPSD::IsTransparent() const {
  const i32 colors = BVColors::GetChannelCount(GetColorTypeOfPSDMode(GetColorMode()));
  // The number is compared first, so that there is a channel at index colors. Modes without
  // process colours have no transparency in this sense.
  return colors > 0 && colors < GetChannelCount() &&
         GetChannelNames().GetChannelName(colors) == kTransparencyName;
}

// What packing makes of the picture is told by some of its rows.
u64 BVPixMapPSD::EstimateSize() const {
  constexpr i32 kStep = 16;
  // WriteStream stores a transparent picture without layers twice: merged and as its own layer.
  const u64 pictures = IsTransparent() ? 2 : 1;  // with its own layer
  const u64 layers = layers_ ? layers_->GetSize() : 0, plain = GetRowOffset(GetHeight()) * pictures;
  constexpr u64 kMostGrowth = 64;  // a part of the size
  // Packing can make rows longer, so a 64th is added. If even this fits into a small file, no row
  // has to be packed for the answer.
  if (GetFlags() == kPSDPlain || plain + plain / kMostGrowth + layers <= maxSmallSize_) {
    return plain + layers;
  }
  // Rounded up, as row 0 counts too: a height of 100 gives the 7 rows 0, 16 and so on to 96. The
  // writer is told the number beforehand, so it must agree with the loop.
  const i32 rows = (GetHeight() + kStep - 1) / kStep;
  std::vector<u8> row(static_cast<u64>(GetWidth()) * GetDataType());
  ByteCounter counter;
  PSDRowWriter writer(&counter, static_cast<u64>(rows) * static_cast<u64>(GetChannelCount()),
                      row.size(), true, false);
  for (i32 y = 0; y < GetHeight(); y += kStep) {
    // The system brings the rows between into the memory as well, so they count as used.
    LockRead(GetRowOffset(y), GetRowOffset(std::min(kStep, GetHeight() - y)));
    for (i32 channel = 0; channel < GetChannelCount(); ++channel) {
      LoadPSDRow(*this, y, channel, false, row.data());
      writer.WriteRow(row.data());
    }
    AskHost();
  }
  writer.Finish();
  // Scaled from the rows tried to the full height: 70000 bytes from 7 of 100 rows make 1000000.
  // Multiplying before dividing keeps the remainder small.
  return counter.count * static_cast<u64>(GetHeight()) / static_cast<u64>(rows) * pictures + layers;
}

bool BVPixMapPSD::NeedsLargeFile() const {
  // The sides are compared first, which spares the estimate for pictures that are too long anyway.
  return std::max(GetWidth(), GetHeight()) > kMaxSide || EstimateSize() > maxSmallSize_;
}

bool BVPixMapPSD::IsNeedlesslyLarge() const {
  return isLarge_ && !NeedsLargeFile();
}

// What belongs to the picture as it is now.
Resource BVPixMapPSD::MakeResources() const {
  const i32 colors = BVColors::GetChannelCount(GetColorTypeOfPSDMode(GetColorMode()));
  const i32 extras = GetChannelCount() - colors;
  Resource resources = GetResourcesForFile(*this, extras > 0);
  if (const BVBuffer* profile = GetProfileData()) {
    // Brings back the profile that ReadResources took out, or the one set since then.
    resources.SetData(Resource::kProfile, profile->GetBytes());
  }
  resources.SetWriter(kWriterName);
  if (extras > 0) DescribeChannels(*this, colors, resources);
  return resources;
}

void BVPixMapPSD::WriteOwnLayer(BVStream* stream, bool isLarge) const {
  // The number under which a layer stores its transparency, where colours have 0, 1 and so on.
  constexpr i16 kOpacity = -1;
  const i32 mode = GetColorMode();
  const i32 colors = BVColors::GetChannelCount(GetColorTypeOfPSDMode(mode));
  const SizeField section(stream, isLarge);
  // Layers with more than 8 bits stand in a block behind those that there are not.
  const bool isBlock = GetDataType() == k16Bits;
  if (isBlock) {
    // Stays 0, which says that the usual place has no layers. The 0 in the list below is the empty
    // global mask before the block.
    const SizeField none(stream, isLarge);
    for (const u32 value : {0u, FourCC("8BIM"), FourCC("Lr16")}) {
      BVStream::WriteUInt32(stream, value);
    }
  }
  const SizeField layers(stream, isLarge);
  const u64 start = stream->Tell();
  // As a signed number this is -1: one layer, and the minus says that the first channel behind the
  // colours is the transparency of the merged picture.
  BVStream::WriteUInt16(stream, 0xFFFF);  // one, with the transparency of the picture
  // Top, left, bottom and right, so the layer covers the whole picture.
  for (const i32 side : {0, 0, GetHeight(), GetWidth()}) {
    BVStream::WriteUInt32(stream, static_cast<u32>(side));
  }
  // Colours and transparency; further channels belong to the document and not to the layer.
  BVStream::WriteUInt16(stream, static_cast<u16>(colors + 1));
  std::vector<SizeField> sizes;
  for (i32 i = 0; i <= colors; ++i) {
    BVStream::WriteUInt16(stream, static_cast<u16>(i < colors ? i : kOpacity));
    // The lengths stand before the data and are not known until the rows are packed, so the fields
    // are kept and filled in below.
    sizes.emplace_back(stream, isLarge);
  }
  BVStream::WriteBytes(stream, "8BIMnorm\xFF\0\0\0", 12);
  // Four zero bytes for the mask, four for the ranges, then the length 7 and the name. Name and
  // length make 8 bytes, a multiple of four, so nothing is added. The zero that ends the literal
  // is not written.
  constexpr char kSettings[] = "\0\0\0\0\0\0\0\0\7Picture";  // no mask, no ranges, a name
  BVStream::WriteUInt32(stream, sizeof kSettings - 1);
  BVStream::WriteBytes(stream, kSettings, sizeof kSettings - 1);
  std::vector<u8> row(static_cast<u64>(GetWidth()) * GetDataType());
  for (i32 channel = 0; channel <= colors; ++channel) {
    const u64 data = stream->Tell();
    // A layer packs its channels one by one, so each has its own writer, unlike the merged
    // picture, where one writer takes all planes.
    PSDRowWriter writer(stream, static_cast<u64>(GetHeight()), row.size(), GetFlags() != kPSDPlain,
                        isLarge);
    for (i32 y = 0; y < GetHeight(); ++y) {
      if (y % 64 == 0) AskHost();
      LoadPSDRow(*this, y, channel, IsPSDChannelInverted(mode, channel), row.data());
      writer.WriteRow(row.data());
    }
    writer.Finish();
    // The size is measured from the place of the stream, so Finish has to come before it.
    sizes[static_cast<size_t>(channel)].Set(stream->Tell() - data);
  }
  while ((stream->Tell() - start) % 4 != 0) BVStream::WriteUInt8(stream, 0);
  // Taken after the zeros, so the filling to a multiple of four counts as part of the layers.
  layers.SetToHere();
  // The empty global mask. In a block for 16 bits it was already written in front.
  if (!isBlock) BVStream::WriteUInt32(stream, 0);
  section.SetToHere();
}

void BVPixMapPSD::WriteStream(BVStream* stream, BVProgress* progress) {
  const i32 mode = GetColorMode(), channels = GetChannelCount();
  const u32 process = GetColorTypeOfPSDMode(mode);
  const u32 type = GetColorType();
  if (BVColors::GetChannelCount(process) > channels || channels > kMaxChannels ||
      (!BVColors::IsDeviceType(type) && type != kColorLab)) {
    BVRaise(BVError::WrongDataType, "BVPixMapPSD", __LINE__, "Color space not supported in PSD");
  }
  const bool needsLarge = NeedsLargeFile();
  const BVPtr<PSDLayers> layers = layers_ ? layers_->MakeFor(needsLarge) : layers_;
  // Layers that are large force a large file even if the picture alone would not need one.
  const bool isLarge = (layers && layers->IsLarge()) || needsLarge;
  isLarge_ = isLarge;
  if (std::max(GetWidth(), GetHeight()) > kMaxLargeSide) {
    BVRaise(BVError::OutOfRange, "BVPixMapPSD", __LINE__, "The image is too large for PSD");
  }
  BVStream::WriteUInt32(stream, FourCC("8BPS"));
  BVStream::WriteUInt16(stream, isLarge ? 2 : 1);
  BVStream::WriteUInt16(stream, 0);
  BVStream::WriteUInt32(stream, 0);
  BVStream::WriteUInt16(stream, static_cast<u16>(channels));
  BVStream::WriteUInt32(stream, static_cast<u32>(GetHeight()));
  BVStream::WriteUInt32(stream, static_cast<u32>(GetWidth()));
  BVStream::WriteUInt16(stream, static_cast<u16>(8 * GetDataType()));
  BVStream::WriteUInt16(stream, static_cast<u16>(mode));
  // No colour data: a picture read with a palette is written as RGB.
  BVStream::WriteUInt32(stream, 0);

  // The size stands in front of the resources, so they are first collected in memory.
  BVBuffer section;
  MakeResources().Write(&section);
  BVStream::WriteUInt32(stream, static_cast<u32>(section.GetSize()));
  BVStream::WriteBytes(stream, section.GetData(), section.GetSize());
  // Layers of other colours than the document has would make it unreadable.
  const bool hasLayers = layers && layers->GetColorMode() == mode && layers->IsLarge() == isLarge;
  if (layers && !hasLayers) codec.hasLostLayers = true;
  const i32 layerCount = hasLayers ? layers->GetCount() : 0;
  // Layers with a positive count say nothing of a merged transparency, so then the colours are
  // written as they are.
  const bool isTransparent = IsTransparent() && layerCount <= 0;
  if (isTransparent && layerCount == 0) {
    WriteOwnLayer(stream, isLarge);
  } else {
    // Without layers nothing is written behind the field, and the section has the size 0.
    const SizeField size(stream, isLarge);
    if (hasLayers) layers->Write(stream);
    size.SetToHere();
  }

  const u64 rows = static_cast<u64>(channels) * static_cast<u64>(GetHeight());
  const i32 colors = BVColors::GetChannelCount(process), depth = 8 * GetDataType();
  std::vector<u8> row(static_cast<u64>(GetWidth()) * GetDataType()), opacity = row;
  PSDRowWriter writer(stream, rows, row.size(), GetFlags() != kPSDPlain, isLarge);
  for (i32 channel = 0; channel < channels; ++channel) {
    for (i32 y = 0; y < GetHeight(); ++y) {
      LoadPSDRow(*this, y, channel, IsPSDChannelInverted(mode, channel), row.data());
      // Process colours alone are put on paper; the transparency and further channels keep their
      // values. The row is a copy, so the picture itself does not change.
      if (isTransparent && channel < colors) {
        LoadPSDRow(*this, y, colors, true, opacity.data());
        PutPSDRowOnPaper(row.data(), opacity.data(), GetWidth(), depth,
                         GetPSDWhite(mode, channel, depth));
      }
      writer.WriteRow(row.data());
      if (progress && y % 64 == 0) {
        progress->SetProgress((channel + static_cast<double>(y) / GetHeight()) / channels);
      }
    }
  }
  writer.Finish();
}

void SetResultChannels(BVPixMap& output, const BVPixMap& source, u32 colorType,
                       const BVInkColorSpace& inks, const BVICCProfile* destination) {
  // Plain types lose names that the output may still have from before.
  output.SetChannelNames(BVColors::IsNColorType(colorType) ? inks : BVInkColorSpace());
  output.codec.isRGBX = false;
  if (BVPixMapPSD* document = BVCast<BVPixMapPSD>(&output)) {
    // A document that shows its process colours as channels goes on doing so.
    const BVPixMapPSD* from = BVCast<BVPixMapPSD>(&source);
    const BVInkColorSpace sourceInks = source.GetChannelNames();
    const bool isCMYK = inks.IsCMYKBased(true), isRGB = inks.IsRGBBased(true);
    // A multichannel source with CMYK inks, converted to CMYK inks, stays multichannel in place of
    // turning into a CMYK document.
    const bool keepsMode = from && ((isCMYK && sourceInks.IsCMYKBased(false)) ||
                                    (isRGB && sourceInks.IsRGBBased(false)) ||
                                    (IsGrayBased(inks) && IsGrayBased(sourceInks)));
    document->SetColorMode(keepsMode           ? from->GetColorMode()
                           : isCMYK            ? i32{kPSDCMYK}
                           : isRGB             ? i32{kPSDRGB}
                           : IsGrayBased(inks) ? i32{kPSDGray}
                           : IsLabBased(inks)  ? i32{kPSDLab}
                                               : PSDColorModeOf(colorType));
    if (isRGB) output.codec.isRGBX = true;
  }
  if (colorType == kColorCMY) {
    SetCMYChannelResources(destination, output);
  } else if (BVColors::IsNColorType(colorType) &&
             (destination || !inks.IsEqual(source.GetChannelNames()))) {
    SetChannelResourcesFromProfile(destination, output, inks, source.GetImageResources());
  }
}

void ConvertPSLayers(BVPixMapPSD& output, const BVPixMapPSD& source, BVTrafo* trafo,
                     BVReport* report) {
  if (!source.GetLayers()) return;
  try {
    // An error in converting layers must not cost the picture: wrong colours or a bad format are
    // reported, and the document goes on without the converted layers. Other errors pass on.
    output.SetLayers(source.GetLayers()->Convert(trafo));
    const BVArray<BVString> painted = source.GetLayers()->FindPaintedLayers();
    // The report may be null; then the layers are converted all the same, without a warning.
    if (report && !painted.IsEmpty()) {
      report->AddToList("Warning",
                        "Fills, texts and effects keep their old colors until a program paints "
                        "these layers again: " +
                            BVString::Join(painted, ", "));
    }
  } catch (const BVError& error) {
    if (error.GetCode() != BVError::WrongDataType && error.GetCode() != BVError::FormatErr) throw;
    if (report)
      report->AddToList("Warning", "The layers were removed: " + BVString(error.GetMessage()));
  }
}
