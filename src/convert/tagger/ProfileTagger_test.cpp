/*
 * Checks BVProfileTagger from its settings and quality rules up to whole files and written
 * reports. TaggerRun makes small images separated for one of two presses, writes them to a
 * temporary folder, runs ProcessFile, and reads back the embedded profile and the report.
 * TaggerDocument puts such images into PDF files with known object numbers and opens the result
 * again. Settings, tagger and report belong to the fixture, so the runs of one test share them,
 * and a change to the settings takes effect with the next run. The fixture tests are skipped where
 * the press profiles are not installed.
 */
#include "convert/tagger/ProfileTagger.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <unistd.h>

#include "base/core/Error_test.h"
#include "base/core/Random.h"
#include "base/io/File.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"
#include "convert/job/Job.h"
#include "convert/tagger/TaggerImage.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/PixMapTiff.h"
#include "image/PixMapTools.h"
#include "match/ICCTrafoMgr.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"
#include "report/Judges_test.h"
#include "report/PDFWriter.h"
#include "report/TextWriter.h"

namespace {

// Tests call a press by its index here. SetUp makes the two files the candidates a and b in the
// same order, so press 0 is candidate 0.
const char* const kPresses[] = {"/usr/share/color/icc/ghostscript/default_cmyk.icc",
                                "/usr/share/color/icc/ghostscript/ps_cmyk.icc"};
constexpr i32 kSize = 100;  // of the images

BVPtr<BVICCProfile> ReadPress(i32 index) {
  return BVProfileSpec(BVFileSpec(kPresses[index])).GetProfile();
}

// The text holds the minimum quality and the two demands on an improvement. An empty database
// brings the defaults 50, 2 and 25, while a tagger without settings shows three empty places.
TEST(ProfileTagger, SettingsHaveDefaults) {
  BVProfileTagger tagger;
  EXPECT_EQ(tagger.GetSettingsText(), "v1///");
  BVDataBase settings;
  tagger.SetSettings(&settings);
  EXPECT_EQ(tagger.GetSettingsText(), "v1/50/2/25");
  settings.SetString("MinQuality", "60.5");
  settings.SetString("Profiles/a", "/profiles/one.icc");
  tagger.SetSettings(&settings);
  EXPECT_EQ(tagger.GetSettingsText(), "v1/60.5/2/25");
  EXPECT_EQ(tagger.GetCandidates().GetCount(), 1);
  EXPECT_FALSE(tagger.GetDefaultProfile().HasName());
  // Null takes the settings back to the state before the first call, and the candidates go with
  // them.
  tagger.SetSettings(nullptr);
  EXPECT_EQ(tagger.GetSettingsText(), "v1///");
  EXPECT_EQ(tagger.GetCandidates().GetCount(), 0);
}

// With the default demands of 2 and 25, an old quality of 60 is first raised to 62. A quarter of
// the 38 that are left to 100 adds 9.5, which makes 71.5. The new quality has to lie above that,
// so 71.5 fails and 71.6 passes. With a minimum of 0 these demands do not count, and 30.1 beats
// 30.
TEST(ProfileTagger, NewProfilesMustBeBetter) {
  const struct {
    const char* minQuality;
    double newQuality, oldQuality;
    bool isImprovement;
  } cases[] = {
      {"70", 55, 0, true},  // what has no profile gets one from 50 percent on
      {"70", 50, 0, false},    {"40", 40, 0, false},  {"40", 40.1, 0, true},
      {"50", 71.5, 60, false},  // 62 and a quarter of the rest
      {"50", 71.6, 60, true},  {"80", 79, 20, false}, {"0", 30.1, 30, true},
      {"0", 30, 30, false},    {"-1", 49, 0, false},  {"-1", 51, 0, true},
      {"-5", 0.1, 0, true},
  };
  for (const auto& test : cases) {
    BVDataBase settings;
    settings.SetString("MinQuality", test.minQuality);
    BVProfileTagger tagger;
    tagger.SetSettings(&settings);
    EXPECT_EQ(tagger.IsImprovement(test.newQuality, test.oldQuality), test.isImprovement)
        << test.minQuality << " " << test.newQuality << " " << test.oldQuality;
  }
}

// The result is -1 both for samples that are skipped and for those that were tested without
// finding a profile, so the log is what tells them apart. Four rows alone do not make CMYK: the
// type decides, and kColor4CLR counts as multicolor.
TEST(ProfileTagger, TellsWhyAnImageIsNotTested) {
  BVDataBase settings;
  BVProfileTagger tagger;
  tagger.SetSettings(&settings);
  const struct {
    BVMatrix samples;
    bool testsAll;
    i32 result;
    const char* log;
  } cases[] = {
      {BVMatrix(3, 1000, kColorRGB), true, -1, "Skipped (no black channel).\n"},
      {BVMatrix(5, 1000, 0), true, -1, "Skipped (multicolor).\n"},
      {BVMatrix(4, 1000, kColor4CLR), true, -1, "Skipped (multicolor).\n"},
      {BVMatrix(4, 1000, kColorCMYK), true, -1, "Image TAC = 0.0%/0.0%\nNo Profile found\n"},
  };
  for (const auto& test : cases) {
    BVBuffer log;
    EXPECT_EQ(tagger.FindBestProfile(test.samples, &log, test.testsAll).best, test.result);
    EXPECT_EQ(log.GetString(), test.log);
  }
  const BVMatrix flat(4, 1000, kColorCMYK);
  // The same kind of flat samples went through above because testsAll was true. Without it they
  // are turned away before a candidate is tried, with a result of their own. The log may be null.
  EXPECT_EQ(tagger.FindBestProfile(flat, nullptr).best, TaggerImageTest::kUselessImage);
  EXPECT_ERROR(BVError::ArgErr, tagger.FindBestProfileForImage(nullptr, nullptr));
}

// Pictures that were separated for one of two presses.
class TaggerRun : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The process number keeps test programs that run side by side out of each other's folder.
    folder_ = testing::TempDir() + "taggerrun" + std::to_string(getpid());
    std::filesystem::create_directories(folder_);
    // The old path has to be read before the next line replaces it, as TearDownTestSuite puts it
    // back. With the shared folder moved here, files that the tagger leaves there can be counted,
    // and they vanish with the test folder.
    sharedFolder_ = BVFileSpec::GetSpecialFolderPath(BVFileSpec::kSharedFolder);
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, folder_.c_str());
  }
  static void TearDownTestSuite() {
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, sharedFolder_);
    std::filesystem::remove_all(folder_);
  }
  void SetUp() override {
    for (const char* press : kPresses) {
      // GTEST_SKIP returns from SetUp and keeps the body of the test from running, so no test
      // meets a half-filled settings_.
      if (!std::filesystem::exists(press)) GTEST_SKIP() << "no profiles of presses";
    }
    settings_.SetString("Profiles/a", kPresses[0]);
    settings_.SetString("Profiles/b", kPresses[1]);
  }

  static BVFileSpec GetFile(const char* name) { return BVFileSpec((folder_ + "/" + name).c_str()); }
  // Reads byte for byte. A file that cannot be opened gives an empty string.
  static std::string ReadAll(const BVFileSpec& file) {
    std::ifstream data(file.GetPath().CStr(), std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(data), {});
  }
  // Gives the image the traits of one press: 10000 random Lab colors, one for each pixel, go
  // through the inverse transform of its profile. The inks that come out reproduce these colors
  // best on that press, which is what the tagger has to find out.
  static void Separate(BVPixMap& image, i32 press) {
    BVRandom random;
    BVMatrix colors(3, kSize * kSize, kColorLab);
    for (i32 i = 0; i < colors.GetCols(); ++i) {
      colors.At(0, i) = random.NextDouble(10, 95);
      colors.At(1, i) = random.NextDouble(-30, 30);
      colors.At(2, i) = random.NextDouble(-30, 30);
    }
    FillPatchImage(image, ReadPress(press)->GetInverseTrafo(0)->ApplyMatrix(colors), kSize);
  }
  // A file of the format that its name says.
  static BVFileSpec WriteImage(const char* name, i32 press, BVICCProfile* profile = nullptr) {
    const BVFileSpec file = GetFile(name);
    // A stub has to be on disk before NewPixMapForFile looks at the file: "II*", the start of a
    // little-endian TIFF, for TIFF names, and nothing for the others. The stream is a temporary,
    // so it is closed at the end of this statement. Write then puts the real image in its place.
    std::ofstream(file.GetPath().CStr()) << (file.GetFileKind() == BVFileSpec::kTIFF ? "II*" : "");
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    Separate(*image, press);
    // Null, the default, leaves the image untagged.
    image->SetProfile(profile);
    image->Write(file);
    return file;
  }
  static BVString GetEmbeddedProfile(const BVFileSpec& file) {
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    image->Read(file);
    const BVICCProfile* const profile = image->GetProfile(false);
    // No profile gives an empty name, so a test that expects "" asks for an untagged file.
    return profile ? profile->GetName() : BVString();
  }
  void Run(const BVFileSpec& input, const BVFileSpec& output) {
    // Settings are handed over on each run, so that a test can change settings_ between two runs.
    tagger_.SetSettings(&settings_);
    // Without this, a file from an earlier run could pass for the result of one that wrote
    // nothing.
    std::filesystem::remove(output.GetPath().CStr());
    tagger_.ProcessFile(input, output, &log_, nullptr, &report_);
  }
  // The image is its place in the list of the report, not its object number in a document.
  BVString GetResult(const char* key, i32 image = 0) {
    return report_.GetListRecord("Images", image)->GetString(key);
  }

  // Both fixtures use these statics. The suite setup runs once for each of them and fills them
  // anew.
  static inline std::string folder_;
  static inline BVString sharedFolder_;
  BVDataBase settings_;
  BVProfileTagger tagger_;
  BVReport report_;
  BVBuffer log_;
};

