/*
 * Fills a device link with one A2B0 table, computed from a transform or from pairs of colours, and
 * with tags that name its sources. The table functions set the colour spaces in the header, settle
 * the grid size, sort the work into input, grid and output stages, and pass these on to be
 * written. Where curves are split off, a curve on one side of the grid is undone on the other, so
 * that the link keeps its values while the grid has less to bend.
 */
#include "device/profile/ICCProfileLink.h"

#include <algorithm>

#include "base/core/Progress.h"
#include "base/io/FileSpec.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkTrafos.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/LutStages.h"
#include "icc/tag/ICCDataTags.h"
#include "math/fit/CheckPoints.h"
#include "math/grid/GridPoints.h"
#include "math/linear/PointSet.h"
#include "math/trafo/RefTrafo.h"

BVICCProfileLink::BVICCProfileLink() {
  GetHeader().deviceClass = FourCC("link");
}

void BVICCProfileLink::SetSequenceDescription() {
  const BVPtr<BVICCSequenceDescTag> tag = BVNew<BVICCSequenceDescTag>();
  tag->AddProfile(*this);
  AddTag(tag);
}

void BVICCProfileLink::SetSequenceIdentifiers(const BVICCProfile* first, const BVICCProfile* second,
                                              const BVICCProfile* third) {
  // Without any profile the link stays as it is, instead of getting two empty sequences.
  if (!first && !second && !third) return;
  const BVPtr<BVICCSequenceIdentifierTag> tag = BVNew<BVICCSequenceIdentifierTag>();
  const BVPtr<BVICCSequenceDescTag> devices = BVNew<BVICCSequenceDescTag>();
  tag->Clear();
  // The order of the arguments is the order of the sequence. Gaps close up: with a first and a
  // third profile the third becomes the second entry.
  for (const BVICCProfile* profile : {first, second, third}) {
    if (!profile) continue;
    tag->AddProfile(*profile);
    devices->AddProfile(*profile);
  }
  AddTag(tag);
  AddTag(devices);
}

void BVICCProfileLink::SetSequenceIdentifiersFromFiles(const BVFileSpec& first,
                                                       const BVFileSpec& second,
                                                       const BVFileSpec& third) {
  const BVPtr<BVICCSequenceIdentifierTag> tag = BVNew<BVICCSequenceIdentifierTag>();
  tag->Clear();
  bool hasName = false;
  for (const BVFileSpec* file : {&first, &second, &third}) {
    const BVString name = file->GetName();
    // A file without a name adds no entry, and `hasName` keeps a tag without entries out of the
    // link.
    if (name.IsEmpty()) continue;
    tag->AddDescription(name);
    hasName = true;
  }
  if (hasName) AddTag(tag);
}

void SetDeviceLinkLutOnDemand(BVICCProfileLink& link, BVTrafo& trafo, i32 inputEntries,
                              i32 outputEntries, i32 gridSize) {
  const u32 srcType = trafo.GetSrcType(), dstType = trafo.GetDstType(0);
  link.GetHeader().colorSpace = srcType;
  // A link has no connection space; this field of its header holds the colour space that comes
  // out.
  link.GetHeader().pcs = dstType;
  // Turns a request into a number of points for this many channels. It has to come before the
  // stages and the shape of the table, which both need the final number.
  gridSize = CalcGridPoints(trafo.GetSrcDim(), gridSize);
  LutStages stages;
  LinkTrafos(&trafo, &stages.input, &stages.grid, &stages.output, gridSize);
  AddLutTagOnDemand(link, FourCC("A2B0"), srcType, dstType, {gridSize, inputEntries, outputEntries},
                    stages);
}

void SetDeviceLinkLut(BVICCProfileLink& link, BVTrafo* trafo, i32 inputEntries, i32 outputEntries,
                      i32 gridSize, bool linearise, BVProgress* progress) {
  if (!trafo) return;
  const u32 srcType = trafo->GetSrcType(), dstType = trafo->GetDstType(0);
  // Even tones are sought for device colours only; for a source such as Lab the wish is ignored.
  linearise = linearise && BVColors::IsDeviceType(srcType);
  link.GetHeader().colorSpace = srcType;
  link.GetHeader().pcs = dstType;
  gridSize = CalcGridPoints(trafo->GetSrcDim(), gridSize);
  LutStages stages;
  // Curves that are added below still move the grid points, so in that case the stages are not
  // laid out for a grid of fixed size.
  LinkTrafos(trafo, &stages.input, &stages.grid, &stages.output,
             linearise ? BVICCProfile::kUnsampled : gridSize);
  if (linearise) {
    // From even tones to the device values that show them.
    const BVPtr<BVColorLinearization> tones = BVNew<BVColorLinearization>(srcType);
    BVCalcColorLinearization(trafo, 0).Calc(tones.Get());
    // Must come before the inversion: a flat stretch has no usable inverse. With slopes from 0.1
    // to 10 the inverse keeps to the same limits, as 0.1 turns into 10 and 10 into 0.1.
    LimitLinearizationSlope(tones.Get(), 0.1, 10);
    SmoothLinearization(tones.Get(), 0.25);
    const BVPtr<BVColorLinearization> inverse = BVNew<BVColorLinearization>(*tones);
    inverse->InvertCurves();
    // With different colour spaces the pair goes in front of the grid. A device value is looked up
    // at its even tone, and the grid begins by turning this tone back, so its points are evenly
    // spaced in tone.
    if (srcType != dstType) {
      stages.input.Append(inverse);
      stages.grid.Prepend(tones);
    } else {
      // Within one colour space the pair goes behind the grid. If a link squares values from 0 to
      // 1, `tones` is about the square root: the grid then holds nearly straight values, and the
      // output curves square them again.
      stages.grid.Append(tones);
      stages.output.Prepend(inverse);
    }
  }
  BVSubProgress part(progress, 0, 1);
  AddLutTag(link, FourCC("A2B0"), srcType, dstType, {gridSize, inputEntries, outputEntries}, stages,
            progress ? &part : nullptr);
}

