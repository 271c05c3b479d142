/*
 * Merges the colours of two shadings ink by ink. The constructor looks up once, by name, where an
 * ink of the combined space comes from; both merges follow that list, so their results have the
 * order of the combined space.
 */
#include "pdf/shading/CombinedInks.h"

#include "color/space/Colors.h"

PDFCombinedInks::PDFCombinedInks(const BVInkColorSpace& first, const BVInkColorSpace& second,
                                 const BVInkColorSpace& combined)
    : normType_(BVColors::GetNormColorType(combined.GetChannelCount())) {
  for (i32 i = 0; i < combined.GetChannelCount(); ++i) {
    const BVString name = combined.GetChannelName(i);
    const i32 channel = first.FindChannel(name);
    const Source source =
        channel >= 0 ? Source{channel, false} : Source{second.FindChannel(name), true};
    // The second space was the last to be asked, so a negative channel means that neither has the
    // ink.
    if (source.channel < 0) BVRaise(BVError::IndexError, "PDFShading", __LINE__);
    sources_.Add(source);
  }
}

BVVector PDFCombinedInks::MergeColorsByChannel(const BVVector& first,
                                               const BVVector& second) const {
  BVVector result(GetCount(), normType_);
  double* value = result.GetBuffer();
  for (const Source& source : sources_) {
    *value++ = (source.isSecond ? second : first).Get(source.channel);
  }
  return result;
}

// Channel 2 of a source has its pair at places 4 and 5 of the range.
BVVector PDFCombinedInks::MergeRanges(const BVVector& first, const BVVector& second) const {
  BVVector result(2 * GetCount());
  double* value = result.GetBuffer();
  for (const Source& source : sources_) {
    const BVVector& range = source.isSecond ? second : first;
    *value++ = range.Get(2 * source.channel);
    *value++ = range.Get(2 * source.channel + 1);
  }
  return result;
}
