// What the operating system does for the rest of the library: files and folders, dates, child
// processes, the machine's identity. Failures are raised as error 68 with the system's number,
// unless stated otherwise. All of it is safe from any thread.
#pragma once

#include "base/io/FileSpec.h"
#include "base/platform/Ticks.h"

class BVProgress;

class BVSystem {
 public:
  static bool FileExists(const BVFileSpec& file);  // a file that can be read, no folder
  static bool IsValidFile(const BVFileSpec& file, u32 kind = 0);  // of that kind, if one is given
  static bool CanWriteFile(const BVFileSpec& file);
  // Says in `messages` why not.
  static bool DirExists(const BVFileSpec& folder, BVStream* messages = nullptr);
  static void CreateDirectory(const BVFileSpec& folder);    // one folder, which may exist
  static void CreateDirectories(const BVFileSpec& folder);  // with those above; else error 69
  static void CopyFile(const BVFileSpec& source, const BVFileSpec& destination);  // replaces it
  static void MoveFile(const BVFileSpec& from, const BVFileSpec& to);             // does not
  static void DeleteFile(const BVFileSpec& file);    // a read-only file too
  static bool IsFileLocked(const BVFileSpec& file);  // marked as read-only
  static void UnLockFile(const BVFileSpec& file);
  static BVDate GetFileDate(const BVFileSpec& file);  // of the last change; error 9 without a file
  static BVDate GetCurrentDate();
  // Where the user's programs look for colour profiles, as the host may have set it; the folder is
  // not made. Without a name when the user has no place for files.
  static BVFileSpec GetColorDirectory();
  // Copies an ICC profile there, in one step, and answers an errno; `place` gets the new file.
  // Unless it may be replaced, another profile of that name stays, and the new one gets a number.
  static i32 InstallColorProfile(const BVFileSpec& file, bool mayReplace = false,
                                 BVFileSpec* place = nullptr);
  static BVFileSpec GetApplicationSpec();  // the host's executable
  static BVFileSpec GetCurrentDirectory();
  static void OpenDocument(const BVString& fileOrAddress);  // with the program that belongs to it

  enum ProcessFlags : u32 {
    kShowWindow = 1,
    kInheritNothing = 4,  // not even where we print to
    kKeepSession = 8,     // the program ends with the group of processes that this one is in
    kShareSession = 16,   // for programs that never ask for a terminal: they begin sooner
  };
  // Runs a program and answers its exit code. The first argument is the program; no shell sees the
  // arguments, so names of files go in as they are, one argument each. `timeout` counts seconds: a
  // negative one waits without limit; 0 does not wait and answers 0. When the time is up or the
  // progress cancels, the program is ended and error 73 raised. `output` gets what the program
  // prints, unless the time-out is 0. Its temporary files go into `temporaryFolder`, where one is
  // given (see BVTemporaryFolder).
  static u32 RunProcess(const BVArray<BVString>& arguments, const BVFileSpec& folder,
                        BVStream* output, i32 timeout, u32 flags = 0,
                        BVProgress* progress = nullptr, u32* processId = nullptr,
                        const BVFileSpec& temporaryFolder = BVFileSpec());
  // Takes apart a command line that a person has configured: blanks separate, double quotes keep
  // together, \" is a quote. Replace place holders in the single arguments, after this.
  static BVArray<BVString> SplitCommandLine(const BVString& text);
  static u32 GetProcessID();

  static BVString NewUuidString();
  static BVString GetOSName();
  static u32 GetPlatform();
  static u32 GetSystemVersion();  // major << 24 | minor << 16 | patch

  static u32 GetTicks() { return ::GetTicks(); }
  static u32 GetTicksSince(u32 start, u32 now = 0) { return ::GetTicksSince(start, now); }
  static void Sleep(i32 milliseconds) { SleepTicks(milliseconds); }
  // The library sees no keyboard: never.
  static bool IsKeyDown(i32 key, i32 secondKey = 0) { return false; }
  static i32 SPrintf(char* buffer, size_t size, const char* format, ...) BV_PRINTF(3, 4);
};
