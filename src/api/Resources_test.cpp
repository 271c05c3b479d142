/*
 * Checks what BVEnumInfo tells a host about installed profiles, and how the inks of a profile are
 * read and set as text. The first test writes profiles into a folder of its own and points the XDG
 * variables there, so that those of the machine stay out. The second works on a profile in memory,
 * first with a colorant table, then without tags, then as a device link.
 */
#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/tag/ICCColorTags.h"
#include "TintoraProfiler.h"

namespace {

using Resources = TestFolder;

TEST_F(Resources, InstalledProfiles) {
  // Profiles are put only under "user/icc"; the shared folder gets no "icc" of its own.
  const TestVariable data("XDG_DATA_HOME", folder + "user"), shared("XDG_DATA_DIRS", folder);
  std::filesystem::create_directories(folder + "user/icc");
  // The three differ in colour space and description, and share the default class and PCS.
  for (const u32 space : {FourCC("CMYK"), FourCC("RGB "), FourCC("GRAY")}) {
    BVICCProfile profile;
    profile.GetHeader().colorSpace = space;
    profile.SetDescription("Description of " + BVString().FromSignature(space));
    profile.WriteFile(
        BVFileSpec((folder + "user/icc/").c_str() + BVString().FromSignature(space) + ".icc"));
  }
  struct Host {
    std::string names;
    i32 calls = 0, stopAt = 0;
  };
  const auto list = [](const char* first, const char* second, void* user) -> int32_t {
    Host& host = *static_cast<Host*>(user);
    host.names += first + std::string("\n") + second;
    // The count is at least 1 here, so a stopAt of 0 lets the list run to its end.
    return ++host.calls == host.stopAt ? 5 : 0;
  };
  Host host;
  EXPECT_EQ(BVEnumInfo("ICCProfiles", "DCS=CMYK; PCS = \"XYZ \"\n", list, &host), 0);
  // Values that contain blanks are quoted in the description, the others are not.
  EXPECT_EQ(host.names, folder + "user/icc/CMYK.icc\n" +
                            "Description = \"Description of CMYK\"\r\nProfileClass = mntr\r\n"
                            "DCS = CMYK\r\nPCS = \"XYZ \"\r\n");
  host = {};
  EXPECT_EQ(BVEnumInfo("ICCProfiles", "ProfileClass=mntr;DCS=GRAY", list, &host), 0);
  EXPECT_EQ(host.calls, 1);
  // Three profiles fit, but the second call answers 5, which ends the list and comes back as the
  // result.
  host = {"", 0, 2};
  EXPECT_EQ(BVEnumInfo("ICCProfiles", nullptr, list, &host), 5);
  EXPECT_EQ(host.calls, 2);
  host = {};
  EXPECT_EQ(BVEnumInfo("ICCProfiles", "Class=prtr", list, &host), 3);
  EXPECT_EQ(BVEnumInfo("Profiles", nullptr, list, &host), 3);
  EXPECT_EQ(BVEnumInfo("ICCProfiles", nullptr, nullptr, &host), 3);
  // A wrong filter, an unknown kind and a missing function all fail before the host is called.
  EXPECT_EQ(host.calls, 0);
  // The manager outlives this test and must not go on with the list it read from the test's
  // folder.
  BVProfileListMgr::GetInstance().SetNeedsUpdate();
}

TEST(ProfileOptions, ChannelsOfProfiles) {
  BVICCProfile profile;
  profile.GetHeader().colorSpace = FourCC("5CLR");
  profile.GetHeader().pcs = FourCC("Lab ");
  const auto table = BVNew<BVColorantTableTag>(FourCC("clrt"));
  table->SetCount(5);
  profile.AddTag(table);
  // The profile lives on the stack, so this handle must not be given to BVFreeICCProfileRef.
  const auto handle = reinterpret_cast<BVICCProfileRef>(&profile);
  // Gives the text, or the error code as text. "unchanged" shows that the buffer was not written
  // to.
  const auto get = [&](const char* name, i32 size = 100) -> std::string {
    char text[100] = "unchanged";
    const i32 code = BVGetProfileOption(handle, name, text, size);
    return code == 0 ? text : std::to_string(code);
  };
  EXPECT_EQ(BVSetProfileOption(handle, "ChannelInfo4", "Orange;Lab;65 50 70"), 0);
  EXPECT_EQ(BVSetProfileOption(handle, "ChannelInfo0", "Cyan"), 0);
  // The table has channels 0 to 4. Setting channel 5 reports success, but reading it below gives
  // an error.
  EXPECT_EQ(BVSetProfileOption(handle, "ChannelInfo5", "Gold,Lab,1 2 3"), 0);
  EXPECT_EQ(BVSetProfileOption(handle, "ChannelInfo4", "Bad,Lab,1 2"), 6);
  // Still Orange: the wrong colour before it has not changed the name.
  EXPECT_EQ(get("ChannelInfo4"), "Orange,Lab,65.00 50.00 70.00");
  EXPECT_EQ(get("DstChannelInfo4"), get("ChannelInfo4"));
  EXPECT_EQ(get("ChannelInfo4", 28), "6");
  EXPECT_EQ(get("ChannelInfo").substr(0, 9), "Cyan,Lab,");
  EXPECT_EQ(get("ChannelInfo5"), "3");
  EXPECT_EQ(get("channelInfo4"), "3");
  EXPECT_EQ(get(""), "unchanged");
  EXPECT_EQ(BVSetProfileOption(nullptr, "ChannelInfo0", "Cyan"), 3);
  EXPECT_EQ(BVSetProfileOption(handle, "Channel", "Cyan"), 3);

  profile.RemoveAllTags();
  // Without tags the name is made from the number, and the colour is the full ink alone, in the
  // fifth place for channel 4.
  EXPECT_EQ(get("ChannelInfo4"), "MCH_4,5CLR,0.0 0.0 0.0 0.0 100.0");
  EXPECT_EQ(get("DstChannelInfo4"), "3");
  profile.GetHeader().deviceClass = FourCC("link");
  profile.GetHeader().pcs = FourCC("CMYK");
  // In a device link the output side has inks as well; channel 2 of CMYK is yellow.
  EXPECT_EQ(get("DstChannelInfo2"), "Yellow,CMYK,0.0 0.0 100.0 0.0");
}

}  // namespace
