// Profile calculations: a profiler gets its options and measurements, and makes a profile.
#include <cstring>

#include "api/DataSet.h"
#include "api/ProfilerFrame.h"
#include "base/core/Version.h"
#include "profiler/calc/MixProfiler.h"

namespace {

constexpr const char* kSource = "Profilers";

// Handles are plain pointers to BVTNRProfiler. Whatever makes one has to convert to this class
// first, since the cast back does not adjust anything.
BVTNRProfiler* FromHandle(BVProfilerRef handle) {
  return reinterpret_cast<BVTNRProfiler*>(handle);
}

// The buffer has no size: hosts provide for the longest value that they ask for.
void CopyValue(const BVString& value, char* buffer) {
  // The extra byte is the zero at the end. A null buffer is no error and gets nothing.
  if (buffer) std::memcpy(buffer, value.CStr(), static_cast<size_t>(value.GetLength()) + 1);
}

}  // namespace

BVProfilerRef BVNewBVProfilerRef(void) {
  return MakeForHost([] {
    const auto handle = reinterpret_cast<BVProfilerRef>(new BVTNRProfiler);
    TraceCall("BVNewBVProfilerRef", "--> %1", handle);
    return handle;
  });
}

BVProfilerRef BVNewMixProfilerRef(void) {
  return MakeForHost([] {
    // Held as a pointer to the base class before it becomes a handle, as FromHandle will take it
    // for one.
    BVTNRProfiler* const profiler = new TintixMixProfiler;
    const auto handle = reinterpret_cast<BVProfilerRef>(profiler);
    TraceCall("BVNewMixProfilerRef", "--> %1", handle);
    return handle;
  });
}

int32_t BVSetMixProfilerProfile(BVProfilerRef profiler, BVFileSpecRef file) {
  // The cast gives null for an ordinary profiler as well as for a null handle, so the check below
  // refuses both.
  auto* const mixer = dynamic_cast<TintixMixProfiler*>(FromHandle(profiler));
  if (!mixer || !file) return RecordArgument(kSource, __LINE__);
  TraceCall("BVSetMixProfilerProfile", "%1 %2", profiler, FromHandle(file));
  return RunProfiler([&] { mixer->SetMixProfile(*FromHandle(file)); });
}

void BVFreeBVProfilerRef(BVProfilerRef profiler) {
  TraceCall("BVFreeBVProfilerRef", "%1", profiler);
  delete FromHandle(profiler);
}

int32_t BVSetProfilerOption(BVProfilerRef profiler, const char* name, const char* value) {
  TraceCall("BVSetProfilerOption", "%1 %2 %3", profiler, name, value);
  // Some options belong to the whole library.
  const char* key = name ? name : "";
  // The first 15 characters are the whole of "CustomRendering", so longer names that begin with it
  // count, too. DensityMode has to match completely.
  const bool isGlobal =
      std::strncmp(key, "CustomRendering", 15) == 0 || std::strcmp(key, "DensityMode") == 0;
  const i32 code = RunExport([&]() -> i32 {
    // A global option is offered to the profiler as well, but its answer is dropped in favor of
    // that of the library. So these options can be set without a profiler, while others then end
    // in an argument error.
    const i32 answer =
        profiler ? FromHandle(profiler)->SetOption(key, TextOf(value)) : i32{BVError::ArgErr};
    if (!answer || isGlobal) return answer;
    return RecordError(answer, kSource, __LINE__, (BVString(key) + " = " + TextOf(value)).CStr());
  });
  return isGlobal ? BVTintoraSetOption(name, value) : code;
}

int32_t BVGetProfilerOption(BVProfilerRef profiler, const char* name, char* buffer) {
  TraceCall("BVGetProfilerOption", "%1 %2 %3", profiler, name, static_cast<void*>(buffer));
  if (!name) return RecordArgument(kSource, __LINE__);
  // Runs without KeepError, so a failing query does not replace the error that "LastErrorString"
  // tells.
  return RunExport([&]() -> i32 {
    const bool isVersion = std::strcmp(name, "Version") == 0;
    const bool isError = std::strcmp(name, "LastErrorString") == 0;
    // The version and the last error belong to no single profiler, and a host can ask for them
    // with a null handle.
    if (!profiler && !isVersion && !isError) return BVError::ArgErr;
    const BVString value = isVersion ? BVString(kVersionText)
                           : isError ? GetLastProfilerError()
                                     : FromHandle(profiler)->GetOption(name);
    TraceCall("BVGetProfilerOption", "--> %1", value);
    CopyValue(value, buffer);
    return 0;
  });
}

