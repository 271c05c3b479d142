/*
 * Reads, changes and divides XMP packets, held as trees of TinyXML elements. Parse brings the text
 * to UTF-8, writes blanks that would be lost as character numbers, builds the tree and then gives
 * known namespaces their usual prefixes; later lookups compare plain names such as "dc:title" and
 * count on that. SetProperty, GetProperty and RemoveProperty share FindProperty, which may turn an
 * attribute into an element, so even a lookup can change the tree. Append and SplitOff move whole
 * groups and properties between packets. ParsePDFDate stands apart and needs no packet.
 */
#include "pdf/object/XMPPacket.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <tinyxml.h>
#include <vector>

namespace {

// FindElement goes this many levels below the children of the element where it starts: with 5, a
// search from the root looks at six levels.
constexpr i32 kDepth = 5;
// Elements and attributes. Each takes hundreds of bytes; the longest lists of real files, those of
// what a picture was made from, have a quarter of that.
constexpr i64 kMostParts = 1'000'000;
constexpr char kRDF[] = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
constexpr char kEmptyPacket[] =
    "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
    "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">\n"
    "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"/>\n"
    "</x:xmpmeta>\n"
    "<?xpacket end=\"w\"?>\n";

void AddText(TiXmlElement* parent, const BVString& text) {
  parent->LinkEndChild(new TiXmlText(text.CStr()));
}

// The parent owns the new element, as TinyXML deletes children with their node. The pointer is
// good until one of the two is removed.
TiXmlElement* AddElement(TiXmlElement* parent, const char* name) {
  return parent->LinkEndChild(new TiXmlElement(name))->ToElement();
}

// Stream printing leaves out line ends and indents, so the length that RemoveProperties measures
// is that of the tags and texts alone.
BVString Print(const TiXmlElement& element) {
  TiXmlPrinter printer;
  printer.SetStreamPrinting();
  element.Accept(&printer);
  return BVString(printer.CStr(), static_cast<i32>(printer.Size()));
}

bool IsBlank(char character) {
  return character == ' ' || character == '\t' || character == '\n' || character == '\r';
}

// Adds a text of an element, without the blanks around it.
void AppendText(std::string& xml, const char* from, const char* end, bool isPlain) {
  while (from < end && IsBlank(*from)) ++from;
  while (from < end && IsBlank(end[-1])) --end;
  for (const char* at = from; at < end; ++at) {
    // A single space between other characters survives the parser as it is. Of two spaces in a
    // row, both have a blank beside them, and both become "&#32;". The text neither begins nor
    // ends with a blank here, so at[-1] stays inside it.
    const bool isSingle = *at == ' ' && !IsBlank(at[-1]) && !IsBlank(at[1]);
    // The line end "\r\n" becomes one "&#10;": the '\r' is dropped and the '\n' is written as a
    // number.
    if (*at == '\r' && at[1] == '\n') continue;
    // In CDATA, '<' and '&' are plain characters. The marks around the section are dropped, so
    // these two must become "&#60;" and "&#38;".
    if ((IsBlank(*at) && !isSingle) || (isPlain && std::strchr("<&", *at))) {
      xml += "&#" + std::to_string(*at) + ";";
    } else {
      xml += *at;
    }
  }
}

// The place of a text, or the end.
const char* Find(const char* from, const char* text) {
  const char* const found = std::strstr(from, text);
  return found ? found : from + std::strlen(from);
}

// Behind a tag, a comment or an instruction. Tags may have the bracket that ends them in quotes.
const char* SkipMarkup(const char* at) {
  const char* end = at;
  if (std::strncmp(at, "<!--", 4) == 0) {
    end = Find(at, "-->");
  } else if (at[1] == '?') {
    end = Find(at, "?>");
  } else {
    for (char quote = 0; *end && (quote || *end != '>'); ++end) {
      if (*end != '"' && *end != '\'') continue;
      // A quote closes only with the character that opened it, so an apostrophe inside double
      // quotes changes nothing. While one is open, the loop passes over '>'.
      quote = !quote ? *end : quote == *end ? '\0' : quote;
    }
  }
  while (*end && *end != '>') ++end;
  return *end ? end + 1 : end;
}

// Whoever reads the packet makes one blank of several, and of the line ends of a long description,
// unless they are written as numbers.
std::string KeepBlanks(const char* at) {
  std::string xml;
  while (*at) {
    if (*at != '<') {
      const char* const end = Find(at, "<");
      AppendText(xml, at, end, false);
      at = end;
    } else if (std::strncmp(at, "<![CDATA[", 9) == 0) {
      const char* const end = Find(at, "]]>");
      AppendText(xml, at + 9, end, true);
      at = *end ? end + 3 : end;
    } else {
      const char* const end = SkipMarkup(at);
      xml.append(at, end);
      at = end;
    }
  }
  return xml;
}

// Without a mark, the zeros around the first bracket tell how the text is encoded.
BVString ToUTF8(const BVString& text) {
  const auto* const bytes = reinterpret_cast<const u8*>(text.CStr());
  const auto begins = [&](std::initializer_list<u8> start) {
    return text.GetLength() > 4 && std::equal(start.begin(), start.end(), bytes);
  };
  i32 size = 1, order = kBigEndian;
  // The forms of four bytes come first, since FF FE 00 00 also begins with FF FE, the mark of
  // two-byte text, and '<' 0 0 0 begins with '<' 0.
  if (begins({0, 0, 0, '<'}) || begins({0, 0, 0xFE, 0xFF})) {
    size = 4;
  } else if (begins({'<', 0, 0, 0}) || begins({0xFF, 0xFE, 0, 0})) {
    size = 4, order = kLittleEndian;
  } else if (begins({0, '<'}) || begins({0xFE, 0xFF})) {
    size = 2;
  } else if (begins({'<', 0}) || begins({0xFF, 0xFE})) {
    size = 2, order = kLittleEndian;
  }
  if (size == 1) return text;
  BVString result;
  // A character that is cut off at the end is dropped: of 11 bytes in pairs, 10 are read.
  result.FromUnicode(bytes, text.GetLength() / size * size, size, order);
  return result;
}

// The next element of the document, each before those inside it.
TiXmlElement* GetNext(TiXmlElement* element) {
  if (TiXmlElement* const child = element->FirstChildElement()) return child;
  // Without children, the way leads up to the nearest parent that has a further sibling. There is
  // no recursion, so deep nesting takes no stack.
  for (TiXmlNode* node = element; node; node = node->Parent()) {
    if (TiXmlElement* const next = node->NextSiblingElement()) return next;
  }
  return nullptr;
}

// Reads the table of GetXMPNamespaceURI backwards for the prefixes listed here. "xmpNote" is not
// among them, so the prefix a packet uses for that address stays.
const char* GetUsualPrefix(const char* address) {
  if (std::strcmp(address, kRDF) == 0) return "rdf";
  for (const char* prefix : {"xmp", "pdf", "dc", "xmpMM", "pdfxid", "pdfaid", "pdfvtid"}) {
    if (GetXMPNamespaceURI(prefix) == address) return prefix;
  }
  return nullptr;
}

// The new name of a property, or of the attribute that declares its prefix; empty for none.
std::string GetNewName(const std::string& name, const std::map<std::string, std::string>& renamed) {
  constexpr size_t kDeclaration = 6;
  const size_t colon = name.find(':');
  if (colon == std::string::npos) return {};
  // When "a" is renamed to "dc", "a:title" becomes "dc:title" and "xmlns:a" becomes "xmlns:dc".
  const bool isDeclaration = name.compare(0, kDeclaration, "xmlns:") == 0;
  const auto found =
      renamed.find(isDeclaration ? name.substr(kDeclaration) : name.substr(0, colon));
  if (found == renamed.end()) return {};
  return isDeclaration ? "xmlns:" + found->second : found->second + name.substr(colon);
}

// Writers choose their prefixes. Known properties get those by which they are looked for here.
void UseUsualPrefixes(TiXmlElement* root) {
  std::map<std::string, std::set<std::string>> addresses;  // of each prefix
  for (TiXmlElement* element = root; element; element = GetNext(element)) {
    for (TiXmlAttribute* each = element->FirstAttribute(); each; each = each->Next()) {
      const std::string name = each->Name();
      if (name.compare(0, 6, "xmlns:") == 0) addresses[name.substr(6)].insert(each->Value());
    }
  }
  std::map<std::string, std::string> renamed;
  for (const auto& [prefix, own] : addresses) {
    // A prefix that is declared with different addresses in different places has no single meaning
    // and is left alone.
    const char* const usual = own.size() == 1 ? GetUsualPrefix(own.begin()->c_str()) : nullptr;
    if (!usual || prefix == usual) continue;
    // A prefix that would stand for two things then stays as it is.
    const auto other = addresses.find(usual);
    if (other == addresses.end() || other->second == own) renamed[prefix] = usual;
  }
  if (renamed.empty()) return;
  for (TiXmlElement* element = root; element; element = GetNext(element)) {
    const std::string name = GetNewName(element->Value(), renamed);
    if (!name.empty()) element->SetValue(name.c_str());
    // Removal deletes the attribute, so the next one is taken first. An added attribute may be met
    // again, but its new prefix is never a key of `renamed`: where a usual prefix is declared with
    // its own address, the loop above passed over it.
    for (TiXmlAttribute *each = element->FirstAttribute(), *next; each; each = next) {
      next = each->Next();
      const std::string newName = GetNewName(each->Name(), renamed);
      if (newName.empty()) continue;
      const std::string value = each->Value();
      element->RemoveAttribute(std::string(each->Name()).c_str());
      // Two prefixes for one address end in the same declaration; the first stays and the second
      // is dropped.
      if (!element->Attribute(newName.c_str())) {
        element->SetAttribute(newName.c_str(), value.c_str());
      }
    }
  }
}

// What all groups tell of. Some programs pass over those that do not say so.
std::string GetSubject(const TiXmlElement& rdf) {
  const TiXmlElement* const first = rdf.FirstChildElement("rdf:Description");
  const char* const about = first ? first->Attribute("rdf:about") : nullptr;
  return about ? about : "";
}

// Two digits at a position of a date.
i32 GetTwoDigits(const BVString& text, i32 position) {
  // Checks nothing, so both places must hold digits. In "D:2018", position 2 gives 20 and position
  // 4 gives 18.
  return (text.GetAt(position) - '0') * 10 + text.GetAt(position + 1) - '0';
}

bool HasTwoDigits(const BVString& text, i32 position) {
  const auto isDigit = [&](i32 i) { return text.GetAt(i) >= '0' && text.GetAt(i) <= '9'; };
  return text.GetLength() >= position + 2 && isDigit(position) && isDigit(position + 1);
}

}  // namespace

