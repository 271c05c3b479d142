// A first host program: converts a PDF document or a picture to the inks of a printing press.
//
//    host INPUT OUTPUT PRESS-PROFILE
//
// "make demo" builds and runs it. It uses the library as any customer would: the public header, the
// shared library, and nothing else of the project.
#include <limits.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <TintoraProfiler.h>

static volatile sig_atomic_t isInterrupted;
static void Interrupt(int signal) {
  isInterrupted = signal;
}

// Told how far a job is. Any answer but 0 ends it; 56 means "cancelled".
static int32_t ShowProgress(int32_t permille, int32_t total, void* user) {
  (void)user;
  if (permille >= 0) fprintf(stderr, "\r%3d %%", 100 * permille / total);
  return isInterrupted ? 56 : 0;
}

// Every function answers 0 or an error code, and the library knows what the last one meant.
static void Check(int32_t code, const char* what) {
  if (code == 0) return;
  char text[500] = "";
  BVTintoraGetInfo("LastErrorString", text, sizeof text);
  fprintf(stderr, "\n%s: error %d. %s\n", what, code, text);
  exit(1);
}

int main(int count, char** arguments) {
  if (count != 4) {
    fprintf(stderr, "usage: host INPUT OUTPUT PRESS-PROFILE\n");
    return 2;
  }
  signal(SIGINT, Interrupt);
  Check(BVInitFileConversion("first-host", NULL), "Starting");  // a folder for what is kept

  // A configuration says what happens to files. It is kept under its name, for all later jobs, and
  // names profiles by their whole path, or installed ones by their name.
  char path[PATH_MAX];
  const char* press = realpath(arguments[3], path) ? path : arguments[3];
  BVAutoSetupRef setup = BVNewAutoSetupRef();
  BVAutoSetupSetOption(setup, "Type", "0");  // all colours become those of one press
  BVAutoSetupSetOption(setup, "DocumentColorSpaceProfile", press);
  Check(BVAutoSetup("To the press", setup), press);
  BVFreeAutoSetupRef(setup);

  BVFileConversionRef conversion = BVNewFileConversionRef();
  Check(BVFileConversionLoadConfig(conversion, "To the press"), "Loading the configuration");
  BVFileConversionSetOption(conversion, "PreservePureBlack", "1");  // text in black ink alone
  BVFileConversionSetOption(conversion, "ReportWarning_DamageSkipped", "2");  // no half documents
  BVFileSpecRef input = BVName2FileSpec(BVNewFileSpecRef(), arguments[1]);
  BVFileSpecRef output = BVName2FileSpec(BVNewFileSpecRef(), arguments[2]);
  Check(BVConvertFile(conversion, input, output, NULL, ShowProgress, NULL), arguments[1]);
  printf("\nIn the colours of the press: %s\n", arguments[2]);

  BVFreeFileSpecRef(input);
  BVFreeFileSpecRef(output);
  BVFreeFileConversionRef(conversion);
  return BVDeInitFileConversion();
}
