/*
 * Reads CxF3 documents and hands out the colours of one measuring condition at a time. Loading
 * checks the root element, then gathers file information, specifications, objects and further
 * resources, and at last lists what can be selected. Specifications that share a condition share
 * an entry in keys_, while specKeys_ holds the indices of the entries offered to callers.
 * Selecting one rebuilds the data sets, the samples and the conditions in chartInfo_, so results
 * of an earlier selection are gone afterwards. A load that fails leaves the reader empty but for
 * its state.
 */
#include "chart/format/CxFReader.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

#include "base/core/Debug.h"
#include "base/core/Progress.h"
#include "base/io/TinyXMLWriter.h"
#include "chart/format/CxFElements.h"
#include "chart/format/FormatRegistry.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"

namespace {

constexpr const char* kSource = "CxFReader";

// How a device lights its samples, in the words of the document and in those of charts.
constexpr struct {
  // `element` is the word of the document, `name` and `text` go into the keys of specifications,
  // and `source` is the word of charts. The order of rows is fixed by the numbers that
  // FindIllumination returns.
  const char *element, *name, *text, *source;
} kIlluminations[] = {
    {"M0_Incandescent", "M0", "Incandescent", "incandescent"},
    {"M1_Daylight", "M1", "Daylight", "daylight"},
    {"M2_UVExcluded", "M2", "UV excluded", "uvexcluded"},
    {"M3_Polarized", "M3", "Polarized", "polarized"},
};
// The name in the document, then the word that charts use.
constexpr const char* kFilters[][2] = {
    {"Filter_None", "no"},         {"Filter_UVExcluded", "uv"}, {"Filter_UVD65", "d65"},
    {"Filter_Partial", "partial"}, {"Filter_Custom", "custom"},
};

// Index into kIlluminations, or -1 for conditions without a name.
i32 FindIllumination(const BVString& illumination, const BVString& filter, bool polarization) {
  // The order decides between conflicting statements: polarization beats everything, and
  // M1_Daylight with Filter_UVExcluded counts as M2.
  if (polarization || illumination.Find("M3") >= 0) return 3;
  if (illumination.Find("M2") >= 0 || filter == "Filter_UVExcluded") return 2;
  if (illumination.Find("M1") >= 0 || filter == "Filter_UVD65") return 1;
  if (illumination.Find("M0") >= 0) return 0;
  // A device that says nothing of its light counts as M0, unless its filter is a special one:
  // Filter_Partial alone gives -1.
  const bool isPlain = filter.IsEmpty() || filter == "Filter_None" || filter == "Filter_Custom";
  return illumination.IsEmpty() && isPlain ? 0 : -1;
}

BVString TranslateIllumination(const BVString& text) {
  // A missing statement is taken as M0, as in FindIllumination. Words that are not in the table
  // pass unchanged.
  if (text.IsEmpty()) return kIlluminations[0].source;
  for (const auto& known : kIlluminations) {
    if (text == known.element) return known.source;
  }
  return text;
}

// Filter_None becomes "no", while the description of a custom filter is kept as it is.
BVString TranslateFilter(const BVString& text) {
  for (const auto& [name, word] : kFilters) {
    if (text == name) return word;
  }
  return text;
}

// The text of an enumerated value; one that stands for all others has the true one beside it.
BVString GetNamedText(const TiXmlElement* element, const char* other, const char* attribute) {
  const BVString text = GetText(element);
  // The text "Custom" with the attribute Name="LED" gives "LED"; without the attribute it remains
  // "Custom".
  const BVString name = element && text == other ? GetAttribute(*element, attribute) : BVString();
  return name.IsEmpty() ? text : name;
}

BVString JoinTexts(std::initializer_list<BVString> texts, const char* separator) {
  BVString result;
  for (const BVString& text : texts) {
    // Empty texts leave no separator behind: "A", "" and "7" with ", " become "A, 7".
    if (!text.IsEmpty()) result += result.IsEmpty() ? text : separator + text;
  }
  return result;
}

}  // namespace

BVCxFReader::BVCxFReader(const BVFileSpec& file, bool throwOnError) {
  Load(file, throwOnError);
}

