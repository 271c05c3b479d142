#include "icc/profile/ProfileInks.h"

#include <gtest/gtest.h>

#include "device/model/Press_test.h"
#include "device/profile/ICCProfilePrtr.h"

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
    EXPECT_EQ(FindBlackInk(*profile), black) << letters;
  }
}
