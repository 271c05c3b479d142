// One chart as instruments, spreadsheets and profiling programs write it: each file gives the same
// patches, or an error that says where it is damaged.
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <sstream>
#include <vector>

#include "base/core/Error.h"
#include "base/core/Numbers.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

// The order matters to the damaged files below: the fifth of the eight fields is CMYK_K, and their
// messages name it.
constexpr char kUsual[] = "SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B";
constexpr char kScreen[] = "SAMPLE_ID RGB_R RGB_G RGB_B LAB_L LAB_A LAB_B";

// The defaults describe a plain file with tabs, and each entry of the table names only what
// differs. Designated initialisers must follow the order of the members, so a new member needs its
// place among them.
struct Dialect {
  const char* name;
  const char* fields = kUsual;
  const char* separator = "\t";
  const char* lineEnd = "\n";
  char decimalPoint = '.';
  double solid = 0;  // what device values count to, where it is not usual
  // What an XYZ value of 100 is written as; 1 turns 90 into 0.9. Lab and the other colour fields
  // are not scaled.
  double white = 100;
  bool isCounted = true;
  bool isQuoted = false;
  bool isUTF16 = false;
  i32 pages = 1;
  // After so many cells the line breaks instead of a separator. The default is more than any list
  // of fields has, so a patch stays on one line.
  size_t mostInLine = 100;
  // Each %d becomes the number of the patch, counted from 1.
  const char* sampleID = "%d";
  const char* header = "CGATS.17";
  const char* file = "chart.txt";
  // What stands in place of the fifth value of the seventh patch.
  const char* damage = nullptr;
  // Null means that the file must be read without an error; otherwise the message must be exactly
  // this.
  const char* error = nullptr;
};

