/*
 * Holds spot colours as measured patches, builds libraries of them from colour charts and stores
 * them as records. AddMeasurement keeps patches_ sorted by record, background and tint without
 * duplicates, and GetColor rests on that order. ReadFromChart finds or makes the item for a patch
 * through ItemPlaces and gathers tints in it. Spot colours are compared by a hash of their record,
 * so what WriteToDataBase writes also decides which of them are equal.
 */
#include "spot/SpotColor.h"

#include <string>
#include <tuple>
#include <unordered_map>

#include "base/core/Encryption.h"
#include "chart/format/SwatchFiles.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/InkColorSpace.h"
#include "device/ink/MixInkTrafo.h"

BVString ColorToRecordText(const BVVector& color) {
  // Six significant digits are kept, so colours that differ further behind look the same once
  // stored and in GetHash.
  return color.GetDim() ? BVColors::ColorToString(color, "%.6g ", BVColors::kWithTypeName)
                        : BVString();
}

void BVSpotColor::AddMeasurement(double tint, const BVVector& color, i32 background, i32 record) {
  const Patch patch{record < 0 ? 0 : record, background, tint, color};
  const auto key = [](const Patch& p) { return std::tuple(p.record, p.background, p.tint); };
  i32 at = 0;
  while (at < patches_.GetCount() && key(patches_.GetAt(at)) < key(patch)) ++at;
  // A patch with the same record, background and tint is replaced, so the last measurement counts.
  // Negative records have become 0 by now, as they do in GetColor and GetTints.
  if (at < patches_.GetCount() && key(patches_.GetAt(at)) == key(patch)) {
    patches_[at] = patch;
  } else {
    patches_.InsertAt(at, patch);
  }
}

BVVector BVSpotColor::GetColor(i32 record, i32 background) const {
  BVVector color;
  for (const Patch& patch : patches_) {
    // Patches come with rising tints, so the last match is the strongest: of 0, 50 and 100 it is
    // 100. Without a match the colour stays empty.
    if (patch.record == std::max(record, 0) && patch.background == background) color = patch.color;
  }
  return color;
}

BVMatrix BVSpotColor::GetTints(BVMatrix& colors, i32 record) const {
  BVArray<const Patch*> tints;
  bool isSpectral = true;
  for (const Patch& patch : patches_) {
    if (patch.record != std::max(record, 0) || patch.background != kOverPaper) continue;
    tints.Add(&patch);
    // One patch over paper without a spectrum turns the whole result into Lab, hence a first pass
    // before anything is converted.
    isSpectral = isSpectral && patch.color.GetType() == kColorReflectance;
  }
  const u32 type = isSpectral ? kColorReflectance : kColorLab;
  BVMatrix result(1, tints.GetCount(), kColor1CLR);
  colors = BVMatrix(BVColors::GetChannelCount(type), tints.GetCount(), type);
  for (i32 i = 0; i < tints.GetCount(); ++i) {
    result.At(0, i) = tints.GetAt(i)->tint;
    colors.SetColumn(i, ConvertColor(type, tints.GetAt(i)->color));
  }
  return result;
}

const BVVector* BVSpotColor::FindTint(double tint, i32 background) const {
  for (const Patch& patch : patches_) {
    if (patch.record == 0 && patch.background == background && patch.tint == tint) {
      // The pointer leads into patches_ and holds until the patches change.
      return &patch.color;
    }
  }
  return nullptr;
}

double BVSpotColor::GetOpacity() const {
  // An opacity that was set goes first. Below 0 means none, and then four patches are needed: the
  // tints 0 and 100, each over paper and over black. If one is missing, the answer is 0.
  if (opacity_ >= 0) return opacity_;
  const BVVector *const paper = FindTint(0, kOverPaper), *const black = FindTint(0, kOverBlack),
                        *const onPaper = FindTint(100, kOverPaper),
                        *const onBlack = FindTint(100, kOverBlack);
  if (!paper || !black || !onPaper || !onBlack) return 0;
  // What does not lighten black hides nothing, however dark it is itself.
  if (ConvertColor(kColorXYZ, *onBlack)[1] <= ConvertColor(kColorXYZ, *black)[1]) return 0;
  return CalcInkOpacity(*onPaper, *paper, *black, *onBlack);
}