BVCxFReader::BVCxFReader(BVTinyXMLWriter& document, bool throwOnError) {
  LoadFromDocument(document, throwOnError);
}

// Assigning a new reader clears all members at once, so one that is added later needs no line
// here.
void BVCxFReader::Reset() {
  *this = BVCxFReader();
}

void BVCxFReader::Load(const BVFileSpec& file, bool throwOnError, BVProgress* progress) {
  Reset();
  const ChartFormat* const format = ChartFormat::Find(file.GetFileKind());
  // Formats that bring their own CxF text are read through it. Failure shows only in the state
  // here, whatever `throwOnError` says, and file_ stays empty.
  if (format && format->getCxF) {
    const BVString text = format->getCxF(file);
    try {
      // Errors are asked for, so that a bad text reaches the handler below instead of returning as
      // if it were loaded.
      if (!text.IsEmpty()) return LoadFromText(text, true, progress);
    } catch (const BVError& error) {
      // Cancelling is the wish of the user and no fault of the file, so it goes on to the caller.
      if (error.GetCode() == BVError::Cancel) throw;
      Reset();
    }
    state_ = kNoCxFFile;
    return;
  }
  // Set after Reset, which would clear it, and before ReadDocument, where FindState asks for it to
  // tell files from texts.
  file_ = file;
  BVTinyXMLWriter document;
  document.LoadFile(file.GetPath());
  ReadDocument(document, throwOnError, progress);
}

void BVCxFReader::LoadFromText(const BVString& text, bool throwOnError, BVProgress* progress) {
  BVTinyXMLWriter document;
  document.Parse(text);
  LoadFromDocument(document, throwOnError, progress);
}

void BVCxFReader::LoadFromDocument(BVTinyXMLWriter& document, bool throwOnError,
                                   BVProgress* progress) {
  Reset();
  ReadDocument(document, throwOnError, progress);
}

i32 BVCxFReader::FindState(BVTinyXMLWriter& document) const {
  const bool isFile = file_.HasName();
  // This has to come first, because the root element is used below without a test for null.
  if (document.HasError()) return isFile ? kNoCxFFile : kNoCxFText;
  const TiXmlElement& root = *document.GetRootElement();
  const std::string_view name = root.Value();
  const char* version = root.Attribute("Version");
  // Only the first character of the version counts, so "3.1" passes and "2.0" does not. A root
  // without a version is judged by its name alone.
  if (name.starts_with("CxF:CxF") || (version && *version != '3')) {
    return isFile ? kFormerVersionFile : kFormerVersionText;
  }
  return name == "cc:CxF" || name == "CxF" ? kNoError : kOtherXML;
}

BVString BVCxFReader::GetStateText() const {
  switch (state_) {
    case kNoError:
      return "CxF: No error occurred";
    case kNoCxFText:
      return "CxF: The data provided is not in a valid CxF3 format!";
    case kNoCxFFile:
      return "CxF: The file loaded is not a valid CxF3 file!";
    case kFormerVersionText:
      return "CxF: The data provided is in a former version of the CxF format. Only CxF version >= "
             "3 supported!";
    case kFormerVersionFile:
      return "CxF: The file loaded is in a former version of the CxF format. Only CxF version >= 3 "
             "supported";
    case kOtherXML:
      return "CxF: The file loaded is not a valid CxF file";
  }
  return BVString();
}

void BVCxFReader::ReadDocument(BVTinyXMLWriter& document, bool throwOnError, BVProgress* progress) {
  state_ = FindState(document);
  if (state_ != kNoError) {
    // `throwOnError` matters only for documents refused here; otherwise the caller must ask for
    // the state. Errors of the steps below are always thrown.
    if (throwOnError) BVRaise(BVError::FormatErr, kSource, __LINE__, GetStateText().CStr());
    return;
  }
  const TiXmlElement* root = document.GetRootElement();
  // Each step reports from 0 to 1 within its own share: up to 0.1, 0.3, 0.65 and 1 of the whole.
  BVSubProgress part(progress, 0, 0.1);
  try {
    ReadFileInformation(root);
    part.SetProgress(1);
    part.StepTo(0.3);
    ReadColorSpecifications(root);
    part.SetProgress(1);
    part.StepTo(0.65);
    ReadObjectCollection(root, &part);
    // One odd spectrum costs no other colour.
    if (firstError_.GetCode() != 0 && !HasColors()) throw firstError_;
    part.SetProgress(1);
    part.StepTo(1);
    ReadCustomResources(root);
    part.SetProgress(1);
    // Must be last, since it goes by the types and the use of each key, which new keys do not have
    // yet.
    ListKeys();
  } catch (...) {
    Reset();  // nothing half read is left
    // Set behind Reset, which would overwrite it.
    state_ = kNoCxFText;
    throw;
  }
}

