/*
 * Carries XYZ colours from one medium to another. The setters store black and white points as XYZ
 * and mark the object as changed; the next Update lets Prepare derive what the mapping needs. A
 * colour then passes through MapWithBlacks, which wraps MapColor in two shifts of the darkest
 * colours if the mode asks for them. Derived classes replace Prepare, MapColor or both, and
 * MapColor counts on Prepare having run.
 */
#include "color/cie/XYZTrafoBase.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "color/cie/CIECAM02Model.h"
#include "color/cie/CIEFormulas.h"
#include "color/cie/CIETrafo.h"
#include "color/space/Colors.h"

namespace {

constexpr char kSource[] = "BVCIETools";

double Sum(const double* color) {
  return color[0] + color[1] + color[2];
}

// A colour with the tint of white.
void ScaleWhite(const double* white, double factor, double* color) {
  for (i32 i = 0; i < 3; ++i) color[i] = factor * white[i];
}

BVMatrix3 GetMatrix3(const BVMatrix& matrix) {
  BVMatrix3 result;
  std::copy_n(matrix.GetData(), 9, result.m);
  return result;
}

// The responses of the eye that an adaptation scales.
BVMatrix3 GetConeMatrix(u32 method) {
  switch (method) {
    case BVWhiteXYZTrafo::kScaleXYZ:
      return {{1, 0, 0, 0, 1, 0, 0, 0, 1}};
    case BVWhiteXYZTrafo::kVonKries:
      return GetMatrix3(GetVonKriesMatrix());
    case BVWhiteXYZTrafo::kBradford:
      return GetMatrix3(GetBradfordMatrix());
    case BVWhiteXYZTrafo::kHuntPointerEstevez:
      return GetMatrix3(GetHPEMatrix());
    case BVWhiteXYZTrafo::kCAT02:
      return kCAT02;
    case BVWhiteXYZTrafo::kSharpened:
      return {{1.14, -0.26, -0.18, -0.62, 1.14, 0.05, -0.02, 0.03, 1.0}};
    case BVWhiteXYZTrafo::kCustom:
      BVRaise(BVError::DimMismatch, kSource, __LINE__, "The adaptation has no matrix");
    default:
      BVRaise(BVError::UnexpectedErr, kSource, 1384);
  }
}

}  // namespace

// Equal whites and blacks of 0 make the mapping neutral until a point is set.
BVXYZTrafoBase::BVXYZTrafoBase(u32 mode) : mode_(mode) {
  const BVVector white = BVColors::GetD50White();
  for (i32 i = 0; i < 3; ++i) {
    srcBlack_[i] = dstBlack_[i] = mapSrcBlack_[i] = mapDstBlack_[i] = 0;
    srcWhite_[i] = dstWhite_[i] = white.Get(i);
  }
}

u32 BVXYZTrafoBase::GetSrcType() const {
  return kColorXYZ;
}

u32 BVXYZTrafoBase::GetDstType(u32) const {
  return kColorXYZ;
}

BVVector BVXYZTrafoBase::Apply(const BVVector& in) {
  BVVector xyz = ConvertCIEColor(kColorXYZ, in);
  if (xyz.GetDim() < 3) BVRaise(BVError::IndexError, kSource, __LINE__);
  // The conversion gave a vector of its own, so it can be mapped in place; ApplyXYZ also brings
  // the transform up to date.
  ApplyXYZ(xyz.GetBuffer());
  return xyz;
}

BVMatrix BVXYZTrafoBase::ApplyColumns(const BVMatrix& in) {
  BVMatrix result = ConvertCIEColors(kColorXYZ, in);
  // An empty matrix returns before Update, so points that cannot be used are not reported for it.
  if (result.IsEmpty()) return result;
  if (result.GetRows() < 3) BVRaise(BVError::IndexError, kSource, __LINE__);
  // Once for the whole matrix; the loop then goes straight to MapWithBlacks.
  Update();
  const i64 count = result.GetCols();
  double* const values = result.GetBuffer();
  for (i64 i = 0; i < count; ++i) {
    // The matrix lies row by row: first every X, then every Y, then every Z. One colour is
    // therefore spread over three places that are count apart.
    double xyz[3] = {values[i], values[count + i], values[2 * count + i]};
    MapWithBlacks(xyz);
    for (i64 row = 0; row < 3; ++row) values[row * count + i] = xyz[row];
  }
  return result;
}

