// The settings that a conversion goes by, read once when its job has settled them. Each member is
// called what its key is called, but for the three that mean something else by then.
#pragma once

#include "convert/setup/OptionValues.h"

struct ConversionSettings {
  explicit ConversionSettings(const BVDataBase& options = BVDataBase());

#define BV_KEY(type, name, ...) decltype(GetSetting(BVDataBase(), key::name)) name;
#define BV_CHOICE(...)
  BV_CONFIGURATION_KEYS(BV_KEY, BV_CHOICE)
#undef BV_KEY
#undef BV_CHOICE
  i32 OutputIntent, SpotColorMode, ImageQuality;
};
