/*
 * Converts the colours of PDF shadings to another colour space. Functions are run at evenly spaced
 * parameters or at the places of a grid, and the results are stored as sampled functions, or as a
 * program where samples would show too little. Meshes are divided first, as long as that is
 * worthwhile, and then get new colours. On the way, colours go from the components of the source
 * to the library's colours, through the given transform, and on to the components of the
 * destination. Long calculations are charged to the document or to the caller's effort before they
 * run.
 */
#include "pdf/shading/ConvertShading.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "base/core/AskHost.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/Numeric.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/FunctionTrafo.h"
#include "pdf/shading/GradientProgram.h"
#include "pdf/shading/MeshSubdivision.h"

namespace {

enum FunctionType { kSampled = 0, kStitching = 3, kCalculator = 4 };

// An array holds several functions and has no type of its own, so it is not asked for a dictionary
// entry.
bool IsOfType(const PDFObj& function, i32 type) {
  return function.GetType() != PDFObj::kArray &&
         function.DictGet("FunctionType"_pdf).IsIntValue(type);
}

void CheckTrafo(const BVTrafo* trafo, i32 line) {
  if (!trafo) BVRaise(BVError::ArgErr, "PDFShading", line);
}

u32 GetSourceType(const BVTrafo* trafo, const PDFObj& sourceSpace) {
  const u32 type = trafo->GetSrcType();
  return type ? type : GetPDFColorSpaceType(sourceSpace);
}

// From the library's colours to the components of the destination.
BVPtr<BVTrafoList> NewPDFColorTrafo(u32 sourceType, const PDFObj& destinationSpace,
                                    BVTrafo* trafo) {
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  list->Append(trafo, false);
  list->Append(BVNew<Color2PDFTrafo>(trafo->GetDstType(sourceType), destinationSpace));
  return list;
}

// From the components of the source to the library's colours. Named inks have scales of their own.
PDF2ColorTrafo MakeSourceTrafo(u32 sourceType, const PDFObj& sourceSpace) {
  return HasPDFNamedInks(sourceSpace) ? PDF2ColorTrafo(sourceSpace) : PDF2ColorTrafo(sourceType);
}

BVPtr<BVTrafoList> NewColorChain(u32 sourceType, const PDFObj& sourceSpace,
                                 const PDFObj& destinationSpace, BVTrafo* trafo) {
  const BVPtr<BVTrafoList> list = NewPDFColorTrafo(sourceType, destinationSpace, trafo);
  // What is prepended last runs first: PDF2ColorTrafo, then BVDefaultColorTrafo, then `trafo`, and
  // Color2PDFTrafo at the end. The second one joins the type of the source to the type that
  // `trafo` takes.
  list->Prepend(BVNew<BVDefaultColorTrafo>(sourceType, trafo->GetSrcType()));
  list->Prepend(BVNew<PDF2ColorTrafo>(MakeSourceTrafo(sourceType, sourceSpace)));
  return list;
}

// The columns as samples of 8 or 16 bits.
BVPtr<BVBuffer> MakeSamples(const BVMatrix& colors, i32 bits) {
  const BVPtr<BVBuffer> samples = BVNew<BVBuffer>();
  // Two bytes for each value are enough for 16 bits. The u64 in front makes the whole product 64
  // bits wide.
  samples->SetCapacity(u64{2} * colors.GetRows() * colors.GetCols());
  // A column is one sample. Its components stand side by side, as a sampled function wants them.
  for (i32 col = 0; col < colors.GetCols(); ++col) {
    for (i32 row = 0; row < colors.GetRows(); ++row) {
      const double value = colors.UncheckedGet(row, col);
      if (bits == 8) {
        BVStream::WriteUInt8(samples.Get(), DoubleToUInt8(value, 0, 1));
      } else {
        BVStream::WriteUInt16(samples.Get(), DoubleToUInt16(value, 0, 1));
      }
    }
  }
  samples->Seek(0, BVStream::kFromStart);
  return samples;
}

PDFObj MakeFullRange(PDFDoc& document, i32 components) {
  BVVector range(2 * components);
  // For two components this gives 0 1 0 1, the range that MakeSamples uses for its values. The
  // lower ends count on a new vector being zero.
  for (i32 i = 0; i < components; ++i) range[2 * i + 1] = 1;
  return VectorToPDFArray(document, range);
}

PDFObj NewSampledFunction(PDFDoc& document, const PDFObj& dictionary, const PDFObj& domain,
                          std::initializer_list<i32> sizes, const BVMatrix& colors, i32 bits) {
  const PDFObj size = document.NewArray(false, 2);
  // One size for each input, the first running fastest; their product must be the number of
  // columns of `colors`.
  for (const i32 count : sizes) size.ArrayAppend(count);
  dictionary.DictSet("FunctionType"_pdf, i32{kSampled});
  dictionary.DictSet("Domain"_pdf, domain);
  dictionary.DictSet("Range"_pdf, MakeFullRange(document, colors.GetRows()));
  dictionary.DictSet("Size"_pdf, size);
  dictionary.DictSet("BitsPerSample"_pdf, bits);
  return document.NewStream(true, {MakeSamples(colors, bits)}, dictionary);
}

// Old samples keep their places: each step is halved as long as the result is small enough. No page
// shows millions of them.
i32 ChooseSampleCount(const PDFObj& function, i32 most) {
  constexpr i32 kMostVisible = 1 << 16;
  if (!IsOfType(function, kSampled)) return most;
  // With 5 old samples and at most 256, the count goes through 9, 17, 33 and 65 to 129, as 257
  // would be too many. A count that is above the limit already stays as it is, and fewer than two
  // samples have no step to halve.
  i32 count = std::min(function.DictGet("Size"_pdf).ArrayAt(0).GetInt(), kMostVisible);
  if (count < 2) return most;
  while (2 * i64{count} - 1 <= most) count = 2 * count - 1;
  return count;
}

PDFObj ResampleParts(PDFDoc& document, BVTrafo* trafo, const PDFObj& function, u32 flags) {
  const PDFObj &parts = function.DictGet("Functions"_pdf), &encode = function.DictGet("Encode"_pdf);
  const PDFObj functions = document.NewArray(false, parts.ArraySize());
  for (i32 i = 0; i < parts.ArraySize(); ++i) {
    // A part sees only parameters within its pair in Encode, so it is sampled over these, and
    // Bounds, Domain and Encode can be kept. A pair that runs backwards is sorted by
    // ResamplePDFFunction, while the copied Encode still turns the part round.
    functions.ArrayAppend(ResamplePDFFunction(document, trafo, parts.ArrayAt(i), flags,
                                              encode.ArrayAt(2 * i).GetReal(),
                                              encode.ArrayAt(2 * i + 1).GetReal()));
  }
  const PDFObj result = document.NewDict(true);
  result.DictSet("FunctionType"_pdf, i32{kStitching});
  result.DictSet("Functions"_pdf, functions);
  for (const PDFAtom key : {"Bounds"_pdf, "Domain"_pdf, "Encode"_pdf}) {
    result.DictSet(key, document.CopyObject(function.DictGet(key), false));
  }
  const i32 components = trafo->GetDstDim(trafo->GetSrcDim());
  result.DictSet("Range"_pdf, MakeFullRange(document, components));
  return result;
}

// Each gradient runs its programs anew, which may be long in all of them. They take from what the
// document has for reading programs: so many of their numbers are done in the time of a byte. The
// colors of large tables take as long as some bytes.
void TakePrograms(PDFDoc& document, const PDFObj& function, const PDFShadingFunctions& functions,
                  i64 runs) {
  constexpr i64 kNumbersOfByte = 4, kUsualColors = 1 << 12, kBytesOfColor = 8;
  bool isProgram = IsOfType(function, kCalculator);
  const i32 parts = function.GetType() == PDFObj::kArray ? function.ArraySize() : 0;
  for (i32 i = 0; i < parts; ++i) {
    isProgram = isProgram || IsOfType(function.ArrayAt(i), kCalculator);
  }
  if (!isProgram && runs <= kUsualColors) return;
  // A program of size 200 that runs 256 times takes 200 * 256 / 4 = 12800 bytes. Without programs,
  // up to 4096 runs are free, and 5000 take 40000.
  const i64 bytes = isProgram ? functions.GetSize() * runs / kNumbersOfByte : runs * kBytesOfColor;
  if (document.TakeCalculatorBytes(bytes)) return;
  ThrowPDFError(pdfErrBadData,
                isProgram ? "Gradients with too long programs" : "Gradients with too many colors",
                "PDFShading", __LINE__);
}

// Where the colours of a shading take their parameter from.
BVVector GetParameterRange(const PDFObj& shading) {
  // Types 4 to 7 are meshes. Their Decode begins with the ranges of x and y, so that of the
  // parameter is the fifth and sixth number.
  const bool isMesh = shading.DictGet("ShadingType"_pdf).GetInt() > 3;
  const PDFObj& range = shading.DictGet(isMesh ? "Decode"_pdf : "Domain"_pdf);
  if (range.GetType() != PDFObj::kArray) return BVVector::Of(0, 1.0);
  return isMesh ? PDFArrayToVector(range, 6).SubVector(4) : PDFArrayToVector(range, 2);
}

// RefineGrid makes 2n - 1 places of n, so the usual grid grows through 41, 81, 161 and 321 to
// exactly 641. Change both numbers together, or the last grid goes past the finest one.
constexpr i32 kUsualGrid = 21, kFinestGrid = 641;

// A grid for samples of the old one and, where it is coarse, for more between them.
void ChooseGrid(const PDFObj& function, i32& width, i32& height) {
  const PDFObj& size = function.DictGet("Size"_pdf);
  const i32 oldWidth = size.ArrayAt(0).GetInt(), oldHeight = size.ArrayAt(1).GetInt();
  width = oldWidth, height = oldHeight;
  // The old number of steps is added each time, so that the old places recur: 4 samples become 22,
  // with seven steps for each old one. A single sample has no steps, and the loop would not end.
  if (oldWidth >= 2) {
    while (width < kUsualGrid) width += oldWidth - 1;
  }
  if (oldHeight >= 2 && oldHeight < width) {
    while (height < kUsualGrid) height += oldHeight - 1;
  }
}

double GetPlace(double first, double last, i32 index, i32 count) {
  return count > 1 ? first + index * (last - first) / (count - 1) : first;
}

// The colours of some places of a grid, or none where that takes too long.
using GridColors = std::function<BVMatrix(const BVArray<i32>& places, i32 size)>;

// A square grid with half the steps, or none when that shows no more. Once the steps are small,
// only places between different colours are calculated.
BVMatrix RefineGrid(const BVMatrix& colors, i32 size, const GridColors& calculate) {
  constexpr double kVisible = 0.03;
  constexpr i32 kSmallSteps = 161;
  const i32 components = colors.GetRows(), fine = 2 * size - 1;
  BVMatrix result(components, fine * fine);
  for (i32 row = 0; row < size; ++row) {
    for (i32 col = 0; col < size; ++col) {
      for (i32 i = 0; i < components; ++i) {
        result.UncheckedAt(i, 2 * (row * fine + col)) = colors.UncheckedGet(i, row * size + col);
      }
    }
  }
  BVArray<i32> places;
  for (i32 row = 0; row < fine; ++row) {
    // Even rows lack only their odd columns, odd rows lack all of them.
    for (i32 col = 1 - row % 2; col < fine; col += 2 - row % 2) {
      // The four places around a new one are old ones: the corners when row and column are odd,
      // and otherwise two neighbours, each taken twice. So the mean does not depend on the order
      // of the loop.
      const i32 place = row * fine + col, down = row % 2 * fine, across = col % 2;
      bool isBetween = size < kSmallSteps;
      for (i32 i = 0; i < components; ++i) {
        const double around[] = {result.UncheckedGet(i, place - down - across),
                                 result.UncheckedGet(i, place - down + across),
                                 result.UncheckedGet(i, place + down - across),
                                 result.UncheckedGet(i, place + down + across)};
        const auto [least, most] = std::minmax_element(std::begin(around), std::end(around));
        isBetween = isBetween || *most - *least > kVisible;
        // This mean stays where nothing is calculated. Elsewhere, the calculated colour is
        // compared with it below and then replaces it.
        result.UncheckedAt(i, place) =
            std::accumulate(std::begin(around), std::end(around), 0.) / 4;
      }
      if (isBetween) places.Add(place);
    }
  }
  // An empty answer leaves `showsMore` false, so the result is empty as well and the caller keeps
  // its coarser grid.
  const BVMatrix values = calculate(places, fine);
  bool showsMore = false;
  for (i32 k = 0; k < values.GetCols(); ++k) {
    for (i32 i = 0; i < components; ++i) {
      double& color = result.UncheckedAt(i, places[k]);
      showsMore = showsMore || std::abs(values.UncheckedGet(i, k) - color) > kVisible;
      color = values.UncheckedGet(i, k);
    }
  }
  return showsMore ? result : BVMatrix();
}

}  // namespace

