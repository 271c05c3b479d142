/*
 * Turns a report's tables into XML in one of two ways, which Begin picks from an option. The
 * simple form appends text: Text gathers a row in rowValues_, and EndTableCell has WriteRow put it
 * out behind the last column. The extended form builds a tinyxml tree, in which BeginTableCell and
 * FindEntry choose the entry, AddCell adds to it and WriteToFile saves the whole. Both rely on
 * column_ and row_, so calls must come in the order Begin, BeginTable, cells, EndTable, End.
 */
#include "report/XMLWriter.h"

#include <tinyxml.h>

#include "base/core/ForeignText.h"
#include "base/io/NewFile.h"
#include "base/io/TinyXMLWriter.h"
#include "report/Markup.h"

namespace {

[[noreturn]] void RaiseUnexpected(i32 line) {
  BVRaise(BVError::UnexpectedErr, "BVDocWriter", line);
}

// Splits a token at its first "=": "a=b=c" gives the name "a" and the value "b=c". A token without
// one serves as both name and value.
struct Attribute {
  explicit Attribute(const BVString& token) {
    const BVString text = token.Unquote();
    const i32 equals = text.FindChar('=');
    name = equals < 0 ? text : text.Mid(0, equals);
    value = equals < 0 ? text : text.Mid(equals + 1);
  }

  BVString name, value;
};

// The name of an element or an attribute: other characters than letters, digits and ".-_:" become
// "_", and so does a first one that no name begins with.
BVString MakeXMLName(const BVString& name) {
  const BVString text = NameToUTF8(name);
  BVString result;
  for (i32 i = 0; i < text.GetLength(); ++i) {
    const char c = text.GetAt(i);
    // Bytes from 0x80 on are negative where char is signed; they belong to UTF-8 sequences and
    // must pass unbroken.
    const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c < 0;
    const bool isInner = (c >= '0' && c <= '9') || c == '.' || c == '-' || c == ':';
    // A digit, ".", "-" or ":" is kept but gets a "_" in front when it comes first: "1st <entry>"
    // becomes "_1st__entry_". An empty name stays empty, which callers test to choose a default.
    if (!isLetter && isInner && result.IsEmpty()) result += '_';
    result += isLetter || isInner ? c : '_';
  }
  return result;
}

}  // namespace

BVXMLWriter::BVXMLWriter() = default;
BVXMLWriter::~BVXMLWriter() = default;

BVString BVXMLWriter::EscapeText(const BVString& text) {
  return EscapeMarkup(text);
}

void BVXMLWriter::Begin() {
  ClearOutput();
  isExtended_ = GetOption("Style.XML") == "Extended";
  column_ = row_ = 0;
  table_ = cell_ = nullptr;
  isCellOpen_ = false;
  entries_.RemoveAll();
  if (!isExtended_) return AppendText("<?xml version=\"1.0\" ?>\n<doc>\n");
  document_ = BVNew<BVTinyXMLWriter>();
  document_->AddDeclaration("1.0", "UTF-8", BVString());
  root_ = document_->NewRootElement(MakeXMLName(GetOption("DocName", "doc")));
  TakeAttributes(root_, "AttList");
}

void BVXMLWriter::End() {
  if (!isExtended_) AppendText("</doc>\n");
}

void BVXMLWriter::WriteToFile(const BVFileSpec& spec) {
  if (!isExtended_) return BVDocWriter::WriteToFile(spec);
  const BVString definition = GetOption("DTD");
  if (definition.IsEmpty()) return document_->SaveFile(spec);
  const BVString text = document_->ToString();
  const char kEnd[] = "?>\n";
  // sizeof counts the closing zero, so 3 is added and the text is cut right behind "?>\n". The
  // definition gets a line break in front and two behind it, less those it brings along.
  const i32 place = text.Find(kEnd, text.Find("<?xml")) + static_cast<i32>(sizeof kEnd) - 1;
  BVString inserted = definition.GetAt(0) == '\n' ? definition : "\n" + definition;
  inserted += definition.GetAt(definition.GetLength() - 1) == '\n' ? "\n" : "\n\n";
  BVNewFile file(spec);
  BVStream::WriteString(&file, text.Mid(0, place) + inserted + text.Mid(place));
  file.Complete();
}

