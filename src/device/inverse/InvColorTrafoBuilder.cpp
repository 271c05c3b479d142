/*
 * Puts together chains that turn colours into device values, and samples such chains into tables.
 * Build picks the way by the number of inks: a search on the device channels, a search in CMY with
 * a separation behind it, or BVInvColorTrafoCIESeparation for several inks. BuildInverseTable
 * fills a coarse grid, improves its points by searches and takes the results as first guesses for
 * the next finer grid, each thread with an inverse of its own. BVColorOptimizer corrects single
 * device values by the gap between target and measurement.
 */
#include "device/inverse/InvColorTrafoBuilder.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/table/LinkTrafos.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/InkModels.h"
#include "math/fit/Minimize.h"
#include "math/grid/GridPoints.h"
#include "math/grid/TrafoLutTrafo.h"

namespace {

// Hands the black of a 'LabX' colour to an inverse further on in the chain.
class BVSetLabXRefColorTrafo : public BVRefTrafo {
 public:
  using BVRefTrafo::BVRefTrafo;
  BVVector Apply(const BVVector& in) override {
    if (ref_) {
      BVVector reference = refVector_;
      if (in.GetType() == kColorLabX && reference.GetDim() > 3) reference[3] = in[3];
      // The cast holds because BuildLabX refers this stage to such an inverse. The colour itself
      // passes unchanged, and the stage must stand before the inverse in the list.
      static_cast<BVInvColorTrafo*>(ref_.Get())->SetRefVector(reference);
    }
    return in;
  }
};

BVPtr<BVTrafo> NewConversion(u32 srcType, u32 dstType) {
  return BVNew<BVDefaultColorTrafo>(srcType, dstType);
}

}  // namespace

// Reads the forward transform, the delta method and the separation source, so these have to be set
// before. A filled inks_ tells Apply and CloneForThread that this is done.
void BVInvColorTrafoCIESeparation::Prepare() {
  cmykInverse_ = nullptr;
  if (source_) {
    BVInvColorTrafoBuilder builder(difference_.GetMethod(), source_.Get(), nullptr, false);
    cmykInverse_ = builder.BuildWithSeparation(ref_.GetOrNull());
  }
  inks_ = BVNew<BVCIESeparation>();
  inks_->Calc(ref_.GetOrNull());
}

// Fewer than three values in highestInks_ mean no window. The window narrows the first three
// channels alone, and the limits of the base class come after it.
BVVector BVInvColorTrafoCIESeparation::LimitDevice(const BVVector& device) {
  if (highestInks_.GetDim() < 3) return BVInvColorTrafoOptimizeCMY::LimitDevice(device);
  BVVector limited = device;
  limited.ClipVector(lowestInks_, highestInks_, 0, 2);
  return BVInvColorTrafoOptimizeCMY::LimitDevice(limited);
}

BVVector BVInvColorTrafoCIESeparation::DeviceToParam(const BVVector& device) {
  if (moving_.IsEmpty()) return BVInvColorTrafoOptimizeCMY::DeviceToParam(device);
  BVVector parameters(moving_.GetCount());
  for (i32 i = 0; i < parameters.GetDim(); ++i) parameters[i] = device[moving_.GetAt(i)];
  return parameters;
}

// Channels that are not searched keep their values from start_. If moving_ holds 0, 1, 2, 3 and 5,
// parameter 4 goes to channel 5, where DeviceToParam took it from.
BVVector BVInvColorTrafoCIESeparation::ParamToDevice(const BVVector& parameters) {
  if (moving_.IsEmpty()) return BVInvColorTrafoOptimizeCMY::ParamToDevice(parameters);
  BVVector device = start_;
  for (i32 i = 0; i < parameters.GetDim(); ++i) device[moving_.GetAt(i)] = parameters[i];
  return device;
}

