/*
 * Checks how a page is torn into what is mixed with the things below it and what can be painted
 * last. Small documents are put together as text, opened and parted, and the results are compared
 * as content: the lower part is read back from the page, the upper one is what LeaveOpaque
 * answers. Where pages share forms or tags, one `known` goes through them, and FinishPDFTags
 * follows once they are parted. The last tests turn to images whose soft masks become stencils.
 */
#include "convert/pdf/PageParts.h"

#include <gtest/gtest.h>

#include "convert/pdf/OpaqueImage.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"

namespace {

// A page of 100 by 100 points.
BVPtr<PDFDoc> MakePage(const std::string& content) {
  const std::string form = "/Subtype/Form/BBox[0 0 100 100]";
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  // Objects are numbered from 1 in the order of this list, and the references rely on it: 3 is the
  // page, 4 its content, and 5 to 7 are /Form, /Glow and /Old. A new object belongs at the end.
  // /Old has no resources and finds its font /F on the page that draws it.
  document->Open(MakeInput(MakePDF(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources<<"
       "/ExtGState<</Half<</ca .5>>/Multiply<</BM/Multiply>>/Over<</OP true/op true>>>>"
       "/XObject<</Form 5 0 R/Glow 6 0 R/Old 7 0 "
       "R>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>"
       "/Torn<</Type/Font/Subtype/Type1/Widths[(x)]>>"
       "/Wide<</Type/Font/Subtype/Type0/Encoding/Identity-H/DescendantFonts[<</W[0 65535 100 "
       "7[100 9000]]>>]>>>>"
       "/Properties<</Layer<</Type/OCG/Name(Layer)>>>>>>>>",
       MakeStreamObject("", content),
       MakeStreamObject(form + "/Group<</S/Transparency>>/Resources<</ExtGState<<"
                               "/Half<</ca .5>>>>>>",
                        "0 0 9 9 re f /Half gs 40 40 9 9 re f"),
       MakeStreamObject(form + "/Resources<</Shading<</S<</ShadingType 2/ColorSpace"
                               "/DeviceGray/Coords[0 0 9 9]/Function<</FunctionType 2"
                               "/Domain[0 1]/N 1>>>>>>>>",
                        "/S sh"),
       MakeStreamObject(form, "BT /F 9 Tf (x) Tj ET")})));
  return document;
}

// Blanks instead of line breaks let a whole part stand in a table as one literal.
std::string OnOneLine(std::string text) {
  for (char& character : text) character = character == '\n' ? ' ' : character;
  return text;
}

struct Parts {
  std::string lower, upper;
};

// The lower part must be read after LeaveOpaque, which rewrites the contents of `page`; before
// that they are still the content that was given.
Parts PartPage(const std::string& content, bool flattensOverprint = false) {
  const BVPtr<PDFDoc> document = MakePage(content);
  const PDFObj page = GetPDFPages(document.Get())[0];
  const BVString upper =
      PDFPageParts(page, flattensOverprint, {}, NewPDFMixedObjects()).LeaveOpaque(page);
  return {OnOneLine(ReadData(page.DictGet("Contents"_pdf))), OnOneLine(upper.CStr())};
}

// What was found out counts for the objects of one page. A page without any objects and one that
// begins the same but has one more are both refused with a BVError.
TEST(PDFPageParts, BelongToTheObjectsOfOnePage) {
  const std::string soft = "/Half gs 40 40 20 20 re f ";
  const BVPtr<PDFDoc> document = MakePage(soft);
  const PDFPageParts parts(GetPDFPages(document.Get())[0], false, {}, NewPDFMixedObjects());
  for (const std::string& content : {std::string(), soft + "0 0 9 9 re f"}) {
    const BVPtr<PDFDoc> other = MakePage(content);
    EXPECT_THROW(parts.LeaveOpaque(GetPDFPages(other.Get())[0]), BVError) << content;
  }
}

