// The chain of filters that each paint element goes through before it is written.
#include "convert/pdf/ConvertPageFilter.h"

bool PDFConvertPageFilter::FilterElement(i32) {
  return false;
}
