// What it takes when colours are new: documents with many colour spaces of their own, and the first
// picture between two presses. Nothing is known from an earlier run, and no calculated link is
// kept.
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <lcms2.h>
#include <string>
#include <unistd.h>
#include <vector>

#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/separation/ColorSeparation.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfilePrtr.h"
#include "match/ICCTrafoMgr.h"
#include "match/TrivoCMM.h"
#include "TintoraProfiler.h"

namespace {

// Times two cold starts: converting a PDF in which every rectangle has a colour space of its own,
// and converting a first picture between two CMYK presses. Each runs beside another program or
// library that gets the same input. Host owns a temporary folder with the profiles, the setup and
// the links stored on disk, and it has to exist before the library is used. The library's
// benchmarks call Forget before each round with the timer stopped, so every round calculates its
// links again.
constexpr const char* kPress = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

// A folder for all that a host has, removed when the program ends.
class Host {
 public:
  // The first call builds the host, and later calls return the same one. Its destructor runs at a
  // normal end of the program, so a killed run leaves its folder behind.
  static Host& Get() {
    static Host host;
    return host;
  }
  ~Host() { std::filesystem::remove_all(folder_); }

  std::string GetPath(const std::string& name) const { return folder_ + "/" + name; }
  // Forgets every link that was calculated.
  void Forget() const {
    // A link can be held by the manager or lie on disk, so both places are cleared. remove_all
    // accepts a folder that does not exist yet.
    BVICCTrafoMgr::Get()->Reset();
    std::filesystem::remove_all(folder_ + "/data/Brenvolt/DLCache4");
  }

 private:
  // The order matters: the profile and the data path are in place before the library is
  // initialised with the folder, and the setup that names press.icc comes last.
  Host() {
    std::filesystem::create_directories(folder_ + "/Profiles");
    std::filesystem::copy_file(kPress, folder_ + "/Profiles/press.icc");
    // Sends the user's data folder into the temporary one, so that Forget deletes below this path
    // and not in the real data of the user. The 1 replaces a value that is already set.
    setenv("XDG_DATA_HOME", (folder_ + "/data").c_str(), 1);
    BVInitFileConversion("bench", folder_.c_str());
    const BVAutoSetupRef setup = BVNewAutoSetupRef();
    BVAutoSetupSetOption(setup, "Type", "0");
    BVAutoSetupSetOption(setup, "DocumentColorSpaceProfile", "press.icc");
    // ManySpaces_Ours loads the setup by this name.
    BVAutoSetup("Press", setup);
    BVFreeAutoSetupRef(setup);
  }

