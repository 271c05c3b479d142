#include <filesystem>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/NormTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSpec.h"
#include "icc/tag/ICC4LutTag.h"
#include "icc/trafo/ConcatProfiles.h"
#include "icc/trafo/LutWriter.h"
#include "math/trafo/TrafoList.h"

namespace {

BVVector Color(u32 type, double a, double b = 0, double c = 0, double d = 0) {
  return BVVector(BVColors::GetChannelCount(type), type, a, b, c, d);
}

// A display of the plain RGB, by curves and primaries.
BVPtr<BVICCProfile> NewDisplay() {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->SetXYZTag(FourCC("wtpt"), Color(kColorXYZ, 95.05, 100, 108.9));
  profile->SetXYZTag(FourCC("rXYZ"), Color(kColorXYZ, 43.61, 22.25, 1.39));
  profile->SetXYZTag(FourCC("gXYZ"), Color(kColorXYZ, 38.52, 71.69, 9.71));
  profile->SetXYZTag(FourCC("bXYZ"), Color(kColorXYZ, 14.31, 6.06, 71.41));
  for (const u32 tag : {FourCC("rTRC"), FourCC("gTRC"), FourCC("bTRC")}) {
    profile->SetCurveTag(tag, BVVector::Of(2.2));
  }
  return profile;
}

// A device whose tables hold what `forward` and `inverse` do, sampled in 16 or 8 bits.
BVPtr<BVICCProfile> NewTableProfile(u32 deviceClass, u32 space, u32 tagType, u32 version) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  BVICCHeader& header = profile->GetHeader();
  header.deviceClass = deviceClass;
  header.colorSpace = space;
  header.pcs = kColorLab;
  header.version = version;
  for (const bool forward : {true, false}) {
    const u32 src = forward ? space : kColorLab, dst = forward ? kColorLab : space;
    BVTrafoList list({BVNew<BVDefaultColorTrafo>(src, dst)});
    WrapInNormTrafos(&list);
    const BVPtr<BVICCLutTag> tag =
        BVNew<BVICCLutTag>(forward ? FourCC("A2B0") : FourCC("B2A0"), tagType);
    const i32 entries = tagType == FourCC("mft1") ? 256 : 4096;
    SetLutShape(*tag, {BVColors::GetChannelCount(src), BVColors::GetChannelCount(dst), 33, entries,
                       entries});
    InitLut(*tag, src, dst);
    WriteLutGrid(*tag, list);
    profile->AddTag(tag);
  }
  return profile;
}

TEST(ICCProfile, DisplaysByCurvesAndPrimaries) {
  const BVPtr<BVICCProfile> profile = NewDisplay();
  const BVVector rgb = Color(kColorRGB, 200, 100, 50);
  // By hand: each channel to the power of 2.2, times the primaries.
  const BVVector xyz = profile->GetForwardTrafo(kIntentRelative)->Apply(rgb);
  EXPECT_NEAR(xyz[1], 22.25 * 0.5861 + 71.69 * 0.12756 + 6.06 * 0.02776, 0.05);
  for (const i32 intent : {0, 1, 2, 3, 9, 10, 11, 12, 13, 19, 28}) {
    const BVVector back =
        profile->GetInverseTrafo(intent)->Apply(profile->GetForwardTrafo(intent)->Apply(rgb));
    EXPECT_LT(MaxDistance(back, rgb), 0.5) << intent;
  }
  EXPECT_EQ(profile->GetWhitePoint(true), BVColors::GetD50White());
  EXPECT_NEAR(profile->GetWhitePoint(false)[2], 108.9, 1e-2);
  profile->RemoveTag(FourCC("bXYZ"));
  EXPECT_ERROR(BVError::MissingICCTag, profile->GetForwardTrafo(0));
  for (const u32 tag : {FourCC("rXYZ"), FourCC("gXYZ"), FourCC("bXYZ")}) {
    profile->SetXYZTag(tag, Color(kColorXYZ, 0, 0, 0));
  }
  EXPECT_ERROR(BVError::InvalidICCTag, profile->GetForwardTrafo(0));
}

