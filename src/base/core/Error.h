// The one exception of the library, and the codes it carries. Failures are raised, never returned;
// the exported functions catch a BVError and answer its code. Building one writes it to the debug
// log and remembers it as the last error; copying has no effects. Any thread may raise.
#pragma once

#include "base/core/Types.h"

// Every code with its name. The name is the only text that a code has.
#define BV_ERROR_CODES(X)          \
  X(0, NoErr)                      \
  X(1, UndefProc)                  \
  X(2, UnexpectedErr)              \
  X(3, ArgErr)                     \
  X(4, MemFullErr)                 \
  X(5, BufferError)                \
  X(6, BufferTooSmall)             \
  X(7, IndexError)                 \
  X(8, EOFReached)                 \
  X(9, NotFound)                   \
  X(10, WrongDataType)             \
  X(11, FileInvalidDesc)           \
  X(12, FileNotOpen)               \
  X(13, FileLengthFailed)          \
  X(14, FileSeekFailed)            \
  X(15, FilePosFailed)             \
  X(16, FileReadFailed)            \
  X(17, FileWriteFailed)           \
  X(18, FileAccessErr)             \
  X(19, FormatErr)                 \
  X(20, PtrInvalid)                \
  X(21, StringInvalid)             \
  X(22, DivZero)                   \
  X(23, DimMismatch)               \
  X(24, SingularMatrixErr)         \
  X(25, MatrixSVDErr)              \
  X(26, LibraryNLoadErr)           \
  X(27, CreateObjectErr)           \
  X(28, IllegalMeasurementData)    \
  X(29, InvalidGammaTable)         \
  X(31, InvalidICCTag)             \
  X(32, MissingICCTag)             \
  X(33, MissingICCTagData)         \
  X(34, InvalidTrafo)              \
  X(35, TrafoCreationErr)          \
  X(36, ICCProfileClassErr)        \
  X(37, InvalidFileSpec)           \
  X(38, IllegalMeasureMode)        \
  X(39, MeasDeviceNotFound)        \
  X(40, VideocardHasNoGammaTable)  \
  X(41, CalibrationFailed)         \
  X(42, GeneralErr)                \
  X(43, IOErr)                     \
  X(44, MathErr)                   \
  X(45, TrafoErr)                  \
  X(46, ColorErr)                  \
  X(47, ColorTrafoErr)             \
  X(48, ICCTrafoErr)               \
  X(49, NoSystemProfile)           \
  X(50, SystemProfileNotSet)       \
  X(51, OutOfRange)                \
  X(52, SyntaxError)               \
  X(53, DBError)                   \
  X(54, CommandNotFound)           \
  X(55, ObjectNotFound)            \
  X(56, Cancel)                    \
  X(57, WrongObjectType)           \
  X(58, ResourceNotFound)          \
  X(59, NoMeasurementData)         \
  X(60, MeasureCommunicationError) \
  X(61, MeasureUnexpectedReply)    \
  X(62, PDFError)                  \
  X(63, VersionErr)                \
  X(64, DecodeErr)                 \
  X(66, MonitorNotFound)           \
  X(67, ThreadError)               \
  X(68, SystemError)               \
  X(69, DirCreationError)          \
  X(70, WrongSensorPosition)       \
  X(71, MeasureFailed)             \
  X(72, CustomError)               \
  X(73, Timeout)                   \
  X(74, DeviceError)               \
  X(75, FeatureMissing)            \
  X(76, WarningErr)                \
  X(77, ErrReadOnly)               \
  X(78, FlatteningFailed)          \
  X(79, SpotColorNotFound)         \
  X(80, SpotColorLibNotFound)      \
  X(81, InitializationError)       \
  X(82, AssignedProfileNotFound)   \
  X(83, PantoneLiveError)          \
  X(85, UnknownDstProfile)

class BVError {
 public:
  enum Code : i32 {
#define BV_ERROR_CODE(code, name) name = code,
    BV_ERROR_CODES(BV_ERROR_CODE)
#undef BV_ERROR_CODE
  };
  enum Flags : u32 {
    kNotLogged = 1,     // keeps the error out of the debug log; it still becomes the last error
    kNoStackTrace = 2,  // does not call BVDebug::StackTrace
  };

  BVError() noexcept = default;
  // Logs and records the error. Of `sourcePath` only the file name is kept, without a leading "BV"
  // that is no part of a word. Texts are copied and may be null.
  BVError(i32 code, const char* message, const char* sourcePath, i32 line, u32 flags = 0) noexcept;
  BVError(const BVError& other) noexcept;
  BVError(BVError&& other) noexcept;
  BVError& operator=(const BVError& other) noexcept;
  ~BVError();

  i32 GetCode() const {
    return code_;
  }
  i32 GetLine() const {
    return line_;
  }
  const char* GetMessage() const {
    return message_ ? message_ : "";
  }
  const char* GetFile() const {
    return file_ ? file_ : "";
  }
  const char* GetCodeName() const;
  // The form shown to people, such as "Error=9 (NotFound, 120)". It lives until the next call on
  // this thread.
  const char* GetText() const;

  // For whoever caught the error for good and tells the host its code: it is the last error now,
  // whatever was raised since, and the log has it also when a probe let it pass.
  void ReportFinally() const noexcept;

  // Stores the values as they are, without logging or recording.
  void Set(i32 code, const char* message, const char* file, i32 line, u32 flags) noexcept;

  // Raises the failure of an operating-system call; `systemCode` is an errno.
  [[noreturn]] static void ThrowSystemError(i32 systemCode, const char* text = nullptr,
                                            u32 flags = 0);

  // The error that was raised last on any thread; cancelling is no error.
  static BVError GetLastError();
  static void SetLastError(const BVError& error);

 private:
  void Report() const noexcept;

  char* message_ = nullptr;
  char* file_ = nullptr;
  i32 code_ = 0;
  i32 line_ = 0;
  u32 flags_ = 0;
  bool isSilent_ = false;  // raised within a probe
};

// While one lives, errors on its thread are neither logged nor remembered: for code that finds out
// whether something can be done by trying it.
class BVErrorProbe {
 public:
  BVErrorProbe() noexcept;
  BVErrorProbe(const BVErrorProbe&) = delete;
  BVErrorProbe& operator=(const BVErrorProbe&) = delete;
  ~BVErrorProbe();
};

// Raises an error. `source` is the class or source file that fails, `text` may be null.
[[noreturn]] void BVRaise(i32 code, const char* source, i32 line, const char* text = nullptr,
                          u32 flags = 0);
