// Brings a job's own copy of its configuration into the form that the conversion works with, and
// the colour matcher with it.
#pragma once

#include "convert/job/Job.h"
#include "convert/job/SpotColorSettings.h"

// The output intent is that of the document, undefined without one. Error 52 for a range of pages
// that says nothing.
void SetupColorMatcher(const ConversionJob& job, BVConfiguration& configuration, u32 fileKind,
                       const BVProfileSpec& outputIntent, const BVDocumentSpotColors& spotColors,
                       BVICCColorMatcher& matcher);

// The inks of a PDF document, with the libraries that it brings.
BVDocumentSpotColors GetDocumentSpotColors(const PDFInfo& info);
