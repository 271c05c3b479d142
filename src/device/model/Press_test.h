// A press for tests: light passes each of its inks in turn, with a tone value increase.
#pragma once

#include <cmath>
#include <cstring>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

class TestPress : public BVTrafo {
 public:
  // Cyan, magenta, yellow, black, orange, green, violet, light cyan, light magenta, gray.
  static constexpr i32 kMaxInks = 10;

  explicit TestPress(i32 inks = 4, double gain = 0.8) : inks_(inks), gain_(gain) {}
  i32 GetSrcDim() const override { return inks_; }
  i32 GetDstDim(i32 srcDim) const override { return 3; }
  u32 GetSrcType() const override { return BVColors::GetDeviceColorType(inks_); }
  u32 GetDstType(u32 srcType) const override { return kColorLab; }
  BVVector Apply(const BVVector& in) override {
    constexpr double kInks[kMaxInks][3] = {
        {0.17, 0.23, 0.67}, {0.34, 0.17, 0.20}, {0.74, 0.78, 0.09}, {0.02, 0.02, 0.02},
        {0.47, 0.33, 0.05}, {0.09, 0.20, 0.12}, {0.08, 0.05, 0.30}, {0.64, 0.69, 0.90},
        {0.76, 0.64, 0.67}, {0.38, 0.38, 0.38}};
    BVVector xyz = BVColors::GetD50White() * 0.85;
    for (i32 ink = 0; ink < inks_; ++ink) {
      const double amount = std::pow(in[ink] / 100, gain_);
      for (i32 i = 0; i < 3; ++i) xyz[i] *= 1 - amount * (1 - kInks[ink][i]);
    }
    return ConvertColor(kColorLab, xyz);
  }
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  i32 inks_;
  double gain_;
};

// Any inks in any order, each by a letter: those of CMYK, Orange, Green, Violet, Navy, Brown,
// Anthracite, varnish (X) and a black for Text that is a shade deeper than K. Small letters are
// light versions.
class TestPressOfInks : public TestPress {
 public:
  explicit TestPressOfInks(const char* letters, double gain = 0.8)
      : TestPress(static_cast<i32>(std::strlen(letters)), gain), letters_(letters), gain_(gain) {}
  u32 GetSrcType() const override { return BVColors::GetNCLRColorType(GetSrcDim()); }
  BVVector Apply(const BVVector& in) override {
    static constexpr struct {
      char letter;
      double light[3];
    } kInks[] = {
        {'C', {0.17, 0.23, 0.67}}, {'M', {0.34, 0.17, 0.20}},    {'Y', {0.74, 0.78, 0.09}},
        {'K', {0.02, 0.02, 0.02}}, {'O', {0.47, 0.33, 0.05}},    {'G', {0.09, 0.20, 0.12}},
        {'V', {0.08, 0.05, 0.30}}, {'N', {0.035, 0.03, 0.08}},   {'B', {0.065, 0.05, 0.02}},
        {'A', {0.06, 0.06, 0.06}}, {'T', {0.018, 0.018, 0.018}}, {'c', {0.64, 0.69, 0.90}},
        {'m', {0.76, 0.64, 0.67}}, {'k', {0.38, 0.38, 0.38}},    {'X', {0.97, 0.97, 0.95}}};
    BVVector xyz = BVColors::GetD50White() * 0.85;
    for (i32 i = 0; i < GetSrcDim(); ++i) {
      const double amount = std::pow(in[i] / 100, gain_);
      for (const auto& ink : kInks) {
        if (ink.letter != letters_[i]) continue;
        for (i32 k = 0; k < 3; ++k) xyz[k] *= 1 - amount * (1 - ink.light[k]);
      }
    }
    return ConvertColor(kColorLab, xyz);
  }

 private:
  const char* letters_;
  double gain_;
};

// Cyan, magenta, yellow, orange and green.
class TestPressWithoutBlack : public TestPress {
 public:
  TestPressWithoutBlack() : TestPress(6) {}
  i32 GetSrcDim() const override { return 5; }
  u32 GetSrcType() const override { return BVColors::GetDeviceColorType(5); }
  BVVector Apply(const BVVector& in) override {
    return TestPress::Apply(BVVector::Of(in[0], in[1], in[2], 0, in[3], in[4]));
  }
};

// Two inks, which stand for mixtures of cyan, magenta, yellow and black.
class TestPressOfTwoInks : public TestPress {
 public:
  using Mixture = BVVector (*)(const BVVector& two);

  explicit TestPressOfTwoInks(Mixture mix, double gain = 0.8) : TestPress(4, gain), mix_(mix) {}
  i32 GetSrcDim() const override { return 2; }
  u32 GetSrcType() const override { return BVColors::GetNColorType(2); }
  BVVector Apply(const BVVector& in) override { return TestPress::Apply(mix_(in)); }

 private:
  Mixture mix_;
};

// White ink below cyan, magenta, yellow and black. The board leaves so much of each of X, Y and Z.
class TestPressOnBoard : public TestPress {
 public:
  TestPressOnBoard(double x, double y, double z) : TestPress(5), board_{x, y, z} {}
  BVVector Apply(const BVVector& in) override {
    BVVector xyz =
        ConvertColor(kColorXYZ, TestPress::Apply(BVVector::Of(in[1], in[2], in[3], in[4], 0)));
    for (i32 i = 0; i < 3; ++i) xyz[i] *= board_[i] + (1 - board_[i]) * in[0] / 100;
    return ConvertColor(kColorLab, xyz);
  }

 private:
  double board_[3];
};
