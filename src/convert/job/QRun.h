// Runs the program that flattens and renders PDF documents, ours in the folder `qrun` or another
// one. The global option "qrun" names it; without one it stands beside the host's program, or else
// beside the library.
#pragma once

#include "base/core/String.h"

class BVProgress;
class BVStream;

BVString GetQRunPath();

// Answers what the program says, if the caller wants that. Each argument reaches the program as it
// is. An exit code other than 0 is error 2 with what the program said; when the time (in seconds)
// is up or the progress cancels, the program is ended, and error 73 raised. Without a path that of
// GetQRunPath counts.
void RunQRun(const BVArray<BVString>& arguments, i32 timeout, BVProgress* progress,
             BVString* output = nullptr, const BVString& program = BVString());
