// What kinds of colour values there are. A colour type is a number of four characters that a vector
// or matrix carries; everything else about the type follows from the list below and from the
// questions in Colors.h.
#pragma once

#include "base/core/Types.h"

// Some codes stand for a whole class of types and have no channels themselves.
inline constexpr u32 kClassCIE = FourCC("CIE ");     // colorimetric and spectral values
inline constexpr u32 kClassDevice = FourCC("DCS ");  // what devices are driven with
inline constexpr u32 kClassOther = FourCC("OTHR");
inline constexpr u32 kClassNorm = FourCC("nm\0\0");  // channels scaled to 0..1

// Every type with a name of its own: constant, code, name, class, channels, range, and the lowest
// and highest values of channels 0, 1, 2 and all further ones. Spectral types have a channel for
// every 10 nm from 380 to 730 nm.
//
// Built from a count are the types of n inks ("1CLR" to "FCLR", "mc0G" to "mcZZ"; 0..100) and those
// of n scaled channels ("nm00" to "nmZZ"; 0..1).
#define BV_COLOR_TYPES(X)                                                                        \
  X(kColorXYZ, "XYZ ", "XYZ", kClassCIE, 3, 200, 0, 0, 0, 0, 200, 200, 200, 200)                 \
  X(kColorXYZNorm, "XYZN", "XYZ-Norm", kClassCIE, 3, 1, 0, 0, 0, 0, 1, 1, 1, 1)                  \
  X(kColorYxy, "Yxy ", "Yxy", kClassCIE, 3, 200, 0, 0, 0, 0, 200, 1, 1, 1)                       \
  X(kColorYuv, "Yuv ", "Yu'v'", kClassCIE, 3, 200, 0, 0, 0, 0, 200, 1, 1, 1)                     \
  X(kColorLab, "Lab ", "Lab", kClassCIE, 3, 256, 0, -128, -128, -128, 100, 128, 128, 128)        \
  X(kColorLabX, "LabX", "LabX", kClassCIE, 4, 256, 0, -128, -128, 0, 100, 128, 128, 100)         \
  X(kColorLCh, "LCh ", "LCh", kClassCIE, 3, 360, 0, 0, 0, 0, 100, 255, 360, 360)                 \
  X(kColorLuv, "Luv ", "Luv", kClassCIE, 3, 256, 0, -128, -128, -128, 100, 128, 128, 128)        \
  X(kColorLChuv, "LChu", "LCh-uv", kClassCIE, 3, 360, 0, 0, 0, 0, 100, 255, 360, 360)            \
  X(kColorJab, "Jab ", "Jab", kClassCIE, 3, 256, 0, -128, -128, -128, 100, 128, 128, 128)        \
  X(kColorJCh, "JCh ", "JCh", kClassCIE, 3, 360, 0, 0, 0, 0, 100, 255, 360, 360)                 \
  X(kColorLcs, "Lcs ", "Lcs", kClassCIE, 3, 256, 0, -150, -150, -150, 100, 150, 150, 150)        \
  X(kColorLcsh, "Lcsh", "Lcsh", kClassCIE, 3, 360, 0, 0, 0, 0, 100, 255, 360, 360)               \
  X(kColorReflectance, "refl", "Remission", kClassCIE, 36, 2, 0, 0, 0, 0, 2, 2, 2, 2)            \
  X(kColorTransmission, "tran", "Transmission", kClassCIE, 36, 2, 0, 0, 0, 0, 2, 2, 2, 2)        \
  X(kColorEmission, "emis", "Emission", kClassCIE, 36, 2000, 0, 0, 0, 0, 2000, 2000, 2000, 2000) \
  X(kColorDensity, "dens", "Density", kClassCIE, 36, 10, 0, 0, 0, 0, 10, 10, 10, 10)             \
  X(kColorKelvin, "kelv", "Kelvin", kClassCIE, 1, 30000, 1000, 1000, 1000, 1000, 30000, 30000,   \
    30000, 30000)                                                                                \
  X(kColorRGB, "RGB ", "RGB", kClassDevice, 3, 255, 0, 0, 0, 0, 255, 255, 255, 255)              \
  X(kColorHSV, "HSV ", "HSV", kClassDevice, 3, 360, 0, 0, 0, 0, 360, 100, 100, 100)              \
  X(kColorHLS, "HLS ", "HLS", kClassDevice, 3, 360, 0, 0, 0, 0, 360, 100, 100, 100)              \
  X(kColorGray, "GRAY", "GRAY", kClassDevice, 1, 100, 0, 0, 0, 0, 100, 100, 100, 100)            \
  X(kColorCMY, "CMY ", "CMY", kClassDevice, 3, 100, 0, 0, 0, 0, 100, 100, 100, 100)              \
  X(kColorCMYK, "CMYK", "CMYK", kClassDevice, 4, 100, 0, 0, 0, 0, 100, 100, 100, 100)            \
  X(kColorCMYKDensity, "DENS", "CMYK-Density", kClassOther, 4, 10, 0, 0, 0, 0, 10, 10, 10, 10)

#define BV_COLOR_TYPE(constant, code, ...) inline constexpr u32 constant = FourCC(code);
BV_COLOR_TYPES(BV_COLOR_TYPE)
#undef BV_COLOR_TYPE

inline constexpr u32 kColorNone = 0;
inline constexpr u32 kColor1CLR = FourCC("1CLR");
inline constexpr u32 kColor2CLR = FourCC("2CLR");
inline constexpr u32 kColor3CLR = FourCC("3CLR");
inline constexpr u32 kColor4CLR = FourCC("4CLR");

// Samples of a spectrum, and the wavelength of one of them.
inline constexpr i32 kSpectrumSize = 36;
constexpr i32 GetWavelength(i32 sample) {
  return 380 + 10 * sample;
}
