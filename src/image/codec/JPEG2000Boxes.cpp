#include "image/codec/JPEG2000Boxes.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/core/Error.h"
#include "color/space/Colors.h"

namespace {

using Span = JPEG2000Span;
using Channel = JPEG2000Channel;
using Layout = JPEG2000Layout;

constexpr double kInch = 0.0254;  // in meters
constexpr u8 kSignature[] = {0, 0, 0, 12, 'j', 'P', ' ', ' ', 13, 10, 0x87, 10};
constexpr u8 kCodestream[] = {0xFF, 0x4F, 0xFF, 0x51};
constexpr u64 kProfileHead = 128;

[[noreturn]] void Fail(i32 line, const char* text) {
  BVRaise(BVError::GeneralErr, "JPEG2000", line, text);
}

template <size_t kSize>
bool BeginsWith(Span span, const u8 (&bytes)[kSize]) {
  return span.size >= kSize && std::memcmp(span.data, bytes, kSize) == 0;
}

u32 DivideUp(u64 number, u64 step) {
  return static_cast<u32>((number + step - 1) / step);
}

u32 GetDepth(u32 byte) {
  return (byte & 0x7F) + 1;  // the highest bit is a sign
}

// The sizes stand at the head of the codestream.
void ReadSizes(Layout& layout) {
  const Span stream = layout.stream;
  JPEG2000Info& info = layout.info;
  if (!BeginsWith(stream, kCodestream)) Fail(__LINE__, "Bad JPEG 2000 codestream");
  const u32 stepX = std::max(stream.U8(43), 1u), stepY = std::max(stream.U8(44), 1u);
  auto measure = [&](u64 end, u64 start, u32 step) {
    const u32 a = DivideUp(stream.U32(start), step), b = DivideUp(stream.U32(end), step);
    return b > a ? b - a : 0;
  };
  info.width = measure(8, 16, stepX);
  info.height = measure(12, 20, stepY);
  info.bitsPerComponent = layout.storedBits = GetDepth(stream.U8(42));
  layout.components = stream.U16(40);
  // Nothing but differences of colour stands further apart than the first component.
  info.isYCC = layout.components == 3 && stepX == 1 && stream.U8(46) > 1;
  auto countTiles = [&](u64 end, u64 start, u64 size) {
    const u32 a = stream.U32(start), b = stream.U32(end);
    return b > a ? u64{DivideUp(b - a, std::max(stream.U32(size), 1u))} : 0;
  };
  const u64 tiles = countTiles(8, 32, 24) * countTiles(12, 36, 28);
  if (tiles < 1 || tiles > 65535 || info.width < 1 || info.height < 1) {
    Fail(__LINE__, "Bad JPEG 2000 codestream");
  }
  layout.tiles = static_cast<u32>(tiles);
}

// A name of the space, a profile as the first part of the standard allows it, or any profile.
enum ColorMethod : u32 { kNamed = 1, kPlainProfile, kAnyProfile };

bool IsYCC(Span box) {
  if (box.U8(0) != kNamed) return false;
  const u32 name = box.U32(3);
  return name == 1 || name == 3 || name == 4 || name == 18 || name == 24;
}

bool HasProfile(Span box) {
  return (box.U8(0) == kPlainProfile || box.U8(0) == kAnyProfile) && box.size >= 3 + kProfileHead;
}

u32 ReadColorType(Span box) {
  if (IsYCC(box)) return FourCC("RGB ");  // as it is decoded
  switch (box.U8(0)) {
    case kNamed:
      switch (box.U32(3)) {
        case 12:
          return FourCC("CMYK");
        case 14:
          return FourCC("Lab ");
        case 16:
          return FourCC("RGB ");
        case 17:
          return FourCC("GRAY");
        default:
          return 0;
      }
    case kPlainProfile:
    case kAnyProfile:
      if (!HasProfile(box)) return 0;
      switch (const u32 type = box.U32(3 + 16)) {  // stands in the head of the profile
        case FourCC("RGB "):
        case FourCC("GRAY"):
        case FourCC("CMYK"):
        case FourCC("Lab "):
        case FourCC("XYZ "):
          return type;
        default:
          return 0;
      }
    default:
      return 0;
  }
}

// Dots per meter as a fraction and a power of ten, first for the height.
double ReadResolution(Span box, bool isWidth) {
  const u64 place = isWidth ? 4 : 0;
  const double divisor = box.U16(place + 2);
  const i8 exponent = static_cast<i8>(box.U8(isWidth ? 9 : 8));
  return divisor > 0 ? box.U16(place) / divisor * std::pow(10.0, exponent) * kInch : 0;
}

// Without the box all columns belong to the first component.
void ReadMap(Span box, Layout& layout) {
  if (layout.palette.size == 0) return;
  const u32 columns = layout.palette.U8(2);
  layout.channels.clear();
  for (u32 i = 0; i < (box.size ? box.size / 4 : columns); ++i) {
    Channel channel{0, static_cast<i32>(i)};
    if (box.size) channel = {box.U16(4 * i), box.U8(4 * i + 2) == 1 ? i32(box.U8(4 * i + 3)) : -1};
    if (channel.component >= layout.components || channel.column >= i32(columns)) {
      Fail(__LINE__, "Bad JPEG 2000 palette");
    }
    layout.channels.push_back(channel);
  }
}

void ReadKinds(Span box, std::vector<Channel>& channels) {
  for (u32 i = 0; i < channels.size(); ++i) channels[i].place = i;
  for (u32 i = 0, count = box.size ? box.U16(0) : 0; i < count; ++i) {
    const u32 number = box.U16(2 + 6 * i), place = box.U16(2 + 6 * i + 4);
    if (number >= channels.size()) continue;
    channels[number].kind = box.U16(2 + 6 * i + 2);
    if (place > 0 && place <= channels.size()) channels[number].place = place - 1;
  }
  std::stable_sort(channels.begin(), channels.end(), [](const Channel& a, const Channel& b) {
    return a.kind != b.kind ? a.kind < b.kind : a.place < b.place;
  });
}

void CountColors(Layout& layout) {
  JPEG2000Info& info = layout.info;
  std::vector<Channel>& channels = layout.channels;
  const auto isColor = [](const Channel& channel) { return channel.kind == Channel::kColor; };
  info.components = static_cast<u32>(std::count_if(channels.begin(), channels.end(), isColor));
  const u32 known =
      info.colorType ? static_cast<u32>(BVColors::GetChannelCount(info.colorType)) : 0;
  // Some programs do not say that one more is transparency. Beside CMYK it may be an ink.
  const bool hasOneMore = info.components == known + 1 && info.components == channels.size();
  if (hasOneMore && (known == 1 || known == 3)) {
    info.components = known;
    channels.back().kind = Channel::kOpacity;
  }
  if (info.components >= channels.size()) return;
  const u32 next = channels[info.components].kind;
  info.isPremultiplied = next == Channel::kPremultiplied;
  info.hasOpacity = info.isPremultiplied || next == Channel::kOpacity;
}

// How the components of the codestream become colours.
void ReadHeader(Span header, Layout& layout) {
  JPEG2000Info& info = layout.info;
  Span map, kinds;
  u32 type;
  bool hasColor = false, lacksProfile = false;
  for (Span box; NextJPEG2000Box(header, type, box);) {
    if (type == FourCC("colr") && (!hasColor || info.profileSize == 0)) {
      const u32 colorType = ReadColorType(box);
      if (!hasColor) {
        info.colorType = colorType;
        info.isYCC = IsYCC(box) || (info.isYCC && colorType == 0);
        lacksProfile = box.U8(0) == kPlainProfile && !HasProfile(box);
      }
      // A profile may follow a name that more programs know.
      const bool fits = !hasColor || colorType == info.colorType;
      hasColor = true;
      if (HasProfile(box) && fits) {
        info.profile = box.data + 3;
        info.profileSize = box.size - 3;
      }
    } else if (Span resolution;
               type == FourCC("res ") && (FindJPEG2000Box(box, FourCC("resc"), resolution) ||
                                          FindJPEG2000Box(box, FourCC("resd"), resolution))) {
      info.resolutionX = ReadResolution(resolution, true);
      info.resolutionY = ReadResolution(resolution, false);
    } else if (type == FourCC("pclr")) {
      layout.palette = box;
      info.hasPalette = true;
      info.bitsPerComponent = GetDepth(box.U8(3));
    } else if (type == FourCC("cmap")) {
      map = box;
    } else if (type == FourCC("cdef")) {
      kinds = box;
    }
  }
  ReadMap(map, layout);
  ReadKinds(kinds, layout.channels);
  // Such profiles are of gray and RGB alone.
  if (lacksProfile) {
    info.colorType = layout.channels.size() >= 3 ? FourCC("RGB ") : FourCC("GRAY");
  }
}

}  // namespace