// The process inks, those that are in the colour, and of the others those that lead towards it.
BVArray<i32> BVInvColorTrafoCIESeparation::ChooseInks(const BVVector& device) {
  constexpr i32 kProcessInks = 4;
  constexpr double kTrace = 0.5, kStep = 10;
  struct Ink {
    double error;
    i32 channel;
  };
  const i32 count = device.GetDim(), most = std::min(count, BVMinimizeNewton::kMostParameters);
  std::vector<Ink> inks;
  for (i32 i = 0; i < count; ++i) {
    inks.push_back({-1, i});
    // An ink left at -1 sorts ahead of those tested: the first four, those above a trace, and each
    // one when there is room for all.
    if (count == most || i < kProcessInks || device[i] > kTrace) continue;
    BVVector more = device, difference;
    more[i] += kStep;
    inks.back().error = CalcDeviceError(difference, more);
  }
  // The sort is stable, so the first four inks stay in front of others with -1. Of two unused inks
  // with trial errors 6 and 4, the second is preferred.
  std::stable_sort(inks.begin(), inks.end(),
                   [](const Ink& a, const Ink& b) { return a.error < b.error; });
  BVArray<i32> chosen(most);
  for (i32 i = 0; i < most; ++i) chosen[i] = inks[static_cast<size_t>(i)].channel;
  return chosen;
}

// The reference comes from inks_ and, with a separation source, also from cmykInverse_. Where no
// extra ink is called for and no limit is set, the latter's result is the answer without a further
// search. Otherwise Invert searches with the reference set, and a colour still missed gets a
// second search over the channels from ChooseInks.
BVVector BVInvColorTrafoCIESeparation::Apply(const BVVector& in) {
  if (!inks_) Prepare();
  // What the last colour left here would make ParamToDevice read the parameters as chosen
  // channels.
  moving_.RemoveAll();
  BVVector reference = inks_->Apply(in);
  highestInks_ = BVVector();
  if (cmykInverse_) {
    BVVector cmyk = cmykInverse_->Apply(in);
    const bool needsExtraInk = reference.GetDim() > 4 && reference.GetMax(4) > 1;
    if (needsExtraInk) {
      // The process inks give way to the extra one: they may hardly grow.
      reference[3] = cmyk[3];
      highestInks_ = cmyk;
      highestInks_ += 10;
      BVColors::ClipColor(highestInks_);
      lowestInks_ = BVVector(highestInks_.GetDim());
    } else if (!limit_) {
      lastResult_ = cmyk;
      return cmyk;
    } else {
      reference = cmyk;
    }
  }
  SetRefVector(reference);
  const BVVector found = Invert(in);
  if (GetLastError() <= GetErrLimit()) return found;
  // The window would hold the process inks back in the second search. start_ has to be set before
  // ParamToDevice, which takes the resting inks from it; the target is still the one that Invert
  // prepared.
  highestInks_ = BVVector();
  start_ = found;
  moving_ = ChooseInks(found);
  lastResult_ = LimitDevice(ParamToDevice(Minimize(DeviceToParam(found))));
  return lastResult_;
}

u32 BVInvColorTrafoBuilder::GetWorkingType(u32 type) const {
  return BVColors::IsCIEType(type)
             ? BVColorDifference(std::max(deltaMethod_, 0)).GetWorkingType(kColorLab)
             : type;
}

// Prepared first, so that the clones need not each repeat that work.
BVPtr<BVTrafo> BVInvColorTrafoCIESeparation::CloneForThread() {
  if (!inks_) Prepare();
  // The inverse within remembers its last colour, as this one does.
  const BVPtr<BVTrafo> inverse = cmykInverse_ ? cmykInverse_->CloneForThread() : nullptr;
  if (cmykInverse_ && !inverse) return nullptr;
  const BVPtr<BVTrafo> clone = BVInvColorTrafoOptimizeCMY::CloneForThread();
  if (clone) static_cast<BVInvColorTrafoCIESeparation*>(clone.Get())->cmykInverse_ = inverse;
  return clone;
}

// Four inks with a separation, or more than three with an inks_ that is generating, are searched
// in CMY. Other models of more than three inks go to BuildMultiColor. Up to three inks are
// searched directly, or behind the separation if that gives three channels for three.
BVPtr<BVTrafo> BVInvColorTrafoBuilder::Build(BVTrafo* model) {
  if (!model) return nullptr;
  const i32 inks = model->GetSrcDim();
  if (inks > 3) {
    if ((inks == 4 && separation_) || (inks_ && inks_->IsGenerating())) {
      return BuildWithSeparation(model);
    }
    return BuildMultiColor(model);
  }
  if (separation_ && separation_->GetDstDim(3) == 3) return BuildWithSeparation(model);
  return BuildSampled(model);
}

