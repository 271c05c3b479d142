/*
 * Reads, changes and writes Exif blocks in two ways. Numbers finds and overwrites single values in
 * the bytes themselves, so that the view, the colours and the link to the preview can change while
 * other data keep their place. ReadExifDirectory and WriteExifDirectory turn whole directories
 * into lists of entries and back, and ParseExif and MakeExif build on them. CompleteExifOfJPEG
 * takes this second way only when CanBeMadeAnew agrees. The functions that take a whole block
 * check it with IsExif before they look for directories.
 */
#include "image/codec/Exif.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "base/io/Stream.h"

namespace {

enum Tag : u16 {
  kOrientation = 274,
  kXResolution = 282,
  kYResolution = 283,
  kResolutionUnit = 296,
  kCameraDirectory = 34665,
  kPlaceDirectory = 34853,
  kWidth = 40962,  // of the picture, in pixels
  kHeight = 40963,
  kOtherRules = 40965,  // a directory that says which standard the file follows
};
enum Type : u16 { kShort = 3, kLong = 4, kRational = 5 };
constexpr u16 kInches = 2, kCentimeters = 3;

constexpr u64 kMaxEntries = 1000;
constexpr u64 kMaxSize = u64{4} << 20;  // bytes of a directory

// The two differ for fractions: one has 8 bytes, but its two numbers of 4 bytes are swapped
// separately.
struct TypeInfo {
  u8 size, step;  // bytes of a value, and of the numbers in it
};
// The index is the type number of TIFF. A size of 0 marks numbers that stand for no type, and
// ReadExifDirectory skips their entries.
constexpr TypeInfo kTypes[] = {{0, 0}, {1, 1}, {1, 1}, {2, 2}, {4, 4}, {8, 4}, {1, 1},
                               {1, 1}, {2, 2}, {4, 4}, {8, 4}, {4, 4}, {8, 8}, {4, 4},
                               {0, 0}, {0, 0}, {8, 8}, {8, 8}, {8, 8}};

TypeInfo GetTypeInfo(u16 type) {
  return type < sizeof kTypes / sizeof *kTypes ? kTypes[type] : kTypes[0];
}

// Looks at the first byte alone and takes anything but 'M' as little endian, also empty data.
// Whether the header is valid is for IsExif to tell.
ExifFormat GetFormat(const BVArray<u8>& exif) {
  return {exif.GetCount() > 0 && exif.GetAt(0) == 'M' ? kBigEndian : kLittleEndian};
}

bool IsExif(const BVArray<u8>& exif) {
  // The least that can hold a directory: 8 bytes of header, 2 for the count of entries and 4 for
  // the place of the next directory.
  if (exif.GetCount() < 14) return false;
  const u8* data = exif.GetData();
  return (data[0] == 'I' && data[1] == 'I' && data[2] == 42 && data[3] == 0) ||
         (data[0] == 'M' && data[1] == 'M' && data[2] == 0 && data[3] == 42);
}

// Numbers within a block; those beyond its end are 0, and are not written.
class Numbers {
 public:
  // Keeps a reference, so Set and Remove change the caller's array, which must outlive this
  // object. Functions with a const block hand in a copy for that reason.
  explicit Numbers(BVArray<u8>& exif) : exif_(exif), order_(GetFormat(exif).order) {}

