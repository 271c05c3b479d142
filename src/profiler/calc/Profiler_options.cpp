// The options of a profiler: which there are, and where their values come from.
#include <cstring>

#include "base/core/Error.h"
#include "base/core/Mutex.h"
#include "color/space/Colors.h"
#include "icc/profile/ProfileSettings.h"
#include "profiler/calc/Profiler.h"

namespace {

constexpr char kSource[] = "BVTNRProfiler";
constexpr char kHandedOver[] = "BVICCProfileRef";  // the value of an option whose profile is here

constexpr const char* kOptionNames[] = {
    "ProfileSize",
    "ProfileType",
    "ProfileInfo",
    "SaveProfilerInfo",
    "SaveProfilerEvents",
    "Copyright",
    "Creator",
    "Manufacturer",
    "Flags",
    "Model",
    "Attributes0",
    "Attributes1",
    "SaveProfilerData",
    "Rendering",
    "InkMax",
    "InkTotal",
    "BlackTAC",
    "AdjustInkTotal",
    "InkTotalMinimum",
    "InkLimitChannel",
    "LinearizationMinSlope",
    "LinearizationMaxSlope",
    "LinearizationSmoothing",
    "LinearizationReduceGrayLimit",
    "InkLimitRGB",
    "InkLimitMode",
    "LinearizationType",
    "LinearizationTVI",
    "LinearizationTVI25",
    "LinearizationTVI75",
    "LinearizationTVIChannel0",
    "LinearizationTVIChannel1",
    "LinearizationTVIChannel2",
    "LinearizationTVIChannel3",
    "LinearizationTVIChannel4",
    "LinearizationTVIChannel5",
    "LinearizationTVIChannel6",
    "LinearizationTVIChannel7",
    "BlackGeneration",
    "BlackStart",
    "BlackWidth",
    "BrightenerCorrection",
    "MeasurementCorrection",
    "WhiteXYZCorrection",
    "MeasurementScaling",
    "MeasurementClipHighlights",
    "ClipMinInValues",
    "ClipMaxInValues",
    "ClipMinOutValues",
    "ClipMaxOutValues",
    "ClipInValuesMode",
    "ClipOutValuesMode",
    "PerceptualCompression",
    "PerceptualCompression2",
    "PerceptualChromaCompression",
    "ChromaCompression",
    "PerceptualCompressionMergeFactor",
    "SaturationCompression",
    "SaturationCompression2",
    "SaturationChromaCompression",
    "SaturationCompressionMergeFactor",
    "Rendering2",
    "RenderingMergeFactor",
    "LightnessCorrection",
    "PerceptualLightnessCorrection",
    "SaturationLightnessCorrection",
    "GrayCorrection",
    "PerceptualGrayCorrection",
    "SaturationGrayCorrection",
    "OOGMethod",
    "OOGMethod1",
    "OOGMethod2",
    "GridA2B0",
    "GridA2B1",
    "GridA2B2",
    "GridB2A0",
    "GridB2A1",
    "GridB2A2",
    "GridGamut",
    "MixInkMode",
    "MixInkOpacity",
    "MixInkCurveType",
    "MixInkCurveCorrection",
    "MixInkConversion",
    "MixInkOptimize",
    "MixInkRefWhite",
    "MergeMethod",
    "AdaptationType",
    "ColorSpaceXYZMatrix",
    "SrcIllumination",
    "DstIllumination",
    "SrcProfile",
    "DstProfile",
    "Dst2DstProfile",
    "AbstProfile",
    "RefProfile",
    "Src2DstProfile",
    "RefGamutProfile",
    "DLQuality",
    "DLType",
    "DLOptimizationLimit",
    "DLOptimizationMode",
    "OptimizationLimit",
    "OptimizationMode",
    "DLExceptions",
    "Exceptions",
    "DLExceptionList",
    "DLOptimizeExceptions",
    "DLExceptionRange",
    "DLReplaceCMY",
    "DLAddBlack",
    "DLAddCMY",
    "DLMergeProfile",
    "DLApplyInkSave",
    "DLBypassBlack",
    "DLSrcWhite",
    "DLSrcBlack",
    "DLOptimizeInkRange",
    "DLOptimizeInkRangeBorder",
    "DLOptimizeInkRangeClipping",
    "ProfileFormat",
    "ProfileEncoding",
    "DCSData",
    "PCSData",
    "DCSDataType",
    "PCSType",
    "InkSplitChannels",
    "InkSplitCurves",
    "InkSplitLinearization",
    "ColorSeparationLinearization",
    "MntrMode",
    "MntrCurve",
    "MntrWhite",
    "MntrLuminance",
    "MntrBrightness",
    "MntrBlackXYZ",
    "MntrID",
    "SaveProfiles",
    "Description",
    "ProfilerVersion",
    "SrcSpace",
    "MultiColorStart",
    "PreservePrimaries",
    "CalcProfileStatistic",
    "CalculateDCSMode",
    "ClipAbsTolerance",
    "ClipRelTolerance",
    "MaxChannels",
    "VariableChannels",
    "MultiColorGeneration",
    "MultiColorInkSplitting",
    "SmoothA2B0",
    "SmoothA2B1",
    "SmoothA2B2",
    "SmoothB2A0",
    "SmoothB2A1",
    "SmoothB2A2",
    "A2B0EditMode",
    "A2B1EditMode",
    "A2B2EditMode",
    "B2A0EditMode",
    "B2A1EditMode",
    "B2A2EditMode",
    "BPCCorrection",
    "PreferBlackTAC",
    "CorrectionOptions",
    "CorrectionTemperature",
    "CorrectionGreenPurple",
    "CorrectionRedHue",
    "CorrectionRedChroma",
    "CorrectionGreenHue",
    "CorrectionGreenChroma",
    "CorrectionBlueHue",
    "CorrectionBlueChroma",
    "MinPatchCount",
    "MaxPatchCount",
    "Order",
    "StripLength",
    "TestchartType",
    "ChannelOrder",
    "ChannelsActive",
    "WorkingSpace",
    "GetSeparationMode",
    "DeviceLinkProfileSettings",
    "SaveInkProfileSettings",
    "OutputProfileSettings",
};

constexpr const char* kProfileTypes[] = {
#define BV_PROFILE_TYPE(name, Calculate) name,
    BV_PROFILE_TYPES(BV_PROFILE_TYPE)
#undef BV_PROFILE_TYPE
};

constexpr const char* kProfileOptions[] = {
#define BV_PROFILE_OPTION(name) name,
    BV_PROFILE_OPTIONS(BV_PROFILE_OPTION)
#undef BV_PROFILE_OPTION
};

constexpr const char* kBlackGenerations[] = {
    "",          "Auto",       "UCR",          "GCR",  "GCR2", "GCRMax", "UCRSmooth",
    "GCRSmooth", "GCR2Smooth", "GCRMaxSmooth", "MinK", "MaxK", "MuchK",
};

// What options were called once.
struct OldName {
  const char *name, *now;
};
constexpr OldName kRenamedOptions[] = {
    {"Adaption", "Adaptation"},        {"AdaptionType", "AdaptationType"},
    {"DLSaveInk", "DLReplaceCMY"},     {"DLOptimizationMode", "OOGMethod"},
    {"OptimizationMode", "OOGMethod"}, {"DLOptimizationLimit", "OptimizationLimit"},
};

template <i32 count>
bool IsListed(const BVString& text, const char* const (&names)[count]) {
  for (const char* name : names) {
    if (text == name) return true;
  }
  return false;
}

BVString GetPresentName(const BVString& key) {
  for (const OldName& old : kRenamedOptions) {
    if (key == old.name) return old.now;
  }
  return key;
}

BVString GetPresentValue(const BVString& value) {
  return value == "Adaption" ? "Adaptation" : value;
}

// Settings that were stored long ago. Where they know both names the present one counts.
BVPtr<BVDataBase> NewWithPresentNames(const BVDataBase& stored) {
  BVPtr<BVDataBase> options = BVNew<BVDataBase>();
  for (i32 i = 0; i < stored.GetCount(); ++i) {
    const BVString key = stored.GetKeyAt(i), name = GetPresentName(key);
    if (!(name == key) && stored.FindKey(name) >= 0) continue;
    options->Append(name, GetPresentValue(stored.GetValueAt(i)),
                    BVPtr<BVDataBase>(stored.GetSubDataBaseAt(i), false));
  }
  return options;
}

bool IsKnownValue(const BVString& key, const BVString& value) {
  if (key == "ProfileType") return IsListed(value, kProfileTypes);
  if (key != "BlackGeneration") return true;
  return value.ToDouble() != 0 || value.Find("Profile") >= 0 || IsListed(value, kBlackGenerations);
}

struct LastError {
  BVMutex mutex;
  BVString text BV_GUARDED_BY(mutex);
};

LastError& GetLastError() {
  static LastError error;
  return error;
}

}  // namespace

