/*
 * Runs each channel of a colour through its own curve, and reads and writes such sets of curves as
 * text or as files of 16-bit words. BVVectorLinearization takes the values as they come;
 * BVColorLinearization scales colours of a known type to 0..1 around the same calls. Saving and
 * loading mirror each other: a file has a version, a number of curves, a common curve and then one
 * curve per channel, all turned round from ink to light. Loading replaces the curves only when the
 * whole file has been understood.
 */
#include "color/curve/VectorLinearization.h"

#include <algorithm>

#include "base/io/NewFile.h"
#include "base/io/ReadAll.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/Numeric.h"

namespace {

constexpr i32 kMaxTextCurves = 9;  // their number is one digit
constexpr i32 kMaxFileChannels = 16;
constexpr i32 kFileVersion = 4;
constexpr i32 kTableSize = 256;

// Takes the line from the caller, so that the error names the place of the check and not this
// helper.
[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "VectorLinearization", line);
}

}  // namespace

// The default of 1 is put in on the first question, so a value set before that is kept.
u32 BVVectorLinearization::GetParam(u32 index) {
  if (index == kChannelwise && BVTrafo::GetParam(index) == kNotSet) SetParam(index, 1);
  return BVTrafo::GetParam(index);
}

// Channels beyond the last curve pass unchanged. At() is what reports a colour with too few
// channels.
BVVector BVVectorLinearization::ApplyCurves(const BVVector& in) const {
  BVVector out = in;
  for (i32 i = 0; i < GetChannelCount(); ++i) out.At(i) = curves_.GetData()[i].Apply(out.At(i));
  return out;
}

BVMatrix BVVectorLinearization::ApplyColumns(const BVMatrix& in) {
  const i32 channels = GetChannelCount(), count = in.GetCols();
  if (in.GetRows() < channels) return BVTrafo::ApplyColumns(in);  // an error
  BVMatrix out = in;
  double* values = out.GetBuffer();
  // The matrix has a colour in each column, so a channel is one unbroken row of `count` values.
  // The offset is worked out in 64 bits, as the product may not fit into 32.
  for (i32 i = 0; i < channels; ++i) ApplyToChannel(i, count, values + i64{i} * count);
  return out;
}

void BVVectorLinearization::ApplyToChannel(i32 channel, i32 count, double* values) const {
  const BVCurveLinearization& curve = curves_.GetData()[channel];
  for (i32 i = 0; i < count; ++i) values[i] = curve.Apply(values[i]);
}

BVVector BVVectorLinearization::ApplyInverseCurves(const BVVector& in) const {
  BVVector out = in;
  for (i32 i = 0; i < GetChannelCount(); ++i) {
    out.At(i) = curves_.GetData()[i].ApplyInverse(out.At(i));
  }
  return out;
}

void BVVectorLinearization::SetIdentity() {
  for (i32 i = 0; i < GetChannelCount(); ++i) GetCurve(i).SetIdentity();
}

// Without curves this is true, in keeping with Apply, which then changes nothing.
bool BVVectorLinearization::IsIdentity() const {
  return std::all_of(curves_.begin(), curves_.end(),
                     [](const BVCurveLinearization& curve) { return curve.IsIdentity(); });
}

void BVVectorLinearization::SetGamma(double gamma) {
  for (i32 i = 0; i < GetChannelCount(); ++i) GetCurve(i).SetGamma(gamma);
}

// Changes the curves themselves, whereas ApplyInverseCurves goes backwards through them and leaves
// them as they are.
void BVVectorLinearization::InvertCurves() {
  for (i32 i = 0; i < GetChannelCount(); ++i) GetCurve(i).Invert();
}

void BVVectorLinearization::ConcatCurves(const BVVectorLinearization* other) {
  if (!other) return;
  for (i32 i = 0; i < GetChannelCount(); ++i) GetCurve(i).Concat(other->GetCurve(i), 0);
}

BVString BVVectorLinearization::ToText(const char* format) const {
  if (GetChannelCount() > kMaxTextCurves) Raise(BVError::ArgErr, __LINE__);
  BVArray<BVString> texts;
  i32 length = 0;
  // A copy on purpose: resampling for the text must not alter the curves of this const object.
  for (BVCurveLinearization curve : curves_) {
    if (curve.GetValues().GetDim() < 0) curve.Resample(kTableSize);
    texts.Add(curve.ToText(format));
    length = std::max(length, texts.Last().GetLength());
  }
  // Readers cut the text into pieces of equal length.
  BVString result = BVString::Format("%d ", GetChannelCount());
  for (const BVString& text : texts) {
    result += text;
    for (i32 i = text.GetLength(); i < length; ++i) result += ' ';
  }
  return result;
}

void BVVectorLinearization::FromText(const BVString& text) {
  if (text.IsEmpty()) return SetChannelCount(0);
  const i32 count = text.GetAt(0) - '0';
  if (count < 1 || count > kMaxTextCurves) Raise(BVError::ArgErr, __LINE__);
  SetChannelCount(count);
  // The first two characters are the digit and a space. A text of 32 characters that starts with 3
  // has pieces of 30 / 3 = 10, which begin at 2, 12 and 22.
  const i32 length = std::max(text.GetLength() - 2, 0) / count;
  for (i32 i = 0; i < count; ++i) GetCurve(i).FromText(text.Mid(2 + i * length, length));
}