  // Initialised before the body of the constructor, which already needs it. The process number
  // keeps programs that run at the same time apart.
  const std::string folder_ = "/tmp/bench" + std::to_string(getpid()) + "-links";
};

// A page with a rectangle in each of its colour spaces.
std::string WriteDocument(i64 spaces) {
  // The name depends on the count alone, so both benchmarks write and read the same document for
  // the same argument.
  const std::string path = Host::Get().GetPath(std::to_string(spaces) + ".pdf");
  std::string resources, content;
  for (i64 i = 0; i < spaces; ++i) {
    // The gamma grows by 0.0008 from space to space, up to 2.5992 for the last of 1000, so no two
    // spaces are equal. to_string writes six decimals, which keeps the step.
    const std::string name = "/C" + std::to_string(i), gamma = std::to_string(1.8 + 0.0008 * i);
    resources += name + "[/CalRGB<</WhitePoint[.9505 1 1.089]/Gamma[" + gamma + " " + gamma + " " +
                 gamma + "]/Matrix[.4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505]>>]";
    // Forty squares of 14 points stand in a row, 15 points apart: number 41 lies at 15 15 with the
    // colour .17 .1 .3. A thousand fill 25 rows and stay within the page of 600 by 800.
    content += name + " cs ." + std::to_string(i * 37 % 100) + " ." + std::to_string(i * 61 % 100) +
               " ." + std::to_string(i * 83 % 100) + " sc " + std::to_string(i % 40 * 15) + " " +
               std::to_string(i / 40 * 15) + " 14 14 re f\n";
  }
  // There is no cross-reference table, so a reader has to find the objects by scanning. The stream
  // object is a temporary that closes the file at the end of this statement, before the path is
  // returned.
  std::ofstream(path, std::ios::binary)
      << "%PDF-1.5\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n"
      << "2 0 obj\n<</Type/Pages/Kids[3 0 R]/Count 1>>\nendobj\n"
      << "3 0 obj\n<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R"
      << "/Resources<</ColorSpace<<" << resources << ">>>>>>\nendobj\n"
      << "4 0 obj\n<</Length " << content.size() << ">>\nstream\n"
      << content << "\nendstream\nendobj\ntrailer\n<</Size 5/Root 1 0 R>>\n%%EOF\n";
  return path;
}

void ManySpaces_Ours(benchmark::State& state) {
  const Host& host = Host::Get();
  const std::string source = WriteDocument(state.range(0)), result = host.GetPath("out.pdf");
  const BVFileConversionRef conversion = BVNewFileConversionRef();
  BVFileConversionLoadConfig(conversion, "Press");
  const BVFileSpecRef from = BVName2FileSpec(BVNewFileSpecRef(), source.c_str());
  const BVFileSpecRef to = BVName2FileSpec(BVNewFileSpecRef(), result.c_str());
  for (auto _ : state) {
    state.PauseTiming();
    host.Forget();
    state.ResumeTiming();
    // Any code but zero makes the benchmark report an error.
    if (const i32 code = BVConvertFile(conversion, from, to, nullptr, nullptr, nullptr)) {
      state.SkipWithError(("error " + std::to_string(code)).c_str());
    }
  }
  BVFreeFileSpecRef(from);
  BVFreeFileSpecRef(to);
  BVFreeFileConversionRef(conversion);
}

// Every round starts a new process, so loading the program is part of the time. Its work is not in
// the processor time of this thread, which is why real time is used.
void ManySpaces_Ghostscript(benchmark::State& state) {
  const std::string source = WriteDocument(state.range(0));
  const std::string command =
      "gs -q -dBATCH -dNOPAUSE -sDEVICE=pdfwrite "
      "-sColorConversionStrategy=CMYK -o " +
      Host::Get().GetPath("gs.pdf") + " " + source;
  for (auto _ : state) {
    if (std::system(command.c_str()) != 0) state.SkipWithError("no Ghostscript");
  }
}
BENCHMARK(ManySpaces_Ours)
    ->Arg(40)
    ->Arg(160)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(ManySpaces_Ghostscript)
    ->Arg(40)
    ->Arg(160)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// 6 million pixels of all mixtures.
const std::vector<u8>& GetPicture() {
  static const std::vector<u8> picture = [] {
    std::vector<u8> samples(24'000'000);
    for (size_t i = 0; i < samples.size(); ++i) {
      // Pixel p gets the low bytes of p, p >> 3, p >> 6 and p >> 9: pixel 1000 becomes 232, 125,
      // 15, 1. The mixtures repeat after 131072 pixels.
      samples[i] = static_cast<u8>((i / 4) >> (3 * (i % 4)));
    }
    return samples;
  }();
  return picture;
}

// Another press, out of a chart that was printed with more tone value increase.
const std::string& GetOtherPress() {
  // Calculated at the first call only, since building a profile takes long. The file lies in the
  // host's folder and goes away with it.
  static const std::string path = [] {
    TestPress press(4, 0.7);
    BVICCProfilePrtr profile;
    const BVVector inks(4, kColorCMYK, 100, 100, 100, 100);
    profile.SetSeparation(NewColorSeparation("GCR", inks, 0, 100, 300).Get(), false);
    const BVMatrix device = MakeGridPatches(kColorCMYK, 6);
    // The test press calculates what measuring the patches would give, so no printed chart is
    // needed.
    profile.CalcPrtrTablesFromData(device, press.ApplyMatrix(device), {9, 9, 9, 17, 17, 17, 17});
    std::string file = Host::Get().GetPath("Profiles/other.icc");
    profile.WriteFile(BVFileSpec(file.c_str()));
    return file;
  }();
  return path;
}

void FirstPicture_Ours(benchmark::State& state) {
  const auto read = [](const char* path) {
    BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
    profile->ReadFile(BVFileSpec(path));
    return profile;
  };
  BVTrafoRequest request;
  request.hasManyPixels = true;
  // The steps run from source to target, in the same order as the profiles in
  // FirstPicture_LittleCMS.
  request.chain.steps.Add({read(GetOtherPress().c_str()), kIntentPerceptualCompression,
                           BVProfileChain::kAutomaticLink});
  request.chain.steps.Add({read(kPress), 0, 0});
  std::vector<u8> result(GetPicture().size());
  for (auto _ : state) {
    state.PauseTiming();
    Host::Get().Forget();
    state.ResumeTiming();
    // Getting the transform belongs to the measured time, as the link has to be calculated here.
    // The profiles were read before the loop. 3000 by 2000 pixels of four bytes fill the result
    // exactly.
    BVICCTrafoMgr::Get()->GetTrafo(request)->Convert8(3000, 2000, GetPicture().data(),
                                                      result.data(), 0, 0);
  }
}

void FirstPicture_LittleCMS(benchmark::State& state) {
  std::vector<u8> result(GetPicture().size());
  for (auto _ : state) {
    // Profiles and transform are made and released in each round, so nothing carries over to the
    // next.
    cmsHPROFILE first = cmsOpenProfileFromFile(GetOtherPress().c_str(), "r");
    cmsHPROFILE second = cmsOpenProfileFromFile(kPress, "r");
    cmsHTRANSFORM transform =
        cmsCreateTransform(first, TYPE_CMYK_8, second, TYPE_CMYK_8, INTENT_PERCEPTUAL, 0);
    cmsDoTransform(transform, GetPicture().data(), result.data(), 6'000'000);
    cmsDeleteTransform(transform);
    cmsCloseProfile(first);
    cmsCloseProfile(second);
  }
}
// Shows the processor time of all threads beside the real time, which tells a gain by better code
// from one by more cores.
BENCHMARK(FirstPicture_Ours)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();
BENCHMARK(FirstPicture_LittleCMS)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

}  // namespace
