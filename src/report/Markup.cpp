/*
 * Replaces special characters in one pass, copying the stretches between them as blocks, and
 * converts the result to UTF-8 last.
 */
#include "report/Markup.h"

#include "base/core/ForeignText.h"
#include "base/io/TinyXMLWriter.h"

namespace {

const char* FindEntity(char c) {
  switch (c) {
    case '"':
      return "&quot;";
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '>':
      return "&gt;";
    default:
      return nullptr;
  }
}

bool IsForbidden(char c) {
  // Where char is signed, bytes from 0x80 up are negative; without the first test they would count
  // as control characters and be lost.
  return (c >= 0 && c < ' ' && c != '\t' && c != '\n' && c != '\r') || c == 0x7F;
}

}  // namespace

BVString EscapeMarkup(const BVString& text) {
  const char* const start = text.CStr();
  const char* const end = start + text.GetLength();
  BVString result;
  const char* copied = start;
  for (const char* c = start; c < end; ++c) {
    const char* entity = FindEntity(*c);
    if (!entity && !IsForbidden(*c)) continue;
    result.Append(copied, static_cast<i32>(c - copied));
    if (entity) result += entity;
    copied = c + 1;
  }
  // Each replaced or dropped character moves copied past start, so equality means nothing changed.
  if (copied == start) {
    result = text;
  } else {
    result.Append(copied, static_cast<i32>(end - copied));
  }
  return RemoveNoncharacters(NameToUTF8(result));
}
