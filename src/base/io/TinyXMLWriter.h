// An XML document, built element by element or read from text. Its elements belong to it; what can
// be done with one is TinyXML's, whose header those include who do more than pass elements on. All
// text is UTF-8.
#pragma once

#include "base/core/Object.h"

class BVFileSpec;
class TiXmlDocument;
class TiXmlElement;

// UTF-8 without U+FFFE and U+FFFF, which no document may hold.
BVString RemoveNoncharacters(const BVString& text);

class BVTinyXMLWriter : public BVObject {
 public:
  BV_CLASS_NAME(BVTinyXMLWriter, BVObject)

  BVTinyXMLWriter();
  BVTinyXMLWriter(const BVTinyXMLWriter& other);  // copies the document, not the file name
  BVTinyXMLWriter& operator=(const BVTinyXMLWriter& other);
  ~BVTinyXMLWriter() override;

  void Clear();
  void AddDeclaration(const BVString& version, const BVString& encoding,
                      const BVString& standalone);
  TiXmlElement* NewRootElement(const BVString& name);
  // Without a parent the new element belongs to the caller.
  TiXmlElement* AddElement(const BVString& name, TiXmlElement* parent);
  TiXmlElement* AddTextElement(const BVString& name, const BVString& text, TiXmlElement* parent);
  void SetAttribute(const BVString& name, const BVString& value, TiXmlElement* element);

  // These answer null where there is no such element.
  TiXmlElement* GetRootElement();
  // The first child of that name; with `next` the element that follows `parent`, whatever its name.
  // A null parent stands for the root element.
  TiXmlElement* FindElement(TiXmlElement* parent, const BVString& name, bool next);
  TiXmlElement* GetFirstChildElement(TiXmlElement* element);
  // Adds `first` and the elements that follow it to the list; answers their number.
  i32 GetChildElements(TiXmlElement* first, BVArray<TiXmlElement*>& elements);
  BVString GetAttribute(TiXmlElement* element, const BVString& name);  // empty when there is none
  BVString GetValue(TiXmlElement* element);                            // of an element, its name

  // Text that is no proper XML leaves what could be read of it: whoever cares asks HasError, which
  // is also true for a document without a root. Elements nested too deep to be handled safely are
  // error 19 and leave the document as it was.
  void Parse(const BVString& text);
  void LoadFile(const BVString& path);
  bool HasError();
  const BVString& GetFileName() const { return fileName_; }  // of the file loaded last

  BVString ToString();
  void SaveFile(const BVFileSpec& target);  // the file appears once it is complete

 private:
  TiXmlDocument& GetDocument();
  void SetDocument(TiXmlDocument* document);  // owned from here on

  TiXmlDocument* document_ = nullptr;
  BVString fileName_;
};
