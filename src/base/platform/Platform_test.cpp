#include "base/platform/Platform.h"

#include <cerrno>
#include <csignal>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/platform/Platform_test.h"
#include "base/platform/Ticks.h"

namespace {

using namespace platform;

using Files = TestFolder;

std::string Output(Process process) {
  std::string text;
  char buffer[64];
  for (size_t count = 1; count > 0;) {
    if (ReadOutput(process, buffer, sizeof buffer, 100000, &count) != 0) break;
    text.append(buffer, count);
  }
  CloseOutput(&process);
  return text;
}

TEST_F(Files, NothingIsLostByCopyingAndMoving) {
  const std::string a = Put("a", "text a"), b = Put("b", "longer text b");
  const std::string link = folder + "link";
  ASSERT_EQ(symlink(a.c_str(), link.c_str()), 0);
  EXPECT_NE(CopyFile(a, a), 0);
  EXPECT_NE(CopyFile(a, link), 0);
  EXPECT_EQ(Text("a"), "text a");
  EXPECT_EQ(MoveFile(a, b), EEXIST);
  EXPECT_EQ(Text("b"), "longer text b");
  EXPECT_EQ(CopyFile(a, b), 0);
  EXPECT_EQ(Text("b"), "text a");
  EXPECT_EQ(MoveFile(a, folder + "c"), 0);
  EXPECT_EQ(Text("c"), "text a");
  EXPECT_EQ(access(a.c_str(), F_OK), -1);
  EXPECT_EQ(CopyFile(folder, b), EISDIR);
}

TEST_F(Files, MovesToAnotherFileSystem) {
  const std::string disk = "/dev/shm/platform_test_" + std::to_string(getpid()) + "/";
  struct stat here, there;
  if (stat(folder.c_str(), &here) != 0 || stat("/dev/shm", &there) != 0 ||
      here.st_dev == there.st_dev) {
    GTEST_SKIP() << "there is only one file system";
  }
  std::filesystem::create_directory(disk);
  const std::string target = disk + "target";
  const std::string a = Put("a", std::string(300000, 'x'));
  EXPECT_EQ(MoveFile(a, target), 0);
  EXPECT_EQ(std::filesystem::file_size(target), 300000u);
  EXPECT_EQ(access(a.c_str(), F_OK), -1);
  EXPECT_EQ(MoveFile(Put("a", "new"), target), EEXIST);
  EXPECT_EQ(Text("a"), "new");
  // A reader of the old file reads it to its end.
  std::ifstream reader(target);
  EXPECT_EQ(reader.get(), 'x');
  ASSERT_EQ(chmod(target.c_str(), 0640), 0);
  EXPECT_EQ(ReplaceFile(a, target), 0);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(reader), {}), std::string(299999, 'x'));
  EXPECT_EQ(access(a.c_str(), F_OK), -1);
  ASSERT_EQ(stat(target.c_str(), &there), 0);
  EXPECT_EQ(there.st_size, 3);
  EXPECT_EQ(there.st_mode & 0777, 0640u);
  EXPECT_EQ(ReplaceFile(Put("a", "new"), disk + std::string(255, 'n')), 0);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(disk), {}), 2);
  std::filesystem::remove_all(disk);
}

// As another user would, where root may be one.
class OtherUser {
 public:
  OtherUser() : before_(geteuid()) { EXPECT_EQ(seteuid(1234), 0); }
  ~OtherUser() { EXPECT_EQ(seteuid(before_), 0); }

 private:
  const uid_t before_;
};

