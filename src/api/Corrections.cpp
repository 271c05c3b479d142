// Measurement data that a host corrects, one command after the other.
#include <algorithm>
#include <iterator>

#include "api/DataSet.h"
#include "api/Frame.h"
#include "base/io/TinyXMLWriter.h"
#include "base/settings/GlobalSettings.h"
#include "chart/format/CxFWriter.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "measure/MeasCoTools.h"

namespace {

constexpr const char* kSource = "Corrections";

class BVTNRCorrection : public BVObject {
 public:
  void Run(const BVString& command, const BVString& value, BVProgress* progress);
  void LoadChart(const BVColorChart& chart) { data_ = MeasCoLoad().AddChart(data_, chart); }
  BVColorChart GetChart() const { return data_.GetChart(0); }
  BVString GetSetting(const char* name, const char* standard) const {
    return settings_.GetString(name, standard);
  }

 private:
  struct Command;

  static const Command& FindCommand(const BVString& name);  // error 3 for any other name
  void RunTool(MeasCoTool& tool, BVProgress* progress);
  void SaveFile(const BVString& path);
  void ConvertColorSpace();

  MeasCoData data_;
  BVDataBase settings_;
};

template <class Tool>
BVPtr<MeasCoTool> NewTool() {
  return BVNew<Tool>();
}

// A command without a tool only keeps its value, for those that read it. Modes are stored by name.
struct Option {
  const char *name, *standard;
  bool isMean = false;
};
struct BVTNRCorrection::Command {
  const char* name;
  BVPtr<MeasCoTool> (*newTool)() = nullptr;
  Option options[3] = {};
};

i32 GetMeanNumber(const BVString& name) {
  constexpr const char* kNames[] = {"Auto", "Arithmetic", "Median", "Weighted"};
  const auto found = std::find_if(std::begin(kNames), std::end(kNames),
                                  [&name](const char* known) { return name == known; });
  if (found == std::end(kNames)) BVRaise(BVError::ArgErr, kSource, __LINE__, name.CStr());
  return static_cast<i32>(found - kNames);
}

const BVTNRCorrection::Command& BVTNRCorrection::FindCommand(const BVString& name) {
  static const Command kCommands[] = {
      {""},
      {"AddData", NewTool<MeasCoLoad>},
      {"AddFile", NewTool<MeasCoLoad>},
      {"SaveFile"},
      {"Averaging", NewTool<MeasCoAverage>, {{"AveragingMode", "Auto", true}}},
      {"AveragingMode"},
      {"Merge", NewTool<MeasCoCombine>},
      {"Redundancy",
       NewTool<MeasCoRemove>,
       {{"RedundancyMode", "Auto", true}, {"RedundancyRemove", "0"}}},
      {"RedundancyMode"},
      {"RedundancyRemove"},
      {"Correct", NewTool<MeasCoCorrect>, {{"CorrectErrors", "1"}, {"CorrectOverprint", "0"}}},
      {"CorrectErrors"},
      {"CorrectOverprint"},
      {"Smooth", NewTool<MeasCoSmooth>, {{"SmoothAmount", "50"}, {"SmoothProtectLights", "0"}}},
      {"SmoothAmount"},
      {"SmoothProtectLights"},
      {"Rescale",
       NewTool<MeasCoRescale>,
       {{"RescaleData", ""}, {"RescaleFile", ""}, {"RescaleProfile", ""}}},
      {"RescaleData"},
      {"RescaleFile"},
      {"RescaleProfile"},
      {"Brightener", NewTool<MeasCoBrightener>, {{"BrightenerAmount", "50"}}},
      {"BrightenerAmount"},
      {"ToneValue", NewTool<MeasCoToneValue>, {{"ToneValueMode", "0"}, {"ToneValueProfile", ""}}},
      {"ToneValueMode"},
      {"ToneValueProfile"},
      {"White", NewTool<MeasCoWhite>, {{"WhiteColor", "0"}}},
      {"WhiteColor"},
      {"BlackOverprint", NewTool<MeasCoMerge>, {{"BlackOverprintMode", "0"}}},
      {"BlackOverprintMode"},
      {"ColorSpace"},
      {"ColorSpacePCS"},
      {"Format"},
      {"Creator"},
  };
  const auto command = std::find_if(std::begin(kCommands), std::end(kCommands),
                                    [&name](const Command& known) { return name == known.name; });
  if (command == std::end(kCommands)) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, ("There is no command " + name).CStr());
  }
  return *command;
}

