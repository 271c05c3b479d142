// The library as one C++ object, for hosts that choose a library file at run time, exchange it or
// drop it. BVNewTintoraPlugin makes the object. Whatever the loaded file lacks answers 1 or null.
//
// Operations are called by their place in the class: never reorder them, and add new ones at the
// end only.
#ifndef TINTORA_PLUGIN_H
#define TINTORA_PLUGIN_H

#include "TintoraProfiler.h"

#ifdef __GNUC__
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wnon-virtual-dtor"  // Release ends an object
#endif

// Every operation is pure virtual, so a host compiles against this header and needs only the
// function that makes the object. A call finds its target by position in the table of virtual
// functions: moving Unload or Reload up to Load would send hosts that are already built to the
// wrong operations.
class TintoraPlugin {
 public:
  // Loads the library at `path` in place of the one that the object had. Throws when it cannot be
  // loaded; the old one then stays.
  virtual void Load(const char* path) = 0;
  // Whether a loaded library has the function; a null name asks whether one is loaded.
  virtual bool HasFunction(const char* name) = 0;
  // Unloads the library and ends the object. There is no destructor to call.
  virtual void Release() = 0;

  // Each of these calls the function of its name with "BV" in front.
  virtual BVProfilerRef NewBVProfilerRef() = 0;
  // Also ends the handles of NewMixProfilerRef, which has no Free function of its own.
  virtual void FreeBVProfilerRef(BVProfilerRef profiler) = 0;
  // One count serves both tables, so a given index must mean the same patch in device and in
  // measured.
  virtual int32_t SetProfilerData(BVProfilerRef profiler, uint32_t count,
                                  const BVVectorDataSet* device,
                                  const BVVectorDataSet* measured) = 0;
  virtual int32_t SetProfilerTrafo(BVProfilerRef profiler, BVTrafoRef trafo) = 0;
  // A cancelled run answers the number that the callback returned. A callback that returns 1
  // therefore looks like a function that the library lacks; 56 avoids that.
  virtual int32_t SaveProfile(BVProfilerRef profiler, BVFileSpecRef file, BVProgressCallback cb,
                              void* user) = 0;
  virtual int32_t CalcProfile(BVProfilerRef profiler, BVICCProfileRef result, BVProgressCallback cb,
                              void* user) = 0;
  // Options, data and profiles collect in the handle, so set them before CalcProfile or
  // SaveProfile uses them.
  virtual int32_t SetProfilerOption(BVProfilerRef profiler, const char* name,
                                    const char* value) = 0;
  // Takes no size, unlike GetProfileOption, and so cannot report a buffer that is too small.
  virtual int32_t GetProfilerOption(BVProfilerRef profiler, const char* name, char* buffer) = 0;
  virtual int32_t SetOptionProfile(BVProfilerRef profiler, const char* name,
                                   BVICCProfileRef profile) = 0;
  virtual int32_t ImportProfilerOptions(BVProfilerRef profiler, BVFileSpecRef file) = 0;
  virtual int32_t ExportProfilerOptions(BVProfilerRef profiler, BVFileSpecRef file) = 0;
  // The transform is a handle of its own, to be freed with FreeBVTrafoRef.
  virtual BVTrafoRef GetProfilerSeparation(BVProfilerRef profiler) = 0;
  virtual int32_t LinkProfiles2Trafo(BVTrafoRef* out, BVFileSpecRef source,
                                     BVFileSpecRef destination, uint32_t intent,
                                     uint32_t linkType) = 0;
  // gridPoints is the number of points itself, not an exponent as in ColorTrafo2Link8: 17 here is
  // what 4 means there.
  virtual int32_t LinkProfiles(BVFileSpecRef output, BVFileSpecRef source,
                               BVFileSpecRef destination, int32_t gridPoints, int32_t intent,
                               int32_t linkType, BVProgressCallback cb, void* user) = 0;
  // count holds for all three tables, and one index must stand for the same sample in each.
  virtual int32_t LinkProfilesEx(BVFileSpecRef output, BVFileSpecRef source,
                                 BVFileSpecRef destination, int32_t count,
                                 const BVVectorDataSet* srcDevice,
                                 const BVVectorDataSet* startDevice,
                                 const BVVectorDataSet* measured, uint32_t gridPoints,
                                 uint32_t intent, BVProgressCallback cb, void* user) = 0;
  // The answer is the address passed in, so the call can stand as an argument of SetProfilerData.
  // The callback writes one double for each channel of colorType: 3 for Lab, 4 for CMYK.
  virtual BVVectorDataSet* InitVectorDataSet(BVVectorDataSet* set, uint32_t colorType,
                                             BVVectorCallback fn, void* user) = 0;
  // Acts on the whole process, not just on this object or on one handle.
  virtual int32_t TintoraSetOption(const char* name, const char* value) = 0;
  // Check out as well as the result, since 0 can come with a null transform.
  virtual int32_t GetICCProfileTrafo(BVTrafoRef* out, BVICCProfileRef profile, uint32_t direction,
                                     uint32_t intent) = 0;
  // Three profiles make two steps, which take intents[0] and intents[1]; the array still needs its
  // third entry.
  virtual int32_t ConcatICCProfiles(BVTrafoRef* out, uint32_t count, const BVFileSpecRef* files,
                                    const uint32_t* intents) = 0;
  virtual int32_t ConcatICCProfileRefs(BVTrafoRef* out, uint32_t count,
                                       const BVICCProfileRef* profiles,
                                       const uint32_t* intents) = 0;
  // The types are signatures of four characters: 'Lab ' is 0x4C616220, with its trailing space.
  virtual int32_t ConcatICCProfilesEx(BVTrafoRef* out, uint32_t srcType, uint32_t dstType,
                                      uint32_t count, const BVFileSpecRef* files,
                                      const uint32_t* intents) = 0;
  virtual BVFileSpecRef NewFileSpecRef() = 0;
  virtual void FreeFileSpecRef(BVFileSpecRef spec) = 0;
  // Answers the handle passed in, not a second one, so free it once. When NewFileSpecRef is called
  // in the argument, the answer is the only way to reach the new handle.
  virtual BVFileSpecRef Name2FileSpec(BVFileSpecRef spec, const char* path) = 0;
  // With a size of 8, a name of 7 bytes is terminated and one of 8 is not. Setting the last byte
  // to zero afterwards covers both.
  virtual void FileSpec2Name(BVFileSpecRef spec, char* buffer, uint32_t size) = 0;
  virtual void FileSpec2FullName(BVFileSpecRef spec, char* buffer, uint32_t size) = 0;
  // For libraries that have such a function; this one has none.
  virtual BVFileSpecRef FSSpec2FileSpec(const void* fsSpec, BVFileSpecRef spec) = 0;
  virtual BVICCProfileRef NewICCProfileRef() = 0;
  virtual void FreeICCProfileRef(BVICCProfileRef profile) = 0;
  virtual int32_t ReadProfile(BVICCProfileRef profile, BVFileSpecRef file) = 0;
  virtual int32_t WriteProfile(BVICCProfileRef profile, BVFileSpecRef file, uint32_t flags) = 0;
  // Takes two calls: the first with a null buffer to learn the size, the second with a block of
  // that size.
  virtual int32_t WriteProfileToMemory(BVICCProfileRef profile, void* buffer, uint32_t capacity,
                                       uint32_t* size) = 0;
  virtual int32_t ReadProfileFromMemory(BVICCProfileRef profile, const void* data,
                                        uint32_t size) = 0;
  // The handle is a BVTrafoRef, so the curves can also go where a transform is expected, such as
  // into ConcatenateTrafos.
  virtual BVTrafoRef NewBVLinearizationRef() = 0;
  virtual void FreeBVLinearizationRef(BVTrafoRef linearization) = 0;
  virtual int32_t CalcLinearization(BVTrafoRef linearization, uint32_t count,
                                    const BVVectorDataSet* device, const BVVectorDataSet* measured,
                                    const double* inkLimits) = 0;
  // refCount belongs to the two reference tables and count to the other two, so the prints may
  // differ in their number of patches.
  virtual int32_t CalcReferenceLinearization(BVTrafoRef linearization, uint32_t count,
                                             const BVVectorDataSet* device,
                                             const BVVectorDataSet* measured, int32_t refCount,
                                             const BVVectorDataSet* refDevice,
                                             const BVVectorDataSet* refMeasured) = 0;
  virtual int32_t CalcGrayBalance(BVTrafoRef linearization, uint32_t count,
                                  const BVVectorDataSet* device,
                                  const BVVectorDataSet* measured) = 0;
  // Starts from the curves in the handle, so CalcGrayBalance comes first.
  virtual int32_t AdjustGrayBalance(BVTrafoRef linearization, uint32_t count,
                                    const BVVectorDataSet* device,
                                    const BVVectorDataSet* measured) = 0;
  virtual int32_t LimitSlope(BVTrafoRef linearization, double minSlope, double maxSlope) = 0;
  virtual BVTrafoRef NewBVLink8Ref() = 0;
  virtual void FreeBVLink8Ref(BVTrafoRef link) = 0;
  // The table grows with the power of the input channels: for CMYK, exponent 4 makes 17^4 = 83521
  // points and 5 makes 33^4 = 1185921.
  virtual int32_t ColorTrafo2Link8(BVTrafoRef link, BVTrafoRef trafo, uint32_t gridExponent) = 0;
  // The extras count samples for each pixel. From RGB with alpha to CMYK, srcExtra is 1 and
  // dstExtra 0; both pixels then have 4 samples, so the conversion can run in place.
  virtual int32_t Link8Match(BVTrafoRef trafo, uint32_t pixels, const uint8_t* src, uint8_t* dst,
                             uint32_t srcExtra, uint32_t dstExtra, BVProgressCallback cb,
                             void* user) = 0;
  // Interleaved pixels can be passed too: for RGB, the addresses of the first three samples and a
  // step of 3.
  virtual int32_t Link8MatchPlanes(BVTrafoRef trafo, uint32_t pixels, const uint8_t* const* src,
                                   uint8_t* const* dst, uint32_t srcStep, uint32_t dstStep,
                                   BVProgressCallback cb, void* user) = 0;
  virtual int32_t SaveLink8(BVTrafoRef link, const char* path) = 0;
  virtual int32_t LoadLink8(BVTrafoRef link, const char* path) = 0;
  virtual int32_t SaveLink8ToMemory(BVTrafoRef link, void* buffer, uint32_t capacity,
                                    uint32_t* size) = 0;
  // size is signed here, unlike in ReadProfileFromMemory, so a block can have at most 2147483647
  // bytes.
  virtual int32_t LoadLink8FromMemory(BVTrafoRef link, const void* data, int32_t size) = 0;
  virtual BVTrafoRef NewBVLink16Ref() = 0;
  virtual void FreeBVLink16Ref(BVTrafoRef link) = 0;
  virtual int32_t ColorTrafo2Link16(BVTrafoRef link, BVTrafoRef trafo, uint32_t gridExponent) = 0;
  virtual int32_t Link16Match(BVTrafoRef trafo, uint32_t pixels, const uint16_t* src, uint16_t* dst,
                              uint32_t srcExtra, uint32_t dstExtra, BVProgressCallback cb,
                              void* user) = 0;
  virtual int32_t Link16MatchPlanes(BVTrafoRef trafo, uint32_t pixels, const uint16_t* const* src,
                                    uint16_t* const* dst, uint32_t srcStep, uint32_t dstStep,
                                    BVProgressCallback cb, void* user) = 0;
  virtual int32_t SaveLink16(BVTrafoRef link, const char* path) = 0;
  virtual int32_t LoadLink16(BVTrafoRef link, const char* path) = 0;
  virtual int32_t SaveLink16ToMemory(BVTrafoRef link, void* buffer, uint32_t capacity,
                                     uint32_t* size) = 0;
  virtual int32_t LoadLink16FromMemory(BVTrafoRef link, const void* data, int32_t size) = 0;
  // There is no Free function by this name; FreeBVTrafoRef ends the handle.
  virtual BVTrafoRef NewBVMCLink8Ref() = 0;
  // count is the number of links, not of inks: CMYK with two extra inks takes 3, the first for
  // CMYK and one for each extra ink.
  virtual int32_t DLProfiles2MCLink8(BVTrafoRef mcLink, int32_t count, const char* const* paths,
                                     const uint32_t* gridExponents) = 0;
  virtual int32_t DLTrafos2MCLink8(BVTrafoRef mcLink, int32_t count, const BVTrafoRef* trafos,
                                   const uint32_t* gridExponents) = 0;
  virtual BVTrafoRef NewBVMCLink16Ref() = 0;
  virtual int32_t DLProfiles2MCLink16(BVTrafoRef mcLink, int32_t count, const char* const* paths,
                                      const uint32_t* gridExponents) = 0;
  virtual int32_t DLTrafos2MCLink16(BVTrafoRef mcLink, int32_t count, const BVTrafoRef* trafos,
                                    const uint32_t* gridExponents) = 0;
  virtual BVProfilerRef NewMixProfilerRef() = 0;
  // Takes the path of a file, where SetOptionProfile takes a profile that is already in a handle.
  virtual int32_t SetMixProfilerProfile(BVProfilerRef profiler, BVFileSpecRef file) = 0;
  virtual BVTrafoRef NewBVTrafoRef() = 0;
  // fn may run on several threads at once, so whatever user points to must bear being used in
  // parallel.
  virtual BVTrafoRef NewCustomTrafoRef(int32_t srcDim, uint32_t dstDim, uint32_t srcType,
                                       uint32_t dstType, BVTrafoCallback fn, void* user) = 0;
  virtual void FreeBVTrafoRef(BVTrafoRef trafo) = 0;
  // Pass null for places that are not needed: two transforms leave t3 to t6 null. The parts may be
  // freed while the result lives on.
  virtual BVTrafoRef ConcatenateTrafos(BVTrafoRef t1, BVTrafoRef t2, BVTrafoRef t3, BVTrafoRef t4,
                                       BVTrafoRef t5, BVTrafoRef t6) = 0;
  virtual uint32_t GetTrafoSrcDim(BVTrafoRef trafo) = 0;
  virtual uint32_t GetTrafoDstDim(BVTrafoRef trafo) = 0;
  virtual uint32_t GetTrafoSrcType(BVTrafoRef trafo) = 0;
  virtual uint32_t GetTrafoDstType(BVTrafoRef trafo) = 0;
  // Neither array has a size: in must hold GetTrafoSrcDim values, and out must have room for
  // GetTrafoDstDim.
  virtual int32_t DoTrafo(BVTrafoRef trafo, const double* in, double* out) = 0;
  virtual BVTrafoRef NewExceptionTrafoRef(BVTrafoRef trafo, uint32_t flags, double tolerancePercent,
                                          const char* rules) = 0;
  // An unknown name is ignored, so a misspelt one does not show in the result.
  virtual int32_t SetTrafoOption(BVTrafoRef trafo, const char* name, const char* value) = 0;
  virtual int32_t GetProfileOption(BVICCProfileRef profile, const char* name, char* buffer,
                                   int32_t size) = 0;
  virtual int32_t SetProfileOption(BVICCProfileRef profile, const char* name,
                                   const char* value) = 0;