// Device values count as well as measured ones; objects with neither do not.
bool BVCxFReader::HasColors() const {
  return std::any_of(objects_.begin(), objects_.end(), [](const Object& object) {
    return !object.colorValues.IsEmpty() || !object.deviceColorValues.IsEmpty();
  });
}

// Takes the first free number. With PRINTORDER at KEYWORD/0, REFERENCE_PROFILE goes to KEYWORD/1,
// and declaring PRINTORDER again adds nothing.
void BVCxFReader::DeclareKeyword(const BVString& name) {
  for (i32 i = 0;; ++i) {
    const BVString key = BVChartInfo::MakeIndexedKey(BVChartInfo::kKeyword, i);
    if (!chartInfo_.HasValue(key)) return chartInfo_.SetValue(key, name);
    if (chartInfo_.GetValue(key) == name) return;
  }
}

void BVCxFReader::ReadFileInformation(const TiXmlElement* root) {
  BVDataBase tags;
  for (const TiXmlElement& child : ChildrenOf(FindElementByPath(root, "FileInformation"))) {
    if (HasWord(child, "Description")) {
      chartInfo_.SetInfo(BVChartInfo::kFileDescriptor, GetText(child));
    } else if (HasWord(child, "CreationDate")) {
      chartInfo_.SetInfo(BVChartInfo::kCreated, GetText(child));
    } else if (HasWord(child, "Creator")) {
      chartInfo_.SetInfo(BVChartInfo::kOriginator, GetText(child));
    } else if (HasWord(child, "Tag")) {
      // Tags with a meaning for charts become keywords of their own. The rest are gathered and
      // stored below as one text.
      const BVString name = GetAttribute(child, "Name"), value = GetAttribute(child, "Value");
      if (name == "PrintOrder") {
        DeclareKeyword("PRINTORDER");
        chartInfo_.SetInfo(BVChartInfo::kPrintOrder, value);
      } else if (name == "ReferenceProfile") {
        DeclareKeyword("REFERENCE_PROFILE");
        chartInfo_.SetInfo(BVChartInfo::kReferenceProfile, value);
      } else if (name == kDisplayCalibration) {
        // Undoes the joining of lines: "0 0;1 1" becomes two lines again.
        chartInfo_.SetInfo(BVChartInfo::kCalibration, value.ReplaceChar(';', '\n'));
      } else if (std::ranges::find(kDisplayKeywords, name) != std::end(kDisplayKeywords)) {
        DeclareKeyword(name);
        chartInfo_.SetValue(name, value);
      } else {
        AddTag(tags, name, value);
      }
    }
  }
  if (tags.GetCount() > 0) chartInfo_.SetInfo(BVChartInfo::kFileInfoTags, tags.ToText());
}