void BVTNRCorrection::Run(const BVString& name, const BVString& value, BVProgress* progress) {
  const Command& command = FindCommand(name);
  const bool isData = name == "AddData";
  if (value.IsEmpty()) {
    settings_.Remove(name);
  } else if (!isData) {
    // Each of these says what to rescale to: the last one counts.
    constexpr const char* kReferences[] = {"RescaleData", "RescaleFile", "RescaleProfile"};
    if (std::ranges::find(kReferences, name) != std::end(kReferences)) {
      for (const char* reference : kReferences) settings_.Remove(reference);
    }
    settings_.SetString(name, value);
  }
  data_.Select(-1, true);
  if (name == "SaveFile") return SaveFile(value);
  if (name == "ColorSpace") return ConvertColorSpace();
  if (!command.newTool || (name == "Merge" && data_.GetSetCount() < 2)) return;

  const BVPtr<MeasCoTool> tool = command.newTool();
  if (isData || name == "AddFile") tool->SetOption(name, value);
  for (const Option& option : command.options) {
    if (!option.name) break;
    const BVString text = settings_.GetString(option.name, option.standard);
    tool->SetOption(option.name, option.isMean ? BVString().FromInt(GetMeanNumber(text)) : text);
  }
  RunTool(*tool, progress);
}

void BVTNRCorrection::RunTool(MeasCoTool& tool, BVProgress* progress) {
  if (!tool.CanProcess(data_)) {
    BVRaise(BVError::ArgErr, kSource, __LINE__,
            data_.GetSetCount() == 0
                ? "There is no chart yet"
                : "No chart has both device values and measured colors; Merge joins two files");
  }
  data_ = tool.Process(data_, progress);
}

// Only the first set.
void BVTNRCorrection::SaveFile(const BVString& path) {
  MeasCoSave tool;
  tool.SetOption("Name", path);
  if (BVFileSpec(path).GetFileKind() == BVFileSpec::kCxF) {
    BVGlobalSettings::SetString("CxFCreator", GetSetting("Creator", "Brenvolt GmbH"));
  }
  data_.Select(-1, false);
  data_.Select(0, true);
  RunTool(tool, nullptr);
}

void BVTNRCorrection::ConvertColorSpace() {
  const u32 type = BVColors::GetTypeFromName(GetSetting("ColorSpacePCS", "Lab"));
  if (!BVColors::IsCIEType(type)) BVRaise(BVError::ColorErr, kSource, __LINE__);
  data_.SetData(0, ConvertColors(type, data_.GetCIEData(0)));
}

BVTNRCorrection* FromHandle(BVCorrectionRef handle) {
  return reinterpret_cast<BVTNRCorrection*>(handle);
}

BVMatrix GetChartData(const BVColorChart& chart, u32 type) {
  const BVMatrix data = chart.GetData(type);
  if (data.IsEmpty()) {
    BVRaise(BVError::IndexError, kSource, __LINE__,
            type == kClassDevice ? "The chart has no device values"
                                 : "The chart has no measured colors");
  }
  return data;
}

void CopySample(const BVMatrix& data, u32 index, u32 capacity, double* values) {
  const BVVector sample = data.GetColumn(static_cast<i32>(std::min(index, u32{INT32_MAX})));
  if (capacity < static_cast<u32>(sample.GetDim())) {
    BVRaise(BVError::DimMismatch, kSource, __LINE__);
  }
  sample.GetValues(values);
}

i32 RunOnFile(BVCorrectionRef correction, const char* command, BVFileSpecRef file) {
  if (!file) return RecordArgument(kSource, __LINE__);
  return BVDoCorrection(correction, command, FromHandle(file)->GetPath().CStr(), nullptr, nullptr);
}

}  // namespace

