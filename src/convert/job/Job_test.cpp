// Whole jobs, from the configuration to the file.
#include "convert/job/Job.h"

#include <chrono>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <regex>
#include <set>
#include <sstream>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <utility>

#include "base/core/Error_test.h"
#include "base/core/JobMemory.h"
#include "base/platform/Platform.h"
#include "base/platform/Platform_test.h"
#include "base/platform/Ticks.h"
#include "base/settings/GlobalSettings.h"
#include "color/space/Colors.h"
#include "convert/job/PDFRasterizer.h"
#include "convert/job/QRun.h"
#include "image/ChannelResources.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/PixMapJpeg.h"
#include "image/codec/PixMapPSD.h"
#include "image/codec/PixMapTiff.h"
#include "match/ICCTrafoMgr.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"

namespace {

// Ends in a slash, since the names of profiles are appended to it directly. The tests need these
// files installed on the machine.
const std::string kProfiles = "/usr/share/color/icc/ghostscript/";

// Each test works in a folder of its own and has its own server, settings and report. Set changes
// the settings, Run converts one file by them, and the test then compares the returned text, the
// written file and the report. Settings add up within a test: what one step sets is still there
// for the next, unless it is set again or the whole database is replaced.
class Jobs : public TestFolder {
 protected:
  // RGB becomes CMYK, and other colours stay.
  Jobs() {
    // Keys are put together from a setting and a kind of content, such as ConversionRGBImage.
    // Gray, CMYK and Lab have no such entries here, so a test that wants them converted sets both
    // the conversion and the source profile.
    for (const char* kind : {"RGBImage", "RGBVector"}) {
      Set(BVString("Conversion") + kind, "2");
      Set(BVString("SrcProfile") + kind, (kProfiles + "srgb.icc").c_str());
      Set(BVString("Mode") + kind, "Relative Colorimetric");
    }
    Set("ConvertVector", "1");
    Set("DocumentConversion", "2");
    Set("DocumentConversionMode", "Relative Colorimetric");
    Set("DstProfile", (kProfiles + "default_cmyk.icc").c_str());
    Set("SpotColorsConversion", "2");
    Set("PageCompressionMethod", "None");
  }

  void Set(const BVString& key, const BVString& value) { configuration.SetString(key, value); }

  // The name of the file that was written.
  std::string Run(const std::string& input, const std::string& output) {
    // Transforms and report are new for each call, so that nothing an earlier run computed or told
    // can reach this one. Server and settings are those of the test and last longer.
    const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
    report = BVReport();
    ConversionJob job{.server = server,
                      .trafoCache = *cache,
                      .input = BVFileSpec((folder + input).c_str()),
                      .outputs = {BVFileSpec((folder + output).c_str())},
                      .report = &report};
    // An error is turned into the returned text. A test thus has one string to look at: the name
    // of the file after a success, the words of the error otherwise. Comparing it with the
    // expected name also shows the reason when a run fails.
    try {
      ConvertFile(job, configuration);
    } catch (const BVError& error) {
      return error.GetText();
    }
    // Taken from the job and not from the argument, because ConvertFile may put another name
    // there: "h.ppm" can come back as "h.tif".
    return job.outputs[0].GetName().CStr();
  }

  // A picture of two pixels whose XMP has these attributes.
  void WriteDescribedPicture(const char* name, const std::string& attributes, i32 orientation = 1) {
    // The attributes go into rdf:Description as they are. A caller who uses other prefixes than
    // photoshop has to declare them in the same text.
    const std::string xmp =
        "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF xmlns:rdf="
        "'http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description xmlns:photoshop="
        "'http://ns.adobe.com/photoshop/1.0/' " +
        attributes + "/></rdf:RDF></x:xmpmeta>";
    BVPhotoShopImageResource resources;
    resources.SetData(resources.kXMP, BVArray<u8>(reinterpret_cast<const u8*>(xmp.data()),
                                                  static_cast<i32>(xmp.size())));
    BVPixMapTiff picture;
    picture.Create(2, 1, kColorRGB);
    picture.SetImageResources(&resources);
    picture.SetOrientation(orientation);
    picture.Write(BVFileSpec((folder + name).c_str()));
  }

  // What was set, under that name. The next settings are those of another configuration.
  void StoreConfiguration(const char* name) {
    // The preset is selected first, since the two calls after it act on the selected one. Its key
    // is the same for each call, so a second call in one test would write into the same preset;
    // other settings refer to it by the name. The emptied settings also lack what the constructor
    // had set.
    BVConfiguration& configurations = server.GetConfigurations();
    configurations.SelectPreset("key");
    configurations.SetCurrentData(configuration);
    configurations.SetString(key::Name, name);
    configuration = BVDataBase();
  }

  // Opens the written file anew and returns the content of one page, counted from 0. It serves
  // pages whose Contents is a single stream. A page that does not exist raises an error, which one
  // test relies on.
  std::string GetPage(const std::string& name, i32 page) {
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(Text(name)));
    return ReadData(GetPDFPages(document.Get())[page].DictGet("Contents"_pdf));
  }

  // Keeps the presets that a configuration can name. What Run hands to the job is `configuration`
  // below, which need not be stored here.
  BVColorServer server;
  BVDataBase configuration;
  BVReport report;
};

// An image whose colours stay is written as what its name says, too.
TEST_F(Jobs, ImagesThatAreNotConverted) {
  BVPixMapTiff gray;
  gray.Create(3, 2, kColorGray);
  gray.SetPixel(1, 1, BVVector(1, kColorGray, 60));
  gray.Write(BVFileSpec((folder + "in.tif").c_str()));
  // Each output is the input of the next turn, so that the gray picture passes through all these
  // formats and each reader gets what another writer made. The step from e.psd to f.psd stays
  // within one format. A distance of 5 is allowed because JPEG does not keep samples exactly.
  std::string from = "in.tif";
  for (const std::string to : {"a.psd", "b.jpg", "c.jp2", "d.tif", "e.psd", "f.psd", "g.tif"}) {
    EXPECT_EQ(Run(from, to), to);
    const BVFileSpec file((folder + to).c_str());
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    image->Read(file);
    EXPECT_EQ(image->GetColorType(), kColorGray) << to;
    EXPECT_NEAR(image->GetPixel(1, 1)[0], 60, 5) << to;
    from = to;
  }
  // Nor is it packed anew.
  Run("b.jpg", "same.jpg");
  EXPECT_EQ(Text("same.jpg"), Text("b.jpg"));

  // Portable maps have gray and RGB.
  BVPixMapTiff color;
  color.Create(3, 2, kColorRGB);
  color.Write(BVFileSpec((folder + "rgb.tif").c_str()));
  // The RGB picture becomes CMYK, for which these maps have no place, so the job writes a TIFF
  // file and returns that name. The second turn may replace h.tif because the first one made it.
  // On the next line h.tif is CMYK from the start and ends the same way, while the gray a.psd fits
  // into a .pgm.
  for (const std::string name : {"h.ppm", "h.pnm"}) EXPECT_EQ(Run("rgb.tif", name), "h.tif");
  EXPECT_EQ(Run("h.tif", "i.ppm"), "i.tif");
  EXPECT_EQ(Run("a.psd", "i.pgm"), "i.pgm");

  // What no JPEG file can hold stays in the format that it has.
  BVPixMapTiff lab;
  lab.Create(1, 1, kColorLab);
  lab.Write(BVFileSpec((folder + "lab.tif").c_str()));
  EXPECT_EQ(Run("lab.tif", "x.jpg"), "x.tif");
  EXPECT_EQ(report.GetValue("OutputFile"), "x.tif");
  // JPEG is now asked for by the setting and not by the name. Lab still cannot be written so, but
  // a PSD file holds it, and the name x.psd stays.
  Set("ImageCompressionMethod", "JPEG");
  EXPECT_EQ(Run("lab.tif", "x.psd"), "x.psd");
}

// A name that the host chose stays, and the report tells what some programs cannot open.
TEST_F(Jobs, SizesThatAFormatLacksAreTold) {
  // The widths stand on both sides of each limit: 30000 pass without a word and 30001 bring a
  // warning for PSD but none for PSB; 65500 fit a JPEG file and 65501 are refused. `answer` is
  // searched for in what Run returns, so that in the last case it is a piece of the error text and
  // no name.
  const struct {
    i32 width;
    const char* output;
    const char* answer;
    bool isWarned;
  } cases[] = {{30000, "a.psd", "a.psd", false},
               {30001, "a.psd", "a.psd", true},
               {30001, "a.psb", "a.psb", false},
               {65500, "a.jpg", "a.jpg", false},
               {65501, "a.jpg", "65500 x 65500 pixels", false}};
  for (const auto& test : cases) {
    BVPixMapTiff image;
    image.Create(test.width, 1, kColorRGB);
    image.Write(BVFileSpec((folder + "in.tif").c_str()));
    EXPECT_NE(Run("in.tif", test.output).find(test.answer), std::string::npos) << test.width;
    // With no warnings the index is -1, and the test for `last >= 0` keeps it from being used.
    const i32 last = report.GetListCount("Warning") - 1;
    const bool isWarned = last >= 0 && report.GetListValue("Warning", last).Find("a PSB") >= 0;
    EXPECT_EQ(isWarned, test.isWarned) << test.width;
  }
}

// What is right stays as it is, with all pages and layers; only the profile may be another.
TEST_F(Jobs, PicturesWhoseColorsAreRightAreCopied) {
  // Source and destination are the same CMYK profile, so no sample has to change and the job can
  // hand the file on as it is.
  Set("ConversionCMYKImage", "2");
  Set("SrcProfileCMYKImage", (kProfiles + "default_cmyk.icc").c_str());
  for (const std::string extension : {".jpg", ".psd", ".tif"}) {
    const std::string from = "in" + extension, to = "out" + extension;
    const BVPtr<BVPixMap> image = NewPixMapForFile(BVFileSpec((folder + from).c_str()));
    image->Create(40, 30, kColorCMYK);
    // 40 x 30 pixels with four inks are 4800 samples. The squares give an uneven pattern, which a
    // second JPEG compression would alter. The largest, 4799 x 4799, is about 23 million and still
    // fits an i32.
    for (i32 i = 0; i < 4800; ++i) image->LockWrite()[i] = static_cast<u8>(i * i / 7);
    image->Write(BVFileSpec((folder + from).c_str()));
    // What only other programs know stands there as well.
    const std::string file = Text(from) + "more";
    // Readers skip what follows the picture, but decoding and writing it anew would lose these
    // bytes. If they are still there, the file was copied.
    Put(from, file);
    Set("EmbedDstProfile", "0");
    EXPECT_EQ(Run(from, to), to);
    EXPECT_EQ(Text(to), file);
    EXPECT_EQ(report.GetListCount("Warning"), 0) << report.GetListValue("Warning", 0).CStr();

    // Now the profile has to go in, so that the file cannot stay equal. The bytes behind the
    // picture must survive all the same, and the decoded samples must match those of the source
    // exactly, in JPEG too, where packing them again would change them.
    Set("EmbedDstProfile", "1");
    EXPECT_EQ(Run(from, to), to);
    const std::string tagged = Text(to);
    EXPECT_NE(tagged.find("more"), std::string::npos);
    EXPECT_EQ(report.GetListCount("NEW.EmbeddedProfiles"), 1);
    image->Read(BVFileSpec((folder + from).c_str()));
    const BVPtr<BVPixMap> result = NewPixMapForFile(BVFileSpec((folder + to).c_str()));
    result->Read(BVFileSpec((folder + to).c_str()));
    EXPECT_TRUE(result->GetProfile(true));
    EXPECT_EQ(std::memcmp(result->LockRead(), image->LockRead(), 4800), 0) << extension;
    // Once more, and there is nothing left to do.
    EXPECT_EQ(Run(to, from), from);
    EXPECT_EQ(Text(from), tagged);
  }
}

// Neither transparency nor a selection changes what the colours beside it become.
TEST_F(Jobs, MasksChangeNoColors) {
  // ApplyEmbedded lets the profile inside a picture go before the one that is set. Each case below
  // embeds another profile than the set one: ps_gray against sgray, esrgb against srgb, ps_cmyk
  // against default_cmyk. If an extra channel made the job pass over the embedded profile, the
  // colours of the two runs would differ.
  for (const char* kind : {"GrayImage", "CMYKImage", "RGBImage"}) {
    Set(BVString("Conversion") + kind, "2");
    Set(BVString("ApplyEmbedded") + kind, "1");
    Set(BVString("Mode") + kind, "Relative Colorimetric");
  }
  Set("SrcProfileGrayImage", (kProfiles + "sgray.icc").c_str());
  Set("SrcProfileCMYKImage", (kProfiles + "default_cmyk.icc").c_str());
  Set("DstProfile", (kProfiles + "srgb.icc").c_str());
  const struct {
    BVInkColorSpace colors;
    const char* profile;
  } cases[] = {{BVInkColorSpace("Black"), "ps_gray.icc"},
               {BVInkColorSpace::MakeRGB(), "esrgb.icc"},
               {BVInkColorSpace::MakeCMYK(), "ps_cmyk.icc"}};
  // Writes a single pixel with the samples 90, 110, 130 and so on, converts it and returns the
  // result. An extra channel comes last, so the colours before it have the same samples as in the
  // picture without it.
  const auto convert = [&](const char* profile, const BVInkColorSpace& channels, u32 type,
                           const std::string& name) {
    const BVFileSpec in((folder + "in" + name).c_str()), out((folder + "out" + name).c_str());
    const BVPtr<BVPixMap> image = NewPixMapForFile(in);
    image->Create(1, 1, type);
    if (BVColors::IsNColorType(type)) image->SetChannelNames(channels);
    for (i32 i = 0; i < image->GetChannelCount(); ++i) {
      image->LockWrite()[i] = static_cast<u8>(90 + 20 * i);
    }
    image->SetProfile(BVProfileSpec(BVFileSpec((kProfiles + profile).c_str())).GetProfile().Get());
    BVPhotoShopImageResource resources;
    resources.SetChannelNames({"Alpha 1"});
    resources.SetDisplayInfo({PhotoShopDisplayInfo()});
    image->SetImageResources(&resources);
    image->Write(in);
    EXPECT_EQ(Run("in" + name, "out" + name), "out" + name);
    EXPECT_EQ(report.GetListCount("Warning"), 0) << report.GetListValue("Warning", 0).CStr();
    const BVPtr<BVPixMap> result = NewPixMapForFile(out);
    result->Read(out);
    return result;
  };
  for (const auto& test : cases) {
    BVInkColorSpace channels = test.colors;
    // The mask goes behind the colours, which keeps their indices the same in both pictures.
    channels.AddChannel("Alpha 1");
    // Two channels can only be Black and the mask, and the picture without the mask is then
    // written as plain gray. RGB and CMYK take their type from their channels.
    const u32 plain =
        channels.GetChannelCount() == 2 ? u32{kColorGray} : test.colors.GetColorType();
    for (const std::string name : {".psd", ".tif"}) {
      const BVPtr<BVPixMap> alone = convert(test.profile, test.colors, plain, name);
      const BVPtr<BVPixMap> masked = convert(test.profile, channels, channels.GetColorType(), name);
      // The destination is RGB, so a masked result has three colours and the mask at index 3,
      // whatever the source had. The mask keeps its value: 110 beside gray, 150 beside RGB, 170
      // beside CMYK.
      ASSERT_EQ(masked->GetChannelCount(), 4) << test.profile << name;
      for (i32 i = 0; i < 3; ++i) EXPECT_EQ(masked->LockRead()[i], alone->LockRead()[i]);
      EXPECT_EQ(masked->LockRead()[3], 90 + 20 * test.colors.GetChannelCount());
    }
  }
}

