/*
 * Checks how BVFileSpec splits, changes and classifies paths, first on the text alone and then on
 * disk. The FileSpecFolders tests create real folders and files, so two environment variables
 * point the code into the test folder. A file's kind is found in two ways that are tested apart:
 * GetFileKind goes by the extension, DetectFileKind and SniffFileKind by the content.
 */
#include "base/io/FileSpec.h"

#include <csignal>
#include <cstdio>
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <sched.h>
#include <set>
#include <string>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "base/platform/System.h"

namespace {

// A code of 0 becomes an empty string, so that the tables can write "" for none.
std::string Signature(u32 code) {
  return code ? BVString().FromSignature(code).CStr() : "";
}

// An extension without a known kind stays part of the base name, although GetExtension reports it:
// "a/b.xyz" has the base "b.xyz" and the extension "xyz". A dot that begins the name starts no
// extension, so ".pdf" is all base name and has kind 0.
TEST(FileSpec, TakesPathsApart) {
  struct {
    const char *path, *normal, *folder, *name, *base, *extension, *type, *creator;
    u32 kind;
  } const cases[] = {
      {"C:\\Data\\\\x.ICC", "C:/Data/x.ICC", "C:/Data/", "x.ICC", "x", "ICC", "prof", "sync", 2},
      {"//server//share/a.txt", "//server/share/a.txt", "//server/share/", "a.txt", "a", "txt",
       "TEXT", "ttxt", 1},
      {"in/..\\x.pdf", "in/..\\x.pdf", "in/", "..\\x.pdf", "..\\x", "pdf", "PDF ", "****", 13},
      {"a/b.xyz", "a/b.xyz", "a/", "b.xyz", "b.xyz", "xyz", "****", "", 0},
      {"report.final", "report.final", "", "report.final", "report.final", "final", "****", "", 0},
      {"a.b/", "a.b/", "a.b/", "", "", "", "", "", 0},
      {"x/.pdf", "x/.pdf", "x/", ".pdf", ".pdf", "", "", "", 0},
      {"x/a.b.tiff", "x/a.b.tiff", "x/", "a.b.tiff", "a.b", "tiff", "TIFF", "8BIM", 8},
      {"b.mxf", "b.mxf", "", "b.mxf", "b", "mxf", "CxF ", "****", 29},
      {"b.pwxf", "b.pwxf", "", "b.pwxf", "b", "pwxf", "CxF ", "****", 29},
      {"", "", "", "", "", "", "", "", 0}};
  for (const auto& c : cases) {
    const BVFileSpec spec(c.path);
    EXPECT_STREQ(spec.GetPath().CStr(), c.normal);
    EXPECT_STREQ(spec.GetFolder().CStr(), c.folder) << c.path;
    EXPECT_STREQ(spec.GetName().CStr(), c.name) << c.path;
    EXPECT_EQ(spec.HasName(), *c.name != 0) << c.path;
    EXPECT_STREQ(spec.GetBaseName().CStr(), c.base) << c.path;
    EXPECT_STREQ(spec.GetExtension().CStr(), c.extension) << c.path;
    EXPECT_EQ(Signature(spec.GetType()), c.type) << c.path;
    EXPECT_EQ(Signature(spec.GetCreator()), c.creator) << c.path;
    EXPECT_EQ(spec.GetFileKind(), c.kind) << c.path;
  }
}

TEST(FileSpec, ChangesOnePartAndKeepsTheOthers) {
  // Applies one change to a fresh spec and returns the whole path, so that a setter that harms
  // another part shows.
  const auto changed = [](const char* path, auto change) {
    BVFileSpec spec(path);
    change(spec);
    return std::string(spec.GetPath().CStr());
  };
  using Spec = BVFileSpec;
  EXPECT_EQ(changed("a/old", [](Spec& s) { s.SetBaseName("new"); }), "a/new");
  EXPECT_EQ(changed("a/old.txt", [](Spec& s) { s.SetBaseName("new"); }), "a/new.txt");
  EXPECT_EQ(changed("a/old.txt", [](Spec& s) { s.SetName("b"); }), "a/b");
  EXPECT_EQ(changed("a/old.txt", [](Spec& s) { s.SetFolder("/c"); }), "/c/old.txt");
  EXPECT_EQ(changed("a/old.txt", [](Spec& s) { s.SetFolder(""); }), "old.txt");
  EXPECT_EQ(changed("a/old.txt", [](Spec& s) { s.SetExtension("pdf"); }), "a/old.pdf");
  EXPECT_EQ(changed("a/old.txt", [](Spec& s) { s.SetExtension(""); }), "a/old");
  EXPECT_EQ(changed("x", [](Spec& s) { s.SetPath("a/", "b"); }), "a/b");
  // An absolute second part makes the folder drop out.
  EXPECT_EQ(changed("x", [](Spec& s) { s.SetPath("a", "/b"); }), "/b");
  EXPECT_EQ(changed("x", [](Spec& s) { s.SetPath("/", "b"); }), "/b") << "not a computer's name";

  BVFileSpec spec("a/b.txt");
  spec.SetFileKind(BVFileSpec::kJPEG);
  EXPECT_STREQ(spec.GetPath().CStr(), "a/b.jpg");
  EXPECT_EQ(Signature(spec.GetType()) + Signature(spec.GetCreator()), "JPEG8BIM");
  spec.SetPath("a/report.final");
  spec.SetFileKind(BVFileSpec::kBinary);  // has no extension of its own
  // The type follows the kind that was set and not the extension, which stays "final".
  EXPECT_EQ(Signature(spec.GetType()), "BINA");
  EXPECT_STREQ(spec.GetPath().CStr(), "a/report.final");
}

TEST(FileSpec, MakesNamesThatStayInTheirFolder) {
  // Blanks at both ends go, and separators become "_": "../x" turns into ".._x", which is one name
  // and no way up. Names of dots alone lose them too, so ".." becomes "__".
  for (const auto& [text, name] : {std::pair{" \ta<b>:c\n", "a_b>_c"},
                                   {"../x", ".._x"},
                                   {"..", "__"},
                                   {" . ", "_"},
                                   {"a\\b|c", "a_b_c"}}) {
    EXPECT_STREQ(BVFileSpec::MakeFileName(text).CStr(), name);
  }
}

TEST(FileSpec, KnowsAbsolutePaths) {
  // A leading slash, backslash or colon is enough, but a drive letter needs a separator after its
  // colon: "C:a" counts from the current folder of that drive.
  for (const char* path : {"/a", "\\a", ":a", "C:/a", "c:\\a"}) {
    EXPECT_TRUE(BVFileSpec::IsAbsolutePath(path)) << path;
  }
  for (const char* path : {"", "a", "a/b", "C:a", "C:"}) {
    EXPECT_FALSE(BVFileSpec::IsAbsolutePath(path)) << path;
  }
}

// The company name and the path of the shared folder are set through static methods and outlive a
// spec, so the destructor clears them for the tests that follow.
class FileSpecFolders : public TestFolder {
 protected:
  const TestVariable data{"XDG_DATA_HOME", folder + "data"};
  const TestVariable temporary{"TMPDIR", folder};
  ~FileSpecFolders() override {
    BVFileSpec::SetCompanyFolderName("");
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, "");
  }
};

