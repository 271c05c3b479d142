#include "pdf/document/ColorSpace.h"

#include <algorithm>

#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"

namespace {

constexpr i32 kMaxAlternates = 100;

struct DeviceSpace {
  PDFAtom name, inlineName;
  u32 type;
  i32 components;
};

constexpr DeviceSpace kDeviceSpaces[] = {
    {"DeviceGray"_pdf, "G"_pdf, kColorGray, 1},
    {"DeviceRGB"_pdf, "RGB"_pdf, kColorRGB, 3},
    {"DeviceCMYK"_pdf, "CMYK"_pdf, kColorCMYK, 4},
};

constexpr PDFAtom kProcessInks[] = {"Cyan"_pdf, "Magenta"_pdf, "Yellow"_pdf, "Black"_pdf};

const DeviceSpace* FindDeviceSpace(const PDFObj& space) {
  for (const DeviceSpace& row : kDeviceSpaces) {
    if (space.IsName(row.name)) return &row;
  }
  return nullptr;
}

// The family of an array, or no name.
PDFAtom GetArrayFamily(const PDFObj& space) {
  if (space.GetType() != PDFObj::kArray) return {};
  const PDFObj& family = space.ArrayAt(0);
  return family.GetType() == PDFObj::kName ? family.GetName() : PDFAtom();
}

u32 GetTypeOfChannels(i32 channels) {
  for (const DeviceSpace& row : kDeviceSpaces) {
    if (row.components == channels) return row.type;
  }
  return 0;
}

BVString JoinNumbers(const PDFObj& array, i32 count) {
  BVArray<BVString> texts;
  for (i32 i = 0; i < count; ++i) {
    const PDFObj& number = array.ArrayAt(i);
    number.GetReal();  // anything else is an error
    texts.Add(number.ToString());
  }
  return BVString::Join(texts, " ");
}

BVString Describe(const PDFObj& space, i32 depth);

BVString DescribeLab(const PDFObj& dictionary) {
  BVString text = "WhitePoint [" + JoinNumbers(dictionary.DictGet("WhitePoint"_pdf), 3) + "]";
  const struct {
    PDFAtom key;
    i32 count;
  } kOptional[] = {{"BlackPoint"_pdf, 3}, {"Range"_pdf, 4}};
  for (const auto& [key, count] : kOptional) {
    const PDFObj& numbers = dictionary.DictGet(key);
    if (numbers.IsNull()) continue;
    text += BVString(", ") + key.CStr() + " [" + JoinNumbers(numbers, count) + "]";
  }
  return text;
}

BVString DescribeProfile(const PDFObj& dictionary, i32 depth) {
  BVString text = BVString::Format("%d channels", dictionary.DictGet("N"_pdf).GetInt());
  const PDFObj& alternate = dictionary.DictGet("Alternate"_pdf);
  if (!alternate.IsNull()) text += ", " + Describe(alternate, depth);
  return text;
}

BVString DescribeInks(const PDFObj& space, i32 depth) {
  BVString text = BVString::Join(GetPDFInkNames(space), "+") + ", ";
  text += Describe(space.ArrayAt(2), depth);
  if (!space.ArrayAt(0).IsName("DeviceN"_pdf) || space.ArraySize() <= 4) return text;
  text += ", attributes";
  const PDFObj& subtype = space.ArrayAt(4).DictGet("Subtype"_pdf);
  return subtype.IsNull() ? text : text + " " + PDFNameToString(subtype.GetName());
}

BVString Describe(const PDFObj& space, i32 depth) {
  if (depth > kMaxAlternates) {
    ThrowPDFError(pdfErrBadData, "Invalid colorspace", "PDFTools", __LINE__);
  }
  if (space.GetType() == PDFObj::kName) return PDFNameToString(space.GetName());
  const PDFAtom family = space.ArrayAt(0).GetName();
  BVString details;
  if (family == "Indexed"_pdf) {
    details = Describe(space.ArrayAt(1), depth + 1);
  } else if (family == "Lab"_pdf) {
    details = DescribeLab(space.ArrayAt(1));
  } else if (family == "ICCBased"_pdf) {
    details = DescribeProfile(space.ArrayAt(1), depth + 1);
  } else if (family == "Separation"_pdf || family == "DeviceN"_pdf) {
    details = DescribeInks(space, depth + 1);
  }
  const BVString name = PDFNameToString(family);
  return details.IsEmpty() ? name : name + " (" + details + ")";
}

// The value of a range that is nearest to 0, for the component `index`.
double GetNearestToZero(const PDFObj& range, i32 index) {
  if (range.IsNull()) return 0;
  const double lowest = range.ArrayAt(2 * index).GetReal();
  const double highest = range.ArrayAt(2 * index + 1).GetReal();
  return lowest > 0 ? lowest : std::min(highest, 0.0);
}

// Or 0 for what is no colour space.
i32 CountComponents(const PDFObj& space) {
  const PDFObj plain = UnwrapPDFColorSpace(space);
  if (const DeviceSpace* device = FindDeviceSpace(plain)) return device->components;
  if (plain.IsName("Pattern"_pdf)) return 1;
  const PDFAtom family = GetArrayFamily(plain);
  if (family == "ICCBased"_pdf) return plain.ArrayAt(1).DictGet("N"_pdf).GetInt();
  if (family == "DeviceN"_pdf) return plain.ArrayAt(1).ArraySize();
  if (family == "CalRGB"_pdf || family == "Lab"_pdf) return 3;
  for (const PDFAtom single : {"CalGray"_pdf, "Indexed"_pdf, "Pattern"_pdf, "Separation"_pdf}) {
    if (family == single) return 1;
  }
  return 0;
}

}  // namespace