BVPtr<BVInvColorTrafoEx> BVInvColorTrafoBuilder::BuildEx(BVTrafo* model) {
  if (!model) return nullptr;
  BVPtr<BVInvColorTrafoEx> inverse = BVNew<BVInvColorTrafoEx>();
  inverse->SetRefTrafo(model, false);
  inverse->SetDeltaMethod(deltaMethod_);
  inverse->SetApproach(approach_);
  const u32 type = model->GetSrcType();
  // IsBlack compares in Lab and its answer is a device value, so the short way to black needs a
  // model that leads from device values to a CIE type.
  if (BVColors::IsDeviceType(type) && BVColors::IsCIEType(model->GetDstType(type))) {
    const BVVector black = BVColors::GetBlack(type);
    inverse->SetBlack(model->Apply(black), black);
  }
  return inverse;
}

// The model and a conversion into the working type become one link, and the inverse searches in
// that link. Its source is then the working type, so a conversion goes in front where the model's
// own output type differs.
BVPtr<BVTrafoList> BVInvColorTrafoBuilder::BuildSampled(BVTrafo* model) {
  if (!model) return nullptr;
  const u32 srcType = model->GetSrcType(), dstType = model->GetDstType(srcType);
  const u32 workingType = GetWorkingType(dstType);
  BVTrafoList chain;
  chain.Append(model, false);
  chain.Append(NewConversion(dstType, workingType));
  BVPtr<BVLinkGenericTrafo> sampled = BVNew<BVLinkGenericTrafo>();
  sampled->SetTrafo(&chain);
  const BVPtr<BVInvColorTrafoEx> inverse = BuildEx(sampled.Get());
  BVPtr<BVTrafoList> result = BVNew<BVTrafoList>();
  if (inverse->GetSrcType() != dstType) result->Append(NewConversion(dstType, workingType));
  result->Append(inverse);
  if (inverse->GetDstType(0) != srcType) result->Append(NewConversion(srcType, srcType));
  return result;
}

// The separation is put before the model, so that the inverse searches CMY values. Its result then
// passes the same separation on the way to the inks. Both lists are filled by appendTo, because
// with a difference between them the result would be other inks than those the search tried.
BVPtr<BVTrafoList> BVInvColorTrafoBuilder::BuildWithSeparation(BVTrafo* model) {
  if (!model) return nullptr;
  const i32 inks = model->GetSrcDim();
  if (inks <= 3 && !separation_) return BuildSampled(model);
  const u32 type = model->GetSrcType();
  const bool hasExtraInks = inks > 3 && (inks != 4 || !separation_) && inks_;
  if (hasExtraInks && inks_->GetDstType(0) != type) inks_->Calc(model);
  const auto appendTo = [&](BVTrafoList& list) {
    list.Append(separation_);
    if (hasExtraInks) list.Append(inks_);
    list.Append(NewConversion(0, type));
  };
  BVTrafoList chain;
  chain.Append(NewConversion(kColorCMY, kColorCMY));
  appendTo(chain);
  chain.Append(model, false);
  BVPtr<BVTrafoList> result = BuildSampled(&chain);
  appendTo(*result);
  return result;
}

BVPtr<BVTrafoList> BVInvColorTrafoBuilder::BuildLabX(BVTrafo* model) {
  if (!model) return nullptr;
  BVPtr<BVInvColorTrafoOptimizeCMY> inverse = BVNew<BVInvColorTrafoOptimizeCMY>();
  inverse->SetRefTrafo(model, false);
  inverse->SetDeltaMethod(deltaMethod_);
  BVPtr<BVSetLabXRefColorTrafo> black = BVNew<BVSetLabXRefColorTrafo>(inverse.Get(), false);
  black->SetRefVector(BVColors::GetWhite(model->GetSrcType()));
  BVPtr<BVTrafoList> result = BVNew<BVTrafoList>();
  result->Append(black);
  result->Append(inverse);
  return result;
}

