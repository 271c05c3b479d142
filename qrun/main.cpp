// Draws the pages of a PDF document, or flattens the transparency in it, for the library that
// stands beside this program (src/convert/job/QRun.h):
//
//     qrun [options] --saveasimage IN.pdf OUT.tif
//     qrun [options] --reduce IN.pdf OUT.pdf
//
// docs/hosts.md lists the options that count. Others are accepted: they are meant for other
// programs that take the same command lines.
#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/core/Error.h"
#include "base/io/File.h"
#include "base/platform/Parallel.h"
#include "base/platform/System.h"
#include "color/space/ColorTypes.h"
#include "convert/job/PDFRasterizer.h"
#include "convert/job/RasterPDF.h"
#include "convert/pdf/OpaqueColors.h"
#include "convert/pdf/PagePaint.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/OptionalContent.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/filter/FilterChain.h"
#include "pdf/object/ObjEnum.h"
#include "pdf/object/Vectors.h"
#include "qrun/Ghostscript.h"
#include "qrun/GroupColors.h"
#include "qrun/LabImages.h"
#include "qrun/PageCover.h"
#include "qrun/SpaceNames.h"

namespace {

struct Request {
  // With their "-" or "--": configurations, which may come from elsewhere, choose those with one.
  std::map<std::string, BVString> options;
  std::string task;  // the last of them, before the files
  BVFileSpec input, output;

  BVString Get(const char* name) const {
    const auto option = options.find(name);
    return option == options.end() ? BVString() : option->second;
  }
};

Request ReadRequest(int count, char** arguments) {
  Request request;
  int next = 1;
  for (; next < count && arguments[next][0] == '-'; ++next) {
    const std::string text = arguments[next];
    const size_t equals = text.find('=');
    request.task = text;
    if (equals != std::string::npos) {
      request.options[text.substr(0, equals)] = text.c_str() + equals + 1;
    } else if (text == "--reduce" || text == "--saveasimage") {
      ++next;
      break;
    }
  }
  if (next + 2 != count || (request.task != "--reduce" && request.task != "--saveasimage")) {
    throw std::runtime_error("qrun [options] --saveasimage|--reduce IN OUT");
  }
  const auto makeFile = [](const char* path) {
    return BVFileSpec(std::filesystem::absolute(path).c_str());
  };
  request.input = makeFile(arguments[next]);
  request.output = makeFile(arguments[next + 1]);
  return request;
}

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
    const bool isAnnotation = type == PDFObj::kDict && !own.DictGet("Rect"_pdf).IsNull();
    if ((isForm || isAnnotation) && !own.DictGet("OC"_pdf).IsNull()) layered.Add(own);
    if (type == PDFObj::kDict && own.DictGet("VE"_pdf).GetType() == PDFObj::kArray) {
      memberships.Add(own);
    }
    if (type == PDFObj::kDict) {
      const PDFObj& names = own.DictGet("ColorSpace"_pdf);
      if (HasShortSpaceName(names)) shortNames.Add(names);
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
  BVArray<PDFObj> images;

 private:
  void AddGroup(const PDFObj& form) {
    const PDFObj group = form.DictGet("Group"_pdf);
    if (group.GetType() == PDFObj::kDict && !group.DictGet("CS"_pdf).IsNull()) groups_.Add(form);
  }

  BVArray<PDFObj> groups_;
  std::set<u32> softMasks_;
};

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

// The document as Ghostscript is to draw it: with all its pages, and each of them upright, since
// its image is put into the page, which is then turned. What the page keeps beside the image is not
// drawn.
class Source {
 public:
  // One that has nothing but opaque colours is drawn as far as it has any.
  Source(const Request& request, bool keepsAnnotations, bool isOpaque = false)
      : document_(BVNew<PDFDoc>()) {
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
      if (isOpaque) places_.push_back(CropToOpaqueColors(*document_, page, drawing.resolution));
      isChanged |= isOpaque;
      isChanged |= FitPixels(page);
      const PDFObj turn = GetPDFPageAttribute(page, "Rotate"_pdf);
      if (turn.IsNull() || turn.IsIntValue(0)) continue;
      page.DictSet("Rotate"_pdf, 0);
      isChanged = true;
    }
    isChanged |= HideLayers();
    isChanged |= KeepInheritedColors(special_.GetGroups());
    isChanged |= NameInitialColors(*document_, GetPages());
    isChanged |= WidenLabRange(*document_, special_.images);
    if (!special_.shortNames.IsEmpty()) {
      RenameSpaces(*document_, GetPages(), special_.shortNames);
      isChanged = true;
    }
    ShortenInkNames();
    if (!isChanged && drawing.longInks.empty()) return;
    drawing.document = NewFile(BVFileSpec::kPDF);
    BVFile output(drawing.document, BVFile::kWrite);
    document_->Save(&output, 0, true);
    output.Close();
  }

