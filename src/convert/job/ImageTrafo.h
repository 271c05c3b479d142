// The one transform that converts a whole image, or all colours of a type.
#pragma once

#include "match/ICCColorMatcher.h"

struct ConversionSettings;

struct ImageTrafo {
  BVPtr<BVTrafo> trafo;       // null when nothing is to be converted
  BVProfileSpec destination;  // that the results are meant for
  BVInkColorSpace inks;       // of the results, where there are named ones
};

// `use` is a BVColorUse. The inks name the channels of n colours; they are empty for other types.
// The profile that the image brings may be null.
ImageTrafo NewConversionTrafo(u32 use, u32 colorType, const BVInkColorSpace& inks,
                              const BVPtr<BVICCProfile>& embedded,
                              const ConversionSettings& settings, BVICCColorMatcher& matcher,
                              BVReport* report, BVProgress* progress);

// Whether colours come out as they went in, to the last digit. That is the answer for colours that
// are right already.
bool ChangesNothing(BVTrafo& trafo);
// A transform for the colours of a picture, beside which channels lie that are no colours. Those in
// `masks` pass; the others of `channels` go. Where masks pass, the results have names.
ImageTrafo AddMasks(const ImageTrafo& colors, u32 colorType, const BVInkColorSpace& channels,
                    BVInkColorSpace masks);