PDFObj UnwrapPDFColorSpace(const PDFObj& space) {
  const bool isWrapped = space.GetType() == PDFObj::kArray && space.ArraySize() == 1 &&
                         space.ArrayAt(0).GetType() == PDFObj::kName;
  return isWrapped ? space.ArrayAt(0).Resolve() : space;
}

PDFAtom GetPDFColorSpaceFamily(const PDFObj& space, bool fail) {
  const PDFAtom family = space.GetType() == PDFObj::kName ? space.GetName() : GetArrayFamily(space);
  if (!family && fail) ThrowPDFError(pdfErrBadColorSpace, BVString(), "PDFTools", __LINE__);
  return family;
}

PDFAtom GetPDFDeviceColorSpaceName(const PDFObj& space) {
  const PDFObj plain = UnwrapPDFColorSpace(space);
  if (plain.GetType() != PDFObj::kName) return {};
  const PDFAtom name = plain.GetName();
  return FindDeviceSpace(plain) ? name : PDFAtom();
}

u32 GetPDFColorSpaceType(const PDFObj& space, i32 depth) {
  if (depth > kMaxAlternates) {
    ThrowPDFError(pdfErrBadData, "Invalid colorspace", "PDFTools", __LINE__);
  }
  const PDFObj plain = UnwrapPDFColorSpace(space);
  if (const DeviceSpace* device = FindDeviceSpace(plain)) return device->type;
  const PDFAtom family = GetArrayFamily(plain);
  if (family == "CalRGB"_pdf) return kColorRGB;
  if (family == "CalGray"_pdf) return kColorGray;
  if (family == "Lab"_pdf) return kColorLab;
  if (family == "Separation"_pdf) return BVColors::GetNColorType(1);
  if (family == "DeviceN"_pdf) return BVColors::GetNColorType(plain.ArrayAt(1).ArraySize());
  if (family != "ICCBased"_pdf) return 0;
  const PDFObj& profile = plain.ArrayAt(1);
  const PDFObj& alternate = profile.DictGet("Alternate"_pdf);
  // Colours have "N" numbers, whatever else the file says.
  const i32 channels = profile.DictGetInt("N"_pdf, 0);
  if (channels > 0 && CountComponents(alternate) == channels) {
    return GetPDFColorSpaceType(alternate, depth + 1);
  }
  return GetTypeOfChannels(channels);
}

