/*
 * Builds links between simulated presses, and between installed profiles and charts, and checks
 * the inks that come out. Accuracy is judged along two ways from the same device values: straight
 * through the source to a colour, and through the link and the destination to a colour. Other
 * tests look at the inks themselves, at hues, or at how evenly a row of neighbouring colours runs.
 * PressToPress gives parameters that a test changes before it builds the link. Tests that need
 * installed profiles are skipped where there are none.
 */
#include "link/DeviceLink.h"

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/table/LinkGenericTrafo.h"
#include "device/model/Press_test.h"
#include "icc/profile/ICCProfile.h"
#include "link/ExceptionFlags.h"
#include "link/Profiles_test.h"
#include "math/trafo/ChannelOrderTrafo.h"

namespace {

BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}

BVVector RGB(double r, double g, double b) {
  return BVVector(3, kColorRGB, r, g, b);
}

// Between two presses with different tones.
BVDeviceLinkParams PressToPress(u32 linkType, double otherGain = 0.7) {
  BVDeviceLinkParams params;
  params.linkType = linkType;
  params.SetRendering(kIntentRelative);
  params.SetSrcTrafo(BVNew<TestPress>());
  params.SetDstTrafo(BVNew<TestPress>(4, otherGain));
  // Set after the transform. No inverse transform is given, so the link types that need one cannot
  // be built from these parameters.
  params.SetDstBlack(CMYK(80, 75, 75, 100), 330);
  // Below 0 the link searches for each colour, so an error measured here comes from the search and
  // not from a table.
  params.linkQuality = -1;
  return params;
}

double GetMeanError(BVTrafo& link, BVTrafo& source, BVTrafo& destination, const BVMatrix& colors) {
  // The colours wanted come from the source, the colours printed from the destination with the
  // inks of the link. The mean evens out single colours that are further off.
  return BVColorDifference(kDeltaE76)
      .CalcDeltas(source.ApplyMatrix(colors), destination.ApplyMatrix(link.ApplyMatrix(colors)))
      .GetMean();
}

// What transicc of Little CMS 2.14 gives for these profiles. It interpolates between four inks in
// another way.
TEST(DeviceLink, PlainLinksAgreeWithLittleCMS) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  const struct {
    const BVFileSpec &src, &dst;
    i32 intent;
    BVVector in, out;
  } cases[] = {
      {kScreenFile, kPressFile, kIntentRelative, RGB(200, 100, 50),
       CMYK(16.5438, 74.8379, 100, 4.9195)},
      {kScreenFile, kPressFile, kIntentRelative, RGB(20, 40, 90),
       CMYK(100, 86.8742, 25.5070, 55.9777)},
      {kScreenFile, kPressFile, kIntentAbsolute, RGB(128, 128, 128),
       CMYK(46.5507, 38.4939, 35.5459, 1.9669)},
      {kPressFile, kAdobeFile, kIntentRelative, CMYK(20, 30, 40, 10),
       RGB(180.2344, 161.7426, 142.0326)},
      {kPressFile, kAdobeFile, kIntentRelative, CMYK(0, 50, 100, 0),
       RGB(224.7278, 149.7729, 62.5848)},
      {kScreenFile, kAdobeFile, kIntentRelative, RGB(200, 100, 50),
       RGB(177.2269, 99.9402, 56.1253)},
  };
  for (const auto& c : cases) {
    const auto link = NewDeviceLinkFromFiles(c.src, c.dst, c.intent, kLinkByProfile);
    const BVVector out = link->Apply(c.in);
    EXPECT_EQ(out.GetType(), c.out.GetType());
    // Sources with three channels have to agree within 0.02. Those with four get 0.2, for the
    // different interpolation.
    EXPECT_LT(MaxDistance(out, c.out), c.in.GetDim() > 3 ? 0.2 : 0.02)
        << out.ToText().CStr() << c.out.ToText().CStr();
  }
}

