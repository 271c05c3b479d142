/*
 * Takes a colour from type to type until it has the wanted one. Convert first settles what needs
 * no road, such as equal types, colorimetric pairs and scaled channels. For the rest it calls
 * DoStep repeatedly, which picks one conversion by the present type and the target. RGB is the
 * bridge between colorimetric and device colours, and CMY the hub for gray, CMYK and n inks.
 * SetInkColor fills inkColors_, which the n-colour steps read, so inks have to be told before
 * converting. The free functions at the end share one object that has no types of its own.
 */
#include "color/space/ColorTrafo.h"

#include <algorithm>
#include <cmath>

#include "base/settings/DataBase.h"
#include "color/cie/CIEFormulas.h"
#include "color/space/Colors.h"
#include "color/space/LinearBlack.h"

namespace {

constexpr char kSource[] = "BVColorTrafo";

// A plain RGB device with a gamma of 2; its rows add up to white.
constexpr BVMatrix3 kRGB2XYZ = {
    {0.4424, 0.3832, 0.1744, 0.2261, 0.6866, 0.0873, 0.0141, 0.1153, 0.8706}};
// Derived from the matrix above at compile time, so that a change there cannot leave the way back
// behind.
constexpr BVMatrix3 kXYZ2RGB = kRGB2XYZ.Inverted();

// Changes the label only; the values and their number stay, even if the new type has another
// channel count.
BVVector Relabel(const BVVector& color, u32 type) {
  BVVector result = color;
  result.SetType(type);
  return result;
}

// The first channels as channels of another type; what that has more is 0.
BVVector Resize(const BVVector& color, u32 type) {
  BVVector result = Relabel(color, type);
  result.SetDim(BVColors::GetChannelCount(type));
  return result;
}

// Corrects by a single turn, which is enough for -360 up to but not including 720: 480 becomes 120
// and -120 becomes 240.
double WrapOnce(double hue) {
  return hue >= 360 ? hue - 360 : hue < 0 ? hue + 360 : hue;
}

// Of red, green and blue in 0..1 that are not all the same.
double CalcRGBHue(double r, double g, double b, double max, double span) {
  // The largest channel selects the third of the circle and the other two the place in it. (1,
  // 0.5, 0) gives 60 * 0.5 = 30 degrees. The caller has to rule out a span of 0, which would
  // divide by zero.
  const double hue = 60 * (r == max   ? (g - b) / span
                           : g == max ? 2 + (b - r) / span
                                      : 4 + (r - g) / span);
  // Only the red third can be negative: (1, 0, 0.5) gives -30, which is 330.
  return hue < 0 ? hue + 360 : hue;
}

// Takes channels in 0..1 and does not clip, so that values outside the gamut survive the way back.
BVVector MakeRGB(double r, double g, double b) {
  return BVVector(3, kColorRGB, 255 * r, 255 * g, 255 * b);
}

// What is left of the paper when an ink amount is printed on top; all in percent.
void AddInk(double& ink, double amount) {
  // Works on the paper still uncovered: 50 on top of 50 leaves 25 and gives 75. Amounts within
  // 0..100 therefore never add up to more than 100, and their order does not matter.
  ink = 100 - (100 - ink) * (1 - amount / 100);
}

// The bit number of an ink is its channel in CMYK; the n-colour conversions rely on this when they
// shift by the channel.
enum InkBits : u32 { kC = 1, kM = 2, kY = 4, kK = 8 };

// What the inks of an n-colour device are taken for.
u32 GetUsualInk(i32 index) {
  // Entries 4 to 6 are red, green and blue as overprints of two inks. From index 7 on, an ink
  // counts as black.
  static constexpr u32 kInks[] = {kC, kM, kY, kK, kM | kY, kC | kY, kC | kM};
  return index < 7 ? kInks[index] : kK;
}

// The type whose name stands in settings. Older ones hold the four characters of its code.
u32 ReadType(const BVString& text) {
  // The lookup also finds names inside longer texts, so its answer counts only if it gives back
  // exactly this text. "mc0G" is in no list of names; it fails the comparison and is read as the
  // four characters of its code.
  const u32 type = BVColors::GetTypeFromName(text);
  if (text.IsEmpty() || BVColors::GetTypeName(type) == text) return type;
  return text.ToSignature();
}

}  // namespace

