// The library's only diagnostic output: numbered channels, each switched on or off, whose lines go
// to a stream of their own or to the default output, which is silent unless somebody asked for it.
// Writing never fails, and any thread may write. A channel that is off costs one load.
#pragma once

#include "base/core/String.h"

class BVStream;

class BVDebug {
 public:
  // The channels that the library itself writes to; the full list stands in Debug.cpp.
  enum Channel : i32 {
    kGeneral = 0,
    kAlwaysOn = 1,
    kAlwaysOff = 2,
    kError = 3,
    kCallApp = 4,
    kCallUI = 5,
    kDataBase = 6,
    kPDFInternal = 7,
    kPixMap = 8,
    kTrivoLink = 9,
    kTrivoLinkDetails = 10,
    kColorCharts = 11,
    kSockets = 12,
    kPreset = 13,
    kMonitor = 14,
    kMonitorVerbose = 15,
    kMonitorVCP = 16,
    kMeasDevice = 17,
    kTestTool = 19,
    kStackTrace = 20,
    kTest1 = 21,
    kCache = 23,
    kThread = 24,
    kEvents = 25,
    kPDFEngine = 26,
    kTiming = 27,
    kVerbose0 = 28,
    kVerbose1 = 29,
    kDebugSpotColorsIteration = 30,
    kCalls = 31,  // the exported functions' call trace
  };

  static bool IsEnabled(i32 channel) {
    return static_cast<u32>(channel) < kMaxChannels &&
           __atomic_load_n(&enabled_[channel], __ATOMIC_RELAXED);
  }
  // One line; a line feed is added where the text does not end with one.
  static void Write(i32 channel, const char* text);
  static void Write(i32 channel, const BVString& text) { Write(channel, text.CStr()); }
  static void Printf(i32 channel, const char* format, ...) BV_PRINTF(2, 3);

  // A channel of -1 means all of them.
  static void SetChannelEnabled(i32 channel, bool enabled);
  static void SetChannelStream(i32 channel, const BVString& path);
  static void SetChannelFlush(i32 channel, bool closeAfterWrite);
  static i32 AddChannel(const BVString& name, bool enabled);  // answers the new channel's number

  static void SetShowTime(bool show);
  static void SetShowThread(bool show);
  static void UseSemaphore(bool use);  // lets several processes share one log file

  static void SetLogFile(const BVString& path);  // an empty path goes back to the system's output
  static BVString GetLogFileName();
  static BVStream* GetDefaultStream();
  static void SetDefaultStream(BVStream* stream);  // takes over the caller's reference
  // A log file NAMELog.txt in the folder, by default that of the user's settings; a longer file
  // than `maximumSize` keeps its last half. With `once` only the first call counts. Never fails.
  static void InitLogFile(const BVString& name, const BVString& folder, i32 maximumSize,
                          const BVString& build, bool once);
  static void StackTrace();

 private:
  static constexpr u32 kMaxChannels = 256;
  static u8 enabled_[kMaxChannels];
};

// Named timings within each other; each writes "NAME: 20 ms" to its channel when it ends.
class BVTimingStack {
 public:
  explicit BVTimingStack(const BVString& name = BVString(), i32 channel = BVDebug::kTiming);
  BVTimingStack(const BVTimingStack&) = delete;
  BVTimingStack& operator=(const BVTimingStack&) = delete;
  ~BVTimingStack();
  void Push(const BVString& name, i32 channel);
  void Pop(const BVString& name = BVString());  // an empty stack is error 7

 private:
  BVArray<i32> starts_;
  BVArray<BVString> names_;
  BVArray<i32> channels_;
};