BVXMPPacket::~BVXMPPacket() = default;

bool BVXMPPacket::Parse(const BVString& text) {
  // KeepBlanks looks at single bytes and stops at the first zero. Wider encodings are full of
  // zeros, so ToUTF8 has to come first.
  const std::string xml = KeepBlanks(ToUTF8(text).CStr());
  const auto isPart = [](char character) { return character == '<' || character == '='; };
  // Counted before the tree takes memory, and on the high side: closing tags count, and so does an
  // equals sign in a text.
  if (std::count_if(xml.begin(), xml.end(), isPart) > kMostParts) return false;
  const BVErrorProbe probe;
  try {
    xml_.Parse(BVString(xml.data(), static_cast<i32>(xml.size())));
  } catch (const BVError& error) {  // what nobody can hold is no packet either
    if (error.GetCode() != BVError::FormatErr) throw;
    return false;
  }
  if (xml_.HasError()) return false;
  UseUsualPrefixes(xml_.GetRootElement());
  return true;
}

void BVXMPPacket::MakeEmpty() {
  Parse(kEmptyPacket);
}

TiXmlElement* BVXMPPacket::FindElement(TiXmlElement* parent, const BVString& name, i32 depth,
                                       const BVString& attribute, const BVString& value) {
  if (!parent) parent = xml_.GetRootElement();
  if (!parent) return nullptr;
  for (TiXmlElement* child = parent->FirstChildElement(); child;
       child = child->NextSiblingElement()) {
    const char* found = attribute.IsEmpty() ? "" : child->Attribute(attribute.CStr());
    if (name == child->Value() && found && (value.IsEmpty() || value == found)) return child;
    if (depth <= 0) continue;
    if (TiXmlElement* inside = FindElement(child, name, depth - 1, attribute, value)) return inside;
  }
  return nullptr;
}

