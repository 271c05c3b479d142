// Presets for device links: built-in ones, those of users, and those that travel with a file from
// elsewhere.
#include <algorithm>

#include "base/core/Date.h"
#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/io/File.h"
#include "base/platform/System.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/inverse/AutoSeparation.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "link/DeviceLinkParams.h"
#include "link/ExceptionFlags.h"
#include "match/TrivoCMM.h"
#include "match/TrivoPresets.h"
#include "profiler/calc/Profiler.h"

namespace {

constexpr const char* kLinkPresets = "ProfilingPresets";
constexpr const char* kInkPresets = "InkSavePresets";
constexpr const char* kDefaultPresets = "TrivoCMMTDefaultPresets";
constexpr i32 kProcessInksOnly = 3;  // as "MultiColorMode"

[[noreturn]] void RaiseNotFound(const BVString& text, i32 line) {
  BVRaise(BVError::NotFound, "BVTrivoCMM", line, text.CStr());
}

BVPresetCondition Equals(const char* key, const BVString& value) {
  return {BVPresetCondition::kEqual, key, value};
}

// Presets for n colours may name the type or stand for all of them.
BVPresetCondition MatchType(const char* key, u32 type) {
  const BVString name = BVColors::GetTypeName(type);
  return BVColors::IsNColorType(type)
             ? BVPresetCondition{BVPresetCondition::kOneOf, key, name + ";xCLR"}
             : Equals(key, name);
}

bool IsBookkeeping(const BVString& key) {
  return key.IsEmpty() || key.GetAt(0) == '_' || key.GetAt(0) == '.';
}

bool HasAllOf(const BVDataBase& a, const BVDataBase& b) {
  for (i32 i = 0; i < b.GetCount(); ++i) {
    const BVString key = b.GetKeyAt(i);
    if (!IsBookkeeping(key) && !(a.GetString(key) == b.GetValueAt(i))) return false;
  }
  return true;
}

// Those that are lighter than the paper, as a mask. Pictures are printed over them.
u32 FindWhiteInks(BVTrafo& press) {
  const u32 type = press.GetSrcType();
  const auto getLight = [&](const BVVector& inks) {
    return ConvertColor(kColorLab, press.Apply(inks))[0];
  };
  const double paper = getLight(BVColors::GetWhite(type));
  u32 found = 0;
  for (i32 i = 0; i < std::min(press.GetSrcDim(), 32); ++i) {
    if (getLight(BVColors::GetChannelDisplayColor(type, i)) > paper) found |= 1u << i;
  }
  return found;
}

// How the inks beside CMYK come in, where the preset has no choice of its own.
//
// Who had dark inks share their tones with lighter ones in the profile of a press wants these
// printed. Nothing else tells: a light black looks as silver does.
//
// Inks such as orange, green and violet take over from the process inks in straight lines: pastel
// colours of light keep more of their chroma than by the power curves of the presets, and a search
// for each colour leaves holes in the plates of deep ones. Other inks need these, and what
// overprints CMYK is nearer with them.
void ChooseInkGeneration(const BVICCProfile& destination, bool isFromLight, BVDataBase& settings) {
  using Generation = BVMultiColorGeneration;
  constexpr const char *kGeneration = "MultiColorGeneration",
                       *kSplitting = "MultiColorInkSplitting";
  constexpr i32 kCleanGrays = 5;  // keeps dots of green out of light ones
  const u32 type = destination.GetColorSpace();
  const BVString usual = settings.GetString(kGeneration);
  if (!BVColors::IsNColorType(type) || BVColors::GetChannelCount(type) <= 4 ||
      !(usual.IsEmpty() || usual.ToInt() == i32{Generation::kPowerCurves})) {
    return;
  }
  const BVPtr<BVDataBase> own = GetProfileSettings(destination);
  if (own->GetInt(kSplitting) != 0 && own->GetInt(kGeneration) >= i32{Generation::kCircles}) {
    for (const char* key : {kGeneration, kSplitting}) settings.SetInt(key, own->GetInt(key));
    return;
  }
  const BVPtr<BVTrafo> colors = destination.GetForwardTrafo(kIntentRelative);
  if (!isFromLight || !colors) return;
  BVTrafoList press{BVNew<BVDefaultColorTrafo>(type, type)};
  press.Append(NewInkOrder(FindPressInks(destination)));
  press.Append(colors);
  Generation inks(Generation::kStraight);
  inks.SetChannelsActive(~FindWhiteInks(press));
  inks.Calc(&press);
  if (!inks.SuitsAllInks(&press)) return;
  settings.SetInt(kGeneration, Generation::kStraight);
  settings.SetInt("MultiColorStart", kCleanGrays);
}

// Presets name the most of each ink in the order of CMYK.
void PutInksInPlace(const BVICCProfile& press, BVDataBase& settings) {
  const BVPtr<BVChannelOrderTrafo> order = NewInkOrder(FindPressInks(press));
  if (!order) return;
  const BVString text = settings.GetString("InkMax");
  BVVector inks;
  inks.FromText(text);
  inks.SetDim(BVColors::GetChannelCount(press.GetColorSpace()));
  settings.SetString("InkMax", BVColors::ColorToString(order->Apply(inks), "%3.0f ") +
                                   GetBlackPointModeName(GetBlackPointMode(text, kBlackPointAuto)));
}

}  // namespace

