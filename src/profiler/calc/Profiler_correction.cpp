// Abstract profiles, which change colours between two devices: corrections by hand, and the
// adaptation from one paper to another. Also the report on how the inks of a press compare with
// those of a reference.
#include "base/core/Error.h"
#include "chart/model/ColorChart.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/Spectra.h"
#include "color/cie/ToneValue.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/ColorCorrection.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/RGBXYZTrafo.h"
#include "device/profile/ICCProfileAbst.h"
#include "math/linear/Algebra.h"
#include "math/linear/NumberText.h"
#include "math/linear/PointSet.h"
#include "math/trafo/MatrixTrafo.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/Profiler.h"

namespace {

// Calculates two kinds of abstract profile and one text report. Corrections by hand become a
// matrix in XYZ, and the profile holds just this matrix unless a correction in Lab is asked for as
// well; then both are sampled into one table. The adaptation between papers finds the white of two
// sets of measurements and multiplies three matrices that begin and end at D50. The report looks
// up the patch nearest to each solid ink and compares its colour with that of a reference profile.
constexpr char kSource[] = "BVTNRProfiler";

// A correction that is not set counts as 0, which leaves the colours where they are.
double GetStoredNumber(BVTNRProfiler& profiler, const char* key) {
  return profiler.GetNumberOption(key, "0", true);
}

// An empty text gives the identity. Exactly nine numbers are taken as the bare values, while with
// another count the text is read as one that has a header. A result that is not three by three
// raises an error.
BVMatrix ReadMatrix(const BVString& text) {
  BVMatrix matrix(3, 3);
  matrix.SetIdentity();
  if (text.IsEmpty()) return matrix;
  BVVector numbers;
  numbers.FromText(text);
  matrix.ReadText(text, numbers.GetDim() == 9 ? u32{BVMatrix::kNoHeader} : 0);
  if (matrix.GetRows() != 3 || matrix.GetCols() != 3) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "a matrix for XYZ has three rows and columns");
  }
  return matrix;
}

// From linear RGB to XYZ.
BVMatrix NewRGBMatrix(const BVVector (&primaries)[3], const BVVector& white) {
  // These are copies because CalcRGB2XYZMatrix() changes its arguments: afterwards they are the
  // columns of a matrix that takes equal full amounts of red, green and blue to the white.
  BVVector red = primaries[0], green = primaries[1], blue = primaries[2];
  CalcRGB2XYZMatrix(red, green, blue, white);
  BVMatrix matrix(3, 3);
  matrix.SetColumn(0, red);
  matrix.SetColumn(1, green);
  matrix.SetColumn(2, blue);
  return matrix;
}

// Colours move as if they were mixed of other primaries, under another white.
BVMatrix CalcCorrectionMatrix(BVTNRProfiler& profiler) {
  enum : i32 { kInverse = 1 };
  constexpr double kUsualTemperature = 5000;
  const i32 options = profiler.GetIntOption("CorrectionOptions");
  const BVMatrix own = ReadMatrix(profiler.GetOption("CorrectionXYZMatrix"));

  const auto getWhite = [](double kelvin) {
    // The negated comparison also catches a value that is not a number. A CorrectionTemperature of
    // -5000 ends at 0 kelvin and raises the error.
    if (!(kelvin > 0)) BVRaise(BVError::ArgErr, kSource, __LINE__, "there is no such temperature");
    return CalcWhiteFromTemperature(kelvin, GetObserver2Table());
  };
  const BVVector oldWhite = getWhite(kUsualTemperature);
  BVVector white = getWhite(kUsualTemperature + GetStoredNumber(profiler, "CorrectionTemperature"));
  // A value of 100 gives a factor of 1.016 for X and Z. Y stays, so the white changes its tint but
  // not its luminance.
  const double purple = 1 + 0.00016 * GetStoredNumber(profiler, "CorrectionGreenPurple");
  white[0] *= purple;
  white[2] *= purple;

  const struct {
    BVVector color;
    const char *hue, *chroma;
  } kPrimaries[] = {
      {BVColors::GetRGBRed(), "CorrectionRedHue", "CorrectionRedChroma"},
      {BVColors::GetRGBGreen(), "CorrectionGreenHue", "CorrectionGreenChroma"},
      {BVColors::GetRGBBlue(), "CorrectionBlueHue", "CorrectionBlueChroma"},
  };
  BVVector oldPrimaries[3], primaries[3];
  for (i32 i = 0; i < 3; ++i) {
    // Chroma is scaled in percent and hue is shifted by addition: a chroma option of 10 multiplies
    // by 1.1, a hue option of 5 adds 5. The old primary is stored before `color` changes.
    BVVector color = ConvertColor(kColorLcsh, kPrimaries[i].color);
    oldPrimaries[i] = ConvertColor(kColorXYZ, color);
    color[1] *= 1 + 0.01 * GetStoredNumber(profiler, kPrimaries[i].chroma);
    color[2] += GetStoredNumber(profiler, kPrimaries[i].hue);
    primaries[i] = ConvertColor(kColorXYZ, color);
  }
  // Read from the right: the matrix of the user comes first, then XYZ becomes amounts of the old
  // primaries, and these amounts are mixed again from the new ones. With the other options at 0
  // both RGB matrices are equal and cancel out, except for rounding.
  const BVMatrix matrix = Multiply(
      Multiply(NewRGBMatrix(primaries, white), Invert(NewRGBMatrix(oldPrimaries, oldWhite))), own);
  // The inverse undoes the whole product, including the matrix of the user.
  return options & kInverse ? Invert(matrix) : matrix;
}

