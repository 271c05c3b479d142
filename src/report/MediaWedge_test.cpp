/*
 * Checks where wedges land, how page boxes grow, what labels and images look like, and how lists
 * are stored. Most cases write small PDF files into the test folder, place wedges made from them
 * on a document of two pages, and compare the boxes and the matrices in the added content streams.
 * The label cases save the loaded page and run external PDF tools on it, so these must be
 * installed.
 */
#include "report/MediaWedge.h"

#include <algorithm>
#include <regex>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "color/space/ColorTypes.h"
#include "image/codec/PixMapCodecs.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc_test.h"

namespace {

class MediaWedges : public TestFolder {
 protected:
  // A page of that size whose corner is at (5, 7).
  BVMediaWedge MakeWedge(int width, int height, i32 position, const std::string& page = "") {
    // The file name holds only the size, so wedges of one size share a file, which is read only on
    // Load. If `page` differs for the same size, load the first wedge before making the second.
    const std::string size = std::to_string(width) + "x" + std::to_string(height);
    const std::string box =
        "/MediaBox[5 7 " + std::to_string(5 + width) + " " + std::to_string(7 + height) + "]";
    BVMediaWedge wedge;
    wedge.SetSpec(BVFileSpec(
        Put(size + ".pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                                    "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + box + page + ">>",
                                    MakeStreamObject("", "0 1 0 0 k 5 7 999 999 re f")}))
            .c_str()));
    wedge.SetPosition(position);
    wedge.SetActive(true);
    return wedge;
  }
};

// Both pages inherit 595 by 842 from their parent. They have no contents, so streams found on them
// later come from the wedges.
const std::vector<std::string> kTwoPages = {
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 595 842]>>",
    "<</Type/Page/Parent 2 0 R>>", "<</Type/Page/Parent 2 0 R>>"};

// The result ends with a space, as the expected strings do.
std::string GetBox(const PDFObj& page, PDFAtom key) {
  std::string text;
  for (i32 i = 0; i < 4; ++i) {
    text += BVString::Format("%g ", page.DictGet(key).ArrayAt(i).GetReal()).CStr();
  }
  return text;
}

TEST_F(MediaWedges, EachBesideItsEdge) {
  // In the second case both wedges fit below, and the deeper one sets -30. In the third, 400 + 300
  // exceeds 595, so the second wedge goes to the right side and widens the box by its height: 595
  // + 20 = 615.
  const struct {
    std::vector<BVMediaWedge> wedges;
    const char* box;
    const char* last;  // the matrix of the last one
  } kCases[] = {
      {{MakeWedge(200, 30, -1)}, "-30 0 595 842 ", "1 0 0 1 -30 842.000000 cm\n0 -1 1 0 0 0 cm\n"},
      {{MakeWedge(200, 30, 0), MakeWedge(300, 10, 0)},
       "0 -30 595 842 ",
       "1 0 0 1 200 -10.000000 cm\n"},
      // No room is left below the page.
      {{MakeWedge(400, 30, 0), MakeWedge(300, 20, 0)},
       "0 -30 615 842 ",
       "1 0 0 1 595 842.000000 cm\n0 -1 1 0 0 0 cm\n"},
      {{MakeWedge(10, 20, 2)}, "0 0 595 862 ", "1 0 0 1 0 842.000000 cm\n"},
  };
  for (const auto& [wedges, box, last] : kCases) {
    BVMediaWedgePlacement placement;
    placement.Add(BVMediaWedge());  // not active
    for (const BVMediaWedge& wedge : wedges) placement.Add(wedge);
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF(kTwoPages)));
    placement.PlaceOnPages(&doc, PDFPageRange(), true, BVDataBase());
    const BVArray<PDFObj> pages = GetPDFPages(&doc);
    for (const PDFObj& page : pages) {
      for (const PDFAtom key : {"MediaBox"_pdf, "CropBox"_pdf, "TrimBox"_pdf, "BleedBox"_pdf}) {
        EXPECT_EQ(GetBox(page, key), box);
      }
    }
    // The second page shows that a wedge loaded for the first page is placed again.
    const PDFObj contents = pages[1].DictGet("Contents"_pdf);
    ASSERT_EQ(contents.ArraySize(), static_cast<i32>(wedges.size()));
    const PDFObj forms = GetPDFResourceCategory(pages[1], "XObject"_pdf, false);
    const PDFObj form = forms.DictValueAt(forms.DictSize() - 1);
    EXPECT_EQ(ReadData(contents.ArrayAt(contents.ArraySize() - 1)),
              std::string("q\n") + last + "1 0 0 1 -5.000000 -7.000000 cm\n/MediaWedge" +
                  std::to_string(form.GetObjNum()) + " Do\nQ\n");
    EXPECT_TRUE(GetPrivateValues(form, "SkipColorConversion"_pdf).IsBoolValue(true));
  }
}