TEST(DeviceLink, EveryLinkTypeKeepsColors) {
  TestPress source, destination(4, 0.7);
  // Scaled to 70 percent an ink, a patch has at most 280 percent in all, which is below the limit
  // of 330 in PressToPress.
  const BVMatrix colors = MakeRandomPatches(kColorCMYK, 60, 0, 7) * 0.7;
  // Starts after kLinkByProfile, which needs an inverse transform that these parameters lack.
  for (u32 type = kLinkKeepSeparation; type < kLinkTypes; ++type) {
    if (type == kLinkProfileSeparation) continue;  // needs a profile
    // These two give up colours for the sake of their black.
    const double tolerance = type == kLinkBlackOnly || type == kLinkOptimizeBlack ? 100 : 1.5;
    const auto link = NewDeviceLinkTrafo(PressToPress(type));
    EXPECT_LT(GetMeanError(*link, source, destination, colors), tolerance) << type;
    EXPECT_EQ(link->GetSrcType(), kColorCMYK);
    EXPECT_EQ(link->GetDstType(0), kColorCMYK);
  }
}

using DeviceLinkFiles = TestFolder;

TEST_F(DeviceLinkFiles, InksMayStandInAnyOrder) {
  // Both charts describe the same press, one with its channels in another order. The type 4CLR
  // does not name the inks, so the link has to find out from the colours which channel is black.
  BVChannelOrderTrafo order;
  order.SetOrder("1 2 3 0");  // black, cyan, magenta, yellow
  const BVMatrix grid = MakeGridPatches(kColor4CLR, 4), mixed = order.ApplyMatrix(grid);
  const BVFileSpec usual((folder + "usual.txt").c_str()), other((folder + "other.txt").c_str());
  TestPress press;
  BVColorChart(grid, press.ApplyMatrix(grid)).SaveFile(usual);
  // The colours come from `grid` here too, since the press takes its inks in the usual order. Just
  // the device values are rearranged.
  BVColorChart(mixed, press.ApplyMatrix(grid)).SaveFile(other);

  const BVMatrix colors = MakeRandomPatches(kColor4CLR, 10, 0, 7) * 0.7;
  const BVPtr<BVTrafo> there =
      NewDeviceLinkFromFiles(usual, other, kIntentRelative, kLinkKeepSeparation);
  const BVPtr<BVTrafo> back = NewDeviceLinkFromFiles(other, usual, kIntentRelative, kLinkKeepBlack);
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    const BVVector color = colors.GetColumn(i);
    // Between two orders of the same inks, the best link does no more than rearrange the channels.
    EXPECT_LT(MaxDistance(there->Apply(color), order.Apply(color)), 3) << color.ToText().CStr();
    EXPECT_LT(MaxDistance(back->Apply(order.Apply(color)), color), 3) << color.ToText().CStr();
  }
}

TEST(DeviceLink, LinkTypesDifferInBlack) {
  const BVVector gray = CMYK(40, 32, 32, 20);
  // Builds a link of its own for each type, with all else the same, and answers the black that it
  // gives for one gray.
  const auto getBlack = [&](u32 type) {
    return NewDeviceLinkTrafo(PressToPress(type))->Apply(gray)[3];
  };
  const double kept = getBlack(kLinkKeepSeparation);
  // The presses have different tones, so even a kept black moves a little away from 20.
  EXPECT_NEAR(kept, gray[3], 8);
  EXPECT_LT(getBlack(kLinkMinBlack), kept - 5);
  EXPECT_GT(getBlack(kLinkMaxBlack), kept + 5);
  // In a gray this light, the type leaves next to nothing of the 20 percent.
  EXPECT_NEAR(getBlack(kLinkLessBlack), 0, 1);
  const BVVector neutral = NewDeviceLinkTrafo(PressToPress(kLinkBlackOnly))->Apply(gray);
  // The range 0 to 2 covers cyan, magenta and yellow, which have to be exactly 0 and not just
  // small.
  EXPECT_EQ(neutral.GetMax(0, 2), 0);
}

TEST(DeviceLink, TableGivesWhatTheSearchFinds) {
  BVDeviceLinkParams params = PressToPress(kLinkKeepSeparation);
  TestPress source, destination(4, 0.7);
  const BVMatrix colors = MakeRandomPatches(kColorCMYK, 100, 0, 3) * 0.8;
  const auto exact = NewDeviceLinkTrafo(params);
  // The same parameters serve again, so the second link may use parts that the first one left
  // there. This is also why the two are built one after the other.
  params.linkQuality = 1;
  const auto table = NewDeviceLinkTrafo(params);
  EXPECT_LT(GetMeanError(*exact, source, destination, colors), 0.5);
  // The table interpolates between its points, so it is allowed three times the error of the
  // search.
  EXPECT_LT(GetMeanError(*table, source, destination, colors), 1.5);
}

