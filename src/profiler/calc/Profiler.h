// Calculates profiles and device links of every kind. What to calculate is told by options, texts
// under names such as "ProfileType"; measurements, profiles and a transform may be handed over
// beside them. One profiler serves any number of calculations, and one thread at a time.
//
// Each calculation works with a record of its own (Run), which begins as a copy of what the host
// has set. What its steps change or find out ends with it: the next one makes what a new profiler
// with the same settings would make.
//
// A kind of profile is a row in BV_PROFILE_TYPES and an operation of that name. Its body stands in
// a file of its own.
#pragma once

#include "base/settings/EventLog.h"
#include "color/space/ColorTypes.h"
#include "device/profile/ICCProfilePrtr.h"
#include "link/LinkParts.h"

class BVChannelOrderTrafo;
class BVMergeInk2ColorTrafo;
class BVTrafoList;
struct BVPressInks;

// The value of "ProfileType" and the operation that makes such a profile.
#define BV_PROFILE_TYPES(X)                                        \
  X("Printer", CalcPrtrProfile)                                    \
  X("LinearizePrinter", CalcLinearizePrtrProfile)                  \
  X("MergePrinter", CalcMergePrtrProfile)                          \
  X("Input", CalcInputProfile)                                     \
  X("Monitor", CalcMntrProfile)                                    \
  X("Adaptation", CalcAdaptationProfile)                           \
  X("Correction", CalcCorrectionProfile)                           \
  X("DeviceLink", CalcDeviceLinkProfile)                           \
  X("DirectLink", CalcDirectLinkProfile)                           \
  X("OptimizeDeviceLink", CalcOptDeviceLinkProfile)                \
  X("OptimizeColors", CalcOptNamedColorProfile)                    \
  X("NamedColors", CalcNamedColorProfile)                          \
  X("TestchartColors", CalcTestchartColors)                        \
  X("MergeDeviceLink", CalcMergeDeviceLinkProfile)                 \
  X("InkLimitDeviceLink", CalcInkLimitDeviceLinkProfile)           \
  X("InkSplitDeviceLink", CalcInkSplitDeviceLinkProfile)           \
  X("LinearizationDeviceLink", CalcLinearizationDeviceLinkProfile) \
  X("PreviewProfile", CalcPreviewProfile)                          \
  X("ColorSeparation", CalcColorSeparationProfile)                 \
  X("EditProfile", CalcEditProfile)

// The options that take a profile in place of a path.
#define BV_PROFILE_OPTIONS(X) \
  X("SrcProfile")             \
  X("DstProfile")             \
  X("RefProfile")             \
  X("AbstProfile")            \
  X("Src2DstProfile")         \
  X("Dst2DstProfile")         \
  X("DLMergeProfile")         \
  X("RefGamutProfile")

class BVTNRProfiler {
 public:
  BVTNRProfiler();
  BVTNRProfiler(const BVTNRProfiler&) = delete;
  BVTNRProfiler& operator=(const BVTNRProfiler&) = delete;
  virtual ~BVTNRProfiler();

  // Options. An unknown name or value is stored as well, but answers 3 in place of 0. An empty
  // value counts as not set. What the last calculation found out, and the defaults that it took,
  // can be read like options, and are exported with them.
  i32 SetOption(const BVString& key, const BVString& value);
  BVString GetOption(const BVString& key, const BVString& defaultValue = BVString(),
                     bool storeDefault = false);
  i32 GetIntOption(const char* key, i32 defaultValue = 0) {
    return GetOption(key, BVString().FromInt(defaultValue)).ToInt();
  }
  double GetNumberOption(const char* key, const char* defaultValue = "0",
                         bool storeDefault = false) {
    return GetOption(key, defaultValue, storeDefault).ToDouble();
  }
  // Answers 3 for a key that is none of BV_PROFILE_OPTIONS. Null takes the profile away.
  i32 SetOptionProfile(const BVString& key, BVICCProfile* profile);
  void ImportOptions(const BVFileSpec& file);  // from a text, or from a profile
  void ExportOptions(const BVFileSpec& file) const { run_.options.Save(file); }
  const BVDataBase& GetOptions() const { return run_.options; }

