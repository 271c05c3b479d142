// What the examples in these pages take for granted: headers, and things that are there already. In
// all pages a name stands for the same thing. See tools/check-docs.
#ifdef __cplusplus
#include "base/core/Array.h"
#include "base/core/Mutex.h"
#include "base/core/Templates.h"
#include "base/io/File.h"
#include "base/io/Filters.h"
#include "base/io/NewFile.h"
#include "base/platform/Locks.h"
#include "base/settings/ConfigurationKeys.h"
#include "chart/format/CxFReader.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/Colors.h"
#include "color/table/LinkGenericTrafo.h"
#include "convert/pdf/ColorProcessor.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/ConversionSettings.h"
#include "device/inverse/InvColorTrafo.h"
#include "device/monitor/MonitorCalibrator.h"
#include "device/profile/ICCProfileLink.h"
#include "device/profile/ICCProfileMntr.h"
#include "device/profile/ICCProfilePrtr.h"
#include "icc/display/Gamma.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/tag/ICCColorTags.h"
#include "image/codec/PixMapCodecs.h"
#include "link/ColorException.h"
#include "link/DeviceLink.h"
#include "match/ICCColorMatcher.h"
#include "match/ICCTrafoMgr.h"
#include "math/fit/CheckPoints.h"
#include "math/fit/InterpolationPointSet.h"
#include "math/fit/Minimize.h"
#include "math/grid/TrafoLutTrafo.h"
#include "math/linear/PointSet.h"
#include "math/trafo/RefTrafo.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/Info.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageTree.h"
#include "pdf/shading/FunctionTrafo.h"
#include "report/DocWriter.h"

// Declares the names that the examples of the documentation use without introducing them, one set
// for C++ and one for C, chosen by __cplusplus. Apart from this type they are declarations without
// definitions, so an example can be compiled with them but not linked. A name can have another
// type in each set: input is a buffer in C++ and a file in C.
struct Patch {
  BVString name;
  BVVector lab;
  double difference;
};

// With extern no constructor runs, and no object is made here.
extern BVFileSpec file, newFile, screen, press, otherPress;
extern BVBuffer input, output;
extern BVPtr<BVTrafo> trafo;
extern BVPtr<BVICCProfile> profile;
extern BVICCColorMatcher matcher;
extern BVConfiguration configuration;
extern ConversionSettings settings;
extern BVDataBase options;
extern BVReport report;
extern BVProgress* progress;
extern BVPtr<PDFDoc> doc;
extern PDFObj page, space;
extern BVMatrix device, measured;  // a column for each patch
extern BVVector black, white, newBlack, newWhite, maximumInks, parameters;
// A reference can stand for any class derived from BVErrorFunc.
extern BVErrorFunc& function;
extern BVPtr<BVColorSeparationBase> separation;
extern BVArray<Patch> patches;
extern BVArray<BVString> words;
extern BVArray<double> values;
extern BVString name;
extern double value, scale;
extern u32 count, offset, size, width, height;
// Each name needs its own star, or cmyk would be a single byte.
extern u8 *rgb, *cmyk;  // pixels

// The attribute lets an example with a result end in this call without a return after it.
[[noreturn]] void RaiseFormat(i32 line);
// Takes any number of values of any types, so an example can pass its results here and the
// compiler does not call them unused.
template <class... Things>
void Use(const Things&...);
#else
#include <stddef.h>
#include <TintoraProfiler.h>

// The C set uses the handles of the public header in place of classes, so an example for one
// language does not compile as the other where the types differ.
extern BVFileSpecRef screen, press, measurements, file, input, output, report;
extern BVTrafoRef trafo, link;
extern BVProfilerRef profiler;
extern BVICCProfileRef profile;
extern BVFileConversionRef conversion;
extern const char* text;
// Pixels are plain bytes in both sets, but rgba exists only here.
extern uint8_t *rgb, *rgba, *cmyk;  // pixels
extern uint32_t count;
#endif
