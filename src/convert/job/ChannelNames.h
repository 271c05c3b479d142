// Conversions find channels by their names, and pictures may have any: equal ones, none, or those
// of process inks for a mask or a spot ink. Such channels get names of their own while a picture is
// converted, and its result has the old ones again.
#pragma once

#include "color/space/InkColorSpace.h"
#include "image/PhotoShopImageResource.h"

class BVICCColorMatcher;
class BVPixMap;
class BVReport;
struct ConversionSettings;

class ChannelNames {
 public:
  // Changes nothing where all channels can be told apart.
  void MakeDistinct(BVPixMap& source);
  // Channels with new names follow the rules and the tone curves of their old ones.
  void CopyRules(const ConversionSettings& options, BVICCColorMatcher& matcher) const;
  // For what the source was converted to, which has these channels.
  void Restore(BVPixMap& result, BVInkColorSpace channels) const;
  // For the source itself, when it stays as it is.
  void RestoreSource(BVPixMap& source) const;
  // For all that a report tells of the channels.
  void RestoreReport(BVReport& report) const;

 private:
  struct Change {
    BVString old, name;
    bool isInk;
  };
  BVString GetOldText(const BVString& text) const;
  BVArray<BVString> GetOldNames(const BVArray<BVString>& names) const;

  BVArray<Change> changes_;
  BVInkColorSpace oldNames_;
  BVPhotoShopImageResource oldResources_;
};
