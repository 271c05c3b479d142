/*
 * Arranges the patches of a chart in full columns, cuts them into pages and draws a page on a
 * graphic. Create settles the number of rows, pads and reorders the patches, and then calls Begin,
 * DrawPage for the pages and End, which derived classes fill in. They hand each page to DrawChart,
 * where a PageDrawer places everything by a Layout computed from the same settings. Patches are
 * passed on column by column, and "Height" in the settings has to be the rows of the page at hand,
 * so it is rewritten before a page is drawn.
 */
#include "report/CreateChart.h"

#include <algorithm>

#include "chart/model/SortColors.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/ProcessInkNames.h"

namespace {

constexpr double kLightGray = 30;  // lighter patches need a line to be told apart
constexpr i32 kSquare = 5;         // of the chart's number

// The patches of columns with `rows` patches, row after row; and back, for that many columns.
BVMatrix Transpose(const BVMatrix& patches, i32 rows) {
  // `rows` is the length of the runs as they are now: 12 patches in columns of 4 go with 4, and
  // back with 3.
  return patches.GetCols() == 0 ? patches : SortColorSet(patches, rows, kOrderTranspose, nullptr);
}

// A number that older settings have under another name.
i32 GetNumber(const BVDataBase& settings, const char* key, const char* oldKey) {
  // The default of -1 tells a missing value from a 0 that was set, which must not fall back to the
  // old name.
  const i32 value = settings.GetInt(key, -1);
  return value < 0 ? settings.GetInt(oldKey, 0) : value;
}

// Where everything stands on a page.
struct Layout {
  Layout(const BVMatrix& patches, const BVDataBase& settings) {
    rows = std::max(settings.GetInt("Height", 0), 1);
    // Rounded up, so a column that is not full counts: 10 patches in 4 rows give 3 columns.
    columns = (patches.GetCols() + rows - 1) / rows;
    patchWidth = std::max(GetNumber(settings, "PatchWidth", "Patch-Width"), 1);
    patchHeight = std::max(GetNumber(settings, "PatchHeight", "Patch-Height"), 1);
    const bool hasLines = settings.GetBool("SeparatorH") || settings.GetBool("SeparatorV");
    // Separators are drawn inside the gaps and would vanish in a gap of 0.
    gap = std::max(GetNumber(settings, "Gap", "GapSize"), hasLines ? 1 : 0);
    textHeight = GetNumber(settings, "TextHeight", "Text-Height");

    const BVString borders = settings.GetString("Borders");
    i32* const sides[] = {&left, &top, &right, &bottom};
    for (i32 i = 0; i < 4; ++i) {
      *sides[i] = borders.GetToken(i).ToInt() + (settings.GetBool("Frame") ? 1 : 0);
    }
    if (settings.GetBool("Labels")) {
      left += patchWidth;
      bottom += patchHeight;
    }
    if (!settings.GetString("Title").IsEmpty()) top += textHeight;
    if (settings.GetInt("ChartID") > 0) top += kSquare;
    if (!settings.GetString("Copyright").IsEmpty()) bottom += textHeight;
    // There is a gap on both outer sides too: 3 columns of 10 with gaps of 2 take 30 + 4 * 2 = 38
    // between the borders.
    width = left + columns * patchWidth + (columns + 1) * gap + right;
    height = top + rows * patchHeight + (rows + 1) * gap + bottom;
  }

  // The start of the gap before the column; its patch begins one gap further on. The number of
  // columns itself is allowed and gives the last gap, as GetY does for the labels below.
  i32 GetX(i32 column) const { return left + column * (gap + patchWidth); }
  i32 GetY(i32 row) const { return top + row * (gap + patchHeight); }

