#include "qrun/Planes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <string_view>
#include <tuple>
#include <vector>

#include "base/io/Flate.h"
#include "base/io/ReadAll.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Geometry.h"
#include "pdf/object/Limits.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/ConvertShading.h"

namespace {

// Whether it shows the same colours again and again, as stripes and rings of browsers do.
// Ghostscript looks at few places of a program, and takes all between equal colours for even.
bool IsRepeated(const PDFObj& program) {
  constexpr u64 kMostText = 1 << 20;
  BVBuffer text;
  ReadAll(program.OpenStream(PDFStream::kDecoded).Get(), text, kMostText);
  return std::string_view(reinterpret_cast<const char*>(text.GetData()), text.GetSize())
             .find("truncate") != std::string_view::npos;
}

// Ghostscript draws none without a matrix, nor where their programs leave more on the stack than
// they should, as those of browsers do, and it says nothing.
void CompletePlanes(PDFDoc& document, const BVArray<PDFObj>& planes) {
  constexpr i32 kProgram = 4;
  i64 effort = kPDFFreeFineTables;
  const BVPtr<BVTrafoList> sameColors = BVNew<BVTrafoList>();
  for (const PDFObj& plane : planes) {
    for (const auto& [key, usual] :
         {std::pair{"Matrix"_pdf, "[1 0 0 1 0 0]"}, {"Domain"_pdf, "[0 1 0 1]"}}) {
      if (plane.DictGet(key).IsNull()) plane.DictSet(key, document.ParseString(usual));
    }
    TryPDFEntry([&] {
      const PDFObj space = plane.DictGet("ColorSpace"_pdf),
                   function = plane.DictGet("Function"_pdf);
      if (!function.DictGet("FunctionType"_pdf).IsIntValue(kProgram)) return;
      ConvertPDFFunctionShading(document, plane, space, space, sameColors.Get(), effort,
                                !IsRepeated(function));
    });
  }
}

// How many samples or pixels there will be of so many: each becomes a square of `factor` pixels, or
// where that is negative, one of so many in a row stays.
i32 CalcCount(i32 samples, i32 factor) {
  return factor > 0 ? factor * samples : (samples - factor - 1) / -factor;
}

// The samples of a table, row by row.
struct Table {
  i32 GetWidth() const { return CalcCount(columns, factor); }
  i32 GetHeight() const { return CalcCount(rows, factor); }

  const u8* samples;
  i32 columns, rows, channels, factor;
};

// The pixels are mixed with their neighbours but for edges: beside them the color of what is
// transparent would show, which is black.
void WriteEnlarged(const Table& table, BVStream& output) {
  constexpr i32 kEdge = 32;
  const i32 channels = table.channels, scale = 2 * table.factor, area = scale * scale;
  const auto findPlace = [&](i32 index, i32 count, i32& first, i32& next) {
    const i32 place = std::clamp(2 * index + 1 - table.factor, 0, scale * (count - 1));
    first = place / scale, next = std::min(first + 1, count - 1);
    return place % scale;
  };
  std::vector<u8> row(static_cast<size_t>(table.GetWidth() * channels));
  for (i32 y = 0; y < table.GetHeight(); ++y) {
    i32 top = 0, bottom = 0;
    const i32 down = findPlace(y, table.rows, top, bottom);
    const u8 *upper = table.samples + i64{top} * table.columns * channels,
             *lower = table.samples + i64{bottom} * table.columns * channels;
    u8* target = row.data();
    for (i32 x = 0; x < table.GetWidth(); ++x) {
      i32 left = 0, right = 0;
      const i32 across = findPlace(x, table.columns, left, right);
      left *= channels, right *= channels;
      bool isEdge = false;
      for (i32 i = 0; i < channels; ++i) {
        const auto [least, most] =
            std::minmax({upper[left + i], upper[right + i], lower[left + i], lower[right + i]});
        isEdge = isEdge || most - least > kEdge;
      }
      if (isEdge) {
        const u8* nearest =
            (2 * down < scale ? upper : lower) + (2 * across < scale ? left : right);
        target = std::copy_n(nearest, channels, target);
        continue;
      }
      for (i32 i = 0; i < channels; ++i) {
        const i32 above = upper[left + i] * (scale - across) + upper[right + i] * across,
                  below = lower[left + i] * (scale - across) + lower[right + i] * across;
        *target++ = static_cast<u8>((above * (scale - down) + below * down + area / 2) / area);
      }
    }
    BVStream::WriteBytes(&output, row.data(), row.size());
  }
}

void WriteThinned(const Table& table, BVStream& output) {
  const i32 step = -table.factor;
  for (i32 y = 0; y < table.rows; y += step) {
    for (i32 x = 0; x < table.columns; x += step) {
      const u8* sample = table.samples + (i64{y} * table.columns + x) * table.channels;
      BVStream::WriteBytes(&output, sample, static_cast<u64>(table.channels));
    }
  }
}

// Ghostscript takes minutes for a table with many edges: as an image it is drawn at once, if it
// need not interpolate. Patterns that share a table share its image. Ghostscript reads that anew
// for each of them, and fills all of its domain, however little of it the page shows. So all
// together have so many bytes, and the area of all pages a few times. Once that is used up, tables
// keep but some of their samples.
class PlaneImages {
 public:
  PlaneImages(PDFDoc& document, double pageArea)
      : document_(document), areaLeft_(kMostFillings * pageArea) {}

