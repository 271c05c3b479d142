/*
 * Turns text into forms that PDF files use: characters into Windows-1252 codes, and strings into
 * names with their escapes.
 */
#include "report/PDFText.h"

namespace {

// From the byte 128 on; 0 for none.
constexpr u16 kSpecial[] = {0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                            0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0,      0x017D, 0,
                            0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                            0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0x017E, 0x0178};

}  // namespace

i32 ToWindows1252(u16 character) {
  if ((character >= 0x20 && character < 0x7F) || (character >= 0xA0 && character <= 0xFF)) {
    return character;
  }
  for (i32 i = 0; i < 32; ++i) {
    // Without the test for 0, the character 0 would match the first empty entry and give 129.
    // 0x20AC gives 128.
    if (character && kSpecial[i] == character) return 128 + i;
  }
  return -1;
}

BVString MakePDFName(const BVString& text) {
  BVString name = "/";
  for (i32 i = 0; i < text.GetLength(); ++i) {
    const char c = text.GetAt(i);
    if (c > ' ' && c <= '~' && !std::strchr("#%()/<>[]{}", c)) {
      name += c;
    } else {
      // The cast keeps bytes above 127 at two digits where char is signed. "A B" becomes "/A#20B".
      name += BVString::Format("#%02x", static_cast<u8>(c));
    }
  }
  return name;
}