i32 GetPDFColorSpaceComponentCount(const PDFObj& space) {
  const i32 count = CountComponents(space);
  if (!count) ThrowPDFError(BVError::UndefProc, "BVUndefProc", "PDFTools", 704);
  return count;
}

bool HasPDFNamedInks(const PDFObj& space) {
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  return family == "Separation"_pdf || family == "DeviceN"_pdf;
}

PDFObj GetPDFBaseColorSpace(const PDFObj& space) {
  return GetPDFColorSpaceFamily(space) == "Indexed"_pdf ? space.ArrayAt(1) : space;
}

BVArray<BVString> GetPDFInkNames(const PDFObj& space, i32 most) {
  if (space.IsNull()) return {};
  const PDFAtom family = GetPDFColorSpaceFamily(space, true);
  if (family == "DeviceCMYK"_pdf) return BVInkColorSpace::MakeCMYK().GetChannelNames();
  if (family == "DeviceRGB"_pdf) return BVInkColorSpace::MakeRGB().GetChannelNames();
  BVArray<BVString> names;
  if (!HasPDFNamedInks(space)) return names;
  // An ink whose name is missing is none. To other programs a name ends at a zero byte, which it
  // may not hold.
  const auto getName = [](const PDFObj& ink) {
    return BVString(ink.GetType() == PDFObj::kName ? ink.GetName().CStr() : "None");
  };
  const PDFObj& inks = space.ArrayAt(1);
  if (inks.GetType() != PDFObj::kArray) return {getName(inks)};
  const i32 count = std::min(inks.ArraySize(), most);
  // PDF knows 32. Each is looked for among the others, and mixed with them.
  constexpr i32 kMostInks = 100;
  if (count > kMostInks) {
    ThrowPDFError(pdfErrBadData, "A color space with too many inks", "PDFTools", __LINE__);
  }
  names.Reserve(count);
  for (i32 i = 0; i < count; ++i) names.Add(getName(inks.ArrayAt(i)));
  return names;
}

// Asked for each object of a page, and nearly always answered by the first ink.
bool IsPDFNoneColorSpace(const PDFObj& space) {
  if (space.IsNull()) return false;
  const PDFAtom family = GetPDFColorSpaceFamily(space, true);
  if (family != "Separation"_pdf && family != "DeviceN"_pdf) return false;
  const auto areNone = [](const BVArray<BVString>& names) {
    return std::all_of(names.begin(), names.end(),
                       [](const BVString& name) { return name == "None"; });
  };
  return areNone(GetPDFInkNames(space, 1)) && areNone(GetPDFInkNames(space));
}

BVInkColorSpace GetPDFInkColorSpace(const PDFObj& space) {
  return BVInkColorSpace(GetPDFInkNames(space));
}

PDFProcessInks GetPDFProcessInkIndices(const PDFObj& space) {
  const PDFObj& names = space.ArrayAt(1);
  const bool isList = names.GetType() == PDFObj::kArray;
  PDFProcessInks inks;
  for (i32 i = 0, count = isList ? names.ArraySize() : 1; i < count; ++i) {
    const PDFAtom name = (isList ? names.ArrayAt(i) : names).GetName();
    for (i32 ink = 0; ink < 4; ++ink) {
      if (name != kProcessInks[ink]) continue;
      inks.index[ink] = i;
      ++inks.count;
    }
  }
  return inks;
}

PDFObj MakePDFDeviceColorSpace(u32 type) {
  for (const DeviceSpace& row : kDeviceSpaces) {
    if (row.type == type) return row.name;
  }
  return {};
}

