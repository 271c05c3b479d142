/*
 * Checks the reader of CxF documents, and charts loaded through it, against documents put together
 * from small pieces of XML. The helpers nest: value elements go into an object, and objects and
 * specifications into a document, which goes to a BVCxFReader or straight into a BVColorChart.
 * With a bare reader, GetColorSpecification has to choose a condition before the data sets and
 * chart information are compared. Other helpers turn results into one line of text, so that tables
 * of cases can be compared as strings. One test reads a folder named by an environment variable
 * and one writes a temporary file; the others stay in memory.
 */
#include "chart/format/CxFReader.h"

#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/io/TinyXMLWriter.h"
#include "base/settings/DataBase.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

// A document of objects and specifications.
BVString MakeDocument(const std::string& objects, const std::string& specs = "") {
  return ("<?xml version=\"1.0\"?><CxF><Resources><ObjectCollection>" + objects +
          "</ObjectCollection><ColorSpecificationCollection>" + specs +
          "</ColorSpecificationCollection></Resources></CxF>")
      .c_str();
}

// The identifier also serves as the name, and both go into the XML as they are. The last test
// relies on this to place an entity in them.
std::string MakeObject(const std::string& id, const std::string& values) {
  return "<Object Id='" + id + "' Name='" + id + "'><ColorValues>" + values +
         "</ColorValues></Object>";
}

// The other two channels are fixed, so the lightness alone tells which value a test got.
std::string MakeLab(const std::string& spec, int lightness) {
  return "<ColorCIELab ColorSpecification='" + spec + "'><L>" + std::to_string(lightness) +
         "</L><A>1</A><B>2</B></ColorCIELab>";
}

// Cyan plays the part that lightness has in MakeLab: it marks the patch, and the other inks stay
// the same.
std::string MakeCMYK(const std::string& spec, int cyan) {
  return "<ColorCMYK ColorSpecification='" + spec + "'><Cyan>" + std::to_string(cyan) +
         "</Cyan><Magenta>1</Magenta><Yellow>2</Yellow><Black>3</Black></ColorCMYK>";
}

// As many numbers as a spectrum has between two wavelengths, each a thousandth of its wavelength.
std::string MakeSpectrum(const std::string& spec, int start, int step, int end) {
  std::string text = "<ReflectanceSpectrum ColorSpecification='" + spec + "' StartWL='" +
                     std::to_string(start) + "' Increment='" + std::to_string(step) + "'>";
  // A start of 380 and a step of 10 begin the text with "0.380000 0.390000 ". The end is included
  // if the steps meet it.
  for (int i = start; i <= end; i += step) text += std::to_string(i / 1000.0) + " ";
  return text + "</ReflectanceSpectrum>";
}

// An empty device or illuminant leaves its element out. The device text is inserted as XML, so it
// may hold several elements, such as a model and a manufacturer.
std::string MakeSpec(const std::string& id, const std::string& device,
                     const std::string& illuminant = "") {
  const std::string light = illuminant.empty() ? "" : "<Illuminant>" + illuminant + "</Illuminant>";
  return "<ColorSpecification Id='" + id + "'><TristimulusSpec>" + light +
         "</TristimulusSpec><MeasurementSpec>" +
         (device.empty() ? "" : "<Device>" + device + "</Device>") +
         "</MeasurementSpec></ColorSpecification>";
}

// Writes the values of each key with a space after each and a bar after the key, so that two
// conditions read "M1 D65 Daylight |M1 D50 Daylight |". The order of the conditions is part of the
// comparison.
std::string GetKeyNames(const BVCxFReader& reader) {
  BVDataBase all;
  all.Parse(reader.GetAttributes());
  std::string names;
  for (i32 i = 0; i < reader.GetColorSpecificationCount(); ++i) {
    BVDataBase key;
    key.Parse(all.GetSubDataBaseAt(0)->GetValueAt(i));
    for (i32 j = 0; j < key.GetCount(); ++j) names += std::string(key.GetValueAt(j).CStr()) + " ";
    names += "|";
  }
  return names;
}