TEST_F(TaggerRun, ImageFilesGetTheProfileOfTheirPress) {
  for (const char* name : {"photo.tif", "photo.jpg"}) {
    const BVFileSpec input = WriteImage(name, 1), output = GetFile("result.out");
    Run(input, output);
    EXPECT_EQ(GetEmbeddedProfile(output), ReadPress(1)->GetName()) << name;
    EXPECT_EQ(GetResult("ProfileAfter"), ReadPress(1)->GetName().TrimChars());
    EXPECT_EQ(GetResult("ProfileBefore"), "");
    EXPECT_EQ(GetResult("AnnotType"), "3");
    EXPECT_EQ(report_.GetValue("Settings"), "v1/50/2/25");
    // Now it has the right one, and stays as it is.
    const BVFileSpec again = GetFile("again.out");
    // The name result.out tells no format, so the kind of this input has to come from its data.
    Run(output, again);
    EXPECT_EQ(GetResult("ProfileAfter"), "Unchanged");
    // Equal bytes show that the file was copied and not encoded again.
    EXPECT_TRUE(ReadAll(again) == ReadAll(output));
  }
}

TEST_F(TaggerRun, PicturesInJpegFilesStayAsTheyAre) {
  const BVFileSpec input = WriteImage("wrong.jpg", 1, ReadPress(0).Get());
  const BVFileSpec output = GetFile("right.jpg");
  Run(input, output);
  EXPECT_EQ(GetEmbeddedProfile(output), ReadPress(1)->GetName());
  const std::string before = ReadAll(input), after = ReadAll(output);
  // Compares from the last start-of-scan marker to the end of the file. Inside the coded data of a
  // scan, FF is followed by 00 or a restart marker, so FF DA cannot turn up there by chance. Equal
  // bytes mean that the pixels were not compressed a second time.
  const std::string scan = before.substr(before.rfind("\xFF\xDA"));
  // A short tail would prove little, so the scan has to have some length.
  EXPECT_GT(scan.size(), 1000u);
  EXPECT_TRUE(after.ends_with(scan));
  // A negative quality takes profiles out that nothing better replaces.
  settings_.Remove("Profiles");
  // No candidate is left, so the change carries no profile and WriteTagged takes out the wrong one
  // that the input still has.
  settings_.SetString("MinQuality", "-5");
  Run(input, output);
  EXPECT_EQ(GetEmbeddedProfile(output), "");
  EXPECT_TRUE(ReadAll(output).ends_with(scan));
}

// Layers, other pages, and what only other programs know.
TEST_F(TaggerRun, FilesKeepAllButTheirProfile) {
  for (const char* name : {"whole.tif", "whole.psd"}) {
    const BVFileSpec input = WriteImage(name, 1, ReadPress(0).Get()),
                     output = GetFile("result.out");
    // Stands for data behind the image that no codec knows. A rewrite from the pixels would lose
    // it.
    std::ofstream(input.GetPath().CStr(), std::ios::app) << "more";
    Run(input, output);
    EXPECT_EQ(GetEmbeddedProfile(output), ReadPress(1)->GetName()) << name;
    // With a new profile the bytes may stand anywhere in the file. After a mere removal, below,
    // they have to be at its end again.
    EXPECT_NE(ReadAll(output).find("more"), std::string::npos) << name;
    BVDataBase dropping;
    dropping.SetString("MinQuality", "-5");
    // Run reads settings_, so the settings without candidates change places with it for one run.
    // The swap back gives the next file name its candidates again.
    std::swap(settings_, dropping);
    Run(input, output);
    std::swap(settings_, dropping);
    EXPECT_EQ(GetEmbeddedProfile(output), "") << name;
    EXPECT_TRUE(ReadAll(output).ends_with("more")) << name;
  }
}

