#include "color/table/LinkGenericTrafo.h"

#include <algorithm>
#include <iterator>

#include "base/settings/GlobalSettings.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "color/table/LinkTrafos.h"
#include "math/grid/GridPoints.h"
#include "math/linear/Numeric.h"
#include "math/trafo/ColorPieces.h"
#include "math/trafo/PixelChannels.h"
#include "math/trafo/TrafoList.h"

namespace {

u32 GetOptions(u32 options) {
  if (options != 0) return options;
  return static_cast<u32>(BVGlobalSettings::GetInt("LinkDefaultOptions", 0, true));
}

template <class Sample>
double ToDouble(Sample value, double lowest, double highest) {
  return sizeof(Sample) == 1 ? UInt8ToDouble(static_cast<u8>(value), lowest, highest)
                             : UInt16ToDouble(value, lowest, highest);
}

void FromDouble(double value, double lowest, double highest, u8& sample) {
  sample = DoubleToUInt8(value, lowest, highest);
}
void FromDouble(double value, double lowest, double highest, u16& sample) {
  sample = DoubleToUInt16(value, lowest, highest);
}

// Colours side by side, whole numbers between the ends of their channels, as the columns of a
// matrix, and back.
template <class Sample>
BVMatrix ToMatrix(i32 count, const Sample* in, const BVVector& lowest, const BVVector& highest) {
  const i32 dim = lowest.GetDim();
  BVMatrix result(dim, count, lowest.GetType());
  double* out = result.GetBuffer();
  for (i32 c = 0; c < dim; ++c) {
    const double min = lowest[c], max = highest[c];
    for (i64 i = 0; i < count; ++i) *out++ = ToDouble(in[i * dim + c], min, max);
  }
  return result;
}

template <class Sample>
void FromMatrix(const BVMatrix& colors, const BVVector& lowest, const BVVector& highest,
                Sample* out) {
  const i32 dim = lowest.GetDim(), count = colors.GetCols();
  if (colors.GetRows() != dim) BVRaise(BVError::DimMismatch, "BVLinkGenericTrafo", __LINE__);
  const double* in = colors.GetData();
  for (i32 c = 0; c < dim; ++c) {
    const double min = lowest[c], max = highest[c];
    for (i64 i = 0; i < count; ++i) FromDouble(*in++, min, max, out[i * dim + c]);
  }
}

// The places of grid points, with the ends of their channels, and what the points hold.
class Nodes final : public BVColorPieces {
 public:
  Nodes(const u16* in, const BVVector& srcMin, const BVVector& srcMax, u16* out,
        const BVVector& dstMin, const BVVector& dstMax)
      : in_(in), out_(out), srcMin_(srcMin), srcMax_(srcMax), dstMin_(dstMin), dstMax_(dstMax) {}

 private:
  BVMatrix Read(i32 first, i32 count) override {
    return ToMatrix(count, in_ + i64{first} * srcMin_.GetDim(), srcMin_, srcMax_);
  }
  void Write(i32 first, const BVMatrix& colors) override {
    FromMatrix(colors, dstMin_, dstMax_, out_ + i64{first} * dstMin_.GetDim());
  }

  const u16* const in_;
  u16* const out_;
  const BVVector &srcMin_, &srcMax_, &dstMin_, &dstMax_;
};

}  // namespace

BVLinkGenericTrafo::BVLinkGenericTrafo() : BVLutTrafo(BVHyperSquareWeights::kSimplexLinearFourth) {}

BVLinkGenericTrafo::~BVLinkGenericTrafo() = default;

void BVLinkGenericTrafo::TakeFrom(BVLinkGenericTrafo& other) {
  BVLinkGeneric::TakeFrom(other);
  table_ = other.table_;
  srcMin_ = other.srcMin_;
  srcMax_ = other.srcMax_;
  ranges_ = other.ranges_;
  inputCurves_ = other.inputCurves_;
  outputCurves_ = other.outputCurves_;
  inputTrafo_ = other.inputTrafo_;
  tableTrafo_ = other.tableTrafo_;
  outputTrafo_ = other.outputTrafo_;
  holdsTrafos_ = other.holdsTrafos_;
  precision_ = other.precision_;
}

void BVLinkGenericTrafo::SetColorTypes(u32 srcType, u32 dstType) {
  srcMin_ = BVColors::GetMinimumColor(srcType);
  srcMax_ = BVColors::GetMaximumColor(srcType);
  const auto getRange = [](u32 type, BVColors::Encoding encoding) {
    return Range{BVColors::GetMinimumColor(type, encoding),
                 BVColors::GetMaximumColor(type, encoding)};
  };
  ranges_ = {getRange(dstType, BVColors::kNative), getRange(srcType, BVColors::kICC16),
             getRange(dstType, BVColors::kICC16), getRange(srcType, BVColors::kICC8),
             getRange(dstType, BVColors::kICC8)};
}