TEST(CxFReader, PublishedSamplesLoad) {
  const std::filesystem::path folder = std::filesystem::path(std::getenv("TINTORA_DATA")) / "cxf";
  if (!std::filesystem::is_directory(folder)) GTEST_SKIP() << "no " << folder;
  i32 count = 0;
  // The folder is read in no particular order, so what to expect is chosen by the file name. Files
  // other than the two named ones have to load without an error and give no data.
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (file.path().extension() != ".cxf") continue;
    ++count;
    const BVColorChart chart(BVFileSpec(file.path().c_str()));
    const std::string name = file.path().stem();
    const BVMatrix lab = chart.GetData(kColorLab);
    if (name == "sample") {
      ASSERT_EQ(lab.GetCols(), 144);
      EXPECT_EQ(lab.GetColumn(1), BVVector(3, kColorLab, 47.83558, 63.29078, 36.27213));
      const BVMatrix spectra = chart.GetData(kColorReflectance);
      EXPECT_EQ(spectra.Get(0, 0), 0.0179408);
      EXPECT_EQ(spectra.Get(30, 0), 0.0448929);  // 680 nm, the last one measured
      EXPECT_EQ(spectra.Get(31, 0), 0.0448929);  // never above the largest
    } else if (name == "unicode_special_characters") {
      ASSERT_EQ(lab.GetCols(), 12);
      EXPECT_EQ(lab.GetColumn(1), BVVector(3, kColorLab, 75, 25, -15));
      EXPECT_STREQ(chart.GetSampleInfo(Info::kSampleName, 1).CStr(), "🎨 Rainbow Colors 🌈");
      EXPECT_STREQ(chart.GetSampleInfo(Info::kSampleName, 5).CStr(),
                   "<XML> \"Quotes\" & 'Apostrophes'");
    } else {
      EXPECT_EQ(chart.GetDataCount(), 0) << name;
    }
  }
  // Guards against a folder that lacks some of the files, with which the loop would pass having
  // checked too little.
  EXPECT_EQ(count, 8);
}

TEST(CxFReader, OnlyDocumentsOfVersion3AreRead) {
  // A root without a version is accepted under its prefix, and so is 3.1. A version counts as a
  // former one even where it says 3.0, if the prefix is the older "CxF:", and a root of another
  // name is some other XML.
  const struct {
    const char* text;
    i32 state;
  } kCases[] = {
      {"<cc:CxF/>", BVCxFReader::kNoError},
      {"<CxF Version='3.1'/>", BVCxFReader::kNoError},
      {"", BVCxFReader::kNoCxFText},
      {"no XML", BVCxFReader::kNoCxFText},
      {"<CxF><Resources>", BVCxFReader::kNoCxFText},
      {"<cc:CxF Version='2.0'/>", BVCxFReader::kFormerVersionText},
      {"<CxF:CxF Version='3.0'/>", BVCxFReader::kFormerVersionText},
      {"<CxF3/>", BVCxFReader::kOtherXML},
  };
  // One reader takes all cases in turn, so a state left over from the case before would show up as
  // a failure.
  BVCxFReader reader;
  for (const auto& [text, state] : kCases) {
    // With false the failure is told by the state alone; with true the same text has to raise an
    // error.
    reader.LoadFromText(text, false);
    EXPECT_EQ(reader.GetState(), state) << text;
    EXPECT_FALSE(reader.HasObjects());
    if (state) {
      EXPECT_ERROR(BVError::FormatErr, reader.LoadFromText(text, true));
    }
  }
}

TEST(CxFReader, ChartsRefuseWhatIsNoCxF3) {
  char path[] = "/tmp/tintora-XXXXXX.cxf";
  // The 4 is the length of the ending ".cxf", which stays while the six X are replaced. The
  // descriptor is closed at once, since just the name is needed.
  close(mkstemps(path, 4));
  // A bare root is no error to the reader, as the test above has it, but a chart cannot be made
  // from it.
  for (const char* text : {"", "CGATS.17", "<?xml version='1.0'?><CxF:CxF/>", "<svg/>"}) {
    // The stream is a temporary object that closes at the end of this statement, so the text is in
    // the file before the chart opens it.
    std::ofstream(path) << text;
    EXPECT_ERROR(BVError::FormatErr, BVColorChart(BVFileSpec(path))) << text;
  }
  std::filesystem::remove(path);
}

