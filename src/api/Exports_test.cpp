// The exported functions as a host calls them.
#include <atomic>
#include <cstdlib>
#include <dlfcn.h>
#include <functional>
#include <gtest/gtest.h>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "api/Frame.h"
#include "api/TintoraPluginImpl.h"
#include "base/core/Debug.h"
#include "base/core/Error_test.h"
#include "base/io/FileSpec.h"
#include "base/platform/Platform.h"
#include "base/platform/Platform_test.h"
#include "color/curve/VectorLinearization.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/ICCProfileAuto.h"
#include "icc/profile/ICCProfile.h"
#include "spot/SpotColorsMgr.h"

namespace {

constexpr uint32_t kRGB = BV_SIGNATURE('R', 'G', 'B', ' ');
constexpr uint32_t kCMYK = BV_SIGNATURE('C', 'M', 'Y', 'K');
constexpr uint32_t kLab = BV_SIGNATURE('L', 'a', 'b', ' ');
constexpr uint32_t kXYZ = BV_SIGNATURE('X', 'Y', 'Z', ' ');

// The text starts out empty, so a refused call yields an empty string besides the failed check,
// and not stray bytes.
std::string GetInfo(const char* key) {
  char text[1024] = "";
  EXPECT_EQ(BVTintoraGetInfo(key, text, sizeof text), 0);
  return text;
}

TEST(Exports, InformationFitsOrIsRefused) {
  // The version has 28 characters and needs 29 bytes with its null. A buffer of 28 is refused and
  // must be left untouched, which the dash shows.
  char text[29] = "-";
  EXPECT_EQ(BVTintoraGetInfo("Version", text, 28), 6);
  EXPECT_STREQ(text, "-");
  EXPECT_EQ(BVTintoraGetInfo("Version", text, 29), 0);
  EXPECT_STREQ(text, "1.11.0, build 28696 (64 bit)");
  // Names are compared with their case. With no room at all the answer is 6 even for this unknown
  // name, so the size is checked first.
  EXPECT_EQ(BVTintoraGetInfo("version", text, 29), 9);
  EXPECT_EQ(BVTintoraGetInfo("version", text, 0), 6);
  EXPECT_EQ(BVTintoraGetInfo("Version", nullptr, 29), 3);
  EXPECT_EQ(BVDoTrafo(nullptr, nullptr, nullptr), 3);
  // Searching backwards from position 0 can only match at the start, so this tests for a prefix.
  EXPECT_EQ(GetInfo("LastErrorString").rfind("Error=3 (ArgErr", 0), 0u) << GetInfo("Error");
}

TEST(Exports, OptionsOfTheProcess) {
  // Names and values are compared with their case, but text after a known density mode does no
  // harm. The rendering option wants three numbers.
  const struct {
    const char *name, *value;
    int32_t code;
  } kCases[] = {
      {"OOGColor", "255 0 255", 0},
      {"DensityMode", "Status-T and more", 0},
      {"DensityMode", "status-t", 3},
      {"DensityMode", "Status-E", 0},
      {"CustomRendering1WhiteBlackGamutMethods", "1 2", 3},
      {"CustomRendering1WhiteBlackGamutMethods", "1 2 3", 0},
      {"oogcolor", "255 0 255", 3},
      {nullptr, nullptr, 3},
  };
  for (const auto& [name, value, code] : kCases) {
    // A null pointer must not be streamed as text, hence the substitute for the last case.
    EXPECT_EQ(BVTintoraSetOption(name, value), code) << (name ? name : "null");
  }
}

TEST(Exports, TheLastErrorIsTheOneThatTheHostGot) {
  // Raises the same error either plainly or while a probe is alive. The probe is local, so it is
  // gone by the time the error reaches the handler below.
  const auto fail = [](bool probes) {
    const auto open = [] { BVRaise(BVError::FileNotOpen, "Test", 0, "press.icc is missing"); };
    if (!probes) return open();
    const BVErrorProbe probe;
    open();
  };
  for (const bool probes : {false, true}) {
    EXPECT_EQ(RunExport([&] {
                try {
                  fail(probes);
                } catch (const BVError&) {
                  // This error is only constructed, never thrown, and comes after the one that
                  // matters. The host must still read about the one that is thrown on, since its
                  // code is the one returned.
                  BVError(BVError::GeneralErr, "while cleaning up", "Test", 0);
                  throw;
                }
              }),
              12);
    EXPECT_EQ(GetInfo("LastErrorString"), "Error=12 (press.icc is missing)") << probes;
    // A cancelled call returns its code but does not replace the text of the last real error.
    EXPECT_EQ(RunExport([] { BVRaise(BVError::Cancel, "Test", 0); }), 56);
    EXPECT_EQ(GetInfo("LastErrorString"), "Error=12 (press.icc is missing)") << probes;
  }
}

using LogFile = TestFolder;

TEST_F(LogFile, HoldsCallsAndErrorsUntilItIsSwitchedOff) {
  // The folder does not exist, so the file cannot be opened and the option fails.
  EXPECT_EQ(BVTintoraSetOption("LogFile", (folder + "none/log.txt").c_str()), 12);
  EXPECT_EQ(BVTintoraSetOption("LogFile", (folder + "log.txt").c_str()), 0);
  BVFreeMemory(BVNewMemory(12));
  BVDoTrafo(nullptr, nullptr, nullptr);
  const std::string text = Text("log.txt");
  // The address differs from run to run, so only its leading zeros are compared.
  EXPECT_NE(text.find("] BVNewMemory: 12 --> 0x0000"), std::string::npos) << text;
  EXPECT_NE(text.find("] Error: 3 "), std::string::npos) << text;
  EXPECT_EQ(BVTintoraSetOption("LogFile", ""), 0);
  // Read anew after switching off, so whatever was written up to then does not count as a change.
  const std::string before = Text("log.txt");
  BVDoTrafo(nullptr, nullptr, nullptr);
  EXPECT_EQ(Text("log.txt"), before);
  // The log belongs to the process and not to this test, so the error channel is set up again for
  // the tests that follow.
  BVDebug::SetChannelStream(-1, "");
  BVDebug::SetChannelEnabled(BVDebug::kError, true);
}

TEST(Exports, PathsGoInAndOut) {
  BVFileSpecRef spec = BVNewFileSpecRef();
  // The name comes in with one byte per letter, E9 for the accented e, and leaves as UTF-8, where
  // the same letter is C3 A9. Backslashes become slashes.
  EXPECT_EQ(BVName2FileSpec(spec, "C:\\Profile\\R\xE9sum\xE9.icc"), spec);
  char text[64];
  BVFileSpec2FullName(spec, text, sizeof text);
  EXPECT_STREQ(text, "C:/Profile/R\xC3\xA9sum\xC3\xA9.icc");
  // Filled with x to show where writing stops. Four bytes hold R, the two bytes of the accented e
  // and s; the fifth is still x, so a name that is cut gets no null.
  std::memset(text, 'x', sizeof text);
  BVFileSpec2Name(spec, text, 4);
  EXPECT_EQ(std::string(text, 5), "R\xC3\xA9sx");
  BVFileSpec2Name(nullptr, text, sizeof text);
  EXPECT_STREQ(text, "");
  EXPECT_EQ(BVName2FileSpec(nullptr, "a"), nullptr);
  BVFreeFileSpecRef(spec);
}

// Pascal lets floating-point errors trap, and some hosts round towards zero.
TEST(Exports, ArithmeticIsThatOfTheLibrary) {
  // Static, because a lambda can become a plain function pointer only if it captures nothing, and
  // atomic, because many threads call it.
  static std::atomic<int32_t> others;
  const auto look = [](const double*, double* out, void*) -> int32_t {
    // Leaves out the flags of past exceptions and compares the rest: all exceptions masked,
    // rounding to nearest, no flushing to zero. Only calls under other settings are counted.
    if ((_mm_getcsr() & ~_MM_EXCEPT_MASK) != _MM_MASK_MASK) ++others;
    out[0] = out[1] = out[2] = 0;
    return 0;
  };
  // A host where division by zero traps and rounding goes towards zero.
  const u32 before = _mm_getcsr(),
            host = (_MM_MASK_MASK & ~_MM_MASK_DIV_ZERO) | _MM_ROUND_TOWARD_ZERO;
  _mm_setcsr(host);
  BVTrafoRef trafo = BVNewCustomTrafoRef(0, 0, kRGB, kRGB, look, nullptr), link = BVNewBVLink8Ref();
  const int32_t error = BVColorTrafo2Link8(link, trafo, 5);  // on many threads
  // Read before the old state returns, and checked only after that, so the checks themselves run
  // with normal arithmetic. The comparison includes the exception flags, so the library must not
  // leave one of its own behind.
  const u32 after = _mm_getcsr();
  _mm_setcsr(before);
  EXPECT_EQ(error, 0);
  EXPECT_EQ(others, 0);
  EXPECT_EQ(after, host);
  BVFreeBVLink8Ref(link);
  BVFreeBVTrafoRef(trafo);
}

// The user pointer serves as a switch: if there is one, the number behind it is returned as the
// error and no colour is written. Without it the first three channels are halved.
int32_t Halve(const double* in, double* out, void* user) {
  if (user) return *static_cast<int32_t*>(user);
  for (int i = 0; i < 3; ++i) out[i] = in[i] / 2;
  return 0;
}

TEST(Exports, HostsMakeAndChainTransforms) {
  BVTrafoRef halve = BVNewCustomTrafoRef(0, 0, kRGB, kRGB, Halve, nullptr);
  BVTrafoRef toLab = BVNewCustomTrafoRef(0, 0, kRGB, kLab, nullptr, nullptr);
  // The null between the transforms is passed over and does not end the chain, as the type of the
  // result shows.
  BVTrafoRef chain = BVConcatenateTrafos(halve, nullptr, halve, toLab, nullptr, nullptr);
  // The chain must keep its parts alive itself, since the host's handles go before it is used.
  BVFreeBVTrafoRef(halve);
  BVFreeBVTrafoRef(toLab);
  EXPECT_EQ(BVGetTrafoSrcType(chain), kRGB);
  EXPECT_EQ(BVGetTrafoDstType(chain), kLab);
  EXPECT_EQ(BVGetTrafoSrcDim(chain), 3u);
  EXPECT_EQ(BVGetTrafoDstDim(chain), 3u);
  const double white[] = {255, 255, 255};
  double lab[3] = {};
  EXPECT_EQ(BVDoTrafo(chain, white, lab), 0);
  // Two halvings take 255 to 63.75, a dark grey. With only one it would be 127.5, too light for
  // the upper bound.
  EXPECT_GT(lab[0], 10);
  EXPECT_LT(lab[0], 40);
  EXPECT_NEAR(lab[1], 0, 0.05);
  BVFreeBVTrafoRef(chain);

  int32_t answer = 5;
  // Here the channels are given as numbers and the types are 0. The callback's own code, 5, must
  // reach the host unchanged.
  BVTrafoRef failing = BVNewCustomTrafoRef(3, 3, 0, 0, Halve, &answer);
  EXPECT_EQ(BVDoTrafo(failing, white, lab), 5);
  BVFreeBVTrafoRef(failing);
  EXPECT_EQ(BVNewCustomTrafoRef(17, 3, 0, 0, Halve, nullptr), nullptr);
  EXPECT_EQ(BVNewCustomTrafoRef(-1, 3, 0, 0, Halve, nullptr), nullptr);
  EXPECT_EQ(BVNewCustomTrafoRef(3, 0xFFFFFFFF, 0, 0, Halve, nullptr), nullptr);
  EXPECT_EQ(BVNewCustomTrafoRef(0, 0, kRGB, 1, nullptr, nullptr), nullptr);
  // The other way round: the numbers are 0, and the four channels follow from the type CMYK.
  BVTrafoRef print = BVNewCustomTrafoRef(0, 0, kRGB, kCMYK, Halve, nullptr);
  EXPECT_EQ(BVGetTrafoDstDim(print), 4u);
  BVFreeBVTrafoRef(print);
}

TEST(Exports, NoExceptionOfTheHostLeavesAFunction) {
  // An exception must not run through the frames of a host that may be written in another
  // language, so the export has to turn it into a code, here 2.
  const BVTrafoCallback throwing = [](const double*, double*, void*) -> int32_t {
    throw std::runtime_error("host");
  };
  BVTrafoRef trafo = BVNewCustomTrafoRef(3, 3, 0, 0, throwing, nullptr);
  double color[3] = {};
  EXPECT_EQ(BVDoTrafo(trafo, color, color), 2);
  BVFreeBVTrafoRef(trafo);
}

TEST(Exports, WhiteAndObserverOfATransform) {
  BVTrafoRef toLab = BVNewCustomTrafoRef(0, 0, kXYZ, kLab, nullptr, nullptr);
  // The white of D65 itself, so a and b vanish only if the option has replaced the white that the
  // transform starts with.
  const double d65[] = {95.05, 100, 108.9};
  double lab[3];
  EXPECT_EQ(BVSetTrafoOption(toLab, "whitebase", "D65"), 0);
  EXPECT_EQ(BVDoTrafo(toLab, d65, lab), 0);
  EXPECT_NEAR(lab[1], 0, 0.1);
  EXPECT_NEAR(lab[2], 0, 0.1);
  // A white may also be given as numbers. The grey below equals it in all three channels and so
  // has a lightness of exactly 100.
  EXPECT_EQ(BVSetTrafoOption(toLab, "WhiteBase", "XYZ 50 50 50"), 0);
  const double gray[] = {50, 50, 50};
  EXPECT_EQ(BVDoTrafo(toLab, gray, lab), 0);
  EXPECT_NEAR(lab[0], 100, 1e-9);
  EXPECT_EQ(BVSetTrafoOption(toLab, "Observer", "10"), 0);
  EXPECT_EQ(BVSetTrafoOption(toLab, "Observer", "none"), 3);
  // An unknown option is passed over without an error, unlike the unknown value on the line
  // before.
  EXPECT_EQ(BVSetTrafoOption(toLab, "No such option", "1"), 0);
  BVFreeBVTrafoRef(toLab);

  // Paper that reflects all light is white, whoever looks at it.
  const std::vector<double> light(36, 1);
  // Both options affect the same white, so setting one must not undo the other, whichever comes
  // first.
  const char* const orders[][4] = {{"WhiteBase", "D65", "Observer", "10"},
                                   {"Observer", "10", "WhiteBase", "D65"}};
  for (const auto& order : orders) {
    double xyz[3];
    BVTrafoRef toXYZ =
        BVNewCustomTrafoRef(0, 0, BV_SIGNATURE('r', 'e', 'f', 'l'), kXYZ, nullptr, nullptr);
    EXPECT_EQ(BVSetTrafoOption(toXYZ, order[0], order[1]), 0);
    EXPECT_EQ(BVSetTrafoOption(toXYZ, order[2], order[3]), 0);
    EXPECT_EQ(BVDoTrafo(toXYZ, light.data(), xyz), 0);
    // 94.81 is X of D65 for the 10 degree observer. Y is 100 for a perfect reflector by
    // definition.
    EXPECT_NEAR(xyz[0], 94.81, 0.5);
    EXPECT_NEAR(xyz[1], 100, 1e-6);
    BVFreeBVTrafoRef(toXYZ);
  }
  BVTrafoRef identity = BVNewBVTrafoRef();
  EXPECT_EQ(BVSetTrafoOption(identity, "Observer", "10"), 45);
  BVFreeBVTrafoRef(identity);
}

using Profiles = TestFolder;

TEST_F(Profiles, GoThroughFilesAndMemory) {
  // The path is relative, so the tests must run in the folder that holds tests/data.
  BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(), "tests/data/icc/display.icc");
  BVICCProfileRef profile = BVNewICCProfileRef(), copy = BVNewICCProfileRef();
  ASSERT_EQ(BVReadProfile(profile, file), 0);
  uint32_t size = 0;
  // Without a buffer the call only reports the size that is needed. One byte less than that is
  // refused below.
  EXPECT_EQ(BVWriteProfileToMemory(profile, nullptr, 0, &size), 0);
  std::vector<char> bytes(size);
  EXPECT_EQ(BVWriteProfileToMemory(profile, bytes.data(), size - 1, &size), 6);
  EXPECT_EQ(BVWriteProfileToMemory(profile, bytes.data(), size, &size), 0);
  EXPECT_EQ(BVReadProfileFromMemory(copy, bytes.data(), size), 0);
  // The header of an ICC profile takes 128 bytes, so 200 leave it whole and cut off what follows.
  // The profile must notice that by itself.
  EXPECT_EQ(BVReadProfileFromMemory(copy, bytes.data(), 200), 19);