void BVVectorLinearization::SaveCurves(const BVFileSpec& file) const {
  const i32 channels = GetChannelCount();
  if (channels < 1 || channels > kMaxFileChannels) Raise(BVError::ArgErr, __LINE__);
  // The number of curves includes the common one in front, which is written here as a straight
  // line of two points, 0, 0 and 255, 255. LoadCurves takes that one off again.
  BVArray<u16> words = {kFileVersion, static_cast<u16>(channels + 1), 2, 0, 0, 255, 255};
  for (const BVCurveLinearization& curve : curves_) {
    constexpr i32 kSteps = 10;
    words.Add(kSteps + 1);
    for (i32 k = 0; k <= kSteps; ++k) {
      // Odd steps fall on halves, such as 0.1 * 255 = 25.5, where a tiny error in 1 - (1 - x)
      // would decide the rounding. Each point has its output before its input, and NextCurve reads
      // them in that order.
      const double x = double(k) / kSteps;
      // A hair more, so that the identity has the same numbers on both sides.
      words.Add(DoubleToUInt8(1 - curve.Apply(1 - x) + 1e-12, 0, 1));
      words.Add(DoubleToUInt8(x, 0, 1));
    }
  }
  BVArray<u8> bytes;
  for (const u16 word : words) {
    // High byte first on any machine: version 4 becomes 0, 4.
    bytes.Add(static_cast<u8>(word >> 8));
    bytes.Add(static_cast<u8>(word));
  }
  // The bytes are complete before the file is opened, so an error from a curve comes before
  // anything is written.
  const BVPtr<BVNewFile> target = BVNew<BVNewFile>(file);
  BVStream::WriteBytes(target.GetOrNull(), bytes.GetData(), static_cast<u32>(bytes.GetCount()));
  target->Complete();
}

namespace {

// Hands out the words of a file in order and raises a format error at the first one that is
// lacking or too large.
class CurvesReader {
 public:
  explicit CurvesReader(const BVFileSpec& file) {
    // Two words in front, then 17 curves of a count and up to 255 points of two words: 2 * (2 + 17
    // * 511) = 17378 bytes.
    constexpr u64 kMaxSize = 2 * (2 + 17 * (1 + 2 * 255));
    const BVPtr<BVFile> source = BVNew<BVFile>(file, BVFile::kRead);
    if (source->GetLength() > kMaxSize || source->GetLength() % 2 != 0) Fail(__LINE__);
    ReadAll(source.GetOrNull(), data_, kMaxSize);
  }
  i32 Next(i32 limit) {
    if (position_ + 2 > data_.GetSize()) Fail(__LINE__);
    const u8* bytes = data_.GetData() + position_;
    position_ += 2;
    const i32 word = ReadU16(bytes);
    if (word > limit) Fail(__LINE__);
    return word;
  }
  BVCurveLinearization NextCurve() {
    // The file counts light, this system ink: both directions turn round.
    const i32 count = Next(255);
    BVVector x(count), y(count);
    // Filled from the end, because 1 - x turns a rising order into a falling one. A first point of
    // 0, 0 becomes the last one, at 1, 1.
    for (i32 i = count - 1; i >= 0; --i) {
      y[i] = 1 - Next(255) / 255.0;
      x[i] = 1 - Next(255) / 255.0;
    }
    BVCurveLinearization curve;
    curve.SetFromPoints(x, y, BVCurveLinearization::kNaturalSpline, kTableSize);
    return curve;
  }
  [[noreturn]] static void Fail(i32 line) { Raise(BVError::FormatErr, line); }

 private:
  BVBuffer data_;
  u64 position_ = 0;
};

}  // namespace

void BVVectorLinearization::LoadCurves(const BVFileSpec& file) {
  CurvesReader reader(file);
  if (reader.Next(0xFFFF) != kFileVersion) reader.Fail(__LINE__);
  const i32 channels = reader.Next(kMaxFileChannels + 1) - 1;
  if (channels < 1) reader.Fail(__LINE__);
  const BVCurveLinearization master = reader.NextCurve();
  BVArray<BVCurveLinearization> curves;
  for (i32 i = 0; i < channels; ++i) {
    curves.Add(reader.NextCurve());
    // The common curve comes after the channel's own one, for all channels alike.
    curves.Last().Concat(master, 0);
  }
  // Assigned last, so a file that fails halfway leaves the present curves alone.
  curves_ = curves;
}

void BVColorLinearization::SetColorType(u32 type) {
  type_ = type;
  SetChannelCount(type ? BVColors::GetChannelCount(type) : 0);
}

BVVector BVColorLinearization::ApplyCurves(const BVVector& in) const {
  const u32 type = in.GetType();
  if (!BVColors::IsKnownType(type)) return BVVectorLinearization::ApplyCurves(in);
  // The colour's own type decides the scaling, not type_. With a gamma of 2, 50 percent becomes
  // 0.5, then 0.25, then 25 percent.
  return DenormalizeColor(BVVectorLinearization::ApplyCurves(NormalizeColor(in)), type);
}

BVVector BVColorLinearization::ApplyInverseCurves(const BVVector& in) const {
  const u32 type = in.GetType();
  if (!BVColors::IsKnownType(type)) return BVVectorLinearization::ApplyInverseCurves(in);
  return DenormalizeColor(BVVectorLinearization::ApplyInverseCurves(NormalizeColor(in)), type);
}

void BVColorLinearization::LoadCurves(const BVFileSpec& file) {
  BVVectorLinearization::LoadCurves(file);
  // The file only tells how many channels there are, so the type follows from their number. When
  // loading fails, this line is not reached and type_ stays.
  type_ = BVColors::GetDeviceColorType(GetChannelCount());
}
