// A press for tests of what must not depend on the order of inks.
#pragma once

#include "color/space/ColorTypes.h"
#include "device/profile/FilterICCProfile.h"
#include "link/Profiles_test.h"
#include "math/trafo/ChannelOrderTrafo.h"

// That of kPressFile, with its black in front of cyan, magenta and yellow.
inline BVPtr<BVICCProfile> NewPressWithBlackFirst() {
  BVChannelOrderTrafo toCMYK;
  toCMYK.SetOrder("3 0 1 2");
  const BVPtr<BVICCProfile> press = BVNew<BVICCProfile>();
  press->ReadFile(kPressFile);
  ApplyChannelOrder(*press, toCMYK);
  press->GetHeader().colorSpace = kColor4CLR;
  return press;
}
