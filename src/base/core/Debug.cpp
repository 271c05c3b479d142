#include "base/core/Debug.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <iterator>

#include "base/core/Date.h"
#include "base/core/Mutex.h"
#include "base/core/Numbers.h"
#include "base/core/Templates.h"
#include "base/io/File.h"
#include "base/platform/Locks.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"

namespace {

constexpr const char* kChannelNames[] = {"General",
                                         "Always on",
                                         "Always off",
                                         "Error",
                                         "CallApp",
                                         "CallUI",
                                         "DataBase",
                                         "PDF internal",
                                         "PixMap",
                                         "TrivoLink",
                                         "TrivoLink details",
                                         "ColorCharts",
                                         "Sockets",
                                         "Preset",
                                         "Monitor",
                                         "MonitorVerbose",
                                         "MonitorVCP",
                                         "MeasDevice",
                                         "",
                                         "Test tool",
                                         "Stack trace",
                                         "Test 1",
                                         "Test 2",
                                         "Cache",
                                         "Thread",
                                         "Events",
                                         "pdfEngine",
                                         "Timing",
                                         "Verbose0",
                                         "Verbose1",
                                         "DebugSpotColorsIteration",
                                         "TNR",
                                         ""};

// Lines go to standard error when the host's user asks for it, and nowhere otherwise.
void WriteToSystem(const void* buffer, u64 size) {
  static const bool wanted = std::getenv("TINTORA_DEBUG") != nullptr;
  if (wanted) std::fwrite(buffer, 1, size, stderr);
}

class SystemStream : public BVStreamImplemented {
 public:
  u64 Write(const void* buffer, u64 size) override {
    WriteToSystem(buffer, size);
    return size;
  }
};

struct ChannelState {
  BVString name;
  BVPtr<BVStream> stream;  // none for the default output
  bool closeAfterWrite = true;
};

struct Log {
  BVMutex mutex;
  BVArray<ChannelState> channels BV_GUARDED_BY(mutex);
  // None for the system's output, which gets a stream when somebody asks for one.
  BVPtr<BVStream> defaultStream BV_GUARDED_BY(mutex);
  BVString fileName BV_GUARDED_BY(mutex);
  i32 maximumSize BV_GUARDED_BY(mutex) = 0;  // of that file; 0 for any
  i32 written BV_GUARDED_BY(mutex) = 0;      // since it was last shortened
  bool isInitialized BV_GUARDED_BY(mutex) = false;
  std::atomic<bool> showTime = false, showThread = false;
  std::atomic<BVWaitObject*> semaphore = nullptr;  // never closed: a writer may be waiting for it
  std::atomic<bool> useSemaphore = false;

  Log() {
    for (const char* name : kChannelNames) channels.Add({name, nullptr, true});
  }
};

// Never destroyed: threads may log while the process ends.
Log& GetLog() {
  static Log& log = *new Log;
  return log;
}

// True while this thread writes a line: what the writing itself wants to log is dropped.
thread_local bool isWriting = false;

struct WritingScope {
  WritingScope() { isWriting = true; }
  ~WritingScope() { isWriting = false; }
};

class SemaphoreScope {
 public:
  explicit SemaphoreScope(Log& log)
      : semaphore_(log.useSemaphore ? log.semaphore.load() : nullptr) {
    BVThreads::WaitForObject(semaphore_, kWaitForever);
  }
  ~SemaphoreScope() { BVThreads::ReleaseSemaphore(semaphore_); }