void BVSpotColor::ReadFromDataBase(const BVDataBase& record) {
  SetName(record.GetString("Name"));
  isMarker_ = record.GetBool("IsMarker");
  opacity_ = record.GetDouble("Opacity", -1);
  patches_.RemoveAll();
  for (i32 i = 0; i < record.GetCount(); ++i) {
    const BVDataBase* const patch = record.GetSubDataBaseAt(i);
    if (!patch) continue;
    const BVVector color = BVColors::ParseColor(0, patch->GetString("Color"));
    if (!color.GetDim()) continue;
    // The order of the entries does not matter, since AddMeasurement sorts them. Tint 100 and
    // opacity -1 must stay the same defaults that WriteToDataBase leaves out.
    AddMeasurement(patch->GetDouble("Tint", 100), color, patch->GetInt("Background"),
                   patch->GetInt("Record"));
  }
}

void BVSpotColor::WriteToDataBase(BVDataBase& record) const {
  record.SetString("Name", GetName());
  record.SetBoolIfNotDefault("IsMarker", isMarker_, false);
  record.SetDoubleIfNotDefault("Opacity", opacity_, -1);
  for (i32 i = 0; i < patches_.GetCount(); ++i) {
    const Patch& patch = patches_.GetAt(i);
    BVDataBase& entry = *record.GetSubDataBase(BVString().FromInt(i), true);
    entry.SetString("Color", ColorToRecordText(patch.color));
    entry.SetDoubleIfNotDefault("Tint", patch.tint, 100);
    entry.SetIntIfNotDefault("Background", patch.background, kOverPaper);
    entry.SetIntIfNotDefault("Record", patch.record, 0);
  }
}

i32 BVSpotColor::GetHash() const {
  BVDataBase record;
  WriteToDataBase(record);
  return BVEncryption::HashString(record.ToText());
}

bool operator==(const BVSpotColor& a, const BVSpotColor& b) {
  return BVInkColorSpace::ChannelNamesMatch(a.GetName(), b.GetName()) && a.GetHash() == b.GetHash();
}

namespace {

// Places of the items in a library by their names, and free names for those that are taken.
class ItemPlaces {
 public:
  explicit ItemPlaces(const BVSpotColorsLib& library) : library_(library) {
    for (i32 i = 0; i < library.GetItemCount(); ++i) Add(i);
  }
  void Add(i32 item) {
    // emplace changes nothing for a key that is there, so of items with the same key the first
    // keeps its place.
    places_.emplace(BVItemNames::GetKey(library_.GetItemName(item)), Place{item, 1});
  }
  i32 Find(const BVString& name) const {
    const auto place = places_.find(BVItemNames::GetKey(name));
    return place == places_.end() ? -1 : place->second.item;
  }
  // The last name of its row that is taken, "Red-2" or "Red-3", or `name` itself.
  BVString GetLastName(const BVString& name) { return Number(name, GetNumber(name)); }
  BVString MakeFreeName(const BVString& name) {
    // This is a reference into the map, so the count goes on in the next call: "Red" with "Red-2"
    // taken gives "Red-3", then "Red-4". at() throws for an unknown name, so Find must have
    // succeeded before.
    i32& number = GetNumber(name);
    BVString next;
    do {
      next = Number(name, ++number);
    } while (Find(next) >= 0);
    return next;
  }

 private:
  struct Place {
    i32 item, lastNumber;
  };
  static BVString Number(const BVString& name, i32 number) {
    // White space at the end is no part of a name, but would be one in front of a number.
    return number == 1 ? name : name.TrimChars(" \t\r\n", false) + BVString::Format("-%d", number);
  }
  i32& GetNumber(const BVString& name) { return places_.at(BVItemNames::GetKey(name)).lastNumber; }

  const BVSpotColorsLib& library_;
  std::unordered_map<std::string, Place> places_;
};

}  // namespace

