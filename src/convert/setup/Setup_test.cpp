/*
 * Checks how configurations are set up, completed, stored and imported. All tests but the first
 * run in the Setup fixture, which points the data and profile folders into a temporary folder and
 * loads the process-wide managers anew, so that results depend on the few profiles installed
 * there. Choose runs an automatic set-up into the preset "Mine", and Get reads what came of it. A
 * test that adds a profile file marks the profile list as outdated before it chooses that profile
 * by name.
 */
#include <cmath>
#include <filesystem>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorSet.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/setup/AutoSetup.h"
#include "convert/setup/ColorServer.h"
#include "convert/setup/Completion.h"
#include "convert/setup/Import.h"
#include "convert/setup/Passwords.h"
#include "convert/setup/ProfileChoice.h"
#include "convert/setup/QuickSetupSettings.h"
#include "convert/setup/Templates.h"
#include "device/model/Press_test.h"
#include "icc/profile/OutputConditions.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/tag/ICCColorTags.h"
#include "match/GradationsMgr.h"
#include "match/ICCTrafoMgr.h"
#include "match/TrivoCMM.h"
#include "profiler/calc/Profiler.h"
#include "spot/SpotColorRule.h"
#include "spot/SpotColorsMgr.h"

namespace {

const std::string kProfiles = "/usr/share/color/icc/ghostscript/";

// A machine of its own, with a server and a few profiles.
class Setup : public TestFolder {
 protected:
  // The base class is built first, so folder is already valid when the two variables take their
  // values from it.
  Setup() : data_("XDG_DATA_HOME", folder + "user"), shared_("XDG_DATA_DIRS", folder + "all") {
    const auto use = [this](u32 place, const char* name) {
      std::filesystem::create_directories(folder + name);
      BVFileSpec::SetSpecialFolderPath(place, (folder + name).c_str());
    };
    // All three places share one folder, which is why the import test can look for its profile in
    // colors/ whichever of them the import picks.
    for (const u32 place : {1, 2, 3}) use(place, "colors/");
    use(BVFileSpec::kDataFolder, "data/");
    use(BVFileSpec::kSharedFolder, "shared/");
    std::filesystem::create_directories(folder + "resources/Profiles");
    Install("default_cmyk.icc", "ISOcoated_v2_eci.icc");
    Install("srgb.icc", "sRGB Profile.icc");
    // The list keeps what it knows of the system while the system has nothing to show.
    std::filesystem::copy_file(kProfiles + "sgray.icc", folder + "colors/Gray.icc");
    // These managers are shared by the whole process. They are loaded here, after the folders are
    // in place, so that nothing from an earlier test decides the outcome.
    SetProfileFolders((folder + "resources").c_str());
    BVTrivoCMM::Get()->InitPresets(nullptr, "");
    BVGradationsMgr::Get()->Init(nullptr);
    GetOutputConditions().LoadStandardConditions();
  }
  ~Setup() override {
    // The managers outlive the test. Without this the next one could still be led to files of a
    // folder that belonged to this one.
    for (const u32 place : {1, 2, 3, 5, 10}) BVFileSpec::SetSpecialFolderPath(place, "");
    BVProfileListMgr::GetInstance().SetFolders({});
    BVProfileListMgr::GetInstance().SetNeedsUpdate();
  }

  // copy_file throws when the target exists, so a test can install each name only once.
  void Install(const std::string& source, const std::string& name) const {
    std::filesystem::copy_file(kProfiles + source, GetProfile(name));
  }
  std::string GetProfile(const std::string& name) const {
    return folder + "resources/Profiles/" + name;
  }

  // Sets up the configuration "Mine" from choices in the form "QS1Mode=1 ...".
  BVConfiguration& Choose(const char* choices) {
    // Choices are parted by bars, since profile names contain spaces:
    // "QS1Mode=1|QS1DstProfile=sRGB Profile.icc" gives two keys. Only the fields before and after
    // the first equals sign are used, so a value cannot contain one.
    BVDataBase store;
    for (const BVString& choice : BVString(choices).SplitAt('|')) {
      store.SetString(GetListField(choice, 0, '='), GetListField(choice, 1, '='));
    }
    BVQuickSetupSettings settings;
    settings.ReadFromDataBase(store);
    configuration.SelectPreset("Mine");
    configuration.SetString(key::Name, "Mine");
    configuration.RemoveCurrentEntry(-1);
    BVArray<BVString> messages;
    // The messages are not looked at. Errors leave Choose as exceptions, which is what
    // EXPECT_ERROR waits for around it.
    AutoSetup(settings, configuration, messages, nullptr);
    return configuration;
  }
  // The default "-" tells a missing key from one that is stored empty, so comparing with "-"
  // checks that a key is absent.
  std::string Get(const char* key) const { return configuration.GetString(key, "-").CStr(); }

  BVConfiguration configuration;

