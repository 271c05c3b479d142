/*
 * Builds small profiles of several classes and checks that they give back the transforms, curves,
 * matrices or colours they were made from. Many checks go through ApplyWritten, which writes a
 * profile to memory and reads it again, so that losses in the stored form count as well. Bend and
 * Press are functions with known answers to hold the tables against, and GetShape shows which size
 * a table really got.
 */
#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "chart/model/ColorChart.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/model/Press_test.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/ICCProfileAbst.h"
#include "device/profile/ICCProfileAuto.h"
#include "device/profile/ICCProfileLink.h"
#include "device/profile/ICCProfileMntr.h"
#include "device/profile/ICCProfilePrtr.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/tag/ICCDataTags.h"
#include "icc/tag/ICCLutTag.h"
#include "icc/tag/ICCNumberTags.h"
#include "math/trafo/TrafoList.h"

namespace {

// The type sets the dimension, so the same call serves Gray with one number and CMYK with four.
BVVector Color(u32 type, double a, double b = 0, double c = 0, double d = 0) {
  return BVVector(BVColors::GetChannelCount(type), type, a, b, c, d);
}

// Where the tag is no table of this class, a default Shape comes back, so that no null is read.
BVICCLutTag::Shape GetShape(const BVICCProfile& profile, u32 signature = FourCC("A2B0")) {
  const auto* tag = BVCast<BVICCLutTag>(profile.FindTag(signature));
  return tag ? tag->GetShape() : BVICCLutTag::Shape();
}

// What a file of the profile says about a colour.
BVVector ApplyWritten(BVICCProfile& profile, const BVVector& color) {
  // A second buffer and a second profile take part, so that the answer rests on the bytes alone
  // and not on anything that the first object still holds.
  BVBuffer buffer;
  profile.Write(&buffer);
  const BVArray<u8> bytes = buffer.GetBytes();
  BVBuffer file(bytes.GetData(), static_cast<u64>(bytes.GetCount()));
  BVICCProfile read;
  read.Read(&file);
  return read.GetForwardTrafo(kIntentPerceptual)->Apply(color);
}

// Lifts the shadows of Lab and turns its hues.
class Bend : public BVColorTypeTrafo {
 public:
  u32 GetSrcType() const override { return kColorLab; }
  u32 GetDstType(u32) const override { return kColorLab; }
  BVVector Apply(const BVVector& in) override {
    // L = 20 becomes 28 and L = 100 stays; a = 10 with b = 10 becomes 12. Both formulas are
    // linear, so interpolation in a grid adds next to no error away from its edges, and small
    // tolerances will do.
    return BVVector(3, kColorLab, in[0] + 10 * (1 - in[0] / 100), in[1] + 0.2 * in[2], in[2]);
  }
};

// Device links are kept by what their profiles are, date and all.
TEST(DefaultProfiles, GrayOnesAreAsOldAsTheirDevice) {
  BVICCProfile press;
  press.ReadFile(BVFileSpec("tests/data/icc/printer.icc"));
  EXPECT_TRUE(std::ranges::equal(MakeGrayProfile(press)->GetHeader().date, press.GetHeader().date));
}

TEST(DefaultProfiles, GrayIsPrintedInBlackWhereverThatStands) {
  // Black is the first ink here and not the fourth as in CMYK, so code that counts on its usual
  // place would print gray with another ink.
  TestPressOfInks press("KCMYO");
  BVICCProfilePrtr profile;
  profile.GetHeader().pcs = kColorLab;
  profile.CalcPrtrTables(&press, {.a2b1 = 3});
  const BVPtr<BVTrafo> gray = MakeGrayProfile(profile)->GetForwardTrafo(kIntentAbsolute);
  // 100 is full ink and must come out dark.
  EXPECT_LT(gray->Apply(BVVector(1, kColorGray, 100))[0], 20);
}

TEST(ICCProfileAbst, HoldsATransformOrAMatrix) {
  // The second transform works in XYZ while Bend works in Lab, so the profile has to take its
  // connection space from the transform.
  const BVPtr<BVTrafo> adapt = BVNew<BVWhiteXYZTrafo>(
      BVColors::GetD50White(), BVColors::GetD65White(), BVWhiteXYZTrafo::kBradford);
  for (const BVPtr<BVTrafo>& trafo : {BVPtr<BVTrafo>(BVNew<Bend>()), adapt}) {
    const u32 type = trafo->GetSrcType();
    BVICCProfileAbst profile;
    profile.SetTrafo(trafo.Get(), 33);
    EXPECT_EQ(profile.GetPCS(), type);
    for (const double l : {20.0, 50.0, 90.0}) {
      // One Lab colour serves both transforms, taken to the type that each of them reads.
      const BVVector color = ConvertColor(type, Color(kColorLab, l, -20, 30));
      EXPECT_LT(MaxDistance(ApplyWritten(profile, color), trafo->Apply(color)), 0.05) << l;
    }
  }
  BVMatrix matrix;
  matrix.SetValues(3, 3, 0.9, 0.1, 0, 0, 1, 0, 0, 0.2, 0.7);
  BVICCProfileAbst profile;
  profile.SetMatrix(matrix);
  const BVVector xyz = Color(kColorXYZ, 40, 50, 60);
  EXPECT_LT(MaxDistance(ApplyWritten(profile, xyz), matrix * xyz), 0.01);
  // Two points in each direction are enough for a matrix, as interpolation between the corners is
  // exact for a linear function.
  EXPECT_EQ(GetShape(profile).gridSize, 2);
}

TEST(ICCProfileAuto, TheTypesDecideTheClass) {
  const auto converter = [](u32 from, u32 to) { return BVNew<BVDefaultColorTrafo>(from, to); };
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorCMYK);
  curves->SetGamma(2);
  // Colours of devices on both sides make a link, even with curves alone and no grid. Lab and XYZ
  // on both sides make an abstract profile. From RGB to Lab the call decides: SetTrafos makes an
  // abstract profile of it, SetTrafo a link.
  const struct {
    BVPtr<BVTrafo> grid, input;
    bool whole;
    u32 deviceClass;
  } kCases[] = {
      {nullptr, curves, false, FourCC("link")},
      {converter(kColorRGB, kColorCMYK), nullptr, false, FourCC("link")},
      {converter(kColorRGB, kColorLab), nullptr, false, FourCC("abst")},
      {converter(kColorRGB, kColorLab), nullptr, true, FourCC("link")},
      {converter(kColorLab, kColorXYZ), nullptr, true, FourCC("abst")},
  };
  for (const auto& [grid, input, whole, deviceClass] : kCases) {
    BVICCProfileAuto profile;
    if (whole) {
      profile.SetTrafo(grid.Get(), 1, 0, 0);
    } else {
      profile.SetTrafos(grid.GetOrNull(), input.GetOrNull(), nullptr, 1, 0, 256);
    }
    EXPECT_EQ(profile.GetDeviceClass(), deviceClass);
    // A link names the profiles it was made from and has no white of its own; with the other class
    // it is the reverse.
    EXPECT_EQ(!!profile.FindTag(FourCC("pseq")), deviceClass == FourCC("link"));
    EXPECT_EQ(!!profile.FindTag(FourCC("wtpt")), deviceClass != FourCC("link"));
    // The calls above ask for one grid point, which is raised to two, the fewest that can be
    // interpolated between.
    EXPECT_EQ(GetShape(profile).gridSize, 2);
  }
  BVICCProfileAuto profile;
  profile.SetTrafos(nullptr, curves.Get(), nullptr, 2, 256, 2);
  // Gamma 2 acts on fractions of 100: 50 becomes 0.5 * 0.5 = 25 percent and 20 becomes 4, while 0
  // and 100 stay. No grid transform is given, so the curves do all the work.
  EXPECT_LT(MaxDistance(ApplyWritten(profile, Color(kColorCMYK, 50, 20, 100, 0)),
                        Color(kColorCMYK, 25, 4, 100, 0)),
            0.01);
  // At least one transform is needed, as there would be no types to build a table from.
  EXPECT_ERROR(BVError::ArgErr, profile.SetTrafos(nullptr, nullptr, nullptr, 2, 2, 2));
  // 300 is above the 255 grid points that a table can have.
  EXPECT_ERROR(BVError::OutOfRange, profile.SetTrafos(curves.Get(), nullptr, nullptr, 300, 2, 2));
}