TEST(CxFReader, SpectraAreReadByTheirWavelengths) {
  // The cases differ in start, step and end, so that spectra begin before, at and after 380 nm and
  // some have points that fall between the tens.
  const struct {
    int start, step, end;
  } kCases[] = {{380, 10, 730}, {400, 10, 700}, {360, 10, 750}, {400, 10, 750}, {380, 5, 730},
                {400, 5, 800},  {360, 5, 780},  {380, 20, 740}, {390, 1, 720},  {365, 20, 745}};
  for (const auto& [start, step, end] : kCases) {
    BVCxFReader reader;
    reader.LoadFromText(MakeDocument(MakeObject("a", MakeSpectrum("", start, step, end))), true);
    // Selects the one condition of the document; the data sets read next belong to it.
    reader.GetColorSpecification(0);
    const BVMatrix data = reader.GetDataSets().GetAt(0);
    ASSERT_EQ(data.GetType(), kColorReflectance);
    for (i32 i = 0; i < kSpectrumSize; ++i) {
      // The values rise evenly with the wavelength, so interpolation must give the wavelength
      // back: from 365 and 385 nm, 380 nm gives 0.38. Past the end the last value is expected: a
      // spectrum up to 700 nm should give about 0.7 at 710 nm, with 0.03 to spare.
      const double expected = std::min(GetWavelength(i), end / 10 * 10) / 1000.0;
      EXPECT_NEAR(data.Get(i, 0), GetWavelength(i) > end ? expected : GetWavelength(i) / 1000.0,
                  end < 730 ? 0.03 : 1e-9)
          << start << " " << step << " " << GetWavelength(i);
    }
  }
}

TEST(CxFReader, ReflectancesMayBePercents) {
  const BVColorChart chart(
      MakeDocument(MakeObject("a", "<ReflectanceSpectrum>80 90 70</ReflectanceSpectrum>")));
  // Values up to 90 cannot be fractions of the light, so 90 is expected as 0.9.
  EXPECT_DOUBLE_EQ(chart.GetData(kColorReflectance).Get(1, 0), 0.9);
}

// The order of the specifications says nothing about the colours of a chart.
TEST(CxFReader, ChartsHaveTheColorsForD50) {
  const char* const model = "<Model>X</Model>";
  // The first specification names no illuminant and is expected to count as D50. The lightness
  // repeats the number of the illuminant, so that the result tells which value was taken.
  const std::string d50 = MakeSpec("d50", model), d65 = MakeSpec("d65", model, "D65");
  const std::string object = MakeObject("a", MakeLab("d65", 65) + MakeLab("d50", 50));
  for (const std::string& specs : {d50 + d65, d65 + d50}) {
    EXPECT_EQ(BVColorChart(MakeDocument(object, specs)).GetData(kColorLab).Get(0, 0), 50);
  }
  // Where there is nothing for D50, the colours for D65 are taken as they are.
  EXPECT_EQ(BVColorChart(MakeDocument(MakeObject("a", MakeLab("d65", 65)), d65))
                .GetData(kColorLab)
                .Get(0, 0),
            65);
}

// Each was compared with all others.
TEST(CxFReader, ManyConditionsTakeNoMoreTimeThanTheirText) {
  std::string objects, specs;
  // Comparing each of 80,000 conditions with the others would take about 3.2 billion steps.
  for (i32 i = 0; i < 80'000; ++i) {
    const std::string id = "s" + std::to_string(i);
    objects += MakeObject(id, MakeLab(id, 50));
    specs += "<ColorSpecification Id='" + id + "'/>";
  }
  const BVString text = MakeDocument(objects, specs);
  // The clock starts after the document was put together and counts processor time, so other
  // programs on the machine hardly matter.
  const std::clock_t start = std::clock();
  EXPECT_GT(BVColorChart(text).GetDataCount(), 0);
  EXPECT_LT(std::clock() - start, 12 * CLOCKS_PER_SEC);
}

