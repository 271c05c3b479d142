// What many kinds of profiles begin and end with: profiles behind options, transforms, grid sizes,
// connection spaces, colorants.
#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "base/core/ForeignText.h"
#include "base/platform/System.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/DeviceData.h"
#include "icc/display/MonitorMgr.h"
#include "icc/profile/ProfileInks.h"
#include "icc/tag/ICCColorTags.h"
#include "math/grid/GridPoints.h"
#include "profiler/calc/Profiler.h"

namespace {

constexpr char kSource[] = "BVTNRProfiler";

BVPtr<BVICCProfile> ReadProfile(const BVFileSpec& file) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(file);
  return profile;
}

// Where a profile lies that may be named without its folder.
BVFileSpec FindProfileFile(const BVFileSpec& file) {
  // The path as given wins. After that just the file name is looked for in the two folders, in
  // this order. It raises an error if there is no such file, so callers need not test the result.
  if (BVSystem::FileExists(file)) return file;
  for (const u32 folder : {2u, 3u}) {
    BVFileSpec other(file.GetName());
    other.SetSpecialFolder(folder);
    if (BVSystem::FileExists(other)) return other;
  }
  BVRaise(BVError::FileNotOpen, kSource, __LINE__, file.GetName().CStr());
}

}  // namespace

// The value of the option may be a marker for a profile in memory, the word for the monitor's
// profile, or a file. Anything else gives null, while a file that cannot be found raises an error.
BVPtr<BVICCProfile> BVTNRProfiler::GetProfileRef(const BVString& key) {
  const BVString value = GetOption(key);
  if (value.IsEmpty()) return nullptr;
  if (value == "BVICCProfileRef") {
    // Profiles in memory are kept in a slot for each key. A key without a slot gives null, as an
    // empty slot does.
    const BVPtr<BVICCProfile>* slot = FindSlot(key);
    return slot ? *slot : nullptr;
  }
  if (value == "MonitorProfile") {
    return ReadProfile(GetMonitorProfile(GetIntOption("MntrID"), true));
  }
  const BVFileSpec file = BVFileSpec(ToUTF8(value));
  return file.DetectFileKind() == BVFileSpec::kProfile ? ReadProfile(FindProfileFile(file))
                                                       : nullptr;
}

// Does nothing if the option names no profile. One that cannot be read is logged and left out, so
// the target can still be saved.
void BVTNRProfiler::EmbedProfile(BVICCProfile& target, u32 signature, const BVString& key) {
  try {
    const BVPtr<BVICCProfile> profile = GetProfileRef(key);
    if (!profile) return;
    // A profile handed over in memory need not have a file, so its data is taken from the object.
    // The others were read from a file and are taken from there.
    if (GetOption(key) == "BVICCProfileRef")
      return target.SetDataTagFromProfile(signature, *profile);
    target.SetDataTagFromFile(signature, profile->GetSourceFile());
  } catch (const BVError& error) {
    // Running out of memory says nothing about the profile, so it must not pass for one that
    // cannot be read.
    if (error.GetCode() == BVError::MemFullErr) throw;
    Log(("EmbedProfile() " + key + " cannot be read and is not saved").CStr());
  }
}

