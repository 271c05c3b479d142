/*
 * Converts the colours of PDF gradients and of the patterns that paint with them. A shading is
 * copied, its colour space is converted, and its function, mesh colours and background then go
 * through the resulting trafo, if there is one. A shaded pattern passes its shading back through
 * the processor with its own rendering settings, while coloured tiles are processed like a form.
 * Converted functions are kept in knownFunctions_, so that shadings with equal input share one
 * result.
 */
#include "convert/pdf/Shadings.h"

#include "color/space/ColorTypeTrafo.h"
#include "convert/pdf/ColorValues.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/ConvertShading.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

// The numbers are the ShadingType values of PDF. Their order matters: range checks below treat
// everything up to kRadial as driven by a function and everything from kFreeMesh as a mesh.
enum ShadingType : i32 {
  kFunctionBased = 1,
  kAxial = 2,
  kRadial = 3,
  kFreeMesh = 4,
  kLatticeMesh = 5,
  kCoonsMesh = 6,
  kTensorMesh = 7,
};
enum PatternType : i32 { kTiling = 1, kShaded = 2 };
constexpr i32 kColoredTiles = 1;

// Turns RGB light of 0 to 255 into gray ink of 0 to 100, so 255 gives 0, 51 gives 80 and 0 gives
// 100. Only red is read, which relies on the three parts being equal.
class GrayOfLight : public BVColorTypeTrafo {
 public:
  u32 GetSrcType() const override { return kColorRGB; }
  u32 GetDstType(u32) const override { return kColorGray; }
  BVVector Apply(const BVVector& in) override {
    return BVVector(1, kColorGray, 100 - in[0] / 255 * 100);
  }
};

// Whether a gradient along a line or between circles has equal parts of red, green and blue.
bool IsGrayLight(const PDFObj& shading, const PDFObj& space) {
  constexpr i32 kSteps = 32;
  const i32 type = shading.DictGetInt("ShadingType"_pdf, 0);
  // Meshes and function-based shadings are ruled out here, since the test below walks a single
  // parameter.
  if ((type != kAxial && type != kRadial) || GetPDFColorSpaceType(space) != kColorRGB) return false;
  bool isGray = true;
  // A function or domain that can't be read counts as not gray, so the shading then keeps its RGB
  // colours.
  const bool isRead = TryPDFEntry([&] {
    const PDFShadingFunctions functions(shading.DictGet("Function"_pdf), 3);
    const PDFObj& domain = shading.DictGet("Domain"_pdf);
    const BVVector ends = domain.IsNull() ? BVVector::Of(0, 1.) : PDFArrayToVector(domain, 2);
    // Takes 33 samples including both ends and stops at the first coloured one. With the default
    // domain of 0 to 1, step 8 tests 0.25.
    for (i32 i = 0; i <= kSteps && isGray; ++i) {
      const BVVector color =
          functions.Apply(BVVector::Of(ends[0] + (ends[1] - ends[0]) * i / kSteps));
      isGray = color[0] == color[1] && color[1] == color[2];
    }
  });
  return isRead && isGray;
}

}  // namespace

BVString PDFShadings::GetMeaning(const PDFColorUse& use, const PDFObj& shading) const {
  return processor_.GetColorSpaces().DescribeUse(shading, processor_.settings.DuplicatePatterns,
                                                 use);
}

// An indirect object is duplicated in the document and a direct one cloned, so the conversion can
// write to the result and leave the original's entries for uses with another meaning.
PDFObj PDFShadings::Copy(const PDFObj& original) const {
  return original.IsRef() ? processor_.GetDoc()->Duplicate(original) : original.Clone();
}

PDFObj PDFShadings::Convert(const PDFObj& original, const PDFColorUse& use) {
  return processor_.ConvertOnce(original, GetMeaning(use, original),
                                [&] { return ConvertCopy(Copy(original), use); });
}

PDFObj PDFShadings::ConvertCopy(const PDFObj& shading, const PDFColorUse& use) {
  const PDFObj oldSpace =
      PDFColorSpaces::GetMeantSpace(shading.DictGet("ColorSpace"_pdf), use.colorSpaces);
  PDFConvertedSpace converted = processor_.GetColorSpaces().Convert(oldSpace, use);
  // Applies only where the regular conversion brought no trafo, so it never replaces a real colour
  // conversion.
  if (processor_.settings.PureBlackAsGray && !converted.trafo && IsGrayLight(shading, oldSpace)) {
    converted = {"DeviceGray"_pdf, BVNew<GrayOfLight>()};
  }
  const i32 type = shading.DictGetInt("ShadingType"_pdf, 0);
  if (processor_.GetReport() && processor_.settings.ReportDetails > 0) {
    processor_.GetReport()->AddToList("Shadings", BVString::Format("ShadingType %d", type));
  }
  const bool isKnown = type >= kFunctionBased && type <= kTensorMesh;
  // Without a new space there is nothing to write. With a trafo but an unknown type the colours
  // can't be converted, and changing the space alone would give the old numbers a new meaning.
  if (converted.space.IsNull() || (converted.trafo && !isKnown)) return shading;
  if (converted.trafo) ConvertColors(shading, oldSpace, converted);
  shading.DictSet("ColorSpace"_pdf, converted.space);
  shading.SetChanged(true);
  return shading;
}

