// Output intents, and profiles that colours and groups get.
#include "convert/pdf/Conversion_test.h"
#include "icc/profile/ICCProfile_test.h"
#include "pdf/document/Marks.h"

namespace {

using EmbeddedProfiles = PDFConversion;

BVProfileSpec MakePress(u32 colorSpace) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->GetHeader().colorSpace = colorSpace;
  profile->GetHeader().deviceClass = FourCC("prtr");
  profile->SetDescription("Press");
  return BVProfileSpec(profile);
}

std::string MakeProfileObject() {
  BVFile file(BVFileSpec("/usr/share/color/icc/ghostscript/default_cmyk.icc"), BVFile::kRead);
  const BVArray<u8> bytes = file.ReadBytes();
  return MakeStreamObject("/N 4", {reinterpret_cast<const char*>(bytes.GetData()),
                                   static_cast<size_t>(bytes.GetCount())});
}

std::string MakeMetadata(const std::string& properties) {
  return MakeStreamObject("/Type/Metadata/Subtype/XML",
                          "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF "
                          "xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>" +
                              properties + "</rdf:RDF></x:xmpmeta>");
}

// Of a document that may claim to be PDF/X, and may have an output intent already.
TEST_F(EmbeddedProfiles, TheOutputIntentFollowsTheOptions) {
  const std::string intent =
      "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/Info(Old)/DestOutputProfile 5 0 R>>]";
  const Options embeds = {{"EmbedDstProfile", "1"}, {"PDFXInfo", "New"}};
  const struct {
    const char* version;
    bool hasIntent;
    u32 press;
    Options options;
    const char *newVersion, *info, *report;  // the text of the new intent, or null for none
  } cases[] = {
      {"PDF/X-4",
       true,
       kColorCMYK,
       {},
       "",
       nullptr,
       "PDFXVersion: PDF/X-4 -> none|RemovedOutputIntent"},
      {"PDF/X-4", false, kColorCMYK, {}, "", nullptr, "PDFXVersion: PDF/X-4 -> none"},
      {"PDF/X-1a:2003", true, kColorCMYK, embeds, "PDF/X-1a:2003", "New",
       "ReplacedOutputIntent,New"},
      {"PDF/X-4", true, kColorCMYK, embeds, "PDF/X-4", "New", "ReplacedOutputIntent,New"},
      {"", false, kColorCMYK, embeds, "", "New", "SetOutputIntent,New"},
      {"PDF/X-4", true, FourCC("7CLR"), embeds, "PDF/X-5n", "New",
       "PDFXVersion: PDF/X-4 -> PDF/X-5n|ReplacedOutputIntent,New"},
      {"PDF/X-5n", false, kColorCMYK, embeds, "PDF/X-4", "New",
       "PDFXVersion: PDF/X-5n -> PDF/X-4|SetOutputIntent,New"},
      {"PDF/X-4", true, kColorCMYK, {{"PDFXOutputIntent", "0"}}, "PDF/X-4", "Old", ""},
      {"PDF/X-4",
       true,
       kColorCMYK,
       {{"EmbedDstProfile", "1"}, {"PDFXOutputIntent", "1"}},
       "",
       nullptr,
       "PDFXVersion: PDF/X-4 -> none|RemovedOutputIntent"},
      {"PDF/X-4",
       true,
       kColorCMYK,
       {{"EmbedDstProfile", "1"},
        {"PDFXOutputIntent", "4"},
        {"PDFXOutputIntentProfile", "5"},
        {"PDFXInfo", "Same"}},
       "PDF/X-4",
       "Same",
       "ReplacedOutputIntent,Same"},
      // No such object, an object that is no profile, and no file.
      {"PDF/X-4",
       true,
       kColorCMYK,
       {{"EmbedDstProfile", "1"}, {"PDFXOutputIntent", "4"}, {"PDFXOutputIntentProfile", "999"}},
       "",
       nullptr,
       "PDFXVersion: PDF/X-4 -> none|RemovedOutputIntent"},
      {"PDF/X-4",
       true,
       kColorCMYK,
       {{"EmbedDstProfile", "1"}, {"PDFXOutputIntent", "4"}, {"PDFXOutputIntentProfile", "4"}},
       "",
       nullptr,
       "PDFXVersion: PDF/X-4 -> none|RemovedOutputIntent"},
      {"PDF/X-4",
       true,
       kColorCMYK,
       {{"EmbedDstProfile", "1"}, {"PDFXOutputIntent", "3"}},
       "",
       nullptr,
       "PDFXVersion: PDF/X-4 -> none|RemovedOutputIntent"},
  };
  for (size_t i = 0; i < 2 * std::size(cases); ++i) {
    const auto& c = cases[i / 2];
    const std::string name = c.version;
    const bool isOld = name.empty() || name == "PDF/X-1a:2003", isInMetadata = i % 2;
    if (isOld && isInMetadata) continue;  // newer versions may stand there alone
    report_ = BVReport();
    matcher_.settings.dstProfile = MakePress(c.press);
    const std::string version =
        name.empty() || isInMetadata ? "" : "/GTS_PDFXVersion(" + name + ")";
    const std::string property =
        "<rdf:Description xmlns:pdfxid='http://www.npes.org/pdfx/ns/id/'>"
        "<pdfxid:GTS_PDFXVersion>" +
        name + "</pdfxid:GTS_PDFXVersion></rdf:Description>";
    ConvertFile(MakePDF({"<</Type/Catalog/Pages 2 0 R" + (c.hasIntent ? intent : "") +
                             (isInMetadata ? "/Metadata 7 0 R>>" : ">>"),
                         "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 200]>>",
                         "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>", MakeStreamObject("", "n"),
                         MakeProfileObject(), "<<" + version + ">>", MakeMetadata(property)},
                        "/Info 6 0 R"),
                c.options);
    EXPECT_EQ(GetPDFMarks(*result_).x, c.newVersion) << i;
    EXPECT_EQ(GetList("ConversionInfo"), c.report);
    const PDFObj intents = result_->GetRoot().DictGet("OutputIntents"_pdf);
    ASSERT_EQ(intents.IsNull(), !c.info) << c.report;
    if (!c.info) continue;
    const PDFObj result = intents.ArrayAt(0);
    EXPECT_EQ(result.DictGet("Info"_pdf).GetString(), c.info);
    EXPECT_EQ(result.DictHas("DestOutputProfileRef"_pdf), c.press != kColorCMYK);
  }
}

