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

}  // namespace

// A copy may stand in the resources already, where the original was.
PDFObj PDFShadings::GetOwn(const PDFObj& original, PDFAtom intent) {
  const PDFObj object = processor_.GetObjectOfContent(original);
  if (!object.IsRef() || !processor_.IsOptionSet("DuplicatePatterns") ||
      copyNumbers_.count(object.GetObjNum())) {
    return object;
  }
  PDFObj& copy = copies_[{object.GetObjNum(), intent.Get()}];
  if (copy.IsNull()) {
    copy = processor_.GetDoc()->Duplicate(object);
    copyNumbers_.insert(copy.GetObjNum());
  }
  return copy;
}

// Direct objects are marked, others remembered by their numbers.
bool PDFShadings::IsNew(const PDFObj& object) {
  if (object.IsRef()) return converted_.insert(object.GetObjNum()).second;
  if (PDFBasicProcessor::IsProcessed(object)) return false;
  PDFBasicProcessor::MarkProcessed(object);
  return true;
}

bool PDFShadings::IsConverted(const PDFObj& shading) const {
  return shading.IsRef() ? converted_.count(shading.GetObjNum()) > 0
                         : PDFBasicProcessor::IsProcessed(shading);
}

PDFObj PDFShadings::Convert(const PDFObj& original, const PDFColorUse& use) {
  const PDFObj shading = GetOwn(original, use.intent);
  if (!IsNew(shading)) return shading;
  const PDFObj oldSpace = shading.DictGet("ColorSpace"_pdf);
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
  const PDFObj background = shading.DictGet("Background"_pdf);
  if (background.GetType() != PDFObj::kArray) return;
  BVArray<PDFObj> values;
  for (i32 i = 0; i < background.ArraySize(); ++i) values.Add(background.ArrayAt(i));
  SetPDFColorArray(background, trafo->Apply(PDFColorToVector(values, oldSpace)), converted.space);
}

void PDFShadings::ConvertPatterns(const PDFObj& holder, const PDFColorUse& use) {
  const PDFObj resources = GetInheritedResources(holder);
  if (resources.GetType() != PDFObj::kDict) return;
  const PDFObj patterns = resources.DictGet("Pattern"_pdf);
  if (patterns.GetType() != PDFObj::kDict) return;
  for (i32 i = 0; i < patterns.DictSize(); ++i) {
    const PDFAtom name = patterns.DictKeyAt(i);
    // Contents may share their patterns, and find the copies that others have left there.
    if (patterns.DictValueAt(i).IsRef() &&
        converted_.contains(patterns.DictValueAt(i).GetObjNum())) {
      continue;
    }
    const PDFObj pattern = GetOwn(patterns.DictValueAt(i), use.intent);
    const i32 type = pattern.DictGetInt("PatternType"_pdf, 0);
    if (!PDFObj::IsSame(pattern, patterns.DictValueAt(i))) patterns.DictSet(name, pattern);
    if (type == kTiling && pattern.DictGetInt("PaintType"_pdf, 0) == kColoredTiles) {
      // A cell is a form of its own; the colour of other tiles comes from whoever paints them.
      PDFGraphicState state;
      state.SetRenderingIntent(use.intent);
      const PDFObj converted = processor_.ProcessForm(pattern, state, nullptr);
      if (PDFObj::Equals(converted, pattern)) continue;
      patterns.DictSet(name, converted);
      converted_.insert(converted.GetObjNum());
    } else if (type == kShaded) {
      PDFColorUse own = use;
      const PDFObj state = pattern.DictGet("ExtGState"_pdf);
      if (state.GetType() == PDFObj::kDict) own.intent = state.DictGetName("RI"_pdf, use.intent);
      const PDFObj shading = pattern.DictGet("Shading"_pdf),
                   converted = processor_.ConvertShading(shading, own);
      if (!PDFObj::IsSame(converted, shading)) pattern.DictSet("Shading"_pdf, converted);
    }
  }
}

void PDFShadings::Clear() {
  converted_.clear();
  functions_.Clear();
  copies_.clear();
  copyNumbers_.clear();
}