void BVLinkGenericTrafo::SetGrid() {
  table_.SetGridSizes(GetInputChannels(), GetGridPoints());
  table_.SetChannelCount(GetOutputChannels());
}

void BVLinkGenericTrafo::SetTrafo(BVTrafo* trafo, i32 gridSize, u32 options, BVProgress* progress) {
  if (!trafo) BVRaise(BVError::ArgErr, "BVLinkGenericTrafo", __LINE__);
  if (gridSize < 1) gridSize = DefaultLinkGridSize(trafo, gridSize);
  if (auto* link = BVCast<BVLinkGenericTrafo>(trafo)) return CopyLink(*link, gridSize);
  const BVPtr<BVTrafoList> input = BVNew<BVTrafoList>(), table = BVNew<BVTrafoList>(),
                           output = BVNew<BVTrafoList>();
  const u32 srcType = trafo->GetSrcType();
  LinkTrafos(trafo, input.Get(), table.Get(), output.Get(), gridSize);
  const auto get = [](const BVPtr<BVTrafoList>& list) {
    return list->GetCount() > 0 ? list.Get() : nullptr;
  };
  SetTrafoLists(get(input), get(table), get(output), srcType, trafo->GetDstType(srcType), gridSize,
                options, progress);
}

void BVLinkGenericTrafo::CopyLink(BVLinkGenericTrafo& other, i32 gridSize) {
  const BVPtr<BVLinkGenericTrafo> fresh = BVNew<BVLinkGenericTrafo>();
  fresh->srcMin_ = other.srcMin_;
  fresh->srcMax_ = other.srcMax_;
  fresh->ranges_ = other.ranges_;
  fresh->precision_ = other.precision_;
  fresh->inputCurves_ = other.inputCurves_;
  fresh->outputCurves_ = other.outputCurves_;
  {
    // First the transforms: should the other link let go of them in between, the table that is
    // copied next is complete.
    const std::lock_guard lock(other.fillLock_);
    fresh->inputTrafo_ = other.inputTrafo_;
    fresh->tableTrafo_ = other.tableTrafo_;
    fresh->outputTrafo_ = other.outputTrafo_;
    fresh->holdsTrafos_ = 1;
  }
  fresh->CopyResampled(other, gridSize);
  fresh->SetGrid();
  fresh->ReleaseWhenComplete();
  TakeFrom(*fresh);
}

void BVLinkGenericTrafo::SetTrafoLists(BVTrafo* input, BVTrafo* table, BVTrafo* output, u32 srcType,
                                       u32 dstType, i32 gridSize, u32 options,
                                       BVProgress* progress) {
  const BVPtr<BVLinkGenericTrafo> fresh = BVNew<BVLinkGenericTrafo>();
  fresh->SetColorTypes(srcType, dstType);
  fresh->Init(fresh->GetSrcDim(), fresh->GetDstDim(0), gridSize, GetOptions(options));
  fresh->FillFromTrafos(input, table, output, progress);
  fresh->precision_ = precision_;
  TakeFrom(*fresh);
}

void BVLinkGenericTrafo::SetTrafosWithRanges(BVTrafo* input, BVTrafo* table, BVTrafo* output,
                                             const BVVector& srcMin, const BVVector& srcMax,
                                             const BVVector& dstMin, const BVVector& dstMax,
                                             i32 gridSize, u32 options, BVProgress* progress) {
  const BVTrafo* trafo = table ? table : input ? input : output;
  if (!trafo) BVRaise(BVError::ArgErr, "BVLinkGenericTrafo", __LINE__);
  const i32 srcDim = trafo->GetSrcDim(), dstDim = trafo->GetDstDim(0);
  if (srcDim < 1 || dstDim < 1 || srcMin.GetDim() != srcDim || srcMax.GetDim() != srcDim ||
      dstMin.GetDim() != dstDim || dstMax.GetDim() != dstDim) {
    BVRaise(BVError::DimMismatch, "BVLinkGenericTrafo", __LINE__);
  }
  const BVPtr<BVLinkGenericTrafo> fresh = BVNew<BVLinkGenericTrafo>();
  Range src{srcMin, srcMax}, dst{dstMin, dstMax};
  for (BVVector* end : {&src.min, &src.max}) end->SetType(trafo->GetSrcType());
  for (BVVector* end : {&dst.min, &dst.max}) end->SetType(trafo->GetDstType(0));
  fresh->srcMin_ = src.min;
  fresh->srcMax_ = src.max;
  fresh->ranges_ = {dst, src, dst, src, dst};
  fresh->Init(srcDim, dstDim, gridSize, GetOptions(options));
  fresh->FillFromTrafos(input, table, output, progress);
  fresh->precision_ = precision_;
  TakeFrom(*fresh);
}

