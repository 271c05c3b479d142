/*
 * Finds the output intent for PDF/X in a document and turns it into a profile. An embedded stream
 * goes first, then a file that the intent refers to, and only without either of them an installed
 * profile that the condition identifier names. Data taken from the document or a referred file are
 * read with an upper limit on their bytes. Installed profiles come from one shared list, which is
 * held for as long as an index into it is in use. The comparison at the end reads the profile of a
 * PDF or image and stores a message only where it differs from the wanted one.
 */
#include "pdf/document/OutputIntents.h"

#include <algorithm>
#include <cstring>

#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "base/platform/System.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"
#include "device/profile/DefaultProfiles.h"
#include "icc/profile/ProfileListMgr.h"
#include "image/codec/PixMapCodecs.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/Marks.h"
#include "pdf/document/PageTree.h"
#include "pdf/document/Values.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/StreamFiles.h"

namespace {

// A missing entry and one of the wrong type both give an empty string, so callers need no check of
// their own.
BVString GetText(const PDFObj& value) {
  return value.GetType() == PDFObj::kString ? value.GetString() : BVString();
}

// A printing profile made from the characterization of that name, or an empty spec.
BVFileSpec FindListedProfile(const BVString& identifier) {
  if (identifier.IsEmpty()) return BVFileSpec();
  BVProfileListMgr& list = BVProfileListMgr::GetInstance();
  // Held from the update until the file spec is taken, so that the count and the indices belong to
  // the same state of the list.
  const BVMutexLock hold = list.Hold();
  const i32 count = list.Update();
  for (i32 i = 0; i < count; ++i) {
    // Profiles of other colour spaces may carry the same characterization, and are passed over.
    // The first match in list order wins.
    if (list.GetHeader(i).colorSpace == kColorCMYK &&
        list.GetCharacterizationName(i) == identifier) {
      return list.GetFileSpec(i);
    }
  }
  return BVFileSpec();
}

// An installed profile of the name, whatever folder the document puts in front.
BVPtr<BVStream> OpenInstalledProfile(const PDFObj& fileSpec) {
  BVProfileListMgr& list = BVProfileListMgr::GetInstance();
  for (const PDFAtom key : {"F"_pdf, "DOS"_pdf, "Unix"_pdf}) {
    const BVString path = GetText(fileSpec.DictGet(key));
    i32 start = path.GetLength();
    while (start > 0 && !std::strchr("/\\:", path.GetAt(start - 1))) --start;
    const BVString name = path.Mid(start);
    const BVMutexLock hold = list.Hold();
    const i32 index = name.IsEmpty() || list.Update() == 0 ? -1 : list.FindByName(name);
    if (index >= 0) return BVNew<BVFile>(list.GetFileSpec(index), BVFile::kRead);
  }
  return nullptr;
}

BVPtr<BVICCProfile> ReadProfile(BVBuffer& bytes) {
  // The buffer has just been filled, so reading has to go back to its start.
  bytes.Seek(0, BVStream::kFromStart);
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->Read(&bytes);
  return profile;
}

// For each place, what the document itself gives goes before an installed profile of that name.
// The first stream that opens ends the search, even if it turns out later to hold no profile.
BVPtr<BVStream> OpenReferencedProfile(const PDFObj& reference) {
  const PDFObj places = reference.DictGet("URLs"_pdf);
  if (places.GetType() != PDFObj::kArray) return nullptr;
  for (i32 i = 0; i < places.ArraySize(); ++i) {
    const PDFObj& place = places.ArrayAt(i);
    if (place.GetType() != PDFObj::kDict) continue;
    if (const BVPtr<BVStream> data = OpenPDFFileSpecStream(place)) return data;
    if (const BVPtr<BVStream> data = OpenInstalledProfile(place)) return data;
  }
  return nullptr;
}

// A listed profile may be named without its folder; null for none.
BVPtr<BVICCProfile> FindProfile(const BVString& path) {
  // Built-in profiles take precedence over listed ones, and these over a plain path.
  if (const BVPtr<BVICCProfile> builtIn = GetDefaultProfile(path)) return builtIn;
  BVProfileSpec profile{BVFileSpec(path)};
  {
    BVProfileListMgr& list = BVProfileListMgr::GetInstance();
    const BVMutexLock hold = list.Hold();
    const i32 index = path.IsEmpty() ? -1 : list.FindByName(path);
    // A hit replaces the bare name by the full location. Without one, the path stands as it was
    // given, and the check for the file decides.
    if (index >= 0) profile = BVProfileSpec(list.GetFileSpec(index));
  }
  return BVSystem::FileExists(profile) ? profile.GetProfile() : nullptr;
}

// A document in a file, which stays open as long as it does.
void OpenDocument(PDFDoc& doc, const BVFileSpec& file, const BVString& passwords = BVString()) {
  doc.SetPasswords(passwords);
  // External names in the document are resolved against this folder when a profile is looked for
  // later.
  doc.SetExternalDataFolder(file.GetFolder());
  doc.OpenForgiving(BVNew<BVFile>(file, BVFile::kRead));
}

}  // namespace

