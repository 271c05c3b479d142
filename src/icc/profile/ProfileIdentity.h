// What a profile stands for: the printing condition that it describes, and whether two profiles are
// the same.
#pragma once

#include "base/core/Types.h"

class BVICCProfile;
class BVICCProfileBasic;
class BVString;

// The printing condition of the measurements in a profile, such as "FOGRA39"; empty unless it is a
// known one.
BVString GetCharacterizationName(const BVICCProfileBasic& profile);
// "FOGRA" with a number, "L" behind it or not, or one of the other registered names.
bool IsReferenceCondition(const BVString& name);

enum BVSameness : i32 {
  kSameHeader = 0,     // byte by byte
  kSameContents = 1,   // all tags, but the way in which the name is written
  kSameCondition = 2,  // the same, or for the same printing condition
};
// A null profile is error 3, unless both are.
bool IsSameProfile(const BVICCProfileBasic* a, const BVICCProfileBasic* b, i32 mode);
// Whether equal colours look alike on both. Many programs write an sRGB of their own, and there are
// several profiles of one printing condition.
bool DescribeSameDevice(const BVICCProfile& a, const BVICCProfile& b);