BVTrivoCMM::PresetNames BVTrivoCMM::InitPresets(const BVDataBase* settings,
                                                const BVString& cacheFolder, bool useExternalFile,
                                                const BVString& externalFile, u32 externalFolder) {
  PresetNames names;
  BVDataBase builtIn;
  BuildTrivoPresets(builtIn);
  usesExternalFile_ = useExternalFile;
  linkPresets_.Init(kLinkPresets, builtIn, true);
  inkPresets_.Init(kInkPresets, builtIn, true);
  defaultPresets_.Init(kDefaultPresets, builtIn, false);
  methods_.Init("TrivoLinkMethods", builtIn, false);
  if (useExternalFile) {
    const BVDataBase none;
    externalLinkPresets_.Init(kLinkPresets, none, true, externalFile, externalFolder);
    externalInkPresets_.Init(kInkPresets, none, true, externalFile, externalFolder);
    CopyPresets(externalLinkPresets_, linkPresets_, kDifferent, names);
    CopyPresets(externalInkPresets_, inkPresets_, kDifferent, names);
  }
  // Those of an earlier start, with other settings, are over.
  assignments_.RemoveAll();
  usesAssignments_ = calculatesLinks_ = true;
  LoadProfileAssignments(settings, false);
  cacheFolder_ = cacheFolder.IsEmpty() ? BVString("DLCache4") : cacheFolder;
  return names;
}

BVTrivoCMM::PresetNames BVTrivoCMM::WriteBackExternalPresets() {
  PresetNames names;
  if (usesExternalFile_) {
    CopyPresets(linkPresets_, externalLinkPresets_, kModified, names);
    CopyPresets(inkPresets_, externalInkPresets_, kModified, names);
  }
  return names;
}

// From elsewhere only what is shared comes in, and only where it differs; back go the presets that
// are marked as modified.
bool BVTrivoCMM::CopyPresets(BVPresetCategory& source, BVPresetCategory& target, CopyMode mode,
                             PresetNames& names) {
  bool hasCopied = false;
  for (i32 i = 0; i < source.GetPresetCount(); ++i) {
    BVDataBase preset;
    source.GetPresetData(i, preset);
    if (mode == kDifferent && !preset.GetBool("Shared")) continue;
    const BVString name = preset.GetString("Name");
    i32 to = target.FindMatchingPreset({Equals("Name", name),
                                        Equals("SrcType", preset.GetString("SrcType")),
                                        Equals("DstType", preset.GetString("DstType"))});
    if (mode == kModified) {
      const bool isModified = preset.GetString("_Modified").ToBool();
      if (preset.HasKey("_Modified")) source.GetPresetDataBase(i)->Remove("_Modified");
      preset.Remove("_Modified");
      if (!isModified) continue;
    } else if (to >= 0) {
      BVDataBase there;
      target.GetPresetData(to, there);
      if (HasAllOf(there, preset) && HasAllOf(preset, there)) continue;
    }
    if (to < 0) {
      target.SelectPreset(BVPresetCategory::MakeUniqueKey(name));
      to = target.GetCurrentPosition();
    }
    if (target.GetPresetString(to, "ReadOnly").ToBool()) {
      names.refused.Add(name);
      continue;
    }
    BVDebug::Printf(BVDebug::kGeneral, "COPY TRIVOLINK PRESET: %s %s --> %s", name.CStr(),
                    source.GetPresetFileSpec().GetName().CStr(),
                    target.GetPresetFileSpec().GetName().CStr());
    target.SetPresetData(to, preset);
    names.copied.Add(name);
    hasCopied = true;
  }
  if (hasCopied) target.Save(BVPresetCategory::kPruneReadOnly);
  return hasCopied;
}