// Without needless zeros and on one line.
std::string Simplify(const std::string& content) {
  // The lazy digits keep at least one behind the point: 0.100000000 becomes 0.1, and -625.000000
  // becomes -625.0.
  return std::regex_replace(std::regex_replace(content, std::regex("(\\.\\d+?)0*\\b"), "$1"),
                            std::regex("\n"), " ");
}

// Below what people see, and as large as it is.
TEST_F(MediaWedges, OnPagesThatAreTurnedOrCountInLargerUnits) {
  // With Rotate 90 the page is seen from y = -595 to 0, so a wedge of 30 below it starts at -625;
  // in the page's own units that moves the right edge to 625. With a unit of 10, 30 points are 3
  // units.
  const struct {
    const char *page, *box, *matrix;
  } kCases[] = {
      {"/Rotate 90", "0 0 625 842 ", "0.0 1.0 -1.0 0.0 0 0 cm 1 0 0 1 0 -625.0 cm"},
      {"/Rotate -180", "0 0 595 872 ", "-1.0 0.0 0.0 -1.0 0 0 cm 1 0 0 1 -595 -872.0 cm"},
      {"/Rotate 270", "-30 0 595 842 ", "0.0 -1.0 1.0 0.0 0 0 cm 1 0 0 1 -842 -30.0 cm"},
      {"/UserUnit 10", "0 -3 595 842 ", "0.1 0.0 0.0 0.1 0 0 cm 1 0 0 1 0 -30.0 cm"},
  };
  for (const auto& [page, box, matrix] : kCases) {
    std::vector<std::string> objects = kTwoPages;
    // Puts the key right after the "<<" of the first page.
    objects[2].insert(2, page);
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF(objects)));
    BVMediaWedgePlacement placement;
    placement.Add(MakeWedge(200, 30, BVMediaWedge::kBottom));
    placement.PlaceOnPages(&doc, PDFPageRange(), true, BVDataBase());
    const PDFObj result = GetPDFPages(&doc)[0], contents = result.DictGet("Contents"_pdf);
    EXPECT_EQ(GetBox(result, "MediaBox"_pdf), box);
    const std::string plain = Simplify(ReadData(contents.ArrayAt(0)));
    // Position 0 means that the matrix back from the view precedes all others.
    EXPECT_EQ(plain.find("q " + std::string(matrix) + " 1 0 0 1 -5.0 -7.0 cm"), 0u) << plain;
  }
}

TEST_F(MediaWedges, MayBeSuchPagesThemselves) {
  // A page of 20 by 100 at (5, 7) with Rotate 90 is seen as 100 by 20 with its corner at (7, -25),
  // hence the shift by -7 and 25. A unit of 2 doubles both size and corner.
  const struct {
    const char* page;
    double width, height;
    const char* matrix;
  } kCases[] = {{"/Rotate 90", 100, 20, "1 0 0 1 -7.0 25.0 cm 0.0 -1.0 1.0 0.0 0 0 cm"},
                {"/UserUnit 2", 40, 200, "1 0 0 1 -10.0 -14.0 cm 2.0 0.0 0.0 2.0 0 0 cm"}};
  for (const auto& c : kCases) {
    BVMediaWedge wedge = MakeWedge(20, 100, BVMediaWedge::kBottom, c.page);
    // Loaded here so that the size can be read; the copy in the placement shares the page.
    wedge.Load();
    EXPECT_EQ(wedge.GetWidth(), c.width);
    EXPECT_EQ(wedge.GetHeight(), c.height);
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF(kTwoPages)));
    BVMediaWedgePlacement placement;
    placement.Add(wedge);
    placement.PlaceOnPages(&doc, PDFPageRange(), true, BVDataBase());
    const PDFObj contents = GetPDFPages(&doc)[0].DictGet("Contents"_pdf);
    EXPECT_NE(Simplify(ReadData(contents.ArrayAt(0))).find(c.matrix), std::string::npos);
  }
}