void BVColorTrafo::LoadSettings(const BVDataBase& settings) {
  BVCIETrafo::LoadSettings(settings);
  SetSrcType(ReadType(settings.GetString("SrcType")));
  SetDstType(ReadType(settings.GetString("DstType")));
}

// Writes names that ReadType can turn back. GetDstType gets 0 here, so that the source type does
// not stand in for a destination that is not set.
void BVColorTrafo::SaveSettings(BVDataBase& settings) {
  BVCIETrafo::SaveSettings(settings);
  settings.SetString("SrcType", BVColors::GetTypeName(GetSrcType()));
  settings.SetString("DstType", BVColors::GetTypeName(GetDstType(0)));
}

// Scaling treats each channel by itself, so a scaled type on either side makes the transform
// channelwise. The answer is stored at the first question; set the types before asking.
u32 BVColorTrafo::GetParam(u32 index) {
  if (index == kChannelwise && BVCIETrafo::GetParam(index) == kNotSet) {
    SetParam(index, BVColors::IsNormType(GetSrcType()) || BVColors::IsNormType(GetDstType(0)));
  }
  return BVCIETrafo::GetParam(index);
}

BVVector BVColorTrafo::Convert(u32 type, const BVVector& color) {
  if (!type) type = GetDstType(GetSrcType());
  const u32 colorType = color.GetType();
  // With no type to be found anywhere the colour goes back unchanged instead of raising an error.
  if (!type || colorType == type) return color;
  // A short way for Lab and XYZ, taken before any class is looked up.
  if ((type == kColorLab || type == kColorXYZ) &&
      (colorType == kColorXYZ || colorType == kColorLab)) {
    return BVCIETrafo::Convert(type, color);
  }
  const u32 typeClass = BVColors::GetTypeClass(type);
  if (typeClass == kClassCIE && BVColors::IsCIEType(colorType)) {
    return BVCIETrafo::Convert(type, color);
  }
  BVVector work = color;
  // Only the working copy gets the source type. If that is 0 as well, DoStep raises WrongDataType.
  if (!BVColors::IsKnownType(colorType)) work.SetType(GetSrcType());
  // Has to come before the test for a scaled target, because scaled values have no place on the
  // road of DoStep. They are spread over the range of the wanted type: three times 0.5 becomes Lab
  // 50, 0, 0.
  if (BVColors::IsNormType(work.GetType())) return DenormalizeColor(work, type);
  // The channel count of the result comes from the colour and not from the wanted type.
  if (typeClass == kClassNorm) return NormalizeColor(work);
  // No road is that long, but a subclass may lead in a circle.
  for (i32 step = 0; step < 100 && work.GetType() != type; ++step) work = DoStep(work, type);
  // An unknown target ends here too: RGB leads to XYZ and XYZ back to RGB until the steps are used
  // up.
  if (work.GetType() != type) BVRaise(BVError::WrongDataType, kSource, __LINE__);
  return work;
}