BVPtr<BVTrafo> BVXYZTrafoBase::CloneForThread() {
  // The threads share this very object and get no copy. Updating it here lets them find it ready,
  // so that applying only reads.
  Update();
  return BVPtr<BVTrafo>(this, false);
}

void BVXYZTrafoBase::ApplyXYZ(double* xyz) {
  Update();
  MapWithBlacks(xyz);
}

void BVXYZTrafoBase::MapWithBlacks(double* xyz) const {
  const bool shifts = mode_ & kChromaticBlacks;
  // The order matters: the real source black becomes the neutral one, the mapping runs between
  // neutral blacks, and the result moves to the real destination black. Each shift is measured
  // against the white of its own side.
  if (shifts) ApplyBlackShift(xyz, srcBlack_, mapSrcBlack_, srcWhite_);
  MapColor(xyz);
  if (shifts) ApplyBlackShift(xyz, mapDstBlack_, dstBlack_, dstWhite_);
}

void BVXYZTrafoBase::SetPoint(double* point, const BVVector& color) {
  const BVVector xyz = ConvertCIEColor(kColorXYZ, color);
  for (i32 i = 0; i < 3; ++i) point[i] = xyz.Get(i);
  SetDirty();
}

void BVXYZTrafoBase::SetSrcBlack(const BVVector& color) {
  SetPoint(srcBlack_, color);
}

void BVXYZTrafoBase::SetSrcWhite(const BVVector& color) {
  SetPoint(srcWhite_, color);
}

void BVXYZTrafoBase::SetDstBlack(const BVVector& color) {
  SetPoint(dstBlack_, color);
}

void BVXYZTrafoBase::SetDstWhite(const BVVector& color) {
  SetPoint(dstWhite_, color);
}

void BVXYZTrafoBase::SetBlackAndWhite(const BVVector& srcBlack, const BVVector& srcWhite,
                                      const BVVector& dstBlack, const BVVector& dstWhite) {
  // Goes through the virtual setters, so that a class that overrides one of them sees the new
  // point.
  SetSrcBlack(srcBlack);
  SetDstBlack(dstBlack);
  SetSrcWhite(srcWhite);
  SetDstWhite(dstWhite);
}

// One lock for all of them: it is taken once in the life of most transforms, and some update others
// while they hold it.
void BVXYZTrafoBase::UpdateGuarded() {
  static std::recursive_mutex mutex;
  const std::lock_guard lock(mutex);
  // Another thread may have done the work while this one waited. The lock already orders the two,
  // so a relaxed read is enough.
  if (!isDirty_.load(std::memory_order_relaxed)) return;
  Prepare();
  // Stored last, and with release, so that a thread that reads false in Update also sees what
  // Prepare wrote. If Prepare raises an error the flag stays set, and the next Update tries again.
  isDirty_.store(false, std::memory_order_release);
}

void BVXYZTrafoBase::Prepare() {
  if (mode_ & kChromaticBlacks) {
    // The neutral black has the X + Y + Z of the real one. A white of 96, 100, 84 and a black of
    // 1, 1, 0.8 have the sums 280 and 2.8, which gives 0.96, 1, 0.84.
    ScaleWhite(srcWhite_, Sum(srcBlack_) / Sum(srcWhite_), mapSrcBlack_);
    ScaleWhite(dstWhite_, Sum(dstBlack_) / Sum(dstWhite_), mapDstBlack_);
  } else {
    std::copy_n(srcBlack_, 3, mapSrcBlack_);
    std::copy_n(dstBlack_, 3, mapDstBlack_);
  }
}