  BVName2FileSpec(file, (folder + "new.icc").c_str());
  // Byte 8 of a profile holds its major version. A 4 here applies to this file alone: the next
  // call, with 0, writes version 2 again, so the profile in memory was not changed.
  EXPECT_EQ(BVWriteProfile(copy, file, 4), 0);
  EXPECT_EQ(Text("new.icc").substr(8, 1), "\4");
  EXPECT_EQ(BVWriteProfile(copy, file, 0), 0);
  EXPECT_EQ(Text("new.icc").substr(8, 1), "\2");  // its own again
  // The ending of the name decides what is written: the same profile leaves no profile data under
  // .txt.
  BVName2FileSpec(file, (folder + "new.txt").c_str());
  EXPECT_EQ(BVWriteProfile(copy, file, 0), 0);
  EXPECT_EQ(Text("new.txt"), "");
  BVName2FileSpec(file, (folder + "none/new.icc").c_str());
  EXPECT_NE(BVWriteProfile(copy, file, 0), 0);
  BVFreeICCProfileRef(profile);
  BVFreeICCProfileRef(copy);
  BVFreeFileSpecRef(file);
}

TEST_F(Profiles, BecomeCurves) {
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kCMYK);
  // Only the second ink gets a curve, so the file must keep the channels apart: 0.5 becomes 0.5^2
  // = 0.25 there and stays 0.5 in the first.
  curves->GetCurve(1).SetGamma(2);
  const BVPtr<BVICCProfileAuto> link = BVNew<BVICCProfileAuto>();
  link->SetTrafos(nullptr, curves.Get(), nullptr, 2, 256, 2);
  // The handle is the address of the BVICCProfile, so the cast to the base class has to come
  // first. The smart pointer remains the owner, and the handle must not be freed.
  const auto handle = reinterpret_cast<BVICCProfileRef>(static_cast<BVICCProfile*>(link.Get()));
  BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(), (folder + "curves.acv").c_str());
  EXPECT_EQ(BVWriteProfile(handle, file, 0), 0);
  BVColorLinearization read(kCMYK);
  read.LoadCurves(BVFileSpec((folder + "curves.acv").c_str()));
  EXPECT_NEAR(read.GetCurve(0).Apply(0.5), 0.5, 0.01);
  EXPECT_NEAR(read.GetCurve(1).Apply(0.5), 0.25, 0.01);

  // A display leads to colours of another type.
  const BVPtr<BVICCProfile> display = GetDefaultProfile("sRGB");
  EXPECT_EQ(BVWriteProfile(reinterpret_cast<BVICCProfileRef>(display.Get()), file, 0), 3);
  BVFreeFileSpecRef(file);
}

