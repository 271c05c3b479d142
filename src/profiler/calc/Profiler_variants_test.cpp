// Printer profiles out of others, against models of presses.
#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/curve/VectorLinearization.h"
#include "device/model/Press_test.h"
#include "device/profile/Version4Tables_test.h"
#include "icc/tag/ICCColorTags.h"
#include "profiler/calc/MixProfiler.h"

namespace {

using Options = std::initializer_list<std::pair<const char*, const char*>>;

double CalcMeanDifference(const BVMatrix& a, const BVMatrix& b) {
  return BVColorDifference(kDeltaE2000).CalcDeltas(a, b).GetMean();
}

// The reference is a profile of the unchanged press, copied because the profiler that made it ends
// with the constructor. The tests derive new profiles from it and judge them by printing on model
// presses, with the reference's own error as the measure.
class PrinterVariants : public TestFolder {
 protected:
  PrinterVariants() {
    BVTNRProfiler maker;
    const BVMatrix chart = MakeGridPatches(kColorCMYK, 5);
    maker.SetData(chart, press.ApplyMatrix(chart));
    for (const char* table : {"GridB2A0", "GridB2A1", "GridB2A2"}) maker.SetOption(table, "13");
    maker.CalcProfile();
    reference = BVNew<BVICCProfile>(maker.GetResult());
  }
  const BVICCProfile& Calc(Options options) { return Calc(profiler, options); }
  // This overload takes the profiler as an argument, so that tests with more than one of them can
  // use the same steps.
  static const BVICCProfile& Calc(BVTNRProfiler& profiler, Options options) {
    for (const auto& [key, value] : options) EXPECT_EQ(profiler.SetOption(key, value), 0) << key;
    profiler.CalcProfile();
    return profiler.GetResult();
  }
  // How a press differs from what a profile says of it, and from colours that it shall print.
  static double CalcForward(const BVICCProfile& profile, BVTrafo& press) {
    const BVMatrix inks = MakeRandomPatches(press.GetSrcType(), 100, 0, 5);
    return CalcMeanDifference(profile.GetForwardTrafo(3)->ApplyMatrix(inks),
                              press.ApplyMatrix(inks));
  }
  double CalcPrinted(const BVICCProfile& profile, BVTrafo& printing) {
    BVMatrix colors = MakeRandomPatches(kColorCMYK, 100, 0, 5);
    // The colours come from 0.4 of the random inks on the original press, so they are printable
    // there and need moderate amounts of ink.
    colors *= 0.4;
    colors = press.ApplyMatrix(colors);
    // The profile separates the wanted colours, the press given here prints them, and the outcome
    // is compared with what was wanted. This tests the tables to the device, as CalcForward tests
    // the others.
    return CalcMeanDifference(printing.ApplyMatrix(profile.GetInverseTrafo(3)->ApplyMatrix(colors)),
                              colors);
  }

