/*
 * Checks how paths are built, split into subpaths, measured and written back as content. MakePath
 * turns a short text into a path through AddSegment, so its cases go through the same checks as
 * real operands, and GetSubPaths shows the segments as letters with a space in front of each new
 * subpath. The last test is about rectangles alone, whose union and intersection treat unset ones
 * specially.
 */
#include "pdf/content/Path.h"

#include <string>

#include "pdf/content/Content_test.h"
#include "pdf/content/ElementList.h"

namespace {

// "m 10 10 l 20 20": the letters of the segments, each in front of its numbers.
PDFPath MakePath(const char* text) {
  PDFDoc doc;
  PDFPath path;
  const BVArray<PDFObj> items = MakeOperands(doc, text);
  for (i32 i = 0; i < items.GetCount();) {
    // Only the first letter counts, which makes r of "re".
    const char kind = items[i++].GetName().CStr()[0];
    BVArray<PDFObj> operands;
    // Takes all values up to the next word, however many there are, so that a case can have too
    // few of them.
    for (; i < items.GetCount() && !items[i].IsKeyword(); ++i) operands.Add(items[i]);
    path.AddSegment(kind, operands);
  }
  return path;
}

std::string GetSubPaths(const PDFPath& path) {
  std::string text;
  for (i32 i = 0; i < path.GetSegments().GetCount(); ++i) {
    if (i > 0 && path.BeginsSubPath(i)) text += ' ';
    text += path.GetSegments()[i].kind;
  }
  return text;
}

TEST(PDFPath, SegmentsContinueOrBeginSubpaths) {
  const struct {
    const char *path, *subPaths;
  } cases[] = {
      {"m 10 10 l 20 20 h l 30 30", "mlh l"},
      {"l 5 5 h", ""},
      {"re 0 0 10 10 l 20 20 h h", "r lhh"},
      {"m 0 0 m 1 1 v 1 2 3 4 y 1 2 3 4", "m mvy"},
      {"m 0 0 x 1 2", "m"},
  };
  // In the third case the l follows a closed rectangle and begins a subpath, while both h stay
  // with it. In the second nothing has begun, so nothing is kept, and in the last the x is no kind
  // of segment.
  for (const auto& c : cases) EXPECT_EQ(GetSubPaths(MakePath(c.path)), c.subPaths) << c.path;
  // The l has one number where it needs two; in the next line the second value is a string.
  EXPECT_ERROR(BVError::IndexError, MakePath("m 0 0 l 1"));
  EXPECT_ERROR(BVError::PDFError, MakePath("m 0 (a)"));
}

TEST(PDFPath, BoxesHoldAllPointsBehindTheMatrix) {
  const struct {
    const char* path;
    PDFMatrix matrix;
    PDFRect box;
  } cases[] = {
      {"m 0 0 l 10 0 l 10 10", {2, 0, 0, 2, 5, 5}, {5, 5, 20, 20}},
      {"m 0 0 c 10 10 20 0 30 30", {}, {0, 0, 30, 30}},
      {"re 0 10 10 -10", {}, {0, 0, 10, 10}},
      {"re 1 2 3 4", {0, 1, -1, 0, 0, 0}, {-6, 1, 4, 3}},
      {"m 5 5 h l 7 9", {}, {5, 5, 2, 4}},
      {"", {}, {}},
  };
  // In the first case the matrix doubles and adds 5, so the points 0 0 and 10 10 go to 5 5 and 25
  // 25: a box 20 wide and high. In the fourth, x and y go to -y and x, so y from 2 to 6 becomes x
  // from -6 to -2.
  for (const auto& c : cases) {
    EXPECT_TRUE(MakePath(c.path).GetBBox(c.matrix) == c.box) << c.path;
  }
}

TEST(PDFPath, BecomesContentAgain) {
  const PDFPath path = MakePath("m 10 20 l 30 40.5 h re 1 2 3 4");
  PDFDoc doc;
  BVBuffer text;
  path.Write(&doc, &text);
  EXPECT_STREQ(text.GetString().CStr(), "10 20 m\n30 40.5 l\nh\n1 2 3 4 re\n");

  PDFElementList list;
  path.AppendToElementList(list);
  PDFPath copy;
  for (i32 i = 0; i < list.GetCount(); ++i) {
    const PDFElement* const element = list.GetElement(i);
    copy.AddSegment(element->GetOperator().CStr()[0], element->GetOperands());
  }
  EXPECT_TRUE(PDFPath::IsEqual(path, copy));
  // Differs in the very last value, so a comparison that stops early would miss it.
  EXPECT_FALSE(PDFPath::IsEqual(path, MakePath("m 10 20 l 30 40.5 h re 1 2 3 5")));
}

TEST(PDFRect, NegativeSizesAreTheSameRectangle) {
  PDFDoc doc;
  const PDFRect rect(doc.ParseString("[595 842 0 0]"));
  EXPECT_TRUE(rect == PDFRect(0, 0, 595, 842));
  EXPECT_EQ(rect.GetRight(), 595);
  EXPECT_EQ(rect.GetBottom(), 0);
  EXPECT_FALSE(PDFRect(PDFObj()).IsSet());
  EXPECT_ERROR(BVError::PDFError, PDFRect(doc.ParseString("[0 0 595]")));

  PDFRect box;
  // The box is still unset here, and takes over the other one instead of reaching to the origin.
  box.Union(rect);
  // The negative width makes it span 590 to 600, which widens the box from 595 to 600.
  box.Union(PDFRect(600, 0, -10, 10));
  EXPECT_TRUE(box == PDFRect(0, 0, 600, 842));
  // An unset rectangle does not cut anything. The next one begins at x 700, beyond the box, which
  // leaves no width, but from y 800 to 842 they share 42.
  box.Intersect(PDFRect());
  box.Intersect(PDFRect(700, 800, 100, 100));
  EXPECT_TRUE(box == PDFRect(700, 800, 0, 42));
}

}  // namespace
