#include "convert/job/PDFRasterizer.h"

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "color/space/Colors.h"
#include "convert/job/RasterPDF.h"
#include "icc/profile/ICCProfile.h"
#include "image/codec/PixMapTiff.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/StreamFilters.h"

namespace {

// Takes the arguments of the outside program, and lets Ghostscript do its work.
constexpr char kProgram[] = R"(#!/bin/sh
count=1
for argument; do
  case $argument in
    --RasterResolution=*) resolution=${argument#*=} ;;
    --Page=*) page=${argument#*=} ;;
    --PageCount=*) count=${argument#*=} ;;
    --*) ;;
    *) input=$output; output=$argument ;;
  esac
done
echo run >> "$(dirname "$0")/runs"
[ "$count" = 1 ] || output=${output%.*}_%d.${output##*.}
exec gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=tiff32nc -r"$resolution" -dFirstPage="$page" \
  -dLastPage=$((page + count - 1)) -sOutputFile="$output" "$input" > /dev/null
)";

class PDFRasterizer : public TestFolder {
 protected:
  void SetUp() override {
    RegisterPDFRasterizerModule();
    program_ = Put("q run", kProgram);
    std::filesystem::permissions(program_, std::filesystem::perms::owner_all);
  }

  // Two pages; the second one shows `content`.
  BVFileSpec PutDocument(const std::string& name, const std::string& content) {
    const std::string page = "<</Type/Page/Parent 2 0 R/Resources<<>>/Contents ";
    return BVFileSpec(Put(name, MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
                                         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2"
                                         "/MediaBox[0 0 40 20]>>",
                                         page + "5 0 R>>", page + "6 0 R>>",
                                         MakeStreamObject("", "0 0 0 1 k 0 0 40 20 re f"),
                                         MakeStreamObject("", content)}))
                          .c_str());
  }

  std::string program_;
};

TEST_F(PDFRasterizer, RendersPagesInOneRun) {
  const auto rasterizer = NewPDFRasterizer();
  rasterizer->SetParameter("qrun", program_.c_str());
  rasterizer->Open(PutDocument(" a document.pdf ", "1 0 0 0 k 0 0 20 20 re f"));
  ASSERT_EQ(rasterizer->GetPageCount(), 2);
  for (const i32 page : {1, 2}) {
    const BVPtr<BVPixMap> image = rasterizer->RasterizePage(page, 144, kColorCMYK, false, nullptr);
    EXPECT_EQ(image->GetWidth(), 80);
    EXPECT_EQ(image->GetHeight(), 40);
    EXPECT_EQ(image->GetColorType(), kColorCMYK);
    const u8* const first = image->GetRow(20);
    const bool isSecond = page == 2;
    EXPECT_EQ(first[0], isSecond ? 255 : 0);
    EXPECT_EQ(first[3], isSecond ? 0 : 255);
  }
  EXPECT_EQ(Text("runs"), "run\n");
  EXPECT_ERROR(BVError::IndexError, rasterizer->RasterizePage(3, 144, kColorCMYK, false, nullptr));
}

TEST_F(PDFRasterizer, ComparesWhatDocumentsShow) {
  const BVFileSpec document = PutDocument("a.pdf", "1 0 0 0 k 0 0 20 20 re f");
  const BVFileSpec otherWords = PutDocument("b.pdf", "q 1 0 0 0 k 0 0 20 20 re f Q");
  const BVFileSpec otherColor = PutDocument("c.pdf", ".9 0 0 0 k 0 0 20 20 re f");
  EXPECT_TRUE(ComparePDFRenderings(document, otherWords, "", program_.c_str()));
  EXPECT_FALSE(ComparePDFRenderings(document, otherColor, "", program_.c_str()));
}

class RasterPages : public TestFolder {
 protected:
  // What a document has of that image once it is its page.
  std::string Draw(const std::string& image, PDFObj* filter = nullptr) {
    const std::string document =
        Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>"}));
    RasterPDF result((BVFileSpec(document.c_str())));
    result.ReplacePage(0, BVFileSpec((folder + image).c_str()));
    result.SaveTo(BVFileSpec((folder + "out.pdf").c_str()));
    PDFDoc saved;
    saved.Open(BVNew<BVFile>(BVFileSpec((folder + "out.pdf").c_str()), BVFile::kRead));
    const PDFObj resources = saved.GetRoot()
                                 .DictGet("Pages"_pdf)
                                 .DictGet("Kids"_pdf)
                                 .ArrayAt(0)
                                 .DictGet("Resources"_pdf);
    const PDFObj drawn = resources.DictGet("XObject"_pdf).DictGet("Image"_pdf);
    if (filter) *filter = drawn.DictGet("Filter"_pdf).Clone();
    return ReadData(drawn);
  }
};