// Inks and masks come out under their names, whatever these are, and change no colours beside them.
TEST_F(Jobs, ChannelsMayHaveAnyNames) {
  for (const char* kind : {"GrayImage", "CMYKImage", "LabImage"}) {
    Set(BVString("Conversion") + kind, "2");
    Set(BVString("Mode") + kind, "Relative Colorimetric");
  }
  Set("SrcProfileGrayImage", (kProfiles + "sgray.icc").c_str());
  Set("SrcProfileCMYKImage", (kProfiles + "ps_cmyk.icc").c_str());
  Set("SrcProfileLabImage", "Default Lab Profile");
  // The first pair is the measure for the others. The rest would cause trouble wherever a name
  // serves as a key: names of process inks, two that differ only in case and punctuation, empty
  // ones, All and None, which mean something special in PDF, and one name twice.
  const BVArray<BVString> names[] = {{"Gold", "Silver"}, {"Black", "Yellow"}, {"Spot 1", "SPOT_1"},
                                     {"", ""},           {"All", "None"},     {"Cyan", "Cyan"}};
  const auto convert = [&](const BVInkColorSpace& colors, const BVArray<BVString>& extras,
                           u8 lastKind, const std::string& extension) {
    BVInkColorSpace channels = colors;
    channels.AddChannels(BVInkColorSpace(extras), true);
    BVPhotoShopImageResource resources;
    resources.SetChannelNames(extras);
    // Both extras have the same gold, and the second one's kind changes with the caller: an ink in
    // one run, a selection in the other.
    const PhotoShopColor gold = PhotoShopColorFromColor(BVVector(3, kColorLab, 60, 0, 50));
    resources.SetDisplayInfo({{gold, 100, PhotoShopDisplayInfo::kSpot}, {gold, 100, lastKind}});
    BVPixMapPSD picture;
    picture.Create(1, 1, channels.GetColorType());
    picture.SetChannelNames(channels);
    picture.SetImageResources(&resources);
    for (i32 i = 0; i < channels.GetChannelCount(); ++i) {
      picture.LockWrite()[i] = static_cast<u8>(90 + 20 * i);
    }
    // Black with two extras has the type of a picture with three channels, so that the file has to
    // be told separately that its colours are gray.
    if (colors.GetChannelCount() == 1) picture.SetColorMode(kPSDGray);
    picture.Write(BVFileSpec((folder + "in.psd").c_str()));
    EXPECT_EQ(Run("in.psd", "out" + extension), "out" + extension);
    const BVFileSpec out(("out" + extension).insert(0, folder).c_str());
    const BVPtr<BVPixMap> result = NewPixMapForFile(out);
    result->Read(out);
    return result;
  };
  for (const BVInkColorSpace& colors : {BVInkColorSpace("Black"), BVInkColorSpace::MakeRGB(),
                                        BVInkColorSpace::MakeCMYK(), MakeLabChannels()}) {
    for (const u8 lastKind : {PhotoShopDisplayInfo::kSpot, PhotoShopDisplayInfo::kSelected}) {
      for (const std::string extension : {".psd", ".tif"}) {
        // The result with ordinary names, for the same colours, kind and format. Each of the name
        // pairs has to give the same pixel; an extra taken for a process ink by its name would
        // shift it.
        const BVPtr<BVPixMap> usual = convert(colors, names[0], lastKind, extension);
        for (const BVArray<BVString>& extras : names) {
          const BVPtr<BVPixMap> result = convert(colors, extras, lastKind, extension);
          const std::string where =
              extension + " " + std::to_string(colors.GetChannelCount()) + extras.GetAt(0).CStr();
          EXPECT_EQ(result->GetPixel(0, 0), usual->GetPixel(0, 0)) << where;
          const BVArray<BVString> all = result->GetChannelNames().GetChannelNames();
          // The extras are the last two channels, whatever the colours before them have become:
          // `count - 2` is the first and `count - 1` the second. Three is the least, as at least
          // one colour must stand before them.
          ASSERT_GE(all.GetCount(), 3) << where;
          for (i32 i = 0; i < 2; ++i) {
            EXPECT_STREQ(all.GetAt(all.GetCount() - 2 + i).CStr(), extras.GetAt(i).CStr()) << where;
          }
        }
      }
    }
  }
}

// Also where no colour is converted, and in what the report tells of them.
TEST_F(Jobs, InksOfOneNameAreCalledSo) {
  BVInkColorSpace channels = BVInkColorSpace::MakeCMYK();
  // Channels 4 and 5 are both called Gold, and channel 6 is "black" beside the process ink
  // "Black". All three have to come back under just these names.
  channels.AddChannels(BVInkColorSpace("Gold", "Gold", "black"), true);
  BVPixMapTiff picture;
  picture.Create(1, 1, channels.GetColorType());
  picture.SetChannelNames(channels);
  picture.SetKeepExtraChannels(true);  // it names its inks as other programs do
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Set("DstProfile", (kProfiles + "srgb.icc").c_str());
  EXPECT_EQ(Run("in.tif", "out.psd"), "out.psd");
  BVPixMapPSD result;
  result.Read(BVFileSpec((folder + "out.psd").c_str()));
  for (i32 i = 4; i < 7; ++i) {
    EXPECT_EQ(result.GetChannelNames().GetChannelName(i), channels.GetChannelName(i));
  }
  // Searches the whole report, as text, for names told apart by a number: "Gold 6" would be the
  // sixth channel and "black 7" the seventh. The larger of the two positions is -1 only if neither
  // is found. The search for "Gold" comes first because a report that says nothing of inks would
  // pass as well.
  const auto findMadeName = [this] {
    BVDataBase told;
    report.CopyTo(&told);
    EXPECT_GE(told.ToText().Find("Gold"), 0);
    return std::max(told.ToText().Find("Gold 6"), told.ToText().Find("black 7"));
  };
  EXPECT_EQ(report.GetListValue("SpotColors", 1), "Gold");
  EXPECT_EQ(findMadeName(), -1);
  // The first run left CMYK alone. This one converts it, which is another way through the job on
  // which such names must not get out either.
  Set("ConversionCMYKImage", "2");
  Set("SrcProfileCMYKImage", (kProfiles + "default_cmyk.icc").c_str());
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
  EXPECT_EQ(findMadeName(), -1);
}

// A spot colour that the picture shows by process inks is these inks on the same press.
TEST_F(Jobs, SpotChannelsLookAsTheyDoInPrint) {
  const BVVector teal(4, kColorCMYK, 100, 0, 40, 0);
  BVPhotoShopImageResource resources;
  resources.SetChannelNames({"Teal"});
  resources.SetDisplayInfo({{PhotoShopColorFromColor(teal), 100, PhotoShopDisplayInfo::kSpot}});
  BVPixMapTiff picture;
  picture.Create(1, 1, FourCC("5CLR"));
  picture.SetImageResources(&resources);
  // Index 4 is the spot channel behind the four process inks. The pixel thus has Teal in full and
  // no process ink at all.
  BVVector solid(5, FourCC("5CLR"));
  solid[4] = 100;
  picture.SetPixel(0, 0, solid);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Set("ConversionCMYKImage", "2");
  Set("SrcProfileCMYKImage", (kProfiles + "default_cmyk.icc").c_str());
  // With this setting the spot ink goes into the process inks. Both sides have the same press
  // profile, so Teal at 100 has to come out as its own recipe, 100, 0, 40 and 0, but for rounding.
  Set("SpotColorsConversion", "3");
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
  picture.Read(BVFileSpec((folder + "out.tif").c_str()));
  EXPECT_LT(MaxDistance(picture.GetPixel(0, 0), teal), 1) << picture.GetPixel(0, 0).ToText().CStr();
  // On a screen its paper is white.
  Set("DstProfile", (kProfiles + "srgb.icc").c_str());
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
  picture.Read(BVFileSpec((folder + "out.tif").c_str()));
  EXPECT_LT(MaxDistance(picture.GetPixel(0, 0), BVVector(3, kColorRGB, 0, 172.5, 174.9)), 8);
  // It stays when the process inks do.
  Set("ConversionCMYKImage", "0");
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
  picture.Read(BVFileSpec((folder + "out.tif").c_str()));
  EXPECT_LT(MaxDistance(picture.GetPixel(0, 0), solid), 1);
}

// Colours without a device look as they do in the picture.
TEST_F(Jobs, SpotChannelsBecomeLab) {
  const BVVector gold(3, kColorLab, 60, -20, 50);
  BVPhotoShopImageResource resources;
  resources.SetChannelNames({"Gold"});
  resources.SetDisplayInfo({{PhotoShopColorFromColor(gold), 100, PhotoShopDisplayInfo::kSpot}});
  BVPixMapTiff picture;
  picture.Create(3, 1, FourCC("5CLR"));
  picture.SetImageResources(&resources);
  // The three pixels have 100, 50 and 0 percent of the ink. The full one must give the Lab colour
  // that the picture names and the empty one white, 100, 0, 0. The half one lies somewhere
  // between, so the test sets bounds for it and no exact value.
  for (i32 i = 0; i < 3; ++i) {
    BVVector tint(5, FourCC("5CLR"));
    tint[4] = 100 - 50 * i;
    picture.SetPixel(i, 0, tint);
  }
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Set("ConversionCMYKImage", "2");
  Set("SrcProfileCMYKImage", (kProfiles + "default_cmyk.icc").c_str());
  Set("ModeCMYKImage", "Relative Colorimetric");
  Set("DstProfile", "Default Lab Profile");
  for (const char* mode : {"1", "3"}) {
    Set("SpotColorsConversion", mode);
    EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
    BVPixMapTiff result;
    result.Read(BVFileSpec((folder + "out.tif").c_str()));
    // The type must be plain Lab, with no ink left beside it, under both settings.
    ASSERT_EQ(result.GetColorType(), kColorLab);
    EXPECT_LT(MaxDistance(result.GetPixel(0, 0), gold), 1) << result.GetPixel(0, 0).ToText().CStr();
    const BVVector tint = result.GetPixel(1, 0);
    EXPECT_TRUE(tint[0] > 65 && tint[0] < 95 && tint[1] < -3 && tint[2] > 10)
        << tint.ToText().CStr();
    EXPECT_LT(MaxDistance(result.GetPixel(2, 0), BVVector(3, kColorLab, 100, 0, 0)), 1);
  }
}

// Without a profile RGB stays, and so do the inks beside it.
TEST_F(Jobs, SpotChannelsBesideRGBWithoutProfile) {
  BVInkColorSpace channels = BVInkColorSpace::MakeRGB();
  channels.AddChannel("Gold");
  BVPhotoShopImageResource resources;
  resources.SetChannelNames({"Gold"});
  const BVVector gold(3, kColorLab, 60, 0, 50);
  resources.SetDisplayInfo({{PhotoShopColorFromColor(gold), 100, PhotoShopDisplayInfo::kSpot}});
  BVPixMapPSD picture;
  picture.Create(1, 1, channels.GetColorType());
  picture.SetChannelNames(channels);
  picture.SetImageResources(&resources);
  u8* const samples = picture.LockWrite();
  // The samples 10, 70, 130 and 190 differ from channel to channel, so that an exchange of two
  // would show.
  for (i32 i = 0; i < 4; ++i) samples[i] = static_cast<u8>(60 * i + 10);
  SetResultChannels(picture, picture, channels.GetColorType(), channels, nullptr);
  picture.Write(BVFileSpec((folder + "in.psd").c_str()));
  // Reading the file back before the comparison makes `before` what a reader finds in it.
  // Otherwise a change made by writing alone would count against the job.
  picture.Read(BVFileSpec((folder + "in.psd").c_str()));
  const BVVector before = picture.GetPixel(0, 0);
  Set("SrcProfileRGBImage", "");
  // Four ways to treat spot colours, each for a gray and for a CMYK destination, make eight runs.
  // All of them have to leave the pixel exactly as it was.
  for (const char* mode : {"0", "1", "2", "3"}) {
    Set("SpotColorsConversion", mode);
    for (const char* device : {"sgray.icc", "default_cmyk.icc"}) {
      Set("DstProfile", (kProfiles + device).c_str());
      EXPECT_EQ(Run("in.psd", "out.psd"), "out.psd") << mode << device;
      picture.Read(BVFileSpec((folder + "out.psd").c_str()));
      EXPECT_EQ(picture.GetPixel(0, 0), before) << mode << device;
    }
  }
}

