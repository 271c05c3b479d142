/*
 * Fills ICC device link profiles: the header, the tags that tell which profiles were joined, and
 * one lookup table from source to destination values. SetDeviceLinkLut splits a transform into
 * input curves, grid and output curves, can slip a pair of opposite tone curves in around the
 * grid, and stores the stages as the A2B0 tag.
 */
#include "device/build/ICCProfileLink.h"

#include "base/core/Progress.h"
#include "base/io/FileSpec.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "color/table/LinkTrafos.h"
#include "device/build/LutStages.h"
#include "icc/tag/ICCDataTags.h"
#include "math/grid/GridPoints.h"

BVICCProfileLink::BVICCProfileLink() {
  GetHeader().deviceClass = FourCC("link");
}

void BVICCProfileLink::SetSequenceDescription() {
  AddTag(BVNew<BVICCSequenceDescTag>());
}

void BVICCProfileLink::SetSequenceIdentifiers(const BVICCProfile* first, const BVICCProfile* second,
                                              const BVICCProfile* third) {
  if (!first && !second && !third) return;
  const BVPtr<BVICCSequenceIdentifierTag> tag = BVNew<BVICCSequenceIdentifierTag>();
  tag->Clear();
  for (const BVICCProfile* profile : {first, second, third}) {
    if (profile) tag->AddProfile(*profile);
  }
  AddTag(tag);
}

void BVICCProfileLink::SetSequenceIdentifiersFromFiles(const BVFileSpec& first,
                                                       const BVFileSpec& second,
                                                       const BVFileSpec& third) {
  const BVPtr<BVICCSequenceIdentifierTag> tag = BVNew<BVICCSequenceIdentifierTag>();
  tag->Clear();
  bool hasName = false;
  for (const BVFileSpec* file : {&first, &second, &third}) {
    const BVString name = file->GetName();
    if (name.IsEmpty()) continue;
    tag->AddDescription(name);
    hasName = true;
  }
  // Files without a name are skipped, so the tag goes in only if at least one name was found.
  if (hasName) AddTag(tag);
}

void SetDeviceLinkLut(BVICCProfileLink& link, BVTrafo* trafo, i32 inputEntries, i32 outputEntries,
                      i32 gridSize, bool linearise, BVProgress* progress) {
  if (!trafo) return;
  const u32 srcType = trafo->GetSrcType(), dstType = trafo->GetDstType(0);
  // Tone curves are made for device channels only; a source such as Lab goes without them even if
  // they are asked for.
  linearise = linearise && BVColors::IsDeviceType(srcType);
  link.GetHeader().colorSpace = srcType;
  // In a device link this field holds the colour space of the destination.
  link.GetHeader().pcs = dstType;
  gridSize = CalcGridPoints(trafo->GetSrcDim(), gridSize);
  LutStages stages;
  LinkTrafos(trafo, &stages.input, &stages.grid, &stages.output,
             linearise ? BVICCProfile::kUnsampled : gridSize);
  if (linearise) {
    // From even tones to the device values that show them.
    const BVPtr<BVColorLinearization> tones = BVNew<BVColorLinearization>(srcType);
    BVCalcColorLinearization(trafo, 0).Calc(tones.Get());
    // The bounds are reciprocal, so the inverse of a curve within them keeps to them too. A flat
    // stretch could not be inverted at all.
    LimitLinearizationSlope(tones.Get(), 0.1, 10);
    SmoothLinearization(tones.Get(), 0.25);
    const BVPtr<BVColorLinearization> inverse = BVNew<BVColorLinearization>(*tones);
    inverse->InvertCurves();
    // The two curves cancel each other, so the link as a whole is unchanged and only what the grid
    // has to store differs. Between different types the pair meets before the grid's own
    // transform, within one type after it.
    if (srcType != dstType) {
      stages.input.Append(inverse);
      stages.grid.Prepend(tones);
    } else {
      stages.grid.Append(tones);
      stages.output.Prepend(inverse);
    }
  }
  BVSubProgress part(progress, 0, 1);
  AddLutTag(link, FourCC("A2B0"), srcType, dstType, {gridSize, inputEntries, outputEntries}, stages,
            progress ? &part : nullptr);
}
