// The colour spaces in which transparent objects of pages and forms are mixed.
#include "convert/pdf/ColorProcessor.h"

void PDFColorProcessor::HandleFormGroup(const PDFObj&, PDFPageFilter*) {}
void PDFColorProcessor::HandlePageGroup(const PDFObj&) {}
