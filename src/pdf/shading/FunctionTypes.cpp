/*
 * Reads and evaluates sampled functions, powers between two colours, and functions stitched
 * together along one input. Each ReadFunction lets the base class read domain and range first,
 * then reads its own entries; Apply clips the input to the domain, computes, and clips the result
 * to the range. Powers and stitched functions work out a range where the file has none, and a
 * stitched function builds its own from those of its parts. Tables are charged to the limits
 * before memory is taken for them.
 */
#include "pdf/shading/FunctionTypes.h"

#include <algorithm>
#include <cmath>

#include "base/io/Stream.h"
#include "pdf/filter/BitStream.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/Vectors.h"

namespace {

// Damaged files lack the end of their samples. More than this many are not made up for.
constexpr i64 kMaxMissingSamples = 1 << 20;
// The cells of tables with more inputs have too many corners to use them all.
constexpr i32 kMaxMultilinear = 12;

// From its place between two bounds to the same place between two other numbers.
double Map(double x, const double* from, const double* to) {
  // Equal bounds would divide by zero, so the first of the other numbers stands for the whole
  // empty stretch. Otherwise 0.75 between 0.5 and 1 goes to 0.5 between 1 and 0.
  if (from[1] == from[0]) return to[0];
  return to[0] + (x - from[0]) * (to[1] - to[0]) / (from[1] - from[0]);
}

// No more than `size` bytes.
void ReadStart(BVStream* stream, u64 size, BVBuffer& data) {
  u8 block[4096];
  // `got` begins as a full block only to enter the loop; a shorter one means that the stream has
  // ended.
  for (u64 got = sizeof block; got == sizeof block && data.GetSize() < size;) {
    got = stream->Read(block, sizeof block);
    BVStream::WriteBytes(&data, block, std::min(got, size - data.GetSize()));
  }
  // Writing has moved the position to the end, and the bit reader has to begin at the start.
  data.Seek(0, BVStream::kFromStart);
}

}  // namespace

// Checks and charges come before the memory: sizes, limits, the document's allowance and the
// length of the data are all tested before samples_ grows. inputs and outputs must be those that
// the base class has read.
void BVPDFLutTrafo::ReadSamples(const PDFObj& function, i32 inputs, i32 outputs,
                                PDFFunctionLimits& limits) {
  const PDFObj& sizes = function.DictGet("Size"_pdf);
  const i32 bits = function.DictGet("BitsPerSample"_pdf).GetInt();
  if (bits < 1 || bits > 32) BVRaise(BVError::ArgErr, "BVBitStream", 30);

  BVArray<i32> gridSizes(inputs), steps(inputs);
  i64 values = outputs;
  // From the last input to the first, as the last one runs fastest in the table. Sizes 3 and 2
  // with two outputs give the steps 4 and 2, and 12 values.
  for (i32 i = inputs - 1; i >= 0; --i) {
    const i32 size = sizes.ArrayAt(i).GetInt();
    if (size < 1) {
      ThrowPDFError(pdfErrBadData, "Invalid size of samples", "BVPDFLutTrafo", __LINE__);
    }
    gridSizes[i] = size;
    steps[i] = static_cast<i32>(values);
    values *= size;
    // Leaving at once keeps the next product from overflowing, and TakeValues below then throws.
    // It also keeps each step small enough for its cast to i32.
    if (values > limits.valuesLeft) break;
  }
  limits.TakeValues(values);
  // Each ink of each color space may ask for a table anew, as for a program: so many samples take
  // as long as a byte of one.
  constexpr i64 kSamplesOfByte = 2;
  PDFDoc* const document = function.Resolve().GetOwner();
  if (document && !document->TakeCalculatorBytes(values / kSamplesOfByte)) {
    ThrowPDFError(pdfErrBadData, "Functions with too many samples", "BVPDFLutTrafo", __LINE__);
  }
  BVBuffer data;
  // Rounded up to whole bytes: three samples of 12 bits are 36 bits and need 5 bytes.
  ReadStart(function.OpenStream(PDFStream::kDecoded).Get(), static_cast<u64>(values * bits + 7) / 8,
            data);
  if (values - static_cast<i64>(8 * data.GetSize()) / bits > kMaxMissingSamples) {
    ThrowPDFError(pdfErrBadData, "Samples of function missing", "BVPDFLutTrafo", __LINE__);
  }
  samples_.SetSize(static_cast<i32>(values));

  // The first input runs fastest in the file, the last one in the table.
  BVBitStream reader;
  reader.SetStream(&data);
  // In 64 bits, because a shift by 32 would not fit a 32-bit number.
  const double highest = static_cast<double>((u64{1} << bits) - 1);
  // Nearly all tables have bytes.
  double levels[256];
  for (i32 i = 0; i < 256; ++i) levels[i] = i / 255.0;
  u64 next = 0;
  bool isComplete = true;
  const auto read = [&] {
    // Other widths go through the bit reader. Bytes are looked up directly, and past the end of
    // the data they count as 0.
    if (bits != 8) return reader.ReadBits(bits, &isComplete) / highest;
    isComplete = next < data.GetSize();
    return isComplete ? levels[data.GetData()[next++]] : 0.0;
  };
  BVArray<i32> position(inputs);
  double* point = samples_.GetBuffer();
  // The end of the data is noticed between points only, so a point that is cut off still gets all
  // its outputs.
  for (i64 left = outputs > 0 ? values / outputs : 0; left > 0 && isComplete; --left) {
    for (i32 i = 0; i < outputs; ++i) point[i] = read();
    // Counts like an odometer: an input that reaches its size goes back to 0 and carries to the
    // next. With sizes 3 and 2 and two outputs, the points are written at 0, 4, 8, 2, 6 and 10.
    for (i32 i = 0; i < inputs; ++i) {
      point += steps[i];
      if (++position[i] < gridSizes[i]) break;
      point -= i64{steps[i]} * gridSizes[i];
      position[i] = 0;
    }
  }

  // A cell has two corners to the power of its inputs, which is 4096 for 12 inputs and doubles
  // with each further one.
  if (inputs > kMaxMultilinear) {
    weights_ = BVNew<BVHyperSquareWeights>(BVHyperSquareWeights::kSimplex);
  }
  table_.SetGridSizes(gridSizes);
  table_.SetChannelCount(outputs);
  table_.SetBytesPerSample(sizeof(double));
  // The table reads from samples_ itself, so samples_ must not change its size after this.
  table_.SetData(samples_.GetBuffer(), values * static_cast<i64>(sizeof(double)));
}