// Null when nothing is to be corrected in Lab. The grays are corrected on their own only.
BVPtr<BVTrafo> NewLabCorrectionTrafo(BVTNRProfiler& profiler) {
  const i32 chroma = profiler.GetIntOption("ChromaCompression");
  const i32 lightness = profiler.GetIntOption("LightnessCorrection");
  if (chroma != 0 || lightness != 0) {
    const BVPtr<BVColorCorrection> correction = BVNew<BVColorCorrection>();
    correction->SetColorSpace(
        BVColors::GetTypeFromName(profiler.GetOption("CorrectionSpace", "Lab", true)));
    correction->SetMode(
        static_cast<u32>(profiler.GetOption("ChromaCompressionMode", "1", true).ToInt()), false);
    // Opposite settings undo each other: 25 gives 1.25 and -25 gives 100 / 125 = 0.8. Below zero
    // the factor shrinks but does not reach 0.
    correction->SetChromaFactor(chroma < 0 ? 100.0 / (100 - chroma) : (chroma + 100) / 100.0);
    correction->SetLightnessShift(0.01 * lightness);
    return correction;
  }
  const BVVector gray = profiler.GetOptionLab("GrayCorrection");
  if (gray.GetDim() == 0) return nullptr;
  const BVPtr<BVCurveCorrectionTrafo> correction = BVNew<BVCurveCorrectionTrafo>();
  correction->SetCorrection(BVColors::GetLabBlack(), BVColors::GetLabWhite(), gray,
                            BVCurveCorrectionTrafo::kForward);
  return correction;
}

}  // namespace

void BVTNRProfiler::CalcCorrectionProfile(BVProgress* progress) {
  const BVPtr<BVICCProfileAbst> profile = BVNew<BVICCProfileAbst>();
  const BVMatrix matrix = CalcCorrectionMatrix(*this);
  const BVPtr<BVTrafo> correction = NewLabCorrectionTrafo(*this);
  SetHeaderAndTags(*profile);
  profile->SetXYZTag(FourCC("wtpt"), BVColors::GetD50White());
  if (!correction) {
    Log("CalcCorrectionProfile() generate XYZ matrix correction");
    profile->SetMatrix(matrix);
  } else {
    Log("CalcCorrectionProfile() generate Lab LUT correction");
    const BVPtr<BVTrafo> toLab = BVNew<BVDefaultColorTrafo>(0, kColorLab);
    BVTrafoList list{BVNew<BVDefaultColorTrafo>(kColorLab, kColorLab)};
    // The product of a matrix and an inverse is seldom an exact identity, hence the tolerance.
    // Without a real change the detour through XYZ is left out.
    if (!matrix.IsIdentity(1e-8)) {
      const BVPtr<BVMatrixTrafo> inXYZ = BVNew<BVMatrixTrafo>(matrix, kColorXYZ);
      inXYZ->SetDstType(kColorXYZ);
      list.Append(BVNew<BVDefaultColorTrafo>(kColorLab, kColorXYZ));
      list.Append(inXYZ);
      list.Append(toLab);
    }
    list.Append(correction);
    // The correction may work in the space that CorrectionSpace names, but the table of the
    // profile has to end in Lab.
    list.Append(toLab);
    profile->SetTrafo(&list, GetGridSizes(kColorLab).a2b0, progress);
  }
  *result_ = *profile;
}

