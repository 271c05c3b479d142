/*
 * Checks both XML forms. Simple output is compared as text or read back; extended output is kept
 * as a document, so WriteAndRead ends the report, saves it to a temporary file, loads that and has
 * Describe shorten the tree to one line. The fixture ExtendedXML sets the options that Begin reads
 * and then calls it, so its tests start with an open report.
 */
#include "report/XMLWriter.h"

#include <tinyxml.h>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/io/TinyXMLWriter.h"

namespace {

// An element and all below it, in short.
BVString Describe(const TiXmlElement* element) {
  // Attributes follow the name after blanks, text after a colon and children in brackets, as in
  // "Tone(Value:10, Gain:3)". The recursion stops at an element without child elements.
  BVString text = element->Value();
  for (const TiXmlAttribute* a = element->FirstAttribute(); a; a = a->Next()) {
    text += BVString(" ") + a->Name() + "=" + a->Value();
  }
  if (element->GetText()) text += BVString(":") + element->GetText();
  const TiXmlElement* child = element->FirstChildElement();
  if (!child) return text;
  text += "(";
  for (; child; child = child->NextSiblingElement()) {
    text += Describe(child) + (child->NextSiblingElement() ? ", " : ")");
  }
  return text;
}

// The document that an XML reader finds in the file.
BVString WriteAndRead(BVXMLWriter& writer, BVString* file = nullptr) {
  const BVFileSpec spec = BVFileSpec::MakeTemporary("report", BVFileSpec::kXML);
  BVFileRemover remover;
  remover.Add(spec);
  // End is called here, since the simple form is well-formed only with its closing line; tests
  // that use this helper leave that call to it.
  writer.End();
  writer.WriteToFile(spec);
  BVTinyXMLWriter reader;
  reader.LoadFile(spec.GetPath());
  EXPECT_FALSE(reader.HasError());
  if (file) *file = reader.ToString();
  return reader.GetRootElement() ? Describe(reader.GetRootElement()) : BVString();
}

void WriteRows(BVDocWriter& writer, i32 columns, std::initializer_list<const char*> cells) {
  writer.BeginTable(columns);
  for (const char* cell : cells) writer.TextCell(cell);
  writer.EndTable();
}

TEST(XMLWriter, SimpleForm) {
  BVXMLWriter writer;
  writer.Begin();
  writer.Title("Left out");
  WriteRows(writer, 2, {"Gamma", "2.2", "", "", "a&<\"\x01", "\xC3\xA9"});
  EXPECT_EQ(writer.GetOutputText(),
            "<?xml version=\"1.0\" ?>\n<doc>\n<Table columns=\"2\">\n"
            "<Entry key=\"Gamma\" val=\"2.2\"/>\n"
            "<Entry key=\"a&amp;&lt;&quot;\" val=\"\xC3\xA9\"/>\n</Table>\n");
  // $0 is the first cell, whose own "$1" must come out as it is, while $9 stands for no column and
  // stays. The line break that the format lacks is added.
  writer.SetOption("XML.RowFormat", "<$(RowElementName) n=\"$0\" $9=\"\"/>");
  WriteRows(writer, 3, {"$1", "x", "y"});
  EXPECT_GE(writer.GetOutputText().Find("<Entry n=\"$1\" $9=\"\"/>\n"), 0);
  EXPECT_ERROR(7, writer.BeginTableCell());
}

TEST(XMLWriter, ReadBack) {
  BVXMLWriter writer;
  writer.Begin();
  WriteRows(writer, 3, {"a&<\"\x01", "\xC3\xA9", "\x8E"});
  EXPECT_EQ(WriteAndRead(writer),
            "doc(Table columns=3(Entry key=a&<\" val=\xC3\xA9 val2=\xC3\xA9))");
}

class ExtendedXML : public ::testing::Test {
 protected:
  void SetUp() override {
    // Begin reads these options, so they must be set before it; "AttList" goes to the root element
    // here.
    writer.SetOption("Style.XML", "Extended");
    writer.SetOption("XML.DocName", "Report");
    writer.SetOption("XML.AttList", MakeAttribute("note", "a \"b\" & c"));
    writer.Begin();
  }
  BVXMLWriter writer;
};

TEST_F(ExtendedXML, RowsBecomeEntries) {
  writer.SetOption("XML.EntryName", "Patch");
  writer.SetOption("XML.CellNames", "L a b");
  // The empty fifth cell writes no element, yet the sixth is still named "b" by its column.
  WriteRows(writer, 3, {"1", "2", "3", "4", "", "<6>"});
  // The default "kept" does not come back: EndTable has set the option to an empty string, which
  // differs from an option never set. The next table therefore has no entries, and its cell falls
  // back to the name "Cell".
  EXPECT_EQ(writer.GetOption("EntryName", "kept"), "");
  WriteRows(writer, 1, {"plain"});
  WriteRows(writer, 1, {""});
  EXPECT_EQ(WriteAndRead(writer),
            "Report note=a \"b\" & c(Table(Patch(L:1, a:2, b:3), Patch(L:4, b:<6>)), "
            "Table(Cell:plain))");
}

TEST_F(ExtendedXML, NamesThatReadersTake) {
  writer.SetOption("XML.EntryName", "1st <entry>");
  writer.BeginTable(1);
  writer.NamedTextCell("a\xEF\xBF\xBE\xEF\xBF\xBF", "My cell (1)");
  writer.EndTable();
  EXPECT_EQ(WriteAndRead(writer), "Report note=a \"b\" & c(Table(_1st__entry_(My_cell__1_:a)))");
}

TEST_F(ExtendedXML, ColumnsBecomeEntries) {
  // 10 is kByColumn + kSkipFirstColumn: "Label" and "Cyan" are dropped, and "10" and "3", both
  // from column 1, meet in the first Tone.
  writer.SetOption("XML.Flags", "10");
  writer.SetOption("XML.EntryName", "Tone");
  writer.SetOption("XML.TableName", "Tones");
  writer.BeginTable(3);
  i32 cell = 0;
  for (const char* text : {"Label", "10", "50", "Cyan", "3", "12"}) {
    writer.NamedTextCell(text, cell++ < 3 ? "Value" : "Gain");
  }
  writer.EndTable();
  EXPECT_EQ(WriteAndRead(writer),
            "Report note=a \"b\" & c(Tones(Tone(Value:10, Gain:3), Tone(Value:50, Gain:12)))");
}

TEST_F(ExtendedXML, ItemsInCells) {
  writer.SetOption("XML.EntryName", "Patch");
  writer.BeginTable(2);
  writer.SetOption("XML.CellName", "Ink");
  // This must come after BeginTable, which would otherwise take "AttList" for the table's element.
  writer.SetOption("XML.AttList", MakeAttribute("type", "CMYK"));
  writer.BeginTableCell();
  for (const char* name : {"C", "M"}) {
    // Text empties both options, so each item sets them anew.
    writer.SetOption("XML.TagName", name);
    writer.SetOption("XML.Item.AttList", MakeAttribute("n", 1, "%.0f"));
    writer.Text("5");
  }
  writer.EndTableCell();
  writer.NamedTextCell("7", "L");
  writer.EndTable();
  EXPECT_EQ(WriteAndRead(writer),
            "Report note=a \"b\" & c(Table(Patch(Ink type=CMYK(C n=1:5, M n=1:5), L:7)))");
}

TEST_F(ExtendedXML, CellsGroupedByAttributes) {
  // 16 is kGroupItems: the second "Cyan" matches the entry before it and joins it, while "Black"
  // does not and starts another.
  writer.SetOption("XML.Flags", "16");
  writer.SetOption("XML.EntryName", "Ink");
  writer.BeginTable(2);
  for (const char* name : {"Cyan", "Cyan", "Black"}) {
    writer.SetOption("XML.Entry.AttList", MakeAttribute("name", name));
    writer.NamedTextCell("1", "V");
  }
  writer.EndTable();
  EXPECT_EQ(WriteAndRead(writer),
            "Report note=a \"b\" & c(Table(Ink name=Cyan(V:1, V:1), Ink name=Black(V:1)))");
}

TEST_F(ExtendedXML, DocumentTypeBehindTheDeclaration) {
  writer.SetOption("XML.DTD", "<!DOCTYPE Report>");
  BVString text;
  WriteAndRead(writer, &text);
  EXPECT_GE(text.Find("?>"), 0);
  EXPECT_GE(text.Find("<!DOCTYPE Report>"), 0);
  EXPECT_LT(text.Find("?>"), text.Find("<!DOCTYPE Report>"));
}

TEST_F(ExtendedXML, CellsNeedATable) {
  EXPECT_ERROR(2, writer.BeginTableCell());
  // By column a text needs an entry, and FindEntry raises the error when "EntryName" is empty.
  EXPECT_ERROR(2, [] {
    BVXMLWriter other;
    other.SetOption("XML.Flags", "2");
    other.SetOption("Style.XML", "Extended");
    other.Begin();
    other.BeginTable(1);
    other.TextCell("x");
  }());
}

}  // namespace
