// How the colours were measured, from the keywords of a chart to the words of the CxF schema.
#include <algorithm>

#include "base/core/Numbers.h"
#include "base/io/TinyXMLWriter.h"
#include "chart/format/CxFElements.h"
#include "chart/format/CxFWriter.h"
#include "color/space/Colors.h"

namespace {

using Info = BVChartInfo;

// Ignores case and finds the word anywhere, so "illu" is found in "ILLUMINANT, D65".
bool Holds(const BVString& text, const char* word) {
  return text.Find(word, 0, true) >= 0;
}

// Takes the text as a whole, for words too short to be looked for inside a longer one: "uv" must
// not match "UV cut".
bool Equals(const BVString& text, const char* word) {
  return text.CompareNoCase(word) == 0;
}

// A number at the start of a text, as it is written there where nothing follows; else empty.
BVString FindNumber(const BVString& text) {
  const char* end = nullptr;
  const double number = ScanDouble(text.CStr(), &end);
  // A scan that ends where it began has read no number, and the empty text tells the caller so.
  // This is how "/45/0" comes to have no angle of illumination.
  if (end == text.CStr()) return BVString();
  return *end ? BVString::Format("%g", number) : text;
}

// The order matters: "SphereSpecularIncluded" holds "sphere" and "specular" too, and would end as
// Diffuse if the general words were tried first. An empty result means that the text does not
// speak of a sphere.
BVString FindSphere(const BVString& text) {
  if (Holds(text, "included")) return "Specular_Included";
  if (Holds(text, "excluded")) return "Specular_Excluded";
  const bool isSphere = Holds(text, "sphere") || Holds(text, "specular") || Holds(text, "diffuse");
  return isSphere ? BVString("Diffuse") : BVString();
}

// Turns any text into one of the schema's words. What matches nothing becomes Filter_Custom, and
// WriteDevice then keeps the text itself beside it, so "UV cut" is not lost.
BVString TranslateFilter(const BVString& text) {
  if (Equals(text, "no") || Holds(text, "none")) return "Filter_None";
  if (Equals(text, "uv") || Holds(text, "uvexcl")) return "Filter_UVExcluded";
  if (Holds(text, "d65")) return "Filter_UVD65";
  return Equals(text, "partial") ? "Filter_Partial" : "Filter_Custom";
}

}  // namespace

void BVCxFWriter::WriteColorSpecification(TiXmlElement* resources) {
  TiXmlElement* specification = document_->AddElement(
      "cc:ColorSpecification", document_->AddElement("cc:ColorSpecificationCollection", resources));
  document_->SetAttribute("Id", specId_, specification);
  WriteTristimulusSpec(specification);
  TiXmlElement* measurement = document_->AddElement("cc:MeasurementSpec", specification);
  // The first set of measured values decides the type of measurement. Densities are passed over
  // even when they come first, so a chart of densities and reflectances is written as
  // Spectrum_Reflectance. With no such set the type stays 0, which means a colorimetric
  // measurement without a range of wavelengths.
  const auto found = std::find_if(dataSets_.begin(), dataSets_.end(), [](const BVMatrix& data) {
    return BVColors::IsMeasurementType(data.GetType()) && data.GetType() != kColorDensity;
  });
  const u32 type = found == dataSets_.end() ? 0 : found->GetType();
  document_->AddTextElement("cc:MeasurementType",
                            type == 0                    ? "Colorimetric_Reflectance"
                            : type == kColorEmission     ? "Spectrum_Emissive"
                            : type == kColorTransmission ? "Spectrum_Transmittance"
                                                         : "Spectrum_Reflectance",
                            measurement);
  WriteGeometry(measurement);
  if (type) {
    TiXmlElement* range = document_->AddElement("cc:WavelengthRange", measurement);
    // The schema's range is a start and a step, so two neighbouring wavelengths describe it: 380
    // and 390 give StartWL 380 and Increment 10.
    range->SetAttribute("StartWL", GetWavelength(0));
    range->SetAttribute("Increment", GetWavelength(1) - GetWavelength(0));
  }
  WriteDevice(measurement);
}

// Takes the keyword apart at semicolons and sorts each part by the words in it, in any order.
// "ILLUMINANT, D65;OBSERVER, 10 degree" gives D65 and 10_Degree. If a kind of part occurs twice,
// the later one counts.
void BVCxFWriter::WriteTristimulusSpec(TiXmlElement* specification) {
  const BVString function = chartInfo_.GetInfo(Info::kWeightingFunction);
  if (function.TrimChars().IsEmpty()) return;
  BVString illuminant, observer;
  for (const BVString& text : function.SplitAt(';')) {
    const BVString part = text.TrimChars();
    if (Holds(part, "obs") || Holds(part, "_degree") || Equals(part, "Custom_CMF")) {
      // An observer with neither a 2 nor a 10 in its text counts as a custom one.
      observer = part.FindChar('2') >= 0 ? "2_Degree"
                 : part.Find("10") >= 0  ? "10_Degree"
                                         : "Custom_CMF";
    } else if (Holds(part, "illu")) {
      const BVArray<BVString> pieces = part.SplitAt(',');
      // D50 and D65 are recognised anywhere in the part. Any other illuminant is what stands after
      // the first comma, so "ILLUMINANT, F5" gives "F5"; without a comma it stays empty.
      illuminant = Holds(part, "d50")       ? BVString("D50")
                   : Holds(part, "d65")     ? BVString("D65")
                   : pieces.GetCount() >= 2 ? pieces.GetAt(1).TrimChars(" \t")
                                            : BVString();
    }
  }
  // Nothing has been added to the document yet, so a text without either part leaves no empty
  // element behind.
  if (illuminant.IsEmpty() && observer.IsEmpty()) return;
  TiXmlElement* element = document_->AddElement("cc:TristimulusSpec", specification);
  if (illuminant.IsEmpty()) {
    document_->AddElement("cc:CustomIlluminant", element);  // one must be there
  } else {
    constexpr const char* kNames[] = {
        "A",  "B",   "C",   "D50", "D55",  "D60",  "D65",  "D75",  "E",    "F2",   "F3",    "F7",
        "F9", "F10", "F11", "F12", "9300", "TL84", "TL83", "UL30", "UL35", "UL50", "Custom"};
    // "F5" is not among the names, so it is written as Custom with Name="F5". This needs Custom to
    // stay the last word of the list.
    AddEnumerated(element, "cc:Illuminant", illuminant, kNames, "Name");
  }
  // The observer that is meant when none is told.
  document_->AddTextElement("cc:Observer", observer.IsEmpty() ? "2_Degree" : observer, element);
  document_->AddTextElement("cc:Method", "E308_Table5", element);
}

