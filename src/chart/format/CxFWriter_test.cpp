/*
 * Writes charts as CxF, reads the text back with BVColorChart and compares colours, keywords and
 * the texts of samples with what went in. The charts are made by MakeData, read from sample files
 * or parsed from documents in this code. FindFaults also holds the written text against the CxF3
 * schema by running xmllint, so the tests need a POSIX shell and a writable /tmp. The folder named
 * by TINTORA_DATA supplies the schema and the sample files.
 */
#include "chart/format/CxFWriter.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "base/io/TinyXMLWriter.h"
#include "chart/format/CxFReader.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

std::string GetSchema() {
  // TINTORA_DATA must be set, since a std::string cannot be made from the null that getenv returns
  // otherwise.
  return std::string(std::getenv("TINTORA_DATA")) + "/cxf/CxF3_Core.xsd";
}

// What the schema says against a document; nothing when it is valid.
std::string FindFaults(const BVString& document) {
  // Without the schema the answer is the same as for a valid document, so the tests then check
  // only what is written and read back.
  if (!std::filesystem::exists(GetSchema())) return "";
  char name[] = "/tmp/tintora-cxf-XXXXXX";
  // mkstemp writes the final name into the array, which is why it is not a constant, and creates
  // the file at once so that tests running side by side do not share one.
  const int file = mkstemp(name);
  EXPECT_EQ(write(file, document.CStr(), static_cast<size_t>(document.GetLength())),
            document.GetLength());
  close(file);
  // xmllint reports on the error stream, even its line of success, so that stream is sent into the
  // pipe and the line "... validates" is filtered out. What is left are faults, and an empty text
  // means a valid document.
  const std::string command =
      "xmllint --noout --schema '" + GetSchema() + "' " + name + " 2>&1 | grep -v ' validates$'";
  std::string faults;
  FILE* output = popen(command.c_str(), "r");
  // Reads up to 199 characters a turn until the pipe is at its end; long lines are joined again by
  // the appending.
  for (char part[200]; std::fgets(part, sizeof part, output);) faults += part;
  pclose(output);
  std::filesystem::remove(name);
  return faults;
}

// Values of six decimals, within the range that each type allows.
BVMatrix MakeData(u32 type, i32 samples) {
  // Rows are channels and columns are samples, as everywhere in these tests.
  const i32 channels = BVColors::GetChannelCount(type);
  BVMatrix data(channels, samples, type);
  for (i32 row = 0; row < channels; ++row) {
    const double low = BVColors::GetChannelMin(type, row),
                 high = BVColors::GetChannelMax(type, row);
    for (i32 i = 0; i < samples; ++i) {
      // The fraction runs from 0.012345 to 0.912345, so no value touches the limits of its
      // channel. For row 1 and sample 2 it is (7 + 6) % 10 / 10 + 0.012345 = 0.312345, which makes
      // 31.2345 in a channel from 0 to 100. The factors 7 and 3 make neighbouring channels and
      // samples differ, so that swapped ones are noticed.
      const double part = ((row * 7 + i * 3) % 10) / 10.0 + 0.012345;
      data.At(row, i) = low + part * (high - low);
    }
  }
  return data;
}

// The sizes are asserted first because the difference needs matrices of equal shape. A failed
// assertion leaves only this function, and the calling test goes on.
void ExpectEqual(const BVMatrix& a, const BVMatrix& b, double tolerance = 1e-6) {
  ASSERT_EQ(a.GetRows(), b.GetRows());
  ASSERT_EQ(a.GetCols(), b.GetCols());
  EXPECT_LE((a - b).GetMaxAbs(), tolerance) << BVColors::GetTypeName(a.GetType()).CStr();
  EXPECT_GE((a - b).GetMaxAbs(), -tolerance) << BVColors::GetTypeName(a.GetType()).CStr();
}

