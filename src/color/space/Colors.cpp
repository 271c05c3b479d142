/*
 * Answers questions about colour types from one table that the list BV_COLOR_TYPES generates.
 * FindInfo leads from a type to its entry; types built from a count have none, and their channels
 * are decoded from the characters of the code. ChannelLimits joins both kinds and serves the
 * clipping and the minimum and maximum colours, on which whites, blacks and display colours build
 * in turn. The name functions translate between types and text. No function keeps state, apart
 * from the list of names that is made at first use.
 */
#include "color/space/Colors.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

struct TypeInfo {
  u32 type;
  const char* name;
  u32 typeClass;
  i32 channels;
  double range;
  // Entry 3 serves channel 3 and those behind it, so 36 spectral channels need no more room than
  // four.
  double min[4], max[4];  // of channels 0, 1, 2 and all further ones
};

// The last four arguments of a list entry are its maxima; they arrive as __VA_ARGS__.
constexpr TypeInfo kTypes[] = {
#define BV_COLOR_TYPE(constant, code, name, typeClass, channels, range, a, b, c, d, ...) \
  {constant, name, typeClass, channels, range, {a, b, c, d}, {__VA_ARGS__}},
    BV_COLOR_TYPES(BV_COLOR_TYPE)
#undef BV_COLOR_TYPE
};

// Made from the same list as kTypes, so each enumerator is the position of its type there. Adding
// or moving a line in the list keeps both in step.
enum TypeIndex : i32 {
#define BV_COLOR_TYPE(constant, ...) k##constant##Index,
  BV_COLOR_TYPES(BV_COLOR_TYPE)
#undef BV_COLOR_TYPE
};

// The entry of a type that has a name of its own, else null.
const TypeInfo* FindInfo(u32 type) {
  // Two types with the same code would be two equal case labels, which the compiler rejects.
  switch (type) {
#define BV_COLOR_TYPE(constant, ...) \
  case constant:                     \
    return &kTypes[k##constant##Index];
    BV_COLOR_TYPES(BV_COLOR_TYPE)
#undef BV_COLOR_TYPE
    default:
      return nullptr;
  }
}

// Finds the type once for all its channels.
class ChannelLimits {
 public:
  // Types without an entry start at 0 and end at 1 if they are scaled, otherwise at 100.
  explicit ChannelLimits(u32 type)
      : info_(FindInfo(type)), otherMax_(BVColors::IsNormType(type) ? 1 : 100) {}

  // The clamp sends channel 35 of a spectrum to entry 3 and a negative channel to entry 0.
  double GetMin(i32 channel) const { return info_ ? info_->min[std::clamp(channel, 0, 3)] : 0; }
  double GetMax(i32 channel) const {
    return info_ ? info_->max[std::clamp(channel, 0, 3)] : otherMax_;
  }

 private:
  const TypeInfo* info_;
  double otherMax_;
};

// Digits of base 36: '0' to '9' are 0 to 9, and 'A' to 'Z' are 10 to 35. Other characters are not
// rejected and may give negative values, so callers check the result.
constexpr i32 GetDigitValue(u32 character) {
  return static_cast<i32>(character) - (character < 'A' ? '0' : 'A' - 10);
}

// The counterpart of GetDigitValue, for 0 to 35 only.
constexpr u32 GetDigit(i32 value) {
  return static_cast<u32>(value < 10 ? '0' + value : 'A' + value - 10);
}

// Puts the count into the two low characters as base 36 digits: 16 becomes "0G" and 40 becomes
// "14". The line is that of the caller, so that an error points there.
u32 MakeCountedType(u32 family, i32 channels, i32 line) {
  if (channels > BVColors::kMaxChannels) BVRaise(BVError::DimMismatch, "BVColors", line);
  return family | GetDigit(channels / 36) << 8 | GetDigit(channels % 36);
}

// The two low characters are left 0 for the digits of MakeCountedType.
constexpr u32 kManyColorants = FourCC("mc\0\0");

// The number of inks of "1CLR" to "FCLR", else 0.
i32 GetCLRCount(u32 type) {
  // The first character is the highest byte. Masking it off compares just the "CLR" behind the
  // digit.
  if ((type & 0xFFFFFF) != (kColor1CLR & 0xFFFFFF)) return 0;
  const u32 digit = type >> 24;
  return (digit >= '1' && digit <= '9') || (digit >= 'A' && digit <= 'F') ? GetDigitValue(digit)
                                                                          : 0;
}

// For 1 to 15 channels; GetCLRCount does not read a higher digit back.
u32 MakeCLRType(i32 channels) {
  return GetDigit(channels) << 24 | (kColor1CLR & 0xFFFFFF);
}

// Relies on kNative being the lowest encoding and kICC16 the highest.
void CheckEncoding(i32 encoding) {
  if (encoding < BVColors::kNative || encoding > BVColors::kICC16) {
    BVRaise(BVError::ArgErr, "BVColors", __LINE__);
  }
}

BVVector MakeGrayColor(u32 type, double value) {
  BVVector color(BVColors::GetChannelCount(type), type);
  color.Fill(value);
  return color;
}

// fmod keeps the sign, so -30 stays -30 and needs the turn added to become 330. Any number of
// turns is removed.
void WrapHue(double& hue) {
  hue = std::fmod(hue, 360);
  if (hue < 0) hue += 360;
}

}  // namespace

