// Device links between two devices: the options tell how colours are rendered and separated,
// src/link builds the transform, and its table becomes the profile.
#include <algorithm>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/VectorLinearization.h"
#include "color/separation/PressInks.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/AutoSeparation.h"
#include "device/profile/ICCProfileLink.h"
#include "icc/profile/ProfileInks.h"
#include "link/DeviceLink.h"
#include "link/ExceptionAnalysis.h"
#include "link/ExceptionFlags.h"
#include "math/grid/GridPoints.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "profiler/calc/LinkOptions.h"
#include "profiler/calc/Profiler.h"

namespace {

// Reads the profiler's options into one set of link parameters, builds from them a chain of
// transforms from source to destination colours, and samples that chain into the table of a device
// link profile. One object does one calculation, and its reading steps depend on each other: the
// channel order fixes the types, the rendering picks the link type, and the quality sets the grid
// that the exceptions use. The link works in reordered channels, while copies of both ends keep
// the device's own for descriptions and colorants. A full run fills the profiler's result; a run
// on demand returns a link whose table is not calculated beforehand, or null. The remaining
// profiler methods compare profiles and correct the white of the source.
constexpr char kSource[] = "BVTNRProfiler";

// One calculation. The steps stand in the order in which they run.
class LinkCalculation {
 public:
  // The members are initialized in the order of their declaration, so the copies source_ and
  // device_ are taken after src_ and dst_ have been read. Moving those declarations would copy
  // ends that do not exist yet.
  LinkCalculation(BVTNRProfiler& profiler, BVProgress* progress)
      : profiler_(profiler),
        progress_(progress, 0, 1),
        intent_(profiler.GetRendering(kIntentPerceptual)),
        src_(profiler, "SrcProfile", intent_, kSampled),
        dst_(profiler, "DstProfile", intent_, kSampled),
        abstract_(profiler, "AbstProfile", intent_, BVICCProfile::kUnsampled) {}

  BVPtr<BVICCDeviceProfileLink> Run();
  // Null for a link that is made at once as quickly.
  BVPtr<BVICCDeviceProfileLink> RunOnDemand();

 private:
  static constexpr i32 kCurveEntries = 256;
  static constexpr i32 kSampled = 0;
  static constexpr i32 kFineGrid = -2;

  void ReadOptions();
  bool IsSearchedByPoint() const;
  void CorrectSourceWhite();
  void OrderChannels();
  bool TableNeedsInksThatAreOff() const;
  BVPtr<BVTrafo> NewMergeTrafo();
  void ReadRendering();
  void ReadQuality();
  void ReadSeparation();
  void ReadExceptions();
  void FindAutoExceptions();
  void ReadInks();
  void SetDescription(BVICCDeviceProfileLink& link);
  double GetBuildingPart() const;
  void BuildChain();
  // A grid option of 0 or 1 does not count as a choice. Only without a choice may Run replace the
  // grid by a finer one.
  bool HasChosenSize() const {
    return !profiler_.GetOption("ProfileSize").IsEmpty() || profiler_.GetIntOption("GridA2B0") > 1;
  }
  bool IsMuchWider() const;
  // With the same profile at both ends a single link already stays on one device, so the chain in
  // two steps is left out even if the option is set.
  bool SavesInk() const {
    return profiler_.GetIntOption("DLApplyInkSave") != 0 &&
           !profiler_.IsSameProfile("SrcProfile", "DstProfile");
  }