  i32 rows, columns, patchWidth, patchHeight, gap, textHeight;
  i32 left = 0, top = 0, right = 0, bottom = 0;
  i32 width, height;
};

// 1 is "A", 26 "Z", 27 "a", 52 "z", 53 "AA".
BVString ToLetters(i32 number) {
  constexpr i32 kLetters = 52;
  BVString text;
  // No letter stands for zero, hence the - 1 in both places: 53 gives 52 % 52 = 0, "A", and leaves
  // 52 / 52 = 1, another "A". A number of 0 gives an empty text.
  for (; number > 0; number = (number - 1) / kLetters) {
    const i32 letter = (number - 1) % kLetters;
    text = BVString(static_cast<char>(letter < 26 ? 'A' + letter : 'a' + letter - 26)) + text;
  }
  return text;
}

// "A" to "Z", "2A" and so on.
BVString ToColumnName(i32 column) {
  const BVString letter(static_cast<char>('A' + column % 26));
  return column < 26 ? letter : BVString().FromInt(column / 26 + 1) + letter;
}

// Draws one page. It refers to the patches and settings of the caller, which have to outlive it.
class PageDrawer {
 public:
  PageDrawer(BVGraphicInterface& graphic, const BVMatrix& patches, const BVDataBase& settings)
      : graphic_(graphic), patches_(patches), settings_(settings), layout_(patches, settings) {
    black_ = BVCreateChart::GetLabelColor(patches.GetType(), settings);
  }

  void Draw() {
    // The page grows to the size asked for but never shrinks below what the layout needs.
    const double width = std::max(layout_.width, settings_.GetInt("PageWidth", -1));
    const double height = std::max(layout_.height, settings_.GetInt("PageHeight", -1));
    graphic_.BeginGraphic(width, height);
    graphic_.SetColor(BVColors::GetWhite(patches_.GetType()));
    graphic_.FillRect(0, 0, width, height);
    for (i32 i = 0; i < patches_.GetCols(); ++i) DrawPatch(i);
    DrawNumber(settings_.GetInt("ChartID"));
    // Patches and number leave their own colours behind; labels, texts and frame all rely on this
    // one.
    graphic_.SetColor(black_);
    DrawLabels(GetNumber(settings_, "LabelHeight", "Label-Height"));
    DrawTexts(width, height);
    if (settings_.GetBool("Frame")) DrawFrame();
  }

 private:
  bool IsLight(i32 patch) const {
    return ConvertColor(kColorGray, patches_.GetColumn(patch))[0] < kLightGray;
  }

  void DrawPatch(i32 i) {
    // Patches run down the columns: with 5 rows, patch 7 is in row 2 of column 1.
    const i32 row = i % layout_.rows, gap = layout_.gap;
    const i32 x = layout_.GetX(i / layout_.rows), y = layout_.GetY(row);
    const i32 width = layout_.patchWidth, height = layout_.patchHeight;
    graphic_.SetColor(patches_.GetColumn(i));
    graphic_.FillRect(x + gap, y + gap, width, height);
    // SeparatorV parts patches that lie one above the other, so its lines run across; SeparatorH
    // gives the upright ones.
    const bool across = settings_.GetBool("SeparatorV"), upright = settings_.GetBool("SeparatorH");
    if ((!across && !upright) || !IsLight(i)) return;
    const i32 last = patches_.GetCols() - 1;
    // A patch without a neighbour stands in for it, so that a light patch at the edge gets its
    // outer line.
    const i32 below = row == layout_.rows - 1 || i == last ? i : i + 1;
    const i32 beside = i + layout_.rows > last ? i : i + layout_.rows;
    graphic_.SetColor(black_);
    // The patch above or to the left draws the line between two light ones. Only the first row and
    // the first column have to draw their own upper and left edges.
    if (across && row == 0) graphic_.FillRect(x + gap, y, width, gap);
    if (across && IsLight(below)) graphic_.FillRect(x + gap, y + gap + height, width, gap);
    if (upright && i < layout_.rows) graphic_.FillRect(x, y + gap, gap, height);
    if (upright && IsLight(beside)) graphic_.FillRect(x + gap + width, y + gap, gap, height);
  }

  void DrawNumber(i32 number) {
    if (number <= 0) return;
    BVVector color = black_;
    // A black of one ink keeps that ink and gets 50 of whichever of the first three are missing: 0
    // 0 0 100 becomes 50 50 50 100. A black of several inks has the first three set to 50. Colours
    // with up to three channels stay as they are.
    const bool isOneInk = black_.GetSum() <= 100;
    for (i32 i = 0; color.GetDim() > 3 && i < 3; ++i) {
      if (!isOneInk || color[i] <= 0) color[i] = 50;
    }
    graphic_.SetColor(color);
    // The squares stand directly on the upper edge of the first row, in the room that Layout added
    // to the top.
    const i32 x = layout_.left + layout_.gap + kSquare, y = layout_.top + layout_.gap - kSquare;
    // The lowest bit is at the left: 6 leaves the first place empty and fills the second and
    // third. There is one place fewer than there are columns, and bits beyond that are not drawn.
    for (i32 bit = 0; bit + 1 < layout_.columns && bit < 31 && number >> bit; ++bit) {
      if (number >> bit & 1) graphic_.FillRect(x + kSquare * bit, y, kSquare, kSquare);
    }
  }