TEST(ICCProfileAuto, NamedColors) {
  // Column i of both matrices is the same colour, once for the device and once as measured, so the
  // columns must be added in the same order.
  BVMatrix device, lab;
  device.InsertColumn(-1, Color(kColorRGB, 255, 0, 51));
  device.InsertColumn(-1, Color(kColorRGB, 0, 102, 0));
  lab.InsertColumn(-1, Color(kColorLab, 50, 70, -20));
  lab.InsertColumn(-1, Color(kColorLab, 40, -50, 30));
  BVColorChart chart(device, lab);
  chart.SetSampleInfo(BVChartInfo::kSampleName, 0, "Poppy");
  BVICCProfileAuto profile;
  profile.SetNamedColors(chart);
  EXPECT_EQ(profile.GetDeviceClass(), FourCC("nmcl"));
  EXPECT_EQ(profile.GetColorSpace(), kColorRGB);
  const auto* tag = BVCast<BVNamedColor2TypeTag>(profile.FindTag(FourCC("ncl2")));
  ASSERT_TRUE(tag);
  const BVColorChart back = tag->GetColorChart();
  EXPECT_LT((back.GetData(kColorRGB) - device).GetNorm(), 0.01);
  EXPECT_LT((back.GetData(kColorLab) - lab).GetNorm(), 0.01);
  EXPECT_EQ(back.GetSampleInfo(BVChartInfo::kSampleName, 0), "Poppy");
  // The second colour was given no name and gets one from its index, which counts from 0.
  EXPECT_EQ(back.GetSampleInfo(BVChartInfo::kSampleName, 1), "Color1");

  // Without colours of the device: inks are what such lists are for.
  profile.SetNamedColors(BVColorChart(BVMatrix(), lab));
  EXPECT_EQ(profile.GetColorSpace(), kColorCMYK);
}

