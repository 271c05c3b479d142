// A host in plain C that calls every exported function with nothing: none may crash, and those that
// need something must say so. tools/exports sees to it that none is forgotten.
#include <stdio.h>

#include "TintoraProfiler.h"

static int faults;

#define CHECK(holds, what) \
  if (!(holds)) ++faults, printf("%s\n", what)
#define FAILS(call) CHECK((call) != 0, #call " answers success")
#define IS_NULL(call) CHECK(!(call), #call " does not answer null")
#define DECLARED(name) CHECK(name != NULL, #name)
// An object can be made and freed, and null be freed.
#define MAKES(type, make, release) \
  do {                             \
    type object = make();          \
    release(object);               \
    release(NULL);                 \
  } while (0)

int main(void) {
  BVFreeMemory(BVNewMemory(0));
  BVFreeMemory(0);
  FAILS(BVTintoraGetInfo(0, 0, 0));
  FAILS(BVTintoraSetOption(0, 0));
  MAKES(BVFileSpecRef, BVNewFileSpecRef, BVFreeFileSpecRef);
  BVFreeFileSpecRef(0);
  IS_NULL(BVName2FileSpec(0, 0));
  BVFileSpec2Name(0, 0, 0);
  BVFileSpec2FullName(0, 0, 0);
  MAKES(BVICCProfileRef, BVNewICCProfileRef, BVFreeICCProfileRef);
  BVFreeICCProfileRef(0);
  FAILS(BVReadProfile(0, 0));
  FAILS(BVReadProfileFromMemory(0, 0, 0));
  FAILS(BVWriteProfile(0, 0, 0));
  FAILS(BVWriteProfileToMemory(0, 0, 0, 0));
  BVGetProfileOption(0, 0, 0, 0);
  BVSetProfileOption(0, 0, 0);
  FAILS(BVCheckProfile(0, 0, 0, 0));
  FAILS(BVGetICCProfileTrafo(0, 0, 0, 0));
  FAILS(BVConcatICCProfileRefs(0, 0, 0, 0));
  FAILS(BVConcatICCProfiles(0, 0, 0, 0));
  FAILS(BVConcatICCProfilesEx(0, 0, 0, 0, 0, 0));
  MAKES(BVTrafoRef, BVNewBVTrafoRef, BVFreeBVTrafoRef);
  IS_NULL(BVNewCustomTrafoRef(0, 0, 0, 0, 0, 0));
  IS_NULL(BVNewExceptionTrafoRef(0, 0, 0, 0));
  BVFreeBVTrafoRef(BVConcatenateTrafos(0, 0, 0, 0, 0, 0));
  BVFreeBVTrafoRef(0);
  FAILS(BVDoTrafo(0, 0, 0));
  IS_NULL(BVGetTrafoSrcDim(0));
  IS_NULL(BVGetTrafoDstDim(0));
  IS_NULL(BVGetTrafoSrcType(0));
  IS_NULL(BVGetTrafoDstType(0));
  BVSetTrafoOption(0, 0, 0);
  MAKES(BVTrafoRef, BVNewBVLink16Ref, BVFreeBVLink16Ref);
  BVFreeBVLink16Ref(0);
  FAILS(BVColorTrafo2Link16(0, 0, 0));
  FAILS(BVLink16Match(0, 0, 0, 0, 0, 0, 0, 0));
  FAILS(BVLink16MatchPlanes(0, 0, 0, 0, 0, 0, 0, 0));
  FAILS(BVLoadLink16(0, 0));
  FAILS(BVLoadLink16FromMemory(0, 0, 0));
  FAILS(BVSaveLink16(0, 0));
  FAILS(BVSaveLink16ToMemory(0, 0, 0, 0));
  MAKES(BVTrafoRef, BVNewBVLink8Ref, BVFreeBVLink8Ref);
  BVFreeBVLink8Ref(0);
  FAILS(BVColorTrafo2Link8(0, 0, 0));
  FAILS(BVLink8Match(0, 0, 0, 0, 0, 0, 0, 0));
  FAILS(BVLink8MatchPlanes(0, 0, 0, 0, 0, 0, 0, 0));
  FAILS(BVLoadLink8(0, 0));
  FAILS(BVLoadLink8FromMemory(0, 0, 0));
  FAILS(BVSaveLink8(0, 0));
  FAILS(BVSaveLink8ToMemory(0, 0, 0, 0));
  MAKES(BVTrafoRef, BVNewBVMCLink16Ref, BVFreeBVTrafoRef);
  FAILS(BVDLTrafos2MCLink16(0, 0, 0, 0));
  FAILS(BVDLProfiles2MCLink16(0, 0, 0, 0));
  MAKES(BVTrafoRef, BVNewBVMCLink8Ref, BVFreeBVTrafoRef);
  FAILS(BVDLTrafos2MCLink8(0, 0, 0, 0));
  FAILS(BVDLProfiles2MCLink8(0, 0, 0, 0));
  IS_NULL(BVInitVectorDataSet(0, 0, 0, 0));
  MAKES(BVTrafoRef, BVNewBVLinearizationRef, BVFreeBVLinearizationRef);
  BVFreeBVLinearizationRef(0);
  FAILS(BVCalcLinearization(0, 0, 0, 0, 0));
  FAILS(BVCalcReferenceLinearization(0, 0, 0, 0, 0, 0, 0));
  FAILS(BVCalcGrayBalance(0, 0, 0, 0));
  FAILS(BVAdjustGrayBalance(0, 0, 0, 0));
  FAILS(BVLimitSlope(0, 0, 0));
  MAKES(BVProfilerRef, BVNewBVProfilerRef, BVFreeBVProfilerRef);
  MAKES(BVProfilerRef, BVNewMixProfilerRef, BVFreeBVProfilerRef);
  BVFreeBVProfilerRef(0);
  FAILS(BVSetProfilerOption(0, 0, 0));
  FAILS(BVGetProfilerOption(0, 0, 0));
  FAILS(BVSetOptionProfile(0, 0, 0));
  FAILS(BVSetProfilerData(0, 0, 0, 0));
  FAILS(BVSetProfilerTrafo(0, 0));
  FAILS(BVSetMixProfilerProfile(0, 0));
  FAILS(BVCalcProfile(0, 0, 0, 0));
  FAILS(BVSaveProfile(0, 0, 0, 0));
  BVExportProfilerOptions(0, 0);
  BVImportProfilerOptions(0, 0);
  IS_NULL(BVGetProfilerSeparation(0));
  FAILS(BVLinkProfiles(0, 0, 0, 0, 0, 0, 0, 0));
  FAILS(BVLinkProfiles2Trafo(0, 0, 0, 0, 0));
  FAILS(BVLinkProfilesEx(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  MAKES(BVCorrectionRef, BVNewBVCorrectionRef, BVFreeBVCorrectionRef);
  BVFreeBVCorrectionRef(0);
  FAILS(BVDoCorrection(0, 0, 0, 0, 0));
  FAILS(BVCorrectionReadData(0, 0));
  FAILS(BVCorrectionWriteData(0, 0));
  FAILS(BVCorrectionSetData(0, 0, 0, 0));
  FAILS(BVCorrectionGetDataInfo(0, 0, 0, 0, 0, 0));
  FAILS(BVCorrectionGetDataSample(0, 0, 0, 0, 0, 0));
  IS_NULL(BVCorrectionWriteToMemory(0, 0));
  DECLARED(BVInitFileConversion);  // null folders are fine, and it would make them
  BVDeInitFileConversion();
  MAKES(BVFileConversionRef, BVNewFileConversionRef, BVFreeFileConversionRef);
  BVFreeFileConversionRef(0);
  FAILS(BVFileConversionLoadConfig(0, 0));
  FAILS(BVFileConversionSaveConfig(0));
  FAILS(BVFileConversionSetOption(0, 0, 0));
  FAILS(BVFileConversionGetOption(0, 0, 0, 0));
  FAILS(BVFileConversionGetTrafo(0, 0, 0, 0, 0, 0));
  FAILS(BVConvertFile(0, 0, 0, 0, 0, 0));
  MAKES(BVAutoSetupRef, BVNewAutoSetupRef, BVFreeAutoSetupRef);
  BVFreeAutoSetupRef(0);
  FAILS(BVAutoSetupSetOption(0, 0, 0));
  FAILS(BVAutoSetup(0, 0));
  FAILS(BVEnumInfo(0, 0, 0, 0));
  FAILS(BVImport(0, 0, 0));
  MAKES(BVColorSpaceRef, BVNewColorSpaceRef, BVFreeColorSpaceRef);
  BVFreeColorSpaceRef(0);
  FAILS(BVColorSpaceSetType(0, 0));
  IS_NULL(BVColorSpaceGetType(0));
  IS_NULL(BVColorSpaceGetDim(0));
  FAILS(BVColorSpaceSetChannelName(0, 0, 0));
  IS_NULL(BVColorSpaceGetChannelName(0, 0, 0, 0));
  FAILS(BVColorSpaceSetString(0, 0));
  FAILS(BVColorSpaceGetString(0, 0, 0));
  FAILS(BVColorSpaceSetICCProfile(0, 0));
  IS_NULL(BVColorSpaceGetICCProfile(0));
  IS_NULL(BVNewTintoraPlugin(0));
  printf("%d faults\n", faults);
  return faults != 0;
}
