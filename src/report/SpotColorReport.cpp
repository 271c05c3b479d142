/*
 * Turns a list of converted spot colours into a report: a page head, statistics of the colour
 * differences, a table with a row for each colour, and charts. Sort fills order_ with indexes into
 * items_, and table, statistics and charts go by it while items_ stays as given. Small functions
 * decide from an item's conversion and flags whether it has a target, a prediction and a
 * difference; an empty vector or -1 means that it has none. The kind of the writer decides on
 * layout and on whether a chart holds device values, for PDF, or Lab colours.
 */
#include "report/SpotColorReport.h"

#include <algorithm>

#include "base/core/AskHost.h"
#include "base/platform/System.h"
#include "base/settings/Language.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ProfileInks.h"
#include "image/codec/PixMapCodecs.h"
#include "math/linear/Units.h"
#include "report/HTMLWriter.h"
#include "report/MeasCoExportChart.h"
#include "report/PDFWriter.h"
#include "report/TextWriter.h"
#include "spot/SpotColorsMgr.h"

namespace {

using Item = BVSpotColorReportItem;

bool IsIterated(const Item& item) {
  return item.flags & BVSpotColorRule::kIterated;
}

// An ink of the press is no colour that something else could match.
bool IsMatched(const Item& item) {
  // An item that fails here has no target, so its row shows dashes instead of Lab, device values
  // and differences. kTooFarOff passes and keeps its figures.
  switch (item.conversion) {
    case BVSpotColorRule::kFromLibrary:
    case BVSpotColorRule::kFromAlternate:
    case BVSpotColorRule::kFromLab:
    case BVSpotColorRule::kTooFarOff:
      return true;
    case BVSpotColorRule::kFixed:
      return !item.isOutputColorant;
    default:
      return false;
  }
}

// What the chart holds: colours that the device prints as a match.
bool IsPrinted(const Item& item) {
  // Narrower than IsMatched: a colour from its alternate stays out of the charts, and a fixed one
  // gets in only when it was iterated.
  return item.conversion == BVSpotColorRule::kFromLibrary ||
         item.conversion == BVSpotColorRule::kFromLab ||
         item.conversion == BVSpotColorRule::kTooFarOff ||
         (item.conversion == BVSpotColorRule::kFixed && IsIterated(item));
}

void SetNamedPatches(BVColorChart& chart, const BVMatrix& patches, const BVArray<BVString>& names) {
  chart.SetData(patches, BVColorChart::kReplaceType | BVColorChart::kNameChannels);
  for (i32 i = 0; i < names.GetCount(); ++i) {
    chart.SetSampleInfo(BVChartInfo::kSampleName, i, names.GetAt(i));
  }
}

BVVector ToLab(const BVVector& color) {
  // Type 0 marks an empty colour. It is handed on as an empty vector, so that callers can test the
  // type instead of meeting a made-up Lab value.
  return color.GetType() ? ConvertColor(kColorLab, color) : BVVector();
}

BVVector GetTarget(const Item& item) {
  return IsMatched(item) ? ToLab(item.targetCIEColor) : BVVector();
}

// The profile knows nothing of values that were found by measuring.
BVVector GetPrediction(const Item& item) {
  return IsIterated(item) ? BVVector() : ToLab(item.optimizedCIEColor);
}

// -1 when it is not known.
double GetDifference(const Item& item, i32 method) {
  // Iterated colours have no prediction and so end here with -1. A real difference is never
  // negative, which lets callers test for less than zero.
  const BVVector target = GetTarget(item), predicted = GetPrediction(item);
  if (!target.GetType() || !predicted.GetType()) return -1;
  return BVColorDifference(method).CalcDelta(target, predicted);
}

BVString GetConversionText(const Item& item) {
  const BVString& library = item.library;
  switch (item.conversion) {
    case BVSpotColorRule::kPreserved:
      return Localize("SpotColorProcessed.Preserved");
    case BVSpotColorRule::kFromLibrary:
      return library.Find("$") == 0 ? Localize(library) : library;
    case BVSpotColorRule::kFromAlternate:
    case BVSpotColorRule::kFromLab:  // in which an image shows the ink
    case BVSpotColorRule::kThroughAlternate:
      return Localize("SpotColorProcessed.AlternateShort");
    case BVSpotColorRule::kRemoved:
      return Localize("removed");
    case BVSpotColorRule::kFixed: {
      // The output colorant is asked first, since its text needs neither the manner nor the
      // library. An iterated colour with a library called X reads Iterated - X, before
      // translation.
      if (item.isOutputColorant) return Localize("SpotColorProcessed.OutputColorant");
      const BVString how = Localize(IsIterated(item) ? "Iterated" : "SpotColorProcessed.Manual");
      return library.IsEmpty() ? how : how + " - " + library;
    }
    case BVSpotColorRule::kTooFarOff:
      return Localize("SpotColorProcessed.eNoConversionDeltaE");
    default:
      return BVString();
  }
}

// Lists of names are looked through by letters: accents and case count for nothing there.
BVArray<u16> GetSortKey(const BVString& name) {
  constexpr char kLatinExtendedA[] =
      "AaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGgGgGgHhHhIiIiIiIiIiIiJjKkkLlLlLlL"
      "lLlNnNnNnnNnOoOoOoOoRrRrRrSsSsSsSsTtTtTtUuUuUuUuUuUuWwYyYZzZzZzs";
  BVArray<u16> key = name.ToWide();
  for (i32 i = 0; i < key.GetCount(); ++i) {
    // The table covers U+0100 to U+017F with one letter each: U+0141 has index 65 and becomes L.
    // Latin-1 letters give the first character of their ASCII form, so a key stays as long as its
    // name. The change to capitals comes last, because both steps can yield small letters.
    // Characters from U+0180 on keep their code and are sorted after the Latin ones.
    u16& letter = key[i];
    if (letter >= 0x100 && letter < 0x180) {
      letter = static_cast<u8>(kLatinExtendedA[letter - 0x100]);
    } else if (letter >= 0x80 && letter < 0x100) {
      const char latin1 = static_cast<char>(letter);
      letter = static_cast<u8>(BVString(&latin1, 1).Latin1ToASCII().GetAt(0));
    }
    if (letter >= 'a' && letter <= 'z') letter = static_cast<u16>(letter - 'a' + 'A');
  }
  return key;
}

// The maker of some libraries lets their Lab values be shown as whole numbers only.
bool HasRoundedLab(const Item& item) {
  const BVPtr<BVSpotColorsLib> library = BVSpotColorsMgr::Get()->FindLibrary(item.library);
  return library && library->GetHeader().GetString("SpotColorsLibType") == "PL";
}

BVVector OrWhite(const BVVector& color) {
  return color.GetType() ? color : BVColors::GetRGBWhite();
}

BVString RepeatWord(const char* word, i32 count) {
  return BVString::Join(BVArray<BVString>(count, word), " ");
}

void WriteLogo(BVDocWriter& writer, const BVFileSpec& file) {
  constexpr double kLongSide = 48, kAboveLine = 40;
  if (BVCast<BVTextWriter>(&writer) || !BVSystem::FileExists(file)) return;
  // Browsers show no others that a logo may be.
  if (BVCast<BVHTMLWriter>(&writer) && file.GetFileKind() != BVFileSpec::kJPEG) return;
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  if (!image) return;
  image->Open(file);
  // The longer side becomes 48 and the other follows: 192 by 96 gives 48 by 24. The 1 in each max
  // keeps an empty image from dividing by zero and a very thin one from vanishing.
  const double scale = kLongSide / std::max({image->GetWidth(), image->GetHeight(), 1});
  const double width = std::max(static_cast<i32>(image->GetWidth() * scale), 1);
  const double height = std::max(static_cast<i32>(image->GetHeight() * scale), 1);
  const double lift = std::min(kAboveLine, height);
  // The pen goes up, the image is hung below it, and the pen comes down by the same amount to the
  // line of the title. An image 48 high thus reaches 40 above that line and 8 below.
  writer.SetY(writer.GetY() + lift);
  writer.BeginGraphic(width, height, BVDocWriter::kLeft, BVDocWriter::kBelowPen);
  writer.Image(file, width, height, 0, 0);
  writer.EndGraphic(BVDocWriter::kBeside);
  writer.SetY(writer.GetY() - lift);
  writer.Text(" ");
}

}  // namespace

