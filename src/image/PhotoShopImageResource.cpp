/*
 * Keeps the resources of a picture as a list of blocks, each with a signature, a number, a name
 * and raw bytes. Read and Write move the whole list and leave the contents alone; the getters and
 * setters decode or encode single blocks through GetData and SetData, so unknown blocks pass
 * through as they came. Names and display records exist in an old and a new form, which are
 * written together and read with the new one preferred. Turn and Scale rewrite the places inside
 * paths, slices and guides, which have to follow the pixels.
 */
#include "image/PhotoShopImageResource.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/core/Atomic.h"
#include "base/io/Stream.h"
#include "math/linear/Numeric.h"

namespace {

constexpr bool IsSignature(u32 code) {
  return code == FourCC("8BIM") || code == FourCC("MeSa") || code == FourCC("AgHg") ||
         code == FourCC("PHUT") || code == FourCC("DCSR");
}

// Limits the list for files that hold a great many tiny blocks.
constexpr i32 kMaxBlocks = 10000;
// Files of one age have records with a byte at the end that fills them up.
constexpr i32 kOldInfoSize = 14, kNewInfoSize = 13;
// Lab values for colours that an ink maker's book names, by the numbers of their channels.
constexpr u16 kBookColors = 1067;
// Four bytes for the number of a channel, then a colour of ten: its space and four values of two
// bytes each.
constexpr i32 kBookColorSize = 14;
constexpr i64 kGuideUnit = 32;  // parts of a pixel
constexpr u16 kSlices = 1050;

// Reads ten bytes without a check, so callers make sure that a whole record is there.
PhotoShopColor ReadColor(const u8* bytes) {
  PhotoShopColor color;
  color.space = ReadU16(bytes);
  for (i32 i = 0; i < 4; ++i) color.values[i] = ReadU16(bytes + 2 + 2 * i);
  return color;
}

PhotoShopDisplayInfo ReadInfo(const u8* bytes) {
  PhotoShopDisplayInfo info;
  info.color = ReadColor(bytes);
  info.opacity = ReadU16(bytes + 10);
  info.kind = bytes[12];
  return info;
}

// Writes 13 bytes, the new form; for the old one the caller adds the byte that fills it up.
void WriteInfo(BVStream* stream, const PhotoShopDisplayInfo& info) {
  BVStream::WriteUInt16(stream, info.color.space);
  for (const u16 value : info.color.values) BVStream::WriteUInt16(stream, value);
  BVStream::WriteUInt16(stream, info.opacity);
  BVStream::WriteUInt8(stream, info.kind);
}

// Knots of paths, each with the two points that bend the line there. These count from the top left
// of the picture, whose sides are 1: down, and then to the right.
void TurnPath(const PictureTurn& turn, BVArray<u8>& path) {
  // Two bytes for the kind, then three points of two 4-byte numbers: 2 + 3 * 8 = 26.
  constexpr i32 kRecord = 26, kPoint = 8;
  // The length of a side, 1.0 with 24 bits behind the point.
  constexpr i64 kSide = 1 << 24;
  for (i32 place = 0; place + kRecord <= path.GetCount(); place += kRecord) {
    u8* const record = path.GetBuffer() + place;
    const u16 kind = ReadU16(record);
    // Records of other kinds hold no such points and stay as they are.
    const bool isKnot = kind == 1 || kind == 2 || kind == 4 || kind == 5;
    for (u8* point = record + 2; isKnot && point < record + kRecord; point += kPoint) {
      // Signed, since points may lie outside the picture, and widened so that the subtraction
      // below can't overflow.
      i64 down = static_cast<i32>(ReadU32(point)), right = static_cast<i32>(ReadU32(point + 4));
      // A point a quarter of the way down, 0x400000, comes to lie at 0xC00000, three quarters.
      if (turn.fromBottom) down = kSide - down;
      if (turn.fromRight) right = kSide - right;
      // Swapped last, because both flags for mirroring speak of the sides before the picture is
      // laid down.
      if (turn.isLying) std::swap(down, right);
      WriteU32(point, static_cast<u32>(down));
      WriteU32(point + 4, static_cast<u32>(right));
    }
  }
}

// Behind a head, each has its place in parts of a pixel and whether it lies.
template <class Move>
BVArray<u8> MoveGuides(BVArray<u8> guides, Move move) {
  // A guide is a place of four bytes and one byte for its direction; an incomplete one at the end
  // is left alone.
  constexpr i32 kHead = 16, kGuide = 5;
  for (i32 place = kHead; place + kGuide <= guides.GetCount(); place += kGuide) {
    u8* const guide = guides.GetBuffer() + place;
    i64 position = static_cast<i32>(ReadU32(guide));
    bool isLying = guide[4] != 0;
    move(position, isLying);
    WriteU32(guide, static_cast<u32>(position));
    guide[4] = isLying;
  }
  return guides;
}

struct PixelBox {
  i64 left, top, right, bottom;
};

// Areas of a page for the web. They stand in a list, and for newer programs in objects whose
// members follow one another; most files have both.
template <class Move>
BVArray<u8> MoveSlices(BVArray<u8> slices, Move move) {
  constexpr i64 kMember = 16;
  u8* const bytes = slices.GetBuffer();
  const i64 size = slices.GetCount();
  // Gives 0 behind the end, so a damaged block yields empty texts and no further entries instead
  // of a read out of bounds.
  const auto getNumber = [&](i64 place) { return place + 4 <= size ? ReadU32(bytes + place) : 0; };
  // A text is a count of 16-bit units and then the units: three letters take 4 + 2 * 3 = 10 bytes.
  // The result may lie far behind the end, which 64 bits can hold.
  const auto skipTexts = [&](i64 place, i32 count) {
    for (; count > 0; --count) place += 4 + i64{2} * getNumber(place);
    return place;
  };
  const auto moveBox = [&](i64 left, i64 top, i64 right, i64 bottom) {
    // Right and bottom lie behind left and top in each call below, so checking these two covers
    // all four.
    if (std::max(right, bottom) + 4 > size) return;
    const auto get = [&](i64 place) { return static_cast<i32>(getNumber(place)); };
    PixelBox box = {get(left), get(top), get(right), get(bottom)};
    move(box);
    for (const auto& [place, value] :
         {std::pair{left, box.left}, {top, box.top}, {right, box.right}, {bottom, box.bottom}}) {
      WriteU32(bytes + place, static_cast<u32>(value));
    }
  };

  i64 place = 0;
  // Only version 6 begins with the list; for others the search for objects starts at 0.
  if (getNumber(place) == 6) {
    moveBox(8, 4, 16, 12);  // the whole picture
    place = skipTexts(20, 1);
    u32 count = getNumber(place);
    for (place += 4; count > 0 && place < size; --count) {
      // An entry starts with three numbers; when the third is 1, a fourth follows, so its name
      // begins at 16 instead of 12. The 4 added behind the name skip one more number, and then
      // comes the box.
      const bool hasLayer = getNumber(place + 8) == 1;
      place = skipTexts(place + (hasLayer ? 16 : 12), 1) + 4;
      moveBox(place, place + 4, place + 8, place + 12);
      // Behind the 16 bytes of the box come four texts, a single byte, another text, and 12 bytes
      // to the next entry.
      place = skipTexts(skipTexts(place + 16, 4) + 1, 1) + 12;
    }
  }
  // Compares the four letters of a key and the four of its type in one go.
  const auto isMember = [&](i64 start, const char* name) {
    return std::equal(name, name + 8, bytes + start);
  };
  // A member takes 8 bytes of names, 4 of value and 4 that lead to the next key. The last one
  // needs no such lead, hence size + 4: four members end after 60 bytes, not 64.
  for (; place + 4 * kMember <= size + 4; ++place) {
    if (isMember(place, "Top long") && isMember(place + kMember, "Leftlong") &&
        isMember(place + 2 * kMember, "Btomlong") && isMember(place + 3 * kMember, "Rghtlong")) {
      // The members come as top, left, bottom, right, each with its value 8 bytes in, so left is
      // at 16 + 8.
      moveBox(place + kMember + 8, place + 8, place + 3 * kMember + 8, place + 2 * kMember + 8);
    }
  }
  return slices;
}

void FindBookColors(BVArray<PhotoShopDisplayInfo>& infos, const BVArray<u8>& numbers,
                    const BVArray<u8>& colors) {
  // The numbers stand in the order of the records, four bytes for each channel.
  for (i32 i = 0; i < infos.GetCount() && 4 * i + 4 <= numbers.GetCount(); ++i) {
    // A record whose colour can be understood keeps it; the book only helps out for the others.
    if (infos.GetAt(i).GetColor().GetDim()) continue;
    for (i32 place = 4; place + kBookColorSize <= colors.GetCount(); place += kBookColorSize) {
      const u8* const entry = colors.GetData() + place;
      if (std::equal(entry, entry + 4, numbers.GetData() + 4 * i)) {
        infos[i].color = ReadColor(entry + 4);
      }
    }
  }
}

}  // namespace