namespace BVColors {

u32 GetTypeClass(u32 type) {
  // A code that names a class has no entry and is its own class. A type that nothing here
  // recognizes has class 0.
  if (const TypeInfo* info = FindInfo(type)) return info->typeClass;
  if (IsNormType(type)) return kClassNorm;
  if (IsTypeClass(type)) return type;
  return IsNColorType(type) ? kClassDevice : 0;
}

bool IsNColorType(u32 type) {
  // For "mc" types only the first two characters are compared; the count behind them is not
  // checked here. CMY and CMYK do not belong to these types.
  return type >> 16 == kManyColorants >> 16 || GetCLRCount(type) > 0;
}

bool IsInkType(u32 type) {
  return type == kColorCMYK || type == kColorCMY || type == kColorGray || IsNColorType(type);
}

bool IsMeasurementType(u32 type) {
  return type == kColorReflectance || type == kColorEmission || type == kColorTransmission ||
         type == kColorDensity;
}

bool IsSpectralOrDensityType(u32 type) {
  return IsMeasurementType(type) || type == kColorCMYKDensity;
}

bool AreTypesCompatible(u32 a, u32 b) {
  // True for either order of the pair.
  const auto isPair = [a, b](u32 x, u32 y) { return (a == x && b == y) || (a == y && b == x); };
  // Pairs have the same channels under two names, so values may pass without conversion. Two CIE
  // types are compatible as well, though their values do need converting.
  return a == b || isPair(kColor4CLR, kColorCMYK) || isPair(kColor3CLR, kColorCMY) ||
         isPair(kColor1CLR, kColorGray) || (IsCIEType(a) && IsCIEType(b));
}

bool IsSameClass(u32 a, u32 b) {
  // Two unknown types both have class 0 and therefore count as the same class.
  return GetTypeClass(a) == GetTypeClass(b);
}

bool IsSameClassOrUnknown(u32 a, u32 b) {
  return a == b || !a || !b || IsSameClass(a, b);
}

bool IsTypeOfClass(u32 a, u32 b) {
  if (a == b || !a || !b) return true;
  // Exactly one of the two has to be a class, in either order. Two different classes, or two
  // different types, never fit.
  if (IsTypeClass(a) == IsTypeClass(b)) return false;
  return IsTypeClass(a) ? GetTypeClass(b) == a : GetTypeClass(a) == b;
}

i32 GetChannelCount(u32 type) {
  if (const TypeInfo* info = FindInfo(type)) return info->channels;
  if (const i32 count = GetCLRCount(type)) return count;
  if (!IsNormType(type) && type >> 16 != kManyColorants >> 16) return 0;
  // "nm03" gives 0 * 36 + 3 and "mc0G" gives 16.
  const i32 count = GetDigitValue(type >> 8 & 0xFF) * 36 + GetDigitValue(type & 0xFF);
  // Characters that are no digits can make the count negative or too large; that is answered with
  // 0 like an unknown type.
  return count < 0 || count > BVColors::kMaxChannels ? 0 : count;
}

// One, three and four channels get the common types. Two and 5 to 15 become "nCLR", and from 16 on
// a single digit is not enough and "mc" takes over.
u32 GetDeviceColorType(i32 channels) {
  switch (channels) {
    case 1:
      return kColorGray;
    case 3:
      return kColorCMY;
    case 4:
      return kColorCMYK;
    default:
      if (channels <= 0) return 0;
      return channels < 16 ? MakeCLRType(channels)
                           : MakeCountedType(kManyColorants, channels, __LINE__);
  }
}

// Differs from GetDeviceColorType for one and three channels, which stay plain inks; four are
// still CMYK.
u32 GetNColorType(i32 channels) {
  return channels >= 1 && channels <= 3 ? MakeCLRType(channels) : GetDeviceColorType(channels);
}

// Like GetNColorType, but four channels are "4CLR" and not CMYK.
u32 GetNCLRColorType(i32 channels) {
  return channels >= 1 && channels <= 4 ? MakeCLRType(channels) : GetDeviceColorType(channels);
}

u32 GetNormColorType(i32 channels) {
  // A negative count is taken as 0; one above kMaxChannels raises an error.
  return MakeCountedType(kClassNorm, std::max(channels, 0), __LINE__);
}

u32 GetNormTypeOf(u32 type) {
  return GetNormColorType(GetChannelCount(type));
}

// A type that is polar already is its own answer. One without a polar partner gives what the
// caller passes as otherwise.
u32 GetPolarType(u32 type, u32 otherwise) {
  switch (type) {
    case kColorLab:
    case kColorLCh:
      return kColorLCh;
    case kColorJab:
    case kColorJCh:
      return kColorJCh;
    case kColorLuv:
    case kColorLChuv:
      return kColorLChuv;
    case kColorLcs:
    case kColorLcsh:
      return kColorLcsh;
    case kColorRGB:
    case kColorHLS:
      return kColorHLS;
    default:
      return otherwise;
  }
}

// The way back from GetPolarType; HSV leads to RGB here as HLS does. Callers that want other types
// left alone pass the type twice.
u32 GetRectangularType(u32 type, u32 otherwise) {
  switch (type) {
    case kColorLab:
    case kColorLCh:
      return kColorLab;
    case kColorJab:
    case kColorJCh:
      return kColorJab;
    case kColorLuv:
    case kColorLChuv:
      return kColorLuv;
    case kColorLcs:
    case kColorLcsh:
      return kColorLcs;
    case kColorRGB:
    case kColorHLS:
    case kColorHSV:
      return kColorRGB;
    case kColorCMY:
      return kColorCMY;
    default:
      return otherwise;
  }
}

double GetChannelMin(u32 type, i32 channel) {
  // Looks the type up on every call; loops over many channels keep a ChannelLimits object, as
  // ClipColor does.
  return ChannelLimits(type).GetMin(channel);
}

double GetChannelMax(u32 type, i32 channel) {
  return ChannelLimits(type).GetMax(channel);
}

BVVector GetMinimumColor(u32 type, i32 encoding) {
  // The encoding is only checked; the lowest values are the same in all of them.
  CheckEncoding(encoding);
  BVVector color(GetChannelCount(type), type);
  double* values = color.GetBuffer();
  for (i32 i = 0; i < color.GetDim(); ++i) values[i] = GetChannelMin(type, i);
  return color;
}

BVVector GetMaximumColor(u32 type, i32 encoding) {
  CheckEncoding(encoding);
  BVVector color(GetChannelCount(type), type);
  double* values = color.GetBuffer();
  for (i32 i = 0; i < color.GetDim(); ++i) values[i] = GetChannelMax(type, i);
  if (encoding == kNative) return color;
  // The native maximum would be one step behind the highest code.
  const double steps = encoding == kICC8 ? 256 : 65536;
  if (type == kColorXYZ) {
    // With 256 steps over 0..200 the highest code stands for 200 - 0.78125 = 199.21875.
    color.Fill(200 - 200 / steps);
  } else if (type == kColorLab || type == kColorLabX || type == kColorLuv || type == kColorJab) {
    // Only the two signed channels change: their highest code is 128 - 1 = 127 with 256 steps. The
    // lightness keeps its 100.
    color.Fill(128 - 256 / steps, 1, 2);
  }
  return color;
}

double GetValueRange(u32 type) {
  const TypeInfo* info = FindInfo(type);
  // Types without an entry have a range of 1 if they are scaled and of 100 otherwise, which agrees
  // with ChannelLimits.
  return info ? info->range : IsNormType(type) ? 1 : 100;
}

void ClipColor(BVVector& color, double tolerance) {
  const u32 type = color.GetType();
  // Without a known type there are no limits to clip to.
  if (!IsKnownType(type)) BVRaise(BVError::WrongDataType, "BVColors", __LINE__);
  const ChannelLimits limits(type);
  switch (type) {
    case kColorLab:
    case kColorLabX:
    case kColorLuv:
    case kColorJab:
    case kColorLcs: {
      // Both by the same factor, which keeps the hue.
      double factor = 1;
      for (i32 i = 1; i <= 2; ++i) {
        // For a = 256 and b = 64 the factor is 128 / 256 = 0.5, which gives 128 and 32. Below the
        // minimum both numbers are negative, so the quotient is positive again. The smaller factor
        // wins if both channels are outside.
        const double value = color.Get(i), min = limits.GetMin(i), max = limits.GetMax(i);
        if (value < min) {
          factor = std::min(factor, min / value);
        } else if (value > max) {
          factor = std::min(factor, max / value);
        }
      }
      if (factor < 1) {
        color.At(1) *= factor;
        color.At(2) *= factor;
      }
      break;
    }
    case kColorLCh:
    case kColorLChuv:
    case kColorJCh:
    case kColorLcsh:
      // Must happen before the clipping below, which would turn a hue of 370 into 360 instead of
      // 10.
      WrapHue(color.At(2));
      break;
    case kColorHLS:
    case kColorHSV:
      WrapHue(color.At(0));
      break;
  }
  // Covers the remaining channels, such as the lightness, and also snaps to a limit what comes
  // closer to it than the tolerance: with 0.01, a value of 99.995 becomes 100.
  double* values = color.GetBuffer();
  const i32 channels = color.GetDim();
  for (i32 i = 0; i < channels; ++i) {
    const double min = limits.GetMin(i), max = limits.GetMax(i);
    if (values[i] < min + tolerance) {
      values[i] = min;
    } else if (values[i] > max - tolerance) {
      values[i] = max;
    }
  }
}

BVVector MakeColor(u32 type, double a, double b, double c) {
  return BVVector(3, type, a, b, c);
}

BVVector GetWhite(u32 type) {
  switch (type) {
    case kColorLab:
    case kColorLCh:
    case kColorLChuv:
    case kColorLuv:
    case kColorLcs:
    case kColorLcsh:
    case kColorJab:
    case kColorJCh:
      return MakeColor(type, 100, 0, 0);
    case kColorLabX:
      return BVVector(4, type, 100.0);
    case kColorHLS:
      return MakeColor(type, 0, 100, 0);
    case kColorHSV:
      return MakeColor(type, 0, 0, 100);
    case kColorRGB:
      return GetRGBWhite();
    case kColorXYZ:
      return GetD50White();
    case kColorYxy: {
      const BVVector white = GetD50White();
      // x and y are the shares of X and Y in the sum: 96.42 / 278.91 is about 0.3457, and 100 /
      // 278.91 about 0.3585.
      const double sum = white.GetSum();
      return MakeColor(type, 100, white[0] / sum, white[1] / sum);
    }
    case kColorYuv: {
      const BVVector white = GetD50White();
      // The divisor X + 15Y + 3Z of u' and v' is 1843.89 for D50, which gives about 0.2092 and
      // 0.4881.
      const double sum = white[0] + 15 * white[1] + 3 * white[2];
      return MakeColor(type, 100, 4 * white[0] / sum, 9 * white[1] / sum);
    }
    case kColorEmission:
    case kColorReflectance:
    case kColorTransmission:
      return MakeGrayColor(type, 1);
    default:
      // For inks the minimum is no ink at all, which is the paper.
      return GetMinimumColor(type);
  }
}

BVVector GetBlack(u32 type, i32 mode) {
  switch (type) {
    case kColorCMY:
    case kColorGray:
      return GetMaximumColor(type);
    case kColorLab:
    case kColorLCh:
    case kColorLChuv:
    case kColorLuv:
    case kColorLcs:
    case kColorLcsh:
    case kColorJab:
    case kColorJCh:
    case kColorHLS:
    case kColorHSV:
    case kColorRGB:
    case kColorXYZ:
    case kColorEmission:
    case kColorReflectance:
    case kColorTransmission:
      return MakeGrayColor(type, 0);
    case kColorLabX:
      return BVVector(4, type, 0.0, 0, 0, 100);
    case kColorYxy:
    case kColorYuv:
      // With a luminance of 0 the chromaticity would be 0 / 0, so fixed coordinates stand in for
      // it.
      return MakeColor(type, 0, 0.33, 0.33);
    default:
      break;
  }
  // Starts with every ink at its full amount; the mode then only narrows the channels that keep
  // it.
  BVVector color = GetMaximumColor(type);
  i32 first = 0, last = color.GetDim() - 1;
  if (mode == kThreeInks) {
    // May lie behind the last channel of a type with two inks; that does no harm, as the loop
    // below ends at the dimension.
    last = 2;
  } else if (mode == kFourInks) {
    // Takes the fourth channel for black. With fewer than four channels the mode for black has no
    // effect and all inks stay full.
    last = 3;
  } else if (mode == kBlackInk && color.GetDim() >= 4) {
    first = last = 3;
  }
  double* values = color.GetBuffer();
  for (i32 i = 0; i < color.GetDim(); ++i) {
    if (i < first || i > last) values[i] = 0;
  }
  return color;
}

BVVector GetD50White() {
  return MakeColor(kColorXYZ, 96.42, 100, 82.49);
}
BVVector GetD65White() {
  return MakeColor(kColorXYZ, 95.04, 100, 108.89);
}
BVVector GetAWhite() {
  return MakeColor(kColorXYZ, 109.85, 100, 35.58);
}
BVVector GetCWhite() {
  return MakeColor(kColorXYZ, 98.07, 100, 118.23);
}
BVVector GetF2White() {
  return MakeColor(kColorXYZ, 99.19, 100, 67.4);
}
BVVector GetF7White() {
  return MakeColor(kColorXYZ, 95.04, 100, 108.76);
}
BVVector GetF11White() {
  return MakeColor(kColorXYZ, 100.97, 100, 64.37);
}
BVVector GetEWhite() {
  return MakeColor(kColorXYZ, 100, 100, 100);
}
BVVector GetXYZBlack() {
  return MakeColor(kColorXYZ, 0, 0, 0);
}
BVVector GetLabWhite() {
  return MakeColor(kColorLab, 100, 0, 0);
}
BVVector GetLabGray() {
  return MakeColor(kColorLab, 50, 0, 0);
}
BVVector GetLabBlack() {
  return MakeColor(kColorLab, 0, 0, 0);
}
BVVector GetPerceptualBlack() {
  return MakeColor(kColorLab, 800.0 / 255, 0, 0);
}
BVVector GetRGBWhite() {
  return MakeColor(kColorRGB, 255, 255, 255);
}
BVVector GetRGBBlack() {
  return MakeColor(kColorRGB, 0, 0, 0);
}
BVVector GetRGBGray() {
  return MakeColor(kColorRGB, 128, 128, 128);
}
BVVector GetRGBRed() {
  return MakeColor(kColorRGB, 255, 0, 0);
}
BVVector GetRGBGreen() {
  return MakeColor(kColorRGB, 0, 255, 0);
}
BVVector GetRGBBlue() {
  return MakeColor(kColorRGB, 0, 0, 255);
}
BVVector GetRGBCyan() {
  return MakeColor(kColorRGB, 0, 255, 255);
}
BVVector GetRGBMagenta() {
  return MakeColor(kColorRGB, 255, 0, 255);
}
BVVector GetRGBYellow() {
  return MakeColor(kColorRGB, 255, 255, 0);
}
BVVector GetCMYBlack() {
  return MakeColor(kColorCMY, 100, 100, 100);
}
BVVector GetCMYKWhite() {
  return BVVector(4, kColorCMYK);
}

BVString GetTypeName(u32 type) {
  if (const TypeInfo* info = FindInfo(type)) return info->name;
  switch (type) {
    case kClassCIE:
      return "CIESpace";
    case kClassDevice:
      return "DevSpace";
    case kClassOther:
      return "OtherSpace";
    case kClassNorm:
      return "NormSpace";
    case kColorNone:
      return "NoSpace";
  }
  // Types without a listed name are spelled by their code. Blanks, zeros and other characters that
  // do not print are left out, so the result can be shorter than four; if nothing remains it is
  // "None".
  char name[4];
  i32 length = 0;
  for (i32 shift = 24; shift >= 0; shift -= 8) {
    const u32 character = type >> shift & 0xFF;
    if (character > ' ' && character < 127) name[length++] = static_cast<char>(character);
  }
  return length ? BVString(name, length) : BVString("None");
}

u32 GetTypeFromName(const BVString& text) {
  // In the order in which names are tried: some of them begin like others.
  static constexpr u32 kNamed[] = {
      kClassCIE,      kClassDevice,       kClassNorm,   kClassOther, kColorReflectance,
      kColorEmission, kColorTransmission, kColorKelvin, kColorLabX,  kColorXYZ,
      kColorLab,      kColorLuv,          kColorYxy,    kColorRGB,   kColorGray,
      kColorHSV,      kColorHLS,          kColorCMYK,   kColorCMY};
  static constexpr u32 kNamedLast[] = {kColorLCh, kColorLChuv, kColorJCh, kColorJab, kColorYuv};
  static constexpr u32 kNamedAfterNorm[] = {kColorCMYKDensity, kColorXYZNorm, kColorLcs, kColorLcsh,
                                            kColorDensity};
  struct Known {
    u32 type;
    BVString name;
  };
  // Made at the first call, with the guard that the language gives local statics. The list is
  // never deleted, so it stays usable while other static objects are destroyed.
  static const BVArray<Known>& types = *[] {
    BVArray<Known>* const list = new BVArray<Known>;
    const auto add = [list](u32 type) { list->Add({type, GetTypeName(type)}); };
    for (const u32 type : kNamed) add(type);
    for (i32 i = 1; i < 16; ++i) add(MakeCLRType(i));
    for (const u32 type : kNamedLast) add(type);
    for (i32 i = 1; i < 16; ++i) add(GetNormColorType(i));
    for (const u32 type : kNamedAfterNorm) add(type);
    return list;
  }();

  // Whole names are tried over the entire list first, so an exact match wins against a name that
  // is merely contained in the text.
  for (const auto& [type, name] : types) {
    if (name.CompareNoCase(text) == 0) return type;
  }
  const auto isSeparator = [](char c) {
    return c == 0 || c == '\t' || c == '\n' || c == '\r' || c == ' ';
  };
  for (const auto& [type, name] : types) {
    const i32 start = text.Find(name, 0, true);
    // The name must stand as a word of its own: "sRGB" does not count as RGB. At the end of the
    // text the closing zero is the separator, so reading one character behind the name is allowed.
    if (start >= 0 && (start == 0 || isSeparator(text.CStr()[start - 1])) &&
        isSeparator(text.CStr()[start + name.GetLength()])) {
      return type;
    }
  }
  // Also the answer for "NoSpace", which is not in the list.
  return 0;
}

BVString GetChannelName(u32 type, i32 channel, i32 style) {
  const i32 count = GetChannelCount(type);
  if (channel < 0 || channel >= count) return {};
  const bool isNColor = IsNColorType(type);
  if (style >= kLongName) {
    const bool isLong = style == kLongName;
    const auto pick = [channel](auto... names) {
      const char* const list[] = {names...};
      // The index is valid because the channel has been checked against the count, and each call
      // below passes at least as many names as its type has channels.
      return BVString(list[channel]);
    };
    switch (type) {
      case kColorLab:
        return isLong ? pick("L", "A", "B") : pick("L", "a", "b");
      case kColorLCh:
        return isLong ? pick("L", "C", "H") : pick("L", "C", "h");
      case kColorRGB:
        return isLong ? pick("Red", "Green", "Blue") : pick("R", "G", "B");
      case kColorXYZ:
        return pick("X", "Y", "Z");
      case kColorCMY:
      case kColorCMYK:
        return pick("Cyan", "Magenta", "Yellow", "Black");
      case kColorGray:
        return "Gray";
    }
    // The long name counts from 0, the other styles from 1.
    if (isNColor) return BVString::Format("MCH_%d", isLong ? channel : channel + 1);
  }
  const auto withWavelength = [channel](const char* prefix) {
    return BVString::Format("%s%d", prefix, GetWavelength(channel));
  };
  switch (type) {
    case kColorDensity:
      return withWavelength("Density_");
    case kColorEmission:
      return withWavelength("E_");
    case kColorReflectance:
      return withWavelength("SPECTRAL_NM_");
    case kColorTransmission:
      return withWavelength("T_");
  }
  const BVString name = GetTypeName(type);
  if (count == 1) return name;
  // Takes the letter at the place of the channel, such as "CMYK_K". Ink types are kept out because
  // "4CLR" would pass the test on length, though its letters name no channels.
  if (count <= 4 && name.GetLength() >= count && !isNColor) {
    return name + "_" + name.GetAt(channel);
  }
  return BVString::Format("%s_%d", name.CStr(), channel + 1);
}

// The result is not always of the type asked for: three-channel CIE types answer in RGB. Callers
// have to read the type of the result; a channel that does not exist gives an empty colour.
BVVector GetChannelDisplayColor(u32 type, i32 channel) {
  const i32 count = GetChannelCount(type);
  if (channel < 0 || channel >= count) return {};
  if (type == kColorRGB) {
    BVVector color = GetRGBBlack();
    color.At(channel) = 255;
    return color;
  }
  if (type == kColorGray) return GetMaximumColor(type);
  if (count == 3 && IsCIEType(type)) {
    // These channels have no colour of their own at full value, so a gray, a magenta and a yellow
    // stand for them.
    if (channel == 0) return MakeColor(kColorRGB, 127.5, 127.5, 127.5);
    return channel == 1 ? MakeColor(kColorRGB, 224, 0, 224) : MakeColor(kColorRGB, 224, 224, 0);
  }
  BVVector color = GetMinimumColor(type);
  color.At(channel) = GetChannelMax(type, channel);
  return color;
}

BVVector ExtrapolateSpectrum(const BVVector& spectrum, i32 first, i32 last) {
  // Taken before anything is filled in, so that extended values cannot raise the limit.
  const double largest = spectrum.GetMax();
  BVVector result = spectrum;
  const auto extend = [&result, largest](i32 i, i32 step) {
    // Continues the line through the two neighbours: after 0.4 and 0.5 comes 0.6.
    double value = 2 * result.Get(i + step) - result.Get(i + 2 * step);
    // Together the two cases keep the value between 0 and the largest sample. This also holds if
    // the whole spectrum is negative and the largest lies below 0.
    if (value < 0 && value < largest) {
      value = std::min(0.0, largest);
    } else if (value > 0 && value > largest) {
      value = std::max(0.0, largest);
    }
    result.At(i) = value;
  };
  // Runs outwards, since each new value rests on the one before. The range from first to last
  // needs at least two samples; otherwise the line would start from values outside it.
  for (i32 i = first - 1; i >= 0; --i) extend(i, 1);
  for (i32 i = last + 1; i < result.GetDim(); ++i) extend(i, -1);
  return result;
}

}  // namespace BVColors
