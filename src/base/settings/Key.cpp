/*
 * Puts a backslash before each slash and backslash of a name, and takes it away again.
 */
#include "base/settings/Key.h"

BVString KeyFromName(const BVString& name) {
  // Backslashes go first, or those put before slashes would be doubled too: "a/b" becomes "a\/b".
  return name.FindOneOf("\\/") < 0 ? name : name.Replace("\\", "\\\\").Replace("/", "\\/");
}

BVString NameFromKey(const BVString& key) {
  if (key.FindChar('\\') < 0) return key;
  BVString name;
  for (const char* p = key.CStr(); *p; ++p) {
    if (*p == '\\' && (p[1] == '\\' || p[1] == '/')) ++p;
    name += *p;
  }
  return name;
}
