// Where a profile puts black and white, and the repair of a white that misses the end of its table.
#include <algorithm>
#include <cmath>

#include "base/settings/TestResult.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/trafo/ICCLutTrafos.h"
#include "icc/trafo/LutWriter.h"
#include "profiler/quality/ICCProfileTest.h"

namespace {

constexpr double kWhiteTolerance = 0.1;
constexpr double kWhiteOf16Bits = 65280.0 / 65535;  // where tables of 16 bits have L* = 100
// The L* that the last entry of such a table stands for: 100 * 65535 / 65280 = 100.39. A paper
// white that reads about 100.39 instead of 100 shows that the two ends were mixed up.
constexpr double kEndOfTable = 100 / kWhiteOf16Bits;

// Device colours pass unchanged, so that links, whose results are no CIE colours, can be reported
// by the same code.
BVVector AsLab(const BVVector& color) {
  return BVColors::IsCIEType(color.GetType()) ? ConvertColor(kColorLab, color) : color;
}

// Measured against the white of the colour's own type, so it serves ink values and Lab alike.
double MissOfWhite(const BVVector& color) {
  return MaxDistance(BVColors::GetWhite(color.GetType()), color);
}

// Curves with the first channel stretched, as far as it reaches.
class StretchedCurves : public BVTrafo {
 public:
  // Keeps a reference to the curves: they have to outlive this object, as the local ones of the
  // callers below do.
  StretchedCurves(BVICCLutCurves& curves, double factor) : curves_(curves), factor_(factor) {}
  BVVector Apply(const BVVector& in) override {
    BVVector out = curves_.ApplyCurves(in);
    // Lab has L* first, so a* and b* stay as they were. With a factor of 1.0039 a value of 0.998
    // would become 1.0019, which no table entry can hold.
    out[0] = std::clamp(out[0] * factor_, 0.0, 1.0);
    return out;
  }

 private:
  BVICCLutCurves& curves_;
  double factor_;
};

// Answers null unless the connection space is Lab and the table has the type of 16 bits, since
// kWhiteOf16Bits holds for that encoding only.
BVICCLutTag* FindLabTable(const BVICCProfile& profile, u32 signature) {
  BVICCLutTag* const tag = BVCast<BVICCLutTag>(profile.FindTag(signature));
  return profile.GetPCS() == kColorLab && tag &&
                 tag->GetTypeSignature() == BVICCLutTag::kTypeOf16Bits
             ? tag
             : nullptr;
}

// Changes the table, and changes it back unless the white has come nearer.
template <class Change, class Measure>
bool Repair(BVICCLutTag& tag, Change&& change, Measure&& measureMiss) {
  // The old miss and the old data have to be taken before the change. Both callers ask the profile
  // for its transformation at every measurement, so that the second one follows the new table. A
  // miss that stays equal counts as no gain and is undone.
  const double before = measureMiss();
  const BVArray<u8> data = tag.GetData();
  change();
  if (measureMiss() < before) return true;
  tag.SetData(data);
  return false;
}

}  // namespace

bool BVICCProfileTest::TestBlackPoint(i32 test) {
  const BVString key = BeginResult(test, intent_);
  ClearColorValues();
  Guard(key, true, [&] {
    // Black goes backwards into device values first. Going forward again from these shows the
    // black that the device reaches, which may be lighter than the one asked for.
    const BVVector black = BVColors::GetBlack(profile_->GetPCS());
    const BVVector device = GetInverse(*profile_, intent_)->Apply(black);
    if (test == kTestBlackPointPCS2PCS) {
      SetColorResult(key, AsLab(GetForward(*profile_, intent_)->Apply(device)));
      return true;
    }
    // Inks of 60, 50, 50 and 90 give " TAC=250.0%" in the text; the entry keeps the same sum with
    // two decimals.
    const bool isInk = BVColors::IsInkType(device.GetType());
    const double sum = device.GetSum();
    SetColorResult(key, device, BVString::Format(isInk ? " TAC=%.1f%%" : " Sum=%.1f", sum));
    BVTestResult::GetTest(results_, key)
        ->SetString(isInk ? "ColorValues/TAC" : "ColorValues/Sum", BVString::Format("%.2f", sum));
    return true;
  });
  return true;
}