void PDFFunctionType0Trafo::ReadFunction(const PDFObj& function, PDFFunctionLimits& limits) {
  PDFFunctionTrafo::ReadFunction(function, limits);
  // Before Encode, whose default needs the grid sizes: it leads each domain from the first sample
  // to the last, at size - 1.
  samples_.ReadSamples(function, inputs_, outputs_, limits);
  const PDFObj &encode = function.DictGet("Encode"_pdf), &decode = function.DictGet("Decode"_pdf);
  if (encode.IsNull()) {
    encode_.SetDim(2 * inputs_);
    for (i32 i = 0; i < inputs_; ++i) {
      encode_[2 * i + 1] = samples_.GetTable().GetGridSize(i) - 1;
    }
  } else {
    encode_ = PDFArrayToVector(encode, 2 * inputs_);
  }
  decode_ = decode.IsNull() ? range_ : PDFArrayToVector(decode, 2 * outputs_);
}

BVVector PDFFunctionType0Trafo::Apply(const BVVector& in) {
  // Clipping lets fewer inputs pass, but the loop below goes over all inputs_.
  if (in.GetDim() != inputs_) BVRaise(BVError::IndexError, "PDFFunctionTrafo", __LINE__);
  BVVector position = ClipToDomain(in);
  double* x = position.GetBuffer();
  const i32* sizes = samples_.GetTable().GetGridSizes().GetData();
  for (i32 i = 0; i < inputs_; ++i) {
    // The table takes positions from 0 to 1, and anything beyond them as its ends.
    x[i] = Map(x[i], domain_.GetData() + 2 * i, encode_.GetData() + 2 * i);
    // From a sample number to a part of the axis: of three samples, number 1 is at 0.5. A single
    // sample is left out, as it would divide by 0.
    if (sizes[i] > 1) x[i] /= sizes[i] - 1;
  }
  BVVector result = samples_.Apply(position);
  double* y = result.GetBuffer();
  const double* decode = decode_.GetData();
  // Samples from 0 to 1 become values: with Decode [100 0], 0.2 gives 80.
  for (i32 i = 0; i < outputs_; ++i, decode += 2) y[i] = decode[0] + y[i] * (decode[1] - decode[0]);
  return ClipToRange(result);
}

void PDFFunctionType2Trafo::ReadFunction(const PDFObj& function, PDFFunctionLimits& limits) {
  PDFFunctionTrafo::ReadFunction(function, limits);
  const PDFObj &c0 = function.DictGet("C0"_pdf), &c1 = function.DictGet("C1"_pdf);
  // Without colours the function goes from 0 to 1. BVVector(1) is one output of 0, BVVector::Of(1)
  // one output of 1.
  c0_ = c0.IsNull() ? BVVector(1) : PDFArrayToVector(c0);
  c1_ = c1.IsNull() ? BVVector::Of(1) : PDFArrayToVector(c1);
  exponent_ = function.DictGet("N"_pdf).GetReal();
  // C0 decides the number of outputs, even against a Range. If the Range has fewer pairs, clipping
  // the result raises an error.
  outputs_ = c0_.GetDim();
  if (c1_.GetDim() < outputs_) BVRaise(BVError::IndexError, "PDFFunctionTrafo", __LINE__);
  if (range_.GetDim() == 0 && domain_.GetDim() >= 2) ReadRange();
}