// The element around it may be missing.
TiXmlElement* BVXMPPacket::GetRDF() {
  TiXmlElement* const root = xml_.GetRootElement();
  const bool isRDF = root && std::strcmp(root->Value(), "rdf:RDF") == 0;
  return !root || isRDF ? root : root->FirstChildElement("rdf:RDF");
}

// A property may have been written as an attribute, which becomes an element here, and under the
// prefixes of old files. Twice in a packet, it would make that one invalid.
TiXmlElement* BVXMPPacket::FindProperty(const BVString& name) {
  // "xmpMM:DocumentID" is then looked for as "xapMM:DocumentID", too.
  const BVString oldName = name.Find("xmp") == 0 ? "xap" + name.Mid(3) : name;
  for (const BVString& each : {name, oldName}) {
    if (TiXmlElement* const element = FindElement(nullptr, each, kDepth)) return element;
    TiXmlElement* const group = FindElement(nullptr, "rdf:Description", kDepth, each);
    if (!group) continue;
    TiXmlElement* const element = AddElement(group, each.CStr());
    // The value is read before the attribute is removed, because its text belongs to the
    // attribute.
    AddText(element, group->Attribute(each.CStr()));
    group->RemoveAttribute(each.CStr());
    return element;
  }
  return nullptr;
}

