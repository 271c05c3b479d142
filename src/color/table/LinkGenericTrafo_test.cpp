#include "color/table/LinkGenericTrafo.h"

#include <atomic>
#include <cmath>
#include <filesystem>
#include <random>
#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/io/FileSpec.h"
#include "base/io/Stream.h"
#include "base/platform/Platform_test.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/TrafoList.h"

namespace {

BVVector Color(u32 type, double a, double b, double c, double d = 0) {
  return BVVector(type == kColorCMYK ? 4 : 3, type, a, b, c, d);
}

// From a display with tone curves to a press, smooth and without ink limits.
class PressTrafo : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 4; }
  u32 GetSrcType() const override { return kColorRGB; }
  u32 GetDstType(u32) const override { return kColorCMYK; }
  BVVector Apply(const BVVector& in) override {
    ++applied;
    const double c = 1 - in[0] / 255, m = 1 - in[1] / 255, y = 1 - in[2] / 255, k = c * m * y;
    return BVVector(4, kColorCMYK, 100 * (c - k / 2), 100 * (m - k / 2), 100 * (y - k / 2),
                    100 * k);
  }
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  static inline std::atomic<i32> applied = 0;
};

BVPtr<BVTrafoList> NewChain() {
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorRGB);
  curves->SetGamma(1.4);
  const BVPtr<BVColorLinearization> gains = BVNew<BVColorLinearization>(kColorCMYK);
  gains->SetGamma(0.8);
  return BVNew<BVTrafoList>(
      std::initializer_list<BVPtr<BVTrafo>>{curves, BVNew<PressTrafo>(), gains});
}

BVPtr<BVLinkGenericTrafo> NewLink(BVTrafo* trafo, i32 gridSize = 0, u32 options = 0) {
  const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(trafo, gridSize, options);
  return link;
}

std::vector<u8> RandomPixels(u64 count) {
  std::mt19937 random(3);
  std::vector<u8> pixels(count);
  for (u8& sample : pixels) sample = static_cast<u8>(random());
  return pixels;
}

std::vector<u8> ConvertPixels(BVLinkGenericTrafo& link, const std::vector<u8>& pixels) {
  std::vector<u8> result(pixels.size() / 3 * 4);
  link.Convert8(static_cast<i32>(pixels.size() / 3), 1, pixels.data(), result.data(), 0, 0);
  return result;
}

BVArray<u8> Save(BVLinkGenericTrafo& link) {
  BVBuffer buffer;
  link.SaveToStream(&buffer);
  return buffer.GetBytes();
}

void Load(BVLinkGenericTrafo& link, const BVArray<u8>& bytes) {
  BVBuffer buffer(bytes.GetData(), static_cast<u64>(bytes.GetCount()));
  link.LoadFromStream(&buffer);
}

TEST(LinkGenericTrafo, GivesWhatTheChainGives) {
  const BVPtr<BVTrafoList> chain = NewChain();
  const BVPtr<BVLinkGenericTrafo> link = NewLink(chain.Get(), 17);
  EXPECT_EQ(link->GetDstType(0), kColorCMYK);
  std::mt19937 random(1);
  for (const auto& [precision, tolerance] :
       {std::pair<u32, double>{16, 0.3}, {816, 0.8}, {8, 1.0}}) {
    link->SetPrecision(precision);
    for (i32 i = 0; i < 300; ++i) {
      const BVVector rgb =
          Color(kColorRGB, static_cast<double>(random() % 256), static_cast<double>(random() % 256),
                static_cast<double>(random() % 256));
      const BVVector cmyk = link->Apply(rgb);
      EXPECT_LT(MaxDistance(cmyk, chain->Apply(rgb)), tolerance) << precision;
      const double step = cmyk[0] * 2.55;
      EXPECT_TRUE(precision != 8 || std::fabs(step - std::round(step)) < 1e-9);
    }
  }
  link->SetPrecision(16);
  BVMatrix colors(3, 500, kColorRGB);
  for (i32 i = 0; i < 1500; ++i) colors.GetBuffer()[i] = static_cast<double>(random() % 256);
  const BVMatrix results = link->ApplyMatrix(colors);
  for (i32 i = 0; i < 500; ++i) {
    ASSERT_EQ(results.GetColumn(i), link->Apply(colors.GetColumn(i)));
  }
  EXPECT_ERROR(BVError::DimMismatch, link->Apply(BVVector(4)));
  EXPECT_ERROR(BVError::ArgErr, link->SetTrafo(nullptr));
}

