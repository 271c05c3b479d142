/*
 * Converts colours between PDF components and the library's own scales, and reads the parts of
 * Separation, DeviceN and Indexed spaces that need such conversion. The constructors settle the
 * type and the full tone of each channel, and the Apply methods then work on a copy of their
 * input. For a space with a tint function the steps form a chain: ink amounts are brought to 0 to
 * 1, the function turns them into components of the alternate, and PDF2ColorTrafo turns these into
 * a library colour. Palettes take a separate path and come back as raw bytes.
 */
#include "pdf/document/ColorTrafos.h"

#include <algorithm>

#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

// Gray is left out because both Apply methods must also turn it round, so they test for it
// themselves.
bool IsScaled(u32 type) {
  return type == kColorRGB || (type != kColorGray && BVColors::IsInkType(type));
}

// Channels of RGB keep their scale among inks.
double GetFullTone(const BVString& name) {
  return BVInkColorSpace::IsRGBChannelName(name) ? 255 : 100;
}

// For other families the answer is 0, so that a colour without a type in a device space stays
// without one and passes Color2PDFTrafo unchanged.
u32 GetCalibratedType(const PDFObj& space) {
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  const bool isCalibrated = family == "CalRGB"_pdf || family == "CalGray"_pdf;
  return isCalibrated ? GetPDFColorSpaceType(space) : 0;
}

}  // namespace

PDF2ColorTrafo::PDF2ColorTrafo(const PDFObj& space) : PDF2ColorTrafo(GetPDFColorSpaceType(space)) {
  // The type alone gives one scale per kind of colour; names replace it channel by channel. For
  // the inks RGB_R and B, the amounts 0.6 and 1 become 153 and 100.
  if (!HasPDFNamedInks(space)) return;
  const BVArray<BVString> names = GetPDFInkNames(space);
  for (i32 i = 0; i < names.GetCount(); ++i) scale_[i] = GetFullTone(names.GetAt(i));
}

BVVector PDF2ColorTrafo::Apply(const BVVector& in) {
  if (IsScaled(type_)) return BVNorm2ColorTrafo::Apply(in);
  BVVector out = in;
  // Gray is inverted before it is scaled: 0.25 of light is 0.75 of ink and becomes 75.
  if (type_ == kColorGray) {
    out[0] = 1 - out[0];
    return BVNorm2ColorTrafo::Apply(out);
  }
  // A colour with another number of components keeps the type it came with.
  if (type_ && out.GetDim() == GetDstDim(0)) out.SetType(type_);
  return out;
}

Color2PDFTrafo::Color2PDFTrafo(u32 type, const PDFObj& space)
    : BVColor2NormTrafo(type ? type : GetCalibratedType(space)) {
  // If this returns, inkScale_ stays empty, and that is how Apply knows to use the scales of the
  // type.
  if (!BVColors::IsNColorType(type_) && !HasPDFNamedInks(space)) return;
  const BVArray<BVString> names = GetPDFInkNames(space);
  inkScale_.SetDim(names.GetCount());
  for (i32 i = 0; i < names.GetCount(); ++i) inkScale_[i] = GetFullTone(names.GetAt(i));
}

BVVector Color2PDFTrafo::Apply(const BVVector& in) {
  if (type_ != kColorGray && !IsScaled(type_)) return in;
  // Without named inks gray is scaled first and inverted afterwards, the reverse of
  // PDF2ColorTrafo: 75 gives 0.75, then 0.25.
  if (inkScale_.GetDim() == 0) {
    BVVector out = BVColor2NormTrafo::Apply(in);
    if (type_ == kColorGray) out[0] = 1 - out[0];
    return out;
  }
  // Named inks are amounts of ink already, so gray is not inverted here: 30 on a Separation space
  // becomes 0.3.
  BVVector out = in;
  out.SetType(normType_);
  // A colour with more channels than the space has names ends in an IndexError.
  for (i32 i = 0; i < out.GetDim(); ++i) out[i] /= inkScale_.Get(i);
  return out;
}