// Stops at the first block that is damaged or has an unknown signature, and keeps those before it.
// What the list held earlier is gone in any case.
void BVPhotoShopImageResource::Read(BVStream* stream, u64 size) {
  blocks_.RemoveAll();
  // The smallest block has 12 bytes: signature 4, number 2, empty name with its filler 2, size 4.
  while (size >= 12 && blocks_.GetCount() < kMaxBlocks) {
    Block block;
    block.signature = BVStream::ReadUInt32(stream, false);
    if (!IsSignature(block.signature)) return;
    block.id = BVStream::ReadUInt16(stream, false);
    block.name = BVStream::ReadPascalString(stream, false);
    // Counts the byte for the length too. Name and length together fill an even number of bytes:
    // "ab" takes 3 and a filler, "abc" takes 4 and none.
    const u32 nameSize = static_cast<u32>(block.name.GetLength()) + 1;
    if (nameSize % 2) BVStream::ReadUInt8(stream, false);
    const u64 head = 10 + nameSize + nameSize % 2;
    // Checked before the subtraction, as size has no sign and would wrap round to a huge number.
    if (size < head) return;
    const u32 dataSize = BVStream::ReadUInt32(stream, false);
    size -= head;
    // Has to come before SetSize, or a false size would ask for that much memory.
    if (dataSize > size || dataSize > INT32_MAX) return;
    block.data.SetSize(static_cast<i32>(dataSize));
    if (dataSize > 0 &&
        BVStream::ReadBytes(stream, dataSize, block.data.GetBuffer(), false) != dataSize) {
      return;
    }
    size -= dataSize;
    // Data of odd size has a filler that the size doesn't count; it may be missing behind the last
    // block.
    if (dataSize % 2 && size > 0) {
      BVStream::ReadUInt8(stream, false);
      --size;
    }
    blocks_.Add(block);
  }
}

