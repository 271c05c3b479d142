/*
 * Translates between the dictionaries of streams and the filter chains that unpack or pack their
 * data. For reading, each filter is paired with its parameters and becomes a stage, with missing
 * fax rows worked out from the image. For writing, the names of the filters go along with the
 * size, colours and quality of the image. The lookups accept the short keys of inline images
 * through one table, which also serves to replace entries and to remove doubles.
 */
#include "pdf/object/StreamFilters.h"

#include "pdf/document/ColorSpace.h"
#include "pdf/filter/FilterChain.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"

namespace {

struct Abbreviation {
  PDFAtom key, inlineKey;
};

// A key that is not listed has no short form and is looked up only as it is. A new row takes
// effect in lookup, replacement and removal at once.
constexpr Abbreviation kInlineKeys[] = {
    {"BitsPerComponent"_pdf, "BPC"_pdf}, {"ColorSpace"_pdf, "CS"_pdf}, {"Decode"_pdf, "D"_pdf},
    {"DecodeParms"_pdf, "DP"_pdf},       {"Filter"_pdf, "F"_pdf},      {"Height"_pdf, "H"_pdf},
    {"ImageMask"_pdf, "IM"_pdf},         {"Interpolate"_pdf, "I"_pdf}, {"Width"_pdf, "W"_pdf},
};

struct ColorSpace {
  i32 components = 0;
  u32 type = 0;
};

// What filters must know of a colour space; nothing is known of one that makes no sense.
ColorSpace GetColorSpace(const PDFObj& value) {
  // Zero components and type 0 stand for an unknown colour space, whether it is missing or fails
  // to expand.
  if (value.IsNull()) return {};
  const BVErrorProbe probe;
  try {
    const PDFObj space = ExpandPDFInlineColorSpace(value);
    return {GetPDFColorSpaceComponentCount(space), GetPDFColorSpaceType(space)};
  } catch (const BVError&) {
    return {};
  }
}

void TakeInt(const PDFObj& dictionary, PDFAtom key, i32& value) {
  const PDFObj& entry = dictionary.DictGet(key);
  // A missing entry, or one of another type, leaves the default that the caller's field already
  // holds.
  if (entry.GetType() == PDFObj::kInt) value = entry.GetInt();
}

i32 GetImageInt(const PDFObj& image, PDFAtom key) {
  const PDFObj& entry = GetImageDictEntry(image, key, true);
  // Zero covers a missing entry as well as one that is no integer.
  return entry.GetType() == PDFObj::kInt ? entry.GetInt() : 0;
}

// A fax that does not say how many rows it has gets them from its image.
i32 GetRowsOfImage(const PDFObj& image, i32 faxColumns) {
  const i32 width = GetImageInt(image, "Width"_pdf), height = GetImageInt(image, "Height"_pdf);
  if (GetImageDictEntry(image, "ImageMask"_pdf, true).IsBoolValue(true)) {
    // A mask has one component of one bit, whatever its dictionary says about colours.
    return GetFaxRows(faxColumns, width, height, 1, 1);
  }
  // A colour space that was already resolved goes before the entry, which in an inline image may
  // be just a name.
  const PDFObj& resolved = image.DictGet("_BV_INLINECOLORSPACE"_pdf);
  const PDFObj& space =
      resolved.IsNull() ? GetImageDictEntry(image, "ColorSpace"_pdf, true) : resolved;
  return GetFaxRows(faxColumns, width, height, GetColorSpace(space).components,
                    GetImageInt(image, "BitsPerComponent"_pdf));
}

PDFDecodeStage GetStage(const PDFObj& filter, const PDFObj& parameters, const PDFObj& image) {
  if (filter.GetType() != PDFObj::kName) {
    ThrowPDFError(pdfErrBadFilterName, "pdfErrBadFilterName", "PDFTools", 2541);
  }
  PDFDecodeStage stage{filter.GetName().CStr(), {}};
  PDFDecodeParameters& p = stage.parameters;
  // A dictionary without a positive width is not taken for an image.
  p.isImage = image.GetType() == PDFObj::kDict && GetImageInt(image, "Width"_pdf) > 0;
  const bool isFax = PDFFilterListContains(filter, "CCITTFaxDecode"_pdf);
  if (parameters.GetType() == PDFObj::kDict) {
    TakeInt(parameters, "EarlyChange"_pdf, p.earlyChange);
    TakeInt(parameters, "Predictor"_pdf, p.predictor);
    TakeInt(parameters, "Colors"_pdf, p.colors);
    TakeInt(parameters, "BitsPerComponent"_pdf, p.bitsPerComponent);
    TakeInt(parameters, "ColorTransform"_pdf, p.colorTransform);
    // "Columns" means the row length of the predictor for other filters but that of the fax here,
    // so the two go to separate fields.
    if (!isFax) TakeInt(parameters, "Columns"_pdf, p.columns);
    // Predictor 1 is the PDF value for no prediction.
    p.hasPredictor = p.predictor != 1;
    if (isFax) {
      p.faxColumns = parameters.DictGetInt("Columns"_pdf, p.faxColumns);
      p.faxRows = parameters.DictGetInt("Rows"_pdf, 0);
      p.k = parameters.DictGetInt("K"_pdf, 0);
      p.blackIs1 = parameters.DictGetBool("BlackIs1"_pdf, false);
      p.endOfLine = parameters.DictGetBool("EndOfLine"_pdf, false);
      p.encodedByteAlign = parameters.DictGetBool("EncodedByteAlign"_pdf, false);
    }
  }
  // Runs even without parameters, and a "Rows" of 0 counts as missing too.
  if (isFax && p.faxRows == 0 && image.GetType() == PDFObj::kDict) {
    p.faxRows = GetRowsOfImage(image, p.faxColumns);
  }
  return stage;
}

}  // namespace

