// Files of other projects' tests: odd, damaged and hostile ones among them.
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>

#include "base/io/File.h"
#include "pdf/object/Doc_test.h"

namespace {

// Used where files are saved and read back; the first test opens its files without passwords.
constexpr char kPasswords[] = "view user user1 user2 \"asdf asdf asdf asdf asdf asdf qwer\"";

void ReadAllObjects(PDFDoc& doc) {
  // Each object has its own try, so an error in one does not end the loop. Errors of other kinds
  // than BVError still get out and fail the test.
  for (i32 i = 1; i < doc.GetObjectCount(); ++i) {
    try {
      const PDFObj& value = doc.GetObject(static_cast<u32>(i));
      if (value.GetOwnType() == PDFObj::kStream) ReadData(value);
    } catch (const BVError&) {
      // One bad stream does not keep the others from being used.
    }
  }
}

TEST(PDFCorpus, EveryFileEndsInADocumentOrAnError) {
  const std::filesystem::path folder = std::filesystem::path(std::getenv("TINTORA_DATA")) / "pdf";
  if (!std::filesystem::is_directory(folder)) GTEST_SKIP() << "no " << folder;
  // Made by fuzzers, or without any object that could be a catalog.
  const std::string hopeless[] = {"bad-direct-root", "fuzz-16214", "inspect",    "issue-100",
                                  "issue-141a",      "issue-141b", "issue-146",  "issue-150",
                                  "issue-263",       "issue-335a", "issue-335b", "issue-99b"};
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (file.path().extension() != ".pdf") continue;
    const BVFileSpec spec(file.path().c_str());
    // Each file is opened both ways, each time in a new document, so a listed file has to fail in
    // both modes and any other has to open in both.
    for (const auto mode : {PDFDoc::kByXrefOrScan, PDFDoc::kByScan}) {
      PDFDoc doc;
      std::string fault;
      try {
        doc.OpenAndRepair(BVNew<BVFile>(spec, BVFile::kRead), mode);
        ReadAllObjects(doc);
      } catch (const BVError& error) {
        fault = error.GetMessage();
      }
      // Errors of single objects are caught in ReadAllObjects, so the fault comes from opening.
      // The comparison works both ways: a listed file that opens fails the test as well.
      const bool isHopeless = std::ranges::count(hopeless, file.path().stem().string()) > 0;
      EXPECT_EQ(!fault.empty(), isHopeless) << file.path() << " " << fault;
    }
  }
}

// What differs, as a path to it; empty for equal values. A whole number may stand for a real one,
// and "Length" need not be what a damaged file said.
std::string FindDifference(const PDFObj& a, const PDFObj& b) {
  const PDFObj::Type type = a.GetOwnType();
  const auto isNumber = [](const PDFObj& value) {
    return value.GetOwnType() == PDFObj::kInt || value.GetOwnType() == PDFObj::kReal;
  };
  // Comes before the comparison of types, so that 1 and 1.0 are equal.
  if (isNumber(a) && isNumber(b)) return a.GetReal() == b.GetReal() ? "" : " number";
  if (type != b.GetOwnType()) return " type";
  if (type == PDFObj::kString) return a.GetString() == b.GetString() ? "" : " string";
  if (type == PDFObj::kArray) {
    if (a.ArraySize() != b.ArraySize()) return " size";
    for (i32 i = 0; i < a.ArraySize(); ++i) {
      const std::string inside = FindDifference(a.ArrayAt(i), b.ArrayAt(i));
      // The path grows from the inside out: a wrong type in the first element of Kids gives "
      // /Kids 0 type".
      if (!inside.empty()) return " " + std::to_string(i) + inside;
    }
    return "";
  }
  // References end here and are compared without being followed, so circles between objects cannot
  // make the recursion endless.
  if (type != PDFObj::kDict && type != PDFObj::kStream) return PDFObj::IsSame(a, b) ? "" : " value";
  // Both directions are needed: going only through the keys of one side would miss those that only
  // the other has.
  for (const auto& [x, y] : {std::pair(a, b), std::pair(b, a)}) {
    for (i32 i = 0; i < x.DictSize(); ++i) {
      const PDFAtom key = x.DictKeyAt(i);
      if (type == PDFObj::kStream && key == "Length"_pdf) continue;
      const std::string inside = FindDifference(x.DictValueAt(i), y.DictGet(key));
      if (!inside.empty()) return std::string(" /") + key.CStr() + inside;
    }
  }
  if (type == PDFObj::kDict) return "";
  // The stored bytes are compared, so streams whose filters fail or are unknown can be checked
  // too.
  const BVPtr<BVStream> x = a.OpenStream(PDFStream::kStored), y = b.OpenStream(PDFStream::kStored);
  return CompareStreamData(x.Get(), y.Get(), INT64_MAX) ? "" : " data";
}

