#include "convert/pdf/Shadings.h"

#include "convert/pdf/ColorValues.h"
#include "pdf/document/Resources.h"
#include "pdf/shading/ConvertShading.h"

namespace {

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

PDFObj GetSourceSpace(const PDFObj& shading, const PDFColorUse& use) {
  const PDFObj space = shading.DictGet("ColorSpace"_pdf);
  const PDFObj standsForIt =
      space.GetType() == PDFObj::kName && use.colorSpaces.GetType() == PDFObj::kDict
          ? PDFPageFilter::GetDefaultColorSpace(space, use.colorSpaces)
          : PDFObj();
  return standsForIt.IsNull() ? space : standsForIt;
}

}  // namespace

BVString PDFShadings::GetMeaning(const PDFColorUse& use, const PDFObj& shading) const {
  BVString meaning = processor_.IsOptionSet("DuplicatePatterns") ? use.intent.CStr() : "";
  const PDFObj::Type kind = shading.GetType();
  if (kind != PDFObj::kDict && kind != PDFObj::kStream) return meaning;
  const PDFObj space = GetSourceSpace(shading, use);
  if (!PDFObj::IsSame(space, shading.DictGet("ColorSpace"_pdf))) {
    meaning += " in " + (space.IsRef() ? BVString().FromInt64(space.GetObjNum())
                                       : processor_.GetDoc()->ObjectToString(space));
  }
  return meaning;
}

PDFObj PDFShadings::Copy(const PDFObj& original) const {
  return original.IsRef() ? processor_.GetDoc()->Duplicate(original) : original.Clone();
}

PDFObj PDFShadings::Convert(const PDFObj& original, const PDFColorUse& use) {
  PDFObjectResults& results = processor_.GetResults();
  const BVString meaning = GetMeaning(use, original);
  const PDFObj known = results.Find(original, meaning);
  if (!known.IsNull()) return known;
  PDFObj result = original;
  processor_.PassOverDamage(original, [&] { result = ConvertCopy(Copy(original), use); });
  results.Set(original, meaning, result);
  return result;
}

PDFObj PDFShadings::ConvertCopy(const PDFObj& shading, const PDFColorUse& use) {
  const PDFObj oldSpace = GetSourceSpace(shading, use);
  const PDFConvertedSpace converted = processor_.GetColorSpaces().Convert(oldSpace, use);
  const i32 type = shading.DictGetInt("ShadingType"_pdf, 0);
  if (processor_.GetReport() && processor_.GetOptions().GetInt("ReportDetails") > 0) {
    processor_.GetReport()->AddToList("Shadings", BVString::Format("ShadingType %d", type));
  }
  const bool isKnown = type >= kFunctionBased && type <= kTensorMesh;
  if (converted.space.IsNull() || (converted.trafo && !isKnown)) return shading;
  if (converted.trafo) ConvertColors(shading, oldSpace, converted);
  shading.DictSet("ColorSpace"_pdf, converted.space);
  shading.SetChanged(true);
  return shading;
}

void PDFShadings::ConvertColors(const PDFObj& shading, const PDFObj& oldSpace,
                                const PDFConvertedSpace& converted) {
  PDFDoc& doc = *processor_.GetDoc();
  BVTrafo* const trafo = converted.trafo.Get();
  const i32 type = shading.DictGetInt("ShadingType"_pdf, 0);
  const bool isMesh = type >= kFreeMesh && type <= kTensorMesh;
  if (type == kFunctionBased) {
    ConvertPDFFunctionShading(doc, shading, oldSpace, converted.space, trafo);
  } else if (type == kAxial || type == kRadial || (isMesh && shading.DictHas("Function"_pdf))) {
    const bool isCompatible = processor_.IsOptionSet("ShadingCompatibility");
    ConvertPDFShadingFunction(doc, shading, oldSpace, converted.space, trafo,
                              isCompatible ? kPDFResample8Bits | kPDFResampleCoarse : 0);
  } else if (type == kFreeMesh || type == kLatticeMesh) {
    ConvertPDFVertexMeshShading(doc, shading, oldSpace, converted.space, trafo);
  } else if (isMesh) {
    ConvertPDFPatchMeshShading(doc, shading, oldSpace, converted.space, trafo);
  }
  const PDFObj function = shading.DictGet("Function"_pdf);
  if (!function.IsNull()) shading.DictSet("Function"_pdf, functions_.Share(function));
  if (shading.DictGet("Background"_pdf).GetType() != PDFObj::kArray) return;
  const PDFObj background = shading.DictGet("Background"_pdf).Resolve().Clone();
  shading.DictSet("Background"_pdf, background);
  BVArray<PDFObj> values;
  for (i32 i = 0; i < background.ArraySize(); ++i) values.Add(background.ArrayAt(i));
  SetPDFColorArray(background, trafo->Apply(PDFColorToVector(values, oldSpace)), converted.space);
}

PDFObj PDFShadings::ConvertPattern(const PDFObj& original, const PDFColorUse& use) {
  const PDFObj::Type kind = original.GetType();
  if (kind != PDFObj::kDict && kind != PDFObj::kStream) return original;
  const i32 type = original.DictGetInt("PatternType"_pdf, 0);
  const BVString meaning = GetMeaning(use, original.DictGet("Shading"_pdf));
  if (type == kTiling && original.DictGetInt("PaintType"_pdf, 0) == kColoredTiles) {
    // A cell is a form of its own; the colour of other tiles comes from whoever paints them.
    PDFGraphicState state;
    state.SetRenderingIntent(use.intent);
    return processor_.ProcessForm(original, state, nullptr,
                                  [&meaning](const PDFObj&) { return meaning; });
  }
  if (type != kShaded) return original;
  const PDFObj known = processor_.GetResults().Find(original, meaning);
  if (!known.IsNull()) return known;
  const PDFObj pattern = Copy(original);
  processor_.GetResults().Set(original, meaning, pattern);
  PDFColorUse own = use;
  const PDFObj state = pattern.DictGet("ExtGState"_pdf);
  if (state.GetType() == PDFObj::kDict) own.intent = state.DictGetName("RI"_pdf, use.intent);
  const PDFObj shading = pattern.DictGet("Shading"_pdf);
  if (!shading.IsNull()) pattern.DictSet("Shading"_pdf, processor_.ConvertShading(shading, own));
  return pattern;
}