PDFObj ResamplePDFFunction(PDFDoc& document, BVTrafo* trafo, const PDFObj& function, u32 flags,
                           double first, double last) {
  if (first > last) std::swap(first, last);
  const bool isUnit = first >= 0 && last <= 1;
  // A range inside the unit range is widened to it: 0.2 to 0.8 is sampled from 0 to 1. Other
  // ranges keep their ends, which then become the domain.
  if (isUnit) first = 0, last = 1;
  const i32 components = trafo->GetSrcDim();
  const PDFShadingFunctions functions(function, components);
  if (IsOfType(function, kStitching)) return ResampleParts(document, trafo, function, flags);

  const bool isFine =
      IsOfType(function, kSampled) && function.DictGetInt("BitsPerSample"_pdf, 0) > 8;
  // 8 bits need both the flag and a function that is not itself sampled with more.
  const i32 bits = flags & kPDFResample8Bits && !isFine ? 8 : 16;
  const i32 count = ChooseSampleCount(function, flags & kPDFResampleCoarse ? 65 : 256);
  // Taken before the runs, so that programs that are too long raise their error before the work is
  // done.
  TakePrograms(document, function, functions, count);
  BVMatrix colors(components, count);
  for (i32 i = 0; i < count; ++i) {
    colors.SetColumn(i, functions.Apply(BVVector::Of(GetPlace(first, last, i, count))));
  }
  const PDFObj domain =
      isUnit ? document.ParseString("[0 1]") : NewPDFDomain(document, BVVector::Of(first, last));
  return NewSampledFunction(document, document.ParseString("<</Filter/FlateDecode>>"), domain,
                            {count}, trafo->ApplyMatrix(colors), bits);
}

