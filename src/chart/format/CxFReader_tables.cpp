// The objects of a CxF document as tables, for one colour specification: a matrix of measurements,
// one of device values, and a row of texts, each with a place for every sample.
#include <algorithm>
#include <string>
#include <unordered_map>

#include "base/core/Progress.h"
#include "chart/format/CxFElements.h"
#include "chart/format/CxFReader.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

// An attribute without a column of its own goes to kString1. Since SetSampleInfo fills empty cells
// only, the first such attribute that has a text keeps the place and later ones are dropped.
i32 GetSampleKind(const BVString& objectAttribute) {
  if (objectAttribute == "Id") return Info::kSampleID;
  if (objectAttribute == "Name") return Info::kSampleName;
  if (objectAttribute == "GUID") return Info::kGUID;
  return objectAttribute == "ObjectType" ? Info::kObjectType : Info::kString1;
}

// A small document may ask for much: an ink that one patch has makes a channel for all of them.
BVMatrix MakeMatrix(i32 channels, i32 samples, u32 type) {
  // 1 << 26 is 67,108,864 values, so 8 channels may have up to 8,388,608 samples. The product is
  // formed in 64 bits, because two large i32 counts could overflow before the comparison.
  constexpr i64 kMaxValues = i64{1} << 26;
  if (i64{channels} * samples > kMaxValues) {
    BVRaise(BVError::FormatErr, "CxFReader", __LINE__, "CxF: There are too many colour values");
  }
  return BVMatrix(channels, samples, type);
}

// How much of which ink samples have. Each ink gets a channel when it first comes up.
class SpotTints {
 public:
  void Add(i32 sample, const BVString& ink, double value) {
    // The count before the insertion is the channel that a new ink will have. With Red and Blue
    // present, Green gets channel 2, while a second Red gives back 0 and adds no ink.
    const auto [place, isNew] = channels_.try_emplace(ink.CStr(), inks_.GetCount());
    if (isNew) inks_.Add(ink);
    // Tints are just noted here, because the number of channels, and with it the colour type, is
    // known once the last ink has come up.
    tints_.Add({sample, place->second, value});
  }
  const BVArray<BVString>& GetInks() const { return inks_; }
  BVMatrix GetDeviceValues(i32 samples) const {
    const i32 channels = inks_.GetCount();
    BVMatrix values = MakeMatrix(channels, samples, BVColors::GetNCLRColorType(channels));
    // If a sample has two tints of one ink, the later Add wins, so the order of the calls matters.
    for (const Tint& tint : tints_) values.At(tint.channel, tint.sample) = tint.value;
    return values;
  }

 private:
  struct Tint {
    i32 sample, channel;
    double value;
  };
  std::unordered_map<std::string, i32> channels_;
  BVArray<BVString> inks_;
  BVArray<Tint> tints_;
};

}  // namespace

// The last value measured under the specification.
const BVCxFReader::ColorValue* BVCxFReader::FindValue(const Object& object, i32 key,
                                                      u32 type) const {
  const ColorValue* found = nullptr;
  for (const ColorValue& value : object.colorValues) {
    // The search goes on after a match, so that a later value replaces an earlier one. The pointer
    // leads into the object's own array and holds as long as that array is unchanged.
    if (value.key == key && value.value.GetType() == type) found = &value;
  }
  return found;
}

// Device values may stand under a specification of their own.
const BVCxFReader::ColorValue* BVCxFReader::FindDeviceValue(const Object& object, i32 key,
                                                            u32 type) const {
  const ColorValue* found = nullptr;
  for (const ColorValue& value : object.deviceColorValues) {
    // The first value of the type is a fallback until one with the right key comes. For values
    // with the keys 5, 7 and 7, key 7 gives the third value and key 9 the first.
    if (value.value.GetType() == type && (!found || value.key == key)) found = &value;
  }
  return found;
}

// Tries the specification itself, then one named Target, then the first other declared one that
// has device values, and at last an undeclared one. The result is 0 if none has any, and
// BuildTables then looks for no device values.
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
  // Keys are compared as text, so the wanted one is built as a database with this single entry and
  // written out in the same way.
  target.SetString("Name", "Target");
  const BVString targetKey = target.ToText();
  u32 other = 0, undeclared = 0;  // some documents refer to a specification that they lack
  for (const SpecKey& next : keys_) {
    const u32 type = findLast(next);
    if (type && next.key == targetKey) return type;
    // The reference chooses which of the two results to fill, and each keeps the first type it
    // gets. A specification without device types yields 0 and so leaves the place open for the
    // next.
    u32& found = next.key.IsEmpty() ? undeclared : other;
    if (!found) found = type;
  }
  return other ? other : undeclared;
}