// A document that is replaced by what it becomes is lost when that fails.
TEST_F(Jobs, FailedJobsLeaveTheirInput) {
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  const std::string before = Text("in.tif");
  // Counting the folder's entries shows a part file that was left behind or an output that should
  // not exist, under whatever name.
  const auto countFiles = [this] {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  };
  BVConfiguration& configurations = server.GetConfigurations();
  // Stores the current settings under this name without clearing them. "Strict" therefore has
  // everything that "Easy" has, and the one entry set between the two calls.
  const auto store = [&](const char* name) {
    Set("Name", name);
    configurations.SelectPreset(name);
    configurations.SetCurrentData(configuration);
  };
  store("Easy");
  // With 2 the lack of an embedded profile ends the job, as the error text below shows. With 0,
  // further down, the same picture passes.
  Set("ReportWarning_EmbeddedProfileMissing", "2");
  store("Strict");
  const BVDataBase strict = configuration;
  configuration = BVDataBase();
  Set("ConfigurationType", "2");
  // "Easy" runs first and succeeds, then "Strict" fails. The failure thus comes when a first
  // result already exists, and that must not reach the output either.
  Set("Rules", "0 =\n{\nName = Easy\n}\n1 =\n{\nName = Strict\n}\n");
  const BVDataBase rules = configuration;
  for (const BVDataBase& failing : {strict, rules}) {
    configuration = failing;
    // The output is the input itself, the input under another spelling of its path, and an older
    // file. Comparing the names alone would not show that "./in.tif" is the file that the job
    // reads.
    for (const std::string output : {"in.tif", "./in.tif", "old.tif"}) {
      Put("old.tif", "old");
      EXPECT_NE(Run("in.tif", output).find("EmbeddedProfileMissing"), std::string::npos);
      EXPECT_EQ(Text("in.tif"), before);
      EXPECT_EQ(Text("old.tif"), "old");
      // These are in.tif and old.tif. What the failed job had begun to write must be gone.
      EXPECT_EQ(countFiles(), 2);
    }
  }

  configuration = strict;
  Set("ReportWarning_EmbeddedProfileMissing", "0");
  EXPECT_EQ(Run("in.tif", "new"), "new");
  Put("plain", before);
  for (const std::string name : {"in.tif", "plain"}) {
    EXPECT_EQ(Run(name, name), name);
    // The four are in.tif, old.tif, new and plain. Converting a file onto itself adds none, also
    // where its name has no extension.
    EXPECT_EQ(countFiles(), 4);
    picture.Read(BVFileSpec((folder + name).c_str()));
    EXPECT_EQ(picture.GetColorType(), kColorCMYK);
  }
}

// Another format, or the kind of a report, brings a name that the host did not give.
TEST_F(Jobs, NamesThatNobodyGaveCostNoFileOfOthers) {
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  const std::string source = Text("in.tif"), master = "the designer's";
  // This makes a TIFF file of the result, so that "logo.jpg" turns into logo.tif, a name that the
  // host has not asked for and that belongs to somebody else. The error has to name the path, and
  // nothing may be written.
  Set("ImageCompressionMethod", "ZIP");
  Put("logo.tif", master);
  EXPECT_NE(Run("in.tif", "logo.jpg").find(folder + "logo.tif"), std::string::npos);
  EXPECT_EQ(Text("logo.tif"), master);
  EXPECT_NE(Run("in.tif", "in.jpg").find(folder + "in.tif"), std::string::npos);
  EXPECT_EQ(Text("in.tif"), source) << "ours as well, but the job reads it";
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
  // Who asks for the name gets it, and the next run replaces what this one made.
  EXPECT_EQ(Run("in.tif", "logo.tif"), "logo.tif");
  for (const char* format : {"ZIP", "JPEG"}) {
    Set("ImageCompressionMethod", format);
    // "new.psd" is asked for, and the setting makes new.tif or new.jpg of it. The second turn
    // meets the file of the first under that name and may replace it, because a job had written
    // it. A foreign file there would end the run, as with logo.tif above.
    const std::string to = *format == 'Z' ? "new.tif" : "new.jpg";
    for (const i32 size : {1, 2}) {
      picture.Create(size, 1, kColorRGB);
      picture.Write(BVFileSpec((folder + "in.tif").c_str()));
      EXPECT_EQ(Run("in.tif", "new.psd"), to);
    }
  }

  // So it does for pictures that are copied, which say who wrote their source.
  configuration = BVDataBase();
  for (const i32 size : {1, 2}) {
    picture.Create(size, 1, kColorLab);
    picture.Write(BVFileSpec((folder + "lab.tif").c_str()));
    // Both words have seven letters, so that no offset inside the TIFF file moves. The source then
    // names another program as its writer. A copy that took over this entry and nothing else could
    // not be told from a foreign file in the next turn.
    Put("lab.tif", std::regex_replace(Text("lab.tif"), std::regex("Tintora"), "Others!"));
    EXPECT_EQ(Run("lab.tif", "copy.jpg"), "copy.tif");
    // The copy has to differ from its source, for something in it must let the second turn know it
    // as the work of a job.
    EXPECT_NE(Text("copy.tif"), Text("lab.tif"));
  }
  Put("copy.tif", master);
  EXPECT_NE(Run("lab.tif", "copy.jpg").find(folder + "copy.tif"), std::string::npos);
  EXPECT_EQ(Text("copy.tif"), master);

  const std::string document =
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"});
  Put("ad.pdf", document);
  for (const auto& [format, to] : {std::pair{"PDF", "report.pdf"},
                                   {"XML", "report.xml"},
                                   {"HTML", "report.html"},
                                   {"Text", "report.txt"}}) {
    configuration = BVDataBase();
    Set("ConfigurationType", "1");
    Set("Format", format);
    // The second run meets the report of the first and may replace it. After that the same name
    // holds foreign text, and the job must refuse and leave it.
    for (i32 run = 0; run < 2; ++run) EXPECT_EQ(Run("ad.pdf", "report"), to);
    Put(to, master);
    EXPECT_NE(Run("ad.pdf", "report").find(folder + to), std::string::npos);
    EXPECT_EQ(Text(to), master);
  }
  // The last turn of the loop has left the settings of a report. As PDF, "ad.txt" becomes ad.pdf,
  // which is the document that the report is about, and it must not be written over.
  Set("Format", "PDF");
  EXPECT_NE(Run("ad.pdf", "ad.txt").find(folder + "ad.pdf"), std::string::npos);
  EXPECT_EQ(Text("ad.pdf"), document);
}

// A finished file can be moved over an ordinary one, but that would put a file in the place of a
// pipe or a device. The job has to write into these instead, and keeps their names even though the
// setting would make a .tif of "pipe.jpg".
TEST_F(Jobs, PipesAndDevicesKeepTheirNames) {
  BVPixMapTiff picture;
  picture.Create(300, 300, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Set("ImageCompressionMethod", "ZIP");
  ASSERT_EQ(Run("in.tif", "out.tif"), "out.tif");
  ASSERT_EQ(mkfifo((folder + "pipe.jpg").c_str(), 0600), 0);
  std::string received;
  // The reader has to run beside the job, because opening a pipe for writing waits until somebody
  // reads from it. It must receive the same bytes that the ordinary file out.tif got. The thread
  // is joined before `received` is looked at.
  std::thread reader([&] { received = Text("pipe.jpg"); });
  EXPECT_EQ(Run("in.tif", "pipe.jpg"), "pipe.jpg");
  reader.join();
  EXPECT_TRUE(received == Text("out.tif"));
  std::filesystem::create_symlink("/dev/null", folder + "nowhere");
  EXPECT_EQ(Run("in.tif", "nowhere"), "nowhere");
  // The check follows the link and must still find the device. Had the result been moved over
  // "nowhere", an ordinary file would stand there.
  EXPECT_TRUE(std::filesystem::is_character_file(folder + "nowhere"));
  // They are in.tif, out.tif, the pipe and the link, with no part file beside them.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 4);
}

// A program that is killed cannot clear away what it was writing, so a later job does that in the
// folder it writes to. The two old files with a dot in front go. The fresh one stays, and so do
// two that look similar but lack the dot, since they may belong to a user.
TEST_F(Jobs, WhatAKilledProgramLeftGoesWithTheNextJob) {
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  // Sets the time of the file back by this many days, because its age decides as well as its name:
  // two days are enough to count as left behind.
  const auto put = [this](const char* name, i32 days) {
    std::filesystem::last_write_time(Put(name, "x"), std::filesystem::file_time_type::clock::now() -
                                                         std::chrono::hours(24 * days));
  };
  put(".o_part21979_1.tif.part21979-2", 2);
  put(".o_part21979_0123456789abcdef.tif", 2);
  put(".o_part21980_0123456789abcdef.tif", 0);  // another machine may be writing it
  put("Archive.part1-2", 2);
  put("o_part1_2.tif", 2);
  EXPECT_EQ(Run("in.tif", "o.tif"), "o.tif");
  std::set<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    names.insert(file.path().filename());
  }
  EXPECT_EQ(names, (std::set<std::string>{".o_part21980_0123456789abcdef.tif", "Archive.part1-2",
                                          "in.tif", "o.tif", "o_part1_2.tif"}));
}

// Nobody misses a device that nothing is converted for.
TEST_F(Jobs, UnreadableDestination) {
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorCMYK);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  picture.Create(1, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "rgb.tif").c_str()));
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                         MakeStreamObject("", "0 1 0 0 k 0 0 9 9 re f")}));
  Set("DstProfile", Put("broken.icc", "no profile").c_str());
  // CMYK is not converted under any of these settings, so the picture and the page never need the
  // broken profile. The RGB picture does need it, and then the job has to fail instead of handing
  // out something unconverted.
  for (const char* mode : {"0", "1", "2", "3"}) {
    Set("SpotColorsConversion", mode);
    EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif") << mode;
    EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf") << mode;
    EXPECT_NE(Run("rgb.tif", "out.tif"), "out.tif") << mode;
  }
}

// The outside program draws every page.
TEST_F(Jobs, PagesAsImages) {
  BVPixMapTiff page;
  page.Create(1, 1, kColorCMYK);
  page.Write(BVFileSpec((folder + "page").c_str()));
  // The empty loop leaves `output` at the last argument. The script strips the extension from it
  // and copies the one-pixel picture to _1.tif and _2.tif beside it, as if it had drawn two pages.
  const std::string program = Put("qrun", R"(#!/bin/sh
for output; do :; done
for page in 1 2; do cp "$(dirname "$0")/page" "${output%.*}_$page.tif"; done
)");
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  BVGlobalSettings::SetString("qrun", program.c_str());
  const std::string leaf = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>";
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
                         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>", leaf, leaf}));
  Set("TR_Preprocess", "0");
  for (const char* key : {"TR_Reduce", "TR_ReduceAlways", "TR_Rasterize", "TR_RasterFormat"}) {
    Set(key, "1");
  }
  // One document becomes a row of pictures here. The job returns the name of the first, and the
  // others lie beside it.
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out_1.tif");
  EXPECT_TRUE(Exists("out_2.tif"));
  EXPECT_EQ(report.GetListCount("Warning"), 0);
  // The range has no effect on pages that are drawn as images. The job goes on and says so in a
  // warning.
  Set("PageRange", "2");
  Set("PageRangeOption", "1");
  Run("in.pdf", "out.pdf");
  EXPECT_EQ(report.GetListValue("Warning", 0), "PageRangeIgnored");
  // Global settings outlive the test, and later ones would otherwise call this script.
  BVGlobalSettings::SetString("qrun", "");
}

// Their headers are good, so that they only fail when somebody wants a transform.
TEST_F(Jobs, DamagedProfilesOfFilesCountForNothing) {
  Set("ApplyEmbeddedRGBImage", "1");
  Set("ApplyEmbeddedRGBVector", "1");
  Set("PreferOISrc", "1");
  BVICCProfile profile;
  profile.ReadFile(BVFileSpec((kProfiles + "srgb.icc").c_str()));
  // Without rXYZ the matrix of an RGB profile lacks its red column. The profile can be read, named
  // and embedded, but no transform can be made of it. The job then has to go on with the source
  // profile of the settings and warn.
  profile.RemoveTag(FourCC("rXYZ"));
  for (const std::string extension : {".jpg", ".psd", ".tif", ".jp2"}) {
    const std::string from = "in" + extension, to = "out" + extension;
    const BVFileSpec file((folder + from).c_str());
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    image->Create(4, 3, kColorRGB);
    image->SetProfile(&profile);
    image->Write(file);
    EXPECT_EQ(Run(from, to), to);
    EXPECT_EQ(report.GetListValue("Warning", 0), "EmbeddedProfileCorrupt") << extension;
    const BVPtr<BVPixMap> result = NewPixMapForFile(BVFileSpec((folder + to).c_str()));
    result->Read(BVFileSpec((folder + to).c_str()));
    EXPECT_EQ(result->GetColorType(), kColorCMYK);
  }

  BVBuffer bytes;
  profile.Write(&bytes);
  // Now the same bytes are the output intent of a PDF document. PreferOISrc would take them as the
  // source for its RGB, so this way has to fall back as well.
  const std::string intents =
      "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/DestOutputProfile 5 0 R>>]";
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R" + intents + ">>", "<</Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                         MakeStreamObject("", "1 0 0 rg 1 1 1 1 re f"),
                         MakeStreamObject("/N 3", {reinterpret_cast<const char*>(bytes.GetData()),
                                                   bytes.GetSize()})}));
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
  EXPECT_EQ(report.GetListValue("Warning", 0), "EmbeddedProfileCorrupt");
  // In a page, k sets a CMYK colour for filling and rg an RGB one. Finding " k" therefore shows
  // that the red was converted in spite of the profile.
  EXPECT_NE(GetPage("out.pdf", 0).find(" k"), std::string::npos);
}