BVString GetLastProfilerError() {
  const BVLock lock(GetLastError().mutex);
  return GetLastError().text;
}

void SetLastProfilerError(const BVError& error) {
  const BVLock lock(GetLastError().mutex);
  GetLastError().text = error.GetCodeName();
}

BVTNRProfiler::BVTNRProfiler() : result_(BVNew<BVICCProfile>()) {}

BVTNRProfiler::~BVTNRProfiler() = default;

i32 BVTNRProfiler::SetOption(const BVString& oldKey, const BVString& oldValue) {
  const BVString key = GetPresentName(oldKey);
  const BVString value = GetPresentValue(oldValue);
  const bool isChannel = key.Find("ChannelInfo") == 0 || key.Find("DstChannelInfo") == 0;
  const bool isKnown = isChannel || (IsListed(key, kOptionNames) && IsKnownValue(key, value));
  if (key == "DCSData" || key == "PCSData" || key == "RefProfile") mergedPress_ = nullptr;
  if (key.Find("ProfileSettings") >= 0) {
    SetProfileSettings(key, value);
  } else {
    settings_.options.SetString(key, value);
    NoteOption(key, value);
  }
  return isKnown ? 0 : BVError::ArgErr;
}

BVString BVTNRProfiler::GetOption(const BVString& key, const BVString& defaultValue,
                                  bool storeDefault) {
  if (key == "CalcBestMatch") {
    const BVString report = CalcBestMatch();
    NoteOption(key, report);
    return report;
  }
  BVString value = run_.options.GetOrAddString(key, defaultValue, storeDefault);
  // Hosts may ask for an option under the name that they set it by.
  if (value.IsEmpty() && key.Find("Optimization") >= 0 && !(GetPresentName(key) == key)) {
    value = run_.options.GetOrAddString(GetPresentName(key), defaultValue, storeDefault);
  }
  return value.IsEmpty() ? defaultValue : value;
}