// Every type of colours, alone and beside others, is valid and comes back.
TEST(CxFWriter, ColorsOfEveryTypeComeBack) {
  // Rows with fewer than three types are filled up with zeros, which the loop below skips. A new
  // row may have three types at most unless the array is widened.
  const u32 kTypes[][3] = {
      {kColorLab, kColorCMYK},
      {kColorCMYK, kColorReflectance, kColorLab},
      {kColorXYZ, kColorRGB, kColorCMYK},
      {kColorLCh, kColorGray},
      {kColorLuv, kColorCMY},
      {kColorTransmission},
      {kColorEmission, kColorRGB},
      {kColorYxy, kColorHSV},
      {kColorDensity, kColorReflectance},
      {kColorCMYKDensity, kColorLab, kColorCMYK},
      {FourCC("6CLR"), kColorLab},
      {FourCC("2CLR")},
  };
  for (const auto& types : kTypes) {
    BVColorChart chart;
    for (const u32 type : types) {
      if (type) chart.SetData(MakeData(type, 5), 0);
    }
    // The writer is a temporary and is gone after this statement; the returned pointer keeps the
    // document for the lines below.
    const BVPtr<BVTinyXMLWriter> document =
        BVCxFWriter(chart.GetAllData(), chart.GetInfo()).GetDocument();
    const BVColorChart read(document->ToString());
    for (const BVMatrix& data : chart.GetAllData()) {
      // RGB is allowed a deviation of 0.005, every other type only 1e-6.
      ExpectEqual(data, read.GetData(data.GetType()), data.GetType() == kColorRGB ? 0.005 : 1e-6);
    }
    // The loop above looks only for the sets that were written. The count shows that reading has
    // not added any.
    EXPECT_EQ(read.GetDataCount(), chart.GetDataCount());
    EXPECT_EQ(FindFaults(document->ToString()), "");
  }
}

// Compares in one direction: whatever a holds must be in b with the same text, while b may have
// keywords and texts of its own. Call it with the original first. Only the number of samples must
// be the same on both sides.
void ExpectEqualTexts(const BVColorChart& a, const BVColorChart& b) {
  for (i32 i = 0; i < a.GetInfo().GetCount(); ++i) {
    const BVString& name = a.GetInfo().GetNameAt(i);
    if (name == "ORIGINATOR" || name == "CREATED") continue;  // of the file, not of the colours
    // Looked up by name, so the keywords may come back in another order.
    EXPECT_STREQ(b.GetInfoValue(name).CStr(), a.GetInfo().GetValueAt(i).CStr()) << name.CStr();
  }
  const BVSampleTable &rows = a.GetInfo().GetSamples(), &others = b.GetInfo().GetSamples();
  ASSERT_EQ(rows.GetCount(), others.GetCount());
  for (i32 i = 0; i < rows.GetCount(); ++i) {
    for (i32 kind = 0; kind < Info::kSampleKindCount; ++kind) {
      // Attributes of the values, such as the name of the specification.
      if (kind == Info::kString1 || kind == Info::kString2) continue;
      const BVString text = a.GetSampleInfo(kind, i);  // dates are added where there are none
      if (text.IsEmpty()) continue;
      EXPECT_STREQ(b.GetSampleInfo(kind, i).CStr(), text.CStr()) << kind;
    }
  }
}

// Takes real files through a full cycle of reading, saving and reading again. The test is skipped
// where the folder does not exist.
TEST(CxFWriter, AFileSavedAgainHasLostNothing) {
  const std::string folder = std::string(std::getenv("TINTORA_DATA")) + "/cxf/";
  if (!std::filesystem::is_directory(folder)) GTEST_SKIP() << "no " << folder;
  for (const char* name : {"sample.cxf", "unicode_special_characters.cxf", "minimal_cxf.cxf"}) {
    const BVColorChart chart(BVFileSpec((folder + name).c_str()));
    char path[] = "/tmp/tintora-XXXXXX.cxf";
    // The 4 is the length of ".cxf", which mkstemps must leave as it is behind the X's. The
    // descriptor is closed at once, since only the unique name is needed and SaveFile opens the
    // path itself.
    close(mkstemps(path, 4));
    chart.SaveFile(BVFileSpec(path));
    const BVColorChart read{BVFileSpec(path)};
    std::ifstream file(path);
    // The text and the second chart are both read before the file is removed, so a failed check
    // below leaves nothing in /tmp.
    const std::string text(std::istreambuf_iterator<char>(file), {});
    std::filesystem::remove(path);
    EXPECT_EQ(FindFaults(text.c_str()), "");
    ASSERT_EQ(read.GetDataCount(), chart.GetDataCount());
    for (const BVMatrix& data : chart.GetAllData()) {
      ExpectEqual(data, read.GetData(data.GetType()));
    }
    ExpectEqualTexts(chart, read);
  }
}

