/*
 * Tests PDFInfo on small documents that are put together as text and opened from memory. The
 * helpers build and analyze a document; the tests then compare the collected lists, the report of
 * WriteSummary and the ink lookups with expected values. Objects are numbered by their position,
 * so references like 4 0 R in the texts depend on the order of the strings. Later tests cover
 * shared, cyclic and damaged structures, which must neither end the analysis nor make it grow out
 * of bounds.
 */
#include "pdf/document/Info.h"

#include <malloc.h>

#include "base/core/Error_test.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"
#include "pdf/object/Doc_test.h"

namespace {

// The first string becomes object 1. The extra text is for entries beside the objects, such as
// /Info 11 0 R, which names the last of eleven objects.
BVPtr<PDFDoc> OpenDocument(const std::vector<std::string>& objects, const std::string& extra = "") {
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  doc->Open(MakeInput(MakePDF(objects, extra)));
  return doc;
}

// A document of one page with these resources; further objects begin at number 4.
BVPtr<PDFDoc> OpenPage(const std::string& resources, const std::vector<std::string>& more = {},
                       const std::string& catalog = "") {
  // The three fixed objects are the catalog, the page tree and the page. The catalog text is
  // pasted into the catalog dictionary, so it has to consist of whole entries.
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R" + catalog + ">>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<<" + resources + ">>>>"};
  objects.insert(objects.end(), more.begin(), more.end());
  return OpenDocument(objects);
}

BVPtr<PDFInfo> Analyze(const BVPtr<PDFDoc>& doc) {
  const BVPtr<PDFInfo> info = BVNew<PDFInfo>();
  info->Analyze(doc);
  return info;
}

std::string Join(const BVInkColorSpace& inks) {
  return BVString::Join(inks.GetChannelNames(), " ").CStr();
}

// With exponent 1 this runs straight from no ink to full yellow, which the lookups give as 0 0 100
// 0. It is a dictionary and no stream, so it adds nothing to TintTransformData.
const std::string kTint = "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 0 1 0]/N 1>>";

TEST(PDFInfo, SummaryOfADocument) {
  const std::string image = "/Type/XObject/Subtype/Image/Width 2/Height 3/BitsPerComponent 8";
  // Both pages inherit object 5 as their resources, yet its image counts as one use. Form 7 names
  // itself in its own resources and must still be counted once. Only the first page has contents,
  // the 1234 bytes of object 8.
  const BVPtr<PDFDoc> doc = OpenDocument(
      {"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[9 0 R 10 0 R]>>>>",
       "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/Resources 5 0 R>>",
       "<</Type/Page/Parent 2 0 R/Group<</S/Transparency/CS/DeviceCMYK/I true>>/Contents 8 0 R>>",
       "<</Type/Page/Parent 2 0 R>>",
       "<</XObject<</A 6 0 R/B 7 0 R>>/ExtGState<</G<</BM/Multiply/op true>>>>"
       "/ColorSpace<</S[/Separation/Gold/DeviceCMYK" +
           kTint +
           "]"
           "/N[/DeviceN[/Cyan/Gold]/DeviceCMYK" +
           kTint + "]/I[/Indexed[/Separation/Gold/DeviceCMYK" + kTint +
           "]0(a)]>>/Shading<</X<</ShadingType 2/ColorSpace/DeviceRGB>>>>>>",
       MakeStreamObject(image + "/ColorSpace/DeviceRGB/Filter[/FlateDecode/DCTDecode]", "12345"),
       MakeStreamObject("/Type/XObject/Subtype/Form/Resources<</XObject<</B 7 0 R>>>>", "1234567"),
       MakeStreamObject("", std::string(1234, ' ')), "<</Type/OCG/Name(Text)>>",
       "<</Type/OCG/Name(Images)>>", "<</Title<FEFF00C4>/Author(Eva)>>"},
      "/Info 11 0 R");
  const BVPtr<PDFInfo> info = Analyze(doc);
  EXPECT_EQ(info->GetLayers().GetCount(), 2);
  BVReport report;
  info->WriteSummary(&report, PDFInfo::kWithDetails | PDFInfo::kWithDataSizes);
  info->WriteSummary(&report, 0);  // lists stay as they are
  info->WriteSummary(nullptr, 0);
  // The value "none" marks keys that the report must not contain, since it is the default passed
  // to GetValue below. The title is UTF-16 in the document, FEFF being the byte order mark, and
  // comes back as UTF-8.
  const struct {
    const char *key, *value;
  } kValues[] = {
      {"PDFVersion", "1.5"},
      {"Title", "\xC3\x84"},
      {"Author", "Eva"},
      {"Subject", "none"},
      {"NumberOfPages", "2"},
      {"NumberOfImages", "1"},
      {"NumberOfForms", "1"},
      {"NumberOfSpotColors", "1"},
      {"PrintingOrder", "none"},
      {"HasOverprint", "true"},
      {"HasTransparency", "true"},
      {"HasIsolatedTransparencyGroup", "1"},
      {"HasKnockoutTransparencyGroup", "none"},
      {"NumberOfDeviceN", "2"},
      {"PageData", "1.234"},
      {"FormData", "7"},
      {"ImageData", "5"},
      {"ImageData (JPEG)", "5"},
      {"ImageData (uncompresed)", "0"},
      {"NumberOfPixels", "6"},
      {"NumberOfSamples", "18"},
      {"TintTransformData", "0"},
  };
  for (const auto& [key, value] : kValues) {
    EXPECT_STREQ(report.GetValue(key, "none").CStr(), value) << key;
  }
  // The order of the texts matters, as they are compared by index: the inks come sorted, with
  // "Cyan + Gold" before "Gold". Gold is there once although the Separation and the base of the
  // Indexed space both name it.
  const struct {
    const char* key;
    std::vector<std::string> texts;
  } kLists[] = {
      {"SpotColors", {"Gold"}},
      {"BlendMode", {"Multiply"}},
      {"TransparencyColorSpace", {"DeviceCMYK"}},
      {"Shading", {"ShadingType 2"}},
      {"DeviceN", {"Cyan + Gold", "Gold"}},
      {"EmbeddedProfiles", {}},
  };
  for (const auto& [key, texts] : kLists) {
    // The count is asserted first, so that the loop cannot read past the end of the expected
    // texts.
    ASSERT_EQ(report.GetListCount(key), static_cast<i32>(texts.size())) << key;
    for (i32 i = 0; i < report.GetListCount(key); ++i) {
      EXPECT_EQ(report.GetListValue(key, i).CStr(), texts[static_cast<size_t>(i)]);
    }
  }
}

// The flags follow the order in which spaces are found: DeviceRGB from the resources, which image
// 4 uses as well, then the Indexed space of image 6, the Lab space of the shading and last
// DeviceCMYK as base of the Indexed one. The entry _BV_VALUES must not show up. The second image
// also checks that the short key CS is read when ColorSpace is absent.
TEST(PDFInfo, HowColorSpacesAreUsed) {
  const BVPtr<PDFInfo> info = Analyze(
      OpenPage("/ColorSpace<</A/DeviceRGB/_BV_VALUES<<>>>>/Shading<</S<</ColorSpace 5 0 R>>>>"
               "/XObject<</I 4 0 R/J 6 0 R>>",
               {MakeStreamObject("/Subtype/Image/ColorSpace/DeviceRGB", ""), "[/Lab<<>>]",
                MakeStreamObject("/Subtype/Image/CS[/Indexed/DeviceCMYK 0(abcd)]", "")}));
  const BVArray<u32> expected = {PDFInfo::kListed | PDFInfo::kUsedByImage, PDFInfo::kUsedByImage,
                                 PDFInfo::kUsedByShading,
                                 PDFInfo::kUsedByImage | PDFInfo::kBaseOfIndexed};
  ASSERT_EQ(info->GetColorSpaces().GetCount(), expected.GetCount());
  for (i32 i = 0; i < expected.GetCount(); ++i) {
    EXPECT_EQ(info->GetColorSpaceFlags()[i], expected[i]) << i;
  }
  EXPECT_FALSE(info->HasSpotColorSpaces());
}

// In a PDF name #20 is a space, so Gold#201 reads "Gold 1". Names that differ only in case stay
// two spot colours, and capitals sort first. The last two cases show where names and hasSpots
// part: "black" is listed but matches a CMYK ink, while "All" is not listed but is no CMYK ink
// either. Alternates and functions may be null, as only names count here.
TEST(PDFInfo, SpotColors) {
  const struct {
    const char *spaces, *names;
    bool hasSpots;
  } kCases[] = {
      {"/A[/Separation/Gold#201 null null]/B[/Separation/GOLD#201 null null]", "GOLD 1 Gold 1",
       true},
      {"/A[/DeviceN[/Cyan/Magenta/Yellow/Black/Silver]null null]", "Silver", true},
      {"/A[/Separation/Black null null]", "", false},
      {"/A[/Separation/black null null]", "black", false},
      {"/A[/Separation/All null null]", "", true},
  };
  for (const auto& c : kCases) {
    const BVPtr<PDFInfo> info = Analyze(OpenPage(std::string("/ColorSpace<<") + c.spaces + ">>"));
    EXPECT_EQ(Join(info->GetInkColorSpace()), c.names);
    EXPECT_EQ(info->HasSpotColorSpaces(), c.hasSpots) << c.spaces;
  }
}

// Gold exists twice, as DeviceN on CMYK and as Separation on Lab. Y has a colour only through the
// Colorants of its DeviceN space, whose own function is null. None has no function, and Odd has
// one that fails.
TEST(PDFInfo, ColorsOfSpotColors) {
  const std::string lab = "[/Lab<</WhitePoint[1 1 1]>>]";
  const std::string toLab = "<</FunctionType 2/Domain[0 1]/C0[100 0 0]/C1[60 10 50]/N 1>>";
  const BVPtr<PDFInfo> info = Analyze(OpenPage(
      "/ColorSpace<</A[/DeviceN[/Gold]/DeviceCMYK" + kTint + "]/B[/Separation/Gold" + lab + toLab +
          "]/C[/DeviceN[/X/Y]/DeviceCMYK null<</Colorants<</Y[/Separation/Y/DeviceCMYK" + kTint +
          "]>>>>]/D[/Separation/None/DeviceCMYK null]/E[/Separation/Odd/DeviceCMYK 4 0 R]>>",
      {MakeStreamObject("/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1 0 1]", "{1 0 div}")}));
  const auto find = [&](const char* ink, u32 type, u32 sources = PDFInfo::kAllSources) {
    return info->FindColorSpacesWithColorant(ink, type, sources, false);
  };
  // The Lab space is the first match, and full tint gives the C1 of its function.
  EXPECT_EQ(find("Gold", kColorLab), BVVector(3, kColorLab, 60, 10, 50));
  EXPECT_EQ(find("Gold", kColorLab).GetType(), kColorLab);
  // The lookup ignores case, and asking for CMYK passes over the Separation in favour of the
  // DeviceN space.
  EXPECT_EQ(find("gold", kColorCMYK), BVVector(4, kColorCMYK, 0, 0, 100, 0));
  EXPECT_EQ(find("Gold", 0).GetType(), kColorLab);  // Separation comes first
  // No Colorants dictionary names Gold, so this source alone gives an empty vector.
  EXPECT_EQ(find("Gold", 0, PDFInfo::kColorantsOfDeviceN).GetDim(), 0);
  // No space of Y has a Lab alternate, so the first one found is used, which is the CMYK space
  // from Colorants.
  EXPECT_EQ(find("Y", kColorLab).GetType(), kColorCMYK);
  EXPECT_EQ(find("Silver", 0).GetDim(), 0);
  // With mustExist the ink that gave an empty vector above raises an error instead.
  EXPECT_ERROR(BVError::NotFound, info->FindColorSpacesWithColorant("Silver", 0, 7, true));
  EXPECT_EQ(find("None", 0).GetDim(), 0);         // nobody knows what it looks like
  EXPECT_EQ(find("Odd", kColorLab).GetDim(), 0);  // its function divides by zero
}

TEST(PDFInfo, PrintingOrder) {
  const auto order = [](const char* names) {
    return std::string("<</MixingHints<</PrintingOrder[") + names + "]>>>>";
  };
  // Space S brings in the spot colours A, B and D without any hint. Each order gets a DeviceN
  // space of its own, so that several of them can agree or contradict.
  const auto spaces = [&](std::vector<const char*> orders) {
    std::string text = "/ColorSpace<</S[/DeviceN[/A/B/D]null null]";
    for (size_t i = 0; i < orders.size(); ++i) {
      text += "/N" + std::to_string(i) + "[/DeviceN[/A]null null" + order(orders[i]) + "]";
    }
    return text + ">>";
  };
  const std::string intent =
      "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/MixingHints<<"
      "/PrintingOrder[/D/A/B]>>>>]";
  // The order of the intent names all three spots and therefore wins over B A. For B D and A D, no
  // order holds all inks; A is free first, then B, and D comes last. In A X, X is no spot colour
  // and is dropped. Spots without a hint are left out, down to an empty result if there are no
  // hints.
  const struct {
    std::vector<const char*> orders;
    std::string catalog;
    const char* expected;
  } kCases[] = {
      {{"/B/A"}, intent, "D A B"},
      {{"/D/A"}, "", "D A"},
      {{"/B/D", "/A/D"}, "", "A B D"},
      {{"/B/A/D", "/A/B/D"}, "", "B A D"},
      {{"/B/A", "/A/B", "/D"}, "", "D A B"},
      {{"/A/X"}, "", "A"},
      {{}, "", ""},
  };
  for (const auto& c : kCases) {
    const BVPtr<PDFInfo> info = Analyze(OpenPage(spaces(c.orders), {}, c.catalog));
    EXPECT_EQ(Join(info->GetPrintingOrder()), c.expected);
  }
}

// Each case is one graphics state. Full opacity, an SMask of None and op false have no effect, and
// a list of blend modes does not count as transparency.
TEST(PDFInfo, TransparencyAndOverprint) {
  const struct {
    const char* state;
    bool isTransparent, hasOverprint;
  } kCases[] = {
      {"/SMask/None/CA 1", false, false},
      {"/BM/Multiply", true, false},
      {"/BM[/Multiply/Normal]", false, false},
      {"/ca 0.5/OP true", true, true},
      {"/SMask<</S/Luminosity/G 4 0 R>>", true, false},
      {"/op false", false, false},
  };
  for (const auto& c : kCases) {
    const std::string state = std::string("/ExtGState<</G<<") + c.state + ">>>>";
    const BVPtr<PDFInfo> info = Analyze(OpenPage(
        state, {MakeStreamObject("/Subtype/Form/Resources<</ColorSpace<</A/DeviceGray>>>>", "")}));
    EXPECT_EQ(info->HasTransparency(), c.isTransparent) << c.state;
    EXPECT_EQ(info->HasOverprint(), c.hasOverprint) << c.state;
    const bool hasForm = std::string(c.state).find("4 0 R") != std::string::npos;
    // Object 4 is in each of the documents, but only the soft mask refers to it. Its DeviceGray is
    // therefore found in that case alone, and the flag serves as the expected count of 1 or 0.
    EXPECT_EQ(info->GetColorSpaces().GetCount(), hasForm) << c.state;
  }
}

// The page itself has no graphics state: the opacity of .5 lies in the resources of a tiling
// pattern or of a Type 3 font, so the analysis has to go down into both. In the second round
// object 4 exists but nothing refers to it.
TEST(PDFInfo, TransparencyInTilesAndGlyphs) {
  const std::string soft = "/Resources<</ExtGState<</G<</ca .5>>>>>>";
  for (const std::string& resources :
       {std::string("/Pattern<</T 4 0 R>>"),
        "/Font<</F<</Subtype/Type3/FontBBox[0 0 9 9]" + soft + ">>>>"}) {
    const BVPtr<PDFInfo> info =
        Analyze(OpenPage(resources, {MakeStreamObject("/PatternType 1/PaintType 2" + soft, "")}));
    EXPECT_TRUE(info->HasTransparency()) << resources;
  }
}

// Each of them counts for all resources that name it, and is held once.
TEST(PDFInfo, ResourcesMayShareLongLists) {
  constexpr i32 kFonts = 3000;
  // Object 4 is the font list, filled in once all fonts are known, 5 the image and 6 the
  // dictionary that names it. The fonts follow from 7, which is the size of 3 plus 4 in the first
  // round.
  std::vector<std::string> objects = {
      "", MakeStreamObject("/Subtype/Image/Width 2/Height 3/ColorSpace/DeviceGray", "12"),
      "<</I 5 0 R>>"};
  std::string list = "<<";
  for (i32 i = 0; i < kFonts; ++i) {
    list += "/F" + std::to_string(i) + " " + std::to_string(objects.size() + 4) + " 0 R";
    // Every font leads back to the full list of fonts. Going through the list again for each of
    // them would mean 3000 times 3000, or 9 million, entries.
    objects.push_back(
        "<</Subtype/Type3/FontBBox[0 0 9 9]/Resources<</Font 4 0 R/XObject 6 0 R>>>>");
  }
  objects[0] = list + ">>";
  const BVPtr<PDFDoc> doc = OpenPage("/Font 4 0 R", objects);
  // Loads all objects up front, from 4 to the last font at kFonts + 6, so that the memory measured
  // below comes from the analysis and not from parsing.
  for (i32 i = 4; i < kFonts + 7; ++i) doc->MakeRef(static_cast<u32>(i)).GetType();
  const auto countHeld = [] {
    const struct mallinfo2 info = mallinfo2();
    // Large blocks are mapped outside the heap and appear only in hblkhd, so both numbers are
    // needed.
    return info.uordblks + info.hblkhd;
  };
  const size_t before = countHeld();
  const BVPtr<PDFInfo> info = Analyze(doc);
  // The limit is 10 MiB, far too little for millions of entries.
  EXPECT_LT(countHeld() - before, size_t{10} << 20);
  BVReport report;
  info->WriteSummary(&report, PDFInfo::kWithDataSizes);
  // Each font's resources use the one image once. Its 2 bytes and 6 pixels times 3000 give the
  // 6.000 and 18.000 below.
  EXPECT_EQ(report.GetValue("NumberOfImages").ToInt(), kFonts);
  EXPECT_STREQ(report.GetValue("ImageData").CStr(), "6.000");
  EXPECT_STREQ(report.GetValue("NumberOfPixels").CStr(), "18.000");
}

// Forms may draw themselves, or lie within each other as deep as a file has room.
TEST(PDFInfo, EndlessForms) {
  constexpr i32 kForms = 20000;
  std::vector<std::string> forms;
  for (i32 i = 0; i < kForms; ++i) {
    // Form i is object i + 4 and names the next one; the last leads back to object 4, which closes
    // a ring of 20000 forms. An analysis that calls itself for each level would need a stack as
    // deep as that and would not end without noticing repeats.
    const std::string next = std::to_string(i + 1 < kForms ? i + 5 : 4);
    forms.push_back("<</Subtype/Form/Resources<</XObject<</X " + next +
                    " 0 R>>>>/Length 0>>stream\n"
                    "\nendstream");
  }
  const BVPtr<PDFInfo> info = Analyze(OpenPage("/XObject<</X 4 0 R>>", forms));
  BVReport report;
  info->WriteSummary(&report, 0);
  EXPECT_EQ(report.GetValue("NumberOfForms").ToInt(), kForms);
}

// The text has 10 bytes, fewer than the part of the header in which the colour space is looked
// for. Both spaces share the stream; neither the analysis nor the summary may raise an error, and
// no profile is listed.
TEST(PDFInfo, ProfilesThatCannotBeRead) {
  const BVPtr<PDFInfo> info =
      Analyze(OpenPage("/ColorSpace<</A[/ICCBased 4 0 R]/B[/ICCBased 4 0 R]>>",
                       {MakeStreamObject("/N 3", "no profile")}));
  BVReport report;
  info->WriteSummary(&report, 0);
  EXPECT_EQ(report.GetListCount("EmbeddedProfiles"), 0);
}

// Ghostscript writes Lab like this, also behind inks.
TEST(PDFInfo, ProfilesTellThatThreeChannelsAreLab) {
  // Object 5 is a Separation that has itself as alternate, so following alternates further than
  // one step would not end. Gold stands on the profile of object 6, which says Lab.
  const std::string spaces =
      "/ColorSpace<</P[/ICCBased 4 0 R]/Own 5 0 R"
      "/S[/Separation/Gold[/ICCBased 6 0 R]<</FunctionType 2/Domain[0 1]/C0[100 0 0]"
      "/C1[60 10 50]/N 1>>]>>";
  const auto makeProfile = [](const char* type) {
    // Sixteen bytes of filling put the type where the header of a profile has its colour space.
    return MakeStreamObject("/N 3", std::string(16, ' ') + type);
  };
  const BVPtr<PDFDoc> doc =
      OpenPage(spaces, {makeProfile("RGB "), "[/Separation/A 5 0 R<<>>]", makeProfile("Lab ")});
  const BVPtr<PDFInfo> info = Analyze(doc);
  // The profile that says RGB must stay as it was.
  EXPECT_TRUE(doc->MakeRef(4).DictGet("Alternate"_pdf).IsNull());
  const BVVector gold = info->FindColorSpacesWithColorant("Gold", 0, PDFInfo::kAllSources, true);
  // Gold can be Lab only if the profile behind its Separation has been given a Lab alternate. The
  // numbers are those of C1 at full tint.
  EXPECT_EQ(gold.GetType(), kColorLab);
  EXPECT_EQ(gold.Get(0), 60);
  EXPECT_EQ(gold.Get(2), 50);
}

// What only reports want ends no job; the rest of it is there.
TEST(PDFInfo, OddEntriesAreLeftOut) {
  EXPECT_ERROR(BVError::ArgErr, Analyze(nullptr));
  // The entry /A 1 fills the resources with something harmless when the damage is in the catalog.
  // Object 99 does not exist in these documents.
  const struct {
    const char *resources, *catalog;
  } kCases[] = {
      {"/A 1", ""},
      {"/A 1", "/OCProperties<</OCGs/None>>"},
      {"/A 1", "/OCProperties 5/OutputIntents 5"},
      {"/A 1",
       "/OutputIntents[<</S/GTS_PDFX/DestOutputProfile<<>>/MixingHints<<"
       "/PrintingOrder(Gold)>>>>]"},
      {"/ExtGState<</A<</CA/None/BM 5>>/B null/C 5>>", ""},
      {"/Pattern<</A 99 0 R/B<</PatternType 2/Shading 99 0 R>>/C 5>>/Shading<</A 5>>", ""},
      {"/XObject<</A 99 0 R/B<</Subtype/Form/Resources 5>>/C(x)>>", ""},
  };
  for (const auto& c : kCases) {
    const std::string spaces =
        "/ColorSpace<</A[/Separation 5 null null]/B[/Separation/Gold"
        "/DeviceRGB null]/C 5/D[5]>>";
    const BVPtr<PDFInfo> info = Analyze(OpenPage(spaces + c.resources, {}, c.catalog));
    BVReport report;
    info->WriteSummary(&report, PDFInfo::kWithDetails | PDFInfo::kWithDataSizes);
    // Gold shows that the spaces around the good one were skipped one by one, instead of ending
    // the collection.
    EXPECT_EQ(report.GetListValue("SpotColors", 0), "Gold") << c.resources << c.catalog;
    EXPECT_TRUE(report.HasValue("HasTransparency")) << c.resources << c.catalog;
    // WriteDetails sets this key in its last step, so its presence shows that the method ran to
    // the end.
    EXPECT_TRUE(report.HasValue("NumberOfDeviceN")) << c.resources << c.catalog;
  }
}

}  // namespace