// Answers the colour as one of a type that is nearer to the wanted one.
BVVector BVColorTrafo::DoStep(const BVVector& color, u32 type) {
  // Lab to CMYK, for example, takes three calls: to RGB by way of XYZ, then to CMY, then to CMYK.
  const u32 from = color.GetType();
  const bool toNColor = BVColors::IsNColorType(type);
  if (BVColors::IsCIEType(from)) {
    // CMYK densities are no CIE type, but the base class makes them from colorimetric values
    // directly. Other targets leave through RGB.
    if (type == kColorCMYKDensity || BVColors::IsCIEType(type)) {
      return BVCIETrafo::Convert(type, color);
    }
    return XYZ2RGB(BVCIETrafo::Convert(kColorXYZ, color));
  }
  switch (from) {
    // A single ink that has been told is converted by its look; otherwise its amount is taken for
    // gray. The test for an empty array must stay in front of GetAt.
    case kColor1CLR:
      return !inkColors_.IsEmpty() && inkColors_.GetAt(0).GetType() ? NColor2CMY(color)
                                                                    : Relabel(color, kColorGray);
    case kColorHLS:
      return HLS2RGB(color);
    case kColorHSV:
      return HSV2RGB(color);
    case kColorRGB:
      if (type == kColorHLS) return RGB2HLS(color);
      if (type == kColorHSV) return RGB2HSV(color);
      // HLS and HSV must be dealt with before this line, since they are device types too and would
      // be sent on to CMY.
      return BVColors::IsDeviceType(type) ? RGB2CMY(color) : RGB2XYZ(color);
    case kColorGray:
      return Gray2CMY(color);
    case kColorCMY:
      switch (type) {
        case kColor1CLR:
          // The weighted mean of the three amounts is an ink amount already, so only the label
          // changes.
          return Relabel(RGB2Gray(color), type);
        // Two and three inks are taken by position right here. A subclass that replaces CMY2NColor
        // is not asked for them.
        case kColor2CLR:
        case kColor3CLR:
          return Resize(color, type);
        case kColorCMYK:
          return CMY2CMYK(color);
        case kColorGray:
          return RGB2Gray(color);
        default:
          return toNColor ? CMY2NColor(color, type) : CMY2RGB(color);
      }
    case kColorCMYK:
      // Goes straight to n inks and so keeps black as a channel of its own, which the way over CMY
      // would dissolve.
      return toNColor ? CMYK2NColor(color, type) : CMYK2CMY(color);
    case kColorCMYKDensity: {
      // The cut to three channels drops the black density. A density of 1 counts as 50 percent, so
      // 2.5 would be 125 and is clipped to 100.
      BVVector cmy = Resize(color, kColorCMY);
      cmy *= 50;
      cmy.Clip(0, 100);
      return cmy;
    }
    default:
      break;
  }
  if (!BVColors::IsNColorType(from)) BVRaise(BVError::WrongDataType, kSource, __LINE__);
  // From n inks to another number of inks the amounts stay at their positions and are not mixed
  // anew.
  if (toNColor) return CMY2NColor(color, type);
  return type == kColorCMYK ? NColor2CMYK(color) : NColor2CMY(color);
}

BVVector BVColorTrafo::RGB2XYZ(const BVVector& rgb) {
  double values[3];
  for (i32 i = 0; i < 3; ++i) {
    const double value = rgb.Get(i) / 255;
    // Squares the value but keeps its sign, so that XYZ2RGB can restore negative channels.
    values[i] = value * std::abs(value);
  }
  kRGB2XYZ.Apply(values, values);
  // RGB white is 1, 1, 1 after the matrix and thus becomes exactly the white of this object. RGB
  // 127.5 gives 0.25 and, for D50, XYZ 24.105, 25, 20.6225.
  const double* white = GetWhite().GetData();
  return BVVector(3, kColorXYZ, values[0] * white[0], values[1] * white[1], values[2] * white[2]);
}

BVVector BVColorTrafo::XYZ2RGB(const BVVector& xyz) {
  const double* white = GetWhite().GetData();
  double values[3];
  for (i32 i = 0; i < 3; ++i) {
    // A white with a zero component cannot be divided out, so this raises an error instead of
    // passing infinities on.
    if (white[i] == 0) BVRaise(BVError::DivZero, kSource, __LINE__);
    values[i] = xyz.Get(i) / white[i];
  }
  kXYZ2RGB.Apply(values, values);
  // Colours outside the gamut have negative values here. The root is taken of the amount and the
  // sign put back, which avoids NaN and undoes the signed square of RGB2XYZ.
  for (double& value : values) value = std::copysign(std::sqrt(std::abs(value)), value);
  return MakeRGB(values[0], values[1], values[2]);
}

// No ink is 255 and full ink is 0. CMY2RGB is the exact counterpart; neither of them clips.
BVVector BVColorTrafo::RGB2CMY(const BVVector& rgb) {
  return BVVector(3, kColorCMY, 100 - rgb.Get(0) / 255 * 100, 100 - rgb.Get(1) / 255 * 100,
                  100 - rgb.Get(2) / 255 * 100);
}