// Adds a fifth channel to a CMYK image and expects the tagger to judge the first four alone.
TEST_F(TaggerRun, MasksSayNothingOfThePress) {
  BVPixMapTiff plain, masked;
  Separate(plain, 1);
  masked.Create(kSize, kSize, FourCC("5CLR"));
  for (i32 i = 0; i < kSize * kSize; ++i) {
    // Pixels are 4 bytes wide in one image and 5 in the other. Pixel 300 goes from bytes 1200 to
    // 1203 to bytes 1500 to 1503, and byte 1504 gets its mask value, 300 modulo 256, which is 44.
    std::copy_n(plain.LockRead() + 4 * i, 4, masked.LockWrite() + 5 * i);
    masked.LockWrite()[5 * i + 4] = static_cast<u8>(i);
  }
  masked.SetProfile(ReadPress(1).Get());
  masked.Write(GetFile("masked.tif"));
  Run(GetFile("masked.tif"), GetFile("result.out"));
  EXPECT_EQ(GetResult("Type"), "CMYK");
  EXPECT_EQ(GetResult("ProfileBefore"), ReadPress(1)->GetName().TrimChars());
  EXPECT_EQ(GetResult("BestProfile"), ReadPress(1)->GetName().TrimChars());
}

// Such profiles are enough to show an image, and say what it was separated for.
TEST_F(TaggerRun, ReducedProfilesStay) {
  const BVPtr<BVICCProfile> profile = ReadPress(0);
  // These tags lead from Lab to inks. Without them the profile can still show an image but no
  // longer separate one. The new name below tells it apart from the candidate made of the same
  // press.
  profile->RemoveTags({FourCC("B2A0"), FourCC("B2A1"), FourCC("B2A2")}, true);
  profile->SetText(FourCC("desc"), "Reduced");
  const BVFileSpec input = WriteImage("reduced.jpg", 0, profile.Get()),
                   output = GetFile("kept.jpg");
  Run(input, output);
  // The profile stays although the complete one of the same press is among the candidates.
  EXPECT_EQ(GetResult("ProfileAfter"), "Skipped");
  EXPECT_EQ(GetEmbeddedProfile(output), "Reduced");
}

// Presses renew their profiles under the old name, and others use that name too.
TEST_F(TaggerRun, TellsWhyTheBestProfileIsNotTaken) {
  // Asks for 100 points more than the old quality, which a scale that ends at 100 cannot give. The
  // better profile is therefore named in the report but not embedded.
  settings_.SetString("MinAbsImprovement", "100");
  Run(WriteImage("kept.tif", 0, ReadPress(1).Get()), GetFile("same.tif"));
  EXPECT_EQ(GetResult("BestProfile"), ReadPress(0)->GetName().TrimChars());
  EXPECT_EQ(GetResult("ProfileAfter"), "Unchanged");
  EXPECT_EQ(GetResult("Reason"), "The improvement is too small for a change.");
}

// Both candidates carry the same name and differ in their contents alone. A result that was
// remembered by name or path would be the wrong one here.
TEST_F(TaggerRun, ProfilesAreKnownByWhatTheyHold) {
  const auto makeProfile = [](i32 press) {
    const BVPtr<BVICCProfile> profile = ReadPress(press);
    profile->SetText(FourCC("desc"), "House press");
    return profile;
  };
  settings_.SetString("Profiles/a", GetFile("a.icc").GetPath());
  settings_.SetString("Profiles/b", GetFile("b.icc").GetPath());
  // The two files change contents in each round: a.icc holds press 0, then 1, then 0 again, and
  // the image is made for the same press. The right answer is therefore candidate 0 in all three
  // rounds.
  for (const i32 press : {0, 1, 0}) {
    makeProfile(press)->WriteFile(GetFile("a.icc"));
    makeProfile(1 - press)->WriteFile(GetFile("b.icc"));
    BVProfileTagger tagger;
    tagger.SetSettings(&settings_);
    BVPixMap image;
    Separate(image, press);
    // The profile of a stranger is looked at first, and leaves nothing behind.
    const auto countFiles = [] {
      i32 count = 0;
      for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_)) {
        // Counts files named after the profile anywhere below the test folder, which is also the
        // shared folder during these tests. A copy that CalcQuality left behind would raise the
        // number.
        count += entry.path().filename().string().starts_with("House press");
      }
      return count;
    };
    const i32 before = countFiles();
    BVProfileSpec stranger(makeProfile(1 - press));
    EXPECT_LT(tagger.CalcQuality(GetImageSamples(image), stranger), 75);
    EXPECT_EQ(countFiles(), before);
    const TaggerImageTest test = tagger.FindBestProfileForImage(&image, nullptr, true);
    EXPECT_EQ(test.best, 0) << press;
    EXPECT_GT(test.bestQuality, 75) << press;
    // The margin of 10 shows that the choice rests on a clear difference and not on chance.
    EXPECT_LT(test.qualities[1], test.bestQuality - 10) << press;
  }
}

// Candidate a is a file that holds no profile, and b does not exist. Each gives one warning, in
// the order of the candidates, and c is still tested and taken.
TEST_F(TaggerRun, UnreadableProfilesAreNamedAndLeftOut) {
  std::ofstream(GetFile("damaged.icc").GetPath().CStr()) << "no profile";
  settings_.SetString("Profiles/a", GetFile("damaged.icc").GetPath());
  settings_.SetString("Profiles/b", "/nowhere/deleted.icc");
  settings_.SetString("Profiles/c", kPresses[1]);
  const BVFileSpec output = GetFile("tagged.tif");
  Run(WriteImage("some.tif", 1), output);
  EXPECT_EQ(GetEmbeddedProfile(output), ReadPress(1)->GetName());
  // An assertion, because the lines below read both entries. A find result of 0 means that the
  // warning begins with the text; what follows it is left open.
  ASSERT_EQ(report_.GetListCount("Warnings"), 2);
  EXPECT_EQ(report_.GetListValue("Warnings", 0).Find("The profile damaged.icc was not tested. "),
            0);
  EXPECT_EQ(report_.GetListValue("Warnings", 1).Find("The profile deleted.icc was not tested. "),
            0);
}

