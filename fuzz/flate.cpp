// Seeds: tests/data/filter
#include "fuzz/FuzzFilter.h"

void Fuzz(const std::string& data) {
  PDFDecodeParameters parameters;
  parameters.hasPredictor = true;
  parameters.predictor = 15;
  parameters.colors = 3;
  parameters.columns = 90;
  FuzzFilter(data, "FlateDecode", parameters);
  parameters.predictor = 2;
  // The size of the data picks 1, 2, 4, 8 or 16 bits: 7 bytes give 1 << 2 = 4.
  parameters.bitsPerComponent = 1 << data.size() % 5;
  FuzzFilter(data, "FlateDecode", parameters);
}