void BVXYZTrafoBase::MapColor(double* xyz) const {
  // With a source from 2 to 100 and a destination from 5 to 90, a value of 51 becomes 5 + 85 * 49
  // / 98 = 47.5.
  for (i32 i = 0; i < 3; ++i) xyz[i] = MapLinear(i, xyz[i]);
}

BVWhiteXYZTrafo::BVWhiteXYZTrafo(const BVVector& srcWhite, const BVVector& dstWhite, u32 method) {
  Init(srcWhite, dstWhite, method);
  // Makes an unknown method fail in the constructor instead of at the first colour.
  Update();
}

void BVWhiteXYZTrafo::Init(const BVVector& srcWhite, const BVVector& dstWhite, u32 method) {
  const BVVector black = BVColors::GetXYZBlack();
  method_ = method;
  // Storing the method does not mark the object as changed; setting the points does, so this call
  // is needed even if only the method is new.
  SetBlackAndWhite(black, srcWhite, black, dstWhite);
}

BVMatrix BVWhiteXYZTrafo::GetMatrix() {
  Update();
  BVMatrix result(3, 3);
  std::copy_n(matrix_, 9, result.GetBuffer());
  return result;
}

void BVWhiteXYZTrafo::Prepare() {
  BVXYZTrafoBase::Prepare();
  // Fetched before the whites are compared, so that a wrong method is an error even if they are
  // equal.
  const BVMatrix3 cones = GetConeMatrix(method_);
  BVMatrix3 result = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};
  // Equal whites change nothing, not even the last bit.
  if (!std::equal(srcWhite_, srcWhite_ + 3, dstWhite_)) {
    const BVMatrix3 inverse = cones.Inverted();
    double from[3], to[3];
    cones.Apply(srcWhite_, from);
    cones.Apply(dstWhite_, to);
    // Builds inverse * diagonal(to / from) * cones one column at a time: a column of the cone
    // matrix is scaled by the ratios of the white responses and then taken back to XYZ. The
    // product leads the source white to the destination white.
    for (i32 col = 0; col < 3; ++col) {
      double response[3], column[3];
      for (i32 i = 0; i < 3; ++i) response[i] = cones.m[3 * i + col] * (to[i] / from[i]);
      inverse.Apply(response, column);
      for (i32 row = 0; row < 3; ++row) result.m[3 * row + col] = column[row];
    }
  }
  std::copy_n(result.m, 9, matrix_);
}

void BVWhiteXYZTrafo::MapColor(double* xyz) const {
  // Copied first, because the loop overwrites xyz while later rows still need the old values.
  const double x = xyz[0], y = xyz[1], z = xyz[2];
  for (i32 i = 0; i < 3; ++i) {
    xyz[i] = matrix_[3 * i] * x + matrix_[3 * i + 1] * y + matrix_[3 * i + 2] * z;
  }
}

void BVWhiteYTrafo::Prepare() {
  BVXYZTrafoBase::Prepare();
  // A source white without luminance gives no ratio, and colours then keep their brightness. From
  // a Y of 100 to one of 80 the factor is 0.8.
  factor_ = srcWhite_[1] > 0 ? dstWhite_[1] / srcWhite_[1] : 1;
}

void BVWhiteYTrafo::MapColor(double* xyz) const {
  for (i32 i = 0; i < 3; ++i) xyz[i] *= factor_;
}

void BVBlackCompensationTrafo::Prepare() {
  // Replaces the base version instead of extending it: both mapping blacks are set here, whatever
  // the mode, and match the real ones in Y rather than in the sum. A white of 96, 100, 84 and a
  // black with a Y of 2 give 1.92, 2, 1.68.
  ScaleWhite(srcWhite_, srcBlack_[1] / srcWhite_[1], mapSrcBlack_);
  ScaleWhite(dstWhite_, dstBlack_[1] / dstWhite_[1], mapDstBlack_);
}