  // Device values and measurements, a patch in each column. A transform from device values to
  // colours counts in place of them; null for none.
  void SetData(const BVMatrix& device, const BVMatrix& measured);
  void SetTrafo(BVTrafo* trafo);

  void CalcProfile(BVProgress* progress = nullptr);
  void SaveProfile(const BVFileSpec& file);  // the last result
  const BVICCProfile& GetResult() const { return *result_; }
  const BVEventLog& GetEvents() const { return events_; }

  // For device links whose options are all the same but the source; null for own ones.
  void SetLinkParts(const BVSharedLinkParts& parts) { linkParts_ = parts; }
  const BVSharedLinkParts& GetLinkParts() const { return linkParts_; }
  // The device link that CalcProfile would make, for colours of a few places only: its table is
  // computed on demand (AddLutTagOnDemand), with the same values. Null for a link that takes as
  // long this way.
  BVPtr<BVICCProfile> NewLinkOnDemand();

  // Each makes the result of one kind.
#define BV_PROFILE_TYPE(name, Calculate) virtual void Calculate(BVProgress* progress);
  BV_PROFILE_TYPES(BV_PROFILE_TYPE)
#undef BV_PROFILE_TYPE
  virtual void CalcPrtrTables(BVICCProfilePrtr& profile, BVProgress* progress);
  virtual void CalcMntrTables(BVICCProfile& profile, BVProgress* progress);
  virtual void CalcMixMergeDeviceLinkProfile(BVProgress* progress);  // with spot colours
  // Out of the transform alone; error 3 without.
  virtual void CalcAutoProfile(BVProgress* progress);

  // Steps that several kinds share.

  // Begins the record of a calculation. Measurements that options hold count in place of those that
  // were handed over.
  void PrepareData();
  // What this calculation finds out or does without, for its next steps and for hosts to read.
  void NoteOption(const BVString& key, const BVString& value) {
    run_.options.SetString(key, value);
  }
  // Header, texts and the measurements as the options want them.
  void SetHeaderAndTags(BVICCProfile& profile);
  enum MeasurementTags : u32 { kOwnData = 3, kProcessedData = 12 };
  // Stores a chart as the bits of "SaveProfilerData" ask for it, as far as they are in the mask.
  void SetMeasurementTags(BVICCProfile& profile, const BVMatrix& device, const BVMatrix& measured,
                          u32 mask);
  void Log(const char* event) {
    events_.AddEvent(BVEventLog::kProfiling, event);
  }

  // What an option names: a profile that was handed over, a file, or that of a display; null for
  // none. Error 12 for a file that there is not.
  BVPtr<BVICCProfile> GetProfileRef(const BVString& key);
  // Stores the profile that an option names in another one: a file as it is, and nothing for
  // measurements or a file that is no profile.
  void EmbedProfile(BVICCProfile& target, u32 signature, const BVString& key);
  // From the device to colours, out of the profile or the measurements that an option names; null
  // for none. The grid option is one of BVICCProfile::GetForwardTrafo.
  BVPtr<BVTrafo> NewProfileDataTrafo(const BVString& key, i32 intent,
                                     i32 gridOption = BVICCProfile::kUnsampled);
  // Names and colours for the channels of devices with many inks, on the input side or on that of a
  // link's destination. What the options don't tell is taken from the reference, or else from
  // the transform.
  enum ColorantSide { kSrcColorants, kDstColorants };
  void CalcColorants(BVICCProfile& profile, ColorantSide side,
                     const BVPtr<BVTrafo>& trafo = nullptr,
                     const BVICCProfile* reference = nullptr);
  BVICCProfilePrtr::GridSizes GetGridSizes(u32 deviceType);
  i32 GetRendering(i32 defaultIntent);
  // XYZ where something is clearly lighter than the paper, else Lab.
  u32 GetRecommendedPCS(const BVMatrix& device, const BVMatrix& measured);
  u32 GetRecommendedPCS(BVTrafo* trafo);
  BVVector GetOptionLab(const BVString& key);  // one number is a correction of b
  bool IsSameProfile(const BVString& keyA, const BVString& keyB);
  // From the source to colours, as if it were on paper of another white: a colour, or the white of
  // "DstProfile" or "RefProfile". Null without source or text.
  BVPtr<BVTrafo> NewDLSrcWhiteTrafo(const BVICCProfile* source, const BVString& text);
  // Inks of a chart printed over what the press makes of those that it knows. The list may be
  // empty; error 9 for an ink that neither of them tells.
  BVPtr<BVTrafo> NewMergeInkTrafo(const BVPtr<BVTrafoList>& press, const BVMatrix& device,
                                  const BVMatrix& measured);
  // The same for a whole printer profile, fitted to the measurements that the profiler has. The
  // press may be null.
  BVPtr<BVTrafo> NewMergedPress(const BVPtr<BVTrafo>& press);
  // Spot colours that were measured on another white, as far as that shines through.
  BVMatrix AdjustSpotData(const BVMatrix& measured);

