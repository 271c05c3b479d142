#include "convert/setup/ConversionSettings.h"

ConversionSettings::ConversionSettings(const BVDataBase& options) {
#define BV_KEY(type, name, ...) name = GetSetting(options, key::name);
#define BV_CHOICE(...)
  BV_CONFIGURATION_KEYS(BV_KEY, BV_CHOICE)
#undef BV_KEY
#undef BV_CHOICE
  OutputIntent = GetSetting(options, running::OutputIntent);
  SpotColorMode = GetSetting(options, running::SpotColorMode);
  ImageQuality = GetSetting(options, running::ImageQuality);
}
