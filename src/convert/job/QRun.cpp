#include "convert/job/QRun.h"

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/io/File.h"
#include "base/io/TemporaryFolder.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"

BVString GetQRunPath() {
  const BVString path = BVGlobalSettings::GetString("qrun");
  if (!path.IsEmpty()) return path;
  const BVString ofHost = BVSystem::GetApplicationSpec().GetFolder() + "qrun";
  const BVString ours = BVString(platform::GetLibraryFolder().c_str()) + "/qrun";
  const auto exists = [](const BVString& file) { return BVSystem::FileExists(BVFileSpec(file)); };
  return !exists(ofHost) && exists(ours) ? ours : ofHost;
}

void RunQRun(const BVArray<BVString>& arguments, i32 timeout, BVProgress* progress,
             BVString* output, const BVString& program) {
  const BVTimingStack timing("qrun");
  const BVString path = program.IsEmpty() ? GetQRunPath() : program;
  if (path.FindChar('/') >= 0 && !BVSystem::FileExists(BVFileSpec(path))) {
    BVRaise(BVError::SystemError, "QRun", __LINE__,
            ("The program that draws pages is missing: " + path).CStr());
  }
  BVArray<BVString> command{path};
  const BVFileSpec log(BVDebug::GetLogFileName());
  if (log.HasName()) command.Add("--debugfile=" + log.GetFolder() + "qrunLog.txt");
  // The program may be ended at any time, and it reads what strangers made.
  const BVTemporaryFolder folder("QRUN");
  const BVFileSpec redirected = folder.GetFile("output.txt");
  if (output) command.Add("--redirectoutput=" + redirected.GetPath());
  for (const BVString& argument : arguments) {
    command.Add(platform::GetPathForChild(argument.CStr()).c_str());
  }

  BVDebug::Write(BVDebug::kGeneral, "EXECUTECOMMANDLINE: " + BVString::Join(command, " "));
  BVBuffer printed;
  u32 id = 0;
  const u32 code = BVSystem::RunProcess(command, BVFileSpec(), &printed, timeout,
                                        BVSystem::kShareSession, progress, &id, folder.GetSpec());
  // A system without memory may have ended it, but not what draws a page for it.
  if (code > 128) platform::EndOrphans({static_cast<i32>(id)});
  BVDebug::Printf(BVDebug::kGeneral, "EXECUTECOMMANDLINE RETURNED %u", code);
  BVString text = printed.GetString();
  if (output && BVSystem::FileExists(redirected)) {
    text = *output = BVFile(redirected, BVFile::kRead).ReadString();
  }
  if (!code) return;
  text = text.TrimChars();
  // A system that runs out of memory ends programs without a word.
  if (text.IsEmpty()) text = BVString::Format("The program that draws pages was ended (%u)", code);
  BVRaise(BVError::UnexpectedErr, "QRun", __LINE__, text.CStr());
}