int32_t BVSetOptionProfile(BVProfilerRef profiler, const char* name, BVICCProfileRef profile) {
  TraceCall("BVSetOptionProfile", "%1 %2 %3", profiler, name, profile);
  if (!profiler) return BVError::ArgErr;
  return RunExport([&] {
    return FromHandle(profiler)->SetOptionProfile(TextOf(name),
                                                  reinterpret_cast<BVICCProfile*>(profile));
  });
}

int32_t BVSetProfilerData(BVProfilerRef profiler, uint32_t count, const BVVectorDataSet* device,
                          const BVVectorDataSet* measured) {
  TraceCall("BVSetProfilerData", "%1 %2", profiler, count);
  if (!profiler) return RecordArgument(kSource, __LINE__);
  return RunProfiler([&] {
    // Both sets are read with the same count, so row n of one belongs to row n of the other. They
    // are converted inside the guarded call, so an exception there becomes an error code.
    FromHandle(profiler)->SetData(DataSetToMatrix(count, device), DataSetToMatrix(count, measured));
  });
}

int32_t BVSetProfilerTrafo(BVProfilerRef profiler, BVTrafoRef trafo) {
  TraceCall("BVSetProfilerTrafo", "%1 %2", profiler, trafo);
  if (!profiler) return RecordArgument(kSource, __LINE__);
  return RunProfiler([&] { FromHandle(profiler)->SetTrafo(GetTrafo(trafo)); });
}

int32_t BVCalcProfile(BVProfilerRef profiler, BVICCProfileRef result, BVProgressCallback callback,
                      void* user) {
  TraceCall("BVCalcProfile", "%1 %2", profiler, result);
  if (!profiler || !result) return RecordArgument(kSource, __LINE__);
  return RunProfiler([&] {
    BVCallBackProgress progress(callback, user);
    // If the calculation throws, the assignment below is not reached and the host's profile stays
    // as it was.
    FromHandle(profiler)->CalcProfile(progress.GetOrNull());
    *reinterpret_cast<BVICCProfile*>(result) = FromHandle(profiler)->GetResult();
  });
}

int32_t BVSaveProfile(BVProfilerRef profiler, BVFileSpecRef file, BVProgressCallback callback,
                      void* user) {
  if (!profiler || !file) return RecordArgument(kSource, __LINE__);
  TraceCall("BVSaveProfile", "%1 %2", profiler, FromHandle(file));
  return RunProfiler([&] {
    BVCallBackProgress progress(callback, user);
    // Saving calculates by itself, so BVCalcProfile need not be called before. A calculation that
    // fails or is stopped by an exception writes no file.
    FromHandle(profiler)->CalcProfile(progress.GetOrNull());
    FromHandle(profiler)->SaveProfile(*FromHandle(file));
  });
}

int32_t BVExportProfilerOptions(BVProfilerRef profiler, BVFileSpecRef file) {
  TraceCall("BVExportProfilerOptions", "%1 %2", profiler, FromHandle(file));
  // Without a profiler there is nothing to export, which counts as success even if the file is
  // missing, too. The import below does the same.
  if (!profiler) return 0;
  if (!file) return RecordArgument(kSource, __LINE__);
  return RunProfiler([&] { FromHandle(profiler)->ExportOptions(*FromHandle(file)); });
}

int32_t BVImportProfilerOptions(BVProfilerRef profiler, BVFileSpecRef file) {
  TraceCall("BVImportProfilerOptions", "%1 %2", profiler, FromHandle(file));
  if (!profiler) return 0;
  if (!file) return RecordArgument(kSource, __LINE__);
  return RunProfiler([&] { FromHandle(profiler)->ImportOptions(*FromHandle(file)); });
}

BVTrafoRef BVGetProfilerSeparation(BVProfilerRef profiler) {
  TraceCall("BVGetProfilerSeparation", "%1", profiler);
  if (!profiler) return nullptr;
  const auto getSeparation = [&] {
    // The option chooses which parts of the separation are wanted; 1 is taken if it is not set.
    const i32 parts = FromHandle(profiler)->GetIntOption("GetSeparationMode", 1);
    return NewTNRTrafo(FromHandle(profiler)->GetSeparation(static_cast<u32>(parts)));
  };
  // RunProfiler returns a number and this call a handle, so KeepError is put in by hand. That way
  // "LastErrorString" tells of a failed separation, too.
  return MakeForHost([&] { return KeepError(getSeparation); });
}
