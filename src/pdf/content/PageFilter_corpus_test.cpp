// Pages of other projects' files, interpreted and written again.
#include <cstdlib>
#include <filesystem>

#include "base/io/File.h"
#include "pdf/content/PageFilter_test.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"

namespace {

// Takes a new filter each time, so no state, elements or names of one pass can influence the next.
BVPtr<BVBuffer> Rewrite(const PDFObj& page, BVStream* content) {
  TestFilter filter(page, PDFGraphicState());
  const BVPtr<BVBuffer> output = BVNew<BVBuffer>();
  filter.Run(content, output.Get());
  // The result serves as input of the second pass, which must find it at its beginning.
  output->Seek(0, BVStream::kFromStart);
  return output;
}

TEST(PDFContentCorpus, PagesAreWrittenAsTheyWereRead) {
  const std::filesystem::path folder = std::filesystem::path(std::getenv("TINTORA_DATA")) / "pdf";
  if (!std::filesystem::is_directory(folder)) GTEST_SKIP() << "no " << folder;
  i32 pages = 0, broken = 0;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    if (file.path().extension() != ".pdf") continue;
    PDFDoc doc;
    try {
      doc.OpenAndRepair(BVNew<BVFile>(BVFileSpec(file.path().c_str()), BVFile::kRead),
                        PDFDoc::kByXrefOrScan);
      doc.CheckReadable();
      // Called inside the try block so that a file with an unreadable page tree is passed over and
      // not counted as broken.
      GetPDFPages(&doc);
    } catch (const BVError&) {
      continue;
    }
    for (const PDFObj& page : GetPDFPages(&doc)) {
      const PDFObj contents = page.DictGet("Contents"_pdf);
      if (contents.IsNull()) continue;
      ++pages;
      try {
        const BVPtr<BVBuffer> once = Rewrite(page, OpenPDFPageContents(contents).Get());
        const BVPtr<BVBuffer> twice = Rewrite(page, once.Get());
        // The original may be spaced differently, so the first output is compared with the second:
        // writing must change nothing more.
        EXPECT_TRUE(once->GetString() == twice->GetString()) << file.path();
      } catch (const BVError&) {
        // An error in either pass counts one page, and the other pages go on.
        ++broken;
      }
    }
  }
  // Without this the test would pass on a folder where hardly anything could be opened.
  EXPECT_GT(pages, 1000);
  EXPECT_LE(broken, 9);  // on purpose, most of them
}

}  // namespace
