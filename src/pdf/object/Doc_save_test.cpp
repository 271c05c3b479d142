/*
 * Writes documents and checks the result, either byte by byte or by opening it with a second
 * PDFDoc. Write gives the text of a single value, Save that of a whole file or of an old file with
 * an update behind it. Most of this happens in memory, while the tests with PDFSaveFiles need real
 * files, for qpdf, for borrowed pixels, or to save to the path that is being read. FarBuffer and
 * FullDisk stand in for output that is too large or cannot be written.
 */
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

#include "base/core/Error_test.h"
#include "base/io/Filter.h"
#include "base/io/NewFile.h"
#include "base/platform/Platform_test.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/StreamFiles.h"
#include "pdf/object/StreamFilters.h"

namespace {

std::string Write(PDFDoc& doc, const PDFObj& value, bool compact, u32 flags = 0) {
  BVBuffer text;
  doc.WriteObject(&text, value, compact, 0, flags);
  return std::string(reinterpret_cast<const char*>(text.GetData()), text.GetSize());
}

// An update records positions as the stream tells them, so the old bytes have to be in the buffer
// before Save starts. The answer holds both, old file first.
std::string Save(PDFDoc& doc, u32 flags = 0, const std::string& old = "", bool plain = false) {
  BVBuffer file;
  BVStream::WriteBytes(&file, old.data(), old.size());
  doc.Save(&file, flags, plain);
  return std::string(reinterpret_cast<const char*>(file.GetData()), file.GetSize());
}

TEST(PDFWrite, Syntax) {
  PDFDoc doc;
  // Each value is written with line breaks and tabs and once more with as few separators as the
  // syntax allows. Dictionary keys come out sorted, so Type, Parent, K turns into K, Parent, Type.
  // Keys such as _BV_MAP are left out, and a dictionary that has no others becomes an empty one.
  struct {
    const char *value, *readable, *compact;
  } const cases[] = {
      {"[1 2 3]", "[ 1 2 3]", "[1 2 3]"},
      {"[1/A/B(s)2 <</C 3/D[4]>>true null cm 5 0 R 6 w]",
       "[ 1 /A /B (s) 2 <<\n\t/C 3\n\t/D [ 4]\n>> true null cm 5 0 R 6 w]",
       "[1/A/B(s)2<</C 3/D[4]>>true null cm 5 0 R 6 w]"},
      {"<</Type/Page/Parent 3 0 R/K<</B cm>>>>",
       "<<\n\t/K <<\n\t\t/B cm\n\t>>\n\t/Parent 3 0 R\n\t/Type /Page\n>>",
       "<</K<</B cm>>/Parent 3 0 R/Type/Page>>"},
      {"<</_BV_VALUES 1/_BV_MAP 2/_BV_PIXMAP(p)/_BV_PROCESSED 3/_BV_DCTQUALITY 4>>", "<<\n>>",
       "<<>>"},
      {"/A#20#23\xC3", "/A#20#23#c3", "/A#20#23#c3"},
      {"(a\\(b\\)\\\\c\\n\\r\\t\\001)", "(a\\(b\\)\\\\c\\n\\r\\t\001)",
       "(a\\(b\\)\\\\c\\n\\r\\t\001)"},
      {"<6128 62295C630A>", "<612862295c630a>", "<612862295c630a>"},
      {"[-12345678901 +17]", "[ -12345678901 17]", "[-12345678901 17]"},
      // As many decimals as there were, without zeros at the end.
      {"[3.00 -.25 0.12345678 100. 12345678901234.5 0.1234567890123456 -0.0]",
       "[ 3 -0.25 0.12345678 100 12345678901234.5 0.12345678901235 0]",
       "[3 -0.25 0.12345678 100 12345678901234.5 0.12345678901235 0]"},
  };
  for (const auto& c : cases) {
    const PDFObj value = doc.ParseString(c.value);
    EXPECT_EQ(Write(doc, value, false), c.readable);
    EXPECT_EQ(Write(doc, value, true), c.compact);
  }
  // By default the zero goes out as it is, so the expected string needs its length of 5, or it
  // would end at that byte. ObjectToString asks for an escape instead. That has three digits,
  // because a shorter one would take in the 7 that follows.
  const u8 bytes[] = {'a', 0, '7'};
  const PDFObj text = doc.NewStringBytes(true, BVArray<u8>(bytes, 3));
  EXPECT_EQ(Write(doc, text.Resolve(), true), std::string("(a\0007)", 5));
  EXPECT_TRUE(doc.ObjectToString(text) == "(a\\0007)");
  const PDFObj image = doc.ParseString("<</_BV_PIXMAP(p)>>");
  // With this flag the path of the image survives, which the table above shows being dropped.
  EXPECT_EQ(Write(doc, image, true, PDFDoc::kKeepPixMaps), "<</_BV_PIXMAP(p)>>");
}

TEST(PDFWrite, NumbersOfTheProgram) {
  PDFDoc doc;
  // Numbers that were not parsed are rounded to six decimals, so 0.0000015 becomes 0.000002 and a
  // third becomes 0.333333. Infinity has no form in PDF and is replaced by ten million with its
  // sign, and what is no number by 0.
  const std::pair<double, const char*> cases[] = {{0.5, "0.5"},
                                                  {2, "2"},
                                                  {1.0 / 3, "0.333333"},
                                                  {-0.0000001, "-0"},
                                                  {1234567.0625, "1234567.0625"},
                                                  {0.0000005, "0"},
                                                  {0.0000015, "0.000002"},
                                                  {1e15, "1000000000000000"},
                                                  {1234567890123.0625, "1234567890123.0625"},
                                                  {HUGE_VAL, "10000000"},
                                                  {-HUGE_VAL, "-10000000"},
                                                  {std::nan(""), "0"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(Write(doc, value, true), text);
  // PDF knows no exponents, so all 301 digits are written out.
  EXPECT_EQ(Write(doc, 1e300, true).size(), 301u);
  PDFObj deep = doc.NewArray(false);
  // The writer calls for a limit on nesting and has to raise an error here, before so deep a value
  // can exhaust the stack.
  for (int i = 0; i < 600; ++i) {
    const PDFObj outer = doc.NewArray(false);
    outer.ArrayAppend(deep);
    deep = outer;
  }
  EXPECT_ERROR(BVError::PDFError, Write(doc, deep, true));
}

TEST(PDFSave, WholeFile) {
  PDFDoc doc;
  // The reference to object 2 comes before the object. It fits because the catalog is added first
  // and gets number 1, and the stream gets the next one.
  const PDFObj root = doc.ParseString("<</Type/Catalog/Data 2 0 R>>");
  doc.SetRoot(doc.AddObject(root));
  // Its length becomes an object of its own.
  doc.NewStream(true, {MakeInput("some data")}, doc.ParseString("<</Filter/ASCIIHexDecode>>"));
  const std::string file = Save(doc);
  // The header takes 9 bytes and the line of high bytes 7, so object 1 begins at 16. It is 50
  // bytes long, which puts object 2 at 66. The 9 bytes of data become 18 hexadecimal digits and
  // the closing mark, hence the length 19.
  EXPECT_EQ(file,
            "%PDF-1.4\n%\xE2\xE3\xCF\xD3\r\n"
            "1 0 obj\n<<\n\t/Data 2 0 R\n\t/Type /Catalog\n>>\nendobj\n"
            "2 0 obj\n<<\n\t/Filter /ASCIIHexDecode\n\t/Length 3 0 R\n>>\nstream\r\n"
            "736f6d652064617461>\r\nendstream\nendobj\n"
            "3 0 obj\n19\nendobj\n"
            "xref\r\n0 4\r\n0000000000 65535 f\r\n0000000016 00000 n\r\n0000000066 00000 n\r\n"
            "0000000166 00000 n\r\n"
            "trailer\n<<\n/Size 4\n/Root 1 0 R\n>>\n\nstartxref\n184\n%%EOF\n");
  EXPECT_FALSE(doc.IsChanged());
  EXPECT_FALSE(doc.GetEntry(1).flags & PDFXrefEntry::kChanged);
  // Nothing that the first save found out may cut the data in a second one.
  doc.GetObject(2).SetStreamData(MakeInput("now there are more data"), false);
  // The new text has 23 bytes, and 2 * 23 + 1 is 47. If the 19 from the first save were still in
  // use, the data would be cut.
  for (int i = 0; i < 2; ++i) {
    const BVPtr<BVStream> input = MakeInput(Save(doc));
    PDFDoc again;
    again.Open(input);
    EXPECT_EQ(ReadData(again.GetObject(2)), "now there are more data");
    EXPECT_EQ(again.GetObject(2).DictGet("Length"_pdf).GetInt(), 47);
  }
}

// Of the old file only objects are taken over: not what held them, nor what was deleted.
TEST(PDFSave, LeavesNothingOfTheOldFile) {
  // The pairs fill 8 bytes, the value of First, and the catalog takes 25, so the secret begins at
  // 25 in the object stream.
  const std::string start =
      "%PDF-1.5\n1 0 obj" +
      MakeStreamObject("/Type/ObjStm/N 2/First 8", "2 0 3 25<</Type/Catalog/X 3 0 R>>(secret)") +
      "endobj\n";
  std::string entries;
  // Entries have three bytes, as W says. The first is free, the second puts object 1 at octal 11,
  // which is 9, right behind the header. The last two name places 0 and 1 in object stream 1. They
  // contain zeros, so their length is passed along.
  for (const char* entry : {"\0\0\0", "\1\11\0", "\2\1\0", "\2\1\1"}) entries.append(entry, 3);
  const BVPtr<BVStream> input =
      MakeInput(start + "4 0 obj" +
                MakeStreamObject("/Type/XRef/Size 6/W[1 1 1]/Index[0 4]/Root 2 0 R", entries) +
                "endobj startxref " + std::to_string(start.size()) + " %%EOF");
  PDFDoc doc;
  doc.Open(input);
  // Shows that the string can be read before it is deleted.
  EXPECT_EQ(doc.GetObject(3).GetString().CStr(), std::string("secret"));
  doc.DeleteObject(doc.MakeRef(3));
  const std::string file = Save(doc);
  EXPECT_EQ(file.find("secret"), file.npos);
  EXPECT_EQ(file.find("ObjStm"), file.npos);
  // The free entries form a chain from 0 to 1 to 3 and back to 0. Number 1 is free because the
  // object stream was not taken over, and number 3 has generation 1 since its deletion. The
  // catalog is written first, at 16.
  EXPECT_NE(file.find("0 4\r\n0000000001 65535 f\r\n0000000003 00000 f\r\n0000000016 00000 n\r\n"
                      "0000000000 00001 f\r\n"),
            file.npos)
      << file;
}

TEST(PDFSave, Updates) {
  const std::string old = MakePDF({"<</Type/Catalog>>", "(two)", "(three)", "(four)"},
                                  "/ID[<01><02>]/Info<</Title(T)>>");
  PDFDoc doc;
  const BVPtr<BVStream> input = MakeInput(old);
  doc.Open(input);
  doc.MakeRef(2).Resolve().SetStringBytes(doc.NewString(false, "second").GetStringBytes());
  // An update contains only objects with this mark, apart from entries for deleted ones, which are
  // marked as well.
  doc.MakeRef(2).SetChanged(true);
  doc.DeleteObject(doc.MakeRef(3));
  const std::string first = Save(doc, PDFDoc::kIncremental | PDFDoc::kKeepID, old);
  ASSERT_EQ(first.substr(0, old.size()), old);
  const std::string update = first.substr(old.size());
  const auto isThere = [&](const std::string& text) { return update.find(text) != update.npos; };
  // Ten characters lead past "startxref" and its line end to the offset of the old table, which
  // has three digits here. The update has to name it as Prev.
  const std::string start = old.substr(old.rfind("startxref") + 10, 3);
  // Object 5 is the Info dictionary. It stood directly in the old trailer, and Save turns it into
  // an object of its own.
  EXPECT_TRUE(update.starts_with("%\xE2\xE3\xCF\xD3\r\n2 0 obj\n(second)\nendobj\n5 0 obj\n"))
      << update;
  // Objects 2 and 3 form one run and object 5 another, since object 4 is unchanged and has no
  // entry.
  EXPECT_TRUE(isThere("xref\r\n2 2\r\n")) << update;
  EXPECT_TRUE(isThere("\r\n0000000000 00001 f\r\n5 1\r\n")) << update;
  EXPECT_TRUE(isThere("/Info 5 0 R\n/ID [<01><02>]\n/Prev " + start + "\n>>\n")) << update;

  // The second update follows the first one.
  doc.NewString(true, "six");
  // Without kKeepID the second part of the identifier is made anew. It is an MD5 digest, hence the
  // 16 bytes expected below, while the first part stays.
  const std::string second = Save(doc, PDFDoc::kIncremental, first);
  const BVPtr<BVStream> inputAgain = MakeInput(second);
  PDFDoc again;
  again.Open(inputAgain);
  const char* const texts[] = {"second", "", "four", "", "six"};
  for (u32 i = 2; i <= 6; ++i) {
    // Only the beginning is compared, so the empty texts fit anything. Object 3 is checked by
    // itself below, and object 5 is the Info dictionary.
    EXPECT_TRUE(again.GetObject(i).ToString().Find(texts[i - 2]) == 0) << i;
  }
  EXPECT_TRUE(again.GetObject(3).IsNull());
  EXPECT_TRUE(again.GetTrailerInfo().DictGet("Title"_pdf).GetString() == "T");
  EXPECT_TRUE(again.GetID().ArrayAt(0).GetString() == "\1");
  EXPECT_EQ(again.GetID().ArrayAt(1).GetStringLength(), 16);

  // Nothing has changed, but the update still needs a section in its table, so an empty one is
  // written.
  const std::string empty = Save(again, PDFDoc::kIncremental, second);
  EXPECT_NE(empty.find("xref\r\n0 0\r\ntrailer", second.size()), empty.npos);
  // A document that was not read from a file has no earlier table, and Save falls back to a whole
  // file.
  PDFDoc fresh;  // has nothing to add to
  EXPECT_TRUE(Save(fresh, PDFDoc::kIncremental).starts_with("%PDF-1.4\n"));
}

// The place in the list gives the number, so the references between these objects depend on their
// order.
const std::vector<std::string> kOnePage = {"<</Type/Catalog/Pages 2 0 R>>",
                                           "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                           "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"};

// Builds a file whose offsets are in a cross-reference stream. The four zeros at the start are the
// free entry of object 0. Offsets get two bytes, so the file has to stay below 64 KB.
std::string MakePDFWithXrefStream(const std::vector<std::string>& objects) {
  std::string file = "%PDF-1.5\n", entries(4, '\0');
  // Has to run before the text of the object is added, because the current size of the file is its
  // offset. The casts keep the low byte of each number, which gives type 1, the offset with its
  // high byte first, and generation 0.
  const auto begin = [&](int number) {
    for (size_t byte : {size_t{1}, file.size() >> 8, file.size(), size_t{0}}) {
      entries += static_cast<char>(byte);
    }
    file += std::to_string(number) + " 0 obj\n";
  };
  int number = 0;
  for (const std::string& object : objects) {
    begin(++number);
    file += object + "\nendobj\n";
  }
  // The stream has an entry for itself, so begin must come before the entries are packed. With
  // three objects it gets number 4, and Size is 5.
  const std::string start = std::to_string(file.size()), size = std::to_string(number + 2);
  begin(number + 1);
  return file + MakeStreamObject("/Type/XRef/W[1 2 1]/Root 1 0 R/Size " + size, entries) +
         "\nendobj\nstartxref\n" + start + "\n%%EOF\n";
}

TEST(PDFSave, NumbersThatNobodyUsesTakeNoRoom) {
  // Entries for all numbers would need 20 bytes each, or 160 MB. The free ones far outnumber the
  // two objects in use, so Save leaves them out and the table has a gap.
  constexpr u32 kHigh = 8'000'000;
  PDFDoc doc;
  doc.SetRoot(doc.AddObject(doc.ParseString("<</Type/Catalog>>")));
  doc.AddObject(PDFObj(7), kHigh);
  const BVPtr<BVBuffer> output = BVNew<BVBuffer>();
  doc.Save(output.Get());
  EXPECT_LT(output->GetSize(), 1000u);
  PDFDoc saved;
  saved.Open(output);
  EXPECT_EQ(saved.GetRoot().GetType(), PDFObj::kDict);
  EXPECT_EQ(saved.GetObject(kHigh).GetInt(), 7);
}

// Not all readers accept a table that follows a cross-reference stream.
TEST(PDFSave, UpdatesOfFilesWithXrefStreams) {
  std::string file = MakePDFWithXrefStream(kOnePage);
  const BVPtr<BVStream> input = MakeInput(file);
  PDFDoc doc;
  doc.Open(input);
  // The file has three objects and its cross-reference stream is number 4, so the first string
  // gets 5. The stream of that update is number 6 in the file only. The document does not count
  // it, and the next string takes over the number.
  for (u32 number : {5, 6}) {
    EXPECT_EQ(doc.NewString(true, "new").GetObjNum(), number);
    file = Save(doc, PDFDoc::kIncremental, file);
    EXPECT_EQ(file.find("trailer"), file.npos);
    const BVPtr<BVStream> inputAgain = MakeInput(file);
    PDFDoc again;
    again.Open(inputAgain);
    // Both strings are found only if each update names the section before it.
    for (u32 i = 5; i <= number; ++i) EXPECT_TRUE(again.GetObject(i).GetString() == "new");
    EXPECT_EQ(again.GetRoot().GetType(), PDFObj::kDict);
  }
}

using PDFSaveFiles = TestFolder;

// The judge is qpdf, which warns of everything that the standard does not allow.
TEST_F(PDFSaveFiles, OtherProgramsReadWhatWeWrite) {
  std::ifstream encrypted(TINTORA_SOURCE_DIR "/tests/data/encrypted/aes-128.pdf", std::ios::binary);
  for (const std::string& old : {MakePDF(kOnePage), MakePDFWithXrefStream(kOnePage),
                                 std::string(std::istreambuf_iterator<char>(encrypted), {})}) {
    for (const bool isUpdate : {false, true}) {
      const BVPtr<BVStream> input = MakeInput(old);
      PDFDoc doc;
      doc.Open(input);
      const PDFObj page = doc.GetRoot().DictGet("Pages"_pdf).DictGet("Kids"_pdf).ArrayAt(0);
      page.DictSet("Contents"_pdf, NewPDFStreamObject(&doc, "0 0 1 1 re f", 12, true));
      page.DictSet("Resources"_pdf, doc.NewDict(false));  // newer versions of qpdf ask for it
      // Without the mark an update would leave out the page, and nothing would refer to the new
      // contents.
      page.SetChanged(true);
      // Leaves a free entry behind, so that qpdf gets to judge these too.
      doc.DeleteObject(doc.NewString(true, "gone"));
      const std::string saved = isUpdate ? Save(doc, PDFDoc::kIncremental, old) : Save(doc);
      const std::string command = "qpdf --check '" + Put("a.pdf", saved) + "' >/dev/null 2>&1";
      // For mere warnings qpdf answers 3, so 0 means that it had none.
      EXPECT_EQ(std::system(command.c_str()), 0) << saved;
    }
  }
}

TEST(PDFSave, StreamsKeepTheirDataAndGetTheirLength) {
  // Stream 2 has a length that is too small, and 3 uses a filter that cannot be written here.
  // Stream 5 names an outside file but has data of its own. Stream 6 has parameters that fit only
  // its old data, which are replaced before saving.
  const std::string file = MakePDF(
      {"<</Type/Catalog>>", "<</Length 4>>stream\n12345678\nendstream",
       "<</Length 4 0 R/Filter/LZWDecode/DecodeParms<</Predictor 2>>>>stream\nabcd\nendstream", "4",
       "<</Length 3/F(/etc/passwd)>>stream\nown\nendstream",
       "<</Length 9/Filter/FlateDecode/DecodeParms<</Predictor "
       "12>>>>stream\n123456789\nendstream"});
  const BVPtr<BVStream> input = MakeInput(file);
  PDFDoc doc;
  doc.Open(input);
  doc.GetObject(6).SetStreamData(MakeInput("plain"), false);
  const BVPtr<BVStream> saved = MakeInput(Save(doc));
  PDFDoc again;
  again.Open(saved);
  EXPECT_EQ(again.GetObject(2).DictGet("Length"_pdf).GetInt(), 8);
  EXPECT_EQ(ReadData(again.GetObject(2)), "12345678");
  // Data that nobody replaced are copied in their stored form, so the filter, its parameters and
  // the reference to the length all remain valid.
  EXPECT_EQ(again.GetObject(3).DictGet("Length"_pdf).GetObjNum(), 4u);
  EXPECT_TRUE(again.GetObject(3).DictHas("DecodeParms"_pdf));
  EXPECT_EQ(ReadData(again.GetObject(3), PDFStream::kStored), "abcd");
  EXPECT_EQ(ReadData(again.GetObject(5), PDFStream::kStored), "own");
  // No encoder applies predictors.
  EXPECT_FALSE(again.GetObject(6).DictHas("DecodeParms"_pdf));
  EXPECT_EQ(ReadData(again.GetObject(6)), "plain");

  doc.GetObject(3).SetStreamData(MakeInput("plain"), false);
  EXPECT_ERROR(BVError::PDFError, Save(doc));  // nobody here writes LZW
  // The root now refers to an object that is gone. Save checks this before it writes anything.
  doc.DeleteObject(doc.GetRoot());
  doc.SetRoot(doc.MakeRefValue(1, 0));
  EXPECT_ERROR(BVError::PDFError, Save(doc));
}

// Their packed form is remembered.
TEST(PDFSave, ProfilesOfManyDocuments) {
  std::string profile(5000, 'p');
  // These letters at byte 36 are the signature of an ICC profile.
  profile.replace(36, 4, "acsp");
  // The profiles differ in their last byte only, so a packed form may be used again only if the
  // whole content is equal. The first one returns after one other profile and again after several.
  for (const char end : {'a', 'b', 'a', 'c', 'd', 'e', 'a'}) {
    profile.back() = end;
    for (const bool flate : {true, false}) {
      PDFDoc doc;
      const PDFObj root = doc.NewDict(true);
      root.DictSet("Metadata"_pdf, NewPDFStreamObject(&doc, profile.data(), profile.size(), flate));
      doc.SetRoot(root);
      const BVPtr<BVStream> saved = MakeInput(Save(doc));
      PDFDoc again;
      again.Open(saved);
      const PDFObj stream = again.GetRoot().DictGet("Metadata"_pdf);
      EXPECT_TRUE(ReadData(stream) == profile);
      // A form remembered from the compressed stream must not end up in one that was to stay
      // plain.
      EXPECT_EQ(ReadData(stream, PDFStream::kStored) == profile, !flate);
    }
  }
}

// Pixels that a stream borrows from an image file are written into the document.
TEST_F(PDFSaveFiles, OfImagesBecomePartOfTheDocument) {
  // Two pixels of three bytes each make the six letters behind the header.
  const std::string path = Put("noted.ppm", "P6 2 1 255\npixels");
  // Only the noted path may supply pixels. The other stream names a file that was not noted and
  // keeps its own data.
  PDFPixMapFiles::Note(path.c_str());
  const BVPtr<BVStream> input =
      MakeInput(MakePDF({"<</Type/Catalog>>", MakeStreamObject("/_BV_PIXMAP(" + path + ")", "0"),
                         MakeStreamObject("/_BV_PIXMAP(/other)", "own")}));
  PDFDoc doc;
  doc.Open(input);
  for (const bool keep : {false, true}) {
    const BVPtr<BVStream> saved = MakeInput(Save(doc, keep ? u32{PDFDoc::kKeepPixMaps} : 0));
    PDFDoc again;
    again.Open(saved);
    EXPECT_EQ(ReadData(again.GetObject(2)), "pixels");
    EXPECT_EQ(ReadData(again.GetObject(3)), "own");
    // The flag decides about the key alone, and the pixels are written in both cases.
    EXPECT_EQ(again.GetObject(2).DictHas("_BV_PIXMAP"_pdf), keep);
  }
}

// Where the end of a table's offsets lies before the file begins.
class FarBuffer : public BVBuffer {
 public:
  u64 Tell() override { return kFar + BVBuffer::Tell(); }
  // Positions from the start are moved back by the same amount, so that a place given by Tell
  // leads to the same byte again.
  void Seek(i64 offset, u32 origin) override {
    BVBuffer::Seek(origin == kFromStart ? offset - static_cast<i64>(kFar) : offset, origin);
  }

 private:
  // One more than the ten digits of a table can hold.
  static constexpr u64 kFar = 10000000000;
};

// A table of cross-references has no room for them, and some standards allow nothing else.
TEST(PDFSave, FilesOfMoreThanTenGigabytes) {
  const struct {
    const char* standard;
    i32 error;
  } cases[] = {{"", 0}, {"PDF/X-4", 0}, {"PDF/X-3:2002", BVError::OutOfRange}};
  // Without a standard, or with one that allows cross-reference streams, Save changes to such a
  // stream. The older standard knows tables only and leaves no way out.
  for (const auto& [standard, error] : cases) {
    PDFDoc doc;
    doc.SetRoot(doc.AddObject(doc.ParseString("<</Type/Catalog>>")));
    if (*standard) doc.GetInfo().DictSet("GTS_PDFXVersion"_pdf, PDFObj::NewString(standard));
    FarBuffer file;
    EXPECT_ERROR(error, doc.Save(&file)) << standard;
    if (error) continue;
    const std::string text(reinterpret_cast<const char*>(file.GetData()), file.GetSize());
    // The header said 1.4 when it was written. It is patched afterwards, because cross-reference
    // streams need 1.5.
    EXPECT_EQ(text.find("%PDF-1.5"), 0u);
    EXPECT_EQ(text.find("xref\r"), std::string::npos);
    EXPECT_NE(text.find("/Type /XRef"), std::string::npos);
    // The offsets lie between 2^32 and 2^40, so they take five bytes.
    EXPECT_NE(text.find("/W [ 1 5 2]"), std::string::npos);
  }
}

TEST(PDFSave, UpdatesWithATableEndBeforeTenGigabytes) {
  const BVPtr<FarBuffer> file = BVNew<FarBuffer>();
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF({"<</Type/Catalog>>"})));
  doc.AddObject(doc.NewDict(false));
  // The old file has a table and an update must continue with the same kind, so it cannot change
  // to a stream as a whole file can.
  EXPECT_ERROR(BVError::OutOfRange, doc.Save(file.Get(), PDFDoc::kIncremental));
}

class FullDisk : public BVStreamImplemented {
 public:
  // Zero bytes written is how the stream reports that nothing fits any more.
  u64 Write(const void*, u64) override { return 0; }
  u64 Tell() override { return 0; }
};

TEST(PDFSave, AFailureLosesNoChanges) {
  PDFDoc doc;
  doc.SetRoot(doc.NewDict(true));
  FullDisk disk;
  EXPECT_ERROR(BVError::FileWriteFailed, doc.Save(&disk));
  // The marks are cleared only after the last byte went out, so a later save or update still finds
  // the changes.
  EXPECT_TRUE(doc.IsChanged() && doc.GetEntry(1).flags & PDFXrefEntry::kChanged);
}

TEST_F(PDFSaveFiles, AreNeverWrittenWhileOpen) {
  const std::string old = MakePDF({"<</Type/Catalog>>", MakeStreamObject("", "data")});
  const std::string path = Put("a.pdf", old);
  const BVFileSpec spec(path.c_str());
  PDFDoc doc;
  const BVPtr<BVFile> input = BVNew<BVFile>(spec, BVFile::kRead);
  doc.OpenAndRepair(input, PDFDoc::kByXref);
  // Opening for writing has not emptied the file yet, though the first use would. Save has to
  // recognise it by device and inode and refuse without touching it, which the size below
  // confirms.
  const BVPtr<BVFile> same = BVNew<BVFile>(spec, BVFile::kWrite);
  EXPECT_ERROR(BVError::ArgErr, doc.Save(same.Get()));
  EXPECT_EQ(std::filesystem::file_size(path), old.size());

  // Through BVNewFile the path of the open file is allowed. The second pass shows that the
  // document can still read its data after the file at that path was replaced.
  for (int i = 0; i < 2; ++i) {
    BVNewFile file(spec);
    doc.Save(&file);
    file.Complete();
    PDFDoc again;
    const BVPtr<BVFile> saved = BVNew<BVFile>(spec, BVFile::kRead);
    again.Open(saved);
    EXPECT_EQ(ReadData(again.GetObject(2)), "data");
  }
  // An update may be added to the file itself, also through the stream that it is read from.
  {
    const BVPtr<BVFile> both = BVNew<BVFile>(spec, BVFile::kReadWrite);
    PDFDoc updated;
    updated.Open(both);
    // At the start the stream would overwrite what is still to be read. At or behind the old end,
    // as below, Save accepts it.
    EXPECT_ERROR(BVError::ArgErr, (both->Seek(0, BVStream::kFromStart), updated.Save(both.Get())));
    const PDFObj copy = updated.AddObject(updated.GetObject(2));
    both->Seek(0, BVStream::kFromEnd);
    updated.Save(both.Get(), PDFDoc::kIncremental);
    // Closed first, so that the new stream sees the complete file.
    both->Close();
    PDFDoc again;
    const BVPtr<BVFile> saved = BVNew<BVFile>(spec, BVFile::kRead);
    again.Open(saved);
    EXPECT_EQ(ReadData(again.GetObject(copy.GetObjNum())), "data");
  }
}

}  // namespace
