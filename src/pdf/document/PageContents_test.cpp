// What pages draw, alone and as forms, with and without the others that share it.
#include "pdf/document/PageContents.h"

#include "base/core/Error_test.h"
#include "base/settings/Report.h"
#include "pdf/content/PageFilter.h"
#include "pdf/document/HiddenPages.h"
#include "pdf/document/PageForms.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/filter/FilterChain.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/Limits.h"

namespace {

// Page 3 has one stream, page 4 two, page 5 none; 6 to 8 are streams.
std::string MakePages(const std::string& page3 = "/Contents 6 0 R",
                      const std::string& page4 = "/Contents[7 0 R 8 0 R]",
                      const std::string& page5 = "") {
  // Tests name objects by their place in this list, so a new one may go to the end alone. Pages
  // inherit the box from 2 and the resources from 9, with the font 10. No page uses the array 11
  // unless a test asks for it. The hex digits of 7 read "two".
  return MakePDF(
      {"<</Type/Catalog/Pages 2 0 R>>",
       "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 100 200]/Resources 9 0 R>>",
       "<</Type/Page/Parent 2 0 R" + page3 + ">>", "<</Type/Page/Parent 2 0 R" + page4 + ">>",
       "<</Type/Page/Parent 2 0 R" + page5 + ">>", MakeStreamObject("", "one"),
       MakeStreamObject("/Filter/ASCIIHexDecode", "74776F>"), MakeStreamObject("", "three"),
       "<</Font<</F 10 0 R>>>>", "<</Type/Font>>", "[6 0 R 7 0 R]"});
}

// Opens without a handler, so damage makes the test fail. One read has to cross the parts, and
// drawings over 1000 bytes would be cut.
std::string GetDrawing(const PDFObj& page) {
  const BVPtr<BVStream> data = OpenPDFPageContents(page.DictGet("Contents"_pdf));
  std::string text(1000, 0);
  text.resize(data->Read(text.data(), text.size()));
  return text;
}

// With references as they stand.
std::string GetSyntax(PDFDoc& doc, const PDFObj& value) {
  // Shows the numbers of references instead of what they lead to, so a copy with equal data still
  // looks different from its original.
  BVBuffer text;
  doc.WriteObject(&text, value, true, 0, 0);
  return text.GetString().CStr();
}

TEST(PDFPageContents, AddsAndJoins) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePages("/Contents 11 0 R", "/Contents 11 0 R")));
  const BVArray<PDFObj> pages = GetPDFPages(&doc);
  AddPDFPageContent(&doc, pages[0], "a\n", true);
  AddPDFPageContent(&doc, pages[0], "b\n", true);
  AddPDFPageContent(&doc, pages[0], "c\n", false);
  // The added texts end in a line end and the join puts another behind each part, hence the empty
  // lines. The last part gets none.
  EXPECT_EQ(GetDrawing(pages[0]), "b\n\na\n\none\ntwo\nc\n");
  EXPECT_EQ(GetDrawing(pages[1]), "one\ntwo");  // which had the same array
  AddPDFPageContent(&doc, pages[2], "d", true);
  // A page without content gets an array of one stream, with no line end before or after it.
  EXPECT_EQ(GetDrawing(pages[2]), "d");
  EXPECT_EQ(GetPDFPageStreams(PDFObj(1)).GetCount(), 0);

  JoinPDFPageContents(&doc, pages[1]);
  const PDFObj joined = pages[1].DictGet("Contents"_pdf);
  // Read twice, since the joined data lie in a buffer in memory that has to start from its
  // beginning each time.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(ReadData(joined), "one\ntwo");
  JoinPDFPageContents(&doc, pages[1]);
  // The second call finds a stream instead of an array and leaves it, so the object number stays.
  EXPECT_EQ(pages[1].DictGet("Contents"_pdf).GetObjNum(), joined.GetObjNum());
}

// What follows begins in the state of a fresh page, whatever the page left open.
TEST(PDFPageContents, EnclosedWhateverIsLeftOpen) {
  // A balanced page gets just the enclosing pair. Two open "q" need three "Q" behind them. In the
  // last case the image has two bytes of data, "Q" and a blank, which don't count; of the other
  // three "Q" one has a partner, so three "q" go in front.
  const struct {
    const char *page, *enclosed;
  } kCases[] = {
      {"q Q", "q\n\nq Q\nQ\n"},
      {"2 w q q", "q\n\n2 w q q\nQ\nQ\nQ\n"},
      {"Q q BI/W 2/H 1/BPC 8/CS/G ID Q EI Q Q",
       "q\nq\nq\n\nQ q BI/W 2/H 1/BPC 8/CS/G ID Q EI Q Q\nQ\n"},
  };
  for (const auto& [text, enclosed] : kCases) {
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF({"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>", "<</Contents 4 0 R>>",
                                MakeStreamObject("", text)})));
    const PDFObj page = GetPDFPages(&doc)[0];
    EnclosePDFPageContents(&doc, page);
    EXPECT_EQ(GetDrawing(page), enclosed);
  }
}