TEST_F(TaggerRun, PicturesThatStayAsTheyAreAreCounted) {
  WriteImage("one.tif", 0);
  WriteImage("other.tif", 0, ReadPress(1).Get());
  // Joins the files into one TIFF of two pages with the tool tiffcp, which has to be installed.
  // The first page is tagged, and the second, with its own profile, is the one further picture of
  // the warning.
  ASSERT_EQ(std::system(("cd '" + folder_ + "' && tiffcp one.tif other.tif both.tif").c_str()), 0);
  Run(GetFile("both.tif"), GetFile("tagged.tif"));
  EXPECT_EQ(report_.GetListValue("Warnings", 0), "1 further pictures of the file stay as they are");
}

TEST_F(TaggerRun, OnlyAnalysesWhenAsked) {
  settings_.SetString("AnalyzeMode", "1");
  const BVFileSpec output = GetFile("none.tif");
  Run(WriteImage("analyzed.tif", 0), output);
  // Run removed any older file of this name, so the check speaks of this run alone.
  EXPECT_FALSE(std::filesystem::exists(output.GetPath().CStr()));
  EXPECT_EQ(report_.GetListCount("Images"), 1);
  const BVFileSpec text = GetFile("text.txt");
  std::ofstream(text.GetPath().CStr()) << "no image";
  EXPECT_ERROR(BVError::UndefProc, Run(text, output));
  // The kind of the file is refused with an error, but ProcessFile had put the name into the
  // report before that.
  EXPECT_EQ(report_.GetValue("File"), "text.txt");
}

// Documents: the first objects are the catalog, the pages, two pages and their contents; images
// follow from 7 on.
class TaggerDocument : public TaggerRun {
 protected:
  static std::string MakeImage(const std::string& entries, const std::string& samples) {
    return MakeStreamObject("/Type/XObject/Subtype/Image/Width 100/Height 100" + entries, samples);
  }
  // Gives the raw bytes of a separated image, 4 for each pixel and 40000 in all, as an
  // uncompressed stream needs them.
  static std::string MakeSamples(i32 press) {
    BVPixMap image;
    Separate(image, press);
    return std::string(reinterpret_cast<const char*>(image.LockRead()), kSize * kSize * 4);
  }
  // Builds the PDF, runs the tagger and opens the output as result_. Entry i of the list becomes
  // object i + 7 with the resource name X and i, so the first is object 7 and /X0. The list also
  // takes forms, functions and profile streams, as long as tests count them when they write
  // references.
  void RunDocument(const std::vector<std::string>& images, const std::string& catalog = "",
                   const std::string& info = "<<>>") {
    std::string resources = "/Resources<</XObject<<";
    for (size_t i = 0; i < images.size(); ++i) {
      resources += "/X" + std::to_string(i) + " " + std::to_string(i + 7) + " 0 R";
    }
    resources += ">>>>";
    std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R" + catalog + ">>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 200]>>",
        "<</Type/Page/Parent 2 0 R/Contents 5 0 R" + resources + ">>",
        "<</Type/Page/Parent 2 0 R/Contents 6 0 R" + resources + ">>",
        MakeStreamObject("", "q 40 0 0 40 10 20 cm /X0 Do Q /X0 Do"),
        MakeStreamObject("", content_),
    };
    objects.insert(objects.end(), images.begin(), images.end());
    // Taken before the information dictionary is added, as that becomes the next object: with five
    // entries there are 11 objects, and it is number 12.
    const std::string number = std::to_string(objects.size() + 1);
    objects.push_back(info);
    const BVFileSpec input = GetFile("document.pdf"), output = GetFile("tagged.pdf");
    std::ofstream(input.GetPath().CStr(), std::ios::binary)
        << MakePDF(objects, "/Info " + number + " 0 R");
    Run(input, output);
    result_ = BVNew<PDFDoc>();
    result_->Open(BVNew<BVFile>(output, BVFile::kRead));
  }
  // Takes an object number. Tests can use the numbers of the input because the output keeps them.
  PDFObj GetColorSpace(u32 image) {
    return PDFObj::NewRef(result_.Get(), image, 0).DictGet("ColorSpace"_pdf);
  }
  // Of an ICCBased space; empty for all others.
  static BVString GetSpaceProfile(const PDFObj& space) {
    // An empty name thus means that the space itself is not ICCBased. For a palette the caller has
    // to pass its base space.
    if (space.GetType() != PDFObj::kArray || !space.ArrayAt(0).IsName("ICCBased"_pdf)) return "";
    const std::string data = ReadAllData(space.ArrayAt(1));
    BVBuffer buffer(data.data(), data.size());
    BVICCProfile profile;
    profile.Read(&buffer);
    return profile.GetName();
  }
  static std::string ReadAllData(const PDFObj& stream) {
    const BVPtr<BVStream> data = stream.OpenStream(PDFStream::kDecoded);
    // One read into a buffer of 4194304 bytes, then cut to what came. Longer data would not be
    // complete.
    std::string all(1 << 22, 0);
    all.resize(data->Read(all.data(), all.size()));
    return all;
  }

  // What page 2 paints. It has to be set before RunDocument, which writes it into the file.
  std::string content_ = "/X0 Do";
  BVPtr<PDFDoc> result_;
};

constexpr char kCMYK[] = "/BitsPerComponent 8/ColorSpace/DeviceCMYK";

