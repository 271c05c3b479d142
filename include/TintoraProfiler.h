// TintoraProfiler: ICC profiles from measurements, colour conversion, and reports on it.
//
// The whole interface is plain C. Load the library at run time or link it; a host needs this header
// and nothing else. docs/hosts.md has a first program.
//
// Results. Functions that answer an int32_t answer 0 for success, else an error code:
//    1 not available in this build        9 not found              51 out of range
//    2 unexpected failure                10 wrong colour type      56 cancelled
//    3 null handle or bad argument       19 malformed data         77 read-only
//    4 out of memory                     20 no such object         81 not initialised
//    6 buffer too small                  23 wrong number of values
// and others that BVTintoraGetInfo ("LastErrorString") explains. Functions that make an object
// answer null on failure. No C++ exception ever leaves a function.
//
// Ownership. A handle lives from the function that answers it to the matching Free function; null
// may be freed. Objects behind handles hold on to what they need: a profile may be freed while a
// transform made from it lives on. The library never keeps a pointer to your buffers, and copies
// texts that you pass.
//
// Threads. Any function may be called on any thread, but one handle by one thread at a time. Two
// exceptions: several threads may convert pixels through one link table at once (BVLink8Match and
// its kin) as long as none fills or loads it; and BVInitFileConversion and BVDeInitFileConversion
// must not overlap other calls of their family. Handles made from the same exception or
// replacement transform share it, and count as one handle.
//
// Arithmetic. Hosts may let floating-point errors trap, as Pascal does: no call ends by that. Their
// functions that the library calls run without such traps, and round as usual.
//
// Texts are zero-terminated UTF-8; paths use "/". Colour types and other signatures are four
// characters in one number, first character highest: 'RGB ' is BV_SIGNATURE ('R', 'G', 'B', ' ').
// Colours are doubles in the range of their type: RGB 0 to 255, inks 0 to 100, Lab 0 to 100 and
// -128 to 127, XYZ with 100 for white.
#ifndef TINTORA_PROFILER_H
#define TINTORA_PROFILER_H

#include <stdint.h>

#ifndef BV_EXPORT  // "cc -E -P -DBV_EXPORT=" makes plain declarations, for FFI and cffi
#ifdef __GNUC__
#define BV_EXPORT __attribute__((visibility("default")))
#else
#define BV_EXPORT
#endif
#endif

#define BV_SIGNATURE(a, b, c, d) \
  ((uint32_t)(a) << 24 | (uint32_t)(b) << 16 | (uint32_t)(c) << 8 | (uint32_t)(d))