// The same damage can mean different things. An empty cell between tabs is still a cell with a
// wrong value, but between blanks it vanishes and the patch has 7 values instead of 8. A tab
// inside the damage makes 9.
const Dialect kDialects[] = {
    {.name = "as the standard has it"},
    {.name = "black first", .fields = "SAMPLE_ID CMYK_K CMYK_C CMYK_M CMYK_Y LAB_L LAB_A LAB_B"},
    {.name = "colours first", .fields = "LAB_L LAB_A LAB_B CMYK_C CMYK_M CMYK_Y CMYK_K SAMPLE_ID"},
    {.name = "mixed", .fields = "SAMPLE_ID CMYK_C LAB_L CMYK_M LAB_A CMYK_Y LAB_B CMYK_K"},
    {.name = "backwards", .fields = "LAB_B LAB_A LAB_L CMYK_K CMYK_Y CMYK_M CMYK_C"},
    {.name = "small letters", .fields = "sample_id cmyk_c cmyk_m cmyk_y cmyk_k Lab_L Lab_a Lab_b"},
    {.name = "process colours", .fields = "SampleID PC4_1 PC4_2 PC4_3 PC4_4 LAB_L LAB_A LAB_B"},
    {.name = "process colours backwards", .fields = "PC4_4 PC4_3 PC4_2 PC4_1 LAB_L LAB_A LAB_B"},
    {.name = "XYZ", .fields = "SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K XYZ_X XYZ_Y XYZ_Z"},
    {.name = "XYZ to 1",
     .fields = "SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K XYZ_X XYZ_Y XYZ_Z",
     .white = 1},
    {.name = "XYZ to 1 alone", .fields = "SAMPLE_ID XYZ_X XYZ_Y XYZ_Z", .white = 1},
    {.name = "all to 1",
     .fields = "SAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K XYZ_X XYZ_Y XYZ_Z",
     .solid = 1,
     .white = 1},
    {.name = "chroma and hue", .fields = "CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_C LAB_H"},
    {.name = "hue beside Lab",
     .fields = "CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_C LAB_H LAB_A LAB_B"},
    {.name = "chromaticities", .fields = "CMYK_C CMYK_M CMYK_Y CMYK_K XYY_X XYY_Y XYY_CAPY"},
    {.name = "blanks", .separator = "  "},
    {.name = "semicolons", .separator = ";"},
    {.name = "semicolons and decimal commas", .separator = ";", .decimalPoint = ','},
    {.name = "commas", .separator = ","},
    {.name = "commas as such a file", .separator = ",", .file = "chart.csv"},
    {.name = "semicolons as such a file",
     .separator = ";",
     .decimalPoint = ',',
     .file = "chart.csv"},
    {.name = "decimal commas", .decimalPoint = ','},
    {.name = "quotes", .isQuoted = true},
    {.name = "quotes and decimal commas", .separator = ",", .decimalPoint = ',', .isQuoted = true},
    {.name = "carriage returns", .lineEnd = "\r"},
    {.name = "both line ends", .lineEnd = "\r\n"},
    {.name = "empty lines", .lineEnd = "\n\n"},
    {.name = "UTF-16", .isUTF16 = true},
    {.name = "UTF-16 of a spreadsheet", .separator = ";", .lineEnd = "\r\n", .isUTF16 = true},
    {.name = "UTF-8 with its mark",
     .header = "\xEF\xBB\xBF"
               "CGATS.17"},
    {.name = "no counts", .isCounted = false},
    {.name = "long lines go on", .separator = " ", .isCounted = false, .mostInLine = 5},
    {.name = "three pages", .pages = 3},
    {.name = "three pages without counts", .lineEnd = "\r", .isCounted = false, .pages = 3},
    {.name = "names with blanks", .isCounted = false, .sampleID = "Warm Red %d C"},
    {.name = "names with blanks between semicolons", .separator = ";", .sampleID = "185 C %d"},
    {.name = "names that look like remarks", .separator = " ", .sampleID = "\"#%d\""},
    {.name = "no names", .sampleID = ""},
    {.name = "inks to 1", .solid = 1},
    {.name = "inks to 255", .solid = 255},
    {.name = "inks to 65535", .solid = 65535},
    {.name = "RGB", .fields = kScreen},
    {.name = "RGB backwards", .fields = "SAMPLE_ID RGB_B RGB_G RGB_R LAB_L LAB_A LAB_B"},
    {.name = "RGB to 1", .fields = kScreen, .solid = 1},
    {.name = "RGB to 100", .fields = kScreen, .solid = 100},
    {.name = "RGB to 65535", .fields = kScreen, .solid = 65535},
    {.name = "RGB of argyll", .fields = kScreen, .solid = 100, .header = "CTI3"},
    {.name = "RGB to 255 among those", .fields = kScreen, .header = "CTI3"},
    {.name = "a letter for a number",
     .damage = "O",
     .error = "Patch 7: \"O\" is no value for CMYK_K"},
    {.name = "a letter in a number",
     .damage = "1O",
     .error = "Patch 7: \"1O\" is no value for CMYK_K"},
    {.name = "an empty cell", .damage = "", .error = "Patch 7: \"\" is no value for CMYK_K"},
    {.name = "a value missing",
     .separator = " ",
     .damage = "",
     .error = "Patch 7 does not have 8 values"},
    {.name = "a value missing, no counts",
     .separator = " ",
     .isCounted = false,
     .damage = "",
     .error = "Patch 7 does not have 8 values"},
    {.name = "a value missing in long lines",
     .separator = " ",
     .isCounted = false,
     .mostInLine = 5,
     .damage = "",
     .error = "Patch 7 does not have 8 values"},
    {.name = "a value too many",
     .isCounted = false,
     .damage = "5\t5",
     .error = "Patch 7 does not have 8 values"},
    {.name = "too much ink", .damage = "1000", .error = "Patch 7: \"1000\" is no value for CMYK_K"},
    {.name = "less than no ink",
     .damage = "-50",
     .error = "Patch 7: \"-50\" is no value for CMYK_K"},
    {.name = "a colour that nothing has",
     .fields = "CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B",
     .damage = "5000",
     .error = "Patch 7: \"5000\" is no value for LAB_L"},
    {.name = "a colour without a number",
     .fields = "CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B",
     .damage = "n/a",
     .error = "Patch 7: \"n/a\" is no value for LAB_L"},
    {.name = "black has no field",
     .fields = "CMYK_C CMYK_M CMYK_Y LAB_L LAB_A LAB_B",
     .error = "There is no field CMYK_K"},
};

