/*
 * Runs BVFile and its relatives against real files, pipes and devices, and looks at the result
 * from outside through Text, Exists or stat. Written bytes may wait in a buffer, so a test closes
 * or completes a file before it reads the contents back. Limits, umask and settings belong to the
 * whole process, and the tests that change them put them back.
 */
#include "base/io/File.h"

#include <algorithm>
#include <fcntl.h>
#include <string>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/core/Error_test.h"
#include "base/io/NewFile.h"
#include "base/platform/Platform_test.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"

namespace {

class BVFiles : public TestFolder {
 protected:
  BVFileSpec Spec(const std::string& name) const { return BVFileSpec((folder + name).c_str()); }
};

// Cuts the text to what Read delivered, so that a short read shows as a shorter string and not as
// question marks.
std::string ReadText(BVFile& file, u64 count) {
  std::string text(count, '?');
  text.resize(file.Read(text.data(), count));
  return text;
}

TEST_F(BVFiles, ModesKeepOrReplace) {
  Put("a", "0123456789");
  BVFile update(Spec("a"), BVFile::kReadWrite);
  update.Seek(0, BVStream::kFromEnd);
  update.WriteString("AB");
  // Offsets from the end count backwards: 3 of 12 bytes leads to place 9, the digit "9". Reading
  // it moves on to 10, where "x" replaces "A" and only "B" is left to read.
  update.Seek(3, BVStream::kFromEnd);
  EXPECT_EQ(ReadText(update, 1), "9");
  update.WriteString("x");  // right after reading
  EXPECT_EQ(ReadText(update, 5), "B");
  EXPECT_EQ(update.GetLength(), 12u);
  update.Close();
  EXPECT_EQ(Text("a"), "0123456789xB");

  BVFile missing(Spec("new"), BVFile::kReadWrite);
  EXPECT_EQ(missing.GetLength(), 0u);
  EXPECT_TRUE(Exists("new"));

  // kWrite empties the old file, whereas kReadWrite kept it.
  BVFile replaced(Spec("a"), BVFile::kWrite);
  replaced.WriteString("z");
  EXPECT_EQ(replaced.GetLength(), 1u) << "what is not written yet counts";
  replaced.Close();
  EXPECT_EQ(Text("a"), "z");
  EXPECT_EQ(replaced.GetMode(), u32{BVFile::kClosed});
}

void Deliver(const BVFileSpec& target, const char* text) {
  BVNewFile file(target);
  file.WriteString(text);
  file.Complete();
}

TEST_F(BVFiles, NewFilesGoIntoPipesAndDevices) {
  ASSERT_EQ(mkfifo((folder + "pipe").c_str(), 0600), 0);
  // The reader must be there first. Without O_NONBLOCK its open would wait forever, as the writer
  // comes later in the same thread.
  const int reader = open((folder + "pipe").c_str(), O_RDONLY | O_NONBLOCK);
  Deliver(Spec("pipe"), "through");
  char text[20] = "";
  EXPECT_EQ(read(reader, text, sizeof text), 7);
  EXPECT_STREQ(text, "through");
  close(reader);
  ASSERT_EQ(symlink("/dev/null", (folder + "nowhere").c_str()), 0);
  Deliver(Spec("nowhere"), "lost");
  struct stat status;
  ASSERT_EQ(stat("/dev/null", &status), 0);
  // Replacing the target by a rename would leave an ordinary file here.
  EXPECT_TRUE(S_ISCHR(status.st_mode));
}

TEST_F(BVFiles, NewFilesKeepTheOwnerOfOldOnes) {
  if (geteuid() != 0) GTEST_SKIP() << "only root writes the files of others so";
  const std::string path = Put("theirs", "old");
  ASSERT_EQ(chown(path.c_str(), 1234, 4321), 0);
  ASSERT_EQ(chmod(path.c_str(), 0640), 0);
  Deliver(Spec("theirs"), "new");
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  // A file newly made by root would belong to root, so owner, group and mode must have been
  // carried over.
  EXPECT_EQ(status.st_uid, 1234u);
  EXPECT_EQ(status.st_gid, 4321u);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
  EXPECT_EQ(Text("theirs"), "new");
}

// Who may write them can have a server run programs.
TEST_F(BVFiles, SettingsAreNotForEverybodyToWrite) {
  // With no umask, the mode bits seen below are those that the code itself asks for.
  const mode_t before = umask(0);
  BVSystem::CreateDirectories(Spec("data/below"));
  BVNewFile file(Spec("data/below/settings"));
  file.WriteString("x");
  file.Complete(true);
  umask(before);
  for (const char* name : {"data", "data/below", "data/below/settings"}) {
    struct stat status;
    ASSERT_EQ(stat((folder + name).c_str(), &status), 0);
    // 0022 are the write bits of group and others: 0775 leaves 0020 and passes, 0777 leaves 0022
    // and fails.
    EXPECT_EQ(status.st_mode & 0022, 0020u) << name;
  }
}

TEST_F(BVFiles, NewFilesMayHaveTheLongestNamesAndDanglingLinks) {
  std::string name;
  // 84 characters of 3 bytes and "abc" make 255 bytes, the limit on common Linux file systems, so
  // a helper file cannot get its name by adding to this one.
  for (i32 i = 0; i < 84; ++i) name += "\xE8\x89\xB2";
  Deliver(Spec(name + "abc"), "long");
  EXPECT_EQ(Text(name + "abc"), "long");
  // The target is relative to the folder of the link. While "away" is missing the write fails;
  // once it exists, the write creates the file behind the link.
  ASSERT_EQ(symlink("away/later", (folder + "link").c_str()), 0);
  try {
    Deliver(Spec("link"), "x");
    ADD_FAILURE() << "its folder is not there";
  } catch (const BVError& error) {
    EXPECT_NE(std::string(error.GetText()).find("away/later ("), std::string::npos)
        << "the file that the user knows: " << error.GetText();
  }
  ASSERT_EQ(mkdir((folder + "away").c_str(), 0700), 0);
  Deliver(Spec("link"), "there");
  EXPECT_EQ(Text("away/later"), "there");
}

// A file that cannot be opened just now is not one that may be made anew.
TEST_F(BVFiles, NoUpdateEmptiesAFile) {
  Put("a", "contents");
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  // dup takes the lowest free number. With 0 to 4 in use it gives 5, and a limit of 5 allows only
  // numbers below that, so the next open must fail.
  const int next = dup(0);
  close(next);
  const rlimit none = {static_cast<rlim_t>(next), before.rlim_max};
  BVFile file(Spec("a"));
  file.Open(BVFile::kReadWrite);
  file.Close();
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_ERROR(BVError::FileNotOpen, file.Open(BVFile::kReadWrite));
  // Only the soft limit was lowered, so it can be raised again, which must happen before Text
  // opens the file.
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(Text("a"), "contents");
}

TEST_F(BVFiles, ReadsTheRestOrAPart) {
  Put("a", std::string("0123456789\0abcdefghijklmn", 25));
  BVFile file(Spec("a"), BVFile::kRead);  // opens by itself
  // The zero byte must not end the reading: it and 14 letters remain from here, 15 bytes in all.
  file.Seek(10, BVStream::kFromStart);
  EXPECT_EQ(file.ReadBytes().GetCount(), 15);
  file.Seek(4, BVStream::kFromEnd);
  EXPECT_STREQ(file.ReadString().CStr(), "klmn");
  file.Seek(-3, BVStream::kFromHere);
  EXPECT_STREQ(file.ReadString(2).CStr(), "lm");
  // A place beyond the end may be sought and reads as empty; one before the start is an error.
  file.Seek(100, BVStream::kFromStart);
  EXPECT_TRUE(file.ReadString().IsEmpty());
  EXPECT_ERROR(BVError::FileSeekFailed, file.Seek(-1, BVStream::kFromStart));
  EXPECT_ERROR(BVError::ArgErr, file.Seek(0, 3));
  EXPECT_ERROR(BVError::ArgErr, file.Read(nullptr, 1));
}

TEST_F(BVFiles, ReadsAnywhereAndWhatIsAdded) {
  std::string text;
  for (int i = 0; text.size() < 100000; ++i) text += std::to_string(i) + " ";
  Put("a", text);
  BVFile file(Spec("a"), BVFile::kRead);
  u64 place = 1;
  for (int i = 0; i < 2000; ++i) {
    // A fixed generator gives the same places on each run. The first is 48271, from where 271
    // bytes are read. Some starts lie beyond the end, and places that 7 divides allow reads of
    // nearly 40000 bytes.
    place = place * 48271 % 2147483647;
    const u64 start = place % 101000, count = place % 7 ? place % 300 : place % 40000;
    file.Seek(static_cast<i64>(start), BVStream::kFromStart);
    EXPECT_EQ(ReadText(file, count), start < text.size() ? text.substr(start, count) : "");
    // Reading stops at the end, but a place already beyond it stays as it is.
    EXPECT_EQ(file.Tell(), std::max(start, std::min<u64>(start + count, text.size())));
  }
  file.Seek(0, BVStream::kFromEnd);
  EXPECT_EQ(ReadText(file, 5), "");
  // The reader has already met the end; it must look again and find what another object adds.
  BVFile more(Spec("a"), BVFile::kReadWrite);
  more.Seek(0, BVStream::kFromEnd);
  more.WriteString("added");
  more.Close();
  EXPECT_EQ(ReadText(file, 9), "added");
}

TEST_F(BVFiles, SaysWhyItDoesNotOpen) {
  BVFile file(Spec("none"));
  try {
    file.Open(BVFile::kRead);
    ADD_FAILURE();
  } catch (const BVError& error) {
    EXPECT_EQ(error.GetCode(), BVError::FileNotOpen);
    EXPECT_EQ(error.GetMessage(),
              "FileNotOpen (for reading, errno=2): " + folder + "none (No such file or directory)");
  }
  // With false, a failure does not throw and the mode is kept; the read below then raises the
  // error.
  file.Open(BVFile::kRead, false);
  EXPECT_FALSE(file.IsOpen());
  EXPECT_EQ(file.GetMode(), u32{BVFile::kRead});
  char byte;
  EXPECT_ERROR(BVError::FileNotOpen, file.Read(&byte, 1));
  EXPECT_ERROR(BVError::FileNotOpen, BVFile(Spec(""), BVFile::kRead).GetLength()) << "a folder";
  EXPECT_ERROR(BVError::FileInvalidDesc, BVFile().Open(BVFile::kRead));
  EXPECT_ERROR(BVError::FileNotOpen, BVFile(Spec("none")).Tell());
}

// A full disk shows when the last bytes leave the program.
TEST_F(BVFiles, LostBytesAreReported) {
  BVFile full(BVFileSpec("/dev/full"), BVFile::kWrite);
  // One byte only waits in the buffer, so nothing fails until Close, which reports the loss and
  // still closes.
  full.WriteString("x");
  EXPECT_ERROR(BVError::FileWriteFailed, full.Close());
  EXPECT_FALSE(full.IsOpen());

  BVFile large(BVFileSpec("/dev/full"), BVFile::kWrite);
  const std::string text(1 << 20, 'x');
  EXPECT_ERROR(BVError::FileWriteFailed, large.Write(text.data(), text.size()));
  EXPECT_ERROR(BVError::FileWriteFailed, large.Close()) << "the second word counts as well";

  BVFile writeOnly(Spec("a"), BVFile::kWrite);
  char byte;
  Put("b", "kept");
  // kWrite empties a file only when it is opened, which neither the constructor nor this refused
  // read does. After WriteString has opened the other file, reading fails with a different code.
  EXPECT_ERROR(BVError::FileNotOpen, BVFile(Spec("b"), BVFile::kWrite).Read(&byte, 1));
  EXPECT_EQ(Text("b"), "kept");
  writeOnly.WriteString("x");
  EXPECT_ERROR(BVError::FileReadFailed, writeOnly.Read(&byte, 1));
}

TEST_F(BVFiles, HandlesBigFiles) {
  BVFile file(Spec("big"), BVFile::kReadWrite);
  // This place needs more than 32 bits. The gap before the text is a hole that takes hardly any
  // space where the file system supports sparse files.
  file.Seek(5000000000, BVStream::kFromStart);
  file.WriteString("end");
  EXPECT_EQ(file.GetLength(), 5000000003u);
  EXPECT_EQ(file.Tell(), 5000000003u);
  file.Seek(0, BVStream::kFromStart);
  EXPECT_ERROR(BVError::OutOfRange, file.ReadString());
}

TEST_F(BVFiles, LogsAppendAndClose) {
  Put("log", "old\n");
  BVFlushFileStream log(Spec("log"), BVFlushFileStream::kCloseAfterLine);
  // There is no line end yet, so the stream stays open; the next write brings one and closes it.
  log.Write("abc", 3);
  EXPECT_TRUE(log.IsOpen());
  log.Write("def\n", 4);
  EXPECT_FALSE(log.IsOpen());
  EXPECT_EQ(Text("log"), "old\nabcdef\n");
  // Writing at a remembered place, 11, would leave a gap of zeros; the text must go to the present
  // end.
  Put("log", "");  // shortened by another process
  log.Write("x\n", 2);
  EXPECT_EQ(Text("log"), "x\n");

  BVError::SetLastError(BVError());
  BVFlushFileStream lost(Spec("no/folder/log"), BVFlushFileStream::kCloseAfterWrite);
  EXPECT_EQ(lost.Write("x", 1), 1u);
  EXPECT_EQ(BVError::GetLastError().GetCode(), BVError::NoErr) << "the log hides no other error";
}

TEST_F(BVFiles, TemporaryFilesEndAtTheirLimitAndGo) {
  std::string text;
  for (int i = 0; i < 1000; ++i) text += static_cast<char>('a' + i % 26);
  Put("t", text);
  {
    BVTempFile file(Spec("t"), BVFile::kRead, 100);
    EXPECT_EQ(ReadText(file, 60), text.substr(0, 60));
    // Only 40 bytes are left before the limit of 100, and reaching it closes the file.
    EXPECT_EQ(ReadText(file, 60), text.substr(60, 40));
    EXPECT_FALSE(file.IsOpen());
    EXPECT_EQ(ReadText(file, 60), "");
    EXPECT_EQ(file.Tell(), 100u) << "closing does not lose the place";
    EXPECT_EQ(ReadText(file, 60), "");
    // One step back from 100 makes byte 99 readable, and the read opens the file again.
    file.Seek(-1, BVStream::kFromHere);
    EXPECT_EQ(ReadText(file, 60), text.substr(99, 1));
    file.Seek(50, BVStream::kFromStart);
    EXPECT_EQ(ReadText(file, 100), text.substr(50, 50));
    // The end is the limit, not the 1000 bytes on disk.
    file.Seek(0, BVStream::kFromEnd);
    EXPECT_EQ(file.Tell(), 100u);
    EXPECT_EQ(ReadText(file, 1), "");
    file.Seek(0, BVStream::kFromStart);
    EXPECT_FALSE(file.IsOpen());
    EXPECT_EQ(ReadText(file, 3), "abc");
  }
  EXPECT_FALSE(Exists("t"));

  BVGlobalSettings::SetString("KeepTempFiles", "true");
  Put("t", text);
  Put("u", text);
  { const BVTempFile file(Spec("t")); }
  // The temporary file has left "t" in place because of the setting. The missing file between two
  // others must not stop the remover.
  BVFileRemover remover;
  remover.Add(Spec("t"));
  remover.Add(Spec("none"));
  remover.Add(Spec("u"));
  EXPECT_TRUE(Exists("t"));
  BVGlobalSettings::Reset();
  remover.DeleteFiles();
  EXPECT_FALSE(Exists("t") || Exists("u"));
  EXPECT_EQ(remover.GetFiles().GetCount(), 0);
}

}  // namespace