TEST(DeviceLink, SameOnEveryThread) {
  const auto link = NewDeviceLinkTrafo(PressToPress(kLinkInkControl));
  const BVMatrix colors = MakeRandomPatches(kColorCMYK, 300, 0, 3);
  // Without copies the matrix would be converted on one thread, and the comparison below would say
  // nothing about threads.
  ASSERT_TRUE(link->CloneForThread());
  const BVMatrix together = link->ApplyMatrix(colors, nullptr);
  // The first column, one from the front and the last. They have to be equal to the last bit, so a
  // result must not depend on the colours that the same copy has converted before.
  for (const i32 i : {0, 17, 299}) {
    EXPECT_EQ(together.GetColumn(i), link->Apply(colors.GetColumn(i))) << i;
  }
}

TEST(DeviceLink, PureInksStayPure) {
  using namespace BVExceptionFlags;
  BVDeviceLinkParams params = PressToPress(kLinkKeepSeparation);
  params.linkQuality = 1;
  params.SetExceptions(PureBlack | PurePrimaries | PureSecondaries | LinearizeGray, 0, 0.01, 100,
                       BVString());
  const auto link = NewDeviceLinkTrafo(params);
  for (i32 ink = 0; ink < 4; ++ink) {
    for (const double amount : {20.0, 50.0, 100.0}) {
      BVVector color = CMYK(0, 0, 0, 0);
      color[ink] = amount;
      const BVVector result = link->Apply(color);
      // The sum equals the one ink just when the others add nothing to it.
      EXPECT_NEAR(result.GetSum(), result[ink], 1e-6) << result.ToText().CStr();
      // The solids are the same, the tones are not.
      EXPECT_NEAR(result[ink], 100 * std::pow(amount / 100, 0.8 / 0.7), 1)
          << result.ToText().CStr();
    }
  }
}

// Exceptions mean the device values that a user reads, also where the link works on even tones.
TEST(DeviceLink, ExceptionsAreForDeviceValues) {
  using namespace BVExceptionFlags;
  // Curves come in where the solids differ.
  class WeakPress : public TestPress {
   public:
    // Full ink prints like 90 percent, so the solids of source and destination differ.
    BVVector Apply(const BVVector& in) override { return TestPress::Apply(in * 0.9); }
    // A copy has to be a WeakPress as well: a plain TestPress on another thread would print the
    // inks at full strength.
    BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  };
  // Samples the link into a table, the way it is meant to be used, so that the checks see the
  // exceptions after sampling.
  const auto newLink = [](u32 flags, const char* list) {
    BVDeviceLinkParams params = PressToPress(kLinkKeepSeparation, 0.5);
    params.SetSrcTrafo(BVNew<WeakPress>());
    params.linkQuality = 1;
    params.SetExceptions(flags, 0, 0.01, 100, list);
    const BVPtr<BVLinkGenericTrafo> table = BVNew<BVLinkGenericTrafo>();
    table->SetTrafo(NewDeviceLinkTrafo(params).Get(), 11);
    return table;
  };
  const auto ignoreGray = newLink(IgnoreGray, ""), limit = newLink(LimitPrimaries, ""),
             plain = newLink(0, "");
  for (const double tint : {25.0, 50.0, 75.0}) {
    // The tint has to come out as it went in, although the tones of the two presses are far apart.
    EXPECT_NEAR(ignoreGray->Apply(CMYK(0, 0, 0, tint))[3], tint, 1) << tint;
    // The limit takes effect where the plain link would print more than the source has. Below
    // that, the plain value stays, hence the smaller of the two.
    const double wanted = std::min(plain->Apply(CMYK(0, tint, 0, 0))[1], tint);
    EXPECT_NEAR(limit->Apply(CMYK(0, tint, 0, 0))[1], wanted, 1) << tint;
  }
  constexpr i32 kTints[] = {15, 47, 72, 95};
  // Each rule is tried with a fixed border and with one that the link finds itself.
  for (const char* border : {"10", "Auto"}) {
    BVString list;
    for (const i32 tint : kTints) {
      // One line for each tint. If the link compared these numbers with evened tones, they would
      // miss the colours that a user means, and other inks would come in.
      list += BVString::Format("Spot CMYK 0 0 0 %d Border %s\n", tint, border);
    }
    const auto link = newLink(0, list.CStr());
    for (const i32 tint : kTints) {
      const BVVector color = link->Apply(CMYK(0, 0, 0, tint));
      EXPECT_LT(color.GetMax(0, 2), 0.3) << tint << ' ' << border << color.ToText().CStr();
    }
  }
}