PDFAtom GetInlineImageKey(PDFAtom key) {
  for (const Abbreviation& row : kInlineKeys) {
    if (row.key == key) return row.inlineKey;
  }
  return key;
}

void RemoveDoubleImageKeys(const PDFObj& image) {
  for (const Abbreviation& row : kInlineKeys) {
    // An entry that exists only under its short key stays.
    if (image.DictHas(row.key)) image.DictRemove(row.inlineKey);
  }
}

const PDFObj& GetImageDictEntry(const PDFObj& dictionary, PDFAtom key, bool orAbbreviation) {
  const PDFObj& entry = dictionary.DictGet(key);
  // Without an abbreviation the second lookup asks for the same key again and finds null again.
  return orAbbreviation && entry.IsNull() ? dictionary.DictGet(GetInlineImageKey(key)) : entry;
}

void SetImageDictEntry(const PDFObj& dictionary, PDFAtom key, const PDFObj& value,
                       bool likeAbbreviation) {
  const PDFAtom inlineKey = GetInlineImageKey(key);
  // When both forms are present and `likeAbbreviation` is set, the short one is replaced and the
  // long one stays as it was.
  dictionary.DictSet(likeAbbreviation && dictionary.DictHas(inlineKey) ? inlineKey : key, value);
}

bool PDFFilterListContains(const PDFObj& filter, PDFAtom name) {
  const auto isIt = [name](const PDFObj& value) {
    if (value.GetType() != PDFObj::kName) return false;
    const PDFAtom own = value.GetName();
    // The name in the file is expanded before it is compared, so "Fl" matches a search for
    // "FlateDecode", but a search for "Fl" does not match a file's "FlateDecode".
    return own == name || IsClassName(ExpandPDFFilterName(own.CStr()), name.CStr());
  };
  if (filter.GetType() != PDFObj::kArray) return isIt(filter);
  // Elements that are no names are passed over here; building a chain from them raises an error
  // instead.
  for (i32 i = 0; i < filter.ArraySize(); ++i) {
    if (isIt(filter.ArrayAt(i))) return true;
  }
  return false;
}

BVPtr<BVStream> NewPDFDecodeChain(BVPtr<BVStream> inner, const PDFObj& filter,
                                  const PDFObj& parameters, const PDFObj& dictionary, bool byteWise,
                                  bool fail) {
  if (filter.IsNull()) return inner;
  BVArray<PDFDecodeStage> stages;
  const bool hasList = parameters.GetType() == PDFObj::kArray;
  if (filter.GetType() == PDFObj::kArray) {
    const i32 count = filter.ArraySize();
    for (i32 i = 0; i < count; ++i) {
      // A list is matched by position. A lone dictionary is clear only for a single filter: with
      // [ASCII85Decode FlateDecode] and one dictionary, neither filter gets it.
      const PDFObj& own = hasList      ? parameters.ArrayAt(i)
                          : count == 1 ? parameters
                                       : PDFObj::GetNull();
      stages.Add(GetStage(filter.ArrayAt(i), own, dictionary));
    }
  } else {
    // The reverse case, a single filter with a list of parameters, takes the first of them.
    stages.Add(GetStage(filter, hasList ? parameters.ArrayAt(0) : parameters, dictionary));
  }
  return NewPDFDecodeChain(static_cast<BVPtr<BVStream>&&>(inner), stages, byteWise, fail);
}

BVPtr<BVStream> NewPDFEncodeChain(BVPtr<BVStream> output, const PDFObj& filter,
                                  const PDFObj& dictionary, bool fail) {
  if (filter.IsNull()) return output;
  BVArray<const char*> names;
  const bool isArray = filter.GetType() == PDFObj::kArray;
  // A filter outside an array goes through the same loop once.
  for (i32 i = 0; i < (isArray ? filter.ArraySize() : 1); ++i) {
    const PDFObj& name = isArray ? filter.ArrayAt(i) : filter;
    if (name.GetType() != PDFObj::kName) {
      ThrowPDFError(pdfErrBadFilterName, "pdfErrBadFilterName", "PDFTools", 2644);
    }
    names.Add(name.GetName().CStr());
  }
  PDFImageParameters image;
  // A colour space that cannot be understood does not stop the writing; the encoder is then told
  // of 0 components.
  const ColorSpace space = GetColorSpace(dictionary.DictGet("ColorSpace"_pdf));
  image.width = GetImageInt(dictionary, "Width"_pdf);
  image.height = GetImageInt(dictionary, "Height"_pdf);
  image.components = space.components;
  image.colorType = space.type;
  // The quality is read only when a DCT filter is in the list; otherwise, or without the entry,
  // the default of PDFImageParameters stays.
  if (PDFFilterListContains(filter, "DCTDecode"_pdf)) {
    image.quality = dictionary.DictGetInt("_BV_DCTQUALITY"_pdf, image.quality);
  }
  image.mostBytes = dictionary.DictGetInt("_BV_JPXSIZE"_pdf, image.mostBytes);
  return NewPDFEncodeChain(static_cast<BVPtr<BVStream>&&>(output), names, image, fail);
}

PDFObj NewPDFStreamObject(PDFDoc* doc, const void* bytes, u64 length, bool flate) {
  if (!doc) BVRaise(BVError::ArgErr, "PDFTools", 2660);
  const PDFObj dictionary = doc->NewDict(false);
  // The packed length is not known before the data is packed, so the entry holds -1, which is no
  // real length.
  dictionary.DictSet("Length"_pdf, -1);
  if (flate) dictionary.DictSet("Filter"_pdf, "FlateDecode"_pdf);
  return doc->NewStream(true, {BVNew<BVBuffer>(bytes, length)}, dictionary);
}