// From 0 to 1 for device values.
double GetValue(const BVColorChart& chart, const std::string& field, i32 patch) {
  // Both ways to name the process inks lead to the same channels. The capital Y of the
  // chromaticities is channel 0 of its colour type, before x and y, whatever the order of the
  // fields in the file.
  constexpr struct {
    const char* field;
    u32 type;
    i32 channel;
  } kValues[] = {{"CMYK_C", kColorCMYK, 0}, {"CMYK_M", kColorCMYK, 1},  {"CMYK_Y", kColorCMYK, 2},
                 {"CMYK_K", kColorCMYK, 3}, {"PC4_1", kColorCMYK, 0},   {"PC4_2", kColorCMYK, 1},
                 {"PC4_3", kColorCMYK, 2},  {"PC4_4", kColorCMYK, 3},   {"RGB_R", kColorRGB, 0},
                 {"RGB_G", kColorRGB, 1},   {"RGB_B", kColorRGB, 2},    {"LAB_L", kColorLab, 0},
                 {"LAB_A", kColorLab, 1},   {"LAB_B", kColorLab, 2},    {"LAB_C", kColorLCh, 1},
                 {"LAB_H", kColorLCh, 2},   {"XYZ_X", kColorXYZ, 0},    {"XYZ_Y", kColorXYZ, 1},
                 {"XYZ_Z", kColorXYZ, 2},   {"XYY_CAPY", kColorYxy, 0}, {"XYY_X", kColorYxy, 1},
                 {"XYY_Y", kColorYxy, 2}};
  for (const auto& [name, type, channel] : kValues) {
    // The case is ignored because one dialect writes its fields in small letters.
    if (CompareNoCase(name, field.c_str()) != 0) continue;
    if (type == kColorCMYK) return chart.GetData(type).Get(channel, patch) / 100;
    if (type == kColorRGB) return chart.GetData(type).Get(channel, patch) / 255;
    // The chart holds Lab alone as its colour, so XYZ, chroma, hue and chromaticities are worked
    // out from it for each patch.
    return ConvertColor(type, chart.GetData(kColorLab).GetColumn(patch))[channel];
  }
  // An unknown field fails the test, as a column of zeros might otherwise pass for data.
  ADD_FAILURE() << field;
  return 0;
}

// Turns one value of the chart into the text of a cell: the name of the patch, or a number that is
// scaled, given its decimal sign and quoted as the dialect wants. Names are returned first and so
// get none of this.
BVString MakeCell(const Dialect& dialect, const BVColorChart& chart, const std::string& field,
                  i32 patch) {
  // Six letters are enough to match SAMPLE_ID, SampleID and sample_id alike.
  if (CompareNoCase(field.c_str(), "SAMPLE", 6) == 0) {
    return BVString(dialect.sampleID).Replace("%d", BVString().FromInt(patch + 1));
  }
  const bool isRGB = field.find("RGB") == 0, isXYZ = field.find("XYZ") == 0;
  const bool isDevice = isRGB || field[0] == 'P' || CompareNoCase(field.c_str(), "CMYK", 4) == 0;
  const double usual = isRGB ? 255 : 100;
  // GetValue gives device values from 0 to 1, so the scale is simply what a solid counts: half an
  // ink becomes 50 as usual, 0.5 with `solid` 1 and 127.5 with 255. For RGB the usual solid is
  // 255.
  const double scale =
      isDevice ? (dialect.solid > 0 ? dialect.solid : usual) : (isXYZ ? dialect.white / 100 : 1);
  const BVString number = BVString::Format("%.6f", scale * GetValue(chart, field, patch))
                              .ReplaceChar('.', dialect.decimalPoint);
  return dialect.isQuoted ? number.Quote() : number;
}