 private:
  const TestVariable data_, shared_;  // no profiles but those of the test
};

std::string Str(const BVString& text) {
  return text.CStr();
}

TEST(Configuration, KeysAndIntents) {
  using C = BVConfiguration;
  EXPECT_EQ(Str(key::Conversion[3]), "ConversionRGBVector");
  EXPECT_EQ(Str(key::TrivoCMM[4]), "TrivoCMMGrayImage");
  // Kinds run from 0 to 7, the odd ones being vector objects, so 8 is just past the end. It has to
  // give an empty key here and colour type 0 below.
  EXPECT_EQ(Str(key::Mode[8]), "");
  EXPECT_EQ(C::ObjectKindOf(kColorLab, 1), 7);
  EXPECT_EQ(C::ObjectKindOf(kColorXYZ, 1), 1);
  EXPECT_EQ(C::ColorTypeOfKind(5), kColorGray);
  EXPECT_EQ(C::ColorTypeOfKind(8), 0u);
  // An empty name counts as Perceptual, and a text that is a number is taken as the code itself,
  // even a negative one. Names are compared with their case, so the lower-case spelling below is
  // error 9, as is a minus without digits.
  const struct {
    const char* name;
    i32 code;
  } kCases[] = {
      {"", 0},    {"Perceptual", 0}, {"Minimal Compression", 28}, {"Dynamic Compression", 13},
      {"-7", -7}, {"15", 15},        {"RelativeColorimetric", 1}};
  for (const auto& c : kCases) EXPECT_EQ(C::IntentCodeFromName(c.name), c.code) << c.name;
  EXPECT_ERROR(9, C::IntentCodeFromName("relativecolorimetric"));
  EXPECT_ERROR(9, C::IntentCodeFromName("-"));
}

// An entry is one text of name, file and switch, parted by semicolons. SetGradation replaces the
// entry that has the name, while AddGradationUnique changes the name instead: a second Cyan
// becomes "Cyan (2)", a third "Cyan (3)".
TEST_F(Setup, GradationsKeepTheirOrderAndNames) {
  configuration.SelectPreset("Mine");
  configuration.SetGradation("Cyan", "Soft.icc", true);
  EXPECT_EQ(Get("Grad.0"), "Cyan;Soft.icc;1");
  configuration.SetGradation("Cyan", "Hard.icc", false);
  EXPECT_EQ(Get("Grad.0"), "Cyan;Hard.icc;0");
  configuration.AddGradationUnique("Cyan", "A", true);
  configuration.AddGradationUnique("Cyan", "", true);
  EXPECT_EQ(Get("Grad.1"), "Cyan (2);A;1");
  EXPECT_EQ(Get("Grad.2"), "Cyan (3);;1");
  configuration.RemoveKey("Grad.1");
  // Grad.0 and Grad.2 are still stored, but counting ends at the first number that is missing, so
  // a gap hides whatever follows it.
  EXPECT_EQ(configuration.GetGradationCount(), 1);
  // With a single semicolon the entry has no field for the switch. That is an error and not a
  // reason to add one.
  configuration.SetString(key::Gradation["0"], "Cyan;");
  EXPECT_ERROR(7, configuration.SetGradationActive(0, true));
}

TEST_F(Setup, RulesComeBackFromAConfiguration) {
  configuration.SelectPreset("Mine");
  BVSpotColorRulesLib rules, read;
  BVSpotColorRule rule;
  rule.SetName("PANTONE 485 C");
  rule.conversion = BVSpotColorRule::kRemoved;
  rules.AddItemCopy(rule);
  configuration.SetString(key::SpotColorsMgr, "old");
  configuration.SetSpotColorRules(&rules);
  // Storing rules takes the old key away, so that a later reading cannot find an outdated library
  // there.
  EXPECT_EQ(Get("SpotColorsMgr"), "-");
  // The stored value does not show the name in the clear, so only GetSpotColorRules can tell
  // whether the rule is still whole.
  EXPECT_EQ(Get("SpotColorRules").find("PANTONE"), std::string::npos);
  configuration.GetSpotColorRules(read);
  ASSERT_EQ(read.GetItemCount(), 1);
  EXPECT_TRUE(read.GetItem(0) == rule);

  BVDataBase store;
  BVDataBase* const library = store.GetSubDataBase("0/Lib", true);
  rules.WriteToDataBase(*library);
  // The rules under the new key are taken away first, so that the one rule read below can only
  // come from the old place.
  configuration.SetSpotColorRules(nullptr);
  configuration.SetString(key::SpotColorsMgr, store.ToText());  // where they stood once
  configuration.GetSpotColorRules(read);
  EXPECT_EQ(read.GetItemCount(), 1);
}

TEST_F(Setup, OldConfigurationsComeUpToDate) {
  // A null before means that the key is not set, and "-" after means that it has to be gone. The
  // rows form one configuration and depend on each other: Coated.icc moves from the CMYK images to
  // DocumentColorSpace and leaves a reference behind, Saturation moves to DocumentConversionMode,
  // and ModeCMYKImage then has the same intent as ICCBasedCMYKMode.
  const struct {
    const char *key, *before, *after;
  } kCases[] = {
      {"SrcProfileCMYKImage", "Coated.icc", "$DOCUMENTCOLORSPACE"},
      {"DocumentColorSpace", nullptr, "Coated.icc"},
      {"ModeCMYKImage", "Saturation", "Relative Colorimetric"},
      {"ICCBasedCMYKMode", "Relative Colorimetric", "Relative Colorimetric"},
      {"DocumentConversionMode", nullptr, "Saturation"},
      {"ConversionGrayImage", "5", "2"},
      {"TrivoCMMGrayVector", nullptr, "1"},
      {"ConversionCMYKVector", "3", "-"},  // as for images, which have none
      {"ConversionRGBImage", "1", "1"},
      {"ConversionRGBVector", nullptr, "1"},
      {"SrcProfileLabImage", nullptr, "Default Lab Profile"},
      {"Version", "1", "2"},
  };
  configuration.SelectPreset("Mine");
  for (const auto& c : kCases) {
    if (c.before) configuration.SetString(c.key, c.before);
  }
  // This is one step alone, which ends at version 2. CompleteConfiguration further down takes the
  // same configuration on to version 5.
  configuration.UpgradeToVersion2();
  for (const auto& c : kCases) EXPECT_EQ(Get(c.key), c.after) << c.key;

  configuration.SetString(key::Mode[kRGBImage], "Dynamic Compression");
  configuration.SetString(key::Mode[kGrayImage], "Dynamic Compression");
  configuration.CompleteConfiguration();
  EXPECT_EQ(Get("Version"), "5");
  EXPECT_EQ(Get("ModeRGBImage"), "Perceptual");
  EXPECT_EQ(Get("ModeGrayImage"), "Dynamic Compression");  // with a link of its own
  // No gradation was set by hand, so all five come from completion, with the one for all spot
  // colours last, at index 4.
  EXPECT_EQ(configuration.GetGradationCount(), 5);
  EXPECT_EQ(Str(configuration.GetGradationName(4)), "$AllSpotColors");
  // Completing a configuration that is already complete must not change anything, so its data are
  // compared before and after a second run.
  BVDataBase once, twice;
  configuration.GetCurrentData(once);
  configuration.CompleteConfiguration();
  configuration.GetCurrentData(twice);
  EXPECT_TRUE(once.IsEqual(twice));

  // A configuration of another type gets one more entry beside its type, and none of the many
  // defaults of a conversion.
  configuration.SelectPreset("Report");
  configuration.SetString(key::ConfigurationType, "1");
  configuration.CompleteConfiguration();
  EXPECT_EQ(configuration.GetCurrentEntryCount(), 2);
}

TEST_F(Setup, TemplatesHaveTheirKeysInOrder) {
  const struct {
    BVConfigurationTemplate number;
    const char* name;
    i32 keys;
  } kCases[] = {
      {kTemplateGradations, "Gradations", 2},
      {kTemplateNormalizeOutput, "NormalizeOutput", 54},
      {kTemplateNormalizeOutputTrivoLink, "NormalizeOutput_TrivoLink", 55},
      {kTemplateNormalizeCMYK, "Normalize_CMYK", 55},
      {kTemplateNormalizeGRAY, "Normalize_GRAY", 57},
      {kTemplateNormalizeRGB, "Normalize_RGB", 57},
      {kTemplateOutput, "Output", 46},
      {kTemplateOutputTrivoLink, "Output_TrivoLink", 47},
      {kTemplateProof, "Proof", 55},
      {kTemplateSaveInk, "SaveInk", 54},
      {kTemplateTACReduction, "TACReduction", 54},
      {kTemplateWorkingSpace, "WorkingSpace", 55},
  };
  for (const auto& c : kCases) {
    configuration.SelectPreset(c.name);
    SetTemplate(c.number, configuration);
    EXPECT_EQ(configuration.GetCurrentEntryCount(), c.keys) << c.name;
    // The count alone would not notice a misspelt key, so each one is also held against the known
    // keys.
    for (i32 i = 0; i < c.keys; ++i) {
      EXPECT_TRUE(IsConfigurationKey(configuration.GetCurrentDataBase()->GetKeyAt(i))) << c.name;
    }
    EXPECT_EQ(Get("Name"), c.name);
  }
  // Every template was written to a preset of its own name, so selecting the name brings it back
  // for a closer look at some values.
  configuration.SelectPreset("Normalize_CMYK");
  EXPECT_EQ(Get("Grad.2"), "Yellow;;0");
  EXPECT_EQ(Get("SrcProfileGrayImage"), "$DOCUMENTCOLORSPACE");
  EXPECT_EQ(Get("DstProfile"), "$DocumentColorSpace");
  EXPECT_EQ(Get("ModeLabImage"), "-");
  configuration.SelectPreset("Normalize_RGB");
  EXPECT_EQ(Get("TrivoCMMCMYKImage"), "0");
  EXPECT_EQ(Get("TrivoCMMRGBImage"), "1");
  // The value is kGrayAsBlackInk: gray goes the way of CMYK even for an RGB document. In the
  // Output template Lab has the value 2, kObjectsStraight, and passes by the document's colour
  // space, without a source profile.
  EXPECT_EQ(Get("ConversionGrayImage"), "3");
  configuration.SelectPreset("Output");
  EXPECT_EQ(Get("SrcProfileLabImage"), "-");
  EXPECT_EQ(Get("ConversionLabVector"), "2");
  EXPECT_EQ(Get("ModeLabVector"), "Default Compression");
}

TEST_F(Setup, AProofGetsAMediaWedge) {
  Choose(
      "QuickSetupType=9|QS9DocumentColorSpaceProfile=ISOcoated_v2_eci.icc|"
      "QS9DstProfile=ISOcoated_v2_eci.icc|QS9MediaWedge=/strips/wedge.pdf");
  // The value of MediaWedges is itself the text of a database. It has to be parsed before the
  // fields of its first record, 0, can be read.
  BVDataBase wedges;
  wedges.Parse(Get("MediaWedges").c_str());
  EXPECT_EQ(wedges.GetString("0/Spec"), "/strips/wedge.pdf");
  EXPECT_TRUE(wedges.GetBool("0/Active"));
  EXPECT_TRUE(wedges.GetBool("0/Convert"));
}

TEST_F(Setup, ADocumentIsNormalized) {
  Choose("QuickSetupType=0|QS0DocumentColorSpaceProfile=sRGB Profile.icc|QS0PreferOI=0");
  // For an RGB document the CMYK objects need a profile from elsewhere, which is the installed
  // CMYK one, while RGB objects only refer to the document's. The destination is the document's
  // own profile, since normalizing stays in its colour space.
  EXPECT_EQ(Get("SrcProfileCMYKImage"), GetProfile("ISOcoated_v2_eci.icc"));
  EXPECT_EQ(Get("SrcProfileRGBImage"), "$DOCUMENTCOLORSPACE");
  EXPECT_EQ(Get("DocumentColorSpace"), GetProfile("sRGB Profile.icc"));
  EXPECT_EQ(Get("DstProfile"), GetProfile("sRGB Profile.icc"));
  EXPECT_EQ(Get("PDFXOutputIntent"), "2");
  EXPECT_EQ(Get("PDFXOutputIntentProfile"), GetProfile("sRGB Profile.icc"));
  EXPECT_EQ(Get("PDFXInfo"), "sRGB Profile.icc");
  EXPECT_EQ(Get("SpotColorsConversion"), "1");
  EXPECT_EQ(Get("Version"), "5");
  EXPECT_EQ(Get(".CreationType"), "Auto (0)");
  BVDataBase first;
  // This is a copy of the configuration as the set-up made it. It still has the name of the
  // template, where the configuration itself is called "Mine", and it leaves out the date.
  first.Parse(configuration.GetString(key::AutoSetupConfig));
  EXPECT_EQ(Str(first.GetString("Name")), "Normalize_RGB");
  EXPECT_FALSE(first.HasKey(".CreationDate"));
  BVDataBase choices;
  choices.Parse(configuration.GetString(key::AutoSetup));
  // As many as the table of choices has entries: the record is stored whole, with the defaults of
  // types that were not chosen. A new choice changes this number.
  EXPECT_EQ(choices.GetCount(), 44);
  EXPECT_ERROR(7, Choose("QuickSetupType=0|QS0DocumentColorSpaceProfile=Missing.icc"));
  Install("lab.icc", "Lab.icc");
  // Lab.icc has to be found for this check. A profile that is there but has an unfit colour space
  // is error 9, while one that is missing is error 7, as above.
  BVProfileListMgr::GetInstance().SetNeedsUpdate();
  EXPECT_ERROR(9, Choose("QuickSetupType=0|QS0DocumentColorSpaceProfile=Lab.icc"));
}

// Whatever else is installed under that name.
TEST_F(Setup, ProfilesAreTakenFromWhereTheyAre) {
  // Three files now share one name, and two of them hold a different profile. Given a full path,
  // both the set-up and the resolving of references must keep to that very file and not take the
  // first one of that name.
  const std::string own = folder + "sRGB Profile.icc", again = folder + "colors/sRGB Profile.icc";
  for (const std::string& file : {own, again}) {
    std::filesystem::copy_file(kProfiles + "a98.icc", file);
  }
  BVProfileListMgr::GetInstance().SetNeedsUpdate();
  for (const std::string& file : {own, again, GetProfile("sRGB Profile.icc")}) {
    Choose(("QuickSetupType=0|QS0PreferOI=0|QS0DocumentColorSpaceProfile=" + file).c_str());
    EXPECT_EQ(Get("DocumentColorSpace"), file);
    configuration.SetString(key::DstProfile, file.c_str());
    configuration.ResolveProfileReferences();
    EXPECT_EQ(Get("DstProfile"), file);
  }
  // These keys may also hold the name of a device colour space, which must not be taken for a
  // file. The name of a profile, in contrast, becomes an absolute path.
  for (const char* key : {"PageTransparencyCS", "TagProfileRGBVector"}) {
    configuration.SetString(key, "DeviceCMYK");
    configuration.ResolveProfileReferences();
    EXPECT_EQ(Get(key), "DeviceCMYK");
    configuration.SetString(key, "sRGB Profile.icc");
    configuration.ResolveProfileReferences();
    EXPECT_TRUE(BVFileSpec::IsAbsolutePath(Get(key).c_str())) << key;
  }
  // Once the file is gone, its path may no longer stay in the configuration. Which file of the
  // same name takes its place is left open here.
  std::filesystem::remove(own);
  configuration.SetString(key::DstProfile, own.c_str());
  configuration.ResolveProfileReferences();
  EXPECT_NE(Get("DstProfile"), own);
}

TEST_F(Setup, ADocumentGoesToAPress) {
  Choose(
      "QuickSetupType=2|QS2Mode=1|QS2DocumentColorSpaceProfile=sRGB Profile.icc"
      "|QS2DstProfile=ISOcoated_v2_eci.icc|QS2RenderingIntent=Saturation"
      "|QS2TrivoLinkMethod=TraditionalPrint");
  // The name of the preset is put together from both sides and the method: RGB, CMYK and
  // TraditionalPrint.
  EXPECT_EQ(Get("TrivoLinkPresetRGB"), "RGB-to-CMYK-TraditionalPrint");
  EXPECT_EQ(Get("DocumentConversionMode"), "Saturation");
  // QS2PreferOI was not among the choices, so this is its default, "true", written as a number.
  EXPECT_EQ(Get("PreferOISrc"), "1");
  EXPECT_EQ(Get("SpotColorsConversion"), "-");
  EXPECT_EQ(Get("PDFXOutputConditionIdentifier"), "FOGRA39");

  // A preset in place of a method.
  Choose(
      "QuickSetupType=2|QS2Mode=1|QS2DocumentColorSpaceProfile=ISOcoated_v2_eci.icc"
      "|QS2DstProfile=ISOcoated_v2_eci.icc|QS2TrivoLinkMethod=Mine");
  // "Mine" is no method, so the method becomes Custom and the name is used as the preset for the
  // document's own colour space, CMYK. Other sources keep a standard preset.
  EXPECT_EQ(Get("TrivoLinkMethod"), "Custom");
  EXPECT_EQ(Get("TrivoLinkPresetCMYK"), "Mine");
  EXPECT_EQ(Get("TrivoLinkPresetRGB"), "RGB-to-CMYK-DigitalPrint");
  // Documents may bring an output intent of more inks.
  EXPECT_EQ(Get("TrivoLinkPresetMC"), "Multicolor-to-CMYK-DigitalPrinting");
  EXPECT_EQ(Get("SrcProfileGrayImage"), "$DOCUMENTCOLORSPACE");

  Choose(
      "QuickSetupType=3|QS3Mode=1|QS3DocumentColorSpaceProfile=ISOcoated_v2_eci.icc"
      "|QS3TrivoLinkMethod=SaveStrong|QS3CalcInkAmount=true");
  // Saving ink does not leave the document's colour space, so no destination has to be chosen for
  // this type.
  EXPECT_EQ(Get("DstProfile"), Get("DocumentColorSpace"));
  EXPECT_EQ(Get("TrivoLinkPresetCMYK"), "SaveStrong");
  EXPECT_EQ(Get("CalcInkAmount"), "1");
  const std::string saveInk =
      "QuickSetupType=3|QS3Mode=1|QS3DocumentColorSpaceProfile=ISOcoated_v2_eci.icc";
  Choose(saveInk.c_str());
  EXPECT_EQ(Get("TrivoLinkPresetCMYK"), "SaveNeutral");
  // A misspelt name is an error for this type, unlike for type 2 above, where an unknown method is
  // taken as the name of a preset.
  EXPECT_ERROR(7, Choose((saveInk + "|QS3TrivoLinkMethod=SaveStrng").c_str()));

  // An unknown mode or type raises no error but leaves the conversion unset; with type 8 the
  // configuration is still brought to version 5. Type 6 makes other types of configurations, and
  // the one here gets no version at all.
  Choose("QuickSetupType=2|QS2Mode=5");
  EXPECT_EQ(Get("DocumentConversion"), "-");
  Choose("QuickSetupType=8");
  EXPECT_EQ(Get("DocumentConversion"), "-");
  EXPECT_EQ(Get("Version"), "5");
  Choose("QuickSetupType=6|QS6ConfigurationType=6");
  EXPECT_EQ(Get("SeparateFiles"), "1");
  EXPECT_EQ(Get("Version"), "-");
}

// Gray is gray there, and no black ink of the usual press.
TEST_F(Setup, GrayDocumentsStayGray) {
  for (const char* choices :
       {"QuickSetupType=1|QS1Mode=1|QS1DocumentColorSpaceProfile=Gray.icc|QS1DstProfile=Gray.icc|"
        "QS1TrivoLinkMethod=TraditionalPrint",
        "QuickSetupType=9|QS9DocumentColorSpaceProfile=Gray.icc|QS9DstProfile=Gray.icc"}) {
    Choose(choices);
    // The value is kObjectsStraight. With 3, kGrayAsBlackInk, gray would be treated as the black
    // of a CMYK profile although the destination is gray itself.
    EXPECT_EQ(Get("ConversionGrayImage"), "2") << choices;
    EXPECT_EQ(Get("ConversionGrayVector"), "2") << choices;
  }
}

// Black text stays black on a screen. On the way to a press gray is its black ink.
TEST_F(Setup, GrayIsTheScreensOwnWhereNothingIsPrinted) {
  // Mode 1 is kObjectsToDocument and 3 is kGrayAsBlackInk. The last two cases differ in nothing
  // but the destination, so it is the press that turns gray into black ink there.
  const struct {
    const char *choices, *mode, *profile;
  } cases[] = {
      {"QuickSetupType=0|QS0DocumentColorSpaceProfile=sRGB Profile.icc", "1",
       "$DOCUMENTCOLORSPACE"},
      {"QuickSetupType=1|QS1Mode=1|QS1DocumentColorSpaceProfile=sRGB Profile.icc|"
       "QS1DstProfile=sRGB Profile.icc|QS1TrivoLinkMethod=TraditionalPrint",
       "1", "$DOCUMENTCOLORSPACE"},
      {"QuickSetupType=1|QS1Mode=1|QS1DocumentColorSpaceProfile=sRGB Profile.icc|"
       "QS1DstProfile=ISOcoated_v2_eci.icc|QS1TrivoLinkMethod=TraditionalPrint",
       "3", "ISOcoated_v2_eci.icc"},
  };
  for (const auto& c : cases) {
    Choose(c.choices);
    // A leading dollar sign marks a reference, which is stored as it stands. Other names are
    // expected as full paths in the folder of profiles.
    const bool isKey = *c.profile == '$';
    for (const char* kind : {"GrayImage", "GrayVector"}) {
      EXPECT_EQ(Get((std::string("Conversion") + kind).c_str()), c.mode) << c.choices;
      EXPECT_EQ(Get((std::string("SrcProfile") + kind).c_str()),
                isKey ? c.profile : GetProfile(c.profile))
          << c.choices;
    }
  }
}

// Whatever language they are named in.
TEST_F(Setup, CMYKIsTheInksOfThePress) {
  // Black stands first in all three, so the inks have to be found by name and not by position.
  // "Grau" is German for gray and does not count as black, which leaves the last press without a
  // full set of CMYK.
  const struct {
    const char* names[5];
    bool hasCMYK;
  } presses[] = {{{"Black", "Cyan", "Magenta", "Yellow", "Orange"}, true},
                 {{"SCHWARZ", "Cyan", "Magenta", "Gelb", "Orange"}, true},
                 {{"Grau", "Cyan", "Magenta", "Gelb", "Orange"}, false}};
  for (const auto& press : presses) {
    // The header and the names of the inks are enough for this choice, so the profile gets no
    // transforms.
    const BVPtr<BVColorantTableTag> inks = BVNew<BVColorantTableTag>(FourCC("clrt"));
    inks->SetCount(5);
    for (i32 i = 0; i < 5; ++i) inks->SetName(i, press.names[i]);
    BVICCProfile profile;
    profile.GetHeader().deviceClass = FourCC("prtr");
    profile.GetHeader().colorSpace = FourCC("5CLR");
    profile.GetHeader().pcs = kColorLab;
    profile.AddTag(inks);
    const std::string name = press.names[0] + std::string(".icc");
    profile.WriteFile(BVFileSpec(GetProfile(name).c_str()));
    BVProfileListMgr::GetInstance().SetNeedsUpdate();
    Choose(("QuickSetupType=0|QS0DocumentColorSpaceProfile=" + name).c_str());
    // CMYK objects may refer to the document's profile only if all four inks are found among its
    // five. Otherwise they need another profile.
    EXPECT_EQ(Get("SrcProfileCMYKImage") == "$DOCUMENTCOLORSPACE", press.hasCMYK) << name;
  }
}

TEST_F(Setup, AWorkingSpaceFollowsAPress) {
  Choose("QuickSetupType=7|QS7DstProfile=ISOcoated_v2_eci.icc");
  const BVFileSpec space(configuration.GetString(key::DocumentColorSpace));
  EXPECT_EQ(Str(space.GetName()), "WorkingSpace_ISOcoated_v2_eci.icc");
  EXPECT_EQ(Get("SrcProfileCMYKImage"), "$DOCUMENTCOLORSPACE");
  EXPECT_EQ(Get("DocumentConversionTrivoLink"), "2");
  BVICCProfile profile;
  profile.ReadFile(space);
  EXPECT_EQ(profile.GetColorSpace(), kColorCMYK);
  // Equal parts of the balance make a gray.
  const BVVector gray = profile.GetForwardTrafo(1)->Apply(BVVector(4, kColorCMYK, 50, 40, 40, 0));
  const BVVector lab = ConvertColor(kColorLab, gray);
  // The distance of a and b from zero is the chroma of a Lab colour, which is 0 for an exact gray.
  EXPECT_LT(std::hypot(lab[1], lab[2]), 3);
}

// Its ink stands for no red, green or blue: as a mean of the three, green would print half black.
TEST_F(Setup, AWorkingSpaceForOneInkHasTheColorsOfScreens) {
  Choose("QuickSetupType=7|QS7DstProfile=Gray.icc");
  const BVFileSpec space(configuration.GetString(key::DocumentColorSpace));
  BVICCProfile profile;
  profile.ReadFile(space);
  ASSERT_EQ(profile.GetColorSpace(), kColorRGB);
  const BVVector green = profile.GetForwardTrafo(1)->Apply(BVVector(3, kColorRGB, 0, 255, 0));
  EXPECT_NEAR(ConvertColor(kColorLab, green)[0], 87.8, 1);  // as sRGB has it

  // The second set-up for the same press has to find the working space that the first one wrote.
  // An unchanged time shows that the file was not written again.
  const auto written = std::filesystem::last_write_time(space.GetPath().CStr());
  Choose("QuickSetupType=7|QS7DstProfile=Gray.icc");
  EXPECT_EQ(std::filesystem::last_write_time(space.GetPath().CStr()), written);
}

// Colours of documents are those of usual inks, wherever the press has them. Each press has a test
// of its own, as profiles take their time.
class SetupForPress : public Setup, public testing::WithParamInterface<size_t> {};

TEST_P(SetupForPress, AWorkingSpaceKnowsItsInks) {
  // Each list gives the ink behind every channel of the profile: {3, 0, 1, 2} has black in channel
  // 0, then cyan, magenta and yellow. The first press has no black and leads to an RGB space. The
  // last has orange in place of black, yet its space is CMYK and has to make a dark black from the
  // inks there are.
  const struct {
    BVArray<i32> inks;  // of the test press: cyan, magenta, yellow, black, orange
    BVVector color;     // of the working space
    bool isBlack;       // or red
  } presses[] = {{{2, 1, 0}, BVVector(3, kColorRGB, 255, 0, 0), false},
                 {{3, 0, 1, 2}, BVVector(4, kColorCMYK, 0, 0, 0, 100), true},
                 {{3, 0, 1, 2, 4}, BVVector(4, kColorCMYK, 0, 100, 100, 0), false},
                 {{0, 1, 2, 4}, BVVector(4, kColorCMYK, 0, 0, 0, 100), true}};
  TestPress all(5);
  const auto& test = presses[GetParam()];
  const i32 count = test.inks.GetCount();
  const BVMatrix device = MakeGridPatches(BVColors::GetNCLRColorType(count), 3);
  BVMatrix colors(3, device.GetCols(), kColorLab);
  for (i32 i = 0; i < device.GetCols(); ++i) {
    BVVector inks(5, all.GetSrcType());
    // Patches are in the channel order of the profile and the model expects its own, so for {3, 0,
    // 1, 2} channel 0 of a patch goes to ink 3.
    for (i32 ink = 0; ink < count; ++ink) inks[test.inks[ink]] = device.Get(ink, i);
    colors.SetColumn(i, all.Apply(inks));
  }
  const std::string name = "Press" + std::to_string(GetParam()) + ".icc";
  // The calculated colours serve as if they had been measured. Options and data have to be set
  // before CalcProfile, and the file is written after it.
  BVTNRProfiler profiler;
  profiler.SetOption("ProfileSize", "-3");
  profiler.SetData(device, colors);
  profiler.CalcProfile(nullptr);
  profiler.SaveProfile(BVFileSpec(GetProfile(name).c_str()));
  BVProfileListMgr::GetInstance().SetNeedsUpdate();

  Choose(("QuickSetupType=7|QS7DstProfile=" + name).c_str());
  BVICCProfile space;
  space.ReadFile(BVFileSpec(configuration.GetString(key::DocumentColorSpace)));
  // The colour asked for below has this type, so a space of another kind ends the test here.
  ASSERT_EQ(space.GetColorSpace(), test.color.GetType()) << name;
  const BVVector lab = ConvertColor(kColorLab, space.GetForwardTrafo(1)->Apply(test.color));
  // Full black has to be dark, and half of it has to stay neutral, also where the press mixes it
  // from coloured inks. Red is checked by its direction alone, with both a and b clearly positive.
  if (test.isBlack) {
    EXPECT_LT(lab[0], 30) << name;
    const BVVector gray = ConvertColor(
        kColorLab, space.GetForwardTrafo(1)->Apply(BVVector(4, kColorCMYK, 0, 0, 0, 50)));
    EXPECT_LT(std::hypot(gray[1], gray[2]), 3) << name;
  } else {
    EXPECT_GT(lab[1], 30) << name;
    EXPECT_GT(lab[2], 20) << name;
  }
}
// The end of the range is the number of rows in presses. A new row is not tested until it is
// raised.
INSTANTIATE_TEST_SUITE_P(Presses, SetupForPress, testing::Range(size_t{0}, size_t{4}));

TEST_F(Setup, OutputIntentsFollowTheirMode) {
  configuration.SelectPreset("Mine");
  const auto update = [&](const char* mode, const char* destination) {
    configuration.SetString(key::PDFXOutputIntent, mode);
    configuration.SetString(key::DstProfile, destination);
    UpdatePDFXOutputIntent(configuration, GetOutputConditions(), true);
    return Get("PDFXInfo");
  };
  // Each call works on what the last one left. An unknown destination and mode -1 therefore keep
  // the earlier text, mode 5 marks the profile as the one behind a correction, and mode 1 empties
  // the entries.
  EXPECT_EQ(update("2", "/x/Own.icc"), "Own.icc");
  EXPECT_EQ(update("2", "$UNKNOWN"), "Own.icc");
  EXPECT_EQ(update("5", "/x/Press.icc"), "OPTIMIZED Press.icc");
  EXPECT_EQ(update("-1", "/x/Other.icc"), "OPTIMIZED Press.icc");
  EXPECT_EQ(update("1", "/x/Other.icc"), "");
  EXPECT_EQ(Get("PDFXOutputIntentProfile"), "");
}

TEST_F(Setup, TheServerLoadsWhatHostsStored) {
  Put("data/BVPresets.txt",
      R"(ConfigPresets =
{
  One =
  {
    Name = First
    ConversionRGBImage = 0
  }
  Two =
  {
    Name = Second
    ReadOnly = true
    Version = 2
  }
}
)");
  BVColorServer server;
  server.InitPresetStores();
  BVConfiguration& configurations = server.GetConfigurations();
  ASSERT_EQ(configurations.GetPresetCount(), 2);
  // The first configuration has no version and is completed while loading. The second is read-only
  // and keeps its version 2.
  EXPECT_EQ(Str(configurations.GetPresetString(0, "Version")), "5");
  EXPECT_EQ(Str(configurations.GetPresetKeyAt(0, 0)), "ApplyGradationsImages");
  EXPECT_EQ(Str(configurations.GetPresetString(1, "Version")), "2");
  EXPECT_EQ(Str(configurations.GetName()), "ConfigPresets2");
  const BVPresetCategory& sharpen = server.GetSharpenPresets();
  EXPECT_EQ(sharpen.GetPresetCount(), 5);
  EXPECT_EQ(
      sharpen.GetPresetString(sharpen.FindPreset("ModerateSharpenAll"), "SharpenActive").ToInt(),
      62);
  // Of the old list only one library is kept under the new key: "$Alternate" is passed over, and
  // "House" is the first real name after it.
  configurations.SetPresetString(0, "PreferedSpotColorsLibs", "$Alternate;House;Other");
  server.UpdateLegacySpotColorLibKeys();
  EXPECT_TRUE(server.SaveConfigurations());
  EXPECT_EQ(Str(configurations.GetPresetString(0, "PreferedSpotColorsLib")), "House");
  // The file was read under the old name, ConfigPresets, and is written under the new one.
  EXPECT_NE(TestFolder::Text("data/BVPresets.txt").find("ConfigPresets2"), std::string::npos);
}

TEST_F(Setup, PasswordsAreNotStoredInTheClear) {
  BVColorServer server;
  server.InitPresetStores();
  BVConfiguration& configurations = server.GetConfigurations();
  configurations.SelectPreset("Mine");
  // The semicolon and the quotes have a meaning in stored texts, so they show whether the password
  // comes through unharmed.
  configurations.SetString(key::PDFPasswords, "open sesame;\"two\"");
  // Completion leaves read-only configurations alone, but their passwords have to be protected all
  // the same.
  configurations.SetString(key::ReadOnly, "true");
  ASSERT_TRUE(server.SaveConfigurations());
  // The second time the passwords may already be protected. Were they enciphered again, the single
  // RevealPasswords below would give another protected text.
  ASSERT_TRUE(server.SaveConfigurations());
  EXPECT_EQ(TestFolder::Text("data/BVPresets.txt").find("sesame"), std::string::npos);

  BVColorServer next;
  next.InitPresetStores();
  // Loading leaves the passwords as they are stored, so whoever needs them has to call
  // RevealPasswords.
  const BVString stored = next.GetConfigurations().GetPresetString(0, "PDFPasswords");
  EXPECT_NE(Str(stored), "open sesame;\"two\"");
  EXPECT_EQ(Str(RevealPasswords(stored)), "open sesame;\"two\"");
  EXPECT_EQ(Str(RevealPasswords("plain")), "plain");  // as older files hold them
  EXPECT_EQ(Str(ProtectPasswords("")), "");
  // With another data folder the user no longer has the key that the text was enciphered with. The
  // result is then empty and not an error.
  const TestVariable elsewhere("XDG_DATA_HOME", folder + "another");
  EXPECT_EQ(Str(RevealPasswords(stored)), "");
  EXPECT_EQ(Str(RevealPasswords("$Protected:12345")), "");
}

TEST_F(Setup, ConfigurationsComeFromOtherMachines) {
  BVEventLog log;
  BVColorServer server;
  server.InitPresetStores();
  server.SetEventLog(&log);
  // Each configuration names a preset of another category: the method Custom leads Press to House
  // in ProfilingPresets, and SaveInk leads Ink to Less in InkSavePresets. Neither of them uses
  // SaveNeutral.
  const std::string file = Put("Set.ccf",
                               R"(CCFType = Configurations
CCFVersion = 5
Configs =
{
  Key =
  {
    Name = Press
    TrivoLinkMethod = Custom
    TrivoLinkPresetCMYK = House
  }
  Ink =
  {
    Name = Ink
    TrivoLinkMethod = SaveInk
    TrivoLinkPresetCMYK = Less
  }
}
ProfilingPresets =
{
  House =
  {
    Name = House
  }
}
InkSavePresets =
{
  Less =
  {
    Name = Less
    SrcType = CMYK
    DstType = CMYK
  }
  SaveNeutral =
  {
    Name = SaveNeutral
  }
}
)");
  ImportConfigurations(server, BVFileSpec(file.c_str()));
  // The same file again has to replace the two configurations by name and not add them a second
  // time.
  ImportConfigurations(server, BVFileSpec(file.c_str()));
  BVConfiguration& configurations = server.GetConfigurations();
  ASSERT_EQ(configurations.GetPresetCount(), 2);
  EXPECT_EQ(Str(configurations.GetPresetString(0, ".NeedsCheck")), "1");
  EXPECT_EQ(Str(configurations.GetPresetString(0, ".NEWIMPORT", "-")), "-");
  EXPECT_EQ(Str(configurations.GetPresetString(1, "TrivoLinkPresetCMYK")), "Less");
  // The first import reports two configurations and the preset that each needs, which makes four.
  // The second adds two for the overwritten configurations and none for the presets, which are
  // known by then.
  ASSERT_EQ(log.GetEvents().GetCount(), 6);
  EXPECT_EQ(log.GetEventType(0), BVEventLog::kConfigurationImportNew);
  EXPECT_EQ(Str(log.GetEventText(1)), "House");
  EXPECT_EQ(Str(log.GetEventText(3)), "Less");
  EXPECT_EQ(log.GetEventType(4), BVEventLog::kConfigurationImportOverwrite);
  const BVPresetCategory& presets = BVTrivoCMM::Get()->GetLinkPresets();
  const i32 house = presets.FindPresetByValue("Name", "House", false);
  EXPECT_EQ(Str(presets.GetPresetString(house, "Shared")), "1");

  const std::string readOnly = Put("Fixed.ccf",
                                   R"(CCFType = Configurations
Configs =
{
  Key =
  {
    Name = Fixed
    ReadOnly = 1
    DstProfile = C:/Other/ISOcoated_v2_eci.icc
  }
}
)");
  ImportConfigurations(server, BVFileSpec(readOnly.c_str()));
  // A read-only configuration is marked for a check as well, but the path of its profile stays,
  // although a profile of that name is installed here.
  ASSERT_EQ(configurations.GetPresetCount(), 3);
  EXPECT_EQ(Str(configurations.GetPresetString(2, ".NeedsCheck")), "1");
  EXPECT_EQ(Str(configurations.GetPresetString(2, "DstProfile")), "C:/Other/ISOcoated_v2_eci.icc");

  const std::string newer = Put("New.ccf", "CCFType = Configurations\nCCFVersion = 6\n");
  EXPECT_ERROR(63, ImportConfigurations(server, BVFileSpec(newer.c_str())));
  // This file has a version but no CCFType, so it fails for its format and not with error 63 for a
  // newer program.
  const std::string notes = Put("Notes.txt", "CCFVersion = 9");
  EXPECT_ERROR(BVError::FormatErr, ImportConfigurations(server, BVFileSpec(notes.c_str())));
  // Profiles come in through the same function: the file is copied to the colour folder, and the
  // log gets its name.
  ImportConfigurations(server, BVFileSpec((kProfiles + "a98.icc").c_str()));
  EXPECT_TRUE(Exists("colors/a98.icc"));
  EXPECT_EQ(Str(log.GetEvents().Last().text), "a98.icc");
}

TEST_F(Setup, ImportsRenewTransforms) {
  const BVPtr<BVGradation> gradation = BVNew<BVGradation>("tone");
  const auto setTone = [&gradation](double gamma) {
    const BVPtr<BVVectorLinearization> curve = BVNew<BVVectorLinearization>(1);
    curve->SetGamma(gamma);
    gradation->SetTrafo(curve);
  };
  // The request holds the gradation itself and stays the same throughout. When setTone changes the
  // curve inside it, a transform kept for this request would be out of date.
  BVTrafoRequest request;
  request.chain.srcType = kColorGray;
  request.gradations = {gradation};
  const auto convert = [&request] {
    return BVICCTrafoMgr::Get()->GetTrafo(request)->Apply(BVVector(1, kColorGray, 50))[0];
  };
  setTone(1);
  EXPECT_NEAR(convert(), 50, 0.5);
  setTone(2);
  BVColorServer server;
  // The imported configuration has nothing to do with the gradation. The import alone has to make
  // the manager build the transform again.
  ImportConfigurations(server, BVFileSpec(Put("Own.dlcfg", "Name = Own").c_str()));
  // With a gamma of 2, half becomes 0.5 squared, which is 0.25 or 25 of 100. An old transform
  // would still give 50.
  EXPECT_NEAR(convert(), 25, 0.5);
}

}  // namespace
