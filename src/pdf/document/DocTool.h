// Builds PDF documents piece by piece: catalog, pages, resources, outline, links, images and forms.
// Works on a document that it is given, or on a new one whose pages all hang in one node. An owner
// of resources is a page or a form; null stands for all pages. Pages count from 0.
#pragma once

#include "pdf/object/DocHolder.h"

class BVFileSpec;
class BVPixMap;

class PDFDocTool {
 public:
  // How the samples of an image are stored. Any number above 5 counts as kDCT.
  enum ImageEncoding : i32 {
    kAutomatic = 0,  // a JPEG file as it is, small images without loss, large ones as JPEG
    kFileOrFlate = 1,
    kDCT = 2,
    kFlate = 3,
    kReference = 4,  // names the file, for whoever fills in the data later
    kPlain = 5,
  };

  explicit PDFDocTool(PDFDoc* doc = nullptr, bool adopt = false) : holder_(doc, adopt) {}

  PDFDoc* GetDocument() const { return holder_.GetDoc(); }
  void CreateCatalog();                                            // and notes the date
  void SetInfoString(const BVString& key, const BVString& value);  // an empty one removes the entry

  PDFObj GetPagesRoot();
  i32 GetPageCount();
  PDFObj GetPage(i32 index);  // outside of a new document null, outside of a given one error 7
  PDFObj AddPage(const BVString& content);  // at the end, with neither box nor resources

  // A value that names its colour space or its masks gets the resources themselves.
  void AddResource(const PDFObj& owner, const BVString& category, const BVString& name,
                   const PDFObj& value);
  PDFObj GetResource(const PDFObj& owner, const BVString& category, const BVString& name);
  // An object in PDF syntax, or object 1 of a whole file with all it refers to.
  PDFObj ParseObject(bool indirect, const BVString& text);

  void AddOutline(const BVString& title, i32 page, i32 x, i32 y);
  void AddLink(i32 page, i32 x1, i32 y1, i32 x2, i32 y2, i32 targetPage, i32 x, i32 y);

  // Both become resources and are answered as references. The file is the one that the image came
  // from, if there is one. Without the name of a colour space the image brings its own.
  PDFObj AddImage(const PDFObj& owner, const BVString& name, const BVFileSpec& file,
                  BVPixMap* image, const BVString& colorSpace, i32 encoding);
  PDFObj AddForm(const PDFObj& owner, const BVString& name, const BVString& content, double width,
                 double height);

 private:
  PDFObj GetOwner(const PDFObj& owner) { return owner.IsNull() ? GetPagesRoot() : owner; }
  PDFObj GetCategory(const PDFObj& owner, const BVString& category, bool create);
  void ResolveNamedResource(const PDFObj& value, const PDFObj& owner, PDFAtom key,
                            const BVString& category);
  PDFObj NewContent(const BVString& content);

  PDFDocHolder holder_;
};
