/*
 * Writes a single A2B0 table from a transform or a matrix, and sets the two colour spaces of the
 * header to what that table takes and gives.
 */
#include "device/profile/ICCProfileAbst.h"

#include "color/space/ColorTypes.h"
#include "color/table/LinkTrafos.h"
#include "device/profile/LutStages.h"
#include "math/grid/GridPoints.h"

BVICCProfileAbst::BVICCProfileAbst() {
  BVICCHeader& header = GetHeader();
  header.deviceClass = FourCC("abst");
  header.colorSpace = header.pcs = kColorXYZ;
}

void BVICCProfileAbst::SetTrafo(BVTrafo* trafo, i32 gridSize, BVProgress* progress) {
  if (!trafo) return;
  const u32 srcType = trafo->GetSrcType(), dstType = trafo->GetDstType(0);
  GetHeader().colorSpace = srcType;
  GetHeader().pcs = dstType;
  gridSize = CalcGridPoints(trafo->GetSrcDim(), gridSize);
  LutStages stages;
  LinkTrafos(trafo, &stages.input, &stages.grid, &stages.output, gridSize);
  AddLutTag(*this, FourCC("A2B0"), srcType, dstType, {.grid = gridSize}, stages, progress);
}

void BVICCProfileAbst::SetMatrix(const BVMatrix& matrix) {
  GetHeader().colorSpace = GetHeader().pcs = kColorXYZ;
  LutStages none;
  // The smallest grid is enough: the table gets no stages, and the matrix set on the returned tag
  // carries the correction.
  AddLutTag(*this, FourCC("A2B0"), kColorXYZ, kColorXYZ, {2, 2, 2}, none)->SetMatrix(matrix);
}
