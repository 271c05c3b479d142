/*
 * Checks the reading and writing of swatch files, mostly in memory: a chart is written to bytes,
 * the bytes are read back, and names, colour types and values are compared. Stored sample files
 * serve as input too, and cut copies of them must provoke errors. Tolerances follow the formats:
 * ASE holds 32-bit floats, ACO 16-bit integers, so values from the latter may differ more.
 */
#include "chart/format/SwatchFiles.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"

namespace {

using Reader = void (*)(BVColorChart& chart, BVBuffer& file);
using Writer = void (*)(const BVColorChart& chart, BVStream* file);

BVColorChart ReadChart(const BVArray<u8>& bytes, Reader read) {
  BVBuffer file(bytes.GetData(), static_cast<u64>(bytes.GetCount()));
  BVColorChart chart;
  read(chart, file);
  return chart;
}

BVArray<u8> WriteChart(const BVColorChart& chart, Writer write) {
  BVBuffer file;
  write(chart, &file);
  return file.GetBytes();
}

BVArray<u8> ReadSeed(const char* name) {
  BVFile file(BVFileSpec((std::string(TINTORA_SOURCE_DIR "/tests/data/swatches/") + name).c_str()),
              BVFile::kRead);
  return file.ReadBytes();
}

// A patch without a name shows as "-", so that a lost name changes the text instead of going
// unnoticed. The first data set gives the count, whatever its type.
BVString GetNames(const BVColorChart& chart) {
  BVString names;
  for (i32 i = 0; i < chart.GetDataAt(0).GetCols(); ++i) {
    if (i > 0) names += " ";
    names += chart.GetSampleInfo(BVChartInfo::kSampleName, i, "-");
  }
  return names;
}

// With a row length of 2, patch i belongs to group i % 2, so the groups stand side by side and
// their names come out interleaved. Patch 0 is the first of Licht, patch 1 the first of Druck, and
// patch 3, magenta, the second of Druck.
TEST(SwatchFiles, GroupsBecomeLines) {
  const BVColorChart chart = ReadChart(ReadSeed("groups.ase"), ReadASESwatches);
  const BVMatrix data = chart.GetData(kColorRGB);
  ASSERT_EQ(data.GetCols(), 6);
  EXPECT_EQ(GetNames(chart), "Rot Cyan Grün Magenta Blau Gelb");
  EXPECT_EQ(data.GetColumn(0), BVVector(3, kColorRGB, 255, 0, 0));
  EXPECT_EQ(data.GetColumn(3), BVVector(3, kColorRGB, 255, 0, 255));
  EXPECT_EQ(chart.GetInfoValue(BVChartInfo::kRowLength), "2");
  EXPECT_EQ(chart.GetSampleInfo(BVChartInfo::kSwatchGroup, 0), "Licht");
  EXPECT_EQ(chart.GetSampleInfo(BVChartInfo::kSwatchGroup, 1), "Druck");
}

TEST(SwatchFiles, NamesEndInOneZero) {
  BVColorChart chart(BVMatrix(3, 1, kColorRGB), BVMatrix());
  chart.SetSampleInfo(BVChartInfo::kSampleName, 0, "Red");
  const BVArray<u8> bytes = WriteChart(chart, WriteASESwatches);
  // Behind the head of the file and that of the block: a length, the name, and its colour model.
  const u8 expected[] = {0, 4, 0, 'R', 0, 'e', 0, 'd', 0, 0, 'R', 'G', 'B', ' '};
  // The 18 bytes are 12 of file head and 6 of block head. The 14 behind them are 2 + 4 * 2 + 4,
  // since the length counts the closing zero as well. The size is asserted first because
  // std::equal reads all 14 bytes unchecked.
  ASSERT_GE(bytes.GetCount(), 18 + 14);
  EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), bytes.GetData() + 18));
}

