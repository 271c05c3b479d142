/*
 * Checks a transform built from ink names against a table that says where each channel of its
 * result must come from. Mirror serves as the inner transform: it reverses the channels and
 * complements them, so a value that skipped it or came from a wrong channel shows. Make builds the
 * transform for a case and GetExpected works out the right number. The same cases run as single
 * colours through Apply and as rows of pixels through both fast conversions; a last test leaves
 * the inner transform out.
 */
#include "pdf/document/Expand2DstTrafo.h"

#include "base/core/Error_test.h"
#include "color/space/ColorTypes.h"

namespace {

// Turns the order of the channels round, and takes each from its full value.
class Mirror : public BVTrafo {
 public:
  Mirror(i32 channels, u32 type) : channels_(channels), type_(type) {}

  i32 GetSrcDim() const override { return channels_; }
  u32 GetDstType(u32) const override { return type_; }
  BVVector Apply(const BVVector& in) override {
    BVVector out(channels_, type_);
    // Ink values run from 0 to 100 here, so 20 becomes 80; full light comes in as 255 and leaves
    // as -155.
    for (i32 i = 0; i < channels_; ++i) out[i] = 100 - in.Get(channels_ - 1 - i);
    return out;
  }
  bool HasFast8() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress*) override {
    Convert(count, src, dst, srcSteps, dstSteps);
  }
  bool HasFast16() const override { return true; }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress*) override {
    Convert(count, src, dst, srcSteps, dstSteps);
  }

 private:
  template <class Sample>
  void Convert(i32 count, const Sample* const* src, Sample* const* dst, const i32* srcSteps,
               const i32* dstSteps) {
    for (i32 p = 0; p < count; ++p) {
      // A pixel is read completely before any of it is written, as source and target may be the
      // same memory. There is room for 8 channels.
      Sample pixel[8];
      for (i32 i = 0; i < channels_; ++i) {
        const i32 from = channels_ - 1 - i;
        // The operator widens to int, and the cast cuts the result back to the sample: 10 becomes
        // 245 in 8 bits.
        pixel[i] = static_cast<Sample>(~src[from][p * srcSteps[from]]);
      }
      for (i32 i = 0; i < channels_; ++i) dst[i][p * dstSteps[i]] = pixel[i];
    }
  }

  i32 channels_;
  u32 type_;
};

BVInkColorSpace Inks(const char* names) {
  return BVInkColorSpace(BVString(names).Split());
}

struct Case {
  const char *input, *passing, *kept, *innerInput, *innerOutput;
  u32 dstType;
  // What each channel of the result is: an input channel as it is (0 and up), or the complement of
  // one (-1 and down: channel 0), or kNoInk or kFullLight through the inner transform.
  BVArray<i32> channels;
};
// Both lie far below the complements, which end at -5 for the last of five channels.
constexpr i32 kNoInk = -100, kFullLight = -101;

// In the first case the first result is the complement of Black, channel 3, written as -1 - 3 =
// -4, and Gold passes as 4. The third drops the last result. In the fourth the colour has neither
// ink, and Mirror swaps what stands in for them. In the fifth "x" finds X whatever its case, and
// the two inks named Gold take channels 0 and 2 in turn. The last has one Gold for two, but the
// result that depends on the missing one is not kept.
const Case kCases[] = {
    {"Cyan Magenta Yellow Black Gold",
     "Gold",
     "Cyan Magenta Yellow Black",
     "Cyan Magenta Yellow Black",
     "Cyan Magenta Yellow Black",
     FourCC("5CLR"),
     {-4, -3, -2, -1, 4}},
    {"Cyan Magenta Yellow Black",
     "",
     "Cyan Magenta Yellow Black",
     "Cyan Magenta Yellow Black",
     "Cyan Magenta Yellow Black",
     kColorCMYK,
     {-4, -3, -2, -1}},
    {"Cyan Magenta Yellow Black",
     "",
     "Cyan Magenta Yellow",
     "Cyan Magenta Yellow Black",
     "Cyan Magenta Yellow Black",
     kColor3CLR,
     {-4, -3, -2}},
    {"Cyan Gold", "", "A B", "black RGB_G", "A B", kColor2CLR, {kFullLight, kNoInk}},
    {"Gold X Gold", "x", "A B", "Gold Gold", "A B", kColor3CLR, {-3, -1, 1}},
    {"Gold X", "", "B", "Gold Gold", "A B", kColor1CLR, {-1}},
};

