// Device links between two profiles: assigned ones, and those that the profiler calculates. These
// are kept in a folder that all programs on the machine share; a file's name tells the pair and its
// settings, so a link is calculated once.
#include <atomic>
#include <memory>
#include <vector>

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/core/MD5.h"
#include "base/core/Progress.h"
#include "base/core/Version.h"
#include "base/io/File.h"
#include "base/io/OldFiles.h"
#include "base/platform/Locks.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"
#include "base/settings/Report.h"
#include "base/settings/ReportWarning.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "device/profile/SaveProfile.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "match/ProfileNames.h"
#include "match/TrivoCMM.h"
#include "profiler/calc/Profiler.h"

namespace {

constexpr i32 kLinkVersion = 6;  // of the way they are kept; the name tells which build made one
constexpr i32 kLongestPath = 256;
// Links of profiles that came with a document may never be asked for again. They are tidied away at
// the first calculation of a program, and then now and again.
constexpr u64 kMostBytesKept = u64{1} << 30;
constexpr u32 kCalculationsBetweenTidying = 64;
constexpr const char* kVersionKey = "TrivoCMMVersion";

// What a user sees of long work, while it lasts.
class StatusText {
 public:
  StatusText(BVProgress* progress, const char* text) : progress_(progress) {
    if (progress) progress->SetStatusText(text);
  }
  ~StatusText() {
    if (progress_) progress_->SetStatusText("");
  }
  StatusText(const StatusText&) = delete;
  StatusText& operator=(const StatusText&) = delete;

 private:
  BVProgress* progress_;
};

// Of all programs one calculates a link; the others wait for its file, and can be cancelled. A
// thread that calculates one doesn't wait for another: the job's progress function asks for that,
// and the calculation it would wait for may be the thread's own.
class LinkLock {
 public:
  LinkLock(const BVString& name, BVProgress* progress)
      : lock_(BVThreads::NewNamedSemaphore(name, 1)) {
    constexpr u32 kPause = 100;
    isHeld_ = lock_ && BVThreads::WaitForObject(lock_.get(), 0);
    if (lock_ && !isHeld_) BVDebug::Printf(BVDebug::kTrivoLink, "waiting for %s", name.CStr());
    while (lock_ && !isHeld_ && calculations_ == 0) {
      if (progress) progress->SetProgress(-1);
      isHeld_ = BVThreads::WaitForObject(lock_.get(), kPause);
    }
    ++calculations_;
  }
  ~LinkLock() {
    --calculations_;
    if (isHeld_) BVThreads::ReleaseSemaphore(lock_.get());
  }
  LinkLock(const LinkLock&) = delete;
  LinkLock& operator=(const LinkLock&) = delete;