TEST(PDFPageParts, LeaveObjectsWhereNothingMixedLiesOverThem) {
  // The q and Q keep /Half from what follows; without them the objects after the square would be
  // mixed as well.
  const std::string soft = "q /Half gs 40 40 20 20 re f Q ";
  // A torn text object gets its positions worked out anew: after 12 TL and two T* the second text
  // starts at 45 - 24 = 21. Words of one line stay together: (be) ends at 19.8 and (side) starts
  // at 69, yet their line spans the square. The text that goes back reaches 57.6 and returns by
  // 5400 / 1000 * 9 = 48.6 points, so that its end alone would not show that it crosses the
  // square.
  const struct {
    // In /Wide the range gives each glyph a width of 100, and the list after it gives glyph 8 one
    // of 9000. At size 9 that one is 81 points long and crosses the square, while glyph 9 ends at
    // 9.9. Where the widths are damaged, the text goes to the lower part.
    const char* what;
    // Mixed text stays in the lower part with 3 Tr, which paints nothing but can be found, and 0
    // Tr follows to restore the mode. /Half sets ca and not CA, so that of a `B` the filling is
    // mixed and the stroke stays as `S`. Clips and layers are opened again in the part that needs
    // them, even a clip by text that lies in the lower part.
    std::string content, lower, upper;
  } cases[] = {
      {"beside it", "0 0 9 9 re f " + soft, "", "q 0 0 9 9 re f Q "},
      {"above it", soft + "1 g 45 45 9 9 re f", "", "q 1 g 45 45 9 9 re f Q "},
      {"below it", "1 g 45 45 9 9 re f " + soft, "q 1 g 45 45 9 9 re f Q ", ""},
      {"below what lies below it", "0 0 50 50 re f 45 45 9 9 re f " + soft,
       "q 0 0 50 50 re f 45 45 9 9 re f Q ", ""},
      {"texts of one text object",
       "BT /F 9 Tf 12 TL 9 45 Td (below it) Tj T* T* (beside it) Tj ET " + soft,
       "q /F 9 Tf 12 TL BT 9 45 Td (below it) Tj ET Q ",
       "q /F 9 Tf 12 TL BT 9 21 Td (beside it) Tj ET Q "},
      {"words of one line",
       "BT /F 9 Tf 9 45 Td (be) Tj 60 0 Td (side) Tj 0 -30 Td (x) Tj ET " + soft,
       "q /F 9 Tf BT 9 45 Td (be) Tj 60 0 Td (side) Tj ET Q ",
       "q /F 9 Tf BT 69 15 Td (x) Tj ET Q "},
      {"words with something between them",
       "BT /F 9 Tf 9 5 Td (a) Tj ET 0 0 9 9 re f BT 40 45 Td (b) Tj ET " + soft,
       "q /F 9 Tf BT 40 45 Td (b) Tj ET Q ", "q /F 9 Tf BT 9 5 Td (a) Tj ET 0 0 9 9 re f Q "},
      {"a text that goes back", "BT /F 9 Tf 9 45 Td [(on it and)5400(x)] TJ ET " + soft,
       "q /F 9 Tf BT 9 45 Td [(on it and)5400(x)] TJ ET Q ", ""},
      {"a text whose widths are damaged", "BT /Torn 9 Tf 9 45 Td (below it) Tj ET " + soft,
       "q /Torn 9 Tf BT 9 45 Td (below it) Tj ET Q ", ""},
      {"texts in a font with widths for all glyphs, and another one for one of them",
       "/Wide 9 Tf BT 9 45 Td <0008> Tj ET BT 9 50 Td <0009> Tj ET " + soft,
       "q /Wide 9 Tf BT 9 45 Td <0008> Tj ET Q ", "q /Wide 9 Tf BT 9 50 Td <0009> Tj ET Q "},
      {"text in a standard font without widths, as programs for letters write it",
       "BT /F 9 Tf 3 45 Td (beside) Tj ET " + soft, "", "q /F 9 Tf BT 3 45 Td (beside) Tj ET Q "},
      {"text that is mixed can be found", "/Half gs BT /F 9 Tf (x) Tj ET",
       "q /Half gs /F 9 Tf BT 3 Tr (x) Tj 0 Tr ET Q ", ""},
      {"layers", "/OC /Layer BDC " + soft + "0 0 9 9 re f EMC", "",
       "q /OC /Layer BDC 0 0 9 9 re f EMC Q "},
      {"clips", "q 0 0 50 50 re W n " + soft + "0 0 9 9 re f Q 70 0 9 9 re f", "",
       "q q 0 0 50 50 re W n 0 0 9 9 re f Q 70 0 9 9 re f Q "},
      {"clips by text in another font",
       "q BT /F 9 Tf 7 Tr 45 45 Td (x) Tj ET BT /F 5 Tf 0 Tr (y) Tj ET Q " + soft,
       "q q /F 9 Tf 7 Tr BT 45 45 Td (x) Tj ET Q Q ",
       "q q /F 9 Tf 7 Tr BT 45 45 Td (x) Tj ET /F 5 Tf 0 Tr BT (y) Tj ET Q Q "},
      {"clips by text", "q BT 7 Tr /F 9 Tf (x) Tj ET " + soft + "0 0 9 9 re f Q", "",
       "q q 7 Tr /F 9 Tf BT (x) Tj ET 0 0 9 9 re f Q Q "},
      {"what looks the same on paper", "/Multiply gs 40 40 9 9 re f",
       "q /Multiply gs 40 40 9 9 re f Q ", ""},
      {"a gradient that is mixed as a part of its form", "q /Half gs /Glow Do Q 1 g 70 0 9 9 re f",
       "", "q 1 g 70 0 9 9 re f Q "},
      {"one side of a path", "/Half gs 40 40 9 9 re B", "q /Half gs 40 40 9 9 re S Q ", ""},
  };
  for (const auto& c : cases) {
    const Parts parts = PartPage(c.content);
    EXPECT_EQ(parts.lower, c.lower) << c.what;
    EXPECT_EQ(parts.upper, c.upper) << c.what;
  }
}