#ifdef __cplusplus
extern "C" {
class TintoraPlugin;
#else
typedef struct TintoraPlugin TintoraPlugin;
#endif

typedef struct BVFileSpecTag* BVFileSpecRef;      // the path of a file
typedef struct BVICCProfileTag* BVICCProfileRef;  // an ICC profile
typedef struct BVTrafoTag* BVTrafoRef;            // a transform, link table or linearisation
typedef struct BVProfilerTag* BVProfilerRef;      // settings and data of a profile calculation
typedef struct BVCorrectionTag* BVCorrectionRef;  // measurement data being corrected
typedef struct BVFileConversionTag* BVFileConversionRef;  // one configuration for converting files
typedef struct BVAutoSetupTag* BVAutoSetupRef;            // choices that make a configuration
typedef struct BVColorSpaceTag* BVColorSpaceRef;          // a colour type and its channels' names

// Told how far a long operation is: `permille` of `total`, which is 1000. -1000 says nothing about
// the progress and only asks. Any answer but 0 stops the operation, which then answers that number;
// 56 is the usual one. Called on the thread that called the library. BVConvertFile never goes
// back and ends at 1000. Other conversions may begin at 0 again, when they have to calculate a
// device link on their way, and may end without telling 1000. It may itself convert other files.
typedef int32_t (*BVProgressCallback)(int32_t permille, int32_t total, void* user);
// Writes the values of sample `index`, one for each channel of the data set's type; 0 for success.
typedef int32_t (*BVVectorCallback)(int32_t index, double* values, void* user);
// Converts one colour; 0 for success. May be called on several threads at once.
typedef int32_t (*BVTrafoCallback)(const double* in, double* out, void* user);
// Gets one listed item; any answer but 0 ends the list. The texts live during the call only.
typedef int32_t (*BVEnumCallback)(const char* first, const char* second, void* user);
// Gets one event of an import.
typedef void (*BVImportCallback)(const char* eventName, const char* text, void* user);

// A table of colours that the host keeps: the library asks for them one by one. How many there are
// is an argument of the function that takes the table. See BVInitVectorDataSet.
typedef struct {
  uint32_t colorType;
  BVVectorCallback callback;
  void* user;
} BVVectorDataSet;

// ---- Memory ----

// Null when there is no such memory.
BV_EXPORT void* BVNewMemory(int32_t size);
// For blocks of BVNewMemory and those that the library hands out.
BV_EXPORT void BVFreeMemory(void* block);

// ---- The library as a whole ----

// "Version", or "LastErrorString": what the last failure on any thread was. A buffer that cannot
// take the text and its zero byte is error 6.
BV_EXPORT int32_t BVTintoraGetInfo(const char* key, char* buffer, int32_t size);
// Options for the whole process:
//   "LogFile"      a path (error 12 when it cannot be written); "DEFAULT" for the standard log;
//                  empty switches logging off
//   "DensityMode"  "Status-A", "Status-E", "Status-I", "Status-T", "Status-M" or "Maximum-Density"
//   "OOGColor", "OOGLimit", "OOGMethod"  how colours out of gamut are marked, by an intent plus 64
//   "CustomRendering1MergeAbsoluteRelative", "CustomRendering1ScaleLuminance",
//   "CustomRendering1WhiteBlackGamutMethods"  the rendering intent that hosts define, number 21
BV_EXPORT int32_t BVTintoraSetOption(const char* name, const char* value);

// ---- File specifications ----

BV_EXPORT BVFileSpecRef BVNewFileSpecRef(void);
BV_EXPORT void BVFreeFileSpecRef(BVFileSpecRef spec);
// Sets the path and answers `spec`, so that a handle can be made and set in one expression.
BV_EXPORT BVFileSpecRef BVName2FileSpec(BVFileSpecRef spec, const char* path);
// The file's name, or its whole path. As with strncpy, a text of `size` bytes or more fills the
// buffer without a terminating zero.
BV_EXPORT void BVFileSpec2Name(BVFileSpecRef spec, char* buffer, uint32_t size);
BV_EXPORT void BVFileSpec2FullName(BVFileSpecRef spec, char* buffer, uint32_t size);

// ---- ICC profiles ----

BV_EXPORT BVICCProfileRef BVNewICCProfileRef(void);
BV_EXPORT void BVFreeICCProfileRef(BVICCProfileRef profile);
// Read a whole profile into the handle, in place of what it held.
BV_EXPORT int32_t BVReadProfile(BVICCProfileRef profile, BVFileSpecRef file);
BV_EXPORT int32_t BVReadProfileFromMemory(BVICCProfileRef profile, const void* data, uint32_t size);
// Writes the profile and gives it the file's name as its description; flags: 2 writes version 2,
// 4 version 4, with the same colours, 0 the profile's own. A name that ends in ".txt" and the like
// gets the measurement data that the profile holds, ".acv" its tone curves. An existing file is
// replaced only once the new one is complete. A profile that was calculated for one of the displays
// is installed as well.
BV_EXPORT int32_t BVWriteProfile(BVICCProfileRef profile, BVFileSpecRef file, uint32_t flags);
// Call it with a null buffer first: `size` then tells how many bytes it takes.
BV_EXPORT int32_t BVWriteProfileToMemory(BVICCProfileRef profile, void* buffer, uint32_t capacity,
                                         uint32_t* size);
// "ChannelInfo0" and so on for the inputs, "DstChannelInfo0" and so on for the outputs of a device
// link: name, colour type and colour of a channel, such as "Orange,Lab,65 50 70".
BV_EXPORT int32_t BVGetProfileOption(BVICCProfileRef profile, const char* name, char* buffer,
                                     int32_t size);
// Changes a channel in the list of colorants. A profile without one stays as it is: no error.
BV_EXPORT int32_t BVSetProfileOption(BVICCProfileRef profile, const char* name, const char* value);
// Tests the quality of a profile and repairs what it can. `options` has lines of the form
// "Test=Standard", "Fix=true", "Rendering=0"; docs/profiler.md lists the tests, and another name
// runs none, answers 0 and writes no report. `repaired` gets 1 when something was mended; `report`
// gets a text on what was found. The last three may be null.
BV_EXPORT int32_t BVCheckProfile(BVICCProfileRef profile, const char* options, uint32_t* repaired,
                                 BVFileSpecRef report);

// ---- Transforms from profiles ----

// Rendering intents: 0 perceptual, 1 relative colorimetric, 2 saturation, 3 absolute colorimetric,
// 10 relative with black-point compensation, 20 the one that the profile's header names, 21 the one
// that the host defines. With 64 added, colours out of gamut are marked.

// From the profile's device colours to Lab or XYZ (`direction` 1) or back (0): BVGetTrafoDstType or
// BVGetTrafoSrcType tells which of the two. A named-colour profile has no such transform: `out` is
// then null, and the answer 0.
BV_EXPORT int32_t BVGetICCProfileTrafo(BVTrafoRef* out, BVICCProfileRef profile, uint32_t direction,
                                       uint32_t intent);
// One transform through all profiles, first to last. `intents` has one entry for each profile, or
// is null for 0 throughout; each step from one profile to the next takes the entry of the first of
// the two. Null profiles and files are left out.
BV_EXPORT int32_t BVConcatICCProfileRefs(BVTrafoRef* out, uint32_t count,
                                         const BVICCProfileRef* profiles, const uint32_t* intents);
BV_EXPORT int32_t BVConcatICCProfiles(BVTrafoRef* out, uint32_t count, const BVFileSpecRef* files,
                                      const uint32_t* intents);
// As above, with a given colour type at either end: 'Lab ' as `dstType`, for instance, where the
// chain may also end in XYZ. 0 leaves an end as it is; a type that is not in reach is error 10.
BV_EXPORT int32_t BVConcatICCProfilesEx(BVTrafoRef* out, uint32_t srcType, uint32_t dstType,
                                        uint32_t count, const BVFileSpecRef* files,
                                        const uint32_t* intents);

// ---- Transforms ----

// The identity.
BV_EXPORT BVTrafoRef BVNewBVTrafoRef(void);
// A transform that calls the host for each colour, with at most 16 channels a side. A dimension of
// 0 follows from its type. Without a function it is the plain conversion between the two types.
BV_EXPORT BVTrafoRef BVNewCustomTrafoRef(int32_t srcDim, uint32_t dstDim, uint32_t srcType,
                                         uint32_t dstType, BVTrafoCallback fn, void* user);
// `trafo` with colours that keep to rules of their own, such as pure black staying pure.
BV_EXPORT BVTrafoRef BVNewExceptionTrafoRef(BVTrafoRef trafo, uint32_t flags,
                                            double tolerancePercent, const char* rules);
// One after the other; null handles are left out.
BV_EXPORT BVTrafoRef BVConcatenateTrafos(BVTrafoRef t1, BVTrafoRef t2, BVTrafoRef t3, BVTrafoRef t4,
                                         BVTrafoRef t5, BVTrafoRef t6);
// For every kind of transform handle.
BV_EXPORT void BVFreeBVTrafoRef(BVTrafoRef trafo);
// Converts one colour. For pixels fill a link table from the transform; it is a thousand times
// faster.
BV_EXPORT int32_t BVDoTrafo(BVTrafoRef trafo, const double* in, double* out);
// How many values a colour has on either side, and its type; 0 where any will do.
BV_EXPORT uint32_t BVGetTrafoSrcDim(BVTrafoRef trafo);
BV_EXPORT uint32_t BVGetTrafoDstDim(BVTrafoRef trafo);
BV_EXPORT uint32_t BVGetTrafoSrcType(BVTrafoRef trafo);
BV_EXPORT uint32_t BVGetTrafoDstType(BVTrafoRef trafo);
// "ReplaceMode", "ReplaceSpot" and "ReplaceGradient" make chosen colours come out as others, such
// as "CMYK 0 100 100 0 CMYK 0 90 80 0 Mode 1"; "WhiteBase" and "Observer" set what a transform
// between colorimetric types refers to, for every handle that shares it. Other names are ignored.
BV_EXPORT int32_t BVSetTrafoOption(BVTrafoRef trafo, const char* name, const char* value);

// ---- Link tables: the way for pixels ----

// A link table is filled once from any transform and then converts pixels of 8 and 16 bits. The
// names with 8 and with 16 mean the same table; only the Match functions differ.

BV_EXPORT BVTrafoRef BVNewBVLink16Ref(void);
BV_EXPORT void BVFreeBVLink16Ref(BVTrafoRef link);
// The table gets 2^gridExponent + 1 points for each input channel: 4 gives 17, 5 gives 33, 6 gives
// 65. 0 chooses.
BV_EXPORT int32_t BVColorTrafo2Link16(BVTrafoRef link, BVTrafoRef trafo, uint32_t gridExponent);
// Converts `pixels` interleaved pixels; behind the channels of each lie `srcExtra` samples that are
// skipped and `dstExtra` that are left as they are (an alpha channel, say). `src` and `dst` may be
// the same buffer where a pixel has the same size on both sides.
BV_EXPORT int32_t BVLink16Match(BVTrafoRef trafo, uint32_t pixels, const uint16_t* src,
                                uint16_t* dst, uint32_t srcExtra, uint32_t dstExtra,
                                BVProgressCallback cb, void* user);
// The same for planes, one address for each channel; a step of 1 is a tightly packed plane.
BV_EXPORT int32_t BVLink16MatchPlanes(BVTrafoRef trafo, uint32_t pixels, const uint16_t* const* src,
                                      uint16_t* const* dst, uint32_t srcStep, uint32_t dstStep,
                                      BVProgressCallback cb, void* user);
// A table that cannot be loaded leaves the old one in place.
BV_EXPORT int32_t BVLoadLink16(BVTrafoRef link, const char* path);
BV_EXPORT int32_t BVLoadLink16FromMemory(BVTrafoRef link, const void* data, int32_t size);
BV_EXPORT int32_t BVSaveLink16(BVTrafoRef link, const char* path);
BV_EXPORT int32_t BVSaveLink16ToMemory(BVTrafoRef link, void* buffer, uint32_t capacity,
                                       uint32_t* size);

BV_EXPORT BVTrafoRef BVNewBVLink8Ref(void);
BV_EXPORT void BVFreeBVLink8Ref(BVTrafoRef link);
BV_EXPORT int32_t BVColorTrafo2Link8(BVTrafoRef link, BVTrafoRef trafo, uint32_t gridExponent);
BV_EXPORT int32_t BVLink8Match(BVTrafoRef trafo, uint32_t pixels, const uint8_t* src, uint8_t* dst,
                               uint32_t srcExtra, uint32_t dstExtra, BVProgressCallback cb,
                               void* user);
BV_EXPORT int32_t BVLink8MatchPlanes(BVTrafoRef trafo, uint32_t pixels, const uint8_t* const* src,
                                     uint8_t* const* dst, uint32_t srcStep, uint32_t dstStep,
                                     BVProgressCallback cb, void* user);
BV_EXPORT int32_t BVLoadLink8(BVTrafoRef link, const char* path);
BV_EXPORT int32_t BVLoadLink8FromMemory(BVTrafoRef link, const void* data, int32_t size);
BV_EXPORT int32_t BVSaveLink8(BVTrafoRef link, const char* path);
BV_EXPORT int32_t BVSaveLink8ToMemory(BVTrafoRef link, void* buffer, uint32_t capacity,
                                      uint32_t* size);

// Several tables that work as one, for more inks than one table can hold: the first converts the
// process inks, each further one its extra ink. Convert pixels with the Match functions above.
BV_EXPORT BVTrafoRef BVNewBVMCLink16Ref(void);
// Fill it anew from transforms, or from device-link profiles. `gridExponents` may be null.
BV_EXPORT int32_t BVDLTrafos2MCLink16(BVTrafoRef mcLink, int32_t count, const BVTrafoRef* trafos,
                                      const uint32_t* gridExponents);
BV_EXPORT int32_t BVDLProfiles2MCLink16(BVTrafoRef mcLink, int32_t count, const char* const* paths,
                                        const uint32_t* gridExponents);
BV_EXPORT BVTrafoRef BVNewBVMCLink8Ref(void);
BV_EXPORT int32_t BVDLTrafos2MCLink8(BVTrafoRef mcLink, int32_t count, const BVTrafoRef* trafos,
                                     const uint32_t* gridExponents);
BV_EXPORT int32_t BVDLProfiles2MCLink8(BVTrafoRef mcLink, int32_t count, const char* const* paths,
                                       const uint32_t* gridExponents);

// ---- Linearisation ----

// Fills `set` and answers it.
BV_EXPORT BVVectorDataSet* BVInitVectorDataSet(BVVectorDataSet* set, uint32_t colorType,
                                               BVVectorCallback fn, void* user);
// One tone curve for each channel; the functions below fill it in place. At first it is the
// identity for CMYK.
BV_EXPORT BVTrafoRef BVNewBVLinearizationRef(void);
BV_EXPORT void BVFreeBVLinearizationRef(BVTrafoRef linearization);
// From `count` printed patches: their device values and what was measured. `inkLimits` has one
// value for each channel, or is null for none.
BV_EXPORT int32_t BVCalcLinearization(BVTrafoRef linearization, uint32_t count,
                                      const BVVectorDataSet* device,
                                      const BVVectorDataSet* measured, const double* inkLimits);
// The same towards a reference print.
BV_EXPORT int32_t BVCalcReferenceLinearization(BVTrafoRef linearization, uint32_t count,
                                               const BVVectorDataSet* device,
                                               const BVVectorDataSet* measured, int32_t refCount,
                                               const BVVectorDataSet* refDevice,
                                               const BVVectorDataSet* refMeasured);
BV_EXPORT int32_t BVCalcGrayBalance(BVTrafoRef linearization, uint32_t count,
                                    const BVVectorDataSet* device, const BVVectorDataSet* measured);
// Corrects the gray balance that the curves already have.
BV_EXPORT int32_t BVAdjustGrayBalance(BVTrafoRef linearization, uint32_t count,
                                      const BVVectorDataSet* device,
                                      const BVVectorDataSet* measured);
BV_EXPORT int32_t BVLimitSlope(BVTrafoRef linearization, double minSlope, double maxSlope);

// ---- Calculating profiles ----

BV_EXPORT BVProfilerRef BVNewBVProfilerRef(void);
// A profiler that mixes inks after the model of a reference profile.
BV_EXPORT BVProfilerRef BVNewMixProfilerRef(void);
BV_EXPORT void BVFreeBVProfilerRef(BVProfilerRef profiler);
// docs/profiler.md lists the options; a name that is none is error 3.
BV_EXPORT int32_t BVSetProfilerOption(BVProfilerRef profiler, const char* name, const char* value);
// `buffer` has no size: it must hold the longest value that you ask for, and measurement data kept
// as an option can be megabytes. "Version" and "LastErrorString" need no profiler.
BV_EXPORT int32_t BVGetProfilerOption(BVProfilerRef profiler, const char* name, char* buffer);
// "SrcProfile", "DstProfile", "AbstProfile", "RefProfile", "Src2DstProfile", "Dst2DstProfile",
// "DLMergeProfile" or "RefGamutProfile".
BV_EXPORT int32_t BVSetOptionProfile(BVProfilerRef profiler, const char* name,
                                     BVICCProfileRef profile);
// The measured chart: `count` patches, their device values and what was measured.
BV_EXPORT int32_t BVSetProfilerData(BVProfilerRef profiler, uint32_t count,
                                    const BVVectorDataSet* device, const BVVectorDataSet* measured);
BV_EXPORT int32_t BVSetProfilerTrafo(BVProfilerRef profiler, BVTrafoRef trafo);
// For handles of BVNewMixProfilerRef.
BV_EXPORT int32_t BVSetMixProfilerProfile(BVProfilerRef profiler, BVFileSpecRef file);
// Calculate the profile that the option "ProfileType" names, by itself that of a printer, into a
// handle or a file.
BV_EXPORT int32_t BVCalcProfile(BVProfilerRef profiler, BVICCProfileRef result,
                                BVProgressCallback cb, void* user);
BV_EXPORT int32_t BVSaveProfile(BVProfilerRef profiler, BVFileSpecRef file, BVProgressCallback cb,
                                void* user);
BV_EXPORT int32_t BVExportProfilerOptions(BVProfilerRef profiler, BVFileSpecRef file);
BV_EXPORT int32_t BVImportProfilerOptions(BVProfilerRef profiler, BVFileSpecRef file);
// The separation that the present settings make.
BV_EXPORT BVTrafoRef BVGetProfilerSeparation(BVProfilerRef profiler);

// ---- Device links from two profiles ----

// `linkType` 0 takes the inks as the destination's profile does, 1 keeps the part that black has in
// the source, 2 uses much black, 3 little; docs/links.md lists the others.
BV_EXPORT int32_t BVLinkProfiles(BVFileSpecRef output, BVFileSpecRef source,
                                 BVFileSpecRef destination, int32_t gridPoints, int32_t intent,
                                 int32_t linkType, BVProgressCallback cb, void* user);
BV_EXPORT int32_t BVLinkProfiles2Trafo(BVTrafoRef* out, BVFileSpecRef source,
                                       BVFileSpecRef destination, uint32_t intent,
                                       uint32_t linkType);
// A link fitted to samples: their device values in the source, the device values of the destination
// where the search for each begins, and the colours measured there. `intent` must be 3.
BV_EXPORT int32_t BVLinkProfilesEx(BVFileSpecRef output, BVFileSpecRef source,
                                   BVFileSpecRef destination, int32_t count,
                                   const BVVectorDataSet* srcDevice,
                                   const BVVectorDataSet* startDevice,
                                   const BVVectorDataSet* measured, uint32_t gridPoints,
                                   uint32_t intent, BVProgressCallback cb, void* user);

// ---- Correcting measurement data ----

BV_EXPORT BVCorrectionRef BVNewBVCorrectionRef(void);
BV_EXPORT void BVFreeBVCorrectionRef(BVCorrectionRef correction);
// "AddFile", "AddData", "Averaging", "Merge", "Redundancy", "Correct", "Smooth", "Rescale",
// "Brightener", "ToneValue", "White", "BlackOverprint", "ColorSpace" and "SaveFile" work on the
// data; "SmoothAmount" and the like are settings that later commands read: docs/charts.md lists
// them. Names are case-sensitive.
BV_EXPORT int32_t BVDoCorrection(BVCorrectionRef correction, const char* command, const char* value,
                                 BVProgressCallback cb, void* user);
// Adds what a file holds: CGATS, CxF, the measurements in an ICC profile and others.
BV_EXPORT int32_t BVCorrectionReadData(BVCorrectionRef correction, BVFileSpecRef file);
BV_EXPORT int32_t BVCorrectionWriteData(BVCorrectionRef correction, BVFileSpecRef file);
BV_EXPORT int32_t BVCorrectionSetData(BVCorrectionRef correction, uint32_t count,
                                      const BVVectorDataSet* device, const BVVectorDataSet* cie);
// Each address may be null. Error 7 while device values or colours are missing.
BV_EXPORT int32_t BVCorrectionGetDataInfo(BVCorrectionRef correction, uint32_t* samples,
                                          uint32_t* deviceChannels, uint32_t* cieChannels,
                                          uint32_t* deviceType, uint32_t* cieType);
// Capacities count doubles; with 0 that half is left out.
BV_EXPORT int32_t BVCorrectionGetDataSample(BVCorrectionRef correction, uint32_t index,
                                            uint32_t deviceCapacity, uint32_t cieCapacity,
                                            double* device, double* cie);
// The data as text, CGATS or CxF after the setting "Format". `size`, which may be null, gets its
// length. Free it with BVFreeMemory.
BV_EXPORT void* BVCorrectionWriteToMemory(BVCorrectionRef correction, uint32_t* size);

// ---- Converting files ----

// Once, before anything else of this family. Both folders may be null; the first is a path below
// the user's data folder ($XDG_DATA_HOME, else ~/.local/share), the second may stand anywhere, and
// is only read.
BV_EXPORT int32_t BVInitFileConversion(const char* workingFolder, const char* resourcesFolder);
// Saves the stored configurations, should that have failed when they were stored.
BV_EXPORT int32_t BVDeInitFileConversion(void);
BV_EXPORT BVFileConversionRef BVNewFileConversionRef(void);
BV_EXPORT void BVFreeFileConversionRef(BVFileConversionRef conversion);
BV_EXPORT int32_t BVFileConversionLoadConfig(BVFileConversionRef conversion, const char* name);
// Stores the configuration in the place that it was loaded from: with another "Name" it is renamed,
// not copied. A handle that has loaded none makes a new one. docs/hosts.md tells how to copy and
// delete one.
BV_EXPORT int32_t BVFileConversionSaveConfig(BVFileConversionRef conversion);
// Changes a key of the configuration in the handle, which BVFileConversionSaveConfig stores.
BV_EXPORT int32_t BVFileConversionSetOption(BVFileConversionRef conversion, const char* key,
                                            const char* value);
// The value of a key, or "LastErrorString": why the last BVConvertFile with this handle failed.
BV_EXPORT int32_t BVFileConversionGetOption(BVFileConversionRef conversion, const char* key,
                                            char* buffer, int32_t size);
// The transform that the configuration gives for a colour space; `objectKind` is 0 for images, 1
// for vector graphics. `source` and `destination` may be null; `destination` is filled.
BV_EXPORT int32_t BVFileConversionGetTrafo(BVFileConversionRef conversion, uint32_t colorType,
                                           BVColorSpaceRef source, BVColorSpaceRef destination,
                                           uint32_t objectKind, BVTrafoRef* out);
// A PDF document, or an image in the format of TIFF, JPEG, JPEG 2000 or Photoshop; the name of the
// destination says in which of these it is written. An image that this format cannot hold gets
// another one, and the name that goes with it: with an alpha or spot channel, "a.jpg" becomes
// "a.psd" or "a.tif". `report` gets a text on what was done, with the name as "OutputFile", and may
// be null.
BV_EXPORT int32_t BVConvertFile(BVFileConversionRef conversion, BVFileSpecRef source,
                                BVFileSpecRef destination, BVFileSpecRef report,
                                BVProgressCallback cb, void* user);

// A configuration from a few choices, which docs/hosts.md lists. It is stored under its name.
BV_EXPORT BVAutoSetupRef BVNewAutoSetupRef(void);
BV_EXPORT void BVFreeAutoSetupRef(BVAutoSetupRef setup);
BV_EXPORT int32_t BVAutoSetupSetOption(BVAutoSetupRef setup, const char* name, const char* value);
BV_EXPORT int32_t BVAutoSetup(const char* configurationName, BVAutoSetupRef setup);

// Lists what there is of a kind. The callback gets the name of each item, and an empty text, but
// for profiles: these come with their whole path, and with "Description", "ProfileClass", "DCS" and
// "PCS" in the text form that reports have.
//   "ICCProfiles"         the filter is "ProfileClass=prtr;DCS=CMYK;PCS=Lab", parts of it, or null
//   "SpotColorLibraries"  those that are installed
//   "SpotColors"          of the library or file that the filter names; of an image always all
//   "Configurations"
BV_EXPORT int32_t BVEnumInfo(const char* kind, const char* filter, BVEnumCallback fn, void* user);
// Installs what a file holds: configurations with all that they need, a library of spot colours, or
// an ICC profile; error 19 for any other file. It changes the shop: what has the name of something
// that is there replaces it, and events tell of all but presets. An imported configuration runs no
// program, and shows no documents or pictures of this machine, until you have set the keys for that
// yourself.
BV_EXPORT int32_t BVImport(const char* path, BVImportCallback fn, void* user);

// ---- Colour spaces ----

BV_EXPORT BVColorSpaceRef BVNewColorSpaceRef(void);
BV_EXPORT void BVFreeColorSpaceRef(BVColorSpaceRef space);
BV_EXPORT int32_t BVColorSpaceSetType(BVColorSpaceRef space, uint32_t colorType);
BV_EXPORT uint32_t BVColorSpaceGetType(BVColorSpaceRef space);
BV_EXPORT int32_t BVColorSpaceGetDim(BVColorSpaceRef space);
BV_EXPORT int32_t BVColorSpaceSetChannelName(BVColorSpaceRef space, uint32_t index,
                                             const char* name);
// Answers `buffer`, or null.
BV_EXPORT char* BVColorSpaceGetChannelName(BVColorSpaceRef space, uint32_t index, char* buffer,
                                           int32_t size);
// Type and names in one text: "5CLR Cyan Magenta Yellow Black \"Warm Red\"".
BV_EXPORT int32_t BVColorSpaceSetString(BVColorSpaceRef space, const char* text);
BV_EXPORT int32_t BVColorSpaceGetString(BVColorSpaceRef space, char* buffer, int32_t size);
// Colour spaces keep no profile: the first checks its arguments, the second always answers null.
BV_EXPORT int32_t BVColorSpaceSetICCProfile(BVColorSpaceRef space, BVICCProfileRef profile);
BV_EXPORT BVICCProfileRef BVColorSpaceGetICCProfile(BVColorSpaceRef space);

// ---- The facade ----

// Loads the library at `path` and answers an object whose operations call its functions; see
// TintoraPlugin.h. Null when there is no such library.
BV_EXPORT TintoraPlugin* BVNewTintoraPlugin(const char* path);

#ifdef __cplusplus
}
#endif

#endif