 private:
  BVWaitObject* semaphore_;
};

BVString MakeLine(const Log& log, const char* text) {
  BVString line;
  if (log.showThread) {
    line = BVString::Format("[T%u]", BVThreads::GetCurrentThreadID());
  }
  if (log.showTime) line += "[" + BVSystem::GetCurrentDate().ToString() + "] ";
  line += text;
  if (line.IsEmpty() || line.GetAt(line.GetLength() - 1) != '\n') line += '\n';
  return line;
}

void CloseFile(BVStream* stream) {
  if (BVFlushFileStream* file = BVCast<BVFlushFileStream>(stream)) file->Close();
}

// Calls the function for one channel, or for all of them.
template <class Work>
void ForChannels(Log& log, i32 channel, Work work) BV_NEEDS(log.mutex) {
  const i32 count = log.channels.GetCount();
  for (i32 i = channel < 0 ? 0 : channel; i < (channel < 0 ? count : channel + 1); ++i) {
    if (i < count) work(log.channels[i], i);
  }
}

BVPtr<BVStream> FindStream(const Log& log, const BVString& path) BV_NEEDS(log.mutex) {
  if (path == "DEFAULT") return BVNew<SystemStream>();
  if (path.IsEmpty()) return nullptr;
  const BVFileSpec spec(path);
  const auto isThatFile = [&spec](const BVPtr<BVStream>& stream) {
    const BVFile* file = BVCast<BVFile>(stream.GetOrNull());
    return file && file->GetFileSpec() == spec;
  };
  if (isThatFile(log.defaultStream)) return log.defaultStream;
  for (const ChannelState& channel : log.channels) {
    if (isThatFile(channel.stream)) return channel.stream;
  }
  return BVNew<BVFlushFileStream>(spec, BVFlushFileStream::kKeepOpen);
}

// Keeps the last bytes of a file that has grown too long.
void ShortenFile(const BVFileSpec& file, i32 maximumSize) {
  const BVPtr<BVFile> old = BVNew<BVFile>(file, BVFile::kRead);
  if (maximumSize <= 0 || old->GetLength() <= static_cast<u64>(maximumSize)) return;
  BVFileSpec rest = file;
  rest.SetName("TMP_" + file.GetName());
  {
    const BVPtr<BVFile> target = BVNew<BVFile>(rest, BVFile::kWrite);
    old->Seek(maximumSize / 2, BVStream::kFromEnd);
    BVStream::Copy(old.GetOrNull(), target.GetOrNull(), -1, 0x10000);
    target->Close();
  }
  old->Close();
  BVSystem::DeleteFile(file);
  BVSystem::MoveFile(rest, file);
}

// Programs may run for months. The file grows to twice its size at most.
void LimitLogFile(Log& log, i32 added) BV_NEEDS(log.mutex) {
  if (log.maximumSize <= 0) return;
  log.written += added;
  if (log.written < log.maximumSize) return;
  log.written = 0;
  CloseFile(log.defaultStream.GetOrNull());
  ShortenFile(BVFileSpec(log.fileName), log.maximumSize);
}

}  // namespace

// The channels that are on from the start; 2 stays off for good, and 1 on.
constinit u8 BVDebug::enabled_[kMaxChannels] = {1, 1, 0, 1};