 private:
  struct Closer {
    void operator()(BVWaitObject* lock) const { BVThreads::CloseHandle(lock); }
  };
  static inline thread_local i32 calculations_ = 0;
  std::unique_ptr<BVWaitObject, Closer> lock_;
  bool isHeld_ = false;
};

bool HasPreset(const BVProfileChain& chain, i32 step) {
  return chain.steps.GetAt(step).linkType == BVProfileChain::kPresetLink && chain.options;
}

BVString GetMethod(const BVProfileChain& chain, i32 step) {
  return HasPreset(chain, step) ? GetSetting(chain.options, key::TrivoLinkMethod) : BVString();
}

// Of the two profiles, whose names may belong to others as well, or to what they were before
// somebody calculated them anew, of the build that calculates the link, and of all settings that
// change it; what the file's name tells or what only describes the link is left out.
BVString HashLink(const BVString& sourceID, const BVString& destinationID,
                  const BVDataBase& settings, bool nameTellsIntent) {
  static const BVArray<BVString> kLeftOut{"SrcProfile",        "DstProfile",
                                          "Creator",           "Copyright",
                                          "DLExceptions-Auto", "DLOptimizeExceptions-Auto"};
  MD5Context context;
  MD5Init(context);
  const auto add = [&context](const BVString& text) {
    const i32 length = text.GetLength();  // or two texts could share their letters in another way
    MD5Update(context, &length, sizeof length);
    MD5Update(context, text.CStr(), static_cast<size_t>(text.GetLength()));
  };
  add(sourceID);
  add(destinationID);
  for (i32 i = 0; i < settings.GetCount(); ++i) {
    if (kLeftOut.Find(settings.GetKeyAt(i)) >= 0) continue;
    if (nameTellsIntent && settings.GetKeyAt(i) == "Rendering") continue;
    add(settings.GetKeyAt(i));
    add(settings.GetValueAt(i));
  }
  static const BVString kBuild = platform::GetBuildID().c_str();
  add(kVersionText);
  add(kBuild);
  u8 digest[16];
  MD5Final(digest, context);
  BVString text;
  text.SetHexBytes(digest, sizeof digest);
  return text.ToUpper();
}

// Links put gray into black ink, wherever that stands, and know none of presses without.
bool SuitsLinks(const BVICCProfile& profile) {
  const u32 type = profile.GetColorSpace();
  return !BVColors::IsNColorType(type) || BVColors::GetChannelCount(type) < 4 ||
         FindPressInks(profile).black >= 0;
}

BVString GetNameForFile(const BVICCProfile& profile) {
  const BVString name = GetTrimmedName(profile);
  return name.RemoveSuffix(".icc", true).RemoveSuffix(".icm", true);
}

// The digest at the end stays: it alone tells profiles of one name apart.
void ShortenLongFileName(BVFileSpec& file) {
  const i32 tooMany = file.GetPath().GetLength() - kLongestPath;
  if (tooMany < 0) return;
  const BVString name = file.GetName();
  const i32 end = name.ReverseFind('_');
  file.SetName(name.Mid(0, std::max(end - tooMany, 0)) + name.Mid(end));
}

BVPtr<BVICCProfile> ReadLink(const BVFileSpec& file) {
  const BVPtr<BVICCProfile> link = BVNew<BVICCProfile>();
  link->ReadFile(file);
  return link;
}

// Null for a pair that has no file yet, and for one that an older version wrote or that is damaged:
// its link is calculated anew.
BVPtr<BVICCProfile> ReadCachedLink(const BVFileSpec& file, u32 srcType, u32 dstType) {
  if (!BVSystem::FileExists(file)) {
    BVDebug::Printf(BVDebug::kTrivoLink, "Profile does not yet exist: %s", file.GetPath().CStr());
    return nullptr;
  }
  const BVErrorProbe quiet;
  try {
    const BVPtr<BVICCProfile> link = ReadLink(file);
    const i32 version = GetProfileSettings(*link)->GetInt(kVersionKey);
    const bool fits = link->GetDeviceClass() == FourCC("link") &&
                      link->GetColorSpace() == srcType && link->GetPCS() == dstType;
    if (version >= kLinkVersion && fits) {
      MarkFileUsed(file);
      return link;
    }
    BVDebug::Printf(BVDebug::kTrivoLink,
                    "Profile is out of date: version = %d, required version: %d", version,
                    kLinkVersion);
  } catch (const BVError& error) {
    if (error.GetCode() == BVError::MemFullErr) throw;
    BVDebug::Printf(BVDebug::kTrivoLink, "Profile cannot be read: %s", error.GetText());
  }
  return nullptr;
}

void SetOptions(BVTNRProfiler& profiler, const BVDataBase& settings) {
  for (i32 i = 0; i < settings.GetCount(); ++i) {
    profiler.SetOption(settings.GetKeyAt(i), settings.GetValueAt(i));
  }
}

void ReportLink(BVReport* report, const BVICCProfile& source, const BVICCProfile& destination,
                const BVString& how) {
  if (!report) return;
  report->AddToList("TrivoLink",
                    source.GetName() + " --> " + destination.GetName() + " (" + how + ")");
}

}  // namespace

// The files of profiles stay while one of these lives; the last one takes them along.
class BVTrivoCMM::ProfileFilesUse {
 public:
  explicit ProfileFilesUse(BVTrivoCMM& selector) : selector_(selector) {
    const BVLock lock(selector_.filesMutex_);
    ++selector_.profileFilesUses_;
  }
  ~ProfileFilesUse() {
    const BVLock lock(selector_.filesMutex_);
    if (--selector_.profileFilesUses_ == 0) selector_.profileFiles_ = nullptr;
  }
  ProfileFilesUse(const ProfileFilesUse&) = delete;
  ProfileFilesUse& operator=(const ProfileFilesUse&) = delete;