  void DrawLabels(i32 size) {
    if (!settings_.GetBool("Labels") || size < 1) return;
    graphic_.SetTextSize(size);
    const bool hasLetterRows = settings_.GetBool("catchLayout");
    const double height = graphic_.GetTextHeight();
    // A name that is larger than its patch starts at the patch's edge instead of before it.
    const auto center = [](double room, double needed) {
      return std::max(0.0, (room - needed) / 2);
    };
    for (i32 column = 0; column < layout_.columns; ++column) {
      const BVString name =
          hasLetterRows ? BVString::Format("%2d", column + 1) : ToColumnName(column);
      const double width = hasLetterRows ? height : graphic_.GetTextWidth(name);
      graphic_.DrawText(name,
                        layout_.GetX(column) + layout_.gap + center(layout_.patchWidth, width),
                        layout_.GetY(layout_.rows) + layout_.gap);
    }
    // DrawPages moves this on, so that labels continue from page to page.
    const i32 first = settings_.GetInt("FirstRowNumber", 1);
    for (i32 row = 0; row < layout_.rows; ++row) {
      const BVString name =
          hasLetterRows ? ToLetters(first + row) : BVString::Format("%4d", first + row);
      const double needed = hasLetterRows ? graphic_.GetTextWidth(name) : height;
      graphic_.DrawText(name, 1,
                        layout_.GetY(row) + layout_.gap + center(layout_.patchHeight, needed));
    }
  }

  void DrawTexts(double width, double height) {
    if (layout_.textHeight < 1) return;
    graphic_.SetTextSize(layout_.textHeight);
    const BVString title = settings_.GetString("Title"), line = settings_.GetString("Copyright");
    if (!title.IsEmpty()) {
      graphic_.DrawText(title, (width - graphic_.GetTextWidth(title)) / 2, 2);
    }
    if (!line.IsEmpty()) {
      graphic_.DrawText(line, layout_.left, height - graphic_.GetTextHeight() - 1);
    }
  }

  // Layout has kept one unit free on each side for these bars.
  void DrawFrame() {
    const double width = graphic_.GetWidth(), height = graphic_.GetHeight();
    graphic_.FillRect(0, 0, width - 1, 1);
    graphic_.FillRect(0, height - 1, width - 1, 1);
    graphic_.FillRect(0, 0, 1, height - 1);
    graphic_.FillRect(width - 1, 0, 1, height - 1);
  }

  BVGraphicInterface& graphic_;
  const BVMatrix& patches_;
  const BVDataBase& settings_;
  const Layout layout_;
  BVVector black_;
};

}  // namespace

BVCreateChart::~BVCreateChart() = default;

// "Height" has to be the final number of rows: 0 or a negative number counts as one row here,
// since only Create resolves those.
void BVCreateChart::GetChartSize(const BVMatrix& patches, const BVDataBase& settings, double& width,
                                 double& height) {
  const Layout layout(patches, settings);
  width = layout.width;
  height = layout.height;
}

BVVector BVCreateChart::GetLabelColor(u32 type, const BVDataBase& settings) {
  const bool hasAnyInks = BVColors::IsNColorType(type);
  if (hasAnyInks && !settings.GetBool("HasBlackChannel", true)) {
    return BVColors::GetBlack(type, BVColors::kThreeInks);
  }
  // A channel out of range is ignored, and the usual black ink is taken.
  const i32 black = hasAnyInks ? settings.GetInt("BlackChannel", -1) : -1;
  return black >= 0 && black < BVColors::GetChannelCount(type)
             ? BVColors::GetChannelDisplayColor(type, black)
             : BVColors::GetBlack(type, BVColors::kBlackInk);
}

void BVCreateChart::DrawChart(BVGraphicInterface* graphic, const BVMatrix& patches,
                              const BVDataBase& settings) {
  if (!graphic) BVRaise(BVError::ArgErr, "BVCreateChart", __LINE__);
  PageDrawer(*graphic, patches, settings).Draw();
}

BVString BVCreateChart::MakePageFileName(const BVFileSpec& file, i32 page, i32 pageCount) {
  if (pageCount < 2) return file.GetPath();
  return file.GetFolder() + file.GetBaseName() + BVString::Format("_%d_%d.", page + 1, pageCount) +
         file.GetExtension();
}

