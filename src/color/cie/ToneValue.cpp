/*
 * Turns measured colours into three kinds of figure. Tone values compare a tint with paper and
 * solid, by ink density when the three are spectra or densities and by weighted XYZ otherwise. The
 * search for a medium's white and black rates the patches in XYZ or Lab, then picks or combines
 * columns of the input; the white is settled first because some blacks are judged by it. Gray
 * steps and luminances are read, in both directions, from one table that is built at first use and
 * constant afterwards.
 */
#include "color/cie/ToneValue.h"

#include <algorithm>
#include <cmath>

#include "color/cie/CIEFormulas.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

constexpr char kSource[] = "BVCIETools";

// The first column with the largest rating.
template <class Rate>
i32 FindBestColumn(const BVMatrix& colors, Rate rate) {
  // The first column is taken whatever its rating, because ratings may be negative: dark patches
  // are found by negating their brightness. On a tie the earlier column stays. A matrix without
  // columns gives 0, so callers must rule that out.
  i32 best = 0;
  double highest = 0;
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    const BVVector color = colors.GetColumn(i);
    const double rating = rate(color.GetData());
    if (i == 0 || rating > highest) {
      highest = rating;
      best = i;
    }
  }
  return best;
}

double GetXYZSum(const double* xyz) {
  return xyz[0] + xyz[1] + xyz[2];
}

double GetHalfChroma(const double* lab) {
  return std::sqrt(lab[1] * lab[1] + lab[2] * lab[2]) / 2;
}

// The extremes of every channel, as a colour of the matrix's type.
template <class Choose>
BVVector CombineColumns(const BVMatrix& colors, Choose choose) {
  // Extremes are taken where a channel is an amount of light, then converted back. In Lab the
  // least a and b would make a strong blue-green, not a dark colour. At least one column is
  // needed, as the first one starts the chain.
  const u32 type = BVColors::IsMeasurementType(colors.GetType()) ? kColorReflectance : kColorXYZ;
  const BVMatrix converted = ConvertColors(type, colors);
  BVVector result = converted.GetColumn(0);
  for (i32 i = 1; i < converted.GetCols(); ++i) result = choose(result, converted.GetColumn(i));
  return ConvertColor(colors.GetType(), result);
}

const BVVector& GetJNDLuminances() {
  static const BVVector table = [] {
    BVVector luminances(1024);
    for (i32 i = 0; i < 1024; ++i) {
      // Entry i belongs to step i + 1. Both polynomials run over the natural logarithm of the
      // step, and their quotient is the decimal logarithm of the luminance. For i = 0, u is 0 and
      // the entry is 10^-1.3011877, about 0.05.
      const double u = std::log(i + 1.0);
      const double above =
          -1.3011877 + u * (0.080242636 + u * (0.13646699 + u * (-0.025468404 + u * 0.0013635334)));
      const double below =
          1 + u * (-0.025840191 +
                   u * (-0.10320229 + u * (0.02874562 + u * (-0.0031978977 + u * 0.00012992634))));
      luminances[i] = std::pow(10, above / below);
    }
    return luminances;
  }();
  return table;
}

}  // namespace

double CalcToneValue(const BVVector& paper, const BVVector& solid, const BVVector& tint, i32 mode) {
  // The three must share one measure, so a single value of another type sends them all to XYZ.
  const bool hasDensities = BVColors::IsSpectralOrDensityType(paper.GetType()) &&
                            BVColors::IsSpectralOrDensityType(solid.GetType()) &&
                            BVColors::IsSpectralOrDensityType(tint.GetType());
  return hasDensities ? CalcDensityToneValue(paper, solid, tint, mode)
                      : CalcColorimetricToneValue(paper, solid, tint, mode);
}

double CalcDensityToneValue(const BVVector& paper, const BVVector& solid, const BVVector& tint,
                            i32 mode) {
  const BVVector p = ConvertColor(kColorCMYKDensity, paper);
  const BVVector s = ConvertColor(kColorCMYKDensity, solid);
  const BVVector t = ConvertColor(kColorCMYKDensity, tint);
  i32 channel = mode;
  // Other modes pick the channel in which paper and solid differ most, the lower one on a tie. A
  // solid of little chroma overrides that with channel 3, whatever slight cast it has.
  if (mode < 0 || mode > 3) {
    constexpr double kNeutralChroma = 15;
    channel = 0;
    for (i32 i = 1; i < 4; ++i) {
      if (std::abs(p.Get(i) - s.Get(i)) > std::abs(p.Get(channel) - s.Get(channel))) channel = i;
    }
    if (ConvertColor(kColorLCh, solid).Get(1) < kNeutralChroma) channel = 3;
  }
  const double paperDensity = p.Get(channel), solidDensity = s.Get(channel);
  const double tintDensity = t.Get(channel);
  // These exits also keep the division below from zero, as past them paper < tint < solid holds.
  // With densities of 0, 0.3 and 1 the result is (1 - 0.501) / (1 - 0.1), about 0.554.
  if (paperDensity >= tintDensity) return 0;
  if (tintDensity >= solidDensity) return 1;
  return (1 - std::pow(10, paperDensity - tintDensity)) /
         (1 - std::pow(10, paperDensity - solidDensity));
}