// Fills `spec` from the geometry, the wavelengths and the device. `name` is touched only for
// targets, so an empty one tells the caller to find a name itself.
void BVCxFReader::ReadMeasurementSpec(const TiXmlElement& element, ColorSpec& spec,
                                      BVString& name) {
  const TiXmlElement* choice = FindElementByPath(&element, "GeometryChoice");
  if (const TiXmlElement* geometry = choice ? choice->FirstChildElement() : nullptr) {
    const BVString text = GetText(geometry);
    if (HasWord(*geometry, "SingleAngle")) {
      spec.angleConfiguration = GetText(FindElementByPath(geometry, "SingleAngleConfiguration"));
      const TiXmlElement* light = FindElementByPath(geometry, "IlluminationAngle");
      const TiXmlElement* sensor = FindElementByPath(geometry, "MeasurementAngle");
      if (light && sensor) {
        // Angles of 45 and 0 give "45.0/0.0". When either is missing the geometry stays empty.
        spec.geometry =
            BVString::Format("%.1f/%.1f", GetText(light).ToDouble(), GetText(sensor).ToDouble());
      }
    } else if (HasWord(*geometry, "UnknownGeometry")) {
      // The caller keeps such a name free of illuminant and light.
      if (text == "Target") name = text;
    } else if (HasWord(*geometry, "SphereType") || HasWord(*geometry, "SphereGeometry")) {
      spec.geometry = text;
    }
  }
  if (const TiXmlElement* range = FindElementByPath(&element, "WavelengthRange")) {
    const i32 start = GetAttribute(*range, "StartWL").ToInt();
    // The second name is that of older files.
    const i32 step = std::max(GetAttribute(*range, "Increment").ToInt(),
                              GetAttribute(*range, "Wavelength").ToInt());
    // Values that are zero or negative are ignored, so `spec` keeps what it had.
    if (start > 0) spec.wavelengthStart = start;
    if (step > 0) spec.wavelengthIncrement = step;
  }
  BVString manufacturer, model, serialNumber;
  for (const TiXmlElement& child : ChildrenOf(FindElementByPath(&element, "Device"))) {
    const BVString text = GetText(child);
    if (HasWord(child, "Manufacturer")) {
      manufacturer = text;
    } else if (HasWord(child, "Model")) {
      model = text;
    } else if (HasWord(child, "SerialNumber")) {
      serialNumber = text;
    } else if (HasWord(child, "DeviceFilter")) {
      // The enumerated word is kept for FindIllumination, which compares it; the name beside it
      // may be a free description for the chart.
      spec.filter = text;
      spec.filterName = GetNamedText(&child, "Filter_Custom", "FilterDescription");
    } else if (HasWord(child, "DeviceIllumination")) {
      spec.illumination = text;
    } else if (HasWord(child, "DevicePolarization")) {
      spec.polarization = text.ToBool();
    }
  }
  spec.instrument = JoinTexts({manufacturer, model, serialNumber}, ", ");
}

// A new key has no types, and ListKeys passes over it until it is marked as used.
i32 BVCxFReader::AddKey(const BVString& key) {
  keys_.Add({key, {}, false});
  return keys_.GetCount() - 1;
}

void BVCxFReader::ReadColorSpecifications(const TiXmlElement* root) {
  std::unordered_map<std::string, i32> specById, indexByKey;
  const auto findKey = [&](const BVString& key) {
    // The count is the index that AddKey is about to fill, so map and array agree only as long as
    // nothing else adds keys in between.
    const auto [place, isNew] = indexByKey.try_emplace(key.CStr(), keys_.GetCount());
    return isNew ? AddKey(key) : place->second;
  };
  i32 customCount = 0;
  for (const TiXmlElement& element :
       ChildrenOf(FindElementByPath(root, "Resources/ColorSpecificationCollection"))) {
    ColorSpec spec;
    spec.id = GetAttribute(element, "Id");
    // For an Id that was seen before, `place` still leads to the index of the first one.
    const auto [place, isNew] = specById.try_emplace(spec.id.CStr(), specs_.GetCount());

    // Stands in when the document names no illuminant. spec.illuminant stays empty then, so the
    // chart is not told of one.
    BVString illuminant = "D50";
    if (const TiXmlElement* part = FindElementByPath(&element, "TristimulusSpec")) {
      const TiXmlElement* light = FindElementByPath(part, "Illuminant");
      spec.illuminant = GetNamedText(light, "Custom", "Name");
      spec.observer = GetText(FindElementByPath(part, "Observer"));
      if (light) illuminant = spec.illuminant;
    }
    BVString name, text;
    if (const TiXmlElement* part = FindElementByPath(&element, "MeasurementSpec")) {
      ReadMeasurementSpec(*part, spec, name);
      if (isNew && FindElementByPath(part, "Device")) {
        const i32 index = FindIllumination(spec.illumination, spec.filter, spec.polarization);
        // The number keeps unnamed conditions apart, as "Custom 1" and "Custom 2", which would
        // otherwise share a key.
        name = index < 0 ? BVString::Format("Custom %d", ++customCount)
                         : BVString(kIlluminations[index].name);
        if (index >= 0) text = kIlluminations[index].text;
      }
    }
    if (name.IsEmpty()) name = spec.id;

    // Spectra do not depend on the illuminant, so their key leaves it out. Two M1 specifications
    // for D50 and D65 thus have separate keys for their colours, but share the one for spectra.
    // Targets and specifications named by their Id carry only the name, which makes both texts the
    // same and gives one index.
    BVDataBase key, spectralKey;
    key.SetString("Name", name);
    spectralKey.SetString("Name", name);
    if (!(name == "Target") && !(name == spec.id)) {
      if (!illuminant.IsEmpty()) key.SetString("Illu", illuminant);
      if (!text.IsEmpty()) key.SetString("Spec", text);
      if (!text.IsEmpty()) spectralKey.SetString("Spec", text);
    }
    // Asked for first, so that of two new keys the spectral one has the lower index and is listed
    // earlier.
    spec.spectralKeyIndex = findKey(spectralKey.ToText());
    spec.keyIndex = findKey(key.ToText());
    if (isNew) {
      specs_.Add(spec);
    } else {
      // A repeated Id replaces the specification in its place, so indices given out before remain
      // right.
      specs_[place->second] = spec;
    }
  }
}

