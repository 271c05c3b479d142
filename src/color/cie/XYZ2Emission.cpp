/*
 * Builds a spectrum for a given XYZ by repeated correction. Setup turns the observer and the
 * reference into a fixed table that says how each sample changes for an error in X, Y or Z.
 * Convert scales a starting spectrum to the wanted brightness, then measures, corrects and clips
 * it until the error is small or stops shrinking. The two free functions keep ready-made
 * converters, so the usual observer's table is worked out once for each.
 */
#include "color/cie/XYZ2Emission.h"

#include <algorithm>
#include <cmath>

#include "color/cie/CIEFormulas.h"
#include "color/cie/CIETrafo.h"
#include "color/space/Colors.h"

namespace {

// Where the long, middle and short wavelengths are corrected. Ramps are sine squares.
constexpr double kBands[3][kSpectrumSize] = {
    {0, 0,       0,       0,       0,       0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
     0, 0.08096, 0.32732, 0.64226, 0.90071, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1},
    {0,       0,       0,       0,       0,       0,       0,       0.00788,
     0.05517, 0.14125, 0.2586,  0.39701, 0.5444,  0.68791, 0.81504, 0.9147,
     0.9782,  1,       0.94442, 0.79003, 0.57116, 0.33647, 0.13813, 0.02025},
    {1, 1, 1, 1, 1, 1, 1, 1, 0.9782, 0.9147, 0.81504, 0.68791, 0.5444, 0.39701, 0.2586, 0.14125,
     0.05517, 0.00788}};

// a times b transposed, of three rows each.
BVMatrix3 MultiplyRows(const double (*a)[kSpectrumSize], const double (*b)[kSpectrumSize]) {
  // The sums need the zeros to start from. Entry i is row i / 3 of a times row i % 3 of b, so the
  // matrix is stored row by row.
  BVMatrix3 product = {};
  for (i32 i = 0; i < 9; ++i) {
    for (i32 k = 0; k < kSpectrumSize; ++k) product.m[i] += a[i / 3][k] * b[i % 3][k];
  }
  return product;
}

}  // namespace

// The reference has to be in place before the body runs, because SetObserver leads to Setup, which
// reads it.
BVXYZ2Emission::BVXYZ2Emission(const BVMatrix& observer) : reference_(GetD50Spectrum()) {
  SetObserver(observer);
}

void BVXYZ2Emission::SetObserver(const BVMatrix& table) {
  if (table.GetRows() != 3 || table.GetCols() != kSpectrumSize) {
    BVRaise(BVError::DimMismatch, "BVXYZ2Emission", __LINE__);
  }
  // The same table again costs nothing. It also means that a new reference of another shape is not
  // picked up here; that takes a call of Setup.
  if (observer_ == table) return;
  observer_ = table;
  Setup();
}

void BVXYZ2Emission::Setup() {
  // With the bands B and the observer O: B' (B B')^-1 B O' (O O')^-1, the smallest change of the
  // spectrum for an error in XYZ, as far as the bands can make it.
  double bands[3][kSpectrumSize], observer[3][kSpectrumSize];
  for (i32 row = 0; row < 3; ++row) {
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      // Weighting by the reference makes a correction follow its shape. A plain factor on the
      // reference cancels out of the result, so a change of brightness needs no new Setup.
      bands[row][i] = kBands[row][i] * reference_.Get(i);
      observer[row][i] = observer_.Get(row, i);
    }
  }
  const BVMatrix3 toBands = MultiplyRows(bands, bands).Inverted();
  const BVMatrix3 toXYZ = MultiplyRows(observer, observer).Inverted();
  const BVMatrix3 mixed = MultiplyRows(bands, observer);
  for (i32 column = 0; column < 3; ++column) {
    double amounts[3] = {column == 0 ? 1.0 : 0, column == 1 ? 1.0 : 0, column == 2 ? 1.0 : 0};
    // The formula is applied from right to left to a unit error in one of X, Y and Z. Input and
    // output are the same array, so Apply has to read its input before it writes.
    toXYZ.Apply(amounts, amounts);
    mixed.Apply(amounts, amounts);
    toBands.Apply(amounts, amounts);
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      const double value =
          amounts[0] * bands[0][i] + amounts[1] * bands[1][i] + amounts[2] * bands[2][i];
      // An observer that sees less than three colours has nothing to correct by.
      correction_[i][column] = std::isfinite(value) ? value : 0;
    }
  }
}