// Writes the chart with plain line feeds first and changes line ends and encoding for the whole
// text at the end, so that the steps between need not know them.
std::string MakeFile(const Dialect& dialect, const BVColorChart& chart) {
  std::istringstream list(dialect.fields);
  const std::vector<std::string> fields{std::istream_iterator<std::string>(list), {}};
  const i32 patches = chart.GetData(kColorLab).GetCols();
  // The quoted text holds a semicolon, blanks and a comma, which a reader must not mistake for the
  // separator of the table.
  BVString text = BVString(dialect.header) + "\nORIGINATOR" + dialect.separator + "\"a; b, c\"\n";
  for (i32 page = 0; page < dialect.pages; ++page) {
    // The end of one page is computed like the start of the next, so no patch is lost or written
    // twice: 81 patches on three pages give 0 to 27, 27 to 54 and 54 to 81.
    const i32 first = page * patches / dialect.pages, end = (page + 1) * patches / dialect.pages;
    text += "BEGIN_DATA_FORMAT\n";
    for (const std::string& field : fields) {
      text += BVString(&field == &fields[0] ? "" : dialect.separator) + field.c_str();
    }
    text += "\nEND_DATA_FORMAT\n";
    if (dialect.isCounted) {
      // The count is that of the page, not of the whole chart.
      text +=
          BVString("NUMBER_OF_SETS") + dialect.separator + BVString().FromInt(end - first) + "\n";
    }
    text += "BEGIN_DATA\n";
    for (i32 patch = first; patch < end; ++patch) {
      for (size_t i = 0; i < fields.size(); ++i) {
        // With 5 cells to a line, the eight values of a patch stand as 5 and 3, and only the
        // number of fields tells where the patch ends.
        if (i > 0) text += i % dialect.mostInLine == 0 ? "\n" : dialect.separator;
        // Both indices count from 0, so these are the seventh patch and the fifth value.
        const bool isDamaged = dialect.damage && patch == 6 && i == 4;
        text += isDamaged ? BVString(dialect.damage) : MakeCell(dialect, chart, fields[i], patch);
      }
      text += "\n";
    }
    text += "END_DATA\n";
  }
  // This must precede the conversion to UTF-16, which has to encode the line ends too.
  text = text.Replace("\n", dialect.lineEnd);
  if (!dialect.isUTF16) return text.CStr();
  const BVArray<u16> units = text.ToUTF16(GetByteOrder(), true);
  // The units go out as raw bytes, two for each, with the last unit left out.
  return {reinterpret_cast<const char*>(units.GetData()),
          2 * (static_cast<size_t>(units.GetCount()) - 1)};
}

using ChartDialects = TestFolder;

