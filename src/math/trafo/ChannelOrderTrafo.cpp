/*
 * Moves the channels of a colour by a table that holds the target of each channel. Setters pad the
 * table with channels that stay in place, and SetOrder trims such channels from its end again, so
 * an empty table is the identity. Inverting leaves the table alone and only changes the direction
 * in which Apply reads it.
 */
#include "math/trafo/ChannelOrderTrafo.h"

#include <algorithm>

namespace {
constexpr i32 kMaxChannels = 36 * 36 - 1;  // of any colour type
}

void BVChannelOrderTrafo::SetOrder(const BVString& text) {
  const BVArray<i32> targets(text);
  order_.SetSize(targets.GetCount());
  for (i32 i = 0; i < targets.GetCount(); ++i) SetChannel(i, targets[i]);
  TrimOrder();
}

void BVChannelOrderTrafo::SetChannel(i32 channel, i32 target) {
  const i32 largest = std::max(channel, target);
  // This must come before the loop, which would not end for INT32_MAX.
  if (largest > kMaxChannels) BVRaise(BVError::ArgErr, "BVChannelOrderTrafo", __LINE__);
  // Padding reaches the target too: 1 to 3 in an empty order gives 0 3 2 3.
  for (i32 i = order_.GetCount(); i <= largest; ++i) order_.Add(i);
  order_.ElementAt(channel) = target;
}

i32 BVChannelOrderTrafo::MapChannel(i32 channel) const {
  return channel >= 0 && channel < order_.GetCount() ? order_[channel] : channel;
}

i32 BVChannelOrderTrafo::GetChannelCount() const {
  return order_.IsEmpty() ? 0 : *std::max_element(order_.begin(), order_.end()) + 1;
}

void BVChannelOrderTrafo::TrimOrder() {
  i32 count = order_.GetCount();
  while (count > 0 && order_.GetData()[count - 1] == count - 1) --count;
  order_.SetSize(count);
}

BVVector BVChannelOrderTrafo::Apply(const BVVector& in) {
  // Starting from a copy keeps the channels that nothing is moved to.
  BVVector out = in;
  const i32 *order = order_.GetData(), count = std::min(order_.GetCount(), in.GetDim());
  for (i32 i = 0; i < count; ++i) {
    if (isInverted_) {
      // With the order 2 0 1, 10 20 30 becomes 30 10 20 here, and 20 30 10 in the other branch.
      out[i] = in[order[i]];
    } else {
      out[order[i]] = in[i];
    }
  }
  return out;
}