// A channel that makes a picture transparent changes neither its colours nor the kind of its file.
TEST_F(Jobs, TransparentImagesAreConvertedAsOthers) {
  Set("ModeRGBImage", "Absolute Colorimetric");
  Set("ApplyEmbeddedRGBImage", "1");
  Set("EmbedDstProfile", "1");
  const std::string in = "in.tif", out = "out.tif";
  const struct {
    u32 type;
    BVInkColorSpace channels;
  } cases[] = {{kColorRGB, BVInkColorSpace::MakeRGB()}, {kColorGray, BVInkColorSpace("Black")}};
  for (const auto& test : cases) {
    BVVector colors[2];
    for (const bool isTransparent : {false, true}) {
      BVInkColorSpace channels = test.channels;
      if (isTransparent) channels.AddChannel("Transparency");
      BVPixMapTiff picture;
      picture.Create(2, 1, isTransparent ? channels.GetColorType() : test.type);
      if (isTransparent) picture.SetChannelNames(channels);
      const i32 count = picture.GetChannelCount();
      // Only the first of the two pixels is filled, and only that one is compared. RGB gets 70,
      // 130 and 190 in both runs, and the transparency behind it gets 250, so the colours start
      // from equal samples.
      for (i32 i = 0; i < count; ++i) picture.LockWrite()[i] = static_cast<u8>(70 + 60 * i);
      picture.Write(BVFileSpec((folder + in).c_str()));
      EXPECT_EQ(Run(in, out), out);
      BVPixMapTiff result;
      result.Read(BVFileSpec((folder + out).c_str()));
      // The flag counts as 1 here, which takes the transparency off the number of channels. What
      // is left are the colours, and these can be compared with those of the opaque picture. The
      // next line uses the flag as an index in the same way.
      const i32 process = result.GetChannelCount() - isTransparent;
      colors[isTransparent] = result.GetPixel(0, 0).SubVector(0, process);
      // Gray is no colour of a press, whose profile would not fit.
      EXPECT_EQ(result.GetProfileData() != nullptr, test.type == kColorRGB);
    }
    EXPECT_LT(Distance(colors[0], colors[1]), 0.5);
  }
}

// Entries that describe how the old file was stored must go once they are no longer true, and the
// others must stay. The test looks for both kinds in the written PSD file, with and without a
// conversion.
TEST_F(Jobs, MetadataOfPicturesTellOfNoOldOnes) {
  const std::string attributes =
      "photoshop:ColorMode='3' photoshop:City='Ulm' "
      "xmlns:tiff='http://ns.adobe.com/tiff/1.0/' tiff:Orientation='6' "
      "xmlns:GCamera='urn:c' GCamera:MotionPhoto='1' GCamera:BurstID='b7' "
      "xmlns:hdrgm='urn:h' hdrgm:Version='1.0'";
  WriteDescribedPicture("plain.tif", attributes);
  // Here the TIFF tag says 6 as well, and the job turns the picture upright by it, so the entry in
  // the metadata would turn it a second time. plain.tif has the same metadata but the usual tag,
  // and there the entry has to stay.
  WriteDescribedPicture("turned.tif", attributes, 6);
  const auto tells = [this](const char* text) {
    return Text("out.psd").find(text) != std::string::npos;
  };
  for (const char* converts : {"2", "0"}) {
    Set("ConversionRGBImage", converts);
    EXPECT_EQ(Run("turned.tif", "out.psd"), "out.psd");
    // Mode 3 stands for RGB. It is untrue once the picture is CMYK and still right when the
    // conversion is off.
    EXPECT_EQ(tells("ColorMode"), *converts == '0');
    EXPECT_FALSE(tells("tiff:Orientation")) << "it stands upright now";
    EXPECT_TRUE(tells("Ulm"));
    // Of what the camera wrote, the name of a series is still true for the new file. The video and
    // the gain map were data of the old one, and an entry that announces them would send a reader
    // looking for something that is not there.
    EXPECT_TRUE(tells("BurstID"));
    EXPECT_FALSE(tells("MotionPhoto")) << "the video stands behind the old picture";
    EXPECT_FALSE(tells("hdrgm:Version"));
    Run("plain.tif", "out.psd");
    EXPECT_TRUE(tells("tiff:Orientation")) << "nothing else tells it";
  }
}

// Layers may be lost where a format or a change of size leaves no room for them, but then the
// report has to say it. The test goes through both settings for three formats and then through a
// job that scales the picture.
TEST_F(Jobs, LayersDoNotGoWithoutAWord) {
  const std::string layers = TINTORA_SOURCE_DIR "/tests/data/image/layers.psd";
  std::filesystem::copy_file(layers, folder + "in.psd");
  const auto isTold = [this] {
    return report.GetListValue("Warning", 0).Find("The layers were removed") == 0;
  };
  // With 0 no output brings the warning. With 1 it comes for TIFF and JPEG and not for PSD, which
  // can keep the layers.
  for (const char* option : {"0", "1"}) {
    Set("PSLayersOption", option);
    for (const std::string output : {"out.psd", "out.tif", "out.jpg"}) {
      EXPECT_EQ(Run("in.psd", output), output);
      EXPECT_EQ(isTold(), *option == '1' && output != "out.psd") << output;
    }
  }
  BVPixMapPSD fine;
  // The flag goes before Read, since the reading depends on it. fine.psd is to have the layers of
  // in.psd at a higher resolution.
  fine.codec.readsLayers = true;
  fine.Read(BVFileSpec((folder + "in.psd").c_str()));
  fine.SetResolutionX(600);
  fine.SetResolutionY(600);
  fine.Write(BVFileSpec((folder + "fine.psd").c_str()));
  // The picture is to be brought down from 600 dpi, and below it has half its width. Its layers
  // would keep their old size, so they go even though the output is a PSD file, and the warning
  // must come here too.
  Set("RescaleActive", "1");
  EXPECT_EQ(Run("fine.psd", "out.psd"), "out.psd");
  EXPECT_TRUE(isTold()) << "they would be larger than the picture";
  BVPixMapPSD small;
  small.codec.readsLayers = true;
  small.Read(BVFileSpec((folder + "out.psd").c_str()));
  EXPECT_EQ(small.GetWidth(), fine.GetWidth() / 2);
  // There may be no list of layers at all, so it is tested before its count. A single layer counts
  // as a flat picture.
  EXPECT_FALSE(small.GetLayers() && small.GetLayers()->GetCount() > 1);
}

// Photoshop remembers each document that a picture has met. Other long texts, such as the second
// picture of a phone, go on in segments of their own.
TEST_F(Jobs, LongMetadataLoseNothingButTheirHistoryInJPEG) {
  // 80,000 letters are more than one JPEG segment can take, since its length is a number of two
  // bytes and ends at 65,535. Something has to give way or be continued elsewhere: the ancestors
  // are dropped, while the headline must come through whole.
  const std::string text(80'000, 'h');
  for (const std::string name : {"DocumentAncestors", "Headline"}) {
    WriteDescribedPicture("in.tif", "photoshop:City='Ulm' photoshop:" + name + "='" + text + "'");
    EXPECT_EQ(Run("in.tif", "out.jpg"), "out.jpg");
    // Going back to TIFF joins what the JPEG file had split. There the long text can be searched
    // for in one piece, which in out.jpg might fail just because a segment ends in the middle of
    // it.
    EXPECT_EQ(Run("out.jpg", "again.tif"), "again.tif");
    EXPECT_NE(Text("out.jpg").find("Ulm"), std::string::npos) << name;
    EXPECT_NE(Text("again.tif").find("Ulm"), std::string::npos) << name;
    const bool isKept = Text("again.tif").find(text) != std::string::npos;
    EXPECT_EQ(isKept, name == "Headline");
  }
}

// And long metadata, which these files continue in segments of their own, go along to any format.
TEST_F(Jobs, JpegFilesKeepTheirCommentsAndLongMetadata) {
  // Thirty-two characters, as long as the digest by which a JPEG file ties its further XMP
  // segments to the main packet. The main packet names it in HasExtendedXMP, and the segments
  // added below have to bear the same one.
  const std::string name = "0123456789ABCDEF0123456789ABCDEF";
  WriteDescribedPicture("in.tif",
                        "xmlns:xmpNote='http://ns.adobe.com/xmp/note/' "
                        "xmpNote:HasExtendedXMP='" +
                            name + "' photoshop:City='Ulm'");
  BVPixMapTiff picture;
  picture.Read(BVFileSpec((folder + "in.tif").c_str()));
  BVPixMapJpeg jpeg;
  jpeg.CopyFrom(picture);
  const BVFileSpec file((folder + "in.jpg").c_str());
  jpeg.Write(file);

  JpegMarkers markers = ReadJpegMarkers(file);
  // A segment begins with its length in two bytes, the high one first, and this counts the two
  // bytes themselves: the comment of 14 letters below gives 16. Each new segment goes in at index
  // 1, in front of those added before. The two parts of the extension therefore stand in the file
  // in reverse order, and a reader has to join them by their offsets.
  const auto add = [&](u8 code, const std::string& text) {
    const u32 length = static_cast<u32>(text.size()) + 2;
    const std::string data = {static_cast<char>(length >> 8), static_cast<char>(length)};
    markers.InsertAt(1, {code, BVArray<u8>(reinterpret_cast<const u8*>((data + text).data()),
                                           static_cast<i32>(length))});
  };
  const std::string more =
      "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF xmlns:rdf="
      "'http://www.w3.org/1999/02/22-rdf-syntax-ns#' xmlns:my='urn:my'><rdf:Description "
      "rdf:about='another' my:story='Once upon a time'/></rdf:RDF></x:xmpmeta>";
  // The packet is cut after 99 bytes. For place 0 the first 99 bytes are taken, and for place 99
  // everything from there to the end.
  for (const size_t place : {size_t{0}, size_t{99}}) {
    // The length 35 is given because the signature ends in a zero byte that belongs to it. Without
    // the number the string would stop in front of it.
    const std::string head("http://ns.adobe.com/xmp/extension/\0", 35);
    // Two numbers of four bytes follow, the high byte first: the length of the whole packet and
    // the offset of this part. Only the lowest byte of each is filled in, which is right as long
    // as `more` stays below 256 bytes; a longer text needs the other bytes too.
    const std::string numbers = {0, 0, 0, static_cast<char>(more.size()),
                                 0, 0, 0, static_cast<char>(place)};
    add(0xE1, head + name + numbers + more.substr(place, place ? more.npos : 99));
  }
  // 0xFE is the marker of a comment in JPEG files. The TIFF and the PSD results do not take it
  // over.
  add(0xFE, "On a rainy day");
  WriteJpegMarkers(markers, file);

  for (const std::string output : {"out.jpg", "out.tif", "out.psd"}) {
    EXPECT_EQ(Run("in.jpg", output), output);
    const bool isJpeg = output == "out.jpg";
    const auto has = [&](const std::string& text) {
      return Text(output).find(text) != std::string::npos;
    };
    EXPECT_TRUE(has("Ulm")) << output;
    EXPECT_TRUE(has("Once upon a time")) << output;
    // In TIFF and PSD the properties of the second packet join those of the first, so their
    // namespace has to be declared there. The packet's own rdf:about and the digest that tied the
    // two together have no use then and go. A JPEG file keeps both packets as they were.
    EXPECT_TRUE(has("xmlns:my=")) << output;
    EXPECT_EQ(has("another"), isJpeg) << "what one packet tells belongs to one picture";
    EXPECT_EQ(has(name), isJpeg) << output;
    EXPECT_EQ(has("On a rainy day"), isJpeg) << output;
  }
}

// They embed no profile, but their data name one of two spaces.
TEST_F(Jobs, CamerasTellWhatTheirColorsAre) {
  constexpr u16 kColorSpace = 40961, kShort = 3;
  // Writes a JPEG picture whose Exif data name this colour space, converts it with `usual` as the
  // source of the settings, and returns one pixel. Three things can decide on the source: an
  // embedded profile, the word of the camera and the settings. The colour that comes out tells
  // which of them did.
  const auto convert = [this](u8 space, const char* usual, BVICCProfile* embedded = nullptr) {
    BVPixMapJpeg image;
    image.Create(8, 8, kColorRGB);
    // One even block of 8 x 8 pixels, the unit in which JPEG packs. It loses little, and the same
    // in each run, so the results can be compared closely.
    for (i32 i = 0; i < 64; ++i) image.SetPixel(i % 8, i / 8, BVVector(3, kColorRGB, 40, 200, 90));
    ExifData exif;
    // The value has two bytes with the low one first, so {2, 0} is 2.
    exif.camera.Add({kColorSpace, kShort, 1, {space, 0}});
    BVPhotoShopImageResource resources;
    resources.SetData(resources.kExif, MakeExif(exif, ExifView()));
    image.SetImageResources(&resources);
    if (embedded) image.SetProfile(embedded);
    image.Write(BVFileSpec((folder + "in.jpg").c_str()));
    Set("SrcProfileRGBImage", (kProfiles + usual).c_str());
    Run("in.jpg", "out.tif");
    BVPixMapTiff result;
    result.Read(BVFileSpec((folder + "out.tif").c_str()));
    return result.GetPixel(3, 3);
  };
  Set("ApplyEmbeddedRGBImage", "1");
  // 0 names neither space, so here the profile of the settings decides, and the two results serve
  // as the measure for what follows. They have to lie more than 5 apart, or the comparisons below
  // would prove nothing.
  const BVVector standard = convert(0, "srgb.icc"), adobe = convert(0, "a98.icc");
  EXPECT_GT(MaxDistance(standard, adobe), 5);
  for (const char* usual : {"srgb.icc", "a98.icc"}) {
    // 1 must give the colour of sRGB and 2 that of Adobe RGB, also where the settings name the
    // other profile.
    EXPECT_LT(MaxDistance(convert(1, usual), standard), 1) << usual;
    EXPECT_LT(MaxDistance(convert(2, usual), adobe), 1) << usual;
  }
  BVICCProfile damaged;
  damaged.ReadFile(BVFileSpec((kProfiles + "srgb.icc").c_str()));
  damaged.RemoveTag(FourCC("rXYZ"));
  // The embedded profile would come first but cannot be used. The next in line is the word of the
  // camera, Adobe RGB, and not yet the sRGB of the settings. The damage must be told all the same.
  EXPECT_LT(MaxDistance(convert(2, "srgb.icc", &damaged), adobe), 1);
  EXPECT_EQ(report.GetListValue("Warning", 0), "EmbeddedProfileCorrupt");
}

// Below a transparent ground there is often black.
TEST_F(Jobs, GroundsThatLoseTheirTransparencyBecomePaper) {
  BVInkColorSpace channels = BVInkColorSpace::MakeRGB();
  channels.AddChannel("Transparency");
  BVPixMapTiff picture;
  picture.Create(1, 1, channels.GetColorType());
  picture.SetChannelNames(channels);
  // All colours are 0, that is black, and the last value makes the pixel wholly transparent.
  // Nothing of this black could be seen in the picture.
  picture.SetPixel(0, 0, BVVector(4, channels.GetColorType(), 0, 0, 0, 100));
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Set("RemoveMaskChannels", "1");
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
  BVPixMapTiff result;
  result.Read(BVFileSpec((folder + "out.tif").c_str()));
  // A vector without values has no ink, which is bare paper. Had the job dropped the channel and
  // converted what lay below it, the pixel would be black.
  EXPECT_EQ(result.GetPixel(0, 0), BVVector(4, kColorCMYK));
  EXPECT_EQ(report.GetListValue("ConversionInfo", 1), "The transparent ground became paper");
}

// Gray is printed with black, and stays gray.
TEST_F(Jobs, AFileOfCurvesChangesTheTonesOfAllInks) {
  // Writes the same curve for all four inks, as pairs of input and output: 0 to 0, 0.5 to `middle`
  // and 1 to 1. The file keeps its name, so a later call changes the curves of the next run
  // without any new setting.
  const auto writeCurves = [this](const char* middle) {
    std::string text = "<TransferCurveSet>";
    for (const std::string ink : {"Cyan", "Magenta", "Yellow", "Black"}) {
      text += "<TransferCurve Separation=\"" + ink + "\" Curve=\"0 0 0.5 " + middle + " 1 1\"/>";
    }
    return Put("curves.xml", text + "</TransferCurveSet>");
  };
  Put("gray.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                           "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                           MakeStreamObject("", "0.5 g 0 0 9 9 re f 0.5 0 0 0 k 0 0 9 9 re f")}));
  // Reads the first number of the page with its operator, which must still be g, then skips
  // everything up to the first f. The number after that is the cyan of the second colour.
  const auto convert = [this] {
    Run("gray.pdf", "out.pdf");
    std::istringstream page(GetPage("out.pdf", 0));
    double gray = 0, cyan = 0;
    std::string word;
    page >> gray >> word;
    EXPECT_EQ(word, "g");
    while (page >> word && word != "f") continue;
    page >> cyan;
    return std::pair(gray, cyan);
  };
  Set("Grad.0", "Cyan;;0");
  Set("ApplyGradationsVector", "1");
  Set("GradationsFile", writeCurves("0.3").c_str());
  // The file is named but not yet switched on, so the gray must stay as it is.
  EXPECT_NEAR(convert().first, 0.5, 1e-4);
  Set("ApplyGradationsFile", "1");
  // Gray counts light, and a curve counts ink. 0.5 g is half black, the curve makes 0.3 of it, and
  // 1 - 0.3 is a gray of 0.7. Cyan is ink already and becomes 0.3 itself. With 0.65 in the middle
  // the two are 0.35 and 0.65.
  EXPECT_NEAR(convert().first, 0.7, 1e-6);
  EXPECT_NEAR(convert().second, 0.3, 1e-6);
  writeCurves("0.65");
  EXPECT_NEAR(convert().first, 0.35, 1e-3);
  EXPECT_NEAR(convert().second, 0.65, 1e-3);

  // Other tones are no other colour space: a picture keeps its profile.
  BVICCProfile profile;
  profile.ReadFile(BVFileSpec((kProfiles + "ps_cmyk.icc").c_str()));
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorCMYK);
  picture.SetPixel(0, 0, BVVector(4, kColorCMYK, 50, 100, 0, 0));
  picture.SetProfile(&profile);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Set("ApplyGradationsImages", "1");
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
  picture.Read(BVFileSpec((folder + "out.tif").c_str()));
  // 50 percent is the middle of the curve and becomes 65. 100 percent is its end and does not
  // move.
  EXPECT_NEAR(picture.GetPixel(0, 0)[0], 65, 0.5);
  EXPECT_EQ(picture.GetPixel(0, 0)[1], 100);
  const BVPtr<BVICCProfile> kept(picture.GetProfile(false), false);
  ASSERT_TRUE(kept);
  EXPECT_EQ(kept->GetName(), profile.GetName());

  // No such file is in the folder. The job has to fail, for going on without the curves would give
  // other tones than were asked for.
  Set("GradationsFile", "notes.doc");
  EXPECT_NE(Run("gray.pdf", "out.pdf"), "out.pdf");
}

