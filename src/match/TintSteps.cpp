#include "match/TintSteps.h"

#include <algorithm>
#include <cmath>

#include "color/space/Colors.h"
#include "color/table/LinkTable.h"
#include "match/ICCTrafoMgr.h"

namespace {

// An ink alone has a table with this many steps, and the same tints.
constexpr i32 kSteps = BVLinkTable::kMaxGridPoints - 1;

// The tints of an ink at all steps.
using Tones = BVArray<BVVector>;

Tones GetTones(const BVMatrix& tints) {
  Tones tones;
  for (i32 step = 0; step <= kSteps; ++step) {
    const double place = double{1} * step * (tints.GetCols() - 1) / kSteps;
    const i32 column = std::min(static_cast<i32>(place), tints.GetCols() - 2);
    const double part = place - column;
    tones.Add(tints.GetColumn(column) * (1 - part) + tints.GetColumn(column + 1) * part);
  }
  return tones;
}

// How far a straight line between two steps leads past those that lie between them.
double CalcBend(const Tones& tones, i32 first, i32 last) {
  double bend = 0;
  const BVVector &a = tones.GetAt(first), &b = tones.GetAt(last);
  for (i32 step = first + 1; step < last; ++step) {
    const double part = double{1} * (step - first) / (last - first);
    const BVVector& tone = tones.GetAt(step);
    for (i32 i = 0; i < tone.GetDim(); ++i) {
      bend = std::max(bend, std::abs(a[i] + part * (b[i] - a[i]) - tone[i]));
    }
  }
  return bend;
}

// The fewest places with no greater bend between them.
BVArray<i32> FindPlaces(const Tones& tones, double bend) {
  BVArray<i32> places{0};
  while (places.Last() < kSteps) {
    i32 next = places.Last() + 1;
    while (next < kSteps && CalcBend(tones, places.Last(), next + 1) <= bend) ++next;
    places.Add(next);
  }
  return places;
}

// None where equal steps will do.
BVArray<i32> ChoosePlaces(const BVMatrix& tints, i32 points) {
  constexpr double kUnseen = 1;
  if (tints.GetCols() <= 2 || points < 3 || points > kSteps) return {};
  const Tones tones = GetTones(tints);
  double most = 0;
  for (i32 i = 1; i < points; ++i) {
    most =
        std::max(most, CalcBend(tones, (i - 1) * kSteps / (points - 1), i * kSteps / (points - 1)));
  }
  if (most <= kUnseen) return {};
  double least = 0;
  BVArray<i32> places;
  for (i32 tries = 0; tries < 8; ++tries) {
    const double bend = (least + most) / 2;
    const BVArray<i32> found = FindPlaces(tones, bend);
    if (found.GetCount() > points) {
      least = bend;
    } else {
      most = bend;
      places = found;
    }
  }
  while (!places.IsEmpty() && places.GetCount() < points) {  // the widest step gets another point
    i32 widest = 1;
    for (i32 i = 2; i < places.GetCount(); ++i) {
      const auto getWidth = [&places](i32 at) { return places.GetAt(at) - places.GetAt(at - 1); };
      if (getWidth(i) > getWidth(widest)) widest = i;
    }
    places.InsertAt(widest, (places.GetAt(widest - 1) + places.GetAt(widest)) / 2);
  }
  return places;
}

}  // namespace

BVPtr<TintSteps> TintSteps::New(const BVTrafoRequest& request, i32 processInks, i32 points) {
  if (!request.rules) return nullptr;
  const BVPtr<TintSteps> steps = BVNew<TintSteps>();
  steps->places_.SetSize(processInks);
  const BVSpotColorTypeFilter filter(request.chain.use);
  bool isBent = false;
  for (const BVString& ink : request.inks.GetChannelNames()) {
    const BVSpotColorRule& rule =
        request.rules->GetItemByName(ink, BVLibBase::kItemIsPattern, &filter);
    steps->places_.Add(rule.conversion == BVSpotColorRule::kFixed
                           ? ChoosePlaces(rule.dstTints.GetTints(), points)
                           : BVArray<i32>());
    isBent |= !steps->places_.Last().IsEmpty();
  }
  return isBent ? steps : nullptr;
}

BVPtr<TintSteps> TintSteps::NewInverse() const {
  const BVPtr<TintSteps> inverse = BVNew<TintSteps>(*this);
  inverse->isInverse_ = !isInverse_;
  return inverse;
}

u32 TintSteps::GetSrcType() const {
  return BVColors::GetNCLRColorType(GetSrcDim());
}

double TintSteps::Lead(i32 channel, double tint) const {
  const BVArray<i32>& places = places_.GetAt(channel);
  if (places.IsEmpty()) return tint;
  const i32 last = places.GetCount() - 1;
  const double x = std::clamp(tint / 100, 0.0, 1.0);
  if (isInverse_) {
    const i32 point = std::min(static_cast<i32>(x * last), last - 1);
    const i32 from = places.GetAt(point), to = places.GetAt(point + 1);
    return (from + (x * last - point) * (to - from)) * 100 / kSteps;
  }
  i32 point = 0;
  while (point < last - 1 && places.GetAt(point + 1) <= x * kSteps) ++point;
  const i32 from = places.GetAt(point), to = places.GetAt(point + 1);
  return (point + (x * kSteps - from) / (to - from)) * 100 / last;
}

BVVector TintSteps::Apply(const BVVector& in) {
  BVVector out = in;
  for (i32 i = 0; i < places_.GetCount(); ++i) out[i] = Lead(i, in[i]);
  return out;
}

BVMatrix TintSteps::ApplyColumns(const BVMatrix& in) {
  BVMatrix out = in;
  for (i32 i = 0; i < places_.GetCount(); ++i) {
    if (places_.GetAt(i).IsEmpty()) continue;
    for (i32 column = 0; column < in.GetCols(); ++column) {
      out.At(i, column) = Lead(i, in.Get(i, column));
    }
  }
  return out;
}
