// The objects of a CxF document with their colour values.
#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/core/Debug.h"
#include "base/core/Numbers.h"
#include "base/core/Progress.h"
#include "chart/format/CxFElements.h"
#include "chart/format/CxFReader.h"
#include "color/space/Colors.h"

namespace {

constexpr const char* kSource = "CxFReader";

bool IsBlank(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// The value element is expected to lie two levels below its object, as ReadObject walks it:
// object, ColorValues, value. If that ancestor is no element, the message carries an empty name.
// The line comes from the caller, so that the two places that raise this error can be told apart.
[[noreturn]] void RaiseSpectrum(const TiXmlElement& element, i32 line) {
  const TiXmlElement* object = element.Parent()->Parent()->ToElement();
  const BVString name = object ? GetAttribute(*object, "Name") : BVString();
  BVRaise(BVError::IndexError, kSource, line,
          BVString::Format("CxF: The spectrum of \"%s\" cannot be read", name.CStr()).CStr());
}

// Splits the text of the element at blanks. Empty text gives an empty list and no error here;
// ReadSpectrum then finds no sample covered and raises.
std::vector<double> ReadNumbers(const TiXmlElement& element) {
  std::vector<double> numbers;
  numbers.reserve(kSpectrumSize);
  for (const char* p = GetText(element);;) {
    while (IsBlank(*p)) ++p;
    if (!*p) break;
    const char* end = p;
    numbers.push_back(ScanDouble(p, &end));
    // Two cases end here: nothing could be scanned, where p would not advance and the loop would
    // not end, and a number with something other than a blank directly after it. One bad number
    // gives up the whole spectrum, since dropping it would shift all later ones to wrong
    // wavelengths.
    if (end == p || (*end && !IsBlank(*end))) RaiseSpectrum(element, __LINE__);
    p = end;
  }
  return numbers;
}

// Samples every 10 nm from 380 nm on, out of numbers that begin at another wavelength or stand
// closer or wider.
BVVector ReadSpectrum(const TiXmlElement& element, u32 type, i32 start, i32 step) {
  // The step must be above zero, as it is a divisor below; ReadColorValue ensures this by taking
  // positive numbers only.
  const std::vector<double> numbers = ReadNumbers(element);
  const i64 count = static_cast<i64>(numbers.size());
  BVVector spectrum(kSpectrumSize, type);
  double* samples = spectrum.GetBuffer();
  i32 first = -1, last = -1;
  for (i32 i = 0; i < kSpectrumSize; ++i) {
    // The wavelength wanted is turned into a place in the list and a rest in nm. With start 400
    // and step 20, 430 nm has distance 30, so place 1 and rest 10, halfway between the second and
    // third numbers.
    const i64 distance = i64{GetWavelength(i)} - start;
    const i64 place = distance / step, rest = distance % step;
    // The sign needs its own test because division truncates towards zero: with start 385 and step
    // 10, 380 nm has distance -5 and would land on place 0. A wavelength between two numbers also
    // needs the right-hand one, while one that falls exactly on the last number is still covered.
    if (distance < 0 || place >= count || (rest && place + 1 >= count)) continue;
    const double value = numbers[static_cast<u64>(place)];
    samples[i] = value;
    if (rest) {
      const double next = numbers[static_cast<u64>(place) + 1];
      // Linear interpolation. With step 20, rest 10 and the neighbours 0.2 and 0.4, the sample
      // becomes 0.3. For a closer step such as 5 the rest is 0, so that every second number is
      // taken as it is, without averaging.
      samples[i] += (next - value) * static_cast<double>(rest) / step;
    }
    // The samples covered form one unbroken run, since distances grow with i, so its two ends
    // describe it fully.
    if (first < 0) first = i;
    last = i;
  }
  // A single sample is refused like none at all. A run that reaches both ends is returned
  // unchanged; otherwise the ends are passed on for the missing samples to be extrapolated.
  if (first < 0 || first == last) RaiseSpectrum(element, __LINE__);
  return first == 0 && last == kSpectrumSize - 1
             ? spectrum
             : BVColors::ExtrapolateSpectrum(spectrum, first, last);
}

// Which channel an element belongs to, also by older names ("Luv_L"), or -1.
i32 FindChannel(const TiXmlElement& element, const char* const* names, i32 count) {
  const char* name = GetLocalName(element);
  // What follows the last underscore counts, so "Luv_L" is compared as "L", and without regard to
  // case.
  if (const char* underscore = std::strrchr(name, '_')) name = underscore + 1;
  for (i32 i = 0; i < count; ++i) {
    if (CompareNoCase(name, names[i]) == 0) return i;
  }
  return -1;
}

// Channels are matched by element name first, so their order in the document does not matter. If
// not one name matches, the children are taken by position instead. Without any children the
// result is empty, which makes ReadColorValue leave the value out.
BVVector ReadChannels(const TiXmlElement& element, u32 type, const char* const* names) {
  const i32 count = BVColors::GetChannelCount(type);
  BVVector color(count, type);
  bool hasNames = false;
  double range = 0;
  for (const TiXmlElement& child : ChildrenOf(element)) {
    const i32 channel = FindChannel(child, names, count);
    const double value = BVString(GetText(child)).ToDouble();
    if (channel >= 0) {
      color[channel] = value;
      hasNames = true;
    } else if (std::strcmp(GetLocalName(child), "MaxRange") == 0) {
      range = value;
    }
  }
  if (!hasNames) {
    i32 channel = 0;
    for (const TiXmlElement& child : ChildrenOf(element)) {
      // Children beyond the number of channels are ignored here, unlike in ReadCustomColor, which
      // rejects them.
      if (channel < count) color[channel++] = BVString(GetText(child)).ToDouble();
    }
    if (channel == 0) return BVVector();
  }
  // Brings RGB to a range of 0 to 255 when the element states its own maximum: with a MaxRange of
  // 1023 the value 1023 becomes 255. It is applied after the loop because MaxRange may stand
  // before or after the channels.
  if (type == kColorRGB && range > 0) color *= 255 / range;
  return color;
}

// Values of colour types that the format has no element for carry the names of the type's channels.
u32 FindTypeByChannels(const BVArray<BVString>& names, u32 type) {
  // A type fits if the number of names and each name in its place agree. The count is compared
  // first, which also keeps the index within both lists. Names that fit none of these types leave
  // the type as it was given.
  for (const u32 known : {kColorGray, kColorCMY, kColorHSV, kColorHLS, kColorCMYKDensity}) {
    bool isEqual = BVColors::GetChannelCount(known) == names.GetCount();
    for (i32 i = 0; isEqual && i < names.GetCount(); ++i) {
      isEqual = names.GetAt(i) == BVColors::GetChannelName(known, i, BVColors::kShortName);
    }
    if (isEqual) return known;
  }
  return type;
}

// Colorimetric values of any other type, under its name.
BVVector ReadCustomColor(const TiXmlElement& element) {
  const BVString name = GetAttribute(element, "Name");
  const u32 type = BVColors::GetTypeFromName(name);
  // The name must also be the one the type itself gives back, so a name that merely leads to a
  // type is not enough.
  if (!BVColors::IsCIEType(type) || !(BVColors::GetTypeName(type) == name)) return BVVector();
  BVVector color(BVColors::GetChannelCount(type), type);
  i32 channel = 0;
  for (const TiXmlElement& child : ChildrenOf(element)) {
    if (channel < color.GetDim()) color[channel] = BVString(GetText(child)).ToDouble();
    // Counted past the last channel as well, so that the test below notices too many children as
    // well as too few: for three channels, four children give 4 and an empty result.
    ++channel;
  }
  return channel == color.GetDim() ? color : BVVector();
}

// What an object is made of, as the text form of a BVDataBase.
BVString ReadRecipe(const TiXmlElement& element) {
  BVDataBase recipe;
  // The path is either empty or ends with a slash, because "@" and the attribute name are appended
  // directly. The recipe's own attributes thus become "@..." at the top, and those of a part
  // "Part/@...".
  const auto addAttributes = [&recipe](const BVString& path, const TiXmlElement& from) {
    for (const TiXmlAttribute* attribute = from.FirstAttribute(); attribute;
         attribute = attribute->Next()) {
      recipe.SetString(path + "@" + attribute->Name(), attribute->Value());
    }
  };
  addAttributes("", element);
  for (const TiXmlElement& child : ChildrenOf(element)) {
    const BVString name = GetAttribute(child, "Name");
    if (HasWord(child, "SpotColor")) {  // a colorant in older files
      // Older colorants have name and percentage as child elements; they are stored under the same
      // "Colorant/" path as the newer ones, but with the amount as "Value".
      recipe.SetString("Colorant/" + KeyFromName(GetText(FindExactChild(child, "Name"))) + "/Value",
                       GetText(FindExactChild(child, "Percentage")));
    } else if (HasWord(child, "Tag")) {
      // A tag without a name has no path of its own and is dropped.
      if (!name.IsEmpty()) {
        recipe.SetString("Tag/" + KeyFromName(name), GetAttribute(child, "Value"));
      }
    } else if (HasWord(child, "Colorant")) {
      const BVString path = "Colorant/" + KeyFromName(name) + "/";
      addAttributes(path, child);
      for (const TiXmlElement& part : ChildrenOf(child)) {
        // Parts without text add no entry, so a missing entry and an empty element look the same
        // to a reader of the recipe.
        if (*GetText(part)) recipe.SetString(path + GetLocalName(part), GetText(part));
      }
    } else {
      addAttributes(BVString(GetLocalName(child)) + "/", child);
      if (*GetText(child)) recipe.SetString(GetLocalName(child), GetText(child));
    }
  }
  return recipe.ToText();
}

// "@Name" is the name of the collection.
BVString ReadTags(const TiXmlElement& element) {
  BVDataBase tags;
  tags.SetString("@Name", GetAttribute(element, "Name"));
  for (const TiXmlElement& child : ChildrenOf(element)) {
    AddTag(tags, GetAttribute(child, "Name"), GetAttribute(child, "Value"));
  }
  return tags.ToText();
}

}  // namespace

// Which specification a value refers to.
class BVCxFReader::SpecFinder {
 public:
  // The map holds views of the identifiers and pointers to the specifications, not copies, so the
  // array must stay unchanged while the finder is in use. Of several specifications with the same
  // identifier the first one counts.
  explicit SpecFinder(const BVArray<ColorSpec>& specs, i32 noKey) {
    none_.keyIndex = none_.spectralKeyIndex = noKey;
    for (const ColorSpec& spec : specs) specById_.emplace(spec.id.CStr(), &spec);
  }
  const ColorSpec& Find(const TiXmlElement& element) const {
    const char* id = element.Attribute("ColorSpecification");
    // A value without a reference looks for an empty identifier. What is not found gets none_,
    // which has the key for values without conditions and wavelengths of -1, so the defaults for
    // spectra apply.
    const auto place = specById_.find(id ? id : "");
    return place == specById_.end() ? none_ : *place->second;
  }