 private:
  BVTrivoCMM& selector_;
};

BVFileSpec BVTrivoCMM::FindAssignedLink(const BVICCProfile& source, const BVICCProfile& destination,
                                        u32 intent, u32 use) const {
  if (!usesAssignments_) return BVFileSpec();
  const BVString srcName = GetTrimmedName(source), dstName = GetTrimmedName(destination);
  const auto fits = [](i32 assigned, u32 wanted) {
    return assigned == -1 || static_cast<u32>(assigned) == wanted;
  };
  for (const BVProfileAssignment& assignment : assignments_) {
    if (fits(assignment.ri, intent) && (use == 0xFFFFFFFF || fits(assignment.type, use)) &&
        IsSameDescription(assignment.srcDesc, srcName) &&
        IsSameDescription(assignment.dstDesc, dstName)) {
      return BVProfileListMgr::GetInstance().ResolveFileSpec(BVFileSpec(assignment.dl));
    }
  }
  return BVFileSpec();
}

BVPtr<BVICCProfile> BVTrivoCMM::ReadAssignedLink(const BVFileSpec& file, const BVICCProfile& source,
                                                 const BVICCProfile& destination,
                                                 BVReport* report) const {
  BVPtr<BVICCProfile> link;
  try {
    link = ReadLink(file);
  } catch (const BVError&) {
    BVRaise(BVError::AssignedProfileNotFound, "BVTrivoCMM", __LINE__, file.GetName().CStr());
  }
  if (link->GetColorSpace() != source.GetColorSpace() ||
      link->GetPCS() != destination.GetColorSpace()) {
    if (report) report->AddToList("Warning", "ProfileAssignmentIgnored");
    return nullptr;
  }
  ReportLink(report, source, destination, link->GetName());
  return link;
}

BVString BVTrivoCMM::GetStepPreset(const BVProfileChain& chain, i32 step) const {
  const BVString method = GetMethod(chain, step);
  if (!HasPreset(chain, step) || method == "TACReduction") return BVString();
  // Hosts name their own presets by the colour spaces of profiles.
  const auto getType = [&](i32 i) {
    const BVICCProfile& press = *chain.steps.GetAt(i).profile;
    return method == "Custom" ? press.GetColorSpace() : GetPresetType(press);
  };
  return GetTrivoLinkPresetName(chain.options, getType(step), getType(step + 1));
}

BVPtr<BVICCProfile> BVTrivoCMM::GetTrivoLink(const BVProfileChain& chain, i32 step,
                                             bool mayBeAssigned, bool mayCalculate) {
  const BVICCProfile &source = *chain.steps.GetAt(step).profile,
                     &destination = *chain.steps.GetAt(step + 1).profile;
  if (mayBeAssigned) {
    const BVFileSpec file =
        FindAssignedLink(source, destination, chain.steps.GetAt(step).intent, chain.use);
    if (file.HasName()) return ReadAssignedLink(file, source, destination, chain.report);
  }
  if (!mayCalculate) return nullptr;

  const ProfileFilesUse profileFiles(*this);
  const BVString method = GetMethod(chain, step), preset = GetStepPreset(chain, step);
  BVDataBase settings;
  GetTrivoLinkSettings(chain, step, preset, settings);
  // Some pairs have no default settings. They take the way through the connection space.
  if (settings.GetCount() == 0 || !SuitsLinks(source) || !SuitsLinks(destination)) {
    if (method == "SaveInk") ReportWarning("NoInkSaving", chain.options, chain.report);
    return nullptr;
  }
  CompleteLinkSettings(chain, step, settings);
  const BVFileSpec file = GetLinkCacheFileSpec(chain, step, preset, settings);

  // Colours of displays are mapped and searched the same way, whichever display it is. What links
  // between inks make for their destination depends on both sides.
  BVSharedLinkParts parts;
  if (source.GetColorSpace() == kColorRGB && destination.GetColorSpace() != kColorRGB) {
    parts = GetLinkParts(chain.steps.GetAt(step + 1).profile, settings);
  }
  const auto report = [&] {
    const BVString how = method == "TACReduction"
                             ? method + " " + GetSetting(chain.options, key::TrivoLinkTAC) + "%"
                             : preset;
    ReportLink(chain.report, source, destination,
               HasPreset(chain, step) ? how : BVString("automatic"));
  };
  if (chain.hasDraft && !BVSystem::FileExists(file)) {
    BVTNRProfiler profiler;
    SetOptions(profiler, settings);
    // Profiles that bear one name would count as the same one, files do not.
    if (!(source.GetName() == destination.GetName())) {
      profiler.SetOptionProfile("SrcProfile", chain.steps.GetAt(step).profile.Get());
      profiler.SetOptionProfile("DstProfile", chain.steps.GetAt(step + 1).profile.Get());
    }
    profiler.SetLinkParts(parts);
    if (const BVPtr<BVICCProfile> draft = profiler.NewLinkOnDemand()) {
      *chain.hasDraft = true;
      report();
      return draft;
    }
  }

  const LinkLock lock("SEM_" + file.GetBaseName(), chain.progress);
  BVPtr<BVICCProfile> link =
      ReadCachedLink(file, source.GetColorSpace(), destination.GetColorSpace());
  if (!link) {
    link = CalcTrivoLink(settings, file, parts, chain.progress);
    static std::atomic<u32> calculations{0};
    if (calculations++ % kCalculationsBetweenTidying == 0) {
      LimitFolder(GetLinkCacheFolder(), kMostBytesKept);
    }
  }
  report();
  return link;
}

