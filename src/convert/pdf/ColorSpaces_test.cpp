// Colour spaces that say one thing and hold another.
#include "convert/pdf/Conversion_test.h"
#include "icc/profile/ICCProfile_test.h"

namespace {

using ColorSpaces = PDFConversion;

std::string MakeProfileObject(u32 colorSpace, const char* entries) {
  BVICCProfile profile;
  profile.GetHeader().colorSpace = colorSpace;
  profile.GetHeader().deviceClass = FourCC("prtr");
  BVBuffer bytes;
  profile.Write(&bytes);
  return MakeStreamObject(entries,
                          {reinterpret_cast<const char*>(bytes.GetData()), bytes.GetSize()});
}

// The colours have as many channels as the space says, whatever the profile is for.
TEST_F(ColorSpaces, ProfilesForOtherChannelsCountForNothing) {
  const std::string image =
      "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace[/ICCBased 5 0 R]";
  const struct {
    u32 profile;
    const char *entries, *color, *samples;
    const char *newColor, *newSamples;
  } cases[] = {
      {kColorCMYK, "/N 3/Alternate/DeviceRGB", "1 0 0", "\xFF\x00\x00", "0 1 1 0 k",
       "\x00\xFF\xFF\x00"},
      {kColorRGB, "/N 4/Alternate/DeviceCMYK", "1 0 0 0.5", "\xFF\x00\x00\x80", "1 0 0 0.5 scn",
       "\xFF\x00\x00\x80"},
  };
  for (const auto& c : cases) {
    report_ = BVReport();
    const size_t channels = std::count(c.color, c.color + std::strlen(c.color), ' ') + 1;
    Convert("/CS cs " + std::string(c.color) + " scn 1 1 1 1 re f /Im Do",
            "/Resources<</ColorSpace<</CS[/ICCBased 5 0 R]>>/XObject<</Im 6 0 R>>>>",
            {MakeProfileObject(c.profile, c.entries),
             MakeStreamObject(image, std::string(c.samples, channels))});
    EXPECT_NE(GetContent().find(c.newColor), std::string::npos) << GetContent();
    EXPECT_EQ(GetFormContent(6), std::string(c.newSamples, 4));
    EXPECT_EQ(GetList("Warning"), "EmbeddedProfileCorrupt");
  }
}

}  // namespace
