/*
 * Checks how the profiles behind a device link are found, by sequence, by settings or by
 * extracting them, and where files of profiles end up. The fixture points the user's data folder
 * to a temporary one and has the global list of profiles read again, so that a test sees only what
 * it installs. Most tests fill `link` with tags and compare the short text from Get, which begins
 * with "found" if a file was reached.
 */
#include "icc/profile/ProfileSettings.h"

#include "base/core/Error_test.h"
#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "base/settings/DataBase.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/tag/ICCDataTags.h"

namespace {

// With a user of its own, whose profiles the list of the process shows.
class DeviceLinks : public TestFolder {
 protected:
  DeviceLinks()
      : data_("XDG_DATA_HOME", folder + "user"), shared_("XDG_DATA_DIRS", folder + "all") {
    std::filesystem::create_directories(folder + "user/icc");
    // The list outlives a single test and may still show the profiles of an earlier folder.
    BVProfileListMgr::GetInstance().SetNeedsUpdate();
    link.GetHeader().deviceClass = FourCC("link");
    link.GetHeader().colorSpace = FourCC("CMYK");
    link.GetHeader().pcs = FourCC("RGB ");
  }
  // Marks the list only, as the variables still point to the temporary folder while this runs.
  ~DeviceLinks() override { BVProfileListMgr::GetInstance().SetNeedsUpdate(); }

  // The description is the name by which a sequence finds the profile, and the colour space
  // decides whether it suits that end of the link.
  BVString Install(const char* name, const char* description, u32 colorSpace) {
    BVICCProfile profile;
    profile.GetHeader().colorSpace = colorSpace;
    profile.SetDescription(description);
    const BVFileSpec file((folder + "user/icc/" + name).c_str());
    profile.WriteFile(file);
    return file.GetPath();
  }
  void SetSources(const char* source, const char* destination) {
    BVDataBase settings;
    settings.SetString("SrcProfile", source);
    settings.SetString("DstProfile", destination);
    SetProfileSettings(link, settings, false);
  }
  // Puts a profile of that description into the link, as its source.
  void Embed(const char* description, u16 year = 2020) {
    BVICCProfile profile;
    // Another year gives other bytes under the same description, which is what a clash of names
    // takes.
    for (u16& field : profile.GetHeader().date) field = year;
    profile.SetDescription(description);
    const std::string path = folder + "embedded";
    profile.WriteFile(BVFileSpec(path.c_str()));
    link.SetDataTagFromFile(FourCC("PSRC"), BVFileSpec(path.c_str()));
  }
  std::string Get(bool destination, bool extract = false) {
    bool found = false;
    std::string path = GetDeviceLinkProfile(link, destination, extract, &found).CStr();
    // Cuts off the temporary folder, which differs from run to run.
    if (path.compare(0, folder.size(), folder) == 0) path = path.substr(folder.size());
    return (found ? "found " : "") + path;
  }
  i64 CountInstalled() const {
    return std::distance(std::filesystem::directory_iterator(folder + "user/icc"), {});
  }

  BVICCProfile link;

