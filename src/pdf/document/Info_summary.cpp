/*
 * Writes the results of the analysis into a BVReport, as single values and as lists. WriteSummary
 * sets the general entries itself and then calls one method for each further topic, the last two
 * only if the flags ask for them. Each of these runs in its own TryPDFEntry, so a damaged entry
 * that ends one topic leaves the others to be written. Data sizes are sums of the lengths that
 * streams declare; no stream is decoded for them.
 */
#include <iterator>
#include <set>

#include "base/settings/Report.h"
#include "color/space/Colors.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/Info.h"
#include "pdf/document/Marks.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/Values.h"
#include "pdf/object/StreamFilters.h"

namespace {

// "1.234.567"
BVString FormatThousands(i64 number) {
  BVString text = BVString().FromInt64(number);
  const i32 first = number < 0 ? 1 : 0;
  // Inserts dots from the right: 1234567 has 7 digits, so i is 4 and then 1, which gives
  // "1.234.567". Stopping above first keeps a dot from following the minus sign: -123 has length
  // 4, i starts at 1 and nothing is inserted.
  for (i32 i = text.GetLength() - 3; i > first; i -= 3) text = text.Mid(0, i) + "." + text.Mid(i);
  return text;
}

BVString FormatBool(bool value) {
  return value ? "true" : "false";
}

void SetCount(BVReport& report, const char* key, i64 count) {
  report.SetValue(key, BVString().FromInt64(count));
}

// Takes the entry as the document states it; a missing length or one that is no integer counts as
// 0.
i64 GetLength(const PDFObj& stream) {
  const PDFObj& length = stream.DictGet("Length"_pdf);
  return length.GetType() == PDFObj::kInt ? length.GetInt64() : 0;
}

// Documents may claim any size: what is too much ends at the largest number.
i64 Add(i64 a, i64 b) {
  i64 sum;
  return __builtin_add_overflow(a, b, &sum) ? INT64_MAX : sum;
}

i64 Multiply(i64 a, i64 b) {
  i64 product;
  return __builtin_mul_overflow(a, b, &product) ? INT64_MAX : product;
}

i64 GetLengthOfStreams(const BVArray<PDFObj>& values) {
  i64 sum = 0;
  for (const PDFObj& value : values) {
    if (value.GetType() == PDFObj::kStream) sum = Add(sum, GetLength(value));
  }
  return sum;
}

// The order is tied to the numbers that GetKindOfPacking returns, and WriteImageSizes keeps one
// sum for each key. A new key needs a change in both places.
constexpr const char* kPackingKeys[] = {"ImageData (JPEG)", "ImageData (ZIP/LZW)",
                                        "ImageData (uncompresed)",  // hosts know this spelling
                                        "ImageData (other)"};

// Its place among the keys.
i32 GetKindOfPacking(const PDFObj& filter) {
  const auto has = [&](PDFAtom name) { return PDFFilterListContains(filter, name); };
  // JPEG is tested first, so an image with [/FlateDecode/DCTDecode] counts as JPEG and not as ZIP.
  if (has("DCTDecode"_pdf) || has("JPXDecode"_pdf)) return 0;
  if (has("FlateDecode"_pdf) || has("LZWDecode"_pdf)) return 1;
  // No filter at all and an empty list of filters both mean plain data. Any other filter, such as
  // CCITTFaxDecode, ends up under "other".
  const bool isPlain =
      filter.IsNull() || (filter.GetType() == PDFObj::kArray && filter.ArraySize() == 0);
  return isPlain ? 2 : 3;
}

// "Cyan + Gold"
BVString JoinInks(const PDFObj& names) {
  // Separation has a single name here, DeviceN an array of names.
  if (names.GetType() == PDFObj::kName) return PDFNameToString(names.GetName());
  BVArray<BVString> inks;
  const bool isList = names.GetType() == PDFObj::kArray;
  for (i32 i = 0; isList && i < names.ArraySize(); ++i) {
    inks.Add(PDFNameToString(names.ArrayAt(i).GetName()));
  }
  return BVString::Join(inks, " + ");
}

void AddToList(BVReport& report, const char* key, const std::set<BVString>& texts) {
  for (const BVString& text : texts) report.AddToList(key, text);
}

}  // namespace

