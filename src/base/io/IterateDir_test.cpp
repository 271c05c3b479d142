/*
 * Runs the folder walk on a small real tree and the sorting on lists made in memory. Walks builds
 * the tree, and Recorder turns a walk into one line of names, so that order, depth and the place
 * of a stop show in a single comparison. The walk cases cover depth, stopping, a missing folder
 * and links that form a circle.
 */
#include "base/io/IterateDir.h"

#include <string>
#include <unistd.h>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"

namespace {

class Walks : public TestFolder {
 protected:
  // b.txt is made before a.txt, so an order by creation would not pass for the alphabetical one.
  Walks() {
    Put("b.txt", "12");
    Put("a.txt", "");
    std::filesystem::create_directory(folder + "s");
    Put("s/c.txt", "");
  }
  BVFileSpec Spec(const std::string& name) const { return BVFileSpec((folder + name).c_str()); }
};

// Writes down what it sees, and may stop at a name.
class Recorder : public BVIterateDir {
 public:
  explicit Recorder(const char* last = "") : last_(last) {}
  // The name is written down before the stop, so the entry that ends a walk is the last one in
  // `seen`. Folders are marked by a slash.
  void OnEntry(const BVFileInfo& entry) override {
    seen += std::string(entry.GetName().CStr()) + (entry.IsFile() ? " " : "/ ");
    if (entry.GetName() == last_) Stop();
  }
  std::string seen;

 private:
  const char* last_;
};

TEST_F(Walks, GoAsDeepAsAsked) {
  for (const auto& [depth, seen] :
       {std::pair{0, ""}, {1, "a.txt b.txt s/ "}, {2, "a.txt b.txt s/ c.txt "}}) {
    Recorder walk;
    walk.Iterate(Spec(""), depth, true);
    EXPECT_EQ(walk.seen, seen);
  }
  BVIterateDirGetFiles files;
  // Without the slash at its end, the folder must still give paths with exactly one between the
  // parts.
  files.Iterate(BVFileSpec(folder.substr(0, folder.size() - 1).c_str()), 2);
  ASSERT_EQ(files.GetFileCount(), 3);
  EXPECT_EQ(files.GetFolderCount(), 1);
  // The files come as a.txt, b.txt and s/c.txt, so index 2 is the one in the subfolder and index 1
  // the one with two bytes.
  EXPECT_EQ(files.GetFile(2).GetPath().CStr(), folder + "s/c.txt");
  EXPECT_EQ(files.GetFile(1).GetSize(), 2u);
  EXPECT_TRUE(files.GetFile(1).GetModificationDate().IsValid());
  EXPECT_ERROR(BVError::IndexError, files.GetFile(3));
}

TEST_F(Walks, StopAndFail) {
  Recorder walk("b.txt");
  walk.Iterate(Spec(""), 2);
  EXPECT_EQ(walk.seen, "a.txt b.txt ");
  // A stop is not an error. A missing folder is one, but it raises only when asked to.
  EXPECT_EQ(walk.GetError(), 0u);
  walk.Iterate(Spec("none"), 1);
  EXPECT_EQ(walk.GetError(), u32{ENOENT});
  EXPECT_ERROR(BVError::NotFound, walk.Iterate(Spec("none"), 1, true));
}

TEST_F(Walks, EndWhereLinksGoRound) {
  // Seen from s, ".." is the start folder, which Iterate has noted already. The second link leads
  // to s, which has been walked by the time "twin" comes up. Both are reported and not entered,
  // and a depth of 1000 shows that it is not the depth that ends the walk.
  ASSERT_EQ(symlink("..", (folder + "s/up").c_str()), 0);
  ASSERT_EQ(symlink("s", (folder + "twin").c_str()), 0);
  Recorder walk;
  walk.Iterate(Spec(""), 1000, true);
  EXPECT_EQ(walk.seen, "a.txt b.txt s/ c.txt up/ twin/ ");
}

TEST(FileLists, SortAsPeopleCount) {
  // With case kept, B (66) comes before a (97), so B10 is ahead of a and b2. By path, the folders
  // 1, 2 and 10 decide in natural order; by name alone, 2/a comes before 1/b.
  struct {
    bool ignoreCase, nameOnly, natural;
    const char *files, *sorted;
  } const cases[] = {{false, true, true, "img2 img10 img img1", "img img1 img2 img10 "},
                     {false, true, false, "img2 img10 img1", "img1 img10 img2 "},
                     {true, true, true, "B2 a10 A9 b1", "A9 a10 b1 B2 "},
                     {false, true, true, "b2 B10 a", "B10 a b2 "},
                     {false, false, true, "2/a 10/a 1/b", "1/b 2/a 10/a "},
                     {false, true, false, "2/a 1/c 1/b", "2/a 1/b 1/c "}};
  for (const auto& c : cases) {
    BVArray<BVFileInfo> files;
    for (const BVString& name : BVString(c.files).Split()) files.Add(BVFileInfo(name));
    BVSortFileInfoClass(&files, c.ignoreCase, c.nameOnly, c.natural, false).Sort();
    std::string sorted;
    for (const BVFileInfo& file : files) sorted += std::string(file.GetPath().CStr()) + " ";
    EXPECT_EQ(sorted, c.sorted);
  }
  BVArray<BVFileInfo> files;
  for (const i32 day : {3, 1, 2}) {
    // Each file is named after its day, so the names show whether the dates decided.
    files.Add(BVFileInfo(BVString().FromInt(day)));
    files.Last().SetModificationDate(BVDate(2018, 1, day));
  }
  BVSortFileInfoClass(&files, false, false, false, true).Sort();
  EXPECT_STREQ(files[0].GetPath().CStr(), "1");
  EXPECT_STREQ(files[2].GetPath().CStr(), "3");
}

}  // namespace
