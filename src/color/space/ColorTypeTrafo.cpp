/*
 * Derives dimensions from the colour types; without any type the source dimension is passed on.
 */
#include "color/space/ColorTypeTrafo.h"

#include "color/space/Colors.h"

i32 BVColorTypeTrafo::GetSrcDim() const {
  return BVColors::GetChannelCount(GetSrcType());
}

i32 BVColorTypeTrafo::GetDstDim(i32 srcDim) const {
  const u32 type = GetDstType(GetSrcType());
  return type ? BVColors::GetChannelCount(type) : srcDim;
}