// The group of properties with that prefix.
TiXmlElement* BVXMPPacket::GetDescription(const BVString& prefix) {
  // A group needs a root to hang on, so Parse or MakeEmpty has to come first.
  TiXmlElement* const root = xml_.GetRootElement();
  if (!root) BVRaise(BVError::PtrInvalid, "XMPPacket", __LINE__);
  TiXmlElement* rdf = GetRDF();
  if (!rdf) {
    rdf = AddElement(root, "rdf:RDF");
    rdf->SetAttribute("xmlns:rdf", kRDF);
  }
  const BVString attribute = "xmlns:" + prefix;
  for (TiXmlElement* group = rdf->FirstChildElement("rdf:Description"); group;
       group = group->NextSiblingElement("rdf:Description")) {
    const char* address = group->Attribute(attribute.CStr());
    if (address && *address) return group;
  }
  const std::string about = GetSubject(*rdf);
  TiXmlElement* const group = AddElement(rdf, "rdf:Description");
  group->SetAttribute("rdf:about", about.c_str());
  group->SetAttribute(attribute.CStr(), GetXMPNamespaceURI(prefix).CStr());
  return group;
}

// A missing property is made even for an empty value, so that the caller gets an element to fill.
// The prefix before the colon picks the group: "dc:title" goes to the one that declares "dc".
TiXmlElement* BVXMPPacket::SetProperty(const BVString& name, const BVString& value, bool replace) {
  TiXmlElement* element = FindProperty(name);
  if (element && !replace) return element;
  if (!element) {
    const i32 colon = name.FindChar(':');
    element = AddElement(GetDescription(colon > 0 ? name.Mid(0, colon) : BVString()), name.CStr());
  }
  if (value.IsEmpty()) return element;
  element->Clear();
  // XMP keeps titles and descriptions as lists of languages; the value becomes the entry for
  // "x-default".
  if (name == "dc:title" || name == "dc:description") {
    TiXmlElement* const item = AddElement(AddElement(element, "rdf:Alt"), "rdf:li");
    item->SetAttribute("xml:lang", "x-default");
    AddText(item, value);
  } else if (name == "dc:creator") {
    TiXmlElement* const list = AddElement(element, "rdf:Seq");
    for (const BVString& part : value.SplitAt(',')) {
      const BVString creator = part.TrimChars();
      // "A, ,B" gives two entries, A and B.
      if (!creator.IsEmpty()) AddText(AddElement(list, "rdf:li"), creator);
    }
  } else {
    AddText(element, value);
  }
  return element;
}