void ConvertPDFShadingFunction(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                               const PDFObj& destinationSpace, BVTrafo* trafo, u32 flags) {
  CheckTrafo(trafo, 1246);
  const auto chain =
      NewColorChain(GetPDFColorSpaceType(sourceSpace), sourceSpace, destinationSpace, trafo);
  const BVVector range = GetParameterRange(shading);
  // The new function is complete before it takes the place of the old one; if sampling raises an
  // error, the shading keeps what it had.
  shading.DictSet("Function"_pdf,
                  ResamplePDFFunction(document, chain.Get(), shading.DictGet("Function"_pdf), flags,
                                      range[0], range[1]));
}

void ConvertPDFFunctionShading(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                               const PDFObj& destinationSpace, BVTrafo* trafo, i64& effort,
                               bool keepsPrograms) {
  CheckTrafo(trafo, 1286);
  const u32 type = GetSourceType(trafo, sourceSpace);
  const auto chain = NewColorChain(type, sourceSpace, destinationSpace, trafo);
  const i32 components = BVColors::GetChannelCount(type);
  const PDFObj& function = shading.DictGet("Function"_pdf);
  const PDFShadingFunctions functions(function, components);
  const PDFObj& old = shading.DictGet("Domain"_pdf);
  const bool hasDomain = old.GetType() == PDFObj::kArray;
  const PDFObj domain =
      hasDomain ? document.CopyObject(old, false) : document.ParseString("[0 1 0 1]");
  const BVVector ends = PDFArrayToVector(domain, 4);
  const auto takeRuns = [&](i64 runs) {
    AskHost();
    TakePrograms(document, function, functions, runs);
  };
  // Where there is a program, GetColor gives colours of the destination. Without one, the
  // functions give those of the source, and `convert` sends them through the chain.
  const PDFGradientProgram program(functions.GetSingle(), ends, *chain, takeRuns);
  const auto convert = [&](const BVArray<i32>& places, i32 width, i32 height) {
    if (!program.IsEmpty()) takeRuns(static_cast<i64>(program.GetShare() * places.GetCount()));
    BVMatrix colors(program.IsEmpty() ? components : chain->GetDstDim(0), places.GetCount());
    for (i32 i = 0; i < places.GetCount(); ++i) {
      // Places count along the rows: with a width of 21, place 45 is column 3 of row 2.
      const double x = GetPlace(ends[0], ends[1], places[i] % width, width);
      const double y = GetPlace(ends[2], ends[3], places[i] / width, height);
      colors.SetColumn(
          i, program.IsEmpty() ? functions.Apply(BVVector::Of(x, y)) : program.GetColor(x, y));
    }
    return program.IsEmpty() ? chain->ApplyMatrix(colors, nullptr) : colors;
  };

  i32 width = kUsualGrid, height = kUsualGrid;
  const bool isSampled = IsOfType(function, kSampled);
  if (isSampled) ChooseGrid(function, width, height);
  // When programs are not kept, the finest grid is taken at once, and the loop below does not run.
  if (!isSampled && !keepsPrograms) width = height = kFinestGrid;
  PDFFunctionLimits().TakeValues(i64{width} * height * std::max(components, chain->GetDstDim(0)));
  // Without a program, `convert` takes nothing itself: the first grid is paid for here, and finer
  // ones come out of `effort`.
  if (program.IsEmpty()) takeRuns(i64{width} * height);
  BVArray<i32> all(width * height);
  std::iota(all.GetBuffer(), all.GetBuffer() + all.GetCount(), 0);
  BVMatrix colors = convert(all, width, height);
  // Programs draw pies and other sharp edges, which may fill but a part of the domain.
  while (!isSampled && width < kFinestGrid) {
    const BVMatrix finer = RefineGrid(colors, width, [&](const BVArray<i32>& places, i32 size) {
      constexpr i64 kPacking = 20;  // beside what the function calculates
      if (program.IsEmpty()) {
        // From 21 to 41 places a side, 1240 places are new. A function of size 100 then costs
        // 124000, and packing adds 20 * 41 * 41 = 33620. The caller's variable stays reduced
        // afterwards.
        effort -= functions.GetSize() * places.GetCount() + kPacking * size * size;
      }
      return effort < 0 && program.IsEmpty() ? BVMatrix() : convert(places, size, size);
    });
    if (finer.IsEmpty()) break;
    // The finer grid showed more than the one before, so the program itself becomes the function
    // in place of samples.
    if (!program.IsEmpty()) return shading.DictSet("Function"_pdf, program.NewFunction(document));
    colors = finer;
    width = height = 2 * width - 1;
  }
  shading.DictSet("Function"_pdf,
                  NewSampledFunction(document, document.ParseString("<</Filter/FlateDecode>>"),
                                     domain, {width, height}, colors, 8));
}

