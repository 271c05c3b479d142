// The frame of processors, the walk over the pages, and the finishing pass.
#include "pdf/document/BasicProcessor.h"

#include <set>

#include "base/core/Encryption.h"
#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "pdf/document/CopyProcessor_test.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Resources.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/XMPPacket.h"

namespace {

// Walks, and writes down what it is asked for.
class Walker : public PDFBasicProcessor {
 public:
  std::string steps;
  bool fails = false, finishes = false;
  BVPtr<PDFDoc> result;

 protected:
  void BeginDocument() override {
    PDFBasicProcessor::BeginDocument();
    steps += "begin ";
    if (fails) BVRaise(BVError::MathErr, "Walker", __LINE__);
  }
  void ProcessContent() override {
    SelectPages();
    ProcessPages();
    if (finishes) FinishDocument();
    result = doc_;
  }
  void EndDocument() override {
    PDFBasicProcessor::EndDocument();
    steps += "end";
    if (fails) BVRaise(BVError::EOFReached, "Walker", __LINE__);
  }
  void HandlePageGroup(const PDFObj&) override { steps += std::to_string(currentPage_ + 1); }
  void ProcessPageContent(const PDFObj& page, const PDFObj& contents, BVStream* input) override {
    std::string text(1000, 0);
    text.resize(input->Read(text.data(), text.size()));
    steps += ":" + std::to_string(contents.GetObjNum()) + "(" + text + ")";
  }
  void ProcessPatterns(const PDFObj&, PDFAtom intent, PDFAtom) override {
    steps += intent == "RelativeColorimetric"_pdf ? "P" : "?";
  }
  void ProcessSoftMasks(const PDFObj&) override { steps += "S "; }
};

const std::vector<std::string> kThreePages = {
    "<</Type/Catalog/Pages 2 0 R/PieceInfo<</Maker<<>>>>/Metadata 11 0 R/Perms<</DocMDP 9 0 R>>"
    "/AcroForm<</SigFlags 3"
    "/Fields[9 0 R<</FT/Tx/T(a)>><</Kids[9 0 R 10 0 R]/FT/Sig>><</Kids[10 0 R]>>]>>>>",
    "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]/Resources 8 0 R>>",
    "<</Type/Page/Parent 2 0 R/Contents[6 0 R 7 0 R]/Annots[9 0 R]/PieceInfo<</Maker 1>>"
    "/LastModified(D:2001)>>",
    "<</Type/Page/Parent 2 0 R/Contents 7 0 R/Annots[9 0 R<</Subtype/Link/Dest[5 0 R]>>]>>",
    "<</Type/Page/Parent 2 0 R/ID(a page that goes)>>",
    MakeStreamObject("", "one"),
    MakeStreamObject("", "two"),
    "<</XObject<</A 6 0 R/B 7 0 R>>>>",
    "<</Subtype/Widget/FT/Sig/V<</Name(Jane)>>>>",
    "<</Subtype/Widget/FT/Sig/V<<>>>>",
    MakeStreamObject("/Type/Metadata/Subtype/XML",
                     "<x:xmpmeta xmlns:x='adobe:ns:meta/'><xmp:ModifyDate>2001</xmp:ModifyDate>"
                     "</x:xmpmeta>"),
};

std::string Process(Walker& walker, const std::string& file, BVProgress* progress = nullptr) {
  BVBuffer output;
  walker.Process(MakeInput(file).Get(), &output, progress);
  return {reinterpret_cast<const char*>(output.GetData()), output.GetSize()};
}

TEST(PDFBasicProcessor, PagesInTheirOrder) {
  const struct {
    const char* range;
    const char* option;
    bool hide;
    const char* steps;
  } kCases[] = {
      {"", "", false, "begin 1:6(one\ntwo)PS 2:7(two)PS 3end"},
      {"2", "1", false, "begin 2:7(two)PS end"},
      {"2", "2", true, "begin 1:6(one\ntwo)PS 3end"},
  };
  for (const auto& [range, option, hide, steps] : kCases) {
    Walker walker;
    BVDataBase options;
    options.SetString("PageRange", range);
    options.SetString("PageRangeOption", option);
    options.SetBool("HidePages", hide);
    walker.SetOptions(options);
    const std::string file = Process(walker, MakePDF(kThreePages));
    EXPECT_EQ(walker.steps, steps);
    // What was hidden comes back.
    Walker second;
    Process(second, file);
    EXPECT_EQ(second.steps, kCases[0].steps);
    EXPECT_EQ(file.find("DADIZOrodi") != std::string::npos, hide);
  }
  Walker walker;
  EXPECT_ERROR(BVError::ArgErr, walker.Process(nullptr, nullptr, nullptr));
  EXPECT_ERROR(BVError::ArgErr, walker.ProcessDocument(nullptr));
  std::vector<std::string> objects = kThreePages;
  // What is damaged is passed over, and told with its place.
  objects[3] = "<</Type/Page/Contents[7 0 R 99 0 R]>>";
  objects[4] = "<</Type/Page/Contents 6 0 R>>";
  objects[5] = MakeStreamObject("/Filter/FlateDecode", "no Flate data");
  Walker second;
  BVReport report;
  second.SetReport(&report);
  std::string file = MakePDF(objects);
  file.replace(file.rfind("xref\n0"), 4, "xxxx");
  Process(second, file);
  EXPECT_EQ(second.steps, "begin 1:6(\ntwo)PS 2:7(two)PS 3:6()PS end");
  EXPECT_EQ(report.GetListValue("Warning", 0), "DocumentRepaired");
  EXPECT_EQ(report.GetListValue("Warning", 1), "DamageSkipped");
  EXPECT_EQ(report.GetListCount("Damage"), 3);
  EXPECT_EQ(report.GetListValue("Damage", 1), "page 2, object 4: content is missing");
}

// The end of a document that was cut off.
TEST(PDFBasicProcessor, LostContentsAreDamageOfRepairedDocumentsAlone) {
  std::string file =
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
               "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>"});
  for (const bool isRepaired : {false, true}) {
    if (isRepaired) file.replace(file.rfind("xref\n0"), 4, "xxxx");
    Walker walker;
    BVReport report;
    walker.SetReport(&report);
    Process(walker, file);
    EXPECT_EQ(walker.steps, "begin 1end");
    EXPECT_EQ(report.GetListValue("Damage", 0),
              isRepaired ? "page 1, object 3: content is missing" : "");
  }
}

