/*
 * Turns ICC profiles into PDF colour spaces and renames or describes the inks of spaces that
 * exist. A DeviceN space is written from a transform to Lab, chosen by the kind of profile, and
 * from ink names; an ICCBased one embeds the bytes of the profile. The other functions change
 * space arrays in place: entry 1 holds the name or names, and entry 4 of DeviceN the attributes
 * with their Colorants.
 */
#include "pdf/document/ProfileColorSpace.h"

#include "base/settings/Report.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/ProcessInkNames.h"
#include "device/ink/SubtractiveInkTrafo.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileSpec.h"
#include "icc/tag/ICCColorTags.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/SpotColorSpace.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr const char* kSource = "PDFProfileColorSpace";

bool IsLink(const BVICCProfile& profile) {
  return profile.GetDeviceClass() == FourCC("link");
}

// Whether the first four colorants are cyan, magenta, yellow and black.
bool BeginsWithProcessInks(const BVColorantTableTag& table) {
  // A shorter table is checked as far as it goes, so Cyan and Magenta alone pass, while Gold and
  // Blue fail at the first name.
  for (i32 i = 0; i < std::min(table.GetCount(), 4); ++i) {
    const BVString name = table.GetName(i);
    if (!IsProcessInkName(name, i) && !(name == BVColors::GetChannelName(kColorCMYK, i))) {
      return false;
    }
  }
  return true;
}

// What the colours look like that a device link ends in.
BVPtr<BVTrafo> NewLinkOutputTrafo(u32 type, const BVColorantTableTag* table) {
  const i32 channels = BVColors::GetChannelCount(type);
  if (!table || BeginsWithProcessInks(*table)) {
    const BVPtr<BVDefaultColorTrafo> trafo = BVNew<BVDefaultColorTrafo>(type, kColorLab);
    // Without a table the loop ends at once and the default colours stay. With one, its colours
    // replace the defaults for as many channels as both have.
    for (i32 i = 0; table && i < std::min(table->GetCount(), channels); ++i) {
      trafo->SetInkColor(i, table->GetColor(i, kColorLab));
    }
    return trafo;
  }
  const BVPtr<BVSubtractiveInkTrafo> inks = BVNew<BVSubtractiveInkTrafo>();
  // Other inks have no defaults to start from, so each one looks as its table entry says.
  for (i32 i = 0; i < channels; ++i) inks->AddInk(table->GetColor(i, kColorLab));
  return inks;
}

BVInkColorSpace GetInkNames(const BVICCProfile& profile, u32 type,
                            const BVColorantTableTag* table) {
  if (type == kColorCMY) return BVInkColorSpace::MakeForType(type);
  BVInkColorSpace inks;
  for (i32 i = 0; i < BVColors::GetChannelCount(type); ++i) {
    // Channels that the table does not reach are numbered from 1: two channels without a table
    // become "Channel 1" and "Channel 2".
    const bool isNamed = table && i < table->GetCount();
    inks.AddChannel(isNamed ? GetProfileInkName(profile, i, true)
                            : BVString::Format("Channel %d", i + 1));
  }
  return inks;
}

void RenameAt(const PDFObj& array, i32 index, PDFAtom oldName, PDFAtom newName) {
  if (array.ArrayAt(index).IsName(oldName)) array.ArraySet(index, newName);
}

bool IsSeparation(const PDFObj& space) {
  return space.GetType() == PDFObj::kArray && space.ArrayAt(0).IsName("Separation"_pdf);
}

void RenameInDeviceN(const PDFObj& space, PDFAtom oldName, PDFAtom newName) {
  const PDFObj& names = space.ArrayAt(1);
  for (i32 i = 0; i < names.ArraySize(); ++i) RenameAt(names, i, oldName, newName);
  // The attributes are an optional fifth entry. Without them the names above are all there is to
  // change.
  if (space.ArraySize() != 5 || space.ArrayAt(4).GetType() != PDFObj::kDict) return;
  const PDFObj& colorants = space.ArrayAt(4).DictGet("Colorants"_pdf);
  if (colorants.GetType() != PDFObj::kDict || !colorants.DictHas(oldName)) return;
  const PDFObj& colorant = colorants.DictGet(oldName);
  // The Separation of the ink repeats its name, which has to follow the key. The key is moved
  // last, as the entry was looked up under the old one.
  if (IsSeparation(colorant)) RenameAt(colorant, 1, oldName, newName);
  colorants.DictMoveEntry(oldName, newName, colorants);
}

}  // namespace

