/*
 * Works out which exception bits a link can have and completes a request by what follows from it.
 * CalcExceptionFlags ties the steps together: it takes the bits that fit the colour types, removes
 * those that the other choice implies anyway, and adds the consequences of what is left.
 * Consequences are gathered in a Choice in a single pass, so the order of the rules in
 * GetImpliedExceptions matters: a rule sees what earlier ones added, but nothing that comes after
 * it.
 */
#include "link/ExceptionFlags.h"

#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"

namespace {

using namespace BVExceptionFlags;

// A choice, and what was found to follow from it.
struct Choice {
  // Kept apart so that the consequences can be returned alone. A chosen bit turns up in implied as
  // well when another chosen bit leads to it.
  u32 chosen, implied = 0;

  u32 Get(u32 flags) const { return (chosen | implied) & flags; }
  // Taking away one and masking clears the lowest bit set, so something is left from two bits on:
  // 0x2800000 leaves 0x2000000, while 0x800000 and 0 leave nothing.
  bool HasTwo(u32 flags) const { return (Get(flags) & (Get(flags) - 1)) != 0; }
  void Imply(bool isMet, u32 flags) {
    if (isMet) implied |= flags;
  }
};

void ImplyInksOfSecondaries(Choice& choice) {
  choice.Imply(choice.Get(PureMY), PureM | PureY);
  choice.Imply(choice.Get(PureCY), PureC | PureY);
  choice.Imply(choice.Get(PureCM), PureC | PureM);
}

}  // namespace

const char* GetExceptionName(u32 flag) {
  switch (flag) {
    case 0:
      return "None";
// The list that declares the enum also makes the cases, so a new bit gets its name here by itself,
// and a value used twice does not compile.
#define BV_COLOR_EXCEPTION(name, bit) \
  case bit:                           \
    return #name;
      BV_COLOR_EXCEPTIONS(BV_COLOR_EXCEPTION)
#undef BV_COLOR_EXCEPTION
    default:
      return "Unknown";
  }
}

u32 GetAvailableExceptions(u32 flags, u32 srcType, u32 dstType, i32 intent) {
  u32 available = PureBlack | LinearizeGray | IgnoreGray | Purify | FilterExceptions;
  if (GetICCBaseIntent(intent) == kIntentAbsolute) available |= PureWhite;
  // A source without device values has no inks or channels to keep, so the rules below do not
  // apply to it.
  if (!BVColors::IsDeviceType(srcType)) return available;
  const i32 from = BVColors::GetChannelCount(srcType), to = BVColors::GetChannelCount(dstType);
  if (from >= 3 && to >= 3) {
    available |= FullCMY | PurePrimaries | PureSecondaries | MaxCMY | MaxRGB;
    if (to <= 4) available |= FullRGB;
    // Without the filter, primaries and secondaries can be chosen as whole groups but not one by
    // one.
    if (flags & FilterExceptions) available |= AllPrimaries | AllSecondaries;
  }
  if (from > 3 && to >= 3) {
    available |= FullBlackToBlack;
    if (to > 3) {
      available |= BlackOverprint | Duplex | Triplex | FullBlack | LimitPrimaries |
                   PreserveZeroBlack | TriplexBelowTAC | Preserve100Black;
    }
  }
  if (BVColors::IsInkType(srcType) && BVColors::IsInkType(dstType)) available |= PreserveTVI;
  return available | ClipToEdge | AutoOn | AutoOff;
}

