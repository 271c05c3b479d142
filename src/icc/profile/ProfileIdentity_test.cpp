#include "icc/profile/ProfileIdentity.h"

#include "base/core/Error_test.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/OutputConditions.h"
#include "icc/profile/ProfileInks.h"
#include "icc/tag/ICCColorTags.h"

namespace {

TEST(ProfileIdentity, NamesOfConditions) {
  const struct {
    const char *text, *name;
  } cases[] = {{"ICCHDAT  FOGRA39L\r\nBEGIN_DATA", "FOGRA39"},
               {"CGATS.17\n\n DESCRIPTOR \"CGATS TR 006\"", "CGATS TR 006"},
               {"FILEDESCRIPTOR \"FOGRA51\"\nDESCRIPTOR \"FOGRA52\"", "FOGRA51"},
               {"FILE_DESCRIPTOR \"FOGRA51\"", ""},
               {"DESCRIPTOR \"My press\"\nDESCRIPTOR \"FOGRA52\"", ""},
               {"BEGIN_DATA_FORMAT\nDESCRIPTOR \"FOGRA52\"", ""},
               {"DESCRIPTOR \"FOGRA\"", "FOGRA"},
               {"DESCRIPTOR \"FOGRA39LL\"", ""},
               {"DESCRIPTOR \"fogra39\"", ""},
               {"", ""}};
  for (const auto& c : cases) {
    BVICCProfile profile;
    profile.SetTextTag(FourCC("targ"), c.text);
    EXPECT_STREQ(GetCharacterizationName(profile).CStr(), c.name) << c.text;
  }
}

TEST(ProfileIdentity, HowMuchMustBeTheSame) {
  const auto make = [](const char* name, const char* measurements, const char* copyright) {
    BVICCProfile profile;
    profile.GetHeader().date[5] = static_cast<u16>(std::strlen(copyright));
    profile.SetDescription(name);
    profile.SetTextTag(FourCC("targ"), measurements);
    profile.SetCopyright(copyright);
    return profile;
  };
  GetOutputConditions().LoadStandardConditions();
  const BVICCProfile profile = make("Press", "ICCHDAT FOGRA39", "us");
  const struct {
    BVICCProfile other;
    bool header, contents, condition;
  } cases[] = {
      {make("Press", "ICCHDAT FOGRA39", "us"), true, true, true},
      {make("Press", "ICCHDAT FOGRA39L", "them"), false, false, true},
      {make("Press", "ICCHDAT FOGRA51", "us"), true, false, false},
      {make("Press 2", "ICCHDAT FOGRA39", "us"), true, false, true},
      {make("Press", "ours", "us"), true, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsSameProfile(&profile, &c.other, kSameHeader), c.header);
    EXPECT_EQ(IsSameProfile(&profile, &c.other, kSameContents), c.contents);
    EXPECT_EQ(IsSameProfile(&profile, &c.other, kSameCondition), c.condition);
  }
  EXPECT_ERROR(BVError::ArgErr, IsSameProfile(&profile, nullptr, kSameHeader));

  // Names of standard profiles say more than the data.
  const BVICCProfile eci = make("ISO Coated v2 (ECI)", "a", "x"),
                     other = make("Coated FOGRA39 (ISO 12647-2:2004)", "b", "y"),
                     uncoated = make("ISO Uncoated", "a", "x");
  EXPECT_TRUE(IsSameProfile(&eci, &other, kSameCondition));
  EXPECT_FALSE(IsSameProfile(&eci, &uncoated, kSameCondition));
}

TEST(OutputConditions, FirstOfSeveral) {
  BVOutputConditionList list;
  EXPECT_EQ(list.FindByProfile("ISOcoated_v2_eci.icc"), nullptr);
  list.LoadStandardConditions();
  const BVOutputCondition* const condition = list.FindByProfile("ISOcoated_v2_eci.icc");
  ASSERT_NE(condition, nullptr);
  EXPECT_EQ(condition->GetOutputConditionIdentifier(), "FOGRA39");
  EXPECT_EQ(condition->GetInfo(), "ISO Coated v2 (ECI) - FOGRA39");
  EXPECT_EQ(list.FindByProfile("isocoated_v2_eci.icc"), nullptr);
  EXPECT_EQ(list.FindByProfileDescription("PSR_LWC_PLUS_V2_PT.icc")->GetProfile(),
            "PSR_LWC_PLUS_V2_PT.icc");
  EXPECT_EQ(list.FindByProfile("PSR_SC_PLUS_V2_PT.icc")->GetOutputConditionIdentifier(),
            "ECI_PSR_SC_PLUS_V2");
  EXPECT_ERROR(BVError::ArgErr, BVOutputCondition().ReadFromDataBase(nullptr));
}

TEST(ProfileInks, TableBeforeColorSpace) {
  BVICCProfile profile;
  profile.GetHeader().colorSpace = FourCC("2CLR");
  profile.GetHeader().pcs = FourCC("Lab ");
  SetProfileInkName(profile, 0, "Nothing", false);
  EXPECT_EQ(GetProfileInkNames(profile, false).GetChannelCount(), 0);
  EXPECT_TRUE(GetProfileInkName(profile, 0, true).IsEmpty());
  const auto table = BVNew<BVColorantTableTag>(FourCC("clrt"));
  table->SetCount(2);
  profile.AddTag(table);
  SetProfileInkName(profile, 0, "Orange", false);
  SetProfileInkName(profile, 1, "Green", true);
  SetProfileInkName(profile, 2, "Gold", false);
  SetProfileInkColor(profile, 1, BVVector(3, FourCC("XYZ "), 96.42, 100, 82.49), false);
  EXPECT_EQ(BVString::Join(GetProfileInkNames(profile, false).GetChannelNames(), " "),
            "Orange Green");
  EXPECT_TRUE(GetProfileInkName(profile, 2, false).IsEmpty());
  EXPECT_NEAR(GetProfileInkColor(profile, 1, false).Get(0), 100, 0.01);
  EXPECT_EQ(GetProfileInkColor(profile, 2, false).GetDim(), 0);

  // Neither of them has a letter in the table.
  SetProfileInkName(profile, 0, "\u0391\u03c3\u03ae\u03bc\u03b9", false);
  SetProfileInkName(profile, 1, "\u03a7\u03c1\u03c5\u03c3\u03cc", false);
  EXPECT_EQ(table->GetName(0), table->GetName(1));
  EXPECT_EQ(BVString::Join(GetProfileInkNames(profile, false).GetChannelNames(), " "),
            "\u0391\u03c3\u03ae\u03bc\u03b9 \u03a7\u03c1\u03c5\u03c3\u03cc");
  // Another program has changed the table since.
  table->SetName(1, "What?");
  EXPECT_EQ(GetProfileInkName(profile, 1, false), "What?");
  SetProfileInkName(profile, 0, "Orange", false);

  // The names of well-known spaces are fixed.
  profile.GetHeader().colorSpace = FourCC("CMYK");
  EXPECT_EQ(GetProfileInkNames(profile, false, true).GetChannelName(3), "Black");

  // Links have a second table, for what comes out.
  profile.GetHeader().deviceClass = FourCC("link");
  profile.GetHeader().pcs = FourCC("CMYK");
  EXPECT_EQ(GetProfileInkName(profile, 0, false, 1), "Orange");
  EXPECT_EQ(GetProfileInkName(profile, 2, true, 1), "Yellow");
  EXPECT_EQ(GetProfileInkColor(profile, 2, true).Get(2), 100);
}

}  // namespace