void BVSpotColorReport::SetItems(const BVArray<BVSpotColorReportItem>& items) {
  // The old order holds indexes that need not fit the new list, so it is rebuilt at once.
  // hasItems_ adds the column of conversions, even when the list is empty.
  items_ = items;
  hasItems_ = true;
  Sort(kAsGiven);
}

void BVSpotColorReport::Sort(i32 mode) {
  if (mode < kAsGiven || mode > kByDifference) {
    BVRaise(BVError::ArgErr, "BVSpotColorReport", __LINE__);
  }
  // The order starts from the given one each time, so one sort does not build on the last. The
  // keys for names are made once for each item, not in each comparison.
  order_.SetSize(items_.GetCount());
  i32* const order = order_.GetBuffer();
  for (i32 i = 0; i < order_.GetCount(); ++i) order[i] = i;
  if (mode == kAsGiven) return;
  BVArray<BVArray<u16>> names;
  for (const Item& item : items_) names.Add(GetSortKey(item.GetName()));
  // By difference, items that have one come first, the smallest leading, and those without follow
  // by name; the other mode compares names alone. Being stable, the sort leaves equal items in
  // their given order.
  std::stable_sort(order, order + order_.GetCount(), [&](i32 a, i32 b) {
    const Item &x = items_.GetAt(a), &y = items_.GetAt(b);
    const bool hasX = !x.deltaE2000.IsEmpty(), hasY = !y.deltaE2000.IsEmpty();
    if (mode == kByDifference && (hasX || hasY)) {
      return hasX && hasY ? x.GetDeltaE() < y.GetDeltaE() : hasX;
    }
    const BVArray<u16>&first = names.GetAt(a), &second = names.GetAt(b);
    return std::lexicographical_compare(first.begin(), first.end(), second.begin(), second.end());
  });
}