// Writes one grid in each dialect, reads it back and compares it with the matrices it came from,
// or the message of the error with the expected one. The name of the dialect goes with each check,
// since all of them share this loop.
TEST_F(ChartDialects, GiveTheSamePatches) {
  for (const Dialect& dialect : kDialects) {
    const u32 type = std::strstr(dialect.fields, "RGB") ? kColorRGB : kColorCMYK;
    // Three steps make 81 patches of CMYK or 27 of RGB. The colours are calculated from the device
    // values, so both sides of the comparison have one source.
    const BVMatrix device = MakeGridPatches(type, 3), lab = ConvertColors(kColorLab, device);
    const std::string path = Put(dialect.file, MakeFile(dialect, BVColorChart(device, lab)));
    try {
      const BVColorChart chart{BVFileSpec(path.c_str())};
      // Getting here means that the file was read, which is wrong for a dialect that expects an
      // error.
      EXPECT_EQ(dialect.error, nullptr) << dialect.name;
      // The file may hold XYZ or another colour type, so the colours are brought to Lab before
      // they are compared.
      const BVMatrix colors = ConvertColors(kColorLab, chart.GetData(kClassCIE));
      // A difference of matrices needs equal sizes, so a wrong count ends the test here.
      ASSERT_EQ(colors.GetCols(), lab.GetCols()) << dialect.name;
      EXPECT_LT(std::abs((colors - lab).GetMaxAbs()), 0.01) << dialect.name;
      // A list without a capital K or R ends here, such as the one with XYZ alone, which has no
      // device values to compare.
      if (!std::strpbrk(dialect.fields, "KR")) continue;
      ASSERT_EQ(chart.GetData(kClassDevice).GetRows(), device.GetRows()) << dialect.name;
      EXPECT_LT(std::abs((chart.GetData(kClassDevice) - device).GetMaxAbs()), 0.001)
          << dialect.name;
    } catch (const BVError& error) {
      // Where no error is expected, the comparison with an empty text fails and shows the message.
      EXPECT_STREQ(error.GetMessage(), dialect.error ? dialect.error : "") << dialect.name;
    }
  }
}

// The shortest file that can be read: no counts, no quotes, and blanks between the cells.
BVString Table(const char* fields, const char* values) {
  return BVString("CGATS.17\nBEGIN_DATA_FORMAT\n") + fields + "\nEND_DATA_FORMAT\nBEGIN_DATA\n" +
         values + "\nEND_DATA\n";
}

// Dark colours, dots of 1 % and neon inks have the values that others write for white and solids.
TEST(ChartScales, OddPatchesKeepTheirValues) {
  // `first` is channel 0 of patch 0 after reading. A cyan of .9 with a dark, strong colour is 90
  // %, but a 1 beside a nearly white colour stays 1 %. An RGB of 20 is 51 when 100 is as bright as
  // paper, yet 50 stays 50 when 100 has a lightness of 43. Reflectances of 2.2 are percentages,
  // whereas a single 1.9 among values below 1 is kept.
  constexpr struct {
    const char *fields, *values;
    u32 type;
    double first;
  } kCases[] = {
      {"CMYK_C CMYK_M CMYK_Y CMYK_K XYZ_X XYZ_Y XYZ_Z", "0 0 0 100 1.2 1.3 1\n9 9 9 99 1.1 1.2 1",
       kColorXYZ, 1.2},
      {"XYZ_X XYZ_Y XYZ_Z", "1.2 1.3 1\n0 0 0", kColorXYZ, 1.2},
      {"RGB_R RGB_G RGB_B XYZ_X XYZ_Y XYZ_Z", "1 1 1 .2 .2 .2\n0 0 0 .01 .01 .01", kColorRGB, 1},
      {"CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B", "1 0 0 0 94 0 0\n0 0 0 0 95 0 0",
       kColorCMYK, 1},
      {"CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B", ".9 0 0 0 57 -35 -48\n0 0 0 0 95 0 0",
       kColorCMYK, 90},
      {"RGB_R RGB_G RGB_B LAB_L LAB_A LAB_B", "50 50 50 21 0 0\n100 100 100 43 0 0", kColorRGB, 50},
      {"RGB_R RGB_G RGB_B XYZ_X XYZ_Y XYZ_Z", "20 20 20 3 3 3\n100 100 100 90 94 77", kColorRGB,
       51},
      {"CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B", "40% 0% 0% 0% 80 0 0", kColorCMYK, 40},
      {"nm400 nm500 nm600 nm700", "2.2 2.2 2.3 2.3", kColorReflectance, 0.022},
      {"nm400 nm500 nm600 nm700", ".1 .1 1.9 .9\n.9 .9 .9 .9", kColorReflectance, 0.1},
  };
  for (const auto& [fields, values, type, first] : kCases) {
    EXPECT_NEAR(BVColorChart(Table(fields, values)).GetData(type).Get(0, 0), first, 1e-9) << values;
  }
}