TEST(PDFPageContents, SharedStreamsAreCopied) {
  // In the first case page 3 keeps the stream and the others get copies. In the second, two pages
  // share the array 11, and the later one gets its own. The third lists 6 twice on one page, which
  // is no sharing, but page 5 uses it too. The last has entries that hold no stream.
  const struct {
    const char* pages[3];
    bool isCopied[3];
    const char* text;
  } kCases[] = {
      {{"6 0 R", "6 0 R", "6 0 R"}, {false, true, true}, "Resolved duplicate page stream"},
      {{"11 0 R", "11 0 R", "8 0 R"},
       {false, true, false},
       "Resolved duplicate page stream (array)"},
      {{"[6 0 R 6 0 R]", "8 0 R", "[7 0 R 6 0 R]"},
       {false, false, true},
       "Resolved duplicate page stream (array)"},
      {{"[6 0 R 6 0 R]", "null", "5"}, {false, false, false}, ""},
  };
  for (const auto& [contents, isCopied, text] : kCases) {
    const auto entry = [](const char* value) { return std::string("/Contents ") + value; };
    PDFDoc doc;
    doc.Open(MakeInput(MakePages(entry(contents[0]), entry(contents[1]), entry(contents[2]))));
    const BVArray<PDFObj> pages = GetPDFPages(&doc);
    std::vector<std::string> before;
    for (const PDFObj& page : pages) before.push_back(GetSyntax(doc, page.DictGet("Contents"_pdf)));
    BVReport report;
    ResolveDuplicatePageStreams(&doc, pages, &report);
    // A second run must find nothing left to separate, and a null report must do.
    ResolveDuplicatePageStreams(&doc, pages, nullptr);
    for (i32 i = 0; i < 3; ++i) {
      const std::string after = GetSyntax(doc, pages[i].DictGet("Contents"_pdf));
      // Compares references, so a page that was to keep its streams fails here if its entry
      // changed at all.
      EXPECT_EQ(after != before[static_cast<size_t>(i)], isCopied[i]) << contents[0] << i << after;
    }
    // Two pages are copied in the first case, yet the report lists the text once.
    EXPECT_EQ(report.GetListCount("Convert"), *text ? 1 : 0);
    EXPECT_EQ(report.GetListValue("Convert", 0), text);
    // No change of one page reaches another.
    const PDFObj first = pages[0].DictGet("Contents"_pdf);
    (first.GetType() == PDFObj::kArray ? first.ArrayAt(0) : first)
        .SetStreamData(MakeInput("changed"), false);
    for (i32 i = 1; i < 3; ++i) {
      if (!pages[i].DictGet("Contents"_pdf).IsNull() && contents[i][0] != '5') {
        EXPECT_EQ(GetDrawing(pages[i]).find("changed"), std::string::npos);
      }
    }
  }
  PDFDoc doc;
  doc.Open(MakeInput(MakePages("/Contents[(no stream)null 99 0 R 6 0 R]")));
  ResolveDuplicatePageStreams(&doc, GetPDFPages(&doc), nullptr);
  // The text, the null and the reference to a missing object 99 are passed over; the one real
  // stream still draws.
  EXPECT_EQ(GetDrawing(GetPDFPages(&doc)[0]), "one");
}