  BVTNRProfiler& profiler_;
  BVSubProgress progress_;
  const i32 intent_;
  LinkEnd src_, dst_, abstract_;
  // source_ is copied again in OrderChannels, after the white correction and before the
  // reordering. device_ keeps the state from construction, so it still has the inks that are later
  // left out of dst_.
  LinkEnd source_ = src_, device_ = dst_;  // with their channels as they are
  // Links take the first inks of both for those of CMYK. Null where they are.
  BVPtr<BVChannelOrderTrafo> srcOrder_, dstOrder_;
  i32 gridSize_ = 0;
  BVDeviceLinkParams params_;
  // Empty until ReadSeparation has the separation fill it in. BuildChain locks the last link to
  // it.
  BVVector blackPoint_;
  double inkTotal_ = 400;
  BVPtr<BVTrafoList> chain_ = BVNew<BVTrafoList>();
};

// The order matters. The white correction must be in src_ before OrderChannels copies it,
// ReadSeparation switches on the link type from ReadRendering, and ReadExceptions passes on the
// grid size from ReadQuality. Both ends need a type, so a missing one raises before anything else
// is read.
void LinkCalculation::ReadOptions() {
  if (!src_.GetType()) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "there is no SrcProfile");
  if (!dst_.GetType()) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "there is no DstProfile");
  CorrectSourceWhite();
  OrderChannels();
  ReadRendering();
  ReadQuality();
  ReadSeparation();
  ReadExceptions();
  ReadInks();
}

BVPtr<BVICCDeviceProfileLink> LinkCalculation::Run() {
  ReadOptions();
  FindAutoExceptions();
  BVPtr<BVICCDeviceProfileLink> link = BVNew<BVICCDeviceProfileLink>();
  SetDescription(*link);
  BuildChain();
  progress_.StepTo(1);
  // This needs the finished chain, because the test sends colours through it. Only the grid of the
  // table changes here; the parameters the chain was built with keep the earlier size.
  if (!HasChosenSize() && IsMuchWider()) gridSize_ = CalcGridPoints(3, kFineGrid);
  SetDeviceLinkLut(*link, chain_.Get(), kCurveEntries, kCurveEntries, gridSize_, false, &progress_);
  // The colorants are calculated with the channels as the devices have them, not in the order used
  // inside the link. The source transform already contains the white correction.
  profiler_.CalcColorants(*link, BVTNRProfiler::kSrcColorants, source_.trafo,
                          source_.profile.GetOrNull());
  profiler_.CalcColorants(*link, BVTNRProfiler::kDstColorants, device_.trafo,
                          device_.profile.GetOrNull());
  EmbedLinkProfiles(profiler_, *link);
  return link;
}

// The test comes right after the options, so that neither the analysis of exceptions nor the chain
// is calculated for a link that ends up null. The check for a much wider display has no place
// here, as it holds for RGB to RGB only, and the links made here lead to CMYK or further inks.
BVPtr<BVICCDeviceProfileLink> LinkCalculation::RunOnDemand() {
  ReadOptions();
  if (!IsSearchedByPoint()) return nullptr;
  FindAutoExceptions();
  BuildChain();
  BVPtr<BVICCDeviceProfileLink> link = BVNew<BVICCDeviceProfileLink>();
  SetDeviceLinkLutOnDemand(*link, *chain_, kCurveEntries, kCurveEntries, gridSize_);
  return link;
}

// Links between inks search a whole table at once, from coarse to fine. For colours of a display
// each point of the table has a search of its own, as long as further inks follow from CMYK.
bool LinkCalculation::IsSearchedByPoint() const {
  // multiColor is set only for destinations of N-colour types, hence the check for null. The types
  // and the link type come from ReadOptions, which must have run.
  const bool followsCMYK = params_.GetDstType() == kColorCMYK ||
                           (params_.multiColor && params_.multiColor->IsGenerating());
  switch (params_.linkType) {
    case kLinkByProfile:
    case kLinkMaxBlack:
    case kLinkMinBlack:
    case kLinkNewSeparation:
      // Saving ink appends a second link from the destination to itself, and such a chain is left
      // to the full calculation.
      return params_.GetSrcType() == kColorRGB && followsCMYK && !SavesInk();
    default:
      return false;
  }
}

void LinkCalculation::CorrectSourceWhite() {
  const BVString white = profiler_.GetOption("DLSrcWhite");
  if (!src_.profile || white.IsEmpty()) return;
  // A correction of the white needs a rendering that keeps the white of the medium. For the others
  // the option is logged and ignored, and the transform stays as it was read.
  if (intent_ < kIntentAbsolute || intent_ == kIntentBlackCompensation) {
    profiler_.Log("CalcDeviceLinkProfile() ignore DLSrcWhite for this rendering");
  } else {
    src_.trafo = profiler_.NewDLSrcWhiteTrafo(src_.profile.GetOrNull(), white);
  }
}

