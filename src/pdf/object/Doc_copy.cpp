#include "pdf/object/Doc.h"

PDFObj PDFDoc::CopyObject(const PDFObj&, bool, bool, bool, bool) {
  BVRaise(BVError::UndefProc, "PDFDoc", __LINE__, "Copying PDF objects is not there yet");
}
