// Conversions inside the conversion of a document. Each has settings of its own, but reads the
// document as the job does: with its passwords, and without the pages and layers that are none of
// its business. All of them are made here.
#pragma once

#include "convert/job/Job.h"

// What one takes over from its file.
enum class Extent {
  kAll,        // for results, which have lost the rest already
  kRemaining,  // without the pages and layers that leave the document
  kLeftAlone,  // these layers, and nothing else
};

// The settings that a caller completes. Without "PDFLayerRules" there are no layers that count.
BVDataBase MakeNestedSettings(const ProcessingInfo& info, Nesting nesting, Extent extent);

// Converts into a temporary file that goes with the job. It has no encryption, since the programs
// that draw pages know no passwords. Progress and report may be null.
BVFileSpec RunNestedConversion(ProcessingInfo& info, Nesting nesting, const BVFileSpec& input,
                               const BVDataBase& settings, BVProgress* progress, BVReport* report);