// Only what values refer to can be selected. What stands under no specification is listed when it
// was measured, or when there is nothing else.
void BVCxFReader::ListKeys() {
  for (const ColorSpec& spec : specs_) {
    const bool isOther = !spec.illuminant.IsEmpty() && !(spec.illuminant == "D50");
    // No illuminant counts as D50. One specification for another light or for 10 degrees is enough
    // to mark a key that several share.
    if (isOther || spec.observer == "10_Degree") keys_[spec.keyIndex].isForOthers = true;
  }
  for (i32 i = 0; i < keys_.GetCount(); ++i) {
    const SpecKey& key = keys_.GetAt(i);
    // The last test looks only at keys before this one: an empty key with nothing but device
    // values is dropped once any other has been listed.
    const bool isListed = !key.key.IsEmpty() || HasMeasuredTypes(i) || specKeys_.IsEmpty();
    if (key.isUsed && isListed) specKeys_.Add(i);
  }
}

// `key` is an index into keys_, not a position in specKeys_ as callers of the reader use it.
bool BVCxFReader::HasMeasuredTypes(i32 key) const {
  for (const u32 type : keys_.GetAt(key).types) {
    if (BVColors::IsCIEType(type)) return true;
  }
  return false;
}

bool BVCxFReader::IsForD50(i32 index) const {
  const i32 key = specKeys_.GetAt(index);
  const BVArray<u32>& types = keys_.GetAt(key).types;
  // Spectra serve any illuminant, D50 too, so the mark for other conditions does not matter when
  // there are some.
  if (std::any_of(types.begin(), types.end(), BVColors::IsMeasurementType)) return true;
  return !keys_.GetAt(key).isForOthers;
}

BVString BVCxFReader::GetAttributes() const {
  if (!HasObjects()) return BVString();
  const BVPtr<BVDataBase> keys = BVNew<BVDataBase>();
  for (i32 i = 0; i < specKeys_.GetCount(); ++i) {
    // The numbers are those that GetColorSpecification takes, and the texts are those for
    // ReadColorSpecification. Both lists stand below the name of the file, or below "0" when the
    // document came as text.
    keys->SetString(BVString().FromInt(i), keys_.GetAt(specKeys_.GetAt(i)).key);
  }
  const BVString name = file_.GetName();
  BVDataBase result;
  result.SetSubDataBase(name.IsEmpty() ? BVString("0") : KeyFromName(name), keys.GetOrNull());
  return result.ToText();
}

void BVCxFReader::GetColorSpecification(i32 index) {
  // `index` comes from outside and is checked against the listed keys, not against all of keys_.
  if (index < 0 || index >= specKeys_.GetCount()) {
    BVDebug::Printf(BVDebug::kError,
                    "Color specification indes %d is out of bounds, for file \"%s\"\n", index,
                    file_.GetPath().CStr());
    BVRaise(BVError::IndexError, kSource, __LINE__, "Color specification index out of bounds");
  }
  SelectKey(specKeys_.GetAt(index), nullptr);
}

