/*
 * Fills a configuration with a ready-made set of settings. Each set is a row of a constant table
 * that joins a name and an ordered list of keys with the few values in which it departs from the
 * common ones. SetTemplate walks through that list, looks up each key first among the row's own
 * values and then among the common ones, and writes what it finds. The list alone decides which
 * keys can be written: a value for a key that the list lacks has no effect.
 */
#include "convert/setup/Templates.h"

#include "convert/setup/Configuration.h"

namespace {

// Keys with a value in common. Null stands for a key that a template does without.
struct Values {
  // A null value still counts as found, so the common value does not step in: Normalize_CMYK
  // writes no ModeLabImage, although the common values hold Perceptual for it.
  const char* value;
  // Names parted by single spaces. Null marks an unused place in a template's array, which the
  // search passes over.
  const char* keys;
};

// What all templates share, or most of them: a template's own values come first.
constexpr Values kCommon[] = {
    {"1",
     "ApplyEmbeddedCMYKImage ApplyEmbeddedCMYKVector ApplyEmbeddedRGBImage ApplyEmbeddedRGBVector "
     "ApplyEmbeddedGrayImage ApplyEmbeddedGrayVector BlackPointCompensation ConvertVector "
     "ConvertVectorLikeImages EmbedDstProfile PreserveOverprint TrivoCMMCMYKImage "
     "TrivoCMMCMYKVector TrivoCMMRGBImage TrivoCMMRGBVector TrivoCMMGrayImage TrivoCMMGrayVector "
     "ConversionCMYKImage ConversionCMYKVector ConversionRGBImage ConversionRGBVector "
     "ConversionLabImage ConversionLabVector"},
    {"0", "PDFTagData CalcInkAmount PreferOISrc PreferOIDst"},
    {"2", "Version PDFXOutputIntent"},
    {"3", "ConversionGrayImage ConversionGrayVector"},
    {"6", "DocumentConversion"},  // through the device link
    {"Default Compression",
     "ModeCMYKImage ModeCMYKVector ModeRGBImage ModeRGBVector ModeGrayImage ModeGrayVector"},
    {"Perceptual", "DocumentConversionMode ModeLabImage ModeLabVector"},
    {"", "PDFXOutputConditionIdentifier PDFXOutputCondition PDFXInfo DLProfile"},
    {"http://www.color.org", "PDFXRegistryName"},
    {"$DEFAULTCMYKPROFILE",
     "SrcProfileCMYKImage SrcProfileCMYKVector SrcProfileGrayImage SrcProfileGrayVector"},
    {"$DEFAULTRGBPROFILE", "SrcProfileRGBImage SrcProfileRGBVector"},
    {"$DEFAULTLABPROFILE", "SrcProfileLabImage SrcProfileLabVector"},
    {"$DocumentColorSpace", "DstProfile"},
    {"Cyan;;0", "Grad.0"},
    {"Magenta;;0", "Grad.1"},
    {"Black;;0", "Grad.2"},
    {"Yellow;;0", "Grad.3"},
};

// Keys in the order in which they are stored.
constexpr const char* kOutputOrder =
    "ApplyEmbeddedCMYKImage ApplyEmbeddedCMYKVector ApplyEmbeddedRGBImage ApplyEmbeddedRGBVector "
    "ApplyEmbeddedGrayImage ApplyEmbeddedGrayVector BlackPointCompensation CalcInkAmount "
    "ConversionCMYKImage ConversionCMYKVector ConversionGrayImage ConversionGrayVector "
    "ConversionRGBImage ConversionRGBVector ConversionLabImage ConversionLabVector ConvertVector "
    "ConvertVectorLikeImages DocumentConversion DocumentConversionTrivoLink DocumentConversionMode "
    "EmbedDstProfile ModeCMYKImage ModeCMYKVector ModeRGBImage ModeRGBVector ModeGrayImage "
    "ModeGrayVector ModeLabImage ModeLabVector PDFTagData PDFXOutputIntent PreserveOverprint "
    "TrivoCMMCMYKImage TrivoCMMCMYKVector TrivoCMMRGBImage TrivoCMMRGBVector TrivoCMMGrayImage "
    "TrivoCMMGrayVector Version PreferOISrc PreferOIDst PDFXOutputConditionIdentifier "
    "PDFXOutputCondition PDFXInfo PDFXRegistryName";
// The keys of the output list and the eight source profiles. DstProfile, DLProfile and the Grad
// keys are in neither list, so their common values reach only the templates that use the next one.
constexpr const char* kDocumentOrder =
    "ApplyEmbeddedCMYKImage ApplyEmbeddedCMYKVector ApplyEmbeddedRGBImage ApplyEmbeddedRGBVector "
    "BlackPointCompensation CalcInkAmount ConversionCMYKImage ConversionCMYKVector "
    "ConversionGrayImage ConversionGrayVector ConversionRGBImage ConversionRGBVector "
    "ConversionLabImage ConversionLabVector ConvertVector ConvertVectorLikeImages "
    "DocumentConversion DocumentConversionTrivoLink DocumentConversionMode EmbedDstProfile "
    "ModeCMYKImage ModeCMYKVector ModeRGBImage ModeRGBVector ModeLabImage ModeLabVector PDFTagData "
    "PDFXOutputIntent PreserveOverprint SrcProfileCMYKImage SrcProfileCMYKVector "
    "SrcProfileRGBImage SrcProfileRGBVector SrcProfileLabImage SrcProfileLabVector "
    "TrivoCMMCMYKImage TrivoCMMCMYKVector TrivoCMMRGBImage TrivoCMMRGBVector Version PreferOISrc "
    "PreferOIDst PDFXOutputConditionIdentifier PDFXOutputCondition PDFXInfo PDFXRegistryName "
    "SrcProfileGrayImage SrcProfileGrayVector ApplyEmbeddedGrayImage ApplyEmbeddedGrayVector "
    "TrivoCMMGrayImage TrivoCMMGrayVector ModeGrayImage ModeGrayVector";
// Pieces of such a literal are joined without a gap. Each piece but the last must therefore end in
// a space, or two keys would merge into one that no entry knows.
constexpr const char* kNormalizeOrder =
    "ApplyEmbeddedCMYKImage ApplyEmbeddedCMYKVector BlackPointCompensation CalcInkAmount "
    "ConversionCMYKImage ConversionCMYKVector ConversionGrayImage ConversionGrayVector "
    "ConversionRGBImage ConversionRGBVector ConvertVector ConvertVectorLikeImages DLProfile "
    "DocumentConversion DocumentConversionMode DstProfile EmbedDstProfile Grad.0 Grad.1 Grad.2 "
    "Grad.3 ModeCMYKImage ModeCMYKVector ModeRGBImage ModeRGBVector ModeLabImage ModeLabVector "
    "PDFTagData PDFXOutputIntent PreserveOverprint TrivoCMMCMYKImage TrivoCMMCMYKVector "
    "TrivoCMMRGBImage TrivoCMMRGBVector SrcProfileCMYKImage SrcProfileCMYKVector Version "
    "PreferOISrc SrcProfileRGBImage SrcProfileRGBVector ApplyEmbeddedRGBImage "
    "ApplyEmbeddedRGBVector ConversionLabImage ConversionLabVector SrcProfileLabImage "
    "SrcProfileLabVector PreferOIDst SpotColorsConversion SrcProfileGrayImage SrcProfileGrayVector "
    "ApplyEmbeddedGrayImage ApplyEmbeddedGrayVector TrivoCMMGrayImage TrivoCMMGrayVector "
    "ModeGrayImage ModeGrayVector";

// Gray is left out on purpose of the lookup: its two keys fall through to the common 3, while
// those named here change from 1 to 2.
constexpr Values kConvertEverything = {
    "2",
    "ConversionCMYKImage ConversionCMYKVector ConversionRGBImage ConversionRGBVector "
    "ConversionLabImage ConversionLabVector"};
// Lab gets the mode that the other colours have in common, in place of Perceptual.
constexpr Values kCompressLab = {"Default Compression", "ModeLabImage ModeLabVector"};
// The common values do not have this key. A template whose list names it but which lacks this
// entry, such as Output, does not write it.
constexpr Values kCalculatedLink = {"1", "DocumentConversionTrivoLink"};
// Takes the place of the common 6. The templates with kCalculatedLink have this entry too.
constexpr Values kToDestination = {"2", "DocumentConversion"};
constexpr Values kRelative = {"Relative Colorimetric", "DocumentConversionMode"};
// Takes the place of the common 6 for the first key and of the common 2 for the second.
constexpr Values kNoConversion = {"0", "DocumentConversion PDFXOutputIntent"};
constexpr Values kPreferIntent = {"1", "PreferOISrc PreferOIDst"};
// There is no common value for this key, so each template with the normalize list has to bring its
// own; Normalize_CMYK sets 2 instead.
constexpr Values kKeepSpots = {"1", "SpotColorsConversion"};

// Places that a row leaves empty are zeroed by the language, so their keys are null. A row may be
// wholly without values of its own, as NormalizeOutput is, and then takes everything from the
// common ones.
struct Template {
  const char* name;
  const char* order;
  Values values[8];
};
// The enumeration is the index into this table, so the rows must keep the order of
// BVConfigurationTemplate. One row too many does not compile, but a missing one does, and leaves a
// last row whose name and order are null.
constexpr Template kTemplates[kTemplateCount] = {
    {"Gradations", "Info", {{"intentionally blank configuration", "Info"}}},
    {"NormalizeOutput", kDocumentOrder, {}},
    {"NormalizeOutput_TrivoLink", kDocumentOrder, {kCalculatedLink, kToDestination}},
    {"Normalize_CMYK",
     kNormalizeOrder,
     {kNoConversion,
      kPreferIntent,
      {"$DOCUMENTCOLORSPACE",
       "SrcProfileCMYKImage SrcProfileCMYKVector SrcProfileGrayImage SrcProfileGrayVector"},
      {"Yellow;;0", "Grad.2"},
      {"Black;;0", "Grad.3"},
      {"2", "SpotColorsConversion"},
      {nullptr, "ModeLabImage ModeLabVector"}}},
    {"Normalize_GRAY",
     kNormalizeOrder,
     {kNoConversion,
      kPreferIntent,
      kKeepSpots,
      {"1", "ConversionGrayImage ConversionGrayVector"},
      {"$DOCUMENTCOLORSPACE", "SrcProfileGrayImage SrcProfileGrayVector"}}},
    {"Normalize_RGB",
     kNormalizeOrder,
     {kNoConversion,
      kPreferIntent,
      kKeepSpots,
      {"0", "TrivoCMMCMYKImage TrivoCMMCMYKVector TrivoCMMGrayImage TrivoCMMGrayVector"},
      {"$DOCUMENTCOLORSPACE", "SrcProfileRGBImage SrcProfileRGBVector"}}},
    {"Output", kOutputOrder, {kConvertEverything, kCompressLab}},
    {"Output_TrivoLink",
     kOutputOrder,
     {kConvertEverything, kCompressLab, kCalculatedLink, kToDestination}},
    {"Proof",
     kDocumentOrder,
     {kCalculatedLink, kToDestination, {"Absolute Colorimetric", "DocumentConversionMode"}}},
    {"SaveInk", kDocumentOrder, {kRelative, {"1", "CalcInkAmount"}}},
    {"TACReduction", kDocumentOrder, {kRelative}},
    {"WorkingSpace", kDocumentOrder, {kCalculatedLink, kToDestination}},
};

// Taking the array by reference lets the compiler deduce its length, so one search serves both a
// template's eight places and the longer common table. The first entry with the key wins. The
// result points into the constant table and needs no release.
template <i32 count>
const Values* FindValues(const Values (&values)[count], const BVString& key) {
  for (const Values& entry : values) {
    // Splitting makes whole names the unit of the search. For SaveInk, DocumentConversion must not
    // be met inside DocumentConversionMode, or it would get Relative Colorimetric instead of the
    // common 6.
    if (entry.keys && BVString(entry.keys).Split(" ").Find(key) >= 0) return &entry;
  }
  return nullptr;
}

}  // namespace

// The number must be below kTemplateCount, as it goes straight into the table. With
// kTemplateSaveInk, CalcInkAmount becomes 1 from the row itself, while Version finds nothing there
// and becomes 2 from the common values.
void SetTemplate(BVConfigurationTemplate number, BVConfiguration& configuration) {
  const Template& chosen = kTemplates[number];
  configuration.SetString(key::Name, chosen.name);
  for (const BVString& key : BVString(chosen.order).Split(" ")) {
    const Values* own = FindValues(chosen.values, key);
    if (!own) own = FindValues(kCommon, key);
    // A key stays unwritten in two cases: neither table has it, or the template's own entry holds
    // null.
    if (own && own->value) configuration.SetString(key, own->value);
  }
}