TEST_F(FileSpecFolders, SpecialFoldersExist) {
  BVFileSpec::SetCompanyFolderName("Company");
  BVFileSpec spec("x/report.pdf");
  // Only the folder part changes: "x/" goes and "report.pdf" stays. Asking for the folder is
  // enough to create it on disk.
  spec.SetSpecialFolder(BVFileSpec::kDataFolder);
  EXPECT_EQ(spec.GetPath().CStr(), folder + "data/Company/report.pdf");
  EXPECT_TRUE(Exists("data/Company"));
  EXPECT_EQ(BVFileSpec("a.icc", BVFileSpec::kProfileFolder).GetPath().CStr(),
            folder + "data/icc/a.icc");
  EXPECT_TRUE(Exists("data/icc"));

  // The path is given without a final slash and comes back with one; both missing levels are
  // created.
  BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, (folder + "own/place").c_str());
  EXPECT_EQ(BVFileSpec("", BVFileSpec::kSharedFolder).GetPath().CStr(), folder + "own/place/");
  EXPECT_TRUE(Exists("own/place"));
  EXPECT_ERROR(BVError::ArgErr, spec.SetSpecialFolder(12));
  EXPECT_ERROR(BVError::ArgErr, spec.SetSpecialFolder(24));
  EXPECT_ERROR(BVError::ArgErr, BVFileSpec::SetSpecialFolderPath(24, "x"));
}