// Configurations that say nothing about the condition have empty texts.
TEST_F(EmbeddedProfiles, OutputIntentsOfPDFXHaveTheTextsThatItRequires) {
  const struct {
    const char *identifier, *condition, *info, *newIdentifier, *newCondition, *newInfo;
  } cases[] = {
      {"", "", "", "Custom", "Custom", "Press"},
      {"Custom", "Custom", "", "Custom", "Custom", "Press"},
      {"", "Offset", "Paper", "Custom", "Offset", "Paper"},
      {"FOGRA39", "", "", "FOGRA39", "FOGRA39", "Press"},
  };
  matcher_.settings.dstProfile = MakePress(kColorCMYK);
  for (const auto& c : cases) {
    ConvertFile(MakePDF({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                         "<</Type/Page/Parent 2 0 R>>", "<</GTS_PDFXVersion(PDF/X-4)>>"},
                        "/Info 4 0 R"),
                {{"EmbedDstProfile", "1"},
                 {"PDFXOutputConditionIdentifier", c.identifier},
                 {"PDFXOutputCondition", c.condition},
                 {"PDFXInfo", c.info}});
    const PDFObj intent = result_->GetRoot().DictGet("OutputIntents"_pdf).ArrayAt(0);
    EXPECT_EQ(intent.DictGet("OutputConditionIdentifier"_pdf).GetString(), c.newIdentifier);
    EXPECT_EQ(intent.DictGet("OutputCondition"_pdf).GetString(), c.newCondition);
    const PDFObj info = intent.DictGet("Info"_pdf);
    EXPECT_EQ(info.IsNull() ? "" : info.GetString(), c.newInfo);
  }
}