void LinkCalculation::OrderChannels() {
  // Unused inks go first, so that the order is worked out for the inks that remain. For identical
  // profiles both ends share one order; with two different ones the same ink could stand in
  // different channels of the link.
  LeaveOutUnusedInks(profiler_, dst_);
  dstOrder_ = NewDstOrder(profiler_, dst_);
  srcOrder_ = profiler_.IsSameProfile("SrcProfile", "DstProfile") ? dstOrder_
                                                                  : NewInkOrder(src_.FindInks());
  source_ = src_;
  src_.OrderChannels(srcOrder_);
  dst_.OrderChannels(dstOrder_);
}

// Returns null without a merge profile. Otherwise it wraps the transform so that it fits between
// the reordered ends of the link. On the source side the type is set back to the device's own and
// then the order is applied; on the destination side the inverse order comes first and the link's
// type after it. A side whose type is not that of the device is left without a wrapper.
BVPtr<BVTrafo> LinkCalculation::NewMergeTrafo() {
  const BVPtr<BVTrafo> merge = profiler_.NewProfileDataTrafo("DLMergeProfile", kIntentPerceptual);
  if (!merge) return nullptr;
  const u32 srcType = source_.GetType(), dstType = device_.GetType();
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  if (merge->GetSrcType() == srcType) {
    list->Append(BVNew<BVSetColorTypeTrafo>(src_.GetType(), srcType));
    list->Append(srcOrder_);
  }
  list->Append(merge);
  if (merge->GetDstType(0) == dstType) {
    if (dstOrder_) list->Append(dstOrder_->NewInverse());
    list->Append(BVNew<BVSetColorTypeTrafo>(dstType, dst_.GetType()));
  }
  return list;
}

// Whether the colours of the destination's own table would lack some of their ink.
bool LinkCalculation::TableNeedsInksThatAreOff() const {
  // One bit per channel. For CMYK the mask is 15; with only CMY active, 7, and a profile that
  // prints with all four inks, 15 & 15 & ~7 leaves 8, so black is missing and the answer is true.
  // If the profile prints without black, nothing is left and its table can be used.
  const u32 all = (1u << BVColors::GetChannelCount(dst_.GetType())) - 1;
  if (!dst_.profile || (params_.channelsActive & all) == all) return false;
  return (FindPressInks(*dst_.profile).GetActive() & all & ~params_.channelsActive) != 0;
}

void LinkCalculation::ReadRendering() {
  i32 second = profiler_.GetIntOption("Rendering2");
  double factor = 0.01 * profiler_.GetNumberOption("RenderingMergeFactor");
  // A factor of zero counts as not given, and then both the second rendering and its factor come
  // from the other pair of options. The factors are percentages, so 50 becomes 0.5.
  if (factor == 0) {
    second = profiler_.GetIntOption("PerceptualCompression2");
    factor = 0.01 * profiler_.GetNumberOption("PerceptualCompressionMergeFactor");
  }
  // The active channels must be set before the link type is checked, because
  // TableNeedsInksThatAreOff reads them. They are brought into the order of the link, as is dst_,
  // whose channel count makes the mask there.
  params_.SetChannelsActive(OrderActive(profiler_.GetChannelsActive(), dstOrder_.GetOrNull()));
  params_.linkType = static_cast<u32>(profiler_.GetIntOption("DLType", kLinkKeepSeparation));
  if (params_.linkType == kLinkByProfile && TableNeedsInksThatAreOff()) {
    // The destination's own table would call for inks that are switched off, so the link separates
    // the colours anew.
    params_.linkType = kLinkNewSeparation;
  }
  params_.SetRendering(intent_, second, factor);

  const double chroma = profiler_.GetNumberOption("ChromaCompression");
  // The factors for opposite values are reciprocal: 100 gives 200 / 100 = 2, and -100 gives 100 /
  // 200 = 0.5. Zero gives 1, and no negative value, however large, brings the factor down to zero.
  params_.SetColorCorrection(chroma < 0 ? 100 / (100 - chroma) : (100 + chroma) / 100,
                             0.01 * profiler_.GetNumberOption("LightnessCorrection"),
                             profiler_.GetOptionLab("GrayCorrection"));
  params_.SetSrcProfile(src_.profile.GetOrNull(), src_.trafo);
  params_.SetDstProfile(dst_.profile.GetOrNull(), dst_.trafo);
  params_.SetAbstractProfile(abstract_.profile.GetOrNull(), abstract_.trafo);
  params_.SetMergeTrafo(NewMergeTrafo());

  i32 method = BVColorDifference::GetMethodFromName(profiler_.GetOption("OOGMethod", "-1").CStr());
  if (intent_ == kIntentPerceptual && method < 0 && dst_.profile &&
      dst_.profile->GetHeader().creator == FourCC("HDM ")) {
    method = kDeltaOutOfGamut;
    profiler_.Log(
        "CalcDeviceLinkProfile() use alternate OOG method for perceptual device linking with HDM "
        "profiles");
  }
  // This comes last and so overrides both the option and the choice made above.
  if (profiler_.IsSameProfile("SrcProfile", "DstProfile")) {
    method = kDeltaE76;
    profiler_.Log(
        "CalcDeviceLinkProfile() optimize OOG method for identical source and destination "
        "profiles");
  }
  params_.SetOOGMethod(method, -1);
}

