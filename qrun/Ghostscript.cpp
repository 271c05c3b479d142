#include "qrun/Ghostscript.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>
#include <tiff.h>
#include <vector>

#include "base/core/Error.h"
#include "base/io/TemporaryFolder.h"
#include "base/platform/Parallel.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "color/space/ColorTypes.h"
#include "image/codec/PixMapTiff.h"

namespace {

constexpr i32 kUsualSpotColors = 10, kMostSpotColors = 60;  // of Ghostscript

[[noreturn]] void Fail(const BVString& text) {
  throw std::runtime_error(text.CStr());
}

// Another page may do better.
class PageRefused : public std::runtime_error {
 public:
  explicit PageRefused(const BVString& text) : std::runtime_error(text.CStr()) {}
};

// "%2F" is "/": Ghostscript writes so what no file name may hold.
BVString Unescape(const BVString& text) {
  BVString plain;
  for (i32 i = 0; i < text.GetLength(); ++i) {
    const BVString digits = text.Mid(i + 1, 2);
    const bool isEscape = text.GetAt(i) == '%' && digits.GetLength() == 2 &&
                          digits.FilterChars("0123456789ABCDEFabcdef") == digits;
    plain += isEscape ? digits.FromHex() : text.Mid(i, 1);
    if (isEscape) i += 2;
  }
  return plain;
}

// The files of one run. Ghostscript may read and write all that lies in the temporary folder, so it
// gets one where nothing else is.
class WorkFiles {
 public:
  WorkFiles() : folder_("PAGES") {}

  const BVFileSpec& GetFolder() const { return folder_.GetSpec(); }
  // Where "%d" becomes the number of the page within the run.
  BVString GetPattern() const { return GetFolder().GetPath().Replace("%", "%%") + "/page_%d.tif"; }
  BVFileSpec GetPage(i32 number) const {
    return folder_.GetFile(BVString::Format("page_%d.tif", number));
  }
  // Each plate by the name of its ink, CMYK first.
  std::vector<std::pair<BVString, BVFileSpec>> GetPlates(i32 number) const {
    const std::string start = BVString::Format("page_%d(", number).CStr(), end = ").tif";
    std::vector<platform::FolderEntry> entries;
    platform::ListFolder(GetFolder().GetPath().CStr(), &entries);
    std::sort(entries.begin(), entries.end(),
              [](const auto& a, const auto& b) { return a.name < b.name; });
    std::vector<std::pair<BVString, BVFileSpec>> plates(4);
    for (const auto& [name, status] : entries) {
      if (name.size() < start.size() + end.size() || name.compare(0, start.size(), start) != 0 ||
          name.compare(name.size() - end.size(), end.size(), end) != 0) {
        continue;
      }
      const std::string ink = name.substr(start.size(), name.size() - start.size() - end.size());
      const BVInkColorSpace process = BVInkColorSpace::MakeCMYK();
      i32 place = 0;
      while (place < 4 && !(process.GetChannelName(place) == ink.c_str())) ++place;
      if (place == 4) plates.emplace_back();
      auto& plate = place < 4 ? plates[static_cast<size_t>(place)] : plates.back();
      plate = {Unescape(ink.c_str()), folder_.GetFile(name.c_str())};
    }
    return plates;
  }

