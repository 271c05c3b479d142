#include "icc/tag/ICCTag.h"

#include "color/space/Colors.h"
#include "icc/profile/ICCProfile_test.h"
#include "icc/tag/ICC4LutTag.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/tag/ICCDataTags.h"
#include "icc/tag/ICCLutTag.h"
#include "icc/tag/ICCNumberTags.h"
#include "icc/tag/TagData.h"

namespace {

// The bytes of a literal, zeros included, without the final 0.
template <std::size_t Size>
BVArray<u8> Bytes(const char (&text)[Size]) {
  return BVArray<u8>(reinterpret_cast<const u8*>(text), static_cast<i32>(Size - 1));
}

template <class Tag>
Tag MakeTag(const BVArray<u8>& data) {
  Tag tag;
  tag.SetData(data);
  return tag;
}

BVString Dump(const BVICCTag& tag) {
  BVBuffer buffer;
  BVXStream text(&buffer);
  tag.Dump(text);
  return buffer.GetString();
}

TEST(ICCTag, TypesAndSignatures) {
  struct {
    u32 signature, type;
    const char* className;
    bool isCompatible;
  } const cases[] = {
      {FourCC("desc"), FourCC("csed"), "BVCSEDTag", true},
      {FourCC("desc"), FourCC("text"), "BVICCTextTag", false},
      {FourCC("cprt"), FourCC("text"), "BVICCTextTag", true},
      {FourCC("A2B0"), FourCC("mBA "), "BVICC4LutTag", true},
      {FourCC("gamt"), FourCC("mAB "), "BVICC4LutTag", false},
      {FourCC("rTRC"), FourCC("para"), "BVICCParametricCurveTag", true},
      {FourCC("vcgt"), FourCC("vcgt"), "BVICCGammaTag", true},
      {FourCC("meas"), FourCC("text"), "BVICCTextTag", false},
      {FourCC("own1"), FourCC("abcd"), "BVICCTag", true},
      {FourCC("pseq"), FourCC("pseq"), "BVICCTag", true},
      {0, FourCC("abcd"), "BVICCTag", false},
  };
  for (const auto& [signature, type, className, isCompatible] : cases) {
    const BVPtr<BVICCTag> tag = CreateICCTag(type, signature);
    EXPECT_STREQ(tag->ClassName(), className);
    EXPECT_EQ(tag->GetTypeSignature(), type);
    EXPECT_EQ(tag->IsCompatible(), isCompatible) << className;
  }
  // Old programs had codes of their own.
  EXPECT_EQ(CreateICCTag(0x17A505B8, FourCC("rXYZ"))->GetTypeSignature(), FourCC("XYZ "));
  EXPECT_EQ(CreateICCTag(0x9478EE00, FourCC("rTRC"))->GetTypeSignature(), FourCC("curv"));
  EXPECT_STREQ(CreateICCTag(FourCC("abcd"), FourCC("chad"))->ClassName(),
               "BVChromaticAdaptationTag");
}

TEST(ICCTag, PaddingFollowsTheData) {
  BVICCTag tag(FourCC("abcd"), FourCC("efgh"));
  tag.SetData(Bytes("12"));
  EXPECT_EQ(tag.GetSize(), 10u);
  BVBuffer buffer;
  tag.Write(&buffer);
  EXPECT_EQ(buffer.GetSize(), 12u);
  EXPECT_EQ(std::memcmp(buffer.GetData(),
                        "efgh\0\0\0\0"
                        "12\0\0",
                        12),
            0);
}

TEST(ICCTag, TextsAreRead) {
  const BVString abc = "abc";
  EXPECT_EQ(MakeTag<BVICCTextTag>(Bytes("abc")).GetText(), abc);  // without its final 0
  EXPECT_EQ(MakeTag<BVICCTextTag>(Bytes("abc\0x\0")).GetText(), abc);
  EXPECT_EQ(MakeTag<BVICCTextTag>(BVArray<u8>()).GetText(), "");

  EXPECT_EQ(MakeTag<BVCSEDTag>(Bytes("\0\0\0\x2"
                                     "\x8E\0"))
                .GetText(),
            "é");
  EXPECT_EQ(MakeTag<BVCSEDTag>(Bytes("\0\0\0\0")).GetText(), "");

  using Desc = BVICCDescriptionTag;
  EXPECT_EQ(MakeTag<Desc>(Bytes("\0\0\0\5abc\0\0")).GetText(), abc);
  EXPECT_EQ(MakeTag<Desc>(Bytes("\0\0\0\3a\xE9z\0\0\0\0\0\0\0\0")).GetText(), "aéz");
  EXPECT_EQ(MakeTag<Desc>(Bytes("\0\0\0\1a\0\0\0\0\0\0\0\2\x4\x10\0\0")).GetText(), "А");
  EXPECT_EQ(MakeTag<Desc>(Bytes("\0\0\0\1a\0\0\0\0\0\0\0\1\0\0")).GetText(), "a");
  const Desc utf8 = MakeTag<Desc>(Bytes("\0\0\0\7\xC5\x81\xC3\xB3z\0\0"));
  EXPECT_EQ(utf8.GetText(), "Łóz");
  EXPECT_EQ(utf8.GetFormerText(), "Å\u0081Ã³z");
  // A Unicode part that is cut short does not count; an ASCII part must be whole.
  EXPECT_EQ(MakeTag<Desc>(Bytes("\0\0\0\1a\0\0\0\0\x80\0\0\1\0z")).GetText(), "a");
  EXPECT_ERROR(31, MakeTag<Desc>(Bytes("\0\0\0\1")).GetText());
  EXPECT_ERROR(31, MakeTag<Desc>(Bytes("\0\0\0\4abc")).GetText());
  EXPECT_ERROR(31, MakeTag<Desc>(Bytes("\xFF\xFF\xFF\xFC"
                                       "abcd"))
                       .GetText());

  const BVArray<u8> local = Bytes(
      "\0\0\0\1\0\0\0\x0C"
      "enUS\0\0\0\2\0\0\0\x1C\0z");
  EXPECT_EQ(MakeTag<BVICCMLUCTag>(local).GetText(), "z");
  const char* const languages[][2] = {
      {"arXMenGBenUS", "c"}, {"arXMenGBdeDE", "b"}, {"arXMdeDEfrFR", "a"}};
  for (const auto& [codes, text] : languages) {
    BVArray<u8> many = Bytes("\0\0\0\3\0\0\0\x0C");
    for (u8 i = 0; i < 3; ++i) {
      for (i32 k = 0; k < 4; ++k) many.Add(static_cast<u8>(codes[4 * i + k]));
      for (const u8 byte : {0, 0, 0, 2, 0, 0, 0, 52 + 2 * i}) many.Add(byte);
    }
    for (const u8 letter : {'a', 'b', 'c'}) {
      many.Add(0);
      many.Add(letter);
    }
    EXPECT_EQ(MakeTag<BVICCMLUCTag>(many).GetText(), text) << codes;
    EXPECT_EQ(MakeTag<BVICCMLUCTag>(many).GetFormerText(), "a");
  }
  for (const auto& [position, value] : {std::pair(0, 0u),
                                        {0, 0x80000000u},
                                        {0, 0x15555555u},
                                        {12, 4u},
                                        {16, 7u},
                                        {16, 0xFFFFFFFFu}}) {
    BVArray<u8> bad = local;
    WriteU32(bad.GetBuffer() + position, value);
    EXPECT_ERROR(31, MakeTag<BVICCMLUCTag>(bad).GetText()) << position << " " << value;
  }
}

TEST(ICCTag, TextsAreWritten) {
  for (const char* text : {"", "plain", "Grün & Weiß", "日本 😀"}) {
    for (const u32 type : {FourCC("text"), FourCC("desc"), FourCC("mluc")}) {
      const BVPtr<BVICCTag> tag = CreateICCTag(type, FourCC("test"));
      tag->SetText(text);
      EXPECT_EQ(tag->GetSummary(), text);
    }
  }
  const BVString longText(std::string(70, 'x').c_str());
  BVICCDescriptionTag tag;
  tag.SetText(longText);
  const BVArray<u8> data = tag.GetData();
  ASSERT_EQ(data.GetCount(), 71 + 2 * 71 + 82);
  EXPECT_EQ(data[3], 71);
  EXPECT_EQ(data[4 + 71 + 7], 71);
  EXPECT_EQ(data[4 + 71 + 8 + 142 + 2], 67);
  EXPECT_ERROR(1, BVCSEDTag().SetText("text"));
}

TEST(ICCTag, SummariesAreShort) {
  const auto summary = [](i32 length, const char* end) {
    BVICCTextTag tag;
    tag.SetText(BVString((std::string(static_cast<u32>(length), 'x') + end).c_str()));
    return tag.GetSummary();
  };
  EXPECT_EQ(summary(300, "").GetLength(), 259);
  EXPECT_EQ(summary(254, "").GetLength(), 254);
  EXPECT_EQ(summary(3, "\r\nmore"), "xxx ...");
}

TEST(ICCTag, Numbers) {
  BVICCXYZTag white(FourCC("wtpt"));
  white.SetXYZ(BVVector(3, kColorXYZ, 0.9642, 1.0, 0.8249));
  EXPECT_EQ(white.GetSummary(), "XYZ = 96.42 100.00 82.49");
  white.SetText("0.5 1 0.25");
  EXPECT_EQ(white.GetXYZ(), BVVector(3, kColorXYZ, 0.5, 1, 0.25));
  EXPECT_ERROR(31, MakeTag<BVICCXYZTag>(BVArray<u8>(11)).GetXYZ());

  BVChromaticAdaptationTag adaptation;
  EXPECT_TRUE(adaptation.GetMatrix().IsIdentity(0));
  BVMatrix matrix;
  matrix.SetValues(3, 3, 1, 0.5, 0, 0, 2, 0, 0, 0, 40000);
  adaptation.SetMatrix(matrix);
  matrix.At(2, 2) = 0x7FFFFFFF / 65536.0;  // the highest there is
  EXPECT_EQ(adaptation.GetMatrix(), matrix);
  EXPECT_ERROR(23, adaptation.SetMatrix(BVMatrix(3, 4)));
  adaptation.SetData(BVArray<u8>(35));
  EXPECT_ERROR(31, adaptation.GetMatrix());
}

TEST(ICCTag, Curves) {
  using Curve = BVICCCurveTag;
  EXPECT_EQ(MakeTag<Curve>(Bytes("\0\0\0\0")).GetCurve().GetDim(), 0);
  EXPECT_EQ(MakeTag<Curve>(Bytes("\0\0\0\1\2\x33")).GetCurve(5, 9), BVVector::Of(2.19921875));
  EXPECT_EQ(MakeTag<Curve>(Bytes("\0\0\0\1\0\0")).GetCurve(), BVVector::Of(1));
  EXPECT_EQ(MakeTag<Curve>(Bytes("\0\0\0\2\0\0\xFF\xFF")).GetCurve(5, 9), BVVector::Of(5, 9));
  EXPECT_ERROR(33, Curve().GetCurve());
  EXPECT_ERROR(31, MakeTag<Curve>(Bytes("\0\0\0")).GetCurve());
  EXPECT_ERROR(31, MakeTag<Curve>(Bytes("\0\0\0\2\0\0\xFF")).GetCurve());
  EXPECT_ERROR(31, MakeTag<Curve>(Bytes("\x80\0\0\0\0\0")).GetCurve());

  i32 type = 0;
  using Parametric = BVICCParametricCurveTag;
  EXPECT_EQ(MakeTag<Parametric>(Bytes("\0\0\0\0\0\2\x80\0")).GetParameters(type),
            BVVector::Of(2.5));
  EXPECT_ERROR(33, Parametric().GetParameters(type));
  EXPECT_ERROR(31, MakeTag<Parametric>(Bytes("\0\1\0\0\0\2\x80\0")).GetParameters(type));
  EXPECT_ERROR(3, MakeTag<Parametric>(Bytes("\0\5\0\0\0\2\x80\0")).GetParameters(type));
}

TEST(ICCTag, Colorants) {
  BVColorantTableTag tag;
  EXPECT_EQ(tag.GetSize(), 12u);
  tag.SetCount(2);
  tag.SetName(0, "Gold");
  tag.SetName(1, std::string(40, 'x').c_str());
  tag.SetColor(1, BVVector(3, kColorLab, 50, 64, -200));
  EXPECT_EQ(tag.GetName(1), std::string(32, 'x').c_str());
  EXPECT_EQ(tag.FindName("Gold"), 0);
  EXPECT_EQ(tag.FindName("gold"), -1);
  const BVVector lab = tag.GetColor(1, 0);
  EXPECT_NEAR(lab[0], 50, 0.001);
  EXPECT_NEAR(lab[1], 64, 0.003);
  EXPECT_EQ(lab[2], -128);
  EXPECT_ERROR(7, tag.GetName(2));
  EXPECT_ERROR(7, tag.SetColor(-1, lab));
  tag.SetData(Bytes("\0\0\0\1short"));
  EXPECT_ERROR(31, tag.GetCount());
}

TEST(ICCTag, NamedColors) {
  const BVICCProfileBasic profile = ParseProfile(ReadTestProfile("colors"));
  auto* tag = BVCast<BVNamedColor2TypeTag>(profile.FindTag(FourCC("ncl2")));
  ASSERT_TRUE(tag);
  const BVArray<BVICCNamedColor> colors = tag->GetColors();
  ASSERT_EQ(colors.GetCount(), 2);
  EXPECT_EQ(colors[0].name, "My_Red_1_C");
  EXPECT_EQ(colors[0].device.GetType(), kColorCMYK);
  EXPECT_EQ(colors[0].device[1], 100);
  EXPECT_NEAR(colors[0].pcs[1], 64, 0.003);
  EXPECT_NEAR(colors[1].pcs[0], 100, 1e-9);

  const BVPtr<BVICCTag> clone = tag->Clone();
  const BVArray<u8> before = tag->GetData();
  tag->SetColors(colors);
  const BVArray<BVICCNamedColor> again = tag->GetColors();
  for (i32 i = 0; i < 2; ++i) {
    EXPECT_EQ(again[i].name, colors[i].name);
    EXPECT_EQ(again[i].pcs, colors[i].pcs);
    EXPECT_EQ(again[i].device, colors[i].device);
  }
  EXPECT_EQ(BVCast<BVNamedColor2TypeTag>(clone.Get())->GetColors()[0].device, colors[0].device);

  // A count of channels that makes a record as long as 0 in 32 bits.
  BVArray<u8> bad = before;
  WriteU32(bad.GetBuffer() + 8, 0x7FFFFFED);
  tag->SetData(bad);
  EXPECT_EQ(tag->GetColors().GetCount(), 0);
  EXPECT_ERROR(3, tag->SetColorSpaces(kColorRGB, kColorCMYK));
}

TEST(ICCTag, NamedColorsFromTheirText) {
  BVICCProfileBasic profile = ParseProfile(ReadTestProfile("colors"));
  BVICCTag* tag = profile.FindTag(FourCC("ncl2"));
  BVBuffer text;
  BVXStream stream(&text);
  tag->Dump(stream);
  BVNamedColor2TypeTag again(FourCC("ncl2"));
  again.SetColorSpaces(kColorCMYK, kColorLab);
  again.SetText(text.GetString());
  const auto colors = BVCast<BVNamedColor2TypeTag>(tag)->GetColors(), copies = again.GetColors();
  ASSERT_EQ(copies.GetCount(), colors.GetCount());
  for (i32 i = 0; i < colors.GetCount(); ++i) {
    EXPECT_EQ(copies[i].name, colors[i].name);
    EXPECT_LT(Distance(copies[i].device, colors[i].device), 0.01);
    EXPECT_LT(Distance(copies[i].pcs, colors[i].pcs), 0.01);
  }
}

TEST(ICCTag, SequenceOfProfiles) {
  BVICCSequenceIdentifierTag tag;
  EXPECT_EQ(tag.GetSize(), 12u);
  BVICCProfileBasic profile = ParseProfile(ReadTestProfile("version4"));
  const u8 id[16] = {1, 2, 3};
  profile.SetProfileID(id);
  tag.AddProfile(profile);
  profile = BVICCProfileBasic();
  profile.SetName("only a name");
  tag.AddProfile(profile);
  for (i32 i = 0; i < 10; ++i) tag.AddDescription("abc");
  const auto records = tag.GetRecords();
  ASSERT_EQ(records.GetCount(), 12);
  EXPECT_EQ(std::memcmp(records[0].profileID, id, 16), 0);
  EXPECT_EQ(records[0].description->GetText(), "Device");
  EXPECT_EQ(records[1].description->GetText(), "only a name");
  EXPECT_EQ(records[11].description->GetText(), "abc");

  // All records at one place, or one outside the data.
  BVArray<u8> data = tag.GetData();
  for (i32 i = 0; i < 12; ++i) {
    WriteU32(data.GetBuffer() + 4 + 8 * i, 100);
    WriteU32(data.GetBuffer() + 8 + 8 * i, 500);
  }
  tag.SetData(data);
  EXPECT_ERROR(31, tag.GetRecords());
  tag.SetData(Bytes("\0\0\0\1\xFF\xFF\xFF\xFF\0\0\0\x18"));
  EXPECT_ERROR(31, tag.GetRecords());
}

TEST(ICCTag, TablesAsText) {
  for (const u32 type : {FourCC("mft1"), FourCC("mft2")}) {
    BVICCLutTag tag(FourCC("A2B0"), type);
    EXPECT_EQ(tag.GetSummary(), "Input: 0, Output: 0, LUT: 0 points");
    tag.SetShape({2, 3, 4, 5, 6});
    BVMatrix matrix;
    matrix.SetValues(3, 3, 1, 0.5, 0, 0, 1, 0, 0, 0, 0.25);
    tag.SetMatrix(matrix);
    const i32 counts[] = {2 * tag.GetShape().inputEntries, 3 * 16,
                          3 * tag.GetShape().outputEntries};
    for (i32 table = 0; table < 3; ++table) {
      void* samples = tag.EditTable(static_cast<BVICCLutTag::Table>(table));
      for (i32 i = 0; i < counts[table]; ++i) {
        const i32 value = 10007 * (i + table + 1);
        if (type == FourCC("mft1")) {
          static_cast<u8*>(samples)[i] = static_cast<u8>(value);
        } else {
          static_cast<u16*>(samples)[i] = static_cast<u16>(value);
        }
      }
    }
    BVICCLutTag copy(FourCC("A2B0"), type);
    copy.SetText(Dump(tag));
    EXPECT_TRUE(copy.IsSameData(tag));

    // Single values can be set, in the range of the samples; a change leaves clones alone.
    const BVPtr<BVICCTag> clone = copy.Clone();
    copy.SetText("nonsense\n0\t1\t2\nInputCurves:\n4\t70000\t-3\nno entry\n1\t2\n");
    EXPECT_TRUE(clone->IsSameData(tag));
    const BVString line = type == FourCC("mft1") ? "\n4\t255\t0\n" : "\n4\t65535\t0\n";
    EXPECT_GE(Dump(copy).Find(line), 0);
    EXPECT_ERROR(7, copy.SetText("InputCurves:\n256\t0\t0\n"));
    EXPECT_ERROR(7, copy.SetText("LUT:\n16\t0\t0\t0\t0\t0\n"));
    EXPECT_ERROR(3, copy.SetText("Grid size:\t255\nInput channels:\t16\nLUT:\n"));
  }
}

// Samples are kept in the byte order of this machine, and files never see that.
TEST(ICCTag, SamplesAreReadyForUse) {
  const BVICCProfileBasic profile = ParseProfile(ReadTestProfile("printer"));
  auto* tag = BVCast<BVICCLutTag>(profile.FindTag(FourCC("A2B0")));
  const auto* other = BVCast<BVICCLutTag>(profile.FindTag(FourCC("A2B1")));
  EXPECT_EQ(tag->GetTable(BVICCLutTag::kGrid), other->GetTable(BVICCLutTag::kGrid));  // no copy
  const u16* grid = static_cast<const u16*>(tag->GetTable(BVICCLutTag::kGrid));
  EXPECT_EQ(grid[2], 2000);
  static_cast<u16*>(tag->EditTable(BVICCLutTag::kGrid))[2] = 0x1234;
  EXPECT_EQ(ReadU16(tag->GetData().GetData() + 44 + 24 + 4), 0x1234);
  EXPECT_EQ(static_cast<const u16*>(other->GetTable(BVICCLutTag::kGrid))[2], 2000);

  const BVICCProfileBasic version4 = ParseProfile(ReadTestProfile("version4"));
  auto* elements = BVCast<BVICC4LutTag>(version4.FindTag(FourCC("A2B0")));
  const BVArray<u8> before = elements->GetData();
  reinterpret_cast<u16*>(elements->EditGrid().GetData())[35] = 0x1234;
  const BVArray<u8> after = elements->GetData();
  i32 changed = 0;
  for (i32 i = 0; i < after.GetCount(); ++i) changed += before[i] != after[i];
  EXPECT_EQ(changed, 2);
  EXPECT_EQ(reinterpret_cast<const u16*>(elements->GetGrid().GetData())[35], 0x1234);
}

TEST(ICCTag, TablesThatAreNotThere) {
  const BVArray<u8> good =
      ParseProfile(ReadTestProfile("printer")).FindTag(FourCC("A2B0"))->GetData();
  BVICCLutTag tag;
  for (const auto& [position, value] :
       {std::pair(0, 0), {0, 5}, {0, 255}, {1, 0}, {1, 4}, {2, 1}, {2, 3}, {41, 4}, {43, 3}}) {
    BVArray<u8> bad = good;
    bad[position] = static_cast<u8>(value);
    tag.SetData(bad);
    EXPECT_ERROR(31, tag.GetShape()) << position << " " << value;
    EXPECT_EQ(std::memcmp(tag.GetData().GetData(), bad.GetData(), 60), 0);  // kept as it is
  }
}

}  // namespace
