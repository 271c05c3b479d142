/*
 * Parses the input as a settings database, then makes text of it.
 */
#include "base/settings/DataBase.h"
#include "fuzz/Fuzz.h"

void Fuzz(const std::string& data) {
  BVDataBase settings;
  settings.Parse(BVString(data.data(), static_cast<i32>(data.size())));
  settings.ToText();
}