// Gives the way from device to colours behind an option, whether it holds a profile or measured
// data. An empty option gives null. Measured data is first scaled to the connection space and then
// interpolated.
BVPtr<BVTrafo> BVTNRProfiler::NewProfileDataTrafo(const BVString& key, i32 intent, i32 gridOption) {
  const BVString value = GetOption(key);
  if (value.IsEmpty()) return nullptr;
  const BVFileSpec file = BVFileSpec(ToUTF8(value));
  if (value == "BVICCProfileRef" || file.DetectFileKind() == BVFileSpec::kProfile) {
    const BVPtr<BVICCProfile> profile = GetProfileRef(key);
    return profile ? profile->GetForwardTrafo(intent, gridOption) : nullptr;
  }

  // The word "ProfileData" says that the chart itself is kept as text in a second option: for
  // "BlackGeneration" that is "BlackGenerationData". Any other value is read as the file of a
  // chart.
  const BVColorChart chart =
      value == "ProfileData" ? BVColorChart(GetOption(key + "Data")) : BVColorChart(file);
  const BVMatrix device = chart.GetData(kClassDevice);
  BVMatrix measured = chart.GetData(kClassCIE);
  BVVector black, white;
  // Black and white come from the measured values as they are, so this has to be done before the
  // mapping changes them.
  CalcBlackAndWhitePoint(device, measured, black, white, 0);
  const BVPtr<BVXYZTrafoBase> mapping =
      BVXYZTrafoBase::Create(intent, BVXYZTrafoBase::kChromaticBlacks);
  // The black and white of the chart go to XYZ black and to the D50 white of the connection space,
  // as tables of a profile would have them.
  mapping->SetBlackAndWhite(black, white, BVColors::GetXYZBlack(), BVColors::GetD50White());
  measured = ConvertColors(kColorLab, mapping->ApplyMatrix(measured));
  const BVPtr<BVTrafo> trafo = NewColorInterpolationTrafo(device, measured);
  // The caller gets the interpolation itself if it wants no table. Otherwise a link samples it
  // with the grid option.
  if (gridOption == BVICCProfile::kUnsampled) return trafo;
  const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(trafo.Get(), gridOption);
  return link;
}

namespace {

// Profiles store the points of a side in a byte, and what has too many colours never ends.
void CheckGridSize(const char* key, i32 points, i32 inputs) {
  constexpr i32 kMostPoints = 255;
  constexpr double kMostColors = 1 << 23;
  // With three inputs 203 points still pass, as 203^3 is 8365427 and the limit 8388608, but 204 do
  // not. With four inputs the last to pass is 53. The power is taken in floating point, so many
  // inputs do not overflow an integer.
  if (points > kMostPoints || std::pow(points, inputs) > kMostColors) {
    BVRaise(
        BVError::OutOfRange, kSource, __LINE__,
        (BVString(key) + ": tables have 255 points a side and 8 million colours at most").CStr());
  }
}

}  // namespace

// Three steps, each over the one before: a row chosen by ProfileSize, a minimum for devices with
// many inks, then the size of each table from its own option.
BVICCProfilePrtr::GridSizes BVTNRProfiler::GetGridSizes(u32 deviceType) {
  // Requests of CalcGridPoints by "ProfileSize" from -3 on: for the perceptual tables from and to
  // the device, and for both tables of the other intents where these differ.
  constexpr i32 kSame = 1;
  // The eight rows belong to the sizes -3 to 4. The value of kSame is a marker and not a request:
  // it takes over what the perceptual table of the same direction asks for.
  constexpr struct {
    i32 fromDevice, toDevice, relative, saturation;
  } kSizes[] = {{-2, -2, -4, -4},       {-4, -4, -2, kSame},   {-4, -4, kSame, kSame},
                {-1, -1, kSame, kSame}, {0, 0, kSame, kSame},  {-6, -2, kSame, 0},
                {-2, -2, -5, kSame},    {-5, -5, kSame, kSame}};
  constexpr i32 kSmallest = -3, kUsual = 1, kLargest = 4;
  const bool choosesSize = !GetOption("ProfileSize").IsEmpty();
  const i32 wantedSize = GetIntOption("ProfileSize", kUsual);
  // Too large a size gets the last row, but one below -3 gets the usual row and not the smallest.
  // So 9 is used as 4, which is row 7, and -5 as 1, which is row 4.
  const auto& row =
      kSizes[(wantedSize < kSmallest ? kUsual : std::min(wantedSize, kLargest)) - kSmallest];
  const i32 channels = BVColors::GetChannelCount(deviceType);
  // The inputs are part of the request, so one row gives tables to the device, with 3 inputs,
  // another number of points than tables from a device with more.
  const auto getSize = [](i32 inputs, i32 request, i32 perceptual) {
    return CalcGridPoints(inputs, request == kSame ? perceptual : request);
  };
  BVICCProfilePrtr::GridSizes sizes;
  sizes.a2b0 = CalcGridPoints(channels, row.fromDevice);
  sizes.a2b1 = getSize(channels, row.relative, row.fromDevice);
  sizes.a2b2 = getSize(channels, row.saturation, row.fromDevice);
  // Three points for each of eight or nine inks leave grays to how a program interpolates, and two
  // for each of ten leave everything between paper and solids to it.
  const i32 fewest = channels == 8 || channels == 9 ? 4 : channels >= 10 && channels <= 12 ? 3 : 0;
  // The minimum holds just as long as nobody chose a ProfileSize. For nine inks 3 points are
  // raised to 4, which makes 4^9 = 262144 colours.
  if (!choosesSize) {
    for (i32* size : {&sizes.a2b0, &sizes.a2b1, &sizes.a2b2}) *size = std::max(*size, fewest);
  }
  sizes.b2a0 = CalcGridPoints(3, row.toDevice);
  sizes.b2a1 = getSize(3, row.relative, row.toDevice);
  sizes.b2a2 = getSize(3, row.saturation, row.toDevice);
  // Copied before the options are read, so GridB2A1 alone does not change the gamut table. That
  // has GridGamut.
  sizes.gamut = sizes.b2a1;

  // The size is a reference into the result, so setting it through this constant table changes the
  // sizes that are returned.
  const struct {
    const char* key;
    i32& size;
    i32 inputs;
  } kOptions[] = {
      {"GridA2B0", sizes.a2b0, channels}, {"GridA2B1", sizes.a2b1, channels},
      {"GridA2B2", sizes.a2b2, channels}, {"GridB2A0", sizes.b2a0, 3},
      {"GridB2A1", sizes.b2a1, 3},        {"GridB2A2", sizes.b2a2, 3},
      {"GridGamut", sizes.gamut, 3},
  };
  for (const auto& option : kOptions) {
    const i32 wanted = GetIntOption(option.key);
    // A table needs two points a side to interpolate between, so 1 and less, like an option that
    // is not set, keep the size found above.
    if (wanted <= 1) continue;
    // Checked before it is stored, so a size that is too large ends in an error that names the
    // option.
    CheckGridSize(option.key, wanted, option.inputs);
    option.size = wanted;
  }
  return sizes;
}

