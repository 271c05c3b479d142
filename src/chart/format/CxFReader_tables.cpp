// The objects of a CxF document as tables, for one colour specification: a matrix of measurements,
// one of device values, and a row of texts, each with a place for every sample.
#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/core/Progress.h"
#include "chart/format/CxFElements.h"
#include "chart/format/CxFReader.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

i32 GetSampleKind(const BVString& objectAttribute) {
  if (objectAttribute == "Id") return Info::kSampleID;
  if (objectAttribute == "Name") return Info::kSampleName;
  if (objectAttribute == "GUID") return Info::kGUID;
  return objectAttribute == "ObjectType" ? Info::kObjectType : Info::kString1;
}

// A small document may ask for much: an ink that one patch has makes a channel for all of them.
BVMatrix MakeMatrix(i32 channels, i32 samples, u32 type) {
  constexpr i64 kMaxValues = i64{1} << 26;
  if (i64{channels} * samples > kMaxValues) {
    BVRaise(BVError::FormatErr, "CxFReader", __LINE__, "CxF: There are too many colour values");
  }
  return BVMatrix(channels, samples, type);
}

}  // namespace

// The last value measured under the specification.
const BVCxFReader::ColorValue* BVCxFReader::FindValue(const Object& object, i32 key,
                                                      u32 type) const {
  const ColorValue* found = nullptr;
  for (const ColorValue& value : object.colorValues) {
    if (value.key == key && value.value.GetType() == type) found = &value;
  }
  return found;
}

// Device values may stand under a specification of their own.
const BVCxFReader::ColorValue* BVCxFReader::FindDeviceValue(const Object& object, i32 key,
                                                            u32 type) const {
  const ColorValue* found = nullptr;
  for (const ColorValue& value : object.deviceColorValues) {
    if (value.value.GetType() == type && (!found || value.key == key)) found = &value;
  }
  return found;
}

u32 BVCxFReader::FindDeviceType(i32 key) const {
  const auto findLast = [](const SpecKey& from) {
    u32 found = 0;
    for (const u32 type : from.types) {
      if (BVColors::IsDeviceType(type)) found = type;
    }
    return found;
  };
  if (const u32 type = findLast(keys_.GetAt(key))) return type;
  BVDataBase target;
  target.SetString("Name", "Target");
  const BVString targetKey = target.ToText();
  u32 other = 0;
  for (const SpecKey& next : keys_) {
    if (next.key.IsEmpty()) continue;
    const u32 type = findLast(next);
    if (type && next.key == targetKey) return type;
    if (!other) other = type;
  }
  return other;
}

// Fills what the row does not have yet.
void BVCxFReader::SetSampleInfo(i32 sample, const Object& object, const ColorValue* measured,
                                const ColorValue* device) {
  BVArray<BVString>& row = chartInfo_.GetSamples()[sample];
  if (row.GetCount() < Info::kSampleKindCount) row.SetSize(Info::kSampleKindCount);
  BVString* cells = row.GetBuffer();
  const auto set = [cells](i32 kind, const BVString& text) {
    if (cells[kind].IsEmpty()) cells[kind] = text;
  };
  for (i32 i = 0; i < object.attributes.GetCount(); ++i) {
    set(GetSampleKind(object.attributes.GetKeyAt(i)), object.attributes.GetAt(i));
  }
  if (cells[Info::kSampleID].IsEmpty()) {
    const BVString& name = cells[Info::kSampleName];
    cells[Info::kSampleID] = name.IsEmpty() ? BVString::Format("BV%d", sample) : MakeXMLName(name);
  }
  for (const SampleText& text : object.texts) set(text.kind, text.text);
  if (measured) {
    for (i32 i = 0; i < measured->attributes.GetCount(); ++i) {
      const BVString& name = measured->attributes.GetKeyAt(i);
      const bool isDate = name == "MeasureDate" || name == "MeasurementDate";
      const i32 kind = isDate                            ? Info::kMeasurementDate
                       : cells[Info::kString1].IsEmpty() ? Info::kString1
                                                         : Info::kString2;
      cells[kind] = measured->attributes.GetAt(i);
    }
  }
  const BVString deviceName = device ? GetText(device->attributes, "Name") : BVString();
  if (!deviceName.IsEmpty()) cells[Info::kSampleName] = deviceName;
}

