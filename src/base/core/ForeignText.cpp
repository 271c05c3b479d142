#include "base/core/ForeignText.h"

#include <algorithm>

BVString ToUTF8(const BVString& text) {
  return text.CountUTF8Errors() == 0 ? text : text.Latin1ToUTF8();
}

BVString NameToUTF8(const BVString& name) {
  if (name.CountUTF8Errors() == 0) return name;
  // Mac OS Roman has its letters where Latin-1 has none, and rare signs in place of small letters.
  const auto isAmong = [&name](u8 first, u8 last) {
    return std::any_of(name.CStr(), name.CStr() + name.GetLength(), [&](char c) {
      return static_cast<u8>(c) >= first && static_cast<u8>(c) <= last;
    });
  };
  return isAmong(0x80, 0x9F) && !isAmong(0xE0, 0xFF) ? name.MacRomanToUTF8() : name.Latin1ToUTF8();
}
