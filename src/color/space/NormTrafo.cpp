/*
 * Maps each channel linearly between the range of its colour type and 0..1, for single colours and
 * for matrices, and puts such steps around a list of transforms. Both directions share the offsets
 * and spans that the base constructor looks up.
 */
#include "color/space/NormTrafo.h"

#include "color/space/Colors.h"
#include "math/trafo/TrafoList.h"

BVColor2NormTrafo::BVColor2NormTrafo(u32 type) : type_(type) {
  if (!type) return;
  normType_ = BVColors::GetNormTypeOf(type);
  offset_ = BVColors::GetMinimumColor(type);
  scale_ = BVColors::GetMaximumColor(type) - offset_;
}

BVVector BVColor2NormTrafo::Apply(const BVVector& in) {
  BVVector out = in;
  out.SetType(normType_);
  double* values = out.GetBuffer();
  // For Lab, -128 in the second channel becomes (-128 + 128) / 256 = 0. A colour with more
  // channels than the type has is an index error.
  for (i32 i = 0; i < out.GetDim(); ++i) values[i] = (values[i] - offset_.Get(i)) / scale_.Get(i);
  return out;
}

BVMatrix BVColor2NormTrafo::ApplyColumns(const BVMatrix& in) {
  BVMatrix out = in;
  out.SetType(normType_);
  double* value = out.GetBuffer();
  // Rows are channels and columns are colours. The buffer lies row by row, so one pointer runs
  // through it while offset and scale change once per row.
  for (i32 row = 0; row < out.GetRows(); ++row) {
    const double offset = offset_.Get(row), scale = scale_.Get(row);
    for (i32 col = 0; col < out.GetCols(); ++col, ++value) *value = (*value - offset) / scale;
  }
  return out;
}

u32 BVColor2NormTrafo::GetParam(u32 index) {
  // Each channel depends on itself alone, so the answer is 1 unless another value was set before.
  if (index == kChannelwise && BVColorTypeTrafo::GetParam(index) == kNotSet) SetParam(index, 1);
  return BVColorTypeTrafo::GetParam(index);
}

BVPtr<BVTrafo> BVColor2NormTrafo::CloneForThread() {
  // Applying only reads the members, so threads can share the object.
  return BVPtr<BVTrafo>(this, false);
}

BVVector BVNorm2ColorTrafo::Apply(const BVVector& in) {
  BVVector out = in;
  out.SetType(type_);
  double* values = out.GetBuffer();
  for (i32 i = 0; i < out.GetDim(); ++i) values[i] = values[i] * scale_.Get(i) + offset_.Get(i);
  return out;
}

BVMatrix BVNorm2ColorTrafo::ApplyColumns(const BVMatrix& in) {
  BVMatrix out = in;
  out.SetType(type_);
  double* value = out.GetBuffer();
  for (i32 row = 0; row < out.GetRows(); ++row) {
    const double offset = offset_.Get(row), scale = scale_.Get(row);
    for (i32 col = 0; col < out.GetCols(); ++col, ++value) *value = *value * scale + offset;
  }
  return out;
}

void WrapInNormTrafos(BVTrafoList* list) {
  if (!list || list->GetCount() == 0) return;
  const auto isPlain = [](u32 type) {
    const u32 typeClass = BVColors::GetTypeClass(type);
    return typeClass && typeClass != kClassNorm;
  };
  // Both types are taken before the list changes, as a step put in front gives it a new source
  // type.
  const u32 srcType = list->GetSrcType(), dstType = list->GetDstType(0);
  // The ends are judged separately. One that is already scaled, or whose type has no class, gets
  // no step, so wrapping twice adds nothing.
  if (isPlain(srcType)) list->Prepend(BVNew<BVNorm2ColorTrafo>(srcType));
  if (isPlain(dstType)) list->Append(BVNew<BVColor2NormTrafo>(dstType));
}