  // Repeated patches have one value, and tints run in the order of their ink.
  static void MakeConsistent(BVMatrix& device, BVMatrix& measured);
  // Corrections of measurements, each if an option asks for it.
  void ProcessDataOptions(BVMatrix& device, BVMatrix& measured, BVMatrix& adaptation,
                          BVProgress* progress);
  // The same for a profile in the making, which notes an adaptation. The colours become Lab.
  void ProcessProfileData(BVICCProfile& profile, BVMatrix& device, BVMatrix& measured,
                          BVProgress* progress);
  void ProcessBrightenerCorrection(const BVMatrix& device, BVMatrix& measured);
  void ProcessAdaptation(const BVMatrix& device, BVMatrix& measured, BVMatrix& adaptation);
  void ProcessMeasurementCorrection(const BVMatrix& device, BVMatrix& measured,
                                    BVProgress* progress);
  void ProcessWhiteCorrection(const BVMatrix& device, BVMatrix& measured);
  void ProcessGamutCompression(const BVMatrix& device, BVMatrix& measured);
  u32 GetAdaptationMethod(const BVString& key, u32 defaultMethod);  // of BVWhiteXYZTrafo

  // Separations.
  static constexpr u32 kAllChannels = 0xFFFF;
  u32 GetChannelsActive();  // a bit for each channel that takes part
  // The device that the separation is for; null when nothing tells of it.
  BVPtr<BVTrafo> NewDstTrafo();
  // Those of "ChannelsActive", by the names in the options or in the device's profile.
  BVPressInks FindDstInks(BVTrafo* device);
  void ChooseChannelOrder();
  BVPtr<BVChannelOrderTrafo> NewChannelOrder();
  BVPtr<BVChannelOrderTrafo> NewAutoChannelOrder();
  // The darkest colour that is printed, and the sum of its inks.
  void CalcBlackpoint(BVTrafo* device, BVChannelOrderTrafo* order, BVVector& blackPoint,
                      double& inkTotal, i32 defaultMode);
  BVPtr<BVColorSeparationBase> NewCMYKSeparation(BVVector& blackPoint, double& inkTotal,
                                                 u32 deviceType, i32 defaultMode = -1);
  BVPtr<BVMultiColorGeneration> NewMCSeparation(const char* defaultGeneration,
                                                const BVVector& blackPoint);
  enum SeparationParts : u32 { kBlackGeneration = 1, kExtraInks = 2, kToColors = 4 };
  BVPtr<BVTrafo> GetSeparation(u32 parts);
  enum SeparationOptions : u32 {
    kBlackName = 1,
    kBlackStart = 2,
    kBlackWidth = 4,
    kInkMax = 8,
    kInkTotal = 16,
    kBlackCurve = kBlackName | kBlackStart | kBlackWidth,
    kAllOptions = kBlackCurve | kInkMax | kInkTotal,
  };
  // Sets these options to what a printer profile was made with or, as far as that can be told, to
  // what comes nearest.
  void ImportProfileSeparation(const BVICCProfile& profile, u32 options = kAllOptions);

