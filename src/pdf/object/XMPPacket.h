// The XMP metadata of a document: an XML packet of properties such as "dc:title", grouped by their
// namespaces.
#pragma once

#include <functional>

#include "base/core/Date.h"
#include "base/io/TinyXMLWriter.h"

class PDFDoc;

class BVXMPPacket : public BVObject {
 public:
  BVXMPPacket() = default;
  ~BVXMPPacket() override;

  // False for a text that is no XML; the packet then holds what could be read of it.
  bool Parse(const BVString& text);
  void MakeEmpty();
  BVString ToString() { return xml_.ToString(); }

  // Elements belong to the packet. A property that exists is changed only with `replace`, and an
  // empty value changes none. Names of creators are separated by commas.
  TiXmlElement* SetProperty(const BVString& name, const BVString& value, bool replace);
  // Its text; empty for a missing one.
  BVString GetProperty(const BVString& name);
  // The first element below `parent`, or below the root, of that name and with that attribute,
  // where one is given; any value of the attribute fits an empty one. Null when there is none.
  TiXmlElement* FindElement(TiXmlElement* parent, const BVString& name, i32 depth,
                            const BVString& attribute = BVString(),
                            const BVString& value = BVString());
  void RemoveProperty(const BVString& name, const BVString& attribute = BVString(),
                      const BVString& value = BVString());
  // All properties of that prefix.
  void RemoveProperties(const BVString& prefix);
  // Takes over all properties of a packet that continues this one, or nothing of one that would
  // become far longer by that.
  void Append(BVXMPPacket& other);
  // Parts with long properties until no more than so many bytes are left. Answers a packet of
  // these, without the instructions around it, or an empty text where nothing had to go.
  BVString SplitOff(i32 length);

 private:
  using Filter = std::function<bool(const BVString& name, i32 length)>;

  void RemoveProperties(const Filter& isWanted);
  TiXmlElement* GetRDF();  // or null
  TiXmlElement* FindProperty(const BVString& name);
  TiXmlElement* GetDescription(const BVString& prefix);

  BVTinyXMLWriter xml_;
};

// The address behind a prefix such as "dc"; empty for an unknown one.
BVString GetXMPNamespaceURI(const BVString& prefix);

// "D:20180430123456+02'00'", or the beginning of it. What is missing is the first of its kind.
BVDate ParsePDFDate(const BVString& text);

// What a PDF/X document must say of itself, and what its information dictionary says already. The
// version is a text such as "PDF/X-4". Nothing happens without a packet or a document.
void WritePDFXMetadata(BVXMPPacket* packet, PDFDoc* doc, const BVString& version);