  TestPress press;
  BVPtr<BVICCProfile> reference;
  BVTNRProfiler profiler;
};

TEST_F(PrinterVariants, LinearizePrinter) {
  profiler.SetOption("ProfileType", "LinearizePrinter");
  // There is neither a profile to start from nor a measurement.
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  profiler.SetOptionProfile("RefProfile", reference.Get());
  // Ramps of single inks are enough, since the correction consists of one curve per ink.
  const BVMatrix ramps = MakeChannelRampPatches(kColorCMYK, 11, 0);
  TestPress now(4, 0.65);
  profiler.SetData(ramps, now.ApplyMatrix(ramps));
  for (i32 run = 0; run < 2; ++run) {  // the second one starts from the same profile
    profiler.CalcProfile();
    // The reference's error on the changed press has to fall below 0.4 of itself: from 10 to less
    // than 4, for example. The next line asks the same of the opposite direction.
    EXPECT_LT(CalcForward(profiler.GetResult(), now), 0.4 * CalcForward(*reference, now));
    EXPECT_LT(CalcPrinted(profiler.GetResult(), now), 0.4 * CalcPrinted(*reference, now));
  }
  // A press that did not change keeps its profile.
  profiler.SetData(ramps, press.ApplyMatrix(ramps));
  profiler.CalcProfile();
  // Unchanged measurements should give curves close to a straight line; the 0.3 leaves room for
  // rounding and fitting.
  EXPECT_LT(CalcForward(profiler.GetResult(), press), CalcForward(*reference, press) + 0.3);
  for (const char* table : {"A2B0", "A2B1", "A2B2", "B2A0", "B2A1", "B2A2"}) {
    // The profiler was given this very object and reads it again in the next calculation, so
    // removing the six tables here leaves it nothing to change.
    reference->RemoveTag(BVString(table).ToSignature());
  }
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  const BVMatrix rgb = MakeGridPatches(kColorRGB, 3);
  // RGB measurements do not belong to a CMYK profile. That is checked before the tables are.
  profiler.SetData(rgb, ConvertColors(kColorLab, rgb));
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
}

TEST_F(PrinterVariants, MoreInks) {
  TestPress more(5);  // with orange
  BVMatrix chart = MakeChannelRampPatches(more.GetSrcType(), 9, 0);
  const BVMatrix corners = MakeGridPatches(more.GetSrcType(), 2);
  // Index -1 appends. The ramps show single inks, and the corners of the grid add their
  // overprints, which the model needs for inks on top of each other.
  for (i32 i = 0; i < corners.GetCols(); ++i) chart.InsertColumn(-1, corners.GetColumn(i));
  const Options small = {{"GridA2B0", "5"}, {"GridA2B1", "5"}, {"GridA2B2", "5"},
                         {"GridB2A0", "5"}, {"GridB2A1", "5"}, {"GridB2A2", "5"}};
  profiler.SetData(chart, more.ApplyMatrix(chart));
  profiler.SetOption("ProfileType", "MergePrinter");
  // Without RefProfile there is no press to merge the further ink with.
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  profiler.SetOptionProfile("RefProfile", reference.Get());
  // Channels count from 0, so this names the fifth ink, the orange.
  profiler.SetOption("ChannelInfo4", "House Orange");
  EXPECT_EQ(Calc(small).GetColorSpace(), more.GetSrcType());
  EXPECT_LT(CalcForward(profiler.GetResult(), more), 3);

  // New measurements leave the inks their names.
  const BVPtr<BVICCProfile> named = BVNew<BVICCProfile>(profiler.GetResult());
  // This profiler is never told the name of the orange. Finding it in the result below proves that
  // it was taken over from the profile.
  BVTNRProfiler later;
  later.SetData(chart, more.ApplyMatrix(chart));
  later.SetOptionProfile("RefProfile", named.Get());
  const BVICCProfile& adapted = Calc(later, {{"ProfileType", "LinearizePrinter"}});
  const auto* inks = BVCast<BVColorantTableTag>(adapted.FindTag(FourCC("clrt")));
  ASSERT_TRUE(inks);
  EXPECT_EQ(inks->GetName(4), "House Orange");

  const std::string path = folder + "press.icc";
  // The mix profiler takes its press from a file, so the reference has to be written before it is
  // used.
  reference->WriteFile(BVFileSpec(path.c_str()), BVICCProfile::kKeepVersion, true, true);
  TintixMixProfiler mixer;
  mixer.SetData(chart, more.ApplyMatrix(chart));
  mixer.SetMixProfile(BVFileSpec(path.c_str()));
  EXPECT_EQ(Calc(mixer, small).GetColorSpace(), more.GetSrcType());
  // The same measurements and the same reference have to lead to the same accuracy as the merge
  // above.
  EXPECT_LT(CalcForward(mixer.GetResult(), more), 3);
}

TEST_F(PrinterVariants, EditProfile) {
  profiler.SetOption("ProfileType", "EditProfile");
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  profiler.SetOptionProfile("SrcProfile", reference.Get());
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorCMYK);
  curves->SetGamma(1.5);
  profiler.SetTrafo(curves.Get());
  const auto isSame = [&](u32 signature) {
    return profiler.GetResult().FindTag(signature)->IsSameData(*reference->FindTag(signature));
  };
  profiler.CalcProfile();
  // A transform is set, but no edit mode is. The tables have to stay identical to the last byte of
  // data.
  EXPECT_TRUE(isSame(FourCC("B2A0")));
  EXPECT_TRUE(isSame(FourCC("A2B0")));
  const BVVector gray(3, kColorLab, 60, 0, 0);
  // What the unedited table gives for a gray is the start of the comparison; the edited table
  // should give these inks after the gamma curves.
  const BVVector inks = reference->GetInverseTrafo(0)->Apply(gray);
  for (const char* mode : {"2", "4"}) {
    // Mode 2 changes the output curves, mode 4 the values in the table, and both have to arrive at
    // the same inks. Each round starts from the unedited source, so the gamma does not add up.
    const BVICCProfile& edited = Calc({{"B2A0EditMode", mode}});
    EXPECT_LT(MaxDistance(edited.GetInverseTrafo(0)->Apply(gray), curves->Apply(inks)), 0.7)
        << mode;
    // Just B2A0 was asked for, so the table of another intent must not change along with it.
    EXPECT_TRUE(isSame(FourCC("B2A1")));
  }
}

