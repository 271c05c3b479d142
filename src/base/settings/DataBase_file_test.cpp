/*
 * Saves and loads stores in a folder of their own and looks at the bytes and the files that
 * result. Covered are the line ends, a write that fails half way, and saving through a symbolic
 * link.
 */
#include <csignal>
#include <filesystem>
#include <sys/resource.h>

#include "base/core/Error_test.h"
#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "base/settings/DataBase.h"

namespace {

class DataBaseFiles : public TestFolder {
 protected:
  BVFileSpec Spec(const std::string& name) const { return BVFileSpec((folder + name).c_str()); }
  i64 CountFiles() const { return std::distance(std::filesystem::directory_iterator(folder), {}); }
};

TEST_F(DataBaseFiles, KeepTheirLineEnds) {
  BVDataBase store;
  EXPECT_ERROR(BVError::FileNotOpen, store.Load(Spec("missing")));
  store.SetString("k", "1");
  EXPECT_ERROR(BVError::FileNotOpen, store.Load(Spec("missing")));
  EXPECT_TRUE(store.HasKey("k"));
  store.Save(Spec("a"));
  EXPECT_EQ(Text("a"), "k = 1\r\n");
  // Lines end in LF while the quoted value holds a CR LF; both have to survive loading and saving.
  Put("a", "k = 1\nl = \"x\r\ny\"\n");
  store.Load(Spec("a"));
  EXPECT_EQ(store.GetString("l"), "x\r\ny");
  store.Save(Spec("a"));
  EXPECT_EQ(Text("a"), "k = 1\nl = \"x\r\ny\"\n");
}

TEST_F(DataBaseFiles, AFailedSaveLeavesTheOldFile) {
  Put("a", "k = 1\n");
  BVDataBase store;
  store.SetString("k", BVString(std::string(100000, 'x').c_str()));
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
  // Just the soft limit goes down, so the process may raise it again. The store's text is a
  // hundred times longer.
  const rlimit small = {1000, before.rlim_max};
  // A write past the limit sends SIGXFSZ, which ends the process by default. Ignored, it lets the
  // write fail with an error.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_ERROR(BVError::FileWriteFailed, store.Save(Spec("a")));
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(Text("a"), "k = 1\n");
  // No unfinished new file may be left beside the old one.
  EXPECT_EQ(CountFiles(), 1);
}

TEST_F(DataBaseFiles, SavingKeepsLinksAndRights) {
  namespace fs = std::filesystem;
  fs::create_directory(folder + "real");
  Put("real/a", "k = 1\n");
  const fs::perms mine = fs::perms::owner_read | fs::perms::owner_write;
  fs::permissions(folder + "real/a", mine);
  fs::create_symlink("real/a", folder + "link");
  BVDataBase store;
  store.SetString("k", "2");
  store.Save(Spec("link"));
  // The target is rewritten with its rights kept, and the link is not replaced by a file.
  EXPECT_TRUE(fs::is_symlink(folder + "link"));
  EXPECT_EQ(Text("real/a"), "k = 2\r\n");
  EXPECT_EQ(fs::status(folder + "real/a").permissions(), mine);
}

}  // namespace