TEST(DeviceLink, WhatCannotBeBuilt) {
  BVDeviceLinkParams params;
  // Without devices the error is ArgErr, and a source alone does not change that.
  EXPECT_ERROR(BVError::ArgErr, NewDeviceLinkTrafo(params));
  params.SetSrcTrafo(BVNew<TestPress>());
  EXPECT_ERROR(BVError::ArgErr, NewDeviceLinkTrafo(params));
  // Both types take their inks from the destination profile, and here there is just a forward
  // transform.
  for (const u32 type : {kLinkByProfile, kLinkProfileSeparation}) {
    EXPECT_ERROR(BVError::UnexpectedErr, NewDeviceLinkTrafo(PressToPress(type)));
  }
  // kLinkTypes is the first number after the last type.
  EXPECT_ERROR(BVError::UndefProc, NewDeviceLinkTrafo(PressToPress(kLinkTypes)));
}

TEST(DeviceLink, MoreThanFourInks) {
  BVDeviceLinkParams params;
  params.linkType = kLinkKeepSeparation;
  params.SetRendering(kIntentRelative);
  params.SetSrcTrafo(BVNew<TestPress>());
  const auto press = BVNew<TestPress>(6);
  params.SetDstTrafo(press);
  // The black is made of four inks although the press has six, but its vector has the type of the
  // press.
  params.SetDstBlack(BVColors::GetBlack(press->GetSrcType(), BVColors::kFourInks), 400);
  // Tells the link how to use the inks beyond the usual four.
  params.SetMultiColor(BVNew<BVMultiColorGeneration>(u32{BVMultiColorGeneration::kStraight}));
  params.linkQuality = -1;
  const auto link = NewDeviceLinkTrafo(params);
  EXPECT_EQ(link->GetDstType(0), press->GetSrcType());
  TestPress source;
  const BVMatrix colors = MakeRandomPatches(kColorCMYK, 60, 0, 7) * 0.7;
  EXPECT_LT(GetMeanError(*link, source, *press, colors), 3);
  // Orange takes over from magenta and yellow.
  EXPECT_GT(link->Apply(CMYK(0, 70, 80, 0))[4], 20);
}

TEST(DeviceLink, FromManyInks) {
  BVDeviceLinkParams params = PressToPress(kLinkKeepSeparation);
  TestPress source(6), destination(4, 0.7);
  // Replaces the source alone. The destination and its black stay as PressToPress set them.
  params.SetSrcTrafo(BVNew<TestPress>(6));
  params.linkQuality = 1;
  // Over six inks, a grid of 3 has 729 points; the number of points grows with the sixth power.
  params.gridPoints = 3;
  const auto link = NewDeviceLinkTrafo(params);
  // Light enough for four inks to print.
  const BVMatrix colors = MakeRandomPatches(source.GetSrcType(), 300, 0, 3) * 0.4;
  EXPECT_LT(GetMeanError(*link, source, destination, colors), 1.2);
}

// On uncoated paper yellow ink is far from the hue of a screen's yellow, and stays pure. Lime gets
// its own hue all the sooner, but not at once: that would be an edge, most of all from wide
// sources.
TEST(DeviceLink, LimeHasItsHueBesidePureYellow) {
  using namespace BVExceptionFlags;
  const BVFileSpec uncoated("/usr/share/color/icc/FOGRA40L.ti3");
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  const struct {
    BVFileSpec source;
    // The most cyan allowed in a lime right beside yellow. The wider source has the tighter bound,
    // since an edge would show more there.
    double mostCyan;
  } cases[] = {{kScreenFile, 21}, {kAdobeFile, 17}};
  for (const auto& c : cases) {
    BVDeviceLinkParams params;
    params.linkType = kLinkNewSeparation;
    params.SetRendering(kIntentBlackCompensation);
    params.SetSrcProfileFile(c.source);
    params.SetDstProfileFile(uncoated);
    params.SetExceptions(FilterExceptions | PureY | PureSecondaries, 0, 0.3, 100, BVString());
    const auto link = NewDeviceLinkTrafo(params);
    const BVVector yellow = link->Apply(RGB(255, 255, 0));
    // Pure yellow: nothing but the third ink.
    EXPECT_NEAR(yellow.GetSum(), yellow[2], 1e-6) << yellow.ToText().CStr();
    EXPECT_LT(link->Apply(RGB(239, 255, 0))[0], c.mostCyan);
    const BVVector lime =
        ConvertColor(kColorLab, params.dstTrafo->Apply(link->Apply(RGB(223, 255, 0))));
    // Asks for a hue beyond about 104 degrees in Lab. With a b* of 80, a* has to be below -19.6,
    // which is clearly on the green side of yellow.
    EXPECT_LT(lime[1], -0.245 * lime[2]) << lime.ToText().CStr();
  }
}