BVVector BVColorTrafo::CMY2RGB(const BVVector& cmy) {
  return BVVector(3, kColorRGB, 255 - cmy.Get(0) / 100 * 255, 255 - cmy.Get(1) / 100 * 255,
                  255 - cmy.Get(2) / 100 * 255);
}

// The weights 3, 4 and 1 add up to 8, so the scale is kept: CMY 20, 40, 80 gives 300 / 8 = 37.5.
// DoStep calls this with CMY, and the result is an amount of ink, not a brightness.
BVVector BVColorTrafo::RGB2Gray(const BVVector& color) {
  return BVVector(1, kColorGray, (3 * color.Get(0) + 4 * color.Get(1) + color.Get(2)) / 8);
}

BVVector BVColorTrafo::Gray2CMY(const BVVector& gray) {
  return BVVector(3, kColorCMY, gray.Get(0), gray.Get(0), gray.Get(0));
}

BVVector BVColorTrafo::CMY2CMYK(const BVVector& cmy) {
  // The smallest amount is the gray that all three inks share and the most that black may replace.
  // CMY 45, 90, 90 has 45 in common, which becomes a black of 50 and leaves no cyan.
  const double gray = std::min({cmy.Get(0), cmy.Get(1), cmy.Get(2)});
  return AddLinearBlack(cmy, gray / kBlackFactor);
}

BVVector BVColorTrafo::CMYK2CMY(const BVVector& cmyk) {
  return RemoveLinearBlack(cmyk);
}

// Fits because the first four usual inks are cyan, magenta, yellow and black in this order. Told
// ink colours are not looked at.
BVVector BVColorTrafo::CMYK2NColor(const BVVector& cmyk, u32 type) {
  return Resize(cmyk, type);
}

// DoStep also calls this with n inks, so the colour may have any number of channels.
BVVector BVColorTrafo::CMY2NColor(const BVVector& color, u32 type) {
  return Resize(color, type);
}

BVVector BVColorTrafo::NColor2CMYK(const BVVector& color) {
  double cmyk[4] = {};
  for (i32 i = 0; i < color.GetDim(); ++i) {
    const double amount = color.Get(i);
    // The dimension tells a stored look from the empty entries that lie between told inks.
    const bool isKnown = i < inkColors_.GetCount() && inkColors_.GetAt(i).GetDim() >= 4;
    for (i32 ink = 0; ink < 4; ++ink) {
      if (isKnown) {
        // The look is what the ink gives at 100 percent. At an amount of 50, a magenta part of 60
        // adds 30.
        AddInk(cmyk[ink], amount * inkColors_.GetAt(i).Get(ink) / 100);
      } else if (GetUsualInk(i) >> ink & 1) {
        AddInk(cmyk[ink], amount);
      }
    }
  }
  return BVVector(4, kColorCMYK, cmyk);
}

BVVector BVColorTrafo::NColor2CMY(const BVVector& color) {
  double cmy[3] = {};
  for (i32 i = 0; i < color.GetDim(); ++i) {
    const double amount = color.Get(i);
    const bool isKnown = i < inkColors_.GetCount() && inkColors_.GetAt(i).GetDim() >= 4;
    const u32 usual = GetUsualInk(i);
    for (i32 ink = 0; ink < 3; ++ink) {
      if (isKnown) {
        const BVVector& look = inkColors_.GetAt(i);
        // A copy, because AddInk changes its first argument and the stored look must stay as it
        // is.
        double part = look.Get(ink);
        // The black of the look goes on each of the three parts before the amount is applied:
        // magenta 60 with black 20 is 68, and 34 at an amount of 50.
        AddInk(part, look.Get(3));
        AddInk(cmy[ink], amount * part / 100);
      } else if (usual == kK || usual >> ink & 1) {
        AddInk(cmy[ink], amount);
      }
    }
  }
  return BVVector(3, kColorCMY, cmy);
}

void BVColorTrafo::SetInkColor(i32 index, const BVVector& color) {
  // A colour without type leaves an earlier look of this ink in place.
  if (!color.GetType()) return;
  // Converts with the shared default object and not with this one, so steps that a subclass
  // replaces have no influence. Clipping then keeps each part within 0..100, as AddInk expects.
  BVVector cmyk = ConvertColor(kColorCMYK, color);
  BVColors::ClipColor(cmyk);
  inkColors_.SetAtGrow(index, cmyk);
}