// Device colours win over measured ones, which are converted to Lab. With neither, the matrix is
// empty.
BVMatrix BVCreateChart::GetPatches() const {
  if (chart_.FindColorType(kClassDevice)) return chart_.GetData(kClassDevice);
  const BVMatrix cie = chart_.GetData(kClassCIE);
  return cie.GetCols() > 0 ? ConvertColors(kColorLab, cie) : cie;
}

void BVCreateChart::Create() {
  BVMatrix patches = GetPatches();
  i32 height = settings_.GetInt("Height", 0);
  // A height of 0 asks the chart, and if that has none either, the number of patches decides.
  if (height == 0) height = chart_.GetLayout(false);
  if (height == 0) height = BVColorChart::LayoutForPatchCount(patches.GetCols());
  i32 rows = std::max(std::abs(height), 1);
  const u32 type = patches.GetType();
  // White patches fill the last column, as transposing and cutting into pages count on full ones:
  // 10 patches in 4 rows become 12.
  while (patches.GetCols() % rows != 0) {
    patches.InsertColumn(patches.GetCols(), BVColors::GetWhite(type));
  }
  if (height < 0 && patches.GetCols() > 0) {
    // The patches were listed along the rows: -4 with 12 patches means 3 rows of 4, so they are
    // turned into columns of 3.
    const i32 lines = patches.GetCols() / rows;
    patches = Transpose(patches, rows);
    rows = lines;
  }
  if (BVColors::IsNColorType(type)) {
    channelNames_ =
        chart_.GetChannelNames(BVColorChart::kDefaultNames | BVColorChart::kUniqueNames);
    channelColors_ = chart_.GetChannelColors(kColorCMYK);
    constexpr i32 kBlack = 3;
    // A channel set by the caller stays, and the first name that matches ends the search, because
    // the key exists from then on.
    for (i32 i = 0; i < channelNames_.GetCount() && !settings_.HasKey("BlackChannel"); ++i) {
      if (IsProcessInkName(channelNames_[i], kBlack)) settings_.SetInt("BlackChannel", i);
    }
  }
  Begin();
  settings_.SetInt("Height", rows);
  const i32 rowsPerPage = settings_.GetInt("RowsPerPage", 0);
  // If all rows fit exactly, this still goes through DrawPages, and the title gets its "Page 1 of
  // 1".
  if (rowsPerPage >= 1 && rowsPerPage <= rows) {
    DrawPages(patches, rows, rowsPerPage);
  } else {
    settings_.SetInt("FirstRowNumber", 1);
    DrawPage(0, 1, patches, settings_);
  }
  End();
}

void BVCreateChart::DrawPages(const BVMatrix& patches, i32 rows, i32 rowsPerPage) {
  const i32 columns = patches.GetCols() / rows, needed = (rows + rowsPerPage - 1) / rowsPerPage;
  const i32 wanted = settings_.GetInt("PageIndex", -1), most = settings_.GetInt("MaxPages", 0);
  // MaxPages changes the count in titles and file names, while the loop stops at the pages that
  // have rows.
  const i32 count = most > 0 ? most : needed;
  // Row after row, the patches of a page lie side by side and can be cut out in one piece.
  const BVMatrix byRow = Transpose(patches, rows);
  // Read before the loop, which overwrites "Title" for each page.
  const BVString plain = settings_.GetString("Title"), many = settings_.GetString("TitleTemplate");
  const BVString title = count < 2 || many.IsEmpty() ? plain : many;
  // Rows that there are not need no page.
  for (i32 page = 0; page < std::min(count, needed); ++page) {
    if (wanted >= 0 && page != wanted) continue;
    // With 25 rows and 10 on a page, page 2 starts at row 20 and has the 5 that are left.
    const i32 first = page * rowsPerPage, rowsHere = std::min(rowsPerPage, rows - first);
    settings_.SetString("Title", title + BVString::Format(" Page %d of %d", page + 1, count));
    settings_.SetInt("FirstRowNumber", first + 1);
    settings_.SetInt("Height", rowsHere);
    const BVMatrix part = byRow.SubMatrix(0, first * columns, byRow.GetRows(), rowsHere * columns);
    // Back to columns, the order in which PageDrawer counts.
    DrawPage(page, count, Transpose(part, columns), settings_);
  }
}