// They count cd/m2, or white as 1.
TEST(ChartScales, DarkDisplaysKeepTheirLuminance) {
  // Reads a display chart of black and the given white, and answers the Y of the white patch,
  // which is channel 1 of column 1.
  const auto getLight = [](const char* white) {
    const BVString values = "0 0 0 .01 .01 .01\n255 255 255 " + BVString(white);
    return BVColorChart("DEVICE_CLASS \"DISPLAY\"\n" +
                        Table("RGB_R RGB_G RGB_B XYZ_X XYZ_Y XYZ_Z", values.CStr()))
        .GetData(kColorXYZ)
        .Get(1, 1);
  };
  EXPECT_EQ(getLight(".76 .8 .87"), 0.8);
  // A white with a Y of exactly 1 is taken as relative and becomes 100, while the .8 above remains
  // a luminance.
  EXPECT_EQ(getLight(".95 1 1.09"), 100);
}

TEST(ChartInks, SpotColorsMayHaveNone) {
  // These are three ways to write that a patch has no ink values. Its colour still counts, so both
  // patches stay, but the device values are dropped for the whole chart.
  for (const char* none : {"- - - -", "n/a n/a n/a n/a", "\"\" \"\" \"\" \"\""}) {
    const BVString values = BVString("0 100 90 0 50 60 40\n") + none + " 60 -20 10";
    const BVColorChart chart(Table("CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L LAB_A LAB_B", values.CStr()));
    EXPECT_EQ(chart.GetData(kColorLab).GetCols(), 2) << none;
    EXPECT_TRUE(chart.GetData(kClassDevice).IsEmpty()) << none;
  }
}

TEST(ChartInks, NoneIsLostForItsName) {
  // The fifth column is an ink that the first four fields do not cover. It is the only ink of the
  // second patch, so without it that patch would look like paper with a darker colour.
  const char* const values = "0 0 0 0 0 95\n0 0 0 0 100 70\n0 0 0 100 0 15\n0 0 100 0 0 90";
  for (const char* name : {"Orange", "CMYK_5", "PANTONE_620_C"}) {
    try {
      BVColorChart(
          Table(("CMYK_C CMYK_M CMYK_Y CMYK_K " + BVString(name) + " XYZ_Y").CStr(), values));
      // Reached only if the chart was read in spite of the extra ink.
      ADD_FAILURE() << name;
    } catch (const BVError& error) {
      // The message has to name the field, so that a user can find the column.
      EXPECT_NE(std::strstr(error.GetMessage(), name), nullptr) << error.GetMessage();
    }
  }
  // Here the extra ink does not follow the other inks: it stands before them, or after a colour
  // field. It must still stop the reading.
  const BVString apart[] = {
      Table("CMYK_O CMYK_C CMYK_M CMYK_Y CMYK_K", "0 0 0 0 0\n0 0 0 0 100\n100 0 0 0 0"),
      Table("CMYK_C CMYK_M CMYK_Y CMYK_K LAB_L SPOT_1",
            "0 0 0 0 95 0\n0 0 0 100 1 0\n0 0 0 0 60 100")};
  for (const BVString& text : apart) EXPECT_THROW(BVColorChart{text}, BVError) << text.CStr();
  // The sum of the inks is none of them, nor is the number of a patch or a line.
  const BVString sums = Table("CMYK_C CMYK_M CMYK_Y CMYK_K Sum Number",
                              "0 0 0 0 0 0\n0 0 0 0 0 60\n0 0 0 100 100 70\n0 0 100 0 100 80");
  // A type of four inks shows that neither column was taken for a fifth.
  EXPECT_EQ(BVColorChart(sums).GetData(kClassDevice).GetType(), kColorCMYK);
  // The fields run backwards, so the values 5 4 3 2 1 must come out as 1 to 5, with violet as the
  // last channel.
  const BVColorChart violet(Table("CMYKV_V CMYKV_K CMYKV_Y CMYKV_M CMYKV_C", "5 4 3 2 1"));
  EXPECT_EQ(violet.GetData(FourCC("5CLR")).GetColumn(0),
            BVVector(5, 0, std::begin({1., 2., 3., 4., 5.})));
  EXPECT_EQ(violet.GetChannelNames(0).Last(), "Violet");
}

