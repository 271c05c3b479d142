// Values of a store inside a text.
#include "base/core/String.h"
#include "base/settings/DataBase.h"

namespace {

// Where the name of a "$name" ends.
bool EndsName(char c) {
  // The underscore ends a name too: "$Page_1" asks for "Page" and keeps "_1" as text.
  return c == 0 || std::strchr(" \t\n\r.,#+-*/()[]{}\\!\"$%&=?<>_", c) != nullptr;
}

}  // namespace

// Goes through the text once, copying what lies between the variables. Inserted values are not
// searched again, so a value that holds "$" cannot start a loop.
BVString BVString::ExpandVariables(const BVDataBase& store, bool strict) const {
  const char* const text = CStr();
  const i32 length = GetLength();
  BVString result;
  i32 copied = 0;
  for (i32 dollar; (dollar = FindChar('$', copied)) >= 0;) {
    i32 start = dollar + 1;
    // At the end of the text this reads the closing zero. With "$(" and no ")" the name is empty,
    // because "(" ends a name.
    const i32 closing = text[start] == '(' ? FindChar(')', start) : -1;
    i32 end = closing;
    if (closing >= 0) {
      ++start;
    } else {
      for (end = start; end < length && !EndsName(text[end]);) ++end;
    }
    const BVString name(text + start, end - start);
    result.Append(text + copied, dollar - copied);
    if (store.HasKey(name)) {
      result += store.GetString(name);
    } else {
      const BVString unknown = "$" + name;
      if (strict) BVRaise(BVError::NotFound, "BVString", __LINE__, unknown.CStr());
      result += unknown;
    }
    // Continues behind the name, or behind the ")" when there is one.
    copied = closing >= 0 ? end + 1 : end;
  }
  result.Append(text + copied, length - copied);
  return result;
}