 private:
  const BVTemporaryFolder folder_;
};

// Each ink gets a file of its own only where there may be others than CMYK, or fewer: that takes
// four times as long.
bool HasPlates(const PageDrawing& drawing) {
  if (drawing.colorType == kColorRGB || drawing.colorType == kColorGray) return false;
  const bool mayBeCMYK = drawing.hasCMYK && !drawing.pressInks.GetChannelCount();
  return drawing.hasNamedInks && (drawing.hasSpotInks || !mayBeCMYK);
}

BVArray<BVString> MakeCommand(const PageDrawing& drawing, const BVArray<i32>& pages,
                              const BVString& output) {
  const bool isRGB = drawing.colorType == kColorRGB, isGray = drawing.colorType == kColorGray;
  BVArray<BVString> command{"gs", "-dSAFER", "-dBATCH", "-dNOPAUSE", "-sCompression=pack"};
  command.Add(BVString("-sDEVICE=") + (isRGB                ? "tiff24nc"
                                       : isGray             ? "tiffgray"
                                       : HasPlates(drawing) ? "tiffsep"
                                                            : "tiff32nc"));
  // By itself it gives each row a strip of its own, which takes half as long again.
  command.Add("-dMaxStripSize=262144");
  // It draws pages in bands, of 4 MB by itself, and mixes each group anew for all of them. Where
  // there are few, larger ones only take longer.
  constexpr double kFewBands = 150;  // dpi
  if (!drawing.isLight && drawing.resolution > kFewBands) command.Add("-dBufferSpace=8000000");
  if (drawing.isLarge) command.Add("-dUseBigTIFF");  // which fewer programs read
  command.Add(BVString::Format("-r%g", drawing.resolution));
  command.Add("-sPageList=" + BVString::IntArrayToString(pages).ReplaceChar(' ', ','));
  if (drawing.isSmooth) {
    command.Add("-dTextAlphaBits=4");
    command.Add("-dGraphicsAlphaBits=4");
  }
  if ((isRGB || isGray) && drawing.showsOverprint) command.Add("-dOverprint=/simulate");
  // On small pages that are drawn at once, not in bands, it loses transparent spot colours.
  if (HasPlates(drawing)) command.Add("-dMaxBitmap=0");
  if (drawing.spotColors > kUsualSpotColors) {
    command.Add(BVString::Format("-dMaxSpots=%d", std::min(drawing.spotColors, kMostSpotColors)));
  }
  if (drawing.profile.HasName()) {
    const u32 type = drawing.profileType;
    const u32 outputType = isRGB || isGray ? drawing.colorType : kColorCMYK;
    const BVString path = drawing.profile.GetPath();
    if (type == outputType) command.Add("-sOutputICCProfile=" + path);
    const char* const kind = type == kColorCMYK   ? "CMYK"
                             : type == kColorRGB  ? "RGB"
                             : type == kColorGray ? "Gray"
                                                  : nullptr;
    if (kind) command.Add(BVString("-sDefault") + kind + "Profile=" + path);
  }
  command.Add("-sOutputFile=" + output);
  if (drawing.hasExactLines) {
    for (const char* part : {"-c", "{0 0 .setfilladjust2} stopped {clear} if", "-f"}) {
      command.Add(part);
    }
  }
  command.Add(drawing.document.GetPath());
  return command;
}

// What tells of damage, among lines about each page and font.
BVString FindFault(const BVString& text) {
  for (const BVString& line : text.SplitAt('\n')) {
    for (const char* fault : {"Error", "Unrecoverable", "Max spot colorants"}) {
      if (line.Find(fault) >= 0 && line.Find("Loading ") != 0) return text.Mid(text.Find(line));
    }
  }
  return BVString();
}

// Ghostscript ends well, too, when it could draw nothing: only its words tell. Answers what it says
// of parts that it left out.
BVString RunGhostscript(const BVArray<BVString>& command, const BVFileSpec& folder) {
  constexpr u64 kLeastRoom = 1 << 20;
  BVBuffer output;
  u32 code = 0;
  try {
    code = BVSystem::RunProcess(command, BVFileSpec(), &output, -1, BVSystem::kKeepSession, nullptr,
                                nullptr, folder);
  } catch (const BVError& error) {
    if (BVString(error.GetMessage()).Find("System error: 2 ") < 0) throw;
    Fail("Ghostscript is missing: install the package \"ghostscript\"");
  }
  const BVString text = output.GetString();
  const BVString start = "errors were encountered at least once while processing this file:";
  const i32 summary = text.Find(start);
  const BVString fault = FindFault(text.Mid(0, summary));
  if (code || !fault.IsEmpty()) {
    if (std::filesystem::space(folder.GetPath().CStr()).available < kLeastRoom) {
      Fail("No room is left in " + folder.GetPath());
    }
    throw PageRefused(fault.IsEmpty() ? BVString::Format("Ghostscript ends with %u", code)
                                      : "Ghostscript says: " + fault.TrimChars());
  }
  if (summary < 0) return BVString();
  const BVString list = text.Mid(summary + start.GetLength());
  return list.Mid(0, list.Find("\n\n")).TrimChars();
}

using Plates = std::vector<std::pair<BVString, BVFileSpec>>;

bool IsBlank(const BVFileSpec& plate) {
  BVPixMapTiff image;
  image.OpenForStreaming(plate);
  if (!image.codec.isStreamed) image.ReadStreamRest();
  for (i32 y = 0; y < image.GetHeight(); ++y) {
    const u8* const row = image.GetRow(y);
    if (std::any_of(row, row + image.GetWidth(), [](u8 ink) { return ink > 0; })) return false;
  }
  return true;
}

// A press may have none of the inks of CMYK, for which there are plates in any case.
Plates DropBlankPlates(const Plates& plates) {
  Plates others;
  for (const auto& plate : plates) {
    if (!IsBlank(plate.second)) others.push_back(plate);
  }
  return others.empty() ? plates : others;
}

// Plates that a page lacks have no file in what this and the next one answer.
Plates ArrangeForPress(const Plates& plates, const BVInkColorSpace& press) {
  Plates arranged;
  for (const BVString& ink : press.GetChannelNames()) arranged.emplace_back(ink, BVFileSpec());
  for (const auto& plate : plates) {
    const i32 place = press.FindChannel(plate.first);
    if (place >= 0) {
      arranged[static_cast<size_t>(place)].second = plate.second;
    } else if (!BVInkColorSpace::IsCMYKChannelName(plate.first) || !IsBlank(plate.second)) {
      arranged.push_back(plate);
    }
  }
  const bool isEmpty = std::none_of(arranged.begin(), arranged.end(),
                                    [](const auto& plate) { return plate.second.HasName(); });
  if (isEmpty) arranged.front().second = plates.front().second;  // as blank, and tells the size
  return arranged;
}

Plates ArrangePlates(const Plates& plates, const PageDrawing& drawing) {
  if (drawing.pressInks.GetChannelCount()) return ArrangeForPress(plates, drawing.pressInks);
  const Plates used =
      drawing.hasCMYK || drawing.inkSpaces.empty() ? plates : DropBlankPlates(plates);
  Plates best;
  for (const BVArray<BVString>& inks : drawing.inkSpaces) {
    if (!best.empty() && static_cast<size_t>(inks.GetCount()) >= best.size()) continue;
    Plates arranged;
    for (const BVString& ink : inks) arranged.emplace_back(ink, BVFileSpec());
    const bool holdsAll = std::all_of(used.begin(), used.end(), [&](const auto& plate) {
      const i32 place = inks.Find(plate.first);
      if (place >= 0) arranged[static_cast<size_t>(place)].second = plate.second;
      return place >= 0;
    });
    if (holdsAll) best = arranged;
  }
  return best.empty() ? plates : best;
}

void JoinPlates(const Plates& plates, double resolution, const BVFileSpec& file) {
  std::vector<BVPtr<BVPixMapTiff>> sources;  // null for a blank plate
  BVInkColorSpace inks;
  for (const auto& [ink, plate] : plates) {
    inks.AddChannel(ink);
    sources.emplace_back();
    if (!plate.HasName()) continue;
    sources.back() = BVNew<BVPixMapTiff>();
    sources.back()->OpenForStreaming(plate);
    if (!sources.back()->codec.isStreamed) sources.back()->ReadStreamRest();
  }
  const BVPixMapTiff& first =
      **std::find_if(sources.begin(), sources.end(), [](const auto& source) { return !!source; });
  const i32 width = first.GetWidth(), height = first.GetHeight();
  BVPixMapTiff joined;
  joined.SetFileSpec(file);
  joined.SetKeepExtraChannels(true);
  joined.SetChannelNames(inks);
  joined.SetFlags(COMPRESSION_PACKBITS);
  joined.SetResolutionX(resolution);
  joined.SetResolutionY(resolution);
  joined.BeginStreamWrite(width, height, inks.GetColorType(), BVPixMap::k8Bits);
  const size_t count = sources.size();
  std::vector<u8> row(static_cast<size_t>(width) * count);
  for (i32 y = 0; y < height; ++y) {
    for (size_t ink = 0; ink < count; ++ink) {
      if (!sources[ink]) continue;
      const u8* from = sources[ink]->GetRow(y);
      for (u8* to = row.data() + ink; to < row.data() + row.size(); to += count) *to = *from++;
    }
    joined.WriteStreamRows(1, row.data());
  }
  joined.FinishStreamWrite();
}

// As RunGhostscript.
BVString DrawInOneRun(const PageDrawing& drawing, const BVArray<i32>& pages,
                      const BVFileSpec* images) {
  const WorkFiles files;
  const BVString leftOut =
      RunGhostscript(MakeCommand(drawing, pages, files.GetPattern()), files.GetFolder());
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    const BVFileSpec page = files.GetPage(i + 1);
    if (!BVSystem::FileExists(page)) {
      throw PageRefused(BVString::Format("Ghostscript did not draw page %d", pages[i]));
    }
    if (!HasPlates(drawing)) {
      BVSystem::CopyFile(page, images[i]);
    } else {
      auto plates = files.GetPlates(i + 1);
      for (auto& [ink, plate] : plates) {
        const auto known = drawing.longInks.find(ink.CStr());
        if (known != drawing.longInks.end()) ink = known->second;
      }
      JoinPlates(ArrangePlates(plates, drawing), drawing.resolution, images[i]);
    }
  }
  return leftOut;
}