TEST(CxFReader, ConditionsAreNamedAndShared) {
  const std::string kM1 = "<DeviceIllumination>M1_Daylight</DeviceIllumination>";
  const std::string kPartial = "<DeviceFilter>Filter_Partial</DeviceFilter>";
  const struct {
    std::string specs;
    const char* keys;  // as far as they are in use by a, b and c
  } kCases[] = {
      {MakeSpec("a", kM1), "M1 D50 Daylight |"},
      {MakeSpec("a", kM1) + MakeSpec("b", kM1), "M1 D50 Daylight |"},
      {MakeSpec("a", kM1, "D65") + MakeSpec("b", kM1), "M1 D65 Daylight |M1 D50 Daylight |"},
      {MakeSpec("a", "") + MakeSpec("b", ""), "a |b |"},
      {MakeSpec("a", kPartial) + MakeSpec("b", kPartial), "Custom 1 D50 |Custom 2 D50 |"},
      {MakeSpec("a", "<DeviceFilter>Filter_UVExcluded</DeviceFilter>"), "M2 D50 UV excluded |"},
      {MakeSpec("a", kM1 + "<DevicePolarization>true</DevicePolarization>"), "M3 D50 Polarized |"},
      {MakeSpec("a", "<Model>x</Model>") + MakeSpec("unused", kM1), "M0 D50 Incandescent |"},
  };
  for (const auto& [specs, keys] : kCases) {
    std::string objects;
    for (const char* id : {"a", "b", "c"}) {
      // Makes objects for the declared specifications only. The search looks for the start of an
      // identifier, so a case must not have another one that begins with a, b or c.
      if (specs.find("Id='" + std::string(id)) != std::string::npos) {
        objects += MakeObject(id, MakeLab(id, 50));
      }
    }
    BVCxFReader reader;
    reader.LoadFromText(MakeDocument(objects, specs), true);
    EXPECT_EQ(GetKeyNames(reader), keys);
  }
}

// Spectra need no illuminant: those of both specifications come together, each Lab value by itself.
TEST(CxFReader, SpectraAndLabOfOneConditionCanBothBeSelected) {
  const std::string kM1 =
      "<DeviceIllumination>M1_Daylight</DeviceIllumination>"
      "<Model>X</Model><Manufacturer>Y</Manufacturer>";
  const std::string kM2 =
      "<DeviceIllumination>M2_UVExcluded</DeviceIllumination>"
      "<DeviceFilter>Filter_UVExcluded</DeviceFilter>";
  BVCxFReader reader;
  reader.LoadFromText(
      MakeDocument(MakeObject("1", MakeLab("a", 10) + MakeSpectrum("a", 380, 10, 730)) +
                       MakeObject("2", MakeLab("b", 20) + MakeSpectrum("b", 380, 10, 730)) +
                       MakeObject("3", MakeLab("c", 30)),
                   MakeSpec("a", kM1, "D50") + MakeSpec("b", kM1, "D65") + MakeSpec("c", kM2)),
      true);
  // The spectra of a and b come under one key without an illuminant, while their Lab values keep
  // one key each. This makes four conditions from three specifications.
  EXPECT_EQ(GetKeyNames(reader),
            "M1 Daylight |M1 D50 Daylight |M1 D65 Daylight |M2 D50 UV excluded |");
  const struct {
    u32 type;
    i32 count;
    double first;
    const char *source, *filter, *instrument;
  } kExpected[] = {
      {kColorReflectance, 2, 0.38, "daylight", "", "Y, X"},
      {kColorLab, 1, 10, "daylight", "", "Y, X"},
      {kColorLab, 1, 20, "daylight", "", "Y, X"},
      {kColorLab, 1, 30, "uvexcluded", "uv", ""},
      {kColorReflectance, 2, 0.38, "daylight", "", "Y, X"},  // nothing of the former one stays
  };
  // The remainder gives the conditions 0, 1, 2, 3 and again 0. The fifth round shows that the
  // filter and samples of condition 3 are gone after a new selection.
  for (i32 i = 0; i < 5; ++i) {
    reader.GetColorSpecification(i % 4);
    ASSERT_EQ(reader.GetDataSets().GetCount(), 1);
    const BVMatrix& data = reader.GetDataSets().GetAt(0);
    EXPECT_EQ(data.GetType(), kExpected[i].type);
    EXPECT_EQ(data.GetCols(), kExpected[i].count);
    EXPECT_EQ(data.Get(0, 0), kExpected[i].first);
    const BVChartInfo& info = reader.GetChartInfo();
    EXPECT_EQ(info.GetSamples().GetCount(), kExpected[i].count);
    EXPECT_STREQ(info.GetInfo(Info::kMeasurementSource).CStr(), kExpected[i].source);
    EXPECT_STREQ(info.GetInfo(Info::kFilter).CStr(), kExpected[i].filter);
    EXPECT_STREQ(info.GetInfo(Info::kInstrumentation).CStr(), kExpected[i].instrument);
  }
  // Four conditions have the indices 0 to 3, so 4 and -1 are the nearest ones outside.
  EXPECT_ERROR(BVError::IndexError, reader.GetColorSpecification(4));
  EXPECT_ERROR(BVError::IndexError, reader.GetColorSpecification(-1));
  EXPECT_ERROR(BVError::ArgErr, reader.ReadColorSpecification("Name = M3"));
}

