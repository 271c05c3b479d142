#include "convert/pdf/EmbeddedProfiles.h"

#include "color/space/ColorTypes.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/OptionValues.h"
#include "icc/profile/ProfileIdentity.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/ProfileColorSpace.h"
#include "pdf/document/Values.h"
#include "pdf/object/XMPPacket.h"

namespace {

// Stands for the profile of the document's own output intent.
constexpr char kOutputIntent[] = "OUTPUTINTENT";

PDFObj GetStream(const PDFObj& space) {
  return space.IsNull() ? PDFObj() : space.ArrayAt(1);
}

// Whether a space with that profile serves colours of a type.
bool Serves(const PDFObj& space, u32 colorType) {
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
  if (intent.IsNull() || intent.DictGet("DestOutputProfile"_pdf).IsNull()) return PDFObj();
  const PDFObj space = doc.NewArray(true, 2);
  space.ArrayAppend("ICCBased"_pdf);
  space.ArrayAppend(intent.DictGet("DestOutputProfile"_pdf));
  return space;
}

// A document without a version keeps none.
void UpdatePDFXVersion(PDFDoc& doc, bool isReference) {
  const PDFObj info = doc.GetInfo();
  const PDFObj version = info.DictGet("GTS_PDFXVersion"_pdf);
  if (version.GetType() != PDFObj::kString) return;
  const bool wasReference = GetPDFText(version).Find("PDF/X-5") == 0;
  if (wasReference == isReference) return;
  const BVString wanted = isReference ? "PDF/X-5n" : "PDF/X-4";
  info.DictSet("GTS_PDFXVersion"_pdf, PDFObj::NewString(wanted));
  info.DictRemove("GTS_PDFXConformance"_pdf);
  doc.GetMetadata(true);
  WritePDFXMetadata(doc.GetMetadataPacket(), &doc, wanted);
}

void RemovePDFXVersion(PDFDoc& doc) {
  const PDFObj info = doc.GetInfo();
  info.DictRemove("GTS_PDFXVersion"_pdf);
  info.DictRemove("GTS_PDFXConformance"_pdf);
  doc.GetMetadata(false);
  BVXMPPacket* const packet = doc.GetMetadataPacket();
  if (!packet) return;
  // Other properties may stand in the same group.
  packet->RemoveProperties("pdfx");
  packet->RemoveProperties("pdfxid");
}

}  // namespace

PDFObj PDFEmbeddedProfiles::Find(const BVProfileSpec& profile) const {
  // That of the output intent is no file that could be compared.
  const auto isComparable = [](const BVProfileSpec& spec) {
    return spec.HasProfile() || !(spec.GetPath() == kOutputIntent);
  };
  for (const Entry& entry : entries_) {
    if (entry.profile.IsSame(profile)) return entry.space;
  }
  for (const Entry& entry : entries_) {
    if (!isComparable(profile) || !isComparable(entry.profile)) continue;
    BVProfileSpec a = profile, b = entry.profile;
    const BVPtr<BVICCProfile> wanted = a.GetProfile(), known = b.GetProfile();
    if (wanted && known && IsSameProfile(wanted.Get(), known.Get(), kSameContents))
      return entry.space;
  }
  return PDFObj();
}

PDFObj PDFEmbeddedProfiles::Embed(BVProfileSpec& profile, u32 colorType, bool force) {
  if (!profile.IsDefined()) return PDFObj();
  const bool isWanted =
      processor_.IsOptionSet("EmbedDstProfile") && processor_.IsOptionSet("PDFTagData");
  if (!force && !isWanted) return PDFObj();
  const PDFObj known = Find(profile);
  if (!known.IsNull()) return Serves(known, colorType) ? known : PDFObj();

  PDFObj space;
  if (profile.GetPath() == kOutputIntent) {
    space = WrapOutputIntentProfile(*processor_.GetDoc());
  } else {
    const bool isNew = !profile.HasProfile();
    const BVString name = profile.GetProfile()->GetName();
    if (isNew) processor_.AddConversionInfo("AddedICCProfile," + name);
    space = CreatePDFICCBasedColorSpace(*processor_.GetDoc(), profile, colorType);
  }
  if (!space.IsNull()) entries_.Add({profile, space});
  return space;
}

