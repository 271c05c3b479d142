/*
 * Turns the options of a profiler into the parts of a device link. Each end of the link is a
 * LinkEnd, held as a profile or as a transform, whose inks decide on the channel order and on the
 * channels left out when the options name none. Findings are noted as options, so the order of
 * calls matters. The rest puts channels back into device order at both ends of a link, rewrites
 * exception lists for that order, and records or embeds the profiles used.
 */
#include "profiler/calc/LinkOptions.h"

#include "base/core/Error.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/VectorLinearization.h"
#include "color/separation/PressInks.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/AutoSeparation.h"
#include "device/profile/FilterICCProfile.h"
#include "device/profile/ICCProfileLink.h"
#include "icc/profile/ProfileInks.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/Profiler.h"

// The profile comes first, and a transform is made only where there is none. The methods below
// rely on this and ask for whichever is there; with neither, the type is 0.
LinkEnd::LinkEnd(BVTNRProfiler& profiler, const char* key, i32 intent, i32 gridOption)
    : profile(profiler.GetProfileRef(key)) {
  if (!profile) trafo = profiler.NewProfileDataTrafo(key, intent, gridOption);
}

u32 LinkEnd::GetType() const {
  if (trafo) return trafo->GetSrcType();
  return profile ? profile->GetColorSpace() : 0;
}

BVPtr<BVTrafo> LinkEnd::GetColors() const {
  return trafo || !profile ? trafo : profile->GetForwardTrafo(kIntentRelative);
}

BVPressInks LinkEnd::FindInks() const {
  return FindPressInks(GetColors().GetOrNull(), BVPressInks::kAll,
                       profile ? GetProfileInkNames(*profile, false) : BVInkColorSpace());
}

void LinkEnd::OrderChannels(const BVPtr<BVChannelOrderTrafo>& order) {
  const u32 type = GetType();
  // The profile may be shared with others, so a copy is changed. It is needed even without an
  // order, as the colour space in the header may change below.
  if (profile) profile = BVNew<BVICCProfile>(*profile);
  if (profile && order) ApplyChannelOrder(*profile, *order);
  if (trafo && order) {
    // Colours arrive in the new order and pass through `order` before they reach the old
    // transform.
    trafo = BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
        BVNew<BVDefaultColorTrafo>(type, type), order, trafo});
  }
  if (type != kColor4CLR) return;
  // Asked only now, because the inks must be found in their new places. Four channels that turn
  // out as cyan, magenta, yellow and black in this order are then called CMYK.
  const BVPressInks inks = FindInks();
  if (inks.cyan != 0 || inks.magenta != 1 || inks.yellow != 2 || inks.black != 3) return;
  if (profile) profile->GetHeader().colorSpace = kColorCMYK;
  if (trafo) {
    trafo = BVNew<BVTrafoList>(
        std::initializer_list<BVPtr<BVTrafo>>{BVNew<BVSetColorTypeTrafo>(kColorCMYK, type), trafo});
  }
}

BVPtr<BVChannelOrderTrafo> NewDstOrder(BVTNRProfiler& profiler, const LinkEnd& dst) {
  if (profiler.GetOption("ChannelOrder").IsEmpty()) {
    // An order given as an option wins. Otherwise the one found from the inks is noted as that
    // option, before the profiler is asked for its order below.
    if (const auto order = NewInkOrder(dst.FindInks())) {
      BVArray<i32> places(order->GetChannelCount());
      for (i32 i = 0; i < places.GetCount(); ++i) places[i] = order->MapChannel(i);
      profiler.NoteOption("ChannelOrder", BVString::IntArrayToString(places).TrimChars());
    }
  }
  return profiler.NewChannelOrder();
}