TEST(PDFBasicProcessor, PagesThatAreLostAreCounted) {
  std::string file =
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 6>>",
               "<</Type/Page/Parent 2 0 R>>"});
  file.replace(file.rfind("xref\n0"), 4, "xxxx");
  Walker walker;
  BVReport report;
  walker.SetReport(&report);
  Process(walker, file);
  EXPECT_EQ(report.GetListValue("Damage", 0), "5 more pages are missing");
}

// No viewer opens a document without pages.
TEST(PDFBasicProcessor, AtLeastOnePageStays) {
  const struct {
    const char* range;
    const char* option;
    i32 error;
  } kCases[] = {{"99", "3", BVError::SyntaxError},
                {"1-3", "4", BVError::SyntaxError},
                {"1-2", "4", 0},
                {"99", "1", 0}};
  for (const auto& [range, option, error] : kCases) {
    Walker walker;
    walker.finishes = true;
    walker.GetOptions().SetString("PageRange", range);
    walker.GetOptions().SetString("PageRangeOption", option);
    EXPECT_ERROR(error, Process(walker, MakePDF(kThreePages))) << range << option;
  }
  std::vector<std::string> objects = kThreePages;
  objects[1] = "<</Type/Pages/Kids[99 0 R]/Count 1>>";
  Walker walker;
  EXPECT_ERROR(BVError::PDFError, Process(walker, MakePDF(objects)));
}

