#include "icc/profile/ProfileInks.h"

#include <gtest/gtest.h>

#include "device/model/Press_test.h"
#include "device/profile/ICCProfilePrtr.h"
#include "icc/tag/ICCLutTag.h"

TEST(ProfileInks, BlackTextIsPrintedInBlackWhateverStandsBeforeIt) {
  // Navy, brown and anthracite are dark, too; the last of five is a deeper black than the fourth.
  const struct {
    const char* letters;
    i32 black;
  } kPresses[] = {{"NCMYK", 4}, {"BCMYK", 4}, {"ACMYK", 4}, {"KCMY", 0},
                  {"CMYKT", 3}, {"NK", 1},    {"CMYOG", -1}};
  for (const auto& [letters, black] : kPresses) {
    TestPressOfInks press(letters);
    const BVPtr<BVICCProfilePrtr> profile = BVNew<BVICCProfilePrtr>();
    profile->GetHeader().pcs = kColorLab;
    profile->CalcPrtrTables(&press, {.a2b1 = 3});
    EXPECT_EQ(FindPressInks(*profile).black, black) << letters;
  }
}

TEST(ProfileInks, WhatNoTablePrintsIsOff) {
  constexpr i32 kInks = 5, kOrange = 4;
  TestPressOfInks press("CMYKO");
  const BVPtr<BVICCProfilePrtr> profile = BVNew<BVICCProfilePrtr>();
  profile->GetHeader().pcs = kColorLab;
  profile->CalcPrtrTables(&press, {.a2b1 = 3});
  for (const u32 signature : {FourCC("B2A0"), FourCC("B2A1")}) {
    const BVPtr<BVICCLutTag> table = BVNew<BVICCLutTag>(signature);
    table->SetShape({3, kInks, 2, 2, 2});
    u16* const grid = static_cast<u16*>(table->EditTable(BVICCLutTag::kGrid));
    for (i32 i = 0; i < kOrange; ++i) grid[i] = 0xFFFF;
    u16* const curves = static_cast<u16*>(table->EditTable(BVICCLutTag::kOutputCurves));
    for (i32 i = 0; i < kInks; ++i) curves[2 * i + 1] = 0xFFFF;
    profile->AddTag(table);
  }
  const BVPressInks inks = FindPressInks(*profile);
  EXPECT_TRUE(inks.IsOff(kOrange));
  EXPECT_EQ(inks.GetActive(), 0xFFEFu);
  // A table that is cut short tells nothing, and the others are as useful as before.
  BVICCTag& table = *profile->FindTag(FourCC("B2A0"));
  BVArray<u8> data = table.GetData();
  data.SetSize(60);
  table.SetData(data);
  EXPECT_EQ(FindPressInks(*profile).GetActive(), BVPressInks::kAll);
}
