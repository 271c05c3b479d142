/*
 * Writes small PDF, profile and image files into a test folder and checks where the output profile
 * of a document is found, what the report says about it and how it compares with an expected one.
 * Further tests cover the values made for new intents, and notes and links on pages. The PDF files
 * are built from lists of object bodies, where the first is object 1, so that references in the
 * texts depend on the order of the list. Profiles are told apart by their description, which is
 * the name that the code under test reports.
 */
#include "pdf/document/OutputIntents.h"

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/tag/ICCColorTags.h"
#include "image/codec/PixMapCodecs.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/TextAnnotation.h"
#include "pdf/object/Doc_test.h"

namespace {

// CMYK is the default because only such profiles are found by their characterization.
BVPtr<BVICCProfile> MakeProfile(const char* name, u32 colorSpace = kColorCMYK) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->GetHeader().colorSpace = colorSpace;
  profile->GetHeader().deviceClass = FourCC("prtr");
  profile->SetDescription(name);
  return profile;
}

std::string MakeProfileBytes(const char* name) {
  BVBuffer bytes;
  MakeProfile(name)->Write(&bytes);
  // The length is passed along, since a profile contains zero bytes that would end a plain C
  // string.
  return {reinterpret_cast<const char*>(bytes.GetData()), bytes.GetSize()};
}

using PDFOutputIntents = TestFolder;

TEST_F(PDFOutputIntents, WhereTheProfileIs) {
  // It lies in the folder of a.pdf, which is where names in a reference are looked up.
  Put("beside.icc", MakeProfileBytes("Beside"));
  const std::string intent = "<</Type/OutputIntent/S/GTS_PDFX/Info(Press)";
  // In the texts, object 2 is the page tree and so no stream, 3 the embedded profile, 4 a complete
  // intent and 5 the document information. In the second case the first intent lacks "Type", null
  // and 5 are skipped, and object 4 is chosen.
  const struct {
    std::string intents;
    const char* name;  // null for an intent that is none
    // Follows the mere presence of "DestOutputProfile" in an intent for PDF/X. It is true even
    // where the entry points to object 2 and no profile can be read.
    bool isEmbedded;
  } kCases[] = {
      {"[" + intent + "/DestOutputProfile 3 0 R>>]", "Embedded", true},
      {"[<</S/GTS_PDFX>>null 5 4 0 R]", "Embedded", true},
      {"[" + intent + "/DestOutputProfileRef<</URLs[(x)<</EF<</F 5/Unix 3 0 R>>>>]>>>>]",
       "Embedded", false},
      {"[" + intent + "/DestOutputProfileRef<</URLs[<</F(none.icc)/DOS(beside.icc)>>]>>>>]",
       "Beside", false},
      {"[" + intent + "/DestOutputProfileRef<</URLs[<</F(/etc/passwd)>><</F(../x)>>]>>>>]",
       "(not found)", false},
      {"[" + intent + ">>]", "(not found)", false},
      {"[<</Type/OutputIntent/S/GTS_PDFA1/DestOutputProfile 3 0 R>>]", nullptr, false},
      // "Type" may be missing, but counts where it is.
      {"[<</S/GTS_PDFX/DestOutputProfile 3 0 R/Info(Press)>>]", "Embedded", true},
      {"[<</S/GTS_PDFX/DestOutputProfile 2 0 R>>4 0 R]", "Embedded", true},
      {"[<</Type/Other/S/GTS_PDFX/DestOutputProfile 3 0 R>>]", nullptr, false},
      {"[" + intent + "/DestOutputProfile 2 0 R>>]", "(not found)", true},
      {"5", nullptr, false},
  };
  for (const auto& [intents, name, isEmbedded] : kCases) {
    const std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R/OutputIntents " + intents + ">>", "<</Type/Pages/Kids[]>>",
        MakeStreamObject("/N 4", MakeProfileBytes("Embedded")),
        intent + "/DestOutputProfile 3 0 R>>", "<</GTS_PDFXVersion(PDF/X-4)>>"};
    // The version in the information dictionary marks the file as PDF/X. Without that mark
    // IsPDFXWithOutputProfile would be false in every case.
    const BVFileSpec file(Put("a.pdf", MakePDF(objects, "/Info 5 0 R")).c_str());
    BVReport report;
    BVProfileSpec spec = ReadPDFXOutputProfile(file, true, &report, BVString());
    // Without an intent the function returns before it writes to the report, so the default given
    // here comes back.
    EXPECT_EQ(report.GetValue("PDFX.DestOutputProfile", "no intent"), name ? name : "no intent")
        << intents;
    EXPECT_EQ(report.GetValue("PDFX.Info"), name ? "Press" : "");
    // A name that starts with a parenthesis is the "(not found)" of the report, which goes with an
    // undefined spec.
    EXPECT_EQ(spec.IsDefined(), name && *name != '(');
    EXPECT_EQ(IsPDFXWithOutputProfile(file), isEmbedded) << intents;
  }
  // Here the entry is a stream, but its bytes are no profile. The error must end as "(not found)"
  // with a single warning, and not leave the function.
  const std::string damaged = MakePDF(
      {"<</OutputIntents[" + intent + "/DestOutputProfile 2 0 R>>]>>", MakeStreamObject("", "no")});
  const BVFileSpec file(Put("a.pdf", damaged).c_str());
  BVReport report;
  EXPECT_FALSE(ReadPDFXOutputProfile(file, true, &report, BVString()).IsDefined());
  EXPECT_EQ(report.GetValue("PDFX.DestOutputProfile"), "(not found)");
  EXPECT_EQ(report.GetListCount("Warnings"), 1);
}

