// The exported functions whose subsystem is not built yet. Each says so: it answers error 1, or
// null. Whoever builds one takes it out of here.
#include "api/Frame.h"

namespace {

template <class Result>
Result NotAvailable(const char* what) {
  const i32 code = RecordError(BVError::UndefProc, "Missing", __LINE__,
                               (BVString(what) + " are not available in this build").CStr());
  if constexpr (std::is_same_v<Result, int32_t>) {
    return code;
  } else {
    return Result();
  }
}

}  // namespace

// Profile calculations

BVProfilerRef BVNewBVProfilerRef(void) {
  return NotAvailable<BVProfilerRef>("Profile calculations");
}
BVProfilerRef BVNewMixProfilerRef(void) {
  return NotAvailable<BVProfilerRef>("Profile calculations");
}
void BVFreeBVProfilerRef(BVProfilerRef) {}
int32_t BVSetProfilerOption(BVProfilerRef, const char*, const char*) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVGetProfilerOption(BVProfilerRef, const char*, char*) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVSetOptionProfile(BVProfilerRef, const char*, BVICCProfileRef) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVSetProfilerData(BVProfilerRef, uint32_t, const BVVectorDataSet*, const BVVectorDataSet*) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVSetProfilerTrafo(BVProfilerRef, BVTrafoRef) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVSetMixProfilerProfile(BVProfilerRef, BVFileSpecRef) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVCalcProfile(BVProfilerRef, BVICCProfileRef, BVProgressCallback, void*) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVSaveProfile(BVProfilerRef, BVFileSpecRef, BVProgressCallback, void*) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVExportProfilerOptions(BVProfilerRef, BVFileSpecRef) {
  return NotAvailable<int32_t>("Profile calculations");
}
int32_t BVImportProfilerOptions(BVProfilerRef, BVFileSpecRef) {
  return NotAvailable<int32_t>("Profile calculations");
}
BVTrafoRef BVGetProfilerSeparation(BVProfilerRef) {
  return NotAvailable<BVTrafoRef>("Profile calculations");
}

// File conversions

int32_t BVInitFileConversion(const char*, const char*) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVDeInitFileConversion(void) {
  return NotAvailable<int32_t>("File conversions");
}
BVFileConversionRef BVNewFileConversionRef(void) {
  return NotAvailable<BVFileConversionRef>("File conversions");
}
void BVFreeFileConversionRef(BVFileConversionRef) {}
int32_t BVFileConversionLoadConfig(BVFileConversionRef, const char*) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVFileConversionSaveConfig(BVFileConversionRef) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVFileConversionSetOption(BVFileConversionRef, const char*, const char*) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVFileConversionGetOption(BVFileConversionRef, const char*, char*, int32_t) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVFileConversionGetTrafo(BVFileConversionRef, uint32_t, BVColorSpaceRef, BVColorSpaceRef,
                                 uint32_t, BVTrafoRef*) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVConvertFile(BVFileConversionRef, BVFileSpecRef, BVFileSpecRef, BVFileSpecRef,
                      BVProgressCallback, void*) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVAutoSetup(const char*, BVAutoSetupRef) {
  return NotAvailable<int32_t>("File conversions");
}
int32_t BVImport(const char*, BVImportCallback, void*) {
  return NotAvailable<int32_t>("File conversions");
}
