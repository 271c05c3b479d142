#include "spot/SpotColorWorkflowTrafo.h"

#include <algorithm>

#include "chart/model/ColorChart.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/SubtractiveInkTrafo.h"
#include "icc/profile/ProfileInks.h"
#include "math/trafo/TrafoList.h"
#include "spot/SpotColorOptimizer.h"

namespace {

constexpr i32 kToneSteps = 16;
constexpr double kNoInk = 1e-6;

// RGB counts light, all other devices ink.
double GetInk(const BVVector& device, i32 channel) {
  return device.GetType() == kColorRGB ? 1 - device[channel] / 255 : device[channel] / 100;
}

void SetInk(BVVector& device, i32 channel, double ink) {
  ink = std::clamp(ink, 0.0, 1.0);
  device[channel] = device.GetType() == kColorRGB ? 255 * (1 - ink) : 100 * ink;
}

bool HasInk(const BVVector& device) {
  for (i32 i = 0; i < device.GetDim(); ++i) {
    if (GetInk(device, i) > kNoInk) return true;
  }
  return false;
}

bool IsConverted(const BVSpotColorRule& rule) {
  return rule.conversion != BVSpotColorRule::kPreserved &&
         rule.conversion != BVSpotColorRule::kRemoved &&
         rule.conversion != BVSpotColorRule::kTooFarOff;
}

BVVector Mix(const BVVector& a, const BVVector& b, double part) {
  BVVector result = a * (1 - part) + b * part;
  result.SetType(a.GetType());
  return result;
}

BVPtr<BVTrafo> Require(BVPtr<BVTrafo> trafo) {
  if (!trafo) {
    BVRaise(BVError::UnknownDstProfile, "BVSpotColorWorkflowTrafo", __LINE__,
            "a profile lacks a direction");
  }
  return trafo;
}

// The same transform with XYZ on its side of the colours.
BVPtr<BVTrafo> WithXYZ(const BVPtr<BVTrafo>& trafo, bool isForward) {
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  if (isForward) {
    list->Append(trafo);
    list->Append(BVNew<BVDefaultColorTrafo>(trafo->GetDstType(trafo->GetSrcType()), kColorXYZ));
  } else {
    list->Append(BVNew<BVDefaultColorTrafo>(kColorXYZ, trafo->GetSrcType()));
    list->Append(trafo);
  }
  return list;
}

}  // namespace

void BVSpotColorWorkflowTrafo::SetReferenceTargetData(const BVFileSpec& file) {
  reference_ = nullptr;
  if (!file.HasName()) return;
  const BVPtr<BVColorChart> chart = BVNew<BVColorChart>();
  if (file.DetectFileKind() == BVFileSpec::kProfile) {
    BVICCProfile profile;
    profile.ReadFile(file);
    if (profile.GetHeader().deviceClass != FourCC("nmcl")) {
      const i32 count = BVColors::GetChannelCount(profile.GetColorSpace());
      BVMatrix colors(3, count, kColorLab);
      for (i32 i = 0; i < count; ++i) {
        colors.SetColumn(i, ConvertColor(kColorLab, GetProfileInkColor(profile, i, false)));
        chart->SetSampleInfo(BVChartInfo::kSampleName, i, GetProfileInkName(profile, i, false));
      }
      chart->SetData(colors, BVColorChart::kReplaceClass);
      reference_ = chart;
      return;
    }
  }
  chart->LoadFile(file);
  reference_ = chart;
}

BVVector BVSpotColorWorkflowTrafo::FindReferenceColor(const BVString& name) const {
  const BVMatrix colors = reference_ ? reference_->GetData(kClassCIE) : BVMatrix();
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    if (BVInkColorSpace::ChannelNamesMatch(reference_->GetSampleInfo(BVChartInfo::kSampleName, i),
                                           name)) {
      return colors.GetColumn(i);
    }
  }
  return BVVector();
}

i32 BVSpotColorWorkflowTrafo::GetDstDim(i32) const {
  return BVColors::GetChannelCount(dstType_);
}

u32 BVSpotColorWorkflowTrafo::GetSrcType() const {
  return inks_.IsEmpty() ? processType_ : BVColors::GetNCLRColorType(GetSrcDim());
}