// As viewers show it: as far as it goes, and then the next part.
TEST(PDFPageContents, DamagedDataEndOnlyTheirPart) {
  // Two blocks of plain bytes, and one of a kind that does not exist.
  const std::string text(30000, 'a'), block = std::string("\0\x30\x75\xCF\x8A", 5) + text;
  // The damage comes after 60000 good bytes. The read below asks for 99999 at once and fails as a
  // whole, so these bytes appear only if the portion is read again byte by byte.
  const std::string packed = "\x78\x01" + block + block + "\x07 damaged";
  PDFDoc doc;
  std::string file =
      MakePDF({"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>", "<</Contents[4 0 R 5 0 R]>>",
               MakeStreamObject("/Filter/FlateDecode", packed), MakeStreamObject("", "next")});
  doc.Open(MakeInput(file));
  const PDFObj contents = GetPDFPages(&doc)[0].DictGet("Contents"_pdf);
  u32 damaged = 0;
  const BVPtr<BVStream> data = OpenPDFPageContents(
      contents, [&](const BVString&, const PDFObj& object) { damaged = object.GetObjNum(); });
  std::string found(99999, 0);
  found.resize(data->Read(found.data(), found.size()));
  // The handler is given the part that is damaged, not the array that holds it.
  EXPECT_EQ(damaged, 4u);
  EXPECT_EQ(found, text + text + "\nnext");
  // The same content without a handler: now the read raises the error.
  EXPECT_ERROR(BVError::GeneralErr, OpenPDFPageContents(contents)->Read(found.data(), 99999));
}

TEST(PDFPageForms, PageOfAnotherDocument) {
  const BVPtr<PDFNameContext> names = BVNew<PDFNameContext>();
  PDFDoc source, target;
  for (PDFDoc* doc : {&source, &target}) {
    // Both documents need the same name context for a page to go from one to the other. The
    // stranger at the end of the test has another one and is refused.
    doc->SetNameContext(names);
    doc->Open(MakeInput(MakePages()));
  }
  const PDFObj page = GetPDFPages(&source)[1], onto = GetPDFPages(&target)[0];
  MergePDFPageAsForm(&source, page, &target, onto);
  // With a matrix, the call is enclosed in "q" and "Q", so that the shift doesn't hold for what is
  // added later. The same page merged twice makes two forms.
  MergePDFPageAsForm(&source, page, &target, onto, "1 0 0 1 5 5 cm");

  const PDFObj forms = GetPDFResourceCategory(onto, "XObject"_pdf, false);
  ASSERT_EQ(forms.DictSize(), 2);
  const std::string first = forms.DictKeyAt(0).CStr(), second = forms.DictKeyAt(1).CStr();
  EXPECT_EQ(GetDrawing(onto),
            "one\n/" + first + " Do\n\nq\n1 0 0 1 5 5 cm\n/" + second + " Do\nQ\n");
  const PDFObj form = forms.DictValueAt(0);
  // The name contains the number of the form in the target, which keeps the two names apart.
  EXPECT_EQ("mergedFM" + std::to_string(form.GetObjNum()), first);
  EXPECT_EQ(ReadData(form), "two\nthree");
  EXPECT_EQ(PDFRect(form.DictGet("BBox"_pdf)), PDFRect(0, 0, 100, 200));
  EXPECT_TRUE(form.DictGet("Subtype"_pdf).IsName("Form"_pdf));
  // The font comes from resources that the page inherits, so they have to be looked up and taken
  // along with the form.
  EXPECT_EQ(GetPDFResourceCategory(form, "Font"_pdf, false).DictSize(), 1);

  // Page 5 has no content to make a form of.
  EXPECT_ERROR(BVError::PDFError, MakePDFPageForm(&source, GetPDFPages(&source)[2], &target));
  PDFDoc stranger;
  EXPECT_ERROR(BVError::UnexpectedErr, MergePDFPageAsForm(&stranger, page, &target, onto));
}

TEST(PDFPageForms, PageInItself) {
  for (const bool hasOwn : {false, true}) {
    PDFDoc doc;
    doc.Open(MakeInput(MakePages(
        "", std::string("/Contents[7 0 R 8 0 R]") + (hasOwn ? "/Resources<</Own 1>>" : ""))));
    const PDFObj page = GetPDFPages(&doc)[1];
    const PDFObj form = WrapPDFPageInForm(&doc, page);
    // A rectangle without any ink covers the page box before the form is drawn.
    EXPECT_EQ(GetDrawing(page), "q 0 0 0 0 k  0 0 100 200 re f Q /Fm0 Do\n");
    // The page keeps nothing but the new form in its resources; what the content needs went into
    // the form.
    EXPECT_EQ(GetSyntax(doc, page.DictGet("Resources"_pdf)),
              "<</XObject<</Fm0 " + std::to_string(form.GetObjNum()) + " 0 R>>>>");
    EXPECT_EQ(ReadData(form), "two\nthree");
    // Resources of its own replace the inherited ones, they aren't mixed: with /Own the form has
    // no font.
    EXPECT_EQ(form.DictGet("Resources"_pdf).DictHas("Font"_pdf), !hasOwn);
    EXPECT_TRUE(WrapPDFPageInForm(&doc, GetPDFPages(&doc)[0]).IsNull());  // blank
    // The corners are given in the wrong order, and the height has four decimals. The rectangle
    // starts at 0 all the same, and 841.8901 is written as 841.89.
    page.DictSet("MediaBox"_pdf, doc.ParseString("[595.276 0 0 841.8901]"));
    WrapPDFPageInForm(&doc, page);
    EXPECT_EQ(GetDrawing(page), "q 0 0 0 0 k  0 0 595.276 841.89 re f Q /Fm0 Do\n");
    page.DictSet("MediaBox"_pdf, doc.ParseString("[0 0 100000000000000000000 9]"));
    WrapPDFPageInForm(&doc, page);
    EXPECT_EQ(GetDrawing(page).find('-'), std::string::npos);  // wider than any number of 64 bits
  }
}