TEST(CxFWriter, DisplaysKeepTheirCalibration) {
  BVColorChart chart;
  chart.SetData(MakeData(kColorRGB, 3), 0);
  chart.SetData(MakeData(kColorXYZ, 3), 0);
  // The texts are compared to the character, so the blank before each line end of the calibration
  // belongs to what is expected.
  const std::pair<BVString, const char*> kTexts[] = {
      {Info::KeywordName(Info::kCalibration), "0 0 0 0 \n0.5 0.4 0.5 0.6 \n1 0.9 1 1 \n"},
      {"NORMALIZED_TO_Y_100", "YES"},
      {"LUMINANCE_XYZ_CDM2", "130 140 170"}};
  for (const auto& [name, text] : kTexts) chart.SetInfoValue(name, text);
  const BVString document =
      BVCxFWriter(chart.GetAllData(), chart.GetInfo()).GetDocument()->ToString();
  EXPECT_EQ(FindFaults(document), "");
  const BVColorChart read(document);
  for (const auto& [name, text] : kTexts) EXPECT_STREQ(read.GetInfoValue(name).CStr(), text);
}

constexpr const char* kRecipe = R"(<?xml version="1.0"?>
<CxF><FileInformation><Tag Name="PrintOrder" Value="1 0"/><Tag Name="ReferenceProfile" Value="a b"/>
<Tag Name="Paper/Kind" Value="x=&quot;1&quot; {"/></FileInformation>
<Resources><ObjectCollection><Object ObjectType="Trial" Name="12/3" Id="a" GUID="77">
<CreationDate>2020-02-03T04:05:06.5+01:00</CreationDate>
<ColorValues><ReflectanceSpectrum MeasureDate="2021-01-01T00:00:00Z" ColorSpecification="Custom">
0.1 0.2 0.3 0.4</ReflectanceSpectrum></ColorValues>
<DeviceColorValues><ColorRecipe Units="g" Name="Moss" ColorSpecification="Custom">
<CreationDate>2020-01-01T00:00:00</CreationDate><Tag Name="u/v" Value="w"/>
<Substrate>Foil</Substrate><Colorant Name="White/2" ID="7"><PartNumber>P</PartNumber>
<Value>2.5</Value></Colorant><Colorant Name="Green"><Value>1</Value></Colorant></ColorRecipe>
</DeviceColorValues>
<TagCollection Name="T"><Tag Name="Lot/Day" Value="5"/><Tag Name="\\" Value=""/></TagCollection>
<PhysicalAttributes><TargetType OtherType="mine">Other</TargetType><FinishType>Matte</FinishType>
<Quantity Units="kg">2</Quantity><Height Units="mm">10</Height><Opacity>0.5</Opacity>
</PhysicalAttributes></Object></ObjectCollection><ColorSpecificationCollection>
<ColorSpecification Id="Custom"><TristimulusSpec><Illuminant Name="LED-B1">Custom</Illuminant>
<Observer>10_Degree</Observer></TristimulusSpec><MeasurementSpec><GeometryChoice>
<SphereGeometry>Diffuse</SphereGeometry></GeometryChoice><WavelengthRange StartWL="380"
Increment="10"/><Device><Manufacturer>A</Manufacturer><Model>B, 2</Model>
<DeviceFilter FilterDescription="cut">Filter_Custom</DeviceFilter>
<DeviceIllumination>LED</DeviceIllumination></Device></MeasurementSpec></ColorSpecification>
</ColorSpecificationCollection></Resources></CxF>)";

