// Colours as text: in reports, settings, measurement files and what people type.

#include "base/core/Numbers.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/NumberText.h"

namespace {

// False for the terminating zero as well, so the chained tests on a name below stop before they
// read past its end.
bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// The spectrum of an illuminant's name, else an empty colour.
BVVector FindIlluminantSpectrum(const BVString& text) {
  const char* name = text.CStr();
  // "D50" gives 100 * 50 = 5000 kelvin. Text after the two digits is tolerated here unless it
  // starts with another digit, whereas the lookup of whites wants exactly three characters.
  if (name[0] == 'D' && IsDigit(name[1]) && IsDigit(name[2])) {
    const double kelvin = 100 * ScanDouble(name + 1);
    if (name[3] == 'U' && name[4] == 'V') {
      return CalcTemperatureSpectrumNoUV(kelvin, GetObserver2Table());
    }
    // More digits make it a code of something else.
    return IsDigit(name[3]) ? BVVector() : CalcTemperatureSpectrum(kelvin, GetObserver2Table());
  }
  if (text == "A") return GetIlluminantASpectrum();
  if (text == "Equal" || text == "Uniform") return GetEqualEnergySpectrum();
  if (name[0] == 'F' && IsDigit(name[1])) {
    const i32 number = ScanInt(name + 1);
    // Printing the number again and comparing demands the exact spelling, so "F02" or "F11 x" is
    // no illuminant.
    if (number >= 1 && number <= 12 && text == BVString::Format("F%d", number)) {
      return GetFluorescentSpectrum(number);
    }
  }
  return {};
}

// The white of an illuminant's name, else an empty colour.
BVVector FindIlluminantWhite(const BVString& text) {
  const char* name = text.CStr();
  if (text.GetLength() == 3 && name[0] == 'D' && IsDigit(name[1]) && IsDigit(name[2])) {
    return CalcWhiteFromTemperature(100 * ScanInt(name + 1), GetObserver2Table());
  }
  if (text == "A") return BVColors::GetAWhite();
  if (text == "C") return BVColors::GetCWhite();
  if (text == "F2") return BVColors::GetF2White();
  if (text == "F7") return BVColors::GetF7White();
  if (text == "F11") return BVColors::GetF11White();
  return {};
}

// Reads a colour whose type may be a class. Answers an error code.
i32 ReadNumbers(const BVString& text, u32 type, BVVector& color) {
  // For a class, the count of numbers in the text decides the type.
  if (type == kClassDevice || type == kClassNorm || type == kClassCIE) {
    color.FromText(text);
    const i32 count = color.GetDim();
    if (type == kClassCIE) {
      type = count == 3 ? kColorLab : count == kSpectrumSize ? kColorReflectance : 0;
      if (!type) return BVError::WrongDataType;
    } else if (count > BVColors::kMaxChannels) {
      // Tested before the type is built, since the builders raise an error for such a count and
      // here the caller decides whether to throw.
      return BVError::DimMismatch;
    } else if (type == kClassNorm) {
      type = BVColors::GetNormColorType(count);
    } else {
      // Three device numbers are taken as RGB, where GetDeviceColorType would answer CMY.
      type = count == 3 ? kColorRGB : BVColors::GetDeviceColorType(count);
    }
  } else {
    const i32 count = BVColors::GetChannelCount(type);
    color.SetDim(count);
    const char* next = text.CStr();
    for (i32 i = 0; i < count; ++i) {
      while (*next == ' ' || (*next >= '\t' && *next <= '\r')) ++next;
      // Blanks are skipped first, so a text that ends too early can be told from one that goes on
      // with something other than a number. What follows the last number needed is not looked at.
      if (!*next) return BVError::BufferTooSmall;
      const char* end;
      color.At(i) = ScanFloat(next, &end);
      if (end == next) return BVError::WrongDataType;
      next = end;
    }
  }
  color.SetType(color.GetDim() ? type : 0);
  return BVError::NoErr;
}

}  // namespace