double CalcColorimetricToneValue(const BVVector& paper, const BVVector& solid, const BVVector& tint,
                                 i32 mode) {
  const BVVector p = ConvertColor(kColorXYZ, paper), s = ConvertColor(kColorXYZ, solid);
  const BVVector t = ConvertColor(kColorXYZ, tint);
  // Cyan shows in X, but so does the blue that Z sees.
  double blue = -0.55;
  if (mode <= 0 && p.Get(0) > 0 && p.Get(2) > 0) {
    // The share of Z taken off X shrinks as the solid gets darker in X or Z. It stays at 0.55 once
    // the product of the two solid-to-paper ratios is 0.11 or more.
    blue = std::max(blue, -5 * s.Get(2) * s.Get(0) / (p.Get(2) * p.Get(0)));
  }
  const BVVector red(3, 0, 1, 0, blue), green(3, 0, 0.0, 1, 0), blueOnly(3, 0, 0.0, 0, 1);
  BVVector weights = BVVector::Of(1, 1, 1);
  if (mode < 0) {
    double most = 0;
    for (const BVVector* candidate : {&red, &green, &blueOnly}) {
      // Dividing by the sum of the weights puts the candidates on one scale. For a paper of 80,
      // 85, 70 and a solid of 70, 80, 10 the contrasts are about 51.1, 5 and 60, so Z is used.
      // Equal paper and solid leave the weights at 1, 1, 1.
      const double contrast = std::abs(Dot(*candidate / candidate->GetSum(), p - s));
      if (contrast > most) {
        most = contrast;
        weights = *candidate;
      }
    }
  } else if (mode == 0) {
    weights = red;
  } else if (mode == 1 || mode == 3) {
    weights = green;
  } else if (mode == 2) {
    weights = blueOnly;
  }
  const double a = Dot(weights, p), b = Dot(weights, s), c = Dot(weights, t);
  // The scale of the weights cancels here, so they need not add up to 1. The result stays within
  // 0..1 without a clamp.
  return a == b ? 0 : std::abs(a - c) / (std::abs(a - c) + std::abs(b - c));
}

void FindMediaWhite(const BVMatrix& colors, BVVector& black, BVVector& white, u32 mode) {
  // Without a column there is nothing to pick, and the helpers above count on at least one.
  if (colors.IsEmpty()) BVRaise(BVError::IndexError, kSource, __LINE__);
  const BVMatrix xyz = ConvertColors(kColorXYZ, colors);
  switch (mode & 0xF0) {
    case kWhiteMostXYZ:
    case kWhiteMostXYZ1:
    case kWhiteMostXYZ5:
      // The rating uses XYZ, but the column is fetched from the input by its index, so its numbers
      // and type are kept.
      white = colors.GetColumn(FindBestColumn(xyz, GetXYZSum));
      break;
    case kWhiteMostY:
      white = colors.GetColumn(FindBestColumn(xyz, [](const double* c) { return c[1]; }));
      break;
    case kWhiteOfAllColors:
      white = CombineColumns(colors, ElementMax);
      break;
    case kWhiteMostLab:
      white = colors.GetColumn(FindBestColumn(ConvertColors(kColorLab, xyz), [](const double* lab) {
        // Chroma counts half against lightness: L 95 with a chroma of 10 rates 90 and loses to a
        // neutral 91.
        return lab[0] - GetHalfChroma(lab);
      }));
      break;
    default:
      BVRaise(BVError::ArgErr, kSource, 295);
  }

  const BVVector whiteXYZ = ConvertColor(kColorXYZ, white);
  const auto findDarkest = [&] {
    return FindBestColumn(xyz, [](const double* c) { return -c[1]; });
  };
  switch (mode & 0xF) {
    case kBlackLeastLab:
    case kBlackLeastLab2:
      black = colors.GetColumn(FindBestColumn(xyz, [&](const double* color) {
        double lab[3];
        // Lab is relative to the white just found, so a dark patch with the tint of the paper
        // counts as neutral.
        XYZ2Lab(color, whiteXYZ.GetData(), lab);
        return -(lab[0] + GetHalfChroma(lab));
      }));
      break;
    case kBlackLeastXYZ:
      black = colors.GetColumn(FindBestColumn(xyz, [](const double* c) { return -GetXYZSum(c); }));
      break;
    case kBlackLeastY:
      black = colors.GetColumn(findDarkest());
      break;
    case kBlackOfAllColors:
      black = CombineColumns(colors, ElementMin);
      break;
    case kBlackNeutral: {
      // If the white has a Y of 87 and the darkest patch one of 0.7, the white is scaled by 0.7 /
      // 87. Spectra are scaled as they are; other types go through XYZ, where a factor changes
      // brightness and keeps the tint.
      const double factor = xyz.Get(1, findDarkest()) / whiteXYZ.Get(1);
      black = BVColors::IsMeasurementType(colors.GetType())
                  ? white * factor
                  : ConvertColor(colors.GetType(), whiteXYZ * factor);
      break;
    }
    default:
      BVRaise(BVError::ArgErr, kSource, 362);
  }
}

double LuminanceToJND(double luminance) {
  // Position 0 of the table is step 1 and position 1 is step 1024, hence the 1023 intervals.
  return 1 + 1023 * GetJNDLuminances().FindPosition(luminance);
}

double JNDToLuminance(double index) {
  return GetJNDLuminances().GetAtPosition((index - 1) / 1023);
}