TEST_F(Profiles, MakeTransforms) {
  BVICCProfile plain;
  // The three colours add up to 96.44 100 82.51, about the white D50 to which ICC profiles refer.
  plain.SetXYZTag(FourCC("rXYZ"), BVVector(3, kXYZ, 43.61, 22.25, 1.39));
  plain.SetXYZTag(FourCC("gXYZ"), BVVector(3, kXYZ, 38.52, 71.69, 9.71));
  plain.SetXYZTag(FourCC("bXYZ"), BVVector(3, kXYZ, 14.31, 6.06, 71.41));
  for (const u32 tag : {FourCC("rTRC"), FourCC("gTRC"), FourCC("bTRC")}) {
    // A curve with a single number is a gamma.
    plain.SetCurveTag(tag, BVVector::Of(2.2));
  }
  // The profile goes through a file because the concatenation below takes file names and not
  // profiles.
  plain.WriteFile(BVFileSpec((folder + "plain.icc").c_str()));
  BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(), (folder + "plain.icc").c_str());
  BVICCProfileRef display = BVNewICCProfileRef();
  ASSERT_EQ(BVReadProfile(display, file), 0);
  BVTrafoRef there = nullptr, back = nullptr, chain = nullptr;
  // The third argument chooses the direction: 1 leads from the device to XYZ, 0 back again. Both
  // transforms must outlive the profile, which is freed before they are used.
  EXPECT_EQ(BVGetICCProfileTrafo(&there, display, 1, 1), 0);
  EXPECT_EQ(BVGetICCProfileTrafo(&back, display, 0, 1), 0);
  BVFreeICCProfileRef(display);
  EXPECT_EQ(BVGetTrafoDstType(there), kXYZ);
  const double color[] = {200, 100, 50};
  double xyz[3], result[3];
  EXPECT_EQ(BVDoTrafo(there, color, xyz), 0);
  EXPECT_EQ(BVDoTrafo(back, xyz, result), 0);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(result[i], color[i], 0.1);

  const uint32_t intent = 1;
  EXPECT_EQ(BVConcatICCProfilesEx(&chain, 0, kLab, 1, &file, &intent), 0);
  EXPECT_EQ(BVGetTrafoDstType(chain), kLab);
  BVFreeBVTrafoRef(chain);
  EXPECT_EQ(BVConcatICCProfilesEx(&chain, 0, kCMYK, 1, &file, &intent), 10);
  // Until this call the variable still held the handle freed above, so a failure must clear it, or
  // the host might free it twice.
  EXPECT_EQ(chain, nullptr);
  EXPECT_EQ(BVConcatICCProfiles(&chain, 1, nullptr, nullptr), 3);
  // No profiles at all are allowed and give a transform, which has to be freed like the others.
  EXPECT_EQ(BVConcatICCProfiles(&chain, 0, nullptr, nullptr), 0);
  EXPECT_NE(chain, nullptr);
  for (BVTrafoRef trafo : {there, back, chain}) BVFreeBVTrafoRef(trafo);
  BVFreeFileSpecRef(file);
}

