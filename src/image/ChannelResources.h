// Tells Photoshop what the channels of a converted image are: their names, and colours to show them
// in.
#pragma once

#include "image/PixMap.h"

// Gray is named as the black ink that it is printed with; masks or spot inks may follow.
bool IsGrayBased(const BVInkColorSpace& channels);
// Lab beside other channels, which codecs read when the caller asks for them.
BVInkColorSpace MakeLabChannels();
bool IsLabBased(const BVInkColorSpace& channels);

// How many channels of a picture are those of its colour space. Gray beside a channel that is
// called like an ink looks like a picture in both inks, but for what is told of the further
// channels.
i32 CountColors(const BVPixMap& image);

// The channels of the image become those of the ink space, in its order. The colours are those of
// the profile or, for inks that it doesn't know, those in the resources of the source. Both may be
// null.
void SetChannelResourcesFromProfile(const BVICCProfile* profile, BVPixMap& image,
                                    const BVInkColorSpace& inks,
                                    const BVPhotoShopImageResource* source);
// Three channels. The profile, which may be null, tells their colours.
void SetCMYChannelResources(const BVICCProfile* profile, BVPixMap& image);
// Behind so many colours of a picture that was read: channels that its file does not describe are
// masks, not inks.
void DescribeMasks(BVPixMap& image, i32 colors);