void PDFInfo::WriteSummary(BVReport* report, u32 flags) {
  if (!report) return;
  report->SetValue("PDFVersion", doc_->GetVersion());
  const PDFObj info = doc_->GetInfo();
  for (const char* key : {"Title", "Subject", "Author", "Producer", "CreationDate", "Creator"}) {
    CopyPDFEntryToReport(info, doc_->InternName(key), key, report);
  }
  const BVString version = GetPDFMarks(*doc_).x;
  if (!version.IsEmpty()) report->SetValue("GTS_PDFXVersion", version);
  SetCount(*report, "NumberOfPages", pages_.GetCount());
  i64 images = 0;
  // An image is held once together with the number of its uses, so the sum counts uses and not
  // image objects.
  for (const Image& image : images_) images += image.uses;
  SetCount(*report, "NumberOfImages", images);
  SetCount(*report, "NumberOfForms", forms_.GetCount());
  GetPDFXOutputProfile(doc_.Get(), true, report);
  TryPDFEntry([&] { WriteInks(*report); });
  TryPDFEntry([&] { WriteTransparency(*report); });
  if (flags & kWithDetails) TryPDFEntry([&] { WriteDetails(*report); });
  if (flags & kWithDataSizes) TryPDFEntry([&] { WriteDataSizes(*report); });
}

void PDFInfo::WriteInks(BVReport& report) {
  // Profiles are read on demand if none are held yet, which is why this method is not const like
  // the other writers.
  if (embeddedProfiles_.IsEmpty()) CollectEmbeddedProfiles();
  for (const BVPtr<BVICCProfile>& profile : embeddedProfiles_) {
    const BVString type = BVColors::GetTypeName(profile->GetColorSpace());
    report.AddToList("EmbeddedProfiles", profile->GetName() + " (" + type + ")");
  }
  for (const BVString& name : spotColors_.GetChannelNames()) report.AddToList("SpotColors", name);
  // Counts the list in the report instead of spotColors_, so that number and list agree even if
  // the report already had entries.
  SetCount(report, "NumberOfSpotColors", report.GetListCount("SpotColors"));
  const BVString order = BVString::Join(printingOrder_.GetChannelNames(), ", ");
  if (!order.IsEmpty()) report.SetValue("PrintingOrder", order);
}

void PDFInfo::WriteTransparency(BVReport& report) const {
  report.SetValue("HasOverprint", FormatBool(HasOverprint()));
  for (const PDFObj& state : extGStates_) {
    const PDFObj& mode = state.DictGet("BM"_pdf);
    // Only a single name is reported; the array form of BM, as in [/Multiply/Normal], is passed
    // over.
    if (mode.GetType() == PDFObj::kName) {
      report.AddToList("BlendMode", PDFNameToString(mode.GetName()));
    }
  }
  report.SetValue("HasTransparency", FormatBool(HasTransparency()));
  for (const PDFObj& space : groupColorSpaces_) {
    report.AddToList("TransparencyColorSpace", DescribePDFColorSpace(space));
  }
  for (const PDFObj& group : groups_) {
    if (group.DictGet("I"_pdf).IsBoolValue(true)) {
      // Set only when such a group exists; otherwise the key is absent, unlike HasTransparency,
      // which is written as "true" or "false".
      report.SetValue("HasIsolatedTransparencyGroup", "1");
    }
    if (group.DictGet("K"_pdf).IsBoolValue(true)) {
      report.SetValue("HasKnockoutTransparencyGroup", "1");
    }
  }
}