namespace {

// Curves that do all, or as much as they can: the rest is left to the grid, on even tones. Answers
// whether there is a rest.
bool SplitOffCurves(BVMatrix& source, BVMatrix& destination, BVTrafoList& output) {
  const u32 type = source.GetType();
  BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(type);
  // First attempt: curves that lead from source to destination on their own, without a grid.
  BVCalcLinearizationCurves(source, destination, 0).Calc(curves.Get());
  double difference = 0;
  const BVMatrix result = curves->ApplyMatrix(source);
  for (i32 i = 0; i < result.GetCols(); ++i) {
    // The worst pair decides, so a single colour that curves cannot explain is enough to need the
    // grid.
    difference = std::max(difference, MaxDistance(result.GetColumn(i), destination.GetColumn(i)));
  }
  // Half a percent of the range, which is 0.5 for values from 0 to 100.
  if (difference < 0.005 * BVColors::GetValueRange(type)) {
    output.Append(curves);
    return false;
  }
  curves = BVNew<BVColorLinearization>(type);
  BVCalcColorLinearization(source, destination, 0).Calc(curves.Get());
  LimitLinearizationSlope(curves.Get(), 0.1, 10);
  // Changes the caller's matrix: the grid is built towards these straightened values, and the
  // inverse in the output stage leads back to the real ones. InvertCurves works in place, so the
  // curves have to be applied before it.
  destination = curves->ApplyMatrix(destination);
  curves->InvertCurves();
  output.Append(curves);
  return true;
}

}  // namespace

void SetDirectLinkLut(BVICCProfileLink& link, const BVMatrix& source, const BVMatrix& destination,
                      const BVPtr<BVRefTrafo>& reference, i32 inputEntries, i32 outputEntries,
                      i32 gridSize, bool linearise, BVProgress* progress) {
  const u32 srcType = source.GetType(), dstType = destination.GetType();
  link.GetHeader().colorSpace = srcType;
  link.GetHeader().pcs = dstType;
  gridSize = CalcGridPoints(source.GetRows(), gridSize);
  // Copies, because the next steps alter both lists and the untouched `source` is needed again for
  // the grid places.
  BVMatrix from = source, to = destination;
  CheckPointsByInterpolation(from, to, 0.1);
  RemoveDuplicateColumns(from, to, 0.1);

  LutStages stages;
  // The reference compares device values, and must not see them behind curves.
  const bool hasCurves =
      linearise && !reference && srcType == dstType && BVColors::IsInkType(srcType);
  // SplitOffCurves runs only if curves are allowed, and before the interpolation is built, since
  // it may rewrite `to`. If it answers false, the output curves do everything and the grid stage
  // stays empty.
  if (!hasCurves || SplitOffCurves(from, to, stages.output)) {
    stages.grid.Append(BVNew<BVDefaultColorTrafo>(srcType, srcType));
    // Stands in front of the interpolation to hand the incoming colour to the reference. The same
    // object follows behind the interpolation, where it can compare the result with that colour.
    if (reference) stages.grid.Append(BVNew<BVSetRefVectorTrafo>(reference));
    stages.grid.Append(NewColorInterpolationTrafo(from, to, kInterpolateTable, gridSize));
    stages.grid.Append(reference);
    // Takes all patches of the chart, also those that were dropped from `from` as duplicates.
    if (BVColors::IsDeviceType(srcType)) SetGridPlaces(stages, gridSize, source);
  }
  BVSubProgress part(progress, 0, 1);
  AddLutTag(link, FourCC("A2B0"), srcType, dstType, {gridSize, inputEntries, outputEntries}, stages,
            progress ? &part : nullptr);
}
