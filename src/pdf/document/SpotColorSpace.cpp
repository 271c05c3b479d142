#include "pdf/document/SpotColorSpace.h"

#include <algorithm>
#include <cmath>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/SubtractiveInkTrafo.h"
#include "device/model/InkModels.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/Limits.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr const char* kSource = "PDFSpotColor";
constexpr i32 kMaxTableInks = 30;
constexpr const char* kLabSpace =
    "[/Lab <</WhitePoint [ 0.9642 1 0.825] /Range [ -128 127 -128 127]>>]";

// Grid points for each ink, kTintProgram, or 0 for no function at all.
i32 ResolveSampling(i32 sampling, i32 inks) {
  if (sampling == kTintAutomatic) return inks <= 9 ? 3 : inks <= 16 ? 2 : kTintProgram;
  if (sampling == kTintCoarse) return inks <= 16 ? 2 : kTintProgram;
  if (sampling >= 2 && inks > kMaxTableInks) BVRaise(BVError::OutOfRange, kSource, __LINE__);
  return sampling >= 2 || sampling == kTintProgram ? sampling : 0;
}

PDFObj MakePairs(PDFDoc& doc, i32 count) {
  const PDFObj pairs = doc.NewArray(false, 2 * count);
  for (i32 i = 0; i < count; ++i) {
    pairs.ArrayAppend(0);
    pairs.ArrayAppend(1);
  }
  return pairs;
}

// What the inks look like, as one of the two kinds of function.
class TintWriter {
 public:
  TintWriter(BVTrafo* trafo, u32 targetType, PDFDoc& doc, const BVArray<BVString>& inks)
      : trafo_(trafo), targetType_(targetType), doc_(doc), inks_(inks) {
    const i32 count = inks.GetCount();
    srcType_ = trafo->GetSrcType();
    if (BVColors::GetChannelCount(srcType_) != count) srcType_ = BVColors::GetNColorType(count);
    solid_ = BVColors::GetMaximumColor(srcType_);
    for (i32 i = 0; i < count; ++i) {
      if (BVInkColorSpace::IsRGBChannelName(inks.GetAt(i))) solid_[i] = 255;
    }
  }

  PDFObj WriteTable(i32 grid) {
    const i32 inks = inks_.GetCount(), channels = BVColors::GetChannelCount(targetType_);
    const double samples = std::pow(grid, inks);
    if (samples * channels > static_cast<double>(kPDFMaxDecodedBytes.Get())) {
      BVRaise(BVError::OutOfRange, kSource, __LINE__);
    }
    BVArray<u8> table;
    table.SetSizeUninitialized(CheckedIntCast(static_cast<i64>(samples) * channels));
    constexpr i32 kBlock = 1 << 14;
    for (i32 start = 0; start < samples; start += kBlock) {
      const i32 count = std::min(kBlock, static_cast<i32>(samples) - start);
      ConvertSamples(start, count, grid, table.GetBuffer() + i64{start} * channels);
    }
    const PDFObj function =
        NewPDFStreamObject(&doc_, table.GetData(), static_cast<u64>(table.GetCount()), true);
    const PDFObj size = doc_.NewArray(false, inks);
    for (i32 i = 0; i < inks; ++i) size.ArrayAppend(grid);
    function.DictSet("FunctionType"_pdf, 0);
    function.DictSet("Domain"_pdf, MakePairs(doc_, inks));
    function.DictSet("Range"_pdf, targetType_ == kColorLab
                                      ? doc_.ParseString("[0 100 -128 127 -128 127]")
                                      : MakePairs(doc_, channels));
    function.DictSet("Size"_pdf, size);
    function.DictSet("BitsPerSample"_pdf, 8);
    return function;
  }

  // A calculator function. The stack holds the tints, and above them the light that is left in each
  // channel; the last ink is the next one to take its part.
  PDFObj WriteProgram() {
    const bool isCMYK = targetType_ == kColorCMYK;
    const i32 channels = isCMYK ? 4 : 3;
    BVString text = isCMYK ? "{\n1 1 1 1\n" : "{\n1 1 1\n";
    for (i32 ink = inks_.GetCount() - 1; ink >= 0; --ink) {
      text += BVString::Format("%% channel %d: ", ink) + MakeComment(inks_.GetAt(ink)) + "\n";
      const BVVector color = GetSolidColor(ink, isCMYK ? kColorCMYK : kColorRGB);
      for (i32 i = 0; i < channels; ++i) {
        text += isCMYK ? BVString::Format("4 -1 roll\n%.3f\n5 index mul\n", color[i] / 100)
                       : BVString::Format("3 -1 roll\n1 %.3f sub\n4 index mul\n", color[i] / 255);
        text += "1 exch sub\nmul\n";
      }
      text += BVString::Format("%d -1 roll pop\n", channels + 1);
    }
    for (i32 i = 0; i < channels && isCMYK; ++i) text += "4 -1 roll 1 exch sub\n";
    text += "}\n";
    const PDFObj function =
        NewPDFStreamObject(&doc_, text.CStr(), static_cast<u64>(text.GetLength()), false);
    function.DictSet("FunctionType"_pdf, 4);
    function.DictSet("Domain"_pdf, MakePairs(doc_, inks_.GetCount()));
    function.DictSet("Range"_pdf, MakePairs(doc_, channels));
    return function;
  }