 private:
  std::unordered_map<std::string_view, const ColorSpec*> specById_;
  ColorSpec none_;
};

// Objects by what other parts of the document call them.
class BVCxFReader::ObjectFinder {
 public:
  // Of objects that share an identifier or a name, the first is kept. The maps own their strings
  // but hold indices, so the finder fits only the array as it was when built.
  explicit ObjectFinder(const BVArray<Object>& objects) {
    for (i32 i = 0; i < objects.GetCount(); ++i) {
      const BVDictionary<BVString>& attributes = objects.GetAt(i).attributes;
      byId_.emplace(GetText(attributes, "Id").CStr(), i);
      byName_.emplace(GetText(attributes, "Name").CStr(), i);
    }
  }
  // The index, or -1. Some documents refer to the identifier as it was before it was made one.
  i32 Find(const BVString& reference) const {
    // Objects without an identifier or name are entered under the empty text, and an empty
    // reference would otherwise find the first of them.
    if (reference.IsEmpty()) return -1;
    if (const auto place = byId_.find(reference.CStr()); place != byId_.end()) {
      return place->second;
    }
    if (const auto place = byName_.find(reference.CStr()); place != byName_.end()) {
      return place->second;
    }
    const auto place = byId_.find(MakeXMLName(reference).CStr());
    return place == byId_.end() ? -1 : place->second;
  }