// Limits hold for tables of version 4 as for others.
TEST_F(PrinterVariants, LimitsForTablesOfVersion4) {
  const BVPtr<BVICCProfile> version4 = BVNew<BVICCProfile>(*reference);
  // This works on a copy, so the reference keeps its tables of the older kind for the comparison.
  UseVersion4Tables(*version4);
  profiler.SetOption("ProfileType", "EditProfile");
  const BVMatrix colors = MakeGridPatches(kColorLab, 7);
  BVMatrix inks[2];
  for (const i32 i : {0, 1}) {
    profiler.SetOptionProfile("SrcProfile", i == 0 ? reference.Get() : version4.Get());
    inks[i] = Calc({{"ClipMaxOutValues", "0.9 0.9 0.9 0.8"}, {"InkTotal", "200"}})
                  .GetInverseTrafo(1)
                  ->ApplyMatrix(colors);
    // The sum is limited to 200. The 3 above it allow for interpolation between grid points.
    for (i32 k = 0; k < colors.GetCols(); ++k) EXPECT_LT(inks[i].GetColumn(k).GetSum(), 203);
  }
  // Curves that stand still where they were clipped have more than one inverse.
  for (i32 k = 0; k < colors.GetCols(); ++k) {
    EXPECT_LT(MaxDistance(inks[0].GetColumn(k), inks[1].GetColumn(k)), 2);
  }
}

// Light colours have few inks, and none of them changes where the others are limited.
TEST_F(PrinterVariants, LimitsLeaveLightColors) {
  profiler.SetOption("ProfileType", "EditProfile");
  profiler.SetOptionProfile("SrcProfile", reference.Get());
  // No edit mode and no transform is set: the limits alone are what changes the tables here.
  const BVICCProfile& limited = Calc({{"ClipMaxOutValues", "1 1 1 0.9"}, {"InkTotal", "250"}});
  for (i32 i = 0; i < 12; ++i) {
    // Steps of 0.5 radians from 0 to 5.5 go almost round the hue circle, at a chroma of 30 and a
    // lightness of 80.
    const BVVector color(3, kColorLab, 80, 30 * std::cos(i * 0.5), 30 * std::sin(i * 0.5));
    EXPECT_LT(MaxDistance(limited.GetInverseTrafo(1)->Apply(color),
                          reference->GetInverseTrafo(1)->Apply(color)),
              0.1);
  }
}