TEST(PDFHiddenPages, HideAndShow) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePages("/Contents 6 0 R/Resources<</Own 1>>/PieceInfo<</Other 1>>")));
  for (const PDFObj& page : GetPDFPages(&doc)) {
    const PDFObj before = page.Resolve().Clone();
    // Showing a page that was never hidden must change nothing.
    UnhidePDFPage(&doc, page);
    EXPECT_TRUE(PDFObj::Compare(page, before, 5));
    // Hiding twice must not replace the stored content with the emptiness that the first time left
    // behind.
    for (int i = 0; i < 2; ++i) {
      HidePDFPage(&doc, page);
      EXPECT_FALSE(page.DictHas("Contents"_pdf) || page.DictHas("Resources"_pdf));
    }
    UnhidePDFPage(&doc, page);
    // The page has resources of its own now.
    if (!before.DictHas("Resources"_pdf)) {
      // Inherited resources come back as an entry of the page itself, with the one category
      // "Font". It is taken out again so that the page compares equal to what it was before.
      EXPECT_EQ(page.DictGet("Resources"_pdf).DictSize(), 1);
      page.DictRemove("Resources"_pdf);
    }
    BVString message;
    EXPECT_TRUE(PDFObj::Compare(page, before, 5, 0, &message)) << message.CStr();
  }
}

TEST(PDFPrivateValues, OnlyWhereThereIsRoom) {
  PDFDoc doc;
  // Page 3 has a number where the private values belong. Reading must take it for no values, and
  // writing must put a dictionary in its place. Object 6 is a stream without such an entry.
  doc.Open(MakeInput(MakePages("/_BV_VALUES 5")));
  const PDFAtom key = doc.InternName("Note");
  for (const u32 number : {3u, 6u}) {
    const PDFObj object = doc.MakeRef(number);
    EXPECT_TRUE(GetPrivateValues(object, key).IsNull());
    SetPrivateValue(object, key, 7);
    EXPECT_TRUE(GetPrivateValues(object, key).IsIntValue(7));
    SetPrivateValue(object, key, PDFObj());
    EXPECT_EQ(object.DictGet("_BV_VALUES"_pdf).DictSize(), 0);
    // Set once more, so that there is something for Save to leave out.
    SetPrivateValue(object, key, 7);
  }
  // A number has no room for values: setting one does nothing, and reading answers null.
  SetPrivateValue(PDFObj(5), key, 7);
  EXPECT_TRUE(GetPrivateValues(PDFObj(5), key).IsNull());
  BVBuffer file;
  doc.Save(&file);
  EXPECT_EQ(file.GetString().Find("_BV_"), -1);
}

std::string MakePackedStream(const std::string& plain) {
  const BVPtr<BVBuffer> packed = BVNew<BVBuffer>();
  const BVPtr<BVFilter> encoder = NewPDFEncodeFilter("FlateDecode", true);
  encoder->SetStream(packed.Get());
  BVStream::WriteBytes(encoder.Get(), plain.data(), plain.size());
  // The encoder may hold back its last bytes until here, so the buffer is complete only
  // afterwards.
  encoder->Finish();
  return MakeStreamObject(
      "/Filter/FlateDecode",
      std::string(reinterpret_cast<const char*>(packed->GetData()), packed->GetSize()));
}

