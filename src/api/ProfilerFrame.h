// What the functions share that calculate profiles and device links: what went wrong last stays
// with the profilers, for hosts that ask one of them for "LastErrorString".
#pragma once

#include "api/Frame.h"
#include "profiler/calc/Profiler.h"

template <class Work>
auto KeepError(Work& work) {
  try {
    return work();
  } catch (const BVError& error) {
    SetLastProfilerError(error);
    throw;
  }
}

template <class Work>
i32 RunProfiler(Work&& work) noexcept {
  return RunExport([&] { return KeepError(work); });
}
