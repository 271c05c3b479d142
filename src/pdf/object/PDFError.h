// The failures that only PDF code knows. To the outside all of them are error 62; the text tells
// them apart.
#pragma once

#include "base/core/String.h"

#define PDF_ERRORS(X)             \
  X(1, pdfErrExpectedBoolean)     \
  X(2, pdfErrExpectedNumber)      \
  X(3, pdfErrExpectedName)        \
  X(4, pdfErrExpectedDict)        \
  X(5, pdfErrExpectedArray)       \
  X(6, pdfErrExpectedStream)      \
  X(7, pdfErrExpectedNull)        \
  X(8, pdfErrExpectedString)      \
  X(9, pdfErrInvalidObj)          \
  X(10, pdfSynErrUnexpectedType)  \
  X(11, pdfSynErrSyntax)          \
  X(12, pdfErrNoHeader)           \
  X(13, pdfErrNoStartXRef)        \
  X(14, pdfErrBadFilterName)      \
  X(15, pdfErrBadParm)            \
  X(16, pdfErrNoMemory)           \
  X(17, pdfErrFilterNotAvailable) \
  X(18, pdfErrBadData)            \
  X(19, pdfErrUnknownColorSpace)  \
  X(20, pdfErrRead)               \
  X(21, pdfErrUnexpectedEOF)      \
  X(22, pdfErrPermisssionDenied)  \
  X(23, pdfErrMissingObject)      \
  X(24, pdfErrBadColorSpace)

enum PDFErrorCode : i32 {
#define PDF_ERROR(code, name) name = code,
  PDF_ERRORS(PDF_ERROR)
#undef PDF_ERROR
};

// Without a text, people read that a password is required (22) or else the number of the error.
[[noreturn]] void ThrowPDFError(i32 code, const BVString& text, const char* source, i32 line);