TEST(PDFBasicProcessor, FormsOnceOrOnceForEachIntent) {
  struct Painter : Walker {
    void ProcessPageContent(const PDFObj&, const PDFObj&, BVStream*) override {
      PDFGraphicState photo;
      photo.SetRenderingIntent("Perceptual"_pdf);
      for (const PDFGraphicState& state : {PDFGraphicState(), photo, photo}) {
        forms.insert(ProcessForm(doc_->MakeRef(6), state, nullptr).GetObjNum());
      }
    }
    PDFObj ConvertForm(const PDFObj& form, const PDFGraphicState&, PDFPageFilter*) override {
      ++tries;
      if (isDamaged) BVRaise(BVError::PDFError, "Painter", __LINE__);
      return doc_->CopyObject(form, true);
    }
    std::set<u32> forms;
    bool isDamaged = false;
    int tries = 0;
  };
  for (const bool duplicate : {false, true}) {
    Painter painter;
    painter.GetOptions().SetBool("DuplicateForms", duplicate);
    Process(painter, MakePDF(kThreePages));
    EXPECT_EQ(painter.forms.size(), duplicate ? 2u : 1u);
  }
  Painter painter;
  painter.isDamaged = true;
  Process(painter, MakePDF(kThreePages));
  EXPECT_EQ(painter.forms, std::set<u32>{6});
  EXPECT_EQ(painter.tries, 1);
}

TEST(PDFBasicProcessor, EndsAfterAnErrorToo) {
  Walker walker;
  walker.fails = true;
  EXPECT_ERROR(BVError::MathErr, Process(walker, MakePDF(kThreePages)));
  EXPECT_EQ(walker.steps, "begin end");
}

TEST(PDFBasicProcessor, ReadingIsProgress) {
  struct Counter : BVProgress {
    void SetProgress(double) override { ++count; }
    i32 count = 0;
  };
  for (const char* mode : {"0", "1"}) {
    Walker walker;
    walker.GetOptions().SetString("ProcessingMode", mode);
    Counter counter;
    Process(walker, MakePDF(kThreePages), &counter);
    EXPECT_EQ(counter.count > 0, *mode == '0');
  }
}

// The backs of a thousand letters, or a small file that names one long content again and again.
TEST(PDFBasicProcessor, EqualPagesAreProcessedTwiceAtMost) {
  const std::string plain = "/Contents 8 0 R", other = "/Contents 8 0 R/Rotate 90";
  const struct {
    std::vector<std::string> pages;
    bool repeats;
    const char* steps;
  } kCases[] = {
      {{plain, plain, plain, plain, plain}, true, "begin 0 1 end "},
      {{plain, plain, plain, plain, plain}, false, "begin 0 1 2 3 4 end "},
      {{plain, other, plain, other, other}, true, "begin 0 1 2 3 end "},
      {{plain, plain + "/StructParents 1", plain + "/StructParents 2", other, plain},
       true,
       "begin 0 1 3 end "},
      // With links of their own, and with a note that borrows resources.
      {{plain, plain + "/Annots[<<>>]", plain + "/Annots[<</Rect[0 0 1 1]>>]",
        plain + "/Annots[<</AP<</N 9 0 R>>>>]", plain},
       true,
       "begin 0 1 3 end "},
      {{plain, "/Contents[8 0 R]", "/Contents[8 0 R 9 0 R]", plain + "/Resources<<>>", plain},
       true,
       "begin 0 1 2 3 4 end "},
      // Each has a stream of its own.
      {{"/Contents 9 0 R", "/Contents 10 0 R", "/Contents 11 0 R", plain, plain},
       true,
       "begin 0 1 2 3 4 end "},
  };
  for (const auto& [pages, repeats, steps] : kCases) {
    std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R 6 0 R 7 0 R]/Count 5/MediaBox[0 0 9 9]>>"};
    for (const std::string& entries : pages) {
      objects.push_back("<</Type/Page/Parent 2 0 R" + entries + ">>");
    }
    objects.push_back(MakeStreamObject("", "1 1 2 2 re f Q"));
    for (i32 i = 0; i < 3; ++i) objects.push_back(MakeStreamObject("", "1 1 3 3 re f"));
    CopyProcessor processor;
    processor.repeats = repeats;
    BVBuffer output;
    processor.Process(MakeInput(MakePDF(objects)).Get(), &output, nullptr);
    EXPECT_EQ(processor.steps, steps);
    output.Seek(0, BVStream::kFromStart);
    PDFDoc doc;
    doc.Open(BVPtr<BVStream>(&output, false));
    const BVArray<PDFObj> results = GetPDFPages(&doc);
    for (i32 i = 0; i < results.GetCount(); ++i) {
      const std::string& entries = pages[static_cast<size_t>(i)];
      for (const char* key : {"Rotate", "StructParents"}) {
        EXPECT_EQ(results[i].DictHas(doc.InternName(key)), entries.find(key) != std::string::npos);
      }
    }
  }
}

