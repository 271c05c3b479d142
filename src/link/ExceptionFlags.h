// What is special about a colour, and may keep to rules of its own where a device link would mix it
// anew: paper white stays paper, pure black stays black ink, a single ink stays a single ink. A bit
// for each rule, and which of them make sense together. There is no state: any thread may ask.
#pragma once

#include "base/core/String.h"

// "Source" is the colour that enters a link, "result" what the ordinary conversion makes of it.
// Reports print the names, hosts and stored settings hold the bits.
#define BV_COLOR_EXCEPTIONS(X)                                                        \
  X(PureBlack, 0x1)            /* solid black becomes black ink alone */              \
  X(BlackOverprint, 0x2)       /* full black stays full black, whatever lies below */ \
  X(LinearizeGray, 0x4)        /* grays become black ink alone, along a curve */      \
  X(IgnoreGray, 0x8)           /* the same, with their own values */                  \
  X(FullCMY, 0x10)             /* solid cyan, magenta and yellow keep their inks */   \
  X(PurePrimaries, 0x20)       /* what has one primary keeps one */                   \
  X(FullRGB, 0x40)             /* solid red, green and blue keep their inks */        \
  X(PureWhite, 0x80)           /* paper stays paper */                                \
  X(Duplex, 0x100)             /* one ink and black */                                \
  X(Triplex, 0x200)            /* two inks and black */                               \
  X(FullBlack, 0x400)          /* all inks stay all inks */                           \
  X(Purify, 0x800)             /* aims at the result without its foreign inks */      \
  X(PureSecondaries, 0x1000)   /* what has two primaries keeps two */                 \
  X(LimitPrimaries, 0x2000)    /* the result has no more of an ink than the source */ \
  X(PreserveZeroBlack, 0x4000) /* hardly any black comes where there was none */      \
  X(TriplexBelowTAC, 0x8000)   /* Triplex within the ink limit */                     \
  X(ClipToEdge, 0x10000)       /* almost empty is empty, almost full is full */       \
  X(Preserve100Black, 0x20000) /* full black keeps its inks */                        \
  X(FullBlackToBlack, 0x40000) /* all inks become black ink */                        \
  X(FilterExceptions, 0x80000) /* each channel takes the strongest correction */      \
  X(PureC, 0x100000)                                                                  \
  X(PureM, 0x200000)                                                                  \
  X(PureY, 0x400000)                                                                  \
  X(PureMY, 0x800000)                                                                 \
  X(PureCY, 0x1000000)                                                                \
  X(PureCM, 0x2000000)                                                                \
  X(MaxCMY, 0x4000000)  /* solid primaries print as strong as they can */             \
  X(MaxRGB, 0x8000000)  /* solid secondaries too */                                   \
  X(AutoOn, 0x10000000) /* the last four are for those who build links */             \
  X(AutoOff, 0x20000000)                                                              \
  X(PreserveTVI, 0x40000000)                                                          \
  X(NoLinearization, 0x80000000)

namespace BVExceptionFlags {
enum Flag : u32 {
#define BV_COLOR_EXCEPTION(name, bit) name = bit,
  BV_COLOR_EXCEPTIONS(BV_COLOR_EXCEPTION)
#undef BV_COLOR_EXCEPTION

      AllPrimaries = PureC | PureM | PureY,
  AllSecondaries = PureMY | PureCY | PureCM,
  // These change how others work, and no colour by themselves.
  NoExceptions = FilterExceptions | Purify | AutoOn | AutoOff | NoLinearization,
};
}  // namespace BVExceptionFlags

// How colours with more than four inks are treated.
enum BVMultiColorOptions : u32 { kExtraInksArePrimaries = 1 };

// "None" for 0, "Unknown" for more than one bit.
const char* GetExceptionName(u32 flag);
// What can be chosen for a link between these colour types.
u32 GetAvailableExceptions(u32 flags, u32 srcType, u32 dstType, i32 intent);
// What follows from a choice, without the choice itself.
u32 GetImpliedExceptions(u32 flags, u32 srcType, u32 dstType, i32 intent);
// What remains of `requested`, with all that follows from it.
u32 CalcExceptionFlags(u32 flags, u32 srcType, u32 dstType, i32 intent, u32 requested);
// Whether a link with these settings needs a BVColorException at all.
bool IsExceptionNeeded(u32 flags, u32 multiColorOptions, const BVString& exceptionList);