// The profile tells RGB from CMY, but a link may lead to other inks than its own.
u32 BVSpotColorReport::GetDeviceType() const {
  // The first matched item with a readable value decides. If it has as many channels as the
  // profile's space, that space is the answer; six values with a CMYK profile give the type of the
  // six. With no such value the profile's space is left, or 0 without a profile.
  const u32 known = device_ ? device_->GetColorSpace() : 0;
  for (const Item& item : items_) {
    if (!IsMatched(item)) continue;
    for (const BVString& text : {item.optimizedDstValue, item.dstValue}) {
      const BVVector color = BVColors::ParseColor(kClassDevice, text);
      if (!color.GetType()) continue;
      return known && BVColors::GetChannelCount(known) == color.GetDim() ? known : color.GetType();
    }
  }
  return known;
}

void BVSpotColorReport::BeginReport(BVDocWriter& writer, const BVString& title,
                                    const BVString& subtitle, const BVFileSpec& logo,
                                    const BVString& header) {
  constexpr const char* kDefaults[][2] = {{"PageHeight", "595.22"},   {"PageWidth", "842"},
                                          {"LeftMargin", "25"},       {"HTML.TextSize", "12"},
                                          {"HTML.InlineImages", "1"},  // they travel with the page
                                          {"Font", "sans-serif"}};
  for (const auto& [name, value] : kDefaults) {
    if (writer.GetOption(name).IsEmpty()) writer.SetOption(name, value);
  }
  if (writer.GetOption("Title").IsEmpty()) writer.SetOption("Title", title);
  if (auto* const pdf = BVCast<BVPDFWriter>(&writer)) pdf->UseHouseFonts();
  writer.Begin();
  try {
    WriteLogo(writer, logo);
  } catch (const BVError& error) {
    // A cancel goes on unchanged, so that callers still know it as one. Other errors get the name
    // of the logo in front, for their own text need not name the file.
    if (error.GetCode() == BVError::Cancel) throw;
    const BVString text = logo.GetName() + ": " + error.GetMessage();
    BVRaise(error.GetCode(), "BVSpotColorReport", __LINE__, text.CStr());
  }
  if (!title.IsEmpty()) writer.StyledText(title, "Bold", "1", "TextSize", "16");
  if (!title.IsEmpty() && !header.IsEmpty() && !BVCast<BVPDFWriter>(&writer)) writer.NewLine();
  if (!header.IsEmpty()) writer.StyledText(header, "Align", "Right");
  if (!title.IsEmpty() || !header.IsEmpty()) writer.Cmd("Separator", "");
  if (BVCast<BVTextWriter>(&writer)) writer.NewLine();  // it has no rules
  if (subtitle.IsEmpty()) return;
  writer.StyledText(subtitle, "Bold", "1", "TextSize", "12");
  writer.NewLine(3);
}

