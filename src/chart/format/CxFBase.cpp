/*
 * Translates between the names of colour elements in CxF documents and colour types, and answers
 * small questions about inks, samples and paths. One table serves both directions and also names
 * the children that hold the channels, so a new entry changes reading and writing together.
 * Reading looks for words within names, which makes the order of the tests matter, while writing
 * compares types exactly.
 */
#include "chart/format/CxFBase.h"

#include <algorithm>

#include "chart/format/CxFElements.h"
#include "color/space/Colors.h"

namespace {

constexpr const char* kSource = "CxFBase";

// An exact local name wins even behind a similar one: for "Object", a child cc:Object is taken
// although cc:ObjectCollection stands before it. Otherwise the first similar child is the answer.
const TiXmlElement* FindChild(const TiXmlElement& parent, const std::string& part) {
  const TiXmlElement* similar = nullptr;
  for (const TiXmlElement& child : ChildrenOf(parent)) {
    if (part == GetLocalName(child)) return &child;
    if (!similar && HasWord(child, part.c_str())) similar = &child;
  }
  return similar;
}

// Colour values that are no spectra and have a child for each channel.
struct ChannelElements {
  u32 type;
  const char* element;
  // Places that are not used are null, as the fourth one of XYZ.
  const char* channels[4];
};
constexpr ChannelElements kChannelElements[] = {
    {kColorXYZ, "ColorCIEXYZ", {"X", "Y", "Z"}},
    {kColorLab, "ColorCIELab", {"L", "A", "B"}},
    {kColorLCh, "ColorCIELCh", {"L", "C", "H"}},
    {kColorLuv, "ColorCIELuv", {"L", "U", "V"}},
    {kColorRGB, "ColorRGB", {"R", "G", "B"}},
    {kColorCMYK, "ColorCMYK", {"Cyan", "Magenta", "Yellow", "Black"}},
};

}  // namespace

u32 BVCxFBase::ColorTypeOfElement(const TiXmlElement* element) {
  const auto has = [element](const char* word) { return HasWord(*element, word); };
  if (has("Reflectance")) return kColorReflectance;
  if (has("Transmittance")) return kColorTransmission;
  // Values of light sources may be colorimetric as well.
  if (has("CIEXYZ")) return kColorXYZ;
  if (has("Emissive") && !has("CIE")) return kColorEmission;
  // This must come before the table, because ColorCMYKPlusN also contains ColorCMYK and would lose
  // its further inks there.
  if (has("ColorCMYKPlusN") || has("ColorCustom")) {
    i32 count = 0;
    for ([[maybe_unused]] const TiXmlElement& child : ChildrenOf(element)) {
      // Checked while counting, so GetNCLRColorType never gets more than kMaxChannels.
      if (++count > BVColors::kMaxChannels) {
        BVRaise(BVError::FormatErr, kSource, __LINE__, "CxF: A colour has too many inks");
      }
    }
    return count == 0 ? 0 : BVColors::GetNCLRColorType(count);
  }
  if (has("ColorRecipe")) return kClassOther;
  for (const ChannelElements& known : kChannelElements) {
    if (has(known.element)) return known.type;
  }
  return 0;
}

BVString BVCxFBase::ElementNameOfColorType(u32 type, const BVChartInfo& info) {
  // The table goes first, or else Lab and XYZ would end as CustomColorSpace further down.
  for (const ChannelElements& known : kChannelElements) {
    if (type == known.type) return known.element;
  }
  if (type == kColorReflectance) return "ReflectanceSpectrum";
  if (type == kColorEmission) return "EmissiveSpectrum";
  if (type == kColorTransmission) return "TransmittanceSpectrum";
  if (BVColors::IsCIEType(type)) return "CustomColorSpace";
  // The first four spot names must be Cyan, Magenta, Yellow and Black in this order. With Orange
  // and Green behind them six inks are ColorCMYKPlusN; with Black in third place they are
  // ColorCustom.
  bool isCMYK = BVColors::IsNColorType(type) && BVColors::GetChannelCount(type) >= 4;
  const char* const* inks = GetChannelElementNames(kColorCMYK);
  for (i32 i = 0; isCMYK && i < 4; ++i) {
    isCMYK = info.GetInfoIndexed(BVChartInfo::kSpotID, i) == inks[i];
  }
  return isCMYK ? "ColorCMYKPlusN" : "ColorCustom";
}