void BVPhotoShopImageResource::Write(BVStream* stream) const {
  for (const Block& block : blocks_) {
    BVStream::WriteUInt32(stream, block.signature);
    BVStream::WriteUInt16(stream, block.id);
    BVStream::WritePascalString(stream, block.name);
    // The length byte makes an even name odd, so that one needs the filler. Names count as 255 at
    // most, which is how many a length byte can tell.
    if (std::min(block.name.GetLength(), 255) % 2 == 0) BVStream::WriteUInt8(stream, 0);
    const i32 size = block.data.GetCount();
    BVStream::WriteUInt32(stream, static_cast<u32>(size));
    BVStream::WriteBytes(stream, block.data.GetData(), static_cast<u64>(size));
    if (size % 2) BVStream::WriteUInt8(stream, 0);
  }
}

// The first block with a number stands for all: GetData and SetData use that one, while Remove
// deletes every one.
i32 BVPhotoShopImageResource::Find(u16 id) const {
  for (i32 i = 0; i < blocks_.GetCount(); ++i) {
    if (blocks_.GetAt(i).id == id) return i;
  }
  return -1;
}

BVArray<u8> BVPhotoShopImageResource::GetData(u16 id) const {
  const i32 index = Find(id);
  // A block that is missing and one without data look the same here; Has tells them apart.
  return index < 0 ? BVArray<u8>() : blocks_.GetAt(index).data;
}

void BVPhotoShopImageResource::SetData(u16 id, const BVArray<u8>& data) {
  const i32 index = Find(id);
  if (index >= 0) {
    // Signature and name of the block stay as they were.
    blocks_[index].data = data;
  } else {
    blocks_.Add({FourCC("8BIM"), id, BVString(), data});
  }
}

