/*
 * Copies an image file and puts in, replaces or takes out its ICC profile, without decoding pixels
 * here. CopyWithProfile chooses the way by the detected kind: JPEG goes through its list of
 * markers, JPEG 2000 through memory, and a Photoshop file gets a rebuilt block of resources
 * between parts that are copied as they are. A TIFF file is first copied whole and then patched in
 * the target, while all reading is done from the unchanged source. The target is completed only on
 * success; otherwise the result stays not done, or the error goes on to the caller.
 */
#include "image/codec/ProfileExchange.h"

#include <algorithm>
#include <unordered_set>

#include "base/core/AskHost.h"
#include "base/core/Error.h"
#include "base/io/NewFile.h"
#include "base/io/ReadAll.h"
#include "image/codec/JPEG2000.h"
#include "image/codec/JpegMarkers.h"
#include "image/codec/Limits.h"

namespace {

// The step for copying, and also the reserve that TiffExchange::Run keeps below the 4 GiB limit.
constexpr u64 kChunk = 1 << 20;

// CopyWithProfile catches this error and turns it into a result that is not done.
[[noreturn]] void RaiseFormat(i32 line) {
  BVRaise(BVError::FormatErr, "ProfileExchange", line);
}

void CopyBytes(BVStream& from, BVStream& to, u64 count) {
  if (count > 0) BVStream::Copy(&from, &to, static_cast<i64>(count), kChunk);
}

// Puts the stream back to where it was, so it can be called in the middle of reading.
u64 GetLength(BVStream& stream) {
  const u64 here = stream.Tell();
  stream.Seek(0, BVStream::kFromEnd);
  const u64 length = stream.Tell();
  stream.Seek(static_cast<i64>(here), BVStream::kFromStart);
  return length;
}

// Begins where `from` stands, not at its start. The host is asked before each MiB, and the last
// step is cut to what is left.
void CopyRest(BVStream& from, BVStream& to) {
  const u64 length = GetLength(from);
  for (u64 place = from.Tell(); place < length; place += kChunk) {
    AskHost(static_cast<double>(place) / static_cast<double>(length));
    CopyBytes(from, to, std::min(length - place, kChunk));
  }
}

void ExchangeInJpeg(const BVFileSpec& from, BVStream& to, const BVBuffer& profile) {
  // Old profile markers go in any case, so an empty profile leaves the file without one.
  JpegMarkers markers = ReadJpegMarkers(from);
  RemoveICCProfileMarkers(markers);
  if (profile.GetSize() > 0) {
    AddICCProfileMarkers(markers, profile.GetData(), profile.GetSize());
  }
  WriteJpegMarkers(markers, &to);
}

// ---- Photoshop: a header, the colours of a palette, then the resources with the profile ----

constexpr u64 kPSDHeader = 26;
constexpr u16 kPSDProfile = 1039;

// The number of a resource and the place of the next one; false behind the last.
bool NextResource(const BVArray<u8>& data, u64 place, u16& id, u64& next) {
  const u8* const bytes = data.GetData() + place;
  const u64 left = static_cast<u64>(data.GetCount()) - place;
  // The least a resource can have: four bytes of signature, two of number, two for an empty name
  // and four for the length.
  if (left < 12) return false;
  id = ReadU16(bytes + 4);
  // The name has a length byte and is filled up to an even size: 0 letters take 2 bytes, 3 take 4,
  // and 4 take 6.
  const u64 head = 6 + (u64{bytes[6]} + 2) / 2 * 2;
  if (left < head + 4) return false;
  const u64 content = ReadU32(bytes + head);
  // Compared by subtraction, which the checks above keep from going below zero.
  if (content > left - head - 4) return false;
  // Content of 5 bytes takes 6. The last resource may lack its filling byte, hence the limit to
  // what is left.
  next = place + std::min(head + 4 + (content + 1) / 2 * 2, left);
  return true;
}

void ExchangeInPSD(BVStream& from, BVStream& to, const BVBuffer& profile) {
  CopyBytes(from, to, kPSDHeader);
  const u32 colors = BVStream::ReadUInt32(&from);
  BVStream::WriteUInt32(&to, colors);
  CopyBytes(from, to, colors);
  const u32 size = BVStream::ReadUInt32(&from);
  // Checked before memory is taken: the size must fit the signed count of the array and the rest
  // of the file.
  if (size > INT32_MAX || size > GetLength(from) - from.Tell()) RaiseFormat(__LINE__);
  BVArray<u8> data(static_cast<i32>(size));
  if (size > 0) BVStream::ReadBytes(&from, size, data.GetBuffer(), true);

  BVBuffer resources;
  u64 place = 0, next = 0;
  // Copies all resources but the profile. `place` ends at the first one that cannot be parsed, or
  // at the end of the data.
  for (u16 id; NextResource(data, place, id, next); place = next) {
    if (id != kPSDProfile) resources.Write(data.GetData() + place, next - place);
  }
  if (profile.GetSize() > 0) {
    // The last resource that was kept may have come without its filling byte, and the new one must
    // begin at an even place.
    if (resources.GetSize() % 2) BVStream::WriteUInt8(&resources, 0);
    BVStream::WriteUInt32(&resources, FourCC("8BIM"));
    BVStream::WriteUInt16(&resources, kPSDProfile);
    BVStream::WriteUInt16(&resources, 0);  // without a name
    BVStream::WriteUInt32(&resources, static_cast<u32>(profile.GetSize()));
    resources.Write(profile.GetData(), profile.GetSize());
    if (profile.GetSize() % 2) BVStream::WriteUInt8(&resources, 0);
  }
  // What could not be parsed is kept, behind the new profile.
  if (place < size) resources.Write(data.GetData() + place, size - place);
  // The length stands before the resources, which is why they are collected in memory first.
  BVStream::WriteUInt32(&to, static_cast<u32>(resources.GetSize()));
  BVStream::WriteBytes(&to, resources.GetData(), resources.GetSize());
  CopyRest(from, to);
}

// ---- TIFF: each page has a directory, which tells where its profile is ----

constexpr u16 kTiffKind = 254, kTiffColors = 262, kTiffBelow = 330, kTiffProfile = 34675,
              kTiffBytes = 7;

bool AreEqual(const BVArray<u8>& a, const BVArray<u8>& b) {
  return a.GetCount() == b.GetCount() && std::equal(a.begin(), a.end(), b.begin());
}

// The new profile stands at the end of the file. A directory that had none is written anew there.
// Without one all stays as it is.
class TiffExchange {
 public:
  // Without a profile (null) the file is only copied and its differing pages are counted; an empty
  // profile means that the present one is taken out. It is lent and must outlive this object.
  TiffExchange(BVStream& from, BVStream& to, const BVBuffer* profile)
      : from_(from), to_(to), profile_(profile) {}