void LinkCalculation::ReadQuality() {
  // The grid follows the type of the reordered source, so the channels must be in order by now.
  // The quality and the list of exceptions both depend on this size.
  gridSize_ = profiler_.GetGridSizes(src_.GetType()).a2b0;
  const bool prefersBlack = profiler_.GetIntOption("PreferBlackTAC") > 0;
  params_.SetModes(GetLinkQuality(profiler_, gridSize_),
                   prefersBlack ? u32{BVDeviceLinkParams::kPreferBlackInk} : 0, gridSize_);
}

void LinkCalculation::ReadSeparation() {
  // Stays at -1 for link types that ask for no special calculation of the black point.
  i32 mode = -1;
  switch (params_.linkType) {
    case kLinkInkControl:
    case kLinkSaveInk:
    case kLinkOverlay:
    case kLinkOverlaySeparation:
      mode = kBlackPointEqualCMY;
      profiler_.Log(
          "CalcDeviceLinkProfile() optimize black point calculation for some device link modes");
      break;
    default:
      break;
  }
  const u32 type = dst_.GetType();
  if (profiler_.GetOption("InkMax").IsEmpty() && profiler_.GetOption("InkTotal").IsEmpty()) {
    profiler_.NoteOption("InkMax", "Profile");  // a press takes no more than its profile prints
  }
  params_.SetSeparation(profiler_.NewCMYKSeparation(blackPoint_, inkTotal_, type, mode));
  // The black point may come back with the type of the device. It is given the type used inside
  // the link, so that it agrees with the destination and with the multicolour separation below.
  if (blackPoint_.GetType() == device_.GetType()) blackPoint_.SetType(type);
  if (BVColors::IsNColorType(type)) {
    params_.SetMultiColor(profiler_.NewMCSeparation("0", blackPoint_));
  }
}

void LinkCalculation::ReadExceptions() {
  const BVString bypass = profiler_.GetOption("DLBypassBlack", "100", true);
  // The word Auto, in any case, becomes -1; everything else is read as a number, with 100 as the
  // default. The exceptions are given in the channels of the source and are converted here to
  // those of the link.
  params_.SetExceptions(
      GetBitsOption(profiler_, "DLExceptions"), GetBitsOption(profiler_, "DLOptimizeExceptions"),
      GetExceptionTolerance(profiler_), bypass.CompareNoCase("Auto") == 0 ? -1 : bypass.ToDouble(),
      OrderExceptions(GetExceptionList(profiler_, gridSize_), srcOrder_.GetOrNull(),
                      source_.GetType(), src_.GetType()));
}