BVKey<const char*> BVTrivoCMM::GetPresetKeyForSrcType(u32 srcType) {
  switch (srcType) {
    case kColorCMYK:
      return key::TrivoLinkPresetCMYK;
    case kColorGray:
      return key::TrivoLinkPresetGRAY;
    case kColorRGB:
      return key::TrivoLinkPresetRGB;
    default:
      break;
  }
  if (!BVColors::IsNColorType(srcType)) BVRaise(BVError::ArgErr, "BVTrivoCMM", __LINE__);
  return key::TrivoLinkPresetMC;
}

u32 BVTrivoCMM::GetPresetType(const BVICCProfile& press) {
  const u32 type = press.GetColorSpace();
  if (type != kColor4CLR) return type;
  return FindPressInks(press).HasCMYK() ? u32{kColorCMYK} : type;
}

BVPreset::Filter BVTrivoCMM::MakeDstTypeFilter(u32 dstType) {
  return {MatchType("DstType", dstType ? dstType : kColorCMYK)};
}

BVString BVTrivoCMM::GetTrivoLinkPresetName(const BVDataBase* options, u32 srcType,
                                            u32 dstType) const {
  const BVString method = GetSetting(options, key::TrivoLinkMethod);
  const BVKey<const char*> key = GetPresetKeyForSrcType(srcType);
  if (method == "SaveInk" || method == "TACReduction" || method == "Custom") {
    return GetSetting(options, key);
  }
  BVPreset::Filter filter = MakeDstTypeFilter(dstType);
  filter.Add(Equals("Name", method));
  const i32 position = methods_.FindMatchingPreset(filter);
  if (position < 0) RaiseNotFound("Method Not found: " + method, __LINE__);
  return methods_.GetPresetString(position, key);
}

i32 BVTrivoCMM::FindDefaultPreset(const BVICCProfile& source, const BVICCProfile& destination,
                                  u32 intent, u32 linkType) const {
  BVArray<BVString> keys{"SrcType", "DstType", "Rendering"};
  BVArray<BVString> values{BVColors::GetTypeName(source.GetColorSpace()),
                           BVColors::GetTypeName(GetPresetType(destination)),
                           BVString::Format("%u", intent)};
  if (linkType) {
    keys.Add("TrivoCMMType");
    values.Add(BVString::Format("%u", linkType));
  }
  return defaultPresets_.FindPresetByValues(keys, values, false);
}

bool BVTrivoCMM::WantsPureBlack(const BVProfileChain& chain, i32 step) const {
  const BVProfileChain::Step& from = chain.steps.GetAt(step);
  if (from.linkType == BVProfileChain::kNoLink) return false;
  const BVString name = GetStepPreset(chain, step);
  const BVPresetCategory& presets = name.IsEmpty() ? defaultPresets_ : linkPresets_;
  const i32 position =
      name.IsEmpty() ? FindDefaultPreset(*from.profile, *chain.steps.GetAt(step + 1).profile,
                                         from.intent, from.linkType)
                     : presets.FindMatchingPreset({Equals("Shared", "1"), Equals("Name", name)});
  if (position < 0) return false;
  const i32 flags = presets.GetPresetString(position, "DLExceptions").ToInt();
  return (flags & i32{BVExceptionFlags::PureBlack | BVExceptionFlags::AutoOn}) != 0;
}

