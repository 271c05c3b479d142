/*
 * Embeds ICC profiles in a document, sets or removes its output intents, and keeps its PDF/X and
 * PDF/A marks in line with them. Embedded profiles are remembered in entries_, so that colour
 * spaces and output intents can share one stream. ChooseIntent decides on the intent without
 * changing the document; GetPDFXVersions tells the resulting version from it, and SetOutputIntent
 * carries it out. KeepTrueMarks compares the marks with what the document really paints, renews
 * the intent for PDF/A if that helps, and drops marks that do not hold.
 */
#include "convert/pdf/EmbeddedProfiles.h"

#include "color/space/Colors.h"
#include "convert/pdf/ColorSpaces.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/OptionValues.h"
#include "device/profile/ProfileVersion.h"
#include "icc/profile/ProfileIdentity.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Marks.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/ProfileColorSpace.h"
#include "pdf/document/Values.h"
#include "pdf/object/XMPPacket.h"

namespace {

// Stands for the profile of the document's own output intent.
constexpr char kOutputIntent[] = "OUTPUTINTENT";

// An ICCBased space is an array of its name and the profile stream. Null stays null, so the result
// of Find can be passed in directly.
PDFObj GetStream(const PDFObj& space) {
  return space.IsNull() ? PDFObj() : space.ArrayAt(1);
}

// Whether a space with that profile serves colours of a type.
bool Serves(const PDFObj& space, u32 colorType) {
  // The type is read from the alternate space. For types other than these three no alternate is
  // compared.
  const PDFObj alternate = GetStream(space).DictGet("Alternate"_pdf);
  switch (colorType) {
    case kColorCMYK:
      return alternate.IsName("DeviceCMYK"_pdf);
    case kColorRGB:
      return alternate.IsName("DeviceRGB"_pdf);
    case kColorGray:
      return alternate.IsName("DeviceGray"_pdf);
    default:
      return true;
  }
}

PDFObj WrapOutputIntentProfile(PDFDoc& doc) {
  const PDFObj intent = FindPDFXOutputIntent(doc.GetRoot());
  // An intent may name its printing condition without embedding a profile, and then there is
  // nothing to wrap.
  if (intent.IsNull() || intent.DictGet("DestOutputProfile"_pdf).IsNull()) return PDFObj();
  const PDFObj space = doc.NewArray(true, 2);
  space.ArrayAppend("ICCBased"_pdf);
  space.ArrayAppend(intent.DictGet("DestOutputProfile"_pdf));
  return space;
}

// A document without a version keeps none, and one that fits stays.
BVString ChoosePDFXVersion(const BVString& source, bool isReference) {
  // Only a change between embedded and referenced profiles changes the version: PDF/X-3 with a
  // referenced one becomes PDF/X-5n, and PDF/X-5n with an embedded one PDF/X-4. PDF/X-3 with an
  // embedded one stays.
  const bool wasReference = source.Find("PDF/X-5") == 0;
  return source.IsEmpty() || wasReference == isReference ? source
         : isReference                                   ? "PDF/X-5n"
                                                         : "PDF/X-4";
}

BVString GetEither(const BVString& text, const BVString& other) {
  return text.IsEmpty() ? other : text;
}

// Configurations that say nothing about the condition have empty texts.
BVString GetConditionIdentifier(const ConversionSettings& settings) {
  return GetEither(settings.PDFXOutputConditionIdentifier, "Custom");
}

// The oldest of these standards know no profiles of version 4.
BVProfileSpec GetKnownProfile(BVProfileSpec spec, const PDFMarks& marks) {
  if (!spec.IsDefined() || !IsOldPDF(marks)) return spec;
  const BVPtr<BVICCProfile> profile = spec.GetProfile();
  if (!profile->GetHeader().IsVersion4()) return spec;
  // A copy is changed, since others may hold the same profile and still need its version 4.
  const BVPtr<BVICCProfile> older = BVNew<BVICCProfile>(*profile);
  ChangeProfileVersion(*older, BVICCProfile::kVersion2);
  return BVProfileSpec(older);
}

void UpdatePDFXVersion(PDFDoc& doc, bool isReference) {
  const BVString source = GetPDFMarks(doc).x, version = ChoosePDFXVersion(source, isReference);
  if (version == source) return;
  // The version stands both in the information dictionary and in the XMP metadata, and the two
  // must agree. The conformance entry belongs to the replaced version and goes.
  const PDFObj info = doc.GetInfo();
  info.DictSet("GTS_PDFXVersion"_pdf, PDFObj::NewString(version));
  info.DictRemove("GTS_PDFXConformance"_pdf);
  doc.GetMetadata(true);
  WritePDFXMetadata(doc.GetMetadataPacket(), &doc, version);
}

}  // namespace

