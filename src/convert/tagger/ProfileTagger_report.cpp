// The report about a run, for people: what the file was, its images in groups, and each image.
#include <algorithm>
#include <numeric>
#include <vector>

#include "base/core/Sort.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"
#include "base/settings/Language.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"
#include "convert/tagger/ProfileTagger.h"
#include "image/PixMap.h"
#include "pdf/object/XMPPacket.h"
#include "report/DocWriterRecorder.h"
#include "report/PDFWriter.h"

namespace {

constexpr char kUntagged[] = "Untagged";
// These add up to 275. WriteGroup sets them for the table and FitAccuracy subtracts them from the
// width of the page, so both must use the same list.
constexpr char kImageColumns[] = "55 75 65 80";  // widths; the last column has the rest
constexpr double kSpareRoom = 4;                 // beside the text of a cell
constexpr i32 kHeadingRoom = 80;                 // in points, with the first lines below it
// The values of "AnnotType" in the image records. They are also indexes into the colours of
// GetAnnotationColor, where 1 is the yellow and 2 the red that WriteCounts names.
constexpr i32 kWarning = 1, kError = 2;          // types of annotations

// Images by the profiles they had, and those without one first. Equal ones keep the order in which
// the pages draw them.
class SortReportDB : public BVSortClass {
 public:
  explicit SortReportDB(BVDataBase& records)
      : records_(records), places_(static_cast<size_t>(records.GetCount())) {
    // Numbers the records 0, 1, 2 and so on before anything moves, so that Compare can fall back
    // on the first order.
    std::iota(places_.begin(), places_.end(), 0);
  }
  i32 GetCount() const override { return records_.GetCount(); }
  i32 Compare(i32 a, i32 b) const override {
    const i32 order = GetKey(a).Compare(GetKey(b));
    // Two different records never compare as equal, so the result does not depend on whether the
    // sort itself is stable. Places are not negative, so the difference cannot overflow.
    return order ? order : GetPlace(a) - GetPlace(b);
  }
  void Swap(i32 a, i32 b) override {
    records_.SwapEntries(a, b);
    // The places have to move with their records, or ties would be settled by the places of other
    // images.
    std::swap(places_[static_cast<size_t>(a)], places_[static_cast<size_t>(b)]);
  }

  // What stands for no profile of the image's own is empty.
  static BVString GetProfile(const BVDataBase& image) {
    // Both the sort and the tables of WriteSummary use this key, so the groups there come out in
    // the sorted order.
    const BVString profile = image.GetString("ProfileBefore");
    return profile == "OutputIntent" || profile == "Default" ? BVString() : profile;
  }

 private:
  BVString GetKey(i32 index) const {
    const BVDataBase* const image = records_.GetSubDataBaseAt(index);
    // A missing record sorts like an image without a profile; the code that writes the report
    // skips it.
    return image ? GetProfile(*image) : BVString();
  }
  i32 GetPlace(i32 index) const { return places_[static_cast<size_t>(index)]; }

