// What the profile tagger knows of an image, and the decision which profile it gets.
#pragma once

#include "convert/tagger/ProfileTagger.h"
#include "image/PixMap.h"
#include "match/ProfileNames.h"

struct TaggerImageInfo {
  // What an image ends up with, besides the position of one of the tagger's profiles.
  enum Decision : i32 { kOutputIntent = -1, kDefault = -2, kEmbedded = -3, kNothing = -4 };

  u32 objectNumber = 0;  // in a document, like the profile's stream, the pages and the count
  u32 colorType = 0;
  i32 width = 0, height = 0;
  TaggerImageTest test;
  BVPtr<BVICCProfile> embeddedProfile;  // or null
  u32 profileNumber = 0;
  double embeddedQuality = 0, outputIntentQuality = 0, defaultQuality = 0;
  BVString log;
  BVPtr<BVPixMap> thumbnail;  // or null
  BVArray<i32> pages;         // that draw it, from 0
  i32 useCount = 0;

  // What EvaluateImage finds.
  i32 decision = kNothing;
  i32 annotationType = 0;  // as GetAnnotationColor counts it
  BVDataBase results;      // for the list "Images" of the report
  BVString description;    // for people
};

// Each may be undefined; the others are in memory.
struct TaggerProfiles {
  BVProfileSpec outputIntent, defaultProfile;
  bool onlyThese = false;  // an image gets none of the tagger's profiles, however well one fits
};

// Whether the colour space of an image is to change, and to which profile. Without one it becomes
// that of the device.
struct TaggerChange {
  bool isChanged = false;
  BVProfileSpec profile;
};

// The report may be null.
TaggerChange EvaluateImage(TaggerImageInfo& image, TaggerProfiles& profiles,
                           BVProfileTagger& tagger, BVReport* report);

// How well the image's own profile fits, if it has one. Profiles may be reduced to what displays
// need; then the image keeps its profile.
void RateEmbeddedProfile(TaggerImageInfo& image, const BVMatrix& samples, BVProfileTagger& tagger,
                         BVStream* log);
// A line of the log: "Embedded-CMYK (Coated) = 81.5%".
BVString FormatQuality(const char* prefix, u32 colorType, const BVICCProfile& profile,
                       double quality);