TEST_F(PDFOutputIntents, InstalledProfileOfTheCondition) {
  const auto install = [this](const char* file, const char* name, u32 colorSpace) {
    const BVPtr<BVICCProfile> profile = MakeProfile(name, colorSpace);
    // The word after "ICCHDAT" is what the identifier of an intent is compared with.
    profile->SetTextTag(FourCC("targ"), "ICCHDAT FOGRA39");
    profile->WriteFile(BVFileSpec((folder + file).c_str()));
    BVProfileListMgr::GetInstance().AddFile(BVFileSpec((folder + file).c_str()));
  };
  // Both files carry the same characterization, so only the colour space decides that b.icc is
  // found.
  install("a.icc", "Display", kColorRGB);
  install("b.icc", "Press", kColorCMYK);
  const auto read = [](const char* condition, bool open, BVReport& report) {
    PDFDoc doc;
    doc.Open(MakeInput(MakePDF({std::string("<</OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/"
                                            "OutputConditionIdentifier(") +
                                condition + ")>>]>>"})));
    return GetPDFXOutputProfile(&doc, open, &report);
  };
  {
    PDFDoc doc;
    doc.Open(
        MakeInput(MakePDF({"<</OutputIntents[<</S/GTS_PDFX/DestOutputProfileRef<</URLs[<<"
                           "/F(file://host/etc/b.icc)>>]>>>>]>>"})));
    // The folders of the URL lead nowhere here, and the last part finds the installed b.icc. It is
    // read although openListed is false, because that flag concerns only profiles found by
    // identifier.
    EXPECT_EQ(GetPDFXOutputProfile(&doc, false, nullptr).GetProfile()->GetName(), "Press");
  }
  for (const bool open : {false, true}) {
    BVReport report;
    // The path is the same in both rounds; only the name in the report depends on whether the file
    // was opened.
    EXPECT_EQ(read("FOGRA39", open, report).GetPath(), (folder + "b.icc").c_str());
    EXPECT_EQ(report.GetValue("PDFX.DestOutputProfile"), open ? "Press" : "(not found)");
    // The comparison is case-sensitive, so the lower-case identifier finds nothing.
    EXPECT_FALSE(read("fogra39", open, report).IsDefined());
    EXPECT_EQ(report.GetListValue("Warnings", 0),
              "Profile for Output Condition \"fogra39\" not found");
  }

  // What was written, against what was wanted.
  const std::string pdf =
      MakePDF({"<</OutputIntents[<</Type/OutputIntent/S/GTS_PDFX/DestOutputProfile 2 0 R>>]>>",
               MakeStreamObject("", MakeProfileBytes("Other"))});
  const BVFileSpec image((folder + "image.tif").c_str());
  const BVPtr<BVPixMap> pixels = NewPixMapForFile(image);
  pixels->Create(1, 1, kColorCMYK);
  pixels->Write(image);
  // The image is copied while it has no profile yet. Only after that is it written again with one,
  // so this order must stay.
  Put("plain.tif", Text("image.tif"));
  pixels->SetProfile(MakeProfile("Other").Get());
  pixels->Write(image);
  Put("intent.pdf", pdf);
  Put("plain.pdf", MakePDF({"<<>>"}));
  Put("other.txt", "");
  // There is no none.icc, so nothing is known of the wanted profile: "Other" is still reported,
  // but a missing profile is not.
  const struct {
    const char* file;
    const char* expected;
    const char* key;
    const char* message;
  } kCases[] = {{"intent.pdf", "b.icc", "OutputIntent", "Output intent: Other"},
                {"intent.pdf", "none.icc", "OutputIntent", "Output intent: Other"},
                {"plain.pdf", "b.icc", "OutputIntent", "No Output intent"},
                {"plain.pdf", "none.icc", "", ""},
                {"image.tif", "b.icc", "EmbeddedProfile", "Embedded profile: Other"},
                {"plain.tif", "b.icc", "EmbeddedProfile", "No embedded profile"},
                {"plain.tif", "none.icc", "", ""},
                {"other.txt", "b.icc", "", ""}};
  for (const auto& [name, profile, key, message] : kCases) {
    BVDataBase expected, result;
    // Both keys are set, so that the kind of the file alone decides which one is compared.
    expected.SetString("EmbeddedProfile", (folder + profile).c_str());
    expected.SetString("OutputIntent", (folder + profile).c_str());
    VerifyOutputProfiles(BVFileSpec((folder + name).c_str()), expected, result);
    EXPECT_EQ(result.GetCount(), *key ? 1 : 0) << name;
    EXPECT_EQ(result.GetString(key), message) << name << profile;
  }
}