TEST(CxFWriter, TextsOfObjectsAndConditionsComeBack) {
  const BVColorChart chart{BVString(kRecipe)};
  EXPECT_STREQ(chart.GetSampleInfo(Info::kOpacity, 0).CStr(), "0.5");
  // The reader gives the description instead of the word Filter_Custom. The writer finds no word
  // of the schema for "cut" and so arrives at the same element again.
  EXPECT_STREQ(chart.GetInfoValue(Info::kFilter).CStr(), "cut");
  const BVString text = BVCxFWriter(chart.GetAllData(), chart.GetInfo()).GetDocument()->ToString();
  EXPECT_EQ(FindFaults(text), "");
  const BVColorChart read(text);
  ExpectEqualTexts(chart, read);
  for (const char* part : {"Name=\"Paper/Kind\"", "Name=\"Lot/Day\"", "Name=\"White/2\" ID=\"7\"",
                           "<cc:Density>", "<cc:Illuminant Name=\"LED-B1\">Custom<"}) {
    // The density is the one part in the list that must not be written; all the others must be
    // found.
    EXPECT_EQ(text.Find(part) >= 0, std::string(part) != "<cc:Density>") << part;
  }
}

TEST(CxFWriter, ConditionsAreDerivedFromKeywords) {
  // Each case sets a single keyword and names a piece of text that the document must then contain.
  // The same value may stand twice to check two pieces. For the geometry, " ", "0:45" and "/45/0"
  // all lack a number before a slash and fall back to 45 and 0, while "30/10 sphere" keeps its
  // angles.
  const struct {
    i32 keyword;
    const char *value, *part;
  } kCases[] = {
      {Info::kWeightingFunction, "ILLUMINANT, D65;OBSERVER, 10 degree", ">10_Degree<"},
      {Info::kWeightingFunction, "ILLUMINANT, D65;OBSERVER, 10 degree", ">D65<"},
      {Info::kWeightingFunction, "OBSERVER, 2 degree", ">2_Degree<"},
      {Info::kWeightingFunction, "ILLUMINANT, F5", "Name=\"F5\">Custom<"},
      {Info::kMeasurementGeometry, " ", ">45<"},
      {Info::kMeasurementGeometry, "0:45", ">45<"},
      {Info::kMeasurementGeometry, "/45/0", ">45<"},
      {Info::kMeasurementGeometry, "30/10 sphere", ">30<"},
      {Info::kMeasurementGeometry, "SphereSpecularIncluded", ">Specular_Included<"},
      {Info::kMeasurementSource, "D50 (UV excluded)", ">M2_UVExcluded<"},
      {Info::kMeasurementSource, "xenon", "Id=\"Custom\""},
      {Info::kPolarization, "yes", "Id=\"M3\""},
      {Info::kInstrumentation, "X, Y", ">X</cc:Manufacturer>"},
      {Info::kInstrumentation, "X, Y, Z", ">Y</cc:Model>"},
      {Info::kInstrumentation, "D50, 2 degree, 45/0, ISO 13655",
       ">D50, 2 degree, 45/0, ISO 13655</cc:Model>"},
      {Info::kFilter, "no", ">Filter_None<"},
      {Info::kFilter, "uv", ">Filter_UVExcluded<"},
      {Info::kFilter, "UV cut", ">Filter_Custom<"},
  };
  for (const auto& [keyword, value, part] : kCases) {
    // A fresh record for every case, so that no keyword of an earlier one has a say in the result.
    BVChartInfo info;
    info.SetInfo(keyword, value);
    const BVString text = BVCxFWriter({MakeData(kColorLab, 1)}, info).GetDocument()->ToString();
    EXPECT_GE(text.Find(part), 0) << value << text.CStr();
    EXPECT_EQ(FindFaults(text), "") << value;
  }
}

TEST(CxFWriter, IdentifiersAreUniqueNames) {
  BVChartInfo info;
  // Names that get in each other's way as identifiers. "12/3" occurs twice and becomes C12_3,
  // which other samples already have as their own name, even with the suffix _2. The last "x"
  // cannot become x_2 for the same reason, and one sample has no name at all. The loop's 11 and
  // the 11 samples of the data must follow the length of this list.
  const char* const names[] = {"12/3", "12/3", "C12_3", "C12_3_2", "a b", "Größe ™",
                               "",     "M0",   "x",     "x_2",     "x"};
  for (i32 i = 0; i < 11; ++i) info.SetSampleInfo(Info::kSampleID, i, names[i]);
  const BVString text = BVCxFWriter({MakeData(kColorLab, 11)}, info).GetDocument()->ToString();
  EXPECT_EQ(FindFaults(text), "");
  const BVColorChart read(text);
  EXPECT_EQ(read.GetData(kColorLab).GetCols(), 11);
  // An identifier cannot begin with a digit or hold a slash, hence the C and the underscore. The
  // name as it was given is kept apart from it, as the next check shows.
  EXPECT_STREQ(read.GetSampleInfo(Info::kSampleID, 0).CStr(), "C12_3");
  EXPECT_STREQ(read.GetSampleInfo(Info::kSampleName, 0).CStr(), "12/3");
  // Letters beyond ASCII stay; the blank and the sign after it become one underscore each.
  EXPECT_STREQ(read.GetSampleInfo(Info::kSampleID, 5).CStr(), "Größe__");
}