u64 JPEG2000Span::GetNumber(u64 offset, u32 bytes) const {
  if (offset > size || size - offset < bytes) Fail(__LINE__, "JPEG 2000 data stop early");
  u64 number = 0;
  for (u32 i = 0; i < bytes; ++i) number = number << 8 | data[offset + i];
  return number;
}

bool NextJPEG2000Box(Span& list, u32& type, Span& content) {
  if (list.size < 8) return false;
  u64 size = list.U32(0), head = 8;
  type = list.U32(4);
  if (size == 1) {
    size = list.GetNumber(8, 8);
    head = 16;
  }
  if (size == 0 || size > list.size) size = list.size;  // the last box may leave its size open
  if (size < head) Fail(__LINE__, "Bad size of a JPEG 2000 box");
  content = {list.data + head, size - head};
  list = {list.data + size, list.size - size};
  return true;
}

bool FindJPEG2000Box(Span list, u32 wanted, Span& content) {
  u32 type;
  while (NextJPEG2000Box(list, type, content)) {
    if (type == wanted) return true;
  }
  return false;
}

Span FindJPEG2000Data(Span file, const JPEG2000Name& name) {
  if (!BeginsWith(file, kSignature)) return Span();
  u32 type;
  for (Span box; NextJPEG2000Box(file, type, box);) {
    if (type == FourCC("uuid") && BeginsWith(box, name)) {
      return {box.data + sizeof name, box.size - sizeof name};
    }
  }
  return Span();
}

