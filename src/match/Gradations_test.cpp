#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "base/settings/DataBase.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/NormTrafo.h"
#include "device/profile/ICCProfileLink.h"
#include "match/GradationsMgr.h"
#include "math/trafo/TrafoList.h"

namespace {

BVPtr<BVGradation> MakeGradation(const char* points) {
  BVPtr<BVGradation> gradation = BVNew<BVGradation>();
  gradation->ParsePoints(points);
  return gradation;
}

TEST(Gradation, PointsAndWhatLiesBesideThem) {
  const struct {
    const char* points;
    double in, out;
  } cases[] = {
      {"0 0 1 0.8", 0.5, 0.4},       {"0 0 1 0.8", 1, 0.8},    {"0 0 1 0.8", 1.2, 0.8},
      {"0 0 1 0.8", -0.1, 0},        {"0.1 0.3 1 1", 0.05, 0}, {"0.1 0.3 1 1", 0.1, 0.3},
      {"0 0 1 1 0.5 0.9", 0.5, 0.5},  // it does not rise
      {"0 0 1 1 2", 0.5, 0.5},
  };
  for (const auto& c : cases) {
    EXPECT_NEAR(MakeGradation(c.points)->Evaluate(c.in), c.out, 1e-6) << c.points << " " << c.in;
  }
  EXPECT_ERROR(BVError::PtrInvalid, BVGradation().Evaluate(0.5));

  BVDataBase settings;
  MakeGradation("0 0 1 1")->SaveSettings(settings);
  EXPECT_EQ(settings.GetString("Points"), " 0.000000 0.000000 1.000000 1.000000");
}

TEST(Gradation, PointsHoldWhateverTheTransformDoes) {
  const BVPtr<BVVectorLinearization> square = BVNew<BVVectorLinearization>(1);
  square->SetGamma(2);
  const BVPtr<BVGradation> gradation = MakeGradation("0 0 0.5 0.4 1 1");
  gradation->SetTrafo(square);
  EXPECT_NEAR(gradation->Evaluate(0.5), 0.4, 1e-6);
  EXPECT_NEAR(gradation->Evaluate(1), 1, 1e-6);
  gradation->ParsePoints("0 0 0.5 0.1 1 0.9");
  EXPECT_NEAR(gradation->Evaluate(0.5), 0.1, 1e-6);
  EXPECT_NEAR(gradation->Evaluate(1), 0.9, 1e-6);
  gradation->ParsePoints("");
  EXPECT_NEAR(gradation->Evaluate(0.5), 0.25, 1e-9);
}

TEST(GradationsTrafo, EachChannelHasItsOwn) {
  const BVPtr<BVGradation> none, less = MakeGradation("0 0 1 0.8");
  BVGradationsTrafo trafo({less, none, none, none});
  EXPECT_EQ(trafo.GetSrcType(), kColorCMYK);
  const BVVector result = trafo.Apply(BVVector(4, kColorCMYK, 50, 50, 0, 100));
  EXPECT_LT(MaxDistance(result, BVVector(4, kColorCMYK, 40, 50, 0, 100)), 1e-6);
  EXPECT_ERROR(BVError::IndexError,
               BVGradationsTrafo({less, none, none}).Apply(BVVector(4, kColorCMYK, 0, 0, 0, 0)));
}

TEST(GradationsTrafo, PixelsGetTheTonesOfColors) {
  BVGradationsTrafo trafo({MakeGradation("0 0 0.5 0.3 1 1"), nullptr, MakeGradation("0 0.2 1 0.9")},
                          kColorRGB);
  u16 words[3], wide[3];
  u8 bytes[3], narrow[3];
  for (i32 i = 0; i <= 65535; i += 257) {
    const BVVector color = trafo.Apply(BVVector(3, kColorRGB, i / 257.0, i / 257.0, i / 257.0));
    const i32 between = std::min(i + 100, 65535);
    const BVVector next = trafo.Apply(BVVector(3, kColorRGB, between / 257.0, 0, 0));
    for (i32 c = 0; c < 3; ++c) {
      bytes[c] = static_cast<u8>(i / 257);
      words[c] = static_cast<u16>(c ? i : between);
    }
    trafo.Convert8(1, 1, bytes, narrow, 0, 0);
    trafo.Convert16(1, 1, words, wide, 0, 0);
    for (i32 c = 0; c < 3; ++c) {
      EXPECT_NEAR(narrow[c], color[c], 0.501);
      EXPECT_NEAR(wide[c], (c ? color : next)[c] * 257, 4);
    }
  }
}

using GradationFiles = TestFolder;

// Tools that copy a file often give it the date of the old one.
TEST_F(GradationFiles, CurvesOfEqualSizeAndDateAreReadAnew) {
  BVGradationsMgr manager;
  std::filesystem::file_time_type date;
  for (const char* solid : {"0.8", "0.6"}) {
    const std::string path =
        Put("curves.xml",
            std::string("<TransferCurveSet><TransferCurve Separation=\"Cyan\" Curve=\"0 0 "
                        "1 ") +
                solid + "\"/></TransferCurveSet>");
    if (date == std::filesystem::file_time_type()) date = std::filesystem::last_write_time(path);
    std::filesystem::last_write_time(path, date);
    BVDataBase inks;
    manager.LoadGradationFile(BVFileSpec(path.c_str()), &inks);
    EXPECT_NEAR(manager.GetGradation(0)->Evaluate(1), std::atof(solid), 1e-6);
  }
}

TEST_F(GradationFiles, TransferCurves) {
  BVGradationsMgr manager;
  BVDataBase inks;
  const std::string path = Put("curves.xml", R"(<?xml version="1.0"?>
<TransferCurveSet>
  <Other Curve="1 1"/>
  <TransferCurve Separation="Cyan" Curve="0 0 1 0.8 7"/>
  <TransferCurve Separation="Light/Gray" Curve="0.0 0.0 0.5 0.6 1.0 1.0"/>
</TransferCurveSet>)");
  manager.LoadGradationFile(BVFileSpec(path.c_str()), &inks);
  ASSERT_EQ(manager.GetGradationCount(), 2);
  EXPECT_EQ(manager.GetGradationName(0), "Cyan (curves.xml)");
  EXPECT_EQ(BVGradationsMgr::GetMappedGradationName("Light/Gray", inks, true),
            "Light/Gray (curves.xml)");
  EXPECT_NEAR(manager.GetGradation(0)->Evaluate(0.5), 0.4, 1e-6);
  // Transforms keep what they were made with.
  const BVPtr<BVTrafo> trafo = NewGradationsTrafo({manager.GetGradation("Cyan (curves.xml)")});
  Put("curves.xml", R"(<TransferCurveSet><TransferCurve Separation="Cyan" Curve="0 0 1 0.2"/>
</TransferCurveSet>)");
  manager.LoadGradationFile(BVFileSpec(path.c_str()));
  EXPECT_EQ(manager.GetGradationCount(), 2);
  EXPECT_NEAR(manager.GetGradation(0)->Evaluate(0.5), 0.1, 1e-6);
  EXPECT_NEAR(trafo->Apply(BVVector(1, kColorGray, 50))[0], 40, 1e-6);
  // Another program may be writing it: no curve is new before all are.
  const std::string cyan =
      R"(<TransferCurveSet><TransferCurve Separation="Cyan" Curve="0 0 1 0.3"/>)";
  for (const char* rest :
       {"<Transfer", R"(<TransferCurve Curve="0 nan"/>)", "</TransferCurveSet>"}) {
    EXPECT_NEAR(manager.GetGradation(0)->Evaluate(0.5), 0.1, 1e-6) << rest;
    Put("curves.xml", cyan + rest);
    manager.Update();
  }
  EXPECT_NEAR(manager.GetGradation(0)->Evaluate(0.5), 0.15, 1e-6);
}

TEST_F(GradationFiles, JobsWithFilesOfOneNameKeepTheirOwn) {
  BVGradationsMgr manager;
  const auto load = [&](const std::string& place, double solid, BVDataBase* inks) {
    std::filesystem::create_directories(folder + place);
    const std::string path =
        Put(place + "/curves.xml",
            "<TransferCurveSet><TransferCurve Separation=\"Cyan\" Curve=\"0 0 1 " +
                std::to_string(solid) + "\"/></TransferCurveSet>");
    manager.LoadGradationFile(BVFileSpec(path.c_str()), inks);
  };
  const auto getSolid = [&](const BVDataBase& inks) {
    return manager.GetGradation(manager.FindGradation(inks.GetString("Cyan")))->Evaluate(1);
  };
  BVDataBase first, second, again;
  load("one", 0.8, &first);
  load("two", 0.6, &second);
  EXPECT_NEAR(getSolid(first), 0.8, 1e-6);
  EXPECT_NEAR(getSolid(second), 0.6, 1e-6);
  // What the host installs has the plain name, whoever came before.
  load("host", 0.5, nullptr);
  EXPECT_NEAR(manager.GetGradation(manager.FindGradation("Cyan (curves.xml)"))->Evaluate(1), 0.5,
              1e-6);
  // Thousands of jobs with folders of their own leave no thousands of gradations.
  for (i32 i = 0; i < 100; ++i) load("job" + std::to_string(i), 0.4, &again);
  EXPECT_NEAR(getSolid(again), 0.4, 1e-6);
  EXPECT_NEAR(manager.GetGradation(manager.FindGradation("Cyan (curves.xml)"))->Evaluate(1), 0.5,
              1e-6);
  EXPECT_LT(manager.GetGradationCount(), 50);
}

TEST_F(GradationFiles, DeviceLinks) {
  const auto write = [this](const char* name, BVTrafo& trafo) {
    BVICCDeviceProfileLink link;
    SetDeviceLinkLut(link, &trafo, 256, 256, 5, false);
    const BVFileSpec file((folder + name).c_str());
    link.WriteFile(file);
    return file;
  };
  BVColorLinearization curves(kColorCMYK), gray(kColorGray);
  curves.GetCurve(3).SetGamma(2);
  gray.GetCurve(0).SetGamma(2);
  BVGradationsMgr manager;
  BVDataBase inks;
  manager.LoadGradationFile(write("inks.icc", curves), &inks);
  ASSERT_EQ(manager.GetGradationCount(), 4);
  EXPECT_EQ(inks.GetString("Black"), "Black (inks.icc)");
  EXPECT_NEAR(manager.GetGradation(3)->Evaluate(0.5), 0.25, 1e-3);
  EXPECT_NEAR(manager.GetGradation(0)->Evaluate(0.5), 0.5, 1e-3);

  // Listed by its name, and read when it is needed.
  manager.AddGradationFile(write("Dotgain.icc", gray));
  EXPECT_EQ(manager.FindGradation("Dotgain"), 4);
  EXPECT_EQ(manager.FindGradation("Dotgain.icm"), -1);
  EXPECT_NEAR(manager.GetGradation(4)->Evaluate(0.5), 0.25, 1e-3);

  BVDefaultColorTrafo mixing(kColorCMYK, kColorRGB);
  EXPECT_ERROR(BVError::WrongDataType, manager.LoadGradationFile(write("other.icc", mixing)));
  struct Swap : BVTrafo {
    i32 GetSrcDim() const override { return 4; }
    u32 GetSrcType() const override { return kColorCMYK; }
    u32 GetDstType(u32) const override { return kColorCMYK; }
    BVVector Apply(const BVVector& in) override {
      return BVVector(4, kColorCMYK, in[1], in[0], in[2], in[3]);
    }
  } swap;
  EXPECT_ERROR(BVError::InvalidTrafo, manager.LoadGradationFile(write("swap.icc", swap)));
  EXPECT_ERROR(BVError::ICCProfileClassErr,
               manager.LoadGradationFile(BVFileSpec("tests/data/icc/printer.icc")));
}

TEST_F(GradationFiles, MeasuredTones) {
  const std::string path = Put("press.txt", R"(CGATS.17
NUMBER_OF_FIELDS 5
BEGIN_DATA_FORMAT
GRAY CMYK_C CMYK_M CMYK_Y CMYK_K
END_DATA_FORMAT
NUMBER_OF_SETS 3
BEGIN_DATA
0 0 0 0 0
50 60 50 50 40
100 100 100 100 100
END_DATA
)");
  BVGradationsMgr manager;
  manager.LoadGradationFile(BVFileSpec(path.c_str()));
  ASSERT_EQ(manager.GetGradationCount(), 4);
  EXPECT_EQ(manager.GetGradationName(3), "Black (press.txt)");
  EXPECT_NEAR(manager.GetGradation(0)->Evaluate(0.5), 0.6, 1e-6);
  EXPECT_NEAR(manager.GetGradation(3)->Evaluate(0.5), 0.4, 1e-6);
  const std::string plain = Put("plain.txt",
                                "CGATS.17\nBEGIN_DATA_FORMAT\nGRAY\nEND_DATA_FORMAT\n"
                                "BEGIN_DATA\n0\n100\nEND_DATA\n");
  EXPECT_ERROR(BVError::FormatErr, manager.LoadGradationFile(BVFileSpec(plain.c_str())));
}

TEST_F(GradationFiles, TonesMayStandInAnyOrder) {
  const auto calcTones = [this](const std::string& name, const std::string& content) {
    BVGradationsMgr manager;
    BVDataBase inks;
    manager.LoadGradationFile(BVFileSpec(Put(name, content).c_str()), &inks);
    BVVector tones(5);
    for (i32 i = 0; i < 5; ++i) tones[i] = manager.GetGradation(0)->Evaluate(i / 4.0);
    return tones;
  };
  const auto chart = [&](const char* patches) {
    return calcTones("chart.txt",
                     std::string("CGATS.17\nBEGIN_DATA_FORMAT\nGRAY CMYK_C CMYK_M CMYK_Y "
                                 "CMYK_K\nEND_DATA_FORMAT\nBEGIN_DATA\n") +
                         patches + "END_DATA\n");
  };
  const auto curve = [&](const std::string& points) {
    return calcTones("curve.xml", "<TransferCurveSet><TransferCurve Separation=\"Cyan\" Curve=\"" +
                                      points + "\"/></TransferCurveSet>");
  };
  const BVVector rising = curve("0 0 0.25 0.4 0.5 0.6 0.75 0.8 1 1");
  EXPECT_NEAR(rising[2], 0.6, 0.01);
  EXPECT_LT(MaxDistance(curve("1 1 0.75 0.8 0.5 0.6 0.25 0.4 0 0"), rising), 1e-9);
  EXPECT_LT(MaxDistance(chart("75 80 0 0 0\n0 0 0 0 0\n100 100 0 0 0\n50 60 0 0 0\n25 40 0 0 0\n"),
                        rising),
            1e-6);
  EXPECT_LT(
      MaxDistance(chart("0 0 0 0 0\n.25 .4 0 0 0\n.5 .6 0 0 0\n.75 .8 0 0 0\n1 1 0 0 0\n"), rising),
      1e-6);
  // Measured twice.
  EXPECT_LT(MaxDistance(chart("0 0 0 0 0\n25 40 0 0 0\n50 61 0 0 0\n75 80 0 0 0\n100 100 0 0 0\n"
                              "50 59 0 0 0\n"),
                        rising),
            1e-6);
  for (const char* points : {"0,0 0.5,0.6 1,1", "0 0 0.5 nan 1 1", "0 0 50 60 100 100", ""}) {
    EXPECT_ERROR(BVError::FormatErr, curve(points)) << points;
  }
}

TEST(GradationsMgr, WhichGradationAnInkGets) {
  BVDataBase table;
  table.SetString("$AllSpotColors", "rest");
  table.SetString("Spot*", "spots");
  table.SetString("black", "K");
  table.SetString("?o?ty", "yellow");
  const struct {
    const char* ink;
    bool exact;
    const char* gradation;
  } cases[] = {{"Spot 1", false, "spots"},
               {"spot 1", false, "spots"},
               {"Orange", false, "rest"},
               {"All", false, ""},
               {"Spot 1", true, ""},
               {"Black", false, "K"},
               {"\u017b\u00f3\u0142ty", false, "yellow"}};
  for (const auto& c : cases) {
    EXPECT_EQ(BVGradationsMgr::GetMappedGradationName(c.ink, table, c.exact), c.gradation) << c.ink;
  }
}

TEST(GradationsMgr, TransformsByNames) {
  BVGradationsMgr manager;
  const BVPtr<BVGradation> none;
  EXPECT_FALSE(NewGradationsTrafo({none, none, none, none}));
  EXPECT_ERROR(BVError::NotFound, manager.GetGradation("missing"));
  const BVPtr<BVVectorLinearization> square = BVNew<BVVectorLinearization>(1);
  square->SetGamma(2);
  manager.RegisterGradation("mine", BVNew<BVTrafo>());
  manager.RegisterGradation("mine", square);
  const BVPtr<BVGradation> mine = manager.GetGradation("mine");
  const BVPtr<BVTrafo> trafo = NewGradationsTrafo({none, none, none, mine});
  const BVVector result = trafo->Apply(BVVector(4, kColorCMYK, 50, 50, 50, 50));
  EXPECT_LT(MaxDistance(result, BVVector(4, kColorCMYK, 50, 50, 50, 25)), 1e-9);
  EXPECT_ERROR(BVError::DimMismatch, NewGradationsTrafo({none, none, none, mine}, kColorRGB));
}

}  // namespace
