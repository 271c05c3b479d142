/*
 * Predicts colours from ink amounts in two ways. The fast model fits interpolations to a chart for
 * all inks and for small sets of them, samples each into a grid table, and blends the tables in
 * Apply. The simple one keeps the absorption of the paper and of each solid and lets light pass
 * through one ink after another. Apply of the fast model derives its weights from the grid sizes,
 * so these must still be those that BuildTables used.
 */
#include "device/model/InkModels.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/DeviceData.h"
#include "math/fit/CheckPoints.h"
#include "math/grid/GridPoints.h"
#include "math/linear/PointSet.h"
#include "math/trafo/TrafoList.h"

namespace {

// The patches without any ink but the first ones and, for a channel above them, that one.
void SelectInks(BVMatrix& device, BVMatrix& measured, i32 first, i32 extra) {
  BVVector mask(device.GetRows());
  // A 1 marks a channel to be removed. With `first` 4 and `extra` 5 of seven inks, channels 4 and
  // 6 go and five are left.
  for (i32 i = first; i < mask.GetDim(); ++i) mask[i] = i != extra;
  RemoveMaskedChannels(device, measured, mask);
  device.SetType(first == 3  ? kColorCMY
                 : extra < 0 ? kColorCMYK
                             : BVColors::GetNColorType(device.GetRows()));
  CheckPointsByInterpolation(device, measured, 0.1);
  RemoveDuplicateColumns(device, measured, 0.1);
}

BVVector FirstInks(const BVVector& color, i32 count, u32 type) {
  BVVector result = color.SubVector(0, count);
  result.SetType(type);
  return result;
}

// Light in a wide RGB, which is close to what filters do.
BVStandardRGBTrafo& GetFilterSpace() {
  static BVStandardRGBTrafo space(0, 0, BVStandardRGBTrafo::kAdobeRGB);
  return space;
}

BVVector ToAbsorption(const BVVector& color) {
  const u32 type = color.GetType();
  if (BVColors::IsInkType(type)) return color / 100;
  BVVector result = GetFilterSpace().Convert(kColorRGB, color);
  for (i32 i = 0; i < result.GetDim(); ++i) {
    // Colours outside this RGB space would absorb less than nothing or more than all light.
    result[i] = std::clamp(1 - result[i] / 255, 0.0, 1.0);
  }
  // The result keeps the type of the original colour, by which FromAbsorption later finds the way
  // back.
  result.SetType(type);
  return result;
}

BVVector FromAbsorption(const BVVector& absorption, u32 type) {
  if (BVColors::IsInkType(type)) return absorption * 100;
  BVVector rgb = BVColors::GetRGBWhite() - absorption * 255;
  return type == kColorRGB ? rgb : GetFilterSpace().Convert(type, rgb);
}

}  // namespace

void BVFastInkTrafo::SetGridPoints(i32 channels, i32 three, i32 four, i32 five, i32 all) {
  channels_ = channels;
  grid3_ = CalcGridPoints(3, three);
  grid4_ = CalcGridPoints(4, channels > 3 ? four : three);
  grid5_ = CalcGridPoints(5, five);
  gridN_ = CalcGridPoints(channels, channels > 4 ? all : channels > 3 ? four : three);
  // A request of 0 means no finer than the table with fewer inks. The order matters, as each line
  // uses the size that the one before has settled.
  if (four == 0) grid4_ = std::min(grid4_, grid3_);
  if (five == 0) grid5_ = std::min(grid5_, grid4_);
  if (all == 0) gridN_ = std::min(gridN_, grid5_);
  // Tables that are not needed get 2 points, which keeps Apply from dividing by 0. Done before the
  // comparisons above, this would press the size of the full table down to 2 as well.
  if (channels <= 2) grid3_ = 2;
  if (channels <= 3) grid4_ = 2;
  if (channels <= 5) {
    grid5_ = 2;
  } else {
    gridN_ = std::min(gridN_, CalcGridPoints(channels, -2));
  }
  if (channels <= 3) gridN_ = std::max(gridN_, grid3_);
}