TEST_F(TaggerDocument, ImagesGetTheProfileOfTheirPress) {
  settings_.SetString("AddAnnotations", "1");
  settings_.SetString("AnnotationsLabel", "Tagger");
  content_ = "/X1 Do /X2 Do /X3 Do /X4 Do";
  // The matrix makes the unit square of the image 10 points wide and moves it to 50, 60. Its
  // middle is at 55, 65, which is where the note is looked for at the end of the test.
  const std::string form = MakeStreamObject(
      "/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Matrix[10 0 0 10 50 60]"
      "/Resources<</XObject<</I 7 0 R>>/ColorSpace<</Unused/DeviceRGB>>>>",
      "/I Do");
  // The lengths fit 100 x 100 pixels: 30000 bytes for RGB, 10000 for one ink, and 1300 for the
  // mask, whose rows of 100 bits take 13 bytes each.
  RunDocument({MakeImage(kCMYK, MakeSamples(0)), form,
               MakeImage("/BitsPerComponent 8/ColorSpace/DeviceRGB", std::string(30000, 7)),
               MakeImage("/BitsPerComponent 1/ImageMask true", std::string(1300, 7)),
               MakeImage("/BitsPerComponent 8/ColorSpace[/Separation/Black/DeviceGray"
                         "<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>]",
                         std::string(10000, 0))},
              "", "<</GTS_PDFXVersion(PDF/X-1a:2001)/GTS_PDFXConformance(PDF/X-1a:2001)>>");
  EXPECT_EQ(GetSpaceProfile(GetColorSpace(7)), ReadPress(0)->GetName());
  EXPECT_TRUE(GetColorSpace(9).IsName("DeviceRGB"_pdf));
  const PDFObj info = result_->GetInfo();
  // PDF/X-1a does not allow ICCBased colors. Once an image has got a profile, the document has to
  // call itself PDF/X-3, and the conformance entry goes.
  EXPECT_EQ(info.DictGet("GTS_PDFXVersion"_pdf).GetString(), "PDF/X-3:2003");
  EXPECT_FALSE(info.DictHas("GTS_PDFXConformance"_pdf));

  // Objects 7, 9 and 11 are listed, but not the image mask, which has no colors of its own. Object
  // 7 counts 3 paintings: two on page 1 and one through the form on page 2.
  ASSERT_EQ(report_.GetListCount("Images"), 3);
  EXPECT_EQ(GetResult("Count"), "3");
  EXPECT_EQ(GetResult("Page(s)"), "1 2 ");
  EXPECT_EQ(GetResult("ProfileAfter"), ReadPress(0)->GetName().TrimChars());
  EXPECT_EQ(GetResult("ProfileAfter", 1), "Untagged RGB");
  EXPECT_EQ(GetResult("ProfileAfter", 2), "Untagged GRAY");
  EXPECT_EQ(GetResult("AnnotType", 2), "4");
  // No ink is white.
  BVDataBase store;
  // The samples are 0 in a Separation space, which means no ink, so the thumbnail has to be white
  // and not black.
  store.Parse(GetResult("Thumb", 2));
  BVPixMap thumbnail;
  thumbnail.ReadFromDataBase(store);
  EXPECT_EQ(thumbnail.GetWidth(), 64);
  EXPECT_EQ(thumbnail.GetPixel(5, 5), BVVector(3, kColorRGB, 255, 255, 255));

  // Contents and resources stay, also those that nobody uses.
  const BVArray<PDFObj> pages = GetPDFPages(result_.Get());
  EXPECT_EQ(ReadAllData(pages[1].DictGet("Contents"_pdf)), content_);
  const PDFObj resources = PDFObj::NewRef(result_.Get(), 8, 0).DictGet("Resources"_pdf);
  // The form has a color space that its contents do not use, and the tagger has to leave it there.
  EXPECT_EQ(resources.DictGet("ColorSpace"_pdf).DictSize(), 1);
  // Each note has a window.
  ASSERT_EQ(pages[0].DictGet("Annots"_pdf).ArraySize(), 4);
  const PDFObj annotations = pages[1].DictGet("Annots"_pdf);
  // Three images with a note and a window each; the mask gets none. Page 1 has two paintings and
  // so four entries.
  ASSERT_EQ(annotations.ArraySize(), 6);
  const PDFObj note = annotations.ArrayAt(0);  // in the form
  EXPECT_EQ(note.DictGet("T"_pdf).GetString(), "Tagger");
  EXPECT_EQ(note.DictGet("Contents"_pdf).GetString().Find("Image 7\n100 x 100 pixels\n"), 0);
  EXPECT_NEAR(note.DictGet("Rect"_pdf).ArrayAt(0).GetReal(), 55, 20);
  EXPECT_NEAR(note.DictGet("Rect"_pdf).ArrayAt(1).GetReal(), 65, 20);
}

TEST_F(TaggerDocument, PalettesStay) {
  BVPixMap image;
  Separate(image, 0);
  // The palette has 256 colors of 4 bytes, which makes 1024 bytes.
  const std::string palette(reinterpret_cast<const char*>(image.LockRead()), 1024);
  std::string indices;
  // As 37 is odd, the products modulo 256 run through all palette entries before they repeat, so
  // the inks of the whole palette count.
  for (i32 i = 0; i < kSize * kSize; ++i) indices += static_cast<char>(i * 37);
  std::string digits;
  for (const char c : palette) {
    char text[3];
    // The cast keeps the byte from being extended with its sign: 80 would otherwise turn into
    // FFFFFF80 and be cut to FF.
    snprintf(text, sizeof text, "%02X", static_cast<u8>(c));
    digits += text;
  }
  const std::string space =
      "/BitsPerComponent 8/ColorSpace[/Indexed/DeviceCMYK 255<" + digits + ">]";
  RunDocument({MakeImage(space, indices)});
  ASSERT_TRUE(GetColorSpace(7).ArrayAt(0).IsName("Indexed"_pdf));
  // The profile goes to the base space inside the palette. The indices and the Indexed space
  // around it stay.
  EXPECT_EQ(GetSpaceProfile(GetColorSpace(7).ArrayAt(1)), ReadPress(0)->GetName());
}

TEST_F(TaggerDocument, OtherInksStay) {
  const struct {
    const char* inks;
    bool isTagged;
  } cases[] = {{"/Cyan/Magenta/Yellow/Black", true}, {"/Orange/Green/Violet/Black", false}};
  // The tint function is empty and so passes its four inputs on as CMYK. Both cases look alike in
  // numbers, and the names of the inks alone decide whether the image can be tagged.
  for (const auto& test : cases) {
    const std::string space =
        "/BitsPerComponent 8/ColorSpace[/DeviceN[" + std::string(test.inks) + "]/DeviceCMYK 8 0 R]";
    RunDocument(
        {MakeImage(space, MakeSamples(0)),
         MakeStreamObject("/FunctionType 4/Domain[0 1 0 1 0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{}")});
    EXPECT_EQ(!GetSpaceProfile(GetColorSpace(7)).IsEmpty(), test.isTagged) << test.inks;
  }
}

