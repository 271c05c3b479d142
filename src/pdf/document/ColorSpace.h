// What a colour space of a PDF document is: its family, its colour type, its components and inks.
// A colour space is a name, such as /DeviceRGB, or an array that begins with the name of its
// family. The functions hold no state, follow references and change no array.
#pragma once

#include "color/space/InkColorSpace.h"
#include "pdf/object/Obj.h"

// An array with nothing but a name stands for that name; any other value is copied.
PDFObj UnwrapPDFColorSpace(const PDFObj& space);
// Without a family the answer is no name or, with `fail`, PDF error 24.
PDFAtom GetPDFColorSpaceFamily(const PDFObj& space, bool fail = false);
// One of the three device spaces, or no name.
PDFAtom GetPDFDeviceColorSpaceName(const PDFObj& space);

// 'GRAY', 'RGB ', 'CMYK', 'Lab ', the n-colour type of the inks, or 0 for spaces without a type of
// their own, such as Indexed. The depth counts profiles that name each other as their alternates.
u32 GetPDFColorSpaceType(const PDFObj& space, i32 depth = 0);
// PDF error 1 for what is no colour space.
i32 GetPDFColorSpaceComponentCount(const PDFObj& space);
bool HasPDFNamedInks(const PDFObj& space);  // Separation and DeviceN
// Whether all inks of such a space are called "None": whatever has its colours is never seen.
bool IsPDFNoneColorSpace(const PDFObj& space);
// The space of the colours that an Indexed one lists; any other stands for itself.
PDFObj GetPDFBaseColorSpace(const PDFObj& space);
// Of Separation, DeviceN, DeviceCMYK and DeviceRGB; all others have no names. Those of a DeviceN
// space can be thousands: whoever needs only the first ones says how many.
BVArray<BVString> GetPDFInkNames(const PDFObj& space, i32 most = INT32_MAX);
BVInkColorSpace GetPDFInkColorSpace(const PDFObj& space);

// Where a Separation or DeviceN space has cyan, magenta, yellow and black; -1 where it lacks one.
struct PDFProcessInks {
  i32 index[4] = {-1, -1, -1, -1};
  i32 count = 0;  // of the names that are one of the four, repetitions included
};
PDFProcessInks GetPDFProcessInkIndices(const PDFObj& space);

// The name of a device space, or null for any other type.
PDFObj MakePDFDeviceColorSpace(u32 type);
// Lab as in profiles: with the white of D50, and all colours that 8 bits a channel hold.
PDFObj MakePDFLabColorSpace(PDFDoc& document);
i32 GetPDFRenderingIntent(PDFAtom name);  // the code of ICC; relative for an unknown name
// A line for people. What cannot be read is "Invalid color space".
BVString DescribePDFColorSpace(const PDFObj& space);
// Full names for the abbreviations of inline images, also for the base of a palette.
PDFObj ExpandPDFInlineColorSpace(const PDFObj& space);

// The operands of the colour that a space begins with; none for patterns.
BVArray<PDFObj> GetPDFInitialColor(const PDFObj& space);
// Bytes of the samples of an image, whose rows are padded to whole bytes. Negative numbers, and
// more bytes than an i32 can count, are error 51.
i32 GetPDFImageDataSize(i32 width, i32 height, i32 bitsPerComponent, i32 components);