JPEG2000Layout ReadJPEG2000Layout(const u8* data, u64 size) {
  Layout layout;
  const Span file{data, size};
  const bool isFile = BeginsWith(file, kSignature);
  layout.stream = file;
  if (isFile && !FindJPEG2000Box(file, FourCC("jp2c"), layout.stream)) {
    Fail(__LINE__, "No JPEG 2000 codestream");
  }
  ReadSizes(layout);
  for (u32 i = 0; i < layout.components; ++i) layout.channels.push_back({i});
  Span header;
  if (isFile && FindJPEG2000Box(file, FourCC("jp2h"), header)) {
    ReadHeader(header, layout);
  } else {
    // Four may be anything. Most programs that write no file around them have inks.
    layout.info.colorType = layout.components == 4   ? FourCC("CMYK")
                            : layout.components >= 3 ? FourCC("RGB ")
                                                     : FourCC("GRAY");
  }
  CountColors(layout);
  return layout;
}

std::vector<std::vector<u16>> ReadJPEG2000Palette(Span box) {
  const u32 entries = box.U16(0), columns = box.U8(2);
  if (entries < 1 || columns < 1) Fail(__LINE__, "An empty JPEG 2000 palette");
  std::vector<std::vector<u32>> colors(columns);
  u64 place = u64{3} + columns;
  for (u32 i = 0; i < entries; ++i) {
    for (u32 j = 0; j < columns; ++j) {
      const u32 bytes = (GetDepth(box.U8(3 + j)) + 7) / 8;
      if (bytes > 2) Fail(__LINE__, "A JPEG 2000 palette with too large colors");
      colors[j].push_back(static_cast<u32>(box.GetNumber(place, bytes)));
      place += bytes;
    }
  }
  std::vector<std::vector<u16>> palette(columns);
  for (u32 j = 0; j < columns; ++j) {
    const u32 depth = GetDepth(box.U8(3 + j));
    u32 highest = (1u << depth) - 1;
    // Some programs give the depth of the positions in place of that of the colours.
    if (*std::max_element(colors[j].begin(), colors[j].end()) > highest) {
      highest = depth > 8 ? 65535 : 255;
    }
    for (const u32 color : colors[j]) {
      palette[j].push_back(static_cast<u16>((color * u64{65535} + highest / 2) / highest));
    }
  }
  return palette;
}