void BVTestCompressionTrafo::Prepare() {
  BVXYZTrafoBase::Prepare();
  for (i32 i = 0; i < 3; ++i) {
    // MapColor divides by this difference. The test follows the base call because that call sets
    // the mapping black.
    if (srcWhite_[i] == mapSrcBlack_[i]) BVRaise(BVError::DivZero, kSource, __LINE__);
  }
}

void BVTestCompressionTrafo::MapColor(double* xyz) const {
  for (i32 i = 0; i < 3; ++i) {
    const double t = (xyz[i] - mapSrcBlack_[i]) / (srcWhite_[i] - mapSrcBlack_[i]);
    const double black = mapDstBlack_[i] - mapSrcBlack_[i], white = dstWhite_[i] - srcWhite_[i];
    // Adds a shift that runs from the difference of the blacks at t = 0 to that of the whites at t
    // = 1, which is the line of MapLinear in another form. From 2..100 to 5..90, a value of 51 has
    // t = 0.5 and becomes 51 + 3 - 6.5 = 47.5.
    xyz[i] += black + t * (white - black);
  }
}

void BVXYZLinearBlackWhiteTrafo::MapColor(double* xyz) const {
  for (i32 i = 0; i < 3; ++i) {
    // A channel without a range between black and white has no slope, so its values go to the
    // middle of the destination range.
    xyz[i] = std::abs(srcWhite_[i] - mapSrcBlack_[i]) > 1e-8 ? MapLinear(i, xyz[i])
                                                             : (mapDstBlack_[i] + dstWhite_[i]) / 2;
  }
}

BVICC4ToZeroPerceptualBlackPointTrafo::BVICC4ToZeroPerceptualBlackPointTrafo() {
  // The destination black stays 0 and both whites stay D50, so this one point defines the whole
  // mapping.
  SetSrcBlack(BVColors::GetPerceptualBlack());
  Update();
}

BVZeroToICC4PerceptualBlackPointTrafo::BVZeroToICC4PerceptualBlackPointTrafo() {
  SetDstBlack(BVColors::GetPerceptualBlack());
  Update();
}

void ApplyBlackShift(double* xyz, const double* fromBlack, const double* toBlack,
                     const double* white) {
  if (std::equal(fromBlack, fromBlack + 3, toBlack)) return;
  const double from = Sum(fromBlack), to = Sum(toBlack), full = Sum(white);
  // The reach of the shift is 1 / k of the way from black to white. Blacks of 0 give k = 50 and a
  // reach of 2 percent; a black at 1 percent of white gives 25 and 4 percent; from 4 percent on it
  // stays at a tenth.
  const double k = std::clamp(0.5 / (std::max({from, to, 0.0}) / full + 0.01), 10.0, 50.0);
  const double t = (Sum(xyz) - from) * k / (full - from);
  if (t >= 1) return;
  // Colours at or below the black move the whole way. Above it the weight falls as a square, to a
  // quarter at half the reach, and meets 0 without a kink, so gradients stay smooth.
  const double weight = t < 0 ? 1 : (1 - t) * (1 - t);
  for (i32 i = 0; i < 3; ++i) xyz[i] += weight * (toBlack[i] - fromBlack[i]);
}

BVVector ApplyBlackShift(const BVVector& color, const BVVector& fromBlack, const BVVector& toBlack,
                         const BVVector& white) {
  BVVector result = ConvertCIEColor(kColorXYZ, color);
  // The converted points are temporaries that live until the call has returned, so their data
  // pointers stay valid for it.
  ApplyBlackShift(result.GetBuffer(), ConvertCIEColor(kColorXYZ, fromBlack).GetData(),
                  ConvertCIEColor(kColorXYZ, toBlack).GetData(),
                  ConvertCIEColor(kColorXYZ, white).GetData());
  return result;
}