void LeaveOutUnusedInks(BVTNRProfiler& profiler, const LinkEnd& dst) {
  if (!profiler.GetOption("ChannelsActive").IsEmpty()) return;
  const bool hasBlack = BVColors::GetChannelCount(dst.GetType()) > 3;
  BVPressInks inks;
  // A document for the same press keeps its inks.
  if (dst.profile && !profiler.IsSameProfile("SrcProfile", "DstProfile")) {
    // With the same profile at both ends this is skipped, and only a missing black can still be
    // found.
    inks = FindPressInks(*dst.profile);
    if (profiler.GetIntOption("MultiColorInkSplitting") == 0) LeaveOutLightInks(inks, *dst.profile);
  } else if (hasBlack) {
    inks = dst.FindInks();
  }
  // Where the darkest colour has no black, the press has none for text either.
  if (hasBlack && inks.black >= 0 && GetMostBlack(profiler.GetOption("InkMax"), inks.black) <= 0) {
    // Has to stand before GetActive, so that black without any allowed amount counts among the
    // inks left out.
    inks.most[inks.black] = 0;
  }
  if (inks.GetActive() == BVPressInks::kAll) return;
  BVArray<i32> used;
  for (i32 i = 0; i < inks.most.GetDim(); ++i) {
    if (!inks.IsOff(i)) used.Add(i);
  }
  // An empty list is not noted: it would leave no channel at all.
  if (!used.IsEmpty()) {
    profiler.NoteOption("ChannelsActive", BVString::IntArrayToString(used).TrimChars());
  }
}

namespace {

// For the channels in their places on a device. Null for what is no curves.
BVPtr<BVTrafo> NewDeviceCurves(BVTrafo& trafo, const BVChannelOrderTrafo* order, u32 type) {
  const BVColorLinearization* const curves = BVCast<BVColorLinearization>(&trafo);
  if (!curves) return nullptr;
  const BVPtr<BVColorLinearization> result = BVNew<BVColorLinearization>(type);
  for (i32 i = 0; i < curves->GetChannelCount(); ++i) {
    // Curve i belongs to ordered channel i and moves to the place that channel has on the device.
    // If `MapChannel(0)` is 2, the first curve becomes the third.
    result->GetCurve(order ? order->MapChannel(i) : i) = curves->GetCurve(i);
  }
  return result;
}

}  // namespace

// Steps are put in front one by one, so the last one here runs first. The link then begins with
// the curves in device places, or a step that keeps the type, followed by the inverse order, the
// change to the ordered type and the old rest.
void BeginInDevice(BVTrafoList& link, const BVPtr<BVChannelOrderTrafo>& order, u32 type) {
  const u32 ordered = link.GetSrcType();
  if (!order && ordered == type) return;
  const BVPtr<BVTrafo> first(link.GetFirst(), false);
  const BVPtr<BVTrafo> curves = NewDeviceCurves(*first, order.GetOrNull(), type);
  // The rearranged curves take the place of the first step; left in, it would apply them twice.
  if (curves) link.RemoveFirst();
  link.Prepend(BVNew<BVSetColorTypeTrafo>(type, ordered));
  if (order) link.Prepend(order->NewInverse());
  link.Prepend(curves ? curves : BVNew<BVSetColorTypeTrafo>(type, type));
}

// The mirror image of BeginInDevice: the channels go into device order, then get the device's
// type, and the curves that ended the link come last again. Nothing changes if there is neither an
// order nor another type.
void EndInDevice(BVTrafoList& link, const BVPtr<BVChannelOrderTrafo>& order, u32 type) {
  const u32 ordered = link.GetDstType(0);
  if (!order && ordered == type) return;
  const BVPtr<BVTrafo> last(link.GetLast(), false);
  const BVPtr<BVTrafo> curves = NewDeviceCurves(*last, order.GetOrNull(), type);
  if (curves) link.RemoveLast();
  link.Append(order);
  link.Append(BVNew<BVSetColorTypeTrafo>(ordered, type));
  link.Append(curves);
}

BVVector GetVectorOption(BVTNRProfiler& profiler, const BVString& key, const char* otherwise,
                         bool store) {
  BVVector values;
  values.FromText(profiler.GetOption(key, otherwise, store));
  return values;
}

u32 GetBitsOption(BVTNRProfiler& profiler, const char* key) {
  // Read with 64 bits first, so that a number with the highest of the 32 flags set, such as
  // 2147483648, is kept.
  return static_cast<u32>(profiler.GetOption(key).ToInt64());
}

i32 GetLinkQuality(BVTNRProfiler& profiler, i32 gridSize) {
  constexpr i32 kBest = 4;
  const i32 wanted = profiler.GetIntOption("DLQuality");
  // A wanted 1 gives 3 and a wanted 3 gives 1. Without a wish the grid decides: sizes 4 and 5 give
  // 3, size 6 gives 2, and from 7 on it is 1.
  if (wanted != 0) return kBest - wanted;
  // Coarse tables are made of few colours.
  return gridSize < 4 ? 0 : gridSize < 6 ? 3 : gridSize < 7 ? 2 : 1;
}

