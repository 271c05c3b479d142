/*
 * Raises PDF failures as one common BVError; the code only picks the message for an empty text and
 * is otherwise not passed on.
 */
#include "pdf/object/PDFError.h"

#include "base/core/Error.h"

void ThrowPDFError(i32 code, const BVString& text, const char* source, i32 line) {
  BVString message = text;
  if (message.IsEmpty()) {
    message = code == pdfErrPermisssionDenied
                  ? BVString("A password is required for this PDF file.")
                  : BVString::Format("PDF error %d", code);
  }
  BVRaise(BVError::PDFError, source, line, message.CStr(), BVError::kNoStackTrace);
}
