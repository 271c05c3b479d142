/*
 * Feeds damaged PDF files to PDFDoc and checks what can still be read from them. The text of a
 * file is put together in memory with a known fault in it. It is then opened through Scan, which
 * searches the bytes for objects, or through OpenForgiving and OpenAndRepair with a mode that
 * tries the table of offsets first. Objects are asked for after the opening, because damage to one
 * must leave its neighbours readable. Where a number occurs twice, the expected value follows from
 * the order in the file.
 */
#include "base/core/Error_test.h"
#include "pdf/object/Doc_test.h"

namespace {

void Scan(PDFDoc& doc, const std::string& file) {
  doc.OpenAndRepair(MakeInput(file), PDFDoc::kByScan);
}

// One "1 0 obj" stands in a comment line and another inside the data of stream 5. Neither may
// replace the catalog, so the scan has to skip both places. The catalog lacks its endobj and ends
// where the next object begins.
TEST(PDFRepair, FindsObjectsWithoutAnyTable) {
  PDFDoc doc;
  Scan(doc,
       "%PDF-1.7\n%\xE2\xE3 1 0 obj\n"
       "3 0 obj(first)endobj )garbage( 17 << [\n"
       "1 0 obj<</Type/Catalog/A 3 2 R>>\n"  // its end was forgotten
       "5 1 obj" +
           MakeStreamObject("", "1 0 obj (data) endobj") +
           "endobj\n"
           "3 2 obj(last)endobj 0 0 obj(none)endobj");
  EXPECT_EQ(doc.GetRootNumber(), 1u);
  EXPECT_EQ(doc.GetRoot().DictGet(doc.InternName("A")).GetString(), "last");
  // Number 3 is defined twice, and the later object wins together with its generation 2.
  EXPECT_EQ(doc.MakeRef(3).GetGen(), 2u);
  EXPECT_EQ(ReadData(doc.GetObject(5)), "1 0 obj (data) endobj");
  // The highest number is 5, and counting starts at 0, hence 6. Numbers 2 and 4 are the two that
  // RemoveFreeEntries finds below.
  EXPECT_EQ(doc.GetObjectCount(), 6);
  EXPECT_EQ(doc.MakeRef(5).GetGen(), 1u);
  EXPECT_EQ(doc.GetVersion(), "1.7");
  EXPECT_EQ(doc.RemoveFreeEntries(), 2);  // the numbers that no object has
}

// Each length is an object behind its stream, so the scan meets the data first. Length 5 covers
// "data" and the CR, and endstream follows after the LF, so the CR is data. Length 99 leads past
// the end and object 7 does not exist. In both cases the data end before the line end in front of
// endstream.
TEST(PDFRepair, LineEndsBelongToTheDataWhenTheLengthSaysSo) {
  PDFDoc doc;
  Scan(doc,
       "%PDF-1.4\n1 0 obj<</Type/Catalog>>endobj\n"
       "2 0 obj<</Length 3 0 R>>stream\ndata\r\nendstream endobj 3 0 obj 5 endobj\n"
       "4 0 obj<</Length 5 0 R>>stream\ndata\r\nendstream endobj 5 0 obj 99 endobj\n"
       "6 0 obj<</Length 7 0 R>>stream\ndata\r\nendstream endobj");
  EXPECT_EQ(ReadData(doc.GetObject(2)), "data\r");
  EXPECT_EQ(doc.GetObject(2).DictGet("Length"_pdf).GetInt(), 5);
  EXPECT_EQ(ReadData(doc.GetObject(4)), "data");
  EXPECT_EQ(ReadData(doc.GetObject(6)), "data");
}

TEST(PDFRepair, UnpacksObjectStreamsAndReadsTrailers) {
  PDFDoc doc;
  // The three pairs take 14 bytes, which is the value of First. The catalog is 17 bytes long and
  // "(old 2)" is 7, which gives the offsets 0, 17 and 24.
  const std::string packed = "1 0 2 17 3 24 <</Type/Catalog>>(old 2)(old 3)";
  Scan(doc, "%PDF-1.5\n3 0 obj(older 3)endobj 7 0 obj" +
                MakeStreamObject("/Type/ObjStm/N 3/First 14", packed) + "endobj 9 0 obj" +
                MakeStreamObject("/Type/ObjStm/N 1/First 4/Filter/FlateDecode", "damaged") +
                "2 0 obj(new 2)endobj 8 0 obj" +
                MakeStreamObject("/Type/XRef/Root 1 0 R/ID[(id)]", "damaged") + "endobj");
  EXPECT_EQ(doc.GetRoot().GetType(), PDFObj::kDict);
  // A packed object counts as standing where its object stream stands. Stream 7 comes after "older
  // 3" but before "new 2", so it wins for number 3 and loses for number 2.
  EXPECT_EQ(doc.GetObject(2).GetString(), "new 2");
  EXPECT_EQ(doc.GetObject(3).GetString(), "old 3");
  // The data of the cross-reference stream are unreadable, but its dictionary still serves as a
  // trailer.
  EXPECT_EQ(doc.GetID().ArrayAt(0).GetString(), "id");
}

// The 3 sticks to the endobj before it, dictionary 4 has a key without a value, array 5 an
// incomplete reference, and string 7 no end. Objects 2, 3 and 6 must come through regardless.
TEST(PDFRepair, OneOddObjectCostsNoOther) {
  PDFDoc doc;
  Scan(doc,
       "%PDF-1.4\n1 0 obj<</Type/Catalog>>endobj\n"
       "2 0 obj<</Length 3>>stream\nabc\nendstream\nendobj3 0 obj(stuck)endobj\n"
       "4 0 obj<</A/B/C>>endobj 5 0 obj[1 R]endobj 6 0 obj(good)endobj 7 0 obj(cut off");
  EXPECT_EQ(ReadData(doc.GetObject(2)), "abc");
  EXPECT_EQ(doc.GetObject(3).GetString(), "stuck");
  EXPECT_EQ(doc.GetObject(6).GetString(), "good");

  // The same inside an object stream, where the odd dictionary of 10 bytes lies at 17 and the good
  // string at 27.
  const std::string packed = "1 0 2 17 3 27 <</Type/Catalog>><</A/B/C>>(good)";
  Scan(doc, "%PDF-1.5\n7 0 obj" + MakeStreamObject("/Type/ObjStm/N 3/First 14", packed) + "endobj");
  EXPECT_EQ(doc.GetObject(3).GetString(), "good");
}

// Two entries that lead to each other's objects, and a value that cannot be read.
TEST(PDFRepair, ForgivingOpening) {
  std::string file =
      MakePDF({"<</Type/Catalog/A 2 0 R/B 3 0 R>>", "(two)", "(three)", std::string(600, '[')});
  {
    PDFDoc doc;
    // False says that no repair took place. The 600 open brackets of object 4 cost only that
    // object, which reads as null and is noted as damaged.
    EXPECT_FALSE(doc.OpenForgiving(MakeInput(file)));
    EXPECT_EQ(doc.GetObject(2).GetString(), "two");
    EXPECT_TRUE(doc.GetObject(4).IsNull());
    EXPECT_EQ(doc.GetDamagedObjects(), std::set<u32>{4});
  }
  // "xref\n0 5\n" has 9 bytes and an entry has 20, so these are the entries of objects 2 and 3.
  // The 0 in the search keeps it from stopping at startxref.
  const size_t table = file.rfind("xref\n0") + 9, second = table + 20 * 2, third = second + 20;
  std::swap_ranges(file.begin() + static_cast<long>(second),
                   file.begin() + static_cast<long>(third),
                   file.begin() + static_cast<long>(third));
  for (const bool all : {false, true}) {
    PDFDoc doc;
    if (all) {
      doc.OpenAndRepair(MakeInput(file), PDFDoc::kByXrefOrScan);
    } else {
      EXPECT_TRUE(doc.OpenForgiving(MakeInput(file)));
    }
    // Trusting the swapped offsets would give "three" here.
    EXPECT_EQ(doc.GetObject(2).GetString(), "two");
    EXPECT_EQ(doc.GetObject(3).GetString(), "three");
  }
}

// Other programs read such objects as well.
TEST(PDFRepair, StrayWordsCostNoMoreThanThemselves) {
  const char* const damaged[] = {
      "<</N 1 5 /Kids[/Page]>>",      "<</N 1 3 0 R/Kids[/Page]>>", "<<(x)/N 1/Kids[/Page]>>",
      "<</N 1/Kids[/Page]/C>>",       "<</N 1/Kids[/Page] word>>",  "<</N 1 2 x R/Kids[/Page]>>",
      "<</N 1/Kids[/Page]/C 2 x R>>", "<</N 1/Kids[/Page]",         "<</N 1/Kids[/Page",
      "<< <</N 1/Kids[/Page]>>",      "<< <</N 1/Kids[/Page]>> >>", "<</N 1]/Kids[/Page]>>",
      "<</N 1/Kids[/Page]]>>",        "<</N 1/Kids[/Page>>",        "<</N 1/Kids[/Page<</A 1]>>",
  };
  for (const char* const text : damaged) {
    // The odd dictionary is object 1 in one pass, with a proper catalog behind it, and object 2 in
    // the other.
    for (const bool isCatalog : {false, true}) {
      SCOPED_TRACE(text);
      PDFDoc doc;
      const std::string catalog = "<</Type/Catalog/First 2 0 R>>";
      doc.OpenForgiving(MakeInput(isCatalog ? MakePDF({text, catalog}) : MakePDF({catalog, text})));
      const PDFObj object = doc.GetObject(isCatalog ? 1 : 2);
      ASSERT_EQ(object.GetType(), PDFObj::kDict);
      EXPECT_EQ(object.DictGet("N"_pdf).GetInt(), 1);
      EXPECT_TRUE(object.DictGet("Kids"_pdf).ArrayAt(0).IsName("Page"_pdf));
      // As object 2 it is noted as damaged even though its values could be recovered.
      EXPECT_EQ(doc.GetDamagedObjects(), isCatalog ? std::set<u32>{} : std::set<u32>{2});
    }
  }
  PDFDoc doc;
  doc.OpenForgiving(MakeInput(MakePDF({"<</Type/Catalog>>", "<</N 1 > stream\nabc\nendstream"})));
  EXPECT_EQ(ReadData(doc.GetObject(2)), "abc");
}

// A number with other bytes right before it has the lower rank, and position decides only between
// equals. So "new two" beats "two", while the plain 13 beats the later v13. The packed 15 also
// beats the later v15.
TEST(PDFRepair, NumbersThatOtherBytesStickToCountForLessThanOthers) {
  PDFDoc doc;
  Scan(doc,
       "%PDF-1.5\n1 0 obj<</Type/Catalog>>endobj\n"
       "part2 0 obj(two)endobj part2 0 obj(new two)endobj\n"
       "13 0 obj(13)endobj v13 0 obj(3)endobj\n"
       "v114 0 obj(14)endobj 114 0 obj(114)endobj\n"
       "20 0 obj" +
           MakeStreamObject("/Type/ObjStm/N 1/First 4", "15 0(15)") + "endobj v15 0 obj(5)endobj");
  const struct {
    u32 number;
    const char* text;
  } kExpected[] = {{2, "new two"}, {13, "13"}, {114, "114"}, {15, "15"}};
  for (const auto& [number, text] : kExpected) {
    EXPECT_EQ(doc.GetObject(number).GetString(), text) << number;
  }
}

TEST(PDFRepair, TriesTheTableFirst) {
  std::string file = MakePDF({"<</Type/Catalog>>", "(two)"});
  PDFDoc doc;
  doc.OpenAndRepair(MakeInput(file), PDFDoc::kByXref);
  EXPECT_EQ(doc.GetObject(2).GetString(), "two");
  // The replacement has the same length, so the offsets of the objects stay as they were.
  file.replace(file.rfind("xref\n0"), 4, "xxxx");
  EXPECT_ERROR(BVError::PDFError, doc.OpenAndRepair(MakeInput(file), PDFDoc::kByXref));
  doc.OpenAndRepair(MakeInput(file), PDFDoc::kByXrefOrScan);
  EXPECT_EQ(doc.GetObject(2).GetString(), "two");
  const struct {
    const char *text, *reason;
  } kHopeless[] = {{"", "The file is empty"},
                   {"<html>Not found", "This is no PDF document"},
                   {"%PDF-1.4\n1 0 obj(x)endobj", "The file has no catalog"},
                   {"%PDF-1.4\n1 0 obj<</Type/Catalog", "The file has no catalog"}};
  for (const auto& [text, reason] : kHopeless) {
    EXPECT_ERROR(BVError::PDFError, doc.OpenAndRepair(MakeInput(text), PDFDoc::kByXrefOrScan));
    // The error code is the same in all four cases, so only the message tells them apart.
    EXPECT_STREQ(BVError::GetLastError().GetMessage(), reason);
  }
}

// Not even one that is read after others were added, and no number gets too high by that.
TEST(PDFRepair, NothingTakesThePlaceOfWhatIsMissing) {
  std::string file = MakePDF({"<</Type/Catalog/N 5 0 R/Lost 8388607 0 R>>", "[3 0 R 4 0 R 5 0 R]"});
  for (const bool isRepaired : {false, true}) {
    // The second pass breaks the table, so the same rules are checked after a scan.
    if (isRepaired) file.replace(file.rfind("xref\n0"), 4, "xxxx");
    PDFDoc doc;
    EXPECT_EQ(doc.OpenForgiving(MakeInput(file)), isRepaired);
    EXPECT_EQ(doc.IsRepaired(), isRepaired);
    u32 last = 0;
    for (i32 i = 0; i < 4; ++i) last = doc.NewInt(true, i).GetObjNum();
    // Counting on from the lost reference would give 8388608 and more.
    EXPECT_LT(last, 10u);
    EXPECT_TRUE(doc.GetRoot().DictGet("N"_pdf).IsNull());
    // Object 2 is read here for the first time in this test. An integer added above must not show
    // up behind its references.
    for (i32 i = 0; i < 3; ++i) EXPECT_TRUE(doc.GetObject(2).ArrayAt(i).IsNull()) << i;
  }
}

}  // namespace