BVCorrectionRef BVNewBVCorrectionRef(void) {
  return MakeForHost([] { return reinterpret_cast<BVCorrectionRef>(new BVTNRCorrection); });
}

void BVFreeBVCorrectionRef(BVCorrectionRef correction) {
  if (correction) FromHandle(correction)->Release();
}

int32_t BVDoCorrection(BVCorrectionRef correction, const char* command, const char* value,
                       BVProgressCallback cb, void* user) {
  return RunExport([&]() -> i32 {
    if (!correction) return RecordArgument(kSource, __LINE__);
    BVCallBackProgress progress(cb, user);
    FromHandle(correction)->Run(TextOf(command), TextOf(value), progress.GetOrNull());
    return 0;
  });
}

int32_t BVCorrectionReadData(BVCorrectionRef correction, BVFileSpecRef file) {
  return RunOnFile(correction, "AddFile", file);
}

int32_t BVCorrectionWriteData(BVCorrectionRef correction, BVFileSpecRef file) {
  return RunOnFile(correction, "SaveFile", file);
}

int32_t BVCorrectionSetData(BVCorrectionRef correction, uint32_t count,
                            const BVVectorDataSet* device, const BVVectorDataSet* cie) {
  return RunExport([&]() -> i32 {
    if (!correction) return RecordArgument(kSource, __LINE__);
    FromHandle(correction)
        ->LoadChart(BVColorChart(DataSetToMatrix(count, device), DataSetToMatrix(count, cie)));
    return 0;
  });
}

int32_t BVCorrectionGetDataInfo(BVCorrectionRef correction, uint32_t* samples,
                                uint32_t* deviceChannels, uint32_t* cieChannels,
                                uint32_t* deviceType, uint32_t* cieType) {
  return RunExport([&]() -> i32 {
    if (!correction) return RecordArgument(kSource, __LINE__);
    const BVColorChart chart = FromHandle(correction)->GetChart();
    const BVMatrix device = GetChartData(chart, kClassDevice), cie = GetChartData(chart, kClassCIE);
    const auto answer = [](uint32_t* address, auto value) {
      if (address) *address = static_cast<u32>(value);
    };
    answer(samples, std::max(device.GetCols(), cie.GetCols()));
    answer(deviceChannels, device.GetRows());
    answer(cieChannels, cie.GetRows());
    answer(deviceType, device.GetType());
    answer(cieType, cie.GetType());
    return 0;
  });
}

int32_t BVCorrectionGetDataSample(BVCorrectionRef correction, uint32_t index,
                                  uint32_t deviceCapacity, uint32_t cieCapacity, double* device,
                                  double* cie) {
  return RunExport([&]() -> i32 {
    if (!correction) return RecordArgument(kSource, __LINE__);
    const BVColorChart chart = FromHandle(correction)->GetChart();
    if (deviceCapacity > 0 && device) {
      CopySample(GetChartData(chart, kClassDevice), index, deviceCapacity, device);
    }
    if (cieCapacity > 0 && cie) {
      CopySample(GetChartData(chart, kClassCIE), index, cieCapacity, cie);
    }
    return 0;
  });
}

void* BVCorrectionWriteToMemory(BVCorrectionRef correction, uint32_t* size) {
  if (!correction) return nullptr;
  if (size) *size = 0;
  return MakeForHost([&]() -> void* {
    const BVColorChart chart = FromHandle(correction)->GetChart();
    const BVString format = FromHandle(correction)->GetSetting("Format", "CGATS");
    BVString text;
    if (chart.GetDataCount() == 0) return nullptr;
    if (format.CompareNoCase("CGATS") == 0) text = chart.WriteIT8();
    if (format.CompareNoCase("CxF") == 0) {
      text = BVCxFWriter(chart.GetAllData(), chart.GetInfo()).GetDocument()->ToString();
    }
    if (text.IsEmpty()) return nullptr;
    const i32 bytes = text.GetLength() + 1;  // with the terminating zero, as hosts pass it on
    void* const block = BVNewMemory(bytes);
    if (!block) return nullptr;
    std::memcpy(block, text.CStr(), static_cast<u32>(bytes));
    if (size) *size = static_cast<u32>(text.GetLength());
    return block;
  });
}
