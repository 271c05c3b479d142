// CGATS and IT8 text: keywords, a line with the names of the data fields, and the values, patch
// after patch. The text is taken apart once; then any of its colour groups (device values, Lab,
// spectra ...) can be had as a matrix, and the keywords with it. One reader serves one thread.
#pragma once

#include <functional>
#include <memory>

#include "math/linear/Matrix.h"

class BVChartInfo;
class BVFileSpec;
class BVStream;
struct IT8Document;

class IT8FormatReader {
 public:
  // A text without a table, or cut short, is error 19, with the line in its message. Tables of the
  // same fields are pages of one chart.
  explicit IT8FormatReader(const BVString& text);
  explicit IT8FormatReader(BVStream* stream);
  explicit IT8FormatReader(const BVFileSpec& file);
  ~IT8FormatReader();
  IT8FormatReader(const IT8FormatReader&) = delete;
  IT8FormatReader& operator=(const IT8FormatReader&) = delete;

  BVArray<u32> GetColorTypes() const;
  // The group of a type, a column for each patch. A class of types takes the best of its groups:
  // spectra before Lab before others. Unless it must be `exact`, a device type also takes one that
  // it is compatible with. `info`, if given, gets keywords, texts of patches and channel names. No
  // such group, or a value that is no number, is error 19, which names patch and value. Lists where
  // some patch has no device values at all have none: then the matrix is empty.
  BVMatrix GetData(u32 type, bool exact, BVChartInfo* info = nullptr) const;

 private:
  std::unique_ptr<IT8Document> document_;
};

// Device values count to 100, 255 or 65535: mostly the largest one tells. Where RGB ends at 100, so
// does the lightness of a patch (L*, negative where nobody knows it).
double FindDeviceScale(const BVMatrix& device, const std::function<double(i32)>& getLightness);

// The name of a type's channel in the line of field names.
enum BVFieldNameFlags : u32 {
  kFieldForWriting = 1,
  kFieldSpot = 2,          // SPOT_1, SPOT_2 ... for inks
  kFieldProcessColor = 4,  // PC6_1 ... for inks
};
BVString GetFieldName(u32 type, i32 channel, u32 flags = 0);

// Fills the channels of spectra that a file does not have, those with a negative column: in a line
// between two known ones, and going on in one outside.
void FillSpectrum(BVMatrix& data, const i32* columns);