 protected:
  // What the host has set.
  struct Settings {
    BVDataBase options;
    BVMatrix device, measured;
    BVPtr<BVTrafo> trafo;  // counts in place of the measurements
  };
  // What a calculation makes of it.
  struct Run : Settings {
    Run() = default;
    explicit Run(const Settings& settings) : Settings(settings) {}
    // Channels are in the order that separations expect, whatever "ChannelOrder" tells.
    bool isOrdered = false;
    // What GetPressModel answered last, and for which chart.
    BVPtr<BVTrafo> pressModel;
    BVMatrix pressDevice, pressColors;
    BVProgress* host = nullptr;  // lent while a profile is calculated, for steps that only ask
  };

  Run run_;
  BVPtr<BVICCProfile> result_;

 private:
#define BV_PROFILE_OPTION(name) +1
  static constexpr i32 kSlotCount = BV_PROFILE_OPTIONS(BV_PROFILE_OPTION);
#undef BV_PROFILE_OPTION

  // The place of a profile that was handed over; null for another key.
  BVPtr<BVICCProfile>* FindSlot(const BVString& key);
  // Error 3 for colours where device values belong, and the other way round.
  void CheckMeasurements() const;
  void MergeOptions(const BVDataBase& options);
  void ReadCharts(BVMatrix& device, BVMatrix& measured);
  void ApplyDataType(BVMatrix& device);  // charts may say too little about their device
  // The transform that counts in place of the measurements, or null.
  BVPtr<BVTrafo> GetModel() const {
    return run_.trafo ? run_.trafo : mergedPress_;
  }
  // The options that ImportProfileSeparation sets.
  BVPtr<BVDataBase> FindSeparation(const BVICCProfile& profile, u32 options);
  void UpdateReferenceProfile(BVICCProfile& profile);
  void TakeMissingOptions();
  void ApplyWorkingSpace(BVProgress* progress);
  // The press, its paper and the solids of all inks, as far as the chart or the press tell them.
  static BVPtr<BVMergeInk2ColorTrafo> NewMergeInks(const BVPtr<BVTrafo>& press,
                                                   const BVMatrix& device,
                                                   const BVMatrix& measured);
  void SetRenderings(BVICCProfileInput& profile);
  // Whether another paper moves the white alone, as standards have it; error 3 for a scaling that
  // there is not.
  bool IsScaledByStandard();
  void RemoveClippedPatches(BVMatrix& device, BVMatrix& measured);
  BVVector ReadBlackPoint(const BVString& text, const BVTrafo* device);
  // The press as its chart shows it. The separation and the tables ask for the same one.
  BVPtr<BVTrafo> GetPressModel(const BVMatrix& device, const BVMatrix& measured,
                               BVProgress* progress = nullptr);
  bool TakeProfileBlackPoint(i32 mode, BVChannelOrderTrafo* order, BVVector& black,
                             double& inkTotal);
  void LeaveRoomForLeastInks(BVVector& black);
  void RecordBlackPoint(BVTrafo* device, BVChannelOrderTrafo* order, const BVVector& blackPoint,
                        double blackTotal, double inkTotal);
  BVString CalcBestMatch();
  void SetProfileSettings(const BVString& key, const BVString& value);
  void FilterProfileTables();
  bool HasTableFilters();  // whether that would change anything
  void SetProfilerInfo(BVICCProfile& profile);
  void NoteStatistic(const BVICCProfile& profile);

  Settings settings_;
  BVSharedLinkParts linkParts_;
  BVPtr<BVICCProfile> slots_[kSlotCount];
  // The press that "MergePrinter" made last. Scanner profiles, edited ones and links from colours
  // take it in place of the measurements, until there are others.
  BVPtr<BVTrafo> mergedPress_;
  BVEventLog events_;
  i32 pastEvents_ = 0;  // those of earlier calculations
};

// The last error of a profiler, as its code's name; hosts ask for it. Any thread may call.
BVString GetLastProfilerError();
void SetLastProfilerError(const BVError& error);