void BVCxFReader::BuildTables(i32 key, u32 type, BVProgress* progress) {
  const u32 deviceType = FindDeviceType(key);
  std::vector<const ColorValue*> measured, device, targets;
  BVArray<i32> targetObjects;  // those without a measurement
  for (i32 i = 0; i < objects_.GetCount(); ++i) {
    const Object& object = objects_.GetAt(i);
    const ColorValue* value = type ? FindValue(object, key, type) : nullptr;
    const ColorValue* deviceValue = deviceType ? FindDeviceValue(object, key, deviceType) : nullptr;
    if (value) {
      samples_.Add(i);
      measured.push_back(value);
      device.push_back(deviceValue);
    } else if (deviceValue) {
      targetObjects.Add(i);
      targets.push_back(deviceValue);
    }
  }
  BVArray<i32> deviceObjects = samples_;
  if (samples_.IsEmpty()) {
    samples_ = deviceObjects = targetObjects;
    device = targets;
    measured.assign(targets.size(), nullptr);
  } else if (!targets.empty()) {
    // Instruments write the chart and its measurements as objects of their own, which share
    // identifiers or else the order.
    std::unordered_map<std::string, size_t> targetById;
    for (size_t i = 0; i < targets.size(); ++i) {
      targetById.emplace(GetText(objects_.GetAt(targetObjects[i]).attributes, "Id").CStr(), i);
    }
    const auto pair = [&](size_t sample, size_t target) {
      device[sample] = targets[target];
      deviceObjects[static_cast<i32>(sample)] = targetObjects.GetAt(static_cast<i32>(target));
    };
    for (size_t i = 0; i < device.size(); ++i) {
      const Object& object = objects_.GetAt(samples_.GetAt(static_cast<i32>(i)));
      const auto place = targetById.find(GetText(object.attributes, "Id").CStr());
      if (!device[i] && place != targetById.end()) pair(i, place->second);
    }
    if (std::ranges::all_of(device, [](const ColorValue* value) { return !value; })) {
      for (size_t i = 0; i < std::min(device.size(), targets.size()); ++i) pair(i, i);
    }
  }

  const i32 count = samples_.GetCount();
  BVMatrix cie = MakeMatrix(BVColors::GetChannelCount(type), type ? count : 0, type);
  BVMatrix inks =
      MakeMatrix(BVColors::GetChannelCount(deviceType), deviceType ? count : 0, deviceType);
  bool hasDevice = false;
  chartInfo_.GetSamples().SetSize(count);
  for (i32 i = 0; i < count; ++i) {
    const ColorValue *value = measured[static_cast<size_t>(i)],
                     *deviceValue = device[static_cast<size_t>(i)];
    const Object& object = objects_.GetAt(samples_.GetAt(i));
    SetSampleInfo(i, object, value, deviceValue);
    if (deviceObjects.GetAt(i) != samples_.GetAt(i)) {
      SetSampleInfo(i, objects_.GetAt(deviceObjects.GetAt(i)), nullptr, nullptr);
    }
    if (value) cie.SetColumn(i, value->value);
    if (deviceValue) {
      inks.SetColumn(i, deviceValue->value);
      for (i32 j = 0; !hasDevice && j < deviceValue->channelNames.GetCount(); ++j) {
        chartInfo_.SetInfoIndexed(Info::kSpotID, j, deviceValue->channelNames.GetAt(j));
      }
      hasDevice = true;
    }
    if (progress && i % (count / 100 + 1) == 0) {
      progress->SetProgress(static_cast<double>(i) / count);
    }
  }
  const bool isMeasured = !measured.empty() && measured[0];
  if (isMeasured) dataSets_.Add(cie);
  if (hasDevice || !isMeasured) dataSets_.Add(inks);
}

