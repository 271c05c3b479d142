// Everything that a device link is built from: the two devices, how colours are to be rendered, how
// much of which ink is wanted, and which colours keep rules of their own. Fill it, hand it to
// NewDeviceLinkTrafo (DeviceLink.h) as often as you like, drop it. A plain value; copies share the
// transforms.
#pragma once

#include "color/cie/ColorDifference.h"
#include "color/separation/ColorSeparation.h"
#include "color/separation/PressInks.h"
#include "device/gamut/MultiColorGeneration.h"
#include "link/LinkParts.h"

class BVFileSpec;
class BVICCProfile;

// How the device values of the destination are found. Hosts and settings hold the numbers. What is
// said of black and inks is about destinations with black ink.
enum BVLinkType : u32 {
  kLinkByProfile = 0,       // the destination profile's own table
  kLinkKeepSeparation = 1,  // black keeps its part in the gray
  kLinkMaxBlack = 2,
  kLinkMinBlack = 3,
  kLinkLessBlack = 4,          // a little less black than in the source
  kLinkProfileSeparation = 5,  // as the destination profile separates
  kLinkNewSeparation = 6,      // as the `separation` of the parameters does
  kLinkInkControl = 7,         // by replaceCMY, addBlack and addCMY
  kLinkSaveInk = 8,
  kLinkOverlay = 9,       // adds black to that of the source
  kLinkKeepBlack = 10,    // the source's black, along the curve between the devices
  kLinkPreferBlack = 11,  // the same as far as the colour allows
  kLinkOptimizeBlack = 12,
  kLinkOverlaySeparation = 13,     // as 9, with the `separation`
  kLinkNormalizedSeparation = 14,  // the greater part of black: the source's or the separation's
  kLinkOptimizeCMYK = 15,
  kLinkSeparationPlusBlack = 16,
  kLinkBlackOnly = 17,  // neutral colours become black ink alone
  kLinkCompensateInkTotal = 18,
  kLinkTypes = 19
};

// The tone curves between two devices. Links that differ in nothing but their exceptions may share
// them: the first one makes them.
struct BVLinkTones : public BVObject {
  bool isKnown = false;
  BVPtr<BVColorLinearization> srcCurves, linkCurves;
  BVLinkShaper srcShaper, dstShaper;
  BVCurveLinearization blackCurve;
};

class BVDeviceLinkParams {
 public:
  BVDeviceLinkParams();

  // Set these two first: the profiles are read as the intents and the link type want it.
  u32 linkType = kLinkByProfile;
  // Intents as in ICCIntent.h. The second one gets a share of `factor`, if both are intents that
  // can be mixed.
  void SetRendering(i32 first, i32 second = 0, double factor = 0);

  // The devices. A given transform stands for the profile's own; null for both takes it away. Files
  // are profiles, or charts with measurements.
  void SetSrcProfile(const BVICCProfile* profile, const BVPtr<BVTrafo>& trafo = nullptr);
  void SetDstProfile(const BVICCProfile* profile, const BVPtr<BVTrafo>& trafo = nullptr);
  void SetSrcProfileFile(const BVFileSpec& file);
  void SetDstProfileFile(const BVFileSpec& file);
  void SetSrcTrafo(const BVPtr<BVTrafo>& trafo);     // from the device to colours
  void SetDstTrafo(const BVPtr<BVTrafo>& trafo);     // the same
  void SetDstInvTrafo(const BVPtr<BVTrafo>& trafo);  // from colours to the device
  // Changes colours between the two; error 3 for a profile that is not about colours alone.
  void SetAbstractProfile(const BVICCProfile* profile, const BVPtr<BVTrafo>& trafo = nullptr);
  // Replaces the result for the source colours that it takes.
  void SetMergeTrafo(const BVPtr<BVTrafo>& trafo) { mergeTrafo = trafo; }

  // The darkest colour that may be printed, and the most ink in percent. With a mode of
  // AutoSeparation.h they are adjusted to the device.
  static constexpr i32 kAsGiven = -1;
  void SetDstBlack(const BVVector& device, double mostInk, i32 mode = kAsGiven);

