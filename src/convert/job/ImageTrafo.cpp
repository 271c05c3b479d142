/*
 * Builds the colour transform for an image's pixels, along with the destination profile and, where
 * the colour type alone does not give them, the names of the resulting channels. Plain colour
 * types go straight to the colour matcher; types with named inks are tried there first and
 * otherwise go through the spot colour processing used for PDF, whose result is then checked and
 * rearranged. The transform, destination and ink names travel together and have to stay in step,
 * since names are matched to channels by position. Masks are added afterwards, around a finished
 * conversion.
 */
#include "convert/job/ImageTrafo.h"

#include "base/core/Error.h"
#include "color/space/ChangeInkColorSpaceTrafo.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "convert/pdf/SpotColors.h"
#include "convert/pdf/SpotRules.h"
#include "icc/profile/ProfileInks.h"
#include "image/ChannelResources.h"
#include "link/ReplaceColorTrafo.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/Expand2DstTrafo.h"

namespace {

BVColorSpaceRequest MakeRequest(u32 use, u32 colorType, const BVICCColorMatcher& matcher,
                                BVReport* report, BVProgress* progress) {
  BVColorSpaceRequest request;
  request.use = use;
  request.type = colorType;
  request.blackPointCompensation = matcher.settings.blackPointCompensation;
  request.report = report;
  request.progress = progress;
  return request;
}

// CMYK first, as files have it, where the result has all four.
void OrderInks(ImageTrafo& result) {
  const BVInkColorSpace cmyk = BVInkColorSpace::MakeCMYK();
  // Needs all four process inks; a result lacking one of them keeps its order.
  if (result.inks.IsCMYKBased(true) || !result.inks.Contains(cmyk)) return;
  BVInkColorSpace ordered = cmyk;
  ordered.AddChannels(result.inks);
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  list->Append(result.trafo);
  // Runs on the output of the conversion, so it has to be built from the old names before they are
  // replaced below.
  list->Append(BVNew<BVChangeInkColorSpaceTrafo>(result.inks, ordered));
  result.trafo = list;
  result.inks = ordered;
}

// The only ink of a gray device is no plate of its own.
void TakeBlackAsGray(ImageTrafo& result) {
  if (!result.inks.IsEqual(BVInkColorSpace("Black")) || !result.destination.IsDefined() ||
      result.destination.GetProfile()->GetColorSpace() != kColorGray) {
    return;
  }
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  list->Append(result.trafo);
  list->Append(BVNew<BVSetColorTypeTrafo>(kColor1CLR, kColorGray));
  result.trafo = list;
  // Without names, the channels are told from the colour type, as AddMasks does through
  // NameChannels.
  result.inks = BVInkColorSpace();
}

// Those that would be converted by what the document shows in their place. An image shows nothing.
BVArray<BVString> FindUnknownInks(const BVInkColorSpace& inks, const BVSpotColorRulesLib* rules) {
  BVArray<BVString> unknown;
  for (i32 i = 0; rules && i < inks.GetChannelCount(); ++i) {
    const BVString ink = inks.GetChannelName(i);
    if (BVInkColorSpace::IsCMYKChannelName(ink) || BVInkColorSpace::IsRGBChannelName(ink)) continue;
    const i32 rule = rules->FindItem(ink, BVSpotColorRulesLib::kItemIsPattern);
    // An ink that no rule matches counts the same as one whose rule asks for the alternate colour.
    if (rule < 0 || rules->GetItem(rule).conversion == BVSpotColorRule::kFromAlternate) {
      unknown.Add(ink);
    }
  }
  return unknown;
}

// Such an ink would leave nothing but paper, and nobody would notice.
void CheckUnknownInks(const BVArray<BVString>& unknown, const BVInkColorSpace& inks,
                      const ImageTrafo& result, const BVSpotColorRulesLib& rules) {
  BVVector paper(inks.GetChannelCount(), inks.GetColorType());
  for (i32 i = 0; i < paper.GetDim(); ++i) {
    // Paper is zero ink but full light. With Red, Green, Blue and Gold, paper is 100, 100, 100, 0
    // and solid Gold is 100, 100, 100, 100.
    if (BVInkColorSpace::IsRGBChannelName(inks.GetChannelName(i))) paper[i] = 100;
  }
  for (const BVString& ink : unknown) {
    // By now a library may know it, or the rule for all others remove it.
    const i32 rule = rules.FindItem(ink, BVSpotColorRulesLib::kItemIsPattern);
    const u32 conversion =
        rule < 0 ? u32{BVSpotColorRule::kFromAlternate} : rules.GetItem(rule).conversion;
    // An ink that kept its own channel is not lost, and one whose rule names another conversion
    // vanishes on purpose, if it does.
    if (result.inks.HasChannel(ink) ||
        (conversion != BVSpotColorRule::kFromAlternate && conversion != BVSpotColorRule::kFixed)) {
      continue;
    }
    BVVector solid = paper;
    solid[inks.FindChannel(ink)] = 100;
    // Solid ink and bare paper that come out less than 0.5 apart mean the ink left no trace. The
    // first such ink raises the error.
    if (MaxDistance(result.trafo->Apply(solid), result.trafo->Apply(paper)) < 0.5) {
      BVRaise(BVError::NotFound, "ImageTrafo", __LINE__,
              ("No color is known for the ink \"" + ink + "\"").CStr());
    }
  }
}

// Process inks with spot inks behind them are converted as a document's would be.
ImageTrafo NewInkTrafo(u32 use, const BVInkColorSpace& inks, const BVPtr<BVICCProfile>& embedded,
                       const ConversionSettings& job, BVICCColorMatcher& given, BVReport* report,
                       BVProgress* progress) {
  // What is adjusted below for this one image is set on a local matcher, not on the caller's.
  BVICCColorMatcher matcher = given;
  matcher.settings.usePDFRenderingIntents = false;  // an image has none that would count
  if (embedded) {
    BVColorSpaceEntry* const entry = matcher.FindColorSpaceEntry(use, embedded->GetColorSpace());
    // Only the entry for the profile's own colour space takes it, and only if it accepts embedded
    // profiles. This has to precede the request below, which reads the entries.
    if (entry && entry->appliesEmbedded) entry->profile = BVProfileSpec(embedded);
  }
  const u32 processType = inks.IsRGBBased(true) ? kColorRGB : kColorCMYK;
  BVColorSpaceRequest process = MakeRequest(use, processType, matcher, nullptr, progress);
  // Called for the output profile it leaves in the request; the transform itself is dropped, and
  // the null report keeps this lookup out of the caller's report.
  matcher.GetColorSpaceTrafo(process);

  PDFColorProcessor processor;
  processor.SetReport(report);
  processor.SetColorMatcher(&matcher);
  processor.SetSettings(job);
  ConversionSettings& settings = processor.settings;
  settings.KeepUnusedChannels = 2;
  // An image brings no alternate colours, so rules have to decide instead. This must follow
  // SetSettings, which would overwrite it.
  if (settings.SpotColorMode == kSpotsByAlternate) settings.SpotColorMode = kSpotsByCheckedRules;
  ImageTrafo result;
  result.destination = process.output;
  PDFSpotColors& spots = processor.GetSpotColors();
  const BVSpotColorRulesLib* const rules = matcher.settings.spotColorRules.GetOrNull();
  // Collected before ConvertInks, because the rules may know more inks afterwards.
  const BVArray<BVString> unknown = FindUnknownInks(inks, rules);
  result.trafo = spots.ConvertInks(inks, {.use = use}, result.inks, progress);
  if (result.trafo) CheckUnknownInks(unknown, inks, result, *rules);
  // At most one of these two steps changes the result: the first needs four process inks, the
  // second Black alone.
  if (result.trafo && inks.IsCMYKBased(true)) OrderInks(result);
  if (result.trafo) TakeBlackAsGray(result);
  if (report) {
    spots.WriteReport(report);
    for (i32 i = 0; i < report->GetListCount("SpotColorProcessed"); ++i) {
      report->AddToList("SpotColors",
                        report->GetListRecord("SpotColorProcessed", i)->GetString("Name"));
    }
  }
  return result;
}

}  // namespace