// Text in a tint of 96 percent would have rough edges.
TEST(DeviceLink, FullBlackStaysFullAmongGraysWithACurve) {
  using namespace BVExceptionFlags;
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  BVDeviceLinkParams params;
  params.linkType = kLinkKeepSeparation;
  params.SetRendering(kIntentRelative);
  params.SetSrcProfileFile(kPressFile);
  params.SetDstTrafo(BVNew<TestPress>(4));  // with a darker black
  // The flags go in as those to optimise, and none is set outright, so the link has to divide them
  // between its ends.
  params.SetExceptions(0, FilterExceptions | PureBlack | LinearizeGray, 0.15, 100, BVString());
  const auto link = NewDeviceLinkTrafo(params);
  const BVVector black = link->Apply(BVVector(4, kColorCMYK, 0, 0, 0, 100));
  // The distance takes in all four inks. A black of 96 percent alone would already be off by 4.
  EXPECT_LT(Distance(black, BVVector(4, kColorCMYK, 0, 0, 0, 100)), 0.1) << black.ToText().CStr();
}

TEST(DeviceLink, BlackIsPrintedOnPressesWithoutIt) {
  using namespace BVExceptionFlags;
  class ThreeInks : public TestPress {
   public:
    ThreeInks() : TestPress(3) {}
    // This type has three inks without names, and none of them is black.
    u32 GetSrcType() const override { return kColor3CLR; }
    BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  };
  BVDeviceLinkParams params;
  params.SetRendering(kIntentRelative);
  params.linkType = kLinkKeepSeparation;
  params.SetSrcTrafo(BVNew<TestPress>(4));
  params.SetDstTrafo(BVNew<ThreeInks>());
  params.SetExceptions(PureBlack | LinearizeGray, 0, 0.01, 100, BVString());
  const BVVector inks = NewDeviceLinkTrafo(params)->Apply(BVVector(4, kColorCMYK, 0, 0, 0, 50));
  // Pure black cannot be kept without black ink, so the gray has to be made of all three. The
  // smallest of them shows that none was left out.
  EXPECT_GT(inks.GetMin(), 20) << inks.ToText().CStr();
}

// Such a type does not tell which ink is black.
TEST(DeviceLink, BlackOfTwoInksStaysBlack) {
  const auto press = BVNew<TestPress>(4);
  const auto two = BVNew<TestPressOfTwoInks>(
      [](const BVVector& in) { return BVVector::Of(0, 0.5 * in[0], in[0], in[1]); });
  for (const u32 type : {kLinkKeepSeparation, kLinkKeepBlack, kLinkNormalizedSeparation}) {
    BVDeviceLinkParams params;
    params.linkType = type;
    params.SetRendering(kIntentRelative);
    params.SetSrcTrafo(two);
    params.SetDstTrafo(press);
    const auto link = NewDeviceLinkTrafo(params);
    const BVVector tint = link->Apply(BVVector(2, two->GetSrcType(), 0, 50));
    // Both devices rest on the same press with the same tones, so 50 percent should stay about 50.
    EXPECT_NEAR(tint[3], 50, 3) << type << ": " << tint.ToText().CStr();
    EXPECT_LT(tint.GetSum() - tint[3], 5) << type << ": " << tint.ToText().CStr();
  }
}