void BVPhotoShopImageResource::Remove(u16 id) {
  // Searches anew after each removal, since the places of later blocks have moved.
  for (i32 index = Find(id); index >= 0; index = Find(id)) blocks_.RemoveAt(index);
}

BVArray<BVString> BVPhotoShopImageResource::GetChannelNames() const {
  BVArray<BVString> names;
  const bool isUnicode = Has(kUnicodeChannelNames);
  const BVArray<u8> data = GetData(isUnicode ? kUnicodeChannelNames : kChannelNames);
  BVBuffer stream(data.GetData(), static_cast<u64>(data.GetCount()));
  while (stream.GetRemaining() > 0) {
    if (isUnicode) {
      const u64 start = stream.Tell();
      const u64 units = BVStream::ReadUInt32(&stream, false);
      // The count is looked at first, in 64 bits so that doubling it can't overflow; then the
      // stream goes back, because the reader wants to read the count itself.
      if (units * 2 > stream.GetRemaining()) break;
      stream.Seek(static_cast<i64>(start), BVStream::kFromStart);
      names.Add(BVStream::ReadUnicodeString(&stream, kBigEndian, false));
    } else {
      names.Add(BVStream::ReadPascalString(&stream, false).MacRomanToUTF8());
    }
  }
  return names;
}

// A version, whether there is a merged picture, the names of writer and reader, and a version.
BVString BVPhotoShopImageResource::GetWriter() const {
  const BVArray<u8> data = GetData(kVersionInfo);
  // Four bytes of version, one flag and the four of the first count make 9.
  if (data.GetCount() < 9) return BVString();
  BVBuffer stream(data.GetData() + 5, static_cast<u64>(data.GetCount() - 5));
  if (u64{2} * ReadU32(data.GetData() + 5) > stream.GetSize() - 4) return BVString();
  return BVStream::ReadUnicodeString(&stream, kBigEndian, false);
}

void BVPhotoShopImageResource::SetWriter(const BVString& name) {
  BVBuffer data;
  BVStream::WriteUInt32(&data, 1);
  BVStream::WriteUInt8(&data, 1);
  // The same name serves as writer and as reader.
  for (i32 i = 0; i < 2; ++i) BVStream::WriteUnicodeString(&data, name, true, kBigEndian);
  BVStream::WriteUInt32(&data, 1);
  SetData(kVersionInfo, data.GetBytes());
}

void BVPhotoShopImageResource::SetChannelNames(const BVArray<BVString>& names) {
  BVBuffer old, unicode;
  for (const BVString& name : names) {
    BVStream::WritePascalString(&old, name.UTF8ToMacRoman());
    BVStream::WriteUnicodeString(&unicode, name, true, kBigEndian);
  }
  SetData(kChannelNames, old.GetBytes());
  SetData(kUnicodeChannelNames, unicode.GetBytes());
  Remove(kChannelIDs);  // they belonged to the old channels
  Remove(kBookColors);
}

BVArray<PhotoShopDisplayInfo> BVPhotoShopImageResource::GetDisplayInfo() const {
  BVArray<PhotoShopDisplayInfo> infos;
  BVArray<u8> data = GetData(kNewDisplayInfo);
  i32 size = kNewInfoSize, place = 4;  // behind a version
  // The length tells the form. 30 bytes are a version and two new records, 4 + 2 * 13. 28 bytes
  // don't fit that and are read as two old ones of 14, even in the block for new records.
  if ((data.GetCount() - place) % size != 0 || data.IsEmpty()) {
    if (data.IsEmpty()) data = GetData(kDisplayInfo);
    size = kOldInfoSize;
    // Some old lists have a version in front too: 32 bytes are 4 + 2 * 14, so reading starts at 4.
    place = data.GetCount() % size == 4 ? 4 : 0;
  }
  for (; data.GetCount() - place >= size; place += size) {
    infos.Add(ReadInfo(data.GetData() + place));
  }
  FindBookColors(infos, GetData(kChannelIDs), GetData(kBookColors));
  return infos;
}

