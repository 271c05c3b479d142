#include "base/platform/System.h"

#include <csignal>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/io/Stream.h"
#include "base/platform/Platform_test.h"

namespace {

class System : public TestFolder {
 protected:
  BVFileSpec Spec(const std::string& name) const { return BVFileSpec((folder + name).c_str()); }
};

TEST_F(System, TellsFilesFromFolders) {
  Put("a.icc", "");
  EXPECT_TRUE(BVSystem::FileExists(Spec("a.icc")));
  EXPECT_FALSE(BVSystem::FileExists(BVFileSpec(folder.substr(0, folder.size() - 1).c_str())));
  EXPECT_FALSE(BVSystem::FileExists(Spec("none")));
  EXPECT_TRUE(BVSystem::IsValidFile(Spec("a.icc"), BVFileSpec::kProfile));
  EXPECT_FALSE(BVSystem::IsValidFile(Spec("a.icc"), BVFileSpec::kPDF));
  EXPECT_TRUE(BVSystem::CanWriteFile(Spec("b")));
  EXPECT_FALSE(Exists("b"));
  EXPECT_FALSE(BVSystem::CanWriteFile(Spec("none/b")));

  BVBuffer messages;
  EXPECT_TRUE(BVSystem::DirExists(Spec(""), &messages));
  EXPECT_FALSE(BVSystem::DirExists(Spec("a.icc"), &messages));
  EXPECT_EQ(messages.GetString().CStr(), "DirExists: No directory: \"" + folder + "a.icc\"");
  EXPECT_EQ(BVSystem::GetFileDate(Spec("a.icc")).Year(), BVSystem::GetCurrentDate().Year());
  EXPECT_ERROR(BVError::NotFound, BVSystem::GetFileDate(Spec("none")));
}

TEST_F(System, MakesFolders) {
  BVSystem::CreateDirectories(Spec("a/b/c/"));
  EXPECT_TRUE(Exists("a/b/c"));
  BVSystem::CreateDirectories(Spec("a/b/c"));
  BVSystem::CreateDirectory(Spec("a"));
  EXPECT_ERROR(BVError::SystemError, BVSystem::CreateDirectory(Spec("x/y")));
  Put("file", "");
  EXPECT_ERROR(BVError::SystemError, BVSystem::CreateDirectories(Spec("file/x")));
  for (const char* path : {"", "Q:/a/b", "//no such computer/a/b"}) {
    EXPECT_ERROR(BVError::DirCreationError, BVSystem::CreateDirectories(BVFileSpec(path)));
  }
  EXPECT_FALSE(std::filesystem::exists("Q:"));
}

TEST_F(System, FailuresNameTheFiles) {
  Put("a", "a");
  Put("b", "b");
  const auto message = [](auto operation) {
    try {
      operation();
    } catch (const BVError& error) {
      return std::string(error.GetMessage());
    }
    return std::string("no error");
  };
  EXPECT_EQ(message([&] { BVSystem::MoveFile(Spec("a"), Spec("b")); }),
            "System error: 17 MoveFile " + folder + "a -> " + folder + "b (File exists)");
  EXPECT_EQ(message([&] { BVSystem::CopyFile(Spec("x"), Spec("b")); }),
            "System error: 2 CopyFile \"" + folder + "x\" \"" + folder +
                "b\" (No such file or directory)");
  EXPECT_EQ(message([&] { BVSystem::DeleteFile(Spec("x")); }),
            "System error: 2 DeleteFile \"" + folder + "x\" (No such file or directory)");
  EXPECT_EQ(Text("b"), "b");

  chmod((folder + "a").c_str(), 0444);
  EXPECT_TRUE(BVSystem::IsFileLocked(Spec("a")));
  BVSystem::UnLockFile(Spec("a"));
  EXPECT_FALSE(BVSystem::IsFileLocked(Spec("a")));
  chmod((folder + "a").c_str(), 0444);
  BVSystem::DeleteFile(Spec("a"));
  EXPECT_FALSE(Exists("a"));
}

TEST_F(System, RunsPrograms) {
  BVBuffer output;
  const BVArray<BVString> script = {"sh", "-c", "printf '%s' \"$1\"; echo oops >&2; exit 7", "",
                                    "a \"b\" $(c)"};
  EXPECT_EQ(BVSystem::RunProcess(script, Spec(""), &output, 20), 7u);
  EXPECT_STREQ(output.GetString().CStr(), "a \"b\" $(c)oops\n");
  EXPECT_EQ(BVSystem::RunProcess({"true"}, BVFileSpec(), nullptr, -1), 0u);
  EXPECT_ERROR(BVError::SystemError,
               BVSystem::RunProcess({"/no/such program"}, BVFileSpec(), nullptr, -1));
  EXPECT_ERROR(BVError::UndefProc, BVSystem::RunProcess({"true"}, BVFileSpec(), &output, -1,
                                                        BVSystem::kInheritNothing));

  // Every negative time-out takes all the output, more than a pipe holds.
  output.Clear();
  BVSystem::RunProcess({"head", "-c", "300000", "/dev/zero"}, BVFileSpec(), &output, -5);
  EXPECT_EQ(output.GetSize(), 300000u);

  // What goes on in the background keeps nobody waiting, and may go on printing.
  output.Clear();
  const BVString background =
      "(sleep 0.5; echo late; echo > '" + Spec("late").GetPath() + "') & echo";
  EXPECT_EQ(BVSystem::RunProcess({"sh", "-c", background}, BVFileSpec(), &output, -1), 0u);
  EXPECT_STREQ(output.GetString().CStr(), "\n");
  for (i32 i = 0; i < 10000 && !Exists("late"); ++i) SleepTicks(10);
  EXPECT_TRUE(Exists("late"));
  const BVString busy = "(for i in $(seq 5000); do [ -e '" + Spec("").GetPath() +
                        "' ] || exit; echo; sleep 0.02; done; echo > '" + Spec("end").GetPath() +
                        "') & exit 3";
  EXPECT_EQ(BVSystem::RunProcess({"sh", "-c", busy}, BVFileSpec(), &output, -1), 3u);
  EXPECT_FALSE(Exists("end"));

  u32 id = 0;
  EXPECT_EQ(BVSystem::RunProcess({"sleep", "0"}, BVFileSpec(), nullptr, 0, 0, nullptr, &id), 0u);
  EXPECT_NE(id, 0u);
  const u32 start = GetTicks();
  while (kill(static_cast<pid_t>(id), 0) == 0 && GetTicksSince(start) < 100000) SleepTicks(1);
  EXPECT_EQ(kill(static_cast<pid_t>(id), 0), -1) << "nobody took its exit code";
}

class Canceller : public BVProgress {
 public:
  void SetProgress(double fraction) override {
    EXPECT_EQ(fraction, -1);
    if (++asked == 2) BVRaise(BVError::Cancel, "Test", __LINE__);
  }
  i32 asked = 0;
};

TEST_F(System, EndsProgramsThatTakeTooLong) {
  // Also one that never stops printing.
  BVNullStream nowhere;
  EXPECT_ERROR(BVError::Timeout, BVSystem::RunProcess({"yes"}, BVFileSpec(), &nowhere, 1));
  u32 id = 0;
  EXPECT_ERROR(BVError::Timeout,
               BVSystem::RunProcess({"sleep", "1000"}, BVFileSpec(), nullptr, 1, 0, nullptr, &id));
  EXPECT_EQ(kill(static_cast<pid_t>(id), 0), -1);
  Canceller canceller;
  EXPECT_ERROR(BVError::Timeout,
               BVSystem::RunProcess({"sleep", "1000"}, BVFileSpec(), nullptr, -1, 0, &canceller));
}

TEST(CommandLine, IsTakenApart) {
  struct {
    const char *text, *arguments;
  } const cases[] = {{"a b", "a|b"},
                     {"  \"a b\"  c\td ", "a b|c|d"},
                     {"a\"b c\"d", "ab cd"},
                     {"a \"\" b", "a||b"},
                     {"\"C:\\x\\y\" \\\"q\\\"", "C:\\x\\y|\"q\""},
                     {"a;b $(c) 'd e'", "a;b|$(c)|'d|e'"},
                     {" ", ""}};
  for (const auto& c : cases) {
    EXPECT_STREQ(BVString::Join(BVSystem::SplitCommandLine(c.text), "|").CStr(), c.arguments);
  }
}

TEST_F(System, InstallsProfilesForTheUser) {
  const TestVariable data("XDG_DATA_HOME", folder + "data");
  const auto makeProfile = [](char fill) {
    return std::string(36, fill) + "acsp" + std::string(99, fill);
  };
  const std::string a = makeProfile('a'), b = makeProfile('b'), c = makeProfile('c');
  const auto install = [&](const char* path, bool mayReplace = false) {
    BVFileSpec place;
    EXPECT_EQ(BVSystem::InstallColorProfile(Spec(path), mayReplace, &place), 0);
    return std::string(place.GetPath().CStr());
  };
  Put("a.icc", a);
  const std::string place = folder + "data/icc/";
  EXPECT_EQ(install("a.icc"), place + "a.icc");
  EXPECT_EQ(install("a.icc"), place + "a.icc");
  EXPECT_EQ(install("data/icc/a.icc"), place + "a.icc") << "it may be there already";
  // Another profile with the name of one that is installed.
  Put("a.icc", b);
  EXPECT_EQ(install("a.icc"), place + "a 2.icc");
  EXPECT_EQ(install("a.icc"), place + "a 2.icc");
  EXPECT_EQ(Text("data/icc/a.icc"), a);
  EXPECT_EQ(Text("data/icc/a 2.icc"), b);
  Put("a.icc", c);
  EXPECT_EQ(install("a.icc", true), place + "a.icc");
  EXPECT_EQ(Text("data/icc/a.icc"), c);

  Put("b.icc", "no profile");
  EXPECT_NE(BVSystem::InstallColorProfile(Spec("b.icc")), 0);
  EXPECT_NE(BVSystem::InstallColorProfile(Spec("none.icc")), 0);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(place), {}), 2);

  BVFileSpec::SetSpecialFolderPath(BVFileSpec::kProfileFolder, (folder + "mine/").c_str());
  EXPECT_EQ(install("a.icc"), folder + "mine/a.icc") << "the host may have its own place";
  BVFileSpec::SetSpecialFolderPath(BVFileSpec::kProfileFolder, "");
}

TEST(Identity, UuidsAreRandomOnes) {
  const BVString a = BVSystem::NewUuidString(), b = BVSystem::NewUuidString();
  EXPECT_FALSE(a == b);
  ASSERT_EQ(a.GetLength(), 36);
  for (const i32 dash : {8, 13, 18, 23}) EXPECT_EQ(a.GetAt(dash), '-');
  EXPECT_EQ(a.GetAt(14), '4');
  EXPECT_NE(std::strchr("89ab", a.GetAt(19)), nullptr);
}

}  // namespace