void BVTrivoCMM::GetTrivoLinkSettings(const BVProfileChain& chain, i32 step, const BVString& preset,
                                      BVDataBase& settings) {
  const BVProfileChain::Step& from = chain.steps.GetAt(step);
  const BVICCProfile &source = *from.profile, &destination = *chain.steps.GetAt(step + 1).profile;
  const auto useDefault = [&](u32 linkType) {
    const i32 position = FindDefaultPreset(source, destination, from.intent, linkType);
    if (position >= 0) defaultPresets_.GetPresetData(position, settings);
  };
  const bool isLight = source.GetColorSpace() == kColorRGB;
  BVDataBase chosen;
  const auto exportChosen = [&](const BVICCProfile& press) {
    const bool isForCMYK = chosen.GetString("DstType") == "CMYK";
    if (isForCMYK && GetPresetType(press) == kColorCMYK) {
      chosen.SetInt("MultiColorMode", kProcessInksOnly);
    }
    ExportLinkSettings(chosen, GetProfileFileSpec(&source), GetProfileFileSpec(&press),
                       "DeviceLinkProfileSettings", settings);
    if (isForCMYK) PutInksInPlace(press, settings);
  };
  // Links would take two or three inks for some of CMY, and print gray with all of them.
  constexpr i32 kLeastInks = 4;
  const u32 type = destination.GetColorSpace();
  const bool fromGrayToInks = source.GetColorSpace() == kColorGray && BVColors::IsNColorType(type);
  if (fromGrayToInks && BVColors::GetChannelCount(type) < kLeastInks) return;
  if (from.linkType != BVProfileChain::kPresetLink) {
    useDefault(from.linkType);
    if (settings.GetCount() > 0) ChooseInkGeneration(destination, isLight, settings);
    // The defaults know CMYK only. Without a link gray text would be printed with all inks.
    if (settings.GetCount() == 0 && fromGrayToInks && FindPressInks(destination).black >= 0) {
      const i32 position =
          linkPresets_.FindMatchingPreset({Equals("Name", "Gray-to-Multicolor-keepGray")});
      if (position < 0) return;
      linkPresets_.GetPresetData(position, chosen);
      exportChosen(destination);
    }
    return;
  }

  const BVString method = GetSetting(chain.options, key::TrivoLinkMethod);
  const BVPreset::Filter isShared{Equals("Shared", "1"), Equals("Name", preset)};
  if (method == "SaveInk") {
    const i32 position = inkPresets_.FindMatchingPreset(isShared);
    if (position < 0) return useDefault(BVProfileChain::kAutomaticLink);
    inkPresets_.GetPresetData(position, chosen);
    ExportLinkSettings(chosen, GetProfileFileSpec(&source), BVFileSpec(), "SaveInkProfileSettings",
                       settings);
  } else if (method == "TACReduction") {
    const i32 position = linkPresets_.FindMatchingPreset({Equals("Name", method)});
    if (position < 0) RaiseNotFound("Preset not found: TACReduction", __LINE__);
    const BVString total = GetSetting(chain.options, key::TrivoLinkTAC);
    if (total.IsEmpty()) RaiseNotFound("TAC not specified", __LINE__);
    linkPresets_.GetPresetData(position, chosen);
    chosen.Remove("ReadOnly");
    chosen.SetString("InkTotal", total);
    exportChosen(source);
    if (GetPresetType(source) != kColorCMYK && BVColors::IsNColorType(source.GetColorSpace())) {
      // Other inks keep their part, as nothing separates anew.
      settings.SetInt("DLType", kLinkOptimizeCMYK);
      settings.Remove("MultiColorGeneration");
    }
  } else {
    if (preset.IsEmpty()) RaiseNotFound("Preset not specified", __LINE__);
    const i32 position = linkPresets_.FindMatchingPreset(isShared);
    if (position < 0) RaiseNotFound("Preset not found: " + preset, __LINE__);
    linkPresets_.GetPresetData(position, chosen);
    exportChosen(destination);
    ChooseInkGeneration(destination, isLight && chosen.GetBool("ReadOnly"), settings);
  }
  settings.SetString("_PresetInfo", chosen.GetString("_PresetInfo", chosen.GetString("Name")));
  settings.SetString("ProfileSize", chosen.GetString("ProfileSize", "2"));
}