TEST_F(FileSpecFolders, TemporaryNamesAreNew) {
  std::set<std::string> names;
  for (int i = 0; i < 50; ++i) {
    // The slash in the title must not open a folder, so the name holds "a_b". The set drops
    // duplicates, and 50 entries therefore mean 50 different paths.
    names.insert(BVFileSpec::MakeTemporary("a/b", BVFileSpec::kTIFF).GetPath().CStr());
  }
  EXPECT_EQ(names.size(), 50u);
  for (const std::string& name : names) {
    EXPECT_EQ(name.find(folder + "tintora-"), 0u);
    EXPECT_NE(name.find("/_BVTMPF_a_b_"), std::string::npos);
    EXPECT_EQ(name.substr(name.size() - 4), ".tif");
  }
  const std::string plain = BVFileSpec::MakeTemporary("x", BVFileSpec::kUnknown).GetName().CStr();
  EXPECT_EQ(plain.substr(plain.size() - 4), ".tmp");

  // A long title still makes a name that the file system takes, and no broken character.
  std::string title = "x";
  // One byte and 200 times two make 401, more than the 255 that a name may have on common Linux
  // file systems. The title must be cut, but not inside a character.
  for (int i = 0; i < 200; ++i) title += "ü";
  const BVFileSpec longName = BVFileSpec::MakeTemporary(title.c_str(), BVFileSpec::kPDF);
  EXPECT_EQ(longName.GetName().CountUTF8Errors(), 0);
  EXPECT_TRUE(BVSystem::CanWriteFile(longName));
}

// Each is process 1, and they begin at the same moment.
TEST_F(FileSpecFolders, TemporaryNamesOfContainersDiffer) {
  for (int pair = 0; pair < 20; ++pair) {
    std::set<std::string> names;
    for (int container = 0; container < 2; ++container) {
      int ends[2];
      ASSERT_EQ(pipe(ends), 0);
      // Without a stack of its own, the raw call goes on in the child like fork. The new PID
      // namespace makes the child process 1, and the new user namespace lets a caller without root
      // ask for that.
      const long child = syscall(SYS_clone, CLONE_NEWUSER | CLONE_NEWPID | SIGCHLD, 0, 0, 0, 0);
      if (child < 0) GTEST_SKIP() << "no containers here";
      if (child == 0) {
        const BVString name = BVFileSpec::MakeTemporary("x", BVFileSpec::kTIFF).GetName();
        // _exit runs no destructors, so the child does not clean up what the parent's fixture
        // still uses.
        _exit(write(ends[1], name.CStr(), static_cast<size_t>(name.GetLength())) < 0);
      }
      // With the parent's writing end closed, read returns 0 if the child dies without sending a
      // name, instead of waiting forever.
      close(ends[1]);
      char name[256] = "";
      EXPECT_GT(read(ends[0], name, sizeof name - 1), 0);
      names.insert(name);
      close(ends[0]);
      waitpid(static_cast<pid_t>(child), nullptr, 0);
    }
    // A name made unique by the process number alone would be the same in both children.
    ASSERT_EQ(names.size(), 2u) << *names.begin();
  }
}

TEST_F(FileSpecFolders, ProfilesAreKnownByTheirOwnMark) {
  std::string profile(200, '\0');
  profile[2] = 1;
  // ICC profiles carry "acsp" at byte 36. The file has no extension, so GetFileKind finds nothing
  // and only the content tells.
  profile.replace(36, 4, "acsp");
  const BVFileSpec spec(Put("nameless", profile).c_str());
  EXPECT_EQ(spec.GetFileKind(), 0u);
  EXPECT_EQ(spec.DetectFileKind(), u32{BVFileSpec::kProfile});

  BVFile file(BVFileSpec(Put("jp2", std::string("\0\0\0\x0C", 4)).c_str()), BVFile::kRead);
  // Sniffing must judge by the start of the file from any place, and then return to byte 2.
  file.Seek(2, BVStream::kFromStart);
  EXPECT_EQ(BVFileSpec::SniffFileKind(&file), u32{BVFileSpec::kJPEG2000});
  EXPECT_EQ(file.Tell(), 2u);
  EXPECT_EQ(BVFileSpec::SniffFileKind(nullptr), 0u);
  BVError::SetLastError(BVError());
  BVStreamImplemented unreadable;
  EXPECT_EQ(BVFileSpec::SniffFileKind(&unreadable), 0u);
  EXPECT_EQ(BVError::GetLastError().GetCode(), BVError::NoErr) << "asking is no failure";
  EXPECT_EQ(BVFileSpec((folder + "none").c_str()).DetectFileKind(), 0u);
}

