// What the exported functions share: each writes its trace line, checks its arguments, does its
// work, and answers a code or a handle, whatever the work may throw.
#pragma once

#include <utility>
#include <xmmintrin.h>

#include "base/core/Debug.h"
#include "base/core/Progress.h"
#include "base/core/Templates.h"
#include "base/io/FileSpec.h"
#include "math/trafo/Trafo.h"
#include "TintoraProfiler.h"

class BVInkColorSpace;

// Inside a catch block: the code that the host gets for what was thrown.
i32 GetCaughtCode() noexcept;

// The library computes as processors do when they start: a division by zero is infinite and traps
// nobody. Pascal lets it trap, and other hosts round in ways of their own. Threads that are made
// during a call begin as it does.
class PlainFloats {
 public:
  PlainFloats() : host_(_mm_getcsr()) {
    if (IsOther()) _mm_setcsr(kPlain);
  }
  ~PlainFloats() {
    if (IsOther()) _mm_setcsr(host_);
  }
  PlainFloats(const PlainFloats&) = delete;
  PlainFloats& operator=(const PlainFloats&) = delete;

 private:
  static constexpr u32 kPlain = _MM_MASK_MASK;

  bool IsOther() const { return (host_ & ~u32{_MM_EXCEPT_MASK}) != kPlain; }

  u32 host_;
};

// Answers 0 when the work comes to its end, or what the work itself answers.
template <class Work>
i32 RunExport(Work&& work) noexcept {
  const PlainFloats floats;
  try {
    if constexpr (std::is_void_v<decltype(work())>) {
      work();
      return 0;
    } else {
      return work();
    }
  } catch (...) {
    return GetCaughtCode();
  }
}

// Answers what the work made, or null.
template <class Work>
auto MakeForHost(Work&& work) noexcept -> decltype(work()) {
  const PlainFloats floats;
  try {
    return work();
  } catch (...) {
    GetCaughtCode();
    return nullptr;
  }
}

// An error that is recorded but not thrown; answers its code.
i32 RecordError(i32 code, const char* source, i32 line, const char* text = nullptr) noexcept;
inline i32 RecordArgument(const char* source, i32 line) noexcept {
  return RecordError(BVError::ArgErr, source, line);
}

// "NAME: " and the format with its "%1", "%2" ... filled in, on the channel of exported calls.
template <class... Values>
void TraceCall(const char* name, const char* format, const Values&... values) noexcept {
  if (!BVDebug::IsEnabled(BVDebug::kCalls)) return;
  try {
    BVDebug::Write(BVDebug::kCalls,
                   BVString(name) + ": " + BVString::Substitute(BVString(format), values...));
  } catch (...) {
    // No trace is worth a failed call.
  }
}

// A list for a trace line. Build it only when the channel is on.
template <class T>
BVString TraceList(u32 count, const T* values) {
  if (!values) return "(null)";
  BVString text = "[";
  for (u32 i = 0; i < count; ++i) {
    if (i > 0) text += ' ';
    text += FormatArg(values[i]);
  }
  return text + ']';
}

// Texts of the host; null reads as the empty one.
inline BVString TextOf(const char* text) {
  return text ? BVString(text) : BVString();
}
// The name of a file. One that was uploaded may hold backslashes, and must not lead out of its
// folder: without a drive they are letters.
inline BVString PathOf(const char* path) {
  const BVString text = TextOf(path);
  const bool isAmbiguous = text.FindChar('\\') >= 0 && text.FindChar('/') < 0;
  return isAmbiguous && text.Mid(1, 1) != ":" ? "./" + text : text;
}
// An absolute path, for a place that is used for long: daemons change their working folder.
BVString LastingPathOf(const char* path);
// Copies a text with its terminating zero; error 6 when the buffer cannot take it.
i32 CopyToHost(const BVString& text, char* buffer, i32 size) noexcept;

inline BVInkColorSpace* FromHandle(BVColorSpaceRef handle) {
  return reinterpret_cast<BVInkColorSpace*>(handle);
}
inline BVFileSpec* FromHandle(BVFileSpecRef handle) {
  return reinterpret_cast<BVFileSpec*>(handle);
}

// Behind a transform handle: one reference on a transform, which options may exchange for another
// that wraps it.
class BVTNRTrafo {
 public:
  explicit BVTNRTrafo(BVPtr<BVTrafo> trafo) : trafo_(std::move(trafo)) {}

  BVTrafo* GetTrafo() const { return trafo_.GetOrNull(); }  // lent
  void SetTrafo(BVPtr<BVTrafo> trafo) { trafo_ = std::move(trafo); }

 private:
  BVPtr<BVTrafo> trafo_;
};

inline BVTNRTrafo* FromHandle(BVTrafoRef handle) {
  return reinterpret_cast<BVTNRTrafo*>(handle);
}
// Null for a null transform.
BVTrafoRef NewTNRTrafo(BVPtr<BVTrafo> trafo);
// The transform behind a handle, lent; null when there is none.
inline BVTrafo* GetTrafo(BVTrafoRef handle) {
  return handle ? FromHandle(handle)->GetTrafo() : nullptr;
}
// The same when it is of that class, else null.
template <class T>
T* GetTrafoAs(BVTrafoRef handle) {
  return BVCast<T>(GetTrafo(handle));
}

// Reports to the host's function, which cancels by answering anything but 0: the answer is raised
// as an error code.
class BVCallBackProgress : public BVProgressEx {
 public:
  BVCallBackProgress(BVProgressCallback callback, void* user) : callback_(callback), user_(user) {}
  void SetProgress(double value) override;
  // For loops that do better without a progress object than with one that tells nobody.
  BVProgress* GetOrNull() { return callback_ ? this : nullptr; }

 private:
  BVProgressCallback callback_;
  void* user_;
};
