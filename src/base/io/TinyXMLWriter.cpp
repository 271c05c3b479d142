#include "base/io/TinyXMLWriter.h"

#include <memory>
#include <tinyxml.h>

#include "base/core/ForeignText.h"
#include "base/io/NewFile.h"

namespace {

// TinyXML reads, prints and frees elements by calls within calls.
constexpr i32 kMaxDepth = 500;
// For each attribute it looks at all before it, which takes no time where they are few.
constexpr i32 kFewAttributes = 100;
constexpr i64 kMostComparisons = 50'000'000;

bool StartsWith(const char* text, const char* start) {
  return std::strncmp(text, start, std::strlen(start)) == 0;
}

// Behind the next occurrence of the text, or at the end.
char* SkipBehind(char* p, const char* end) {
  while (*p && !StartsWith(p, end)) ++p;
  return *p ? p + std::strlen(end) : p;
}

// Behind the quote that closes the one at `p`, or at the end.
char* SkipQuoted(char* p) {
  char* quote = std::strchr(p + 1, *p);
  return quote ? quote + 1 : p + std::strlen(p);
}

bool IsQuote(char c) {
  return c == '"' || c == '\'';
}

void Blank(char* from, const char* to) {
  std::memset(from, ' ', static_cast<u64>(to - from));
}

// The declarations that stand between brackets in a document type make TinyXML miss the end of it,
// and with that the whole document.
char* SkipDocumentType(char* p) {
  const u64 plain = std::strcspn(p, "[>");
  if (p[plain] == '[') {
    char* end = p + plain + 1;
    while (*end && *end != ']') {
      if (StartsWith(end, "<!--")) {
        end = SkipBehind(end, "-->");
      } else {
        end = IsQuote(*end) ? SkipQuoted(end) : end + 1;
      }
    }
    Blank(p + plain, *end ? end + 1 : end);
  }
  return SkipBehind(p, ">");
}

bool BeginsElement(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || static_cast<u8>(c) >= 127;
}

// Makes a text safe for TinyXML, whose ways this follows step by step, so that no element can hide
// from the count. The declaration is taken out and put into the document by itself: the text is
// UTF-8, whatever it was before.
void Prepare(char* p, TiXmlDocument& document) {
  i32 depth = 0;
  i64 comparisons = 0;
  while ((p = std::strchr(p, '<'))) {
    if (CompareNoCase(p, "<?xml", 5) == 0) {
      char* end = SkipBehind(p, ">");
      TiXmlDocument part;
      part.Parse(BVString(p, static_cast<i32>(end - p)).CStr(), nullptr, TIXML_ENCODING_UTF8);
      const TiXmlDeclaration* found =
          part.FirstChild() ? part.FirstChild()->ToDeclaration() : nullptr;
      if (found && document.NoChildren()) {
        const char* encoding = *found->Encoding() ? "UTF-8" : "";
        document.LinkEndChild(
            new TiXmlDeclaration(found->Version(), encoding, found->Standalone()));
      }
      Blank(p, end);
      p = end;
    } else if (StartsWith(p, "<!--")) {
      p = SkipBehind(p + 4, "-->");
    } else if (StartsWith(p, "<![CDATA[")) {
      p = SkipBehind(p + 9, "]]>");
    } else if (StartsWith(p, "<!DOCTYPE")) {
      p = SkipDocumentType(p);
    } else if (BeginsElement(p[1])) {
      i32 attributes = 0;
      while (*p && *p != '>') {
        if (*p == '=' && ++attributes > kFewAttributes) comparisons += attributes;
        p = IsQuote(*p) ? SkipQuoted(p) : p + 1;
      }
      if (comparisons > kMostComparisons) {
        BVRaise(BVError::FormatErr, "TinyXMLWriter", __LINE__, "Too many XML attributes");
      }
      if (*p && p[-1] != '/' && ++depth > kMaxDepth) {
        BVRaise(BVError::FormatErr, "TinyXMLWriter", __LINE__, "XML elements are nested too deep");
      }
    } else {
      if (p[1] == '/' && depth > 0) --depth;
      p = SkipBehind(p, ">");
    }
  }
}

// What a document can hold: UTF-8 without control characters.
BVString MakeText(const BVString& text) {
  const char kForbidden[] =
      "\x01\x02\x03\x04\x05\x06\x07\x08\x0B\x0C\x0E\x0F\x10\x11\x12\x13\x14\x15\x16\x17\x18\x19\x1A"
      "\x1B\x1C\x1D\x1E\x1F";
  const BVString plain = text.FindOneOf(kForbidden) < 0 ? text : text.FilterChars(kForbidden, true);
  return RemoveNoncharacters(ToUTF8(plain));
}

}  // namespace