TEST(Exports, ColorSpaces) {
  BVColorSpaceRef space = BVNewColorSpaceRef();
  char text[80];
  EXPECT_EQ(BVColorSpaceGetDim(space), 0);
  EXPECT_EQ(BVColorSpaceGetString(space, text, sizeof text), 0);
  EXPECT_STREQ(text, "????");
  // Names with a space stand in quotes, and the text that comes back below has them again.
  EXPECT_EQ(BVColorSpaceSetString(space, "5CLR Cyan Magenta Yellow Black \"Warm Red\""), 0);
  EXPECT_EQ(BVColorSpaceGetType(space), BV_SIGNATURE('5', 'C', 'L', 'R'));
  EXPECT_STREQ(BVColorSpaceGetChannelName(space, 4, text, sizeof text), "Warm Red");
  // The name has 8 letters and would need 9 bytes, so nothing is returned. Index 5 on the next
  // line is one past the last channel.
  EXPECT_EQ(BVColorSpaceGetChannelName(space, 4, text, 8), nullptr);
  EXPECT_EQ(BVColorSpaceGetChannelName(space, 5, text, sizeof text), nullptr);
  EXPECT_EQ(BVColorSpaceGetString(space, text, sizeof text), 0);
  EXPECT_STREQ(text, "5CLR Cyan Magenta Yellow Black \"Warm Red\"");
  EXPECT_EQ(BVColorSpaceSetType(space, BV_SIGNATURE('4', 'C', 'L', 'R')), 0);
  EXPECT_EQ(BVColorSpaceGetDim(space), 9);
  EXPECT_EQ(BVColorSpaceSetString(space, ""), 7);
  BVFreeColorSpaceRef(space);
}

