// Profiles that the converted document carries: as colour spaces, and as its output intent.
#pragma once

#include "convert/pdf/ColorProcessor.h"

class PDFEmbeddedProfiles {
 public:
  explicit PDFEmbeddedProfiles(PDFColorProcessor& processor) : processor_(processor) {}

  // An ICCBased space with the profile, embedded once; null when the options want none, unless it
  // is forced, and for a profile of another type than the wanted one (0 for any).
  PDFObj Embed(BVProfileSpec& profile, u32 colorType, bool force);
  PDFObj Find(const BVProfileSpec& profile) const;  // null when it was not embedded

  // Sets, replaces or removes the output intent, as the options want it.
  void SetOutputIntent();

 private:
  struct Entry {
    BVProfileSpec profile;
    PDFObj space;
  };

  PDFObj FindIntentProfile(i32 mode) const;
  PDFObj MakeIntent(const PDFObj& profile, bool isReference) const;

  PDFColorProcessor& processor_;
  BVArray<Entry> entries_;
};