// A host may write a switch as a number or as a word.
TEST_F(Jobs, SwitchesAreNumbersOrWords) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                         MakeStreamObject("", "0 1 1 rg 0 0 9 9 re f")}));
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  for (const char* value : {"0", "false", "1", "true"}) {
    // Both spellings of on must act alike, and both of off. In the document the switch shows by
    // whether rg has gone from the page, in the picture by whether a profile is embedded.
    const bool isOn = value[0] == '1' || value[0] == 't';
    Set("ConvertVector", value);
    Set("EmbedDstProfile", value);
    Run("in.pdf", "out.pdf");
    EXPECT_EQ(GetPage("out.pdf", 0).find(" rg") == std::string::npos, isOn) << value;
    Run("in.tif", "out.tif");
    BVPixMapTiff result;
    result.Read(BVFileSpec((folder + "out.tif").c_str()));
    EXPECT_EQ(result.GetProfileData() != nullptr, isOn) << value;
  }
}

// What is in the document's colour space already goes on with the intent of the document
// conversion.
TEST_F(Jobs, TheDocumentConversionHasAnIntent) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                         MakeStreamObject("", "0.2 0.1 0.4 0 k 0 0 9 9 re f")}));
  Set("ConversionCMYKVector", "2");
  // The source is the document's own space, default_cmyk, so the colour needs no step into that
  // space. What remains is the step from there to the press, and its intent is the one that
  // changes below.
  Set("SrcProfileCMYKVector", "$DOCUMENTCOLORSPACE");
  Set("DocumentColorSpace", (kProfiles + "default_cmyk.icc").c_str());
  Set("DstProfile", (kProfiles + "ps_cmyk.icc").c_str());
  // A set holds equal pages once. Three entries at the end mean that each intent gave other
  // numbers, and two would mean that one of them had no effect.
  std::set<std::string> pages;
  for (const char* intent : {"Perceptual", "Relative Colorimetric", "Absolute Colorimetric"}) {
    Set("DocumentConversionMode", intent);
    EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
    pages.insert(GetPage("out.pdf", 0));
  }
  EXPECT_EQ(pages.size(), 3u);
}

// White that overprints needs no line beside that of the other colours.
TEST_F(Jobs, PagesThatLoseOverprintAreNamedOnce) {
  Put("in.pdf",
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R"
               "/Resources<</ExtGState<</O<</OP true/op true/OPM 1>>>>>>>>",
               MakeStreamObject("", "/O gs 0 0 0 0 k 0 0 9 9 re f 1 0 0 0 k 0 0 9 9 re f")}));
  Set("ConversionCMYKVector", "2");
  Set("SrcProfileCMYKVector", (kProfiles + "default_cmyk.icc").c_str());
  Set("DstProfile", (kProfiles + "srgb.icc").c_str());
  // Overprinting needs separate inks, and an RGB destination has none, so the wish cannot be met
  // for this page. Both fills overprint, the white one and the cyan one, yet the page may stand in
  // the list once.
  Set("PreserveOverprint", "1");
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
  ASSERT_EQ(report.GetListCount("PagesToCheck"), 1);
  EXPECT_EQ(report.GetListValue("PagesToCheck", 0),
            "Page 1: colors that overprint hide what is below them");
}

// In documents and in pictures, and whatever else is in them.
TEST_F(Jobs, ColorsAreReplacedByRules) {
  Set("ExceptionList", R"(Exceptions =
{
  0 =
  {
    Type = 1
    Mode = 1
    LoSrcV = "255 0 0 RGB"
    LoDstV = "0 100 100 0 CMYK"
  }
}
)");
  const std::string image = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace";
  // Two images share the page with the red fill: one indexed, whose second entry is blue, and one
  // gray, for which no conversion is set. Neither may keep the rule from reaching the page.
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R"
                         "/Resources<</XObject<</A 5 0 R/B 6 0 R>>>>>>",
                         MakeStreamObject("", "1 0 0 rg 0 0 9 9 re f /A Do /B Do"),
                         MakeStreamObject(image + "[/Indexed/DeviceRGB 1<FF00000000FF>]", "\1"),
                         MakeStreamObject(image + "/DeviceGray", "x")}));
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
  // Position 0 means that the new colour is the first thing on the page. PDF counts inks from 0 to
  // 1, so the 100 of the rule appears as 1.
  EXPECT_EQ(GetPage("out.pdf", 0).find("0 1 1 0 k"), 0u) << GetPage("out.pdf", 0);

  BVPixMapTiff picture;
  picture.Create(1, 1, kColorRGB);
  picture.SetPixel(0, 0, BVVector(3, kColorRGB, 255, 0, 0));
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
  picture.Read(BVFileSpec((folder + "out.tif").c_str()));
  // The comparison has no tolerance, since the rule gives the colour itself. A transform by the
  // profiles would not be expected to meet these even numbers.
  EXPECT_EQ(picture.GetPixel(0, 0), BVVector(4, kColorCMYK, 0, 100, 100, 0));
}

// With Verify the job looks at its own output again and warns where this does not show what the
// settings promise. Each run has a new report, so the counts belong to that run alone.
TEST_F(Jobs, OutputsAreVerified) {
  BVPixMapTiff picture;
  picture.Create(2, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
  Set("Verify", "1");
  Set("EmbedDstProfile", "1");
  Run("in.tif", "out.tif");
  EXPECT_EQ(report.GetListCount("Warning"), 0);
  // For gray no conversion is set. The picture stays gray although a CMYK destination is named,
  // and the check has to notice this.
  picture.Create(2, 1, kColorGray);
  picture.Write(BVFileSpec((folder + "gray.tif").c_str()));
  Run("gray.tif", "out.tif");
  EXPECT_EQ(report.GetListCount("Warning"), 1);
  EXPECT_EQ(report.GetListValue("Warning", 0), "ImageNoColorConversion");
  Run("in.pdf", "out.pdf");
  EXPECT_EQ(report.GetListCount("Warning"), 0);
  Set("PDFXOutputIntent", "0");
  Run("in.pdf", "out.pdf");
  EXPECT_EQ(report.GetListValue("Warning", 0), "Verify OutputIntent - No Output intent");

  // The output needs the password of the input.
  std::filesystem::copy_file(TINTORA_SOURCE_DIR "/tests/data/encrypted/rc4-128-password.pdf",
                             folder + "locked.pdf");
  // The output intent comes back first. Otherwise the protected document would bring the same
  // warning as the run before, and the count of 0 at the end could not hold.
  Set("PDFXOutputIntent", "2");
  EXPECT_NE(Run("locked.pdf", "out.pdf"), "out.pdf");
  Set("PDFPasswords", "\"open me\"");
  EXPECT_EQ(Run("locked.pdf", "out.pdf"), "out.pdf");
  EXPECT_EQ(report.GetListCount("Warning"), 0);
}

// Colours that stay are still those of the old press.
TEST_F(Jobs, OutputIntentsChangeWithAnyPage) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R/OutputIntents[<</S/GTS_PDFX>>]>>",
                         "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
  Set("EmbedDstProfile", "1");
  Set("PageRange", "2");
  // The range names page 2, and the document has one page. With option 2 everything but the range
  // is converted, here page 1. With option 1 only the range is, here nothing.
  for (const bool isConverted : {true, false}) {
    Set("PageRangeOption", isConverted ? "2" : "1");
    EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
    // The flag counts as 0 or 1. Each run thus has one entry in exactly one of the two lists: the
    // change of the intent is told where a page was converted, and otherwise there is a warning.
    EXPECT_EQ(report.GetListCount("ConversionInfo"), isConverted);
    EXPECT_EQ(report.GetListCount("Warning"), !isConverted);
  }
}

// Some profiles need no file, whatever a job does with them.
TEST_F(Jobs, BuiltInProfiles) {
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorCMYK);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
  Set("ConversionCMYKImage", "2");
  Set("SrcProfileCMYKImage", (kProfiles + "default_cmyk.icc").c_str());
  Set("SpotColorsConversion", "3");
  Set("DstProfile", "Adobe RGB");
  Set("EmbedDstProfile", "1");
  // The check reads the output back, so the count of 0 warnings also covers the embedding of a
  // profile that came from no file.
  Set("Verify", "1");
  for (const std::string type : {"tif", "pdf"}) {
    EXPECT_EQ(Run("in." + type, "out." + type), "out." + type);
    EXPECT_EQ(report.GetListCount("Warning"), 0);
  }
}

