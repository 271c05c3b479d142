/*
 * Writes the same sixty contents with one worker and with five, and compares the saved files byte
 * by byte. On the way it reads contents back while others are still waiting or being packed, and
 * after Run it checks the data and filter of each stream.
 */
#include "pdf/document/ContentPacker.h"

#include <gtest/gtest.h>

#include "base/platform/Parallel.h"
#include "pdf/object/Doc_test.h"

namespace {

std::string Save(PDFDoc& doc) {
  BVBuffer file;
  // The two files can be equal only if saving does not give each a new ID.
  doc.Save(&file, PDFDoc::kKeepID);
  return {reinterpret_cast<const char*>(file.GetData()), file.GetSize()};
}

// Short contents wait, one is long, and all together are more than are packed in one go.
TEST(PDFContentPackerThread, SameBytesOnAnyNumberOfCores) {
  // Text grows by whole lines, so 250000 ends slightly above that but still below the 262144 at
  // which a content counts as long; 700000 goes beyond it.
  constexpr size_t kSizes[] = {0, 9, 4000, 250000, 700000, 60000};
  std::string packed[2];
  for (const i32 cores : {1, 5}) {
    SetWorkerLimit(cores);
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF({"<</Type/Catalog>>"})));
    PDFContentPacker packer(20000);  // the others wait in a file
    std::vector<std::string> texts;
    BVArray<PDFObj> streams;
    for (i32 i = 0; i < 60; ++i) {
      const std::string line = std::to_string(i) + " 0 0 rg 1 2 3 4 re f\n";
      std::string text;
      while (text.size() < kSizes[i % 6]) text += line;
      // One in seven stays unpacked. As 7 and 6 share no factor, sixty rounds bring each size in
      // both forms.
      const BVPtr<PDFContentPacker::Content> content = BVNew<PDFContentPacker::Content>(i % 7 != 3);
      for (size_t at = 0; at < text.size(); at += line.size()) {
        content->Write(text.data() + at, line.size());
      }
      const PDFObj stream = doc.NewStream(true, {BVNew<BVBuffer>()});
      packer.Add(stream, *content);
      streams.Add(stream);
      texts.push_back(text.substr(0, 1 << 16));  // what is read at once
      // Whoever looks meanwhile finds the content, packed or not.
      EXPECT_EQ(ReadData(streams.GetAt(i / 2)).substr(0, 3),
                kSizes[i / 2 % 6] ? (std::to_string(i / 2) + " 0 0").substr(0, 3) : "");
    }
    packer.Run();
    for (i32 i = 0; i < streams.GetCount(); ++i) {
      const PDFObj& stream = streams.GetAt(i);
      EXPECT_TRUE(stream.AsStream()->GetData().encoded);
      EXPECT_TRUE(ReadData(stream) == texts[static_cast<size_t>(i)]);
      EXPECT_EQ(stream.DictGet("Filter"_pdf).IsName("FlateDecode"_pdf), i % 7 != 3);
    }
    // Index 0 holds the file from one core, index 1 the one from five.
    packed[cores > 1] = Save(doc);
  }
  SetWorkerLimit(0);
  EXPECT_EQ(packed[0].size(), packed[1].size());
  EXPECT_TRUE(packed[0] == packed[1]);
}

}  // namespace