  BVDataBase& records_;
  std::vector<i32> places_;  // before the sort
};

// The images are pointers into the report, so its list must not be sorted or changed while groups
// are in use. WriteReport sorts before it makes any.
struct ImageGroup {
  BVString profile;
  std::vector<const BVDataBase*> images;
};

// In the order in which their profiles come up first.
template <class GetKey>
std::vector<ImageGroup> GroupImages(const BVReport& report, GetKey getKey) {
  // Equal keys need not be neighbours: the keys A, B, A give the group A with two images and then
  // B with one.
  std::vector<ImageGroup> groups;
  for (i32 i = 0; i < report.GetListCount("Images"); ++i) {
    const BVDataBase* const image = report.GetListRecord("Images", i);
    if (!image) continue;
    const BVString key = getKey(*image);
    auto group = std::find_if(groups.begin(), groups.end(),
                              [&](const ImageGroup& known) { return known.profile == key; });
    // Inserting may move the whole vector, so the iterator is taken anew from insert before it is
    // used.
    if (group == groups.end()) group = groups.insert(group, {key, {}});
    group->images.push_back(image);
  }
  return groups;
}

bool ExceedsProfileInk(const BVDataBase& image) {
  constexpr double kTolerance = 1;  // percent
  // The profile that the image gets counts first, and the one it had only if the other has no
  // limit. With a limit of 300, an ink of 301 still passes and 301.5 does not. Without any limit
  // nothing is exceeded.
  double limit = image.GetDouble("ProfileTACAfter", -1);
  if (limit < 0) limit = image.GetDouble("ProfileTACBefore", -1);
  return limit >= 0 && image.GetDouble("TAC") - kTolerance > limit;
}

// What the test found, in words.
BVString GetVerdict(const BVDataBase& image) {
  const BVString best = image.GetString("BestProfile");
  if (!best.IsEmpty()) {
    const BVString reason = image.GetString("Reason");
    // The name goes in last. If it came first, a name that contains "%2" would have that part
    // replaced by the figure.
    return Localize("Fits %1 best (%2).")
               .Replace("%2", BVString::Format("%.1f%%", image.GetDouble("BestQuality")))
               .Replace("%1", best) +
           (reason.IsEmpty() ? reason : " " + Localize(reason));
  }
  if (!(image.GetString("Type") == "CMYK")) return Localize("Only CMYK images are tested.");
  // Only CMYK images without a best profile get here. "Test" holds the result as a number of
  // TaggerImageTest, and any value not listed ends in the general answer.
  switch (image.GetInt("Test")) {
    case TaggerImageTest::kUselessImage:
    case TaggerImageTest::kSparseImage:
      return Localize("Its colors tell nothing about the press.");
    case TaggerImageTest::kUnratedProfile:
      return Localize("Its own profile cannot be compared with others.");
    default:
      return Localize("No profile fits.");
  }
}

// Writes the whole report to one writer, which may be of any kind. What needs measuring, such as
// cutting texts or keeping an image on one page, is done only where pdfWriter_ is set. The object
// keeps references to the report and the writer and must not outlive them.
class TaggerReportWriter {
 public:
  TaggerReportWriter(BVReport& report, BVDocWriter& writer, bool onlyAnalyzed)
      : report_(report),
        writer_(writer),
        pdfWriter_(BVCast<BVPDFWriter>(&writer)),
        onlyAnalyzed_(onlyAnalyzed) {}

  void Write();

 private:
  // The order of the columns. The titles in GetColumnTitle and the widths in kImageColumns follow
  // it, so a new column needs an entry in each and a case in GetCellText.
  enum Column : i32 { kNumber, kSize, kInk, kAccuracyBefore, kAccuracyAfter, kColumnCount };

  bool HasNewOutputIntent() const;
  void WriteOverview();
  void WriteValueRow(const char* key, const char* label);
  void WriteListRow(const char* list, const char* label);
  void WriteRow(const BVString& label, const BVString& value, bool isBold = true);

  void WriteSummary();
  void WriteCounts();
  void WriteWarnings();
  static BVString GetLinkTarget(const ImageGroup& group);
  void WriteGroupLink(const ImageGroup& group);
  void WriteGroup(const ImageGroup& group);
  BVString GetColumnTitle(i32 column) const;
  static BVString GetCellText(i32 column, const BVDataBase& image);
  BVString FitAccuracy(const BVString& text) const;

  void WriteAnalysis();
  void WriteImage(const BVDataBase& image, bool isFirst);
  void MakeRoom(const BVString& log, double thumbnailHeight);
  void WriteFacts(const BVDataBase& image);
  void WriteSettings();
  void WriteHeading(const BVString& text);

