// What all kinds of device links read from a profiler's options in the same way, and write into
// their profiles.
#pragma once

#include "link/ColorException.h"

class BVChannelOrderTrafo;
class BVICCProfile;
class BVICCProfileLink;
class BVTNRProfiler;
class BVTrafoList;
struct BVPressInks;

// One end of a link. A transform counts in place of the profile's own.
struct LinkEnd {
  static constexpr i32 kSampled = 0;

  // What the option names: a profile, else the transform of measurements, or nothing.
  LinkEnd(BVTNRProfiler& profiler, const char* key, i32 intent, i32 gridOption = kSampled);
  LinkEnd() = default;
  u32 GetType() const;
  BVPtr<BVTrafo> GetColors() const;  // of the device; null without one
  BVPressInks FindInks() const;      // as the profile names them
  // Its channels are those of the order from now on, null for their own. What then has four
  // channels that are those of CMYK becomes CMYK.
  void OrderChannels(const BVPtr<BVChannelOrderTrafo>& order);

  BVPtr<BVICCProfile> profile;
  BVPtr<BVTrafo> trafo;
};

// That of a destination: as "ChannelOrder" tells or, without a word on its inks, so that those of
// CMYK come first. Null where they do.
BVPtr<BVChannelOrderTrafo> NewDstOrder(BVTNRProfiler& profiler, const LinkEnd& dst);
// Inks that the profile of a press never prints, and black that "InkMax" does not allow, stay out
// of links that lead there, unless "ChannelsActive" tells otherwise.
void LeaveOutUnusedInks(BVTNRProfiler& profiler, const LinkEnd& dst);

// Let a link between ordered channels begin and end in those of the devices, of that type. Curves
// at its ends stay there, as tables take them.
void BeginInDevice(BVTrafoList& link, const BVPtr<BVChannelOrderTrafo>& order, u32 type);
void EndInDevice(BVTrafoList& link, const BVPtr<BVChannelOrderTrafo>& order, u32 type);

// The numbers of a list; `store` keeps what counts otherwise as the option.
BVVector GetVectorOption(BVTNRProfiler& profiler, const BVString& key, const char* otherwise = "",
                         bool store = false);
u32 GetBitsOption(BVTNRProfiler& profiler, const char* key);  // a signed or an unsigned number
// How a link of that grid is built (BVDeviceLinkParams::SetModes).
i32 GetLinkQuality(BVTNRProfiler& profiler, i32 gridSize);

double GetExceptionTolerance(BVTNRProfiler& profiler);
BVString GetExceptionList(BVTNRProfiler& profiler, i32 gridSize);
// The list names colours of the source, which has ordered channels now and another type.
BVString OrderExceptions(const BVString& list, const BVChannelOrderTrafo* order, u32 type,
                         u32 orderedType);
// Null when neither the flags nor the list make an exception.
BVPtr<BVColorException> NewLinkException(BVTNRProfiler& profiler, u32 srcType, u32 dstType,
                                         u32 flags, const BVString& list);

// Error 3 unless the white has light, and more of it than the black: colours cannot be brought to
// another medium.
void CheckMedium(const BVVector& black, const BVVector& white);

// What the link was made from. Profiles may be null.
void SetLinkSources(BVTNRProfiler& profiler, BVICCProfileLink& link, const BVICCProfile* source,
                    const BVICCProfile* abstract, const BVICCProfile* destination);
// "SrcProfile" and "DstProfile" as parts of the link, as far as "SaveProfiles" asks for them.
void EmbedLinkProfiles(BVTNRProfiler& profiler, BVICCProfile& link);