// Lets the devices decide which of the exceptions do good.
void LinkCalculation::FindAutoExceptions() {
  using namespace BVExceptionFlags;
  // These are references, so the results go straight into the parameters the chain is built from.
  // Without an automatic flag in either set the analysis is skipped altogether.
  u32 &flags = params_.exceptionFlags, &optimized = params_.optimizeExceptionFlags;
  if (!((flags | optimized) & (AutoOn | AutoOff))) return;
  BVDeviceLinkParamsEx trial;
  trial.Setup(src_.profile.GetOrNull(), dst_.profile.GetOrNull(), intent_, params_.linkType,
              params_.multiColor ? params_.multiColor->GetFlagByte() : 0, params_.grayCorrection);
  if (profiler_.GetLinkParts().trial) trial.parts = profiler_.GetLinkParts().trial;
  const BVExceptionAnalysis found = AnalyzeAutoExceptions(trial);
  // What passed the analysis is handed only to the flags for optimizing. The plain flags get an
  // empty set there and learn just what was rejected.
  flags = ApplyAutoExceptionFlags(flags, 0, found.rejected);
  optimized = ApplyAutoExceptionFlags(optimized, found.passed, found.rejected);
  profiler_.NoteOption("DLExceptions-Auto", BVString::Format("%u", flags));
  profiler_.NoteOption("DLOptimizeExceptions-Auto", BVString::Format("%u", optimized));
}

void LinkCalculation::ReadInks() {
  params_.SetInkOptions(0.01 * profiler_.GetNumberOption("DLReplaceCMY"),
                        0.01 * profiler_.GetNumberOption("DLAddBlack"),
                        0.01 * profiler_.GetNumberOption("DLAddCMY"));
  const double range = profiler_.GetNumberOption("DLOptimizeInkRange");
  const BVString clipping = profiler_.GetOption("DLOptimizeInkRangeClipping");
  // The border is zero unless clipping is given and not positive; then it equals the range. A
  // border of its own wins over both. With a range of 20 and clipping 0 the border is 20, and an
  // own border of 5 makes it 5. Unlike the ink options above, these values are not scaled by 0.01.
  const double border = clipping.IsEmpty() || clipping.ToDouble() > 0 ? 0 : range;
  const BVString ownBorder = profiler_.GetOption("DLOptimizeInkRangeBorder");
  params_.SetInkSaving(range, ownBorder.IsEmpty() ? border : ownBorder.ToDouble());
}

void LinkCalculation::SetDescription(BVICCDeviceProfileLink& link) {
  profiler_.SetHeaderAndTags(link);
  link.SetSequenceDescription();
  SetLinkSources(profiler_, link, source_.profile.GetOrNull(), abstract_.profile.GetOrNull(),
                 device_.profile.GetOrNull());
}

// How much of the time goes into the chain; its table takes the rest. Where the chain is no table
// itself, the inks are only searched for when it is sampled.
double LinkCalculation::GetBuildingPart() const {
  // A link by profile to CMYK has four channels, so it gets 0.1 and leaves most of the progress to
  // the table. A new separation to CMYK with a link quality of at least 1 gets 0.9.
  const i32 channels = BVColors::GetChannelCount(dst_.GetType());
  const bool isPlain = intent_ < 4 || intent_ == kIntentBlackCompensationPerceptual ||
                       intent_ == kIntentBlackCompensation;
  const bool isSampledLate = params_.linkQuality < 1 ||
                             (params_.linkType == kLinkByProfile && channels >= 4) ||
                             (channels < 4 && isPlain);
  return isSampledLate ? 0.1 : 0.9;
}