// GetText answers only where the first child is a text. A title that SetProperty wrote has a list
// there and reads as empty.
BVString BVXMPPacket::GetProperty(const BVString& name) {
  const TiXmlElement* const element = FindProperty(name);
  const char* const text = element ? element->GetText() : nullptr;
  return text ? BVString(text).TrimChars() : BVString();
}

void BVXMPPacket::RemoveProperty(const BVString& name, const BVString& attribute,
                                 const BVString& value) {
  TiXmlElement* const element = attribute.IsEmpty()
                                    ? FindProperty(name)
                                    : FindElement(nullptr, name, kDepth, attribute, value);
  if (element && element->Parent()) element->Parent()->RemoveChild(element);
}

void BVXMPPacket::RemoveProperties(const BVString& prefix) {
  // The colon belongs to the comparison: without it, "xmp" would fit "xmpMM:DocumentID" as well.
  RemoveProperties(
      [start = prefix + ":"](const BVString& name, i32) { return name.Find(start) == 0; });
}

// An element is measured with its tags, an attribute by its value alone. A group goes only when
// something was taken from it and nothing but declarations and rdf:about is left; one that was
// empty before stays.
void BVXMPPacket::RemoveProperties(const Filter& isWanted) {
  TiXmlElement* const rdf = GetRDF();
  TiXmlElement* next = rdf ? rdf->FirstChildElement("rdf:Description") : nullptr;
  while (TiXmlElement* const group = next) {
    next = group->NextSiblingElement("rdf:Description");
    bool removesAny = false, isEmpty = true;
    for (TiXmlElement *child = group->FirstChildElement(), *after; child; child = after) {
      after = child->NextSiblingElement();
      if (isWanted(child->Value(), Print(*child).GetLength())) {
        group->RemoveChild(child);
        removesAny = true;
      } else {
        isEmpty = false;
      }
    }
    for (TiXmlAttribute *attribute = group->FirstAttribute(), *after; attribute;
         attribute = after) {
      after = attribute->Next();
      const BVString name = attribute->Name();
      if (name.Find("xmlns") == 0 || name == "rdf:about") continue;
      if (isWanted(name, BVString(attribute->Value()).GetLength())) {
        group->RemoveAttribute(name.CStr());
        removesAny = true;
      } else {
        isEmpty = false;
      }
    }
    if (removesAny && isEmpty) rdf->RemoveChild(group);
  }
}

void BVXMPPacket::Append(BVXMPPacket& other) {
  TiXmlElement *const rdf = GetRDF(), *const from = other.GetRDF();
  if (!rdf || !from) return;
  // What stands around the groups declares prefixes, too.
  std::vector<const TiXmlAttribute*> declarations;
  // The parent of the root is the document, which is no element, so the loop ends there. Inner
  // declarations come first in the list and win below, where a name that is already set is
  // skipped.
  for (TiXmlElement* outer = from; outer; outer = outer->Parent()->ToElement()) {
    for (TiXmlAttribute* each = outer->FirstAttribute(); each; each = each->Next()) {
      if (std::strncmp(each->Name(), "xmlns:", 6) == 0) declarations.push_back(each);
    }
  }
  // The groups are listed first, so that their number is known before anything is copied, and so
  // that copies are not visited should both packets be the same.
  std::vector<const TiXmlElement*> groups;
  for (const TiXmlElement* group = from->FirstChildElement("rdf:Description"); group;
       group = group->NextSiblingElement("rdf:Description")) {
    groups.push_back(group);
  }
  // Each group gets them all.
  if (groups.size() * declarations.size() > kMostParts) return;

  const std::string about = GetSubject(*rdf);
  for (const TiXmlElement* const group : groups) {
    TiXmlElement* const copy = rdf->LinkEndChild(group->Clone())->ToElement();
    copy->SetAttribute("rdf:about", about.c_str());
    for (const TiXmlAttribute* const each : declarations) {
      if (!copy->Attribute(each->Name())) copy->SetAttribute(each->Name(), each->Value());
    }
  }
}