TEST_F(MediaWedges, WithoutOneThePageKeepsItsBoxes) {
  BVMediaWedgePlacement placement;
  placement.Add(BVMediaWedge());  // not active
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(kTwoPages)));
  placement.PlaceOnPages(&doc, PDFPageRange(), true, BVDataBase());
  // kTwoPages has no TrimBox, so one found here could only come from the placement.
  EXPECT_FALSE(GetPDFPages(&doc)[0].DictHas("TrimBox"_pdf));
}

TEST_F(MediaWedges, StayInPlaceWhateverThePageSets) {
  std::vector<std::string> objects = kTwoPages;
  objects[2] = "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>";
  // Becomes object 5. It leaves a doubled scale and a white fill behind, which would otherwise
  // apply to the wedges.
  objects.push_back(MakeStreamObject("", "2 0 0 2 0 0 cm 1 g"));
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(objects)));
  BVMediaWedgePlacement placement;
  for (const i32 edge : {0, 2}) placement.Add(MakeWedge(200, 30, edge));
  placement.PlaceOnPages(&doc, PDFPageRange(), true, BVDataBase());
  const PDFObj contents = GetPDFPages(&doc)[0].DictGet("Contents"_pdf);
  // "q", the page's own stream, "Q" and two wedges: one enclosure serves both.
  ASSERT_EQ(contents.ArraySize(), 5);
  EXPECT_EQ(ReadData(contents.ArrayAt(0)), "q\n");
  EXPECT_EQ(ReadData(contents.ArrayAt(2)), "Q\n");
}

TEST_F(MediaWedges, WhatDoesNotFit) {
  // 900 is longer than each edge of a 595 by 842 page. 700 is too long for the top but fits at the
  // left, which is tried next. 4 is no position.
  const struct {
    BVMediaWedge wedge;
    i32 code;
  } kCases[] = {{MakeWedge(900, 5, 0), BVError::GeneralErr},
                {MakeWedge(700, 5, 2), BVError::NoErr},
                {MakeWedge(5, 5, 4), BVError::IndexError}};
  for (const auto& [wedge, code] : kCases) {
    BVMediaWedgePlacement placement;
    placement.Add(wedge);
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF(kTwoPages)));
    EXPECT_ERROR(code, placement.PlaceOnPages(&doc, PDFPageRange(), true, BVDataBase()));
    EXPECT_ERROR(BVError::ArgErr,
                 placement.PlaceOnPages(nullptr, PDFPageRange(), true, BVDataBase()));
  }
  BVMediaWedge wedge;
  EXPECT_ERROR(BVError::ArgErr, wedge.Load());
  // Just the signature of a PNG, with no picture behind it.
  wedge.SetSpec(BVFileSpec(Put("logo.png", "\x89PNG\r\n\x1A\n").c_str()));
  EXPECT_ERROR(BVError::FormatErr, wedge.Load());
  wedge.SetSpec(BVFileSpec(Put("strip.pdf", "").c_str()));
  try {
    wedge.Load();
    FAIL() << "An empty wedge was taken";
  } catch (const BVError& error) {
    EXPECT_STREQ(error.GetMessage(), "strip.pdf: The file is empty");
  }
}

TEST_F(MediaWedges, LabelsAreAsLargeAsTheirText) {
  BVMediaWedge wedge;
  // $date in lower case is not one of the names that FillIn replaces, so it must stay.
  wedge.SetText("Mark: $Configuration $date\nMy own line");
  BVDataBase values;
  values.SetString("Name", "Offset");
  values.SetString("DstProfile", "C:\\Profiles\\Press.icc");
  wedge.SetValues(values);
  wedge.Load();
  // Six standard lines and two of its own make 8. At text size 4 they must take more than 32
  // points, and less than 64.
  EXPECT_LT(wedge.GetWidth(), 150);
  EXPECT_GT(wedge.GetWidth(), 40);
  EXPECT_GT(wedge.GetHeight(), 8 * 4);
  EXPECT_LT(wedge.GetHeight(), 8 * 8);
  BVBuffer file;
  wedge.GetDocument()->Save(&file);
  const std::string path =
      Put("label.pdf", {reinterpret_cast<const char*>(file.GetData()), file.GetSize()});
  ASSERT_EQ(std::system(("pdftotext " + path + " " + folder + "label.txt").c_str()), 0);
  const std::string text = Text("label.txt");
  for (const char* line :
       {"Mark: Offset $date", "Output Profile: Press.icc", "Converted with: / Offset"}) {
    EXPECT_NE(text.find(line), std::string::npos) << line << "\n" << text;
  }
  // The "y" of the last line is whole: below it there is paper.
  ASSERT_EQ(std::system(("pdftoppm -gray -r 300 " + path + " " + folder + "label").c_str()), 0);
  // There is one grey byte per pixel. More than 40 points of width are at least 166 pixels at 300
  // per inch, so the last 100 bytes lie within the bottom row.
  const std::string picture = Text("label-1.pgm"), lastRow = picture.substr(picture.size() - 100);
  EXPECT_EQ(lastRow.find_first_not_of('\xFF'), std::string::npos);
  PDFDoc* const loaded = wedge.GetDocument();
  wedge.Load();
  EXPECT_EQ(wedge.GetDocument(), loaded);
  // This drops the text as well, so nothing is left to load.
  wedge.SetSpec(BVFileSpec());
  EXPECT_ERROR(BVError::ArgErr, wedge.Load());
}