// Ghostscript does not tell which page has a fault: that shows where there are fewer.
void DrawSome(const PageDrawing& drawing, const BVArray<i32>& pages, const BVFileSpec* images,
              PageFaults& faults) {
  PageFault fault{BVString(), true};
  try {
    fault.text = DrawInOneRun(drawing, pages, images);
    if (fault.text.IsEmpty()) return;
  } catch (const PageRefused& refused) {
    fault = {refused.what(), false};
  }
  const i32 count = pages.GetCount(), half = count / 2;
  if (count == 1) {
    faults[images->GetPath().CStr()] = fault;
    return;
  }
  BVArray<i32> first, second;
  for (i32 i = 0; i < count; ++i) (i < half ? first : second).Add(pages[i]);
  DrawSome(drawing, first, images, faults);
  DrawSome(drawing, second, images + half, faults);
}

// So that drawing them takes as long as it takes Ghostscript to begin: three pages of text at 300
// dpi.
i32 CountLeastPages(const PageDrawing& drawing) {
  constexpr double kOnePage = 520;  // dpi
  const double pages = kOnePage * kOnePage / (drawing.resolution * drawing.resolution);
  return drawing.isLight && pages > 1 ? static_cast<i32>(std::min(pages, 1000.0)) : 1;
}

}  // namespace

