/*
 * Turns matrices of colours and the texts of a chart into a CxF document, which is held as an XML
 * tree until it is saved. The constructor puts measurements before device values and derives the
 * measuring condition that the colour values refer to. GetDocument makes the identifiers first,
 * because the objects and the ink characterisation both look theirs up by sample number, and then
 * adds the parts in their order. If the samples refer to spot inks, N-colour values are left out
 * of the objects and tint levels are written in the custom resources instead. A writer makes one
 * document, since identifiers and root are added to members that it keeps.
 */
#include "chart/format/CxFWriter.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "base/core/Numbers.h"
#include "base/io/FileSpec.h"
#include "base/io/TinyXMLWriter.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"
#include "chart/format/CxFElements.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

// The scan has to use up the whole text: "12.5" is a number, "12.5 mm" is not. An empty text fails
// because the scan ends where it began.
bool IsNumber(const BVString& text) {
  const char* end = nullptr;
  ScanDouble(text.CStr(), &end);
  return end != text.CStr() && *end == 0;
}

// The form 2018-04-30T07:05:09, with or without fractions of a second and a time zone.
bool IsDateTime(const BVString& text) {
  // Each digit becomes 0 in a copy, so that one comparison checks the form of any date. The
  // numbers themselves are then read from the original.
  BVString form = text;
  for (char* p = form.GetBuffer(); p && *p; ++p) {
    if (*p >= '0' && *p <= '9') *p = '0';
  }
  constexpr i32 kLength = 19;
  if (!(form.Mid(0, kLength) == "0000-00-00T00:00:00")) return false;
  // Reads two digits: the month stands at 5, the day at 8, and hour, minute and second at 11, 14
  // and 17.
  const auto read = [&text](i32 place) { return text.Mid(place, 2).ToInt(); };
  if (read(5) < 1 || read(5) > 12 || read(8) < 1 || read(8) > 31) return false;
  if (read(11) > 23 || read(14) > 59 || read(17) > 59) return false;
  BVString rest = form.Mid(kLength);
  // For a time that ends in ".250+02:00" the rest is ".000+00:00" here. Without the point and the
  // zeros after it, "+00:00" is left for the check of the time zone. A point without a digit stays
  // and makes the text invalid.
  if (rest.GetLength() > 1 && rest.GetAt(0) == '.' && rest.GetAt(1) == '0') {
    rest = rest.Mid(1).TrimChars("0", true, false);
  }
  // The form has lost the digits of the zone, so they are taken from the end of the original. The
  // farthest zone accepted is 13:59 either way.
  return rest.IsEmpty() || rest == "Z" ||
         ((rest == "+00:00" || rest == "-00:00") && text.Right(5).ToInt() < 14 &&
          text.Right(2).ToInt() < 60);
}

// Letters that may stand in identifiers; others would have to be looked up one by one.
bool IsNameCharacter(u32 c) {
  if (c < 128) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '-' ||
           c == '.' || c == '_';
  }
  // The gaps are deliberate: 0xD7 and 0xF7, between the Latin ranges, are the signs for
  // multiplication and division and not letters.
  constexpr u32 kLetters[][2] = {
      {0xC0, 0xD6},     {0xD8, 0xF6},     {0xF8, 0xFF},    {0x391, 0x3A1}, {0x3A3, 0x3CE},
      {0x410, 0x44F},   {0x5D0, 0x5EA},   {0x621, 0x63A},  {0x641, 0x64A}, {0x3041, 0x3094},
      {0x30A1, 0x30FA}, {0x4E00, 0x9FA5}, {0xAC00, 0xD7A3}};
  return std::ranges::any_of(kLetters,
                             [c](const u32(&range)[2]) { return c >= range[0] && c <= range[1]; });
}

BVString MakeIdentifier(const BVString& name) {
  // A character that is not allowed becomes one underscore. Different names may thus become equal,
  // as "a+b" and "a/b" both give "a_b"; MakeObjectIds tells them apart again.
  BVArray<u32> characters = name.ToCodePoints();
  for (i32 i = 0; i + 1 < characters.GetCount(); ++i) {
    if (!IsNameCharacter(characters.GetAt(i))) characters[i] = '_';
  }
  BVString result;
  result.FromUnicode(characters.GetData(), i64{4} * characters.GetCount(), 4);
  return result;
}

