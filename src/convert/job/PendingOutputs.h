// What a job writes stands beside its place, under a name of its own, until all is done. So a
// document can become its own output, and a job that fails, even at the very end, leaves every file
// as it was. Devices, and files in folders that take no new ones, are written directly.
#pragma once

#include "convert/job/Job.h"

class PendingOutputs {
 public:
  explicit PendingOutputs(ConversionJob& job);  // renames its outputs, and back
  PendingOutputs(const PendingOutputs&) = delete;
  PendingOutputs& operator=(const PendingOutputs&) = delete;
  ~PendingOutputs();  // takes away what did not become complete

  // The job may have changed the kind and the number of its outputs, but not the mark in their
  // names. Those that it did not write leave their places as they are.
  void Complete();

 private:
  struct Name {
    BVString pending, proper;
  };

  void Add(BVFileSpec& file);
  BVFileSpec GetPlace(const BVFileSpec& file) const;

  ConversionJob& job_;
  BVArray<Name> names_;  // without their extensions
};