BVPtr<BVTrafoList> BVInvColorTrafoBuilder::BuildMultiColor(BVTrafo* model) {
  if (!model) return nullptr;
  const u32 dstType = model->GetDstType(model->GetSrcType());
  BVTrafoList chain;
  chain.Append(model, false);
  chain.Append(NewConversion(dstType, GetWorkingType(dstType)));
  // The search runs on tables built from the chain, not on the model itself, since a search calls
  // its forward transform many times.
  BVPtr<BVFastInkTrafo> quick = BVNew<BVFastInkTrafo>();
  quick->BuildTables(&chain, nullptr, nullptr, {}, 0, nullptr);
  BVPtr<BVInvColorTrafoCIESeparation> inverse = BVNew<BVInvColorTrafoCIESeparation>();
  inverse->SetRefTrafo(quick.Get(), false);
  inverse->SetDeltaMethod(deltaMethod_);
  inverse->SetSeparationSource(separation_.GetOrNull(), false);
  inverse->Prepare();
  BVPtr<BVTrafoList> result = BVNew<BVTrafoList>();
  result->Append(inverse);
  return result;
}

namespace {

// The settings of an inverse, which a table changes for the time of its calculation.
class InverseSettings {
 public:
  explicit InverseSettings(BVInvColorTrafo& inverse)
      : inverse_(inverse),
        precision_(inverse.GetPrecision()),
        startStep_(inverse.GetStartStep()),
        errorLimit_(inverse.GetErrLimit()) {}
  // Runs on each way out of a table's calculation, also when something raises. The start vector
  // was not saved: it ends empty, or the last grid point's guess would start later searches.
  ~InverseSettings() {
    inverse_.SetPrecision(precision_);
    inverse_.SetStartStep(startStep_);
    inverse_.SetErrLimit(errorLimit_);
    inverse_.SetStartVector(BVVector());
  }
  InverseSettings(const InverseSettings&) = delete;
  InverseSettings& operator=(const InverseSettings&) = delete;

 private:
  BVInvColorTrafo& inverse_;
  double precision_, startStep_, errorLimit_;
};

// What one thread calculates a table with.
struct InverseWorker {
  BVPtr<BVTrafo> trafo;  // holds the inverse
  BVInvColorTrafo* inverse;
};

// The caller's own transforms, and copies for other threads where there are any.
BVArray<InverseWorker> MakeWorkers(BVTrafo& trafo, BVInvColorTrafo& inverse) {
  BVArray<InverseWorker> workers;
  workers.Add({BVPtr<BVTrafo>(&trafo, false), &inverse});
  for (i32 i = 1; i < GetWorkerCount(); ++i) {
    const BVPtr<BVTrafo> clone = trafo.CloneForThread();
    BVTrafo* found = clone ? FindTrafo(clone.Get(), inverse.ClassName()) : nullptr;
    // Without an inverse of its own a thread would overwrite the target and last error of another,
    // so the list ends here. At the least the caller's own worker is left.
    if (!found || found == &inverse) break;
    workers.Add({clone, static_cast<BVInvColorTrafo*>(found)});
  }
  return workers;
}

// Takes a result as far as it is better than what the coarser grid gave.
BVVector ImproveGridValue(const InverseWorker& worker, const BVVector& color, BVVector value,
                          double errorLimit, double range) {
  BVColors::ClipColor(value);
  worker.inverse->SetStartVector(value);
  BVVector found = worker.trafo->Apply(color), difference;
  // Judged against the target that Apply has just set, so Apply has to come first. Both calls also
  // replace the device value by its limited one.
  const double before = worker.inverse->CalcDeviceError(difference, value);
  const double after = worker.inverse->CalcDeviceError(difference, found);
  const double distance = MaxDistance(value, found) / range;
  if (before <= errorLimit || before <= after || distance <= 0) return value;
  // Much change for little gain would make the table rough.
  double weight = (before - after) * 0.1 / distance;
  // Up to here, an error that falls from 5 to 3 for a change of 0.4 of the range gives 2 * 0.1 /
  // 0.4 = 0.5, halfway to the new value. A fourth channel of 0 doubles that, one of 100 leaves it.
  if (color.GetDim() > 3) weight *= 2 - color[3] * 0.01;
  weight = std::clamp(weight, 0.0, 1.0);
  return found * weight + value * (1 - weight);
}

// A table that samples a chain with an inverse in it. It begins with few grid points; what the
// search finds for them is the first guess for the points of the next, finer grid.
class InverseTable {
 public:
  InverseTable(BVTrafoList& chain, BVInvColorTrafo& inverse, i32 gridRequest);
  void Fill(BVSubProgress& progress);
  BVPtr<BVLinkGenericTrafo> NewLink() const;