void LinkCalculation::BuildChain() {
  const double part = GetBuildingPart();
  // The step is announced before the work it covers, so each call passes the end of its own
  // stretch. With ink saving and a part of 0.9 the first link runs to 0.45 and the second to 0.9.
  const auto append = [this](const BVDeviceLinkParams& params, double end) {
    progress_.StepTo(end);
    // Curves at its ends become those of the profile.
    chain_->AppendList(NewDeviceLinkTrafo(params, &progress_).Get(), false);
  };
  // Puts the device's own types and channel orders back on both ends, once all links are in the
  // chain. The last transform corrects the destination and therefore has to follow the return to
  // its own channels.
  const auto finish = [this] {
    EndInDevice(*chain_, dstOrder_, device_.GetType());
    BeginInDevice(*chain_, srcOrder_, source_.GetType());
    chain_->Append(profiler_.NewProfileDataTrafo("Dst2DstProfile", kIntentPerceptual));
  };
  if (profiler_.GetLinkParts().link) params_.parts = profiler_.GetLinkParts().link;
  if (!SavesInk()) {
    params_.SetDstBlack(blackPoint_, inkTotal_, kBlackPointLock);
    append(params_, part);
    return finish();
  }
  // First to the device, then to less ink on the same device.
  BVDeviceLinkParams second = params_;
  params_.replaceCMY = 0;
  append(params_, part / 2);

  // The second link starts and ends at the destination. Abstract profile, merging and colour
  // correction are reset, as they would otherwise act twice, and so is the separation. The same
  // holds for adding black or CMY, which the first link has done. Only this last link is given the
  // locked black point.
  second.linkType = kLinkOverlay;
  second.SetRendering(kIntentRelative);
  second.SetSrcProfile(dst_.profile.GetOrNull(), dst_.trafo);
  second.SetDstProfile(dst_.profile.GetOrNull(), dst_.trafo);
  second.SetAbstractProfile(nullptr);
  second.SetMergeTrafo(nullptr);
  second.SetColorCorrection(1, 0, BVVector());
  second.SetSeparation(BVDeviceLinkParams().separation);
  second.SetDstBlack(blackPoint_, inkTotal_, kBlackPointLock);
  second.SetInkOptions(second.replaceCMY, 0, 0);
  second.SetOOGMethod(kDeltaE76, -1);
  append(second, part);
  finish();
}

// Whether a display has more colours than another can show. Those of both then lie in few cells of
// the table, and many of them take some of what is clipped beside them.
bool LinkCalculation::IsMuchWider() const {
  if (src_.GetType() != kColorRGB || dst_.GetType() != kColorRGB) return false;
  constexpr i32 kSteps = 6, kColors = kSteps * kSteps * kSteps;
  constexpr double kBorder = 0.01, kFew = 0.45;
  // The levels are the middles of six equal steps: 21.25, 63.75, 106.25, 148.75, 191.25 and
  // 233.75. The index is read as three digits to the base six, so 43 = 1 + 6 + 36 gives 63.75 in
  // all three channels.
  const auto getLevel = [](i32 step) { return 255 * (step % kSteps + 0.5) / kSteps; };
  i32 shared = 0;
  for (i32 i = 0; i < kColors; ++i) {
    const BVVector color = chain_->Apply(
        BVVector(3, kColorRGB, getLevel(i), getLevel(i / kSteps), getLevel(i / (kSteps * kSteps))));
    // A colour counts as shared if no channel of the result lies at either end of its range, where
    // clipped colours end up. Of the 216 colours 45 percent are 97.2, so up to 97 shared ones make
    // the source much wider.
    shared += color.GetMin() > kBorder && color.GetMax() < 255 - kBorder;
  }
  return shared < kFew * kColors;
}

}  // namespace

void BVTNRProfiler::CalcDeviceLinkProfile(BVProgress* progress) {
  // Clears both matrices so that nothing of an earlier calculation is carried into this one.
  run_.device = run_.measured = BVMatrix();
  *result_ = *LinkCalculation(*this, progress).Run();
}

// The caller must be ready for null: table filters rule out such a link, and so do link types or
// colour spaces that are not searched point by point.
BVPtr<BVICCProfile> BVTNRProfiler::NewLinkOnDemand() {
  PrepareData();
  return HasTableFilters() ? nullptr : LinkCalculation(*this, nullptr).RunOnDemand();
}

bool BVTNRProfiler::IsSameProfile(const BVString& keyA, const BVString& keyB) {
  const BVString a = GetOption(keyA);
  if (!(a == GetOption(keyB))) return false;
  // For profiles handed over as objects, the option holds only this marker and says nothing about
  // which profile it is. Then the objects decide, by identity or by name, and only for the keys of
  // source and destination in this order. Other pairs count as different.
  if (!(a == "BVICCProfileRef")) return true;
  if (!(keyA == "SrcProfile") || !(keyB == "DstProfile")) return false;
  const BVPtr<BVICCProfile> first = GetProfileRef(keyA), second = GetProfileRef(keyB);
  return first == second || (first && second && first->GetName() == second->GetName());
}