 private:
  std::unordered_map<std::string, i32> byId_, byName_;
};

// A key comes into use when a value is really kept, so a specification whose values were all left
// out is not marked here. The value's key must already be a valid index into keys_. Each type is
// listed once per key, however many objects have it.
void BVCxFReader::AddColorValue(const ColorValue& value, Object& object) {
  SpecKey& key = keys_[value.key];
  key.isUsed = true;
  const u32 type = value.value.GetType();
  if (key.types.Find(type) < 0) key.types.Add(type);
  (BVColors::IsDeviceType(type) ? object.deviceColorValues : object.colorValues).Add(value);
}

BVVector BVCxFReader::ReadInks(const TiXmlElement& element, u32 type, BVArray<BVString>& names) {
  BVVector color(BVColors::GetChannelCount(type), type);
  i32 channel = 0;
  for (const TiXmlElement& child : ChildrenOf(element)) {
    const std::string_view name = GetLocalName(child);
    const TiXmlElement* spotName = FindExactChild(child, "Name");
    // A process ink is recognised by the element name and has its amount as text; a spot ink has
    // its name and percentage in child elements. The channel follows the position of the child, so
    // it also advances past an element that is neither.
    if (std::ranges::find(BVColors::kProcessInks, name) != std::end(BVColors::kProcessInks)) {
      names.Add(GetLocalName(child));
      color[channel] = BVString(GetText(child)).ToDouble();
    } else if (spotName) {
      names.Add(GetText(spotName));
      color[channel] = GetText(FindExactChild(child, "Percentage")).ToDouble();
    }
    ++channel;
  }
  // Must come after the loop, as it needs all names. Only a ColorCustom element can change its
  // type this way.
  if (HasWord(element, "ColorCustom")) color.SetType(FindTypeByChannels(names, type));
  if (color.GetType() != type) {
    // A value that turned out to be of another type was written as percentages and is divided by
    // the scale of each channel of that type. Values that keep their type stay in percent.
    for (i32 i = 0; i < color.GetDim(); ++i) color[i] /= GetPercentScale(color.GetType(), i);
  }
  return color;
}

void BVCxFReader::ReadColorValue(const TiXmlElement& element, const SpecFinder& specs,
                                 Object& object) {
  // Chooses a reader by the type of the element and ends in AddColorValue. Whichever reader fails
  // or finds nothing leaves the vector empty, and the value is dropped at one place near the end.
  const ColorSpec& spec = specs.Find(element);
  const u32 type = ColorTypeOfElement(&element);
  ColorValue value;
  value.key = spec.keyIndex;
  if (type == kClassOther) {
    // A recipe is kept as text of the object, not as a colour value, so its key is marked here,
    // since AddColorValue is not reached.
    keys_[value.key].isUsed = true;
    object.texts.Add({BVChartInfo::kColorRecipe, ReadRecipe(element)});
  } else if (BVColors::IsMeasurementType(type)) {
    // Takes the attribute of the value, then the number from the specification, then the default,
    // and accepts positive numbers only. So neither -1 for missing nor a zero can reach the
    // division in ReadSpectrum.
    const auto choose = [&element](const char* name, i32 ofSpec, i32 otherwise) {
      const i32 number = GetAttribute(element, name).ToInt();
      return number > 0 ? number : ofSpec > 0 ? ofSpec : otherwise;
    };
    const i32 start = choose("StartWL", spec.wavelengthStart, GetWavelength(0));
    // The inner choice serves as the fallback of the outer one. Without "Increment", a
    // "Wavelength" of 20 gives 20; without both, the specification's increment is used, or else
    // 10.
    const i32 step = choose("Increment", choose("Wavelength", spec.wavelengthIncrement, 10), 10);
    // One damaged spectrum must not end the reading of the document. The vector stays empty, so
    // the value is left out below, and just the first such error is remembered.
    try {
      value.value = ReadSpectrum(element, type, start, step);
    } catch (const BVError& error) {
      BVDebug::Printf(BVDebug::kColorCharts, "Left out: %s", error.GetMessage());
      if (firstError_.GetCode() == 0) firstError_ = error;
    }
    // Spectra are filed under a key of their own, which may differ from the one for Lab values of
    // the same specification.
    value.key = spec.spectralKeyIndex;
  } else if (const char* const* names = GetChannelElementNames(type)) {
    value.value = ReadChannels(element, type, names);
  } else if (type) {
    value.value = ReadInks(element, type, value.channelNames);
  } else if (HasWord(element, "CustomColorSpace")) {
    value.value = ReadCustomColor(element);
  }
  // Returning before AddColorValue keeps empty values out of the objects and leaves their key and
  // type unmarked.
  if (value.value.GetDim() == 0) return;
  AddAttributes(element, value.attributes);
  AddColorValue(value, object);
}

void BVCxFReader::ReadPhysicalAttribute(const TiXmlElement& element, Object& object) {
  using Info = BVChartInfo;
  // Older files have the name with a dot.
  const BVString name = BVString(".") + BVString(GetLocalName(element)).RemovePrefix(".");
  // Walks the enumerators from kTargetType to kOpacity and compares the names they have in
  // BVChartInfo. The range must therefore stay contiguous; an attribute with no matching name is
  // ignored.
  for (i32 kind = Info::kTargetType; kind <= Info::kOpacity; ++kind) {
    if (!(Info::SampleInfoName(kind) == name)) continue;
    const BVString other = GetAttribute(element, "OtherType");
    object.texts.Add({kind, other.IsEmpty() ? BVString(GetText(element)) : other});
    if (kind >= Info::kQuantity && kind <= Info::kThickness) {
      // The unit enumerators must stand in the same order as the quantities: the kind two after
      // kQuantity has its unit two after kQuantityUnit. The unit is added even if it is empty.
      object.texts.Add(
          {kind - Info::kQuantity + Info::kQuantityUnit, GetAttribute(element, "Units")});
    }
  }
}

void BVCxFReader::ReadObject(const TiXmlElement& element, const SpecFinder& specs, Object& object) {
  AddAttributes(element, object.attributes);
  for (const TiXmlElement& child : ChildrenOf(element)) {
    if (HasWord(child, "CreationDate")) {
      object.texts.Add({BVChartInfo::kCreationDate, GetText(child)});
    } else if (HasWord(child, "ColorValues")) {
      for (const TiXmlElement& value : ChildrenOf(child)) ReadColorValue(value, specs, object);
    } else if (HasWord(child, "PhysicalAttributes")) {
      for (const TiXmlElement& attribute : ChildrenOf(child)) {
        ReadPhysicalAttribute(attribute, object);
      }
    } else if (HasWord(child, "TagCollection")) {
      object.texts.Add({BVChartInfo::kObjectTags, ReadTags(child)});
    }
  }
}

void BVCxFReader::ReadObjectCollection(const TiXmlElement* root, BVProgress* progress) {
  // The specifications must have been read before, as the finder points into them. The empty key
  // is for values that refer to no known specification.
  const SpecFinder specs(specs_, AddKey(BVString()));
  const TiXmlElement* collection = FindElementByPath(root, "Resources/ObjectCollection");
  i32 count = 0;
  // Counting first lets the array be sized once, so that the pointer walking through it below
  // stays valid.
  for ([[maybe_unused]] const TiXmlElement& element : ChildrenOf(collection)) ++count;
  objects_.SetSize(count);
  Object* object = objects_.GetBuffer();
  i32 done = 0;
  for (const TiXmlElement& element : ChildrenOf(collection)) {
    ReadObject(element, specs, *object++);
    // Reports fewer than 100 times: 250 objects give a step of 3, 50 objects a step of 1. Adding 1
    // avoids a remainder by zero for small collections.
    if (progress && ++done % (count / 100 + 1) == 0) {
      progress->SetProgress(static_cast<double>(done) / count);
    }
  }
}

void BVCxFReader::ReadCustomResources(const TiXmlElement* root) {
  std::unordered_map<std::string, i32> inkByName;
  // Needs the finished objects, so the object collection has to be read before this.
  const ObjectFinder objects(objects_);
  for (const TiXmlElement& element : ChildrenOf(FindElementByPath(root, "CustomResources"))) {
    if (!HasWord(element, "SpotInkCharacterisation")) continue;
    const BVString name = GetAttribute(element, "SpotInkName");
    // Elements with the same ink name share one entry. The index stored is the current count,
    // which is the place of the entry that the next line appends.
    const auto [place, isNew] = inkByName.try_emplace(name.CStr(), spotInks_.GetCount());
    if (isNew) spotInks_.SetSize(spotInks_.GetCount() + 1);
    SpotInk& ink = spotInks_[place->second];
    // A further element for the same ink replaces its attributes, but its measurements are added
    // to those already there.
    ink.attributes.RemoveAll();
    AddAttributes(element, ink.attributes);
    for (const TiXmlElement& set : ChildrenOf(element)) {
      for (const TiXmlElement& measurement : ChildrenOf(set)) {
        const BVString reference = GetAttribute(measurement, "ObjectRef");
        const char* valueName = measurement.Attribute("ReflectanceSpectrumNameRef");
        if (!valueName) valueName = measurement.Attribute("ReflectanceSpectrumName");
        const i32 object = objects.Find(reference);
        // Called before the test, so that references that lead nowhere are reported too before
        // they are skipped.
        ReportReference(reference, object, valueName);
        if (object < 0) continue;
        ink.measurements.Add({object, valueName, GetAttribute(set, "Background"),
                              GetAttribute(measurement, "TintLevel")});
      }
    }
  }
}

// References that lead nowhere are no errors: the measurement is left out.
void BVCxFReader::ReportReference(const BVString& reference, i32 object,
                                  const BVString& valueName) const {
  // Writes messages only and changes nothing, so the search through the values is saved when they
  // are switched off.
  if (!BVDebug::IsEnabled(BVDebug::kGeneral)) return;
  if (object < 0) {
    BVDebug::Printf(BVDebug::kGeneral,
                    "CxFReader: Could not find the object \"%s\" that has been referenced in the "
                    "spot ink characterisation, this might result in undefined behaviour",
                    reference.CStr());
    return;
  }
  i32 count = 0;
  bool hasName = false;
  for (const ColorValue& value : objects_.GetAt(object).colorValues) {
    // Only reflectance counts for the name and the number. With two such values named "A" and "B",
    // a reference to "C" gives the message about the name, and one without a name the message
    // about more than one value.
    if (value.value.GetType() != kColorReflectance) continue;
    ++count;
    hasName = hasName || GetText(value.attributes, "Name") == valueName;
  }
  if (!valueName.IsEmpty() && !hasName) {
    BVDebug::Printf(BVDebug::kGeneral,
                    "CxFReader: Could not find the remission data name \"%s\" for object \"%s\" "
                    "that has been referenced in the spot ink characterisation, this might result "
                    "in undefined behaviour",
                    valueName.CStr(), reference.CStr());
  } else if (valueName.IsEmpty() && count == 0) {
    BVDebug::Printf(BVDebug::kGeneral,
                    "CxFReader: There is no remission data in object \"%s\"; this might be spotty, "
                    "since the measurement data for the spot ink characterisation should per "
                    "standard definition be remission data",
                    reference.CStr());
  } else if (valueName.IsEmpty() && count > 1) {
    BVDebug::Printf(BVDebug::kGeneral,
                    "CxFReader: There is more than one remission data value in object\"%s\"; maybe "
                    "we'll encounter a named reference later.",
                    reference.CStr());
  }
}
