#include "qrun/Source.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "base/core/Error.h"
#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "color/space/ColorTypes.h"
#include "convert/job/RasterPDF.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/OptionalContent.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/ObjEnum.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/ConvertShading.h"
#include "qrun/GroupColors.h"
#include "qrun/LabImages.h"
#include "qrun/SpaceNames.h"

// What Ghostscript needs help with.
class SpecialObjects : public ObjEnum {
 public:
  bool Visit(const PDFObj& value) override {
    const PDFObj& own = value.Resolve();
    const PDFObj::Type type = own.GetOwnType();
    if (type == PDFObj::kArray && HasPDFNamedInks(own)) spaces.Add(own);
    if (type == PDFObj::kStream && value.IsRef()) AddGroup(value);
    const PDFObj subtype = type == PDFObj::kStream ? own.DictGet("Subtype"_pdf) : PDFObj();
    const bool isForm = subtype.IsName("Form"_pdf);
    if (subtype.IsName("Image"_pdf)) images.Add(own);
    if (type == PDFObj::kStream && own.DictGet("PatternType"_pdf).IsIntValue(1)) tiles.Add(own);
    const bool isAnnotation = type == PDFObj::kDict && !own.DictGet("Rect"_pdf).IsNull();
    if ((isForm || isAnnotation) && !own.DictGet("OC"_pdf).IsNull()) layered.Add(own);
    // Streams are meshes.
    if (type == PDFObj::kDict && own.DictGet("ShadingType"_pdf).IsIntValue(1)) planes.Add(own);
    if (type == PDFObj::kDict && own.DictGet("VE"_pdf).GetType() == PDFObj::kArray) {
      memberships.Add(own);
    }
    if (type == PDFObj::kDict) {
      const PDFObj& names = own.DictGet("ColorSpace"_pdf);
      if (HasShortSpaceName(names)) shortNames.Add(names);
      const PDFObj& named = own.DictGet("Pattern"_pdf);
      if (named.GetType() == PDFObj::kDict) patterns.Add(named);
    }
    if (type == PDFObj::kDict && own.DictGet("S"_pdf).GetType() == PDFObj::kName) {
      const PDFObj mask = own.DictGet("G"_pdf);
      if (mask.IsRef()) softMasks_.insert(mask.GetObjNum());
    }
    return true;
  }

  // Forms that are mixed in a space of their own. That of a soft mask says how light it is.
  BVArray<PDFObj> GetGroups() const {
    BVArray<PDFObj> groups;
    for (const PDFObj& form : groups_) {
      if (!softMasks_.contains(form.GetObjNum())) groups.Add(form);
    }
    return groups;
  }

  BVArray<PDFObj> spaces;       // with named inks
  BVArray<PDFObj> layered;      // forms and annotations that name their layer
  BVArray<PDFObj> memberships;  // of layers that an expression combines
  BVArray<PDFObj> shortNames;   // resources that name colour spaces like those of inline images
  BVArray<PDFObj> images, tiles;
  BVArray<PDFObj> planes;    // gradients with a colour for each place, as browsers write them
  BVArray<PDFObj> patterns;  // lists of them in resources

 private:
  void AddGroup(const PDFObj& form) {
    const PDFObj group = form.DictGet("Group"_pdf);
    if (group.GetType() == PDFObj::kDict && !group.DictGet("CS"_pdf).IsNull()) groups_.Add(form);
  }

  BVArray<PDFObj> groups_;
  std::set<u32> softMasks_;
};