TEST_F(TaggerDocument, DefaultProfileBecomesTheOutputIntent) {
  settings_.SetString("DefaultProfile", kPresses[0]);
  const std::string image = MakeImage(kCMYK, MakeSamples(0));
  RunDocument({image});
  // Reads through result_ at the time of the call, so it follows the documents that are opened
  // later in the test.
  const auto getIntentProfile = [&] {
    return GetPDFXOutputProfile(result_.Get(), false, nullptr).GetProfile()->GetName();
  };
  EXPECT_EQ(getIntentProfile(), ReadPress(0)->GetName());
  EXPECT_EQ(report_.GetValue("ChangedOutputIntent"), "1");
  // No output condition is known for the profile, so the identifier falls back to "Custom".
  EXPECT_EQ(report_.GetValue("NewOutputConditionIdentifier"), "Custom");
  // The one that the document has now counts more, unless that is not wanted.
  for (const bool usesIntent : {true, false}) {
    settings_.SetBool("UseOutputIntent", usesIntent);
    settings_.SetString("DefaultProfile", kPresses[1]);
    const BVFileSpec input = GetFile("intent.pdf"), output = GetFile("kept.pdf");
    // Lets go of the document from the round before, ahead of the copy and the new run.
    result_ = nullptr;
    std::filesystem::copy_file(GetFile("tagged.pdf").GetPath().CStr(), input.GetPath().CStr(),
                               std::filesystem::copy_options::overwrite_existing);
    Run(input, output);
    result_ = BVNew<PDFDoc>();
    result_->Open(BVNew<BVFile>(output, BVFile::kRead));
    // The input has the intent of press 0, and the default profile is now press 1. With
    // UseOutputIntent the first stays and the report says nothing of a change; without it the
    // second takes over.
    EXPECT_EQ(getIntentProfile(), ReadPress(usesIntent ? 0 : 1)->GetName());
    EXPECT_EQ(report_.GetValue("ChangedOutputIntent"), usesIntent ? "" : "1");
  }
}

TEST_F(TaggerDocument, OutputIntentThatSuitsMostImages) {
  settings_.SetString("OptimizeOutputIntent", "1");
  settings_.SetString("DefaultProfile", kPresses[1]);
  content_ = "/X1 Do /X2 Do";
  const std::string common = MakeImage(kCMYK, MakeSamples(0));
  const std::string other =
      MakeImage("/BitsPerComponent 8/ColorSpace[/ICCBased 10 0 R]", MakeSamples(1));
  // Press 0 has three paintings, two of object 7 and one of object 8, and press 1 has one of
  // object 9. The intent becomes press 0 against the default profile. Objects 7 and 8 then need no
  // profile of their own, while object 9 keeps the one it came with.
  RunDocument({common, common, other,
               MakeStreamObject("/N 4/Alternate/DeviceCMYK", ReadAll(BVFileSpec(kPresses[1])))});
  EXPECT_EQ(GetPDFXOutputProfile(result_.Get(), false, nullptr).GetProfile()->GetName(),
            ReadPress(0)->GetName());
  EXPECT_TRUE(GetColorSpace(7).IsName("DeviceCMYK"_pdf));
  EXPECT_TRUE(GetColorSpace(8).IsName("DeviceCMYK"_pdf));
  EXPECT_EQ(GetSpaceProfile(GetColorSpace(9)), ReadPress(1)->GetName());
  EXPECT_EQ(GetResult("ProfileAfter"), "OutputIntent");
  EXPECT_EQ(report_.GetListValue("EmbeddedProfilesBefore", 0), ReadPress(1)->GetName().TrimChars());
}

// Presses may have profiles of one name.
TEST_F(TaggerDocument, OutputIntentsAreKnownByWhatTheyHold) {
  std::string profiles[2];
  for (const i32 press : {0, 1}) {
    const BVPtr<BVICCProfile> profile = ReadPress(press);
    profile->SetText(FourCC("desc"), "House press");
    const BVFileSpec file = GetFile(press == 0 ? "house0.icc" : "house1.icc");
    profile->WriteFile(file);
    profiles[press] = ReadAll(file);
    settings_.SetString(press == 0 ? "Profiles/a" : "Profiles/b", file.GetPath());
  }
  settings_.SetString("OptimizeOutputIntent", "1");
  // The image is made for press 0. In the first round the document already has that intent and
  // keeps it, in the second it has that of press 1 and gets another.
  for (const i32 intent : {0, 1}) {
    RunDocument({MakeImage(kCMYK, MakeSamples(0)), MakeStreamObject("/N 4", profiles[intent])},
                "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/OutputConditionIdentifier(Custom)"
                "/DestOutputProfile 8 0 R>>]");
    EXPECT_TRUE(GetColorSpace(7).IsName("DeviceCMYK"_pdf));
    const BVPtr<BVICCProfile> found =
        GetPDFXOutputProfile(result_.Get(), false, nullptr).GetProfile();
    const BVPtr<BVICCProfile> expected = ReadPress(0);
    // Both profiles are called "House press", so the names cannot tell which one was found. The
    // data of a transform tag can.
    EXPECT_TRUE(found->FindTag(FourCC("A2B0"))->IsSameData(*expected->FindTag(FourCC("A2B0"))));
    EXPECT_STREQ(report_.GetValue("ChangedOutputIntent").CStr(), intent == 0 ? "0" : "1");
  }
}

// What the test has found is told, also where nothing follows from it.
TEST_F(TaggerDocument, ImagesThatNeedNoNewProfileFitTheirs) {
  settings_.SetString("OptimizeOutputIntent", "1");
  RunDocument({MakeImage("/BitsPerComponent 8/ColorSpace[/ICCBased 8 0 R]", MakeSamples(0)),
               MakeStreamObject("/N 4", ReadAll(BVFileSpec(kPresses[0])))});
  // The image has the right profile from the start. Nothing is changed, yet the best profile is
  // still named.
  EXPECT_EQ(GetResult("ProfileAfter"), "Unchanged");
  EXPECT_EQ(GetResult("BestProfile"), ReadPress(0)->GetName().TrimChars());
}

// The profile of the image is the wrong one. The right one is that of the output intent, or the
// default profile that takes its place.
TEST_F(TaggerDocument, WrongProfilesGoWhereTheOutputIntentIsRight) {
  settings_.SetString("OptimizeOutputIntent", "1");
  for (const bool usesIntent : {true, false}) {
    settings_.SetBool("UseOutputIntent", usesIntent);
    settings_.SetString("DefaultProfile", usesIntent ? "" : kPresses[0]);
    // In the first round the document brings the right intent and no default profile is in play.
    // In the second its intent is wrong and the default profile replaces it. Both end with press 0
    // as the intent, so the image can drop its own wrong profile.
    const i32 intent = usesIntent ? 0 : 1;
    RunDocument({MakeImage("/BitsPerComponent 8/ColorSpace[/ICCBased 8 0 R]", MakeSamples(0)),
                 MakeStreamObject("/N 4", ReadAll(BVFileSpec(kPresses[1]))),
                 MakeStreamObject("/N 4", ReadAll(BVFileSpec(kPresses[intent])))},
                "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/OutputConditionIdentifier(Custom)"
                "/DestOutputProfile 9 0 R>>]");
    EXPECT_EQ(GetPDFXOutputProfile(result_.Get(), false, nullptr).GetProfile()->GetName(),
              ReadPress(0)->GetName());
    EXPECT_TRUE(GetColorSpace(7).IsName("DeviceCMYK"_pdf)) << usesIntent;
    EXPECT_EQ(GetResult("ProfileAfter"), "OutputIntent");
  }
}

