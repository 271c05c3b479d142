// Whole jobs through the exported functions, from file to file: documents beside Ghostscript,
// pictures beside tificc and vips, in turn. Both may use all cores, so that only the times of one
// run can be compared. "Times" is how much longer the other program takes, 0 without it, and "MB"
// the most memory that a process of ours had.
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <string>
#include <utility>
#include <vector>

#include "color/space/ColorTypes.h"
#include "image/codec/PixMapJpeg2000.h"
#include "image/codec/PixMapTiff.h"
#include "TintoraProfiler.h"

namespace {

namespace fs = std::filesystem;

// Makes input files, converts each with the library's exported functions and then with another
// program, and compares the times. A Session gives each benchmark a folder of its own and a
// running library with the configuration "Press"; the writers below put documents or pictures
// there, and Run does the measuring. The Session has to outlive Run, as its end stops the library
// and deletes the folder. Storing configurations is timed as well, without another program beside
// it.
constexpr const char* kDisplay = "/usr/share/color/icc/sRGB.icc";
constexpr const char* kPress = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

// Takes time on the wall rather than processor time, so that threads and the other program's
// process are counted alike.
template <class Work>
double GetSeconds(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// What was needed before, to make the input, doesn't count.
void ForgetMemory() {
  // Free heap pages go back to the system first. Writing 5 to clear_refs then sets the peak,
  // VmHWM, to what is resident now, so in the other order the peak would start too high.
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;
}

double GetMegabytes() {
  std::ifstream status("/proc/self/status");
  std::string word;
  // Reads word by word up to the label; the next word is the number in kB. Without the label the
  // stream has failed and the result is 0. A value of 204800 gives 200.
  while (status >> word && word != "VmHWM:") {
  }
  double kilobytes = 0;
  status >> kilobytes;
  return kilobytes / 1024;
}

using Options = std::vector<std::pair<const char*, const char*>>;

// A library that has just begun, with one configuration for a press. All files go with it.
class Session {
 public:
  // The profile is copied and the data folder redirected before the library is started. "Press" is
  // stored only if that start succeeds, and a failure of either leaves isGood_ false.
  Session() {
    fs::create_directories(folder_ + "data/Profiles");
    fs::copy_file(kPress, folder_ + "data/Profiles/press.icc");
    setenv("XDG_DATA_HOME", folder_.c_str(), 1);
    isGood_ = BVInitFileConversion("bench", (folder_ + "data").c_str()) == 0 && Store("Press");
  }
  // A copy would stop the library and delete the folder a second time.
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;
  ~Session() {
    // The library is stopped before its files are taken away.
    BVDeInitFileConversion();
    fs::remove_all(folder_);
  }

  bool IsGood() const { return isGood_; }
  std::string GetPath(const char* name) const { return folder_ + name; }
  bool Store(const std::string& name) const {
    const BVAutoSetupRef setup = BVNewAutoSetupRef();
    BVAutoSetupSetOption(setup, "Type", "0");
    BVAutoSetupSetOption(setup, "DocumentColorSpaceProfile", "press.icc");
    // The outcome is kept so that the setup is freed whether or not it could be stored.
    const bool isStored = BVAutoSetup(name.c_str(), setup) == 0;
    BVFreeAutoSetupRef(setup);
    return isStored;
  }
  bool Convert(const char* input, const char* output, const Options& options = {}) const {
    const BVFileSpecRef from = BVName2FileSpec(BVNewFileSpecRef(), GetPath(input).c_str());
    const BVFileSpecRef to = BVName2FileSpec(BVNewFileSpecRef(), GetPath(output).c_str());
    const BVFileConversionRef job = BVNewFileConversionRef();
    // The configuration is loaded first and the options are set on top of it. After the first
    // failure the later steps are skipped, but the three objects are still freed.
    bool isDone = BVFileConversionLoadConfig(job, "Press") == 0;
    for (const auto& [key, value] : options) {
      isDone = isDone && BVFileConversionSetOption(job, key, value) == 0;
    }
    isDone = isDone && BVConvertFile(job, from, to, nullptr, nullptr, nullptr) == 0;
    BVFreeFileConversionRef(job);
    BVFreeFileSpecRef(from);
    BVFreeFileSpecRef(to);
    return isDone;
  }

 private:
  // The clock's count gives each session a new folder. The slash at the end lets GetPath simply
  // append a name. Being a member with an initialiser, it is ready before the constructor's body
  // uses it.
  const std::string folder_ =
      (fs::temp_directory_path() / "jobs_bench").string() +
      std::to_string(std::chrono::steady_clock::now().time_since_epoch().count()) + "/";
  bool isGood_ = false;
};

// A document with that content on each of its pages, which may use the colour spaces.
void WriteDocument(const std::string& path, int pages, const std::string& content,
                   const std::string& spaces = "") {
  // Binary, so that tellp gives the byte offsets that the cross-reference table needs.
  std::ofstream file(path, std::ios::binary);
  std::string xref = "0000000000 65535 f \n";
  int number = 0;
  // Writes the next object and notes where it starts, so the offset has to be taken before the
  // output. Numbers follow from the order of the calls alone, and the references below count on
  // that order.
  const auto put = [&](const std::string& object) {
    // An entry of the table must be exactly 20 bytes long; one more is for the closing zero.
    char line[21];
    snprintf(line, sizeof line, "%010lld 00000 n \n", static_cast<long long>(file.tellp()));
    xref += line;
    file << ++number << " 0 obj\n" << object << "\nendobj\n";
  };
  file << "%PDF-1.4\n";
  std::string kids;
  // Objects 1 to 3 are the catalog, the page tree and the font. Page i is then object 4 + 2 * i
  // and its content the one after it: two pages give "4 0 R 6 0 R ".
  for (int i = 0; i < pages; ++i) kids += std::to_string(4 + 2 * i) + " 0 R ";
  put("<</Type/Catalog/Pages 2 0 R>>");
  put("<</Type/Pages/Count " + std::to_string(pages) + "/MediaBox[0 0 595 842]/Kids[" + kids +
      "]>>");
  put("<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>");
  for (int i = 0; i < pages; ++i) {
    put("<</Type/Page/Parent 2 0 R/Resources<</Font<</F 3 0 R>>/ColorSpace<<" + spaces +
        ">>>>/Contents " + std::to_string(5 + 2 * i) + " 0 R>>");
    put("<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream");
  }
  // Taken before the table is written, since startxref must point at its first byte. The size is
  // one more than the last number because entry 0 counts too: 8 for two pages.
  const std::string start = std::to_string(file.tellp()), size = std::to_string(number + 1);
  file << "xref\n0 " << size << "\n"
       << xref << "trailer\n<</Size " << size << "/Root 1 0 R>>\nstartxref\n"
       << start << "\n%%EOF\n";
}

// Lines of text with links in colour.
std::string MakeTextPage() {
  std::string page = "BT /F 10 Tf 14 TL 50 800 Td\n";
  for (int i = 0; i < 50; ++i) {
    // T* goes down by the 14 points set with TL, so the 50 lines run from 800 to 114 and stay on
    // the page.
    page += "0 g [(Some words of a man)-12(ual, kern)20(ed)] TJ 0 0 .8 rg (and a link) Tj T*\n";
  }
  return page + "ET";
}

std::string MakeRectangles() {
  std::string page;
  for (int i = 0; i < 1200000; ++i) {
    char line[80];
    // The three colour values have periods of 101, 57 and 13, which share no factor, so 74,841
    // different colours come by before they repeat. That gives a cache of converted colours plenty
    // to hold.
    snprintf(line, sizeof line, "%.2f %.2f %.2f rg %d %d 9 7.5 re f\n", i % 101 / 100.0,
             i % 57 / 56.0, i % 13 / 12.0, i % 590, i % 841);
    page += line;
  }
  return page;
}

// Each one hides all before it.
std::string MakeCoveredRectangles() {
  std::string page;
  for (int i = 0; i < 1200000; ++i) page += "0 0 1 rg 10 10 100 100 re f\n";
  return page;
}

void Run(benchmark::State& state, const Session& session, const char* input, const char* output,
         const std::string& peer, const Options& options = {}) {
  if (!session.IsGood()) return state.SkipWithError("the library does not begin");
  double ours = 1e9, theirs = 1e9;
  bool hasPeer = true;
  // Comes after the session and the input are made, so that "MB" starts from what they left
  // resident.
  ForgetMemory();
  for (auto _ : state) {
    bool isDone = false;
    // The two programs take turns, so a slower spell of the machine is likely to touch both. The
    // benchmark's own time is ours alone.
    const double seconds = GetSeconds([&] { isDone = session.Convert(input, output, options); });
    if (!isDone) return state.SkipWithError("the job fails");
    state.SetIterationTime(seconds);
    ours = std::min(ours, seconds);
    // A missing or failing program makes the exit status other than 0; the last run decides, and
    // the time taken is then not shown.
    theirs = std::min(theirs, GetSeconds([&] { hasPeer = std::system(peer.c_str()) == 0; }));
  }
  // The other program runs in a process of its own, so its memory isn't part of this.
  state.counters["MB"] = GetMegabytes();
  state.counters["Peer ms"] = hasPeer ? theirs * 1000 : 0;
  // Compares the best run of each: 2 s for ours and 5 s for the other give 2.5.
  state.counters["Times"] = hasPeer ? theirs / ours : 0;
}

void Job_Document(benchmark::State& state, int pages, std::string (*makePage)()) {
  const Session session;
  WriteDocument(session.GetPath("in.pdf"), pages, makePage());
  Run(state, session, "in.pdf", "out.pdf",
      "gs -q -dNOPAUSE -dBATCH -sDEVICE=pdfwrite -sColorConversionStrategy=CMYK -sOutputFile=" +
          session.GetPath("gs.pdf") + " " + session.GetPath("in.pdf"));
}

// Pages of text that become pictures, in a document or as files.
void Job_Pages(benchmark::State& state, const char* resolution, bool asFiles) {
  const Session session;
  WriteDocument(session.GetPath("in.pdf"), 8, MakeTextPage());
  // Both Ghostscript devices give CMYK with 8 bits for each ink, one as TIFF and one as a PDF of
  // pictures.
  const std::string device = asFiles ? "tiff32nc" : "pdfimage32";
  Run(state, session, "in.pdf", asFiles ? "out.tif" : "out.pdf",
      "gs -q -dNOPAUSE -dBATCH -sDEVICE=" + device + " -r" + resolution + " -sOutputFile=" +
          session.GetPath(asFiles ? "gs_%d.tif" : "gs.pdf") + " " + session.GetPath("in.pdf"),
      {{"TR_Reduce", "1"},
       {"TR_ReduceAlways", "1"},
       {"TR_Rasterize", "1"},
       {"TR_RasterFormat", asFiles ? "1" : "0"},
       {"TR_RasterResolution", resolution}});
}

// A colour guide whose inks are printed in CMYK.
void Job_SpotColors(benchmark::State& state) {
  const Session session;
  std::string spaces, page;
  for (int i = 0; i < state.range(0); ++i) {
    char text[200];
    // Each ink gets a colour space of its own. The #20 is a space in a PDF name, and with N 1 the
    // tint goes in a straight line from no ink to the CMYK value.
    snprintf(text, sizeof text,
             "/C%d[/Separation/Guide#20%d/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]"
             "/C1[%.2f %.2f %.2f 0]>>]",
             i, i, i % 11 / 10.0, i % 7 / 6.0, i % 5 / 4.0);
    spaces += text;
    // Patches stand in a grid of 50 by 50: ink 125 is at 275, 32. From 2500 on they cover earlier
    // ones.
    snprintf(text, sizeof text, "/C%d cs 1 scn %d %d 9 15 re f\n", i, i % 50 * 11,
             i / 50 % 50 * 16);
    page += text;
  }
  WriteDocument(session.GetPath("in.pdf"), 1, page, spaces);
  Run(state, session, "in.pdf", "out.pdf",
      "gs -q -dNOPAUSE -dBATCH -sDEVICE=pdfwrite -sColorConversionStrategy=CMYK "
      "-dPreserveSeparation=false -sOutputFile=" +
          session.GetPath("gs.pdf") + " " + session.GetPath("in.pdf"),
      {{"SpotColorsConversion", "3"}});
}

// `grain` has the bits that differ from one sample to the next as those of photographs do.
template <class Image>
void WritePicture(const std::string& path, u32 depth, u32 grain = 0) {
  Image image;
  image.Create(6000, 4000, kColorRGB, depth);
  u8* const samples = image.LockWrite();
  // Depth is taken as the number of bytes in a sample, so 8 bits make 72 million bytes and 16 bits
  // twice that.
  const u64 size = u64{6000} * 4000 * 3 * depth;
  u32 noise = 1;
  for (u64 i = 0; i < size; ++i) {
    noise = noise * 1664525 + 1013904223;
    // The cast keeps the low byte, so the slow rise of i / 5000 starts over after 256 steps. Byte
    // 5001 without grain is 1 + 0 + 0 = 1. A grain of 7 adds 0 to 7.
    samples[i] = static_cast<u8>(i / 5000 + i % 3 * 40 + (noise >> 24 & grain));
  }
  image.Write(BVFileSpec(path.c_str()));
}

void Job_Picture(benchmark::State& state, u32 depth) {
  const Session session;
  WritePicture<BVPixMapTiff>(session.GetPath("in.tif"), depth);
  const std::string profiles = std::string(" -i ") + kDisplay + " -o " + kPress + " ";
  // tificc is asked for 16 bits only where the input has them, so that both programs write the
  // same depth.
  Run(state, session, "in.tif", "out.tif",
      "tificc" + profiles + (depth == BVPixMap::k16Bits ? "-w16 " : "") +
          session.GetPath("in.tif") + " " + session.GetPath("lcms.tif") + " >/dev/null 2>&1");
}

// Both pack without loss.
void Job_JPEG2000(benchmark::State& state, const char* output, const char* peerOutput) {
  const Session session;
  // Without the grain the samples would be so regular that packing them without loss would be far
  // easier than with a photograph.
  WritePicture<BVPixMapJpeg2000>(session.GetPath("in.jp2"), BVPixMap::k8Bits, 7);
  Run(state, session, "in.jp2", output,
      "vips icc_transform " + session.GetPath("in.jp2") + " '" + session.GetPath(peerOutput) +
          "' " + kPress + " --input-profile " + kDisplay);
}

// One configuration more, where there are that many.
void Job_StoreConfiguration(benchmark::State& state) {
  const Session session;
  // Counts on from the preparation into the timed loop, so that each timed store adds a new name.
  // With 500 there already, the timed ones are 501 to 520.
  int number = 0;
  while (number < state.range(0)) session.Store("Configuration " + std::to_string(++number));
  for (auto _ : state) {
    if (!session.Store("Configuration " + std::to_string(++number))) {
      return state.SkipWithError("it is not stored");
    }
  }
}

void SetUp(benchmark::internal::Benchmark* bench) {
  // Manual time is needed because Run reports its own seconds; otherwise the other program's time
  // would count too.
  bench->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Job_Document, Manual, 1300, MakeTextPage)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Document, Rectangles, 1, MakeRectangles)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Document, CoveredRectangles, 1, MakeCoveredRectangles)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Pages, Document300, "300", false)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Pages, Document600, "600", false)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Pages, Files300, "300", true)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Pages, Files600, "600", true)->Apply(SetUp);
BENCHMARK(Job_SpotColors)->Arg(250)->Arg(2000)->Arg(8000)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Picture, RGB8, BVPixMap::k8Bits)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_Picture, RGB16, BVPixMap::k16Bits)->Apply(SetUp);
BENCHMARK_CAPTURE(Job_JPEG2000, ToJPEG2000, "out.jp2", "vips.jp2[lossless]")->Apply(SetUp);
BENCHMARK_CAPTURE(Job_JPEG2000, ToTIFF, "out.tif", "vips.tif[compression=lzw]")->Apply(SetUp);
// Does without SetUp, since this benchmark reports no time of its own. The fixed 20 iterations
// keep the number of configurations close to the argument.
BENCHMARK(Job_StoreConfiguration)->Arg(0)->Arg(500)->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