// Documents of some standards name no font that they don't bring. The letters are those of the
// text, also where Latin 1 lacks them.
TEST_F(MediaWedges, LabelsBringTheirFontWhereTheyMust) {
  BVMediaWedge wedge;
  wedge.SetText("Größe – Łódź „Żółć“");
  // Has to be set before Load, which makes the label only once.
  wedge.SetBringsFont(true);
  wedge.Load();
  BVBuffer file;
  wedge.GetDocument()->Save(&file);
  const std::string path =
      Put("label.pdf", {reinterpret_cast<const char*>(file.GetData()), file.GetSize()});
  const std::string command = "pdffonts " + path + " >" + folder +
                              "fonts && pdftoppm -gray -r 300 " + path + " " + folder +
                              "label && pdftotext " + path + " " + folder + "label.txt";
  // The commands are joined with &&, so 0 means that all three succeeded.
  ASSERT_EQ(std::system(command.c_str()), 0);
  for (const char* word : {"Größe –", "Łódź „Żółć“"}) {
    EXPECT_NE(Text("label.txt").find(word), std::string::npos) << Text("label.txt");
  }
  // The glyphs of Type 3 fonts are drawings within the file, so finding these and no Type 1 shows
  // that the named fonts were replaced.
  EXPECT_NE(Text("fonts").find("Type 3"), std::string::npos);
  EXPECT_EQ(Text("fonts").find("Type 1"), std::string::npos);
  const std::string picture = Text("label-1.pgm");
  const auto black = std::count(picture.begin(), picture.end(), '\0');
  // More than a fiftieth of the picture is fully black, so the letters are really drawn and not
  // just found as text.
  EXPECT_GT(black, static_cast<i64>(picture.size()) / 50);
}

TEST_F(MediaWedges, ImagesHaveTheirSize) {
  const struct {
    // Points are pixels * 72 / resolution, so at 20 the width is 300 * 72 / 20 = 1080.
    i32 resolution;
    double width, height;
  } kCases[] = {{300, 72, 36}, {72, 300, 150}, {20, 1080, 540}};
  for (const auto& [resolution, width, height] : kCases) {
    const BVFileSpec file((folder + "image.tif").c_str());
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    image->Create(300, 150, kColorRGB);
    image->SetResolutionX(resolution);
    image->SetResolutionY(resolution);
    image->Write(file);
    BVMediaWedge wedge;
    wedge.SetSpec(file);
    wedge.Load();
    EXPECT_NEAR(wedge.GetWidth(), width, 0.01) << resolution;
    EXPECT_NEAR(wedge.GetHeight(), height, 0.01) << resolution;
  }
}

TEST(MediaWedgeLists, Stored) {
  BVDataBase store;
  // Number 2 is missing, so the record 3 is not reached.
  for (const char* key : {"0/Position", "1/Active", "3/Active"}) store.SetInt(key, 1);
  BVMediaWedgePlacement placement;
  placement.ReadFromDataBase(store);
  ASSERT_EQ(placement.GetWedges().GetCount(), 2);  // up to the gap
  EXPECT_TRUE(placement.GetWedges()[1].IsActive());
  placement.Add(BVMediaWedge());
  BVDataBase written;
  placement.WriteToDataBase(written);
  // Turns store into what must be written: 3 was not read, and the added wedge has a record 2
  // although it holds only defaults.
  store.Remove("3");
  store.GetSubDataBase("2", true);  // nothing but defaults
  EXPECT_TRUE(written.IsEqual(store)) << written.ToText().CStr();
}

}  // namespace
