// Prepares a document for the outside program that flattens it: colours get the profiles that they
// are meant in, so that the program mixes them as they will be printed.
#pragma once

#include "convert/job/Job.h"

// Replaces the current file by a prepared one.
void PreprocessForTransparencyReduction(ProcessingInfo& info, bool willBeRasterized);
// Another version of the document, with the same pages and layers.
BVFileSpec PreprocessAlike(ProcessingInfo& info, const BVFileSpec& file, bool willBeRasterized);
// Which colours pages get before a program draws them that knows no profiles of more inks than
// four, and prints gray with a profile in four.
enum class PageColors {
  kDocument,
  kDocumentAndRGB,  // RGB stays
  kDocumentGray,    // and so does Lab
  kDestination,     // all but spot colours are done then
};
// The numbers of the pages begin with 1.
void ConvertPages(ProcessingInfo& info, const BVArray<i32>& pages, PageColors colors);