// A column for each measurement that characterises an ink, with the tints of all inks. Without any
// such measurement the answer is false.
bool BVCxFReader::BuildSpotInkTables(i32 key, u32 type) {
  if (!BVColors::IsCIEType(type)) return false;
  std::vector<const ColorValue*> measured;
  struct Tint {
    i32 sample, channel;
    double value;
  };
  std::vector<Tint> tints;
  std::unordered_map<std::string, i32> channelByInk;
  BVArray<BVString> channels;
  const auto addTint = [&](const BVString& ink, double value) {
    const auto [place, isNew] = channelByInk.try_emplace(ink.CStr(), channels.GetCount());
    if (isNew) channels.Add(ink);
    tints.push_back({static_cast<i32>(measured.size()), place->second, value});
  };
  std::vector<i32> overBlack;
  for (const SpotInk& ink : spotInks_) {
    const BVString name = GetText(ink.attributes, "SpotInkName");
    for (const SpotMeasurement& measurement : ink.measurements) {
      const Object& object = objects_.GetAt(measurement.object);
      const ColorValue* value = nullptr;
      for (const ColorValue& next : object.colorValues) {
        const bool isNamed = measurement.valueName.IsEmpty() ||
                             GetText(next.attributes, "Name") == measurement.valueName;
        if (!value && isNamed && next.key == key && next.value.GetType() == type) value = &next;
      }
      if (!value) continue;
      const i32 sample = samples_.GetCount();
      const bool isBlack = measurement.background == "Process_Black";
      if (isBlack) overBlack.push_back(sample);
      addTint(name, measurement.tintLevel.ToDouble());
      if (!isBlack && !(measurement.background == "Substrate") &&
          !measurement.background.IsEmpty() && !(measurement.background == name)) {
        addTint(measurement.background, 100);
      }
      measured.push_back(value);
      samples_.Add(measurement.object);
      chartInfo_.GetSamples().SetSize(sample + 1);
      SetSampleInfo(sample, object, value, nullptr);
      chartInfo_.SetSampleInfo(Info::kSpotInkNameRef, sample, name);
      chartInfo_.SetSampleInfo(Info::kSpotInkTintLevel, sample, measurement.tintLevel);
      chartInfo_.SetSampleInfo(Info::kSpotInkBackgroundOfSample, sample, measurement.background);
    }
  }
  if (measured.empty()) return false;

  chartInfo_.SetInfoInt(Info::kSpotInkCount, channels.GetCount());
  if (!overBlack.empty()) {
    const auto [place, isNew] = channelByInk.try_emplace("Black", channels.GetCount());
    const i32 black = place->second;
    if (isNew) channels.Add("Black");
    for (const i32 sample : overBlack) tints.push_back({sample, black, 100});
    BVString order = BVString().FromInt(black);
    for (i32 i = 0; i < channels.GetCount(); ++i) {
      if (i != black) order += " " + BVString().FromInt(i);
    }
    DeclareKeyword("PRINTORDER");
    chartInfo_.SetInfo(Info::kPrintOrder, order);
  }
  if (channels.GetCount() > BVColors::kMaxChannels) {
    BVRaise(BVError::FormatErr, "CxFReader", __LINE__, "CxF: There are too many spot inks");
  }
  for (i32 i = 0; i < channels.GetCount(); ++i) {
    chartInfo_.SetInfoIndexed(Info::kSpotID, i, channels.GetAt(i));
  }
  constexpr struct {
    i32 id;
    const char* attribute;
  } kInkTexts[] = {{Info::kSpotInkInventoryID, "InventoryID"},
                   {Info::kSpotInkPrintProcess, "PrintProcess"},
                   {Info::kSpotInkSubstrateName, "SubstrateName"},
                   {Info::kSpotInkSubstrateType, "SubstrateType"},
                   {Info::kSpotInkSurfaceFinish, "SurfaceFinish"}};
  for (const SpotInk& ink : spotInks_) {
    const auto place = channelByInk.find(GetText(ink.attributes, "SpotInkName").CStr());
    if (place == channelByInk.end()) continue;
    for (const auto& [id, attribute] : kInkTexts) {
      chartInfo_.SetInfoIndexed(id, place->second, GetText(ink.attributes, attribute));
    }
  }

  const i32 count = samples_.GetCount();
  BVMatrix cie(BVColors::GetChannelCount(type), count, type);
  for (i32 i = 0; i < count; ++i) cie.SetColumn(i, measured[static_cast<size_t>(i)]->value);
  const i32 inkCount = channels.GetCount();
  BVMatrix inks = MakeMatrix(inkCount, count, BVColors::GetNCLRColorType(inkCount));
  for (const Tint& tint : tints) inks.At(tint.channel, tint.sample) = tint.value;
  dataSets_.Add(cie);
  dataSets_.Add(inks);
  return true;
}

BVArray<BVMatrix> BVCxFReader::ReadFurtherData() const {
  BVArray<BVMatrix> result;
  const auto isKnown = [](const BVArray<BVMatrix>& matrices, u32 type) {
    return std::any_of(matrices.begin(), matrices.end(),
                       [type](const BVMatrix& matrix) { return matrix.GetType() == type; });
  };
  const auto add = [&](i32 key) {
    for (const u32 type : keys_.GetAt(key).types) {
      if (isKnown(dataSets_, type) || isKnown(result, type)) continue;
      BVMatrix data(BVColors::GetChannelCount(type), samples_.GetCount(), type);
      i32 count = 0;
      for (; count < samples_.GetCount(); ++count) {
        const Object& object = objects_.GetAt(samples_.GetAt(count));
        const ColorValue* value = BVColors::IsDeviceType(type) ? FindDeviceValue(object, key, type)
                                                               : FindValue(object, key, type);
        if (!value) break;
        data.SetColumn(count, value->value);
      }
      if (count > 0 && count == samples_.GetCount()) result.Add(data);
    }
  };
  if (selectedKey_ < 0) return result;
  add(selectedKey_);
  for (const ColorSpec& spec : specs_) {
    if (spec.spectralKeyIndex == selectedKey_) add(spec.keyIndex);
    if (spec.keyIndex == selectedKey_) add(spec.spectralKeyIndex);
  }
  return result;
}
