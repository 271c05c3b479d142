#include "pdf/document/Structure.h"

#include <ctime>
#include <functional>
#include <gtest/gtest.h>

#include "pdf/document/PageRange.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"

namespace {

// Two pages with a heading each, an empty cell beside the second one, and a link on the first.
BVPtr<PDFDoc> MakeTagged() {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(
      MakePDF({"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 6 0 R/MarkInfo<</Marked true>>>>",
               "<</Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
               "<</Type/Page/Parent 2 0 R/StructParents 0/Annots[5 0 R]>>",
               "<</Type/Page/Parent 2 0 R/StructParents 1>>", "<</Subtype/Link/StructParent 2>>",
               "<</K 7 0 R/ParentTree<</Nums[0[8 0 R]1[9 0 R]2 10 0 R]>>>>",
               "<</S/Document/K[8 0 R 11 0 R 10 0 R]>>", "<</S/H1/Pg 3 0 R/K 0/ActualText(one)>>",
               "<</S/H1/Pg 4 0 R/K[<</Type/MCR/MCID 0>>]/ActualText(two)>>",
               "<</S/Link/Pg 3 0 R/K<</Type/OBJR/Obj 5 0 R>>>>", "<</S/TR/K[9 0 R 12 0 R]>>",
               "<</S/TD>>"})));
  return document;
}

TEST(PDFStructure, TellsOnlyOfContentsThatAreThere) {
  const struct {
    const char *removed, *pictures;  // pages
    const char* left;                // tags
  } cases[] = {{"", "", "H1 TR(H1 TD) Link"}, {"1", "", "TR(H1 TD)"}, {"2", "", "H1 Link"},
               {"", "1", "TR(H1 TD) Link"},   {"", "1 2", "Link"},    {"1", "2", ""}};
  for (const auto& c : cases) {
    const BVPtr<PDFDoc> document = MakeTagged();
    const BVArray<PDFObj> pages = GetPDFPages(document.Get());
    if (*c.removed) {
      RemovePDFPages(document.Get(), PDFPageRange(c.removed, PDFPageRange::kRemoveListed));
    }
    BVArray<PDFObj> pictures;
    for (const i32 page : BVArray<i32>(c.pictures)) pictures.Add(pages[page - 1]);
    RemoveLostPDFStructure(*document, pictures);
    const std::function<std::string(const PDFObj&)> list = [&](const PDFObj& element) {
      std::string tags;
      const PDFObj kids = element.DictGet(document->InternName("K"));
      for (i32 i = 0; kids.GetType() == PDFObj::kArray && i < kids.ArraySize(); ++i) {
        const PDFObj tag = kids.ArrayAt(i).DictGet("S"_pdf);
        if (tag.IsNull()) continue;
        const std::string own = list(kids.ArrayAt(i));
        tags += (tags.empty() ? "" : " ") + std::string(tag.GetName().CStr()) +
                (own.empty() ? "" : "(" + own + ")");
      }
      return tags;
    };
    const PDFObj root = document->GetRoot().DictGet(document->InternName("StructTreeRoot"));
    const std::string name = c.removed + std::string(" ") + c.pictures;
    EXPECT_EQ(root.IsNull(), !*c.left) << name;
    if (root.IsNull()) continue;
    EXPECT_EQ(list(root.DictGet(document->InternName("K"))), c.left) << name;
    // Nothing else keeps what was said of the others.
    const PDFObj numbers =
        root.DictGet(document->InternName("ParentTree")).DictGet(document->InternName("Nums"));
    for (i32 i = 0; i < numbers.ArraySize(); i += 2) {
      const PDFObj tagged = numbers.ArrayAt(i + 1);
      const bool isList = tagged.GetType() == PDFObj::kArray;
      EXPECT_GT((isList ? PDFObj(tagged.ArrayAt(0)) : tagged).DictSize(), 0) << name;
    }
  }
}

// Each of these ways would be twice as long as the one before.
TEST(PDFStructure, TagsAreFoundInTreesThatHoldThemselvesTwice) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(
      MakePDF({"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 4 0 R>>", "<</Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/StructParents 7>>", "<</K 5 0 R/ParentTree 6 0 R>>",
               "<</S/P/Pg 3 0 R/K 0>>", "<</Kids[6 0 R 6 0 R 7 0 R]>>", "<</Nums[7[5 0 R]]>>"})));
  EXPECT_EQ(PDFTornTags(*document).AddPart(GetPDFPages(document.Get())[0], 0), 1);
}

// One paragraph goes over all pages, as in a printed log.
TEST(PDFStructure, TagsOfManyPagesAreReadAndWrittenOnce) {
  constexpr i32 kPages = 20'000, kFirst = 6;
  std::string pages, contents, parents;
  for (i32 i = 0; i < kPages; ++i) {
    const std::string page = std::to_string(kFirst + i) + " 0 R";
    pages += page + " ";
    contents += "<</Type/MCR/MCID 0/Pg " + page + ">>";
    parents += std::to_string(i) + "[5 0 R]";
  }
  std::vector<std::string> objects = {
      "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 3 0 R>>",
      "<</Kids[" + pages + "]/Count " + std::to_string(kPages) + ">>",
      "<</K 5 0 R/ParentTree 4 0 R>>", "<</Nums[" + parents + "]>>",
      "<</S/P/K[" + contents + "]>>"};
  for (i32 i = 0; i < kPages; ++i) {
    objects.push_back("<</Type/Page/Parent 2 0 R/StructParents " + std::to_string(i) + ">>");
  }
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->Open(MakeInput(MakePDF(objects)));
  const BVArray<PDFObj> all = GetPDFPages(document.Get());
  const std::clock_t start = std::clock();
  PDFTornTags tags(*document);
  for (i32 i = 0; i < kPages; ++i) {
    if (i % 2) {
      EXPECT_EQ(tags.AddPart(all[i], 0), 1);
    } else {
      tags.MoveInto(all[i], document->NewDict(false));
    }
  }
  tags.Finish();
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
  const PDFObj kids = document->GetRoot()
                          .DictGet(document->InternName("StructTreeRoot"))
                          .DictGet(document->InternName("K"))
                          .DictGet(document->InternName("K"));
  ASSERT_EQ(kids.ArraySize(), kPages + kPages / 2);
  EXPECT_TRUE(kids.ArrayAt(0).DictHas(document->InternName("Stm")));
  EXPECT_EQ(kids.ArrayAt(2).DictGetInt(document->InternName("MCID"), -1), 1);
}

// Trees and lists that hold themselves end, too.
TEST(PDFStructure, TreesMayLeadBackIntoThemselves) {
  for (const char* tree : {"<</Kids[7 0 R 7 0 R]>>", "<</Nums[0 8 0 R]>>"}) {
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->Open(MakeInput(
        MakePDF({"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 4 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                 "<</Type/Page/Parent 2 0 R>>", "<</K[5 0 R 6 0 R]/ParentTree 7 0 R>>",
                 "<</S/P/Pg 3 0 R/K 0>>", "<</S/P/Pg<<>>/K 0>>", tree, "[8 0 R 8 0 R]"})));
    RemoveLostPDFStructure(*document);
    const PDFObj root = document->GetRoot().DictGet(document->InternName("StructTreeRoot"));
    EXPECT_EQ(root.DictGet(document->InternName("K")).ArraySize(), 1) << tree;
  }
}

}  // namespace