// The lightness of each measured patch with the cyan that belongs to it.
std::string GetPairs(const BVString& document) {
  const BVColorChart chart(document);
  const BVMatrix lab = chart.GetData(kColorLab), cmyk = chart.GetData(kColorCMYK);
  std::string pairs;
  for (i32 i = 0; i < lab.GetCols(); ++i) {
    pairs += std::to_string(static_cast<int>(lab.Get(0, i)));
    // A chart without device values gives the lightness alone. A patch without them in a chart
    // that has some shows as "20=0".
    if (cmyk.GetCols() > 0) pairs += "=" + std::to_string(static_cast<int>(cmyk.Get(0, i)));
    pairs += " ";
  }
  // The rows of texts have to match the columns, also when targets were paired with measurements
  // or left out.
  EXPECT_EQ(chart.GetInfo().GetSamples().GetCount(), lab.GetCols());
  return pairs;
}

TEST(CxFReader, DeviceValuesStayWithTheirPatch) {
  const std::string kSpecs = MakeSpec("dev", "") + MakeSpec("lab", "<Model>X</Model>");
  // A zero leaves the element out, which is how the cases make objects with a measurement or
  // device values alone.
  const auto object = [](const char* id, int lightness, int cyan) {
    return MakeObject(
        id, (lightness ? MakeLab("lab", lightness) : "") + (cyan ? MakeCMYK("dev", cyan) : ""));
  };
  const struct {
    std::string objects;
    // In the fourth case c has device values alone and shares no identifier. As a has its own
    // cyan, nothing is paired by order, and b stays at 0. In the fifth nobody has a partner by
    // identifier, so the order decides; in the sixth the identifiers do, though the order differs.
    const char* pairs;
  } kCases[] = {
      {object("a", 10, 1) + object("b", 20, 2), "10=1 20=2 "},
      {object("a", 10, 1) + object("a", 20, 2), "10=1 20=2 "},  // one identifier, two patches
      {object("a", 10, 0) + object("b", 20, 2), "10=0 20=2 "},
      {object("a", 10, 1) + object("b", 20, 0) + object("c", 0, 3), "10=1 20=0 "},
      // A chart and its measurements as objects of their own.
      {object("t1", 0, 1) + object("t2", 0, 2) + object("m1", 10, 0) + object("m2", 20, 0),
       "10=1 20=2 "},
      {object("b", 0, 2) + object("a", 0, 1) + object("a", 10, 0) + object("b", 20, 0),
       "10=1 20=2 "},
  };
  for (const auto& [objects, pairs] : kCases) {
    EXPECT_EQ(GetPairs(MakeDocument(objects, kSpecs)), pairs) << objects;
  }
  // Some documents lack the specification that device values refer to.
  const std::string measured = MakeSpec("lab", "<Model>X</Model>");
  EXPECT_EQ(GetPairs(MakeDocument(object("a", 10, 1) + object("b", 20, 2), measured)),
            "10=1 20=2 ");
}