  const BVArray<PDFObj>& GetPages() const { return info_.GetPages(); }
  std::vector<PagePlace> GetPlaces(const BVArray<i32>& pages) const {
    std::vector<PagePlace> places;
    for (const i32 page : pages) places.push_back(places_.at(static_cast<size_t>(page - 1)));
    return places;
  }

  // Colours are drawn as on the press or screen that the document is for, which the caller may know
  // better than the document.
  void UseOutputIntent(const Request& request) {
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

  // Numbers of the pages that do not print as they are. On those in `overprinting` overprint counts
  // in any case.
  BVArray<i32> FindPagesToFlatten(bool keepsOverprint, const BVArray<i32>& overprinting) const {
    BVArray<i32> found;
    for (i32 i = 0; i < GetPages().GetCount(); ++i) {
      PDFInfo page;
      page.AnalyzePage(document_, GetPages()[i]);
      if (page.HasTransparency() || (!keepsOverprint && page.HasOverprint()) ||
          overprinting.Find(i + 1) >= 0) {
        found.Add(i + 1);
      }
    }
    return found;
  }

  // Whether groups may change what these pages paint.
  bool HasGroups(const BVArray<i32>& pages) const {
    return !special_.GetGroups().IsEmpty() ||
           std::any_of(pages.begin(), pages.end(),
                       [this](i32 page) { return IsMixedByGroup(page); });
  }

  // Of a page that has a space of its own for that.
  bool IsMixedByGroup(i32 page) const {
    const PDFObj group = GetPages()[page - 1].DictGet("Group"_pdf);
    return group.GetType() == PDFObj::kDict && !group.DictGet("CS"_pdf).IsNull();
  }

  // A document where these pages paint nothing else, and where what is left of them lies.
  std::pair<BVFileSpec, std::vector<PagePlace>> SaveOpaqueColors(const BVArray<i32>& pages,
                                                                 OpaqueColors colors,
                                                                 bool keepsGroups) {
    std::vector<PagePlace> places;
    const BVPtr<PDFDoc> copy = BVNew<PDFDoc>();
    copy->OpenAndRepair(BVNew<BVFile>(drawing.document, BVFile::kRead), PDFDoc::kByXrefOrScan);
    const BVArray<PDFObj> all = GetPDFPages(copy.Get());
    for (const i32 page : pages) {
      LeaveOpaqueColors(*copy, all[page - 1], colors, keepsGroups);
      places.push_back(CropToOpaqueColors(*copy, all[page - 1], drawing.resolution));
    }
    const BVFileSpec file = NewFile(BVFileSpec::kPDF);
    BVFile output(file, BVFile::kWrite);
    copy->Save(&output);
    output.Close();
    return {file, places};
  }

  BVFileSpec NewFile(u32 kind) {
    const BVFileSpec file = BVFileSpec::MakeTemporary("QRUN", kind);
    files_.Add(file);
    return file;
  }
  BVArray<BVFileSpec> NewImages(i32 count) {
    BVArray<BVFileSpec> images;
    for (i32 i = 0; i < count; ++i) images.Add(NewFile(BVFileSpec::kTIFF));
    return images;
  }

  PageDrawing drawing;

 private:
  // Ghostscript wants to know of large pages, and draws none that is smaller than a pixel. True for
  // a page that was one.
  bool FitPixels(const PDFObj& page) {
    constexpr double kManyPixels = 1e9;  // four inks of them take 4 GB
    const BVErrorProbe probe;
    try {
      const PDFRect box(GetPDFPageAttribute(page, "MediaBox"_pdf));
      const double pixel = 72 / drawing.resolution / GetPDFPageUnit(document_.Get(), page);
      if (box.GetWidth() / pixel * box.GetHeight() / pixel > kManyPixels) drawing.isLarge = true;
      if (!box.IsSet() || std::min(box.GetWidth(), box.GetHeight()) >= pixel) return false;
      const double left = box.GetLeft(), bottom = box.GetBottom();
      const BVVector corners(4, 0, left, bottom, left + std::max(box.GetWidth(), pixel),
                             bottom + std::max(box.GetHeight(), pixel));
      page.DictSet("MediaBox"_pdf, VectorToPDFArray(*document_, corners));
      return true;
    } catch (const BVError&) {
      return false;  // it takes a usual sheet then
    }
  }

  // Also where no page lists them, as in notes. What cannot be read may have some.
  void FindSpecialObjects() {
    const BVErrorProbe probe;
    document_->ClearVisitMarks();
    try {
      document_->EnumerateObjects(document_->GetRoot(), special_, true);
      drawing.hasNamedInks = !special_.spaces.IsEmpty();
    } catch (const BVError&) {
      for (const PDFObj& space : info_.GetColorSpaces()) special_.Visit(space);
      drawing.hasNamedInks = true;
    }
  }

  // Ghostscript draws forms and annotations on whatever layer they are, and knows no expressions.
  bool HideLayers() {
    bool isChanged = false;
    for (const PDFObj& object : special_.layered) {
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
    for (const PDFObj& membership : special_.memberships) {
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
  void ShortenInkNames() {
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
    for (const PDFObj& space : special_.spaces) {
      const PDFObj inks = space.ArrayAt(1);
      if (inks.GetType() != PDFObj::kArray) shorten(space, 1);
      for (i32 i = 0; inks.GetType() == PDFObj::kArray && i < inks.ArraySize(); ++i)
        shorten(inks, i);
    }
  }

  BVPtr<PDFDoc> document_;
  PDFInfo info_;
  SpecialObjects special_;
  std::vector<PagePlace> places_;
  BVFileRemover files_;
};

PageDrawing MakeRGBDrawing(const PageDrawing& drawing, const Request& request) {
  PageDrawing light = drawing;
  light.colorType = kColorRGB;
  light.drawnProfile = BVFileSpec();
  const BVString profile = request.Get("--RGBProfile");
  if (profile.IsEmpty()) return light;
  light.profile = BVFileSpec(profile);
  light.profileType = kColorRGB;
  return light;
}

PageDrawing MakeGrayDrawing(const PageDrawing& drawing) {
  PageDrawing gray = drawing;
  gray.colorType = kColorGray;
  gray.profile = gray.drawnProfile = BVFileSpec();
  return gray;
}

// Where pictures bring colours that the usual RGB does not hold.
PageDrawing MakeWideDrawing(const PageDrawing& light, const Request& request) {
  PageDrawing wide = light;
  const BVString profile = request.Get("--WideRGBProfile");
  if (!profile.IsEmpty()) wide.drawnProfile = BVFileSpec(profile);
  return wide;
}

// Images that lie over those of pages: what these paint in opaque colours of one kind, which the
// image of the whole page cannot tell, or not hold.
class Covers {
 public:
  struct Cover {
    BVFileSpec image;
    PageCover seen;  // without a stencil where the page shows nothing of it
  };

  // `whole` draws the pages themselves, `own` the covers, without groups that take colours away.
  Covers(Source& source, const BVArray<i32>& pages, OpaqueColors colors, PageDrawing whole,
         PageDrawing own, const BVArray<BVFileSpec>& images, std::vector<PageRun>& runs)
      : pages_(pages) {
    if (pages.IsEmpty()) return;
    const auto [document, places] = source.SaveOpaqueColors(pages, colors, false);
    whole.document = own.document = document;
    if (source.HasGroups(pages)) {
      whole.document = source.SaveOpaqueColors(pages, colors, true).first;
    }
    if (colors != OpaqueColors::kAny) whole.hasNamedInks = false;
    Draw(source, whole, own, images, places, runs);
  }
  // Of documents that paint nothing else.
  Covers(Source& source, const BVArray<i32>& pages, PageDrawing whole, const PageDrawing& own,
         const BVArray<BVFileSpec>& images, const std::vector<PagePlace>& places,
         std::vector<PageRun>& runs)
      : pages_(pages) {
    if (pages.IsEmpty()) return;
    whole.hasNamedInks = false;
    Draw(source, whole, own, images, places, runs);
  }

  // Once all is drawn.
  Cover Compare(i32 page, const BVFileSpec& image, Below below, CoverSize size,
                const BVFileSpec& model = BVFileSpec()) const {
    const OpaquePart* const part = Find(page);
    if (!part) return {};
    return {part->cover, CoverPage(image, *part, below, size, model)};
  }
  void PaintInto(i32 page, const BVFileSpec& image) const {
    if (const OpaquePart* const part = Find(page)) PaintCoverInto(image, *part);
  }
  void PrintBlack(i32 page, const BVFileSpec& image, const BVFileSpec& rgb = BVFileSpec()) const {
    if (const OpaquePart* const part = Find(page)) PrintBlackAlone(image, *part, rgb);
  }

 private:
  const OpaquePart* Find(i32 page) const {
    const i32 place = pages_.Find(page);
    return place < 0 ? nullptr : &parts_[static_cast<size_t>(place)];
  }

  void Draw(Source& source, const PageDrawing& whole, const PageDrawing& own,
            const BVArray<BVFileSpec>& images, const std::vector<PagePlace>& places,
            std::vector<PageRun>& runs) {
    const BVArray<BVFileSpec> parts = source.NewImages(pages_.GetCount());
    for (i32 i = 0; i < pages_.GetCount(); ++i) {
      parts_.push_back({parts[i], images.GetAt(i), places[static_cast<size_t>(i)]});
    }
    runs.push_back({whole, pages_, parts});
    runs.push_back({own, pages_, images});
  }

  BVArray<i32> pages_;
  std::vector<OpaquePart> parts_;
};

// Those of the pages that the list names, or the others.
BVArray<i32> Select(const BVArray<i32>& pages, const BVArray<i32>& list, bool isNamed) {
  BVArray<i32> some;
  for (const i32 page : pages) {
    if ((list.Find(page) >= 0) == isNamed) some.Add(page);
  }
  return some;
}

// What these pages paint in gray, as far as they are to have black for that.
Covers DrawBlack(const Request& request, Source& source, const PageDrawing& whole,
                 const BVArray<i32>& pages, std::vector<PageRun>& runs) {
  const BVArray<i32> black = Select(pages, BVArray<i32>(request.Get("--BlackPages")), true);
  const bool isNeutralBlack = request.Get("--NeutralIsBlack").ToBool();
  return Covers(source, black, isNeutralBlack ? OpaqueColors::kGrayAndNeutral : OpaqueColors::kGray,
                whole, MakeGrayDrawing(whole), source.NewImages(black.GetCount()), runs);
}

// Inks that would become others in groups of RGB, as far as these mix them with nothing.
Covers DrawInksApart(const Request& request, Source& source, const BVArray<i32>& drawnInInks,
                     std::vector<PageRun>& runs) {
  const BVArray<i32> pages =
      Select(drawnInInks, BVArray<i32>(request.Get("--InksInRGBPages")), true);
  return Covers(source, pages, OpaqueColors::kAny, source.drawing, source.drawing,
                source.NewImages(pages.GetCount()), runs);
}

// What pages paint in RGB, and nothing is mixed with. Where it became inks of a press, the document
// as it was before tells what of it is to be seen.
class PartsInRGB {
 public:
  PartsInRGB(const Request& request, Source& source, bool keepsAnnotations,
             const BVArray<i32>& pages, const PageDrawing& light, const BVArray<BVFileSpec>& images,
             std::vector<PageRun>& runs)
      : before_(pages.IsEmpty() ? nullptr : OpenBefore(request, source, keepsAnnotations)),
        pages_(pages),
        covers_(before_ ? *before_ : source, pages,
                request.Get("--MeasuredInRGB").ToBool() ? OpaqueColors::kRGBAndMeasured
                                                        : OpaqueColors::kRGB,
                before_ ? before_->drawing : source.drawing, light, images, runs) {
    if (!before_) return;
    models_ = before_->NewImages(pages.GetCount());
    runs.push_back({before_->drawing, pages, models_});
    black_.emplace(DrawBlack(request, *before_, before_->drawing, pages, runs));
  }

  Covers::Cover Compare(i32 page, const BVFileSpec& image, Below below, CoverSize size) const {
    const i32 place = before_ ? pages_.Find(page) : -1;
    if (place < 0) return covers_.Compare(page, image, below, size);
    black_->PrintBlack(page, models_[place]);
    return covers_.Compare(page, image, below, size, models_[place]);
  }

 private:
  static std::unique_ptr<Source> OpenBefore(const Request& request, const Source& source,
                                            bool keepsAnnotations) {
    const BVString file = request.Get("--RGBSource");
    if (file.IsEmpty()) return nullptr;
    Request own = request;
    own.input = BVFileSpec(file);
    std::unique_ptr<Source> before = std::make_unique<Source>(own, keepsAnnotations);
    before->drawing.colorType = source.drawing.colorType;
    before->drawing.showsOverprint = source.drawing.showsOverprint;
    before->drawing.profile = source.drawing.profile;
    before->drawing.profileType = source.drawing.profileType;
    return before;
  }

  std::unique_ptr<Source> before_;  // mostly null
  BVArray<i32> pages_;
  BVArray<BVFileSpec> models_;
  Covers covers_;
  std::optional<Covers> black_;  // what has become that in inks
};

// What pages in inks paint in Lab, and nothing is mixed with. They have inks for it, so that two
// documents tell: one in Lab, and one with these inks.
class PartsInLab {
 public:
  PartsInLab(const Request& request, Source& source, const BVArray<i32>& pages,
             const BVArray<BVFileSpec>& images, std::vector<PageRun>& runs)
      : inLab_(Open(request, "--Lab", pages)),
        inInks_(Open(request, "--LabInInks", pages)),
        covers_(source, pages, DrawInInks(source), DrawInLab(source), images,
                inLab_ ? inLab_->GetPlaces(pages) : std::vector<PagePlace>(), runs) {}

  Covers::Cover Compare(i32 page, const BVFileSpec& image, Below below, CoverSize size) const {
    const Covers::Cover cover = covers_.Compare(page, image, below, size);
    if (cover.seen.stencil) TurnIntoLab(cover.image);
    return cover;
  }

 private:
  static std::unique_ptr<Source> Open(Request request, const char* file,
                                      const BVArray<i32>& pages) {
    if (pages.IsEmpty()) return nullptr;
    request.input = BVFileSpec(request.Get(file));
    return std::make_unique<Source>(request, true, true);
  }
  PageDrawing DrawInInks(const Source& source) const {
    PageDrawing drawing = source.drawing;
    if (inInks_) drawing.document = inInks_->drawing.document;
    return drawing;
  }
  PageDrawing DrawInLab(const Source& source) const {
    PageDrawing drawing = source.drawing;
    if (!inLab_) return drawing;
    drawing.document = inLab_->drawing.document;
    drawing.colorType = drawing.profileType = kColorRGB;
    drawing.profile = inLab_->NewFile(BVFileSpec::kProfile);
    WriteWideRGBProfile(drawing.profile);
    return drawing;
  }

  std::unique_ptr<Source> inLab_, inInks_;  // null without pages
  Covers covers_;
};

void SaveAsImages(const Request& request) {
  Source source(request, false);
  PageDrawing& drawing = source.drawing;
  const PageDrawing light = MakeWideDrawing(MakeRGBDrawing(drawing, request), request);
  const BVString colors = request.Get("--ColorSpace");
  drawing.colorType = colors == "RGB" ? kColorRGB : colors == "GRAY" ? kColorGray : kColorCMYK;
  drawing.showsOverprint = request.Get("--SimulateOverprint").ToBool();
  if (request.Get("--SimulationProfile") == "OUTPUTINTENT") source.UseOutputIntent(request);

  const i32 pageCount = source.GetPages().GetCount(), page = request.Get("--Page").ToInt();
  const i32 first = std::max(page, 1), wanted = request.Get("--PageCount").ToInt();
  const i32 rest = pageCount - first + 1;
  const i32 count = page < 1 || wanted < 0 ? rest : std::max(wanted, 1);
  if (rest < 1 || count > rest) {
    throw std::runtime_error("the document has " + std::to_string(pageCount) + " pages");
  }
  BVArray<i32> pages;
  for (i32 i = 0; i < count; ++i) pages.Add(first + i);
  const BVArray<BVFileSpec> images = NumberPageImages(request.output, count);
  std::vector<PageRun> runs{{drawing, pages, images}};
  if (count != pageCount) return DrawPages(runs);
  const Covers black = DrawBlack(request, source, drawing, pages, runs);
  const BVArray<i32> whole(request.Get("--RGBPages")), partly(request.Get("--PartlyRGBPages"));
  const Covers inks = DrawInksApart(request, source, Select(pages, whole, false), runs);
  if (!request.options.contains("--RGBImages")) {
    DrawPages(runs);
    for (const i32 number : pages) {
      black.PrintBlack(number, images.GetAt(number - 1));
      inks.PaintInto(number, images.GetAt(number - 1));
    }
    return;
  }

  // RGB gets images of its own, white where the image in inks is to be seen.
  const BVArray<BVFileSpec> all = NumberPageImages(BVFileSpec(request.Get("--RGBImages")), count);
  const BVArray<BVFileSpec> allInLab =
      NumberPageImages(BVFileSpec(request.Get("--LabImages")), count);
  const auto choose = [](const BVArray<BVFileSpec>& files, const BVArray<i32>& some) {
    BVArray<BVFileSpec> chosen;
    for (const i32 number : some) chosen.Add(files.GetAt(number - 1));
    return chosen;
  };
  runs.push_back({light, whole, choose(all, whole)});
  const PartsInRGB parts(request, source, false, partly, light, choose(all, partly), runs);
  BVArray<i32> wide;
  for (const i32 number : Select(whole, BVArray<i32>(request.Get("--WidePages")), true)) {
    if (source.IsMixedByGroup(number)) wide.Add(number);
  }
  const Covers wideColors(source, wide, OpaqueColors::kRGB, light, light,
                          source.NewImages(wide.GetCount()), runs);
  const BVArray<i32> withLab = Select(BVArray<i32>(request.Get("--LabPages")), whole, false);
  const PartsInLab labParts(request, source, withLab, choose(allInLab, withLab), runs);
  DrawPages(runs);
  for (const i32 number : pages) {
    wideColors.PaintInto(number, all.GetAt(number - 1));
    const bool isInRGB = whole.Find(number) >= 0;
    black.PrintBlack(number, images.GetAt(number - 1),
                     isInRGB ? all.GetAt(number - 1) : BVFileSpec());
  }
  for (const i32 number : pages) {
    const BVFileSpec& image = images.GetAt(number - 1);
    for (const Covers::Cover& cover :
         {parts.Compare(number, image, Below::kStays, CoverSize::kPage),
          labParts.Compare(number, image, Below::kStays, CoverSize::kPage)}) {
      if (cover.image.HasName() && !cover.seen.stencil) BVSystem::DeleteFile(cover.image);
    }
    inks.PaintInto(number, image);
  }
}

void Reduce(const Request& request) {
  Source source(request, true);
  const auto getPages = [&](const char* option) { return BVArray<i32>(request.Get(option)); };
  const BVArray<i32> pages =
      request.options.contains("--Pages")
          ? getPages("--Pages")
          : source.FindPagesToFlatten(request.Get("-PreserveOverprinting").ToBool(),
                                      getPages("--OverprintPages"));
  if (pages.IsEmpty()) return BVSystem::CopyFile(request.input, request.output);
  const BVString press = request.Get("--InkProfile");
  RasterPDF result(request.input,
                   press.IsEmpty() ? BVProfileSpec() : BVProfileSpec(BVFileSpec(press)));
  const PageDrawing light = MakeRGBDrawing(source.drawing, request),
                    wide = MakeWideDrawing(light, request);
  source.UseOutputIntent(request);

  // By now all on a page is in one kind of colour.
  BVArray<i32> inRGB, inGray;
  for (const i32 page : pages) {
    const PDFPagePaint paint = LookAtPDFPagePaint(source.GetPages()[page - 1]);
    if (!paint.hasOtherColors) (paint.hasRGB ? inRGB : inGray).Add(page);
  }
  const BVArray<i32> inInks = Select(Select(pages, inRGB, false), inGray, false),
                     partly = Select(inInks, getPages("--PartlyRGBPages"), true);
  const BVArray<BVFileSpec> images = source.NewImages(pages.GetCount());
  std::vector<PageRun> runs;
  const auto draw = [&](const PageDrawing& drawing, const BVArray<i32>& some) {
    PageRun run{drawing, some, {}};
    for (const i32 page : some) run.images.Add(images[pages.Find(page)]);
    runs.push_back(run);
  };
  draw(light, inRGB);
  draw(MakeGrayDrawing(source.drawing), inGray);
  draw(source.drawing, inInks);
  const BVArray<i32> widePages = Select(inRGB, getPages("--WidePages"), true);
  const PartsInRGB colors(request, source, true, partly, wide, source.NewImages(partly.GetCount()),
                          runs);
  const Covers wideColors(source, widePages, OpaqueColors::kRGB, light, wide,
                          source.NewImages(widePages.GetCount()), runs),
      blackOverRGB = DrawBlack(request, source, light, inRGB, runs),
      blackInInks = DrawBlack(request, source, source.drawing, inInks, runs);
  const BVArray<i32> withLab = Select(inInks, getPages("--LabPages"), true);
  const PartsInLab lab(request, source, withLab, source.NewImages(withLab.GetCount()), runs);
  const Covers inks = DrawInksApart(request, source, inInks, runs);
  DrawPages(runs);

  // On the way to a screen, or from one, gray is not the ink.
  const bool isGrayInk = source.drawing.profileType != kColorRGB;
  constexpr size_t kInLab = 4;
  std::vector<std::array<Covers::Cover, kInLab + 1>> covers(static_cast<size_t>(pages.GetCount()));
  ParallelFor(pages.GetCount(), 1, [&](i64 i, i64, i32) {
    const i32 page = pages[static_cast<i32>(i)];
    const BVFileSpec& image = images[static_cast<i32>(i)];
    if (isGrayInk) blackInInks.PrintBlack(page, image);
    const auto compare = [&](const auto& parts, Below below) {
      return parts.Compare(page, image, below, CoverSize::kSeen);
    };
    covers[static_cast<size_t>(i)] = {
        compare(colors, Below::kGoes), compare(wideColors, Below::kStays),
        compare(blackOverRGB, Below::kStays),
        isGrayInk ? Covers::Cover() : compare(blackInInks, Below::kStays),
        compare(lab, Below::kGoes)};
    inks.PaintInto(page, image);
  });
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    result.ReplacePage(pages[i] - 1, images[i]);
    for (size_t kind = 0; kind <= kInLab; ++kind) {
      const Covers::Cover& cover = covers[static_cast<size_t>(i)][kind];
      if (!cover.seen.stencil) continue;
      if (kind == kInLab) result.TakeRGBForLab();
      result.CoverPage(pages[i] - 1, cover.image, *cover.seen.stencil, cover.seen.place);
    }
  }
  result.SaveTo(request.output);
}

// To where the caller wants to read it.
void Say(const Request& request, const std::string& text) {
  const BVString file = request.Get("--redirectoutput"), log = request.Get("--debugfile");
  if (file.IsEmpty()) {
    std::fputs(text.c_str(), stdout);
  } else {
    std::ofstream(file.CStr()) << text;
  }
  if (!log.IsEmpty()) {
    constexpr u64 kMaxSize = 1 << 20;
    std::error_code missing;
    const bool isLong = std::filesystem::file_size(log.CStr(), missing) > kMaxSize && !missing;
    std::ofstream(log.CStr(), isLong ? std::ios::trunc : std::ios::app)
        << request.input.GetPath().CStr() << "\n"
        << text;
  }
}

}  // namespace

int main(int count, char** arguments) {
  Request request;
  std::string fault;
  try {
    request = ReadRequest(count, arguments);
    RegisterPDFFilters();
    RegisterJPXFilters();
    request.task == "--reduce" ? Reduce(request) : SaveAsImages(request);
  } catch (const BVError& error) {
    fault = error.GetText();
  } catch (const std::exception& error) {
    fault = error.what();
  }
  Say(request, fault.empty() ? "" : "Error: " + fault + "\n");
  return fault.empty() ? 0 : 1;
}
