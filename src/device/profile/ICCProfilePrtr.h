// Profiles of printers, out of a transform from device colours to colorimetric ones or out of a
// measured chart. What a colour is printed with and what becomes of colours that cannot be printed
// is set before.
//
// A profile is built by one thread, which uses all cores. Errors leave the tables that were ready.
#pragma once

#include <memory>

#include "color/separation/PressInks.h"
#include "device/profile/ICCProfileInput.h"

class BVColorSeparationBase;
class BVMultiColorGeneration;

struct FoundInks;

class BVICCProfilePrtr : public BVICCProfileInput {
 public:
  // Grid points of each table; those with fewer than two are left out.
  struct GridSizes {
    i32 a2b0 = 0, a2b1 = 0, a2b2 = 0;
    i32 b2a0 = 0, b2a1 = 0, b2a2 = 0;
    i32 gamut = 0;
  };

  BVICCProfilePrtr();
  ~BVICCProfilePrtr() override;

  // How colours are compared when one must stand for another (ColorDifference.h), for each table;
  // -1 leaves it as it was.
  void SetOOGMethods(i32 b2a0, i32 b2a1, i32 b2a2);
  // The darkest colour that may be printed, a device colour, and the sum of its inks. A separation
  // knows its own. Where no ink is black, further inks make it darker unless it is final.
  void SetInkLimits(const BVVector& darkestColor, double inkTotal, bool isFinal = true);
  // From CMY to the device; null for none.
  void SetSeparation(BVColorSeparationBase* separation, bool takeOver);
  // What splits further inks off; one that does not generate any is not kept.
  void SetMCSeparation(BVMultiColorGeneration* inks, bool takeOver);
  // The inks that may be printed, a bit for each, where no separation leaves out the others.
  void SetChannelsActive(u32 mask) { active_ = mask; }

  // All tables, white and black point. The model's colours count as measured. With device colours
  // of a chart in `samples` the tables have their grid points where the chart has its patches.
  // Error 35 for a null model.
  void CalcPrtrTables(BVTrafo* model, const GridSizes& sizes, const BVMatrix& samples = BVMatrix(),
                      BVProgress* progress = nullptr);
  // The device as a chart shows it, one patch in each column.
  static BVPtr<BVTrafo> NewModel(const BVMatrix& device, const BVMatrix& measured,
                                 BVProgress* progress = nullptr);
  // All tables from a chart.
  void CalcPrtrTablesFromData(const BVMatrix& device, const BVMatrix& measured,
                              const GridSizes& sizes, const BVMatrix& samples = BVMatrix(),
                              BVProgress* progress = nullptr);

  // The single steps. Colours of the PCS become device colours that the transform, that of the
  // 'A2B' table of the same intent, leads back to them. Error 34 when its device is not that of the
  // inks.
  void SetB2ATag(BVTrafo* forward, u32 signature, i32 deltaMethod, i32 gridSize,
                 BVProgress* progress = nullptr);
  void CalcGamutTag(i32 gridSize, BVProgress* progress = nullptr);  // out of the other tables
  void SetGamutTag(BVTrafo* differences, i32 gridSize, BVProgress* progress = nullptr);
  // The darkest device colour that is printed. The model's colours are those on the paper.
  BVVector CalcDarkestColor(BVTrafo& model, double& inkTotal);
  // What prints black there. Of two and three inks, some may only tint it.
  const BVVector& GetBlack(const BVVector& darkest) const {
    return untintedBlack_.GetDim() > 0 ? untintedBlack_ : darkest;
  }
  BVVector CalcBlackPoint(BVTrafo* model);  // its colour; without a model that of the profile

 private:
  std::unique_ptr<FoundInks> found_;  // while tables of very many inks are made
  i32 methods_[3];
  BVVector darkestColor_, untintedBlack_;
  double inkTotal_ = 0;
  bool isDarkestFinal_ = true;
  u32 active_ = BVPressInks::kAll;
  BVPtr<BVColorSeparationBase> separation_;
  BVPtr<BVMultiColorGeneration> inks_;
};