TEST(ICCProfileLink, TableAndOrigins) {
  // From sRGB through XYZ to Adobe RGB, so the link has RGB on both sides but must change the
  // numbers.
  const BVPtr<BVTrafo> trafo = BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      BVNew<BVStandardRGBTrafo>(kColorRGB, kColorXYZ, BVStandardRGBTrafo::kSRGB),
      BVNew<BVStandardRGBTrafo>(kColorXYZ, kColorRGB, BVStandardRGBTrafo::kAdobeRGB)});
  BVICCProfileLink link;
  SetDeviceLinkLut(link, trafo.Get(), 256, 256, 17, false);
  const BVVector rgb = Color(kColorRGB, 200, 100, 50);
  EXPECT_LT(MaxDistance(ApplyWritten(link, rgb), trafo->Apply(rgb)), 1);

  // -1 stands for a missing tag, to tell it from a tag without records.
  const auto countRecords = [&link] {
    const auto* tag = BVCast<BVICCSequenceIdentifierTag>(link.FindTag(FourCC("psid")));
    return tag ? tag->GetRecords().GetCount() : -1;
  };
  // Empty file names add no records, and without records there is no tag at all. One name below
  // gives one record.
  link.SetSequenceIdentifiersFromFiles(BVFileSpec(), BVFileSpec(), BVFileSpec());
  EXPECT_EQ(countRecords(), -1);
  link.SetSequenceIdentifiersFromFiles(BVFileSpec("/colors/a.icc"), BVFileSpec(), BVFileSpec());
  EXPECT_EQ(countRecords(), 1);
  const BVPtr<BVICCProfile> display = GetDefaultProfile("sRGB");
  // The devices of a link begin with their number; each takes what a 'desc' tag does twice.
  const auto getDevices = [&link] { return link.FindTag(FourCC("pseq"))->GetData(); };
  link.SetSequenceDescription();
  EXPECT_EQ(ReadU32(getDevices().GetData()), 1u);
  // The null in the middle is passed over: two profiles make two records and two devices.
  link.SetSequenceIdentifiers(display.Get(), nullptr, display.Get());
  EXPECT_EQ(countRecords(), 2);
  EXPECT_EQ(ReadU32(getDevices().GetData()), 2u);
  // After the number of devices, 4 bytes, a device starts with its manufacturer (4), model (4),
  // attributes (8) and technology (4). Its first text therefore begins 20 bytes later, with its
  // own type.
  const u32 type = ReadU32(getDevices().GetData() + 4 + 20);
  EXPECT_EQ(type, FourCC("desc"));
}

