// Soft masks of graphics states, whose values are no colours.
#include "convert/pdf/ColorProcessor.h"

void PDFColorProcessor::ProcessSoftMasks(const PDFObj&) {}