void BVTrivoCMM::CompleteLinkSettings(const BVProfileChain& chain, i32 step, BVDataBase& settings) {
  const BVProfileChain::Step &from = chain.steps.GetAt(step), &to = chain.steps.GetAt(step + 1);
  const BVFileSpec source = GetProfileFileSpec(from.profile.Get()),
                   destination = GetProfileFileSpec(to.profile.Get());
  if (from.linkType == BVProfileChain::kAutomaticLink &&
      settings.GetString("InkMax").Find("Profile") >= 0) {
    double total = 0;
    to.profile->CalcDeviceBlack(kIntentPerceptual, &total);
    settings.SetInt("InkTotal", static_cast<i32>(total + 0.5));
  }
  // Exceptions find inks by their places among those of CMYK. Between presses of two or three other
  // inks and those of more they would leave out black, and take orange for cyan.
  const u32 srcType = from.profile->GetColorSpace(), dstType = to.profile->GetColorSpace();
  const auto hasFewInks = [](u32 type) {
    return BVColors::IsNColorType(type) && BVColors::GetChannelCount(type) < 4;
  };
  if (hasFewInks(srcType) || (hasFewInks(dstType) && BVColors::IsNColorType(srcType))) {
    for (const char* key : {"DLExceptions", "DLOptimizeExceptions"}) settings.SetInt(key, 0);
  }
  settings.SetInt(kVersionKey, kLinkVersion);
  for (const auto& [key, global] :
       {std::pair{"Copyright", "ProfileCopyright"}, std::pair{"Creator", "ProfileCreator"}}) {
    const BVString text = BVGlobalSettings::GetString(global);
    if (!text.IsEmpty()) settings.SetString(key, text);
  }
  settings.SetString("ProfileType", "DeviceLink");
  const BVString method = GetMethod(chain, step);
  if (!(method == "SaveInk") && !(method == "TACReduction")) {
    settings.SetInt("Rendering", static_cast<i32>(from.intent));
    settings.SetInt("PerceptualCompression2", static_cast<i32>(from.intent));
    settings.SetString("PerceptualCompressionMergeFactor", "0");
  }
  settings.SetString("SrcProfile", source.GetPath());
  settings.SetString("DstProfile", destination.GetPath());
}

// Most links lead to the destination of the one before, and large profiles take long to digest.
BVString BVTrivoCMM::GetDestinationID(const BVPtr<BVICCProfile>& destination) const {
  const BVLock lock(partsMutex_);
  if (lastDestination_ != destination) {
    lastDestinationID_ = GetProfileIDText(*destination);
    lastDestination_ = destination;
  }
  return lastDestinationID_;
}