TEST(ICCProfile, Formulas) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->GetHeader().colorSpace = kColorCMYK;
  profile->GetHeader().pcs = kColorLab;
  profile->SetTextTag(FourCC("fAB1"), "x0 = 100 - x3; x1 = x2 = 0");
  profile->SetTextTag(FourCC("fBA1"), "x3 = 100 - x0; x0 = x1 = x2 = 0");
  const BVVector black = Color(kColorCMYK, 0, 0, 0, 30), gray = Color(kColorLab, 70);
  const BVVector lab = profile->GetForwardTrafo(kIntentRelative)->Apply(black);
  EXPECT_EQ(lab, gray);
  EXPECT_EQ(lab.GetType(), kColorLab);
  const BVVector back = profile->GetInverseTrafo(kIntentRelative)->Apply(gray);
  EXPECT_EQ(back, black);
  EXPECT_EQ(back.GetType(), kColorCMYK);
  profile->SetTextTag(FourCC("fAB1"), "");
  EXPECT_ERROR(BVError::TrafoCreationErr, profile->GetForwardTrafo(kIntentRelative));
}

TEST(ICCProfile, TablesOfEveryEncoding) {
  const struct {
    u32 space, type, version;
    double tolerance;
  } kCases[] = {
      {kColorRGB, FourCC("mft2"), 0x02400000, 0.8},   {kColorRGB, FourCC("mft1"), 0x02400000, 1.2},
      {kColorCMY, FourCC("mft2"), 0x02400000, 0.8},   {kColorGray, FourCC("mft2"), 0x02400000, 0.1},
      {kColorGray, FourCC("mft1"), 0x02400000, 1.01},
  };
  for (const auto& [space, type, version, tolerance] : kCases) {
    // With 8 bits a and b come in whole numbers.
    const bool is8Bit = type == FourCC("mft1");
    const BVPtr<BVICCProfile> profile = NewTableProfile(FourCC("prtr"), space, type, version);
    for (const double level : {0.0, 30.0, 70.0, 100.0}) {
      const BVVector color = Color(space, level, level * 0.9, level * 0.8);
      const BVVector lab = profile->GetForwardTrafo(kIntentRelative)->Apply(color);
      EXPECT_LT(MaxDistance(lab, ConvertColor(kColorLab, color)), tolerance)
          << BVString().FromSignature(space).CStr() << level;
      // Neutral colours stay neutral on the way to the device.
      const BVVector gray =
          profile->GetInverseTrafo(kIntentRelative)->Apply(Color(kColorLab, level));
      EXPECT_LT(gray.GetMax() - gray.GetMin(), is8Bit ? 2.5 : 0.6) << level;
    }
    const BVVector white = BVColors::GetWhite(space);
    EXPECT_LT(MaxDistance(profile->GetForwardTrafo(1)->Apply(white), BVColors::GetLabWhite()),
              is8Bit ? 1.01 : 0.01);
  }
}

TEST(ICCProfile, BlackAndTotalInkOfTheDevice) {
  double total = -1;
  const BVPtr<BVICCProfile> display = NewDisplay();
  EXPECT_LT(MaxDistance(display->CalcDeviceBlack(1, &total), Color(kColorRGB, 0)), 0.5);
  EXPECT_NEAR(total, 300, 1);
  const BVPtr<BVICCProfile> press =
      NewTableProfile(FourCC("prtr"), kColorCMY, FourCC("mft2"), 0x02400000);
  EXPECT_GT(press->CalcDeviceBlack(1, &total).GetMin(), 99);
  EXPECT_NEAR(total, 300, 1);
  // A profile that leads nowhere.
  press->RemoveAllTags();
  EXPECT_EQ(press->CalcDeviceBlack(1, &total), Color(kColorCMY, 100, 100, 100));
  EXPECT_EQ(total, 0);
}

TEST(ICCProfile, Version4PerceptualTablesHaveABlackOfTheirOwn) {
  const BVPtr<BVICCProfile> profile =
      NewTableProfile(FourCC("prtr"), kColorRGB, FourCC("mft2"), 0x04200000);
  const BVVector black = Color(kColorRGB, 0), labBlack = Color(kColorLab, 0);
  // A colorimetric rendering does not know that black, even where it has no table of its own.
  const std::pair<i32, double> kLightness[] = {{kIntentPerceptual, -3.14},
                                               {kIntentSaturation, -3.14},
                                               {kIntentRelative, 0},
                                               {kIntentAbsolute, 0}};
  for (const auto& [intent, lightness] : kLightness) {
    EXPECT_NEAR(profile->GetForwardTrafo(intent)->Apply(black)[0], lightness, 0.05) << intent;
    const BVVector rgb = profile->GetInverseTrafo(intent)->Apply(labBlack);
    EXPECT_EQ(rgb.GetMax() < 0.5, lightness == 0) << intent;
  }
}