  // False when the file becomes too long for its numbers, or begins with a small copy of the
  // picture that stands elsewhere.
  bool Run(i32& otherPages);

 private:
  struct Page {
    u64 place = 0;  // of the directory
    // The raw entries in the byte order of the file, without the count before them and the number
    // behind them.
    BVArray<u8> entries;
    u64 next = 0;
    // Of the entry for the profile, or where it belongs.
    i32 entry = 0;
    bool hasProfile = false;
    u64 colors = 0;
    bool isSmall = false, hasOthersBelow = false;
    // Stays empty if the page has none, or if its data do not lie within the file.
    BVArray<u8> profile;
  };

  u64 Read(u64 place, u64 size);
  u64 Get(const u8* bytes, u64 size) const;
  void Put(u8* bytes, u64 size, u64 value) const;
  void Write(u64 place, const u8* bytes, u64 size);
  Page ReadPage(u64 place);
  void ExchangeIn(const Page& page, u64& pointer);
  void TakeOutOf(const Page& page, u64& pointer);
  void FillEntry(u8* entry) const;
  void Align();

  BVStream& from_;
  BVStream& to_;
  const BVBuffer* const profile_;
  i32 order_ = kLittleEndian;
  // The sizes of a place in the file, of an entry and of the count that a directory begins with.
  u64 room_ = 4, entrySize_ = 12, countSize_ = 2;  // BigTIFF has others
  // `length_` belongs to the source and stays fixed once set; `end_` is the end of the target, and
  // grows with what Write appends.
  u64 length_ = 0, profilePlace_ = 0, end_ = 0;
};

// Takes the highest byte first in either order: 01 00 is 1 in a little-endian file and 256 in a
// big-endian one. At most 8 bytes fit the result.
u64 TiffExchange::Get(const u8* bytes, u64 size) const {
  u64 value = 0;
  for (u64 i = 0; i < size; ++i) {
    value = value << 8 | bytes[order_ == kBigEndian ? i : size - 1 - i];
  }
  return value;
}

void TiffExchange::Put(u8* bytes, u64 size, u64 value) const {
  for (u64 i = 0; i < size; ++i, value >>= 8) {
    bytes[order_ == kBigEndian ? size - 1 - i : i] = static_cast<u8>(value);
  }
}

// Takes at most 8 bytes and leaves the source right behind them, from where ReadPage reads the
// entries on.
u64 TiffExchange::Read(u64 place, u64 size) {
  u8 bytes[8];
  from_.Seek(static_cast<i64>(place), BVStream::kFromStart);
  BVStream::ReadBytes(&from_, size, bytes, true);
  return Get(bytes, size);
}

void TiffExchange::Write(u64 place, const u8* bytes, u64 size) {
  to_.Seek(static_cast<i64>(place), BVStream::kFromStart);
  BVStream::WriteBytes(&to_, bytes, size);
  // Patches within the file leave the end where it is; only appended bytes move it.
  end_ = std::max(end_, place + size);
}

// An end of 1001 gets 7 zeros and becomes 1008. Classic TIFF wants directories at even places and
// BigTIFF at multiples of 8, so this suits both.
void TiffExchange::Align() {
  const u8 zeros[8] = {};
  if (end_ % 8) Write(end_, zeros, 8 - end_ % 8);
}

TiffExchange::Page TiffExchange::ReadPage(u64 place) {
  Page page;
  page.place = place;
  const u64 count = Read(place, countSize_);
  // The division keeps a huge 64-bit count from overflowing in a product. The limit of 65535
  // entries keeps their size, at most 20 bytes each, within the signed count of the array.
  if (place > length_ || count > (length_ - place) / entrySize_ || count > UINT16_MAX) {
    RaiseFormat(__LINE__);
  }
  page.entries.SetSize(static_cast<i32>(count * entrySize_));
  if (count > 0) {
    BVStream::ReadBytes(&from_, count * entrySize_, page.entries.GetBuffer(), true);
  }
  page.next = Read(place + countSize_ + count * entrySize_, room_);
  for (u64 i = 0; i < count; ++i) {
    const u8* const entry = page.entries.GetData() + i * entrySize_;
    const u64 tag = Get(entry, 2);
    // Entries are sorted by tag, so this ends as the index where the profile belongs: behind 254,
    // 262 and 33432, but before 34853, it is 3.
    if (tag < kTiffProfile) page.entry = static_cast<i32>(i + 1);
    // A short value stands at the start of the value field, in either byte order: 8 bytes into a
    // classic entry, 12 into one of BigTIFF.
    if (tag == kTiffColors) page.colors = Get(entry + 4 + room_, 2);
    // Bit 0 marks a smaller copy and bit 2 a mask. Bit 1, one page of several, does not count.
    if (tag == kTiffKind) page.isSmall = Get(entry + 4 + room_, 4) & 5;  // or a mask
    if (tag == kTiffBelow) page.hasOthersBelow = true;
    if (tag != kTiffProfile) continue;
    page.entry = static_cast<i32>(i);
    page.hasProfile = true;
    const u64 size = Get(entry + 4, room_), data = Get(entry + 4 + room_, room_);
    // Up to `room_` bytes would stand in the entry itself, and then the field is no place. The
    // others must lie within the file before memory is taken for them.
    if (size <= room_ || data > length_ || size > length_ - data || size > INT32_MAX) continue;
    page.profile.SetSize(static_cast<i32>(size));
    from_.Seek(static_cast<i64>(data), BVStream::kFromStart);
    BVStream::ReadBytes(&from_, size, page.profile.GetBuffer(), true);
  }
  return page;
}

// Needs `profilePlace_`, so Run writes the profile before any page is changed. The two short
// fields and the two of `room_` bytes fill the entry exactly.
void TiffExchange::FillEntry(u8* entry) const {
  Put(entry, 2, kTiffProfile);
  Put(entry + 2, 2, kTiffBytes);
  Put(entry + 4, room_, profile_->GetSize());
  Put(entry + 4 + room_, room_, profilePlace_);
}

// `pointer` is the place of the number that leads to the page, and then of the one to the next.
void TiffExchange::ExchangeIn(const Page& page, u64& pointer) {
  const u64 entry = static_cast<u64>(page.entry) * entrySize_;
  const u64 size = static_cast<u64>(page.entries.GetCount());
  const u64 oldPointer = page.place + countSize_ + size;
  // Nothing to change here, but the pointer has to move on, since the next page may need it.
  if (!profile_ || (profile_->GetSize() == 0 && !page.hasProfile)) {
    return void(pointer = oldPointer);
  }
  if (profile_->GetSize() == 0) return TakeOutOf(page, pointer);
  u8 fresh[20];
  FillEntry(fresh);
  // An entry that exists is overwritten where it stands. The bytes of the old profile stay in the
  // file, with this entry no longer leading to them.
  if (page.hasProfile) {
    Write(page.place + countSize_ + entry, fresh, entrySize_);
    return void(pointer = oldPointer);
  }
  // One more entry does not fit at the old place, so the directory is written again at the end.
  // Its entries can be copied as they are, since the places in them count from the start of the
  // file.
  Align();
  const u64 place = end_;
  u8 number[8];
  Put(number, countSize_, size / entrySize_ + 1);
  Write(place, number, countSize_);
  // Each of these writes moves `end_`, so the parts follow one another: those before the profile,
  // the new one, those behind it.
  Write(end_, page.entries.GetData(), entry);
  Write(end_, fresh, entrySize_);
  Write(end_, page.entries.GetData() + entry, size - entry);
  Put(number, room_, place);
  // Leads the header or the page before to the new directory. Without this, readers would still
  // find the old one.
  Write(pointer, number, room_);
  pointer = end_;
  Put(number, room_, page.next);
  Write(pointer, number, room_);
}

// The directory stays at its place, and gets shorter.
void TiffExchange::TakeOutOf(const Page& page, u64& pointer) {
  // With 10 classic entries and the profile at index 7, entries 8 and 9 move forward by 12 bytes,
  // the count becomes 9, and the number for the next page moves along.
  const u64 entry = static_cast<u64>(page.entry) * entrySize_, behind = entry + entrySize_;
  const u64 size = static_cast<u64>(page.entries.GetCount()), start = page.place + countSize_;
  u8 number[8];
  Put(number, countSize_, size / entrySize_ - 1);
  Write(page.place, number, countSize_);
  Write(start + entry, page.entries.GetData() + behind, size - behind);
  pointer = start + size - entrySize_;
  Put(number, room_, page.next);
  Write(pointer, number, room_);
}

bool TiffExchange::Run(i32& otherPages) {
  u8 mark[4];
  BVStream::ReadBytes(&from_, sizeof mark, mark, true);
  if (mark[0] == 'M') order_ = kBigEndian;
  // 43 is the version of BigTIFF, with places of 8 bytes; classic files have 42.
  const bool isLarge = Get(mark + 2, 2) == 43;
  if (isLarge) {
    room_ = countSize_ = 8;
    entrySize_ = 20;
  }
  length_ = end_ = GetLength(from_);
  // Classic places have 32 bits. The MiB kept free is for filling bytes and for directories that
  // are written anew.
  if (profile_ && !isLarge && length_ + profile_->GetSize() > UINT32_MAX - kChunk) return false;
  from_.Seek(0, BVStream::kFromStart);
  CopyRest(from_, to_);
  if (profile_ && profile_->GetSize() > 0) {
    // The profile is stored once, and the entries of all changed pages lead to it.
    Align();
    profilePlace_ = end_;
    Write(end_, profile_->GetData(), profile_->GetSize());
  }

  // Where the header keeps the place of the first directory.
  u64 pointer = isLarge ? 8 : 4;
  const Page first = ReadPage(Read(pointer, room_));
  if (profile_ && first.isSmall && (first.next || first.hasOthersBelow)) return false;
  ExchangeIn(first, pointer);
  // Directories could form a ring, which would never end; a place that comes a second time is a
  // format error.
  std::unordered_set<u64> seen{first.place};
  for (u64 place = first.next; place;) {
    if (!seen.insert(place).second) RaiseFormat(__LINE__);  // pages that lead back
    const Page page = ReadPage(place);
    // Only pages with the colours and the old profile of the first one are changed. The others are
    // counted, and the pointer moves past them so that a page behind them can still be led
    // elsewhere.
    const bool isSame = page.colors == first.colors && AreEqual(page.profile, first.profile);
    if (isSame) {
      ExchangeIn(page, pointer);
    } else {
      pointer = page.place + countSize_ + static_cast<u64>(page.entries.GetCount());
      ++otherPages;
    }
    // Follows the chain of the source, which the patches in the target do not touch.
    place = page.next;
  }
  return true;
}

}  // namespace