// Fills what the row does not have yet.
void BVCxFReader::SetSampleInfo(i32 sample, const Object& object, const ColorValue* measured,
                                const ColorValue* device) {
  BVArray<BVString>& row = chartInfo_.GetSamples()[sample];
  if (row.GetCount() < Info::kSampleKindCount) row.SetSize(Info::kSampleKindCount);
  // Taken after SetSize, because growing the row may move its cells.
  BVString* cells = row.GetBuffer();
  // The first text for a cell stays, so the order of the calls is the order of precedence: the
  // object's attributes before its texts, and the measured object before its target.
  const auto set = [cells](i32 kind, const BVString& text) {
    if (cells[kind].IsEmpty()) cells[kind] = text;
  };
  for (i32 i = 0; i < object.attributes.GetCount(); ++i) {
    set(GetSampleKind(object.attributes.GetKeyAt(i)), object.attributes.GetAt(i));
  }
  // The first sample without identifier and name becomes "BV0". This happens in the first call for
  // a row, so the identifier of a paired target no longer gets in when BuildTables calls again for
  // that object.
  if (cells[Info::kSampleID].IsEmpty()) {
    const BVString& name = cells[Info::kSampleName];
    cells[Info::kSampleID] = name.IsEmpty() ? BVString::Format("BV%d", sample) : MakeXMLName(name);
  }
  for (const SampleText& text : object.texts) set(text.kind, text.text);
  if (measured) {
    // These cells are written directly and replace what stands there. Of the attributes that are
    // no dates, one goes to kString1 if that is free, and the following ones share kString2, where
    // the last remains.
    for (i32 i = 0; i < measured->attributes.GetCount(); ++i) {
      const BVString& name = measured->attributes.GetKeyAt(i);
      const bool isDate = name == "MeasureDate" || name == "MeasurementDate";
      const i32 kind = isDate                            ? Info::kMeasurementDate
                       : cells[Info::kString1].IsEmpty() ? Info::kString1
                                                         : Info::kString2;
      cells[kind] = measured->attributes.GetAt(i);
    }
  }
  // The name of the device value replaces the name of the object. The identifier was derived
  // before and does not follow this change.
  const BVString deviceName = device ? GetText(device->attributes, "Name") : BVString();
  if (!deviceName.IsEmpty()) cells[Info::kSampleName] = deviceName;
}

// Instruments write the chart and its measurements as objects of their own, which share identifiers
// or else the order.
void BVCxFReader::PairWithTargets(BVArray<Sample>& samples, const BVArray<Sample>& targets) const {
  const auto getId = [this](const Sample& sample) {
    return GetText(objects_.GetAt(sample.object).attributes, "Id");
  };
  std::unordered_map<std::string, i32> targetById;
  for (i32 i = 0; i < targets.GetCount(); ++i) {
    // emplace keeps the first target of an identifier; a later one with the same identifier is
    // passed over.
    targetById.emplace(getId(targets.GetAt(i)).CStr(), i);
  }
  const auto pair = [&](i32 sample, i32 target) {
    samples[sample].deviceObject = targets.GetAt(target).object;
    samples[sample].device = targets.GetAt(target).device;
  };
  bool hasDevice = false;
  for (i32 i = 0; i < samples.GetCount(); ++i) {
    // A device value from the measured object itself has precedence over one from a target.
    if (!samples.GetAt(i).device) {
      const auto place = targetById.find(getId(samples.GetAt(i)).CStr());
      if (place != targetById.end()) pair(i, place->second);
    }
    hasDevice = hasDevice || samples.GetAt(i).device;
  }
  // The order counts only if no sample has a device value, neither its own nor by identifier;
  // otherwise patches that truly have none would get a stranger's. With 3 samples and 2 targets
  // the first two are paired.
  const i32 pairs = hasDevice ? 0 : std::min(samples.GetCount(), targets.GetCount());
  for (i32 i = 0; i < pairs; ++i) pair(i, i);
}