void BVFastInkTrafo::Fit(const BVMatrix& allDevice, const BVMatrix& allMeasured,
                         BVProgress* progress) {
  const i32 channels = allDevice.GetRows();
  // Sizes that were set for this number of channels are kept.
  if (channels != channels_) SetGridPoints(channels, 0, 0, 0, 0);
  BVSubProgress part(progress, 0, 0);
  const bool hasExtra = HasExtraTables();
  const auto fit = [&](BVMatrix device, BVMatrix measured, u32 method, i32 grid, double end) {
    part.StepTo(end);
    return NewColorInterpolationTrafo(device, measured, method, grid, &part);
  };
  const auto fitSome = [&](i32 first, i32 extra, i32 grid, double end) {
    BVMatrix device = allDevice, measured = allMeasured;
    SelectInks(device, measured, first, extra);
    return fit(device, measured, 4, grid, end);
  };
  BVMatrix device = allDevice, measured = allMeasured;
  // The corners serve only the model of all inks, since fitSome starts again from the chart as it
  // came. Seven inks have 128 corners, and each further ink doubles them.
  if (channels <= 7) CompleteCornerColors(device, measured);
  const BVPtr<BVTrafo> model = fit(device, measured, channels <= 7 ? 4 : 7,
                                   channels <= 7 ? gridN_ : 0, hasExtra ? 0.2 : 0.4);
  BVPtr<BVTrafo> model3, model4;
  if (channels > 3) {
    model3 = fitSome(3, -1, grid3_, hasExtra ? 0.25 : 0.6);
    model4 = fitSome(4, -1, grid4_, hasExtra ? 0.3 : 0.9);
  }
  BVArray<BVPtr<BVTrafo>> model5;
  // Inks from channel 10 on get no model of their own; BuildTables samples the full model for
  // them. With six channels the two fits end at 0.6 and 0.9 of the progress.
  for (i32 ink = 4; hasExtra && ink < std::min(channels, 10); ++ink) {
    model5.Add(fitSome(4, ink, grid5_, 0.3 + 0.6 * (ink - 3) / (channels - 4)));
  }
  part.StepTo(1);
  BuildTables(model.Get(), model3.GetOrNull(), model4.GetOrNull(), model5, 1, &part);
}

void BVFastInkTrafo::BuildTables(BVTrafo* model, BVTrafo* model3, BVTrafo* model4,
                                 const BVArray<BVPtr<BVTrafo>>& model5, u32 linkOptions,
                                 BVProgress* progress) {
  // The old tables go first, so a null model leaves none and Apply raises its error.
  full_ = three_ = four_ = nullptr;
  five_.RemoveAll();
  if (!model) return;
  const i32 channels = model->GetSrcDim();
  if (channels != channels_) SetGridPoints(channels, 0, 0, 0, 0);
  BVSubProgress part(progress, 0, 0);
  const auto countNodes = [](i32 grid, i32 inks) { return std::pow(grid, inks); };
  const i32 extras = HasExtraTables() ? channels - 4 : 0;
  // Progress is weighed by grid nodes: 9 points for four inks count 6561. As doubles the powers
  // cannot overflow an integer.
  const double total = countNodes(gridN_, channels) + countNodes(grid3_, 3) +
                       (channels > 3 ? countNodes(grid4_, 4) : 0) + extras * countNodes(grid5_, 5);
  double done = 0;
  // Samples a model of some inks, or that of all with the others empty.
  const auto sample = [&](BVTrafo* own, i32 inks, i32 extraInk, i32 grid) {
    done += countNodes(grid, inks);
    part.StepTo(done / total);
    BVPtr<BVLinkGenericTrafo> table = BVNew<BVLinkGenericTrafo>();
    if (own) {
      table->SetTrafo(own, grid, linkOptions, &part);
    } else {
      // The filter turns a colour of few inks into one with all channels, which the full model can
      // then take.
      BVTrafoList list;
      list.Append(BVNew<FilterMultiColor>(channels, extraInk).Get(), false);
      list.Append(model, false);
      table->SetTrafo(&list, grid, linkOptions, &part);
    }
    return table;
  };
  full_ = sample(model, channels, 0, gridN_);
  // With three channels the full model already is the one for CMY, so it is sampled directly; the
  // same goes for four below.
  if (channels >= 3) three_ = sample(channels == 3 ? model : model3, 3, 0, grid3_);
  if (channels >= 4) four_ = sample(channels == 4 && !model4 ? model : model4, 4, 3, grid4_);
  for (i32 i = 0; i < extras; ++i) {
    BVTrafo* own = i < model5.GetCount() ? model5.GetAt(i).GetOrNull() : nullptr;
    five_.Add(sample(own, 5, i + 4, grid5_));
  }
}