bool IsPDFXOutputIntent(const PDFObj& value) {
  if (value.GetType() != PDFObj::kDict || !value.DictGet("S"_pdf).IsName("GTS_PDFX"_pdf)) {
    return false;
  }
  const PDFObj& type = value.DictGet("Type"_pdf);
  return type.IsNull() || type.IsName("OutputIntent"_pdf);
}

PDFObj FindPDFXOutputIntent(const PDFObj& holder) {
  const PDFObj intents = holder.DictGet("OutputIntents"_pdf);
  if (intents.GetType() != PDFObj::kArray) return PDFObj();
  // Keeps the first intent without "Type" as a fallback. One with "Type" is returned at once, even
  // if it comes later in the array.
  PDFObj found;
  for (i32 i = 0; i < intents.ArraySize(); ++i) {
    const PDFObj& intent = intents.ArrayAt(i);
    if (!IsPDFXOutputIntent(intent)) continue;
    if (!intent.DictGet("Type"_pdf).IsNull()) return intent;
    if (found.IsNull()) found = intent;
  }
  return found;
}

bool HasPagePDFXOutputIntents(PDFDoc* doc) {
  for (const PDFObj& page : GetPDFPages(doc)) {
    if (!FindPDFXOutputIntent(page).IsNull()) return true;
  }
  return false;
}

BVPtr<BVStream> OpenPDFFileSpecStream(const PDFObj& fileSpec) {
  // The owner supplies both the byte limit and the external folder, so an object outside a
  // document is an error here.
  PDFDoc* const doc = fileSpec.GetOwner();
  if (!doc) BVRaise(BVError::PtrInvalid, "PDFObj", 434);
  const PDFAtom kinds[] = {"F"_pdf, "DOS"_pdf, "Unix"_pdf};
  const PDFObj embedded = fileSpec.DictGet("EF"_pdf);
  if (embedded.GetType() == PDFObj::kDict) {
    for (const PDFAtom kind : kinds) {
      const PDFObj& file = embedded.DictGet(kind);
      // A key with another kind of value is skipped: in <</F 5/Unix 3 0 R>> the data come from
      // "Unix".
      if (file.GetType() != PDFObj::kStream) continue;
      const BVPtr<BVBuffer> data = BVNew<BVBuffer>();
      ReadAll(file.OpenStream(PDFStream::kDecoded).Get(), *data, GetPDFProfileBudget(*doc));
      data->Seek(0, BVStream::kFromStart);
      return data;
    }
  }
  for (const PDFAtom kind : kinds) {
    const BVErrorProbe probe;
    try {
      return OpenPDFExternalFile(doc->GetExternalDataFolder(), GetText(fileSpec.DictGet(kind)));
    } catch (const BVError&) {
      // Another name may fit this system.
    }
  }
  return nullptr;
}

u64 GetPDFProfileBudget(const PDFDoc& doc) {
  // The fixed part leaves room for profiles in tiny documents, and the rest grows with the input.
  // The casts make the product 64 bits wide.
  return static_cast<u64>(kPDFFreeUnpacking) +
         static_cast<u64>(kPDFMaxUnpacking.Get()) * doc.GetInputSize();
}

BVPtr<BVICCProfile> ReadPDFProfile(const PDFObj& stream, u64& budget) {
  // One that the library has put there may be as large as it is.
  PDFDoc* const doc = stream.Resolve().GetOwner();
  // Only a stream reached through a reference has an entry to look up. If that one is marked as
  // changed, the profile is neither held to the budget nor taken from it.
  const bool isNew = doc && stream.GetOwnType() == PDFObj::kRef &&
                     doc->GetEntry(stream.GetObjNum()).flags & PDFXrefEntry::kChanged;
  const u64 most = static_cast<u64>(kPDFMaxDecodedBytes.Get());
  BVBuffer bytes;
  ReadAll(stream.OpenStream(PDFStream::kDecoded).Get(), bytes,
          isNew ? most : std::min(most, budget));
  // The read was limited to the budget at most, so this cannot wrap below zero.
  if (!isNew) budget -= bytes.GetSize();
  return ReadProfile(bytes);
}

