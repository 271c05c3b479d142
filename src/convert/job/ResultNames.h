// A result may need another name than the host gave it: another format has another extension, and
// the pages of a document have numbers. Such a name never costs a file that others wrote.
#pragma once

#include "convert/job/Job.h"

// Error 18, which names the file in the way, unless the host chose this name, or this library wrote
// what stands there and the job does not read it.
void CheckResultName(const ConversionJob& job, const BVFileSpec& file);
// Pictures that were copied say who wrote their source. Under a name that the host did not give
// they get a few bytes behind their end, where no program looks, so that a later result can replace
// them.
void SignCopy(const ConversionJob& job, const BVFileSpec& file);
// The same for a report that a document writer made, whatever its title and its language: texts get
// a last line, and markup a comment. Other kinds tell it by themselves.
void SignReport(const BVFileSpec& file);