// The others get their profiles all the same.
TEST_F(TaggerDocument, BrokenImagesAreNamed) {
  content_ = "/X1 Do";
  const std::string good = MakeImage(kCMYK, MakeSamples(0));
  // The first image has no color space and the second no bit depth. Object 7 is named in a warning
  // and left out of the list, and object 8 is tagged as usual.
  for (const char* entries : {"/BitsPerComponent 8", "/ColorSpace/DeviceCMYK"}) {
    RunDocument({MakeImage(entries, "abc"), good});
    EXPECT_EQ(report_.GetListValue("Warnings", 0).Find("Image 7 was not tested. "), 0);
    EXPECT_EQ(GetSpaceProfile(GetColorSpace(8)), ReadPress(0)->GetName());
    EXPECT_EQ(report_.GetListCount("Images"), 1);
  }
  // Leaves 36007 bytes, which are 90 rows of 400 and 7 bytes of the next. The row that is begun
  // counts as missing too, so the warning speaks of 10.
  RunDocument({MakeImage(kCMYK, MakeSamples(0).substr(0, 4 * kSize * 90 + 7)), good});
  EXPECT_EQ(report_.GetListValue("Warnings", 0),
            "Image 7 lacks the data of 10 rows. They count as white.");
  EXPECT_EQ(GetSpaceProfile(GetColorSpace(7)), ReadPress(0)->GetName());
  RunDocument({MakeImage("/Filter/JPXDecode", "no JPEG 2000")});
  EXPECT_EQ(report_.GetListValue("Warnings", 0), "JPX image not handled.");
  EXPECT_EQ(report_.GetListCount("Images"), 0);
  // The samples are whole and just the profile stream is not, so the warning speaks of the profile
  // and not of the image.
  RunDocument({MakeImage("/BitsPerComponent 8/ColorSpace[/ICCBased 8 0 R]", MakeSamples(0)),
               MakeStreamObject("/N 4", "no profile")});
  EXPECT_EQ(report_.GetListValue("Warnings", 0),
            "The profile of image 7 is damaged, and does not count.");
}

// A form whose data are none costs no more than itself.
TEST_F(TaggerDocument, DamagedFormsArePassedOver) {
  const std::string form = "/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Filter";
  content_ = "/X1 Do /X2 Do";
  // Two known filters get data that they cannot decode, and the third filter does not exist. In
  // each case the form is named with its page and object number, and the image behind it is still
  // tagged.
  for (const char* filter : {"/FlateDecode", "/ASCIIHexDecode", "/Unknown"}) {
    RunDocument({MakeStreamObject(form + filter, "no data"), MakeImage(kCMYK, MakeSamples(0))});
    EXPECT_EQ(GetSpaceProfile(GetColorSpace(8)), ReadPress(0)->GetName()) << filter;
    EXPECT_EQ(report_.GetListValue("Damage", 0).Find("page 1, object 7: "), 0) << filter;
  }
}

// Forms count wherever they are painted, also inside of others.
TEST_F(TaggerDocument, ImagesInFormsCountOnEachPage) {
  const std::string form = "/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<<";
  content_ = "q 1 0 0 1 50 0 cm /X2 Do Q /X2 Do";
  settings_.SetString("AddAnnotations", "1");
  RunDocument({MakeStreamObject(form + "/I 8 0 R>>>>", "10 0 0 10 0 0 cm /I Do"),
               MakeImage(kCMYK, MakeSamples(0)),
               MakeStreamObject(form + "/F 7 0 R>>>>", "q 1 0 0 1 20 0 cm /F Do Q")});
  // Page 1 paints the form of object 7 twice. Page 2 paints object 9 twice, which leads through
  // object 7 to the image, so there are four paintings.
  EXPECT_EQ(GetResult("Count"), "4");
  EXPECT_EQ(GetResult("Page(s)"), "1 2 ");
  const PDFObj notes = GetPDFPages(result_.Get())[1].DictGet("Annots"_pdf);
  ASSERT_EQ(notes.ArraySize(), 4);  // with their windows
  const auto getLeft = [&](i32 i) {
    return notes.ArrayAt(i).DictGet("Rect"_pdf).ArrayAt(0).GetReal();
  };
  // Notes and windows take turns, so entries 0 and 2 are the two notes. The inner shift of 20 is
  // the same for both, and the 50 points of the page contents remain as the difference.
  EXPECT_NEAR(getLeft(0) - getLeft(2), 50, 0.1);
}

// Here a page of 14 KB paints two billion images.
TEST_F(TaggerDocument, FormsOfStrangersHaveAnEnd) {
  const std::string form = "/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<<";
  std::string images, forms;
  for (i32 i = 0; i < 100; ++i) images += "/I Do ", forms += "/F Do ";
  content_ = "";
  for (i32 i = 0; i < 2000; ++i) content_ += "/X2 Do ";
  // One /X2 paints 100 times 100 times 100 images through three forms, so 2000 of them make two
  // billion. The count ends at 100000, which shows that the walk stops and does not follow them
  // all.
  RunDocument({MakeStreamObject(form + "/I 8 0 R>>>>", images), MakeImage(kCMYK, MakeSamples(0)),
               MakeStreamObject(form + "/F 10 0 R>>>>", forms),
               MakeStreamObject(form + "/F 7 0 R>>>>", forms)});
  EXPECT_EQ(GetResult("Count"), "100000");
}

