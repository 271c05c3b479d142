// Small steps through the elements of CxF documents.
#pragma once

#include <tinyxml.h>

#include "base/core/Dictionary.h"
#include "base/settings/DataBase.h"
#include "base/settings/Key.h"

// How documents call the calibration of a display. Its lines are joined by semicolons.
inline constexpr char kDisplayCalibration[] = "DisplayCalibration";

// Matches anywhere in the name, its prefix included, and minds upper and lower case.
inline bool HasWord(const TiXmlElement& element, const char* word) {
  return std::strstr(element.Value(), word) != nullptr;
}

// "cc:Tag" gives "Tag". The result points into the name that the element owns, so it must not
// outlive it.
inline const char* GetLocalName(const TiXmlElement& element) {
  const char* colon = std::strchr(element.Value(), ':');
  return colon ? colon + 1 : element.Value();
}

inline BVString GetAttribute(const TiXmlElement& element, const char* name) {
  return element.Attribute(name);
}

// The first text of an element, also behind a comment; empty when there is none.
inline const char* GetText(const TiXmlElement& element) {
  for (const TiXmlNode* node = element.FirstChild(); node; node = node->NextSibling()) {
    if (node->ToText()) return node->Value();
  }
  return "";
}
inline BVString GetText(const TiXmlElement* element) {
  return element ? BVString(GetText(*element)) : BVString();
}

inline void AddAttributes(const TiXmlElement& element, BVDictionary<BVString>& attributes) {
  for (const TiXmlAttribute* attribute = element.FirstAttribute(); attribute;
       attribute = attribute->Next()) {
    // An attribute that is already there is overwritten, so with several elements the one added
    // last wins.
    attributes.GetOrAdd(attribute->Name()) = attribute->Value();
  }
}

// A missing attribute and an empty one look the same to the caller.
inline BVString GetText(const BVDictionary<BVString>& attributes, const char* name) {
  const i32 index = attributes.Find(name);
  return index < 0 ? BVString() : attributes.GetAt(index);
}

// for (const TiXmlElement& child : ChildrenOf (element))
class ChildrenOf {
 public:
  explicit ChildrenOf(const TiXmlElement& parent) : first_(parent.FirstChildElement()) {}
  // Takes the result of a search as it is: null makes a loop without steps.
  explicit ChildrenOf(const TiXmlElement* parent)
      : first_(parent ? parent->FirstChildElement() : nullptr) {}

  struct Iterator {
    const TiXmlElement* element;
    const TiXmlElement& operator*() const { return *element; }
    Iterator& operator++() {
      // The next element is found from the current one, so a loop must not remove the element it
      // stands on.
      element = element->NextSiblingElement();
      return *this;
    }
    bool operator!=(const Iterator& other) const { return element != other.element; }
  };
  Iterator begin() const { return {first_}; }
  Iterator end() const { return {nullptr}; }

 private:
  const TiXmlElement* first_;
};

// Unlike FindElementByPath this never falls back on a name that merely contains the word.
inline const TiXmlElement* FindExactChild(const TiXmlElement& parent, const char* localName) {
  for (const TiXmlElement& child : ChildrenOf(parent)) {
    if (std::strcmp(GetLocalName(child), localName) == 0) return &child;
  }
  return nullptr;
}

// Looking up a key takes longer with every entry.
inline void AddTag(BVDataBase& tags, const BVString& name, const BVString& value) {
  // Without a limit, the time for a long list of tags would grow with the square of its length.
  constexpr i32 kMaxTags = 10000;
  if (name.IsEmpty()) return;
  // Asked before the name is looked up, so at the limit even a repeated name is an error.
  if (tags.GetCount() >= kMaxTags) {
    BVRaise(BVError::FormatErr, "CxFReader", __LINE__, "CxF: There are too many tags");
  }
  tags.SetString(KeyFromName(name), value);
}
