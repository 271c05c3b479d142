/*
 * Tests how charts are read from and written as the XML form of CGATS. Two helpers assemble a
 * small document as text, which a chart parses straight from its constructor, while the fixture
 * sends a chart through a temporary file and back. The cases cover the scaling of values by their
 * maximum, a full round trip, columns found by name, spectra brought to other wavelengths, and the
 * errors of broken tables.
 */
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

class CGATSXML : public testing::Test {
 protected:
  // The default value of `path` is in place before this body runs. mkstemps replaces the six X in
  // it, leaves the 4 characters of ".xml" alone and creates the file, so the name is taken until
  // the destructor removes it.
  CGATSXML() { close(mkstemps(path, 4)); }
  ~CGATSXML() override { std::filesystem::remove(path); }
  // Reads into a second chart, so that nothing the first one still holds can hide what the file
  // lacks.
  BVColorChart Reload(const BVColorChart& chart) const {
    chart.SaveFile(BVFileSpec(path));
    return BVColorChart(BVFileSpec(path));
  }
  char path[30] = "/tmp/tintora-XXXXXX.xml";
};

// The document claims 12 sets however many rows it gets, so a reader that trusts the number
// instead of counting rows is found out.
BVString MakeDocument(const std::string& fields, const std::string& rows,
                      const std::string& header = "", const std::string& prefix = "cgats17.") {
  const std::string section = prefix + "data_section";
  return ("<any><" + prefix +
          "preamble><standard>ISO28178</standard><created date='2020-01-02'/></" + prefix +
          "preamble><" + section + "><" + section + "_header>" + header + "</" + section +
          "_header><" + section + "_data><number_of_sets>12</number_of_sets><data_format>" +
          fields + "</data_format><table>" + rows + "</table></" + section + "_data></" + section +
          "></any>")
      .c_str();
}

std::string MakeFields(std::initializer_list<const char*> names) {
  std::string fields;
  for (const char* name : names) fields += std::string("<field_info name='") + name + "'/>";
  return fields;
}

// As in texts, the largest value tells where device values end, or the colours beside them.
TEST_F(CGATSXML, ScalesAreThoseOfTexts) {
  // `first` is the red expected of the light patch. A 100 becomes 255 when the luminance beside it
  // is 94, but stays 100 when that is 13; 1 and 65535 become 255 too.
  constexpr struct {
    const char *white, *black, *luminance;
    double first;
  } kCases[] = {{"100", "20", "94", 255},
                {"255", "20", "94", 255},
                {"100", "20", "13", 100},
                {"1", "0.2", "0.94", 255},
                {"65535", "9", "94", 255}};
  for (const auto& [white, black, luminance, first] : kCases) {
    std::string rows;
    // The light patch comes first and the dark one second, so column 0 of the matrices read is the
    // light one.
    for (const auto& [value, y] : {std::pair(white, luminance), std::pair(black, "0.01")}) {
      rows += "<tr>";
      for (const char* cell : {value, value, value, y, y, y}) {
        rows += std::string("<td>") + cell + "</td>";
      }
      rows += "</tr>";
    }
    const BVColorChart chart(
        MakeDocument(MakeFields({"RGB_R", "RGB_G", "RGB_B", "XYZ_X", "XYZ_Y", "XYZ_Z"}), rows));
    EXPECT_NEAR(chart.GetData(kColorRGB).Get(0, 0), first, 1e-9) << white << " " << luminance;
    // Rows of a matrix are channels, so this is the Y of the light patch. The 0.94 of the fourth
    // case passes 10 only when it was scaled up.
    EXPECT_GT(chart.GetData(kColorXYZ).Get(1, 0), 10) << white << " " << luminance;
  }
}