  // How inks are made.
  void SetSeparation(const BVPtr<BVColorSeparationBase>& newSeparation);
  void SetMultiColor(const BVPtr<BVMultiColorGeneration>& generation);
  void SetInkOptions(double replace, double black, double cmy);  // parts, 0 to 1
  void SetInkSaving(double chromatic, double neutral);
  void SetChannelsActive(u32 mask) { channelsActive = mask; }
  enum BlackOptions : u32 {
    kKeepZeroBlack = 1,   // hardly any black where the source has none
    kPreferBlackInk = 2,  // when inks have to be taken away
  };
  // With a quality below 0 a link searches for every colour, with 0 it does so with tables of the
  // devices. From 1 on it is a table itself; 2 and 3 are made quicker, of fewer colours. Where
  // there are many inks, it helps to know the grid of the profile that the link is for.
  void SetModes(i32 quality, u32 options, i32 points = 0) {
    linkQuality = quality, blackOptions = options, gridPoints = points;
  }

  void SetColorCorrection(double chroma, double lightness, const BVVector& gray);
  // Colours with rules of their own (ExceptionFlags.h, docs/links.md). Those to optimise are shared
  // out between both ends of the link. Black above `bypass` percent is taken over; 100 is never,
  // below 0 the link finds out from where on it does no harm.
  void SetExceptions(u32 flags, u32 flagsToOptimize, double tolerance, double bypass,
                     const BVString& list);
  // How colours are compared that cannot be printed; below 1 is kDeltaPerceptual. A negative error
  // limit is that of the inverse transforms.
  void SetOOGMethod(i32 method, double errorLimit);

  u32 GetSrcType() const { return srcTrafo ? srcTrafo->GetSrcType() : 0; }
  u32 GetDstType() const;
  BVTrafo* GetSrcTrafo() const { return srcTrafo.GetOrNull(); }  // lent

  // For those who build and analyse links. Change them with the functions above, which keep them in
  // line with each other.
  i32 intent = 0, intent2 = 0;
  double mergeFactor = 0;  // the share of the second intent, up to 0.5
  double chromaFactor = 1, lightnessShift = 0;
  BVVector grayCorrection;               // empty for none
  BVVector srcDeviceBlack, srcBlackPCS;  // colours are empty as long as they are not known
  BVVector dstDeviceBlack, dstBlackPCS;
  double totalInk = 400;
  double replaceCMY = 0, addBlack = 0, addCMY = 0;
  u32 blackOptions = 0;
  u32 channelsActive = kAllChannels;
  u32 exceptionFlags = 0, optimizeExceptionFlags = 0;
  BVString exceptionList;
  double exceptionRange = 0, bypassBlack = 100;
  i32 oogMethod = kDeltaPerceptual;
  double invErrLimit = -1;
  double inkSaveWeight = 0, inkSaveWeightNeutral = 0;
  i32 linkQuality = 1;
  i32 gridPoints = 0;  // 0 when not known
  BVPtr<BVTrafo> srcTrafo, dstTrafo, dstInvTrafo, abstractTrafo, mergeTrafo;
  BVPressInks dstInks;  // as far as a profile tells them
  BVPtr<BVColorSeparationBase> separation;
  BVPtr<BVMultiColorGeneration> multiColor;
  BVPtr<BVLinkParts> parts;  // new ones whenever the destination, or what else they hold, changes

  BVPtr<BVLinkTones> tones;  // null for own ones

  static constexpr u32 kAllChannels = 0xFFFF;

 private:
  i32 GetModelIntent() const;
  bool NeedsBlackPoint() const;
};

// With what is needed to judge the colours of a link as well.
class BVDeviceLinkParamsEx : public BVDeviceLinkParams {
 public:
  // For a plain link between two profiles; a type that they do not allow is replaced. Error 3
  // without one of them.
  void Setup(const BVICCProfile* src, const BVICCProfile* dst, i32 intent, u32 linkType,
             u32 multiColorMode, const BVVector& grayCorrection);

  BVPtr<BVTrafo> dstAbsTrafo;  // from the destination device to colours, absolute
};