// The alternate may lead back to the space, and a function may answer something else than a colour.
BVPtr<BVTrafo> NewPDFTintFunction(const PDFObj& space) {
  const PDFObj &alternate = space.ArrayAt(2), &function = space.ArrayAt(3);
  if (function.IsNull() || HasPDFNamedInks(alternate)) return nullptr;
  BVPtr<BVTrafo> tints = NewPDFFunctionTrafo(function);
  const i32 inks = GetPDFInkNames(space).GetCount();
  // The order counts: the function must exist and take one input per ink before its number of
  // outputs for that many inputs is asked for.
  const bool fits = tints && tints->GetSrcDim() == inks &&
                    tints->GetDstDim(inks) == GetPDFColorSpaceComponentCount(alternate);
  return fits ? tints : nullptr;
}

BVPtr<BVTrafoList> NewPDFTintTrafo(const PDFObj& space) {
  const PDFObj& alternate = space.ArrayAt(2);
  BVPtr<BVTrafo> tints = NewPDFTintFunction(space);
  if (!tints) return nullptr;
  const BVInkColorSpace inks = GetPDFInkColorSpace(space);
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  // Channels such as RGB_R need a divisor of their own, which only the names in the space can
  // tell. Otherwise the number of inks is enough to choose the scale.
  if (inks.HasRGBChannels()) {
    list->Append(BVNew<Color2PDFTrafo>(BVColors::GetNCLRColorType(inks.GetChannelCount()), space));
  } else {
    list->Append(BVNew<BVColor2NormTrafo>(BVColors::GetNColorType(inks.GetChannelCount())));
  }
  list->Append(static_cast<BVPtr<BVTrafo>&&>(tints));
  if (GetPDFColorSpaceType(alternate) == kColorLab) {
    list->Append(BVNew<BVSetColorTypeTrafo>(0, kColorLab));
  }
  list->Append(BVNew<PDF2ColorTrafo>(alternate));
  return list;
}

BVArray<u8> GetPDFIndexedLookup(const PDFObj& space, const PDFDamageHandler& onDamage) {
  const i64 components = GetPDFColorSpaceComponentCount(space.ArrayAt(1));
  // The space states its highest index, so DeviceRGB with 1 needs 3 * 2 = 6 bytes. Widening before
  // the addition keeps an index of 2147483647 from overflowing.
  const i64 needed = components * (i64{space.ArrayAt(2).GetInt()} + 1);
  constexpr i64 kMostColors = 256;
  const PDFObj& lookup = space.ArrayAt(3);
  // Either raises or brings the table to its full size. Filling up needs a handler and stops at
  // 256 colours, so that a huge claimed index cannot demand memory for entries that are not there.
  const auto complete = [&](BVArray<u8>& colors) {
    if (!onDamage || needed > components * kMostColors) {
      ThrowPDFError(pdfErrBadData, "Indexed color space: lookup table too short", "PDFTools",
                    __LINE__);
    }
    onDamage("the palette is too short", space);
    colors.SetSize(static_cast<i32>(needed));
  };
  BVArray<u8> colors;
  if (lookup.GetType() == PDFObj::kString) {
    colors = lookup.GetStringBytes();
    // A string that is too long is returned whole, whereas a stream is read only as far as needed.
    if (colors.GetCount() < needed) complete(colors);
    return colors;
  }
  if (lookup.GetType() != PDFObj::kStream) return colors;
  if (needed > kPDFMaxDecodedBytes.Get()) BVRaise(BVError::OutOfRange, "PDFTools", __LINE__);
  // The space may claim any number of colours: memory is taken as they arrive.
  constexpr i64 kPiece = 1 << 16;
  const BVPtr<BVStream> data = OpenPDFContentStream(lookup, onDamage);
  while (colors.GetCount() < needed) {
    const i32 start = colors.GetCount();
    const i64 size = std::min(needed - start, kPiece);
    colors.SetSizeUninitialized(CheckedIntCast(start + size));
    const i64 count =
        static_cast<i64>(data->Read(colors.GetBuffer() + start, static_cast<u64>(size)));
    // A short read counts as the end of the data. The array is cut to the bytes that came, so that
    // nothing uninitialized remains, and complete() then raises or reaches the needed size, which
    // ends the loop.
    if (count == size) continue;
    colors.SetSize(static_cast<i32>(start + count));
    complete(colors);
  }
  return colors;
}
