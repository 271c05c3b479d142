#include "device/inverse/InvColorTrafoBuilder.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"
#include "color/table/LinkTrafos.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/InkModels.h"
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
      static_cast<BVInvColorTrafo*>(ref_.Get())->SetRefVector(reference);
    }
    return in;
  }
};

BVPtr<BVTrafo> NewConversion(u32 srcType, u32 dstType) {
  return BVNew<BVDefaultColorTrafo>(srcType, dstType);
}

}  // namespace

void BVInvColorTrafoCIESeparation::Prepare() {
  cmykInverse_ = nullptr;
  if (source_) {
    BVInvColorTrafoBuilder builder(difference_.GetMethod(), source_.Get(), nullptr, false);
    cmykInverse_ = builder.BuildWithSeparation(ref_.GetOrNull());
  }
  inks_ = BVNew<BVCIESeparation>();
  inks_->Calc(ref_.GetOrNull());
}

BVVector BVInvColorTrafoCIESeparation::LimitDevice(const BVVector& device) {
  if (highestInks_.GetDim() < 3) return BVInvColorTrafoOptimizeCMY::LimitDevice(device);
  BVVector limited = device;
  limited.ClipVector(lowestInks_, highestInks_, 0, 2);
  return BVInvColorTrafoOptimizeCMY::LimitDevice(limited);
}

BVVector BVInvColorTrafoCIESeparation::Apply(const BVVector& in) {
  if (!inks_) Prepare();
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
  return Invert(in);
}

u32 BVInvColorTrafoBuilder::GetWorkingType(u32 type) const {
  return BVColors::IsCIEType(type)
             ? BVColorDifference(std::max(deltaMethod_, 0)).GetWorkingType(kColorLab)
             : type;
}

BVPtr<BVTrafo> BVInvColorTrafoCIESeparation::CloneForThread() {
  if (!inks_) Prepare();
  // The inverse within remembers its last colour, as this one does.
  const BVPtr<BVTrafo> inverse = cmykInverse_ ? cmykInverse_->CloneForThread() : nullptr;
  if (cmykInverse_ && !inverse) return nullptr;
  const BVPtr<BVTrafo> clone = BVInvColorTrafoOptimizeCMY::CloneForThread();
  if (clone) static_cast<BVInvColorTrafoCIESeparation*>(clone.Get())->cmykInverse_ = inverse;
  return clone;
}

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
  const u32 type = model->GetSrcType();
  if (BVColors::IsDeviceType(type) && BVColors::IsCIEType(model->GetDstType(type))) {
    const BVVector black = BVColors::GetBlack(type);
    inverse->SetBlack(model->Apply(black), black);
  }
  return inverse;
}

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

struct TableSizes {
  i32 first, last, final;  // the coarsest and the finest grid that are calculated, and that wanted
};

// At grid points of a finer grid dark colours are interpolated: black ink hides their error.
bool IsSkipped(const BVVector& color, const TableSizes& sizes, i32 size) {
  return size > sizes.first && color.GetDim() > 3 && color[3] > 99;
}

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
  BVVector found = worker.trafo->Apply(color), difference, unused;
  const double before = worker.inverse->CalcDeviceError(difference, unused, value);
  unused = BVVector();
  const double after = worker.inverse->CalcDeviceError(difference, unused, found);
  const double distance = MaxDistance(value, found) / range;
  if (before <= errorLimit || before <= after || distance <= 0) return value;
  // Much change for little gain would make the table rough.
  double weight = (before - after) * 0.1 / distance;
  if (color.GetDim() > 3) weight *= 2 - color[3] * 0.01;
  weight = std::clamp(weight, 0.0, 1.0);
  return found * weight + value * (1 - weight);
}

i32 CountPoints(const TableSizes& sizes, i32 channels) {
  i32 count = 0;
  for (i32 size = sizes.first; size <= sizes.last;) {
    i32 points = static_cast<i32>(std::pow(size, channels) + 0.5);
    if (size > sizes.first && channels > 3) points -= points / size;  // the layer of full black
    count += points;
    if (size == sizes.last) break;
    size = std::min(2 * size - 1, sizes.last);
  }
  return std::max(count, 1);
}

}  // namespace