  // A number that lies partly beyond the end is 0 as a whole, not cut. In big endian order the
  // bytes 1, 44 give 1 << 8 | 44 = 300.
  u32 Get(u64 place, u32 bytes) const {
    u32 number = 0;
    for (u32 i = 0; i < bytes && Has(place, bytes); ++i) {
      number |= u32{exif_.GetAt(static_cast<i32>(place + i))} << GetShift(i, bytes);
    }
    return number;
  }
  void Set(u64 place, u32 bytes, u32 number) {
    for (u32 i = 0; i < bytes && Has(place, bytes); ++i) {
      exif_[static_cast<i32>(place + i)] = static_cast<u8>(number >> GetShift(i, bytes));
    }
  }
  u64 GetFirstDirectory() const { return Get(4, 4); }
  // Where the value of an entry stands; 0 when the directory has none of the type.
  u64 FindValue(u64 directory, u16 tag, u16 type) const {
    const u64 count = Get(directory, 2);
    // Directory 0 means that there is none. Without this test the header would be read as a list
    // of entries.
    for (u64 i = 0; directory && i < count; ++i) {
      const u64 entry = directory + 2 + 12 * i;
      if (Get(entry, 2) != tag || Get(entry + 2, 2) != type) continue;
      // The size of one value decides, not the count. A fraction never fits into the 4 bytes of
      // the entry, so these hold its place; a short, a long or a text of up to 4 bytes stands in
      // the entry itself, 8 bytes behind its start.
      return GetTypeInfo(type).size > 4 ? Get(entry + 8, 4) : entry + 8;
    }
    return 0;
  }
  u64 FindValue(u16 tag, u16 type) const { return FindValue(GetFirstDirectory(), tag, type); }
  // One that an entry leads to, or 0.
  u64 FindDirectory(u64 directory, u16 tag) const {
    const u64 place = FindValue(directory, tag, kLong);
    return place ? Get(place, 4) : 0;
  }
  // Takes out the entry whose value stands within it. Nothing else changes its place.
  void Remove(u64 directory, u64 value) {
    // The end includes the 4 bytes with the place of the next directory, which must move along
    // with the entries.
    const u64 count = Get(directory, 2), end = directory + 2 + 12 * count + 4;
    if (!value || end > static_cast<u64>(exif_.GetCount())) return;
    u8* const bytes = exif_.GetBuffer();
    // The entry runs from value - 8 to value + 4. What follows moves down by 12 bytes up to the
    // end of the directory; the array keeps its length, and the last 12 bytes of the old directory
    // stay behind unused.
    std::copy(bytes + value + 4, bytes + end, bytes + value - 8);
    Set(directory, 2, static_cast<u32>(count - 1));
  }

 private:
  bool Has(u64 place, u32 bytes) const {
    // Places come from numbers of 32 bits and small offsets, so the sum cannot overflow in 64
    // bits.
    return place + bytes <= static_cast<u64>(exif_.GetCount());
  }
  u32 GetShift(u32 i, u32 bytes) const { return 8 * (order_ == kBigEndian ? bytes - 1 - i : i); }

  BVArray<u8>& exif_;
  i32 order_;
};

struct Fraction {
  u32 above, below;
};

Fraction ToFraction(double value) {
  // The upper limit keeps the scaled numerator within 32 bits: 400000 * 10000 is 4000000000. Whole
  // values keep the denominator 1, while 150.5 becomes 1505000 / 10000.
  value = std::clamp(value, 0.0, 400000.0);
  const bool isWhole = value == std::floor(value);
  return {static_cast<u32>(std::lround(isWhole ? value : value * 10000)), isWhole ? 1u : 10000u};
}

// Turns the order of the bytes in each number of `step` bytes. Single bytes stay as they are, and
// so does a rest that is shorter than a number.
void SwapNumbers(BVArray<u8>& data, u32 step) {
  u8* bytes = data.GetBuffer();
  for (i32 i = 0; step > 1 && i + static_cast<i32>(step) <= data.GetCount();
       i += static_cast<i32>(step)) {
    std::reverse(bytes + i, bytes + i + step);
  }
}

// `count` is in values of the type, while `numbers` lists their parts: one fraction has count 1
// and two numbers. They are stored with the lower byte first, as ExifEntry asks.
ExifEntry MakeEntry(u16 tag, u16 type, u64 count, std::initializer_list<u32> numbers) {
  ExifEntry entry{tag, type, count, {}};
  const u32 step = GetTypeInfo(type).step;
  for (const u32 number : numbers) {
    for (u32 i = 0; i < step; ++i) entry.data.Add(static_cast<u8>(number >> 8 * i));
  }
  return entry;
}

void AddResolution(ExifDirectory& directory, u16 tag, double resolution) {
  const Fraction fraction = ToFraction(resolution);
  directory.Add(MakeEntry(tag, kRational, 1, {fraction.above, fraction.below}));
}

ExifDirectory ReadSubdirectory(BVStream* stream, const ExifDirectory& main, u16 tag,
                               const ExifFormat& format) {
  for (const ExifEntry& entry : main) {
    if (entry.tag != tag || entry.data.GetCount() != 4) continue;
    u32 place = 0;
    // ReadExifDirectory has already put the lower byte first, so this holds for files of both byte
    // orders.
    for (i32 i = 0; i < 4; ++i) place |= u32{entry.data.GetAt(i)} << 8 * i;
    return ReadExifDirectory(stream, place, format);
  }
  return ExifDirectory();
}

bool HasEntry(const ExifDirectory& directory, u16 tag) {
  return std::any_of(directory.begin(), directory.end(),
                     [tag](const ExifEntry& entry) { return entry.tag == tag; });
}

// Whether MakeExif writes all that these data tell. The notes of a camera's maker hold places in
// the data.
bool CanBeMadeAnew(const BVArray<u8>& exif) {
  constexpr u16 kNotes = 37500;
  if (!IsExif(exif)) return false;
  BVArray<u8> data = exif;
  const Numbers numbers(data);
  const u64 first = numbers.GetFirstDirectory(),
            camera = numbers.FindDirectory(first, kCameraDirectory);
  // ReadExifDirectory leaves this entry out, so it has to be looked for in the bytes; the list
  // below would not show that it gets lost.
  if (numbers.FindDirectory(camera, kOtherRules)) return false;
  BVBuffer stream(exif.GetData(), static_cast<u64>(exif.GetCount()));
  const ExifDirectory main = ReadExifDirectory(&stream, first, GetFormat(exif));
  // ParseExif keeps the texts of the main directory, and MakeExif writes orientation, resolution
  // and the two subdirectories by itself. Any other entry here would vanish.
  const bool isKnown = std::all_of(main.begin(), main.end(), [](const ExifEntry& entry) {
    return entry.type == kExifText || entry.tag == kOrientation || entry.tag == kXResolution ||
           entry.tag == kYResolution || entry.tag == kResolutionUnit ||
           entry.tag == kCameraDirectory || entry.tag == kPlaceDirectory;
  });
  return isKnown && !HasEntry(ParseExif(exif).camera, kNotes);
}

constexpr u32 kSRGB = 1, kOtherColors = 0xFFFF;

// What tells of the colours: their space, and among the rules an index, "R98" for sRGB and "R03"
// for Adobe RGB. Places are 0 where there are none.
struct ColorEntries {
  Numbers numbers;
  u64 space = 0, rules = 0, index = 0;