 private:
  TestVariable data_, shared_;
};

TEST_F(DeviceLinks, SourcesBySequence) {
  Install("press.icc", "Press", FourCC("CMYK"));
  Install("screen.icc", "Screen", FourCC("CMYK"));
  // The path would lead to press.icc, so the empty results below show that it is not consulted.
  SetSources("/x/press.icc", "");  // the sequence counts alone
  const auto sequence = BVNew<BVICCSequenceIdentifierTag>();
  sequence->AddDescription("Press");
  // Neither first nor last, so it must not turn up as source or destination.
  sequence->AddDescription("none");
  sequence->AddDescription("Screen");
  link.AddTag(sequence);
  EXPECT_EQ(Get(false), "found user/icc/press.icc");
  EXPECT_EQ(Get(true), "") << "the screen is no RGB device";
  // The link holds this same object, so the change shows at once.
  sequence->Clear();
  sequence->AddDescription("Unknown");
  // A name that is not listed is passed on, but without "found".
  EXPECT_EQ(Get(false), "Unknown");
  sequence->Clear();
  EXPECT_EQ(Get(false), "");
  BVICCSequenceIdentifierTag::Record nameless;
  nameless.description = BVNew<BVICCMLUCTag>();
  nameless.description->SetData({0, 0, 0, 0, 0, 0, 0, 12});
  // A description that yields no text counts as an empty name and raises no error.
  sequence->SetRecords({nameless});
  EXPECT_EQ(Get(false), "");
}

TEST_F(DeviceLinks, SourcesBySettings) {
  Install("press.icc", "Press", FourCC("CMYK"));
  // Folder and case both differ from the installed file, and it is still found by its name.
  SetSources("/elsewhere/PRESS.ICC", "/elsewhere/gone.icc");
  EXPECT_EQ(Get(false), "found user/icc/press.icc");
  // Nothing of that name is listed, so the recorded path itself comes back.
  EXPECT_EQ(Get(true), "/elsewhere/gone.icc");
}

TEST_F(DeviceLinks, EmbeddedProfilesOverwriteNothing) {
  Embed("Press");
  EXPECT_EQ(Get(false), "");
  EXPECT_EQ(CountInstalled(), 0) << "nobody asked to extract it";
  EXPECT_EQ(Get(false, true), "found user/icc/Press.icc");
  // The same bytes are there already, so the same file is returned and no second one written.
  EXPECT_EQ(Get(false, true), "found user/icc/Press.icc");
  const std::string first = Text("user/icc/Press.icc");
  EXPECT_EQ(first, Text("embedded"));
  // Same name, other bytes: the first file must stay as it was and the new one gets a number.
  Embed("Press", 2021);
  EXPECT_EQ(Get(false, true), "found user/icc/Press 2.icc");
  EXPECT_EQ(Text("user/icc/Press.icc"), first);
  EXPECT_EQ(Text("user/icc/Press 2.icc"), Text("embedded"));
  EXPECT_EQ(CountInstalled(), 2);
}

// The description becomes the file name, so separators, dots and line breaks in it must not lead
// out of the user's folder.
TEST_F(DeviceLinks, EmbeddedProfilesDoNotChooseTheirPlace) {
  const std::string longName(4000, 'x');
  const struct {
    const char *description, *file;
  } cases[] = {{"../../evil", ".._.._evil.icc"},
               {"/etc/evil", "_etc_evil.icc"},
               {"..", "__.icc"},
               {"", "Profile.icc"},
               {"evil.sh", "evil.sh.icc"},
               {"a\\b\nc", "a_b_c.icc"},
               {"sRGB Profile", "Imported sRGB Profile.icc"},  // the default of later set-ups
               {longName.c_str(), nullptr}};
  for (const auto& c : cases) {
    Embed(c.description);
    // The long name is cut to 200 characters before the extension is added.
    const std::string expected = c.file ? c.file : longName.substr(0, 200) + ".icc";
    EXPECT_EQ(Get(false, true), "found user/icc/" + expected);
  }
  // One file for each case also means that no two of them met under one name.
  EXPECT_EQ(CountInstalled(), std::ssize(cases));
  // Only "user" and "embedded" may stand here; a third entry would have escaped from the profile
  // folder.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}

TEST_F(DeviceLinks, SettingsStayReadable) {
  BVDataBase settings;
  settings.SetString("ProfileType", "Printer");
  for (const bool pack : {false, true}) {
    SetProfileSettings(link, settings, pack);
    EXPECT_EQ(link.GetText(FourCC("Info")).Find("Printer") >= 0, !pack);
    // Starts with the wrong value, so the check below passes only if the call sets it.
    bool wasPacked = !pack;
    EXPECT_EQ(GetProfileSettings(link, &wasPacked)->GetString("ProfileType"), "Printer");
    EXPECT_EQ(wasPacked, pack);
  }
  // The entry before the damaged one survives.
  EXPECT_EQ(ParseProfileSettings("a = 1\nb = {{{")->GetInt("a"), 1);
}

TEST_F(DeviceLinks, PlacesForProfiles) {
  bool exists = true;
  const std::string user = folder + "user/icc/";
  // ".b" is not taken for the extension of a profile, so ".icc" is added and does not replace it.
  EXPECT_EQ(ResolveProfileFile("a.b", kNamedFolder, &exists).GetPath(), (user + "a.b.icc").c_str());
  EXPECT_FALSE(exists);
  const BVString here = (folder + "x.icc").c_str();
  EXPECT_EQ(ResolveProfileFile(here).GetPath(), here);
  // The same path as before, but now its folder gives way to the user's.
  EXPECT_EQ(ResolveProfileFile(here, kUserFolder).GetPath(), (user + "x.icc").c_str());
  // Nobody can write into a folder that does not exist, and a folder named outright is not
  // exchanged for another.
  EXPECT_ERROR(BVError::FileAccessErr, ResolveProfileFile("/none/x.icc"));
}

}  // namespace
