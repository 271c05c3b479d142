// Formats that are not built yet. Whoever builds one takes it out of here.
#include "base/core/Templates.h"
#include "base/io/TinyXMLWriter.h"
#include "chart/format/ChartFormats.h"

namespace {

[[noreturn]] void NotAvailable(const char* what) {
  BVRaise(BVError::UndefProc, "ChartFormats", __LINE__,
          (BVString(what) + " are not available in this build").CStr());
}

}  // namespace

void ReadChartFromCGATSXML(BVColorChart&, const BVPtr<BVTinyXMLWriter>&) {
  NotAvailable("CGATS files in XML");
}
void SaveChartAsCGATSXML(const BVColorChart&, const BVFileSpec&) {
  NotAvailable("CGATS files in XML");
}
void SaveChartAsImage(const BVColorChart&, const BVFileSpec&) {
  NotAvailable("Pictures of charts");
}