// Both matrices hold measurements here, each of one paper.
void BVTNRProfiler::CalcAdaptationProfile(BVProgress*) {
  const u32 method = GetAdaptationMethod("AdaptationType", BVWhiteXYZTrafo::kBradford);
  // Takes the white of the paper from a set of colours and returns it as XYZ. An empty set, or one
  // without colorimetric values, raises an error.
  const auto getWhite = [](const BVMatrix& colors) {
    if (colors.GetCols() == 0 || !BVColors::IsCIEType(colors.GetType())) {
      BVRaise(BVError::ArgErr, kSource, __LINE__, "an adaptation needs two sets of measurements");
    }
    BVVector black, white;
    FindMediaWhite(colors, black, white, 0);
    return ConvertColor(kColorXYZ, white);
  };
  const auto getMatrix = [](const BVVector& from, const BVVector& to, u32 how) {
    return BVNew<BVWhiteXYZTrafo>(from, to, how)->GetMatrix();
  };
  // Charts mostly tell as well how each patch was printed.
  const bool hasDevice = BVColors::IsDeviceType(run_.device.GetType());
  // If the first matrix holds device values, it has no colours to take a white from, so they are
  // read from the chart in DCSData.
  const BVVector first =
      getWhite(hasDevice ? BVColorChart(GetOption("DCSData")).GetData(kClassCIE) : run_.device);
  const BVVector second = getWhite(run_.measured);
  const BVVector pcsWhite = BVColors::GetD50White();
  const BVMatrix toFirst = getMatrix(pcsWhite, first, BVWhiteXYZTrafo::kScaleXYZ);
  const BVMatrix fromSecond = getMatrix(second, pcsWhite, BVWhiteXYZTrafo::kScaleXYZ);

  const BVPtr<BVICCProfileAbst> profile = BVNew<BVICCProfileAbst>();
  SetHeaderAndTags(*profile);
  profile->SetXYZTag(FourCC("wtpt"), pcsWhite);
  // White goes from D50 to the first paper, on to the second and back to D50, so it stays where it
  // is. Other colours move by as much as the chosen method differs from plain scaling; with
  // kScaleXYZ the three steps would cancel out.
  profile->SetMatrix(Multiply(fromSecond, Multiply(getMatrix(first, second, method), toFirst)));
  *result_ = *profile;
}

// Writes a table separated by tabs, with a line for each channel of the device. It works on
// copies, so reading the charts leaves the matrices in `settings_` unchanged.
BVString BVTNRProfiler::CalcBestMatch() {
  BVMatrix device = settings_.device, measured = settings_.measured;
  ReadCharts(device, measured);
  const BVPtr<BVTrafo> reference = NewProfileDataTrafo("RefProfile", kIntentAbsolute);
  if (!reference) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "there is no reference profile");
  const u32 type = device.GetType();
  // The nearest patch stands for a solid ink that the chart may not contain exactly. Without
  // patches the search returns a negative index.
  const auto findPatch = [&device](const BVVector& color) {
    const i32 patch = FindNearestColumn(device, color);
    if (patch < 0) BVRaise(BVError::ArgErr, kSource, __LINE__, "there are no measurements");
    return patch;
  };
  const auto getDensity = [](const BVVector& color) {
    return FormatNumber(ConvertColor(kColorCMYKDensity, color).GetMax(), "%.3f");
  };
  const auto getLab = [](const BVVector& color) {
    return ConvertColor(kColorLab, color).ToText("%.2f", "\t");
  };
  const BVVector paper = measured.GetColumn(findPatch(BVColors::GetWhite(type)));
  const BVColorDifference reported(kDeltaAuto), searched(kDeltaLC);

  BVString report =
      "Channel\tReference_L\tReference_a\tReference_b\tCurrent_L\tCurrent_a\tCurrent_b"
      "\tCurrent_Density\tCurrent_dE76\tBestMatch(%)\tBestMatch_L\tBestMatch_a\tBestMatch_b"
      "\tBestMatch_Density\tBestMatch_dE76";
  for (i32 i = 0; i < BVColors::GetChannelCount(type); ++i) {
    const i32 patch = findPatch(BVColors::GetChannelDisplayColor(type, i));
    const BVVector current = measured.GetColumn(patch);
    // The reference gets the device values of the patch that was found, not those of the ideal
    // solid, so both colours belong to the same inks.
    const BVVector wanted = reference->Apply(device.GetColumn(patch));
    BVVector best;
    // The search varies the current ink against the paper and fills `best`. Its factor is reported
    // in percent, so 1 appears as 100.00.
    const double factor = FindBestMatchFactor(wanted, current, paper, best, searched);
    best = ConvertColor(current.GetType(), best);  // spectra have other densities than colours
    const auto getDifference = [&](const BVVector& color) {
      return BVString::Format("%.2f", reported.CalcDelta(wanted, color));
    };
    report += "\n" + BVString().FromInt(i);
    // The order must match the heading. A Lab field holds tabs itself and fills three columns, so
    // the index and these eight fields make fifteen.
    for (const BVString& field : {getLab(wanted), getLab(current), getDensity(current),
                                  getDifference(current), BVString::Format("%.2f", 100 * factor),
                                  getLab(best), getDensity(best), getDifference(best)}) {
      report += "\t" + field;
    }
  }
  return report;
}