// Output intents

PDFObj PDFEmbeddedProfiles::FindIntentProfile(i32 mode) const {
  PDFDoc& doc = *processor_.GetDoc();
  const BVString wanted = processor_.GetOptions().GetString("PDFXOutputIntentProfile");
  if (mode == kOutputIntentOfObject) {
    const i32 number = wanted.ToInt();
    return number > 0 ? doc.MakeRef(static_cast<u32>(number)) : PDFObj();
  }
  BVProfileSpec profile;
  if (mode == kOutputIntentOfFile) profile = MakeProfileSpec(wanted);
  if (mode == kOutputIntentOfDestination && processor_.GetColorMatcher()) {
    profile = processor_.GetColorMatcher()->GetDstProfile();
  }
  if (!profile.IsDefined()) return PDFObj();
  const PDFObj embedded = GetStream(Find(profile));
  return embedded.IsNull() ? MakeOutputIntentProfile(&doc, profile) : embedded;
}

PDFObj PDFEmbeddedProfiles::MakeIntent(const PDFObj& profile, bool isReference) const {
  const BVDataBase& options = processor_.GetOptions();
  const PDFObj intent = PDFObj::NewDict();
  const auto set = [&](PDFAtom key, const char* option, const char* defaultValue) {
    const BVString text = options.GetString(option, defaultValue);
    const bool isNeeded = *defaultValue != 0;
    if (isNeeded || !text.IsEmpty()) intent.DictSet(key, PDFObj::NewString(text));
  };
  intent.DictSet("Type"_pdf, "OutputIntent"_pdf);
  intent.DictSet("S"_pdf, "GTS_PDFX"_pdf);
  set("OutputConditionIdentifier"_pdf, "PDFXOutputConditionIdentifier", "Custom");
  set("OutputCondition"_pdf, "PDFXOutputCondition", "Custom");
  set("Info"_pdf, "PDFXInfo", "");
  set("RegistryName"_pdf, "PDFXRegistryName", "");
  intent.DictSet(isReference ? "DestOutputProfileRef"_pdf : "DestOutputProfile"_pdf, profile);
  return intent;
}

void PDFEmbeddedProfiles::SetOutputIntent() {
  i32 mode = processor_.GetOptions().GetInt("PDFXOutputIntent", kOutputIntentOfDestination);
  if (mode == kOutputIntentKept) return;
  if (!processor_.IsOptionSet("EmbedDstProfile")) mode = kOutputIntentRemoved;
  PDFDoc& doc = *processor_.GetDoc();
  const PDFObj root = doc.GetRoot();
  const bool hadIntents = !root.DictGet("OutputIntents"_pdf).IsNull();
  root.DictRemove("OutputIntents"_pdf);
  if (mode == kOutputIntentRemoved) {
    RemovePDFXVersion(doc);
    if (!hadIntents) return;
    processor_.GetLogStream().Printf("OutputIntents array removed.\n");
    return processor_.AddConversionInfo("RemovedOutputIntent");
  }

  const PDFObj profile = FindIntentProfile(mode);
  if (profile.IsNull()) return;
  const bool isReference = profile.GetType() == PDFObj::kDict && profile.DictHas("URLs"_pdf);
  const PDFObj intent = MakeIntent(profile, isReference);
  const PDFObj intents = PDFObj::NewArray(1);
  intents.ArrayAppend(intent);
  root.DictSet("OutputIntents"_pdf, intents);
  UpdatePDFXVersion(doc, isReference);
  processor_.AddConversionInfo((hadIntents ? "ReplacedOutputIntent," : "SetOutputIntent,") +
                               processor_.GetOptions().GetString("PDFXInfo"));
}
