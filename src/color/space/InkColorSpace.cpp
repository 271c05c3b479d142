/*
 * Keeps an ordered list of channel names together with an optional stored colour type. The lookups
 * compare names leniently through ChannelNamesMatch, except for the RGB prefix and name checks,
 * which use ==. The type is worked out from the names while none is stored, so the editing methods
 * here set it back to 0 once they change a name; SetCMYK stores its own instead. Set operations
 * are built on FindChannel, AddChannel and RemoveChannel and inherit their matching and that
 * reset.
 */
#include "color/space/InkColorSpace.h"

#include <algorithm>

#include "color/space/Colors.h"

namespace {

constexpr const char* kRGBNames[] = {"RGB_R", "RGB_G", "RGB_B"};

}  // namespace

BVInkColorSpace BVInkColorSpace::MakeCMYK() {
  BVInkColorSpace space;
  space.SetCMYK();
  return space;
}

BVInkColorSpace BVInkColorSpace::MakeRGB() {
  BVInkColorSpace space(kRGBNames[0], kRGBNames[1], kRGBNames[2]);
  space.type_ = kColorRGB;
  return space;
}

BVInkColorSpace BVInkColorSpace::MakeForType(u32 type) {
  if (type == kColorCMYK) return MakeCMYK();
  if (type == kColorRGB) return MakeRGB();
  // Unlike the two cases above, these spaces carry no stored type, so GetColorType derives it from
  // their names.
  if (type == kColorCMY) return BVInkColorSpace("Cyan", "Magenta", "Yellow");
  return type == kColorGray ? BVInkColorSpace("Black") : BVInkColorSpace();
}

u32 BVInkColorSpace::GetColorType() const {
  if (type_) return type_;
  const i32 count = GetChannelCount();
  // With exactly four channels the prefix test covers the whole list. The RGB test goes through
  // IsEqual instead of IsRGBBased, so "rgb G" still counts as RGB_G.
  if (count == 4 && IsCMYKBased(true)) return kColorCMYK;
  if (count == 3 && IsEqual(MakeRGB())) return kColorRGB;
  return BVColors::GetNCLRColorType(count);
}

i32 BVInkColorSpace::FindChannel(const BVString& name) const {
  // A document may have "Gold" and "gold" as well.
  const i32 exact = names_.Find(name);
  // An exact hit wins even if a similar name stands earlier; with "Gold" and "gold" present,
  // "GOLD" falls through to the loop and gets the first of them.
  if (exact >= 0) return exact;
  for (i32 i = 0; i < GetChannelCount(); ++i) {
    if (ChannelNamesMatch(names_.GetAt(i), name)) return i;
  }
  return -1;
}

i32 BVInkColorSpace::FindLastChannel(const BVString& name) const {
  i32 i = GetChannelCount() - 1;
  while (i >= 0 && !ChannelNamesMatch(names_.GetAt(i), name)) --i;
  return i;
}

bool BVInkColorSpace::IsEqual(const BVInkColorSpace& other) const {
  if (GetChannelCount() != other.GetChannelCount()) return false;
  // A stored type of 0 agrees with any other, which leaves the decision to the names.
  if (type_ && other.type_ && type_ != other.type_) return false;
  for (i32 i = 0; i < GetChannelCount(); ++i) {
    if (!ChannelNamesMatch(names_.GetAt(i), other.names_.GetAt(i))) return false;
  }
  return true;
}

bool BVInkColorSpace::Contains(const BVInkColorSpace& other) const {
  if (other.GetChannelCount() > GetChannelCount()) return false;
  for (const BVString& name : other.names_) {
    if (!HasChannel(name)) return false;
  }
  return true;
}

bool BVInkColorSpace::IsCMYKBased(bool includeExact) const {
  // This also keeps the loop from reading past the end of a shorter list.
  if (GetChannelCount() < (includeExact ? 4 : 5)) return false;
  for (i32 i = 0; i < 4; ++i) {
    if (!ChannelNamesMatch(names_.GetAt(i), BVColors::kProcessInks[i])) return false;
  }
  return true;
}

bool BVInkColorSpace::IsRGBBased(bool includeExact) const {
  if (GetChannelCount() < (includeExact ? 3 : 4)) return false;
  for (i32 i = 0; i < 3; ++i) {
    if (!(names_.GetAt(i) == kRGBNames[i])) return false;
  }
  return true;
}

BVInkColorSpace BVInkColorSpace::Intersect(const BVInkColorSpace& other) const {
  BVInkColorSpace result;
  for (const BVString& name : other.names_) {
    if (HasChannel(name)) result.AddChannel(name);
  }
  return result;
}

bool BVInkColorSpace::IsCMYKChannelName(const BVString& name) {
  for (const char* ink : BVColors::kProcessInks) {
    if (ChannelNamesMatch(name, ink)) return true;
  }
  return false;
}

bool BVInkColorSpace::HasRGBChannels() const {
  return std::any_of(names_.begin(), names_.end(), IsRGBChannelName);
}

bool BVInkColorSpace::IsRGBChannelName(const BVString& name) {
  for (const char* channel : kRGBNames) {
    if (name == channel) return true;
  }
  return false;
}

void BVInkColorSpace::AddChannel(const BVString& name) {
  names_.Add(name);
  type_ = 0;
}

void BVInkColorSpace::AddChannels(const BVInkColorSpace& other, bool appendAll) {
  const BVArray<BVString> names = other.names_;  // the other space may be this one
  for (const BVString& name : names) {
    // The test sees names added earlier in this loop, so "Gold" followed by "gold" adds one
    // channel. If nothing is added, the stored type survives.
    if (appendAll || !HasChannel(name)) AddChannel(name);
  }
}

void BVInkColorSpace::RemoveChannel(i32 index) {
  // FindChannel answers -1 for a miss, so RemoveChannels can pass its result straight on; the type
  // stays too.
  if (index == -1) return;
  names_.RemoveAt(index);
  type_ = 0;
}

void BVInkColorSpace::RemoveChannels(const BVInkColorSpace& other) {
  // A copy, because removing from names_ would disturb the loop when both spaces are the same
  // object.
  const BVArray<BVString> names = other.names_;
  for (const BVString& name : names) RemoveChannel(FindChannel(name));
}

void BVInkColorSpace::KeepChannels(const BVInkColorSpace& other) {
  // Backwards, so that a removal does not shift the channels still to be checked.
  for (i32 i = GetChannelCount() - 1; i >= 0; --i) {
    if (!other.HasChannel(names_.GetAt(i))) RemoveChannel(i);
  }
}

void BVInkColorSpace::SetChannelName(i32 index, const BVString& name) {
  names_.ElementAt(index) = name;
  type_ = 0;
}

void BVInkColorSpace::SetChannelNames(const BVArray<BVString>& names) {
  names_ = names;
  type_ = 0;
}

void BVInkColorSpace::SetCMYK() {
  names_ = {BVColors::kProcessInks[0], BVColors::kProcessInks[1], BVColors::kProcessInks[2],
            BVColors::kProcessInks[3]};
  type_ = kColorCMYK;
}
