// Loops whose items don't depend on each other, spread over the cores. The results are the same
// with any number of threads, errors included.
#pragma once

#include "base/core/Types.h"

// How many threads a loop started here may use: the cores of this process that no other such loop
// has taken, at least 1. Within a loop the answer is 1, so that nested loops run where they stand.
i32 GetWorkerCount();
// Sets another number than that of the cores for the whole process; 0 goes back to it.
void SetWorkerLimit(i32 count);

// What ParallelFor stands on.
using BVPieceFunction = void (*)(void* context, i64 first, i64 end, i32 worker);
using BVReportFunction = void (*)(void* context, i64 done);
void RunPieces(i64 count, i64 pieceSize, i32 workers, void* context, BVPieceFunction run,
               BVReportFunction report);

// Calls work(first, end, worker) for pieces of up to `pieceSize` items until all `count` are done.
// `worker` runs from 0, the calling thread, to `workers` - 1, and serves one piece at a time; ask
// for GetWorkerCount() workers when each needs something of its own.
//
// report(done) is called on the calling thread only, between pieces and while it waits. What it
// raises ends the loop, and so does an error of the work: no further piece begins, and of several
// errors the one of the lowest item is raised.
template <class Work, class Report>
void ParallelFor(i64 count, i64 pieceSize, i32 workers, Work&& work, Report&& report) {
  struct Both {
    Work& work;
    Report& report;
  } both{work, report};
  RunPieces(
      count, pieceSize, workers, &both,
      [](void* context, i64 first, i64 end, i32 worker) {
        static_cast<Both*>(context)->work(first, end, worker);
      },
      [](void* context, i64 done) { static_cast<Both*>(context)->report(done); });
}
template <class Work>
void ParallelFor(i64 count, i64 pieceSize, Work&& work) {
  ParallelFor(count, pieceSize, GetWorkerCount(), work, [](i64) {});
}