// Pages for other presses or screens, each converted from its own, also when only some are.
TEST_F(Jobs, PagesWithOutputIntents) {
  // The profile is read byte by byte into a stream object, and /N 3 says that it has three
  // components, as the RGB profiles used here do.
  const auto embed = [](const std::string& name) {
    std::ifstream file(kProfiles + name, std::ios::binary);
    return MakeStreamObject("/N 3", {std::istreambuf_iterator<char>(file), {}});
  };
  // The pages share object 6 as their contents and differ in the profile that their intent names.
  // Any difference in the result therefore comes from the source profile. Each document built with
  // this has to keep its contents at number 6.
  const auto makePage = [](const std::string& profile) {
    return "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 6 0 R/Resources<<>>"
           "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/OutputConditionIdentifier(own)"
           "/DestOutputProfile " +
           profile + " 0 R>>]>>";
  };
  Put("in.pdf",
      MakePDF({"<</Type/Catalog/Pages 2 0 R/AcroForm<</XFA()>>>>",
               "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>", makePage("7"), makePage("8"),
               makePage("8"), MakeStreamObject("", "0.2 0.6 0.3 rg 0 0 9 9 re f"),
               embed("srgb.icc"), embed("rommrgb.icc")}));
  // These two make the intent of each page the source for its RGB: srgb.icc, object 7, for the
  // first page and rommrgb.icc, object 8, for the other two.
  Set("PreferOISrc", "1");
  Set("SrcProfileRGBVector", "$DOCUMENTCOLORSPACE");
  Run("in.pdf", "all.pdf");
  // The same three numbers mean different colours in the two spaces, so the CMYK values must
  // differ between pages 1 and 2. Page 3 has the space of page 2 and must equal it.
  const std::string first = GetPage("all.pdf", 0), second = GetPage("all.pdf", 1);
  EXPECT_NE(first.find(" k"), std::string::npos) << first;
  EXPECT_NE(first, second);
  EXPECT_EQ(GetPage("all.pdf", 2), second);

  // Only page 3 is converted now. The others keep their rg, and page 3 must come out just as in
  // the run for all pages.
  Set("PageRange", "3");
  Set("PageRangeOption", "1");
  Run("in.pdf", "one.pdf");
  EXPECT_NE(GetPage("one.pdf", 0).find(" rg"), std::string::npos);
  EXPECT_NE(GetPage("one.pdf", 1).find(" rg"), std::string::npos);
  EXPECT_EQ(GetPage("one.pdf", 2), second);
  EXPECT_EQ(report.GetValue("ConvertedPages"), "3");
  EXPECT_EQ(report.GetListCount("Warning"), 0);

  // Option 4 takes the named pages away. Of three pages the last remains, which is then index 0 of
  // the result, and asking for index 1 has to fail.
  Set("PageRange", "1-2");
  Set("PageRangeOption", "4");
  Run("in.pdf", "short.pdf");
  EXPECT_EQ(GetPage("short.pdf", 0), second);
  EXPECT_ANY_THROW(GetPage("short.pdf", 1));
  EXPECT_EQ(report.GetValue("RemovedPages"), "1-2");
  // Taking away page 1 also costs the XFA form that stands in the catalog, and the report has to
  // say so.
  Set("PageRange", "1");
  Run("in.pdf", "two.pdf");
  EXPECT_STREQ(report.GetListValue("ConversionInfo", 1).CStr(), "RemovedXFAForm");

  // In this mode the job runs without writing a result.
  Set("ProcessingMode", "1");
  Run("in.pdf", "none.pdf");
  EXPECT_FALSE(Exists("none.pdf"));

  // Pages of one kind that are no neighbours.
  Put("in.pdf",
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>",
               makePage("7"), makePage("8"), makePage("7"),
               MakeStreamObject("", "0.2 0.6 0.3 rg 0 0 9 9 re f"), embed("srgb.icc"),
               embed("rommrgb.icc")}));
  // Both were changed above and would last: one suppresses the output, and the other would take
  // page 1 away.
  Set("ProcessingMode", "0");
  Set("PageRangeOption", "0");
  EXPECT_EQ(Run("in.pdf", "mixed.pdf"), "mixed.pdf");
  // Pages 1 and 3 have the same source, and page 2 with another one stands between them. However
  // the job groups them, each has to return to its place, and the counts below show that none was
  // lost or doubled.
  EXPECT_EQ(GetPage("mixed.pdf", 0), first);
  EXPECT_EQ(GetPage("mixed.pdf", 1), second);
  EXPECT_EQ(GetPage("mixed.pdf", 2), first);
  EXPECT_EQ(report.GetValue("NumberOfPages"), "3");
  EXPECT_EQ(report.GetValue("NEW.NumberOfPages"), "3");

  // Bookmarks and links stay with their pages, whichever press these are for.
  std::string link = makePage("8");
  // Two characters from the end is the place in front of the closing brackets of the page, so the
  // link becomes an entry of its dictionary.
  link.insert(link.size() - 2, "/Annots[<</Subtype/Link/Dest[3 0 R/Fit]>>]");
  // The bookmark leads to page 2, and the link on page 2 leads back to page 1. Page 2 has another
  // source than its neighbours, so both of them cross from one group of pages to another.
  Put("in.pdf",
      MakePDF({"<</Type/Catalog/Pages 2 0 R/Outlines<</First 9 0 R/Last 9 0 R>>>>",
               "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>", makePage("7"), link,
               makePage("7"), MakeStreamObject("", "0.2 0.6 0.3 rg 0 0 9 9 re f"),
               embed("srgb.icc"), embed("rommrgb.icc"), "<</Title(Two)/Dest[4 0 R/Fit]>>"}));
  Run("in.pdf", "links.pdf");
  PDFDoc linked;
  linked.Open(BVNew<BVFile>(BVFileSpec((folder + "links.pdf").c_str()), BVFile::kRead));
  const BVArray<PDFObj> pages = GetPDFPages(&linked);
  const PDFObj mark = linked.GetRoot().DictGet("Outlines"_pdf).DictGet("First"_pdf);
  // The destination has to be the very page object in the tree of the result. One that merely
  // looks equal would be a page that no viewer shows.
  EXPECT_TRUE(PDFObj::IsSame(mark.DictGet("Dest"_pdf).ArrayAt(0), pages[1]));
  const PDFObj back = pages[1].DictGet("Annots"_pdf).ArrayAt(0);
  EXPECT_TRUE(PDFObj::IsSame(back.DictGet("Dest"_pdf).ArrayAt(0), pages[0]));
  EXPECT_EQ(Text("links.pdf").find("BVPageNumber"), std::string::npos);

  // The form has the fields that stand there, and one of both pages has both parts.
  const auto addFields = [](std::string page, const std::string& fields) {
    return page.insert(page.size() - 2, "/Annots[" + fields + "]");
  };
  // Field 8 stands on page 2 alone. Field 9 has two parts, 10 on page 1 and 11 on page 2. As the
  // pages have different sources, the form has to be put together from both sides.
  Put("in.pdf",
      MakePDF({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[8 0 R 9 0 R]>>>>",
               "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>", addFields(makePage("7"), "10 0 R"),
               addFields(makePage("5"), "8 0 R 11 0 R"), embed("rommrgb.icc"),
               MakeStreamObject("", "0.2 0.6 0.3 rg 0 0 9 9 re f"), embed("srgb.icc"),
               "<</Subtype/Widget/T(second)>>", "<</T(both)/Kids[10 0 R 11 0 R]>>",
               "<</Subtype/Widget/Parent 9 0 R>>", "<</Subtype/Widget/Parent 9 0 R>>"}));
  Run("in.pdf", "form.pdf");
  PDFDoc form;
  form.Open(BVNew<BVFile>(BVFileSpec((folder + "form.pdf").c_str()), BVFile::kRead));
  const PDFObj fields = form.GetRoot().DictGet("AcroForm"_pdf).DictGet("Fields"_pdf);
  const PDFObj onSecond = GetPDFPages(&form)[1].DictGet("Annots"_pdf);
  ASSERT_EQ(fields.ArraySize(), 2);
  EXPECT_TRUE(PDFObj::IsSame(fields.ArrayAt(0), onSecond.ArrayAt(0)));
  // The second part of the shared field must be the same object as the second annotation of page
  // 2, and its Parent must lead back to the field in the form. Otherwise a value typed on one page
  // would not reach the other.
  const PDFObj part = fields.ArrayAt(1).DictGet("Kids"_pdf).ArrayAt(1);
  EXPECT_TRUE(PDFObj::IsSame(part, onSecond.ArrayAt(1)));
  EXPECT_TRUE(PDFObj::IsSame(part.DictGet("Parent"_pdf), fields.ArrayAt(1)));
}

// Configurations that run others, and outside programs.
TEST_F(Jobs, StepsAndCommands) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                         MakeStreamObject("", "1 0 0 rg 0 0 9 9 re f")}));
  BVConfiguration& configurations = server.GetConfigurations();
  configurations.SelectPreset("key1");
  configurations.SetCurrentData(configuration);
  configurations.SetString(key::Name, "Press");
  // Three kinds of configuration meet here. "Press" converts, "Copy" has type 3 and runs a command
  // line, and the one of type 2 below runs both of them by their names.
  configurations.SelectPreset("key2");
  configurations.SetString(key::Name, "Copy");
  configurations.SetString(key::ConfigurationType, "3");
  configurations.SetString(key::CommandLine, "cp \"$Input\" $Output");

  configuration = BVDataBase();
  Set("ConfigurationType", "2");
  // A list of steps without any step is refused with error 9.
  EXPECT_NE(Run("in.pdf", "none.pdf").find("Error=9 "), std::string::npos);
  BVDataBase rules, rule;
  // The conversion stands between two commands, so that it reads what one command wrote and gives
  // its own result to another. In spite of these files between, the report has to name the
  // document that the job began with.
  for (const char* name : {"Copy", "Press", "Copy"}) {
    rule.SetString("Name", name);
    // The number of entries so far is the key of the next: 0, 1 and 2. Each entry gets its own
    // copy, since `rule` is changed again in the next turn.
    rules.SetSubDataBase(BVString().FromInt(rules.GetCount()), BVNew<BVDataBase>(rule).Get());
  }
  Set("Rules", rules.ToText());
  Run("in.pdf", "a 'quoted\" name.pdf");
  EXPECT_NE(GetPage("a 'quoted\" name.pdf", 0).find(" k"), std::string::npos);
  EXPECT_EQ(report.GetValue("File"), "in.pdf");
  EXPECT_EQ(report.GetValue("ConfigurationType"), "2");
  // Names may hold placeholders, and be as long as names can be.
  const std::string tricky = "$Output $Input", longest = std::string(251, 'x') + ".pdf";
  // The other name has 251 letters and ".pdf", which is 255 bytes and the most that common file
  // systems take. No suffix fits behind it, so a part file needs a name that is made in another
  // way.
  Put(tricky, Text("in.pdf"));
  for (const std::string& name : {tricky, longest}) {
    EXPECT_EQ(Run(tricky, name), name);
    EXPECT_NE(GetPage(name, 0).find(" k"), std::string::npos);
  }
}

// Customers name their files, and hosts write command lines with pipes.
TEST_F(Jobs, NamesOfFilesAreNoCommands) {
  // Puts temporary files into a folder of the test, so that the last check can see whether
  // anything was left there.
  const TestVariable temporary("TMPDIR", folder + "temp");
  std::filesystem::create_directory(folder + "temp");
  Set("ConfigurationType", "3");
  // The placeholders stand bare, in single quotes and in double quotes. All three lines go to sh
  // inside another pair of double quotes, for which the last one has its backslashes. A file name
  // has to arrive as one word in each case.
  for (const char* line : {"cat $Input | tr a-z A-Z > $Output", "tr a-z A-Z < '$Input' > '$Output'",
                           "tr a-z A-Z < \\\"$Input\\\" > \\\"$Output\\\""}) {
    Set("CommandLine", ("sh -c \"" + std::string(line) + "\"").c_str());
    // To a shell these names would mean something: run a program, end the command, close a quote,
    // or be replaced as a placeholder once more. The plain one shows that ordinary names still
    // work.
    for (const std::string name : {"$(touch mark).pdf", "x;touch mark;.pdf", "`touch mark`",
                                   "a' b\"c.pdf", "'; touch mark; '", "plain.pdf", "$Input.pdf"}) {
      Put(name, "text");
      // The prefix brings a blank into every output name, so that even "plain.pdf" falls into two
      // words if it is not kept together.
      const std::string result = "to " + name;
      EXPECT_EQ(Run(name, result), result) << line;
      EXPECT_EQ(Text(result), "TEXT") << line << result;
    }
  }
  // A command that slipped out of a name would make its file in the working directory of the test
  // or in the folder, so both are searched.
  EXPECT_FALSE(Exists("mark") || std::filesystem::exists("mark"));
  // Nor options.
  Put("--help", "text");
  Set("CommandLine", "cp $Input $Output");
  // Run puts the folder in front of each name, and a path like that cannot look like an option.
  // With the folder emptied and the working directory moved there, the job gets "--help" as the
  // bare name. Both have to be set back before the folder is used again.
  const std::filesystem::path before = std::filesystem::current_path();
  const std::string place = std::exchange(folder, "");
  std::filesystem::current_path(place);
  EXPECT_EQ(Run("--help", "help.txt"), "help.txt");
  std::filesystem::current_path(before);
  folder = place;
  EXPECT_EQ(Text("help.txt"), "text");
  EXPECT_TRUE(std::filesystem::is_empty(platform::GetPrivateTempFolder()));
}

// New files in a folder with the group bit take the group of that folder. A result that is made
// elsewhere and moved in would keep the group of whoever ran the job, and the colleagues who share
// the folder could not work with it.
TEST_F(Jobs, ResultsOfCommandsBelongToTheGroupOfTheirFolder) {
  const std::string shared = folder + "shared";
  std::filesystem::create_directory(shared);
  constexpr gid_t kGroup = 4711;
  if (chown(shared.c_str(), geteuid(), kGroup) != 0)
    GTEST_SKIP() << "only root may give files away";
  // The leading 2 is the group bit, by which the folder hands its group on to files made inside
  // it.
  ASSERT_EQ(chmod(shared.c_str(), 02775), 0);
  Put("in.pdf", "text");
  Set("ConfigurationType", "3");
  Set("CommandLine", "sh -c \"cat $Input > $Output\"");
  for (const char* name : {"/plain.pdf", "/an odd one.pdf"}) {
    Run("in.pdf", std::string("shared") + name);
    struct stat status;
    ASSERT_EQ(stat((shared + name).c_str(), &status), 0);
    EXPECT_EQ(status.st_gid, kGroup) << name;
  }
}