TEST(SwatchFiles, ColorsOfSeveralTypesBecomeLab) {
  // CMYK, Lab, gray and RGB, without groups, with a block of an unknown type between them.
  const BVColorChart chart = ReadChart(ReadSeed("mixed.ase"), ReadASESwatches);
  const BVMatrix data = chart.GetData(kColorLab);
  ASSERT_EQ(data.GetCols(), 4);
  EXPECT_EQ(GetNames(chart), "White Lab Black Red");
  EXPECT_FALSE(chart.GetInfo().HasValue("LGOROWLENGTH"));
  EXPECT_NEAR(data.Get(0, 0), 100, 0.1);
  EXPECT_EQ(data.GetColumn(1), BVVector(3, kColorLab, 50, 20, -30));
  EXPECT_NEAR(data.Get(0, 2), 0, 0.1);
  EXPECT_NEAR(data.Get(1, 3), 80, 5);

  const BVColorChart swatches = ReadChart(ReadSeed("mixed.aco"), ReadACOSwatches);
  ASSERT_EQ(swatches.GetData(kColorLab).GetCols(), 2);
  EXPECT_EQ(GetNames(swatches), "Lab Red");  // a colour of an ink maker has gone with its name
}

TEST(SwatchFiles, ConvertedOnesKeepTheirInks) {
  const BVColorChart chart = ReadChart(ReadSeed("mixed.ase"), ReadASESwatches);
  const auto getOwn = [](const BVColorChart& swatches) {
    const auto* const source = BVCast<BVSwatchColors>(swatches.GetSource());
    return source ? source->colors : BVArray<BVVector>();
  };
  const BVArray<BVVector> own = getOwn(chart);
  ASSERT_EQ(own.GetCount(), 4);
  const BVColorChart results[] = {ReadChart(WriteChart(chart, WriteASESwatches), ReadASESwatches),
                                  ReadChart(WriteChart(chart, WriteACOSwatches), ReadACOSwatches)};
  for (const BVColorChart& result : results) {
    EXPECT_EQ(GetNames(result), GetNames(chart));
    const BVArray<BVVector> colors = getOwn(result);
    ASSERT_EQ(colors.GetCount(), 4);
    for (i32 i = 0; i < 4; ++i) {
      ASSERT_EQ(colors.GetAt(i).GetType(), own.GetAt(i).GetType()) << i;
      EXPECT_LT(Distance(colors.GetAt(i), own.GetAt(i)), 0.01) << i;
    }
  }

  // Colours that somebody has changed since are those that count.
  BVColorChart changed = chart;
  // Once the Lab values are halved, the writer has to take them and not the kept colours: 50, 20,
  // -30 comes back as 25, 10, -15. The file then has a single type, so nothing stands beside the
  // chart read from it.
  changed.SetData(chart.GetData(kColorLab) * 0.5, BVColorChart::kReplaceClass);
  const BVColorChart result = ReadChart(WriteChart(changed, WriteASESwatches), ReadASESwatches);
  EXPECT_EQ(getOwn(result).GetCount(), 0);
  EXPECT_EQ(result.GetData(kColorLab).GetColumn(1), BVVector(3, kColorLab, 25, 10, -15));
}

