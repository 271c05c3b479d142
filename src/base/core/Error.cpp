#include "base/core/Error.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <pthread.h>

#include "base/core/Atomic.h"
#include "base/core/Debug.h"
#include "base/platform/Locks.h"
#include "base/platform/Platform.h"

namespace {

struct CodeName {
  i32 code;
  const char* name;
};

constexpr CodeName kCodeNames[] = {
#define BV_ERROR_NAME(code, name) {code, #name},
    BV_ERROR_CODES(BV_ERROR_NAME)
#undef BV_ERROR_NAME
};

// A text that cannot be copied is left out: an error must be raised even when memory is short.
char* Duplicate(const char* text) {
  return text ? static_cast<char*>(DuplicateMemory(text, std::strlen(text) + 1)) : nullptr;
}

char LowerCase(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

// "src/BVString.cpp" becomes "String.cpp", but BVArray keeps its name: "BVA" may begin a word.
const char* ShortenSource(const char* path) {
  const char* name = path;
  for (const char* c = path; *c; ++c) {
    if (*c == '/' || *c == '\\') name = c + 1;
  }
  const bool prefixed = LowerCase(name[0]) == 'b' && LowerCase(name[1]) == 'v';
  if (!prefixed) return name;
  const char third = LowerCase(name[2]);
  return third && std::strchr("aeiou", third) ? name : name + 2;
}

thread_local i32 probes = 0;

// Never destroyed, since errors are raised until the process ends.
struct LastError {
  i32 guard = 0;
  BVError error;
};

LastError& GetShared() {
  static LastError* shared = new LastError;
  return *shared;
}

// The text that a thread was told last. A buffer with a destructor would keep the library in
// memory, with its state, when a host unloads it while the thread lives: the key frees it instead.
struct TextBuffer {
  char* text;
  std::size_t size;
};

pthread_key_t textKey;
bool hasTextKey = false;

[[gnu::constructor]] void MakeTextKey() {
  hasTextKey = pthread_key_create(&textKey, std::free) == 0;
}

[[gnu::destructor]] void DeleteTextKey() {
  if (hasTextKey) pthread_key_delete(textKey);
}

}  // namespace

BVErrorProbe::BVErrorProbe() noexcept {
  ++probes;
}

BVErrorProbe::~BVErrorProbe() {
  --probes;
}

BVError::BVError(i32 code, const char* message, const char* sourcePath, i32 line,
                 u32 flags) noexcept {
  Set(code, message, sourcePath ? ShortenSource(sourcePath) : nullptr, line, flags);
  isSilent_ = probes > 0;
  if (!isSilent_) Report();
}

BVError::BVError(const BVError& other) noexcept
    : message_(Duplicate(other.message_)),
      file_(Duplicate(other.file_)),
      code_(other.code_),
      line_(other.line_),
      flags_(other.flags_),
      isSilent_(other.isSilent_) {}

BVError::BVError(BVError&& other) noexcept
    : message_(other.message_),
      file_(other.file_),
      code_(other.code_),
      line_(other.line_),
      flags_(other.flags_),
      isSilent_(other.isSilent_) {
  other.message_ = other.file_ = nullptr;
}

BVError& BVError::operator=(const BVError& other) noexcept {
  if (this != &other) {
    Set(other.code_, other.message_, other.file_, other.line_, other.flags_);
    isSilent_ = other.isSilent_;
  }
  return *this;
}

BVError::~BVError() {
  std::free(message_);
  std::free(file_);
}

void BVError::Set(i32 code, const char* message, const char* file, i32 line, u32 flags) noexcept {
  char* oldMessage = message_;
  char* oldFile = file_;
  message_ = Duplicate(message);
  file_ = Duplicate(file);
  code_ = code;
  line_ = line;
  flags_ = flags;
  std::free(oldMessage);
  std::free(oldFile);
}

// Cancelling is how a user's abort travels up, not a failure.
void BVError::Report() const noexcept {
  if (code_ == NoErr) return;
  const bool cancelled = code_ == Cancel;
  const i32 channel = cancelled ? BVDebug::kTest1 : BVDebug::kError;
  if (BVDebug::IsEnabled(channel) && (cancelled || !(flags_ & kNotLogged))) {
    BVDebug::Printf(channel, "Error: %d \"%s\", file \"%s\", line %d", code_, GetMessage(),
                    GetFile(), line_);
    if (!(flags_ & kNoStackTrace)) BVDebug::StackTrace();
  }
  if (!cancelled) SetLastError(*this);
}

void BVError::ReportFinally() const noexcept {
  if (isSilent_) {
    Report();
  } else if (code_ != NoErr && code_ != Cancel) {
    SetLastError(*this);
  }
}

const char* BVError::GetCodeName() const {
  for (const CodeName& row : kCodeNames) {
    if (row.code == code_) return row.name;
  }
  return "UnknownError";
}

const char* BVError::GetText() const {
  if (code_ == NoErr) return "No Error";
  static thread_local TextBuffer buffer;
  const char* text = message_ ? message_ : GetCodeName();
  const std::size_t size = std::strlen(text) + 50;
  if (buffer.size < size) {
    std::free(buffer.text);
    buffer.text = static_cast<char*>(std::malloc(size));
    buffer.size = buffer.text ? size : 0;
    if (hasTextKey) pthread_setspecific(textKey, buffer.text);
    if (!buffer.text) return GetCodeName();
  }
  if (!*text) {
    std::snprintf(buffer.text, buffer.size, "Error=%d", code_);
  } else if (line_ >= 1) {
    std::snprintf(buffer.text, buffer.size, "Error=%d (%s, %d)", code_, text, line_);
  } else {
    std::snprintf(buffer.text, buffer.size, "Error=%d (%s)", code_, text);
  }
  return buffer.text;
}

void BVError::ThrowSystemError(i32 systemCode, const char* text, u32 flags) {
  BVString message = BVString::Format("System error: %d", systemCode);
  if (text && *text) message = message + " " + text;
  message += platform::ExplainError(systemCode).c_str();
  throw BVError(SystemError, message.CStr(), nullptr, 0, flags);
}

BVError BVError::GetLastError() {
  LastError& shared = GetShared();
  const BVSpinLock lock(&shared.guard);
  return shared.error;
}

void BVError::SetLastError(const BVError& error) {
  LastError& shared = GetShared();
  const BVSpinLock lock(&shared.guard);
  shared.error = error;
}

void BVRaise(i32 code, const char* source, i32 line, const char* text, u32 flags) {
  throw BVError(code, text, source, line, flags);
}
