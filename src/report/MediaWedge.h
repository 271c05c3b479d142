// Media wedges: small pages, such as colour strips or labels, that a conversion puts beside the
// edges of the pages of a document. A wedge comes from a PDF or image file, or is a text about the
// conversion; it is loaded when it is placed for the first time. One thread at a time.
#pragma once

#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"
#include "pdf/document/PageRange.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Geometry.h"

// What the names of their forms begin with, among the resources of a page.
inline constexpr char kPDFMediaWedgeName[] = "MediaWedge";

// A value; copies share the loaded page.
class BVMediaWedge {
 public:
  enum Position : i32 { kAnywhere = -1, kBottom = 0, kRight = 1, kTop = 2, kLeft = 3 };

  void ReadFromDataBase(const BVDataBase& store);
  void WriteToDataBase(BVDataBase& store) const;

  // A new file takes the place of the text, and of what was loaded.
  void SetSpec(const BVFileSpec& file);
  const BVFileSpec& GetSpec() const { return file_; }
  void SetText(const BVString& text) { text_ = text; }
  // The edge where it is tried first. Left is the last one, and the one for kAnywhere.
  void SetPosition(i32 position) { position_ = position; }
  i32 GetPosition() const { return position_; }
  // Whether its colours are converted with those of the document.
  void SetConvert(bool convert) { convert_ = convert; }
  bool IsConverted() const { return convert_; }
  void SetActive(bool isActive) { isActive_ = isActive; }  // no other is placed
  bool IsActive() const { return isActive_; }
  // What a text may name, such as "$JobName": the options of the conversion.
  void SetValues(const BVDataBase& values) { values_ = values; }
  // Whether a text must bring its font, as the documents of some standards do.
  void SetBringsFont(bool bringsFont) { bringsFont_ = bringsFont; }

  // Makes the page, unless that was done. Nothing is loaded from a file of any other kind, which is
  // error 3.
  void Load();
  PDFDoc* GetDocument() const { return doc_.GetOrNull(); }
  // Of the page as people see it, in points.
  double GetWidth() const { return width_; }
  double GetHeight() const { return height_; }
  double GetLeft() const { return left_; }
  double GetBottom() const { return bottom_; }
  // From the units of its contents, which may lie on their side.
  const PDFMatrix& GetView() const { return view_; }

 private:
  BVPtr<PDFDoc> MakeLabel() const;
  BVPtr<PDFDoc> LoadFile() const;

  BVFileSpec file_;
  BVPtr<PDFDoc> doc_;
  BVString text_;
  i32 box_ = -1;  // kept for whoever wrote it
  i32 position_ = kAnywhere;
  bool convert_ = false, isActive_ = false, bringsFont_ = false;
  double width_ = -1, height_ = -1, left_ = -1, bottom_ = -1;
  PDFMatrix view_;
  BVDataBase values_;
};

// The wedges of a conversion, in the order in which they are placed.
class BVMediaWedgePlacement : public BVObject {
 public:
  void Add(const BVMediaWedge& wedge) { wedges_.Add(wedge); }
  const BVArray<BVMediaWedge>& GetWedges() const { return wedges_; }
  void ReadFromDataBase(const BVDataBase& store);
  void WriteToDataBase(BVDataBase& store) const;

  // On the pages that the range selects. With `enlarge` their boxes grow around the wedges. One
  // that fits at no edge is error 42, and those before it stay.
  void PlaceOnPages(PDFDoc* doc, const PDFPageRange& range, bool enlarge, const BVDataBase& values);
  void PlaceOnPage(PDFDoc* doc, const PDFObj& page, bool enlarge);

 private:
  BVArray<BVMediaWedge> wedges_;
};
