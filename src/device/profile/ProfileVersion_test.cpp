/*
 * Checks that a profile taken to the other version of the format still gives the same colours and
 * holds tags of types that its new version knows. The tests read a profile from the folder of
 * Ghostscript, so they need its files installed, and prepare it where a case needs a tag or
 * version that the file lacks. ChangeProfileVersion then works in place on that profile or on a
 * copy, and the result is judged by its tags and by what its transforms answer.
 */
#include "device/profile/ProfileVersion.h"

#include <gtest/gtest.h>
#include <string>

#include "base/io/File.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/CurveLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/LutStages.h"
#include "device/profile/Version4Tables_test.h"
#include "icc/profile/ICCProfile.h"
#include "icc/tag/ICCNumberTags.h"
#include "math/formula/EvaluateTrafo.h"

namespace {

const std::string kProfiles = "/usr/share/color/icc/ghostscript/";

// Presses and displays of both versions, whose colours stay in all intents.
TEST(ProfileVersion, ProfilesOfAnotherVersionHaveTheSameColors) {
  const struct {
    const char* name;
    double tolerance;
  } cases[] = {{"default_cmyk.icc", 1}, {"ps_cmyk.icc", 1}, {"srgb.icc", 0.1}, {"ps_rgb.icc", 0.1}};
  for (const auto& c : cases) {
    BVICCProfile before;
    before.ReadFile(BVFileSpec((kProfiles + c.name).c_str()));
    // Each file goes to the version that it does not have, so the test holds whichever version the
    // installed files are of.
    const bool toVersion4 = !before.GetHeader().IsVersion4();
    // The change works in place, so the original stays aside for comparison.
    BVICCProfile after = before;
    ChangeProfileVersion(after,
                         toVersion4 ? u32{BVICCProfile::kVersion4} : BVICCProfile::kVersion2);
    EXPECT_EQ(after.GetHeader().IsVersion4(), toVersion4) << c.name;
    for (i32 i = 0; i < after.GetTagCount(); ++i) {
      const u32 type = after.GetTagAt(i)->GetTypeSignature();
      const bool isOld = type == FourCC("desc");
      const bool isNew = type == FourCC("para") || type == FourCC("mluc") ||
                         type == FourCC("mAB ") || type == FourCC("mBA ");
      EXPECT_FALSE(toVersion4 ? isOld : isNew) << c.name << " " << i;
    }
    const u32 space = before.GetColorSpace();
    for (const i32 intent :
         {kIntentPerceptual, kIntentRelative, kIntentSaturation, kIntentAbsolute}) {
      const BVPtr<BVTrafo> old = before.GetForwardTrafo(intent),
                           now = after.GetForwardTrafo(intent);
      const BVPtr<BVTrafo> oldBack = before.GetInverseTrafo(intent),
                           nowBack = after.GetInverseTrafo(intent);
      for (const double value : {0., 5., 40., 80., 100.}) {
        BVVector color(BVColors::GetChannelCount(space), space);
        // The channels get different amounts: 80 gives CMYK inks of 80, 40, 26.7 and 20. Thus
        // mixed colours are compared, and channels that change places would show.
        for (i32 i = 0; i < color.GetDim(); ++i) color[i] = value / (i + 1);
        const BVVector lab = ConvertColor(kColorLab, old->Apply(color));
        EXPECT_LT(Distance(ConvertColor(kColorLab, now->Apply(color)), lab), c.tolerance)
            << c.name << " " << intent << " " << value;
        const BVVector pcs = ConvertColor(before.GetPCS(), lab);
        // Both ways back are judged by what the old profile prints from their inks, so that a
        // difference can come from the inverse tables alone. Comparing the inks themselves would
        // be too strict, as different inks can print the same colour.
        const BVVector printed = old->Apply(oldBack->Apply(pcs)),
                       printedNow = old->Apply(nowBack->Apply(pcs));
        EXPECT_LT(Distance(ConvertColor(kColorLab, printedNow), ConvertColor(kColorLab, printed)),
                  2 * c.tolerance)
            << c.name << " " << intent << " " << value;
      }
    }
  }
}

// Tables of the gamut answer one number for a colour, and not its inks.
TEST(ProfileVersion, GamutsOfPressesStay) {
  BVICCProfile profile;
  profile.ReadFile(BVFileSpec((kProfiles + "default_cmyk.icc").c_str()));
  const u32 number = BVColors::GetNormColorType(1);
  LutStages stages;
  // a from -100 to 100 becomes 0 to 1. The values tried below, -80, 0 and 80, give 0.1, 0.5 and
  // 0.9, which the table answers as 10, 50 and 90.
  stages.grid.Append(BVNew<BVEvaluateTypeTrafo>("x0=x1/200+0.5;", 3, 1, kColorLab, number));
  const BVPtr<BVICCLutTag> gamut =
      AddLutTag(profile, FourCC("gamt"), kColorLab, number, {17, 256, 2}, stages);
  profile.AddTag(NewVersion4Table(*gamut, false));
  // Set by hand, since ChangeProfileVersion goes by the header and returns at once if that already
  // names the wanted version.
  profile.GetHeader().version = 0x04200000;
  ChangeProfileVersion(profile, BVICCProfile::kVersion2);
  EXPECT_EQ(profile.FindTag(FourCC("gamt"))->GetTypeSignature(), FourCC("mft2"));
  const BVPtr<BVTrafo> isOutside = profile.NewLutTrafo(FourCC("gamt"));
  for (const double a : {-80, 0, 80}) {
    EXPECT_NEAR(isOutside->Apply(BVVector(3, kColorLab, 50, a, 20))[0], a / 2 + 50, 0.1) << a;
  }
}

// Programs take the white of a display of version 4 at its word.
TEST(ProfileVersion, DisplaysOfVersion4HaveAWhiteOfD50) {
  BVICCProfile profile;
  profile.ReadFile(BVFileSpec((kProfiles + "srgb.icc").c_str()));
  // If the white were near D50 from the start, the check after the change would prove nothing.
  ASSERT_GT(MaxDistance(profile.GetWhitePoint(false), BVColors::GetD50White()), 10);
  ChangeProfileVersion(profile, BVICCProfile::kVersion4);
  EXPECT_LT(MaxDistance(profile.GetWhitePoint(false), BVColors::GetD50White()), 0.01);
  EXPECT_TRUE(profile.FindTag(FourCC("chad")));
}

// Version 2 has no formulas.
TEST(ProfileVersion, FormulasBecomeCurves) {
  BVICCProfile profile;
  profile.ReadFile(BVFileSpec((kProfiles + "ps_rgb.icc").c_str()));
  // Four bytes come first, the number of the formula in the upper two, and then five numbers of
  // four bytes each: the power, a, b, c and the place where the straight part ends.
  BVArray<u8> data(4 + 5 * 4);
  data[1] = 3;  // that of sRGB
  const double numbers[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
  for (i32 i = 0; i < 5; ++i) WriteU32(data.GetBuffer() + 4 + 4 * i, ToS15Fixed16(numbers[i]));
  const BVPtr<BVICCTag> formula = BVNew<BVICCParametricCurveTag>(FourCC("gTRC"));
  formula->SetData(data);
  profile.AddTag(formula);
  ChangeProfileVersion(profile, BVICCProfile::kVersion2);
  EXPECT_EQ(profile.FindTag(FourCC("gTRC"))->GetTypeSignature(), FourCC("curv"));
  const BVCurveLinearization curve = profile.GetTRCTag(FourCC("gTRC"));
  // The two values lie on either side of 0.04045, so both parts of the formula must survive
  // sampling: ((0.5 + 0.055) / 1.055) to the power of 2.4 is 0.21404, while 0.02 is just divided
  // by 12.92.
  EXPECT_NEAR(curve.Apply(0.5), 0.21404, 1e-5);
  EXPECT_NEAR(curve.Apply(0.02), 0.02 / 12.92, 1e-5);
}

}  // namespace