 private:
  void MakeFirstValues(BVSubProgress& progress);
  void ImproveGrid(i32 size, BVSubProgress& progress);
  // Each cell is halved, so 5 becomes 9 and then 17, and the old points are points of the new grid
  // too, unless lastSize_ cuts the step short.
  i32 GetNextSize(i32 size) const { return std::min(2 * size - 1, lastSize_); }
  i64 CountSearches() const;
  bool IsSkipped(const BVVector& color, i32 size) const;

  BVArray<i32> GetGrid(i32 size) const { return BVArray<i32>(channels_, size); }
  i32 GetPointCount() const { return static_cast<i32>(table_->GetTable().GetGridPointCount()); }
  BVVector GetPlace(i32 point) const {
    BVVector place = table_->GetGridPoint(point);
    place.SetType(srcType_);
    return place;
  }

  BVInvColorTrafo& inverse_;
  const InverseSettings settings_;
  const u32 srcType_, dstType_;
  const i32 channels_;
  const double range_;
  double errorLimit_;
  // The coarsest and the finest grid that are searched, and the one that is wanted.
  i32 firstSize_, lastSize_, finalSize_;
  // The chain; the table samples what is in the middle.
  BVPtr<BVTrafoList> before_ = BVNew<BVTrafoList>(), middle_ = BVNew<BVTrafoList>(),
                     after_ = BVNew<BVTrafoList>();
  BVPtr<BVTrafoLutTrafo> table_ =
      BVNew<BVTrafoLutTrafo>(u32{BVHyperSquareWeights::kSimplexLinearFourth});
  BVArray<InverseWorker> workers_;
  i64 searches_ = 0, done_ = 0;
};

InverseTable::InverseTable(BVTrafoList& chain, BVInvColorTrafo& inverse, i32 gridRequest)
    : inverse_(inverse),
      settings_(inverse),
      srcType_(chain.GetSrcType()),
      dstType_(chain.GetDstType(srcType_)),
      channels_(chain.GetSrcDim()),
      range_(BVColors::GetValueRange(dstType_)),
      errorLimit_(inverse.GetErrLimit()) {
  lastSize_ = CalcGridPoints(channels_, gridRequest);
  firstSize_ = std::min(CalcGridPoints(channels_, -1), lastSize_);
  if (BVColors::IsDeviceType(srcType_)) firstSize_ = std::min(firstSize_, 5);
  finalSize_ = std::max(CalcGridPoints(channels_, -2), lastSize_);
  inverse.SetPrecision(range_ * 0.004);  // more is lost between the grid points
  // A table coarser than the default one gets a looser limit, both in the inverse and in the
  // member that ImproveGridValue is given.
  if (lastSize_ < CalcGridPoints(channels_, 0)) inverse.SetErrLimit(errorLimit_ = 0.5);
  constexpr i32 kFirstValuesOnly = -3;
  if (gridRequest == kFirstValuesOnly) {
    // With lastSize_ at 0 the loop in Fill does not run: the table takes its first values at the
    // final size, and no improvement follows.
    firstSize_ = finalSize_;
    lastSize_ = 0;
  }
  LinkTrafos(&chain, before_.Get(), middle_.Get(), after_.Get(), -3);
}

// At grid points of a finer grid dark colours are interpolated: black ink hides their error.
bool InverseTable::IsSkipped(const BVVector& color, i32 size) const {
  // The first grid is searched in full, as there is nothing coarser to interpolate from.
  return size > firstSize_ && color.GetDim() > 3 && color[3] > 99;
}

// Goes through the same sizes as Fill. Four channels with 5 and then 9 points give 625 + 6561 -
// 729 = 6457. The least answer is 1, because the progress is divided by it.
i64 InverseTable::CountSearches() const {
  i32 count = 0;
  for (i32 size = firstSize_; size <= lastSize_; size = GetNextSize(size)) {
    i32 points = static_cast<i32>(std::pow(size, channels_) + 0.5);
    if (size > firstSize_ && channels_ > 3) points -= points / size;  // the layer of full black
    count += points;
    // At the last size GetNextSize gives the same size again, and the loop would not end.
    if (size == lastSize_) break;
  }
  return std::max(count, 1);
}

// Those of the chain itself, or for device values of a quick model of it.
void InverseTable::MakeFirstValues(BVSubProgress& progress) {
  BVPtr<BVTrafo> first = middle_;
  if (!BVColors::IsCIEType(srcType_)) {
    progress.StepTo(0.2);
    // The chain is run on the first grid alone; the table is then filled from the model made of
    // those pairs.
    const BVMatrix grid = MakeGridPatches(srcType_, firstSize_);
    first = NewColorInterpolationTrafo(grid, middle_->ApplyMatrix(grid, &progress),
                                       kInterpolateTable, firstSize_ - 1);
  }
  progress.StepTo(1);
  table_->SetSrcRange(BVColors::GetMinimumColor(srcType_), BVColors::GetMaximumColor(srcType_));
  table_->SetTrafo(first, GetGrid(firstSize_), BVTrafoLutTrafo::kPrecomputed);
  if (srcType_ == kColorRGB) {
    // The first and the last grid point take the chain's own result, not the model's.
    for (const i32 point : {0, GetPointCount() - 1}) {
      table_->SetGridValue(point, middle_->Apply(GetPlace(point)));
    }
  }
}

// Each point has a first guess of its own, so that all cores can work on a grid.
void InverseTable::ImproveGrid(i32 size, BVSubProgress& progress) {
  // Results are collected apart and written into the table after the threads have ended, so that
  // it is merely read meanwhile. Column i of values belongs to the grid point in points[i], not to
  // grid point i.
  BVArray<i32> points;
  for (i32 i = 0; i < GetPointCount(); ++i) {
    if (!IsSkipped(GetPlace(i), size)) points.Add(i);
  }
  BVMatrix values(BVColors::GetChannelCount(dstType_), points.GetCount(), dstType_);
  values.GetBuffer();  // once, before threads write into it
  // What a coarser grid found is near already.
  const double step = (size > firstSize_ ? 0.25 : 1) * range_ / size;
  for (i32 i = 0; i < workers_.GetCount(); ++i) workers_[i].inverse->SetStartStep(step);
  const InverseWorker* const workers = workers_.GetData();
  ParallelFor(
      points.GetCount(), 16, workers_.GetCount(),
      [&](i64 first, i64 end, i32 index) {
        for (i32 i = static_cast<i32>(first); i < end; ++i) {
          const i32 point = points.GetData()[i];
          const BVVector value = ImproveGridValue(workers[index], GetPlace(point),
                                                  table_->GetGridValue(point), errorLimit_, range_);
          for (i32 row = 0; row < value.GetDim(); ++row) values.UncheckedAt(row, i) = value[row];
        }
      },
      [&](i64 finished) {
        const double part = static_cast<double>(done_ + finished) / static_cast<double>(searches_);
        progress.SetProgress(std::min(1.0, part));
      });
  done_ += points.GetCount();
  for (i32 i = 0; i < points.GetCount(); ++i) {
    table_->SetGridValue(points.GetAt(i), values.GetColumn(i));
  }
}

// Workers are cloned after the constructor has set precision and limit, so that their inverses
// have them too. Resampling to a finer grid interpolates the results so far; they are the first
// guesses there, and stay as they are where IsSkipped holds.
void InverseTable::Fill(BVSubProgress& progress) {
  MakeFirstValues(progress);
  workers_ = MakeWorkers(*middle_, inverse_);
  searches_ = CountSearches();
  for (i32 size = firstSize_; size <= lastSize_;) {
    ImproveGrid(size, progress);
    if (size >= lastSize_) break;
    size = GetNextSize(size);
    table_->Resample(GetGrid(size), BVTrafoLutTrafo::kBeyondCells);
  }
  if (table_->GetTable().GetGridSize(0) < finalSize_) {
    table_->Resample(GetGrid(finalSize_), BVTrafoLutTrafo::kBeyondCells);
  }
}

BVPtr<BVLinkGenericTrafo> InverseTable::NewLink() const {
  const auto getOrNull = [](const BVPtr<BVTrafoList>& list) {
    return list->GetCount() ? list.Get() : nullptr;
  };
  BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafoLists(getOrNull(before_), table_.Get(), getOrNull(after_), srcType_, dstType_,
                      finalSize_);
  return link;
}

}  // namespace