// Annotations keep their colours, so that each document has what its row says.
TEST_F(EmbeddedProfiles, OnlyTrueMarksStay) {
  const std::string a1 =
      "<rdf:Description xmlns:a='http://www.aiim.org/pdfa/ns/id/' a:part='1' a:conformance='B'/>";
  const std::string a2 =
      "<rdf:Description xmlns:a='http://www.aiim.org/pdfa/ns/id/' a:part='2' a:conformance='B'/>";
  const std::string link = "/Annots[<</Subtype/Link/Rect[1 1 9 9]";
  const std::string vt =
      "<rdf:Description xmlns:pdfvtid='http://www.npes.org/pdfvt/ns/id/'>"
      "<pdfvtid:GTS_PDFVTVersion>PDF/VT-1</pdfvtid:GTS_PDFVTVersion></rdf:Description>";
  const std::string group = "/Group<</S/Transparency/CS/DeviceCMYK>>";
  const Options kept = {{"PDFXOutputIntent", "0"}}, embeds = {{"EmbedDstProfile", "1"}},
                note = {{"PDFXOutputIntent", "0"}, {"Annotation", "Checked"}};
  const struct {
    const char* version;
    std::string metadata, page, note;  // the page may bring annotations of its own
    u32 device;
    Options options;
    PDFMarks marks;
  } cases[] = {
      {"PDF/X-1a:2003", "", "", "0 0 0 1 k", kColorCMYK, kept, {"PDF/X-1a:2003", "", ""}},
      {"PDF/X-1a:2003", "", "", "/Own cs 0 0 0 sc", kColorCMYK, kept, {"PDF/X-3:2003", "", ""}},
      {"PDF/X-1a:2003", "", "", "1 0 0 rg", kColorCMYK, kept, {}},
      {"PDF/X-3:2003", "", "", "/Own cs 0 0 0 sc", kColorCMYK, kept, {"PDF/X-3:2003", "", ""}},
      {"PDF/X-3:2003", "", group, "", kColorCMYK, kept, {}},
      {"PDF/X-3:2003", "", "", "", kColorCMYK, embeds, {"PDF/X-3:2003", "", ""}},
      {"PDF/X-4", vt, group, "", kColorCMYK, embeds, {"PDF/X-4", "", "PDF/VT-1"}},
      {"PDF/X-4", vt, "", "1 0 0 rg", kColorCMYK, kept, {}},
      {"PDF/X-4", vt, "", "", kColorCMYK, {{"PDFXOutputIntent", "0"}, {"RemoveMetadata", "1"}}, {}},
      {"PDF/X-4", "", "", "", kColorRGB, embeds, {}},  // a screen
      {"", a1, "", "0 0 0 1 k", kColorCMYK, kept, {"", "PDF/A-1b", ""}},
      {"", a1, "", "0 0 0 1 k", kColorCMYK, embeds, {"", "PDF/A-1b", ""}},
      {"", a1, "", "1 0 0 rg", kColorCMYK, embeds, {}},
      {"", a1, group, "0 0 0 1 k", kColorCMYK, embeds, {}},
      {"", a1, "", "0 0 0 1 k", kColorCMYK, {}, {}},  // without any intent
      // Notes stand in the upper left corner.
      {"PDF/X-4", "", "/TrimBox[30 30 90 180]", "", kColorCMYK, note, {"PDF/X-4", "", ""}},
      {"PDF/X-4", "", "", "", kColorCMYK, note, {}},
      {"", a1, "", "0 0 0 1 k", kColorCMYK, note, {}},
      // The colours of links, and of borders that nobody sees.
      {"", a1, link + "/C[1 0 0]>>]", "", kColorCMYK, kept, {}},
      {"", a1, link + "/C[1 0 0]/BS<</W 0>>>>]", "", kColorCMYK, kept, {"", "PDF/A-1b", ""}},
      {"", a1, link + "/C[1 0 0]/Border[0 0 0]>>]", "", kColorCMYK, kept, {"", "PDF/A-1b", ""}},
      {"", a2, link + "/C[1 0 0]>>]", "", kColorCMYK, kept, {"", "PDF/A-2b", ""}},
  };
  for (const auto& c : cases) {
    matcher_.settings.dstProfile = MakePress(c.device);
    matcher_.settings.dstProfile.GetProfile()->GetHeader().version = 0x04200000;
    if (c.device == kColorRGB) {
      matcher_.settings.dstProfile.GetProfile()->GetHeader().deviceClass = FourCC("mntr");
    }
    const std::string isPDFA = *c.version ? "GTS_PDFX" : "GTS_PDFA1";
    const std::string version =
        *c.version ? "/GTS_PDFXVersion(" + std::string(c.version) + ")" : std::string();
    ConvertFile(
        MakePDF(
            {"<</Type/Catalog/Pages 2 0 R/Metadata 7 0 R/OutputIntents[<</S/" + isPDFA +
                 "/DestOutputProfile 5 0 R>>]>>",
             "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 200]>>",
             "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[<</AP<</N 8 0 R>>>>]" + c.page + ">>",
             MakeStreamObject("", "n"), MakeProfileObject(), "<<" + version + ">>",
             MakeMetadata(c.metadata),
             MakeFormObject("/Resources<</ColorSpace<</Own[/CalRGB<</WhitePoint[1 1 1]>>]>>>>",
                            c.note + " 1 1 1 1 re f")},
            "/Info 6 0 R"),
        c.options);
    const PDFMarks marks = GetPDFMarks(*result_);
    EXPECT_TRUE(marks == c.marks) << c.version << c.metadata << c.page << c.note << " became "
                                  << marks.x.CStr() << marks.a.CStr() << marks.vt.CStr();
  }
}