// Perceptual is 0 in ICC profiles, so a missing option has to be told by its empty text and not by
// its number.
i32 BVTNRProfiler::GetRendering(i32 defaultIntent) {
  const BVString text = GetOption("Rendering");
  return text.IsEmpty() ? defaultIntent : text.ToInt();
}

namespace {

// `luminance` is that of the lightest colour in percent of the paper.
u32 ChoosePCS(BVTNRProfiler& profiler, double luminance) {
  constexpr double kLimit = 103;
  const BVString name = profiler.GetOption("PCSType", "Auto");
  // A named space is used whatever the luminance. A name that is not known falls back to Lab.
  if (name.CompareNoCase("Auto") != 0) {
    const u32 type = BVColors::GetTypeFromName(name);
    return BVColors::IsKnownType(type) ? type : u32{kColorLab};
  }
  // Lab in a profile ends at about L* 100, the paper, so much lighter colours, as fluorescent ones
  // can be, would be cut. XYZ has room above white. Up to 3 percent is put up with: 102 stays Lab,
  // 110 takes XYZ.
  if (luminance <= kLimit) return kColorLab;
  profiler.Log("GetRecommendedPCS() use PCS=XYZ (colors > 103% Substrate-Y)");
  return kColorXYZ;
}

}  // namespace

// Takes the luminance from measured patches, where the other overload asks a transform. Both leave
// the choice to ChoosePCS, so the same limit holds for them.
u32 BVTNRProfiler::GetRecommendedPCS(const BVMatrix& device, const BVMatrix& measured) {
  return ChoosePCS(*this, GetRelativeMaxLuminance(device, measured));
}

u32 BVTNRProfiler::GetRecommendedPCS(BVTrafo* trafo) {
  return ChoosePCS(*this, GetMaxRelativeLuminance(trafo));
}

// An empty option gives a vector without elements, which callers can test by its dimension.
BVVector BVTNRProfiler::GetOptionLab(const BVString& key) {
  const BVString value = GetOption(key);
  BVVector numbers;
  numbers.FromText(value);
  // One number alone is meant as b*: "-4" becomes 0, 0, -4. So L* is 0 here and is no lightness to
  // rely on.
  if (numbers.GetDim() == 1) return BVVector(3, kColorLab, 0, 0, numbers[0]);
  return value.IsEmpty() ? BVVector() : BVColors::ParseColor(kColorLab, value);
}