// A table of version 4 that is nothing but a grid of two points in each direction.
BVPtr<BVICC4LutTag> NewGridTag(u32 signature, const BVArray<u8>& samples, u8 inputs) {
  BVArray<u8> data(44);
  data[0] = inputs;
  data[1] = static_cast<u8>(samples.GetCount() >> inputs);
  data[19] = 32;  // where the grid begins, counted from the type
  for (i32 i = 0; i < inputs; ++i) data[24 + i] = 2;
  data[40] = 1;  // byte for each sample
  for (const u8 sample : samples) data.Add(sample);
  BVPtr<BVICC4LutTag> tag =
      BVNew<BVICC4LutTag>(signature, signature >> 24 == 'A' ? FourCC("mAB ") : FourCC("mBA "));
  tag->SetData(data);
  return tag;
}

TEST(ICCProfile, GrayIsInkInTablesOfVersion4Too) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  BVICCHeader& header = profile->GetHeader();
  header.deviceClass = FourCC("prtr");
  header.colorSpace = kColorGray;
  header.pcs = kColorLab;
  header.version = 0x04200000;
  // From no light to all of it.
  profile->AddTag(NewGridTag(FourCC("A2B1"), {0, 128, 128, 255, 128, 128}, 1));
  profile->AddTag(NewGridTag(FourCC("B2A1"), {0, 0, 0, 0, 255, 255, 255, 255}, 3));
  const BVVector ink = Color(kColorGray, 20);
  const BVVector lab = profile->GetForwardTrafo(kIntentRelative)->Apply(ink);
  EXPECT_NEAR(lab[0], 80, 1e-9);
  EXPECT_NEAR(profile->GetInverseTrafo(kIntentRelative)->Apply(lab)[0], 20, 1e-9);
}

TEST(ICCProfile, GrayIsNeverMoreThanBlack) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(BVFileSpec("/usr/share/color/icc/ghostscript/default_gray.icc"));
  const BVPtr<BVTrafo> gray = profile->GetInverseTrafo(kIntentRelative);
  EXPECT_EQ(gray->Apply(Color(kColorLab, -5))[0], 100);
}

TEST(ICCProfile, AbstractTablesOfVersion4KeepGraysNeutral) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  BVICCHeader& header = profile->GetHeader();
  header.deviceClass = FourCC("abst");
  header.colorSpace = header.pcs = kColorLab;
  header.version = 0x04200000;
  BVArray<u8> samples;
  for (i32 i = 0; i < 24; ++i) samples.Add((i / 3) >> (2 - i % 3) & 1 ? 255 : 0);
  profile->AddTag(NewGridTag(FourCC("A2B0"), samples, 3));
  for (const BVVector& lab : {Color(kColorLab, 50), Color(kColorLab, 60, 40, -30)}) {
    EXPECT_LT(MaxDistance(profile->GetForwardTrafo(kIntentRelative)->Apply(lab), lab), 0.01);
  }
}

TEST(ICCProfile, ChoosesTheTableOfAnIntent) {
  const BVPtr<BVICCProfile> profile =
      NewTableProfile(FourCC("prtr"), kColorRGB, FourCC("mft2"), 0x02400000);
  EXPECT_EQ(profile->GetA2BSignature(kIntentRelative), FourCC("A2B0"));
  const BVPtr<BVICCTag> table = profile->FindTag(FourCC("A2B0"))->Clone();
  table->SetSignature(FourCC("A2B1"));
  profile->AddTag(table);
  EXPECT_EQ(profile->GetA2BSignature(kIntentRelative), FourCC("A2B1"));
  EXPECT_EQ(profile->GetB2ASignature(kIntentRelative), FourCC("B2A1"));
  profile->GetHeader().renderingIntent = 1;
  EXPECT_EQ(profile->GetA2BSignature(BVICCProfile::kHeaderIntent), FourCC("A2B1"));
  EXPECT_EQ(profile->GetLutInfo(FourCC("A2B1")), 33);
  i32 gridSize = 7;
  profile->GetForwardTrafo(1, BVICCProfile::kUnsampled, &gridSize);
  EXPECT_EQ(gridSize, 0);

  profile->GetHeader().deviceClass = FourCC("nmcl");
  EXPECT_FALSE(profile->GetForwardTrafo(0));
  BVTrafoList list;
  const BVICCProfile* pointer = profile.Get();
  EXPECT_ERROR(BVError::TrafoCreationErr, ConcatProfiles(list, 1, &pointer, nullptr));
}

