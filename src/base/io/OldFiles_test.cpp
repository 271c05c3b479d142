/*
 * Puts files with made-up ages into a test folder, runs the cleaning functions and compares the
 * names that remain. PutOld sets the age and List gives the names. One test is about size and last
 * use; the other is about age and names, with near misses that have to stay.
 */
#include "base/io/OldFiles.h"

#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <set>
#include <sys/stat.h>

#include "base/core/Error_test.h"
#include "base/platform/Platform.h"
#include "base/platform/Platform_test.h"

namespace {

namespace fs = std::filesystem;

class OldFiles : public TestFolder {
 protected:
  OldFiles() {
    // Points the cleaning at a folder inside the test's own, away from the machine's real
    // temporary files.
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kTemporaryFolder, (folder + "temp/").c_str());
  }
  ~OldFiles() override { BVFileSpec::SetSpecialFolderPath(BVFileSpec::kTemporaryFolder, ""); }

  // A file that was written, and read, so many days ago.
  void PutOld(const std::string& name, int days, size_t size = 1) const {
    const std::string path = folder + name;
    fs::create_directories(fs::path(path).parent_path());
    std::ofstream(path) << std::string(size, 'x');
    const time_t then = time(nullptr) - days * 86400;
    // Both times are set back, for reading and for writing, because the later one counts as the
    // last use.
    const timespec times[2] = {{then, 0}, {then, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
  }
  // Names come from subfolders too, without their paths, in sorted order, and equal ones appear
  // once.
  std::string List(const char* below) const {
    std::set<std::string> names;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder + below)) {
      if (entry.is_regular_file()) names.insert(entry.path().filename());
    }
    std::string text;
    for (const std::string& name : names) text += name + ";";
    return text;
  }
};

TEST_F(OldFiles, FolderKeepsWhatWasUsedLast) {
  // a0 is ten days old and a5 five. The even ones lie one folder deeper, so both levels must be
  // counted together.
  for (int i = 0; i < 6; ++i) {
    PutOld((i % 2 ? "links/a" : "links/Method/a") + std::to_string(i), 10 - i, 100);
  }
  const BVFileSpec links((folder + "links/").c_str());
  // Six files of 100 bytes reach the limit exactly, and that is still allowed.
  LimitFolder(links, 600);
  EXPECT_EQ(List("links"), "a0;a1;a2;a3;a4;a5;");
  MarkFileUsed(BVFileSpec((folder + "links/a1").c_str()));
  // After the mark the order is a1, a5, a4, a3 and so on. Three files take 300 bytes; a3 would
  // make it 400, so it goes with the older a2 and a0.
  LimitFolder(links, 399);
  EXPECT_EQ(List("links"), "a1;a4;a5;");
}

TEST_F(OldFiles, ProgramsThatWereEndedByForceLeaveNothingForEver) {
  for (const int days : {0, 3}) {
    const std::string age = std::to_string(days);
    // The first and the last of these should go when they are three days old; "mine" lacks the
    // prefix and stays at both ages.
    for (const std::string name : {"temp/_BVTMPF_x", "temp/mine", "data/.Presets_part47_a.txt"}) {
      PutOld(name + age, days);
    }
    PutOld("data/Presets.txt", days);
    // Resembles a draft but has no dot in front, and the next one lacks the later part of the
    // name. Both have to stay.
    PutOld("data/Book_part47_" + age, days);
    PutOld("data/.Book_part" + age, days);
  }
  // The folders that programs were given, with all that is in them.
  const TestVariable temporary("TMPDIR", folder + "own");
  const std::string own = "own/" + fs::path(platform::GetPrivateTempFolder()).filename().string();
  for (const std::string place : {"temp", own.c_str()}) {
    // The file inside is three days old, but its folder was made just now, and the folder's age
    // decides: "run" stays.
    PutOld(place + "/_BVTMPF_run/file", 3);
    PutOld(place + "/_BVTMPF_old/file", 3);
    // Done after the file is put, because making a file in a folder renews the folder's time.
    fs::last_write_time(folder + place + "/_BVTMPF_old",
                        fs::file_time_type::clock::now() - std::chrono::hours(72));
  }
  DeleteForgottenFiles(BVFileSpec((folder + "data/").c_str()));
  for (const std::string place : {"temp", own.c_str()}) {
    EXPECT_TRUE(Exists(place + "/_BVTMPF_run/file"));
    EXPECT_FALSE(Exists(place + "/_BVTMPF_old"));
    // Otherwise the "file" in it would turn up in the list of names below.
    fs::remove_all(folder + place + "/_BVTMPF_run");
  }
  EXPECT_EQ(List("temp"), "_BVTMPF_x0;mine0;mine3;");
  EXPECT_EQ(
      List("data"),
      ".Book_part0;.Book_part3;.Presets_part47_a.txt0;Book_part47_0;Book_part47_3;Presets.txt;");
}

}  // namespace
