// Tables print no more of an ink than somebody allows.
#include <gtest/gtest.h>

#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/separation/ColorSeparation.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfilePrtr.h"

TEST(ICCProfilePrtr, InksThatAreOffStayOff) {
  constexpr i32 kBlack = 3, kOrange = 4;
  constexpr double kMostBlack = 70, kRounding = 0.5;
  TestPressOfInks press("CMYKO");
  BVICCProfilePrtr profile;
  profile.GetHeader().pcs = kColorLab;
  const BVPtr<BVColorSeparationBase> separation =
      NewColorSeparation("GCR", BVVector(4, kColorCMYK, 90, 80, 80, kMostBlack), 0, 100, 320);
  separation->SetMostBlack(kMostBlack);
  const BVPtr<BVMultiColorGeneration> inks =
      BVNew<BVMultiColorGeneration>(u32{BVMultiColorGeneration::kPowerCurves});
  inks->SetChannelsActive(0xF);
  profile.SetSeparation(separation.Get(), false);
  profile.SetMCSeparation(inks.Get(), false);
  profile.CalcPrtrTables(&press, {.a2b0 = 7, .a2b1 = 7, .b2a0 = 9, .b2a1 = 17});
  const BVMatrix colors = MakeGridPatches(kColorLab, 9);
  for (const i32 intent : {kIntentPerceptual, kIntentRelative}) {
    const BVMatrix printed = profile.GetInverseTrafo(intent)->ApplyMatrix(colors);
    EXPECT_LT(printed.GetRow(kOrange).GetMax(), 1e-6) << intent;
    EXPECT_LT(printed.GetRow(kBlack).GetMax(), kMostBlack + kRounding) << intent;
    EXPECT_GT(printed.GetRow(0).GetMax(), 95) << intent;
  }
}
