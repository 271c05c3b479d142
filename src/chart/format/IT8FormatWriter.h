// Writes colours and their keywords as CGATS text, in the form that IT8FormatReader reads.
#pragma once

#include "math/linear/Matrix.h"

class BVChartInfo;
class BVFileSpec;
class BVStream;

class IT8FormatWriter {
 public:
  enum Flags : u32 {
    kInternalKeywords = 1,  // also those that begin with "."
    kNoStandardLines = 2,   // for further tables of one text
  };

  // Matrices with as many patches as the first one; the others are left out. The order is kept, but
  // for device values, which come first. The matrices and the record must outlive the writer; the
  // record may be null.
  IT8FormatWriter(const BVArray<BVMatrix>& data, const BVChartInfo* info, u32 flags = 0);

  // Nothing without patches. A type that is no colour is error 10.
  BVString WriteToString() const;
  void Write(BVStream* stream) const;
  void Write(const BVFileSpec& file) const;  // the file appears once it is complete

 private:
  void AddHeader(BVString& text) const;
  void AddKeywords(BVString& text) const;
  void AddCalibration(BVString& text) const;
  void AddFields(BVString& text) const;
  void AddSample(BVString& text, i32 sample) const;
  bool HasSampleColumn(i32 kind) const;

  BVArray<BVMatrix> data_;
  const BVChartInfo* info_;
  u32 flags_;
};
