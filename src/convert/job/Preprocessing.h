// Prepares a document for the outside program that flattens it: colours get the profiles that they
// are meant in, so that the program mixes them as they will be printed.
#pragma once

#include "convert/job/Job.h"

// Replaces the current file by a prepared one.
void PreprocessForTransparencyReduction(ProcessingInfo& info, bool willBeRasterized);
// Converts the colours of these pages, numbers from 1 on, to those of the document, with or without
// RGB. The program knows no profiles of more inks than four, and prints gray with a profile in
// four.
void ConvertPagesToDocumentColors(ProcessingInfo& info, const BVArray<i32>& pages,
                                  bool convertsRGB);