BVString NumberToText(double value) {
  // Writes six decimals, so 0.0179408 becomes 0.017941.
  return BVString::Format("%f", value);
}

// Light below what six decimals can tell; none at all is not allowed.
BVString EmissionToText(double value) {
  // With six decimals 0.0000001234 would become zero, so values below 1 get nine significant
  // digits instead and read 1.234e-07. Zero and negative values are raised to 1e-30.
  return value >= 1 ? NumberToText(value) : BVString::Format("%.9g", std::max(value, 1e-30));
}

TiXmlElement* Add(TiXmlElement* parent, const BVString& name) {
  // The parent takes over the new element and deletes it with the tree, so callers keep the
  // pointer for adding to it and do not free it.
  return static_cast<TiXmlElement*>(parent->LinkEndChild(new TiXmlElement(name.CStr())));
}

// In this list and the two below, "Other" has to stay last, because AddEnumerated writes the last
// word for a text that it does not find.
constexpr const char* kTargetTypes[] = {"IT8.7/1", "IT8.7/2", "IT8.7/3",
                                        "IT8.7/4", "ECI2002", "Other"};
constexpr const char* kFinishTypes[] = {"Coated", "Uncoated", "Matte", "Polished",
                                        "Glossy", "Satin",    "Other"};
constexpr const char* kSubstrateTypes[] = {"Film",  "Leather", "Metal",   "Paint",
                                           "Paper", "Plastic", "Textile", "Tile",
                                           "Vinyl", "Wood",    "Other"};

}  // namespace

BVCxFWriter::BVCxFWriter(const BVArray<BVMatrix>& dataSets, const BVChartInfo& chartInfo)
    : document_(BVNew<BVTinyXMLWriter>()), chartInfo_(chartInfo) {
  // Measurements stand before device values.
  for (const bool isMeasured : {true, false}) {
    // Two passes over the sets, first for the measured types and then for the rest. Within each
    // group the given order stays, and empty matrices are left out.
    for (const BVMatrix& data : dataSets) {
      if (BVColors::IsCIEType(data.GetType()) == isMeasured && !data.IsEmpty()) dataSets_.Add(data);
    }
  }
  // Needs dataSets_ to be filled, since the references are checked for as many samples as the
  // widest set has. A count of inks without references in the samples is not enough.
  hasSpotInks_ = chartInfo_.GetInfoInt(Info::kSpotInkCount) > 0 &&
                 HasSpotInkReferences(chartInfo_.GetSamples(), GetMaxColumnCount(dataSets_));
  // Taken once, so that each date filled in for a missing one is the same throughout the document.
  now_ = BVSystem::GetCurrentDate().ToISOString();

  const BVString source = chartInfo_.GetInfo(Info::kMeasurementSource);
  const auto holds = [&source](const char* word) { return source.Find(word, 0, true) >= 0; };
  const bool isPolarized = chartInfo_.GetInfo(Info::kPolarization).ToBool();
  // The first match decides. Without any source the condition counts as M0, unless the chart is
  // marked as polarized, which leads on to M3.
  if (holds("incandescent") || (source.IsEmpty() && !isPolarized)) {
    illumination_ = 0;
  } else if (holds("daylight")) {
    illumination_ = 1;
  } else if (holds("uv") && holds("exclude")) {
    illumination_ = 2;
  } else if (holds("polar") || isPolarized) {
    illumination_ = 3;
  }
  // A source that fits none of the words leaves the number negative, and the specification is then
  // called "Custom". A source of "uvexcluded" gives "M2".
  specId_ = illumination_ < 0 ? BVString("Custom") : BVString::Format("M%d", illumination_);
}

