#include "pdf/shading/MergeShadings.h"

#include <algorithm>
#include <initializer_list>

#include "base/io/ReadAll.h"
#include "color/space/Colors.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/MergeFunctions.h"
#include "pdf/shading/Mesh.h"

namespace {

// Both shadings, and what the merges need of them.
class ShadingPair {
 public:
  ShadingPair(PDFDoc& document, const PDFObj& first, const PDFObj& second,
              const PDFObj& combinedSpace)
      : document_(document),
        first_(first),
        second_(second),
        firstInks_(GetPDFInkColorSpace(first.DictGet("ColorSpace"_pdf))),
        secondInks_(GetPDFInkColorSpace(second.DictGet("ColorSpace"_pdf))),
        inks_(firstInks_, secondInks_, GetPDFInkColorSpace(combinedSpace)) {}

  PDFObj MergeFunctionShadings() const;  // types 1 to 3
  PDFObj MergeMeshShadingsWithFunction() const;
  PDFObj MergeVertexMeshShadings() const;
  PDFObj MergePatchMeshShadings() const;

 private:
  bool HaveSame(std::initializer_list<PDFAtom> keys) const {
    return std::all_of(keys.begin(), keys.end(), [this](PDFAtom key) {
      return PDFObj::Compare(first_.DictGet(key), second_.DictGet(key), 4);
    });
  }
  // The ranges of the coordinates of two meshes.
  bool HaveSameArea() const {
    return PDFArrayToVector(first_.DictGet("Decode"_pdf), 4) ==
           PDFArrayToVector(second_.DictGet("Decode"_pdf), 4);
  }
  PDFObj MergeFunctions() const {
    return MergeShadingFunctions(document_, first_.DictGet("Function"_pdf),
                                 second_.DictGet("Function"_pdf), inks_);
  }

  PDFDoc& document_;
  const PDFObj &first_, &second_;
  const BVInkColorSpace firstInks_, secondInks_;
  const PDFCombinedInks inks_;
};

PDFObj ShadingPair::MergeFunctionShadings() const {
  if (!HaveSame({"Coords"_pdf, "Matrix"_pdf, "Domain"_pdf, "Extend"_pdf})) return PDFObj();
  const PDFObj function = MergeFunctions();
  if (function.IsNull()) return function;
  const PDFObj result = document_.NewDict(true);
  document_.CopyDictEntries(first_, result, false);
  result.DictSet("Function"_pdf, function);
  return result;
}

// Meshes whose vertices have a parameter for the function in place of a colour.
PDFObj ShadingPair::MergeMeshShadingsWithFunction() const {
  if (!HaveSame({"Coords"_pdf, "Domain"_pdf, "Extend"_pdf, "Decode"_pdf, "BitsPerCoordinate"_pdf,
                 "BitsPerComponent"_pdf, "BitsPerFlag"_pdf, "VerticesPerRow"_pdf})) {
    return PDFObj();
  }
  const BVPtr<BVBuffer> data = BVNew<BVBuffer>();
  ReadAll(first_.OpenStream(PDFStream::kDecoded).Get(), *data,
          static_cast<u64>(kPDFMaxDecodedBytes.Get()));
  data->Seek(0, BVStream::kFromStart);
  const BVPtr<BVStream> other = second_.OpenStream(PDFStream::kDecoded);
  if (!CompareStreamData(data.Get(), other.Get(), INT64_MAX)) return PDFObj();
  data->Seek(0, BVStream::kFromStart);
  const PDFObj function = MergeFunctions();
  if (function.IsNull()) return function;

  const PDFObj dictionary = document_.NewDict(false);
  document_.CopyDictEntries(first_, dictionary, false);
  for (const PDFAtom key : {"Filter"_pdf, "DecodeParms"_pdf}) dictionary.DictRemove(key);
  dictionary.DictSet("Length"_pdf, -1);
  dictionary.DictSet("Function"_pdf, function);
  return document_.NewStream(true, {data}, dictionary);
}

PDFObj ShadingPair::MergeVertexMeshShadings() const {
  if (!HaveSameArea() || !HaveSame({"VerticesPerRow"_pdf})) return PDFObj();
  BVArray<PDFMeshVertex> vertices = ReadPDFVertexMesh(first_, firstInks_.GetChannelCount());
  const BVArray<PDFMeshVertex> others = ReadPDFVertexMesh(second_, secondInks_.GetChannelCount());
  if (vertices.GetCount() != others.GetCount()) return PDFObj();
  PDFMeshVertex* vertex = vertices.GetBuffer();
  for (const PDFMeshVertex& other : others) {
    if (vertex->x != other.x || vertex->y != other.y || vertex->flag != other.flag) return PDFObj();
    vertex->color = inks_.MergeColorsByChannel(vertex->color, other.color);
    ++vertex;
  }
  return StorePDFVertexMesh(document_, first_, vertices, inks_.GetCount(), -1, false);
}

PDFObj ShadingPair::MergePatchMeshShadings() const {
  if (!HaveSameArea()) return PDFObj();
  const auto read = [](const PDFObj& shading, const BVInkColorSpace& inks) {
    auto patches = ReadPDFPatchMesh(shading, BVColors::GetNormColorType(inks.GetChannelCount()));
    CompletePDFPatches(patches, shading.DictGet("ShadingType"_pdf).GetInt());
    return patches;
  };
  BVArray<PDFMeshPatch> patches = read(first_, firstInks_);
  const BVArray<PDFMeshPatch> others = read(second_, secondInks_);
  if (patches.GetCount() != others.GetCount()) return PDFObj();
  PDFMeshPatch* patch = patches.GetBuffer();
  for (const PDFMeshPatch& other : others) {
    if (patch->colorCount != other.colorCount || !std::equal(patch->x, patch->x + 16, other.x) ||
        !std::equal(patch->y, patch->y + 16, other.y)) {
      return PDFObj();
    }
    for (i32 i = 0; i < 4; ++i) {
      patch->color[i] = inks_.MergeColorsByChannel(patch->color[i], other.color[i]);
    }
    ++patch;
  }
  return StorePDFPatchMesh(document_, first_, patches, inks_.GetCount(), false);
}

}  // namespace

PDFObj MergePDFShadings(PDFDoc* document, const PDFObj& first, const PDFObj& second,
                        const PDFObj& combinedSpace) {
  const i32 type = first.DictGet("ShadingType"_pdf).GetInt();
  if (type != second.DictGet("ShadingType"_pdf).GetInt()) return PDFObj();
  if (!document) BVRaise(BVError::ArgErr, "PDFShading", 1943);
  const bool hasFunction = !first.DictGet("Function"_pdf).IsNull();
  if (type > 3 && hasFunction == second.DictGet("Function"_pdf).IsNull()) return PDFObj();

  const ShadingPair pair(*document, first, second, combinedSpace);
  PDFObj result;
  if (type >= 1 && type <= 3) {
    result = pair.MergeFunctionShadings();
  } else if (type == 4 || type == 5) {
    result = hasFunction ? pair.MergeMeshShadingsWithFunction() : pair.MergeVertexMeshShadings();
  } else if ((type == 6 || type == 7) && !hasFunction) {
    result = pair.MergePatchMeshShadings();
  }
  if (result.IsNull()) return result;
  result.DictSet("ColorSpace"_pdf, combinedSpace);
  // It has the inks of one shading only, which viewers refuse. The operator "sh" never paints it.
  result.DictRemove("Background"_pdf);
  return result;
}