void BVXMLWriter::BeginTable(i32 columns) {
  tableName_ = GetOption("TableName", "Table");
  columns_ = columns;
  column_ = row_ = 0;
  if (isExtended_) {
    if (!root_) RaiseUnexpected(__LINE__);
    cellNames_ = GetOption("CellNames").Split();
    entryName_ = MakeXMLName(GetOption("EntryName"));
    // The end of the last table has emptied the option.
    table_ = document_->AddElement(tableName_.IsEmpty() ? "Table" : MakeXMLName(tableName_), root_);
    return TakeAttributes(table_, "AttList");
  }
  if (tableName_.IsEmpty()) return;
  const BVString attributes = GetOption("TableAttributes");
  AppendText("<" + tableName_);
  if (!attributes.IsEmpty()) AppendText(" " + attributes);
  AppendText(BVString::Format(" columns=\"%d\">\n", columns));
  rowValues_.RemoveAll();
  rowValues_.SetSize(columns);
}

void BVXMLWriter::EndTable() {
  if (!isExtended_) {
    rowValues_.RemoveAll();
    if (!tableName_.IsEmpty()) AppendText("</" + tableName_ + ">\n");
    tableName_ = BVString();
    return;
  }
  if (!table_) return;
  // An element that has got nothing inside is taken out again. RemoveChild deletes it, so table_
  // must not be used after this.
  if (!table_->FirstChild()) root_->RemoveChild(table_);
  table_ = nullptr;
  entries_.RemoveAll();
  // These options hold for one table. "Flags" is not among them and stays as it is for the next.
  for (const char* option : {"EntryName", "CellName", "TableName", "CellNames", "Entry.AttList"}) {
    SetOption(option, BVString());
  }
}

// The simple form.

void BVXMLWriter::WriteRow() {
  BVString format = "<$RowElementName";
  BVDataBase values;
  bool isEmpty = true;
  for (i32 i = 0; i < columns_; ++i) {
    // For two columns the format asks for $ColElementName0="$0" and $ColElementName1="$1", which
    // "Gamma" and "2.2" turn into key="Gamma" val="2.2". From the third column on the names are
    // val2, val3 and so on.
    const BVString name = BVString::Format("ColElementName%d", i);
    format += BVString::Format(" $ColElementName%d=\"$%d\"", i, i);
    values.SetString(name, i == 0   ? GetOption(name, "key")
                           : i == 1 ? GetOption(name, "val")
                                    : BVString::Format("val%d", i));
    values.SetString(BVString().FromInt(i), EscapeText(rowValues_.GetAt(i)));
    isEmpty &= rowValues_.GetAt(i).IsEmpty();
  }
  if (isEmpty || tableName_.IsEmpty()) return;
  values.SetString("RowElementName", GetOption("RowElementName", "Entry"));
  // Cell texts go in as values and not as part of the format, so a "$1" in a cell is not expanded.
  const BVString row = GetOption("RowFormat", format + "/>\n").ExpandVariables(values);
  AppendText(row);
  if (row.IsEmpty() || row.GetAt(row.GetLength() - 1) != '\n') AppendText("\n");
}

// The extended form.

void BVXMLWriter::AddAttributes(TiXmlElement* element, const BVString& list) {
  for (const BVString& token : list.Split()) {
    const Attribute attribute(token);
    document_->SetAttribute(MakeXMLName(attribute.name.TrimChars(" ")),
                            attribute.value.TrimChars(" "), element);
  }
}

void BVXMLWriter::TakeAttributes(TiXmlElement* element, BVTextRef option) {
  AddAttributes(element, GetOption(option));
  SetOption(BVString(option.GetData(), option.GetLength()), BVString());
}

bool BVXMLWriter::MatchAttributes(TiXmlElement* element) {
  if (!element || entryName_ != element->Value()) return false;
  for (const BVString& token : GetOption("Entry.AttList").Split()) {
    const Attribute attribute(token);
    if (document_->GetAttribute(element, attribute.name) != attribute.value) return false;
  }
  return true;
}

TiXmlElement* BVXMLWriter::AddEntry() {
  entries_.Add(document_->AddElement(entryName_, table_));
  return entries_.Last();
}

