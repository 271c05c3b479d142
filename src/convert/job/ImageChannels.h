// The channels of images beyond those of their colour space: inks of their own, masks and
// transparency. Files name them in Photoshop's image resources.
#pragma once

#include "base/core/Templates.h"

class BVDataBase;
class BVICCColorMatcher;
class BVICCProfile;
class BVInkColorSpace;
class BVPixMap;
class BVPixMapTiff;
class BVReport;
class PDFInfo;
struct ConversionSettings;

// Rules for all of them, in the rules of the matcher. `removesTransparency` says that the first
// further channel is the transparency of the picture. The profile that the image brings may be
// null. Error 9 for an ink without a colour.
void AddImageChannelRules(const BVPixMap& image, const ConversionSettings& options,
                          bool removesTransparency, const BVPtr<BVICCProfile>& embedded,
                          BVICCColorMatcher& matcher, BVReport* report);
// The colour type of a picture beside whose colours there are only masks and transparency, which no
// rule turns into inks; 0 for any other. `kept` gets those that stay, by the same rules.
u32 GetColorTypeBesideMasks(const BVPixMap& image, const ConversionSettings& options,
                            bool removesTransparency, const BVICCColorMatcher& matcher,
                            BVInkColorSpace& kept);
// Takes what became of removed channels out of the report on spot colours.
void RemoveAlphaChannelsFromSpotReport(BVReport& report);

// Gives an image that was rendered from a document the colours of that document's inks, and of
// those of its press, which may be null. A warning for an image whose channels are others.
void SetTiffChannelInfoFromDocument(const BVDataBase& options, const PDFInfo& document,
                                    const BVPtr<BVICCProfile>& press, BVPixMapTiff& image,
                                    BVReport* report);