TEST(Exports, ThreadsWithHandlesOfTheirOwn) {
  std::vector<std::thread> threads;
  // Has its full size before the first thread starts, so the references stay valid. Each thread
  // writes to its own element only.
  std::vector<double> results(16);
  for (double& result : results) {
    threads.emplace_back([&result] {
      for (int i = 0; i < 200; ++i) {
        BVTrafoRef toLab = BVNewCustomTrafoRef(0, 0, kRGB, kLab, nullptr, nullptr);
        const double color[] = {200, 100, 50};
        double lab[3] = {};
        BVDoTrafo(toLab, color, lab);
        BVDoTrafo(nullptr, color, lab);  // records an error
        // Reads the last error while other threads record theirs.
        GetInfo("LastErrorString");
        result += lab[1];
        BVFreeBVTrafoRef(toLab);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Every thread adds the same number 200 times in the same order, so the sums must agree to the
  // last bit and need no tolerance.
  for (const double result : results) EXPECT_EQ(result, results[0]);
}

TEST(Plugin, CallsThisLibraryOrAnother) {
  EXPECT_FALSE(gTintoraPlugin->HasFunction("BVDoTrafo"));
  EXPECT_EQ(gTintoraPlugin->FSSpec2FileSpec(nullptr, nullptr), nullptr);
  // The built-in plugin has no file of its own to unload, so it must still answer after both
  // calls.
  gTintoraPlugin->Release();
  gTintoraPlugin->Reload();
  char text[64] = "";
  EXPECT_EQ(gTintoraPlugin->TintoraGetInfo("Version", text, sizeof text), 0);
  EXPECT_STRNE(text, "");

  EXPECT_EQ(BVNewTintoraPlugin("no such library"), nullptr);
  EXPECT_EQ(BVNewTintoraPlugin(""), nullptr);
  EXPECT_EQ(BVNewTintoraPlugin(nullptr), nullptr);

  // A small library with only some of the functions. Its fixed answers, 7 and 42, show that the
  // calls really arrive there.
  TintoraPlugin* plugin = BVNewTintoraPlugin("libtest_plugin.so");
  ASSERT_NE(plugin, nullptr);
  EXPECT_TRUE(plugin->HasFunction(nullptr));
  EXPECT_TRUE(plugin->HasFunction("BVDoTrafo"));
  EXPECT_FALSE(plugin->HasFunction("BVNewBVTrafoRef"));
  EXPECT_EQ(plugin->GetTrafoSrcDim(nullptr), 7u);
  EXPECT_EQ(plugin->LimitSlope(nullptr, 4, 2), 42);
  // Calling a function that the library lacks is harmless: it yields null or the code 1, and the
  // error is recorded.
  EXPECT_EQ(plugin->NewBVTrafoRef(), nullptr);
  EXPECT_EQ(plugin->ColorTrafo2Link8(nullptr, nullptr, 0), 0);
  EXPECT_EQ(plugin->ColorTrafo2Link16(nullptr, nullptr, 0), 1);
  EXPECT_EQ(GetInfo("Error").rfind("Error=1 (UndefProc", 0), 0u);

  // Reloading starts the library anew: it counts its calls.
  const double in = 0;
  double out;
  plugin->DoTrafo(nullptr, &in, &out);
  plugin->DoTrafo(nullptr, &in, &out);
  EXPECT_EQ(out, 2);
  plugin->Reload();
  plugin->DoTrafo(nullptr, &in, &out);
  EXPECT_EQ(out, 1);
  // A library that cannot be loaded leaves the present one in place with its state: the counter
  // goes on to 2 and does not start at 1 again.
  EXPECT_ERROR(BVError::LibraryNLoadErr, plugin->Load("no such library"));
  plugin->DoTrafo(nullptr, &in, &out);
  EXPECT_EQ(out, 2);
  plugin->Unload();
  EXPECT_EQ(plugin->DoTrafo(nullptr, &in, &out), 3);
  plugin->Load("libtest_plugin.so");
  plugin->Release();
}

// Asks the loader which file holds one of the exported functions. If it is a shared library, its
// path is returned; if the code was linked into the test program, the result is empty and the
// tests that need a file are skipped.
std::string GetLibraryPath() {
  Dl_info self{};
  EXPECT_NE(dladdr(reinterpret_cast<void*>(&BVTintoraGetInfo), &self), 0);
  const std::string path = self.dli_fname;
  return path.find(".so") == std::string::npos ? "" : path;  // it may be part of the test
}

// `exit` destroys what the program has made, while other threads may still convert. What was
// registered first runs last.
TEST(ProcessEnd, LeavesWhatJobsUse) {
  if (GetLibraryPath().empty()) GTEST_SKIP();
  // This style starts the program anew for the child, so there the manager has not been made by an
  // earlier test.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto end = [] {
    // Registered before the manager is first made, so it runs after anything registered while
    // making it. The manager must still answer then, and 0 is the sign that it did.
    std::atexit([] { std::_Exit(BVSpotColorsMgr::Get()->GetName() == "" ? 0 : 1); });
    BVSpotColorsMgr::Get();
    // The 2 becomes visible only if the handler above did not end the process first.
    std::exit(2);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

// Two copies in one process share nothing, and one that was used goes when it is unloaded.
class LibraryCopies : public TestFolder {
 protected:
  void SetUp() override {
    if (dlsym(RTLD_DEFAULT, "__asan_init")) {
      GTEST_SKIP() << "the address sanitizer takes two copies of one library for a fault";
    }
    const std::string path = GetLibraryPath();
    if (path.empty()) GTEST_SKIP() << "the library is part of the test";
    // Opening the original path again would only return the library that is already loaded. A file
    // of its own makes the loader map a second one, and RTLD_LOCAL keeps its symbols out of later
    // lookups.
    std::filesystem::copy_file(path, copy);
    library = dlopen(copy.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(library, nullptr) << dlerror();
  }

  const std::string copy = folder + "copy.so";
  void* library = nullptr;
};

TEST_F(LibraryCopies, StayUntilTheirThreadsHaveLeft) {
  using Start = void (*)(std::function<void()>);
  // Looked up by its mangled C++ name, since this function is not part of the C interface. Its
  // type must match the real signature exactly.
  const auto start =
      reinterpret_cast<Start>(dlsym(library, "_ZN8platform11StartThreadESt8functionIFvvEE"));
  if (!start) GTEST_SKIP() << "the library hides its insides";
  // Orders the two threads: 1 means that the thread runs, 2 lets it go on, and 3 that its work is
  // done.
  std::atomic<int> step = 0;
  const auto waitFor = [&step](int wanted) {
    while (step != wanted) std::this_thread::yield();
  };
  start([&] {
    step = 1;
    waitFor(2);
    step = 3;
  });
  waitFor(1);
  // The thread is still waiting for 2, so its code must stay mapped although the last handle is
  // closed.
  dlclose(library);
  // RTLD_NOLOAD gives a handle only if the library is still there. That handle counts as a use of
  // its own and is closed at the end.
  void* const again = dlopen(copy.c_str(), RTLD_NOW | RTLD_NOLOAD);
  EXPECT_NE(again, nullptr);
  step = 2;
  waitFor(3);
  if (again) dlclose(again);
}

// Each keeps the links that it has calculated.
TEST_F(LibraryCopies, KnowTheirOwnBuild) {
  const std::string own = platform::GetBuildID();
  std::string id, bytes = Text("copy.so");
  // The ID comes as hexadecimal text but stands in the file as raw bytes, so each pair of digits
  // becomes one byte: "1f" becomes 0x1f.
  for (size_t i = 0; i < own.size(); i += 2) {
    id += static_cast<char>(std::stoi(own.substr(i, 2), nullptr, 16));
  }
  const size_t place = bytes.find(id);
  ASSERT_NE(place, std::string::npos);
  // One bit of the first byte is enough for another build. Only the first two digits change, so
  // the checks below compare the rest separately.
  bytes[place] ^= 1;
  void* const other = dlopen(Put("other.so", bytes).c_str(), RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(other, nullptr) << dlerror();
  const auto getBuildID = reinterpret_cast<decltype(&platform::GetBuildID)>(
      dlsym(other, "_ZN8platform10GetBuildIDB5cxx11Ev"));
  if (!getBuildID) GTEST_SKIP() << "the library hides its insides";
  EXPECT_EQ(getBuildID().substr(2), own.substr(2));
  EXPECT_NE(getBuildID(), own);
}

TEST_F(LibraryCopies, StandAlone) {
  const auto read = reinterpret_cast<decltype(&BVReadProfile)>(dlsym(library, "BVReadProfile"));
  const auto getInfo =
      reinterpret_cast<decltype(&BVTintoraGetInfo)>(dlsym(library, "BVTintoraGetInfo"));
  // Records an error in this library first. The copy then fails in another function, so its text
  // must differ, and this library's text must stay as it was.
  BVDoTrafo(nullptr, nullptr, nullptr);
  const std::string before = GetInfo("LastErrorString");
  EXPECT_EQ(read(nullptr, nullptr), 3);
  char text[500];
  EXPECT_EQ(getInfo("LastErrorString", text, sizeof text), 0);
  EXPECT_NE(text, before);
  EXPECT_EQ(GetInfo("LastErrorString"), before);
  dlclose(library);
  // The copy has been used and has recorded an error, yet nothing may keep it loaded once its only
  // handle is closed.
  EXPECT_EQ(dlopen(copy.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
}

}  // namespace
