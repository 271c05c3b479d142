// The tables of a report as XML; what stands outside of tables is left out. In the simple form rows
// become elements with their cells as attributes. With the option "Style.XML" = "Extended" cells
// become elements, whose names and attributes producers set right before they write one, by options
// with "XML." in front; that form is kept as a document until WriteToFile. Tables do not nest.
#pragma once

#include "report/DocWriter.h"

class BVTinyXMLWriter;
class TiXmlElement;

class BVXMLWriter : public BVDocWriter {
 public:
  BV_CLASS_NAME(BVXMLWriter, BVDocWriter)

  // The option "Flags".
  enum Flags : u32 {
    kByColumn = 2,  // an entry for each column, which gets a cell from every row
    kSkipFirstRow = 4,
    kSkipFirstColumn = 8,
    kGroupItems = 16,  // a cell starts an entry, unless the last one bears the same attributes
  };

  BVXMLWriter();
  ~BVXMLWriter() override;

  void WriteToFile(const BVFileSpec& file) override;
  void Begin() override;
  void End() override;
  void Text(const BVString& text) override;
  void NewPage(i32 space = -1) override {}
  void BeginTable(i32 columns) override;
  void BeginTableCell() override;
  void EndTableCell() override;
  void EndTable() override;
  void Link(const BVString& label, const BVString& text) override { Text(text); }

  virtual BVString EscapeText(const BVString& text);
  // Attributes as MakeAttribute writes them.
  virtual void AddAttributes(TiXmlElement* element, const BVString& list);
  // Whether an element is an entry with the attributes that the options ask for now.
  virtual bool MatchAttributes(TiXmlElement* element);

 private:
  void WriteRow();
  void TakeAttributes(TiXmlElement* element, BVTextRef option);  // and empties the option
  bool IsFirstDataRow() const { return row_ == ((flags_ & kSkipFirstRow) ? 1 : 0); }
  TiXmlElement* AddEntry();
  TiXmlElement* FindEntry();
  TiXmlElement* AddCell(TiXmlElement* parent, const BVString& text);

  bool isExtended_ = false;
  u32 flags_ = 0;
  i32 columns_ = 0, column_ = 0, row_ = 0;
  BVString tableName_, entryName_;
  BVArray<BVString> rowValues_;  // of the simple form

  // The extended form. Elements belong to the document.
  BVPtr<BVTinyXMLWriter> document_;
  TiXmlElement* root_ = nullptr;
  TiXmlElement* table_ = nullptr;
  TiXmlElement* cell_ = nullptr;    // with items, while it is open
  BVArray<TiXmlElement*> entries_;  // null for what is skipped
  BVArray<BVString> cellNames_;
  bool isCellOpen_ = false;
  i32 textsInCell_ = 0;
};