double GetExceptionTolerance(BVTNRProfiler& profiler) {
  // The option is in hundredths, so its default of 1 means 0.01.
  return 0.01 * profiler.GetNumberOption("DLExceptionRange", "1");
}

BVString GetExceptionList(BVTNRProfiler& profiler, i32 gridSize) {
  const BVString list = profiler.GetOption("DLExceptionList");
  // An empty list stays empty, without the line for the grid, so that IsExceptionNeeded can still
  // see that nothing was listed.
  return list.IsEmpty() ? list : BVString::Format("GridSize %d\n", gridSize) + list;
}

BVString OrderExceptions(const BVString& list, const BVChannelOrderTrafo* order, u32 type,
                         u32 orderedType) {
  if (!order && type == orderedType) return list;
  BVString ordered;
  for (const BVString& line : list.SplitAt('\n')) {
    const BVArray<BVString> given = line.SplitAt(' ');
    BVArray<BVString> words = given;
    // Only "Spot" lines of the device's type with a value for each channel are rewritten. Other
    // lines keep their words.
    if (given.GetCount() >= 2 + BVColors::GetChannelCount(type) &&
        given[0].CompareNoCase("Spot") == 0 && BVColors::GetTypeFromName(given[1]) == type) {
      words[1] = BVColors::GetTypeName(orderedType);
      for (i32 i = 0; order && i < BVColors::GetChannelCount(type); ++i) {
        // Taken from `given` and not from `words`, where an earlier step may already have
        // overwritten the value. If `MapChannel(0)` is 2, the first value becomes the third one
        // given. Words after the channel values stay.
        words[2 + i] = given[2 + order->MapChannel(i)];
      }
    }
    ordered += BVString::Join(words, " ") + "\n";
  }
  return ordered;
}

BVPtr<BVColorException> NewLinkException(BVTNRProfiler& profiler, u32 srcType, u32 dstType,
                                         u32 flags, const BVString& list) {
  if (!IsExceptionNeeded(flags, 0, list)) return nullptr;
  BVPtr<BVColorException> exception = BVNew<BVColorException>(srcType, dstType);
  exception->SetFlags(flags | BVExceptionFlags::FilterExceptions);
  exception->SetTolerance(GetExceptionTolerance(profiler));
  exception->SetExceptionList(list);
  return exception;
}

void CheckMedium(const BVVector& black, const BVVector& white) {
  const double light = ConvertColor(kColorXYZ, white)[1];
  // The second number of XYZ is the luminance. White must have some and more than black; written
  // this way round, a value that is not a number raises the error too.
  if (light > 0 && light > ConvertColor(kColorXYZ, black)[1]) return;
  BVRaise(BVError::ArgErr, "BVTNRProfiler", __LINE__, "a medium whose white has no light");
}

void SetLinkSources(BVTNRProfiler& profiler, BVICCProfileLink& link, const BVICCProfile* source,
                    const BVICCProfile* abstract, const BVICCProfile* destination) {
  // The loaded profiles serve only if none is lacking; an abstract one may be absent if no option
  // names it. Otherwise all three are described by their files.
  if (source && destination && (abstract || profiler.GetOption("AbstProfile").IsEmpty())) {
    link.SetSequenceIdentifiers(source, abstract, destination);
    return;
  }
  const auto getFile = [&profiler](const char* key) { return BVFileSpec(profiler.GetOption(key)); };
  link.SetSequenceIdentifiersFromFiles(getFile("SrcProfile"), getFile("AbstProfile"),
                                       getFile("DstProfile"));
}

void EmbedLinkProfiles(BVTNRProfiler& profiler, BVICCProfile& link) {
  // Bit 1 asks for the source and bit 2 for the destination, so 3 embeds both.
  const u32 wanted = GetBitsOption(profiler, "SaveProfiles");
  if (wanted & 1) profiler.EmbedProfile(link, FourCC("PSRC"), "SrcProfile");
  if (wanted & 2) profiler.EmbedProfile(link, FourCC("PDST"), "DstProfile");
}