// Each page gets a copy of a content that it shares, whose number nobody knows.
TEST(PDFBasicProcessor, DamageIsToldOfTheObjectsThatTheDocumentHas) {
  const std::string page = "<</Type/Page/Parent 2 0 R/Contents 6 0 R>>";
  for (const bool repeats : {false, true}) {
    CopyProcessor processor;
    processor.repeats = repeats;
    BVReport report;
    processor.SetReport(&report);
    processor.Process(MakeInput(MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
                                         "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3>>", page,
                                         page, page, MakeStreamObject("/Filter/AHx", "4G>")}))
                          .Get(),
                      nullptr, nullptr);
    ASSERT_EQ(report.GetListCount("Damage"), 3);
    for (i32 i = 0; i < 3; ++i) {
      EXPECT_EQ(report.GetListValue("Damage", i)
                    .Find(BVString::Format("page %d, object 6: the content ends", i + 1)),
                0)
          << report.GetListValue("Damage", i).CStr();
    }
  }
}

TEST(PDFBasicProcessor, FinishedDocument) {
  Walker walker;
  walker.finishes = true;
  BVReport report;
  walker.SetReport(&report);
  BVDataBase options;
  options.Parse(
      "RemovePieceInfo = true\nAnnotation = Note\nPageRange = 1-2\nPageRangeOption = 3\n"
      ".Internal = x\nPDFPasswords = secret\nRemoveFreeEntries = 1\n"
      "ReportWarning_PageRemovalNotComplete = 1\nDescription = Pays late\n"
      "TR_PreprocessingOption.PDFPasswords = secret\nDstProfile = /home/jan/press.icc\n"
      "Grad.0 = \"Cyan;C:\\\\jan\\\\c.icc;1\"\n");
  const BVString wedges =
      "0 =\n{\n\tSpec = /home/jan/a.pdf\n\tText = \"/home/jan/a b/c d.pdf\"\n}\n";
  options.SetString("MediaWedges", wedges);
  walker.SetOptions(options);
  PDFDoc doc;
  const std::string file = Process(walker, MakePDF(kThreePages));
  doc.Open(MakeInput(file));

  const BVArray<PDFObj> pages = GetPDFPages(&doc);
  ASSERT_EQ(pages.GetCount(), 2);
  // A link still leads to the third page, of which nothing else is left.
  EXPECT_EQ(report.GetListValue("Warning", 0), "PageRemovalNotComplete");
  EXPECT_EQ(pages[1].DictGet("Annots"_pdf).ArrayAt(0).DictGet("Dest"_pdf).ArrayAt(0).DictSize(), 1);
  EXPECT_EQ(file.find("a page that goes"), std::string::npos);
  EXPECT_EQ(GetPDFResourceCategory(pages[0], "XObject"_pdf, false).DictSize(), 2);
  EXPECT_EQ(report.GetValue("SignaturesRemoved"), "Jane, unknown signer");
  const PDFObj form = doc.GetRoot().DictGet("AcroForm"_pdf);
  EXPECT_FALSE(form.DictHas("SigFlags"_pdf));
  EXPECT_FALSE(doc.GetRoot().DictHas(doc.InternName("Perms")));
  ASSERT_EQ(form.DictGet("Fields"_pdf).ArraySize(), 2);
  EXPECT_EQ(form.DictGet("Fields"_pdf).ArrayAt(1).DictGet("Kids"_pdf).ArraySize(), 0);
  EXPECT_EQ(pages[0].DictGet("Annots"_pdf).ArraySize(), 2);  // the note
  EXPECT_EQ(pages[1].DictGet("Annots"_pdf).ArraySize(), 1);

  EXPECT_EQ(report.GetListValue("RemovedPieceInfo", 0), "Maker");
  EXPECT_EQ(file.find("PieceInfo"), std::string::npos);
  const BVString date = doc.GetInfo().DictGet("ModDate"_pdf).GetString();
  EXPECT_EQ(pages[0].DictGet("LastModified"_pdf).GetString(), date);
  doc.GetMetadata(false);
  EXPECT_NE(doc.GetMetadataPacket()->ToString().Find(ParsePDFDate(date).ToISOString()), -1);

  i32 presets = 0;
  for (u32 i = 1; i < static_cast<u32>(doc.GetObjectCount()); ++i) {
    const PDFObj object = doc.GetObject(i);
    if (object.GetType() != PDFObj::kStream || !object.DictGet("Type"_pdf).IsName("BVPreset"_pdf)) {
      continue;
    }
    ++presets;
    BVString text = ReadData(object).c_str();
    EXPECT_TRUE(BVEncryption::DecodeString(text));
    BVDataBase settings;
    settings.Parse(text);
    EXPECT_EQ(settings.GetString("Annotation"), "Note");
    EXPECT_FALSE(settings.HasKey(".Internal") || settings.HasKey("PDFPasswords"));
    // Customers get the file: who works there, and what is said of them, stays in the shop.
    for (const char* word : {"secret", "late", "jan"}) EXPECT_EQ(text.Find(word), -1) << word;
    EXPECT_EQ(settings.GetString("DstProfile"), "press.icc");
    EXPECT_EQ(settings.GetString("Grad.0"), "Cyan;c.icc;1");
    EXPECT_EQ(settings.GetString("MediaWedges"),
              "0 =\n{\n\tSpec = a.pdf\n\tText = \"c d.pdf\"\n}\n");
  }
  EXPECT_EQ(presets, 1);
}