// The profiler knows what a preset means: it takes the preset and answers its own options.
void BVTrivoCMM::ExportLinkSettings(const BVDataBase& preset, const BVFileSpec& source,
                                    const BVFileSpec& destination, const char* settingsOption,
                                    BVDataBase& settings) const {
  BVTNRProfiler profiler;
  if (source.HasName()) profiler.SetOption("SrcProfile", source.GetPath());
  if (destination.HasName()) profiler.SetOption("DstProfile", destination.GetPath());
  const i32 code = profiler.SetOption(settingsOption, preset.ToText());
  if (code != 0) BVRaise(code, "BVTrivoCMM", __LINE__, preset.GetString("Name").CStr());
  settings = profiler.GetOptions();
}

BVArray<BVString> BVTrivoCMM::ListPresets(u32 srcType, u32 dstType, bool forSavingInk,
                                          bool withBuiltIn) const {
  const BVPresetCategory& presets = forSavingInk ? inkPresets_ : linkPresets_;
  BVPreset::Filter filter{Equals("Shared", "1"), MatchType("SrcType", srcType),
                          MatchType("DstType", dstType)};
  if (!withBuiltIn) filter.Add({BVPresetCondition::kNotEqual, "ReadOnly", "1"});
  BVArray<BVString> names;
  bool wasBuiltIn = false;
  for (const i32 position : presets.FindMatchingPresets(filter)) {
    const bool isBuiltIn = presets.GetPresetString(position, "ReadOnly") == "1";
    if (wasBuiltIn && !isBuiltIn) names.Add("----");
    names.Add(presets.GetPresetString(position, "Name"));
    wasBuiltIn = isBuiltIn;
  }
  return names;
}

void BVTrivoCMM::LoadProfileAssignments(const BVDataBase* settings, bool merge) {
  if (!settings) return;
  usesAssignments_ = settings->GetBool("UseAssignedProfiles", usesAssignments_);
  calculatesLinks_ = settings->GetBool("CalcProfiles", calculatesLinks_);
  const BVDataBase* const records = settings->FindSubDataBase("Assignments");
  if (!records) return;
  for (i32 i = 0; i < records->GetCount(); ++i) {
    const BVDataBase* const record = records->GetSubDataBaseAt(i);
    if (!record) continue;
    const BVProfileAssignment assignment{record->GetString("Src"),     record->GetString("Dst"),
                                         record->GetString("DL"),      record->GetString("SrcDesc"),
                                         record->GetString("DstDesc"), record->GetInt("RI", -1),
                                         record->GetInt("Type", -1)};
    i32 at = 0;
    while (merge && at < assignments_.GetCount()) {
      const BVProfileAssignment& known = assignments_.GetAt(at);
      if (known.src == assignment.src && known.dst == assignment.dst && known.ri == assignment.ri &&
          known.type == assignment.type) {
        break;
      }
      ++at;
    }
    if (merge && at < assignments_.GetCount()) {
      assignments_[at] = assignment;
    } else {
      assignments_.Add(assignment);
    }
  }
  // A listed profile knows its description best.
  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  const auto refresh = [&profiles](const BVString& path, BVString& description) {
    const BVMutexLock hold = profiles.Hold();
    const i32 index = profiles.FindByName(path);
    if (index >= 0) description = profiles.GetDescription(index).TrimChars();
  };
  for (i32 i = 0; i < assignments_.GetCount(); ++i) {
    BVProfileAssignment& assignment = assignments_[i];
    refresh(assignment.src, assignment.srcDesc);
    refresh(assignment.dst, assignment.dstDesc);
  }
}
