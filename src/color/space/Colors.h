// Questions about colour types, and the standard colours. Colour values are vectors that carry
// their type; in this system GRAY and the inks run from 0 (paper) to 100, RGB to 255, and the Y of
// white is 100. There is no state: any thread may call everything.
#pragma once

#include "base/core/String.h"
#include "color/space/ColorTypes.h"
#include "math/linear/Vector.h"

namespace BVColors {

// The class of a type, a class signature itself, or 0 for what is no colour type.
u32 GetTypeClass(u32 type);
inline bool IsCIEType(u32 type) {
  return GetTypeClass(type) == kClassCIE;
}
inline bool IsDeviceType(u32 type) {
  return GetTypeClass(type) == kClassDevice;
}
inline bool IsKnownType(u32 type) {
  return GetTypeClass(type) != 0;
}
constexpr bool IsTypeClass(u32 type) {
  return type == kClassCIE || type == kClassDevice || type == kClassOther || type == kClassNorm;
}
constexpr bool IsNormType(u32 type) {
  return type >> 16 == kClassNorm >> 16;
}
bool IsNColorType(u32 type);
bool IsInkType(u32 type);
bool IsMeasurementType(u32 type);  // spectra
bool IsSpectralOrDensityType(u32 type);
// Whether values of one may be taken as values of the other, or convert without a device.
bool AreTypesCompatible(u32 a, u32 b);
bool IsSameClass(u32 a, u32 b);
bool IsSameClassOrUnknown(u32 a, u32 b);  // 0 goes with everything
bool IsTypeOfClass(u32 a, u32 b);         // one of the two may be a class; 0 goes with everything

inline constexpr i32 kMaxChannels = 36 * 36 - 1;  // a code has two digits of base 36 for them
i32 GetChannelCount(u32 type);
// The type of a device with that many channels. More than 1295 are error 23. They differ in what
// few channels mean: GRAY, CMY and CMYK; CMYK alone; or none of these.
u32 GetDeviceColorType(i32 channels);
u32 GetNColorType(i32 channels);
u32 GetNCLRColorType(i32 channels);
u32 GetNormColorType(i32 channels);
u32 GetNormTypeOf(u32 type);
// The form of a type with chroma and hue, or with right angles.
u32 GetPolarType(u32 type, u32 otherwise = 0);
u32 GetRectangularType(u32 type, u32 otherwise = 0);

enum Encoding : i32 { kNative = 0, kICC8 = 1, kICC16 = 2 };
double GetChannelMin(u32 type, i32 channel);
double GetChannelMax(u32 type, i32 channel);
BVVector GetMinimumColor(u32 type, i32 encoding = kNative);  // another encoding is error 3
BVVector GetMaximumColor(u32 type, i32 encoding = kNative);
double GetValueRange(u32 type);
// Brings a colour into the range of its type, keeping the hue. A positive tolerance also moves what
// is near a limit onto it, a negative one lets colours pass it by that much. A colour without type
// is error 10.
void ClipColor(BVVector& color, double tolerance = 0);

BVVector MakeColor(u32 type, double a, double b, double c);
enum BlackMode : i32 { kAllInks = 0, kFourInks = 1, kBlackInk = 2, kThreeInks = 3 };
BVVector GetWhite(u32 type);
BVVector GetBlack(u32 type, i32 mode = kAllInks);

BVVector GetD50White();  // the reference white of the system
BVVector GetD65White();
BVVector GetAWhite();
BVVector GetCWhite();
BVVector GetF2White();
BVVector GetF7White();
BVVector GetF11White();
BVVector GetEWhite();
BVVector GetXYZBlack();
BVVector GetLabWhite();
BVVector GetLabGray();
BVVector GetLabBlack();
BVVector GetPerceptualBlack();  // the darkest colour that version 4 profiles count on
BVVector GetRGBWhite();
BVVector GetRGBBlack();
BVVector GetRGBGray();
BVVector GetRGBRed();
BVVector GetRGBGreen();
BVVector GetRGBBlue();
BVVector GetRGBCyan();
BVVector GetRGBMagenta();
BVVector GetRGBYellow();
BVVector GetCMYBlack();
BVVector GetCMYKWhite();

BVString GetTypeName(u32 type);
// Finds a type by its name, or by a name that stands in the text as a word; 0 without one.
u32 GetTypeFromName(const BVString& text);
enum ChannelNameStyle : i32 { kFieldName = 0 /* "RGB_R" */, kLongName = 1, kShortName = 2 };
BVString GetChannelName(u32 type, i32 channel, i32 style = kFieldName);
BVVector GetChannelDisplayColor(u32 type, i32 channel);  // to draw a channel in
inline constexpr const char* kProcessInks[] = {"Cyan", "Magenta", "Yellow", "Black"};

// Fills the samples outside first..last in a straight line, within 0 and the largest sample.
BVVector ExtrapolateSpectrum(const BVVector& spectrum, i32 first, i32 last);

// Colours as text. Without a format the type chooses the decimals; kWithTypeName adds the type.
enum TextFlags : u32 { kWithTypeName = 1 };
BVString ColorToString(const BVVector& color, const char* format = nullptr, u32 flags = 0);
// Reads numbers with or without the name of a type, or an illuminant ("D50", "A", "F11") where a
// spectrum or a white is wanted. `type` may be 0 or a class. A text that holds no such colour gives
// an empty one or, with `throwOnError`, error 6 (too few numbers) or 10.
BVVector ParseColor(u32 type, const BVString& text, bool throwOnError = false);
BVString GetColorName(const BVVector& color);  // such as "Violet"; empty for what has no colour
// The text itself or, when the list has it, the text with "-2", "-3" and so on.
BVString MakeUniqueName(const BVArray<BVString>& names, const BVString& base);

}  // namespace BVColors
