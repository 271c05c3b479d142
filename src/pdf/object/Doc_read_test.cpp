#include <atomic>
#include <filesystem>

#include "base/core/AskHost.h"
#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/io/Filter.h"
#include "base/platform/Platform_test.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/StreamFiles.h"

namespace {

std::string Open(PDFDoc& doc, const std::string& file) {
  try {
    doc.Open(MakeInput(file));
    return "";
  } catch (const BVError& error) {
    return error.GetMessage();
  }
}

// The cross-reference stream of a file, with entries of 1, 2 and 1 bytes.
std::string MakeXrefStream(const std::string& entries,
                           const std::vector<std::array<int, 3>>& rows) {
  std::string data;
  for (const auto& row : rows) {
    for (int byte : {row[0], row[1] >> 8, row[1] & 255, row[2]}) data += static_cast<char>(byte);
  }
  return MakeStreamObject("/Type/XRef/W[1 2 1]" + entries, data);
}

TEST(PDFRead, ObjectsAreReadWhenAskedFor) {
  PDFDoc doc;
  const std::string file =
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]>>", MakeStreamObject("", "Data")},
              "/Info 2 0 R/ID[(a)(b)]");
  EXPECT_EQ(Open(doc, file), "");
  EXPECT_EQ(doc.GetVersion(), "1.5");
  EXPECT_FALSE(doc.GetEntry(2).flags & PDFXrefEntry::kLoaded);
  EXPECT_EQ(ReadData(doc.GetRoot().DictGet("Pages"_pdf).DictGet("Kids"_pdf).ArrayAt(0)), "Data");
  EXPECT_TRUE(doc.GetEntry(2).flags & PDFXrefEntry::kLoaded);
  EXPECT_FALSE(doc.IsChanged());
  EXPECT_EQ(doc.GetID().ArraySize(), 2);
  EXPECT_TRUE(doc.GetObject(0).IsNull() && doc.GetObject(4).IsNull() &&
              doc.GetObject(4000000000).IsNull());
  doc.Close();
  EXPECT_TRUE(doc.GetRoot().IsNull());
  EXPECT_EQ(Open(doc, file), "");
}

TEST(PDFRead, HostsAreAskedWhileManyObjectsAreRead) {
  constexpr i32 kMany = 2000;
  PDFDoc doc;
  EXPECT_EQ(Open(doc, MakePDF(std::vector<std::string>(kMany, "<</Type/Catalog>>"))), "");
  const auto readAll = [&doc] {
    for (u32 i = 1; i <= kMany; ++i) ASSERT_EQ(doc.GetObject(i).GetType(), PDFObj::kDict) << i;
  };
  {
    const std::atomic<bool> hasEnded = true;
    const BVHostScope scope(hasEnded);
    EXPECT_ERROR(BVError::Cancel, readAll());
  }
  readAll();  // nothing is lost where somebody passes over the answer
}

// Each of the entries says that an object is at the start of the file.
TEST(PDFRead, SectionsNameNoMoreObjectsThanTheFileHolds) {
  const auto open = [](int count) {
    std::string file = "%PDF-1.5\n1 0 obj\n<</Type/Catalog>>\nendobj\n";
    const size_t place = file.size();
    file += "2 0 obj\n<</Type/XRef/W[0 1 0]/Root 1 0 R/Filter/RunLengthDecode/Size " +
            std::to_string(count) + "/Length " + std::to_string(count / 64) + ">>stream\n";
    for (int i = 0; i < count / 128; ++i) file += "\x81\x09";
    file += "\nendstream\nendobj\nstartxref\n" + std::to_string(place) + "\n%%EOF\n";
    PDFDoc doc;
    const bool isRepaired = doc.OpenForgiving(MakeInput(file));
    EXPECT_EQ(doc.GetRoot().GetType(), PDFObj::kDict);
    return isRepaired;
  };
  EXPECT_FALSE(open(100 * 128));
  EXPECT_TRUE(open(1000 * 128));
}

// Counts how often it is read.
class CountingFilter : public BVProgressFilter {
 public:
  CountingFilter() : BVProgressFilter(nullptr) {}
  u64 Read(void* buffer, u64 size) override {
    ++reads;
    return BVProgressFilter::Read(buffer, size);
  }

  int reads = 0;
};

TEST(PDFRead, ReadsFiltersInPortions) {
  const auto filter = BVNew<CountingFilter>();
  const std::string text(3000, 'x');
  filter->SetStream(MakeInput(MakePDF({"<</A(" + text + ")>>", MakeStreamObject("", text)})).Get());
  PDFDoc doc;
  doc.Open(filter);
  EXPECT_EQ(doc.GetRoot().DictGet(doc.InternName("A")).GetStringLength(), 3000);
  EXPECT_EQ(ReadData(doc.GetObject(2)), text);
  EXPECT_LT(filter->reads, 50);
}