  // Drops the loaded library; all operations then call the one that made this object.
  virtual void Unload() = 0;

  virtual BVCorrectionRef NewBVCorrectionRef() = 0;
  virtual void FreeBVCorrectionRef(BVCorrectionRef correction) = 0;
  virtual int32_t CorrectionSetData(BVCorrectionRef correction, uint32_t count,
                                    const BVVectorDataSet* device, const BVVectorDataSet* cie) = 0;
  // Call this before CorrectionGetDataSample to learn how large its two arrays must be.
  virtual int32_t CorrectionGetDataInfo(BVCorrectionRef correction, uint32_t* samples,
                                        uint32_t* deviceChannels, uint32_t* cieChannels,
                                        uint32_t* deviceType, uint32_t* cieType) = 0;
  // Capacities are numbers of doubles, not bytes: 4 for a CMYK device value, 3 for Lab.
  virtual int32_t CorrectionGetDataSample(BVCorrectionRef correction, uint32_t index,
                                          uint32_t deviceCapacity, uint32_t cieCapacity,
                                          double* device, double* cie) = 0;
  virtual int32_t CorrectionReadData(BVCorrectionRef correction, BVFileSpecRef file) = 0;
  virtual int32_t CorrectionWriteData(BVCorrectionRef correction, BVFileSpecRef file) = 0;
  // The order of calls counts: a setting such as "SmoothAmount" must come before the "Smooth" that
  // reads it.
  virtual int32_t DoCorrection(BVCorrectionRef correction, const char* command, const char* value,
                               BVProgressCallback cb, void* user) = 0;
  virtual void* NewMemory(int32_t size) = 0;
  virtual void FreeMemory(void* block) = 0;
  // The block belongs to the caller and goes back through FreeMemory, not through the host's own
  // free.
  virtual void* CorrectionWriteToMemory(BVCorrectionRef correction, uint32_t* size) = 0;
  // "LastErrorString" is shared by all threads, so ask right after the failure, before another
  // call fails. A text of 5 bytes needs a size of 6.
  virtual int32_t TintoraGetInfo(const char* key, char* buffer, int32_t size) = 0;

  // Unloads the library and loads the same file again. Throws as Load does.
  virtual void Reload() = 0;
};

#ifdef __GNUC__
#pragma GCC diagnostic pop
#endif

#endif