PDFObj PDFEmbeddedProfiles::Find(const BVProfileSpec& profile) const {
  // That of the output intent is no file that could be compared.
  const auto isComparable = [](const BVProfileSpec& spec) {
    return spec.HasProfile() || !(spec.GetPath() == kOutputIntent);
  };
  // The cheap comparison of the specs runs over the whole list first. Only if it finds nothing are
  // profiles loaded and compared by content, so one file under two paths is embedded once.
  for (const Entry& entry : entries_) {
    if (entry.profile.IsSame(profile)) return entry.space;
  }
  for (const Entry& entry : entries_) {
    if (!isComparable(profile) || !isComparable(entry.profile)) continue;
    BVProfileSpec a = profile, b = entry.profile;
    const BVPtr<BVICCProfile> wanted = a.GetProfile(), known = b.GetProfile();
    // A profile that cannot be had matches nothing.
    if (wanted && known && IsSameProfile(wanted.Get(), known.Get(), kSameContents))
      return entry.space;
  }
  return PDFObj();
}

PDFObj PDFEmbeddedProfiles::Embed(BVProfileSpec& profile, u32 colorType, bool force) {
  if (!profile.IsDefined()) return PDFObj();
  const bool isWanted = processor_.settings.EmbedDstProfile && processor_.settings.PDFTagData;
  if (!force && !isWanted) return PDFObj();
  const PDFObj known = Find(profile);
  // A known profile with another alternate gives null; it is not embedded a second time for this
  // type.
  if (!known.IsNull()) return Serves(known, colorType) ? known : PDFObj();

  PDFObj space;
  if (profile.GetPath() == kOutputIntent) {
    space = WrapOutputIntentProfile(*processor_.GetDoc());
  } else {
    // Asked before the profile is fetched, as the spec may hold it afterwards. Only profiles that
    // still had to be loaded are reported as added.
    const bool isNew = !profile.HasProfile();
    const BVString name = profile.GetProfile()->GetName();
    if (isNew) processor_.AddConversionInfo("AddedICCProfile," + name);
    space = CreatePDFICCBasedColorSpace(*processor_.GetDoc(), profile, colorType);
  }
  // Failures are not remembered, so the next call tries again.
  if (!space.IsNull()) entries_.Add({profile, space});
  return space;
}

// Output intents

// The version and the intent that a document gets must fit, so both are decided here. A file that
// cannot be read is an error.
PDFEmbeddedProfiles::IntentSource PDFEmbeddedProfiles::ChooseIntent() const {
  const ConversionSettings& settings = processor_.settings;
  IntentSource source{settings.OutputIntent, {}, {}, settings.PDFXInfo};
  const i32 mode = source.mode;
  if (mode == kOutputIntentKept) return source;
  // Removal is assumed from here on. The wanted mode returns only at the end, once a profile with
  // a usable colour type is found, so each early return or missing profile means removal.
  source.mode = kOutputIntentRemoved;
  if (mode == kOutputIntentRemoved || !settings.EmbedDstProfile) return source;

  const BVString wanted = settings.PDFXOutputIntentProfile;
  BVPtr<BVICCProfile> profile;
  if (mode == kOutputIntentOfObject) {
    // The setting holds an object number in this mode. Numbers below 1 and objects that are no
    // streams leave the profile null.
    const i32 number = wanted.ToInt();
    if (number > 0) source.object = processor_.GetDoc()->MakeRef(static_cast<u32>(number));
    if (source.object.GetType() == PDFObj::kStream) {
      profile = processor_.GetColorSpaces().GetICCBasedProfile(source.object);
    }
  } else if (mode == kOutputIntentOfFile) {
    source.profile = MakeProfileSpec(wanted);
  } else if (mode == kOutputIntentOfDestination && processor_.GetColorMatcher()) {
    source.profile = processor_.GetColorMatcher()->GetDstProfile();
  }
  if (source.profile.IsDefined()) profile = source.profile.GetProfile();
  // PDF/X requires it, unless a registry knows the condition.
  if (profile && source.info.IsEmpty() && settings.PDFXRegistryName.IsEmpty() &&
      !GetPDFMarks(*processor_.GetDoc()).x.IsEmpty()) {
    source.info = profile->GetName();
  }
  // Profiles with many colorants are referenced and not embedded, which later decides between the
  // versions PDF/X-5n and PDF/X-4. Others need a matching device space.
  const u32 type = profile ? profile->GetColorSpace() : 0;
  source.isReference = BVColors::IsNColorType(type);
  if (source.isReference || !MakePDFDeviceColorSpace(type).IsNull()) source.mode = mode;
  return source;
}