void BVLinkGenericTrafo::FillFromTrafos(BVTrafo* input, BVTrafo* table, BVTrafo* output,
                                        BVProgress* progress) {
  SetGrid();
  inputCurves_ = NewLinearizationFromTrafo(input);
  outputCurves_ = NewLinearizationFromTrafo(output);
  inputTrafo_.Set(input);
  tableTrafo_.Set(table);
  outputTrafo_.Set(output);
  holdsTrafos_ = 1;
  Fill(input, output, progress);
  ReleaseWhenComplete();
}

void BVLinkGenericTrafo::ReleaseWhenComplete() {
  // Only the first to find the table complete goes on; the others don't even write the flag.
  if (!__atomic_load_n(&holdsTrafos_, __ATOMIC_RELAXED) || !IsComplete()) return;
  const std::lock_guard lock(fillLock_);
  inputTrafo_ = tableTrafo_ = outputTrafo_ = nullptr;
  __atomic_store_n(&holdsTrafos_, u8{0}, __ATOMIC_RELAXED);
}

u32 BVLinkGenericTrafo::GetParam(u32 index) {
  if (index == kSharedByThreads) SetParam(index, 1);
  return BVLutTrafo::GetParam(index);
}

// ---- The entry functions

void BVLinkGenericTrafo::InputCurveEntry(i32 count, const u16* in, u16* out) {
  if (!inputTrafo_) return BVLinkGeneric::InputCurveEntry(count, in, out);
  const Range& range = ranges_.src16;
  const BVMatrix colors = ToMatrix(count, in, range.min, range.max);
  FromMatrix(inputTrafo_->ApplyMatrix(colors), range.min, range.max, out);
}

void BVLinkGenericTrafo::InputTable8Entry(i32 count, const u8* in, u16* out) {
  BVMatrix colors = ToMatrix(count, in, ranges_.src8.min, ranges_.src8.max);
  if (inputTrafo_) colors = inputTrafo_->ApplyMatrix(colors);
  FromMatrix(colors, ranges_.src16.min, ranges_.src16.max, out);
}

void BVLinkGenericTrafo::NodeValue(i32 count, const u16* in, u16* out, BVProgress* progress) {
  if (!tableTrafo_) return BVLinkGeneric::NodeValue(count, in, out, progress);
  const Range &src = ranges_.src16, &dst = ranges_.dst16;
  Nodes(in, src.min, src.max, out, dst.min, dst.max).Convert(tableTrafo_.Get(), count, progress);
}

void BVLinkGenericTrafo::OutputCurveEntry(i32 count, const u16* in, u16* out) {
  if (!outputTrafo_) return BVLinkGeneric::OutputCurveEntry(count, in, out);
  const Range& range = ranges_.dst16;
  const BVMatrix colors = ToMatrix(count, in, range.min, range.max);
  FromMatrix(outputTrafo_->ApplyMatrix(colors), range.min, range.max, out);
}

void BVLinkGenericTrafo::OutputTable8Entry(i32 count, const u16* in, u8* out) {
  if (!outputTrafo_) return BVLinkGeneric::OutputTable8Entry(count, in, out);
  const BVMatrix colors = ToMatrix(count, in, ranges_.dst16.min, ranges_.dst16.max);
  FromMatrix(outputTrafo_->ApplyMatrix(colors), ranges_.dst8.min, ranges_.dst8.max, out);
}

// ---- Colours and pixels

BVVector BVLinkGenericTrafo::Apply(const BVVector& in) {
  if (in.GetDim() != GetSrcDim()) BVRaise(BVError::DimMismatch, "BVLinkGenericTrafo", __LINE__);
  constexpr i32 kSamples = std::max(BVLinkTable::kMaxInputs, BVLinkTable::kMaxOutputs);
  const Range &src8 = ranges_.src8, &src16 = ranges_.src16, &dst8 = ranges_.dst8;
  u8 bytes[kSamples];
  u16 words[kSamples];
  BVVector result = BVVector::Uninitialized(GetOutputChannels(), GetDstType(0));
  if (precision_ == 8) {
    in.ToUInt8(bytes, src8.min, src8.max);
    Convert8(1, 1, bytes, bytes, 0, 0);
    result.FromUInt8(bytes, dst8.min, dst8.max);
    return result;
  }
  if (precision_ == 816) {
    in.ToUInt8(bytes, src8.min, src8.max);
    Convert8To16Interleaved(1, bytes, words, 0, 0);
  } else {
    in.ToUInt16(words, src16.min, src16.max);
    Evaluate16(words, words);
    ReleaseWhenComplete();
  }
  result.FromUInt16(words, ranges_.dst16.min, ranges_.dst16.max);
  return result;
}

