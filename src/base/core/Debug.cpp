#include "base/core/Debug.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "base/core/Numbers.h"

// The channels that are on from the start; 2 stays off for good.
constinit u8 BVDebug::enabled_[kMaxChannels] = {1, 1, 0, 1};

namespace {

// Lines go to standard error when the host's user asks for it, and nowhere otherwise.
void WriteToSystem(const char* text, i32 length) {
  static const bool wanted = std::getenv("TINTORA_DEBUG") != nullptr;
  if (wanted) std::fwrite(text, 1, static_cast<u32>(length), stderr);
}

}  // namespace

void BVDebug::Write(i32 channel, const char* text) {
  if (!IsEnabled(channel)) return;
  BVString line(text);
  if (line.IsEmpty() || line.GetAt(line.GetLength() - 1) != '\n') line += '\n';
  WriteToSystem(line.CStr(), line.GetLength());
}

void BVDebug::Printf(i32 channel, const char* format, ...) {
  if (!IsEnabled(channel)) return;
  char text[4094];
  va_list arguments;
  va_start(arguments, format);
  FormatTextV(text, sizeof text, format, arguments);
  va_end(arguments);
  Write(channel, text);
}

void BVDebug::StackTrace() {}