// All that the power can answer within the domain: nothing else cuts its colours off.
void PDFFunctionType2Trafo::ReadRange() {
  range_.SetDim(2 * outputs_);
  const double ends[] = {domain_[0], domain_[1], 0};
  // Where the domain crosses 0, the power may turn there. For [-10 100] and N 2 the ends give 100
  // and 10000, and only 0 gives the lowest power.
  const i32 count = domain_[0] * domain_[1] < 0 ? 3 : 2;
  for (i32 i = 0; i < outputs_; ++i) {
    double &low = range_[2 * i], &high = range_[2 * i + 1];
    low = std::min(c0_[i], c1_[i]);
    high = std::max(c0_[i], c1_[i]);
    for (i32 end = 0; end < count; ++end) {
      const double value = c0_[i] + std::pow(ends[end], exponent_) * (c1_[i] - c0_[i]);
      // 0 to a negative power is infinite, and a negative number to a broken power is no number;
      // neither may become an end of the range.
      if (!std::isfinite(value)) continue;
      low = std::min(low, value);
      high = std::max(high, value);
    }
  }
}

BVVector PDFFunctionType2Trafo::Apply(const BVVector& in) {
  const BVVector x = ClipToDomain(in);
  // With N -1, C0 and C1 both 0, the input 0 gives infinity times 0, a NaN, which ClipToRange
  // turns into the lower end.
  const double amount = exponent_ == 1 ? x[0] : std::pow(x[0], exponent_);
  BVVector result = BVVector::Uninitialized(outputs_, 0);
  double* y = result.GetBuffer();
  const double *c0 = c0_.GetData(), *c1 = c1_.GetData();
  for (i32 i = 0; i < outputs_; ++i) y[i] = c0[i] + amount * (c1[i] - c0[i]);
  return ClipToRange(result);
}

void PDFFunctionType3Trafo::ReadFunction(const PDFObj& function, PDFFunctionLimits& limits) {
  PDFFunctionTrafo::ReadFunction(function, limits);
  const PDFObj &functions = function.DictGet("Functions"_pdf),
               &bounds = function.DictGet("Bounds"_pdf);
  const i32 count = functions.ArraySize();
  if (count < 1 || domain_.GetDim() < 2) {
    BVRaise(BVError::IndexError, "PDFFunctionTrafo", __LINE__);
  }
  for (i32 i = 0; i < count; ++i) {
    // The same limits go on to each part, but no trace does, so calculator programs inside write
    // none.
    functions_.Add(NewPDFFunctionTrafo(functions.ArrayAt(i), limits));
  }
  // Part i reaches from bounds_[i] to bounds_[i + 1]. Domain [0 1] with Bounds [.5] gives 0, .5
  // and 1, so that Apply can treat the first and last part like the others.
  bounds_.SetDim(count + 1);
  bounds_[0] = domain_[0];
  for (i32 i = 1; i < count; ++i) bounds_[i] = bounds.ArrayAt(i - 1).GetReal();
  bounds_[count] = domain_[1];
  encode_ = PDFArrayToVector(function.DictGet("Encode"_pdf), 2 * count);
  // The first part sets the number of outputs; if its type is unknown, the number from Range
  // stays.
  if (functions_.GetAt(0)) outputs_ = functions_.GetAt(0)->GetDstDim(1);
  if (range_.GetDim() == 0) ReadRange();
}

// All that the functions can answer.
void PDFFunctionType3Trafo::ReadRange() {
  for (const BVPtr<PDFFunctionTrafo>& function : functions_) {
    if (!function) continue;
    const BVVector lowest = function->GetRangeMin(), highest = function->GetRangeMax();
    // The first known part sets the ends instead of widening them, or the 0 of a new vector would
    // slip into a range such as 0.2 to 0.6.
    const bool isFirst = range_.GetDim() == 0;
    if (isFirst) range_.SetDim(2 * outputs_);
    for (i32 i = 0; i < outputs_; ++i) {
      double &low = range_[2 * i], &high = range_[2 * i + 1];
      low = isFirst ? lowest[i] : std::min(low, lowest[i]);
      high = isFirst ? highest[i] : std::max(high, highest[i]);
    }
  }
}

BVVector PDFFunctionType3Trafo::Apply(const BVVector& in) {
  BVVector x = ClipToDomain(in);
  // A reference into x, so that x carries the encoded place on to the chosen function.
  double& place = x[0];
  const double* bounds = bounds_.GetData();
  // Searched from the last part down, so that an input on a bound belongs to the part above it.
  // Part 0 takes whatever is left.
  i32 i = functions_.GetCount() - 1;
  while (i > 0 && place < bounds[i]) --i;
  place = Map(place, bounds + i, encode_.GetData() + 2 * i);
  PDFFunctionTrafo* function = functions_.GetData()[i].GetOrNull();
  return ClipToRange(function ? function->Apply(x) : x);
}
