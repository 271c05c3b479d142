/*
 * Checks which tag the measurements of a profile are read from, which colours are chosen and how
 * they are scaled, and how embedded documents are unpacked. Most profiles here are built in memory
 * with a header and one or two tags, as the functions need no more. The last test writes a real
 * profile to a temporary folder, since colours that were not measured are calculated from a file.
 */
#include "icc/profile/ProfileMeasurements.h"

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "base/settings/GlobalSettings.h"
#include "chart/model/ColorChart.h"
#include "color/space/ColorTypes.h"
#include "device/profile/DefaultProfiles.h"
#include "icc/profile/ICCProfile.h"
#include "pdf/filter/FilterChain.h"

namespace {

// Two patches, bare paper and full black, with both XYZ and Lab. Their values differ enough to
// show which row and column a check has reached.
constexpr char kData[] =
    "CGATS.17\nORIGINATOR \"lab 7\"\nNUMBER_OF_FIELDS 10\nBEGIN_DATA_FORMAT\n"
    "SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K XYZ_X XYZ_Y XYZ_Z LAB_L LAB_A\tLAB_B\nEND_DATA_FORMAT\n"
    "NUMBER_OF_SETS 2\nBEGIN_DATA\n1 0 0 0 0 96 100 82 100 0 0\n"
    "2 0 0 0 100 1 1 1 9 0 0\nEND_DATA\n";

// The colour space and the PCS in the header steer the choice of a matrix, so they have to agree
// with the colours in the texts.
BVICCProfile MakePrinter() {
  BVICCProfile profile;
  profile.GetHeader().deviceClass = FourCC("prtr");
  profile.GetHeader().colorSpace = FourCC("CMYK");
  profile.GetHeader().pcs = FourCC("Lab ");
  return profile;
}

TEST(ProfileMeasurements, DeviceAndMeasuredColors) {
  BVICCProfile profile = MakePrinter();
  EXPECT_TRUE(GetProfileMeasurementData(profile, kMeasurementsFromCxF).IsEmpty());
  profile.SetTextTag(FourCC("targ"), kData);
  BVChartInfo info;
  const BVMatrix device = GetProfileMeasurementData(profile, 0, &info);
  EXPECT_EQ(device.GetType(), u32{kColorCMYK});
  // Rows are channels and columns are patches: row 3 is black, column 1 the second patch.
  EXPECT_EQ(device.Get(3, 1), 100);
  EXPECT_EQ(info.GetInfo(BVChartInfo::kOriginator), "lab 7");
  const BVMatrix cie = GetProfileMeasurementData(profile, kMeasurementsCIE);
  EXPECT_EQ(cie.GetType(), u32{kColorLab});
  EXPECT_EQ(cie.Get(0, 1), 9);

  // Only the black of the second patch differs, 50 instead of 100, so this one number tells which
  // tag was read.
  const BVString other = BVString(kData).Replace("2 0 0 0 100", "2 0 0 0 50");
  profile.SetTextTag(FourCC("trg2"), other);
  EXPECT_EQ(GetProfileMeasurementData(profile, 0).Get(3, 1), 100);
  EXPECT_EQ(GetProfileMeasurementData(profile, kMeasurementsNewFirst).Get(3, 1), 50);
  // The good trg2 is still there, but flags of 0 do not ask for it, and an unusable targ ends the
  // search.
  profile.SetTextTag(FourCC("targ"), "no data");
  EXPECT_TRUE(GetProfileMeasurementData(profile, 0).IsEmpty());
}

// Percentages and fractions have to come out alike: 85 becomes 0.85, and .85 stays as it is.
TEST(ProfileMeasurements, SpectraAreFractions) {
  for (const char* values : {"10 85 20", ".10 .85 .20"}) {
    BVICCProfile profile = MakePrinter();
    profile.SetTextTag(FourCC("CIED"), BVString("CGATS.17\nBEGIN_DATA_FORMAT\nSPECTRAL_400 "
                                                "SPECTRAL_550 SPECTRAL_700\nEND_DATA_FORMAT\n"
                                                "BEGIN_DATA\n") +
                                           values + "\nEND_DATA\n");
    const BVMatrix data = GetProfileMeasurementData(profile, kMeasurementsCIE);
    ASSERT_FALSE(data.IsEmpty());
    EXPECT_NEAR(data.GetMaxAbs(), 0.85, 1e-9) << values;
  }
}

// Their spectra are no reflectances, and XYZ stands beside them.
TEST(ProfileMeasurements, DisplaysSendLight) {
  BVICCProfile profile;
  profile.GetHeader().colorSpace = FourCC("RGB ");
  profile.SetTextTag(FourCC("targ"),
                     "CTI3\nDEVICE_CLASS \"DISPLAY\"\nBEGIN_DATA_FORMAT\nRGB_R RGB_G RGB_B XYZ_X "
                     "XYZ_Y XYZ_Z SPEC_400 SPEC_550 SPEC_700\nEND_DATA_FORMAT\nBEGIN_DATA\n"
                     "100 100 100 95 100 108 1.1 8.5 2\nEND_DATA\n");
  const BVMatrix colors = GetProfileMeasurementData(profile, kMeasurementsCIE);
  // The row holds three spectral values too; getting XYZ shows that they were passed over.
  EXPECT_EQ(colors.GetType(), u32{kColorXYZ});
  EXPECT_EQ(colors.Get(1, 0), 100);
  // The text gives RGB from 0 to 100, the matrix from 0 to 255, so 100 becomes 255.
  EXPECT_EQ(GetProfileMeasurementData(profile, 0).Get(0, 0), 255);
}

TEST(ProfileMeasurements, PackedDocuments) {
  const BVString text = "<CxF>" + BVString(std::string(100000, ' ').c_str()) + "</CxF>";
  BVBuffer packed;
  // These four bytes hold no 'x', so the search for the start of the packed text passes over them.
  BVStream::WriteBytes(&packed, "\0\0\0\1", 4);
  const BVPtr<BVFilter> filter = NewPDFFilter("FlateEncode");
  filter->SetStream(&packed);
  BVStream::WriteBytes(filter.Get(), text.CStr(), static_cast<u64>(text.GetLength()));
  // Has to come before the buffer is used, or the end of the packed stream could still be held in
  // the filter.
  filter->Finish();
  filter->ReleaseStream();

  BVICCProfile profile = MakePrinter();
  const BVPtr<BVICCTag> tag = BVNew<BVICCTag>(FourCC("CxF "), FourCC("ZXML"));
  tag->SetData(packed.GetBytes());
  profile.AddTag(tag);
  EXPECT_EQ(GetEmbeddedCxF(profile), text);
  // The text has 5 + 100,000 + 6 = 100,011 characters, 11 more than this.
  BVGlobalSettings::SetInt("MaxCxFBytes", 100000);
  EXPECT_TRUE(GetEmbeddedCxF(profile).IsEmpty()) << "more than is allowed";
  // The setting is global; without the reset it would also limit what follows.
  BVGlobalSettings::Reset();
  tag->SetData(BVArray<u8>(20));
  EXPECT_TRUE(GetEmbeddedCxF(profile).IsEmpty()) << "nothing packed in it";
  // The profile holds this very tag, so changing it here changes what the profile returns.
  tag->SetTypeSignature(FourCC("utf8"));
  tag->SetTextData("<CxF/>");
  EXPECT_EQ(GetEmbeddedCxF(profile), "<CxF/>");
}

TEST(ProfileMeasurements, DocumentsServeWhereThereIsNoOtherData) {
  constexpr char kDocument[] =
      "<CxF><Resources><ObjectCollection><Object Id='a'><ColorValues><ColorCIELab><L>50</L><A>1</A>"
      "<B>2</B></ColorCIELab></ColorValues><DeviceColorValues><ColorCMYK><Cyan>10</Cyan><Magenta>20"
      "</Magenta><Yellow>30</Yellow><Black>40</Black></ColorCMYK></DeviceColorValues></Object>"
      "</ObjectCollection></Resources></CxF>";
  BVICCProfile profile = MakePrinter();
  const BVPtr<BVICCTag> tag = BVNew<BVICCTag>(FourCC("CxF "), FourCC("utf8"));
  tag->SetTextData(kDocument);
  profile.AddTag(tag);
  // Without kMeasurementsFromCxF the document is ignored, even though there is no other data.
  EXPECT_TRUE(GetProfileMeasurementData(profile, kMeasurementsCIE).IsEmpty());
  const u32 flags = kMeasurementsFromCxF;
  EXPECT_EQ(GetProfileMeasurementData(profile, flags | kMeasurementsCIE).Get(0, 0), 50);
  EXPECT_EQ(GetProfileMeasurementData(profile, flags).Get(3, 0), 40);
  profile.SetTextTag(FourCC("targ"), kData);
  // Now targ comes first: its paper has an L of 100, where the document has 50.
  EXPECT_EQ(GetProfileMeasurementData(profile, flags | kMeasurementsCIE).Get(0, 0), 100);
}

using MeasurementFiles = TestFolder;

TEST_F(MeasurementFiles, ColorsThatWereNotMeasured) {
  const BVFileSpec srgb((folder + "srgb.icc").c_str());
  GetDefaultProfile("sRGB")->WriteFile(srgb);
  // No white has an XYZ of 1, 2, 3, so measured values cannot be mistaken for calculated ones.
  BVColorChart chart(BVMatrix(BVVector(3, kColorRGB, 255, 255, 255)),
                     BVMatrix(BVVector(3, kColorXYZ, 1, 2, 3)));
  const BVMatrix measured = GetMeasurementColors(chart, kColorXYZ, BVMatrix());
  EXPECT_EQ(measured.Get(1, 0), 2);
  // From here on the chart passes for one that was read from the profile, which allows
  // calculating.
  chart.SetFileSpec(srgb);
  // Two patches against one measured, so the colours are calculated: the untouched column is black
  // with an L of 0, the other white with 100.
  BVMatrix device(3, 2, kColorRGB);
  device.SetColumn(1, BVVector(3, kColorRGB, 255, 255, 255));
  const BVMatrix lab = GetMeasurementColors(chart, kColorLab, device);
  EXPECT_EQ(lab.GetType(), u32{kColorLab});
  ASSERT_EQ(lab.GetCols(), 2);
  EXPECT_NEAR(lab.Get(0, 0), 0, 0.1);
  EXPECT_NEAR(lab.Get(0, 1), 100, 0.1);
  EXPECT_TRUE(LoadMeasurementColors(BVFileSpec("/none.txt"), kColorLab, device).IsEmpty());
}

}  // namespace