PDFEmbeddedProfiles::PDFXVersions PDFEmbeddedProfiles::GetPDFXVersions() const {
  const IntentSource intent = ChooseIntent();
  const BVString version = GetPDFMarks(*processor_.GetDoc()).x;
  // The first is the present version and the second the one after SetOutputIntent. Without an
  // intent there can be no PDF/X, so removal leaves it empty.
  if (intent.mode == kOutputIntentKept) return {version, version};
  if (intent.mode == kOutputIntentRemoved) return {version, BVString()};
  return {version, ChoosePDFXVersion(version, intent.isReference)};
}

PDFObj PDFEmbeddedProfiles::MakeIntent(PDFAtom standard, const PDFObj& profile,
                                       const IntentSource& source) const {
  const PDFObj intent = PDFObj::NewDict();
  const ConversionSettings& settings = processor_.settings;
  const BVString identifier = GetConditionIdentifier(settings);
  // An empty condition falls back to the identifier, and that to Custom, so both entries are
  // always written.
  const auto set = [&](PDFAtom key, const BVString& text) {
    intent.DictSet(key, PDFObj::NewString(text));
  };
  intent.DictSet("Type"_pdf, "OutputIntent"_pdf);
  intent.DictSet("S"_pdf, standard);
  set("OutputConditionIdentifier"_pdf, identifier);
  set("OutputCondition"_pdf, GetEither(settings.PDFXOutputCondition, identifier));
  if (!source.info.IsEmpty()) set("Info"_pdf, source.info);
  if (!settings.PDFXRegistryName.IsEmpty()) {
    set("RegistryName"_pdf, settings.PDFXRegistryName);
  }
  // A referenced profile goes under a key of its own, since readers expect a stream under the
  // other.
  intent.DictSet(source.isReference ? "DestOutputProfileRef"_pdf : "DestOutputProfile"_pdf,
                 profile);
  return intent;
}

void PDFEmbeddedProfiles::RemoveIntent(bool hadIntents) {
  // The mark goes even if there was no intent to remove, because PDF/X cannot do without one. Only
  // a real removal is reported.
  SetPDFXMark(*processor_.GetDoc(), BVString());
  if (!hadIntents) return;
  processor_.GetLogStream().Printf("OutputIntents array removed.\n");
  processor_.AddConversionInfo("RemovedOutputIntent");
}

void PDFEmbeddedProfiles::SetOutputIntent() {
  // The choice is made while the old intents are still in place, before the document is changed.
  IntentSource source = ChooseIntent();
  if (source.mode == kOutputIntentKept) return;
  PDFDoc& doc = *processor_.GetDoc();
  const PDFMarks marks = GetPDFMarks(doc);
  // This must precede the search below, so that an old document gets the version 2 profile and not
  // an embedded one of version 4.
  source.profile = GetKnownProfile(source.profile, marks);
  const PDFObj root = doc.GetRoot();
  const bool hadIntents = !root.DictGet("OutputIntents"_pdf).IsNull();
  const bool isPDFA = !marks.a.IsEmpty();
  root.DictRemove("OutputIntents"_pdf);
  if (source.mode == kOutputIntentRemoved) return RemoveIntent(hadIntents);

  // An object of the document comes first, then a stream that is already embedded, and a new one
  // is made only if both are missing.
  PDFObj profile = source.object;
  if (profile.IsNull()) profile = GetStream(Find(source.profile));
  if (profile.IsNull()) profile = MakeOutputIntentProfile(&doc, source.profile);
  const PDFObj intents = PDFObj::NewArray(1);
  intents.ArrayAppend(MakeIntent("GTS_PDFX"_pdf, profile, source));
  // Both intents share one profile object. A referenced profile serves PDF/X alone.
  if (isPDFA && !source.isReference) {
    intents.ArrayAppend(MakeIntent("GTS_PDFA1"_pdf, profile, source));
  }
  root.DictSet("OutputIntents"_pdf, intents);
  UpdatePDFXVersion(doc, source.isReference);
  processor_.AddConversionInfo((hadIntents ? "ReplacedOutputIntent," : "SetOutputIntent,") +
                               source.info);
}