void BVSpotColorWorkflowTrafo::SetProcess(const BVICCProfile* document,
                                          const BVICCProfile& destination,
                                          const BVPtr<BVTrafo>& process) {
  process_ = process && process->GetSrcType() ? process : nullptr;
  processType_ = process_ ? process_->GetSrcType() : document ? document->GetColorSpace() : 0;
  processDim_ = BVColors::GetChannelCount(processType_);
  dstType_ = destination.GetColorSpace();
  if (const u32 type = process_ ? process_->GetDstType(processType_) : 0;
      BVColors::IsCIEType(type)) {
    dstType_ = type;
  }
  if (process_ || !processDim_ || processType_ == destination.GetColorSpace()) return;
  process_ = BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      WithXYZ(Require(document->GetForwardTrafo(intent_)), true),
      WithXYZ(Require(destination.GetInverseTrafo(intent_)), false)});
}

void BVSpotColorWorkflowTrafo::Setup(const BVICCProfile* document, const BVICCProfile* destination,
                                     const BVArray<BVSpotColorRule>& rules,
                                     const BVArray<BVSpotColor>& colors,
                                     BVArray<BVSpotColorReportItem>* items,
                                     const BVPtr<BVTrafo>& process, BVTrafo* spotTrafo,
                                     BVProgress* progress) {
  if (!destination) BVRaise(BVError::UnknownDstProfile, "BVSpotColorWorkflowTrafo", __LINE__);
  if (rules.GetCount() != colors.GetCount() || (items && items->GetCount() != rules.GetCount())) {
    BVRaise(BVError::DimMismatch, "BVSpotColorWorkflowTrafo", __LINE__);
  }
  SetProcess(document, *destination, process);
  // Libraries hold colours as they look, so they are printed as they look.
  const i32 spotIntent = intent_ >= 0 ? intent_ : kIntentAbsolute;
  const u32 space = destination->GetColorSpace();
  const bool isDevice = !BVColors::IsCIEType(space);  // else colours stay what they look like
  if (isDevice) {
    forward_ = WithXYZ(Require(destination->GetForwardTrafo(spotIntent)), true);
    inverse_ = WithXYZ(Require(destination->GetInverseTrafo(spotIntent)), false);
  } else {
    forward_ = BVNew<BVDefaultColorTrafo>(space, kColorXYZ);
    inverse_ = BVNew<BVDefaultColorTrafo>(kColorXYZ, space);
  }
  white_ = BVColors::GetWhite(space);
  paper_ = forward_->Apply(white_);

  BVSpotColorSolver solver(isDevice ? destination : nullptr, spotIntent, spotTrafo,
                           measurements_.GetOrNull());
  inks_.RemoveAll();
  order_.RemoveAll();
  for (i32 i = 0; i < rules.GetCount(); ++i) {
    if (progress) progress->SetProgress(double{1} * i / rules.GetCount());
    BVSpotColorRule rule = rules.GetAt(i);
    Ink ink;
    if (IsConverted(rule)) {
      BVSpotColor color = colors.GetAt(i);
      if (const BVVector target = FindReferenceColor(rule.GetName()); target.GetDim()) {
        color.SetColor(target);
      }
      BVVector solid;
      if (rule.conversion == BVSpotColorRule::kFixed) {
        solid = rule.GetDstDCSVector();
      } else if (optimize_) {
        solid = solver.Solve(rule, color);
        if (!isDevice && color.GetColor().GetDim()) {  // nothing to search for
          solid = ConvertColor(space, rule.targetCIEColor);
          rule.SetOptimizedDstValue(solid);
        }
      } else if (color.GetColor().GetDim()) {
        solid = inverse_->Apply(ConvertColor(kColorXYZ, color.GetColor()));
      }
      if (solid.GetDim() != white_.GetDim()) {
        BVRaise(BVError::SpotColorNotFound, "BVSpotColorWorkflowTrafo", __LINE__,
                rule.GetName().CStr());
      }
      solid.SetType(white_.GetType());
      const bool isPlain = forReport_ || rule.conversion == BVSpotColorRule::kFixed;
      ink.tones = isPlain ? BVArray<BVVector>{white_, solid} : MakeTones(color, solid);
      ink.opacity = std::clamp(color.GetOpacity(), 0.0, 1.0);
    }
    inks_.Add(ink);
    order_.Add(i);
    if (items) (*items)[i] = BVSpotColorReportItem(rule);
  }
  i32* const order = order_.GetBuffer();
  std::stable_sort(order, order + order_.GetCount(), [&rules](i32 a, i32 b) {
    return rules.GetAt(a).printingOrder < rules.GetAt(b).printingOrder;
  });
}

