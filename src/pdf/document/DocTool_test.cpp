/*
 * Tests the building of documents by reading back the dictionaries that come out. The first two
 * tests cover pages, info, outline, links and parsed objects. The image tests share a fixture that
 * holds one tool and a folder for files, and check filter, colour space and Decode for the ways in
 * which an image can be stored. One of them compares samples with the colour that was set, so that
 * a wrong Decode shows as a wrong brightness.
 */
#include "pdf/document/DocTool.h"

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "color/space/Colors.h"
#include "color/space/ColorTypes.h"
#include "image/codec/PixMapJpeg.h"
#include "pdf/object/Doc_test.h"

namespace {

TEST(PDFDocTool, PagesInfoAndOutline) {
  PDFDocTool tool;
  PDFDoc* const doc = tool.GetDocument();
  tool.CreateCatalog();
  // Asking for the count already creates the empty root of the pages.
  EXPECT_EQ(tool.GetPageCount(), 0);
  for (const char* content : {"0 g", "1 g", "2 g"}) tool.AddPage(content);
  EXPECT_EQ(tool.GetPageCount(), 3);
  EXPECT_EQ(ReadData(tool.GetPage(1).DictGet("Contents"_pdf), PDFStream::kHeld), "1 g");
  EXPECT_EQ(tool.GetPage(1).DictGet("Parent"_pdf).GetObjNum(), tool.GetPagesRoot().GetObjNum());
  // The same index fails in two ways: the tool that made the document reads null from the kids,
  // while a second tool that is given this document searches the page tree and raises error 7.
  EXPECT_TRUE(tool.GetPage(5).IsNull());
  EXPECT_ERROR(7, PDFDocTool(doc).GetPage(5));

  EXPECT_TRUE(doc->GetInfo().DictHas("CreationDate"_pdf));
  tool.SetInfoString("Title", "T");
  EXPECT_EQ(doc->GetInfo().DictGet("Title"_pdf).GetString(), "T");
  tool.SetInfoString("Title", "");
  EXPECT_FALSE(doc->GetInfo().DictHas("Title"_pdf));

  // Three items are the fewest where one, the item called 1, has neighbours on both sides, so that
  // Next and Prev can both be checked.
  for (i32 i = 0; i < 3; ++i) tool.AddOutline(BVString().FromInt(i), i, 0, 800);
  const PDFObj outline = doc->GetRoot().DictGet("Outlines"_pdf);
  const PDFObj second = outline.DictGet("First"_pdf).DictGet("Next"_pdf);
  EXPECT_EQ(outline.DictGetInt("Count"_pdf, 0), 3);
  EXPECT_EQ(second.DictGet("Title"_pdf).GetString(), "1");
  EXPECT_EQ(second.DictGet("Next"_pdf).GetObjNum(), outline.DictGet("Last"_pdf).GetObjNum());
  EXPECT_EQ(second.DictGet("Prev"_pdf).GetObjNum(), outline.DictGet("First"_pdf).GetObjNum());
  tool.AddLink(0, 10, 10, 200, 30, 2, 0, 800);
  const PDFObj link = tool.GetPage(0).DictGet("Annots"_pdf).ArrayAt(0);
  // The first entry of a destination is the page it leads to.
  EXPECT_EQ(link.DictGet("Dest"_pdf).ArrayAt(0).GetObjNum(), tool.GetPage(2).GetObjNum());
}

TEST(PDFDocTool, ObjectsOutOfText) {
  PDFDocTool tool;
  EXPECT_EQ(tool.ParseObject(false, "[1 2 3 4]").GetOwnType(), PDFObj::kArray);
  EXPECT_TRUE(tool.ParseObject(true, "[1 2 3 4]").IsRef());
  // MakePDF numbers its objects from 1, so object 1 refers to the string two, and nothing refers
  // to the third.
  const std::string file = MakePDF({"<</Next 2 0 R>>", "(two)", "(three)"});
  const i32 before = tool.GetDocument()->GetObjectCount();
  const PDFObj copy = tool.ParseObject(false, BVString(file.data(), static_cast<i32>(file.size())));
  EXPECT_EQ(copy.DictGet("Next"_pdf).GetString(), "two");
  // Objects 1 and 2 were copied. Object 3 stays behind, as object 1 doesn't lead to it.
  EXPECT_EQ(tool.GetDocument()->GetObjectCount(), before + 2);
}

// The catalog must exist before an image is added: with a null owner the resources go to the root
// of the pages, which hangs in the catalog.
class PDFDocToolImage : public TestFolder {
 protected:
  PDFDocToolImage() { tool.CreateCatalog(); }

  // The name is the same each time, so tests look at the returned object and not at the resource.
  PDFObj Add(const BVPtr<BVPixMap>& image, i32 encoding, const char* file = "",
             const char* space = "") {
    return tool.AddImage(PDFObj(), "Image", BVFileSpec(file), image.Get(), space, encoding);
  }
  // With a height of 300 the width decides about the size: 218 gives 65400 pixels and is small,
  // 219 gives 65700 and is large.
  static BVPtr<BVPixMap> MakeImage(u32 type, i32 width = 4) {
    const auto image = BVNew<BVPixMap>();
    image->Create(width, 300, type);
    return image;
  }
  // The filter is written as an array, whose first name is taken. No filter gives an empty text.
  static std::string GetFilter(const PDFObj& image) {
    return image.DictGet("Filter"_pdf).IsNull()
               ? ""
               : image.DictGet("Filter"_pdf).ArrayAt(0).GetName().CStr();
  }

