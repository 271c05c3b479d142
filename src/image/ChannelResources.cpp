/*
 * Builds two parallel lists, names and display records, for the channels beyond an image's colour
 * space, or for all three of CMY. CountProcessChannels decides where those channels begin; the
 * records come from the profile, the source's resources or default colours, and SetResources
 * stores both lists together. Their order must agree, since a record belongs to a channel by its
 * position alone.
 */
#include "image/ChannelResources.h"

#include "color/space/Colors.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileInks.h"

namespace {

void SetResources(BVPixMap& image, const BVArray<BVString>& names,
                  const BVArray<PhotoShopDisplayInfo>& infos) {
  BVPhotoShopImageResource resources;
  // Works on a copy of what is there, so that other resources, such as the resolution, survive.
  if (image.GetImageResources()) resources = *image.GetImageResources();
  resources.SetChannelNames(names);
  resources.SetDisplayInfo(infos);
  image.SetImageResources(&resources);
}

i32 CountProcessChannels(const BVInkColorSpace& inks) {
  // The order decides: CMYK is asked first, gray last, and 0 means that each channel is an ink of
  // its own.
  return inks.IsCMYKBased(true)                      ? 4
         : inks.IsRGBBased(true) || IsLabBased(inks) ? 3
         : IsGrayBased(inks)                         ? 1
                                                     : 0;
}

PhotoShopDisplayInfo MakeSpot(const BVVector& color) {
  return {PhotoShopColorFromColor(color), 0, PhotoShopDisplayInfo::kSpot};
}

// The kind of a channel, such as a mask, stays what it was in the source.
bool FindInfo(const BVPhotoShopImageResource* source, const BVString& name,
              PhotoShopDisplayInfo& info) {
  if (!source) return false;
  const BVArray<BVString> names = source->GetChannelNames();
  const BVArray<PhotoShopDisplayInfo> infos = source->GetDisplayInfo();
  // Lists of unequal length are read only as far as both go, and the first match wins.
  for (i32 i = 0; i < names.GetCount() && i < infos.GetCount(); ++i) {
    if (!BVInkColorSpace::ChannelNamesMatch(names.GetAt(i), name)) continue;
    info = infos.GetAt(i);
    return true;
  }
  return false;
}

}  // namespace

bool IsGrayBased(const BVInkColorSpace& channels) {
  // Black alone is not enough, and a later channel such as Cyan makes this a set of inks.
  if (channels.GetChannelCount() < 2 || !(channels.GetChannelName(0) == "Black")) return false;
  for (i32 i = 1; i < channels.GetChannelCount(); ++i) {
    if (BVInkColorSpace::IsCMYKChannelName(channels.GetChannelName(i))) return false;
  }
  return true;
}

i32 CountColors(const BVPixMap& image) {
  const BVInkColorSpace names = image.GetChannelNames();
  const i32 known = CountProcessChannels(names), count = names.GetChannelCount();
  if (known > 0 || count < 2 || !(names.GetChannelName(0) == "Black")) return known;
  const BVPhotoShopImageResource* const resources = image.GetImageResources();
  // Black and Cyan may be two inks, or gray with a mask called Cyan. One display record for these
  // two channels describes only the second, so there is 1 colour; any other number of records
  // gives 0.
  return resources && resources->GetDisplayInfo().GetCount() == count - 1 ? 1 : 0;
}

BVInkColorSpace MakeLabChannels() {
  return BVInkColorSpace("Lab_L", "Lab_a", "Lab_b");
}

bool IsLabBased(const BVInkColorSpace& channels) {
  const BVInkColorSpace lab = MakeLabChannels();
  if (channels.GetChannelCount() < 4) return false;
  for (i32 i = 0; i < 3; ++i) {
    if (!(channels.GetChannelName(i) == lab.GetChannelName(i))) return false;
  }
  return true;
}

void DescribeMasks(BVPixMap& image, i32 colors) {
  BVArray<BVString> names = image.GetChannelNames().GetChannelNames();
  for (i32 i = 0; i < colors; ++i) names.RemoveAt(0);
  BVPhotoShopImageResource resources;
  if (image.GetImageResources()) resources = *image.GetImageResources();
  BVArray<PhotoShopDisplayInfo> infos = resources.GetDisplayInfo();
  const i32 described = resources.GetChannelNames().GetCount();
  if (infos.GetCount() >= names.GetCount() && described >= names.GetCount()) return;
  // The transparency of the picture comes first, and is often the one that is left out.
  if (described < names.GetCount() && !infos.IsEmpty() && infos.GetCount() < names.GetCount()) {
    // With two masks and one record, the blank one goes first and the record that was read
    // describes the second mask.
    infos.InsertAt(0, PhotoShopDisplayInfo());
  }
  while (infos.GetCount() < names.GetCount()) infos.Add(PhotoShopDisplayInfo());
  SetResources(image, names, infos);
}

void SetChannelResourcesFromProfile(const BVICCProfile* profile, BVPixMap& image,
                                    const BVInkColorSpace& inks,
                                    const BVPhotoShopImageResource* source) {
  const BVInkColorSpace known = profile ? GetProfileInkNames(*profile, false) : BVInkColorSpace();
  BVArray<BVString> names;
  BVArray<PhotoShopDisplayInfo> infos;
  // For CMYK and Orange this starts at 4, so only Orange gets an entry.
  for (i32 i = CountProcessChannels(inks); i < inks.GetChannelCount(); ++i) {
    const BVString name = inks.GetChannelName(i);
    const i32 channel = known.FindChannel(name);
    PhotoShopDisplayInfo info;
    if (channel >= 0) {
      info = MakeSpot(GetProfileInkColor(*profile, channel, false));
    } else if (!FindInfo(source, name, info)) {
      info = MakeSpot(BVColors::GetChannelDisplayColor(inks.GetColorType(), i));
    }
    names.Add(name);
    infos.Add(info);
  }
  // The image changes only from here on, so the source may be the image's own resources.
  SetResources(image, names, infos);
  image.SetChannelNames(inks);
}

void SetCMYChannelResources(const BVICCProfile* profile, BVPixMap& image) {
  const BVArray<BVString> names = BVInkColorSpace::MakeForType(kColorCMY).GetChannelNames();
  BVArray<PhotoShopDisplayInfo> infos;
  for (i32 i = 0; i < names.GetCount(); ++i) {
    BVVector color;
    if (profile) color = GetProfileInkColor(*profile, i, false);
    // Still empty without a profile, or where the profile gives no colour for the ink.
    if (color.GetDim() == 0) color = BVColors::GetChannelDisplayColor(kColorCMY, i);
    infos.Add(MakeSpot(color));
  }
  SetResources(image, names, infos);
}