void PDFInfo::WriteDetails(BVReport& report) const {
  std::set<BVString> shadings, inks;
  ForEachGoodEntry(shadings_, [&](const PDFObj& shading) {
    const i32 type = shading.DictGet("ShadingType"_pdf).GetInt();
    shadings.insert(BVString::Format("ShadingType %d", type));
  });
  ForEachGoodEntry(colorSpaces_, [&](const PDFObj& listed) {
    const bool isIndexed = GetPDFColorSpaceFamily(listed) == "Indexed"_pdf;
    // An Indexed space stands for its base, so inks that are used only through a palette are
    // listed as well.
    const PDFObj space =
        isIndexed && listed.GetType() == PDFObj::kArray ? listed.ArrayAt(1) : listed;
    if (space.GetType() != PDFObj::kArray || space.ArraySize() < 2) return;
    // Separations go into this list too, and equal texts fall together: Gold as Separation, Gold
    // behind Indexed and a DeviceN of Cyan and Gold make two entries, "Cyan + Gold" and "Gold".
    if (HasPDFNamedInks(space)) inks.insert(JoinInks(space.ArrayAt(1)));
  });
  AddToList(report, "Shading", shadings);
  for (const BVString& name : spotColors_.GetChannelNames()) report.AddToList("Colorants", name);
  AddToList(report, "DeviceN", inks);
  SetCount(report, "NumberOfDeviceN", report.GetListCount("DeviceN"));
}

void PDFInfo::WriteDataSizes(BVReport& report) const {
  i64 pageData = 0;
  for (const PDFObj& page : pages_) {
    // Contents are added for each page, so a stream that two pages share counts twice.
    const i64 size = GetLengthOfStreams(GetPDFPageStreams(page.DictGet("Contents"_pdf)));
    pageData = Add(pageData, size);
  }
  report.SetValue("PageData", FormatThousands(pageData));
  report.SetValue("FormData", FormatThousands(GetLengthOfStreams(forms_.GetValues())));
  WriteImageSizes(report);
  PDFObjList tints;
  for (const PDFObj& space : colorSpaces_) {
    // Element 3 is the tint function. The list holds a shared function once, and a function that
    // is a plain dictionary adds nothing, as only streams are measured.
    if (space.GetType() == PDFObj::kArray && HasPDFNamedInks(space)) tints.Add(space.ArrayAt(3));
  }
  report.SetValue("TintTransformData", FormatThousands(GetLengthOfStreams(tints.GetValues())));
}

void PDFInfo::WriteImageSizes(BVReport& report) const {
  i64 sizes[std::size(kPackingKeys)] = {}, data = 0, pixels = 0, samples = 0;
  ForEachGoodEntry(images_, [&](const Image& listed) {
    const PDFObj& image = listed.object;
    if (image.GetType() != PDFObj::kStream) return;
    // The size counts for every use: an image of 2 bytes that is used 3000 times adds 6000.
    const i64 length = Multiply(GetLength(image), listed.uses);
    data = Add(data, length);
    i64& sum = sizes[GetKindOfPacking(image.DictGet("Filter"_pdf))];
    sum = Add(sum, length);
    const PDFObj& space = image.DictGet("ColorSpace"_pdf);
    // Images without a colour space, such as stencil masks, count in the byte sums but not in
    // pixels and samples.
    if (space.IsNull()) return;
    const i64 size =
        Multiply(i64{image.DictGet("Width"_pdf).GetInt()} * image.DictGet("Height"_pdf).GetInt(),
                 listed.uses);
    pixels = Add(pixels, size);
    samples = Add(samples, Multiply(size, GetPDFColorSpaceComponentCount(space)));
  });
  report.SetValue("ImageData", FormatThousands(data));
  for (size_t i = 0; i < std::size(kPackingKeys); ++i) {
    report.SetValue(kPackingKeys[i], FormatThousands(sizes[i]));
  }
  report.SetValue("NumberOfPixels", FormatThousands(pixels));
  report.SetValue("NumberOfSamples", FormatThousands(samples));
}
