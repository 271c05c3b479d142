// Settles what a job goes by, once: its configuration, the presets that this names, the wishes for
// this job alone, and what the document brings.
#pragma once

#include "convert/job/Job.h"
#include "convert/job/SpotColorSettings.h"
#include "convert/setup/ConversionSettings.h"

// Sets up the colour matcher by them as well. The output intent is that of the document, undefined
// without one. Error 52 for a range of pages that says nothing.
ConversionSettings SettleSettings(const ConversionJob& job, const BVDataBase& configuration,
                                  u32 fileKind, const BVProfileSpec& outputIntent,
                                  const BVDocumentSpotColors& spotColors,
                                  BVICCColorMatcher& matcher);

// The inks of a PDF document, with the libraries that it brings.
BVDocumentSpotColors GetDocumentSpotColors(const PDFInfo& info);
