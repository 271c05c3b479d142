#include "convert/job/SpotColorReportTool.h"

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "base/settings/Language.h"
#include "color/space/Colors.h"
#include "convert/job/Job.h"
#include "image/codec/PixMapTiff.h"
#include "pdf/document/Info.h"
#include "report/TextWriter.h"
#include "spot/SpotColorsMgr.h"

namespace {

constexpr char kPress[] = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

BVPtr<BVSpotColorsLib> NewLibrary(const char* libraryName, const BVArray<BVString>& colors) {
  const BVPtr<BVSpotColorsLib> library = BVNew<BVSpotColorsLib>();
  library->SetName(libraryName);
  for (i32 i = 0; i < colors.GetCount(); ++i) {
    BVSpotColor color(colors[i]);
    color.SetColor(BVColors::MakeColor(kColorLab, 50 + 5 * i, 40 - 20 * i, 30));
    library->AddItemCopy(color);
  }
  return library;
}

// A document with the colours of the library "House" and an unknown one.
class SpotReportJob : public TestFolder {
 protected:
  SpotReportJob() {
    BVSpotColorsMgr::Get()->AddLibrary(library);
    WriteSpotColorTestPDF(*NewLibrary("Document", {"House Red", "House Blue", "Stranger"}), input,
                          kColorCMYK);
    AddConfiguration("Press");
    AddConfiguration("Strict", {"UndefinedSpotColorHandling", "2"});
    AddConfiguration("Plain", {"SpotColorsConversion", "2"});
  }

  void AddConfiguration(const char* name, const BVArray<BVString>& other = {}) {
    BVConfiguration& configurations = server.GetConfigurations();
    configurations.SelectPreset(name);
    configurations.SetString(key::Name, name);
    configurations.SetString(key::SpotColorsConversion, "3");
    configurations.SetString(key::PreferedSpotColorsLibs, "House");
    configurations.SetString(key::DstProfile, kPress);
    if (other.GetCount()) configurations.SetString(other[0], other[1]);
  }

  // The name of the file that was written.
  std::string Run(const char* format, const char* names, BVProgress* progress = nullptr) {
    BVDataBase settings;
    settings.SetInt("ConfigurationType", BVConfiguration::kReportJob);
    settings.SetString("Format", format);
    settings.SetString("Configurations", names);
    settings.SetInt("SpotColorReportFlags", 7);
    const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
    ConversionJob job{.server = server,
                      .trafoCache = *cache,
                      .input = input,
                      .outputs = {BVFileSpec((folder + "out.pdf").c_str())},
                      .progress = progress};
    ConvertFile(job, settings);
    return job.outputs[0].GetName().CStr();
  }