void BVCxFReader::ReadColorSpecification(const BVString& key, BVProgress* progress) {
  for (const i32 index : specKeys_) {
    if (keys_.GetAt(index).key == key) return SelectKey(index, progress);
  }
  // Emptied before the error, so that the data of an earlier selection cannot pass for the one
  // asked for.
  dataSets_.RemoveAll();
  BVRaise(BVError::ArgErr, kSource, __LINE__, "Color specification does not exist");
}

void BVCxFReader::SelectKey(i32 key, BVProgress* progress) {
  dataSets_.RemoveAll();
  samples_.RemoveAll();
  chartInfo_.GetSamples().RemoveAll();
  selectedKey_ = key;
  u32 type = 0;
  // Spectra and the like go before density, density before Lab, and Lab before the rest.
  const auto rank = [](u32 type) {
    return type == kColorDensity               ? 2
           : BVColors::IsMeasurementType(type) ? 3
           : type == kColorLab                 ? 1
                                               : 0;
  };
  for (const u32 next : keys_.GetAt(key).types) {
    if (!BVColors::IsCIEType(next)) continue;
    // Only a higher rank replaces the choice, so the first of equals stays. XYZ, Lab and
    // reflectance in this order end with reflectance; device values alone leave 0.
    if (type == 0 || rank(next) > rank(type)) type = next;
  }
  // Inks are tried first where the document describes some. When they do not fit this key, the
  // general tables are built instead.
  if (spotInks_.IsEmpty() || !BuildSpotInkTables(key, type)) BuildTables(key, type, progress);
  // Done behind both ways of building, so neither has to care for it.
  for (BVMatrix* data = dataSets_.GetBuffer(); data != dataSets_.end(); ++data) {
    *data = NormalizeSpectralData(*data);
  }
  SetConditions(key);
}

// In the words of charts. What an earlier selection has set must not stay.
void BVCxFReader::SetConditions(i32 key) {
  using Info = BVChartInfo;
  for (const i32 id :
       {Info::kInstrumentation, Info::kFilter, Info::kPolarization, Info::kMeasurementGeometry,
        Info::kWeightingFunction, Info::kMeasurementSource, Info::kSingleAngleConfiguration,
        Info::kWavelengthStart, Info::kWavelengthIncrement}) {
    chartInfo_.Remove(Info::KeywordName(id));
  }
  const auto set = [this](i32 id, const BVString& text) {
    // Several specifications may share the key. A later one overwrites what it states and leaves
    // the rest, since empty texts are skipped.
    if (!text.IsEmpty()) chartInfo_.SetInfo(id, text);
  };
  for (const ColorSpec& spec : specs_) {
    // Either key will do, because spectra are selected by a different one than colours.
    if (spec.keyIndex != key && spec.spectralKeyIndex != key) continue;
    // D50 and 2_Degree are joined below as "ILLUMINANT, D50; 2_Degree", and a missing part takes
    // its separator along.
    const BVString illuminant =
        spec.illuminant.IsEmpty() ? BVString() : "ILLUMINANT, " + spec.illuminant;
    set(Info::kWeightingFunction, JoinTexts({illuminant, spec.observer}, "; "));
    set(Info::kMeasurementSource, TranslateIllumination(spec.illumination));
    set(Info::kPolarization, spec.polarization ? "yes" : "none");
    set(Info::kFilter, TranslateFilter(spec.filterName));
    set(Info::kInstrumentation, spec.instrument);
    set(Info::kMeasurementGeometry, spec.geometry);
    set(Info::kSingleAngleConfiguration, spec.angleConfiguration);
    // Without a start the step would mean nothing, so both are left out. A start without a step
    // gets 10.
    if (spec.wavelengthStart > 0) {
      chartInfo_.SetInfoInt(Info::kWavelengthStart, spec.wavelengthStart);
      chartInfo_.SetInfoInt(Info::kWavelengthIncrement,
                            spec.wavelengthIncrement < 1 ? 10 : spec.wavelengthIncrement);
    }
  }
}
