// The millisecond clock that time-outs and timings use. It never goes back, whatever happens to the
// date of the machine, and it is safe from any thread.
#pragma once

#include "base/core/Types.h"

// Milliseconds since the library first asked for them. The count starts again at 0 after 49 days.
u32 GetTicks();

// Milliseconds from `start` to `now`; a `now` of 0 means this moment. A start that lies ahead of
// now gives 0, unless it lies so far ahead that the count must have started again.
u32 GetTicksSince(u32 start, u32 now = 0);

// Does nothing for less than 1 ms.
void SleepTicks(i32 milliseconds);
