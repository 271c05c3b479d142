// The steps that the conversion of a document goes through, each in a file of its own.
#pragma once

#include "convert/job/Job.h"
#include "image/PixMapProcessor.h"

class BVICCColorMatcher;

// A PDF whose pages were made for different printing conditions, run by run. False, and nothing
// done, for one whose pages say nothing of that. The document is that of the job's input.
bool ConvertByOutputIntents(ConversionJob& job, PDFDoc& document, const BVDataBase& configuration,
                            Nesting nesting);

// Tells which pages a range (PDFPageRange) converted, and which left the document.
void ReportPages(const BVString& range, i32 option, i32 pageCount, BVReport& report);

// Names the outputs after the current files, whose kind and number may have changed.
void MatchOutputsToFiles(ProcessingInfo& info);

void ConvertPDF(ProcessingInfo& info, const BVFileSpec& output, const ConversionSettings& settings,
                BVICCColorMatcher& matcher, BVPixMapProcessor* imageProcessor,
                BVProgress* progress);
// The output may get another format, and then another name. `countsInk` becomes false for an image
// whose inks cannot be compared.
void ConvertImage(ProcessingInfo& info, const BVFileSpec& input, BVFileSpec& output,
                  const ConversionSettings& settings, BVICCColorMatcher& matcher,
                  BVPixMapProcessor* imageProcessor, BVProgress* progress, bool& countsInk);

// Warns when the output does not carry the profile that the configuration wants.
void VerifyOutput(ProcessingInfo& info, const ConversionSettings& settings);
// What the counted inks of the job take of all that a picture takes.
BVVector SelectCountedInks(const BVVector& amounts, const BVPixMap& image,
                           const ProcessingInfo& info);
// Reports how much ink the conversion saves.
void CalcInkSaving(ProcessingInfo& info, const ConversionSettings& settings, BVProgress* progress);
