/*
 * Recognises the four process inks by their names in several languages and renames channels to the
 * English ones. One function does so wherever an ink is found, the other only for an unbroken run
 * from the first channel.
 */
#include "color/space/ProcessInkNames.h"

#include <algorithm>
#include <iterator>

#include "color/space/Colors.h"
#include "color/space/InkColorSpace.h"

namespace {

constexpr i32 kInks = 4;
// One language per row, with the inks in the order cyan, magenta, yellow, black, since the ink
// number is used as the column.
constexpr const char* kLanguages[][kInks] = {
    {BVColors::kProcessInks[0], BVColors::kProcessInks[1], BVColors::kProcessInks[2],
     BVColors::kProcessInks[3]},
    {"Zyan", "Magenta", "Gelb", "Schwarz"},
    {"Ciano", "Magenta", "Giallo", "Nero"},
    {"Cian", "Magenta", "Amarillo", "Negro"},
    {"Cyan", "Magenta", "Jaune", "Noir"},
    {"Ciano", "Magenta", "Amarelo", "Preto"},
    {"Cyaan", "Magenta", "Geel", "Zwart"},
};

}  // namespace

bool IsProcessInkName(const BVString& name, i32 ink) {
  return std::any_of(std::begin(kLanguages), std::end(kLanguages), [&](const auto& names) {
    return BVInkColorSpace::ChannelNamesMatch(name, names[ink]);
  });
}

i32 FindProcessInk(const BVInkColorSpace& inks, i32 ink) {
  i32 found = -1;
  for (i32 i = 0; i < inks.GetChannelCount(); ++i) {
    if (!IsProcessInkName(inks.GetChannelName(i), ink)) continue;
    // Two channels such as "Cyan" and "Zyan" leave open which is meant, so neither is taken.
    if (found >= 0) return -1;
    found = i;
  }
  return found;
}

void TranslateProcessInks(BVInkColorSpace& inks) {
  for (i32 ink = 0; ink < kInks; ++ink) {
    const i32 found = FindProcessInk(inks, ink);
    if (found >= 0) inks.SetChannelName(found, BVColors::kProcessInks[ink]);
  }
}

void NameProcessInks(BVInkColorSpace& inks) {
  i32 count = 0;
  while (count < std::min(inks.GetChannelCount(), kInks) &&
         IsProcessInkName(inks.GetChannelName(count), count)) {
    ++count;
  }
  // Fewer than three matches rename nothing: "Cyan", "Magenta", "Schwarz" stops at a count of 2,
  // because black is not expected third.
  for (i32 i = 0; i < count && count >= 3; ++i) inks.SetChannelName(i, BVColors::kProcessInks[i]);
}
