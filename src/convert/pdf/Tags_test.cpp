// What the tags of a document tell of must be what its pages draw, whatever that has become.
#include <regex>

#include "convert/pdf/Conversion_test.h"
#include "pdf/filter/Filter_test.h"

namespace {

class Tags : public PDFConversion {
 protected:
  PDFObj Get(const PDFObj& object, const char* key) {
    return PDFObj(object.DictGet(result_->InternName(key)));
  }
  bool IsPainted(const PDFObj& page, const PDFObj& object) {
    const PDFObj painted = page.DictGet("Resources"_pdf).DictGet("XObject"_pdf);
    for (i32 i = 0; painted.GetType() == PDFObj::kDict && i < painted.DictSize(); ++i) {
      const PDFObj& other = painted.DictValueAt(i);
      if (PDFObj::IsSame(other, object) ||
          (other.DictHas("Resources"_pdf) && IsPainted(other, object))) {
        return true;
      }
    }
    return false;
  }
  // The kids of the elements, with the number of the page that draws them.
  std::string Read() {
    const BVArray<PDFObj> pages = GetPDFPages(result_.Get());
    const PDFObj elements = Get(Get(result_->GetRoot(), "StructTreeRoot"), "K");
    std::string found;
    for (i32 i = 0; i < elements.ArraySize(); ++i) {
      const PDFObj element = elements.ArrayAt(i), kids = Get(element, "K");
      for (i32 k = 0; k < kids.ArraySize(); ++k) {
        const PDFObj kid = kids.ArrayAt(k);
        const bool isPlain = kid.GetType() == PDFObj::kInt;
        for (i32 p = 0; p < pages.GetCount(); ++p) {
          if (!PDFObj::IsSame(pages[p], Get(element, "Pg"))) continue;
          const std::string page = " " + std::to_string(p + 1);
          if (!isPlain && kid.DictHas(result_->InternName("Obj"))) {
            if (IsPainted(pages[p], Get(kid, "Obj"))) found += page + "image";
            continue;
          }
          const PDFObj stream = isPlain ? PDFObj() : Get(kid, "Stm");
          if (!stream.IsNull() && !IsPainted(pages[p], stream)) continue;
          const std::string text =
              ReadData(stream.IsNull() ? pages[p].DictGet("Contents"_pdf) : stream);
          const i32 number = isPlain ? kid.GetInt() : Get(kid, "MCID").GetInt();
          std::smatch word;
          const std::regex tag("/(\\w+)\\s*<<\\s*/MCID " + std::to_string(number));
          if (std::regex_search(text, word, tag)) found += page + word[1].str();
        }
      }
    }
    return found;
  }
};

TEST_F(Tags, TellOfWhatPagesDraw) {
  const auto makePage = [](const char* number) {
    return std::string("<</Type/Page/Parent 2 0 R/Contents 6 0 R/StructParents ") + number +
           "/Resources<</XObject<</Form 7 0 R/Image 8 0 R>>>>>>";
  };
  const auto makeElement = [](const char* page) {
    return std::string("<</S/P/Pg ") + page +
           " 0 R/K[0<</Type/MCR/Stm 7 0 R/MCID 0>><</Type/OBJR/Obj 8 0 R>>]>>";
  };
  const std::string file = MakePDF(
      {"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 9 0 R>>",
       "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 100 200]>>", makePage("0"),
       makePage("1"), makePage("2"),
       MakeStreamObject("", "/Page<</MCID 0>>BDC 1 0 0 rg 0 0 9 9 re f EMC /Form Do /Image Do"),
       MakeFormObject("/StructParents 3", "/Form<</MCID 0>>BDC 1 0 0 rg 20 0 9 9 re f EMC"),
       MakeStreamObject("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB"
                        "/StructParent 4",
                        "abc"),
       "<</K[10 0 R 11 0 R 12 0 R]/ParentTree<</Nums[0[10 0 R]1[11 0 R]2[12 0 R]3[10 0 R 11 0 R "
       "12 0 R]4 10 0 R]>>>>",
       makeElement("3"), makeElement("4"), makeElement("5")});
  const struct {
    Options options;
    bool hasOldObjects;
  } cases[] = {
      {{}, false},
      {{{"PageRange", "2"}, {"PageRangeOption", "1"}}, true},
      // All that a page draws lies in a form then.
      {{{"SetTransparencyCS", "1"}, {"AddDeviceBackground", "1"}}, false},
  };
  for (const auto& c : cases) {
    ConvertFile(file, c.options);
    EXPECT_EQ(Read(), " 1Page 1Form 1image 2Page 2Form 2image 3Page 3Form 3image");
    EXPECT_EQ(output_.find("1 0 0 rg") != std::string::npos, c.hasOldObjects);
  }
}

}  // namespace