TEST(LinkGenericTrafo, KeepsGraysOfLabNeutralIn8Bits) {
  // The 8-bit code of a = 0 is not the upper byte of a value that repeats it.
  class Plain : public BVDefaultColorTrafo {
   public:
    using BVDefaultColorTrafo::BVDefaultColorTrafo;
    u32 GetParam(u32 index) override { return index == kLinkCurve ? 0 : kNotSet; }
  };
  const BVPtr<BVLinkGenericTrafo> link = NewLink(BVNew<Plain>(kColorLab, kColorRGB).Get(), 33);
  const u8 lab[] = {128, 128, 128};
  u8 rgb[3];
  link->Convert8(1, 1, lab, rgb, 0, 0);
  EXPECT_LE(std::abs(rgb[0] - rgb[1]), 1);
  EXPECT_LE(std::abs(rgb[1] - rgb[2]), 1);
}

TEST(LinkGenericTrafo, FillsNodesWhenThreadsNeedThem) {
  const std::vector<u8> pixels = RandomPixels(3000);
  const BVPtr<BVTrafoList> chain = NewChain();
  const std::vector<u8> expected = ConvertPixels(*NewLink(chain.Get(), 17), pixels);

  const BVPtr<BVLinkGenericTrafo> link = NewLink(chain.Get(), 17, BVLinkGeneric::kOnDemand);
  PressTrafo::applied = 0;
  EXPECT_EQ(link->GetFilledCount(), 0);
  ConvertPixels(*link, {10, 20, 40});
  EXPECT_EQ(link->GetFilledCount(), 4);
  EXPECT_EQ(PressTrafo::applied, 4);

  std::vector<std::thread> threads;
  std::atomic<i32> failures = 0;
  for (i32 i = 0; i < 4; ++i) {
    threads.emplace_back([&] { failures += ConvertPixels(*link, pixels) != expected; });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(failures, 0);
  EXPECT_EQ(PressTrafo::applied, link->GetFilledCount());

  // A copy goes on by itself, and the last node lets the chain go.
  const BVPtr<BVLinkGenericTrafo> copy = NewLink(link.Get(), 17);
  EXPECT_FALSE(copy->IsComplete());
  for (i32 i = 0; i < link->GetNodeCount(); ++i) link->GetGridValue(i);
  EXPECT_TRUE(link->IsComplete());
  EXPECT_EQ(ConvertPixels(*link, pixels), expected);
  EXPECT_FALSE(copy->IsComplete());
  EXPECT_EQ(ConvertPixels(*copy, pixels), expected);
  EXPECT_EQ(Save(*copy).GetCount(), Save(*link).GetCount());
  EXPECT_EQ(chain->GetRefCount(), 1u);
}

TEST(LinkGenericTrafo, PixelsFillOnlyWhatTheyNeed) {
  const BVPtr<BVTrafoList> chain = NewChain();
  const BVPtr<BVLinkGenericTrafo> link = NewLink(chain.Get(), 17, BVLinkGeneric::kOnDemand),
                                  full = NewLink(chain.Get(), 17);
  // More pixels than there are nodes, all in one corner of the grid.
  std::vector<u8> pixels = RandomPixels(90000);
  for (u8& sample : pixels) sample = static_cast<u8>(sample / 16);
  PressTrafo::applied = 0;
  for (i32 i = 0; i < 2; ++i) {
    EXPECT_EQ(ConvertPixels(*link, pixels), ConvertPixels(*full, pixels));
    EXPECT_LT(link->GetFilledCount(), 100);
    EXPECT_EQ(PressTrafo::applied, link->GetFilledCount());
  }
  pixels = RandomPixels(300000);
  EXPECT_EQ(ConvertPixels(*link, pixels), ConvertPixels(*full, pixels));
  EXPECT_TRUE(link->IsComplete());
  EXPECT_EQ(chain->GetRefCount(), 1u);
}

TEST(LinkGenericTrafo, CopiesLinksAlsoOntoOtherGridsAndThemselves) {
  const std::vector<u8> pixels = RandomPixels(3000);
  const BVPtr<BVLinkGenericTrafo> link = NewLink(NewChain().Get(), 17);
  const std::vector<u8> expected = ConvertPixels(*link, pixels);
  link->SetTrafo(link.Get(), 17);
  EXPECT_EQ(ConvertPixels(*link, pixels), expected);
  // Every second point of the finer grid is one of the coarser.
  link->SetTrafo(link.Get(), 33);
  EXPECT_EQ(link->GetGridPoints(), 33);
  const std::vector<u8> finer = ConvertPixels(*link, pixels);
  for (u64 i = 0; i < finer.size(); ++i) ASSERT_LE(std::abs(finer[i] - expected[i]), 1);
}

TEST(LinkGenericTrafo, KeepsTheOldTableWhenFillingFails) {
  class Cancel : public BVProgress {
   public:
    void SetProgress(double) override { BVRaise(BVError::Cancel, "Test", __LINE__); }
  };
  const std::vector<u8> pixels = RandomPixels(300);
  const BVPtr<BVLinkGenericTrafo> link = NewLink(NewChain().Get(), 9);
  const std::vector<u8> expected = ConvertPixels(*link, pixels);
  Cancel cancel;
  EXPECT_ERROR(BVError::Cancel, link->SetTrafo(BVNew<PressTrafo>().Get(), 17, 0, &cancel));
  EXPECT_ERROR(BVError::ArgErr, link->SetTrafo(BVNew<PressTrafo>().Get(), 66));
  EXPECT_EQ(ConvertPixels(*link, pixels), expected);
}

TEST(LinkGenericTrafo, CorrectsColours) {
  const BVPtr<BVLinkGenericTrafo> link = NewLink(NewChain().Get(), 9);
  const BVVector rgb = Color(kColorRGB, 100, 150, 70);
  const BVVector wanted = link->Apply(rgb) + Color(kColorCMYK, 3, -2, 1, 2);
  link->CorrectPoint(rgb, wanted);
  EXPECT_LT(MaxDistance(link->Apply(rgb), wanted), 0.2);
}

using LinkFiles = TestFolder;

TEST_F(LinkFiles, FilesGiveTheSameTable) {
  const std::vector<u8> pixels = RandomPixels(3000);
  const BVPtr<BVLinkGenericTrafo> link = NewLink(NewChain().Get(), 17),
                                  loaded = BVNew<BVLinkGenericTrafo>();
  const BVArray<u8> bytes = Save(*link);
  Load(*loaded, bytes);
  EXPECT_EQ(ConvertPixels(*loaded, pixels), ConvertPixels(*link, pixels));
  EXPECT_EQ(loaded->GetSrcType(), kColorRGB);
  const BVArray<u8> again = Save(*loaded);
  EXPECT_EQ(std::vector<u8>(again.begin(), again.end()),
            std::vector<u8>(bytes.begin(), bytes.end()));

  const std::string path = folder + "link";
  link->SaveToFile(BVFileSpec(path.c_str()));
  loaded->LoadFromFile(BVFileSpec(path.c_str()));
  EXPECT_EQ(std::filesystem::file_size(path), static_cast<u64>(bytes.GetCount()));
  // An empty link writes nothing, and leaves the file that is there.
  EXPECT_ERROR(BVError::PtrInvalid,
               BVNew<BVLinkGenericTrafo>()->SaveToFile(BVFileSpec(path.c_str())));
  EXPECT_EQ(std::filesystem::file_size(path), static_cast<u64>(bytes.GetCount()));
}

TEST(LinkGenericTrafo, ManyInksOnDemand) {
  constexpr i32 kPixels = 20000, kInks = 6;
  const BVPtr<BVTrafo> trafo = BVNew<BVDefaultColorTrafo>(FourCC("6CLR"), kColorCMYK);
  const BVPtr<BVLinkGenericTrafo> link = NewLink(trafo.Get(), 5, BVLinkGeneric::kOnDemand),
                                  full = NewLink(trafo.Get(), 5);
  std::vector<u8> pixels = RandomPixels(kPixels * kInks), expected(kPixels * 4);
  for (u64 i = 0; i < pixels.size(); ++i) pixels[i] = i % 6 > 3 ? 0 : pixels[i] / 2;
  full->Convert8(kPixels, 1, pixels.data(), expected.data(), 0, 0);
  link->Convert8(kPixels, 1, pixels.data(), pixels.data(), 0, 0);  // in place
  pixels.resize(expected.size());
  EXPECT_EQ(pixels, expected);
  EXPECT_LT(link->GetFilledCount(), link->GetNodeCount() / 8);
}

// Writers may leave tables that are switched off as they happen to be.
TEST(LinkGenericTrafo, UnusedTablesInFilesMeanNothing) {
  class Plain : public BVDefaultColorTrafo {
   public:
    using BVDefaultColorTrafo::BVDefaultColorTrafo;
    u32 GetParam(u32 index) override { return index == kLinkCurve ? 0 : kNotSet; }
  };
  const std::vector<u8> pixels = RandomPixels(3000);
  for (const u32 type : {kColorRGB, kColorLab}) {
    const BVPtr<BVLinkGenericTrafo> link = NewLink(BVNew<Plain>(type, kColorCMYK).Get(), 17);
    const BVArray<u8> bytes = Save(*link);
    constexpr i32 kHead = 32, kInputs = 3 * (4096 + 256) * 2, kOutputs = 4 * 4096 * 3;
    for (const i32 noise : {0, 1}) {
      BVArray<u8> file = bytes;
      u8* x = file.GetBuffer() + kHead;
      for (i32 i = 0; i < kInputs; ++i) x[i] = static_cast<u8>(noise * i * 7);
      x += kInputs + 4;
      for (i32 i = 0; i < kOutputs; ++i) x[i] = static_cast<u8>(noise * i * 11);
      const BVPtr<BVLinkGenericTrafo> loaded = BVNew<BVLinkGenericTrafo>();
      Load(*loaded, file);
      EXPECT_EQ(ConvertPixels(*loaded, pixels), ConvertPixels(*link, pixels)) << noise;
      for (const u32 precision : {8u, 16u, 816u}) {
        loaded->SetPrecision(precision);
        link->SetPrecision(precision);
        const BVVector color = Color(type, 60, 20, 70);
        EXPECT_EQ(loaded->Apply(color), link->Apply(color)) << precision;
      }
    }
  }
}

TEST(LinkGenericTrafo, RefusesDamagedFilesAndKeepsItsTable) {
  const std::vector<u8> pixels = RandomPixels(300);
  const BVPtr<BVLinkGenericTrafo> link = NewLink(NewChain().Get(), 5);
  const std::vector<u8> expected = ConvertPixels(*link, pixels);
  const BVArray<u8> bytes = Save(*link);
  const struct {
    i32 position;
    u32 value;
    i32 code;
  } kCases[] = {
      {0, FourCC("BNGL"), BVError::FormatErr},
      {4, 0, BVError::FormatErr},
      {8, 66, BVError::FormatErr},
      {8, 1, BVError::FormatErr},
      {8, 0xFFFFFFFD, BVError::FormatErr},
      {8, 65, BVError::FormatErr},
      {12, 17, BVError::ArgErr},
      {12, 0, BVError::ArgErr},
      {12, 16, BVError::FormatErr},
      {16, 37, BVError::ArgErr},
      {28, 4095, BVError::FormatErr},
      {bytes.GetCount() - 4, 0, BVError::FormatErr},
  };
  for (const auto& [position, value, code] : kCases) {
    BVArray<u8> damaged = bytes;
    std::memcpy(damaged.GetBuffer() + position, &value, 4);
    EXPECT_ERROR(code, Load(*link, damaged));
  }
  // A type with another number of channels.
  const std::string text(bytes.begin(), bytes.end()), type = "TYPE 1380401696";  // RGB
  BVArray<u8> damaged = bytes;
  std::memcpy(damaged.GetBuffer() + text.find(type), "TYPE 1129142603", 15);  // CMYK
  EXPECT_ERROR(BVError::FormatErr, Load(*link, damaged));
  for (const i32 size : {3, 20, 9000, bytes.GetCount() / 2, bytes.GetCount() - 30}) {
    EXPECT_THROW(Load(*link, BVArray<u8>(bytes.GetData(), size)), BVError) << size;
  }
  EXPECT_EQ(ConvertPixels(*link, pixels), expected);
}

}  // namespace