BVVector BVColorTrafo::HLS2RGB(const BVVector& hls) {
  const double hue = hls.Get(0), lightness = hls.Get(1) / 100, saturation = hls.Get(2) / 100;
  if (saturation == 0) return MakeRGB(lightness, lightness, lightness);
  // The highest and the lowest channel, with the lightness midway between them.
  const double high = lightness <= 0.5 ? lightness * (1 + saturation)
                                       : lightness + saturation - lightness * saturation;
  const double low = 2 * lightness - high;
  // One channel around the circle: it rises from 0 to 60 degrees, stays high up to 180, falls
  // until 240 and is low for the rest. The other channels follow the same curve, shifted by 120
  // degrees.
  const auto calcChannel = [low, high](double h) {
    h = WrapOnce(h);
    if (h < 60) return low + (high - low) * h / 60;
    if (h < 180) return high;
    return h < 240 ? low + (high - low) * (240 - h) / 60 : low;
  };
  // For hue 210, lightness 50 and saturation 100, red is asked at 330 and is 0, green at 210 is
  // 0.5 and blue at 90 is 1.
  return MakeRGB(calcChannel(hue + 120), calcChannel(hue), calcChannel(hue - 120));
}

BVVector BVColorTrafo::HSV2RGB(const BVVector& hsv) {
  const double saturation = hsv.Get(1) / 100, v = hsv.Get(2) / 100;
  if (saturation == 0) return MakeRGB(v, v, v);
  // The circle has six sectors of 60 degrees, and f is the place within one. Hue 30 is sector 0
  // with f = 0.5.
  const double hue = WrapOnce(hsv.Get(0)) / 60, sector = std::trunc(hue), f = hue - sector;
  // p is the lowest channel, q falls within the sector and t rises. With full saturation and
  // value, hue 30 has t = 0.5 and gives RGB 255, 127.5, 0.
  const double p = v * (1 - saturation), q = v * (1 - saturation * f),
               t = v * (1 - saturation * (1 - f));
  if (sector == 0) return MakeRGB(v, t, p);
  if (sector == 1) return MakeRGB(q, v, p);
  if (sector == 2) return MakeRGB(p, v, t);
  if (sector == 3) return MakeRGB(p, q, v);
  return sector == 4 ? MakeRGB(t, p, v) : MakeRGB(v, p, q);
}

BVVector BVColorTrafo::RGB2HLS(const BVVector& rgb) {
  const double r = rgb.Get(0) / 255, g = rgb.Get(1) / 255, b = rgb.Get(2) / 255;
  const double max = std::max({r, g, b}), min = std::min({r, g, b}), span = max - min;
  const double lightness = (max + min) / 2;
  // Gray has no hue. It gets 0, and the divisions by the span are avoided.
  if (span == 0) return BVVector(3, kColorHLS, 0.0, 100 * lightness, 0);
  // The counterpart of the two cases in HLS2RGB. For channels within 0..255 neither divisor can be
  // 0 once the span is not.
  const double saturation = lightness <= 0.5 ? span / (max + min) : span / (2 - max - min);
  return BVVector(3, kColorHLS, CalcRGBHue(r, g, b, max, span), 100 * lightness, 100 * saturation);
}

BVVector BVColorTrafo::RGB2HSV(const BVVector& rgb) {
  const double r = rgb.Get(0) / 255, g = rgb.Get(1) / 255, b = rgb.Get(2) / 255;
  const double max = std::max({r, g, b}), span = max - std::min({r, g, b});
  // Black would divide by a maximum of 0 and gray by a span of 0; both get hue and saturation 0.
  if (max == 0 || span == 0) return BVVector(3, kColorHSV, 0.0, 0, 100 * max);
  return BVVector(3, kColorHSV, CalcRGBHue(r, g, b, max, span), 100 * span / max, 100 * max);
}