TEST(PDFRead, NewerSectionsHideOlderOnes) {
  std::string file = MakePDF({"<</Type/Catalog>>", "(old)", "(kept)", "(gone)"});
  const std::string old = std::to_string(file.rfind("xref\n0"));
  char offset[11];
  snprintf(offset, sizeof offset, "%010zu", file.size());
  file += "2 0 obj(new)endobj\n";
  const std::string start = std::to_string(file.size());
  // Lines of 19 and 21 bytes are common in files of old programs.
  file += "xref\n2 1\n" + std::string(offset) + " 00000 n\n4 1\n0000000000 00001 f\r\n" +
          " \ntrailer<</Root 1 0 R/Prev " + old + ">>startxref\n" + start + "\n%%EOF";
  PDFDoc doc;
  EXPECT_EQ(Open(doc, file), "");
  EXPECT_EQ(doc.GetObject(2).GetString(), "new");
  EXPECT_EQ(doc.GetObject(3).GetString(), "kept");
  EXPECT_TRUE(doc.GetObject(4).IsNull());
  EXPECT_EQ(doc.MakeRef(4).GetGen(), 1u);
}

// Objects 1 to 3 lie in object stream 4 in an odd order; the stream's own "Length" is one of them.
TEST(PDFRead, ObjectStreams) {
  const std::string objects = "2 3 1 6 3 0 ", values = "30 (b)<</A 2 0 R>>";
  const std::string data = objects + values;
  for (const std::string type : {"/Type/ObjStm", "/Type/XObject", ""}) {  // the table tells
    const std::string file = "%PDF-1.5\n4 0 obj<<" + type + "/N 3/First 12/Length 3 0 R>>stream\n" +
                             data + "\nendstream endobj\n";
    const std::string xref = MakeXrefStream(
        "/Size 6/Root 1 0 R", {{0, 0, 0}, {2, 4, 2}, {2, 4, 0}, {2, 4, 1}, {1, 9, 0}, {0, 0, 0}});
    PDFDoc doc;
    EXPECT_EQ(
        Open(doc, file + "5 0 obj" + xref + "startxref " + std::to_string(file.size()) + "\n%%EOF"),
        "");
    EXPECT_EQ(doc.GetRoot().DictGet(doc.InternName("A")).GetString(), "b") << type;
    EXPECT_EQ(doc.GetObject(3).GetInt(), 30) << type;
  }
}

TEST(PDFRead, DamagedObjectInAStreamLeavesTheOthers) {
  const std::string data = "2 0 3 8 5 14 2 17 <</A 1>><</BBB(c)(second)";
  const std::string file =
      "%PDF-1.5\n4 0 obj" + MakeStreamObject("/Type/ObjStm/N 4/First 18", data) + "endobj\n";
  const std::string whole =
      file + "6 0 obj" +
      MakeXrefStream(
          "/Size 7/Root 2 0 R",
          {{0, 0, 0}, {0, 0, 0}, {2, 4, 0}, {2, 4, 1}, {1, 9, 0}, {2, 4, 2}, {0, 0, 0}}) +
      "startxref " + std::to_string(file.size()) + "\n%%EOF";
  PDFDoc doc;
  EXPECT_FALSE(doc.OpenForgiving(MakeInput(whole)));
  EXPECT_TRUE(doc.GetObject(3).IsNull());
  EXPECT_EQ(doc.GetObject(5).GetString(), "c");
  EXPECT_EQ(doc.GetRoot().DictGet(doc.InternName("A")).GetInt(), 1) << "the first of two";
  EXPECT_EQ(doc.GetDamagedObjects(), std::set<u32>{3});
}

TEST(PDFRead, ObjectsHiddenFromOldReaders) {
  std::string file = "%PDF-1.4\n1 0 obj<</Type/Catalog>>endobj 2 0 obj(hidden)endobj\n";
  const std::string hidden = std::to_string(file.size());
  file += "3 0 obj" + MakeXrefStream("/Size 3/Index[2 1]", {{1, 40, 0}}) + "\n";
  const std::string start = std::to_string(file.size());
  file +=
      "xref 0 3\n0000000000 65535 f \n0000000009 00000 n \n0000000000 00000 f \n"
      "trailer<</Root 1 0 R/XRefStm " +
      hidden + ">>startxref " + start + " %%EOF";
  PDFDoc doc;
  EXPECT_EQ(Open(doc, file), "");
  EXPECT_EQ(doc.GetObject(2).GetString(), "hidden");
}