  // A missing directory is 0, and a search in directory 0 gives 0 again, so a gap anywhere in the
  // chain needs no test here.
  explicit ColorEntries(const Numbers& data) : numbers(data) {
    const u64 camera = numbers.FindDirectory(numbers.GetFirstDirectory(), kCameraDirectory);
    space = numbers.FindValue(camera, 40961, kShort);
    rules = numbers.FindDirectory(camera, kOtherRules);
    index = numbers.FindValue(rules, 1, kExifText);
  }
  u32 GetSpace() const { return space ? numbers.Get(space, 2) : 0; }
  bool HasIndex(const char* text) const {
    for (u32 i = 0; i < 3; ++i) {
      if (!index || numbers.Get(index + i, 1) != static_cast<u8>(text[i])) return false;
    }
    return true;
  }
};

void WriteNumber(BVStream* stream, u64 number, bool isLarge) {
  if (isLarge) {
    BVStream::WriteUInt64(stream, number, kLittleEndian);
  } else {
    BVStream::WriteUInt32(stream, static_cast<u32>(number), kLittleEndian);
  }
}

}  // namespace

ExifView GetExifView(const BVArray<u8>& exif) {
  ExifView view;
  if (!IsExif(exif)) return view;
  BVArray<u8> data = exif;
  const Numbers numbers(data);
  const auto getNumber = [&](u16 tag, u32 standard) {
    const u64 place = numbers.FindValue(tag, kShort);
    return place ? numbers.Get(place, 2) : standard;
  };
  const u32 orientation = getNumber(kOrientation, 1);
  // Numbers outside 1 to 8 mean nothing, so the view keeps its 1.
  if (orientation >= 1 && orientation <= 8) view.orientation = static_cast<i32>(orientation);
  const u32 unit = getNumber(kResolutionUnit, kInches);
  const auto getResolution = [&](u16 tag) {
    const u64 place = numbers.FindValue(tag, kRational);
    const double below = place ? numbers.Get(place + 4, 4) : 0;
    // A missing entry and a denominator of 0 both end here, as do units that are no real length.
    // For centimetres, 100 dots become 254 per inch.
    if (!(below > 0) || (unit != kInches && unit != kCentimeters)) return 0.0;
    return numbers.Get(place, 4) / below * (unit == kCentimeters ? 2.54 : 1);
  };
  view.resolutionX = getResolution(kXResolution);
  view.resolutionY = getResolution(kYResolution);
  return view;
}