  const BVFileSpec input{(folder + "in.pdf").c_str()};
  const BVPtr<BVSpotColorsLib> library = NewLibrary("House", {"House Red", "House Blue"});
  BVColorServer server;
};

TEST_F(SpotReportJob, Formats) {
  const struct {
    const char *format, *name, *text;
  } kCases[] = {{"", "out.pdf", "%PDF"},
                {"HTML", "out.html", ">House Red<"},
                {"XML", "out.xml", "key=\"House Red\""},
                {"Text", "out.txt", "\nHouse Red"},
                {"CGATS.17", "out.txt", "\n\"House Red\"\t"},
                {"CxF", "out.cxf", "Name=\"House Red\""},
                {"else", "out.pdf", "%PDF"}};
  for (const auto& c : kCases) {
    EXPECT_EQ(Run(c.format, "Press"), c.name);
    EXPECT_NE(Text(c.name).find(c.text), std::string::npos) << c.format;
  }
}

// The host asked for another name, so the second run has to know the first one's work. Titles are
// those of the host's language, and an empty report has no table.
TEST_F(SpotReportJob, ReportsReplaceTheLastOne) {
  BVStringDB texts;
  texts.GetStrings().SetString("SpotColorReportTitle/" + BVLanguage::GetLanguageCode(1), "Unsere");
  BVLanguage::GetInstance()->AddStringDB(texts);
  BVLanguage::GetInstance()->SetLanguage(1);
  for (const char* format : {"HTML", "XML", "Text", "CGATS.17", "CxF"}) {
    const bool isMeasurement = *format == 'C';
    std::filesystem::remove(folder + "out.txt");
    for (const char* names : {"Press", isMeasurement ? "Press" : "Plain", "Press"}) {
      EXPECT_NO_THROW(Run(format, names)) << format;
    }
  }
  BVLanguage::GetInstance()->SetLanguage(0);
}

// A section for each configuration that has something to tell, in the order of the list.
TEST_F(SpotReportJob, SeveralConfigurations) {
  Run("Text", "Strict\tPlain\tnone\tPress");
  const std::string text = Text("out.txt");
  const size_t strict = text.find("Configuration:        Strict"),
               press = text.find("Configuration:        Press");
  EXPECT_LT(strict, press);
  EXPECT_NE(press, std::string::npos);
  EXPECT_EQ(text.find("Plain"), std::string::npos);
  EXPECT_LT(text.find("Unknown spot color: Stranger"), press) << text;
  EXPECT_GT(text.find("House Red"), press);

  Run("CGATS.17", "Strict\tPress\tPress");
  const std::string tables = Text("out.txt");
  EXPECT_EQ(tables.find("Strict"), std::string::npos);
  EXPECT_NE(tables.find("TABLE_DESCRIPTOR"), tables.rfind("TABLE_DESCRIPTOR"));
  EXPECT_ERROR(1, Run("CxF", "Press\tPress"));
  EXPECT_ERROR(79, Run("CxF", "Strict"));
}

// Every format says why there is nothing in it; measurements cannot.
TEST_F(SpotReportJob, NothingToReport) {
  AddConfiguration("Unknown", {"PreferedSpotColorsLibs", "nowhere"});
  for (const char* format : {"HTML", "XML", "Text"}) {
    const std::string name = Run(format, "Plain");
    EXPECT_NE(Text(name).find("None of the chosen configurations"), std::string::npos) << format;
    EXPECT_NE(Text(Run(format, "Strict")).find("Unknown spot color: Stranger"), std::string::npos);
    WriteSpotColorTestPDF(*NewLibrary("Empty", {}), input, kColorCMYK);
    EXPECT_NE(Text(Run(format, "Press")).find("finds no spot colors"), std::string::npos) << format;
    WriteSpotColorTestPDF(*NewLibrary("Document", {"Stranger"}), input, kColorCMYK);
  }
  std::filesystem::remove(folder + "out.txt");
  EXPECT_ERROR(59, Run("CGATS.17", "Plain"));
  EXPECT_ERROR(59, Run("CGATS.17", "Unknown"));  // alternate colours alone
  EXPECT_FALSE(Exists("out.txt"));
}

// Without the profile of the document's other colours, nothing leads to a device for gray.
TEST_F(SpotReportJob, ColorsThatStayAreNoResults) {
  constexpr char kGray[] = "/usr/share/color/icc/ghostscript/default_gray.icc";
  AddConfiguration("Gray", {key::DstProfile, kGray});
  server.GetConfigurations().SetString(key::DocumentColorSpace, kGray);
  Run("Text", "Gray");
  const std::string text = Text("out.txt");
  EXPECT_NE(text.find("stay as they are:\r\nHouse Blue\r\nHouse Red\r\n"), std::string::npos)
      << text;
}

TEST_F(SpotReportJob, NamesThatDifferInCaseAreOneColor) {
  WriteSpotColorTestPDF(*NewLibrary("Document", {"Stranger", "STRANGER"}), input, kColorCMYK);
  Run("Text", "Press");
  EXPECT_EQ(Text("out.txt").find("stay as they are"), std::string::npos) << Text("out.txt");
}

TEST_F(SpotReportJob, CanBeCancelled) {
  struct : BVProgress {
    void SetProgress(double) override { BVRaise(BVError::Cancel, "SpotReportJob", __LINE__); }
    void SetStatusText(const BVString&) override {}
  } progress;
  EXPECT_ERROR(56, Run("PDF", "Press", &progress));
  EXPECT_FALSE(Exists("out.pdf"));
}

TEST_F(SpotReportJob, AWholeLibrary) {
  BVSpotColorReportTool tool(server);
  BVDataBase settings;
  settings.SetString("Configurations", "Press");
  tool.ReadSettings(settings);
  const BVPtr<BVSpotColorsLib> other = NewLibrary("Other", {"Z", "Gr\xC3\xBCn", "A"});
  BVSpotColorsMgr::Get()->AddLibrary(other);
  tool.SetSpotColorsLib(other);
  BVTextWriter writer;
  tool.WriteReport(writer, nullptr);
  const std::string text = writer.GetOutputText().CStr();
  const size_t z = text.find("\nZ "), green = text.find("\nGr\xC3\xBCn "), a = text.find("\nA ");
  EXPECT_LT(z, green) << text;
  EXPECT_LT(green, a);
  EXPECT_NE(a, std::string::npos);
}

TEST_F(SpotReportJob, LibrariesAsDocuments) {
  const BVPtr<BVSpotColorsLib> colors = BVNew<BVSpotColorsLib>();
  BVSpotColor color("Lime");
  color.SetColor(BVVector(4, kColorCMYK, 12.5, 0, 99.4, 0));
  colors->AddItemCopy(color);
  WriteSpotColorTestPDF(*colors, input, kColorCMYK);
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(BVNew<BVFile>(input, BVFile::kRead));
  PDFInfo info;
  info.Analyze(document);
  const BVVector shown =
      info.FindColorSpacesWithColorant("Lime", kColorCMYK, PDFInfo::kAllSources, false);
  EXPECT_STREQ(BVColors::ColorToString(shown, "%.0f ").CStr(), "13 0 99 0");
}

// Also where nothing says which colour space the picture was made for.
TEST_F(SpotReportJob, SpotChannelsOfPictures) {
  BVPhotoShopImageResource resources;
  resources.SetChannelNames({"House Red"});
  resources.SetDisplayInfo({{{}, 100, PhotoShopDisplayInfo::kSpot}});
  BVPixMapTiff picture;
  picture.Create(1, 1, FourCC("5CLR"));
  picture.SetImageResources(&resources);
  const BVFileSpec file((folder + "in.tif").c_str());
  picture.Write(file);

  BVSpotColorReportTool tool(server);
  BVDataBase settings;
  settings.SetString("Configurations", "Press");
  tool.ReadSettings(settings);
  tool.SetSourceFile(file);
  BVTextWriter writer;
  tool.WriteReport(writer, nullptr);
  EXPECT_GE(writer.GetOutputText().Find("\nHouse Red  House "), 0) << writer.GetOutputText().CStr();
}

}  // namespace