// Documents that keep their intents may have other colours by now. Proofs look for the intent of
// PDF/X, and PDF/A wants one profile for all.
void PDFEmbeddedProfiles::RenewPDFAIntent(const PDFPaintUse& use) {
  PDFDoc& doc = *processor_.GetDoc();
  BVICCColorMatcher* const matcher = processor_.GetColorMatcher();
  BVProfileSpec destination = matcher ? matcher->GetDstProfile() : BVProfileSpec();
  if (!destination.IsDefined()) return;
  destination = GetKnownProfile(destination, GetPDFMarks(doc));
  // The old intents are held here so that they can be put back at the end.
  const PDFObj root = doc.GetRoot(), old = root.DictGet("OutputIntents"_pdf);
  PDFObj ofPDFX = FindPDFXOutputIntent(root);
  // The profile of the PDF/X intent goes before the destination, so that the intent for PDF/A,
  // added beside it, names the same one.
  PDFObj profile = ofPDFX.IsNull() ? ofPDFX : PDFObj(ofPDFX.DictGet("DestOutputProfile"_pdf));
  if (profile.IsNull()) profile = GetStream(Find(destination));
  if (profile.IsNull()) profile = MakeOutputIntentProfile(&doc, destination);
  if (profile.GetType() != PDFObj::kStream) return;
  const IntentSource source{
      kOutputIntentOfDestination, {}, {}, destination.GetProfile()->GetName()};
  if (ofPDFX.IsNull()) ofPDFX = MakeIntent("GTS_PDFX"_pdf, profile, source);
  const PDFObj intents = PDFObj::NewArray(2);
  intents.ArrayAppend(ofPDFX);
  intents.ArrayAppend(MakeIntent("GTS_PDFA1"_pdf, profile, source));
  root.DictSet("OutputIntents"_pdf, intents);
  // The check reads the intents from the document, so the new ones must be in place first. If they
  // do not help, the old ones return and nothing is reported.
  if (FitsPDFA(doc, use)) {
    processor_.AddConversionInfo("ReplacedOutputIntent," + source.info);
  } else {
    root.DictSet("OutputIntents"_pdf, old);
  }
}

void PDFEmbeddedProfiles::KeepTrueMarks() {
  PDFDoc& doc = *processor_.GetDoc();
  const PDFMarks before = GetPDFMarks(doc);
  if (before == PDFMarks()) return;
  PDFPaintUse use = FindPDFPaintUse(doc);
  if (processor_.settings.TR_Preprocessing) use.transparency = false;  // it is flattened next
  const bool isKept = processor_.settings.OutputIntent == kOutputIntentKept;
  // Only kept intents are renewed here, and before the false marks are removed: otherwise the
  // PDF/A mark would be lost although a new intent could save it.
  if (isKept && !before.a.IsEmpty() && !FitsPDFA(doc, use)) RenewPDFAIntent(use);
  const bool isTold =
      IsOldPDFX(before.x) || !GetSetting(processor_.GetOptions(), key::RemoveMetadata);
  // Newer versions of PDF/X are stated in the XMP metadata, so their mark cannot outlast its
  // removal.
  if (!isTold) SetPDFXMark(doc, BVString());
  RemoveFalsePDFMarks(doc, use);
  // Read again, so that the report and the decision to store rest on what is really left.
  const PDFMarks after = GetPDFMarks(doc);
  for (const BVString& line : DescribePDFMarkChanges(before, after)) {
    processor_.AddConversionInfo(line);
  }
  if (!(before == after)) doc.StoreMetadata();
}