// The array belongs to the static table. Its length is not told and CMYK has no null at the end,
// so callers must go by the channel count of the type.
const char* const* BVCxFBase::GetChannelElementNames(u32 type) {
  for (const ChannelElements& known : kChannelElements) {
    if (type == known.type) return known.channels;
  }
  return nullptr;
}

double BVCxFBase::GetPercentScale(u32 type, i32 channel) {
  // A maximum of 360 gives 0.278, one of 100 gives 1, and smaller ones are not stretched.
  return std::min(1.0, 100 / BVColors::GetChannelMax(type, channel));
}

BVString BVCxFBase::MakeXMLName(const BVString& text) {
  if (text.IsEmpty()) BVRaise(BVError::IndexError, kSource, __LINE__, "CxF: An empty name");
  // The accent has two bytes in UTF-8 and must go as a whole, since the loop below looks at single
  // bytes.
  BVString name = text.Replace("\xC2\xB4", "_");  // the acute accent
  for (char* p = name.GetBuffer(); *p; ++p) {
    if (std::strchr(":;,+/\\&%$@!?\"'#*(){}[]<>=^`|", *p)) *p = '_';
  }
  // XML names may not begin with a digit, a hyphen or a dot: "12/a" becomes "C12_a".
  const char first = name.GetAt(0);
  const bool isFirst = (first < '0' || first > '9') && first != '-' && first != '.';
  return isFirst ? name : "C" + name;
}

TiXmlElement* BVCxFBase::FindOrAddSpotInkElement(TiXmlElement* parent, const BVString& inkName) {
  constexpr const char* kName = "sic:SpotInkCharacterisation";
  for (TiXmlElement* child = parent->FirstChildElement(kName); child;
       child = child->NextSiblingElement()) {
    const char* name = child->Attribute("SpotInkName");
    if (name && inkName == name) return child;
  }
  // The new element has no SpotInkName yet. Until the caller sets it, another search for this ink
  // adds one more.
  return static_cast<TiXmlElement*>(parent->LinkEndChild(new TiXmlElement(kName)));
}

i32 BVCxFBase::FindSpotInkIndex(const BVChartInfo& info, const BVString& inkName) {
  const i32 count = info.GetInfoInt(BVChartInfo::kSpotInkCount);
  for (i32 i = 0; i < std::min(count, BVColors::kMaxChannels); ++i) {
    if (info.GetInfoIndexed(BVChartInfo::kSpotID, i) == inkName) return i;
  }
  return -1;
}

bool BVCxFBase::HasSpotInkReferences(const BVSampleTable& samples, i32 count) {
  // all_of is true for an empty table, so that case is answered here.
  if (samples.IsEmpty() || (count > 0 && samples.GetCount() != count)) return false;
  return std::all_of(samples.begin(), samples.end(), [](const BVArray<BVString>& row) {
    return row.GetCount() > BVChartInfo::kSpotInkNameRef &&
           !row.GetAt(BVChartInfo::kSpotInkNameRef).IsEmpty();
  });
}

i32 BVCxFBase::GetMaxColumnCount(const BVArray<BVMatrix>& matrices) {
  i32 count = 0;
  for (const BVMatrix& matrix : matrices) count = std::max(count, matrix.GetCols());
  return count;
}

const TiXmlElement* BVCxFBase::FindElementByPath(const TiXmlElement* start, const char* path) {
  const std::string text = path;
  // For "Resources/Object" the first part ends at 9 and the next begins at 10. There is no way
  // back: when the child chosen lacks the next part, its siblings are not tried.
  for (size_t from = 0; start && from < text.size();) {
    const size_t end = std::min(text.find('/', from), text.size());
    start = FindChild(*start, text.substr(from, end - from));
    from = end + 1;
  }
  return start;
}
