#include "convert/job/QRun.h"

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/io/File.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"

BVString GetQRunPath() {
  const BVString path = BVGlobalSettings::GetString("qrun");
  return path.IsEmpty() ? BVSystem::GetApplicationSpec().GetFolder() + "qrun" : path;
}

void RunQRun(const BVArray<BVString>& arguments, i32 timeout, BVProgress* progress,
             BVString* output, const BVString& program) {
  const BVTimingStack timing("qrun");
  BVArray<BVString> command{program.IsEmpty() ? GetQRunPath() : program};
  const BVFileSpec log(BVDebug::GetLogFileName());
  if (log.HasName()) command.Add("--debugfile=" + log.GetFolder() + "qrunLog.txt");
  BVFileRemover remover;
  BVFileSpec redirected;
  if (output) {
    redirected = BVFileSpec("redirectedoutput", BVFileSpec::kText, true, true);
    remover.Add(redirected);
    command.Add("--redirectoutput=" + redirected.GetPath());
  }
  for (const BVString& argument : arguments) command.Add(argument.TrimChars());

  BVDebug::Write(BVDebug::kGeneral, "EXECUTECOMMANDLINE: " + BVString::Join(command, " "));
  const u32 code = BVSystem::RunProcess(command, BVFileSpec(), nullptr, timeout, 0, progress);
  BVDebug::Printf(BVDebug::kGeneral, "EXECUTECOMMANDLINE RETURNED %u", code);
  if (code) BVRaise(BVError::UnexpectedErr, "QRun", __LINE__);
  if (output && BVSystem::FileExists(redirected)) {
    *output = BVFile(redirected, BVFile::kRead).ReadString();
  }
}
