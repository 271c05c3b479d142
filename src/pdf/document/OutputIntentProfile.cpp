// The profile that goes into a new output intent.
#include "base/core/MD5.h"
#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "base/platform/System.h"
#include "color/space/Colors.h"
#include "icc/profile/ProfileInks.h"
#include "icc/tag/ICCColorTags.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr u64 kMaxProfile = u64{1} << 30;

// The file as it is, or else the profile in memory.
void GetBytes(const BVProfileSpec& spec, BVICCProfile& profile, BVBuffer& bytes) {
  // An existing file gives its bytes unchanged, so that the embedded profile and its checksum
  // agree with it. Only a profile without a file is written out anew.
  if (BVSystem::FileExists(spec)) {
    BVFile file(spec, BVFile::kRead);
    ReadAll(&file, bytes, kMaxProfile);
  } else {
    profile.Write(&bytes);
  }
}

// Digest and version are raw bytes of any value, so they are set as bytes and not converted as
// text would be.
PDFObj NewHexString(PDFDoc* doc, const u8* bytes, i32 count) {
  const PDFObj text = doc->NewStringBytes(false, BVArray<u8>(bytes, count));
  text.SetHexString(true);
  return text;
}

// How documents with more than four inks name their profile, with the profile in an attached file.
PDFObj MakeReference(PDFDoc* doc, const BVProfileSpec& spec, const BVICCProfile& profile,
                     const PDFObj& embeddedFile, const BVBuffer& bytes) {
  // The parts are nested: the result holds "URLs", an array with the file specification, whose
  // "EF" holds the stream under "F".
  const PDFObj files = doc->NewDict(false), file = doc->NewDict(true);
  files.DictSet("F"_pdf, embeddedFile);
  file.DictSet("Type"_pdf, "Filespec"_pdf);
  const BVString fileName = BVFileSpec(spec).GetName();
  file.DictSet("F"_pdf, doc->NewString(false, fileName.IsEmpty() ? profile.GetName() : fileName));
  file.DictSet("EF"_pdf, files);
  const PDFObj places = doc->NewArray(false, 1);
  places.ArrayAppend(file);

  u8 digest[16];
  MD5Context context;
  MD5Init(context);
  // The digest is taken over the same bytes that went into the stream, before its filters.
  MD5Update(context, bytes.GetData(), bytes.GetSize());
  MD5Final(digest, context);
  const u32 version = profile.GetHeader().version;
  // The highest byte comes first, whatever the order of the machine: 0x04200000 becomes 04 20 00
  // 00.
  const u8 versionBytes[] = {static_cast<u8>(version >> 24), static_cast<u8>(version >> 16),
                             static_cast<u8>(version >> 8), static_cast<u8>(version)};

  const PDFObj result = doc->NewDict(false);
  result.DictSet("ProfileName"_pdf, doc->NewString(false, profile.GetName()));
  result.DictSet("CheckSum"_pdf, NewHexString(doc, digest, sizeof digest));
  result.DictSet("ProfileCS"_pdf,
                 doc->NewString(false, BVColors::GetTypeName(profile.GetColorSpace())));
  result.DictSet("ICCVersion"_pdf, NewHexString(doc, versionBytes, sizeof versionBytes));
  result.DictSet("URLs"_pdf, places);
  const auto* const inks = BVCast<BVColorantTableTag>(profile.FindTag(FourCC("clrt")));
  // A profile need not name its inks, and then the reference goes without a "ColorantTable".
  if (!inks) return result;
  const PDFObj names = doc->NewArray(false, inks->GetCount());
  for (i32 i = 0; i < inks->GetCount(); ++i) {
    names.ArrayAppend(doc->InternName(GetProfileInkName(profile, i, false)));
  }
  result.DictSet("ColorantTable"_pdf, names);
  return result;
}

}  // namespace

// Gives a stream for gray, RGB and CMYK, and a dictionary that refers to an attached file for the
// types with n colours. An undefined profile or another colour space gives null, before anything
// is added to the document.
PDFObj MakeOutputIntentProfile(PDFDoc* doc, BVProfileSpec spec) {
  if (!doc) BVRaise(BVError::ArgErr, "PDFTools", 946);
  if (!spec.IsDefined()) return PDFObj();
  const BVPtr<BVICCProfile> profile = spec.GetProfile();
  const u32 type = profile->GetColorSpace();
  const bool isPlain = type == kColorCMYK || type == kColorRGB || type == kColorGray;
  if (!isPlain && !BVColors::IsNColorType(type)) return PDFObj();

  BVBuffer bytes;
  GetBytes(spec, *profile, bytes);
  const PDFObj stream = NewPDFStreamObject(doc, bytes.GetData(), bytes.GetSize(), true);
  // The stream is made by now, and the reference takes it as the attached file; "N" is set only
  // for plain profiles.
  if (!isPlain) return MakeReference(doc, spec, *profile, stream, bytes);
  // The number of channels: 1 for gray, 3 for RGB, 4 for CMYK.
  stream.DictSet("N"_pdf, BVColors::GetChannelCount(type));
  return stream;
}
