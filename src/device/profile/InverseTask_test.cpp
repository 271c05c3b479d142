#include "device/profile/InverseTask.h"

#include <gtest/gtest.h>

#include "color/separation/ColorSeparation.h"
#include "device/model/Press_test.h"

// Orange, green and violet are off by any of the ways to say so; white and light inks are not off
// because separations do not know them. Nobody wants varnish in pictures.
TEST(InverseTask, InksAreOffWhereSomebodySaysSo) {
  using Generation = BVMultiColorGeneration;
  const struct {
    const char* letters;
    u32 mode, active;
    double mostBlack;  // that may be printed
    const char* most;
    double black = 100;  // that the separation makes
  } kCases[] = {
      {"CMYKOGV", Generation::kStraight, 0xFFFF, 100, "100 100 100 100 100 100 100"},
      {"CMYKOGV", Generation::kPowerCurves, 0xF, 100, "100 100 100 100 0 0 0"},
      {"CMYKOGV", Generation::kProcessInksOnly, 0xFFFF, 100, "100 100 100 100 0 0 0"},
      {"CMYKOGV", Generation::kStraight, 0xFFFF, 80, "100 100 100 80 100 100 100"},
      {"CMYKcm", Generation::kStraight, 0xFFFF, 100, "100 100 100 100 100 100"},
      {"CMYKcm", Generation::kProcessInksOnly, 0xFFFF, 100, "100 100 100 100 0 0", 0},
      {"CMYKX", Generation::kStraight, 0xFFFF, 100, "100 100 100 100 0"},
  };
  for (const auto& given : kCases) {
    TestPressOfInks press(given.letters);
    Generation inks(given.mode);
    inks.SetChannelsActive(given.active);
    inks.Calc(&press);
    const BVPtr<BVColorSeparationBase> separation =
        NewColorSeparation("GCR", BVVector(4, kColorCMYK, 90, 80, 80, given.black), 0, 100, 320);
    separation->SetMostBlack(given.mostBlack);
    const InverseTask task{.forward = press,
                           .toMedium = nullptr,
                           .toPCS = nullptr,
                           .model = BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
                               BVPtr<BVTrafo>(&press, false)}),
                           .separation = separation.Get(),
                           .inks = &inks,
                           .deltaMethod = 0,
                           .gridSize = 17,
                           .isColorimetric = true};
    const BVVector most = FindPressInks(task).most;
    BVVector expected;
    expected.FromText(given.most);
    EXPECT_TRUE(most == expected) << given.letters << " " << given.mode << " " << given.active;
  }
}