i32 BVSpotColorsLib::ReadFromChart(const BVString& name, const BVColorChart& chart) {
  using Info = BVChartInfo;
  const BVMatrix colors = chart.GetData(kClassCIE), device = chart.GetData(kClassDevice);
  const BVMatrix& patches = colors.IsEmpty() ? device : colors;
  // A single device channel holds the tints, and then patches with one name gather in one item
  // instead of getting free names.
  const bool isTints = device.GetRows() == 1 && device.GetCols() == patches.GetCols();
  // What a print shop wrote as CMYK is printed so, whatever stands beside it.
  const auto* const swatches = BVCast<BVSwatchColors>(chart.GetSource());
  const bool hasOwn = swatches && swatches->colors.GetCount() == patches.GetCols();
  const auto getColor = [&](i32 i) {
    return hasOwn ? swatches->colors.GetAt(i) : patches.GetColumn(i);
  };
  const i32 before = GetItemCount();
  ItemPlaces places(*this);
  for (i32 i = 0; i < patches.GetCols(); ++i) {
    // A patch without a name gets the one passed in, which for ReadFromFile is the base name of
    // the file.
    BVString color = chart.GetSampleInfo(Info::kSampleName, i, name);
    double tint = isTints ? device.Get(0, i) : 100;
    i32 background = BVSpotColor::kOverPaper;
    // Patches that characterise inks have names of their own, and tell the ink beside them.
    const BVString ink = chart.GetSampleInfo(Info::kSpotInkNameRef, i);
    if (!ink.IsEmpty()) {
      const BVString below = chart.GetSampleInfo(Info::kSpotInkBackgroundOfSample, i, "Substrate");
      if (below == "Process_Black") {
        background = BVSpotColor::kOverBlack;
      } else if (!(below == "Substrate") && !(below == ink)) {
        continue;  // printed over another ink
      }
      color = ink;
      tint = chart.GetSampleInfo(Info::kSpotInkTintLevel, i, "100").ToDouble();
    }
    i32 at = places.Find(color);
    // Items from before this call are left as they are; places below `before` are theirs.
    if (at >= 0 && at < before) continue;  // known from elsewhere
    if (at >= 0 && !isTints && ink.IsEmpty()) {
      // No tints, but colours whose names differ in nothing that counts.
      const BVVector patch = getColor(i);
      // The colour is compared with the first item of the name and the latest numbered one. Reds
      // A, B, B give "Red" and "Red-2", and the third is skipped as equal to the latter.
      if (GetItem(at).GetColor() == patch ||
          GetItem(places.Find(places.GetLastName(color))).GetColor() == patch) {
        continue;
      }
      color = places.MakeFreeName(color);
      at = -1;
    }
    if (at < 0) {
      AddItemCopy(BVSpotColor(color));
      at = GetItemCount() - 1;
      // Without this the next patch of the same name would not find the item and would add
      // another.
      places.Add(at);
    }
    GetItemForWrite(at).AddMeasurement(tint, getColor(i), background);
  }
  return GetItemCount() - before;
}

i32 BVSpotColorsLib::ReadFromFile(const BVFileSpec& file) {
  return ReadFromChart(file.GetBaseName(), BVColorChart(file));
}

void BVSpotMeasurement::ReadFromDataBase(const BVDataBase& record) {
  SetName(record.GetString("Name"));
  device = BVColors::ParseColor(0, record.GetString("Device"));
  color = BVColors::ParseColor(0, record.GetString("Color"));
}

void BVSpotMeasurement::WriteToDataBase(BVDataBase& record) const {
  record.SetString("Name", GetName());
  record.SetString("Device", ColorToRecordText(device));
  record.SetString("Color", ColorToRecordText(color));
}

bool operator==(const BVSpotMeasurement& a, const BVSpotMeasurement& b) {
  // Unlike spot colours these compare the vectors themselves and not their text with six digits.
  return BVInkColorSpace::ChannelNamesMatch(a.GetName(), b.GetName()) && a.device == b.device &&
         a.color == b.color;
}

void BVSpotMeasurementsLib::ReadFromDataBase(const BVDataBase& store, u32 flags, i32 index,
                                             i32* conflicts, BVProgress* progress) {
  // -1 stands for a store without a version; WriteToDataBase writes 1.
  version_ = store.GetInt("Version", -1);
  BVLib::ReadFromDataBase(store, flags, index, conflicts, progress);
}

void BVSpotMeasurementsLib::WriteToDataBase(BVDataBase& store, u32 flags) {
  store.SetString("Type", "SpotMeasurementsLib");
  store.SetInt("Version", 1);
  BVLib::WriteToDataBase(store, flags);
}