// Meshes of up to 1000 vertices are divided until their deviation under `trafo` falls below 2 or
// they have more vertices than that. Larger ones are only converted, part by part.
void ConvertPDFVertexMeshShading(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                                 const PDFObj& destinationSpace, BVTrafo* trafo) {
  CheckTrafo(trafo, 1425);
  constexpr i32 kEnough = 1000, kMaxRounds = 1000;
  constexpr double kVisible = 2;
  const u32 type = GetSourceType(trafo, sourceSpace), newType = trafo->GetDstType(type);
  const i32 components = BVColors::GetChannelCount(type),
            newComponents = BVColors::GetChannelCount(newType);
  PDF2ColorTrafo toColor = MakeSourceTrafo(type, sourceSpace);
  const auto convert = NewPDFColorTrafo(type, destinationSpace, trafo);
  // One more than enough tells a larger mesh from one that just fits.
  BVArray<PDFMeshVertex> vertices = ReadPDFVertexMesh(shading, components, kEnough + 1);
  if (vertices.GetCount() > kEnough) {
    const auto convertPart = [&](BVArray<PDFMeshVertex>& part) {
      ApplyTrafoToVertices(part, &toColor);
      ApplyTrafoToVertices(part, convert.Get());
    };
    return ConvertPDFVertexMesh(document, shading, components, newComponents, convertPart);
  }
  // The deviation is measured with `trafo`, which starts from the library's colours. The way to
  // the destination waits until no more vertices are added.
  ApplyTrafoToVertices(vertices, &toColor);

  const bool isLattice = shading.DictGet("ShadingType"_pdf).GetInt() == 5;
  i32 perRow = shading.DictGetInt("VerticesPerRow"_pdf, 2);
  for (i32 round = 0; round < kMaxRounds && vertices.GetCount() <= kEnough; ++round) {
    const double deviation = isLattice ? GetLatticeMeshDeviation(vertices, perRow, trafo)
                                       : GetTriangleMeshDeviation(vertices, trafo);
    // Written this way round, a deviation that is not a number ends the loop, too.
    if (!(deviation >= kVisible)) break;
    if (isLattice) {
      SubdivideLatticeMesh(vertices, perRow);
    } else {
      SubdivideTriangleMesh(vertices);
    }
  }
  ApplyTrafoToVertices(vertices, convert.Get());
  StorePDFVertexMesh(document, shading, vertices, newComponents, perRow, true);
}