TEST(CxFReader, ChannelsAreFoundByTheirNames) {
  // A range of 1023 is brought to 255, so 341 becomes 85. Lab channels are found by name in either
  // case and any order, while the nameless values of XYZ go by their order and the fourth is
  // dropped. An empty spot colour still takes a channel, with 0.
  const struct {
    const char* element;
    u32 type;
    std::vector<double> values;
  } kCases[] = {
      {"<cc:ColorRGB><cc:MaxRange>1023</cc:MaxRange><cc:R>1023</cc:R><cc:G>0</cc:G>"
       "<cc:B>341</cc:B></cc:ColorRGB>",
       kColorRGB,
       {255, 0, 85}},
      {"<ColorCIELab><b>3</b><!-- --><a>2</a><L>1</L></ColorCIELab>", kColorLab, {1, 2, 3}},
      {"<ColorCIELuv><Luv_L>1</Luv_L><Luv_u>2</Luv_u><Luv_v>3</Luv_v></ColorCIELuv>",
       kColorLuv,
       {1, 2, 3}},
      {"<ColorCIEXYZ><v>1</v><v>2</v><v>3</v><v>4</v></ColorCIEXYZ>", kColorXYZ, {1, 2, 3}},
      {"<ColorEmissiveCIEXYZ><X>1</X><Y>2</Y><Z>3</Z></ColorEmissiveCIEXYZ>", kColorXYZ, {1, 2, 3}},
      {"<ColorCMYKPlusN><Cyan>1</Cyan><Magenta>2</Magenta><Yellow>3</Yellow><Black>4</Black>"
       "<SpotColor><Name>Red</Name><Percentage>5</Percentage></SpotColor><SpotColor/>"
       "</ColorCMYKPlusN>",
       FourCC("6CLR"),
       {1, 2, 3, 4, 5, 0}},
  };
  for (const auto& [element, type, values] : kCases) {
    const BVColorChart chart(MakeDocument(MakeObject("a", element)));
    const BVMatrix data = chart.GetData(type);
    ASSERT_EQ(data.GetRows(), static_cast<i32>(values.size())) << element;
    for (i32 i = 0; i < data.GetRows(); ++i) {
      EXPECT_DOUBLE_EQ(data.Get(i, 0), values[static_cast<size_t>(i)]) << element;
    }
  }
}

TEST(CxFReader, DamagedAndHostileDocumentsAreErrors) {
  std::string deep, inks = "<ColorCustom>";
  // A hundred thousand open elements would exhaust the stack of a reader that descends without a
  // limit, and 2000 inks are more than a colour type can have.
  for (int i = 0; i < 100000; ++i) deep += "<a>";
  for (int i = 0; i < 2000; ++i) inks += "<SpotColor/>";
  const std::string kCases[] = {
      "<ReflectanceSpectrum/>",
      "<ReflectanceSpectrum>0.1 0.2 x 0.4</ReflectanceSpectrum>",
      "<ReflectanceSpectrum>0.1 nan 0.3</ReflectanceSpectrum>",
      "<ReflectanceSpectrum StartWL='2000000000'>0.1 0.2 0.3</ReflectanceSpectrum>",
      inks + "</ColorCustom>",
      deep,
  };
  for (const std::string& values : kCases) {
    const BVString text = MakeDocument(MakeObject("a", values));
    EXPECT_THROW(BVColorChart{text}, BVError) << values.substr(0, 80);
    BVCxFReader reader;
    EXPECT_THROW(reader.LoadFromText(text, true), BVError);
    // After an error the reader must not keep objects from the part it had already read.
    EXPECT_FALSE(reader.HasObjects());
  }
  // Where there is anything else, an odd spectrum is left out.
  const BVColorChart rest(MakeDocument(MakeObject("a", MakeLab("", 50) + kCases[3])));
  EXPECT_EQ(rest.GetDataCount(), 1);
  EXPECT_EQ(rest.GetData(kClassCIE).Get(0, 0), 50);
  // An entity of a document's own is never expanded.
  const BVString name = "<!DOCTYPE x [<!ENTITY a 'aaaa'><!ENTITY b '&a;&a;&a;'>]>";
  const BVColorChart chart(
      MakeDocument(MakeObject("&b;", MakeLab("", 50))).Replace("<CxF>", name + "<CxF>"));
  EXPECT_STREQ(chart.GetSampleInfo(Info::kSampleID, 0).CStr(), "b;");
}

}  // namespace