// Odd entries of a page end no job at its last step, and removed metadata are not in the file.
TEST(PDFBasicProcessor, OddPagesAreFinished) {
  for (const char* entries : {"/Annots 5", "/Annots<<>>", "/PieceInfo 5", "/MediaBox[0 0 9]",
                              "/PieceInfo<</DADIZOrodi 3>>", "/MediaBox 5"}) {
    for (const char* hides : {"0", "1"}) {
      Walker walker;
      walker.finishes = true;
      BVDataBase options;
      options.Parse("Annotation = Note\nRemoveMetadata = 1\nPageRange = 2\nPageRangeOption = 1");
      options.SetString("HidePages", hides);
      walker.SetOptions(options);
      std::vector<std::string> objects = kThreePages;
      objects[2] = std::string("<</Type/Page/Parent 2 0 R/Contents 6 0 R") + entries + ">>";
      const std::string file = Process(walker, MakePDF(objects));
      PDFDoc doc;
      doc.Open(MakeInput(file));
      EXPECT_EQ(GetPDFPages(&doc)[0].DictGet("Annots"_pdf).ArraySize(), 2) << entries;
      EXPECT_EQ(file.find("xmpmeta"), std::string::npos);
    }
  }
}

// Pages may have one list of annotations.
TEST(PDFBasicProcessor, TheNoteStandsOnTheFirstPageAlone) {
  Walker walker;
  walker.finishes = true;
  BVDataBase options;
  options.SetString("Annotation", "Note");
  walker.SetOptions(options);
  PDFDoc doc;
  doc.Open(MakeInput(Process(
      walker,
      MakePDF({"<</Type/Catalog/Pages 2 0 R>>",
               "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
               "<</Type/Page/Parent 2 0 R/Annots 5 0 R>>",
               "<</Type/Page/Parent 2 0 R/Annots 5 0 R>>", "[<</Subtype/Link/Rect[1 1 2 2]>>]"}))));
  EXPECT_EQ(GetPDFPages(&doc)[0].DictGet("Annots"_pdf).ArraySize(), 3);
  EXPECT_EQ(GetPDFPages(&doc)[1].DictGet("Annots"_pdf).ArraySize(), 1);
}

