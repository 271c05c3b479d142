/*
 * Asks for the contents of 320 pages in turn and compares what was read ahead with what opening
 * them directly gives. The pages cycle through nine kinds of content, some sound, some odd and
 * some that must be left to their own turn. Each is run through a filter, so that both output and
 * reported damage have to agree.
 */
#include "pdf/document/ContentsAhead.h"

#include "base/platform/Parallel.h"
#include "pdf/content/PageFilter_test.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/filter/Filter_test.h"
#include "pdf/object/Doc_test.h"

namespace {

std::string Repeat(const std::string& text, int count) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

// What a filter writes and tells of a content.
std::string Rewrite(const PDFObj& page, const BVPtr<BVStream>& content) {
  // Some injected text is put in front of the run and rewound to its start. Output and damage come
  // back as one string, so that a single comparison covers both.
  TestFilter filter(page, PDFGraphicState());
  BVBuffer output;
  filter.GetInjected().PutText("7 w\n");
  filter.GetInjected().Seek(0, BVStream::kFromStart);
  filter.Run(content.Get(), &output);
  return output.GetString().CStr() + filter.GetDamage();
}

TEST(PDFContentsAheadThread, PagesHoldAndTellTheSame) {
  // The odd number --4 and the exponent are there because parsing ahead must treat them as the
  // direct way does.
  const std::string plain = "q 0 0 1 rg 1e-5 2 3 --4 re f Q BT[(a)-1(b)]TJ ET\n";
  const struct {
    std::string stream;
    bool isAhead;
  } kContents[] = {
      {MakeStreamObject("", plain), true},
      {MakeStreamObject("", ""), true},
      {MakeStreamObject("", "0 g BX 1 EX w BI/W 2/H 1/BPC 8/CS/G ID ab EI 2 w " + plain), true},
      {MakeStreamObject("", "Q (a) w 1 2 ] 3 0 0 1 1 re f [1 [2 << 3 4"), true},
      {MakeStreamObject("", plain + Repeat("7 ", 99) + "w " + plain), true},
      {MakeStreamObject("/Filter/ASCIIHexDecode", "30206720 3120 77>"), true},
      {MakeStreamObject("/Filter/FlateDecode", "no Flate data"), false},
      {MakeStreamObject("/Filter/Unknown", plain), false},
      {MakeStreamObject("", "1 2 m " + Repeat("3 4 l ", 400000)), false},
  };
  // The last kind holds about 2.4 million bytes, beyond the 1 << 20 plain bytes that a group may
  // read, so it is not ahead.
  constexpr i32 kKinds = static_cast<i32>(std::size(kContents)), kPages = 320;
  std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", ""};
  for (const auto& content : kContents) objects.push_back(content.stream);
  std::string kids;
  for (i32 i = 0; i < kPages; ++i) {
    // The page is the next object to be added, and objects are numbered from 1.
    kids += std::to_string(objects.size() + 1) + " 0 R ";
    const std::string stream = std::to_string(3 + i % kKinds) + " 0 R";
    // A value may begin in one part and end in the next one.
    objects.push_back("<</Type/Page/Parent 2 0 R/Contents[" + stream +
                      (i % 3 ? "" : " 3 0 R 4 0 R") + "]>>");
  }
  // The kids are known only now, so the place kept for object 2 is filled last.
  objects[1] = "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(kPages) + ">>";

  // With one worker PDFContentsAhead keeps no pages and would answer null throughout.
  SetWorkerLimit(4);
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(objects)));
  const BVArray<PDFObj> pages = GetPDFPages(&doc);
  PDFContentsAhead ahead(pages);
  // From page 100 it goes on at 290, further than what was read ahead reaches.
  for (i32 i = 0; i < kPages; i += i == 100 ? 190 : 1) {  // some are left out
    const PDFObj contents = pages[i].DictGet("Contents"_pdf);
    const BVPtr<BVStream> content = ahead.Take(i, GetPDFPageStreams(contents));
    // Pages 0 and 290 find nothing, since reading ahead starts only behind the page that asks.
    // From 1 and 291 on, the kind decides.
    EXPECT_EQ(static_cast<bool>(content), kContents[i % kKinds].isAhead && i > 0 && i != 290) << i;
    if (!content) continue;
    EXPECT_EQ(Rewrite(pages[i], content), Rewrite(pages[i], OpenPDFPageContents(contents))) << i;
  }
  // A page that draws something else by now.
  const i32 plainPage = kPages - kKinds;
  const auto getStreams = [&](i32 page) {
    return GetPDFPageStreams(pages[page].DictGet("Contents"_pdf));
  };
  // Page 311 is still in the group that served the last pages, so going back to it works.
  EXPECT_TRUE(ahead.Take(plainPage, getStreams(plainPage)));
  // The streams of page 312 are not those that were read for 311, and Take compares them before it
  // answers.
  EXPECT_FALSE(ahead.Take(plainPage, getStreams(plainPage + 1)));
  SetWorkerLimit(0);
}

}  // namespace