// One profile is a file, the other one stands in the document.
TEST_F(EmbeddedProfiles, GroupsMayTakeThatOfTheOutputIntentBesideOthers) {
  const std::string file = GetTestProfile("colors") + ".icc";
  catalog_ = "/OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/DestOutputProfile 5 0 R>>]";
  Convert("0 0 0 1 k 1 1 1 1 re f /Fm Do",
          "/Group<</S/Transparency/CS/DeviceCMYK>>/Resources<</XObject<</Fm 6 0 R>>>>",
          {MakeProfileObject(),
           MakeFormObject("/Group<</S/Transparency/CS/DeviceCMYK>>", "1 1 1 1 re f")},
          {{"SetTransparencyCS", "1"},
           {"CMYKTransparencyCS", "OUTPUTINTENT"},
           {"TagProfileCMYKVector", file.c_str()},
           {"PDFXOutputIntent", "0"}});
  const auto getProfile = [](const PDFObj& space) { return space.ArrayAt(1).GetObjNum(); };
  const PDFObj ofPage = GetPage().DictGet("Group"_pdf).DictGet("CS"_pdf),
               ofForm = GetObject(6).DictGet("Group"_pdf).DictGet("CS"_pdf),
               ofText = GetPageResource("ColorSpace"_pdf, "cs0");
  EXPECT_EQ(getProfile(ofPage), 5u);
  EXPECT_EQ(getProfile(ofForm), 5u);
  EXPECT_NE(getProfile(ofText), 5u);
  EXPECT_EQ(GetContent(), "/cs0 cs 0 0 0 1 scn 1 1 1 1 re f /Fm Do ");
}

TEST_F(EmbeddedProfiles, AMissingFileIsToldBeforeThePages) {
  EXPECT_THROW(Convert("n", "", {},
                       {{"EmbedDstProfile", "1"},
                        {"PDFXOutputIntent", "3"},
                        {"PDFXOutputIntentProfile", "/none/press.icc"}}),
               BVError);
}

}  // namespace
