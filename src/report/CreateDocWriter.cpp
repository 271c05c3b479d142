/*
 * Makes a new writer for a kind of file; a global setting can put a recorder in place of the text
 * writer.
 */
#include "base/io/FileSpec.h"
#include "base/settings/GlobalSettings.h"
#include "report/DocWriterRecorder.h"
#include "report/HTMLWriter.h"
#include "report/PDFWriter.h"
#include "report/TextWriter.h"
#include "report/XMLWriter.h"

BVPtr<BVDocWriter> CreateDocWriter(u32 fileKind) {
  switch (fileKind) {
    case BVFileSpec::kText:
      if (BVGlobalSettings::GetBool("DocWriterRecorderText", false, true)) {
        return BVNew<BVDocWriterRecorder>();
      }
      return BVNew<BVTextWriter>();
    case BVFileSpec::kPDF:
      return BVNew<BVPDFWriter>();
    case BVFileSpec::kHTML:
      return BVNew<BVHTMLWriter>();
    case BVFileSpec::kXML:
      return BVNew<BVXMLWriter>();
    default:
      // A kind without a back end raises an error, so callers need not expect a null writer.
      BVRaise(BVError::GeneralErr, "BVDocWriter", __LINE__);
  }
}