// Those that another link has made, when it had the same destination and the same settings but for
// the source.
BVSharedLinkParts BVTrivoCMM::GetLinkParts(const BVPtr<BVICCProfile>& destination,
                                           const BVDataBase& settings) {
  constexpr i32 kMostKept = 8;
  BVString key = GetDestinationID(destination);
  for (i32 i = 0; i < settings.GetCount(); ++i) {
    const BVString name = settings.GetKeyAt(i);
    if (name == "SrcProfile" || name == "DstProfile") continue;
    key += "\n" + name + "=" + settings.GetValueAt(i);
  }
  const BVLock lock(partsMutex_);
  for (const KnownParts& known : parts_) {
    if (known.key == key) return known.parts;
  }
  if (parts_.GetCount() >= kMostKept) parts_.RemoveAt(0);
  parts_.Add({key, {BVNew<BVLinkParts>(), BVNew<BVLinkParts>()}});
  return parts_.Last().parts;
}

// A full disk, or a folder that this user may not write, costs time but no conversion.
BVPtr<BVICCProfile> BVTrivoCMM::CalcTrivoLink(const BVDataBase& settings, const BVFileSpec& file,
                                              const BVSharedLinkParts& parts,
                                              BVProgress* progress) const {
  const StatusText status(progress, "TrivoLink calculation");
  BVDebug::Printf(BVDebug::kTrivoLink, "CREATING DEVICELINK PROFILE: %s", file.GetPath().CStr());
  BVTNRProfiler profiler;
  SetOptions(profiler, settings);
  profiler.SetLinkParts(parts);
  profiler.CalcProfile(progress);
  BVICCProfile result = profiler.GetResult();
  // Either way the link has the numbers of a file, as every later use of it.
  try {
    SaveProfile(result, file, 0);
    return ReadLink(file);
  } catch (const BVError& error) {
    BVDebug::Printf(BVDebug::kTrivoLink, "Profile cannot be kept: %s", error.GetText());
  }
  BVBuffer bytes;
  result.Write(&bytes);
  bytes.Seek(0, BVStream::kFromStart);
  const BVPtr<BVICCProfile> link = BVNew<BVICCProfile>();
  link->Read(&bytes);
  return link;
}

BVFileSpec BVTrivoCMM::GetLinkCacheFolder() const {
  BVFileSpec folder;
  folder.SetSpecialFolder(BVFileSpec::kSharedFolder);
  folder.SetFolder(folder.GetFolder() + cacheFolder_ + "/");
  return folder;
}

BVFileSpec BVTrivoCMM::GetLinkCacheFileSpec(const BVProfileChain& chain, i32 step,
                                            const BVString& preset,
                                            const BVDataBase& settings) const {
  const BVICCProfile &source = *chain.steps.GetAt(step).profile,
                     &destination = *chain.steps.GetAt(step + 1).profile;
  const BVString method = GetMethod(chain, step);
  BVString name = GetNameForFile(source);
  // Many documents carry different profiles under this one name.
  if (name == "Extracted from PDF") name += "_" + GetProfileIDText(source);
  const bool hasIntent = !(method == "TACReduction") && !(method == "SaveInk");
  if (method == "TACReduction") {
    name += "_" + GetSetting(chain.options, key::TrivoLinkTAC);
  } else if (hasIntent) {
    name +=
        "_" + GetNameForFile(destination) + BVString::Format("_%u", chain.steps.GetAt(step).intent);
  }
  if (!preset.IsEmpty()) name += "_" + preset;
  name +=
      "_" + HashLink(GetProfileIDText(source),
                     GetDestinationID(chain.steps.GetAt(step + 1).profile), settings, hasIntent);

  BVFileSpec file = GetLinkCacheFolder();
  if (!method.IsEmpty()) file.SetFolder(file.GetFolder() + BVFileSpec::MakeFileName(method) + "/");
  file.SetName(BVFileSpec::MakeFileName(name + ".icc"));
  file.SetFileKind(BVFileSpec::kProfile);
  ShortenLongFileName(file);
  try {
    BVSystem::CreateDirectories(BVFileSpec(file.GetFolder()));
  } catch (const BVError&) {
    // Logged. A link that cannot be kept is calculated again when it is needed again.
  }
  return file;
}
