/*
 * Parses one PDF object with its stream, adds it to a new document as a shading and merges it with
 * itself, then converts it to CMYK by the routine that fits its type. The two halves catch BVError
 * separately, so a merge that fails still lets the conversion run on the shading that was parsed.
 */
#include "base/core/Error.h"
#include "base/settings/GlobalSettings.h"
#include "color/space/ColorTrafo.h"
#include "color/space/ColorTypes.h"
#include "fuzz/Fuzz.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/shading/ConvertShading.h"
#include "pdf/shading/MergeShadings.h"

// The stream of a mesh shading, as it stands in a file: merged with itself, then converted.
void Fuzz(const std::string& data) {
  BVGlobalSettings::SetDouble(kPDFMaxFunctionValues.option, 1 << 20);
  BVGlobalSettings::SetDouble(kPDFMaxDecodedBytes.option, 1 << 24);
  BVBuffer input(data.data(), data.size());
  BVByteReader reader(&input);
  PDFDoc doc;
  PDFObj shading;
  try {
    shading = doc.AddObject(doc.ParseObjectAndStream(reader, true));
    const PDFObj space = shading.DictGet("ColorSpace"_pdf);
    MergePDFShadings(&doc, shading, shading, space);
  } catch (const BVError&) {
  }
  try {
    const PDFObj space = shading.DictGet("ColorSpace"_pdf);
    const PDFObj cmyk = MakePDFDeviceColorSpace(kColorCMYK);
    const BVPtr<BVTrafo> trafo =
        BVNew<BVDefaultColorTrafo>(GetPDFColorSpaceType(space), u32{kColorCMYK});
    const i32 type = shading.DictGet("ShadingType"_pdf).GetInt();
    if (type == 1) {
      i64 effort = 1 << 24;
      ConvertPDFFunctionShading(doc, shading, space, cmyk, trafo.Get(), effort);
    } else if (!shading.DictGet("Function"_pdf).IsNull()) {
      ConvertPDFShadingFunction(doc, shading, space, cmyk, trafo.Get(), 0);
    } else if (type < 6) {
      // In PDF, types 4 and 5 are triangle meshes, 6 and 7 patch meshes. A mesh with a Function
      // does not get here, whatever its type.
      ConvertPDFVertexMeshShading(doc, shading, space, cmyk, trafo.Get());
    } else {
      ConvertPDFPatchMeshShading(doc, shading, space, cmyk, trafo.Get());
    }
  } catch (const BVError&) {
  }
}
