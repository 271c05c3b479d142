// Exif data: what cameras and programs tell about a picture, in the form of a small TIFF file. JPEG
// and Photoshop files hold such a block, TIFF files have the same entries in their own directories.
#pragma once

#include "base/core/Array.h"
#include "base/core/Types.h"

class BVStream;

// How a picture is to be shown.
struct ExifView {
  i32 orientation = 1;
  double resolutionX = 0, resolutionY = 0;  // dots per inch; 0 when the data don't tell
  i32 width = 0, height = 0;                // pixels as they are stored; GetExifView leaves them
};
ExifView GetExifView(const BVArray<u8>& exif);
// Changes these entries where the data have them. A picture that is to be turned gets data that say
// so if it has none.
void SetExifView(BVArray<u8>& exif, const ExifView& view);

// JPEG files must tell some things that others need not. Data that would lose anything by being
// written anew, such as those of cameras, stay as they are.
void CompleteExifOfJPEG(BVArray<u8>& exif, const ExifView& view, i32 colors);

// The colours that the data tell of: cameras know two spaces, and embed no profile.
enum class ExifColors { kUnknown, kSRGB, kAdobeRGB };
ExifColors GetExifColors(const BVArray<u8>& exif);
// Whether the colours are those of sRGB, where the data tell of that.
void SetExifColors(BVArray<u8>& exif, bool isSRGB);

// The small picture that cameras add.
void RemoveExifPreview(BVArray<u8>& exif);

inline constexpr u16 kExifText = 2;  // the type of entries with a text and its 0

struct ExifEntry {
  using BVRelocatable = ExifEntry;

  u16 tag = 0, type = 0;
  u64 count = 0;
  BVArray<u8> data;  // the lower byte of numbers first
};
using ExifDirectory = BVArray<ExifEntry>;

struct ExifData {
  ExifDirectory main, camera, place;  // texts about the picture; how and where it was taken

  bool IsEmpty() const { return main.IsEmpty() && camera.IsEmpty() && place.IsEmpty(); }
};

// How a TIFF file counts: its byte order, and whether it is one of the large ones.
struct ExifFormat {
  i32 order;
  bool isLarge = false;
};

ExifData ParseExif(const BVArray<u8>& exif);
BVArray<u8> MakeExif(const ExifData& data, const ExifView& view);

// A directory at some place of a TIFF file. Entries that cannot be read are left out.
ExifDirectory ReadExifDirectory(BVStream* stream, u64 place, const ExifFormat& format);
// Puts a directory where the stream stands, in the order of x86, and answers its place.
u64 WriteExifDirectory(BVStream* stream, const ExifDirectory& directory, bool isLarge);