  PDFDocTool tool;
};

TEST_F(PDFDocToolImage, Encodings) {
  // The widths 200 and 300 lie on both sides of the limit for large images. Those of 4 show that
  // kDCT packs small ones too, that 17 counts as kDCT and that Lab falls back to Flate.
  const struct {
    u32 type;
    i32 width, encoding;
    const char* filter;
  } cases[] = {
      {kColorCMYK, 200, PDFDocTool::kAutomatic, "FlateDecode"},
      {kColorCMYK, 300, PDFDocTool::kAutomatic, "DCTDecode"},
      {kColorLab, 300, PDFDocTool::kAutomatic, "FlateDecode"},
      {kColorRGB, 300, PDFDocTool::kFileOrFlate, "FlateDecode"},
      {kColorRGB, 4, PDFDocTool::kDCT, "DCTDecode"},
      {kColorRGB, 4, 17, "DCTDecode"},
      {kColorLab, 4, PDFDocTool::kDCT, "FlateDecode"},
      {kColorRGB, 300, PDFDocTool::kFlate, "FlateDecode"},
      {kColorRGB, 300, PDFDocTool::kPlain, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetFilter(Add(MakeImage(c.type, c.width), c.encoding)), c.filter);
  }
}

TEST_F(PDFDocToolImage, ColorSpaces) {
  // A pixmap counts ink in gray, so Decode has to begin with 1.
  EXPECT_EQ(Add(MakeImage(kColorGray), 0).DictGet("Decode"_pdf).ArrayAt(0).GetInt(), 1);
  EXPECT_TRUE(Add(MakeImage(kColorLab), 0).DictGet("ColorSpace"_pdf).ArrayAt(0).IsName("Lab"_pdf));
  EXPECT_ERROR(1, Add(MakeImage(kColorXYZ), 0));
  // RGB with a fourth channel for transparency. The device space in the result shows that the
  // channel was dropped, as 4 channels would not fit it.
  const BVPtr<BVPixMap> logo = MakeImage(BVColors::GetNCLRColorType(4));
  BVInkColorSpace names = BVInkColorSpace::MakeRGB();
  names.AddChannel("Transparency");
  logo->SetChannelNames(names);
  EXPECT_TRUE(Add(logo, 0).DictGet("ColorSpace"_pdf).IsName("DeviceRGB"_pdf));
  EXPECT_ERROR(3, tool.AddImage(PDFObj(), "I", BVFileSpec(), nullptr, "", 0));
  EXPECT_ERROR(3, Add(MakeImage(kColorGray), 0, "", "Missing"));
  // The space has to be filed before the image that names it.
  tool.AddResource(PDFObj(), "ColorSpace", "Spot",
                   tool.ParseObject(true, "[/Separation /Gold /DeviceGray 1 0 R]"));
  const PDFObj spot = Add(MakeImage(kColorGray), 0, "", "Spot");
  // Four entries mean that the array itself went into the image, not its name. Decode is missing
  // because a Separation counts ink just like the pixmap.
  EXPECT_EQ(spot.DictGet("ColorSpace"_pdf).ArraySize(), 4);
  EXPECT_FALSE(spot.DictHas("Decode"_pdf));
}

// The data of a JPEG file show the same picture as its pixels.
TEST_F(PDFDocToolImage, FilesAsTheyAre) {
  for (const u32 type : {kColorGray, kColorRGB, kColorCMYK}) {
    const BVString path = (folder + "image.jpg").c_str();
    const auto image = BVNew<BVPixMapJpeg>();
    image->Create(8, 8, type);
    for (i32 i = 0; i < 64; ++i) {
      // The value carries four numbers for all three types; gray uses the first and RGB the first
      // three.
      image->SetPixel(i % 8, i / 8, BVVector(image->GetChannelCount(), type, 80, 20, 20, 20));
    }
    // The file must be there before Add, which takes its bytes and not the pixels.
    image->Write(BVFileSpec(path));
    const PDFObj object = Add(image, PDFDocTool::kAutomatic, path.CStr());
    EXPECT_EQ(GetFilter(object), "DCTDecode");
    const double sample = static_cast<u8>(ReadData(object)[0]) / 255.0;
    const PDFObj decode = object.DictGet("Decode"_pdf);
    // Applies a reversed Decode by hand; without one the sample counts as it is.
    const double value = decode.IsNull() ? sample : 1 - sample;
    // 80% ink leaves 0.2 of the light in gray, RGB counts 80 of 255, about 0.31, and CMYK keeps
    // 0.8 as ink. The tolerance below leaves room for the loss of JPEG.
    const double expected = type == kColorGray ? 0.2 : type == kColorRGB ? 80 / 255.0 : 0.8;
    EXPECT_NEAR(value, expected, 0.02) << type;
  }
}

TEST_F(PDFDocToolImage, Forms) {
  const PDFObj form = tool.AddForm(PDFObj(), "Form", "0 g", 99.5, 10.49);
  // One size is rounded up and the other down.
  EXPECT_EQ(form.DictGet("BBox"_pdf).ArrayAt(2).GetInt(), 100);
  EXPECT_EQ(form.DictGet("BBox"_pdf).ArrayAt(3).GetInt(), 10);
  EXPECT_EQ(tool.GetResource(PDFObj(), "XObject", "Form").GetObjNum(), form.GetObjNum());
}

}  // namespace
