// Seeds: tests/data/filter
#include "fuzz/FuzzFilter.h"

// Decodes the data four times as 100 columns by 20 rows: with k of -1, 0 and 1, then with k of 0
// and byte alignment.
void Fuzz(const std::string& data) {
  PDFDecodeParameters parameters;
  parameters.faxColumns = 100;
  parameters.faxRows = 20;
  for (parameters.k = -1; parameters.k <= 1; ++parameters.k) {
    FuzzFilter(data, "CCITTFaxDecode", parameters);
  }
  parameters.k = 0;
  parameters.encodedByteAlign = true;
  FuzzFilter(data, "CCITTFaxDecode", parameters);
}