void BVSpotColorReport::WriteTableSection(BVDocWriter& writer) const {
  constexpr i32 kRoom = 130;  // in points, for the statistics and the first colours
  writer.NewPage(kRoom);
  WriteStatistics(writer);
  WriteSpotTable(writer);
  if (std::any_of(items_.begin(), items_.end(), [](const Item& item) {
        return GetTarget(item).GetType() && HasRoundedLab(item);
      })) {
    writer.Text(Localize("Rounded Lab to integer"));
    writer.Text("\n");
  }
}

void BVSpotColorReport::WriteStatistics(BVDocWriter& writer) const {
  BVArray<double> differences;
  double sum = 0, max = -1;
  BVString worst;
  i32 below1 = 0, belowLimit = 0;
  for (const i32 i : order_) {
    const double difference = GetDifference(items_.GetAt(i), kDeltaE2000);
    if (difference < 0) continue;
    differences.Add(difference);
    sum += difference;
    // max starts at -1, so that even a difference of 0 names its colour; among equals the first in
    // the order stays.
    if (difference > max) {
      max = difference;
      worst = items_.GetAt(i).GetName();
    }
    // The limits are tested on the figure as the table rounds it: 0.96 is shown as 1.0 and so does
    // not count as below 1. Otherwise the shares would contradict the table.
    const double shown = BVString::Format("%.1f", difference).ToDouble();
    below1 += shown < 1.0;
    belowLimit += shown < 2.5;
  }
  const i32 count = differences.GetCount();
  if (count < 2) return;
  double* const sorted = differences.GetBuffer();
  std::sort(sorted, sorted + count);

  const BVDocWriterStateGuard state(&writer);
  writer.SetOption("TableBorder", "0");
  writer.SetOption("CellAlign", "Left Left");
  writer.SetOption("CellWidths", "100 400");
  writer.BeginTable(2);
  const auto write = [&](const char* label, const BVString& value) {
    writer.TextCell(Localize(label) + ":");
    writer.TextCell(value);
  };
  write("Average dE00", BVString::Format("%.1f", sum / count));
  write("Maximum dE00", BVString::Format("%.1f (%s)", max, worst.CStr()));
  // Four values give the mean of those at 1 and 2, five give the one at 2 twice. For two, the
  // median equals the average and is left out.
  if (count > 2) {
    write("Median", BVString::Format("%.1f", (sorted[(count - 1) / 2] + sorted[count / 2]) / 2));
  }
  write("dE00 < 1", BVString::Format("%.1f%%", 100.0 * below1 / count));
  write("dE00 < 2.5", BVString::Format("%.1f%%", 100.0 * belowLimit / count));
  writer.EndTable();
  writer.StyledText("\n", "LineHeight", "0.5");
}

