/*
 * Checks that BVCxFReader finds a CxF document inside an ICC profile, and that a broken document
 * or one under another signature counts as no CxF file. Each case writes a new profile over the
 * same temporary file.
 */
#include <filesystem>
#include <gtest/gtest.h>

#include "chart/format/CxFReader.h"
#include "chart/model/ColorChart.h"
#include "color/space/ColorTypes.h"
#include "icc/profile/ICCProfileBasic.h"

namespace {

TEST(CxFReader, ADocumentInAProfileIsFound) {
  constexpr char kDocument[] =
      "<CxF><Resources><ObjectCollection><Object Id='a'><ColorValues><ColorCIELab><L>50</L><A>1</A>"
      "<B>2</B></ColorCIELab></ColorValues></Object></ObjectCollection></Resources></CxF>";
  const struct {
    u32 signature;
    const char* text;
    i32 state;
  } kCases[] = {
      {FourCC("CxF "), kDocument, BVCxFReader::kNoError},
      {FourCC("CxF "), "<CxF><Resources>", BVCxFReader::kNoCxFFile},
      {FourCC("abcd"), kDocument, BVCxFReader::kNoCxFFile},
  };
  char path[] = "/tmp/tintora-XXXXXX.icc";
  // The suffix of 4 characters keeps ".icc" at the end. The name is filled into the array itself,
  // and the open descriptor is not needed.
  close(mkstemps(path, 4));
  for (const auto& [signature, text, state] : kCases) {
    BVICCProfileBasic profile;
    const BVPtr<BVICCTag> tag = BVNew<BVICCTag>(signature, FourCC("utf8"));
    tag->SetTextData(text);
    profile.AddTag(tag);
    profile.WriteFile(BVFileSpec(path));
    const BVCxFReader reader(BVFileSpec(path), true);  // without an error, though it is asked for
    EXPECT_EQ(reader.GetState(), state);
    EXPECT_EQ(reader.HasObjects(), state == BVCxFReader::kNoError);
    // The flag serves as the number of columns: one colour if the document was read, else none,
    // and no error.
    EXPECT_EQ(BVColorChart(BVFileSpec(path)).GetData(kColorLab).GetCols(), reader.HasObjects());
  }
  std::filesystem::remove(path);
}

}  // namespace
