// An ICC profile with the meaning of its colours: it answers transforms between its device and the
// connection space (PCS) for every rendering intent, its white and its black.
//
// Transforms hold what they need of the profile. Asking changes nothing, so that several threads
// may ask one profile as long as none sets anything.
#pragma once

#include "icc/profile/ICCProfileBasic.h"
#include "math/linear/Vector.h"

class BVColorLinearization;
class BVCurveLinearization;
class BVRGBXYZMatrixTrafo;
class BVTrafo;

class BVICCProfile : public BVICCProfileBasic {
 public:
  BV_CLASS_NAME(BVICCProfile, BVICCProfileBasic)

  // In place of an intent's code: the one in the header. Added to one: the result of an inverse
  // transform shows colours that the device cannot reproduce.
  static constexpr i32 kHeaderIntent = 20;
  static constexpr i32 kMarkOutOfGamut = 64;
  // In place of a grid size: the tables of the profile as they are. Any other request is one of
  // CalcGridPoints, and samples them into one table.
  static constexpr i32 kUnsampled = -3;

  // From the device to the PCS, and back. Null for the forward transform of named colours, else
  // error 35 or 32 for a profile that has no such transform. `gridSize` gets the size that fits.
  BVPtr<BVTrafo> GetForwardTrafo(i32 intent, i32 gridOption = kUnsampled,
                                 i32* gridSize = nullptr) const;
  BVPtr<BVTrafo> GetInverseTrafo(i32 intent, i32 gridOption = kUnsampled,
                                 i32* gridSize = nullptr) const;
  // The table that serves an intent, and its counterpart; 'A2B0' when there is no such table.
  u32 GetA2BSignature(i32 intent) const;
  u32 GetB2ASignature(i32 intent) const;
  i32 GetLutInfo(u32 signature) const;  // grid points of a table, 0 without one
  // `isColorimetric`: the table stands in for a missing one of relative rendering, whose black is 0
  // in every version.
  BVPtr<BVTrafo> NewLutTrafo(u32 signature, bool isColorimetric = false) const;

  // White and black, XYZ with 100 for white. Displays, and what is described as they are, count as
  // D50 unless `displayAsD50` is false.
  BVVector GetWhitePoint(bool displayAsD50) const;
  BVVector GetBlackPointTag(bool compute) const;  // 0 without the tag, or calculated
  BVVector GetLuminance() const;                  // the white as bright as it really is
  BVVector CalcPCSBlack(i32 inverseIntent, i32 forwardIntent) const;
  // What the device gets for the black of the PCS; `maxTotal` is set to the most ink, in percent,
  // that it ever gets, to 0 when the profile cannot tell.
  BVVector CalcDeviceBlack(i32 intent, double* maxTotal = nullptr) const;
  // The black that black-point compensation counts on, as Lab, and the device colour that gives it:
  // of the profile as a source, and as a destination. `neutral` drops its tint.
  BVVector CalcBPC(i32 intent, bool neutral, BVVector* deviceBlack = nullptr) const;
  BVVector CalcBPCRoundTrip(i32 intent, bool neutral, BVVector* deviceBlack = nullptr) const;

  // The tone curves and primaries of displays and gray devices; error 32 where tags are missing.
  void GetPrimaryXYZ(BVVector& red, BVVector& green, BVVector& blue) const;
  BVCurveLinearization GetTRCTag(u32 signature, bool inverse = false) const;
  void GetRGBTRC(BVColorLinearization& curves, bool inverse = false) const;
  void GetGrayTRC(BVColorLinearization& curve) const;
  void SetupRGBMatrixTrafo(BVRGBXYZMatrixTrafo& trafo, i32 intent) const;
  BVPtr<BVTrafo> NewRGB2XYZTrafo(i32 intent) const;
  BVPtr<BVTrafo> NewXYZ2RGBTrafo(i32 intent) const;
  BVPtr<BVTrafo> NewGrayTRCTrafo(bool forward) const;

  BVString GetName() const override { return GetText(FourCC("desc")); }
  // Each makes a new tag, in place of an old one.
  void SetTextTag(u32 signature, const BVString& text);
  void SetDescription(const BVString& text, u32 language = 0);  // 0 for English of the USA
  void SetCopyright(const BVString& text, u32 language = 0);
  void SetXYZTag(u32 signature, const BVVector& color);     // of any colorimetric type
  void SetCurveTag(u32 signature, const BVVector& values);  // one value is a gamma
  void SetDataTagFromFile(u32 signature, const BVFileSpec& file);
  void SetDataTagFromProfile(u32 signature, const BVICCProfile& profile);

 private:
  using Base = BVPtr<BVTrafo>;

  i32 ResolveIntent(i32 intent) const;
  Base NewBaseTrafo(bool forward, i32 intent, bool isColorimetric = false) const;
  Base NewTableTrafo(bool forward, i32 table, i32 intent) const;
  Base NewAbsoluteTrafo(bool forward, i32 intent) const;
  Base NewIntentTrafo(bool forward, i32 intent) const;
  Base NewEvaluateTrafo(u32 signature) const;
  Base Finish(Base trafo, i32 intent, i32 gridOption, i32* gridSize) const;
  BVVector CalcBPCOld(i32 intent, BVVector* deviceBlack) const;
  BVVector CalcBPCRoundTripOld(i32 intent, BVVector* deviceBlack) const;
};