// The intents of profiles bring no colour near the gamut before its inks are searched.
TEST(DeviceLink, ColorsFromAfarKeepTheirHueWithoutSpots) {
  const BVFileSpec press("/usr/share/color/icc/FOGRA39L.ti3");
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  for (const i32 intent : {kIntentPerceptual, kIntentRelative}) {
    SCOPED_TRACE(intent);
    BVDeviceLinkParams params;
    params.linkType = kLinkNewSeparation;
    params.SetRendering(intent);
    params.SetSrcProfileFile(kScreenFile);
    params.SetDstProfileFile(press);
    const auto link = NewDeviceLinkTrafo(params);
    // The third value of JCh is the hue in degrees. The greens compared here lie far from 0, so a
    // plain difference is enough.
    const auto getHue = [](BVTrafo& device, const BVVector& color) {
      return ConvertColor(kColorJCh, device.Apply(color))[2];
    };
    for (const BVVector& color : {RGB(128, 255, 0), RGB(0, 255, 0), RGB(0, 255, 128)}) {
      EXPECT_NEAR(getHue(*params.dstTrafo, link->Apply(color)), getHue(*params.srcTrafo, color), 7)
          << color.ToText().CStr();
    }
    BVVector last, step;
    for (i32 red = 72; red <= 120; red += 8) {
      const BVVector color =
          ConvertColor(kColorLab, params.dstTrafo->Apply(link->Apply(RGB(red, 0, 192))));
      // The first round has no move and the second nothing to compare it with. From the third on,
      // two moves in a row are compared, and a sudden turn between neighbours shows up as a spot.
      const BVVector next = last.GetDim() ? color - last : last;
      EXPECT_LT(step.GetDim() ? Distance(step, next) : 0, 5) << red;
      last = color, step = next;
    }
  }
}

TEST(DeviceLink, AnotherIntentMakesAnotherLink) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  const auto press = BVNew<TestPress>();
  BVDeviceLinkParams fresh, used;
  // Both sets start out the same. One of them then takes a detour through another intent before
  // its link is compared.
  for (BVDeviceLinkParams* params : {&fresh, &used}) {
    params->linkType = kLinkNewSeparation;
    params->SetRendering(kIntentPerceptualCompression);
    params->SetSrcProfileFile(kScreenFile);
    params->SetDstTrafo(press);
    params->SetDstBlack(BVColors::GetBlack(kColorCMYK), 400);
  }
  used.SetRendering(kIntentPerceptual);
  // The link is thrown away. It is built to fill the parts with what belongs to this intent.
  NewDeviceLinkTrafo(used);
  // Has to renew the parts, or colours found for the other intent would get into the next link.
  // The source is not read again, so both sets still have the same transforms.
  used.SetRendering(kIntentPerceptualCompression);
  const auto link = NewDeviceLinkTrafo(used), expected = NewDeviceLinkTrafo(fresh);
  for (const BVVector& color : {RGB(0, 255, 0), RGB(0, 0, 255), RGB(96, 0, 192)}) {
    EXPECT_LT(Distance(link->Apply(color), expected->Apply(color)), 1e-6) << color.ToText().CStr();
  }
}

TEST(DeviceLink, GreenKeepsItsHueOnPressesWithFurtherInks) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  BVDeviceLinkParams params;
  params.linkType = kLinkNewSeparation;
  params.SetRendering(kIntentPerceptual);
  params.SetSrcProfileFile(kScreenFile);
  const auto press = BVNew<TestPress>(6);
  params.SetDstTrafo(press);
  params.SetDstBlack(BVColors::GetBlack(press->GetSrcType(), BVColors::kFourInks), 400);
  params.SetMultiColor(BVNew<BVMultiColorGeneration>(u32{BVMultiColorGeneration::kStraight}));
  const auto link = NewDeviceLinkTrafo(params);
  const auto getHue = [](BVTrafo& device, const BVVector& color) {
    return ConvertColor(kColorJCh, device.Apply(color))[2];
  };
  for (const BVVector& color : {RGB(128, 255, 0), RGB(0, 255, 0), RGB(0, 255, 128)}) {
    // The hue may move by 5 degrees at most, measured from the source through the link to the
    // press.
    EXPECT_NEAR(getHue(*press, link->Apply(color)), getHue(*params.srcTrafo, color), 5);
  }
}

// Rose lies where yellow ends and cyan begins, which is a ridge of the gamut.
TEST(DeviceLink, RainbowsHaveNoEdgeInRose) {
  const BVFileSpec press("/usr/share/color/icc/TR005.ti3");
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  BVDeviceLinkParams params;
  params.linkType = kLinkNewSeparation;
  params.SetRendering(kIntentRelative);
  params.SetSrcProfileFile(kScreenFile);
  params.SetDstProfileFile(press);
  const auto link = NewDeviceLinkTrafo(params);
  const auto print = [&](double blue) {
    return ConvertColor(kColorLab, params.dstTrafo->Apply(link->Apply(RGB(255, 0, blue))));
  };
  // Ends at 232, so that blue + 16 stays within 255.
  for (i32 blue = 128; blue < 240; blue += 8) {
    // On an even run, a colour lies halfway between its neighbours. The distance from that middle
    // is the size of the edge.
    const BVVector middle = (print(blue - 16) + print(blue + 16)) * 0.5;
    EXPECT_LT(Distance(middle, print(blue)), 2.5) << blue;
  }
}