// The tints of a colour as the device prints them, bent so that they end in nothing and in the
// solid.
BVArray<BVVector> BVSpotColorWorkflowTrafo::MakeTones(const BVSpotColor& color,
                                                      const BVVector& solid) const {
  BVSubtractiveInkTrafo model;
  BVMatrix tintColors;
  const BVMatrix tints = color.GetTints(tintColors);
  if (tints.GetCols() > 2) {
    model.SetInksFromData(0, tints, tintColors, BVSubtractiveInkTrafo::kFitToneCurves);
  } else {
    model.SetSubstrate(paper_);
    model.AddInk(color.GetColor());
  }
  const auto print = [&](double tint) {
    return inverse_->Apply(ConvertColor(kColorXYZ, model.GetToneColor(0, tint)));
  };
  const BVVector first = print(0), last = print(1);
  BVArray<BVVector> tones;
  for (i32 step = 0; step <= kToneSteps; ++step) {
    const double tint = double{1} * step / kToneSteps;
    BVVector tone = print(tint) + Mix(white_, solid, tint) - Mix(first, last, tint);
    tone.SetType(white_.GetType());
    for (i32 i = 0; i < tone.GetDim() && !BVColors::IsCIEType(tone.GetType()); ++i) {
      SetInk(tone, i, GetInk(tone, i));  // within its range
    }
    tones.Add(tone);
  }
  return tones;
}

template <class Print>
void BVSpotColorWorkflowTrafo::ForInks(const BVVector& in, Print&& print) const {
  for (const i32 i : order_) {
    const Ink& ink = inks_.GetAt(i);
    const double tint = std::clamp(in.Get(processDim_ + i) / 100, 0.0, 1.0);
    if (ink.tones.IsEmpty() || tint <= kNoInk) continue;
    const double place = tint * (ink.tones.GetCount() - 1);
    const i32 step = std::min(static_cast<i32>(place), ink.tones.GetCount() - 2);
    print(Mix(ink.tones.GetAt(step), ink.tones.GetAt(step + 1), place - step), ink.opacity * tint);
  }
}

BVVector BVSpotColorWorkflowTrafo::Apply(const BVVector& in) {
  BVVector device = white_;
  BVVector color;  // of the overprint, once there is one
  if (processDim_) {
    BVVector process = in.SubVector(0, processDim_);
    process.SetType(processType_);
    device = process_ ? process_->Apply(process) : process;
  }
  const auto printOver = [&](const BVVector& tone, double hidden) {
    const BVVector over = forward_->Apply(tone);
    for (i32 k = 0; k < 3; ++k) {
      const double filtered = color[k] * over[k] / std::max(paper_[k], kNoInk);
      color[k] = hidden * over[k] + (1 - hidden) * filtered;
    }
  };
  if (BVColors::IsCIEType(dstType_)) {
    color = ConvertColor(kColorXYZ, device);
    ForInks(in, printOver);
    return ConvertColor(dstType_, color);
  }

  device.SetType(dstType_);
  ForInks(in, [&](const BVVector& tone, double hidden) {
    if (HasInk(device)) {
      if (!color.GetDim()) color = forward_->Apply(device);
      printOver(tone, hidden);
    }
    for (i32 i = 0; i < device.GetDim(); ++i) {
      SetInk(device, i, 1 - (1 - (1 - hidden) * GetInk(device, i)) * (1 - GetInk(tone, i)));
    }
  });
  if (!color.GetDim()) return device;
  const BVVector wanted = inverse_->Apply(color), made = inverse_->Apply(forward_->Apply(device));
  for (i32 i = 0; i < device.GetDim(); ++i) {
    SetInk(device, i, GetInk(device, i) + GetInk(wanted, i) - GetInk(made, i));
  }
  return device;
}

BVPtr<BVTrafo> BVSpotColorWorkflowTrafo::CloneForThread() {
  const BVPtr<BVSpotColorWorkflowTrafo> clone = BVNew<BVSpotColorWorkflowTrafo>(*this);
  for (BVPtr<BVTrafo>* const part : {&clone->process_, &clone->forward_, &clone->inverse_}) {
    if (!*part) continue;
    *part = (*part)->CloneForThread();
    if (!*part) return nullptr;
  }
  return clone;
}