TEST_F(PDFOutputIntents, ProfilesForNewOnes) {
  const BVFileSpec file((folder + "Press6C.icc").c_str());
  for (const u32 type : {kColorCMYK, kColorGray, kColorLab}) {
    PDFDoc doc;
    const PDFObj value = MakeOutputIntentProfile(&doc, BVProfileSpec(MakeProfile("Name", type)));
    if (type == kColorLab) {
      EXPECT_TRUE(value.IsNull());
      // A refused profile must leave no object behind in the document.
      EXPECT_EQ(doc.GetObjectCount(), PDFDoc().GetObjectCount());
      continue;
    }
    // "N" is the number of channels: 1 for gray, 4 for CMYK.
    EXPECT_TRUE(value.DictGet("N"_pdf).IsIntValue(type == kColorGray ? 1 : 4));
    BVICCProfile read;
    const std::string data = ReadData(value);
    read.Read(MakeInput(data).Get());
    EXPECT_EQ(read.GetName(), "Name");
  }

  const BVPtr<BVICCProfile> profile = MakeProfile("Six inks", FourCC("6CLR"));
  const BVPtr<BVColorantTableTag> inks = BVNew<BVColorantTableTag>(FourCC("clrt"));
  inks->SetCount(6);
  // Index 5 is the last of the six inks, and comes back at the same place in "ColorantTable".
  inks->SetName(5, "Orange");
  profile->AddTag(inks);
  profile->GetHeader().version = 0x02100000;
  profile->WriteFile(file);
  PDFDoc doc;
  const PDFObj value = MakeOutputIntentProfile(&doc, BVProfileSpec(file));
  const PDFObj place = value.DictGet("URLs"_pdf).ArrayAt(0);
  // The reference holds the bare file name, without the folder of this machine.
  EXPECT_EQ(place.DictGet("F"_pdf).GetString(), "Press6C.icc");
  EXPECT_EQ(value.DictGet("ProfileCS"_pdf).GetString(), "6CLR");
  EXPECT_EQ(value.DictGet("ColorantTable"_pdf).ArrayAt(5).GetName(), doc.InternName("Orange"));
  // 16 bytes are the length of an MD5 checksum.
  EXPECT_EQ(value.DictGet("CheckSum"_pdf).GetStringLength(), 16);
  EXPECT_NE(doc.ObjectToString(value).Find("/ICCVersion <02100000>"), -1)
      << doc.ObjectToString(value).CStr();
  const BVPtr<BVStream> data = OpenPDFFileSpecStream(place);
  std::string bytes(1 << 16, 0);
  // The buffer holds 65536 bytes and is cut to what was read, so the profile has to be smaller
  // than that for the comparison to hold.
  bytes.resize(data->Read(bytes.data(), bytes.size()));
  EXPECT_EQ(bytes, Text("Press6C.icc"));
}

TEST(PDFTextAnnotation, NotesAndLinks) {
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF(
      {"<</Pages 2 0 R>>", "<</Kids[3 0 R 4 0 R]/MediaBox[0 0 595.276 841.89]>>",
       "<</Type/Page/Parent 2 0 R>>", "<</Type/Page/Parent 2 0 R/Annots[null null null]>>"})));
  const BVArray<PDFObj> pages = GetPDFPages(&doc);
  for (const PDFObj& page : pages) {
    // With -1 for both coordinates the note goes to the top left corner: 824 + 18 is 842, the
    // rounded page height of 841.89, which the pages inherit from their parent.
    AddTextAnnotation(page, -1, -1, "Title", "T\xC3\xA4xt", BVVector(3, kColorRGB, 64, 192, 64));
    AddPDFLink(page, 10, 10, 200, 30, pages[1], 0, 800);
  }
  // The three nulls stay, and each page gets three entries more: two for the note and one for the
  // link.
  EXPECT_EQ(pages[1].DictGet("Annots"_pdf).ArraySize(), 6);
  const PDFObj annotations = pages[0].DictGet("Annots"_pdf);
  const auto rect = [&](i32 i) { return PDFRect(annotations.ArrayAt(i).DictGet("Rect"_pdf)); };
  EXPECT_EQ(rect(0), PDFRect(0, 824, 20, 18));
  EXPECT_EQ(rect(1), PDFRect(100, 824, 300, 100));
  // The link was given by its corners, 10 10 and 200 30, which makes a width of 190 and a height
  // of 20.
  EXPECT_EQ(rect(2), PDFRect(10, 10, 190, 20));
  // The destination starts with the target page, which is object 4.
  EXPECT_EQ(annotations.ArrayAt(2).DictGet("Dest"_pdf).ArrayAt(0).GetObjNum(), 4u);
  EXPECT_ERROR(BVError::PtrInvalid, AddTextAnnotation(PDFObj::NewDict(), 0, 0, "", "", BVVector()));
}

}  // namespace