// Prints tones that rise late or early.
class Press : public BVDefaultColorTrafo {
 public:
  Press(u32 srcType, double gamma) : BVDefaultColorTrafo(srcType, kColorCMYK), gamma_(gamma) {}
  BVVector Apply(const BVVector& in) override {
    BVVector inks = ConvertColor(kColorCMYK, in);
    const double sum = inks.GetSum();
    // Cyan of 50 alone with gamma 3 gives 12.5 * (1 - 50 / 2000) = 12.19. The last factor ties
    // each ink to the sum of all, so curves for single channels cannot copy this function and the
    // grid has to do its part.
    for (i32 i = 0; i < 4; ++i) inks[i] = 100 * std::pow(inks[i] / 100, gamma_) * (1 - sum / 2000);
    return inks;
  }
  // Each ink depends on the others through the sum, so this must not pass for a transform that
  // works on its channels one by one.
  u32 GetParam(u32 index) override { return index == kChannelwise ? 0 : BVTrafo::GetParam(index); }
  // Goes past the parent class, whose conversion of whole matrices need not know of gamma_ or the
  // sum.
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }

 private:
  double gamma_;
};

TEST(ICCProfileLink, CurvesPutGridPointsWhereColorsChange) {
  for (const u32 type : {kColorRGB, kColorCMYK}) {
    for (const double gamma : {0.4, 3.0}) {
      const BVPtr<BVTrafo> press = BVNew<Press>(type, gamma);
      // Mean errors, indexed by `linearise`: first without curves, then with them.
      double errors[2] = {};
      for (const bool linearise : {false, true}) {
        BVICCProfileLink link;
        // Nine points are few, so that errors of interpolation are large enough to compare.
        SetDeviceLinkLut(link, press.Get(), 256, 256, 9, linearise);
        const BVPtr<BVTrafo> table = link.GetForwardTrafo(0);
        const BVVector white = BVColors::GetWhite(type), span = BVColors::GetBlack(type) - white;
        for (i32 i = 0; i <= 40; ++i) {
          BVVector color = white;
          // The first three channels take turns while the others stay white: i = 0 is white
          // itself, and i = 40 brings the second channel fully to black. The fourth channel of
          // CMYK is never moved.
          color[i % 3] += span[i % 3] * i / 40;
          errors[linearise] += Distance(table->Apply(color), press->Apply(color)) / 41;
        }
      }
      // Curves must lower the mean error by more than 5 percent; merely being no worse is not
      // enough.
      EXPECT_LT(errors[1], 0.95 * errors[0]) << type << " " << gamma;
    }
  }
}

TEST(ICCProfileMntr, MatrixTags) {
  // A display with the white of daylight and a black that is not 0.
  BVRGBXYZCurveTrafo model(kColorRGB, kColorXYZ);
  // The primaries of sRGB under D65, on a scale where white has Y = 100: 21.26 + 71.52 + 7.22.
  model.SetPrimaries(Color(kColorXYZ, 41.24, 21.26, 1.93), Color(kColorXYZ, 35.76, 71.52, 11.92),
                     Color(kColorXYZ, 18.05, 7.22, 95.05));
  model.SetBlackPoint(Color(kColorXYZ, 0.19, 0.2, 0.22));
  // White is asked from the model after its black is set, so that the checks compare with what the
  // display really shows.
  const BVVector d65 = model.Convert(kColorXYZ, BVColors::GetRGBWhite());
  BVICCProfileMntr profile;
  SetMonitorMatrixTags(profile, model, 2, false);
  SetTRCTags(profile, model.GetCurves());
  BVVector red, green, blue;
  profile.GetPrimaryXYZ(red, green, blue);
  // The published primaries of sRGB, adapted to D50.
  EXPECT_LT(MaxDistance(red, Color(kColorXYZ, 43.61, 22.25, 1.39)), 0.1);
  EXPECT_LT(MaxDistance(blue, Color(kColorXYZ, 14.31, 6.06, 71.41)), 0.1);
  // Full red, green and blue together are white, so the adapted primaries must add up to D50.
  EXPECT_LT(MaxDistance(red + green + blue, BVColors::GetD50White()), 0.01);
  // The white tag is scaled to Y = 100, whereas the luminance tag below keeps the measured values.
  EXPECT_LT(MaxDistance(profile.GetWhitePoint(false), d65 * (100 / d65[1])), 0.01);
  const auto getLuminance = [&profile] {
    return BVCast<BVICCXYZTag>(profile.FindTag(FourCC("lumi")))->GetXYZ();
  };
  EXPECT_LT(MaxDistance(getLuminance(), d65), 0.01);
  const BVMatrix adapt =
      BVCast<BVChromaticAdaptationTag>(profile.FindTag(FourCC("chad")))->GetMatrix();
  EXPECT_LT(MaxDistance(adapt * d65, BVColors::GetD50White()), 0.05);

  profile.GetHeader().version = 0x04200000;
  SetMonitorMatrixTags(profile, model, 0, true);
  // Under the new header and arguments the luminance has no X, and the adaptation is the identity.
  EXPECT_EQ(getLuminance()[0], 0);
  EXPECT_TRUE(
      BVCast<BVChromaticAdaptationTag>(profile.FindTag(FourCC("chad")))->GetMatrix().IsIdentity(0));

  SetTRCTagsFromGamma(profile, BVVector::Of(2.2, -4, 1));
  // A plain gamma stays a single number instead of a sampled curve.
  EXPECT_EQ(profile.GetTRCTag(FourCC("rTRC")).GetValues().GetDim(), 1);
  // -4 is no power but selects the curve of sRGB: 0.5 gives 0.2140, where a gamma of 2.2 would
  // give 0.2176.
  EXPECT_NEAR(profile.GetTRCTag(FourCC("gTRC")).Apply(0.5), 0.2140, 1e-4);
}