BVString RemoveNoncharacters(const BVString& text) {
  return text.Replace("\xEF\xBF\xBE", "").Replace("\xEF\xBF\xBF", "");
}

BVTinyXMLWriter::BVTinyXMLWriter() = default;

BVTinyXMLWriter::BVTinyXMLWriter(const BVTinyXMLWriter& other) : BVObject(other) {
  if (other.document_) document_ = new TiXmlDocument(*other.document_);
}

BVTinyXMLWriter& BVTinyXMLWriter::operator=(const BVTinyXMLWriter& other) {
  if (this != &other) SetDocument(other.document_ ? new TiXmlDocument(*other.document_) : nullptr);
  return *this;
}

BVTinyXMLWriter::~BVTinyXMLWriter() {
  delete document_;
}

TiXmlDocument& BVTinyXMLWriter::GetDocument() {
  if (!document_) document_ = new TiXmlDocument;
  return *document_;
}

void BVTinyXMLWriter::SetDocument(TiXmlDocument* document) {
  delete document_;
  document_ = document;
  fileName_ = BVString();
}

void BVTinyXMLWriter::Clear() {
  SetDocument(nullptr);
}

void BVTinyXMLWriter::AddDeclaration(const BVString& version, const BVString& encoding,
                                     const BVString& standalone) {
  GetDocument().LinkEndChild(
      new TiXmlDeclaration(version.CStr(), encoding.CStr(), standalone.CStr()));
}

TiXmlElement* BVTinyXMLWriter::NewRootElement(const BVString& name) {
  TiXmlElement* element = new TiXmlElement(name.CStr());
  GetDocument().LinkEndChild(element);
  return element;
}

TiXmlElement* BVTinyXMLWriter::AddElement(const BVString& name, TiXmlElement* parent) {
  TiXmlElement* element = new TiXmlElement(name.CStr());
  if (parent) parent->LinkEndChild(element);
  return element;
}

TiXmlElement* BVTinyXMLWriter::AddTextElement(const BVString& name, const BVString& text,
                                              TiXmlElement* parent) {
  TiXmlElement* element = AddElement(name, parent);
  element->LinkEndChild(new TiXmlText(MakeText(text).CStr()));
  return element;
}

void BVTinyXMLWriter::SetAttribute(const BVString& name, const BVString& value,
                                   TiXmlElement* element) {
  if (element) element->SetAttribute(name.CStr(), MakeText(value).CStr());
}

TiXmlElement* BVTinyXMLWriter::GetRootElement() {
  return GetDocument().RootElement();
}

TiXmlElement* BVTinyXMLWriter::FindElement(TiXmlElement* parent, const BVString& name, bool next) {
  if (!parent) parent = GetRootElement();
  if (!parent) return nullptr;
  return next ? parent->NextSiblingElement() : parent->FirstChildElement(name.CStr());
}

TiXmlElement* BVTinyXMLWriter::GetFirstChildElement(TiXmlElement* element) {
  return element ? element->FirstChildElement() : nullptr;
}

i32 BVTinyXMLWriter::GetChildElements(TiXmlElement* first, BVArray<TiXmlElement*>& elements) {
  i32 count = 0;
  for (; first; first = first->NextSiblingElement(), ++count) elements.Add(first);
  return count;
}

BVString BVTinyXMLWriter::GetAttribute(TiXmlElement* element, const BVString& name) {
  const char* value = element ? element->Attribute(name.CStr()) : nullptr;
  return value ? BVString(value) : BVString();
}

BVString BVTinyXMLWriter::GetValue(TiXmlElement* element) {
  if (!element) BVRaise(BVError::ArgErr, "TinyXMLWriter", __LINE__);
  return element->Value();
}

void BVTinyXMLWriter::Parse(const BVString& text) {
  BVString prepared = ToUTF8(text);
  auto document = std::make_unique<TiXmlDocument>();
  if (char* buffer = prepared.GetBuffer()) Prepare(buffer, *document);
  document->Parse(prepared.CStr(), nullptr, TIXML_ENCODING_UTF8);
  SetDocument(document.release());
}

void BVTinyXMLWriter::LoadFile(const BVString& path) {
  BVFile file(BVFileSpec(path), BVFile::kRead);
  Parse(file.ReadString().ReplaceLineBreaks("\n"));
  fileName_ = path;
}

bool BVTinyXMLWriter::HasError() {
  return !GetRootElement() || document_->Error();
}

BVString BVTinyXMLWriter::ToString() {
  TiXmlPrinter printer;
  GetDocument().Accept(&printer);
  return printer.CStr();
}

void BVTinyXMLWriter::SaveFile(const BVFileSpec& target) {
  const BVString text = ToString();
  BVNewFile file(target);
  file.WriteString(text);
  file.Complete();
}