BVString BVXMPPacket::SplitOff(i32 length) {
  const BVString whole = ToString();
  BVXMPPacket rest;
  // The longest properties go first: for a length of 65000 the limits are 16250, 4062, 1015 and so
  // on. Both packets are read anew in each round, because the round before took parts out of them.
  // The two filters are opposites, so a property stays in one packet or the other.
  for (i32 most = length / 4; most > 0 && ToString().GetLength() > length; most /= 4) {
    Parse(whole);
    rest.Parse(whole);
    RemoveProperties([most](const BVString&, i32 size) { return size > most; });
    rest.RemoveProperties([most](const BVString&, i32 size) { return size <= most; });
  }
  const TiXmlElement* const root = rest.xml_.GetRootElement();
  return root ? Print(*root) : BVString();
}

BVString GetXMPNamespaceURI(const BVString& prefix) {
  constexpr const char* kAddresses[][2] = {
      {"xmp", "http://ns.adobe.com/xap/1.0/"},
      {"pdf", "http://ns.adobe.com/pdf/1.3/"},
      {"dc", "http://purl.org/dc/elements/1.1/"},
      {"xmpMM", "http://ns.adobe.com/xap/1.0/mm/"},
      {"pdfxid", "http://www.npes.org/pdfx/ns/id/"},
      {"pdfaid", "http://www.aiim.org/pdfa/ns/id/"},
      {"pdfvtid", "http://www.npes.org/pdfvt/ns/id/"},
      {"xmpNote", "http://ns.adobe.com/xmp/note/"},
  };
  // A new row alone does not make Parse use its prefix; the list in GetUsualPrefix needs it, too.
  for (const auto& row : kAddresses) {
    if (prefix == row[0]) return row[1];
  }
  return BVString();
}

BVDate ParsePDFDate(const BVString& text) {
  BVDate date(0, 1, 1);
  if (text.GetLength() < 2 || text.GetAt(0) != 'D' || text.GetAt(1) != ':') return date;
  i32 end = 2;
  while (end < text.GetLength() && text.GetAt(end) >= '0' && text.GetAt(end) <= '9') ++end;
  if (end >= 6) date.Year() = GetTwoDigits(text, 2) * 100 + GetTwoDigits(text, 4);
  i32* const fields[] = {&date.Month(), &date.GetDay(), &date.Hour(), &date.Minute(),
                         &date.Second()};
  // In "D:2018043" the digits end at 9. The month takes places 6 and 7, but the day would need 8
  // and 9, so it stays 1.
  for (i32 i = 0, position = 6; i < 5 && end >= position + 2; ++i, position += 2) {
    *fields[i] = GetTwoDigits(text, position);
  }
  const i32 length = text.GetLength();
  i32 sign = 2;
  while (sign < length && !std::strchr("Z+-", text.GetAt(sign))) ++sign;
  if (sign >= length) return date;
  date.ZoneSign() = text.GetAt(sign);
  if (!HasTwoDigits(text, sign + 1)) return date;
  date.ZoneHours() = GetTwoDigits(text, sign + 1);
  // In "+02'00'" the minutes begin four places after the sign, in "+0200" three.
  const i32 minutes = sign + (length > sign + 3 && text.GetAt(sign + 3) == '\'' ? 4 : 3);
  if (HasTwoDigits(text, minutes)) date.ZoneMinutes() = GetTwoDigits(text, minutes);
  return date;
}