BVProfileSpec GetPDFXOutputProfile(PDFDoc* doc, bool openListed, BVReport* report) {
  if (!doc) BVRaise(BVError::ArgErr, "PDFTools", __LINE__);
  const PDFObj root = doc->GetRoot();
  const PDFObj intent = root.GetType() == PDFObj::kDict ? FindPDFXOutputIntent(root) : PDFObj();
  if (intent.IsNull()) return BVProfileSpec();

  BVProfileSpec spec;
  bool hasData = false;
  const BVString identifier = GetText(intent.DictGet("OutputConditionIdentifier"_pdf));
  // Any step in here may fail on a damaged document. As hasData is set last, it stays false then,
  // and the half-filled spec is dropped below.
  const bool isReadable = TryPDFEntry([&] {
    BVPtr<BVStream> data;
    u64 budget = GetPDFProfileBudget(*doc);
    const PDFObj embedded = intent.DictGet("DestOutputProfile"_pdf);
    const PDFObj reference = intent.DictGet("DestOutputProfileRef"_pdf);
    const bool isListed = embedded.IsNull() && reference.IsNull();
    if (isListed) spec = BVProfileSpec(FindListedProfile(identifier));
    if (!embedded.IsNull()) spec.SetProfile(ReadPDFProfile(embedded, budget));
    if (embedded.IsNull() && !reference.IsNull()) data = OpenReferencedProfile(reference);
    // Without openListed, a listed profile remains a path only. The report then says "(not
    // found)", though the returned spec has a name and no warning is added.
    if (spec.HasName() && openListed) data = BVNew<BVFile>(spec, BVFile::kRead);
    if (data) {
      BVBuffer bytes;
      ReadAll(data.Get(), bytes, static_cast<u64>(kPDFMaxDecodedBytes.Get()));
      spec.SetProfile(ReadProfile(bytes));
    }
    hasData = data || !embedded.IsNull();
  });
  if (!isReadable) spec = BVProfileSpec();
  if (!hasData && !spec.HasName() && report) {
    report->AddToList("Warnings", "Profile for Output Condition \"" + identifier + "\" not found");
  }

  if (!report) return spec;
  CopyPDFEntryToReport(intent, "OutputConditionIdentifier"_pdf, "PDFX.OutputConditionIdentifier",
                       report);
  CopyPDFEntryToReport(intent, "OutputCondition"_pdf, "PDFX.OutputCondition", report);
  CopyPDFEntryToReport(intent, "Info"_pdf, "PDFX.Info", report);
  // Wherever hasData is true a profile has been set, so there is one to ask for its name.
  report->SetValue("PDFX.DestOutputProfile",
                   hasData ? spec.GetProfile()->GetName() : BVString("(not found)"));
  return spec;
}

BVProfileSpec ReadPDFXOutputProfile(const BVFileSpec& file, bool openListed, BVReport* report,
                                    const BVString& passwords) {
  PDFDoc doc;
  OpenDocument(doc, file, passwords);
  return GetPDFXOutputProfile(&doc, openListed, report);
}

bool IsPDFXWithOutputProfile(const BVFileSpec& file) {
  PDFDoc doc;
  OpenDocument(doc, file);
  if (GetPDFMarks(doc).x.IsEmpty()) return false;
  const PDFObj intents = doc.GetRoot().DictGet("OutputIntents"_pdf);
  if (intents.GetType() != PDFObj::kArray) return false;
  for (i32 i = 0; i < intents.ArraySize(); ++i) {
    const PDFObj& intent = intents.ArrayAt(i);
    // Any intent of the array may bring the profile, not just the one that FindPDFXOutputIntent
    // would choose. Its presence is enough; the data are not read.
    if (IsPDFXOutputIntent(intent) && !intent.DictGet("DestOutputProfile"_pdf).IsNull()) {
      return true;
    }
  }
  return false;
}

void VerifyOutputProfiles(const BVFileSpec& file, const BVDataBase& expected, BVDataBase& result,
                          const BVString& passwords) {
  const u32 kind = file.GetFileKind();
  const bool isPDF = kind == BVFileSpec::kPDF;
  const bool isImage =
      kind == BVFileSpec::kPhotoshop || kind == BVFileSpec::kJPEG || kind == BVFileSpec::kTIFF;
  const char* const key = isPDF ? "OutputIntent" : "EmbeddedProfile";
  if (!(isPDF || isImage) || !expected.HasKey(key)) return;

  const BVPtr<BVICCProfile> wanted = FindProfile(expected.GetString(key));
  // Stays empty when the expected profile cannot be found. A missing profile is then no
  // difference, but one with a name still is.
  const BVString name = wanted ? wanted->GetName() : BVString();
  BVProfileSpec found;
  if (isPDF) {
    found = ReadPDFXOutputProfile(file, false, nullptr, passwords);
  } else {
    const BVPtr<BVPixMap> image = NewPixMapForFile(file);
    if (!image) BVRaise(BVError::FormatErr, "PDFTools", 4402);
    image->Open(file);
    found = BVProfileSpec(BVPtr<BVICCProfile>(image->GetProfile(false), false));
    // Gray that stands for the black of a press cannot have the profile of that.
    const bool isGray = image->GetChannelCount() < 3;
    if (isGray && wanted && wanted->GetColorSpace() != kColorGray && !found.IsDefined()) return;
  }
  // A found spec with a path comes from the condition identifier alone, as listed profiles are not
  // opened here. It is accepted without comparing names.
  if (!found.IsDefined()) {
    if (!name.IsEmpty()) result.SetString(key, isPDF ? "No Output intent" : "No embedded profile");
  } else if (!found.HasName() && !(found.GetProfile()->GetName() == name)) {
    result.SetString(key, BVString(isPDF ? "Output intent: " : "Embedded profile: ") +
                              found.GetProfile()->GetName());
  }
}