// The output takes the place of an older file only when the command ended well and really wrote
// something. This matters most where input and output are the same file, as in the first run of
// each turn.
TEST_F(Jobs, CommandsThatFailLeaveTheFileAsItWas) {
  Set("ConfigurationType", "3");
  Put("in.pdf", "the document");
  // One command writes a part and then ends with 3; the other ends well but writes no file. In
  // both cases the error has to repeat what the command printed, since that is often the only hint
  // at the cause.
  for (const auto& [line, error] : std::map<std::string, std::string>{
           {"echo part > $Output; echo disk full; exit 3", "The command ended with 3: disk full"},
           {"echo nothing", "The command wrote no \"$Output\": nothing"}}) {
    // The colon does nothing in a shell, but with it the line names $Output, also where the
    // command itself does not. That is what makes the job expect a file; the last part of the test
    // shows a line without it.
    Set("CommandLine", ("sh -c \"" + line + "; : $Output\"").c_str());
    EXPECT_NE(Run("in.pdf", "in.pdf").find(error), std::string::npos) << line;
    EXPECT_EQ(Text("in.pdf"), "the document");
    EXPECT_NE(Run("in.pdf", "out.pdf").find(error), std::string::npos) << line;
  }
  // Only in.pdf is there, so the half-written part of the first command has been cleared away.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
  // A command that hands the file on, and names no output.
  Set("CommandLine", ("cp $Input " + folder + "queue").c_str());
  // The line has no $Output, so the job asks for no result. It counts as a success and returns the
  // requested name, although no file stands there.
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
  EXPECT_EQ(Text("queue"), "the document");
  EXPECT_FALSE(Exists("out.pdf"));
}

// Whatever it had begun to write, and whoever still writes.
TEST_F(Jobs, ProgramsThatAreEndedLeaveNothing) {
  const TestVariable temporary("TMPDIR", folder + "temp");
  std::filesystem::create_directory(folder + "temp");
  // A child in the background goes on making files while the script itself sleeps, far beyond the
  // limit that RunQRun gets below. If only the script were ended, the child would keep writing
  // into the folder while it is being cleared. All processes have to be gone first.
  const std::string program = Put("qrun", R"(#!/bin/sh
(for i in $(seq 100000); do echo > "$TMPDIR/$i"; done) &
mkdir "$TMPDIR/pages" && echo page > "$TMPDIR/pages/1"
sleep 60
)");
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  EXPECT_ERROR(BVError::Timeout, RunQRun({}, 1, nullptr, nullptr, program.c_str()));
  EXPECT_TRUE(std::filesystem::is_empty(platform::GetPrivateTempFolder()));
}

// As systems do that run out of memory.
TEST_F(Jobs, ProgramsThatAreKilledAreNamed) {
  // The script kills itself with signal 9, which is told as 128 + 9 = 137. Before that it starts a
  // child that would sleep for ten minutes and notes its number in a file, so that the test can
  // look for this child afterwards.
  const std::string program =
      Put("qrun", "#!/bin/sh\nsleep 600 & echo $! > '" + folder + "child'\nkill -9 $$\n");
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  std::string text;
  try {
    RunQRun({}, 60, nullptr, nullptr, program.c_str());
  } catch (const BVError& error) {
    text = error.GetText();
  }
  EXPECT_NE(text.find("The program that draws pages was ended (137)"), std::string::npos) << text;
  const std::string child = "/proc/" + std::to_string(std::stoi(Text("child"))) + "/cmdline";
  std::string command;
  // The command line of a process can no longer be read once it has ended, so a failing getline
  // means that the child is gone. That may take a moment after the error, hence up to 500 waits of
  // 10 ticks.
  for (i32 i = 0; i < 500 && std::getline(std::ifstream(child), command); ++i) SleepTicks(10);
  EXPECT_FALSE(std::getline(std::ifstream(child), command)) << command;
}

// It would do so until the stack ends.
TEST_F(Jobs, NoConfigurationRunsItself) {
  Put("in.pdf", "%PDF");
  BVConfiguration& configurations = server.GetConfigurations();
  // Writes a preset and copies it into the settings at once, so that Run starts with the one
  // stored last. `key::Name` means the namespace although a parameter is called key, since a name
  // in front of :: is looked up among namespaces and types only.
  const auto store = [&](const char* name, const char* type, const char* key, const char* value) {
    configurations.SelectPreset(name);
    configurations.SetString(key::Name, name);
    configurations.SetString(key::ConfigurationType, type);
    configurations.SetString(key, value);
    configurations.GetCurrentData(configuration);
  };
  store("A", "2", "Rules", "0 =\n{\nName = B\n}\n");
  store("B", "2", "Rules", "0 =\n{\nName = A\n}\n");
  // B is stored last and runs first; it runs A, and A asks for B again. The error has to name B,
  // which is where the ring closes. C asks for itself at once, without a second one between.
  EXPECT_NE(Run("in.pdf", "out.pdf").find("runs itself: \"B\""), std::string::npos);
  store("C", "2", "Rules", "0 =\n{\nName = C\n}\n");
  EXPECT_NE(Run("in.pdf", "out.pdf").find("runs itself: \"C\""), std::string::npos);
  // This type names what it runs in Configuration1 and not in Rules, so the ring has to be noticed
  // on that way too.
  store("D", "7", "Configuration1", "D");
  EXPECT_NE(Run("in.pdf", "out.pdf").find("runs itself: \"D\""), std::string::npos);
}

// Requests whose result nobody could open, or would expect under that name.
TEST_F(Jobs, ImpossibleOutputsAreRefused) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
  EXPECT_NE(Run("in.pdf", "out.tif").find("Error=19"), std::string::npos);
  // The only page is page 1. Option 3 keeps nothing but the range, so no page would be left and
  // the job refuses. Option 4 takes the range away, so everything stays and the job succeeds.
  Set("PageRange", "9");
  Set("PageRangeOption", "3");
  EXPECT_NE(Run("in.pdf", "out.pdf").find("keeps no page"), std::string::npos);
  EXPECT_FALSE(Exists("out.pdf"));
  Set("PageRangeOption", "4");
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");

  BVPixMapTiff picture;
  picture.Create(3, 2, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  // These extensions promise a format that the job cannot write, in small letters or capitals, and
  // it says so before anybody gets a file that will not open. The extensions in the next loop
  // promise nothing, so those names are kept.
  for (const char* name : {"a.webp", "a.PNG"}) {
    EXPECT_NE(Run("in.tif", name).find("Pictures are not written"), std::string::npos) << name;
  }
  for (const char* name : {"a.part", "a.g", "a"}) EXPECT_EQ(Run("in.tif", name), name);
  // Unless a format is asked for: the result is called after that.
  Set("ImageCompressionMethod", "JPEG");
  EXPECT_EQ(Run("in.tif", "job.pdf"), "job.jpg");
  Set("ImageCompressionMethod", "ZIP");
  EXPECT_EQ(Run("in.tif", "job.pdf"), "job.tif");
}

// The first bytes of a file tell its format, whatever the name says. in.jpg holds a TIFF picture,
// and the error has to say that. text.jpg holds none, so the error shows how it starts: 0x54 and
// 0x68 are the letters "Th".
TEST_F(Jobs, PicturesWithTheWrongNameAreNotCalledDamaged) {
  BVPixMapTiff picture;
  picture.Create(3, 2, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  std::filesystem::rename(folder + "in.tif", folder + "in.jpg");
  Put("text.jpg", "This is a text, and no picture at all");
  EXPECT_NE(Run("in.jpg", "out.jpg").find("in TIF format"), std::string::npos);
  EXPECT_NE(Run("text.jpg", "out.jpg").find("starts with 0x54 0x68"), std::string::npos);
}

// Paper in its place would be a success that nobody wants.
TEST_F(Jobs, InksWithoutAColorAreNoPaper) {
  BVInkColorSpace inks("Gold");
  inks.AddChannels(BVInkColorSpace::MakeCMYK());
  BVPixMapTiff picture;
  picture.Create(1, 1, inks.GetColorType());
  // The channel is called Gold, but nothing in the file says what Gold looks like. When it has to
  // become process colours there is nothing to compute from, and the job must fail for both
  // destinations instead of leaving the ink out.
  picture.SetChannelNames(inks);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  Set("ConversionCMYKImage", "2");
  Set("SrcProfileCMYKImage", (kProfiles + "default_cmyk.icc").c_str());
  Set("SpotColorsConversion", "3");
  for (const char* device : {"default_cmyk.icc", "srgb.icc"}) {
    Set("DstProfile", (kProfiles + device).c_str());
    const std::string result = Run("in.tif", "out.tif");
    EXPECT_NE(result.find("No color is known"), std::string::npos) << result << device;
  }
  // When the process inks stay, Gold can stay as a channel beside them. Nobody needs its colour
  // then, and the same picture passes.
  Set("ConversionCMYKImage", "0");
  EXPECT_EQ(Run("in.tif", "out.tif"), "out.tif");
}

// This type works on the file itself, with output and input of one name, and puts a report beside
// it. The two files counted at the end are in.tif and in_REPORT_.pdf.
TEST_F(Jobs, ProfilesAreTaggedInPlace) {
  BVPixMapTiff picture;
  picture.Create(1, 1, kColorRGB);
  picture.Write(BVFileSpec((folder + "in.tif").c_str()));
  configuration = BVDataBase();
  Set("ConfigurationType", "4");
  EXPECT_EQ(Run("in.tif", "in.tif"), "in.tif");
  EXPECT_TRUE(Exists("in_REPORT_.pdf"));
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2);
}

// They say that its pages were to be flattened, and hosts take them for other documents.
TEST_F(Jobs, SettingsOfAFlattenedResultNeedNoCorrection) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R>>",
                         MakeStreamObject("", "1 0 0 rg 0 0 50 50 re f")}));
  Set("TR_Preprocessing", "1");
  Set("CorrectionMode", "1");
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
}

// What an outside program gets and gives, without one: it takes each page as it is.
class NestedJobs : public Jobs {
 protected:
  NestedJobs() {
    RegisterPDFRasterizerModule();
    BVPixMapTiff page;
    page.Create(1, 1, kColorCMYK);
    // Full cyan and nothing else, so each page that the script "draws" has the same known inks.
    page.SetPixel(0, 0, BVVector(4, kColorCMYK, 100, 0, 0, 0));
    page.Write(BVFileSpec((folder + "page").c_str()));
    // At the end of the loop `output` is the last argument and `input` the one before it. A
    // document with /Encrypt is refused, so the job must hand over one that is open. With --reduce
    // the document comes back unchanged. Otherwise the cyan picture is given out: as the output
    // itself for one page, or as numbered TIFF files for more.
    const std::string program = Put("qrun", R"(#!/bin/sh
count=1
for argument; do
  case $argument in
    --PageCount=*) count=${argument#*=};;
    --reduce) reduces=1;;
  esac
  input=$output
  output=$argument
done
grep -q /Encrypt "$input" && exit 1
if [ $reduces ]; then exec cp "$input" "$output"; fi
if [ $count = 1 ]; then exec cp "${0%/*}/page" "$output"; fi
for page in $(seq $count); do cp "${0%/*}/page" "${output%.*}_$page.tif"; done
)");
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    BVGlobalSettings::SetString("qrun", program.c_str());
    for (const char* key : {"DocumentColorSpace", "SrcProfileCMYKImage", "SrcProfileCMYKVector"}) {
      Set(key, (kProfiles + "default_cmyk.icc").c_str());
    }
  }
  // The path is global, so tests without this fixture would go on using the script.
  ~NestedJobs() override { BVGlobalSettings::SetString("qrun", ""); }

  // What the page shows, with the forms that it draws.
  std::string GetText(const std::string& name, i32 page) {
    // The password is set for any document, as the same method reads protected and open ones.
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->SetPasswords("\"open me\"");
    document->Open(MakeInput(Text(name)));
    std::string text;
    // Walks through the content in the order of drawing. A shown text is added; a drawn form is
    // looked up in the resources of its holder and searched in the same way before the walk goes
    // on. "P3 M3 L3 " therefore also tells in which order the three are painted. It is a
    // std::function because it calls itself.
    const std::function<void(const PDFObj&, const std::string&)> add =
        [&](const PDFObj& holder, const std::string& content) {
          // Finds strings of letters, digits and underscores in front of Tj, and names in front of
          // Do. Texts with blanks or in arrays are passed over, so the documents below show single
          // words such as P1.
          static const std::regex kShown("\\((\\w+)\\) ?Tj|/(\\w+) Do");
          for (std::sregex_iterator word(content.begin(), content.end(), kShown), end; word != end;
               ++word) {
            if ((*word)[1].matched) {
              text += (*word)[1].str() + " ";
              continue;
            }
            const PDFAtom key = document->InternName((*word)[2].str().c_str());
            const PDFObj form = holder.DictGet("Resources"_pdf).DictGet("XObject"_pdf).DictGet(key);
            add(form, ReadData(form));
          }
        };
    const PDFObj object = GetPDFPages(document.Get())[page];
    const PDFObj contents = object.DictGet("Contents"_pdf);
    std::string all;
    // Contents may also be an array of streams. They are joined with a line break, so that the
    // last word of one does not run into the first of the next.
    if (contents.GetType() == PDFObj::kArray) {
      for (i32 i = 0; i < contents.ArraySize(); ++i) all += ReadData(contents.ArrayAt(i)) + "\n";
    } else {
      all = ReadData(contents);
    }
    add(object, all);
    return text;
  }
};