BVPtr<BVTinyXMLWriter> BVCxFWriter::GetDocument() {
  document_->AddDeclaration("1.0", "UTF-8", "");
  TiXmlElement* root = document_->NewRootElement("cc:CxF");
  root->SetAttribute("xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
  root->SetAttribute("xmlns:cc", "http://colorexchangeformat.com/CxF3-core");
  if (hasSpotInks_) {
    // The prefix is declared only if WriteCustomResources is going to use it.
    root->SetAttribute("xmlns:sic", "http://colorexchangeformat.com/CxF3-SpotInkCharacterisation");
  }
  // Has to come before the objects and custom resources, which take the identifiers and also the
  // number of samples from this list.
  MakeObjectIds();
  WriteFileInformation(root);
  TiXmlElement* resources = Add(root, "cc:Resources");
  WriteObjectCollection(resources);
  WriteColorSpecification(resources);
  if (hasSpotInks_) WriteCustomResources(root);
  return document_;
}

void BVCxFWriter::Save(const BVFileSpec& file) {
  GetDocument()->SaveFile(file);
}

void BVCxFWriter::WriteFileInformation(TiXmlElement* root) {
  TiXmlElement* information = Add(root, "cc:FileInformation");
  // An empty value writes no tag, so the calls below can pass on whatever the chart has.
  const auto addTag = [&](const BVString& name, const BVString& value) {
    if (value.IsEmpty()) return;
    TiXmlElement* tag = Add(information, "cc:Tag");
    document_->SetAttribute("Name", name, tag);
    document_->SetAttribute("Value", value, tag);
  };
  document_->AddTextElement(
      "cc:Creator", BVGlobalSettings::GetString("CxFCreator", "Brenvolt GmbH", true), information);
  document_->AddTextElement("cc:CreationDate", now_, information);
  const BVString description = chartInfo_.GetInfo(Info::kFileDescriptor);
  if (!description.IsEmpty()) {
    document_->AddTextElement("cc:Description", description, information);
  }
  addTag("PrintOrder", chartInfo_.GetInfo(Info::kPrintOrder));
  addTag("ReferenceProfile", chartInfo_.GetInfo(Info::kReferenceProfile));
  // Attributes have no lines.
  addTag(kDisplayCalibration, chartInfo_.GetInfo(Info::kCalibration).ReplaceChar('\n', ';'));
  for (const char* keyword : kDisplayKeywords) addTag(keyword, chartInfo_.GetValue(keyword));
  BVDataBase tags;
  tags.Parse(chartInfo_.GetInfo(Info::kFileInfoTags));
  for (i32 i = 0; i < tags.GetCount(); ++i) {
    addTag(NameFromKey(tags.GetKeyAt(i)), tags.GetValueAt(i));
  }
}

void BVCxFWriter::MakeObjectIds() {
  std::unordered_set<std::string> used;
  std::unordered_map<std::string, i32> lastNumbers;
  for (i32 i = 0; i < GetMaxColumnCount(dataSets_); ++i) {
    // A patch without an identifier is called by its name, and one without both by its number,
    // counted from 1.
    BVString name = chartInfo_.GetSampleInfo(Info::kSampleID, i);
    if (name.IsEmpty()) name = chartInfo_.GetSampleInfo(Info::kSampleName, i);
    if (name.IsEmpty()) name.FromInt(i + 1);
    const BVString base = MakeIdentifier(MakeXMLName(name));
    BVString id = base;
    // What a number makes of one name may be the name of another patch.
    i32& number = lastNumbers.try_emplace(base.CStr(), 1).first->second;
    while (!used.emplace(id.CStr()).second) id = base + "_" + BVString().FromInt(++number);
    objectIds_.Add(id);
  }
}

void BVCxFWriter::WriteObjectCollection(TiXmlElement* resources) {
  if (objectIds_.IsEmpty()) return;  // a collection without objects is not valid
  TiXmlElement* collection = Add(resources, "cc:ObjectCollection");
  for (i32 i = 0; i < objectIds_.GetCount(); ++i) WriteObject(collection, i);
}

void BVCxFWriter::WriteObject(TiXmlElement* collection, i32 sample) {
  const auto get = [&](i32 kind, const BVString& otherwise = BVString()) {
    return chartInfo_.GetSampleInfo(kind, sample, otherwise);
  };
  TiXmlElement* object = Add(collection, "cc:Object");
  const BVString number = BVString().FromInt(sample + 1);
  document_->SetAttribute("ObjectType", get(Info::kObjectType, "Standard"), object);
  // The name falls back on the identifier as the chart has it, then on the number, so it may
  // differ from the Id below, which was made valid and unique.
  document_->SetAttribute("Name", get(Info::kSampleName, get(Info::kSampleID, number)), object);
  document_->SetAttribute("Id", objectIds_.GetAt(sample), object);
  const BVString guid = get(Info::kGUID), created = get(Info::kCreationDate);
  if (!guid.IsEmpty()) document_->SetAttribute("GUID", guid, object);
  // A date in another form is replaced by the present time, because the element has to hold a full
  // date and time.
  document_->AddTextElement("cc:CreationDate", IsDateTime(created) ? created : now_, object);
  for (const BVMatrix& data : dataSets_) {
    // There are as many objects as the widest set has columns, so a narrower one ends earlier.
    if (sample < data.GetCols()) WriteColorValue(object, data, sample);
  }
  WriteRecipe(object, sample);
  WriteTags(object, sample);
  WritePhysicalAttributes(object, sample);
}

void BVCxFWriter::AddEnumerated(TiXmlElement* parent, const char* name, const BVString& text,
                                std::span<const char* const> words, const char* otherAttribute) {
  // A text outside the list goes into the attribute, and the element gets the last word: "Canvas"
  // as a substrate becomes "Other" with the OtherType "Canvas". The list must not be empty.
  const bool isKnown = std::ranges::any_of(words, [&](const char* word) { return text == word; });
  TiXmlElement* element =
      document_->AddTextElement(name, isKnown ? text : BVString(words.back()), parent);
  if (!isKnown) document_->SetAttribute(otherAttribute, text, element);
}

BVString BVCxFWriter::GetInkName(u32 type, i32 channel) const {
  const BVString name =
      BVColors::IsNColorType(type) ? chartInfo_.GetInfoIndexed(Info::kSpotID, channel) : BVString();
  // A name of nothing but spaces counts as missing, and the channel's short name takes its place.
  // Types with fixed inks use that name from the start.
  return name.TrimChars().IsEmpty() ? BVColors::GetChannelName(type, channel, BVColors::kShortName)
                                    : name;
}

void BVCxFWriter::WriteColorValue(TiXmlElement* object, const BVMatrix& data, i32 sample) {
  const u32 type = data.GetType();
  // Then the characterisation of the inks tells their tints.
  if (hasSpotInks_ && BVColors::IsNColorType(type)) return;
  const char* collectionName =
      BVColors::IsCIEType(type) ? "cc:ColorValues" : "cc:DeviceColorValues";
  // Sets of the same kind share one collection. As the constructor has put the measurements first,
  // ColorValues is made before DeviceColorValues.
  TiXmlElement* collection = object->FirstChildElement(collectionName);
  if (!collection) collection = Add(object, collectionName);
  const BVString name = ElementNameOfColorType(type, chartInfo_);
  TiXmlElement* element = Add(collection, "cc:" + name);
  const BVVector color = data.GetColumn(sample);
  // Density is left to the branches below, since it has channels and no wavelengths.
  if (BVColors::IsMeasurementType(type) && type != kColorDensity) {
    // RGB has element names as well, so it has to be tested before the general branch, which would
    // write decimals where whole numbers are needed.
    WriteSpectrum(element, color, sample);
  } else if (type == kColorRGB) {
    WriteRGB(element, color);
  } else if (const char* const* names = GetChannelElementNames(type)) {
    for (i32 i = 0; i < color.GetDim(); ++i) {
      document_->AddTextElement(BVString("cc:") + names[i], NumberToText(color[i]), element);
    }
  } else if (name == "CustomColorSpace") {
    document_->SetAttribute("Name", BVColors::GetTypeName(type), element);
    for (i32 i = 0; i < color.GetDim(); ++i) {
      TiXmlElement* value = document_->AddTextElement("cc:Value", NumberToText(color[i]), element);
      document_->SetAttribute("Label", BVColors::GetChannelName(type, i, BVColors::kShortName),
                              value);
    }
  } else {
    // CMYK with further inks has four elements for the process inks and spot colours after them.
    // Other ink sets consist of spot colours alone and bear a name, taken from the sample's name,
    // its identifier or "Custom Color #1" for the first.
    const bool hasProcessInks = name == "ColorCMYKPlusN";
    WriteInks(element, color, hasProcessInks ? 4 : 0);
    if (!hasProcessInks) {
      const BVString id = chartInfo_.GetSampleInfo(
          Info::kSampleID, sample, BVString::Format("Custom Color #%d", sample + 1));
      document_->SetAttribute("Name", chartInfo_.GetSampleInfo(Info::kSampleName, sample, id),
                              element);
    }
  }
  document_->SetAttribute("ColorSpecification", specId_, element);
}

void BVCxFWriter::WriteSpectrum(TiXmlElement* element, const BVVector& color, i32 sample) {
  BVString text;
  for (i32 i = 0; i < color.GetDim(); ++i) {
    if (i > 0) text += ' ';
    // Emission may be far smaller than a reflectance and needs the form that keeps small values.
    text += color.GetType() == kColorEmission ? EmissionToText(color[i]) : NumberToText(color[i]);
  }
  element->LinkEndChild(new TiXmlText(text.CStr()));
  document_->SetAttribute("StartWL", "380", element);
  const BVString date = chartInfo_.GetSampleInfo(Info::kMeasurementDate, sample);
  document_->SetAttribute("MeasureDate", IsDateTime(date) ? date : now_, element);
}

// The format has whole numbers only, but a range of one's choice.
void BVCxFWriter::WriteRGB(TiXmlElement* element, const BVVector& color) {
  constexpr i32 kFineRange = 25500;
  const auto isWhole = [](double value) { return std::abs(value - std::round(value)) < 5e-7; };
  // One fraction in a colour changes the range for all its channels: 127.5 becomes 12750 and 10
  // becomes 1000, in steps of a hundredth. The tolerance of 5e-7 is half of the sixth decimal, so
  // mere rounding errors do not count as fractions.
  const bool isFine = !std::all_of(color.begin(), color.end(), isWhole);
  if (isFine) {
    document_->AddTextElement("cc:MaxRange", BVString().FromInt(kFineRange), element);
  }
  for (i32 i = 0; i < color.GetDim(); ++i) {
    const double value = isFine ? color[i] * kFineRange / 255 : color[i];
    document_->AddTextElement(BVString("cc:") + GetChannelElementNames(kColorRGB)[i],
                              BVString().FromInt(static_cast<i32>(std::lround(value))), element);
  }
}

// Process inks have elements of their own, the others bear their names.
void BVCxFWriter::WriteInks(TiXmlElement* element, const BVVector& color, i32 processInks) {
  const u32 type = color.GetType();
  for (i32 i = 0; i < color.GetDim(); ++i) {
    const BVString ink = GetInkName(type, i);
    // For these channels the name of the ink is the name of the element.
    if (i < processInks) {
      document_->AddTextElement("cc:" + ink, NumberToText(color[i]), element);
      continue;
    }
    TiXmlElement* spot = Add(element, "cc:SpotColor");
    document_->AddTextElement("cc:Name", ink, spot);
    // The factor brings the channel to percent, whatever range its type has.
    const double scale = GetPercentScale(type, i);
    document_->AddTextElement("cc:Percentage", NumberToText(color[i] * scale), spot);
  }
}

// What the format does not know is left out, since it would make the document invalid.
void BVCxFWriter::WriteRecipe(TiXmlElement* object, i32 sample) {
  BVDataBase recipe;
  recipe.Parse(chartInfo_.GetSampleInfo(Info::kColorRecipe, sample));
  // A recipe without colorants is left out as a whole, before an element for it is made.
  const BVDataBase* colorants = recipe.FindSubDataBase("Colorant");
  if (!colorants || colorants->GetCount() == 0) return;
  // The colour values may have made this collection already. If there were no device values, or
  // the spot inks kept them out, it is made here.
  TiXmlElement* collection = object->FirstChildElement("cc:DeviceColorValues");
  if (!collection) collection = Add(object, "cc:DeviceColorValues");
  TiXmlElement* element = Add(collection, "cc:ColorRecipe");
  // In the stored recipe a key with "@" stands for an attribute, and one without it for an element
  // or a group of them.
  document_->SetAttribute("Units", recipe.GetString("@Units"), element);
  document_->SetAttribute("Name", recipe.GetString("@Name"), element);
  const BVString comments = recipe.GetString("@Comments");
  if (!comments.IsEmpty()) document_->SetAttribute("Comments", comments, element);
  document_->SetAttribute("ColorSpecification", specId_, element);

  const BVString created = recipe.GetString("CreationDate");
  document_->AddTextElement("cc:CreationDate", IsDateTime(created) ? created : now_, element);
  if (const BVDataBase* tags = recipe.FindSubDataBase("Tag")) {
    for (i32 i = 0; i < tags->GetCount(); ++i) {
      TiXmlElement* tag = Add(element, "cc:Tag");
      document_->SetAttribute("Name", NameFromKey(tags->GetKeyAt(i)), tag);
      document_->SetAttribute("Value", tags->GetValueAt(i), tag);
    }
  }
  for (const char* name : {"Substrate", "Process"}) {
    const BVString text = recipe.GetString(name);
    if (!text.IsEmpty()) document_->AddTextElement(BVString("cc:") + name, text, element);
  }
  for (i32 i = 0; i < colorants->GetCount(); ++i) {
    // A colorant may have no parts of its own; it is then written with its name and a value of 0.
    const BVDataBase* parts = colorants->GetSubDataBaseAt(i);
    TiXmlElement* colorant = Add(element, "cc:Colorant");
    document_->SetAttribute("Name", NameFromKey(colorants->GetKeyAt(i)), colorant);
    for (const char* name : {"ID", "isBase"}) {
      const BVString text = parts ? parts->GetString(BVString("@") + name) : BVString();
      if (!text.IsEmpty()) document_->SetAttribute(name, text, colorant);
    }
    for (const char* name : {"PartNumber", "Density", "Value"}) {
      const BVString text = parts ? parts->GetString(name) : BVString();
      // A missing part number or density is skipped, but a colorant needs its value, so "0" is
      // written in place of an empty one.
      const bool isNeeded = std::strcmp(name, "Value") == 0;
      if (text.IsEmpty() && !isNeeded) continue;
      document_->AddTextElement(BVString("cc:") + name, text.IsEmpty() ? "0" : text, colorant);
    }
  }
}

void BVCxFWriter::WriteTags(TiXmlElement* object, i32 sample) {
  constexpr const char* kDensityStatus = "Density Status";
  BVDataBase tags;
  tags.Parse(chartInfo_.GetSampleInfo(Info::kObjectTags, sample));
  const bool hasDensities = std::any_of(dataSets_.begin(), dataSets_.end(), [](const BVMatrix& m) {
    return m.GetType() == kColorCMYKDensity;
  });
  // Set after the stored tags were parsed, so that the density status is the one in use now. It
  // also brings about a collection for samples that have no tags.
  if (hasDensities) tags.SetString(kDensityStatus, GetDensityModeName(GetDensityMode()));
  if (tags.GetCount() == 0) return;
  TiXmlElement* collection = Add(object, "cc:TagCollection");
  document_->SetAttribute("Name", tags.GetString("@Name"), collection);
  for (i32 i = 0; i < tags.GetCount(); ++i) {
    const BVString key = tags.GetKeyAt(i);
    // This entry has become the name of the collection and is not a tag.
    if (key == "@Name") continue;
    TiXmlElement* tag = Add(collection, "cc:Tag");
    document_->SetAttribute("Name", NameFromKey(key), tag);
    document_->SetAttribute("Value", tags.GetValueAt(i), tag);
  }
}

void BVCxFWriter::WritePhysicalAttributes(TiXmlElement* object, i32 sample) {
  TiXmlElement* attributes = nullptr;
  // Relies on the order of the kinds: those before kQuantity are texts, those from there on
  // numbers, and those up to kThickness have units.
  for (i32 kind = Info::kTargetType; kind <= Info::kOpacity; ++kind) {
    const BVString text = chartInfo_.GetSampleInfo(kind, sample);
    const bool isNumber = kind >= Info::kQuantity;
    // A quantity that is not a plain number is left out. The element around the attributes is made
    // with the first usable one, so samples without any get none.
    if (text.IsEmpty() || (isNumber && !IsNumber(text))) continue;
    if (!attributes) attributes = Add(object, "cc:PhysicalAttributes");
    const BVString name = "cc:" + Info::SampleInfoName(kind).RemovePrefix(".");
    if (kind == Info::kTargetType) {
      AddEnumerated(attributes, name.CStr(), text, kTargetTypes, "OtherType");
    } else if (kind == Info::kFinishType) {
      AddEnumerated(attributes, name.CStr(), text, kFinishTypes, "OtherType");
    } else if (kind == Info::kSubstrateType) {
      AddEnumerated(attributes, name.CStr(), text, kSubstrateTypes, "OtherType");
    } else {
      TiXmlElement* element = document_->AddTextElement(name, text, attributes);
      if (kind <= Info::kThickness) {
        // The units stand in the same order as their quantities, so the distance from kQuantity is
        // also the distance from kQuantityUnit. A new kind has to be put into both rows at the
        // same place.
        const i32 unit = kind - Info::kQuantity + Info::kQuantityUnit;
        document_->SetAttribute("Units", chartInfo_.GetSampleInfo(unit, sample), element);
      }
    }
  }
}

void BVCxFWriter::WriteCustomResources(TiXmlElement* root) {
  TiXmlElement* resources = Add(root, "cc:CustomResources");
  constexpr struct {
    const char* attribute;
    i32 id;
  } kInkTexts[] = {{"SubstrateName", Info::kSpotInkSubstrateName},
                   {"SubstrateType", Info::kSpotInkSubstrateType},
                   {"InventoryID", Info::kSpotInkInventoryID},
                   {"PrintProcess", Info::kSpotInkPrintProcess},
                   {"SurfaceFinish", Info::kSpotInkSurfaceFinish}};
  // Sorts the samples by ink and then by background. Red at 50 and 100 on the substrate gives one
  // set with two measurements, and Red over black gives a second set under the same ink.
  for (i32 i = 0; i < objectIds_.GetCount(); ++i) {
    const BVString name = chartInfo_.GetSampleInfo(Info::kSpotInkNameRef, i);
    TiXmlElement* ink = FindOrAddSpotInkElement(resources, name);
    // An ink without this attribute has just been added, so its texts are written once, with the
    // first sample that uses it.
    if (!ink->Attribute("SpotInkName")) {
      document_->SetAttribute("SpotInkName", name, ink);
      const i32 channel = FindSpotInkIndex(chartInfo_, name);
      for (const auto& [attribute, id] : kInkTexts) {
        // An ink that the chart does not list has no channel to take texts from, and gets its name
        // alone.
        const BVString text = channel < 0 ? BVString() : chartInfo_.GetInfoIndexed(id, channel);
        if (!text.IsEmpty()) document_->SetAttribute(attribute, text, ink);
      }
    }
    const BVString background = chartInfo_.GetSampleInfo(Info::kSpotInkBackgroundOfSample, i);
    TiXmlElement* set = ink->FirstChildElement();
    while (set && !(GetAttribute(*set, "Background") == background))
      set = set->NextSiblingElement();
    // Reached with no set if the ink is new or has not been measured on this background before.
    if (!set) {
      set = Add(ink, "sic:MeasurementSet");
      document_->SetAttribute("Background", background, set);
    }
    TiXmlElement* measurement = Add(set, "sic:Measurement");
    document_->SetAttribute("TintLevel", chartInfo_.GetSampleInfo(Info::kSpotInkTintLevel, i),
                            measurement);
    // Refers to the Id that WriteObject gave to the same sample; both take it from objectIds_, so
    // the reference fits even where a name was changed to be unique.
    document_->SetAttribute("ObjectRef", objectIds_.GetAt(i), measurement);
  }
}