// The inverse has to be a part of the chain, as the threads' copies of it are looked up in clones.
// Its settings are put back when the table goes out of scope.
BVPtr<BVLinkGenericTrafo> BuildInverseTable(BVTrafoList* chain, BVInvColorTrafo* inverse,
                                            i32 gridRequest, BVProgress* progress) {
  if (!chain || !inverse) return nullptr;
  InverseTable table(*chain, *inverse, gridRequest);
  BVSubProgress part(progress, 0, 1);
  table.Fill(part);
  const BVPtr<BVLinkGenericTrafo> link = table.NewLink();
  if (progress) progress->SetProgress(1);
  return link;
}

void BVColorOptimizer::SetTrafoAndResetCache(BVTrafo* device, bool takeOver) {
  // Wrapped before the comparison, so that takeOver is honoured on the early return too.
  const BVPtr<BVTrafo> trafo(device, takeOver);
  if (trafo_.GetOrNull() == device) return;
  trafo_ = trafo;
  // It searches with the old transform; InvertColor makes a new one when it is needed.
  inverse_ = nullptr;
}

BVVector BVColorOptimizer::InvertColor(const BVVector& device, const BVVector& measuredColor,
                                       const BVVector& targetColor, BVVector& aim) {
  if (!trafo_) BVRaise(BVError::PtrInvalid, "BVColorOptimizer", __LINE__, "no device transform");
  if (!inverse_) {
    inverse_ = BVNew<BVInvColorTrafoKeepSeparation>(1u);
    inverse_->SetRefTrafo(trafo_.Get(), false);
  }
  inverse_->SetDeltaMethod(deltaMethod_);
  const BVVector target = ConvertColor(kColorLab, targetColor);
  const BVVector measured = ConvertColor(kColorLab, measuredColor);
  const BVVector modelled = ConvertColor(kColorLab, trafo_->Apply(device));
  aim = target;
  const BVColorDifference usual;
  const double miss = usual.CalcDelta(target, measured);
  if (miss <= leastDifference_) return device;

  // As much of the miss as the model can be trusted for: less where it is wrong about this colour.
  inverse_->SetRefVector(device);
  const auto search = [&](double weight, double size) {
    // The gap is added to the model's own colour, not to the target, which cancels what the model
    // has wrong there. In lightness, with target 50, measured 47 and modelled 48, differences of 3
    // and 2 give the weight 3 / (2 + 3) = 0.6, the aim 48 + 1.8 = 49.8 and an error limit of 0.18.
    aim = modelled + (target - measured) * weight;
    inverse_->SetErrLimit(0.1 * weight * size);
    return inverse_->Apply(aim);
  };
  const auto getWeight = [&](const BVColorDifference& difference, double size) {
    return size / (difference.CalcDelta(target, modelled) + size);
  };
  const double weight = getWeight(usual, miss);
  BVVector result = search(weight, miss);
  // If the aim was not reached, the formula of deltaMethod_ gives a second weight. It is tried
  // when smaller, since the aim then lies nearer to the modelled colour; aim and result are those
  // of the last search.
  if (inverse_->GetLastError() > inverse_->GetErrLimit()) {
    const BVColorDifference other(deltaMethod_);
    const double otherMiss = other.CalcDelta(target, measured);
    // A miss of 0 by this formula could lead to 0 / 0, so the first weight stays.
    const double smaller = otherMiss > 0 ? getWeight(other, otherMiss) : weight;
    if (weight > smaller) result = search(smaller, otherMiss);
  }
  return result;
}

BVMatrix BVColorOptimizer::InvertColorList(const BVMatrix& device, const BVMatrix& measured,
                                           const BVMatrix& target, BVMatrix& aims,
                                           BVProgress* progress) {
  BVMatrix result = device;
  aims = ConvertColors(kColorLab, target);
  for (i32 i = 0; i < device.GetCols(); ++i) {
    if (progress) progress->SetProgress(i / std::max(device.GetCols() - 1.0, 1.0));
    BVVector aim;
    result.SetColumn(
        i, InvertColor(device.GetColumn(i), measured.GetColumn(i), target.GetColumn(i), aim));
    aims.SetColumn(i, aim);
  }
  if (progress) progress->SetProgress(1);
  return result;
}