TEST(PDFPageParts, TakeFormsApart) {
  const BVPtr<PDFDoc> document = MakePage("/Form Do");
  const PDFObj page = GetPDFPages(document.Get())[0];
  const BVString upper = PDFPageParts(page, false, {}, NewPDFMixedObjects()).LeaveOpaque(page);
  const PDFObj forms = page.DictGet("Resources"_pdf).DictGet("XObject"_pdf);
  // One form is left, with the opaque square for the upper part. The half square of the form is
  // gone, so that the lower part has nothing to draw and the contents of the page become empty.
  ASSERT_EQ(forms.DictSize(), 1);
  EXPECT_EQ(OnOneLine(ReadData(forms.DictValueAt(0))), "0 0 9 9 re f ");
  EXPECT_TRUE(forms.DictValueAt(0).DictGet("Group"_pdf).IsNull());
  EXPECT_NE(upper.Find("Do"), -1);
  EXPECT_EQ(ReadData(page.DictGet("Contents"_pdf)), "");
}

// Those of old documents have no resources.
TEST(PDFPageParts, TakeFormsApartForEachPageThatLendsThemFonts) {
  const BVPtr<PDFDoc> document = MakePage("/Old Do /Half gs 0 0 50 50 re f");
  // The copy must be made before the first page is parted, so that it still draws /Old. Its
  // resources are replaced as a whole, and /F means another font there.
  const PDFObj page = GetPDFPages(document.Get())[0], other = document->Duplicate(page);
  other.DictSet("Resources"_pdf,
                document->ParseString("<</XObject<</Old 7 0 R>>/ExtGState<</Half<</ca .5>>>>"
                                      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Symbol>>>>>>"));
  // One and the same for both pages: what was made of /Old with Courier must not come back for the
  // page with Symbol.
  const auto known = NewPDFMixedObjects();
  for (const auto& [own, font] : {std::pair{page, "Courier"}, {other, "Symbol"}}) {
    PDFPageParts(own, false, {}, known).LeaveOpaque(own);
    const PDFObj form = own.DictGet("Resources"_pdf).DictGet("XObject"_pdf).DictValueAt(0);
    const PDFObj fonts = form.DictGet("Resources"_pdf).DictGet("Font"_pdf);
    EXPECT_STREQ(fonts.DictValueAt(0).DictGet("BaseFont"_pdf).GetName().CStr(), font);
  }
}

// Readers aloud find both parts of a paragraph, which goes on on another page.
TEST(PDFPageParts, TagBothPartsOfWhatTheyTearApart) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  // The first square of the marked content 0 lies below the half one and the second lies beside
  // it, so that both parts need a tag. Object 5 is the root of the structure, 6 the paragraph and
  // 7 the page on which it goes on.
  document->Open(MakeInput(MakePDF(
      {"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
       "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/StructParents 7"
       "/Resources<</ExtGState<</Half<</ca .5>>>>>>>>",
       MakeStreamObject("",
                        "/P<</MCID 0>>BDC 45 45 9 9 re f 0 0 9 9 re f EMC "
                        "/Half gs 40 40 20 20 re f"),
       "<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[7[6 0 R]]>>>>",
       "<</S/P/P 5 0 R/Pg 3 0 R/K[0<</Type/MCR/Pg 7 0 R/MCID 0>>]>>", "<</Type/Page>>"})));
  const PDFObj page = GetPDFPages(document.Get())[0];
  const auto known = NewPDFMixedObjects();
  const BVString upper = PDFPageParts(page, false, {}, known).LeaveOpaque(page);
  // The structure learns of the new number here, so that its kids cannot be checked any earlier.
  FinishPDFTags(*known);
  EXPECT_NE(ReadData(page.DictGet("Contents"_pdf)).find("/MCID 0"), std::string::npos);
  EXPECT_NE(upper.Find("/MCID 1"), -1) << upper.CStr();
  const PDFObj root = document->GetRoot().DictGet(document->InternName("StructTreeRoot"));
  const PDFObj kids = root.DictGet("K"_pdf).DictGet("K"_pdf);
  // From a 0 and a reference come 0, 1 and the reference. The 1 stands right after the 0, which
  // keeps the order of reading. The reference also has the number 0, but on another page, and must
  // not be doubled.
  ASSERT_EQ(kids.ArraySize(), 3);
  EXPECT_TRUE(kids.ArrayAt(0).IsIntValue(0) && kids.ArrayAt(1).IsIntValue(1));
  const PDFObj tree = root.DictGet(document->InternName("ParentTree"));
  // The entry after the key 7 is an array with the number of the marked content as its index, so
  // that the new number 1 needs a second place in it.
  EXPECT_EQ(tree.DictGet(document->InternName("Nums")).ArrayAt(1).ArraySize(), 2);
}

// The third page paints the form as it was.
TEST(PDFPageParts, KeepTheTagsOfForms) {
  const std::string form =
      "/Subtype/Form/BBox[0 0 100 100]/StructParents 7/Resources<</ExtGState<<"
      "/Half<</ca .5>>>>>>";
  const std::string page =
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</Form 7 0 R>>>>>>";
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  // Object 7 is the form that the pages 3, 8 and 9 draw. The first reference of the paragraph has
  // no Pg of its own and takes that of the paragraph, which is page 3.
  document->Open(MakeInput(
      MakePDF({"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
               "<</Type/Pages/Kids[3 0 R 8 0 R 9 0 R]/Count 3/MediaBox[0 0 100 100]>>", page,
               MakeStreamObject("", "/Form Do"),
               "<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[7[6 0 R]]>>>>",
               "<</S/P/P 5 0 R/Pg 3 0 R/K[<</Type/MCR/Stm 7 0 R/MCID 0>>"
               "<</Type/MCR/Pg 8 0 R/Stm 7 0 R/MCID 0>><</Type/MCR/Pg 9 0 R/Stm 7 0 R/MCID 0>>]>>",
               MakeStreamObject(form,
                                "/P<</MCID 0>>BDC 45 45 9 9 re f 0 0 9 9 re f EMC "
                                "/Half gs 40 40 20 20 re f"),
               page, page})));
  const BVArray<PDFObj> pages = GetPDFPages(document.Get());
  const auto known = NewPDFMixedObjects();
  // Two pages tear the same form with the same `known`, and the third is left out. The structure
  // is finished after both, as the references of each page have to lead to the forms which that
  // page draws now.
  for (const i32 i : {0, 1}) PDFPageParts(pages[i], false, {}, known).LeaveOpaque(pages[i]);
  FinishPDFTags(*known);
  const PDFObj kids = document->GetRoot()
                          .DictGet(document->InternName("StructTreeRoot"))
                          .DictGet("K"_pdf)
                          .DictGet("K"_pdf);
  // The references of the two parted pages become two each and the third stays as it is: 2 + 2 + 1
  // = 5.
  ASSERT_EQ(kids.ArraySize(), 5);
  for (i32 i = 0; i < 5; ++i) {  // two for each of the pages that were parted
    // For i from 0 to 4, i / 2 gives the pages 0, 0, 1, 1 and 2, and i % 2 one of the two torn
    // forms. The last page still has its single form.
    const PDFObj forms = pages[i / 2].DictGet("Resources"_pdf).DictGet("XObject"_pdf);
    ASSERT_EQ(forms.DictSize(), i < 4 ? 2 : 1);
    EXPECT_TRUE(PDFObj::IsSame(kids.ArrayAt(i).DictGet(document->InternName("Stm")),
                               forms.DictValueAt(i < 4 ? i % 2 : 0)))
        << i;
  }
}

TEST(PDFPageParts, TakeOverprintForAMixtureWhereItIsLost) {
  // The second square overlaps the first from 45 to 49 and prints over it. If that is no mixture,
  // nothing is left for the lower part; if it is one, the first square lies below it and nothing
  // is left for the upper part.
  const std::string content = "40 40 9 9 re f /Over gs 1 0 0 0 k 45 45 9 9 re f";
  EXPECT_EQ(PartPage(content, false).lower, "");
  EXPECT_EQ(PartPage(content, true).upper, "");
}

// A few hundred bytes would take hours.
TEST(PDFPageParts, KnowWhenFormsAndMasksAreDrawnTooOften) {
  // Each form draws the one before it ten times: /F3 leads to 10 * 10 * 10 = 1000 drawings of /F0,
  // and /F8 to a hundred million. Forms that are reached through a mask count as well.
  const struct {
    const char* content;
    bool isOften;
  } cases[] = {{"/Half gs /F3 Do", false},
               {"/Half gs /F8 Do", true},
               {"/Mask3 gs 0 0 9 9 re f", false},
               {"/Mask8 gs 0 0 9 9 re f", true}};
  std::string forms;
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources 5 0 R>>", "", ""};
  // The list has five objects at first, so that /F0 becomes object 6, /F3 object 9 and /F8 object
  // 14, which the masks below name by these numbers. /F0 draws no other form and ends the chain.
  for (i32 i = 0; i < 9; ++i) {
    const std::string inner = "/F" + std::to_string(i - 1) + " Do ";
    std::string content = "0 0 9 9 re f";
    for (i32 k = 0; k < 10 && i > 0; ++k) content += " " + inner;
    forms += "/F" + std::to_string(i) + " " + std::to_string(objects.size() + 1) + " 0 R";
    objects.push_back(MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]/Resources 5 0 R", content));
  }
  // The forms share object 5 as their resources, and it names them all. It can therefore be
  // written only when their numbers are known.
  objects[4] = "<</XObject<<" + forms +
               ">>/ExtGState<</Half<</ca .5>>/Mask3<</SMask<</S/Luminosity/G 9 0 R>>>>"
               "/Mask8<</SMask<</S/Luminosity/G 14 0 R>>>>>>>>";
  for (const auto& c : cases) {
    objects[3] = MakeStreamObject("", c.content);
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(MakePDF(objects)));
    const PDFPageParts parts(GetPDFPages(document.Get())[0], false, {}, NewPDFMixedObjects());
    EXPECT_EQ(parts.DrawsTooOften(), c.isOften) << c.content;
  }
}

