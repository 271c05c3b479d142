// What a job writes stands beside its place, as a draft (see BVFileSpec), until all is done. So a
// document can become its own output, and a job that fails, even at the very end, leaves every file
// as it was.
#pragma once

#include <string>
#include <vector>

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
  // Until then what stood in their places comes back when this object goes.
  void Keep();

 private:
  struct Output {
    BVString draft;
    BVString outer;     // that of the job around this one, which goes on with the file
    BVFileSpec device;  // keeps its name, whatever becomes that of the file
  };

  struct Replaced {
    std::string place;
    std::string old;  // another name of what stood there; empty for nothing
  };

  void Add(BVFileSpec& file);
  void Replace(const BVFileSpec& file, const BVFileSpec& place);
  const Output* Find(const BVFileSpec& file) const;

  ConversionJob& job_;
  BVArray<Output> outputs_;
  std::vector<Replaced> replaced_;
};