TEST(PDFPageContents, EndWhereAFewBytesUnpackToFarTooMany) {
  // Both cases have 50 MiB of plain line feeds in a stream that packs to a small part of that. The
  // second reaches the sum by listing 10 MiB five times, which must not earn five times the
  // allowance.
  const struct {
    u64 size;
    const char* contents;
  } kCases[] = {
      {u64{50} << 20, "[2 0 R]"},
      {u64{10} << 20, "[2 0 R 2 0 R 2 0 R 2 0 R 2 0 R]"},
  };
  for (const auto& [plainSize, contents] : kCases) {
    PDFDoc doc;
    doc.Open(MakeInput(
        MakePDF({"<</Type/Catalog>>", MakePackedStream(std::string(plainSize, '\n')), contents})));
    BVString damage;
    const BVPtr<BVStream> content = OpenPDFPageContents(
        doc.MakeRef(3), [&damage](const BVString& what, const PDFObj&) { damage = what; });
    std::string part(1 << 20, 0);
    u64 size = 0;
    while (const u64 done = content->Read(part.data(), part.size())) size += done;
    // The content has to end early and name its reason, instead of raising an error or giving all
    // 50 MiB.
    EXPECT_LT(size, u64{45} << 20) << contents;
    EXPECT_GT(damage.Find("far too many"), 0) << contents;
  }
}

// Goes through a content, and holds nothing of it.
class OperatorCounter : public PDFPageFilter {
 public:
  explicit OperatorCounter(const PDFObj& page) : PDFPageFilter(page, PDFGraphicState()) {}

  i32 count = 0;
  BVString damage;

 protected:
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    ++count;
    HandleOperator(op, operands, true);
    // Dropped after each operator, so 200000 of them don't pile up in memory.
    elements_.Clear();
  }
  void OnDamage(const BVString& what) override { damage = what; }
};

// Operators that take long count as many.
TEST(PDFPageContents, EndWhereAFewBytesDrawFarTooMuch) {
  // A graphics state with a dash pattern of 10000 numbers, so that a short "/G gs" makes for much
  // work each time.
  std::string largeState = "<</D[[";
  for (i32 i = 0; i < 10000; ++i) largeState += "1 ";
  largeState += "]0]>>";
  const struct {
    const char* content;
    i32 most;
  } kCases[] = {{"n\n", 120000}, {"f\n", 60000}, {"/G gs\n", 1000}};
  for (const auto& [content, most] : kCases) {
    std::string plain;
    for (i32 i = 0; i < 200000; ++i) plain += content;
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Count 1>>",
                                "<</Type/Page/Contents 4 0 R/Resources<</ExtGState<</G 5 0 R>>>>>>",
                                MakePackedStream(plain), largeState})));
    // Uses up the allowance of the document except for 100000 operators, so the limit is met by
    // what pages take together.
    EXPECT_TRUE(doc.TakeFreeOperators(kPDFFreeOperators - 100000));  // as other pages do
    const PDFObj page = GetPDFPages(&doc)[0];
    OperatorCounter counter(page);
    counter.Run(OpenPDFPageContents(page.DictGet("Contents"_pdf)).Get(), nullptr);
    // Of 200000 operators, fewer are let through the more work each one makes: the bounds fall
    // from 120000 over 60000 to 1000.
    EXPECT_LT(counter.count, most) << content;
    EXPECT_GT(counter.damage.Find("far too much"), 0) << content;
  }
}

TEST(PDFResources, CategoriesAreMadeWhereTheResourcesAre) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePages("/Resources 5", "/Resources<<>>")));
  EXPECT_TRUE(GetPDFResourceCategory(doc.MakeRef(3), "XObject"_pdf, false).IsNull());
  // Page 3 has a number for its resources, so the new category goes into those it inherits. Page 5
  // inherits the same ones and sees it.
  GetPDFResourceCategory(doc.MakeRef(3), "XObject"_pdf, true).DictSet("Image"_pdf, 1);
  EXPECT_EQ(GetPDFResourceCategory(doc.MakeRef(5), "XObject"_pdf, false).DictSize(), 1);
  // Page 4 has resources of its own, though empty, and these hide the inherited ones.
  EXPECT_TRUE(GetPDFResourceCategory(doc.MakeRef(4), "XObject"_pdf, false).IsNull());
  const PDFObj form = doc.MakeRef(6);
  // A form inherits from no page tree, so its missing resources are made in the form itself.
  EXPECT_EQ(GetPDFResourceCategory(form, "XObject"_pdf, true).DictSize(), 0);
  EXPECT_TRUE(form.DictHas("Resources"_pdf));
  doc.MakeRef(2).DictSet("Resources"_pdf, 5);
  // With a number in place of the inherited resources, nothing usable is left for page 5.
  EXPECT_TRUE(GetPDFResourceCategory(doc.MakeRef(5), "XObject"_pdf, false).IsNull());
}

}  // namespace