TEST(ICCProfile, SamplesTransformsIntoOneTable) {
  const BVPtr<BVICCProfile> display = NewDisplay();
  i32 gridSize = 0;
  const BVVector rgb = Color(kColorRGB, 200, 100, 50);
  // The PCS of the profile is XYZ; a sampled transform has Lab there.
  const BVVector lab = display->GetForwardTrafo(kIntentRelative, 33, &gridSize)->Apply(rgb);
  EXPECT_EQ(gridSize, 33);
  EXPECT_EQ(lab.GetType(), kColorLab);
  const BVVector xyz = display->GetForwardTrafo(kIntentRelative)->Apply(rgb);
  EXPECT_LT(MaxDistance(lab, ConvertColor(kColorLab, xyz)), 0.5);
  const BVVector back = display->GetInverseTrafo(kIntentRelative, 33)->Apply(lab);
  EXPECT_LT(MaxDistance(back, rgb), 4);
}

TEST(ConcatProfiles, PassesEachProfileFromTheSideThatFits) {
  const BVPtr<BVICCProfile> display = NewDisplay();
  const BVPtr<BVICCProfile> press =
      NewTableProfile(FourCC("prtr"), kColorCMYK, FourCC("mft2"), 0x02400000);
  const BVPtr<BVICCProfile> link = BVNew<BVICCProfile>();
  link->GetHeader().deviceClass = FourCC("link");
  link->GetHeader().colorSpace = link->GetHeader().pcs = kColorCMYK;
  link->AddTag(press->FindTag(FourCC("A2B0")));  // never reached with colours
  const struct {
    BVArray<const BVICCProfile*> profiles;
    bool endInPCS;
    u32 srcType, dstType;
  } kCases[] = {
      {{display.Get(), press.Get()}, false, kColorRGB, kColorCMYK},
      {{press.Get(), display.Get()}, false, kColorCMYK, kColorRGB},
      {{display.Get(), press.Get()}, true, kColorRGB, kColorLab},
      {{display.Get(), nullptr, press.Get(), display.Get()}, false, kColorRGB, kColorRGB},
      {{press.Get()}, false, kColorCMYK, kColorLab},
      {{nullptr}, false, 0, 0},
  };
  for (const auto& [profiles, endInPCS, srcType, dstType] : kCases) {
    BVTrafoList list;
    ConcatProfiles(list, profiles.GetCount(), profiles.GetData(), nullptr, endInPCS);
    EXPECT_EQ(list.GetSrcType(), srcType);
    EXPECT_EQ(list.GetDstType(0), dstType);
  }
  BVTrafoList list;
  const BVICCProfile* const wrong[] = {display.Get(), link.Get()};
  EXPECT_ERROR(BVError::WrongDataType, ConcatProfiles(list, 2, wrong, nullptr));
  EXPECT_ERROR(BVError::ArgErr, ConcatProfiles(list, 1, nullptr, nullptr));
}

TEST(ConcatProfiles, WhiteIsAdaptedForRelativeLightnessOnly) {
  const BVPtr<BVICCProfile> display = NewDisplay(), input = NewDisplay();
  input->GetHeader().deviceClass = FourCC("scnr");
  input->SetXYZTag(FourCC("wtpt"), BVColors::GetD50White() * 0.8);
  EXPECT_FALSE(AdaptWhiteForIntent(*display, *input, kIntentRelative));
  const BVPtr<BVTrafo> adapt = AdaptWhiteForIntent(*display, *input, kIntentRelativeLightness);
  EXPECT_NEAR(adapt->Apply(BVColors::GetD50White())[1], 80, 0.01);
}

