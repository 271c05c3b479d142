// Chooses how the colours of one profile reach another: through a device link that is assigned to
// the pair, through one that the library's profiler calculates and keeps in a folder ("TrivoLink"),
// or through the connection space. The links' settings come from named presets, which users can add
// to.
//
// There is one selector for the process. It is set up before conversions begin; after that any
// thread may build transforms with it.
#pragma once

#include "base/core/Mutex.h"
#include "base/settings/ConfigurationKeys.h"
#include "base/settings/PresetCategory.h"
#include "icc/profile/ICCProfile.h"
#include "link/LinkParts.h"

class BVFileRemover;
class BVInkColorSpace;
class BVProgress;
class BVReport;
class BVSpotColorRulesLib;
class BVSpotColorsMgr;
class BVSpotMeasurement;
class BVTrafoList;
template <class T>
class BVLib;

struct BVProfileAssignment {
  BVString src, dst;  // paths
  BVString dl;        // of the device link
  BVString srcDesc, dstDesc;
  i32 ri = -1, type = -1;  // an intent and a use, or any
};

// The profiles that colours pass one after the other.
struct BVProfileChain {
  enum LinkTypes : u32 {
    kNoLink = 0,
    kAutomaticLink = 1,  // as all numbers without a name: with default settings for the number
    kPresetLink = 4,     // with the preset that the options name
  };
  struct Step {
    BVPtr<BVICCProfile> profile;
    u32 intent = 0, linkType = kNoLink;
  };

  BVArray<Step> steps;
  u32 srcType = 0;       // of the colours that come in; 0 for those of the first profile
  u32 use = 0xFFFFFFFF;  // that assignments are for; this one is any
  const BVDataBase* options = nullptr;
  BVReport* report = nullptr;
  BVProgress* progress = nullptr;
  // When it is there, links may be made that compute their tables on demand, for few colours. It is
  // set when there is one.
  bool* hasDraft = nullptr;
};

class BVTrivoCMM {
 public:
  static BVTrivoCMM* Get();

  BVTrivoCMM();
  ~BVTrivoCMM();
  BVTrivoCMM(const BVTrivoCMM&) = delete;
  BVTrivoCMM& operator=(const BVTrivoCMM&) = delete;

  // Transforms of the whole chain. Two profiles for the same device leave colours as they are.
  void AppendChainTrafos(BVTrafoList* list, const BVProfileChain& chain);

  // What converts the inks of a document, process colours included.
  struct SpotColors {
    const BVInkColorSpace* inks = nullptr;
    BVSpotColorsMgr* libraries = nullptr;  // null for those of the process
    const BVSpotColorRulesLib* rules = nullptr;
    BVLib<BVSpotMeasurement>* measurements = nullptr;  // may be null, as the next two
    BVPtr<BVICCProfile> document, destination;
    BVPtr<BVTrafo> process;   // converts the process colours; null: the chain does
    bool isInkAlone = false;  // nothing is ever printed beside the ink
  };
  BVPtr<BVTrafo> NewSpotColorTrafo(const BVProfileChain& chain, const SpotColors& colors);

  // Device links. The first answers null when the pair has none.
  BVPtr<BVICCProfile> GetTrivoLink(const BVProfileChain& chain, i32 step, bool mayBeAssigned,
                                   bool mayCalculate);
  BVFileSpec FindAssignedLink(const BVICCProfile& source, const BVICCProfile& destination,
                              u32 intent, u32 use) const;
  BVFileSpec GetLinkCacheFileSpec(const BVProfileChain& chain, i32 step, const BVString& preset,
                                  const BVDataBase& settings) const;
  // A file with the profile: its own, or a temporary one that goes with the calculation that needs
  // it, else with the selector.
  BVFileSpec GetProfileFileSpec(const BVICCProfile* profile);