// Channelwise only if both types are set and equal. It asks BVCIETrafo and passes over
// BVColorTrafo, which would otherwise store its own rule for scaled types first.
u32 BVDefaultColorTrafo::GetParam(u32 index) {
  if (index == kChannelwise && BVCIETrafo::GetParam(index) == kNotSet) {
    SetParam(index, GetSrcType() && GetSrcType() == GetDstType(0));
  }
  return BVCIETrafo::GetParam(index);
}

// Threads get this very object instead of a copy, so types and ink colours have to be set before
// they start.
BVPtr<BVTrafo> BVDefaultColorTrafo::CloneForThread() {
  return BVPtr<BVTrafo>(this, false);
}

BVMatrix BVDefaultColorTrafo::ConvertMatrix(u32 type, const BVMatrix& colors) {
  BVMatrix result;
  // ConvertLabColumns tells whether it has filled the result; if not, the general conversion does
  // the work.
  return ConvertLabColumns(type, colors, result) ? result
                                                 : BVColorTrafo::ConvertMatrix(type, colors);
}

BVMatrix BVDefaultColorTrafo::ApplyColumns(const BVMatrix& in) {
  const u32 type = GetDstType(0);
  // Columns that already have the destination type pass through untouched.
  if (type && in.GetType() == type) return in;
  BVMatrix result;
  return ConvertLabColumns(type, in, result) ? result : BVColorTrafo::ApplyColumns(in);
}

BVDefaultColorTrafo* GetSharedDefaultColorTrafo() {
  // A local static is made once, even when several threads come first together. It has no source
  // type, so a colour without type cannot be converted to a real one through it.
  static BVDefaultColorTrafo trafo;
  return &trafo;
}

BVVector ConvertColor(u32 type, const BVVector& color) {
  return !type || color.GetType() == type ? color
                                          : GetSharedDefaultColorTrafo()->Convert(type, color);
}

BVMatrix ConvertColors(u32 type, const BVMatrix& colors) {
  return !type || colors.GetType() == type
             ? colors
             : GetSharedDefaultColorTrafo()->ConvertMatrix(type, colors);
}

BVMatrix ConvertHuesToAxes(const BVMatrix& colors) {
  // The type is also given as the fallback, so colours without a polar form pass through
  // unchanged.
  return ConvertColors(BVColors::GetRectangularType(colors.GetType(), colors.GetType()), colors);
}

BVVector GetSolidInk(u32 type, i32 channel) {
  // For RGB, channel 0 asks for cyan: CMY 100, 0, 0 becomes RGB 0, 255, 255.
  return type == kColorRGB
             ? ConvertColor(kColorRGB, BVColors::GetChannelDisplayColor(kColorCMY, channel))
             : BVColors::GetChannelDisplayColor(type, channel);
}

BVVector NormalizeColor(const BVVector& color) {
  const u32 type = color.GetType(), normType = BVColors::GetNormColorType(color.GetDim());
  BVVector result = Relabel(color, normType);
  // Colours that are scaled already or have no known range keep their values and only get the
  // counted type.
  if (BVColors::IsNormType(type) || !BVColors::IsKnownType(type)) return result;
  double* values = result.GetBuffer();
  for (i32 i = 0; i < result.GetDim(); ++i) {
    const double min = BVColors::GetChannelMin(type, i);
    // Lab 50, 0, 0 gives 50 / 100 and 128 / 256 twice, so 0.5 in each channel. Values outside the
    // range are not clipped.
    values[i] = (values[i] - min) / (BVColors::GetChannelMax(type, i) - min);
  }
  return result;
}

BVVector DenormalizeColor(const BVVector& color, u32 type) {
  if (type == kClassNorm || !BVColors::IsKnownType(type)) return Relabel(color, type);
  BVVector result = Resize(color, type);
  double* values = result.GetBuffer();
  // Channels that the colour did not have stay at the 0 that Resize gave them and are not moved to
  // the minimum of the range.
  const i32 count = std::min(result.GetDim(), color.GetDim());
  for (i32 i = 0; i < count; ++i) {
    const double min = BVColors::GetChannelMin(type, i);
    values[i] = values[i] * (BVColors::GetChannelMax(type, i) - min) + min;
  }
  return result;
}
