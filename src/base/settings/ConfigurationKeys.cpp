#include "base/settings/ConfigurationKeys.h"

#include <algorithm>

#include "base/core/Debug.h"

namespace {

constexpr BVKeyName kKeys[] = {
#define BV_KEY(type, name, ...) key::name,
    BV_CONFIGURATION_KEYS(BV_KEY, BV_KEY)
#undef BV_KEY
};
constexpr BVKeyName kFamilies[] = {
#define BV_KEY(name, ...) key::name,
    BV_KEY_FAMILIES(BV_KEY)
#undef BV_KEY
};

template <class T>
bool IsAny(const BVKindKeys<T>& keys, const BVString& name) {
  return std::any_of(keys.keys, keys.keys + kObjectKindCount,
                     [&](const BVKeyName& key) { return name == key; });
}

}  // namespace

bool GetSetting(const BVDataBase& settings, const BVKey<bool>& key) {
  return settings.HasKey(key) ? settings.GetString(key).ToBool() : key.defaultValue;
}

i32 GetSetting(const BVDataBase& settings, const BVKey<i32>& key) {
  return settings.GetInt(key, key.defaultValue);
}

double GetSetting(const BVDataBase& settings, const BVKey<double>& key) {
  return settings.GetDouble(key, key.defaultValue);
}

BVString GetSetting(const BVDataBase& settings, const BVKey<const char*>& key) {
  return settings.GetString(key, key.defaultValue);
}

std::optional<bool> GetSetting(const BVDataBase& settings, const BVKey<std::optional<bool>>& key) {
  return settings.HasKey(key) ? std::optional(settings.GetString(key).ToBool()) : key.defaultValue;
}

std::optional<i32> GetSetting(const BVDataBase& settings, const BVKey<std::optional<i32>>& key) {
  return settings.HasKey(key) ? std::optional(settings.GetInt(key)) : key.defaultValue;
}

BVArray<BVKeyGroup> GetConfigurationKeys() {
#define BV_KEY(type, name, value, text) {#name, #value, text},
#define BV_KIND_KEY(type, name, value, text) {#name "CMYKImage", #value, text},
#define BV_FAMILY(name, prefix, ending, text) {prefix ending, "", text},
  return {{"Results", {BV_RESULT_KEYS(BV_KEY, BV_KEY)}},
          {"Colours", {BV_COLOR_KEYS(BV_KEY)}},
          {"Each kind of objects: CMYK, RGB, Gray or Lab, and Image or Vector",
           {BV_KIND_KEYS(BV_KIND_KEY)}},
          {"Spot colours", {BV_SPOT_COLOR_KEYS(BV_KEY, BV_KEY)}},
          {"PDF documents", {BV_DOCUMENT_KEYS(BV_KEY)}},
          {"Transparency", {BV_TRANSPARENCY_KEYS(BV_KEY)}},
          {"Images", {BV_IMAGE_KEYS(BV_KEY)}},
          {"Reports", {BV_REPORT_KEYS(BV_KEY)}},
          {"Jobs", {BV_JOB_KEYS(BV_KEY)}},
          {"The configuration itself", {BV_PRESET_KEYS(BV_KEY)}},
          {"Keys with a free end", {BV_KEY_FAMILIES(BV_FAMILY)}},
          {"Set by jobs and older programs", {BV_INNER_KEYS(BV_KEY)}}};
#undef BV_KEY
#undef BV_KIND_KEY
#undef BV_FAMILY
}

bool IsConfigurationKey(const BVString& name) {
  const char first = name.IsEmpty() ? 0 : name.GetAt(0);
  if (first == '.' || first == '_') return true;
#define BV_KEY(type, keys, ...) \
  if (IsAny(key::keys, name)) return true;
  BV_KIND_KEYS(BV_KEY)
#undef BV_KEY
  for (const BVKeyName& key : kKeys) {
    if (name == key) return true;
  }
  for (const BVKeyName& family : kFamilies) {
    if (name.Find(family) == 0 && name.GetLength() > family.GetLength()) return true;
  }
  return false;
}

void CheckConfigurationKey(const BVString& name, const BVString& configuration) {
  if (IsConfigurationKey(name)) return;
  BVDebug::Printf(BVDebug::kGeneral,
                  "Warning: \"%s\" in configuration \"%s\" is no key, and changes nothing",
                  name.CStr(), configuration.CStr());
}
