// The one thing that the reader of CxF documents must know of profiles.
#include "chart/format/CxFReader.h"
#include "icc/profile/ICCProfileBasic.h"
#include "icc/profile/ProfileMeasurements.h"

BVString BVCxFReader::ReadTextOfProfile(const BVFileSpec& file) const {
  BVICCProfileBasic profile;
  profile.ReadFile(file);
  return GetEmbeddedCxF(profile);
}