  // What takes the place of the pattern; null where it stays as it is.
  PDFObj Replace(const PDFObj& pattern);

 private:
  static constexpr double kMostFillings = 4.5;  // a slanted one and its mask take 4
  static constexpr i64 kSmall = 1 << 16;        // samples that cost little

  i32 TakeFactor(i64 size, bool isTile);
  PDFObj GetSamples(const PDFObj& table, const PDFObj& space, i32 factor, bool isImage);
  PDFObj NewSamples(const PDFObj& table, const PDFObj& space, i32 factor, bool isImage);
  PDFObj NewTile(const PDFObj& pattern, const PDFObj& plane, const PDFObj& image, i32 factor);

  PDFDoc& document_;
  double areaLeft_;
  i64 bytesLeft_ = i64{1} << 28;
  struct Known {
    PDFObj table, space, samples;  // all are held, as others could get their addresses
  };
  std::map<std::tuple<u64, u64, i32, bool>, Known> samples_;
};

i32 PlaneImages::TakeFactor(i64 size, bool isTile) {
  constexpr i64 kPart = 8;
  const i64 most = isTile ? std::max(bytesLeft_ / kPart, kSmall) : kSmall;
  i32 factor = isTile ? 4 : -2;
  const auto getSize = [&] {
    return factor > 0 ? size * factor * factor : size / (i64{factor} * factor);
  };
  while (getSize() > most) factor = factor > 1 ? factor / 2 : factor == 1 ? -2 : 2 * factor;
  bytesLeft_ -= getSize();
  return factor;
}

PDFObj PlaneImages::GetSamples(const PDFObj& table, const PDFObj& space, i32 factor, bool isImage) {
  const auto [known, isNew] =
      samples_.try_emplace({table.GetSameHash(), space.GetSameHash(), factor, isImage});
  Known& own = known->second;
  if (isNew) {
    own.table = table, own.space = space;
    own.samples = NewSamples(table, space, factor, isImage);
  }
  return own.samples;
}

// An image or a smaller table. Null for damaged ones.
PDFObj PlaneImages::NewSamples(const PDFObj& table, const PDFObj& space, i32 factor, bool isImage) {
  const BVVector size = PDFArrayToVector(table.DictGet("Size"_pdf), 2);
  Table samples = {nullptr, static_cast<i32>(size[0]), static_cast<i32>(size[1]),
                   table.DictGet("Range"_pdf).ArraySize() / 2, factor};
  const u64 count = u64{1} * samples.columns * samples.rows * samples.channels;
  const u64 width = table.DictGet("BitsPerSample"_pdf).IsIntValue(16) ? 2 : 1;
  constexpr u64 kMostBehind = 1024;  // such as the end of a line
  BVBuffer data;
  ReadAll(table.OpenStream(PDFStream::kDecoded).Get(), data, width * count + kMostBehind);
  if (data.GetSize() < width * count) return PDFObj();
  u8* const bytes = data.GetData();
  for (u64 i = 0; i < count && width > 1; ++i) bytes[i] = bytes[width * i];
  samples.samples = bytes;
  const BVPtr<BVBuffer> packed = BVNew<BVBuffer>();
  FlateEncode encoder;
  encoder.SetStream(packed.Get());
  (factor > 0 ? WriteEnlarged : WriteThinned)(samples, encoder);
  encoder.Finish();
  const PDFObj& range = table.DictGet("Range"_pdf);
  const PDFObj decode = table.DictGet("Decode"_pdf).IsNull() ? range : table.DictGet("Decode"_pdf);
  const PDFObj result = document_.NewStream(true, {packed, 0, PDFStreamData::kToEnd, true},
                                            document_.ParseString("<</Filter/FlateDecode>>"));
  result.DictSet("Decode"_pdf, decode);
  if (!isImage) {
    result.DictSet("FunctionType"_pdf, 0);
    result.DictSet("BitsPerSample"_pdf, 8);
    result.DictSet("Domain"_pdf, table.DictGet("Domain"_pdf));
    result.DictSet("Range"_pdf, range);
    result.DictSet("Size"_pdf, document_.ParseString(BVString::Format("[%d %d]", samples.GetWidth(),
                                                                      samples.GetHeight())));
    return result;
  }
  result.DictSet("Subtype"_pdf, "Image"_pdf);
  result.DictSet("BitsPerComponent"_pdf, 8);
  result.DictSet("Width"_pdf, samples.GetWidth());
  result.DictSet("Height"_pdf, samples.GetHeight());
  result.DictSet("ColorSpace"_pdf, space);
  return result;
}

PDFMatrix GetMatrix(const PDFObj& pattern, const PDFObj& plane) {
  return ReadPDFMatrix(plane.DictGet("Matrix"_pdf)) * ReadPDFMatrix(pattern.DictGet("Matrix"_pdf));
}

PDFObj PlaneImages::Replace(const PDFObj& pattern) {
  constexpr i32 kFine = 100;
  constexpr i64 kMostSamples = 1 << 26;
  const bool isGradient = pattern.GetType() == PDFObj::kDict;
  const PDFObj plane = isGradient ? PDFObj(pattern.DictGet("Shading"_pdf)) : PDFObj();
  if (plane.GetType() != PDFObj::kDict || !plane.DictGet("ShadingType"_pdf).IsIntValue(1)) {
    return PDFObj();
  }
  const PDFObj table = plane.DictGet("Function"_pdf);
  if (table.GetType() != PDFObj::kStream || !table.DictGet("FunctionType"_pdf).IsIntValue(0)) {
    return PDFObj();
  }
  const PDFObj& bits = table.DictGet("BitsPerSample"_pdf);
  if (!bits.IsIntValue(8) && !bits.IsIntValue(16)) return PDFObj();
  const BVVector size = PDFArrayToVector(table.DictGet("Size"_pdf), 2);
  const double count = size[0] * size[1] * table.DictGet("Range"_pdf).ArraySize() / 2;
  if (std::min(size[0], size[1]) < kFine || count > kMostSamples) return PDFObj();
  const BVVector domain = PDFArrayToVector(plane.DictGet("Domain"_pdf), 4);
  const PDFMatrix matrix = GetMatrix(pattern, plane);
  const double area = std::abs((matrix.a * matrix.d - matrix.b * matrix.c) *
                               (domain[1] - domain[0]) * (domain[3] - domain[2]));
  const bool isTile = area <= areaLeft_;
  if (!isTile && count <= kSmall) return PDFObj();
  const i32 factor = TakeFactor(static_cast<i64>(count), isTile);
  const PDFObj samples = GetSamples(table, plane.DictGet("ColorSpace"_pdf), factor, isTile);
  if (samples.IsNull()) return PDFObj();
  if (isTile) {
    areaLeft_ -= area;
    return NewTile(pattern, plane, samples, factor);
  }
  const PDFObj result = pattern.Resolve().Clone(), thinned = plane.Resolve().Clone();
  thinned.DictSet("Function"_pdf, samples);
  result.DictSet("Shading"_pdf, thinned);
  return result;
}

PDFObj PlaneImages::NewTile(const PDFObj& pattern, const PDFObj& plane, const PDFObj& image,
                            i32 factor) {
  const BVVector size = PDFArrayToVector(plane.DictGet("Function"_pdf).DictGet("Size"_pdf), 2),
                 domain = PDFArrayToVector(plane.DictGet("Domain"_pdf), 4);
  const double width = domain[1] - domain[0], height = domain[3] - domain[2];
  // Its outer samples stand on the edges. Where some were left out, pixels are so much wider.
  const double stepX = width / (size[0] - 1), stepY = height / (size[1] - 1),
               left = domain[0] - stepX / 2, bottom = domain[2] - stepY / 2;
  const i32 thinning = std::max(-factor, 1);
  const double columns = stepX * thinning * CalcCount(static_cast<i32>(size[0]), -thinning),
               rows = stepY * thinning * CalcCount(static_cast<i32>(size[1]), -thinning);
  const PDFObj tile =
      NewPDFContentStream(&document_, BVString::Format("%.8g 0 0 %.8g %.8g %.8g cm /Plane Do",
                                                       columns, -rows, left, bottom + rows));
  const PDFMatrix matrix = GetMatrix(pattern, plane);
  const auto set = [&](const char* key, const BVString& value) {
    tile.DictSet(document_.InternName(key), document_.ParseString(value));
  };
  set("PatternType", "1");
  set("PaintType", "1");
  set("TilingType", "2");
  set("BBox",
      BVString::Format("[%.8g %.8g %.8g %.8g]", domain[0], domain[2], domain[1], domain[3]));
  set("XStep", BVString::Format("%.8g", 2 * width));
  set("YStep", BVString::Format("%.8g", 2 * height));
  set("Matrix", BVString::Format("[%.8g %.8g %.8g %.8g %.8g %.8g]", matrix.a, matrix.b, matrix.c,
                                 matrix.d, matrix.e, matrix.f));
  set("Resources", "<</XObject<<>>>>");
  tile.DictGet("Resources"_pdf)
      .DictGet("XObject"_pdf)
      .DictSet(document_.InternName("Plane"), image);
  return tile;
}

}  // namespace

bool HelpWithPlanes(PDFDoc& document, const BVArray<PDFObj>& planes,
                    const BVArray<PDFObj>& patterns, double pageArea) {
  if (planes.IsEmpty()) return false;
  CompletePlanes(document, planes);
  struct Known {
    PDFObj pattern, tile;  // the pattern is held, as another one could get its address
  };
  std::map<u64, Known> known;
  PlaneImages images(document, pageArea);
  for (const PDFObj& list : patterns) {
    for (i32 i = 0; i < list.DictSize(); ++i) {
      const PDFObj pattern = list.DictValueAt(i);
      Known& found = known[pattern.GetSameHash()];
      if (found.pattern.IsNull()) {
        found.pattern = pattern;
        TryPDFEntry([&] { found.tile = images.Replace(pattern); });
      }
      if (!found.tile.IsNull()) list.DictSet(list.DictKeyAt(i), found.tile);
    }
  }
  return true;
}