BVVector BVXYZ2Emission::Convert(const BVVector& xyz, const BVVector& start) const {
  const double wanted[3] = {xyz.Get(0), xyz.Get(1), xyz.Get(2)};
  const double* observer = observer_.GetData();
  const auto calcXYZ = [observer](const double* spectrum, double* result) {
    double x = 0, y = 0, z = 0;
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      x += observer[i] * spectrum[i];
      y += observer[kSpectrumSize + i] * spectrum[i];
      z += observer[2 * kSpectrumSize + i] * spectrum[i];
    }
    result[0] = x;
    result[1] = y;
    result[2] = z;
  };

  // A start without the right number of samples, such as the empty default, gives way to the
  // reference.
  const BVVector& first = start.GetDim() == reference_.GetDim() ? start : reference_;
  double spectrum[kSpectrumSize], limit[kSpectrumSize], clipped[kSpectrumSize], seen[3];
  for (i32 i = 0; i < kSpectrumSize; ++i) {
    spectrum[i] = first.Get(i);
    // Taken before the scaling below, so a start brighter than the reference in some sample may
    // keep that height.
    limit[i] = std::max(spectrum[i], reference_.Get(i));
  }
  calcXYZ(spectrum, seen);
  const double sum = seen[0] + seen[1] + seen[2];
  // Matches X + Y + Z of the start to the wanted sum, which leaves mostly tint to correct. A black
  // start has no sum to scale by and stays 0.
  const double scale = sum ? (wanted[0] + wanted[1] + wanted[2]) / sum : 0;
  for (double& value : spectrum) value *= scale;

  const auto clip = [&] {
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      clipped[i] = std::max(0.0, std::min(spectrum[i], limit[i]));
    }
  };
  double best = 1e6;
  for (i32 round = 0, stalls = 0; round < 200; ++round) {
    // The error is measured on the clipped copy, while corrections add up in the unclipped
    // spectrum. What one sample loses at its limit thus shows as an error in the next round and is
    // spread over the bands again.
    clip();
    calcXYZ(clipped, seen);
    double distance = 0;
    for (i32 i = 0; i < 3; ++i) {
      // From here on seen holds the error that is left, no longer the XYZ.
      seen[i] = wanted[i] - seen[i];
      distance += seen[i] * seen[i];
    }
    if (distance <= 0) break;
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      const double* c = correction_[i];
      spectrum[i] += c[0] * seen[0] + c[1] * seen[1] + c[2] * seen[2];
    }
    // Tested after the correction, so that the last small error is still worked in.
    if (distance < 1e-6) break;
    // Three rounds in a row without a new best end the search; this is how a colour out of reach
    // stops before round 200.
    if (distance < best) {
      best = distance;
      stalls = 0;
    } else if (++stalls > 2) {
      break;
    }
  }
  // The spectrum may have changed since it was last clipped, so the limits are applied once more.
  clip();
  return BVVector(kSpectrumSize, kColorEmission, clipped);
}

BVVector XYZ2Emis(const BVVector& xyz, const BVMatrix& observer) {
  static const BVXYZ2Emission usual(GetObserver2Table());
  const BVVector white = BVColors::GetD50White();
  double brightness = 1;
  // The largest ratio to the white of D50, and at least 1. A colour with 1.5 times the Y of that
  // white, and less in X and Z, raises the reference by 1.5; otherwise the limit would cut it off.
  for (i32 i = 0; i < 3; ++i) brightness = std::max(brightness, xyz.Get(i) / white[i]);
  // Copying the shared object brings its table along, so Setup runs again only for a different
  // observer.
  BVXYZ2Emission conversion = usual;
  conversion.SetObserver(observer);
  if (brightness > 1) conversion.SetReference(GetD50Spectrum() * brightness);
  return conversion.Convert(xyz);
}

BVVector AdaptColorValue(const BVVector& reference, const BVVector& color) {
  if (color.GetDim() < 1 || BVColors::IsMeasurementType(color.GetType()) ||
      !BVColors::IsMeasurementType(reference.GetType())) {
    return color;
  }
  // Convert is const, so one model can serve concurrent calls.
  static const BVXYZ2Emission model;
  const BVVector spectrum =
      model.Convert(ConvertCIEColor(kColorXYZ, color), ConvertCIEColor(kColorEmission, reference));
  return ConvertCIEColor(reference.GetType(), spectrum);
}