TEST_F(FileSpecFolders, UploadsWithoutAnEndingAreKnownByTheirContent) {
  // Lengths are given where the content holds zero bytes. Line breaks before a mark are passed
  // over, while a bare "P1" and a text that merely begins with "P" stay unknown.
  const std::pair<std::string, u32> cases[] = {{{"II\x2B\0\x08\0", 6}, BVFileSpec::kTIFF},
                                               {{"MM\0\x2B\0\x08", 6}, BVFileSpec::kTIFF},
                                               {"\xFF\x4F\xFF\x51", BVFileSpec::kJPEG2000},
                                               {"P6\n3 2\n255\n", BVFileSpec::kPPM},
                                               {"P1 3 2 0", BVFileSpec::kPPM},
                                               {"\r\n\xFF\xD8\xFF\xE0", BVFileSpec::kJPEG},
                                               {"\n%PDF-1.4\n", BVFileSpec::kPDF},
                                               {"%!PS-Adobe-3.0 PDF\n%PDF-1.4\n", BVFileSpec::kPDF},
                                               {"P1", 0},
                                               {"Patch 1 %PDF", 0}};
  for (const auto& [content, kind] : cases) {
    EXPECT_EQ(BVFileSpec(Put("upload", content).c_str()).DetectFileKind(), kind) << content;
  }
}

// Real files of the system, and what its tool says about them.
TEST(FileSpec, AgreesWithTheSystemAboutRealFiles) {
  const std::map<std::string, u32> kinds = {{"image/gif", BVFileSpec::kGIF},
                                            {"image/tiff", BVFileSpec::kTIFF},
                                            {"image/png", BVFileSpec::kPNG},
                                            {"image/jpeg", BVFileSpec::kJPEG},
                                            {"image/jp2", BVFileSpec::kJPEG2000},
                                            {"application/pdf", BVFileSpec::kPDF},
                                            {"application/vnd.iccprofile", BVFileSpec::kProfile}};
  // The size limit binds to *.png alone, since find joins tests without an operator more tightly
  // than -o. Sorting keeps the choice of 300 files the same while the system is unchanged.
  const std::unique_ptr<FILE, int (*)(FILE*)> pipe(
      popen("find /usr/share -type f '(' -name '*.icc' -o -name '*.gif' -o -name '*.jpg' -o -name"
            " '*.tif' -o -name '*.pdf' -o -name '*.png' -size +40k ')' 2>/dev/null | sort |"
            " head -n 300 | file --mime-type --no-pad -F '' -f -",
            "r"),
      pclose);
  i32 checked = 0;
  char line[4096];
  while (std::fgets(line, sizeof line, pipe.get())) {
    const std::string text(line, std::strcspn(line, "\n"));
    // Paths may hold blanks but the type has none, so the last blank is the border: "/a b.png
    // image/png" gives the path "/a b.png".
    const size_t blank = text.rfind(' ');
    // Without a blank, blank + 1 wraps to 0 and substr takes the whole line, so nothing throws
    // before the check below.
    const auto kind = kinds.find(text.substr(blank + 1));
    if (blank == std::string::npos || kind == kinds.end()) continue;
    BVFile file(BVFileSpec(text.substr(0, blank).c_str()), BVFile::kRead);
    EXPECT_EQ(BVFileSpec::SniffFileKind(&file), kind->second) << text;
    ++checked;
  }
  if (checked == 0) GTEST_SKIP() << "no files to compare";
}

}  // namespace