void BVCxFWriter::WriteGeometry(TiXmlElement* specification) {
  TiXmlElement* choice = document_->AddElement("cc:GeometryChoice", specification);
  const BVString geometry = chartInfo_.GetInfo(Info::kMeasurementGeometry);
  BVString light, sensor;
  for (const BVString& token : geometry.Split()) {
    const i32 slash = token.FindChar('/');
    // The first token with a number on both sides of its slash wins, and later ones are ignored.
    if (slash < 0 || !light.IsEmpty()) continue;
    light = FindNumber(token.Mid(0, slash));
    sensor = FindNumber(token.Mid(slash + 1));
    // Half a pair is dropped as a whole, which also leaves the way free for a later token.
    if (sensor.IsEmpty()) light = BVString();
  }
  const BVString sphere = FindSphere(geometry);
  // Angles go before a sphere: "30/10 sphere" is written as the angles 30 and 10.
  if (light.IsEmpty() && !sphere.IsEmpty()) {
    document_->AddTextElement("cc:SphereGeometry", sphere, choice);
    return;
  }
  const bool isAnnular = chartInfo_.GetInfo(Info::kSingleAngleConfiguration) == "Annular";
  TiXmlElement* angles = document_->AddElement("cc:SingleAngle", choice);
  document_->AddTextElement("cc:SingleAngleConfiguration", isAnnular ? "Annular" : "Uniplanar",
                            angles);
  // Light and sensor are known together or not at all. Otherwise the geometry is taken to be 45/0,
  // as for "0:45", which has no slash.
  const bool isKnown = !light.IsEmpty();
  document_->AddTextElement("cc:IlluminationAngle", isKnown ? light : "45", angles);
  document_->AddTextElement("cc:MeasurementAngle", isKnown ? sensor : "0", angles);
}

void BVCxFWriter::WriteDevice(TiXmlElement* specification) {
  TiXmlElement* device = document_->AddElement("cc:Device", specification);
  const auto add = [&](const char* name, const BVString& text) {
    return document_->AddTextElement(name, text, device);
  };
  // "Maker, model, serial number", where the last may be missing; any other text is a model.
  const BVString instrument = chartInfo_.GetInfo(Info::kInstrumentation).TrimChars();
  // "X, Y, Z" has its separators at 1 and 4, which makes Y the model, of length 4 - 1 - 2 = 1. A
  // third separator means that the text is no such list, and it is kept whole as the model.
  const i32 first = instrument.Find(", "), second = instrument.Find(", ", first + 2);
  const bool hasParts = first > 0 && (second < 0 || instrument.Find(", ", second + 2) < 0);
  if (hasParts) {
    add("cc:Manufacturer", instrument.Mid(0, first));
    add("cc:Model", instrument.Mid(first + 2, second < 0 ? -1 : second - first - 2));
    if (second > 0) add("cc:SerialNumber", instrument.Mid(second + 2));
  } else if (!instrument.IsEmpty()) {
    add("cc:Model", instrument);
  }
  const BVString filter = chartInfo_.GetInfo(Info::kFilter).TrimChars();
  if (!filter.IsEmpty()) {
    const BVString name = TranslateFilter(filter);
    TiXmlElement* element = add("cc:DeviceFilter", name);
    // A filter that is just called "custom" has nothing more to describe.
    if (name == "Filter_Custom" && !Equals(filter, "custom")) {
      document_->SetAttribute("FilterDescription", filter, element);
    }
  }
  constexpr const char* kIlluminations[] = {"M0_Incandescent", "M1_Daylight", "M2_UVExcluded",
                                            "M3_Polarized"};
  // An illumination that is not known, -1, is written as M0.
  BVString illumination = kIlluminations[std::max(illumination_, 0)];
  for (const char* other : {"Flash", "LED", "Ambient"}) {
    // A source that is named outright replaces the M condition. The whole keyword must match, so
    // "LED lamp" would not count.
    if (Equals(chartInfo_.GetInfo(Info::kMeasurementSource), other)) illumination = other;
  }
  add("cc:DeviceIllumination", illumination);
  if (chartInfo_.GetInfo(Info::kPolarization).ToBool()) add("cc:DevicePolarization", "true");
}