namespace {

// A black as dark as the medium's, with the tint of its white.
BVVector GetNeutralBlack(const BVVector& black, const BVVector& white) {
  return white * (black[1] / white[1]);
}

}  // namespace

// Returns the absolute transform of the source, followed by a correction from its white to
// another. The text starts with the key of a profile whose white is taken, or else is parsed as a
// CIE colour, and may name a method further on. Null comes back only without a source or text; a
// missing profile or an unusable white raises.
BVPtr<BVTrafo> BVTNRProfiler::NewDLSrcWhiteTrafo(const BVICCProfile* source, const BVString& text) {
  if (!source || text.IsEmpty()) return nullptr;
  const auto getWhite = [this](const char* key) {
    const BVPtr<BVICCProfile> profile = GetProfileRef(key);
    if (!profile) BVRaise(BVError::PtrInvalid, kSource, __LINE__, key);
    return profile->GetWhitePoint(true);
  };
  const BVVector srcWhite = source->GetWhitePoint(true);
  const BVVector dstWhite = text.Find("DstProfile") == 0   ? getWhite("DstProfile")
                            : text.Find("RefProfile") == 0 ? getWhite("RefProfile")
                                                           : BVColors::ParseColor(kClassCIE, text);
  if (!BVColors::IsCIEType(dstWhite.GetType())) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "no white to correct the source to");
  }
  for (const BVVector& white : {srcWhite, dstWhite}) CheckMedium(BVColors::GetXYZBlack(), white);
  BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  list->Append(source->GetForwardTrafo(kIntentAbsolute));
  // Whites this close need no correction, so the list holds the absolute transform alone and no
  // summary is noted.
  if (BVColorDifference().CalcDelta(srcWhite, dstWhite) <= 0.1) return list;

  const auto toXYZ = [](const BVVector& color) { return ConvertColor(kColorXYZ, color); };
  const auto toText = [](const char* name, const BVVector& color) {
    return BVString(name) + BVColors::ColorToString(color);
  };
  const BVString upper = text.ToUpper();
  const i32 method = upper.Find("METHOD");
  // The standards are looked for only from the word METHOD on, so digits in the colour before it
  // cannot select one.
  const BVString standard = method < 0 ? BVString() : upper.Mid(method, upper.GetLength() - method);
  BVVector from = toXYZ(srcWhite), to = toXYZ(dstWhite);
  BVVector srcBlack = BVColors::GetXYZBlack(), dstBlack = srcBlack;
  BVString summary;
  if (standard.Find("13655") >= 0 || standard.Find("15339") >= 0) {
    const BVString option = GetOption("DLSrcBlack");
    const BVVector black =
        toXYZ(option.IsEmpty() || option == "SrcProfile" ? source->GetBlackPointTag(true)
                                                         : BVColors::ParseColor(kClassCIE, option));
    // Both blacks have the Y of the same source black, each with the tint of its own white. So the
    // correction moves the tint of the dark colours along with the paper but keeps their
    // luminance. Without a standard both blacks stay at the XYZ black set above.
    srcBlack = GetNeutralBlack(black, from);
    dstBlack = GetNeutralBlack(black, to);
    Log("NewDLSrcWhiteTrafo() ISO 13655/15339 white correction");
    summary = toText("SrcBlack = ", srcBlack) + toText(", SrcWhite = ", from) +
              toText(", DstBlack = ", dstBlack) + toText(", DstWhite = ", to) +
              ", Method = ISO13655/ISO15339";
  } else {
    Log("NewDLSrcWhiteTrafo() relative white correction");
    summary = toText(", SrcWhite = ", srcWhite) + toText(", DstWhite = ", dstWhite) +
              ", Method = Relative";
  }
  const BVPtr<BVXYZTrafoBase> correction = BVNew<BVXYZTrafoBase>();
  correction->SetBlackAndWhite(srcBlack, from, dstBlack, to);
  list->Append(correction);
  NoteOption("DLSrcWhiteScaling(Values)", summary);
  return list;
}