TEST_F(CGATSXML, ChartsComeBackWhole) {
  BVColorChart chart;
  for (const u32 type : {kColorCMYK, kColorReflectance, kColorLab, kColorYxy, kColorXYZ,
                         kColorDensity, kColorCMYKDensity, kColorHSV, FourCC("6CLR")}) {
    // XYZ gets one patch less than the others, so sets of unequal size must survive too.
    BVMatrix data(BVColors::GetChannelCount(type), type == kColorXYZ ? 2 : 3, type);
    for (i32 row = 0; row < data.GetRows(); ++row) {
      // The value tells its place: row 3 of patch 2 holds (3 + 20 + 1) / 100 = 0.24. Such small
      // values must come back without being scaled.
      for (i32 i = 0; i < data.GetCols(); ++i) data.At(row, i) = (row + 10 * i + 1) / 100.0;
    }
    chart.SetData(data, 0);
  }
  // The texts include characters that XML must escape, a keyword with a blank, line ends, and spot
  // colours 0 and 4 with a gap between them.
  const char* const keywords[][2] = {
      {"CREATED", "2020-01-02"},
      {"ORIGINATOR", "me & you"},
      {"KEYWORD/0", "MY_KEY"},
      {"MY_KEY", "5"},
      {"KEYWORD/1", "odd key"},
      {"odd key", "<6>"},
      {"odd key/DataType", "real"},
      {"WEIGHTING_FUNCTION", "ILLUMINANT, D50; OBSERVER, 2 degree"},
      {"WEIGHTING_FUNCTION/0", "ILLUMINANT, D50"},
      {"COMPUTATIONAL_PARAMETER/0", "a, b, c, d"},
      {"PROD_DATE", "2020:05"},
      {"INSTRUMENTATION", "One"},
      {"SPOT_ID/0", "Warm Red"},
      {"SPOT_ID/4", "Blue"},
      {"COMMENT", "kept"},
      {"Mixed", "Case"},
      {".Calibration", "0 0 0 0 \n1 0.9 1 1 \n"},
  };
  for (const auto& [name, value] : keywords) chart.SetInfoValue(name, value);
  chart.SetSampleInfo(Info::kSampleID, 1, "second");
  chart.SetSampleInfo(Info::kSampleName, 0, "Grün");
  chart.SetSampleInfo(Info::kString2, 2, "x y");

  const BVColorChart read = Reload(chart);
  ASSERT_EQ(read.GetDataCount(), chart.GetDataCount());
  // Sets are compared by position, so their order has to survive as well.
  for (i32 i = 0; i < chart.GetDataCount(); ++i) {
    EXPECT_EQ(read.GetDataAt(i).GetType(), chart.GetDataAt(i).GetType());
    EXPECT_EQ(read.GetDataAt(i), chart.GetDataAt(i));
  }
  for (const auto& [name, value] : keywords) {
    EXPECT_STREQ(read.GetInfoValue(name).CStr(), value) << name;
  }
  EXPECT_STREQ(read.GetSampleInfo(Info::kSampleID, 1).CStr(), "second");
  EXPECT_STREQ(read.GetSampleInfo(Info::kSampleName, 0).CStr(), "Grün");
  EXPECT_STREQ(read.GetSampleInfo(Info::kString2, 2).CStr(), "x y");
  // xmllint must be installed, since a command that is not found also gives a status other than 0.
  // It checks that the file is well-formed.
  EXPECT_EQ(std::system((std::string("xmllint --noout ") + path).c_str()), 0);
}

TEST_F(CGATSXML, FieldsGoByTheirNames) {
  // The columns are name, b, a, L and one nobody knows. Row q therefore gives L 4.5, a 5 and b 6,
  // with a comma read as the decimal point.
  const std::string rows =
      "<tr><td>p</td><td>3</td><td>2</td><td>1</td><td>?</td></tr>"
      "<tr><td>q</td><td>6</td><td>5</td><td>4,5</td><td/></tr>";
  const std::string fields = MakeFields({"SampleID", "lab_b", "Lab_A", "LAB_L", "unknown"});
  for (const char* prefix : {"cgats17.", "iso28178.", "any."}) {
    const BVColorChart chart(MakeDocument(fields, rows, "", prefix));
    BVMatrix expected;
    expected.SetValues(3, 2, 1, 4.5, 2, 5, 3, 6);
    EXPECT_EQ(chart.GetData(kColorLab), expected) << prefix;
    EXPECT_STREQ(chart.GetSampleInfo(Info::kSampleID, 1).CStr(), "q");
    // Two rows were read, whatever number_of_sets claims.
    EXPECT_STREQ(chart.GetInfoValue("NUMBER_OF_SETS").CStr(), "2");
    EXPECT_STREQ(chart.GetInfoValue(Info::kCreated).CStr(), "2020-01-02");
  }
  // Spectra in percent that begin late.
  const BVColorChart spectra(
      MakeDocument(MakeFields({"SPECTRAL_NM_400", "SPECTRAL_NM_410", "SPECTRAL_NM_560"}),
                   "<tr><td>40</td><td>41</td><td>56</td></tr>"));
  // Channel 2 is 400 nm, so channel 0 is 380 nm: the slope of 1 for each 10 nm leads from 40 back
  // to 38. Channel 10 is 480 nm, between 410 and 560: 41 + 15 * 70 / 150 = 48.
  EXPECT_NEAR(spectra.GetData(kColorReflectance).Get(2, 0), 0.4, 1e-9);
  EXPECT_NEAR(spectra.GetData(kColorReflectance).Get(0, 0), 0.38, 1e-9);
  EXPECT_NEAR(spectra.GetData(kColorReflectance).Get(10, 0), 0.48, 1e-9);
}

TEST_F(CGATSXML, DamagedTablesAreErrors) {
  const std::string fields = MakeFields({"LAB_L", "LAB_A", "LAB_B"});
  // Two cells cannot fill three fields.
  EXPECT_ERROR(BVError::IndexError,
               BVColorChart(MakeDocument(fields, "<tr><td>1</td><td>2</td></tr>")));
  EXPECT_ERROR(BVError::FormatErr,
               BVColorChart(MakeDocument(fields, "<tr><td>1</td><td>x</td><td>2</td></tr>")));
  std::string many;
  // The names all differ, so no entry replaces another and the header really grows to 3000.
  for (int i = 0; i < 3000; ++i) many += "<k" + std::to_string(i) + "/>";
  EXPECT_ERROR(BVError::FormatErr, BVColorChart(MakeDocument(fields, "", many)));
}

}  // namespace