 private:
  // The first ink changes fastest.
  void ConvertSamples(i32 start, i32 count, i32 grid, u8* samples) {
    BVMatrix tints(inks_.GetCount(), count, srcType_);
    double* tint = tints.GetBuffer();
    i64 step = 1;  // from one value of the ink to the next
    for (i32 ink = 0; ink < inks_.GetCount(); ++ink, step *= grid) {
      const double scale = solid_[ink] / (grid - 1);
      for (i32 i = 0; i < count; ++i)
        *tint++ = static_cast<double>((start + i) / step % grid) * scale;
    }
    const BVMatrix colors = ConvertColors(targetType_, trafo_->ApplyMatrix(tints));
    BVVector lowest = BVColors::GetMinimumColor(targetType_, BVColors::kICC8);
    BVVector highest = BVColors::GetMaximumColor(targetType_, BVColors::kICC8);
    if (targetType_ == kColorGray) std::swap(lowest, highest);  // there, 1 is white
    for (i32 i = 0; i < count; ++i, samples += lowest.GetDim()) {
      colors.GetColumn(i).ToUInt8(samples, lowest, highest);
    }
  }

  BVVector GetSolidColor(i32 ink, u32 type) {
    BVVector tints(inks_.GetCount(), srcType_);
    tints[ink] = solid_[ink];
    return ConvertColor(type, trafo_->Apply(tints));
  }

  // A line break in a name would end the comment, and what follows would be run.
  static BVString MakeComment(const BVString& name) {
    return name.ReplaceChar('\n', ' ').ReplaceChar('\r', ' ').ReplaceChar('\f', ' ');
  }

  BVTrafo* const trafo_;
  const u32 targetType_;
  PDFDoc& doc_;
  const BVArray<BVString> inks_;
  u32 srcType_;
  BVVector solid_;  // the full tint of each ink
};

// The colour that an ink without one has by its name.
BVVector GetDefaultColor(const BVString& ink) {
  BVVector color(4, kColorCMYK, 0, 0, 0, 50);
  const BVArray<BVString> process = BVInkColorSpace::MakeCMYK().GetChannelNames();
  const i32 channel = process.Find(ink);
  if (channel < 0) return color;
  color[3] = 0;
  color[channel] = 100;
  return color;
}

}  // namespace

PDFObj MakePDFInkNames(const BVInkColorSpace& inks, PDFDoc& doc) {
  const i32 count = inks.GetChannelCount();
  if (count == 1) return doc.NewName(false, doc.InternName(inks.GetChannelName(0)));
  const PDFObj names = doc.NewArray(false, count);
  for (const BVString& name : inks.GetChannelNames()) names.ArrayAppend(doc.InternName(name));
  return names;
}

PDFObj CreatePDFSpotColorSpace(const BVInkColorSpace& inks, const BVArray<BVVector>& values,
                               PDFDoc* doc, u32 targetType, i32 sampling) {
  if (!doc) BVRaise(BVError::ArgErr, kSource, __LINE__);
  const BVPtr<BVSimpleInkTrafo> filters = BVNew<BVSimpleInkTrafo>();
  const BVPtr<BVSubtractiveInkTrafo> layers = BVNew<BVSubtractiveInkTrafo>();
  const bool isCMYK = targetType == kColorCMYK;
  for (i32 i = 0; i < inks.GetChannelCount(); ++i) {
    BVVector value = values.GetAt(i);
    if (!value.GetType()) value = GetDefaultColor(inks.GetChannelName(i));
    if (isCMYK) {
      filters->AddInk(ConvertColor(kColorCMYK, value));
    } else {
      layers->AddInk(ConvertColor(kColorLab, value));
    }
  }
  if (MakePDFDeviceColorSpace(targetType).IsNull()) targetType = kColorLab;
  BVTrafoList model;
  model.Append(isCMYK ? BVPtr<BVTrafo>(filters) : BVPtr<BVTrafo>(layers));
  model.Append(BVNew<BVDefaultColorTrafo>(0, targetType));
  return WritePDFTintTransform(&model, targetType, PDFObj(), *doc, MakePDFInkNames(inks, *doc),
                               sampling);
}

PDFObj CreatePDFSeparationColorSpace(const BVString& ink, const BVVector& value, PDFDoc* doc) {
  return CreatePDFSpotColorSpace(BVInkColorSpace(ink), {value}, doc, value.GetType(), 2);
}

PDFObj WritePDFTintTransform(BVTrafo* trafo, u32 targetType, const PDFObj& alternate, PDFDoc& doc,
                             const PDFObj& names, i32 sampling) {
  const bool isList = names.GetType() == PDFObj::kArray;
  const bool isAll = isList && names.ArraySize() == 1 && names.ArrayAt(0).IsName("All"_pdf);
  const PDFObj space = doc.NewArray(true, 4);
  space.ArrayAppend(isList && !isAll ? "DeviceN"_pdf : "Separation"_pdf);
  space.ArrayAppend(isAll ? names.ArrayAt(0) : names);
  const BVArray<BVString> inks = GetPDFInkNames(space);
  const i32 grid = ResolveSampling(sampling, inks.GetCount());
  if (!trafo || grid == 0) {
    space.ArraySet(3, PDFObj());
    return space;
  }
  TintWriter writer(trafo, targetType, doc, inks);
  if (grid == kTintProgram) {
    space.ArrayAppend(targetType == kColorCMYK ? "DeviceCMYK"_pdf : "DeviceRGB"_pdf);
    space.ArrayAppend(writer.WriteProgram());
    return space;
  }
  PDFObj target = alternate.IsNull() ? MakePDFDeviceColorSpace(targetType) : alternate;
  if (target.IsNull()) target = doc.ParseString(kLabSpace);
  space.ArrayAppend(target);
  space.ArrayAppend(writer.WriteTable(grid));
  return space;
}