namespace BVColors {

BVString ColorToString(const BVVector& color, const char* format, u32 flags) {
  static constexpr char kBlanks[] = " \t\n\r";
  const u32 type = color.GetType();
  BVString text;
  for (i32 i = 0; i < color.GetDim(); ++i) {
    const char* used = format;
    if (!used) {
      const double max = GetChannelMax(type, i);
      // Inks reach 100 and RGB 255, so they get one decimal, while CIE types keep two even when
      // their range is that large. Each format brings its own separating blank; a caller's format
      // must do the same.
      used = !type                          ? "%.2f "
             : max < 10                     ? "%.4f "
             : max < 100 || IsCIEType(type) ? "%.2f "
                                            : "%.1f ";
    }
    text += FormatNumber(color.Get(i), used);
  }
  if (flags & kWithTypeName) {
    const i32 length = text.GetLength();
    // A caller's format may not end in a blank, and the type name must not stick to the last
    // number.
    if (length && !std::strchr(kBlanks, text.GetAt(length - 1))) text += ' ';
    text += GetTypeName(type);
  }
  return text.TrimChars(kBlanks, false, true);
}

BVVector ParseColor(u32 type, const BVString& text, bool throwOnError) {
  // Spectra are tried before whites, so without a type "D50" gives a spectrum; with kColorXYZ it
  // gives the white.
  if (!type || type == kColorEmission) {
    BVVector spectrum = FindIlluminantSpectrum(text);
    if (spectrum.GetDim()) return spectrum;
  }
  if (!type || type == kColorXYZ || type == kClassCIE) {
    BVVector white = FindIlluminantWhite(text);
    if (white.GetDim()) return white;
  }
  BVString numbers = text;
  // A type named in the text overrides the one asked for. Its name is cut out before reading, or
  // the 6 of "6CLR" would count as a channel value.
  if (const u32 named = GetTypeFromName(text)) {
    type = named;
    numbers = text.Replace(GetTypeName(named), "", true);
  }
  BVVector color;
  const i32 code = ReadNumbers(numbers, type, color);
  if (code == BVError::NoErr) return color;
  // Without the throw, a partly read colour is dropped and an empty one returned.
  if (throwOnError) BVRaise(code, "BVColors", __LINE__);
  return {};
}

BVString GetColorName(const BVVector& color) {
  BVVector jch;
  try {
    jch = ConvertColor(kColorJCh, color);
  } catch (const BVError&) {
    // A colour that cannot be converted gets an empty name instead of an error.
    return {};
  }
  const double lightness = jch.Get(0), chroma = jch.Get(1);
  constexpr double kLighterThanPaper = 103;  // on board, whose brown is not seen
  if (lightness > kLighterThanPaper) return "White";
  if (chroma < 15) return lightness < 30 ? "Black" : lightness < 70 ? "Gray" : "White";
  const double hue = jch.Get(2) < 0 ? jch.Get(2) + 360 : jch.Get(2);
  // Magenta lies across hue 0: above 315 here, and below 20 in the table's first row.
  if (hue > 315) return "Magenta";
  static constexpr struct {
    double end;
    const char* name;
  } kHues[] = {{20, "Magenta"}, {45, "Red"},   {80, "Orange"}, {110, "Yellow"},
               {185, "Green"},  {240, "Cyan"}, {280, "Blue"}};
  // The rows must stay in ascending order, as the first end above the hue wins: 45 is Orange, not
  // Red. Hues from 280 to 315 pass every row and are Violet.
  for (const auto& [end, name] : kHues) {
    if (hue < end) return name;
  }
  return "Violet";
}

BVString MakeUniqueName(const BVArray<BVString>& names, const BVString& base) {
  BVString name = base;
  // The suffix goes on `base`, not on the last attempt: with "Ink" and "Ink-2" taken the result is
  // "Ink-3". The list is not changed, so the caller has to add the name before asking for the
  // next.
  for (i32 k = 2; names.Find(name) >= 0; ++k) {
    name = base + "-" + BVString().FromInt(k);
  }
  return name;
}

}  // namespace BVColors