void BVPhotoShopImageResource::SetDisplayInfo(const BVArray<PhotoShopDisplayInfo>& infos) {
  BVBuffer old, current;
  // Only the new form begins with a version.
  BVStream::WriteUInt32(&current, 1);
  for (const PhotoShopDisplayInfo& info : infos) {
    WriteInfo(&current, info);
    WriteInfo(&old, info);
    BVStream::WriteUInt8(&old, 0);
  }
  SetData(kDisplayInfo, old.GetBytes());
  SetData(kNewDisplayInfo, current.GetBytes());
}

// Two 16.16 numbers, each followed by the units that people see it and the size in.
bool BVPhotoShopImageResource::GetResolution(double& x, double& y) const {
  const BVArray<u8> data = GetData(kResolution);
  if (data.GetCount() < 16) return false;
  const u8* bytes = data.GetData();
  const u32 across = ReadU32(bytes), down = ReadU32(bytes + 8);
  if (std::min(across, down) <= 1) return false;  // as ImageMagick writes what it does not know
  x = across / 65536.0;
  y = down / 65536.0;
  return true;
}

void BVPhotoShopImageResource::SetResolution(double x, double y) {
  BVArray<u8> data = GetData(kResolution);
  // A block that exists keeps its units, as only the two numbers are replaced; a new one gets 1
  // for each unit.
  if (data.GetCount() < 16) data = {0, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0, 1, 0, 1};
  u8* bytes = data.GetBuffer();
  for (i32 i = 0; i < 2; ++i) {
    // The limit keeps the number within 31 bits, and 0.5 rounds it: 72 becomes 72 * 65536, stored
    // as the bytes 0, 72, 0, 0.
    const double value = std::clamp(i ? y : x, 0.0, 32767.0) * 65536 + 0.5;
    const u32 number = static_cast<u32>(value);
    for (i32 j = 0; j < 4; ++j) bytes[8 * i + j] = static_cast<u8>(number >> (24 - 8 * j));
  }
  SetData(kResolution, data);
}

// Width and height are those before the turn: all mirroring is done with them before the axes are
// swapped.
void BVPhotoShopImageResource::Turn(const PictureTurn& turn, i32 width, i32 height) {
  for (i32 i = 0; i < blocks_.GetCount(); ++i) {
    const u16 id = blocks_[i].id;
    const bool isPath = id == kWorkPath || (id >= kFirstPath && id <= kLastPath);
    if (isPath) TurnPath(turn, blocks_[i].data);
  }
  if (Has(kSlices)) {
    SetData(kSlices, MoveSlices(GetData(kSlices), [&](PixelBox& box) {
              // Left and right change roles, so that left stays the smaller: in a width of 100, 10
              // to 30 becomes 70 to 90.
              if (turn.fromRight) box = {width - box.right, box.top, width - box.left, box.bottom};
              if (turn.fromBottom) {
                box = {box.left, height - box.bottom, box.right, height - box.top};
              }
              if (turn.isLying) box = {box.top, box.left, box.bottom, box.right};
            }));
  }
  if (!Has(kGuides)) return;
  SetData(kGuides, MoveGuides(GetData(kGuides), [&](i64& position, bool& isLying) {
            // A lying guide is placed by its distance from the top, so only turning from the
            // bottom mirrors it; a standing one goes by the width.
            const bool isMirrored = isLying ? turn.fromBottom : turn.fromRight;
            // At a width of 100 the far side is at 3200, so a guide at 320, ten pixels in, moves
            // to 2880.
            if (isMirrored) position = kGuideUnit * (isLying ? height : width) - position;
            isLying = isLying != turn.isLying;
          }));
}

// Paths need nothing here, as their points are fractions of the sides. Slices and guides are
// rounded to their own units, whole pixels and parts of 32.
void BVPhotoShopImageResource::Scale(double x, double y) {
  const auto scale = [](i64 position, double factor) {
    return std::llround(static_cast<double>(position) * factor);
  };
  if (Has(kSlices)) {
    SetData(
        kSlices, MoveSlices(GetData(kSlices), [&](PixelBox& box) {
          box = {scale(box.left, x), scale(box.top, y), scale(box.right, x), scale(box.bottom, y)};
        }));
  }
  if (!Has(kGuides)) return;
  SetData(kGuides, MoveGuides(GetData(kGuides), [&](i64& position, bool isLying) {
            position = scale(position, isLying ? y : x);
          }));
}