// The list of a page goes with its last signature. That of the form, which is read later, may lie
// there then.
TEST(PDFBasicProcessor, SignaturesGoFromThePagesAndTheForm) {
  Walker walker;
  walker.finishes = true;
  PDFDoc doc;
  doc.Open(MakeInput(Process(
      walker, MakePDF({"<</Type/Catalog/Pages 2 0 R/AcroForm 5 0 R>>",
                       "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
                       "<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>",
                       "<</Subtype/Widget/FT/Sig/V<</Name(Jane)>>>>", "<</Fields[4 0 R]>>"}))));
  EXPECT_EQ(doc.GetRoot().DictGet("AcroForm"_pdf).DictGet("Fields"_pdf).ArraySize(), 0);
}

// Also where the page and the form have one list. Nobody sees the second one.
TEST(PDFBasicProcessor, PicturesOfSignaturesStay) {
  const std::string appearance = "/AP<</N 7 0 R>>/V<</Name(Jane)>>";
  for (const char* fields : {"8 0 R", "[4 0 R 5 0 R]", "[6 0 R 5 0 R]"}) {
    Walker walker;
    walker.finishes = true;
    PDFDoc doc;
    doc.Open(MakeInput(Process(
        walker,
        MakePDF({std::string("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields ") + fields + ">>>>",
                 "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 9]>>",
                 "<</Type/Page/Parent 2 0 R/Annots 8 0 R>>",
                 "<</Subtype/Widget/Parent 6 0 R/Rect[1 1 5 5]" + appearance + ">>",
                 "<</Subtype/Widget/FT/Sig/Rect[0 0 0 0]" + appearance + ">>",
                 "<</FT/Sig/T(A)/Kids[4 0 R]>>",
                 MakeStreamObject("/Subtype/Form/BBox[0 0 9 9]", "0 0 9 9 re f"),
                 "[4 0 R 5 0 R]"}))));
    const PDFObj annotations = GetPDFPages(&doc)[0].DictGet("Annots"_pdf);
    ASSERT_EQ(annotations.ArraySize(), 1) << fields;
    const PDFObj stamp = annotations.ArrayAt(0);
    EXPECT_EQ(stamp.DictGet("Subtype"_pdf).GetName(), doc.InternName("Stamp"));
    EXPECT_EQ(stamp.DictGet("AP"_pdf).DictGet("N"_pdf).GetType(), PDFObj::kStream);
    EXPECT_FALSE(stamp.DictHas("V"_pdf) || stamp.DictHas("Parent"_pdf));
    EXPECT_EQ(doc.GetRoot().DictGet("AcroForm"_pdf).DictGet("Fields"_pdf).ArraySize(), 0) << fields;
  }
}

// What people wrote on pages that leave the document goes with them. A field may stand on several.
TEST(PDFBasicProcessor, FieldsGoWithTheirPages) {
  Walker walker;
  walker.finishes = true;
  BVDataBase options;
  options.Parse("PageRange = 1\nPageRangeOption = 3\nOptimizeDocument = 0");
  walker.SetOptions(options);
  const std::string file = Process(
      walker, MakePDF({"<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 8 0 R 9 0 R]"
                       "/CO[9 0 R 5 0 R 8 0 R]/XFA[(datasets)11 0 R]>>>>",
                       "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>",
                       "<</Type/Page/Parent 2 0 R/Annots[6 0 R]>>",
                       "<</Type/Page/Parent 2 0 R/Annots[7 0 R 8 0 R 10 0 R]>>",
                       "<</T(both)/Kids[6 0 R 7 0 R]>>", "<</Subtype/Widget/Parent 5 0 R>>",
                       "<</Subtype/Widget/Parent 5 0 R>>", "<</Subtype/Widget/T(a)/V(secret)>>",
                       "<</T(b)/V(secret)/Kids[10 0 R]>>", "<</Subtype/Widget/Parent 9 0 R>>",
                       MakeStreamObject("", "<xfa:data><a>secret</a></xfa:data>")}));
  EXPECT_EQ(file.find("secret"), std::string::npos);
  PDFDoc doc;
  doc.Open(MakeInput(file));
  const PDFObj form = doc.GetRoot().DictGet("AcroForm"_pdf), fields = form.DictGet("Fields"_pdf);
  ASSERT_EQ(fields.ArraySize(), 1);
  EXPECT_EQ(fields.ArrayAt(0).DictGet("Kids"_pdf).ArraySize(), 1);
  EXPECT_EQ(form.DictGet(doc.InternName("CO")).ArraySize(), 1);
}