// Thousands of gradients may share a function that takes a second.
void PDFShadings::ConvertFunction(const PDFObj& shading, const PDFObj& oldSpace,
                                  const PDFConvertedSpace& converted) {
  PDFDoc& doc = *processor_.GetDoc();
  BVTrafo* const trafo = converted.trafo.Get();
  const i32 type = shading.DictGetInt("ShadingType"_pdf, 0);
  const bool isMesh = type >= kFreeMesh;
  const BVPtr<BVBuffer> meaning = BVNew<BVBuffer>();
  // The key is made of all that tells one function conversion from another: the trafo's address,
  // the kind of shading, the function, both spaces and the range of its input.
  meaning->PutString(BVString::Format("%p %d %d", static_cast<const void*>(trafo),
                                      type == kFunctionBased, isMesh));
  for (const PDFObj& part : {shading.DictGet("Function"_pdf), oldSpace, converted.space,
                             shading.DictGet(isMesh ? "Decode"_pdf : "Domain"_pdf)}) {
    meaning->PutText(" ");
    doc.WriteObject(meaning.Get(), part, true, 0, 0);  // of an object, its number
  }
  KnownFunction& known = knownFunctions_[std::string(
      reinterpret_cast<const char*>(meaning->GetData()), meaning->GetSize())];
  // A new key creates an empty entry, so a null result means that this function is still to be
  // converted.
  if (known.result.IsNull()) {
    if (type == kFunctionBased) {
      ConvertPDFFunctionShading(doc, shading, oldSpace, converted.space, trafo, effort_);
    } else {
      const bool isCompatible = processor_.settings.ShadingCompatibility;
      ConvertPDFShadingFunction(doc, shading, oldSpace, converted.space, trafo,
                                isCompatible ? kPDFResample8Bits | kPDFResampleCoarse : 0);
    }
    // The converters leave their new function in the shading, from where it is fetched. The trafo
    // is stored too because its address is part of the key: if it were freed, another trafo at
    // that address could match this entry.
    known = {converted.trafo, functions_.Share(shading.DictGet("Function"_pdf))};
  }
  shading.DictSet("Function"_pdf, known.result);
}

void PDFShadings::ConvertColors(const PDFObj& shading, const PDFObj& oldSpace,
                                const PDFConvertedSpace& converted) {
  PDFDoc& doc = *processor_.GetDoc();
  BVTrafo* const trafo = converted.trafo.Get();
  const i32 type = shading.DictGetInt("ShadingType"_pdf, 0);
  const bool isMesh = type >= kFreeMesh && type <= kTensorMesh;
  // A mesh with a function stores parameter values instead of colours at its points, so only the
  // function is converted and the mesh data stays.
  if (type <= kRadial || (isMesh && shading.DictHas("Function"_pdf))) {
    ConvertFunction(shading, oldSpace, converted);
  } else if (type == kFreeMesh || type == kLatticeMesh) {
    ConvertPDFVertexMeshShading(doc, shading, oldSpace, converted.space, trafo);
  } else if (isMesh) {
    ConvertPDFPatchMeshShading(doc, shading, oldSpace, converted.space, trafo);
  }
  if (shading.DictGet("Background"_pdf).GetType() != PDFObj::kArray) return;
  // The array is cloned before it is overwritten, as the copied shading may still share it with
  // the original.
  const PDFObj background = shading.DictGet("Background"_pdf).Resolve().Clone();
  shading.DictSet("Background"_pdf, background);
  BVArray<PDFObj> values;
  // The old values are collected first because the result goes into the same array, possibly with
  // another number of parts, such as four for CMYK instead of three for RGB.
  for (i32 i = 0; i < background.ArraySize(); ++i) values.Add(background.ArrayAt(i));
  SetPDFColorArray(background, trafo->Apply(PDFColorToVector(values, oldSpace)), converted.space);
}

PDFObj PDFShadings::ConvertPattern(const PDFObj& original, const PDFColorUse& use) {
  const PDFObj::Type kind = original.GetType();
  if (kind != PDFObj::kDict && kind != PDFObj::kStream) return original;
  const BVString meaning = GetMeaning(use, original.DictGet("Shading"_pdf));
  if (original.DictGet("PatternType"_pdf).IsIntValue(kShaded)) {
    return processor_.ConvertOnce(original, meaning,
                                  [&] { return ConvertShadedPattern(Copy(original), use); });
  }
  // Coloured tiles set colours in their own content stream, so they can be processed like a form.
  const bool isForm = original.DictGet("PatternType"_pdf).IsIntValue(kTiling) &&
                      original.DictGet("PaintType"_pdf).IsIntValue(kColoredTiles);
  if (!isForm) return original;  // the colour of other tiles comes from whoever paints them
  // The tile's content starts with the intent and black point of the use, the latter handed over
  // through a small ExtGState dictionary.
  PDFGraphicState state;
  state.SetRenderingIntent(use.intent);
  const PDFObj entries = processor_.GetDoc()->NewDict(false);
  entries.DictSet("UseBlackPtComp"_pdf, use.blackPoint);
  state.ApplyExtGState(entries);
  return processor_.ProcessForm(original, state, nullptr,
                                [&meaning](const PDFObj&) { return meaning; });
}

PDFObj PDFShadings::ConvertShadedPattern(const PDFObj& pattern, const PDFColorUse& use) {
  // The pattern's own ExtGState takes precedence for its shading; entries it lacks fall back to
  // the values of the use.
  PDFColorUse own = use;
  const PDFObj state = pattern.DictGet("ExtGState"_pdf);
  if (state.GetType() == PDFObj::kDict) {
    own.intent = state.DictGetName("RI"_pdf, use.intent);
    own.blackPoint = state.DictGetName("UseBlackPtComp"_pdf, use.blackPoint);
  }
  const PDFObj shading = pattern.DictGet("Shading"_pdf);
  if (!shading.IsNull()) pattern.DictSet("Shading"_pdf, processor_.ConvertShading(shading, own));
  return pattern;
}