TEST(DefaultProfiles, ExistByName) {
  // InkAmountCMYK answers the mean of the four inks: all at 100 give 100, and 25 of one ink gives
  // 25 / 4 = 6.25.
  const struct {
    const char* name;
    BVVector color, result;
    double tolerance;
  } kCases[] = {
      {"Default Lab Profile", Color(kColorLab, 61, -33, 47), Color(kColorLab, 61, -33, 47), 0.01},
      {"InkAmountCMYK.icc", Color(kColorCMYK, 100, 100, 100, 100), Color(kColorGray, 100), 0.01},
      {"InkAmountCMYK.icc", Color(kColorCMYK, 25, 0, 0, 0), Color(kColorGray, 6.25), 0.01},
  };
  for (const auto& [name, color, result, tolerance] : kCases) {
    const BVPtr<BVICCProfile> profile = GetDefaultProfile(name);
    ASSERT_TRUE(profile) << name;
    EXPECT_EQ(profile->GetName(), name);
    EXPECT_EQ(profile->GetHeader().date[0], 2000) << "the same profile every time";
    EXPECT_LT(MaxDistance(ApplyWritten(*profile, color), result), tolerance) << name;
  }
  // Names must match exactly: another case, a space at the end or a missing ending finds nothing,
  // and the answer is null rather than an error.
  for (const char* name : {"srgb", "sRGB ", "", "InkAmountCMYK"}) {
    EXPECT_FALSE(GetDefaultProfile(name)) << name;
  }
}

TEST(DefaultProfiles, ResampledTablesKeepTheirColors) {
  for (const u32 version : {0x02400000u, 0x04200000u}) {
    BVICCProfileAuto profile;
    profile.GetHeader().version = version;
    profile.SetTrafos(BVNew<Bend>().Get(), nullptr, nullptr, 9, 0, 0);
    profile.GetHeader().pcs = kColorLab;
    const BVVector lab = Color(kColorLab, 20, 10, 10);
    const BVVector before = profile.GetForwardTrafo(0)->Apply(lab);
    const BVICCTag* tag = profile.FindTag(FourCC("A2B0"));
    ResampleLutTag(&profile, FourCC("A2B0"), 9);
    // The table already has 9 points, so the same tag object must still be there; computing it
    // anew would only add rounding.
    EXPECT_EQ(profile.FindTag(FourCC("A2B0")), tag);
    ResampleLutTag(&profile, FourCC("A2B0"), 17);
    EXPECT_EQ(GetShape(profile).gridSize, 17);
    // Bend is linear, so 17 points must describe the same colours as 9 did.
    EXPECT_LT(MaxDistance(profile.GetForwardTrafo(0)->Apply(lab), before), 0.01) << version;
    // Nothing is checked but that this call raises no error, unlike the one with a null profile
    // below.
    ResampleLutTag(&profile, FourCC("A2B1"), 17);
  }
  EXPECT_ERROR(BVError::ArgErr, ResampleLutTag(nullptr, FourCC("A2B0"), 9));
}

}  // namespace