BVVector BVFastInkTrafo::Apply(const BVVector& in) {
  if (!full_) BVRaise(BVError::PtrInvalid, "BVFastInkTrafo", __LINE__, "no tables yet");
  const i32 dim = in.GetDim();
  if (dim < 3) return full_->Apply(in);
  if (dim == 3) return three_->Apply(in);
  // Within the first cell of a grid, colours go over to the table without that ink.
  const double cell4 = 100.0 / (grid4_ - 1), cellN = 100.0 / (std::max(gridN_, grid5_) - 1);
  BVVector result(full_->GetDstDim(0), full_->GetDstType(0));
  const double black = std::min(in[3] / cell4, 1.0);
  BVVector shares(dim);  // of each further ink
  double rest = 1;
  for (i32 i = 4; i < dim; ++i) {
    shares[i] = std::min(in[i] / cellN, 1.0);
    rest *= 1 - shares[i];
  }
  BVVector alone(dim);  // how far each is the only one
  // What is left is the share of two or more further inks together. Shares of 0.5 and 0.5 give a
  // rest of 0.25, 0.25 for each alone and 0.25 here, so all weights add up to 1.
  double weightN = 1 - rest;
  for (i32 i = 4; i < dim; ++i) {
    alone[i] = shares[i];
    for (i32 k = 4; k < dim; ++k) {
      if (k != i) alone[i] *= 1 - shares[k];
    }
    weightN -= alone[i];
  }
  const double weight3 = (1 - black) * rest, weight4 = black * rest;
  if (weight3 > 0) result += three_->Apply(FirstInks(in, 3, kColorCMY)) * weight3;
  if (weight4 > 0) {
    BVVector cmyk = FirstInks(in, 4, kColorCMYK);
    // The weight already says how little black there is. Black 10 is read at 25 with weight 0.4,
    // which makes 10 again; read at 10 it would count twice.
    cmyk[3] = std::max(cmyk[3], cell4);
    result += four_->Apply(cmyk) * weight4;
  }
  // The subtractions above can leave a rounding error where 0 is meant, and the loop below divides
  // by this weight.
  if (weightN > 1e-12) {
    BVVector color = in;
    // Together with what the tables of single inks add below, each ink counts as much as it is.
    for (i32 i = 4; i < dim; ++i) {
      if (!(shares[i] > 0)) continue;
      // Two inks of 12.5 in cells of 25 have shares of 0.5. Each becomes 12.5 * 0.5 / 0.25 = 25
      // here, and with weight 0.25 from this table and 0.25 from its own that is 12.5 again.
      color[i] = std::min(color[i] * (1 - alone[i] / shares[i]) / weightN, 100.0);
    }
    result += full_->Apply(color) * weightN;
  }
  for (i32 i = 4; i < dim; ++i) {
    if (!(alone[i] > 0)) continue;
    // As with black, the amount is at least one cell, because the weight carries the rest.
    const double amount = std::max(in[i], cellN);
    if (!five_.IsEmpty()) {
      BVVector color = FirstInks(in, 5, BVColors::GetNColorType(5));
      color[4] = amount;
      result += five_.GetAt(i - 4)->Apply(color) * alone[i];
    } else {
      BVVector color = in;
      // Without tables for single inks the full one answers, with the other further inks set to 0.
      for (i32 k = 4; k < dim; ++k) color[k] = k == i ? amount : 0;
      result += full_->Apply(color) * alone[i];
    }
  }
  return result;
}

i32 BVSimpleInkTrafo::GetDstDim(i32 srcDim) const {
  return BVColors::GetChannelCount(inks_.GetType());
}

u32 BVSimpleInkTrafo::GetSrcType() const {
  return BVColors::GetDeviceColorType(inks_.GetCols());
}

void BVSimpleInkTrafo::SetPaperWhite(const BVVector& color) {
  paper_ = ToAbsorption(color);
  // Apply divides by 1 - paper, so the paper may not absorb everything.
  paper_.Clip(0, 0.99);
}

void BVSimpleInkTrafo::AddInk(const BVVector& color) {
  // Inks must come in channel order, as Apply pairs each amount with the column of the same index.
  inks_.InsertColumn(-1, ToAbsorption(color));
}

void BVSimpleInkTrafo::SetFromTrafo(BVTrafo* trafo) {
  // Old data goes even if there is no transform to read from.
  paper_ = BVVector();
  inks_.Clear();
  if (!trafo) return;
  const u32 type = trafo->GetSrcType();
  SetPaperWhite(trafo->Apply(BVColors::GetWhite(type)));
  for (i32 i = 0; i < trafo->GetSrcDim(); ++i) AddInk(trafo->Apply(GetSolidInk(type, i)));
}

void BVSimpleInkTrafo::SetData(const BVMatrix& device, const BVMatrix& measured) {
  paper_ = BVVector();
  inks_.Clear();
  const auto getMeasured = [&](const BVVector& color) {
    // The nearest patch is taken however far it is from the solid or the paper; only a chart in
    // which none is found raises the error.
    const i32 patch = FindNearestColumn(device, color);
    if (patch < 0) BVRaise(BVError::ArgErr, "BVSimpleInkTrafo", __LINE__);
    return measured.GetColumn(patch);
  };
  const u32 type = device.GetType();
  SetPaperWhite(getMeasured(BVColors::GetWhite(type)));
  for (i32 i = 0; i < device.GetRows(); ++i) AddInk(getMeasured(GetSolidInk(type, i)));
}

BVVector BVSimpleInkTrafo::Apply(const BVVector& in) {
  const BVVector amounts = ToAbsorption(in);
  BVVector result(inks_.GetRows(), inks_.GetType());
  for (i32 row = 0; row < result.GetDim(); ++row) {
    const double paper = row < paper_.GetDim() ? paper_[row] : 0;
    double light = 1 - paper;
    for (i32 ink = 0; ink < std::min(amounts.GetDim(), inks_.GetCols()); ++ink) {
      // Absorption is taken relative to the paper, so one full ink alone gives its measured solid.
      // With paper 0.1 and two full inks of 0.55 each lets half through: 0.9 * 0.5 * 0.5 = 0.225.
      light *= 1 - amounts[ink] * (inks_.Get(row, ink) - paper) / (1 - paper);
    }
    // An ink that absorbs less than the paper has a factor above 1 and could otherwise push the
    // light beyond 1.
    result[row] = 1 - std::clamp(light, 0.0, 1.0);
  }
  return FromAbsorption(result, inks_.GetType());
}