// Of the page tree, when all pages have their own: else all that they name would stay in the file.
TEST(PDFBasicProcessor, ResourcesThatNobodyInheritsGo) {
  struct Owner : Walker {
    void ProcessPageContent(const PDFObj& page, const PDFObj&, BVStream*) override {
      page.DictSet("Resources"_pdf, doc_->NewDict(false));
    }
  };
  for (const char* range : {"1", "1-2"}) {
    Owner walker;
    walker.finishes = true;
    walker.GetOptions().SetString("PageRange", range);
    walker.GetOptions().SetString("PageRangeOption", "1");
    PDFDoc doc;
    doc.Open(MakeInput(Process(walker, MakePDF(kThreePages))));
    const PDFObj tree = doc.GetRoot().DictGet("Pages"_pdf);
    EXPECT_EQ(tree.DictHas("Resources"_pdf), range == std::string("1")) << range;
  }
  // A page without contents may have annotations that need them.
  std::vector<std::string> objects = kThreePages;
  objects[2] = "<</Type/Page/Parent 2 0 R/Annots[]>>";
  Owner walker;
  walker.finishes = true;
  PDFDoc doc;
  doc.Open(MakeInput(Process(walker, MakePDF(objects))));
  EXPECT_TRUE(doc.GetRoot().DictGet("Pages"_pdf).DictHas("Resources"_pdf));
}

TEST(PDFBasicProcessor, HowStreamsArePacked) {
  const struct {
    const char* method;
    const char* old;
    const char* space;
    bool forceFlate;
    i32 bits;
    const char* filter;
  } kCases[] = {
      {"JPEG", "null", "/DeviceRGB", false, 8, "DCTDecode"},
      {"JPEG", "/DCTDecode", "/DeviceRGB", false, 16, "FlateDecode"},
      {"JPEG", "null", "[/Separation/X/DeviceRGB null]", false, 8, ""},
      {"Auto", "/DCTDecode", "[/Indexed/DeviceRGB 1(x)]", false, 8, "FlateDecode"},
      {"Auto", "/DCTDecode", "[/ICCBased null]", false, 8, "DCTDecode"},
      {"Auto", "null", "/DeviceCMYK", false, 8, ""},
      {"Auto", "null", "/DeviceCMYK", true, 8, "FlateDecode"},
      {"Auto", "[/FlateDecode/DCTDecode]", "/DeviceGray", false, 8, "FlateDecode DCTDecode"},
      {"Auto", "[/LZWDecode/JPXDecode]", "/DeviceGray", false, 8, "FlateDecode JPXDecode"},
      {"Auto", "[/FlateDecode/DCTDecode]", "/DeviceGray", false, 16, "FlateDecode"},
      {"Auto", "[/ASCII85Decode/DCTDecode]", "/DeviceGray", false, 8, "DCTDecode"},
      {"zip", "/JPXDecode", "/DeviceGray", false, 8, "JPXDecode"},
      {"ZIP", "/JPXDecode", "/DeviceGray", false, 8, "FlateDecode"},
      {"None", "/LZW", "/DeviceGray", true, 8, ""},
  };
  PDFDoc doc;
  Walker walker;
  for (const auto& [method, old, space, forceFlate, bits, filter] : kCases) {
    walker.GetOptions().SetString("ImageCompressionMethod", method);
    const PDFObj result = walker.GetCompressionFilter(doc.ParseString(old), false,
                                                      doc.ParseString(space), forceFlate, bits);
    std::string names = result.GetType() == PDFObj::kName ? result.GetName().CStr() : "";
    for (i32 i = 0; result.GetType() == PDFObj::kArray && i < result.ArraySize(); ++i) {
      names += (i ? " " : "") + std::string(result.ArrayAt(i).GetName().CStr());
    }
    EXPECT_EQ(names, filter) << method << old << space;
  }
}

}  // namespace