TEST_F(RasterPages, HaveTheSameSamplesHoweverTheirImagesArePacked) {
  constexpr i32 kNone = 1, kPackBits = 32773;
  for (const u32 type : {kColorGray, kColorRGB, kColorCMYK}) {
    BVPixMapTiff image;
    image.Create(150, 100, type);
    u8* const samples = image.LockWrite();
    for (u64 i = 0; i < image.GetRowOffset(100); ++i) {
      samples[i] = static_cast<u8>(i % 1000 < 600 ? 7 : i * i / 64);
    }
    std::string drawn[2];
    for (const i32 compression : {kNone, kPackBits}) {
      image.SetFlags(compression);
      image.Write(BVFileSpec((folder + "page.tif").c_str()));
      PDFObj filter;
      drawn[compression == kPackBits] = Draw("page.tif", &filter);
      EXPECT_EQ(PDFFilterListContains(filter, "RunLengthDecode"_pdf), compression == kPackBits);
    }
    EXPECT_EQ(drawn[0].size(), image.GetRowOffset(100));
    EXPECT_TRUE(drawn[0] == drawn[1]) << type;
  }
}

// A run of -128 is nothing in TIFF, and ends the data in PDF.
TEST_F(RasterPages, AreWholeWhereRunsMeanOtherThingsInPDF) {
  BVPixMapTiff image;
  image.Create(5, 1, kColorRGB);
  std::memcpy(image.LockWrite(), "abcdefghijklmno", 15);
  image.SetFlags(32773);
  image.Write(BVFileSpec((folder + "page.tif").c_str()));
  std::string file = Text("page.tif");
  const size_t runs = file.find(
      "\x0e"
      "abcdefghijklmno");
  ASSERT_NE(runs, std::string::npos);
  file.replace(runs, 16,
               "\x80\x0b"
               "abcdefghijkl\xfez");
  Put("page.tif", file);
  EXPECT_EQ(Draw("page.tif"), "abcdefghijklzzz");
}