TEST(CxFWriter, CharacterisedInksKeepTheirTints) {
  std::string objects, measurements[2];
  const struct {
    int ink;
    // Each sample is a tint of one ink on a background: ink 0 is Orange and ink 1 is Green. The
    // last one is 30 of Green printed over Orange.
    const char *tint, *background;
  } kSamples[] = {{0, "0", "Substrate"},  {0, "50", "Substrate"},      {0, "100", "Process_Black"},
                  {1, "40", "Substrate"}, {1, "100", "Process_Black"}, {1, "30", "Orange"}};
  for (int i = 0; i < 6; ++i) {
    const std::string id = "p" + std::to_string(i);
    objects += "<cc:Object ObjectType='Standard' Name='" + id + "' Id='" + id +
               "'><cc:ColorValues><cc:ReflectanceSpectrum ColorSpecification='s'>0.1 0." +
               std::to_string(i) + "</cc:ReflectanceSpectrum></cc:ColorValues></cc:Object>";
    // The sets are gathered by ink, since each ink has an element of its own, and point to their
    // objects by identifier.
    measurements[kSamples[i].ink] += std::string("<sic:MeasurementSet Background='") +
                                     kSamples[i].background + "'><sic:Measurement TintLevel='" +
                                     kSamples[i].tint + "' ObjectRef='" + id +
                                     "'/></sic:MeasurementSet>";
  }
  // The inks stand before the objects here, so the references name objects that come later in the
  // text.
  const std::string document =
      "<?xml version='1.0'?><cc:CxF><cc:CustomResources><sic:SpotInkCharacterisation "
      "SpotInkName='Orange' SubstrateName='Card'>" +
      measurements[0] +
      "</sic:SpotInkCharacterisation><sic:SpotInkCharacterisation SpotInkName='Green' "
      "PrintProcess='Flexo'>" +
      measurements[1] +
      "</sic:SpotInkCharacterisation></cc:CustomResources><cc:Resources><cc:ObjectCollection>" +
      objects + "</cc:ObjectCollection></cc:Resources></cc:CxF>";
  BVColorChart chart{BVString(document.c_str())};
  // The first round checks the document above, the second what the writer made of it, against the
  // same expectations.
  for (int round = 0; round < 2; ++round) {
    const BVMatrix inks = chart.GetData(kClassDevice);
    BVMatrix expected;                               // Orange, Green, Black
    // Rows are inks and columns are samples. A background counts as a full tint of its ink: the
    // last column has 100 of Orange beneath 30 of Green, and the two samples on Process_Black have
    // 100 in the third row.
    expected.SetValues(3, 6, 0, 50, 100, 0, 0, 100,  //
                       0, 0, 0, 40, 100, 30,         //
                       0, 0, 100, 0, 100, 0);
    EXPECT_EQ(inks, expected);
    // Counted from 0 in the rows above: Black comes first as it lies beneath both inks, then
    // Orange, which lies beneath Green.
    EXPECT_STREQ(chart.GetInfoValue(Info::kPrintOrder).CStr(), "2 0 1");
    EXPECT_STREQ(chart.GetInfoValue("SPOT_ID/1").CStr(), "Green");
    EXPECT_STREQ(chart.GetInfoValue(".SpotInkPrintProcess/1").CStr(), "Flexo");
    EXPECT_EQ(chart.GetData(kColorReflectance).GetCols(), 6);
    const BVString text =
        BVCxFWriter(chart.GetAllData(), chart.GetInfo()).GetDocument()->ToString();
    EXPECT_EQ(FindFaults(text), "");
    chart = BVColorChart(text);
  }
}

}  // namespace