  // Presets. The settings may be null. With an external file its presets are taken over at once,
  // and WriteBackExternalPresets brings back those that have changed.
  struct PresetNames {
    BVArray<BVString> copied, refused;
  };
  PresetNames InitPresets(const BVDataBase* settings, const BVString& cacheFolder,
                          bool useExternalFile = false, const BVString& externalFile = BVString(),
                          u32 externalFolder = BVFileSpec::kPlainDataFolder);
  PresetNames WriteBackExternalPresets();
  // A press that prints CMYK may have its inks in another order, and then another colour space.
  static u32 GetPresetType(const BVICCProfile& press);
  static BVKey<const char*> GetPresetKeyForSrcType(u32 srcType);
  static BVPreset::Filter MakeDstTypeFilter(u32 dstType);
  BVString GetTrivoLinkPresetName(const BVDataBase* options, u32 srcType, u32 dstType) const;
  void GetTrivoLinkSettings(const BVProfileChain& chain, i32 step, const BVString& preset,
                            BVDataBase& settings);
  // Whether a step's link is to print full black ink alone as such, at least where that does good.
  bool WantsPureBlack(const BVProfileChain& chain, i32 step) const;
  // "----" stands between built-in presets and those of users.
  BVArray<BVString> ListPresets(u32 srcType, u32 dstType, bool forSavingInk,
                                bool withBuiltIn) const;
  BVPresetCategory& GetLinkPresets() { return linkPresets_; }
  BVPresetCategory& GetInkSavePresets() { return inkPresets_; }
  BVPresetCategory& GetLinkMethods() { return methods_; }

  // Assignments.
  void LoadProfileAssignments(const BVDataBase* settings, bool merge);
  i32 GetAssignmentCount() const { return assignments_.GetCount(); }
  const BVProfileAssignment& GetAssignment(i32 index) const { return assignments_.GetAt(index); }

 private:
  enum CopyMode { kDifferent, kModified };
  static bool CopyPresets(BVPresetCategory& source, BVPresetCategory& target, CopyMode mode,
                          PresetNames& names);
  BVString GetStepPreset(const BVProfileChain& chain,
                         i32 step) const;  // empty for default settings
  i32 FindDefaultPreset(const BVICCProfile& source, const BVICCProfile& destination, u32 intent,
                        u32 linkType) const;
  void ExportLinkSettings(const BVDataBase& preset, const BVFileSpec& source,
                          const BVFileSpec& destination, const char* settingsOption,
                          BVDataBase& settings) const;
  void CompleteLinkSettings(const BVProfileChain& chain, i32 step, BVDataBase& settings);
  BVPtr<BVICCProfile> FindChainLink(const BVProfileChain& chain, i32 step, bool isSame);
  BVPtr<BVICCProfile> ReadAssignedLink(const BVFileSpec& file, const BVICCProfile& source,
                                       const BVICCProfile& destination, BVReport* report) const;
  BVPtr<BVICCProfile> CalcTrivoLink(const BVDataBase& settings, const BVFileSpec& file,
                                    const BVSharedLinkParts& parts, BVProgress* progress) const;
  BVSharedLinkParts GetLinkParts(const BVPtr<BVICCProfile>& destination,
                                 const BVDataBase& settings);
  BVString GetDestinationID(const BVPtr<BVICCProfile>& destination) const;
  BVFileSpec GetLinkCacheFolder() const;

  BVPresetCategory linkPresets_, inkPresets_, defaultPresets_, methods_;
  BVPresetCategory externalLinkPresets_, externalInkPresets_;
  bool usesExternalFile_ = false;
  BVArray<BVProfileAssignment> assignments_;
  bool usesAssignments_ = true, calculatesLinks_ = true;
  BVString cacheFolder_ = "DLCache4";
  class ProfileFilesUse;
  BVMutex filesMutex_;
  BVPtr<BVFileRemover> profileFiles_ BV_GUARDED_BY(filesMutex_);
  i32 profileFilesUses_ BV_GUARDED_BY(filesMutex_) = 0;
  // For the destinations of the latest calculated links.
  struct KnownParts {
    BVString key;
    BVSharedLinkParts parts;
  };
  mutable BVMutex partsMutex_;
  BVArray<KnownParts> parts_ BV_GUARDED_BY(partsMutex_);
  mutable BVPtr<BVICCProfile> lastDestination_ BV_GUARDED_BY(partsMutex_);
  mutable BVString lastDestinationID_ BV_GUARDED_BY(partsMutex_);
};