// What the device values are: a space that everybody knows, or the inks one by one.
BVString BVSpotColorReport::GetDeviceTitle() const {
  // Types of many inks are titled by the names of the inks, but only from a profile of just that
  // type; names from another would label the wrong channels.
  const u32 type = GetDeviceType();
  if (type && !BVColors::IsNColorType(type)) return BVColors::GetTypeName(type);
  const bool hasInks = type && device_ && device_->GetColorSpace() == type;
  const BVArray<BVString> inks =
      hasInks ? GetProfileInkNames(*device_, false).GetChannelNames() : BVArray<BVString>();
  return inks.IsEmpty() ? Localize("Device values") : BVString::Join(inks, ", ");
}

void BVSpotColorReport::WriteSpotTable(BVDocWriter& writer) const {
  BVArray<BVString> titles = {Localize("Name"),
                              Localize("Conversion"),
                              Localize("Target Lab"),
                              GetDeviceTitle(),
                              Localize("Lab (profile)"),
                              BVColorDifference::GetMethodShortName(kDeltaE2000),
                              BVColorDifference::GetMethodShortName(kDeltaE76)};
  // Without a list from SetItems the conversion column goes, and the widths, alignments and
  // margins below must lose an entry too. They are built from the same flag or from the number of
  // titles.
  if (!hasItems_) titles.RemoveAt(1);
  const i32 texts = hasItems_ ? 2 : 1;
  {
    const BVDocWriterStateGuard state(&writer);
    writer.SetOption("Font", "mono");
    writer.SetOption("TableHeading", "1");
    writer.SetOption("PDF.TextSize", "8");
    writer.SetOption("PDF.WordWrap", "7");
    // Figures for more inks than four stand on one line, too, as long as there is room.
    const bool hasManyInks = BVColors::GetChannelCount(GetDeviceType()) > 4;
    const BVString conversion = hasManyInks ? " 105" : " 150";
    const char* const figures = hasManyInks ? " 105 190 105 54 54" : " 110 110 110 54 54";
    // The widths add up to 738, or to 763 for many inks, within the page width of 842 that
    // BeginReport sets by default.
    writer.SetOption("PDF.CellWidths", "150" + (hasItems_ ? conversion : BVString()) + figures);
    writer.SetOption("CellAlign", RepeatWord("Left", texts) + " Center Center Center Right Right");
    writer.SetOption("CellLeftMargin", RepeatWord("5", titles.GetCount()));
    writer.SetOption("CellRightMargin", RepeatWord("5", titles.GetCount()));
    writer.BeginTable(titles.GetCount());
    const BVVector darkGray = BVColors::GetRGBWhite() * 0.25;
    {
      const BVDocWriterStateGuard font(&writer);
      writer.SetOption("PDF.Font", "sans-serif");  // inks have names of any letters, too
      for (const BVString& title : titles) writer.ColorTextCell(title, BVVector(), darkGray);
    }
    for (i32 row = 0; row < order_.GetCount(); ++row) {
      AskHost(1.0 * row / order_.GetCount());  // guides have thousands
      WriteSpotRow(writer, items_.GetAt(order_.GetAt(row)));
    }
    writer.EndTable();
  }
  writer.Text("\n");
  if (std::any_of(items_.begin(), items_.end(), IsIterated)) {
    writer.Text(Localize("dE not displayed for iterated colors"));
    writer.Text("\n");
  }
}

