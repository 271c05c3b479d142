// Prepares a document for the outside program that flattens it: colours get the profiles that they
// are meant in, so that the program mixes them as they will be printed.
#pragma once

#include "convert/job/Job.h"

// Replaces the current file by a prepared one.
void PreprocessForTransparencyReduction(ProcessingInfo& info, const BVConfiguration& configuration,
                                        bool willBeRasterized);
