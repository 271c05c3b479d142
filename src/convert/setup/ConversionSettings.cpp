#include "convert/setup/ConversionSettings.h"

ConversionSettings::ConversionSettings(const BVDataBase& options) : texts(options) {
#define BV_KEY(type, name, ...) name = GetSetting(options, key::name);
#define BV_KIND_KEY(type, name, ...)                  \
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) \
    name[kind] = GetSetting(options, key::name[kind]);
#define BV_CHOICE(...)
  BV_CONFIGURATION_KEYS(BV_KEY, BV_CHOICE)
  BV_KIND_KEYS(BV_KIND_KEY)
#undef BV_KEY
#undef BV_KIND_KEY
#undef BV_CHOICE
  OutputIntent = GetSetting(options, running::OutputIntent);
  SpotColorMode = GetSetting(options, running::SpotColorMode);
  ImageQuality = GetSetting(options, running::ImageQuality);
  // For these two other numbers than 1 have never counted.
  ConvertVector = options.GetBool(key::ConvertVector);
  ConvertVectorLikeImages = options.GetBool(key::ConvertVectorLikeImages);
}

void ConversionSettings::SetSpotColorMode(enum SpotColorMode mode) {
  SpotColorMode = mode;
  texts.SetInt(running::SpotColorMode, mode);
}
