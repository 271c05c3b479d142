#include "base/platform/Ticks.h"

#include <chrono>
#include <thread>

u32 GetTicks() {
  using std::chrono::steady_clock;
  static const steady_clock::time_point start = steady_clock::now();
  const auto elapsed = steady_clock::now() - start;
  return static_cast<u32>(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
}

u32 GetTicksSince(u32 start, u32 now) {
  if (now == 0) now = GetTicks();
  if (start <= now) return now - start;
  return now > start / 2 ? 0 : now;
}

void SleepTicks(i32 milliseconds) {
  if (milliseconds > 0) std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}