BVPtr<Expand2DstTrafo> Make(const Case& c) {
  const BVInkColorSpace inner = Inks(c.innerInput);
  // Mirror returns as many channels as it takes, so a case must name equally many inner inputs and
  // outputs.
  return BVNew<Expand2DstTrafo>(Inks(c.input), Inks(c.passing), Inks(c.kept), inner,
                                Inks(c.innerOutput),
                                BVNew<Mirror>(inner.GetChannelCount(), kColorNone));
}

template <class Number>
Number GetExpected(i32 source, const Number* in, Number full, Number fullLight) {
  // A missing ink enters Mirror as 0 and leaves as the full value.
  if (source == kNoInk) return full;
  // For colours that is 100 - 255 = -155; for samples both limits are the same, which gives 0.
  if (source == kFullLight) return full - fullLight;
  return source >= 0 ? in[source] : static_cast<Number>(full - in[-1 - source]);
}

TEST(Expand2DstTrafo, Colors) {
  // All values and their complements differ, so a swapped channel cannot go unnoticed. Cases with
  // fewer inks use the first ones.
  const double kIn[] = {1, 20, 33, 40, 57};
  for (const Case& c : kCases) {
    const BVPtr<Expand2DstTrafo> trafo = Make(c);
    EXPECT_EQ(trafo->GetDstType(0), c.dstType) << c.input;
    const BVVector out = trafo->Apply(BVVector(trafo->GetSrcDim(), 0, kIn));
    ASSERT_EQ(out.GetDim(), c.channels.GetCount()) << c.input;
    for (i32 i = 0; i < out.GetDim(); ++i) {
      EXPECT_EQ(out[i], GetExpected(c.channels[i], kIn, 100.0, 255.0)) << c.input << i;
    }
  }
}

// Images have their channels in one place or each in its own, and single pixels change in place.
template <class Sample, class Convert>
void ConvertImage(const Case& c, const Convert& convert) {
  constexpr i32 kPixels = 7;
  constexpr Sample kFull = static_cast<Sample>(~0);
  const BVPtr<Expand2DstTrafo> trafo = Make(c);
  const i32 inputs = trafo->GetSrcDim(), outputs = trafo->GetDstDim(0);
  // The first run goes from interleaved to separate channels, the second writes one pixel over
  // itself.
  for (const i32 pixels : {kPixels, 1}) {
    Sample in[5 * kPixels], separate[5 * kPixels];
    // The 35 samples stay different from each other even when cut to 8 bits, as the factor is odd.
    for (i32 i = 0; i < 5 * kPixels; ++i) in[i] = static_cast<Sample>(i * 1237 + 11);
    Sample* const out = pixels == 1 ? in : separate;
    // The run in place overwrites its input, so the expected values need a copy.
    const BVArray<Sample> original(in, 5 * kPixels);
    const Sample* src[5];
    Sample* dst[5];
    i32 srcSteps[5], dstSteps[5];
    for (i32 i = 0; i < 5; ++i) {
      src[i] = in + i, srcSteps[i] = inputs;
      dst[i] = pixels == 1 ? out + i : out + i * kPixels, dstSteps[i] = 1;
    }
    convert(*trafo, pixels, src, dst, srcSteps, dstSteps);
    for (i32 p = 0; p < pixels; ++p) {
      for (i32 i = 0; i < outputs; ++i) {
        EXPECT_EQ(dst[i][p],
                  GetExpected<Sample>(c.channels[i], original.GetData() + p * inputs, kFull, kFull))
            << c.input << " " << i;
      }
    }
  }
}

TEST(Expand2DstTrafo, Pixels) {
  for (const Case& c : kCases) {
    ConvertImage<u8>(
        c, [](BVTrafo& trafo, auto... arguments) { trafo.ConvertFast8(arguments..., nullptr); });
    ConvertImage<u16>(
        c, [](BVTrafo& trafo, auto... arguments) { trafo.ConvertFast16(arguments..., nullptr); });
  }
}

TEST(Expand2DstTrafo, WithoutInnerTransform) {
  // Only A is named as passing, yet B must come out as well.
  Expand2DstTrafo trafo(Inks("A B"), Inks("A"), {}, {}, {}, nullptr);
  EXPECT_EQ(trafo.Apply(BVVector::Of(3, 4)), BVVector::Of(3, 4));
  EXPECT_FALSE(trafo.HasFast8() || trafo.HasFast16());
  // Every pointer is null, so the error has to come before any sample is read.
  EXPECT_ERROR(BVError::PtrInvalid,
               trafo.ConvertFast8(1, nullptr, nullptr, nullptr, nullptr, nullptr));
}

}  // namespace