BVPtr<BVICCProfile>* BVTNRProfiler::FindSlot(const BVString& key) {
  for (i32 i = 0; i < kSlotCount; ++i) {
    if (key == kProfileOptions[i]) return &slots_[i];
  }
  return nullptr;
}

i32 BVTNRProfiler::SetOptionProfile(const BVString& key, BVICCProfile* profile) {
  BVPtr<BVICCProfile>* slot = FindSlot(key);
  if (!slot)
    return BVError(BVError::ArgErr, "no option for a profile", kSource, __LINE__).GetCode();
  slot->Set(profile, false);
  SetOption(key, kHandedOver);
  return 0;
}

void BVTNRProfiler::SetData(const BVMatrix& device, const BVMatrix& measured) {
  mergedPress_ = nullptr;
  settings_.device = device;
  settings_.measured = measured;
  // Texts that were set before would count in place of these.
  if (device.GetCols() > 0) SetOption("DCSData", "");
  if (measured.GetCols() > 0) SetOption("PCSData", "");
}

void BVTNRProfiler::SetTrafo(BVTrafo* trafo) {
  mergedPress_ = nullptr;
  settings_.trafo.Set(trafo, false);
}

void BVTNRProfiler::MergeOptions(const BVDataBase& options) {
  settings_.options.Merge(&options);
  run_.options.Merge(&options);
}

void BVTNRProfiler::ImportOptions(const BVFileSpec& file) {
  if (!file.HasName()) return;
  BVPtr<BVDataBase> imported;
  if (file.DetectFileKind() == BVFileSpec::kProfile) {
    BVICCProfile profile;
    profile.ReadFile(file);
    ImportProfileSeparation(profile);
    imported = GetProfileSettings(profile);
    const struct {
      const char* key;
      u32 type;
    } kTypes[] = {{"SrcType", profile.GetColorSpace()}, {"DstType", profile.GetPCS()}};
    for (const auto& [key, type] : kTypes) {
      if (!imported->HasKey(key)) imported->SetString(key, BVColors::GetTypeName(type));
    }
  } else {
    imported = BVNew<BVDataBase>();
    imported->Load(file);
  }
  MergeOptions(*NewWithPresentNames(*imported));
  Log("ImportOptions()");
}