TEST(SwatchFiles, NothingIsLostOnTheWay) {
  const u32 kTypes[] = {kColorRGB, kColorCMYK, kColorLab};
  for (const u32 type : kTypes) {
    BVMatrix data(BVColors::GetChannelCount(type), 3, type);
    for (i32 row = 0; row < data.GetRows(); ++row) {
      for (i32 col = 0; col < 3; ++col) data.At(row, col) = 10 * row + 25 * col + 5;
    }
    BVColorChart chart;
    chart.SetData(data, 0);
    // Patch 0 has only an ID, patch 1 only a name, patch 2 neither. Through ASE the ID and then
    // the colour as text step in; through ACO both come back as COLOR_ and their index, and the
    // quotes are gone. The clef needs a surrogate pair in UTF-16.
    chart.SetSampleInfo(BVChartInfo::kSampleID, 0, "A1");
    chart.SetSampleInfo(BVChartInfo::kSampleName, 1, "\"Schöne Farbe 𝄞\"");

    BVColorChart read = ReadChart(WriteChart(chart, WriteASESwatches), ReadASESwatches);
    EXPECT_EQ(read.GetSampleInfo(BVChartInfo::kSampleName, 0), "A1");
    EXPECT_EQ(read.GetSampleInfo(BVChartInfo::kSampleName, 1), "\"Schöne Farbe 𝄞\"");
    EXPECT_EQ(read.GetSampleInfo(BVChartInfo::kSampleName, 2),
              BVColors::ColorToString(data.GetColumn(2)));
    ASSERT_EQ(read.GetDataAt(0).GetType(), type);
    EXPECT_LT((read.GetDataAt(0) - data).GetNorm(), 1e-4);

    read = ReadChart(WriteChart(chart, WriteACOSwatches), ReadACOSwatches);
    EXPECT_EQ(GetNames(read), "COLOR_0 Schöne Farbe 𝄞 COLOR_2");
    ASSERT_EQ(read.GetDataAt(0).GetType(), type);
    EXPECT_LT((read.GetDataAt(0) - data).GetNorm(), 0.01);
  }
}

TEST(SwatchFiles, OldListsHaveNoNames) {
  BVColorChart chart;
  chart.SetData(BVMatrix(3, 2, kColorXYZ), 0);
  BVArray<u8> bytes = WriteChart(chart, WriteACOSwatches);
  // Keeps the first list alone: 4 bytes for version and count, then 10 for each of the two
  // colours, which are a colour space and four values of 16 bits.
  bytes.SetSize(4 + 2 * 10);
  const BVColorChart read = ReadChart(bytes, ReadACOSwatches);
  EXPECT_EQ(read.GetData(kColorLab).GetCols(), 2);
  EXPECT_EQ(GetNames(read), "- -");
}

TEST(SwatchFiles, CutFilesAreRefused) {
  const struct {
    const char* name;
    Reader read;
  } kFiles[] = {{"groups.ase", ReadASESwatches}, {"mixed.aco", ReadACOSwatches}};
  for (const auto& [name, read] : kFiles) {
    const BVArray<u8> whole = ReadSeed(name);
    // The sizes left out below are complete files. 34 is 4 + 3 * 10, the first list with three
    // colours, and one byte more cannot hold the version of a second list. In the ASE file the
    // last 4 bytes are the length of the block that closes the group.
    for (i32 size = 0; size < whole.GetCount(); ++size) {
      // The list of colours without their names is whole in itself.
      if (read == ReadACOSwatches && (size == 34 || size == 35)) continue;
      // So is a last group whose end lacks its length.
      if (read == ReadASESwatches && size == whole.GetCount() - 4) continue;
      const BVArray<u8> cut(whole.GetData(), size);
      EXPECT_ERROR(BVError::FormatErr, ReadChart(cut, read)) << name << " " << size;
    }
  }
  EXPECT_ERROR(BVError::IndexError, WriteChart(BVColorChart(), WriteASESwatches));
  BVColorChart many;
  // One more than a 16-bit count can hold.
  many.SetData(BVMatrix(1, 65536, kColorGray), 0);
  EXPECT_ERROR(BVError::ArgErr, WriteChart(many, WriteACOSwatches));
}

using SwatchFilesOnDisk = TestFolder;

TEST_F(SwatchFilesOnDisk, KindFollowsTheName) {
  BVColorChart chart;
  chart.SetData(BVMatrix(4, 2, kColorCMYK), 0);
  for (const char* name : {"a.ase", "a.aco"}) {
    const BVFileSpec file((folder + name).c_str());
    // No format is passed here, so the ending of the name has to select the writer.
    chart.SaveFile(file);
    BVColorChart read;
    read.LoadFile(file);
    EXPECT_EQ(read.GetData(kClassDevice), chart.GetData(kClassDevice));
  }
}

}  // namespace
