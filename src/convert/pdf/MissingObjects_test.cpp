// Files refer to objects that they lack, or that no program can read. Viewers show the rest, and so
// must a conversion: here every object of a rich document is taken away or damaged, one after the
// other.
#include <cstring>
#include <set>

#include "convert/pdf/Conversion_test.h"

namespace {

using MissingObjects = PDFConversion;

// All that can stand in an object of its own does. The numbers begin at 1.
const std::vector<std::string> kObjects = {
    "<</Type/Catalog/Pages 2 0 R/OCProperties 5 0 R/OutputIntents 6 0 R/AcroForm 9 0 R"
    "/Metadata 49 0 R/Outlines 50 0 R/OpenAction[3 0 R/Fit]>>",
    "<</Type/Pages/Kids 51 0 R/Count 52 0 R/MediaBox 53 0 R/Resources 10 0 R>>",
    "<</Type/Page/Parent 2 0 R/Contents 54 0 R/Annots 7 0 R/Group 47 0 R/CropBox 53 0 R>>",
    MakeStreamObject("/Length1 55 0 R",
                     "1 0 0 rg 1 1 1 1 re f\n/Image Do /Palette Do /Form Do\n"
                     "/Axial sh /Pattern cs /Tiles scn 2 2 2 2 re f /Blend scn 2 2 2 2 re f\n"
                     "/Profile cs 1 0 0 sc 3 3 3 3 re f /Gold cs 1 sc 4 4 4 4 re f\n"
                     "/Inks cs 1 0.5 sc 5 5 5 5 re f /State gs 0.5 g 6 6 6 6 re f\n"
                     "/OC/Layer BDC BT/Font 9 Tf(text)Tj ET EMC 0 0 1 rg 7 7 7 7 re f\n"),
    "<</OCGs[46 0 R]/D 48 0 R>>",
    "[<</Type/OutputIntent/S/GTS_PDFX/DestOutputProfile 26 0 R/Info 45 0 R>>]",
    "[8 0 R]",
    "<</Type/Annot/Subtype/Widget/FT/Tx/Rect 53 0 R/AP<</N 14 0 R>>/P 3 0 R/Parent 9 0 R>>",
    "<</Fields[8 0 R]/Kids[8 0 R]>>",
    "<</XObject 11 0 R/ColorSpace 20 0 R/Shading 30 0 R/Pattern 33 0 R/ExtGState 38 0 R"
    "/Font 42 0 R/Properties 44 0 R>>",
    "<</Image 12 0 R/Palette 16 0 R/Form 14 0 R>>",
    MakeStreamObject("/Type/XObject/Subtype/Image/Width 56 0 R/Height 1/BitsPerComponent 57 0 R"
                     "/ColorSpace 25 0 R/SMask 13 0 R/Decode 58 0 R",
                     "abc"),
    MakeStreamObject("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8"
                     "/ColorSpace/DeviceGray",
                     "a"),
    MakeStreamObject("/Type/XObject/Subtype/Form/BBox 53 0 R/Matrix 59 0 R/Resources 15 0 R"
                     "/Group 47 0 R",
                     "0 1 0 rg 8 8 8 8 re f /Image Do"),
    "<</XObject 11 0 R>>",
    MakeStreamObject("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8"
                     "/ColorSpace 17 0 R/Mask 19 0 R",
                     std::string(1, 0)),
    "[/Indexed 25 0 R 60 0 R 18 0 R]",
    "(abcdef)",
    MakeStreamObject("/Type/XObject/Subtype/Image/Width 1/Height 1/ImageMask true", "a"),
    "<</Profile 25 0 R/Gold 21 0 R/Inks 23 0 R>>",
    "[/Separation 61 0 R/DeviceRGB 22 0 R]",
    "<</FunctionType 2/Domain 62 0 R/C0 63 0 R/C1[1 0.8 0]/N 1>>",
    "[/DeviceN[/Gold/Silver]/DeviceRGB 24 0 R 64 0 R]",
    MakeStreamObject("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]", "{pop dup dup}"),
    "[/ICCBased 26 0 R]",
    MakeStreamObject("/N 65 0 R/Alternate 27 0 R", "no profile"),
    "/DeviceRGB",
    "null",
    "null",
    "<</Axial 31 0 R>>",
    "<</ShadingType 2/ColorSpace 27 0 R/Coords 66 0 R/Function 32 0 R/Extend 67 0 R>>",
    "<</FunctionType 3/Domain 62 0 R/Functions[68 0 R 68 0 R]/Bounds[0.5]/Encode 69 0 R>>",
    "<</Tiles 34 0 R/Blend 35 0 R>>",
    MakeStreamObject("/PatternType 1/PaintType 1/TilingType 1/BBox 53 0 R/XStep 9/YStep 9"
                     "/Resources 15 0 R",
                     "0 1 0 rg 8 8 8 8 re f"),
    "<</PatternType 2/Shading 31 0 R/Matrix 59 0 R/ExtGState 39 0 R>>",
    "null",
    "null",
    "<</State 39 0 R>>",
    "<</Type/ExtGState/SMask 40 0 R/CA 70 0 R/BM 71 0 R/TR 72 0 R>>",
    "<</Type/Mask/S/Luminosity/G 41 0 R/BC 63 0 R>>",
    MakeStreamObject("/Type/XObject/Subtype/Form/BBox 53 0 R/Group 47 0 R", "1 g 0 0 9 9 re f"),
    "<</Font 43 0 R>>",
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    "<</Layer 46 0 R>>",
    "(Press)",
    "<</Type/OCG/Name 45 0 R>>",
    "<</S/Transparency/CS 27 0 R>>",
    "<</ON[46 0 R]>>",
    MakeStreamObject("/Type/Metadata/Subtype/XML", "<a/>"),
    "<</Type/Outlines/Count 0>>",
    "[3 0 R]",
    "1",
    "[0 0 100 200]",
    "[4 0 R]",
    "9",
    "1",
    "8",
    "[0 1 0 1 0 1]",
    "[1 0 0 1 0 0]",
    "1",
    "/Gold",
    "[0 1]",
    "[1 1 1]",
    "<</Subtype/DeviceN>>",
    "3",
    "[0 0 9 9]",
    "[true true]",
    "<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 0 1]/N 1>>",
    "[0 1 0 1]",
    "0.5",
    "/Multiply",
    "/Identity",
};

// Tells whether the square whose four numbers are all the given one is filled in CMYK. It finds
// the square, goes back to the last f before it, and wants a k between the two. In "0 1 1 0 k 1 1
// 1 1 re f" the square 1 begins at 10 and the k is at 8, so the answer is true; with "1 0 0 rg" in
// front there is no k, and it is false.
bool IsConverted(const std::string& content, int number) {
  const std::string side = std::to_string(number) + " ";
  const size_t place = content.find(side + side + side + side + "re");
  // For the first square there may be no f before it: npos + 1 wraps to 0, and the search begins
  // at the start. A missing k gives npos, which is never less than the place.
  return place != std::string::npos && content.find("k", content.rfind("f", place) + 1) < place;
}

// Changes one entry at a time to a value of the wrong kind or to one that leads in a circle, and
// expects the squares at both ends of the page to be converted all the same.
TEST_F(MissingObjects, OddEntriesCostNoMoreThanTheirObject) {
  // The numbers are those of kObjects, which begin at 1. The new Alternate of 26 is the colour
  // space 25, which is itself made from 26, so whoever follows it blindly never ends.
  const struct {
    size_t number;
    const char *entry, *odd;
  } cases[] = {
      {3, "/Type/Page", "/Type/Sheet"},
      {3, "/Parent 2 0 R", "/Parent 5"},
      {26, "/Alternate 27 0 R", "/Alternate 25 0 R"},
      {32, "/FunctionType 3", "/FunctionType 7"},
      {34, "/PatternType 1", "/PatternType/Tiles"},
      {35, "/PatternType 2", "/PatternType[2]"},
      {68, "/FunctionType 2", "/FunctionType 7"},
  };
  for (const auto& c : cases) {
    std::vector<std::string> objects = kObjects;
    std::string& object = objects[c.number - 1];
    // Guards the table against changes in kObjects: an entry that is no longer there would make
    // the replace below throw.
    ASSERT_NE(object.find(c.entry), std::string::npos) << c.entry;
    // The 2 in the next step skips the "<<" of the page, object 3, so that the entries land inside
    // its dictionary. Every row gets them, though just the row with the odd Parent depends on
    // them.
    object.replace(object.find(c.entry), std::strlen(c.entry), c.odd);
    // What it would inherit from a parent that it does not have.
    objects[2].insert(2, "/Resources 10 0 R/MediaBox 53 0 R");
    try {
      ConvertFile(MakePDF(objects), {});
      // Square 1 is painted before anything else, and square 7 after everything else, so together
      // they show that the conversion neither began late nor stopped on its way.
      EXPECT_TRUE(IsConverted(GetContent(), 1) && IsConverted(GetContent(), 7)) << c.odd;
    } catch (const BVError& error) {
      // Caught here so that one bad row is named and the others still run.
      ADD_FAILURE() << c.odd << " " << error.GetText() << " " << error.GetMessage();
    }
  }
}

// Puts a null, a number, an empty dictionary, an empty array and a string in the place of each
// object in turn. Of the 72 objects 6 are left alone, which makes 67 rounds with the untouched
// document, and 335 conversions.
TEST_F(MissingObjects, TheRestOfThePageIsConverted) {
  // Without these there is no page, or nothing on it.
  const std::set<size_t> needed = {1, 2, 3, 4, 51, 54};
  // Round 0 changes nothing. It shows that the document converts as it stands, so failures in
  // later rounds come from the object that was replaced.
  for (size_t number = 0; number <= kObjects.size(); ++number) {
    if (needed.contains(number)) continue;
    for (const char* other : {"null", "5", "<<>>", "[]", "(x)"}) {
      // A fresh copy each time, so that damages do not add up.
      std::vector<std::string> objects = kObjects;
      if (number > 0) objects[number - 1] = other;
      SCOPED_TRACE(std::to_string(number) + " is " + other);
      report_ = BVReport();
      try {
        ConvertFile(MakePDF(objects), {});
      } catch (const BVError& error) {
        ADD_FAILURE() << error.GetText() << " " << error.GetMessage();
        // A conversion that threw has left no content of its own to judge.
        continue;
      }
      const std::string content = GetContent();
      // Square 6 is painted under the graphics state 39, whose mask, blend mode and transfer
      // function are all objects that get replaced in turn.
      EXPECT_TRUE(IsConverted(content, 1) && IsConverted(content, 6) && IsConverted(content, 7))
          << content;
    }
  }
}

// Each in the place of an object that holds such data in many files.
TEST_F(MissingObjects, DamagedDataCostNoMoreThanTheirObject) {
  // Some objects change their kind for this. A palette may be a string or a stream, and function
  // 22 turns from type 2, which has no data, to type 0, which reads samples from its stream.
  const struct {
    size_t number;
    const char* entries;
  } streams[] = {
      {14, "/Type/XObject/Subtype/Form/BBox[0 0 9 9]"},
      {18, ""},  // a palette
      {22, "/FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1]/Size[9]/BitsPerSample 8"},
      {24, "/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1]"},
      {26, "/N 3"},
      {31,
       "/ShadingType 4/ColorSpace/DeviceRGB/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8"
       "/Decode[0 9 0 9 0 1 0 1 0 1]"},
      {32, "/FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1]/Size[9]/BitsPerSample 8"},
      {34, "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9"},
      {41, "/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Group 47 0 R"},
  };
  // Each text breaks a rule of its filter: G is no hexadecimal digit, v lies behind the last digit
  // of ASCII85, and a run length of 7F announces 128 bytes where two follow. That literal is in
  // two parts because "\x7Fab" would be read as one long escape.
  const std::pair<const char*, const char*> damages[] = {
      {"/FlateDecode", "no Flate data"},
      {"/ASCIIHexDecode", "4G>"},
      {"/ASCII85Decode", "vvv~>"},
      {"/RunLengthDecode",
       "\x7F"
       "ab"},
      {"/LZWDecode", "\xFF\xFF\xFF"},
      {"/JPXDecode", "no codestream"},
      {"/Unknown", "abc"},
  };
  for (const auto& stream : streams) {
    for (const auto& [filter, data] : damages) {
      std::vector<std::string> objects = kObjects;
      // The filter is appended to the entries, so the dictionary stays readable and only the data
      // are bad.
      objects[stream.number - 1] =
          MakeStreamObject(std::string(stream.entries) + "/Filter" + filter, data);
      SCOPED_TRACE(std::to_string(stream.number) + filter);
      // Needed for the last check of the loop, which a warning from an earlier round would
      // otherwise satisfy.
      report_ = BVReport();
      try {
        ConvertFile(MakePDF(objects), {{"SpotColorsConversion", "1"}});
      } catch (const BVError& error) {
        ADD_FAILURE() << error.GetText() << " " << error.GetMessage();
        continue;
      }
      const std::string content = GetContent();
      EXPECT_TRUE(IsConverted(content, 1) && IsConverted(content, 6) && IsConverted(content, 7))
          << content;
      // The damage may be survived, but not in silence.
      EXPECT_NE(GetList("Warning"), "");
    }
  }
}

}  // namespace