u32 GetImpliedExceptions(u32 flags, u32 srcType, u32, i32 intent) {
  Choice choice{flags};
  const i32 base = GetICCBaseIntent(intent);
  // These intents may put other inks under black text.
  const bool movesBlack = intent >= 0 && (intent == kIntentAbsolutePerceptual ||
                                          intent == kIntentMinimumBlackCompression ||
                                          base == kIntentPerceptual || base == kIntentSaturation);
  // Must come first: with FilterExceptions, nothing further down adds PureBlack.
  choice.Imply(movesBlack && choice.Get(Duplex | Triplex | LinearizeGray), PureBlack);

  if (flags & FilterExceptions) {
    // From the largest to the smallest, so that one pass is enough: Triplex adds Duplex, that adds
    // LinearizeGray, and that PureWhite, 0x184 together.
    choice.Imply(choice.Get(Triplex), Duplex);
    choice.Imply(choice.Get(Duplex), LinearizeGray);
    choice.Imply(choice.Get(LinearizeGray), PureWhite);
  } else {
    choice.Imply(choice.Get(Triplex), Duplex | PureSecondaries);
    choice.Imply(choice.Get(Duplex), PureBlack | LinearizeGray | PurePrimaries);
    choice.Imply(choice.Get(PureSecondaries), PurePrimaries | AllSecondaries);
    // Two different secondaries already contain all three primaries, as MY and CM do.
    choice.Imply(choice.HasTwo(AllSecondaries), PurePrimaries);
    choice.Imply(choice.Get(PurePrimaries), AllPrimaries);
    ImplyInksOfSecondaries(choice);
    choice.Imply(choice.Get(AllPrimaries | LinearizeGray), PureWhite);
  }

  choice.Imply(choice.Get(FullCMY), MaxCMY);
  choice.Imply(choice.Get(FullRGB), MaxRGB);
  choice.Imply(BVColors::IsInkType(srcType) && choice.Get(FullCMY) && choice.Get(PurePrimaries),
               MaxCMY);
  // With either of these, keeping single inks does not go on to demand full solids, which the rest
  // would add.
  if (flags & (FilterExceptions | Purify)) return choice.implied;

  choice.Imply(choice.Get(PureSecondaries), AllSecondaries);
  choice.Imply(choice.HasTwo(AllSecondaries), FullRGB);
  ImplyInksOfSecondaries(choice);
  choice.Imply(choice.Get(PurePrimaries), AllPrimaries);
  // PurePrimaries alone arrives here with the three inks and PureWhite, and gets FullCMY and then
  // MaxCMY, 0x4700090 in all. The Max rules are repeated below because FullCMY and FullRGB may be
  // new since their first turn.
  choice.Imply(choice.Get(AllPrimaries) == AllPrimaries, FullCMY);
  choice.Imply(choice.Get(FullCMY), MaxCMY);
  choice.Imply(choice.Get(FullRGB), MaxRGB);
  return choice.implied;
}

u32 CalcExceptionFlags(u32 flags, u32 srcType, u32 dstType, i32 intent, u32 requested) {
  const u32 available = GetAvailableExceptions(flags, srcType, dstType, intent);
  // What follows from the other choice anyway is not for this one to take.
  const u32 allowed =
      available & ~GetImpliedExceptions(available & flags, srcType, dstType, intent);
  u32 result = requested & allowed;
  // Whether the filter rules apply is decided by the bits in result, not by those in flags. What
  // is added here is not compared with available again.
  result |= GetImpliedExceptions(result, srcType, dstType, intent);
  // Inks chosen one by one become the group once they are complete. This has to precede the test
  // for FullCMY, which reads PurePrimaries.
  if ((result & AllPrimaries) == AllPrimaries) result |= PurePrimaries;
  if ((result & AllSecondaries) == AllSecondaries) result |= PureSecondaries;
  if (BVColors::IsInkType(srcType) && result & MaxCMY && result & PurePrimaries) result |= FullCMY;
  return result;
}

bool IsExceptionNeeded(u32 flags, u32 multiColorOptions, const BVString& exceptionList) {
  // Modifiers alone change nothing: 0x80800 with an empty list needs no exception, 0x80801 does
  // because of PureBlack.
  return flags & ~u32{NoExceptions} || multiColorOptions & ~u32{kExtraInksArePrimaries} ||
         !exceptionList.IsEmpty();
}
