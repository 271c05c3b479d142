// What a job writes stands beside its place, as a draft (see BVFileSpec), until all is done. So a
// document can become its own output, and a job that fails, even at the very end, leaves every file
// as it was.
#pragma once

#include "convert/job/Job.h"

class PendingOutputs {
 public:
  explicit PendingOutputs(ConversionJob& job);  // makes its outputs drafts
  PendingOutputs(const PendingOutputs&) = delete;
  PendingOutputs& operator=(const PendingOutputs&) = delete;
  ~PendingOutputs();  // takes away what did not become complete

  // The job may have changed the names, the kind and the number of its outputs. Those that it did
  // not write leave their places as they are.
  void Complete();

 private:
  struct Output {
    BVString draft;
    BVString outer;     // that of the job around this one, which goes on with the file
    BVFileSpec device;  // keeps its name, whatever becomes that of the file
  };

  void Add(BVFileSpec& file);
  const Output* Find(const BVFileSpec& file) const;

  ConversionJob& job_;
  BVArray<Output> outputs_;
};