void BVXMLWriter::BeginTableCell() {
  if (!isExtended_) {
    rowValues_.ElementAt(column_) = BVString();
    return;
  }
  if (!table_) RaiseUnexpected(__LINE__);
  flags_ = static_cast<u32>(GetIntOption("Flags", "0"));
  entryName_ = MakeXMLName(GetOption("EntryName"));
  isCellOpen_ = true;
  textsInCell_ = 0;
  const i32 firstColumn = (flags_ & kSkipFirstColumn) ? 1 : 0;
  // Row by row, an entry starts at the first column that is written; by column, FindEntry makes
  // the entries when a text comes.
  if ((flags_ & kByColumn) || entryName_.IsEmpty() || column_ != firstColumn) return;
  if (row_ == 0 && (flags_ & kSkipFirstRow)) return entries_.Add(nullptr);
  const bool goesOn =
      (flags_ & kGroupItems) && !entries_.IsEmpty() && MatchAttributes(entries_.Last());
  AddAttributes(goesOn ? entries_.Last() : AddEntry(), GetOption("Entry.AttList"));
}

// The element that the open cell belongs to; null where nothing is written.
TiXmlElement* BVXMLWriter::FindEntry() {
  if (flags_ & kByColumn) {
    if (entryName_.IsEmpty()) RaiseUnexpected(__LINE__);
    // Entries are made up to this column during the first data row, so that an index in entries_
    // is a column, even if earlier cells had no text. With kSkipFirstColumn index 0 holds null,
    // which makes Text drop that column in later rows too.
    while (IsFirstDataRow() && entries_.GetCount() <= column_) {
      if (entries_.IsEmpty() && (flags_ & kSkipFirstColumn)) {
        entries_.Add(nullptr);
      } else {
        AddEntry();
      }
    }
    TiXmlElement* entry = entries_.GetAt(column_);
    if (entry) AddAttributes(entry, GetOption("Entry.AttList"));
    return entry;
  }
  if (entryName_.IsEmpty()) return table_;
  if (!entries_.IsEmpty() && !entries_.Last()) RaiseUnexpected(__LINE__);
  // A change of the entry name within a row starts another entry in the middle of it.
  if (entries_.IsEmpty() || entryName_ != entries_.Last()->Value()) AddEntry();
  return entries_.Last();
}

// Writes the text into the cell's element, or into an item of it; answers that element, or null for
// an empty text, which leaves none.
TiXmlElement* BVXMLWriter::AddCell(TiXmlElement* parent, const BVString& text) {
  BVString name = GetOption("CellName");
  if (name.IsEmpty() && column_ < cellNames_.GetCount()) name = cellNames_[column_];
  name = MakeXMLName(name);
  const BVString itemName = MakeXMLName(GetOption("TagName"));
  if (itemName.IsEmpty()) {
    if (text.IsEmpty()) return nullptr;
    return document_->AddTextElement(name.IsEmpty() ? "Cell" : name, text, parent);
  }
  // The first item makes the cell's element and later ones join it, until EndTableCell clears
  // cell_. Without a name for the cell its items stand right in the parent.
  if (!cell_) cell_ = name.IsEmpty() ? parent : document_->AddElement(name, parent);
  TakeAttributes(document_->AddTextElement(itemName, text, cell_), "Item.AttList");
  return cell_;
}

void BVXMLWriter::Text(const BVString& text) {
  if (!isExtended_) {
    // Outside of tables rowValues_ is empty, which is how titles and the like are dropped.
    if (column_ < rowValues_.GetCount()) rowValues_.ElementAt(column_) += text;
    return;
  }
  if (!table_) return;
  if (!isCellOpen_) {
    // Text between cells goes into the last entry, or into the table itself if entries have no
    // name. No EndTableCell follows, so cell_ is cleared here.
    TiXmlNode* last = entryName_.IsEmpty() ? nullptr : table_->LastChild();
    AddCell(last ? last->ToElement() : table_, text);
    cell_ = nullptr;
    return;
  }
  if (row_ == 0 && (flags_ & kSkipFirstRow)) return;
  if (column_ == 0 && (flags_ & kSkipFirstColumn) && !(flags_ & kByColumn)) return;
  if (TiXmlElement* entry = FindEntry()) {
    TiXmlElement* cell = AddCell(entry, text);
    if (textsInCell_ == 0) TakeAttributes(cell, "AttList");
  }
  ++textsInCell_;
  SetOption("TagName", BVString());
}

void BVXMLWriter::EndTableCell() {
  const bool isLast = column_ >= columns_ - 1;
  if (!isExtended_ && isLast) WriteRow();
  cell_ = nullptr;
  isCellOpen_ = false;
  // column_ and row_ stand still here, so BeginTableCell takes the next cell for the start of a
  // row again and asks MatchAttributes whether the last entry goes on.
  if (isExtended_ && (flags_ & kGroupItems)) return;
  column_ = isLast ? 0 : column_ + 1;
  row_ += isLast;
}