void BVSpotColorReport::WriteSpotRow(BVDocWriter& writer, const Item& item) const {
  const BVVector target = GetTarget(item);
  const bool isMatched = IsMatched(item);
  const bool isFromAlternate = item.conversion == BVSpotColorRule::kFromAlternate;
  const bool isFixed = item.conversion == BVSpotColorRule::kFixed;
  const BVVector predicted = isMatched ? GetPrediction(item) : BVVector();
  // What the colour should look like, and what it will.
  const BVVector left = OrWhite(isFixed && !IsIterated(item) ? predicted : target);
  // Two cases have the same colour on both sides: an alternate shows its target, a fixed colour
  // that was not iterated its prediction. An iterated colour shows its target at the left and
  // white at the right, for it has no prediction.
  const BVVector right = OrWhite(isFromAlternate ? target : predicted);

  const auto write = [&](const BVString& text, const BVVector& color) {
    writer.ColorTextCell(text.IsEmpty() ? BVString("    -    ") : text, BVVector(), color);
  };
  const char* const format = HasRoundedLab(item) ? "%.0f " : nullptr;
  const auto writeLab = [&](const BVVector& lab, const BVVector& color) {
    const BVDocWriterStateGuard state(&writer);
    writer.SetOption("HTML.NoWrap", "1");
    write(isFromAlternate ? BVString() : BVColors::ColorToString(lab, format), color);
  };
  {
    const BVDocWriterStateGuard state(&writer);
    writer.SetOption("PDF.Font", "sans-serif");  // the font that hosts bring for their names
    write(item.GetName(), left);
    if (hasItems_) write(GetConversionText(item), left);
  }
  writeLab(target, left);
  const BVString& device = isFromAlternate || isFixed ? item.dstValue : item.optimizedDstValue;
  write(isMatched ? BVColors::ColorToString(BVColors::ParseColor(kClassDevice, device)) : "",
        right);
  writeLab(predicted, right);

  // The larger the difference, the darker its cell. Red figures could not be read there.
  const double difference = GetDifference(item, kDeltaE2000);
  // Each unit of difference takes 5 off every channel, so 10 takes 50, with 0 as the lowest value.
  // A negative limit turns the warning off. The colour follows the first method and serves both
  // cells; a missing difference leaves them white.
  BVVector cellColor = BVColors::GetRGBWhite();
  if (warningLimit_ >= 0 && difference > warningLimit_) {
    cellColor = BVColors::GetRGBRed() * 0.8;
  } else if (difference >= 0) {
    for (i32 i = 0; i < 3; ++i) cellColor[i] = std::max(cellColor[i] - 5 * difference, 0.0);
  }
  for (const i32 method : {kDeltaE2000, kDeltaE76}) {
    writer.ColorTextCell(difference < 0 ? BVString("    -    ")
                                        : BVString::Format("%5.1f", GetDifference(item, method)),
                         BVVector(), cellColor);
  }
}

BVColorChart BVSpotColorReport::GetDeviceChart() const {
  BVColorChart chart;
  BVMatrix patches;
  BVArray<BVString> names;
  const u32 type = GetDeviceType();
  for (const i32 i : order_) {
    const Item& item = items_.GetAt(i);
    if (!IsPrinted(item)) continue;
    BVVector color = BVColors::ParseColor(
        kClassDevice, item.optimizedDstValue.IsEmpty() ? item.dstValue : item.optimizedDstValue);
    // A matrix has one type for its columns, so a value that is missing, unreadable or has another
    // number of channels stops the chart with an error that names the colour.
    if (!type || color.GetDim() != BVColors::GetChannelCount(type)) {
      BVRaise(BVError::WrongDataType, "BVSpotColorReport", __LINE__, item.GetName().CStr());
    }
    // Even with the right number of channels the value may have been read as another type, such as
    // CMY for RGB.
    color.SetType(type);
    patches.InsertColumn(patches.GetCols(), color);
    names.Add(item.GetName());
  }
  if (names.IsEmpty()) return chart;
  SetNamedPatches(chart, patches, names);
  // Names and colours of inks come from the profile only if it has this very type; otherwise the
  // loop below does not run.
  const bool hasNames = BVColors::IsNColorType(type) && device_ && device_->GetColorSpace() == type;
  for (i32 i = 0; hasNames && i < patches.GetRows(); ++i) {
    chart.GetInfo().SetChannelTypeInfo(i, GetProfileInkName(*device_, i, false),
                                       GetProfileInkColor(*device_, i, false), type,
                                       BVChartInfo::kReplaceChannelName);
  }
  return chart;
}