// The image shows the first field. Nobody could fill it in any more, but the second one.
TEST_F(RasterPages, KeepFieldsThatTheImageLacks) {
  const std::string document =
      Put("in.pdf",
          MakePDF({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R]>>>>",
                   "<</Kids[3 0 R]/Count 1>>",
                   "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Annots[4 0 R 5 0 R]>>",
                   "<</Subtype/Widget/F 4/V(a)/AP<</N 6 0 R>>>>", "<</Subtype/Widget/F 4/V(b)>>",
                   MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]", "")}));
  BVPixMapTiff image;
  image.Create(2, 1, kColorGray);
  image.Write(BVFileSpec((folder + "page.tif").c_str()));
  RasterPDF result(BVFileSpec(document.c_str()));
  result.ReplacePage(0, BVFileSpec((folder + "page.tif").c_str()));
  result.SaveTo(BVFileSpec((folder + "out.pdf").c_str()));
  PDFDoc saved;
  saved.Open(BVNew<BVFile>(BVFileSpec((folder + "out.pdf").c_str()), BVFile::kRead));
  const PDFObj fields = saved.GetRoot().DictGet("AcroForm"_pdf).DictGet("Fields"_pdf);
  const PDFObj onPage = GetPDFPages(&saved)[0].DictGet("Annots"_pdf);
  ASSERT_EQ(fields.ArraySize(), 1);
  ASSERT_EQ(onPage.ArraySize(), 1);
  EXPECT_TRUE(PDFObj::IsSame(fields.ArrayAt(0), onPage.ArrayAt(0)));
}

// A press of other inks than CMYK could not print an image that has them, even if they are empty.
TEST_F(RasterPages, HaveTheirTagsWhenTheyComeBack) {
  const std::string document =
      Put("in.pdf", MakePDF({"<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>",
                             "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
                             "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0>>",
                             MakeStreamObject("", "/P <</MCID 0>> BDC 0 0 5 5 re f EMC"),
                             "<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[6 0 R]]>>>>",
                             "<</Type/StructElem/S/P/P 5 0 R/Pg 3 0 R/K 0>>"}));
  for (const bool comesBack : {false, true}) {
    RasterPDF result(BVFileSpec(document.c_str()));
    const PDFObj entries = result.GetPages()[0].Resolve().Clone();
    result.EmptyPage(0);
    if (comesBack) result.RestorePage(0, entries);
    result.SaveTo(BVFileSpec((folder + "out.pdf").c_str()));
    PDFDoc saved;
    saved.Open(BVNew<BVFile>(BVFileSpec((folder + "out.pdf").c_str()), BVFile::kRead));
    const PDFObj tags = saved.GetRoot().DictGet(saved.InternName("StructTreeRoot"));
    EXPECT_EQ(tags.IsNull(), !comesBack);
    const std::string content = ReadData(GetPDFPages(&saved)[0].DictGet("Contents"_pdf));
    EXPECT_EQ(content.find("0 0 5 5 re") != std::string::npos, comesBack);
  }
}

TEST_F(RasterPages, HaveNoEmptyProcessInks) {
  const std::string gold =
      "/Resources<</ColorSpace<</Gold[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1"
      "/C0[0 0 0 0]/C1[0 .2 .8 0]>>]>>>>";
  BVInkColorSpace inks = BVInkColorSpace::MakeCMYK();
  inks.AddChannel("Gold");
  for (const bool hasBlack : {false, true}) {
    // The ink may be that of a stamp alone.
    const std::string document =
        Put("in.pdf",
            MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                     "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]" +
                         (hasBlack ? gold : "/Annots[<</Subtype/Stamp/AP<</N 4 0 R>>>>]") + ">>",
                     MakeStreamObject("/Subtype/Form" + gold, "")}));
    BVPixMapTiff image;
    image.Create(2, 1, inks.GetColorType());
    image.SetChannelNames(inks);
    image.SetKeepExtraChannels(true);
    image.LockWrite()[4] = 200;
    image.LockWrite()[8] = hasBlack;
    image.Write(BVFileSpec((folder + "page.tif").c_str()));
    RasterPDF result(BVFileSpec(document.c_str()));
    result.ReplacePage(0, BVFileSpec((folder + "page.tif").c_str()));
    const PDFObj drawn = result.GetPages()
                             .GetAt(0)
                             .DictGet("Resources"_pdf)
                             .DictGet("XObject"_pdf)
                             .DictGet("Image"_pdf);
    const std::string samples = ReadData(drawn);
    EXPECT_EQ(samples.size(), hasBlack ? 10u : 2u);
    EXPECT_EQ(static_cast<u8>(samples[hasBlack ? 4 : 0]), 200);
    EXPECT_EQ(GetPDFInkNames(drawn.DictGet("ColorSpace"_pdf)).Last(), "Gold");
  }
}

// What a document shows in place of a spot color needs no table that its press lacks.
TEST_F(RasterPages, KeepInksThoughTheProfileOfThePressIsDamaged) {
  BVICCProfile press;
  press.ReadFile(BVFileSpec("/usr/share/color/icc/ghostscript/default_cmyk.icc"));
  press.RemoveTags({FourCC("B2A0"), FourCC("B2A1"), FourCC("B2A2")}, true);
  press.WriteFile(BVFileSpec((folder + "press.icc").c_str()));
  const std::string document = Put(
      "in.pdf",
      MakePDF({"<</Type/Catalog/Pages 2 0 R/OutputIntents[<</S/GTS_PDFX/DestOutputProfile 4 0 R>>"
               "]>>",
               "<</Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</ColorSpace<</Blue"
               "[/Separation/Blue[/Lab<</WhitePoint[.9642 1 .8249]>>]<</FunctionType 2/Domain[0 1]"
               "/N 1/C0[100 0 0]/C1[38 -6 -57]>>]>>>>>>",
               MakeStreamObject("/N 4", Text("press.icc"))}));
  BVInkColorSpace inks = BVInkColorSpace::MakeCMYK();
  inks.AddChannel("Blue");
  BVPixMapTiff image;
  image.Create(2, 1, inks.GetColorType());
  image.SetChannelNames(inks);
  image.SetKeepExtraChannels(true);
  image.Write(BVFileSpec((folder + "page.tif").c_str()));
  RasterPDF result(BVFileSpec(document.c_str()));
  result.ReplacePage(0, BVFileSpec((folder + "page.tif").c_str()));
  const PDFObj resources = result.GetPages().GetAt(0).DictGet("Resources"_pdf);
  const PDFObj drawn = resources.DictGet("XObject"_pdf).DictGet("Image"_pdf);
  EXPECT_EQ(GetPDFInkNames(drawn.DictGet("ColorSpace"_pdf)).Last(), "Blue");
}

}  // namespace
