// Content that Ghostscript made must look the same after it was interpreted and written again.
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <unistd.h>

#include "base/io/File.h"
#include "pdf/content/PageFilter_test.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"

namespace {

// The elements are complete when End is called and not yet handed to the End of the base class, so
// this is the place to optimize them. The whole list is taken with nothing after it.
class Optimizer : public TestFilter {
 public:
  using TestFilter::TestFilter;

 protected:
  void End() override {
    OptimizeElements(0, elements_.GetCount(), true);
    TestFilter::End();
  }
};

constexpr PDFAtom kContents = "Contents"_pdf;

template <class Filter>
void Rewrite(const std::string& source, const std::string& target) {
  PDFDoc doc;
  doc.Open(BVNew<BVFile>(BVFileSpec(source.c_str()), BVFile::kRead));
  for (const PDFObj& page : GetPDFPages(&doc)) {
    // Each page gets its own filter and a default state, so nothing carries over from one page to
    // the next.
    Filter filter(page, PDFGraphicState());
    const BVPtr<BVBuffer> content = BVNew<BVBuffer>();
    filter.Run(OpenPDFPageContents(page.DictGet(kContents)).Get(), content.Get());
    page.DictSet(kContents, doc.NewStream(true, PDFStreamData{content}));
  }
  BVFile file(BVFileSpec(target.c_str()), BVFile::kWrite);
  doc.Save(&file);
}

bool Execute(const std::string& command) {
  return std::system(command.c_str()) == 0;
}

std::string Render(const std::string& document) {
  // Without an output name pdftoppm writes the pictures of all pages to its standard output, so
  // one file holds them all.
  EXPECT_TRUE(Execute("pdftoppm -r 72 " + document + " >" + document + ".ppm"));
  std::ifstream picture(document + ".ppm", std::ios::binary);
  const std::string pixels(std::istreambuf_iterator<char>(picture), {});
  std::remove((document + ".ppm").c_str());
  return pixels;
}

TEST(PDFContentRender, WrittenPagesLookTheSame) {
  // The process number keeps test runs that go on at the same time from overwriting each other's
  // files.
  const std::string name = testing::TempDir() + "content" + std::to_string(getpid());
  const std::string original = name + "-original.pdf", written = name + "-written.pdf";
  ASSERT_TRUE(Execute("gs -q -dSAFER -sDEVICE=pdfwrite -o " + original +
                      " " TINTORA_SOURCE_DIR "/tests/data/content/drawing.ps"));
  const std::string expected = Render(original);
  // Two failed renderings would both be empty and thus equal; the size rules that out.
  EXPECT_GT(expected.size(), 1000000u);
  Rewrite<TestFilter>(original, written);
  // Compared inside EXPECT_TRUE, since EXPECT_EQ would print megabytes of pixels on a failure.
  EXPECT_TRUE(Render(written) == expected);
  Rewrite<Optimizer>(original, written);
  EXPECT_TRUE(Render(written) == expected);
  std::remove(original.c_str());
  std::remove(written.c_str());
}

}  // namespace