BVPtr<BVLinkGenericTrafo> BuildInverseTable(BVTrafoList* chain, BVInvColorTrafo* inverse,
                                            i32 gridRequest, BVProgress* progress) {
  if (!chain || !inverse) return nullptr;
  const u32 srcType = chain->GetSrcType(), dstType = chain->GetDstType(srcType);
  const i32 channels = chain->GetSrcDim();
  const double range = BVColors::GetValueRange(dstType);
  const InverseSettings settings(*inverse);
  BVSubProgress part(progress, 0, 1);

  TableSizes sizes;
  sizes.last = CalcGridPoints(channels, gridRequest);
  sizes.first = std::min(CalcGridPoints(channels, -1), sizes.last);
  if (BVColors::IsDeviceType(srcType)) sizes.first = std::min(sizes.first, 5);
  sizes.final = std::max(CalcGridPoints(channels, -2), sizes.last);
  double errorLimit = inverse->GetErrLimit();
  inverse->SetPrecision(range * 0.004);  // more is lost between the grid points
  if (sizes.last < CalcGridPoints(channels, 0)) inverse->SetErrLimit(errorLimit = 0.5);
  if (gridRequest == -3) {
    sizes.first = sizes.final;
    sizes.last = 0;
  }

  BVPtr<BVTrafoList> before = BVNew<BVTrafoList>(), middle = BVNew<BVTrafoList>(),
                     after = BVNew<BVTrafoList>();
  LinkTrafos(chain, before.Get(), middle.Get(), after.Get(), -3);

  // First values: the chain itself, or for device values a quick model of it.
  BVPtr<BVTrafo> first = middle;
  if (!BVColors::IsCIEType(srcType)) {
    part.StepTo(0.2);
    const BVMatrix grid = MakeGridPatches(srcType, sizes.first);
    first = NewColorInterpolationTrafo(grid, middle->ApplyMatrix(grid, &part), kInterpolateTable,
                                       sizes.first - 1);
  }
  part.StepTo(1);

  BVPtr<BVTrafoLutTrafo> table =
      BVNew<BVTrafoLutTrafo>(u32{BVHyperSquareWeights::kSimplexLinearFourth});
  const auto getGrid = [&](i32 size) { return BVArray<i32>(channels, size); };
  table->SetSrcRange(BVColors::GetMinimumColor(srcType), BVColors::GetMaximumColor(srcType));
  table->SetTrafo(first, getGrid(sizes.first), BVTrafoLutTrafo::kPrecomputed);
  const auto getPlace = [&](i32 point) {
    BVVector place = table->GetGridPoint(point);
    place.SetType(srcType);
    return place;
  };
  if (srcType == kColorRGB) {
    const i32 last = static_cast<i32>(table->GetTable().GetGridPointCount()) - 1;
    for (const i32 point : {0, last}) table->SetGridValue(point, middle->Apply(getPlace(point)));
  }

  // Each point has a first guess of its own, so that all cores can work on a grid.
  BVArray<InverseWorker> workers = MakeWorkers(*middle, *inverse);
  const double total = CountPoints(sizes, channels);
  i64 done = 0;
  for (i32 size = sizes.first; size <= sizes.last;) {
    BVArray<i32> points;
    for (i32 i = 0; i < static_cast<i32>(table->GetTable().GetGridPointCount()); ++i) {
      if (!IsSkipped(getPlace(i), sizes, size)) points.Add(i);
    }
    BVMatrix values(BVColors::GetChannelCount(dstType), points.GetCount(), dstType);
    values.GetBuffer();
    // What a coarser grid found is near already.
    const double step = (size > sizes.first ? 0.25 : 1) * range / size;
    for (i32 i = 0; i < workers.GetCount(); ++i) workers[i].inverse->SetStartStep(step);
    const InverseWorker* const worker = workers.GetData();
    ParallelFor(
        points.GetCount(), 16, workers.GetCount(),
        [&](i64 first, i64 end, i32 index) {
          for (i32 i = static_cast<i32>(first); i < end; ++i) {
            const i32 point = points.GetData()[i];
            const BVVector value = ImproveGridValue(worker[index], getPlace(point),
                                                    table->GetGridValue(point), errorLimit, range);
            for (i32 row = 0; row < value.GetDim(); ++row) values.UncheckedAt(row, i) = value[row];
          }
        },
        [&](i64 finished) {
          part.SetProgress(std::min(1.0, static_cast<double>(done + finished) / total));
        });
    done += points.GetCount();
    for (i32 i = 0; i < points.GetCount(); ++i) {
      table->SetGridValue(points.GetAt(i), values.GetColumn(i));
    }
    if (size >= sizes.last) break;
    size = std::min(2 * size - 1, sizes.last);
    table->Resample(getGrid(size), BVTrafoLutTrafo::kBeyondCells);
  }
  if (table->GetTable().GetGridSize(0) < sizes.final) {
    table->Resample(getGrid(sizes.final), BVTrafoLutTrafo::kBeyondCells);
  }

  const auto getOrNull = [](const BVPtr<BVTrafoList>& list) {
    return list->GetCount() ? list.Get() : nullptr;
  };
  BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafoLists(getOrNull(before), table.Get(), getOrNull(after), srcType, dstType,
                      sizes.final);
  if (progress) progress->SetProgress(1);
  return link;
}

void BVColorOptimizer::SetTrafoAndResetCache(BVTrafo* device, bool takeOver) {
  const BVPtr<BVTrafo> trafo(device, takeOver);
  if (trafo_.GetOrNull() == device) return;
  trafo_ = trafo;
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
    aim = modelled + (target - measured) * weight;
    inverse_->SetErrLimit(0.1 * weight * size);
    return inverse_->Apply(aim);
  };
  const auto getWeight = [&](const BVColorDifference& difference, double size) {
    return size / (difference.CalcDelta(target, modelled) + size);
  };
  const double weight = getWeight(usual, miss);
  BVVector result = search(weight, miss);
  if (inverse_->GetLastError() > inverse_->GetErrLimit()) {
    const BVColorDifference other(deltaMethod_);
    const double otherMiss = other.CalcDelta(target, measured);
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