namespace {

// The device that has a channel which no option tells.
BVPtr<BVTrafo> FindDevice(BVICCProfile& profile, u32 space, i32 channel,
                          const BVICCProfile* reference, BVTrafo* trafo) {
  // Tests the number of channels, since the reference may have fewer than the profile that is
  // being made.
  const auto hasChannel = [channel](const BVICCProfile& owner) {
    return channel < BVColors::GetChannelCount(owner.GetColorSpace());
  };
  if (reference && hasChannel(*reference)) return reference->GetForwardTrafo(kIntentRelative);
  // Tried after the reference and before the profile's own tables.
  if (trafo && channel < trafo->GetSrcDim()) return BVPtr<BVTrafo>(trafo, false);
  // The tables of the profile serve just if they lead to colours. That leaves out named colours
  // and links, whose connection space is that of a device.
  if (profile.GetDeviceClass() != FourCC("nmcl") && BVColors::IsCIEType(profile.GetPCS()) &&
      hasChannel(profile)) {
    return profile.GetForwardTrafo(kIntentRelative);
  }
  // The last resort is the general conversion of the space, so the caller gets a device for each
  // channel.
  return BVNew<BVDefaultColorTrafo>(space, kColorLab);
}

// Documents call the inks of CMYK by these names, wherever a press has them. Others are named after
// their colour, but never like these. `taken` are the names of the channels, empty for some.
BVString MakeColorantName(BVTrafo& device, i32 channel, const BVVector& color,
                          const BVArray<BVString>& taken) {
  const BVInkColorSpace cmyk = BVInkColorSpace::MakeCMYK();
  // The place among cyan, magenta, yellow and black that this channel has on the press, or a
  // negative number for a further ink. The names known so far help the search.
  const i32 place =
      FindPressInks(&device, BVPressInks::kAll, BVInkColorSpace(taken)).GetFour().Find(channel);
  // The usual name is given once. If another channel already has it, this one is named after its
  // colour.
  if (place >= 0 && taken.Find(cmyk.GetChannelName(place)) < 0) return cmyk.GetChannelName(place);
  BVString name = BVColors::GetColorName(color);
  // Channels count from 0 and names from 1, so channel 4 without a colour name becomes "Channel
  // 5".
  if (name.IsEmpty()) name = "Channel " + BVString().FromInt(channel + 1);
  // The four process names count as taken even if no channel has them, so a further ink that looks
  // cyan is not mistaken for the process ink.
  BVArray<BVString> names = taken;
  for (const BVString& ink : cmyk.GetChannelNames()) names.Add(ink);
  return BVColors::MakeUniqueName(names, name);
}

}  // namespace