// As the table shows the colours: device values mean nothing to a screen.
BVColorChart BVSpotColorReport::GetScreenChart() const {
  BVColorChart chart;
  BVMatrix patches;
  BVArray<BVString> names;
  for (const i32 i : order_) {
    const Item& item = items_.GetAt(i);
    // Iterated colours have no prediction and appear with their target. Items without a Lab colour
    // are left out, so this chart can be shorter than that of GetDeviceChart.
    const BVVector predicted = GetPrediction(item);
    const BVVector lab = predicted.GetType() ? predicted : GetTarget(item);
    if (!IsPrinted(item) || !lab.GetType()) continue;
    patches.InsertColumn(patches.GetCols(), lab);
    names.Add(item.GetName());
  }
  if (names.IsEmpty()) return chart;
  SetNamedPatches(chart, patches, names);
  return chart;
}

void BVSpotColorReport::WriteChart(BVDocWriter& writer, const BVString& title) const {
  const BVColorChart chart = BVCast<BVPDFWriter>(&writer) ? GetDeviceChart() : GetScreenChart();
  if (!chart.GetDataCount()) return;
  const auto toChartUnit = [](double points) {
    return static_cast<i32>(ConvertUnit(points, kUnitPoint, kUnitPoint150));
  };
  MeasCoExportChart exporter;
  exporter.SetWriter(&writer);
  exporter.SetOption("WritePatchNames", "true");
  if (auto* const pdf = BVCast<BVPDFWriter>(&writer)) {
    const auto set = [&](const char* key, double points) {
      exporter.SetOption(key, BVString().FromInt(toChartUnit(points)));
    };
    set("ChartWidth", pdf->GetRightEdge() - pdf->GetLeftMargin());
    // On one page, if it can be. Otherwise all its pages have as many rows as the first one.
    constexpr double kMostOfPage = 0.75;
    const double page = pdf->GetTopEdge() - pdf->GetBottomMargin();
    const double height =
        ConvertUnit(exporter.GetHeight(chart.GetDataAt(0).GetCols()), kUnitPoint150, kUnitPoint);
    // A chart that fits on a page asks for its height, plus 1 because the cast cuts off the
    // fraction: 300.6 becomes 301 and not 300. A taller one asks for three quarters of a page.
    pdf->NewPage(static_cast<i32>(height < page ? height + 1 : kMostOfPage * page));
    // The title goes only onto an empty page. It takes room there, so the height that is left is
    // measured after it.
    if (pdf->IsPageEmpty() && !title.IsEmpty()) pdf->StyledText(title + "\n", "Bold", "1");
    set("ChartHeight", pdf->GetY() - pdf->GetBottomMargin());
  } else {
    constexpr i32 kWindow = 880;  // a browser shows a point as a pixel
    // Asks for half the window and doubles it: 440 points times 2 are 880.
    exporter.SetOption("Scale", "2");
    exporter.SetOption("ChartWidth", BVString().FromInt(toChartUnit(kWindow / 2)));
  }
  exporter.ProcessChart(chart, nullptr);
}

BVColorChart BVSpotColorReport::GetLabChart() const {
  BVColorChart chart;
  BVMatrix colors;
  BVArray<BVString> names;
  for (const i32 i : order_) {
    // Takes predictions whether or not the item is matched, so inks of the press can be here
    // though the table shows no Lab for them.
    const BVVector lab = GetPrediction(items_.GetAt(i));
    if (!lab.GetType()) continue;
    colors.InsertColumn(colors.GetCols(), lab);
    names.Add(items_.GetAt(i).GetName());
  }
  SetNamedPatches(chart, colors, names);
  return chart;
}