TEST(DeviceLink, RainbowsHaveNoEdgeOnPressesWithFurtherInks) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  BVDeviceLinkParams params;
  params.linkType = kLinkNewSeparation;
  params.SetRendering(kIntentRelative);
  params.SetSrcProfileFile(kScreenFile);
  const auto press = BVNew<TestPress>(5);
  params.SetDstTrafo(press);
  params.SetDstBlack(BVColors::GetBlack(press->GetSrcType(), BVColors::kFourInks), 400);
  params.SetMultiColor(BVNew<BVMultiColorGeneration>(u32{BVMultiColorGeneration::kStraight}));
  const auto link = NewDeviceLinkTrafo(params);
  const auto getEdge = [&](const BVVector& from, const BVVector& to) {
    // Of 128 steps over 255 levels, 8 are about 16 levels, the same reach as in the rainbow
    // through rose.
    constexpr i32 kSteps = 128, kNear = 8;
    std::vector<BVVector> colors;
    for (i32 i = 0; i <= kSteps; ++i) {
      const BVVector color = from + (to - from) * (static_cast<double>(i) / kSteps);
      colors.push_back(ConvertColor(kColorLab, press->Apply(link->Apply(color))));
    }
    double edge = 0;
    // Leaves out 8 colours at either end, which have no neighbour on one side; i runs from 8 to
    // 120.
    for (size_t i = kNear; i + kNear < colors.size(); ++i) {
      const BVVector middle = (colors[i - kNear] + colors[i + kNear]) * 0.5;
      edge = std::max(edge, Distance(middle, colors[i]));
    }
    return edge;
  };
  // The two bounds differ because the way from green to cyan is allowed a little more of an edge
  // than the one from blue.
  EXPECT_LT(getEdge(RGB(0, 255, 0), RGB(0, 255, 255)), 8);
  EXPECT_LT(getEdge(RGB(0, 0, 255), RGB(0, 255, 255)), 7);
}

// Where a link prints full yellow with less than full ink, a rainbow would show it as a dull line.
TEST(DeviceLink, LimeIsAsStrongAsPureYellow) {
  using namespace BVExceptionFlags;
  const BVFileSpec uncoated("/usr/share/color/icc/FOGRA28L.ti3");
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  BVDeviceLinkParams params;
  params.linkType = kLinkNewSeparation;
  params.SetRendering(kIntentPerceptual);
  params.SetSrcProfileFile(kScreenFile);
  params.SetDstProfileFile(uncoated);
  for (const bool isForSource : {false, true}) {
    const u32 flags = FilterExceptions | PureY | PureSecondaries;
    // The same flags are tried both ways: set outright, and left to the link to divide between its
    // two ends.
    params.SetExceptions(isForSource ? flags : 0, isForSource ? 0 : flags, 0.3, 100, BVString());
    const auto link = NewDeviceLinkTrafo(params);
    const double yellow = link->Apply(RGB(255, 255, 0))[2];
    // Makes sure that the case is there at all: full yellow is printed with less than full ink.
    EXPECT_LT(yellow, 90);
    EXPECT_NEAR(link->Apply(RGB(239, 255, 0))[2], yellow, 7.5) << isForSource;
  }
}

TEST(DeviceLink, ExceptionsOfTheDestination) {
  using namespace BVExceptionFlags;
  // A pure black is no matter for the destination, while a black that stays zero is.
  EXPECT_EQ(GetDstExceptionFlags(PureBlack | PreserveZeroBlack), u32{PreserveZeroBlack});
  EXPECT_EQ(GetDstExceptionFlags(FilterExceptions | PureC | BlackOverprint | Duplex),
            FilterExceptions | PureC | Duplex);
  // With PreserveTVI the pure cyan no longer goes to the destination, and neither does that flag
  // itself.
  EXPECT_EQ(GetDstExceptionFlags(FilterExceptions | PureC | PreserveTVI | Duplex),
            FilterExceptions | Duplex);
}

}  // namespace
