// Names for the channels of a device colour, such as "Cyan", "RGB_R" or a spot colour, with the
// colour type that they make up. Spaces are values: copies share their names until one of them is
// changed, and one value serves one thread at a time.
//
// Two names mean the same channel when they differ only in letter case, in '_' for a blank, and in
// white space at the end.
#pragma once

#include "base/core/String.h"

class BVInkColorSpace {
 public:
  BVInkColorSpace() = default;
  explicit BVInkColorSpace(const BVArray<BVString>& names) : names_(names) {}
  explicit BVInkColorSpace(const BVString& name) { names_.Add(name); }
  BVInkColorSpace(const BVString& a, const BVString& b, const BVString& c) : names_{a, b, c} {}
  static BVInkColorSpace MakeCMYK();
  static BVInkColorSpace MakeRGB();
  // Those of CMYK, RGB, CMY or gray; none for any other type, whose inks may have any name.
  static BVInkColorSpace MakeForType(u32 type);

  // The type that was set or, without one, that of the names: CMYK, RGB or n colours. More than
  // 1295 channels are error 23.
  u32 GetColorType() const;
  u32 GetStoredColorType() const { return type_; }  // 0 when none was set
  void SetColorType(u32 type) { type_ = type; }

  i32 GetChannelCount() const { return names_.GetCount(); }
  BVString GetChannelName(i32 index) const { return names_.GetAt(index); }
  BVArray<BVString> GetChannelNames() const { return names_; }
  // The first or the last channel of that name, or -1.
  i32 FindChannel(const BVString& name) const;
  i32 FindLastChannel(const BVString& name) const;
  bool HasChannel(const BVString& name) const { return FindChannel(name) >= 0; }

  // The same channels in the same order, and no two types that contradict each other.
  bool IsEqual(const BVInkColorSpace& other) const;
  // Whether every channel of the other space is here, which must not have more of them.
  bool Contains(const BVInkColorSpace& other) const;
  // Whether the space begins with cyan, magenta, yellow and black, or with RGB, and goes on after
  // that; with `includeExact` it may also end there. RGB names must match to the letter.
  bool IsCMYKBased(bool includeExact) const;
  bool IsRGBBased(bool includeExact) const;
  bool HasRGBChannels() const;  // one of them at least
  // The channels of the other space that are here too, in its order and spelling.
  BVInkColorSpace Intersect(const BVInkColorSpace& other) const;

  static bool IsCMYKChannelName(const BVString& name);
  static bool IsRGBChannelName(const BVString& name);  // to the letter
  static bool ChannelNamesMatch(const BVString& a, const BVString& b) {
    return BVString::IsSimilar(a, b, true, true, true);
  }

  // What changes the names forgets the type that was set, but for RemoveAllChannels and SetCMYK.
  void AddChannel(const BVString& name);
  // Adds the channels that are not here yet, or all of them.
  void AddChannels(const BVInkColorSpace& other, bool appendAll = false);
  void RemoveChannel(i32 index);                      // -1 removes nothing
  void RemoveChannels(const BVInkColorSpace& other);  // the first match for each channel
  void KeepChannels(const BVInkColorSpace& other);
  void RemoveAllChannels() { names_.RemoveAll(); }
  void SetChannelName(i32 index, const BVString& name);
  void SetChannelNames(const BVArray<BVString>& names);
  void SetCMYK();

 private:
  u32 type_ = 0;
  BVArray<BVString> names_;
};