  BVReport& report_;
  BVDocWriter& writer_;
  BVPDFWriter* const pdfWriter_;  // the same, or null
  const bool onlyAnalyzed_;
};

void TaggerReportWriter::Write() {
  constexpr const char* kOptions[][2] = {
      {"LinkUnderline", "1"},       {"LinkColor", "RGB 0 70 200"}, {"Bookmarks", "1"},
      {"CellAlignV", "Top Center"}, {"TableBorder", "0"},          {"PDF.CellWidths", "200"},
      {"HTML.CellWidths", "200"},   {"Font", "sans-serif"},
  };
  // Set without a guard, so these hold for the rest of the report until a later part sets its own.
  for (const auto& [name, value] : kOptions) writer_.SetOption(name, value);
  writer_.StyledText(Localize("Profile Tagger Report"), "Bold", "1", "TextSize", "16");
  writer_.NewLine(2);
  WriteOverview();
  WriteHeading(Localize("Profile Tagger Settings:"));
  // The target is the label that WriteSettings sets at the very end. The words for PDF hold only
  // as long as the settings come last.
  writer_.Link("ProfileTaggerSettings", Localize(pdfWriter_ ? "See Last Page" : "See below"));
  writer_.Text("\n");
  writer_.Text("\n");
  WriteSummary();
  if (report_.GetListCount("Images") > 0) {
    pdfWriter_ ? writer_.NewPage() : writer_.NewLine();
    WriteAnalysis();
  }
  writer_.NewPage();
  WriteSettings();
}

void TaggerReportWriter::WriteHeading(const BVString& text) {
  // Asks for room before the heading is written, so that it does not stand alone at the foot of a
  // page.
  writer_.NewPage(kHeadingRoom);
  const BVDocWriterStateGuard guard(&writer_);
  writer_.SetOption("Bold", "1");
  writer_.Text(text);
  writer_.Text("\n");
}

// The overview

bool TaggerReportWriter::HasNewOutputIntent() const {
  // An intent counts as new if the tagger changed it and its profile or its identifier differs
  // from before. "Custom" names no particular condition, so with it only the profile can make the
  // difference.
  const BVString identifier = report_.GetValue("NewOutputConditionIdentifier");
  const auto isChanged = [&](const BVString& value, const char* key) {
    // The old value may stand under the plain key or under the one with "PDFX." before it; the
    // plain one goes first.
    return !(value == report_.GetValue(key, report_.GetValue(BVString("PDFX.") + key)));
  };
  return report_.GetValue("ChangedOutputIntent").ToInt() != 0 &&
         (isChanged(report_.GetValue("NewDestOutputProfile"), "DestOutputProfile") ||
          (!(identifier == "Custom") && isChanged(identifier, "OutputConditionIdentifier")));
}

void TaggerReportWriter::WriteOverview() {
  writer_.Label("Overview", Localize("Overview"));
  writer_.BeginTable(2);
  WriteValueRow("File", "Filename:");
  WriteValueRow("Title", "Title:");
  WriteValueRow("Producer", "Producer:");
  WriteValueRow("Creator", "Creator:");
  WriteValueRow("CreationDate", "Creation Date:");
  // Without a PDF version both rows are left out. With one, a missing PDF/X version is shown as
  // "none", because that too is a fact about the file.
  if (!report_.GetValue("PDFVersion").IsEmpty()) {
    WriteRow(Localize("PDFXVersion:", "PDF/X Version:"),
             report_.GetValue("GTS_PDFXVersion", Localize("none")));
    WriteValueRow("PDFVersion", "PDF Version:");
  }
  // A row of two empty cells, as a gap between the parts of the table.
  WriteRow(BVString(), BVString(), false);
  WriteValueRow("PDFX.OutputCondition", "Output Condition:");
  WriteValueRow("PDFX.DestOutputProfile", "Output Condition Profile:");
  WriteValueRow("PDFX.OutputConditionIdentifier", "Output Condition Identifier:");
  WriteListRow("EmbeddedProfilesBefore", "Embedded Profiles:");
  WriteRow(BVString(), BVString(), false);
  if (HasNewOutputIntent()) {
    WriteValueRow("NewOutputCondition",
                  onlyAnalyzed_ ? "Output Condition (tested):" : "Output Condition (after):");
    WriteValueRow("NewDestOutputProfile", onlyAnalyzed_ ? "Output Condition Profile (tested):"
                                                        : "Output Condition Profile (after):");
    WriteValueRow("NewOutputConditionIdentifier", onlyAnalyzed_
                                                      ? "Output Condition Identifier (tested):"
                                                      : "Output Condition Identifier (after):");
  }
  WriteListRow("EmbeddedProfilesAfter",
               onlyAnalyzed_ ? "Embedded Profiles (recommended):" : "Embedded Profiles (after):");
  writer_.EndTable();
  writer_.NewLine(1);
}

void TaggerReportWriter::WriteRow(const BVString& label, const BVString& value, bool isBold) {
  {
    // The block ends the guard before the value is written, so only the label is bold.
    const BVDocWriterStateGuard guard(&writer_);
    if (isBold) writer_.SetOption("Bold", "1");
    writer_.TextCell(label);
  }
  writer_.TextCell(value);
}

// A missing value has no row.
void TaggerReportWriter::WriteValueRow(const char* key, const char* label) {
  BVString value = report_.GetValue(key);
  if (value.IsEmpty()) return;
  if (BVString(key) == "CreationDate") value = ParsePDFDate(value).ToString();
  WriteRow(Localize(label), value);
}

void TaggerReportWriter::WriteListRow(const char* list, const char* label) {
  BVArray<BVString> entries;
  // The entries share one cell, one to a line. Unlike a missing value, an empty list keeps its row
  // and says "none".
  for (i32 i = 0; i < report_.GetListCount(list); ++i) entries.Add(report_.GetListValue(list, i));
  WriteRow(Localize(label), entries.IsEmpty() ? Localize("none") : BVString::Join(entries, "\n"));
}

// All images in tables, by the profiles they had

void TaggerReportWriter::WriteSummary() {
  // The images are sorted by now, so the groups come in that order, with the untagged ones first.
  const std::vector<ImageGroup> groups = GroupImages(report_, SortReportDB::GetProfile);
  writer_.NewLine(1);
  writer_.NewLine(1);
  writer_.Label("ImageSummary", Localize("Image Summary"));
  {
    const BVDocWriterStateGuard guard(&writer_);
    writer_.SetOption("Bold", "1");
    writer_.Text(Localize("Image Summary") + ":\n");
  }
  WriteCounts();
  WriteWarnings();
  // All links come before the first table, as a short table of contents. They point to labels that
  // WriteGroup sets further down.
  for (const ImageGroup& group : groups) WriteGroupLink(group);
  for (const ImageGroup& group : groups) WriteGroup(group);
}

void TaggerReportWriter::WriteCounts() {
  i32 warnings = 0, errors = 0, inkProblems = 0;
  const i32 count = report_.GetListCount("Images");
  for (i32 i = 0; i < count; ++i) {
    const BVDataBase* const image = report_.GetListRecord("Images", i);
    if (!image) continue;
    const i32 type = image->GetInt("AnnotType");
    // Each comparison adds 0 or 1. The ink is counted apart from the type, so one image may appear
    // under both a warning and a TAC problem.
    warnings += type == kWarning;
    errors += type == kError;
    inkProblems += ExceedsProfileInk(*image);
  }
  writer_.Text(Localize("Number of images: "));
  writer_.Text(BVString::Format("%d\n", count));
  const auto write = [&](const char* label, i32 number) {
    writer_.Text(Localize(label));
    writer_.Text(number < 1 ? Localize("none") : BVString().FromInt(number));
    writer_.Text("\n");
  };
  write("Images with warning (yellow): ", warnings);
  write("Images with error (red): ", errors);
  write("Images with TAC problem: ", inkProblems);
}

// What could not be looked at.
void TaggerReportWriter::WriteWarnings() {
  const i32 count = report_.GetListCount("Warnings");
  if (count == 0) return;
  writer_.NewLine();
  WriteHeading(Localize("Warnings:"));
  for (i32 i = 0; i < count; ++i) writer_.Text(report_.GetListValue("Warnings", i) + "\n");
  writer_.NewLine();
}

BVString TaggerReportWriter::GetLinkTarget(const ImageGroup& group) {
  // The link and the label both get their name here, so they cannot drift apart. Images without a
  // profile need a fixed name, as theirs is empty.
  return group.profile.IsEmpty() ? BVString("UNTAGGEDIMAGES") : group.profile;
}

void TaggerReportWriter::WriteGroupLink(const ImageGroup& group) {
  BVString line;
  if (group.profile.IsEmpty()) {
    line = Localize("Number of untagged images: ");
  } else if (group.profile.Find(kUntagged, 0, true) >= 0) {
    // Such a name describes the images and not a profile: "Untagged RGB" would read "Number of
    // untagged RGB images: 4" and not "tagged with Untagged RGB".
    line = Localize("Number of ") + group.profile.Replace(kUntagged, Localize("untagged")) +
           Localize(" images: ");
  } else {
    line = Localize("Number of images tagged with ") + group.profile + ": ";
  }
  const i32 count = static_cast<i32>(group.images.size());
  writer_.Link(GetLinkTarget(group), line + BVString().FromInt(count));
  writer_.NewLine(1);
}

void TaggerReportWriter::WriteGroup(const ImageGroup& group) {
  writer_.NewPage(kHeadingRoom);
  writer_.Label(GetLinkTarget(group), BVString());
  {
    const BVDocWriterStateGuard guard(&writer_);
    writer_.SetOption("Bold", "1");
    const BVString heading = group.profile.IsEmpty() ? Localize("Untagged images")
                             : group.profile.Find(kUntagged, 0, true) >= 0
                                 ? group.profile + " images"
                                 : Localize("Images tagged with ") + group.profile;
    writer_.Text("\n" + heading + ":\n\n");
  }
  // These options stay set after the table. WriteFacts and WriteSettings choose their own border,
  // but not TableHeading, which is why that one is switched off again at the end.
  writer_.SetOption("TableBorder", "1");
  writer_.SetOption("TableNoLineBreak", "1");
  writer_.SetOption("TableHeading", "1");
  writer_.SetOption("CellWidths", kImageColumns);
  writer_.BeginTable(kColumnCount);
  // The titles fill the first row, since the table has as many columns as there are titles.
  for (i32 column = 0; column < kColumnCount; ++column) writer_.TextCell(GetColumnTitle(column));
  for (const BVDataBase* const image : group.images) {
    // One guard for each row, so that the colours of an image do not reach the next row or what
    // follows the table.
    const BVDocWriterStateGuard guard(&writer_);
    const BVVector color = BVProfileTagger::GetAnnotationColor(image->GetInt("AnnotType"));
    writer_.SetOption("TableCellColor", BVString::Format("%f %f %f", color[0], color[1], color[2]));
    writer_.SetOption("LinkColor",
                      "RGB 0 0 0");  // blue is hard to read on the colours of the cells
    const BVString number = image->GetString("Nr");
    // A cell takes plain text or an object, so the link is recorded first and then handed over as
    // an object. Its target is the label "Log" with the number, which WriteImage sets.
    const BVPtr<BVDocWriterRecorder> link = BVNew<BVDocWriterRecorder>();
    // A file that is one image has no objects.
    link->Link("Log" + number, image->GetInt("Count") > 0 ? number : BVString("-"));
    writer_.ObjectCell(link.Get());
    for (i32 column = kSize; column < kColumnCount; ++column) {
      const BVString text = GetCellText(column, *image);
      // Only the last column holds a profile name of any length, so only its text is cut to fit.
      writer_.TextCell(column == kAccuracyAfter ? FitAccuracy(text) : text);
    }
  }
  writer_.EndTable();
  writer_.SetOption("TableHeading", "0");
}

BVString TaggerReportWriter::GetColumnTitle(i32 column) const {
  constexpr const char* kTitles[] = {"Object Nr.", "Size (pixel)", "TAC (%)", "Profile accuracy",
                                     "Profile accuracy (after)"};
  const bool isRecommended = column == kAccuracyAfter && onlyAnalyzed_;
  return Localize(isRecommended ? "Profile accuracy (recommended)" : kTitles[column]);
}

// Where there is no room for all, the name of the profile is cut, and not the figure behind it.
BVString TaggerReportWriter::FitAccuracy(const BVString& text) const {
  if (!pdfWriter_) return text;
  // What the four fixed columns leave for the last one: 500 points between the margins give 500 -
  // 4 - 275 = 221.
  double room = pdfWriter_->GetRightEdge() - pdfWriter_->GetLeftMargin() - kSpareRoom;
  for (const BVString& width : BVString(kImageColumns).Split()) room -= width.ToInt();
  const i32 figure = text.ReverseFind('(');
  // Text without a bracket, or with nothing before it, has no name to shorten and stays whole, as
  // does text that fits.
  if (figure < 1 || pdfWriter_->GetTextWidth(text) <= room) return text;
  const BVString rest = "... " + text.Mid(figure);
  // Starts before the blank in front of the bracket. In "Coated Paper (97.3%)" the bracket is at
  // 13, so the first try is "Coated Paper... (97.3%)", and each further round takes one more
  // character off the name.
  i32 length = figure - 1;
  while (length > 0 && pdfWriter_->GetTextWidth(text.Mid(0, length) + rest) > room) {
    do --length;
    while (length > 0 && (text.GetAt(length) & 0xC0) == 0x80);  // not inside a character
  }
  return text.Mid(0, length) + rest;
}

BVString TaggerReportWriter::GetCellText(i32 column, const BVDataBase& image) {
  switch (column) {
    case kNumber:
      return image.GetString("Nr");
    case kSize:
      return image.GetString("W", "0") + " x " + image.GetString("H", "0");
    case kInk: {
      // -1 marks a value that is missing, as 0 is a real amount of ink. An ink of 312.4 with a
      // black of 95 gives "312.4/95.0", and without the ink "-/95.0".
      const double ink = image.GetDouble("TAC", -1), black = image.GetDouble("MaxK", -1);
      const BVString text = ink >= 0 ? BVString::Format("%.1f", ink) : BVString("-");
      return black >= 0 ? text + BVString::Format("/%.1f", black) : text;
    }
    case kAccuracyBefore: {
      const double quality = image.GetDouble("QualityBefore");
      return quality > 0 ? BVString::Format("%.1f%%", quality) : BVString("-");
    }
    default: {
      const double quality = image.GetDouble("QualityAfter");
      if (quality <= 0) return "-";
      const BVString profile = image.GetString("ProfileAfter");
      // Images without a profile of their own all show the output condition. The figure in
      // brackets has to stay at the end, because FitAccuracy looks for the last bracket.
      const bool isShared = profile.IsEmpty() || profile == "OutputIntent" || profile == "Default";
      return (isShared ? Localize("Output Condition") : profile) +
             BVString::Format(" (%.1f%%)", quality);
    }
  }
}

// Each image with its log, by the profiles they got

void TaggerReportWriter::WriteAnalysis() {
  writer_.Label("ImageAnalysis", Localize("Image Analysis"));
  WriteHeading(Localize("Details of image analysis"));
  writer_.NewLine(1);
  {
    const BVDocWriterStateGuard guard(&writer_);
    writer_.SetOption("PDF.Font", "sans-serif");
    writer_.SetOption("PDF.TextSize", "8");
    // Lives outside both loops, so that the first image of a later group is also set apart from
    // the one before it.
    bool isFirst = true;
    const auto getProfile = [](const BVDataBase& image) { return image.GetString("ProfileAfter"); };
    for (const ImageGroup& group : GroupImages(report_, getProfile)) {
      for (const BVDataBase* const image : group.images) {
        WriteImage(*image, isFirst);
        isFirst = false;
      }
    }
    writer_.NewLine(1);
  }
}

void TaggerReportWriter::WriteImage(const BVDataBase& image, bool isFirst) {
  // Line breaks at the ends are dropped before MakeRoom measures the log, so the height is that of
  // the text written below.
  const BVString log = image.GetString("Log").TrimChars("\r\n");
  BVPtr<BVPixMap> thumbnail;
  i32 width = 0, height = 0;  // in points
  if (pdfWriter_ && !image.GetString("Thumb").IsEmpty()) {
    BVDataBase store;
    store.Parse(image.GetString("Thumb"));
    thumbnail = BVNew<BVPixMap>();
    thumbnail->ReadFromDataBase(store);
    // Takes the pixels as 96 to the inch and turns them into points, 72 to the inch: 128 pixels
    // become 96 points. A side of one pixel would round down to 0, so it gets at least one point.
    width = std::max(thumbnail->GetWidth() * 72 / 96, 1);
    height = std::max(thumbnail->GetHeight() * 72 / 96, 1);
  }
  // Comes before the label, or the links could lead to the page before the image when a new one is
  // begun.
  if (!isFirst) pdfWriter_ ? MakeRoom(log, height) : writer_.NewLine();
  writer_.Label("Log" + image.GetString("Nr"), BVString());
  if (thumbnail) {
    writer_.BeginGraphic(width, height, BVDocWriter::kLeft, BVDocWriter::kBelowPen);
    writer_.PixMapImage(thumbnail.Get(), width, height, 0, 0);
    writer_.EndGraphic(BVDocWriter::kNextLine);
    writer_.Text("\n");
  }
  WriteFacts(image);
  writer_.Text(GetVerdict(image) + "\n");
  writer_.StyledText("Log:\n", "Bold", "1");
  writer_.Text(log);
  writer_.Text("\n");
  // With both limits the line reads "300.0 --> 320.0", with one just that figure, and with none it
  // is left out.
  BVArray<BVString> limits;  // that are known
  for (const char* key : {"ProfileTACBefore", "ProfileTACAfter"}) {
    const double limit = image.GetDouble(key, -1);
    if (limit >= 0) limits.Add(BVString::Format("%.1f", limit));
  }
  if (!limits.IsEmpty()) writer_.Text("Profile TAC: " + BVString::Join(limits, " --> ") + "\n");
}

// An image stays on one page, behind a line or on a new one.
void TaggerReportWriter::MakeRoom(const BVString& log, double thumbnailHeight) {
  constexpr double kOtherLines = 14;  // the facts, what stands around the log, and blank lines
  // The facts are not measured but allowed for by the fixed number of lines. Whoever adds rows to
  // WriteFacts or lines to WriteImage should raise that number too.
  const double need = thumbnailHeight + pdfWriter_->GetTextHeight(log) +
                      kOtherLines * pdfWriter_->GetTextHeight("\n");
  // The pen's height is counted from the foot of the page, so the difference is the room still
  // free below it.
  if (need > pdfWriter_->GetY() - pdfWriter_->GetBottomMargin()) return writer_.NewPage();
  // The first image on a page needs no line above it.
  if (pdfWriter_->IsPageEmpty()) return;
  const BVDocWriterStateGuard guard(&writer_);
  writer_.SetOption("Color", "RGB 192 192 192");
  writer_.SetOption("TextSize", "4");
  writer_.Cmd("Separator", BVString());
}

void TaggerReportWriter::WriteFacts(const BVDataBase& image) {
  constexpr const char* kOptions[][2] = {{"TableBorder", "0"},
                                         {"TableNoLineBreak", "1"},
                                         {"CellWidths", "60 60"},
                                         {"PDF.Col1.Bold", "1"},
                                         {"TableCellHeight", "10"}};
  for (const auto& [name, value] : kOptions) writer_.SetOption(name, value);
  writer_.BeginTable(2);
  const auto write = [&](const BVString& label, const BVString& value) {
    writer_.TextCell(label + ":");
    writer_.TextCell(value);
  };
  // A count of 0 means that the file is itself one image, so there is no object number, no number
  // of uses and no page to show.
  const bool isInDocument = image.GetInt("Count") > 0;
  if (isInDocument) write(GetColumnTitle(kNumber), GetCellText(kNumber, image));
  write(GetColumnTitle(kSize), GetCellText(kSize, image));
  if (isInDocument) {
    write(Localize("Occurences"), image.GetString("Count"));
    write(Localize("Page(s)"), image.GetString("Page(s)"));
  }
  write(GetColumnTitle(kInk), GetCellText(kInk, image));
  writer_.EndTable();
  writer_.Text("\n");
}

// The settings, on the last page

void TaggerReportWriter::WriteSettings() {
  // The target of the link that Write puts near the top of the report.
  writer_.Label("ProfileTaggerSettings", Localize("Settings"));
  WriteHeading(Localize("Profile Tagger Settings:"));
  const BVDocWriterStateGuard guard(&writer_);
  writer_.SetOption("PDF.CellWidths", "150");
  writer_.SetOption("HTML.CellWidths", "200");
  writer_.SetOption("TableBorder", "0");
  const auto get = [&](const char* key) { return report_.GetValue(BVString("Settings.") + key); };
  const auto getSwitch = [&](const char* key) {
    return Localize(get(key).ToBool() ? "yes" : "no");
  };
  const auto write = [&](const char* label, const BVString& value) {
    writer_.TextCell(Localize(label));
    writer_.TextCell(value.IsEmpty() ? BVString("-") : value);
  };
  constexpr const char* kModes[] = {
      "Always use better profiles", "Only use significantly better profiles",
      "Don't replace tagged profiles", "Always replace tagged profiles"};
  const BVString name = get("Name");
  BVString mode = get("Mode");
  for (i32 i = 0; i < 4; ++i) {
    // The mode is stored as a number in text form. Once it is replaced by words no later round can
    // match it, and a value other than 0 to 3 is shown as it is.
    if (mode == BVString().FromInt(i)) mode = Localize(kModes[i]);
  }
  writer_.BeginTable(2);
  // The name of the configuration itself is handed over as the second text, like "PDF/X Version:"
  // in WriteOverview, for when the key has no translation.
  write("dSettingLabel", Localize("CONFIG:" + name, name));
  write("Default Profile:", get("DefaultProfile"));
  write("Prefer Output Intent:", getSwitch("UseOutputIntent"));
  if (!mode.IsEmpty()) write("Profile Replacement:", mode);
  write("Minimum Accuracy:", get("MinQuality") + "%");
  write("Minimum Improvement:", get("MinAbsImprovement") + "%, and " + get("MinRelImprovement") +
                                    "% of what is left to 100%");
  write("Optimize Output Intent:", getSwitch("OptimizeOutputIntent"));
  write("Tag other profiles:", getSwitch("TagOtherProfiles"));
  write("Profiles:", get("Profiles"));
  writer_.EndTable();
}

}  // namespace