TEST(PDFOpaqueImage, SharesTheStencilOfASharedSoftMask) {
  const std::string image = "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8";
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(
      MakeInput(MakePDF({"<</Type/Catalog/A 2 0 R/B 3 0 R>>",
                         MakeStreamObject(image + "/ColorSpace/DeviceGray/SMask 4 0 R", "ab"),
                         MakeStreamObject(image + "/ColorSpace/DeviceGray/SMask 4 0 R", "cd"),
                         MakeStreamObject(image + "/ColorSpace/DeviceGray", "\xFF\x80")})));
  // One PDFOpaqueImages must make both images for them to share anything. Their pixels differ, but
  // the stencil follows from the soft mask alone.
  PDFOpaqueImages images;
  const auto findStencil = [&](const char* name) {
    const PDFObj shown = document->GetRoot().DictGet(document->InternName(name));
    return PDFObj(images.Make(*document, shown).image.DictGet("Mask"_pdf));
  };
  const PDFObj first = findStencil("A"), second = findStencil("B");
  EXPECT_FALSE(first.IsNull());
  EXPECT_TRUE(PDFObj::IsSame(first, second));
}

// Many programs give each photograph an alpha channel, and most screenshots have a soft shadow.
TEST(PDFOpaqueImage, KeepsWhatItsSoftMaskShowsFully) {
  // FF shows a pixel fully and 80 about half. If all are shown fully the image is whole and needs
  // no stencil, if some are it gets one, and if none is there is no image at all.
  const struct {
    const char* mask;
    bool isKept, isWhole;
  } cases[] = {{"\xFF\xFF", true, true}, {"\xFF\x80", true, false}, {"\x80\x80", false, false}};
  for (const auto& c : cases) {
    const std::string size =
        "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(
        MakePDF({"<</Type/Catalog/Image 2 0 R>>", MakeStreamObject(size + "/SMask 3 0 R", "ab"),
                 MakeStreamObject(size, c.mask)})));
    const PDFObj image = document->GetRoot().DictGet(document->InternName("Image"));
    const PDFOpaqueImage opaque = PDFOpaqueImages().Make(*document, image);
    EXPECT_EQ(!opaque.image.IsNull(), c.isKept);
    EXPECT_EQ(opaque.isWhole, c.isWhole);
    if (opaque.image.IsNull()) continue;
    EXPECT_TRUE(opaque.image.DictGet("SMask"_pdf).IsNull());
    const PDFObj stencil = opaque.image.DictGet("Mask"_pdf);
    EXPECT_EQ(stencil.IsNull(), c.isWhole);
    if (c.isWhole) continue;
    // The stencil has a bit for each pixel, from the highest on, where 0 paints and 1 leaves out.
    // FF and 80 become 0 and 1, and with zeros up to the full byte that is 0100 0000, or 40.
    EXPECT_EQ(ReadData(stencil), "\x40");
  }
}

}  // namespace