PageFaults DrawPages(const std::vector<PageRun>& runs) {
  struct Piece {
    const PageRun& run;
    i32 first, end;
    PageFaults faults;
  };
  const i32 workers = GetWorkerCount();
  i32 count = 0;
  for (const PageRun& run : runs) count += run.pages.GetCount();
  std::vector<Piece> pieces;
  for (const PageRun& run : runs) {
    const i32 size = std::max((count + workers - 1) / workers, CountLeastPages(run.drawing));
    for (i32 first = 0; first < run.pages.GetCount(); first += size) {
      pieces.push_back({run, first, std::min(first + size, run.pages.GetCount()), {}});
    }
  }
  ParallelFor(static_cast<i64>(pieces.size()), 1, [&](i64 i, i64, i32) {
    auto& [run, first, end, faults] = pieces[static_cast<size_t>(i)];
    BVArray<i32> some;
    for (i32 page = first; page < end; ++page) some.Add(run.pages[page]);
    DrawSome(run.drawing, some, run.images.GetData() + first, faults);
  });
  PageFaults all;
  for (Piece& piece : pieces) all.merge(piece.faults);
  return all;
}

BVString DescribeLeftOut(i32 page, const BVString& text) {
  return BVString::Format("Page %d: Ghostscript left something out of its picture (", page) +
         text.ReplaceChar('\n', ',').ReplaceChar('\t', ' ') + ")\n";
}