TEST_F(PrinterVariants, TablesKeepTheirVersion) {
  profiler.SetOption("ProfileType", "EditProfile");
  profiler.SetOptionProfile("SrcProfile", reference.Get());
  const BVFileSpec file((folder + "edited.icc").c_str());
  // Each version of the source is paired with the opposite wish in ProfileFormat, so a result that
  // followed the option would fail.
  for (const auto& [version, format] :
       {std::pair(BVICCProfile::kVersion4, "2"), std::pair(BVICCProfile::kVersion2, "4")}) {
    reference->UpdateDescriptionTags(version);
    profiler.SetOption("ProfileFormat", format);
    profiler.CalcProfile();
    profiler.SaveProfile(file);
    BVICCProfile saved;
    // The version is read back from the file, so the test also covers what saving does to the
    // header.
    saved.ReadFile(file);
    EXPECT_EQ(saved.GetHeader().version, reference->GetHeader().version) << format;
  }
}

TEST_F(PrinterVariants, PreviewProfile) {
  profiler.SetOption("ProfileType", "PreviewProfile");
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());
  profiler.SetOptionProfile("SrcProfile", reference.Get());
  const BVICCProfile& preview = Calc({{"Description", "Preview"}});
  EXPECT_EQ(preview.GetColorSpace(), kColorRGB);
  EXPECT_STREQ(preview.GetName().CStr(), "Preview");
  // The preview is an RGB profile, but has to bring tables to the device as well, down to intent
  // 2.
  EXPECT_TRUE(preview.FindTag(FourCC("B2A2")));
}

TEST_F(PrinterVariants, ColorSeparation) {
  const BVVector gray(3, kColorRGB, 128, 128, 128);
  const auto separate = [&](Options options) {
    // The result is a link from RGB to the inks, so its forward transform separates directly.
    return Calc(options).GetForwardTrafo(0)->Apply(gray);
  };
  // Nobody knows the press.
  const BVVector plain = separate({{"ProfileType", "ColorSeparation"}});
  EXPECT_EQ(profiler.GetResult().GetDeviceClass(), FourCC("link"));
  EXPECT_EQ(plain.GetType(), kColorCMYK);
  // Without a press the separation still has to print a middle gray with a visible amount of ink.
  EXPECT_GT(plain.GetMax(), 20);
  profiler.SetOption("ColorSeparationLinearization", "G7");
  // G7 needs to know how the press prints, so without measurements it is an error.
  EXPECT_ERROR(BVError::ArgErr, profiler.CalcProfile());

  const BVMatrix chart = MakeGridPatches(kColorCMYK, 5);
  profiler.SetData(chart, press.ApplyMatrix(chart));
  // The G7 option is still set from the failed attempt, and now there are measurements for it. The
  // separated gray is printed on the model and has to come out with a chroma below 3.
  const BVVector neutral = press.Apply(separate({}));
  EXPECT_LT(std::hypot(neutral[1], neutral[2]), 3);
  const BVVector limited =
      separate({{"ColorSeparationLinearization", "1"}, {"InkLimitChannel", "50 50 50 50"}});
  // Each channel is limited to 50, so the largest one has to stay below that.
  EXPECT_LT(limited.GetMax(), 50);

  // The same inks, at other places.
  BVMatrix turned = chart;
  // Each row moves on by one and the last becomes the first, so black, cyan, magenta and yellow
  // stand in channels 0 to 3. The patches keep their sequence, so the colours measured for them
  // still fit.
  for (i32 i = 0; i < 4; ++i) turned.SetRow((i + 1) % 4, chart.GetRow(i));
  profiler.SetData(turned, press.ApplyMatrix(chart));
  // The option lists where cyan, magenta, yellow and black are found: in channels 1, 2, 3 and 0.
  // The linearization and limits set before still apply.
  const BVVector moved = separate({{"ChannelOrder", "1 2 3 0"}});
  // The comparison undoes the shift: cyan from channel 0 of the former result is expected in
  // channel 1, and black from channel 3 in channel 0.
  for (i32 i = 0; i < 4; ++i) EXPECT_NEAR(moved[(i + 1) % 4], limited[i], 0.5) << i;
}

}  // namespace