PDFObj MakePDFLabColorSpace(PDFDoc& document) {
  return document.ParseString("[/Lab<</WhitePoint[.9642 1 .8249]/Range[-128 127 -128 127]>>]");
}

i32 GetPDFRenderingIntent(PDFAtom name) {
  if (name == "Perceptual"_pdf) return kIntentPerceptual;
  if (name == "Saturation"_pdf) return kIntentSaturation;
  return name == "AbsoluteColorimetric"_pdf ? kIntentAbsolute : kIntentRelative;
}

BVString DescribePDFColorSpace(const PDFObj& space) {
  const BVErrorProbe probe;
  try {
    return Describe(space, 0);
  } catch (const BVError&) {
    return "Invalid color space";
  }
}

PDFObj ExpandPDFInlineColorSpace(const PDFObj& space) {
  for (const DeviceSpace& row : kDeviceSpaces) {
    if (space.IsName(row.inlineName)) return row.name;
  }
  const PDFAtom family = GetArrayFamily(space);
  if (family != "I"_pdf && family != "Indexed"_pdf) return space;
  const PDFObj& base = space.ArrayAt(1);
  PDFObj expanded = PDFObj::NewArray(space.ArraySize());  // others may share the old one
  expanded.SetOwner(space.GetOwner());
  expanded.ArrayAppend("Indexed"_pdf);
  expanded.ArrayAppend(base.GetType() == PDFObj::kName ? ExpandPDFInlineColorSpace(base) : base);
  for (i32 i = 2; i < space.ArraySize(); ++i) expanded.ArrayAppend(space.ArrayAt(i));
  return expanded;
}

BVArray<PDFObj> GetPDFInitialColor(const PDFObj& space) {
  const PDFObj plain = UnwrapPDFColorSpace(space);
  if (plain.IsName("DeviceCMYK"_pdf)) return {0.0, 0.0, 0.0, 1.0};
  if (const DeviceSpace* device = FindDeviceSpace(plain)) {
    return BVArray<PDFObj>(device->components, 0.0);
  }
  const PDFAtom family = GetArrayFamily(plain);
  const PDFObj& details = plain.GetType() == PDFObj::kArray ? plain.ArrayAt(1) : plain;
  if (family == "Lab"_pdf) {
    const PDFObj& range = details.DictGet("Range"_pdf);
    return {0.0, GetNearestToZero(range, 0), GetNearestToZero(range, 1)};
  }
  if (family == "ICCBased"_pdf) {
    const PDFObj& range = details.DictGet("Range"_pdf);
    const i32 count = details.DictGet("N"_pdf).GetInt();
    if (count > BVColors::kMaxChannels) {
      ThrowPDFError(pdfErrBadData, "Invalid colorspace", "PDFTools", __LINE__);
    }
    BVArray<PDFObj> color;
    for (i32 i = 0; i < count; ++i) color.Add(GetNearestToZero(range, i));
    return color;
  }
  if (family == "Indexed"_pdf) return {0};
  if (family == "Separation"_pdf) return {1.0};
  if (family == "DeviceN"_pdf) return BVArray<PDFObj>(details.ArraySize(), 1.0);
  if (family == "CalRGB"_pdf) return {0.0, 0.0, 0.0};
  if (family == "CalGray"_pdf) return {0.0};
  return {};
}

i32 GetPDFImageDataSize(i32 width, i32 height, i32 bitsPerComponent, i32 components) {
  i64 size = 0;
  const bool isNegative = width < 0 || height < 0 || bitsPerComponent < 0 || components < 0;
  if (isNegative || __builtin_mul_overflow(i64{width} * bitsPerComponent, components, &size) ||
      __builtin_mul_overflow(size / 8 + (size % 8 != 0), height, &size) || size > INT32_MAX) {
    BVRaise(BVError::OutOfRange, "PDFTools", __LINE__, "An image with too many samples");
  }
  return static_cast<i32>(size);
}