// Whatever runs inside a job sees the pages, layers and passwords of the job.
TEST_F(NestedJobs, ReadTheDocumentAsTheJobDoes) {
  std::vector<std::string> objects{
      "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[3 0 R]/D<<>>>>>>",
      "<</Type/Pages/Count 5/Kids[5 0 R 7 0 R 9 0 R 11 0 R 13 0 R]>>", "<</Type/OCG/Name(Keep)>>",
      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"};
  // Each page shows P, then L inside the layer "Keep", then M, each with the number of the page.
  // One string thus tells which page it is, whether the layer is there and where it is drawn.
  for (int page = 1; page <= 4; ++page) {
    const std::string number = std::to_string(page);
    // A page about to be added becomes object size() + 1, and its contents the one after it. Four
    // objects exist before the first page, so that page is object 5 and its contents object 6, as
    // the list of Kids says.
    objects.push_back("<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents " +
                      std::to_string(objects.size() + 2) +
                      " 0 R/Resources<</Font<</F 4 0 R>>/Properties<</K 3 0 R>>>>>>");
    objects.push_back(MakeStreamObject("", "BT /F 9 Tf (P" + number +
                                               ") Tj ET /OC /K BDC BT /F 9 Tf (L" + number +
                                               ") Tj ET EMC BT /F 9 Tf (M" + number + ") Tj ET"));
  }
  // Blank pages have nothing to draw.
  objects.push_back("<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>>");
  Put("in.pdf", MakePDF(objects));
  // Option 3 keeps only this range, so the result has pages 3 and 4 and the blank one. Whatever
  // looks into the document during the job has to count by that.
  Set("PageRange", "3-5");
  Set("PageRangeOption", "3");
  Set("CalcInkAmount", "1");
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
  // The script gives the same picture before and after the conversion, so the saving has to be
  // exactly nothing. Any other value, or none, would mean that the two measurements did not see
  // the same pages.
  EXPECT_EQ(report.GetValue("Ink saving"), "0.0%") << report.GetListValue("Warning", 0).CStr();
  ASSERT_EQ(report.GetListCount("InkInfo"), 4);
  EXPECT_EQ(report.GetListRecord("InkInfo", 1)->GetString("Ink"), "Magenta");
  {
    const BVString program = BVGlobalSettings::GetString("qrun");
    // Without the program there are no figures about ink, but the document itself does not need
    // them. The job succeeds and warns, with the path that it tried.
    BVGlobalSettings::SetString("qrun", "/no/such/program");
    EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
    EXPECT_GE(report.GetListValue("Warning", 0).Find("pages is missing: /no/such/program"), 0);
    BVGlobalSettings::SetString("qrun", program);
  }

  Set("CalcInkAmount", "0");
  Set("TR_Reduce", "1");
  Set("TR_ReduceAlways", "1");
  Set("PDFLayerRules", "0 =\n{\nName = Keep\nOption = 1\n}\n");
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
  // The first page of the result is page 3 of the source. L stands last because option 1 draws the
  // layer after all the rest.
  EXPECT_EQ(GetText("out.pdf", 0), "P3 M3 L3 ");
  EXPECT_EQ(GetText("out.pdf", 1), "P4 M4 L4 ");

  // Each layer is painted once, prepared or not.
  Set("PageRangeOption", "0");
  for (const char* preprocesses : {"1", "0"}) {
    Set("TR_Preprocess", preprocesses);
    // 0 leaves the layer in its place between P and M, 1 draws it at the end, and 2 takes it away.
    // A layer that was painted twice would show as a second L1.
    for (const auto& [option, text] :
         {std::pair{"0", "P1 L1 M1 "}, {"1", "P1 M1 L1 "}, {"2", "P1 M1 "}}) {
      Set("PDFLayerRules", BVString("0 =\n{\nName = Keep\nOption = ") + option + "\n}\n");
      EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
      EXPECT_EQ(GetText("out.pdf", 0), text);
    }
  }
}

// The rest of the document needs no program then, but the layer must come back.
TEST_F(NestedJobs, LayersThatBlendMayBeLeftAlone) {
  Put("in.pdf",
      MakePDF({"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[3 0 R]/D<<>>>>>>",
               "<</Type/Pages/Count 1/Kids[5 0 R]>>", "<</Type/OCG/Name(Keep)>>",
               "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 6 0 R/Resources<<"
               "/Font<</F 4 0 R>>/Properties<</K 3 0 R>>/ExtGState<</T<</ca .5>>>>>>>>",
               MakeStreamObject("",
                                "BT /F 9 Tf (P) Tj ET /OC /K BDC q /T gs BT /F 9 Tf (L) Tj ET Q "
                                "EMC")}));
  // The transparency is inside the layer, and with this rule the layer is kept out of the
  // reduction. The L at the end shows that it was put back afterwards.
  Set("TR_Reduce", "1");
  Set("PDFLayerRules", "0 =\n{\nName = Keep\nOption = 1\n}\n");
  EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
  EXPECT_EQ(GetText("out.pdf", 0), "P L ");
}

// They are drawn last then.
TEST_F(NestedJobs, TellWhatLayersThatAreLeftAloneCover) {
  const std::string layer = "/OC /K BDC /T gs 9 9 50 50 re f EMC ";
  Set("TR_Reduce", "1");
  Set("PDFLayerRules", "0 =\n{\nName = Keep\nOption = 1\n}\n");
  // The layer covers the square from 9 to 59. Text at 20 20 that was drawn after it would vanish
  // below it once the layer comes last, and this has to be told. Text drawn before it was covered
  // already, and text at a height of 70 lies outside. In the last case the transparent fill is not
  // in the layer, and nothing is told.
  for (const auto& [content, isTold] :
       {std::pair{"BT /F 9 Tf 20 20 Td (below) Tj ET " + layer, false},
        {layer + "BT /F 9 Tf 20 20 Td (above) Tj ET", true},
        {layer + "BT /F 9 Tf 20 70 Td (beside) Tj ET", false},
        {"/OC /K BDC 9 9 50 50 re S EMC /T gs 20 20 9 9 re f", false}}) {
    Put("in.pdf",
        MakePDF({"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[3 0 R]/D<<>>>>>>",
                 "<</Type/Pages/Count 1/Kids[5 0 R]>>", "<</Type/OCG/Name(Keep)>>",
                 "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
                 "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 6 0 R/Resources<<"
                 "/Font<</F 4 0 R>>/Properties<</K 3 0 R>>/ExtGState<</T<</ca .5>>>>>>>>",
                 MakeStreamObject("", content)}));
    EXPECT_EQ(Run("in.pdf", "out.pdf"), "out.pdf");
    EXPECT_EQ(report.GetListCount("PagesToCheck"), isTold ? 1 : 0) << content;
  }
}

// Every kind of job has the passwords of its configuration.
TEST_F(Jobs, OpenProtectedDocuments) {
  std::filesystem::copy_file(TINTORA_SOURCE_DIR "/tests/data/encrypted/rc4-128-password.pdf",
                             folder + "locked.pdf");
  Set("SpotColorsConversion", "3");
  StoreConfiguration("Press");
  Set("Configurations", "Press");
  Set("Format", "Text");
  for (const char* type : {"1", "4"}) {
    Set("ConfigurationType", type);
    // Each turn begins without the password, since the turn before has left it set.
    Set("PDFPasswords", "");
    const bool isReport = *type == '1';  // which tells of the fault in its text
    EXPECT_EQ(Run("locked.pdf", "out.pdf").find("Error") == std::string::npos, isReport);
    const std::string before = isReport ? Text("out.txt") : "";
    Set("PDFPasswords", "\"open me\"");
    EXPECT_EQ(Run("locked.pdf", "out.pdf"), isReport ? "out.txt" : "out.pdf");
    // With the password the report must say something else than before, or it would still be
    // telling that the document is locked. For the other type there is no text to compare.
    EXPECT_TRUE(!isReport || Text("out.txt") != before);
  }
}

// This type runs two configurations on one document and numbers the results, so that "out.pdf"
// becomes out_1.pdf and out_2.pdf, and the first is returned. The password is stored with "Press"
// and not in the comparing configuration, because StoreConfiguration empties the settings.
TEST_F(NestedJobs, CompareProtectedDocuments) {
  std::filesystem::copy_file(TINTORA_SOURCE_DIR "/tests/data/encrypted/rc4-128-password.pdf",
                             folder + "locked.pdf");
  Set("PDFPasswords", "\"open me\"");
  StoreConfiguration("Press");
  Set("ConfigurationType", "7");
  Set("Configuration1", "Press");
  Set("Configuration2", "Press");
  EXPECT_EQ(Run("locked.pdf", "out.pdf"), "out_1.pdf");
  EXPECT_TRUE(Exists("out_2.pdf"));
}

// A host may answer any number, and only once, while the job reads what may be damaged.
TEST_F(Jobs, EndWhenTheHostSaysSo) {
  struct Host : BVProgress {
    void SetProgress(double) override {
      // The error comes on one call, when the count reaches 0; later calls go on below it and
      // raise nothing. A handler inside the job that passes over errors of damaged data must not
      // swallow this one, for the host will not repeat it.
      if (--left == 0) BVRaise(BVError::IndexError, "Host", __LINE__);
    }
    i32 left;
  } host;
  std::string content;
  for (i32 i = 0; i < 500; ++i) content += "1 0 0 rg 1 1 1 1 re f\n";
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                         MakeStreamObject("", content)}));
  const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
  i32 stops = 0;
  // Each turn lets the host stop the job one call later than the turn before, until the job is
  // through before the stop is due. The stop thus falls on one step of the work after another.
  // Each time the error has to arrive with its own code, and no output may exist.
  for (bool isDone = false; !isDone; ++stops) {
    ConversionJob job{.server = server,
                      .trafoCache = *cache,
                      .input = BVFileSpec((folder + "in.pdf").c_str()),
                      .outputs = {BVFileSpec((folder + "out.pdf").c_str())},
                      .progress = &host};
    host.left = stops + 1;
    try {
      ConvertFile(job, configuration);
      isDone = true;
      // The job has returned without an error, so the stop cannot have been due. A count of 0 or
      // less would mean that it was raised and lost on the way.
      EXPECT_GT(host.left, 0) << "the stop " << stops << " had no effect";
    } catch (const BVError& error) {
      EXPECT_EQ(error.GetCode(), BVError::IndexError);
      EXPECT_FALSE(Exists("out.pdf"));
    }
  }
  // Guards the loop itself: a job that hardly tells its progress would end it after a turn or two
  // and prove nothing.
  EXPECT_GT(stops, 10);
}

// Whatever may have passed over the error, a document that lacks something is no result.
TEST_F(Jobs, HoldNoMoreThanTheirFileJustifies) {
  Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>",
                         MakeStreamObject("", "1 0 0 rg 1 1 1 1 re f")}));
  const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
  const auto run = [&](i64 most) {
    // The limit holds for as long as this object lives, so it has to stand in front of the
    // conversion and in the same block.
    const BVJobMemory::Scope memory(std::make_shared<BVJobMemory>(most));
    ConversionJob job{.server = server,
                      .trafoCache = *cache,
                      .input = BVFileSpec((folder + "in.pdf").c_str()),
                      .outputs = {BVFileSpec((folder + "out.pdf").c_str())}};
    ConvertFile(job, configuration);
  };
  // The failing run comes first, as a file left by the good one would spoil the check that there
  // is none. With a limit of 0 the job cannot hold anything; 8 << 20 is 8 MiB, plenty for one
  // small page.
  EXPECT_ERROR(BVError::MemFullErr, run(0));
  EXPECT_FALSE(Exists("out.pdf"));
  run(8 << 20);
  EXPECT_TRUE(Exists("out.pdf"));
}

// A window that shows the progress takes longer for that than such a page takes.
TEST_F(Jobs, LeaveTheHostTimeForItsOwnWork) {
  struct Host : BVProgress {
    void SetProgress(double) override { ++calls; }
    i32 calls = 0;
  } host;
  // The steps tell three times as often; a busy machine may take minutes, and so more calls.
  constexpr i32 kPages = 3000, kMost = 12000;
  // The second object is the page tree. Its text is known only after the loop, but its place must
  // be taken now, because the numbers of all later objects follow from the order in the list.
  std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", ""};
  std::string pages;
  for (i32 i = 0; i < kPages; ++i) {
    // The page becomes object size() + 1 and its contents size() + 2, which is 3 and 4 for the
    // first one. The number is noted here, before the page is added and the size changes.
    pages += std::to_string(objects.size() + 1) + " 0 R ";
    objects.push_back("<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents " +
                      std::to_string(objects.size() + 2) + " 0 R>>");
    objects.push_back(MakeStreamObject("", "1 0 0 rg 1 1 1 1 re f"));
  }
  objects[1] = "<</Type/Pages/Count " + std::to_string(kPages) + "/Kids[" + pages + "]>>";
  Put("in.pdf", MakePDF(objects));
  const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
  ConversionJob job{.server = server,
                    .trafoCache = *cache,
                    .input = BVFileSpec((folder + "in.pdf").c_str()),
                    .outputs = {BVFileSpec((folder + "out.pdf").c_str())},
                    .progress = &host};
  ConvertFile(job, configuration);
  EXPECT_LT(host.calls, kMost);
}

// The script refuses a document with /Encrypt, so these runs pass only if the job opens the
// document with the password and gives the program an unprotected copy.
TEST_F(NestedJobs, OpenProtectedDocuments) {
  std::filesystem::copy_file(TINTORA_SOURCE_DIR "/tests/data/encrypted/rc4-128-password.pdf",
                             folder + "locked.pdf");
  Set("PDFPasswords", "\"open me\"");
  Set("CalcInkAmount", "1");
  EXPECT_EQ(Run("locked.pdf", "out.pdf"), "out.pdf");
  EXPECT_EQ(report.GetValue("Ink saving"), "0.0%") << report.GetListValue("Warning", 0).CStr();
  Set("CalcInkAmount", "0");
  Set("TR_Reduce", "1");
  Set("TR_ReduceAlways", "1");
  Set("PDFLayerRules", "0 =\n{\nName = \"$BACKGROUND\"\nOption = 1\n}\n");
  EXPECT_EQ(Run("locked.pdf", "out.pdf"), "out.pdf");
  // The page went through the program in parts and has to show the same words in the same order as
  // the source.
  EXPECT_EQ(GetText("out.pdf", 0), GetText("locked.pdf", 0));
}

}  // namespace