// The job writes its report beside the output.
TEST_F(TaggerDocument, JobWritesAReport) {
  settings_.SetString("Name", "Presses");
  settings_.SetString("Mode", "7");
  BVDataBase configuration;
  configuration.SetString("ConfigurationType", "4");
  // The settings travel as text inside the configuration, so this also checks that they survive
  // the way there and back.
  configuration.SetString("ProfileTaggerSettings", settings_.ToText());
  BVColorServer server;
  const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
  ConversionJob job{server, *cache, WriteImage("job.tif", 0), {GetFile("done.tif")}};
  job.report = &report_;
  ConvertFile(job, configuration);
  EXPECT_EQ(GetEmbeddedProfile(GetFile("done.tif")), ReadPress(0)->GetName());
  EXPECT_EQ(ReadAll(GetFile("done_REPORT_.pdf")).substr(0, 5), "%PDF-");
  // The report file is not counted among the outputs.
  EXPECT_EQ(job.outputs.GetCount(), 1);
  // The format stays, and so must what has its name already.
  job.outputs = {GetFile("other.jpg")};
  ConvertFile(job, configuration);
  // The tagger changes no format, so a TIFF input gives a TIFF even where the job asks for a JPEG
  // name.
  EXPECT_EQ(report_.GetValue("OutputFile"), "other.tif");
  EXPECT_EQ(GetEmbeddedProfile(GetFile("other.tif")), ReadPress(0)->GetName());
  const std::string input = ReadAll(job.input);
  // With its ending changed to that of the input, this name would be job.tif, the input itself.
  // The job has to refuse that and leave the input as it was.
  job.outputs = {GetFile("job.jpg")};
  EXPECT_ERROR(BVError::FileAccessErr, ConvertFile(job, configuration));
  EXPECT_TRUE(ReadAll(job.input) == input);

  const BVPtr<BVDocWriter> writer = CreateDocWriter(BVFileSpec::kText);
  writer->Begin();
  // The fixture's tagger has had no settings in this test, so the expected names and numbers have
  // to come from the report.
  tagger_.WriteReport(report_, *writer);
  writer->End();
  const std::string text = writer->GetOutputText().CStr();
  for (const char* part :
       {"Filename:", "job.tif", "Number of images: 1\n", "Images with TAC problem: none\n",
        "Number of untagged images: 1", "100 x 100", "Artifex CMYK SWOP Profile (", "Best Profile",
        "default_cmyk.icc", "Fits Artifex CMYK SWOP Profile best ("}) {
    EXPECT_NE(text.find(part), std::string::npos) << part << "\n" << text;
  }
}

// Four records have the type 2 and one the type 1, which are the red and yellow counts below. An
// ink of 301 against a limit of 300 is still let pass, 301.5 is not, and -1 on either side takes
// no part, so one image has a problem.
TEST(ProfileTagger, ReportSortsImagesAndCountsProblems) {
  BVReport report;
  const struct {
    const char *number, *before, *type;
    double ink, limit;
  } images[] = {
      {"1", "Press B", "2", 301, 300}, {"2", "OutputIntent", "1", 301.5, 300},
      {"3", "Press A", "2", 250, 300}, {"4", "Untagged RGB", "2", -1, 300},
      {"5", "Default", "0", 100, 300}, {"6", "Press A", "2", 280, -1},  // no limit is known
  };
  for (const auto& image : images) {
    BVDataBase record;
    record.SetString("Nr", image.number);
    record.SetString("ProfileBefore", image.before);
    record.SetString("AnnotType", image.type);
    record.SetDouble("TAC", image.ink);
    record.SetDouble("ProfileTACAfter", image.limit);
    report.AddRecordToList("Images", record);
  }
  BVProfileTagger tagger;
  const BVPtr<BVDocWriter> writer = CreateDocWriter(BVFileSpec::kText);
  writer->Begin();
  tagger.WriteReport(report, *writer);
  writer->End();
  const std::string text = writer->GetOutputText().CStr();
  size_t position = 0;
  for (const char* part :
       {"Number of images: 6\n", "Images with warning (yellow): 1\n",
        "Images with error (red): 4\n", "Images with TAC problem: 1\n",
        "Number of untagged images: 2", "Number of images tagged with Press A: 2",
        "Number of images tagged with Press B: 1", "Number of untagged RGB images: 1",
        "Untagged images:", "Images tagged with Press A:", "Details of image analysis",
        "Profile Tagger Settings:"}) {
    // Each search starts where the last text was found, so the parts have to stand in this order.
    // The assertion ends the test before a failed search could be used as the next start.
    position = text.find(part, position);
    ASSERT_NE(position, std::string::npos) << part << "\n" << text;
  }
}

TEST(ProfileTagger, HeadingsStandAboveTheirTables) {
  // The number of rows changes from round to round and moves the places where pages break. A
  // heading that is parted from its table would show up in one of them.
  for (i32 count = 27; count < 35; ++count) {
    BVReport report;
    for (i32 i = 0; i < count; ++i) {
      BVDataBase record;
      record.SetInt("Nr", i);
      // The first record alone belongs to Press B, which makes a short table with a heading of its
      // own beside the long one.
      record.SetString("ProfileBefore", i ? "Press A" : "Press B");
      report.AddRecordToList("Images", record);
    }
    BVPDFWriter writer;
    writer.Begin();
    BVProfileTagger tagger;
    tagger.WriteReport(report, writer);
    writer.End();
    const BVFileSpec file = BVFileSpec::MakeTemporary("report", BVFileSpec::kPDF);
    BVFileRemover remover;
    remover.Add(file);
    writer.WriteToFile(file);
    const std::string text =
        RunJudge("pdftotext -layout '" + std::string(file.GetPath().CStr()) + "' -");
    const size_t heading = text.find("Images tagged with Press B:");
    // pdftotext ends each page with a form feed. The head of the table has to come before the next
    // one, which puts it on the page of the heading. If the heading is missing, both searches find
    // nothing and the comparison fails.
    EXPECT_LT(text.find("Object Nr.", heading), text.find('\f', heading)) << count << text;
  }
}

TEST(ProfileTagger, ReportKeepsTheOrderOfThePages) {
  BVReport report;
  std::string tagged, others;
  for (i32 i = 100; i < 120; ++i) {
    BVDataBase record;
    record.SetInt("Nr", i);
    // The numbers that 3 divides, 102 to 117, are the six with the default profile, and the other
    // 14 have Press A. The two kinds are mixed, so the report has to sort them.
    record.SetString("ProfileBefore", i % 3 ? "Press A" : "Default");
    report.AddRecordToList("Images", record);
    (i % 3 ? tagged : others) += std::to_string(i) + " ";
  }
  BVTextWriter writer;
  writer.Begin();
  BVProfileTagger tagger;
  tagger.WriteReport(report, writer);
  std::string order;
  // WriteReport sorts the list inside the report itself, so the order can be read from there
  // afterwards.
  for (i32 i = 0; i < report.GetListCount("Images"); ++i) {
    order += report.GetListRecord("Images", i)->GetString("Nr").CStr() + std::string(" ");
  }
  // The default group comes first, and within each group the numbers still rise. A sort that does
  // not keep equal records in their order could break that.
  EXPECT_EQ(order, others + tagged);
}

}  // namespace