namespace {

bool IsLight(const PDFObj& page) {
  constexpr i64 kFewBytes = 1 << 14;  // packed
  const PDFObj resources = GetPDFPageAttribute(page, "Resources"_pdf);
  i64 size = 0;
  for (const PDFObj& content : GetPDFPageStreams(page.DictGet("Contents"_pdf))) {
    size += content.DictGetInt("Length"_pdf, kFewBytes);
  }
  return size < kFewBytes && resources.DictGet("XObject"_pdf).IsNull() &&
         resources.DictGet("Pattern"_pdf).IsNull() && resources.DictGet("Shading"_pdf).IsNull();
}

// Beside what Ghostscript prints with the plates of CMYK, which it knows by these names alone.
bool HasSpotInks(const PDFObj& space) {
  const BVArray<BVString> names = GetPDFInkNames(space);
  return std::any_of(names.begin(), names.end(), [](const BVString& name) {
    constexpr const char* kProcess[] = {"Cyan", "Magenta", "Yellow", "Black", "All", "None"};
    return std::none_of(std::begin(kProcess), std::end(kProcess),
                        [&name](const char* known) { return name == known; });
  });
}

// Ghostscript draws the whole media box, but paints inside the crop box alone.
bool ShowBleed(const PDFObj& page) {
  const PDFObj sheet = GetPDFPageAttribute(page, "MediaBox"_pdf);
  if (PDFObj::Equals(GetPDFPageAttribute(page, "CropBox"_pdf), sheet)) return false;
  page.DictSet("CropBox"_pdf, sheet);
  return true;
}

// Ghostscript draws none without a matrix, nor where their programs leave more on the stack than
// they should, as those of browsers do, and it says nothing.
bool HelpWithPlanes(PDFDoc& document, const BVArray<PDFObj>& planes) {
  constexpr i32 kProgram = 4;
  i64 effort = 800000000;  // some seconds
  const BVPtr<BVTrafoList> sameColors = BVNew<BVTrafoList>();
  for (const PDFObj& plane : planes) {
    if (plane.DictGet("Matrix"_pdf).IsNull()) {
      plane.DictSet("Matrix"_pdf, document.ParseString("[1 0 0 1 0 0]"));
    }
    TryPDFEntry([&] {
      const PDFObj space = plane.DictGet("ColorSpace"_pdf),
                   function = plane.DictGet("Function"_pdf);
      if (!function.DictGet("FunctionType"_pdf).IsIntValue(kProgram)) return;
      ConvertPDFFunctionShading(document, plane, space, space, sameColors.Get(), effort);
    });
  }
  return !planes.IsEmpty();
}

// Each sample becomes a square of so many, mixed with its neighbours but for edges: beside them
// the color of what is transparent would show, which is black.
BVPtr<BVBuffer> EnlargeSamples(const BVBuffer& samples, i32 width, i32 height, i32 channels,
                               i32 factor) {
  constexpr i32 kEdge = 32;
  const BVPtr<BVBuffer> result = BVNew<BVBuffer>();
  const u64 size = u64{1} * width * height * channels * factor * factor;
  result->SetCapacity(size);
  result->SetSize(size);
  const u8* source = samples.GetData();
  u8* target = result->GetData();
  const i32 scale = 2 * factor, area = scale * scale;
  const auto findPlace = [&](i32 index, i32 count, i32& first, i32& next) {
    const i32 place = std::clamp(2 * index + 1 - factor, 0, scale * (count - 1));
    first = place / scale, next = std::min(first + 1, count - 1);
    return place % scale;
  };
  for (i32 y = 0; y < height * factor; ++y) {
    i32 top = 0, bottom = 0;
    const i32 down = findPlace(y, height, top, bottom);
    const u8 *upper = source + i64{top} * width * channels,
             *lower = source + i64{bottom} * width * channels;
    for (i32 x = 0; x < width * factor; ++x) {
      i32 left = 0, right = 0;
      const i32 across = findPlace(x, width, left, right);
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
  }
  return result;
}

// Ghostscript takes minutes for a gradient with many edges, whose table is fine: as an image it
// is drawn at once, if it need not interpolate. Null for any other pattern.
PDFObj MakeImageOfPlane(PDFDoc& document, const PDFObj& pattern) {
  constexpr i32 kFine = 100, kFactor = 4;
  constexpr u64 kMostBytes = 4000000;
  const bool isGradient = pattern.GetType() == PDFObj::kDict;
  const PDFObj plane = isGradient ? PDFObj(pattern.DictGet("Shading"_pdf)) : PDFObj();
  if (plane.GetType() != PDFObj::kDict || !plane.DictGet("ShadingType"_pdf).IsIntValue(1)) {
    return PDFObj();
  }
  const PDFObj table = plane.DictGet("Function"_pdf);
  if (table.GetType() != PDFObj::kStream || !table.DictGet("FunctionType"_pdf).IsIntValue(0)) {
    return PDFObj();
  }
  const BVVector size = PDFArrayToVector(table.DictGet("Size"_pdf), 2),
                 domain = PDFArrayToVector(plane.DictGet("Domain"_pdf), 4);
  if (std::min(size[0], size[1]) < kFine) return PDFObj();
  const PDFObj image = document.Duplicate(table);
  const i32 columns = static_cast<i32>(size[0]), rows = static_cast<i32>(size[1]),
            channels = table.DictGet("Range"_pdf).ArraySize() / 2;
  BVBuffer samples;
  ReadAll(table.OpenStream(PDFStream::kDecoded).Get(), samples, kMostBytes + 1);
  const bool isEnlarged = table.DictGet("BitsPerSample"_pdf).IsIntValue(8) &&
                          samples.GetSize() <= kMostBytes &&
                          samples.GetSize() == u64{1} * columns * rows * channels;
  if (isEnlarged) {
    image.SetStreamData(EnlargeSamples(samples, columns, rows, channels, kFactor), false);
  }
  image.DictSet("Subtype"_pdf, "Image"_pdf);
  image.DictSet("Width"_pdf, isEnlarged ? kFactor * columns : columns);
  image.DictSet("Height"_pdf, isEnlarged ? kFactor * rows : rows);
  image.DictSet("BitsPerComponent"_pdf, table.DictGet("BitsPerSample"_pdf));
  image.DictSet("ColorSpace"_pdf, plane.DictGet("ColorSpace"_pdf));
  image.DictSet(document.InternName("Interpolate"), !isEnlarged);
  // Its outer samples stand on the edges.
  const double width = domain[1] - domain[0], height = domain[3] - domain[2],
               stepX = width / (size[0] - 1), stepY = height / (size[1] - 1);
  const PDFObj tile = NewPDFContentStream(
      &document, BVString::Format("%.8g 0 0 %.8g %.8g %.8g cm /Plane Do", width + stepX,
                                  -height - stepY, domain[0] - stepX / 2, domain[3] + stepY / 2));
  const PDFMatrix matrix =
      ReadPDFMatrix(plane.DictGet("Matrix"_pdf)) * ReadPDFMatrix(pattern.DictGet("Matrix"_pdf));
  const auto set = [&](const char* key, const BVString& value) {
    tile.DictSet(document.InternName(key), document.ParseString(value));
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
  tile.DictGet("Resources"_pdf).DictGet("XObject"_pdf).DictSet(document.InternName("Plane"), image);
  return tile;
}

void DrawPlanesAsImages(PDFDoc& document, const BVArray<PDFObj>& lists) {
  struct Known {
    PDFObj pattern, image;  // the pattern is held, as another one could get its address
  };
  std::map<u64, Known> known;
  for (const PDFObj& patterns : lists) {
    for (i32 i = 0; i < patterns.DictSize(); ++i) {
      const PDFObj pattern = patterns.DictValueAt(i);
      Known& found = known[pattern.GetSameHash()];
      if (found.pattern.IsNull()) {
        found.pattern = pattern;
        TryPDFEntry([&] { found.image = MakeImageOfPlane(document, pattern); });
      }
      if (!found.image.IsNull()) patterns.DictSet(patterns.DictKeyAt(i), found.image);
    }
  }
}

}  // namespace

PDFRect GetSheet(const PDFObj& page) {
  constexpr double kWidth = 612, kHeight = 792;
  PDFRect sheet;
  TryPDFEntry([&] { sheet = PDFRect(GetPDFPageAttribute(page, "MediaBox"_pdf)); });
  return sheet.GetWidth() > 0 && sheet.GetHeight() > 0 ? sheet : PDFRect(0, 0, kWidth, kHeight);
}

// One that has nothing but opaque colours is drawn as far as it has any.
Source::Source(const Request& request, bool keepsAnnotations)
    : document_(BVNew<PDFDoc>()), special_(new SpecialObjects) {
  const BVFileSpec& file = request.input;
  document_->OpenAndRepair(BVNew<BVFile>(file, BVFile::kRead), PDFDoc::kByXrefOrScan);
  // Ghostscript does not decrypt functions that are not packed.
  bool isChanged = !document_->GetEncrypt().IsNull();
  // And it finds no page that stands in several places.
  isChanged |= SeparatePDFPages(document_.Get());
  info_.Analyze(document_);
  drawing.document = file;
  const double resolution = request.Get("--RasterResolution").ToDouble();
  if (resolution > 0) drawing.resolution = resolution;
  drawing.isSmooth = request.Get("--RasterSmooth").ToBool();
  drawing.spotColors = info_.GetInkColorSpace().GetChannelCount();
  drawing.isLight = std::all_of(GetPages().begin(), GetPages().end(), IsLight);
  FindSpecialObjects();
  const PDFObj tree = document_->GetRoot().DictGet("Pages"_pdf);
  if (tree.DictGetInt("Count"_pdf, -1) != GetPages().GetCount()) {
    UpdatePDFPageCount(tree);
    isChanged = true;
  }
  // What stands in front of the document could be a program to Ghostscript.
  isChanged |= BVFile(file, BVFile::kRead).ReadString(5) != "%PDF-";
  for (const PDFObj& page : GetPages()) {
    if (keepsAnnotations) isChanged |= RemovePDFAnnotations(document_.Get(), page, false);
    isChanged |= FitPixels(page);
    isChanged |= ShowBleed(page);
    const PDFObj turn = GetPDFPageAttribute(page, "Rotate"_pdf);
    if (turn.IsNull() || turn.IsIntValue(0)) continue;
    page.DictSet("Rotate"_pdf, 0);
    isChanged = true;
  }
  isChanged |= HideLayers();
  // By itself it puts all tiles on whole pixels: a page full of them differs at each resolution.
  const PDFAtom tilingType = document_->InternName("TilingType");
  for (const PDFObj& tile : special_->tiles) {
    constexpr i32 kNoDistortion = 2;
    tile.DictSet(tilingType, kNoDistortion);
    isChanged = true;
  }
  isChanged |= HelpWithPlanes(*document_, special_->planes);
  if (!special_->planes.IsEmpty()) DrawPlanesAsImages(*document_, special_->patterns);
  isChanged |= KeepInheritedColors(special_->GetGroups());
  isChanged |= NameInitialColors(*document_, GetPages());
  isChanged |= WidenLabRange(*document_, special_->images);
  if (!special_->shortNames.IsEmpty()) {
    RenameSpaces(*document_, GetPages(), special_->shortNames);
    isChanged = true;
  }
  ShortenInkNames();
  if (!isChanged && drawing.longInks.empty()) return;
  drawing.document = Save();
}

Source::~Source() = default;

BVFileSpec Source::Save() {
  const BVFileSpec file = NewFile(BVFileSpec::kPDF);
  BVFile output(file, BVFile::kWrite);
  document_->Save(&output, 0, true);
  output.Close();
  return file;
}

BVFileSpec Source::SaveParts(const std::vector<PagePart>& parts) {
  const PDFObj tree = document_->GetRoot().DictGet("Pages"_pdf), pages = PDFObj::NewArray();
  for (const auto& [number, box] : parts) {
    const PDFObj page = document_->AddObject(GetPages().GetAt(number - 1).Resolve().Clone());
    const BVVector corners(4, 0, box.GetLeft(), box.GetBottom(), box.GetRight(), box.GetTop());
    for (const PDFAtom key : {"MediaBox"_pdf, "CropBox"_pdf}) {
      page.DictSet(key, VectorToPDFArray(*document_, corners));
    }
    page.DictSet("Parent"_pdf, tree);
    pages.ArrayAppend(page);
  }
  tree.DictSet("Kids"_pdf, pages);
  tree.DictSet("Count"_pdf, pages.ArraySize());
  document_->RemoveUnusedObjects(true);
  return Save();
}

void Source::UseOutputIntent(const Request& request) {
  for (const auto& [option, type] :
       {std::pair{"--InkProfile", kColorCMYK}, {"--RGBProfile", kColorRGB}}) {
    const BVString profile = request.Get(option);
    if (profile.IsEmpty()) continue;
    drawing.profile = BVFileSpec(profile);
    drawing.profileType = type;
    return;
  }
  const BVProfileSpec intent = GetPDFXOutputProfile(document_.Get(), false, nullptr);
  if (!intent.HasProfile()) return;
  const BVPtr<BVICCProfile> profile = BVProfileSpec(intent).GetProfile();
  drawing.profile = NewFile(BVFileSpec::kProfile);
  drawing.profileType = profile->GetColorSpace();
  profile->WriteFile(drawing.profile);
}

BVFileSpec Source::NewFile(u32 kind) {
  const BVFileSpec file = BVFileSpec::MakeTemporary("QRUN", kind);
  files_.Add(file);
  return file;
}

// Ghostscript wants to know of large pages, and draws none that is smaller than a pixel or has no
// size. True for a page that was one.
bool Source::FitPixels(const PDFObj& page) {
  constexpr double kManyPixels = 1e9;  // four inks of them take 4 GB
  const double pixel = 72 / drawing.resolution / GetPDFPageUnit(document_.Get(), page);
  const PDFRect box = GetSheet(page);
  if (box.GetWidth() / pixel * box.GetHeight() / pixel > kManyPixels) drawing.isLarge = true;
  const double left = box.GetLeft(), bottom = box.GetBottom();
  const BVVector corners(4, 0, left, bottom, left + std::max(box.GetWidth(), pixel),
                         bottom + std::max(box.GetHeight(), pixel));
  PDFRect own;
  TryPDFEntry([&] { own = PDFRect(GetPDFPageAttribute(page, "MediaBox"_pdf)); });
  if (std::min(own.GetWidth(), own.GetHeight()) >= pixel) return false;
  page.DictSet("MediaBox"_pdf, VectorToPDFArray(*document_, corners));
  return true;
}

// Also where no page lists them, as in notes. What cannot be read may have some.
void Source::FindSpecialObjects() {
  const BVErrorProbe probe;
  document_->ClearVisitMarks();
  try {
    document_->EnumerateObjects(document_->GetRoot(), *special_, true);
    drawing.hasNamedInks = !special_->spaces.IsEmpty();
    drawing.hasSpotInks =
        std::any_of(special_->spaces.begin(), special_->spaces.end(), HasSpotInks);
  } catch (const BVError&) {
    for (const PDFObj& space : info_.GetColorSpaces()) special_->Visit(space);
    drawing.hasNamedInks = drawing.hasSpotInks = true;
  }
}

// Ghostscript draws forms and annotations on whatever layer they are, and knows no expressions.
bool Source::HideLayers() {
  bool isChanged = false;
  for (const PDFObj& object : special_->layered) {
    if (IsPDFOptionalContentOn(document_.Get(), object.DictGet("OC"_pdf))) continue;
    if (object.GetOwnType() == PDFObj::kDict) {
      object.DictSet("F"_pdf, kPDFHidden);
    } else {
      object.DictRemove("Filter"_pdf);
      object.SetStreamData(BVNew<BVBuffer>(), false);
    }
    isChanged = true;
  }
  const PDFObj groups = document_->GetRoot().DictGet("OCProperties"_pdf).DictGet("OCGs"_pdf);
  if (groups.GetType() != PDFObj::kArray || groups.ArraySize() == 0) return isChanged;
  const PDFObj& group = groups.ArrayAt(0);
  for (const PDFObj& membership : special_->memberships) {
    const bool isOn = IsPDFOptionalContentOn(document_.Get(), membership);
    const bool isGroupOn = IsPDFOptionalContentGroupOn(document_.Get(), group);
    membership.DictRemove("VE"_pdf);
    membership.DictSet("OCGs"_pdf, group);
    membership.DictSet("P"_pdf, document_->InternName(isOn == isGroupOn ? "AnyOn" : "AnyOff"));
    isChanged = true;
  }
  return isChanged;
}

// Ghostscript makes a file for each ink, named after it, where other letters than plain ones take
// three bytes.
void Source::ShortenInkNames() {
  constexpr i32 kMaxLength = 75;
  std::map<std::string, BVString> shortNames;
  const auto shorten = [&](const PDFObj& list, i32 index) {
    const PDFObj& ink = list.ArrayAt(index);
    if (ink.GetType() != PDFObj::kName || ink.GetName().GetLength() <= kMaxLength) return;
    const BVString name = PDFNameToString(ink.GetName());
    BVString& shortName = shortNames[name.CStr()];
    if (shortName.IsEmpty()) {
      shortName = BVString::Format("_BVINK_%d", static_cast<i32>(shortNames.size()));
      drawing.longInks[shortName.CStr()] = name;
    }
    list.ArraySet(index, document_->InternName(shortName));
  };
  for (const PDFObj& space : special_->spaces) {
    const PDFObj inks = space.ArrayAt(1);
    if (inks.GetType() != PDFObj::kArray) shorten(space, 1);
    for (i32 i = 0; inks.GetType() == PDFObj::kArray && i < inks.ArraySize(); ++i) shorten(inks, i);
  }
}