ImageTrafo NewConversionTrafo(u32 use, u32 colorType, const BVInkColorSpace& inks,
                              const BVPtr<BVICCProfile>& embedded,
                              const ConversionSettings& settings, BVICCColorMatcher& matcher,
                              BVReport* report, BVProgress* progress) {
  BVColorSpaceRequest request = MakeRequest(use, colorType, matcher, report, progress);
  const bool hasNamedInks = BVColors::IsNColorType(colorType);
  // For named inks the embedded profile is left out of the request and only reaches NewInkTrafo.
  if (!hasNamedInks) request.embedded = embedded;
  const BVPtr<BVTrafo> trafo = hasNamedInks ? matcher.GetInkColorSpaceTrafo(inks, request)
                                            : matcher.GetColorSpaceTrafo(request);
  if (!hasNamedInks) {
    return {ReplaceColors(matcher.settings.exceptionList.GetOrNull(), trafo, colorType),
            request.output,
            {}};
  }
  // The matcher has a transform for just this set of inks, so no spot colour rules are needed.
  if (trafo) return {trafo, request.output, {}};
  return NewInkTrafo(use, inks, embedded, settings, matcher, report, progress);
}

// Looks into nested lists; an empty list changes nothing. Any transform other than a list or a
// type change counts as a change, even if its values would come out equal. Retyping 1CLR to gray
// counts as a change too, as the types differ.
bool ChangesNothing(BVTrafo& trafo) {
  if (const auto* const list = dynamic_cast<BVTrafoList*>(&trafo)) {
    for (i32 i = 0; i < list->GetCount(); ++i) {
      if (!ChangesNothing(*list->GetTrafo(i))) return false;
    }
    return true;
  }
  const auto* const type = dynamic_cast<BVSetColorTypeTrafo*>(&trafo);
  return type && type->GetSrcType() == type->GetDstType(0);
}

