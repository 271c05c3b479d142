// The settings that a conversion goes by. A job settles them at one place (JobSettings.h), and
// completes them when it knows whether pages are to be flattened; whatever comes behind reads
// members. Each is called what its key is called, but for the three that mean something else by
// then.
#pragma once

#include "convert/setup/OptionValues.h"

struct ConversionSettings {
  explicit ConversionSettings(const BVDataBase& options = BVDataBase());

#define BV_KEY(type, name, ...) decltype(GetSetting(BVDataBase(), key::name)) name;
#define BV_KIND_KEY(type, name, ...) \
  decltype(GetSetting(BVDataBase(), key::name[0])) name[kObjectKindCount];
#define BV_CHOICE(...)
  BV_CONFIGURATION_KEYS(BV_KEY, BV_CHOICE)
  BV_KIND_KEYS(BV_KIND_KEY)
#undef BV_KEY
#undef BV_KIND_KEY
#undef BV_CHOICE
  i32 OutputIntent, SpotColorMode, ImageQuality;

  // What they were read from. Documents carry these texts along, and keys with a free end, such as
  // "ReportWarning_NAME", stand here alone.
  BVDataBase texts;

  void SetSpotColorMode(enum SpotColorMode mode);  // in the texts as well
  // The profile that results bring along: the destination, or the one behind a correction where
  // that is wanted.
  const BVString& GetEmbeddedProfile() const {
    return CorrectionMode == 1 && EmbedCorrectionDstProfile ? CorrectionDstProfile : DstProfile;
  }
};