BVVector BVProfileTagger::GetAnnotationColor(i32 type) {
  constexpr double kColors[][3] = {
      {64, 192, 64}, {224, 192, 64}, {192, 64, 64}, {64, 192, 192}, {128, 128, 128}};
  // Types 0 to 3 have their own colours; any other number, negative ones included, gets the grey
  // at the end, so the index stays within the table.
  const auto& color = kColors[type < 0 || type > 3 ? 4 : type];
  return BVVector(3, kColorRGB, color[0], color[1], color[2]);
}

void BVProfileTagger::WriteReport(BVReport& report, BVDocWriter& writer) {
  try {
    // This reorders the records in the report itself, not a copy. It has to happen before the
    // writer class collects its groups. A report without images has no list to sort.
    if (BVDataBase* const images = report.GetList("Images")) SortReportDB(*images).Sort();
    writer.SetCallback(this);
    // A title that the caller has set is kept.
    if (writer.GetOption("Title").IsEmpty()) {
      writer.SetOption("Title",
                       Localize("Profile Tagger Report") + " - " + report.GetValue("File"));
    }
    if (auto* const pdf = BVCast<BVPDFWriter>(&writer)) {
      pdf->UseHouseFonts();
      // Called by hand so that the first page gets the same head as the rest. The fonts are set
      // just before, since the head is already text.
      OnBeginPage(&writer, 1);  // it has begun without the tagger
    }
    TaggerReportWriter(report, writer, settings_.GetInt("AnalyzeMode") != 0).Write();
  } catch (const BVError& error) {
    // Half a report would mislead, so what was written is dropped and the message takes its place.
    // The error still goes on to the caller, who must not take the output for a report.
    writer.ClearOutput();
    writer.Text("ERROR: ");
    writer.Text(error.GetText());
    throw;
  }
}

void BVProfileTagger::OnBeginPage(BVDocWriter* writer, i32 page) {
  {
    // A page may begin in the middle of a table or of bold text. The guard gives the writer its
    // options back, so the text goes on after the head in the style it had.
    const BVDocWriterStateGuard guard(writer);
    writer->SetOption("Color", "RGB 0 0 0");
    writer->SetOption("Font", "sans-serif");
    writer->SetOption("TextSize", "10");
    const BVString title = BVGlobalSettings::GetString("ApplicationName") + " " +
                           Localize("Report") + " " + BVSystem::GetCurrentDate().ToDateString();
    writer->Text(title.TrimChars());
    // From here on the text goes to the right edge, so the page number stands opposite the title.
    writer->SetOption("Align", "Right");
    writer->Text(Localize("Page") + BVString::Format(" %d", page));
    writer->SetOption("TextSize", "4");
    writer->Cmd("Separator", BVString());
  }
  writer->NewLine(1);
}