void SetExifView(BVArray<u8>& exif, const ExifView& view) {
  // Only empty data are replaced. Data that are there but no valid Exif block stay untouched, as
  // the next line returns.
  if (exif.IsEmpty() && view.orientation != 1) exif = MakeExif(ExifData(), view);
  if (!IsExif(exif)) return;
  Numbers numbers(exif);
  const auto set = [&](u16 tag, u32 number) {
    // Overwrites what is there and adds nothing, so the block keeps its length and its places stay
    // valid.
    if (const u64 place = numbers.FindValue(tag, kShort)) numbers.Set(place, 2, number);
  };
  set(kOrientation, static_cast<u32>(view.orientation));
  const u64 camera = numbers.FindDirectory(numbers.GetFirstDirectory(), kCameraDirectory);
  for (const auto& [tag, size] : {std::pair{kWidth, view.width}, {kHeight, view.height}}) {
    // Both types are in use for the size of a picture, so each is tried and written in its own
    // width.
    for (const auto& [type, bytes] : {std::pair{kShort, 2u}, {kLong, 4u}}) {
      const u64 place = size > 0 ? numbers.FindValue(camera, tag, type) : 0;
      if (place) numbers.Set(place, bytes, static_cast<u32>(size));
    }
  }
  // The unit is shared by both directions. With only one of them known, setting it to inches could
  // give the other a false meaning.
  if (!(view.resolutionX > 0 && view.resolutionY > 0)) return;
  set(kResolutionUnit, kInches);
  for (const auto& [tag, resolution] :
       {std::pair{kXResolution, view.resolutionX}, {kYResolution, view.resolutionY}}) {
    const u64 place = numbers.FindValue(tag, kRational);
    if (!place) continue;
    const Fraction fraction = ToFraction(resolution);
    numbers.Set(place, 4, fraction.above);
    numbers.Set(place + 4, 4, fraction.below);
  }
}

ExifColors GetExifColors(const BVArray<u8>& exif) {
  constexpr u32 kAdobeRGB = 2;  // in no standard, but in pictures
  if (!IsExif(exif)) return ExifColors::kUnknown;
  BVArray<u8> data = exif;
  const ColorEntries entries{Numbers(data)};
  const u32 space = entries.GetSpace();
  // The space goes before the index: "R03" counts below only when the space is kOtherColors.
  if (space == kSRGB) return ExifColors::kSRGB;
  const bool isAdobeRGB = space == kAdobeRGB || (space == kOtherColors && entries.HasIndex("R03"));
  return isAdobeRGB ? ExifColors::kAdobeRGB : ExifColors::kUnknown;
}

void SetExifColors(BVArray<u8>& exif, bool isSRGB) {
  if (!IsExif(exif)) return;
  ColorEntries entries{Numbers(exif)};
  if (entries.space) entries.numbers.Set(entries.space, 2, isSRGB ? kSRGB : kOtherColors);
  // An index stays only if it is "R98" and the colours are sRGB. Remove comes last because it
  // moves entries, after which the places in `entries` no longer hold. Without an index its place
  // is 0 and Remove does nothing.
  if (!isSRGB || !entries.HasIndex("R98")) entries.numbers.Remove(entries.rules, entries.index);
}