void BVCxFReader::BuildTables(i32 key, u32 type, BVProgress* progress) {
  const u32 deviceType = FindDeviceType(key);
  BVArray<Sample> samples, targets;  // the second ones have no measurement
  for (i32 i = 0; i < objects_.GetCount(); ++i) {
    const Object& object = objects_.GetAt(i);
    const ColorValue* value = type ? FindValue(object, key, type) : nullptr;
    const ColorValue* deviceValue = deviceType ? FindDeviceValue(object, key, deviceType) : nullptr;
    // An object with a measurement is a sample, whether or not it has device values too. One with
    // device values alone is a target, and one with neither gets no place. Both object numbers
    // start out the same until PairWithTargets changes the second.
    if (value || deviceValue) (value ? samples : targets).Add({i, i, value, deviceValue});
  }
  const bool isMeasured = !samples.IsEmpty();
  if (!isMeasured) {
    // Without measurements the device values make up the table by themselves. With them, a target
    // that finds no partner gets no column.
    samples = targets;
  } else if (!targets.IsEmpty()) {
    PairWithTargets(samples, targets);
  }

  const i32 count = samples.GetCount();
  // Type 0 means that there is nothing of this sort, and the matrix then gets no columns.
  BVMatrix cie = MakeMatrix(BVColors::GetChannelCount(type), type ? count : 0, type);
  BVMatrix inks =
      MakeMatrix(BVColors::GetChannelCount(deviceType), deviceType ? count : 0, deviceType);
  bool hasDevice = false;
  chartInfo_.GetSamples().SetSize(count);
  for (i32 i = 0; i < count; ++i) {
    const Sample& sample = samples.GetAt(i);
    samples_.Add(sample.object);
    SetSampleInfo(i, objects_.GetAt(sample.object), sample.measured, sample.device);
    // The target's object fills the gaps that the measured object has left in the row.
    if (sample.deviceObject != sample.object) {
      SetSampleInfo(i, objects_.GetAt(sample.deviceObject), nullptr, nullptr);
    }
    if (sample.measured) cie.SetColumn(i, sample.measured->value);
    if (sample.device) {
      inks.SetColumn(i, sample.device->value);
      const BVArray<BVString>& names = sample.device->channelNames;
      // The ink names come from the first sample with device values. hasDevice is set after this
      // loop, which therefore does nothing for the later samples.
      for (i32 j = 0; !hasDevice && j < names.GetCount(); ++j) {
        chartInfo_.SetInfoIndexed(Info::kSpotID, j, names.GetAt(j));
      }
      hasDevice = true;
    }
    // Keeps the reports to about a hundred: 250 samples give a step of 3 and 84 reports, while
    // fewer than 100 samples are reported one by one.
    if (progress && i % (count / 100 + 1) == 0) {
      progress->SetProgress(static_cast<double>(i) / count);
    }
  }
  if (isMeasured) dataSets_.Add(cie);
  if (hasDevice || !isMeasured) dataSets_.Add(inks);
}

// The first value that a measurement of an ink refers to.
const BVCxFReader::ColorValue* BVCxFReader::FindSpotValue(const SpotMeasurement& measurement,
                                                          i32 key, u32 type) const {
  for (const ColorValue& value : objects_.GetAt(measurement.object).colorValues) {
    // A measurement that names no value accepts any that fits by key and type.
    const bool isNamed = measurement.valueName.IsEmpty() ||
                         GetText(value.attributes, "Name") == measurement.valueName;
    if (isNamed && value.key == key && value.value.GetType() == type) return &value;
  }
  return nullptr;
}

// A column for each measurement that characterises an ink, with the tints of all inks. Without any
// such measurement the answer is false.
bool BVCxFReader::BuildSpotInkTables(i32 key, u32 type) {
  if (!BVColors::IsCIEType(type)) return false;
  SpotTints tints;
  BVArray<BVVector> measured;
  BVArray<i32> overBlack;
  for (const SpotInk& ink : spotInks_) {
    const BVString name = GetText(ink.attributes, "SpotInkName");
    for (const SpotMeasurement& measurement : ink.measurements) {
      const ColorValue* value = FindSpotValue(measurement, key, type);
      if (!value) continue;
      // The number of samples so far is the index of the new one in samples_, in the tints and in
      // the rows of the chart. As measured counts from 0, samples_ has to be empty on entry.
      const i32 sample = samples_.GetCount();
      const BVString& background = measurement.background;
      tints.Add(sample, name, measurement.tintLevel.ToDouble());
      // The bare substrate and the ink itself add no tint, and another ink underneath counts as
      // 100. Black is noted for later, so that it comes after the other inks unless one of them
      // already bears that name.
      if (background == "Process_Black") {
        overBlack.Add(sample);
      } else if (!background.IsEmpty() && !(background == "Substrate") && !(background == name)) {
        tints.Add(sample, background, 100);
      }
      measured.Add(value->value);
      samples_.Add(measurement.object);
      chartInfo_.GetSamples().SetSize(sample + 1);
      SetSampleInfo(sample, objects_.GetAt(measurement.object), value, nullptr);
      chartInfo_.SetSampleInfo(Info::kSpotInkNameRef, sample, name);
      chartInfo_.SetSampleInfo(Info::kSpotInkTintLevel, sample, measurement.tintLevel);
      chartInfo_.SetSampleInfo(Info::kSpotInkBackgroundOfSample, sample, background);
    }
  }
  // Up to here nothing was changed unless a measurement was found, so after this answer the tables
  // can still be built in another way.
  if (measured.IsEmpty()) return false;

  // Counted before black joins as a background: Red and Blue measured over black give a count of
  // 2, though the device values have 3 channels.
  chartInfo_.SetInfoInt(Info::kSpotInkCount, tints.GetInks().GetCount());
  if (!overBlack.IsEmpty()) {
    for (const i32 sample : overBlack) tints.Add(sample, "Black", 100);
    SetBlackFirst(tints.GetInks());
  }
  // Refuses too many inks, and so has to come before GetDeviceValues asks for a colour type with
  // that many channels.
  SetSpotInkInfo(tints.GetInks());
  BVMatrix cie(BVColors::GetChannelCount(type), measured.GetCount(), type);
  for (i32 i = 0; i < measured.GetCount(); ++i) cie.SetColumn(i, measured.GetAt(i));
  dataSets_.Add(cie);
  dataSets_.Add(tints.GetDeviceValues(measured.GetCount()));
  return true;
}