PDFObj CreatePDFProfileDeviceNColorSpace(BVProfileSpec& spec, PDFDoc& doc, BVReport* report) {
  if (!spec.IsDefined()) return {};
  const BVPtr<BVICCProfile> profile = spec.GetProfile();
  const bool isLink = IsLink(*profile);
  // A link holds the colours it ends in where other profiles have their connection space.
  const u32 type = isLink ? profile->GetPCS() : profile->GetColorSpace();
  const BVColorantTableTag* table = nullptr;
  BVPtr<BVTrafo> trafo;
  // Comes before the question for a link: CMY has fixed names, so a CMY link needs no table and
  // gets no warning.
  if (type == kColorCMY) {
    trafo = BVNew<BVDefaultColorTrafo>(type, kColorLab);
  } else if (isLink) {
    table = BVCast<BVColorantTableTag>(profile->FindTag(FourCC("clot")));
    trafo = NewLinkOutputTrafo(type, table);
    if (!table && report) report->AddToList("Warnings", "DeviceN information not found.");
  } else {
    table = BVCast<BVColorantTableTag>(profile->FindTag(FourCC("clrt")));
    // The nodes of a grid multiply with each channel: 3 steps make 19683 nodes for nine channels
    // but 59049 for ten, where 2 steps make 1024.
    const i32 grid = BVColors::GetChannelCount(type) <= 9 ? 3 : 2;
    trafo = profile->GetForwardTrafo(kIntentMinimumWhiteCompression, grid);
  }
  return WritePDFTintTransform(trafo.GetOrNull(), kColorLab, PDFObj(), doc,
                               MakePDFInkNames(GetInkNames(*profile, type, table), doc),
                               kTintAutomatic);
}

PDFObj CreatePDFICCBasedColorSpace(PDFDoc& doc, BVProfileSpec& spec, u32 wantedType) {
  if (!spec.IsDefined()) return {};
  const BVPtr<BVICCProfile> profile = spec.GetProfile();
  if (IsLink(*profile)) return {};
  const u32 type = profile->GetColorSpace();
  const PDFObj alternate = MakePDFDeviceColorSpace(type);
  // Refused before the stream is created, so that the document gets no stream that nothing uses. A
  // wanted type of 0 takes each type that has a device space.
  if (alternate.IsNull() || (wantedType && wantedType != type)) return {};
  BVBuffer data;
  profile->Write(&data);
  const PDFObj stream = NewPDFStreamObject(&doc, data.GetData(), data.GetSize(), true);
  // PDF requires N, and it must match the channels of the embedded profile. The alternate is for
  // readers that cannot use the profile.
  stream.DictSet("N"_pdf, BVColors::GetChannelCount(type));
  stream.DictSet("Alternate"_pdf, alternate);
  const PDFObj space = doc.NewArray(true, 2);
  space.ArrayAppend("ICCBased"_pdf);
  space.ArrayAppend(stream);
  return space;
}

PDFObj CreatePDFSpotColorSpaceWithoutTint(const BVInkColorSpace& inks, PDFDoc& doc) {
  return WritePDFTintTransform(nullptr, 0, PDFObj(), doc, MakePDFInkNames(inks, doc),
                               kTintAutomatic);
}

void AddPDFDeviceNColorants(const PDFObj& space, const BVInkColorSpace& inks,
                            const BVArray<BVVector>& values) {
  PDFDoc* const doc = space.GetOwner();
  // The new dictionaries belong to the document of the space, so an array without an owner is an
  // error.
  if (!doc) BVRaise(BVError::ArgErr, kSource, __LINE__);
  const PDFObj colorants = doc->NewDict(false), attributes = doc->NewDict(true);
  attributes.DictSet("Colorants"_pdf, colorants);
  // Takes the place of attributes that the space had; nothing of them is merged.
  space.ArraySet(4, attributes);
  for (i32 i = 0; i < inks.GetChannelCount(); ++i) {
    const BVString name = inks.GetChannelName(i);
    colorants.DictSet(doc->InternName(name),
                      CreatePDFSeparationColorSpace(name, values.GetAt(i), doc));
  }
}

bool RenamePDFColorant(PDFDoc& doc, const BVArray<PDFObj>& spaces, const BVString& oldName,
                       const BVString& newName) {
  const PDFAtom from = doc.InternName(oldName), to = doc.InternName(newName);
  bool isComplete = true;
  for (const PDFObj& space : spaces) {
    // Skips spaces that are mere names, such as DeviceRGB, and short arrays such as ICCBased with
    // its two entries.
    if (space.GetType() != PDFObj::kArray || space.ArraySize() <= 2) continue;
    if (IsSeparation(space)) {
      RenameAt(space, 1, from, to);
    } else if (space.ArrayAt(0).IsName("DeviceN"_pdf)) {
      const PDFObj& names = space.ArrayAt(1);
      if (names.ArrayFind(from) < 0) continue;
      const bool hasBoth = names.ArrayFind(to) >= 0;
      // The loop goes on after such a space, so the others are still renamed. A space with only
      // the new name was passed over above and does not count.
      if (hasBoth) isComplete = false;
      if (!hasBoth) RenameInDeviceN(space, from, to);
    }
  }
  return isComplete;
}