ProfileExchange CopyWithProfile(const BVFileSpec& from, const BVFileSpec& to,
                                const BVBuffer* profile, bool hasProfile) {
  ProfileExchange result;
  BVNewFile target(to);
  BVFile source(from, BVFile::kRead);
  const u32 kind = from.DetectFileKind();
  const BVErrorProbe probe;
  try {
    // Comes before the plain copy, so that the differing pages of a TIFF file are counted even if
    // its profile stays.
    if (kind == BVFileSpec::kTIFF) {
      TiffExchange exchange(source, target, hasProfile ? nullptr : profile);
      if (!exchange.Run(result.otherPages)) return result;
    } else if (!profile || hasProfile || kind == BVFileSpec::kPPM) {
      // PPM has no place for a profile, so such a file is copied unchanged and still counts as
      // done.
      CopyRest(source, target);
    } else if (kind == BVFileSpec::kJPEG) {
      ExchangeInJpeg(from, target, *profile);
    } else if (kind == BVFileSpec::kJPEG2000) {
      BVBuffer data;
      ReadAll(&source, data, GetMaxCodecMemory());
      if (!CopyJPEG2000WithProfile(data.GetData(), data.GetSize(), *profile, &target))
        return result;
    } else if (kind == BVFileSpec::kPhotoshop) {
      ExchangeInPSD(source, target, *profile);
    } else {
      return result;
    }
  } catch (const BVError& error) {
    // Errors of other kinds, such as those that do not concern the format, are passed on to the
    // caller.
    if (error.GetCode() != BVError::FormatErr && error.GetCode() != BVError::GeneralErr) throw;
    return result;  // the decoder may forgive what is wrong there
  }
  target.Complete();
  result.isDone = true;
  return result;
}