// The same patches under another light, or on another day.
TEST(ChartPages, OtherMeasurementsOfThePatchesAreNoPages) {
  // `under` repeats the names and gray values of `page` with other colours, while `next` has a
  // third patch and so is a true page.
  const char *const fields = "SAMPLE_ID GRAY LAB_L LAB_A LAB_B", *first = "1 0 95 0 0\n2 50 60 0 0";
  const BVString page = Table(fields, first), under = Table(fields, "1 0 96 0 -5\n2 50 61 0 -2");
  const BVString next = Table(fields, "3 100 20 0 0");
  EXPECT_EQ(BVColorChart(page + under).GetData(kColorLab).GetCols(), 2);
  // Four tables hold six rows but only three patches, as the last two tables repeat the first two.
  const BVMatrix whole = BVColorChart(page + next + under + next).GetData(kColorLab);
  ASSERT_EQ(whole.GetCols(), 3);
  EXPECT_EQ(whole.Get(0, 2), 20);
  // The first measurement is kept: b* of patch 1 is 0, not the -5 of the repeated table.
  EXPECT_EQ(whole.Get(2, 0), 0);
}

TEST(ChartPages, MayHaveTheirFieldsInAnotherOrder) {
  const BVString first = Table("SAMPLE_ID GRAY LAB_L LAB_A LAB_B", "1 0 95 0 0\n2 50 60 0 0");
  const BVColorChart chart(first + Table("Sample_ID Lab_B Lab_A Lab_L Gray", "3 2 1 20 100"));
  ASSERT_EQ(chart.GetData(kColorLab).GetCols(), 3);
  // The row 3 2 1 20 100 is read by the second list of fields: L* is 20, a* 1 and b* 2, with gray
  // at 100.
  EXPECT_EQ(chart.GetData(kColorLab).GetColumn(2), BVVector(3, 0, std::begin({20., 1., 2.})));
  EXPECT_EQ(chart.GetData(kColorGray).Get(0, 2), 100);
}

TEST(ChartPages, InstalledChartsHaveAllTheirPatches) {
  const std::string folder = "/usr/share/color";
  // The folder exists only on some systems, so the test is skipped rather than failed without it.
  if (!std::filesystem::exists(folder)) GTEST_SKIP();
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    const std::string kind = entry.path().extension();
    if (kind != ".ti1" && kind != ".ti2" && kind != ".ti3" && kind != ".cie") continue;
    std::ifstream file(entry.path());
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    // The key has 14 letters, so the number starts right behind it, and atoi passes over the
    // blanks. Only the first table of a file is looked up.
    const i32 patches = std::atoi(text.c_str() + text.find("NUMBER_OF_SETS") + 14);
    const BVColorChart chart{BVFileSpec(entry.path().c_str())};
    EXPECT_EQ(chart.GetData(kClassCIE).GetCols(), patches) << entry.path();
    const BVMatrix device = chart.GetData(kClassDevice);
    // Some charts may have colours alone, and then there is no range of device values to check.
    if (device.IsEmpty()) continue;
    // RGB counts to 255 and inks to 100 after reading, whatever the file used; the hundredth
    // allows for rounding.
    EXPECT_LE(device.GetMax(), device.GetType() == kColorRGB ? 255.01 : 100.01) << entry.path();
  }
}

}  // namespace