TEST(PDFRead, RefusesWhatCannotBeRight) {
  const std::string good = MakePDF({"<</Type/Catalog>>"});
  const auto withXref = [](const std::string& xref) {
    return "%PDF-1.4\n" + xref + " startxref 9 %%EOF";
  };
  struct {
    std::string file, message;
  } const cases[] = {
      {"%PD", "Read error while trying to read %PDF"},
      {" %PDF-1.4", "No %PDF"},
      {"%PDF-1.4\n", "startxref not found"},
      {good + std::string(1300, '%'), "startxref not found"},
      {MakePDF({"<<>>"}, "/Prev 29"), "The cross-reference sections follow each other in a circle"},
      {MakePDF({"<<>>"}, "/Prev 3"), "Expected xref keyword position pointed to by Prev"},
      {withXref("5 6 7"), "Expected either xref keyword or XRef stream object"},
      {withXref("xref 0 2000000000 trailer<<>>"), "Bad range of objects in xref table"},
      {withXref("xref 1 1 0000000000 65535 x trailer<<>>"), "Bad entry in xref table"},
      {withXref("xref trailer<</Root<<>>>>"), "pdfErrInvalidObj"},
      {withXref("1 0 obj" + MakeStreamObject("/Type/XRef/Size 9/W[1 2]", "")),
       "Bad widths in XRef stream"},
      {withXref("1 0 obj" + MakeStreamObject("/Type/XRef/Size 9/W[0 0 0]", "")),
       "Bad widths in XRef stream"},
      {withXref("1 0 obj" + MakeXrefStream("/Size 8000000/Root 1 0 R", {{1, 2, 3}})),
       "XRef stream ends too early"},
  };
  for (const auto& c : cases) {
    PDFDoc doc;
    EXPECT_EQ(Open(doc, c.file), c.message) << c.file;
  }
}

// The wrong object, nothing, or itself as its own object stream.
TEST(PDFRead, BadPlacesOfObjects) {
  std::string file = MakePDF({"<</Type/Catalog>>", "(two)"});
  const size_t line = file.rfind(" 00000 n");
  file.replace(line - 10, 10, "0000000009");
  PDFDoc doc;
  EXPECT_EQ(Open(doc, file), "");
  EXPECT_TRUE(doc.GetObject(2).IsNull());
  EXPECT_EQ(doc.GetRoot().GetType(), PDFObj::kDict);

  const std::string start = "%PDF-1.5\n";
  EXPECT_EQ(Open(doc, start + "1 0 obj" +
                          MakeXrefStream("/Size 3/Root 1 0 R", {{0, 0, 0}, {1, 9, 0}, {2, 2, 0}}) +
                          "startxref 9 %%EOF"),
            "");
  EXPECT_TRUE(doc.GetObject(2).IsNull());
}

// A kilobyte can hold a gigabyte of objects, and each of them needs far more memory than its text.
TEST(PDFRead, ObjectsUnpackToNoMoreThanTheFileExplains) {
  PDFDoc doc;
  const std::string blanks(1 << 20, ' ');
  const PDFObj dictionary = doc.ParseString("<</Filter[/FlateDecode/FlateDecode]>>");
  BVBuffer data, packed;
  data.PutText("2 0 ");
  for (int i = 0; i < 40; ++i) data.Write(blanks.data(), blanks.size());
  doc.NewStream(false, {BVPtr<BVStream>(&data, false)}, dictionary).WriteStreamData(&packed, true);
  const std::string bomb(packed.GetString().CStr(), packed.GetSize());
  EXPECT_LT(bomb.size(), 10000u);
  const std::string start =
      "%PDF-1.5\n1 0 obj" +
      MakeStreamObject("/Type/ObjStm/N 1/First 4/Filter[/FlateDecode/FlateDecode]", bomb) +
      "endobj\n";
  EXPECT_EQ(Open(doc, start + "3 0 obj" +
                          MakeXrefStream("/Size 3/Root 2 0 R", {{0, 0, 0}, {1, 9, 0}, {2, 1, 0}}) +
                          "startxref " + std::to_string(start.size()) + " %%EOF"),
            "");
  EXPECT_ERROR(BVError::OutOfRange, doc.GetObject(2));
}

using PDFFiles = TestFolder;

TEST_F(PDFFiles, DocumentsOfStrangersReadNoFiles) {
  std::filesystem::create_directory(folder + "in");
  for (const char* name : {"secret", "in/data"}) Put(name, "from a file");
  std::filesystem::create_symlink("../secret", folder + "in/link");
  PDFDoc doc;
  const auto read = [&](const std::string& path) {
    EXPECT_EQ(Open(doc, MakePDF({"<<>>", "<</Length 0/F(" + path + ")>>stream\n\nendstream"})), "");
    return ReadData(doc.GetObject(2));
  };
  EXPECT_ERROR(BVError::PDFError, read("data"));
  EXPECT_ERROR(BVError::PDFError, read(folder + "secret"));
  doc.SetExternalDataFolder((folder + "in").c_str());
  EXPECT_EQ(read("data"), "from a file");
  for (const char* path : {"../secret", "link", "", "."})
    EXPECT_ERROR(BVError::PDFError, read(path));
  EXPECT_ERROR(BVError::PDFError, read(folder + "in/data"));

  EXPECT_EQ(Open(doc, MakePDF({"<<>>", MakeStreamObject("/_BV_PIXMAP(/etc/passwd)", "own")})), "");
  EXPECT_FALSE(PDFPixMapFiles::IsNoted("/etc/passwd"));
  const BVPtr<BVStream> data = doc.GetObject(2).OpenStream(PDFStream::kHeld, PDFStream::kPixMap);
  char text[4] = {};
  EXPECT_EQ(data->Read(text, 4), 3u);
  EXPECT_STREQ(text, "own");
}

}  // namespace