void CompleteExifOfJPEG(BVArray<u8>& exif, const ExifView& view, i32 colors) {
  constexpr u16 kSamplePlaces = 531, kVersion = 36864, kComponents = 37121, kBytes = 7;
  constexpr double kUnknownResolution = 72;
  if (!CanBeMadeAnew(exif)) return;
  ExifData data = ParseExif(exif);
  // What the picture already tells has precedence; these entries just fill gaps.
  const auto add = [&](const ExifEntry& entry) {
    if (!HasEntry(data.camera, entry.tag)) data.camera.Add(entry);
  };
  add({kVersion, kBytes, 4, {'0', '2', '3', '2'}});
  if (colors == 1) add({kComponents, kBytes, 4, {1, 0, 0, 0}});
  if (colors == 3) add({kComponents, kBytes, 4, {1, 2, 3, 0}});
  if (colors == 4) add({kComponents, kBytes, 4, {0, 0, 0, 0}});  // it has no names for inks
  add(MakeEntry(kWidth, kLong, 1, {static_cast<u32>(view.width)}));
  add(MakeEntry(kHeight, kLong, 1, {static_cast<u32>(view.height)}));
  // Needs no search, since ParseExif has kept nothing but texts of the main directory.
  if (colors == 3) data.main.Add(MakeEntry(kSamplePlaces, kShort, 1, {1}));
  ExifView told = view;
  // MakeExif writes no resolution at all unless both directions are above 0.
  if (!(view.resolutionX > 0 && view.resolutionY > 0)) {
    told.resolutionX = told.resolutionY = kUnknownResolution;
  }
  exif = MakeExif(data, told);
}

// It has the second directory, which the first one leads to.
void RemoveExifPreview(BVArray<u8>& exif) {
  if (!IsExif(exif)) return;
  Numbers numbers(exif);
  const u64 directory = numbers.Get(4, 4);
  // The place of the next directory stands right behind the entries, at directory + 2 + 12 *
  // count. A 0 there ends the chain; the bytes of the preview remain in the block.
  numbers.Set(directory + 2 + u64{12} * numbers.Get(directory, 2), 4, 0);
}

ExifData ParseExif(const BVArray<u8>& exif) {
  ExifData result;
  if (!IsExif(exif)) return result;
  const ExifFormat format = GetFormat(exif);
  BVBuffer stream(exif.GetData(), static_cast<u64>(exif.GetCount()));
  BVArray<u8> data = exif;
  const ExifDirectory main = ReadExifDirectory(&stream, Numbers(data).Get(4, 4), format);
  // Orientation, resolution and other numbers of the main directory are dropped here; MakeExif
  // takes the first two from an ExifView. The subdirectories are found in the unfiltered list.
  for (const ExifEntry& entry : main) {
    if (entry.type == kExifText) result.main.Add(entry);
  }
  result.camera = ReadSubdirectory(&stream, main, kCameraDirectory, format);
  result.place = ReadSubdirectory(&stream, main, kPlaceDirectory, format);
  return result;
}

BVArray<u8> MakeExif(const ExifData& data, const ExifView& view) {
  BVBuffer stream;
  // The last four bytes are room for the place of the main directory, which is filled in at the
  // end.
  stream.Write("II\x2A\0\0\0\0\0", 8);
  ExifDirectory main = data.main;
  main.Add(MakeEntry(kOrientation, kShort, 1, {static_cast<u32>(view.orientation)}));
  if (view.resolutionX > 0 && view.resolutionY > 0) {
    AddResolution(main, kXResolution, view.resolutionX);
    AddResolution(main, kYResolution, view.resolutionY);
    main.Add(MakeEntry(kResolutionUnit, kShort, 1, {kInches}));
  }
  // The subdirectories are written before the main one, as its entries need their places. An empty
  // one gets no entry.
  for (const auto& [tag, directory] :
       {std::pair{kCameraDirectory, &data.camera}, {kPlaceDirectory, &data.place}}) {
    if (directory->IsEmpty()) continue;
    const u64 place = WriteExifDirectory(&stream, *directory, false);
    main.Add(MakeEntry(tag, kLong, 1, {static_cast<u32>(place)}));
  }
  const u64 place = WriteExifDirectory(&stream, main, false);
  // The main directory was written last, so its place is known only now.
  stream.Seek(4, BVStream::kFromStart);
  BVStream::WriteUInt32(&stream, static_cast<u32>(place), kLittleEndian);
  return stream.GetBytes();
}