void ConvertPDFPatchMeshShading(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                                const PDFObj& destinationSpace, BVTrafo* trafo) {
  CheckTrafo(trafo, 1597);
  constexpr i32 kEnough = 1024;
  const u32 type = GetSourceType(trafo, sourceSpace);
  BVArray<PDFMeshPatch> patches =
      ReadPDFPatchMesh(shading, BVColors::GetNormColorType(BVColors::GetChannelCount(type)));
  PDF2ColorTrafo toColor = MakeSourceTrafo(type, sourceSpace);
  ApplyTrafoToPatches(patches, &toColor);
  CompletePDFPatches(patches, shading.DictGet("ShadingType"_pdf).GetInt());
  // Ends when a round adds no patch, or once there are 1024. The limit is tested between rounds,
  // so one round may go past it. A mesh without patches does not enter the loop.
  for (i32 before = 0; patches.GetCount() != before && patches.GetCount() < kEnough;) {
    before = patches.GetCount();
    SubdividePDFPatches(patches, 1, trafo);
  }
  ApplyTrafoToPatches(patches, NewPDFColorTrafo(type, destinationSpace, trafo).Get());
  StorePDFPatchMesh(document, shading, patches, BVColors::GetChannelCount(trafo->GetDstType(type)),
                    true);
}
