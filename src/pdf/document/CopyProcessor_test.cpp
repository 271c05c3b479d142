// Documents whose contents were all written anew: what they show must not change.
#include "pdf/document/CopyProcessor_test.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Render_test.h"
#include "pdf/object/Doc_test.h"

namespace {

std::string Process(CopyProcessor& processor, const std::string& file) {
  BVBuffer output;
  processor.Process(MakeInput(file).Get(), &output, nullptr);
  return {reinterpret_cast<const char*>(output.GetData()), output.GetSize()};
}

// Objects are numbered by their place, so the form F is object 5. Its hex data read "/F Do 0 0 9 9
// re f", and both pages inherit their resources from object 2. The DecodeParms entry is there to
// be dropped.
const std::vector<std::string> kForms = {
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 99 99]/Resources<</XObject<</F 5 0 R"
    "/Unused 6 0 R>>/ExtGState<</G<</RI/Perceptual>>>>>>>>",
    "<</Type/Page/Parent 2 0 R/Contents 7 0 R>>",
    "<</Type/Page/Parent 2 0 R/Contents[7 0 R 8 0 R]>>",
    // Paints itself.
    MakeStreamObject(
        "/Type/XObject/Subtype/Form/BBox[0 0 99 99]/Filter/ASCIIHexDecode/DecodeParms 9"
        "/Resources<</XObject<</F 5 0 R>>>>",
        "2F4620446F203020302039203920726520660A>"),
    MakeStreamObject("/Type/XObject/Subtype/Form/BBox[0 0 9 9]", ""),
    MakeStreamObject("", "q  /F Do Q"),
    MakeStreamObject("", "/G gs /F Do"),
};

// The pages draw F three times and the form draws itself once more, yet it must be processed a
// single time, while page 0 has its turn.
TEST(PDFRewrittenContent, FormsOnceForAll) {
  CopyProcessor processor;
  PDFDoc doc;
  doc.Open(MakeInput(Process(processor, MakePDF(kForms))));
  EXPECT_EQ(processor.steps, "begin 0 form 1 end ");
  const BVArray<PDFObj> pages = GetPDFPages(&doc);
  EXPECT_EQ(ReadData(pages[0].DictGet("Contents"_pdf)), "q\n/F0 Do\nQ\n");
  // The two streams of the second page come out as one content, with the form under the same new
  // name in both parts.
  EXPECT_EQ(ReadData(pages[1].DictGet("Contents"_pdf)), "q\n/F0 Do\nQ\n/G gs\n/F0 Do\n");
  const PDFObj forms = GetPDFResourceCategory(pages[0], "XObject"_pdf, false);
  const PDFObj form = forms.DictGet(doc.InternName("F0"));
  // The form had hex data before; the new filter must go with the new data and without the old
  // parameters.
  EXPECT_TRUE(form.DictGet("Filter"_pdf).IsName("FlateDecode"_pdf));
  EXPECT_FALSE(form.DictHas("DecodeParms"_pdf));
  EXPECT_EQ(ReadData(form), "/F0 Do\n0 0 9 9 re\nf\n");

  // Without compression the rewritten form can be found in the bytes of the file as it stands.
  CopyProcessor plain;
  plain.GetOptions().SetString("PageCompressionMethod", "None");
  EXPECT_NE(Process(plain, MakePDF(kForms)).find("/F0 Do\n0 0 9 9 re\nf\n"), std::string::npos);
}

// A chain of 4995 forms, each drawing the next, must end in one damage report and neither exhaust
// the stack nor report each level.
TEST(PDFRewrittenContent, FormsInFormsHaveAnEnd) {
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                                      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject"
                                      "<</F 5 0 R>>>>>>",
                                      MakeStreamObject("", "/F Do")};
  // The first form added is object 5, which the page draws. The last one names object 5000, which
  // the file does not have.
  for (int i = 5; i < 5000; ++i) {
    const std::string next = std::to_string(i + 1);
    objects.push_back(
        MakeStreamObject("/Subtype/Form/Resources<</XObject<</F " + next + " 0 R>>>>", "/F Do"));
  }
  CopyProcessor processor;
  BVReport report;
  processor.SetReport(&report);
  Process(processor, MakePDF(objects));
  // Asserted, because the entry is read right after.
  ASSERT_EQ(report.GetListCount("Damage"), 1);
  EXPECT_GE(report.GetListValue("Damage", 0).Find("nested too deep"), 0);
}

// The judges are qpdf and poppler.
using PDFRewrittenFiles = PDFRenderings;

// Rewrites sample files and has outside programs judge them: qpdf checks the structure, and the
// pages rendered before and after must be equal. Without the folder of samples the test is
// skipped, also when the variable is not set.
TEST_F(PDFRewrittenFiles, LookTheSame) {
  const char* const data = std::getenv("TINTORA_DATA");
  const std::string source = std::string(data ? data : "") + "/pdf/";
  if (!std::filesystem::is_directory(source)) GTEST_SKIP() << "no " << source;
  for (const char* name : {"form-xobjects-out", "nested-form-xobjects", "annotations-rotated-180",
                           "inline-image-colorspace-lookup-out", "outlines-split-01-10"}) {
    const std::string before = source + name + ".pdf";
    CopyProcessor processor;
    BVFile input(BVFileSpec(before.c_str()), BVFile::kRead);
    BVBuffer output;
    processor.Process(&input, &output, nullptr);
    const std::string after = folder + "after.pdf";
    // The temporary file stream closes at the end of this statement, so the data are on disk
    // before qpdf opens them.
    std::ofstream(after, std::ios::binary)
        .write(reinterpret_cast<const char*>(output.GetData()),
               static_cast<std::streamsize>(output.GetSize()));
    // qpdf answers 0 only when it finds neither errors nor warnings.
    EXPECT_EQ(std::system(("qpdf --check " + after + " >/dev/null 2>&1").c_str()), 0) << name;
    EXPECT_TRUE(Render(before) == Render(after)) << name;
  }
}

}  // namespace