// Gives the values with the lower byte first, whatever the order of the file. An error ends the
// reading but is not passed on: the entries found up to then are returned.
ExifDirectory ReadExifDirectory(BVStream* stream, u64 place, const ExifFormat& format) {
  ExifDirectory result;
  const BVErrorProbe probe;
  try {
    const auto readNumber = [&] {
      return format.isLarge ? BVStream::ReadUInt64(stream, true, format.order)
                            : BVStream::ReadUInt32(stream, true, format.order);
    };
    stream->Seek(static_cast<i64>(place), BVStream::kFromStart);
    const u64 count = format.isLarge ? BVStream::ReadUInt64(stream, true, format.order)
                                     : BVStream::ReadUInt16(stream, true, format.order);
    // An entry has 2 bytes each for tag and type, then two fields of `room` bytes: 12 bytes in
    // all, or 20 in large files.
    const u64 first = stream->Tell(), room = format.isLarge ? 8 : 4, size = 2 * room + 4;
    u64 total = 0;
    for (u64 i = 0; i < std::min(count, kMaxEntries); ++i) {
      // Reading a value may have moved the stream far away, so each entry is sought from the start
      // of the list.
      stream->Seek(static_cast<i64>(first + i * size), BVStream::kFromStart);
      ExifEntry entry;
      entry.tag = BVStream::ReadUInt16(stream, true, format.order);
      entry.type = BVStream::ReadUInt16(stream, true, format.order);
      entry.count = readNumber();
      const TypeInfo type = GetTypeInfo(entry.type);
      // Dividing avoids an overflow: in a large file, 2^62 values of 8 bytes would multiply to 0
      // and pass. `total` never exceeds kMaxSize, so the difference cannot wrap either.
      if (!type.size || entry.count > (kMaxSize - total) / type.size || entry.tag == kOtherRules) {
        continue;
      }
      const u64 bytes = entry.count * type.size;
      // Larger values stand elsewhere, and the field holds their place. Smaller ones are in the
      // field itself, where the stream already stands.
      if (bytes > room) stream->Seek(static_cast<i64>(readNumber()), BVStream::kFromStart);
      entry.data.SetSize(static_cast<i32>(bytes));
      if (BVStream::ReadBytes(stream, bytes, entry.data.GetBuffer(), false) != bytes) continue;
      if (format.order == kBigEndian) SwapNumbers(entry.data, type.step);
      total += bytes;
      result.Add(entry);
    }
  } catch (const BVError&) {
    // What came before is worth keeping.
  }
  return result;
}

u64 WriteExifDirectory(BVStream* stream, const ExifDirectory& directory, bool isLarge) {
  ExifDirectory sorted = directory;
  ExifEntry* const begin = sorted.GetBuffer();
  // TIFF wants the tags in rising order. Entries with the same tag keep the order they had.
  std::stable_sort(begin, begin + sorted.GetCount(),
                   [](const ExifEntry& a, const ExifEntry& b) { return a.tag < b.tag; });
  while (stream->Tell() % 8) BVStream::WriteUInt8(stream, 0);
  const u64 place = stream->Tell(), count = static_cast<u64>(sorted.GetCount());
  const u64 room = isLarge ? 8 : 4;
  // The first byte after the directory, where the larger values go. Three entries at place 8 give
  // 8 + 2 + 3 * 12 + 4 = 50.
  const u64 behind = place + (isLarge ? 8 : 2) + count * (2 * room + 4) + room;
  if (isLarge) {
    BVStream::WriteUInt64(stream, count, kLittleEndian);
  } else {
    BVStream::WriteUInt16(stream, static_cast<u16>(count), kLittleEndian);
  }
  // Gathers the larger values while the entries are written, so that their places can be told
  // before they are in the stream.
  BVBuffer values;
  for (const ExifEntry& entry : sorted) {
    const u64 size = static_cast<u64>(entry.data.GetCount());
    BVStream::WriteUInt16(stream, entry.tag, kLittleEndian);
    BVStream::WriteUInt16(stream, entry.type, kLittleEndian);
    WriteNumber(stream, entry.count, isLarge);
    if (size > room) {
      WriteNumber(stream, behind + values.GetSize(), isLarge);
      values.Write(entry.data.GetData(), size);
      // Keeps the place of the next value even, as TIFF asks. The added byte is not part of the
      // entry's count.
      if (size % 2) BVStream::WriteUInt8(&values, 0);
    } else {
      BVStream::WriteBytes(stream, entry.data.GetData(), size);
      for (u64 i = size; i < room; ++i) BVStream::WriteUInt8(stream, 0);
    }
  }
  // No further directory follows. The values must come directly after this number, as `behind`
  // counts on it.
  WriteNumber(stream, 0, isLarge);
  BVStream::WriteBytes(stream, values.GetData(), values.GetSize());
  return place;
}