// Inks that were measured over black are printed after it.
void BVCxFReader::SetBlackFirst(const BVArray<BVString>& inks) {
  // BuildSpotInkTables has added Black by now, so it is found. The inks Red, Blue and Black give
  // the order "2 0 1".
  const i32 black = inks.Find("Black");
  BVString order = BVString().FromInt(black);
  for (i32 i = 0; i < inks.GetCount(); ++i) {
    if (i != black) order += " " + BVString().FromInt(i);
  }
  DeclareKeyword("PRINTORDER");
  chartInfo_.SetInfo(Info::kPrintOrder, order);
}

void BVCxFReader::SetSpotInkInfo(const BVArray<BVString>& inks) {
  if (inks.GetCount() > BVColors::kMaxChannels) {
    BVRaise(BVError::FormatErr, "CxFReader", __LINE__, "CxF: There are too many spot inks");
  }
  for (i32 i = 0; i < inks.GetCount(); ++i) {
    chartInfo_.SetInfoIndexed(Info::kSpotID, i, inks.GetAt(i));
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
    const i32 channel = inks.Find(GetText(ink.attributes, "SpotInkName"));
    // An ink without a usable measurement has no channel, and its texts are left out.
    if (channel < 0) continue;
    for (const auto& [id, attribute] : kInkTexts) {
      chartInfo_.SetInfoIndexed(id, channel, GetText(ink.attributes, attribute));
    }
  }
}

// Collects the colour types that the selected specification and its partners offer beyond the
// tables already built, with columns in the order of samples_.
BVArray<BVMatrix> BVCxFReader::ReadFurtherData() const {
  BVArray<BVMatrix> result;
  const auto isKnown = [](const BVArray<BVMatrix>& matrices, u32 type) {
    return std::any_of(matrices.begin(), matrices.end(),
                       [type](const BVMatrix& matrix) { return matrix.GetType() == type; });
  };
  const auto add = [&](i32 key) {
    for (const u32 type : keys_.GetAt(key).types) {
      // The selected key is added first, so its values win over those of the same type from a
      // partner.
      if (isKnown(dataSets_, type) || isKnown(result, type)) continue;
      BVMatrix data(BVColors::GetChannelCount(type), samples_.GetCount(), type);
      i32 count = 0;
      for (; count < samples_.GetCount(); ++count) {
        const Object& object = objects_.GetAt(samples_.GetAt(count));
        const ColorValue* value = BVColors::IsDeviceType(type) ? FindDeviceValue(object, key, type)
                                                               : FindValue(object, key, type);
        // One sample without a value is enough to drop the type, because the count then stays
        // below the number of samples.
        if (!value) break;
        data.SetColumn(count, value->value);
      }
      if (count > 0 && count == samples_.GetCount()) result.Add(NormalizeSpectralData(data));
    }
  };
  if (selectedKey_ < 0) return result;
  add(selectedKey_);
  for (const ColorSpec& spec : specs_) {
    // A specification links a key with the key of its spectra. Whichever of the two is selected,
    // the other one is added.
    if (spec.spectralKeyIndex == selectedKey_) add(spec.keyIndex);
    if (spec.keyIndex == selectedKey_) add(spec.spectralKeyIndex);
  }
  return result;
}