// Saves a document whose objects are read only when it is their turn.
bool SaveUnread(const BVPtr<BVFile>& input, BVStream* target) {
  PDFDoc doc;
  doc.SetPasswords(kPasswords);
  try {
    // A false result means that the file does not suit the comparison of unread and read saving;
    // it is no failure of the test.
    if (doc.OpenForgiving(input)) return false;
    doc.Save(target, PDFDoc::kKeepID, true);
    // Damage may show only while saving reads the objects, so this is asked afterwards.
    return doc.GetDamagedObjects().empty();
  } catch (const BVError&) {  // it takes a repair
    return false;
  }
}

// Every object of the document must be found again in the file.
void ExpectObjects(PDFDoc& doc, const BVPtr<BVBuffer>& file) {
  PDFDoc saved;
  // Both documents must share one set of names, since FindDifference compares keys as atoms. It is
  // set before opening, when names are first read.
  saved.SetNameContext(BVPtr<PDFNameContext>(doc.GetNameContext(), false));
  saved.SetPasswords(kPasswords);
  saved.Open(file);
  for (i32 i = 1; i < doc.GetObjectCount(); ++i) {
    // Copies, so that putting a null in the place of a keyword leaves both documents as they are.
    PDFObj value = doc.GetObject(static_cast<u32>(i)), found = saved.GetObject(static_cast<u32>(i));
    // Damaged files have the next keyword in the place of a value.
    for (PDFObj* object : {&value, &found}) {
      if (object->IsKeyword()) *object = PDFObj();
    }
    // Saving writes its own cross-references and object streams, so the old ones may be missing
    // from the file. A stream of another type may not.
    if (value.GetOwnType() == PDFObj::kStream && found.IsNull()) {
      const PDFObj& type = value.DictGet("Type"_pdf);
      EXPECT_TRUE(type.IsName("XRef"_pdf) || type.IsName("ObjStm"_pdf)) << i;
    } else {
      EXPECT_EQ(FindDifference(value, found), "") << i;
    }
  }
}

TEST(PDFCorpus, SavedFilesHoldTheSameObjects) {
  const std::filesystem::path folder = std::filesystem::path(std::getenv("TINTORA_DATA")) / "pdf";
  if (!std::filesystem::is_directory(folder)) GTEST_SKIP() << "no " << folder;
  int count = 0, unreadCount = 0;
  for (const auto& path : std::filesystem::directory_iterator(folder)) {
    if (path.path().extension() != ".pdf") continue;
    SCOPED_TRACE(path.path().filename());
    const BVPtr<BVFile> input = BVNew<BVFile>(BVFileSpec(path.path().c_str()), BVFile::kRead);
    PDFDoc doc;
    doc.SetPasswords(kPasswords);
    try {
      doc.OpenAndRepair(input, PDFDoc::kByXrefOrScan);
      doc.CheckReadable();
    } catch (const BVError&) {
      // Files that cannot be opened or read are passed over here. The counts at the end keep this
      // from hiding a general failure.
      continue;
    }
    ++count;
    try {
      const BVPtr<BVBuffer> whole = BVNew<BVBuffer>(), plain = BVNew<BVBuffer>();
      // The marks of changed objects are kept because the same document is saved once more below,
      // incrementally.
      doc.Save(whole.Get(), PDFDoc::kKeepChangedMarks);
      // The ID is kept because this result is compared byte for byte with that of SaveUnread,
      // which a new ID would make differ.
      doc.Save(plain.Get(), PDFDoc::kKeepChangedMarks | PDFDoc::kKeepID, true);
      ExpectObjects(doc, whole);
      ExpectObjects(doc, plain);
      const BVPtr<BVBuffer> unread = BVNew<BVBuffer>();
      if (SaveUnread(input, unread.Get())) {
        ++unreadCount;
        EXPECT_TRUE(unread->GetString() == plain->GetString());
      }
      if (path.path().stem() == "leading-junk") continue;  // nothing behind it mends the start
      const BVPtr<BVBuffer> updated = BVNew<BVBuffer>();
      // The document has been reading from the same stream, so its position may be anywhere. An
      // incremental save adds to the bytes of the original, which therefore have to be copied
      // first.
      input->Seek(0, BVStream::kFromStart);
      BVStream::Copy(input.Get(), updated.Get(), 0, 1 << 16);
      // One changed object and one new one give the update something to write.
      doc.GetRoot().SetChanged(true);
      doc.NewString(true, "new");
      doc.Save(updated.Get(), PDFDoc::kIncremental);
      ExpectObjects(doc, updated);
    } catch (const BVError& error) {
      ADD_FAILURE() << error.GetMessage();
    }
  }
  // Lower bounds, so that the test cannot pass by skipping most of the folder.
  EXPECT_GT(count, 280);
  EXPECT_GT(unreadCount, 250);
}

}  // namespace