// Fills the table of colorants for one side of an N-colour profile. The table of the reference
// comes first, options go over it, and what is still open is calculated. The tag is added if each
// channel got a colour.
void BVTNRProfiler::CalcColorants(BVICCProfile& profile, ColorantSide side,
                                  const BVPtr<BVTrafo>& trafo, const BVICCProfile* reference) {
  const bool isDestination = side == kDstColorants;
  // A link keeps its destination space in the field where other profiles have the connection
  // space.
  const u32 space = isDestination ? profile.GetPCS() : profile.GetColorSpace();
  if (!BVColors::IsNColorType(space)) return;
  Log(isDestination ? "CalcCorrectionProfile() begin destination colorants"
                    : "CalcCorrectionProfile() begin colorants");
  const bool isLink = profile.GetDeviceClass() == FourCC("link");
  // A link, or a profile that leads to no CIE space, offers no space for the colours of the table,
  // so they are given in Lab.
  const u32 colorType =
      isLink || !BVColors::IsCIEType(profile.GetPCS()) ? u32{kColorLab} : profile.GetPCS();
  const i32 count = BVColors::GetChannelCount(space);
  const BVPtr<BVColorantTableTag> tag =
      BVNew<BVColorantTableTag>(isDestination ? FourCC("clot") : FourCC("clrt"));
  tag->SetCount(count);
  BVArray<BVString> names;
  // Keys count from 0, and each side has its own: "ChannelInfo0" and "DstChannelInfo0" are the
  // first channels.
  const auto getKey = [isDestination](i32 channel) {
    return (isDestination ? "DstChannelInfo" : "ChannelInfo") + BVString().FromInt(channel);
  };
  const auto setColorant = [&](i32 channel, const BVString& name, const BVVector& color) {
    tag->SetName(channel, name);
    // The settings keep the letters that the table has none for.
    if (GetOption(getKey(channel)).IsEmpty() && !(tag->GetName(channel) == name)) {
      // Asks the tag for the name it has just been given. If it comes back changed, the full name
      // goes to the options, unless the user has set one there.
      NoteOption(getKey(channel), name);
    }
    tag->SetColor(channel, ConvertColor(colorType, color));
    names.Add(name);
  };

  i32 known = 0;  // channels that the reference tells
  const auto* table =
      reference ? BVCast<BVColorantTableTag>(reference->FindTag(FourCC("clrt"))) : nullptr;
  if (table) {
    Log("CalcCorrectionProfile() get colorants from device profile");
    // The two may differ in their number of channels. Those beyond the shorter one are left to the
    // loop below.
    known = std::min(count, table->GetCount());
    for (i32 i = 0; i < known; ++i) {
      setColorant(i, GetProfileInkName(*reference, i, false),
                  table->GetColor(i, reference->GetPCS()));
    }
  }
  const auto getFields = [&](i32 channel) {
    // An option holds name, space and colour, parted by semicolons or commas, as in "Orange; Lab;
    // 65 50 70". Missing fields are filled with empty text, so the first three can be read without
    // a test.
    BVArray<BVString> fields = GetOption(getKey(channel)).ReplaceChar(';', ',').SplitAt(',');
    for (i32 i = 0; i < fields.GetCount(); ++i) fields[i] = fields[i].TrimChars();
    while (fields.GetCount() < 3) fields.Add(BVString());
    return fields;
  };
  // Names from options and the reference are gathered for all channels before any is made up.
  // Otherwise a name made for channel 0 could clash with one that an option gives to channel 5.
  BVArray<BVString> taken(count);
  for (i32 i = 0; i < count; ++i) {
    const BVString name = getFields(i).GetAt(0);
    taken[i] = name.IsEmpty() && i < known ? names[i] : name;
  }
  bool isComplete = true;
  for (i32 i = 0; i < count; ++i) {
    // What the reference told stays, unless an option for this channel asks for something else.
    if (GetOption(getKey(i)).IsEmpty() && i < known) continue;
    const BVArray<BVString> fields = getFields(i);
    const BVPtr<BVTrafo> device = FindDevice(profile, space, i, reference, trafo.GetOrNull());
    BVVector color;
    // The third field decides. With a name alone the colour is still calculated, from the
    // channel's display colour sent through the device.
    if (!fields.GetAt(2).IsEmpty()) {
      Log("CalcCorrectionProfile() overwrite colorant from options");
      color = BVColors::ParseColor(fields.GetAt(1).ToSignature(), fields.GetAt(2));
    } else {
      Log("CalcCorrectionProfile() calculate colorant by trafo");
      const u32 type = device->GetSrcType();
      color = device->Apply(BVColors::GetChannelDisplayColor(type ? type : space, i));
    }
    // One channel without a colour stops the work, as a table with a gap would give false colours.
    isComplete = isComplete && color.GetDim() > 0;
    if (!isComplete) break;
    BVString name = fields.GetAt(0);
    if (name.IsEmpty()) {
      name = MakeColorantName(*device, i, color, taken);
      // Kept for the channels that follow, so that two inks of like colour get different names.
      taken[i] = name;
    }
    setColorant(i, name, color);
  }
  // An incomplete table is dropped as a whole and the profile stays without this tag.
  if (isComplete) {
    profile.AddTag(tag);
  } else {
    Log("CalcCorrectionProfile() incomplete data");
  }
  Log(isDestination ? "CalcCorrectionProfile() end destination colorants"
                    : "CalcCorrectionProfile() end colorants");
}