// With repairs only profiles of printers are judged: they print what is wrong. The white of others
// may lie within their range on purpose.
void BVICCProfileTest::JudgeWhite(const BVString& key, const BVVector& white) {
  SetColorResult(key, white);
  const bool isPrinter = profile_->GetHeader().deviceClass == FourCC("prtr");
  // The absolute intent keeps the colour of the paper, so its distance from pure white is no
  // fault. Where nothing is judged, the entry shows the colour but gets no Success.
  if (intent_ != kIntentAbsolute && (!repairs_ || isPrinter)) {
    BVTestResult::SetSuccess(results_, key, MissOfWhite(white) < kWhiteTolerance);
  }
}

bool BVICCProfileTest::TestWhitePointPCS2DCS() {
  const BVString key = BeginResult(kTestWhitePointPCS2DCS, intent_);
  ClearColorValues();
  const auto convert = [&] {
    return GetInverse(*profile_, intent_)->Apply(BVColors::GetWhite(profile_->GetPCS()));
  };
  Guard(key, true, [&] {
    JudgeWhite(key, convert());
    return true;
  });
  if (!repairs_) return true;

  BVICCLutTag* const tag = FindLabTable(*profile_, profile_->GetB2ASignature(intent_));
  if (!tag) return true;
  BVICCLutCurves curves(*tag, BVICCLutCurves::kInput, kColorLab);
  if (curves.IsPlain()) return true;
  // What the curve of L* makes of white. Only a value within 0.001 of 0.9961 is the known mix-up;
  // dividing by it moves white to 1, the last point of the grid.
  const double white = curves.ApplyCurves(NormalizeColor(BVColors::GetLabWhite()))[0];
  if (std::abs(white - kWhiteOf16Bits) >= 0.001) return true;
  StretchedCurves stretched(curves, 1 / white);
  const u32 type = profile_->GetColorSpace();
  if (Repair(
          *tag, [&] { WriteLutInput(*tag, &stretched, kColorLab, type); },
          [&] { return MissOfWhite(convert()); })) {
    // JudgeWhite writes the text anew, so the mark can only be appended after it.
    JudgeWhite(key, convert());
    BVTestResult::SetResultText(results_, key,
                                BVTestResult::GetResultText(results_, key) + " REPAIRED");
  }
  return true;
}

bool BVICCProfileTest::TestWhitePointDCS2PCS() {
  const BVString key = BeginResult(kTestWhitePointDCS2PCS,
                                   profile_->GetDeviceClass() == FourCC("link") ? -1 : intent_);
  ClearColorValues();
  const u32 type = profile_->GetColorSpace();
  const auto convert = [&] {
    return GetForward(*profile_, intent_)->Apply(BVColors::GetWhite(type));
  };
  // Further down convert runs outside of Guard, so a profile that fails here must not get there.
  const bool hasTrafo = Guard(key, false, [&] {
    JudgeWhite(key, AsLab(convert()));
    return true;
  });
  if (!repairs_ || !hasTrafo) return true;

  BVICCLutTag* const tag = FindLabTable(*profile_, profile_->GetA2BSignature(intent_));
  if (!tag) return true;
  BVICCLutCurves curves(*tag, BVICCLutCurves::kOutput, kColorLab);
  if (curves.IsPlain()) return true;
  const double white = convert()[0];
  // The highest L* that the output curve itself gives, brought back to the scale of L* to be
  // compared with the measured white.
  const double end =
      DenormalizeColor(curves.ApplyCurves(NormalizeColor(BVColors::GetLabWhite())), kColorLab)[0];
  // Both have to be near 100.39: then the curve and not the grid causes the miss, and scaling by
  // 100 / 100.39 = 0.9961 cures it. A white of 99.5 is left alone.
  if (std::abs(white - kEndOfTable) >= kWhiteTolerance ||
      std::abs(white - end) >= kWhiteTolerance) {
    return true;
  }
  StretchedCurves stretched(curves, 100 / white);
  if (Repair(
          *tag, [&] { WriteLutOutput(*tag, &stretched, type, kColorLab); },
          [&] { return MissOfWhite(AsLab(convert())); })) {
    JudgeWhite(key, AsLab(convert()));
    BVTestResult::SetResultText(results_, key,
                                BVTestResult::GetResultText(results_, key) + " REPAIRED");
  }
  return true;
}