TEST_F(Files, AFullDiskLeavesAFileOfOthersWhole) {
  if (geteuid() != 0) GTEST_SKIP() << "only root has others here";
  const std::string theirs = Put("theirs", "old"), fresh = Put("new", std::string(300000, 'x'));
  ASSERT_EQ(truncate(theirs.c_str(), 200000), 0);  // most of it has no room on the disk yet
  for (const std::string& path : {folder, theirs}) ASSERT_EQ(chmod(path.c_str(), 0777), 0);
  ASSERT_EQ(chown(fresh.c_str(), 1234, 1234), 0);
  const std::string before = Text("theirs");
  const auto handler = signal(SIGXFSZ, SIG_IGN);
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
  const rlimit little = {250000, usual.rlim_max};
  {
    const OtherUser user;
    setrlimit(RLIMIT_FSIZE, &little);
    EXPECT_NE(ReplaceFile(fresh, theirs), 0);
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_TRUE(Text("theirs") == before);
    EXPECT_EQ(ReplaceFile(fresh, theirs), 0);
  }
  signal(SIGXFSZ, handler);
  EXPECT_EQ(Text("theirs"), std::string(300000, 'x'));
  struct stat status;
  ASSERT_EQ(stat(theirs.c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, 0u);
}

TEST_F(Files, LinksOfOthersLeadOnlyToWhatIsTheirs) {
  if (geteuid() != 0) GTEST_SKIP() << "only root has others here";
  const auto layLink = [this](const char* name, const std::string& target) {
    const std::string link = folder + name;
    EXPECT_EQ(symlink(target.c_str(), link.c_str()), 0);
    EXPECT_EQ(lchown(link.c_str(), 1234, 1234), 0);
    return link;
  };
  const std::string ours = Put("ours", "secret"), theirs = Put("theirs", "old");
  ASSERT_EQ(chown(theirs.c_str(), 1234, 1234), 0);
  const std::string trap = layLink("trap", ours), later = layLink("later", folder + "none");
  const std::string honest = layLink("honest", theirs);
  EXPECT_EQ(ResolveLinks(trap), trap);
  EXPECT_EQ(ResolveLinks(later), later);
  EXPECT_EQ(ResolveLinks(honest), std::filesystem::canonical(theirs).string());
  std::FILE* file = nullptr;
  EXPECT_EQ(OpenFile(trap, OpenMode::kReplace, &file), ELOOP);
  EXPECT_EQ(OpenFile(later, OpenMode::kAppend, &file), ELOOP);
  EXPECT_EQ(ReplaceFile(Put("new", "new"), ResolveLinks(trap)), 0);
  EXPECT_EQ(Text("ours"), "secret");
  EXPECT_EQ(Text("trap"), "new");
}

TEST_F(Files, NoPipeInAFolderKeepsAReaderWaiting) {
  const std::string pipe = folder + "a.tif";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  std::FILE* file = nullptr;
  EXPECT_EQ(OpenFile(pipe, OpenMode::kRead, &file), ESPIPE);
  EXPECT_EQ(CopyFile(pipe, folder + "b"), ESPIPE);
  // That of a shell, as in "program <(command)".
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  ASSERT_EQ(write(ends[1], "text", 4), 4);
  close(ends[1]);
  ASSERT_EQ(OpenFile("/dev/fd/" + std::to_string(ends[0]), OpenMode::kRead, &file), 0);
  char text[10] = "";
  EXPECT_EQ(std::fread(text, 1, sizeof text, file), 4u);
  EXPECT_STREQ(text, "text");
  std::fclose(file);
  close(ends[0]);
}

TEST_F(Files, PipesGetResultsOnlyOnceSomebodyReads) {
  const std::string pipe = folder + "a.tif", fresh = Put("new", "text");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  std::FILE* log = nullptr;
  EXPECT_EQ(OpenFile(pipe, OpenMode::kAppend, &log), ENXIO);
  EXPECT_EQ(CopyFile(fresh, pipe), ENXIO);
  EXPECT_EQ(WriteToDisk(pipe), ESPIPE);
  const u32 start = GetTicks();
  EXPECT_EQ(ReplaceFile(fresh, pipe), ENXIO);
  EXPECT_GE(GetTicksSince(start), 1000u) << "a reader may be about to come";
  EXPECT_EQ(Text("new"), "text");
  // Two programs that a script starts together, the second one late on a busy machine.
  Process reader;
  const std::string script = "sleep 0.2; cat '" + pipe + "'";
  ASSERT_EQ(StartProcess({"sh", "-c", script}, "", kCaptureOutput, &reader), 0);
  i32 error = ENXIO;
  for (i32 i = 0; i < 50 && error == ENXIO; ++i) error = ReplaceFile(fresh, pipe);
  EXPECT_EQ(error, 0);
  EXPECT_EQ(Output(reader), "text");
  i32 code = -1;
  EXPECT_EQ(WaitForProcess(reader, 100000, &code), 0);
}

// The system takes seconds for gigabytes: another thread waits for it.
TEST_F(Files, LargeOnesAreGoneAtOnceAndSoonFree) {
  const auto countOpen = [] {
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return std::distance(begin(files), end(files));
  };
  const auto before = countOpen();
  Put("large", "x");
  std::filesystem::resize_file(folder + "large", u64{1} << 30);
  std::filesystem::create_symlink(folder + "large", folder + "link");
  EXPECT_EQ(DropFile(folder + "link"), 0);
  EXPECT_TRUE(Exists("large"));
  EXPECT_EQ(DropFile(folder + "large"), 0);
  EXPECT_FALSE(Exists("large"));
  EXPECT_EQ(DropFile(folder + "large"), ENOENT);
  MappedFile file;
  ASSERT_EQ(MapNewFile(folder + "map", u64{1} << 30, &file), 0);
  UnmapFile(file);
  for (i32 i = 0; i < 10000 && countOpen() > before; ++i) usleep(10000);
  EXPECT_EQ(countOpen(), before);
}

TEST_F(Files, ListsInOneOrderEverywhere) {
  for (const char* name : {"b.txt", "C", "a", "B.TXT", "10", "9"}) Put(name, "12345");
  ASSERT_EQ(symlink("nowhere", (folder + "dangling").c_str()), 0);
  ASSERT_EQ(mkfifo((folder + "pipe").c_str(), 0600), 0);
  std::vector<FolderEntry> entries;
  ASSERT_EQ(ListFolder(folder, &entries), 0);
  std::string names;
  for (const FolderEntry& entry : entries) names += entry.name + " ";
  EXPECT_EQ(names, "10 9 a B.TXT b.txt C ");
  EXPECT_EQ(entries[0].status.size, 5u);
  EXPECT_EQ(ListFolder(folder + "none", &entries), ENOENT);
}

TEST_F(Files, TemporaryFolderIsOurOwn) {
  const TestVariable variable("TMPDIR", folder);
  const std::string name = folder + "tintora-" + std::to_string(geteuid());
  // Somebody else's link must not lead us away.
  std::filesystem::create_directory(folder + "trap");
  ASSERT_EQ(symlink("trap", name.c_str()), 0);
  for (int start = 0; start < 2;
       ++start) {  // of a program, which finds the folder of the one before
    const pid_t child = fork();
    if (child == 0) _exit(GetPrivateTempFolder().empty());
    int result = 1;
    waitpid(child, &result, 0);
    EXPECT_EQ(result, 0);
  }
  EXPECT_LE(std::distance(std::filesystem::directory_iterator(folder), {}), 3);
  const std::string other = GetPrivateTempFolder();
  EXPECT_NE(other, name);
  RemoveFile(name);
  EXPECT_EQ(GetPrivateTempFolder(), name);
  for (const std::string& path : {name, other}) {
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
  }
}

TEST_F(Files, ArgumentsReachTheChildAsTheyAre) {
  const std::string odd = "a \"b\" $(touch x); 'c'\n*";
  Process process;
  ASSERT_EQ(StartProcess({"printf", "%s|", odd, "", "d"}, folder, kCaptureOutput, &process), 0);
  EXPECT_EQ(Output(process), odd + "||d|");
  i32 code = -1;
  EXPECT_EQ(WaitForProcess(process, 100000, &code), 0);
  EXPECT_EQ(code, 0);
  EXPECT_EQ(StartProcess({"/no/such/program"}, "", 0, &process), ENOENT);
  ASSERT_EQ(StartProcess({"pwd"}, folder, kCaptureOutput, &process), 0);
  EXPECT_EQ(Output(process), std::filesystem::canonical(folder).string() + "\n");
  WaitForProcess(process, 100000, &code);
}

// It may read a stranger's document, while the host has connections and others' documents open.
TEST_F(Files, ChildInheritsNothing) {
  const std::string path = folder + "open";
  std::ofstream(path) << "text";
  const int leak = open(path.c_str(), O_RDONLY);  // not close-on-exec, as a host may have them
  const std::string number = std::to_string(leak);
  for (const u32 flags : {u32{kCaptureOutput}, u32{kCaptureOutput | kKeepSession}}) {
    Process process;
    ASSERT_EQ(StartProcess({"ls", "/proc/self/fd/" + number}, "", flags, &process), 0);
    i32 code = 0;
    ASSERT_EQ(WaitForProcess(process, 100000, &code), 0);
    CloseOutput(&process);
    EXPECT_NE(code, 0);
  }
  // A file that the host hands over by its number can still be named.
  Process process;
  ASSERT_EQ(
      StartProcess({"cat", GetPathForChild("/dev/fd/" + number)}, "", kCaptureOutput, &process), 0);
  EXPECT_EQ(Output(process), "text");
  i32 code = -1;
  WaitForProcess(process, 100000, &code);
  close(leak);
}

TEST(Processes, EndWithAllTheyStarted) {
  for (const u32 flags : {u32{kCaptureOutput}, u32{kCaptureOutput | kShareSession}}) {
    Process process;
    ASSERT_EQ(StartProcess({"sh", "-c", "sleep 60 & echo $!; wait"}, "", flags, &process), 0);
    i32 code = -1;
    EXPECT_EQ(WaitForProcess(process, 50, &code), ETIMEDOUT);
    EXPECT_EQ(getsid(process.id) == getsid(0), (flags & kShareSession) != 0);
    char text[32] = "";
    size_t count = 0;
    ASSERT_EQ(ReadOutput(process, text, sizeof text - 1, 100000, &count), 0);
    EndProcess(process);
    EXPECT_EQ(WaitForProcess(process, 100000, &code), 0);
    EXPECT_EQ(code, 128 + SIGKILL);
    // The pipe ends only when the sleeper, which holds it too, is gone.
    EXPECT_EQ(ReadOutput(process, text, sizeof text, 100000, &count), 0);
    EXPECT_EQ(count, 0u);
    CloseOutput(&process);
  }
}

TEST(Processes, EndWellInHostsThatIgnoreTheirChildren) {
  const auto before = signal(SIGCHLD, SIG_IGN);
  Process process;
  ASSERT_EQ(StartProcess({"true"}, "", 0, &process), 0);
  i32 code = -1;
  EXPECT_EQ(WaitForProcess(process, 100000, &code), 0);
  EXPECT_EQ(code, 0);
  signal(SIGCHLD, before);
}

TEST(Processes, LeaveNoDeadOnesBehind) {
  Process process;
  ASSERT_EQ(StartProcess({"true"}, "", kNoOutput, &process), 0);
  LetGo(process);
  const u32 start = GetTicks();
  while (kill(process.id, 0) == 0 && GetTicksSince(start) < 100000) SleepTicks(1);
  EXPECT_EQ(kill(process.id, 0), -1);
}

TEST(Identity, BuildsAreToldByTheirLinker) {
  Dl_info file{};
  ASSERT_NE(dladdr(reinterpret_cast<void*>(&GetBuildID), &file), 0);
  Process process;
  ASSERT_EQ(StartProcess({"readelf", "-n", file.dli_fname}, "", kCaptureOutput, &process), 0);
  const std::string notes = Output(process);
  LetGo(process);
  EXPECT_GE(GetBuildID().size(), 16u);
  EXPECT_NE(notes.find("Build ID: " + GetBuildID() + "\n"), std::string::npos) << notes;
}

}  // namespace
