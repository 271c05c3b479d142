/*
 * Checks the reader on small tables made by hand, the writer on its exact text and on text read
 * back, and the readers of two gamut formats. Most reader tests wrap field names, values and
 * keywords with Table, then ask for a colour group and compare single cells, with the channel as
 * first index and the patch as second. Failures are part of the contract, so many cases expect a
 * certain error rather than a value.
 */
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "chart/format/GamutFiles.h"
#include "chart/format/IT8FormatReader.h"
#include "chart/format/IT8FormatWriter.h"
#include "chart/model/ChartInfo.h"
#include "color/space/Colors.h"

namespace {

// Gives no NUMBER_OF_FIELDS or NUMBER_OF_SETS unless `keywords` brings them, so the reader has to
// manage with the BEGIN and END lines.
BVString Table(const char* fields, const char* values, const char* keywords = "") {
  return BVString("CGATS.17\n") + keywords + "\nBEGIN_DATA_FORMAT\n" + fields +
         "\nEND_DATA_FORMAT\nBEGIN_DATA\n" + values + "\nEND_DATA\n";
}

// The table has no patches: types must follow from the field names alone. Signatures have four
// characters, hence the blank in "Lab |".
BVString TypesOf(const char* fields) {
  BVString types;
  for (const u32 type : IT8FormatReader(Table(fields, "")).GetColorTypes()) {
    types += BVString().FromSignature(type) + "|";
  }
  return types;
}

// Further letters turn CMYK into a type of more inks, and upper and lower case are different inks:
// CMYKcm2k has both _C and _c, and "2k" is one channel, which makes seven. Fields that are no
// colours give no type and no error.
TEST(IT8FormatReader, FieldsMakeColorTypes) {
  constexpr const char* kCases[][2] = {
      {"SAMPLE_ID SAMPLE_NAME CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B", "CMYK|Lab |"},
      {"CMYK_C CMYK_M CMYK_Y CMYK_K CMYK_O CMYK_G", "6CLR|"},
      {"SPOT_1 SPOT_2 SPOT_3", "3CLR|"},
      {"PC6_1 PC6_2 PC6_3 PC6_4 PC6_5 PC6_6", "6CLR|"},
      {"XYZ_X XYZ_Y XYZ_Z nm400 nm410 nm420", "XYZ |refl|"},
      {"RGB_R RGB_G RGB_B E_380 E_390", "RGB |emis|"},
      {"Density_380 Density_390", "dens|"},
      {"GRAY_K XYZ_X XYZ_Y XYZ_Z", "GRAY|XYZ |"},
      {"1CLR_1 XYZ_X XYZ_Y XYZ_Z", "1CLR|XYZ |"},
      {"CMYKcm2k_C CMYKcm2k_M CMYKcm2k_Y CMYKcm2k_K CMYKcm2k_c CMYKcm2k_m CMYKcm2k_2k", "7CLR|"},
      {"STRING VALUE", ""},
  };
  for (const auto& [fields, types] : kCases) EXPECT_EQ(TypesOf(fields), types) << fields;
}

// Covers a decimal comma, a remark whose 9 must not count as a value, and a quoted '#' that begins
// no remark. The last line has two of nine values and makes no patch. SPOT_1 joins the four
// process inks as channel 4, so its name is found under SPOT_ID/4.
TEST(IT8FormatReader, ValuesFindTheirChannels) {
  BVChartInfo info;
  const IT8FormatReader reader(
      Table("SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K SPOT_1 LAB_L LAB_A LAB_B",
            "A1 1 2 3 4 5 50,5 6 7 # a remark 9\n\"#A 2\" 10 20 30 40 50 60 -1 -2\nA3 1",
            "SPOT_ID \"Warm Red\""));
  const BVMatrix inks = reader.GetData(FourCC("5CLR"), true, &info);
  ASSERT_EQ(inks.GetCols(), 2);
  EXPECT_EQ(inks.Get(4, 1), 50);
  EXPECT_EQ(inks.Get(0, 0), 1);
  EXPECT_EQ(info.GetSampleInfo(BVChartInfo::kSampleID, 1), "#A 2");
  EXPECT_EQ(info.GetValue("SPOT_ID/4"), "Warm Red");
  EXPECT_EQ(info.GetValue("SPOT_ID/0"), "Cyan");
  EXPECT_EQ(reader.GetData(kClassCIE, false).Get(0, 0), 50.5);
  EXPECT_ERROR(BVError::FormatErr, reader.GetData(kColorXYZ, true));
}

TEST(IT8FormatReader, LettersOfInksAreTheirNames) {
  BVChartInfo info;
  const IT8FormatReader reader(
      Table("ID CMYKOc_C CMYKOc_M CMYKOc_Y CMYKOc_K CMYKOc_O CMYKOc_c", "1 10 20 30 40 50 60"));
  const BVMatrix inks = reader.GetData(0, true, &info);
  ASSERT_EQ(inks.GetType(), FourCC("6CLR"));
  EXPECT_EQ(inks.Get(5, 0), 60);
  EXPECT_EQ(info.GetValue("SPOT_ID/4"), "Orange");
  EXPECT_EQ(info.GetValue("SPOT_ID/5"), "Light Cyan");
  // GRAY_W counts the other way round: 30 of white are 70 of gray.
  EXPECT_EQ(IT8FormatReader(Table("GRAY_W", "30")).GetData(0, true).Get(0, 0), 70);
}

TEST(IT8FormatReader, LostValuesAreErrors) {
  // One value too few and one too many are both errors, even though the second text has all three
  // values for patch 2. The reader itself is made without complaint; the error comes with GetData.
  for (const char* values : {"1 2 3\n4 5\n7 8 9", "1 2 3\n4 5 6 6\n7 8 9"}) {
    const IT8FormatReader reader(Table("LAB_L LAB_A LAB_B", values, "NUMBER_OF_SETS 3"));
    // Caught by hand because the message matters here, which has to name the patch counting from
    // 1.
    try {
      reader.GetData(kColorLab, true);
      ADD_FAILURE() << values;
    } catch (const BVError& error) {
      EXPECT_STREQ(error.GetMessage(), "Patch 2 does not have 3 values");
    }
  }
}

TEST(IT8FormatReader, NumbersHaveAnEnd) {
  // 1e999 is beyond the range of a double, and the other two are words that C's own number parsing
  // accepts.
  for (const char* value : {"1e999", "nan", "inf"}) {
    EXPECT_ERROR(BVError::FormatErr, IT8FormatReader(Table("GRAY", value)).GetData(0, true));
  }
}

// Wavelengths stand in the names of the fields or in fields of their own.
TEST(IT8FormatReader, SpectraAreFilledUp) {
  // Each value equals its wavelength, so a straight line gives the wavelength back: 410 lies
  // halfway between 400 and 420. Above 700 the last value is expected to stay. In the second text,
  // the pairs 5 nm further on carry a 9 that must leave no trace in the result.
  BVString fields, values, pairs, pairValues;
  for (i32 nm = 400; nm <= 700; nm += 20) {
    fields += BVString::Format("nm%d ", nm);
    values += BVString::Format("%d ", nm);
    pairs += "SPECTRAL_NM SPECTRAL_PCT SPECTRAL_NM SPECTRAL_PCT ";
    pairValues += BVString::Format("%d %d %d 9 ", nm, nm, nm + 5);
  }
  for (const BVString& text :
       {Table(fields.CStr(), values.CStr()), Table(pairs.CStr(), pairValues.CStr())}) {
    const BVMatrix data = IT8FormatReader(text).GetData(kColorReflectance, true);
    for (i32 i = 0; i < 36; ++i) {
      EXPECT_NEAR(data.Get(i, 0), std::min(GetWavelength(i), 700), 1e-9) << i;
    }
  }
}

TEST(IT8FormatReader, Keywords) {
  BVChartInfo info;
  // The Latin-1 byte E9 has to come out as UTF-8. Within quotes, a backslash escapes a quote or
  // another backslash, but stands for itself before "c". An unquoted value ends with its first
  // word, repeated keywords are numbered from 0 or joined with "; ", and BVORIENTATION takes the
  // place of the row length.
  IT8FormatReader(Table("LAB_L LAB_A LAB_B", "1 2 3",
                        "MediaWedge3_Subset\nORIGINATOR \"Caf\xE9 \\\"A\\\" C:\\\\b\\c\"\n"
                        "FILTER none at all\nKEYWORD \"A\"\nKEYWORD \"B\"\n"
                        "WEIGHTING_FUNCTION \"x\"\nWEIGHTING_FUNCTION \"y\"\nBVORIENTATION -7\n"
                        "LONG \"over\ntwo lines\"\nPROCESSCOLOR_ID \"3 2 Warm Red\""))
      .GetData(kColorLab, true, &info);
  constexpr const char* kCases[][2] = {
      {".Identifier", "CGATS.17"},
      {"MediaWedge3_Subset", ""},
      {"ORIGINATOR", "Caf\xC3\xA9 \"A\" C:\\b\\c"},
      {"FILTER", "none"},
      {"KEYWORD/1", "B"},
      {"WEIGHTING_FUNCTION", "x; y"},
      {"LGOROWLENGTH", "-7"},
      {"LONG", "over\ntwo lines"},
      {"SPOT_ID/1", "Warm Red"},
  };
  // The default "-" tells a missing keyword from one with an empty value, such as
  // MediaWedge3_Subset.
  for (const auto& [name, value] : kCases) EXPECT_EQ(info.GetValue(name, "-"), value) << name;
}

TEST(IT8FormatReader, KeywordsHaveAnEnd) {
  std::string lines;
  for (i32 i = 0; i < 2000; ++i) lines += "KEYWORD \"K" + std::to_string(i) + "\"\n";
  BVChartInfo info;
  IT8FormatReader(Table("LAB_L LAB_A LAB_B", "1 2 3", lines.c_str()))
      .GetData(kColorLab, true, &info);
  EXPECT_EQ(info.GetValue("KEYWORD/1999"), "K1999");
  // 6000 keywords are refused, 2000 are not. The constructor alone must raise the error, as no
  // data is asked for.
  EXPECT_ERROR(BVError::FormatErr, IT8FormatReader(Table("LAB_L LAB_A LAB_B", "1 2 3",
                                                         (lines + lines + lines).c_str())));
}

TEST(IT8FormatReader, ScalesOfDeviceValues) {
  const auto read = [](const char* fields, const char* values, u32 type) {
    return IT8FormatReader(Table(fields, values)).GetData(type, true).Get(0, 0);
  };
  // RGB comes out counted to 255 and CMYK to 100. A largest value of 100 means 50 / 100 * 255 =
  // 127.5, while 99.5 leaves RGB as it is; for CMYK, 51 / 255 * 100 = 20.
  EXPECT_DOUBLE_EQ(read("RGB_R RGB_G RGB_B", "50 100 0", kColorRGB), 127.5);
  EXPECT_EQ(read("RGB_R RGB_G RGB_B", "50 99.5 0", kColorRGB), 50);
  EXPECT_DOUBLE_EQ(read("CMYK_C CMYK_M CMYK_Y CMYK_K", "51 255 0 0", kColorCMYK), 20);
  // Scans in files of argyll count to 100 as well.
  const BVString scan = "CTI3\n" + Table("RGB_R RGB_G RGB_B", "20 97 0").RemovePrefix("CGATS.17\n");
  // The largest value is 97, which would not tell the scale by itself; with CTI3 as first line, 20
  // becomes 20 / 100 * 255 = 51.
  EXPECT_DOUBLE_EQ(IT8FormatReader(scan).GetData(kColorRGB, true).Get(0, 0), 51);
}

TEST(IT8FormatReader, InksByAnyNameAreCMYK) {
  // The ink names come in different wordings, and one channel number has a leading zero. Together
  // they name the four process inks, so a request for 4CLR returns CMYK.
  const BVString text = Table("PC4_1 PC4_2 PC4_3 PC4_4", "1 2 3 4",
                              "LGOMCCHANNEL1 \"InkID = 1 InkName = 'Cyan'\"\n"
                              "LGOMCCHANNEL02 \"InkName Magenta\"\n"
                              "LGOMCCHANNEL3 \"InkName Yellow\"\nLGOMCCHANNEL4 \"InkName Black\"");
  EXPECT_EQ(IT8FormatReader(text).GetData(FourCC("4CLR"), true).GetType(), kColorCMYK);
}

TEST(IT8FormatWriter, Text) {
  BVChartInfo info;
  // With these three lines given, the writer makes up none of its own; the current time in CREATED
  // would change the text from run to run.
  info.SetInfo(BVChartInfo::kOriginator, "Me");
  info.SetInfo(BVChartInfo::kCreated, "today");
  info.SetInfo(BVChartInfo::kFileDescriptor, "Chart");
  info.SetInfo(BVChartInfo::kRowLength, "-12");
  info.SetInfoIndexed(BVChartInfo::kSpotID, 0, "Orange");
  info.SetSampleInfo(BVChartInfo::kSampleID, 0, "first one");
  BVMatrix ink(1, 2, kColor1CLR), spectrum(36, 2, kColorReflectance), lab(3, 2, kColorLab);
  ink.At(0, 1) = 100;
  lab.At(2, 0) = -1.23456;
  // Lab is passed first, but the ink has to come first in the table. The five fields are one name,
  // one ink and three of Lab; the second patch has no name and gets its index, 1.
  BVString text = IT8FormatWriter({lab, ink}, &info).WriteToString();
  EXPECT_EQ(text,
            "CGATS.17\nORIGINATOR\t\"Me\"\nCREATED\t\"today\"\nFILE_DESCRIPTOR\t\"Chart\"\n"
            "LGOROWLENGTH\t12\nBVORIENTATION\t-12\nSPOT_ID\t\"1 Orange\"\nNUMBER_OF_FIELDS 5\n"
            "BEGIN_DATA_FORMAT\nSAMPLE_ID\tSPOT_1\tLAB_L\tLAB_A\tLAB_B\nEND_DATA_FORMAT\n"
            "NUMBER_OF_SETS 2\nBEGIN_DATA\n\"first one\"\t0.000\t0.000\t0.000\t-1.235\n"
            "1\t100.000\t0.000\t0.000\t0.000\nEND_DATA\n");
  EXPECT_EQ(IT8FormatWriter({}, &info).WriteToString(), "");
  EXPECT_ERROR(BVError::WrongDataType,
               IT8FormatWriter({BVMatrix(3, 1, 77)}, nullptr).WriteToString());
}

TEST(IT8FormatWriter, NamesBringNoPatchesOfTheirOwn) {
  // Each name serves as patch and as ink. Unchanged, "x\r\n2\t50" would add a patch "2" with the
  // value 50, and "END_DATA" could end the table early.
  for (const char* name : {"END_DATA", "end_data", "a\nEND_DATA", "x\r\n2\t50", "#", "\"\n1 2\""}) {
    BVChartInfo info;
    info.SetSampleInfo(BVChartInfo::kSampleID, 0, name);
    info.SetInfoIndexed(BVChartInfo::kSpotID, 0, name);
    BVMatrix ink(1, 2, kColor1CLR);
    ink.At(0, 1) = 70;
    const BVString text = IT8FormatWriter({ink}, &info).WriteToString();
    const BVArray<BVString> lines = text.SplitAt('\n');
    const i32 begin = lines.Find("BEGIN_DATA"), end = lines.Find("END_DATA");
    // Two patches lie between the marks, so these are three lines apart, whatever the name holds.
    EXPECT_EQ(end - begin, 3) << text.CStr();
    EXPECT_EQ(IT8FormatReader(text).GetData(kColor1CLR, true).Get(0, 1), 70) << text.CStr();
  }
}

TEST(GamutFiles, CSC) {
  // Columns follow the line of names, here with a before L. The line "1;2" is passed over and the
  // seventh value of the last line ignored, so that line is the second patch and its L is 8.
  const BVColorPair pair = ReadCSC(
      "% CSC gammut file\n% a;L;b;red;green;blue\n"
      "1;2;3;4,5;5;6\n1;2\n7;8;9;10;11;12;13\n");
  EXPECT_EQ(pair.device.GetType(), kColorRGB);
  EXPECT_EQ(pair.device.Get(0, 0), 4.5);
  EXPECT_EQ(pair.cie.Get(0, 1), 8);
  BVMatrix rgb(3, 1, kColorRGB);
  rgb.At(1, 0) = 255;
  const BVColorPair back = ReadCSC(WriteCSC(BVMatrix(), rgb));
  EXPECT_EQ(back.device.GetType(), kColorRGB);
  EXPECT_EQ(back.device.Get(1, 0), 255);
  // A text that ends in the middle of a patch is an error, unlike the short line further up, and
  // so is a number of 60 digits.
  EXPECT_ERROR(BVError::FormatErr, ReadCSC("% L;a;b\n1;2;3\n4;5"));
  EXPECT_ERROR(BVError::FormatErr,
               ReadCSC("% L;a;b\n1;2;" + BVString(std::string(60, '9').c_str())));
  EXPECT_FALSE(IsCSCText(BVString("x") + std::string(150, ' ').c_str() + "L;a;b"));
}

TEST(GamutFiles, PSN) {
  // Device values count to 255 here, so 51 becomes 20. Words such as "other" between the entries
  // are skipped, and measured values without device patches are an error.
  const BVColorPair pair = ReadPSN(
      "numPatches 1 PatchesColorspace 1129142603 Patches0 name "
      "255 0 51 0 other numAcquiredPatches 1 50 -10 20");
  EXPECT_EQ(pair.device.GetType(), kColorCMYK);
  EXPECT_DOUBLE_EQ(pair.device.Get(2, 0), 20);
  EXPECT_EQ(pair.cie.Get(1, 0), -10);
  EXPECT_ERROR(BVError::FormatErr, ReadPSN("numAcquiredPatches 1 50 -10 20"));
}

}  // namespace
