/*
 * Tests what a report keeps and how warnings get into it. Values are counted or replaced under
 * free keys, while lists hold texts or records under numbered keys. The tests read results both
 * through the report and through the stores it hands out, since code that edits a list directly
 * must not confuse later calls on the report. The last two tests cover the modes that options give
 * a warning and the list "Warning" it ends in.
 */
#include "base/settings/Report.h"

#include "base/core/Error_test.h"
#include "base/settings/ReportWarning.h"

namespace {

TEST(Report, ValuesWhoseKeysHoldAnything) {
  BVReport report;
  EXPECT_EQ(report.GetValue("a/b", "none"), "none");
  EXPECT_ERROR(7, report.GetValueAt(0));
  EXPECT_ERROR(7, report.GetValueKeyAt(0));
  report.SetValue("a/b", "1");
  for (i32 i = 0; i < 3; ++i) report.IncrementValue("x/y");
  // A text that is no number counts as 0, so the increment of "many" gives "1".
  report.SetValue("word", "many");
  report.IncrementValue("word");

  EXPECT_TRUE(report.HasValue("a/b"));
  EXPECT_FALSE(report.HasValue("a"));
  EXPECT_EQ(report.GetValue("a/b"), "1");
  EXPECT_EQ(report.GetValueKeyAt(0), "a/b");
  EXPECT_EQ(report.GetValueAt(1), "3");
  EXPECT_EQ(report.GetValue("word"), "1");
  EXPECT_ERROR(7, report.GetValueAt(3));

  BVDataBase copy;
  report.CopyTo(&copy);
  // In a store a slash parts the levels of a path, so the copy carries the key with the slash
  // escaped.
  EXPECT_EQ(copy.GetSubDataBaseAt(0)->GetKeyAt(0), "a\\/b");
}

TEST(Report, ListsKeepTheirOrder) {
  BVReport report;
  EXPECT_EQ(report.GetListCount("Page"), 0);
  // A list that does not exist reads as empty at any index, while an index past the end of an
  // existing list raises error 7, as checked below.
  EXPECT_EQ(report.GetListValue("Page", 5), "");
  EXPECT_EQ(report.GetListRecord("Page", 5), nullptr);
  report.AddToList("Page", "one");
  report.AddToList("Page", "one");
  EXPECT_EQ(report.GetListCount("Page"), 1);
  report.AddToList("Page", "one", true);
  // The entry "0" goes and "1" stays. The count is now 1, but that key is in use, so the next
  // entry becomes "2".
  report.RemoveListEntry("Page", 0);
  BVDataBase record;
  record.SetString("Name", "two");
  report.AddRecordToList("Page", record);
  // The list took a copy of the record, which this change must not reach.
  record.SetString("Name", "changed later");

  EXPECT_EQ(report.GetList("Page")->GetKeyAt(0), "1");
  EXPECT_EQ(report.GetList("Page")->GetKeyAt(1), "2");  // "1" is taken
  EXPECT_EQ(report.GetListRecord("Page", 1)->GetString("Name"), "two");
  EXPECT_EQ(report.GetListRecord("Page", 0), nullptr);
  EXPECT_ERROR(7, report.GetListValue("Page", 2));
  report.RemoveList("Page");
  EXPECT_EQ(report.GetList("Page"), nullptr);
}

// A long list is found in other ways than a short one.
TEST(Report, LongListsThatOthersChange) {
  constexpr i32 kCount = 30000;
  BVReport report;
  BVString text;
  for (i32 pass = 0; pass < 2; ++pass) {
    // The second pass offers the same 30000 texts again and must add none.
    for (i32 i = 0; i < kCount; ++i) report.AddToList("Log", text.FromInt(i * 7));
  }
  EXPECT_EQ(report.GetListCount("Log"), kCount);
  BVDataBase copy;
  report.CopyTo(&copy);

  BVDataBase& list = *report.GetList("Log");
  EXPECT_EQ(list.GetKeyAt(kCount - 1), text.FromInt(kCount - 1));
  // These edits pass the report by: "35" at index 5 becomes "changed" and two entries trade
  // places. Duplicates must be judged by what the list holds now, so "changed" is refused and "35"
  // is added again.
  list.SetValueAt(5, "changed");
  list.SwapEntries(0, 1);
  report.AddToList("Log", "changed");
  report.AddToList("Log", "35");  // stood there before
  EXPECT_EQ(report.GetListCount("Log"), kCount + 1);
  report.RemoveListEntry("Log", 0);
  report.AddRecordToList("Log", BVDataBase());
  EXPECT_EQ(list.GetKeyAt(kCount), text.FromInt(kCount + 1));
  report.AddToList("Log", "");  // a record reads as the empty text
  // The copy was taken at 30000 entries and shows 30001, so it shares the list with the report.
  EXPECT_EQ(copy.GetSubDataBaseAt(0)->GetCount(), kCount + 1);

  report.RemoveList("Log");
  // "7" was in the removed list, and nothing remembered of that one may keep it out of the new
  // one.
  report.AddToList("Log", "7");
  EXPECT_EQ(report.GetList("Log")->GetKeyAt(0), "0");
}

TEST(Report, MergedBehindAPrefix) {
  BVReport source, report;
  source.SetValue("File", "a.pdf");
  source.AddToList("Warning", "one");
  source.AddRecordToList("Image", BVDataBase());
  report.SetValue("File", "b.pdf");
  report.Merge(nullptr, "NEW.");
  // Merged twice, the text stays single, but records are not compared and add up to two.
  for (i32 i = 0; i < 2; ++i) report.Merge(&source, "NEW.");
  EXPECT_EQ(report.GetValue("File"), "b.pdf");
  EXPECT_EQ(report.GetValue("NEW.File"), "a.pdf");
  EXPECT_EQ(report.GetListCount("NEW.Warning"), 1);
  EXPECT_EQ(report.GetListCount("NEW.Image"), 2);
}

TEST(Report, NewsAreToldOnceMore) {
  BVReport report;
  const auto tell = [&report] {
    report.SetValue("File", "a.pdf");
    report.IncrementValue("Paths");
    report.IncrementValue("Paths/Old");
    report.AddToList("Warning", "one");
    report.AddToList("Log", "two", true);
    report.AddRecordToList("Image", BVDataBase());
  };
  for (i32 i = 0; i < 2; ++i) tell();
  const BVReport::Extent before = report.GetExtent();
  tell();
  report.AddToList("Late", "three");
  // The news hold what the third round added: one step for each counter, one "Log" text, one
  // record and the list "Late". Told twice more, 3 becomes 5. "Warning" gained nothing in that
  // round, and "Late" grows from 1 to 3 because repeating does not look for duplicates.
  const BVReport news = report.GetNews(before);
  for (i32 i = 0; i < 2; ++i) report.Repeat(news);
  EXPECT_EQ(report.GetValue("File"), "a.pdf");
  EXPECT_EQ(report.GetValue("Paths"), "5");
  EXPECT_EQ(report.GetValue("Paths/Old"), "5");
  EXPECT_EQ(report.GetListCount("Warning"), 1);
  EXPECT_EQ(report.GetListCount("Log"), 5);
  EXPECT_EQ(report.GetListCount("Image"), 5);
  EXPECT_EQ(report.GetListCount("Late"), 3);
}

TEST(ReportWarning, ModesThatOptionsChoose) {
  const struct {
    const char *name, *options;
    i32 mode;
  } cases[] = {
      {"RasterizeToRGBGray", "", 1},
      {"HasTransparency", "", 0},
      {"HasTransparency", "ReportWarning_All = true", 1},
      {"HasTransparency", "ReportWarning_HasTransparency = 2", 2},
      {"LargeTIFF", "ReportWarning_LargeTIFF = 5", 1},
      {"LargeTIFF", "ReportWarning_LargeTIFF = 0", 0},
      {"LargeTIFF", "ReportWarning_LargeTIFF = 0\r\nReportWarning_All = true", 1},
      {"LargeTIFF", "ReportWarnings = false\r\nReportWarning_All = true", 0},
      {"LargeTIFF", "ReportWarning_ThrowError = true", 2},
      {"HasTransparency", "ReportWarning_ThrowError = true", 0},
      {"Unknown", "", 0},
      {"Unknown", "ReportWarning_Unknown = 1", 1},
  };
  // The cases fix the precedence: "ReportWarnings" false beats all else, "ReportWarning_All" lifts
  // even a name set to 0, a mode out of range such as 5 falls back to the default, and errors are
  // made only of warnings that are reported.
  for (const auto& c : cases) {
    BVDataBase options;
    options.Parse(c.options);
    EXPECT_EQ(GetReportWarningMode(c.name, &options), c.mode) << c.name << ", " << c.options;
  }
  EXPECT_EQ(GetReportWarningMode("LargeTIFF", nullptr), 1);
}

TEST(ReportWarning, EachNameOnce) {
  BVReport report;
  for (i32 i = 0; i < 2; ++i) ReportWarning("LargeTIFF", nullptr, &report);
  // Quiet by default, so the list stays at one entry until the name is added whatever the mode.
  ReportWarning("HasOverprint", nullptr, &report);
  EXPECT_EQ(report.GetListCount("Warning"), 1);
  AddReportWarning("HasOverprint", &report);
  EXPECT_EQ(report.GetListCount("Warning"), 2);
  AddReportWarning("HasOverprint", nullptr);

  // Hosts know them by their numbers.
  EXPECT_EQ(GetReportWarningName(36), "FilesNotEqual");
  EXPECT_ERROR(7, GetReportWarningName(GetReportWarningCount()));
}

}  // namespace