// What transicc of Little CMS 2.14 gives for these profiles; its tables are interpolated in another
// order of the inks.
TEST(ConcatProfiles, AgreesWithLittleCMS) {
  const std::filesystem::path folder = "/usr/share/color/icc/ghostscript";
  if (!std::filesystem::exists(folder / "default_cmyk.icc")) GTEST_SKIP();
  const BVFileSpec rgb((folder / "srgb.icc").c_str()), cmyk((folder / "default_cmyk.icc").c_str());
  const BVVector orange = Color(kColorRGB, 200, 100, 50), inks = Color(kColorCMYK, 10, 60, 80, 5);
  const struct {
    BVArray<const BVFileSpec*> files;
    u32 intent;
    BVVector from, to;
    double tolerance;
  } kCases[] = {
      {{&rgb}, 1, orange, Color(kColorLab, 54.217, 38.209, 46.247), 0.01},
      {{&cmyk}, 1, inks, Color(kColorLab, 61.821, 31.742, 39.957), 0.3},
      {{&cmyk}, 3, inks, Color(kColorLab, 54.261, 28.472, 37.793), 0.3},
      {{&rgb, &cmyk}, 1, orange, Color(kColorCMYK, 16.533, 74.846, 100, 4.909), 0.01},
      {{&cmyk, &rgb}, 1, inks, Color(kColorRGB, 213.101, 125.747, 79.669), 0.5},
  };
  for (const auto& [files, intent, from, to, tolerance] : kCases) {
    BVTrafoList list;
    const u32 intents[] = {intent, intent};
    ConcatProfileFiles(list, files.GetCount(), files.GetData(), intents);
    BVVector result = list.Apply(from);
    if (BVColors::IsCIEType(result.GetType())) result = ConvertColor(kColorLab, result);
    EXPECT_LT(MaxDistance(result, to), tolerance) << result.ToText().CStr();
  }
}

TEST(ProfileSpec, HoldsAProfileOrItsPath) {
  const BVPtr<BVICCProfile> profile = NewDisplay();
  BVProfileSpec inMemory(profile), copy = inMemory, empty;
  EXPECT_TRUE(copy.IsDefined());
  EXPECT_EQ(copy.GetProfile(), profile);
  EXPECT_FALSE(empty.IsDefined());
  EXPECT_TRUE(inMemory.IsSame(copy));
  BVProfileSpec file(BVFileSpec(TINTORA_SOURCE_DIR "/tests/data/icc/printer.icc"));
  EXPECT_EQ(file.GetProfile()->GetDeviceClass(), FourCC("prtr"));
  EXPECT_EQ(file.GetProfile(), file.GetProfile());
  EXPECT_ERROR(BVError::FileNotOpen, BVProfileSpec(BVFileSpec("none.icc")).GetProfile());
}

TEST(LutWriter, RefusesWhatNoProfileCanHold) {
  BVICCLutTag tag;
  for (const BVICCLutTag::Shape& shape :
       {BVICCLutTag::Shape{3, 3, 300, 2, 2}, BVICCLutTag::Shape{3, 3, 1, 2, 2},
        BVICCLutTag::Shape{8, 4, 17, 2, 2}, BVICCLutTag::Shape{3, 3, 17, 1, 2},
        BVICCLutTag::Shape{3, 3, 17, 2, 5000}, BVICCLutTag::Shape{0, 3, 17, 2, 2}}) {
    EXPECT_ERROR(BVError::OutOfRange, SetLutShape(tag, shape));
  }
  SetLutShape(tag, {3, 4, 2, 2, 2});
  InitLut(tag, kColorRGB, kColorCMYK);
  EXPECT_EQ(ReadLutNode(tag, 7), Color(kColorCMYK, 1, 1, 1, 0));
  EXPECT_ERROR(BVError::IndexError, ReadLutNode(tag, 8));
  EXPECT_ERROR(BVError::DimMismatch, WriteLutNode(tag, 0, BVVector(3)));
  EXPECT_ERROR(BVError::IndexError, WriteLutInputEntry(tag, 2, BVVector(3)));
}

}  // namespace