void BVDebug::Write(i32 channel, const char* text) {
  if (!IsEnabled(channel) || isWriting) return;
  const WritingScope writing;
  const BVErrorProbe quiet;
  try {
    Log& log = GetLog();
    const SemaphoreScope semaphore(log);
    const BVLock lock(log.mutex);
    const ChannelState& target = log.channels.GetAt(channel);
    BVStream* stream = (target.stream ? target.stream : log.defaultStream).GetOrNull();
    const BVString line = MakeLine(log, text ? text : "");
    if (!stream) return WriteToSystem(line.CStr(), static_cast<u32>(line.GetLength()));
    stream->Write(line.CStr(), static_cast<u32>(line.GetLength()));
    if (target.closeAfterWrite) CloseFile(stream);
    if (!target.stream) LimitLogFile(log, line.GetLength());
  } catch (...) {
    // Nobody's work fails because it cannot be logged.
  }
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

void BVDebug::SetChannelEnabled(i32 channel, bool enabled) {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  ForChannels(log, channel, [enabled](ChannelState&, i32 i) {
    if (i != kAlwaysOn && i != kAlwaysOff)
      __atomic_store_n(&enabled_[i], enabled, __ATOMIC_RELAXED);
  });
}

void BVDebug::SetChannelStream(i32 channel, const BVString& path) {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  const BVPtr<BVStream> stream = FindStream(log, path);
  ForChannels(log, channel, [&stream](ChannelState& target, i32) { target.stream = stream; });
}

void BVDebug::SetChannelFlush(i32 channel, bool closeAfterWrite) {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  ForChannels(log, channel, [closeAfterWrite](ChannelState& target, i32) {
    if (closeAfterWrite && !target.closeAfterWrite) CloseFile(target.stream.GetOrNull());
    target.closeAfterWrite = closeAfterWrite;
  });
}

i32 BVDebug::AddChannel(const BVString& name, bool enabled) {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  const i32 channel = log.channels.GetCount();
  if (channel >= static_cast<i32>(kMaxChannels)) BVRaise(BVError::OutOfRange, "Debug", __LINE__);
  log.channels.Add({name, nullptr, true});
  __atomic_store_n(&enabled_[channel], enabled, __ATOMIC_RELAXED);
  return channel;
}

void BVDebug::SetShowTime(bool show) {
  GetLog().showTime = show;
}

void BVDebug::SetShowThread(bool show) {
  GetLog().showThread = show;
}

void BVDebug::UseSemaphore(bool use) {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  if (use && !log.semaphore) log.semaphore = BVThreads::NewNamedSemaphore("BVDebugSemaphore", 1);
  log.useSemaphore = use;
}

void BVDebug::SetLogFile(const BVString& path) {
  SetDefaultStream(path.IsEmpty()
                       ? nullptr
                       : new BVFlushFileStream(BVFileSpec(path), BVFlushFileStream::kKeepOpen));
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  log.fileName = path;
  log.maximumSize = log.written = 0;
}

BVString BVDebug::GetLogFileName() {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  return log.fileName;
}

BVStream* BVDebug::GetDefaultStream() {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  if (!log.defaultStream) log.defaultStream = BVNew<SystemStream>();
  return log.defaultStream.GetOrNull();
}

void BVDebug::SetDefaultStream(BVStream* stream) {
  Log& log = GetLog();
  const BVLock lock(log.mutex);
  log.defaultStream = BVPtr<BVStream>(stream, true);
}

void BVDebug::InitLogFile(const BVString& name, const BVString& folder, i32 maximumSize,
                          const BVString& build, bool once) {
  Log& log = GetLog();
  {
    const BVLock lock(log.mutex);
    if (once && log.isInitialized) return;
    log.isInitialized = true;
  }
  if (name.IsEmpty()) return SetLogFile(BVString());
  try {
    const BVString fileName = name + "Log.txt";
    BVFileSpec file(fileName, BVFileSpec::kSettingsFolder);
    if (!folder.IsEmpty()) file.SetPath(folder, fileName);
    try {
      if (BVSystem::FileExists(file)) ShortenFile(file, maximumSize);
    } catch (const BVError&) {
      // A long log is better than none.
    }
    SetLogFile(file.GetPath());
    {
      const BVLock lock(log.mutex);
      log.maximumSize = maximumSize;
    }
    BVGlobalSettings::SetString("DebugFile", file.GetPath());
    Write(kGeneral, "-------------------------------------------");
    Write(kGeneral, name + ", build " + build + ", " + BVSystem::GetCurrentDate().ToString());
    Write(kGeneral, "System: " + BVSystem::GetOSName());
    Printf(kGeneral, "Platform: %x", BVSystem::GetPlatform());
    Printf(kGeneral, "System-Version: %x", BVSystem::GetSystemVersion());
  } catch (const BVError&) {
    // A host that cannot log still works.
  }
}

BVTimingStack::BVTimingStack(const BVString& name, i32 channel) {
  if (!name.IsEmpty()) Push(name, channel);
}

BVTimingStack::~BVTimingStack() {
  while (!names_.IsEmpty()) Pop();
}

void BVTimingStack::Push(const BVString& name, i32 channel) {
  starts_.Add(static_cast<i32>(GetTicks()));
  names_.Add(name);
  channels_.Add(channel);
}

void BVTimingStack::Pop(const BVString& name) {
  const u32 elapsed = GetTicksSince(static_cast<u32>(starts_.Last()));
  const BVString shown = name.IsEmpty() ? names_.Last() : name;
  BVDebug::Printf(channels_.Last(), "%s: %u ms", shown.CStr(), elapsed);
  starts_.RemoveLast();
  names_.RemoveLast();
  channels_.RemoveLast();
}