BVMatrix BVLinkGenericTrafo::ApplyColumns(const BVMatrix& in) {
  const i32 count = in.GetCols(), srcDim = GetSrcDim(), dstDim = GetDstDim(0);
  if (count < 2 || in.GetRows() != srcDim || precision_ == 8 || precision_ == 816) {
    return BVTrafo::ApplyColumns(in);  // not that of other tables
  }
  // The rows of the matrix are planes of pixels.
  BVArray<u16> source(srcDim * count), result(dstDim * count);
  const u16* src[BVLinkTable::kMaxInputs];
  u16* dst[BVLinkTable::kMaxOutputs];
  i32 steps[BVLinkTable::kMaxOutputs];
  std::fill(std::begin(steps), std::end(steps), 1);
  u16* word = source.GetBuffer();
  const double* x = in.GetData();
  for (i32 c = 0; c < srcDim; ++c) {
    const double min = ranges_.src16.min[c], max = ranges_.src16.max[c];
    src[c] = word;
    for (i32 i = 0; i < count; ++i) *word++ = DoubleToUInt16(*x++, min, max);
  }
  for (i32 c = 0; c < dstDim; ++c) dst[c] = result.GetBuffer() + c * count;
  ConvertFast16(count, src, dst, steps, steps);
  BVMatrix out(dstDim, count, GetDstType(0));
  double* y = out.GetBuffer();
  for (i32 c = 0; c < dstDim; ++c) {
    const double min = ranges_.dst16.min[c], max = ranges_.dst16.max[c];
    for (i32 i = 0; i < count; ++i) *y++ = UInt16ToDouble(dst[c][i], min, max);
  }
  return out;
}

void BVLinkGenericTrafo::ConvertFast8(i32 count, const u8* const* src, u8* const* dst,
                                      const i32* srcSteps, const i32* dstSteps,
                                      BVProgress* progress) {
  Convert8To8(count, src, dst, srcSteps, dstSteps, progress);
  ReleaseWhenComplete();
}

void BVLinkGenericTrafo::ConvertFast16(i32 count, const u16* const* src, u16* const* dst,
                                       const i32* srcSteps, const i32* dstSteps,
                                       BVProgress* progress) {
  Convert16To16(count, src, dst, srcSteps, dstSteps, progress);
  ReleaseWhenComplete();
}

void BVLinkGenericTrafo::ConvertFast8To16(i32 count, const u8* const* src, u16* const* dst,
                                          const i32* srcSteps, const i32* dstSteps,
                                          BVProgress* progress) {
  Convert8To16(count, src, dst, srcSteps, dstSteps, progress);
  ReleaseWhenComplete();
}

void BVLinkGenericTrafo::Convert8To16Interleaved(i32 count, const u8* src, u16* dst, i32 srcExtra,
                                                 i32 dstExtra, BVProgress* progress) {
  BVPixelChannels<const u8> from(GetInputChannels(), srcExtra);
  BVPixelChannels<u16> to(GetOutputChannels(), dstExtra);
  ConvertFast8To16(count, from.PointTo(src, 0), to.PointTo(dst, 0), from.GetSteps(), to.GetSteps(),
                   progress);
}

// ---- Corrections

void BVLinkGenericTrafo::CorrectPoint(const BVVector& in, const BVVector& wanted) {
  const auto fits = [](const BVPtr<BVColorLinearization>& curves, const BVVector& color) {
    return curves && curves->GetChannelCount() == color.GetDim();
  };
  BVLutTrafo::CorrectPoint(
      fits(inputCurves_, in) ? inputCurves_->ApplyCurves(in) : in,
      fits(outputCurves_, wanted) ? outputCurves_->ApplyInverseCurves(wanted) : wanted);
}

BVVector BVLinkGenericTrafo::GetGridValue(i32 node) {
  u16 values[BVLinkTable::kMaxOutputs];
  GetNode(node, values);
  BVVector result(GetDstDim(0), GetDstType(0));
  result.FromUInt16(values, ranges_.dst16.min, ranges_.dst16.max);
  return result;
}

void BVLinkGenericTrafo::SetGridValue(i32 node, const BVVector& value) {
  u16 values[BVLinkTable::kMaxOutputs];
  value.ToUInt16(values, ranges_.dst16.min, ranges_.dst16.max);
  SetNode(node, values);
}