namespace {

// Names that follow from the type win over those in the profile. With neither, the result is
// empty, which AddMasks notices by its channel count.
BVInkColorSpace NameChannels(u32 type, BVProfileSpec profile) {
  const BVInkColorSpace usual = BVInkColorSpace::MakeForType(type);
  if (usual.GetChannelCount() > 0 || !profile.IsDefined()) return usual;
  return GetProfileInkNames(*profile.GetProfile(), false);
}

}  // namespace

ImageTrafo AddMasks(const ImageTrafo& colors, u32 colorType, const BVInkColorSpace& channels,
                    BVInkColorSpace masks) {
  BVInkColorSpace from =
      colorType == kColorLab ? MakeLabChannels() : NameChannels(colorType, BVProfileSpec());
  from.SetColorType(colorType);
  // No transform means the colours stay as they are; a type change to the same type stands in, so
  // that the steps below need no special case.
  const BVPtr<BVTrafo> trafo =
      colors.trafo ? colors.trafo : BVNew<BVSetColorTypeTrafo>(colorType, colorType);
  const u32 type = trafo->GetDstType(colorType);
  BVInkColorSpace to =
      colors.inks.GetChannelCount() ? colors.inks : NameChannels(type, colors.destination);
  // No colour that was converted to Lab has others beside it.
  if (to.GetChannelCount() != BVColors::GetChannelCount(type)) masks.RemoveAllChannels();
  ImageTrafo result = colors;
  if (!masks.GetChannelCount()) {
    const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
    // Picks the colour channels out of the image's channels, in the order the conversion expects,
    // so any others are left behind.
    list->Append(BVNew<BVChangeInkColorSpaceTrafo>(channels, from));
    list->Append(trafo);
    result.trafo = list;
    return result;
  }
  result.trafo = BVNew<Expand2DstTrafo>(channels, masks, to, from, to, trafo);
  result.inks = to;
  // Names must follow the order of the output: colours first, masks behind them. CMYK with one
  // mask gives five names, the mask last.
  result.inks.AddChannels(masks, true);
  return result;
}
