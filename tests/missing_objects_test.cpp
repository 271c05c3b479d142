// Real documents that lack one object, each in its turn. A press room cannot mend a customer's
// file: where poppler shows the page as before, the conversion must do so, too.
#include "base/io/File.h"
#include "convert/pdf/Conversion_test.h"
#include "pdf/document/Render_test.h"

namespace {

class MissingObjectsOfFiles : public PDFRenderings {
 protected:
  void PutFile(const char* name, const BVBuffer& file) {
    Put(name, {reinterpret_cast<const char*>(file.GetData()), file.GetSize()});
  }
  // What the conversion of a file shows.
  std::string ConvertAndRender(const char* name) {
    PDFColorProcessor processor;
    processor.SetColorMatcher(&matcher_);
    BVFile input(BVFileSpec((folder + name).c_str()), BVFile::kRead);
    BVBuffer output;
    processor.Process(&input, &output, nullptr);
    PutFile("converted.pdf", output);
    return Render(folder + "converted.pdf");
  }
  void CheckObjects(const std::string& path) {
    std::string before, converted;
    u32 number = 0;
    for (u32 count = 1; number < count; ++number) {  // 0 is none: the whole file
      SCOPED_TRACE(path + " without object " + std::to_string(number));
      PDFDoc doc;
      doc.Open(BVNew<BVFile>(BVFileSpec(path.c_str()), BVFile::kRead));
      count = static_cast<u32>(doc.GetObjectCount());
      if (number == doc.GetRootNumber()) continue;
      if (number > 0) doc.DeleteObject(doc.MakeRef(number));
      BVBuffer file;
      doc.Save(&file);
      PutFile("damaged.pdf", file);
      const std::string shown = Render(folder + "damaged.pdf");
      if (number == 0) {
        before = shown;
        converted = ConvertAndRender("damaged.pdf");
        ASSERT_FALSE(converted.empty());
      } else if (shown == before) {
        EXPECT_TRUE(ConvertAndRender("damaged.pdf") == converted);
      }
    }
  }

 private:
  BVPtr<BVICCTrafoMgr> cache_ = BVNew<BVICCTrafoMgr>();
  PlainMatcher matcher_{cache_.Get()};
};

TEST_F(MissingObjectsOfFiles, PagesAreShownAsBefore) {
  const std::string source = std::string(std::getenv("TINTORA_DATA")) + "/pdf/";
  if (!std::filesystem::is_directory(source)) GTEST_SKIP() << "no " << source;
  for (const char* name :
       {"shared-form-images-xobject", "inline-image-colorspace-lookup-out", "fxo-smallbig"}) {
    CheckObjects(source + name + ".pdf");
  }
}

}  // namespace
